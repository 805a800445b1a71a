/*
 * Plays out, between several apps in one simulated village, what happens when the founder of a
 * group removes an admin, comes back after an absence or restores an archive while others hold or
 * spread differing versions. Each test builds its group with `signedGroup`, in which the founder
 * is the first of `people`, then arranges who hears what by letting apps leave, hiding them or
 * replacing their receiving method. `forge` supplies versions that an app would not make by
 * itself. `village.quiet` separates the steps, so that one change has spread before the next
 * builds on it, and `agreed` checks that the apps named end up with the same group.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, hideFrom, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import { canonicalJson } from '../../groups/groupe.ts';
import type { GroupState } from '../../groups/types.ts';
import { verify } from '../../transport/crypto.ts';
import { db } from '../../transport/db.ts';
import { T } from '../../transport/protocol.ts';
import { ARCHIVE_READ } from '../clocks.ts';
import type { App } from '../store.ts';
import { planAmends } from './amends.ts';
import { climbing } from './founder.ts';
import { adding } from './publishing.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

type Group = Awaited<ReturnType<typeof signedGroup>>;

/** Their devices take nothing from anybody any more. */
function deafen(...people: App[]): void {
  // They can still send, and the tests use that: a deaf admin goes on spreading versions but
  // cannot learn of his own removal.
  for (const app of people) {
    app._groups.stop();
    app._receiveGroupSync = async () => {};
  }
}

/** An admin makes `accomplice` one as well, who signs last, far ahead; the founder hears nothing of it. */
async function conspire(
  { people, village, chatId, founder, stateOn }: Group,
  accomplice: App,
  changes: Partial<GroupState> = {},
): Promise<App> {
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  // The promotion has to reach everybody before the two are hidden from the founder, since the
  // rest builds on a role that he really gave.
  await village.quiet();
  for (const app of [rogue, accomplice]) hideFrom(app, founder);
  const held = stateOn(rogue);
  // The accomplice may come from outside the group, so he is added with his fingerprint before he
  // gets the role. Where `adding` yields nothing, the empty object leaves the members as they are.
  const keys = { [idOf(accomplice)]: (await founder._empreinteDe(idOf(accomplice)))! };
  const added = adding(keys)(held) ?? {};
  const roles = { ...held.roles, ...added.roles, [idOf(accomplice)]: 'admin' as const };
  const tell = async (by: App, etat: GroupState) => {
    // Somebody who has just been let in may not have the chat yet, so the sending then goes by the
    // rogue's copy of it.
    for (const app of people)
      if (app !== by) await by._envoyerEtat(by.chats.get(chatId) ?? rogue.chats.get(chatId)!, idOf(app), etat);
    await village.quiet();
    return etat;
  };
  let last = await tell(rogue, await forge(rogue, held, { ...added, roles, reign: held.reign! + 1 }));
  // Each round builds on the one before and is signed by the accomplice, whom the founder never
  // made admin. With the 1 from the rogue's version, three rounds of 9000 bring the reign 27,001
  // above the one the founder knows.
  for (let times = 1; times <= 3; times++) {
    const { version, reign = 0 } = last;
    last = await tell(
      accomplice,
      await forge(accomplice, last, { name: 'Pris', reign: reign + 9000, ...changes }, version + 9000),
    );
  }
  deafen(rogue, accomplice);
  // Makes sure that the takeover has reached the other members; without it the tests that follow
  // would prove nothing.
  expect(stateOn(people[1]!).name).toBe('Pris');
  return rogue;
}

