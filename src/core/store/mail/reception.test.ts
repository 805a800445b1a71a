/*
 * Exercises how an App takes in what others send. Correspondents seal bodies into envelopes, which
 * reach the app either directly through `_onEnvelope`, as on a live connection, or through `relay`
 * and a later `pullMailbox`; the results are read from the chats, the contacts, the database and
 * `app.envelopeDrops`, which records why an envelope was refused. One App and one database serve
 * the whole sequence of tests, so messages and the mailbox position carry over from one test to
 * the next. That is why many tests compare only the last message and delete at the end the
 * contacts or settings they added. A restart is played either by a new `MailRoom` or by a second
 * App on the same database.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../../tests/support/correspondent.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { refuseBlobs, refuseWrites } from '../../../../tests/support/refuse-writes.ts';
import { ajouterEntree, manifesteVide } from '../../groups/bibliotheque.ts';
import { signerBibliotheque } from '../../groups/groupe.ts';
import { newGroupId } from '../../groups/names.ts';
import type { LibraryEntry } from '../../groups/types.ts';
import { generateIdentity } from '../../transport/crypto.ts';
import { db, STORES } from '../../transport/db.ts';
import { chatIdForGroup, type Envelope, type EnvelopeType, randomId, T } from '../../transport/protocol.ts';
import { ARCHIVE_READ, PULL_COMPLETE } from '../clocks.ts';
import { receiveEnd } from '../people/contact-requests.ts';
import { App } from '../store.ts';
import type { Contact } from '../types.ts';
import { MailRoom } from './mail-room.ts';

const app = new App();
let noe: Correspondent;
let lou: Correspondent;
beforeAll(async () => {
  [noe, lou] = await Correspondent.meet(app, 'Noé', 'Lou');
});
// Noé starts each test as an added contact with his true keys. Lou gets no such record, so a test
// that needs him as a contact has to store him itself, and the first test counts on his being
// unknown. The record has neither `requestedAt` nor `addedAt`; tests about dates put them in.
beforeEach(async () => {
  app.envelopeDrops = [];
  const { sign, ecdh } = noe.keys;
  await app._putContact({ id: noe.id, name: 'Noé', added: true, signPub: sign.public, ecdhPub: ecdh.public } as Contact);
});
// Takes back what `vi.spyOn` replaced. Values assigned directly, such as `app.onCallSignal`,
// `app._mail` or its `serverList`, are not restored and stay for the tests that follow.
afterEach(() => vi.restoreAllMocks());

/**
 * `fields` comes last, so a caller can add `groupId` or `sentAt` or override what stands before
 * it. Keep the returned object when a later edit, deletion or reaction has to name the message:
 * its `msgId` is random.
 */
const text = (text: string, fields: object = {}) => ({ kind: 'text', text, msgId: randomId('m'), ...fields });
const conversation = (person: Correspondent) => app.messagesOf(app._ensureDmChat(person.id).id).map(({ text }) => text);
/** The server has just said that it lists no contacts: nobody waits for it. */
const nobodyListed = () => {
  // `askedAt` lies beyond what a clock can show, so the last question counts as recent; tests that
  // set it to 0 get the opposite, a question at once. The empty Map is the answer itself: the
  // server knows nobody.
  app._mail.serverList = { askedAt: Number.MAX_VALUE, answer: Promise.resolve(new Map()), next: null };
};
const drops = () => app.envelopeDrops.map(({ reason }) => reason);

test('nobody speaks in another name, be it over a direct link or with a key of his own', async () => {
  const stranger = await generateIdentity();
  const request = { kind: 'contact-request', name: 'Noé', signPub: stranger.sign.public, ecdhPub: stranger.ecdh.public };
  // The second argument tells whose direct link brought the envelope. Here that is Lou's, while
  // the envelope names Noé as its sender, and that contradiction is enough to refuse it.
  await app._onEnvelope(await noe.seal(T.CONTACT_REQUEST, request, stranger), lou.id);
  await app._onEnvelope(await lou.seal(T.MESSAGE, text('a stranger')));
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('forged'), stranger));
  await app._onEnvelope({ ...(await noe.seal(T.MESSAGE, text('bent'))), v: 2 } as never);
  // In the order sent: Noé's name over Lou's link, Lou who is no contact, Noé's name sealed with a
  // stranger's key, and a version the app does not take. The reasons differ, so the test also
  // shows at which check each one failed.
  expect(drops()).toEqual(['expediteur_inconnu', 'expediteur_inconnu', 'dechiffrement_impossible', 'enveloppe_invalide']);
  // The forged request carried other keys for Noé. It must not even leave a notice that his key
  // has changed, since that would let a stranger unsettle a contact the user already has.
  expect(app.contacts.get(noe.id)?.keyChange).toBeFalsy();
  expect(conversation(noe)).toEqual([]);
});

test('whoever relays an envelope changes neither its meaning nor its author', async () => {
  const said = text('mine');
  const envelope = await noe.seal(T.MESSAGE, said);
  // Only the outer `type` is altered, the sealed body still says `text`. If the app went by the
  // outside alone, a relay could turn a harmless message into a removal.
  await app._onEnvelope({ ...envelope, type: T.CONTACT_REMOVE });
  expect(app.contacts.has(noe.id)).toBe(true);
  // With its own type the envelope is accepted, even under another id. This is the one delivery
  // that yields the single 'mine' expected below.
  await app._onEnvelope({ ...envelope, id: 'env_again' });
  const edit = await noe.seal(T.EDIT, { kind: 'edit', targetId: said.msgId, text: 'edited' });
  await app._onEnvelope({ ...edit, type: T.DELETE });
  expect(conversation(noe)).toEqual(['mine']);

  // The app's own envelope to Noé is caught on its way out and sent back with `from` and `to`
  // exchanged. Both ends can open what lies between them, so without a check of the direction the
  // user's own words would appear as Noé's.
  const relay = vi.spyOn(app._net(), 'relay');
  await app._emit(noe.id, T.MESSAGE, text('I owe you 100'));
  const own = relay.mock.calls.map(([envelope]) => envelope).find(({ to }) => to === noe.id)!;
  await app._onEnvelope({ ...own, id: 'env_back', from: noe.id, to: app.me!.id });
  expect(conversation(noe)).toEqual(['mine']);
  // The three refusals are the message passed off as a removal, the edit passed off as a deletion,
  // and the user's own envelope sent back to him.
  expect(drops()).toEqual(Array(3).fill('enveloppe_invalide'));
});

test('the user’s own id in another spelling is still his, and a contact’s the contact’s', async () => {
  const stranger = await generateIdentity();
  const request = { kind: 'contact-request', signPub: stranger.sign.public, ecdhPub: stranger.ecdh.public };
  for (const id of [app.me!.id, noe.id]) {
    // Two ids in two spellings give four forged requests: one in capitals and one without hyphens
    // for each. An id compared letter by letter would take them for new people.
    for (const from of [id.toUpperCase(), id.replaceAll('-', '')]) {
      // `Object.create(lou)` inherits the sealing methods while the id and the keys are replaced
      // on the new object, so Lou himself stays unchanged for later tests.
      const forger = Object.assign(Object.create(lou), { id: from, keys: stranger });
      await app._onEnvelope(await forger.seal(T.CONTACT_REQUEST, request));
    }
  }
  expect(app.findContact(app.me!.id)).toBeNull();
  expect(app.contacts.get(noe.id)).toMatchObject({ ecdhPub: noe.keys.ecdh.public });
});

