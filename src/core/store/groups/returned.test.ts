/*
 * Plays out races over membership: somebody removed, departed or newly invited is let in or goes
 * while another person changes the same group without knowing it. Each test builds a signed group
 * in a simulated village, cuts one person off or delays the messages, lets both sides make
 * changes, then brings them together and expects the people in question to agree on name and
 * members. The order matters: village.quiet() ends a step that everybody should know before the
 * next one starts, and leave() comes before the changes that are to conflict.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, groupOn, idOf, ids, signedGroup } from '../../../../tests/support/village.ts';
import type { App } from '../store.ts';
import { removing } from './publishing.ts';

// The spy is never restored here, so warnings of all tests in this file are swallowed, including
// those that might explain a failure.
vi.spyOn(console, 'warn').mockImplementation(() => {});

test.each([
  ['the founder', false],
  ['a moderator', true],
])(
  'who was removed and let in again by %s stays in when an admin who was away has changed the group meanwhile',
  async (_, isModerators) => {
    const group = await signedGroup(5);
    const { people, village, chatId, founder, moderator } = group;
    // The array pattern skips the founder, the moderator and people[3], who act here under other
    // names or not at all.
    const [, , admin, , back] = people as [App, App, App, App, App];
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
    await founder.removeGroupMember(chatId, idOf(back));
    await village.quiet();
    village.leave(admin);
    // The founder uses the public call; the moderator goes through _ajouterMembres with the
    // capacity 'approve', and needs his own chat object rather than the id.
    if (isModerators) await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(back)], { capacite: 'approve' });
    else await founder.addGroupMembers(chatId, [idOf(back)]);
    await village.quiet();
    // Three changes made alone stand against the single one that the others have seen, so a mere
    // count of changes would favour the absent admin, whose state lacks the returned member.
    for (const name of ['A', 'B', 'C']) await admin.renameGroup(chatId, name);
    await village.comeBack(admin);
    // Both sides must survive the meeting: the last of the offline names, 'C', and all five
    // members.
    await agreed(group, people, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['C', ids(people)]));
  },
);

test('who was let in again and is removed while another admin changes the group offline stays outside', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, moderator } = group;
  const [, , admin, , back] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await founder.removeGroupMember(chatId, idOf(back));
  await founder.addGroupMembers(chatId, [idOf(back)]);
  await village.quiet();
  village.leave(admin);
  // The admin is already cut off, so his removal stays with him while the founder goes on treating
  // the same person as a member.
  await admin.removeGroupMember(chatId, idOf(back));
  await founder.setRole(chatId, idOf(back), 'moderator');
  // The role ends where it began. What remains of the two calls is that the founder has touched
  // this member twice since he was let in.
  await founder.setRole(chatId, idOf(back), 'member');
  await moderator.setSlowMode(chatId, 10);
  await village.quiet();
  // With the removal, the admin has made five changes against three by the others.
  for (const name of ['A', 'B', 'C', 'D']) await admin.renameGroup(chatId, name);
  await village.comeBack(admin);
  // That somebody stays outside may hold before a late message brings him back, so the test first
  // lets eight seconds of real time pass.
  await new Promise(resolve => setTimeout(resolve, 8000));
  const rest = people.slice(0, 4);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test('who was let in again and leaves does not return by what a moderator changed before he heard of it', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, moderator } = group;
  const back = people[4]!;
  await founder.removeGroupMember(chatId, idOf(back));
  await founder.addGroupMembers(chatId, [idOf(back)]);
  await village.quiet();
  village.leave(moderator);
  // The moderator is gone before this rename and before the departure, so his three later changes
  // build on a state that still counts the leaver as a member.
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  await back.leaveGroup(chatId);
  await village.quiet();
  for (const seconds of [10, 20, 30]) await moderator.setSlowMode(chatId, seconds);
  await village.comeBack(moderator);
  await new Promise(resolve => setTimeout(resolve, 8000));
  const rest = people.slice(0, 4);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test('who is let in again by a moderator stays in when another one changes the group in the same moment', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, groupId, founder, moderator } = group;
  const other = people[2]!;
  // Four people, at positions 3 to 6, are let in one by one, which gives the race four chances to
  // go wrong.
  const returning = people.slice(3);
  await founder.setRole(chatId, idOf(other), 'moderator');
  for (const back of returning) await founder.removeGroupMember(chatId, idOf(back));
  await village.quiet();
  // The delay is set only after the preparation; from here on the two changes of a round are made
  // before either side has heard of the other.
  village.delay = 40;
  for (const back of returning) {
    // Not awaited here: the promise has to be pending when the slow mode is changed, or the two
    // calls would follow each other.
    const letIn = moderator._ajouterMembres(groupOn(moderator, groupId), [idOf(back)], { capacite: 'approve' });
    // The position serves as the number of seconds, so the rounds set 3, 4, 5 and 6 and none
    // repeats the value of the one before.
    await Promise.all([letIn, other.setSlowMode(chatId, people.indexOf(back))]);
    await village.quiet();
  }
  await agreed(group, people, ({ members }) => expect(members.toSorted()).toEqual(ids(people)));
});

test('who is removed and let in again by an admin who was offline stays in though the group has changed more often meanwhile', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder } = group;
  const [, , admin, , back] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(admin);
  // Removing and adding leaves the member list as it was. Only these two offline changes, against
  // three renames by the founder, tell that anything happened.
  await admin.removeGroupMember(chatId, idOf(back));
  await admin.addGroupMembers(chatId, [idOf(back)]);
  for (const name of ['A', 'B', 'C']) await founder.renameGroup(chatId, name);
  await village.comeBack(admin);
  await new Promise(resolve => setTimeout(resolve, 8000));
  await agreed(group, people, ({ members }) => expect(members.toSorted()).toEqual(ids(people)));
});

test('who had left and is let in again stays in though another admin, who is offline, changes the group in the same moment', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  const admin = people[2]!;
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  for (const back of people.slice(3)) {
    await back.leaveGroup(chatId);
    await village.quiet();
    village.leave(admin);
    await founder.addGroupMembers(chatId, [idOf(back)]);
    // The position decides how many offline changes there are: 3 % 2 is 1 and leaves only 'B',
    // while 4 % 2 is 0 and leaves both names.
    for (const name of ['A', 'B'].slice(people.indexOf(back) % 2)) await admin.renameGroup(chatId, name);
    await village.comeBack(admin);
    // Checked within the loop, so the next round starts with everybody back in the group.
    await agreed(group, people, ({ members }) => expect(members.toSorted()).toEqual(ids(people)));
  }
});

test('who came last, left and is let in again stays in though an admin shows the founder a version far ahead meanwhile', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const [, , admin, back] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await back.leaveGroup(chatId);
  await village.quiet();
  village.leave(moderator);
  // The moderator is offline, so nobody else knows of this invitation until he comes back at the
  // end.
  await moderator._ajouterMembres(groupOn(moderator, groupId), [idOf(back)], { capacite: 'approve' });
  const { reign = 0, version } = stateOn(admin);
  // The admin signs a state whose reign and version are both 500 ahead of what he holds. It does
  // not contain the member whom the moderator has let in.
  const etat = await forge(admin, stateOn(admin), { name: 'Examens', reign: reign + 500 }, version + 500);
  // Handed straight to the founder, so that he holds the far higher numbers before the moderator's
  // invitation arrives.
  await founder._receiveGroupSync(idOf(admin), { kind: 'group-sync', action: 'state', groupId, etat });
  await village.comeBack(moderator);
  await agreed(group, people, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(people)]));
});

test.each(['a moderator', 'the founder'])('who is let in again by %s and leaves stays outside', async by => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const back = people[4]!;
  await founder.removeGroupMember(chatId, idOf(back));
  await village.quiet();
  if (by === 'the founder') await founder.addGroupMembers(chatId, [idOf(back)]);
  else await moderator._ajouterMembres(groupOn(moderator, groupId), [idOf(back)], { capacite: 'approve' });
  // He must hold the same state as the founder before he leaves; otherwise the test could have him
  // leave a group that he has not yet entered again.
  await eventually(() => expect(stateOn(back)).toEqual(stateOn(founder)));
  await back.leaveGroup(chatId);
  await new Promise(resolve => setTimeout(resolve, 8000));
  const rest = people.slice(0, 4);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test.each([
  ['for the first time', 5],
  ['again', 4],
])('who was let in %s and has left stays outside though the founder, who was offline, has changed the group', async (_, at) => {
  const group = await signedGroup(5, { outsiders: 1 });
  const { people, village, chatId, groupId, founder, moderator } = group;
  const leaver = people[at]!;
  // Position 5 is the outsider, who needs no removal. Position 4 is a member and has to be put out
  // first, so that the moderator lets him in again.
  if (at === 4) await founder.removeGroupMember(chatId, idOf(leaver));
  await village.quiet();
  village.leave(founder);
  await founder.renameGroup(chatId, 'Examens');
  await moderator._ajouterMembres(groupOn(moderator, groupId), [idOf(leaver)], { capacite: 'approve' });
  await village.quiet();
  await leaver.leaveGroup(chatId);
  await village.comeBack(founder);
  await new Promise(resolve => setTimeout(resolve, 8000));
  // With position 5 the filter takes nobody away and five remain; with position 4 it leaves four.
  const rest = people.slice(0, 5).filter(app => app !== leaver);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
  expect(leaver.chats.size).toBe(0);
});

test('nobody reads that somebody has left who was let in while another admin removed someone', async () => {
  const group = await signedGroup(8, { outsiders: 4 });
  const { people, village, chatId, founder } = group;
  const admin = people[2]!;
  const newcomers = people.slice(8);
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // A set, because the same notice appears on many devices and has to count once.
  const told = new Set<string>();
  for (const app of people) {
    app.addEventListener('message', ({ detail }: any) => {
      if (detail.message?.system) told.add(detail.message.text);
    });
  }
  village.delay = 40;
  for (const [n, newcomer] of newcomers.entries()) {
    // Round n lets in people[8 + n] while people[3 + n] is removed. Four rounds remove positions 3
    // to 6, and position 7 stays.
    await Promise.all([founder.addGroupMembers(chatId, [idOf(newcomer)]), admin.removeGroupMember(chatId, idOf(people[3 + n]!))]);
    await village.quiet();
  }
  const rest = [...people.slice(0, 3), people[7]!, ...newcomers];
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  const gone = [...told].filter(text => text.endsWith('a quitté le groupe')).toSorted();
  // The exact list also rules out a notice about a newcomer. It relies on the names sorting in the
  // order of the people.
  expect(gone).toEqual(people.slice(3, 7).map(app => `${app.me!.name} a quitté le groupe`));
});

test('a former moderator who leaves and hides it from the founder is not let in again when an admin changes the group', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , admin, other] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(moderator), 'member');
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const held = stateOn(moderator);
  // The former moderator signs his own removal on top of the state he holds; removing() may yield
  // nothing, hence the assertion.
  const etat = await forge(moderator, held, removing(idOf(moderator))(held)!);
  // Only these two are told. The founder still counts him as a member when the admin's rename
  // reaches him.
  for (const app of [admin, other])
    await app._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId: etat.groupId, etat });
  await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  expect(founder.chats.get(chatId)!.amends).toBeUndefined();
  const rest = [founder, admin, other];
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});
