/*
 * Agrees from both ends with freshly made keys, then puts a third key in the other's place on each
 * side.
 */
import { expect, test } from 'vitest';
import { agree, markOf, newPairingKeys, newShownSecret, ticketOf } from './pairing-keys.ts';

test('two devices that meet have the same digits and the same secret; with anybody between them they differ, or it is seen at once', async () => {
  const [shows, scans, between] = [await newPairingKeys(), await newPairingKeys(), await newPairingKeys()];
  const secret = await newShownSecret(shows);
  // 43 characters of secret, then 21 of mark.
  expect(secret).toMatch(/^[\w-]{64}$/);
  expect(secret).not.toContain(await ticketOf(shows));
  const accord = (await agree(shows, scans.publicKey, secret, true))!;
  expect(accord.chiffres).toMatch(/^\d{6}$/);
  expect(await agree(scans, shows.publicKey, secret, false)).toEqual(accord);
  const other = (await agree(shows, between.publicKey, secret, true))!;
  expect(other.secret).not.toBe(accord.secret);
  expect(other.chiffres).not.toBe(accord.chiffres); // but once in a million runs
  // The mark of this key differs from the one in the secret, so nothing is derived.
  expect(await agree(scans, between.publicKey, secret, false)).toBeNull();
  // The showing side skips the mark check, so the null comes from the failed key import.
  expect(await agree(shows, 'A'.repeat(87), secret, true)).toBeNull();
  expect(markOf('x'.repeat(43))).toBeUndefined();
});
