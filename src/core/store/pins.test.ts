/*
 * Checks pinning and archiving through an `App`, comparing what memory shows with the chat record
 * that reaches the database. Before each test the stores are emptied and a fresh `App` gets one
 * direct chat. Its two messages are set in memory alone, which is enough because pins are checked
 * against the loaded messages.
 */
import { beforeEach, expect, test } from 'vitest';
import { db, STORES } from '../transport/db.ts';
import { App } from './store.ts';
import type { Account, Message } from './types.ts';

const ANA = 'kl-AAAA-AAAA';

let app: App;
let chatId: string;
beforeEach(async () => {
  for (const store of Object.values(STORES)) await db.clear(store);
  app = new App();
  app.me = { id: ANA } as Account;
  chatId = app._ensureDmChat('kl-BBBB-BBBB').id;
  app.messages.set(
    chatId,
    ['m_1', 'm_2'].map(id => ({ id }) as Message),
  );
});

const record = async () => (await db.get(STORES.CHATS, chatId))!;
const shown = () => app.pinnedMessagesOf(chatId).map(({ id }) => id);

test('pins stand newest first, go when pinned again, and all at once without a message', async () => {
  expect([await app.pinMessage(chatId, 'm_1'), await app.pinMessage(chatId, 'm_2')]).toEqual(['m_1', 'm_2']);
  expect([shown(), (await record()).pinnedMessageId]).toEqual([['m_2', 'm_1'], 'm_2']);
  // 'm_2' is pinned already, so this call unpins it; 'm_old' is not a loaded message, so nothing
  // happens. Both give null.
  expect([await app.pinMessage(chatId, 'm_2'), await app.pinMessage(chatId, 'm_old')]).toEqual([null, null]);
  expect([shown(), (await record()).pinnedMessageId]).toEqual([['m_1'], 'm_1']);
  expect([await app.pinMessage(chatId), shown(), (await record()).pinnedMessageId]).toEqual([null, [], null]);
});

test('the one pin of an older record is a pin like the others', async () => {
  // With no `pins` list on the chat, `pinsOf` builds one from this field, and the next pin stores
  // that list.
  app.chats.get(chatId)!.pinnedMessageId = 'm_1';
  expect(app.pinnedMessageOf(chatId)?.id).toBe('m_1');
  await app.pinMessage(chatId, 'm_2');
  expect((await record()).pins).toMatchObject([{ msgId: 'm_2' }, { msgId: 'm_1', by: ANA }]);
});

test('a conversation is archived with its date and brought back', async () => {
  expect(await app.archiveChat(chatId)).toBe(true);
  expect((await record()).archivedAt).toBeGreaterThan(0);
  // False is the state just set; null means that there is no such chat.
  expect([await app.archiveChat(chatId, false), await app.archiveChat('nowhere')]).toEqual([false, null]);
  expect(await record()).toMatchObject({ archived: false, archivedAt: null });
});
