/*
 * Sets changes by several people against each other and checks that all who remain come to one
 * state in which no rightful change is lost. A conflict arises in one of three ways: changes sent
 * in the same moment under a delay, changes made while somebody has left the village, or versions
 * signed by hand and passed straight to a device. Roles are handed out first and the village is
 * left to fall quiet, so that everybody starts from the same state. In the end `agreed` compares
 * the devices that must match; whoever was removed is left out, since he need not hear the last
 * version.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, hideFrom, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import { roleDe } from '../../groups/groupe.ts';
import type { GroupRole, GroupState } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { type ChatId, T } from '../../transport/protocol.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import type { App } from '../store.ts';
import { GroupRoom } from './group-room.ts';
import { removing } from './publishing.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

type Group = Awaited<ReturnType<typeof signedGroup>>;

/** How many versions were sent to how many people altogether. */
const statesSent = ({ village }: Group) =>
  village.sent.filter(({ from, to, body }) => from !== to && body.action === 'state').map(({ from, body }) => [from, body.etat]);

/** The page is opened anew: it knows what stands in the conversation's record. */
function reopen(app: App, chatId: ChatId): void {
  // The old room is stopped before a new one takes its place, so that nothing it had planned goes
  // on. The trip through JSON leaves only what can be written down: fields that are undefined
  // vanish, and the chat is no longer the object that the old room worked on.
  app._groups.stop();
  app._groups = new GroupRoom();
  app.chats.set(chatId, JSON.parse(JSON.stringify(app.chats.get(chatId))));
}

test('a removal holds against a slow mode set in the same moment', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, moderator } = group;
  for (const removed of people.slice(4)) {
    // The delay lets both sign before either has heard the other, which makes the two versions
    // rivals. The slow mode is the index of the removed one, 4, 5 and 6, so that every round
    // really changes something.
    village.delay = 40;
    await Promise.all([founder.removeGroupMember(chatId, idOf(removed)), moderator.setSlowMode(chatId, people.indexOf(removed))]);
    await village.quiet();
  }
  await agreed(group, people.slice(0, 4), ({ members }) => expect(members.toSorted()).toEqual(ids(people.slice(0, 4))));
});

// Each case gives the founder's act and the role that its target must have afterwards: none for
// somebody removed, "moderator" for somebody raised.
test.each<[string, (founder: App, chatId: ChatId, id: string) => Promise<unknown>, string | undefined]>([
  ['removes somebody', (founder, chatId, id) => founder.removeGroupMember(chatId, id), undefined],
  ['makes somebody a moderator', (founder, chatId, id) => founder.setRole(chatId, id, 'moderator'), 'moderator'],
])('a name and a role that an admin gives while another one %s are kept', async (_what, act, role) => {
  const group = await signedGroup(8);
  const { people, village, chatId, founder, moderator: admin } = group;
  const [, , raised, ...others] = people.map(idOf);
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // Five people are left for five turns. Even turns give a new name; odd ones give a role, with
  // turn 1 at index 0, "moderator", and turn 3 at index 1, "admin". So each turn sets something
  // that the state did not hold before.
  for (const [turn, other] of others.entries()) {
    const isNaming = turn % 2 === 0;
    const now = isNaming ? `Classe ${other}` : (['moderator', 'admin'] as const)[(turn - 1) / 2]!;
    village.delay = 40;
    const change = isNaming ? admin.renameGroup(chatId, now) : admin.setRole(chatId, raised!, now as GroupRole);
    await Promise.all([act(founder, chatId, other), change]);
    // Only the first three are compared, because in the first case the others are removed one by
    // one.
    await agreed(group, people.slice(0, 3), ({ name, roles }) => {
      expect([isNaming ? name : roles[raised!], roles[other]]).toEqual([now, role]);
    });
  }
});

test.each(['before', 'after'])(
  'who is removed stays out though another admin demotes him offline %s other changes',
  async when => {
    const group = await signedGroup(6);
    const { people, village, chatId, founder } = group;
    const [, , admin, removed] = people as [App, App, App, App];
    for (const one of [admin, removed]) await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
    village.leave(admin);
    await founder.removeGroupMember(chatId, idOf(removed));
    // The admin is away and still sees the removed one as a member, so he can demote him. In the
    // order "before" he demotes, then names the group A; in "after" it is the other way round. B
    // comes last in both, so the expected name is the same.
    const changes = [() => admin.setRole(chatId, idOf(removed), 'member'), () => admin.renameGroup(chatId, 'A')];
    for (const change of when === 'before' ? changes : changes.toReversed()) await change();
    await admin.renameGroup(chatId, 'B');
    await village.comeBack(admin);
    const rest = people.filter(app => app !== removed);
    await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['B', ids(rest)]));
  },
);

