/*
 * Fixes how a typed handle is normalised, accepted and shown, trying the limits of 3 and 20
 * characters from both sides.
 */
import { expect, test } from 'vitest';
import { formaterPoignee, normaliserPoignee, poigneeValide } from './poignee.ts';

test('a handle is kept as typed, without "@" and in lower case', () => {
  expect(normaliserPoignee('  @@Ab.C ')).toBe('ab.c');
  expect(normaliserPoignee(42)).toBe('');
  expect([formaterPoignee('@Ada'), formaterPoignee('@')]).toEqual(['@ada', '']);
});

test.each(['abc', 'a.b', 'a-b_c', 'a1b', 'admin1', 'A'.repeat(20)])('"%s" can be a handle', name => {
  expect(poigneeValide(name)).toBe(true);
});

test.each(['ab', 'a'.repeat(21), '.abc', 'abc-', 'a..b', 'a._b', 'café1', 'a b', 'Admin', '@team', ''])('"%s" can not', name => {
  expect(poigneeValide(name)).toBe(false);
});
