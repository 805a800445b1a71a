/**
 * Makes a stored message of a received one: finds its conversation, checks every field, counts it, tells the user, and answers
 * its sender.
 */
import { doitNotifierMention, mentionsValide } from '../../conversation/mentions.ts';
import { texteOuvert } from '../../extras/capsule.ts';
import { groupIdValide, groupNameValide } from '../../groups/names.ts';
import type { GroupSyncBody } from '../../groups/types.ts';
import { fileNameOf } from '../../media/file-name.ts';
import { notifierMention } from '../../native/native.ts';
import { db, STORES } from '../../transport/db.ts';
import { depotValide } from '../../transport/depot.ts';
import {
  b64ToBytes,
  chatIdForGroup,
  type Envelope,
  KIND,
  type Kind,
  peerFromDmChat,
  randomId,
  T,
  type UserId,
} from '../../transport/protocol.ts';
import { beginningOf } from '../../transport/reading.ts';
import { placeAnswers } from '../answers.ts';
import { ownDeparture } from '../chats.ts';
import { AHEAD_MAX, isAhead } from '../clocks.ts';
import { expire, noteLate } from '../ephemere.ts';
import { keepFile } from '../files/storage.ts';
import { ID_MAX, QUOTE_MAX } from '../limits.ts';
import { ASIDE, findMessage, isMadeBy, messageBy, takeUpMessage } from '../messages.ts';
import { nomDe } from '../people/contacts.ts';
import { withdrawn } from '../quotes.ts';
import { isSeen, isVisible } from '../sight.ts';
import type { App } from '../store.ts';
import type { Attachment, Chat, Message, MessageBody, MessagePayloads, Received, ReplyQuote } from '../types.ts';
import { awaitLists, isDeletedAhead } from './early-actions.ts';
import { isBlank, isNews, kindRow, type PayloadContext, receivedPayloads, textMaxOf } from './payloads.ts';
import { sharedChat } from './reception.ts';

const MIME_MAX = 128;
/** What comes over a direct link is announced again, for the other devices, when the last of it may still be on its way. */
const DIRECT_LEAD = 3000;
/** More than come late before somebody looks. */
const LATE_MAX = 100;
/** More than a voice note is drawn with. */
const PEAKS_MAX = 200;

export async function _receiveMessage(app: App, fromId: UserId, body: Received<MessageBody>, env: Envelope): Promise<void> {
  const own = fromId === app.me!.id;
  const kind = kindOf(body.kind);
  const row = kindRow(kind);
  if (row.takes && !sharedChat(app, fromId, body)) return;
  const { groupId: to } = body;
  if (to && groupIdValide(to) && !app.chats.has(chatIdForGroup(to)) && ownDeparture(app, chatIdForGroup(to))) {
    return own ? undefined : awaitReturn(app, fromId, env, to);
  }
  // Asked for again after each wait: a conversation deleted meanwhile begins anew with this message.
  const chat = () => chatOf(app, fromId, body);
  const chatId = chat()?.id;
  if (!chatId) return;
  // Whoever is not on the lists may be new: the message can be quicker than the update that names its sender.
  if (!own && !mayWrite(chat()!, fromId)) return awaitLists(app, env, chatId);
  app._hearVersion(chat()!, fromId, body);
  const messages = await app.openChat(chatId);
  if (row.takes) return row.takes(app, chat()!, fromId, body);

  let id = isText(body.msgId, ID_MAX) && !body.msgId.includes(ASIDE) ? body.msgId : randomId('m');
  let known = (await findMessage(app, chatId, id)) ?? null;
  // All members know the ids: one of them may have been quicker than the author to use this one.
  if (known ? known.senderId !== fromId : isClaimed(chat()!, id, fromId)) {
    id += ASIDE + fromId;
    known = (await findMessage(app, chatId, id)) ?? null;
  }
  if (known && known.chatId !== chatId) return;
  // Stored by another page of the browser, which may have been closed before it could tell
  if (known && !messages.includes(known)) {
    await placeAnswers([known], messages);
    if (!messages.some(message => message.id === id)) takeUpMessage(app, chatId, id, known);
  }
  // Another device of the account has nothing to add to it but the file, where that was not to be had before.
  if (known && own && !(known.attachment?.pending && !known.attachment.depot)) return;
  if (!own && row.allowed && !row.allowed(chat()!, fromId)) return;
  const { duree, depuis = null, setAt, ahead, groupId = null } = body;
  if (duree !== undefined) {
    await app._receiveEphemere(fromId, { kind: 'ephemere', chatId, groupId, duree, depuis, setAt, ahead }, { isCarried: true });
  }

  const active = () => isSeen(app, chatId);
  // Whoever has sent what was being written no longer writes it: the sender says nothing more of it.
  if (!known && app.typingIn(chatId).includes(fromId)) {
    app._receiveTyping(fromId, { kind: 'typing', state: false, chatId, groupId: body.groupId ?? undefined });
  }
  let message = known;
  if (!message) {
    const received = await recordOf(app, env, { id, chatId, senderId: fromId, kind }, { body, messages });
    await placeAnswers([received], messages);
    // On the disk before the message: without its note that would stay for good
    if (noteLate(chat()!, received, body)) await app._persistChat(chat()!);
    chat();
    message = await app._appendMessage(received, held => {
      const { unread = 0, lastMessage } = held;
      held.unread = own || active() ? 0 : unread + (isNews(app, received) ? 1 : 0);
      if (!unread) delete held.late;
      const isLate = held.unread > unread && (lastMessage?.ts ?? 0) > received.ts;
      if (isLate) held.late = [...(held.late ?? []), received.id].slice(-LATE_MAX);
    });
  } else if (!message.deleted) {
    const missing = await missingIn(app, message, { body, messages });
    chat();
    // Where another page of the browser was quicker, a second write would only undo how it has counted the message.
    const completed = { ...message, ...missing };
    const isDeleted = !!message.deleted; // while its file was being stored
    if (!isDeleted && JSON.stringify(completed) !== JSON.stringify(message)) message = await app._appendMessage(completed);
  }

  const held = chat()!;
  // Its time was over before it came, perhaps in the mailbox: nobody hears its words.
  const isOver = !known && expire(message, held.ephemere, Date.now());
  if (isOver) {
    if (!own) sendReceipt(app, held, message, 'delivered');
    await app._purgerEphemeres();
  } else if (!own) {
    if (!known) {
      for (const event of row.announces ?? []) app._announce(event, { chatId, messageId: id });
      alertMention(app, held, message);
    }
    acknowledge(app, held, message, !known, active());
  }
  if (!known) await completeQuotes(app, message);
  const depot = message.attachment?.depot;
  if (depot && !known?.attachment?.depot && !(isOver && !(await db.get(STORES.MESSAGES, id)))) {
    await app._preparerReception(chatId, message, depot, known ? DIRECT_LEAD : 0);
  }
  app._announce('chats');
}

