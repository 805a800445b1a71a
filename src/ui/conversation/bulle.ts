import type { Message } from '../../core/store/types.ts';
import type { ChatView } from './chat.ts';

/** What stands in a message's bubble. */
export function _bubbleContent(view: ChatView, msg: Message): HTMLElement {
  throw new Error('_bubbleContent: under construction');
}

/** A text with its links, mentions and search marks. */
export function _richText(view: ChatView, text: string, msg?: Message): DocumentFragment {
  throw new Error('_richText: under construction');
}

/** Whether a text is only a few emoji, shown large. */
export function _emojifier(view: ChatView, text: string): boolean {
  throw new Error('_emojifier: under construction');
}
