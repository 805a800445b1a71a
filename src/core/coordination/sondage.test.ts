/*
 * Follows a poll from its cleaning through ballots and closing to its count. A creation message
 * with the id 'p' is shared by the later tests; ballots, closings and published totals refer to it
 * by that id. Two kinds of result are checked: one counted from the members' own ballots, and one
 * taken from totals that the author publishes.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import { agregatRecu, agregatValide, depouiller, estClos, sondageValide, totalsOf, voteValide } from './sondage.ts';

const poll = (fields = {}) => ({ question: 'Quand ?', options: ['A', 'B'], ...fields });
const many = (count: number) => Array.from({ length: count }, (_, n) => `${n}`);

test('a poll is cleaned once and for all, and closes when a whole number says so', () => {
  // An option given as plain text gets an id from its place, while 'x' is kept. The closing time
  // '12' becomes a number, and the unknown field `more` is dropped.
  const clean = sondageValide({ question: ' Quand ? ', options: [' A ', { id: 'x', texte: 'B' }], closesAt: '12', more: 1 });
  expect(clean).toEqual({
    question: 'Quand ?',
    options: [
      { id: 'o1', texte: 'A' },
      { id: 'x', texte: 'B' },
    ],
    multiple: false,
    closesAt: 12,
    anonyme: false,
  });
  expect(sondageValide(clean)).toEqual(clean);
  // An unusable closing time does not spoil the poll, it only leaves it without one.
  for (const closesAt of [0, -5, 1.5, {}, '']) expect(sondageValide(poll({ closesAt }))?.closesAt).toBeNull();
});

// Where two options share an id, the second came with one of 17 characters, too long to keep; the
// id of its place, 'o2', is already taken by the first.
test.each<[string, unknown]>([
  ['nothing', null],
  ['a blank question', poll({ question: '  ' })],
  ['a question of 201 characters', poll({ question: 'q'.repeat(201) })],
  ['one option', poll({ options: ['A'] })],
  ['eleven options', poll({ options: many(11) })],
  ['a blank option', poll({ options: ['A', ' '] })],
  ['an option of 121 characters', poll({ options: ['A', 'b'.repeat(121)] })],
  [
    'two options of one id',
    poll({
      options: [
        { id: 'o2', texte: 'A' },
        { id: 'x'.repeat(17), texte: 'B' },
      ],
    }),
  ],
  ['a record that cannot be read', Object.defineProperty({}, 'question', { get: () => JSON.parse('') })],
])('%s is no poll', (_what, value) => expect(sondageValide(value)).toBeNull());

test('a ballot keeps each usable id once; published totals are whole numbers of the poll’s own options', () => {
  // The poll's id is cut from 80 to 64 characters; the repeated 'o1' and the number 5 fall out
  // without spoiling the ballot.
  expect(voteValide({ sondageId: 's'.repeat(80), choix: ['o1', 'o1', 5, 'o2'] })).toEqual({
    sondageId: 's'.repeat(64),
    choix: ['o1', 'o2'],
  });
  for (const choix of [many(11), ['é'], 'o1']) expect(voteValide({ sondageId: 's', choix })).toBeNull();
  const options = [{ id: 'o1' }, { id: '__proto__' }];
  // JSON.parse makes '__proto__' an ordinary own key, which an object literal would not, so its
  // count must survive as that of any option. 'x' is not among the options and is left out.
  const received = JSON.parse('{ "comptes": { "o1": "3", "__proto__": 2, "x": 9 }, "total": 4, "clos": 1 }');
  const totals = agregatValide(agregatRecu(received), options)!;
  expect([Object.entries(totals.comptes), totals.total, totals.clos]).toEqual([
    [
      ['o1', 3],
      ['__proto__', 2],
    ],
    4,
    true,
  ]);
  // An option without a published count gets 0 rather than being left out.
  expect(agregatValide({ total: 1 }, options.slice(0, 1))?.comptes).toEqual({ o1: 0 });
  for (const wrong of [{ total: 2.5 }, { total: 1, comptes: { o1: -1 } }]) expect(agregatRecu(wrong)).toBeNull();
});

/**
 * Its three options are given as plain texts and so get the ids 'o1', 'o2' and 'o3' that the
 * ballots below name.
 */
const creation = {
  id: 'p',
  kind: 'sondage',
  senderId: 'ana',
  ts: 1,
  sondage: sondageValide(poll({ options: many(3) })),
} as Message;
const ballot = (senderId: string, ts: number, ...choix: string[]) =>
  ({ kind: 'vote', senderId, ts, sondageId: 'p', vote: { sondageId: 'p', choix } }) as Message;

test('the latest ballot of each member counts, as far as the poll knows its options', () => {
  // Ana's two ballots at 5 are equal in time, so the lower one, 'o2', holds; Ben's at 9 beats his
  // at 8.
  const messages = [
    creation,
    ballot('ana', 5, 'o1'),
    ballot('ana', 5, 'o2'),
    ballot('ben', 9, 'o2', 'o3'),
    ballot('ben', 8, 'o1'),
  ];
  // Ana's newest ballot names only an option that the poll lacks, so her former one stands. Shares
  // are of voters, not of choices: 'o2' has two of two, 100, and 'o3' one of two, 50.
  const count = depouiller([...messages, ballot('ana', 20, 'o9')], 'p')!;
  expect(count.options.map(({ comptes, pourcentage }) => [comptes, pourcentage])).toEqual([
    [0, 0],
    [2, 100],
    [1, 50],
  ]);
  expect([count.total, count.gagnantes, count.choixDe('ana'), count.choixDe('zed'), count.bulletins]).toEqual([
    2,
    ['o2'],
    ['o2'],
    [],
    3,
  ]);
  // Without ballots every option ties at 0, yet none wins; without the creation message there is
  // no count.
  expect([depouiller([creation], 'p')!.gagnantes, depouiller([], 'p')]).toEqual([[], null]);
});

test('only its author and the clock close a poll', () => {
  const closing = (senderId: string) => ({ kind: 'sondage-clos', senderId, sondageId: 'p' }) as Message;
  expect([estClos([closing('ben')], creation), estClos([closing('ana')], creation)]).toEqual([false, true]);
  const timed = { ...creation, sondage: { ...creation.sondage!, closesAt: 50 } };
  // The poll is closed from the very instant of `closesAt`: open at 49, closed at 50.
  expect([estClos([], timed, 49), estClos([], timed, 50)]).toEqual([false, true]);
});

test('of an author’s totals those with the most voters hold, and once final they stay so', () => {
  const totals = (senderId: string, ts: number, total: number, o1: number, clos = false) =>
    ({ kind: 'sondage-agregat', senderId, ts, sondageId: 'p', agregat: { comptes: { o1 }, total, clos } }) as unknown as Message;
  // Of Ana's totals with 3 voters the later holds, so 'o1' has 2. Her final one, with 1 voter,
  // does not lower the counts but still closes the poll. Ben is not the author, so his 9 voters
  // are ignored.
  const published = [totals('ana', 3, 3, 1), totals('ana', 4, 3, 2), totals('ana', 5, 1, 1, true), totals('ben', 6, 9, 9)];
  expect(totalsOf(published, creation)).toEqual({ comptes: { o1: 2, o2: 0, o3: 0 }, total: 3, clos: true, anonyme: true });
  expect(totalsOf([], creation)).toMatchObject({ total: 0, clos: false });
});
