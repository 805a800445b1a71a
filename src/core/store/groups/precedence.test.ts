import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, hideFrom, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import { chartersWith } from '../../groups/charter.ts';
import { ROLES } from '../../groups/groupe.ts';
import { isAdmin, isMember, isTeller } from '../../groups/precedence.ts';
import type { GroupRole, GroupState } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import type { App } from '../store.ts';
import { GroupRoom } from './group-room.ts';
import { removing } from './publishing.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

type Group = Awaited<ReturnType<typeof signedGroup>>;

/** How many versions were sent to how many people altogether. */
const statesSent = ({ village }: Group) =>
  village.sent.filter(({ from, to, body }) => from !== to && body.action === 'state').map(({ from, body }) => [from, body.etat]);

test('who counted ahead among the others is gone for everybody when the founder removes him', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, moderator } = group;
  hideFrom(moderator, founder);
  for (let seconds = 1; seconds <= 5; seconds++) await moderator.setSlowMode(chatId, seconds);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(moderator));
  await founder.renameGroup(chatId, 'Examens');
  const rest = people.filter(app => app !== moderator);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('an admin who counted ahead before he was removed is gone too, and what he did behind the founder’s back', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, victim] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  const ahead = { ...removing(idOf(victim))(held), reign: 9000, lowered: { [idOf(victim)]: 9000 }, name: 'Pris' };
  const etat = await forge(rogue, held, ahead, held.version + 1);
  for (const app of people.slice(1)) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  expect(stateOn(people[4]!).name).toBe('Pris');
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Classe', ids(rest)]));
});

test('an admin who counted ahead is gone for all who are there, though no other admin is and the founder hears nobody any more', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , rogue, , , , newcomer] = people as App[] as [App, App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  founder._receiveGroupSync = async () => {};
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 20 });
  for (const app of people.slice(0, 6)) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  const hearing = rest.filter(app => app !== founder);
  await agreed(group, hearing, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test('whom a moderator lets in as an admin is removed who had counted ahead stays, though that one goes on with this', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , rogue, admin, , , newcomer] = people as [App, App, App, App, App, App, App];
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  village.leave(founder);
  const show = async (etat: GroupState, hidden?: App) => {
    for (const app of people)
      if (app !== rogue && app !== hidden) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
    await village.quiet();
  };
  const held = stateOn(moderator);
  await show(await forge(rogue, held, { reign: held.reign! + 20 }), admin);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
  await show(await forge(rogue, stateOn(moderator), {}));
  const rest = people.filter(app => app !== rogue && app !== founder);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids([founder, ...rest])));
});

test('what an admin sets in the moment in which one who had counted ahead is removed holds, though the founder leaves', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 20 }, held.version + 20);
  for (const app of people) {
    if (![rogue, founder].includes(app)) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  }
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet(); // by then the others have told him how far that one had counted
  village.leave(founder);
  await admin.renameGroup(chatId, 'Examens');
  await eventually(() => expect(stateOn(founder).reign).toBeGreaterThan(etat.reign!)); // as the other admin's version does
  await village.comeBack(founder);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('a removal holds against a slow mode set in the same moment', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, moderator } = group;
  for (const removed of people.slice(4)) {
    village.delay = 40;
    await Promise.all([founder.removeGroupMember(chatId, idOf(removed)), moderator.setSlowMode(chatId, people.indexOf(removed))]);
    await village.quiet();
  }
  await agreed(group, people.slice(0, 4), ({ members }) => expect(members.toSorted()).toEqual(ids(people.slice(0, 4))));
});

test.each<[string, (founder: App, chatId: ChatId, id: string) => Promise<unknown>, string | undefined]>([
  ['removes somebody', (founder, chatId, id) => founder.removeGroupMember(chatId, id), undefined],
  ['makes somebody a moderator', (founder, chatId, id) => founder.setRole(chatId, id, 'moderator'), 'moderator'],
])('a name and a role that an admin gives while another one %s are kept', async (_what, act, role) => {
  const group = await signedGroup(8);
  const { people, village, chatId, founder, moderator: admin } = group;
  const [, , raised, ...others] = people.map(idOf);
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  for (const [turn, other] of others.entries()) {
    const isNaming = turn % 2 === 0;
    const now = isNaming ? `Classe ${other}` : (['moderator', 'admin'] as const)[(turn - 1) / 2]!;
    village.delay = 40;
    const change = isNaming ? admin.renameGroup(chatId, now) : admin.setRole(chatId, raised!, now as GroupRole);
    await Promise.all([act(founder, chatId, other), change]);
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
    const changes = [() => admin.setRole(chatId, idOf(removed), 'member'), () => admin.renameGroup(chatId, 'A')];
    for (const change of when === 'before' ? changes : changes.toReversed()) await change();
    await admin.renameGroup(chatId, 'B');
    await village.comeBack(admin);
    const rest = people.filter(app => app !== removed);
    await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['B', ids(rest)]));
  },
);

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
  const reign = held.reign! + 500;
  const lowered = { ...held.lowered, [idOf(second)]: reign };
  const changes = { reign, lowered, roles: { ...held.roles, [idOf(second)]: 'admin' as const } };
  const etat = await forge(rogue, held, { ...changes, ...more(held, idOf(second), reign) }, held.version + 500);
  await admin._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  village.leave(admin);
  await admin.renameGroup(chatId, 'Examens');
  for (const one of [second, rogue]) await founder.removeGroupMember(chatId, idOf(one));
  await founder.setSlowMode(chatId, 10);
  await village.comeBack(admin);
  const rest = people.filter(app => ![rogue, second].includes(app));
  await agreed(group, rest, ({ name, members: left }) => expect([name, left.toSorted()]).toEqual(['Examens', ids(rest)]));
});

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
  const etat = await forge(admin, held, removing(idOf(removed))(held)!);
  const rest = people.filter(app => app !== removed);
  village.delay = 40;
  const telling = rest.map(app => app !== admin && admin._envoyerEtat(admin.chats.get(chatId)!, idOf(app), etat));
  await Promise.all([founder.setSlowMode(chatId, 9), ...telling]);
  await agreed(group, rest, ({ members, permissions }) => {
    expect([members.toSorted(), permissions.slowModeSeconds]).toEqual([ids(rest), 9]);
  });
});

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
  const etat = await forge(author, stateOn(author), { name: 'Examens' });
  const tell = (app: App) => app._receiveGroupSync(idOf(author), { kind: 'group-sync', action: 'state', groupId, etat });
  village.leave(admin);
  await admin.removeGroupMember(chatId, idOf(removed));
  for (const app of new Set([founder, removed, former])) {
    await tell(app);
    const hear = app._receiveGroupSync.bind(app);
    // They go by the number alone
    app._receiveGroupSync = async (from, body: any) => {
      if (body.action === 'state' && body.etat.version > stateOn(app).version) await hear(from, body);
    };
  }
  await village.comeBack(admin);
  await tell(admin);
  const rest = people.filter(app => app !== removed);
  const { version } = await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  expect(version).toBe(etat.version + 1);
});

