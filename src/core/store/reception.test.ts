/*
 * Feeds sealed envelopes from two correspondents, `noe` and `lou`, into one `App` and checks what
 * it stores, drops or leaves unchanged. The app and its database are shared by all the tests, so
 * messages pile up and the order of the tests matters: the first expects an empty conversation
 * with Noé, later ones look at its last entry. Before each test the list of drops is emptied and
 * Noé's contact is put back; tests that leave Lou known delete that contact where a later one
 * needs a stranger.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../tests/support/correspondent.ts';
import { generateIdentity } from '../transport/crypto.ts';
import { db, STORES } from '../transport/db.ts';
import { randomId, T } from '../transport/protocol.ts';
import { Courrier } from './courrier.ts';
import { RELEVE_COMPLETE } from './mailbox.ts';
import { App } from './store.ts';
import type { Contact } from './types.ts';

const app = new App();
let noe: Correspondent;
let lou: Correspondent;
beforeAll(async () => {
  [noe, lou] = await Correspondent.meet(app, 'Noé', 'Lou');
});
// Some tests remove Noé or change the dates on the contact, so each starts again with him added
// and with his real keys.
beforeEach(async () => {
  app.envelopeDrops = [];
  const { sign, ecdh } = noe.keys;
  await app._putContact({ id: noe.id, name: 'Noé', added: true, signPub: sign.public, ecdhPub: ecdh.public } as Contact);
});
afterEach(() => vi.restoreAllMocks());

const text = (text: string, fields: object = {}) => ({ kind: 'text', text, msgId: randomId('m'), ...fields });
const conversation = (person: Correspondent) => app.messagesOf(app._ensureDmChat(person.id).id).map(({ text }) => text);
const drops = () => app.envelopeDrops.map(({ reason }) => reason);

test('nobody speaks in another name, be it over a direct link or with a key of his own', async () => {
  const stranger = await generateIdentity();
  const request = { kind: 'contact-request', name: 'Noé', signPub: stranger.sign.public, ecdhPub: stranger.ecdh.public };
  // The envelope names Noé, but is sealed with a stranger's keys and handed in as coming over
  // Lou's link.
  await app._onEnvelope(await noe.seal(T.CONTACT_REQUEST, request, stranger), lou.id);
  await app._onEnvelope(await lou.seal(T.MESSAGE, text('a stranger')));
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('forged'), stranger));
  await app._onEnvelope({ ...(await noe.seal(T.MESSAGE, text('bent'))), v: 2 } as never);
  // One reason for each of the four envelopes, in order: the wrong link, an unknown sender, the
  // wrong keys and an altered `v`.
  expect(drops()).toEqual(['expediteur_inconnu', 'expediteur_inconnu', 'dechiffrement_impossible', 'enveloppe_invalide']);
  // The refused request must not even mark the contact as having a new key.
  expect(app.contacts.get(noe.id)?.keyChange).toBeFalsy();
  expect(conversation(noe)).toEqual([]);
});

test('whoever relays an envelope changes neither its meaning nor its author', async () => {
  const said = text('mine');
  const envelope = await noe.seal(T.MESSAGE, said);
  // Only the outer type is altered. If it were believed, a relay could turn a message into the
  // removal of a contact.
  await app._onEnvelope({ ...envelope, type: T.CONTACT_REMOVE });
  expect(app.contacts.has(noe.id)).toBe(true);
  // A new id alone changes neither meaning nor author, so this envelope is accepted and delivers
  // 'mine'. That is why three invalid envelopes are counted at the end although four were altered.
  await app._onEnvelope({ ...envelope, id: 'env_again' });
  const edit = await noe.seal(T.EDIT, { kind: 'edit', targetId: said.msgId, text: 'edited' });
  await app._onEnvelope({ ...edit, type: T.DELETE });
  expect(conversation(noe)).toEqual(['mine']);

  const relay = vi.spyOn(app._net(), 'relay');
  await app._emit(noe.id, T.MESSAGE, text('I owe you 100'));
  const own = relay.mock.calls.map(([envelope]) => envelope).find(({ to }) => to === noe.id)!;
  // The user's own message comes back as if Noé had written it. An ECDH secret is the same from
  // both ends, so being able to open an envelope would not prove who wrote it.
  await app._onEnvelope({ ...own, id: 'env_back', from: noe.id, to: app.me!.id });
  expect(conversation(noe)).toEqual(['mine']);
  expect(drops()).toEqual(Array(3).fill('enveloppe_invalide'));
});

test('the user’s own id in another spelling is still his, and a contact’s the contact’s', async () => {
  const stranger = await generateIdentity();
  const request = { kind: 'contact-request', signPub: stranger.sign.public, ecdhPub: stranger.ecdh.public };
  for (const id of [app.me!.id, noe.id]) {
    for (const from of [id.toUpperCase(), id.replaceAll('-', '')]) {
      // The new object inherits Lou's methods while its own `id` and `keys` hide Lou's. Two ids in
      // two spellings each give four forged requests.
      const forger = Object.assign(Object.create(lou), { id: from, keys: stranger });
      await app._onEnvelope(await forger.seal(T.CONTACT_REQUEST, request));
    }
  }
  expect(app.findContact(app.me!.id)).toBeNull();
  expect(app.contacts.get(noe.id)).toMatchObject({ ecdhPub: noe.keys.ecdh.public });
});

test('an old removal does not part two people who have found each other since; a request withdrawn before it was accepted does', async () => {
  const daysAgo = (days: number) => Date.now() - days * 86_400_000;
  // The request was made two days ago and accepted just now; the two endings below are dated
  // around these times.
  Object.assign(app.contacts.get(noe.id)!, { requestedAt: daysAgo(2), addedAt: daysAgo(0) });
  const end = async (kind: 'contact-remove' | 'contact-reject', sentAt: number) =>
    app._onEnvelope(await noe.seal(kind, { kind, sentAt }));
  // Three days old, so sent before the request: it belongs to an earlier contact and is ignored.
  await end('contact-remove', daysAgo(3));
  expect(app.contacts.has(noe.id)).toBe(true);
  // One day old, so sent after the request but before it was accepted: this one does end the
  // contact.
  await end('contact-reject', daysAgo(1));
  expect(app.contacts.has(noe.id)).toBe(false);
});

test('someone removed while offline does not come back with what he wrote meanwhile', async () => {
  const { id, keys } = noe;
  // The removal cannot be delivered and stays waiting, while the server goes on listing Noé as a
  // contact.
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  vi.spyOn(app._net(), 'api').mockImplementation(async path => {
    if (path !== '/api/keys') throw new Error('serveur injoignable');
    return { contacts: [{ id, signPub: keys.sign.public, ecdhPub: keys.ecdh.public }] };
  });
  await app.removeContact(id);
  app._courrier.carnet.debut = 0; // asks the server at once
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('still there?')));
  expect([app.contacts.has(id), drops()]).toEqual([false, ['expediteur_inconnu']]);
  // With the waiting removal gone from disk and memory, the server's list counts again, and the
  // next message brings Noé back as an added contact.
  await db.clear(STORES.OUTBOX);
  app._courrier.attentes.clear();
  app._courrier.carnet.debut = 0;
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('added on the phone')));
  expect(app.contacts.get(id)).toMatchObject({ added: true });
});

test('a group member who is no contact is heard, unless the directory knows another key', async () => {
  const chat = app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, noe.id, lou.id] });
  const impostor = await generateIdentity();
  const said = text('hello', { groupId: chat.groupId });
  // Signed with other keys than Lou's, so being named as a member of the group is not enough to be
  // heard.
  await app._onEnvelope(await lou.seal(T.MESSAGE, text('not me', { groupId: chat.groupId }), impostor));
  expect(drops()).toEqual(['expediteur_inconnu']);
  // Forgets what is held about Lou, so that the next message comes from someone who is no contact.
  await app._deleteContact(lou.id);
  await app._onEnvelope(await lou.seal(T.MESSAGE, said));
  expect(app.messagesOf(chat.id).map(({ text, senderId }) => [text, senderId])).toEqual([['hello', lou.id]]);
  // Being heard in a group does not make someone an added contact.
  expect(app.contacts.get(lou.id)?.added).toBeFalsy();
  await app._deleteContact(lou.id);
});

test('a new member may write, even come back, before the update that names him is here', async () => {
  const { groupId, id } = app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, noe.id], admins: [noe.id] });
  const update = async (members: string[]) =>
    app._onEnvelope(await noe.seal(T.GROUP_UPDATE, { kind: 'group-update', action: 'update', groupId, members }));
  // In the first round Lou has never been a member; in the second Lou has been one and was
  // removed.
  for (const said of ['hello', 'back again']) {
    app._courrier.carnet.debut = 0;
    // Lou is not named in the group yet, so the message has to be kept until the update that
    // follows.
    await app._onEnvelope(await lou.seal(T.MESSAGE, text(said, { groupId })));
    await update([app.me!.id, noe.id, lou.id]);
    // The kept message may be taken in after the call that handled the update has returned, hence
    // the wait.
    await vi.waitFor(() => expect(app.messagesOf(id).map(({ text }) => text)).toContain(said));
    await update([app.me!.id, noe.id]);
  }
  await app._deleteContact(lou.id);
});

test('what is said about a message waits for it, and one person is heard in order', async () => {
  const applied: string[] = [];
  // The stub looks for the target in the database at the moment when the deletion is applied;
  // 'lost' would mean that it ran ahead of its message.
  vi.spyOn(app, '_receiveDelete').mockImplementation(async (_from, { targetId }) => {
    applied.push((await db.get(STORES.MESSAGES, targetId)) ? 'deleted' : 'lost');
  });
  const [first, second] = [text('by mistake'), text('overtaken')];
  const envelopes = [
    await noe.seal(T.MESSAGE, first),
    await noe.seal(T.DELETE, { kind: 'delete', targetId: first.msgId }),
    await noe.seal(T.DELETE, { kind: 'delete', targetId: second.msgId }),
    await noe.seal(T.MESSAGE, second),
  ];
  // All envelopes go in twice and at the same time, and the second deletion stands before its
  // message. Two entries instead of four show that the repeats had no effect.
  await Promise.all([...envelopes, ...envelopes].map(envelope => app._onEnvelope(envelope)));
  expect(applied).toEqual(['deleted', 'deleted']);
});

test('what waits for its message is still there on the next page', async () => {
  const late = text('by mistake');
  await app._onEnvelope(await noe.seal(T.DELETE, { kind: 'delete', targetId: late.msgId }));
  // A new `Courrier` holds nothing of what the former one kept in memory, as after a reload, so
  // the waiting deletion has to come from storage.
  app._courrier = new Courrier();
  await app._onEnvelope(await noe.seal(T.MESSAGE, late));
  expect((await db.get(STORES.MESSAGES, late.msgId))?.deleted).toBe(true);
});

test('the position passes only what is handled, and comes back to what could not be stored', async () => {
  const position = app.mailboxSeq;
  let release = () => {};
  const held = new Promise<void>(resolve => {
    release = resolve;
  });
  // Keeps the first envelope in its handler until `release` is called, so the second one is
  // finished before it.
  app.onCallSignal = vi.fn(() => held);
  const slow = app._onEnvelope(await noe.seal(T.CALL, { kind: 'call', from: 'someone else' }), null, position + 1);
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('quick')), null, position + 2);
  // Number `position + 2` is done but `position + 1` is not. Moving on now would lose the first if
  // the page closed; after the release both are passed at once.
  expect(app.mailboxSeq).toBe(position);
  release();
  await slow;
  // The body claimed to be from 'someone else'; the handler is given the sender of the envelope
  // instead.
  expect(app.onCallSignal).toHaveBeenCalledWith(expect.objectContaining({ from: noe.id }));
  expect([app.mailboxSeq, await db.kvGet('mailboxSeq')]).toEqual([position + 2, position + 2]);

  const put = db.put;
  // Writes to the message store fail as on a full disk, while the other stores still work through
  // the real `put`.
  const full = vi.spyOn(db, 'put').mockImplementation((store, value) => {
    const full = store === STORES.MESSAGES;
    return full ? Promise.reject(new DOMException('full', 'QuotaExceededError')) : put(store, value as never);
  });
  await noe.relay(T.MESSAGE, text('while the disk was full'));
  await app.pullMailbox();
  // What could not be stored is not shown either, and the position stays in front of it, so the
  // next pull fetches it again.
  expect([conversation(noe).at(-1), app.mailboxSeq]).toEqual(['quick', position + 2]);
  full.mockRestore();
  await app.pullMailbox();
  expect(conversation(noe).at(-1)).toBe('while the disk was full');
  expect(app.mailboxSeq).toBeGreaterThan(position + 2);
  // A received setting for disappearing messages may reach back to here.
  expect(Date.now() - (await db.kvGet<number>(RELEVE_COMPLETE))!).toBeLessThan(1000);
});

test('a contact who sends whatever it likes changes nothing of what the user and others have written', async () => {
  // Lou has to be a known contact here, or the envelopes would be dropped at the sender check
  // without reaching the handlers.
  await app._putContact({ id: lou.id, name: 'Lou', added: true, ecdhPub: lou.keys.ecdh.public } as Contact);
  const chat = app._ensureDmChat(noe.id);
  const own = (await app.sendText(chat.id, 'mine'))!;
  const theirs = text('yours');
  await app._onEnvelope(await noe.seal(T.MESSAGE, theirs));
  // Cloned, because the app may change its chat and contact objects in place and would then change
  // the earlier snapshot too. Receipts are blanked and so left out of the comparison.
  const held = async () => {
    const messages = await db.range(STORES.MESSAGES, 'chat', chat.id);
    return structuredClone([
      messages.map(message => ({ ...message, receipts: null })),
      app.chats.get(chat.id),
      app.contacts.get(noe.id),
    ]);
  };
  const before = await held();

  // A linear congruential generator with a fixed start makes the same choices on each run, so a
  // failing round can be repeated. `>>> 0` keeps the state between 0 and 2 ** 32 - 1, which keeps
  // the index below `list.length`.
  let state = 7;
  const pick = <V>(list: readonly V[]): V => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return list[Math.floor((state / 2 ** 32) * list.length)]!;
  };
  const ids = [own.id, theirs.msgId, chat.id, noe.id, lou.id, app.me!.id, '__proto__', '../x'];
  // The eight ids are listed twice, so 16 of the 28 values are ids, and bodies often point at
  // something that exists.
  const values = [...ids, ...ids, null, true, -1, 1e300, '', 'read', 'add', 'vote-prive', 'image', [null], ids, { id: {} }];
  const fields =
    `msgId targetId chatId groupId kind text sentAt from state ids emoji op replyTo threadId mentions attachment contact
    position live duree depuis name avatar signPub ecdhPub action members admins who chatName`.split(/\s+/);
  for (let round = 0; round < 500; round++) {
    const body = Object.fromEntries(fields.filter(() => pick([true, false])).map(field => [field, pick<unknown>(values)]));
    const type = pick(Object.values(T));
    // For types other than messages the random `kind` is replaced by the fitting one, so that a
    // mismatch is not what stops the body. Messages keep whatever was picked, or none.
    if (type !== T.MESSAGE) body.kind = type === T.EPHEMERAL ? 'ephemere' : type;
    await app._onEnvelope(await lou.seal(type, body));
    // A round may have ended the contact with Lou, for example by a removal; without this the
    // later rounds would come from a stranger and test little.
    app.contacts.get(lou.id) ?? (await app._putContact({ id: lou.id, name: 'Lou', ecdhPub: lou.keys.ecdh.public } as Contact));
  }
  expect(await held()).toEqual(before);
});
