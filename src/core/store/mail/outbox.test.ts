/*
 * Follows a message from the moment it is written until everybody it is for has it, or it is given
 * up, against a real `App` and its database. Most tests replace a piece of the network (`relay`,
 * `lookup`, `isOnline`, `peers`), send through `write`, and then flush the outbox by hand or poll
 * with `eventually`. What they compare is the state of the message, the rows left in the outbox
 * and what the relay or the correspondents received. A closed page is played by giving the app a
 * new `MailRoom`: what was held in memory is gone, while the database stays. The app and the
 * correspondents Noé and Lou are shared, so contacts, chats and the mail room outlive a test.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../../tests/support/correspondent.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { refuseWrites } from '../../../../tests/support/refuse-writes.ts';
import { manifesteVide } from '../../groups/bibliotheque.ts';
import { db, STORES } from '../../transport/db.ts';
import { INLINE_ATTACHMENT_MAX, randomId, T } from '../../transport/protocol.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import { endUnsigned } from '../groups/catching-up.ts';
import { receiveEnd } from '../people/contact-requests.ts';
import { App } from '../store.ts';
import type { Chat, Contact, ContactRequestBody, Message, OutboxEntry } from '../types.ts';
import { tellEveryone } from './delivery.ts';
import { MailRoom } from './mail-room.ts';
import { instant, know, stateOfMany } from './waiting.ts';

const app = new App();
let noe: Correspondent;
let lou: Correspondent;
beforeAll(async () => {
  [noe, lou] = await Correspondent.meet(app, 'Noé', 'Lou');
});
// The status must go back to `idle` because some tests leave it at `connecting`: `isCutOff` would
// then hold back group messages in the tests after them. `app.peers`, `behindSince` and the mail
// room are not reset here, so a test that changes them has to put them back itself.
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  app._net().status = 'idle';
  await db.clear(STORES.OUTBOX);
});

/**
 * Gives back the very object that was appended and dispatched. The app changes it in place, so
 * tests can read `message.state` again after a flush without loading anything. A test that empties
 * `app.messages` loses that link and has to read the stored record instead.
 */
async function write(chat: Chat, text: string): Promise<Message> {
  const id = randomId('m');
  const message = { id, chatId: chat.id, senderId: app.me!.id, ts: Date.now(), kind: 'text', text, state: 'sending' } as Message;
  await app._appendMessage(message);
  await app._dispatchMessage(chat, message, { kind: 'text', text, msgId: id });
  return message;
}

/**
 * A random `groupId` gives each call a conversation of its own, so members that one test takes out
 * are not missing in another. Tests play a removal by assigning a shorter `members`.
 */
const group = (...ids: string[]) => app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, ...ids] });

/** What waits for someone else than the account's own devices. */
const waiting = async () => (await db.range(STORES.OUTBOX, 'createdAt')).filter(({ peerId }) => peerId !== app.me!.id);

/** Resolves when whatever was done to messages has left, or waits in the outbox. */
const settled = () =>
  eventually(async () => expect(await db.getAll(STORES.KV, IDBKeyRange.bound('livraison:', 'livraison:~'))).toEqual([]));

// One member has a key that cannot be used, one has keys that the directory refuses for the
// moment, and Noé can be reached. The first two must not keep Noé from getting his copy at once.
test('a group message waits for the member whose keys are not to be had yet, and for nobody else', async () => {
  await app._putContact({
    id: 'kl-2222-2222',
    name: 'Broken',
    ecdhPub: { kty: 'EC', crv: 'P-256', x: 'AA', y: 'AA' },
  } as Contact);
  // The tiny `retryAfter` matters: the directory has to be open to questions again by the time of
  // the flush at the end of the test.
  const busy = Object.assign(new Error('rate_limited'), { status: 429, data: { retryAfter: 0.001 } });
  // Bound before the spy is set, so that the replacement can pass other ids on to the real method
  // without calling itself.
  const lookup = app.lookup.bind(app);
  vi.spyOn(app, 'lookup').mockImplementation(id => (id === lou.id ? Promise.reject(busy) : lookup(id)));
  const chat = group('kl-2222-2222', lou.id, noe.id);
  const partial = await write(chat, 'to three');
  expect(partial.state).toBe('queued');
  chat.members = chat.members.filter(id => id !== 'kl-2222-2222');
  const message = await write(chat, 'to two');
  expect(message.state).toBe('queued');
  // The time that Noé sees is the message's own `ts`, not the moment at which the copy was sealed
  // or sent.
  expect((await noe.received()).map(({ text, sentAt }) => [text, sentAt])).toEqual([
    ['to three', partial.ts],
    ['to two', message.ts],
  ]);
  // `toMatchObject` also compares the length of an array: there is one row for each message, both
  // Lou's, and none for the member with the broken key. The rows carry the body in `corps`, as
  // there is nothing to seal it with before her keys are known.
  expect(await waiting()).toMatchObject([{ corps: { text: 'to three' } }, { corps: { text: 'to two' } }]);

  vi.restoreAllMocks();
  await app._flushOutbox();
  expect((await lou.received()).map(({ text }) => text)).toEqual(['to three', 'to two']);
  expect(message.state).toBe('sent');
  expect(await waiting()).toEqual([]);
});

// The contact carries Lou's public key, so sealing succeeds and it is the delivery that fails.
// That makes it a refused envelope, which uses up attempts, and not one that waits for keys.
test('an envelope that is refused again and again is held back longer, then given up and shown as failed', async () => {
  await app._putContact({ id: 'kl-3333-3333', name: 'Gone', ecdhPub: lou.keys.ecdh.public } as Contact);
  vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
  const message = await write(app._ensureDmChat('kl-3333-3333'), 'anybody there?');
  expect(message.state).toBe('queued');
  // With `Date` alone replaced, the clock stands still and `nextAttemptAt` can be compared
  // exactly, while real timers still serve the database and the promises.
  vi.useFakeTimers({ toFake: ['Date'] });
  // Attempts made before, and the wait that the next refusal brings. The figures fit 4000 ms
  // doubled for each earlier attempt: none gives 4000, two give 4000 × 4 = 16,000. After 199 the
  // wait is no more than 256,000, so the doubling has an upper limit.
  for (const [before, wait] of [
    [0, 4000],
    [2, 16_000],
    [199, 256_000],
  ]) {
    const [entry] = await waiting();
    // Rewriting the row spares the test hundreds of refusals. `nextAttemptAt: 0` makes it due at
    // once, so that the plain flush takes it although the clock has not moved.
    await db.put(STORES.OUTBOX, { ...entry!, attempts: before!, nextAttemptAt: 0 });
    await app._flushOutbox();
    expect(await waiting()).toMatchObject([{ attempts: before! + 1, nextAttemptAt: Date.now() + wait! }]);
  }
  // The clock still stands where the last refusal set `nextAttemptAt`, 256 seconds ahead of it. A
  // plain flush therefore leaves the row alone and the count stays at 200.
  await app._flushOutbox();
  expect((await waiting())[0]!.attempts).toBe(200); // held back
  // `force` passes over the wait. With 200 attempts behind it, this refusal is the last one: the
  // row goes and the message turns to `failed`.
  await app._flushOutbox(null, { force: true });
  expect([message.state, await waiting()]).toEqual(['failed', []]);

  // A retry by hand begins anew: the message is queued again and has one row, instead of being
  // given up at once because of the attempts made before.
  await app.retryMessage(message.chatId, message.id);
  expect([message.state, (await waiting()).length]).toEqual(['queued', 1]);
});

