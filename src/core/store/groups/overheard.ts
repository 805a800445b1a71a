/**
 * What messages show of a group: each names the version on which it was written. Somebody may have been left out when it was changed, or
 * been given a version that nobody else has, and nothing else would tell.
 */
import { holdsOver, isTeller, namedVersion, type Signed } from '../../groups/precedence.ts';
import type { ChatId, UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Chat, MessageBody, Received } from '../types.ts';
import { ANY, anyOf, ask, bringUpToDate, isDeafTo } from './catching-up.ts';
import { isToldByOne } from './confirmation.ts';
import type { Written } from './group-room.ts';

/** By then the version that a message names, or the one held here, has come to everybody whose line is good. */
const LATER = 10_000;
/** Whoever writes so soon after this device has learnt of a version may be about to learn of it. */
const ON_ITS_WAY = 60_000;
/** People asked at once for a later version: one may have invented it. */
const ASKED = 3;

/**
 * Without roles a message names no version. Somebody removed may have been the first to write to a new device of the user, whose answers would
 * go to him alone: all others show by their messages that they are in the group too. And what somebody has changed whom the user has blocked,
 * others know.
 */
function askWriter(app: App, chat: Chat, fromId: UserId): void {
  const { claims, searches, deafness } = app._groups;
  if (chat.state) return;
  const isDue = chat.members.includes(fromId)
    ? isDeafTo(app, chat) && deafness.take(chat.id)
    : isToldByOne(chat) && claims.take(fromId) && searches.take(chat.id); // not everybody whose messages have waited
  if (isDue) ask(app, chat, fromId);
}

const isHeld = ({ state }: Chat, { signature }: Signed): boolean => state?.signature?.startsWith(signature!) ?? false;

export function _hearVersion(app: App, chat: Chat, fromId: UserId, { etat, msgId, sentAt }: Received<MessageBody>): void {
  askWriter(app, chat, fromId);
  const version = namedVersion(etat);
  if (!version) return;
  const { writers } = app._groups;
  const last = writers.get(chat.id)?.last ?? new Map();
  if (isHeld(chat, version)) {
    last.delete(fromId);
    return;
  }
  last.set(fromId, { version, msgId: String(msgId), sentAt: Number(sentAt) });
  if (!writers.has(chat.id)) lookLater(app, chat.id, last);
}

function lookLater(app: App, chatId: ChatId, last: Map<UserId, Written>): void {
  const look = () => (app._mail.upToDate ? settleVersions(app, chatId) : lookLater(app, chatId, last));
  app._groups.writers.set(chatId, { last, timer: setTimeout(look, LATER * (1 + Math.random())) });
}

/**
 * Of the people who wrote last on another version, those with an older one are sent this device's, by a few for each message. A later one
 * is asked for by whoever leads the group, as he may have to overrule it, or has blocked somebody who does, and by everybody where its
 * holder does.
 */
export function settleVersions(app: App, chatId: ChatId): void {
  const { writers, claims } = app._groups;
  const { last, timer } = writers.get(chatId)!;
  clearTimeout(timer);
  writers.delete(chatId);
  const chat = app.chats.get(chatId);
  if (!chat) return;
  const { state = ANY, admins = [], members, setAt } = chat;
  const self = app.me!.id;
  const later: UserId[] = [];
  for (const [id, { version, msgId, sentAt }] of last) {
    if (!members.includes(id) || isHeld(chat, version)) continue;
    const others = (people: UserId[]) => people.filter(one => one !== id);
    if (holdsOver(version, state)) {
      if (id === self || admins.includes(id) || admins.includes(self) || isDeafTo(app, chat)) later.push(id);
    } else if (sentAt > (setAt?.group ?? 0) + ON_ITS_WAY) {
      if ([admins, members].some(people => isTeller(others(people), msgId, self))) bringUpToDate(app, chat, id);
    }
  }
  let left = ASKED;
  for (const id of anyOf(later)) {
    if (!left || !claims.take(id)) continue;
    left -= 1;
    ask(app, chat, id);
  }
}
