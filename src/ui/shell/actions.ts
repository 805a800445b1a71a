// What several screens do to the account, each after asking, and the notice of a new message.
import { t } from '../../i18n/first.ts';
import { confirmDialog, copyAndTell } from '../kit/dom.ts';
import { silenceDevice, veiled, veilNotices } from './notices.ts';
import type { Ui } from './ui.ts';
import { openLoaded } from './waiting.ts';

async function endSession({ app }: Ui, title: string, message: string, end: () => Promise<unknown>): Promise<void> {
  if (!(await confirmDialog({ title, message, confirmLabel: title, danger: true }))) return;
  await silenceDevice(app); // while the server still knows who asks
  await end();
  location.reload();
}

/** Signs out after asking. */
export function logout(ui: Ui): Promise<void> {
  const message = 'Vos messages restent stockés localement ; vous devrez restaurer votre sauvegarde pour vous reconnecter.';
  return endSession(ui, t('settings.logout'), message, () => ui.app.logout());
}

/** Erases everything here after asking. */
export function wipeAll(ui: Ui): Promise<void> {
  const message = 'Toutes vos conversations, contacts et clés seront définitivement supprimés de cet appareil.';
  return endSession(ui, t('settings.wipe'), message, () => ui.app.wipeAll());
}

/** Copies the own id. */
export function copyMyId(ui: Ui): Promise<void> {
  return copyAndTell(ui.app.me!.id);
}

/** Opens the key backup dialog. */
export function exportBackup(ui: Ui): Promise<void> {
  return openLoaded(import('../account/key-backup.ts'), ({ openBackupModal }) => openBackupModal(ui));
}

/** Shows a system notification, unless the user is looking at the page. While the application is locked it names nobody. */
export async function notify(
  ui: Ui,
  title: string,
  body: string,
  onClick: (() => void) | null = null,
  data: Record<string, unknown> | null = null,
): Promise<void> {
  if (!ui.app.settings.notifications || !('Notification' in window)) return;
  if (document.visibilityState === 'visible' && document.hasFocus()) return;
  try {
    if (Notification.permission === 'default') await Notification.requestPermission();
    if (Notification.permission !== 'granted') return;
    const chatId = data?.chatId ?? null;
    const worker = await navigator.serviceWorker?.getRegistration();
    const tag = chatId ? `kelvo-chat-${chatId}` : `kelvo-${title}`;
    const wasLocked = ui.app.isLocked;
    if (wasLocked) [title, body] = veiled(title, data);
    const options: NotificationOptions & { renotify: boolean } = {
      body,
      icon: '/icon-192.png',
      badge: '/icon-192.png',
      tag,
      renotify: true,
      data: { ...data, chatId, url: location.href },
    };
    // On Android only the worker can show one; it also takes the tap
    if (worker?.active) {
      await worker.showNotification(title, options);
      if (ui.app.isLocked && !wasLocked) await veilNotices(); // locked while this one was on its way
      return;
    }
    const notification = new Notification(title, options);
    notification.onclick = () => {
      window.focus();
      onClick?.();
      notification.close();
    };
  } catch {
    // A missed notification must not break what raised it: the message is in its conversation
  }
}

/** Plays the message tone. */
export function beep(ui: Ui): void {
  // Before the first gesture the platform would only keep the tones, and play them all at once later
  if (!ui.app.settings.sounds || navigator.userActivation?.hasBeenActive === false) return;
  try {
    ui.audioCtx ??= new AudioContext();
    const { audioCtx } = ui;
    const tone = new OscillatorNode(audioCtx, { type: 'sine', frequency: 880 });
    tone.connect(new GainNode(audioCtx, { gain: 0.06 })).connect(audioCtx.destination);
    tone.start();
    tone.stop(audioCtx.currentTime + 0.12);
  } catch {
    // No sound output: the message is on the screen all the same
  }
}
