/*
 * Checks that several pages over one database neither lose nor bring back each other's changes.
 * One way is to write straight into the database and post the change on a BroadcastChannel, which
 * followPages then takes up. The other is to run two stores, from emptyDevice and reloadedDevice,
 * without followPages, so that each acts on its own memory and the outcome rests on how writes
 * meet in the database. Where the result in memory comes by way of a channel, eventually polls for
 * it, since nothing there can be awaited directly.
 */
import { expect, test, vi } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice, reloadedDevice } from '../../../tests/support/empty-device.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { db, STORES } from '../transport/db.ts';
import { type ChatId, createEnvelope } from '../transport/protocol.ts';
import { replaceChats } from './chat-records.ts';
import { takeUpMessage } from './messages.ts';
import { followPages } from './pages.ts';
import { receiveEnd } from './people/contact-requests.ts';
import type { App } from './store.ts';
import type { Attachment, Message, MessageBody, ReceiptBody, Received } from './types.ts';

test('what another page writes while a conversation is being loaded here is shown here too', async () => {
  const app = await emptyDevice();
  followPages(app, Promise.resolve());
  const { id: chatId } = app._ensureDmChat(BEN);
  // A channel object does not hear its own posts, but other objects of the same name do, even
  // within one process. That lets the test play the other page itself.
  const otherPage = new BroadcastChannel('kelvo');
  const write = async (id: string, ts: number, fields: Partial<Message> = {}) => {
    // The record goes in before the change is posted: the post carries just store, key and chatId,
    // and the receiver reads the rest from the database.
    await db.put(STORES.MESSAGES, { id, chatId, senderId: BEN, ts, kind: 'text', text: id, ...fields } as Message);
    otherPage.postMessage([{ store: STORES.MESSAGES, key: id, chatId }]);
  };
  await write('first', 1);
  await write('answer', 2, { threadId: 'first' });
  const { getMany } = db;
  // The keys in query were chosen before 'meanwhile' is written, so this read cannot return it. It
  // can get into the list by the posted change alone, which takeUpMessages holds back until the
  // loading queued for the conversation is over. Later calls reach the real getMany.
  vi.spyOn(db, 'getMany').mockImplementationOnce(async (...query) => {
    await write('meanwhile', 3);
    await new Promise(resolve => setTimeout(resolve, 100)); // a busy device
    return getMany(...query);
  });
  await app.openChat(chatId);
  await eventually(() => expect(app.messagesOf(chatId).map(({ id }) => id)).toEqual(['first', 'answer', 'meanwhile']));
  otherPage.close();
});

test('a conversation that is deleted here does not come back because another page has just written its record', async () => {
  const app = await emptyDevice();
  followPages(app, Promise.resolve());
  const chat = app._ensureDmChat(BEN);
  await app._persistChat(chat);
  let isRead = () => {};
  const reading = new Promise<void>(resolve => {
    isRead = resolve;
  });
  const { get } = db;
  vi.spyOn(db, 'get').mockImplementation(async (...query) => {
    const record = await get(...query);
    // Settled after the real read has returned, so whoever waits for reading knows that the record
    // is already in hand.
    if (query[0] === STORES.CHATS) isRead();
    return record;
  });
  // Its messages take a while
  vi.spyOn(app, '_forgetSending').mockImplementation(async () => {
    const otherPage = new BroadcastChannel('kelvo');
    otherPage.postMessage([{ store: STORES.CHATS, key: chat.id }]);
    // The limit of 300 ms prevents a deadlock. takeUp queues its read by conversation, so it may
    // be waiting for the very deletion that is held up here.
    await Promise.race([reading, new Promise(resolve => setTimeout(resolve, 300))]);
    // If the record was read during the deletion, this leaves time for it to be put into app.chats
    // before the deletion goes on.
    await new Promise(resolve => setTimeout(resolve, 20));
    otherPage.close();
  });
  await app.deleteChat(chat.id);
  // Without this the check could pass before the posted change had been looked at, and a
  // conversation that came back later would go unnoticed.
  await reading;
  await eventually(async () => expect([app.chats.size, await db.count(STORES.CHATS)]).toEqual([0, 0]));
  // The spies sit on the shared db object and would otherwise reach into the tests that follow.
  vi.restoreAllMocks();
});

