/*
 * Exercises homework as it is set and what becomes of it once members hand in, on plain objects
 * without a store. Small builders make a valid homework and a valid hand-in, and each case
 * overrides just the fields it is about. The clock is replaced in a single test; elsewhere the
 * instant is passed in or does not matter to what is checked.
 */
import { expect, test, vi } from 'vitest';
import type { Message } from '../store/types.ts';
import { devoirValide, ECHEANCE_MAX_MS } from './devoirs.ts';
import { devoirProche, etatRendu, renduPour, rendusDuDevoir } from './homework-state.ts';

const DUE = 1_800_000_000_000;
const homework = (fields = {}) => ({ titre: 'Exercices', consigne: '', echeance: DUE, ...fields });
/**
 * Overrides are spread last, so they win over the defaults. The id joins sender and time:
 * handIn('cleo', 60) is 'cleo60', which the expectations rely on.
 */
const handIn = (senderId: string, ts: number, fields = {}) =>
  ({
    id: `${senderId}${ts}`,
    kind: 'devoir-rendu',
    devoirId: 'd',
    senderId,
    ts,
    attachment: { name: ' copie.pdf ', size: 9, mime: 'application/pdf' },
    ...fields,
  }) as Message;
/**
 * Throws as soon as its kind is read, as extraireRendus does when it destructures a message. One
 * broken entry must not cost the rest of the list.
 */
const damaged = Object.defineProperty({}, 'kind', {
  get() {
    throw new Error('damaged');
  },
});

test('a homework comes out clean, also when it is due already', () => {
  const longest = 'x'.repeat(2000);
  expect(devoirValide({ titre: ' Lire ', consigne: ` ${longest}\n`, echeance: 1, note: 20 })).toEqual({
    ...{ titre: 'Lire', consigne: longest, echeance: 1 },
  });
  expect(devoirValide(homework({ consigne: 5 }))?.consigne).toBe('');
});

test('what is no homework, or due in another century, is refused', () => {
  // Lengths count after trimming, so ' ab ' has two characters where three are needed. A date
  // given as text is refused here, not converted.
  const faults = [
    ...[{ titre: ' ab ' }, { titre: 'x'.repeat(121) }, { titre: 5 }, { consigne: 'x'.repeat(2001) }],
    ...[0, -1, 1.5, String(DUE), 2 ** 53].map(echeance => ({ echeance })),
  ];
  for (const fault of faults) expect(devoirValide(homework(fault)), JSON.stringify(fault)).toBeNull();
  for (const value of [null, [], 'Lire', damaged]) expect(devoirValide(value)).toBeNull();
  // The limit is counted from the present, so the clock has to stand still to test it to the
  // millisecond. It is restored before the expectation, so that a failure there cannot leave it
  // replaced.
  vi.spyOn(Date, 'now').mockReturnValue(DUE);
  const far = [0, 1].map(more => devoirValide(homework({ echeance: DUE + ECHEANCE_MAX_MS + more })) !== null);
  vi.restoreAllMocks();
  expect(far).toEqual([true, false]);
});

test('the latest hand-in of each member counts, of equal times the one further down', () => {
  // Ana's 200 stays although 100 follows it, while ben's second replaces his first because equal
  // times overwrite. Cleo falls back to 60, as 70 is deleted and 80 failed. Eve's file name is
  // blank and fay's time is no whole number.
  const messages = [
    damaged,
    handIn('ana', 200),
    handIn('ana', 100),
    handIn('ben', 50, { id: 'first' }),
    handIn('ben', 50, { id: 'second', attachment: { name: 'b', size: -5 } }),
    handIn('cleo', 60),
    handIn('cleo', 70, { deleted: true }),
    handIn('cleo', 80, { state: 'failed' }),
    handIn('dan', 1, { devoirId: 'other' }),
    handIn('eve', 1, { attachment: { name: ' ' } }),
    handIn('fay', 1.5),
  ];
  const ids = rendusDuDevoir(messages, 'd').map(({ messageId }) => messageId);
  // Sorted by time, not by place in the list: 50, 60, 200.
  expect(ids).toEqual(['second', 'cleo60', 'ana200']);
  expect(renduPour(messages, 'd', 'ben')).toEqual({
    ...{ messageId: 'second', auteurId: 'ben', ts: 50, nom: 'b', taille: 0, mime: '' },
  });
  expect([renduPour(messages, 'd', ''), rendusDuDevoir(messages, ''), rendusDuDevoir(null, 'd')]).toEqual([null, [], []]);
});

test('a hand-in is late, and a homework past, a millisecond after it was due', () => {
  const state = (ts: number, now: number) => etatRendu({ ...homework(), id: 'd' }, [handIn('ana', ts)], 'ana', now);
  expect(state(DUE, DUE)).toEqual({ nombre: 1, rendu: true, enRetard: false, echeancePassee: false });
  expect(state(DUE + 1, DUE + 1)).toEqual({ nombre: 1, rendu: true, enRetard: true, echeancePassee: true });
  expect(etatRendu({}, [handIn('ana', 1)], 'ana')).toMatchObject({ nombre: 0, rendu: false });
});

test('a homework without its id is found by what it says; one that stands nowhere counts every hand-in', () => {
  const said = { kind: 'devoir', id: 'd', devoir: homework() } as Message;
  const messages = [said, handIn('ana', 1), handIn('ben', 1, { devoirId: 'other' })];
  // No id is given, so title, text and due time are compared with the homework messages; that
  // finds 'd', and ben's hand-in for 'other' drops out.
  expect(etatRendu(homework(), messages, '').nombre).toBe(1);
  expect(etatRendu(homework({ titre: 'Autre' }), messages, '').nombre).toBe(2);
});

test('the next homework is the first that is not past', () => {
  // The list is out of order on purpose: sorted it reads 10, 20, 30, and at 20 the one due at 20
  // still counts.
  const at = (echeance: number) => ({ kind: 'devoir', devoir: homework({ echeance }) });
  expect(devoirProche([at(30), at(10), at(20), { ...at(20), deleted: true }], 20)?.devoir.echeance).toBe(20);
  expect(devoirProche([at(10)], 20)).toBeNull();
});
