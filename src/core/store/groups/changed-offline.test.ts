/*
 * Plays out what becomes of a group when its founder changes it offline while others change it
 * too, and checks on which version they all settle. A test builds a signed group, gives out roles,
 * takes the founder out of the village, lets both sides act and brings him back; `agreed` then
 * holds the listed people to one expectation. The roles are given, and the village has gone quiet,
 * before he leaves, so both sides start from the same version. `changeOffline` carries that
 * sequence for the later tests, which hand it the two sides as callbacks.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, hideFrom, idOf, ids, signedGroup } from '../../../../tests/support/village.ts';
import { isAdmin } from '../../groups/precedence.ts';
import type { App } from '../store.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

type Group = Awaited<ReturnType<typeof signedGroup>>;

test('whom an admin has removed stays out though the founder, who was offline, demotes that admin', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const [, , admin, other, pupil] = people as [App, App, App, App, App];
  for (const one of [admin, other]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  village.leave(founder);
  await admin.removeGroupMember(chatId, idOf(pupil));
  // With the removal this makes three changes by the admin against a single one by the founder, so
  // the two histories differ in length as well as in content.
  for (const name of ['3e B', '3e C']) await admin.renameGroup(chatId, name);
  await founder.setRole(chatId, idOf(admin), 'member');
  await village.comeBack(founder);
  const rest = people.filter(app => app !== pupil);
  await agreed(group, rest, state => {
    // Both sides must survive the merge: the pupil stays out by the admin's act, and the admin
    // loses his role by the founder's.
    expect(state.members.toSorted()).toEqual(ids(rest));
    expect(isAdmin(state, idOf(admin))).toBe(false);
  });
});

test('whom the founder has removed offline gets nothing in the moment in which what others have changed meanwhile has him back', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, membersOn } = group;
  const [, , admin, pupil] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(founder);
  await founder.removeGroupMember(chatId, idOf(pupil));
  for (const name of ['3e B', '3e C']) await admin.renameGroup(chatId, name);
  const seen: boolean[][] = [];
  // Each event records two answers about the pupil: whether the founder's state lists him, and
  // whether the founder would send to him. [true, false] means that he is back in the state but
  // gets nothing.
  founder.addEventListener('group-state', () => {
    const told = [membersOn(founder), founder._recipients(founder.chats.get(chatId)!)];
    seen.push(told.map(people => people.includes(idOf(pupil))));
  });
  await village.comeBack(founder);
  const rest = people.filter(app => app !== pupil);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  // Without this the next expectation would prove nothing, since it also holds if the pupil had
  // never reappeared in the founder's state.
  expect(seen).toContainEqual([true, false]);
  expect(seen).not.toContainEqual([true, true]);
});

/** The founder loses his line, changes the group, and is back when others have done so too. They answer him before he has read all, and `last` comes after that. */
async function changeOffline(
  { village, people, founder }: Group,
  change: () => Promise<unknown>,
  meanwhile: () => Promise<unknown>,
  last?: () => Promise<unknown>,
) {
  // Being offline has two halves here: what `net` tells the founder's own app, and his place in
  // the village. Both are undone before the end.
  founder.net = { isOnline: false } as App['net'];
  village.leave(founder);
  await change();
  await meanwhile();
  await village.quiet();
  founder.net = { isOnline: true } as App['net'];
  // Set before he comes back and cleared only after `last`, so the others' answers reach a founder
  // who still counts as behind with his mail.
  founder._mail.behindSince = 0;
  await village.comeBack(founder);
  // An entry in `amending` on anybody's side means work still under way, so `last` has to wait
  // until these are gone.
  await eventually(() => expect(people.some(app => app._groups.amending.size)).toBe(false));
  await village.quiet();
  await last?.();
  founder._mail.behindSince = null;
  await founder._catchUpGroups(60_000);
}

test.each<[string, { isLed?: true; isLate?: true; isDemoted?: true }]>([
  ['removed him offline', {}],
  ['removed him offline, and another admin is there,', { isLed: true }],
  ['removed him offline, and has what another admin makes of it sooner than his letters,', { isLed: true, isLate: true }],
  ['demoted him offline', { isDemoted: true }],
])('what an admin has done before anybody could hear that the founder had %s holds', async (_, { isLed, isLate, isDemoted }) => {
  const group = await signedGroup(7, { outsiders: 1 });
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , removed, admin, pupil, , , newcomer] = people as App[] as [App, App, App, App, App, App, App, App];
  for (const one of isLed ? [removed, admin] : [removed]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  // The slow mode is a second change of the founder's own. Its 10 seconds are looked for at the
  // end, to show that his side isn't dropped for the other one.
  const change = async () => {
    await (isDemoted ? founder.setRole(chatId, idOf(removed), 'member') : founder.removeGroupMember(chatId, idOf(removed)));
    await founder.setSlowMode(chatId, 10);
  };
  const meanwhile = async () => {
    // Hidden before he does anything, so that the founder gets this admin's version through
    // `bring` and not from his letters.
    if (isLate) hideFrom(removed, founder);
    await removed.renameGroup(chatId, 'Examens');
    await removed.addGroupMembers(chatId, [idOf(newcomer)]);
    await removed.removeGroupMember(chatId, idOf(pupil));
  };
  // The state is read when this is called, after the founder is back, and not when it is defined.
  const bring = () =>
    founder._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat: stateOn(removed) });
  await changeOffline(group, change, meanwhile, isLate ? bring : undefined);
  // Of eight people the pupil is out in each case. A removed admin is out too, which leaves six; a
  // demoted one stays a member, which leaves seven. The newcomer counts among them.
  const rest = people.filter(app => (isDemoted || app !== removed) && app !== pupil);
  await agreed(group, rest, ({ name, members, permissions }) =>
    expect([name, members.toSorted(), permissions.slowModeSeconds]).toEqual(['Examens', ids(rest), 10]),
  );
});

