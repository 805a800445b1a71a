/*
 * Drives the contact half of one App, from asking and accepting to removing, blocking and settling
 * with the server's list. Nearly all tests share a single account; they put a record, replace
 * `_emit`, `api`, `lookup` or `relay` with a spy, call one or more methods, and compare the map in
 * memory with the record in the database. Races are staged with promises that the test resolves
 * itself, so the order of the steps in a test is its subject. The contacts, the partings under
 * `contactsQuittes` and the server list in `app._mail` outlive a test, which is why tests delete
 * or reset them.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../../tests/support/correspondent.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import type { PublicJwk } from '../../transport/crypto.ts';
import { db, STORES } from '../../transport/db.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import { Allowance } from '../limits.ts';
import { isAdmitted } from '../mail/admission.ts';
import { App } from '../store.ts';
import type { Contact, ContactAcceptBody, ContactRequestBody, DirectoryProfile, OwnContactBody, Received } from '../types.ts';
import { catchUpEnds, hasParted, receiveEnd } from './contact-requests.ts';
import { ficheContact } from './contacts.ts';
import { contactWithKeys } from './directory.ts';
import { serverContacts } from './server-contacts.ts';

/**
 * Shared by the tests below, so a contact, a noted parting or a cached server list that one test
 * leaves behind is seen by the next. The first test alone builds an App of its own.
 */
const app = new App();
beforeAll(async () => {
  await app.createAccount({ name: 'Camille', age18: true });
  app._net().token = app.token;
});
// Gives back the real clock and the real methods only. Data in the map and in the database stays,
// so each test has to clear its own.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// Each person breaks a simpler order. Ziad comes first although Z is last, because he is the
// favourite; Yann follows because he is online. Émile stands before Fanny, where a comparison by
// code units would put É after Z. Aaron, who was not added, comes last although his name is first
// in the alphabet.
test('accepted, favourite, present, then by the French alphabet', () => {
  const book = new App();
  const people: Partial<Contact>[] = [
    { id: 'groupe', name: 'Aaron' },
    { id: 'zoe', name: 'Zoé', added: true },
    { id: 'emile', name: 'Émile', added: true },
    { id: 'fanny', name: 'Fanny', added: true },
    { id: 'present', name: 'Yann', added: true },
    { id: 'favori', name: 'Ziad', added: true, favorite: true },
  ];
  // Set straight into the map, so nothing is written to the database that the tests below use.
  for (const contact of people) book.contacts.set(contact.id!, contact as Contact);
  book.presence.set('present', { online: true, lastSeen: null });
  expect(book.contactsList().map(({ id }) => id)).toEqual(['favori', 'present', 'emile', 'fanny', 'zoe', 'groupe']);
});

// The first row pads the id and gives 300 letters of bio, of which 200 remain. In the second, the
// name is an object whose `toString` is a number, so turning it into a string would throw; the
// card falls back on the id and drops the key. In the third the id has the wrong form, and there
// is no card at all.
test.each([
  ['is canonical and short', { id: ' kl-abcd-2345 ', bio: 'b'.repeat(300) }, { name: 'kl-ABCD-2345', bio: 'b'.repeat(200) }],
  ['holds texts only', { id: 'KL-ABCD-2345', name: { toString: 1 }, ecdhPub: {} }, { name: 'kl-ABCD-2345', bio: '' }],
  ['needs a user id', { id: 'Camille', name: 'Camille' }, null],
])('a contact card %s', (_, contact, card) => {
  // A null card passes through `&&` unchanged, so the third row expects null and not an object
  // with an id.
  expect(ficheContact(contact)).toEqual(card && { id: 'kl-ABCD-2345', ...card });
});

// The same person is asked twice, first with a refusal by the quota and then with success, so the
// second half also shows that the refusal has left nothing that stands in its way.
test('a request goes to the account that the directory names, once, and leaves nothing when the quota refuses it', async () => {
  const { id } = await Correspondent.of(app, 'Dominique');
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('quota_contact:60');
  expect(await app.requestContact(id)).toBeNull();
  // Memory and disk are both counted, since a record left only on the disk would come back at the
  // next load. The counts are of all contacts, so this also depends on the tests before it having
  // left none.
  expect([app.contacts.size, await db.count(STORES.CONTACTS)]).toEqual([0, 0]);

  emit.mockResolvedValue('mailbox');
  // Blanks and small letters must lead to the same key as the canonical id, or one person would
  // have two records.
  await app.requestContact(` ${id.toLowerCase()} `, 'Bonjour');
  expect([...app.contacts.keys()]).toEqual([id]);
  expect(await db.get(STORES.CONTACTS, id)).toMatchObject({ name: 'Dominique', outgoingRequest: true, binding: 'valide' });
  // The user's own id is given in small letters, so the comparison with himself has to be made on
  // the canonical form.
  await expect(app.requestContact(app.me!.id.toLowerCase())).rejects.toThrow('impossible de se contacter soi-même');
  await app._deleteContact(id);
});

test('who is removed leaves the lists at once, and stays on the disk until the farewell is on its way', async () => {
  const id = 'kl-ABCD-2345';
  // Stands in until the promise below hands over its `resolve`. The executor runs at once, so
  // `answer` is the real one before anything uses it.
  let answer = (_result: 'mailbox') => {};
  const silence = new Promise<'mailbox'>(resolve => {
    answer = resolve;
  });
  vi.spyOn(app, '_emit').mockReturnValue(silence);
  const lists = vi.spyOn(app, '_announce');
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true });
  const removal = app.removeContact(id);
  // There is no `await` between the call and this check, so the change in memory and the notice to
  // the lists have to happen before `removeContact` first waits. The record is still in the map,
  // with `added` false, until the farewell has gone.
  expect([app.contacts.get(id)!.added, lists.mock.calls]).toEqual([false, [['contacts']]]);
  // A page closed at this moment would still find him on the disk, so the removal is not half
  // forgotten.
  expect(await db.get(STORES.CONTACTS, id)).toMatchObject({ added: true });
  answer('mailbox');
  await removal;
  expect([app.contacts.has(id), await db.get(STORES.CONTACTS, id)]).toEqual([false, undefined]);
});

test('who is removed here as this device loses its access is a contact still once its owner signs in anew', async () => {
  const id = 'kl-WXYZ-2345';
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true });
  // Access ends in the middle of the farewell: the letter has been handed over, but
  // `_giveUpWaiting` runs before its result comes back. The removal then goes on with 'queued'
  // although nothing will leave any more.
  vi.spyOn(app, '_emit').mockImplementation(async () => {
    app.accessEnded = 'device_removed';
    await app._giveUpWaiting();
    return 'queued';
  });
  await app.removeContact(id);
  // The App is shared, so access has to be restored for the tests that follow.
  app.accessEnded = null;
  // Had the parting been noted all the same, this device would treat him as removed after the new
  // sign-in, while neither he nor the server had heard of it.
  expect(await hasParted(app, id)).toBe(false);
});