/** Someone writes to a group that the user has left: he has not heard of it, or knows that he is back, which its state tells. */
async function awaitReturn(app: App, fromId: UserId, env: Envelope, groupId: string): Promise<void> {
  const id = chatIdForGroup(groupId);
  await awaitLists(app, env, id);
  const request: GroupSyncBody = { kind: 'group-sync', action: 'state-request', groupId };
  if (app._groups.mayAnswer({ id }, '')) void app._emit(fromId, T.GROUP_SYNC, request);
}

/** Whether an id is another member's, present or past, whose own message may have come before this device was there. */
const isClaimed = ({ state, members, formerMembers = [] }: Chat, id: string, fromId: UserId): boolean =>
  !isMadeBy(id, fromId) && [...members, ...formerMembers, ...Object.keys(state?.keys ?? {})].some(member => isMadeBy(id, member));

/** A new message as this device stores it. */
async function recordOf(
  app: App,
  env: Envelope,
  origin: Pick<Message, 'id' | 'chatId' | 'senderId' | 'kind'>,
  context: PayloadContext,
): Promise<Message> {
  const { body } = context;
  const own = origin.senderId === app.me!.id;
  const payloads = receivedPayloads(null, context);
  const ts = dateOf(app, env, origin, context);
  return {
    ...origin,
    ts,
    text: textOf(origin.kind, body.text, payloads),
    attachment: await attachmentOf(app, body.attachment, null),
    ...payloads,
    mentions: body.mentions ? mentionsValide(body.mentions) : [],
    threadId: isText(body.threadId, ID_MAX) ? body.threadId : null,
    replyTo: await quoteOf(app, { chatId: origin.chatId, ts }, body.replyTo),
    reactions: {},
    receipts: {},
    state: own ? 'sent' : 'delivered',
    outgoing: own,
    via: (['p2p', 'relay', 'mailbox'] as const).find(road => road === env.via) ?? null,
  };
}

/**
 * When a message was written, by this device's clock: the two may be hours apart. One that is dated hours ahead all the same stands where
 * it came: until its time it would keep out of sight what others write, and the user's own words. What only changes a card keeps the date
 * that its sender gave it, and so do the user's own answers: by it devices agree on the last one.
 */
