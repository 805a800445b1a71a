// Keeps the reader’s place while the list changes.
import { $$, followFocus } from '../kit/dom.ts';
import { keepMedia } from './attachments.ts';
import type { ChatView } from './chat.ts';

/** Messages that are tried as the reader's mark, should the first ones go away. */
const MARKS = 20;

/** The element that stands for a message; for a photo that its album does not show, the album. */
export function messageElement({ nodes }: ChatView, msgId: string): HTMLElement | null {
  const element = nodes.messages.querySelector<HTMLElement>(`[data-msg="${CSS.escape(msgId)}"]`);
  return element?.matches('.galerie-item') && !hasRoom(element) ? element.closest('.msg') : element;
}

const hasRoom = (element: HTMLElement) => element.offsetHeight > 0;

/** How far the list can still be scrolled down. */
export const toEnd = ({ nodes: { messages: list } }: ChatView) => list.scrollHeight - list.scrollTop - list.clientHeight;

/**
 * Changes the list under someone's eyes: at its end they stay there, elsewhere the first message they see keeps its place. What
 * they have selected or focused stays so too, also where its element is another one afterwards.
 */
export function keepPlace(view: ChatView, change: () => void, goToEnd = false): void {
  followRoom(view);
  const list = view.nodes.messages;
  const wasAtEnd = view._isAtBottom();
  const left = toEnd(view);
  const marks = goToEnd || wasAtEnd ? [] : visibleMessages(list);
  const first = firstDrawn(list);
  const releases = [keepMedia(list), holdSelection(view), followFocus(list)];
  change();
  for (const release of releases) release();

  if (!list.clientHeight) return; // out of sight, it keeps its place by itself
  // Not the height tells it: where a focused message was exchanged, the browser may have scrolled
  if (goToEnd || (wasAtEnd && view._drawing.showsEnd && toEnd(view) > left)) {
    view.scrollToBottom({ instant: goToEnd });
    return;
  }
  // One above it may have taken the sender's name from it: the next one shows how far all have moved
  if (marks[1] && marks[0]!.id === first && firstDrawn(list) !== first) marks.shift();
  returnTo(view, marks);
}

const firstDrawn = (list: HTMLElement) => list.querySelector<HTMLElement>('[data-msg]')?.dataset.msg;

const roomOf = ({ nodes: { messages: list } }: ChatView) => `${list.clientWidth} ${list.clientHeight}`;

/** Notes where the reader is, and in what room. */
export function notePlace(view: ChatView): void {
  const isAtEnd = view._isAtBottom();
  Object.assign(view._drawing, { isAtEnd, marks: isAtEnd ? [] : visibleMessages(view.nodes.messages), room: roomOf(view) });
}

/** Keeps the reader where they were when the room for the list or the size of its texts has changed. */
export function stayInPlace(view: ChatView): void {
  const { _drawing: drawing } = view;
  if (drawing.chatId !== view.chatId || !view.nodes.messages.clientHeight) return;
  drawing.room = roomOf(view);
  if (drawing.isAtEnd) view.scrollToBottom({ instant: true });
  else returnTo(view, drawing.marks);
  view._updateScrollDown();
}

/** The list's observer tells of another size only at the end of a frame: until then the new place is not the reader's choice. */
export function followRoom(view: ChatView): void {
  const { room } = view._drawing;
  if (room && room !== roomOf(view)) stayInPlace(view);
}

/** A message in view, and where it stands. */
export interface Mark {
  id: string;
  top: number;
}

/** Scrolls until the first mark that is still there stands where it stood. */
function returnTo(view: ChatView, marks: readonly Mark[]): void {
  for (const { id, top } of marks) {
    const element = messageElement(view, id);
    if (!element) continue;
    const shift = element.getBoundingClientRect().top - top;
    if (Math.abs(shift) >= 1) view.nodes.messages.scrollTop += shift; // an idle assignment would end a scroll that is under way
    return;
  }
}

/** The first messages in view. */
function visibleMessages(list: HTMLElement): Mark[] {
  const elements = $$('[data-msg]', list).filter(hasRoom);
  const edge = list.getBoundingClientRect().top;
  let first = 0;
  for (let end = elements.length; first < end; ) {
    const middle = (first + end) >> 1;
    if (elements[middle]!.getBoundingClientRect().bottom > edge) end = middle;
    else first = middle + 1;
  }
  return elements
    .slice(first, first + MARKS)
    .map(element => ({ id: element.dataset.msg!, top: element.getBoundingClientRect().top }));
}

/** The end of a selection as a message and a count of characters in it. */
interface Point {
  id: string;
  at: number;
}

function holdSelection(view: ChatView): () => void {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !view.nodes.messages.contains(selection.anchorNode)) return () => {};
  const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0);
  const isForward = selection.anchorNode === startContainer && selection.anchorOffset === startOffset;
  const from = pointOf(startContainer, startOffset);
  const to = pointOf(endContainer, endOffset);
  return () => {
    if (!from || !to || (startContainer.isConnected && endContainer.isConnected)) return;
    const start = placeOf(view, from, true);
    const end = placeOf(view, to, false);
    if (start && end) selection.setBaseAndExtent(...(isForward ? start : end), ...(isForward ? end : start));
  };
}

function pointOf(node: Node, offset: number): Point | null {
  const element = node instanceof Element ? node : node.parentElement;
  const message = element?.closest<HTMLElement>('[data-msg]');
  if (!message) return null;
  const before = new Range();
  before.setStart(message, 0);
  before.setEnd(node, offset);
  return { id: message.dataset.msg!, at: before.toString().length };
}

/** A selection begins with the text after the point, and ends with the one before it. */
function placeOf(view: ChatView, { id, at }: Point, isStart: boolean): [Node, number] | null {
  const message = messageElement(view, id);
  if (!message) return null;
  const texts = document.createTreeWalker(message, NodeFilter.SHOW_TEXT);
  let left = at;
  for (let text = texts.nextNode() as Text | null; text; text = texts.nextNode() as Text | null) {
    if (left < text.length || (left === text.length && !isStart)) return [text, left];
    left -= text.length;
  }
  return null;
}
