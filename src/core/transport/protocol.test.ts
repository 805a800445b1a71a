/*
 * Pins the protocol helpers to fixed inputs and exact results, mostly in tables whose rows run as
 * tests of their own. One envelope, made while the module loads, is shared by the first test and
 * by the table of the structure check, which copies it and alters single fields. The helpers are
 * called directly, without a network; only the test of the identifiers changes something global,
 * and it puts that back before it ends.
 */
import { describe, expect, test } from 'vitest';
import {
  b64ToBytes,
  b64UrlToText,
  bytesToB64,
  bytesToB64Url,
  concatBuffers,
  createEnvelope,
  dmChatId,
  type Envelope,
  formatBytes,
  formatDuration,
  hasAmbiguousIdChars,
  normalizeKelvoId,
  peerFromDmChat,
  randomId,
  textToB64Url,
  uuid,
  validateEnvelope,
  videoBudgetFor,
  videoBudgetForPath,
} from './protocol.ts';

/**
 * Taken before the envelope is made, so that its time must lie between this instant and the one
 * read inside the test.
 */
const before = Date.now();
const envelope = createEnvelope({ from: 'kl-AAAA-AAAA', to: 'kl-BBBB-BBBB', type: 'message', body: { iv: 'i', ct: 'c' } });

test('an envelope has its fields in order, an id of its own and passes the structure check', () => {
  // The order counts because the server reads no further than the beginning of the body, which
  // therefore comes last. `again` was not given, so no key stands for it.
  expect(Object.keys(envelope)).toEqual(['v', 'id', 'from', 'to', 'type', 'ts', 'body']);
  expect(envelope.id).toMatch(/^env_[a-z0-9]{16}$/);
  expect(envelope.ts).toBeGreaterThanOrEqual(before);
  expect(envelope.ts).toBeLessThanOrEqual(Date.now());
  expect(validateEnvelope(JSON.parse(JSON.stringify(envelope)))).toBe(true);
});

describe('the structure check', () => {
  // Rows that copy the envelope change one field, so a refusal can come from that field alone. An
  // unknown type passes, since this check looks only at structure.
  test.each<[string, unknown, boolean]>([
    ['nothing', null, false],
    ['a list', [envelope], false],
    ['a version given as text', { ...envelope, v: '1' }, false],
    ['an id of 128 characters', { ...envelope, id: 'x'.repeat(128) }, true],
    ['an id of 129 characters', { ...envelope, id: 'x'.repeat(129) }, false],
    ['a sender that is no text', { ...envelope, from: 7 }, false],
    ['a type nobody knows', { ...envelope, type: 'later' as Envelope['type'] }, true],
    ['a time given as text', { ...envelope, ts: '1' }, false],
    ['a time without end', { ...envelope, ts: Number.POSITIVE_INFINITY }, false],
    ['no body', { ...envelope, body: null }, false],
    ['a body in part', { ...envelope, body: { iv: 'i', ct: 4 } }, false],
  ])('%s', (_name, value, expected) => expect(validateEnvelope(value)).toBe(expected));
});

// The two results are independent: "B3G2GE4V" is refused for its missing KL, yet holds no
// ambiguous character. The hint drops KL only at the very start, so in " KL-B3G2" the space leaves
// that L to be counted.
test.each<[unknown, string | null, boolean]>([
  ['kl b3g2 ge4v', 'KL-B3G2-GE4V', false],
  ['klb3g2ge4v', 'KL-B3G2-GE4V', false],
  ['KL-0000-0000', null, true],
  ['KL-ABCL-2345', null, true],
  ['B3G2GE4V', null, false],
  ['KL-B3G2-GE4VX', null, false],
  [' KL-B3G2', null, true],
  [42, null, false],
])('the typed id %j reads as %j', (typed, id, ambiguous) => {
  expect(normalizeKelvoId(typed)).toBe(id);
  expect(hasAmbiguousIdChars(typed)).toBe(ambiguous);
});

test('both sides of a direct chat name it alike and find the other in it', () => {
  const chat = dmChatId('kl-BBBB-BBBB', 'kl-AAAA-AAAA');
  expect(chat).toBe('dm_kl-AAAA-AAAA__kl-BBBB-BBBB');
  expect(dmChatId('kl-AAAA-AAAA', 'kl-BBBB-BBBB')).toBe(chat);
  expect(peerFromDmChat(chat, 'kl-AAAA-AAAA')).toBe('kl-BBBB-BBBB');
  expect(peerFromDmChat(chat, 'kl-BBBB-BBBB')).toBe('kl-AAAA-AAAA');
  // An id that is in neither half gets the first half, not an error.
  expect(peerFromDmChat(chat, 'kl-CCCC-CCCC')).toBe('kl-AAAA-AAAA');
});