// What the forged version says beyond the bare raising: nothing more, the raised one moved to the
// end of the members as if he had just come in, or the owner's charter set to the forged reign.
test.each([
  ['noted as lowered', () => ({})],
  ['let in anew', ({ members }: GroupState, id: string) => ({ members: [...members.filter(one => one !== id), id] })],
  [
    'noted as lowered, with a word in the founder’s name,',
    ({ charters = {}, owner }: GroupState, _: string, reign: number) => ({
      charters: { ...charters, [owner]: { ...charters[owner]!, reign } },
    }),
  ],
])('whom a removed admin had %s for another one alone stays out when that one has changed the group offline', async (_, more) => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , rogue, admin, second] = people as [App, App, App, App, App];
  for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  // Far above what the group has counted, so that a device going by the highest number alone would
  // keep the forged role. The version is driven up by the same 500.
  const reign = held.reign! + 500;
  const lowered = { ...held.lowered, [idOf(second)]: reign };
  const changes = { reign, lowered, roles: { ...held.roles, [idOf(second)]: 'admin' as const } };
  const etat = await forge(rogue, held, { ...changes, ...more(held, idOf(second), reign) }, held.version + 500);
  // Only this admin hears it. He then leaves and renames the group on top of it, so that his own
  // rightful change rests on a state the others have never seen.
  await admin._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  village.leave(admin);
  await admin.renameGroup(chatId, 'Examens');
  // The founder removes both without knowing of the forged version. Afterwards the rename must be
  // kept and the raising dropped, although the two came in one state.
  for (const one of [second, rogue]) await founder.removeGroupMember(chatId, idOf(one));
  await founder.setSlowMode(chatId, 10);
  await village.comeBack(admin);
  const rest = people.filter(app => ![rogue, second].includes(app));
  await agreed(group, rest, ({ name, members: left }) => expect([name, left.toSorted()]).toEqual(['Examens', ids(rest)]));
});

// The number says how many changes the admin makes in one absence. With 1 he leaves twice and
// makes one change each time; with 2 he leaves once and makes both.
test.each([
  ['', 1],
  [' one after the other', 2],
])(
  'a name and a role that an admin gives offline%s are kept though others change the group several times meanwhile',
  async (_, atOnce) => {
    const group = await signedGroup(5);
    const { people, village, chatId, founder } = group;
    const [, , admin, raised] = people as [App, App, App, App];
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
    const changes = [() => admin.renameGroup(chatId, 'Examens'), () => admin.setRole(chatId, idOf(raised), 'moderator')];
    while (changes.length) {
      village.leave(admin);
      for (const change of changes.splice(0, atOnce)) await change();
      // Three changes against one or two, so the others are ahead in number each time the admin
      // comes back. The last value, 30, must stand beside his name and his role.
      for (const seconds of [10, 20, 30]) await founder.setSlowMode(chatId, seconds);
      await village.comeBack(admin);
    }
    await agreed(group, people, ({ name, roles, permissions }) => {
      expect([name, roles[idOf(raised)], permissions.slowModeSeconds]).toEqual(['Examens', 'moderator', 30]);
    });
  },
);

test('a removal by an admin whose application keeps no count yet holds against a change of the founder in the same moment', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, removed] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const held = stateOn(admin);
  // Signed by hand from the bare changes of a removal and not through removeGroupMember, which is
  // how this test plays the application that keeps no count.
  const etat = await forge(admin, held, removing(idOf(removed))(held)!);
  const rest = people.filter(app => app !== removed);
  village.delay = 40;
  // For the admin himself the entry is false, which Promise.all takes as done. The sending starts
  // in this map already, so it runs beside the founder's slow mode under the same delay.
  const telling = rest.map(app => app !== admin && admin._envoyerEtat(admin.chats.get(chatId)!, idOf(app), etat));
  await Promise.all([founder.setSlowMode(chatId, 9), ...telling]);
  await agreed(group, rest, ({ members, permissions }) => {
    expect([members.toSorted(), permissions.slowModeSeconds]).toEqual([ids(rest), 9]);
  });
});

// The number is the author's place among the people: 0 is the founder and 3 the admin who is about
// to be removed. The rename has to give way to the removal in both cases without being what
// decides who stays.
test.each([
  ['the founder', 0],
  ['the one who is removed', 3],
])('a removal reaches former applications too, which a rename by %s with one of them has kept from it', async (_who, renamer) => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , admin, removed, former] = people as [App, App, App, App, App];
  for (const one of [admin, removed]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const author = people[renamer]!;
  // Signed before the admin leaves, on the state from which he makes his removal too. Rename and
  // removal are thus rivals on one base, not one after the other.
  const etat = await forge(author, stateOn(author), { name: 'Examens' });
  const tell = (app: App) => app._receiveGroupSync(idOf(author), { kind: 'group-sync', action: 'state', groupId, etat });
  village.leave(admin);
  await admin.removeGroupMember(chatId, idOf(removed));
  for (const app of new Set([founder, removed, former])) {
    await tell(app);
    // The rename is told before the device is wrapped, so it does get in. From then on a state
    // with the same or a lower number is dropped, and a removal that shares the number of the
    // rename cannot reach these three.
    const hear = app._receiveGroupSync.bind(app);
    // They go by the number alone
    app._receiveGroupSync = async (from, body: any) => {
      if (body.action === 'state' && body.etat.version > stateOn(app).version) await hear(from, body);
    };
  }
  await village.comeBack(admin);
  // The admin was away when the rename went round. Only now does he learn what the former
  // applications hold, and that his removal has to be told again under a higher number.
  await tell(admin);
  const rest = people.filter(app => app !== removed);
  const { version } = await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  // One step is enough: if the rename has number 5, the group settles on 6. A higher number would
  // mean that devices had answered each other with more versions than needed.
  expect(version).toBe(etat.version + 1);
});

test('a removal holds against another admin who was away and renames the group several times', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const [, , admin, removed] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(admin);
  // Three versions against the founder's one. If the longer chain simply won, the removed person
  // would be back with the name C.
  for (const name of ['A', 'B', 'C']) await admin.renameGroup(chatId, name);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await village.comeBack(admin);
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['C', ids(rest)]));
});