function dateOf(
  app: App,
  env: Envelope,
  { senderId, kind }: Pick<Message, 'senderId' | 'kind'>,
  { body, messages }: PayloadContext,
): number {
  const { silent, answers } = kindRow(kind);
  const isAnswer = answers || kind === KIND.DEVOIR_RENDU;
  const apart = silent || isAnswer ? 0 : app._mail.clock.apartFrom(body.ahead);
  const said = [body.sentAt, env.ts].map(time => time! + apart).find(isTime) ?? Date.now();
  if (!isAhead(said) || silent || (isAnswer && senderId === app.me!.id)) return said;
  return Math.max(Date.now(), (messages.findLast(({ ts }) => !isAhead(ts))?.ts ?? 0) + 1);
}

/**
 * What a message that comes again still brings: its file, and the card that an earlier version could not read. All else stays as it
 * was read: other words come by an edit, which shows.
 */
async function missingIn(app: App, known: Message, context: PayloadContext): Promise<Partial<Message>> {
  const { attachment, kind } = known;
  const file = attachment && { attachment: await attachmentOf(app, context.body.attachment, attachment) };
  if (!isBlank(known)) return { ...file };
  const payloads = receivedPayloads(known, context);
  return { ...file, ...payloads, text: textOf(kind, known.text, payloads) };
}

/** Reports, copies and quotes take the text: it says what a status shows, and nothing of one that has expired. */
function textOf(kind: Kind, words: unknown, { statut }: MessagePayloads): string {
  const text = kind === 'statut' ? statut?.texte : words;
  return (isText(text) ? text : '').slice(0, textMaxOf(kind));
}

const isText = (value: unknown, max = Number.POSITIVE_INFINITY): value is string =>
  typeof value === 'string' && value !== '' && value.length <= max;

/** The kind that a peer named, unless only this device writes it, or every table has something under that name. */
const kindOf = (value: unknown) =>
  isText(value, ID_MAX) && value !== 'system' && value !== 'call' && !(value in Object.prototype) ? (value as Kind) : 'text';

/** A time that a clock can show. One far ahead would keep the message below all that are written until then. */
const isTime = (value: unknown): value is number => typeof value === 'number' && value > 0 && value <= Date.now() + AHEAD_MAX;

/** In a group with a signed state only its members write; elsewhere nobody can vouch for the lists. */
export const mayWrite = ({ state, members, formerMembers, listed }: Chat, id: UserId): boolean =>
  members.includes(id) || !(state || formerMembers?.includes(id) || listed?.gone?.includes(id));

/** The conversation that a message belongs to, created when missing; null when nothing says which. */
function chatOf(app: App, fromId: UserId, { chatId, groupId, chatName }: Received<MessageBody>): Chat | null {
  const self = app.me!.id;
  const own = fromId === self;
  const held = own && chatId ? app.chats.get(chatId) : null;
  if (held) return held;
  if (groupId) {
    if (!groupIdValide(groupId)) return null;
    const known = app.chats.get(chatIdForGroup(groupId));
    if (known) return known;
    if (!own && !app._mail.newGroups.take(fromId)) return null;
    const kept = app._deletedGroups.get(chatIdForGroup(groupId));
    const lists = kept?.members.length ? kept : { members: [...new Set([self, fromId])] };
    const chat = app._ensureGroupChat({ groupId, name: groupNameValide(chatName), ...lists });
    app._demanderEtat(chat, fromId); // this device knows two of its members, or what it knew is old
    return chat;
  }
  if (!own) return app._ensureDmChat(fromId);
  const peerId = isText(chatId) && chatId.startsWith('dm_') ? peerFromDmChat(chatId, self) : self;
  return peerId && peerId !== self ? app._ensureDmChat(peerId) : null;
}

/**
 * What a message quotes: the words that stand here, or else those that its sender says were written. An answer may come after other
 * words have taken the place of those that it was given to, or after they were deleted.
 */
async function quoteOf(app: App, { chatId, ts }: Pick<Message, 'chatId' | 'ts'>, value: unknown): Promise<ReplyQuote | null> {
  const { id, text, senderId } = (value ?? {}) as Record<keyof ReplyQuote, unknown>;
  if (!isText(id, ID_MAX) || typeof text !== 'string' || !isText(senderId, ID_MAX)) return null;
  const original = await messageBy(app, senderId, id, chatId);
  const told: ReplyQuote = { id, text: text.slice(0, QUOTE_MAX), senderId, isTold: true };
  if (original ? original.deleted : await isDeletedAhead(app, senderId, id)) return withdrawn(told);
  if (original?.chatId !== chatId) return told;
  const quote = quoteFrom(original, id);
  const isReworded = original.kind === KIND.TEXT && (original.editedAt ?? 0) > ts;
  return isReworded && quote.text !== told.text ? told : quote;
}