test('a removal holds against another admin who was away and renames the group several times', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const [, , admin, removed] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(admin);
  for (const name of ['A', 'B', 'C']) await admin.renameGroup(chatId, name);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await village.comeBack(admin);
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['C', ids(rest)]));
});

test.each<[string, (group: Group) => Promise<unknown>, (group: Group) => Promise<unknown>, number[]]>([
  [
    'had renamed the group after another one had removed somebody',
    async ({ people, village, chatId, moderator }) => {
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
  const laptop = village.otherDevice(phone);
  laptop.chats.set(chatId, structuredClone(phone.chats.get(chatId)!));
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
  for (const role of ['admin', 'member', 'admin', 'member', 'admin', 'moderator'] as const)
    await laptop.setRole(chatId, second, role);
  await village.quiet();
  await connect(true);
  await agreed(group, rest, state => expect(said(state)).toEqual(['Examens', 'admin', 'moderator', 10, false]));

  await connect(false);
  await laptop.setRole(chatId, raised, 'member');
  await laptop.renameGroup(chatId, 'Classe');
  await village.quiet();
  await connect(true);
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

test('who was made admin by another one and is demoted by the founder stays so, though he has left out the word of that other one', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await admin.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { name: 'Pris', reign: held.reign! + 1, charters: {} });
  const rest = people.filter(app => app !== rogue);
  for (const one of rest) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  hideFrom(rogue, ...people);
  await founder.setRole(chatId, idOf(rogue), 'member');
  await village.quiet();
  for (const app of rest) expect(Object.keys(app.chats.get(chatId)!.amends?.raised ?? {})).toEqual([]);
  await agreed(group, rest, ({ roles }) => expect(roles[idOf(rogue)]).toBe('member'));
});

test('an admin whom the founder demotes while a version on an old one names him a member is not raised again', async () => {
  const group = await signedGroup(5);
  const { people, chatId, groupId, founder, village, stateOn } = group;
  const rogue = people[2]!;
  const old = stateOn(founder);
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const { reign = 0, version } = stateOn(founder);
  const etat = await forge(rogue, old, { reign: reign + 2 }, version + 2);
  const rest = people.filter(app => app !== rogue);
  for (const app of rest) await app._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(stateOn(founder).signature).toBe(etat.signature);
  await founder.setRole(chatId, idOf(rogue), 'member');
  await village.quiet();
  await eventually(() => expect(rest.some(app => app._groups.amending.size || app.chats.get(chatId)!.amends)).toBe(false));
  await agreed(group, rest, ({ roles }) => expect(roles[idOf(rogue)]).toBe('member'));
});

test('a name that the founder has changed back stays so, though somebody leaves out what the admins have said since', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue] = people as [App, App, App, App];
  for (const one of [admin, rogue]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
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
  expect(stateOn(founder).signature).toBe(etat.signature);
  for (const app of rest) expect(app.chats.get(chatId)!.amends?.unset?.name).toBeUndefined();
});

test.each([
  ['', false],
  [', and others have deleted the conversation since', true],
])('whom the founder has removed stays out though an admin has taken him out of the records%s', async (_what, isDeleted) => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue, removed, pupil] = people as [App, App, App, App, App, App];
  for (const one of [admin, rogue]) await founder.setRole(chatId, idOf(one), 'admin');
  await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  const old = stateOn(admin);
  await founder.renameGroup(chatId, 'Classe');
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const held = stateOn(rogue);
  const without = <T>(table: Record<string, T>) =>
    Object.fromEntries(Object.entries(table).filter(([id]) => id !== idOf(removed)));
  const records = { keys: without(held.keys), lowered: without(held.lowered!) };
  const etat = await forge(rogue, { ...held, ...records }, { reign: held.reign! + 2, charters: {} }, held.version + 2);
  const rest = people.filter(app => app !== removed && app !== rogue);
  for (const one of rest) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  expect(stateOn(admin).signature).toBe(etat.signature);
  for (const one of isDeleted ? rest : []) {
    await one._purgerConversation(chatId);
    one._ensureGroupChat({ groupId: group.groupId });
  }
  await village.quiet();
  for (const one of rest) if (one !== pupil) await pupil._envoyerEtat(pupil.chats.get(chatId)!, idOf(one), old);
  await village.quiet();
  await eventually(() => expect(rest.every(app => !app._groups.amending.size && !app.chats.get(chatId)!.amends)).toBe(true));
  const isBack = ({ body }: (typeof village.sent)[number]) =>
    body.etat?.version > etat.version && body.etat.members.includes(idOf(removed));
  expect(village.sent.some(isBack)).toBe(false);
});

