/*
 * Checks the validators of meetings, decisions and declarations, then the readers that pick such
 * records out of a conversation. The readers pass what they find through the validators, so a
 * message that fails there is left out without harm to its neighbours. Times decide which
 * declaration holds and which meeting is next, but not the order of decisions.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import { bilanPresence, decisionsDe, presencesDe, prochaineReunion } from './meeting-records.ts';
import { decisionValide, presenceValide, reunionValide } from './reunions.ts';

/**
 * A valid meeting, so that a case built on it is refused for the field it replaces.
 */
const meeting = (fields = {}) => ({ titre: 'Point', ordreDuJour: ['Budget'], quand: 5, ...fields });
/**
 * Reading `kind` throws; the readers must pass over this message alone and keep the rest of the
 * list.
 */
const damaged = Object.defineProperty({}, 'kind', {
  get() {
    throw new Error('damaged');
  },
});

test('a meeting comes out clean, with an hour where no duration is given', () => {
  expect(reunionValide(meeting({ titre: ' Point ', ordreDuJour: ['  ', ' Budget ', ''], other: 1 }))).toEqual(
    meeting({ dureeMin: 60 }),
  );
  // Blank points are removed before the limit is applied: 22 entries are given, 20 remain, and
  // that is still allowed. A duration of 480 is the longest that passes.
  const points = Array.from({ length: 20 }, (_, at) => `Point ${at}`);
  expect(reunionValide(meeting({ ordreDuJour: ['', ...points, ' '], dureeMin: 480 }))?.ordreDuJour).toEqual(points);
});

// The limits of the duration, 15 and 480, are included, so 14 and 481 lie just outside; numbers
// written as text are not converted.
test.each<[unknown]>([
  [null],
  [[]],
  [meeting({ titre: ' ab ' })],
  [meeting({ titre: 'x'.repeat(121) })],
  [meeting({ ordreDuJour: [' ', ''] })],
  [meeting({ ordreDuJour: ['Budget', 3] })],
  [meeting({ ordreDuJour: ['x'.repeat(201)] })],
  [meeting({ ordreDuJour: Array(21).fill('Budget') })],
  ...[14, 481, 60.5, '60'].map((dureeMin): [unknown] => [meeting({ dureeMin })]),
  ...['5', 0, 1.5].map((quand): [unknown] => [meeting({ quand })]),
])('%j is no meeting', value => expect(reunionValide(value)).toBeNull());

test('a decision is trimmed and has an end, a declaration is one of three words', () => {
  expect(decisionValide({ reunionId: ' m ', decision: ' Oui ' })).toEqual({ reunionId: 'm', decision: 'Oui' });
  for (const decision of [' ', 'x'.repeat(501), 5]) expect(decisionValide({ reunionId: 'm', decision })).toBeNull();
  expect(presenceValide({ reunionId: 'm', presence: 'present' })).toEqual({ reunionId: 'm', presence: 'present' });
  // Unlike the texts above, a presence is not trimmed: it must be exactly one of the words.
  for (const presence of ['Present', ' present', null]) expect(presenceValide({ reunionId: 'm', presence })).toBeNull();
});

test('the latest declaration of each member counts, of equal times the one further down, and a deleted one never', () => {
  const declare = (senderId: string, ts: number, presence: string, fields = {}) =>
    ({ kind: 'presence', reunionId: 'm', senderId, ts, presence, ...fields }) as Message;
  // Ana's 200 beats her 150 although that stands further down; Ben's two at 90 are equal, so the
  // lower one holds. Cleo's deleted 99 leaves her 95. Sorted by time this gives 90, 95, 200.
  const messages = [
    damaged,
    declare('ana', 100, 'present'),
    declare('ana', 200, 'absent'),
    declare('ana', 150, 'retard'),
    declare('ben', 90, 'present'),
    declare('ben', 90, 'retard'),
    declare('cleo', 95, 'present'),
    declare('cleo', 99, 'absent', { deleted: true }),
    declare('dan', 1, 'present', { reunionId: 'other' }),
  ];
  const declared = presencesDe(messages, 'm');
  expect(declared.map(({ auteurId, presence }) => `${auteurId} ${presence}`)).toEqual([
    'ben retard',
    'cleo present',
    'ana absent',
  ]);
  // Eve has no time, which is read as 0, and still counts; null is skipped. Cleo and Eve are
  // present, Ben is late, Ana absent.
  expect(bilanPresence([...declared, { auteurId: 'eve', presence: 'present' }, null])).toMatchObject({
    ...{ presents: 2, retards: 1, absents: 1, total: 4 },
  });
});

test('decisions add up in the order of the conversation, and the next meeting has not begun', () => {
  const decide = (id: string, ts: number) =>
    ({ kind: 'reunion-decision', id, reunionId: 'm', senderId: 'ana', ts, decision: ` ${id} ` }) as Message;
  // 'a' stays ahead of 'b' although its time, 9, is later than 2.
  expect(decisionsDe([decide('a', 9), damaged, decide('b', 2)], ' m ').map(({ texte }) => texte)).toEqual(['a', 'b']);
  const at = (quand: number) => ({ kind: 'reunion', reunion: meeting({ quand }) });
  // Sorted by time the meetings are 10, 20, 30; at 20 the second has just begun and still counts
  // as next.
  expect(prochaineReunion([at(30), at(10), at(20)], 20)?.reunion.quand).toBe(20);
  expect(prochaineReunion([at(10)], 20)).toBeNull();
});