test('the same where a moderator brings an old version with more people than a group can have', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , admin, removed] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(admin);
  for (const name of ['Maths', 'Examens']) await admin.renameGroup(chatId, name);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.comeBack(admin);
  const held = stateOn(moderator);
  // With the four taken over from the held state this makes 500 members, with ids running from
  // 3000 to 3495.
  const crowd = Array.from({ length: 496 }, (_, n) => `kl-AAAA-${n + 3000}`);
  const members = [...held.members.slice(0, 4), ...crowd];
  const keys = Object.fromEntries(crowd.map(id => [id, '0'.repeat(64)]));
  const roles = Object.fromEntries(members.map(id => [id, roleDe(held, id)]));
  // The number lies below the one that the moderator holds, so this is an old version and not a
  // rival for the latest one. It must change neither the name nor the removal.
  const etat = await forge(moderator, held, { members, roles, keys }, held.version - 1);
  for (const to of [founder, admin])
    await moderator._emit(idOf(to), T.GROUP_SYNC, { action: 'state', kind: 'group-sync', groupId: held.groupId, etat });
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

// The first function is what the admins do in the village, the second what the founder does
// offline, though the founder's runs first. The numbers are the places of those who must be gone
// in the end.
test.each<[string, (group: Group) => Promise<unknown>, (group: Group) => Promise<unknown>, number[]]>([
  [
    'had renamed the group after another one had removed somebody',
    async ({ people, village, chatId, moderator }) => {
      // This removal was decided by an admin who keeps his role. It has to stand although the next
      // version, the rename, is signed by the one whom the founder has removed.
      await people[3]!.removeGroupMember(chatId, idOf(moderator));
      await village.quiet();
      await people[2]!.renameGroup(chatId, 'Examens');
    },
    ({ people, founder, chatId }) => founder.removeGroupMember(chatId, idOf(people[2]!)),
    [1, 2],
  ],
  [
    'had removed another one, who removes somebody himself,',
    async ({ people, village, chatId, moderator }) => {
      // In this case place 3 is not among those gone: he was removed only by somebody whom the
      // founder had already removed, so he stays, and his own removal of the moderator holds.
      await people[2]!.removeGroupMember(chatId, idOf(people[3]!));
      await village.quiet();
      await people[3]!.removeGroupMember(chatId, idOf(moderator));
    },
    async ({ people, founder, chatId }) => {
      await founder.removeGroupMember(chatId, idOf(people[2]!));
      await founder.removeGroupMember(chatId, idOf(people[4]!));
    },
    [1, 2, 4],
  ],
])(
  'nobody comes back, and nobody is left behind, when the founder has removed an admin offline who %s',
  async (_, meanwhile, offline, gone) => {
    const group = await signedGroup(7);
    const { people, village, chatId, founder } = group;
    for (const n of [2, 3]) await founder.setRole(chatId, idOf(people[n]!), 'admin');
    await village.quiet();
    village.leave(founder);
    await offline(group);
    await meanwhile(group);
    await village.quiet();
    await village.comeBack(founder);
    const rest = people.filter((_app, n) => !gone.includes(n));
    await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  },
);

test('a role and a name that two admins have given one after the other are kept when the founder has changed the group offline', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder } = group;
  const [, , admin, other, raised, second, newcomer] = people as App[] as [App, App, App, App, App, App, App];
  for (const one of [admin, other]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  village.leave(founder);
  // The founder's two changes and those of the two admins touch different things, so none has a
  // reason to give way. The last version in the village is signed by the second admin but also
  // carries the role that the first one gave.
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  await founder.setRole(chatId, idOf(second), 'moderator');
  await admin.setRole(chatId, idOf(raised), 'moderator');
  await village.quiet();
  await other.renameGroup(chatId, 'Examens');
  await village.quiet();
  await village.comeBack(founder);
  await agreed(group, people, ({ name, roles }) => {
    expect([name, roles[idOf(raised)], roles[idOf(second)]]).toEqual(['Examens', 'moderator', 'moderator']);
  });
});

test('what the founder sets on his offline phone holds beside the changes on his laptop, until he undoes it there', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder: phone, stateOn } = group;
  const [, , raised, second, removed] = people.map(idOf) as [string, string, string, string, string];
  // A second device of the same person, signing as the same founder. It starts with a copy of the
  // phone's chat, so that neither holds an object of the other.
  const laptop = village.otherDevice(phone);
  laptop.chats.set(chatId, structuredClone(phone.chats.get(chatId)!));
  // Going offline sets the flag first and then leaves the village. Coming back ends with a
  // catch-up, so that the phone asks for what it has missed and does not only wait for what
  // arrives.
  const connect = async (isOnline: boolean) => {
    phone.net = { isOnline } as App['net'];
    if (!isOnline) return village.leave(phone);
    await village.comeBack(phone);
    await phone._catchUpGroups(0);
  };
  const rest = [...people.filter(app => idOf(app) !== removed), laptop];
  const said = ({ name, roles, permissions, members }: GroupState) => [
    name,
    roles[raised],
    roles[second],
    permissions.slowModeSeconds,
    members.includes(removed),
  ];

  await connect(false);
  await phone.setRole(chatId, raised, 'moderator');
  await phone.setRole(chatId, raised, 'admin');
  await phone.renameGroup(chatId, 'Examens');
  await phone.setSlowMode(chatId, 10);
  await phone.removeGroupMember(chatId, removed);
  // Six changes against five on the phone, and the last leaves "moderator". Neither the number of
  // changes nor the signer can decide here, since both chains are the founder's; each person's
  // role has to be judged by itself.
  for (const role of ['admin', 'member', 'admin', 'member', 'admin', 'moderator'] as const)
    await laptop.setRole(chatId, second, role);
  await village.quiet();
  await connect(true);
  await agreed(group, rest, state => expect(said(state)).toEqual(['Examens', 'admin', 'moderator', 10, false]));

  await connect(false);
  // This time the phone changes nothing while it is away. What it once set, "admin" and "Examens",
  // must not be brought back as a lost change when it hears that the laptop has undone it.
  await laptop.setRole(chatId, raised, 'member');
  await laptop.renameGroup(chatId, 'Classe');
  await village.quiet();
  await connect(true);
  // Waits until no device has anything left to put right, in its room or in the chat's record.
  // Checked earlier, the state could look correct and still be changed back.
  await eventually(() => expect(rest.some(app => app._groups.amending.size || app.chats.get(chatId)!.amends)).toBe(false));
  for (const app of rest) expect(said(stateOn(app))).toEqual(['Classe', 'member', 'moderator', 10, false]);
});

