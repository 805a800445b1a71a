/*
 * Vitest scenarios set several devices against each other over one group id: somebody tells a
 * device of a class that is not the real one, and the real one has to win there in the end.
 * Helpers found a group, remove a member and hand messages straight to the receiving methods of a
 * device, so a test decides who is heard first. Devices then go away and come back, and what they
 * hold is compared with what an honest member or the founder holds. Answers arrive asynchronously:
 * results are polled with eventually, while a check that something has not happened needs the
 * village to be quiet first, or the receiving call to be awaited.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { forge, groupOn, hideFrom, idOf, ids, signedGroup, Village } from '../../../../tests/support/village.ts';
import { ajouterEntree } from '../../groups/bibliotheque.ts';
import { creerEtatGenesis } from '../../groups/genesis.ts';
import { etatSuivant, signerBibliotheque, signerEtat } from '../../groups/groupe.ts';
import type { LibraryEntry } from '../../groups/types.ts';
import { type ChatId, randomId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { isOnHisWord } from './confirmation.ts';
import { changeLibrary, spread } from './documents.ts';
import { thumbprintsOf } from './publishing.ts';

// Silences warnings for every test below, since refused messages are the normal case here. The spy
// is not restored, so a warning that matters will not show up in the output either.
vi.spyOn(console, 'warn').mockImplementation(() => {});

/**
 * The list names its maker as the only admin and carries the present time, so it looks newer than
 * lists made earlier. The maker need not be the sender: some tests build it with the founder as
 * maker and deliver it under the id of somebody else. The cast to never lets the partial object
 * pass as whatever the receiving method takes.
 */
const update = (by: App, groupId: string, members: string[]) =>
  ({ kind: 'group-update', action: 'create', groupId, name: 'Classe', members, admins: [idOf(by)], setAt: Date.now() }) as never;

/** Somebody founds a group of his own under the id of another one, for one device. */
async function feign(by: App, groupId: string, members: string[], victim: App): Promise<void> {
  // Needs an account that is already set up, because both its id and its private signing key are
  // used below.
  const { id: self, identity } = by.me!;
  // The plain list goes first and the signed state second, so the device already has a chat under
  // this id when the state arrives. Tests that want a group without signatures send the list
  // alone.
  await victim._receiveGroupUpdate(self, update(by, groupId, members));
  // The state is a first one, with the sender as owner. It is signed with his own key, so the
  // signature itself is genuine and only the claim to this group id is false. A check of the
  // signature alone would let it through.
  const first = creerEtatGenesis({ groupId, owner: self, members, keys: await thumbprintsOf(by, members), name: 'Classe' });
  const etat = await signerEtat(first, identity.sign.private, self);
  await victim._receiveGroupSync(self, { kind: 'group-sync', action: 'state', groupId, etat });
}

/**
 * Delivers a text message directly, without any transport, so that the caller fixes which message
 * a device sees first.
 */
async function write(by: App, groupId: string, to: App): Promise<void> {
  const msgId = randomId('m');
  const { state } = groupOn(by, groupId);
  // A short reference to the state that the writer holds: reign, version and the first 16
  // characters of the signature. A state without a reign at version 3 gives 0, 3 and those
  // characters. A writer whose group has no state sends undefined, so the same helper serves
  // groups with and without roles.
  const etat = state && [state.reign ?? 0, state.version, state.signature!.slice(0, 16)];
  const body = { msgId, kind: 'text', text: 'bonjour', groupId, chatName: 'Classe', sentAt: Date.now(), etat };
  await to._receiveMessage(idOf(by), body as never, { id: msgId, from: idOf(by), via: 'relay', body: { ct: '' } } as never);
}

/**
 * Founds a signed group of five with one outsider. Indices 0 to 4 of people are the members and 5
 * is the newcomer; index 3 is removed again before the function returns. Callers therefore have to
 * filter the removed one out of people when they work out who should be in.
 */
