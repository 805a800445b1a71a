import type { Message, MessageState } from '../store/types.ts';

/** How far a state is on its way. */
export const RANG_STATUT: Record<MessageState, number> = { failed: 0, sending: 1, queued: 1, sent: 2, delivered: 3, read: 4 };

const isState = (value: unknown): value is MessageState => typeof value === 'string' && Object.hasOwn(RANG_STATUT, value);

/** The state of messages that were sent together: that of the one least far on its way. */
export function statutLot(messages: readonly Partial<Pick<Message, 'state'>>[], defaut: MessageState = 'sent'): MessageState {
  if (!Array.isArray(messages)) return 'sent';
  const rank = (state: MessageState) => RANG_STATUT[state] ?? RANG_STATUT.sent;
  const states = messages.map(({ state }) => (isState(state) ? state : defaut));
  return states.reduce((least, state) => (rank(state) < rank(least) ? state : least), states[0] ?? 'sent');
}
