/*
 * Seals envelopes in the name of several correspondents, hands them straight to one `App`, and
 * checks which of them alter its copy of a group. The setup brings that app to a known point: a
 * group led by Ben, two signed states one above the other, a library with one entry and one text
 * message. Each row of the table then sends something, and a snapshot from before is compared with
 * one from after. All tests share one app and one database and depend on their order: the last
 * ones use messages and lists that earlier rows left waiting.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../../tests/support/correspondent.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { manifesteVide } from '../../groups/bibliotheque.ts';
import { creerEtatGenesis } from '../../groups/genesis.ts';
import { etatSuivant, formeSigneeBibliotheque, formeSigneeEtat, signerBibliotheque, signerEtat } from '../../groups/groupe.ts';
import { messageInvitation } from '../../groups/invitations.ts';
import type { GroupState, LibraryEntry, LibraryManifest } from '../../groups/types.ts';
import { keyThumbprint, sign } from '../../transport/crypto.ts';
import { db, STORES } from '../../transport/db.ts';
import { TAILLE_BLOC } from '../../transport/depot.ts';
import { type EnvelopeType, T } from '../../transport/protocol.ts';
import { App } from '../store.ts';
import type { Contact } from '../types.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

const GROUP = 'g_1';
const CHAT = `grp_${GROUP}`;

/** The account of this device is a plain member of a group of Ben's. Everybody is a contact; Eve has never been a member. */
let app: App;
let people: Record<'ben' | 'moderator' | 'member' | 'demoted' | 'removed' | 'eve', Correspondent>;
/** The version before the one held: there `demoted` led the group and `removed` was in it. */
let former: GroupState;
/**
 * The cases count their versions from this state, because `next` builds on it. The last test
 * replaces it, as the group has moved on by then.
 */
let held: GroupState;
let library: LibraryManifest;

const hear = async (from: Correspondent, type: EnvelopeType, body: object) =>
  app._onEnvelope(await from.seal(type, { groupId: GROUP, ...body }));
/**
 * The one who seals the envelope and the one who signed the state inside need not be the same, so
 * a case can let somebody pass on the version of another.
 */
const sendState = (from: Correspondent, etat: GroupState) =>
  hear(from, T.GROUP_SYNC, { kind: 'group-sync', action: 'state', etat });
const sendLibrary = (from: Correspondent, manifest: LibraryManifest) =>
  hear(from, T.GROUP_SYNC, { kind: 'group-sync', action: 'library-update', manifest });

/**
 * Signs a successor of `held` as `by`. The version is first set to one below the wanted one,
 * because the step to the next state adds one: for 40 it starts from 39.
 */
const next = (by: Correspondent, changes: Partial<GroupState>, version = held.version + 1) =>
  signerEtat(etatSuivant({ ...held, version: version - 1 }, changes, { par: by.id }), by.keys.sign.private, by.id);
/**
 * The roles of `held` stay and one admin is added, so the state differs from the held one in that
 * alone. The person given is the one raised, not necessarily the signer: the moderator cases raise
 * `member`.
 */
const leading = (by: Correspondent) => ({ roles: { ...held.roles, [by.id]: 'admin' as const } });

/**
 * `fields` comes last and so replaces the defaults. Without it the hash begins with `c`, which is
 * how a swapped file shows in the snapshot: `lib_1 c` would turn into `lib_1 e`.
 */
const entry = (id: string, fields: Partial<LibraryEntry> = {}): LibraryEntry => ({
  ...{ id, name: id, mime: 'application/pdf', size: 10, subject: '', type: 'td', tags: [], pinned: false },
  ...{ blobId: 'ab'.repeat(16), sha256: 'cd'.repeat(32), cle: `${'A'.repeat(43)}=`, nbBlocs: 1, tailleBloc: TAILLE_BLOC },
  ...{ author: people.ben.id, ts: 1, ...fields },
});
const list = (by: Correspondent, fields: Partial<LibraryManifest>) =>
  signerBibliotheque(
    { ...manifesteVide(GROUP), updatedAt: Date.now(), updatedBy: by.id, signer: by.id, ...fields },
    by.keys.sign.private,
  );