test('an old removal does not part two people who have found each other since; a request withdrawn before it was accepted does', async () => {
  const daysAgo = (days: number) => Date.now() - days * 86_400_000;
  // The request dates from two days ago and the acceptance from now. A removal sent three days ago
  // precedes the request and therefore concerns an earlier acquaintance: it is ignored. A
  // rejection sent one day ago falls between request and acceptance, so it withdraws this very
  // request and the contact goes.
  Object.assign(app.contacts.get(noe.id)!, { requestedAt: daysAgo(2), addedAt: daysAgo(0) });
  const end = async (kind: 'contact-remove' | 'contact-reject', sentAt: number) =>
    app._onEnvelope(await noe.seal(kind, { kind, sentAt }));
  await end('contact-remove', daysAgo(3));
  expect(app.contacts.has(noe.id)).toBe(true);
  await end('contact-reject', daysAgo(1));
  expect(app.contacts.has(noe.id)).toBe(false);
});

test('whoever relays cannot part two people by what was said before, nor make them forget keys that were compared', async () => {
  const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
  const stranger = await generateIdentity();
  const forged = { kind: 'contact-request', signPub: stranger.sign.public, ecdhPub: stranger.ecdh.public };
  // Sealed first but delivered last, as a relay might hold it back. It is dated 80 minutes ago, 20
  // minutes before the request that the contact record shows, and so must not count.
  const remove = await noe.seal(T.CONTACT_REMOVE, { kind: 'contact-remove', sentAt: minutesAgo(80) });
  Object.assign(app.contacts.get(noe.id)!, { requestedAt: minutesAgo(60), addedAt: Date.now() });
  // The forged requests are dated between the stored request at 60 minutes and the removal at 80,
  // in steps of 9, 9 and 2 minutes. If each could move the stored date back a little, the removal
  // would at last come within reach; they bear a stranger's key and must move nothing.
  for (const minutes of [69, 78]) {
    await app._onEnvelope(await noe.seal(T.CONTACT_REQUEST, { ...forged, sentAt: minutesAgo(minutes) }, stranger));
  }
  await app._onEnvelope(remove);
  expect(app.contacts.get(noe.id)).toMatchObject({ added: true, ecdhPub: noe.keys.ecdh.public });

  const older = await noe.seal(T.CONTACT_REMOVE, { kind: 'contact-remove', sentAt: minutesAgo(2 * 1440) });
  // Two records that are not `added` yet still hold something worth keeping: keys the user has
  // compared, and a request he has just sent. A removal two days old must leave both as they are.
  // The fresh envelope id lets the same sealed body be delivered once for each record.
  for (const since of [{ verifiedByUser: Date.now() }, { outgoingRequest: true, requestedAt: Date.now() }]) {
    await app._putContact({ id: noe.id, name: 'Noé', ecdhPub: noe.keys.ecdh.public, ...since } as Contact);
    await app._onEnvelope({ ...older, id: randomId('env') });
    expect(app.contacts.get(noe.id)).toMatchObject(since);
  }
  // Noé's clock may be an hour behind.
  await app._onEnvelope(await noe.seal(T.CONTACT_ACCEPT, { kind: 'contact-accept', sentAt: minutesAgo(60) }));
  // The request was stored a moment ago and the acceptance claims to be 60 minutes older. Strict
  // comparison of dates would discard a genuine answer, so here the difference is tolerated.
  expect(app.contacts.get(noe.id)).toMatchObject({ added: true });
});

test('someone removed while offline does not come back with what he wrote meanwhile', async () => {
  const { id, keys } = noe;
  // Nothing can be sent, so the news of the removal stays in the outbox and the server goes on
  // listing Noé as a contact. The next mock gives exactly that outdated list.
  vi.spyOn(app._net(), 'relay').mockResolvedValue('failed');
  vi.spyOn(app._net(), 'api').mockImplementation(async path => {
    if (path !== '/api/keys') throw new Error('serveur injoignable');
    return { contacts: [{ id, signPub: keys.sign.public, ecdhPub: keys.ecdh.public }] };
  });
  await app.removeContact(id);
  app._mail.serverList.askedAt = 0; // asks the server at once
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('still there?')));
  // The server's list still names him, but the removal that has not left yet is newer and wins:
  // his message is refused and he does not return.
  expect([app.contacts.has(id), drops()]).toEqual([false, ['expediteur_inconnu']]);
  // Once the outbox and `waiting` are empty, nothing on this device speaks against the server any
  // more. The same list now means that he was added elsewhere, and the same kind of message brings
  // him back as a contact.
  await db.clear(STORES.OUTBOX);
  app._mail.waiting.clear();
  app._mail.serverList.askedAt = 0;
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('added on the phone')));
  expect(app.contacts.get(id)).toMatchObject({ added: true });
});

test('whom another device has added is heard however long the server’s list does not come, and nobody waits behind him', async () => {
  await app._deleteContact(noe.id);
  await app._putContact({ id: lou.id, name: 'Lou', added: true, ecdhPub: lou.keys.ecdh.public } as Contact);
  const net = app._net();
  const { api } = net;
  const list = vi.fn<() => Promise<unknown>>().mockResolvedValue(null); // a network's sign-in page
  // Only the question for the list is replaced. Other paths go to the original method, called with
  // `net` as its `this`, because it was taken off the object.
  vi.spyOn(net, 'api').mockImplementation((path, options) => (path === '/api/keys' ? list() : api.call(net, path, options)));
  await noe.relay(T.MESSAGE, text('added on the phone'));
  await lou.relay(T.MESSAGE, text('not behind him'));
  // Noé's message comes before Lou's in the mailbox and cannot be judged without the list. Six
  // rounds show that repeated tries neither drop it as unknown nor keep Lou's from arriving.
  for (let attempt = 0; attempt < 6; attempt++) await app.pullMailbox();
  expect([drops(), conversation(lou).at(-1)]).toEqual([[], 'not behind him']);
  // Two positions are at work. The one in memory moves on so that Lou is heard; the stored one
  // stays before the undecided message, or a reload would lose it. They meet again below, once the
  // list has come and Noé's message has been delivered.
  expect(await db.kvGet<number>('mailboxSeq', 0)).toBeLessThan(app.mailboxSeq); // the next page reads it again

  const { sign, ecdh } = noe.keys;
  list.mockResolvedValue({ contacts: [{ id: noe.id, signPub: sign.public, ecdhPub: ecdh.public }] });
  await app.pullMailbox();
  expect(conversation(noe).at(-1)).toBe('added on the phone');
  expect(await db.kvGet<number>('mailboxSeq')).toBe(app.mailboxSeq);
  await app._deleteContact(lou.id);
});

