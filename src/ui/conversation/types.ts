import type { Message } from '../../core/store/types.ts';
import type { ChatView } from './chat.ts';

/** The body of a message kind's bubble; never throws. */
export type Carte = (chatView: ChatView, msg: Message) => HTMLElement;

export interface MessageAction {
  icon: string;
  label: string;
  danger?: boolean;
  run: () => unknown;
}
