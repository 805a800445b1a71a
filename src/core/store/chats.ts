/** The list of conversations: their records, their order, and the settings that each of them has. */
import type { Departure } from '../groups/types.ts';
import { db } from '../transport/db.ts';
import { type ChatId, dmChatId, type UserId } from '../transport/protocol.ts';
import { readChats, writeChat } from './chat-records.ts';
import { AHEAD_MAX, WRONG_MAX } from './clocks.ts';
import { refusal } from './errors.ts';
import { type Etiquette, etiquetteValide } from './etiquettes.ts';
import type { App } from './store.ts';
import type { Chat, Contact } from './types.ts';

/** The key under which `App._deletedGroups` is kept. */
export const DELETED_GROUPS = 'groupesEffaces';

export async function _loadChats(app: App): Promise<void> {
  app.chats = new Map((await readChats()).map(chat => [chat.id, chat]));
  app._deletedGroups = await db.kvGet(DELETED_GROUPS, new Map());
}

/** The user's own, where no version is known here that has him in the group again. */
export function ownDeparture(app: App, chatId: ChatId): Departure | undefined {
  const self = app.me!.id;
  const { members, departures } = app.chats.get(chatId) ?? app._deletedGroups.get(chatId) ?? {};
  return members?.includes(self) ? undefined : departures?.[self];
}

