/*
 * Runs the clean-up of stored files against a real store, filled by hand with files of chosen
 * ages. A file survives when a message or a library names it, or when it is younger than the limit
 * of the call. The file sizes follow from their ids, so the expected byte totals can be added up
 * by eye.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import type { App } from '../store.ts';
import type { Chat, Message } from '../types.ts';
import { makeRoom } from './storage.ts';

let app: App;
beforeEach(async () => {
  // Only the date stands still, so ages are exact to the millisecond while real timers go on
  // running.
  vi.useFakeTimers({ toFake: ['Date'] });
  app = await emptyDevice();
});
afterEach(() => {
  vi.useRealTimers();
});

const MINUTE = 60_000;
const keep = (id: string, minutes: number | null) => {
  const blob = new Blob([id]);
  // Without a date a file has no age to protect it, so it goes as soon as nothing names it.
  const at = minutes === null ? undefined : Date.now() - minutes * MINUTE;
  return db.put(STORES.FILES, { id, blob, name: id, mime: '', size: blob.size, at: at as number });
};
const left = async () => (await db.getAll(STORES.FILES)).map(({ id }) => id);

test('only files that no message and no library needs go, and only after a while', async () => {
  // Far more messages of one instant than are read at once, none of them loaded.
  const messages = Array.from({ length: 2100 }, (_, n) => {
    // Messages 0 to 1499 share ts 5 and the other 600 have ts 6, so att_1499 is the last of its
    // instant and att_2099 the last of all.
    return { id: `m_${n}`, chatId: 'c', ts: 5 + Math.floor(n / 1500), attachment: { id: `att_${n}` } } as Message;
  });
  await db.putMany(STORES.MESSAGES, messages);
  app.chats.set('grp_1', { id: 'grp_1', library: { entries: [{ id: 'lib_1' }] } } as unknown as Chat);
  const needed = ['att_0', 'att_1499', 'att_2099', 'lib_1'];
  for (const id of needed) await keep(id, 1000);
  await keep('fresh', 4);
  await keep('old', 6);
  await keep('older', 11);
  await keep('undated', null);

  const trial = await app.purgeOrphanFiles({ dryRun: true });
  // The default limit is 5 minutes: old, older and undated would go, 3 + 5 + 7 = 15 bytes.
  expect(trial).toEqual({ examines: 8, supprimes: 3, octets: 15, conserves: 5 });
  expect(await db.count(STORES.FILES)).toBe(8);

  const told: unknown[] = [];
  app.addEventListener('toast', ({ detail }) => told.push(detail));
  app.addEventListener('storage', ({ detail }) => told.push(detail));
  await app._entretienStockage();
  // Upkeep waits 10 minutes, so old stays at 6 and only older and undated go, 12 bytes.
  expect(await left()).toEqual(['att_0', 'att_1499', 'att_2099', 'fresh', 'lib_1', 'old']);
  const toast = { level: 'info', code: 'storage-cleaned', params: { n: 2, taille: '12 o' } };
  expect(told).toEqual([toast, expect.objectContaining({ files: 6, messages: 2100, fileBytes: 34, fileLimitBytes: 2 ** 31 })]);

  await app.purgeOrphanFiles();
  expect(await left()).toEqual(['att_0', 'att_1499', 'att_2099', 'fresh', 'lib_1']);
  expect(app._octetsFichiers).toBe(31);
});

test('room that another page of the browser has made is found before a file is refused, and shown', async () => {
  await keep('att_0', 1); // too new to be tidied away
  app._octetsFichiers = 2 ** 31;
  expect((await app.storageInfo()).fileBytes).toBe(5);
  // Measuring has just corrected the counter to 5. It is set to the limit again so that makeRoom
  // has to measure for itself, and 5 + 9 fits.
  app._octetsFichiers = 2 ** 31;
  expect(await makeRoom(app, 9)).toBe(true);
});
