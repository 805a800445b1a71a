import type { ChatId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat, Message } from './types.ts';

/** Pins a message, or unpins it. */
export function pinMessage(app: App, chatId: ChatId, msgId?: string | null): Promise<string | null> {
  throw new Error('pinMessage: under construction');
}

/** The loaded pinned messages. */
export function pinnedMessagesOf(app: App, chatId: ChatId): Message[] {
  throw new Error('pinnedMessagesOf: under construction');
}

/** The first of them. */
export function pinnedMessageOf(app: App, chatId: ChatId): Message | null {
  throw new Error('pinnedMessageOf: under construction');
}

/** Seconds until the user may write again. */
export function secondesAvantEnvoi(app: App, chatId: ChatId): number {
  throw new Error('secondesAvantEnvoi: under construction');
}

/** Throws while the group's slow mode forbids writing. */
export function _verifierModeLent(app: App, chat: Chat): void {
  throw new Error('_verifierModeLent: under construction');
}

/** Archives a conversation or brings it back. */
export function archiveChat(app: App, chatId: ChatId, archived = true): Promise<boolean | null> {
  throw new Error('archiveChat: under construction');
}
