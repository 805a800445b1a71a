/** The messages of a conversation: the loaded ones in memory, all of them on disk. */
import { texteOuvert } from '../extras/capsule.ts';
import { db, STORES, type Value } from '../transport/db.ts';
import { type ChatId, markOf, randomId, type UserId } from '../transport/protocol.ts';
import { joinThread, leaveThreads, placeAnswers } from './answers.ts';
import { keepChat, keepChatSoon } from './chats.ts';
import { isAhead } from './clocks.ts';
import { isDated, nameDated } from './dated.ts';
import { fallsBack, merged } from './merging.ts';
import { Queues } from './queues.ts';
import { checkQuotes } from './quotes.ts';
import type { App } from './store.ts';
import type { Chat, LastMessage, Message, SystemMessageOptions } from './types.ts';

/** Messages read when a conversation is opened. */
const PAGE = 400;
const ARGUMENTS = 10_000;

/** What reads or rewrites the stored messages of one conversation waits its turn, so that no stale row reaches the memory. */
export const rows = new Queues();

/** Loaded lists that begin with the conversation's first message. */
const complete = new WeakSet<Message[]>();
/** How many unread messages stand before the loaded ones of a list. */
const unreadBefore = new WeakMap<Message[], number>();

/** Messages that had been read when they were loaded; `readByMe` tells of the others. */
const formerlyRead = new WeakSet<Message>();

/** Where a message stands among others. */
type Place = Pick<Message, 'ts' | 'id'>;

/** Whether `a` stands after `b`, on screen as on disk. */
export const follows = (a: Place, b: Place) => a.ts > b.ts || (a.ts === b.ts && a.id > b.id);

/** Where a message belongs in a loaded list, or the place behind it. New messages belong near the end. */
function placeOf(list: Message[], message: Message): number {
  let place = list.length;
  while (place > 0 && follows(list[place - 1]!, message)) place -= 1;
  return place;
}

/**
 * The newest messages before a place in a conversation or (null) among all, oldest first. A page may end within one instant: any number
 * of messages can claim the same.
 */
export async function readPage(
  chatId: ChatId | null,
  { ts, id }: Place,
  limit: number,
): Promise<{ page: Message[]; first: boolean }> {
  const index = chatId === null ? 'ts' : 'chatTs';
  const keyOf = (ts: number) => (chatId === null ? ts : [chatId, ts]);
  if (!id) {
    const range = IDBKeyRange.bound(keyOf(-Infinity), keyOf(ts), false, true);
    const last = await db.lastOf(STORES.MESSAGES, index, range, limit);
    if (last.page.length || last.first) return last;
  }
  const page: Message[] = [];
  const range = IDBKeyRange.bound(keyOf(-Infinity), keyOf(ts));
  await db.openCursorReverse(STORES.MESSAGES, index, range, limit, message => page.push(message), id);
  return { page: page.reverse(), first: page.length < limit };
}

/** The place before all messages of an instant. */
export const startOf = (ts: number): Place => ({ ts, id: '' });

export async function openChat(app: App, chatId: ChatId): Promise<Message[]> {
  const { unread: before = 0 } = app.chats.get(chatId) ?? {}; // whoever opens it has it counted as read before its turn comes
  return (
    app.messages.get(chatId) ??
    rows.inOrder(chatId, async () => {
      const loaded = app.messages.get(chatId);
      if (loaded) return loaded;
      const { unread: now = 0, late = [] } = app.chats.get(chatId) ?? {};
      const unread = Math.max(before, now);
      const { page, first } = await readPage(chatId, startOf(Infinity), PAGE);
      await Promise.all([placeAnswers(page), checkQuotes(app, page)]);
      if (first) complete.add(page);
      const received = page.filter(message => app.isNews(message));
      unreadBefore.set(page, unread - received.length);
      const inTime = received.filter(({ id }) => !unread || !late.includes(id)); // where nothing is unread, they have been read too
      for (const message of inTime.slice(0, Math.max(0, received.length - unread))) formerlyRead.add(message);
      app.messages.set(chatId, page);
      return page;
    })
  );
}

export function messagesOf(app: App, chatId: ChatId): Message[] {
  return app.messages.get(chatId) ?? [];
}

/** What the user has not read of the loaded messages. What was written hours ago and came late stands among others that he has. */
export const unreadOf = (app: App, chatId: ChatId): Message[] =>
  messagesOf(app, chatId).filter(message => app.isNews(message) && !message.readByMe && !formerlyRead.has(message));

export function lastMessageOf(app: App, chatId: ChatId): Message | LastMessage | null {
  return app.messages.get(chatId)?.at(-1) ?? app.chats.get(chatId)?.lastMessage ?? null;
}