test.each([
  ['another member', 3],
  ['somebody whom he let in himself', 6],
])('an admin whom the founder removes is gone, though he has made %s an admin out of his sight', async (_whom, at) => {
  // There are six members, at 0 to 5, so index 3 is one of them and index 6 is the outsider whom
  // only the rogue has let in.
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, chatId, founder } = group;
  const accomplice = people[at]!;
  const rogue = await conspire(group, accomplice);
  await founder.removeGroupMember(chatId, idOf(rogue));
  // The accomplice at 3 stays in the expected list, because the founder himself had him in the
  // group; the one at 6 is not in it. Neither is asked what he holds, as he is deaf by now.
  const members = people.slice(0, 6).filter(app => app !== rogue);
  const honest = members.filter(app => app !== accomplice);
  await agreed(group, honest, state => expect([state.name, state.members.toSorted()]).toEqual(['Classe', ids(members)]));
  // A second change shows that the others go on following the founder, and did not just take one
  // version from him.
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, honest, ({ name }) => expect(name).toBe('Examens'));
});

/** Those who could say otherwise have had their 15 s. */
async function passPatience(founder: App, chatId: string): Promise<void> {
  const chat = founder.chats.get(chatId)!;
  // Waits until the amends have come to turn 3, then takes out the planned one and plans it anew
  // with turn 0, so the test need not sit through the delay. `delete` has to return true, which
  // proves that something was still planned.
  await eventually(() => expect(chat.amends?.turn).toBe(3));
  expect(founder._groups.amending.delete(chatId)).toBe(true);
  planAmends(founder, { ...chat, amends: { ...chat.amends!, turn: 0 } });
}

test('a founder who only renames the group is heard too, though they leave out what he has signed', async () => {
  const group = await signedGroup(6);
  const { people, chatId, founder } = group;
  const accomplice = people[3]!;
  // Empty `charters` take the founder's signed word on who leads out of the accomplice's versions,
  // so the others cannot read it from there.
  const rogue = await conspire(group, accomplice, { charters: {} });
  await founder.renameGroup(chatId, 'Examens');
  await passPatience(founder, chatId);
  const honest = people.filter(app => app !== rogue && app !== accomplice);
  await agreed(group, honest, ({ name }) => expect(name).toBe('Examens'));
});

test('an admin whom the founder removes is gone, though another one could say otherwise and is away', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder } = group;
  const [, , , accomplice, , , away] = people as App[] as [App, App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(away), 'admin');
  await village.quiet();
  // He goes once his role is known to all. The founder therefore has an admin who might object but
  // stays silent, and has to wait for him; `passPatience` cuts that short.
  village.leave(away);
  const rogue = await conspire(group, accomplice);
  await founder.removeGroupMember(chatId, idOf(rogue));
  await passPatience(founder, chatId);
  const rest = people.filter(app => ![rogue, accomplice, away].includes(app));
  await agreed(group, rest, ({ name, members }) =>
    expect([name, members]).toEqual(['Classe', expect.not.arrayContaining([idOf(rogue)])]),
  );
  // He took no part in the takeover or in its undoing, and still has to arrive at the same version
  // as the rest.
  await village.comeBack(away);
  await agreed(group, [...rest, away], ({ name }) => expect(name).toBe('Classe'));
});

test('whom an admin has made admin while the founder was away changes the group, though nobody can answer for him', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder, membersOn } = group;
  const [, , admin, raised, removed, , newcomer] = people as App[] as [App, App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // Kept so that it can be put back. Until then the founder stays in the village but loses every
  // group sync sent to him.
  const hear = founder._receiveGroupSync;
  founder._receiveGroupSync = async () => {}; // longer than the mailbox keeps anything
  await admin.setRole(chatId, idOf(raised), 'admin');
  await village.quiet();
  // The only one who could confirm the role of `raised` goes after giving it and before it is
  // used. The founder then meets changes by somebody whom he knows as a plain member.
  village.leave(admin);
  await raised.addGroupMembers(chatId, [idOf(newcomer)]);
  await raised.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  founder._receiveGroupSync = hear;
  // This change starts from the founder's outdated state. It has to be joined with what `raised`
  // did: the newcomer stays in and the removed one stays out.
  await founder.setSlowMode(chatId, 9);
  const rest = people.filter(app => app !== removed && app !== admin);
  await agreed(group, rest, ({ members }) => expect(members).toContain(idOf(newcomer)));
  expect(membersOn(founder)).not.toContain(idOf(removed));
});