test('a removed admin demotes nobody by writing that it was done long ago, when others led the group', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue, other] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  const lowered = { [idOf(other)]: stateOn(admin).reign! };
  for (const one of [rogue, other]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  const roles: GroupState['roles'] = { ...held.roles, [idOf(other)]: 'member' };
  const etat = await forge(rogue, held, { roles, lowered, reign: held.reign! + 6 }, held.version + 6);
  const rest = people.filter(app => app !== rogue);
  for (const one of rest.slice(1)) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  hideFrom(rogue, ...people);
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  for (const app of rest) expect(Object.keys(app.chats.get(chatId)!.amends?.lowered ?? {})).toEqual([]);
  await agreed(group, rest, state => expect([isMember(state, idOf(rogue)), state.roles[idOf(other)]]).toEqual([false, 'admin']));
});

/** The page is opened anew: it knows what stands in the conversation's record. */
function reopen(app: App, chatId: ChatId): void {
  app._groups.stop();
  app._groups = new GroupRoom();
  app.chats.set(chatId, JSON.parse(JSON.stringify(app.chats.get(chatId))));
}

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
  const { roles } = await agreed(group, rest, ({ members, inviteEpoch, roles }) => {
    expect([members.toSorted(), inviteEpoch, roles[idOf(moderator)]]).toEqual([ids(rest), 1, 'member']);
  });
  await village.quiet();
  expect(people.slice(2, 5).map(app => roles[idOf(app)])).toEqual(['admin', 'admin', 'admin']);
  expect(rest.map(stateOn)).toEqual(rest.map(() => stateOn(founder)));
  const versions = new Set(statesSent(group).map(([, etat]) => etat.signature));
  expect(versions.size).toBeLessThanOrEqual(8);
});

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
  const permissions = { ...held.permissions, slowModeSeconds: _what === 'changes nothing' ? 0 : 9 };
  const next = { ...etatSuivant(held, { permissions }, { par: idOf(moderator) }), ...change(held, group) };
  const etat = await signerEtat(JSON.parse(JSON.stringify(next)), moderator.me!.identity.sign.private, idOf(moderator));
  await people[2]!._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(stateOn(people[2]!)).toEqual(held);
});

test('a member who passes on the founder’s version puts no long text into everybody’s record', async () => {
  const group = await signedGroup(4);
  const { people, village, groupId, stateOn } = group;
  const held = stateOn(people[3]!);
  const etat = { ...held, signature: held.signature + ' '.repeat(700_000) };
  for (const app of people) await app._receiveGroupSync(idOf(people[3]!), { kind: 'group-sync', action: 'state', groupId, etat });
  await village.quiet();
  expect(people.map(stateOn)).toEqual(people.map(() => held));
});

test('an admin who writes into his last version that he has been forgiven is gone all the same', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: 9000, lowered: { [idOf(rogue)]: 9000 }, name: 'Pris' });
  for (const app of people.slice(1)) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Classe', ids(rest)]));
});

test('an admin whom another one has removed throws nobody out afterwards through a third one, to whom alone he had shown a version', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , rogue, admin, misled, pupil] = people as [App, App, App, App, App, App];
  for (const one of [rogue, admin, misled]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  const shown = await forge(rogue, held, { reign: held.reign! + 5, name: 'Pris' });
  const next = { ...removing(idOf(pupil))(shown), reign: shown.reign! + 1, lowered: { [idOf(pupil)]: shown.reign! + 1 } };
  const later = await forge(rogue, shown, next);
  hideFrom(admin, misled);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  for (const etat of [shown, stateOn(admin), later]) {
    await misled._receiveGroupSync(etat.signer, { kind: 'group-sync', action: 'state', groupId, etat });
  }
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test('a removed admin who writes that he has been forgiven removes nobody through another one who has missed it', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , rogue, misled, pupil] = people as [App, App, App, App, App];
  for (const one of [rogue, misled]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  await missing(group, misled, () => founder.removeGroupMember(chatId, idOf(rogue)));
  const lowered = { [idOf(rogue)]: 8999, [idOf(pupil)]: 9000 };
  const etat = await forge(rogue, held, { ...removing(idOf(pupil))(held), reign: 9000, lowered }, 9000);
  await misled._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(Object.keys(misled.chats.get(chatId)!.amends?.lowered ?? {})).not.toContain(idOf(pupil));
});

