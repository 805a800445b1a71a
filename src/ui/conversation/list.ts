// Draws the messages: which of them, between which marks, and only what has changed.
import { messageExpire } from '../../core/extras/statuts.ts';
import { leaveEnded } from '../../core/store/answers.ts';
import { follows } from '../../core/store/messages.ts';
import type { Message } from '../../core/store/types.ts';
import { getLanguage, t } from '../../i18n/index.ts';
import { $$, arrange, dayLabel, el, startOfDay, takeOver } from '../kit/dom.ts';
import { albumsOf } from './albums.ts';
import { isWaiting } from './attachments.ts';
import type { ChatView } from './chat.ts';
import { followReply } from './composer.ts';
import { FOLLOW_UP_WINDOW } from './constants.ts';
import { nextChange, rowOf } from './kinds.ts';
import { type Neighbourhood, nameOf, unshowable } from './message.ts';
import { keepPlace, type Mark } from './place.ts';
import { shownAlready } from './send-attachments.ts';

/** A thousand arriving messages do not redraw the list a thousand times. */
const PAUSE = 50;
/** The pause is at least this many times as long as the drawing before it: a busy device keeps most of its time. */
const PAUSE_SHARE = 4;
/** A page that is frozen in the middle measures hours, and would show nothing new for as long. */
const PAUSE_MAX = 3000;
/** Messages drawn at first. */
const DRAWN = 40;
/** Characters that are added to a drawing at once, beside one message: however much people write, it takes no longer. */
const ADDED_TEXT = 20_000;
/** A long way through the history does not slow every redraw: what is left far behind goes, and comes back by scrolling. */
const DRAWN_MAX = 300;
const DRAWN_TEXT_MAX = 300_000;
/** Nothing opens a second early. */
const CLOCK_MARGIN = 1000;
/** A timer stands still while the device sleeps: at least so often, the clock itself is asked. */
const LOOK_EVERY = 30_000;

/** An element of the list, and what it was drawn from. */
interface Drawn {
  /** A message, or those of an album. */
  pieces: readonly Message[];
  /** Null when it has to be drawn again. */
  look: readonly unknown[] | null;
  element: HTMLElement;
}

/** A place in a conversation; a message stands at its own. The time alone does not tell it: a thousand may have the same. */
export type Place = Pick<Message, 'ts' | 'id'>;
const START: Place = { ts: Number.NEGATIVE_INFINITY, id: '' };
const END: Place = { ts: Number.POSITIVE_INFINITY, id: '' };

/** What stands in the list, and from what it was drawn. */
export class Drawing {
  readonly chatId: string | null;
  /** What every message is drawn with, beside its own content. */
  surroundings: unknown[] = [];
  /** By the id of each message. */
  messages = new Map<string, Drawn>();
  days = new Map<number, HTMLElement>();
  marker: HTMLElement | null = null;
  /** The time of the newest message; null until the conversation is loaded. */
  newest: number | null = null;
  /** The message that a screen reader was last told of. */
  announced: string | null = null;
  /** Where the drawn messages begin and end: a long history in memory slows nothing. Null until there are any. */
  since: Place | null = null;
  until: Place = END;
  /** Whether the newest message is among them. */
  showsEnd = true;
  /** Whether the reader is at the end, and stays there when the room for the list changes. */
  isAtEnd = true;
  /** Since when the list glides to its end by itself; null when it does not. */
  glidesSince: number | null = null;
  /** The reader holds the scrollbar. */
  isDragged = false;
  /** Runs from the reader's last scroll until the day's date fades; undefined until the list first moves. */
  dayTimer: ReturnType<typeof setTimeout> | null | undefined;
  /** What a reader who is not at the end has before them. */
  marks: Mark[] = [];
  /** The size of the list when this was noted. */
  room = '';
  /** Until then it is not drawn again. */
  restsUntil = 0;
  /** Nor until then: a finger is on one of its buttons, which must not glide away from under it. */
  heldUntil = 0;
  /** The conversation's first message is loaded. */
  isWhole = false;

  constructor(chatId: string | null = null) {
    this.chatId = chatId;
  }
}

