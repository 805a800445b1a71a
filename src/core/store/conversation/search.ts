/*
 * Looks for a trimmed, lower-cased query in the names of the loaded chats, then in the stored
 * messages, walking the `ts` index backwards. Both sorts of hit share one list and one limit; a
 * hit on a name has a null message.
 */
import { messageExpire } from '../../extras/status-rule.ts';
import { db, STORES } from '../../transport/db.ts';
import { kindRow } from '../mail/payloads.ts';
import { holds } from '../messages.ts';
import type { App } from '../store.ts';
import type { Chat, Message } from '../types.ts';

/** An answer repeats the words of its question; a decision has words of its own. */
const isRepeat = ({ kind }: Message) => !!kindRow(kind).answers && kind !== 'reunion-decision';

export async function search(app: App, query: string, limit = 60): Promise<{ chat: Chat; message: Message | null }[]> {
  const wanted = query.trim().toLowerCase();
  const found: { chat: Chat; message: Message | null }[] = [];
  if (!wanted) return found;
  for (const chat of app.chats.values()) {
    if (!chat.name.toLowerCase().includes(wanted)) continue;
    found.push({ chat, message: null });
    if (found.length >= limit) return found;
  }
  const look = (message: Message) => {
    // A message whose chat is not in `app.chats` is passed over.
    const chat = !isRepeat(message) && !messageExpire(message) && holds(message, wanted) && app.chats.get(message.chatId);
    if (chat) found.push({ chat, message });
    // With 10 names found and a limit of 60, there is room for 50 messages.
    return found.length < limit;
  };
  await db.scan(STORES.MESSAGES, look, { reverse: true, indexName: 'ts' });
  return found;
}
