/** Quizzes: the form that makes one, and the card on which each member answers once and then sees how everybody did. */
import type { Message, StoreError } from '../../core/store/types.ts';
import {
  QUIZ_DESCRIPTION_MAX,
  QUIZ_INTITULE_MAX,
  QUIZ_OPTION_MAX,
  QUIZ_OPTIONS_MAX,
  QUIZ_OPTIONS_MIN,
  QUIZ_QUESTIONS_MAX,
  QUIZ_QUESTIONS_MIN,
  QUIZ_TITRE_MAX,
  type QuizQuestion,
  quizValide,
  reponsesQuizValide,
} from '../../core/study/quiz.ts';
import { noterQuiz, reponsesAuQuiz, reussiteGroupe, statistiquesQuiz } from '../../core/study/quiz-results.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { cardChoice } from '../coordination/poll-card.ts';
import { $, $$, begun, card, cardHead, el, ended, field, type ModalHandle, openForm, rowList, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/** Each question has its own choice of the right answer. */
let drawn = 0;

/** Lets the user give a conversation a quiz. */
export function ouvrirQuizModal(ui: Ui, chatId: ChatId): ModalHandle {
  const { app } = ui;
  const title = el('input', { type: 'text', dir: 'auto', maxLength: QUIZ_TITRE_MAX, placeholder: t('quiz.titrePlaceholder') });
  const description = el('textarea', {
    rows: 2,
    dir: 'auto',
    maxLength: QUIZ_DESCRIPTION_MAX,
    placeholder: t('quiz.description'),
  });
  // The list is both what the user edits and where the data lives: nothing is copied out of its
  // blocks until `build` reads them through `readQuestion`.
  const questions = rowList({
    start: QUIZ_QUESTIONS_MIN,
    min: QUIZ_QUESTIONS_MIN,
    max: QUIZ_QUESTIONS_MAX,
    add: () => t('quiz.addQuestion'),
    draw: (_rows, remove) => questionBlock(remove),
    // Numbers follow the place of a block and change when one before it is removed, so they are
    // written here and not in `questionBlock`.
    number: (block, n) => {
      const name = t('quiz.question', { n });
      block.ariaLabel = name;
      $('strong', block)!.textContent = name;
    },
  });
  const build = () =>
    quizValide({
      titre: title.value,
      description: description.value,
      questions: $$('.quiz-question', questions).map(readQuestion),
    });
  // A null from `build` means that no valid quiz can be made of the fields: the user is told so
  // and nothing is sent. After a failed sending the fields are still there for another try.
  return openForm({
    title: t('quiz.formTitle'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('quiz.titre'), title),
      field(t('quiz.description'), description),
      questions,
    ),
    submit: t('quiz.createAction'),
    sending: t('quiz.loading'),
    build,
    send: quiz => app.sendQuiz(chatId, quiz),
    onSent: () => {
      // The user may have opened another conversation while the quiz was on its way; that one must
      // not be scrolled.
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: { invalid: t('quiz.invalid'), failed: t('quiz.sendFailed') },
  });
}

function questionBlock(remove: HTMLButtonElement): HTMLElement {
  // Radio buttons of one name exclude each other. The counter is never set back, so a block added
  // after a removal, or in a later form, cannot share its marks with another one.
  const group = `quiz-${++drawn}`;
  const intitule = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: QUIZ_INTITULE_MAX,
    placeholder: t('quiz.questionPlaceholder'),
    'aria-label': t('quiz.questionPlaceholder'),
  });
  // This replaces the whole class list, so `row-list__remove` has to be named again.
  remove.className = 'btn btn--small row-list__remove';
  remove.textContent = t('quiz.removeQuestion');
  const answers = rowList({
    start: QUIZ_OPTIONS_MIN,
    min: QUIZ_OPTIONS_MIN,
    max: QUIZ_OPTIONS_MAX,
    add: n => el('span', {}, el('span', { 'aria-hidden': 'true', text: '+ ' }), t('quiz.option', { n })),
    draw: (_rows, removeAnswer) => {
      removeAnswer.textContent = '×';
      const right = el('input', { type: 'radio', name: group, title: t('quiz.bonne'), 'aria-label': t('quiz.bonne') });
      const text = el('input', { type: 'text', dir: 'auto', maxLength: QUIZ_OPTION_MAX });
      const mark = el('label', { className: 'quiz-answer__mark' }, right);
      return el('div', { className: 'quiz-answer', role: 'group' }, mark, text, removeAnswer);
    },
    // Needs the row to stand in its list already, since it looks among its neighbours for a mark.
    // With rows 1, 2 and 3 and the mark on 1, removing 1 makes the old 2 the new first row, which
    // gets the mark; a mark on 3 would have stayed there.
    number: (row, n) => {
      const name = t('quiz.option', { n });
      // Relies on the order in `draw`: the radio button comes before the text.
      const [right, text] = $$<HTMLInputElement>('input', row);
      row.ariaLabel = name;
      Object.assign(text!, { placeholder: name, ariaLabel: name });
      // A bare `×` says nothing to a screen reader, so the label names the answer that would go.
      $('.row-list__remove', row)!.ariaLabel = `${t('quiz.removeQuestion')} ${name}`;
      // One is always right: at first, and when the marked one has gone
      if (n === 1 && !$(':checked', row.parentElement!)) right!.checked = true;
    },
  });
  return el(
    'div',
    { className: 'quiz-question field', role: 'group' },
    el('div', { className: 'quiz-question__head' }, el('strong'), remove),
    intitule,
    el('span', { className: 'field__label', 'aria-hidden': 'true', text: t('quiz.bonne') }), // above the marks
    answers,
  );
}

