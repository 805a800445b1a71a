/*
 * Follows a quiz from its raw form to the results of a group. `quizValide` gives questions and
 * options their ids, the answers are checked against those ids, and marking and counting build on
 * both. Most cases share one clean quiz of three questions. An answer sheet with a gap is refused
 * for marking, while the statistics still count its usable part.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import { quizValide, reponsesQuizValide, wellFormedAnswers } from './quiz.ts';
import { noterQuiz, reponsesAuQuiz, reussiteGroupe, statistiquesQuiz } from './quiz-results.ts';

const question = (fields = {}) => ({ intitule: 'Combien ?', options: ['un', 'deux'], bonne: 1, ...fields });
const quizOf = (...questions: unknown[]) => ({ titre: 'Révisions', questions });
/**
 * The right options are q1o2, q2o1 and q3o2; the marks and counts below rest on these.
 */
const quiz = quizValide(quizOf(question(), question({ bonne: 0 }), question()))!;
/**
 * Options count from one here, while `bonne` counts from zero: `answers(2, 1)` is q1o2 and q2o1.
 */
const answers = (...options: number[]) => Object.fromEntries(options.map((o, at) => [`q${at + 1}`, `q${at + 1}o${o}`]));

test('a quiz is numbered by position, and its clean form stays what it is', () => {
  const given = {
    titre: ' Quiz ',
    questions: [question({ id: 'x', options: [' un ', { id: 'b', texte: 'deux', n: 1 }], bonne: 'b' })],
  };
  expect(quizValide(given)).toEqual({
    titre: 'Quiz',
    description: '',
    questions: [
      {
        id: 'q1',
        intitule: 'Combien ?',
        options: [
          { id: 'q1o1', texte: 'un' },
          { id: 'q1o2', texte: 'deux' },
        ],
        bonne: 'q1o2',
      },
    ],
  });
  // Marking and counting clean the quiz again, so a second pass must not move an id. 'q1o2' is
  // then found as the option's own id.
  expect(quizValide(quiz)).toEqual(quiz);
});

test.each([
  ['no object', [quizOf(question())]],
  ['a title of two characters', { ...quizOf(question()), titre: ' ab ' }],
  ['a description of 501 characters', { ...quizOf(question()), description: 'd'.repeat(501) }],
  ['no question', quizOf()],
  ['eleven questions', quizOf(...Array(11).fill(question()))],
  ['a question of 201 characters', quizOf(question({ intitule: 'q'.repeat(201) }))],
  ['one option', quizOf(question({ options: ['un'], bonne: 0 }))],
  ['five options', quizOf(question({ options: ['1', '2', '3', '4', '5'] }))],
  ['an empty option', quizOf(question(), question({ options: ['un', ' '], bonne: 0 }))],
  ['an option of 121 characters', quizOf(question({ options: ['un', 'x'.repeat(121)] }))],
  ['a hole among the questions', { titre: 'Révisions', questions: Array(2) }],
])('%s is no quiz', (_, value) => expect(quizValide(value)).toBeNull());

test('the right option is named by position, by its own id or by its final id', () => {
  const options = ['a', { id: '3', texte: 'b' }, { id: ' q1o1 ', texte: 'c' }, 'd'];
  const right = (bonne: unknown, of: unknown[] = ['a', 'b', 'c', 'd']) =>
    quizValide(quizOf(question({ options: of, bonne })))?.questions.map(({ bonne: id }) => id)[0];
  expect([1, '1', ' 01 ', 'q1o2'].map(bonne => right(bonne))).toEqual(Array(4).fill('q1o2'));
  // An author's id goes before the other readings: the text '3' is the second option, the number 3
  // the fourth. 'q1o1' likewise finds the third option, whose author's id it is, and not the
  // first.
  expect(['3', 'q1o1', 3].map(bonne => right(bonne, options))).toEqual(['q1o2', 'q1o3', 'q1o4']);
  for (const bonne of [-1, 4, 1.5, Number.NaN, '4', '-1', '', true, null, 'q2o1', 'length'])
    expect(right(bonne), String(bonne)).toBeUndefined();
});

