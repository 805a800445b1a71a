/** Meetings: the form that calls one, and the card on which members declare their attendance and write down what was decided. */

import { bilanPresence, decisionsDe, presencesDe } from '../../core/coordination/meeting-records.ts';
import { decisionValide, PRESENCES, type Presence, REUNION_TITRE_MAX, reunionValide } from '../../core/coordination/reunions.ts';
import type { Reunion } from '../../core/coordination/types.ts';
import { nomDe } from '../../core/store/people/contacts.ts';
import type { Message, StoreError } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import {
  begun,
  type Child,
  card,
  cardHead,
  el,
  ended,
  field,
  fieldGroup,
  frenchDate,
  type ModalHandle,
  momentFields,
  openForm,
  promptDialog,
  toast,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openLoaded } from '../shell/waiting.ts';
import { ouvrirTacheModal } from './taches.ts';

/**
 * In minutes; the form starts with 60 selected.
 */
const DURATIONS = [30, 45, 60, 90, 120];
/**
 * Translation keys for the count and the button of each state. The `Record` type makes the
 * compiler ask for an entry when a state is added to `Presence`.
 */
const WORDS: Record<Presence, { count: string; declare: string }> = {
  present: { count: 'reunions.presents', declare: 'reunions.marquerPresent' },
  retard: { count: 'reunions.retards', declare: 'reunions.marquerRetard' },
  absent: { count: 'reunions.absents', declare: 'reunions.marquerAbsent' },
};

const startDate = frenchDate({ weekday: 'short', day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' });
const decisionDate = frenchDate({ day: '2-digit', month: '2-digit' });

function tomorrowAtNine(): number {
  const now = new Date();
  // `Date` carries a day past the end of the month over, so on 31 January this gives 1 February.
  // Building it from calendar parts keeps nine o'clock local time even when the clocks change
  // overnight, which adding 24 hours would not.
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 9).getTime();
}

/** Lets the user call a conversation to a meeting. */
export function ouvrirReunionModal(ui: Ui, chatId: ChatId): ModalHandle {
  const title = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: REUNION_TITRE_MAX,
    placeholder: t('reunions.titrePlaceholder'),
  });
  // `read` gives the chosen moment when the form is built, so later changes to either field are
  // taken in.
  const { date, time, read } = momentFields(tomorrowAtNine(), [t('reunions.quand'), t('reunions.quand')]);
  const duration = el(
    'select',
    {},
    DURATIONS.map(minutes => el('option', { value: String(minutes), text: `${minutes} min`, selected: minutes === 60 })),
  );
  const agenda = el('textarea', { rows: 5, dir: 'auto', placeholder: t('reunions.ordrePlaceholder') });
  return openForm({
    title: t('reunions.new'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('reunions.titre'), title),
      fieldGroup(t('reunions.quand'), el('div', { className: 'moment-row' }, date, time)),
      field(t('reunions.duree'), duration),
      field(t('reunions.ordre'), agenda),
    ),
    submit: t('reunions.publish'),
    // Reads the fields only now and leaves all checking to `reunionValide`; what that returns is
    // what `send` receives. The agenda has one point to a line, so `Budget` and `Divers` on two
    // lines become two points. A select holds strings, hence the `Number`.
    build: () =>
      reunionValide({
        titre: title.value,
        ordreDuJour: agenda.value.split(/\r?\n/),
        quand: read(),
        dureeMin: Number(duration.value),
      }),
    send: reunion => ui.app.envoyerReunion(chatId, reunion),
    onSent: () => {
      // The user may have moved to another conversation while the meeting was being sent, and that
      // one must not scroll.
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: { invalid: t('reunions.invalid'), sent: t('reunions.published'), failed: t('reunions.sendFailed') },
  });
}

/**
 * `quand` is in milliseconds and `dureeMin` in minutes, so 90 minutes add 5,400,000. The card
 * counts as past only when this is strictly before now; `reunionChange` adds 1 so that a drawing
 * at that moment already finds it past.
 */
const endOf = ({ quand, dureeMin }: Reunion) => quand + dureeMin * 60_000;

/** When a meeting is over. */
export const reunionChange = ({ reunion }: Message): number | null => (reunion ? endOf(reunion) + 1 : null);