test('what the founder sets once on his laptop holds beside several changes on his offline phone', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder: phone, stateOn } = group;
  const [, , first, second] = people.map(idOf) as [string, string, string, string];
  const laptop = village.otherDevice(phone);
  const held = structuredClone(phone.chats.get(chatId)!);
  laptop.chats.set(chatId, structuredClone(held));
  village.leave(phone);
  await laptop.setRole(chatId, first, 'moderator');
  // Signs the phone's change again and again until its signature sorts below the laptop's. Each
  // try starts from the held copy, so that the tries do not build on one another.
  do {
    village.leave(phone);
    phone.chats.set(chatId, structuredClone(held));
    await phone.setRole(chatId, second, 'moderator');
  } while (stateOn(phone).signature! > stateOn(laptop).signature!); // else his laptop takes it, and sees at once what is lost
  await phone.setSlowMode(chatId, 10);
  await village.comeBack(phone);
  const said = ({ roles, permissions }: GroupState) => [roles[first], roles[second], permissions.slowModeSeconds];
  await agreed(group, [...people, laptop], state => expect(said(state)).toEqual(['moderator', 'moderator', 10]));
});

// The last entry is the role of the third person at the end, "member" if none is given. In each
// case the founder makes two changes of which the second takes back or corrects the first.
test.each<[string, (founder: App, chatId: ChatId, ids: string[]) => Promise<unknown>, GroupRole?]>([
  [
    'whom he had made an admin by mistake',
    async (founder, chatId, [, , id]) => {
      await founder.setRole(chatId, id!, 'admin');
      await founder.setRole(chatId, id!, 'member');
    },
  ],
  [
    'whom he had let in by mistake',
    async (founder, chatId, ids) => {
      // The last id is the outsider, who is a member only between these two calls.
      await founder.addGroupMembers(chatId, [ids.at(-1)!]);
      await founder.removeGroupMember(chatId, ids.at(-1)!);
    },
  ],
  [
    'whom he had made an admin instead of a moderator',
    async (founder, chatId, [, , id]) => {
      await founder.setRole(chatId, id!, 'admin');
      await founder.setRole(chatId, id!, 'moderator');
    },
    'moderator',
  ],
  [
    'whom he had demoted by mistake',
    async (founder, chatId, [, , , id]) => {
      await founder.setRole(chatId, id!, 'member');
      await founder.setRole(chatId, id!, 'moderator');
    },
  ],
])('what the founder takes back offline stays so though others have changed more: %s', async (_whom, act, role = 'member') => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, founder, moderator: admin, stateOn } = group;
  await founder.setRole(chatId, idOf(people[3]!), 'moderator');
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const rolesOn = (state: GroupState) => state.members.map(id => [id, roleDe(state, id)]);
  // What everybody should hold at the end: the roles from before the absence, except that the
  // third person has the role named by the case. Only the third case, where he ends as a
  // moderator, makes a difference to him.
  const before = rolesOn(stateOn(founder)).map(([id, had]) => [id, id === idOf(people[2]!) ? role : had]);
  village.leave(founder);
  // Four versions against the founder's two, so his side is the shorter one and his changes have
  // to be carried over to the other.
  for (let n = 1; n <= 4; n++) await admin.setSlowMode(chatId, n);
  await village.quiet();
  await act(founder, chatId, people.map(idOf));
  await village.comeBack(founder);
  const members = people.slice(0, 4);
  await eventually(() => expect(members.some(app => app._groups.amending.size || app.chats.get(chatId)!.amends)).toBe(false));
  await village.quiet();
  await agreed(group, members, state => expect(rolesOn(state)).toEqual(before));
});

/** A version in the place of the one that somebody holds, whatever he may change: it does not count, and is remembered. */
async function writeBeside({ groupId, stateOn }: Group, author: App, to: App, changes: Partial<GroupState>): Promise<void> {
  // The number is that of the held version itself and not the next one, which puts the two side by
  // side. The sender goes through the ordinary way of emitting, so the device treats it like any
  // other message.
  const held = stateOn(to);
  const etat = await forge(author, held, changes, held.version);
  await author._emit(idOf(to), T.GROUP_SYNC, { kind: 'group-sync', action: 'state', groupId, etat });
}

test('whom the founder removes after a moderator has let him in again stays out, though he had written beside it that he was not there', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const removed = people[2]!;
  await removed.leaveGroup(chatId);
  await village.quiet();
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(removed)], { capacite: 'approve' });
  await village.quiet();
  const rest = people.filter(app => app !== removed);
  // He states his own removal beside the very version in which the moderator has let him in. The
  // check below shows that it changes nothing at once; what matters is that it is remembered when
  // the founder removes him for good.
  await writeBeside(group, removed, moderator, removing(idOf(removed))(stateOn(moderator))!);
  await village.quiet();
  expect(stateOn(moderator).members).toContain(idOf(removed));
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  // The founder's removal looks like something that was already said beside an earlier version.
  // Nobody may conclude that there is a change to be restored.
  expect(rest.some(app => app._groups.amending.size)).toBe(false);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(removed)));
});

