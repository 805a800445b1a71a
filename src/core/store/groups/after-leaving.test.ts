/*
 * Plays out what becomes of a member who leaves a group while other devices are away, change the
 * group at the same moment or show an older version of it. Each test builds a small village of
 * apps with signedGroup, cuts some of them off, lets both sides act, then brings them together
 * again or hands a version straight to _receiveGroupSync. The order of steps carries the meaning:
 * stateOn is read before or after a change on purpose, and village.quiet() stands between steps
 * that must not overlap. What takes time to be put right is polled with eventually or agreed,
 * while what must not happen is asserted after a quiet or a real wait.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, hideFrom, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import type { GroupState } from '../../groups/types.ts';
import type { Envelope } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { adding, removing } from './publishing.ts';

// Replaced once when the module loads, so it holds for all the tests below. No test reads these
// calls, so a warning neither fails a test nor shows in the output.
vi.spyOn(console, 'warn').mockImplementation(() => {});

/**
 * Derived from what signedGroup resolves to, so the helpers and table callbacks below follow the
 * fixture when its shape changes.
 */
type Group = Awaited<ReturnType<typeof signedGroup>>;

/**
 * Hands a text straight to the receiver's _receiveMessage without passing through the village, so
 * it arrives even where the village would hold it back. The sender appears both as the first
 * argument and in the envelope, and the two must agree. The id is the same on each call, so a test
 * that needs two texts for one receiver would have to vary it.
 */
const write = (to: App, from: App, { groupId }: Pick<Group, 'groupId'>): Promise<void> =>
  to._receiveMessage(idOf(from), { kind: 'text', text: 'salut', groupId }, {
    id: 'e',
    from: idOf(from),
    body: { ct: '' },
  } as Envelope);

test('who has left stays out though an admin who was away for long changes the group before he hears of it', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder } = group;
  // Founder and moderator come by name from the fixture, so the tests take their further people
  // from index 2 on. Picking one of the first two places here would give one person two parts.
  const [, , admin, leaver] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // The departure happens while the admin misses it, so the three renames below are built on a
  // list that still has the leaver in it.
  await missing(group, admin, () => leaver.leaveGroup(chatId));
  // Listening starts after the departure, since leaving may itself change the list of chats. From
  // here on no call is allowed: a chat that came back and vanished again would leave the size at 0
  // but would show up in these calls.
  const shown = vi.fn();
  leaver.addEventListener('chats', shown);
  for (const name of ['A', 'B', 'C']) await admin.renameGroup(chatId, name);
  // A text from a remaining member is a second way in which the group could reappear on the
  // leaver's device, besides the versions that the admin sends.
  await write(leaver, people[4]!, group);
  const rest = people.filter(app => app !== leaver);
  // The founder's device may put it right in the same moment as a new name is given, and then that one is lost
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  await village.quiet();
  expect([leaver.chats.size, shown.mock.calls]).toEqual([0, []]);
});

test.each([2, 3])('who has left stays out though a moderator makes %s changes before he hears of it', async changes => {
  const group = await signedGroup(5);
  const { people, village, chatId, moderator, membersOn } = group;
  const leaver = people[2]!;
  // The moderator goes away before the departure, so his changes start from a version in which the
  // leaver is still a member.
  village.leave(moderator);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  // The value differs on each round, 10 and 11 for two changes and 12 as well for three, so that
  // each call really changes something and makes a version of its own.
  for (let n = 0; n < changes; n++) await moderator.setSlowMode(chatId, 10 + n);
  await village.comeBack(moderator);
  const rest = people.filter(app => app !== leaver);
  await eventually(() => expect(rest.map(membersOn)).toEqual(rest.map(() => ids(rest))));
  await village.quiet();
  expect(leaver.chats.size).toBe(0);
});

test('who leaves offline is gone though a former moderator has made the founder answer a false version meanwhile', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, moderator, stateOn, membersOn } = group;
  const leaver = people[2]!;
  // The role is taken away and has to have settled before the leaver goes offline, so that the
  // version made below comes from somebody who may no longer change the group.
  await founder.setRole(chatId, idOf(moderator), 'member');
  await village.quiet();
  village.leave(leaver);
  await leaver.leaveGroup(chatId);
  const { permissions } = stateOn(moderator);
  // Only slowModeSeconds is replaced and the other permissions are copied, so the version differs
  // from the moderator's own in that one setting.
  const etat = await forge(moderator, stateOn(moderator), { permissions: { ...permissions, slowModeSeconds: 9 } });
  await moderator._envoyerEtat(moderator.chats.get(chatId)!, idOf(founder), etat);
  // Waits until the founder has gone beyond the false version. Only then does the offline
  // departure meet a group that has moved on since it was written, which is the case under test.
  await eventually(() => expect(stateOn(founder).version).toBeGreaterThan(etat.version));
  await village.quiet();
  await village.comeBack(leaver);
  const rest = people.filter(app => app !== leaver);
  await eventually(() => expect(rest.map(membersOn)).toEqual(rest.map(() => ids(rest))));
  await village.quiet();
  expect(leaver.chats.size).toBe(0);
});

