/** Card packs: the window that shares revision cards of this device, and the card on which others take them over. */
import type { Message, StoreError } from '../../core/store/types.ts';
import { ajouterFiches, lireFiches } from '../../core/study/fiches.ts';
import { quizDepuisPaquet, tronquer } from '../../core/study/pack-quiz.ts';
import { PAQUET_FICHES_MAX, PAQUET_TITRE_MAX, paquetDepuisFiches, paquetValide } from '../../core/study/paquets.ts';
import { quizValide } from '../../core/study/quiz.ts';
import type { Paquet } from '../../core/study/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { begun, card, cardHead, el, ended, field, type ModalHandle, openForm, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const PREVIEWED = 3;

/** A question in a few lines at most. */
const preview = (question: string) => el('span', { className: 'pack-question', dir: 'auto', text: question });

/** Lets the user share revision cards, with the conversation `chatId` if one is given, else with the first of the list. */
export function ouvrirPartagePaquet({ app }: Ui, chatId?: ChatId): ModalHandle {
  const title = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: PAQUET_TITRE_MAX,
    placeholder: t('paquets.titrePlaceholder'),
    value: t('paquets.locales'),
  });
  const listed = app.chatsList();
  const given = app.chats.get(chatId ?? '');
  // The given conversation may be missing from the list, an archived one for example. It is then
  // put first, so that it can be chosen at all.
  const chats = given && !listed.includes(given) ? [given, ...listed] : listed;
  const conversation = el(
    'select',
    { disabled: !chats.length },
    chats.map(({ id, type, name }) =>
      el('option', { value: id, text: `${type === 'group' ? '👥' : '👤'} ${name?.trim() || t('paquets.conversation')}` }),
    ),
  );
  // Where the given conversation is further down the list, the select would otherwise start on the
  // first one.
  if (given) conversation.value = given.id;

  // One entry for each card, in the order read from the store. The checkbox itself holds the
  // choice, so there is no second record to keep in step.
  const entries: { box: HTMLInputElement; question: string; reponse: string }[] = [];
  const chosen = () => entries.filter(({ box }) => box.checked);
  let isSending = false;
  // Recomputes what depends on the choice. It uses `count`, `all` and `submit`, which are declared
  // below, so it must not run before the form is open.
  const refresh = () => {
    const { length } = chosen();
    // At the limit only the unchecked boxes are locked. The checked ones stay usable, so one can
    // be given up for another.
    for (const { box } of entries) box.disabled = !box.checked && length >= PAQUET_FICHES_MAX;
    count.textContent = t('paquets.count', { n: length });
    count.hidden = !entries.length;
    all.disabled = !entries.length || isSending;
    submit.disabled = !length || !chats.length;
  };
  const checkAll = () => {
    // Goes by position: the first cards up to the limit are checked and later ones unchecked.
    // Setting `checked` from code fires no change event, so `refresh` is called by hand.
    for (const [at, { box }] of entries.entries()) box.checked = at < PAQUET_FICHES_MAX;
    refresh();
  };
  const all = el('button', { type: 'button', className: 'btn btn--small', text: t('paquets.tout'), on: { click: checkAll } });
  // Change events bubble up from the boxes, so one listener on the list serves those added later
  // too.
  const list = el('div', { className: 'pack-cards', on: { change: refresh } });
  const none = el('p', { className: 'soft', text: t('paquets.empty'), hidden: true });
  const count = el('small', { className: 'soft', role: 'status' });

  // `submit` is kept for `refresh` to enable and disable, and the rest of the handle is what the
  // caller receives.
  const { submit, ...handle } = openForm<Paquet>({
    title: t('paquets.share'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('paquets.titre'), title),
      field(t('paquets.conversation'), conversation),
      el(
        'div',
        { className: 'field', role: 'group', 'aria-label': t('paquets.choisir') },
        el('div', { className: 'pack-head' }, el('span', { className: 'field__label', text: t('paquets.choisir') }), all),
        list,
        none,
        count,
      ),
      !chats.length && el('p', { className: 'note', text: t('paquets.noChats') }),
    ),
    submit: t('paquets.send'),
    build: () => paquetDepuisFiches(title.value, chosen()),
    // There is no catch, so a failure still reaches the form that called this. The `finally` block
    // makes the button that checks the cards usable again either way.
    send: async paquet => {
      isSending = true;
      refresh();
      try {
        await app.envoyerPaquetFiches(conversation.value, paquet);
      } finally {
        isSending = false;
        refresh();
      }
    },
    texts: { invalid: t('paquets.invalid'), sent: t('paquets.sent'), failed: t('paquets.sendFailed') },
  });
  refresh();
  // The window opens before the cards are read, and the first `refresh` above keeps sending
  // disabled until then.
  void lireFiches().then(fiches => {
    for (const { question, reponse } of fiches) {
      // The entry is pushed after this line, so `entries.length` is the index of this card. With a
      // limit of 100, indexes 0 to 99 start checked and 100 does not.
      const box = el('input', { type: 'checkbox', checked: entries.length < PAQUET_FICHES_MAX });
      entries.push({ box, question, reponse });
      list.append(el('label', { className: 'choice' }, box, preview(question)));
    }
    none.hidden = entries.length > 0;
    refresh();
  });
  return handle;
}

