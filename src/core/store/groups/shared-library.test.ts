/*
 * Checks how the shared document list of a group is merged when members disagree about it: who may
 * add, replace or remove an entry, whose word counts after an absence, and what happens when a
 * list is nearly full. The usual path is changeLibrary or listDocument, which yields the next
 * signed manifest, and then spread, which sends it; a forged manifest is signed by hand with the
 * sender's own key and sent or handed over directly. The village carries the messages, so tests
 * cut people off, hold messages back and deliver them later. Most documents are recognised by the
 * first character of their hash: 'a' for the real file, 'b' for another one put in its place.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { missing, signedGroup, Village } from '../../../../tests/support/village.ts';
import { ajouterEntree, newEntryId, retirerEntree } from '../../groups/bibliotheque.ts';
import { signerBibliotheque } from '../../groups/groupe.ts';
import type { LibraryEntry, LibraryManifest } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { chatIdForGroup, T } from '../../transport/protocol.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import type { App } from '../store.ts';
import { changeLibrary, libraryChat, listDocument, spread } from './documents.ts';

// Silenced for the whole file and never restored, so look here first when an expected warning does
// not show.
vi.spyOn(console, 'warn').mockImplementation(() => {});

const idOf = (app: App) => app.me!.id;

/** Five people who share their documents; the first leads the group. */
async function class5(options = {}) {
  const made = await Village.of(5, options);
  const { village, people, groupId } = made;
  const chatId = chatIdForGroup(groupId);
  // A change has two steps: changeLibrary gives the next manifest, and only spread tells the
  // others. Leaving out the second would keep the change on one device.
  const change = async (app: App, next: (held: LibraryManifest) => LibraryManifest) => {
    spread(app, libraryChat(app, chatId), await changeLibrary(app, chatId, next));
  };
  // The id is built from the name, which is how remove finds the same entry by name alone. Two
  // people who add the same name therefore use the same id.
  const add = (app: App, name: string) => change(app, held => ajouterEntree(held, entry(app, name), { par: idOf(app) }));
  const remove = (app: App, name: string) => change(app, held => retirerEntree(held, `lib_${name}`, { par: idOf(app) }));
  /** Sends the others a list that someone wrote by hand. */
  const forge = async (by: App, fields: Partial<LibraryManifest>, to = people) => {
    // The list starts from what the sender holds himself, so whatever a test does not override is
    // what he honestly knows.
    const held = by.bibliothequeDe(chatId);
    // The given fields come last and win, also over the version: a test can claim 9000, or go back
    // to 1, where the default is one more than the held version.
    const made = { ...held, version: held.version + 1, updatedAt: Date.now(), updatedBy: idOf(by), ...fields };
    const manifest = await signerBibliotheque(made, by.me!.identity.sign.private, idOf(by));
    for (const app of to) {
      // The sender skips himself, and nothing here writes to his own list. That is why many tests
      // leave him out when they compare.
      if (app !== by)
        await by._emit(idOf(app), T.GROUP_SYNC, { kind: 'group-sync', action: 'library-update', groupId, manifest });
    }
    await village.quiet();
  };
  // One sorted list for each person, in the order of people, so listed()[0] is the founder's. An
  // entry reads like 'cours a', the name and the first character of its hash.
  const listed = () =>
    people.map(app =>
      app
        .bibliothequeDe(chatId)
        .entries.map(({ name, sha256 }) => `${name} ${sha256[0]}`)
        .sort(),
    );
  return { ...made, founder: people[0]!, add, remove, forge, listed };
}

/**
 * Only the hash tells a replaced file from the real one: tests pass 64 times 'b' for it, while
 * blobId and key stay the same for all entries.
 */
const entry = (by: App, name: string, sha256 = 'a'.repeat(64)): LibraryEntry => ({
  ...{ id: `lib_${name}`, name, mime: 'application/pdf', size: 10, subject: '', type: 'td', tags: [], pinned: false },
  ...{ blobId: 'ab'.repeat(16), sha256, cle: `${'A'.repeat(43)}=`, nbBlocs: 1, tailleBloc: 8_388_608 },
  ...{ author: idOf(by), ts: Date.now() },
});

test('a plain member erases and replaces nobody’s document, and keeps nobody from adding one', async () => {
  const { people, founder, add, forge, listed } = await class5();
  const [, pupil, other] = people as [App, App, App];
  await add(founder, 'cours');
  await add(other, 'notes');
  // The same inner array five times, one for each person; it is only compared, never changed.
  const held = Array(5).fill(['cours a', 'notes a']);
  await eventually(() => expect(listed()).toEqual(held));
  // Two kinds of replacement: another file under the founder's own name, and somebody else's
  // document claimed as the pupil's.
  const entries = [entry(founder, 'cours', 'b'.repeat(64)), entry(pupil, 'notes', 'b'.repeat(64))];
  // Leaving entries out, naming them as removed and replacing them are tried in turn, each signed
  // by a member without any rights over them.
  for (const fields of [{ entries: [] }, { entries: [], removed: ['lib_cours', 'lib_notes'] }, { entries }]) {
    await forge(pupil, fields);
    // The pupil's own list is left out of the comparison, and slice(1) shortens the expected lists
    // to the remaining four.
    expect(listed().filter((_, at) => people[at] !== pupil)).toEqual(held.slice(1));
  }
  // Everybody but the founder is given a version far above his. His next list then carries a lower
  // number than theirs and must be taken all the same.
  await forge(
    pupil,
    { version: 9000 },
    people.filter(app => app !== founder),
  );
  await add(founder, 'examen');
  await eventually(() => expect(listed()).toEqual(Array(5).fill(['cours a', 'examen a', 'notes a'])));
});

test.each(['he takes it back', 'the founder removes it', 'he leaves it there'])(
  'who lists somebody’s document as his own to a founder who has not heard of it has nobody lose it: %s',
  async how => {
    const { village, people, groupId, founder, add, forge, listed } = await class5();
    const [, pupil, other] = people as [App, App, App];
    // newEntryId makes an id out of its author's. The prefix is cut off because entry() puts it
    // back, so the document ends up with exactly that id.
    const name = newEntryId(idOf(other)).slice('lib_'.length);
    const late: Parameters<App['_receiveGroupSync']>[] = [];
    const { _receiveGroupSync: hear } = founder;
    // Whatever reaches the founder is queued instead of handled, so the author's list exists but
    // he has not heard of it.
    founder._receiveGroupSync = async (...given) => void late.push(given);
    await add(other, name);
    await village.quiet();
    founder._receiveGroupSync = hear;
    // Same id, other file, other author, and sent to the founder alone. He has nothing to compare
    // it with yet, so he shows it.
    await forge(pupil, { entries: [entry(pupil, name, 'b'.repeat(64))] }, [founder]);
    expect(listed()[0]).toEqual([`${name} b`]);
    if (how === 'he takes it back') await forge(pupil, { entries: [], removed: [`lib_${name}`] }, [founder]);
    if (how === 'the founder removes it') await founder.retirerRessource(chatIdForGroup(groupId), `lib_${name}`);
    await village.quiet();
    // The author's real list arrives only now, after the false one has been listed and, in two of
    // the cases, removed again.
    for (const given of late) await founder._receiveGroupSync(...given);
    // Two later additions by different people pass the lists on, so a wrong entry or removal that
    // somebody still held would spread here.
    for (const [by, title] of [[founder, 'cours'] as const, [other, 'examen'] as const]) {
      await add(by, title);
      await village.quiet();
    }
    await eventually(() => expect(listed()).toEqual(Array(5).fill(['cours a', 'examen a', `${name} a`].sort())));
    await other.retirerRessource(chatIdForGroup(groupId), `lib_${name}`);
    await village.quiet();
    // Once the real author has removed his document, a list under his name that a member signs
    // does not bring it back.
    await forge(pupil, { entries: [entry(other, name)], removed: [] });
    expect(listed()).toEqual(Array(5).fill(['cours a', 'examen a']));
  },
);

test('who tells a new device of the founder of a group first has nobody lose a document through it', async () => {
  const { village, people, groupId, founder, add, forge, listed } = await class5();
  const [, pupil, other] = people as [App, App, App];
  await add(founder, 'cours');
  await add(other, 'notes');
  await village.quiet();
  village.leave(founder);
  const laptop = village.otherDevice(founder);
  // The pupil presents himself as the first admin, before the founder, to a device that knows
  // nothing of the group.
  const [members, admins] = [people.map(idOf), [idOf(pupil), idOf(founder)]];
  await laptop._receiveGroupUpdate(idOf(pupil), { kind: 'group-update', action: 'create', groupId, members, admins });
  laptop._groups.founders.clear(); // a minute later
  // Messages go to a user id, which the laptop shares with the founder. As his first device is
  // away, this reaches the laptop.
  await forge(pupil, { entries: [entry(founder, 'cours', 'b'.repeat(64))], removed: ['lib_notes'] }, [founder]);
  await add(laptop, 'examen');
  // The founder's first device has left the village, so only the four others are compared.
  await eventually(() => expect(listed().slice(1)).toEqual(Array(4).fill(['cours a', 'examen a', 'notes a'])));
});

