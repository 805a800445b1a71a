/*
 * Drives an app on an emptied device and compares what it holds in memory with what the database
 * gives back. Rows put straight into the database are not loaded yet and leave the conversation's
 * preview alone, while `_appendMessage` opens the conversation and goes through list, disk and
 * preview; a test picks what its case needs. Where it matters what outlasts a page, a second app
 * on the same database loads its chats first and is then asked. `app` is shared by the tests and
 * renewed before each.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ANA, BEN, emptyDevice, reloadedDevice } from '../../../tests/support/empty-device.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { db, STORES } from '../transport/db.ts';
import { dmChatId } from '../transport/protocol.ts';
import { loadBackTo, rows, unreadOf } from './messages.ts';
import type { App } from './store.ts';
import type { Message } from './types.ts';

const CHAT = dmChatId(ANA, BEN);

/**
 * Received from Ben unless `fields`, spread last, says otherwise. The text repeats the id, so a
 * preview's text tells which message it shows.
 */
const message = (id: string, ts: number, fields: Partial<Message> = {}): Message => ({
  id,
  chatId: CHAT,
  senderId: BEN,
  ts,
  kind: 'text',
  text: id,
  state: 'delivered',
  ...fields,
});
const ids = (list: { id: string }[]) => list.map(({ id }) => id).join(' ');

/** Ana's device after a reload. */
async function start(): Promise<App> {
  app._persistChat = async () => {}; // a page that is closed writes nothing more
  // The new app is returned and not put into `app`, so a test can still look at the old page's
  // memory beside the reloaded one.
  const next = reloadedDevice();
  await next._loadChats();
  return next;
}

let app: App;
beforeEach(async () => {
  app = await emptyDevice();
});

test('what came late is known as unread also where somebody looks before the disk has answered', async () => {
  await db.putMany(
    STORES.MESSAGES,
    [1, 2, 3, 4].map(n => message(`m_${n}`, n)),
  );
  Object.assign(app._ensureDmChat(BEN), { unread: 2, late: ['m_2'] });
  void rows.inOrder(CHAT, async () => {}); // it is busy
  // `openChat` takes the unread count (2) before it waits its turn behind the busy queue. Without
  // that early reading it would find the 0 that `markRead` leaves.
  const loading = app.openChat(CHAT);
  void app.markRead(CHAT);
  await loading;
  // Two of four are unread. The late m_2 is set apart, and of m_1, m_3 and m_4 the oldest 4 - 2 =
  // 2 count as read, so m_2 and m_4 remain.
  expect(ids(unreadOf(app, CHAT))).toBe('m_2 m_4');

  app = reloadedDevice();
  await app._loadChats();
  expect(app.chats.get(CHAT)).toMatchObject({ unread: 0, late: ['m_2'] });
  await app.openChat(CHAT);
  // With a stored count of 0, `late` no longer holds anything back: m_2 counts as read too.
  expect(ids(unreadOf(app, CHAT))).toBe('');
});

test('a conversation is paged back to its first message, even where a page ends within one instant', async () => {
  for (const ofOneInstant of [7, 900]) {
    // With 900, the first 900 messages share instant 1 and the last 100 instant 2, so a page must
    // end inside an instant. Ids from m_1000 to m_1999 have equal length, so they sort as text in
    // the order of their numbers.
    const all = Array.from({ length: 1000 }, (_, n) => message(`m_${n + 1000}`, Math.floor(n / ofOneInstant) + 1));
    await db.putMany(STORES.MESSAGES, all);
    app.messages.clear();
    const list = await app.openChat(CHAT);
    const added = [list.length];
    // `list` is the loaded array itself and grows at its front, so `list[0]` moves back with each
    // round. Its own instant is passed, which makes `loadOlder` go on from its id and not skip the
    // rest of that instant. A round that adds 0 ends the loop.
    while (added.at(-1)) added.push(await app.loadOlder(CHAT, list[0]!.ts, 200));
    expect(Math.max(...added)).toBeLessThanOrEqual(400);
    expect(ids(list)).toBe(ids(all));

    app.messages.clear();
    await app.openChat(CHAT);
    await loadBackTo(app, CHAT, all[300]!.id);
    const { length } = app.messagesOf(CHAT);
    // From index 300 to the end there are 700 messages; more than that shows that a page before
    // the wanted one came along.
    expect(length).toBeGreaterThan(all.length - 300);
    // Comparing with the tail of the same length would show any gap or double.
    expect(ids(app.messagesOf(CHAT))).toBe(ids(all.slice(-length)));
  }
});