/** So many listed messages before or after an index, or fewer where they are long: how far to draw from there. */
export function placeAway(messages: readonly Message[], index: number, count: number, textMax = ADDED_TEXT): Place {
  const step = Math.sign(count);
  let [found, length, reached] = [0, 0, messages[index]];
  for (let at = index + step; messages[at]; at += step) {
    const msg = messages[at]!;
    if (isListed(msg)) {
      length += (msg.text?.length ?? 0) + (rowOf(msg).weight?.(msg) ?? 0);
      if (found === Math.abs(count) || (found && length > textMax)) return reached!;
      found += 1;
    }
    reached = msg;
  }
  return step > 0 ? END : (reached ?? START);
}

/** How far a drawing may reach that begins (1) or ends (-1) beside an index. */
export function farthest(messages: readonly Message[], index: number, step: 1 | -1): Place {
  if (isSelecting()) return step > 0 ? END : START;
  return placeAway(messages, index, step * DRAWN_MAX, DRAWN_TEXT_MAX);
}

/** Whether a message stands in the list: replies in a thread stand beside it, expired statuses nowhere. */
export const isListed = (msg: Message) => !msg.threadId && !rowOf(msg).isHidden && !messageExpire(msg);

/** Whether a message continues what its sender said just before, in the list. */
export function isFollowUp(previous: Message | undefined, msg: Message | undefined): boolean {
  return (
    !!previous &&
    !!msg &&
    isListed(previous) &&
    isListed(msg) &&
    previous.senderId === msg.senderId &&
    !previous.system &&
    !msg.system &&
    previous.kind === msg.kind &&
    msg.ts - previous.ts <= FOLLOW_UP_WINDOW &&
    startOfDay(previous.ts) === startOfDay(msg.ts)
  );
}

export function isFollowUpAt(list: readonly Message[], index: number): boolean {
  return index > 0 && isFollowUp(list[index - 1], list[index]);
}

export function isLastOfGroupAt(list: readonly Message[], index: number): boolean {
  return !isFollowUp(list[index], list[index + 1]);
}

/** Redraws the list soon; several calls cost one redraw. With `force`, every message is drawn anew. */
export function renderMessages(view: ChatView, force = false): void {
  if (!view.chatId) return;
  if (force) drawAnew(view._drawing);
  else if (view.renderScheduled) return;
  view.renderScheduled = true;
  const redraw = () => {
    const wait = force ? 0 : pauseLeft(view);
    if (wait > 0) {
      setTimeout(redraw, Math.min(wait, PAUSE)); // the finger may be lifted earlier
      return;
    }
    view.renderScheduled = false;
    view._renderMessages();
  };
  queueMicrotask(redraw);
}

/**
 * Whether a film of the list fills the screen: if its element were exchanged, it would drop out of that. The list is drawn when
 * the film gives the screen back; another conversation is drawn at once.
 */
function isCovered(view: ChatView): boolean {
  const film = document.fullscreenElement;
  if (!film || !view.nodes.messages.contains(film) || view._drawing.chatId !== view.chatId) return false;
  (film as HTMLElement).onfullscreenchange = () => view.renderMessages();
  return true;
}

function drawAnew({ messages }: Drawing): void {
  for (const drawn of messages.values()) drawn.look = null;
}

const pauseLeft = ({ _drawing: { restsUntil, heldUntil } }: ChatView) => Math.max(restsUntil, heldUntil) - performance.now();

/** Notes a drawing that has just ended, and what the next frame takes because of it. */
function rest(drawing: Drawing, begin: number): void {
  const took = performance.now() - begin;
  const pause = (cost: number) => {
    drawing.restsUntil = performance.now() + Math.min(Math.max(PAUSE, PAUSE_SHARE * cost), PAUSE_MAX);
  };
  pause(took);
  requestAnimationFrame(() => {
    const frame = performance.now();
    setTimeout(() => pause(took + performance.now() - frame));
  });
}