test.each(['asks for them', 'has an empty list, and leaves out who has listed them'])(
  'a new device gives somebody removed, who was the first to tell it of the group, no documents listed since: he %s',
  async how => {
    const { village, people, groupId, founder, add, forge } = await class5();
    const [, pupil, removed, friend] = people as [App, App, App, App];
    const { id } = libraryChat(founder, chatIdForGroup(groupId));
    // Taken before the removal, this is the group as the removed person still knows it, with
    // himself as a member.
    const lists = founder._etatLegacy(libraryChat(founder, id));
    await founder.removeGroupMember(id, idOf(removed));
    await add(founder, 'cours');
    await add(pupil, 'notes');
    await village.quiet();
    for (const away of [founder, pupil]) village.leave(away);
    const laptop = village.otherDevice(pupil);
    const isAsking = how === 'asks for them';
    // In the second case he leaves the founder out, who has listed a document, so the laptop does
    // not learn from him whom to ask.
    const members = lists.members!.filter(one => isAsking || one !== idOf(founder));
    await laptop._receiveGroupUpdate(idOf(removed), { ...lists, members });
    // Emptied so that only what is sent from here on is examined below.
    village.sent.length = 0;
    await add(friend, 'examen');
    await village.quiet();
    const names = () => laptop.bibliothequeDe(id).entries.map(({ name }) => name);
    // The laptop has got the documents of two devices that are away, so it has something that it
    // could give to the wrong person.
    expect(names()).toEqual(['cours', 'notes', 'examen']);
    // Repeated ten times, so that an answer held back at first but given to a later request would
    // show as well.
    for (let n = 0; n < 10; n++) {
      if (isAsking) await removed._emit(idOf(pupil), T.GROUP_SYNC, { kind: 'group-sync', action: 'state-request', groupId });
      else await forge(removed, { entries: [], version: 1 }, [pupil]);
    }
    await add(laptop, 'solution');
    await village.quiet();
    const told = village.sent.filter(({ to, body }) => to === idOf(removed) && body.manifest);
    const documents = told.flatMap(({ body }) => body.manifest.entries.map(({ name }: LibraryEntry) => name));
    // 'solution' is excepted: the laptop lists it itself, perhaps while it still counts him as a
    // member. Nothing listed before may have gone to him.
    expect(documents.filter(name => name !== 'solution')).toEqual([]);
    // The laptop learns of the removal in the end, and the documents must outlast the correction
    // of the member list.
    await eventually(() => expect(libraryChat(laptop, id).members).not.toContain(idOf(removed)));
    expect(names()).toEqual(['cours', 'notes', 'examen', 'solution']);
  },
);

test.each(['writes to', 'lists the group for'])(
  'a new phone gets the documents though somebody who never answers %s it before the founder changes the group',
  async how => {
    const { village, people, groupId, chatId, founder } = await signedGroup(5);
    const [, pupil, , silent] = people as [App, App, App, App];
    const next = await changeLibrary(founder, chatId, held =>
      ajouterEntree(held, entry(founder, 'cours'), { par: idOf(founder) }),
    );
    spread(founder, libraryChat(founder, chatId), next);
    await village.quiet();
    village.leave(pupil);
    village.leave(silent);
    const phone = village.otherDevice(pupil);
    if (how === 'writes to') {
      // Here the phone itself opens the chat with nobody but the silent member in it and asks him,
      // so its first question is never answered.
      const chat = phone._ensureGroupChat({ groupId, name: 'Classe', members: [idOf(pupil), idOf(silent)] });
      phone._demanderEtat(chat, idOf(silent));
    } else {
      // Here the silent member names everybody but the founder, so the phone has no reason yet to
      // turn to him.
      const members = people.slice(1).map(idOf);
      await phone._receiveGroupUpdate(idOf(silent), { kind: 'group-update', action: 'create', groupId, members });
    }
    // The rename is what brings the phone into contact with the founder, after its first attempt
    // has led nowhere.
    await founder.renameGroup(chatId, 'Terminale');
    await eventually(() => expect(phone.bibliothequeDe(chatId).entries.map(({ name }) => name)).toEqual(['cours']));
  },
);

test('a newcomer reads whose the documents are from whoever leads the group, not from a member who was quicker', async () => {
  const { village, people, groupId, chatId, founder, moderator } = await signedGroup(4, { outsiders: 2 });
  const [, , , pupil, early, late] = people as [App, App, App, App, App, App];
  const add = async (name: string) => {
    const next = await changeLibrary(founder, chatId, held => ajouterEntree(held, entry(founder, name), { par: idOf(founder) }));
    spread(founder, libraryChat(founder, chatId), next);
    await village.quiet();
  };
  await add('cours');
  // Version 9 is well above that of the real list, which has seen a single document. The entry
  // bears the founder's name but another file.
  const forged = { ...pupil.bibliothequeDe(chatId), version: 9, entries: [entry(founder, 'cours', 'b'.repeat(64))] };
  const manifest = await signerBibliotheque(forged, pupil.me!.identity.sign.private, idOf(pupil));
  const members = [...pupil.chats.get(chatId)!.members, idOf(early)];
  const admins = [idOf(founder), idOf(pupil)];
  // The pupil is quicker than any invitation: he announces the group, with himself among the
  // admins, and sends his list right after it.
  await early._receiveGroupUpdate(idOf(pupil), { kind: 'group-update', action: 'create', groupId, members, admins });
  await early._receiveGroupSync(idOf(pupil), { kind: 'group-sync', action: 'library-update', groupId, manifest });
  // The founder is named as author but the pupil signed the list, so the entry is kept and marked
  // as hearsay.
  expect(early.bibliothequeDe(chatId).entries[0]).toMatchObject({ hearsay: true });
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(early), idOf(late)], { capacite: 'approve' });
  await village.quiet();
  // The second newcomer was told nothing beforehand and serves as the comparison: his entries
  // equal the founder's in full.
  await eventually(() => expect(late.bibliothequeDe(chatId).entries).toEqual(founder.bibliothequeDe(chatId).entries));
  await add('examen');
  const titles = early.bibliothequeDe(chatId).entries.map(({ name, sha256, hearsay }) => [name, sha256[0], hearsay]);
  // The real file has replaced the other one and the hearsay mark is gone, although the forged
  // list counted up to 9.
  expect(titles).toEqual([
    ['cours', 'a', undefined],
    ['examen', 'a', undefined],
  ]);
});

test('a moderator puts no other file under a document for those whom he lets in', async () => {
  const { village, people, chatId, founder, moderator } = await signedGroup(3, { outsiders: 1 });
  const [, , teacher, newcomer] = people as [App, App, App, App];
  const cours = entry(teacher, 'cours');
  const next = await changeLibrary(teacher, chatId, held => ajouterEntree(held, cours, { par: idOf(teacher) }));
  spread(teacher, libraryChat(teacher, chatId), next);
  await village.quiet();
  Object.assign(libraryChat(teacher, chatId), { listedAt: 1, listedOffline: 1 }); // he sends it no more
  const chat = libraryChat(moderator, chatId);
  // The moderator's stored list is changed in place: same id and author, other hash. What he
  // passes on to a newcomer then carries the wrong file.
  chat.library = { ...chat.library!, entries: [{ ...cours, sha256: 'b'.repeat(64) }] };
  // With the founder away, the newcomer first depends on the moderator, and the founder comes back
  // only after the invitation.
  village.leave(founder);
  await moderator._ajouterMembres(chat, [idOf(newcomer)], { capacite: 'approve' });
  await village.quiet();
  await village.comeBack(founder);
  // Compared as a whole entry, so the hash, the author and the absence of a hearsay mark are all
  // checked.
  expect(newcomer.bibliothequeDe(chatId).entries).toEqual([cours]);
});

