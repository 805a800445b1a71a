/*
 * Checks what becomes of messages that the server has not taken when the page closes, the disk
 * refuses writes or a second page opens. A single App is driven against a correspondent, with the
 * relay made to fail, hang or answer, and the outcome is read in up to three places: the notes and
 * rows on the disk, the state in memory, and what Noé has received. A page is closed by dropping
 * its locks, its mail room and its loaded messages, after which the next flush has to find what
 * was left behind. A second page is a further App on the same disk. The tests share `app`, `noe`
 * and `chat`, so the clean-up after each one is part of what the next relies on.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../../tests/support/correspondent.ts';
import { loseLocks } from '../../../../tests/support/empty-device.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { refuseWrites } from '../../../../tests/support/refuse-writes.ts';
import { db, STORES } from '../../transport/db.ts';
import { App } from '../store.ts';
import type { Chat, Message, OutboxEntry } from '../types.ts';
import { MailRoom } from './mail-room.ts';
import { adoptHeritage, forgetDelivery, noteDelivery } from './waiting.ts';

const app = new App();
let noe: Correspondent;
/**
 * The last test assigns this anew after deleting the conversation. The functions in the
 * `test.each` tables read it only when called, because the tables are built before `beforeAll` has
 * run.
 */
let chat: Chat;
beforeAll(async () => {
  [noe] = await Correspondent.meet(app, 'Noé');
  chat = app._ensureDmChat(noe.id);
});
afterEach(async () => {
  // The mocks go first: a relay that hangs or a disk that still refuses would otherwise get in the
  // way of closing the page and emptying the stores.
  vi.restoreAllMocks();
  // A plain assignment is not undone by restoring the mocks, so the fake links of a test would
  // stay for the next one.
  app.peers = null;
  await closePage();
  for (const store of [STORES.OUTBOX, STORES.MESSAGES]) await db.clear(store);
  for (const { k } of await notes()) await db.kvDel(k);
});

/**
 * As base64, 90,000 bytes make 120,000 characters, well beyond the 50,000 that `isLarge` lets
 * through. A Blob by itself is `{}` to `JSON.stringify`, so it passes as a file.
 */
const photo = () => new Blob([new Uint8Array(90_000)], { type: 'image/png' });
/** A nearly full disk: it takes small records, and a file once, but no photo within a record. */
const isLarge = (_store: string, value: unknown) => JSON.stringify(value).length > 50_000;
/**
 * The range takes in both kinds of row, `livraison:` and `livraison-corps:`, since `:` and `-`
 * sort before `~`. Two notes that share a body therefore count as three rows, and an empty list
 * means that no body was left behind either.
 */
const notes = () => db.getAll(STORES.KV, IDBKeyRange.bound('livraison', 'livraison~'));
const told = async () => (await noe.received()).map(({ kind, msgId, targetId }) => `${kind} ${msgId ?? targetId}`);
/**
 * Looked up at each call, because closing the page clears the loaded messages: an object held from
 * before would no longer show what the next page has.
 */
const last = () => app.messagesOf(chat.id).at(-1)!;
/**
 * Takes just the id from the message and reads its row, so that the state on the disk can be
 * compared with the one in memory where the two may differ.
 */
const stateOnDisk = async ({ id }: Message) => (await db.get(STORES.MESSAGES, id))!.state;

/** The next page begins with what is on the disk. */
async function closePage(): Promise<void> {
  // The locks go first: `adoptHeritage` passes over a message that an open page is still sending,
  // and would leave its notes where they are.
  await loseLocks();
  app._stopDeliveryWatch();
  // With the old mail room go the waiting entries, the copies that the disk refused and the
  // adoption already made, so the next flush reads the notes again. The maps `sharers` and
  // `undeleted` belong to the module and outlive this.
  app._mail = new MailRoom();
  app.messages.clear();
  await app.openChat(chat.id);
}

/** Resolves when the page wants to write once more than so often: it has been closed by then. */
function endAfter(writes: number): Promise<void> {
  // With 2, two writes go through and the third hangs; with 0 the first one hangs already and
  // nothing reaches the disk.
  let left = writes;
  return new Promise(end => {
    for (const name of ['put', 'change', 'putMany', 'del', 'kvDel', 'kvMove'] as const) {
      // Taken before the spy replaces it, or the mock would call itself.
      const write = db[name] as (...values: unknown[]) => Promise<any>;
      vi.spyOn(db, name).mockImplementation((...values: unknown[]) => {
        // Writes to the chats pass without being counted, as the test comes before the decrement.
        // They would otherwise shift the point at which the page ends.
        if (values[0] === STORES.CHATS || left-- > 0) return write(...values);
        end();
        // Never settles, so whoever awaits the write stops there, as code does in a page that is
        // gone. An error would set off the handling of refused writes instead.
        return new Promise(() => {});
      });
    }
  });
}

