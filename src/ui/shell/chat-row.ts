// The row of a conversation: what it shows, and how that is drawn.
import { mentionNonLue } from '../../core/conversation/mentions.ts';
import { keepChat } from '../../core/store/chats.ts';
import { cleEtiquette, type Etiquette, etiquetteDe } from '../../core/store/etiquettes.ts';
import { withName } from '../../core/store/people/contacts.ts';
import type { App } from '../../core/store/store.ts';
import type { Chat } from '../../core/store/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { type AvatarEntity, avatar, avatarGroupe, button, el, fmtListTime, icon } from '../kit/dom.ts';
import type { Piece } from './list-drawing.ts';
import {
  chatName,
  faceOf,
  firstWord,
  gestures,
  groupMark,
  isGroup,
  listRow,
  mosaicOf,
  presenceDot,
  sign,
  words,
} from './list-rows.ts';
import { contentOf, isMissedCall } from './message-words.ts';
import { isThere } from './presence.ts';
import { toggleRowVoice, voiceSign } from './row-voice.ts';
import type { Ui } from './ui.ts';

/** More than a row can show, less than a page of text. */
const PREVIEW_MAX = 300;

/** The line under the name, in the order of its parts. */
interface Line {
  /**
   * Becomes a class of the line's element, next to row__line.
   */
  state?: 'is-typing' | 'is-missed';
  who?: string;
  icon?: string;
  tag?: string;
  text: string;
  /** The text is a sentence of the application: it keeps the direction of the interface, whatever name it begins with. */
  isOurs?: boolean;
}

/** The line of a conversation without messages. */
export function previewText(_app: App, chat: Chat): string {
  // Groups show their number of members, so three members give "3 membres"; a direct chat gives an
  // empty line.
  return isGroup(chat) ? `${chat.members.length} membres` : '';
}

/**
 * Picks the first case that applies: someone typing, a draft, no message at all, then the last
 * message. The order matters, since a draft hides the last message and typing hides both.
 */
function lineOf(app: App, chat: Chat): Line {
  const firstName = (id?: UserId) => firstWord(app.contacts.get(id ?? '')?.name ?? '');
  const [typer, ...others] = app.typingIn(chat.id);
  if (typer) {
    // In a group, a typer without a known name is shown by id. In a direct chat the name comes
    // from the contact, or else from the chat itself.
    const name = isGroup(chat) ? firstName(typer) || typer : firstName(chat.peerId) || chatName(chat);
    // The first typer was split off, so one is added back: with two others, n is 3.
    const text = others.length ? t('chat.typingMany', { n: others.length + 1 }) : t('chat.typingOne', { name });
    return { state: 'is-typing', icon: 'edit', text, isOurs: true };
  }
  if (chat.draft) return { icon: 'edit', tag: `${t('list.draft')} `, text: chat.draft };
  const last = chat.lastMessage;
  if (!last) return { text: previewText(app, chat) };

  const own = last.senderId === app.me?.id;
  // Own messages begin with the word for "you". In a group the sender's first name and a colon
  // come first, as in "Ana: "; in a direct chat the other side needs no name.
  const who = own ? `${t('list.you')} ` : isGroup(chat) ? `${firstName(last.senderId)}: ` : '';
  // Tested before the kind and the content, so that nothing of a deleted message gets into the
  // row.
  if (last.deleted) return { who, text: t('chat.deleted') };
  if (last.kind === 'system') return { text: withName(app, last.text), isOurs: true };
  const [picture, text] = contentOf(last);
  return { state: isMissedCall(last) ? 'is-missed' : undefined, who, icon: picture, text };
}

/**
 * The title is a translation key, put through t only when the row is drawn. The title of a Badge,
 * by contrast, is already translated.
 */
type Mark = [icon: string, title: string, className?: string];

/** How far the user's own last message has come. Notes and call entries are written on this device and go nowhere. */
function deliveryOf(app: App, { lastMessage: last }: Chat): Mark | null {
  if (!last || last.kind === 'system' || last.kind === 'call') return null;
  // Either sign is enough to count a message as the user's own: the outgoing flag or the sender's
  // id.
  if (!last.outgoing && last.senderId !== app.me?.id) return null;
  switch (last.state) {
    case 'read':
      return ['checks', 'list.stateRead', 'is-read'];
    case 'delivered':
      return ['checks', 'list.stateDelivered'];
    case 'failed':
      return ['close', 'list.stateFailed', 'is-failed'];
    case 'sending':
    case 'queued':
      return ['clock', 'list.stateSending'];
    // Any other state, a missing one included, is shown as sent.
    default:
      return ['check', 'list.stateSent'];
  }
}