test.each(['an admin', 'the founder'])(
  'of two admins whose lists wait for %s after a long absence, the one removed meanwhile removes nothing',
  async who => {
    const group = await signedGroup(5);
    const { village, people, groupId, chatId, founder, stateOn, membersOn } = group;
    const [, , removed, admin, pupil] = people as [App, App, App, App, App];
    for (const one of [removed, admin]) {
      await founder.setRole(chatId, idOf(one), 'admin');
      await village.quiet();
    }
    const change = async (app: App, next: (held: LibraryManifest) => LibraryManifest) => {
      spread(app, libraryChat(app, chatId), await changeLibrary(app, chatId, next));
      await village.quiet();
    };
    for (const name of ['cours', 'vieux']) {
      await change(pupil, held => ajouterEntree(held, entry(pupil, name), { par: idOf(pupil) }));
    }
    const isFounder = who === 'the founder';
    // In one case an admin is absent, in the other a second device of the founder, while his first
    // one goes on acting.
    const away = isFounder ? village.otherDevice(founder) : admin;
    if (isFounder) {
      // A second device starts without the group, so the founder sends his state to his own id.
      // The wait below makes sure that it holds both documents before the absence begins.
      await founder._emit(idOf(founder), T.GROUP_UPDATE, {
        ...founder._etatLegacy(libraryChat(founder, chatId)),
        isSigned: true,
      });
      await eventually(() => expect([stateOn(away), away.bibliothequeDe(chatId).entries.length]).toEqual([stateOn(founder), 2]));
    }
    const waiting: [App, LibraryManifest][] = [];
    const remains = isFounder ? admin : founder;
    // Both held lists start from what the soon removed admin knows and are one version ahead; they
    // differ only in signer and in what they remove.
    const hold = async (by: App, ...names: string[]) => {
      const held = removed.bibliothequeDe(chatId);
      const made = { ...held, version: held.version + 1, entries: [], removed: names.map(name => `lib_${name}`) };
      waiting.push([by, await signerBibliotheque(made, by.me!.identity.sign.private, idOf(by))]);
    };
    // The one removed later takes away both documents, the one who remains only 'vieux'. Whether
    // 'cours' survives shows whose word counted.
    await hold(removed, 'cours', 'vieux');
    await hold(remains, 'vieux');
    await missing(group, away, async () => {
      await founder.removeGroupMember(chatId, idOf(removed));
      await change(remains, held => retirerEntree(held, 'lib_vieux', { par: idOf(remains) }));
    });
    // The absent device must still believe in the old member list, or the test would not show what
    // happens to a list read too early.
    expect(membersOn(away)).toContain(idOf(removed));

    // Eight days, 8 × 86,400,000 milliseconds, since the last complete reading of the mailbox make
    // this a long absence.
    await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
    // One fake envelope stands for the whole waiting mail: handling it delivers both lists, the
    // removed admin's first.
    away._traiterEnveloppe = async () => {
      for (const [by, manifest] of waiting) {
        await away._receiveGroupSync(idOf(by), { kind: 'group-sync', action: 'library-update', groupId, manifest });
      }
    };
    away.net = { isOnline: true, pullMailbox: async () => ({ envelopes: [{}], seq: 0, count: 0, pending: 0 }) } as any;
    await away.pullMailbox();
    await eventually(() => expect(membersOn(away)).not.toContain(idOf(removed)));
    await village.quiet();
    await change(away, held => ajouterEntree(held, entry(away, 'examen'), { par: idOf(away) }));
    const names = (app: App) => app.bibliothequeDe(chatId).entries.map(({ name }) => name);
    // 'vieux' is gone by the word of the remaining admin, 'cours' is still there, and the new
    // entry proves that the device can list again.
    await eventually(() => expect([away, pupil].map(names)).toEqual(Array(2).fill(['cours', 'examen'])));
  },
);

// The columns give the position of the author, that of the absent one, and who is asleep when he
// comes back. Position 0 is the founder.
test.each([
  ['the founder’s', 0, 4, []],
  ['a pupil’s, while the founder is away', 2, 4, [0]],
  ['a pupil’s, for the founder', 2, 0, []],
])(
  'nobody who comes back after a long absence keeps another file that somebody has put under a document: %s',
  async (_whose, by, at, asleep) => {
    const group = await signedGroup(7);
    const { village, people, groupId, chatId } = group;
    const [author, absent, rogue] = [people[by]!, people[at]!, people[3]!];
    await missing(group, absent, async () => {
      const next = await changeLibrary(author, chatId, held =>
        ajouterEntree(held, entry(author, 'sujet'), { par: idOf(author) }),
      );
      spread(author, libraryChat(author, chatId), next);
    });
    // The version is left as the forger holds it, so this list differs from an honest one only in
    // the file.
    const made = { ...rogue.bibliothequeDe(chatId), entries: [entry(author, 'sujet', 'b'.repeat(64))] };
    const manifest = await signerBibliotheque(made, rogue.me!.identity.sign.private, idOf(rogue));
    await absent._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'library-update', groupId, manifest });
    const files = () => absent.bibliothequeDe(chatId).entries.map(({ sha256 }) => sha256[0]);
    // The false file is accepted at first, because nothing else has arrived. Without this check
    // the test could pass although the conflict never took place.
    expect(files()).toEqual(['b']);
    for (const one of asleep) village.leave(people[one]!);
    // Catching up asks those who are awake; the argument is the length of the absence in
    // milliseconds, here eight days.
    await absent._catchUpGroups(8 * 86_400_000);
    await eventually(() => expect(files()).toEqual(['a']));
  },
);

test.each(['a member who comes back', 'the founder who comes back', 'the founder who leads alone', 'a new phone'])(
  'who lists another’s document of a former version as his own to %s gives way to what others say who were there',
  async who => {
    const group = await signedGroup(8);
    const { village, people, groupId, chatId, founder } = group;
    const [, , author, rogue, admin, pupil] = people as App[] as [App, App, App, App, App, App];
    // In the case named after him, the founder has no second admin who could confirm what he
    // missed.
    if (who !== 'the founder who leads alone') await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
    const add = async (by: App, name: string) => {
      const next = await changeLibrary(by, chatId, held => ajouterEntree(held, entry(by, name), { par: idOf(by) }));
      spread(by, libraryChat(by, chatId), next);
      await village.quiet();
    };
    const isNew = who === 'a new phone';
    const away = who.startsWith('the founder') ? founder : pupil;
    // A new phone needs no absence, as it knows nothing anyway. The others must miss this very
    // document.
    if (isNew) await add(author, 'sujet');
    else await missing(group, away, () => add(author, 'sujet'));
    for (const one of isNew ? [founder, admin, pupil] : []) village.leave(one);
    const device = isNew ? village.otherDevice(pupil) : away;
    // Kept as a function because the claim is made twice: before the device has asked anybody, and
    // again when it has.
    const claim = async () => {
      const made = { ...rogue.bibliothequeDe(chatId), version: 9, entries: [entry(rogue, 'sujet', 'b'.repeat(64))] };
      const manifest = await signerBibliotheque(made, rogue.me!.identity.sign.private, idOf(rogue));
      await device._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'library-update', groupId, manifest });
    };
    const files = () => device.bibliothequeDe(chatId).entries.map(({ name, sha256 }) => `${name} ${sha256[0]}`);
    if (isNew) {
      const { state } = libraryChat(rogue, chatId);
      await device._receiveGroupUpdate(idOf(rogue), { ...rogue._etatLegacy(libraryChat(rogue, chatId)), isSigned: true });
      // The phone gets the old form of the group first and the signed state after it, both from
      // the one who will make the false claim.
      await device._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat: state });
    } else device._noteReturn(true);
    await claim();
    expect(files()).toEqual(['sujet b']);
    // The phone is done when its chat is no longer marked isUnproven; a returning device runs its
    // catch-up instead.
    if (isNew) await eventually(() => expect(libraryChat(device, chatId).isUnproven).toBeUndefined());
    else await device._catchUpGroups(8 * 86_400_000);
    await village.quiet();
    // The same claim once more: a device that has settled on the real file must not go back to the
    // other one.
    await claim();
    if (isNew) await village.comeBack(admin);
    await add(admin, 'cours');
    // Not sorted, so this also checks the place: the corrected document stays before the one added
    // last.
    await eventually(() => expect(files()).toEqual(['sujet a', 'cours a']));
  },
);

// Position 5 is the outsider, position 4 a member who is removed first. The last column tells
// whether the group gets a signed state with roles.
test.each([
  ['a newcomer', 5, true],
  ['a newcomer to a group without roles', 5, false],
  ['somebody let in again', 4, true],
])(
  'who lists another’s document of a former version as his own to %s is not quicker than those who let him in',
  async (_, at, isSigned) => {
    const { village, people, groupId, founder, add, forge, listed } = await class5({ outsiders: 1 });
    const chatId = chatIdForGroup(groupId);
    const [author, rogue, device] = [people[1]!, people[2]!, people[at]!];
    if (isSigned) await founder.activerEtatV2(chatId);
    await village.quiet();
    if (at < 5) await founder.removeGroupMember(chatId, idOf(device));
    await village.quiet();
    await add(author, 'sujet');
    await village.quiet();
    const late: Parameters<App['_receiveGroupSync']>[] = [];
    const { _receiveGroupSync: hear } = device;
    // Only library updates are held back. The invitation itself has to pass, and apply keeps the
    // device as the receiver of the call.
    device._receiveGroupSync = async (...given) =>
      given[1].action === 'library-update' ? void late.push(given) : hear.apply(device, given);
    await founder.addGroupMembers(chatId, [idOf(device)]);
    await village.quiet();
    device._receiveGroupSync = hear;
    await forge(rogue, { entries: [entry(rogue, 'sujet', 'b'.repeat(64))] }, [device]);
    expect(listed()[at]).toEqual(['sujet b']);
    // The lists of those who let him in arrive after the false one and still win, so the order of
    // arrival does not decide.
    for (const given of late) await device._receiveGroupSync(...given);
    expect(listed()[at]).toEqual(['sujet a']);
  },
);

