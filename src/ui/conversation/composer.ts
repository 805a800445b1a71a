// The text field: what is written, quoted, kept as a draft and sent.
import { TEXT_MAX } from '../../core/store/limits.ts';
import type { Chat, Message, StoreError } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { holdPage, toast, toldToWait } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import { DELAI_BROUILLON } from './constants.ts';
import { quotedText } from './lines.ts';
import { takesKey } from './mentions.ts';
import { authorOf } from './message.ts';

const FIELD_MAX = 160;
/** The pane is shown first. */
const FOCUS_DELAY = 60;

/** Puts the caret into the text field, where that opens no keyboard on the screen and nothing else has been taken up meanwhile. */
export function focusComposer({ nodes: { input } }: ChatView): void {
  if (!matchMedia('(hover: hover) and (pointer: fine)').matches) return;
  const former = document.activeElement;
  setTimeout(() => {
    const focused = document.activeElement;
    if (focused?.closest('.modal') || (focused !== former && focused !== document.body)) return;
    input.focus();
  }, FOCUS_DELAY);
}

/** Quotes a message in the next one, or none. */
export function setReply(view: ChatView, msg: Message | null): void {
  const { replyPreview, replyName, replyText, input, left } = view.nodes;
  if (msg && left?.textContent) {
    toast(left.textContent); // there is no field to answer in
    return;
  }
  view.replyTo = msg;
  view._releaseReply?.();
  view._releaseReply = msg && holdPage();
  replyPreview?.classList.toggle('hidden', !msg);
  if (replyName) replyName.textContent = msg && authorOf(view, msg.senderId);
  if (replyText) replyText.textContent = msg && view._quoteText(msg);
  if (msg) input.focus();
}

/** The message being answered has changed: its new words are quoted, and none of one that was deleted. */
export function followReply(view: ChatView, msg: Message): void {
  if (msg.deleted) view.setReply(null);
  else if (view.nodes.replyText) view.nodes.replyText.textContent = view._quoteText(msg);
}

/** Messages have disappeared: no quote keeps the words of one of them. */
export function releaseReply(view: ChatView): void {
  const { app, replyTo } = view;
  if (replyTo && !app.messagesOf(replyTo.chatId).some(({ id }) => id === replyTo.id)) view.setReply(null);
}

/** Sends what is written. */
export async function sendCurrent(view: ChatView): Promise<void> {
  const { app, chatId, replyTo, nodes } = view;
  if (!chatId || !app.chats.has(chatId)) return;
  if (view.piecesJointes.taille()) {
    sendTray(view);
    return;
  }
  const text = nodes.input.value;
  if (!text.trim()) return;
  takeText(view);
  view.setReply(null);
  // A click on the button took it, and with it the keyboard of a phone
  if (document.activeElement === nodes.send) nodes.input.focus({ preventScroll: true });
  view.scrollToBottom({ instant: true }); // from there the list follows the new message
  try {
    await app.sendText(chatId, text, { replyTo: replyTo && { ...replyTo, text: quotedText(view, replyTo) } });
  } catch (error) {
    giveBack(view, chatId, text);
    const { code, message } = error as StoreError;
    if (toldToWait(error)) return;
    if (code === 'text_too_long') toast(t('chat.tooLong'), 'error');
    else toast(message || t('chat.sendFailed'), 'error');
  }
}

/** Sends the pieces of the tray, with what is written as their caption. What would be refused stays where it is. */
function sendTray(view: ChatView): void {
  const pause = view.app.secondesAvantEnvoi(view.chatId!);
  if (pause > 0) toast(t('chat.slowMode', { s: pause }));
  else if (view.nodes.input.value.trim().length > TEXT_MAX) toast(t('chat.tooLong'), 'error');
  else view.piecesJointes.envoyerTout();
}

/** Puts the conversation's draft into the field. */
export function showDraft(view: ChatView, { draft = '' }: Pick<Chat, 'draft'>): void {
  view.nodes.input.value = draft;
  view.shownDraft = draft;
  view._isBusy = false;
  view._autoGrow();
}

/** What another page has sent does not stay here to be sent again. */
export function followDraft(view: ChatView, chat: Chat): void {
  const { value } = view.nodes.input;
  const isUntouched = !!value && !view._isBusy && value === view.shownDraft;
  if (isUntouched && value !== (chat.draft ?? '')) showDraft(view, chat);
}

