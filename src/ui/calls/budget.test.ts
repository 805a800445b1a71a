/*
 * Follows the bitrate limit of one connection through changes of its network path, then its share
 * once a second person joins. Fake timers stop just short of the three-second delay and then step
 * over it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Phone } from '../../../tests/support/phones.ts';
import { el } from '../kit/dom.ts';
import type { CallLink } from './types.ts';

beforeEach(() => {
  vi.useFakeTimers();
  document.body.replaceChildren(el('div', { id: 'call-root' }));
  Phone.all = [];
});
afterEach(() => vi.useRealTimers());

test('the limit of a picture falls at once with its path, and rises when the path has lasted for three seconds', () => {
  const ana = Phone.of('ana', ['ana', 'ben', 'cid']);
  // Without senders nothing is applied to a real connection: the limit is read from `capVideo`
  // alone.
  const link = () => ({ pc: { getSenders: () => [], close() {} } }) as unknown as CallLink;
  const ben = link();
  ana.peers.set('ben', ben);
  ana.state = 'connected';
  ana._refreshVideoCaps();
  const follow = (path: 'local' | 'nat' | 'relais', ms: number) => {
    ana._ajusterBudgetVideo('ben', ben, path);
    vi.advanceTimersByTime(ms);
    return ben.capVideo;
  };
  expect(follow('local', 2900)).toBe(1_200_000);
  expect(follow('local', 100)).toBe(3_000_000); // seen again: the time goes on
  expect(follow('relais', 0)).toBe(1_200_000);
  expect(follow('local', 2900)).toBe(1_200_000);
  // The change from `local` to `nat` starts the delay anew, though both would raise the limit:
  // 2900 ms of the one do not count for the other.
  expect(follow('nat', 2900)).toBe(1_200_000);
  expect(follow('nat', 100)).toBe(1_800_000);

  ana.peers.set('cid', link());
  ana._refreshVideoCaps();
  expect([...ana.peers.values()].map(({ capVideo }) => capVideo)).toEqual([900_000, 900_000]);
});