// The order is: the list is asked for, he is removed, he asks again, and only then the list
// arrives, still naming him as a contact. Neither the old list nor his doubt 'asks' may turn the
// new request into an acceptance.
test('who asks again as he is removed is no contact by a list that the server was asked for before', async () => {
  const { id, keys } = await Correspondent.of(app, 'Léo');
  const [signPub, ecdhPub, now] = [keys.sign.public, keys.ecdh.public, Date.now()];
  const person = { id, name: 'Léo', avatar: null, bio: '', signPub, ecdhPub };
  await app._putContact({ ...person, added: true, addedAt: now, requestedAt: now, doubt: 'asks' });
  // Without a list in hand the check has to put its own question, which the test can then hold
  // back.
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  let answer = (_answer: object) => {};
  const lists = new Promise(resolve => {
    answer = resolve;
  });
  // Only the list is held back. The other calls are answered at once, so the removal can go on
  // while the list is still on its way.
  const api = vi.spyOn(app._net(), 'api').mockImplementation(path => (path === '/api/keys' ? lists : Promise.resolve({})));
  vi.spyOn(app, '_emit').mockResolvedValue('sent');
  const check = app._recogniseAccepted();
  // The removal may begin only once the question has left; begun earlier, the list would be newer
  // than the removal and the race would not arise.
  await eventually(() => expect(api).toHaveBeenCalledWith('/api/keys'));
  const removal = app.removeContact(id);
  // Dated one millisecond after the request that the record holds, so it counts as a new one and
  // not as the old one read again.
  const request = { kind: 'contact-request', signPub, ecdhPub, sentAt: now + 1 };
  await app._receiveContactRequest(id, request as Received<ContactRequestBody>);
  answer({ contacts: [person], blocked: [], parted: [], since: 5 });
  await Promise.all([check, removal]);
  expect(app.contacts.get(id)).toMatchObject({ added: false, incomingRequest: true });
  expect(app._mail.serverList.parted).toContain(id); // else he would be linked to the user where both are in a group
  await app._deleteContact(id);
  await db.kvDel('contactsQuittes');
});

// The server goes on naming him as a contact throughout, so the refusal at the end can only come
// from what this device has noted about his removal.
test('what came of somebody before he was removed, and is read after it, does not bring him back', async () => {
  const { id, keys } = await Correspondent.of(app, 'Léo');
  // The time of arrival is taken before the removal and used again after it, as for a letter that
  // waited while the user was removing its sender.
  const [signPub, ecdhPub, arrival] = [keys.sign.public, keys.ecdh.public, Date.now()];
  const person = { id, name: 'Léo', avatar: null, bio: '', signPub, ecdhPub };
  await app._putContact({ ...person, added: true });
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [person] });
  vi.spyOn(app, '_emit').mockResolvedValue('sent');
  await serverContacts(app, arrival); // as for a stranger whose letter came with his
  await app.removeContact(id);
  // Both halves matter: the letter is not admitted, and judging it has not created a new record
  // for him.
  expect([await isAdmitted(app, id, 'message', {}, ecdhPub, arrival), app.contacts.has(id)]).toEqual([false, false]);
  await db.kvDel('contactsQuittes');
});

// The server dates the meeting 3,600,000 ms, one hour, after this device's clock. Compared by the
// plain dates, a removal made now would seem to come before the meeting and would not count.
test('who is removed soon after the two have met is so also on a device whose clock is an hour behind', async () => {
  const { id, keys } = await Correspondent.of(app, 'Dominique');
  const metAt = Date.now() + 3_600_000;
  vi.spyOn(app, '_emit').mockResolvedValue('sent');
  const contact = { id, metAt, signPub: keys.sign.public, ecdhPub: keys.ecdh.public };
  const api = vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [contact] });
  // Fetches the list first, so that `metAt` is known to this device when the removal is dated.
  await serverContacts(app);
  api.mockResolvedValue({});
  await app.removeContact(id);
  expect(await hasParted(app, id)).toBe(true);
  await db.kvDel('contactsQuittes');
});

// The removal concerns the request dated 8. While the server's answer is awaited the two meet
// again under 9, so the last step of the removal must look at the record again and leave it.
test('who is met anew before the server has answered to his removal stays a contact', async () => {
  const id = 'kl-ABCD-2345';
  const person = { id, name: 'Noé', avatar: null, bio: '', added: true };
  let answer = (_answer: object) => {};
  vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  // Only the first call hangs.
  const api = vi.spyOn(app._net(), 'api').mockReturnValueOnce(new Promise(resolve => (answer = resolve)));
  await app._putContact({ ...person, requestedAt: 8 });
  const removal = app.removeContact(id);
  // By now the farewell has gone and the server is being told, so the new meeting falls into the
  // removal's last wait.
  await eventually(() => expect(api).toHaveBeenCalled());
  await app._putContact({ ...person, requestedAt: 9 });
  answer({});
  await removal;
  expect(await db.get(STORES.CONTACTS, id)).toMatchObject({ added: true, requestedAt: 9 });
  await app._deleteContact(id);
  await db.kvDel('contactsQuittes');
});

// The first page gets as far as telling the person, then waits on the server for ever. What it has
// noted in the record must be enough for the next page to finish the removal.
test('a removal that a closed page has told the person alone ends on the other devices too', async () => {
  const id = 'kl-ABCD-2345';
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  const api = vi.spyOn(app._net(), 'api').mockReturnValue(new Promise(() => {})); // a line that has died
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true, addedAt: 9, requestedAt: 8 });
  void app.removeContact(id);
  await eventually(() => expect(api).toHaveBeenCalled());
  // Writes the record a second time while the removal is under way, so the note about the removal
  // has to survive writes that have nothing to do with it.
  await app._putContact(app.contacts.get(id)!); // as a block does that only now leaves, or his new photo
  // Forgets the farewell that the first page sent, so only what the next page sends is counted
  // below.
  emit.mockClear();
  app.contacts.clear();
  await app._loadContacts(); // as the next page does
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  api.mockResolvedValue({ contacts: [], blocked: [], parted: [id], since: 5 });
  await app._recogniseAccepted();
  // The whole list of calls is compared: the account's own devices are told once, with the request
  // dated 8, and the person does not get a second farewell.
  expect(emit.mock.calls).toEqual([[app.me!.id, 'contact-remove', expect.objectContaining({ who: id, requestedAt: 8 })]]);
  expect([app.contacts.has(id), await db.get(STORES.CONTACTS, id)]).toEqual([false, undefined]);
  await db.kvDel('contactsQuittes');
});