async function withSomebodyRemoved() {
  const made = await signedGroup(5, { outsiders: 1 });
  const { people, village, chatId, founder } = made;
  const [removed, newcomer] = [people[3]!, people[5]!];
  await founder.removeGroupMember(chatId, idOf(removed));
  // The removal has to reach the others before a test begins, or an honest device could still
  // answer with the list from before it.
  await village.quiet();
  hideFrom(removed, newcomer);
  // The chat is looked up when somebody is let in, not when the helper is built, so it is the one
  // that the device holds at that moment. The capacity is approve, which lets the tests use a
  // moderator as well as the founder.
  const letIn = (by: App) => by._ajouterMembres(by.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
  return { ...made, removed, newcomer, letIn };
}

// The number does two jobs: it is the index in people of who lets the newcomer in, and any value
// but 0 also sends the founder away. With 1 the moderator acts alone, so the newcomer cannot be
// put right by the founder.
test.each([
  ['the founder', 'group', 0],
  ['the founder', 'group, which he has left,', 0],
  ['a moderator, while the founder is away,', 'group, which he has left,', 1],
  ['a moderator, while the founder is away,', 'group', 1],
  ['a moderator, while the founder is away,', 'conversation', 1],
])(
  'whom %s lets in is in the group itself, though somebody removed has told him of a false %s before',
  async (_who, kind, at) => {
    const { people, village, chatId, groupId, founder, membersOn, stateOn, removed, newcomer, letIn } =
      await withSomebodyRemoved();
    // Both kinds that begin with group get the list and a signed state. A conversation gets the
    // list alone, so the newcomer holds no signature that the true state would have to displace.
    if (kind.startsWith('group')) await feign(removed, groupId, ids(people), newcomer);
    else await newcomer._receiveGroupUpdate(idOf(removed), update(removed, groupId, ids(people)));
    // The two bare kinds stay in the false group; the one remaining kind leaves it first. Having
    // left must not count as having left the real group of the same id.
    if (kind !== 'group' && kind !== 'conversation') await newcomer.leaveGroup(chatId);
    newcomer._groups.founders.clear(); // a minute later
    if (at) village.leave(founder);
    await letIn(people[at]!);
    // Taken after the newcomer was let in, because that makes a new state. An earlier one would
    // not have him among its members.
    const truth = stateOn(people[at]!);
    await eventually(() => expect(stateOn(newcomer)).toEqual(truth));
    expect(membersOn(newcomer)).toEqual(ids(people.filter(app => app !== removed)));
    // The same false group is told once more, now that the real state is there. The receiving
    // calls are awaited inside feign, so the next line can check at once that nothing has moved.
    await feign(removed, groupId, ids(people), newcomer);
    expect(stateOn(newcomer)).toEqual(truth);
  },
);

/** A group whose id tells no founder. */
async function oldGroup([founder, ...others]: App[], signed = true): Promise<{ id: ChatId; groupId: string }> {
  // The id is random and does not come from createGroupChat, which is what makes this an old
  // group.
  const groupId = randomId('g');
  const seed = { groupId, name: 'Classe', members: ids([founder!, ...others]), admins: [idOf(founder!)] };
  const chat = founder!._ensureGroupChat(seed);
  // The list is sent before roles are switched on, so members know the group as one without roles
  // first. With signed set to false it stays that way and no device should hold a state. The
  // returned chat id is used on other devices too, so it has to be the same on all of them.
  await founder!._broadcastGroup(chat, 'create');
  if (signed) await founder!.activerEtatV2(chat.id);
  return { id: chat.id, groupId };
}

// People holds four members and one outsider; the gaps in the destructuring skip members who play
// no part of their own. The false group lists all five, so the newcomer believes himself a member
// of it when he leaves.
test('whom the founder lets in after he has left a false group stays in, though an old id tells no founder', async () => {
  const { village, people } = await Village.of(4, { outsiders: 1 });
  const [founder, , removed, , newcomer] = people as [App, App, App, App, App];
  const { id, groupId } = await oldGroup(people.slice(0, 4));
  await founder.removeGroupMember(id, idOf(removed));
  await feign(removed, groupId, ids(people), newcomer);
  await newcomer.leaveGroup(id);
  await village.quiet();
  await founder.addGroupMembers(id, [idOf(newcomer)]);
  await village.quiet();
  // The new name is a probe: it reaches the newcomer only if he still takes part in the real
  // group. The last check covers the other side, that his leaving of the false group was not
  // counted by the founder as leaving the real one.
  await founder.renameGroup(id, 'Examens');
  await eventually(() => expect(groupOn(newcomer, groupId)?.name).toBe('Examens'));
  expect(groupOn(founder, groupId).members).toContain(idOf(newcomer));
});

test('a false signed class of an old group without roles, which somebody removed gives to a new device of its founder, ends there', async () => {
  const { village, people } = await Village.of(4);
  const [founder, , removed, friend] = people as [App, App, App, App];
  const { id, groupId } = await oldGroup(people, false);
  await village.quiet();
  await founder.removeGroupMember(id, idOf(removed));
  await village.quiet();
  // The phone goes away before the laptop exists, so the laptop hears of the false class first and
  // cannot be warned by its own account.
  village.leave(founder);
  const laptop = village.otherDevice(founder);
  await feign(removed, groupId, ids(people), laptop);
  await village.comeBack(founder);
  // Both directions are tried, since the request names an account and not a device: the founder's
  // laptop shares his id with the phone. Whoever answers, the false signed state must not spread
  // to the phone or to the friend.
  for (const [asking, asked] of [
    [founder, friend],
    [friend, founder],
  ] as const) {
    asking._demanderEtat(groupOn(asking, groupId), idOf(asked));
    // A state that must not arrive can only be checked once the answers are through. Without this
    // wait the next line would pass before anything had happened.
    await village.quiet();
    expect(groupOn(asking, groupId).state).toBeUndefined();
  }
  const truth = ids([founder, people[1]!, friend]);
  await eventually(() => expect(groupOn(laptop, groupId).members.toSorted()).toEqual(truth));
  expect(groupOn(laptop, groupId).state).toBeUndefined();
});

// The rogue is still a member here, not somebody removed, so leaving out former members would not
// be enough. The laptop has to end with the very state that another pupil holds, and with the
// founder as its only admin.
test('the founder who has lost his phone has an old group from its members, not from one who says that he leads it', async () => {
  const { village, people } = await Village.of(4);
  const [founder, pupil, rogue] = people as [App, App, App];
  const { groupId } = await oldGroup(people);
  await village.quiet();
  village.leave(founder);
  const laptop = village.otherDevice(founder);
  await laptop._receiveGroupUpdate(idOf(rogue), update(rogue, groupId, ids(people)));
  await eventually(() => expect(groupOn(laptop, groupId).state).toEqual(groupOn(pupil, groupId).state));
  expect(groupOn(laptop, groupId).admins).toEqual([idOf(founder)]);
});

/** Lists a document, and returns the list that the others are sent. */
const adding = (village: Village, id: ChatId) => async (by: App, name: string) => {
  // The document is made up and no file is uploaded. The fields only agree in shape: 10 bytes fit
  // into one block of 8388608, so there is one block. The id is built from the name, which later
  // tests use to name the documents they list as removed.
  const cours = { id: `lib_${name}`, blobId: 'ab'.repeat(16), name, mime: 'application/pdf', size: 10, subject: '' };
  const file = { sha256: 'a'.repeat(64), cle: `${'A'.repeat(43)}=`, nbBlocs: 1, tailleBloc: 8_388_608 };
  const entry: LibraryEntry = { ...cours, ...file, type: 'td', author: idOf(by), tags: [], ts: Date.now(), pinned: false };
  // The change is given as a function of the list held at that time, so the new entry is added to
  // what the device already knows.
  const manifest = await changeLibrary(by, id, held => ajouterEntree(held, entry, { par: idOf(by) }));
  spread(by, by.chats.get(id)!, manifest);
  // Waits until the list has reached the others. If the next member added a document sooner, he
  // would start from a list without this one, and where the newest list counts that would drop it.
  await village.quiet();
  return manifest;
};

test('in an old group without roles a former version, for which the newest list counts, keeps the documents of all', async () => {
  const { village, people } = await Village.of(3);
  const { id, groupId } = await oldGroup(people, false);
  // Until then it may be somebody removed who tells of it
  await eventually(() => expect(people.filter(app => isOnHisWord(app, groupOn(app, groupId)))).toEqual([]));
  await village.quiet();
  const add = adding(village, id);
  // Three members add one after the other, each from his own device. Only the last list is looked
  // at: it must hold all three documents in the order in which they were added, because a device
  // that goes by the newest list alone sees nothing else.
  await add(people[0]!, 'cours');
  await add(people[1]!, 'notes');
  const { entries } = await add(people[2]!, 'examen');
  expect(entries.map(({ name }) => name)).toEqual(['cours', 'notes', 'examen']);
});

test('in an old group without roles no member has the library emptied by the new device of a founder who has lost his phone', async () => {
  const { village, people } = await Village.of(3);
  const [founder, pupil, rogue] = people as [App, App, App];
  const { id, groupId } = await oldGroup(people, false);
  // The first list must be everywhere before documents are added. The same holds for both
  // documents before the phone goes away, since the laptop can learn of them only from other
  // members.
  await village.quiet();
  const add = adding(village, id);
  await add(founder, 'cours');
  await add(pupil, 'notes');
  village.leave(founder);
  const laptop = village.otherDevice(founder);
  await laptop._receiveGroupUpdate(idOf(rogue), update(rogue, groupId, ids(people)));
  // Cleared on the pupil too, so that neither device can lean on what it remembered of the founder
  // when the lists are compared.
  for (const app of [laptop, pupil]) app._groups.founders.clear(); // a minute later
  // The later keys replace those of the rogue's own library: no entries, both documents listed as
  // removed, and version 9, which is ahead of what three additions can be expected to reach. The
  // signature on the next line is truly his.
  const made = { ...rogue.bibliothequeDe(id), version: 9, entries: [], removed: ['lib_cours', 'lib_notes'] };
  const manifest = await signerBibliotheque(made, rogue.me!.identity.sign.private, idOf(rogue));
  await laptop._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'library-update', groupId, manifest });
  // The laptop now publishes a list under the founder's name. Had it built on the emptied one, the
  // pupil would be left with examen alone; he must still have cours and notes before it.
  await add(laptop, 'examen');
  expect(pupil.bibliothequeDe(id).entries.map(({ name }) => name)).toEqual(['cours', 'notes', 'examen']);
});

