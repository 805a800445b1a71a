/*
 * Checks how a lifetime for the messages of a conversation is set, heard of from others and
 * carried out on the disk and in memory. Each test starts with a fresh device and a direct
 * conversation with BEN, and `sent` collects what would go out. Rows are usually written straight
 * to the database, a setting comes through `reglerEphemere` or `_receiveEphemere`, and
 * `_purgerEphemeres` erases what is due. A setting has a duration `duree` and a start `depuis`:
 * what was written before the start stays, and what came after it goes once it is older than the
 * duration. `setAt` decides which of two changes is the later one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ANA, BEN, emptyDevice, reloadedDevice } from '../../../../tests/support/empty-device.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { db, STORES } from '../../transport/db.ts';
import { createEnvelope } from '../../transport/protocol.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import type { App } from '../store.ts';
import type { Chat, Contact, EphemeralBody, Message, MessageBody } from '../types.ts';
import { hearLifetimes } from './ephemere-store.ts';

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;

let app: App;
let chat: Chat;
let sent: object[];
beforeEach(async () => {
  // Only `Date` is faked: it stands still until `setSystemTime` moves it, while real timers keep
  // running for the database and for `eventually`.
  vi.useFakeTimers({ toFake: ['Date'] });
  app = await emptyDevice();
  app.contacts.set(BEN, { id: BEN, name: 'Ben' } as Contact);
  sent = [];
  // Nothing leaves the device. The body is recorded, and a settled promise is filed for it in
  // `copies` as well.
  app._emit = async (_peerId, _type, body) => {
    sent.push(body);
    app._mail.copies.set(body, Promise.resolve());
    return 'sent';
  };
  app._diffuserVersMesAppareils = async (_type, body) => {
    sent.push(body);
    return 'delivered';
  };
  chat = app._ensureDmChat(BEN);
});

afterEach(() => {
  vi.useRealTimers();
});

/**
 * Writes to the disk alone, so a test that also looks at the memory has to call `openChat`
 * afterwards. A negative `age` dates the message ahead of the clock, and `fields` override the
 * defaults.
 */
const write = (id: string, age: number, fields: Partial<Message> = {}) =>
  db.put(STORES.MESSAGES, {
    id,
    chatId: chat.id,
    senderId: BEN,
    ts: Date.now() - age,
    kind: 'text',
    text: id,
    ...fields,
  } as Message);
const left = async () => (await db.lastMessages(chat.id)).map(({ text }) => text);
/**
 * Without a `depuis` or `setAt` in `fields`, the body has none, which the receiving side must cope
 * with too.
 */
const receive = (fields: object, from = BEN) =>
  app._receiveEphemere(from, { kind: 'ephemere', chatId: chat.id, groupId: null, duree: DAY, ...fields } as EphemeralBody);

test('what has outlived its time goes with its file, its pin and its preview; older and newer messages stay', async () => {
  const attachment = { id: 'att_1', size: 5, pending: false } as Message['attachment'];
  await write('ancien', 9 * DAY);
  await write('périmé', 2 * DAY, { attachment });
  await db.putFile('att_1', new Blob(['12345']));
  app._octetsFichiers = 5;
  await app.openChat(chat.id);
  const pins = ['périmé', 'pas chargé'].map(msgId => ({ msgId, by: ANA, ts: 1 }));
  // The window opened 5 days ago and lasts one day. At 9 days « ancien » is older than the window
  // and stays; at 2 days « périmé » lies inside it and is a day overdue. The second pin names a
  // message that is not there, and must survive because that message was not erased.
  Object.assign(chat, {
    ephemere: { duree: DAY, depuis: Date.now() - 5 * DAY },
    pins,
    lastMessage: { ts: Date.now() - 2 * DAY },
  });

  expect(await app._purgerEphemeres()).toBe(1);
  expect([await left(), app.messagesOf(chat.id).map(({ id }) => id)]).toEqual([['ancien'], ['ancien']]);
  expect([await db.getFile('att_1'), app._octetsFichiers]).toEqual([undefined, 0]);
  const saved = (await db.get(STORES.CHATS, chat.id))!;
  expect(saved).toMatchObject({ pinnedMessageId: 'pas chargé', lastMessage: { text: 'ancien' } });
  expect(saved.pins).toHaveLength(1);
  expect(await app._purgerEphemeres()).toBe(0);
});