test('an admin who writes that the founder has been removed keeps nobody who was away from him', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, absent] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  hideFrom(rogue, absent);
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 1, lowered: { [idOf(founder)]: 1 } });
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  await agreed(group, [founder, people[4]!, absent], ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

/** The fifth person is away for longer than the mailbox keeps anything while the fourth becomes an admin. */
async function promoteBehind({ people, village, chatId, founder }: Group, before?: () => Promise<unknown>): Promise<void> {
  const absent = people[4]!;
  const hear = absent._receiveGroupSync;
  absent._receiveGroupSync = async () => {};
  await before?.();
  await founder.setRole(chatId, idOf(people[3]!), 'admin');
  await village.quiet();
  absent._receiveGroupSync = hear;
}

/** An admin writes that another one was lowered, and one member does not hear of it. */
async function slander({ people, chatId, stateOn }: Group, rogue: App, honest: App, absent: App): Promise<void> {
  const held = stateOn(rogue);
  const reign = held.reign! + 1;
  const etat = await forge(rogue, held, { reign, lowered: { ...held.lowered, [idOf(honest)]: reign } });
  const others = people.filter(app => app !== rogue && app !== absent);
  for (const app of others) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
}

test.each<[string, (group: Group, rogue: App, honest: App, absent: App) => Promise<unknown>]>([
  ['another one has written that he was lowered', slander],
  [
    'another one has written so, and he has deleted the conversation since',
    async (group, rogue, honest, absent) => {
      await slander(group, rogue, honest, absent);
      await group.village.quiet();
      await honest._purgerConversation(group.chatId);
      honest._ensureGroupChat({ groupId: group.groupId });
    },
  ],
  [
    'he was no admin for a while',
    async group => {
      const demote = () => group.founder.setRole(group.chatId, idOf(group.people[3]!), 'member');
      await promoteBehind(group, demote);
    },
  ],
  [
    'he has become one meanwhile',
    async group => {
      await group.founder.setRole(group.chatId, idOf(group.people[3]!), 'member');
      await group.village.quiet();
      await promoteBehind(group);
    },
  ],
])('an admin’s removal reaches who was away while the founder is, though %s', async (_what, change) => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, membersOn } = group;
  const [, , rogue, honest, absent] = people as [App, App, App, App, App];
  for (const admin of [rogue, honest]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  await change(group, rogue, honest, absent);
  await village.quiet();
  village.leave(founder);
  await honest.removeGroupMember(chatId, idOf(rogue));
  await eventually(() => expect(membersOn(absent)).not.toContain(idOf(rogue)));
});

test('an admin who was none for a while is heard by who has missed it, though he answers nobody and the founder is away', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, membersOn } = group;
  const [, , removed, admin, absent] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await promoteBehind(group, () => founder.setRole(chatId, idOf(admin), 'member'));
  village.leave(founder);
  admin._receiveGroupSync = async () => {};
  await admin.removeGroupMember(chatId, idOf(removed));
  await eventually(() => expect(membersOn(absent)).not.toContain(idOf(removed)));
});

test.each([
  ['the founder', false],
  ['another admin', true],
])('who was away and has believed an admin removed meanwhile is put right when he asks %s', async (_whom, isAway) => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , admin, rogue, absent] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await promoteBehind(group);
  const old = stateOn(rogue);
  const hear = absent._receiveGroupSync;
  absent._receiveGroupSync = async () => {};
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  absent._receiveGroupSync = hear;
  if (isAway) village.leave(founder);
  const etat = await forge(rogue, old, { name: 'Pris', reign: old.reign! + 3000 }, old.version + 3000);
  await absent._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(stateOn(absent).name).toBe('Pris');
  hideFrom(rogue, ...people);
  await absent._catchUpGroups(8 * 86_400_000);
  await agreed(group, [admin, absent], ({ name, members }) => {
    expect([name, members]).toEqual(['Classe', expect.not.arrayContaining([idOf(rogue)])]);
  });
});

test.each([
  ['', false],
  [' with the former application', true],
])(
  'an admin who gave one member alone a version far ahead is gone for him too when a founder%s removes him',
  async (_, isFormer) => {
    const group = await signedGroup(20);
    const { people, village, chatId, founder, stateOn } = group;
    const [, , rogue, victim] = people as [App, App, App, App];
    await founder.setRole(chatId, idOf(rogue), 'admin');
    await village.quiet();
    const held = stateOn(rogue);
    const etat = await forge(rogue, held, { reign: held.reign! + 50 }, held.version + 50);
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
    await village.quiet();
    hideFrom(rogue, ...people);
    const hear = founder._receiveGroupSync.bind(founder);
    if (isFormer) founder._receiveGroupSync = (from, body) => hear(from, { ...body, isLater: undefined });
    await founder.removeGroupMember(chatId, idOf(rogue));
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
  },
);

