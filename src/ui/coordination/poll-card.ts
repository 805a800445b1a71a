/** A poll in its bubble, counted anew from the conversation's messages whenever it is drawn. */
import { type Agregat, depouiller, entryOf, pourcentage, totalsOf } from '../../core/coordination/sondage.ts';
import type { Sondage } from '../../core/coordination/types.ts';
import type { Message, StoreError } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { breakable, card, cardHead, el, gauge, icon, toast } from '../kit/dom.ts';

/** One answer that a card offers. Its listener reads all but the key when it is pressed. */
export function cardChoice(options: {
  /**
   * Ends up in `data-key`, where it must differ from the keys of the other buttons in the card.
   */
  key: string;
  className: string;
  text: string;
  /**
   * Left out only when undefined, as is `share`: a share of 0 still draws an empty gauge.
   */
  count?: string;
  /**
   * A fraction from 0 to 1, so 80% is passed as 0.8.
   */
  share?: number;
  isChosen: boolean;
  /**
   * Changes the look of the mark and nothing else; whether a press adds or replaces is settled in
   * `pressed`.
   */
  isSeveral: boolean;
  isDisabled: boolean;
  choose: () => unknown;
  badge?: HTMLElement | false;
}): HTMLButtonElement {
  const { key, className, text, count, share, isChosen, isSeveral, isDisabled, choose, badge } = options;
  // Hidden from screen readers, since `aria-pressed` on the button already tells them the state.
  const mark = el(
    'span',
    { className: `card-choice__mark${isSeveral ? ' is-several' : ''}`, 'aria-hidden': 'true' },
    icon('check'),
  );
  return el(
    'button',
    {
      type: 'button',
      className: `card-choice ${className}${isChosen ? ' is-choisi' : ''}`,
      dataset: { key },
      'aria-pressed': String(isChosen),
      disabled: isDisabled,
      on: { click: choose },
    },
    mark,
    el('span', { className: 'card-choice__text' }, el('bdi', { text }), badge),
    count !== undefined && el('span', { className: 'card-choice__count', text: count }),
    share !== undefined && gauge(share),
  );
}

/**
 * The common shape into which open and anonymous polls are brought, so that one function can draw
 * both. `chosen` holds option ids of the user's own ballot, and `comptes` may add up to more than
 * `total` when several options are allowed.
 */
interface Poll {
  msg: Message;
  sondage: Sondage;
  meta: string;
  options: { id: string; texte: string; comptes: number; pourcentage: number }[];
  total: number;
  clos: boolean;
  chosen: readonly string[];
  choose: (optionId: string) => unknown;
}

/**
 * Closing disables the options and puts a chip where the author's button was. Nobody but the
 * sender of the poll gets that button.
 */
function pollCard(view: ChatView, { msg, sondage, meta, options, total, clos, chosen, choose }: Poll): HTMLElement {
  const marks = `${sondage.anonyme ? ' sondage--anonyme' : ''}${clos ? ' is-clos' : ''}`;
  const close = () => view._cloreSondage(msg);
  return card(
    `sondage${marks}`,
    `${t('sondage.title')} : ${sondage.question}`,
    cardHead('checks', sondage.question),
    el('small', { text: meta }),
    el(
      'div',
      { className: 'card-choices' },
      options.map(({ id, texte, comptes, pourcentage: percentage }) =>
        cardChoice({
          key: id,
          className: 'sondage__option',
          text: texte,
          count: `${comptes} · ${percentage}%`,
          share: percentage / 100,
          isChosen: chosen.includes(id),
          isSeveral: sondage.multiple,
          isDisabled: clos,
          // Hands over the id alone. `chosen` is as old as the drawing, so the callers work out
          // the ballot afresh at the press.
          choose: () => choose(id),
        }),
      ),
    ),
    el(
      'div',
      { className: 'card-foot' },
      el('small', { text: t('sondage.votes', { n: total }) }),
      clos && el('span', { className: 'chip', text: t('sondage.clos') }),
      !clos &&
        msg.senderId === view.app.me?.id &&
        el('button', {
          type: 'button',
          className: 'btn btn--small',
          dataset: { key: ' close' }, // no option can be called so
          text: t('sondage.cloturer'),
          on: { click: close },
        }),
    ),
    sondage.anonyme && el('small', { className: 'sondage__note', text: t('sondage.anonymeNote') }),
  );
}

const unreadable = ({ text }: Message) => breakable(el('span', { className: 'bubble__texte', text: text || t('sondage.title') }));