/** Draws the list; keeps the reader's place unless told to show the end. */
export function _renderMessages(view: ChatView, forceScroll = false): void {
  const { app, chatId, nodes } = view;
  if (!chatId || isCovered(view)) return;
  const begin = performance.now();
  const isOther = view._drawing.chatId !== chatId;
  if (isOther) view._drawing = new Drawing(chatId);
  const held = app.messagesOf(chatId);
  leaveEnded(held);
  const messages = shownAlready(view, held);
  const { _drawing: drawing } = view;
  if (forceScroll) Object.assign(drawing, { since: null, until: END });
  else keepBounds(view, messages);
  if (messages.length) drawing.since ??= placeAway(messages, messages.length, -DRAWN);
  const change = () => {
    view._renderStatut();
    const blocks: Block[] = drawDays(view, messages);
    const leaving = view._zoneEnvoisLocaux();
    if (leaving && drawing.until === END) blocks.push({ element: leaving });
    // Nothing is said of a conversation that is still being read
    if (messages.every(msg => messageExpire(msg)) && !leaving && app.messages.has(chatId)) {
      blocks.push({ element: el('p', { className: 'empty-list', text: 'Aucun message. Dites bonjour 👋' }) });
    }
    for (const { element, children } of blocks) if (children) arrange(element, children);
    arrange(
      nodes.messages,
      blocks.map(({ element }) => element),
    );
    moveTabStop(nodes.messages);
    drawing.showsEnd = drawing.until === END;
  };
  keepPlace(view, change, forceScroll || isOther);
  rest(drawing, begin);
  announce(view, messages);
  view._paintSearchState();
  view._updateScrollDown();
  const { scrollHeight, clientHeight } = nodes.messages;
  if (clientHeight && scrollHeight <= clientHeight) void view.loadOlder(); // nobody could scroll to them
  view._planifierOuverturesCapsules();
}

/** The Tab key stops at the last message drawn; from there the arrow keys go to the others. */
function moveTabStop(list: HTMLElement): void {
  const former = list.querySelector<HTMLElement>('.msg__more[tabindex="0"]');
  const last = $$('.msg__more', list).at(-1);
  if (former) former.tabIndex = -1;
  if (last) last.tabIndex = 0;
}

/** However much arrives, a drawing stays within bounds: at the end the oldest messages go, further up the newest wait below. */
function keepBounds(view: ChatView, messages: readonly Message[]): void {
  const { _drawing: drawing } = view;
  const { since, until, isAtEnd } = drawing;
  if (!since) return;
  const first = messages.findIndex(msg => !follows(since, msg));
  const end = farthest(messages, first - 1, 1);
  if (!follows(until, end)) return;
  // Out of sight, only the note of the place tells where the reader is
  if (isAtEnd && view._isAtBottom()) Object.assign(drawing, { since: null, until: END });
  else {
    const last = [...drawing.messages.values()].at(-1)?.pieces.at(-1);
    drawing.until = last && follows(last, end) ? last : end;
  }
}

/** While a text is selected, nothing that it may reach to goes away. */
const isSelecting = () => getSelection()?.isCollapsed === false;

/** Tells a screen reader what has arrived: the list itself changes too often to be read out. Words taken back are not kept there. */
function announce(view: ChatView, messages: readonly Message[]): void {
  const { app, nodes, _drawing: drawing } = view;
  const last = messages.findLast(msg => isListed(msg) && app.isNews(msg));
  const isNew = drawing.newest !== null && !!last && last.ts > drawing.newest;
  drawing.newest = last?.ts ?? (app.messages.has(view.chatId!) ? 0 : null);
  if (isNew) drawing.announced = last.id;
  const msg = drawing.announced ? messages.findLast(({ id }) => id === drawing.announced) : undefined;
  const words = msg && !msg.deleted && isListed(msg) ? `${nameOf(view, msg.senderId)} : ${view._quoteText(msg)}` : '';
  if (nodes.arrival.textContent !== words) nodes.arrival.textContent = words;
}

interface Block {
  element: HTMLElement;
  children?: HTMLElement[];
}

