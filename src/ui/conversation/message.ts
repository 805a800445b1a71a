// The element of a message: its bubble and what stands around it, its reactions and gestures.
import { compterReponses } from '../../core/conversation/fil.ts';
import { categoriePieceJointe } from '../../core/media/attachment-kinds.ts';
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { dmChatId } from '../../core/transport/protocol.ts';
import { t, unbroken } from '../../i18n/index.ts';
import { ligneTraduction } from '../extras/traduction.ts';
import { $$, avatar, button, type Child, el, fmtTime, icon, openActionSheet } from '../kit/dom.ts';
import { cites, words } from './bubble.ts';
import type { ChatView } from './chat.ts';
import { ouvrirFil } from './fil.ts';
import { rowOf } from './kinds.ts';
import { editedMark, quotedText, withPath } from './lines.ts';
import { messageElement } from './place.ts';
import { reactToAll, selectable } from './selection.ts';
import type { MessageAction } from './types.ts';

const LONG_PRESS = 420;
/** A finger that moves less stands still. */
const DRIFT = 12;
const SWIPE_MAX = 76;
const DOUBLE_TAP = 320;

/** Someone's name and picture. Of a contact who was removed his conversation keeps them. */
const personOf = ({ me, contacts, chats }: App, id: string) =>
  id === me?.id ? me : (contacts.get(id) ?? chats.get(dmChatId(me?.id ?? '', id)));

/** Someone's name; empty when nobody told it. */
export function authorOf({ app }: ChatView, id: string): string {
  const { name = '' } = personOf(app, id) ?? {};
  return name === id ? '' : name;
}

export const nameOf = (view: ChatView, id: string) => authorOf(view, id) || id;

/** What a message's element shows of the others. */
export interface Neighbourhood {
  /** It continues what its sender has just said. */
  followUp?: boolean;
  lastOfGroup?: boolean;
  /** Replies in its thread. */
  replies?: number;
}

/** Builds a message's element. */
export function _messageNode(view: ChatView, msg: Message, options: Neighbourhood = {}): HTMLElement {
  const { app, ui, searchMatches, searchIndex } = view;
  const { id, chatId, senderId, deleted } = msg;
  const { followUp = false, lastOfGroup = true, replies = compterReponses(app.messagesOf(chatId), id) } = options;
  const name = nameOf(view, senderId);
  const line = rowOf(msg).line?.(view, msg, name);
  if (line instanceof HTMLElement) return line;
  if (line !== undefined) return el('div', { className: 'sys-msg', dataset: { msg: id } }, line);

  const isMe = senderId === app.me?.id;
  const { marks, control } = selectable(view, msg);
  return speech(view, msg, {
    marks: {
      'is-deleted': deleted,
      'is-follow-up': followUp,
      'is-match': searchMatches.includes(id),
      'is-current-match': searchMatches[searchIndex] === id,
      'is-highlight': ui.highlightId === id,
      ...Object.fromEntries(marks.map(mark => [mark, true])),
    },
    msgId: id,
    isNamed: !isMe && !followUp && app.chats.get(chatId)?.type === 'group',
    parts: [bubble(view, msg), ligneTraduction(view, msg), reactions(view, msg), threadLink(view, msg, replies), control],
    foot: isMe ? view._statusLine(msg) : (lastOfGroup || !!editedMark(msg)) && view._timeLine(msg),
    actions: () => view._actionsFor(msg),
  });
}

interface Speech {
  marks: Record<string, unknown>;
  /** The element stands for this message; an album leaves that to its pieces. */
  msgId?: string;
  /** Whether it says who speaks. */
  isNamed: boolean;
  parts: Child[];
  foot: HTMLElement | false;
  actions: () => MessageAction[];
}

/** Someone's bubble with what stands around it: who speaks, when, and what can be done. */
export function speech(view: ChatView, msg: Message, { marks, msgId, isNamed, parts, foot, actions }: Speech): HTMLElement {
  const { app } = view;
  const { senderId } = msg;
  const name = nameOf(view, senderId);
  const isMe = senderId === app.me?.id;
  const picture = avatar({ id: senderId, name, avatar: personOf(app, senderId)?.avatar }, 'avatar--msg');
  picture.ariaHidden = 'true';
  const column = el(
    'div',
    { className: 'msg__col' },
    isNamed && el('div', { className: 'msg__sender' }, el('bdi', { text: name })),
    parts,
    foot,
  );
  // The last line of the text leaves this much room for it
  if (foot) column.style.setProperty('--foot', JSON.stringify(foot.textContent));
  const element = el(
    'div',
    {
      className: classes('msg', { 'is-me': isMe, ...marks }),
      role: 'group',
      'aria-label': name,
      dataset: msgId ? { msg: msgId } : {},
    },
    picture,
    column,
    tools(view, actions),
  );
  view._wireMessageGestures(element, msg, actions);
  return element;
}

