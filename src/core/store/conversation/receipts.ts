/** Who has got and read what, and who is writing now. */
import { db, STORES } from '../../transport/db.ts';
import { type ChatId, T, TYPING_TTL, type UserId } from '../../transport/protocol.ts';
import { ID_MAX, RECEIPT_IDS_MAX } from '../limits.ts';
import { ASIDE, changeMessage } from '../messages.ts';
import type { App } from '../store.ts';
import type { Chat, Message, ReceiptBody, Received, TypingBody } from '../types.ts';

const TYPING_INTERVAL = 4000;
const TYPING_MARGIN = 500;
/** The first receipt leaves at once; what is to be acknowledged within this time after it leaves together. */
const RECEIPTS_TOGETHER = 40;
/** Messages that are not here yet whose receipts are remembered. */
const EARLY_MAX = 1000;
const LEVELS = { delivered: 2, read: 3 };

/**
 * Whether the user has blocked or removed the person of a direct chat. Whatever is sent to someone makes him known again, and who is known
 * may write: only the user's own words do that.
 */
function isShutOut(app: App, { type, peerId }: Chat): boolean {
  const contact = app.findContact(peerId ?? '');
  return type === 'dm' && (!contact || !!contact.blocked);
}

export async function _sendReceipt(
  app: App,
  peerId: UserId,
  chat: Chat,
  ids: string[],
  state: 'delivered' | 'read',
): Promise<void> {
  if (!ids.length || isShutOut(app, chat)) return;
  const mail = app._mail;
  const { receipts } = mail;
  const key = `${peerId} ${chat.id} ${state}`;
  const gathered = receipts.get(key);
  if (gathered) {
    gathered.push(...ids);
    return;
  }
  receipts.set(key, []);
  const next = new Promise<void>(resolve => {
    setTimeout(() => {
      const rest = receipts.get(key) ?? [];
      receipts.delete(key);
      if (app.me) void _sendReceipt(app, peerId, chat, rest, state);
      resolve();
    }, RECEIPTS_TOGETHER);
  });
  const former = mail.receiptsSent;
  mail.receiptsSent = next.then(() => former);
  // A long history that is read at once takes several.
  for (let at = 0; at < ids.length; at += RECEIPT_IDS_MAX) {
    const named = ids.slice(at, at + RECEIPT_IDS_MAX).map(id => id.split(ASIDE)[0]!);
    const body: ReceiptBody = { kind: 'receipt', state, ids: named, chatId: chat.id };
    await app._emit(peerId, T.RECEIPT, body, { queue: true, mirror: true });
  }
}

/** The messages are read together: most receipts change all that they name, and one that is made up changes none. */
export async function _receiveReceipt(app: App, fromId: UserId, body: Received<ReceiptBody>): Promise<void> {
  if (!Array.isArray(body.ids)) return;
  const state = body.state === 'read' ? 'read' : 'delivered';
  const named = new Set(body.ids.slice(0, RECEIPT_IDS_MAX).filter(id => typeof id === 'string' && id.length <= ID_MAX));
  // Noted before the disk is asked: another device's copy of a message may come meanwhile, and takes them
  const { earlyReceipts } = app._mail;
  for (const id of named) {
    const theirs = earlyReceipts.get(id) ?? new Map<UserId, typeof state>();
    earlyReceipts.set(id, theirs);
    if (theirs.get(fromId) !== 'read') theirs.set(fromId, state);
  }
  const messages = await db.getMany(STORES.MESSAGES, [...named]);
  for (const [id] of earlyReceipts) if (earlyReceipts.size > EARLY_MAX) earlyReceipts.delete(id);
  for (const message of messages) {
    if (!message || !acknowledge(app, message, fromId, state)) continue;
    await changeMessage(app, message.chatId, message.id, held => acknowledge(app, held, fromId, state));
  }
  for (const message of messages) if (message) earlyReceipts.delete(message.id); // not before: the disk may have refused it
}