/** The blocks of the days, each with its chip, its messages and perhaps the marker. */
function drawDays(view: ChatView, messages: readonly Message[]): Block[] {
  const { _drawing: drawing } = view;
  const draw = drawer(view, messages);
  const albums = albumsOf(view, messages);
  keepWhole(drawing, messages, albums);
  const drawn: Drawing['messages'] = new Map();
  const days: Drawing['days'] = new Map();
  const blocks: Required<Block>[] = [];
  for (const [index, msg] of messages.entries()) {
    if (follows(drawing.since!, msg) || follows(msg, drawing.until) || !isListed(msg)) continue;
    const pieces = albums.get(msg) ?? [msg];
    if (pieces[0] !== msg) continue;
    const day = startOfDay(msg.ts);
    if (!days.has(day)) {
      const element = drawing.days.get(day) ?? dayBlock();
      const chip = element.firstElementChild as HTMLElement;
      const label = dayLabel(day);
      if (chip.textContent !== label) chip.textContent = label;
      days.set(day, element);
      blocks.push({ element, children: [chip] });
    }
    const { children } = blocks.at(-1)!;
    if (pieces.some(({ id }) => id === view.firstUnreadId)) children.push(unreadMarker(view));
    const unit = draw(pieces, isFollowUpAt(messages, index), isLastOfGroupAt(messages, index));
    for (const { id } of pieces) drawn.set(id, unit);
    children.push(unit.element);
  }
  Object.assign(drawing, { messages: drawn, days });
  return blocks;
}

/** A drawing never begins or ends inside an album. */
function keepWhole(drawing: Drawing, messages: readonly Message[], albums: ReturnType<typeof albumsOf>): void {
  const first = messages.find(msg => !follows(drawing.since!, msg));
  drawing.since = (first && albums.get(first)?.[0]) ?? drawing.since;
  if (drawing.until === END) return;
  const last = messages.findLast(msg => !follows(msg, drawing.until));
  drawing.until = (last && albums.get(last)?.at(-1)) ?? drawing.until;
}

/** Draws messages and albums one by one, or gives back the element that shows the same already. */
function drawer(view: ChatView, messages: readonly Message[]) {
  const { _drawing: drawing } = view;
  const surroundings = surroundingsOf(view);
  if (isOther(surroundings, drawing.surroundings)) drawAnew(drawing);
  drawing.surroundings = surroundings;

  const replies = new Map<string, number>();
  for (const { threadId, deleted } of messages) {
    if (threadId && !deleted) replies.set(threadId, (replies.get(threadId) ?? 0) + 1);
  }
  const matches = new Set(view.searchMatches);

  return (pieces: readonly Message[], followUp: boolean, lastOfGroup: boolean): Drawn => {
    const msg = pieces[0]!;
    const former = drawing.messages.get(msg.id);
    const around = { followUp, lastOfGroup, replies: replies.get(msg.id) ?? 0 };
    const search = pieces.some(({ id }) => matches.has(id)) && view.searchQuery;
    const isKept = pieces.every(piece => rowOf(piece).isKept);
    const look = isKept ? [...pieces.flatMap(piece => lookOf(view, piece)), ...Object.values(around), search] : null;
    if (look && former?.look && !isOther(look, former.look)) return { ...former, pieces };
    const drawn = drawSafely(view, pieces, around);
    // Its listeners hold the message that they were made for
    const isSame = former?.pieces[0] === msg && former.pieces.length > 1 === pieces.length > 1;
    return { pieces, look, element: takeOver(isSame ? former.element : null, drawn) };
  };
}

const isOther = (values: readonly unknown[], former: readonly unknown[]) =>
  values.length !== former.length || values.some((value, index) => value !== former[index]);

/** All that shows of a message by itself. Its text, which can be long, is compared as it is. */
function lookOf(view: ChatView, msg: Message): unknown[] {
  const { text, receipts, readByMe, ...others } = msg;
  const { attachment: file } = others;
  const ofFile = file ? [isWaiting(view, file), view._undrawable.has(file.id), view._selectionMedia?.has(msg.id)] : [];
  return [text, nextChange(msg), view.traductions?.get(msg.id), ...ofFile, ...Object.entries(others).flat()];
}

/** What one message throws costs that message alone. */
function drawSafely(view: ChatView, pieces: readonly Message[], around: Neighbourhood): HTMLElement {
  const msg = pieces[0]!;
  try {
    return pieces.length > 1 ? view._noeudAlbum(pieces) : view._messageNode(msg, around);
  } catch (error) {
    console.error(`[kelvo] message ${msg.id} (${msg.kind}) impossible à afficher`, error);
    return unshowable(view, msg);
  }
}