export function chatsList(app: App, { archived = false }: { archived?: boolean } = {}): Chat[] {
  return [...app.chats.values()]
    .filter(chat => (archived ? chat.archived : !chat.archived || chat.unread > 0))
    .sort((a, b) => Number(b.pinned ?? false) - Number(a.pinned ?? false) || (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
}

export function archivedChats(app: App): Chat[] {
  return chatsList(app, { archived: true }).filter(chat => !(chat.unread > 0));
}

export function unreadTotal(app: App): number {
  let total = 0;
  for (const chat of app.chats.values()) total += chat.unread || 0;
  return total;
}

export async function _persistChat(app: App, chat: Chat): Promise<void> {
  chat.updatedAt ||= Date.now();
  app.chats.set(chat.id, chat);
  const { _mail: mail } = app;
  const write = writeChat(chat);
  mail.writes = Promise.allSettled([mail.writes, write]).then(() => {}); // their results would pile up
  try {
    await write;
  } catch (error) {
    mail.unwritten.add(chat);
    void keepChatSoon(app, chat); // it is in use already: what is refused now is written later
    throw error;
  }
}

/** Stores a conversation where a failure changes nothing. Resolves with whether it is stored. */
export async function keepChat(app: App, chat: Chat): Promise<boolean> {
  try {
    await app._persistChat(chat);
    return true;
  } catch (error) {
    console.warn('[kelvo] conversation non enregistrée', chat.id, error);
    return false;
  }
}

/** Conversations under way to the disk; true: they have changed since. */
const writing = new WeakMap<Chat, boolean>();

/** How long a record rests after a write that took 1 ms, twice as long each time while it goes on changing, and at most. */
const REST = 6;
const REST_MAX = 250;
/** The longest rest of one that the database refuses: it is tried until it is stored. */
const REFUSED_REST_MAX = 8000;

/**
 * The same for what changes often: at once, then one more write for all that has changed meanwhile. A group's record holds its photo,
 * its state and its library, and whatever else is to be stored waits for it.
 */
export async function keepChatSoon(app: App, chat: Chat): Promise<void> {
  const isRunning = writing.has(chat);
  writing.set(chat, true);
  if (isRunning) return;
  let refusals = 0;
  let rest = 0;
  while (writing.get(chat) && app.chats.get(chat.id) === chat) {
    writing.set(chat, false);
    const begun = performance.now();
    refusals = (await keepChat(app, chat)) ? 0 : refusals + 1;
    rest = refusals
      ? Math.min(REFUSED_REST_MAX, REST_MAX * 2 ** refusals)
      : Math.min(REST_MAX, Math.max(rest * 2, (performance.now() - begun) * REST));
    await new Promise(resolve => setTimeout(resolve, rest));
  }
  writing.delete(chat);
  if (app._mail.unwritten.delete(chat)) void app._notePosition();
}

/** Begins a conversation. */
export function beginChat(app: App, fields: Omit<Chat, 'createdAt' | 'updatedAt' | 'unread'>): Chat {
  const now = Date.now();
  const chat: Chat = { ...fields, createdAt: now, updatedAt: now, unread: 0 };
  void keepChat(app, chat);
  return chat;
}

type Setting = keyof NonNullable<Chat['setAt']>;

/**
 * Dates a setting that the user changes: later than the one held, whatever the clock of the device that made it. Never just one later:
 * of two people who change it at once each would take over the other's.
 */
export function dateSetting(chat: Chat, setting: Setting): number {
  const at = Math.max(Date.now(), (chat.setAt?.[setting] ?? 0) + 1 + Math.floor(Math.random() * 1000));
  chat.setAt = { ...chat.setAt, [setting]: at };
  return at;
}

/**
 * How far ahead the date of a setting may lie. The lifetime goes with every message: whoever changes it without knowing of such a date
 * is told, and dates the next change later. Of a group's lists nobody would tell.
 */
const DATES_MAX: Record<Setting, number> = { ephemere: WRONG_MAX, group: AHEAD_MAX };

/**
 * Whether a received setting replaces the one held: an older one has come late or again. Older peers give no date, and one that
 * no clock shows counts for none. One of a clock that is ahead counts: whoever changes the setting next dates it later still.
 */
export function settingHolds(chat: Chat, setting: Setting, at: unknown): boolean {
  if (typeof at !== 'number' || at > Date.now() + DATES_MAX[setting]) return true;
  if (at < (chat.setAt?.[setting] ?? 0)) return false;
  chat.setAt = { ...chat.setAt, [setting]: at };
  return true;
}

export function _ensureDmChat(app: App, peerId: UserId): Chat {
  const self = app.me!.id;
  const id = dmChatId(self, peerId);
  const { name, avatar = null } = app.contacts.get(peerId) ?? {};
  return app.chats.get(id) ?? beginChat(app, { id, type: 'dm', peerId, name: name || peerId, avatar, members: [self, peerId] });
}

/**
 * Whether the user has a conversation with somebody, or has or had a group in common; one that he has only cleared away counts too. Not one
 * that the other has begun while he asked to be a contact, which he does no more.
 */
export function isMet(app: App, id: UserId): boolean {
  const { parted } = app._mail.serverList;
  return [...app.chats.values(), ...app._deletedGroups.values()].some(
    ({ type, members, formerMembers }: Partial<Chat>) =>
      (members?.includes(id) || formerMembers?.includes(id)) && (type !== 'dm' || (!!parted && !parted.has(id))),
  );
}

/**
 * Whether somebody is a stranger though his keys are here: this device has only asked him about a group, since he wrote to it, and he was never
 * in one. The user's own words make him known.
 */
export function isPassing(app: App, { id, passing, added, incomingRequest, outgoingRequest }: Contact): boolean {
  return !!passing && !(added || incomingRequest || outgoingRequest || isMet(app, id));
}

/**
 * Whether a group's library still lists a document of this id: somebody may have put that of a class's into another group, to have its file
 * removed. `file`: with this digest.
 */
export const isListed = (app: App, entryId: string, file?: string | null): boolean =>
  [...app.chats.values()].some(({ library }) =>
    library?.entries.some(({ id, sha256 }) => id === entryId && (!file || sha256 === file)),
  );

/** The conversation that something is sent to or asked of. */
export function targetChat(app: App, chatId: ChatId): Chat {
  const chat = app.chats.get(chatId);
  if (!chat) throw new Error('conversation inconnue');
  return chat;
}

export async function archiveChat(app: App, chatId: ChatId, archived = true): Promise<boolean | null> {
  const chat = app.chats.get(chatId);
  if (!chat) return null;
  chat.archived = archived;
  chat.archivedAt = archived ? Date.now() : null;
  await app._persistChat(chat);
  app._announce('chats', { chatId });
  return archived;
}

export async function etiqueterChat(app: App, chatId: ChatId, etiquette: string | null | undefined): Promise<Etiquette | null> {
  const chat = targetChat(app, chatId);
  const chosen = etiquette ? etiquetteValide(etiquette) : null;
  if (etiquette && !chosen) throw refusal('etiquette_inconnue', 'étiquette inconnue');
  if (chosen) chat.etiquette = chosen;
  else delete chat.etiquette;
  await app._persistChat(chat);
  app._announce('chats', { chatId });
  return chosen;
}
