// A thread: the discussion that begins with one message, in a window of its own.
import { messageExpire } from '../../core/extras/status-rule.ts';
import { threadOf } from '../../core/store/answers.ts';
import type { AppEvents, Message, StoreError } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import {
  breakable,
  el,
  fmtTime,
  focusSoon,
  icon,
  type ModalHandle,
  openModal,
  redraw,
  spaced,
  toast,
  toldToWait,
} from '../kit/dom.ts';
import { hasLeft } from '../shell/presence.ts';
import type { Ui } from '../shell/ui.ts';
import { editedMark } from './lines.ts';

/** Replies drawn at first, and added at once: so many, or fewer where they are long. */
const PAGE = 40;
/**
 * Counted in characters of text, per page, like PAGE: two pages may hold 120,000.
 */
const PAGE_TEXT = 60_000;

/** The newest replies, as many as so many pages hold. */
function newest(replies: readonly Message[], pages: number): readonly Message[] {
  // Walks from the newest reply back and stops at the first that no longer fits, adding up text on
  // the way. With 100 short replies and one page, index 59 would be the 41st, so the slice starts
  // at 60 and holds 40. When all fit, findLastIndex gives -1 and the slice is the whole list.
  let length = 0;
  const before = replies.findLastIndex(({ text }, at) => {
    length += text.length;
    // The newest reply is exempt, so a single one of 70,000 characters is still shown instead of
    // an empty list.
    return at < replies.length - 1 && (replies.length - at > pages * PAGE || length > pages * PAGE_TEXT);
  });
  return replies.slice(before + 1);
}