test('who is being removed in another page is no contact here either, or this one would write him back', async () => {
  const app = await emptyDevice();
  followPages(app, Promise.resolve());
  const contact = { id: BEN, name: 'Ben', avatar: null, bio: '', added: true, blocked: true };
  await app._putContact(contact);
  // As it stands on the disk until that is done
  await db.put(STORES.CONTACTS, { ...contact, ended: { who: BEN, sentAt: 9 } });
  const otherPage = new BroadcastChannel('kelvo');
  otherPage.postMessage([{ store: STORES.CONTACTS, key: BEN }]);
  // The stored record still says added: true; takeUp turns that off because ended is set and doubt
  // is not. The block has to survive this. Here ended: {} matches any object, whatever its fields.
  await eventually(() => expect(app.contacts.get(BEN)).toMatchObject({ added: false, blocked: true, ended: {} }));
  otherPage.close();
  // Names the same who and sentAt as the mark on the disk, so it completes that removal, and the
  // mark must be gone afterwards.
  await receiveEnd(app, ANA, { kind: 'contact-remove', who: BEN, sentAt: 9 });
  expect(await db.get(STORES.CONTACTS, BEN)).not.toHaveProperty('ended');
});

// followPages is left out on purpose: the page has no way to hear of the stored message.
test('what another page stored and could not tell of before it was closed is shown when it arrives here', async () => {
  const app = await emptyDevice();
  app._sendReceipt = async () => {};
  const { id: chatId } = app._ensureDmChat(BEN);
  const arrive = (msgId: string, sentAt: number) =>
    app._receiveMessage(
      BEN,
      { kind: 'text', msgId, text: msgId, sentAt } as MessageBody,
      createEnvelope({ from: BEN, to: ANA, type: 'message', body: { iv: '', ct: '' } }),
    );
  await arrive('first', 1000);
  // Copied from a message that was really received, so that it has the fields of a stored one,
  // then put into the database without a word to the page.
  const stored = { ...app.messagesOf(chatId)[0]!, id: 'second', text: 'second', ts: 2000 };
  await db.put(STORES.MESSAGES, stored);
  await arrive('third', 3000);
  // The database knows this id already but the page's memory does not, so treating it as a mere
  // duplicate would leave it unseen. It comes last, yet its time of 2000 places it between 1000
  // and 3000.
  await arrive('second', 2000);
  expect(app.messagesOf(chatId).map(({ id }) => id)).toEqual(['first', 'second', 'third']);
});

/**
 * Each entry pairs an action with the fields it must leave in the stored message. The file entry
 * expects nothing of its own: it hands over the page's whole copy, old text included, and counts
 * as a check that this does not undo the other action.
 */
const DOES: Record<string, [does: (page: App, chatId: ChatId) => Promise<unknown>, left: Partial<Message>]> = {
  'a deletion': [(page, chatId) => page.deleteMessage(chatId, 'm_1'), { deleted: true, text: '', attachment: null }],
  'an edit': [(page, chatId) => page.editMessage(chatId, 'm_1', 'better'), { text: 'better' }],
  'a reaction': [(page, chatId) => page.react(chatId, 'm_1', '👍'), { reactions: { '👍': [ANA] } }],
  'a receipt': [
    page => page._receiveReceipt(BEN, { kind: 'receipt', state: 'read', ids: ['m_1'] } as Received<ReceiptBody>),
    { receipts: { [BEN]: 'read' }, state: 'read' },
  ],
  'a file that is here at last': [
    (page, chatId) => page._appendMessage({ ...page.messagesOf(chatId)[0]!, attachment: { id: 'att' } as Attachment }),
    {},
  ],
  'a late answer of the server': [
    (page, chatId) => page._patchMessage(chatId, 'm_1', { state: 'sent', via: 'relay' }),
    { via: 'relay' },
  ],
};

