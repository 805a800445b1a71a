/*
 * Checks what a page sends of the messages that a former page left unfinished. The tests put such
 * messages in the database, or have a first `App` start them, then run `resumeInterrupted` on an
 * `App` whose sending merely notes ids, and compare the ids noted. What a former page hands on
 * goes through the database, so a reload is a second `App` over the same stores, which must load
 * its chats before it resumes.
 */
import { expect, test, vi } from 'vitest';
import { ANA, BEN, CLEO, DAN, emptyDevice, loseLocks, reloadedDevice } from '../../../../tests/support/empty-device.ts';
import { refuseWrites } from '../../../../tests/support/refuse-writes.ts';
import { db, STORES } from '../../transport/db.ts';
import { INLINE_ATTACHMENT_MAX } from '../../transport/protocol.ts';
import type { PeerManager } from '../../transport/rtc.ts';
import { ownMessage } from '../messages.ts';
import type { App } from '../store.ts';
import type { Contact, Message } from '../types.ts';
import { resumeInterrupted } from './retry.ts';

/** A device whose friends can all be reached by direct links; it notes in `dispatched` what it sends. */
function connected(app: App, dispatched: string[]): App {
  // Nothing is written to the stored message here, so its state afterwards is what the resumption
  // itself left.
  app._dispatchMessage = async (_chat, { id }) => void dispatched.push(id);
  // Only these two methods exist: code under test that calls another one on `peers` throws.
  app.peers = { bulkConnected: () => true, isProven: () => true } as unknown as PeerManager;
  return app;
}

/**
 * One byte over the limit makes `isWhole` false in `resume`: the file goes straight to `sendAgain`
 * and is never put back to `queued`.
 */
const film = new Blob([new Uint8Array(INLINE_ATTACHMENT_MAX + 1)]);
/**
 * One second before this run began, as a message of an earlier page would be dated.
 */
const before = performance.timeOrigin - 1000;

test('a page sends the file that another one was sending when it was closed, and none that an earlier version had sent', async () => {
  const dispatched: string[] = [];
  const former = connected(await emptyDevice(), dispatched);
  const chat = former._ensureDmChat(BEN);
  former._sendBlobToPeer = () => new Promise(() => {}); // still on its way when the page is closed
  const { id, attachment } = await former.sendAttachment(chat.id, film, { ts: before });
  // No longer `sending`, the message escapes the scan by state: only the list that
  // `directSendings` reads still tells that its file is due.
  await former._patchMessage(chat.id, id, { state: 'delivered' });
  // Same state and same date, but absent from that list: this one must stay where it is.
  const old = { id: 'm_old', chatId: chat.id, senderId: ANA, ts: before, kind: 'file', text: '', state: 'delivered' } as const;
  await db.put(STORES.MESSAGES, { ...old, attachment: { ...attachment!, id: 'att_old' } } as Message);
  await db.putFile('att_old', film);

  dispatched.length = 0;
  const other = connected(reloadedDevice(), dispatched);
  // `sendAgain` returns quietly when the chat is unknown, so without this the empty list below
  // would prove nothing.
  await other._loadChats();
  await resumeInterrupted(other);
  expect(dispatched).toEqual([]); // the page that sends it is still open
  await loseLocks();
  // The first round sends the file, the second must find nothing left: the id is expected once,
  // not twice.
  for (let page = 0; page < 2; page++) {
    const next = connected(reloadedDevice(), dispatched);
    await next._loadChats();
    next._sendBlobToPeer = async () => true;
    next.economieActif = () => true;
    await resumeInterrupted(next);
    // The file may still be under way when `resumeInterrupted` resolves. The next page must not
    // open before the entry is gone, or it could take the file up again.
    await expect.poll(async () => (await db.get(STORES.MESSAGES, id))!.attachment!.pending).toBe(false);
    await expect.poll(() => db.kvGet('envoisDirects')).toEqual([]);
  }
  expect(dispatched).toEqual([id]);
});