/**
 * Takes the first input of the block as the wording of the question, so no other input may be put
 * before it. Empty answers are kept: `bonne` is a position among the rows, and leaving one out
 * would shift it. It is -1 when no row is marked.
 */
function readQuestion(block: HTMLElement): object {
  const rows = $$('.quiz-answer', block).map(row => $$<HTMLInputElement>('input', row));
  return {
    intitule: $<HTMLInputElement>('input', block)!.value,
    options: rows.map(([, text]) => text!.value),
    bonne: rows.findIndex(([right]) => right!.checked),
  };
}

/** Forty options are as much as some pages of text. */
export const quizWeight = ({ quiz }: Message): number =>
  QUIZ_OPTION_MAX * (quiz?.questions.flatMap(({ options }) => options).length ?? 0);

/** What the user has chosen and not sent yet: question id to option id. */
const choicesOf = ({ id }: Message) => begun(id, () => new Map<string, string>());

/** A quiz in its bubble: a sheet to answer on, then the results. */
export function carteQuiz(view: ChatView, msg: Message): HTMLElement {
  // Checked again at each drawing, since a message may hold a quiz that cannot be read. Such a
  // card offers no buttons.
  const quiz = quizValide(msg.quiz);
  if (!quiz) {
    return card('quiz is-invalid', t('quiz.title'), cardHead('book', t('quiz.title')), el('small', { text: t('quiz.error') }));
  }
  const { app, chatId } = view;
  const answers = reponsesAuQuiz(app.messagesOf(chatId!), msg.id, quiz);
  const statistics = statistiquesQuiz(quiz, answers);
  const mine = answers.get(app.me?.id ?? '');
  // Exists only once the user's own answer is among the messages, and decides between the two
  // faces of the card: without it a sheet to fill in, with it the score and the right answers.
  const mark = mine && noterQuiz(quiz, mine);
  // Null exactly when there is a mark, which is why `choices!` is used below only where `mark` is
  // missing.
  const choices = mark ? null : choicesOf(msg);
  // An answer that was sent goes before a choice that is still pending.
  const chosen = (questionId: string) => mine?.[questionId] ?? choices?.value.get(questionId);
  const { length: total } = quiz.questions;

  // `result` and `words` are worked out in both states but shown only with a mark; otherwise the
  // sheet would give the right answer away. A right option reads "correct" whether or not it was
  // chosen, a wrong one gets a chip only when it was.
  const option = ({ id: questionId, bonne }: QuizQuestion, { id, texte }: QuizQuestion['options'][number]) => {
    const isChosen = chosen(questionId) === id;
    const isRight = id === bonne;
    const result = isChosen && (isRight ? ' is-right' : ' is-wrong');
    const words = isRight ? t('quiz.correct') : isChosen && t('quiz.yourChoice');
    return cardChoice({
      key: id,
      className: `quiz__option${(mark && result) || ''}`,
      text: texte,
      badge: !!mark && !!words && el('span', { className: 'chip', text: words }),
      isChosen,
      isSeveral: false,
      isDisabled: !!mark || choices!.busy,
      choose: () => choose(view, msg, questionId, id),
    });
  };
  const question = (one: QuizQuestion, at: number) => {
    const number = `${t('quiz.question', { n: at + 1 })} — `;
    return el(
      'div',
      { className: 'quiz__question', role: 'group', 'aria-label': number + one.intitule, dataset: { key: one.id } },
      el('strong', {}, number, el('bdi', { text: one.intitule })),
      el(
        'div',
        { className: 'card-choices' },
        one.options.map(answer => option(one, answer)),
      ),
    );
  };
  return card(
    `quiz${mark ? ' is-answered' : ''}`,
    t('quiz.title'),
    cardHead('book', quiz.titre),
    el('small', { text: t('quiz.membersAnswered', { n: statistics.total }) }),
    quiz.description && el('p', { dir: 'auto', text: quiz.description }),
    mark && [
      el('small', { text: t('quiz.progress', { n: mark.details.length, total }) }),
      el('strong', { className: 'quiz__score', text: t('quiz.answeredScore', { score: mark.score, total }) }),
    ],
    quiz.questions.map(question),
    mark
      ? el('small', { text: t('quiz.stats', { p: reussiteGroupe(statistics) }) })
      : el('button', {
          type: 'button',
          className: 'btn btn--primary card__action',
          dataset: { key: 'send' },
          disabled: choices!.busy || choices!.value.size < total,
          text: t('quiz.answerAction'),
          on: { click: () => send(view, msg) },
        }),
  );
}

