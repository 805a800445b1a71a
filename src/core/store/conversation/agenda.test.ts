import { expect, test } from 'vitest';
import { ANA, BEN, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import type { Kind } from '../../transport/protocol.ts';
import type { Message } from '../types.ts';
import { agendaMessages } from './agenda.ts';

test('what is older than the loaded messages is looked for once, then read as it stands, and never given twice', async () => {
  const app = await emptyDevice();
  const { id: chatId } = app._ensureDmChat(BEN);
  const row = (ts: number, kind: Kind) =>
    ({ id: `m_${ts}`, chatId, senderId: ANA, ts, kind, text: '', state: 'sent' }) as Message;
  const rows = [row(1, 'tache-maj'), row(2, 'text'), row(3, 'tache-maj')];
  await db.putMany(STORES.MESSAGES, [...rows, ...Array.from({ length: 400 }, (_, n) => row(10 + n, 'text'))]);
  const older = async () => (await agendaMessages(app, chatId)).filter(({ ts }) => ts < 10).map(({ id, text }) => id + text);
  expect(await older()).toEqual(['m_1', 'm_3']);
  await app._patchMessage(chatId, 'm_3', { text: ' !' });
  expect(await older()).toEqual(['m_1', 'm_3 !']);
  await app.loadOlder(chatId, 10);
  expect(await older()).toEqual(['m_1', 'm_2', 'm_3 !']);
});