test.each(['for an hour', 'for ten days'])(
  'a removed admin throws nobody out by what the founder, offline %s, changed without knowing of the removal',
  async howLong => {
    const group = await signedGroup(5);
    const { people, village, chatId, founder, stateOn } = group;
    const [, rogue, admin, ...others] = people as [App, App, App, App, App];
    for (const app of [rogue, admin]) await founder.setRole(chatId, idOf(app), 'admin');
    const laptop = village.otherDevice(founder);
    await village.quiet();
    // The second device of the same account gets its own copy, so that a change on one does not
    // show on the other through a shared object.
    laptop.chats.set(chatId, structuredClone(founder.chats.get(chatId)!));
    const change = async () => {
      await admin.removeGroupMember(chatId, idOf(rogue));
      await admin.renameGroup(chatId, 'Examens');
      await village.quiet();
    };
    // The absences differ in when the change happens: for ten days it is made inside `missing`,
    // before the founder leaves, and for an hour it is made after he has left.
    if (howLong === 'for ten days') await missing(group, founder, change);
    village.leave(founder);
    if (howLong === 'for an hour') await change();
    // Made on a state in which the rogue still leads. The end has to be 'Examens' with four of the
    // five members, so this name gives way to the admin's and the removal stands.
    await founder.renameGroup(chatId, 'Vacances');
    const { members, ...offline } = stateOn(founder);
    deafen(rogue);
    if (howLong === 'for ten days') founder._noteReturn();
    await village.comeBack(founder);
    const rest = [founder, laptop, admin, ...others];
    const check = () => agreed(group, rest, state => expect([state.name, state.members.length]).toEqual(['Examens', 4]));
    await check();
    // Built on the founder's own offline version, cut down to its first two members and with 9000
    // as both reign and version. The same check runs again afterwards, so this must leave no mark.
    const etat = await forge(rogue, { ...offline, members: members.slice(0, 2), roles: {} }, { reign: 9000 }, 9000);
    await rogue._emit(idOf(founder), T.GROUP_SYNC, { kind: 'group-sync', action: 'state', groupId: group.groupId, etat });
    await village.quiet();
    await check();
  },
);

/** The founder's device has what an old archive held, and reads its mailbox. */
async function restore({ people, founder, chatId }: Group, archived: object): Promise<void> {
  // Puts the archived chat in place of the present one and clears what a newly restored device
  // would not remember: the group work under way and the predecessors it knew.
  founder.chats.set(chatId, structuredClone(archived) as never);
  founder._groups.stop();
  founder._groups.predecessors.clear();
  // The others forget whom they have answered, as they might otherwise leave the founder's new
  // question without a reply.
  for (const app of people) app._groups.answers.clear();
  // Has to be set before the catching up, so that this runs as it does after an archive has been
  // read.
  await db.kvSet(ARCHIVE_READ, true);
  await founder._catchUpGroups(0);
}

