/*
 * Runs small albums of message states through statutLot and checks the one state that stands for
 * them all.
 */
import { expect, test } from 'vitest';
import type { MessageState } from '../store/types.ts';
import { statutLot } from './album-state.ts';

// 'queued' and 'sending' share rank 1, and only a lower rank replaces the first state, so their
// order decides.
test.each([
  [['read', 'delivered'], 'delivered'],
  [['read', 'failed', 'sending'], 'failed'],
  [['queued', 'sending'], 'queued'],
  [['sending', 'queued'], 'sending'],
  [['read', undefined], 'sent'],
  [['read', 'constructor'], 'sent'],
  [[], 'sent'],
])('an album of %j is %s', (states, state) => {
  expect(statutLot(states.map(state => ({ state: state as MessageState })))).toBe(state);
});
