/*
 * Plays out what the founder, mostly the only admin of a signed group, ends up with when versions
 * reach him late, by way of others or with numbers far ahead. The tests change the group through
 * the app's own methods or forge a signed state, and hand it over by _receiveGroupSync or
 * _envoyerEtat. Afterwards they read the name, roles, members or departures that the devices hold.
 * Delivery is asynchronous, so village.quiet() separates steps that build on each other; where it
 * is left out, two things are meant to overlap.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import { departureOf, openDepartures } from '../../groups/departure.ts';
import type { GroupState } from '../../groups/types.ts';
import { keyThumbprint } from '../../transport/crypto.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { adding, removing } from './publishing.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

test('a moderator and a member who passes on his version rename nothing and demote nobody for the only admin', async () => {
  const { people, village, chatId, groupId, founder, moderator, stateOn } = await signedGroup(5);
  const other = idOf(people[2]!);
  await founder.setRole(chatId, other, 'moderator');
  await village.quiet();
  // Read once the role has been given, so what the forged state takes back is exactly this role
  // and the name.
  const held = stateOn(founder);
  const changes = { name: 'Pris', roles: { ...held.roles, [other]: 'member' as const } };
  // Five numbers ahead of what the founder holds, so a comparison by number alone would favour it.
  const etat = await forge(moderator, held, changes, held.version + 5);
  // Handed over in the name of a third member while the signature is the moderator's: who passes a
  // state on and who signed it are two different people here.
  await founder._receiveGroupSync(idOf(people[3]!), { kind: 'group-sync', action: 'state', groupId, etat });
  await village.quiet();
  expect([stateOn(founder).name, stateOn(founder).roles[other]]).toEqual(['Classe', 'moderator']);
});

test('a device of the only admin that missed what he changed on another one hears of it from two others', async () => {
  const { people, village, chatId, groupId, founder, moderator, stateOn } = await signedGroup(4);
  const laptop = village.otherDevice(founder);
  // At first the laptop knows the id, name and members and no signed state. It gets that by the
  // founder's sending to his own id, which his other device answers to as well.
  laptop._ensureGroupChat({ groupId, name: 'Classe', members: ids(people) });
  await founder._envoyerEtat(founder.chats.get(chatId)!, idOf(founder), stateOn(founder));
  await village.quiet();
  expect(stateOn(laptop)).toEqual(stateOn(founder));
  const hear = laptop._receiveGroupSync;
  // While this stub stands the laptop takes in no group sync, so the rename passes it by. The real
  // handler has to be back before the delivery that the test is about.
  laptop._receiveGroupSync = async () => {};
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  // The moderator changes the group on top of the rename, so the version passed on later carries
  // 'Examens' but was made by him and not by the only admin.
  await moderator.setSlowMode(chatId, 30);
  await village.quiet();
  laptop._receiveGroupSync = hear;
  village.leave(founder);
  // The founder's first device has left by now, so nothing can come from it: one person made this
  // version and another one hands it over.
  await people[2]!._envoyerEtat(people[2]!.chats.get(chatId)!, idOf(founder), stateOn(moderator));
  await village.quiet();
  expect(stateOn(laptop).name).toBe('Examens');
});

type Departures = NonNullable<Chat['departures']>;
type Group = Awaited<ReturnType<typeof signedGroup>>;

// The two cases differ in the departure that goes along with the removal: a true one, taken from
// the last message that carried any, or one that the moderator signs with his own key in the
// member's name.
test.each<[string, (group: Group, victim: string) => Promise<Departures>]>([
  ['he had left once before', async ({ village }) => village.sent.findLast(({ body }) => body.departures)!.body.departures],
  [
    'his departure has been forged',
    async ({ moderator, stateOn }, victim) => {
      // Names the victim as signer, though the key used below is the moderator's. Version 50 lies
      // well beyond the few changes made here, so the word does not fail for being old.
      const state = { ...stateOn(moderator), signer: victim, version: 50, updatedAt: Date.now() };
      return { [victim]: await departureOf(state, moderator.me!.identity.sign) };
    },
  ],
])('whom a moderator throws out by a version far ahead is in again, though %s', async (_what, departuresOf) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = group;
  const victim = people[4]!;
  // Leaving and being added again leaves a true departure behind, which the first case uses once
  // more. The check that all five are members again ensures that a later absence could come from
  // the removal alone.
  await victim.leaveGroup(chatId);
  await village.quiet();
  await founder.addGroupMembers(chatId, [idOf(victim)]);
  await village.quiet();
  expect(membersOn(founder)).toEqual(ids(people));
  const held = stateOn(moderator);
  // removing() returns a function from a state to its change, applied here by hand. If the
  // moderator held version 7, the forged state would say 9 and lack the victim.
  const etat = await forge(moderator, held, removing(idOf(victim))(held)!, held.version + 2);
  const departures = await departuresOf(group, idOf(victim));
  await founder._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat, departures });
  await village.quiet();
  expect(membersOn(founder)).toEqual(ids(people));
});

test.each([
  ['an admin who has told another one that he left, with an invented number, and was removed', 'admin', true],
  ['an admin who has told another one that he left, before others changed the group, and was removed', 'admin', false],
  ['who has left with an invented number', 'member', true],
] as const)('%s does not return by an old version', async (_who, role, isInvented) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const [, , admin, , former] = people as [App, App, App, App, App];
  for (const [one, given] of [
    [admin, 'admin'],
    [former, role],
  ] as const) {
    await founder.setRole(chatId, idOf(one), given);
    await village.quiet();
  }
  const held = stateOn(former);
  // Number(true) is 1, so for a former admin a held reign of 3 becomes 4, while for a plain member
  // it stays 3.
  const reign = held.reign! + Number(role === 'admin');
  const etat = await forge(former, held, { ...removing(idOf(former))(held), reign });
  // The departure is signed over this copy and not over the state itself. In the invented cases it
  // says version 1 while the state keeps its own number, so the two contradict each other; in the
  // remaining case they agree.
  const word = { ...etat, version: isInvented ? 1 : etat.version };
  const departures = { [idOf(former)]: await departureOf(word, former.me!.identity.sign) };
  const body = { kind: 'group-sync', action: 'state', groupId, etat, departures } as const;
  // The former admin tells one other admin alone, so the rest hear nothing from him directly; a
  // plain member tells all four who stay.
  const told = role === 'admin' ? [admin] : people.slice(0, 4);
  for (const one of told) await one._receiveGroupSync(idOf(former), body);
  // The other admin must really have taken the state over, or the replay further down would prove
  // nothing.
  expect(stateOn(admin)).toEqual(etat);
  // Comes before the village is quiet, so the moderator builds on what he holds at this moment and
  // not on what the other admin has just been told.
  if (!isInvented) await moderator.setSlowMode(chatId, 10);
  await village.quiet();
  // The version to be replayed. It has to be picked before the founder's removal, which would
  // otherwise be contained in it.
  const old = isInvented ? held : stateOn(moderator);
  if (role === 'admin') await founder.removeGroupMember(chatId, idOf(former));
  await village.quiet();
  await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  await admin._receiveGroupSync(idOf(former), { kind: 'group-sync', action: 'state', groupId, etat: old });
  await village.quiet();
  const rest = people.slice(0, 4);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('whom a moderator has let in with a false key does not leave by what that one signs for him', async () => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, groupId, founder, moderator, stateOn, membersOn } = group;
  const victim = idOf(people[4]!);
  const { sign } = moderator.me!.identity;
  const tell = async (etat: GroupState, departures?: Departures) => {
    await founder._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat, departures });
    await village.quiet();
  };
  const held = stateOn(moderator);
  // The stranger is let in under the thumbprint of the moderator's own key, so whatever the
  // moderator signs in his name fits the key that the group has on record for him.
  await tell(await forge(moderator, held, adding({ [victim]: await keyThumbprint(sign.public) })(held)!));
  const joined = stateOn(founder);
  expect(joined.members).toContain(victim);
  const etat = await forge(moderator, joined, removing(victim)(joined)!, joined.version + 2);
  // The departure takes the number between the two states: with the joined state at version 4 it
  // says 5, and the removal that brings it along says 6.
  const said = { ...joined, signer: victim, version: joined.version + 1, updatedAt: Date.now() };
  await tell(etat, { [victim]: await departureOf(said, sign) });
  expect(membersOn(founder)).toEqual(ids(people));
});

test('who has left is not added again by an admin who learns it while the directory does not tell his key', async () => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, membersOn } = group;
  const leaver = people[4]!;
  const rest = people.slice(0, 4);
  // addGroupMembers passes no options and would thus ask for the right 'addMembers'; going through
  // _ajouterMembres lets the moderator act on 'approve'.
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
  await village.quiet();
  // Contact and profiles are dropped and the lookup is made to fail, so the founder cannot take
  // the leaver's key from any of these three when he hears of the leaving.
  founder.contacts.delete(idOf(leaver));
  founder._groups.profiles.clear();
  const { lookup } = founder;
  founder.lookup = () => Promise.reject(new Error('offline'));
  await missing(group, founder, () => leaver.leaveGroup(chatId));
  for (const seconds of [10, 20]) await moderator.setSlowMode(chatId, seconds);
  await village.quiet();
  // The founder is left out of this check, as he is still without the directory.
  expect(rest.slice(1).map(membersOn)).toEqual(rest.slice(1).map(() => ids(rest)));
  // Nobody changes the group from here on: the founder has to arrive at the shorter list by
  // himself once the lookup works, hence a repeated check instead of a single one.
  founder.lookup = lookup;
  await eventually(() => expect(rest.map(membersOn)).toEqual(rest.map(() => ids(rest))));
});

test('who has just left is not added again by a moderator’s version that the only admin hears of in the same moment', async () => {
  const { people, village, chatId, founder, moderator, stateOn, membersOn } = await signedGroup(5);
  const leaver = people[4]!;
  village.leave(leaver);
  // He is away from the village while he leaves, so the others do not hear of it until he comes
  // back, and the founder goes on changing a group that still contains him.
  await leaver.leaveGroup(chatId);
  for (const seconds of [10, 20]) await founder.setSlowMode(chatId, seconds);
  await village.quiet();
  const held = stateOn(moderator);
  const etat = await forge(moderator, held, removing(idOf(leaver))(held)!, held.version + 2);
  await village.comeBack(leaver);
  // Either sign shows that the founder has learnt of the leaving: the member is off his list, or
  // his id stands among the lowered ones. The moderator's version is sent right then, without
  // waiting for quiet.
  const isHeard = () =>
    !membersOn(founder).includes(idOf(leaver)) || idOf(leaver) in (founder.chats.get(chatId)!.amends?.lowered ?? {});
  await eventually(() => expect(isHeard()).toBe(true));
  await moderator._envoyerEtat(moderator.chats.get(chatId)!, idOf(founder), etat);
  await village.quiet();
  expect(membersOn(founder)).toEqual(ids(people.slice(0, 4)));
});

test.each([
  ['', false],
  [', nor by a later version of a moderator', true],
])('who left while the only admin was away is not added again by his return%s', async (_what, isLater) => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const hear = founder._receiveGroupSync;
  founder._receiveGroupSync = async () => {}; // longer than the mailbox keeps anything
  await moderator.setSlowMode(chatId, 30);
  await village.quiet();
  await people[4]!.leaveGroup(chatId);
  await village.quiet();
  // Without this change the moderator still holds the version that the leaving brought about; with
  // it, the founder is given a later one that the moderator made himself.
  if (isLater) await moderator.setSlowMode(chatId, 40);
  await village.quiet();
  founder._receiveGroupSync = hear;
  await moderator._envoyerEtat(moderator.chats.get(chatId)!, idOf(founder), stateOn(moderator));
  await village.quiet();
  // Makes the founder publish a version of his own. If he still had the leaver on his list, this
  // would bring him back for everybody.
  await founder.renameGroup(chatId, 'Examens');
  const rest = people.slice(0, 4);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
  const passedOn = rest.map(app => openDepartures(group.stateOn(app), app.chats.get(chatId)!.departures));
  expect(passedOn).toEqual(rest.map(() => undefined)); // he has noted it
});

test('whom a moderator throws out is in though he fills the group behind it, and long texts of his stand in no record', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const held = stateOn(moderator);
  const out = removing(idOf(people[4]!))(held)!;
  // 496 invented ids and the four members who remain make 500; with the one thrown out it would be
  // 501.
  const crowd = Array.from({ length: 496 }, (_, n) => `kl-ZZZZ-${1000 + n}`);
  const keys = Object.fromEntries(crowd.map(id => [id, 'ab'.repeat(32)]));
  const first = await forge(moderator, held, out, held.version + 2);
  // Built on the forged removal and not on the held state, so the crowd comes in one step after
  // the victim has gone.
  const full = await forge(moderator, first, { members: [...out.members!, ...crowd], keys });
  // One text of 300,000 characters as the name of a key, one as the id of a pinned message. The
  // limit of 100,000 at the end can be kept only if the founder's state contains neither.
  const long = [{ keys: { ['x'.repeat(300_000)]: 'x' } }, { pins: [{ msgId: 'x'.repeat(300_000), by: idOf(moderator), ts: 1 }] }];
  const heavy = await Promise.all(long.map(changes => forge(moderator, held, changes, held.version + 2)));
  const tell = (etat: object) =>
    founder._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
  await Promise.all([...heavy, first, full].map(tell));
  await village.quiet();
  await founder.setSlowMode(chatId, 9);
  await agreed(group, people, state => expect(state.members).toEqual(expect.arrayContaining(ids(people))));
  expect(JSON.stringify(stateOn(founder)).length).toBeLessThan(100_000);
});

test.each([
  ['comes for the first time', false],
  ['had left', true],
])(
  'who %s and is accepted by a moderator is in, though another one has told the only admin something else before',
  async (_who, isBack) => {
    const group = await signedGroup(5, { outsiders: 1 });
    const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
    const other = people[2]!;
    // people[5] is the outsider, placed behind the five members; people[3] is a member who leaves
    // first.
    const newcomer = people[isBack ? 3 : 5]!;
    await founder.setRole(chatId, idOf(other), 'moderator');
    await village.quiet();
    if (isBack) await newcomer.leaveGroup(chatId);
    await village.quiet();
    const held = stateOn(founder);
    const slow = { permissions: { ...held.permissions, slowModeSeconds: 5 } };
    // Says nothing of the newcomer's membership. For somebody new it does record a made-up key,
    // which must not stand in the way when the other moderator accepts him.
    const etat = await forge(
      moderator,
      held,
      isBack ? slow : { ...slow, keys: { [idOf(newcomer)]: 'ab'.repeat(32) } },
      held.version + 5,
    );
    await founder._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
    await other._ajouterMembres(other.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
    await village.quiet();
    await founder.renameGroup(chatId, 'Examens');
    await agreed(group, [founder, other, people[4]!, newcomer], ({ members }) => expect(members).toContain(idOf(newcomer)));
  },
);

test('the only admin hears what happened while he was away, also of somebody who came and went, and lets him in again', async () => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn, membersOn } = group;
  const guest = people[4]!;
  await missing(group, founder, async () => {
    await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(guest)], { capacite: 'approve' });
    await eventually(() => expect(stateOn(guest)).toEqual(stateOn(moderator)));
    // Without this wait leaveGroup would not take the signed path: while isUnproven is set it
    // sends a plain 'member-left' and publishes no state.
    await eventually(() => expect(guest.chats.get(chatId)!.isUnproven).toBeUndefined()); // others have confirmed what he was given
    await guest.leaveGroup(chatId);
    await village.quiet();
    await moderator.setSlowMode(chatId, 30);
  });
  founder.contacts.delete(idOf(guest));
  await moderator._envoyerEtat(moderator.chats.get(chatId)!, idOf(founder), stateOn(moderator));
  await village.quiet();
  expect(stateOn(founder)).toEqual(stateOn(moderator));
  // The addition has to prevail over the departure that the founder has just learnt of, so all
  // five are expected, the guest included.
  await founder.addGroupMembers(chatId, [idOf(guest)]);
  await eventually(() => expect(people.map(membersOn)).toEqual(people.map(() => ids(people))));
});
