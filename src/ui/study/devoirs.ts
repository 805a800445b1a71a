/** Homework: the form that sets it, the card on which members hand in, and the list of what they have handed in. */
import { departure, type Standing, standingOf } from '../../core/store/conversation/hand-ins.ts';
import { nomDe } from '../../core/store/people/contacts.ts';
import type { App } from '../../core/store/store.ts';
import type { Message, StoreError } from '../../core/store/types.ts';
import { creerDevoir, DEVOIR_CONSIGNE_MAX, DEVOIR_TITRE_MAX, devoirValide } from '../../core/study/devoirs.ts';
import { etatRendu, type HandIn, rendusDuDevoir } from '../../core/study/homework-state.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import {
  begun,
  breakable,
  card,
  cardHead,
  downloadBlob,
  el,
  ended,
  field,
  fieldGroup,
  fmtBytes,
  frenchDate,
  icon,
  type ModalHandle,
  momentFields,
  openForm,
  openModal,
  toast,
  toldToWait,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/**
 * The keys are the values carteDevoir works out for etat, which it also writes to the data-etat
 * attribute. The texts are keys, translated when the card is drawn.
 */
const STATES = {
  'a-rendre': { text: 'devoirs.renduAFaire', chip: 'is-warning' },
  rendu: { text: 'devoirs.renduFait', chip: 'is-success' },
  'en-retard': { text: 'devoirs.renduEnRetard', chip: 'is-danger' },
};

/**
 * With h23 midnight reads 00, not 24.
 */
const dueDate = frenchDate({
  ...{ weekday: 'short', day: 'numeric', month: 'short' },
  ...{ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' },
});
const shortDate = frenchDate({ day: '2-digit', month: '2-digit', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

/**
 * A name that is missing or blank gives way to the id, so a line never stands without a member.
 */
const nomMembre = (app: App, id: UserId) => nomDe(app, id).trim() || id;

/**
 * Works on calendar fields, not by adding 24 hours, so it stays at 18:00 when the clocks change in
 * between. The last day of a month rolls over into the next.
 */
function tomorrowAtSix(): number {
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 18).getTime();
}

/** Lets the user set homework for a group. */
export function ouvrirDevoirModal(ui: Ui, chatId: ChatId): ModalHandle {
  const title = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: DEVOIR_TITRE_MAX,
    placeholder: t('devoirs.titrePlaceholder'),
  });
  const instructions = el('textarea', {
    rows: 4,
    dir: 'auto',
    maxLength: DEVOIR_CONSIGNE_MAX,
    placeholder: t('devoirs.consignePlaceholder'),
  });
  const due = t('devoirs.echeance');
  // Both fields get the same label, and read joins them into the one moment that build uses.
  const { date, time, read } = momentFields(tomorrowAtSix(), [due, due]);
  return openForm({
    title: t('devoirs.new'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('devoirs.titre'), title),
      field(t('devoirs.consigne'), instructions),
      fieldGroup(due, el('div', { className: 'moment-row' }, date, time)),
      el('p', { className: 'note', text: t('devoirs.honestLimit') }),
    ),
    submit: t('devoirs.publish'),
    // Takes the fields as they stand when it is called. A date that does not exist is answered
    // with the "invalid" text, and nothing is sent.
    build: () => creerDevoir({ titre: title.value, consigne: instructions.value, echeance: read() }),
    // A date in the past is allowed: the user gets a warning and the homework goes out all the
    // same.
    send: devoir => {
      if (devoir.echeance < Date.now()) toast(t('devoirs.echeancePassee'), 'warning');
      return ui.app.envoyerDevoir(chatId, devoir);
    },
    // The user may have moved to another conversation while the homework was being sent, and that
    // one must not scroll.
    onSent: () => {
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: { invalid: t('devoirs.invalid'), sent: t('devoirs.published'), failed: t('devoirs.sendFailed') },
  });
}

/** When a homework is past. */
export const devoirChange = ({ devoir }: Message): number | null => (devoir ? devoir.echeance + 1 : null);

/** What has been handed in for a homework and has come so far. */
function handedIn(app: App, chatId: ChatId, id: string, standing: Standing): Message[] {
  // A deleted hand-in counts for nothing. The standing splits the rest: the card counts those that
  // have "left" and uses those that are "leaving" to keep its button busy.
  const isMeant = (message: Message) =>
    message.devoirId === id && message.kind === 'devoir-rendu' && !message.deleted && standingOf(app, message) === standing;
  return app.messagesOf(chatId).filter(isMeant);
}

