import { expect, test } from 'vitest';
import { ANA, BEN, emptyDevice, reloadedDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import { INLINE_ATTACHMENT_MAX } from '../../transport/protocol.ts';
import type { PeerManager } from '../../transport/rtc.ts';
import type { App } from '../store.ts';
import type { Message } from '../types.ts';
import { resumeInterrupted } from './retry.ts';

test('a new page sends the file that the former one was sending, and none that an earlier version had sent', async () => {
  const film = new Blob([new Uint8Array(INLINE_ATTACHMENT_MAX + 1)]);
  const before = performance.timeOrigin - 1000;
  const dispatched: string[] = [];
  const quiet = (app: App) => {
    app._dispatchMessage = async (_chat, { id }) => void dispatched.push(id);
    app.peers = { bulkConnected: () => true, isProven: () => true } as unknown as PeerManager;
    return app;
  };
  const former = quiet(await emptyDevice());
  const chat = former._ensureDmChat(BEN);
  former._sendBlobToPeer = () => new Promise(() => {}); // still on its way when the page is closed
  const { id, attachment } = await former.sendAttachment(chat.id, film, { ts: before });
  await former._patchMessage(chat.id, id, { state: 'delivered' });
  const old = { id: 'm_old', chatId: chat.id, senderId: ANA, ts: before, kind: 'file', text: '', state: 'delivered' } as const;
  await db.put(STORES.MESSAGES, { ...old, attachment: { ...attachment!, id: 'att_old' } } as Message);
  await db.putFile('att_old', film);

  dispatched.length = 0;
  for (let page = 0; page < 2; page++) {
    const next = quiet(reloadedDevice());
    await next._loadChats();
    next._sendBlobToPeer = async () => true;
    next.economieActif = () => true;
    await resumeInterrupted(next);
    await expect.poll(async () => (await db.get(STORES.MESSAGES, id))!.attachment!.pending).toBe(false);
    await expect.poll(() => db.kvGet('envoisDirects')).toEqual([]);
  }
  expect(dispatched).toEqual([id]);
});
