import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Message, TextOptions } from './types.ts';

/** Sends a text; null when it is empty. */
export function sendText(app: App, chatId: ChatId, text: string, options: TextOptions = {}): Promise<Message | null> {
  throw new Error('sendText: under construction');
}

/** Sends a contact's card. */
export function sendContact(app: App, chatId: ChatId, contactId: UserId): Promise<Message> {
  throw new Error('sendContact: under construction');
}

/** Sends any contact card. */
export function _envoyerFiche(app: App, chatId: ChatId, fiche: { id: UserId; name?: string; bio?: string }): Promise<Message> {
  throw new Error('_envoyerFiche: under construction');
}