// Both rows start from a record that carries an unfinished end of the request dated 8, once for a
// contact and once for somebody who was still asking. A new request then arrives before that end
// has been told to the other devices.
test.each<[string, Partial<Contact>]>([
  ['removal', { added: true }],
  ['refusal', { added: false, incomingRequest: true }],
])(
  'who asks again after a %s that a closed page has not finished waits for an answer, on the other devices too',
  async (_, relation) => {
    const { id, keys } = await Correspondent.of(app, 'Noé');
    const [signPub, ecdhPub, now] = [keys.sign.public, keys.ecdh.public, Date.now()];
    const ended = { who: id, requestedAt: 8, sentAt: now - 9 };
    const held = { id, name: 'Noé', avatar: null, bio: '', requestedAt: 8, signPub, ecdhPub };
    // `ended` marks the end that is still to be told. It belongs to the request dated 8 and was
    // made 9 ms before the new request.
    await app._putContact({ ...held, ...relation, doubt: 'file', ended });
    const emit = vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
    app._mail.serverList = { askedAt: 0, answer: null, next: null };
    // The server still names the parting and gives no date for it, so only the dates held here
    // tell the new request from the old one.
    vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [], blocked: [], parted: [id], since: 5 });
    await app._receiveContactRequest(id, {
      kind: 'contact-request',
      signPub,
      ecdhPub,
      sentAt: now,
    } as Received<ContactRequestBody>);
    await app._recogniseAccepted(); // as the next connection does
    // With the request from then, or the new one would be refused there
    const told = [app.me!.id, 'contact-remove', expect.objectContaining(ended)];
    // Other letters may leave as well, so the call is looked for among them, and waited for
    // because it need not be part of what was awaited above.
    await eventually(() => expect(emit.mock.calls).toContainEqual(told));
    // The record now holds the date of the new request. An end that names request 8 therefore no
    // longer covers it.
    expect(await db.get(STORES.CONTACTS, id)).toMatchObject({ added: false, incomingRequest: true, requestedAt: now });
    await app._deleteContact(id);
    await db.kvDel('contactsQuittes');
  },
);

// The block cannot reach the server and the removal follows at once. If the removal deleted the
// record, the block would be lost with it before the server had heard of it.
test('who is blocked without a connection, and then removed, is blocked on the server once there is one', async () => {
  const id = 'kl-ABCD-2345';
  vi.spyOn(app, '_emit').mockResolvedValue('queued');
  const api = vi.spyOn(app._net(), 'api').mockRejectedValue(new Error('offline'));
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true });
  await app.blockContact(id);
  await app.removeContact(id);
  // Drops the calls that failed and lets the next ones succeed, so the check below sees only what
  // the repetition sends.
  api.mockClear().mockResolvedValue({ blocked: true });
  app.contacts.clear();
  await app._loadContacts(); // the page may have been closed meanwhile
  await app._repeatBlocks();
  // Exactly one call, for the block and nothing else.
  expect(api.mock.calls).toEqual([
    ['/api/block', expect.objectContaining({ body: expect.objectContaining({ id, blocked: true }) })],
  ]);
  // The record outlives the removal because it carries the block, but he is no longer a contact.
  expect(app.contacts.get(id)).toMatchObject({ added: false, blocked: true });
  await app._deleteContact(id);
  await db.kvDel('contactsQuittes');
});

test('a request is answered before its record changes: a page closed too early shows it again', async () => {
  const id = 'kl-ABCD-2345';
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: false, incomingRequest: true });
  const told = vi.spyOn(app._net(), 'api');
  // The answer to him stays on its way for the rest of the test, which freezes the acceptance at
  // its first step.
  const emit = vi.spyOn(app, '_emit').mockReturnValue(new Promise(() => {}));
  void app.acceptContact(id);
  await eventually(() => expect(emit).toHaveBeenCalled());
  // The server must not learn of the acceptance before the answer to him has gone.
  expect(told).not.toHaveBeenCalled();
  // The screen already shows him as a contact, while the disk still holds the open request. If the
  // page closes here, the next load finds the request and the user can answer it again.
  expect([app.contacts.get(id)!.added, (await db.get(STORES.CONTACTS, id))!.incomingRequest]).toEqual([true, true]);
  await app._deleteContact(id);
});

// Here `_emit` itself runs and only the relay beneath it is replaced, so the refusal travels the
// whole way from the relay's result to the notice on the screen.
test('whoever has asked and deleted his account since is no contact when he is accepted, and the user reads why', async () => {
  const { id, keys } = await Correspondent.of(app, 'Dominique');
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', ecdhPub: keys.ecdh.public, incomingRequest: true });
  vi.spyOn(app._net(), 'relay').mockResolvedValue('recipient_deleted');
  const toast = vi.spyOn(app, '_toast');
  await app.acceptContact(id);
  // Exactly one notice, so no message of success goes along with it.
  expect(toast.mock.calls).toEqual([['error', 'recipient-deleted', { name: 'Dominique' }]]);
  expect([app.contacts.has(id), await db.get(STORES.CONTACTS, id)]).toEqual([false, undefined]);
  await db.kvDel('contactsQuittes');
});

// The answer to the request is held back while the user blocks the same person. The acceptance
// then ends last, with its own notice to the other devices saying that he is not blocked.
test('who is blocked while the answer to his request is on its way stays blocked, on the other devices too', async () => {
  const id = 'kl-ABCD-2345';
  let answer = (_result: 'mailbox') => {};
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  // Holds back the first letter only, the answer to him. The letters about the block go out at
  // once.
  emit.mockReturnValueOnce(new Promise(resolve => (answer = resolve)));
  vi.spyOn(app._net(), 'api').mockResolvedValue({ blocked: true });
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', incomingRequest: true });
  const acceptance = app.acceptContact(id);
  await eventually(() => expect(emit).toHaveBeenCalled());
  await app.blockContact(id);
  await new Promise(resolve => setTimeout(resolve, 5)); // the clock goes on
  answer('mailbox');
  await acceptance;
  expect(app.contacts.get(id)).toMatchObject({ added: true, blocked: true });
  const told = emit.mock.calls.flatMap(([, , body]) => ('blocked' in body ? [body as OwnContactBody] : []));
  // Sorted by date, not by the order of sending. If the acceptance took its date only when it
  // finished, it would be later than the block, the result would be true then false, and the other
  // devices would free him.
  expect(told.sort((a, b) => a.sentAt! - b.sentAt!).map(({ blocked }) => blocked)).toEqual([false, true]);
  await app._deleteContact(id);
});

test('who is refused while his keys are still being judged stays refused', async () => {
  const { id, keys } = await Correspondent.of(app, 'Dominique');
  vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  let refusal: Promise<void> | undefined;
  // The real method is bound before the spy replaces it; called through `app` later, it would lead
  // back into the spy without end.
  const judge = app._appliquerCles.bind(app);
  vi.spyOn(app, '_appliquerCles').mockImplementation((...args) => {
    // Started but not awaited, so the refusal and the judging of the keys run side by side.
    // Whichever ends last, the request must not be written back.
    refusal = app.rejectContact(id);
    return judge(...args);
  });
  await app._receiveContactRequest(id, {
    kind: 'contact-request',
    signPub: keys.sign.public,
    ecdhPub: keys.ecdh.public,
  } as ContactRequestBody);
  // The refusal was started inside the spy and nothing else waits for it, so it has to finish
  // before the record is looked up.
  await refusal;
  expect([app.contacts.has(id), await db.get(STORES.CONTACTS, id)]).toEqual([false, undefined]);
});

// Here the user's answer is complete before the keys are judged. The request that resumes
// afterwards must see that he is a contact by now, and must not write its older view of him over
// that.
test('who is accepted while his keys are still being judged has not asked again', async () => {
  const { id, keys } = await Correspondent.of(app, 'Dominique');
  vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  const judge = app._appliquerCles.bind(app);
  vi.spyOn(app, '_appliquerCles').mockImplementation(async (...args) => {
    await app.acceptContact(id);
    return judge(...args);
  });
  const check = vi.spyOn(app, '_recogniseAccepted').mockResolvedValue();
  const request = { kind: 'contact-request', signPub: keys.sign.public, ecdhPub: keys.ecdh.public } as ContactRequestBody;
  await app._receiveContactRequest(id, request);
  expect(app.contacts.get(id)).toMatchObject({ added: true, incomingRequest: false });
  // This check is for a contact that asks again. It would be started if the method mistook the
  // acceptance just made for an older one.
  expect(check).not.toHaveBeenCalled();
  await app._deleteContact(id);
});

