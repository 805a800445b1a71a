/*
 * Plays out groups of several app instances in one process and checks which signed state a device
 * ends up with when the first person to tell it of a group was removed, is out of date or leaves
 * something out. Most tests bring a group to a known state, let chosen people leave, build a rival
 * state with forge and hand it straight to the device's receive methods. They then wait until the
 * device holds the same state as somebody still in the group. Changes are separated by
 * village.quiet(), so that each one has spread before the next is made or a state is captured.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { forge, groupOn, idOf, ids, signedGroup, Village } from '../../../../tests/support/village.ts';
import { empreinteGenesis, signerEtat } from '../../groups/groupe.ts';
import type { GroupState } from '../../groups/types.ts';
import { T } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import { answerRequest, ask } from './catching-up.ts';
import { _ajouterMembres } from './own-changes.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

/** Somebody has nothing newer than this version whenever he is asked. */
function confirm(by: App, { groupId }: GroupState): void {
  // Replaces the handler on this one instance, so from now on the app drops whatever sync it
  // receives other than a state-request. It keeps repeating its confirmation and takes in no newer
  // state itself.
  by._receiveGroupSync = async (from, { action }) => {
    const answer = { kind: 'group-sync', action: 'hello', groupId, current: true } as const;
    if (action === 'state-request') await by._emit(from, T.GROUP_SYNC, answer);
  };
}

/** Somebody is the first to tell a device of a group, and confirms it. */
async function tellFirst(by: App, device: App, etats: GroupState[]): Promise<void> {
  // The list must not be empty: group, members and owner all come from its first state, even when
  // later ones follow.
  const { groupId, members, owner } = etats[0]!;
  // Goes first, so that a state-request the device sends on hearing of the group already meets the
  // stubbed answer.
  confirm(by, etats[0]!);
  // The teller is named as admin beside the owner, whatever the states that follow say of his
  // role.
  const update = { kind: 'group-update', action: 'create', groupId, members, admins: [owner, idOf(by)] } as const;
  await device._receiveGroupUpdate(idOf(by), structuredClone(update));
  // One after the other, because a later state may be built on the one before it.
  for (const etat of etats) await device._receiveGroupSync(idOf(by), { kind: 'group-sync', action: 'state', groupId, etat });
}

