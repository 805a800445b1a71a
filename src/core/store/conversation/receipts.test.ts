/*
 * Runs receipts and typing notices through a real App whose `_emit` is replaced by a recorder, so
 * what would leave for a peer lands in `sent` as a pair of peer and body. The app is rebuilt
 * before each test, with Ana as the user in a group with Ben and Cleo. Outgoing cases call
 * `markRead`, `setTyping` or `_sendReceipt` and look at `sent`; incoming ones feed
 * `_receiveTyping` or `_receiveReceipt` and look at the state left in the app.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '../../transport/db.ts';
import { DEFAULT_SETTINGS } from '../settings.ts';
import { App } from '../store.ts';
import type { Chat, Contact, Message } from '../types.ts';

const [ANA, BEN, CLEO] = ['kl-AAAA-AAAA', 'kl-BBBB-BBBB', 'kl-CCCC-CCCC'];
const CHAT = 'grp_g1';
let app: App;
let sent: [peerId: string, body: any][];
beforeEach(() => {
  app = new App();
  app.me = { id: ANA, name: 'Ana' } as any;
  app.settings = { ...DEFAULT_SETTINGS };
  app.chats.set(CHAT, { id: CHAT, type: 'group', groupId: 'g1', name: 'Trio', members: [ANA, BEN, CLEO], unread: 3 } as Chat);
  sent = [];
  app._emit = async (peerId, _type, body) => {
    sent.push([peerId, body]);
    return 'sent';
  };
});
afterEach(() => vi.useRealTimers());

test('who writes is shown until they stop or fall silent, and says so at most every four seconds', async () => {
  vi.useFakeTimers();
  // Empties `sent` after moving the clock, so that the peers returned are those of this one call.
  const said = async (state: boolean, after: number) => {
    vi.advanceTimersByTime(after);
    sent = [];
    await app.setTyping(CHAT, state);
    return sent.map(([peerId]) => peerId);
  };
  expect(await said(true, 0)).toEqual([BEN, CLEO]);
  expect(await said(true, 3999)).toEqual([]);
  // A stop leaves at any time but restarts the four seconds: 3999 ms after it a new start is still
  // held back, and one more millisecond lets it go.
  expect(await said(false, 0)).toEqual([BEN, CLEO]);
  expect(await said(true, 3999)).toEqual([]);
  expect(await said(true, 1)).toEqual([BEN, CLEO]);

  // The group id finds the chat, whatever chat id the sender names.
  const hear = (from: string, state: boolean) =>
    app._receiveTyping(from, { kind: 'typing', state, chatId: 'whatever', groupId: 'g1' });
  hear(BEN, true);
  hear(CLEO, true);
  hear(CLEO, false);
  expect(app.typingIn(CHAT)).toEqual([BEN]);
  vi.advanceTimersByTime(8000);
  // Renews the notice: 11,999 ms later Ben still shows, though 19,999 ms have passed since his
  // first one. After 12,500 ms the timer has removed the entry itself, hence the size of 0.
  hear(BEN, true);
  vi.advanceTimersByTime(11_999);
  expect(app.typingIn(CHAT)).toEqual([BEN]);
  vi.advanceTimersByTime(501);
  expect([app.typingIn(CHAT), app.typing.size]).toEqual([[], 0]);

  // The setting works both ways; 9000 ms is past the interval, so the silence comes from the
  // setting alone.
  app.settings.typingIndicators = false;
  hear(BEN, true);
  expect([app.typingIn(CHAT), await said(true, 9000)]).toEqual([[], []]);
});

test('each sender is told once which of his messages were read, and nobody when receipts are off', async () => {
  const message = (id: string, senderId: string) => ({ id, chatId: CHAT, senderId, ts: 1 }) as Message;
  // `markRead` marks the message objects themselves, so the second half needs new ones to have
  // anything unread.
  const open = () =>
    app.messages.set(CHAT, [message('m_1', BEN), message('m_2', ANA), message('m_3', CLEO), message('m_4', BEN)]);
  open();
  await app.markRead(CHAT);
  await app.markRead(CHAT);
  expect(sent.map(([peerId, { state, ids }]) => [peerId, state, ids])).toEqual([
    [BEN, 'read', ['m_1', 'm_4']],
    [CLEO, 'read', ['m_3']],
  ]);
  expect((await db.get('chats', CHAT))!.unread).toBe(0);

  sent = [];
  app.settings.readReceipts = false;
  open();
  await app.markRead(CHAT);
  expect(sent).toEqual([]);
});

test('a group message is delivered when everyone has it, whoever has read it already', async () => {
  const ids = ['m_own'];
  const message = { id: 'm_own', chatId: CHAT, senderId: ANA, ts: 1, kind: 'text', text: '', state: 'sent' } as Message;
  await app._appendMessage(message);
  await app._receiveReceipt(BEN, { kind: 'receipt', state: 'delivered', ids });
  expect(message.state).toBe('sent');
  // Ben stands at delivered and Cleo at read, so delivered is the highest level both have reached.
  await app._receiveReceipt(CLEO, { kind: 'receipt', state: 'read', ids });
  expect(message.state).toBe('delivered');
});

test('a receipt costs one reading, whatever it names, and a long list leaves in several', async () => {
  const message = (id: string) => ({ id, chatId: CHAT, senderId: ANA, ts: 1, kind: 'text', text: '', state: 'sent' }) as Message;
  await db.putMany('messages', [message('m_1'), message('m_2')]);
  const [one, many] = [vi.spyOn(db, 'get'), vi.spyOn(db, 'getMany')];
  const made = Array.from({ length: 20_000 }, (_, n) => `m_made${n}`);
  // Only the first 1000 entries count: `m_1` twice, the number and 997 made-up ids, which leaves
  // 998 distinct strings. `m_2` lies beyond the cut and gets no receipt.
  await app._receiveReceipt(BEN, { kind: 'receipt', state: 'read', ids: ['m_1', 'm_1', 5 as never, ...made, 'm_2'] });
  expect([many.mock.calls.length, many.mock.calls[0]![1].length, one.mock.calls.length]).toEqual([1, 998, 2]);
  vi.restoreAllMocks();
  expect((await db.getMany('messages', ['m_1', 'm_2'])).map(held => held!.receipts)).toEqual([{ [BEN]: 'read' }, undefined]);

  await app._sendReceipt(BEN, app.chats.get(CHAT)!, made.slice(0, 2500), 'read');
  expect(sent.map(([, { ids }]) => ids.length)).toEqual([1000, 1000, 500]);
});

test('nobody outside a group is shown writing in it', () => {
  app._receiveTyping('kl-DDDD-DDDD', { kind: 'typing', state: true, chatId: CHAT, groupId: 'g1' });
  expect(app.typing.size).toBe(0);
});

test('the first receipt leaves at once, and those of a burst together', () => {
  vi.useFakeTimers();
  const acknowledge = (...ids: string[]) => {
    // Not awaited: the first call reaches `_emit` before it first yields, while the others find
    // the gathering open and add to it.
    for (const id of ids) void app._sendReceipt(BEN, app.chats.get(CHAT)!, [id], 'delivered');
    return sent.splice(0).map(([, body]) => body.ids);
  };
  expect(acknowledge('m_1', 'm_2', 'm_3')).toEqual([['m_1']]);
  vi.advanceTimersByTime(49);
  expect(acknowledge()).toEqual([['m_2', 'm_3']]);
  // Sending the gathered two opened another 40 ms of gathering; once that ends empty, `m_4` is a
  // first receipt again.
  vi.advanceTimersByTime(49);
  expect(acknowledge('m_4')).toEqual([['m_4']]);
});

test('somebody blocked does not learn that he is read or written to', async () => {
  app.contacts.set(BEN, { id: BEN, added: true, blocked: true } as Contact);
  const { id } = app._ensureDmChat(BEN);
  app.messages.set(id, [{ id: 'm_1', chatId: id, senderId: BEN, ts: 1 } as Message]);
  await app.markRead(id);
  await app.setTyping(id, true);
  expect(sent).toEqual([]);
});