test('who is not sure yet what he has missed keeps no document from somebody who has missed it as well', async () => {
  const group = await signedGroup(4);
  const { village, people, groupId, chatId, founder, moderator } = group;
  const [, , pupil, absent] = people as [App, App, App, App];
  const add = async (by: App, name: string) => {
    const next = await changeLibrary(by, chatId, held => ajouterEntree(held, entry(by, name), { par: idOf(by) }));
    spread(by, libraryChat(by, chatId), next);
    await village.quiet();
  };
  // The founder is marked as just returned, so he is unsure whether he lacks something when the
  // lists below reach him.
  founder._noteReturn(true);
  await missing(group, absent, () => add(pupil, 'notes'));
  await add(founder, 'cours');
  // The moderator knows both documents. His list is handed over directly, like an answer that was
  // already under way.
  const manifest = await moderator._signerManifeste(moderator.bibliothequeDe(chatId)); // his answer was on its way
  await absent._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'library-update', groupId, manifest });
  // All four hold both documents, so the gap in the absent one's list was not taken for a removal
  // by the founder or anybody else.
  expect(
    people.map(app =>
      app
        .bibliothequeDe(chatId)
        .entries.map(({ name }) => name)
        .sort(),
    ),
  ).toEqual(Array(4).fill(['cours', 'notes']));
});

test('whom somebody back from a long absence lets in gets what others have listed meanwhile, though not all are awake', async () => {
  const group = await signedGroup(7, { outsiders: 1 });
  const { village, people, chatId, founder } = group;
  const [pupil, newcomer] = [people[2]!, people[7]!];
  await missing(group, founder, async () => {
    const next = await changeLibrary(pupil, chatId, held => ajouterEntree(held, entry(pupil, 'notes'), { par: idOf(pupil) }));
    spread(pupil, libraryChat(pupil, chatId), next);
  });
  Object.assign(libraryChat(pupil, chatId), { listedAt: 1, listedOffline: 1 }); // he sends it no more
  // Two of the seven sleep, so the returned founder cannot count on an answer from everybody.
  for (const one of people.slice(5, 7)) village.leave(one);
  await founder._catchUpGroups(8 * 86_400_000);
  await eventually(() => expect(founder.bibliothequeDe(chatId).entries).toHaveLength(1));
  // The invitation has to wait for this: the test is about what a newcomer gets once the returned
  // founder has enough confirmation.
  await eventually(() => expect(founder.chats.get(chatId)!.returned?.isConfirmed).toBe(true));
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  await eventually(() => expect(newcomer.bibliothequeDe(chatId).entries.map(({ name }) => name)).toEqual(['notes']));
});

test('a document stays with somebody back from a long absence who has had it from one removed meanwhile and from a member', async () => {
  const group = await signedGroup(5);
  const { village, people, groupId, chatId, founder, membersOn } = group;
  const [, , removed, away, pupil] = people as [App, App, App, App, App];
  await missing(group, away, async () => {
    const next = await changeLibrary(removed, chatId, held =>
      ajouterEntree(held, entry(removed, 'notes'), { par: idOf(removed) }),
    );
    spread(removed, libraryChat(removed, chatId), next);
    await village.quiet();
    await founder.removeGroupMember(chatId, idOf(removed));
  });
  away._noteReturn(true);
  // The member's list comes between two from the removed one, so the document must not be tied to
  // whoever named it last.
  for (const by of [removed, pupil, removed]) {
    const manifest = await by._signerManifeste(by.bibliothequeDe(chatId));
    await away._receiveGroupSync(idOf(by), { kind: 'group-sync', action: 'library-update', groupId, manifest });
  }
  // Nothing is passed on to the members any more, so 'notes' can only be there because it was
  // kept, not because it came again.
  for (const one of people) vi.spyOn(one, '_diffuserAuxMembres').mockResolvedValue(undefined as never); // nobody sends it once more
  await away._catchUpGroups(8 * 86_400_000);
  // Four members and no returned record mean that the removal is known and the catch-up is over.
  // Only then is the list worth checking.
  await eventually(() => expect([membersOn(away).length, libraryChat(away, chatId).returned]).toEqual([4, undefined]));
  expect(away.bibliothequeDe(chatId).entries.map(({ name }) => name)).toEqual(['notes']);
});

test('who removes somebody in the moment when he lists a document gets it with his own next change', async () => {
  const { village, people, chatId, founder } = await signedGroup(5);
  const pupil = people[2]!;
  const add = async (by: App, name: string) => {
    const next = await changeLibrary(by, chatId, held => ajouterEntree(held, entry(by, name), { par: idOf(by) }));
    spread(by, libraryChat(by, chatId), next);
    await village.quiet();
  };
  // The founder misses the document and then removes its author, so he acts without knowing that
  // it exists.
  await missing({ village }, founder, () => add(pupil, 'notes'));
  await founder.removeGroupMember(chatId, idOf(pupil));
  await village.quiet();
  // His own next change makes the two lists meet: the others hold 'notes', he does not, and its
  // author is no longer a member.
  await add(founder, 'cours');
  await eventually(() =>
    expect(
      founder
        .bibliothequeDe(chatId)
        .entries.map(({ name }) => name)
        .sort(),
    ).toEqual(['cours', 'notes']),
  );
});