test('messages that arrive together for an unopened conversation all stand in the list, in the order of the database', async () => {
  await db.put(STORES.MESSAGES, message('m_1', 1));
  app._ensureDmChat(BEN);
  // Newest first, and m_3b before m_3a: neither arrival nor time alone gives the expected order,
  // the id decides within instant 3.
  const arriving = [message('m_4', 4), message('m_3b', 3), message('m_3a', 3), message('m_2', 2)];
  await Promise.all(arriving.map(one => app._appendMessage(one)));
  expect(ids(app.messagesOf(CHAT))).toBe('m_1 m_2 m_3a m_3b m_4');
  // `toContain` compares by identity: the list holds the very object that was handed in, not a
  // copy read from disk.
  expect(app.messagesOf(CHAT)).toContain(arriving[0]);
  expect(ids(await (await start()).openChat(CHAT))).toBe('m_1 m_2 m_3a m_3b m_4');
  expect(app.chats.get(CHAT)!.lastMessage!.text).toBe('m_4');
});

test('a message older than the loaded page does not hide what lies between', async () => {
  const recent = Array.from({ length: 450 }, (_, index) => message(`m_${index}`, 1000 + index));
  await db.putMany(STORES.MESSAGES, recent);
  const list = await app.openChat(CHAT);
  // The opened page begins at 1050, so a message of instant 5 is only stored. Were it put in the
  // list, it would be `list[0]`, and loading before it would pass over the 50 messages from 1000
  // to 1049.
  await app._appendMessage(message('m_late', 5));
  await app.loadOlder(CHAT, list[0]!.ts);
  expect(ids(list)).toBe(`m_late ${ids(recent)}`);
});

test('what is loaded from further back was read long ago, but for what was still unread', async () => {
  const all = Array.from({ length: 700 }, (_, index) => message(`m_${index}`, 1000 + index));
  await db.putMany(STORES.MESSAGES, all);
  // Opening loads 400, so 50 unread ones still stand before the page. The next 100 loaded hold
  // them as their newest 50; the other 50 and the following 200 are marked as read.
  app._ensureDmChat(BEN).unread = 450;
  await app._putContact({ id: BEN, name: 'Ben', avatar: null, bio: '' });
  const read: string[] = [];
  app._sendReceipt = async (_peerId, _chat, news) => void read.push(...news);
  const [{ ts }] = (await app.openChat(CHAT)) as [Message];
  await app.markRead(CHAT);
  await app.loadOlder(CHAT, ts, 100);
  await app.loadOlder(CHAT, ts - 100, 200);
  await app.markRead(CHAT);
  // Sorted, since only the set of receipts counts; an id sent twice would still make the lists
  // differ.
  expect(read.toSorted()).toEqual(ids(all.slice(-450)).split(' ').toSorted());
});

test('a message that cannot be written does not stay on screen, nor take the place of the stored one', async () => {
  app._ensureDmChat(BEN);
  await app._appendMessage(message('m_1', 1));
  // IndexedDB can't clone a function, so the write fails. m_1 tries the way of a replacement,
  // whose former version must return to the list, and m_2 that of a new message.
  const unclonable = () => {};
  for (const id of ['m_1', 'm_2']) {
    await expect(app._appendMessage(message(id, 2, { text: unclonable as any }))).rejects.toThrow();
  }
  expect(app.messagesOf(CHAT).map(({ text }) => text)).toEqual(['m_1']);
  expect(app.chats.get(CHAT)!.lastMessage!.text).toBe('m_1');
});