/** A homework in its bubble, as it stands for the user. */
export function carteDevoir(view: ChatView, msg: Message): HTMLElement {
  const { app } = view;
  // Checked at each drawing, since the content comes with the message. A homework that fails gets
  // a card without buttons, so nothing can be handed in for it.
  const devoir = devoirValide(msg.devoir);
  if (!devoir) return card('devoir is-invalid', t('devoirs.invalid'), el('p', { text: t('devoirs.invalid') }));
  const { titre, consigne, echeance } = devoir;
  // Only these go into the count and the state, so the user's own file does not count while it is
  // still on its way.
  const left = handedIn(app, msg.chatId, msg.id, 'left');
  const leaving = handedIn(app, msg.chatId, msg.id, 'leaving');
  const { nombre, rendu, enRetard, echeancePassee } = etatRendu({ ...devoir, id: msg.id }, left, app.me?.id);
  // Being late is looked at first and wins over having handed in.
  const etat = enRetard ? 'en-retard' : rendu ? 'rendu' : 'a-rendre';
  // The busy mark is kept under the message id and not on the element, because each drawing makes
  // a new card. While it is set, take is at work and follows the hand-in itself.
  const isSending = begun(msg.id, () => null).busy;
  // One that a former page has begun
  if (!isSending) for (const one of leaving) void follow(view, msg, one, false);
  // Two stretches follow each other: first take hands the file over, then the message waits to
  // leave. The button stays busy through both.
  const isBusy = isSending || leaving.length > 0;

  const head = cardHead('flag', titre);
  head.append(el('span', { className: `chip ${STATES[etat].chip}`, text: t(STATES[etat].text) }));
  const element = card(
    'devoir',
    titre,
    head,
    echeancePassee
      ? el('span', { className: 'chip is-warning', text: t('devoirs.echeancePassee') })
      : el('small', { text: t('devoirs.echeanceLabel', { date: dueDate(echeance) }) }),
    // Three lines, and all of them after a press
    consigne && el('details', {}, breakable(el('summary', { title: consigne, text: consigne }))),
    msg.senderId && el('small', { dir: 'auto', text: t('devoirs.auteur', { nom: nomMembre(app, msg.senderId) }) }),
    el(
      'div',
      { className: 'card-foot' },
      el('small', { text: t('devoirs.rendus', { n: nombre }) }),
      el(
        'button',
        {
          type: 'button',
          className: 'btn btn--small',
          dataset: { key: 'hand-in' },
          'aria-disabled': isBusy && 'true', // one that is disabled would lose the focus
          on: { click: choose },
        },
        isBusy && el('span', { className: 'spinner' }),
        t('devoirs.rendre'),
      ),
      el('button', {
        type: 'button',
        className: 'btn btn--small',
        dataset: { key: 'list' },
        text: t('devoirs.voirRendus'),
        on: { click: () => ouvrirRendusModal(view, msg.chatId, msg) },
      }),
      el('input', {
        type: 'file',
        hidden: true,
        dataset: { key: 'file' },
        on: { change: (event: Event) => void take(view, msg, event.target as HTMLInputElement) },
      }),
    ),
  );
  element.dataset.etat = etat;
  return element;
}

/** Opens the file chooser beside the pressed button. */
function choose({ currentTarget }: Event): void {
  // Read at once, because currentTarget is set only while the event is being dispatched.
  const pressed = currentTarget as HTMLElement;
  // A button that is merely aria-disabled still receives presses, so they are turned away here.
  // The hidden input is found through the shared parent, which ties the two to the same card foot.
  if (!pressed.ariaDisabled) pressed.parentElement!.querySelector<HTMLInputElement>('input[type="file"]')!.click();
}

/**
 * Hands in the chosen file: marks the homework as busy, draws it, sends, and hands the message to
 * follow. Failures end here in a toast, so the caller need not await it.
 */
