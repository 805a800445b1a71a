/*
 * Drives the library of a group from both sides: this account acts through the App's own methods,
 * while lists of others are signed with their keys and handed straight to the method that receives
 * them. A replaced `_emit` notes what would leave in `sent`, so that tests can count and read it.
 * One App serves all tests, therefore its stores and its memory are emptied before each. Sending
 * and clean-up may end after the call that caused them, which is why many checks wait with
 * `eventually`.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../../tests/support/correspondent.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { exactly, manifesteValide, manifesteVide } from '../../groups/bibliotheque.ts';
import { signerBibliotheque } from '../../groups/groupe.ts';
import type { GroupState, GroupSyncBody, LibraryEntry, LibraryManifest } from '../../groups/types.ts';
import { db, STORES } from '../../transport/db.ts';
import { TAILLE_BLOC } from '../../transport/depot.ts';
import { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { GroupRoom } from './group-room.ts';

/** The account of this device, on the real server. Ben is in its group, Eve is not. */
let app: App;
let ben: Correspondent;
let eve: Correspondent;
let chat: Chat;
/** What left, with its recipient. */
let sent: [string, LibraryManifest][];

// `_emit` is replaced after the three have met, so nothing of that meeting is caught here; `sent`
// has no array yet and gets one before each test.
beforeAll(async () => {
  app = new App();
  [ben, eve] = await Correspondent.meet(app, 'Ben', 'Eve');
  app._emit = async (id, _type, body) => {
    // Bodies without a manifest are noted too, with undefined in its place: whoever counts lists
    // must filter those out.
    sent.push([id, (body as GroupSyncBody & { manifest: LibraryManifest }).manifest]);
    return 'sent';
  };
});
// The App outlives each test, so clearing the database is not enough: chats, the count of file
// bytes and what the group room holds, such as its doubtful messages, live in memory. The old room
// is stopped while it can still be reached.
beforeEach(async () => {
  for (const store of [STORES.CHATS, STORES.MESSAGES, STORES.FILES, STORES.DEPOTS]) await db.clear(store);
  app.chats.clear();
  app._octetsFichiers = 0;
  app._forgetMail();
  app._groups.stop();
  app._groups = new GroupRoom();
  // Ben alone leads the group, and this account is a plain member. Tests on rights build on that,
  // and those that need more push this account into `admins` themselves.
  chat = app._ensureGroupChat({ groupId: 'g_1', members: [app.me!.id, ben.id], admins: [ben.id] });
  sent = [];
});

const pdf = (text: string, name = 'partiel.pdf') => new File([text], name, { type: 'application/pdf' });
const names = () => app.bibliothequeDe(chat.id).entries.map(({ name }) => name);
const notes = async () => (await db.getAll(STORES.MESSAGES)).map(({ text }) => text).sort();
const jobs = () => db.getAll(STORES.DEPOTS);
const fileCount = () => db.count(STORES.FILES);

/** An entry as any member can write one by hand. */
const entry = (id: string, fields: Partial<LibraryEntry> = {}): LibraryEntry => ({
  id,
  blobId: 'ab'.repeat(16),
  name: id,
  mime: 'application/pdf',
  size: 10,
  sha256: 'cd'.repeat(32),
  cle: `${'A'.repeat(43)}=`,
  nbBlocs: 1,
  tailleBloc: TAILLE_BLOC,
  subject: '',
  type: 'td',
  tags: [],
  author: ben.id,
  ts: Date.now() + 1,
  pinned: false,
  ...fields,
});

/** Has someone send a list that he signed. */
async function receive(fields: Partial<LibraryManifest>, from = ben, keys = from.keys): Promise<void> {
  // The given fields replace the defaults before the signature is made, so it covers them: an odd
  // list is refused for what it says. `keys` is apart from `from`, for a list in one person's name
  // with another's signature.
  const made = { ...manifesteVide('g_1'), updatedAt: Date.now(), updatedBy: from.id, ...fields };
  const manifest = await signerBibliotheque(made, keys.sign.private, from.id);
  await app._receiveGroupSync(from.id, { kind: 'group-sync', action: 'library-update', groupId: 'g_1', manifest });
}

