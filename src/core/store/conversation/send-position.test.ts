/*
 * Follows positions through their life in a direct chat with BEN: started, moved, stopped,
 * received, forwarded. What the app would send is collected in `sent`, and what it keeps is read
 * back from the disk through `stored`, so both sides of a change are checked. Several tests date
 * messages ahead of the local clock or reload the device, since a share has to end properly in
 * those cases too.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, emptyDevice, reloadedDevice } from '../../../../tests/support/empty-device.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { refuseWrites } from '../../../../tests/support/refuse-writes.ts';
import { minutesRestantes } from '../../media/position.ts';
import { db, STORES } from '../../transport/db.ts';
import type { Envelope } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Chat, Contact, Message } from '../types.ts';

const HERE = { lat: 48.8566, lon: 2.3522 };
const THERE = { lat: 50, lon: 3 };

let app: App;
let chat: Chat;
/** What leaves, in order. */
let sent: any[];

/**
 * Both ways out push to the same array, which keeps the order between them. It has to be called
 * again for each new app instance.
 */
const listen = (app: App) => {
  app._emit = async (_peer, _type, body) => {
    sent.push(body);
    return 'sent';
  };
  app._dispatchMessage = async (_chat, _message, body) => void sent.push(body);
};

beforeEach(async () => {
  app = await emptyDevice();
  sent = [];
  listen(app);
  chat = app._ensureDmChat(BEN);
  await app._persistChat(chat);
  // Without `added`, `isParted` would hold for this chat and every move of a share would be
  // refused.
  app.contacts.set(BEN, { id: BEN, name: 'Ben', avatar: null, bio: '', added: true });
});

const stored = async (id: string) => (await db.get(STORES.MESSAGES, id))!;
const received = (targetId: string, fields: object) => ({ kind: 'edit', targetId, chatId: chat.id, ...fields }) as any;

test('a share moves in place, and once stopped it takes and sends nothing more', async () => {
  const first = await app.startLivePosition(chat.id, HERE, 10_000);
  // The 10 seconds asked for are raised to the shortest duration, 60,000 ms. `until` and `maj`
  // come from the same instant, so the difference is exact.
  expect(first.live!.until - first.live!.maj).toBe(60_000);
  const second = await app.startLivePosition(chat.id, HERE);
  expect(first.live!.actif).toBe(false);
  await app.updateLivePosition(chat.id, second.id, THERE);
  expect(await stored(second.id)).toMatchObject({ position: THERE, live: { actif: true } });
  expect(await app.updateLivePosition(chat.id, second.id, { lat: 91, lon: 0 })).toBeNull();
  const ben = app.contacts.get(BEN)!;
  app.contacts.delete(BEN); // on another device, which has no such conversation
  expect(await app.updateLivePosition(chat.id, second.id, HERE)).toBeNull();
  app.contacts.set(BEN, ben);
  // Without a `peerId`, the member list decides, and the user is not in it.
  Object.assign(chat, { peerId: null, state: { members: [BEN] } }); // a group that has removed her
  expect(await app.updateLivePosition(chat.id, second.id, HERE)).toBeNull();
  Object.assign(chat, { peerId: BEN, state: undefined });
  await app.stopLivePosition(chat.id, second.id);
  expect(await app.updateLivePosition(chat.id, second.id, HERE)).toBeNull();
  expect(await app.stopLivePosition(chat.id, second.id)).toBeNull();
  expect(await stored(second.id)).toMatchObject({ position: THERE, live: { actif: false } });
  // One entry for each start, move and stop that took place; the refused calls have left nothing.
  // A stop carries no position, so it does not tell where the share ended.
  expect(sent.map(({ kind, position, live }) => [kind, position?.lat, live?.actif])).toEqual([
    ['position', HERE.lat, true],
    ['edit', undefined, false],
    ['position', HERE.lat, true],
    ['edit', THERE.lat, true],
    ['edit', undefined, false],
  ]);
});