test('an admin who gave one member alone a version far ahead is gone for him too when another one removes him', async () => {
  const group = await signedGroup(20);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  for (const app of [founder, admin]) village.leave(app);
  const held = stateOn(rogue);
  await admin.removeGroupMember(chatId, idOf(rogue));
  const others = held.members.filter(id => id !== idOf(rogue) && id !== idOf(admin));
  const victim = people.slice(4).find(app => !isTeller(others, stateOn(admin).signature!, idOf(app)))!;
  const etat = await forge(rogue, held, { reign: held.reign! + 50 }, held.version + 50);
  await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
  await village.quiet();
  hideFrom(rogue, ...people);
  await village.comeBack(admin);
  const rest = people.filter(app => app !== rogue && app !== founder);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

test.each<[string, { ahead?: number; changes?: number; isKeyless?: true; isListed?: true; demotes?: 'founder' | 'admin' }]>([
  ['removed by an admin who is not in it', {}],
  ['removed by one who has changed the group since, and of whom it has no trace', { changes: 2, isKeyless: true }],
  ['removed by one who leads nobody in it', { isListed: true }],
  ['removed by an admin in the same moment', { ahead: 1 }],
  ['demoted by the founder', { demotes: 'founder' }],
  ['demoted by an admin who has changed the group since', { changes: 2, demotes: 'admin' }],
])(
  'an admin who has shown another one alone a smaller group has no more say in any when he is %s',
  async (_by, { ahead = 5, changes = 0, isKeyless, isListed, demotes }) => {
    const group = await signedGroup(6);
    const { people, village, chatId, founder, stateOn } = group;
    const [, , rogue, admin, victim] = people as [App, App, App, App, App];
    for (const one of [rogue, admin, victim]) await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
    const held = stateOn(rogue);
    const reign = held.reign! + 1;
    const leading = [founder, rogue, victim].map(idOf);
    const members = isListed ? held.members : leading;
    const lowered = Object.fromEntries(held.members.filter(id => !leading.includes(id)).map(id => [id, reign]));
    const roles = Object.fromEntries(leading.map(id => [id, 'admin' as const]));
    const keys = isKeyless ? Object.fromEntries(leading.map(id => [id, held.keys[id]!])) : held.keys;
    const etat = await forge(rogue, { ...held, keys }, { members, roles, reign, lowered }, held.version + ahead);
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
    await village.quiet();
    expect(stateOn(victim).signature).toBe(etat.signature);
    hideFrom(rogue, ...people);
    for (let n = 0; n < changes; n++) await admin.renameGroup(chatId, `Classe ${n}`);
    if (demotes) await { founder, admin }[demotes].setRole(chatId, idOf(rogue), 'member');
    else await admin.removeGroupMember(chatId, idOf(rogue));
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, state => {
      expect(state.members.toSorted()).toEqual(ids(demotes ? people : rest));
      expect(isAdmin(state, idOf(rogue))).toBe(false);
      expect(isAdmin(state, idOf(admin))).toBe(true);
      expect(rest.some(app => app._groups.amending.size || app.chats.get(chatId)!.amends)).toBe(false);
    });
  },
);

test('whom an admin has removed stays out though the founder, who was offline, demotes that admin', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const [, , admin, other, pupil] = people as [App, App, App, App, App];
  for (const one of [admin, other]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  village.leave(founder);
  await admin.removeGroupMember(chatId, idOf(pupil));
  for (const name of ['3e B', '3e C']) await admin.renameGroup(chatId, name);
  await founder.setRole(chatId, idOf(admin), 'member');
  await village.comeBack(founder);
  const rest = people.filter(app => app !== pupil);
  await agreed(group, rest, state => {
    expect(state.members.toSorted()).toEqual(ids(rest));
    expect(isAdmin(state, idOf(admin))).toBe(false);
  });
});

test('an admin who goes on counting ahead for one member alone while he is removed is gone for him too', async () => {
  const group = await signedGroup(12);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, victim] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  const ahead = (steps: number) => forge(rogue, held, { reign: held.reign! + steps }, held.version + steps);
  const give = async (etat: GroupState) => {
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
    await village.quiet();
  };
  await give(await ahead(50));
  const { _emit: emit } = rogue;
  hideFrom(rogue, ...people);
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  rogue._emit = emit;
  await give(await ahead(90));
  hideFrom(rogue, ...people);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

test('a removed admin who makes one member alone believe that he has only lost his role is gone for him too', async () => {
  const group = await signedGroup(8);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , rogue, victim] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  await missing(group, victim, () => founder.removeGroupMember(chatId, idOf(rogue)));
  const held = stateOn(founder);
  const others = held.members.filter(id => id !== idOf(founder));
  const orders = others.map((_, n) => [...others.slice(n), ...others.slice(0, n)]);
  // Others than this member would tell the founder at once
  const order = orders.find(ids => !isTeller(ids, held.signature!, idOf(victim)))!;
  const changes = { members: [idOf(founder), idOf(rogue), ...order], reign: held.reign! + 500 };
  const etat = await forge(rogue, held, changes, held.version + 500);
  await victim._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(stateOn(victim).signature).toBe(etat.signature);
  hideFrom(rogue, ...people);
  await founder._envoyerEtat(founder.chats.get(chatId)!, idOf(victim), held);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

test.each([
  ['', false],
  [' after a restart', true],
])('a removed admin does not stay with a moderator who has changed%s what he had shown him alone', async (_, isRestarted) => {
  const group = await signedGroup(7);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  await founder._publierEtat(founder.chats.get(chatId)!, { avatar: `data:image/png;base64,${'A'.repeat(50_000)}` });
  await village.quiet();
  const held = stateOn(rogue);
  const { [idOf(rogue)]: former, ...roles } = held.roles;
  const reign = held.reign! + 500;
  const etat = await forge(rogue, held, { avatar: null, roles, reign, lowered: { [idOf(rogue)]: reign } }, held.version + 500);
  await moderator._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  hideFrom(rogue, ...people);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  expect(stateOn(moderator).signature).toBe(etat.signature);
  if (isRestarted) for (const known of ['predecessors', 'recent'] as const) moderator._groups[known].clear();
  await moderator.setSlowMode(chatId, 30);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

test.each<[string, GroupRole, boolean, boolean?]>([
  ['an admin who is no member any more', 'member', false],
  ['an admin who is no member any more, though the founder has renamed the group meanwhile,', 'member', false, true],
  ['an admin who is no member any more, but for somebody who helps him,', 'member', true],
  ['a moderator let in again', 'moderator', false],
  ['a moderator let in again by who was no admin by then', 'moderator', true],
])('%s is what the others have made him, whatever he shows the founder alone', async (_, role, byOther, isBuiltOn) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , former, admin, other] = people as [App, App, App, App, App];
  const isBack = role === 'moderator';
  for (const one of [former, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  if (!isBack) village.leave(founder);
  await admin.removeGroupMember(chatId, idOf(former));
  await village.quiet();
  const removal = stateOn(admin);
  if (isBack) {
    if (byOther) await founder.setRole(chatId, idOf(other), 'admin');
    await village.quiet();
    const by = byOther ? other : founder;
    await by.addGroupMembers(chatId, [idOf(former)]);
    await by.setRole(chatId, idOf(former), role);
    await village.quiet();
    await former.setSlowMode(chatId, 10);
    await village.quiet();
    await founder._receiveGroupSync(idOf(former), { kind: 'group-sync', action: 'state', groupId, etat: removal });
    expect(founder.chats.get(chatId)!.amends).toBeUndefined();
  } else {
    const reign = removal.reign! + 500;
    const members = [...removal.members, idOf(former)];
    const changes = { members, reign, lowered: { [idOf(former)]: reign } };
    const { private: key } = other.me!.identity.sign;
    const charters = byOther && (await chartersWith({ ...removal, ...changes }, idOf(other), key, () => undefined));
    const etat = await forge(former, removal, { ...changes, ...(charters && { charters }) }, removal.version + 500);
    await founder._receiveGroupSync(idOf(former), { kind: 'group-sync', action: 'state', groupId, etat });
    expect(stateOn(founder).signature).toBe(etat.signature);
    hideFrom(former, ...people);
    if (isBuiltOn) await founder.renameGroup(chatId, 'Examens');
    await village.comeBack(founder);
  }
  const rest = people.filter(app => isBack || app !== former);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test.each([
  ['a moderator', false],
  ['an admin with a former application', true],
])('whom %s has let in again stays though he has pinned something and his old removal comes again', async (_, isFormer) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const [, , admin, former, other] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  const permissions = { ...stateOn(founder).permissions, pinRoles: [...ROLES] };
  await founder._publierEtat(founder.chats.get(chatId)!, { permissions });
  await village.quiet();
  await admin.removeGroupMember(chatId, idOf(former));
  await village.quiet();
  const removal = stateOn(other);
  if (isFormer) {
    const { members, roles } = removal;
    const changes = { members: [...members, idOf(former)], roles: { ...roles, [idOf(former)]: 'moderator' as const } };
    const etat = await forge(admin, removal, changes);
    for (const one of people) await one._receiveGroupSync(idOf(admin), { kind: 'group-sync', action: 'state', groupId, etat });
  } else await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(former)], { capacite: 'approve' });
  await agreed(group, people, ({ members }) => expect(members).toContain(idOf(former)));
  await former._publierEtat(former.chats.get(chatId)!, { pins: [{ msgId: 'm', by: idOf(former), ts: 1 }] });
  await village.quiet();
  expect(stateOn(founder).signer).toBe(idOf(former));
  await founder._receiveGroupSync(idOf(other), { kind: 'group-sync', action: 'state', groupId, etat: removal });
  expect(founder.chats.get(chatId)!.amends).toBeUndefined();
});

test('a founder hears an admin who has removed another one, though that one had taken him far ahead in steps', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  for (const steps of [9000, 18_000]) {
    const etat = await forge(rogue, held, { reign: held.reign! + steps }, held.version + steps / 9000);
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(admin), etat);
    await village.quiet();
  }
  hideFrom(rogue, ...people);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await eventually(() => expect(stateOn(founder).members).not.toContain(idOf(rogue)));
  await founder.renameGroup(chatId, 'Examens');
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ name, members }) => expect([name, members.includes(idOf(rogue))]).toEqual(['Examens', false]));
});

