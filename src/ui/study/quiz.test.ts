/*
 * Works the quiz form and the quiz card through their buttons and fields, and checks what then
 * stands in the document. `say` puts messages into the conversation and `draw` shows them, so a
 * message that came in from others is looked for only after a `draw`. The sending methods of the
 * app are spied on, which lets a test refuse one sending and follow the next. The tests share one
 * screen and one place for toasts.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { Contact, Message } from '../../core/store/types.ts';
import { quizValide } from '../../core/study/quiz.ts';
import { $, $$ } from '../kit/dom.ts';
import { ouvrirQuizModal } from './quiz.ts';

const { app, ui, say, draw } = conversationScreen();

const toasts = () => $$('.toast').map(toast => toast.textContent);
/**
 * Takes the last button with exactly this text, so `×` means the last answer row of the form. A
 * missing button makes the test throw.
 */
const press = (name: string, within: ParentNode = document) =>
  $$<HTMLButtonElement>('button', within)
    .findLast(({ textContent }) => textContent === name)!
    .click();

// Toasts are compared as a whole list, so none may be left from the test before. The refused
// sendings below carry no `code` and would be logged as warnings.
beforeEach(() => {
  $('#toasts')!.replaceChildren();
  vi.spyOn(console, 'warn').mockReturnValue();
});

const questions = [
  { intitule: 'Capitale ?', options: ['Rome', 'Oslo'], bonne: 1 },
  { intitule: 'Combien ?', options: ['un', 'deux', 'trois'], bonne: 0 },
];
const quiz = quizValide({ titre: 'Révisions', questions })!;
const option = (id: string) => $<HTMLButtonElement>(`.quiz [data-key=${id}]`)!;
const submit = () => $<HTMLButtonElement>('.quiz [data-key=send]');
/**
 * The question id is the first two characters of the option id: `q1o2` becomes `{ q1: 'q1o2' }`.
 */
const answer = (senderId: string, { id }: Message, ...chosen: string[]) =>
  say({ kind: 'quiz-reponse', senderId, quizId: id, reponses: Object.fromEntries(chosen.map(one => [one.slice(0, 2), one])) });

test('choices outlive all that others write until they are sent, once; then everybody sees the same results', async () => {
  const asked = say({ kind: 'quiz', text: 'Révisions', quiz });
  draw();
  option('q1o1').click();
  // As a key of a plain object this sender id would set the prototype and not count as an entry;
  // the member must still be counted.
  answer('__proto__', asked, 'q1o2', 'q2o1');
  draw();
  expect([option('q1o1').ariaPressed, submit()!.disabled, $('.quiz small')!.textContent]).toEqual([
    'true',
    true,
    '1 membre(s) ont répondu',
  ]);
  option('q1o2').click();
  option('q2o3').click();
  const send = vi.spyOn(app, 'repondreQuiz').mockRejectedValueOnce(new Error('plein'));
  submit()!.click();
  await eventually(() => expect(toasts()).toEqual(['Quiz non envoyé']));
  draw();
  expect([option('q2o3').ariaPressed, submit()!.disabled]).toEqual(['true', false]);

  send.mockImplementationOnce(async () => answer(ME, asked, 'q1o2', 'q2o3'));
  submit()!.click();
  // The second press must send nothing: with the refused attempt, two calls are expected in all,
  // not three.
  submit()!.click();
  await eventually(() => expect(submit()).toBe(null));
  expect(send.mock.calls).toEqual(Array(2).fill(['dm', asked.id, { q1: 'q1o2', q2: 'q2o3' }]));
  const text = $('.quiz')!.textContent.replace(/\s/g, ' ');
  // The user has one right of two and the other member two of two, so the group has 3 of 4, which
  // is 75.
  for (const part of ['2 membre(s)', 'Votre score : 1 / 2', '2 / 2 question(s)', 'Réussite du groupe : 75'])
    expect(text).toContain(part);
  const marked = $$<HTMLButtonElement>('.quiz__option').map(one => [
    one.dataset.key,
    $('.chip', one)?.textContent,
    one.className.match(/is-(right|wrong)/)?.[0],
  ]);
  // A right answer that was not chosen gets its chip but no class, and a chosen right one is not
  // called "Votre réponse".
  expect(marked.filter(([, chip]) => chip)).toEqual([
    ['q1o2', 'Bonne réponse', 'is-right'],
    ['q2o1', 'Bonne réponse', undefined],
    ['q2o3', 'Votre réponse', 'is-wrong'],
  ]);
});