/** Whether a pack's cards are on this device already. */
const importOf = ({ id }: Message) => begun(id, () => ({ isDone: false }));
/** A quiz of a pack on its way. */
const quizKey = ({ id }: Message) => `${id} quiz`;
/**
 * Held under a key of its own, so that a quiz and an import of the same pack do not block each
 * other.
 */
const quizOf = (msg: Message) => begun(quizKey(msg), () => null);

/** A pack in its bubble. */
export function cartePaquet(view: ChatView, msg: Message): HTMLElement {
  // The pack comes in a message and is checked on each draw. One that fails gets a bubble with its
  // title and the fault but no buttons.
  const paquet = paquetValide(msg.paquet);
  if (!paquet) {
    const title = tronquer(msg.text?.trim() || t('paquets.title'), PAQUET_TITRE_MAX);
    return card(
      'paquet is-invalid',
      t('paquets.title'),
      cardHead('archive', title),
      el('small', { className: 'paquet__fault', text: t('paquets.invalid') }),
    );
  }
  const { titre, fiches } = paquet;
  // The button's state comes from what is held by message id, so it survives a redraw of the
  // bubble.
  const { value, busy } = importOf(msg);
  const action = (key: string, text: string, disabled: boolean, click: () => unknown, look = 'btn--small') =>
    el('button', { type: 'button', className: `btn ${look} card__action`, dataset: { key }, disabled, text, on: { click } });
  return card(
    'paquet',
    `${t('paquets.menu')} : ${titre}`,
    cardHead('archive', titre),
    el('small', { text: t('paquets.card', { n: fiches.length }) }),
    el(
      'div',
      { className: 'card-section' },
      el('h4', { text: t('paquets.apercu') }),
      el(
        'ol',
        {},
        fiches.slice(0, PREVIEWED).map(({ question }) => el('li', {}, preview(question))),
      ),
    ),
    action(
      'import',
      t(value.isDone ? 'paquets.importe' : 'paquets.import'),
      busy || value.isDone,
      () => importCards(view, msg, paquet),
      'btn--primary',
    ),
    action('quiz', t('paquets.quiz'), quizOf(msg).busy, () => publishQuiz(view, msg, paquet)),
    el('small', { text: t('paquets.honestLimit') }),
  );
}

async function importCards(view: ChatView, msg: Message, { fiches }: Paquet): Promise<void> {
  const held = importOf(msg);
  // Checked here as well as on the button, since a press can come from an element drawn before the
  // state changed.
  if (held.busy || held.value.isDone) return;
  // Set before the first await, so a second press finds it, and before the update, so the redrawn
  // button is disabled.
  held.busy = true;
  view.updateMessage(msg);
  // The count is of the cards actually added. With 1997 of 2000 places taken, a pack of five gives
  // 3.
  const { length: n } = await ajouterFiches(fiches);
  held.busy = false;
  // A partial import counts as done too. Only when no card was added is the import offered again.
  held.value.isDone = n > 0;
  if (n) toast(t('paquets.imported', { n }), 'success');
  else toast(t('paquets.importFailed'), 'error');
  view.updateMessage(msg);
}

async function publishQuiz(view: ChatView, msg: Message, paquet: Paquet): Promise<void> {
  const held = quizOf(msg);
  if (held.busy) return;
  // Done before the quiz is marked as on its way, so a pack that makes no quiz leaves no state to
  // undo.
  const quiz = quizValide(quizDepuisPaquet(paquet));
  if (!quiz) {
    toast(t('paquets.quizFailed'), 'error');
    return;
  }
  held.busy = true;
  view.updateMessage(msg);
  try {
    // Goes to the conversation that the pack's message belongs to.
    await view.app.sendQuiz(msg.chatId, quiz);
    toast(t('paquets.quizEnvoye'), 'success');
  } catch (error) {
    // Errors with a code come from the store. Others are unexpected and are logged too, while the
    // user reads the same words in both cases.
    if (!(error as StoreError).code) console.warn('[kelva] quiz non envoyé', error);
    toast(t('paquets.quizFailed'), 'error');
  }
  // Forgotten after success and failure alike, and before the update, so the bubble is redrawn
  // with the button enabled.
  ended(quizKey(msg));
  view.updateMessage(msg);
}