test('a founder who is away is sent the version that stands above his removal by a few, not by every member', async () => {
  const group = await signedGroup(12);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, removed] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const rest = people.filter(app => app !== removed);
  const waiting: Parameters<App['_receiveGroupSync']>[] = [];
  const hear = founder._receiveGroupSync;
  founder._receiveGroupSync = async (...sent) => void waiting.push(sent);
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 50 }, held.version + 50);
  for (const app of rest) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  waiting.length = 0;
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await eventually(() => {
    expect(rest.some(({ _groups }) => _groups.told.has(chatId))).toBe(true);
    expect(rest.some(({ _groups }) => _groups.telling.size)).toBe(false);
  });
  founder._receiveGroupSync = hear;
  for (const sent of waiting) await founder._receiveGroupSync(...sent);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(removed)));
  expect(
    village.sent.filter(({ to, body }) => to === idOf(founder) && body.etat?.signature === etat.signature).length,
  ).toBeLessThan(8);
});

test.each<[string, (size: number, state: GroupState) => object]>([
  ['a text', size => ({ more: 'x'.repeat(size) })],
  [
    'people who never were members',
    (size, { keys }) => {
      const invented = Array.from({ length: size / 90 }, (_, n) => [`kl-ZZZZ-${1000 + n}`, 'a'.repeat(64)]);
      return { keys: { ...keys, ...Object.fromEntries(invented) } };
    },
  ],
])('an admin who fills the state with %s can still be removed', async (_what, filling) => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, stateOn } = group;
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const { charters: _, ...held } = stateOn(rogue);
  const sizeOf = (state: GroupState) => JSON.stringify(state).length;
  for (const [n, size] of [600_000, 785_900].entries()) {
    const changes = { reign: held.reign! + 1 + n, ...filling(size - sizeOf(held) - 300, held) };
    const fill = (rest: string) => forge(rogue, held, { ...changes, rest } as object, held.version + 1 + n);
    const etat = await fill('x'.repeat(size - sizeOf(await fill(''))));
    for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  }
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  const state = await agreed(group, rest, ({ members }) => expect(members).toEqual(rest.map(idOf)));
  expect(sizeOf(state)).toBeLessThan(10_000);
  expect(state.keys).toHaveProperty(idOf(rogue));
});