test('what an admin sets back stays so, though a member has written beside the founder’s version that it was never set', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, moderator: admin, stateOn } = group;
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // The permissions from before the slow mode. The member later signs them beside the founder's
  // version, so that setting it back to 0 looks like a state that somebody already had.
  const { permissions } = stateOn(founder);
  await founder.setSlowMode(chatId, 10);
  await village.quiet();
  await writeBeside(group, people[2]!, founder, { permissions });
  await village.quiet();
  await admin.setSlowMode(chatId, 0);
  await village.quiet();
  expect(people.some(app => app._groups.amending.size)).toBe(false);
  await agreed(group, people, state => expect(state.permissions.slowModeSeconds).toBe(0));
});

test('who was made admin by another one and is demoted by the founder stays so, though he has left out the word of that other one', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await admin.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  // An empty charters object leaves out what the other admin has said about him, while the reign
  // goes up by one as in a rightful change.
  const etat = await forge(rogue, held, { name: 'Pris', reign: held.reign! + 1, charters: {} });
  const rest = people.filter(app => app !== rogue);
  for (const one of rest) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  // Hidden from the others from here on, so that the demotion has to hold by what they already
  // know, without a further word from him.
  hideFrom(rogue, ...people);
  await founder.setRole(chatId, idOf(rogue), 'member');
  await village.quiet();
  // Nobody may have noted his former role as one to be given back; otherwise a device could raise
  // him again after the founder's demotion.
  for (const app of rest) expect(Object.keys(app.chats.get(chatId)!.amends?.raised ?? {})).toEqual([]);
  await agreed(group, rest, ({ roles }) => expect(roles[idOf(rogue)]).toBe('member'));
});

test('an admin whom the founder demotes while a version on an old one names him a member is not raised again', async () => {
  const group = await signedGroup(5);
  const { people, chatId, groupId, founder, village, stateOn } = group;
  const rogue = people[2]!;
  // Kept from before he was raised. The version he signs on it names him a member, although he
  // needs the later role to sign it.
  const old = stateOn(founder);
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const { reign = 0, version } = stateOn(founder);
  // Two steps past the founder on both counts: with reign 1 and version 3 there, it has 3 and 5.
  // So it is taken over for the moment, as the check on the signature shows.
  const etat = await forge(rogue, old, { reign: reign + 2 }, version + 2);
  const rest = people.filter(app => app !== rogue);
  const tell = (app: App) => app._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  await tell(founder);
  expect(stateOn(founder).signature).toBe(etat.signature); // his device may soon put it right by itself
  // The founder comes first among the rest and has been told above, so he is left out here.
  for (const app of rest.slice(1)) await tell(app);
  await founder.setRole(chatId, idOf(rogue), 'member');
  await village.quiet();
  await eventually(() => expect(rest.some(app => app._groups.amending.size || app.chats.get(chatId)!.amends)).toBe(false));
  await agreed(group, rest, ({ roles }) => expect(roles[idOf(rogue)]).toBe('member'));
});

test('what the founder has sent offline undoes nothing that an admin has decided since who was made one without him', async () => {
  const { people, village, groupId, chatId, founder, membersOn, stateOn } = await signedGroup(6);
  const [, reader, admin, made, removed, gone] = people as [App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(founder);
  await founder.removeGroupMember(chatId, idOf(removed));
  // The founder is away and knows neither this admin's new role nor what he does with it. The
  // reader has seen both before the founder's version reaches him.
  await admin.setRole(chatId, idOf(made), 'admin');
  await village.quiet();
  await made.removeGroupMember(chatId, idOf(gone));
  await village.quiet();
  // Handed to the reader alone, while the founder stays away, so that nothing else can set the
  // reader right. The founder's offline version still lists the one whom the new admin removed.
  await reader._receiveGroupSync(idOf(founder), { kind: 'group-sync', action: 'state', groupId, etat: stateOn(founder) });
  expect(membersOn(reader)).not.toContain(idOf(gone));
});

test('a name that the founder has changed back stays so, though somebody leaves out what the admins have said since', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue] = people as [App, App, App, App];
  for (const one of [admin, rogue]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  // The name goes to "Examens" and back to "Classe", one settled version after the other. The
  // founder's word is thus the later one and ends where the group began.
  for (const [by, name] of [
    [admin, 'Examens'],
    [founder, 'Classe'],
  ] as const) {
    await by.renameGroup(chatId, name);
    await village.quiet();
  }
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { avatar: 'data:,', reign: held.reign! + 1, charters: {} });
  const rest = people.filter(app => app !== rogue);
  for (const one of rest) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  // First makes sure that the version without charters has really been taken over. Only then does
  // it mean something that no device has noted the name as lost.
  expect(stateOn(founder).signature).toBe(etat.signature);
  for (const app of rest) expect(app.chats.get(chatId)!.amends?.unset?.name).toBeUndefined();
});

test('names and roles given in the same moment are kept when all pages are opened anew before the founder is back', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const [, , admin, raised, second] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(founder);
  await founder.renameGroup(chatId, 'Examens');
  await founder.setRole(chatId, idOf(raised), 'moderator');
  await admin.setRole(chatId, idOf(second), 'moderator');
  await admin.revoquerInvitations(chatId);
  await village.quiet();
  // Every device, the founder's included, loses what its room had in memory. What is needed to
  // join the two sides has to come from the chat's record.
  for (const app of people) reopen(app, chatId);
  await village.comeBack(founder);
  await agreed(group, people, ({ name, roles }) => {
    expect([name, roles[idOf(raised)], roles[idOf(second)]]).toEqual(['Examens', 'moderator', 'moderator']);
  });
});

