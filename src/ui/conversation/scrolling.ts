// Ways through the list: older pages, back to the end, to one message.
import { follows } from '../../core/store/messages.ts';
import type { Message } from '../../core/store/types.ts';
import { isCalm } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import { farthest, isListed, type Place, placeAway } from './list.ts';
import { followRoom, messageElement, notePlace, toEnd } from './place.ts';

/** Closer to the end than this, the view follows it. */
const AT_BOTTOM = 48;
const BUTTON_FROM = 120;
/** A glide to the end takes no longer, also on a busy device. */
const GLIDE_MAX = 1000;
/** Closer than this to the first or last message drawn, more are drawn. */
const EDGE = 60;
const SHADOW_FROM = 4;
/** A scroll this long after wheel, touch or key is no longer the reader's. */
const GESTURE = 1500;
const FLASH = 2000;
/** So long after the list has come to rest, its day no longer lies on the words. */
const DAY_SHOWN = 1000;
/** The room above a date in its own place, in pixels. */
const DAY_MARGIN = 12;
/** Messages drawn at once beside the others. */
const PAGE = 50;
/** Messages drawn before and after one that is far from the others. */
const AROUND = 40;

/** Whether the newest message is in view, or about to be. */
export function _isAtBottom(view: ChatView): boolean {
  return view._drawing.showsEnd && (toEnd(view) < AT_BOTTOM || isGliding(view));
}

/** Whether the list is on its way to the end, and the reader has not stopped it. */
function isGliding({ _drawing: { glidesSince }, _scrollUtilisateur }: ChatView): boolean {
  return glidesSince !== null && _scrollUtilisateur < glidesSince && Date.now() - glidesSince < GLIDE_MAX;
}

/** Shows the newest message: from nearby, the list glides there. */
export function scrollToBottom(view: ChatView, { instant = false }: { instant?: boolean } = {}): void {
  if (!view._drawing.showsEnd) {
    view._renderMessages(true);
    return;
  }
  const list = view.nodes.messages;
  const glides = !instant && !isCalm() && !document.hidden && toEnd(view) < list.clientHeight;
  view._drawing.glidesSince = glides ? Date.now() : null;
  list.scrollTo({ top: list.scrollHeight, behavior: glides ? 'smooth' : 'instant' });
  if (list.clientHeight) notePlace(view); // or a bar that has just closed would lead back to where the reader was
}

