/** The revision cards of this device: their window with its review session, and a card made from a message. */
import type { Message } from '../../core/store/types.ts';
import {
  ajouterFiche,
  compareFiches,
  FICHE_QUESTION_MAX,
  FICHE_REPONSE_MAX,
  FICHES_MAX,
  type Fiche,
  ficheSupprimee,
  fichesDues,
  libelleIntervalle,
  lireFiches,
  NOTES,
  type Note,
  noterFiche,
  nouvelleFiche,
  planifierFiche,
  statistiquesFiches,
  supprimerFiche,
} from '../../core/study/fiches.ts';
import { beginningOf, trimmed } from '../../core/transport/reading.ts';
import { t } from '../../i18n/index.ts';
import { arrange, el, field, followFocus, icon, type ModalHandle, openModal, removeButton, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { ouvrirPartagePaquet } from './paquets.ts';

const DAY = new Intl.DateTimeFormat('fr-FR', { day: '2-digit', month: '2-digit', year: 'numeric' });

interface Session {
  /** The cards that were due at the start: none joins them. */
  dues: Fiche[];
  /**
   * Position in `dues` of the card on stage. The session ends when it equals the length of `dues`.
   */
  index: number;
  /**
   * Starts as the length of `dues` and drops by one for a card found deleted, so at the end it is
   * the number of cards graded.
   */
  total: number;
  finie: boolean;
}

const localOnly = () => el('p', { className: 'soft', text: t('fiches.localOnly') });

/** A question and its answer. What cannot be kept stays in its fields. */
function construireFormulaire(onSaved: (fiche: Fiche) => void, reponse = '') {
  const area = (label: string, rows: number, maxLength: number, value = '') =>
    el('textarea', { rows, maxLength, value, placeholder: t(label), dir: 'auto' });
  const question = area('fiches.question', 2, FICHE_QUESTION_MAX);
  const answer = area('fiches.answer', 4, FICHE_REPONSE_MAX, reponse);

  /** What was typed; null when it makes no card, and why. */
  function lireSaisie(): { question: string; reponse: string } | null {
    // Trimming comes first, so a field of blanks counts as empty. The question is checked before
    // the answer, and only the first fault is told and focused.
    const typed = { question: question.value.trim(), reponse: answer.value.trim() };
    const refuse = (words: string, where: HTMLTextAreaElement) => {
      toast(t(words), 'error');
      where.focus();
      return null;
    };
    // The length is checked again because `maxLength` limits what a user types, not a value set by
    // code.
    if (!typed.question || typed.question.length > FICHE_QUESTION_MAX) return refuse('fiches.questionRequired', question);
    if (!typed.reponse || typed.reponse.length > FICHE_REPONSE_MAX) return refuse('fiches.answerRequired', answer);
    // `nouvelleFiche` serves as a last test here and the card it makes is dropped: the click
    // handler passes the typed words to `ajouterFiche`.
    return nouvelleFiche(typed) ? typed : refuse('fiches.questionRequired', question);
  }

  const save = el('button', {
    type: 'button',
    className: 'btn btn--primary',
    text: t('modal.save'),
    on: {
      async click() {
        // A second press while the first save is under way would add the same card twice.
        if (save.ariaBusy) return;
        const typed = lireSaisie();
        if (!typed) return;
        save.ariaBusy = 'true';
        const fiche = await ajouterFiche(typed);
        save.ariaBusy = null;
        // The fields are cleared only further down, after a success, so a failed save can be tried
        // again with the same words.
        if (!fiche) return toast(t('selection.saveFailed'), 'error');
        toast(t('fiches.saved'), 'success');
        question.value = answer.value = '';
        onSaved(fiche);
      },
    },
  });
  const element = el(
    'div',
    { className: 'fiche-form' },
    field(t('fiches.question'), question),
    field(t('fiches.answer'), answer),
    save,
  );
  return { element, question };
}

/** The cards, what is due of them, and a review of that. */
export function ouvrirFiches(ui: Ui): ModalHandle {
  let cards: Fiche[] = [];
  // Until the store has been read, an empty `cards` does not mean that there are none. The buttons
  // stay disabled, and neither the list nor the empty notice shows.
  let isRead = false;
  let session: Session | null = null;
  // Keyed by the card object and not its id, so another object for the same card gets a new row,
  // and a row can be collected along with its card.
  const rows = new WeakMap<Fiche, { element: HTMLElement; isDue: boolean }>();

  // Buttons start disabled, and `drawHead` decides when each can be used.
  const button = (label: string, click: () => void, className = '') =>
    el('button', { type: 'button', className: `btn btn--small ${className}`, text: t(label), disabled: true, on: { click } });
  const review = button('fiches.review', start, 'btn--primary');
  // `form` is declared further down, which works because this runs only on a click.
  const create = button('fiches.new', () => showForm(!!form.element.hidden));
  const share = button('paquets.share', () => ouvrirPartagePaquet(ui));
  const stats = el('strong', { role: 'status' });
  const list = el('div', { className: 'fiche-list', hidden: true });
  const empty = el('div', { className: 'kept__empty', hidden: true }, icon('book'), el('p', { text: t('fiches.empty') }));
  // Hiding the form also hides the save button that was pressed, so the focus is handed to the
  // button that opens the form.
  const form = construireFormulaire(fiche => {
    keep(fiche);
    showForm(false);
    draw();
    create.focus();
  });
  form.element.hidden = true;
  const stage = el('section', { className: 'fiche-session', hidden: true });

  const handle = openModal({
    title: t('fiches.title'),
    wide: true,
    body: el(
      'div',
      { className: 'fiches' },
      el('div', { className: 'fiches__head' }, stats, el('div', { className: 'fiches__actions' }, review, create, share)),
      localOnly(),
      form.element,
      list,
      empty,
      stage,
    ),
  });
  void lireFiches().then(read => {
    cards = read;
    isRead = true;
    draw();
  });
  return handle;

  /** Keeps a card, in place of its former state, where it belongs. */
  function keep(fiche: Fiche): void {
    // Builds a new array: the former state is dropped by id and the list sorted again, since a
    // grade can change when the card is due.
    cards = [...cards.filter(({ id }) => id !== fiche.id), fiche].sort(compareFiches);
  }

  // Changes only what the window holds. Callers first make sure that the card is gone from the
  // store.
  function forget(fiche: Fiche): void {
    cards = cards.filter(({ id }) => id !== fiche.id);
    toast(t('fiches.deleted'));
  }

  function showForm(isShown: boolean): void {
    form.element.hidden = !isShown;
    create.ariaExpanded = String(isShown);
    if (isShown) form.question.focus();
  }

  // Can run during a review, when a deletion begun before it ends late, so the list and the empty
  // notice are shown only without a session. If the focus cannot stay in the list, it goes to the
  // button for a new card.
  function draw(): void {
    drawHead();
    const keepFocus = followFocus(list);
    arrange(list, cards.map(rowOf));
    list.hidden = !!session || cards.length === 0;
    empty.hidden = !!session || cards.length > 0;
    if (!keepFocus()) create.focus();
  }

  function drawHead(): void {
    const { total, dues } = statistiquesFiches(cards);
    stats.textContent = t('fiches.stats', { n: total, dues });
    // `session` is never set back to null, so these buttons stay disabled once a review has begun,
    // even after its last card. With three cards and none due outside a review, only the review
    // button is disabled.
    const isBusy = !isRead || !!session;
    review.disabled = isBusy || dues === 0;
    create.disabled = isBusy || total >= FICHES_MAX;
    share.disabled = isBusy || total === 0;
  }

  function start(): void {
    // Worked out at the click and not taken from the last draw, so cards that have come due since
    // then are included.
    const dues = fichesDues(cards);
    if (!dues.length) {
      toast(t('fiches.none'));
      return;
    }
    session = { dues, index: 0, total: dues.length, finie: false };
    showForm(false);
    list.hidden = empty.hidden = true;
    stage.hidden = false;
    drawHead();
    showCard(session);
  }

  function showCard(running: Session): void {
    // Undefined once the index has passed the last card, also when the last ones were deleted
    // elsewhere. That is how a session ends.
    const fiche = running.dues[running.index];
    if (!fiche) {
      finish(running);
      return;
    }
    const answer = el('p', { className: 'fiche-session__answer', dir: 'auto', tabIndex: 0, hidden: true, text: fiche.reponse });
    const gradeButton = (note: Note): HTMLElement => {
      const now = Date.now();
      // A trial run that stores nothing, made only to show on each button when the card would
      // return. For a new card the four titles are 10 min, 1 day, 1 day and 2 days.
      const planned = planifierFiche(fiche, note, now);
      return el('button', {
        type: 'button',
        className: 'state-button',
        dataset: { note },
        title: planned ? libelleIntervalle(Math.max(0, planned.dueAt - now)) : undefined,
        text: t(`fiches.note.${note}`),
        on: { click: () => grade(running, fiche, note, grades) },
      });
    };
    // The buttons' handlers refer to `grades` itself. They read it on a click, when it has long
    // been assigned.
    const grades: HTMLElement = el('div', { className: 'state-buttons', hidden: true }, NOTES.map(gradeButton));
    const show = el('button', {
      type: 'button',
      className: 'btn btn--primary',
      text: t('fiches.showAnswer'),
      on: {
        click() {
          show.hidden = true;
          answer.hidden = grades.hidden = false;
          answer.focus(); // read out, and the grades are the next stop
        },
      },
    });
    stage.replaceChildren(
      el('small', { text: t('fiches.progress', { n: running.index + 1, total: running.total }) }),
      el('p', { className: 'fiche-session__question', id: 'fiche-question', dir: 'auto', text: fiche.question }),
      show,
      answer,
      grades,
    );
    // The focus goes straight to the button, so the question is attached as its description for a
    // screen reader to read out with it.
    show.setAttribute('aria-describedby', 'fiche-question');
    show.focus();
  }

  async function grade(running: Session, fiche: Fiche, note: Note, grades: HTMLElement): Promise<void> {
    // The mark sits on the group and not on one button, so a second grade is ignored whichever
    // button it comes from.
    if (grades.ariaBusy) return;
    grades.ariaBusy = 'true';
    const graded = await noterFiche(fiche.id, note);
    // Asked only when grading has failed, to tell a card deleted elsewhere from a write that did
    // not succeed. The two are handled differently below.
    const isGone = !graded && (await ficheSupprimee(fiche.id));
    grades.ariaBusy = null;
    if (graded) {
      keep(graded);
      // Moves on whatever the grade was: a card graded as not known is not asked again in this
      // session.
      running.index += 1;
    } else if (isGone) {
      forget(fiche);
      // Removing the card brings the next one to the same index, so the index must not advance.
      // From card 1 of 2, the display goes to card 1 of 1.
      running.dues.splice(running.index, 1);
      running.total -= 1;
    } else {
      // Neither index nor total has changed and the stage is not redrawn, so the same card can be
      // graded again with its answer still in view.
      return toast(t('selection.saveFailed'), 'error');
    }
    drawHead();
    showCard(running);
  }

  function finish(running: Session): void {
    running.finie = true;
    const close = el('button', {
      type: 'button',
      className: 'btn btn--primary',
      text: t('modal.close'),
      on: { click: () => handle.close() },
    });
    const words = t('fiches.sessionDone', { n: running.total });
    stage.replaceChildren(icon('check'), el('p', { role: 'status', text: words }), close);
    close.focus();
  }

  /** A card of the list; the same element for as long as it says the same. */
  function rowOf(fiche: Fiche): HTMLElement {
    const isDue = fiche.dueAt <= Date.now();
    const known = rows.get(fiche);
    // A row is reused only while its due state is the same. When the card comes due, the next draw
    // builds a new row with other words.
    if (known?.isDue === isDue) return known.element;
    const remove = async () => {
      // A card that someone else has already deleted is dropped from the list as well. The row
      // stays only when the card is still in the store.
      if (!(await supprimerFiche(fiche.id)) && !(await ficheSupprimee(fiche.id))) return;
      forget(fiche);
      draw();
    };
    const due = new Date(fiche.dueAt);
    // An unreadable date is not due by the comparison above, and `DAY.format` would throw a
    // RangeError on it, so it is shown as due now.
    const when = isDue || Number.isNaN(due.getTime()) ? t('fiches.dueNow') : t('fiches.nextDue', { date: DAY.format(due) });
    const element = el(
      'article',
      { className: 'fiche', dataset: { key: fiche.id } },
      el('strong', { dir: 'auto', text: fiche.question }),
      removeButton(t('fiches.delete'), 'close', remove),
      el('p', { dir: 'auto', text: fiche.reponse }),
      el('small', { text: when }),
    );
    rows.set(fiche, { element, isDue });
    return element;
  }
}

/** Makes a card whose answer is what a message says. The message stays as it is, and nothing is sent. */
export function creerFicheDepuisMessage(_ui: Ui, { text }: Message): ModalHandle {
  // Blanks are trimmed before the cut, so they take none of the room. `handle` is assigned just
  // below, before a save can call this.
  const form = construireFormulaire(() => handle.close(), beginningOf(trimmed(text), FICHE_REPONSE_MAX));
  const handle = openModal({
    title: t('fiches.fromMessage'),
    body: el('div', { className: 'fiches' }, localOnly(), form.element),
  });
  // The answer is already filled in, so the question is what remains to be typed.
  form.question.focus();
  return handle;
}