test('where nothing is to disappear, nothing is written', async () => {
  await write('ancien', 9 * DAY);
  await write('neuf', 0);
  Object.assign(chat, { ephemere: { duree: DAY, depuis: Date.now() - 5 * DAY } });
  // Counting `readwrite` transactions shows more than the result of 0 does: a purge that wrote the
  // same conversation back would still be caught.
  const opened = vi.spyOn(IDBDatabase.prototype, 'transaction');
  expect(await app._purgerEphemeres()).toBe(0);
  expect(opened.mock.calls.filter(([, mode]) => mode === 'readwrite')).toEqual([]);
  opened.mockRestore();
  expect(await left()).toEqual(['ancien', 'neuf']);
});

test('unread messages that have disappeared are no longer counted', async () => {
  for (const [id, age] of [
    ['lu', 4],
    ['a', 3],
    ['b', 2],
    ['c', 0],
  ] as const)
    await write(id, age * DAY);
  await write('moi', 0, { senderId: ANA });
  // The three unread ones are a, b and c. The purge takes « lu », a and b, which are 4, 3 and 2
  // days old; only c is left to count, since « moi » is the user's own.
  Object.assign(chat, { ephemere: { duree: DAY, depuis: Date.now() - 5 * DAY }, unread: 3 });
  expect([await app._purgerEphemeres(), chat.unread]).toEqual([3, 1]);
});

test('a choice starts a window now, is noted, and is sent once to each side', async () => {
  await write('ancien', 9 * DAY);
  const before = Date.now();
  const setting = (await app.reglerEphemere(chat.id, DAY))!;
  expect(setting.duree).toBe(DAY);
  expect(setting.depuis).toBeGreaterThanOrEqual(before);
  // Both stubs push into `sent`, so this also proves that the direct conversation caused no second
  // sending.
  expect(sent).toEqual([{ kind: 'ephemere', chatId: chat.id, groupId: null, ...setting, setAt: expect.any(Number) }]);
  // 5 is not a duration that can be chosen: it switches the lifetime off, and the result is null.
  expect([await app.reglerEphemere(chat.id, 5), chat.ephemere]).toEqual([null, undefined]);
  const notes = ['Messages éphémères activés : 24 heures.', 'Messages éphémères désactivés.'];
  await eventually(async () => expect((await left()).toSorted()).toEqual([...notes, 'ancien']));

  // Alone in a group, the account's other devices are still told.
  await app.reglerEphemere(app._ensureGroupChat({ groupId: 'g', members: [ANA] }).id, DAY);
  expect(sent.at(-1)).toMatchObject({ groupId: 'g', duree: DAY });
});

// The columns are the time since the mailbox was last read, how long ago the sender says the
// window began, how long ago it must begin here, and how far the sender's clock is ahead. In the
// second row 6 hours ago on a clock 5 hours behind is 1 hour ago here. In the third the 9 days are
// cut to the last reading plus a margin: 60 + 10 = 70 minutes.
test.each<[string, number | null, unknown, number, number?]>([
  ['as told, after three days away', 3 * DAY, 2 * DAY, 2 * DAY],
  ['when it was set, though the clock there is hours behind', 3 * DAY, 6 * 60 * MINUTE, 60 * MINUTE, -5 * 60 * MINUTE],
  ['no earlier than this device last read its mailbox', 60 * MINUTE, 9 * DAY, 70 * MINUTE],
  ['a week ago at most, when it never did', null, 90 * DAY, 7 * DAY],
  ['now, when it lies ahead', 60 * MINUTE, -DAY, 0],
  ['now, when it and the clock there are beyond all numbers', 60 * MINUTE, -Infinity, 0, Infinity],
  ['now, when it says nothing', 60 * MINUTE, 'x', 0],
])('a participant’s window begins %s', async (_when, lastRead, told, begins, ahead) => {
  const now = Date.now();
  app._mail.clock.hear(now, now);
  if (lastRead !== null) await db.kvSet(PULL_COMPLETE, now - lastRead);
  // `told` is an age, so a negative one gives a date ahead of now, and -Infinity gives an infinite
  // one. The string goes through unchanged, as a body from outside may hold anything.
  await receive({ depuis: typeof told === 'number' ? now - told : told, ahead });
  expect(chat.ephemere!.depuis).toBe(now - begins);
});