// Both absent recipients fail in each case, one because his account is deleted and one because his
// attempts are used up. The id in the table says which of them is deleted, and thereby which kind
// of failure comes last and settles the state of the message.
test.each([
  ['the last copy is refused', 'kl-3333-3333', false],
  ['the last copy is refused, in records of the former version', 'kl-3333-3333', true],
  ['the last recipient has deleted his account', 'kl-4444-4444', false],
  ['the last recipient has deleted his account, in records of the former version', 'kl-4444-4444', true],
])(
  'a group message that nobody has ends as failed, one that waits for somebody on the server as sent: %s',
  async (_, deleted, isOld) => {
    const gone = ['kl-3333-3333', 'kl-4444-4444'];
    for (const id of gone) await app._putContact({ id, name: 'Gone', ecdhPub: lou.keys.ecdh.public } as Contact);
    vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
    const messages = [await write(group(...gone), 'to nobody'), await write(group(noe.id, ...gone), 'to Noé, who is away')];
    const states = async () =>
      (
        await db.getMany(
          STORES.MESSAGES,
          messages.map(({ id }) => id),
        )
      ).map(stored => stored!.state);
    // Noé's copy of the second message is already with the server, yet the message stays `queued`
    // as long as a copy for somebody else waits.
    expect(await states()).toEqual(['queued', 'queued']);

    // Without `hasLeft` the record does not say whether a copy has gone out. The result must be
    // the same for such records.
    for (const { id } of messages) {
      const { hasLeft, ...former } = (await db.get(STORES.MESSAGES, id))!;
      if (isOld) await db.put(STORES.MESSAGES, former);
    }
    // Nothing may be answered from memory: with the loaded messages and the mail room gone, the
    // state has to be worked out from the stored records and the outbox rows. That is also why
    // `states` reads the database and not the message objects.
    app.messages.clear();
    app._mail = new MailRoom();
    for (const entry of await waiting()) await db.put(STORES.OUTBOX, { ...entry, attempts: 200 });
    // With 200 attempts on each row, `failed` ends a copy just as `recipient_deleted` does. The
    // first message then reached nobody and fails, while the second was taken by the server for
    // Noé and counts as sent.
    vi.spyOn(app._net(), 'relay').mockImplementation(async ({ to }) => (to === deleted ? 'recipient_deleted' : 'failed'));
    await app._flushOutbox(null, { force: true });
    expect([await states(), await waiting()]).toEqual([['failed', 'sent'], []]);
  },
);

test('what was written hours after another device had removed somebody does not leave because he asks again', async () => {
  const mia = await Correspondent.of(app, 'Mia');
  const [signPub, ecdhPub, requestedAt] = [mia.keys.sign.public, mia.keys.ecdh.public, Date.now() - 86_400_000];
  const fields = { name: 'Mia', added: true, addedAt: requestedAt, requestedAt, signPub, ecdhPub };
  await app._putContact({ id: mia.id, ...fields } as Contact);
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const message = await write(app._ensureDmChat(mia.id), 'between us');
  expect(message.state).toBe('queued');
  // The notice of the removal comes late: it was made four hours ago on the other device, and the
  // message was written only now, after it. Her new request then puts Mia back among the contacts,
  // so her being there cannot be what decides; the message still has to fail.
  const sentAt = Date.now() - 4 * 3_600_000;
  await receiveEnd(app, app.me!.id, { kind: 'contact-remove', who: mia.id, requestedAt, sentAt });
  await app._receiveContactRequest(mia.id, { kind: 'contact-request', signPub, ecdhPub } as ContactRequestBody);
  vi.restoreAllMocks();
  await app._flushOutbox(null, { force: true });
  expect([app.contacts.get(mia.id)?.incomingRequest, message.state]).toEqual([true, 'failed']);
});

test('what is written to a former contact counts as failed from the removal on, until one of the two asks the other', async () => {
  const mia = await Correspondent.of(app, 'Mia');
  const [signPub, ecdhPub, requestedAt] = [mia.keys.sign.public, mia.keys.ecdh.public, Date.now()];
  await app._putContact({ id: mia.id, name: 'Mia', added: true, requestedAt, signPub, ecdhPub } as Contact);
  const chat = app._ensureDmChat(mia.id);
  const toast = vi.spyOn(app, '_toast');
  const states: string[] = [];
  const say = async (text: string) => states.push(`${text}: ${(await write(chat, text)).state}`);

  await app.blockContact(mia.id);
  await say('blocked, who hears it all the same');
  await app.blockContact(mia.id, false);
  const net = app._net();
  const api = net.api.bind(net);
  // The request that ends the contact gets no answer, which keeps the removal under way for as
  // long as the test needs. Other paths still reach the real method, bound above before the spy
  // was set.
  vi.spyOn(net, 'api').mockImplementation((path, options) =>
    path === '/api/contacts' ? new Promise(() => {}) : api(path, options),
  );
  // Not awaited, since it would not end. What is written meanwhile must fail already: a message
  // that left now would reach somebody whom the user has just removed.
  void app.removeContact(mia.id);
  await say('being removed');
  vi.mocked(net.api).mockRestore();
  await app.removeContact(mia.id);
  await say('removed');
  // Two notices for four messages: one while the removal runs and one after it. The message to the
  // blocked contact and the one after her new request raise none.
  expect(toast.mock.calls).toEqual(Array(2).fill(['error', 'no-contact', { name: 'Mia' }]));
  expect([app.contacts.has(mia.id), await waiting()]).toEqual([false, []]);

  await app._receiveContactRequest(mia.id, { kind: 'contact-request', signPub, ecdhPub } as ContactRequestBody);
  await say('who asks');
  expect(states).toEqual([
    'blocked, who hears it all the same: sent',
    'being removed: failed',
    'removed: failed',
    'who asks: sent',
  ]);
});

