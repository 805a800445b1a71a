/*
 * Checks at what moment reminders ring, and which survive when there are too many. The helpers
 * build messages around one fixed instant, `NOW`, and pass it in as `maintenant`, so no result
 * depends on the real clock. Expected times come either as distances from `NOW` or as local Paris
 * times, which only agree once the time zone has been set.
 */
import { expect, test } from 'vitest';
import { inParis } from '../../../tests/support/time-zone.ts';
import { RAPPEL_HORIZON_MS, rappelFiches, rappelsDepuisFil, rappelsPlanning } from './rappels.ts';

// Must come before any local time is worked out: 11:00 UTC in `NOW` is noon in Paris in November,
// the same instant as `at(16, 12)`.
await inParis();

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const at = (day: number, hour = 0, minute = 0, month = 11) => new Date(2026, month - 1, day, hour, minute).getTime();
/** A Monday. */
const NOW = Date.UTC(2026, 10, 16, 11);
/**
 * Each kind has its own field names for the time and the secondary text, yet all four must come
 * out as 'Partiel' and 'p. 4'. A meeting gives the first point of its agenda.
 */
const payloads = {
  echeance: (quand: number) => ({ titre: 'Partiel', quand, details: 'p. 4' }),
  devoir: (echeance: number) => ({ titre: 'Partiel', consigne: 'p. 4', echeance }),
  reunion: (quand: number) => ({ titre: 'Partiel', quand, ordreDuJour: ['p. 4', 'p. 5'] }),
  tache: (echeance: number) => ({ titre: 'Partiel', details: 'p. 4', echeance, etat: 'a-faire' }),
};
/**
 * `fields` changes the payload, not the message around it. Every message gets the id 'm', so a
 * test that needs another id or a sender spreads them over the result.
 */
const message = (kind: keyof typeof payloads, ahead: number, fields: object = {}) => ({
  ...{ id: 'm', kind, text: 'Texte' },
  [kind]: { ...payloads[kind](NOW + ahead), ...fields },
});
const ringing = (...messages: object[]) =>
  rappelsDepuisFil({ chatId: 'c', messages, maintenant: NOW }).map(({ quandRappel }) => quandRappel - NOW);

test.each<[keyof typeof payloads, number]>([
  ['echeance', HOUR],
  ['devoir', HOUR],
  ['reunion', HOUR / 2],
  ['tache', HOUR],
])('"%s" is reminded of in time, with its first words', (kind, lead) => {
  const [rappel] = rappelsDepuisFil({ chatId: 'c', messages: [message(kind, 3 * HOUR)], maintenant: NOW });
  const quand = NOW + 3 * HOUR;
  expect(rappel).toEqual({
    ...{ id: `${kind}:m`, type: kind, chatId: 'c', messageId: 'm', titre: 'Partiel', corps: 'p. 4' },
    ...{ quand, quandRappel: quand - lead },
  });
  // With exactly the lead left, the reminder would be due now and moves to two minutes ahead. At
  // 90 seconds or two minutes that moment no longer lies before the event, so nothing rings.
  expect(ringing(message(kind, lead), message(kind, 90_000), message(kind, 2 * MINUTE), message(kind, 0))).toEqual([2 * MINUTE]);
  // The horizon itself is still included; one millisecond more is not.
  expect(ringing(message(kind, RAPPEL_HORIZON_MS), message(kind, RAPPEL_HORIZON_MS + 1))).toEqual([RAPPEL_HORIZON_MS - lead]);
  expect(ringing({ ...message(kind, 3 * HOUR), deleted: true }, { kind, [kind]: null })).toEqual([]);
});

test('who wants no reminder gets none; the first 24 of a conversation are enough', () => {
  expect(ringing(message('echeance', 3 * HOUR, { rappel: false }))).toEqual([]);
  // `toString` is inherited by every object, so a plain lookup in the table of kinds would find
  // something; only own keys may count.
  expect(ringing({ kind: 'toString' }, null as never)).toEqual([]);
  // Runs from 32 hours down to 3, latest first, so that cutting before sorting would fail. The
  // reminders ring 2 to 31 hours ahead, and 2 to 25 remain.
  const many = Array.from({ length: 30 }, (_, n) => message('echeance', (32 - n) * HOUR));
  expect(ringing(...many).map(ahead => ahead / HOUR)).toEqual(Array.from({ length: 24 }, (_, n) => n + 2));
});