test('a participant’s change is noted once; a stranger’s, or one for an unknown conversation, is ignored', async () => {
  await receive({}, 'kl-CCCC-CCCC');
  await receive({ chatId: 'grp_x' });
  expect([chat.ephemere, app.chats.size]).toEqual([undefined, 1]);
  // The second DAY changes nothing and leaves no note. One hour is not among the durations on
  // offer and counts as switching off, hence the note « désactivé ».
  for (const duree of [DAY, DAY, 3_600_000]) await receive({ duree });
  await receive({ depuis: 1, setAt: 20 }, ANA); // another device of the account
  const notes = await left();
  expect(notes.toSorted()).toEqual([
    'Ben a activé les messages éphémères : 24 heures.',
    'Ben a désactivé les messages éphémères.',
    'Messages éphémères activés : 24 heures.',
  ]);
  // The start of 1 is taken as it stands because it comes from the account itself; from BEN it
  // would have been moved forward.
  expect(chat.ephemere).toEqual({ duree: DAY, depuis: 1 });
  await receive({ duree: 0, setAt: 10 }); // an older one that comes late or again
  expect(chat.ephemere).toBeDefined();
});

test('no member of a group erases what others wrote there before, not even for whoever was away', async () => {
  const cid = 'kl-CCCC-CCCC';
  chat = app._ensureGroupChat({ groupId: 'classe', name: 'Classe', members: [ANA, BEN, cid] });
  await db.kvSet(PULL_COMPLETE, Date.now() - 5 * DAY);
  for (const age of [4, 3, 2]) await write(`il y a ${age} jours`, age * DAY, { senderId: cid });
  // `receive` erases by itself what is due, without a call to `_purgerEphemeres`. In a direct
  // conversation a start of 1 would reach back to the last reading 5 days ago and take all three
  // messages; in a group it must not.
  await receive({ depuis: 1, setAt: Date.now() });
  expect(await left()).toEqual(expect.arrayContaining(['il y a 4 jours', 'il y a 3 jours', 'il y a 2 jours']));
});

test('what a group no longer lets disappear stays while it is not known who is still in it', async () => {
  chat = app._ensureGroupChat({ groupId: 'classe', name: 'Classe', members: [ANA, BEN, 'kl-CCCC-CCCC'] });
  Object.assign(chat, { ephemere: { duree: DAY, depuis: 1 }, setAt: { ephemere: 1 } });
  // While this is set, the change to 0 cannot be judged. The purge that follows must nevertheless
  // spare a message that the old setting, one day since 1, would erase.
  app._groups.isBehind = true;
  await receive({ duree: 0, setAt: 2 });
  await write('il y a deux jours', 2 * DAY);
  await app._purgerEphemeres();
  hearLifetimes(app, chat);
  expect(chat.ephemere).toBeUndefined();
  await app._purgerEphemeres();
  expect(await left()).toContain('il y a deux jours');
});