test('a document is on the server before it is listed, and is then at hand without network', async () => {
  const steps: number[] = [];
  const added = await app.ajouterRessource(
    chat.id,
    pdf('sujet'),
    { type: 'annales', subject: 'Analyse' },
    { onProgress: p => steps.push(p) },
  );
  expect(added).toMatchObject({ name: 'partiel.pdf', size: 5, type: 'annales', author: app.me!.id });
  // Five bytes fit into one block, so progress is told once, as complete.
  expect(steps).toEqual([1]);
  await eventually(() => expect(sent).toEqual([[ben.id, app.bibliothequeDe(chat.id)]]));
  expect(await notes()).toEqual(['Ana a ajouté « partiel.pdf » à la bibliothèque']);
  // No upload job is left, one file is kept, and the byte count equals the size of 'sujet'.
  expect([await jobs(), await fileCount(), app._octetsFichiers]).toEqual([[], 1, 5]);

  // With the local copy gone, the text can come from the server only. Two downloads at once must
  // both succeed, yet be announced once.
  await db.clear(STORES.FILES);
  const heard = vi.fn();
  app.addEventListener('library', heard);
  const files = await Promise.all([1, 2].map(() => app.telechargerRessource(chat.id, added.id)));
  expect(await Promise.all(files.map(file => file.text()))).toEqual(['sujet', 'sujet']);
  expect(heard).toHaveBeenCalledOnce();
  expect(await app.estRessourceTelechargee(added.id, added.sha256)).toBe(true);
  expect(await jobs()).toEqual([]);

  await app.retirerRessource(chat.id, added.id);
  expect([names(), await fileCount()]).toEqual([[], 0]);
  await expect(app.retirerRessource(chat.id, added.id)).rejects.toThrow('entree_inconnue');
});

test('who opens the phone and adds a document at once is told that others have filled the library meanwhile', async () => {
  const isOnline = vi.spyOn(app._net(), 'isOnline', 'get').mockReturnValue(true);
  // Anything but null here means that the mailbox has not been caught up with; the addition has to
  // wait for that.
  app._mail.behindSince = 0;
  // The expectation is attached before the wait, or a rejection in the meantime would count as
  // unhandled.
  const adding = expect(app.ajouterRessource(chat.id, pdf('sujet'), { type: 'td' })).rejects.toThrow('bibliotheque_pleine');
  // Gives the addition time to begin while the library is still empty: had it not waited for the
  // mailbox, it would succeed now.
  await new Promise(resolve => setTimeout(resolve, 500));
  await receive({ version: 1, entries: Array.from({ length: 300 }, (_, at) => entry(`lib_${at}`)) });
  app._mail.behindSince = null;
  await adding;
  isOnline.mockRestore();
});

test('documents of whoever has filled the library and is gone give way to those of who leads the group', async () => {
  // Ben is the author of 0 to 199, somebody unknown to the group of 200, and Eve, who is no member
  // here, of 201 to 299.
  const authorOf = (at: number) => (at < 200 ? ben.id : at < 201 ? 'kl-GONE-2222' : eve.id);
  await receive({ version: 1, entries: Array.from({ length: 300 }, (_, at) => entry(`lib_${at}`, { author: authorOf(at) })) });
  const add = () => app.ajouterRessource(chat.id, pdf('sujet'), { type: 'td' });
  await expect(add()).rejects.toThrow('bibliotheque_pleine');
  chat.admins!.push(app.me!.id);
  await add();
  // 298 of the 300 old documents and the new one make 299. The addition that failed for a plain
  // member succeeds for an admin.
  expect([names().length, names().at(-1)]).toEqual([299, 'partiel.pdf']);
  await eventually(() => expect(sent.at(-1)![1].removed).toContain('lib_201'));
});

