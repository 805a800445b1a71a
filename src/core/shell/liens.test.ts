/*
 * Checks what the fragment of an opened link yields: an invitation for the account `moi`, or a
 * pairing secret.
 */
import { expect, test } from 'vitest';
import { readInvitation, secretAppairage } from './liens.ts';

const moi = 'kl-ABCD-2345';
const groupe = { action: 'groupe', groupId: 'grp_1', inviterId: 'KL-WXYZ-6789', jeton: null };

// An `add` key decides alone once it is present: with 'nobody' the valid `join` after it is not
// read. An own id is refused in any case of letters.
test.each([
  ['#add=kl-wxyz-6789', { action: 'contact', id: 'kl-wxyz-6789' }],
  ['#x=1&ADD=%20KL-WXYZ-6789&y=2', { action: 'contact', id: ' KL-WXYZ-6789' }],
  ['#add=KL-abcd-2345', null],
  ['#add=nobody&join=grp_1.kl-WXYZ-6789', null],
  ['#add=%E0%A4%A', null],
  ['#join=grp_1.kl-WXYZ-6789', groupe],
  ['#join=grp_1.kl-WXYZ-6789.a.b.c', { ...groupe, jeton: 'grp_1.kl-WXYZ-6789.a.b.c' }],
  ['#join=grp_1.someone', { ...groupe, inviterId: 'someone' }],
  ['#join=grp_1', null],
  ['#join=%', null],
  ['#welcome', null],
])('%s', (fragment, expected) => expect(readInvitation(fragment, moi)).toEqual(expected));

test('a pairing secret has 40 to 64 characters', () => {
  expect(secretAppairage(`#pair=${'a'.repeat(39)}`)).toBeNull();
  expect(secretAppairage(`#x&Pair=${'a-_9'.repeat(10)}`)).toBe('a-_9'.repeat(10));
  // Longer text is cut, not refused: 70 characters give the first 64.
  expect(secretAppairage(`#pair=${'a'.repeat(70)}`)).toBe('a'.repeat(64));
  expect(secretAppairage(`#repair=${'a'.repeat(43)}`)).toBeNull();
});
