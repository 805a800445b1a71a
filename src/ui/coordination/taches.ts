/** Shared tasks: the form that makes one, its card, and the board of a conversation's tasks. */
import {
  creerTache,
  TACHE_DETAILS_MAX,
  TACHE_ETATS,
  TACHE_PRIORITES,
  TACHE_TITRE_MAX,
  tacheValide,
} from '../../core/coordination/taches.ts';
import { compterParEtat, etatCourant, type TaskEntry, tachesDuFil } from '../../core/coordination/task-list.ts';
import type { EtatTache, Tache } from '../../core/coordination/types.ts';
import { agendaMessages } from '../../core/store/conversation/agenda.ts';
import { nomDe } from '../../core/store/people/contacts.ts';
import type { App } from '../../core/store/store.ts';
import type { Message, StoreError } from '../../core/store/types.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import {
  begun,
  card,
  cardHead,
  el,
  ended,
  field,
  frenchDate,
  icon,
  type ModalHandle,
  momentFields,
  openForm,
  openModal,
  redraw,
  toast,
} from '../kit/dom.ts';

/** The `Ui`, or what stands for it on a card. */
interface Around {
  app: App;
  chat?: Pick<ChatView, 'chatId' | 'scrollToBottom'> | null;
}

/**
 * The cycle of the card's button. It ends where it began, so a finished task can be reopened:
 * 'en-cours' gives 'termine', and 'termine' gives 'a-faire'.
 */
const NEXT: Record<EtatTache, EtatTache> = { 'a-faire': 'en-cours', 'en-cours': 'termine', termine: 'a-faire' };

const dueDate = frenchDate({ day: 'numeric', month: 'short', year: 'numeric' });

/** More than any name has; but an assignee whom nobody here knows is shown by an id of any length. */
const NAME_MAX = 120;

/**
 * A name made of blanks counts as none and gives way to the id. The cut comes last, so it holds
 * for both.
 */
const nomMembre = (app: App, id: UserId) => (nomDe(app, id).trim() || id).slice(0, NAME_MAX);

/** The end of a day as a date field writes it; without one, of today. 0 for a day that does not exist. */
export function instantEcheance(text: string): number {
  // Days are local ones here, so the same text gives another instant in another time zone.
  const now = new Date();
  const given = text.trim();
  if (!given) return new Date(now.getFullYear(), now.getMonth(), now.getDate(), 23, 59, 59, 999).getTime();
  const fields = /^(\d{4})-(\d\d)-(\d\d)$/.exec(given);
  if (!fields) return 0;
  const [year, month, day] = fields.slice(1).map(Number) as [number, number, number];
  // Date rolls over what does not exist: 2027-02-30 becomes 2 March and 2027-13-01 becomes 1
  // January 2028. Comparing the parts with what was asked exposes this. A year below 100 fails
  // too, since Date takes 50 for 1950.
  const end = new Date(year, month - 1, day, 23, 59, 59, 999);
  return end.getFullYear() === year && end.getMonth() === month - 1 && end.getDate() === day ? end.getTime() : 0;
}

/** Lets the user give a conversation something to do. */
export function ouvrirTacheModal(
  { app, chat }: Around,
  chatId: ChatId,
  { reunionId, onEnvoyee }: { reunionId?: string; onEnvoyee?: (tache: Tache) => void } = {},
): ModalHandle {
  const title = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: TACHE_TITRE_MAX,
    placeholder: t('taches.titrePlaceholder'),
  });
  const details = el('textarea', {
    rows: 3,
    dir: 'auto',
    maxLength: TACHE_DETAILS_MAX,
    placeholder: t('taches.detailsPlaceholder'),
    'aria-label': t('taches.detailsLabel'),
  });
  const option = (value: string, text: string) => el('option', { value, text });
  // A member listed twice gets one option. For a conversation that the app doesn't know, the set
  // is empty and just the choice of nobody remains.
  const members = [...new Set(app.chats.get(chatId)?.members)];
  const assignee = el(
    'select',
    {},
    option('', t('taches.personne')),
    members.map(id => option(id, nomMembre(app, id))),
  );
  // No time of day is asked for; instantEcheance takes the end of the chosen day.
  const { date } = momentFields(Date.now(), [t('taches.echeance'), '']);
  const priority = el(
    'select',
    {},
    TACHE_PRIORITES.map(one => option(one, t(`taches.priorite.${one}`))),
  );
  // Has to follow the creation of the options, as a select can't take a value it has no option
  // for. Without it the first priority would be chosen.
  priority.value = 'normale';
  return openForm({
    title: t('taches.new'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('taches.titre'), title),
      field(t('taches.details'), details),
      field(t('taches.assigne'), assignee),
      field(t('taches.echeance'), date),
      field(t('taches.priorite'), priority),
      el('p', { className: 'note', text: t('taches.honestLimit') }),
    ),
    submit: t('taches.publish'),
    // Reads the fields at the moment of sending. The empty option of the assignee becomes null,
    // and a half typed date becomes 0, which creerTache turns down, so the form reports an invalid
    // task and stays open.
    build: () =>
      creerTache({
        titre: title.value,
        details: details.value,
        assigneA: assignee.value || null,
        // What is half typed reads as the empty text, which means today
        echeance: date.validity.badInput ? 0 : instantEcheance(date.value),
        priorite: priority.value,
        reunionId: reunionId || null,
      }),
    send: tache => {
      // A day that has gone by is allowed: the person is warned and the task goes out all the
      // same. Today gives no warning, since its end is still to come.
      if (tache.echeance < Date.now()) toast(t('taches.enRetard'), 'warning');
      return app.envoyerTache(chatId, tache);
    },
    onSent: tache => {
      // The view may show another conversation than the one the task went to, and that one must
      // not jump.
      if (chat?.chatId === chatId) chat.scrollToBottom();
      onEnvoyee?.(tache);
    },
    texts: { invalid: t('taches.invalid'), sent: t('taches.published'), failed: t('taches.sendFailed') },
  });
}