interface Badge {
  className: string;
  count?: number;
  title?: string;
}

/**
 * The first match wins. A muted chat gets a plain badge without a number, even for a missed call
 * or a mention, and a missed call goes before a mention. No unread messages means no badge.
 */
function badgeOf(app: App, chat: Chat): Badge | null {
  const count = chat.unread;
  if (!count) return null;
  if (chat.muted) return { className: 'badge badge--muted' };
  if (isMissedCall(chat.lastMessage)) return { className: 'badge badge--missed', count, title: t('call.missed') };
  if (mentionNonLue(chat, app.me?.id ?? '')) return { className: 'badge badge--mention', count, title: t('mention.badge') };
  return { className: 'badge', count };
}

const drawBadge = ({ className, count, title }: Badge) => el('span', { className, title, text: count });

/** The unread badge of a conversation, or nothing. */
export function badgeFor(app: App, chat: Chat): HTMLElement | null {
  const badge = badgeOf(app, chat);
  return badge && drawBadge(badge);
}

/** Everything that the row of a conversation shows. */
interface ChatRowView {
  id: string;
  name: string;
  face: AvatarEntity;
  mosaic: AvatarEntity[] | null;
  group: boolean;
  online: boolean;
  /**
   * Empty when the conversation has no label; the row then leaves out the label's element and its
   * spoken name.
   */
  label: Etiquette | '';
  mention: boolean;
  /** The button that plays its last voice note. */
  voice: 'play' | 'pause' | null;
  line: Line;
  /**
   * Null when there is nothing to tell, such as for a message from someone else.
   */
  delivery: Mark | null;
  pinned: boolean;
  muted: boolean;
  time: string;
  unread: number;
  badge: Badge | null;
  active: boolean;
  /** Null outside the selection mode. */
  selected: boolean | null;
}

/**
 * Gathers all that the row shows as plain values, so that drawing needs no further look at the
 * chat. The voice button is withheld while there is a draft or someone types, because the line
 * then isn't about the last message. The text is cut to PREVIEW_MAX characters, and a group never
 * counts as online.
 */
function viewOf(app: App, ui: Ui, chat: Chat): ChatRowView {
  const group = isGroup(chat);
  const line = lineOf(app, chat);
  return {
    id: chat.id,
    name: chatName(chat),
    face: faceOf(chat),
    mosaic: mosaicOf(app, chat),
    group,
    online: !group && !!chat.peerId && isThere(app, chat.peerId),
    label: etiquetteDe(chat),
    mention: mentionNonLue(chat, app.me?.id ?? ''),
    voice: chat.draft || app.typingIn(chat.id).length ? null : voiceSign(chat),
    line: { ...line, text: line.text.slice(0, PREVIEW_MAX) },
    delivery: deliveryOf(app, chat),
    pinned: !!chat.pinned,
    muted: !!chat.muted,
    time: fmtListTime(chat.updatedAt),
    unread: chat.unread || 0,
    badge: badgeOf(app, chat),
    active: ui.activeChatId === chat.id,
    selected: ui.selectionMode ? ui.selection.has(chat.id) : null,
  };
}

/** The row of a conversation as a piece of the list. */
export function chatPiece(app: App, ui: Ui, chat: Chat): Piece {
  // Computed right away, while draw runs later or not at all. Whenever it runs, it draws the
  // values of this moment.
  const view = viewOf(app, ui, chat);
  return { key: `chat ${chat.id}`, view, draw: () => drawChat(app, ui, view) };
}

/** The row of a conversation. */
export function chatRow(app: App, ui: Ui, chat: Chat): HTMLElement {
  return chatPiece(app, ui, chat).draw();
}

