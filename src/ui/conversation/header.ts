// What stands above the messages: who is there, warnings, pins and the newest status.
import { cleDuree } from '../../core/store/ephemere.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { bandeauStatut } from '../extras/statuts.ts';
import { avatar, button, el, icon, openActionSheet, redraw, setChildren, toast, whileBusy } from '../kit/dom.ts';
import { chatActions } from '../shell/chat-actions.ts';
import { chatName, faceOf } from '../shell/list-rows.ts';
import { hasLeft, isThere } from '../shell/presence.ts';
import { openGallery } from '../shell/tools.ts';
import type { ChatView } from './chat.ts';
import { nameOf } from './message.ts';

/** Writes a text only when it is another one: a screen reader says each change. */
function write(element: HTMLElement, text: string): void {
  // Calling this on every redraw is therefore cheap and silent as long as nothing has changed.
  if (element.textContent !== text) element.textContent = text;
}

/** The subtitle. How long messages live has an element of its own: in a narrow window it stands below the rest, uncut. */
function writeSubtitle(view: ChatView, chat: Chat): void {
  const { sub } = view.nodes;
  const text = view._subtitle(chat);
  // Works because the elements built below, read together, give exactly the joined text: the space
  // and "· " before each later piece make up BETWEEN. Spacing them differently would rebuild the
  // subtitle on every call.
  if (sub.textContent === text) return;
  const lifetime = chat.ephemere?.duree ? lifetimeText(chat.ephemere.duree) : '';
  // Relies on _subtitle putting the lifetime last and wording it with the same lifetimeText. For
  // "éphémères : 7 jours", 19 characters and the 3 of BETWEEN come off the end; without a lifetime
  // nothing does.
  const rest = text.slice(0, text.length - lifetime.length - (lifetime ? BETWEEN.length : 0));
  setChildren(
    sub,
    el(
      'span',
      { className: 'chat-head__state' },
      rest.split(BETWEEN).map((piece, n) => (n ? [' ', el('span', { text: `· ${piece}` })] : el('span', { text: piece }))),
    ),
    lifetime && el('span', { className: 'chat-head__lifetime' }, el('span', { text: BETWEEN }), lifetime),
  );
}

const BETWEEN = ' · ';
const lifetimeText = (duree: number) => t('ephemere.subtitle', { duree: t(cleDuree(duree)) });

/** Redraws picture, name, subtitle, and the banners for keys and pins. */
export function _peindreEntete(view: ChatView, chat: Chat): void {
  const { nodes } = view;
  const picture = avatar(faceOf(chat), 'avatar--head');
  // The id is set before the comparison, as isEqualNode looks at attributes too and would
  // otherwise find a difference each time.
  picture.id = 'chat-avatar';
  if (!picture.isEqualNode(nodes.headAvatar)) {
    nodes.headAvatar.replaceWith(picture);
    // Keeps the reference on the element that is in the page, so that the next comparison and
    // replacement start from it.
    nodes.headAvatar = picture;
  }
  write(nodes.name, chatName(chat));
  writeSubtitle(view, chat);
  view._renderBanner(chat);
  view._renderPinned(chat);
  // The empty text clears the notice again when hasLeft no longer holds.
  if (nodes.left) write(nodes.left, hasLeft(view.app, chat) ? t('chat.left') : '');
}