/** Another page of the browser. */
async function openPage(): Promise<App> {
  // Has its own mail room and connection, so a relay mocked on `app` does not affect it. The disk
  // is shared, and so are the module's own maps.
  const other = Object.assign(new App(), { me: app.me, token: app.token });
  Object.assign(other._net(), { token: app.token, id: app.me!.id });
  await other._loadContacts();
  await other._loadChats();
  return other;
}

test('after a restart a photo that waits leaves, and holds up nobody, where the disk takes no second copy of it', async () => {
  // Without an answer the photo stays on its way, which keeps its notes on the disk.
  vi.spyOn(app._net(), 'relay').mockReturnValue(new Promise(() => {}));
  app.sendAttachment(chat.id, photo()).catch(() => {});
  await eventually(async () => expect(await notes()).toHaveLength(2)); // for Noé, and for the account's other devices
  const { id } = last();
  await closePage();
  vi.restoreAllMocks();

  // Set after the closing, so that the notes exist but cannot become outbox records. `keep` then
  // holds the photo in memory as heritage, and the text must get past it.
  refuseWrites(isLarge, 'QuotaExceededError');
  const text = await app.sendText(chat.id, 'hello');
  expect(await told()).toContain(`text ${text!.id}`);
  await app._flushOutbox();
  expect(await told()).toContain(`image ${id}`);
  expect([await notes(), app.outboxCount]).toEqual([[], 0]);
});

test('a photo whose sending the end of the page has cut off leaves once for everybody', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockReturnValue(new Promise(() => {}));
  // Dated a second before this page began, as a message of a former page would be, since closing
  // the page here does not change `performance.timeOrigin`.
  app.sendAttachment(chat.id, photo(), { ts: performance.timeOrigin - 1000 }).catch(() => {});
  await eventually(() => expect(relay).toHaveBeenCalled());
  await new Promise(resolve => setTimeout(resolve, 200)); // no answer: it is noted
  await closePage();
  // The reset also forgets the calls made before the closing, so what is counted below left from
  // the next page alone.
  relay.mockReset().mockResolvedValue('delivered');
  await app._flushOutbox();
  const left = relay.mock.calls.map(([{ to }]) => (to === noe.id ? 'Noé' : 'own'));
  expect(left.toSorted()).toEqual(['Noé', 'own']);
  expect(last().state).toBe('sent');
});

test('what waits in memory alone never counts as waiting on the disk, and leaves at the next occasion', async () => {
  refuseWrites(isLarge);
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  await app.sendAttachment(chat.id, photo());
  const message = last();
  await app.react(chat.id, message.id, '👍'); // writes the message once more
  // Memory may say `queued`, but the disk must not: the outbox there has no such entry, and a next
  // page that trusted the state would wait for nothing.
  expect([message.state, await stateOnDisk(message), app.outboxCount > 0]).toEqual(['queued', 'sending', true]);

  relay.mockRestore();
  await app._flushOutbox(null, { force: true });
  expect(await told()).toContain(`image ${message.id}`);
  expect([message.state, await stateOnDisk(message), app.outboxCount]).toEqual(['sent', 'sent', 0]);
});

test('once the disk takes what waits, the message says so there too', async () => {
  const accept = refuseWrites(isLarge);
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  await app.sendAttachment(chat.id, photo());
  accept();
  // The refused write is repeated until it succeeds, and `keepAtLast` then writes the state. The
  // relay still fails, so the state cannot move on to `sent` meanwhile.
  await eventually(async () => expect(await stateOnDisk(last())).toBe('queued'));
});

test('a reaction that the outbox could not take is told by the next page', async () => {
  await app.sendText(chat.id, 'hello');
  const { id } = last();
  // The key-value store still accepts, and `keep` forgets a note only after the outbox has taken
  // the entry. That note is what the next page finds.
  const accept = refuseWrites(store => store === STORES.OUTBOX);
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  await app.react(chat.id, id, '👍');
  // Leaves time for the failed send and the refused write to happen before the page goes.
  await new Promise(resolve => setTimeout(resolve, 50));
  await closePage();
  relay.mockRestore();
  accept();
  await app._flushOutbox();
  expect(await told()).toContain(`reaction ${id}`);
});