test('whom a moderator had let in stays out when an admin has removed him whom the founder had demoted offline', async () => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, founder, moderator } = group;
  const [, , demoted, , newcomer] = people as App[] as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(demoted), 'admin');
  await village.quiet();
  const change = async () => {
    await founder.setRole(chatId, idOf(demoted), 'member');
    await founder.setSlowMode(chatId, 10);
  };
  await changeOffline(group, change, async () => {
    await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
    // The demoted admin can remove the newcomer only once he has heard that the moderator let him
    // in.
    await village.quiet();
    await demoted.removeGroupMember(chatId, idOf(newcomer));
  });
  const rest = people.filter(app => app !== newcomer);
  // Catching up at the end of `changeOffline` may start new work, so this waits again before the
  // members are compared.
  await eventually(() => expect(rest.some(app => app._groups.amending.size)).toBe(false));
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test('what others have undone since of what a removed admin had done stays undone', async () => {
  const group = await signedGroup(7, { outsiders: 1 });
  const { people, village, chatId, founder, moderator } = group;
  const [, , removed, admin, pupil, , , newcomer] = people as App[] as [App, App, App, App, App, App, App, App];
  for (const one of [removed, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  const change = async () => {
    await founder.removeGroupMember(chatId, idOf(removed));
    // With the removal this gives the founder five changes of his own before he hears of the
    // others'.
    for (let seconds = 1; seconds <= 4; seconds++) await founder.setSlowMode(chatId, seconds);
  };
  await changeOffline(group, change, async () => {
    await removed.renameGroup(chatId, 'Examens');
    await removed.addGroupMembers(chatId, [idOf(newcomer)]);
    await removed.removeGroupMember(chatId, idOf(pupil));
    // Each undoing needs the act before it to have arrived: the pupil must be out before the
    // moderator lets him in again, and the newcomer in before the other admin removes him.
    await village.quiet();
    await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(pupil)], { capacite: 'approve' });
    await village.quiet();
    await admin.removeGroupMember(chatId, idOf(newcomer));
    await admin.renameGroup(chatId, 'Bac');
  });
  // The slice drops the newcomer, who is the eighth, and the filter the removed admin. The pupil
  // is among the six who are left.
  const rest = people.slice(0, 7).filter(app => app !== removed);
  await eventually(() => expect(rest.some(app => app._groups.amending.size)).toBe(false));
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Bac', ids(rest)]));
});

test.each([
  ['the founder had removed him before that', 'founder'],
  ['another admin had removed him', 'admin'],
  ['most members are missing in it', ''],
])('what a removed admin brings a founder who has changed the group offline is lost when %s', async (_, by) => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , removed, admin, pupil] = people as [App, App, App, App, App];
  for (const one of [removed, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  // Kept from the time when he was still an admin, as the ground for the version that he makes
  // later.
  const held = stateOn(removed);
  const remove = (one: App) => one.removeGroupMember(chatId, idOf(removed));
  if (by === 'founder') await remove(founder);
  await village.quiet();
  // If the founder has removed him before, he needs some other change to make offline; otherwise
  // the removal itself is that change.
  const change = () => (by === 'founder' ? founder.setSlowMode(chatId, 10) : remove(founder));
  await changeOffline(group, change, async () => {
    if (by === 'admin') await remove(admin);
    await village.quiet();
    // An empty `by` stands for the third case: only the first three of seven members stay, so four
    // are missing. In the other two just the pupil is.
    const gone = by ? [idOf(pupil)] : held.members.slice(3);
    const members = held.members.filter(id => !gone.includes(id));
    const roles = Object.fromEntries(members.map(id => [id, held.roles[id]!]));
    const reign = held.reign! + 1;
    // Whoever is left out is also entered in `lowered` at the new reign, so the version accounts
    // for his absence instead of merely lacking him.
    const lowered = { ...held.lowered, ...Object.fromEntries(gone.map(id => [id, reign])) };
    const etat = await forge(removed, held, { name: by ? 'Pris' : 'Classe', members, roles, reign, lowered });
    for (const app of people) if (app !== removed) await removed._envoyerEtat(removed.chats.get(chatId)!, idOf(app), etat);
  });
  const rest = people.filter(app => app !== removed);
  // `amends` on the chat has to be gone as well as the entries in `amending`, or an interim state
  // could be compared.
  await eventually(() => expect(rest.some(app => app._groups.amending.size || app.chats.get(chatId)!.amends)).toBe(false));
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Classe', ids(rest)]));
});