// Forty rounds bring 80 messages from one contact. Letters sent and questions to the server
// together must stay under 20, so he cannot make this device work as often as he likes.
test('whoever asks and accepts again and again sets off a few answers, notices and questions to the server', async () => {
  const id = 'kl-ABCD-2345';
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true });
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  const asked = vi.spyOn(app._net(), 'api').mockResolvedValue(null);
  const times = 40;
  for (let n = 0; n < times; n++) {
    await app._receiveContactRequest(id, { kind: 'contact-request' } as ContactRequestBody);
    await app._receiveContactAccept(id, { kind: 'contact-accept' } as ContactAcceptBody);
  }
  // The lower bound matters too: a contact who asks again after losing his data still needs an
  // answer, so silence would not do.
  expect(emit.mock.calls.length).toBeGreaterThan(1);
  expect(emit.mock.calls.length + asked.mock.calls.length).toBeLessThan(times / 2);
  expect(app.contacts.get(id)).toMatchObject({ added: true, incomingRequest: false });
  await app._deleteContact(id);
});

// The record holds a request from an hour ago. The first pair of bodies is a day old and brings
// former keys; the second bears exactly the date held, so an equal date also counts as already
// known.
test('what a new device reads again of a contact’s requests and acceptances is no news, nor are the keys of then', async () => {
  const [id, now, held, former] = ['kl-ABCD-2345', Date.now(), { x: 'held', y: '1' }, { x: 'former', y: '1' }];
  // One object serves for both keys. They are compared only, so they need not be real ones.
  const keys = (key: object) => ({ signPub: key, ecdhPub: key }) as Pick<Contact, 'signPub' | 'ecdhPub'>;
  const dates = { requestedAt: now - 3_600_000, addedAt: now };
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: true, ...dates, ...keys(held) });
  vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  const toast = vi.spyOn(app, '_toast');
  for (const body of [
    { ...keys(former), sentAt: now - 86_400_000 },
    { ...keys(held), sentAt: dates.requestedAt },
  ]) {
    await app._receiveContactRequest(id, body as ContactRequestBody);
    await app._receiveContactAccept(id, body as ContactAcceptBody);
  }
  expect(toast).not.toHaveBeenCalled();
  expect(app.contacts.get(id)).toMatchObject({ added: true, requestedAt: dates.requestedAt, ...keys(held) });
  await app._deleteContact(id);
});

// Each row gives the record here, what the other device tells, and what must be left, where
// undefined means no record. A removal counts by its request where both sides name one: sent at 1,
// it still parts when both hold 5e12, and an end of request 5 leaves request 6. Otherwise the
// dates decide, so a removal sent at 1 does not undo an acceptance of now. Blocks go by date
// alone: 6 wins over 5, and 4 does not. A block outlives the removal, with its mark that the
// server has yet to hear of it.
test.each<[string, Partial<Contact>, Partial<OwnContactBody>, Partial<Contact> | undefined]>([
  ['a removal parts', { added: true, addedAt: 1 }, {}, undefined],
  ['a removal from before they met anew does not part', { added: true, addedAt: Date.now() }, { sentAt: 1 }, { added: true }],
  [
    'a removal by a clock that is hours behind parts',
    { added: true, addedAt: Date.now(), requestedAt: 5e12 },
    { sentAt: 1, requestedAt: 5e12 },
    undefined,
  ],
  ['a refusal ends the request of', { incomingRequest: true, requestedAt: 5 }, { requestedAt: 5 }, undefined],
  ['a refusal leaves a later request of', { incomingRequest: true, requestedAt: 6 }, { requestedAt: 5 }, { requestedAt: 6 }],
  [
    'a block holds for',
    { added: true, blockedAt: 5, blockUnsent: true },
    { blocked: true, sentAt: 6 },
    { blocked: true, blockedAt: 6 },
  ],
  [
    'a removal from before he was blocked here leaves nothing but the block of',
    { added: true, addedAt: 1, blocked: true, blockedAt: 9e15 },
    {},
    { added: false, blocked: true },
  ],
  [
    'a removal leaves the block that the server has not heard of yet of',
    { added: true, addedAt: 1, blocked: true, blockedAt: 5, blockUnsent: true },
    {},
    { added: false, blocked: true, blockUnsent: true },
  ],
  ['a block from before he was freed here does not hold for', { blockedAt: 5 }, { blocked: true, sentAt: 4 }, { blockedAt: 5 }],
])('from another device of the account, %s somebody', async (_, fields, done, left) => {
  const who = 'kl-ABCD-2345';
  await app._putContact({ id: who, name: 'Dominique', avatar: null, bio: '', ...fields });
  // These spies only watch and replace nothing. What another device has told must not be sent on,
  // or the devices would answer each other's notices.
  const told = [vi.spyOn(app, '_emit'), vi.spyOn(app._net(), 'api')];
  // Keeps the server's list out of it, so that the outcome rests on the two sides' dates and
  // requests.
  vi.spyOn(app, '_recogniseAccepted').mockResolvedValue();
  await receiveEnd(app, app.me!.id, { kind: 'contact-remove', who, ...done });
  const stored = await db.get(STORES.CONTACTS, who);
  expect(stored).toEqual(left && expect.objectContaining(left));
  // `objectContaining` overlooks fields that the row does not name. Compared here, a block that
  // should be gone shows up, and so does a `blockUnsent` that the other device's block has
  // settled.
  expect([stored?.blocked, stored?.blockUnsent]).toEqual([left?.blocked, left?.blockUnsent]);
  for (const road of told) expect(road).not.toHaveBeenCalled();
  await app._deleteContact(who);
});

// Two ends of one relation arrive in turn: his own farewell, dated a day back like his acceptance,
// and then the user's removal, dated now. The second must be noted although the first has already
// ended the relation.
test('whoever leaves under an old date as he is removed, and asks again, gets nothing that waited for him', async () => {
  const { id, keys } = await Correspondent.of(app, 'Léo');
  const [signPub, ecdhPub, now] = [keys.sign.public, keys.ecdh.public, Date.now()];
  const addedAt = now - 86_400_000;
  await app._putContact({ id, name: 'Léo', avatar: null, bio: '', added: true, addedAt, requestedAt: addedAt, signPub, ecdhPub });
  await receiveEnd(app, id, { kind: 'contact-remove', sentAt: addedAt });
  await receiveEnd(app, app.me!.id, { kind: 'contact-remove', who: id, requestedAt: addedAt, sentAt: now });
  await app._receiveContactRequest(id, { kind: 'contact-request', signPub, ecdhPub } as ContactRequestBody);
  // He stands there as somebody who asks, and the parting is still known. The new request alone
  // must not cancel it.
  expect([app.contacts.get(id)?.incomingRequest, await hasParted(app, id, true)]).toEqual([true, true]);
  await app._deleteContact(id);
});