test('the preview follows the newest message through edits, receipts and its deletion', async () => {
  app._ensureDmChat(BEN);
  await app._appendMessage(message('m_2', 2, { senderId: ANA, outgoing: true, state: 'sending' }));
  await app._appendMessage(message('m_1', 1));
  const preview = async () => (await db.get(STORES.CHATS, CHAT))!.lastMessage!;
  expect(await preview()).toMatchObject({ text: 'm_2', state: 'sending', outgoing: true, deleted: false });
  await app._patchMessage(CHAT, 'm_2', { state: 'read', text: 'mieux' });
  expect(await preview()).toMatchObject({ text: 'mieux', state: 'read' });
  const reloaded = await start();
  // Nothing is loaded in this app, so the change goes by the stored row, and the preview is
  // matched by time and sender.
  await reloaded._patchMessage(CHAT, 'm_2', { text: '', deleted: true });
  expect(await preview()).toMatchObject({ text: '', deleted: true });
  await reloaded._patchMessage(CHAT, 'm_1', { text: '', deleted: true });
  expect((await preview()).ts).toBe(2);
});

// A state may skip steps forward but not go back. Failure counts only up to `queued`: from `sent`
// it is ignored, while `failed` itself accepts any state.
test.each([
  ['delivered', 'sent', 'delivered'],
  ['read', 'delivered', 'read'],
  ['sent', 'queued', 'sent'],
  ['sent', 'failed', 'sent'],
  ['queued', 'failed', 'failed'],
  ['failed', 'sending', 'sending'],
  ['queued', 'delivered', 'delivered'],
] as const)('a message that is %s and told %s is %s', async (from, told, then) => {
  await db.put(STORES.MESSAGES, message('m_1', 1, { state: from }));
  // `via` is kept even where the state told with it is refused.
  expect(await app._patchMessage(CHAT, 'm_1', { state: told, via: 'relay' })).toMatchObject({ state: then, via: 'relay' });
  expect(await app._patchMessage('dm_other', 'm_1', { state: 'read' })).toBeNull();
});

// All three calls wait in one queue: the first patch is on disk before the page is read, and the
// second then finds the message loaded and changes that object.
test('changes at one time to a message that is not loaded are all kept, also while its conversation opens', async () => {
  await db.put(STORES.MESSAGES, message('m_1', 1));
  await Promise.all([
    app._patchMessage(CHAT, 'm_1', { text: 'corrigé' }),
    app.openChat(CHAT),
    app._patchMessage(CHAT, 'm_1', { editedAt: 5 }),
  ]);
  for (const seen of [app.messagesOf(CHAT)[0], await db.get(STORES.MESSAGES, 'm_1')]) {
    expect(seen).toMatchObject({ text: 'corrigé', editedAt: 5 });
  }
});

test('search finds names, texts, files, people, places and open capsules, newest first, up to its limit', async () => {
  app._ensureDmChat(BEN).name = 'Gare centrale';
  await db.putMany(STORES.MESSAGES, [
    message('m_1', 1, { text: 'à la GARE' }),
    message('m_2', 2, { text: '', attachment: { name: 'gare.pdf' } as any }),
    message('m_3', 3, { contact: { id: BEN, name: 'Edgar E.', bio: '' } }),
    message('m_4', 4, { position: { label: 'Gare du Nord' } as any }),
    message('m_5', 5, { chatId: 'dm_gone', text: 'gare' }),
    message('m_6', 6, { kind: 'vote', text: 'La gare ?' }), // the words of its question
    message('m_7', 7, { kind: 'capsule', capsule: { texte: 'Sous la gare', openAt: Date.now() - 1 } as any }),
    message('m_8', 8, { kind: 'capsule', capsule: { texte: 'Sous la gare', openAt: Date.now() + 60_000 } as any }),
  ]);
  const found = async (query: string, limit?: number) =>
    (await app.search(query, limit)).map(({ message: one }) => one?.id ?? 'name').join(' ');
  // Left out are m_3 ("edgar e." has a space inside), m_5 of a conversation the app doesn't have,
  // the vote m_6 and m_8, whose capsule opens in a minute.
  expect(await found(' gare ')).toBe('name m_7 m_4 m_2 m_1');
  // The conversation's name counts towards the limit, which leaves room for two messages.
  expect(await found('gar', 3)).toBe('name m_7 m_4');
  expect(await found('  ')).toBe('');
});

