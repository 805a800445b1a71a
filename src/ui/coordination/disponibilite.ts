/** Availability polls: the form that proposes slots, and the card on which each member names those that suit. */
import {
  calculerDisponibilites,
  choixCreneauxValide,
  DISPO_CRENEAUX_MAX,
  DISPO_CRENEAUX_MIN,
  DISPO_TITRE_MAX,
  disponibiliteValide,
  reponsesDe,
} from '../../core/coordination/disponibilite.ts';
import type { Message, StoreError } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import {
  begun,
  breakable,
  card,
  cardHead,
  el,
  ended,
  field,
  frenchDate,
  type ModalHandle,
  momentFields,
  openForm,
  rowList,
  toast,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { cardChoice } from './poll-card.ts';

/**
 * In milliseconds: the gap between the last slot and the one offered when a row is added.
 */
const TWO_HOURS = 7_200_000;

const slotDate = frenchDate({ weekday: 'short', day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' });

/** Tomorrow, so many hours after ten. */
function defaultSlot(n: number): number {
  // Built from calendar parts in local time, so the hour stays 10 + n across a clock change, and a
  // day past the end of the month rolls over: on 31 January, `defaultSlot(4)` is 1 February at
  // 14:00.
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 10 + n).getTime();
}

/** Lets the user propose dates to a conversation. */
export function ouvrirDisponibiliteModal(ui: Ui, chatId: ChatId): ModalHandle {
  // The form keeps its state in the rows themselves: `draw` stores a reader for each row, and
  // `build` calls those readers for the rows that are present when it runs.
  const { app } = ui;
  const title = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: DISPO_TITRE_MAX,
    placeholder: t('dispo.titrePlaceholder'),
  });
  /** What the fields of each row say. */
  const reads = new Map<Element, () => number>();
  // A queue that the first two rows drain: tomorrow at 10:00 and at 14:00. Once it is empty,
  // `draw` works out a time from the row before.
  const first = [defaultSlot(0), defaultSlot(4)];
  // `first.length` is read while this object is being made, before `draw` takes anything from the
  // queue, so it is 2. The list may shrink to nothing; the lower bound on slots is enforced in
  // `build`.
  const slots = rowList({
    start: first.length,
    min: 0,
    max: DISPO_CRENEAUX_MAX,
    add: () => t('dispo.addCreneau'),
    draw: (rows, remove) => {
      // With no row yet, `rows.at(-1)` is undefined, the map finds nothing and `last` is undefined
      // as well.
      const last = reads.get(rows.at(-1)!)?.();
      // The third row, after an untouched 14:00, is offered 16:00. If the last row gives no usable
      // time, the count of rows decides: with two rows, `defaultSlot(2)` is tomorrow at 12:00.
      const instant = first.shift() ?? (last ? last + TWO_HOURS : defaultSlot(rows.length));
      const { date, time, read } = momentFields(instant, [t('dispo.date'), t('dispo.heure')]);
      const row = el(
        'div',
        { className: 'slot-row', role: 'group' },
        el('span', { className: 'field__label' }),
        date,
        time,
        remove,
      );
      // Keyed by the element, so the entry of a removed row does no harm: `build` walks the list's
      // present children and does not look at the map's other keys.
      reads.set(row, read);
      return row;
    },
    // The name depends on the position, so it is set here and not in `draw`, which leaves the
    // label empty. The two lookups need the label and the remove button that `draw` put in the
    // row.
    number: (row, n) => {
      const name = t('dispo.creneau', { n });
      row.ariaLabel = name;
      row.querySelector('.field__label')!.textContent = name;
      const remove = row.querySelector<HTMLButtonElement>('.row-list__remove')!;
      remove.ariaLabel = name;
      remove.title = name;
    },
  });
  const build = () => {
    // Taken once, so that the slots are compared with the same instant, the one at which the form
    // is read.
    const now = Date.now();
    // Children of the list that have no reader give undefined and are filtered out, as is a row
    // whose reader gives undefined.
    const times = Array.from(slots.children, row => reads.get(row)?.()).filter(quand => quand !== undefined);
    // One slot in the past refuses the whole form instead of being dropped silently. Null is the
    // sign for invalid input, the same that `disponibiliteValide` can give for the rest.
    if (times.length < DISPO_CRENEAUX_MIN || times.some(quand => quand < now)) return null;
    return disponibiliteValide({ titre: title.value, creneaux: times.map(quand => ({ quand })) });
  };
  return openForm({
    title: t('dispo.formTitle'),
    body: el('div', { className: 'dialog-form' }, field(t('dispo.titre'), title), el('div', { className: 'field' }, slots)),
    submit: t('dispo.createAction'),
    build,
    send: dispo => app.sendDisponibilite(chatId, dispo),
    // The user may have moved to another conversation while the poll was being sent; that one must
    // not be scrolled.
    onSent: () => {
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: { invalid: t('dispo.invalid'), failed: t('dispo.sendFailed') },
  });
}

/** An availability poll in its bubble. */
export function carteDisponibilite(view: ChatView, msg: Message): HTMLElement {
  const { app, chatId } = view;
  // The poll is checked again on display. One that does not pass becomes a plain card with an
  // error, titled by the message's text if there is any, and takes no answers.
  const dispo = disponibiliteValide(msg.disponibilite);
  if (!dispo) {
    const title = msg.text?.trim() || t('dispo.title');
    return card('dispo is-invalid', title, breakable(cardHead('clock', title)), el('small', { text: t('dispo.error') }));
  }
  // The checked poll replaces the raw one in the message, so answers are matched against the same
  // slots that are drawn below.
  const answers = reponsesDe(app.messagesOf(chatId!), { ...msg, disponibilite: dispo });
  const { total, max, meilleurs, reponses } = calculerDisponibilites(dispo, answers);
  // An answer of one's own, once found, settles the card: `ticks` is null, the choices are
  // disabled and the save button is gone.
  const answer = answers.get(app.me?.id ?? '');
  // The ticks not yet sent live outside the card, under the message's id, because the card is
  // built anew at each drawing. `toggle` and `save` ask for them with the same id and so share the
  // set and its `busy` flag.
  const ticks = answer ? null : begun(msg.id, () => new Set<string>());
  const isChosen = (id: string) => (answer ? answer.includes(id) : ticks!.value.has(id));
  return card(
    'dispo',
    `${t('dispo.title')} : ${dispo.titre}`,
    cardHead('clock', dispo.titre),
    el('small', { text: t('dispo.responses', { n: reponses }) }),
    el(
      'div',
      { className: 'card-choices' },
      total.map(({ id, quand, libelle, compte }) =>
        cardChoice({
          key: id,
          className: `dispo__creneau${meilleurs.includes(id) ? ' is-best' : ''}`,
          text: libelle || slotDate(quand),
          badge: meilleurs.includes(id) && el('span', { className: 'chip', text: t('dispo.best') }),
          count: t('dispo.you', { n: compte }),
          share: max ? compte / max : 0,
          isChosen: isChosen(id),
          isSeveral: true,
          isDisabled: !!answer || ticks!.busy,
          choose: () => toggle(view, msg, id),
        }),
      ),
    ),
    !reponses && el('small', { text: t('dispo.none') }),
    ticks && [
      el('small', { text: t(ticks.busy ? 'dispo.loading' : 'dispo.chooseHint'), role: 'status' }),
      el('button', {
        type: 'button',
        className: 'btn btn--primary card__action',
        dataset: { key: 'save' },
        disabled: ticks.busy,
        text: t('dispo.save'),
        on: { click: () => save(view, msg) },
      }),
    ],
  );
}

/**
 * Changes the shared set, then redraws; the card reads its ticks back from that set.
 */
function toggle(view: ChatView, msg: Message, id: string): void {
  const { value, busy } = begun(msg.id, () => new Set<string>());
  if (busy) return;
  // `delete` answers whether the id was there: a ticked slot is taken out, and one that was not
  // ticked is added.
  if (!value.delete(id)) value.add(id);
  view._renderMessages(); // a press is shown at once
}

/**
 * Sends the ticks once. `busy` closes the card to a second press and to changes of the ticks until
 * the sending has ended.
 */
async function save(view: ChatView, msg: Message): Promise<void> {
  const ticks = begun(msg.id, () => new Set<string>());
  if (ticks.busy) return;
  // The set is copied into an array and checked before `busy` is raised, so a refused choice
  // leaves the card open for changes.
  const choix = choixCreneauxValide(msg.disponibilite, [...ticks.value]);
  if (!choix) {
    toast(t('dispo.sendFailed'), 'error');
    return;
  }
  // Raised before the redraw, which is what shows the card as loading with its buttons disabled.
  ticks.busy = true;
  view.updateMessage(msg);
  try {
    await view.app.repondreDisponibilite(msg.chatId, msg.id, choix);
    // Dropped after success alone. On failure the ticks stay, so the user can press save again
    // without choosing anew.
    ended(msg.id);
    toast(t('dispo.saved'), 'success');
  } catch (error) {
    // An error with a code is one that the store names itself; the others are logged, as the toast
    // does not tell them apart.
    if (!(error as StoreError).code) console.warn('[kelva] disponibilités non enregistrées', error);
    ticks.busy = false;
    toast(t('dispo.sendFailed'), 'error');
  }
  // Comes after both outcomes, once the ticks are dropped or `busy` is lowered, because the card
  // is drawn from that state.
  view.updateMessage(msg);
}
