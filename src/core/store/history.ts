import { db, STORES } from '../transport/db.ts';
import type { ChatId } from '../transport/protocol.ts';
import { nameDated, namesOf } from './dated.ts';
import { follows, readPage } from './messages.ts';
import type { Message } from './types.ts';

const PAGE = 500;

/**
 * Hands over stored messages, newest first, a page at a time, of one conversation or (null) of all, until `visit` gives false.
 * Loaded lists stay as they are. One long reading would hold up whatever is written meanwhile.
 */
export async function readHistory(chatId: ChatId | null, visit: (page: Message[]) => unknown): Promise<void> {
  let beforeTs = Infinity;
  for (;;) {
    const { page, first } = await readPage(chatId, beforeTs, PAGE);
    if (page.length && (await visit(page.reverse())) === false) return;
    if (first) return;
    beforeTs = page.at(-1)!.ts;
  }
}

/** In the key-value store: whether what was written before there were names has got them. */
const NAMED = 'agenda';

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

/** The dated messages on the disk, of one conversation or of all, in their order. */
export async function readDated(chatId: ChatId | null = null): Promise<Message[]> {
  await nameStored();
  const names = await db.getAll(STORES.KV, namesOf(chatId));
  const stored = await db.getMany(
    STORES.MESSAGES,
    names.map(({ v }) => v.id),
  );
  const isMeant = (message: Message | undefined) => message && (chatId === null || message.chatId === chatId);
  return (stored.filter(isMeant) as Message[]).sort((a, b) => (follows(a, b) ? 1 : -1));
}