/** Opens the discussion beside the conversation that begins with a message. */
export function ouvrirFil(ui: Ui, chatId: string, racineId: string): ModalHandle {
  const { app } = ui;
  const list = el('div', { className: 'fil__messages', tabIndex: -1 });
  const label = t('fil.ecrire');
  const field = el('textarea', { rows: 2, dir: 'auto', placeholder: label, 'aria-label': label });

  let pages = 1;
  // Asks the next draw to end at the bottom wherever the list stands; each draw uses it up. It
  // starts true so that the thread opens on its newest reply.
  let showsEnd = true;
  const draw = () => {
    // Measured before the redraw, which changes the height. The one pixel of tolerance is for
    // fractional scroll positions. A reader who has scrolled up is left there.
    const isAtEnd = showsEnd || list.scrollTop + list.clientHeight >= list.scrollHeight - 1;
    showsEnd = false;
    const messages = app.messagesOf(chatId);
    // Undefined when the first message is gone or has expired: its card is left out and the
    // replies remain.
    const racine = messages.find(msg => msg.id === racineId && !messageExpire(msg));
    // Also those that have moved into the conversation because the first message is gone: they are being read here
    const reponses = messages.filter(msg => threadOf(msg) === racineId && !msg.deleted);
    const shown = newest(reponses, pages);
    redraw(
      list,
      racine && card(ui, racine, 'fil-msg is-racine'),
      el('div', { className: 'fil__sep', text: t('fil.reponses', { n: reponses.length }) }),
      shown.length < reponses.length && earlier,
      shown.map(msg => card(ui, msg, 'fil-msg')),
    );
    if (isAtEnd) list.scrollTop = list.scrollHeight;
  };
  const showEarlier = () => {
    // Older replies are added above, so the distance to the bottom is what must stay the same.
    // With a height of 2000 and the list at its top, 2000 are left; once the height is 3500,
    // scrollTop becomes 1500 and the same reply stays in view.
    const left = list.scrollHeight - list.scrollTop;
    pages += 1;
    draw();
    list.scrollTop = list.scrollHeight - left;
    // Once all replies are shown the button is out of the page and would take the focus with it.
    // The list can receive it because of its tabIndex of -1.
    if (!earlier.isConnected) list.focus({ preventScroll: true });
  };
  const earlier = el('button', {
    type: 'button',
    className: 'btn btn--small',
    text: t('fil.earlier'),
    dataset: { key: 'earlier' },
    on: { click: showEarlier },
  });
  // For the events and the expiry timer. Opening and showEarlier call draw itself, since they need
  // the result at once.
  const redrawSoon = spaced(draw);
  const onMessage = ({ detail: { message } }: { detail: AppEvents['message'] }) => {
    if (threadOf(message) !== racineId) return;
    // Kept with ||= because several messages may come before the redraw: someone else's must not
    // cancel the jump to one's own.
    showsEnd ||= message.senderId === app.me?.id;
    redrawSoon();
  };
  const onChange = ({ detail: { message } }: { detail: AppEvents['message-update'] }) => {
    // The first message is drawn on top of its own thread, so a change to it counts as well as one
    // to a reply.
    if (threadOf(message) === racineId || message.id === racineId) redrawSoon();
  };
  const onPurge = ({ detail }: { detail: AppEvents['messages-purges'] }) => {
    if (detail.chatId === chatId) redrawSoon();
  };
  const isOver = () => {
    const chat = app.chats.get(chatId);
    return !!chat && hasLeft(app, chat);
  };
  const send = async () => {
    const text = field.value.trim();
    if (!text) return;
    if (isOver()) return toast(t('chat.left')); // since the thread was opened
    // Emptied before the wait so that the next reply can be typed meanwhile. If sending fails, the
    // text comes back below, unless something new already stands in the field.
    field.value = '';
    field.focus();
    try {
      await app.sendText(chatId, text, { threadId: racineId });
    } catch (error) {
      field.value ||= text;
      if (toldToWait(error)) return;
      toast(t((error as StoreError).code === 'fil_introuvable' ? 'fil.introuvable' : 'fil.echec'), 'error');
    }
  };

  const button = el(
    'button',
    { type: 'button', className: 'btn btn--primary', on: { click: send } },
    icon('send'),
    t('fil.envoyer'),
  );
  // Chosen once, at opening. Leaving the conversation later does not swap the form, which is why
  // send asks isOver again.
  const form = isOver()
    ? el('p', { className: 'soft', text: t('chat.left') })
    : el('div', { className: 'fil__form field' }, field, button);
  const dialog = openModal({
    title: t('fil.titre'),
    body: el('div', { className: 'fil' }, list, form),
    actions: [{ label: t('modal.close'), className: 'btn--primary' }],
    onClose: () => {
      // The constant is declared further down, so the dialog must not close before that line has
      // run. Without a timer it is undefined, which clearTimeout ignores.
      clearTimeout(ending);
      app.removeEventListener('message', onMessage);
      app.removeEventListener('message-update', onChange);
      app.removeEventListener('messages-purges', onPurge);
    },
  });
  // The keyboard of a phone takes its room from the earlier replies, not from the newest
  let height = 0;
  // The observer reports once at the start, when height is 0: nothing moves and the size is noted.
  // If the list then shrinks from 600 to 350, it scrolls on by 250 and the same last line stays
  // visible; growing adds 0.
  new ResizeObserver(() => {
    list.scrollTop += Math.max(0, height - list.clientHeight);
    height = list.clientHeight;
  }).observe(list);
  const { statut } = app.messagesOf(chatId).find(({ id }) => id === racineId) ?? {};
  // A first message with a status runs out while the thread may be open. The extra 50 ms put the
  // redraw past that moment, so that messageExpire then holds and the card goes.
  const ending = statut ? setTimeout(redrawSoon, statut.expiresAt - Date.now() + 50) : undefined;
  app.addEventListener('message', onMessage);
  app.addEventListener('message-update', onChange);
  app.addEventListener('messages-purges', onPurge);
  draw();
  focusSoon(field, 60);
  return dialog;
}

function card({ app }: Ui, message: Message, className: string): HTMLElement {
  const { id, senderId, ts, text, deleted } = message;
  const author = senderId === app.me?.id ? app.me.name || t('list.you') : app.contacts.get(senderId)?.name || senderId;
  return el(
    'article',
    { className, dataset: { key: id } },
    el('header', {}, el('strong', { dir: 'auto', text: author }), el('time', {}, fmtTime(ts), editedMark(message))),
    breakable(el('p', { text: deleted ? t('chat.deleted') : text })),
  );
}