// Each row decides whose version is the newest when the founder restores: that of an admin he
// named after the archive, that of somebody raised by this admin, who is then away, or that of a
// plain member who left when no other admin remained.
test.each<[string, (group: Group, admin: App, plain: App) => Promise<unknown>]>([
  ['an admin whom he has made since', async ({ chatId }, admin) => admin.renameGroup(chatId, 'Examens')],
  [
    'somebody whom that one has made admin',
    async ({ village, chatId }, admin, plain) => {
      await admin.setRole(chatId, idOf(plain), 'admin');
      await village.quiet();
      village.leave(admin);
      await plain.renameGroup(chatId, 'Examens');
    },
  ],
  [
    'a member who left',
    async ({ village, chatId, founder }, admin, plain) => {
      await founder.setRole(chatId, idOf(admin), 'member');
      await founder.renameGroup(chatId, 'Examens');
      await village.quiet();
      await plain.leaveGroup(chatId);
    },
  ],
])('a founder who restores an old archive takes the version of %s, and is heard again', async (_whom, change) => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, moderator, admin, plain, removed, other] = people as App[] as [App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(moderator), 'member'); // he could tell him more than others
  await village.quiet();
  // Taken before the admin is named and before `removed` goes, so the restored founder knows of
  // neither.
  const archived = structuredClone(founder.chats.get(chatId)!);
  await founder.setRole(chatId, idOf(admin), 'admin');
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  village.leave(removed);
  await change(group, admin, plain);
  await village.quiet();
  await restore(group, archived);
  // Only these two are asked, because the admin or the plain member may be away or out of the
  // group, depending on the row.
  await agreed(group, [founder, other], ({ name }) => expect(name).toBe('Examens'));
  expect(stateOn(founder).members).not.toContain(idOf(removed));
  // Taking over the version of the others is half of it. This change shows that they accept the
  // founder's next version as well.
  await founder.setSlowMode(chatId, 9);
  await agreed(group, [founder, other], ({ permissions }) => expect(permissions.slowModeSeconds).toBe(9));
});

/** The founder has removed an admin and made another one. Also what that one last had, and archives from before and of his time. */
async function replaceAdmin({ people, village, chatId, founder, stateOn }: Group) {
  const [, , removed, admin] = people as [App, App, App, App];
  const before = structuredClone(founder.chats.get(chatId)!);
  await founder.setRole(chatId, idOf(removed), 'admin');
  await village.quiet();
  // `before` comes from a time when neither of the two was admin, `meanwhile` from one when
  // `removed` led the group. After restoring the second, the founder's own archive speaks for the
  // removed one.
  const meanwhile = structuredClone(founder.chats.get(chatId)!);
  const old = stateOn(removed);
  await founder.removeGroupMember(chatId, idOf(removed));
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  return { removed, admin, old, before, meanwhile };
}

test('an admin whom the founder removed after his archive was made does not lead him astray', async () => {
  const group = await signedGroup(6);
  const { people, village, groupId, founder, stateOn } = group;
  const other = people[5]!;
  const { removed, old, before } = await replaceAdmin(group);
  deafen(removed);
  const etat = await forge(removed, old, { name: 'Pris', reign: 9000 });
  // With everybody else gone, the removed admin is the only one from whom the founder hears.
  for (const app of people) if (app !== founder) village.leave(app);
  await restore(group, before);
  await founder._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat });
  // The founder does take this version at first, as nobody is there to contradict it. The test is
  // about his leaving it again when the others return.
  expect(stateOn(founder).name).toBe('Pris');
  for (const app of people) if (app !== founder && app !== removed) await village.comeBack(app);
  await agreed(group, [founder, other], ({ name, members }) => {
    expect([name, members.includes(idOf(removed))]).toEqual(['Examens', false]);
  });
});

test('a founder who restores an archive of today sets himself above an accomplice too, once others have shown what they hold', async () => {
  const group = await signedGroup(6);
  const { people, chatId, founder } = group;
  const accomplice = people[5]!;
  const rogue = await conspire(group, accomplice);
  // The archive equals the present chat, so nothing is set back. What matters is that a restored
  // founder asks around, and so gets to see the versions that the two had kept from him.
  await restore(group, structuredClone(founder.chats.get(chatId)!));
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue && app !== accomplice);
  // Five are the six less the rogue: the accomplice was a member before and remains one.
  await agreed(group, rest, state => expect([state.name, state.members.length]).toEqual(['Classe', 5]));
});

