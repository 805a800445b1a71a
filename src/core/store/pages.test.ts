import { expect, test, vi } from 'vitest';
import { BEN, emptyDevice } from '../../../tests/support/empty-device.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { db, STORES } from '../transport/db.ts';
import { followPages } from './pages.ts';
import type { Message } from './types.ts';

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