test('the library, the pins and the links that an admin took from everybody are back once he is removed', async () => {
  const { people, village, chatId, founder, stateOn } = await signedGroup(4);
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  const permissions = { ...held.permissions, slowModeSeconds: 9, libraryRoles: [], pinRoles: [], inviteRoles: [] };
  await rogue._envoyerEtat(
    rogue.chats.get(chatId)!,
    idOf(founder),
    await forge(rogue, held, { permissions, reign: held.reign! + 1 }),
  );
  await village.quiet();
  expect(founder.peutGerer(chatId, 'library')).toBe(false);
  await founder.removeGroupMember(chatId, idOf(rogue));
  expect(stateOn(founder).permissions).toEqual({ ...held.permissions, slowModeSeconds: 9 });
});

test('links are taken back for everybody, and stay so, after an admin has used up the numbers for it', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, other] = people as [App, App, App, App];
  for (const admin of [rogue, other]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 1, inviteEpoch: Number.MAX_SAFE_INTEGER });
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  const epochs = new Set([stateOn(founder).inviteEpoch]);
  for (const admin of [founder, other]) {
    const { inviteEpoch } = await admin.revoquerInvitations(chatId);
    await village.quiet();
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, state => expect(state.inviteEpoch).toBe(inviteEpoch));
    expect(rest.map(app => app.chats.get(chatId)!.amends)).toEqual(rest.map(() => undefined)); // nobody is about to undo it
    epochs.add(inviteEpoch);
  }
  expect(epochs.size).toBe(3);
});

test('a plain member who lists the same people in another order takes nothing back', async () => {
  const { people, village, chatId, moderator, stateOn } = await signedGroup(4);
  const member = people[3]!;
  const former = stateOn(member);
  await moderator.setSlowMode(chatId, 30);
  await village.quiet();
  let etat: GroupState;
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
  expect([founder, ...pupils].map(app => stateOn(app).signer)).toEqual([ben, cleo, cleo].map(idOf));
  const body = { kind: 'group-sync', action: 'state', groupId, etat: stateOn(cleo) } as const;
  await founder._receiveGroupSync(idOf(cleo), body);
  await agreed(group, [founder, ...pupils], ({ signer }) => expect(signer).toBe(idOf(founder)));
});

test('an admin who steps back in the moment in which the founder demotes him leaves everybody with one state', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder } = group;
  const admin = people[2]!;
  village.delay = 40;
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
  for (const one of [moderator, ...others]) {
    await Promise.all([founder.removeGroupMember(chatId, idOf(one)), admin.setRole(chatId, idOf(one), 'member')]);
    await village.quiet();
    await agreed(group, [founder, admin], ({ members }) => expect(members).not.toContain(idOf(one)));
  }
  // His version comes once more, from somebody who was away
  for (const { from, to, body } of [...village.sent]) {
    if (from === idOf(admin) && to === idOf(founder) && body.etat) await founder._receiveGroupSync(from, body);
  }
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
  for (const changes of [{ name: 'Pris' }, { roles }, { members, roles }]) {
    const etat = await forge(moderator, held, changes, held.version + 5);
    await founder._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
    await village.quiet();
  }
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
    const etat = await forge(demoted, { ...old, reign: reign + 9999 }, { name: 'Pris' }, version + 9999);
    await founder._receiveGroupSync(idOf(demoted), { kind: 'group-sync', action: 'state', groupId, etat });
    await eventually(() => expect(stateOn(founder).reign).toBeGreaterThan(etat.reign!));
  }
  await village.quiet();
  absent._receiveGroupSync = hear;
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, people, ({ name }) => expect(name).toBe('Examens'));
});

/** Reads an empty mailbox for the first time in eight days. */
async function readAfterHolidays(app: App): Promise<void> {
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
  for (const app of [founder, other]) village.leave(app);
  const hear = away._receiveGroupSync;
  away._receiveGroupSync = async () => {}; // longer than the mailbox keeps anything
  await village.comeBack(away);
  away._receiveGroupSync = hear;
  for (const app of people) app._groups.answers.clear();
  await readAfterHolidays(away);
  await new Promise(resolve => setTimeout(resolve, 10_000));
  expect(membersOn(moderator)).not.toContain(idOf(removed));
  await village.comeBack(founder);
  const rest = [founder, moderator, away];
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('after a long absence the founder is asked, whoever else says that nothing has changed', async () => {
  const { people, village, chatId, founder, membersOn } = await signedGroup(5);
  const [, , removed, friend, member] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(removed), 'admin');
  await village.quiet();
  const hearing = [friend, member].map(app => app._receiveGroupSync);
  for (const app of [friend, member]) app._receiveGroupSync = async () => {};
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  for (const [at, app] of [friend, member].entries()) app._receiveGroupSync = hearing[at]!;
  village.leave(founder);
  member.isOnline = id => [removed, friend].map(idOf).includes(id);
  await readAfterHolidays(member);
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
  const both = [await slow(moderator, 5), await slow(other, 9)].toSorted((a, b) => (a.signature! < b.signature! ? -1 : 1));
  for (const etat of both) {
    await member._receiveGroupSync(etat.signer, { kind: 'group-sync', action: 'state', groupId, etat });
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
  await missing(group, founder, async () => {
    await village.comeBack(admin);
    await new Promise(resolve => setTimeout(resolve, 8000));
  });
  await admin._envoyerEtat(admin.chats.get(chatId)!, idOf(founder), stateOn(admin));
  await agreed(group, people, ({ roles }) => expect(roles[idOf(admin)]).toBe('member'));
}, 30_000);

test('an admin who fills the group’s records with invented people can be removed by another one, and the group goes on', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , rogue, admin, former, , newcomer] = people as [App, App, App, App, App, App, App];
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  for (const one of [newcomer, former]) await founder.removeGroupMember(chatId, idOf(one));
  await village.quiet();
  const held = stateOn(rogue);
  const reign = held.reign! + 1;
  const crowd = Array.from({ length: 6532 }, (_, n) => `kl-ZZZZ-${1000 + n}`);
  const keys = Object.fromEntries(crowd.map(id => [id, 'ab'.repeat(32)]));
  const lowered = { ...held.lowered, ...Object.fromEntries(crowd.map(id => [id, reign])) };
  const etat = await forge(rogue, held, { reign, keys, lowered, charters: {} }); // nor does he pass on what the founder has said
  expect(JSON.stringify(etat).length).toBeGreaterThan(649_000);
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  expect(stateOn(moderator).signature).toBe(etat.signature);
  village.leave(founder);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  await moderator.setSlowMode(chatId, 5);
  await village.comeBack(founder);
  const rest = people.slice(0, 6).filter(app => ![rogue, former].includes(app));
  const state = await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  expect(JSON.stringify(state).length).toBeLessThan(20_000);
  for (const one of [newcomer, former]) expect(state.lowered![idOf(one)]).toBe(held.lowered![idOf(one)]);
});