test('a device that has known a false group for longer than the account has known the real one takes that', async () => {
  const { people, village, groupId, founder, stateOn, removed, newcomer, letIn } = await withSomebodyRemoved();
  await letIn(founder);
  await village.quiet();
  const laptop = village.otherDevice(newcomer);
  // The laptop is taken away before it is told anything, so the false group is the only one it has
  // when it comes back.
  village.leave(laptop);
  await feign(removed, groupId, ids(people), laptop);
  // Makes the false group look older than the real one on the newcomer's phone. When two devices
  // of one account disagree, having known a group for longer must not be enough to win.
  groupOn(laptop, groupId).createdAt = 1;
  await village.comeBack(laptop);
  await eventually(() => expect(stateOn(laptop)).toEqual(stateOn(founder)));
  // Checks the other direction: the laptop takes the real group, and the phone has not taken the
  // false one from it.
  expect(stateOn(newcomer)).toEqual(stateOn(founder));
});

test('a member who tells another one of a new group before its founder does leads it for nobody', async () => {
  const { people, village } = await Village.of(4);
  const [founder, rogue, victim] = people as [App, App, App];
  // Done before the group exists, so it holds for the list that creates it.
  hideFrom(rogue, victim);
  // Nothing is awaited between the founding and the rogue's list, which is handed to the victim
  // directly. The wait for a quiet village comes only after both.
  const { id, groupId }: Chat = founder.createGroupChat({ name: 'Classe', memberIds: ids(people) });
  await victim._receiveGroupUpdate(idOf(rogue), update(rogue, groupId!, ids(people)));
  await village.quiet();
  await founder.activerEtatV2(id);
  // The owner of the state shows whom the victim follows: he could hold a state owned by the
  // founder only by taking the founder's group over the rogue's claim.
  await eventually(() => expect(groupOn(victim, groupId!).state?.owner).toBe(idOf(founder)));
});

// The number is where the slice of people starts: 0 lists all five, 1 leaves out the founder, so
// the false class cannot be told by the founder's presence in it.
test.each([
  ['a class', 0],
  ['a class without its founder', 1],
])('in a group without roles nobody leads %s of his own for a new device', async (_what, from) => {
  const { village, people, groupId } = await Village.of(5);
  // Owner means the owner of the new device here, at index 1, and not the founder at index 0.
  const [, owner, rogue, friend, other] = people as [App, App, App, App, App];
  const { id } = groupOn(friend, groupId);
  village.leave(owner);
  const laptop = village.otherDevice(owner);
  await feign(rogue, groupId, ids(people.slice(from)), laptop);
  // An ordinary member removes somebody, which a group without roles allows, and the list that
  // goes out brings the laptop the real class. The rogue was never removed, so the first four are
  // expected, with him among them, and other is gone.
  await friend.removeGroupMember(id, idOf(other));
  await eventually(() => expect(groupOn(laptop, groupId).members.toSorted()).toEqual(ids(people.slice(0, 4))));
  expect(groupOn(laptop, groupId).state).toBeUndefined();
});

test.each([false, true])(
  'a new device has its class from the user’s other one, not from somebody removed who was quicker (roles: %s)',
  async signed => {
    const { village, people, groupId } = await Village.of(5);
    const [founder, owner, rogue] = people as [App, App, App];
    const { id } = groupOn(founder, groupId);
    if (signed) await founder.activerEtatV2(id);
    // The same made-up document as in the helper above, but kept as a whole entry, because the
    // last check compares all of its fields and not only the name.
    const cours = { id: 'lib_cours', blobId: 'ab'.repeat(16), name: 'cours', mime: 'application/pdf', size: 10, subject: '' };
    const file = { sha256: 'a'.repeat(64), cle: `${'A'.repeat(43)}=`, nbBlocs: 1, tailleBloc: 8_388_608 };
    const entry: LibraryEntry = { ...cours, ...file, type: 'td', author: idOf(founder), tags: [], ts: Date.now(), pinned: false };
    spread(
      founder,
      groupOn(founder, groupId),
      await changeLibrary(founder, id, held => ajouterEntree(held, entry, { par: idOf(founder) })),
    );
    // Document and removal must both have reached the owner's phone before it leaves, as the
    // laptop has to get the class from it afterwards.
    await village.quiet();
    await founder.removeGroupMember(id, idOf(rogue));
    await village.quiet();
    const truth = ids(people.filter(app => app !== rogue));
    village.leave(founder);
    village.leave(owner);
    const laptop = village.otherDevice(owner);
    // The list names only the rogue and the owner, so the laptop knows no honest member whom it
    // could ask. The real class can first come from its own account when the phone returns.
    await laptop._receiveGroupUpdate(idOf(rogue), update(rogue, groupId, ids([rogue, owner])));
    laptop._groups.founders.clear(); // a minute later
    const made = { ...rogue.bibliothequeDe(id), version: 9, entries: [], removed: ['lib_cours'] };
    const manifest = await signerBibliotheque(made, rogue.me!.identity.sign.private, idOf(rogue));
    await laptop._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'library-update', groupId, manifest });
    await village.comeBack(owner);
    await eventually(() => expect(groupOn(laptop, groupId).members.toSorted()).toEqual(truth));
    // The emptied library at version 9 also lists this document as removed. The entry must come
    // back unchanged all the same, so neither the higher version nor the mark of removal may count
    // when they come from somebody outside the class.
    await eventually(() => expect(laptop.bibliothequeDe(id).entries).toEqual([entry]));
    expect(groupOn(laptop, groupId).admins).toEqual([idOf(founder)]);
  },
);