/** Who is there, and in what state the conversation is. */
export function _subtitle(view: ChatView, chat: Chat): string {
  const { app } = view;
  const pieces: string[] = [];
  const typing = app.typingIn(chat.id);
  // A group keeps its member count while people type; they show in the typing line alone. In a
  // direct conversation the typing text replaces both the presence and the encryption note.
  if (chat.type === 'group') pieces.push(t('chat.members', { n: chat.members.length }), t('chat.secure'));
  else if (typing.length === 1) pieces.push(t('chat.typingOne', { name: nameOf(view, typing[0]!) }));
  else pieces.push(t(isThere(app, chat.peerId!) ? 'chat.online' : 'chat.offline'), t('chat.secure'));

  // Without a state this is not a number, so a slow mode found in the permissions of an unsigned
  // group is not announced. A pause of 0 means none.
  const pause = chat.state && chat.permissions?.slowModeSeconds;
  if (typeof pause === 'number' && pause > 0) pieces.push(t('chat.slowModeSubtitle', { s: pause }));
  // Must stay the last piece: writeSubtitle cuts it off from the end.
  if (chat.ephemere?.duree) pieces.push(lifetimeText(chat.ephemere.duree));
  return pieces.join(BETWEEN);
}

/** Redraws the typing line, and the subtitle that says the same. */
export function updateTyping(view: ChatView): void {
  const { app, chatId, nodes } = view;
  if (!chatId) return;
  const typing = app.typingIn(chatId);
  const [first] = typing;
  const one = first ? t('chat.typingOne', { name: nameOf(view, first) }) : '';
  // Two or more give a count, one gives a name, and nobody gives an empty text that clears the
  // line.
  write(nodes.typingLine, typing.length > 1 ? t('chat.typingMany', { n: typing.length }) : one);
  const chat = app.chats.get(chatId);
  if (chat) writeSubtitle(view, chat);
}

/** Warns of a contact's new key, which stops what is sent. */
export function _renderBanner({ app, nodes: { banner } }: ChatView, chat: Chat): void {
  if (!banner) return;
  const hasNewKey = chat.type === 'dm' && !!app.contacts.get(chat.peerId!)?.keyChange;
  // The text is emptied as well as hidden, so a later warning is again a change that write puts
  // in.
  write(banner, hasNewKey ? t('chat.banner.keyChanged') : '');
  banner.classList.toggle('hidden', !hasNewKey);
}

/** Whether the user changes the pins: those of a signed group are everybody's, and not everybody may. */
export const mayPin = ({ app }: ChatView, chatId: string): boolean =>
  !app.chats.get(chatId)?.state || app.peutGerer(chatId, 'pin');

/** Shows one of the pinned messages, and the way to the others. */
export function _renderPinned(view: ChatView, chat: Chat): void {
  const { pinned: banner, messages } = view.nodes;
  if (!banner) return;
  const pins = view.app.pinnedMessagesOf(chat.id);
  // Pins may have gone since the last draw: index 3 with three left wraps to 0. The empty case is
  // handled apart because a remainder by 0 is NaN.
  view._pinIndex = pins.length ? view._pinIndex % pins.length : 0;
  const msg = pins[view._pinIndex];
  // Asked before the redraw, which may remove the focused button. If the banner then has nothing
  // to show, the focus moves to the messages instead of being lost; otherwise it is left alone.
  const hadFocus = banner.contains(document.activeElement);
  banner.classList.toggle('hidden', !msg);
  redraw(
    banner,
    msg && pinnedMessage(view, msg),
    pins.length > 1 && pinSteps(view, pins.length),
    msg && mayPin(view, chat.id) && unpinButton(view),
  );
  if (hadFocus && !msg) messages.focus({ preventScroll: true });
}

/** Shows the newest status that holds. */
export function _renderStatut(view: ChatView): void {
  const { statutSlot: slot, messages } = view.nodes;
  if (!slot) return;
  // Same order as for the pins: look at the focus, redraw, then rescue it if no status is left.
  const hadFocus = slot.contains(document.activeElement);
  const banner = bandeauStatut(view);
  redraw(slot, banner);
  if (hadFocus && !banner) messages.focus({ preventScroll: true });
}

function pinnedMessage(view: ChatView, msg: Message): HTMLElement {
  return el(
    'button',
    {
      type: 'button',
      className: 'pinned-banner__main',
      dataset: { key: msg.id, pin: msg.id },
      on: { click: () => view._flashMessage(msg.id) },
    },
    icon('pin'),
    el(
      'span',
      { className: 'pinned-banner__body' },
      el('strong', {}, `${t('chat.pinned')} · `, el('bdi', { text: nameOf(view, msg.senderId) })),
      el('span', { dir: 'auto', text: preview(view, msg) }),
    ),
  );
}