// An open request of one's own is enough to write, so the first message is sent. The refusal
// closes that again, and it does not change the state of what had left before.
test('whoever asks to be a contact may write before the answer, and no more once he is refused', async () => {
  const { id, keys } = await Correspondent.of(app, 'Mia');
  const asked = { name: 'Mia', outgoingRequest: true, signPub: keys.sign.public, ecdhPub: keys.ecdh.public };
  await app._putContact({ id, ...asked } as Contact);
  const chat = app._ensureDmChat(id);
  const early = await write(chat, 'may I?');
  await receiveEnd(app, id, { kind: 'contact-reject', sentAt: Date.now() });
  const late = await write(chat, 'hello?');
  expect([early.state, late.state]).toEqual(['sent', 'failed']);
});

test('a member whom the server does not know holds up no clock, and gets his copy once he is back', async () => {
  const mia = await Correspondent.of(app, 'Mia');
  const lookup = app.lookup.bind(app);
  // Unlike the refusal with status 429 above, 404 says that there is no such account now. The copy
  // is kept for her return, but it does not hold the message at `queued`: Noé has his, so the
  // message counts as sent.
  const unknown = Object.assign(new Error('account_unknown'), { status: 404, data: {} });
  const directory = vi.spyOn(app, 'lookup').mockImplementation(id => (id === mia.id ? Promise.reject(unknown) : lookup(id)));
  const chat = group(noe.id, mia.id);
  const message = await write(chat, 'to both');
  expect(message.state).toBe('sent');
  await app.editMessage(chat.id, message.id, 'to you both');
  const { id } = await write(chat, 'by mistake');
  await app.deleteMessage(chat.id, id, true);
  const former = group(noe.id, mia.id);
  const missed = await write(former, 'to a group that she has left by then');
  await app.editMessage(former.id, missed.id, 'reworded for those who are still there');
  await settled();
  // Mia leaves this group before she is back, so the copy kept for her from it has to be dropped.
  former.members = [app.me!.id, noe.id];
  await app._flushOutbox();
  // One question serves four messages, two edits, a deletion and a flush. Asking each time would
  // use up the few questions that the directory answers.
  expect(directory.mock.calls.filter(([id]) => id === mia.id)).toHaveLength(1); // a group may name hundreds like her
  // Copies for Mia are still kept, as the end of the test shows, but those for somebody absent do
  // not count here. The count would otherwise keep the outbox busy for as long as she stays away.
  expect(app.outboxCount).toBe(0);

  directory.mockRestore();
  // Moves the clock on by an hour, so that what was learnt of her absence is out of date and the
  // next message makes the app look her up again.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  await write(chat, 'welcome back');
  await eventually(async () => expect(await waiting()).toEqual([]));
  const received = (await mia.received()).map(({ text }) => text);
  // What is missing counts as much as what is there: no `by mistake`, and nothing from the group
  // that she has left. The deletion does not come either, as a body without text would show up
  // here as `undefined`.
  expect(received.filter(text => text !== 'welcome back')).toEqual(['to both', 'to you both']);
});

test('a member whose new key is not accepted yet gets his copy of a group message when it is', async () => {
  const mia = await Correspondent.of(app, 'Mia');
  const { sign, ecdh } = mia.keys;
  const keyChange = { signPub: sign.public, ecdhPub: ecdh.public };
  // The stored key is Lou's and Mia's real one stands in `keyChange`. Sealing for the old key
  // would give Mia something that she cannot open, so her copy must wait until the user accepts
  // the new one.
  await app._putContact({ id: mia.id, name: 'Mia', ecdhPub: lou.keys.ecdh.public, keyChange } as Contact);
  const message = await write(group(noe.id, mia.id), 'to both');
  await app._flushOutbox();
  expect([message.state, await mia.received()]).toEqual(['queued', []]);
  await app.acceptKeyChange(mia.id);
  await app._flushOutbox(null, { force: true });
  expect([message.state, (await mia.received()).map(({ text }) => text)]).toEqual(['sent', ['to both']]);
});

test('what waits for a group goes to nobody who is removed while the mailbox is read, sealed or not', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  // Lou is one of two recipients in the first group and the only one in the second. Her removal
  // must drop her copy in both, and must not leave the second message waiting for nobody.
  const chat = group(noe.id, lou.id);
  const pair = group(lou.id);
  const [said, alone] = [await write(chat, 'before'), await write(pair, 'to Lou alone')];
  await app.editMessage(chat.id, said.id, 'after');
  relay.mockClear().mockResolvedValue('mailbox');
  // Marks the mailbox as not read yet. Even a forced flush must respect that, since what is still
  // unread may tell of a removal.
  app._mail.behindSince = 0;
  await app._flushOutbox(null, { force: true });
  expect(relay.mock.calls).toEqual([]); // nor to the account's other devices, where it would count as sent

  for (const one of [chat, pair]) one.members = one.members.filter(id => id !== lou.id);
  app._mail.behindSince = null;
  await app._flushOutbox(null, { force: true });
  const others = relay.mock.calls.filter(([{ to }]) => to !== app.me!.id);
  expect(others.map(([{ to, type }]) => [to, type])).toEqual([
    [noe.id, 'message'],
    [noe.id, 'edit'],
  ]);
  // `alone` ends as sent although no envelope of it went to Lou: with her gone nobody is left for
  // whom it could wait.
  expect([said.state, alone.state, await waiting()]).toEqual(['sent', 'sent', []]);
});

