import { expect, test, vi } from 'vitest';
import { ANA, BEN, emptyDevice } from '../../../tests/support/empty-device.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { db, STORES } from '../transport/db.ts';
import { createEnvelope } from '../transport/protocol.ts';
import { followPages } from './pages.ts';
import type { Message, MessageBody } from './types.ts';

test('what another page writes while a conversation is being loaded here is shown here too', async () => {
  const app = await emptyDevice();
  followPages(app, Promise.resolve());
  const { id: chatId } = app._ensureDmChat(BEN);
  const otherPage = new BroadcastChannel('kelvo');
  const write = async (id: string, ts: number, fields: Partial<Message> = {}) => {
    await db.put(STORES.MESSAGES, { id, chatId, senderId: BEN, ts, kind: 'text', text: id, ...fields } as Message);
    otherPage.postMessage([{ store: STORES.MESSAGES, key: id, chatId }]);
  };
  await write('first', 1);
  await write('answer', 2, { threadId: 'first' });
  const { getMany } = db;
  vi.spyOn(db, 'getMany').mockImplementationOnce(async (...query) => {
    await write('meanwhile', 3);
    await new Promise(resolve => setTimeout(resolve, 100)); // a busy device
    return getMany(...query);
  });
  await app.openChat(chatId);
  await eventually(() => expect(app.messagesOf(chatId).map(({ id }) => id)).toEqual(['first', 'answer', 'meanwhile']));
  otherPage.close();
});

test('a conversation that is deleted here does not come back because another page has just written its record', async () => {
  const app = await emptyDevice();
  followPages(app, Promise.resolve());
  const chat = app._ensureDmChat(BEN);
  await app._persistChat(chat);
  let isRead = () => {};
  const reading = new Promise<void>(resolve => {
    isRead = resolve;
  });
  const { get } = db;
  vi.spyOn(db, 'get').mockImplementation(async (...query) => {
    const record = await get(...query);
    if (query[0] === STORES.CHATS) isRead();
    return record;
  });
  // Its messages take a while
  vi.spyOn(app, '_forgetSending').mockImplementation(async () => {
    const otherPage = new BroadcastChannel('kelvo');
    otherPage.postMessage([{ store: STORES.CHATS, key: chat.id }]);
    await Promise.race([reading, new Promise(resolve => setTimeout(resolve, 300))]);
    await new Promise(resolve => setTimeout(resolve, 20));
    otherPage.close();
  });
  await app.deleteChat(chat.id);
  await reading;
  await eventually(async () => expect([app.chats.size, await db.count(STORES.CHATS)]).toEqual([0, 0]));
  vi.restoreAllMocks();
});

test('what another page stored and could not tell of before it was closed is shown when it arrives here', async () => {
  const app = await emptyDevice();
  app._sendReceipt = async () => {};
  const { id: chatId } = app._ensureDmChat(BEN);
  const arrive = (msgId: string, sentAt: number) =>
    app._receiveMessage(
      BEN,
      { kind: 'text', msgId, text: msgId, sentAt } as MessageBody,
      createEnvelope({ from: BEN, to: ANA, type: 'message', body: { iv: '', ct: '' } }),
    );
  await arrive('first', 1000);
  const stored = { ...app.messagesOf(chatId)[0]!, id: 'second', text: 'second', ts: 2000 };
  await db.put(STORES.MESSAGES, stored);
  await arrive('third', 3000);
  await arrive('second', 2000);
  expect(app.messagesOf(chatId).map(({ id }) => id)).toEqual(['first', 'second', 'third']);
});