// His acceptance is dated 9e15, far ahead of the clock, so a removal dated now looks older than
// it, and the record holds no request to compare with the 5. The server's list, which names the
// parting, has to settle it.
test('whoever has accepted under a date that lies ahead is removed on the account’s other devices too', async () => {
  const id = 'kl-ABCD-2345';
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: true, addedAt: 9e15 });
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [], blocked: [], parted: [id], since: 5 });
  await receiveEnd(app, app.me!.id, { kind: 'contact-remove', who: id, requestedAt: 5, sentAt: Date.now() });
  // Waited for, because the answer comes from the server after `receiveEnd` has looked at the
  // dates.
  await eventually(() => expect(app.contacts.has(id)).toBe(false));
});

test('who has left while he was blocked is no contact any more once he is freed, on no device', async () => {
  const id = 'kl-ABCD-2345';
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true, addedAt: 1, requestedAt: 1, blocked: true });
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  // Freeing him succeeds, and the list fetched afterwards names him among those parted.
  vi.spyOn(app._net(), 'api').mockImplementation(async path =>
    path === '/api/block' ? { blocked: false } : { contacts: [], blocked: [], parted: [id], since: 5 },
  );
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('sent');
  await app.blockContact(id, false);
  const removal = [app.me!.id, 'contact-remove', expect.objectContaining({ who: id, requestedAt: 1 })];
  // The removal has to be the last letter to the user's own devices. It names the request dated 1,
  // by which they can recognise the relation it ends.
  await eventually(() => expect([app.contacts.has(id), emit.mock.lastCall]).toEqual([false, removal]));
});

// The record comes from a file and the server names a parting, which together would remove him.
// The acceptance still waiting in the outbox is what shows that the user has decided otherwise
// since.
test('somebody accepted without a connection stays a contact, though the server still names an earlier parting', async () => {
  const id = 'kl-ABCD-2345';
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true, addedAt: 9, requestedAt: 8, doubt: 'file' });
  const answer = { id: 'env_answer', peerId: id, type: 'contact-accept', refId: 'contact', chatId: null, msgId: null } as const;
  // Written straight into the store, as an acceptance made without a connection leaves it.
  await db.put(STORES.OUTBOX, { ...answer, createdAt: 9, attempts: 0 });
  app._mail.heritage = null; // the page was opened anew
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  vi.spyOn(app._net(), 'api').mockImplementation(async () => {
    // What is waiting has to be read before the list is asked for. Read after the answer, the
    // acceptance would already be gone from `waiting` and the old parting would count.
    app._mail.waiting.delete(answer.id); // which leaves at the same moment
    return { contacts: [], blocked: [], parted: [id], since: 5 };
  });
  await app._recogniseAccepted();
  expect(app.contacts.get(id)).toMatchObject({ added: true });
  await db.del(STORES.OUTBOX, answer.id);
  await app._deleteContact(id);
});

// The farewell waits in the outbox, and the record on the disk still says what it said before: an
// open request in one row, a contact in the other. Only `ended` shows that the user has finished
// with him.
test.each<[string, 'contact-reject' | 'contact-remove', Partial<Contact>]>([
  ['refused', 'contact-reject', { added: false, incomingRequest: true }],
  ['removed', 'contact-remove', { added: true }],
])('who was %s without a connection stays so when the page is opened anew, and once there is one', async (_, type, relation) => {
  const id = 'kl-ABCD-2345';
  const ended = { who: id, requestedAt: 8, sentAt: 9 };
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', requestedAt: 8, ...relation, ended });
  const farewell = { id: 'env_farewell', peerId: id, type, refId: 'contact', chatId: null, msgId: null } as const;
  await db.put(STORES.OUTBOX, { ...farewell, createdAt: 9, attempts: 0 });
  app.contacts.clear();
  app._mail.heritage = null;
  await app._loadContacts();
  // In the second row the disk says `added: true`, so the load itself has to apply the end. In the
  // first it has to keep the request from being shown again.
  expect([app.pendingRequests(), app.contacts.get(id)!.added]).toEqual([[], false]);

  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  vi.spyOn(app._net(), 'api').mockImplementation(async () => {
    app._mail.waiting.delete(farewell.id); // which leaves at the same moment
    // The server knows nothing of a parting, so what follows has to come from the end noted in the
    // record.
    return { contacts: [], blocked: [], parted: [], since: 5 };
  });
  await app._recogniseAccepted();
  // Only the account's own devices are told. His own farewell was already in the outbox, so a
  // second one to him would be too many.
  expect(emit.mock.calls).toEqual([[app.me!.id, 'contact-remove', expect.objectContaining(ended)]]);
  expect([app.contacts.has(id), await db.get(STORES.CONTACTS, id)]).toEqual([false, undefined]);
  await db.del(STORES.OUTBOX, farewell.id);
  await db.kvDel('contactsQuittes');
});

// This device still holds him as a contact, so his acceptance looks like that of a friend.
// Confirming him to the server on its strength would undo the removal made elsewhere.
test('whoever was removed on another device does not let himself in again through this one, which has not heard of it', async () => {
  const { id, keys } = await Correspondent.of(app, 'Léo');
  const [signPub, ecdhPub] = [keys.sign.public, keys.ecdh.public];
  await app._putContact({ id, name: 'Léo', avatar: null, bio: '', added: true, addedAt: 1, signPub, ecdhPub });
  const api = vi.spyOn(app._net(), 'api');
  await app._receiveContactAccept(id, { kind: 'contact-accept', name: 'Léo', signPub, ecdhPub });
  // Other calls may be made; only the one that enters a contact on the server must be missing.
  expect(api.mock.calls.map(([path]) => path)).not.toContain('/api/contacts');
  await app._deleteContact(id);
});

// The other device's notice alone does not make him a contact. The list from the server does, so a
// lost answer has to lead to another question.
test('whom another device has accepted is a contact here too, though the server’s answer gets lost once', async () => {
  const { id, keys } = await Correspondent.of(app, 'Dominique');
  const { public: ecdhPub } = keys.ecdh;
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', ecdhPub, incomingRequest: true });
  const listed = { contacts: [{ id, signPub: keys.sign.public, ecdhPub }] };
  // Fails the first question only, as a broken connection would; the next one gets the list.
  const lost = Object.assign(new Error('serveur injoignable'), { offline: true });
  vi.spyOn(app._net(), 'api').mockRejectedValueOnce(lost).mockResolvedValue(listed);
  // The kind is the same as for a removal. `hasAccepted` gives the notice the opposite sense, so
  // it has to be looked at before anything is ended.
  await receiveEnd(app, app.me!.id, { kind: 'contact-remove', hasAccepted: true, who: id, blocked: false, sentAt: Date.now() });
  await eventually(() => expect(app.contacts.get(id)?.added).toBe(true));
  await app._deleteContact(id);
});