test('two removals, a demotion, links taken back and somebody let in, all at once: nothing is undone', async () => {
  const group = await signedGroup(8, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , ben, cleo, dan, eve, fay, , newcomer] = people as App[] as [App, App, App, App, App, App, App, App, App];
  for (const admin of [ben, cleo, dan]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  // Empties the list of what was sent, so that the count at the end covers only the five changes
  // below and not the three appointments above.
  village.sent.length = 0;
  village.delay = 40;
  await Promise.all([
    founder.removeGroupMember(chatId, idOf(eve)),
    ben.removeGroupMember(chatId, idOf(fay)),
    cleo.setRole(chatId, idOf(moderator), 'member'),
    dan.revoquerInvitations(chatId),
    founder.addGroupMembers(chatId, [idOf(newcomer)]),
  ]);
  const rest = people.filter(app => app !== eve && app !== fay);
  // Seven of nine remain. The epoch is 1 because the links were taken back once from 0, which
  // shows that this change too has outlived the others.
  const { roles } = await agreed(group, rest, ({ members, inviteEpoch, roles }) => {
    expect([members.toSorted(), inviteEpoch, roles[idOf(moderator)]]).toEqual([ids(rest), 1, 'member']);
  });
  await village.quiet();
  expect(people.slice(2, 5).map(app => roles[idOf(app)])).toEqual(['admin', 'admin', 'admin']);
  // The whole state is compared, signature included: the same members and roles under different
  // signatures would not be enough.
  expect(rest.map(stateOn)).toEqual(rest.map(() => stateOn(founder)));
  // One version sent to several people counts once, as it has one signature. Five changes were
  // made, so at most three further versions may be needed to bring them together.
  const versions = new Set(statesSent(group).map(([, etat]) => etat.signature));
  expect(versions.size).toBeLessThanOrEqual(8);
});

// Each case spoils a version that would otherwise be an ordinary change by a moderator, except the
// one that has nothing to change.
test.each<[string, (state: GroupState, group: Group) => Partial<GroupState>]>([
  ['lacks a former member’s key', ({ keys }, { people }) => ({ keys: { ...keys, [idOf(people[3]!)]: undefined! } })],
  ['changes nothing', () => ({})],
  ['says how high the admins have counted', () => ({ reign: 50 })],
  ['carries a long text', () => ({ genesisHash: 'x'.repeat(700_000) })],
])('a moderator’s version that %s is not taken over', async (_what, change) => {
  const group = await signedGroup(4);
  const { people, village, groupId, chatId, founder, moderator, stateOn } = group;
  await founder.removeGroupMember(chatId, idOf(people[3]!));
  await village.quiet();
  const held = stateOn(founder);
  const { signerEtat, etatSuivant } = await import('../../groups/groupe.ts');
  // A slow mode of 9 is a change that a moderator may make, so only the flaw of the case can be
  // the reason for turning the version down. In the case without a change it stays at 0.
  const permissions = { ...held.permissions, slowModeSeconds: _what === 'changes nothing' ? 0 : 9 };
  const next = { ...etatSuivant(held, { permissions }, { par: idOf(moderator) }), ...change(held, group) };
  // The trip through JSON happens before signing: the key that was set to undefined is then really
  // absent, and the signature covers the version as it would travel.
  const etat = await signerEtat(JSON.parse(JSON.stringify(next)), moderator.me!.identity.sign.private, idOf(moderator));
  await people[2]!._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(stateOn(people[2]!)).toEqual(held);
});

test.each([
  ['puts no long text into everybody’s record', ' '.repeat(700_000)],
  ['parts nobody from the others by a letter behind its signature', '\n'],
])('a member who passes on the founder’s version %s', async (_what, more) => {
  const group = await signedGroup(4);
  const { people, village, groupId, stateOn } = group;
  const held = stateOn(people[3]!);
  // The content is the founder's own, and only the text of the signature grows. A device that kept
  // it as it came would differ from the rest by nothing but these characters.
  const etat = { ...held, signature: held.signature + more };
  for (const app of people) await app._receiveGroupSync(idOf(people[3]!), { kind: 'group-sync', action: 'state', groupId, etat });
  await village.quiet();
  expect(people.map(stateOn)).toEqual(people.map(() => held));
});

test('a plain member who lists the same people in another order takes nothing back', async () => {
  const { people, village, chatId, moderator, stateOn } = await signedGroup(4);
  const member = people[3]!;
  const former = stateOn(member);
  await moderator.setSlowMode(chatId, 30);
  await village.quiet();
  let etat: GroupState;
  // Signs anew until his signature does not sort below the moderator's. Between equal rivals the
  // larger one is kept, as the test with the restarted device shows, so here he has that advantage
  // and must still not win.
  do etat = await forge(member, former, { members: former.members.toReversed() });
  while (etat.signature! < stateOn(moderator).signature!);
  for (const app of people) if (app !== member) await member._envoyerEtat(member.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  expect(people.map(app => stateOn(app).permissions.slowModeSeconds)).toEqual([30, 30, 30, 30]);
});

test('when two admins remove each other in the same moment, the others still come to one state', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const [, , ben, cleo] = people as [App, App, App, App];
  for (const admin of [ben, cleo]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  village.delay = 40;
  await Promise.all([ben.removeGroupMember(chatId, idOf(cleo)), cleo.removeGroupMember(chatId, idOf(ben))]);
  await village.quiet();
  const rest = people.filter(app => app !== ben && app !== cleo);
  // Five of six: one of the two removals holds and the other does not. Which one is left open, and
  // the two admins themselves are not compared.
  await agreed(group, rest, ({ members }) => expect(members).toHaveLength(5));
});

test('two admins who remove each other leave the group in one as soon as the founder has heard both', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , ben, cleo, ...pupils] = people as [App, App, App, App, ...App[]];
  for (const admin of [ben, cleo]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  village.leave(ben);
  await ben.removeGroupMember(chatId, idOf(cleo));
  hideFrom(cleo, founder); // it takes longer
  await cleo.removeGroupMember(chatId, idOf(ben));
  await cleo.renameGroup(chatId, 'Examens');
  await village.quiet();
  await village.comeBack(ben);
  // The group is split at this point: the founder goes by the first admin's version and the two
  // pupils by the second one's. This makes sure that the last step has something to mend.
  expect([founder, ...pupils].map(app => stateOn(app).signer)).toEqual([ben, cleo, cleo].map(idOf));
  const body = { kind: 'group-sync', action: 'state', groupId, etat: stateOn(cleo) } as const;
  await founder._receiveGroupSync(idOf(cleo), body);
  // It must end with a version signed by the founder himself, not with one of the two rivals being
  // passed on.
  await agreed(group, [founder, ...pupils], ({ signer }) => expect(signer).toBe(idOf(founder)));
});

test('an admin who steps back in the moment in which the founder demotes him leaves everybody with one state', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder } = group;
  const admin = people[2]!;
  village.delay = 40;
  // Six rounds, because a single one could come out right merely by the way the two signatures
  // happened to sort.
  for (let round = 0; round < 6; round++) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
    await Promise.all([founder, admin].map(app => app.setRole(chatId, idOf(admin), 'member')));
    await village.quiet();
    await agreed(group, people, ({ roles }) => expect(roles[idOf(admin)]).toBe('member'));
  }
}, 60_000);