test('what a removed admin did to the documents behind the founder’s back is undone, and what others removed stays so', async () => {
  const { village, people, groupId, chatId, founder } = await signedGroup(6);
  const [, , removed, admin, pupil] = people as [App, App, App, App, App];
  for (const one of [removed, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const add = async (by: App, name: string) => {
    const next = await changeLibrary(by, chatId, held => ajouterEntree(held, entry(by, name), { par: idOf(by) }));
    spread(by, libraryChat(by, chatId), next);
    await village.quiet();
  };
  for (const name of ['cours', 'sujet', 'vieux']) await add(founder, name);
  await add(pupil, 'notes');
  village.leave(founder);
  const held = removed.bibliothequeDe(chatId);
  const entries = [entry(removed, 'sujet', 'b'.repeat(64))];
  // The list replaces 'sujet', names 'cours' as removed and leaves out the rest without a word,
  // three different ways to lose a document.
  const made = { ...held, version: held.version + 1, entries, removed: ['lib_cours'] };
  const manifest = await signerBibliotheque(made, removed.me!.identity.sign.private, idOf(removed));
  for (const { me } of people) {
    if (![founder, people[1]].some(app => app!.me!.id === me!.id))
      // the second one hears of it through the other admin
      await removed._emit(me!.id, T.GROUP_SYNC, { kind: 'group-sync', action: 'library-update', groupId, manifest });
  }
  await village.quiet();
  // These two removals are rightful, one by an admin and one by the author, and have to outlast
  // the undoing of the others.
  await admin.retirerRessource(chatId, 'lib_vieux');
  await pupil.retirerRessource(chatId, 'lib_notes');
  await village.quiet();
  village.leave(admin);
  await add(admin, 'td'); // his list says that all of it is gone
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.comeBack(founder);
  await village.comeBack(admin);
  const files = (app: App) => app.bibliothequeDe(chatId).entries.map(({ name, sha256 }) => `${name} ${sha256[0]}`);
  const others = people.filter(app => app !== removed);
  // 'cours' and 'sujet' are back with their real files, 'vieux' and 'notes' stay gone, and 'td' is
  // kept although the list that brought it was spoilt.
  await eventually(() => expect(others.map(app => files(app).sort())).toEqual(Array(5).fill(['cours a', 'sujet a', 'td a'])));
});

test.each(['is removed', 'leaves'])(
  'an admin who tells everybody but the founder of other documents, and then %s, takes none away and brings none back',
  async how => {
    const { village, people, groupId, chatId, founder } = await signedGroup(6);
    const [, , rogue, former, pupil] = people as [App, App, App, App, App];
    for (const one of [rogue, former]) {
      await founder.setRole(chatId, idOf(one), 'admin');
      await village.quiet();
    }
    const add = async (by: App, name: string) => {
      const next = await changeLibrary(by, chatId, held => ajouterEntree(held, entry(by, name), { par: idOf(by) }));
      spread(by, libraryChat(by, chatId), next);
      await village.quiet();
    };
    const notes = newEntryId(idOf(pupil)).slice('lib_'.length);
    for (const name of [notes, 'vieux']) await add(pupil, name);
    // Removed while he is still an admin. He loses the role right after it, and the removal must
    // go on counting.
    await former.retirerRessource(chatId, 'lib_vieux');
    await village.quiet();
    await founder.setRole(chatId, idOf(former), 'member');
    await village.quiet();
    const others = people.filter(app => app !== rogue);
    // Three hundred removals of documents that never existed, each written as an id, a space and
    // the author's id. They crowd the list of removals around the one that matters.
    const invented = Array.from({ length: 300 }, (_, n) => `lib_${n} ${idOf(pupil)}`);
    const removed = [`lib_${notes} ${idOf(pupil)}`, ...invented];
    const removedBy = Object.fromEntries(invented.map(one => [one, [idOf(rogue)]]));
    const held = rogue.bibliothequeDe(chatId);
    // One list tries everything at once: it brings 'vieux' back, removes the pupil's notes and
    // names the former admin in overruled, though he had removed 'vieux' rightfully.
    const list = { version: held.version + 1, entries: [entry(pupil, 'vieux')], removed, removedBy, overruled: [idOf(former)] };
    const manifest = await signerBibliotheque({ ...held, ...list }, rogue.me!.identity.sign.private, idOf(rogue));
    // slice(1) leaves out the founder, so he removes the rogue, or sees him leave, without having
    // heard of this list.
    for (const { me } of others.slice(1))
      await rogue._emit(me!.id, T.GROUP_SYNC, { kind: 'group-sync', action: 'library-update', groupId, manifest });
    await village.quiet();
    village.leave(pupil);
    await add(pupil, 'td'); // his list says that his notes are gone
    await (how === 'leaves' ? rogue.leaveGroup(chatId) : founder.removeGroupMember(chatId, idOf(rogue)));
    await village.quiet();
    await village.comeBack(pupil);
    const names = (app: App) => app.bibliothequeDe(chatId).entries.map(({ name }) => name);
    // The five others end with the pupil's notes restored, 'vieux' still gone and the document
    // that was listed offline.
    await eventually(() => expect(others.map(app => names(app).sort())).toEqual(Array(5).fill([notes, 'td'].sort())));
  },
);

test('a document that a removed admin took away is there again, also where the founder heard of it after he had removed him', async () => {
  const { village, people, groupId, chatId, founder, moderator } = await signedGroup(4);
  const [, , rogue, pupil] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  spread(
    founder,
    libraryChat(founder, chatId),
    await changeLibrary(founder, chatId, held => ajouterEntree(held, entry(founder, 'cours'), { par: idOf(founder) })),
  );
  await village.quiet();
  village.leave(founder);
  const next = await changeLibrary(pupil, chatId, held => ajouterEntree(held, entry(pupil, 'notes'), { par: idOf(pupil) }));
  spread(pupil, libraryChat(pupil, chatId), next);
  await village.quiet();
  // Founder's and pupil's documents are both missing from the entries, but only 'lib_notes' is
  // named as removed.
  const made = { ...rogue.bibliothequeDe(chatId), version: 9, entries: [], removed: ['lib_notes'] };
  const manifest = await signerBibliotheque(made, rogue.me!.identity.sign.private, idOf(rogue));
  for (const app of [moderator, pupil])
    await rogue._emit(idOf(app), T.GROUP_SYNC, { kind: 'group-sync', action: 'library-update', groupId, manifest });
  await village.quiet();
  // The founder is still away when he removes the admin, so he has neither seen 'notes' nor heard
  // that it was taken away.
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.comeBack(founder);
  await founder._catchUpGroups(0);
  const names = (app: App) => app.bibliothequeDe(chatId).entries.map(({ name }) => name);
  await eventually(() => expect([founder, moderator, pupil].map(names)).toEqual(Array(3).fill(['cours', 'notes'])));
});

test('where one member names another file under a document than the next one, its author tells which is right', async () => {
  const { village, people, add, forge, listed } = await class5();
  const [founder, author, rogue, pupil] = people as [App, App, App, App];
  await missing({ village }, founder, () => add(author, 'notes'));
  await forge(rogue, { entries: [entry(author, 'notes', 'b'.repeat(64))] }, [founder]);
  expect(listed()[0]).toEqual(['notes b']);
  // An honest member sends his unchanged list, which contradicts the one before it. Two members
  // now name different files under one id.
  await forge(pupil, {}, [founder]);
  // Neither of the two is the author. The founder has to end with 'a', the file that the author
  // himself has listed.
  await eventually(() => expect(listed()[0]).toEqual(['notes a']));
});

test('what somebody removed lists for who comes back after a long absence reaches nobody else, and goes from there', async () => {
  const group = await signedGroup(5);
  const { village, people, groupId, chatId, founder, membersOn } = group;
  const [, , removed, away, pupil] = people as [App, App, App, App, App];
  const add = async (by: App, name: string) => {
    const next = await changeLibrary(by, chatId, held => ajouterEntree(held, entry(by, name), { par: idOf(by) }));
    spread(by, libraryChat(by, chatId), next);
    await village.quiet();
  };
  const names = (app: App) => app.bibliothequeDe(chatId).entries.map(({ name }) => name);
  await missing(group, away, async () => {
    await add(removed, 'vieux');
    await founder.removeGroupMember(chatId, idOf(removed));
  });
  const held = removed.bibliothequeDe(chatId);
  // 'vieux' was listed before the removal and is known to the others; the two new entries were
  // made up afterwards, one of them under the founder's name.
  const entries = [...held.entries, entry(removed, 'faux'), entry(founder, 'invention')];
  const made = { ...held, version: 9000, entries };
  const manifest = await signerBibliotheque(made, removed.me!.identity.sign.private, idOf(removed));

  await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
  away._traiterEnveloppe = () =>
    away._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'library-update', groupId, manifest });
  away.net = { isOnline: true, pullMailbox: async () => ({ envelopes: [{}], seq: 0, count: 0, pending: 0 }) } as any;
  const others = people.filter(app => app !== away);
  // Everybody is asleep while the mailbox is read, so nothing can yet contradict the removed
  // person's list.
  for (const app of others) village.leave(app); // nobody answers yet
  await away.pullMailbox();
  // All three show for the time being. The device cannot tell them apart before somebody answers.
  expect(names(away)).toEqual(['vieux', 'faux', 'invention']);
  // His own change is made while the false entries are in his list, which is how they could reach
  // the others.
  await add(away, 'notes');
  for (const app of others) await village.comeBack(app);
  await eventually(() => expect(membersOn(away)).not.toContain(idOf(removed)));
  // 'vieux' stays because it was listed in time; the two invented ones have vanished from the
  // returned device and never settled elsewhere.
  await eventually(() => expect([away, founder, pupil].map(app => names(app).sort())).toEqual(Array(3).fill(['notes', 'vieux'])));
});

test.each([
  ['who lists a document after a long absence', false],
  ['whom a member has given a list that counts far ahead before a long absence', true],
])('%s still gets the one that he has missed', async (_who, isAhead) => {
  const { village, people, add, forge, listed } = await class5();
  const [, pupil, absent, rogue] = people as [App, App, App, App];
  // Only the absent one gets the version 9000, so the others' later lists look old to him by their
  // number.
  if (isAhead) await forge(rogue, { version: 9000 }, [absent]);
  await missing({ village }, absent, () => add(pupil, 'notes'));
  // He adds a document before he has caught up. His list therefore lacks 'notes', which must not
  // be read as a removal.
  await add(absent, 'cours');
  await absent._catchUpGroups(8 * 86_400_000);
  await eventually(() => expect(listed()).toEqual(Array(5).fill(['cours a', 'notes a'])));
});

test('a document listed during a long absence is not taken for the one that the absent has listed himself', async () => {
  const { village, people, add, listed } = await class5();
  const [, pupil, absent] = people as [App, App, App];
  await missing({ village }, absent, () => add(pupil, 'notes'));
  const { _emit: emit } = absent;
  const late: (() => unknown)[] = [];
  // Everything but manifests goes out at once. The lists wait in a queue, while the caller is told
  // that they were sent.
  absent._emit = async (to, type, body) => {
    if (!('manifest' in body)) return emit(to, type, body);
    late.push(() => emit(to, type, body)); // what was made offline leaves one after the other
    return 'sent';
  };
  await add(absent, 'cours');
  await absent._catchUpGroups(8 * 86_400_000);
  await village.quiet();
  // The lists made before he caught up leave only now, after the answers, and must not undo what
  // he has learned meanwhile.
  for (const send of late) await send();
  await eventually(() => expect(listed()).toEqual(Array(5).fill(['cours a', 'notes a'])));
});

