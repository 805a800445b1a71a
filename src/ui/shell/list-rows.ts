// The parts that all rows of the lists share.
import type { App } from '../../core/store/store.ts';
import type { Chat } from '../../core/store/types.ts';
import { isGroupChat, type UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { type AvatarEntity, type Child, type ElProps, el, icon } from '../kit/dom.ts';
import type { Piece } from './list-drawing.ts';
import type { Ui } from './ui.ts';

const LONG_PRESS = 480;

interface RowParts {
  className?: string;
  dataset?: Record<string, string>;
  before?: Child;
  picture: Child;
  title: Child;
  /** What a screen reader says of the whole row; a row with it can be pressed. */
  label?: string;
  pressed?: boolean | null;
  flags?: Child;
  line: HTMLElement;
  end?: Child;
  actions?: Child;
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

/** Press, right-click and long press. One timer serves all rows of a kind, so that never two of them are armed. */
export function gestures(
  ui: Ui,
  kind: 'row' | 'contact',
  onPress: () => unknown,
  onHold: (event: unknown) => unknown,
): ElProps['on'] {
  const timer = `_${kind}Press` as const;
  const fired = `_${kind}PressFired` as const;
  const release = () => {
    if (ui[timer] !== null) window.clearTimeout(ui[timer]);
    ui[timer] = null;
  };
  return {
    click: () => {
      if (!ui[fired]) return onPress();
      ui[fired] = false;
    },
    contextmenu: (event: MouseEvent) => {
      event.preventDefault();
      if (!ui[fired]) onHold(event); // a long press ends with this event on some devices
    },
    pointerdown: ({ pointerType, currentTarget }: PointerEvent) => {
      release();
      ui[fired] = false;
      if (ui.selectionMode || pointerType === 'mouse') return;
      ui[timer] = window.setTimeout(() => {
        ui[timer] = null;
        ui[fired] = true;
        navigator.vibrate?.(15);
        onHold({ currentTarget });
      }, LONG_PRESS);
    },
    pointerup: release,
    pointerleave: release,
    pointermove: release,
    pointercancel: release,
  };
}

/** Where a menu opens, and whether the finger that asked for it is still down. */
export interface MenuPlace {
  x: number;
  y: number;
  isPressed: boolean;
}

/** Where the pointer is, or beside the row that a finger holds. To be asked at once: an event soon forgets its row. */
export function menuPlace(event: unknown): MenuPlace {
  const { clientX, clientY, currentTarget } = event as Partial<MouseEvent>;
  const row = (currentTarget as Element | null | undefined)?.getBoundingClientRect();
  return {
    x: clientX || (row ? row.left + 24 : 40),
    y: clientY || (row ? row.top + row.height / 2 : 80),
    isPressed: !(event instanceof Event),
  };
}

/** Ends with the next press or key: what was asked for before it and comes only then would be in its way. */
export function untilNextPress(): AbortSignal {
  const next = new AbortController();
  const { signal } = next;
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, () => next.abort(), { signal, capture: true });
  return signal;
}

/** A person's words: each in the direction of its own script. */
export const words = (...content: Child[]) => el('span', { dir: 'auto' }, ...content);

/** A small sign with a name. */
export const sign = (name: string, title: string, className = '') =>
  el('span', { className, title, role: 'img', 'aria-label': title }, icon(name));

export const presenceDot = () => el('span', { className: 'presence', title: t('conn.online') });
export const groupMark = () => el('span', { className: 'group-mark', title: t('nav.groups') }, icon('group'));

export function sectionLabel(key: string, text: string, dataset: Record<string, string> = {}): Piece {
  return { key: `label ${key}`, view: text, draw: () => el('h2', { className: 'section-label', dataset, text }) };
}

/** Rows under a title, which is a key of the dictionary; nothing without rows. */
export const section = (label: string, rows: Piece[], title = t(label)): Piece[] =>
  rows.length ? [sectionLabel(label, title), ...rows] : [];

export const firstWord = (text: string) => text.trim().split(/\s+/)[0]!;

export const isGroup = ({ id, type }: Chat) => type === 'group' || isGroupChat(id);

export const groupsOf = (app: App) => app.chatsList().filter(({ type }) => type === 'group');

/** What the avatar of a conversation is drawn from. */
export const faceOf = (chat: Chat): AvatarEntity =>
  isGroup(chat)
    ? { id: chat.id, name: chat.name, avatar: chat.avatar, type: 'group' }
    : { id: chat.peerId ?? chat.id, name: chat.name, avatar: chat.avatar };

export const chatName = (chat: Chat) => chat.name || chat.peerId || '';

/** The members, where a group has no avatar of its own. */
export function mosaicOf({ me, contacts }: App, chat: Chat): AvatarEntity[] | null {
  if (!isGroup(chat) || chat.avatar || chat.members.length < 2) return null;
  const member = (id: UserId): AvatarEntity => {
    const who = id === me?.id ? me : contacts.get(id);
    return { id, name: who?.name || id, avatar: who?.avatar ?? null };
  };
  return chat.members.map(member);
}