test('more than 20 people leave while the only admin is away: nobody of them is in it again', async () => {
  const group = await signedGroup(26);
  const { people, village, chatId, founder } = group;
  // Indexes 3 to 24 are 22 people, which is more than the 20 of the title. Of 26 there remain
  // four: 0, 1, 2 and 25.
  const leavers = people.slice(3, 25);
  await missing(group, founder, async () => {
    for (const app of leavers) {
      // They go one after another with a quiet in between, so each departure is made on top of the
      // one before and not beside it.
      await app.leaveGroup(chatId);
      await village.quiet();
    }
  });
  await founder.renameGroup(chatId, 'A');
  await founder.renameGroup(chatId, 'B');
  const rest = people.filter(app => !leavers.includes(app));
  await eventually(() => expect(rest.map(group.membersOn)).toEqual(rest.map(() => ids(rest))));
});

test('a second device of his does not take itself for a member’s again either', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, stateOn, membersOn } = group;
  const leaver = people[2]!;
  const laptop = village.otherDevice(leaver);
  laptop._ensureGroupChat({ groupId, name: 'Classe', members: ids(people) });
  // The laptop starts with a bare chat that has only a name and members. The leaver writes to his
  // own id to give it the full signed state, and the comparison with the founder's below makes
  // sure that this worked before anything else is tested.
  await leaver._envoyerEtat(leaver.chats.get(chatId)!, idOf(leaver), stateOn(leaver));
  await village.quiet();
  expect(stateOn(laptop)).toEqual(stateOn(founder));
  await missing(group, founder, () => leaver.leaveGroup(chatId));
  for (const name of ['A', 'B', 'C']) await founder.renameGroup(chatId, name);
  const rest = people.filter(app => app !== leaver);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['C', ids(rest)]));
  // The two devices end differently. The one he left on has no chat at all, while the laptop keeps
  // the chat but with a list that no longer names him.
  expect([leaver.chats.size, membersOn(laptop)]).toEqual([0, ids(rest)]);
});

// Each row pairs a role with a change which that role makes on the laptop. The same n serves as a
// name for the admin and as a number of seconds for the moderator.
test.each([
  ['an admin', 'admin', (laptop: App, chatId: string, n: number) => laptop.renameGroup(chatId, `${n}`)],
  ['a moderator', 'moderator', (laptop: App, chatId: string, n: number) => laptop.setSlowMode(chatId, n)],
] as const)(
  '%s who leaves on one device is no member on the other either, which has changed the group offline',
  async (...given) => {
    const [, role, change] = given;
    const group = await signedGroup(4);
    const { people, village, chatId, groupId, founder, stateOn, membersOn } = group;
    const leaver = people[2]!;
    await founder.setRole(chatId, idOf(leaver), role);
    await village.quiet();
    const laptop = village.otherDevice(leaver);
    laptop._ensureGroupChat({ groupId, name: 'Classe', members: ids(people) });
    await leaver._envoyerEtat(leaver.chats.get(chatId)!, idOf(leaver), stateOn(leaver));
    await village.quiet();
    // The laptop is cut off before the departure on the other device, so both changes below are
    // made by a device that still counts its owner as a member with a role.
    village.leave(laptop);
    await leaver.leaveGroup(chatId);
    await village.quiet();
    for (const n of [10, 20]) await change(laptop, chatId, n);
    await village.comeBack(laptop);
    const rest = people.filter(app => app !== leaver);
    // Three people remain of four, and with the laptop that makes four lists to compare, hence
    // Array(4).
    await eventually(() => expect([...rest, laptop].map(membersOn)).toEqual(Array(4).fill(ids(rest))));
  },
);

test('who leaves as soon as he was let in says it again to whoever has not heard of it', async () => {
  const { people, village, chatId, groupId, moderator, stateOn } = await signedGroup(3, { outsiders: 1 });
  const leaver = people[3]!;
  // The leaver is the outsider at index 3, beyond the three members that the group begins with, so
  // he has to be let in before he can leave.
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
  await village.quiet();
  // Has to be read while he is still in the group, because it serves below as the word of a
  // moderator who has not heard of the departure.
  const etat = stateOn(leaver);
  await leaver.leaveGroup(chatId);
  await leaver._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
  const isSaid = ({ from, body }: (typeof village.sent)[number]) => from === idOf(leaver) && body.action === 'member-left';
  await eventually(() => expect(village.sent.some(isSaid)).toBe(true));
});

