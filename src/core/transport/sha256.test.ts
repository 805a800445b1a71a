/*
 * Compares the digest computed in steps with the platform's for each length from 0 to 199, which
 * covers the padding on both sides of the block boundaries.
 */
import { expect, test } from 'vitest';
import { Sha256 } from './sha256.ts';

test('steps of any size give the digest that the platform gives for the whole', async () => {
  const data = crypto.getRandomValues(new Uint8Array(1000));
  for (let length = 0; length < 200; length++) {
    const whole = data.subarray(0, length);
    const steps = new Sha256();
    // Pieces grow by one byte, the last cut to fit: 10 bytes go as 1, 2, 3, 4.
    for (let at = 0, step = 1; at < length; at += step++) steps.update(whole.subarray(at, Math.min(at + step, length)));
    const expected = new Uint8Array(await crypto.subtle.digest('SHA-256', whole));
    expect([length, steps.digest(), new Sha256().update(whole).digest()]).toEqual([length, expected, expected]);
  }
});