test('who is let in again gets all documents, though a member has given him a list that counts far ahead meanwhile', async () => {
  const { village, people, groupId, founder, add, forge, listed } = await class5();
  const [, rogue, pupil, back] = people as [App, App, App, App];
  const chatId = chatIdForGroup(groupId);
  await founder.removeGroupMember(chatId, idOf(back));
  await village.quiet();
  await add(pupil, 'notes');
  await village.quiet();
  Object.assign(libraryChat(pupil, chatId), { listedAt: 1, listedOffline: 1 }); // he sends it no more
  // He is outside the group when a member gives him an empty list with the version 9000. The real
  // list comes later with a far lower one.
  await forge(rogue, { version: 9000, entries: [] }, [back]);
  await founder.addGroupMembers(chatId, [idOf(back)]);
  // Position 3 is the one who came back. The author sends the document no more, so it has to come
  // from somebody else.
  await eventually(() => expect(listed()[3]).toEqual(['notes a']));
});

test('nobody lists a document under somebody else’s name, and no list that passes it on makes it true', async () => {
  const { village, people, groupId, founder, add, forge } = await class5();
  const [, pupil, other, last] = people as [App, App, App, App];
  const chatId = chatIdForGroup(groupId);
  // A question mark stands for an author that is only hearsay, so one line shows both what is
  // listed and whether it is confirmed.
  const authors = (app: App) =>
    app.bibliothequeDe(chatId).entries.map(({ name, author, hearsay }) => `${name}: ${hearsay ? '?' : author}`);
  await add(other, 'notes');
  await village.quiet();
  await forge(pupil, { entries: [...pupil.bibliothequeDe(chatId).entries, entry(founder, 'faux')] });
  // Two honest people, one of them the alleged author, add something and so pass the doubtful
  // entry on in lists that they sign.
  for (const app of [last, founder]) {
    await add(app, `${app.me!.name}`);
    await village.quiet();
  }
  // 'faux' keeps its question mark even with the founder, whose name it bears: passing on a list
  // confirms only the signer's own additions.
  const truth = [`notes: ${idOf(other)}`, 'faux: ?', `P3: ${idOf(last)}`, `P0: ${idOf(founder)}`];
  for (const app of people) if (app !== pupil) expect(authors(app)).toEqual(truth);
});

test('whose a document is shows as soon as he says so himself, also when others told of it first', async () => {
  const { village, people, groupId, add } = await class5();
  const [, pupil, other, away] = people as [App, App, App, App];
  const chatId = chatIdForGroup(groupId);
  const { _emit: emit } = pupil;
  const late: (() => unknown)[] = [];
  // Only messages to one person are held back, so he first hears of the document from somebody
  // other than its author.
  pupil._emit = async (to, type, body) => {
    if (to !== idOf(away)) return emit(to, type, body);
    late.push(() => emit(to, type, body));
    return 'sent';
  };
  await add(pupil, 'cours');
  await village.quiet();
  await add(other, 'notes');
  await village.quiet();
  const [cours] = away.bibliothequeDe(chatId).entries;
  // The author is named but not yet confirmed, since the list that told of him was signed by
  // another member.
  expect(cours).toMatchObject({ author: idOf(pupil), hearsay: true });
  // The author's own list arrives late and adds no document. All it changes is that the hearsay
  // mark goes.
  for (const send of late) await send();
  await eventually(() => expect(away.bibliothequeDe(chatId).entries[0]!.hearsay).toBeUndefined());
});

test('documents go when their author or an admin removes them, also by an old list', async () => {
  const { village, people, founder, add, remove, forge, listed } = await class5();
  const [, pupil, other] = people as [App, App, App];
  for (const name of ['a', 'b', 'c']) await add(pupil, name);
  await eventually(() => expect(listed()).toEqual(Array(5).fill(['a a', 'b a', 'c a'])));
  village.leave(pupil);
  // Removed offline from a list that is soon out of date: the others add 'd' and 'e' and remove
  // 'b' before it reaches them.
  await remove(pupil, 'a');
  for (const name of ['d', 'e']) await add(other, name);
  await remove(founder, 'b');
  await village.comeBack(pupil);
  await eventually(() => expect(listed()).toEqual(Array(5).fill(['c a', 'd a', 'e a'])));
  // Nor does somebody who was away bring them back.
  await forge(pupil, { entries: ['a', 'b', 'f'].map(name => entry(pupil, name)), version: 1, removed: [] });
  expect(listed()[0]).toEqual(['c a', 'd a', 'e a', 'f a']);
});

test('a document that its author has removed on another device does not show where its list comes after that', async () => {
  const { people, forge, listed } = await class5();
  const [, author, away] = people as [App, App, App];
  // The id is made from the author's own, which lets a device accept his removal of a document
  // that it has never seen.
  const notes = { ...entry(author, 'notes'), id: newEntryId(idOf(author)) };
  // Version 2 with the removal arrives before version 1 with the document, as can happen when two
  // devices send.
  await forge(author, { entries: [], removed: [notes.id], version: 2 }, [away]);
  await forge(author, { entries: [notes], version: 1 }, [away]);
  expect(listed()[2]).toEqual([]);
  // The counterexample: this id is made from somebody else's, so the author's removal of it must
  // have no effect.
  const others = { ...entry(author, 'cours'), id: newEntryId(idOf(away)) };
  await forge(author, { entries: [], removed: [others.id], version: 3 }, [people[3]!]);
  await forge(away, { entries: [{ ...others, author: idOf(away) }], version: 4 }, [people[3]!]);
  expect(listed()[3]).toEqual(['cours a']); // he removes nobody else’s
  // Three thousand removals of unknown documents follow, far more than a list holds, to see
  // whether the earlier one is pushed out.
  const invented = Array.from({ length: 3000 }, () => newEntryId(idOf(author)));
  await forge(author, { entries: [], removed: invented, version: 5 }, [away]);
  await forge(author, { entries: [notes], version: 6 }, [away]);
  expect(listed()[2]).toEqual([]); // nor are removals forgotten for removals of what nobody knows
  const rogue = people[4]!;
  // Eight rounds of 270 documents, 2160 in all, are listed and then removed, so these removals
  // concern documents that the device has seen.
  for (let n = 0; n < 8; n++) {
    const entries = Array.from({ length: 270 }, (_, at) => entry(rogue, `${n}-${at}`.padEnd(30, 'x')));
    await forge(rogue, { entries, version: 7 }, [away]);
    await forge(rogue, { entries: [], removed: entries.map(({ id }) => id), version: 7 }, [away]);
  }
  await forge(author, { entries: [notes], version: 8 }, [away]);
  expect(listed()[2]).toEqual([]); // or of what somebody has listed for that
});

test('a document whose id is as long as can be goes also for who was away when the founder removed it', async () => {
  const { village, people, groupId, founder, add, listed } = await class5();
  const [, rogue, absent] = people as [App, App, App];
  // With the prefix 'lib_' the id has 4 + 60 = 64 characters.
  const name = 'x'.repeat(60);
  await add(rogue, name);
  await village.quiet();
  // The removal happens during the absence; the founder's next list has to carry it in a form that
  // still names the whole id.
  await missing({ village }, absent, () => founder.retirerRessource(chatIdForGroup(groupId), `lib_${name}`));
  await add(founder, 'cours');
  await eventually(() => expect(listed()).toEqual(Array(5).fill(['cours a'])));
});

test('after the holidays nobody is sent a library that he has, also where its founder has removed a document', async () => {
  const { village, people, chatId, founder, moderator } = await signedGroup(3);
  const pupil = people[2]!;
  const added = entry(pupil, 'notes');
  const next = await changeLibrary(pupil, chatId, held => ajouterEntree(held, added, { par: idOf(pupil) }));
  spread(pupil, libraryChat(pupil, chatId), next);
  await village.quiet();
  await founder.retirerRessource(chatId, added.id);
  await village.quiet();
  village.sent.length = 0;
  await moderator._catchUpGroups(8 * 86_400_000);
  await village.quiet();
  // The two other people each get a state request and a greeting. A fifth message, or a library
  // update among them, would mean that a list was sent for nothing.
  expect(village.sent.map(({ body }) => body.action)).toEqual(['state-request', 'hello', 'state-request', 'hello']);
});

test.each([false, true])('after any number of documents, everybody still reads who comes and goes (roles: %s)', async signed => {
  const { village, people, groupId, founder, forge } = await class5();
  const [, pupil, other] = people as [App, App, App];
  const chatId = chatIdForGroup(groupId);
  if (signed) await founder.activerEtatV2(chatId);
  await village.quiet();
  // The mock replaces the notices of one observer from here on, so those of the preparation do not
  // count.
  const notes = vi.spyOn(other, '_systemMessage').mockImplementation(() => ({}) as never);
  await forge(founder, {
    entries: Array.from({ length: 250 }, (_, n) => entry(founder, `${n}`)),
  });
  // 250 new documents give 200 notices. The check below shows that this limit does not swallow the
  // notice of a departure.
  expect(notes).toHaveBeenCalledTimes(200);
  await founder.removeGroupMember(chatId, idOf(pupil));
  await eventually(() => expect(notes.mock.lastCall?.[1]).toBe('P1 a quitté le groupe'));
});