/** A message reaches a level when its last recipient does, maybe by a receipt of the next level. */
function acknowledge(app: App, message: Message, fromId: UserId, state: 'delivered' | 'read'): Partial<Message> | null {
  if (message.senderId !== app.me?.id) return null;
  const receipts = new Map(Object.entries(message.receipts ?? {}));
  const levelOf = (id: UserId) => LEVELS[receipts.get(id)!] ?? 0;
  const isHigher = LEVELS[state] > levelOf(fromId);
  if (isHigher) receipts.set(fromId, state);
  const chat = app.chats.get(message.chatId);
  const recipients = [fromId, ...(chat ? app._recipients(chat) : [])];
  const reached = (['read', 'delivered'] as const).find(level => recipients.every(id => levelOf(id) >= LEVELS[level]));
  // Of the last two, each page of the browser may have got one: none of them knew then that the level was reached
  if (!isHigher && (!reached || message.state === reached)) return null;
  return { receipts: Object.fromEntries(receipts), ...(reached && { state: reached }) };
}

export async function setTyping(app: App, chatId: ChatId, state: boolean): Promise<void> {
  const chat = app.chats.get(chatId);
  if (!app.settings.typingIndicators || !chat || isShutOut(app, chat)) return;
  const now = Date.now();
  if (state && now - (app._lastTypingSent.get(chatId) ?? 0) < TYPING_INTERVAL) return;
  app._lastTypingSent.set(chatId, now);
  const body: TypingBody = { kind: 'typing', state, chatId, groupId: chat.groupId };
  for (const peerId of app._recipients(chat)) void app._emit(peerId, T.TYPING, body, { queue: false });
}

export function _receiveTyping(app: App, fromId: UserId, body: Received<TypingBody>): void {
  if (!app.settings.typingIndicators) return;
  const chatId = app._chatIdFor(fromId, body);
  if (body.groupId && !app.chats.get(chatId)?.members.includes(fromId)) return;
  const key = `${chatId} ${fromId}`;
  const change = (started: boolean) => {
    clearTimeout(app._typingTimers.get(key));
    app._typingTimers.delete(key);
    const typing = app.typing.get(chatId) ?? new Map<UserId, number>();
    typing.delete(fromId);
    if (started) {
      typing.set(fromId, Date.now() + TYPING_TTL);
      app._typingTimers.set(key, setTimeout(change, TYPING_TTL + TYPING_MARGIN, false));
    }
    if (typing.size) app.typing.set(chatId, typing);
    else app.typing.delete(chatId);
    app._announce('typing', { chatId });
  };
  change(Boolean(body.state));
}

export function typingIn(app: App, chatId: ChatId): UserId[] {
  const now = Date.now();
  const { groupId, members } = app.chats.get(chatId) ?? {};
  const isHere = (id: UserId) => !groupId || !!members?.includes(id); // who was removed no longer tells that he has stopped
  return [...(app.typing.get(chatId) ?? [])].filter(([id, end]) => end > now && isHere(id)).map(([id]) => id);
}

export async function markRead(app: App, chatId: ChatId): Promise<void> {
  const chat = app.chats.get(chatId);
  if (!chat) return;
  const read = new Map<UserId, string[]>();
  for (const message of app.messagesOf(chatId)) {
    if (message.senderId === app.me?.id || message.system || message.readByMe) continue;
    message.readByMe = true;
    const ids = read.get(message.senderId) ?? [];
    read.set(message.senderId, ids);
    ids.push(message.id);
  }
  if (chat.unread) {
    chat.unread = 0;
    await app._persistChat(chat);
  }
  if (app.settings.readReceipts) {
    for (const [senderId, ids] of read) await app._sendReceipt(senderId, chat, ids, 'read');
  }
  app._announce('chats');
}

export function setActiveChat(app: App, chatId: ChatId | null): void {
  app.activeChatId = chatId;
  if (chatId) app.markRead(chatId).catch(error => console.error('[kelvo] marque de lecture non enregistrée', error));
}