/** Loads the messages before an instant, or before the first loaded one if it is of that instant. */
export async function loadOlder(app: App, chatId: ChatId, beforeTs: number, limit = 100): Promise<number> {
  await app.openChat(chatId);
  return rows.inOrder(chatId, async () => {
    const oldest = app.messages.get(chatId)?.[0];
    const { page, first } = await readPage(chatId, oldest?.ts === beforeTs ? oldest : startOf(beforeTs), limit);
    await Promise.all([placeAnswers(page), checkQuotes(app, page)]);
    const list = app.messages.get(chatId);
    if (!list) return 0;
    if (first) complete.add(list);
    return putInFront(app, list, page);
  });
}

const isReceived = (app: App, { senderId, system }: Message) => senderId !== app.me?.id && !system;

/** What comes in front of a list was read long ago, but for its newest where more was unread than had been loaded. */
function markAsRead(app: App, list: Message[], older: Message[]): void {
  let unread = unreadBefore.get(list) ?? 0;
  for (const message of older.toReversed()) {
    if (!isReceived(app, message)) continue;
    if (unread <= 0) message.readByMe = true;
    else if (app.isNews(message)) unread -= 1;
  }
  unreadBefore.set(list, unread);
}

/** Loads the history back to a stored message and a page before it. All that lies between is read at once. */
export async function loadBackTo(app: App, chatId: ChatId, msgId: string): Promise<void> {
  const [[oldest], wanted] = [await app.openChat(chatId), await db.get(STORES.MESSAGES, msgId)];
  if (wanted?.chatId !== chatId || !oldest || !follows(oldest, wanted)) return;
  await rows.inOrder(chatId, async () => {
    const list = app.messages.get(chatId);
    if (!list?.[0]) return;
    const range = IDBKeyRange.bound([chatId, wanted.ts], [chatId, list[0].ts]);
    const page = await db.range(STORES.MESSAGES, 'chatTs', range);
    await Promise.all([placeAnswers(page), checkQuotes(app, page)]);
    putInFront(app, list, page);
  });
  await app.loadOlder(chatId, wanted.ts);
}

/** Puts what was read in front of the loaded messages, and says how many were new. */
function putInFront(app: App, list: Message[], page: readonly Message[]): number {
  const loaded = new Set(list.map(message => message.id));
  const older = page.filter(message => !loaded.has(message.id));
  markAsRead(app, list, older);
  // A call takes only so many arguments
  for (let end = older.length; end > 0; end -= ARGUMENTS) list.unshift(...older.slice(Math.max(0, end - ARGUMENTS), end));
  return older.length;
}

/** Whether a message shows this text, given in lower case. */
export function holds({ text, capsule, attachment, contact, position }: Message, wanted: string): boolean {
  return [text, texteOuvert(capsule), attachment?.name, contact?.name, position?.label].join(' ').toLowerCase().includes(wanted);
}

const ID_SIGN = 6;

/** What an id ends in when this author has made it. */
const signOf = (start: string, authorId: UserId): string => markOf(start + authorId, ID_SIGN);

/**
 * The id of a new message. It tells its author from others: everybody in a group knows the ids, and whoever sends a message under that
 * of another one would get what people answer to that.
 */
export function messageId(authorId: UserId): string {
  const start = randomId('m').slice(0, -ID_SIGN);
  return start + signOf(start, authorId);
}

/** Whether an id tells this author. Those that former versions have made tell nobody. */
export const isMadeBy = (id: string, authorId: UserId): boolean => id.slice(-ID_SIGN) === signOf(id.slice(0, -ID_SIGN), authorId);

/** How a message of the account begins. */
export function ownMessage(app: App, chatId: ChatId) {
  const id = messageId(app.me!.id);
  app._mail.begun.add(id);
  return {
    id,
    chatId,
    senderId: app.me!.id,
    ts: Date.now(),
    reactions: {},
    receipts: {},
    state: 'sending',
    outgoing: true,
  } satisfies Partial<Message>;
}

/** The preview of a message: the one rule for every writer of `Chat.lastMessage`. */
export function previewOf(message: Message): LastMessage {
  const { text, kind, ts, senderId, attachment, contact, position, mentions, deleted } = message;
  const preview: LastMessage = {
    text,
    kind,
    ts,
    senderId,
    attachment: attachment ? { name: attachment.name, mime: attachment.mime } : null,
    contact: contact ? { id: contact.id, name: contact.name } : null,
    position: position ? { lat: position.lat, lon: position.lon, label: position.label } : null,
    mentions: mentions?.length ? mentions : null,
    deleted: deleted ?? false,
  };
  for (const field of ['statut', 'capsule', 'etatTache', 'call', 'state', 'outgoing'] as const) {
    if (message[field] != null) Object.assign(preview, { [field]: message[field] });
  }
  return preview;
}

