/*
 * Checks the conversation list on a device made anew for each test: what each list shows and in
 * which order, that archiving reaches the stored record, and that the chain of writes holds no
 * results.
 */
import { beforeEach, expect, test } from 'vitest';
import { BEN, emptyDevice } from '../../../tests/support/empty-device.ts';
import { db, STORES } from '../transport/db.ts';
import type { App } from './store.ts';
import type { Chat } from './types.ts';

let app: App;
beforeEach(async () => {
  app = await emptyDevice();
});

test('the lists show pinned conversations first, and archived ones in one list at a time', async () => {
  for (const [id, fields] of Object.entries<Partial<Chat>>({
    old: { updatedAt: 1 },
    new: { updatedAt: 3 },
    pinned: { updatedAt: 2, pinned: true },
    shelved: { updatedAt: 4, archived: true },
    woken: { updatedAt: 5, archived: true, unread: 2 },
  })) {
    await app._persistChat({ id, unread: 0, name: id, members: [], ...fields } as Chat);
  }
  const ids = (list: Chat[]) => list.map(({ id }) => id).join(' ');
  // `woken` is archived, but its 2 unread messages bring it back here, while `pinned` leads
  // although its date, 2, is older than 5 and 3.
  expect(ids(app.chatsList())).toBe('pinned woken new old');
  expect(ids(app.archivedChats())).toBe('shelved');
  expect(app.unreadTotal()).toBe(2);
});

test('a conversation is archived with its date and brought back', async () => {
  const chatId = app._ensureDmChat(BEN).id;
  const record = () => db.get(STORES.CHATS, chatId);
  expect(await app.archiveChat(chatId)).toBe(true);
  expect((await record())!.archivedAt).toBeGreaterThan(0);
  // Here `false` is the new state, not a failure; `null` means no such conversation.
  expect([await app.archiveChat(chatId, false), await app.archiveChat('nowhere')]).toEqual([false, null]);
  expect(await record()).toMatchObject({ archived: false, archivedAt: null });
});

test('a page that stays open for weeks remembers nothing of what it has written', async () => {
  await app._persistChat(app._ensureDmChat(BEN));
  // Without the closing `then`, each write would nest the results of those before it.
  expect(await app._mail.writes).toBeUndefined();
});
