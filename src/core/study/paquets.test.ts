/*
 * Pins down which card packs are accepted and what quiz each becomes. Raw packs go through
 * `paquetValide` or `paquetDepuisFiches`, and on through `quizDepuisPaquet`, whose output
 * `quizValide` must take. The expected lists spell out the order of the options, since nothing in
 * it is left to chance.
 */
import { expect, test } from 'vitest';
import { nombreQuestions, quizDepuisPaquet, tronquer } from './pack-quiz.ts';
import { paquetDepuisFiches, paquetValide } from './paquets.ts';
import { quizValide } from './quiz.ts';

const card = (reponse: unknown, question: unknown = 'Pourquoi ?') => ({ question, reponse });
const pack = (...fiches: unknown[]) => ({ titre: 'Révisions', fiches });
/**
 * Each question becomes its options followed by the position of the right one; a pack without a
 * quiz gives undefined, not null.
 */
const made = (...fiches: unknown[]) =>
  quizDepuisPaquet(pack(...fiches))?.questions.map(({ options, bonne }) => [...options, bonne]);

test('a pack holds the texts of its cards and nothing else', () => {
  expect(paquetValide({ ...pack({ ...card(' a '), id: 'x', dueAt: 5 }), note: 1 })).toEqual(pack(card('a')));
  expect(paquetValide(pack(...Array(100).fill(card('r'.repeat(2000), '?'))))?.fiches).toHaveLength(100);
});

// `Array.from` reads the holes of the last row as undefined, so they count as bad cards; `map` and
// `every` would skip them.
test.each([
  ['no card', pack()],
  ['101 cards', pack(...Array(101).fill(card('a')))],
  ['a title of two characters', { ...pack(card('a')), titre: ' ab ' }],
  ['a title of 121 characters', { ...pack(card('a')), titre: 't'.repeat(121) }],
  ['a card without an answer', pack(card('a'), card(' '))],
  ['a question of 301 characters', pack(card('a', 'q'.repeat(301)))],
  ['an answer of 2001 characters', pack(card('r'.repeat(2001)))],
  ['a card that is a list', pack(['Pourquoi ?', 'a'])],
  ['a hole among the cards', { titre: 'Révisions', fiches: Array(2) }],
])('%s makes no pack', (_, value) => expect(paquetValide(value)).toBeNull());

test('of the cards of a device the incomplete ones stay behind, and none is left out in silence', () => {
  const cards = Array.from({ length: 150 }, (_, at) => card(at < 60 ? '' : `r${at}`));
  expect(paquetDepuisFiches('Mes fiches', cards)?.fiches).toHaveLength(90);
  expect(paquetDepuisFiches('Mes fiches', Array(101).fill(card('a')))).toBeNull();
  expect([paquetDepuisFiches('ab', [card('a')]), paquetDepuisFiches('abc', [null]), paquetDepuisFiches('abc', null)]).toEqual([
    null,
    null,
    null,
  ]);
});

test('the other answers of a pack stand around the right one, always in the same places', () => {
  const many = Array.from({ length: 12 }, (_, at) => card(`R${at + 1}`));
  // At position 1 the search starts after R2 and takes R3, R4 and R1; then 1 % 4 puts R2 at place
  // 1.
  expect(made(...many.slice(0, 4))).toEqual([
    ['R1', 'R2', 'R3', 'R4', 0],
    ['R3', 'R2', 'R4', 'R1', 1],
    ['R4', 'R1', 'R3', 'R2', 2],
    ['R1', 'R2', 'R3', 'R4', 3],
  ]);
  const ten = made(...many)!;
  expect([ten.length, ten[7], ten[9]]).toEqual([10, ['R9', 'R10', 'R11', 'R8', 3], ['R11', 'R10', 'R12', 'R1', 1]]);
  expect(made(card('Oui'), card('Non'), card('oui'))).toEqual([
    ['Oui', 'Non', 0],
    ['Oui', 'Non', 1],
    ['oui', 'Non', 0],
  ]);
  // The question of X is too short to be asked, yet X still serves as a wrong answer. Y is then
  // question 0 but answer 1, so the search meets Y itself and must skip it.
  expect(made(card('X', 'Q?'), card('Y'), card('Z'))).toEqual([
    ['Y', 'Z', 'X', 0],
    ['X', 'Z', 'Y', 1],
  ]);
});

test('a pack with one answer offers that none is right; one without a question makes no quiz', () => {
  expect(made(card('Oui'), card('oui'))).toEqual([
    ['Oui', 'Aucune de ces réponses', 0],
    ['Aucune de ces réponses', 'oui', 1],
  ]);
  expect([made(card('aucune de ces réponses')), made(card('a', 'Q?')), quizDepuisPaquet(null)]).toEqual([
    undefined,
    undefined,
    null,
  ]);
});

test('long texts are cut between characters, so that every generated quiz can be sent', () => {
  expect([tronquer('x'.repeat(130), 120), tronquer(`${'x'.repeat(118)}😀😀`, 120)]).toEqual([
    `${'x'.repeat(119)}…`,
    `${'x'.repeat(118)}…`,
  ]);
  // Both long answers are cut to the same 120 units before they are compared, so they count as one
  // and two options remain.
  const long = (end: string) => card('r'.repeat(119) + end, 'q'.repeat(300));
  const quiz = quizDepuisPaquet(pack(long('abc'), long('def'), card('z')));
  expect(quiz?.questions.map(({ options }) => options.length)).toEqual([2, 2, 2]);
  expect(quizValide(quiz)?.questions).toHaveLength(3);
});

// A fraction is cut first, then the limits apply. What is no safe integer, such as -1e20 or a
// text, gives ten and is not raised to one.
test.each([
  [0, 1],
  [-3, 1],
  [2.9, 2],
  [25, 10],
  ['5', 10],
  [Number.NaN, 10],
  [-1e20, 10],
  [undefined, 10],
])('at most %s questions are %i', (maxQuestions, count) => expect(nombreQuestions({ maxQuestions })).toBe(count));