test('the founder who has lost his phone has the class from its members, though somebody removed was the first to tell', async () => {
  const { people, village, chatId, groupId, founder, stateOn } = await signedGroup(5);
  const [, , pupil, removed] = people as [App, App, App, App];
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  village.leave(founder);
  const laptop = village.otherDevice(founder);
  await laptop._receiveGroupUpdate(idOf(removed), update(removed, groupId, ids(people)));
  // Checked at once, before any member's answer is waited for. The list named its sender as admin,
  // yet the laptop already takes the founder for the only one.
  expect(groupOn(laptop, groupId).admins).toEqual([idOf(founder)]);
  await eventually(() => expect(stateOn(laptop)).toEqual(stateOn(pupil)));
});

test.each([
  ['the founder', 0],
  ['a pupil, while the founder is away,', 2],
])(
  'a new device of %s takes the class from who has it, not from somebody removed who says that he leads it',
  async (_who, at) => {
    const { people, village, chatId, groupId, founder, stateOn } = await signedGroup(6);
    const [owner, honest, removed] = [people[at]!, people[3]!, people[4]!];
    // Taken before the removal, since the removed one needs a state in which he is still a member
    // to build on. The truth is taken only after it.
    const old = stateOn(removed);
    await founder.removeGroupMember(chatId, idOf(removed));
    await village.quiet();
    const truth = stateOn(honest);
    // In the first row founder and owner are the same device, and the set keeps it from being sent
    // away twice.
    for (const lost of new Set([founder, owner])) village.leave(lost);
    const laptop = village.otherDevice(owner);
    // He makes himself admin and raises reign and version by 9000. From reign 1 and version 3 that
    // gives 9001 and 9003, far ahead of the real state, so a device that merely compared numbers
    // would follow him.
    const changes = { reign: old.reign! + 9000, roles: { ...old.roles, [idOf(removed)]: 'admin' as const } };
    const etat = await forge(removed, old, changes, old.version + 9000);
    await laptop._receiveGroupUpdate(idOf(removed), update(removed, groupId, ids(people)));
    await laptop._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat });
    // Whatever the user does before others have answered reaches nobody under his name.
    await expect(laptop._publierEtat(groupOn(laptop, groupId), { name: 'x' })).rejects.toThrow();
    await eventually(() => expect(stateOn(laptop)).toEqual(truth));
    expect(stateOn(honest)).toEqual(truth);
  },
);

test('whom a moderator lets in has the signed group, though a friend’s message was quicker and the founder is away', async () => {
  const { people, village, chatId, groupId, founder, moderator, stateOn } = await signedGroup(5, { outsiders: 1 });
  const [friend, newcomer] = [people[3]!, people[5]!];
  village.leave(founder);
  // Stands for the friend's message: it leaves a chat with only the two of them in it, and the
  // newcomer asks the friend for the rest. The moderator's invitation then meets a chat that is
  // already there and not an empty device.
  const chat = newcomer._ensureGroupChat({ groupId, name: 'Classe', members: ids([newcomer, friend]) });
  newcomer._demanderEtat(chat, idOf(friend));
  await moderator._ajouterMembres(groupOn(moderator, groupId), [idOf(newcomer)], { capacite: 'approve' });
  await eventually(() => expect(newcomer.chats.get(chatId)?.state).toEqual(stateOn(moderator)));
});