test('a hundred messages that cannot be judged yet hold up nobody, however often they are tried', async () => {
  await app._deleteContact(noe.id);
  await app._putContact({ id: lou.id, name: 'Lou', added: true, ecdhPub: lou.keys.ecdh.public } as Contact);
  const net = app._net();
  const { api } = net;
  vi.spyOn(net, 'api').mockImplementation((path, options) =>
    path === '/api/keys' ? Promise.resolve(null) : api.call(net, path, options),
  );
  const envelopes = await Promise.all(Array.from({ length: 100 }, () => noe.seal(T.MESSAGE, text('whoever it is'))));
  // Only the next pull gets this page of a hundred. The one after it reads the real mailbox again,
  // where Lou's message lies.
  vi.spyOn(net, 'pullMailbox').mockResolvedValueOnce({ envelopes, seq: 0, count: 100, pending: 0 });
  await app.pullMailbox();
  await lou.relay(T.MESSAGE, text('not behind a hundred'));
  await app.pullMailbox();
  expect(conversation(lou).at(-1)).toBe('not behind a hundred');
  // The hundred are still held back in the shared app. They are cleared by hand so that later
  // tests do not have them judged as well.
  app._mail.unjudged.clear();
  await app._deleteContact(lou.id);
});

test('who was removed does not come back because his old messages are read, or an answer is begun', async () => {
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('old')));
  const chat = app._ensureDmChat(noe.id);
  await app._deleteContact(noe.id);
  // Marking them unread gives `markRead` something to acknowledge; otherwise it would have no
  // reason to turn to Noé and the test would prove nothing.
  for (const message of app.messagesOf(chat.id)) message.readByMe = false; // as after a reload
  const api = vi.spyOn(app._net(), 'api');
  await app.markRead(chat.id);
  await app.setTyping(chat.id, true);
  await new Promise(resolve => setTimeout(resolve, 60)); // the receipts that leave together
  // A lookup of his keys would show as a call of `api`, and its answer could make him a contact
  // again. So neither the receipts nor the typing signal may ask the server about someone who was
  // removed.
  expect([api.mock.calls, app.contacts.has(noe.id)]).toEqual([[], false]);
});

test('a group member who is no contact is heard, unless the directory knows another key', async () => {
  const chat = app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, noe.id, lou.id] });
  const impostor = await generateIdentity();
  const said = text('hello', { groupId: chat.groupId });
  // Lou's id and a true group, but sealed with another person's key. Being named among the members
  // is not enough: the key has to be the one the directory gives for that id.
  await app._onEnvelope(await lou.seal(T.MESSAGE, text('not me', { groupId: chat.groupId }), impostor));
  expect(drops()).toEqual(['expediteur_inconnu']);
  // Clears whatever record the first attempt may have left, so that the genuine message is judged
  // from the beginning.
  await app._deleteContact(lou.id);
  await app._onEnvelope(await lou.seal(T.MESSAGE, said));
  expect(app.messagesOf(chat.id).map(({ text, senderId }) => [text, senderId])).toEqual([['hello', lou.id]]);
  // The group may need a record with Lou's keys, but that must not turn him into a contact the
  // user has added.
  expect(app.contacts.get(lou.id)?.added).toBeFalsy();
  await app._deleteContact(lou.id);
});

test('who was removed is heard in the group that both are in, and nowhere else', async () => {
  vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  const { groupId, id } = app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, noe.id] });
  const threat = text('I know where you live');
  await app._onEnvelope(await noe.seal(T.MESSAGE, threat));
  await app.removeContact(noe.id);
  const { sign, ecdh } = noe.keys;
  await app._putContact({ id: noe.id, name: 'Noé', signPub: sign.public, ecdhPub: ecdh.public } as Contact); // for the group
  nobodyListed();
  app.onCallSignal = vi.fn<() => Promise<void>>();
  const chatId = app._ensureDmChat(noe.id).id;
  const before = conversation(noe);
  const take = { kind: 'delete', targetId: threat.msgId };
  // Six of the seven aim at the user alone: openly, with the group's id added as a pretext, or by
  // deleting a direct message in the group's name. The seventh belongs wholly to the group, and it
  // is the one expected to arrive.
  for (const [type, body] of [
    [T.MESSAGE, text('here again')],
    [T.MESSAGE, text('here again', { chatId, groupId })],
    [T.CALL, { kind: 'call', action: 'invite', callId: 'c1' }],
    [T.DELETE, { ...take, chatId }],
    [T.DELETE, { ...take, chatId, groupId }],
    [T.DELETE, { ...take, groupId }],
    [T.MESSAGE, text('hello everyone', { groupId })],
  ] as const)
    await app._onEnvelope(await noe.seal(type, body));
  // `before` was read after the removal, so this shows two things at once: nothing was added to
  // the direct chat, and none of the three deletions touched the message that the user may want to
  // keep.
  expect(conversation(noe)).toEqual(before);
  expect(app.messagesOf(id).map(({ text }) => text)).toEqual(['hello everyone']);
  await app.deleteChat(id); // without it the group's call would ring as one between two
  await app._onEnvelope(await noe.seal(T.CALL, { kind: 'call', action: 'invite', callId: 'c2', groupId }));
  expect(app.onCallSignal).not.toHaveBeenCalled();
});

test('who has only asked to be a contact makes no group here: its members would get a direct link', async () => {
  await app._putContact({ id: noe.id, name: 'Noé', incomingRequest: true, ecdhPub: noe.keys.ecdh.public } as Contact);
  const mia = await Correspondent.of(app, 'Mia');
  nobodyListed();
  const groupId = randomId('g');
  const members = [app.me!.id, noe.id, mia.id];
  // Noé has a record with `incomingRequest` but not `added`. A group created by him is refused,
  // and with it the messages that he and Mia then address to it, so that Mia leaves no contact
  // record either.
  await app._onEnvelope(await noe.seal(T.GROUP_UPDATE, { kind: 'group-update', action: 'create', groupId, members }));
  for (const person of [noe, mia]) await app._onEnvelope(await person.seal(T.MESSAGE, text('hello', { groupId })));
  expect([app.chats.has(`grp_${groupId}`), app.contacts.has(mia.id)]).toEqual([false, false]);
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('do you know me?')));
  // The limit concerns groups. Someone whose request is still open may write to the user directly,
  // and that message is shown.
  expect(conversation(noe).at(-1)).toBe('do you know me?');
});

test('a stranger who knows the id of a group is asked about it, and remains a stranger', async () => {
  nobodyListed();
  const zed = await Correspondent.of(app, 'Zed');
  const { id, groupId } = app.createGroupChat({ name: 'Classe', memberIds: [] });
  await app.activerEtatV2(id);
  await app._onEnvelope(await zed.seal(T.MESSAGE, text('to the group', { groupId })));
  // The message for the group makes the app enquire about Zed, which leaves a record of him. What
  // follows shows that having such a record does not count as being known.
  await eventually(() => expect(app.contacts.has(zed.id)).toBe(true));
  await app._onEnvelope(await zed.seal(T.MESSAGE, text('to the user')));
  await app._onEnvelope(await zed.seal(T.CALL, { kind: 'call', action: 'invite', callId: 'c', groupId }));
  // Nor does he make himself known by a group of his own, or by one without roles
  const old = app._ensureGroupChat({ groupId: randomId('g'), name: 'Ancien', members: [app.me!.id, lou.id] });
  const members = [app.me!.id, lou.id, zed.id];
  for (const groupId of [old.groupId, randomId('g')]) {
    await app._onEnvelope(
      await zed.seal(T.GROUP_UPDATE, { kind: 'group-update', action: 'update', groupId, name: 'Zed', members }),
    );
    await app._onEnvelope(await zed.seal(T.MESSAGE, text('to the group', { groupId })));
  }
  // Three refusals come from the group message, the direct message and the call; the loop adds an
  // update and a message for each of two groups, four more, which makes seven.
  expect(drops()).toEqual(Array(7).fill('expediteur_inconnu'));
  expect([old.name, old.members.length]).toEqual(['Ancien', 2]);
  // What changes Zed's standing is that the user writes to him first. After that his answer is
  // heard, though he has not been added.
  await app.sendText(app._ensureDmChat(zed.id).id, 'hello');
  await app._onEnvelope(await zed.seal(T.MESSAGE, text('an answer')));
  expect(conversation(zed)).toEqual(['hello', 'an answer']);
});