test('nobody erases on a device that was away what the user wrote on another one, and what is sent from here goes with its time', async () => {
  await db.kvSet(PULL_COMPLETE, Date.now() - 6 * DAY);
  // `via: null` marks the copy of a message written on another device of the account, while «
  // d’ici » has a `via` because it was sent from this one. All four messages lie within the 6 days
  // since the last reading, so only their origin tells them apart.
  const copy = { senderId: ANA, state: 'sent', via: null } as const;
  for (const age of [5, 4]) await write(`il y a ${age} jours`, age * DAY, copy);
  await write('d’ici', 3 * DAY, { ...copy, via: 'relay' });
  await write('de Ben', 2 * DAY);
  await receive({ depuis: 1, setAt: Date.now() });
  expect(await left()).toEqual(['il y a 5 jours', 'il y a 4 jours', expect.stringContaining('Ben a activé')]);
});

test('a lifetime that comes with a message counts only where it was missed, and its note says who told of it', async () => {
  const now = Date.now();
  const carried = (duree: number, setAt?: number) =>
    app._receiveEphemere(BEN, { kind: 'ephemere', chatId: chat.id, groupId: null, duree, depuis: now, setAt } as EphemeralBody, {
      isCarried: true,
    });
  // A `setAt` 40 days ahead is refused outright. Had it been kept, no change with an ordinary date
  // could have followed it.
  await carried(DAY, now + 40 * DAY); // no clock shows that
  Object.assign(chat, { lastMessage: { id: 'earlier' } });
  await carried(DAY); // it may have been taken back here since: what was written meanwhile would be erased
  expect(chat.ephemere).toBeUndefined();
  chat.lastMessage = null;
  await carried(DAY);
  expect(chat.ephemere).toEqual({ duree: DAY, depuis: now });
  expect(await left()).toEqual(['Messages éphémères activés : 24 heures, d’après Ben.']);

  vi.setSystemTime(now + 60 * MINUTE);
  await db.kvSet(PULL_COMPLETE, Date.now());
  await carried(DAY, 20);
  // Their `setAt` of 10 is older than the 20 just heard, so they are refused. They must not use up
  // what BEN is allowed either, or the change dated 30 below would go unheard.
  for (let n = 0; n < 250; n++) await carried(7 * DAY, 10); // written before the change, which still counts after them
  await carried(7 * DAY);
  expect(chat.ephemere).toEqual({ duree: DAY, depuis: now }); // its window goes on
  await carried(0, 30);
  await carried(DAY);
  expect(chat.ephemere).toBeUndefined();
  // Sorted, « activés » comes before « désactivés », so index 1 is the note of the switching off
  // whatever the dates of the two.
  expect((await left()).toSorted()[1]).toBe('Messages éphémères désactivés, d’après Ben.');
});

test('the same setting that comes a second time begins no new window, and none comes without a note', async () => {
  const now = Date.now();
  await db.kvSet(PULL_COMPLETE, now);
  await receive({ depuis: now, setAt: now });
  const setting = structuredClone(chat.ephemere);
  vi.setSystemTime(now + 5 * 60 * MINUTE);
  // The mailbox now counts as read 5 hours later, so a start worked out afresh would fall near
  // that time. An equal setting therefore proves that the repetition was passed over.
  await db.kvSet(PULL_COMPLETE, Date.now());
  await receive({ depuis: now, setAt: now });
  expect(chat.ephemere).toEqual(setting);

  // Empties BEN's allowance for ordinary notes. Lifetimes draw on `lifetimeNotes` instead, so his
  // change still goes through.
  while (app._mail.notes.take(BEN)); // he has added many documents
  await receive({ duree: 0, setAt: now + 1 });
  expect(chat.ephemere).toBeUndefined();
  chat.ephemere = setting;
  // With this allowance gone as well, no note could be written, and so the change itself is
  // refused. The same change from the account's own device is not held back by it.
  while (app._mail.lifetimeNotes.take(BEN));
  await receive({ duree: 0, setAt: now + 2 });
  expect(chat.ephemere).toEqual(setting);
  await app._receiveEphemere(ANA, { kind: 'ephemere', chatId: chat.id, groupId: null, duree: 0, depuis: null, setAt: now + 2 });
  expect(chat.ephemere).toBeUndefined();
});