/** When a task becomes overdue. */
export const tacheChange = ({ tache }: Message): number | null => (tache ? tache.echeance + 1 : null);

/** Who has a task to do, until when, and how much it matters. */
function facts(app: App, { assigneA, echeance, priorite }: Tache, enRetard: boolean): HTMLElement {
  // The date stays in the tooltip even when the visible text merely says that the task is late.
  const date = dueDate(echeance);
  return el(
    'div',
    { className: 'task-facts' },
    assigneA && el('span', { dir: 'auto', text: t('taches.assigneA', { nom: nomMembre(app, assigneA) }) }),
    el('span', {
      className: enRetard ? 'chip is-danger' : null,
      title: date,
      text: enRetard ? t('taches.enRetard') : t('taches.echeanceLabel', { date }),
    }),
    el('span', { className: priorite === 'haute' ? 'chip is-danger' : 'chip', text: t(`taches.priorite.${priorite}`) }),
  );
}

/** A task in its bubble. One press moves it on. */
export function carteTache(view: ChatView, msg: Message): HTMLElement {
  const { app } = view;
  // The task comes out of a message, so it is checked again before drawing. One that fails gets a
  // card with a notice and no buttons.
  const tache = tacheValide(msg.tache);
  if (!tache) return card('tache is-invalid', t('taches.invalid'), el('p', { text: t('taches.invalid') }));
  const { titre, details, reunionId, priorite } = tache;
  // The message keeps the state the task was created with. Later changes are messages of their
  // own, so the current state has to be worked out from the conversation.
  const etat = etatCourant(msg, app.messagesOf(msg.chatId));
  // A finished task is not late, whatever its date. The comparison is strict, which is why
  // tacheChange names the millisecond after the due one.
  const enRetard = tache.echeance < Date.now() && etat !== 'termine';
  const label = t(`taches.etat.${etat}`);
  const element = card(
    `tache${enRetard ? ' is-late' : ''}`,
    titre,
    cardHead('checks', titre),
    details && el('p', { dir: 'auto', title: details, text: details }),
    facts(app, tache, enRetard),
    reunionId && el('small', { text: t('taches.actionDeReunion') }),
    el(
      'div',
      { className: 'card-foot' },
      el('button', {
        type: 'button',
        className: 'state-button',
        dataset: { key: 'state', etat },
        title: label,
        'aria-label': label,
        'aria-disabled': begun(msg.id, () => null).busy && 'true', // one that is disabled would lose the focus
        text: label,
        on: { click: () => moveOn(view, msg) },
      }),
      el('button', {
        type: 'button',
        className: 'btn btn--small',
        dataset: { key: 'all' },
        text: t('taches.voirTout'),
        on: { click: () => ouvrirTaches({ app, chat: view }, msg.chatId) },
      }),
    ),
  );
  Object.assign(element.dataset, { etat, priorite });
  return element;
}

/** The state is read when the button is pressed: somebody else may have moved the task since it was drawn. */
async function moveOn(view: ChatView, msg: Message): Promise<void> {
  // The mark is looked up by message id and not kept on the element, so it outlives redraws, and a
  // change begun on the board holds back the card as well.
  const change = begun(msg.id, () => null);
  if (change.busy) return;
  change.busy = true;
  // Draws the button as busy before the wait begins. The mark must be set by then, because
  // carteTache reads it.
  view.updateMessage(msg);
  const { app } = view;
  // If the card still says 'a-faire' but somebody has set 'en-cours', this asks for 'termine'.
  await changeState(app, msg, NEXT[etatCourant(msg, app.messagesOf(msg.chatId))]);
  // Reached after a failure too, since changeState handles the errors of the sending itself. The
  // mark has to go before the redraw, or the button would be drawn busy and stay so.
  ended(msg.id);
  view.updateMessage(msg);
}

/**
 * Shared by card and board. It doesn't pass the error on but shows a toast, so callers go on to
 * clear their mark and draw the state that still holds.
 */
