/*
 * Checks how a deadline is cleaned or refused, and how its label reads in French for a given
 * present. The labels depend on the local time zone, so the module under test is loaded only after
 * the zone is prepared.
 */
import { expect, test } from 'vitest';
import { inParis } from '../../../tests/support/time-zone.ts';

// The date formatters are built when echeance.ts loads and take the default zone of that moment. A
// static import would run before this line.
await inParis();
const { echeanceValide, libelleEcheance } = await import('./echeance.ts');

test('a deadline comes out clean, also when it has passed', () => {
  const title = 'x'.repeat(160);
  const clean = { titre: title, quand: 1, details: 'p. 4', rappel: true };
  // The text '1' becomes a number, a missing rappel means true, and the unknown lieu is dropped.
  expect(echeanceValide({ titre: ` ${title}\n`, quand: '1', details: ' p. 4 ', lieu: 'B2' })).toEqual(clean);
  // Only the boolean false turns the reminder off; the text 'false' leaves it on.
  expect(echeanceValide({ ...clean, details: 4, rappel: 'false' })).toEqual({ ...clean, details: '' });
  expect(echeanceValide({ ...clean, rappel: false })?.rappel).toBe(false);
});

test('what is no deadline is refused', () => {
  const faults = [
    ...[{ titre: ' ' }, { titre: 'x'.repeat(161) }, { titre: 5 }, { details: 'x'.repeat(501) }],
    ...[0, -1, 1.5, 2 ** 53, 'demain', undefined].map(quand => ({ quand })),
  ];
  for (const fault of faults) {
    expect(echeanceValide({ titre: 'Partiel', quand: 1, ...fault }), JSON.stringify(fault)).toBeNull();
  }
  for (const value of [null, [], 'Partiel']) expect(echeanceValide(value)).toBeNull();
});

/**
 * Months count from 1 here, and the time is local.
 */
const at = (month: number, day: number, hour: number, minute = 0) => new Date(2026, month - 1, day, hour, minute).getTime();
const noon = () => at(11, 15, 12);

// Both instants are functions, called when a case runs; without its own present a case takes noon
// on 15 November. 9e15 is a safe integer but beyond what a Date can hold. On the long day, 24
// hours after 00:15 it is 23:15 on the same Sunday, so "demain" has to come from the calendar
// date.
test.each<[string, () => unknown, string, boolean?, (() => number)?]>([
  ['later today', () => at(11, 15, 18, 5), "aujourd'hui · dim. 15 nov. · 18:05"],
  ['a moment ago', () => noon() - 1, "aujourd'hui · dim. 15 nov. · 11:59", true],
  ['tomorrow', () => at(11, 16, 8), 'demain · lun. 16 nov. · 08:00'],
  ['yesterday', () => at(11, 14, 8), 'passée · sam. 14 nov. · 08:00', true],
  ['in three days', () => at(11, 18, 8), 'mer. 18 nov. · 08:00'],
  ['beyond the calendar', () => 9e15, ''],
  ['never', () => 0, ''],
  ['in a word', () => 'bientôt', ''],
  // 24 hours later it is Monday already, and here still Sunday
  ['after the short night', () => at(3, 29, 8), 'demain · dim. 29 mars · 08:00', false, () => at(3, 28, 23, 30)],
  ['a day after the short night', () => at(3, 30, 8), 'lun. 30 mars · 08:00', false, () => at(3, 28, 23, 30)],
  ['after the long day', () => at(10, 26, 8), 'demain · lun. 26 oct. · 08:00', false, () => at(10, 25, 0, 15)],
])('what is due %s reads so', (_, quand, texte, passee = false, now = noon) => {
  expect(libelleEcheance(quand(), now())).toMatchObject({ texte, passee });
});
