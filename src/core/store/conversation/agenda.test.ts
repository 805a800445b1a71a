/*
 * Checks what the agenda reads of a conversation when part of it is only on the disk. Both tests
 * put rows straight into the database, past the store, and compare the ids that `agendaMessages`
 * or `agendas` gives before and after a change. The stages build on one another, so their order
 * matters.
 */
import { expect, test } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import type { Kind } from '../../transport/protocol.ts';
import type { Message } from '../types.ts';
import { agendaMessages, agendas } from './agenda.ts';

test('what is older than the loaded messages is looked for once, then read as it stands, and never given twice', async () => {
  const app = await emptyDevice();
  const { id: chatId } = app._ensureDmChat(BEN);
  const row = (ts: number, kind: Kind) =>
    ({ id: `m_${ts}`, chatId, senderId: ANA, ts, kind, text: '', state: 'sent' }) as Message;
  const rows = [row(1, 'tache-maj'), row(2, 'text'), row(3, 'tache-maj')];
  // These 400 later texts are enough to keep the three early rows out of what `openChat` loads.
  await db.putMany(STORES.MESSAGES, [...rows, ...Array.from({ length: 400 }, (_, n) => row(10 + n, 'text'))]);
  const older = async () => (await agendaMessages(app, chatId)).filter(({ ts }) => ts < 10).map(({ id, text }) => id + text);
  expect(await older()).toEqual(['m_1', 'm_3']);
  await app._patchMessage(chatId, 'm_3', { text: ' !' });
  expect(await older()).toEqual(['m_1', 'm_3 !']);
  // From here m_1 and m_3 are both loaded and on the disk, and `joined` drops the disk copies; m_2
  // is not dated and comes from the loaded list alone.
  await app.loadOlder(chatId, 10);
  expect(await older()).toEqual(['m_1', 'm_2', 'm_3 !']);
});

test('the dated messages of all conversations are there without loading any; those of a deleted one leave nothing', async () => {
  const app = await emptyDevice();
  const chats = [BEN, CLEO].map(id => app._ensureDmChat(id).id);
  const deadline = (id: string, chatId: string, quand: number) => {
    const echeance = { titre: id, quand, details: '', rappel: true };
    return { id, chatId, senderId: ANA, ts: 1, kind: 'echeance', text: id, state: 'sent', echeance } as Message;
  };
  // Written before there were names
  await db.put(STORES.MESSAGES, deadline('old', chats[0]!, 50));
  const found = async () => {
    const agenda = await agendas(app, 50);
    return chats.map(chatId => (agenda.get(chatId) ?? []).map(({ id }) => id));
  };
  // A deadline at 50 is not past at 50: the bound is inclusive.
  expect(await found()).toEqual([['old'], []]);
  await app._appendMessage(deadline('past', chats[1]!, 49));
  await app._appendMessage(deadline('new', chats[1]!, 51));
  // With the memory emptied only the disk can answer, and the size of 0 shows that asking loaded
  // nothing.
  app.messages.clear();
  expect([await found(), app.messages.size]).toEqual([[['old'], ['new']], 0]);
  await app.deleteChat(chats[1]!);
  expect(await found()).toEqual([['old'], []]);
  expect((await db.getAll(STORES.KV)).filter(({ k }) => k.includes(chats[1]!))).toEqual([]);
});