// The order does two things: it says in which sequence the founder gets the letters, and whether
// the changes for 'since' and 'noted' are made at all. The second row gives the founder the
// departure, then a later change, then the return, and last the admin's older version without the
// leaver.
test.each<[string, ('left' | 'since' | 'noted' | 'back')[]]>([
  ['of his return before his departure', ['back', 'left']],
  ['last what another one has noted of his departure', ['left', 'since', 'back', 'noted']],
  ['first what another one has noted of his departure', ['noted', 'left', 'back']],
])('who left and was let in again stays where an admin hears %s', async (_, order) => {
  const { people, village, chatId, groupId, moderator, founder, stateOn } = await signedGroup(5);
  const [, , leaver, admin] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // The founder is away from before the departure to the end, so what he knows of it is what the
  // loop below hands him.
  village.leave(founder);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  const left = [leaver, stateOn(moderator)] as const;
  // Without this change 'since' would be the same version as 'left'. It is made only for the row
  // that delivers it, and the same goes for the rename that makes 'noted'.
  if (order.includes('since')) await moderator.setSlowMode(chatId, 30);
  await village.quiet();
  const since = [moderator, stateOn(moderator)] as const;
  if (order.includes('noted')) await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  const noted = [admin, stateOn(admin)] as const;
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
  await village.quiet();
  const back = [moderator, stateOn(moderator)] as const;
  // Two renames carry the founder's own version forward on a list that still has the leaver, so
  // the letters have to be weighed against changes of his own and cannot simply replace them.
  for (const name of ['A', 'B']) await founder.renameGroup(chatId, name);
  const letters = { left, since, noted, back };
  for (const [from, etat] of order.map(one => letters[one])) {
    await founder._receiveGroupSync(idOf(from), { kind: 'group-sync', action: 'state', groupId, etat });
  }
  // Nobody may be marked in lowered once all letters are in, whatever their order. An absent
  // amends counts as an empty one, since both mean that the founder has nothing to put right.
  expect(founder.chats.get(chatId)!.amends?.lowered ?? {}).toEqual({});
});

test('whom an admin has removed while the founder changed the group does not stay by writing that he had left long ago', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = group;
  const [, , admin, , removed] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await moderator.setSlowMode(chatId, 10);
  await village.quiet();
  // An honest version from before the removal, with the removed person still in it. It is shown
  // again below together with the invented departure.
  const old = stateOn(moderator);
  village.leave(founder);
  // Happens while the founder is away, and his two renames below do not know of it. After comeBack
  // the removal and the renames have to be joined, and held is read from that result.
  await admin.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  for (const name of ['A', 'B']) await founder.renameGroup(chatId, name);
  await village.comeBack(founder);
  const held = stateOn(founder);
  // The invented departure is the current state without him but with reign 0 and version 1, so it
  // claims to be far older than the removal. If it were believed, the removal could look like
  // something that an old departure had already settled.
  const etat = await forge(removed, held, { ...removing(idOf(removed))(held), reign: 0 }, 1);
  for (const app of [founder, admin]) {
    for (const one of [etat, old])
      await app._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat: one });
  }
  // The removed person sits at index 4, so the first four are those who must agree on a list of
  // four.
  const rest = people.slice(0, 4);
  await eventually(() => expect(rest.map(membersOn)).toEqual(rest.map(() => ids(rest))));
});

test.each([
  ['', false],
  [' afterwards', true],
])(
  'a moderator does not undo his removal for a founder who was away by writing%s that he had left, and is in again',
  async (_, isLate) => {
    const { people, village, chatId, groupId, founder, moderator: rogue, stateOn } = await signedGroup(4);
    const admin = people[2]!;
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
    village.leave(founder);
    await rogue.setSlowMode(chatId, 10); // the founder does not get it
    await village.quiet();
    const held = stateOn(rogue);
    // Made with the version he already holds, and before the admin removes him, so the departure
    // claims to stand beside what the others know and not after it.
    const left = await forge(rogue, held, removing(idOf(rogue))(held)!, held.version);
    // Built on the invented departure and not on the held state, so the two form a chain: first he
    // is gone, then he is back.
    const back = await forge(rogue, left, { members: [...left.members, idOf(rogue)] });
    await admin.removeGroupMember(chatId, idOf(rogue));
    await village.quiet();
    // The founder has changes of his own that know nothing of the slow mode, of the removal or of
    // the two letters.
    for (const name of ['A', 'B', 'C']) await founder.renameGroup(chatId, name);
    const letters = [[rogue, left] as const, [rogue, back] as const];
    const removal = [admin, stateOn(admin)] as const;
    // With isLate the founder gets removal, left, back, otherwise left, back, removal. The outcome
    // has to be the same both ways, or the removal would depend on who is heard first.
    for (const [from, etat] of isLate ? [removal, ...letters] : [...letters, removal])
      await founder._receiveGroupSync(idOf(from), { kind: 'group-sync', action: 'state', groupId, etat });
    // A role of null in lowered is what the removal leaves for him. A role here, or no entry at
    // all, would mean that the letters had undone it.
    expect(founder.chats.get(chatId)!.amends?.lowered[idOf(rogue)]?.role).toBeNull();
  },
);