/**
 * Adds or replaces a message, refreshes its conversation and announces it; `change` alters the conversation's record in the same
 * write. In a loaded conversation the message is in the list when this returns, before any wait; a failed write takes it out again.
 */
export async function _appendMessage(app: App, message: Message, change?: (chat: Chat) => void): Promise<Message> {
  const { chatId } = message;
  while (!app.messages.has(chatId)) await app.openChat(chatId);
  const list = app.messages.get(chatId)!;

  const at = list.findLastIndex(({ id }) => id === message.id);
  const former = at < 0 ? null : list.splice(at, 1)[0]!;
  const stored = former ? { ...former, ...message } : message;
  const place = placeOf(list, stored);
  // Older than everything loaded: it comes with the page it belongs to, or that page's other messages would be passed over.
  const shown = place > 0 || !list.length || complete.has(list);
  if (shown || former) list.splice(place, 0, stored);

  try {
    if (isDated(stored)) await nameDated([stored]);
    if (former) {
      const isNew = ([field, value]: [string, unknown]) => value !== former[field as keyof Message];
      const changes = Object.fromEntries(Object.entries(message).filter(isNew));
      const join = (held: Message | undefined) => asKept(app, held ? merged(held, former, changes) : stored);
      await db.change(STORES.MESSAGES, stored, join);
    } else await db.put(STORES.MESSAGES, asKept(app, stored));
  } catch (error) {
    const failed = list.lastIndexOf(stored);
    if (failed >= 0) list.splice(failed, 1);
    if (former) list.splice(placeOf(list, former), 0, former);
    throw error;
  }
  joinThread(list, stored);

  const chat = app.chats.get(chatId);
  // A changed card keeps the date of a clock that is hours ahead, and would stand for all that come until then
  if (chat && !isAhead(stored.ts)) {
    chat.updatedAt = Math.max(chat.updatedAt || 0, stored.ts);
    const last = chat.lastMessage;
    if (!last || isAhead(last.ts) || (stored.ts >= last.ts && isLastOfItsInstant(list, stored))) {
      chat.lastMessage = previewOf(stored);
    }
  }
  if (chat) {
    change?.(chat);
    void keepChatSoon(app, chat); // the next message of a full mailbox need not wait for this one's preview
  }
  app._announce('message', { chatId, message: stored });
  app._announce('chats');
  return stored;
}

/** A preview names its message by time alone; of several at one instant it shows the last. */
const isLastOfItsInstant = (list: Message[], message: Message) => list[placeOf(list, message)]?.ts !== message.ts;

/** `notes` are written with the change, or neither is. */
export async function _patchMessage(
  app: App,
  chatId: ChatId,
  msgId: string,
  patch: Partial<Message>,
  notes?: readonly Value[],
): Promise<Message | null> {
  const loaded = () => messagesOf(app, chatId).findLast(({ id }) => id === msgId);
  const held = loaded();
  if (held) return patchLoaded(app, held, patch, notes);
  return rows.inOrder(chatId, async () => {
    const stored = loaded() ? undefined : await db.get(STORES.MESSAGES, msgId);
    const arrived = loaded();
    if (arrived) return patchLoaded(app, arrived, patch, notes);
    if (stored?.chatId !== chatId) return null;
    await write(app, stored, patch, notes);
    if ('text' in patch) app._announce('message-update', { chatId, message: stored }); // a search may show it
    return stored;
  });
}

async function patchLoaded(app: App, message: Message, patch: Partial<Message>, notes?: readonly Value[]): Promise<Message> {
  const show = () => app._announce('message-update', { chatId: message.chatId, message });
  try {
    const writing = write(app, message, patch, notes);
    if (notes && patch.reactions) show(); // a press is answered at once: the notes for a large group take the disk a while
    await writing;
  } finally {
    show(); // a screen may have shown what was refused
  }
  return message;
}

/** Shows what has become of a message where that can't be written: it is so all the same. */
export function showChange(app: App, chatId: ChatId, msgId: string, patch: Partial<Message>): void {
  const message = messagesOf(app, chatId).findLast(({ id }) => id === msgId);
  if (!message) return;
  change(message, patch);
  app._announce('message-update', { chatId, message });
}

/** Changes a message in memory; returns what undoes that, but for what has been changed once more since. */
function change(message: Message, patch: Partial<Message>): () => void {
  const former = { ...message };
  Object.assign(message, patch);
  if (patch.state && fallsBack(former.state, patch.state)) message.state = former.state;
  return () => {
    for (const field of Object.keys(patch) as (keyof Message)[]) {
      if (message[field] !== patch[field]) continue;
      if (field in former) Object.assign(message, { [field]: former[field] });
      else delete message[field];
    }
  };
}