function preview(view: ChatView, msg: Message): string {
  if (msg.deleted) return t('chat.deleted');
  // A capsule goes through _quoteText even without a text of its own. Anything else without text
  // is named by its attachment, or failing that by the general word for a file.
  return msg.kind === 'capsule' || msg.text ? view._quoteText(msg) : msg.attachment?.name || t('chat.file');
}

function pinSteps(view: ChatView, count: number): HTMLElement {
  const step = (sign: string, name: string, by: number) =>
    el('button', {
      type: 'button',
      className: 'icon-btn icon-btn--small',
      dataset: { key: name },
      text: sign,
      'aria-label': t(name),
      on: {
        click() {
          // Read again at the click, since pins can change while the buttons stand there. Adding
          // the length keeps the step back from going negative: from 0 with three pins, (0 - 1 +
          // 3) % 3 is 2, the last one.
          const pins = view.app.pinnedMessagesOf(view.chatId!);
          view._pinIndex = (view._pinIndex + by + pins.length) % pins.length;
          // _pinIndex is shared by the steps, the banner and the unpin button, so moving it does
          // nothing visible until the header is redrawn.
          view.updateEntete();
        },
      },
    });
  return el(
    'div',
    { className: 'pinned-banner__steps', role: 'group' },
    step('‹', 'chat.pinPrev', -1),
    el('span', { role: 'status', text: t('chat.pinPosition', { i: view._pinIndex + 1, n: count }) }),
    step('›', 'chat.pinNext', 1),
  );
}

function unpinButton(view: ChatView): HTMLElement {
  const unpin = async () => {
    const { app, chatId, _pinIndex } = view;
    // Looked up at the click through the shared index, so it is the message shown at that position
    // now. If there is none any more, nothing is sent and the view is merely brought up to date.
    const shown = app.pinnedMessagesOf(chatId!)[_pinIndex];
    try {
      if (shown) await app.pinMessage(chatId!, shown.id);
    } catch (error) {
      console.warn('[kelvo] épingle non retirée', error);
      toast(t('chat.pinFailed'), 'error');
      // After a failure the pin still stands, so there is nothing to redraw.
      return;
    }
    view.updateEntete();
    view.renderMessages();
  };
  // The callback names the button it belongs to; that works because it runs at a click, when the
  // constant is already set. whileBusy gets that button together with the work to wait for.
  const control: HTMLButtonElement = button(
    'close',
    t('chat.unpin'),
    () => whileBusy(control, unpin),
    'icon-btn icon-btn--small',
  );
  control.dataset.key = 'unpin';
  return control;
}

/** Opens the conversation's options: what the menu of its row offers, from inside. */
export function openChatOptions(view: ChatView): void {
  const { app, ui, chatId } = view;
  const chat = chatId ? app.chats.get(chatId) : undefined;
  // With no conversation open, or one the app no longer holds, no sheet appears.
  if (!chat) return;
  const { mute, pin, lifetime, markRead, archive, remove } = chatActions(ui, chat);
  const search = {
    icon: 'search',
    label: t('chat.searchIn'),
    // The sheet can outlast a change of conversation. The search belongs to the view, so it opens
    // only if the view still shows the conversation the sheet was made for; the gallery takes its
    // id instead and needs no such check.
    onSelect: () => view.chatId === chatId && view.toggleSearch(),
  };
  const gallery = {
    icon: 'image',
    label: t('galerie.menu'),
    hint: t('galerie.title'),
    onSelect: () => openGallery(ui, chat.id),
  };
  openActionSheet({
    title: t('chat.moreOptions'),
    items: [mute, pin, lifetime, markRead, search, gallery, archive, remove],
  });
}
