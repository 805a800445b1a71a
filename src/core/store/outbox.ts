import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';

/** Sends what waits, to everyone or to one person. */
export function _flushOutbox(app: App, onlyPeer: UserId | null = null, options: { force?: boolean } = {}): Promise<void> {
  throw new Error('_flushOutbox: under construction');
}

/** Sends a failed message again. */
export function retryMessage(app: App, chatId: ChatId, msgId: string): Promise<void> {
  throw new Error('retryMessage: under construction');
}