test.each<[string, (group: Group, leaver: App) => Promise<unknown>]>([
  ['the founder adds him', ({ founder, chatId }, leaver) => founder.addGroupMembers(chatId, [idOf(leaver)])],
  [
    'a moderator accepts his request',
    async ({ moderator, village, groupId, chatId }, leaver) => {
      // The token is made by the moderator first and then used by the leaver, who must still be
      // reachable for his request to go out.
      await leaver.requestJoinGroup(groupId, idOf(moderator), await moderator.creerJetonInvitation(chatId, { duree: '30min' }));
      await village.quiet();
      // He goes away between his request and the approval, so that he hears late of being let in,
      // as in the other two rows.
      village.leave(leaver);
      await moderator.approuverAdhesion(chatId, moderator.pendingJoinRequests()[0]!.requestId);
    },
  ],
  [
    'an admin adds him whose application keeps no count',
    async ({ founder, people, stateOn }, leaver) => {
      const held = stateOn(founder);
      const etat = await forge(founder, held, adding({ [idOf(leaver)]: held.keys[idOf(leaver)]! })(held)!);
      const chat = founder.chats.get(`grp_${held.groupId}`)!;
      // The version is sent to all but the founder, in whose name it is made. It bypasses
      // addGroupMembers, so none of the bookkeeping of that method goes with it.
      for (const app of people) if (app !== founder) await founder._envoyerEtat(chat, idOf(app), etat);
    },
  ],
])('who has left is in the group again on both devices when %s, though they hear of it late', async (_how, letIn) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = group;
  const [, , admin, leaver] = people as [App, App, App, App];
  const laptop = village.otherDevice(leaver);
  laptop._ensureGroupChat({ groupId, name: 'Classe', members: ids(people) });
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // Taken before the departure. The version built on it further down therefore still lists the
  // leaver, as from somebody who has not heard that he left.
  const old = stateOn(admin);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  village.leave(laptop);
  // In the moderator's row the leaver has to ask first and is cut off inside letIn. In the other
  // rows he goes away here, before he is let in.
  if (!_how.startsWith('a moderator')) village.leave(leaver);
  // Somebody who has not heard of it comes first
  await admin._envoyerEtat(admin.chats.get(chatId)!, idOf(leaver), await forge(admin, old, { reign: old.reign! + 1, name: 'X' }));
  await letIn(group, leaver);
  await village.quiet();
  await admin.renameGroup(chatId, 'Examens');
  await moderator.setSlowMode(chatId, 10);
  await village.quiet();
  for (const app of [leaver, laptop]) await village.comeBack(app);
  // A real wait before the polling. The eventually below is content with the first moment at which
  // all agree, so without the wait a list that is right for an instant and is then changed would
  // pass.
  await new Promise(resolve => setTimeout(resolve, 3000));
  // Five people and the laptop give six lists. The next check goes further and wants the whole
  // state of both devices to equal the founder's, not just the members.
  await eventually(() => expect([...people, laptop].map(membersOn)).toEqual(Array(6).fill(ids(people))));
  await eventually(() => expect([leaver, laptop].map(stateOn)).toEqual([stateOn(founder), stateOn(founder)]));
});

test.each<[string, (group: Group, member: App, changes: Partial<GroupState>) => Promise<GroupState>]>([
  ['signs himself', ({ stateOn, founder }, member, changes) => forge(member, stateOn(founder), changes)],
  [
    'signs in the name of the founder',
    async ({ stateOn, founder }, member, changes) => {
      const etat = await forge(member, stateOn(founder), changes);
      // The names are exchanged after forge has run, so the signature is still the one made for
      // the member while the version claims to be the founder's.
      return { ...etat, signer: idOf(founder), updatedBy: idOf(founder) };
    },
  ],
  [
    'proves by old words of the founder',
    async ({ stateOn, founder, village, chatId }, member, changes) => {
      // The member is an admin just long enough for charters and roles to be copied. After the
      // demotion these are words that the founder really gave but that no longer hold.
      await founder.setRole(chatId, idOf(member), 'admin');
      const { charters, roles } = stateOn(founder);
      await founder.setRole(chatId, idOf(member), 'member');
      await village.quiet();
      return forge(member, stateOn(founder), { ...changes, charters, roles });
    },
  ],
])('a group that somebody has left does not come back by a version that a plain member %s', async (_how, invent) => {
  const group = await signedGroup(4);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , member, leaver] = people as [App, App, App, App];
  // Nine above the current reign, and lowered names the leaver with that same number, so the
  // invented version claims to come after his departure. A refusal can then not rest on its being
  // too old.
  const reign = stateOn(founder).reign! + 9;
  const etat = await invent(group, member, { reign, lowered: { [idOf(leaver)]: reign } });
  await leaver.leaveGroup(chatId);
  await village.quiet();
  await leaver._receiveGroupSync(idOf(member), { kind: 'group-sync', action: 'state', groupId, etat });
  await village.quiet();
  // The record in _deletedGroups has to outlast the false version, not just the chat be absent,
  // because it is what tells the device that this group was left.
  expect([leaver.chats.size, leaver._deletedGroups.has(chatId)]).toEqual([0, true]);
  expect(people.slice(0, 3).flatMap(group.membersOn)).not.toContain(idOf(leaver));
  // The same device must still take a real invitation. Without this step a device that refused
  // everything about the group would pass as well.
  await founder.addGroupMembers(chatId, [idOf(leaver)]);
  await eventually(() => expect(group.membersOn(leaver)).toEqual(ids(people)));
});