test('a founder back from his holidays takes over what an admin did meanwhile, though that one is away and somebody has left since', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, moderator, admin, leaver, removed, other] = people as App[] as [App, App, App, App, App, App];
  // Without this, the moderator could answer with more weight than a plain member; now the admin,
  // who will be away, is the only other one with a role.
  await founder.setRole(chatId, idOf(moderator), 'member');
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const hear = founder._receiveGroupSync;
  founder._receiveGroupSync = async () => {}; // longer than the mailbox keeps anything
  await admin.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  for (const app of [admin, removed]) village.leave(app);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  founder._receiveGroupSync = hear;
  for (const app of people) app._groups.answers.clear();
  // Eight days in milliseconds, 691,200,000, which puts the absence beyond a week.
  await founder._catchUpGroups(8 * 86_400_000);
  // Seven less the one whom the admin removed and the one who left by himself.
  await agreed(group, [founder, other], ({ members }) => expect(members).toHaveLength(5));
  expect(stateOn(founder).members).not.toContain(idOf(removed));
});

/** They answer everybody who asks with this version alone, and say that nothing is newer; the others but the founder are away. */
async function mislead({ people, village, founder, groupId }: Group, liars: App[], etat: GroupState): Promise<App[]> {
  for (const app of liars) {
    app._groups.stop();
    // Everything but a question for the state is ignored, so nothing that the liars receive
    // changes them. The version goes out before the word that it is current, which thus refers to
    // something the founder already has.
    app._receiveGroupSync = async (from, { action }) => {
      if (action !== 'state-request') return;
      await app._emit(from, T.GROUP_SYNC, { kind: 'group-sync', action: 'state', groupId, etat });
      await app._emit(from, T.GROUP_SYNC, { kind: 'group-sync', action: 'hello', groupId, current: true });
    };
  }
  const others = people.filter(app => app !== founder && !liars.includes(app));
  for (const app of others) village.leave(app);
  // To the founder only the liars seem to be there, so it is to them that he can turn.
  founder.isOnline = id => ids(liars).includes(id);
  return others;
}

test.each([
  ['changes nothing', false],
  ['changes the group', true],
])(
  'a removed admin who is in again by an old archive goes when the others are back, and the founder %s',
  async (_what, isChanged) => {
    const group = await signedGroup(7);
    const { people, village, chatId, founder, stateOn } = group;
    const liar = people[4]!;
    const { removed, admin, old, meanwhile } = await replaceAdmin(group);
    // The admin who took over is left out of the members, so the false version holds neither him
    // nor his role, and two others lead in his place.
    const members = old.members.filter(id => id !== idOf(admin));
    const roles = { [idOf(removed)]: 'admin', [idOf(liar)]: 'admin' } as const;
    const others = await mislead(
      group,
      [removed, liar],
      await forge(removed, old, { name: 'Pris', reign: 9000, members, roles }),
    );
    await restore(group, meanwhile);
    // The real test starts here: the founder holds the false version and regards his question as
    // answered. Bringing the others back sooner would let them correct him before that.
    await eventually(() => expect([stateOn(founder).name, founder.chats.get(chatId)!.restored?.isHeard]).toEqual(['Pris', true]));
    if (isChanged) {
      // Changes made on top of the false version. They have to survive when it is dropped: the
      // name goes back to 'Examens', but the 9 seconds and the new moderator stay.
      await founder.setSlowMode(chatId, 9);
      await founder.setRole(chatId, idOf(others[2]!), 'moderator');
    }
    for (const app of others) await village.comeBack(app);
    await agreed(group, [founder, ...others], state => {
      const { name, permissions, roles } = state;
      const changed = [name, permissions.slowModeSeconds, roles[idOf(others[2]!)]];
      expect(changed).toEqual(['Examens', ...(isChanged ? [9, 'moderator'] : [0, 'member'])]);
      // The liar is still expected, since nobody has removed him; only `removed` is gone. `others`
      // are the people at 1, 3, 5 and 6, so the admin is back too.
      expect(state.members.toSorted()).toEqual(ids([founder, liar, ...others]));
    });
  },
);