test('answers name an option of every question, and are marked', () => {
  expect(reponsesQuizValide(quiz, { q3: 'q3o1', ...answers(2, 1), q4: 'q4o1' })).toEqual(answers(2, 1, 1));
  // In turn: a question left open, an option of another question, and an option that does not
  // exist. One such fault refuses the whole sheet.
  for (const wrong of [answers(2, 1), { ...answers(2, 1, 1), q1: 'q2o1' }, answers(2, 1, 3), [], null]) {
    expect(reponsesQuizValide(quiz, wrong)).toBeNull();
    expect(noterQuiz(quiz, wrong)).toBeNull();
  }
  const marked = noterQuiz(quiz, answers(2, 1, 1))!;
  expect([marked.score, marked.total, marked.details.map(({ juste }) => juste)]).toEqual([2, 3, [true, true, false]]);
});

test('answers that come before their quiz are kept when some quiz could have them', () => {
  const all = answers(...Array(10).fill(4));
  // Only q1 to q10 are looked up, so other keys are dropped without spoiling the rest.
  expect(wellFormedAnswers({ ...all, q11: 'q11o1', titre: 5 })).toEqual(all);
  // `JSON.parse` makes `__proto__` a key of the object itself, where a literal would set the
  // prototype. No question id is found on the object, so nothing counts as answered.
  const hostile = JSON.parse('{"__proto__": {"q1": "q1o1"}}');
  for (const wrong of [
    hostile,
    {},
    answers(5),
    answers(0),
    { q1: 'q10o1' },
    { q1: 'q1o1 ' },
    { q1: ['q1o1'] },
    ['q1o1'],
    'q1',
    null,
  ]) {
    expect(wellFormedAnswers(wrong)).toBeNull();
  }
});

test('every member counts whose answers name an option, and halves are rounded alike everywhere', () => {
  // The third member names no option and the fourth gave no sheet, so the total is 2. The q1o1
  // given for q3 counts nowhere, and q3 without answers gives 0 instead of a division by zero.
  const { total, reponses } = statistiquesQuiz(quiz, {
    ana: answers(2, 1),
    ben: { ...answers(1, 2), q3: 'q1o1' },
    cyd: { q1: 'x' },
    dan: null,
  });
  expect([total, reponses.map(({ justes, pourcentage }) => [justes, pourcentage])]).toEqual([
    2,
    [
      [1, 50],
      [1, 50],
      [0, 0],
    ],
  ]);
  expect(reponses[0]).toMatchObject({ questionId: 'q1', options: [{ optionId: 'q1o1', compte: 1 }, { compte: 1 }] });
  const one = quizOf(question());
  // 23 of 40 is 57.5 percent, but 23 / 40 * 100 falls just below that in floating point and rounds
  // to 57. Multiplying first would give 58.
  const many = Object.fromEntries(Array.from({ length: 40 }, (_, at) => [at, answers(at < 23 ? 2 : 1)]));
  expect(statistiquesQuiz(one, many).reponses[0]!.pourcentage).toBe(57);
  const group = { ana: answers(2, 1), ben: answers(2, 1), cyd: answers(1, 1) };
  // Two right answers to q1 and three to q2 make 5 of 6, or 83 percent.
  expect(reussiteGroupe(statistiquesQuiz(quizOf(question(), question({ bonne: 0 })), group))).toBe(83);
  for (const wrong of [[group], null, 'x']) expect(statistiquesQuiz(quiz, wrong)).toEqual({ total: 0, reponses: [] });
  expect([statistiquesQuiz(null, group).total, reussiteGroupe(statistiquesQuiz(quiz, {}))]).toEqual([0, 0]);
});

test("the last valid answer of each member holds, whatever the member's name is", () => {
  const says = (senderId: string, reponses: unknown, fields = {}) =>
    ({ kind: 'quiz-reponse', quizId: 'quiz', senderId, reponses, ...fields }) as unknown as Message;
  // The third sheet of the first member names q1o4, which does not exist, so the second stays in
  // force. In a `Map`, `__proto__` is a key like the others.
  const given = reponsesAuQuiz(
    [
      ...[
        says('ana', answers(1, 1, 1)),
        says('ana', answers(2, 2, 2)),
        says('ana', answers(4, 1, 1)),
        says('', answers(1, 1, 1)),
      ],
      ...[says('__proto__', answers(1, 1, 1)), says('ben', answers(1, 1, 1), { deleted: true }), says('cyd', null)],
      says('dan', answers(1, 1, 1), { quizId: 'other' }),
    ],
    'quiz',
    quiz,
  );
  expect([...given]).toEqual([
    ['ana', answers(2, 2, 2)],
    ['__proto__', answers(1, 1, 1)],
  ]);
  expect(statistiquesQuiz(quiz, given).total).toBe(2);
});