test.each([
  ['before he is removed', false, false, 40],
  ['before he is removed, and writes that he has been forgiven', false, true, 40],
  ['before he is removed by a version that stands above his', false, false, 1],
  ['once he is, and that one has not heard of it yet', true, false, 40],
])(
  'an admin who shows another one alone, %s, a group without most of its members throws nobody out',
  async (_when, isAway, isForgiven, ahead) => {
    const group = await signedGroup(6);
    const { people, village, chatId, groupId, founder, stateOn } = group;
    const [, , rogue, admin] = people as [App, App, App, App];
    for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
    const held = stateOn(rogue);
    const reign = held.reign! + ahead;
    const members = [founder, rogue, admin].map(idOf);
    const lower = held.members.filter(id => !members.includes(id) || (isForgiven && id === idOf(rogue)));
    const roles = Object.fromEntries(members.map(id => [id, 'admin' as const]));
    const said = { ...held, members, roles, lowered: Object.fromEntries(lower.map(id => [id, reign])), reign };
    const charters = await chartersWith(said, idOf(rogue), rogue.me!.identity.sign.private, () => undefined);
    const etat = await forge(rogue, held, { ...said, charters }, held.version + 40);
    if (isAway) {
      village.leave(admin);
      await founder.removeGroupMember(chatId, idOf(rogue));
    }
    await admin._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
    if (isAway) await village.comeBack(admin);
    else {
      await founder.renameGroup(chatId, 'Examens');
      await founder.removeGroupMember(chatId, idOf(rogue));
    }
    await new Promise(resolve => setTimeout(resolve, 13_000)); // by then he would have put it right
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, state => expect(state.members.toSorted()).toEqual(ids(rest)));
  },
  40_000,
);

test('an old removal by the founder, sent once more, sets no device back when its author is in again, whatever is left out since', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , back, admin, rogue, removed] = people as [App, App, App, App, App, App];
  for (const one of [admin, rogue]) await founder.setRole(chatId, idOf(one), 'admin');
  const { charters } = stateOn(founder);
  await founder.removeGroupMember(chatId, idOf(back));
  await village.quiet();
  const old = stateOn(founder);
  await founder.addGroupMembers(chatId, [idOf(back)]);
  await founder.setRole(chatId, idOf(back), 'admin');
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 1, lowered: {}, charters });
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await back.renameGroup(chatId, 'Examens');
  await village.quiet();
  for (const app of [admin, people[1]!]) {
    await app._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat: old });
    expect(stateOn(app)).toMatchObject({ name: 'Examens', signer: idOf(back) });
  }
});

test('a former moderator undoes no promotion by writing that the admin who made it had been put lower', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator: former, stateOn } = group;
  const [, , admin, pupil] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await founder.setRole(chatId, idOf(former), 'member');
  await village.quiet();
  const held = stateOn(former);
  village.leave(admin);
  await admin.setRole(chatId, idOf(pupil), 'moderator');
  const etat = await forge(former, held, { lowered: { ...held.lowered, [idOf(admin)]: held.reign! } }, held.version + 5);
  await founder._receiveGroupSync(idOf(former), { kind: 'group-sync', action: 'state', groupId, etat });
  await eventually(() => expect(stateOn(founder).version).toBeGreaterThan(etat.version));
  await village.comeBack(admin);
  await agreed(group, people, ({ roles }) => expect(roles[idOf(pupil)]).toBe('moderator'));
});

test('a moderator who has put himself behind all others is gone when one admin removes him as another one demotes him', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const admin = people[2]!;
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const held = stateOn(moderator);
  const members = [...held.members.filter(id => id !== idOf(moderator)), idOf(moderator)];
  const etat = await forge(moderator, held, { members, permissions: { ...held.permissions, slowModeSeconds: 3 } });
  const rest = people.filter(app => app !== moderator);
  for (const one of rest) await one._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
  village.leave(admin);
  await admin.removeGroupMember(chatId, idOf(moderator));
  await founder.setRole(chatId, idOf(moderator), 'member');
  await village.comeBack(admin);
  await agreed(group, rest, state => expect(state.members.toSorted()).toEqual(ids(rest)));
});