/** A meeting in its bubble, with all that the conversation's messages say of it. */
export function carteReunion(view: ChatView, msg: Message): HTMLElement {
  // Checked at each drawing, since the content comes from a message. One that fails shows a short
  // notice without any buttons, and the code below can rely on the fields.
  const reunion = reunionValide(msg.reunion);
  if (!reunion) return card('reunion is-invalid', t('reunions.invalid'), el('p', { text: t('reunions.invalid') }));
  const { titre, quand, dureeMin, ordreDuJour } = reunion;
  // Fetched once and passed to the three sections below, so they all speak of the same state of
  // the conversation.
  const messages = view.app.messagesOf(msg.chatId);
  return card(
    `reunion${endOf(reunion) < Date.now() ? ' is-past' : ''}`,
    titre,
    cardHead('clock', titre),
    el('small', { text: t('reunions.dateLabel', { date: startDate(quand), duree: dureeMin }) }),
    section(
      'reunions.ordreTitle',
      el(
        'ol',
        {},
        ordreDuJour.map(point => el('li', {}, el('div', { dir: 'auto', text: point }))), // its number stays in the column of the others
      ),
    ),
    attendance(view, msg, messages),
    decisions(view, msg, messages),
    actions(view, msg, messages),
    el('button', {
      type: 'button',
      className: 'btn btn--small card__action',
      dataset: { key: 'minutes' },
      text: t('reunions.compteRendu'),
      on: { click: () => openMinutes(view, msg) },
    }),
  );
}

/**
 * The title's translation key doubles as the key of the section, so a card must not use one title
 * twice. Children may be `false`, which lets callers write conditions in place.
 */
const section = (title: string, ...children: Child[]) =>
  el('section', { className: 'card-section', dataset: { key: title } }, el('h4', { text: t(title) }), ...children);

/**
 * Builds the counts and the buttons from the declarations in the messages. Nothing is remembered
 * here about who attends; only the sending in progress is looked up elsewhere.
 */
function attendance(view: ChatView, msg: Message, messages: readonly Message[]): HTMLElement {
  const { liste, presents, retards, absents } = bilanPresence(presencesDe(messages, msg.id));
  const counts: Record<Presence, number> = { present: presents, retard: retards, absent: absents };
  // Undefined while the user has declared nothing, and then no button appears pressed.
  const own = liste.find(({ auteurId }) => auteurId === view.app.me?.id)?.presence;
  // The same record that `declare` marks, found by the message id. It lies outside the card, so a
  // redraw during the sending still shows the buttons as busy.
  const { busy } = begun(msg.id, () => null);
  return section(
    'reunions.emargement',
    el('p', { text: t('reunions.nbPresents', { n: presents }) }),
    el(
      'small',
      { className: 'presence-counts' },
      PRESENCES.map(value => el('span', { text: `${t(WORDS[value].count)} · ${counts[value]}` })),
    ),
    el(
      'div',
      { className: 'state-buttons' },
      PRESENCES.map(value =>
        el('button', {
          type: 'button',
          className: 'state-button',
          dataset: { key: value },
          title: t(WORDS[value].declare),
          'aria-pressed': String(value === own),
          'aria-disabled': busy && 'true', // one that is disabled would lose the focus
          text: t(WORDS[value].declare),
          on: { click: () => declare(view, msg, value) },
        }),
      ),
    ),
    el('small', { text: t('reunions.honestLimit') }),
  );
}

/**
 * Sends one declaration at a time for a meeting. The card is drawn twice: once with the buttons
 * marked busy, and once when the sending has ended either way.
 */
async function declare(view: ChatView, msg: Message, presence: Presence): Promise<void> {
  const declaration = begun(msg.id, () => null);
  // Needed because `aria-disabled` does not stop clicks: a second press would otherwise send
  // again.
  if (declaration.busy) return;
  declaration.busy = true;
  // Must follow the line that sets `busy`, or the buttons would be drawn as if they were free.
  view.updateMessage(msg);
  try {
    await view.app.envoyerPresence(msg.chatId, msg.id, presence);
    toast(t('reunions.presenceEnregistree'), 'success');
  } catch (error) {
    refuse(error as StoreError, 'reunions.presenceFailed');
  }
  // Reached after a failure too, as the `catch` does not throw again. The record has to go before
  // the redraw, or the buttons would stay busy.
  ended(msg.id);
  view.updateMessage(msg);
}