/** A class of seven with two admins beside the founder, who has just removed the first of them. */
async function withAdminRemoved() {
  const made = await signedGroup(7, { outsiders: 1 });
  const { people, village, chatId, founder, stateOn } = made;
  // Seven members take places 0 to 6, so the single outsider is at 7. Places 0, 1, 5 and 6 are
  // skipped here.
  const [, , removed, admin, pupil, , , outsider] = people as [App, App, App, App, App, App, App, App];
  for (const one of [removed, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  // Captured before the removal, on his own device: he is still a member and an admin in it, which
  // makes it the base for the states he signs later.
  const old = stateOn(removed);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  return { ...made, removed, admin, pupil, outsider, old };
}

/** A version with only these people. */
function among(people: App[], by: App, old: GroupState, ahead: number): Promise<GroupState> {
  // Filters the old list instead of mapping the people, so the members keep their former order.
  const members = old.members.filter(id => ids(people).includes(id));
  const reign = old.reign! + ahead;
  // Whoever is left out gets an entry in lowered at the new reign. With three of seven kept and
  // 9000 ahead, four entries stand at the old reign plus 9000, and the version rises by 9000 too.
  const gone = old.members.filter(id => !members.includes(id)).map(id => [id, reign]);
  const roles = Object.fromEntries(members.map(id => [id, old.roles[id]!]));
  return forge(by, old, { members, roles, reign, lowered: Object.fromEntries(gone) }, old.version + ahead);
}

// The number selects the case: 0 is falsy and leads to a different genesis, while 9e15 is used as
// the reign itself. It lies just below the largest integer a number holds exactly, about 9.007e15.
test.each([
  ['another beginning of it', 0],
  ['numbers that nobody can have reached', 9e15],
])('somebody removed who is the first to tell a newcomer of the group, with %s, keeps him from nothing', async (_what, reign) => {
  const { village, groupId, chatId, founder, removed, outsider, old, stateOn } = await withAdminRemoved();
  const key = (await founder._empreinteDe(idOf(outsider)))!;
  const changes = { members: [...old.members, idOf(outsider)], keys: { ...old.keys, [idOf(outsider)]: key } };
  // Spreading 0 adds no property, so the first case passes no reign to forge at all.
  let etat = await forge(removed, old, {
    ...changes,
    roles: { ...old.roles, [idOf(outsider)]: 'member' },
    ...(reign && { reign }),
  });
  if (!reign) {
    // Another member list and a creation time one second earlier give the genesis a different
    // hash, so both fields are replaced together.
    const genesis = { ...old.genesis, members: [idOf(founder)], createdAt: old.genesis.createdAt - 1000 };
    const { private: key } = removed.me!.identity.sign;
    // Genesis and hash were changed after forge had signed, so the state is signed anew with the
    // removed person's own key.
    etat = await signerEtat({ ...etat, genesis, genesisHash: empreinteGenesis(genesis) }, key, idOf(removed));
  }
  await tellFirst(removed, outsider, [etat]);
  // Shows that the two cases start differently: the other genesis is taken at first, the huge
  // reign is not. Without this check the end of the test could pass although the first state had
  // never been held.
  expect(groupOn(outsider, groupId).state?.signer).toBe(reign ? undefined : idOf(removed));
  await founder.addGroupMembers(chatId, [idOf(outsider)]);
  await village.quiet();
  // A further change after the newcomer was added, so he has to follow the founder's later
  // versions as well as receive the first.
  await founder.renameGroup(chatId, 'Examens');
  await eventually(() => expect(stateOn(outsider)).toEqual(stateOn(founder)));
});

test('a new device that a removed admin gives a class of his own takes that of the user’s phone, not the other way', async () => {
  const { village, chatId, founder, removed, pupil, old, stateOn } = await withAdminRemoved();
  const truth = stateOn(pupil);
  village.leave(founder);
  const laptop = village.otherDevice(pupil);
  // The laptop and the phone share the pupil's account, and the state made here lists him, the
  // founder and the removed admin, with numbers 9000 ahead of the real ones.
  await tellFirst(removed, laptop, [await among([founder, removed, pupil], removed, old, 9000)]);
  await eventually(() => expect(laptop.chats.get(chatId)).toMatchObject({ state: truth }));
  // The phone must be unchanged: had the laptop's higher numbers won, both devices would agree on
  // the wrong state and the check above alone would not say which way it went.
  expect(stateOn(pupil)).toEqual(truth);
});

test('somebody removed who is the first to show a new device the group as it was stays out while those who lead it are away', async () => {
  const { people, village, founder, moderator, chatId, stateOn } = await signedGroup(9);
  const [, , admin, removed, pupil] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const old = stateOn(removed);
  await admin.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  // Puts the moderator one change beyond the removal, so the laptop has to reach a state that
  // neither the founder nor the admin signed last.
  await moderator.setSlowMode(chatId, 30);
  await village.quiet();
  for (const away of [founder, admin, pupil]) village.leave(away);
  const laptop = village.otherDevice(pupil);
  await tellFirst(removed, laptop, [old]);
  // Checked without waiting: the old state is a real one and is held at first, so what follows is
  // a replacement and not a refusal.
  expect(stateOn(laptop)).toEqual(old);
  await eventually(() => expect(stateOn(laptop)).toEqual(stateOn(moderator)));
});

test('a new device that knows of a removal does not go back on it with people who were away for long and have missed it', async () => {
  const group = await signedGroup(12);
  const { people, village, founder, moderator, chatId, groupId, stateOn } = group;
  const [, , admin, removed, pupil, ...others] = people as [App, App, App, App, App, ...App[]];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const back = others.slice(0, 5);
  // The methods are read without their object, which works because each is put back on the same
  // app at the same index and called through it again.
  const hearing = back.map(({ _receiveGroupSync }) => _receiveGroupSync);
  // Five of the seven others ignore group syncs while the removal spreads, so they still hold the
  // version from before it.
  for (const one of back) one._receiveGroupSync = async () => {};
  await admin.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  for (const [at, one] of back.entries()) one._receiveGroupSync = hearing[at]!;
  for (const away of [founder, admin, pupil]) village.leave(away);
  for (const one of back) one._noteReturn(true);
  const laptop = village.otherDevice(pupil);
  // Members and owner are taken out for the plain update and put back below, so the laptop
  // receives the moderator's state whole.
  const { members, owner, ...etat } = stateOn(moderator);
  await laptop._receiveGroupUpdate(idOf(moderator), {
    kind: 'group-update',
    action: 'create',
    groupId,
    members,
    admins: [owner],
  });
  const state = { kind: 'group-sync', action: 'state', groupId, etat: { members, owner, ...etat } } as const;
  await laptop._receiveGroupSync(idOf(moderator), state);
  expect(groupOn(laptop, groupId).isUnproven).toBe(true);
  // The laptop holds the right state but has no proof of it yet, and now asks precisely the five
  // who missed the removal. Their older answers must not replace it.
  for (const one of back) ask(laptop, groupOn(laptop, groupId), idOf(one));
  await village.quiet();
  expect(stateOn(laptop)).toEqual(stateOn(moderator));
});

test('a new device of the founder, whom a removed admin and a friend of his tell of a class of their own, finds the right one', async () => {
  const { village, founder, removed, admin, outsider, old, stateOn, chatId } = await withAdminRemoved();
  const truth = stateOn(admin);
  village.leave(founder);
  const laptop = village.otherDevice(founder);
  const people = [founder, removed, outsider];
  const keys = { ...old.keys, [idOf(outsider)]: (await removed._empreinteDe(idOf(outsider)))! };
  const roles = { [idOf(founder)]: 'admin', [idOf(removed)]: 'admin' } as const;
  // Carries the same charters as the right state, so the two differ in members, keys, roles and
  // numbers, not in what the founder has chartered.
  const changes = { members: people.map(idOf), keys, roles, charters: truth.charters, reign: old.reign! + 50 };
  // The friend confirms too, so two accounts vouch for this state: he and the removed admin, whom
  // tellFirst prepares.
  confirm(outsider, old);
  await tellFirst(removed, laptop, [await forge(removed, old, changes, old.version + 50)]);
  await village.quiet();
  // The admin is not in the member list the laptop was given, so it is made to ask him directly.
  laptop._demanderEtat(laptop.chats.get(chatId)!, idOf(admin)); // as when he writes
  await eventually(() => expect(stateOn(laptop)).toEqual(truth));
});

test('a removed admin does not come back for everybody through a new device of another one, which hears of him first', async () => {
  const { village, chatId, founder, removed, admin, pupil, outsider, old, stateOn, membersOn } = await withAdminRemoved();
  village.leave(admin);
  const truth = stateOn(pupil);
  const laptop = village.otherDevice(admin);
  const roles = { ...old.roles, [idOf(outsider)]: 'admin' as const };
  const keys = { ...old.keys, [idOf(outsider)]: (await removed._empreinteDe(idOf(outsider)))! };
  // The removed admin makes the outsider an admin here, so that the outsider can sign the next
  // state.
  const first = await forge(removed, old, { members: [...old.members, idOf(outsider)], roles, keys, reign: old.reign! + 9000 });
  // Built on the first and one reign higher, 9001 beyond the old one, and signed by somebody who
  // was never removed. It makes sense only after the first, hence the order in tellFirst.
  const second = await forge(outsider, first, { reign: first.reign! + 1 });
  await tellFirst(removed, laptop, [first, second]);
  await eventually(() => expect(stateOn(laptop)).toEqual(truth));
  // Retried, since renaming is refused for as long as the device's version is unproven.
  await eventually(() => laptop.renameGroup(chatId, 'Examens'));
  await eventually(() => expect(stateOn(founder).name).toBe('Examens'));
  expect(membersOn(founder)).toEqual(truth.members.toSorted());
});

test.each(['a new device', 'a newcomer'])('an admin who left out the founder’s last word shows %s no old class', async whom => {
  const { people, village, groupId, chatId, founder, moderator, stateOn } = await signedGroup(8, { outsiders: 1 });
  const [, , removed, admin, pupil, , gone, , newcomer] = people as [App, App, App, App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(removed), 'admin');
  await village.quiet();
  // Taken before the founder's next two changes. The removed admin later signs a state with these
  // charters, which therefore lacks what the founder did since.
  const { charters } = stateOn(founder);
  await founder.removeGroupMember(chatId, idOf(gone));
  await village.quiet();
  // Lies between the founder's two changes: one member is already gone, but the second admin does
  // not have his role yet. It is sent to the device at the end.
  const etat = stateOn(founder);
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(founder);
  const held = stateOn(removed);
  const next = await forge(removed, held, { reign: held.reign! + 1, charters });
  // Sent directly to the other first members, the one already removed included. The newcomer at
  // place 8 is left out, as he must learn of the group from the moderator.
  for (const app of people.slice(0, 8))
    if (app !== removed) await removed._envoyerEtat(groupOn(removed, groupId), idOf(app), next);
  await village.quiet();
  const device = whom === 'a newcomer' ? newcomer : village.otherDevice(pupil);
  if (device === newcomer) await moderator._ajouterMembres(groupOn(moderator, groupId), [idOf(device)], { capacite: 'approve' });
  else {
    device._ensureGroupChat({ groupId, members: stateOn(pupil).members });
    // Addressed to the pupil's own id, because his new device shares his account.
    answerRequest(pupil, groupOn(pupil, groupId), idOf(pupil));
  }
  await village.quiet();
  await admin.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  expect(stateOn(device)).toEqual(stateOn(admin));
  // A real but outdated state in which its sender is still an admin. The device has to be back at,
  // or still on, the admin's version afterwards.
  await device._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat });
  await eventually(() => expect(stateOn(device)).toEqual(stateOn(admin)));
});