test('a classmate whom this device has told about their group alone may write to the user, who has cleared it away', async () => {
  nobodyListed();
  const mia = await Correspondent.of(app, 'Mia');
  const { id, groupId } = app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, mia.id, noe.id] });
  // Mia is known because this device has itself sent her something, if only a greeting for the
  // group. The group is deleted before she writes and the server lists nobody, so neither of these
  // can be the reason she is heard.
  await app._emit(mia.id, T.GROUP_SYNC, { kind: 'group-sync', action: 'hello', groupId });
  await app.deleteChat(id);
  await app._onEnvelope(await mia.seal(T.MESSAGE, text('are you there?')));
  expect(conversation(mia)).toEqual(['are you there?']);
});

test('a new member may write, even come back, before the update that names him is here', async () => {
  const { groupId, id } = app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, noe.id], admins: [noe.id] });
  const update = async (members: string[]) =>
    app._onEnvelope(await noe.seal(T.GROUP_UPDATE, { kind: 'group-update', action: 'update', groupId, members }));
  // Each round starts with Lou outside the group: his message comes first, then the update that
  // names him, and only then may it appear. The update at the end of the round takes him out
  // again, so the second round tests a return and not merely a first arrival.
  for (const said of ['hello', 'back again']) {
    app._mail.serverList.askedAt = 0;
    await app._onEnvelope(await lou.seal(T.MESSAGE, text(said, { groupId })));
    await update([app.me!.id, noe.id, lou.id]);
    await eventually(() => expect(app.messagesOf(id).map(({ text }) => text)).toContain(said));
    await update([app.me!.id, noe.id]);
  }
  await app._deleteContact(lou.id);
});

test('a document that a newcomer adds to a group at once waits for the update that names him', async () => {
  const members = [app.me!.id, lou.id];
  const { groupId, id } = app._ensureGroupChat({ groupId: randomId('g'), members, admins: [lou.id] });
  const document = {
    ...{ id: 'lib_notes', name: 'Notes', mime: 'application/pdf', size: 10, subject: '', type: 'td', tags: [], pinned: false },
    ...{ blobId: 'ab'.repeat(16), sha256: 'a'.repeat(64), cle: `${'A'.repeat(43)}=`, nbBlocs: 1, tailleBloc: 8_388_608 },
    ...{ author: noe.id, ts: Date.now() },
  } as LibraryEntry;
  // The list is signed by Noé, who is not a member yet when it arrives. It must be neither shown
  // nor thrown away until Lou, an admin of the group, has named him in the update that follows.
  const list = ajouterEntree(manifesteVide(groupId!), document, { par: noe.id });
  const manifest = await signerBibliotheque(list, noe.keys.sign.private, noe.id);
  await app._onEnvelope(await noe.seal(T.GROUP_SYNC, { kind: 'group-sync', action: 'library-update', groupId, manifest }));
  const update = { kind: 'group-update', action: 'update', groupId, members: [...members, noe.id] };
  await app._onEnvelope(await lou.seal(T.GROUP_UPDATE, update));
  await eventually(() => expect(app.bibliothequeDe(id).entries.map(({ name }) => name)).toEqual(['Notes']));
  await app._deleteContact(lou.id);
});

test('what is said about a message waits for it, and one person is heard in order', async () => {
  const applied: string[] = [];
  // Stands in for the real deletion and notes whether the message was already in the database at
  // that moment. 'lost' would mean that a deletion ran ahead of its message and had no effect.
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
  // Eight envelopes arrive at once, the four of them twice over, and the second deletion precedes
  // its message. Exactly two deletions may be carried out: the copies are ignored, and the early
  // one waits until 'overtaken' has been stored.
  await Promise.all([...envelopes, ...envelopes].map(envelope => app._onEnvelope(envelope)));
  expect(applied).toEqual(['deleted', 'deleted']);
});

test('a stranger who fills the mailbox does not hold up what others wrote', async () => {
  const pull = async (batch: string) => {
    await lou.relay(T.MESSAGE, text('x'));
    await noe.relay(T.MESSAGE, text(batch));
    await app.pullMailbox();
    expect(conversation(noe).at(-1)).toBe(batch);
    // Hands back when the server was last asked, so that the difference between two calls shows
    // whether a pause was forced between the questions. Lou is no contact here, which is why his
    // 'x' makes the app ask.
    return app._mail.serverList.askedAt;
  };
  // A pause of 5 s between two questions would be there each time, a busy machine's only now and then
  await eventually(async () => {
    const before = await pull('first');
    expect((await pull('second')) - before).toBeLessThan(5000);
  });
});

test('a stranger who writes without end while the user is there does not hold up the mailbox after that', async () => {
  const stranger: Correspondent = Object.assign(Object.create(noe), { id: 'kl-ZZZZ-YYYY', keys: await generateIdentity() });
  const letters = await Promise.all(Array.from({ length: 20 }, () => stranger.seal(T.MESSAGE, text('!'))));
  const lists = vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [] });
  // Deliberately not awaited: the twenty letters are still being judged when the mailbox is read,
  // and the mailbox brings the same twenty again with Noé's message behind them.
  const live = letters.map(letter => app._onEnvelope(letter));
  const envelopes = [...letters, await noe.seal(T.MESSAGE, text('written meanwhile'))];
  vi.spyOn(app._net(), 'pullMailbox').mockResolvedValue({ envelopes, seq: 0, count: envelopes.length, pending: 0 });
  await app.pullMailbox();
  await Promise.all(live);
  expect(conversation(noe)).toContain('written meanwhile');
  // Twenty letters delivered twice may not cause a question each. Fewer than four questions for
  // the list means that letters share an answer, which is what keeps Noé's message from waiting.
  expect(lists.mock.calls.filter(([path]) => path === '/api/keys').length).toBeLessThan(4);
});