test('what is said in a group while the mailbox is read leaves after that, for nobody of whom it tells that he was removed', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('mailbox');
  const isOnline = vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
  const told = () => relay.mock.calls.filter(([{ to }]) => to !== app.me!.id).map(([{ to, type }]) => [to, type]);
  const chat = group(noe.id, lou.id);
  const former = await write(chat, 'before');
  relay.mockClear();
  // Without a connection begun, `connectedAt` is infinite, and `knowsMembers` compares minus
  // infinity with its limit. The mailbox thus stays unread until the test says otherwise, however
  // long it takes.
  app._mail.behindSince = 0;
  const said = await write(chat, 'good morning');
  await app.editMessage(chat.id, former.id, 'after');
  await settled();
  expect([said.state, told()]).toEqual(['queued', []]);
  // Holding back is for groups alone. A message to one person depends on no list of members and
  // leaves while the mailbox is still being read.
  await write(app._ensureDmChat(lou.id), 'to Lou');
  expect(told()).toEqual([[lou.id, 'message']]);

  chat.members = chat.members.filter(id => id !== lou.id);
  app._mail.behindSince = null;
  relay.mockClear();
  await app._flushOutbox();
  expect(told()).toEqual([
    [noe.id, 'message'],
    [noe.id, 'edit'],
  ]);
  expect([said.state, await waiting()]).toEqual(['sent', []]);

  app._mail.behindSince = 0;
  isOnline.mockReturnValue(false); // nothing is read then, and direct links go on
  relay.mockClear();
  await write(chat, 'without the server');
  app._mail.behindSince = null;
  expect(told()).toEqual([[noe.id, 'message']]);
});

test('what is said in a group before the socket stands leaves once the mailbox is read, for nobody of whom it tells that he was removed', async () => {
  const net = app._net();
  const relay = vi.spyOn(net, 'relay').mockResolvedValue('mailbox');
  const told = () => relay.mock.calls.filter(([{ to }]) => to !== app.me!.id).map(([{ to }]) => to);
  const chat = group(noe.id, lou.id);
  const pullMailbox = net.pullMailbox.bind(net);
  const unreachable = Object.assign(new Error('serveur injoignable'), { offline: true });
  const pull = vi.spyOn(net, 'pullMailbox').mockRejectedValue(unreachable);
  // These two lines make `isCutOff` true: the net is neither online nor `idle`, and the mailbox
  // was last read an infinite time ago, which is more than the ten seconds for which a reading
  // holds.
  net.status = 'connecting';
  app._mail.readAt = Number.NEGATIVE_INFINITY;
  const early = await write(chat, 'in the tunnel');
  await write(app._ensureDmChat(lou.id), 'to Lou');
  // The failed pull has to be over before the mock is changed, or its end would mix with the one
  // that follows.
  await eventually(() => expect(app._mail.pull).toBeNull());
  expect([early.state, told()]).toEqual(['queued', [lou.id]]);

  relay.mockClear();
  // Lou is taken out only after the real answer has come, as if the mailbox had told of it. Both
  // waiting messages must then be checked against the new list, not the one they were written for.
  pull.mockClear().mockImplementation(async since => {
    const answer = await pullMailbox(since);
    chat.members = chat.members.filter(id => id !== lou.id);
    return answer;
  });
  const said = await write(chat, 'out of it');
  await eventually(() => expect([early.state, said.state]).toEqual(['sent', 'sent']));
  const next = await write(chat, 'good morning'); // what it has told holds for a while
  // Three envelopes, all for Noé, and a single pull. The reading has just set `readAt`, so the
  // third message falls within the ten seconds of `HEARD_FOR` and needs no other.
  expect([next.state, told(), pull.mock.calls.length]).toEqual(['sent', Array(3).fill(noe.id), 1]);
});

test('what is said in a group leaves on a network that lets no sockets through, also where its mailbox takes several readings', async () => {
  const net = app._net();
  vi.spyOn(net, 'relay').mockResolvedValue('mailbox');
  const unreachable = Object.assign(new Error('serveur injoignable'), { offline: true });
  const rest = { envelopes: [], seq: 0, count: 0 };
  // Three readings in a row. The first fails and is repeated after a pause. The second reports one
  // envelope pending, so the gate stays closed and a timer of at most 50 ms follows; as the net is
  // not online, that timer goes through `readCutOff`. The third has no prepared answer left and
  // reaches the real method, which completes the reading.
  vi.spyOn(net, 'pullMailbox')
    .mockRejectedValueOnce(unreachable)
    .mockResolvedValueOnce({ ...rest, pending: 1 });
  net.status = 'connecting';
  app._mail.readAt = Number.NEGATIVE_INFINITY;
  const said = await write(group(noe.id), 'from school');
  await eventually(() => expect(said.state).toBe('sent'));
});

test('a mailbox that takes minutes on a slow line holds up what is said in a group for one of them', async () => {
  vi.spyOn(app._net(), 'relay').mockResolvedValue('mailbox');
  vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
  const chat = group(noe.id);
  const now = performance.now();
  // The reading and the connection begin together, so the time in `knowsMembers` starts at zero.
  // At first next to nothing has passed and the message waits. With the clock 60,000 ms on, the
  // limit of 50,000 is exceeded and it leaves, although the mailbox is still unread.
  app._mail.behindSince = app._mail.connectedAt = now;
  const message = await write(chat, 'I am late');
  await app._flushOutbox();
  expect(message.state).toBe('queued');
  vi.spyOn(performance, 'now').mockReturnValue(now + 60_000);
  await app._flushOutbox();
  app._mail.behindSince = null;
  expect(message.state).toBe('sent');
});

test('a line that is lost each time before the mailbox is read holds up what is said in a group for no longer', async () => {
  const net = app._net();
  vi.spyOn(net, 'relay').mockResolvedValue('mailbox');
  const isOnline = vi.spyOn(net, 'isOnline', 'get').mockReturnValue(true);
  const chat = group(noe.id);
  const start = performance.now();
  const clock = vi.spyOn(performance, 'now').mockReturnValue(start);
  app._mail.behindSince = app._mail.connectedAt = start;
  const message = await write(chat, 'in a train, after an hour’s sleep');
  const states: unknown[] = [];
  // Each lost connection adds the time it had, but 25,000 ms at most. The first lasted an hour,
  // mostly asleep: it counts 25,000, so the message waits. The second ran from 3,610,000 to
  // 3,640,000, and 30,000 is cut to 25,000: the sum is 50,000, which is not above the limit. The
  // third adds 25,000 more, and at 75,000 the message leaves.
  for (const at of [3_600_000, 3_640_000, 3_680_000]) {
    clock.mockReturnValue(start + at);
    isOnline.mockReturnValue(false);
    net._setStatus('offline');
    clock.mockReturnValue(start + at + 10_000);
    isOnline.mockReturnValue(true);
    app._mail.connectedAt = start + at + 10_000;
    net._setStatus('online');
    await app._flushOutbox();
    states.push(message.state);
  }
  app._mail.behindSince = null;
  expect(states).toEqual(['queued', 'queued', 'sent']);
});

