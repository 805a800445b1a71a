import type { ChatId, Envelope, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { EnvelopeDrop } from './types.ts';

/** Takes in an envelope from the socket or a direct link. */
export function _onEnvelope(app: App, env: Envelope, viaP2P: UserId | null = null, seq: number | null = null): Promise<void> {
  throw new Error('_onEnvelope: under construction');
}

/** Checks, opens and dispatches an envelope. */
export function _traiterEnveloppe(app: App, env: Envelope, viaP2P: UserId | null = null): Promise<void> {
  throw new Error('_traiterEnveloppe: under construction');
}

/** Moves this device's position in the mailbox forward. */
export function _avancerCurseur(app: App, seq: number): Promise<void> {
  throw new Error('_avancerCurseur: under construction');
}

/** Notes a refused envelope. */
export function _drop(app: App, env: Envelope, reason: EnvelopeDrop['reason'], extra = ''): void {
  throw new Error('_drop: under construction');
}

/** Fetches what arrived while this device was away. */
export function pullMailbox(app: App): Promise<void> {
  throw new Error('pullMailbox: under construction');
}

/** The conversation that a received body belongs to. */
export function _chatIdFor(app: App, fromId: UserId, body: { groupId?: string | null }): ChatId {
  throw new Error('_chatIdFor: under construction');
}