test('nobody takes the places of what somebody else has announced', () => {
  const flood = Array.from({ length: 40 }, (_, n) => ({ ...message('echeance', (n + 2) * HOUR), senderId: 'eve' }));
  const exam = { ...message('devoir', 99 * HOUR), id: 'exam', senderId: 'teacher' };
  // The exam is its author's first reminder and so shares turn 0 with the first of the flood. Of
  // the 24 places, 23 are left for the flood, and the exam comes last again once sorted by time.
  expect(ringing(...flood, exam).map(ahead => ahead / HOUR)).toEqual([...Array.from({ length: 23 }, (_, n) => n + 1), 98]);

  const timetable = (id: string, hours: number[]) => {
    // Day 1 is Tuesday, as Monday is 0. The subject repeats the author's id, so a reminder's title
    // tells whose it is.
    const entrees = hours.map(hour => ({ jour: 1, debut: `${hour}:00`, matiere: id }));
    return { id, senderId: id, kind: 'planning', planning: { entrees } };
  };
  const messages = [
    timetable(
      'eve',
      Array.from({ length: 12 }, (_, n) => n + 10),
    ),
    timetable('teacher', [22]),
  ];
  const found = rappelsPlanning({ chatId: 'c', messages, maintenant: NOW });
  // Thirteen lessons want twelve places: the flood loses its last one, at 21:00, and the single
  // lesson at 22:00 stays.
  expect([found.length, found.at(-1)!.titre]).toEqual([12, 'teacher']);
});

test('a task that is done is over until someone takes it up again', () => {
  const task = message('tache', 3 * HOUR);
  const update = (ts: number, etatTache: unknown, fields = {}) => ({ kind: 'tache-maj', tacheId: 'm', ts, etatTache, ...fields });
  const done = update(5, 'termine');
  // An older update changes nothing, and of two with the same time the later in the list holds. An
  // update without a state leaves the former one standing, and a deleted one does not count.
  const cases: [object[], number][] = [
    [[done], 0],
    [[done, update(4, 'en-cours')], 0],
    [[done, update(5, 'en-cours')], 1],
    [[done, update(6, null)], 0],
    [[{ ...done, deleted: true }], 1],
  ];
  for (const [updates, count] of cases) expect(ringing(task, ...updates), JSON.stringify(updates)).toHaveLength(count);
  expect(ringing(message('tache', 3 * HOUR, { etat: 'termine' }))).toEqual([]);
});

const lessons = (maintenant: number, ...entrees: object[]) =>
  rappelsPlanning({ chatId: 'c', messages: [{ id: 'm', kind: 'planning', planning: { entrees } }], maintenant });

test('a lesson is reminded of half an hour before it begins next', () => {
  const noon = at(16, 12);
  // At noon, 12:20 can only ring at 12:02, and 12:01 is too close and is dropped, not moved to
  // next week. 12:00 has begun, so it counts for the following Monday, exactly at the seven-day
  // horizon. The last four are no times in the exact form HH:MM.
  const times = ['15:00', '12:20', '12:01', '12:00', '11:59', ' 15:00', '24:00', '9:00', null];
  const found = lessons(noon, ...times.map(debut => ({ jour: '0', debut, matiere: 'Droit' })), { jour: 7, debut: '15:00' });
  expect(found.map(({ debut, quand, quandRappel }) => [debut, quand, quand - quandRappel])).toEqual([
    ['12:20', at(16, 12, 20), 18 * MINUTE],
    ['15:00', at(16, 15), 30 * MINUTE],
    ['11:59', at(23, 11, 59), 30 * MINUTE],
    ['12:00', at(23, 12), 30 * MINUTE],
  ]);
  expect(found[1]).toMatchObject({ id: 'planning:m:0:15:00', jour: 0, titre: 'Droit', corps: '', fin: '', lieu: '' });
  // Runs from 23:00 down to '9:00', which is refused for its single digit. Of the fourteen left,
  // the twelve earliest stay.
  const week = Array.from({ length: 15 }, (_, n) => ({ jour: 1, debut: `${23 - n}:00` }));
  expect(lessons(noon, ...week).map(({ debut }) => debut.slice(0, 2))).toEqual(
    Array.from({ length: 12 }, (_, n) => String(n + 10)).slice(0, 12),
  );
});

test.each([
  ['March', 28, 3],
  ['October', 24, 10],
])('when the clocks change in %s, lessons ring at their own hour', (_, day, month) => {
  // From Saturday 23:30 to Sunday 08:00 pass 7.5 hours in March and 9.5 in October, so adding a
  // fixed number of hours would miss the lesson.
  const [sunday] = lessons(at(day, 23, 30, month), { jour: 6, debut: '08:00' });
  expect(sunday).toMatchObject({ quand: at(day + 1, 8, 0, month), quandRappel: at(day + 1, 7, 30, month) });
});

test('cards that are due ring once, at the next 18:00', () => {
  // Only the first card is due: the second comes later, and the others have no usable date.
  const fiches = [{ dueAt: 5 }, { dueAt: at(30) }, null, { dueAt: 'x' }];
  const on = (maintenant: number, cards: unknown = fiches) => rappelFiches({ fiches: cards, maintenant });
  const today = { id: 'fiches:2026-11-16', type: 'fiches', nombre: 1, quand: at(16, 18), quandRappel: at(16, 18) };
  expect(on(at(16, 17, 59))).toEqual(today);
  // At 18:00 sharp today's moment is over, and the id moves on to the next day with it.
  expect(on(at(16, 18))).toEqual({ ...today, id: 'fiches:2026-11-17', quand: at(17, 18), quandRappel: at(17, 18) });
  expect([on(4), on(at(16), null), on(Number.NaN)]).toEqual([null, null, null]);
});