test('an admin who was removed rules neither through a new device of the founder nor through another admin who believes him', async () => {
  const { people, village, chatId, groupId, founder, stateOn } = await signedGroup(6);
  const [honest, removed, teacher] = people.slice(3) as [App, App, App];
  for (const one of [removed, teacher]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  // In this state he is still an admin, so the later version needs no change of roles, only the
  // higher numbers.
  const old = stateOn(removed);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const truth = stateOn(honest);
  village.leave(founder);
  const etat = await forge(removed, old, { reign: old.reign! + 9000 }, old.version + 9000);
  const sent = { kind: 'group-sync', action: 'state', groupId, etat } as const;
  // The sender is a real admin but the signer is the removed one. Who passes a state on must not
  // lend it his rights. The copy keeps the devices from sharing one object that either could
  // change.
  await honest._receiveGroupSync(idOf(teacher), structuredClone(sent));
  expect(stateOn(honest)).toEqual(truth);
  const laptop = village.otherDevice(founder);
  await laptop._receiveGroupUpdate(idOf(removed), update(removed, groupId, ids(people)));
  await laptop._receiveGroupSync(idOf(removed), structuredClone(sent));
  await eventually(() => expect(stateOn(laptop)).toEqual(truth));
});

test.each([
  ['the founder', 0],
  ['an admin, while the founder is away,', 1],
])('a new device of %s can change a small group from before admins said who leads it', async (_who, at) => {
  const { village, people } = await Village.of(4);
  const [founder, admin, friend, other] = people as [App, App, App, App];
  const { id, groupId } = await oldGroup(people);
  await village.quiet();
  const first = groupOn(founder, groupId).state!;
  const roles = { ...first.roles, [idOf(admin)]: 'admin', [idOf(other)]: 'admin' } as const;
  // Built with forge and handed out by hand, so that the states are exactly these two: the founder
  // names two admins, then one of those renames the group.
  const second = await forge(founder, first, { roles });
  for (const etat of [second, await forge(other, second, { name: 'Examens' })]) {
    const body = { kind: 'group-sync', action: 'state', groupId, etat } as const;
    // Each state is delivered under the id of its signer and in order, as the second is built on
    // the first. Every device gets a copy of its own.
    for (const app of people) await app._receiveGroupSync(etat.signer, structuredClone(body));
  }
  for (const lost of new Set([founder, people[at]!])) village.leave(lost);
  const laptop = village.otherDevice(people[at]!);
  const held = groupOn(friend, groupId);
  // The friend passes on the plain list and then the signed state, as a member who answers a new
  // device would. He is neither the founder nor an admin in this group.
  await laptop._receiveGroupUpdate(idOf(friend), friend._etatLegacy(held));
  await friend._envoyerEtat(held, idOf(laptop), held.state!);
  await village.quiet();
  // The rename is retried as a whole, because the laptop may refuse it until others have confirmed
  // the group.
  await eventually(() => laptop.renameGroup(id, 'Rentrée'));
  await eventually(() => expect(groupOn(friend, groupId).name).toBe('Rentrée'));
});

test.each([
  ['a version', 'the founder', 0],
  ['a version', 'another admin', 2],
  ['a version from before he was one', 'another admin', 2],
])('a moderator who gives %s first to a new device of %s removes nobody through it', async (kind, _who, at) => {
  const { people, village, chatId, groupId, founder, moderator, stateOn } = await signedGroup(7);
  const [, , admin, pupil, other] = people as [App, App, App, App, App];
  // From before somebody was made admin, for the row in which the moderator builds on an outdated
  // version that knows nothing of him.
  const before = stateOn(moderator);
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const truth = stateOn(pupil);
  village.leave(people[at]!);
  const laptop = village.otherDevice(people[at]!);
  // Away from the others, so that the moderator's version is all that the laptop hears for now.
  village.leave(laptop);
  const held = kind === 'a version' ? truth : before;
  // Takes the pupil out of the roles by destructuring; the next lines take him out of the members
  // and note him as lowered at the held reign. The three have to agree for the version to look
  // like a proper removal.
  const { [idOf(pupil)]: _, ...roles } = held.roles;
  const members = held.members.filter(id => id !== idOf(pupil));
  const lowered = { [idOf(pupil)]: held.reign! };
  // The version counts from the truth and not from the held state, so it is ahead in both cases:
  // with the truth at 4 it is 7. The name and the invite epoch of 77 are markers that would betray
  // the change if it got any further.
  const etat = await forge(moderator, held, { name: 'x', members, roles, lowered, inviteEpoch: 77 }, truth.version + 3);
  await laptop._receiveGroupUpdate(idOf(moderator), update(moderator, groupId, members));
  await laptop._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
  // The laptop does take this version for the time being. What matters is the next line: it
  // refuses to publish anything on top of it, or the pupil's removal would go out under an admin's
  // signature.
  expect(stateOn(laptop)).toEqual(etat);
  await expect(laptop.setSlowMode(chatId, 9)).rejects.toThrow();
  await village.comeBack(laptop);
  // The laptop goes back to a state with a lower version than the one it held, so the confirmation
  // by others must outweigh the number.
  await eventually(() => expect(stateOn(laptop)).toEqual(truth));
  expect(groupOn(laptop, groupId).amends).toBeUndefined();
  await eventually(() => laptop.setSlowMode(chatId, 9)); // once others have confirmed what it was given
  await eventually(() => expect(stateOn(other)).toEqual(stateOn(laptop)));
  // Looks at what the laptop has signed since, on a device that never saw the moderator's version:
  // name, members and invite epoch are the true ones, so nothing of it was carried along.
  expect(stateOn(other)).toMatchObject({ name: truth.name, members: truth.members, inviteEpoch: 0 });
});

test.each([
  ['let somebody in', 1],
  ['done nothing', 0],
])(
  'an admin’s new device learns from pupils who has left since the last admin’s change, when a moderator has %s',
  async (_what, count) => {
    const { people, village, chatId, founder, moderator, stateOn } = await signedGroup(7, { outsiders: 1 });
    // Leaving starts at index 5 and so ends with the outsider at index 7. That is why only its
    // first two, the members 5 and 6, are sent out of the group below.
    const [, , admin, pupil, , ...leaving] = people as [App, App, App, App, App, App, App];
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
    // With a count of 1 this is the outsider, with 0 an empty list, so the moderator's call then
    // adds nobody.
    const added = people.slice(7, 7 + count).map(idOf);
    await moderator._ajouterMembres(moderator.chats.get(chatId)!, added, { capacite: 'approve' });
    await village.quiet();
    // No admin is there while the two leave, so no admin has signed a list without them. The
    // laptop can learn of it only through what the pupil holds.
    for (const away of [founder, admin]) village.leave(away);
    for (const one of leaving.slice(0, 2)) {
      await one.leaveGroup(chatId);
      await village.quiet();
    }
    const laptop = village.otherDevice(admin);
    const chat = pupil.chats.get(chatId)!;
    await laptop._receiveGroupUpdate(idOf(pupil), pupil._etatLegacy(chat));
    await pupil._envoyerEtat(chat, idOf(admin), chat.state!);
    await eventually(() => expect(stateOn(laptop)).toEqual(stateOn(pupil)));
    await eventually(() => laptop.renameGroup(chatId, 'Examens')); // once others have confirmed what it was given
    // Members 0 to 4 remain, followed by whoever the moderator added: six in the first case, five
    // in the second. If the laptop had gone back to the last admin's list, the two who left would
    // be in again.
    await eventually(() =>
      expect(stateOn(pupil)).toMatchObject({ name: 'Examens', members: ids(people.slice(0, 5)).concat(added) }),
    );
  },
);

test.each(['in which somebody removed rules', 'which the founder is said to have founded', 'of his own'])(
  'whoever has found a member’s phone tells the laptop of no class %s',
  async what => {
    const { village, people, chatId, groupId, founder, stateOn, removed } = await withSomebodyRemoved();
    const phone = people[2]!;
    const laptop = village.otherDevice(phone);
    // The laptop first gets the class from its founder and must hold the real state before the
    // phone tells it anything. The test is about keeping a known class, unlike the next one, where
    // the laptop knows none.
    await laptop._receiveGroupUpdate(idOf(founder), update(founder, groupId, ids(people)));
    await village.quiet();
    const held = stateOn(founder);
    expect(stateOn(laptop)).toEqual(held);
    const { id: self, identity } = phone.me!;
    const members = ids(people);
    const keys = await thumbprintsOf(phone, members);
    // Makes a second version on top of a first one, with the phone as its maker. Only the owner
    // differs: the founder, or the phone itself.
    const found = (owner: string) => etatSuivant(creerEtatGenesis({ groupId, owner, members, keys }), {}, { par: self });
    const roles = { ...held.roles, [idOf(removed)]: 'admin' as const };
    // The wording of the case picks the state. All three bear the phone's genuine signature, so
    // the laptop has to refuse them for what they claim and not for a bad signature.
    const etat = what.includes('rules')
      ? await forge(phone, held, { members, keys, roles, reign: held.reign! + 9000 }, held.version + 9000)
      : await signerEtat(found(what.includes('founder') ? idOf(founder) : self), identity.sign.private, self);
    // With everybody away, nobody can put the laptop right afterwards; it has to refuse by itself.
    for (const other of people) village.leave(other);
    // The creation time of -1 lies before that of any real group, so the phone also claims to have
    // known the class first.
    await laptop._receiveGroupSync(self, { kind: 'group-sync', action: 'state', groupId, etat, createdAt: -1 });
    expect(laptop.chats.get(chatId)!.members).not.toContain(idOf(removed));
    expect(stateOn(laptop)).toEqual(held);
  },
);

test.each(['a class that its founder never founded', 'a version that he never made'])(
  'a new laptop has the class from its founder, though whoever has stolen the phone has told it of %s',
  async what => {
    const { village, people, chatId, groupId, founder, stateOn, removed } = await withSomebodyRemoved();
    const phone = people[2]!;
    const laptop = village.otherDevice(phone);
    const { id: self, identity } = phone.me!;
    const members = ids(people);
    const keys = await thumbprintsOf(phone, members);
    const first = creerEtatGenesis({ groupId, owner: idOf(founder), members, keys });
    const held = stateOn(founder);
    const etat = what.includes('founded')
      ? await signerEtat(etatSuivant(first, {}, { par: self }), identity.sign.private, self)
      : await forge(phone, held, { members, keys, reign: held.reign! + 9000 }, held.version + 9000);
    // The laptop is not in people and so stays. It hears the phone alone, through the direct calls
    // below.
    for (const other of people) village.leave(other);
    await laptop._receiveGroupUpdate(self, update(founder, groupId, members));
    await laptop._receiveGroupSync(self, { kind: 'group-sync', action: 'state', groupId, etat, createdAt: 1 });
    // The false class is taken for now, as the laptop knows no other. This makes sure that the
    // rest of the test really replaces something.
    expect(laptop.chats.get(chatId)!.members).toContain(idOf(removed));
    await village.comeBack(founder);
    // The rename makes the founder send a new state, and the laptop must then hold exactly his,
    // without the one who was removed.
    await founder.renameGroup(chatId, 'Examens');
    await eventually(() => expect(stateOn(laptop)).toEqual(stateOn(founder)));
    expect(laptop.chats.get(chatId)!.members).not.toContain(idOf(removed));
  },
);

test('nobody is in another class because its founder has switched the roles on once more, on a new device of a former version', async () => {
  const { people, chatId, groupId, founder, moderator, stateOn, removed } = await withSomebodyRemoved();
  const pupil = people[2]!;
  // The newest state is now signed by the moderator, so the pupil's device cannot see from its
  // signer alone what the founder's key is.
  await moderator.setSlowMode(chatId, 30);
  await eventually(() => expect(stateOn(pupil).signer).toBe(idOf(moderator)));
  delete pupil.chats.get(chatId)!.founderKey; // nor have former versions kept it
  // Here it is the founder himself who signs a first state, with everybody in it. The pupil must
  // keep the state he has, or the removed member would be back with him.
  await feign(founder, groupId, ids(people), pupil);
  expect(stateOn(pupil)).toEqual(stateOn(moderator));
  expect(pupil.chats.get(chatId)!.members).not.toContain(idOf(removed));
});

test.each([true, false])(
  'the founder who has lost his phone switches roles on when others have told him whether there are any (there are: %s)',
  async signed => {
    const { village, people, groupId } = await Village.of(4);
    const [founder, removed, pupil, other] = people as [App, App, App, App];
    const { id: chatId } = groupOn(founder, groupId);
    if (signed) await founder.activerEtatV2(chatId);
    await founder.removeGroupMember(chatId, idOf(removed));
    await village.quiet();
    // Only the removed one is left, so whatever the laptop hears comes from him. His list names
    // the founder as admin and still has himself in it.
    for (const one of [founder, pupil, other]) village.leave(one);
    const laptop = village.otherDevice(founder);
    await laptop._receiveGroupUpdate(idOf(removed), update(founder, groupId, ids(people)));
    // Switching roles on now would sign that list in the founder's name and bring the removed one
    // back. The call has to fail until others have told what they hold.
    await expect(laptop.activerEtatV2(chatId)).rejects.toMatchObject({ code: 'groupe_non_confirme' });
    for (const one of [pupil, other]) await village.comeBack(one);
    // Retried until the confirmations are in. Where roles existed already, the call must settle as
    // well, and pupil and laptop must agree on one state in either case.
    await eventually(() => laptop.activerEtatV2(chatId));
    await eventually(() => expect(groupOn(pupil, groupId).state).toEqual(groupOn(laptop, groupId).state));
    expect(groupOn(pupil, groupId).members).not.toContain(idOf(removed));
  },
);

test('a new laptop has the class from its members while the founder is away, though somebody removed has told it of one without roles', async () => {
  const { village, people, chatId, groupId, founder, stateOn, removed } = await withSomebodyRemoved();
  const phone = people[2]!;
  for (const one of [founder, phone]) village.leave(one);
  const laptop = village.otherDevice(phone);
  await laptop._receiveGroupUpdate(idOf(removed), update(removed, groupId, ids(people)));
  // The expected state is read from the phone, which is away but still holds the last one it had.
  // The laptop must get that same state from the remaining members.
  await eventually(() => expect(laptop.chats.get(chatId)!.state).toEqual(stateOn(phone)));
});

test.each([
  ['a class', 'an old group', 4, 0],
  ['a message', 'an old group', 3, 0],
  ['a class', 'a group', 4, 10],
  ['a signed class', 'an old group', 4, 10],
  ['a signed class', 'an old group', 2, 10],
])(
  'somebody removed, who is first to send the founder’s new laptop %s, leads %s without roles for nobody (members: %i, days: %i)',
  async (what, kind, count, days) => {
    const { village, people, groupId: newId } = await Village.of(count);
    const [founder, removed] = people as [App, App];
    const groupId = kind.includes('old') ? (await oldGroup(people, false)).groupId : newId;
    await village.quiet();
    const { id } = groupOn(founder, groupId);
    await founder.removeGroupMember(id, idOf(removed));
    await village.quiet();
    const rest = people.filter(app => app !== removed);
    // Puts the real lists far into the past, so the list of the removed one is newer by its time.
    // Being newer must not decide.
    for (const app of rest) groupOn(app, groupId).setAt = { group: 1000 }; // long ago
    groupOn(founder, groupId).createdAt = 1000;
    village.leave(founder);
    const laptop = village.otherDevice(founder);
    // With days the list names only the two of them, so the laptop knows nobody else to ask;
    // without, it names everybody.
    const told = ids(days ? [founder, removed] : people);
    if (what.includes('signed')) await feign(removed, groupId, told, laptop);
    else if (what === 'a message') laptop._ensureGroupChat({ groupId, name: 'Classe', members: ids([founder, removed]) });
    else await laptop._receiveGroupUpdate(idOf(removed), update(removed, groupId, told));
    // Refused or not, the outcome has to be the same. If the rename goes through, it is a change
    // in the founder's name on top of the false list, which must not spread.
    await laptop.renameGroup(id, 'Examens').catch(() => {}); // others may have to confirm it first
    // With two people there is no third one, and after the removal the founder is alone in the
    // group.
    const friend = people[2];
    if (friend) friend._demanderEtat(groupOn(friend, groupId), idOf(founder));
    await village.quiet();
    // Ages the false group instead of waiting: ten days are 864000000 milliseconds. The phone is
    // then asked to catch up over the same span. With 0 days the date stays as it is.
    groupOn(laptop, groupId).createdAt -= days * 86_400_000;
    await village.comeBack(founder);
    if (days) await founder._catchUpGroups(days * 86_400_000);
    await new Promise(resolve => setTimeout(resolve, 2500)); // lists may be made anew until then
    await eventually(() => {
      for (const app of [laptop, ...rest]) expect(groupOn(app, groupId).members.toSorted()).toEqual(ids(rest));
    });
    expect(groupOn(laptop, groupId).state).toBeUndefined();
  },
);

test.each([
  ['the user’s phone after ten days', 'a signed class', 10],
  ['its members when the phone is lost', 'a class', 0],
])(
  'a pupil’s new laptop has a class without roles from %s, though somebody removed has written there first, and told it of %s',
  async (_who, what, days) => {
    const { village, people, groupId: newId } = await Village.of(4);
    const [founder, removed, pupil] = people as [App, App, App];
    // The row with the phone uses an old id and the row without it a new one, where the members
    // have to answer because the phone never returns.
    const groupId = days ? (await oldGroup(people, false)).groupId : newId;
    await village.quiet();
    await founder.removeGroupMember(groupOn(founder, groupId).id, idOf(removed));
    await village.quiet();
    removed._emit = async () => 'sent'; // he answers nobody with what he knows
    village.leave(pupil);
    const laptop = village.otherDevice(pupil);
    const chat = laptop._ensureGroupChat({ groupId, name: 'Classe', members: ids([laptop, removed]) });
    laptop._demanderEtat(chat, idOf(removed));
    const { id: self, identity } = removed.me!;
    if (what === 'a class') await laptop._receiveGroupUpdate(self, update(removed, groupId, ids(people)));
    else {
      const keys = await thumbprintsOf(removed, ids(people));
      const first = creerEtatGenesis({ groupId, owner: self, members: ids(people), keys });
      const etat = await signerEtat(first, identity.sign.private, self);
      await laptop._receiveGroupSync(self, { kind: 'group-sync', action: 'state', groupId, etat });
      // The laptop has had the false class for ten days, but the phone has known the real one
      // since 1000 and so for much longer.
      chat.createdAt -= days * 86_400_000;
      groupOn(pupil, groupId).createdAt = 1000;
      await village.comeBack(pupil);
    }
    const truth = ids(people.filter(app => app !== removed));
    // Reads the chat object made above and not a fresh lookup, so the right class has to be put
    // into that same object. The true members replace the false ones and the signed state is gone.
    await eventually(() => expect(chat.members.toSorted()).toEqual(truth));
    expect(chat.state).toBeUndefined();
  },
);

test.each([true, false])(
  'a new laptop that has the class from the user’s phone does not take a false one from his tablet, which somebody removed has told first (roles: %s)',
  async signed => {
    const { village, people } = await Village.of(4);
    const [founder, removed, pupil] = people as [App, App, App];
    const { id, groupId } = await oldGroup(people, signed);
    await village.quiet();
    await founder.removeGroupMember(id, idOf(removed));
    await village.quiet();
    removed._emit = async () => 'sent'; // he answers nobody with what he knows
    // The phone has known the class since 1000 and the tablet the false one since 2000, so the
    // phone has the older claim within the account.
    groupOn(pupil, groupId).createdAt = 1000;
    village.leave(pupil);
    const tablet = village.otherDevice(pupil);
    await feign(removed, groupId, ids(people), tablet);
    groupOn(tablet, groupId).createdAt = 2000;
    village.leave(tablet);
    const laptop = village.otherDevice(pupil);
    await laptop._receiveGroupUpdate(idOf(founder), founder._etatLegacy(groupOn(founder, groupId)));
    await village.comeBack(pupil);
    // The phone has given the laptop its answer and is silent from here on. What the tablet learns
    // when it returns must come from elsewhere, while the laptop must not follow the tablet
    // although both belong to one user.
    pupil._emit = async () => 'sent'; // switched off
    await village.comeBack(tablet);
    const truth = ids(people.filter(app => app !== removed));
    await eventually(() => expect(groupOn(tablet, groupId).members.toSorted()).toEqual(truth));
    expect(groupOn(laptop, groupId).members.toSorted()).toEqual(truth);
  },
);

test('the founder who has lost his phone has a class without roles from its members, though somebody removed has told him of one with only the two of them', async () => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, removed, friend] = people as [App, App, App];
  const { id } = groupOn(founder, groupId);
  await founder.removeGroupMember(id, idOf(removed));
  await village.quiet();
  village.leave(founder);
  const laptop = village.otherDevice(founder);
  // The false list names nobody but the founder and its sender, so the laptop cannot find the
  // other members by it. It is the friend's rename, sent to the whole class, that brings the real
  // list.
  await laptop._receiveGroupUpdate(idOf(removed), update(removed, groupId, ids([founder, removed])));
  await friend.renameGroup(id, 'Examens');
  const truth = ids(people.filter(app => app !== removed));
  await eventually(() => expect(groupOn(laptop, groupId).members.toSorted()).toEqual(truth));
  expect(groupOn(laptop, groupId).name).toBe('Examens');
});

