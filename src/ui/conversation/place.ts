import { $$, followFocus } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';

/** Messages that are tried as the reader's mark, should the first ones go away. */
const MARKS = 20;

/** The element that stands for a message. */
export function messageElement({ nodes }: ChatView, msgId: string): HTMLElement | null {
  return nodes.messages.querySelector<HTMLElement>(`[data-msg="${CSS.escape(msgId)}"]`);
}

/**
 * Changes the list under someone's eyes: at its end they stay there, elsewhere the first message they see keeps its place. What
 * they have selected or focused stays so too, also where its element is another one afterwards.
 */
export function keepPlace(view: ChatView, change: () => void, goToEnd = false): void {
  const list = view.nodes.messages;
  const wasAtEnd = view._isAtBottom();
  const height = list.scrollHeight;
  const marks = goToEnd || wasAtEnd ? [] : visibleMessages(list);
  const releases = [holdSelection(view), followMessageFocus(view)];
  change();
  for (const release of releases) release();

  if (!list.clientHeight) return; // out of sight, it keeps its place by itself
  if (goToEnd || (wasAtEnd && view._dessin.showsEnd && list.scrollHeight !== height)) {
    view.scrollToBottom();
    return;
  }
  for (const { id, top } of marks) {
    const element = messageElement(view, id);
    if (!element) continue;
    const shift = element.getBoundingClientRect().top - top;
    if (Math.abs(shift) >= 1) list.scrollTop += shift; // an idle assignment would end a scroll that is under way
    return;
  }
}

/** The first messages in view, and where they stand. */
function visibleMessages(list: HTMLElement): { id: string; top: number }[] {
  const elements = $$('[data-msg]', list);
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

function followMessageFocus(view: ChatView): () => void {
  const message = document.activeElement?.closest<HTMLElement>('[data-msg]');
  if (!message || !view.nodes.messages.contains(message)) return () => {};
  return followFocus(message, () => messageElement(view, message.dataset.msg!));
}