test('nobody fills the library for good with documents in the name of somebody who stays', async () => {
  // Eve has to be a member, or her list would not be taken at all.
  chat.members.push(eve.id);
  chat.admins!.push(app.me!.id);
  await receive({ version: 1, entries: Array.from({ length: 300 }, (_, at) => entry(`lib_${at}`)) }, eve);
  const add = () => app.ajouterRessource(chat.id, pdf('sujet'), { type: 'td' });
  await add();
  // 270 of the 300 that Eve listed in Ben's name remain, plus the new one.
  expect(names()).toHaveLength(271);
  // 271 and 29 fill the library to 300 again, this time with entries marked as hearsay, which must
  // give way as well.
  const more = Array.from({ length: 29 }, (_, at) => ({ ...entry(`lib_former${at}`), hearsay: true as const }));
  chat.library = { ...chat.library!, entries: [...chat.library!.entries, ...more] }; // as former versions have taken it
  await add();
  expect(names().filter(name => name === 'partiel.pdf')).toHaveLength(2);
});

test('a library in which a former version has kept removals at length takes documents again', async () => {
  // Each of the 300 removals carries three strings of 300 characters, 270,000 in all, while no
  // document is listed: the removals alone could take up the room.
  const removedBy = Object.fromEntries(
    Array.from({ length: 300 }, (_, at) => [`lib_${at} ${ben.id}`, Array(3).fill('x'.repeat(300))]),
  );
  chat.library = { ...app.bibliothequeDe(chat.id), removed: Object.keys(removedBy), removedBy };
  await app.ajouterRessource(chat.id, pdf('sujet'), { type: 'td' });
  expect(names()).toEqual(['partiel.pdf']);
});

test('what cannot join the library leaves nothing behind', async () => {
  // Only a size, without content: the limit has to be checked before anything is read, and the
  // test needs no 50 MiB in memory. The size used below is one byte more than that.
  const file = (size: number) => ({ size, type: '', name: 'x' }) as unknown as Blob;
  const refused: [Blob, string, string][] = [
    [pdf(''), 'td', 'fichier_absent'],
    [file(52_428_801), 'td', 'fichier_trop_gros'],
    [pdf('x'), 'livre', 'type_invalide'],
  ];
  for (const [blob, type, why] of refused) await expect(app.ajouterRessource(chat.id, blob, { type })).rejects.toThrow(why);
  await expect(app.ajouterRessource('grp_?', pdf('x'), { type: 'td' })).rejects.toThrow('groupe inconnu');
  await receive({ version: 1, entries: Array.from({ length: 300 }, (_, at) => entry(`lib_${at}`)) });
  await expect(app.ajouterRessource(chat.id, pdf('x'), { type: 'td' })).rejects.toThrow('bibliotheque_pleine');
  await expect(app.retirerRessource(chat.id, 'lib_7')).rejects.toThrow('droit_insuffisant');
  // After all refusals there is no job and no file, and the version is still that of Ben's list.
  expect([await jobs(), await fileCount(), app.bibliothequeDe(chat.id).version]).toEqual([[], 0, 1]);
});

test.each([true, false])(
  'what an admin removes before a device has read its mailbox counts once it is known that he leads the group still: %s',
  async stays => {
    chat.members.push(eve.id);
    chat.admins!.push(eve.id);
    await receive({ version: 1, entries: [entry('lib_eve', { author: eve.id })] }, eve);
    // From here on the device counts as behind with its mailbox, so Ben's removal cannot be
    // applied at once: he may have lost his role in news not read yet.
    app._mail.behindSince = performance.now();
    await receive({ version: 2, removed: ['lib_eve'] });
    // Eve's update decides it: with Ben among the members his removal counts and the list ends
    // empty, without him `lib_eve` stays.
    const members = [app.me!.id, eve.id, ...(stays ? [ben.id] : [])];
    await app._receiveGroupUpdate(eve.id, { kind: 'group-update', action: 'update', groupId: 'g_1', members, setAt: Date.now() });
    app._mail.behindSince = null;
    await app._catchUpGroups(0);
    await eventually(() => expect(app._groups.doubtful.size).toBe(0));
    // An empty turn in the library's own queue: it lets work queued there earlier finish before
    // the names are read.
    await app._groups.turns.inOrder(`${chat.id} bibliotheque`, async () => {});
    await eventually(() => expect(names()).toEqual(stays ? [] : ['lib_eve']));
  },
);