test.each([
  ['class with roles', true, false],
  ['class without roles', false, false],
  ['class with roles and an old id', true, true],
])(
  'on a new laptop whose first message of a %s is of somebody removed, the answers go to the class once another one has written',
  async (_, signed, isOld) => {
    // Only the class with roles and a new id comes ready made. The old one is founded afterwards
    // among the same people, which is why its id is chosen on the next line.
    const { people, village, ...made } = await (signed && !isOld ? signedGroup(4) : Village.of(4));
    const groupId = isOld ? (await oldGroup(people)).groupId : made.groupId;
    await village.quiet();
    const [founder, removed, pupil, friend] = people as [App, App, App, App];
    await founder.removeGroupMember(groupOn(founder, groupId).id, idOf(removed));
    await village.quiet();
    removed._emit = async () => 'sent'; // he answers nobody with what he knows
    village.leave(pupil); // lost
    const laptop = village.otherDevice(pupil);
    // The removed one writes first and the friend second; the order is the point of the test. The
    // answers must go to the founder and the friend, not to the one who opened the chat, nor to
    // the user's own account.
    for (const by of [removed, friend]) await write(by, groupId, laptop);
    await eventually(() => expect(laptop._recipients(groupOn(laptop, groupId)).toSorted()).toEqual(ids([founder, friend])));
  },
);