async function take(view: ChatView, msg: Message, chooser: HTMLInputElement): Promise<void> {
  // Must come before the chooser is emptied, which also clears its files. A cancelled choice
  // leaves file undefined.
  const [file] = chooser.files ?? [];
  chooser.value = ''; // the same file may be chosen again
  const handing = begun(msg.id, () => null);
  if (!file || handing.busy) return;
  // Set before the first await, so a second choice made meanwhile finds it and returns.
  handing.busy = true;
  view.updateMessage(msg);
  try {
    // The browser leaves the type empty when it does not know the file; the general type for bytes
    // stands in then.
    const meta = { name: file.name, mime: file.type || 'application/octet-stream' };
    const rendu = await view.app.envoyerDevoirRendu(msg.chatId, msg.id, file, meta);
    // Not awaited, as leaving may take long. It runs up to its first await at once and so notes
    // the id as followed before the drawing below, which would otherwise start a second follow.
    void follow(view, msg, rendu, true);
  } catch (error) {
    // Errors with a code are not logged; the user still hears of them below.
    if (!(error as StoreError).code) console.warn('[kelva] rendu non envoyé', error);
    // When toldToWait returns true, this toast is left out.
    if (!toldToWait(error)) toast(t('devoirs.renduFailed'), 'error');
  }
  // The mark goes before the drawing; the other way round the card would keep its spinner.
  ended(msg.id);
  view.updateMessage(msg);
}

/** Hand-ins whose departure this page awaits. */
const followed = new Set<string>();

/** Says that a hand-in has left once it has, and shows it on the card of its homework. */
async function follow(view: ChatView, msg: Message, rendu: Message, isNew: boolean): Promise<void> {
  // Each drawing of the card calls this for what is still leaving. Without the check, one hand-in
  // would bring several toasts.
  if (followed.has(rendu.id)) return;
  followed.add(rendu.id);
  // isNew tells departure whether this page has just sent the message (take) or found it already
  // leaving (the card).
  const outcome = await departure(view.app, rendu, isNew);
  // Released before the card is drawn again, so that a hand-in still leaving then can be followed
  // anew.
  followed.delete(rendu.id);
  // An outcome other than these two brings no toast, but the card is drawn again in any case.
  if (outcome === 'left') toast(t('devoirs.renduEnvoye'), 'success');
  if (outcome === 'failed') toast(t('devoirs.renduFailed'), 'error');
  view.updateMessage(msg);
}

/** Lists what has been handed in for a homework, by member. */
export function ouvrirRendusModal({ app }: Pick<ChatView, 'app'>, chatId: ChatId, { id }: Message): ModalHandle {
  const messages = handedIn(app, chatId, id, 'left');
  // A hand-in without an attachment counts as here, since nothing is left to wait for.
  const isHere = ({ attachment }: Message) => !attachment?.pending;
  // The last file of a member may never come: the last one that has stands in the list as well
  const latest = [rendusDuDevoir(messages, id), rendusDuDevoir(messages.filter(isHere), id)].flat();
  // A member whose latest file is here turns up in both lists, and the map keeps one entry for
  // each message. With "texte.txt" here and a later "film.mp4" pending, both stay. Sorting then
  // puts the oldest first.
  const rendus = [...new Map(latest.map(rendu => [rendu.messageId, rendu])).values()].sort((a, b) => a.ts - b.ts);
  // Looking up the message of a hand-in cannot fail, because the entries were made from this same
  // list.
  return openModal({
    title: t('devoirs.rendusTitle'),
    body: rendus.length
      ? el(
          'div',
          { className: 'rendus' },
          rendus.map(rendu => ligneRendu(app, rendu, messages.find(message => message.id === rendu.messageId)!)),
        )
      : el('p', { className: 'empty', text: t('devoirs.renduAttendu') }),
  });
}

function ligneRendu(app: App, { auteurId, ts, nom, taille }: HandIn, message: Message): HTMLElement {
  // Saves the file under the name given in the hand-in. The button is marked while the file is
  // fetched, so a second press starts no second download.
  const save = async () => {
    if (control.ariaDisabled) return;
    control.ariaDisabled = 'true';
    const file = await app.getAttachmentBlob(message).catch(() => null); // unreadable is as good as gone
    if (file) downloadBlob(file, nom);
    else toast(t('chat.fileMissing'), 'error');
    // Setting null removes the attribute, so the user can try again after a missing file too.
    control.ariaDisabled = null;
  };
  // save refers to this button before it is declared, which works because it runs on a press.
  const control = el(
    'button',
    { type: 'button', className: 'icon-btn', title: nom, 'aria-label': nom, on: { click: save } },
    icon('download'),
  );
  return el(
    'div',
    { className: 'rendu' },
    el('strong', { dir: 'auto', text: t('devoirs.renduDe', { nom: nomMembre(app, auteurId) }) }),
    el('small', { title: t('devoirs.date'), text: shortDate(ts) }),
    el('span', { className: 'rendu__file', title: nom }, icon('file'), el('bdi', { text: nom })),
    el('small', { text: fmtBytes(taille) }),
    control,
  );
}