// The same notice is heard twice. The first time it names the request held, 5, and parts them. The
// second time the two have met again a minute after its date, so neither its request nor its date
// fits any more.
test('a removal that another device tells again after a long absence does not part who have met anew at once', async () => {
  const [id, sentAt] = ['kl-ABCD-2345', Date.now()];
  const meet = (requestedAt: number) =>
    app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: true, addedAt: requestedAt, requestedAt });
  const hear = () => receiveEnd(app, app.me!.id, { kind: 'contact-remove', who: id, requestedAt: 5, sentAt });
  await meet(5);
  await hear();
  expect(app.contacts.has(id)).toBe(false);
  await meet(sentAt + 60_000);
  await hear();
  expect(app.contacts.has(id)).toBe(true);
  await app._deleteContact(id);
});

/**
 * Serves two rows below as the state before the check, and one of them as the state expected after
 * it.
 */
const asks = { added: false, incomingRequest: true };
// The columns are the record's fields, the server's answer, what is left, and the types of letters
// sent. Somebody from a file goes if he is missing from a list that names others, but not if the
// list is empty. With his record dated 5 and a server that remembers only the last day, he stays
// as well. A parting dated 6 ends a request dated 5 and leaves one dated 7. A missing block frees
// him only if it was made within the server's memory: now does, 5 does not.
test.each<[string, Partial<Contact>, object, Partial<Contact> | undefined, string[]]>([
  ['a contact that asks again is answered', { doubt: 'asks' }, { listed: true }, { added: true }, ['contact-accept']],
  ['who is blocked on the server is not', { doubt: 'asks' }, { listed: true, isBlocked: true }, { added: true }, []],
  ['who asks and is no contact there waits', { doubt: 'asks' }, {}, { added: false, incomingRequest: true }, []],
  ['of a file’s people one is blocked', { doubt: 'file' }, { listed: true, isBlocked: true }, { added: true, blocked: true }, []],
  ['of a file’s people one was removed', { doubt: 'file' }, { others: true }, undefined, []],
  ['of a file’s people the only one was removed', { doubt: 'file' }, { isParted: true }, undefined, []],
  [
    'of a file’s people one was freed',
    { doubt: 'file', blocked: true, blockedAt: Date.now() },
    { listed: true },
    { blocked: false },
    [],
  ],
  [
    'who was blocked before a loss of its data stays so',
    { doubt: 'file', blocked: true, blockedAt: 5 },
    {},
    { blocked: true },
    [],
  ],
  ['of a file’s people one was refused', { doubt: 'file', ...asks, requestedAt: 5 }, { partedAt: 6 }, undefined, []],
  ['of a file’s people one has asked again', { doubt: 'file', ...asks, requestedAt: 7 }, { partedAt: 6 }, asks, []],
  ['a list that names nobody removes nobody', { doubt: 'file' }, {}, { added: true }, []],
  ['a server that has lost its data since removes nobody', { doubt: 'file', addedAt: 5 }, { others: true }, { added: true }, []],
])('by the server’s list, %s', async (_, fields, answer, left, sent) => {
  const { listed, isBlocked, isParted, others, partedAt } = answer as Record<
    'listed' | 'isBlocked' | 'isParted' | 'others' | 'partedAt',
    true | undefined
  >;
  const id = 'kl-ABCD-2345';
  // The row's fields come last, so they can take back `added` and replace the date of now.
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: true, addedAt: Date.now(), ...fields });
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  // A second, unrelated contact makes the list one that has something to say, so that a missing
  // name means something.
  const contacts = [...(listed ? [{ id }] : []), ...(others ? [{ id: 'kl-ABCD-2346' }] : [])];
  // The server's memory starts a day ago. A record dated now falls within it, one dated 5 does
  // not.
  const since = Date.now() - 86_400_000;
  vi.spyOn(app._net(), 'api').mockResolvedValue({
    contacts,
    blocked: isBlocked ? [id] : [],
    parted: isParted || partedAt ? [id] : [],
    partedAt: partedAt && { [id]: partedAt },
    since,
  });
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  // A fresh allowance for each row, or answers spent in earlier tests could suppress the
  // 'contact-accept' that the first row expects.
  app._mail.relationAnswers = new Allowance(5, 60_000);
  await app._recogniseAccepted();
  const stored = await db.get(STORES.CONTACTS, id);
  expect(stored).toEqual(left && expect.objectContaining(left));
  // The doubt is settled in each row, also where nothing else changes, so the same question is not
  // put again at the next connection.
  expect([stored?.doubt, emit.mock.calls.map(([, type]) => type)]).toEqual([undefined, sent]);
  await app._deleteContact(id);
});

// None of the records carries a doubt, so the dates alone decide. All partings lie eight hours
// back. The first was added nine hours ago and goes, the second seven hours ago and stays. The
// third was added one minute before the parting and goes too, so even so small a distance counts.
test('whom another device has removed and told nobody of is no contact here for long; who was met anew since is, though a server restored from a copy has forgotten that', async () => {
  const [former, met, mistaken] = ['kl-ABCD-2345', 'kl-ABCD-2346', 'kl-ABCD-2347'] as const;
  const [hour, now] = [3_600_000, Date.now()];
  const parted = [former, met, mistaken];
  const add = (id: string, addedAt: number) => app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true, addedAt });
  // The last one was accepted by mistake, and removed a minute later
  await Promise.all([add(former, now - 9 * hour), add(met, now - 7 * hour), add(mistaken, now - 8 * hour - 60_000)]);
  const partedAt = Object.fromEntries(parted.map(id => [id, now - 8 * hour]));
  vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [], blocked: [], parted, partedAt, since: 5 });
  await serverContacts(app); // as the check of keys does at each connection
  await app._recogniseAccepted();
  expect([...app.contacts.keys()]).toEqual([met]);
  await app._deleteContact(met);
  await db.kvDel('contactsQuittes');
});

// The record has neither `addedAt` nor `requestedAt`, and the list is empty. Being missing from it
// proves nothing here, and the record must not even be written, or each connection would do so
// again.
test('no connection doubts a contact of whose acceptance no date is known, unless the server names a parting', async () => {
  const id = 'kl-ABCD-2345';
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true });
  vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [], blocked: [], parted: [], partedAt: {}, since: 5 });
  await serverContacts(app);
  const write = vi.spyOn(app, '_putContact');
  await app._recogniseAccepted();
  expect(write).not.toHaveBeenCalled();
  await app._deleteContact(id);
});

// Taken over as it was sent, the date would lie a day ahead. A removal made an hour from now would
// then look 23 hours older than the acceptance and would be passed over.
test('nobody dates his acceptance ahead, or a removal that this device was not told of would seem to come before it', async () => {
  const { id, keys } = await Correspondent.of(app, 'Dominique');
  vi.spyOn(app, '_emit').mockResolvedValue('mailbox');
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', outgoingRequest: true, ...keys });
  const body = { kind: 'contact-accept', name: 'Dominique', ...keys, sentAt: Date.now() + 86_400_000 };
  await app._receiveContactAccept(id, body as unknown as Received<ContactAcceptBody>);
  expect(app.contacts.get(id)).toMatchObject({ added: true });
  // The acceptance itself counts; only its date is held down to the present.
  expect(app.contacts.get(id)!.addedAt).toBeLessThanOrEqual(Date.now());
  await app._deleteContact(id);
});