test('a removal holds against another admin who demotes the same person in the same moment', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, moderator } = group;
  const [, , admin, ...others] = people as [App, App, App, ...App[]];
  await founder.setRole(chatId, idOf(admin), 'admin');
  for (const other of others) await founder.setRole(chatId, idOf(other), 'moderator');
  await village.quiet();
  village.delay = 40;
  // Three people are removed in turn, each while the admin demotes him. The removed one is still a
  // moderator on the admin's device, so both changes are valid where they are made.
  for (const one of [moderator, ...others]) {
    await Promise.all([founder.removeGroupMember(chatId, idOf(one)), admin.setRole(chatId, idOf(one), 'member')]);
    await village.quiet();
    await agreed(group, [founder, admin], ({ members }) => expect(members).not.toContain(idOf(one)));
  }
  // His version comes once more, from somebody who was away
  for (const { from, to, body } of [...village.sent]) {
    if (from === idOf(admin) && to === idOf(founder) && body.etat) await founder._receiveGroupSync(from, body);
  }
  // Leaves time for a device that puts things right only after a while. If the demotion were taken
  // as a sign of life, somebody would be back by now and the count would not be 2.
  await new Promise(resolve => setTimeout(resolve, 8000));
  await agreed(group, [founder, admin], ({ members }) => expect(members).toHaveLength(2));
}, 30_000);

test('a moderator who tells the only admin of a later version changes no name and no role by it', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  await founder.setRole(chatId, idOf(people[2]!), 'moderator');
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  const held = stateOn(founder);
  const { [idOf(people[2]!)]: _, ...roles } = held.roles;
  const members = held.members.filter(id => id !== idOf(people[2]!));
  // A new name, a role taken away, and the same with the person removed as well. All three are
  // five versions ahead, so they cannot be dropped merely for being old.
  for (const changes of [{ name: 'Pris' }, { roles }, { members, roles }]) {
    const etat = await forge(moderator, held, changes, held.version + 5);
    await founder._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
    await village.quiet();
  }
  // A change of the founder's own carries his whole state to everybody. Had he taken over anything
  // wrong, it would now show on all devices.
  await founder.setSlowMode(chatId, 5);
  const { roles: kept } = await agreed(group, people, ({ name }) => expect(name).toBe('Examens'));
  expect(kept[idOf(people[2]!)]).toBe('moderator');
});

test('however far somebody has driven the numbers meanwhile, who was away takes the founder’s next version', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , demoted, absent] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(demoted), 'admin');
  await village.quiet();
  const old = stateOn(demoted);
  await founder.setRole(chatId, idOf(demoted), 'member');
  await village.quiet();
  const hear = absent._receiveGroupSync;
  absent._receiveGroupSync = async () => {}; // longer than the mailbox keeps anything
  for (let times = 0; times < 2; times++) {
    const { reign = 0, version } = stateOn(founder);
    // Built on the state in which he was still an admin, with both numbers 9999 past the
    // founder's. From a reign of 3 the first round gives 10,002.
    const etat = await forge(demoted, { ...old, reign: reign + 9999 }, { name: 'Pris' }, version + 9999);
    await founder._receiveGroupSync(idOf(demoted), { kind: 'group-sync', action: 'state', groupId, etat });
    // The founder has to answer with a higher reign before the next round adds to it. After two
    // rounds he is more than 19,998 past what the absent one holds, and his next version must
    // still be accepted.
    await eventually(() => expect(stateOn(founder).reign).toBeGreaterThan(etat.reign!));
  }
  await village.quiet();
  absent._receiveGroupSync = hear;
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, people, ({ name }) => expect(name).toBe('Examens'));
});

