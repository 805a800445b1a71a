import { t } from '../../i18n/first.ts';
import { type ModalHandle, openModal } from './dialogs.ts';
import { el } from './element.ts';
import { toast } from './first.ts';

interface SendingOptions<P> {
  /** What was filled in; null when it cannot be sent yet. */
  build: () => P | null;
  send: (payload: P) => Promise<unknown>;
  onSent?: (payload: P) => void;
  texts: {
    /** Without it, `build` says itself what is missing. */
    invalid?: string;
    sent?: string;
    failed: string | ((error: Error) => string);
    /** How long an error stays, in ms; else as long as any toast. */
    time?: number;
  };
}

interface FormOptions<P> extends SendingOptions<P> {
  title: string;
  body: Node;
  /** The button that sends. */
  submit: string;
  /** What it says while that lasts. */
  sending?: string;
}

interface FormHandle extends ModalHandle {
  /** The button that sends: a form disables it while it waits for a choice. */
  submit: HTMLButtonElement;
}

/** Whether an error says that the group has the user wait before he writes again; then it tells him how long. */
export function toldToWait(error: unknown): boolean {
  const { code, retryAfter: s = 0 } = error as { code?: string; retryAfter?: number };
  const isTooSoon = code === 'slow_mode';
  if (isTooSoon) toast(t('chat.slowMode', { s }));
  return isTooSoon;
}

/**
 * What the button does that sends what was filled in. One press sends once, and until that has succeeded the dialog stays open with
 * all that was typed.
 */
export function sendOnPress<P>(
  dialog: () => ModalHandle,
  { build, send, onSent, texts }: SendingOptions<P>,
): () => Promise<void> {
  const refuse = (error: Error & { code?: string }) => {
    if (toldToWait(error)) return;
    if (!error.code) console.warn('[kelva] envoi impossible', error);
    toast(typeof texts.failed === 'string' ? texts.failed : texts.failed(error), 'error', texts.time);
  };
  return async () => {
    const { modal, close } = dialog();
    if (modal.ariaBusy) return;
    const payload = build();
    if (payload === null) {
      if (texts.invalid) toast(texts.invalid, 'error', texts.time);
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
}

/** A dialog that creates something. */
export function openForm<P>({ title, body, submit, sending = submit, ...options }: FormOptions<P>): FormHandle {
  const send = async (payload: P) => {
    button.textContent = sending;
    try {
      await options.send(payload);
    } finally {
      button.textContent = submit;
    }
  };
  const handle = openModal({
    title,
    body,
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: submit, className: 'btn--primary', keepOpen: true, onClick: sendOnPress(() => handle, { ...options, send }) },
    ],
  });
  const { modal } = handle;
  const button = modal.querySelector<HTMLButtonElement>('.modal__foot > .btn--primary')!;
  const first = modal.querySelector<HTMLElement>('.modal__body :is(input, textarea, select)');
  if (!first?.matches('[type="file"]')) first?.focus({ preventScroll: true });
  return { ...handle, submit: button };
}

/** A labelled control, and what belongs to it without being part of its name. */
export const field = (label: string, control: HTMLElement, ...after: HTMLElement[]): HTMLElement =>
  el(
    'div',
    { className: 'field' },
    el('label', { className: 'field' }, el('span', { className: 'field__label', text: label }), control),
    after,
  );

/** Several controls under one label. */
export const fieldGroup = (label: string, ...controls: HTMLElement[]): HTMLElement =>
  el(
    'div',
    { className: 'field', role: 'group', 'aria-label': label },
    el('span', { className: 'field__label', text: label }),
    controls,
  );

interface RowListOptions {
  /** How many there are at first. */
  start: number;
  /** Without it, none goes. */
  min?: number;
  max: number;
  /** What the button shows that adds row n. */
  add: (n: number) => string | Node;
  /** One more; it places the button that removes it. */
  draw: (rows: readonly HTMLElement[], remove: HTMLButtonElement) => HTMLElement;
  number: (row: HTMLElement, n: number) => void;
}

/** Rows that are added, taken away and numbered anew: options, slots, questions and their answers, lessons. A new one gets the focus. */
export function rowList({ start, min, max, add, draw, number }: RowListOptions): HTMLElement {
  const rows: { element: HTMLElement; remove: HTMLButtonElement }[] = [];
  const renew = () => {
    for (const [at, { element, remove }] of rows.entries()) {
      number(element, at + 1);
      remove.disabled = rows.length <= (min ?? max);
    }
    more.replaceChildren(add(rows.length + 1));
    more.disabled = rows.length >= max;
  };
  const addRow = () => {
    const remove = el('button', { type: 'button', className: 'icon-btn row-list__remove', text: '−' });
    const row = {
      element: draw(
        rows.map(({ element }) => element),
        remove,
      ),
      remove,
    };
    remove.addEventListener('click', () => {
      const at = rows.indexOf(row);
      rows.splice(at, 1);
      row.element.remove();
      renew();
      // Whoever removes several goes on pressing
      const next = rows[Math.min(at, rows.length - 1)]?.remove;
      (next && !next.disabled ? next : more).focus({ preventScroll: true });
    });
    rows.push(row);
    more.before(row.element);
    renew();
    return row.element;
  };
  const addOne = () => {
    const row = addRow();
    row.scrollIntoView({ block: 'nearest' });
    const fields = 'input:not([type="radio"]), textarea, select';
    (row.matches(fields) ? row : row.querySelector<HTMLElement>(fields))?.focus();
  };
  const more = el('button', { type: 'button', className: 'btn btn--small row-list__add', on: { click: addOne } });
  const list = el('div', { className: 'row-list' }, more);
  renew();
  for (let n = 0; n < start; n++) addRow();
  return list;
}

const pad = (value: number, length = 2) => String(value).padStart(length, '0');

/** A date and a time field. `show` cuts an instant to its minute; `read` gives 0 for what the local clock never shows. */
export function momentFields(
  instant: number,
  [dateLabel, timeLabel]: [date: string, time: string],
): { date: HTMLInputElement; time: HTMLInputElement; read: () => number; show: (instant: number) => void } {
  const date = el('input', { type: 'date', 'aria-label': dateLabel, max: '9999-12-31' });
  const time = el('input', { type: 'time', 'aria-label': timeLabel });
  const show = (instant: number) => {
    const at = new Date(instant);
    if (Number.isNaN(at.getTime())) return;
    date.value = `${pad(at.getFullYear(), 4)}-${pad(at.getMonth() + 1)}-${pad(at.getDate())}`;
    time.value = `${pad(at.getHours())}:${pad(at.getMinutes())}`;
  };
  show(instant);
  return { date, time, read: () => localInstant(date.value, time.value), show };
}

/** The instant at which the local clock shows this date and time, or 0: some dates do not exist, and some hours are skipped in spring. */
function localInstant(date: string, time: string): number {
  const fields = /^(\d{4})-(\d\d)-(\d\d) (\d\d):(\d\d)$/.exec(`${date} ${time}`);
  if (!fields) return 0;
  const [year, month, day, hour, minute] = fields.slice(1).map(Number) as [number, number, number, number, number];
  const at = new Date(year, month - 1, day, hour, minute);
  const isSame =
    at.getFullYear() === year &&
    at.getMonth() === month - 1 &&
    at.getDate() === day &&
    at.getHours() === hour &&
    at.getMinutes() === minute;
  return isSame ? at.getTime() : 0;
}