test('what is said live of a group is heard after all that waited, however long the mailbox takes; a message is not', async () => {
  await app._putContact({ id: lou.id, name: 'Lou', added: true, ecdhPub: lou.keys.ecdh.public } as Contact);
  const change = { kind: 'group-sync', action: 'hello', groupId: 'g_quick' };
  const envelopes = [await noe.seal(T.GROUP_SYNC, change)];
  vi.spyOn(app._net(), 'pullMailbox').mockImplementation(async () => {
    // Three seconds leave time for the live envelopes to arrive while the mailbox is still being
    // read.
    await new Promise(resolve => setTimeout(resolve, 3000));
    return { envelopes, seq: 0, count: 1, pending: 0 };
  });
  const heard = vi.spyOn(app, '_receiveGroupSync');
  const reading = app.pullMailbox();
  const live = app._onEnvelope(await lou.seal(T.GROUP_SYNC, change)); // he may have been removed by what waits
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('not held up')));
  // The plain message is already there although the mailbox is not up to date. Group changes, by
  // contrast, keep their order: Noé's from the mailbox is applied before Lou's, which came live.
  expect([conversation(noe).at(-1), app._mail.upToDate]).toEqual(['not held up', false]);
  await Promise.all([reading, live]);
  expect(heard.mock.calls.map(([from]) => from)).toEqual([noe.id, lou.id]);
});

test('on a device just restored from an archive nobody is heard who was removed since, though the mailbox can’t be read at first', async () => {
  await app._putContact({ id: lou.id, name: 'Lou', added: true, addedAt: 1, ecdhPub: lou.keys.ecdh.public } as Contact);
  // Marks the device as restored from an archive, whose contacts may be out of date. Until the
  // mailbox has been read through, what arrives live cannot be judged by them.
  await db.kvSet(ARCHIVE_READ, true);
  const answer = vi.spyOn(app._net(), 'pullMailbox').mockRejectedValueOnce(new Error('serveur injoignable'));
  await app.pullMailbox();
  // Sent after the first pull has failed and not awaited, because it must go on waiting. Were a
  // failed reading enough to release it, Lou would be heard before the news of his removal.
  const live = app._onEnvelope(await lou.seal(T.MESSAGE, text('still here')));
  answer.mockImplementation(async () => {
    await new Promise(resolve => setTimeout(resolve, 200));
    // The removal comes under the user's own id and names Lou, as when another of the user's
    // devices removed him. It takes effect after 200 ms, still within the second reading, and so
    // before the held message is judged.
    await receiveEnd(app, app.me!.id, { kind: 'contact-remove', who: lou.id });
    return { envelopes: [], seq: 0, count: 0, pending: 0 };
  });
  await app.pullMailbox();
  await live;
  expect(conversation(lou)).not.toContain('still here');
});

test('what waits for its message is still there on the next page', async () => {
  const late = text('by mistake');
  await app._onEnvelope(await noe.seal(T.DELETE, { kind: 'delete', targetId: late.msgId }));
  // A new `MailRoom` has nothing in memory, as after a reload. The deletion can take effect only
  // if it was written to the database while it waited.
  app._mail = new MailRoom();
  await app._onEnvelope(await noe.seal(T.MESSAGE, late));
  expect((await db.get(STORES.MESSAGES, late.msgId))?.deleted).toBe(true);
});

test('a body longer than its type needs is dropped unopened, and one with a name that is none as well', async () => {
  const opening = vi.spyOn(crypto.subtle, 'decrypt');
  const long = 'x'.repeat(100_000);
  await app._onEnvelope(await noe.seal(T.REACTION, { kind: 'reaction', targetId: 'm_x', emoji: long, op: 'add' }));
  // `constructor` is a name that ordinary objects inherit. A table of types looked up without care
  // would find something under it and take the envelope for one of a known type.
  await app._onEnvelope({ ...(await noe.seal(T.MESSAGE, text('of no type'))), type: 'constructor' } as never);
  // Checked before the third envelope, so no claim is made about that one. A message may be long;
  // what is refused there is its `groupId`.
  expect(opening).not.toHaveBeenCalled();
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('long', { groupId: long })));
  expect(drops()).toEqual(Array(3).fill('enveloppe_invalide'));
});

test('what waits for a message that never comes is forgotten with the mailbox', async () => {
  const early = text('late');
  await app._onEnvelope(await noe.seal(T.EDIT, { kind: 'edit', targetId: early.msgId, text: 'edited' }));
  const waiting = async () =>
    (await db.getAll(STORES.KV)).filter(({ v }) => v?.body?.targetId === early.msgId && v.type === T.EDIT);
  const [row] = await waiting();
  // Dates the waiting edit eight days back in the database. The new `MailRoom` then has to treat
  // it as expired: the message arrives as 'late', not as 'edited', and the row itself is gone.
  await db.put(STORES.KV, { ...row!, v: { ...row!.v, at: Date.now() - 8 * 86_400_000 } });
  app._mail = new MailRoom();
  await app._onEnvelope(await noe.seal(T.MESSAGE, early));
  expect([conversation(noe).at(-1), await waiting()]).toEqual(['late', []]);
});

test('whoever writes without end pushes nothing out that others have waiting', async () => {
  const { groupId, id } = app._ensureGroupChat({ groupId: randomId('g'), members: [app.me!.id, noe.id], admins: [noe.id] });
  app._mail = new MailRoom();
  nobodyListed();
  const late = text('by mistake');
  // Two things now wait for others: Noé's deletion for a message that has not come, and Lou's
  // message for the update that makes him a member. Both have to survive what follows.
  await app._onEnvelope(await noe.seal(T.DELETE, { kind: 'delete', targetId: late.msgId }));
  await app._onEnvelope(await lou.seal(T.MESSAGE, text('hello', { groupId })));

  const flood = Object.assign(Object.create(noe), { id: 'kl-EEEE-EEEE', keys: await generateIdentity() }) as Correspondent;
  const flooding = async (envelope: Envelope) => {
    // One sealed body is sent 510 times under new ids, which spares the sealing while each copy
    // counts as a separate envelope. The first flood comes from an unknown person, the second from
    // someone with a contact record, so that both kinds of waiting are filled.
    for (let n = 0; n < 510; n++) await app._onEnvelope({ ...envelope, id: randomId('env') });
  };
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await flooding(await flood.seal(T.MESSAGE, text('x', { groupId: 'g_x' })));
  await app._putContact({ id: flood.id, name: 'x', ecdhPub: flood.keys.ecdh.public } as Contact);
  await flooding(await flood.seal(T.DELETE, { kind: 'delete', targetId: 'm_x' }));

  const members = [app.me!.id, noe.id, lou.id];
  await app._onEnvelope(await noe.seal(T.GROUP_UPDATE, { kind: 'group-update', action: 'update', groupId, members }));
  await eventually(() => expect(app.messagesOf(id).map(({ text }) => text)).toContain('hello'));
  await app._onEnvelope(await noe.seal(T.MESSAGE, late));
  expect((await db.get(STORES.MESSAGES, late.msgId))?.deleted).toBe(true);
  for (const { id } of [flood, lou]) await app._deleteContact(id);
});

