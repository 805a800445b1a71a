// Dialogs, sheets, and the small services that screens share.
import { t } from '../../i18n/first.ts';
import { $, button, type ElProps, el, icon } from './element.ts';
import { closeTopModal, isCalm, modalStack, onEscape, toast } from './first.ts';
import { focusSoon, holdFocus } from './focus.ts';
import { holdPage } from './hold-page.ts';

export interface ModalAction {
  label: string;
  className?: string;
  keepOpen?: boolean;
  /** The dialog stays open when this gives exactly false, or fails. */
  onClick?: (close: () => void, body: HTMLElement) => unknown;
}

export interface ModalOptions {
  title?: string;
  /** A text is parsed as markup. */
  body?: Node | string;
  actions?: ModalAction[];
  wide?: boolean;
  /** Runs at every call of `close`, so perhaps twice. */
  onClose?: () => void;
  headless?: boolean;
  className?: string;
  /** No close button; a click outside and Escape do nothing. */
  persistent?: boolean;
  /** Belongs to the call screen: any other dialog waits behind that. */
  inFront?: boolean;
}

export interface ModalHandle {
  close: () => void;
  body: HTMLElement;
  modal: HTMLElement;
}

export interface SheetItem {
  icon?: string;
  label: string;
  hint?: string;
  danger?: boolean;
  onSelect?: () => unknown;
}

/** As long as the sheet's animations of a dialog on its way out. */
const LEAVING = 180;

/** Where dialogs open instead of in their place on the page. */
let place: HTMLElement | null = null;

/** Runs `open`, whose dialog stands in `element`: above what covers all others. */
export function openWithin<T>(element: HTMLElement, open: () => T): T {
  place = element;
  try {
    return open();
  } finally {
    place = null;
  }
}

function modalRoot(): HTMLElement {
  const found = place ?? $('#modal-root');
  if (found) return found;
  const root = el('div', { id: 'modal-root', className: 'modal-root hidden' });
  document.body.append(root);
  return root;
}

/** Opens a dialog above those already open. Its panel takes the focus: Escape is heard there, and the next Tab enters it. */
export function openModal(options: ModalOptions = {}): ModalHandle {
  const { title, body: content, actions = [], wide, onClose, headless, className, persistent, inFront } = options;
  const root = modalRoot();
  const body = el('div', { className: 'modal__body' });
  if (typeof content === 'string') body.innerHTML = content;
  else if (content) body.append(content);
  // Were they found by their lack of a class, the whole page would be styled anew whenever a class on it changes
  for (const part of body.querySelectorAll(':scope > div:not([class])')) part.className = 'modal__part';

  const onAction = async (action: ModalAction) => {
    if ((await action.onClick?.(close, body)) !== false && !action.keepOpen) close();
  };
  const modal = el(
    'div',
    {
      className: ['modal', wide && 'modal--wide', className].filter(Boolean).join(' '),
      role: 'dialog',
      tabIndex: -1,
      'aria-modal': 'true',
      'aria-label': title,
    },
    !headless &&
      el(
        'div',
        { className: 'modal__head' },
        title && el('h2', { text: title }),
        !persistent && button('close', t('modal.close'), () => close()),
      ),
    body,
    actions.length > 0 &&
      el(
        'div',
        { className: 'modal__foot' },
        actions.map(action =>
          el('button', {
            type: 'button',
            className: ['btn', action.className].filter(Boolean).join(' '),
            text: action.label,
            on: { click: () => onAction(action) },
          }),
        ),
      ),
  );

  // Text selected from inside to outside ends in a click on the overlay, which must not lose what was typed
  let pressedInside = false;
  const listeners: ElProps['on'] = {
    pointerdown: (event: PointerEvent) => {
      pressedInside = event.target !== overlay;
    },
    click: () => {
      if (!pressedInside) close();
      pressedInside = false;
    },
    keydown: onEscape(() => close()),
  };
  const overlay = el('div', { className: 'modal-overlay', on: persistent ? {} : listeners }, modal);
  modal.addEventListener('click', event => {
    event.stopPropagation();
    pressedInside = false;
  });

  const entry = { overlay, close };
  function close(): void {
    const index = modalStack.indexOf(entry);
    if (index >= 0) {
      modalStack.splice(index, 1);
      leave(overlay);
    }
    if (!modalStack.some(other => root.contains(other.overlay))) root.classList.add('hidden');
    releaseFocus();
    releasePage();
    onClose?.();
  }

  root.classList.remove('hidden');
  root.append(overlay);
  modalStack.push(entry);
  const releaseFocus = holdFocus(overlay, inFront || !!place);
  const releasePage = holdPage();
  modal.focus({ preventScroll: true });
  return { close, body, modal };
}

