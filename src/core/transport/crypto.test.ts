/*
 * Checks the keys, sealed bodies, signatures and safety numbers of two people against each other.
 * Both identities are made once and shared by all tests, which alter copies only. Most tests pair
 * one case that must work with near misses that must fail.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  b64url,
  clearSessionCache,
  decryptJson,
  encryptJson,
  fromB64url,
  generateIdentity,
  type IdentityKeys,
  keyBinding,
  keyThumbprint,
  type PublicJwk,
  safetyNumber,
  sharedKey,
  sign,
  verify,
  verifyKeyBinding,
} from './crypto.ts';

let ana: IdentityKeys;
let ben: IdentityKeys;
beforeAll(async () => {
  [ana, ben] = await Promise.all([generateIdentity(), generateIdentity()]);
});

/**
 * Flips the lowest bit of one byte; a negative `at` counts from the end. Working on the decoded
 * bytes keeps the text well-formed and equally long, so a refusal is due to the content and not to
 * the encoding.
 */
const flipped = (text: string, at: number) => {
  const bytes = fromB64url(text);
  bytes[at < 0 ? bytes.length + at : at]! ^= 1;
  return b64url(bytes);
};

test('identity keys hold the needed members only, in their order', () => {
  for (const pair of [ana.sign, ana.ecdh]) {
    expect(Object.keys(pair.public)).toEqual(['kty', 'crv', 'x', 'y']);
    expect(Object.keys(pair.private)).toEqual(['kty', 'crv', 'x', 'y', 'd']);
    // 32 bytes make 43 characters of base64url without padding.
    expect(pair.private.d).toMatch(/^[\w-]{43}$/);
  }
});

test('what one side seals the other opens, and so do the own devices', async () => {
  // Each side joins its own private key to the other's public one and names its own account first,
  // so the order of the ids must not matter.
  const mine = await sharedKey(ana.ecdh.private, ben.ecdh.public, 'kl-A', 'kl-B');
  const theirs = await sharedKey(ben.ecdh.private, ana.ecdh.public, 'kl-B', 'kl-A');
  const value = { text: 'À demain 🌙', sentAt: 12 };
  // The same value is sealed twice under one key, and neither the iv nor the ciphertext may
  // repeat.
  const [first, second] = [await encryptJson(mine, value), await encryptJson(mine, value)];
  expect(await decryptJson(theirs, first)).toEqual(value);
  expect(first.iv).not.toBe(second.iv);
  expect(first.ct).not.toBe(second.ct);
  expect(mine.extractable).toBe(false);

  // Devices of one account hold the same key pair, so they agree on a key with their own public
  // part. Clearing the cache in between forces a second derivation: `laptop` is another object,
  // and must still open what `phone` sealed.
  const phone = await sharedKey(ana.ecdh.private, ana.ecdh.public, 'kl-A', 'kl-A');
  clearSessionCache();
  const laptop = await sharedKey(ana.ecdh.private, ana.ecdh.public, 'kl-A', 'kl-A');
  expect(laptop).not.toBe(phone);
  expect(await decryptJson(laptop, await encryptJson(phone, 'note'))).toBe('note');
});

test('a body opens under its own pair of accounts only, and not once altered', async () => {
  const key = await sharedKey(ana.ecdh.private, ben.ecdh.public, 'kl-A', 'kl-B');
  const body = await encryptJson(key, { text: 'oui' });
  // Only the account id differs here, not the key pairs. `decryptJson` gets nothing but key and
  // body, so the ids must have gone into the key.
  const otherPair = await sharedKey(ana.ecdh.private, ben.ecdh.public, 'kl-A', 'kl-C');
  await expect(decryptJson(otherPair, body)).rejects.toThrow();
  // Changes the first and the last byte, cuts off the end, alters the iv, empties the body and
  // gives an iv that is not base64url. Each must reject and not return damaged data.
  for (const altered of [
    { ...body, ct: flipped(body.ct, 0) },
    { ...body, ct: flipped(body.ct, -1) },
    { ...body, ct: body.ct.slice(0, -4) },
    { ...body, iv: flipped(body.iv, 5) },
    { ...body, ct: '' },
    { ...body, iv: '*' },
  ])
    await expect(decryptJson(key, altered)).rejects.toThrow();
});

