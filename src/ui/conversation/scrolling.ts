import type { ChatView } from './chat.ts';
import { farthest, isListed, timeAway } from './list.ts';
import { followRoom, messageElement, notePlace, toEnd } from './place.ts';

/** Closer to the end than this, the view follows it. */
const AT_BOTTOM = 48;
const BUTTON_FROM = 120;
/** Closer than this to the first or last message drawn, more are drawn. */
const EDGE = 60;
const SHADOW_FROM = 4;
/** A scroll this long after wheel, touch or key is no longer the reader's. */
const GESTURE = 1500;
const FLASH = 2000;
/** Messages drawn at once beside the others. */
const PAGE = 50;
/** Messages drawn before and after one that is far from the others. */
const AROUND = 40;

/** Whether the newest message is in view. */
export function _isAtBottom(view: ChatView): boolean {
  return view._drawing.showsEnd && toEnd(view) < AT_BOTTOM;
}

/** Shows the newest message. */
export function scrollToBottom(view: ChatView, { instant = false }: { instant?: boolean } = {}): void {
  if (!view._drawing.showsEnd) {
    view._renderMessages(true);
    return;
  }
  const list = view.nodes.messages;
  list.scrollTo({ top: list.scrollHeight, behavior: instant ? 'instant' : 'auto' });
}

/** Follows the reader: older pages, the marker, the button back to the end. */
export function _onScroll(view: ChatView): void {
  followRoom(view);
  const isAtBottom = view._isAtBottom();
  view._updateScrollDown();
  if (view.nodes.messages.scrollTop < EDGE) void view.loadOlder();
  if (!view._drawing.showsEnd && toEnd(view) < EDGE) drawLater(view);
  if (view.firstUnreadId && isAtBottom && Date.now() - view._scrollUtilisateur < GESTURE) {
    view.firstUnreadId = null;
    view._scrollUtilisateur = 0;
    view.nodes.messages.querySelector('.unread-sep')?.remove();
  }
}

/** Shows the button back to the end, with what has arrived since the reader left it. */
export function _updateScrollDown(view: ChatView): void {
  const { app, chatId, nodes } = view;
  if (!nodes.messages.clientHeight) return; // out of sight, nobody reads
  notePlace(view);
  nodes.chat.classList.toggle('is-scrolled', nodes.messages.scrollTop > SHADOW_FROM);
  if (!nodes.scrollDown) return;
  const isShown = !view._drawing.showsEnd || toEnd(view) > BUTTON_FROM;
  nodes.scrollDown.classList.toggle('hidden', !isShown);
  nodes.scrollDown.classList.toggle('is-visible', isShown);
  const messages = chatId ? app.messagesOf(chatId) : [];
  if (!isShown) {
    view._bottomSeenTs = messages.at(-1)?.ts ?? Date.now();
    return;
  }
  const seen = view._bottomSeenTs ?? 0;
  const count = messages.filter(({ ts, senderId, system }) => ts > seen && senderId !== app.me?.id && !system).length;
  const badge = nodes.scrollDownCount;
  if (!badge) return;
  badge.textContent = count > 99 ? '99+' : count ? String(count) : '';
  badge.classList.toggle('hidden', !count);
}

/** Back to the newest messages: what was unread is read. */
export function backToEnd(view: ChatView): void {
  view.scrollToBottom();
  view.firstUnreadId = null;
  view._updateScrollDown();
  if (view.chatId) void view.app.markRead(view.chatId);
}

/** Puts older messages above: those in memory first. */
export async function loadOlder(view: ChatView): Promise<void> {
  const { app, chatId, _drawing: dessin } = view;
  const messages = chatId ? app.messagesOf(chatId) : [];
  if (view._loadingOlder || !chatId || !messages[0]) return;
  let undrawn = messages.filter(({ ts }) => ts < (dessin.since ?? 0)).length;
  if (!undrawn && !dessin.isWhole) {
    view._loadingOlder = true;
    try {
      undrawn = await app.loadOlder(chatId, messages[0].ts);
      dessin.isWhole = !undrawn;
    } catch (error) {
      console.warn('[kelvo] messages plus anciens illisibles', error); // the next scroll tries again
    } finally {
      view._loadingOlder = false;
    }
  }
  if (!undrawn || view._drawing !== dessin) return;
  dessin.since = timeAway(messages, undrawn, -PAGE);
  const first = messages.findIndex(({ ts }) => ts >= dessin.since!);
  dessin.until = Math.min(dessin.until, farthest(messages, first - 1, 1));
  view._renderMessages();
}

/** Puts newer messages below, on the way back from the past. */
function drawLater(view: ChatView): void {
  const { app, chatId, _drawing: dessin } = view;
  const messages = app.messagesOf(chatId!);
  const last = messages.findLastIndex(({ ts }) => ts <= dessin.until);
  dessin.until = timeAway(messages, last, PAGE);
  const end = messages.findLastIndex(({ ts }) => ts <= dessin.until);
  dessin.since = Math.max(dessin.since!, farthest(messages, end + 1, -1));
  view._renderMessages();
}

/** Has the next redraw show a loaded message and those around it; false when there is no such message. */
export function drawAround({ app, chatId, _drawing: dessin }: ChatView, msgId: string): boolean {
  const messages = chatId ? app.messagesOf(chatId) : [];
  const index = messages.findIndex(({ id }) => id === msgId);
  if (index < 0 || !isListed(messages[index]!)) return false;
  dessin.since = timeAway(messages, index, -AROUND);
  dessin.until = timeAway(messages, index, AROUND);
  return true;
}

/** Brings a loaded message to the middle of the list. Where it is not drawn yet, no way leads there: it is shown at once. */
export function centrer(view: ChatView, msgId: string, behavior?: ScrollBehavior): HTMLElement | null {
  const isDrawn = !!messageElement(view, msgId);
  if (!isDrawn && drawAround(view, msgId)) view._renderMessages();
  const element = messageElement(view, msgId);
  if (!element) return null;
  const list = view.nodes.messages;
  const [box, frame] = [element.getBoundingClientRect(), list.getBoundingClientRect()];
  const isCalm = !isDrawn || matchMedia('(prefers-reduced-motion: reduce)').matches;
  const top = list.scrollTop + box.top - frame.top - (list.clientHeight - box.height) / 2;
  list.scrollTo({ top, behavior: behavior ?? (isCalm ? 'instant' : 'smooth') });
  return element;
}

/** Scrolls to a message and highlights it. */
export function _flashMessage(view: ChatView, msgId: string, behavior?: ScrollBehavior): void {
  const element = centrer(view, msgId, behavior);
  if (!element) return;
  element.classList.add('is-highlight');
  setTimeout(() => element.classList.remove('is-highlight'), FLASH);
}