test.each([
  ['the same documents', true, false],
  ['other documents to each of them', false, false],
  ['other documents to each of them, with roles', false, true],
])(
  'who fills the library for everybody but its founder keeps none of his documents from anybody: %s',
  async (_, isSame, isSigned) => {
    const { village, people, groupId, founder, forge, listed } = await class5();
    const chatId = chatIdForGroup(groupId);
    const [, rogue, pupil] = people as [App, App, App];
    if (isSigned) await founder.activerEtatV2(chatId);
    await village.quiet();
    // listDocument is used instead of changeLibrary, here and in the tests below where a list is
    // nearly full.
    const add = async (name: string, by = founder) => {
      spread(by, libraryChat(by, chatId), await listDocument(by, chatId, entry(by, name)));
      await village.quiet();
    };
    await add('cours');
    const others = people.filter(app => ![founder, rogue, pupil].includes(app));
    // Either both others get one common flood, or each gets his own with different ids, which the
    // founder could not match by one list.
    for (const to of isSame ? [others] : others.map(app => [app])) {
      // With 'cours' already listed, 299 more entries make 300, and the pupil's next document
      // finds no room.
      const flood = Array.from({ length: 299 }, () => entry(rogue, newEntryId(idOf(rogue)).slice('lib_'.length)));
      await forge(rogue, { entries: [...founder.bibliothequeDe(chatId).entries, ...flood] }, to);
    }
    const seen = () => listed().filter((_, at) => people[at] !== rogue);
    // The flood uses random ids as names, so the pattern keeps just the five documents that
    // matter.
    const real = () => seen().map(names => names.filter(name => /^(cours|examen|notes|plan|sujet) /.test(name)));
    await add('notes', pupil); // there is no room for it yet
    for (const name of ['examen', 'plan']) await add(name);
    // 'notes' is left out of the check at this point because it may still be waiting. The
    // founder's documents may not wait.
    for (const names of real()) expect(names.filter(name => name !== 'notes a')).toEqual(['cours a', 'examen a', 'plan a']);
    await founder.removeGroupMember(chatId, idOf(rogue));
    await add('sujet');
    const all = ['cours a', 'examen a', 'notes a', 'plan a', 'sujet a'];
    // What fills the others' lists is removed one by one where the founder does not know it: 'notes' may have to wait for that
    if (isSame) await eventually(() => expect(real().map(names => names.sort())).toEqual(Array(4).fill(all)));
    for (const names of real()) expect(names).toEqual(expect.arrayContaining(all.filter(name => name !== 'notes a')));
    // Compared as text, all four lists must be one and the same, also in what is left of the flood
    // and in the order.
    if (isSame) expect(new Set(seen().map(String)).size).toBe(1);
  },
);

test('who fills the rest of a large library for everybody but its founder keeps none of his documents from anybody', async () => {
  const { village, people, groupId, founder, add, forge, listed } = await class5();
  const [, rogue, pupil, ...others] = people as [App, App, App, App, App];
  await forge(pupil, { entries: Array.from({ length: 170 }, (_, n) => entry(pupil, `cahier${n}`)) });
  // 170 notebooks and 130 invented entries make 300, so the room is used up although neither
  // person has filled it alone.
  const flood = Array.from({ length: 130 }, () => entry(rogue, newEntryId(idOf(rogue)).slice('lib_'.length)));
  await forge(rogue, { entries: [...founder.bibliothequeDe(chatIdForGroup(groupId)).entries, ...flood] }, others);
  await add(founder, 'examen');
  await village.quiet();
  for (const names of listed().slice(2)) expect(names).toContain('examen a');
});

test('who fills the library for its founder alone, and is removed, has nobody lose what the others have listed meanwhile', async () => {
  const { village, people, groupId, founder, forge } = await class5();
  const chatId = chatIdForGroup(groupId);
  const [, rogue, pupil] = people as [App, App, App];
  const add = async (by: App, name: string) => {
    spread(by, libraryChat(by, chatId), await listDocument(by, chatId, entry(by, name)));
    await village.quiet();
  };
  const flood = Array.from({ length: 300 }, () => entry(rogue, newEntryId(idOf(rogue)).slice('lib_'.length)));
  // The founder alone is full at first and the others are empty, so the pupil's document finds
  // room with them but not with him.
  await forge(rogue, { entries: flood }, [founder]);
  await add(pupil, 'notes');
  // The same flood then goes to all, which makes the others' lists look like the founder's, apart
  // from 'notes'.
  await forge(rogue, { entries: flood });
  await founder.removeGroupMember(chatId, idOf(rogue));
  for (const name of ['cours', 'examen']) await add(founder, name);
  const real = (app: App) =>
    app.bibliothequeDe(chatId).entries.flatMap(({ name, author }) => (author === idOf(rogue) ? [] : name));
  await eventually(() =>
    expect(people.slice(2).map(app => real(app).sort())).toEqual(Array(3).fill(['cours', 'examen', 'notes'])),
  );
  // The founder is asked for his own documents only, while those at positions 2 to 4 must have all
  // three.
  expect(real(founder)).toEqual(expect.arrayContaining(['cours', 'examen']));
});

// The columns are the number of flooding entries and how many documents a pupil has listed before.
// One case fills the list by size, the other by count: 150 + 145 = 295.
test.each([
  ['with a few that take much room', 80, 0],
  ['beside somebody who has listed most of it', 145, 150],
])('who fills the library for its founder alone has nobody lose what others list meanwhile: %s', async (_, count, known) => {
  const { village, people, groupId, founder, add, remove, forge } = await class5();
  const chatId = chatIdForGroup(groupId);
  const [, rogue, pupil] = people as [App, App, App];
  const list = async (name: string, length: number) => {
    const entries = Array.from({ length }, (_, n) => entry(pupil, `${name}${n}`));
    await forge(pupil, { entries: [...pupil.bibliothequeDe(chatId).entries, ...entries] });
  };
  await list('cahier', known);
  const long = (length: number) => '\u0001'.repeat(length); // written, each takes six characters
  const tags = Array.from({ length: 8 }, (_, n) => n + long(23));
  // Written out, name, subject and type take 6 × (120 + 40 + 128) = 1728 characters and the eight
  // tags 8 × (1 + 6 × 23) = 1112, so one entry takes at least 2840.
  const large = { name: long(120), subject: long(40), mime: long(128), tags };
  // Spreading false adds nothing, so the entries stay small when documents were known before.
  const flood = Array.from({ length: count }, (_, n) => ({ ...entry(rogue, `${n}`), ...(!known && large) }));
  await forge(rogue, { entries: [...founder.bibliothequeDe(chatId).entries, ...flood] }, [founder]);
  await list('notes', 60);
  // The id 'lib_0' belongs to the first entry of the flood, so the founder sends a list with a
  // removal while his own is crowded.
  await remove(founder, '0');
  await add(founder, 'examen');
  await village.quiet();
  const notes = (app: App) => app.bibliothequeDe(chatId).entries.filter(({ name }) => name.startsWith('notes'));
  // The last two people keep all sixty documents, though the founder's list had little room for
  // them.
  expect(people.slice(3).map(app => notes(app).length)).toEqual([60, 60]);
});

