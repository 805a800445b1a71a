/** The system's notifications, seen from the page: what is tapped, what has been seen, and what a device shows no more. */
import { nativeDisponible } from '../../core/native/native.ts';
import { demarrerVeille, etatVeille } from '../../core/native/native-standby.ts';
import type { App } from '../../core/store/store.ts';
import type { CallIntent } from '../../core/store/types.ts';
import { onVisible } from '../kit/dom.ts';
import { answerCall } from './call-answer.ts';
import type { Ui } from './ui.ts';

/** What the background worker tells of a tap. */
interface Tap {
  chatId?: string | null;
  callId?: string | null;
  /** The button that was pressed, if any. */
  intent?: CallIntent['action'] | '';
}

/** Those of pushes; a page's own name their conversation. */
const PUSH_TAGS = ['kelvo', 'kelvo-appel'];
/** Nobody who leaves waits longer for a server that is out of reach. */
const FAREWELL_MAX = 3000;

let isLeft = false;
/** Whether the account is leaving this device: a connection that comes late must not give its token to the shell again. */
export const isDeviceLeft = (): boolean => isLeft;

/** Follows taps from the moment the page loads. One that has opened the page waits until there is a `Ui`. */
export function followNotices(ready: Promise<Ui>): void {
  navigator.serviceWorker?.addEventListener('message', async ({ data }) => {
    if (data?.type === 'kelvo-notification-click') follow(await ready, data.data ?? {});
  });
  // What they announce is on the screen now
  const seen = () => void closeNotices(({ tag }) => PUSH_TAGS.includes(tag));
  if (document.visibilityState === 'visible') seen();
  onVisible(visible => visible && seen());
}

function follow(ui: Ui, { chatId, callId, intent }: Tap): void {
  if (intent) answerCall(ui, intent, callId ?? '');
  if (chatId) void ui.openChat(chatId);
  else window.focus();
}

async function closeNotices(isMeant: (notice: Notification) => boolean = () => true): Promise<void> {
  const worker = await navigator.serviceWorker?.getRegistration();
  for (const notice of (await worker?.getNotifications()) ?? []) if (isMeant(notice)) notice.close();
}

/** What a notice says while the application is locked. It names nobody. */
export function veiled(title: string, data?: { chatId?: string | null; call?: boolean } | null): [title: string, body: string] {
  return data?.chatId && !data.call ? ['Kelva', 'Nouveau message chiffré'] : [title, ''];
}

/** Takes the names out of what was announced before the application was locked; what waits there still waits. */
export async function veilNotices(): Promise<void> {
  const worker = await navigator.serviceWorker?.getRegistration();
  for (const { title, tag, data } of (await worker?.getNotifications()) ?? []) {
    if (PUSH_TAGS.includes(tag)) continue;
    const [shown, body] = veiled(title, data);
    // In its place, and without a sound
    await worker?.showNotification(shown, { body, icon: '/icon-192.png', badge: '/icon-192.png', tag, data, silent: true });
  }
}

/** Has this device announce nothing more for the account that leaves it. Never fails; the server need not be there. */
export async function silenceDevice(app: App): Promise<void> {
  isLeft = true;
  const steps = [endPush(app), closeNotices(), ...(nativeDisponible() ? [endStandby(), endReminders(app)] : [])];
  await Promise.race([Promise.allSettled(steps), new Promise(resolve => setTimeout(resolve, FAREWELL_MAX))]);
}

async function endPush(app: App): Promise<void> {
  const { disablePush } = await import('../native/push.ts');
  await disablePush(app);
}

async function endReminders(app: App): Promise<void> {
  const { withdrawReminders } = await import('../study/rappels.ts');
  await withdrawReminders(app);
}

/** Takes the token from the shell. Stopping the service would be kept in mind as the wish of whoever signs in next. */
async function endStandby(): Promise<void> {
  const state = await etatVeille();
  if (state?.voulue !== false) await demarrerVeille(location.origin, '');
}