test('a quiz that cannot be read says so and asks nothing', () => {
  say({ kind: 'quiz', text: 'Révisions', quiz: null });
  draw();
  expect([$('.quiz')!.textContent, $('.quiz button')]).toEqual(['QuizQuiz indisponible', null]);
});

test('the form numbers its rows anew, always knows one right answer, and keeps all until the quiz has left', async () => {
  const { modal } = ouvrirQuizModal(ui, 'dm');
  const type = (selector: string, ...texts: string[]) => {
    for (const [at, text] of texts.entries()) $$<HTMLInputElement>(selector, modal)[at]!.value = text;
  };
  const answers = () =>
    $$<HTMLInputElement>('.quiz-answer', modal).map(row => `${row.ariaLabel}${$(':checked', row) ? ' *' : ''}`);
  expect([answers(), $$('.row-list__remove', modal).every(one => one.matches(':disabled'))]).toEqual([
    ['Réponse 1 *', 'Réponse 2'],
    true,
  ]);
  press('+ Réponse 3', modal);
  press('+ Réponse 4', modal);
  expect($$('.row-list__add', modal)[0]!.matches(':disabled')).toBe(true);
  // The first row holds the mark, which has to pass to the row that takes its place.
  $$('.quiz-answer .row-list__remove', modal)[0]!.click();
  press('×', modal);
  expect(answers()).toEqual(['Réponse 1 *', 'Réponse 2']);

  press('Ajouter une question', modal);
  expect(document.activeElement).toBe($$('.quiz-question > input', modal)[1]);
  type('.dialog-form > .field input', 'Révisions');
  type('.quiz-question > input', 'Capitale ?', 'Combien ?');
  // The fourth answer stays empty, which is enough to make the quiz invalid: `sendQuiz` is not
  // reached, and its refusal is kept for the next press.
  type('.quiz-answer > input', 'Rome', 'Oslo', 'un');
  const send = vi.spyOn(app, 'sendQuiz').mockRejectedValueOnce(new Error('plein'));
  press('Créer le quiz', modal);
  expect([toasts(), send.mock.calls]).toEqual([[expect.stringMatching(/^Quiz incomplet/)], []]);
  type('.quiz-answer > input', 'Rome', 'Oslo', ' un ', 'deux');
  // Marks the second answer of the first question. The second question keeps its own mark on its
  // first answer, hence `q1o2` and `q2o1` below.
  $$('.quiz-answer [type=radio]', modal)[1]!.click();
  press('Créer le quiz', modal);
  expect($('.modal__foot > .btn--primary')!.textContent).toBe('Chargement du quiz…');
  await eventually(() => expect(toasts()).toContain('Quiz non envoyé'));
  press('Créer le quiz', modal);
  await eventually(() => expect($('.modal-overlay')).toBe(null));
  const sent = send.mock.calls[1]![1];
  expect([sent.titre, sent.questions.map(({ bonne, options }) => [bonne, ...options.map(({ texte }) => texte)])]).toEqual([
    'Révisions',
    [
      ['q1o2', 'Rome', 'Oslo'],
      ['q2o1', 'un', 'deux'],
    ],
  ]);
});

test('a name that turns its own letters round leaves the rest of its notice as it is', () => {
  vi.spyOn(app.contacts, 'get').mockReturnValue({ name: '\u202EneB' } as Contact);
  answer('eve', say({ kind: 'quiz', text: 'Révisions', quiz }), 'q1o1', 'q2o1');
  draw();
  const words = $('.sys-msg')!.lastChild!;
  const leftOf = (at: number) => {
    const letter = document.createRange();
    letter.setStart(words, at);
    letter.setEnd(words, at + 1);
    return letter.getBoundingClientRect().left;
  };
  expect(words.textContent).toBe(' a répondu au quiz');
  // Characters 3 and 9 are the "r" and the "u" of "répondu". If the override in the name reached
  // these words, the "r" would stand to the right of the "u".
  expect(leftOf(3)).toBeLessThan(leftOf(9));
});