/** Lets a closed dialog glide away. It takes part in nothing any more, and holds nobody up. */
export function leave(overlay: HTMLElement): void {
  if (isCalm()) {
    overlay.remove();
    return;
  }
  overlay.inert = true;
  overlay.classList.add('is-leaving');
  setTimeout(() => overlay.remove(), LEAVING);
}

/** Offers a list of choices; the sheet is closed before the choice runs. */
export function openActionSheet({
  title = '',
  name = title,
  items = [],
  inFront,
}: {
  title?: string;
  /** What a screen reader calls a sheet without a title. */
  name?: string;
  items?: (SheetItem | null | false | undefined)[];
  inFront?: boolean;
}): { close: () => void } {
  const row = (item: SheetItem) =>
    el(
      'button',
      {
        type: 'button',
        className: `sheet-item${item.danger ? ' is-danger' : ''}`,
        on: {
          click: async () => {
            close();
            await item.onSelect?.();
          },
        },
      },
      item.icon && el('span', { className: 'sheet-item__icon is-green' }, icon(item.icon)),
      el('span', { className: 'sheet-item__label' }, item.label, item.hint && el('small', { text: item.hint })),
    );
  const list = el('div', { className: 'sheet-list' }, items.filter(item => !!item).map(row));
  const { close, modal } = openModal({ title, body: list, className: 'modal--sheet', inFront });
  modal.ariaLabel = name;
  return { close };
}

/** Resolves true only when the person confirms. */
export function confirmDialog({
  title,
  message,
  confirmLabel = t('modal.confirm'),
  danger = false,
}: {
  title: string;
  message: string | HTMLElement;
  confirmLabel?: string;
  danger?: boolean;
}): Promise<boolean> {
  return new Promise(resolve => {
    // Closed before the caller goes on: it may open or close another dialog
    const answer = (value: boolean) => (close: () => void) => {
      resolve(value);
      close();
    };
    openModal({
      title,
      body: typeof message === 'string' ? el('p', { text: message }) : message,
      actions: [
        { label: t('modal.cancel'), className: 'btn--ghost', onClick: answer(false) },
        { label: confirmLabel, className: danger ? 'btn--danger' : 'btn--primary', onClick: answer(true) },
      ],
      onClose: () => resolve(false),
    });
  });
}

/** Resolves with the text as typed, which may be empty, or null when cancelled. */
export function promptDialog({
  title,
  label,
  value = '',
  placeholder = '',
  type = 'text',
  inputMode,
  confirmLabel = t('modal.save'),
}: {
  title: string;
  label: string;
  value?: string;
  placeholder?: string;
  type?: string;
  inputMode?: string;
  confirmLabel?: string;
}): Promise<string | null> {
  return new Promise(resolve => {
    const save = (close: () => void) => {
      resolve(input.value);
      close();
    };
    const input = el('input', {
      type,
      value,
      placeholder,
      inputMode,
      on: {
        keydown: (event: KeyboardEvent) => {
          if (event.key !== 'Enter' || event.isComposing) return;
          event.preventDefault();
          save(closeTopModal);
        },
      },
    });
    openModal({
      title,
      body: el('label', { className: 'field' }, el('span', { className: 'field__label', text: label }), input),
      actions: [
        { label: t('modal.cancel'), className: 'btn--ghost', onClick: close => close() },
        { label: confirmLabel, className: 'btn--primary', onClick: save },
      ],
      onClose: () => resolve(null),
    });
    focusSoon(input, 30);
  });
}

/** Never rejects: false when neither the clipboard nor the older way took the text. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copyBySelection(text);
  }
}

/** Copies a text for the person, and says whether it worked. */
export async function copyAndTell(text: string, done = t('toast.copied')): Promise<void> {
  if (await copyText(text)) toast(done, 'success');
  else toast(t('toast.copyFailed'), 'error');
}

function copyBySelection(text: string): boolean {
  const before = document.activeElement;
  const area = el('textarea', { value: text, 'aria-hidden': 'true', style: { position: 'fixed', top: '0', opacity: '0' } });
  document.body.append(area);
  try {
    area.select();
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    area.remove();
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  }
}

/** Saves what stands at an address; without a name the server's own holds. */
export function download(href: string, filename = ''): void {
  const link = el('a', { href, download: filename });
  document.body.append(link);
  link.click();
  link.remove();
}

/** Saves generated data as a file. */
export function downloadBlob(blob: Blob, filename: string): void {
  const url = URL.createObjectURL(blob);
  download(url, filename);
  setTimeout(() => URL.revokeObjectURL(url), 4000);
}

/** Runs only the last of the calls that follow each other within `ms`. */
export function debounce<A extends unknown[]>(fn: (...args: A) => unknown, ms = 200): (...args: A) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (...args) => {
    clearTimeout(timer);
    timer = setTimeout(fn, ms, ...args);
  };
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export function escapeHtml(text: unknown = ''): string {
  return String(text).replace(/[&<>"']/g, character => ESCAPES[character]!);
}