test('a call rings whatever the two clocks show, and not for someone who has only asked to be a contact', async () => {
  const rung = vi.fn();
  // Records how old the call appears to the one who is to ring, in whole minutes, after the app
  // has dealt with `sentAt`.
  app.onCallSignal = async signal => rung(signal.callId, Math.round((Date.now() - (signal.sentAt as number)) / 60_000));
  const invite = (callId: string, minutesAgo: number) =>
    noe.seal(T.CALL, { kind: 'call', action: 'invite', callId, sentAt: Date.now() - minutesAgo * 60_000 });
  for (const minutes of [-3, 0, 4, 11]) await app._onEnvelope(await invite(`live ${minutes}`, minutes));
  await app._traiterEnveloppe(await invite('waited', 4), null, Date.now());
  // A live call dated 3 minutes ahead or 4 behind is put down to the clocks and counts as new; 11
  // minutes is too much for that and stands. The one from the mailbox may really have waited, so
  // its 4 minutes are kept.
  expect(rung.mock.calls).toEqual([
    ['live -3', 0],
    ['live 0', 0],
    ['live 4', 0],
    ['live 11', 11],
    ['waited', 4],
  ]);

  nobodyListed();
  await app._putContact({ id: noe.id, name: 'Noé', incomingRequest: true, ecdhPub: noe.keys.ecdh.public } as Contact);
  await app._onEnvelope(await invite('from a stranger', 0));
  expect(drops()).toEqual(['expediteur_inconnu']);
  // Accepted on another device
  app._mail.serverList!.answer = Promise.resolve(new Map([[noe.id, { ecdhPub: noe.keys.ecdh.public }]])) as never;
  await app._onEnvelope(await invite('from a contact', 0));
  expect(rung.mock.lastCall).toEqual(['from a contact', 0]);
  // Five calls from the first part and one after the acceptance. The call made while the request
  // was still open does not count, since it was refused.
  expect(rung).toHaveBeenCalledTimes(6);
});

test('the position passes only what is handled, and comes back to what could not be stored', async () => {
  const position = app.mailboxSeq;
  let release = () => {};
  const held = new Promise<void>(resolve => {
    release = resolve;
  });
  app.onCallSignal = vi.fn(() => held);
  // The third argument is the envelope's place in the mailbox. Its handling hangs on `held`, so
  // the place after it is finished first; the position must not move past the open one, or a
  // reload in between would lose the call.
  const slow = app._onEnvelope(await noe.seal(T.CALL, { kind: 'call', from: 'someone else' }), null, position + 1);
  await app._onEnvelope(await noe.seal(T.MESSAGE, text('quick')), null, position + 2);
  expect(app.mailboxSeq).toBe(position);
  release();
  await slow;
  // The body claims another sender. What reaches the call handler is the sender of the envelope,
  // which the seal confirms.
  expect(app.onCallSignal).toHaveBeenCalledWith(expect.objectContaining({ from: noe.id }));
  // As soon as the slow one is done, the position passes both places at once, in memory and in the
  // database.
  expect([app.mailboxSeq, await db.kvGet('mailboxSeq')]).toEqual([position + 2, position + 2]);

  const put = db.put;
  const full = vi.spyOn(db, 'put').mockImplementation((store, value) => {
    // Only messages find no room, other stores go on working. The position therefore has to stand
    // still for six rounds instead of moving past a message that was not stored.
    const full = store === STORES.MESSAGES;
    return full ? Promise.reject(new DOMException('full', 'QuotaExceededError')) : put(store, value as never);
  });
  await noe.relay(T.MESSAGE, text('while the disk was full'));
  for (let attempt = 0; attempt < 6; attempt++) await app.pullMailbox();
  expect([conversation(noe).at(-1), app.mailboxSeq]).toEqual(['quick', position + 2]);
  full.mockRestore();
  const before = Date.now();
  await app.pullMailbox();
  expect(conversation(noe).at(-1)).toBe('while the disk was full');
  expect(app.mailboxSeq).toBeGreaterThan(position + 2);
  // A received setting for disappearing messages may reach back to here.
  expect(await db.kvGet<number>(PULL_COMPLETE)).toBeGreaterThanOrEqual(before);
});

test('what waited in the mailbox is judged by the lifetime that holds once all is read, and nobody hears what was over', async () => {
  const days = (count: number) => Date.now() - count * 86_400_000;
  const { id } = app._ensureDmChat(noe.id);
  const heard: string[] = [];
  const hear = ({ detail }: CustomEvent<{ message: { text: string } }>) => void heard.push(detail.message.text);
  app.addEventListener('notify', hear);
  const live = (duree: number, depuis: number | null, setAt: number) =>
    noe.relay(T.EPHEMERAL, { kind: 'ephemere', chatId: id, groupId: null, duree, depuis, setAt });
  // The last full reading lies four days back, so what follows counts as having waited. A lifetime
  // of one day begins three days ago, 'homework' is sent 2.9 days ago and would have expired 1.9
  // days ago, but the lifetime is lifted 2.8 days ago. Judged message by message it would be gone;
  // judged at the end it stays.
  await db.kvSet(PULL_COMPLETE, days(4));
  await live(86_400_000, days(3), days(3));
  await noe.relay(T.MESSAGE, text('homework', { sentAt: days(2.9) }));
  await live(0, null, days(2.8)); // it is to stay after all
  await app.pullMailbox();
  expect([app.chats.get(id)!.ephemere, conversation(noe).includes('homework'), heard]).toEqual([undefined, true, []]);

  // This time the lifetime holds. 'secret' was sent 2.4 days ago and has been over for 1.4 days,
  // so it vanishes without a notification, while 'homework' is older than the start at 2.5 days
  // and is not affected.
  await db.kvSet(PULL_COMPLETE, days(4));
  await live(86_400_000, days(2.5), days(2.5));
  await noe.relay(T.MESSAGE, text('secret', { sentAt: days(2.4) }));
  await app.pullMailbox();
  app.removeEventListener('notify', hear);
  await eventually(() => expect(conversation(noe)).not.toContain('secret'));
  expect([conversation(noe).includes('homework'), heard]).toEqual([true, []]);
  delete app.chats.get(id)!.ephemere;
});

test('a message outlasts a database that takes nothing for a while, and one that can never be stored holds nobody up', async () => {
  await noe.relay(T.MESSAGE, text('while nothing could be written'));
  // `refuseWrites` gives back the function that ends the refusal. While nothing at all can be
  // written the fault is not the message's, so it is kept however many rounds pass.
  let accept = refuseWrites(() => true);
  for (let attempt = 0; attempt < 6; attempt++) await app.pullMailbox();
  accept();
  await app.pullMailbox();
  expect(conversation(noe).at(-1)).toBe('while nothing could be written');

  await noe.relay(T.MESSAGE, text('unstorable'));
  await noe.relay(T.MESSAGE, text('after it'));
  // Now a single message is refused and the rest can be stored. Waiting for it would block the
  // mailbox for good, so within five rounds the one behind it has to arrive.
  accept = refuseWrites((_store, value) => value.text === 'unstorable');
  for (let attempt = 0; attempt < 5; attempt++) await app.pullMailbox();
  accept();
  expect(conversation(noe).slice(-2)).toEqual(['while nothing could be written', 'after it']);
});

test('a mailbox that a slow line takes minutes to bring is read', async () => {
  await noe.relay(T.MESSAGE, text('after ten photos'));
  const answer = await app._net().pullMailbox(app.mailboxSeq);
  // Only the timers are faked. Moving them on by 200 seconds inside the pull sets off whatever
  // time limit was running for it, and the real answer, fetched beforehand, still has to be
  // accepted.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(app._net(), 'pullMailbox').mockImplementationOnce(async () => {
    await vi.advanceTimersByTimeAsync(200_000);
    vi.useRealTimers();
    return answer;
  });
  await app.pullMailbox();
  expect(conversation(noe).at(-1)).toBe('after ten photos');
});

