import { db, STORES } from '../../transport/db.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { isDated } from '../dated.ts';
import { readDated, readHistory } from '../history.ts';
import type { App } from '../store.ts';
import type { Message } from '../types.ts';

type Reader = (app: Pick<App, 'openChat' | 'messagesOf'>, chatId: ChatId) => Promise<Message[]>;

/**
 * Reads the loaded messages of a conversation and, before them, some that only the disk still holds. These are looked for once for
 * each loaded list (`readHistory`), and later fetched by their ids.
 */
export function withStored(isWanted: (message: Message) => boolean): Reader {
  const found = new WeakMap<Message[], Promise<string[]>>();
  return async (app, chatId) => {
    const list = await app.openChat(chatId);
    let ids = found.get(list);
    if (!ids) {
      ids = look(chatId, new Set(list.map(({ id }) => id)), isWanted);
      found.set(list, ids);
      ids.catch(() => found.delete(list)); // the next one who asks tries again
    }
    const stored = await db.getMany(STORES.MESSAGES, await ids);
    const isThere = (message: Message | undefined) => message !== undefined;
    return joined(stored.filter(isThere) as Message[], app.messagesOf(chatId)); // older pages may have been loaded since
  };
}

async function look(chatId: ChatId, loaded: ReadonlySet<string>, isWanted: (message: Message) => boolean): Promise<string[]> {
  const ids: string[] = [];
  await readHistory(chatId, page => {
    for (const message of page) if (isWanted(message) && !loaded.has(message.id)) ids.push(message.id);
  });
  return ids.reverse();
}

/** Puts the loaded messages behind those that only the disk holds. */
function joined(stored: readonly Message[], loaded: readonly Message[]): Message[] {
  const ids = new Set(loaded.map(({ id }) => id));
  return [...stored.filter(({ id }) => !ids.has(id)), ...loaded];
}

/** The loaded messages and, before them, the dated ones that only the disk still holds. */
export const agendaMessages: Reader = async (app, chatId) => {
  await app.openChat(chatId);
  const stored = await readDated(chatId);
  return joined(stored, app.messagesOf(chatId));
};

/**
 * The dated messages of all conversations that are not past at `since`. None is loaded by this; without the disk, those that are
 * loaded give theirs.
 */
export async function agendas({ messages }: Pick<App, 'messages'>, since: number): Promise<Map<ChatId, Message[]>> {
  const found = new Map<ChatId, Message[]>();
  const stored = await readDated(null, since).catch(error => {
    console.warn('[kelva] messages datés illisibles', error);
    return [];
  });
  for (const message of stored) {
    const held = found.get(message.chatId);
    if (held) held.push(message);
    else found.set(message.chatId, [message]);
  }
  for (const [chatId, list] of messages) found.set(chatId, joined(found.get(chatId) ?? [], list.filter(isDated)));
  return found;
}