test('what a former page left behind leaves although the disk refuses to write about it', async () => {
  const dispatched: string[] = [];
  const app = connected(await emptyDevice(), dispatched);
  const { id: chatId } = app._ensureDmChat(BEN);
  const left = { chatId, senderId: ANA, ts: before, kind: 'text', text: 'hello', state: 'sending' } as const;
  await db.putMany(STORES.MESSAGES, [
    { ...left, id: 'm_1' },
    { ...left, id: 'm_2', ts: before + 1 },
  ] as Message[]);
  // A message already `sending` needs no write before it leaves, since `sendAgain` patches only
  // `failed` ones.
  const accept = refuseWrites(store => store === STORES.MESSAGES);
  await resumeInterrupted(app);
  accept();
  // The scan runs from the newest date back and meets `m_2` first; the sort by `ts` restores the
  // order of writing.
  expect(dispatched).toEqual(['m_1', 'm_2']);
});

test('what a former page left behind does not leave for whom the user has blocked or removed since', async () => {
  const dispatched: string[] = [];
  const app = connected(await emptyDevice(), dispatched);
  app.contacts.set(BEN, { id: BEN, added: true, blocked: true } as Contact);
  await db.kvSet('contactsQuittes', [{ who: CLEO, sentAt: Date.now() }]);
  const left = { senderId: ANA, ts: before, kind: 'text', text: 'hello', state: 'sending' } as const;
  const messages = [BEN, CLEO, DAN].map(id => ({ ...left, id: `m_${id}`, chatId: app._ensureDmChat(id).id }));
  await db.putMany(STORES.MESSAGES, messages as Message[]);
  await resumeInterrupted(app);
  const states = (await db.getAll(STORES.MESSAGES)).map(({ state }) => state);
  // DAN's message keeps `sending` because the replaced dispatch changes no state; the other two
  // were marked `failed` without being dispatched.
  expect([dispatched, states]).toEqual([[`m_${DAN}`], ['failed', 'failed', 'sending']]);
});

test.each([
  ['an hour', 3_600_000],
  ['the moment in which the next page connects', 0],
])('an answer that was cut off leaves with the next page though the clock of whoever asked is ahead by %s', async (_, lead) => {
  const former = await emptyDevice();
  const chat = former._ensureDmChat(BEN);
  // Dated at or after the opening of the next page, it would be missed by a comparison of dates;
  // `resume` goes by the ids in `begun` instead.
  const ahead = { ...ownMessage(former, chat.id), ts: Date.now() + lead, kind: 'text', text: 'done' } as const;
  await former._appendMessage(ahead);
  const dispatched: string[] = [];
  const next = connected(reloadedDevice(), dispatched);
  await next._loadChats();
  await resumeInterrupted(next);
  expect(dispatched).toEqual([ahead.id]);
});

test('what was cut off in a group waits while its members are asked what has changed in a long absence, though not for ever', async () => {
  // Only the date is faked: real timers keep running for whatever the database and the awaited
  // calls need.
  vi.useFakeTimers({ toFake: ['Date'] });
  const dispatched: string[] = [];
  const app = connected(await emptyDevice(), dispatched);
  const { id: chatId } = app._ensureGroupChat({ groupId: 'g', members: [ANA, BEN, CLEO] });
  const left = { id: 'm_1', chatId, senderId: ANA, ts: before, kind: 'text', text: 'hello', state: 'sending' };
  await db.put(STORES.MESSAGES, left as Message);
  // This makes `resume` pass over the group's message and set `interruptedResumed` back to false,
  // without which the second call would return at once.
  Object.assign(app._groups, { isBehind: true, backAt: Date.now() });
  await resumeInterrupted(app);
  expect(dispatched).toEqual([]);
  vi.advanceTimersByTime(60_000);
  await resumeInterrupted(app);
  vi.useRealTimers();
  expect(dispatched).toEqual(['m_1']);
});