/** Takes the text out of the field, and out of the draft. */
export function takeText(view: ChatView): string {
  const { input } = view.nodes;
  const text = input.value;
  const chat = view.app.chats.get(view.chatId!);
  showDraft(view, {});
  view._cacherMentions();
  if (chat) chat.draft = '';
  void _persisterBrouillon(view, view.chatId!);
  return text;
}

/** Puts a text that did not leave back where it was written, in front of what has been written there since. */
export function giveBack(view: ChatView, chatId: string, text: string): void {
  const { input } = view.nodes;
  const chat = view.app.chats.get(chatId);
  if (!chat || !text) return;
  const isOpen = view.chatId === chatId;
  const since = (isOpen ? input.value : chat.draft) ?? '';
  chat.draft = since.trim() ? `${text}\n${since}` : text;
  if (isOpen) {
    input.value = chat.draft;
    view._autoGrow();
  }
  void _persisterBrouillon(view, chatId);
}

/** Fits the field to its text. */
export function _autoGrow(view: ChatView): void {
  const { input } = view.nodes;
  input.style.height = 'auto';
  input.style.height = `${Math.min(input.scrollHeight, FIELD_MAX)}px`;
  view.stayInPlace(); // for the measure the list had more room, and may have scrolled
  view._majBoutonEnvoi();
}

/** Shows whether there is something to send. */
export function _majBoutonEnvoi({ nodes: { input, send }, piecesJointes }: ChatView): void {
  send?.classList.toggle('is-ready', !!input.value.trim() || piecesJointes.taille() > 0);
}

/** Follows what is typed. */
export function _onComposerInput(view: ChatView): void {
  const { app, chatId, nodes } = view;
  view._autoGrow();
  view._majMentions();
  if (!chatId) return;
  view._isBusy = true;
  const text = nodes.input.value;
  const chat = app.chats.get(chatId);
  if (chat) {
    chat.draft = text;
    view._planifierBrouillon();
  }
  void app.setTyping(chatId, !!text);
}

/** Keys of the text field. */
export function _onComposerKey(view: ChatView, event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing) return;
  if (takesKey(view, event)) {
    event.preventDefault();
    return;
  }
  if (event.key === 'Enter' && !event.shiftKey && view.app.settings.sendOnEnter) void view.sendCurrent();
  else if (event.key === 'Escape' && view.replyTo) view.setReply(null);
  else if (event.key !== 'ArrowUp' || !recallLast(view)) return;
  event.preventDefault();
}

/** Puts the user's last text into the empty field, to be sent again. */
function recallLast(view: ChatView): boolean {
  const { app, chatId, nodes } = view;
  if (nodes.input.value || !chatId) return false;
  const isOwn = ({ senderId, deleted, system, kind }: Message) =>
    senderId === app.me?.id && !deleted && !system && kind !== 'call';
  const text = app.messagesOf(chatId).findLast(isOwn)?.text;
  if (!text) return false;
  nodes.input.value = text;
  view._autoGrow();
  return true;
}

/** Saves the draft soon. */
export function _planifierBrouillon(view: ChatView): void {
  if (!view.chatId) return;
  clearTimeout(view._brouillonTimer ?? undefined);
  view._brouillonChatId = view.chatId;
  view._brouillonTimer = window.setTimeout(() => void view._persisterBrouillon(), DELAI_BROUILLON);
}

/** Saves the draft now: that of the conversation whose text changed last, unless another one is named. */
export async function _persisterBrouillon(view: ChatView, chatId = view._brouillonChatId ?? view.chatId): Promise<void> {
  const isChanged = chatId === view._brouillonChatId;
  if (isChanged) {
    clearTimeout(view._brouillonTimer ?? undefined);
    view._brouillonTimer = null;
    view._brouillonChatId = null;
  }
  const chat = chatId && view.app.chats.get(chatId);
  if (!chat) return;
  // Another page of the browser may have written the conversation since
  if (view._isBusy && chatId === view.chatId) chat.draft = view.nodes.input.value;
  if (!chat.draft) delete chat.draft;
  try {
    await view.app._persistChat(chat);
  } catch (error) {
    console.warn('[kelvo] brouillon non enregistré', error); // no reason to stop a sending or a change of conversation
  }
  if (isChanged) view.ui.renderList(); // it stands in the conversation's row
}
