import { mentionNonLue } from '../../core/conversation/mentions.ts';
import { cleEtiquette, type Etiquette, etiquetteDe } from '../../core/store/etiquettes.ts';
import type { App } from '../../core/store/store.ts';
import type { Chat, LastMessage, Message } from '../../core/store/types.ts';
import { isGroupChat, type Kind, type UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { type AvatarEntity, avatar, avatarGroupe, type Enfant, el, fmtListTime, icon } from '../kit/dom.ts';
import { muteAction, pinAction } from './chat-actions.ts';
import type { Piece } from './list-drawing.ts';
import type { Ui } from './ui.ts';

const LONG_PRESS = 480;
/** More than a row can show, less than a page of text. */
const PREVIEW_MAX = 300;

// ---- The parts that all rows of the lists share

export interface RowParts {
  className?: string;
  dataset?: Record<string, string>;
  before?: Enfant;
  picture: Enfant;
  title: Enfant;
  /** What a screen reader says of the whole row; a row with it can be pressed. */
  label?: string;
  pressed?: boolean | null;
  flags?: Enfant;
  line: HTMLElement;
  end?: Enfant;
  actions?: Enfant;
  on?: Record<string, (event: any) => unknown>;
}

/** A row. The keyboard reaches it by its title, whose press goes up to the row like one of the pointer. */
export function listRow(parts: RowParts): HTMLDivElement {
  const title = parts.label
    ? el(
        'button',
        { type: 'button', className: 'row__title', 'aria-label': parts.label, 'aria-pressed': parts.pressed?.toString() },
        parts.title,
      )
    : el('div', { className: 'row__title' }, parts.title);
  return el(
    'div',
    { className: ['row', parts.className].filter(Boolean).join(' '), dataset: parts.dataset, on: parts.on },
    parts.before,
    el('span', { className: 'row__avatar' }, parts.picture),
    el(
      'div',
      { className: 'row__body' },
      el('div', { className: 'row__top' }, title, parts.flags),
      el('div', { className: 'row__bottom' }, parts.line, parts.end),
      parts.actions,
    ),
  );
}

/** A person's words: each in the direction of its own script. */
export const words = (...content: Enfant[]) => el('span', { dir: 'auto' }, ...content);

/** A small sign with a name. */
export const sign = (name: string, title: string, className = '') =>
  el('span', { className, title, role: 'img', 'aria-label': title }, icon(name));

export const presenceDot = () => el('span', { className: 'presence', title: t('conn.online') });
export const groupMark = () => el('span', { className: 'group-mark', title: t('nav.groups') }, icon('group'));

export function sectionLabel(key: string, text: string, dataset: Record<string, string> = {}): Piece {
  return { key: `label ${key}`, view: text, draw: () => el('h2', { className: 'section-label', dataset, text }) };
}

export const firstWord = (text: string) => text.trim().split(/\s+/)[0]!;

export const isGroup = ({ id, type }: Chat) => type === 'group' || isGroupChat(id);

/** What the avatar of a conversation is drawn from. */
export const faceOf = (chat: Chat): AvatarEntity =>
  isGroup(chat)
    ? { id: chat.id, name: chat.name, avatar: chat.avatar, type: 'group' }
    : { id: chat.peerId ?? chat.id, name: chat.name, avatar: chat.avatar };

// ---- Words of a message

export function isMissedCall(message: Pick<Message, 'kind' | 'call' | 'text'> | LastMessage | null | undefined): boolean {
  if (message?.kind !== 'call') return false;
  if (message.call?.outcome) return message.call.outcome !== 'ended';
  return /manqu|missed|not answered|sans r[ée]ponse/i.test(message.text);
}

/** A capsule is shown from its opening time on, whatever else its message holds. */
function capsuleText(capsule: LastMessage['capsule'] | null): string {
  return (capsule && capsule.openAt <= Date.now() && capsule.texte) || t('capsule.preview');
}

/** The excerpt of a message found by a search. */
export function extraitMessage(message: Message | null | undefined): string {
  if (!message) return '';
  const { kind, text, attachment, contact } = message;
  if (message.deleted) return t('chat.deleted');
  if (kind === 'capsule') return capsuleText(message.capsule);
  if (text) return text;
  if (kind === 'image') return t('chat.photo');
  if (kind === 'voice') return t('chat.voice');
  if (kind === 'file') return attachment?.name || t('chat.file');
  if (kind === 'contact') return [t('chat.contactShared'), contact?.name].filter(Boolean).join(' · ');
  return kind === 'position' ? t('chat.positionShared') : '';
}

/** Letters whose small form has another length stay as they are, so that positions hold for both texts. */
const lower = (text: string) =>
  text.replace(/\p{Lu}/gu, letter => {
    const small = letter.toLowerCase();
    return small.length === letter.length ? small : letter;
  });

/** A text in which every occurrence of the query is marked. */
export function surligne(text: string | null | undefined, query: string): DocumentFragment {
  const whole = text ?? '';
  const pieces = document.createDocumentFragment();
  const wanted = lower(query);
  const searched = lower(whole);
  let from = 0;
  let at = wanted ? searched.indexOf(wanted) : -1;
  while (at >= 0) {
    if (at > from) pieces.append(whole.slice(from, at));
    from = at + wanted.length;
    pieces.append(el('mark', { className: 'search-hit', text: whole.slice(at, from) }));
    at = searched.indexOf(wanted, from);
  }
  if (from < whole.length) pieces.append(whole.slice(from));
  return pieces;
}

type Content = [icon: string, text: string];

/** How the last message reads in the list; other kinds show their text. */
const CONTENT: { [K in Kind]?: (last: LastMessage) => Content } = {
  image: () => ['image', t('chat.photo')],
  voice: () => ['mic', t('chat.voice')],
  file: ({ attachment }) => ['file', attachment?.name || t('chat.file')],
  call: ({ text }) => ['phone', text],
  planning: ({ text }) => ['calendar', text || t('planning.title')],
  statut: ({ statut }) => ['bell', statut && statut.expiresAt > Date.now() ? statut.texte : t('statut.expiredNotice')],
  devoir: ({ text }) => ['flag', text || t('devoirs.title')],
  'devoir-rendu': ({ attachment }) => ['file', attachment?.name || t('devoirs.renduFait')],
  'paquet-fiches': () => ['archive', t('paquets.menu')],
  tache: () => ['checks', t('taches.menu')],
  'tache-maj': ({ etatTache }) => ['checks', t(`taches.etat.${etatTache ?? 'a-faire'}`)],
  reunion: () => ['clock', t('reunions.title')],
  'reunion-decision': () => ['chat', t('reunions.decisions')],
  presence: () => ['check', t('reunions.emargement')],
  capsule: ({ capsule }) => ['lock', capsuleText(capsule ?? null)],
};

// ---- What a conversation's row shows

/** The line under the name, in the order of its parts. */
interface Line {
  state?: 'is-typing' | 'is-missed';
  who?: string;
  icon?: string;
  tag?: string;
  text: string;
}

/** The line of a conversation without messages. */
export function previewText(_app: App, chat: Chat): string {
  return isGroup(chat) ? `${chat.members.length} membres` : '';
}

function lineOf(app: App, chat: Chat): Line {
  const nameOf = (id?: UserId) => firstWord(app.contacts.get(id ?? '')?.name ?? '');
  const [typer, ...others] = app.typingIn(chat.id);
  if (typer) {
    const name = isGroup(chat) ? nameOf(typer) || typer : nameOf(chat.peerId) || chat.name || chat.peerId || '';
    const text = others.length ? t('chat.typingMany', { n: others.length + 1 }) : t('chat.typingOne', { name });
    return { state: 'is-typing', icon: 'edit', text };
  }
  if (chat.draft) return { icon: 'edit', tag: `${t('list.draft')} `, text: chat.draft };
  const last = chat.lastMessage;
  if (!last) return { text: previewText(app, chat) };

  const own = last.senderId === app.me?.id;
  const who = last.kind === 'system' ? '' : own ? `${t('list.you')} ` : isGroup(chat) ? `${nameOf(last.senderId)}: ` : '';
  if (last.deleted) return { who, text: t('chat.deleted') };
  const [picture, text] = CONTENT[last.kind]?.(last) ?? ['', last.text];
  return { state: isMissedCall(last) ? 'is-missed' : undefined, who, icon: picture, text };
}

type Mark = [icon: string, title: string, className?: string];

/** How far the user's own last message has come. Notes and call entries are written on this device and go nowhere. */
function deliveryOf(app: App, { lastMessage: last }: Chat): Mark | null {
  if (!last || last.kind === 'system' || last.kind === 'call') return null;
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
    default:
      return ['check', 'list.stateSent'];
  }
}