async function changeState(app: App, { chatId, id }: Message, etat: EtatTache): Promise<void> {
  try {
    await app.changerEtatTache(chatId, id, etat);
  } catch (error) {
    // An error with a code is a refusal the store knows about; one without is unexpected and goes
    // to the console as well.
    if (!(error as StoreError).code) console.warn('[kelva] tâche inchangée', error);
    toast(t('taches.changeFailed'), 'error');
  }
}

/** The board of a conversation's tasks, in a column for each state. */
export function ouvrirTaches(around: Around, chatId: ChatId): ModalHandle {
  const { app } = around;
  const board = el('div', { className: 'task-board' });
  let isMine = false;
  // What is loaded can be shown at once; read replaces it with the fuller list when the disk has
  // answered.
  let messages: readonly Message[] = app.messagesOf(chatId);
  const draw = () => {
    const all = tachesDuFil(messages);
    const entries = isMine ? all.filter(({ assigneId }) => assigneId === app.me?.id) : all;
    // Counted after the filter, so the number in a column's heading matches the rows below it.
    const counts = compterParEtat(entries);
    const column = (etat: EtatTache) =>
      el(
        'section',
        { className: 'task-column', dataset: { key: etat, etat } },
        el('h3', {}, t(`taches.etat.${etat}`), el('small', { text: t('taches.count', { n: counts[etat] }) })),
        !counts[etat] && el('p', { className: 'soft', text: t('taches.vide') }),
        entries.filter(entry => entry.etat === etat).map(entry => ligneTache(app, entry, read)),
      );
    redraw(board, head(), el('div', { className: 'task-columns' }, TACHE_ETATS.map(column)));
  };
  /** What only the disk still holds belongs to the board as well. */
  const read = async () => {
    // Also run after a task was created or moved, so the board follows its own changes. The list
    // is replaced before drawing, as draw works on whatever messages holds.
    try {
      messages = await agendaMessages(app, chatId);
    } catch (error) {
      console.warn('[kelva] tâches anciennes illisibles', error);
      // Taken afresh, since messages may have come in since the board was opened. Older tasks are
      // then missing, but the board remains usable.
      messages = app.messagesOf(chatId);
    }
    draw();
  };
  // One half of the switch between all tasks and one's own. The text key doubles as the key of the
  // element, and the active half is found by comparing isMine, so both are made anew in each draw.
  const filter = (value: boolean, text: string) =>
    el('button', {
      type: 'button',
      className: isMine === value ? 'is-active' : '',
      dataset: { key: text },
      'aria-pressed': String(isMine === value),
      text: t(text),
      on: {
        click: () => {
          isMine = value;
          draw();
        },
      },
    });
  const create = () => ouvrirTacheModal(around, chatId, { onEnvoyee: read });
  const head = () =>
    el(
      'div',
      { className: 'task-board__head' },
      el(
        'button',
        { type: 'button', className: 'btn btn--primary', dataset: { key: 'new' }, on: { click: create } },
        icon('plus'),
        t('taches.new'),
      ),
      el(
        'div',
        { className: 'segment', role: 'group', 'aria-label': t('taches.title') },
        filter(false, 'taches.filtre.toutes'),
        filter(true, 'taches.filtre.miennes'),
      ),
    );
  // Fills the board before the window opens, so it doesn't appear empty while the disk is being
  // read.
  draw();
  const handle = openModal({ title: t('taches.title'), wide: true, className: 'modal--tasks', body: board });
  // Not awaited: the caller gets the handle at once and the rows from the disk follow.
  read();
  return handle;
}

/** One task of the board: its current state is pressed, the others are a press away. */
function ligneTache(app: App, { message, tache, etat, enRetard }: TaskEntry, read: () => Promise<void>): HTMLElement {
  const { busy } = begun(message.id, () => null);
  // Goes straight to the state that was pressed, unlike the card, which takes the next one. The
  // mark is checked at the press because the row isn't redrawn when a change starts, so its
  // buttons may still look free.
  const change = async (to: EtatTache) => {
    const state = begun(message.id, () => null);
    if (state.busy) return;
    state.busy = true;
    await changeState(app, message, to);
    ended(message.id);
    // Comes after the mark is gone, so the new rows have their buttons enabled. On failure it puts
    // the row back under the state that still holds.
    await read();
  };
  // The key ties the row to its message, whichever column it is drawn in.
  return el(
    'article',
    { className: 'task-row', dataset: { key: message.id, etat, priorite: tache.priorite } },
    el('strong', { dir: 'auto', text: tache.titre }),
    facts(app, tache, enRetard),
    el(
      'div',
      { className: 'state-buttons', role: 'group', 'aria-label': t('taches.title') },
      TACHE_ETATS.map(one =>
        el('button', {
          type: 'button',
          className: 'state-button',
          dataset: { key: one, etat: one },
          'aria-pressed': String(one === etat),
          disabled: one === etat || busy,
          text: t(`taches.etat.${one}`),
          on: { click: () => change(one) },
        }),
      ),
    ),
  );
}