test.each([
  ['a deletion', 'a receipt'],
  ['a deletion', 'a late answer of the server'],
  ['a deletion', 'a file that is here at last'],
  ['an edit', 'a receipt'],
  ['an edit', 'a reaction'],
  ['a reaction', 'a receipt'],
])('of %s in one page and %s in another at the same moment none is lost', async (one, other) => {
  // Promise.all starts the actions in list order, so both orders are tried, which also swaps the
  // page that each one runs in.
  for (const both of [
    [one, other],
    [other, one],
  ]) {
    // A new device for each order, because the first round has already changed m_1.
    const first = await emptyDevice();
    const pages = [first, reloadedDevice()];
    const { id: chatId } = first._ensureDmChat(BEN);
    const text: Message = { id: 'm_1', chatId, senderId: ANA, ts: 1, kind: 'text', text: 'good', state: 'sent', outgoing: true };
    await db.put(STORES.MESSAGES, text);
    for (const page of pages) {
      page._emit = async () => 'sent';
      page._ensureDmChat(BEN);
      // Both pages load the message before either acts, so each holds the untouched 'good' and
      // knows nothing of the other's change.
      await page.openChat(chatId);
    }
    await Promise.all(both.map((what, at) => DOES[what]![0](pages[at]!, chatId)));
    const left = await db.get(STORES.MESSAGES, 'm_1');
    for (const what of both) expect(left).toMatchObject(DOES[what]![1]);
  }
});

test('a group message is read by all though each of two pages has heard of one reader', async () => {
  const first = await emptyDevice();
  const pages = [first, reloadedDevice()];
  const chat = first._ensureGroupChat({ groupId: 'g', members: [ANA, BEN, CLEO] });
  const text: Message = { id: 'm_1', chatId: chat.id, senderId: ANA, ts: 1, kind: 'text', text: 'good', state: 'sent' };
  await db.put(STORES.MESSAGES, text);
  const hear = (page: App, from: string) =>
    page._receiveReceipt(from, { kind: 'receipt', state: 'read', ids: ['m_1'] } as Received<ReceiptBody>);
  for (const page of pages) {
    // A copy for each page, since a shared chat object would carry changes across without the
    // database.
    page.chats.set(chat.id, { ...chat });
    await page.openChat(chat.id);
  }
  await Promise.all([hear(pages[0]!, BEN), hear(pages[1]!, CLEO)]);
  const stored = await db.get(STORES.MESSAGES, 'm_1');
  // Does by hand what followPages would do: page 0 takes over the record as both pages left it.
  takeUpMessage(pages[0]!, chat.id, 'm_1', stored);
  // The second page has already heard this receipt. Its repetition must still bring state to
  // 'read', which needs both BEN and CLEO, as ANA is the author.
  await hear(pages[0]!, CLEO); // by the server, as to all pages
  expect(await db.get(STORES.MESSAGES, 'm_1')).toMatchObject({ state: 'read', receipts: { [BEN]: 'read', [CLEO]: 'read' } });
});

test('what is being written in one page stays though another one writes the conversation before it hears of that', async () => {
  const [first, second] = [await emptyDevice(), reloadedDevice()];
  const chat = first._ensureDmChat(BEN);
  await first._persistChat(chat);
  await second._loadChats();
  // Counted before there is a draft and compared at the end, so that a cleared draft leaves no
  // record behind in KV.
  const records = await db.count(STORES.KV);
  chat.draft = 'not sent yet';
  await first._persistChat(chat);
  // This page loaded the conversation before the draft existed, so its own copy has none, and
  // writing that copy must not wipe the words.
  await second.archiveChat(chat.id);
  const next = reloadedDevice();
  await next._loadChats();
  expect(next.chats.get(chat.id)).toMatchObject({ draft: 'not sent yet', archived: true });
  next.chats.get(chat.id)!.draft = '';
  await next.archiveChat(chat.id);
  await next._loadChats();
  expect(next.chats.get(chat.id)!.draft).toBeUndefined();
  expect(await db.count(STORES.KV)).toBe(records);
});

test('of what the user does to a conversation in two pages at the same moment nothing is lost', async () => {
  const [first, second] = [await emptyDevice(), reloadedDevice()];
  const chat = Object.assign(first._ensureDmChat(BEN), { unread: 2 });
  await first._persistChat(chat);
  await second._loadChats();
  // Each page's copy is out of date in the field the other changes: written back whole, the later
  // one would restore unread: 2 or drop archived.
  await Promise.all([first.archiveChat(chat.id), second.markRead(chat.id)]);
  expect(await db.get(STORES.CHATS, chat.id)).toMatchObject({ archived: true, unread: 0 });
  await Promise.all([first.etiqueterChat(chat.id, 'etudes'), second.archiveChat(chat.id, false)]);
  expect(await db.get(STORES.CHATS, chat.id)).toMatchObject({ archived: false, unread: 0, etiquette: 'etudes' });
  // The fields are set directly on the held chats, so _persistChat gets no hint of what changed
  // and must still keep the other page's field.
  Object.assign(first.chats.get(chat.id)!, { pinned: true });
  Object.assign(second.chats.get(chat.id)!, { muted: true });
  await Promise.all([first, second].map(app => app._persistChat(app.chats.get(chat.id)!)));
  expect(await db.get(STORES.CHATS, chat.id)).toMatchObject({ pinned: true, muted: true });
});

