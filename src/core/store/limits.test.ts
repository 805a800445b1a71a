/*
 * Checks that an allowance starts afresh when the clock jumps backwards.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Allowance } from './limits.ts';

afterEach(() => vi.useRealTimers());

test('a clock that is put right by hours leaves nobody unanswered until then', () => {
  vi.useFakeTimers({ now: Date.now() + 3 * 3_600_000 });
  const allowance = new Allowance(1, 60_000);
  expect([allowance.take('ben'), allowance.take('ben')]).toEqual([true, false]);
  // The difference is now about minus three hours; only its absolute value exceeds the period.
  vi.setSystemTime(Date.now() - 3 * 3_600_000);
  expect([allowance.take('ben'), allowance.take('ben')]).toEqual([true, false]);
});
