/** Disappearing messages: the setting that a conversation's people share, and the purge that keeps to it. */
import { db, STORES } from '../../transport/db.ts';
import { type ChatId, T, type UserId } from '../../transport/protocol.ts';
import { leaveThreads } from '../answers.ts';
import { dateSetting, keepChat, settingHolds } from '../chats.ts';
import { PULL_COMPLETE, SKEW_MAX, WRONG_MAX } from '../clocks.ts';
import { bornes, dureeValide, noteEarly, overdue, texteChangement } from '../ephemere.ts';
import { deleteFiles, deleteMessages } from '../files/storage.ts';
import { tellEveryone } from '../mail/delivery.ts';
import { isNews } from '../mail/payloads.ts';
import { sharedChat } from '../mail/reception.ts';
import { previewOf } from '../messages.ts';
import { nomDe } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat, EphemeralBody, Lifetime, Message, Received } from '../types.ts';
import { pinsOf, setPins } from './pins.ts';

const BACKOFF_MAX = 7 * 86_400_000;
/** How long a mailbox that cannot be read to its end holds back what has outlived its time. While the device sleeps no clock runs. */
const READING_MAX = 3_600_000;

export async function reglerEphemere(app: App, chatId: ChatId, dureeMs: number): Promise<Chat['ephemere'] | null> {
  const chat = app.chats.get(chatId);
  if (!chat) return null;
  const duree = dureeValide(dureeMs);
  const depuis = duree ? Date.now() : null;
  const setAt = dateSetting(chat, 'ephemere');
  await apply(app, chat, duree, depuis);
  app._systemMessage(chat, texteChangement(null, duree));
  announce(app, chatId, duree);

  const { ahead } = app._mail.clock;
  const body: EphemeralBody = { kind: 'ephemere', chatId, groupId: chat.groupId ?? null, duree, depuis, setAt, ahead };
  await tellEveryone(app, chat, T.EPHEMERAL, body);
  await app._purgerEphemeres();
  return chat.ephemere ?? null;
}

/** `early`: what was written before it, where it was set on another device. */
async function apply(
  app: App,
  chat: Chat,
  duree: ReturnType<typeof dureeValide>,
  depuis: number | null,
  early?: Lifetime['early'],
): Promise<void> {
  const former = chat.ephemere;
  if (duree && depuis !== null) {
    const setting: Chat['ephemere'] = { duree, depuis };
    chat.ephemere = setting;
    const isEarly = ({ ts }: Pick<Message, 'ts'>) => ts >= depuis && ts >= (former?.depuis ?? 0);
    noteEarly(setting, former ? (former.misdated ?? []).filter(isEarly) : (early ?? (await writtenBefore(chat, setting, false))));
  } else delete chat.ephemere;
  await app._persistChat(chat);
}

/**
 * What is here when the first lifetime begins was written before it, whatever its date: nobody was told that it would go. Of one that
 * has waited for this device only the dates can tell, as they do of what has not left yet with those who will get it.
 */
async function writtenBefore(
  { id }: Chat,
  { duree, depuis }: NonNullable<Chat['ephemere']>,
  isHeard: boolean,
): Promise<Message[]> {
  const range = IDBKeyRange.bound([id, Math.max(depuis, Date.now() - duree)], [id, Number.MAX_SAFE_INTEGER]);
  const stored = await db.range(STORES.MESSAGES, 'chatTs', range);
  const now = Date.now(); // the user's next message may be there already
  const since = isHeard && depuis > now - 2 * SKEW_MAX ? depuis : now;
  // In a group it may wait for one member alone
  const hasLeft = ({ state, receipts }: Message) =>
    !['sending', 'queued', 'failed'].includes(state) || Object.keys(receipts ?? {}).length > 0;
  return stored.filter(message => message.ts > since && !message.system && (!isHeard || hasLeft(message)));
}

function announce(app: App, chatId: ChatId, duree: number): void {
  app._announce('ephemere', { chatId, duree });
  app._announce('chats', { chatId });
}

/**
 * `isCarried`: it came with a message, and counts only where it was missed. That of somebody who may have been removed while this device was away
 * waits: the user's next message would bring it to everybody.
 */