/** Follows the reader: older pages, the marker, the button back to the end. */
export function _onScroll(view: ChatView): void {
  followRoom(view);
  showDay(view);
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

/**
 * The date of the day one is in lies on its messages: it shows while the reader scrolls. In its own place between them it always
 * stands, and a list that opens at its end, or only follows a new message, brings none back.
 */
function showDay(view: ChatView): void {
  const { _drawing: drawing } = view;
  const list = view.nodes.messages;
  const isRead = drawing.isDragged || Date.now() - view._scrollUtilisateur < GESTURE;
  if (isRead) list.querySelector('.is-under-way')?.classList.remove('is-under-way');
  const hide = () => {
    if (view._drawing !== drawing) return;
    const { top } = list.getBoundingClientRect();
    for (const day of list.querySelectorAll('.day-group')) {
      const box = day.getBoundingClientRect();
      day.classList.toggle('is-under-way', box.top < top - DAY_MARGIN && box.bottom > top);
    }
  };
  if (!isRead && !drawing.dayTimer) {
    hide();
    if (drawing.dayTimer === undefined) {
      for (const day of list.querySelectorAll('.is-under-way > .day-sep')) {
        for (const fading of day.getAnimations()) fading.finish();
      }
    }
    drawing.dayTimer = null;
    return;
  }
  clearTimeout(drawing.dayTimer ?? undefined);
  drawing.dayTimer = setTimeout(() => {
    drawing.dayTimer = null;
    hide();
  }, DAY_SHOWN);
}

/** Shows the button back to the end, with what has arrived since the reader left it. */
export function _updateScrollDown(view: ChatView): void {
  const { app, chatId, nodes } = view;
  if (!nodes.messages.clientHeight) return; // out of sight, nobody reads
  notePlace(view);
  nodes.chat.classList.toggle('is-scrolled', nodes.messages.scrollTop > SHADOW_FROM);
  if (!nodes.scrollDown) return;
  const isShown = !view._drawing.showsEnd || (toEnd(view) > BUTTON_FROM && !isGliding(view));
  nodes.scrollDown.classList.toggle('hidden', !isShown);
  nodes.scrollDown.classList.toggle('is-visible', isShown);
  const messages = chatId ? app.messagesOf(chatId) : [];
  if (!isShown) {
    view._bottomSeenTs = messages.findLast(message => app.isNews(message))?.ts ?? Date.now();
    return;
  }
  const seen = view._bottomSeenTs ?? 0;
  const count = messages.filter(message => message.ts > seen && app.isNews(message)).length;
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
  const { app, chatId, _drawing: drawing } = view;
  const messages = chatId ? app.messagesOf(chatId) : [];
  if (view._loadingOlder || !chatId || !messages[0]) return;
  let undrawn = indexFrom(messages, drawing.since);
  if (!undrawn && !drawing.isWhole) {
    view._loadingOlder = true;
    try {
      undrawn = await app.loadOlder(chatId, messages[0].ts);
      drawing.isWhole = !undrawn;
    } catch (error) {
      console.warn('[kelvo] messages plus anciens illisibles', error); // the next scroll tries again
    } finally {
      view._loadingOlder = false;
    }
  }
  if (!undrawn || view._drawing !== drawing) return;
  drawing.since = placeAway(messages, undrawn, -PAGE);
  const end = farthest(messages, indexFrom(messages, drawing.since) - 1, 1);
  if (follows(drawing.until, end)) drawing.until = end;
  view._renderMessages();
}

/** Puts newer messages below, on the way back from the past. */
function drawLater(view: ChatView): void {
  const { app, chatId, _drawing: drawing } = view;
  const messages = app.messagesOf(chatId!);
  const lastDrawn = () => messages.findLastIndex(msg => !follows(msg, drawing.until));
  drawing.until = placeAway(messages, lastDrawn(), PAGE);
  const start = farthest(messages, lastDrawn() + 1, -1);
  if (follows(start, drawing.since!)) drawing.since = start;
  view._renderMessages();
}

/** How many messages stand before a place. */
const indexFrom = (messages: readonly Message[], place: Place | null) =>
  place ? messages.filter(msg => follows(place, msg)).length : 0;

/** Has the next redraw show a loaded message and those around it; false when there is no such message. */
export function drawAround({ app, chatId, _drawing: drawing }: ChatView, msgId: string): boolean {
  const messages = chatId ? app.messagesOf(chatId) : [];
  const index = messages.findIndex(({ id }) => id === msgId);
  if (index < 0 || !isListed(messages[index]!)) return false;
  drawing.since = placeAway(messages, index, -AROUND);
  drawing.until = placeAway(messages, index, AROUND);
  return true;
}

/** Brings a loaded message to the middle of the list. Where it is not drawn yet, no way leads there: it is shown at once. */
export function centre(view: ChatView, msgId: string, behavior?: ScrollBehavior): HTMLElement | null {
  const isDrawn = !!messageElement(view, msgId);
  if (!isDrawn && drawAround(view, msgId)) view._renderMessages();
  const element = messageElement(view, msgId);
  if (!element) return null;
  const list = view.nodes.messages;
  const [box, frame] = [element.getBoundingClientRect(), list.getBoundingClientRect()];
  const top = list.scrollTop + box.top - frame.top - (list.clientHeight - box.height) / 2;
  view._drawing.glidesSince = null;
  list.scrollTo({ top, behavior: behavior ?? (isDrawn && !isCalm() ? 'smooth' : 'instant') });
  return element;
}

/** Scrolls to a message and highlights it. */
export function _flashMessage(view: ChatView, msgId: string, behavior?: ScrollBehavior): void {
  const element = centre(view, msgId, behavior);
  if (!element) return;
  element.classList.add('is-highlight');
  setTimeout(() => element.classList.remove('is-highlight'), FLASH);
}
