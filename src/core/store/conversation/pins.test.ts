/*
 * Pins messages of a direct conversation and compares the list shown with the stored record, where
 * `pinnedMessageId` has to follow the newest pin.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import type { App } from '../store.ts';
import type { Message } from '../types.ts';

let app: App;
let chatId: string;
beforeEach(async () => {
  app = await emptyDevice();
  chatId = app._ensureDmChat(BEN).id;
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
  // Pinning m_2 again takes it down. m_old is neither loaded nor pinned, so that call returns null
  // and leaves m_1 where it is.
  expect([await app.pinMessage(chatId, 'm_2'), await app.pinMessage(chatId, 'm_old')]).toEqual([null, null]);
  expect([shown(), (await record()).pinnedMessageId]).toEqual([['m_1'], 'm_1']);
  expect([await app.pinMessage(chatId), shown(), (await record()).pinnedMessageId]).toEqual([null, [], null]);
});

test('the one pin of an older record is a pin like the others', async () => {
  // Only the single field is set and `pins` is missing, so the pin is built on reading, with the
  // user as `by`; the next pin then writes both into the list.
  app.chats.get(chatId)!.pinnedMessageId = 'm_1';
  expect(app.pinnedMessageOf(chatId)?.id).toBe('m_1');
  await app.pinMessage(chatId, 'm_2');
  expect((await record()).pins).toMatchObject([{ msgId: 'm_2' }, { msgId: 'm_1', by: ANA }]);
});