test('who is removed while a message leaves for one member after the other gets none', async () => {
  const chat = group(noe.id, lou.id);
  // Lou is removed while the first envelope is on its way. Her copy comes after it, so the members
  // have to be looked at again for each copy and not once for the whole message.
  const relay = vi.spyOn(app._net(), 'relay').mockImplementation(async () => {
    chat.members = chat.members.filter(id => id !== lou.id);
    return 'mailbox';
  });
  const message = await write(chat, 'to the class');
  await eventually(async () => expect([message.state, await waiting()]).toEqual(['sent', []]));
  expect(relay.mock.calls.filter(([{ to }]) => to === lou.id)).toEqual([]);
});

test('what waits for a group goes to nobody whom an admin has removed, though others’ changes have him back for a moment', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const message = await write(group(noe.id, lou.id), 'from the train');
  relay.mockClear().mockResolvedValue('mailbox');
  const removal = { role: null, reign: 1, at: Date.now(), by: noe.id };
  // Lou stays in `members` throughout this test. What keeps the message from her is the sentence
  // on her alone, so the list by itself must not decide.
  vi.spyOn(app._groups, 'sentenceOn').mockImplementation((_, id) => (id === lou.id ? removal : undefined));
  await app._flushOutbox(null, { force: true });
  const told = relay.mock.calls.map(([{ to }]) => to).filter(id => id !== app.me!.id);
  expect([message.state, told]).toEqual(['sent', [noe.id]]);
});

test('what a line that had died did not take goes to nobody of whom the next one tells that he was removed', async () => {
  const chat = group(noe.id, lou.id);
  const taken: string[] = [];
  vi.spyOn(app._net(), 'relay').mockImplementation(async ({ to }, needsNews) => {
    // A relay call that asks for news gets no answer, as on a line that died unnoticed. The copies
    // must wait, and the later calls, made without that condition, meet a list from which Lou is
    // gone.
    if (needsNews) return 'unanswered';
    chat.members = chat.members.filter(id => id !== lou.id);
    taken.push(to);
    return 'mailbox';
  });
  const message = await write(chat, 'after the night');
  await eventually(async () => expect([message.state, await waiting()]).toEqual(['sent', []]));
  expect(taken.filter(id => id !== app.me!.id)).toEqual([noe.id]);
});

test('what waits for news of a group leaves as soon as its members have told them', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const chat = group(noe.id);
  const message = await write(chat, 'from the train');
  relay.mockResolvedValue('mailbox');
  app._groups.backAt = Date.now();
  // Noé has been asked about the group and has not answered. As long as this pursuit stands, not
  // even a forced flush lets the message go.
  app._groups.pursuits.set(chat.id, {
    wanted: { version: 0 },
    asked: new Set([noe.id]),
    agreed: new Set(),
    attempts: 0,
    timer: undefined!,
  });
  await app._flushOutbox(null, { force: true });
  expect(message.state).toBe('queued');
  // Ends the question to Noé, the one member asked. No flush is called afterwards: the end of the
  // pursuit itself has to set the outbox going.
  endUnsigned(app, chat, noe.id);
  await eventually(() => expect(message.state).toBe('sent'));
});

test('what waits for a group stays while its members are asked what has changed in a long absence, though not for ever', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const chat = group(noe.id, lou.id);
  await write(chat, 'from the train');
  relay.mockClear().mockResolvedValue('mailbox');
  const recipients = () => relay.mock.calls.map(([{ to }]) => to).filter(to => to !== app.me!.id);
  vi.useFakeTimers({ toFake: ['Date'] });
  const isAsking = vi.spyOn(app._groups, 'mayLackNews').mockReturnValue(true);
  app._groups.backAt = Date.now();
  await app._flushOutbox();
  expect(recipients()).toEqual([]);
  chat.members = chat.members.filter(id => id !== lou.id);
  isAsking.mockReturnValue(false);
  await app._flushOutbox(null, { force: true });
  expect(recipients()).toEqual([noe.id]);

  // The second half keeps `mayLackNews` true for good, as when no member ever answers. The first
  // flush still holds the message back.
  relay.mockResolvedValue('failed');
  await write(chat, 'while all others sleep');
  relay.mockClear().mockResolvedValue('mailbox');
  isAsking.mockReturnValue(true);
  app._groups.backAt = Date.now();
  await app._flushOutbox(null, { force: true });
  expect(recipients()).toEqual([]);
  // Moves the replaced `Date` a minute past `backAt`. The question is still open, but the message
  // leaves now, so silent members cannot block a group for ever.
  vi.advanceTimersByTime(60_000);
  await app._flushOutbox(null, { force: true });
  expect(recipients()).toEqual([noe.id]);
});

test('a page that is closed right after a long absence leaves it to the next one to ask what has changed, before anything leaves', async () => {
  const { id } = app.createGroupChat({ memberIds: [noe.id, lou.id] });
  await app.activerEtatV2(id);
  // Nine days without a complete reading is longer than the server's mailbox goes back, so the
  // group may have changed in ways that no envelope tells.
  await db.kvSet(PULL_COMPLETE, Date.now() - 9 * 86_400_000);
  const asking: boolean[] = [];
  for (let page = 0; page < 2; page++) {
    const next = new App();
    await next.init();
    Object.assign(next._net(), { token: next.token, id: next.me!.id });
    // Records, at the moment when things would leave, whether the group still awaits news, and
    // sends nothing. `pullAll` notes `PULL_COMPLETE` before it gets here, so the second page no
    // longer finds the nine days there: what the first one left unasked must be known to it by
    // other means.
    next._flushOutbox = async () => void asking.push(next._groups.awaitsNews(next.chats.get(id)!));
    await next.pullMailbox();
    // Stops the timers of the page that is being closed, or it would go on working on the same
    // database next to its successor.
    next._groups.stop();
    next._mail.stop();
  }
  expect(asking).toEqual([true, true]);
});

test.each(['the server can’t be reached', 'the mailbox is read'])(
  'a group’s documents that wait go to nobody who is removed meanwhile; what rules the group does: %s',
  async reason => {
    const relay = vi.spyOn(app._net(), 'relay');
    if (reason === 'the mailbox is read') {
      vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
      app._mail.behindSince = 0;
    } else relay.mockResolvedValue('failed');
    const chat = group(noe.id, lou.id);
    const groupId = chat.groupId!;
    const tell = (id: string) => app._emit(id, T.GROUP_SYNC, { kind: 'group-sync', action: 'state-request', groupId });
    await app._diffuserBibliotheque(chat, manifesteVide(groupId));
    for (const { id } of [noe, lou]) await tell(id);
    chat.members = chat.members.filter(id => id !== lou.id);
    app._mail.behindSince = null;
    relay.mockRestore();
    for (const _ of [1, 2]) await app._flushOutbox(null, { force: true });
    const heard = async (person: Correspondent) =>
      (await person.received()).filter(body => body.groupId === groupId).map(({ action }) => action);
    // The library follows the list of members, so Lou's copy is dropped with her removal. The
    // `state-request` was addressed to her by itself and still arrives, as such exchanges settle
    // who belongs to the group.
    expect([await heard(noe), await heard(lou)]).toEqual([['library-update', 'state-request'], ['state-request']]);
  },
);