test.each([
  ['a moderator of whom he has not heard', 'moderator', false],
  ['an admin of whom he has not heard', 'admin', false],
  ['an admin, before somebody else has left,', 'admin', true],
] as const)(
  'who has left and was let in again by %s has the group when he comes back after a long time',
  async (_, role, isHidden) => {
    const group = await signedGroup(6);
    const { people, village, chatId, founder, stateOn, membersOn } = group;
    const [, , raised, leaver, member, other] = people as [App, App, App, App, App, App];
    await leaver.leaveGroup(chatId);
    await village.quiet();
    await missing(group, leaver, async () => {
      await founder.setRole(chatId, idOf(raised), role);
      await village.quiet();
      await raised._ajouterMembres(raised.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
      await village.quiet();
      // Somebody else leaves within the same absence, so the version that the leaver is shown
      // afterwards carries a departure besides his own return.
      if (isHidden) await other.leaveGroup(chatId);
    });
    await member._envoyerEtat(member.chats.get(chatId)!, idOf(leaver), stateOn(member));
    // Compared with the founder's list and not with a fixed one, since one row has a person fewer.
    // Two lists that both lack the leaver would be equal too, which the last line rules out.
    await eventually(() => expect(membersOn(leaver)).toEqual(membersOn(founder)));
    await village.quiet();
    expect(membersOn(founder)).toContain(idOf(leaver));
  },
);

test('who invents versions that name somebody who has left makes him answer ever less often, and shows him no group', async () => {
  const { people, village, chatId, groupId, moderator, stateOn } = await signedGroup(4);
  const leaver = people[2]!;
  const held = stateOn(moderator);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  // Emptied so that the count at the end holds what was sent after the departure and not the
  // letters that announced it.
  village.sent.length = 0;
  // Only the clock and the timeouts are replaced, while promises go on as usual, so the awaits in
  // the loop still resolve. The clock starts at the real time and so does not jump against the
  // dates already stored.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: Date.now() });
  try {
    for (let n = 0; n < 200; n++) {
      // Each round has a signature of its own, and reign and version rise with n, so no letter can
      // be put aside as a repetition. At 6000 ms a round, the 200 rounds span 1,200,000 ms, or
      // twenty minutes.
      const etat = { ...held, reign: held.reign! + n, version: held.version + n, signature: `x${n}` };
      await leaver._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
      vi.advanceTimersByTime(6000);
    }
  } finally {
    // Put back even when the loop throws. The tests after this one wait with real timeouts and
    // would hang on a clock that nobody moves.
    vi.useRealTimers();
  }
  const answers = village.sent.filter(({ from }) => from === idOf(leaver)).length;
  // He has to answer at least once, so that an honest sender would learn of the departure, but
  // fewer than 30 times for 200 letters. One answer per letter would fail, and so would silence.
  expect([leaver.chats.size, answers > 0, answers < 30]).toEqual([0, true, true]);
});

test.each([
  ['another device of his that was off for long', true],
  ['the same device once an older archive is restored', false],
])('%s learns that he has left, though no member answers it', async (_which, isOther) => {
  const group = await signedGroup(4);
  const { people, village, chatId, groupId, founder, stateOn, membersOn } = group;
  const leaver = people[2]!;
  const device = isOther ? village.otherDevice(leaver) : leaver;
  device._ensureGroupChat({ groupId, name: 'Classe', members: ids(people) });
  await leaver._envoyerEtat(leaver.chats.get(chatId)!, idOf(leaver), stateOn(leaver));
  await village.quiet();
  // A deep copy from before the departure. Put back into chats afterwards, it stands for a
  // restored archive or for a device that was off, which still shows him as a member.
  const former = structuredClone(device.chats.get(chatId)!);
  await missing(group, device, () => leaver.leaveGroup(chatId));
  device.chats.set(chatId, former);
  // Eight days, given in milliseconds as the length of the absence. The device has to find out
  // through this call, as nothing is handed to it by hand.
  await device._catchUpGroups(8 * 86_400_000);
  const rest = people.filter(app => app !== leaver);
  await eventually(() => expect(membersOn(device)).toEqual(ids(rest)));
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  expect(rest.map(membersOn)).toEqual(rest.map(() => ids(rest)));
});

test('who was let in again and leads the group now is not taken out by his own device after a long absence', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, membersOn } = group;
  const leaver = people[2]!;
  await leaver.leaveGroup(chatId);
  await village.quiet();
  // Cloned because the running app changes its own map once he is let in again. The copy keeps the
  // record of the departure as it was before his return.
  const onDisk = structuredClone(leaver._deletedGroups);
  await founder.addGroupMembers(chatId, [idOf(leaver)]);
  await village.quiet();
  await founder.setRole(chatId, idOf(leaver), 'admin');
  await village.quiet();
  leaver._deletedGroups = onDisk; // the application was opened anew
  await leaver._catchUpGroups(8 * 86_400_000);
  await village.quiet();
  // He is an admin now, so his device could act on the old record with full rights. With amends
  // undefined it has nothing in store against anybody, himself included.
  expect([membersOn(leaver), leaver.chats.get(chatId)!.amends]).toEqual([ids(people), undefined]);
});