test('two members who answer a founder with an old archive bring back nobody whom he has removed', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , removed, signer, liar] = people as App[] as [App, App, App, App, App];
  const archived = structuredClone(founder.chats.get(chatId)!);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const held = stateOn(founder);
  // The founder's latest version with the removed one put back in. With `lowered` emptied as well,
  // it carries no trace of the removal.
  const etat = await forge(signer, held, { members: [...held.members, idOf(removed)], lowered: {} });
  const others = await mislead(group, [signer, liar], etat);
  await restore(group, archived);
  // Waits until the liar has said that nothing is newer, so the founder has had this answer before
  // the others come back.
  await eventually(() => expect(village.sent.some(({ from, body }) => from === idOf(liar) && body.current)).toBe(true));
  await village.quiet();
  for (const app of others) await village.comeBack(app);
  await founder.setSlowMode(chatId, 9);
  const rest = [founder, ...others.filter(app => app !== removed)];
  await agreed(group, rest, ({ permissions, members }) =>
    expect([permissions.slowModeSeconds, members]).toEqual([9, held.members]),
  );
});

test('former applications can verify who leads the group, also after a removal by a founder who has restored an archive', async () => {
  const group = await signedGroup(4);
  const { people, chatId, founder, stateOn } = group;
  await restore(group, founder.chats.get(chatId)!);
  await founder.removeGroupMember(chatId, idOf(people[3]!));
  const { groupId, charters } = stateOn(founder);
  const { since, reign, version, roles, signature } = charters![idOf(founder)]!;
  // Written out by hand instead of calling the code that signs. Applications in use check exactly
  // this text, so a change to its prefix or its fields has to fail here.
  const text = `kelvo/v1/charter:${canonicalJson({ groupId, since, reign, version, roles })}`;
  expect(await verify(founder.me!.identity.sign.public, text, signature)).toBe(true);
});

test('a founder who has restored an archive is not sent the version that he made since and still holds', async () => {
  const group = await signedGroup(4);
  const { village, chatId, founder } = group;
  await restore(group, founder.chats.get(chatId)!);
  await eventually(() => expect(founder.chats.get(chatId)!.restored?.isHeard).toBe(true));
  await founder.setSlowMode(chatId, 9);
  await village.quiet();
  // Forgets what was sent for the restore and the change, so that only the messages of the next
  // catching up are counted.
  village.sent.length = 0;
  await founder._catchUpGroups(8 * 86_400_000);
  // Four members less the founder give three answers. They have to be in before the next line, or
  // finding no state among the messages would prove nothing.
  await eventually(() => expect(village.sent.filter(({ body }) => body.current)).toHaveLength(3));
  expect(village.sent.filter(({ body }) => body.action === 'state')).toEqual([]);
});

/** Back after a week, he hears nothing of these for now but what one of them brings. */
async function bringAfterWeek({ founder, groupId }: Group, liars: [App, App], etat: GroupState): Promise<void> {
  founder.isOnline = id => ids(liars).includes(id);
  for (const one of liars) hideFrom(one, founder);
  await founder._catchUpGroups(8 * 86_400_000);
  // Delivered by hand, because both are hidden from the founder. One has signed the version and
  // the other brings it, so two people stand behind it, though neither is an admin.
  await founder._receiveGroupSync(idOf(liars[1]), { kind: 'group-sync', action: 'state', groupId, etat });
}

test.each([
  ['a moderator and a member', 1],
  ['two members', 4],
])('%s rename nothing and revive no link when the founder is back after a week', async (_who, at) => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, accomplice, , other] = people as App[] as [App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await missing(group, founder, () => admin.revoquerInvitations(chatId));
  village.leave(admin);
  const held = stateOn(other);
  // Revoking the invitations has raised `inviteEpoch` to 1, which the founder has not heard. Going
  // back to 0 would make the revoked links count again, and 9000 versions ahead it looks like the
  // newest.
  const etat = await forge(people[at]!, held, { name: 'Pris', inviteEpoch: 0 }, held.version + 9000);
  await bringAfterWeek(group, [people[at]!, accomplice], etat);
  expect(stateOn(founder).name).toBe('Classe');
  await founder.setSlowMode(chatId, 9); // before he has heard of the links
  await agreed(group, [founder, other], ({ name, inviteEpoch }) => expect([name, inviteEpoch]).toEqual(['Classe', 1]));
});