test('what is being written stays though an archive with the same words was restored in another page', async () => {
  const app = await emptyDevice();
  followPages(app, Promise.resolve());
  const chat = Object.assign(app._ensureDmChat(BEN), { draft: 'half' });
  await app._persistChat(chat);
  await replaceChats([{ ...chat, pinned: true }]);
  const otherPage = new BroadcastChannel('kelvo');
  otherPage.postMessage([{ store: STORES.CHATS, key: chat.id }]);
  // Polling chat works because refresh renews the held object in place instead of putting a new
  // one into the map.
  await eventually(() => expect(chat.pinned).toBe(true));
  otherPage.close();
  await app.archiveChat(chat.id);
  const next = reloadedDevice();
  await next._loadChats();
  expect(next.chats.get(chat.id)!.draft).toBe('half');
});

test('what is being written in a page of a former version, open since before the update, is there when that is loaded anew', async () => {
  const app = await emptyDevice();
  const chat = Object.assign(app._ensureDmChat(BEN), { draft: 'half' });
  await app._persistChat(chat);
  // Puts longer words into the conversation's own record, going past _persistChat, which had kept
  // 'half'. The next load must prefer these.
  await db.put(STORES.CHATS, { ...(await db.get(STORES.CHATS, chat.id))!, draft: 'half a sentence' });
  const next = reloadedDevice();
  await next._loadChats();
  expect(next.chats.get(chat.id)!.draft).toBe('half a sentence');
  // Clearing has to reach the words in the record as well as those kept by _persistChat, or one of
  // them would return on loading.
  next.chats.get(chat.id)!.draft = '';
  await next.archiveChat(chat.id);
  await next._loadChats();
  expect(next.chats.get(chat.id)!.draft).toBeUndefined();
});

test('the list shows the last message though another page writes the conversation before it has heard of that', async () => {
  const app = await emptyDevice();
  followPages(app, Promise.resolve());
  const chat = app._ensureDmChat(BEN);
  await app._persistChat(chat);
  // Taken before any message exists, so it has no lastMessage. Written back below, it plays the
  // page that has not heard yet.
  const older = (await db.get(STORES.CHATS, chat.id))!;
  await app._appendMessage({
    id: 'm_1',
    chatId: chat.id,
    senderId: BEN,
    ts: Date.now(),
    kind: 'text',
    text: 'last',
    state: 'delivered',
  });
  // This notice and the card after it are both newer than 'last', yet renewPreview must pass over
  // them: one is a system message, the other is dated 9e7 ms, or 25 hours, ahead.
  app._systemMessage(chat, 'Ben a renommé le groupe', { silent: true });
  const card = { id: 'm_2', chatId: chat.id, senderId: BEN, kind: 'presence', state: 'delivered' } as const;
  await app._appendMessage({ ...card, ts: Date.now() + 9e7, text: '' }); // by a clock that is ahead
  app.messages.delete(chat.id);
  await app.openChat(chat.id);
  // Waits until the preview is on the disk, so that a late save of it cannot follow the old record
  // and hide the loss.
  await eventually(async () => expect((await db.get(STORES.CHATS, chat.id))!.lastMessage).toBeTruthy());
  await db.put(STORES.CHATS, { ...older, archived: true });
  const otherPage = new BroadcastChannel('kelvo');
  otherPage.postMessage([{ store: STORES.CHATS, key: chat.id }]);
  const both = { archived: true, lastMessage: { text: 'last' } };
  // Checks memory and disk: renewPreview mends the held chat first and has it saved by
  // keepChatSoon, which is not awaited.
  await eventually(async () => expect([chat, await db.get(STORES.CHATS, chat.id)]).toMatchObject([both, both]));
  otherPage.close();
});