/** A message that cannot be drawn: it says so, and its menu can still delete it. */
export function unshowable(view: ChatView, msg: Message): HTMLElement {
  const element = el(
    'div',
    { className: 'msg is-unshowable', dataset: { msg: msg.id } },
    el('div', { className: 'sys-msg', text: t('chat.unshowable') }),
    tools(view, () => view._actionsFor(msg)),
  );
  view._wireMessageGestures(element, msg, () => view._actionsFor(msg));
  return element;
}

function classes(name: string, marks: Record<string, unknown>): string {
  return [name, ...Object.keys(marks).filter(mark => marks[mark])].join(' ');
}

function bubble(view: ChatView, msg: Message): HTMLElement {
  const { kind, text, attachment, deleted } = msg;
  const isMedia = kind === 'image' || (!!attachment && categoriePieceJointe(attachment) === 'video');
  const marks = {
    'bubble--media': isMedia,
    'bubble--voice': kind === 'voice',
    'bubble--mention': msg.mentions?.some(({ id }) => cites(view, id)),
    'bubble--legende': isMedia && text,
  };
  if (deleted) {
    const words = el('span', { className: 'bubble__texte', text: t('chat.deleted') });
    return el('div', { className: classes('bubble', marks) }, words);
  }
  const content = view._bubbleContent(msg);
  const element = el('div', { className: classes('bubble', marks) }, quote(view, msg), content);
  if (kind === 'text' && !attachment) view._placerApercusLiens(element, text);
  if (attachment && text && !element.querySelector('.bubble__caption')) {
    element.append(words(view, 'bubble__caption', text, new Text(text)));
  }
  if (attachment?.pending && attachment.size > 0 && !element.querySelector('[data-transfer]')) {
    element.append(el('div', { className: 'transfer-bar', dataset: { transfer: attachment.id } }, el('i')));
  }
  return element;
}

function quote(view: ChatView, { replyTo, senderId }: Message): HTMLElement | null {
  if (!replyTo) return null;
  const words = replyTo.isDeleted
    ? el('em', { text: t('chat.deleted') })
    : unbroken(replyTo.text || quotedText(view, replyTo as unknown as Message));
  const isTold = replyTo.isTold && ![view.app.me?.id, replyTo.senderId].includes(senderId); // not by the one who said it
  return el(
    'div',
    { className: 'reply-quote' },
    el(
      'div',
      {},
      el('strong', { dir: 'auto', text: authorOf(view, replyTo.senderId) }),
      isTold && el('small', { text: t('chat.quoteTold', { nom: nameOf(view, senderId) }) }),
    ),
    el('span', { dir: 'auto' }, words),
  );
}

function reactions(view: ChatView, msg: Message): HTMLElement | null {
  return reactionRow(view, Object.entries(msg.reactions ?? {}), emoji => reactToAll(view, [msg], emoji));
}

/** The reactions under a bubble, each with the people who gave it. */
export function reactionRow(
  { app }: ChatView,
  all: readonly [emoji: string, people: string[]][],
  toggle: (emoji: string) => unknown,
): HTMLElement | null {
  const given = all.filter(([, people]) => people.length);
  if (!given.length) return null;
  const chip = ([emoji, people]: [string, string[]]) => {
    const isMine = people.includes(app.me!.id);
    const dataset = { key: emoji };
    const props = {
      type: 'button',
      dataset,
      className: classes('reaction', { 'is-mine': isMine }),
      'aria-pressed': String(isMine),
    };
    return el('button', { ...props, on: { click: () => toggle(emoji) } }, el('span', { text: emoji }), ` ${people.length}`);
  };
  return el('div', { className: 'reactions' }, given.map(chip));
}

function threadLink({ ui }: ChatView, { id, chatId, threadId }: Message, n: number): HTMLElement | null {
  if (threadId || !n) return null;
  const open = () => ouvrirFil(ui, chatId, id);
  return el('button', { type: 'button', className: 'thread-link', on: { click: open } }, icon('chat'), t('fil.reponses', { n }));
}