test('a deletion that could not be noted for everyone, or not be made here, happens nowhere, now or later', async () => {
  await app.sendText(chat.id, 'by mistake');
  const { id } = last();
  // In the first round the deletion cannot be noted for the others; in the second it cannot be
  // made on the message here.
  for (const refused of [STORES.KV, STORES.MESSAGES]) {
    const accept = refuseWrites(store => store === refused);
    // Rows cannot be removed either, so a note already made cannot be withdrawn at once:
    // `forgetDelivery` remembers it and goes on trying until the disk gives way below.
    const erase = vi.spyOn(IDBObjectStore.prototype, 'delete').mockImplementation(() => {
      throw new DOMException('refused', 'UnknownError');
    });
    await expect(app.deleteMessage(chat.id, id, true)).rejects.toThrow('refused');
    // Read while removal still fails: this is what a page closed at that moment would leave.
    const left = await notes();
    erase.mockRestore();
    accept();
    await eventually(async () => expect(await notes()).toEqual([]));
    await db.putMany(STORES.KV, left); // as when the page was closed before the disk gave them up
    await closePage();
    await app._flushOutbox();
    expect([last().text, (await told()).includes(`delete ${id}`)]).toEqual(['by mistake', false]);
  }
});

test('a deletion reaches everybody though a second page opens before it is made here, and the first one is closed', async () => {
  await app.sendText(chat.id, 'by mistake');
  const { id } = last();
  const zoe = await Correspondent.of(app, 'Zoé');
  vi.spyOn(app, '_recipients').mockReturnValue([zoe.id, noe.id]);
  const relay = vi.spyOn(app._net(), 'relay').mockReturnValue(new Promise(() => {})); // Noé’s turn does not come
  const patch = app._patchMessage;
  // Holds the deletion up just before it is made here, so that the second page adopts the notes at
  // that very point; after that the real patch runs.
  vi.spyOn(app, '_patchMessage').mockImplementationOnce(async (...change) => {
    await adoptHeritage(await openPage());
    return patch.apply(app, change);
  });
  // Not awaited, because the relay never answers.
  void app.deleteMessage(chat.id, id, true);
  await eventually(() => expect(last().deleted).toBe(true));
  await eventually(() => expect(relay).toHaveBeenCalled());
  // No answer: her envelope is noted, and not after the page is closed
  await eventually(async () => expect((await notes()).some(({ v }) => v.envelope?.to === zoe.id)).toBe(true));
  await closePage();
  relay.mockRestore();
  await app._flushOutbox();
  expect(await told()).toContain(`delete ${id}`);
});

test.each([
  ['a reaction', 'reaction', () => app.react(chat.id, last().id, '👍'), ({ reactions }: Message) => !!reactions!['👍']],
  ['an edit', 'edit', () => app.editMessage(chat.id, last().id, 'better'), ({ text }: Message) => text === 'better'],
  ['a deletion', 'delete', () => app.deleteMessage(chat.id, last().id, true), ({ deleted }: Message) => !!deleted],
  ['the end of a live position', 'edit', () => app.stopLivePosition(chat.id, last().id), ({ live }: Message) => !live!.actif],
])('%s is made here and told once anything of it is written, wherever the page is closed', async (what, kind, act, isMade) => {
  // Closes the page one write later in each round, until the action finishes before its writes run
  // out. This tries each point between two counted writes without the test having to know how many
  // there are.
  for (let writes = 0, isOver = false; !isOver; writes += 1) {
    if (what.includes('position')) await app.startLivePosition(chat.id, { lat: 48, lon: 2 });
    else await app.sendText(chat.id, 'hello');
    // The message must be sent and its notes gone first, or leftover writes of the sending would
    // be counted as those of the action.
    await eventually(async () => expect([await stateOnDisk(last()), await notes()]).toEqual(['sent', []]));
    const { id } = last();
    isOver = await Promise.race([endAfter(writes).then(() => false), act().then(() => true)]);
    vi.restoreAllMocks();
    await closePage();
    await app._flushOutbox();
    // The number of writes stands on both sides so that a failure names its round. With 0 nothing
    // may have happened at all; from 1 on the change must be both made here and told.
    expect([writes, isMade(last()), (await told()).includes(`${kind} ${id}`)]).toEqual([writes, writes > 0, writes > 0]);
  }
});

