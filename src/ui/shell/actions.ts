// What is heard and seen of a new message outside of the page.
import { veiled, veilNotices } from './notices.ts';
import type { Ui } from './ui.ts';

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