test('who left and was let in again while an admin changed the group offline stays in it', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, groupId, founder, moderator, membersOn } = group;
  const leaver = people[2]!;
  // Away for both the departure and the return. His rename below is made on a list that never lost
  // the leaver, which must not count against either of the two.
  village.leave(founder);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  await leaver.requestJoinGroup(groupId, idOf(moderator), await moderator.creerJetonInvitation(chatId, { duree: '30min' }));
  await village.quiet();
  await moderator.approuverAdhesion(chatId, moderator.pendingJoinRequests()[0]!.requestId);
  await village.quiet();
  await founder.renameGroup(chatId, 'Examens');
  await village.comeBack(founder);
  await new Promise(resolve => setTimeout(resolve, 2500)); // by then it would have been put right
  await village.quiet();
  expect(people.map(membersOn)).toEqual(people.map(() => ids(people)));
});

test.each([
  ['an admin', false, false],
  ['a moderator', true, false],
  ['a moderator, and hears of that first', true, true],
])('who said again that he had left stays when an admin wakes after he was let in by %s', async (_, isModerators, isLate) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = group;
  const [, , admin, leaver, member] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // A version from before the departure, read from a plain member. Shown to the leaver below, it
  // makes him say once more that he has left.
  const etat = stateOn(member);
  village.leave(admin);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  village.sent.length = 0;
  await leaver._receiveGroupSync(idOf(member), { kind: 'group-sync', action: 'state', groupId, etat });
  // expect.fail throws as long as no letter to the admin is found, which makes eventually try
  // again. Once it is found, the letter itself is the result, and its body is kept for the late
  // delivery.
  const { body } = await eventually(() => village.sent.find(({ to }) => to === idOf(admin)) ?? expect.fail());
  // Noted before he is let in again, so that the letter delivered late carries a time that lies
  // before his return.
  const sentAt = Date.now();
  const by = isModerators ? moderator : founder;
  await by._ajouterMembres(by.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
  await village.quiet();
  await village.comeBack(admin);
  if (isLate) await admin._receiveGroupUpdate(idOf(leaver), { ...body, sentAt });
  expect([membersOn(admin), admin.chats.get(chatId)!.amends]).toEqual([ids(people), undefined]);
});

test.each([
  ['the founder lets him in again', true],
  ['the founder demotes him in that moment', false],
])(
  'an admin who was away as a moderator left and has changed the group takes him out only where he is gone: %s',
  async (_, isBack) => {
    const group = await signedGroup(6);
    const { people, village, chatId, founder, membersOn } = group;
    const [, , admin, leaver] = people as [App, App, App, App];
    await founder.setRole(chatId, idOf(admin), 'admin');
    await founder.setRole(chatId, idOf(leaver), 'moderator');
    await village.quiet();
    village.leave(admin);
    // Where the demotion is tested the founder is away too, so that he gives the new role without
    // knowing that its bearer has gone. Where he lets him in again he has to hear of the departure
    // first.
    if (!isBack) village.leave(founder);
    await leaver.leaveGroup(chatId);
    await village.quiet();
    if (isBack) await founder.addGroupMembers(chatId, [idOf(leaver)]);
    else await founder.setRole(chatId, idOf(leaver), 'member');
    await admin.renameGroup(chatId, 'Examens');
    // The founder returns before the admin, so his demotion meets the departure first, and the
    // admin's rename then has to be joined with the result of both.
    if (!isBack) await village.comeBack(founder);
    await village.comeBack(admin);
    await new Promise(resolve => setTimeout(resolve, 4000)); // by then it would have been put right
    // All six where he was let in again, five where he is gone. The lists are sorted before they
    // are compared, as a return may put him in another place.
    const rest = people.filter(app => isBack || app !== leaver);
    await eventually(() => expect(rest.map(app => membersOn(app).toSorted())).toEqual(rest.map(() => ids(rest))));
  },
);

test.each([
  ['the only admin is away and changes the group before he hears of it', false],
  ['a moderator hides it from the only admin, until his first word', true],
])('who has left and was let in again stays in the group though %s', async (_, isHidden) => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, moderator, membersOn } = group;
  const leaver = people[2]!;
  await leaver.leaveGroup(chatId);
  await village.quiet();
  // Two ways for the founder not to know of the return: the moderator's letters are kept from him
  // while he is there, or he is away altogether.
  if (isHidden) hideFrom(moderator, founder);
  else village.leave(founder);
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
  await village.quiet();
  await founder.renameGroup(chatId, 'Examens');
  await village.comeBack(founder);
  // Where the return was hidden, a text from somebody who is not on the founder's list is what
  // gives it away.
  if (isHidden) await write(founder, leaver, group);
  await eventually(() => expect(people.map(membersOn)).toEqual(people.map(() => ids(people))));
});