test('whom a moderator lets in while the founder is away is sent the group once, and others only confirm it', async () => {
  const { people, village, groupId, founder, moderator, stateOn } = await signedGroup(8, { outsiders: 1 });
  const newcomer = people[8]!;
  village.leave(founder);
  // Empties the log, so that the count at the end covers only what is sent from the admission
  // onwards.
  village.sent.length = 0;
  await moderator._ajouterMembres(groupOn(moderator, groupId), [idOf(newcomer)], { capacite: 'approve' });
  await eventually(() => expect(stateOn(newcomer)).toEqual(stateOn(moderator)));
  // Having the state and having it confirmed are two steps: in between, the group is readable but
  // a rename is refused with its own error code.
  expect(groupOn(newcomer, groupId).isUnproven).toBe(true);
  await expect(newcomer.renameGroup(groupOn(newcomer, groupId).id, 'x')).rejects.toMatchObject({ code: 'groupe_non_confirme' });
  await eventually(() => expect(groupOn(newcomer, groupId).isUnproven).toBeUndefined());
  await village.quiet();
  // Counts full states sent to the newcomer by anybody. More than one would mean that those asked
  // for confirmation sent the group again.
  expect(village.sent.filter(({ to, body }) => to === idOf(newcomer) && body.action === 'state')).toHaveLength(1);
});

