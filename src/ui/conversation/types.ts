// What other rooms know of the conversation.
import type { Message } from '../../core/store/types.ts';
import type { ChatView } from './chat.ts';

/** What cards, dialogs and other rooms may use of the view. */
export type ChatViewPublic = Pick<
  ChatView,
  | 'ui'
  | 'app'
  | 'chatId'
  | 'traductions'
  | 'open'
  | 'close'
  | 'render'
  | 'renderMessages'
  | 'updateEntete'
  | 'updateMessage'
  | 'updateTyping'
  | 'updateTransferProgress'
  | 'scrollToBottom'
  | 'focusComposer'
  | 'toggleSearch'
>;

/** The body of a message kind's bubble; never throws. */
export type Card = (chatView: ChatView, msg: Message) => HTMLElement;

export interface MessageAction {
  icon: string;
  label: string;
  danger?: boolean;
  run: () => unknown;
}