export function _sondageContent(view: ChatView, msg: Message): HTMLElement {
  // Anonymous polls have no ballots to count in the messages, only totals, and take their own
  // path.
  if (msg.sondage?.anonyme) return view._sondageAnonymeContent(msg);
  const { app, chatId } = view;
  const count = depouiller(app.messagesOf(chatId!), msg.id);
  const sondage = count?.sondage ?? msg.sondage;
  if (!sondage) return unreadable(msg);
  // When the messages yield no count but the message itself holds a poll, the card shows its
  // question with no options and a total of 0.
  const { options = [], total = 0, clos = false } = count ?? {};
  return pollCard(view, {
    ...{ msg, sondage, options, total, clos },
    meta: t(sondage.multiple ? 'sondage.multipleMeta' : 'sondage.singleMeta'),
    chosen: count?.choixDe(app.me!.id) ?? [],
    choose: id => view._voterSondage(msg, id),
  });
}

/** The user's own last ballot in an anonymous poll. */
const ownBallot = ({ app, chatId }: ChatView, { id }: Message) => entryOf(app.chats.get(chatId!)?.votesPrives, id) ?? [];

export function _sondageAnonymeContent(view: ChatView, msg: Message): HTMLElement {
  const messages = view.app.messagesOf(view.chatId!);
  // The copy in the conversation comes first; the message passed in serves when it is not found
  // there.
  const creation = messages.find(({ id }) => id === msg.id) ?? msg;
  const sondage = creation.sondage ?? msg.sondage;
  if (!sondage) return unreadable(msg);
  const { comptes, total, clos }: Agregat = totalsOf(messages, { ...creation, sondage });
  const options = sondage.options.map(option => {
    // `entryOf` instead of plain indexing, because an option may be called `__proto__`. An option
    // missing from the totals counts 0: with `{ o1: 3 }` and a total of 4, o1 gets 75% and the
    // others 0%.
    const count = entryOf(comptes, option.id) ?? 0;
    return { ...option, comptes: count, pourcentage: pourcentage(count, total) };
  });
  return pollCard(view, {
    ...{ msg, sondage, options, total, clos },
    meta: t('sondage.anonymeMeta'),
    chosen: ownBallot(view, msg),
    choose: id => view._voterSondageAnonyme(msg, id),
  });
}

/** The choice after a press on an option. It is never empty: a ballot cannot be withdrawn. */
function pressed({ multiple }: Sondage, chosen: readonly string[], optionId: string): string[] {
  // A press on the option already chosen gives the same ballot again.
  if (!multiple) return [optionId];
  // With o1 chosen, a press on o2 gives o1 and o2. A press on o1 gives an empty list, which `vote`
  // drops without sending.
  return chosen.includes(optionId) ? chosen.filter(id => id !== optionId) : [...chosen, optionId];
}

async function vote(view: ChatView, { id }: Message, choix: string[]): Promise<void> {
  if (!choix.length) return;
  try {
    // Not awaited yet: the drawing has to come between the start of the sending and its end. An
    // error thrown at once and a later rejection both land in the `catch`.
    const sending = view.app.voterSondage(view.chatId!, id, choix);
    // The ballot is among the messages already. A press is shown at once, however much else there is to draw
    view._renderMessages();
    await sending;
  } catch (error) {
    refuse(error as StoreError, { sondage_clos: 'sondage.closToast' });
    // Draws from the messages as they stand after the refusal, so the card does not keep showing
    // what was drawn ahead of it.
    view.renderMessages();
  }
}

/**
 * `texts` maps error codes to translation keys; a code not listed there gets the general text. An
 * error without a code is unexpected and also goes to the console.
 */
function refuse(error: StoreError, texts: Record<string, string>): void {
  if (!error.code) console.warn('[kelva] vote impossible', error);
  toast(t(texts[error.code ?? ''] ?? 'sondage.voteInvalide'), 'error');
}

export async function _voterSondage(view: ChatView, msg: Message, optionId: string): Promise<void> {
  // Counted again at the press, because ballots or a closing may have come in since the card was
  // drawn. If the poll is closed by now, the press does nothing and says nothing.
  const count = depouiller(view.app.messagesOf(view.chatId!), msg.id);
  if (!count || count.clos) return;
  await vote(view, msg, pressed(count.sondage, count.choixDe(view.app.me!.id), optionId));
}

export async function _voterSondageAnonyme(view: ChatView, msg: Message, optionId: string): Promise<void> {
  // No check for a closed poll here: the app refuses such a ballot, and `vote` turns the code
  // `sondage_clos` into a toast.
  if (msg.sondage) await vote(view, msg, pressed(msg.sondage, ownBallot(view, msg), optionId));
}

export async function _cloreSondage(view: ChatView, { id }: Message): Promise<void> {
  try {
    // Unlike a vote, a closing is drawn only once it has gone through; after a failure the card
    // stays as it was.
    await view.app.cloturerSondage(view.chatId!, id);
    view.renderMessages();
    toast(t('sondage.cloture'), 'success');
  } catch (error) {
    refuse(error as StoreError, { droit_insuffisant: 'group.err.droit_insuffisant' });
  }
}
