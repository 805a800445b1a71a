/*
 * Runs texts through the scan readers and compares the targets they yield. Each row of the table
 * goes through two functions, since the contact reader must give an id for contact targets and
 * null for the rest. A separate test covers typed input, where a bare secret is accepted too.
 */
import { expect, test } from 'vitest';
import { kelvoIdFromScan, scanTargetFromSaisie, scanTargetFromScan } from './scan-target.ts';

/**
 * 45 characters cut to 43, within the 40 to 64 that the pattern takes; slice(4) below leaves 39,
 * one too few.
 */
const secret = 'aB-_4'.repeat(9).slice(0, 43);
const contact = { type: 'contact', id: 'kl-WXYZ-6789' };
const group = { type: 'group', groupId: 'g1', inviterId: 'kl-WXYZ-6789', jeton: null };

// Order matters: a pair value that is too short falls through to add, but a join that can't be
// read ends in null even with a valid add behind it.
test.each([
  ['', null],
  [` https://kelva.test/#pair=${secret}\n`, { type: 'pair', secret }],
  [`?PAIR=${secret.padEnd(70, 'x')}`, { type: 'pair', secret: secret.padEnd(64, 'x') }],
  [`#pair=${secret.slice(4)}`, null],
  [`#pair=short&add=kl-wxyz-6789`, contact],
  [secret, null],
  ['https://kelva.test/#join=g1.KL-WXYZ-6789', group],
  ['#join=g1%2Ekl-wxyz-6789.0.3.c2ln', { ...group, jeton: 'g1.kl-wxyz-6789.0.3.c2ln' }],
  ['#join=g1.someone&add=kl-wxyz-6789', null],
  ['#join=%E0%A4%A', null],
  ['https://kelva.test/?x=1&Add=KL%20wxyz%206789&y', contact],
  ['https://kelva.test/#add=', null],
  ['#add=%', null],
  ['kl wxyz 6789', contact],
  ['kl-WXYZ-678O', null],
  ['https://example.org/kl-wxyz-6789', null],
])('%s', (text, target) => {
  expect(scanTargetFromScan(text)).toEqual(target);
  expect(kelvoIdFromScan(text)).toBe(target?.type === 'contact' ? contact.id : null);
});

test('a bare pairing secret counts only where it was typed, and alone', () => {
  expect(scanTargetFromSaisie(` ${secret} `)).toEqual({ type: 'pair', secret });
  expect(scanTargetFromSaisie(`${secret}.`)).toBeNull();
  expect(scanTargetFromSaisie('#add=kl-wxyz-6789')).toEqual(contact);
});