/** The buttons beside the bubble. The arrow keys go from one message's to the next. */
function tools(view: ChatView, actions: () => MessageAction[]): HTMLElement {
  const tool = (iconName: string, label: string, run: () => unknown) => {
    const control = button(
      iconName,
      label,
      event => {
        event.stopPropagation();
        run();
      },
      'icon-btn icon-btn--small',
    );
    control.tabIndex = -1;
    control.dataset.key = iconName;
    return control;
  };
  const more = tool('more', t('chat.more'), () => openSheet(actions()));
  more.classList.add('msg__more');
  more.addEventListener('keydown', event => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const all = $$('.msg__more', view.nodes.messages);
    all[all.indexOf(more) + step]?.focus();
  });
  const quick = actions().filter(action => action.icon === 'reply' || action.icon === 'emoji');
  return el(
    'div',
    { className: 'msg__tools' },
    quick.map(action => tool(action.icon, action.label, action.run)),
    more,
  );
}

function openSheet(actions: MessageAction[]): void {
  openActionSheet({
    name: t('chat.more'),
    items: actions.map(({ icon, label, danger, run }) => ({ icon, label, danger, onSelect: run })),
  });
}

const vibrate = (ms: number) => navigator.vibrate?.(ms);

/** The finger on a message. */
let press: { id: string; x: number; y: number; timer: number; shift: number; isHeld: boolean; onPlayer: boolean } | null = null;

/**
 * Fingers and right click: a long press opens the actions, a swipe to the right answers, two taps give a thumbs up. A mouse has
 * the tools beside the bubble for that. The element stays while the message changes: its actions are asked for when they are used.
 */
export function _wireMessageGestures(view: ChatView, element: HTMLElement, msg: Message, actions: () => MessageAction[]): void {
  const canReply = () => !msg.deleted;
  let lastTap = Number.NEGATIVE_INFINITY;

  const release = () => {
    clearTimeout(press?.timer);
    press = null;
    element.classList.remove('is-pressing');
    element.style.translate = '';
  };
  /** Some platforms answer a long press with a context menu as well: one sheet is enough. */
  const hold = () => {
    if (press?.isHeld || !messageElement(view, msg.id)) return;
    if (press) {
      clearTimeout(press.timer);
      press.isHeld = true;
      // Where the finger is lifted there lies a choice of the sheet by now
      element.addEventListener('touchend', event => event.preventDefault(), { once: true });
    }
    messageElement(view, msg.id)?.closest('.msg')?.classList.remove('is-pressing');
    openSheet(actions());
  };

  element.addEventListener('pointerdown', ({ target, pointerType, isPrimary, clientX: x, clientY: y }) => {
    release();
    const player = (target as Element).closest('audio, video');
    if (pointerType === 'mouse' || !isPrimary || view._selectionMedia || player?.matches('audio')) return;
    const timer = window.setTimeout(() => {
      vibrate(15);
      hold();
    }, LONG_PRESS);
    press = { id: msg.id, x, y, timer, shift: 0, isHeld: false, onPlayer: !!player };
    element.classList.add('is-pressing');
  });
  element.addEventListener('pointermove', event => {
    if (press?.id !== msg.id || press.isHeld) return;
    const [dx, dy] = [event.clientX - press.x, event.clientY - press.y];
    const isSwipe = press.shift > 0;
    // On a player a finger that moves is looking for a place in the film
    if (!isSwipe && (Math.abs(dy) > DRIFT || dx < -DRIFT || (press.onPlayer && dx > DRIFT))) release();
    else if (isSwipe || (dx > DRIFT && canReply())) {
      clearTimeout(press.timer);
      element.classList.remove('is-pressing');
      press.shift = Math.min(SWIPE_MAX, Math.max(1, dx));
      element.style.translate = `${press.shift}px`;
    }
  });
  element.addEventListener('pointercancel', release);
  element.addEventListener('pointerleave', release);
  element.addEventListener('pointerup', event => {
    if (!press) return;
    const { id, shift, isHeld } = press;
    release();
    if (isHeld || id !== msg.id) return;
    if (shift > DRIFT) {
      vibrate(10);
      if (canReply()) view.setReply(msg);
    } else if (!shift && !(event.target as Element).closest('a, button, video')) {
      const isSecond = event.timeStamp - lastTap < DOUBLE_TAP;
      lastTap = isSecond ? Number.NEGATIVE_INFINITY : event.timeStamp;
      if (!isSecond) return;
      vibrate(12);
      void reactToAll(view, [msg], '👍');
    }
  });
  element.addEventListener('contextmenu', event => {
    // A finger that rests on a photo opens the actions, and no second menu above them
    if (view._selectionMedia || (!press && (event.target as Element).closest('.bubble a, .bubble img, .voice__btn'))) return;
    event.preventDefault();
    hold();
  });
}

/** The hour of a received message, and whether its author has changed what may have been read already. */
export function _timeLine(_view: ChatView, msg: Message): HTMLElement {
  const time = fmtTime(msg.ts);
  return el('div', { className: 'msg__foot', title: withPath(time, msg) }, time, editedMark(msg));
}