/** The disk holds no message as waiting whose envelopes it lacks: the next page sends it once more. */
const asKept = (app: App, message: Message): Message =>
  message.state === 'queued' && app._mail.isUnkept(message.id) ? { ...message, state: 'sending' } : message;

/** What cannot be written has not happened: who asked for it, or sent it, comes again. */
async function write(app: App, message: Message, patch: Partial<Message>, notes?: readonly Value[]): Promise<void> {
  const former = { ...message };
  const undo = change(message, patch);
  let kept: Message | undefined;
  try {
    const join = (stored: Message | undefined) => {
      kept = stored && merged(stored, former, patch);
      return kept && asKept(app, kept);
    };
    await db.change(STORES.MESSAGES, message, join, notes);
  } catch (error) {
    undo();
    throw error;
  }
  if (!kept) return; // another page has taken it away

  const chat = app.chats.get(message.chatId);
  const preview = chat?.lastMessage;
  if (!preview || preview.ts !== message.ts || preview.senderId !== message.senderId) return;
  if (!isLastOfItsInstant(messagesOf(app, message.chatId), message)) return;
  const renewed = previewOf(kept);
  if (JSON.stringify(renewed) === JSON.stringify(preview)) return;
  chat.lastMessage = renewed;
  await keepChat(app, chat); // the message itself is written
}

export function _systemMessage(
  app: App,
  chat: Chat,
  text: string,
  { silent = false, kind = 'system', call, id = randomId(kind === 'call' ? 'call' : 'sys') }: SystemMessageOptions = {},
): Message {
  const note: Message = {
    id,
    chatId: chat.id,
    senderId: app.me!.id,
    ts: Date.now(),
    kind,
    text,
    system: kind === 'system',
    state: 'read',
  };
  if (call) note.call = call;
  const written = silent ? db.put(STORES.MESSAGES, note) : app._appendMessage(note);
  written.catch(error => console.warn('[kelvo] note non enregistrée', error));
  return note;
}

/** Shows a message as another page has stored it; without `stored`, it has deleted the message. */
export function takeUpMessage(app: App, chatId: ChatId, id: string, stored: Message | undefined): void {
  const list = app.messages.get(chatId);
  if (!list) return;
  const at = list.findLastIndex(message => message.id === id);
  if (!stored) {
    if (at >= 0) list.splice(at, 1);
    leaveThreads(list, new Set([id]));
    app._announce('messages-purges', { chatId, n: 1 });
  } else if (at >= 0) {
    renew(list[at]!, stored);
    app._announce('message-update', { chatId, message: list[at]! });
  } else {
    joinThread(list, stored);
    const place = placeOf(list, stored);
    if (place === 0 && list.length && !complete.has(list)) return; // it comes with its page
    list.splice(place, 0, stored);
    app._announce('message', { chatId, message: stored });
  }
}

/** Gives a record in use the content of a newer one: whoever holds it sees the change. */
export function renew<T extends object>(record: T, newer: T): void {
  for (const key of Object.keys(record)) if (!(key in newer)) delete record[key as keyof T];
  Object.assign(record, newer);
}

/** A message as it is loaded, else as it is stored. Its conversation, when known, can save the reading. */
export async function findMessage(app: App, chatId: ChatId | null, msgId: string): Promise<Message | undefined> {
  const loaded = (id: ChatId) => messagesOf(app, id).findLast(message => message.id === msgId);
  const held = chatId === null ? undefined : loaded(chatId);
  if (held) return held;
  const stored = await db.get(STORES.MESSAGES, msgId);
  return stored && (loaded(stored.chatId) ?? stored);
}

/** Parts the id of a message from its author's, where another author's had taken the id: all members of a group know it. */
export const ASIDE = '~';

/** The message that its author calls `msgId`; its conversation as for `findMessage`. */
export async function messageBy(
  app: App,
  authorId: UserId,
  msgId: string,
  chatId: ChatId | null = null,
): Promise<Message | undefined> {
  const message = await findMessage(app, chatId, msgId);
  return message && message.senderId !== authorId ? findMessage(app, chatId, msgId + ASIDE + authorId) : message;
}

/** Changes a message after reading it, one change after the other: what two of them add is never lost. `notes` as for `_patchMessage`. */
export function changeMessage(
  app: App,
  chatId: ChatId | null,
  msgId: string,
  change: (message: Message) => Partial<Message> | null,
  notes?: readonly Value[],
): Promise<void> {
  return app._mail.states.inOrder(msgId, async () => {
    const message = await findMessage(app, chatId, msgId);
    const patch = message && change(message);
    if (patch) await app._patchMessage(message.chatId, msgId, patch, notes);
  });
}