export async function _receiveEphemere(
  app: App,
  fromId: UserId,
  body: Received<EphemeralBody>,
  { isCarried = false }: { isCarried?: boolean } = {},
): Promise<void> {
  const setAt = typeof body.setAt === 'number' ? body.setAt : null;
  const duree = dureeValide(body.duree);
  const held = sharedChat(app, fromId, body);
  if (!held) return;
  const isDoubtful = fromId !== app.me?.id && app._groups.mayBeGone(held, fromId);
  const isWaiting = held.lifetimes?.told[fromId]?.setAt === setAt; // all that he writes brings it
  if (isDoubtful ? isWaiting || isHeld(held, duree, setAt) : isCarried && !isMissed(held, duree, setAt)) return;
  const depuis = duree ? await earliestStart(app, fromId, held, body) : null;
  const early = duree && !held.ephemere ? await writtenBefore(held, { duree, depuis: depuis! }, true) : [];
  const chat = sharedChat(app, fromId, body);
  if (!chat) return;
  const told = { duree, depuis, setAt, isCarried, early: early.map(({ id, ts }) => ({ id, ts })) };
  if (!isDoubtful) return takeOver(app, chat, fromId, told);
  const { since = Date.now(), told: others } = chat.lifetimes ?? {};
  chat.lifetimes = { since, told: { ...others, [fromId]: told } };
  await app._persistChat(chat);
}

/** Takes up what has waited until it was known who is still in the group. */
export function hearLifetimes(app: App, chat: Chat): void {
  const waiting = Object.entries(chat.lifetimes!.told);
  delete chat.lifetimes;
  for (const [id, told] of waiting) {
    if (!chat.members.includes(id) || (told.isCarried && !isMissed(chat, told.duree, told.setAt))) continue;
    takeOver(app, chat, id, told).catch(error => console.warn('[kelvo] durée des messages non reprise', chat.id, error));
  }
  void keepChat(app, chat);
}

async function takeOver(app: App, chat: Chat, fromId: UserId, told: Lifetime): Promise<void> {
  const { duree, depuis, setAt, isCarried, early } = told;
  if (isHeld(chat, duree, setAt)) return; // its window goes on
  const change = (chat.ephemere?.duree ?? 0) !== duree;
  if (change && !app._mail.lifetimeNotes.take(fromId)) return; // nobody changes it without a word
  if (!settingHolds(chat, 'ephemere', setAt)) return;
  await apply(app, chat, duree, depuis, early);
  if (change) {
    const who = fromId === app.me?.id ? null : nomDe(app, fromId);
    app._systemMessage(chat, texteChangement(who, duree, isCarried), { silent: true });
  }
  announce(app, chat.id, duree);
  await app._purgerEphemeres();
}

/** Whether the very same setting holds here. */
const isHeld = ({ ephemere, setAt }: Chat, duree: number, at: unknown): boolean =>
  (ephemere?.duree ?? 0) === duree && typeof at === 'number' && at === setAt?.ephemere;

/** Whether this device has missed a setting. Where it holds the same lifetime its window goes on: a new one would spare what is in it. */
function isMissed(chat: Chat, duree: number, at: unknown): boolean {
  if ((chat.ephemere?.duree ?? 0) === duree) {
    settingHolds(chat, 'ephemere', at); // dated, so that no older one replaces it
    return false;
  }
  const held = chat.setAt?.ephemere;
  // Of an earlier version, which says as little of a setting that was taken back: only a conversation that begins here has missed one
  if (typeof at !== 'number') return !chat.ephemere && !held && !chat.lastMessage;
  return at > (held ?? 0) && at <= Date.now() + WRONG_MAX;
}

/**
 * The window start that a setting brings. Someone else's cannot reach further back than the time for which it may have waited
 * for this device, or it would erase what was written before; nor can it lie ahead, or nothing would ever disappear.
 */
async function earliestStart(app: App, fromId: UserId, chat: Chat, { depuis, ahead }: Received<EphemeralBody>): Promise<number> {
  const now = Date.now();
  const debut = Number(depuis) ? Number(depuis) + app._mail.clock.apartFrom(ahead) : now;
  if (fromId === app.me?.id) return Math.min(now, debut);
  const isCurrent = app.net?.isOnline && app._mail.upToDate;
  const pull = isCurrent ? now : await db.kvGet<number>(PULL_COMPLETE);
  const floorOf = pull === null ? now - BACKOFF_MAX : pull - SKEW_MAX;
  return Math.min(now, Math.max(debut, floorOf, await lastWrittenBefore(app, chat, fromId, floorOf)));
}