test('a founder back after a week takes over what an admin did, who is away, and moderators and somebody who left after him', async () => {
  const group = await signedGroup(7, { outsiders: 1 });
  const { people, village, chatId, founder, moderator } = group;
  const [, , admin, leaver, , other, , newcomer] = people as App[] as [App, App, App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // The steps wait for each other, so each version rests on the one before. The founder has to
  // accept the whole chain though its first signer is away, and though a moderator and a leaving
  // member may each change only certain things.
  await missing(group, founder, async () => {
    await admin.renameGroup(chatId, 'Examens');
    await village.quiet();
    village.leave(admin);
    await moderator.setSlowMode(chatId, 9);
    await village.quiet();
    await leaver.leaveGroup(chatId);
    await village.quiet();
    await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
  });
  await founder._catchUpGroups(8 * 86_400_000);
  // Eight people less the one who left, so the newcomer whom the moderator approved is among the
  // seven expected.
  const members = ids(people.filter(app => app !== leaver));
  await agreed(group, [founder, other], state =>
    expect([state.name, state.permissions.slowModeSeconds, state.members.toSorted()]).toEqual(['Examens', 9, members]),
  );
});

test('two members have a group sent to everybody three times an hour at most, and its numbers never end', async () => {
  const { people, village, groupId, founder, stateOn } = await signedGroup(5);
  const [, , liar, accomplice] = people as App[] as [App, App, App, App];
  const before = stateOn(founder).reign!;
  for (let times = 0; times < 5; times++) {
    // Each round offers a jump of 20,000 and then a small one of 50, signed by one member and
    // brought by the other.
    for (const ahead of [20_000, 50]) {
      const held = stateOn(founder);
      const etat = await forge(liar, held, { name: 'Pris', reign: held.reign! + ahead }, held.version + ahead);
      await founder._receiveGroupSync(idOf(accomplice), { kind: 'group-sync', action: 'state', groupId, etat });
    }
    // The founder's answer has to be out before the next round, which starts from the reign that
    // he has then.
    await eventually(() => expect(founder._groups.amending.size).toBe(0));
    await village.quiet();
  }
  // Five rounds answered in full could raise the reign by 5 × 20,001 = 100,005. At most three are,
  // which gives 60,003.
  expect(stateOn(founder).reign).toBeLessThanOrEqual(before + 3 * 20_001);
  const last = Number.MAX_SAFE_INTEGER - 1;
  // 2 ** 35 below the end of the usable numbers, against a version at that very end. `climbing`
  // has to cover less than half of the distance, so that there is room left for later changes.
  const near = { ...stateOn(founder), reign: last - 2 ** 35, version: last - 2 ** 35 };
  const top = { ...near, reign: last, version: last };
  expect(climbing(near, top).reign).toBeLessThan(last - 2 ** 34);
  const held = stateOn(founder);
  // A genesis dated a hundred years back stands for a very old group; even there the climb has to
  // end in the lower half of the safe integers.
  const old = { ...held, genesis: { ...held.genesis, createdAt: Date.now() - 100 * 365 * 86_400_000 } };
  expect(climbing(old, top).reign).toBeLessThan(last / 2); // however often in a hundred years
});

test('a founder back after a week demotes an admin at once, who has changed the group meanwhile: both hold for everybody', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const admin = people[2]!;
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await missing(group, founder, async () => {
    for (const name of ['A', 'B']) await admin.renameGroup(chatId, name);
  });
  founder._noteReturn();
  // Deliberately not awaited: the demotion is made while the catching up may still be under way,
  // and so without waiting for the names 'A' and 'B' to arrive.
  const caughtUp = founder._catchUpGroups(8 * 86_400_000);
  await founder.setRole(chatId, idOf(admin), 'member');
  await caughtUp;
  // The demoted admin is asked as well. His last name for the group holds, and so does the loss of
  // his role.
  await agreed(group, people, ({ name, roles }) => expect([name, roles[idOf(admin)]]).toEqual(['B', 'member']));
});