/** An anonymous poll of Noé’s. */
async function receivePoll(msgId: string): Promise<void> {
  const sondage = { question: 'Who?', options: ['A', 'B'], multiple: false, anonyme: true };
  const poll = { kind: 'sondage', msgId, text: 'Who?', sondage };
  await app._receiveMessage(noe.id, poll as never, await noe.seal('message', poll));
}

/** Chooses in an anonymous poll, and closes the page before that has left. */
async function chooseAndClose(msgId: string): Promise<void> {
  await receivePoll(msgId);
  // The choice is made but never gets out of `_emit`, so the page closes with nothing sent.
  const emit = vi.spyOn(app, '_emit').mockReturnValue(new Promise(() => {}));
  void app.voterSondage(chat.id, msgId, ['o2']);
  await eventually(() => expect(emit).toHaveBeenCalled());
  emit.mockRestore();
  await closePage();
}

/** Chooses in an anonymous poll while the server is out of reach. */
async function chooseOffline(msgId: string): Promise<void> {
  await receivePoll(msgId);
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  expect(await app.voterSondage(chat.id, msgId, ['o2'])).toMatchObject({ state: 'queued' });
  // A ballot waits under the id of its poll, which keeps it apart from other entries in the
  // outbox.
  const ballots = async () => (await db.getAll(STORES.OUTBOX)).filter(({ refId }) => refId === msgId);
  await eventually(async () => expect(await ballots()).toHaveLength(2)); // one for Noé, one for the account's other devices
  relay.mockRestore();
}

test('a choice in an anonymous poll counts although the page is closed as soon as it shows it', async () => {
  await chooseAndClose('m_poll');
  // Spied on without a substitute: the envelopes really leave, and the calls are recorded.
  const relay = vi.spyOn(app._net(), 'relay');
  await app._flushOutbox();
  const ballots = relay.mock.calls.filter(([{ type }]) => type === 'message'); // the poll's receipt may leave only now
  expect(ballots.map(([{ to }]) => to)).toEqual([noe.id, app.me!.id]);
  expect(await noe.received()).toContainEqual(
    expect.objectContaining({ kind: 'vote-prive', sondageId: 'm_poll', choix: ['o2'] }),
  );
});

test.each([
  ['one left behind by a closed page', 'a later', chooseAndClose, 60_000, ['o1'], []],
  ['one that waited for the connection', 'a later', chooseOffline, 60_000, ['o1'], []],
  ['one left behind by a closed page', 'an earlier', chooseAndClose, -60_000, ['o2'], [['o2']]],
  ['one that waited for the connection', 'an earlier', chooseOffline, -60_000, ['o2'], [['o2']]],
])('of two choices in an anonymous poll the last one counts: %s, and %s one from another device', async (...row) => {
  // `difference` is the lead in milliseconds of the other device's choice of `o1`. At 60,000 it is
  // the later one: `o1` is shown and the waiting `o2` never leaves. At -60,000 `o2` stays and goes
  // to Noé once.
  const [how, when, choose, difference, shown, sent] = row;
  const sondageId = `m_${how}_${when}`;
  await choose(sondageId);
  const ballot = { kind: 'vote-prive', sondageId, choix: ['o1'], sentAt: Date.now() + difference };
  // Coming from the account's own id, the ballot counts as a choice made on another of its devices
  // and not as Noé's vote.
  await app._recevoirBulletinPrive(chat, app.me!.id, ballot as never);
  await app._flushOutbox(null, { force: true });
  const ballots = (await noe.received()).filter(body => body.sondageId === sondageId).map(({ choix }) => choix);
  expect([app.chats.get(chat.id)!.votesPrives![sondageId], ballots, app.outboxCount, await notes()]).toEqual([
    shown,
    sent,
    0,
    [],
  ]);
});

test('a choice that is on its way holds beside an earlier one that another device tells of meanwhile', async () => {
  await receivePoll('m_under_way');
  // A placeholder until the promise below hands over its `resolve`; the server's answer is then
  // held back until the other ballot has come in.
  let answer = (_status: 'mailbox') => {};
  const answered = new Promise<'mailbox'>(resolve => {
    answer = resolve;
  });
  const relay = vi.spyOn(app._net(), 'relay').mockReturnValue(answered);
  const vote = app.voterSondage(chat.id, 'm_under_way', ['o2']);
  await eventually(() => expect(relay).toHaveBeenCalled());
  const ballot = { kind: 'vote-prive', sondageId: 'm_under_way', choix: ['o1'], sentAt: Date.now() - 60_000 };
  await app._recevoirBulletinPrive(chat, app.me!.id, ballot as never);
  answer('mailbox');
  await vote;
  expect(app.chats.get(chat.id)!.votesPrives!.m_under_way).toEqual(['o2']);
});