test('who is removed from a group whose record finds no room is gone at once, and after a restart, and what follows arrives', async () => {
  const groupId = newGroupId(noe.id);
  const id = chatIdForGroup(groupId);
  const tell = (members: string[], setAt: number) =>
    noe.relay(T.GROUP_UPDATE, {
      kind: 'group-update',
      action: 'update',
      groupId,
      name: 'Classe',
      members,
      admins: [noe.id],
      setAt,
    });
  await tell([noe.id, lou.id, app.me!.id], Date.now() - 1000);
  await app.pullMailbox();
  expect(app.chats.get(id)!.members).toContain(lou.id);
  // Refuses just the record of this group. In memory Lou is gone at once and Noé's next message
  // arrives, while the database still holds the group with Lou in it.
  const accept = refuseWrites((store, value) => store === STORES.CHATS && value.id === id, 'QuotaExceededError');
  await tell([noe.id, app.me!.id], Date.now());
  await noe.relay(T.MESSAGE, text('after the removal'));
  await app.pullMailbox();
  expect([app.chats.get(id)!.members, conversation(noe).at(-1)]).toEqual([[noe.id, app.me!.id], 'after the removal']);
  // Plays the restart: it takes the stored position, not the one in memory, and loads its chats
  // before writing works again, so it sees the old record. As the stored position stayed before
  // the update, its own pull reads the update again and Lou is removed there too.
  const next = Object.assign(new App(), { me: app.me, token: app.token, mailboxSeq: await db.kvGet<number>('mailboxSeq', 0) });
  Object.assign(next._net(), { token: app.token, id: app.me!.id });
  await next._loadContacts();
  await next._loadChats();
  accept();
  await eventually(async () => expect(await db.kvGet<number>('mailboxSeq')).toBe(app.mailboxSeq));

  expect(next.chats.get(id)!.members).toContain(lou.id);
  await next.pullMailbox();
  expect(next.chats.get(id)!.members).toEqual([noe.id, app.me!.id]);
  // Stops the second app's mail room, which would otherwise go on beside the shared app in later
  // tests.
  next._mail.stop();
});

test('a photo that can’t be stored is neither shown nor acknowledged, and comes again', async () => {
  const accept = refuseBlobs({ bytes: true });
  const attachment = { id: `att_${'a'.repeat(16)}`, name: 'a.png', mime: 'image/png', inline: true, data: btoa('a photo') };
  const photo = { kind: 'image', text: 'look', msgId: randomId('m'), attachment };
  const receipts = vi.spyOn(app, '_sendReceipt');
  await noe.relay(T.MESSAGE, photo);
  await app.pullMailbox();
  // A receipt would tell Noé that the photo had arrived and he would have no reason to care about
  // it any more. So nothing is acknowledged before the bytes are stored.
  expect([conversation(noe).includes('look'), receipts.mock.calls]).toEqual([false, []]);
  accept();
  await app.pullMailbox();
  expect(receipts).toHaveBeenCalledWith(noe.id, expect.anything(), [photo.msgId], 'delivered');
  const message = await db.get(STORES.MESSAGES, photo.msgId);
  expect(await (await app.getAttachmentBlob(message!))!.text()).toBe('a photo');
});

test('a device that has stored nothing for a minute says so once', async () => {
  const said: string[] = [];
  const hear = ({ detail }: CustomEvent<{ code: string }>) => void said.push(detail.code);
  app.addEventListener('toast', hear);
  const begun = Date.now();
  const clock = vi.spyOn(Date, 'now');
  const accept = refuseWrites(() => true, 'QuotaExceededError');
  await noe.relay(T.MESSAGE, text('on a full disk'));
  const heard: number[] = [];
  // The seconds since the first refusal, played with a fixed clock. At 0 and 50 nothing is said,
  // at 61 the minute is over and one notice appears, at 120 it is not repeated: hence [0, 0, 1,
  // 1].
  for (const seconds of [0, 50, 61, 120]) {
    clock.mockReturnValue(begun + seconds * 1000);
    await app.pullMailbox();
    heard.push(said.length);
  }
  clock.mockRestore();
  accept();
  app.removeEventListener('toast', hear);
  await app.pullMailbox();
  expect([heard, said, conversation(noe).at(-1)]).toEqual([[0, 0, 1, 1], ['storage-refused'], 'on a full disk']);
});

test('what is done to a message is done although its first write was refused', async () => {
  const [regretted, liked] = [text('regretted'), text('liked')];
  for (const said of [liked, regretted]) await noe.relay(T.MESSAGE, said);
  await app.pullMailbox();
  await noe.relay(T.DELETE, { kind: 'delete', targetId: regretted.msgId });
  await noe.relay(T.REACTION, { kind: 'reaction', targetId: liked.msgId, emoji: '👍', op: 'add' });
  // Each round refuses the first write to one store and lets the later ones pass. A deletion and a
  // reaction touch several records, so the refusal can hit halfway; the next reading has to
  // complete the work without taking the first half for the whole.
  for (const store of [STORES.MESSAGES, STORES.CHATS, STORES.MESSAGES]) {
    let refusals = 1;
    const accept = refuseWrites(name => name === store && refusals-- > 0);
    await app.pullMailbox();
    accept();
  }
  await app.pullMailbox();
  expect(await db.get(STORES.MESSAGES, regretted.msgId)).toMatchObject({ text: '', deleted: true });
  expect(await db.get(STORES.MESSAGES, liked.msgId)).toMatchObject({ reactions: { '👍': [noe.id] } });
  // A chat's record can carry the text of a message as well. The deleted words have to disappear
  // from there too, not just from the message.
  await eventually(async () => expect(JSON.stringify(await db.getAll(STORES.CHATS))).not.toContain('regretted'));
});

test('who has become a contact is one after a reload too, although the first write was refused', async () => {
  await app._putContact({ id: noe.id, name: 'Noé', outgoingRequest: true, ecdhPub: noe.keys.ecdh.public } as Contact);
  let refusals = 1;
  const accept = refuseWrites(name => name === STORES.CONTACTS && refusals-- > 0);
  await noe.relay(T.CONTACT_ACCEPT, { kind: 'contact-accept' });
  await app.pullMailbox();
  await app.pullMailbox();
  // Looks in the database, not at the contact in memory. Memory may already say `added` after the
  // refused write, and a reload would then undo the friendship.
  await eventually(async () => expect(await db.get(STORES.CONTACTS, noe.id)).toMatchObject({ added: true }));
  accept();
});