// The two absences, six and eight days, lie on either side of the limit. The four people are one
// blocked, one freed, one of whom there is nothing to tell, and one who was removed and is also
// blocked and so has two ends to tell.
test('after an absence that the server’s memory does not bridge, the account’s devices tell each other with whom they have parted and whom they have blocked', async () => {
  const [blocked, freed, other, former] = ['kl-ABCD-2345', 'kl-ABCD-2346', 'kl-ABCD-2347', 'kl-ABCD-2348'];
  const parting = { who: former, requestedAt: 3, sentAt: 4 };
  // Put there directly, as a removal from before the absence would have left it.
  await db.kvSet('contactsQuittes', [parting]);
  const person = (id: string, fields: Partial<Contact>) =>
    app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: true, ...fields });
  await person(blocked, { blocked: true, blockedAt: 5 });
  await person(freed, { blocked: false, blockedAt: 6 });
  await person(other, {});
  await person(former, { added: false, outgoingRequest: true, blocked: true, blockedAt: 7 });
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('sent');
  // Only letters to the user's own account count; what goes to other people is left out.
  const told = () => emit.mock.calls.flatMap(([to, , body]) => (to === app.me!.id ? [body] : []));
  const ends = [
    { kind: 'contact-remove', ...parting },
    { kind: 'contact-remove', who: blocked, blocked: true, sentAt: 5 },
    { kind: 'contact-remove', who: freed, blocked: false, sentAt: 6 },
    { kind: 'contact-remove', who: former, blocked: true, sentAt: 7 },
  ];
  // Six days must cause no letters. There is no check in between, but the comparison below is of
  // the whole list, so a round told here would show up as extra entries.
  await db.kvSet(PULL_COMPLETE, Date.now() - 6 * 86_400_000);
  await app.pullMailbox();
  await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
  await app.pullMailbox();
  // First comes the question that this device asks because it was away, then what it knows itself:
  // partings before blocks. The freed person is told of as well, since another device may still
  // hold the old block.
  await eventually(() => expect(told()).toEqual([{ kind: 'contact-remove', wasAway: true }, ...ends]));
  const [question] = told();
  emit.mockClear();
  await receiveEnd(app, app.me!.id, question as OwnContactBody); // as another device reads it
  // The answer holds the ends but no question of its own, or two devices would go on asking each
  // other.
  await eventually(() => expect(told()).toEqual(ends));
  for (const id of [blocked, freed, other, former]) await app._deleteContact(id);
  await db.kvDel('contactsQuittes');
});

// The block was made an hour ago and the server's memory goes back a day, so the server must have
// known of it. That it no longer names it means the block has been ended elsewhere.
test('a block that the user has ended while this device slept is told to no other one', async () => {
  const [id, now] = ['kl-ABCD-2345', Date.now()];
  await app._putContact({ id, name: 'Noé', avatar: null, bio: '', added: true, blocked: true, blockedAt: now - 3_600_000 });
  const emit = vi.spyOn(app, '_emit').mockResolvedValue('sent');
  const blocks = () => emit.mock.calls.flatMap(([, , body]) => ('blocked' in body ? [body.blocked] : []));
  const api = vi.spyOn(app._net(), 'api').mockRejectedValue(new Error('offline'));
  await catchUpEnds(app);
  // Without the server's word the block may be out of date, so nothing is said about it yet.
  expect(blocks()).toEqual([]);
  api.mockResolvedValue({ contacts: [{ id }], blocked: [], since: now - 86_400_000 });
  // Makes the second round ask anew instead of relying on what the failed one left.
  app._mail.serverList = { askedAt: 0, answer: null, next: null };
  await catchUpEnds(app);
  // The other devices hear that he is free, not that he is blocked, and the record here follows
  // suit.
  expect([blocks(), app.contacts.get(id)?.blocked]).toEqual([[false], false]);
  await app._deleteContact(id);
});

// The server says that it met all four eight days ago. The first was removed here just now, after
// that, and stays out; the second is blocked. The third is unknown here and comes in. The fourth
// was removed nine days ago, a day before the meeting, so the old parting gives way.
test('who became a contact while this device slept for longer than the server remembers is one here too', async () => {
  const people = await Promise.all(['Léo', 'Lou', 'Noé', 'Zoé'].map(name => Correspondent.of(app, name)));
  const [removed, blocked, met, again] = people.map(({ id }) => id) as [string, string, string, string];
  const now = Date.now();
  // The last one was removed here, and met anew on another device
  await db.kvSet('contactsQuittes', [
    { who: removed, sentAt: now },
    { who: again, sentAt: now - 9 * 86_400_000 },
  ]);
  // Bound before the spy is set, so that paths other than the list still reach the real method.
  const api = app._net().api.bind(app._net());
  const metAt = now - 8 * 86_400_000;
  const contacts = people.map(({ id, keys }) => ({ id, metAt, signPub: keys.sign.public, ecdhPub: keys.ecdh.public }));
  vi.spyOn(app._net(), 'api').mockImplementation((path, ...rest) =>
    path === '/api/keys' ? Promise.resolve({ contacts, blocked: [blocked] }) : (api(path, ...rest) as any),
  );
  await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
  await app.pullMailbox();
  await eventually(() => expect(app.contacts.get(met)).toMatchObject({ name: 'Noé', added: true }));
  await eventually(() => expect(app.contacts.get(again)).toMatchObject({ name: 'Zoé', added: true }));
  // Undefined covers both outcomes that are allowed: no record at all, or one that does not make
  // him a contact.
  for (const id of [removed, blocked]) expect(app.contacts.get(id)?.added).toBeUndefined();
  // Another device, which was away as long, tells of a removal before that
  await app._putContact({ ...app.contacts.get(met)!, requestedAt: 5 });
  const sentAt = now - 9 * 86_400_000;
  // The removal names the request that the record holds, 5, but is dated nine days back, before
  // the meeting of eight days ago, so he has to stay.
  await receiveEnd(app, app.me!.id, { kind: 'contact-remove', who: met, requestedAt: 5, sentAt });
  expect(app.contacts.get(met)).toMatchObject({ added: true });
  for (const id of [met, again]) await app._deleteContact(id);
  await db.kvDel('contactsQuittes');
});

// The question to the directory is under way when the person's own keys arrive and are pinned. The
// answer has to be checked against the record as it is then, not as it was when the question left.
test('keys that someone has brought himself are not replaced by a late answer of the directory', async () => {
  const [id, own, named] = ['kl-ABCD-2345', { x: 'own' }, { x: 'named' }] as [string, PublicJwk, PublicJwk];
  let answer = (_profile: DirectoryProfile) => {};
  vi.spyOn(app, 'lookup').mockReturnValue(new Promise(resolve => (answer = resolve)));
  const sought = contactWithKeys(app, id);
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', signPub: own, ecdhPub: own, keyPinned: true });
  answer({ id, name: 'D', avatar: null, bio: '', handle: null, signPub: named, ecdhPub: named });
  // The caller who waited must also get the keys now held, or he would write to the person with
  // the others.
  expect(await sought).toMatchObject({ ecdhPub: own });
  expect(app.contacts.get(id)).toMatchObject({ signPub: own, ecdhPub: own });
  await app._deleteContact(id);
});