test('what the disk does not note goes to the account’s other devices first, and by no direct link that may be dead', async () => {
  refuseWrites(isLarge);
  const relay = vi.spyOn(app._net(), 'relay');
  app.peers = { send: () => true, isConnected: () => true, bulkConnected: () => false } as unknown as App['peers'];
  await app.sendAttachment(chat.id, photo());
  // The account's own copy goes first here: were the page to end after one envelope, another of
  // its devices would still have the photo. The fake link claims to be connected, yet both copies
  // take the relay.
  expect(relay.mock.calls.map(([{ to }]) => to)).toEqual([app.me!.id, noe.id]);
  expect(last()).toMatchObject({ state: 'sent', via: 'mailbox' });
});

test('a second page leaves a photo to the one that is sending it, until that is gone', async () => {
  vi.spyOn(app._net(), 'relay').mockReturnValue(new Promise(() => {}));
  app.sendAttachment(chat.id, photo()).catch(() => {});
  await eventually(async () => expect(await notes()).toHaveLength(2));
  const sent = `image ${last().id}`;
  const other = await openPage();
  // The first page still holds its lock on the message, so `adoptHeritage` skips both notes even
  // in a forced run.
  await other._flushOutbox(null, { force: true });
  expect(await told()).not.toContain(sent);
  await loseLocks();
  await other._takeOver();
  expect((await told()).filter(one => one === sent)).toHaveLength(1);
});

test.each(['has room', 'takes no second copy'])(
  'what is deleted in one page no longer leaves from another that has found it waiting, on a disk that %s',
  async disk => {
    vi.spyOn(app._net(), 'relay').mockReturnValue(new Promise(() => {}));
    app.sendAttachment(chat.id, photo()).catch(() => {});
    await eventually(async () => expect(await notes()).toHaveLength(2));
    const { id } = last();

    await loseLocks(); // a third page, which was sending it, is gone
    const other = await openPage();
    const erase = async () => {
      await app._patchMessage(chat.id, id, { deleted: true });
      await app._forgetSending({ msgId: id });
    };
    if (disk === 'has room') {
      // Right after the other page has read what there is
      const { getAll } = db;
      // Once only, because `erase` itself reads the notes through `getAll` and would otherwise
      // call itself without end.
      vi.spyOn(db, 'getAll').mockImplementationOnce(async (...query) => {
        const found = await getAll(...query);
        await erase();
        return found as never;
      });
      await adoptHeritage(other);
    } else {
      refuseWrites(isLarge, 'QuotaExceededError');
      await adoptHeritage(other);
      // The other page holds the photo in memory as heritage by now. Erasing removes the note on
      // the disk, and `readWaiting` drops such a copy when its note is gone.
      await erase();
    }
    await other._flushOutbox(null, { force: true });
    expect(await told()).not.toContain(`image ${id}`);
    expect(other.outboxCount).toBe(0);
  },
);

test('a photo leaves once although a full disk cannot note that it has', async () => {
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  await app.sendAttachment(chat.id, photo());
  relay.mockReset().mockResolvedValue('mailbox');
  const accept = refuseWrites(() => true, 'QuotaExceededError');
  // Three forced runs give an entry that the disk could not update three chances to leave again;
  // the relay must still see one call for each recipient.
  for (let run = 0; run < 3; run++) await app._flushOutbox(null, { force: true });
  const left = () => relay.mock.calls.map(([{ to }]) => (to === noe.id ? 'Noé' : 'own')).toSorted();
  expect(left()).toEqual(['Noé', 'own']);
  accept();
  await app._flushOutbox(null, { force: true });
  expect([left(), await stateOnDisk(last()), app.outboxCount]).toEqual([['Noé', 'own'], 'sent', 0]);
});

test('of an edit that was on its way when the page was closed, a deletion on another device leaves no words on the disk', async () => {
  const { id } = (await app.sendText(chat.id, 'hello'))!;
  vi.spyOn(app, '_emit').mockReturnValue(new Promise(() => {}));
  void app.editMessage(chat.id, id, 'by mistake');
  await eventually(async () => expect(JSON.stringify(await notes())).toContain('by mistake'));
  await closePage();
  vi.restoreAllMocks();
  const anew = './waiting.ts?anew'; // as the next page has it, with nothing in its memory
  // The query makes this a second instance of the module, with an empty `sharers`.
  // `forgetDelivery` removes a shared body only if that map knows its row, so `_forgetSending` has
  // to adopt the notes first, or the words would stay.
  const { _forgetSending }: typeof import('./waiting.ts') = await import(/* @vite-ignore */ anew);
  vi.spyOn(app, '_forgetSending').mockImplementation(what => _forgetSending(app, what));
  await app._receiveDelete(app.me!.id, { kind: 'delete', targetId: id, chatId: chat.id });
  expect(await notes()).toEqual([]);
});