test('a deleted conversation leaves nothing of its own, and no file of others goes with it', async () => {
  const file = async (id: string) => (await db.getFile(id)) !== undefined;
  for (const id of ['att_own', 'att_here', 'att_other']) await db.putFile(id, new Blob(['12345']));
  app._octetsFichiers = 15;
  app._ensureDmChat(BEN);
  const attached = (id: string, fields = {}) => ({ attachment: { id, size: 5, ...fields } as any });
  await app._appendMessage(message('m_1', 1, { senderId: ANA, outgoing: true, ...attached('att_own', { pending: true }) }));
  await app._appendMessage(message('m_2', 2, attached('att_here')));
  // A pending attachment from Ben only names a file, so the one stored here under that id must
  // stay. The pending one of m_1 is Ana's own and goes.
  await app._appendMessage(message('m_3', 3, attached('att_other', { pending: true })));
  const heard = vi.fn();
  app.addEventListener('chats', heard);

  // An unknown id and a repeated one add nothing to the count.
  expect(await app.deleteChats([CHAT, 'dm_unknown', CHAT])).toBe(1);
  expect(heard.mock.lastCall![0].detail).toEqual({ chatIds: [CHAT], supprime: true });
  expect([await file('att_own'), await file('att_here'), await file('att_other')]).toEqual([false, false, true]);
  expect(app._octetsFichiers).toBe(5);
  expect([await db.count(STORES.MESSAGES), await db.count(STORES.CHATS), app.messages.size]).toEqual([0, 0, 0]);
  heard.mockClear();
  expect([await app.deleteChat(CHAT), await app.deleteChats(['dm_unknown'])]).toEqual([false, 0]);
  expect(heard).not.toHaveBeenCalled();
});

test('a conversation does not come back when the page is closed while it is deleted', async () => {
  app._ensureDmChat(BEN);
  await app._appendMessage(message('m_1', 1, { attachment: { id: 'att_1' } as any }));
  // The deletion hangs at its first file, as if the page closed there. The conversation and its
  // messages must be gone from disk by then.
  const files = vi.spyOn(db, 'deleteFile').mockReturnValue(new Promise(() => {}));
  void app.deleteChat(CHAT);
  await eventually(() => expect(files).toHaveBeenCalled());
  files.mockRestore();
  const later = await start();
  expect([later.chatsList(), await later.openChat(CHAT)]).toEqual([[], []]);
});

test('a message that arrives while its conversation is deleted begins it anew', async () => {
  app._ensureDmChat(BEN);
  await app._appendMessage(message('m_1', 1));
  const deleting = app.deleteChat(CHAT);
  // The conversation is made anew while the deletion still runs, so m_2 must survive it and m_1
  // must not.
  app._ensureDmChat(BEN);
  await Promise.all([deleting, app._appendMessage(message('m_2', 2))]);
  const later = await start();
  expect(ids(later.chatsList())).toBe(CHAT);
  expect(ids(await later.openChat(CHAT))).toBe('m_2');
});

test('a note shows at once, a silent one when the conversation is next loaded', async () => {
  const chat = app._ensureDmChat(BEN);
  // Only in an opened conversation does `_appendMessage` reach the list before its first wait,
  // which lets the note be seen without awaiting anything.
  await app.openChat(CHAT);
  const note = app._systemMessage(chat, 'Ben a rejoint le groupe');
  const silent = app._systemMessage(chat, 'Ben a renommé le groupe', { silent: true });
  expect(app.messagesOf(CHAT)).toEqual([note]);
  expect(note).toMatchObject({ id: expect.stringMatching(/^sys_/), system: true, state: 'read', kind: 'system' });
  // `_systemMessage` returns before its writes are done, so the database is asked until both notes
  // are there.
  await eventually(async () => expect(await db.count(STORES.MESSAGES)).toBe(2));
  expect((await (await start()).openChat(CHAT)).map(({ id }) => id)).toContain(silent.id);
});