/** Reads an empty mailbox for the first time in eight days. */
async function readAfterHolidays(app: App): Promise<void> {
  // The clock is set back by 691,200,000 ms before the mailbox is read, since the reading is what
  // finds out how long the absence was. The net is replaced for good: the device keeps this empty
  // mailbox afterwards.
  await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
  app.net = { isOnline: true, pullMailbox: async () => ({ envelopes: [], seq: 0, count: 0, pending: 0 }) } as any;
  await app.pullMailbox();
}

test('an admin who removed another one before his holidays does not bring back whoever was removed meanwhile', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, moderator, membersOn } = group;
  const [, , away, other, removed] = people as [App, App, App, App, App];
  for (const admin of [away, other]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  village.leave(away);
  await away.removeGroupMember(chatId, idOf(other));
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await other.renameGroup(chatId, 'Examens');
  await village.quiet();
  // The two who know better are out of reach when he returns, and he is deaf on his way back. He
  // is thus left with his own old state and whatever the remaining moderator tells him.
  for (const app of [founder, other]) village.leave(app);
  const hear = away._receiveGroupSync;
  away._receiveGroupSync = async () => {}; // longer than the mailbox keeps anything
  await village.comeBack(away);
  away._receiveGroupSync = hear;
  for (const app of people) app._groups.answers.clear();
  await readAfterHolidays(away);
  await new Promise(resolve => setTimeout(resolve, 10_000));
  // His removal of the other admin is valid, but it rests on a state that still has the one
  // removed meanwhile. The moderator must not take that person back along with it.
  expect(membersOn(moderator)).not.toContain(idOf(removed));
  await village.comeBack(founder);
  // Three of five are left: his own removal holds and so does the founder's, and the name given by
  // the admin he removed is kept.
  const rest = [founder, moderator, away];
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('after a long absence the founder is asked, whoever else says that nothing has changed', async () => {
  const { people, village, chatId, founder, membersOn } = await signedGroup(5);
  const [, , removed, friend, member] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(removed), 'admin');
  await village.quiet();
  const hearing = [friend, member].map(app => app._receiveGroupSync);
  // Both are deaf while the founder removes the admin, so that afterwards neither of them knows of
  // it. Their hearing is given back before the member starts to ask.
  for (const app of [friend, member]) app._receiveGroupSync = async () => {};
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  for (const [at, app] of [friend, member].entries()) app._receiveGroupSync = hearing[at]!;
  village.leave(founder);
  // The member sees only the removed admin and the friend online, that is, nobody who would tell
  // him of the removal.
  member.isOnline = id => [removed, friend].map(idOf).includes(id);
  await readAfterHolidays(member);
  // Long enough for their answers to come in. They must not settle the matter: once the founder is
  // back, the member still has to learn of the removal.
  await new Promise(resolve => setTimeout(resolve, 8000));
  await village.comeBack(founder);
  await eventually(() => expect(membersOn(member)).not.toContain(idOf(removed)));
});

test('of what two moderators change in the same moment, a device that is restarted in between holds what the others do', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const [, , other, member] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(other), 'moderator');
  await village.quiet();
  const held = stateOn(member);
  const slow = (by: App, slowModeSeconds: number) => forge(by, held, { permissions: { ...held.permissions, slowModeSeconds } });
  // Handed over with the smaller signature first, so that the second has to replace the first
  // after the restart.
  const both = [await slow(moderator, 5), await slow(other, 9)].toSorted((a, b) => (a.signature! < b.signature! ? -1 : 1));
  for (const etat of both) {
    await member._receiveGroupSync(etat.signer, { kind: 'group-sync', action: 'state', groupId, etat });
    // Stands for the restart: the device no longer remembers which version came before the one it
    // holds. It still has to see the second as a rival for the same place and take the larger
    // signature.
    member._groups.predecessors.clear();
  }
  expect(stateOn(member).signature).toBe(both[1]!.signature);
});

test('whoever is demoted while he changes the group many times offline does not part it in two when he comes back', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder } = group;
  const [, , admin] = people as [App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(admin);
  await founder.setRole(chatId, idOf(admin), 'member');
  await village.quiet();
  // Nine versions against a single demotion, all made in the belief that he is still an admin. The
  // test asks only for one common state in which he is a member, not for any of the names.
  for (let n = 0; n < 9; n++) await admin.renameGroup(chatId, `Nom ${n}`);
  await village.comeBack(admin);
  await agreed(group, people, ({ roles }) => expect(roles[idOf(admin)]).toBe('member'));
});

test('whoever finds out that he was demoted before he changed the group offline leaves it to others to note that', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, , removed] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(admin);
  await founder.setRole(chatId, idOf(admin), 'member');
  await admin.removeGroupMember(chatId, idOf(removed));
  await admin.renameGroup(chatId, 'Examens');
  // The founder misses the whole return, the eight seconds included, so he cannot be the one who
  // notes the demotion anew in that time.
  await missing(group, founder, async () => {
    await village.comeBack(admin);
    await new Promise(resolve => setTimeout(resolve, 8000));
  });
  // Now the founder gets the admin's present state by hand. It must neither give him his role back
  // nor leave the founder with a state of his own.
  await admin._envoyerEtat(admin.chats.get(chatId)!, idOf(founder), stateOn(admin));
  await agreed(group, people, ({ roles }) => expect(roles[idOf(admin)]).toBe('member'));
}, 30_000);