test('two pages that give up the last copies of a group message at the same moment leave no clock', async () => {
  const gone = [await Correspondent.of(app, 'Mia'), await Correspondent.of(app, 'Zoé')];
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const { id: groupId } = app._ensureGroupChat({ groupId: 'g_gone', members: [app.me!.id, ...gone.map(({ id }) => id)] });
  const { id } = (await app.sendText(groupId, 'anybody there?'))!;
  const other = await openPage();
  await adoptHeritage(other);
  let refuse = () => {};
  const refused = new Promise<void>(resolve => {
    refuse = resolve;
  });
  let asked = 0;
  // The first page learns that Mia is gone and the second that Zoé is; anything else fails and
  // goes on waiting.
  for (const [at, page] of [app, other].entries()) {
    vi.spyOn(page._net(), 'isOnline', 'get').mockReturnValue(true);
    vi.spyOn(page._net(), 'relay').mockImplementation(async ({ to }) => {
      if (to !== gone[at]!.id) return 'failed';
      // Both answers are withheld until each page has asked, so the two give up their copies
      // together and neither can see the other's result beforehand.
      if (++asked === 2) refuse();
      await refused;
      return 'recipient_deleted';
    });
  }
  const flushBoth = () => Promise.all([app, other].map(page => page._flushOutbox(null, { force: true })));
  await flushBoth();
  // The first page's relay now accepts what is left, such as the copy for the account's other
  // devices. That copy does not count as delivery to anybody, so the message ends as `failed`.
  relay.mockResolvedValue('mailbox');
  await flushBoth();
  expect((await db.get(STORES.MESSAGES, id))!.state).toBe('failed');
});

test('of words whose last deliveries two pages have ended between them, the next page leaves nothing on the disk', async () => {
  const corps = { kind: 'edit', text: 'hello' };
  const entry = { corps, peerId: noe.id, chatId: null, msgId: null, refId: 'm_words', createdAt: 1, attempts: 0, type: 'edit' };
  // Both entries carry the same `corps` object, so `notesOf` writes three rows: the body under
  // `livraison-corps:env_one` and two notes that point to it.
  await noteDelivery({ ...entry, id: 'env_one' } as OutboxEntry, { ...entry, id: 'env_two' } as OutboxEntry);
  await forgetDelivery('env_one');
  // Removed directly on the disk, so the count in memory still expects `env_two` and leaves the
  // body alone. The adoption below finds no note that needs it and deletes it.
  await db.kvDel('livraison:env_two'); // by another page, which counts for itself
  await adoptHeritage(await openPage());
  expect(await notes()).toEqual([]);
});

test('a message that a former version gave up without a word keeps no clock', async () => {
  await app.sendText(chat.id, 'anybody there?');
  // Nothing in the outbox belongs to this state. In a conversation of two without a record that
  // the message has left, `endForgotten` settles on `failed`.
  await db.put(STORES.MESSAGES, { ...last(), ts: performance.timeOrigin - 1000, state: 'queued' });
  await closePage();
  await app._flushOutbox();
  expect(last().state).toBe('failed');
});

test('with a conversation go the later wordings of what was never sent, and of nothing else', async () => {
  const { id } = (await app.sendText(chat.id, 'sent'))!;
  const relay = vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  const unsent = (await app.sendText(chat.id, 'never sent'))!;
  for (const msgId of [id, unsent.id]) await app.editMessage(chat.id, msgId, 'reworded');
  await app._mail.lastChanges.get(`edit ${chat.id}`); // one that is just leaving is not held back
  await app.deleteChat(chat.id);
  chat = app._ensureDmChat(noe.id);
  relay.mockRestore();
  await app._flushOutbox(null, { force: true });
  const about = (await told()).filter(one => one.endsWith(id) || one.endsWith(unsent.id));
  // The edit of the sent message still leaves, while that of the unsent one goes with it: both
  // stand in the same lane, and `_forgetSending` clears the lanes of messages that never left.
  expect(about).toEqual([`text ${id}`, `edit ${id}`]);
});