// The last two columns are the user's place among the people and the number of invented accounts.
// Places 0 to 5 are members and 6 to 9 outsiders, so 3 is the admin and 0 the founder.
test.each([
  ['somebody', 'an admin, with accounts that he has invented', 3, 4],
  ['somebody', 'the founder, with nobody else', 0, 0],
  ['an admin who was', 'the founder, with accounts that he has invented', 0, 4],
])('%s removed does not come back through the only device of %s', async (who, _what, at, count) => {
  const { people, village, chatId, founder, moderator, stateOn } = await signedGroup(6, { outsiders: 4 });
  const [admin, removed] = [people[3]!, people[4]!];
  // The removed person is made an admin beforehand only in the third case.
  for (const one of who === 'somebody' ? [admin] : [admin, removed]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const old = stateOn(removed);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const invented = people.slice(6, 6 + count);
  const user = people[at]!;
  // A Set, because in two cases the user is the founder himself and would otherwise leave twice.
  for (const lost of new Set([founder, user])) village.leave(lost);
  const laptop = village.otherDevice(user);
  // The laptop's user has not added these accounts, so they are not people he knows.
  for (const one of invented) laptop.contacts.get(idOf(one))!.added = false;
  const members = [...new Set([founder, user, removed, ...invented])].map(idOf);
  const keys = { ...old.keys };
  for (const one of invented) keys[idOf(one)] = (await removed._empreinteDe(idOf(one)))!;
  const reign = old.reign! + 9000;
  const roles = { [idOf(founder)]: 'admin', [idOf(user)]: 'admin', [idOf(removed)]: 'admin' } as const;
  const etat = await forge(removed, old, { members, roles, keys, reign });
  for (const one of invented) confirm(one, etat);
  village.sent.length = 0;
  await tellFirst(removed, laptop, [etat]);
  const confirmed = () =>
    new Set(village.sent.filter(({ body }) => body.action === 'hello' && body.current).map(({ from }) => from));
  // Those who confirm are the invented accounts and the removed person himself: 4 + 1 = 5, or 1
  // with nobody invented. Waiting for them shows that the rename is refused in spite of their
  // answers, not for want of them.
  await vi.waitFor(() => expect(confirmed().size).toBe(count + 1), 20_000);
  await village.quiet();
  await expect(laptop.renameGroup(chatId, 'Examens')).rejects.toThrow();
  const tablet = village.otherDevice(user);
  tablet._ensureGroupChat({ groupId: etat.groupId, members });
  // The laptop is asked by the user's next device while its own version is unconfirmed, and must
  // not pass that version on.
  answerRequest(laptop, groupOn(laptop, etat.groupId), idOf(user));
  await village.quiet();
  expect(stateOn(tablet)).toBeUndefined();
  // A change by somebody really in the group is what brings the laptop to the right version, after
  // which the same rename goes through.
  await moderator.setSlowMode(chatId, 30);
  await eventually(() => expect(stateOn(laptop)).toEqual(stateOn(moderator)));
  await eventually(() => laptop.renameGroup(chatId, 'Examens'));
  await eventually(() => expect(stateOn(moderator)).toMatchObject({ name: 'Examens' }));
  expect(stateOn(moderator).members).toEqual(ids(people.slice(0, 6)).filter(id => id !== idOf(removed)));
});

test('the founder is asked for somebody who was let in while he switched the roles on', async () => {
  const { village, people, groupId } = await Village.of(4, { outsiders: 1 });
  const [founder, other, , , newcomer] = people as [App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(founder); // neither hears of what the other does
  // Not awaited on purpose: the founder has to switch the roles on while this is still under way.
  const letIn = _ajouterMembres(other, groupOn(other, groupId), [idOf(newcomer)]);
  expect(groupOn(other, groupId).members).toContain(idOf(newcomer)); // at once: the roles may come at any moment
  await Promise.all([founder.activerEtatV2(id), letIn]);
  await village.comeBack(founder);
  // The founder's signed state was made without the newcomer, so the admission reaches him as a
  // request, and his approval puts the newcomer into everybody's state.
  const [request] = founder.pendingJoinRequests();
  expect(request).toMatchObject({ fromId: idOf(newcomer) });
  await founder.approuverAdhesion(id, request!.requestId);
  await village.quiet();
  for (const app of people) expect(groupOn(app, groupId).state!.members).toEqual(people.map(idOf));
});

test('a new laptop keeps the founder’s own version though several people who have missed it bring an older one, or know of no roles', async () => {
  const { people, village, groupId, founder, stateOn } = await signedGroup(8);
  const [, , removed, pupil, ...others] = people as [App, App, App, App, ...App[]];
  const former = stateOn(founder);
  // The same group in its older form, without signed roles, also taken before the removal. Its
  // lists still name the removed member.
  const lists = { ...founder._etatLegacy(groupOn(founder, groupId)), setAt: Date.now() };
  await founder.removeGroupMember(groupOn(founder, groupId).id, idOf(removed));
  await village.quiet();
  const truth = stateOn(founder);
  for (const app of people) village.leave(app);
  const laptop = village.otherDevice(pupil);
  laptop._ensureGroupChat({ groupId, members: ids([pupil, founder]) });
  const bring = (etat: GroupState, by: App) =>
    laptop._receiveGroupSync(idOf(by), { kind: 'group-sync', action: 'state', groupId, etat });
  await bring(truth, others[0]!);
  // Four people bring the former version against the one who brought the right one, so a mere
  // majority would choose wrongly.
  for (const by of [removed, ...others.slice(1)]) await bring(former, by);
  expect(stateOn(laptop)).toEqual(truth);
  // The lists come as plain updates and must not undo the removal either, although they bear no
  // version to compare.
  for (const by of others) await laptop._receiveGroupUpdate(idOf(by), lists);
  expect(stateOn(laptop)).toEqual(truth);
});