test('a group that names people without end whom the server does not know fills nobody’s disk', async () => {
  const unknown = Object.assign(new Error('account_unknown'), { status: 404, data: {} });
  const lookup = app.lookup.bind(app);
  vi.spyOn(app, 'lookup').mockImplementation(id => (id === noe.id ? lookup(id) : Promise.reject(unknown)));
  // 499 made-up copies for absent people, known in memory and not written to the disk. Of the two
  // unknown members, the first still finds room as number 500 and the second gets no row. Noé has
  // his copy, so the message counts as sent.
  for (let n = 0; n < 499; n++) {
    know(app, { id: `env_${n}`, peerId: 'kl-0000-0000', refId: null, createdAt: n, type: T.MESSAGE, isForAbsent: true });
  }
  const message = await write(group(noe.id, 'kl-0000-0001', 'kl-0000-0002'), 'to one who is there');
  expect([message.state, await waiting()]).toMatchObject(['sent', [{ peerId: 'kl-0000-0001' }]]);
  // The made-up entries live in this mail room and would fill the place for absent people in the
  // tests that follow.
  app._mail = new MailRoom();
});

test('a group message waits for days for the new key of a member to be accepted, and leaves as soon as it is', async () => {
  vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
  const mia = await Correspondent.of(app, 'Mia');
  const { sign, ecdh } = mia.keys;
  const keyChange = { signPub: sign.public, ecdhPub: ecdh.public };
  await app._putContact({ id: mia.id, name: 'Mia', ecdhPub: lou.keys.ecdh.public, keyChange } as Contact);
  await write(group(noe.id, mia.id), 'to both');
  const [entry] = await waiting();
  // For an envelope that was refused, the next failure after 200 attempts would be the last. This
  // copy waits for a decision of the user instead, so the forced flush must leave it in place.
  await db.put(STORES.OUTBOX, { ...entry!, attempts: 200 });
  await app._flushOutbox(null, { force: true });
  await app.acceptKeyChange(mia.id);
  await eventually(async () => expect(await waiting()).toEqual([]));
  expect((await mia.received()).map(({ text }) => text)).toEqual(['to both']);
});

test('what the disk refuses to keep waits all the same; were the page closed, the next one would send it once more', async () => {
  const accept = refuseWrites(store => store === STORES.OUTBOX);
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const message = await write(app._ensureDmChat(noe.id), 'not lost');
  // Memory says `queued` and the disk still says `sending`. Storing `queued` would promise a row
  // that does not exist; `sending` tells the next page that the message has yet to be sent.
  expect([message.state, (await db.get(STORES.MESSAGES, message.id))!.state]).toEqual(['queued', 'sending']);
  relay.mockRestore();
  accept();
  await eventually(async () => {
    await app._flushOutbox(null, { force: true });
    expect((await noe.received()).map(({ text }) => text)).toContain('not lost');
    expect([message.state, await waiting()]).toEqual(['sent', []]);
  });
});

test('the account’s other devices get one copy of what several people get', async () => {
  const copy = vi.spyOn(app._net(), 'relay');
  const chat = group(noe.id, lou.id);
  await write(chat, 'once');
  // One body object serves both calls of `_emit`. Copies for the account's own devices are
  // remembered by that object, so a new body for each recipient would bring them a second one.
  const body = app._bodyForChat(chat, { kind: 'delete', targetId: randomId('m'), chatId: chat.id });
  for (const id of app._recipients(chat)) await app._emit(id, T.DELETE, body);
  const typing = { kind: 'typing', state: true, chatId: chat.id };
  for (const id of app._recipients(chat)) await app._emit(id, T.TYPING, typing, { queue: false });
  await eventually(() => {
    const own = copy.mock.calls.map(([envelope]) => envelope).filter(({ to }) => to === app.me!.id);
    // One copy of the message and one of the deletion, though each went to two people. Typing
    // notices are not copied to one's own devices at all.
    expect(own.map(({ type }) => type)).toEqual(['message', 'delete']);
  });
});

test('a photo deleted for everyone while its file is read never leaves; deleted here alone, it does', async () => {
  const chat = app._ensureDmChat(noe.id);
  const sendAndDelete = async (forEveryone: boolean) => {
    // Reading the file is the moment at which the photo is already in the conversation but has not
    // left. The deletion is awaited inside it, so it is complete before the sending goes on.
    vi.spyOn(Blob.prototype, 'arrayBuffer').mockImplementationOnce(async () => {
      await app.deleteMessage(chat.id, app.messagesOf(chat.id).at(-1)!.id, forEveryone);
      return new ArrayBuffer(3);
    });
    const { id } = await app.sendAttachment(chat.id, new Blob(['abc'], { type: 'image/png' }));
    return (await noe.received()).filter(({ msgId, targetId }) => msgId === id || targetId === id).map(({ kind }) => kind);
  };
  expect(await sendAndDelete(true)).toEqual(['delete']);
  expect(await sendAndDelete(false)).toEqual(['image']);
});

test('a file sent offline has its place on the server before anybody hears of it', async () => {
  const away = Object.assign(new Error('serveur injoignable'), { offline: true });
  const offline = vi.spyOn(app._net(), 'api').mockRejectedValue(away);
  const { id } = app._ensureDmChat(noe.id);
  // One byte more than may travel inside the message, so the file has to be stored on the server
  // apart and the message only refers to it.
  const sent = await app.sendAttachment(id, new Blob([new Uint8Array(INLINE_ATTACHMENT_MAX + 1)]));
  // The upload that was begun offline must have failed for good before the network comes back;
  // otherwise it might succeed by itself and the flush would have nothing to prove.
  await Promise.all(app._depotsEnCours.values());
  expect(sent.state).toBe('queued');
  offline.mockRestore();
  const requests = vi.spyOn(app._net(), 'api');
  await app._flushOutbox(null, { force: true });
  expect(sent.state).toBe('sent');
  const paths = requests.mock.calls.map(([path]) => path).filter(path => path === '/api/blobs' || path === '/api/relay');
  expect(paths.slice(0, 2)).toEqual(['/api/blobs', '/api/relay']);
});

