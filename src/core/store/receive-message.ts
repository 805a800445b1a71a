import type { Envelope, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { MessageBody } from './types.ts';

/** Stores a received message and announces it. */
export function _receiveMessage(app: App, fromId: UserId, body: MessageBody, env: Envelope): Promise<void> {
  throw new Error('_receiveMessage: under construction');
}