/**
 * One text for whatever went wrong, chosen by the caller. Errors that carry a code are expected
 * and stay out of the console.
 */
function refuse(error: StoreError, text: string): void {
  if (!error.code) console.warn('[kelva] réunion', error);
  toast(t(text), 'error');
}

function decisions(view: ChatView, msg: Message, messages: readonly Message[]): HTMLElement {
  const { app } = view;
  // Each entry is keyed by its message id, and an author whose name is blank is shown by id
  // instead.
  const taken = decisionsDe(messages, msg.id);
  return section(
    'reunions.decisions',
    el('button', {
      type: 'button',
      className: 'btn btn--small',
      dataset: { key: 'decide' },
      text: t('reunions.addDecision'),
      on: { click: () => decide(view, msg) },
    }),
    !taken.length && el('small', { text: t('reunions.vide') }),
    taken.map(({ messageId, auteurId, texte, ts }) =>
      el(
        'div',
        { className: 'card-entry', dataset: { key: messageId } },
        el('small', {}, el('bdi', { text: nomDe(app, auteurId).trim() || auteurId }), ` · ${decisionDate(ts)}`),
        el('p', { dir: 'auto', text: texte }),
      ),
    ),
  );
}

/** Asks for a decision until one is taken in or the user gives up: what was typed is never lost. */
async function decide(view: ChatView, msg: Message): Promise<void> {
  // `value` carries the typed text from one round to the next: it starts empty, and after an
  // invalid entry or a failed sending the dialog opens again with it.
  for (let value: string | null = ''; ; ) {
    value = await promptDialog({
      title: t('reunions.decisionTitle'),
      label: t('reunions.decisionTitle'),
      placeholder: t('reunions.decisionPlaceholder'),
      value,
    });
    // Only null means giving up; an empty text goes on to the check and, if refused there, to
    // another round.
    if (value === null) return;
    try {
      const valid = decisionValide({ reunionId: msg.id, decision: value });
      if (valid) {
        // Sends the decision as the check returned it, not the text as typed.
        await view.app.envoyerDecisionReunion(msg.chatId, msg.id, valid.decision);
        toast(t('reunions.decisionAjoutee'), 'success');
        view.updateMessage(msg);
        return;
      }
      toast(t('reunions.decisionFailed'), 'error');
    } catch (error) {
      refuse(error as StoreError, 'reunions.decisionFailed');
    }
  }
}

function actions(view: ChatView, msg: Message, messages: readonly Message[]): HTMLElement {
  // A task belongs to the meeting whose message id it carries. Deleted ones are left out of both
  // the list and the number.
  const linked = messages.filter(({ kind, deleted, tache }) => kind === 'tache' && !deleted && tache?.reunionId === msg.id);
  return section(
    'reunions.actions',
    el('small', { text: linked.length ? `${t('reunions.actionLiee')} · ${linked.length}` : t('reunions.aucuneAction') }),
    linked.map(({ id, tache }) =>
      el(
        'div',
        { className: 'card-entry', dataset: { key: id } },
        el('small', { text: t('reunions.actionLiee') }),
        el('p', { dir: 'auto', text: tache!.titre?.trim() || '—' }),
      ),
    ),
    el('button', {
      type: 'button',
      className: 'btn btn--small',
      dataset: { key: 'act' },
      text: t('reunions.addAction'),
      on: { click: () => ouvrirTacheModal({ app: view.app, chat: view }, msg.chatId, { reunionId: msg.id }) },
    }),
  );
}

/**
 * The minutes are loaded when first asked for. A failure to load the module and a failure to open
 * it end in the same toast.
 */
async function openMinutes(view: ChatView, msg: Message): Promise<void> {
  try {
    await openLoaded(import('./cr.ts'), ({ ouvrirCompteRendu }) => ouvrirCompteRendu(view, msg.chatId, msg.id));
  } catch (error) {
    refuse(error as StoreError, 'reunions.sendFailed');
  }
}