test('what leaves by a direct link that nobody answers on is given to the server', async () => {
  const chat = app._ensureDmChat(noe.id);
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const { id } = await write(chat, 'hello');
  vi.restoreAllMocks();
  app.peers = { send: () => true, isConnected: () => true } as unknown as App['peers'];
  await app._flushOutbox();
  app.peers = null;
  expect(await waiting()).toEqual([]);
  // An edit must not overtake its message. `letEarlierPass` does not wait for the six seconds of
  // the watch: it gives watched deliveries about the same message to the relay first, and then the
  // edit may go.
  await app.editMessage(chat.id, id, 'hello!'); // goes only after it
  await settled();
  expect((await noe.received()).slice(-2).map(({ kind }) => kind)).toEqual(['text', 'edit']);
});

test('the server hears at once of a request to a classmate who is linked directly', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('delivered');
  app.peers = { send: () => true, isConnected: () => true } as unknown as App['peers'];
  await app._emit(noe.id, T.CONTACT_REQUEST, { kind: 'contact-request' });
  app.peers = null;
  expect(relay.mock.calls.map(([{ type }]) => type)).toEqual(['contact-request']);
});

test.each(['_oublierTravauxDeMessage', '_emit'] as const)(
  'a deletion reaches everyone although the page is closed in the middle (of %s)',
  async step => {
    const chat = group(noe.id, lou.id);
    const { id } = await write(chat, 'by mistake');
    // A step that never ends plays a page closed at exactly that point: nothing after it is done.
    // Whatever the next page needs must therefore be on the disk before either of these two steps.
    const stuck = vi.spyOn(app, step).mockReturnValue(new Promise<never>(() => {}));
    void app.deleteMessage(chat.id, id, true);
    await eventually(() => expect(stuck).toHaveBeenCalled());
    stuck.mockRestore();
    await app._receiveDelete(app.me!.id, { kind: 'delete', targetId: id, chatId: chat.id }); // another page of the browser hears of it
    // With the conversation gone as well, the recipients can no longer be taken from it: the note
    // of the deletion has to name them itself.
    await app.deleteChat(chat.id);
    app._mail = new MailRoom();
    const relay = vi.spyOn(app._net(), 'relay');
    await app._flushOutbox();
    expect(relay.mock.calls.map(([{ to, type }]) => [to, type])).toContainEqual([app.me!.id, 'delete']);
    for (const person of [noe, lou]) {
      expect(await person.received()).toContainEqual(expect.objectContaining({ kind: 'delete', targetId: id }));
    }
  },
);

test('the account’s other devices get a message although the page is closed when only its recipient has it', async () => {
  const relay = vi.spyOn(app._net(), 'relay');
  // The recipient's copy is delivered, while the one for the account's own devices gets no answer.
  // The message counts as sent all the same, so its state cannot tell the next page that a copy is
  // still owed; a row has to.
  relay.mockImplementation(({ to }) => (to === app.me!.id ? new Promise(() => {}) : Promise.resolve('delivered')));
  const { state } = await write(app._ensureDmChat(noe.id), 'from the phone');
  expect(state).toBe('sent');
  app._mail = new MailRoom();
  relay.mockClear().mockResolvedValue('delivered');
  await app._flushOutbox();
  expect(relay.mock.calls.map(([{ to, type }]) => [to, type])).toEqual([[app.me!.id, 'message']]);
  // Counts the whole store, because `waiting` leaves out rows for the account's own devices, which
  // are what this test is about.
  expect(await db.count(STORES.OUTBOX)).toBe(0);
});

test('the recipient’s other devices get a message although the page is closed when a direct link has just reached one', async () => {
  const chat = app._ensureDmChat(noe.id);
  const reached = new Promise<void>(resolve => {
    // The page closes inside `send`, at the very moment when the link takes the envelope.
    // `_watchDelivery` has noted the delivery before that, and this note is all that the next page
    // has to go by.
    const send = () => {
      app._mail = new MailRoom();
      app._stopDeliveryWatch();
      vi.spyOn(db, 'putMany').mockReturnValue(new Promise(() => {})); // what the closed page would still write
      resolve();
      return true;
    };
    app.peers = { send, isConnected: () => true } as unknown as App['peers'];
  });
  void write(chat, 'to the phone and the laptop');
  await reached;
  app.peers = null;
  vi.restoreAllMocks();
  const { id } = app.messagesOf(chat.id).at(-1)!;
  // The phone's receipt moves the message to delivered. That must not clear the note, since the
  // laptop gets its copy from the server alone.
  await app._receiveReceipt(noe.id, { kind: 'receipt', state: 'delivered', ids: [id] }); // from the phone
  await app._flushOutbox();
  expect((await noe.received()).at(-1)).toMatchObject({ msgId: id });
});

test('the recipient’s other devices get what somebody writes who deletes the conversation, or leaves the group, at once', async () => {
  const chat = group(noe.id);
  app.peers = { send: () => true, isConnected: () => true } as unknown as App['peers'];
  const { id } = await write(chat, 'goodbye');
  // The link took the envelope without an acknowledgement, so a copy is still owed to the server.
  // Deleting the conversation may remove the message here, but not that delivery.
  await app.deleteChat(chat.id);
  app.peers = null;
  await eventually(async () => expect((await noe.received()).map(({ msgId }) => msgId)).toContain(id));
});

test('a state never falls back, and the last recipient’s receipt moves a group message on', async () => {
  const chat = group(noe.id, lou.id);
  const message = await write(chat, 'hello');
  const ids = [message.id];
  await app._receiveReceipt(noe.id, { kind: 'receipt', state: 'read', ids });
  await app._receiveReceipt(noe.id, { kind: 'receipt', state: 'delivered', ids });
  // The late `delivered` does not replace Noé's `read`. The message itself stays at `sent`,
  // because Lou has not acknowledged anything.
  expect([message.state, message.receipts]).toEqual(['sent', { [noe.id]: 'read' }]);
  app.messages.delete(chat.id); // not loaded: both start from the stored record
  // Both receipts start at once from the same stored record. Unless they are taken one after the
  // other, the second write would drop the first receipt and there would be two instead of three.
  await Promise.all([
    app._receiveReceipt(lou.id, { kind: 'receipt', state: 'read', ids }),
    app._receiveReceipt('kl-4444-4444', { kind: 'receipt', state: 'read', ids }),
  ]);
  const stored = await db.get(STORES.MESSAGES, message.id);
  expect(stored?.state).toBe('read');
  expect(Object.keys(stored!.receipts!)).toHaveLength(3);
  await app._patchMessage(chat.id, message.id, { state: 'sent' });
  expect((await db.get(STORES.MESSAGES, message.id))?.state).toBe('read');
});