test('made identifiers have their shape', () => {
  expect(randomId()).toMatch(/^[a-z0-9]{16}$/);
  // The underscore is added to whatever prefix is given, so a prefix that ends in one yields two.
  expect(randomId('grp_')).toMatch(/^grp__[a-z0-9]{16}$/);
  const form = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
  expect(uuid()).toMatch(form);
  // An own property hides the platform's method and forces the path that sets the version and
  // variant bits by hand. It must be configurable, or the deletion below could not uncover the
  // method again.
  Object.defineProperty(crypto, 'randomUUID', { value: undefined, configurable: true });
  try {
    expect(uuid()).toMatch(form);
  } finally {
    Reflect.deleteProperty(crypto, 'randomUUID');
  }
});

test('the video budget shares the total, never below the floor', () => {
  // Seven links give 1,800,000 / 7, rounded up to 257,143. Thirteen would give 138,462, which the
  // floor raises to 150,000.
  const budgets = Array.from({ length: 13 }, (_, index) => videoBudgetFor(index + 1));
  expect(budgets).toEqual([
    1_200_000, 900_000, 600_000, 450_000, 360_000, 300_000, 257_143, 225_000, 200_000, 180_000, 163_637, 150_000, 150_000,
  ]);
  for (const links of [0, -3, Number.NaN]) expect(videoBudgetFor(links)).toBe(1_200_000);
  expect(videoBudgetForPath(1, 'local')).toBe(3_000_000);
  expect(videoBudgetForPath(1, 'nat')).toBe(1_800_000);
  expect(videoBudgetForPath(1, 'relais')).toBe(1_200_000);
  expect(videoBudgetForPath(2, 'local')).toBe(900_000);
});

// The unit is chosen before rounding: 1,048,575 bytes are still below the next unit and so read
// "1024 Ko". The decimal goes at 10,240 bytes.
test.each([
  [1023, '1023 o'],
  [1024, '1.0 Ko'],
  [1280, '1.3 Ko'],
  [10_239, '10.0 Ko'],
  [10_240, '10 Ko'],
  [1_048_575, '1024 Ko'],
  [1_048_576, '1.0 Mo'],
  [1_073_741_824, '1.00 Go'],
  [Number.NaN, ''],
])('%d bytes read "%s"', (size, text) => expect(formatBytes(size)).toBe(text));

// Rounding comes before the split into minutes, so 59.5 becomes 60 and reads "1:00", not "0:60".
test.each([
  [59.5, '1:00'],
  [-4, '0:00'],
  [undefined, '0:00'],
  [Number.POSITIVE_INFINITY, '0:00'],
  [3725, '62:05'],
])('%s seconds read "%s"', (seconds, text) => expect(formatDuration(seconds)).toBe(text));

test('bytes and texts survive base64, and what is not base64 is refused', () => {
  // The shift by 8 makes each block of 256 bytes differ from the others, so a misplaced block
  // would show. 40,001 leaves a remainder of 2 when divided by 3, which also exercises the
  // padding.
  const bytes = Uint8Array.from({ length: 40_001 }, (_, at) => (at * 7) ^ (at >> 8));
  expect(b64ToBytes(bytesToB64(bytes.buffer))).toEqual(bytes);
  expect(bytesToB64(Uint8Array.of(0xfb, 0xff))).toBe('+/8=');
  expect(bytesToB64Url(Uint8Array.of(0xfb, 0xff))).toBe('-_8');
  expect(b64ToBytes(' +/ 8=\n')).toEqual(Uint8Array.of(0xfb, 0xff));
  expect(b64UrlToText(textToB64Url('Élise 🌱'))).toBe('Élise 🌱');
  expect(b64UrlToText('w4k=')).toBe('É');
  for (const text of ['a', 'abcde', '+/8', 'é']) expect(() => b64UrlToText(text)).toThrow();
  for (const text of ['a', '-_8=', null as unknown as string]) expect(() => b64ToBytes(text)).toThrow();
  // The first view begins one byte into its buffer: the 9 must stay out, which it would not if the
  // whole underlying buffer were copied.
  expect(concatBuffers([Uint8Array.of(9, 1, 2).subarray(1), Uint8Array.of(3).buffer])).toEqual(Uint8Array.of(1, 2, 3));
});
