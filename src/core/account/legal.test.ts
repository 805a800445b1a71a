/*
 * Pins the acceptance check, the French date and the document addresses; changing LEGAL_DATE
 * breaks the second test, while the first passes its own version.
 */
import { expect, test } from 'vitest';
import { consentementAJour, dateLegale, urlLegal } from './legal.ts';

test('only the very version in force counts as accepted', () => {
  expect(consentementAJour({ version: '1.1' }, '1.1')).toBe(true);
  for (const accepted of [{ version: '1.10' }, { version: '1.2' }, { version: '' }, {}, null]) {
    expect(consentementAJour(accepted, '1.1')).toBe(false);
  }
});

test('the date reads in French, and as it is when it can be none', () => {
  // 'soon' gives an invalid Date, whose formatting throws, so the input comes back.
  expect([dateLegale(), dateLegale('soon')]).toEqual(['18 novembre 2026', 'soon']);
  expect([urlLegal('mentions'), urlLegal('other')]).toEqual(['/legal/mentions.html', '/legal/']);
});
