/*
 * Runs the sweep of expired statuses against a real store, with the time passed in as an argument
 * so that no clock needs faking. The first test covers how far back a sweep reads, which depends
 * on the note left by an earlier one; the second covers what deletion does to a conversation's
 * unread count and preview.
 */
import { expect, test } from 'vitest';
import { BEN, emptyDevice, reloadedDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import type { Message } from '../types.ts';

const DAY = 86_400_000;

test('a device that was off for ten days loses its expired statuses at the next start, and nothing else', async () => {
  const now = Date.now();
  // This sweep finds nothing; it is run for the note it leaves, dated ten days ago, from which the
  // reloaded app starts its reading.
  await (await emptyDevice()).purgerStatutsExpires(now - 10 * DAY);
  const app = reloadedDevice();
  const { id: chatId } = app._ensureDmChat(BEN);
  // Every row, even the plain text, carries a status that lasts one day from `ts`: at `now` the
  // one aged 0.5 is still valid, those aged 3 and 9.5 are not, and only the kind spares the text.
  const row = (id: string, age: number, fields = {}): Message => ({
    ...{ id, chatId, senderId: BEN, ts: now - age * DAY, kind: 'statut', text: id, state: 'delivered' },
    statut: { texte: id, couleur: 'vert', duree: DAY, expiresAt: now - age * DAY + DAY },
    ...fields,
  });
  await db.putMany(STORES.MESSAGES, [row('old', 9.5), row('gone', 3), row('fresh', 0.5), row('text', 3, { kind: 'text' })]);
  await app.openChat(chatId);
  const left = () => app.messagesOf(chatId).map(({ id }) => id);

  expect([await app.purgerStatutsExpires(now), left()]).toEqual([2, ['text', 'fresh']]);
  expect((await db.getAll(STORES.MESSAGES)).map(({ id }) => id).sort()).toEqual(['fresh', 'text']);

  // Without a note of a former sweep, eight days are enough
  await db.clear(STORES.KV);
  await db.putMany(STORES.MESSAGES, [row('old', 9.5)]);
  // Needs another new app, because the starting point is remembered per app and the former one
  // would still reach the row.
  expect(await reloadedDevice().purgerStatutsExpires(now)).toBe(0);
});

test('the record of a conversation keeps neither the words of an expired status nor its count', async () => {
  const now = Date.now();
  const app = await emptyDevice();
  const chat = app._ensureDmChat(BEN);
  const say = (id: string, age: number, fields = {}) =>
    app._appendMessage({ id, chatId: chat.id, senderId: BEN, ts: now - age, kind: 'text', text: id, state: 'read', ...fields });
  // Expires 5 s after `now`, so the first sweep takes only the entry whose status is null and the
  // second takes both of these.
  const statut = { texte: 'Salle 12', couleur: 'vert', duree: 3_600_000, expiresAt: now + 5000 };
  await say('lu', 9000);
  await say('lu aussi', 8000, { kind: 'statut', statut });
  await say('non lu', 7000);
  await say('en retard', 6000, { kind: 'statut', statut: null });
  await say('dernier', 5000, { kind: 'statut', statut });
  chat.unread = 2; // what had expired when it came was never counted

  expect(await app.purgerStatutsExpires(now)).toBe(1);
  expect([chat.unread, chat.lastMessage?.text]).toEqual([2, 'dernier']);
  // Read from the newest on, with 2 unread: 'dernier' is unread and lowers the count to 1, 'non
  // lu' takes that one place, and 'lu aussi' goes without lowering anything.
  expect(await app.purgerStatutsExpires(now + 5000)).toBe(2);
  const record = (await db.get(STORES.CHATS, chat.id))!;
  expect([record.unread, record.lastMessage?.text]).toEqual([1, 'non lu']);
  expect(JSON.stringify(record)).not.toContain('Salle 12');
});
