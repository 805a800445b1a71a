/** Several photos and files of a conversation at once: a mode in which a press marks them, and a bar that acts on all of them. */
import type { Message } from '../../core/store/types.ts';
import { randomId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { confirmDialog, el, icon, onEscape, openActionSheet, toast } from '../kit/dom.ts';
import { chooseChat } from '../shell/message-actions.ts';
import { hasFile } from './attachments.ts';
import type { ChatView } from './chat.ts';
import { QUICK_REACTIONS } from './constants.ts';
import { messageElement } from './place.ts';
import { saveFile } from './viewer.ts';

/** The bar while it stands. */
export interface SelectionBar {
  element: HTMLElement;
  count: HTMLElement;
  close: () => void;
}

/** What the mode adds to a message's element. */
export function selectable({ _selectionMedia }: ChatView, msg: Message): { marks: string[]; control: HTMLElement | null } {
  if (!_selectionMedia || !hasFile(msg)) return { marks: [], control: null };
  const isSelected = _selectionMedia.has(msg.id);
  const control = el(
    'button',
    {
      type: 'button',
      className: 'msg__select',
      role: 'checkbox',
      'aria-checked': String(isSelected),
      'aria-label': msg.attachment.name || t('chat.selectMedia'),
      dataset: { key: 'select' },
    },
    icon('check'),
  );
  return { marks: isSelected ? ['is-selectable', 'is-selected'] : ['is-selectable'], control };
}

/** The selected messages, in the order of the conversation. */
export function _messagesSelectionnes({ app, chatId, _selectionMedia }: ChatView): Message[] {
  if (!chatId || !_selectionMedia) return [];
  return app.messagesOf(chatId).filter(msg => _selectionMedia.has(msg.id) && hasFile(msg));
}

/** Begins with one message. */
export function _entrerSelectionMedia(view: ChatView, msg: Message): void {
  if (hasFile(msg)) selectAll(view, [msg]);
}

/** Begins with all these messages. */
export function selectAll(view: ChatView, messages: readonly Message[]): void {
  if (!messages.length) return;
  view._selectionMedia = new Set(messages.map(({ id }) => id));
  _afficherBarreSelection(view);
  view.renderMessages();
}

/** Marks a message, or takes its mark away; without any the mode ends. */
export function _basculerSelection(view: ChatView, msgId: string): void {
  const { _selectionMedia: selection } = view;
  if (!selection) return;
  if (!selection.delete(msgId)) selection.add(msgId);
  if (!selection.size) {
    _sortirSelection(view);
    return;
  }
  const isSelected = selection.has(msgId);
  const element = messageElement(view, msgId);
  element?.classList.toggle('is-selected', isSelected);
  element?.querySelector('.msg__select')?.setAttribute('aria-checked', String(isSelected));
  _majBarreSelection(view);
}

export function _sortirSelection(view: ChatView): void {
  if (!view._selectionMedia) return;
  view._selectionMedia = null;
  closeBar(view);
  view.renderMessages();
}

function closeBar(view: ChatView): void {
  const hadFocus = view._selectionBarre?.element.contains(document.activeElement);
  view._selectionBarre?.close();
  view._selectionBarre = null;
  if (hadFocus) view.focusComposer();
}

/** The bar above the composer, and the presses and the key that belong to the mode. */
function _afficherBarreSelection(view: ChatView): void {
  closeBar(view);
  const { messages: list, composer } = view.nodes;
  const control = (pictogram: string, label: string, run: () => unknown, className = '') =>
    el(
      'button',
      { type: 'button', className: `media-selection-bar__btn ${className}`.trim(), title: t(label), on: { click: run } },
      icon(pictogram),
      el('span', { className: 'media-selection-bar__libelle', text: t(label) }),
    );
  const count = el('span', { className: 'media-selection-bar__compte', role: 'status' });
  const element = el(
    'div',
    { className: 'media-selection-bar', role: 'toolbar', 'aria-label': t('chat.selectMedia') },
    count,
    control('emoji', 'selection.react', () => _selectionReact(view)),
    control('forward', 'selection.forward', () => view._selectionForward()),
    control('download', 'selection.save', () => view._selectionSave()),
    control('trash', 'selection.delete', () => view._selectionDelete(), 'is-danger'),
    control('close', 'selection.cancel', () => view._sortirSelection()),
  );
  /** Nothing else in a message with a file hears a press. */
  const onClick = (event: Event) => {
    const id = (event.target as Element).closest<HTMLElement>('.is-selectable')?.dataset.msg;
    if (!id) return;
    event.preventDefault();
    event.stopPropagation();
    view._basculerSelection(id);
  };
  const listeners = new AbortController();
  list.addEventListener('click', onClick, { capture: true, signal: listeners.signal });
  document.addEventListener(
    'keydown',
    onEscape(() => view._sortirSelection()),
    { signal: listeners.signal },
  );
  list.classList.add('is-selecting');
  composer?.before(element);
  element.querySelector('button')?.focus({ preventScroll: true }); // the tools of the message are gone
  const close = () => {
    listeners.abort();
    list.classList.remove('is-selecting');
    element.remove();
  };
  view._selectionBarre = { element, count, close };
  _majBarreSelection(view);
}

function _majBarreSelection({ _selectionBarre, _selectionMedia }: ChatView): void {
  if (_selectionBarre) _selectionBarre.count.textContent = t('selection.count', { n: _selectionMedia?.size ?? 0 });
}

/** Gives all these messages a reaction; when each of them has it already, takes it from all. False, and said, when one can't have it. */
export async function reactToAll({ app }: ChatView, messages: readonly Message[], emoji: string): Promise<boolean> {
  const has = ({ reactions }: Message) => !!reactions?.[emoji]?.includes(app.me!.id);
  const missing = messages.filter(msg => !has(msg));
  let refused = 0;
  for (const { chatId, id } of missing.length ? missing : [...messages]) {
    await app.react(chatId, id, emoji).catch(error => {
      console.warn('[kelvo] réaction impossible', id, error);
      refused += 1;
    });
  }
  if (refused) toast(t('toast.change-refused'), 'error');
  return !refused;
}

/** Does something with each message in turn; resolves with how many went well. The mode ends then, unless `stays`. */
async function withEach(
  view: ChatView,
  messages: readonly Message[],
  run: (msg: Message) => Promise<unknown>,
  stays = (_done: number) => false,
): Promise<number> {
  const { _selectionMedia: selection } = view;
  let done = 0;
  for (const msg of messages) {
    try {
      if ((await run(msg)) !== false) done += 1;
    } catch (error) {
      console.warn('[kelvo] sélection : pièce ignorée', msg.id, error);
    }
  }
  if (view._selectionMedia === selection && !stays(done)) view._sortirSelection();
  return done;
}

function _selectionReact(view: ChatView): void {
  const messages = view._messagesSelectionnes();
  if (!messages.length) return;
  const react = async (emoji: string) => {
    const { _selectionMedia: selection } = view;
    if (await reactToAll(view, messages, emoji)) toast(`${t('selection.react')} ${emoji}`, 'success');
    if (view._selectionMedia === selection) view._sortirSelection();
  };
  const items = QUICK_REACTIONS.map(emoji => ({ label: emoji, onSelect: () => react(emoji) }));
  openActionSheet({ title: t('selection.count', { n: messages.length }), items });
}

/** Sends all of it to another conversation; several pieces arrive as one album. */
export function _selectionForward(view: ChatView): void {
  const { ui, app, chatId } = view;
  const messages = view._messagesSelectionnes();
  if (!chatId || !messages.length) return;
  const texts = { title: t('selection.forwardTitle'), none: t('selection.none') };
  chooseChat(ui, chatId, texts, async ({ id }) => {
    const pause = app.secondesAvantEnvoi(id);
    if (pause > 0) return toast(t('chat.slowMode', { s: pause }));
    const groupe = messages.length > 1 ? randomId('grp_') : null;
    const n = await withEach(view, messages, msg => app.forwardMessage(id, msg, { groupe }));
    toast(t(n ? 'selection.forwarded' : 'selection.forwardFailed', { n }), n ? 'success' : 'error');
  });
}

export async function _selectionSave(view: ChatView): Promise<void> {
  const n = await withEach(
    view,
    view._messagesSelectionnes(),
    msg => saveFile(view.app, msg),
    saved => !saved,
  );
  toast(t(n ? 'selection.saved' : 'selection.saveFailed', { n }), n ? 'success' : 'error');
}

/** Own pieces go for everyone, those of others from this device. */
export async function _selectionDelete(view: ChatView): Promise<void> {
  const { app } = view;
  const messages = view._messagesSelectionnes();
  if (!messages.length) return;
  const isOwn = ({ senderId }: Message) => senderId === app.me?.id;
  const own = messages.filter(isOwn).length;
  const confirmed = await confirmDialog({
    title: t('selection.delete'),
    message: [t('selection.count', { n: messages.length }), own && t('selection.forEveryone', { n: own })]
      .filter(Boolean)
      .join(', '),
    confirmLabel: t('selection.delete'),
    danger: true,
  });
  if (!confirmed) return;
  const n = await withEach(view, messages, msg => app.deleteMessage(msg.chatId, msg.id, isOwn(msg)));
  toast(t('selection.deleted', { n }), n ? 'success' : 'error');
}