test('a stop that the disk refuses has not taken place: it can be made again, here or on another device', async () => {
  const message = await app.startLivePosition(chat.id, HERE);
  const accept = refuseWrites(() => true);
  // `change` marks the share as stopped before it writes, to keep refreshes out. When the write
  // fails it puts the former `live` back; otherwise `isOwnShare` would be false and a second stop
  // would do nothing.
  await expect(app.stopLivePosition(chat.id, message.id)).rejects.toThrow('refused');
  accept();
  expect(message.live!.actif).toBe(true);
  await app._receiveEdit(ANA, received(message.id, { live: { ...message.live, actif: false }, sentAt: Date.now() }));
  expect((await stored(message.id)).live!.actif).toBe(false);
});

test('a received stop counts whatever its date, and what comes after it does not bring the share back', async () => {
  const live = { id: 'l_1', until: Date.now() + 600_000, actif: true, maj: 1 };
  const message = { id: 'm_ben', chatId: chat.id, senderId: BEN, ts: 1, kind: 'position', text: '', position: HERE, live };
  await db.put(STORES.MESSAGES, message as Message);
  const ahead = Date.now() + 600_000;
  await app._receiveEdit(ANA, received('m_ben', { position: THERE, live, sentAt: ahead })); // not hers
  await app._receiveEdit(BEN, received('m_ben', { position: THERE, live, sentAt: ahead }));
  // Dated ten minutes before the move already taken in, yet it counts. The move after it has the
  // latest date of all and still changes neither the place nor the state.
  await app._receiveEdit(BEN, received('m_ben', { live: { ...live, actif: false }, sentAt: ahead - 600_000 }));
  await app._receiveEdit(BEN, received('m_ben', { position: HERE, live, sentAt: ahead + 30_000 }));
  expect(await stored('m_ben')).toMatchObject({ position: THERE, live: { actif: false } });
});

test('a share by a clock that is ahead is called live no longer than it runs', async () => {
  const ahead = Date.now() + 600_000;
  // By the local clock this ends in 25 minutes: 10 for the sender's lead and 15 of sharing. The
  // stored share has to show 15, both on arrival and after a move.
  const live = { id: 'l_1', until: ahead + 900_000, actif: true, maj: ahead };
  await app._receiveMessage(
    BEN,
    { kind: 'position', msgId: 'm_ben', position: { ...HERE, label: '', precision: null }, live, sentAt: ahead },
    {} as Envelope,
  );
  expect(minutesRestantes((await stored('m_ben')).live)).toBe(15);
  await app._receiveEdit(BEN, received('m_ben', { position: THERE, live, sentAt: ahead + 1 }));
  const moved = await stored('m_ben');
  expect(moved).toMatchObject({ position: THERE });
  expect([minutesRestantes(moved.live), moved.live!.maj <= Date.now()]).toEqual([15, true]);
});

test.each(['blockContact', 'removeContact'] as const)(
  'after %s nobody is told where the user is, also when the conversation is not loaded',
  async part => {
    const { id } = await app.startLivePosition(chat.id, HERE);
    // The new instance has the chat but not its messages, so the stop must find the share on disk.
    app = reloadedDevice();
    listen(app);
    app._ensureDmChat(BEN);
    app.contacts.set(BEN, { id: BEN, name: 'Ben', added: true } as Contact);
    // Emptied so that the position sent at the start does not count as one sent after parting.
    sent = [];
    app[part](BEN).catch(() => {}); // no server hears it here
    // The call above is not awaited and its failure is ignored, so the test waits for the stop to
    // reach the disk.
    await eventually(async () => expect((await stored(id)).live!.actif).toBe(false));
    await app.openChat(chat.id);
    expect(await app.updateLivePosition(chat.id, id, THERE)).toBeNull();
    expect(sent.filter(({ position }) => position)).toEqual([]);
  },
);

test('a forwarded position stays where it is, and does not say that the user is there', async () => {
  const { position, live } = await app.startLivePosition(chat.id, { ...HERE, label: 'Ma position' });
  const forwarded = await app.forwardMessage(chat.id, { kind: 'position', text: '', position, live } as Message);
  expect(forwarded).toMatchObject({ position: { ...HERE, label: 'Position' } });
  // Without `live` the copy is no share of the user's, so `updateLivePosition` would not move it.
  expect(forwarded!.live).toBeUndefined();
  // Sending rejects an impossible latitude, whereas moving a share answers null.
  await expect(app.sendPosition(chat.id, { lat: 91, lon: 0 })).rejects.toThrow('position invalide');
});
