/*
 * Checks timetables from a single time up to the next lesson of a whole conversation. Lessons are
 * cleaned and sorted first, then merged into one week, and the next one is sought from a given
 * moment. The expected results depend on local clock time and on a text order that ignores the
 * language of the device.
 */
import { expect, test } from 'vitest';
import { inParis } from '../../../tests/support/time-zone.ts';
import { creneauValide, dureeMinutes, heureValide, libelleJour, planningValide } from './planning.ts';
import { entreesDuFil, prochainCreneau, prochaineOccurrence, semaine } from './week.ts';

// The dates below are built from local clock fields, some of them while the table of cases is set
// up, so the zone has to be settled before that.
await inParis();

const lesson = (fields = {}) => ({ jour: 0, debut: '08:00', fin: '09:00', matiere: 'Maths', lieu: '', ...fields });
const timetable = (...entrees: unknown[]) => ({ titre: 'Semestre 1', entrees });
/** Monday, 16 November 2026. */
const monday = (hour: number, minute = 0, days = 0) => new Date(2026, 10, 16 + days, hour, minute).getTime();

test('a time has two digits, a colon and two digits', () => {
  expect([' 08:00 ', '00:00', '23:59'].map(heureValide)).toEqual(['08:00', '00:00', '23:59']);
  // Two digits are required for the hour because times are compared as texts: '9:05' would come
  // after '10:00'.
  for (const wrong of ['9:05', '09:5', '24:00', '12:60', '0905', 8, null]) expect(heureValide(wrong)).toBeNull();
  expect([dureeMinutes('08:15', '10:00'), dureeMinutes('10:00', '10:00')]).toEqual([105, null]);
});

test('what is no lesson is refused', () => {
  expect(creneauValide(lesson({ matiere: ' EPS ', lieu: null, debut: '00:00', fin: '00:01', note: 1 }))).toEqual(
    lesson({ matiere: 'EPS', debut: '00:00', fin: '00:01' }),
  );
  // An end equal to the start is refused like one before it, which also rules out lessons past
  // midnight. The day must be a number: '1' is not converted.
  const faults = [
    ...[7, -1, 1.5, '1'].map(jour => ({ jour })),
    ...[{ fin: '08:00' }, { debut: '23:00', fin: '01:00' }, { matiere: ' a ' }, { matiere: 'x'.repeat(81) }],
    ...[{ lieu: 12 }, { lieu: 'x'.repeat(81) }],
  ];
  for (const fault of faults) expect(creneauValide(lesson(fault)), JSON.stringify(fault)).toBeNull();
});

test('a timetable comes out in the order of the week; one wrong or repeated lesson spoils it', () => {
  const [maths, latin, art] = [lesson(), lesson({ matiere: 'Économie' }), lesson({ jour: 2 })];
  // Maths comes before Économie because texts are compared by code unit, where É stands after
  // every plain letter; a French collation would turn them round.
  expect(planningValide({ ...timetable(art, latin, maths), note: 1 })).toEqual(timetable(maths, latin, art));
  expect(planningValide(timetable(lesson(), lesson({ matiere: 'MATHS' })))?.entrees).toHaveLength(2);
  const many = (n: number) => Array.from({ length: n }, (_, at) => lesson({ matiere: `Cours ${at}` }));
  expect(planningValide(timetable(...many(40)))?.entrees).toHaveLength(40);
  // The repeated lesson has another end and another room, but day, start and subject alone make
  // the key.
  const wrong = [
    ...[timetable(), timetable(...many(41)), timetable(...many(39), lesson({ jour: 9 })), { titre: 'S1', entrees: [lesson()] }],
    ...[timetable(lesson(), lesson({ fin: '10:00', lieu: 'B12' })), null, { titre: 'Semestre', entrees: { length: 1 } }],
  ];
  for (const value of wrong) expect(planningValide(value)).toBeNull();
});

test('the timetables of a conversation become one week, in which the first word holds', () => {
  const published = (id: unknown, senderId: unknown, ...entrees: object[]) => ({
    ...{ kind: 'planning', id, senderId, planning: timetable(...entrees) },
  });
  // The second Maths lesson ends later and is held elsewhere, yet shares its key with the first
  // and is dropped. The lesson on day 5 goes with its deleted message.
  const messages = [
    published('a', 'ana', lesson({ lieu: 'A1' })),
    { ...published('x', 'eve', lesson({ jour: 5 })), deleted: true },
    published('b', 'ben', lesson({ lieu: 'B2', fin: '10:00' }), lesson({ jour: 6, matiere: 'Piano' })),
    published(5, null, lesson({ jour: 3 })),
    { kind: 'planning', planning: null },
    null,
  ];
  const week = entreesDuFil(messages);
  expect(week).toEqual([
    lesson({ lieu: 'A1', sourceId: 'a', auteurId: 'ana' }),
    lesson({ jour: 3, sourceId: '' }),
    lesson({ jour: 6, matiere: 'Piano', sourceId: 'b', auteurId: 'ben' }),
  ]);
  expect(semaine([...week, { jour: 1 }]).map(day => day.length)).toEqual([1, 0, 0, 1, 0, 0, 1]);
  expect([semaine(null).length, entreesDuFil('x')]).toEqual([7, []]);
});

// A lesson that begins at this very moment is still the next one. Across the clock change a week
// lasts 169 hours, so adding 168 to the last lesson would give 07:00 instead of 08:00.
test.each([
  ['as it begins', monday(8), 0, monday(8)],
  ['a minute later', monday(8, 1), 0, monday(8, 0, 7)],
  ['on Sunday', monday(20, 0, 6), 0, monday(8, 0, 7)],
  ['on Monday for Sunday', monday(7), 6, monday(8, 0, 6)],
  ['across a clock change', new Date(2026, 9, 24, 9).getTime(), 5, new Date(2026, 9, 31, 8).getTime()],
])('the next lesson, asked %s', (_, now, jour, next) => expect(prochaineOccurrence(now, lesson({ jour }))).toBe(next));

test('of lessons that begin together, the next one is the same on every device', () => {
  // All three begin on Monday at 08:00. The earlier end rules out Maths, and Z comes before É by
  // code unit.
  const lessons = [lesson({ fin: '10:00' }), lesson({ matiere: 'Zoologie' }), lesson({ matiere: 'Écologie' }), null];
  expect(prochainCreneau(lessons, new Date(monday(8)))).toEqual({ entree: lesson({ matiere: 'Zoologie' }), quand: monday(8) });
  expect(prochainCreneau(lessons, monday(8, 1))?.quand).toBe(monday(8, 0, 7));
  expect([prochainCreneau(lessons, Number.NaN), prochainCreneau([], 5)]).toEqual([null, null]);
  expect([libelleJour(6), libelleJour(7), libelleJour('0')]).toEqual(['Dimanche', '', '']);
});