beforeAll(async () => {
  app = new App();
  const names = ['ben', 'moderator', 'member', 'demoted', 'removed', 'eve'] as const;
  const met = await Correspondent.meet(app, ...names);
  people = Object.fromEntries(names.map((name, n) => [name, met[n]!])) as typeof people;
  // Whatever the app sends goes nowhere and counts as sent, so its questions and answers reach
  // nobody during the tests.
  app._emit = async () => 'sent';
  for (const { id, keys } of met) {
    const card = { id, name: id, signPub: keys.sign.public, ecdhPub: keys.ecdh.public };
    await app._putContact({ ...card, added: true } as Contact);
  }
  const { ben, moderator, member, demoted, removed } = people;
  const founders = [ben, moderator, member, demoted, removed];
  const keys = Object.fromEntries(
    await Promise.all(founders.map(async one => [one.id, await keyThumbprint(one.keys.sign.public)])),
  );
  // This device's account is no `Correspondent`, so its fingerprint comes from the app. It has to
  // be in before the genesis, because the keys of this object are also the list of members.
  keys[app.me!.id] = (await app._empreinteDe(app.me!.id))!;
  const first = creerEtatGenesis({ groupId: GROUP, owner: ben.id, members: Object.keys(keys), keys, name: 'Classe' });
  const roles = { [moderator.id]: 'moderator', [demoted.id]: 'admin' } as const;
  former = await signerEtat(etatSuivant(first, { roles }, { par: ben.id }), ben.keys.sign.private);
  // Leaving `demoted` out of the roles makes him a plain member, while `removed` drops out of the
  // list of members altogether.
  const rest = { members: former.members.filter(id => id !== removed.id), roles: { [moderator.id]: 'moderator' } as const };
  held = await signerEtat(etatSuivant(former, rest, { par: ben.id }), ben.keys.sign.private);

  await hear(ben, T.GROUP_UPDATE, { kind: 'group-update', action: 'create', members: former.members, admins: [ben.id] });
  // The order counts: sent after `held`, `former` would be an old version and be ignored.
  for (const etat of [former, held]) await sendState(ben, etat);
  // A local file whose id a member later claims for a library entry.
  await db.putFile('att_photo', new Blob(['photo']));
  // Version 2 leaves room below for an older list, version 1, and above for newer ones from 3 on.
  library = await list(ben, { version: 2, entries: [entry('lib_1')] });
  await sendLibrary(ben, library);
  await hear(ben, T.MESSAGE, { kind: 'text', msgId: 'm_1', text: 'vrai' });
});

/** What must not change, whatever the others seal. */
async function shown() {
  // The signature stands for the whole state, since another accepted version carries another one.
  // Name, members and admins are read from the chat as well, because they are kept beside the
  // state and could change without it.
  const { state, members, admins, name } = app.chats.get(CHAT)!;
  const messages = await db.getAll(STORES.MESSAGES);
  return {
    state: state!.signature,
    ...{ name, members, admins },
    library: app.bibliothequeDe(CHAT).entries.map(({ id, sha256 }) => `${id} ${sha256[0]}`),
    said: messages.filter(({ system, senderId }) => !system && senderId === people.ben.id).map(({ id, text }) => `${id} ${text}`),
    strangers: messages.filter(({ senderId }) => [people.eve.id, people.removed.id].includes(senderId)).length,
  };
}