test.each([0, 5, -5])(
  'a message that waited at its sender, whose clock is %i hours off, disappears in its time, and nothing else that was written before the lifetime was known',
  async hours => {
    const now = Date.now();
    const ahead = hours * 60 * MINUTE;
    app._mail.clock.hear(now, now);
    app._sendReceipt = async () => {};
    await db.kvSet(PULL_COMPLETE, now);
    await write('avant', 50 * MINUTE);
    await write('sans', 40 * MINUTE, { senderId: ANA });
    const hour = 60 * MINUTE;
    // By BEN's clock the lifetime began an hour ago, but this device learns of it only with the
    // first message. « avant » and « sans » are dated within that hour and must stay, as nobody
    // here knew of it when they were written.
    const depuis = now + ahead - hour;
    const arrive = (text: string, age: number, fields: object = { duree: DAY, depuis, setAt: depuis }) =>
      app._receiveMessage(
        BEN,
        { kind: 'text', msgId: text, text, sentAt: now + ahead - age, ahead, ...fields } as MessageBody,
        createEnvelope({ from: BEN, to: ANA, type: 'message', body: { iv: '', ct: '' } }),
      );
    // The page may close at any moment
    const noted = async () => (await db.get(STORES.CHATS, chat.id))!.ephemere!.misdated?.length;
    const atWriting: unknown[] = [];
    const { _appendMessage } = app;
    // Reads the conversation from the disk just before each message is written. The entry in
    // `misdated` has to be there first: if the page closed between the two, the message would
    // otherwise stay for good.
    app._appendMessage = async (message, change) => {
      atWriting.push(await noted());
      return _appendMessage.call(app, message, change);
    };
    await arrive('secret', 45 * MINUTE);
    await arrive('secret aussi', 40 * MINUTE);
    await arrive('ancien', 2 * hour); // Ben wrote it before he set the lifetime
    const texts = async () => (await db.lastMessages(chat.id)).filter(({ system }) => !system).map(({ text }) => text);
    expect(await texts()).toEqual(['ancien', 'avant', 'secret', 'sans', 'secret aussi']);
    // The two secrets add an entry each. « ancien » was written 2 hours ago, before the lifetime
    // began, and adds none, so the count stays at 2.
    expect(atWriting).toEqual([1, 2, 2]);
    // A device that starts again knows only what is on the disk, so the exceptions must have been
    // saved with the conversation.
    app = reloadedDevice();
    await app._loadChats();
    await app.openChat(chat.id);
    // « secret » was sent 45 minutes before `now` and is due at now + DAY - 45 minutes; « secret
    // aussi » is due at 40 minutes before that day is over. At 41 minutes before, only the first
    // may go.
    expect(await app._purgerEphemeres(now + DAY - 41 * MINUTE)).toBe(1);
    expect(await app._purgerEphemeres(now + DAY)).toBeGreaterThan(0);
    expect([await texts(), app.messagesOf(chat.id).map(({ text }) => text)]).toEqual([
      ['ancien', 'avant', 'sans'],
      ['ancien', 'avant', 'sans'],
    ]);
  },
);

// The rows hold functions because `app` and `chat` exist only once `beforeEach` has run.
test.each<[string, () => Promise<unknown>]>([
  ['sets', () => app.reglerEphemere(chat.id, DAY)],
  ['hears of', () => receive({ depuis: Date.now() })],
  ['hears from a clock that is behind of', () => receive({ depuis: Date.now() - 60 * MINUTE })],
  ['has on a device that is ahead', () => receive({ depuis: Date.now() + 60 * MINUTE }, ANA)],
])('whoever %s a lifetime keeps what is there already, also from a clock that is an hour ahead', async (_what, begin) => {
  const now = Date.now();
  await db.kvSet(PULL_COMPLETE, now);
  await write('avant', 5 * MINUTE);
  // Dated 50 minutes ahead, this lies after the start of the window although it was there first.
  // Comparing dates alone would erase it, and could not tell it from « encore » below.
  await write('en avance', -50 * MINUTE);
  await begin();
  vi.setSystemTime(now + MINUTE);
  await write('après', 0);
  await write('encore', -50 * MINUTE);
  await receive({ duree: 7 * DAY, depuis: now + MINUTE / 2 }); // those two were told to go, and still do
  app = reloadedDevice();
  await app._loadChats();
  await app.openChat(chat.id);
  const opened = vi.spyOn(IDBDatabase.prototype, 'transaction');
  for (const days of [8, 9]) {
    // Clearing the calls in each round leaves those of day 9 alone for the last check: day 8 does
    // the deleting, and day 9 must find nothing to write.
    opened.mockClear();
    await app._purgerEphemeres(now + days * DAY);
    const shown = [await db.lastMessages(chat.id), app.messagesOf(chat.id)].map(messages =>
      messages.filter(({ system }) => !system).map(({ text }) => text),
    );
    expect(shown).toEqual(Array(2).fill(['avant', 'en avance']));
  }
  expect(opened.mock.calls.filter(([, mode]) => mode === 'readwrite')).toEqual([]); // nothing more to delete
});

