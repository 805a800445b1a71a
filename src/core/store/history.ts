import type { ChatId } from '../transport/protocol.ts';
import { readPage } from './messages.ts';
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