function drawChat(app: App, ui: Ui, view: ChatRowView): HTMLElement {
  const { id, name, label, line, delivery, selected, unread } = view;
  // The keys are class names, kept where the value is truthy. Outside the selection mode selected
  // is null and gives neither of the last two; false gives is-selecting alone, true gives both.
  const state = {
    'is-active': view.active,
    'is-unread': unread > 0,
    'is-muted': view.muted,
    'is-selecting': selected !== null,
    'is-selected': selected,
  };
  // Parts that don't apply come out as false or null and add nothing to the row; the time is there
  // in every case.
  const flags = el(
    'span',
    { className: 'row__flags' },
    delivery && sign(delivery[0], t(delivery[1]), delivery[2]),
    view.pinned && sign('pin', t('list.pinned')),
    view.muted && sign('bell-off', t('list.muted')),
    el('time', null, view.time),
  );
  // The label puts the row into one sentence for screen readers: name, unread count, line and
  // time, joined by commas with the empty parts dropped. Mute and pin are left out in the
  // selection mode, where a press on the row toggles it instead of opening the chat.
  return listRow({
    className: Object.keys(state)
      .filter(key => state[key as keyof typeof state])
      .join(' '),
    dataset: { chatId: id },
    before: selected !== null && el('span', { className: 'row__check', title: t('list.select') }, icon('check')),
    picture: view.mosaic
      ? avatarGroupe(view.mosaic)
      : [avatar(view.face), view.group && groupMark(), view.online && presenceDot()],
    title: [
      view.label &&
        el('span', { className: 'row__label', dataset: { etiquette: view.label }, text: t(cleEtiquette(view.label)) }),
      ' ',
      words(name),
    ],
    label: [
      [label && t(cleEtiquette(label)), name].join(' ').trim(),
      unread > 0 && t(unread === 1 ? 'list.unreadOne' : 'list.unreadMany', { n: unread }),
      `${line.who ?? ''}${line.tag ?? ''}${line.text}`,
      view.time,
    ]
      .filter(Boolean)
      .join(', '),
    pressed: selected,
    flags: [flags, selected === null && quickActions(ui, view)],
    line: el(
      'div',
      { className: ['row__line', line.state].filter(Boolean).join(' ') },
      view.voice && voiceButton(app, ui, view),
      view.mention && el('span', { className: 'row__mention', title: t('mention.badge'), text: '@' }),
      line.who && el('span', { className: 'row__who', text: line.who }),
      line.icon && icon(line.icon),
      line.tag && el('span', { className: 'row__tag', text: line.tag }),
      line.isOurs ? el('span', { text: line.text }) : words(line.text),
    ),
    end: view.badge && drawBadge(view.badge),
    on: gestures(
      ui,
      'row',
      () => (ui.selectionMode ? ui.toggleSelection(id) : ui.openChat(id)),
      event => {
        // Looked up at the moment of the gesture, since the view holds only values. For a chat
        // deleted since the row was drawn, no menu opens.
        const chat = app.chats.get(id);
        if (ui.selectionMode) ui.toggleSelection(id);
        else if (chat) ui.chatContextMenu(event, chat);
      },
    ),
  });
}

function voiceButton(app: App, ui: Ui, { id, voice }: ChatRowView): HTMLElement {
  const press = (event: Event) => {
    // The button lies inside the row. Without this, the press would also reach the row and open
    // the conversation.
    event.stopPropagation();
    void toggleRowVoice(app, ui, id);
  };
  // The voice is never null here, as drawChat calls this only when view.voice is set.
  return button(voice!, t('list.playVoice'), press, 'row__voice');
}

/**
 * Returns the handler for an entry. It holds the id and not the chat, so it flips the value the
 * store has at the press, not the one the label was drawn from.
 */
const flip = (ui: Ui, id: string, field: 'pinned' | 'muted') => () => {
  const chat = ui.app.chats.get(id);
  if (!chat) return; // deleted since the entry was drawn
  chat[field] = !chat[field];
  // Not waited for: the chat in memory has already changed, and the list can be redrawn from it at
  // once.
  void keepChat(ui.app, chat);
  ui.renderList();
};

/**
 * Asks for just two fields, so that it takes a whole Chat from the menu as well as the view of a
 * row.
 */
export const pinAction = (ui: Ui, { id, pinned }: Pick<Chat, 'id' | 'pinned'>) => ({
  icon: 'pin',
  label: t(pinned ? 'list.unpin' : 'list.pin'),
  hint: t(pinned ? 'list.unpinHint' : 'list.pinHint'),
  onSelect: flip(ui, id, 'pinned'),
});

/**
 * Icon and label name what the press will do, not the present state: a muted chat shows the plain
 * bell.
 */
export const muteAction = (ui: Ui, { id, muted }: Pick<Chat, 'id' | 'muted'>) => ({
  icon: muted ? 'bell' : 'bell-off',
  label: t(muted ? 'list.unmute' : 'list.mute'),
  hint: t(muted ? 'list.unmuteHint' : 'list.muteHint'),
  onSelect: flip(ui, id, 'muted'),
});

/** Mute and pin, at hand while the pointer or the focus is on the row. */
function quickActions(ui: Ui, view: ChatRowView): HTMLElement {
  // Shares its actions with the conversation's menu, so both places flip and save in the same way.
  const buttons = [muteAction(ui, view), pinAction(ui, view)].map(action => {
    const press = (event: Event) => {
      // Keeps the press from opening the conversation as well.
      event.stopPropagation();
      action.onSelect();
    };
    return button(action.icon, action.label, press, 'icon-btn icon-btn--small');
  });
  return el('span', { className: 'row__quick' }, buttons);
}