test('what another page of the browser has sent waits here no more', async () => {
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const { id } = await write(group(noe.id, lou.id), 'sent by the other page');
  expect(stateOfMany(app, id, true)).toBe('queued');
  // To this page, rows that vanish from the shared store mean that another page has dealt with
  // them. Its own memory still lists the copies until the flush compares the two.
  await db.clear(STORES.OUTBOX);
  await app._flushOutbox();
  expect(stateOfMany(app, id, true)).toBe('sent');
});

test('a reaction that cannot leave keeps its place before the one that takes it back', async () => {
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const reaction = { kind: 'reaction', targetId: randomId('m'), emoji: '👍', op: 'add' };
  let next = 0;
  // The callback draws its instant after the reaction was given its own. What takes the reaction
  // back would get such a later instant, so the row must carry the earlier one, or the two could
  // leave in the wrong order.
  await tellEveryone(app, app._ensureDmChat(noe.id), T.REACTION, reaction, async () => {
    next = instant(app);
  });
  expect((await waiting())[0]!.createdAt).toBeLessThan(next);
});

test.each([0, 1])(
  'a group message that two pages of the browser send at once keeps no clock: copy %i is sent there',
  async copy => {
    const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
    await write(app._ensureDmChat(noe.id), 'first');
    const message = await write(group(noe.id, lou.id), 'to both');
    // Rows come in order of creation: the direct message is at 0 and the two group copies at 1 and
    // 2, so `copy` picks the first or the second of them.
    const { id } = (await waiting())[1 + copy]!;
    relay.mockImplementation(async () => {
      // The row disappears while this page is still sending the same copy. Finding it gone
      // afterwards must count as sent, and not leave the message waiting.
      await db.del(STORES.OUTBOX, id); // the other page was quicker
      return 'mailbox';
    });
    await app._flushOutbox(null, { force: true });
    expect([message.state, await waiting()]).toEqual(['sent', []]);
  },
);

test('a copy that leaves from the outbox while the others are still being sent leaves no clock behind', async () => {
  let answer = (_status: string) => {};
  let erased = () => {};
  // Lou's copy hangs until `answer` is called, and Noé's is refused at once. So Noé's is already
  // in the outbox while the first sending of the message is not over.
  const relay = vi.spyOn(app._net(), 'relay').mockImplementation(({ to }) =>
    to === lou.id
      ? new Promise(resolve => {
          answer = resolve;
        })
      : Promise.resolve('failed'),
  );
  const sending = write(group(noe.id, lou.id), 'to both');
  await eventually(async () => expect(await waiting()).toHaveLength(1));
  relay.mockResolvedValue('mailbox');
  const [{ id }] = (await waiting()) as [OutboxEntry];
  const { del } = db;
  const slowly = new Promise<void>(resolve => {
    erased = resolve;
  });
  // Holds up the erasing of Noé's row after his copy has left. In that gap the disk still shows it
  // as waiting, though it is with the server.
  const erase = vi.spyOn(db, 'del').mockImplementation((store, key) => (key === id ? slowly : del(store, key)));
  const flushing = app._flushOutbox(null, { force: true });
  await eventually(() => expect(erase).toHaveBeenCalledWith(STORES.OUTBOX, id));
  // The sending ends inside that gap. It must go by what has really left and not by the row, or
  // the message would stay at `queued` with nothing to move it on.
  answer('mailbox');
  expect((await sending).state).toBe('sent');
  erased();
  await flushing;
});

test('what another page has sent to somebody absent does not keep a new message from being tried again', async () => {
  const unknown = Object.assign(new Error('account_unknown'), { status: 404, data: {} });
  vi.spyOn(app, 'lookup').mockRejectedValue(unknown);
  const chat = group(noe.id, 'kl-5555-5555');
  for (const text of ['one', 'two', 'three']) await write(chat, text);
  // The three copies for the absent member vanish from the disk, while this page still remembers
  // them. Those leftovers must not make it believe that there is nothing new to try.
  await db.clear(STORES.OUTBOX);
  clearTimeout(app._mail.flushTimer);
  app._mail.flushTimer = undefined;
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  await write(app._ensureDmChat(noe.id), 'new');
  expect(app._mail.flushTimer).toBeDefined();
});

test.each(['at once', 'after the outbox'])(
  'the account’s other devices, where it would count as sent, get nothing of a message that is refused %s',
  async when => {
    await app._putContact({ id: 'kl-4444-4444', name: 'Gone', ecdhPub: lou.keys.ecdh.public } as Contact);
    vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
    const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
    // The relay would accept a copy for the account's own devices, so if one were offered it would
    // be among the calls and the test would fail.
    const refuse = () => relay.mockImplementation(async ({ to }) => (to === app.me!.id ? 'mailbox' : 'recipient_deleted'));
    if (when === 'at once') refuse();
    const message = await write(app._ensureDmChat('kl-4444-4444'), 'are you still there?');
    // Refused at once, the message leaves no row. Otherwise there are two: the recipient's and the
    // one for the account's own devices, which must wait for the outcome of the first and be
    // dropped with it.
    await eventually(async () => expect(await db.count(STORES.OUTBOX)).toBe(when === 'at once' ? 0 : 2));
    if (when !== 'at once') relay.mockClear();
    refuse();
    await app._flushOutbox(null, { force: true });
    expect([message.state, relay.mock.calls.map(([{ to }]) => to)]).toEqual(['failed', ['kl-4444-4444']]);
  },
);

test('an edit leaves although the disk does not take by which road the message before it went', async () => {
  const chat = app._ensureDmChat(noe.id);
  app.peers = { send: () => true, isConnected: () => true } as unknown as App['peers'];
  const { id } = await write(chat, 'hello');
  app.peers = null;
  // Accepts the record as long as it says `p2p` and refuses it once the relay is to be noted as
  // the road. `relayWatched` passes over that failure, so the delivery still ends and the edit
  // behind it is not held up.
  refuseWrites((store, { via }) => store === STORES.MESSAGES && via !== 'p2p');
  await app.editMessage(chat.id, id, 'hello!');
  await settled();
  const about = (await noe.received()).filter(({ msgId, targetId }) => msgId === id || targetId === id);
  expect(about.map(({ kind }) => kind)).toEqual(['text', 'edit']);
});
