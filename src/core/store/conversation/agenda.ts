import { db, STORES } from '../../transport/db.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { readHistory } from '../history.ts';
import { kindRow } from '../mail/payloads.ts';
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
    const messages = app.messagesOf(chatId);
    const loaded = new Set(messages.map(({ id }) => id)); // older pages may have been loaded since
    return [...stored.filter(message => message !== undefined && !loaded.has(message.id)), ...messages] as Message[];
  };
}

async function look(chatId: ChatId, loaded: ReadonlySet<string>, isWanted: (message: Message) => boolean): Promise<string[]> {
  const ids: string[] = [];
  await readHistory(chatId, page => {
    for (const message of page) if (isWanted(message) && !loaded.has(message.id)) ids.push(message.id);
  });
  return ids.reverse();
}

/** The loaded messages and, before them, what only the disk still holds of the kinds that announce "rappels", and of "tache-maj". */
export const agendaMessages: Reader = withStored(
  ({ kind }) => kind === 'tache-maj' || !!kindRow(kind).announces?.includes('rappels'),
);