/**
 * What came before the setting from others, or from the account's other devices, was written without it: whoever was away keeps it as they do.
 */
async function lastWrittenBefore(app: App, { id }: Chat, fromId: UserId, since: number): Promise<number> {
  const stored = await db.range(STORES.MESSAGES, 'chatTs', IDBKeyRange.bound([id, since], [id, Number.MAX_SAFE_INTEGER]));
  // Only of what this device has sent does it know how, or that it has left
  const isCopy = ({ state, via, hasLeft }: Message) => !via && !hasLeft && !['sending', 'queued', 'failed'].includes(state);
  const came = (one: Message) => !one.system && one.senderId !== fromId && (one.senderId !== app.me!.id || isCopy(one));
  return (stored.findLast(came)?.ts ?? 0) + 1;
}

/** Deletes what has outlived its time. Not before the mailbox is read: a lifetime set there may be taken back further on. */
export async function _purgerEphemeres(app: App, now = Date.now()): Promise<number> {
  let total = 0;
  const { behindSince } = app._mail;
  if (behindSince !== null && performance.now() - behindSince < READING_MAX) return total;
  for (const chat of [...app.chats.values()]) total += await purge(app, chat, now);
  return total;
}

async function purge(app: App, chat: Chat, now: number): Promise<number> {
  const setting = chat.ephemere;
  if (!setting || chat.lifetimes) return 0; // others may have taken it back
  const { duree, misdated = [] } = setting;
  const fin = now - duree;
  const isOver = overdue(setting, now);
  const span = bornes(setting, now);
  const late = misdated.filter(isOver);
  if (!span && !late.length) return 0;
  // Out of the memory first: a late receipt would write a loaded message anew.
  const messages = app.messagesOf(chat.id);
  let kept = 0;
  for (const message of messages) if (!isOver(message)) messages[kept++] = message;
  messages.length = kept;

  const vanished = new Set<string>();
  let received = 0;
  const files = new Map<string, number>();
  const forget = async (...[index, query]: Parameters<typeof deleteMessages>) => {
    const lost = await deleteMessages(index, query, message => {
      if (!isOver(message)) return false;
      vanished.add(message.id);
      if (isNews(app, message)) received += 1;
      return true;
    });
    for (const [id, size] of lost) files.set(id, size);
  };
  const range = span && IDBKeyRange.bound([chat.id, span.debut], [chat.id, fin]);
  // Mostly there is none, and a transaction that writes holds up all others
  const first = range ? await db.range(STORES.MESSAGES, 'chatTs', range, misdated.length + 1) : [];
  if (first.some(isOver)) await forget('chatTs', range);
  for (const { id } of late) await forget(null, id);
  if (late.length) setting.misdated = setting.misdated!.filter(message => !late.includes(message));
  if (!vanished.size) return 0;
  leaveThreads(app.messagesOf(chat.id), vanished);
  await deleteFiles(app, files, 'pièce jointe éphémère');
  const [last] = await db.lastMessages(chat.id, 1);
  const unreadGone = chat.unread ? Math.min(received, chat.unread - (await receivedAfter(app, chat.id, fin))) : 0;
  if (app.chats.get(chat.id) !== chat) return vanished.size; // deleted meanwhile

  const pins = pinsOf(app, chat);
  const left = pins.filter(({ msgId }) => !vanished.has(msgId));
  if (!chat.state && left.length < pins.length) setPins(chat, left);
  // A message that came meanwhile has renewed the preview already.
  if ((chat.lastMessage?.ts ?? 0) <= fin) {
    chat.lastMessage = last ? previewOf(last) : null;
    if (!last) chat.unread = 0;
  }
  if (unreadGone > 0) chat.unread = Math.max(0, chat.unread - unreadGone);
  await app._persistChat(chat);
  app._announce('messages-purges', { chatId: chat.id, n: vanished.size });
  return vanished.size;
}

/** How many received messages are newer: the unread ones are the newest of them all. */
async function receivedAfter(app: App, chatId: ChatId, ts: number): Promise<number> {
  const later = IDBKeyRange.bound([chatId, ts], [chatId, Number.MAX_SAFE_INTEGER], true);
  return (await db.range(STORES.MESSAGES, 'chatTs', later)).filter(message => isNews(app, message)).length;
}