/**
 * Keeps one option for each question: choosing `q1o2` after `q1o1` replaces it. The choice goes
 * into the record that `choicesOf` shares with the card and `send`, so it outlasts the redrawing.
 */
function choose(view: ChatView, msg: Message, questionId: string, optionId: string): void {
  const { value, busy } = choicesOf(msg);
  // What is on its way must stay what the card shows.
  if (busy) return;
  value.set(questionId, optionId);
  view._renderMessages(); // a press is shown at once
}

/**
 * Sends the choices as one answer. They are locked while it is on its way, given up when it has
 * gone, and unlocked unchanged when it fails, so that the user can press again.
 */
async function send(view: ChatView, msg: Message): Promise<void> {
  const choices = choicesOf(msg);
  if (choices.busy) return;
  // Gives null when the choices do not fit the quiz; this is settled before anything is locked.
  const reponses = reponsesQuizValide(msg.quiz, Object.fromEntries(choices.value));
  if (!reponses) {
    toast(t('quiz.invalid'), 'error');
    return;
  }
  // Has to be set before the first `await`: a second press in the meantime then returns at the
  // check above.
  choices.busy = true;
  view.updateMessage(msg);
  try {
    await view.app.repondreQuiz(msg.chatId, msg.id, reponses);
    // Reached only after a successful sending; earlier, a failure would cost the user the choices.
    ended(msg.id);
  } catch (error) {
    // Only an error without a `code` is logged; the toast comes in either case.
    if (!(error as StoreError).code) console.warn('[kelva] réponses non envoyées', error);
    choices.busy = false;
    toast(t('quiz.sendFailed'), 'error');
  }
  // Runs after success and failure alike, and draws either the results or the sheet with its
  // button enabled again.
  view.updateMessage(msg);
}
