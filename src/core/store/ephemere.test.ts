/*
 * Checks the rules of message lifetimes: which messages have outlived theirs, which durations
 * count, and what the note about a change says.
 */
import { expect, test } from 'vitest';
import { actif, bornes, cleDuree, dureeValide, expire, texteChangement } from './ephemere.ts';

const DAY = 86_400_000;
const setting = { duree: DAY, depuis: 1000 } as const;

test.each([
  ['written before the window', 999, 1000 + 9 * DAY, false],
  ['written as it began, a moment too young', 1000, 999 + DAY, false],
  ['written as it began, just old enough', 1000, 1000 + DAY, true],
  ['without a time', Number.NaN, 9 * DAY, false],
])('a message %s', (_when, ts, now, gone) => {
  // `expire` judges one message and `bornes` gives the range of dates; both must agree. At 999 +
  // DAY the range would end at 999, before it begins at 1000, so `bornes` gives null.
  const window = bornes(setting, now);
  expect(expire({ ts }, setting, now)).toBe(gone);
  expect(window !== null && ts >= window.debut && ts <= window.fin).toBe(gone);
  expect(expire({ ts }, undefined, now)).toBe(false);
});

test('any other duration is off', () => {
  // The string is read as a number, seven days; an hour, -1, null and an object match no duration
  // and give 0.
  expect([DAY, '604800000', 3_600_000, -1, null, {}].map(dureeValide)).toEqual([DAY, 7 * DAY, 0, 0, 0, 0]);
  expect([cleDuree(90 * DAY), cleDuree(5)]).toEqual(['ephemere.90j', 'ephemere.off']);
  expect([actif({ ephemere: setting }), actif({})]).toEqual([true, false]);
});

test('a change is told with who made it', () => {
  expect([
    texteChangement(null, 0),
    texteChangement('Ben', 0),
    texteChangement(null, DAY),
    texteChangement('Ben', 7 * DAY),
  ]).toEqual([
    'Messages éphémères désactivés.',
    'Ben a désactivé les messages éphémères.',
    'Messages éphémères activés : 24 heures.',
    'Ben a activé les messages éphémères : 7 jours.',
  ]);
});
