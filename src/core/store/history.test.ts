/*
 * Puts messages and chat records straight into the database, then checks that paged reading
 * returns them whole and that unread counts are put right at a start. The last two tests load a
 * reloaded device twice, because neither correction may add up over restarts.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, emptyDevice, reloadedDevice } from '../../../tests/support/empty-device.ts';
import { db, STORES } from '../transport/db.ts';
import { countLast, readHistory, recountUnread } from './history.ts';
import { previewOf } from './messages.ts';
import type { Message } from './types.ts';

beforeEach(emptyDevice);

test('a long history comes whole, newest first, of one conversation or of all, and stops when told', async () => {
  // More messages of one instant than a page holds
  const messages = Array.from({ length: 2400 }, (_, n) => {
    // 1500 messages share ts 5, so page boundaries fall among equals and ts alone cannot tell
    // where the next page begins.
    return { id: `m_${n}`, chatId: n % 3 ? 'a' : 'b', ts: n < 1500 ? 5 : n / 2 } as Message;
  });
  await db.putMany(STORES.MESSAGES, messages);
  const read = async (chatId: string | null) => {
    const found: Message[] = [];
    await readHistory(chatId, page => {
      expect(page.length).toBeLessThanOrEqual(500); // whatever somebody has sent, each reading stays short
      found.push(...page);
    });
    expect(found.every(({ ts }, at) => !at || ts <= found[at - 1]!.ts)).toBe(true);
    // Order among equal ts is left open, so ids are compared sorted; one skipped or read twice
    // would still show.
    return found.map(({ id }) => id).sort();
  };
  const ids = (kept: Message[]) => kept.map(({ id }) => id).sort();
  expect(await read(null)).toEqual(ids(messages));
  expect(await read('a')).toEqual(ids(messages.filter(({ chatId }) => chatId === 'a')));
  expect(await read('c')).toEqual([]);

  let pages = 0;
  await readHistory(null, () => ++pages < 2);
  expect(pages).toBe(2);
});

test('attendance that an earlier version counted as unread is taken off, once', async () => {
  const app = await emptyDevice();
  const chat = app._ensureDmChat(BEN);
  const kinds = ['text', 'text', 'presence', 'text', 'tache-maj', 'presence', 'text'] as const;
  const rows = kinds.map((kind, n) => ({
    id: `m_${n}`,
    chatId: chat.id,
    senderId: n === 5 ? ANA : BEN,
    ts: n + 1,
    kind,
    text: '',
  }));
  await db.putMany(STORES.MESSAGES, rows as Message[]);
  // Counted back from the newest, the 4 are m_6, m_4, m_3 and m_2; m_4 and m_2 are silent, which
  // leaves 2.
  await app._persistChat(Object.assign(chat, { unread: 4 })); // from the first attendance on
  // A second recount would take m_4 off again and give 1; the stored flag prevents it.
  for (let start = 0; start < 2; start++) {
    const next = reloadedDevice();
    await next._loadChats();
    await recountUnread(next);
    expect(next.chats.get(chat.id)!.unread).toBe(2);
  }
});

test('what came as the page was closed is counted and previewed when it is opened again', async () => {
  const app = await emptyDevice();
  const chat = app._ensureDmChat(BEN);
  const messages = [1, 2, 3].map(
    n => ({ id: `m_${n}`, chatId: chat.id, senderId: BEN, ts: n, kind: 'text', text: `${n}` }) as Message,
  );
  await db.putMany(STORES.MESSAGES, messages);
  await app._persistChat(Object.assign(chat, { unread: 1, lastMessage: previewOf(messages[0]!) }));
  // The record ends at ts 1, so m_2 and m_3 raise 1 to 3; from a record that ends at ts 3, nothing
  // more is added.
  for (let start = 0; start < 2; start++) {
    const next = reloadedDevice();
    await next._loadChats();
    await countLast(next);
    expect(next.chats.get(chat.id)).toMatchObject({ unread: 3, lastMessage: { text: '3' } });
  }
});
