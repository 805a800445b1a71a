import type { Message } from '../../core/store/types.ts';
import type { ChatView } from './chat.ts';

/** Builds a message's element. */
export function _messageNode(
  view: ChatView,
  msg: Message,
  options: { followUp?: boolean; lastOfGroup?: boolean } = {},
): HTMLElement {
  throw new Error('_messageNode: under construction');
}

/** Menu, reply and reaction gestures of a message. */
export function _wireMessageGestures(view: ChatView, node: HTMLElement, msg: Message): void {
  throw new Error('_wireMessageGestures: under construction');
}

/** Time and delivery mark. */
export function _timeLine(view: ChatView, msg: Message): HTMLElement {
  throw new Error('_timeLine: under construction');
}