/** Names, pictures, language. */
function surroundingsOf({ app, chatId }: ChatView): unknown[] {
  const { members = [] } = app.chats.get(chatId!) ?? {};
  const people = members.flatMap(id => {
    const { name, avatar } = app.contacts.get(id) ?? {};
    return [name, avatar];
  });
  return [getLanguage(), app.settings.albumsEntete, app.me?.name, app.me?.avatar, members.length, ...people];
}

function dayBlock(): HTMLElement {
  return el('div', { className: 'day-group' }, el('div', { className: 'day-sep' }));
}

function unreadMarker(view: ChatView): HTMLElement {
  const forget = () => {
    view.firstUnreadId = null;
    view.renderMessages();
  };
  const { _drawing: drawing } = view;
  drawing.marker ??= el('button', { type: 'button', className: 'unread-sep', on: { click: forget } });
  drawing.marker.textContent = t('chat.newMessages');
  return drawing.marker;
}

/** Brings one message's element up to date. */
export function updateMessage(view: ChatView, msg: Message): void {
  const { app, chatId, _drawing: drawing } = view;
  if (!chatId || msg.chatId !== chatId) return;
  const chat = app.chats.get(chatId);
  if (chat?.pins?.some(({ msgId }) => msgId === msg.id)) view._renderPinned(chat); // what is deleted goes there too
  if (view.replyTo?.id === msg.id) followReply(view, msg);
  if (drawing.announced === msg.id) announce(view, app.messagesOf(chatId));
  const former = drawing.messages.get(msg.id);
  const isAlbum = !!former && former.pieces.length > 1;
  if (!former?.element.isConnected || isAlbum || rowOf(msg).isShared || pauseLeft(view) > 0 || isCovered(view)) {
    view.renderMessages();
    return;
  }
  const begin = performance.now();
  const messages = app.messagesOf(chatId);
  const index = messages.findLastIndex(({ id }) => id === msg.id);
  const lastOfGroup = index < 0 || isLastOfGroupAt(messages, index);
  const change = () => {
    const drawn = drawer(view, messages)([msg], isFollowUpAt(messages, index), lastOfGroup);
    drawing.messages.set(msg.id, drawn);
    if (drawn.element !== former.element) former.element.replaceWith(drawn.element);
  };
  keepPlace(view, change);
  moveTabStop(view.nodes.messages);
  rest(drawing, begin);
}

/** Moves the progress mark of a file under way. */
export function updateTransferProgress({ nodes }: ChatView, attachmentId: string, ratio: number): void {
  const percentage = Math.round(Math.min(1, Math.max(0, ratio)) * 100);
  for (const element of nodes.messages.querySelectorAll(`[data-transfer="${CSS.escape(attachmentId)}"]`)) {
    const bar = element.closest('.transfer-bar') ?? element.querySelector('.attach-progress__track, .transfer-bar');
    const fill = bar?.querySelector<HTMLElement>('i');
    if (fill) fill.style.width = `${percentage}%`;
    const label = element.querySelector('.attach-progress b');
    if (label) label.textContent = `${percentage} %`;
  }
}

/** Draws again when the clock changes the look of a loaded message: a capsule opens, a deadline passes. */
export function _planifierOuverturesCapsules(view: ChatView): void {
  clearTimeout(view._capsuleTimer ?? undefined);
  view._capsuleTimer = null;
  if (!view.chatId) return;
  let next = Number.POSITIVE_INFINITY;
  for (const msg of view.app.messagesOf(view.chatId)) next = Math.min(next, nextChange(msg) ?? next);
  if (next === Number.POSITIVE_INFINITY) return;
  const look = () => {
    if (Date.now() < next) return _planifierOuverturesCapsules(view);
    view._capsuleTimer = null;
    view.updateEntete(); // the pinned message may be one of them
    view.renderMessages();
    view.ui.renderList(); // and the one that it shows
  };
  view._capsuleTimer = window.setTimeout(look, Math.min(next - Date.now() + CLOCK_MARGIN, LOOK_EVERY));
}