test.each([
  ['invents removals', 71, false],
  ['invents removals that the founder alone is told of', 71, true],
  ['lists his documents anew with long names', 260, false],
  ['removes his documents, and names others at length', 260, false],
])('the room left to those who lead a group stays theirs where a member %s', async (how, count, isFounderApart) => {
  const { village, people, founder, forge } = await class5();
  const chatId = founder.chats.keys().next().value!;
  const rogue = people[1]!;
  const long = (length: number) => '\u0001'.repeat(length); // written, each takes six characters
  const tags = Array.from({ length: 8 }, (_, n) => n + long(23));
  const large = { name: long(120), subject: long(40), mime: long(128), tags };
  // With 71, each entry carries the long fields, at least 2840 characters written, so together
  // over 200,000. With 260 they start small and grow later.
  const mine = Array.from({ length: count }, () => ({
    ...entry(rogue, 'x'),
    id: newEntryId(idOf(rogue)),
    ...(count < 260 && large),
  }));
  const others = people.filter(app => app !== founder);
  // Counted by hand and raised after each use, so the rogue's lists arrive with the versions 1, 2,
  // 3 and so on.
  let version = 1;
  const tell = (fields: Partial<LibraryManifest>, to = people) =>
    forge(rogue, { entries: [], ...fields, version: version++ }, to);
  await tell({ entries: mine }, isFounderApart ? others : people);
  if (how.startsWith('invents')) {
    const invented = () => Array.from({ length: 300 }, () => `${newEntryId(idOf(rogue))} ${idOf(rogue)}`);
    // Four times 300 fresh removals, 1200 in all, none of which names a listed document.
    for (let n = 0; n < 4; n++) await tell({ removed: invented() }, isFounderApart ? [founder] : people);
  } else if (how.startsWith('lists')) {
    // The first 150 documents are listed again in their long form, 50 at a time, so the list grows
    // without a new id.
    for (const at of [0, 50, 100]) await tell({ entries: mine.slice(at, at + 50).map(one => ({ ...one, ...large })) });
    // Names of falling length, from 110 down to 15, for ten documents each: what is too long for
    // the remaining space may be followed by something that still fits.
    for (const [n, size] of [110, 60, 30, 15].entries())
      await tell({ entries: mine.slice(200 + 10 * n, 210 + 10 * n).map(one => ({ ...one, name: long(size) })) });
  } else {
    // The 260 documents are removed in two parts of 190 and 70, so the record of removals grows
    // instead of the entries.
    for (const part of [mine.slice(0, 190), mine.slice(190)]) {
      const removed = part.map(({ id }) => `${id} ${idOf(rogue)}`);
      // Each name has 1 + 62 + 1 = 64 characters but takes 374 when written, and every removal
      // carries three of them.
      const names = ['a', 'b', 'c'].map(start => `${start}${long(62)}.`);
      await tell({ removed, removedBy: Object.fromEntries(removed.map(one => [one, names])) });
    }
  }
  spread(founder, libraryChat(founder, chatId), await listDocument(founder, chatId, entry(founder, 'examen')));
  await village.quiet();
  const has = (app: App) => app.bibliothequeDe(chatId).entries.some(({ name }) => name === 'examen');
  // The founder's document must reach all five, whatever the member has used up before.
  expect(people.map(has)).toEqual(Array(5).fill(true));
});

test('what a member has added while somebody filled the library for all others is there for them once there is room', async () => {
  const { village, people, groupId, founder, forge, listed } = await class5();
  const chatId = chatIdForGroup(groupId);
  const [, rogue, pupil] = people as [App, App, App];
  const flood = Array.from({ length: 300 }, () => entry(rogue, newEntryId(idOf(rogue)).slice('lib_'.length)));
  // The pupil alone is spared, so he has room for his document while nobody else has.
  await forge(
    rogue,
    { entries: flood },
    people.filter(app => app !== pupil),
  );
  spread(pupil, libraryChat(pupil, chatId), await listDocument(pupil, chatId, entry(pupil, 'notes')));
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  // The founder's two additions come after the removal of the rogue, each bringing the lists
  // together once more.
  for (const name of ['examen', 'plan']) {
    spread(founder, libraryChat(founder, chatId), await listDocument(founder, chatId, entry(founder, name)));
    await village.quiet();
  }
  const rest = () =>
    listed()
      .filter((_, at) => people[at] !== rogue)
      .map(names => names.filter(name => /^(examen|notes|plan) /.test(name)));
  // 'notes' was refused for lack of room at first. It is there in the end without its author
  // listing it again.
  await eventually(() => expect(rest()).toEqual(Array(4).fill(['examen a', 'notes a', 'plan a'])));
});

test('former members’ documents stay while a library has room, and who has missed some of a large one gets them all', async () => {
  const { village, people, groupId, founder, forge } = await class5();
  const chatId = chatIdForGroup(groupId);
  const [, former, pupil, friend] = people as [App, App, App, App];
  // Even numbers belong to the pupil and odd ones to the former member: 143 and 142 documents.
  const entries = Array.from({ length: 285 }, (_, n) => entry(n % 2 ? former : pupil, `${n}`));
  await forge(founder, { entries: entries.slice(0, 250) });
  await forge(founder, { entries });
  expect(friend.bibliothequeDe(chatId).entries).toHaveLength(285);
  // forge does not touch the sender's own list, so the founder is given the one that the others
  // already hold.
  libraryChat(founder, chatId).library = friend.bibliothequeDe(chatId);
  await founder.removeGroupMember(chatId, idOf(former));
  spread(founder, libraryChat(founder, chatId), await listDocument(founder, chatId, entry(founder, 'examen')));
  await village.quiet();
  // 285 and the new one make 286: the 142 documents of the former member are still counted.
  expect(friend.bibliothequeDe(chatId).entries).toHaveLength(286);
});

test('a founder back after a long absence who adds a document at once takes nobody’s place in a full library', async () => {
  const { village, people, groupId, founder, forge, listed } = await class5();
  const chatId = chatIdForGroup(groupId);
  const pupil = people[2]!;
  const entries = Array.from({ length: 300 }, (_, n) => entry(pupil, `${n}`));
  const spare = people.filter(app => app !== founder);
  // The founder holds 290 documents, the others 300. By his own list there would be room for one
  // more.
  await forge(pupil, { entries: entries.slice(0, 290) }, [founder]);
  await forge(pupil, { entries }, spare);
  village.leave(pupil); // only others can tell whose they are
  Object.assign(founder._groups, { isBehind: true, backAt: Date.now() });
  founder._noteReturn(true);
  // Not awaited: the addition begins while he is still behind, and the catch-up below has to run
  // for it to take the missing ten into account.
  const adding = listDocument(founder, chatId, entry(founder, 'examen'));
  // An empty handler keeps a failure from being reported as unhandled in the meantime. The await
  // further down still throws it.
  adding.catch(() => {});
  await founder._catchUpGroups(8 * 86_400_000);
  spread(founder, libraryChat(founder, chatId), await adding);
  await village.quiet();
  for (const names of listed().filter((_, at) => people[at] !== pupil)) expect(names).toHaveLength(271);
});

test('who is back after a long absence, while everybody else is asleep, adds a document without a wait where there is room', async () => {
  const { village, people, groupId, founder, add, listed } = await class5();
  const chatId = chatIdForGroup(groupId);
  await add(founder, 'cours');
  await village.quiet();
  for (const app of people.slice(1)) village.leave(app);
  // Marked by hand as behind and just back, the same condition as in the test before, but here
  // nobody is awake to answer.
  Object.assign(founder._groups, { isBehind: true, backAt: Date.now() });
  founder._noteReturn(true);
  await founder._catchUpGroups(8 * 86_400_000);
  const since = Date.now();
  await listDocument(founder, chatId, entry(founder, 'examen'));
  // Less than five seconds: with a single document listed there is room, so no answer needs to be
  // waited for.
  expect(Date.now() - since).toBeLessThan(5000);
  expect(listed()[0]).toEqual(['cours a', 'examen a']);
});

test('who removes his document while all others are away for long, and is back after them, tells them of it', async () => {
  const { village, people, add, remove, listed } = await class5();
  const author = people[3]!;
  const others = people.filter(app => app !== author);
  await add(author, 'cours');
  await village.quiet();
  // All four others miss the removal at once, so none of them can later tell it to another.
  await missing({ village }, others, () => remove(author, 'cours'));
  // Now the author is away while the others catch up among themselves, and they confirm to each
  // other a document that he has removed.
  await missing({ village }, author, () => Promise.all(others.map(one => one._catchUpGroups(8 * 86_400_000))));
  // The answers noted during that round are forgotten, so the author's return starts with fresh
  // questions.
  for (const one of people) one._groups.answers.clear();
  await author._catchUpGroups(8 * 86_400_000);
  await eventually(() => expect(listed()).toEqual(Array(5).fill([])));
});

test('who is back after a long absence gives nobody removed what was listed since; whom he lets in gets it from the others', async () => {
  const { village, people, groupId, add } = await class5({ outsiders: 1 });
  const chatId = chatIdForGroup(groupId);
  const [founder, removed, pupil, , back, newcomer] = people as [App, App, App, App, App, App];
  await add(founder, 'cours');
  await village.quiet();
  await missing({ village }, back, () => founder.removeGroupMember(chatId, idOf(removed)));
  // Set by hand: he is in the middle of catching up and does not know yet that one of the members
  // has been removed.
  back._groups.isBehind = true; // he reads his mailbox
  back._noteReturn(true);
  await add(pupil, 'examen');
  await village.quiet();
  const names = (app: App) => app.bibliothequeDe(chatId).entries.map(({ name }) => name);
  // He already has the newer document, so he could give it to the removed person, who asks next.
  expect(names(back)).toEqual(['cours', 'examen']);
  await removed._emit(idOf(back), T.GROUP_SYNC, { kind: 'group-sync', action: 'state-request', groupId });
  await village.quiet();
  // He lets somebody in before his own catch-up is over, and the newcomer still has to end with
  // both documents.
  await back.addGroupMembers(chatId, [idOf(newcomer)]);
  await back._catchUpGroups(8 * 86_400_000);
  await eventually(() => expect(names(newcomer)).toEqual(['cours', 'examen']));
  // The removed person keeps what he had before and has not received 'examen'.
  expect(names(removed)).toEqual(['cours']);
});