test('whoever comes in gets the library, signed by the one who let him in, without what concerns his device alone', async () => {
  await receive({ version: 3, entries: [entry('lib_ben')] });
  // Written into this device's own copy by hand; it must not leave with the list that Eve gets.
  Object.assign(chat.library!.entries[0]!, { deniedBy: eve.id });
  await app.addGroupMembers(chat.id, [eve.id]);
  const manifests = sent.filter(([, manifest]) => manifest);
  // The list is passed on, not changed: version and `updatedBy` stay Ben's, and only the signer is
  // new.
  expect(manifests).toEqual([[eve.id, expect.objectContaining({ version: 3, signer: app.me!.id, updatedBy: ben.id })]]);
  expect(manifests[0]![1].entries[0]).not.toHaveProperty('deniedBy');
});

test('two documents added at once are both listed', async () => {
  await Promise.all(['a', 'b', 'c'].map(name => app.ajouterRessource(chat.id, pdf(name, name), { type: 'td' })));
  expect(names().sort()).toEqual(['a', 'b', 'c']);
  // Three additions give three versions: none may start from a list that lacks the one before.
  expect(app.bibliothequeDe(chat.id).version).toBe(3);
});

test('documents add up as long as there is room, and what was removed stays away', async () => {
  const mine = await app.ajouterRessource(chat.id, pdf('x', 'mine'), { type: 'td' });
  const other = await app.ajouterRessource(chat.id, pdf('y', 'other'), { type: 'td' });
  await app.retirerRessource(chat.id, other.id);
  // Two additions and one removal. Waiting for all three here keeps the final count of four
  // meaningful.
  await eventually(() => expect(sent).toHaveLength(3));
  // Ben's list lacks `mine` and still has `other`: the first must survive the merge, the second
  // must not return.
  await receive({ version: 4, entries: [entry('lib_ben'), other] });
  expect(names()).toEqual(['mine', 'lib_ben']);
  const flood = (letter: string, fields = {}) => Array.from({ length: 300 }, (_, n) => entry(`lib_${letter}${n}`, fields));
  // Entries as bulky as possible once written out: 'é' takes two bytes in UTF-8, and JSON writes
  // the control character as six. The library thus meets its limit in size as well as in number.
  const long = { name: 'é'.repeat(120), subject: '\u0001'.repeat(40), tags: Array.from('abcdefgh', tag => tag.repeat(24)) };
  await receive({ version: 5, entries: flood('a', long).slice(0, 250) });
  // 250 new ones join the two that were there. The next 250 would make 502, so part of them has to
  // stay out.
  expect(names()).toHaveLength(252);
  await receive({ version: 6, entries: flood('b', long).slice(0, 250) });
  // An empty array means no fault found: what the merge leaves must still be a list that others
  // accept.
  expect(manifesteValide(await app._signerManifeste(app.bibliothequeDe(chat.id)))).toEqual([]);
  await receive({ version: 7, entries: flood('c') });
  expect(names().slice(0, 2)).toEqual(['mine', 'lib_ben']);
  expect(names().length).toBeLessThanOrEqual(300);
  await receive({ version: 8, removed: [mine.id] }); // Ben leads the group
  expect(names()[0]).toBe('lib_ben');
  await eventually(() => expect(sent).toHaveLength(4)); // Ben was told once what fills the list
});