function quoteFrom({ senderId, kind, text, capsule, attachment }: Message, id: string): ReplyQuote {
  const name = kind === KIND.FILE || kind === KIND.DEVOIR_RENDU ? attachment?.name : '';
  const words = kind === KIND.STATUT ? '' : text || texteOuvert(capsule) || name || ''; // a status is gone at its end
  return { id, text: beginningOf(words, QUOTE_MAX), senderId, kind };
}

/** An answer can be quicker than what it quotes. */
async function completeQuotes(app: App, message: Message): Promise<void> {
  for (const { id, chatId, replyTo } of app.messagesOf(message.chatId)) {
    if (!replyTo?.isTold || replyTo.id !== message.id || replyTo.senderId !== message.senderId) continue;
    await app._patchMessage(chatId, id, { replyTo: quoteFrom(message, message.id) }).catch(() => {}); // it stays as it was told
  }
}

/** The attachment as this device keeps it, its bytes stored when they came along. What is here or under way already stays. */
async function attachmentOf(app: App, value: unknown, held: Attachment | null): Promise<Attachment | null> {
  if (typeof value !== 'object' || value === null) return held;
  const given = value as Record<keyof Attachment, unknown>;
  const data = given.inline === true && typeof given.data === 'string' ? given.data : null;
  const depot = data === null ? depotValide(given.depot) : null;
  if (held && !(held.pending && (data !== null || (depot && !held.depot)))) return held;

  const wanted = held?.id ?? given.id;
  const valid = typeof wanted === 'string' && /^att_[a-z0-9]{16}$/.test(wanted);
  // Where the message stands already, a direct link may have just brought the very file
  const free = valid && (data !== null || held !== null || !(await db.getFile(wanted)));
  const attachment: Attachment = {
    ...(held ?? describe(given)),
    id: free ? wanted : randomId('att'),
    size: amount(depot ? depot.taille : given.size) ?? 0,
    inline: data !== null,
    pending: data === null,
  };
  if (depot) attachment.depot = depot;
  if (data !== null) {
    const blob = new Blob([b64ToBytes(data)], { type: attachment.mime });
    attachment.size = blob.size;
    attachment.id = await keepFile(app, attachment.id, blob, attachment);
  }
  return attachment;
}

/** What is shown of a file before it is here. */
const describe = (given: Record<keyof Attachment, unknown>) => ({
  name: fileNameOf(given.name),
  mime: isText(given.mime, MIME_MAX) ? given.mime : 'application/octet-stream',
  duration: amount(given.duration),
  width: amount(given.width),
  height: amount(given.height),
  peaks: Array.isArray(given.peaks) ? given.peaks.slice(0, PEAKS_MAX).map(peak => Math.min(1, amount(peak) ?? 0)) : null,
  groupe: isText(given.groupe) ? given.groupe.slice(0, ID_MAX) : null,
});

const amount = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null);

/** Shows a notification of the device when the message names its owner and is not on screen. */
function alertMention(app: App, chat: Chat, message: Message): void {
  const { me, activeChatId } = app;
  if (!message.mentions?.length || !isNews(app, message)) return;
  if (!doitNotifierMention({ chat, message, moi: me!.id, visible: isVisible(), activeChatId })) return;
  const told = app.isLocked
    ? { nom: 'Kelva', texte: 'Nouveau message chiffré' }
    : { nom: nomDe(app, message.senderId), texte: message.text };
  void notifierMention({ ...told, chatId: chat.id });
}

function sendReceipt(app: App, chat: Chat, { id, senderId }: Message, state: 'delivered' | 'read'): void {
  app._sendReceipt(senderId, chat, [id], state).catch(error => console.warn('[kelvo] accusé non envoyé', error));
}

/** Tells the sender that the message is here or read, or the user that it waits. */
function acknowledge(app: App, chat: Chat, message: Message, fresh: boolean, active: boolean): void {
  const { senderId } = message;
  sendReceipt(app, chat, message, 'delivered'); // also when it comes again: the page may have closed before it could say so
  if (active && app.settings.readReceipts && message.receipts?.[senderId] !== 'read') {
    if (!message.readByMe) sendReceipt(app, chat, message, 'read'); // else the screen that shows it has told the sender
    message.readByMe = true;
    message.receipts = { ...message.receipts, [senderId]: 'read' };
  } else if (fresh && isNews(app, message)) {
    app._announce('notify', { chatId: chat.id, message });
  }
}