test('however long the connection has stood, a contact makes nothing disappear that was here before his setting', async () => {
  const daysAgo = (days: number) => Date.now() - days * 86_400_000;
  app._mail = new MailRoom();
  await db.kvSet(PULL_COMPLETE, daysAgo(5));
  const live = async (type: EnvelopeType, body: object) => app._onEnvelope(await noe.seal(type, body), null, app.mailboxSeq + 1);
  await live(T.MESSAGE, text('kept', { sentAt: daysAgo(2) }));
  // By its dates alone 'kept' would fall under this setting: sent two days ago, with a lifetime of
  // one day that reaches back five. But it was already here when the setting arrived, and a
  // contact may not erase afterwards what the user has.
  await live(T.EPHEMERAL, { kind: 'ephemere', duree: 86_400_000, depuis: daysAgo(5) });
  expect(conversation(noe)).toContain('kept');

  // Since then this device has only written, and his clock is an hour behind
  const chat = app._ensureDmChat(noe.id);
  delete chat.ephemere;
  await db.kvSet(PULL_COMPLETE, daysAgo(1));
  vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
  // The user's own message is dated half an hour back and the setting reaches back a full hour, as
  // it would with a slow clock on Noé's side. The purge is then run as if a day later, when 'mine'
  // would be 24.5 hours old and over the limit of 24.
  await app._appendMessage({ ...(await app.sendText(chat.id, 'mine'))!, ts: daysAgo(1 / 48) });
  await live(T.EPHEMERAL, { kind: 'ephemere', duree: 86_400_000, depuis: daysAgo(1 / 24) });
  await app._purgerEphemeres(Date.now() + 86_400_000);
  expect(conversation(noe)).toContain('mine');
  delete chat.ephemere;
});

test('a contact who sends whatever it likes changes nothing of what the user and others have written', async () => {
  await app._putContact({ id: lou.id, name: 'Lou', added: true, ecdhPub: lou.keys.ecdh.public } as Contact);
  const chat = app._ensureDmChat(noe.id);
  const own = (await app.sendText(chat.id, 'mine'))!;
  const theirs = text('yours');
  await app._onEnvelope(await noe.seal(T.MESSAGE, theirs));
  const held = async () => {
    const messages = await db.range(STORES.MESSAGES, 'chat', chat.id);
    // A deep copy, because the app may change its records in place and would then change the
    // earlier picture as well. Receipts are left out: they may change without touching what was
    // written.
    return structuredClone([
      messages.map(message => ({ ...message, receipts: null })),
      app.chats.get(chat.id),
      app.contacts.get(noe.id),
    ]);
  };
  const before = await held();
  nobodyListed();

  let state = 7;
  // A fixed start makes the same picks in each run, so a failure can be repeated. `>>> 0` keeps
  // the state between 0 and 2^32 - 1, and the index thus stays inside the list. The first call
  // turns 7 into 1,025,555,898, a share of about 0.239; of two entries it takes index 0, so
  // `msgId` is part of the first body.
  const pick = <V>(list: readonly V[]): V => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return list[Math.floor((state / 2 ** 32) * list.length)]!;
  };
  const ids = [own.id, theirs.msgId, chat.id, noe.id, lou.id, app.me!.id, '__proto__', '../x'];
  // The ids stand in the list twice so that they are drawn more often: a body that names a real
  // message, chat or person gets further than one that names nothing.
  const values = [...ids, ...ids, null, true, -1, 1e300, '', 'read', 'add', 'vote-prive', 'image', [null], ids, { id: {} }];
  const fields =
    `msgId targetId chatId groupId kind text sentAt from state ids emoji op replyTo threadId mentions attachment contact
    position live duree depuis name avatar signPub ecdhPub action members admins who chatName`.split(/\s+/);
  for (let round = 0; round < 500; round++) {
    const body = Object.fromEntries(fields.filter(() => pick([true, false])).map(field => [field, pick<unknown>(values)]));
    const type = pick(Object.values(T));
    // Gives the body the kind that belongs to its type; otherwise it would mostly be refused for
    // that mismatch alone. Plain messages keep their random kind.
    if (type !== T.MESSAGE) body.kind = type === T.EPHEMERAL ? 'ephemere' : type;
    await app._onEnvelope(await lou.seal(type, body));
    // One of Lou's own envelopes may have ended the contact. Without a record the remaining rounds
    // would be refused at the door and test nothing.
    app.contacts.get(lou.id) ?? (await app._putContact({ id: lou.id, name: 'Lou', ecdhPub: lou.keys.ecdh.public } as Contact));
  }
  expect(await held()).toEqual(before);
});

test('a lifetime that was taken back further on in the mailbox erases nothing, though the line is cut or the page closed while that is read', async () => {
  const DAY = 86_400_000;
  const now = Date.now();
  await db.kvSet(PULL_COMPLETE, now - 4 * DAY);
  const { id } = app._ensureDmChat(noe.id);
  const lifetime = (duree: number, setAt: number) => noe.seal(T.EPHEMERAL, { kind: 'ephemere', duree, depuis: setAt, setAt });
  // The lifetime of one day starts three days ago and 'kept' was sent two days ago, so by this
  // page alone it has been over for a day. The page that lifts the lifetime is still to come.
  const first = [await lifetime(DAY, now - 3 * DAY), await noe.seal(T.MESSAGE, text('kept', { sentAt: now - 2 * DAY }))];
  const last = [await lifetime(0, now - 1.5 * DAY)];
  const pull = vi.spyOn(app.net!, 'pullMailbox').mockRejectedValue(new Error('cut'));
  // With envelopes it plays one successful page, `pending` telling how many are still to come;
  // without them the line is cut. The purge after each attempt is the moment at which 'kept' could
  // be lost too early.
  const read = async (envelopes?: Envelope[], pending = 0) => {
    if (envelopes) pull.mockResolvedValueOnce({ envelopes, seq: 0, count: envelopes.length, pending });
    await app.pullMailbox();
    await app._purgerEphemeres();
  };
  await read();
  await read(first, 1);
  await read();
  // Plays the page being opened again between the two parts of the mailbox. Its timer is stopped
  // so that the second app does not purge beside the first, and the database is asked directly
  // whether 'kept' has survived the start.
  const next = new App();
  await next.init();
  clearInterval(next._minuteurEphemeres);
  expect((await db.lastMessages(id)).map(({ text }) => text)).toContain('kept');
  await read(last);
  expect([app.chats.get(id)!.ephemere, conversation(noe).includes('kept')]).toEqual([undefined, true]);
});

test('who was removed while this device slept for longer than the mailbox keeps anything does not ring it once it is back', async () => {
  const call = await noe.seal(T.CALL, { kind: 'call', type: 'invite', callId: 'c_back' });
  // The last full reading is nine days old and the parting eight. No envelope in the mailbox tells
  // of it any more, so the server's list is the one place from which this device can learn it.
  await db.kvSet(PULL_COMPLETE, Date.now() - 9 * 86_400_000);
  const lists = { contacts: [], blocked: [], parted: [noe.id], partedAt: { [noe.id]: Date.now() - 8 * 86_400_000 }, since: 5 };
  vi.spyOn(app._net(), 'api').mockImplementation(async path => {
    await new Promise(resolve => setTimeout(resolve, 200));
    return (path === '/api/keys' ? lists : {}) as any;
  });
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  const reading = app.pullMailbox();
  // Noé is still an added contact in the local record, and the list needs 200 ms to come. The call
  // therefore has to wait for the list instead of ringing on the strength of the old record.
  await app._onEnvelope(call);
  expect(drops()).toEqual(['expediteur_inconnu']);
  await reading;
});