// The name is a blank, a zero-width space and a Hangul filler. `trim` takes away the blank alone,
// so a plain test for an empty name would let an invisible one through.
test('a stranger whom the directory names with blanks alone is called by his id', async () => {
  const id = 'kl-ABCD-2345';
  const profile = { id, name: ' \u200B\u3164', avatar: null, bio: '', handle: null, signPub: {}, ecdhPub: {} };
  vi.spyOn(app, 'lookup').mockResolvedValue(profile as unknown as DirectoryProfile);
  expect(await contactWithKeys(app, id)).toMatchObject({ name: id });
  await app._deleteContact(id);
});

// The answer must be about the id that was asked for, or a reply could put another person's keys
// under it. The second call shows that the comparison is made on the canonical form and not on the
// spelling typed.
test('the directory speaks of nobody but the person asked for', async () => {
  const other = { id: 'kl-WXYZ-6789', name: 'Dominique', ecdhPub: {} };
  vi.spyOn(app._net(), 'api').mockResolvedValue({ profile: other });
  await expect(app.lookup('kl-ABCD-2345')).rejects.toThrow('réponse du serveur illisible');
  expect(await app.lookup(' KL-wxyz-6789 ')).toBe(other);
});

// The name is empty, the picture is null and the bio is an object. None of the three is usable,
// and none may wipe out what is known.
test('a profile that is empty or no text leaves the name and the picture as they are', async () => {
  await app._putContact({ id: 'kl-ABCD-2345', name: 'Dominique', avatar: 'data:,', bio: 'Bonjour', added: true });
  const profile = { kind: 'profile', name: '', avatar: null, bio: { a: 1 } } as never;
  await app._receiveProfile('KL-ABCD-2345', profile);
  // The whole map is compared, so a second record under the other spelling of the id would be
  // noticed as well.
  expect([...app.contacts.values()]).toEqual([expect.objectContaining({ name: 'Dominique', avatar: 'data:,', bio: 'Bonjour' })]);
  await app._deleteContact('kl-ABCD-2345');
});

// An answer tied to a call is kept for that call: another one gets nothing and does not use it up,
// and it is still there a minute later. Once taken, it is gone.
test('the answer chosen on a notification is given to its own call, once, and not for long', () => {
  vi.useFakeTimers();
  app.setCallIntent('answer', 'appel');
  expect(app.takeCallIntent('autre')).toBeNull();
  vi.advanceTimersByTime(60_000);
  expect([app.takeCallIntent('appel'), app.takeCallIntent('appel')]).toEqual(['answer', null]);

  // These two name no call, so whichever comes next may take them. Merely opening the app
  // afterwards must not replace the decision to decline.
  app.setCallIntent('decline');
  app.setCallIntent('open');
  expect(app.takeCallIntent('appel')).toBe('decline');
  app.setCallIntent('decline');
  // Without a call to belong to, the answer lapses after 15 seconds, or a later call would be
  // declined by a choice made for an earlier one.
  vi.advanceTimersByTime(15_001);
  expect([app.takeCallIntent('appel'), app.pendingCallIntent]).toEqual([null, null]);
});

// Each answer bears the number of its request, so the ids show which request served whom.
test('one request for the contact list serves all who asked before it left; the next waits five seconds', async () => {
  vi.useFakeTimers();
  app._mail.serverList = { askedAt: 0, answer: null, next: null }; // nobody has asked before
  // The call is already counted when the implementation runs, so the first answer is 'kl-1'.
  const api = vi.spyOn(app._net(), 'api').mockImplementation(async () => ({ contacts: [{ id: `kl-${api.mock.calls.length}` }] }));
  const arrival = Date.now();
  const [first, second] = [serverContacts(app), serverContacts(app)];
  await vi.advanceTimersByTimeAsync(1);
  expect([...(await first).keys(), ...(await second).keys()]).toEqual(['kl-1', 'kl-1']);

  await vi.advanceTimersByTimeAsync(1000);
  // What this caller asks about arrived before the first request left, so the list in hand is
  // recent enough for it and no new request is needed.
  expect([...(await serverContacts(app, arrival)).keys()]).toEqual(['kl-1']);
  const later = serverContacts(app);
  // After 1 + 1000 + 3900 ms, 4901 in all, the second request has not left yet. The 200 ms that
  // follow pass the five seconds.
  await vi.advanceTimersByTimeAsync(3900);
  expect(api).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(200);
  expect([...(await later).keys()]).toEqual(['kl-2']);
});

test('who asks under an invisible name stands there with his id, and without a photo while too many ask', async () => {
  vi.spyOn(app, '_emit').mockResolvedValue('sent');
  const avatar = 'data:image/png;base64,AAAA';
  const ask = async () => {
    const { id, keys } = await Correspondent.of(app, 'Dominique');
    // Makes sure that the request comes from somebody who has no record here.
    await app._deleteContact(id);
    const body = { kind: 'contact-request', name: ' \u200b\u3164', avatar, signPub: keys.sign.public, ecdhPub: keys.ecdh.public };
    await app._receiveContactRequest(id, body as ContactRequestBody);
    const contact = app.contacts.get(id)!;
    return [contact.name === id, contact.avatar];
  };
  expect(await ask()).toEqual([true, avatar]);
  // Fifty more who ask, put into the map only. With the first one that makes 51, and the next
  // newcomer's photo is no longer kept.
  const others = Array.from({ length: 50 }, (_, n) => `kl-AAAA-${n}`);
  for (const id of others) app.contacts.set(id, { id, name: id, incomingRequest: true } as Contact);
  expect(await ask()).toEqual([true, null]);
  const [last] = app.pendingRequests().slice(-1);
  // A profile sent afterwards must not bring in the photo that the request was denied.
  await app._receiveProfile(last!.id, { kind: 'profile', avatar });
  expect(last!.avatar).toBeNull();
  const classmate = { id: 'kl-ABCD-2345', name: 'Dominique' } as Contact; // known by a group, and asks for nothing
  await app._putContact(classmate);
  await app._receiveProfile(classmate.id, { kind: 'profile', avatar });
  // The limit holds for those who ask. Somebody without an open request gets his photo although as
  // many are waiting.
  expect(classmate.avatar).toBe(avatar);
  await app._deleteContact(classmate.id);

  // Accepted without a network, or on another device: the photo comes with the next connection
  const lookup = vi.spyOn(app, 'lookup').mockRejectedValue(new Error('offline'));
  await app.acceptContact(last!.id);
  // Accepting him looks for the photo at once. The failure is borne: he is accepted, the photo
  // stays missing and can be fetched later.
  expect([last!.avatar, lookup.mock.calls.length]).toEqual([null, 1]);
  lookup.mockResolvedValue({ id: last!.id, avatar } as DirectoryProfile);
  await app._bringPhotos();
  await app._bringPhotos();
  // Two rounds, but only one more lookup: the second finds the photo in place and asks for
  // nothing.
  expect([last!.avatar, lookup.mock.calls.length]).toEqual([avatar, 2]);
  expect(await db.get(STORES.CONTACTS, last!.id)).toMatchObject({ avatar });
  await app._deleteContact(last!.id);
  for (const { id } of app.pendingRequests()) await app._deleteContact(id);
});