test('what was written offline after a lifetime began goes here as with those who get it only now', async () => {
  await db.kvSet(PULL_COMPLETE, Date.now());
  await write('parti', 5 * MINUTE, { senderId: ANA, state: 'sent' });
  await write('pas encore chez tous', 4 * MINUTE, { senderId: ANA, state: 'queued', receipts: { [BEN]: 'delivered' } });
  await write('en attente', 3 * MINUTE, { senderId: ANA, state: 'queued', receipts: {} });
  // All three messages are younger than this start of 8 minutes ago. What decides is whether BEN
  // had them already: « parti » is sent and the second has his receipt, but « en attente » reaches
  // him only under the lifetime and goes with it.
  await receive({ depuis: Date.now() - 8 * MINUTE });
  await app._purgerEphemeres(Date.now() + 2 * DAY);
  const kept = (await db.lastMessages(chat.id)).filter(({ system }) => !system).map(({ text }) => text);
  expect(kept).toEqual(['parti', 'pas encore chez tous']);
});

test('two who change a setting at once, after someone whose clock is ahead, do not exchange theirs', async () => {
  const setAt = Date.now() + 60 * MINUTE;
  const dates = [];
  for (let n = 0; n < 5; n++) {
    await receive({ setAt });
    // The date heard lies an hour ahead, so the new one must be placed after it instead of being
    // read from the clock.
    await app.reglerEphemere(chat.id, 0);
    dates.push(chat.setAt!.ephemere);
    // Without this, the next round's `receive` would come with an older date than the one kept,
    // and be ignored.
    delete chat.setAt;
  }
  // The clock stands still and `setAt` is the same in each round, so a fixed step would give five
  // equal dates. The step has to vary, or two devices that change at once could pick the same date
  // and neither change would be the later.
  expect(new Set(dates).size).toBeGreaterThan(1);
});

test('a change of mind holds everywhere though one clock is three days ahead', async () => {
  const now = Date.now();
  const ahead = now + 3 * DAY;
  await receive({ setAt: ahead });
  await app.reglerEphemere(chat.id, 0);
  const { setAt } = sent.at(-1) as EphemeralBody;
  expect(setAt).toBeGreaterThan(ahead); // or the device that is ahead would not follow
  vi.setSystemTime(now + 3 * DAY);
  // Three days on, the clock has reached the date of BEN's old setting. A message that still
  // carries it must not bring it back, since the switching off was dated later.
  await app._receiveEphemere(
    BEN,
    { kind: 'ephemere', chatId: chat.id, groupId: null, duree: DAY, depuis: now, setAt: ahead },
    {
      isCarried: true,
    },
  );
  expect(chat.ephemere).toBeUndefined();
  // A date this large must not be kept as the latest, or the change a minute ahead of the clock,
  // and any other after it, would seem older.
  await receive({ setAt: Number.MAX_VALUE });
  await receive({ duree: 0, setAt: Date.now() + MINUTE }); // what no clock shows keeps out no later change
  expect(chat.ephemere).toBeUndefined();
});