test('whoever acts on an old list gets the newest from the one who signed it, a few times a minute', async () => {
  await receive({ version: 3, entries: [entry('lib_ben')] });
  await receive({ version: 1 });
  // The newest list is Ben's own, so this device does not answer for it. After the addition below
  // it has signed version 4 itself, and does.
  expect(sent).toEqual([]);
  await app.ajouterRessource(chat.id, pdf('x', 'mine'), { type: 'td' });
  await eventually(() => expect(sent).toHaveLength(1));
  sent = [];
  for (let times = 0; times < 9; times++) await receive({ version: 1 });
  // Nine outdated lists, five answers: the rest are held back.
  await eventually(() => expect(sent).toHaveLength(5));
  expect(sent[0]).toEqual([ben.id, expect.objectContaining({ version: 4, signer: app.me!.id })]);
});

test('nobody else, no other signature and no impossible entry changes the library', async () => {
  await receive({ version: 2, entries: [entry('lib_1')] });
  const next = { version: 3, entries: [entry('lib_2')] };
  await receive(next, eve);
  // Ben's name with Eve's signature.
  await receive(next, ben, eve.keys);
  await receive({ ...next, groupId: 'g_2' });
  await receive({ ...next, entries: [entry('lib_2', { cle: '?' })] });
  // Only admins may now change the library, and `roles` gives Ben no such role.
  chat.state = { owner: app.me!.id, roles: {}, permissions: { libraryRoles: ['admin'] } } as unknown as GroupState;
  await receive(next);
  expect(names()).toEqual(['lib_1']);
  delete chat.state;
  // The same content is taken once the state is gone, which shows that the refusals above were not
  // due to the entry itself.
  await receive(next);
  expect(names()).toEqual(['lib_1', 'lib_2']);
});

test('an entry opens no file but its own', async () => {
  await db.putFile('att_photo', new Blob(['photo']));
  const mine = await app.ajouterRessource(chat.id, pdf('x', 'mine'), { type: 'td' });
  const fake = entry(mine.id, { name: 'fake' }); // whoever leads the group may remove a document, and take its id
  const entries = [entry('att_photo'), fake, entry('lib_far', { tailleBloc: 5 })];
  // `exactly` names this very document and not just its id, so another entry under the same id can
  // be listed in the same step.
  await receive({ version: 2, entries, removed: [exactly(mine)] });
  expect(names()).toEqual(['fake', 'lib_far']);
  // A file is stored under that id, but its hash is not the one the new entry gives, so it does
  // not count as downloaded.
  expect(await app.estRessourceTelechargee(fake.id, fake.sha256)).toBe(false);
  await expect(app.telechargerRessource(chat.id, 'lib_far')).rejects.toThrow('entree_invalide');
});

test('no other group takes the file of a document away by listing one under its id', async () => {
  const mine = await app.ajouterRessource(chat.id, pdf('x', 'mine'), { type: 'td' });
  // Both ways in which a document leaves the other group: removed singly, or gone with the
  // conversation.
  for (const end of [(id: string) => app.retirerRessource(id, mine.id), (id: string) => app.deleteChat(id)]) {
    const other = app._ensureGroupChat({ groupId: 'g_2', members: [app.me!.id, ben.id], admins: [app.me!.id] });
    other.library = { ...manifesteVide('g_2'), entries: [entry(mine.id)] };
    await end(other.id);
    expect(await app.estRessourceTelechargee(mine.id, mine.sha256)).toBe(true);
  }
});

test('the file of a document stays when one of another group is downloaded under its id', async () => {
  const mine = await app.ajouterRessource(chat.id, pdf('x', 'mine'), { type: 'td' });
  const other = app._ensureGroupChat({ groupId: 'g_2', members: [app.me!.id, ben.id], admins: [app.me!.id] });
  const fake = await app.ajouterRessource(other.id, pdf('y', 'fake'), { type: 'td' });
  // Keeps the blob, key and hash of the second document and changes the id alone, so the download
  // works and meets the stored file of the first.
  other.library = { ...other.library!, entries: [{ ...fake, id: mine.id }] };
  expect(await (await app.telechargerRessource(other.id, mine.id)).text()).toBe('y');
  expect(await app.estRessourceTelechargee(mine.id, mine.sha256)).toBe(true);
});

