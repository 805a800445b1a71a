// The frame of the dialogs that keep the account safe and take it along.
import { t } from '../../i18n/index.ts';
import { $$, type Child, el, field, type ModalAction, type ModalHandle, openModal, toast } from '../kit/dom.ts';

type Look = '' | 'danger' | 'success';

export interface SecurityDialog extends ModalHandle {
  isOpen(): boolean;
  /** Tells how it goes, in the dialog's own line; an outcome is told all the same once the dialog is closed. */
  say(text: string, look?: Look): void;
  /** Runs one operation at a time: the buttons wait for its end, but for those that close. A failure is told as `explain` words it. */
  run(operation: () => Promise<unknown>, explain: (error: unknown) => string): Promise<void>;
}

/** Opens a dialog with a line that tells how its operations go; `content` says where the line stands. */
export function openSecurityDialog(
  title: string,
  content: (line: HTMLElement) => Child[],
  actions: ModalAction[],
): SecurityDialog {
  const line = el('p', { className: 'dialog-status', role: 'status' });
  let isOpen = true;
  let isBusy = false;
  const handle = openModal({
    title,
    body: el('div', { className: 'dialog-form' }, content(line)),
    actions,
    onClose: () => {
      isOpen = false;
    },
  });
  const { modal } = handle;
  modal.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing || !(event.target as Element).matches('[type="password"]')) return;
    event.preventDefault();
    modal.querySelector<HTMLButtonElement>('.modal__foot > .btn--primary')?.click();
  });

  const say = (text: string, look: Look = '') => {
    if (!isOpen) {
      if (look) toast(text, look === 'danger' ? 'error' : look, 6000);
      return;
    }
    line.dataset.look = look;
    line.textContent = text;
  };
  const run: SecurityDialog['run'] = async (operation, explain) => {
    if (isBusy) return;
    isBusy = true;
    const active = document.activeElement;
    const buttons = $$<HTMLButtonElement>('.btn:not(.btn--ghost, :disabled)', modal);
    for (const button of buttons) button.disabled = true;
    if (active?.matches(':disabled')) modal.focus({ preventScroll: true }); // Escape is heard there
    try {
      await operation();
    } catch (error) {
      console.warn('[kelvo] opération refusée', error);
      say(explain(error), 'danger');
    } finally {
      isBusy = false;
      for (const button of buttons) button.disabled = false;
      if (document.activeElement === modal && active instanceof HTMLElement) active.focus({ preventScroll: true });
    }
  };
  return { ...handle, isOpen: () => isOpen, say, run };
}

/** An answer that takes longer comes into the open dialog: a tap must not seem to do nothing. */
const AWAITED = 300;
let isOpening = false;

/** Asks the server for what a dialog is to show, and opens it with the answer, which then does not move what is read already. */
export async function openWith<T>(ask: () => Promise<T>, open: (answer: Promise<T>) => void): Promise<void> {
  if (isOpening) return;
  isOpening = true;
  const answer = ask();
  // The dialog tells of a failure
  await Promise.race([answer.catch(() => {}), new Promise(resolve => setTimeout(resolve, AWAITED))]);
  isOpening = false;
  open(answer);
}

export const cancelling = (): ModalAction => ({ label: t('modal.cancel'), className: 'btn--ghost' });
export const closing = (): ModalAction => ({ label: t('modal.close'), className: 'btn--ghost' });

/** A password, masked. */
export const passwordField = (label: string, props: { placeholder?: string; autocomplete: string }) => {
  const input = el('input', { type: 'password', ...props });
  return { input, field: field(label, input) };
};

/** One of the account's passkeys or devices. */
export function entry(id: string, name: string, details: Child[], remove: false | { label: string; click: () => unknown }) {
  return el(
    'li',
    { className: 'settings-item', dataset: { key: id } },
    el(
      'span',
      { className: 'settings-item__body' },
      el('strong', { className: 'settings-item__label', dir: 'auto', text: name }),
      el('small', { text: details.filter(Boolean).join(' · ') }),
    ),
    remove &&
      el('button', {
        type: 'button',
        className: 'btn btn--small',
        text: remove.label,
        'aria-label': `${remove.label} : ${name}`,
        on: { click: remove.click },
      }),
  );
}

/** Them all, or what is said where there are none. */
export const entries = (rows: HTMLElement[], none: string): HTMLElement =>
  rows.length ? el('ul', { className: 'settings-card' }, rows) : el('p', { className: 'soft', text: none });