test.each([
  ['stays, though an admin who was away has taken him out before he hears of that', false],
  ['and is removed then does not return by the version that let him in', true],
])('who has left and was let in again %s', async (_, isRemoved) => {
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = await signedGroup(4);
  const leaver = people[2]!;
  village.leave(founder);
  await leaver.leaveGroup(chatId);
  await village.quiet();
  // The departure as the leaver really sent it. It is kept so that it can be handed to the founder
  // later, after his own renames.
  const departure = village.sent.findLast(({ from, body }) => from === idOf(leaver) && body.action === 'state')!.body;
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
  await village.quiet();
  const back = { kind: 'group-sync', action: 'state', groupId, etat: stateOn(moderator) } as const;
  for (const name of ['A', 'B', 'C']) await founder.renameGroup(chatId, name);
  await founder._receiveGroupSync(idOf(leaver), departure);
  if (isRemoved) {
    // The founder has to know of the return before he removes him, so that the removal stands
    // after it and not beside it.
    await founder._receiveGroupSync(idOf(moderator), back);
    await founder.removeGroupMember(chatId, idOf(leaver));
  }
  await eventually(() => expect(membersOn(founder)).not.toContain(idOf(leaver)));
  // Where nobody was removed, the founder sees this version for the first time and has to take the
  // leaver back. Where he was removed, it is the second time and it must change nothing.
  await founder._receiveGroupSync(idOf(moderator), back);
  await village.comeBack(founder);
  const inside = people.filter(app => !isRemoved || app !== leaver);
  await eventually(() => expect(inside.map(membersOn)).toEqual(inside.map(() => ids(inside))));
});

test.each([
  ['', false],
  [', and an admin has noted it', true],
])('who came last and left does not return by two changes that a moderator made before he heard of it%s', async (_, isNoted) => {
  const { people, village, chatId, founder, moderator, membersOn } = await signedGroup(4);
  village.leave(moderator);
  await people[3]!.leaveGroup(chatId);
  await village.quiet();
  if (isNoted) await founder.renameGroup(chatId, 'Examens');
  // Both changes are made while the moderator is away with a list of four, so his version is two
  // steps further on than the departure it does not know of.
  for (const seconds of [10, 20]) await moderator.setSlowMode(chatId, seconds);
  await village.comeBack(moderator);
  const rest = people.slice(0, 3);
  // The last entry is empty because the leaver has no chat any more. The other three each have a
  // list of three.
  await eventually(() => expect(people.map(membersOn)).toEqual([...rest.map(() => ids(rest)), []]));
});

test.each([
  ['', false],
  [' with a former application', true],
])(
  'who has left, was let in again and then removed%s does not come back by a version shown to an admin who missed that',
  async (_, isFormer) => {
    const group = await signedGroup(5);
    const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = group;
    const [, , admin, leaver] = people as [App, App, App, App];
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
    await leaver.leaveGroup(chatId);
    await village.quiet();
    // Declared outside because it is made within the absence, while the leaver is in the group,
    // and is shown only after the founder is back.
    let etat: GroupState | undefined;
    await missing(group, founder, async () => {
      await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' });
      await village.quiet();
      // Made by the moderator on the list with the leaver in it and sent to nobody, so the founder
      // first meets it when the leaver shows it to him.
      etat = await forge(moderator, stateOn(moderator), {
        permissions: { ...stateOn(moderator).permissions, slowModeSeconds: 10 },
      });
      if (!isFormer) return admin.removeGroupMember(chatId, idOf(leaver));
      const removal = await forge(admin, stateOn(admin), removing(idOf(leaver))(stateOn(admin))!);
      for (const app of people) await admin._envoyerEtat(admin.chats.get(chatId)!, idOf(app), removal);
      // The removal was put together by hand and not by removeGroupMember, so the admin's own
      // device has to be given it like a letter before stateOn can show it.
      await admin._receiveGroupSync(idOf(admin), { kind: 'group-sync', action: 'state', groupId, etat: removal });
    });
    await admin._envoyerEtat(admin.chats.get(chatId)!, idOf(founder), stateOn(admin));
    await village.quiet();
    // Makes sure that the founder already holds the removal. Otherwise the check at the end could
    // not tell a refused version from one that he had simply overtaken.
    expect(stateOn(founder)).toEqual(stateOn(admin));
    await founder._receiveGroupSync(idOf(leaver), { kind: 'group-sync', action: 'state', groupId, etat });
    await village.quiet();
    expect(membersOn(founder)).toEqual(ids(people.filter(app => app !== leaver)));
  },
);

test.each([
  ['has not heard that he left', false],
  ['has changed the group without hearing that he left', true],
])('who asks to be let in again is heard by an admin who %s', async (_, isChanged) => {
  const group = await signedGroup(4);
  const { people, village, chatId, groupId, founder, membersOn } = group;
  const leaver = people[2]!;
  // Made before the absence, while the founder still counts the leaver as a member, so the request
  // comes with a token that is older than the departure.
  const invitation = await founder.creerJetonInvitation(chatId, { duree: '30min' });
  await missing(group, founder, () => leaver.leaveGroup(chatId));
  hideFrom(founder, ...people.slice(1));
  if (isChanged) await founder.renameGroup(chatId, 'Examens');
  await leaver.requestJoinGroup(groupId, idOf(founder), invitation);
  // One request has to do two things: take the leaver off the founder's list and still be waiting
  // for an answer. If it were dropped as coming from a member, the pending list below would be
  // empty.
  await eventually(() => expect(membersOn(founder)).not.toContain(idOf(leaver)));
  await village.quiet();
  expect(founder.pendingJoinRequests().map(({ fromId }) => fromId)).toEqual([idOf(leaver)]);
});

