import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { DeleteBody, EditBody, Message, ReactionBody } from './types.ts';

/** Adds or takes back a reaction. */
export function react(app: App, chatId: ChatId, msgId: string, emoji: string): Promise<void> {
  throw new Error('react: under construction');
}

/** Changes the text of an own message for everyone. */
export function editMessage(app: App, chatId: ChatId, msgId: string, text: string): Promise<Message | null> {
  throw new Error('editMessage: under construction');
}

/** Deletes a message here or for everyone. */
export function deleteMessage(app: App, chatId: ChatId, msgId: string, forEveryone = false): Promise<void> {
  throw new Error('deleteMessage: under construction');
}

/** Sends a copy of a message into another conversation. */
export function forwardMessage(
  app: App,
  targetChatId: ChatId,
  message: Message,
  options: { groupe?: string | null } = {},
): Promise<Message | null> {
  throw new Error('forwardMessage: under construction');
}

/** Applies a received reaction. */
export function _receiveReaction(app: App, fromId: UserId, body: ReactionBody): Promise<void> {
  throw new Error('_receiveReaction: under construction');
}

/** Applies a received edit to a message of its sender. */
export function _receiveEdit(app: App, fromId: UserId, body: EditBody): Promise<void> {
  throw new Error('_receiveEdit: under construction');
}

/** Applies a received deletion to a message of its sender. */
export function _receiveDelete(app: App, fromId: UserId, body: DeleteBody): Promise<void> {
  throw new Error('_receiveDelete: under construction');
}