// The first number picks the offline version to build on: 0 is the one from before the renames, 1
// follows 'A' and 2 follows 'B'. The second is added to the reign of the last one.
test.each([
  ['beside the founder’s last one', 1, 0],
  ['on the founder’s last one, which counts no further', 2, 0],
  ['far ahead, without the admin alone', 0, 9000],
])(
  'a removed admin throws nobody out when the founder is back with versions in which he leads the group still: %s',
  async (_, at, ahead) => {
    const group = await signedGroup(6);
    const { people, village, chatId, founder, stateOn } = group;
    const [, , admin, rogue] = people as [App, App, App, App];
    for (const app of [admin, rogue]) await founder.setRole(chatId, idOf(app), 'admin');
    await village.quiet();
    village.leave(founder);
    await admin.removeGroupMember(chatId, idOf(rogue));
    await village.quiet();
    // The founder left before the rogue was removed, so the rogue is still an admin in all three
    // versions collected here.
    const offline = [stateOn(founder)];
    for (const name of ['A', 'B']) {
      await founder.renameGroup(chatId, name);
      offline.push(stateOn(founder));
    }
    deafen(rogue);
    await village.comeBack(founder);
    const reign = offline[2]!.reign! + ahead;
    // Far ahead, only the admin who did the removing is left out. In the other rows it is
    // everybody but the founder and the rogue, four of the six.
    const gone = people.slice(1).filter(app => (ahead ? app === admin : app !== rogue));
    const changes = {
      members: ids(people.filter(app => !gone.includes(app))),
      roles: { [idOf(rogue)]: 'admin' as const },
      reign,
      lowered: ahead ? {} : Object.fromEntries(gone.map(app => [idOf(app), reign])),
    };
    const etat = await forge(rogue, offline[at]!, changes);
    const rest = people.filter(app => app !== rogue);
    const told = ahead ? rest : [founder];
    for (const app of told)
      await rogue._emit(idOf(app), T.GROUP_SYNC, { kind: 'group-sync', action: 'state', groupId: group.groupId, etat });
    // That nothing happens cannot be waited for, so five real seconds give the version time to
    // spread, if it could, before the check.
    await new Promise(resolve => setTimeout(resolve, 5000));
    await agreed(group, rest, state => expect([state.name, state.members.toSorted()]).toEqual(['B', ids(rest)]));
  },
);

test('a removed admin does not take a founder who is back after a week out of his group before the removal is put right', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , admin, rogue] = people as [App, App, App, App];
  for (const app of [admin, rogue]) await founder.setRole(chatId, idOf(app), 'admin');
  await village.quiet();
  await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(rogue)));
  deafen(rogue);
  founder._noteReturn();
  // Made without knowing of the removal, on a version in which the rogue still leads. The name has
  // to last to the end, though the rogue does not.
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  village.leave(admin);
  await founder._catchUpGroups(8 * 86_400_000);
  // The version below has to come in just this gap: the founder's return is confirmed, but the
  // admin who removed the rogue is away.
  await eventually(() => expect(founder.chats.get(chatId)!.returned?.isConfirmed).toBe(true));
  const held = stateOn(founder);
  // Would leave the founder and the rogue alone in the group, with a reign 9000 above the one
  // held.
  const changes = { members: ids([founder, rogue]), roles: { [idOf(rogue)]: 'admin' as const }, reign: held.reign! + 9000 };
  const etat = await forge(rogue, held, changes);
  await founder._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  await village.comeBack(admin);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, state => expect([state.name, state.members.toSorted()]).toEqual(['Examens', ids(rest)]));
});