test('an admin who has left neither returns nor brings back whom the founder removed by what he signs afterwards', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn, membersOn } = group;
  const [, , rogue, removed] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  // His device takes in no more versions, so it goes on holding the state in which he is an admin,
  // and what he makes from it ignores what the others have settled since.
  rogue._receiveGroupSync = async () => {};
  const rest = people.filter(app => app !== rogue && app !== removed);
  const held = stateOn(rogue);
  // Both versions are forged from the same held state, then handed to each of those who remain,
  // whose lists are checked after a quiet. The first call therefore also proves that his departure
  // is accepted.
  const tell = async (changes: Partial<GroupState>, version: number) => {
    const etat = await forge(rogue, held, changes, version);
    for (const app of rest) await app._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
    await village.quiet();
    expect(rest.map(membersOn)).toEqual(rest.map(() => ids(rest)));
  };
  // He does not note that himself
  await tell({ ...removing(idOf(rogue))(held), reign: held.reign! + 1 }, held.version + 1);
  // The held members still include himself, so this one list tries to bring back two people, him
  // and the one whom the founder removed. Its reign and version lie one above those of his
  // departure.
  await tell({ members: [...held.members, idOf(removed)], reign: held.reign! + 2 }, held.version + 2);
});

test.each([
  ['somebody has left', false],
  ['people have left, one of whom he has never seen there', true],
])('in a small group a moderator alone can tell who was away that %s, while the founder is asleep', async (_what, isSeveral) => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, founder, moderator } = group;
  const [, , absent, leaver, passing] = people as [App, App, App, App, App];
  await missing(group, absent, async () => {
    if (isSeveral) {
      // He comes and goes within the absence, so the absent member will find a departure of
      // somebody who was never on his own list.
      await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(passing)], { capacite: 'approve' });
      await village.quiet();
      await passing.leaveGroup(chatId);
      await village.quiet();
    }
    await leaver.leaveGroup(chatId);
    await village.quiet();
    // Of the four, one has left and the founder sleeps, so the moderator is the only other member
    // who can tell the absent one. His slow mode then makes a version that is newer than the
    // departures.
    village.leave(founder);
    await moderator.setSlowMode(chatId, 10);
  });
  absent._noteReturn(true);
  await absent._catchUpGroups(15 * 86_400_000);
  // Only the two who are awake are asked to agree, as the founder does not come back in this test.
  await agreed(group, [moderator, absent], ({ members }) => expect(members).not.toContain(idOf(leaver)));
});

test('whom a moderator has let in again stays though the founder has missed it for more than a week and renames the group', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, moderator } = group;
  const leaver = people[3]!;
  await leaver.leaveGroup(chatId);
  await village.quiet();
  // The founder has heard of the departure but not of the return, so his rename below starts from
  // a list of four, and the result must still have five.
  await missing(group, founder, () =>
    moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(leaver)], { capacite: 'approve' }),
  );
  founder._noteReturn(true);
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, people, ({ name, members }) => expect([name, members.length]).toEqual(['Examens', 5]));
});

test('of the groups that somebody has left, the last ones are remembered', async () => {
  const { people, village, chatId } = await signedGroup(3);
  const leaver = people[2]!;
  await leaver.leaveGroup(chatId);
  await village.quiet();
  const kept = leaver._deletedGroups.get(chatId)!;
  for (let n = 0; n < 100; n++) {
    // The record of a real departure serves as a pattern, so these chats carry the same details as
    // a group with roles, each under an id of its own.
    leaver.chats.set(`grp_${n}`, { ...kept, id: `grp_${n}`, type: 'group', groupId: String(n) } as Chat);
    await leaver.deleteChat(`grp_${n}`);
  }
  // A hundred were deleted and fewer than 50 may remain, with the latest of them still there.
  expect([leaver._deletedGroups.size < 50, leaver._deletedGroups.has('grp_99')]).toEqual([true, true]);
  // Of those without roles only a date is kept
  for (let n = 0; n < 3000; n++)
    leaver._deletedGroups.set(`grp_old${n}`, { avatar: null, members: [], changedAt: { [idOf(leaver)]: n } });
  // Deleting one more chat is what makes the app thin out the 3000 records that were put straight
  // into the map. Its date of 1 is lower than nearly all of theirs, and still it has to stay
  // because it was deleted last.
  leaver.chats.set('grp_last', {
    id: 'grp_last',
    type: 'group',
    members: [],
    changedAt: { [idOf(leaver)]: 1 },
  } as unknown as Chat);
  await leaver.deleteChat('grp_last');
  const isKept = ['grp_99', 'grp_old0', 'grp_last'].map(id => leaver._deletedGroups.has(id));
  // Besides the size, grp_99 stays although 3000 entries came after it, grp_old0 with the lowest
  // date goes, and grp_last stays.
  expect([leaver._deletedGroups.size < 2000, ...isKept]).toEqual([true, true, false, true]);
});
