// What the first screen needs of the kit beside elements: toasts, and whether a dialog is open. Dialogs are loaded with what opens them.
import { $, $$, el } from './element.ts';

export type ToastLevel = 'info' | 'success' | 'warning' | 'error';

export const fade = (item: HTMLElement) => {
  item.style.opacity = '0';
  setTimeout(() => item.remove(), 220);
};

/** Shows a message for a moment. A success takes away the refusals before it, once the person has tried again. */
export function toast(message: string, level: ToastLevel = 'info', duration = 3600): void {
  const toasts = $('#toasts');
  if (!toasts) return;
  const item = el('div', { className: `toast toast--${level}`, text: message });
  if (level === 'error') {
    const answered = () => item.toggleAttribute('data-answered', true);
    for (const press of ['click', 'keydown']) addEventListener(press, answered, { capture: true, once: true });
  }
  if (level === 'success') $$('[data-answered]', toasts).forEach(fade);
  toasts.append(item);
  setTimeout(fade, duration, item);
}

/**
 * Listens for an Escape that nobody nearer has used. It is used up by `run`, unless that answers false, and goes on its way all the
 * same: whoever hears it later leaves it alone.
 */
export function onEscape(run: () => unknown): (event: KeyboardEvent) => void {
  return event => {
    if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing && run() !== false) event.preventDefault();
  };
}

/** Whether the system asks for no movement. */
export const isCalm = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** The dialogs that are open, the uppermost last. */
export const modalStack: { overlay: HTMLElement; close: () => void }[] = [];

/** The uppermost dialog that is to be seen: neither on its way out nor covered by a call. */
const topModal = () => modalStack.findLast(({ overlay }) => !overlay.classList.contains('is-covered'));

/** Whether a dialog is open and to be seen. */
export const isDialogOpen = (): boolean => !!topModal();

/** Closes the uppermost dialog, persistent or not. */
export function closeTopModal(): void {
  topModal()?.close();
}

/** Tells, for the life of the page, when it is shown and hidden. */
export function onVisible(fn: (visible: boolean) => unknown): void {
  document.addEventListener('visibilitychange', () => fn(document.visibilityState === 'visible'));
}