test('on a new laptop whose first message is of a friend who is asleep, somebody removed from a group with an old id founds nothing', async () => {
  const { village, people } = await Village.of(4);
  const [founder, removed, pupil, friend] = people as [App, App, App, App];
  const { id, groupId } = await oldGroup(people);
  await village.quiet();
  // Kept from before the removal: a state that was valid then and has the removed one as a member.
  // It is outdated, not made up.
  const former = groupOn(removed, groupId).state!;
  await founder.removeGroupMember(id, idOf(removed));
  await village.quiet();
  for (const one of [founder, pupil, friend]) village.leave(one);
  const laptop = village.otherDevice(pupil);
  for (const by of [friend, removed]) await write(by, groupId, laptop);
  await laptop._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat: former });
  expect(groupOn(laptop, groupId).state).toBeUndefined();
  // The friend wrote first, so answers go to him alone even while he is asleep and cannot confirm
  // anything. The later message and the old state of the removed one gain him nothing.
  expect(laptop._recipients(groupOn(laptop, groupId))).toEqual([idOf(friend)]);
  await village.comeBack(friend);
  await eventually(() => expect(groupOn(laptop, groupId).state).toEqual(groupOn(founder, groupId).state));
});

test.each([
  ['once the phone is back', true, true],
  ['once the founder writes', false, true],
  ['though the phone is lost and the founder asleep', false, false],
])(
  'somebody removed from a group without roles stays out though he has switched them on in the founder’s name for a new laptop, %s',
  async (_, isBack, isLed) => {
    const { village, people, groupId } = await Village.of(6);
    const [founder, removed, pupil] = people as [App, App, App];
    const { id } = groupOn(founder, groupId);
    await founder.removeGroupMember(id, idOf(removed));
    await village.quiet();
    // When the founder does not lead, he is away as well, and an ordinary member has to bring the
    // real list.
    for (const app of isLed ? [pupil] : [pupil, founder]) village.leave(app);
    const laptop = village.otherDevice(pupil);
    const members = ids(people);
    const first = creerEtatGenesis({ groupId, owner: idOf(founder), members, keys: await thumbprintsOf(removed, members) });
    // The owner stays the founder, but signer and maker are set to the removed one, to match the
    // key that signs. The state thus says openly that somebody else switched the roles on for the
    // founder.
    const signed = { ...first, reign: 0, signer: idOf(removed), updatedBy: idOf(removed) };
    const etat = await signerEtat(signed, removed.me!.identity.sign.private, idOf(removed));
    await laptop._receiveGroupUpdate(idOf(removed), update(founder, groupId, members));
    await laptop._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat });
    await village.quiet();
    if (isBack) await village.comeBack(pupil);
    await (isLed ? founder : people[3]!).renameGroup(id, 'Examens');
    // Holds the devices that can have heard the rename: members 3 to 5 and the laptop, the founder
    // if he was there, and the phone if it came back. One that is away would still have the old
    // name and fail the check for no reason.
    const devices = [...people.slice(3), laptop, ...(isLed ? [founder] : []), ...(isBack ? [pupil] : [])];
    // One poll covers all devices, so they must have the name, the members and no state at the
    // same moment.
    await eventually(() => {
      for (const app of devices) {
        const { name, members, state } = groupOn(app, groupId);
        expect([name, members.toSorted(), state]).toEqual(['Examens', ids(people.filter(one => one !== removed)), undefined]);
      }
    });
  },
);

test('a false class that is still being stored when the user’s phone tells of the right one ends without a fault', async () => {
  const { village, people } = await Village.of(3);
  const [founder, removed, pupil] = people as [App, App, App];
  const { groupId } = await oldGroup(people, false);
  await village.quiet();
  village.leave(pupil);
  const laptop = village.otherDevice(pupil);
  // The method loses its object when it is taken off like this, which is why it is called with the
  // laptop given explicitly below.
  const { _persistChat: persist } = laptop;
  const lists = { ...pupil._etatLegacy(groupOn(pupil, groupId)), createdAt: 1000 };
  laptop._persistChat = async chat => {
    if (chat.state) {
      // Put back before the phone's message is handed over, since taking that message may store
      // the chat again and would set this off a second time. The message is not awaited, so it is
      // handled while the false class is still being stored. Should it fail, nobody catches the
      // rejection here, and Vitest reports it as an error of the run.
      laptop._persistChat = persist;
      void laptop._receiveGroupUpdate(idOf(pupil), lists);
    }
    return persist.call(laptop, chat);
  };
  await feign(removed, groupId, ids(people), laptop);
  await eventually(() => expect(groupOn(laptop, groupId)).toMatchObject({ state: undefined, admins: [idOf(founder)] }));
});
