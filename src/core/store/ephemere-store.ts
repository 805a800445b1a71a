import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat, EphemeralBody } from './types.ts';

/** Sets how long messages of a conversation live. */
export function reglerEphemere(app: App, chatId: ChatId, dureeMs: number): Promise<Chat['ephemere'] | null> {
  throw new Error('reglerEphemere: under construction');
}

/** Applies a participant's setting. */
export function _receiveEphemere(app: App, fromId: UserId, body: EphemeralBody): Promise<void> {
  throw new Error('_receiveEphemere: under construction');
}

/** Deletes what has outlived its time. */
export function _purgerEphemeres(app: App, now = Date.now()): Promise<number> {
  throw new Error('_purgerEphemeres: under construction');
}
