import { db, STORES } from '../transport/db.ts';
import type { ChatId } from '../transport/protocol.ts';
import { keepChat, keepChatSoon } from './chats.ts';
import { isAhead, SKEW_MAX } from './clocks.ts';
import { allNames, type DatedName, NAMED, nameDated } from './dated.ts';
import { follows, previewOf, readPage, startOf } from './messages.ts';
import type { App } from './store.ts';
import type { Message } from './types.ts';

const PAGE = 500;
/** The newest come sooner: somebody waits for the first that is found. */
const FIRST_PAGE = 100;

/**
 * Hands over stored messages, newest first, a page at a time, of one conversation or (null) of all, until `visit` gives false.
 * Loaded lists stay as they are. One long reading would hold up whatever is written meanwhile.
 */
export async function readHistory(chatId: ChatId | null, visit: (page: Message[]) => unknown): Promise<void> {
  let before = startOf(Infinity);
  for (let limit = FIRST_PAGE; ; limit = PAGE) {
    const { page, first } = await readPage(chatId, before, limit);
    if (page.length && (await visit(page.reverse())) === false) return;
    if (first) return;
    before = page.at(-1)!;
  }
}

/** In the key-value store once nothing stored is counted as unread that shows in a card alone. */
const RECOUNTED = 'nonLusRecomptes';

/** Earlier versions counted attendance and the steps of tasks as unread: the mark of what is new would stand too high. */
export async function recountUnread(app: App): Promise<void> {
  if (await db.kvGet(RECOUNTED)) return;
  await db.kvSet(RECOUNTED, true); // first: to count them twice would hide what is new
  for (const chat of app.chats.values()) {
    let left = chat.unread;
    let silent = 0;
    if (!left) continue;
    await readHistory(chat.id, page => {
      for (const message of page) {
        const isSilent = ['presence', 'tache-maj'].includes(message.kind) && message.senderId !== app.me?.id;
        if (isSilent) silent += 1;
        if ((isSilent || app.isNews(message)) && --left === 0) return false;
      }
      return true;
    });
    if (!silent) continue;
    chat.unread = Math.max(0, chat.unread - silent);
    await keepChat(app, chat);
  }
}

/** Conversations rest between two writes: a page that is closed meanwhile has stored messages that their records do not know of. */
export async function countLast(app: App): Promise<void> {
  const isMissed = ({ chatId, system, ts }: Message) => {
    const chat = app.chats.get(chatId);
    return chat !== undefined && !system && !isAhead(ts) && ts > (chat.lastMessage?.ts ?? chat.createdAt - SKEW_MAX);
  };
  const missed: Message[] = [];
  await readHistory(null, page => {
    missed.push(...page.filter(isMissed));
    return page.some(isMissed);
  });
  for (const message of missed.reverse()) {
    const chat = app.chats.get(message.chatId)!;
    if (app.isNews(message)) chat.unread += 1;
    else if (message.senderId === app.me?.id) chat.unread = 0;
    chat.lastMessage = previewOf(message);
    chat.updatedAt = Math.max(chat.updatedAt || 0, message.ts);
    void keepChatSoon(app, chat);
  }
}

let naming: Promise<void> | null = null;

/** Names what is stored, once in the life of a device. */
export function nameStored(): Promise<void> {
  naming ??= (async () => {
    if (await db.kvGet(NAMED)) return;
    await readHistory(null, nameDated);
    await db.kvSet(NAMED, true);
  })().finally(() => {
    naming = null;
  });
  return naming;
}

/** The dated messages on the disk that are not past at `since`, of one conversation or of all, in their order. */
export async function readDated(chatId: ChatId | null = null, since = 0): Promise<Message[]> {
  const [named, ...names] = await db.getAll(STORES.KV, allNames());
  if (named?.k !== NAMED) {
    await nameStored();
    return readDated(chatId, since);
  }
  const meant = names
    .map(({ v }) => v as DatedName)
    .filter(name => name.until >= since && (chatId ?? name.chatId) === name.chatId);
  const stored = await db.getMany(
    STORES.MESSAGES,
    meant.map(({ id }) => id),
  );
  return stored.filter(message => message !== undefined).sort((a, b) => (follows(a, b) ? 1 : -1));
}
