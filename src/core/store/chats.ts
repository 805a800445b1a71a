import type { CallLogDetail } from '../calls/types.ts';
import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat, LastMessage, Message } from './types.ts';

/** Reads every conversation record. */
export function _loadChats(app: App): Promise<void> {
  throw new Error('_loadChats: under construction');
}

/** Conversations for the home list, in its order. */
export function chatsList(app: App, options: { archived?: boolean } = {}): Chat[] {
  throw new Error('chatsList: under construction');
}

/** Archived conversations without unread messages. */
export function archivedChats(app: App): Chat[] {
  throw new Error('archivedChats: under construction');
}

/** Unread messages over all conversations. */
export function unreadTotal(app: App): number {
  throw new Error('unreadTotal: under construction');
}

/** Keeps a conversation record in memory and on disk. */
export function _persistChat(app: App, chat: Chat): Promise<void> {
  throw new Error('_persistChat: under construction');
}

/** The conversation with a person, created when missing. */
export function _ensureDmChat(app: App, peerId: UserId): Chat {
  throw new Error('_ensureDmChat: under construction');
}

/** Deletes a conversation from this device. */
export function deleteChat(app: App, chatId: ChatId): Promise<boolean> {
  throw new Error('deleteChat: under construction');
}

/** Deletes several conversations from this device. */
export function deleteChats(app: App, chatIds: ChatId[]): Promise<number> {
  throw new Error('deleteChats: under construction');
}

/** Erases all that this device holds of a conversation. */
export function _purgerConversation(app: App, chatId: ChatId): Promise<void> {
  throw new Error('_purgerConversation: under construction');
}

/** Loads the newest messages of a conversation on first use. */
export function openChat(app: App, chatId: ChatId): Promise<Message[]> {
  throw new Error('openChat: under construction');
}

/** The loaded messages; never loads. */
export function messagesOf(app: App, chatId: ChatId): Message[] {
  throw new Error('messagesOf: under construction');
}

/** The newest loaded message, else the preview. */
export function lastMessageOf(app: App, chatId: ChatId): Message | LastMessage | null {
  throw new Error('lastMessageOf: under construction');
}

/** Puts older messages in front of the loaded ones. */
export function loadOlder(app: App, chatId: ChatId, beforeTs: number, limit = 100): Promise<number> {
  throw new Error('loadOlder: under construction');
}

/** Searches conversation names and all stored messages. */
export function search(app: App, query: string, limit = 60): Promise<{ chat: Chat; message: Message | null }[]> {
  throw new Error('search: under construction');
}

/** Adds or replaces a message, refreshes its conversation and announces it. */
export function _appendMessage(app: App, message: Message): Promise<Message> {
  throw new Error('_appendMessage: under construction');
}

/** Changes fields of a stored message. */
export function _patchMessage(app: App, chatId: ChatId, msgId: string, patch: Partial<Message>): Promise<Message | null> {
  throw new Error('_patchMessage: under construction');
}

/** Writes a local note into a conversation. */
export function _systemMessage(
  app: App,
  chat: Chat,
  text: string,
  options: { silent?: boolean; kind?: 'system' | 'call'; call?: CallLogDetail } = {},
): Message {
  throw new Error('_systemMessage: under construction');
}