// The rows only send; the function at the end compares. They run one after the other on the same
// app, so a row that got through would also make those after it fail.
test.each<[string, () => Promise<unknown>]>([
  ['an outsider names himself admin', async () => sendState(people.eve, await next(people.eve, leading(people.eve)))],
  ['a plain member names himself admin', async () => sendState(people.member, await next(people.member, leading(people.member)))],
  ['who was demoted renames the group', async () => sendState(people.demoted, await next(people.demoted, { name: 'Pris' }))],
  [
    'who was demoted does so in a version far ahead',
    async () => sendState(people.demoted, await next(people.demoted, leading(people.demoted), 40)),
  ],
  [
    'who was removed comes back by himself',
    async () => sendState(people.removed, await next(people.removed, { members: former.members })),
  ],
  ['a moderator makes an admin', async () => sendState(people.moderator, await next(people.moderator, leading(people.member)))],
  [
    'a moderator makes an admin, in a version further ahead',
    async () => sendState(people.moderator, await next(people.moderator, leading(people.member), held.version + 2)),
  ],
  [
    'a moderator pins so much that no later version could be sent',
    async () => {
      // A single pin with an id of 600,000 characters: the number of pins is harmless here, so it
      // is their size that has to be limited.
      const pins = [{ msgId: 'm'.repeat(600_000), by: people.moderator.id, ts: 1 }];
      await sendState(people.moderator, await next(people.moderator, { pins }));
    },
  ],
  [
    'a member passes on a version that its admin never signed',
    async () => {
      // Ben's key has signed this once already. The member then signs over it with his own key but
      // still names Ben as the signer, so the key and the name do not belong together.
      const unsigned = await next(people.ben, { name: 'Pris' });
      await sendState(people.member, await signerEtat(unsigned, people.member.keys.sign.private, people.ben.id));
    },
  ],
  [
    'an admin’s signature of a library stands under a state, and that of an invitation',
    async () => {
      const etat = await next(people.ben, { name: 'Pris' });
      const key = people.ben.keys.sign.private;
      // Both signatures really come from Ben's key, but over the text of a library and that of an
      // invitation. They must not count under a state, though the first covers the content of this
      // very state.
      const asLibrary = formeSigneeBibliotheque(etat as unknown as LibraryManifest);
      const invitation = messageInvitation({ groupId: GROUP, inviterId: people.ben.id, exp: 0, epoch: 0 });
      for (const text of [asLibrary, invitation]) await sendState(people.ben, { ...etat, signature: await sign(key, text) });
    },
  ],
  [
    'an admin’s signature of a state stands under a library',
    async () => {
      // Version 3 is above the 2 that is held, so age is no reason to refuse this list; the kind
      // of text that was signed is.
      const manifest = await list(people.ben, { version: 3 });
      const asState = formeSigneeEtat(manifest as unknown as GroupState);
      await sendLibrary(people.ben, { ...manifest, signature: await sign(people.ben.keys.sign.private, asState) });
    },
  ],
  [
    'an old version comes again, from an admin too',
    async () => {
      // Ben did sign `former`, so its signature holds whoever sends it. What stops it is its
      // version, which lies below that of `held`.
      for (const from of [people.demoted, people.removed, people.ben]) await sendState(from, former);
    },
  ],
  ['an old library comes again', async () => sendLibrary(people.ben, await list(people.ben, { version: 1 }))],
  [
    'a member removes the documents of another, and puts other files in their place',
    async () => {
      // Two ways to take over `lib_1`: another file under Ben's name, then the same file under the
      // member's. They go out as versions 3 and 4, each also listing `lib_1` as removed.
      const fake = [{ sha256: 'ef'.repeat(32) }, { author: people.member.id }].map(fields => entry('lib_1', fields));
      for (const [at, one] of fake.entries()) {
        await sendLibrary(people.member, await list(people.member, { version: 3 + at, entries: [one], removed: ['lib_1'] }));
      }
    },
  ],
  [
    'an update without a signature names other members',
    async () => {
      const lists = { name: 'Pris', members: former.members, admins: [people.member.id] };
      // Ben is among the senders on purpose: with a signed state in place, even his unsigned list
      // changes nothing.
      for (const from of [people.ben, people.member, people.demoted]) {
        await hear(from, T.GROUP_UPDATE, { kind: 'group-update', action: 'update', ...lists });
      }
    },
  ],
  [
    'somebody says that another one has left',
    async () => hear(people.member, T.GROUP_UPDATE, { kind: 'group-update', action: 'member-left', who: people.ben.id }),
  ],
  [
    'a member writes under the id of a message of somebody else',
    async () => hear(people.member, T.MESSAGE, { kind: 'text', msgId: 'm_1', text: 'faux' }),
  ],
  [
    'an outsider and someone removed write to the group',
    async () => {
      // Eve's text does not show, but it is not thrown away either: the last test expects it to
      // appear once she is a member.
      for (const from of [people.eve, people.removed]) await hear(from, T.MESSAGE, { kind: 'text', msgId: 'm_2', text: 'ici' });
    },
  ],
  [
    'an outsider changes the library',
    async () => sendLibrary(people.eve, await list(people.eve, { version: 3, entries: [entry('lib_eve')] })),
  ],
])('%s: nothing changes', async (_what, attack) => {
  const before = await shown();
  await attack();
  expect(await shown()).toEqual(before);
  // Compares with the setup too. Otherwise a change made by an earlier row would be in both
  // snapshots and go unnoticed.
  expect(before).toMatchObject({ state: held.signature, library: ['lib_1 c'], said: ['m_1 vrai'], strangers: 0 });
});