interface Badge {
  className: string;
  count?: number;
  title?: string;
}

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
  /** The members, where a group has no avatar of its own. */
  mosaic: AvatarEntity[] | null;
  group: boolean;
  online: boolean;
  label: Etiquette | '';
  mention: boolean;
  line: Line;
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

function viewOf(app: App, ui: Ui, chat: Chat): ChatRowView {
  const group = isGroup(chat);
  const member = (id: UserId): AvatarEntity => {
    const who = id === app.me?.id ? app.me : app.contacts.get(id);
    return { id, name: who?.name || id, avatar: who?.avatar ?? null };
  };
  const line = lineOf(app, chat);
  return {
    id: chat.id,
    name: chat.name || chat.peerId || '',
    face: faceOf(chat),
    mosaic: group && !chat.avatar && chat.members.length > 1 ? chat.members.map(member) : null,
    group,
    online: !group && !!chat.peerId && app.isOnline(chat.peerId),
    label: etiquetteDe(chat),
    mention: mentionNonLue(chat, app.me?.id ?? ''),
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

// ---- Drawing it

/** The row of a conversation as a piece of the list. */
export function chatPiece(app: App, ui: Ui, chat: Chat): Piece {
  const view = viewOf(app, ui, chat);
  return { key: `chat ${chat.id}`, view, draw: () => drawChat(app, ui, view) };
}

/** The row of a conversation. */
export function chatRow(app: App, ui: Ui, chat: Chat): HTMLElement {
  return chatPiece(app, ui, chat).draw();
}

function drawChat(app: App, ui: Ui, view: ChatRowView): HTMLElement {
  const { id, name, label, line, delivery, selected, unread } = view;
  const state = {
    'is-active': view.active,
    'is-unread': unread > 0,
    'is-muted': view.muted,
    'is-selecting': selected !== null,
    'is-selected': selected,
  };
  const flags = el(
    'span',
    { className: 'row__flags' },
    delivery && sign(delivery[0], t(delivery[1]), delivery[2]),
    view.pinned && sign('pin', t('list.pinned')),
    view.muted && sign('bell-off', t('list.muted')),
    el('time', null, view.time),
  );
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
      view.mention && el('span', { className: 'row__mention', title: t('mention.badge'), text: '@' }),
      line.who && el('span', { className: 'row__who', text: line.who }),
      line.icon && icon(line.icon),
      line.tag && el('span', { className: 'row__tag', text: line.tag }),
      words(line.text),
    ),
    end: view.badge && drawBadge(view.badge),
    on: gestures(app, ui, id),
  });
}

