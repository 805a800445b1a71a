/*
 * Checks how a task is cleaned, and how its state and its place on the board follow from a flat
 * list of messages. The helpers build a valid task, the message that holds it and a change of its
 * state, and each test overrides just the fields it is about. Nothing is stored between tests:
 * every list of messages is made on the spot and handed to the functions whole.
 */
import { expect, test } from 'vitest';
import { TACHE_ECHEANCE_MAX, tacheValide } from './taches.ts';
import { compterParEtat, etatCourant, tachesDuFil, tachesMiennes } from './task-list.ts';

const NOW = 1_000;
const task = (fields = {}) => ({ titre: 'Devis', echeance: NOW, ...fields });
const stored = (id: string, ts: number, fields = {}) => ({ kind: 'tache', id, ts, tache: task(fields) });
const move = (tacheId: string, ts: number, etatTache: unknown, fields = {}) => ({
  kind: 'tache-maj',
  tacheId,
  ts,
  etatTache,
  ...fields,
});

test('a task comes out clean, with what a form may leave out', () => {
  const given = task({
    titre: '  a\t b\n',
    details: ' Un\nDeux ',
    assigneA: ' ',
    reunionId: ' m ',
    echeance: NOW + TACHE_ECHEANCE_MAX,
  });
  // A due date exactly at the limit passes, since only a later one is refused. Blanks inside a
  // title shrink to one space, while details keep their line break.
  expect(tacheValide(given, NOW)).toEqual({
    ...{ titre: 'a b', details: 'Un\nDeux', assigneA: null, echeance: NOW + TACHE_ECHEANCE_MAX },
    ...{ priorite: 'normale', etat: 'a-faire', reunionId: 'm' },
  });
});

// ' a ' has three characters but only one after trimming, below the minimum of 3. '1000' is
// refused because a due date is never converted from text.
test.each([
  { titre: ' a ' },
  { titre: 'x'.repeat(121) },
  { details: 5 },
  { details: 'x'.repeat(1001) },
  { reunionId: 5 },
  { priorite: 'Haute' },
  { etat: 'fini' },
  ...[0, -1, 1.5, '1000', NOW + TACHE_ECHEANCE_MAX + 1].map(echeance => ({ echeance })),
])('%j spoils a task', fields => expect(tacheValide(task(fields), NOW)).toBeNull());

test('the latest change holds: by time, then by place; a deleted one counts for nothing', () => {
  const state = (...moves: object[]) => etatCourant(stored('t', 1), moves);
  expect(state()).toBe('a-faire');
  expect(state(move('t', 10, 'en-cours'), move('t', 10, 'termine'))).toBe('termine');
  // 'fini' is no state, yet its time of 20 is noted, so the change at 15 comes too late and the
  // one at 10 stands.
  expect(state(move('t', 10, 'en-cours'), move('t', 20, 'fini'), move('t', 15, 'termine'))).toBe('en-cours');
  expect(state(move('t', 10, 'en-cours'), move('t', 20, 'termine', { deleted: true }), move('u', 30, 'termine'))).toBe(
    'en-cours',
  );
});

test('the board: what is due first, then what matters most, then the oldest; a finished task is never overdue', () => {
  const messages = [
    stored('late', 5, { echeance: NOW - 1 }),
    stored('done', 5, { echeance: NOW - 2, assigneA: 'ana' }),
    stored('low', 1, { priorite: 'basse' }),
    stored('younger', 9),
    stored('older', 8),
    stored('high', 9, { priorite: 'haute' }),
    stored('bad', 1, { titre: '' }),
    move('done', 6, 'termine'),
  ];
  const board = tachesDuFil(messages, NOW);
  // Tasks due exactly at NOW are not overdue. 'bad' is missing because its empty title spoils it.
  expect(board.map(({ message: { id }, enRetard }) => id + (enRetard ? ' !' : ''))).toEqual([
    'done',
    'late !',
    'high',
    'older',
    'younger',
    'low',
  ]);
  expect(compterParEtat(board)).toEqual({ 'a-faire': 5, 'en-cours': 0, termine: 1 });
  expect(tachesMiennes(messages, 'ana', NOW)).toHaveLength(1);
  expect(tachesMiennes(messages, '', NOW)).toEqual([]);
});