test('a newcomer hears nothing of what was there before him, and no list uses the numbers up', async () => {
  await receive({ version: Number.MAX_SAFE_INTEGER, entries: [entry('lib_old', { ts: chat.createdAt - 1 })] });
  // The entry is older than the chat, hence no note. The version is cut to 10,000: from the
  // highest safe integer, counting up by one would soon stop giving distinct numbers.
  expect([names(), await notes(), app.bibliothequeDe(chat.id).version]).toEqual([['lib_old'], [], 10_000]);
});

test('the upload of a page that was closed is given up after a day, unless its document is listed', async () => {
  const { blobId } = await app.ajouterRessource(chat.id, pdf('x'), { type: 'td' });
  const job = { classe: 'bibliotheque', attachmentId: 'att_1', chatId: chat.id, msgId: null, etat: 'envoi' } as const;
  const begun = (id: string, hours: number) =>
    db.put(STORES.DEPOTS, { ...job, id, cree: Date.now() - hours * 3_600_000 } as never);
  // The job is past a day, but its document is listed: the job goes, while the blob must stay on
  // the server, as the HEAD request checks at the end.
  await begun(blobId, 25);
  await begun('0'.repeat(32), 25);
  await begun('1'.repeat(32), 23);
  // As long as a job waits, its attachment counts as referenced.
  expect((await app._fichiersReferencees()).has('att_1')).toBe(true);
  expect(await app.reprendreDepots()).toBe(0);
  expect((await jobs()).map(({ id }) => id)).toEqual(['1'.repeat(32)]);
  const answer = await app._net().brut(`/api/blobs/${blobId}`, { method: 'HEAD', token: app.token });
  expect(answer.ok).toBe(true);
});

test('a library is found again, also in the record in which former versions kept it, and goes with its conversation', async () => {
  const again = async () => {
    await app._loadChats();
    return names();
  };
  await receive({ version: 1, entries: [entry('lib_1')] });
  const record = async () => (await db.get(STORES.CHATS, chat.id))!;
  // Taken while the library is still inside the chat's record; it serves below as a record of a
  // former version.
  const former = await record();
  expect(await again()).toEqual(['lib_1']);
  await eventually(async () => {
    await app._persistChat(app.chats.get(chat.id)!);
    expect((await record()).library).toBeUndefined(); // written apart, and no more with each message
  });
  expect(await again()).toEqual(['lib_1']);
  // Loading builds the chats anew, so the variable has to be renewed.
  chat = app.chats.get(chat.id)!;
  await receive({ version: 2, entries: [entry('lib_2')] });
  expect(await again()).toEqual(['lib_1', 'lib_2']);
  await app._persistChat(app.chats.get(chat.id)!);
  await app.deleteChat(chat.id);
  await app._persistChat(app._ensureGroupChat({ groupId: 'g_1' })); // it is back with its next message
  expect(await again()).toEqual(['lib_1', 'lib_2']);
  // The old record brings back `lib_1` from its library and `lib_dropped` from the memory of lost
  // entries; `lib_2`, which it never had, is not found.
  await db.put(STORES.CHATS, { ...former, libraryMemory: { lost: [entry('lib_dropped')] } } as Chat);
  expect(await again()).toEqual(['lib_1', 'lib_dropped']);
  await app.deleteChat(chat.id);
  // Put straight into the store and without a library of its own, the record finds none: nothing
  // was left behind when the conversation was deleted.
  await db.put(STORES.CHATS, { ...former, library: undefined });
  expect(await again()).toEqual([]);
});