/** Mute and pin, at hand while the pointer or the focus is on the row. */
function quickActions(ui: Ui, view: ChatRowView): HTMLElement {
  const buttons = [muteAction(ui, view), pinAction(ui, view)].map(action => {
    const press = (event: Event) => {
      event.stopPropagation();
      action.onSelect();
    };
    return el(
      'button',
      {
        type: 'button',
        className: 'icon-btn icon-btn--small',
        title: action.label,
        'aria-label': action.label,
        on: { click: press },
      },
      icon(action.icon),
    );
  });
  return el('span', { className: 'row__quick' }, buttons);
}

/** Press, right-click and long press. One timer serves all rows, so that never two of them are armed. */
function gestures(app: App, ui: Ui, id: string): RowParts['on'] {
  const release = () => {
    if (ui._rowPress !== null) window.clearTimeout(ui._rowPress);
    ui._rowPress = null;
  };
  const openMenu = (event: unknown) => {
    const chat = app.chats.get(id);
    if (chat) ui.chatContextMenu(event, chat);
  };
  return {
    click: () => {
      if (ui.selectionMode) return ui.toggleSelection(id);
      if (!ui._rowPressFired) return ui.openChat(id);
      ui._rowPressFired = false;
    },
    contextmenu: (event: MouseEvent) => {
      event.preventDefault();
      if (ui.selectionMode) ui.toggleSelection(id);
      // A long press ends with this event on some devices: its menu is open already
      else if (!ui._rowPressFired) openMenu(event);
    },
    pointerdown: ({ pointerType, currentTarget }: PointerEvent) => {
      release();
      ui._rowPressFired = false;
      if (ui.selectionMode || pointerType === 'mouse') return;
      ui._rowPress = window.setTimeout(() => {
        ui._rowPress = null;
        ui._rowPressFired = true;
        navigator.vibrate?.(15);
        openMenu({ currentTarget });
      }, LONG_PRESS);
    },
    pointerup: release,
    pointerleave: release,
    pointermove: release,
    pointercancel: release,
  };
}