test('whatever outsiders and former members send, nobody but them is asked for a newer version', async () => {
  const { eve, removed } = people;
  app._groups.stop();
  for (const from of [eve, removed]) await sendState(from, await next(from, leading(from), held.version + 5));
  await hear(removed, T.MESSAGE, { kind: 'text', msgId: 'm_3', text: 'encore' });
  // A key joins the chat and the person who is asked. Versions five ahead came from both, yet
  // there is one pursuit, aimed at `removed` himself, so no member is troubled on their word.
  expect([...app._groups.pursuits.keys()]).toEqual([`${CHAT} ${removed.id}`]);
});

test('what those who may do it seal counts, but no library entry stands for another file', async () => {
  // The member only carries this version; it counts because Ben has signed it.
  await sendState(people.member, await next(people.ben, { name: 'Examens' }));
  // The list leaves out `lib_1`, which is still expected afterwards: a member's list adds to the
  // library and does not replace it. `att_photo` is not taken in, as a file with that id is there
  // already.
  await sendLibrary(people.member, await list(people.member, { version: 9, entries: [entry('att_photo'), entry('lib_2')] }));
  expect(await shown()).toMatchObject({ name: 'Examens', library: ['lib_1 c', 'lib_2 c'] });
  expect(await app.fichierRessource('att_photo', 'cd'.repeat(32))).toBeNull();
});

test('what a newcomer wrote waits on the disk, over a restart, for the version that names him', async () => {
  const { eve, ben } = people;
  const words = () => app.messagesOf(CHAT).filter(({ senderId }) => senderId === eve.id);
  const waiting = async () => (await db.getAll(STORES.KV)).filter(({ k }) => k.startsWith('inconnu:')).length;
  expect(await waiting()).toBe(2); // what she wrote before, and the documents that she listed
  // Acts out the restart: the list in memory is emptied and marked as not read, so what waits has
  // to come from the disk.
  app._mail.unlisted = [];
  app._mail.unlistedRead = null;
  // The test before has renamed the group, so the next version must build on what the app holds
  // now.
  held = app.chats.get(CHAT)!.state!;
  const keys = { [eve.id]: await keyThumbprint(eve.keys.sign.public) };
  await sendState(ben, await next(ben, { members: [...held.members, eve.id], keys }));
  await eventually(() => expect(words().map(({ text }) => text)).toEqual(['ici']));
  // Asked repeatedly too, since the entries may leave the disk only after the message has
  // appeared.
  await eventually(async () => expect(await waiting()).toBe(0));
});
