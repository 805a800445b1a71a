import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat, ReceiptBody, TypingBody } from './types.ts';

/** Tells someone that messages arrived or were read. */
export function _sendReceipt(app: App, peerId: UserId, chat: Chat, ids: string[], state: 'delivered' | 'read'): Promise<void> {
  throw new Error('_sendReceipt: under construction');
}

/** Moves own messages forward after a receipt. */
export function _receiveReceipt(app: App, fromId: UserId, body: ReceiptBody): Promise<void> {
  throw new Error('_receiveReceipt: under construction');
}

/** Tells a conversation that the user types or stopped. */
export function setTyping(app: App, chatId: ChatId, state: boolean): Promise<void> {
  throw new Error('setTyping: under construction');
}

/** Notes who is typing. */
export function _receiveTyping(app: App, fromId: UserId, body: TypingBody): void {
  throw new Error('_receiveTyping: under construction');
}

/** Who is typing in a conversation. */
export function typingIn(app: App, chatId: ChatId): UserId[] {
  throw new Error('typingIn: under construction');
}

/** Marks a conversation read. */
export function markRead(app: App, chatId: ChatId): Promise<void> {
  throw new Error('markRead: under construction');
}

/** Notes the conversation on screen. */
export function setActiveChat(app: App, chatId: ChatId | null): void {
  throw new Error('setActiveChat: under construction');
}