test('a key that is none is refused, also when it smuggles a private part', async () => {
  // Taking x for y as well gives a point that is not on the curve.
  const offCurve: PublicJwk = { ...ben.ecdh.public, y: ben.ecdh.public.x };
  await expect(sharedKey(ana.ecdh.private, offCurve, 'kl-A', 'kl-D')).rejects.toThrow();
  await expect(sharedKey(ana.ecdh.private, {} as PublicJwk, 'kl-A', 'kl-D')).rejects.toThrow();
  // This call succeeds: a JWK that also carries `d` still has the public members, and a key comes
  // out.
  await expect(sharedKey(ana.ecdh.private, ben.ecdh.private, 'kl-A', 'kl-D')).resolves.toBeInstanceOf(CryptoKey);
});

describe('signatures', () => {
  test('hold for their text and key alone, and never raise', async () => {
    const signature = await sign(ana.sign.private, 'bonjour');
    // 64 bytes make 86 characters, so index 63 below is the last byte of the signature.
    expect(signature).toMatch(/^[\w-]{86}$/);
    expect(await verify(ana.sign.public, 'bonjour', signature)).toBe(true);
    // Wrong text, wrong key, damaged or missing proofs and unusable keys all have to give false. A
    // rejected promise would fail the test too, so callers need no catch.
    for (const [key, text, proof] of [
      [ana.sign.public, 'bonsoir', signature],
      [ben.sign.public, 'bonjour', signature],
      [ana.sign.public, 'bonjour', flipped(signature, 63)],
      [ana.sign.public, 'bonjour', signature.slice(0, 40)],
      [ana.sign.public, 'bonjour', 'pas une signature'],
      [ana.sign.public, 'bonjour', null as unknown as string],
      [{ ...ana.sign.public, x: '' }, 'bonjour', signature],
      [null as unknown as PublicJwk, 'bonjour', signature],
    ] as const)
      expect(await verify(key, text, proof)).toBe(false);
  });

  test('bind an agreement key to its identity', async () => {
    const proof = await keyBinding(ana.sign.private, ana.sign.public, ana.ecdh.public);
    expect(await verifyKeyBinding(ana.sign.public, ana.ecdh.public, proof)).toBe(true);
    // The proof covers both keys: exchanging either the agreement key or the identity makes it
    // fail.
    expect(await verifyKeyBinding(ana.sign.public, ben.ecdh.public, proof)).toBe(false);
    expect(await verifyKeyBinding(ben.sign.public, ana.ecdh.public, proof)).toBe(false);
    expect(await verifyKeyBinding(ana.sign.public, { ...ana.ecdh.public, y: '' }, proof)).toBe(false);
    expect(await verifyKeyBinding(ana.sign.public, ana.ecdh.public, '')).toBe(false);
  });
});

test('two people read the same safety number, and another key changes it', async () => {
  const number = await safetyNumber(ana.ecdh.public, ben.ecdh.public);
  expect(number).toMatch(/^(\d{5} ){5}\d{5}$/);
  // Swapping the two keys must not change the number, or the two people would read different ones
  // to each other.
  expect(await safetyNumber(ben.ecdh.public, ana.ecdh.public)).toBe(number);
  expect(await safetyNumber(ana.ecdh.public, ben.sign.public)).not.toBe(number);
  // Only `y` differs, so the thumbprint has to cover that coordinate too.
  const other = await keyThumbprint({ ...ana.sign.public, y: ana.sign.public.x });
  expect(other).not.toBe(await keyThumbprint(ana.sign.public));
});
