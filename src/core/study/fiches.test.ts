/*
 * Covers revision cards from the pure planning of a single card to the list kept in the store. The
 * first tests pass in a fixed present and compare exact times; the last two go through the real
 * read and change functions, with changes running at once and with a full store. They share one
 * store key, which is emptied before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { db } from '../transport/db.ts';
import {
  ajouterFiche,
  CLE_FICHES,
  FICHES_MAX,
  type Fiche,
  fichesDues,
  ficheValide,
  libelleIntervalle,
  lireFiches,
  type Note,
  noterFiche,
  nouvelleFiche,
  planifierFiche,
  prochaineRevision,
  statistiquesFiches,
  supprimerFiche,
  viderFiches,
} from './fiches.ts';

const MINUTE = 60_000;
const JOUR = 86_400_000;
const NOW = 1_800_000_000_000;
/**
 * Each call gets a fresh id unless one is given. The change is applied after validation, so it can
 * also make a card that ficheValide refuses.
 */
const card = (change: Partial<Fiche> = {}): Fiche => ({
  ...nouvelleFiche({ question: 'Capitale du Pérou ?', reponse: 'Lima' }, NOW)!,
  ...change,
});

beforeEach(() => db.kvDel(CLE_FICHES));

test('each grade brings a card back at its own distance, however often it was given', () => {
  const known = { repetitions: 1, intervalle: JOUR };
  // A known card rested one day, 86,400,000 ms: "bien" multiplies that by 2.3 to 198,720,000,
  // "facile" by 2.5 and 1.3 to 280,800,000. The last rows reach the limits: 100 days times 2.3
  // would be 230 but stops at 180, and an ease of 2.95 + 0.15 stops at 3. "encore" brings the card
  // back after ten minutes, though its stored interval is 0.
  const cases: [Partial<Fiche>, Note, due: number, facilite: number, repetitions: number][] = [
    [{}, 'encore', 10 * MINUTE, 2.3, 0],
    [{}, 'difficile', JOUR, 2.35, 1],
    [{}, 'bien', JOUR, 2.5, 1],
    [{}, 'facile', 2 * JOUR, 2.65, 1],
    [known, 'difficile', 103_680_000, 2.35, 2],
    [known, 'bien', 198_720_000, 2.5, 2],
    [known, 'facile', 280_800_000, 2.65, 2],
    [{ repetitions: 5, intervalle: 200 * JOUR }, 'difficile', 240 * JOUR, 2.35, 6],
    [{ repetitions: 5, intervalle: 100 * JOUR }, 'bien', 180 * JOUR, 2.5, 6],
    [{ repetitions: 5, intervalle: 200 * JOUR, facilite: 2.95 }, 'facile', 365 * JOUR, 3, 6],
    [{ facilite: 1.4 }, 'encore', 10 * MINUTE, 1.3, 0],
  ];
  for (const [change, note, due, facilite, repetitions] of cases) {
    const planned = planifierFiche(card(change), note, NOW);
    expect(planned, `${note} ${JSON.stringify(change)}`).toMatchObject({
      dueAt: NOW + due,
      facilite,
      repetitions,
      derniereNote: note,
    });
  }
  expect(planifierFiche(card(), 'parfait', NOW)).toBeNull();
});

test('what is no card is neither made nor read', () => {
  const made = (question: string, reponse: string) => nouvelleFiche({ question, reponse }, NOW) !== null;
  expect([made('ab ', 'x'), made('abc', ' '), made('a'.repeat(301), 'x'), made('abc', 'x'.repeat(2001))]).not.toContain(true);
  expect(made(' abc', 'x'.repeat(2000))).toBe(true);
  // The minimum of three characters holds for making a card, not for reading one that exists.
  expect(ficheValide(card({ question: 'a' }))).not.toBeNull();
  const wrong = [{ facilite: 1.29 }, { repetitions: 1.5 }, { dueAt: -1 }, { derniereNote: 'top' as Note }, { id: ' ' }];
  for (const change of wrong) expect(ficheValide(card(change)), JSON.stringify(change)).toBeNull();
});

test('due cards come in one order, and the next review is never in the past', () => {
  // The variables b and a hold the ids 'a' and 'B'. Due and creation times are equal, so the id
  // decides, and by character code a capital comes first.
  const [late, b, a, later] = [
    card({ dueAt: NOW - JOUR }),
    card({ id: 'a' }),
    card({ id: 'B' }),
    card({ dueAt: NOW + JOUR, repetitions: 1 }),
  ];
  const all = [later, b, null, a, late];
  expect(fichesDues(all, NOW).map(({ id }) => id)).toEqual([late.id, 'B', 'a']);
  // The overdue card would give a time in the past, so it counts as NOW. The null entry is not in
  // the total.
  expect(statistiquesFiches(all, NOW)).toEqual({ total: 4, dues: 3, apprises: 1, prochaine: NOW });
  expect([prochaineRevision([later], NOW), prochaineRevision([], NOW)]).toEqual([NOW + JOUR, null]);
});

test('a duration reads in its largest unit', () => {
  // The unit is chosen before rounding: 3,580,000 ms is under an hour, and its 59.7 minutes read
  // as 60 min, not 1 h. Anything above zero gives at least 1.
  const cases = {
    0: '0 min',
    30000: '1 min',
    3580000: '60 min',
    [3 * 3_600_000]: '3 h',
    [JOUR]: '1 jour',
    [2.6 * JOUR]: '3 jours',
  };
  for (const [ms, text] of Object.entries(cases)) expect(libelleIntervalle(Number(ms))).toBe(text);
});

test('cards added, graded and deleted at the same time are all as they should be', async () => {
  const [first, second] = [await ajouterFiche(card()), await ajouterFiche(card())];
  // Not awaited, so these overlap with the grading and the deletion below. Each change must start
  // from the list the previous one left, or cards would be lost: 2 + 20 - 1 = 21.
  const adding = Array.from({ length: 20 }, (_, n) => ajouterFiche({ question: `Question ${n}`, reponse: 'oui' }));
  const [graded, deleted] = await Promise.all([noterFiche(first!.id, 'facile', NOW), supprimerFiche(second!.id), ...adding]);
  expect([(graded as Fiche).dueAt, deleted]).toEqual([NOW + 2 * JOUR, true]);
  const kept = await lireFiches();
  expect(kept).toHaveLength(21);
  expect(kept.find(({ id }) => id === first!.id)).toEqual(graded);
  // A card that is gone yields no plan, so nothing is written and it does not come back.
  expect([await noterFiche(second!.id, 'bien'), await supprimerFiche(second!.id)]).toEqual([null, false]);
  expect([await viderFiches(), await lireFiches()]).toEqual([21, []]);
});

test('a full device refuses another card; what is damaged makes room', async () => {
  const full = Array.from({ length: FICHES_MAX }, (_, n) => card({ id: `f${n}` }));
  await db.kvSet(CLE_FICHES, full);
  expect(await ajouterFiche(card())).toBeNull();
  // An ease of 9 is above the maximum of 3, so this card is dropped on reading. That leaves
  // FICHES_MAX - 1 valid cards and room for one, and the write stores the valid ones alone.
  await db.kvSet(CLE_FICHES, full.with(7, { ...full[7]!, facilite: 9 }));
  expect(await ajouterFiche(card())).not.toBeNull();
  expect(await db.kvGet(CLE_FICHES)).toHaveLength(FICHES_MAX);
});
