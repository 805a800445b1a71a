import { t } from '../../i18n/index.ts';
import { type ModalHandle, openModal, toast } from './dialogs.ts';
import { el } from './element.ts';

interface FormOptions<P> {
  title: string;
  body: Node;
  /** The button that sends. */
  submit: string;
  /** What was filled in; null when it cannot be sent yet. */
  build: () => P | null;
  send: (payload: P) => Promise<unknown>;
  onSent?: (payload: P) => void;
  texts: {
    /** Without it, `build` says itself what is missing. */
    invalid?: string;
    sent?: string;
    failed: string | ((error: Error) => string);
  };
}

/** A dialog that creates something. One press sends once, and until that has succeeded it stays open with all that was typed. */
export function openForm<P>({ title, body, submit, build, send, onSent, texts }: FormOptions<P>): ModalHandle {
  const refuse = (error: Error & { code?: string; retryAfter?: number }) => {
    if (error.code === 'slow_mode') return toast(t('chat.slowMode', { s: error.retryAfter ?? 0 }));
    if (!error.code) console.warn('[kelva] envoi impossible', error);
    toast(typeof texts.failed === 'string' ? texts.failed : texts.failed(error), 'error');
  };
  const run = async () => {
    if (modal.ariaBusy) return;
    const payload = build();
    if (payload === null) {
      if (texts.invalid) toast(texts.invalid, 'error');
      return;
    }
    modal.ariaBusy = 'true';
    try {
      await send(payload);
    } catch (error) {
      return refuse(error as Error);
    } finally {
      modal.ariaBusy = null;
    }
    close();
    if (texts.sent) toast(texts.sent, 'success');
    onSent?.(payload);
  };
  const { close, modal, ...handle } = openModal({
    title,
    body,
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: submit, className: 'btn--primary', keepOpen: true, onClick: run },
    ],
  });
  const first = modal.querySelector<HTMLElement>('.modal__body :is(input, textarea, select)');
  if (!first?.matches('[type="file"]')) first?.focus({ preventScroll: true });
  return { close, modal, ...handle };
}

/** A labelled control, and what belongs to it without being part of its name. */
export const field = (label: string, control: HTMLElement, ...after: HTMLElement[]): HTMLElement =>
  el(
    'div',
    { className: 'field' },
    el('label', { className: 'field' }, el('span', { className: 'field__label', text: label }), control),
    after,
  );
