import type { Message } from '../../core/store/types.ts';
import type { ChatView } from './chat.ts';
import type { MessageAction } from './types.ts';

/** What can be done with a message. */
export function _actionsFor(view: ChatView, msg: Message): MessageAction[] {
  throw new Error('_actionsFor: under construction');
}

/** Offers the quick reactions. */
export function _quickReact(view: ChatView, msg: Message, anchor?: HTMLElement): void {
  throw new Error('_quickReact: under construction');
}

/** Opens the editor of an own message. */
export function _editMessage(view: ChatView, msg: Message): void {
  throw new Error('_editMessage: under construction');
}

/** Offers the ways to delete a message. */
export function _deleteMenu(view: ChatView, msg: Message): void {
  throw new Error('_deleteMenu: under construction');
}
