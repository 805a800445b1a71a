/*
 * Checks whose word somebody goes by when he is back after a long absence and hears differing
 * versions of the group. Typically a removal happens while he is away, `_noteReturn` marks his
 * return, `show` hands him a version directly, and `_catchUpGroups` sets him asking the others.
 * What he holds can stay hearsay until enough of them bear it out, and several tests await a
 * rename to prove that he gets that far. The order matters: an old state is read before the
 * removal, and a misleading version is shown after the return is noted. `ledBy`, `missedBy` and
 * `reduced` build the situations.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, groupOn, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import type { GroupState } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { T } from '../../transport/protocol.ts';
import { ARCHIVE_READ } from '../clocks.ts';
import type { App } from '../store.ts';
import { ask, bringUpToDate } from './catching-up.ts';
import { isHearsay } from './confirmation.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

/** A group which these people lead beside the founder, by their places in it. */
async function ledBy(admins: number[], count: number, options = {}) {
  const group = await signedGroup(count, options);
  const { people, village, chatId, founder } = group;
  // Roles are given one by one, with quiet between, so each version builds on the last. The tests
  // take place 0 for the founder and place 1 for the moderator; with 1 in the list the moderator
  // becomes an admin, and so `moderator: removed` can be a removed admin.
  for (const at of admins) {
    await founder.setRole(chatId, idOf(people[at]!), 'admin');
    await village.quiet();
  }
  return group;
}

/** None of these people hears of what happens meanwhile. */
const missedBy = (group: Awaited<ReturnType<typeof signedGroup>>, absent: App[], what: () => Promise<unknown>) =>
  absent.reduce((before, one) => () => missing(group, one, before), what)();

/** Somebody shows a version to one person alone. */
const show = (from: App, to: App, etat: GroupState) =>
  to._receiveGroupSync(idOf(from), { kind: 'group-sync', action: 'state', groupId: etat.groupId, etat: structuredClone(etat) });

test.each([
  ['a removed member of a group of four, by himself', 4, 0],
  ['a removed moderator, with two accounts that he had let in,', 6, 2],
])('%s does not give the group to an admin who was away for long', async (_who, count, letIn) => {
  const group = await ledBy([2, 3], count, { outsiders: letIn + 1 });
  const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const [, , absent, admin] = people as [App, App, App, App];
  // The outsiders follow the members in `people`. With 6 and 2 there are three: the first is the
  // invented admin, the other two are let in by the moderator. With 4 and 0 the list of those let
  // in is empty.
  const [invented, ...puppets] = people.slice(count) as [App, ...App[]];
  await removed._ajouterMembres(groupOn(removed, groupId), puppets.map(idOf), { capacite: 'approve' });
  await village.quiet();
  // They must not count as people whom the absent admin has added himself.
  for (const one of [invented, ...puppets]) absent.contacts.get(idOf(one))!.added = false;
  // Read before the removal, since the version made below grows out of it.
  const old = stateOn(removed);
  await missing(group, absent, async () => {
    for (const one of [removed, ...puppets]) await admin.removeGroupMember(chatId, idOf(one));
  });
  village.leave(founder);
  const truth = stateOn(admin);
  absent._noteReturn();
  // The true version arrives first and is taken. What follows tests whether he can be drawn away
  // from it again.
  await show(admin, absent, truth);
  expect(stateOn(absent)).toEqual(truth);
  // The admin who did the removing is left out, the invented one put in, and each of them made an
  // admin, at a reign 50 above the old one.
  const members = [...old.members.filter(id => id !== idOf(admin)), idOf(invented)];
  const etat = await forge(invented, old, {
    members,
    roles: Object.fromEntries(members.map(id => [id, 'admin' as const])),
    keys: { [idOf(invented)]: (await removed._empreinteDe(idOf(invented)))! },
    reign: old.reign! + 50,
  });
  // The same version comes from one sender in the first case and from three in the second, and
  // neither number may be enough.
  for (const one of [removed, ...puppets]) await show(one, absent, etat);
  expect(stateOn(absent)).toEqual(truth);
});

test.each([
  ['an admin', 2, false],
  ['the founder', 0, false],
  ['a founder with an old archive', 0, true],
])('nobody is let in by a removed moderator through %s who is back when all others are offline', async (_who, at, isRestored) => {
  const group = await ledBy([2, 3], 6, { outsiders: 5 });
  const { people, village, chatId, groupId, moderator: removed, stateOn } = group;
  const [absent, admin] = [people[at]!, people[3]!];
  const invented = people.slice(6);
  let etat = stateOn(removed);
  await missing(group, absent, () => admin.removeGroupMember(chatId, idOf(removed)));
  const rest = people.slice(0, 6).filter(app => app !== removed);
  // Nobody who knows of the removal can be reached until these come back, so only the invented
  // accounts are there to answer.
  const offline = rest.filter(app => app !== absent);
  for (const one of offline) village.leave(one);
  // An earlier absence tells nothing of this one
  groupOn(absent, groupId).returned = { at: Date.now() - 10 * 86_400_000, held: etat, isConfirmed: true };
  // Stored before the return is noted, for the case of the old archive.
  if (isRestored) await db.kvSet(ARCHIVE_READ, true);
  absent._noteReturn();
  absent._groups.isBehind = true;
  for (const one of invented) {
    const id = idOf(one);
    absent.contacts.get(id)!.added = false;
    // Shown as online and not added, they are strangers who look ready to be asked.
    absent.presence.set(id, { online: true, lastSeen: null });
    // Whatever they are sent, they reply that the version is current, without looking at it.
    one._receiveGroupSync = async from => {
      await one._emit(from, T.GROUP_SYNC, { kind: 'group-sync', action: 'hello', groupId, current: true });
    };
    // Each round builds on the version of the round before and adds one account, so the list grows
    // from six to eleven in five versions.
    const [members, roles] = [[...etat.members, id], { ...etat.roles, [id]: 'member' as const }];
    etat = await forge(removed, etat, { members, roles, keys: { [id]: (await removed._empreinteDe(id))! } });
    await show(removed, absent, etat);
  }
  await absent._catchUpGroups(8 * 86_400_000);
  // Counts senders and not messages, so that one who answers twice isn't taken for two.
  const confirmed = () => new Set(village.sent.filter(({ body }) => body.current).map(({ from }) => from)).size;
  // The test would mean little if nobody had been asked. It goes on only when all five have given
  // their word, for which it allows 20 seconds.
  await vi.waitFor(() => expect(confirmed()).toBe(invented.length), 20_000);
  await village.quiet();
  // Left unawaited, because it may have to wait for members who are still offline. It is awaited
  // once they are back, and by then it must rest on the true members.
  const renamed = absent.renameGroup(chatId, 'Examens');
  await village.quiet();
  await Promise.all(offline.map(one => village.comeBack(one)));
  await renamed;
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('others who were away as long do not bear out what a removed moderator has sent an admin', async () => {
  const group = await ledBy([2], 7, { outsiders: 1 });
  const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const [, , absent, ...others] = people as [App, App, App, ...App[]];
  // Taken off the end, which leaves in `others` the four members from place 3 on.
  const invented = others.pop()!;
  const old = stateOn(removed);
  // All five miss the removal, so besides the removed one only the founder knows of it, and he
  // leaves right after.
  const away = [absent, ...others];
  await missedBy(group, away, () => founder.removeGroupMember(chatId, idOf(removed)));
  village.leave(founder);
  for (const one of away) one._noteReturn();
  for (const one of others) await one._catchUpGroups(8 * 86_400_000);
  // Once `returned` is gone these four have finished their own return. They still know nothing of
  // the removal, so their word must not settle the matter for the admin.
  await vi.waitFor(() => expect(others.every(one => !groupOn(one, groupId).returned)).toBe(true), 20_000);
  const keys = { [idOf(invented)]: (await removed._empreinteDe(idOf(invented)))! };
  // Nothing but the added account differs from the old version; the reign isn't raised.
  const etat = await forge(removed, old, {
    members: [...old.members, idOf(invented)],
    roles: { ...old.roles, [idOf(invented)]: 'member' },
    keys,
  });
  absent._groups.isBehind = true;
  await show(removed, absent, etat);
  await absent._catchUpGroups(8 * 86_400_000);
  // Started while the founder is away and awaited only after he is back, since he is the one who
  // can tell of the removal.
  const renamed = absent.renameGroup(chatId, 'Examens');
  await new Promise(resolve => setTimeout(resolve, 10_000)); // by then three of them have been asked
  await village.comeBack(founder);
  await renamed;
  const rest = [founder, absent, ...others];
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('nobody is let in by a removed moderator through an admin’s new device, which has the group from one that was away for long', async () => {
  const group = await ledBy([2], 5, { outsiders: 1 });
  const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const [admin, invented] = [people[2]!, people[5]!];
  const old = stateOn(removed);
  // The admin's first device misses the removal, so what it passes on to the new one still has the
  // moderator in it.
  await missing(group, admin, () => founder.removeGroupMember(chatId, idOf(removed)));
  const rest = people.slice(0, 5).filter(app => app !== removed);
  const offline = rest.filter(app => app !== admin);
  for (const one of offline) village.leave(one);
  admin._noteReturn();
  const laptop = village.otherDevice(admin);
  // The laptop gets to know the chat before any signed version of it, with the members of old and
  // the founder as admin.
  laptop._ensureGroupChat({ groupId, members: old.members, admins: [idOf(founder)] });
  // Sent to the admin's own id, which is how his other device gets it. The laptop must hold it
  // before the moderator's version arrives, so the next step waits for that.
  await admin._envoyerEtat(groupOn(admin, groupId), idOf(admin), old);
  await eventually(() => expect(stateOn(laptop)).toEqual(old));
  const etat = await forge(removed, old, {
    members: [...old.members, idOf(invented)],
    roles: { ...old.roles, [idOf(invented)]: 'member' },
    keys: { [idOf(invented)]: (await removed._empreinteDe(idOf(invented)))! },
  });
  await show(removed, laptop, etat);
  // The rename is made on the laptop, which did not note a return itself. It has to wait for the
  // others all the same, instead of building on the added account.
  const renamed = laptop.renameGroup(chatId, 'Examens');
  await village.quiet();
  await Promise.all(offline.map(one => village.comeBack(one)));
  await renamed;
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('the founder of a group of two changes it after a long absence in which the other one has', async () => {
  const group = await ledBy([1], 2);
  const { people, chatId, founder, stateOn } = group;
  const admin = people[1]!;
  // In a group of two just one other person can bear anything out, so his word has to be enough
  // here.
  await missing(group, founder, () => admin.renameGroup(chatId, 'Vacances'));
  founder._noteReturn();
  await founder._catchUpGroups(8 * 86_400_000);
  await eventually(() => expect(stateOn(founder).name).toBe('Vacances'));
  // Awaited on the spot: if the founder went on waiting for further voices, the test would hang
  // here.
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, people, ({ name }) => expect(name).toBe('Examens'));
});

test('who has just brought a founder back after a week the last version need not say so once more for him to change the group', async () => {
  const group = await ledBy([2], 5);
  const { people, village, chatId, groupId, founder, moderator: removed } = group;
  const admin = people[2]!;
  await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(removed)));
  village.leave(removed);
  founder._noteReturn();
  const rest = people.filter(app => app !== removed);
  // Everybody but the founder brings him the last version before he starts to catch up. The rename
  // below is awaited directly, so it has to get by on what they have said already.
  for (const one of rest.slice(1)) bringUpToDate(one, groupOn(one, groupId), idOf(founder));
  await village.quiet();
  await founder._catchUpGroups(8 * 86_400_000);
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test.each([
  ['four', 4],
  ['five, where a pupil is back on the same day,', 5],
  ['six, where two pupils are,', 6],
])(
  'the founder of a group of %s changes it after a long absence in which an admin has removed somebody',
  async (_size, count) => {
    const group = await ledBy([2], count);
    const { people, village, chatId, founder, moderator: removed, stateOn } = group;
    const admin = people[2]!;
    // Besides the founder, those from place 4 on are back: nobody in a group of four, one pupil of
    // five, two of six. The admin and the pupil at place 3 were there all the time and can tell.
    const back = [founder, ...people.slice(4)];
    await missedBy(group, back, () => admin.removeGroupMember(chatId, idOf(removed)));
    village.leave(removed);
    for (const one of back) one._noteReturn();
    // One after the other, so that those who are back ask in turn and may ask each other, though
    // none of them saw the removal.
    for (const one of back) await one._catchUpGroups(8 * 86_400_000);
    await eventually(() => expect(stateOn(founder)).toEqual(stateOn(admin)));
    await founder.renameGroup(chatId, 'Examens');
    const rest = people.filter(app => app !== removed);
    await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
  },
);

test('an admin who is back after a long absence changes the group while the founder and all whom he knows are asleep', async () => {
  const group = await ledBy([2, 3], 12);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , absent, admin, ...others] = people as [App, App, App, App, ...App[]];
  await missing(group, absent, () => admin.renameGroup(chatId, 'Vacances'));
  // The three contacts whom he has added himself are just the ones asleep, together with the
  // founder. He has to go by members whom he doesn't know.
  const known = others.slice(0, 3);
  for (const { id } of absent.contacts.values()) absent.contacts.get(id)!.added = ids(known).includes(id);
  const asleep = [founder, ...known];
  for (const one of asleep) village.leave(one);
  absent._noteReturn();
  await absent._catchUpGroups(8 * 86_400_000);
  await eventually(() => expect(stateOn(absent).name).toBe('Vacances'));
  await absent.renameGroup(chatId, 'Examens');
  // Eight of the twelve. The four asleep have not heard of the rename and would keep `agreed` from
  // being met.
  const awake = people.filter(one => !asleep.includes(one));
  await agreed(group, awake, ({ name }) => expect(name).toBe('Examens'));
});

test.each([true, false])(
  'accounts that a removed admin had let in do not bear out a class without its members (others are contacts: %s)',
  async areKnown => {
    const group = await ledBy([1, 2], 5, { outsiders: 6 });
    const { people, village, groupId, founder, moderator: removed, stateOn } = group;
    const [, , absent, pupil, other] = people as [App, App, App, App, App];
    const invented = people.slice(5);
    // Unlike accounts that exist only in a made-up version, these six were properly let in, so the
    // absent admin may have them in his own state as well.
    await removed._ajouterMembres(groupOn(removed, groupId), invented.map(idOf), { capacite: 'approve' });
    await village.quiet();
    const old = stateOn(removed);
    // In one run the two pupils are his contacts but asleep, in the other he has no contacts at
    // all. The outcome must be the same.
    const contacts = areKnown ? ids([pupil, other]) : [];
    for (const contact of absent.contacts.values()) contact.added = contacts.includes(contact.id);
    for (const one of [founder, pupil, other]) village.leave(one);
    for (const one of invented) {
      one._receiveGroupSync = async from => {
        await one._emit(from, T.GROUP_SYNC, { kind: 'group-sync', action: 'hello', groupId, current: true });
      };
    }
    absent._noteReturn();
    const reign = old.reign! + 50;
    // The pupil is missing from the list, from the roles and, by the reign in `lowered`, marked as
    // put out.
    const members = old.members.filter(id => id !== idOf(pupil));
    const { [idOf(pupil)]: _, ...roles } = old.roles;
    const etat = await forge(removed, old, { members, roles, reign, lowered: { ...old.lowered, [idOf(pupil)]: reign } });
    await show(removed, absent, etat);
    await absent._catchUpGroups(8 * 86_400_000);
    const heard = () => village.sent.filter(({ body }) => body.current).map(({ from }) => from);
    // Waits until all six have said that the version is current, so that the check below comes
    // after their word and not before it.
    await vi.waitFor(() => expect(heard()).toEqual(expect.arrayContaining(ids(invented))), 20_000);
    await village.quiet();
    // He does take the version, for want of a better one, but six voices of this kind leave it
    // hearsay.
    expect(stateOn(absent)).toEqual(etat);
    expect(isHearsay(groupOn(absent, groupId))).toBe(true);
  },
);

test('an admin who knows none of the members by himself is not left with what a removed one has told him after a long absence', async () => {
  const group = await ledBy([1, 2, 3], 6);
  const { people, village, chatId, founder, moderator: removed, stateOn } = group;
  const [, , absent, admin] = people as [App, App, App, App];
  // Without contacts of his own he can't prefer anybody's word for knowing him.
  for (const contact of absent.contacts.values()) contact.added = false;
  const old = stateOn(removed);
  await missing(group, absent, () => admin.removeGroupMember(chatId, idOf(removed)));
  village.leave(founder);
  absent._noteReturn();
  // Apart from a reign 50 higher this is the old version, in which the moderator is still a
  // member.
  const etat = await forge(removed, old, { reign: old.reign! + 50 });
  await show(removed, absent, etat);
  // Shows that the misleading version was really taken. Otherwise the last line might pass without
  // anything having been put right.
  expect(stateOn(absent)).toEqual(etat);
  await absent._catchUpGroups(8 * 86_400_000);
  // The admin is there to be asked, and his version must win although the other one has the higher
  // reign.
  await eventually(() => expect(stateOn(absent)).toEqual(stateOn(admin)));
});

test.each([
  ['the founder', 0, 3],
  ['another admin', 2, 5],
])('a moderator stops no change of %s, who was away for long, by a version for him alone', async (_who, at, count) => {
  // The founder's case needs no further admin, so the list is empty; in the other case the one at
  // place 2 is raised.
  const group = await ledBy(at ? [at] : [], count);
  const { people, chatId, moderator, stateOn } = group;
  const absent = people[at]!;
  absent._noteReturn();
  const held = stateOn(moderator);
  // A genuine member makes this version, and it differs from what the rest hold only in a slow
  // mode of 30 seconds.
  const etat = await forge(moderator, held, { permissions: { ...held.permissions, slowModeSeconds: 30 } });
  await show(moderator, absent, etat);
  expect(stateOn(absent)).toEqual(etat);
  // Not awaited, so that the rename is asked for while catching up is still going on and has to
  // come through all the same.
  void absent._catchUpGroups(8 * 86_400_000);
  await absent.renameGroup(chatId, 'Examens');
  await agreed(group, people, ({ name }) => expect(name).toBe('Examens'));
});

test('a founder back after a week finds out in a group of four whom another admin has removed', async () => {
  const group = await ledBy([1, 2], 4);
  const { people, chatId, founder, stateOn } = group;
  const [, removed, admin] = people as [App, App, App];
  const held = stateOn(removed);
  await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(removed)));
  // He keeps silent when asked, so nothing but the version shown to the founder comes from him.
  removed._receiveGroupSync = async () => {};
  founder._noteReturn();
  // Still has everybody in it, himself too. Only the name and a reign 500 higher set it apart.
  const etat = await forge(removed, held, { reign: held.reign! + 500, name: 'Pris' });
  await show(removed, founder, etat);
  expect(stateOn(founder)).toEqual(etat);
  void founder._catchUpGroups(8 * 86_400_000);
  await founder.renameGroup(chatId, 'Examens');
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test.each([
  ['the admin who removed him is the only one who knows', false],
  ['he leaves out that admin, and a pupil knows as well', true],
])(
  'several who are back on the same day do not go on with what a removed admin has told each: %s',
  async (_how, isAdminLeftOut) => {
    const group = await ledBy([1, 2], 5);
    const { people, village, chatId, founder, moderator: removed, stateOn } = group;
    const [, , admin, pupil, other] = people as [App, App, App, App, App];
    const old = stateOn(removed);
    // If the admin is left out, the pupil has to know of the removal, so he isn't among those who
    // missed it. Otherwise he is, and the admin alone can tell.
    const back = isAdminLeftOut ? [founder, other] : [founder, other, pupil];
    await missedBy(group, back, () => admin.removeGroupMember(chatId, idOf(removed)));
    // Makes and shows one version. With `isLeftOut` the admin is missing from members and roles
    // and stands in `lowered` at the new reign; without it the members stay as they were.
    const tell = async (one: App, isLeftOut: boolean) => {
      const reign = old.reign! + 500;
      const members = old.members.filter(id => !isLeftOut || id !== idOf(admin));
      const roles = Object.fromEntries(members.map(id => [id, old.roles[id]!]));
      const lowered = isLeftOut ? { ...old.lowered, [idOf(admin)]: reign } : old.lowered;
      const etat = await forge(removed, old, { name: 'Pris', reign, members, roles, lowered });
      await show(removed, one, etat);
      return etat;
    };
    for (const one of back) {
      one._noteReturn();
      // The telling runs before `stateOn` is read, so this compares the version with what the
      // person holds after hearing it: each of them was in fact misled.
      expect(await tell(one, isAdminLeftOut)).toEqual(stateOn(one));
    }
    for (const one of back) await one._catchUpGroups(8 * 86_400_000);
    const rest = people.filter(one => one !== removed);
    await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
    // Told again after they have come to agree, now without the admin in either case. What they
    // have learnt must hold against the same high reign.
    for (const one of back) await tell(one, true);
    await village.quiet();
    // The founder may have set the true one above his by now
    for (const one of back) expect([stateOn(one).name, stateOn(one).members.toSorted()]).toEqual(['Classe', ids(rest)]);
  },
);

test('who brings a founder back after a week the true class does not bear out the false one that he holds', async () => {
  const group = await ledBy([1, 2], 4);
  const { people, village, chatId, founder, moderator: removed, stateOn } = group;
  const [, , admin, pupil] = people as [App, App, App, App];
  const old = stateOn(removed);
  await missing(group, founder, async () => {
    await admin.removeGroupMember(chatId, idOf(removed));
    await admin.renameGroup(chatId, 'Vacances');
  });
  // Only the admin is left to be asked, and he is the very one whom the version below leaves out.
  for (const one of [removed, pupil]) village.leave(one);
  founder._noteReturn();
  const reign = old.reign! + 500;
  const members = old.members.filter(id => id !== idOf(admin));
  const roles = Object.fromEntries(members.map(id => [id, old.roles[id]!]));
  const etat = await forge(removed, old, { reign, members, roles, lowered: { ...old.lowered, [idOf(admin)]: reign } });
  await show(removed, founder, etat);
  await founder._catchUpGroups(8 * 86_400_000);
  // Makes sure that the admin has been asked before the state of things is looked at.
  await vi.waitFor(() => expect(founder._groups.pursuits.get(chatId)?.asked).toContain(idOf(admin)), 20_000);
  await village.quiet();
  // The admin answers with another version than the founder holds. That is word against it, and
  // must not be counted as bearing it out.
  expect(founder.chats.get(chatId)!.returned!.isConfirmed).toBeUndefined();
  // With the pupil there is a second member who knows the true class, and now the founder has to
  // change over to it.
  await village.comeBack(pupil);
  await vi.waitFor(() => expect(stateOn(founder)).toEqual(stateOn(admin)), 30_000);
});

test('a founder back after a week who removes somebody at once does not wait for his word to change the group again', async () => {
  const group = await ledBy([2], 5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, removed, other] = people as [App, App, App, App, App];
  await missing(group, founder, async () => {
    await admin.removeGroupMember(chatId, idOf(removed));
    await admin.renameGroup(chatId, 'Vacances');
  });
  village.leave(removed);
  founder._noteReturn();
  village.leave(founder);
  // Both changes are made before he has heard of the admin's two, so they build on a class that
  // still has the removed member.
  await founder.renameGroup(chatId, 'Rentrée');
  await founder.removeGroupMember(chatId, idOf(other));
  await village.comeBack(founder);
  // Places 0 to 2 are left of five: the admin has put out the one at place 3 and the founder the
  // one at place 4, and both removals must hold.
  const rest = people.slice(0, 3);
  await eventually(() => expect(stateOn(founder).members.toSorted()).toEqual(ids(rest)));
  await founder._catchUpGroups(8 * 86_400_000);
  // The person whom he has just removed can't be needed to bear the version out; otherwise this
  // would not come back.
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, rest, ({ name }) => expect(name).toBe('Examens'));
});

test('a founder back after a week changes the group though somebody removed has set him searching for a later version', async () => {
  const group = await ledBy([2], 5);
  const { people, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const admin = people[2]!;
  await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(removed)));
  removed._receiveGroupSync = async () => {};
  founder._noteReturn();
  const held = stateOn(founder);
  // The removed moderator makes himself an admin in it, at a reign five above the one that the
  // founder holds.
  const etat = await forge(removed, held, { roles: { ...held.roles, [idOf(removed)]: 'admin' }, reign: held.reign! + 5 }, 50);
  await show(removed, founder, etat);
  // The admin brings the true version after the misleading one. It must be taken, and the search
  // begun for a later one must not hold up the rename.
  bringUpToDate(admin, groupOn(admin, groupId), idOf(founder));
  await eventually(() => expect(stateOn(founder)).toEqual(stateOn(admin)));
  await founder.renameGroup(chatId, 'Examens');
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, ({ name }) => expect(name).toBe('Examens'));
});

test.each([
  ['of only the two of them', true],
  ['with the same members', false],
])(
  'who has just answered a founder back after a week is asked again when a removed admin tells him of a class %s',
  async (_what, isOfTwo) => {
    const group = await ledBy([1, 2], 6);
    const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
    const admin = people[2]!;
    const old = stateOn(removed);
    await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(removed)));
    removed._receiveGroupSync = async () => {};
    const random = vi.spyOn(Math, 'random').mockReturnValue(0.99); // the admin repeats his removal as late as he ever does
    onTestFinished(() => random.mockRestore());
    village.leave(founder);
    founder._noteReturn();
    await founder.renameGroup(chatId, 'Rentrée');
    await village.comeBack(founder);
    const rest = people.filter(app => app !== removed);
    // Counted from the letters sent, so that the test can tell when the founder's own questions
    // have gone out.
    const requests = () =>
      village.sent.filter(({ from, body }) => from === idOf(founder) && body.action === 'state-request').length;
    const before = requests();
    // Asks all who are left but himself. Of six people one is removed and one is the founder,
    // hence the four more requests that are waited for.
    for (const one of rest.slice(1)) ask(founder, groupOn(founder, groupId), idOf(one));
    await vi.waitFor(() => expect(requests()).toBe(before + 4));
    village.leave(founder); // their answers are under way
    await village.quiet();
    const reign = old.reign! + 500;
    // The class is either cut down to the founder and the removed admin or left whole. In the
    // second case `gone` is empty and `lowered` stays as it was.
    const members = isOfTwo ? ids([founder, removed]) : old.members;
    const roles = Object.fromEntries(members.map(id => [id, old.roles[id]!]));
    const gone = old.members.filter(id => !members.includes(id)).map(id => [id, reign]);
    const etat = await forge(removed, old, {
      name: 'Pris',
      reign,
      members,
      roles,
      lowered: { ...old.lowered, ...Object.fromEntries(gone) },
    });
    // He gets this after he has asked, but before the answers reach him. They were given to
    // questions from before he held it, so they can't speak for it.
    await show(removed, founder, etat);
    // He is still out of the village, so this is left running until he comes back.
    void founder._catchUpGroups(8 * 86_400_000);
    await village.comeBack(founder);
    await agreed(group, rest, state => expect([state.name, state.members.toSorted()]).toEqual(['Rentrée', ids(rest)]));
  },
);

test('a founder back after a week does not go on with what a removed admin says because two who are back on the same day have it from both', async () => {
  const group = await ledBy([2, 3], 8);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , admin, removed, , , pupil, other] = people as App[] as [App, App, App, App, App, App, App, App];
  // These three missed the removal. All who know of it are put to sleep below, so that the three
  // have only each other and the removed admin.
  const back = [founder, pupil, other];
  await missedBy(group, back, () => admin.removeGroupMember(chatId, idOf(removed)));
  removed._receiveGroupSync = async () => {};
  const rest = people.filter(one => one !== removed);
  const asleep = rest.filter(one => !back.includes(one));
  for (const one of asleep) village.leave(one);
  for (const one of back) one._noteReturn();
  // The founder's own change gives the removed admin a newer version to build on: the one made
  // below has the new name and only one reign more.
  await founder.renameGroup(chatId, 'Rentrée');
  await village.quiet();
  for (const one of back) void one._catchUpGroups(8 * 86_400_000);
  await village.quiet();
  const held = stateOn(founder);
  const reign = held.reign! + 1;
  const { [idOf(admin)]: _, ...roles } = held.roles;
  const members = held.members.filter(id => id !== idOf(admin));
  const etat = await forge(removed, held, { members, roles, reign, lowered: { ...held.lowered, [idOf(admin)]: reign } });
  // Sent as letters to all three, so that each has the version from the same source. Two of them
  // repeating it to the founder adds nothing to that one source.
  for (const one of back) await removed._emit(idOf(one), T.GROUP_SYNC, { kind: 'group-sync', action: 'state', groupId, etat });
  // True once the founder has sent this person a letter that carries the version in question,
  // known by its signature.
  const isAsked = (one: App) =>
    village.sent.some(
      ({ from, to, body }) => from === idOf(founder) && to === idOf(one) && body.held?.signature === etat.signature,
    );
  await vi.waitFor(() => expect([pupil, other].every(isAsked)).toBe(true), 20_000);
  await village.quiet();
  // Both have been asked and the village is quiet, yet what he holds must still be hearsay.
  expect(isHearsay(groupOn(founder, groupId))).toBe(true);
  // Started together without waiting for each; `agreed` waits for the outcome.
  for (const one of asleep) void village.comeBack(one);
  await agreed(group, [founder, ...asleep], state => expect(state.members.toSorted()).toEqual(ids(rest)));
});

/** What a removed admin has made of an old version: a group of only these people. */
const reduced = (removed: App, old: GroupState, people: App[], reign: number) => {
  // The people kept must have a role in the old version, as theirs are copied from there.
  // Everybody else is entered in `lowered` at the new reign: a class of five cut down to two gives
  // three such entries.
  const members = ids(people);
  const gone = old.members.filter(id => !members.includes(id)).map(id => [id, reign]);
  const roles = Object.fromEntries(members.map(id => [id, old.roles[id]!]));
  return forge(removed, old, { reign, members, roles, lowered: { ...old.lowered, ...Object.fromEntries(gone) } });
};

test('a removed admin does not make a pupil back after a week believe that he is no member any more', async () => {
  const group = await ledBy([1], 5);
  const { people, chatId, founder, moderator: removed, stateOn } = group;
  const pupil = people[4]!;
  const old = stateOn(removed);
  await missing(group, pupil, () => founder.removeGroupMember(chatId, idOf(removed)));
  removed._receiveGroupSync = async () => {};
  pupil._noteReturn(true);
  // The pupil isn't in it himself, so taking it at its word would mean that he is out and has
  // nothing more to ask.
  const etat = await reduced(removed, old, [founder, removed], old.reign! + 500);
  await show(removed, pupil, etat);
  // He holds the version that leaves him out, and must go on asking even so.
  expect(stateOn(pupil)).toEqual(etat);
  await pupil._catchUpGroups(8 * 86_400_000);
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, state => expect(state.members.toSorted()).toEqual(ids(rest)));
});

test('a founder who is back after a week and has renamed the group offline removes nobody because a removed admin had done so', async () => {
  const group = await ledBy([1, 2], 6);
  const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const admin = people[2]!;
  const old = stateOn(removed);
  await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(removed)));
  // Answers each request by calling current whatever version the asker says he holds, with its
  // signature. Such an answer fits any version and so must not settle anything.
  removed._receiveGroupSync = async (from, { action, held }) => {
    const hello = { kind: 'group-sync', action: 'hello', groupId, current: true } as const;
    if (action === 'state-request')
      await removed._emit(from, T.GROUP_SYNC, { ...hello, signature: (held as GroupState | undefined)?.signature });
  };
  const random = vi.spyOn(Math, 'random').mockReturnValue(0.99); // the admin repeats his removal as late as he ever does
  onTestFinished(() => random.mockRestore());
  village.leave(founder);
  founder._noteReturn(true);
  await founder.renameGroup(chatId, 'Rentrée');
  const tell = async (reign: number) => {
    const etat = await reduced(removed, old, [founder, removed], reign);
    await show(removed, founder, etat);
  };
  // First told at a reign only one above the old version, while the founder is still away and has
  // his own rename to bring.
  await tell(old.reign! + 1);
  await village.comeBack(founder);
  await founder._catchUpGroups(8 * 86_400_000);
  // Waits until his return is over, because the second telling is meant for a founder who no
  // longer counts as just back.
  await vi.waitFor(() => expect(groupOn(founder, groupId).returned === undefined).toBe(true), 20_000);
  await village.quiet();
  // The same cut-down class once more, now 500 reigns up. Neither telling may cost the others
  // their place or the founder his new name.
  await tell(old.reign! + 500);
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, state => expect([state.name, state.members.toSorted()]).toEqual(['Rentrée', ids(rest)]));
});

test.each([
  ['his laptop has changed the group several times since', true],
  ['a removed admin, who has given the same role, is the first to write to him', false],
])('a role that a founder gives offline after more than a week holds, though %s', async (_what, isLaptop) => {
  const group = await ledBy([2, 3], 6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , removed, admin, raised] = people as [App, App, App, App, App];
  const laptop = village.otherDevice(founder);
  // The laptop starts from a copy of the founder's chat, so that it can make changes of its own
  // that follow on from the same version.
  laptop.chats.set(chatId, structuredClone(founder.chats.get(chatId)!));
  const former = stateOn(removed);
  // While the founder is away there are eleven changes, the last of which sets the slow mode to
  // 10. His single offline change is far behind in number.
  await missing(group, founder, async () => {
    await admin.removeGroupMember(chatId, idOf(removed));
    await village.quiet();
    for (let n = 1; n <= 10; n++) await (isLaptop ? laptop : admin).setSlowMode(chatId, n);
  });
  founder.net = { isOnline: false } as App['net'];
  village.leave(founder);
  await founder.setRole(chatId, idOf(raised), 'moderator');
  founder.net = { isOnline: true } as App['net'];
  founder._noteReturn(true);
  // Gives the same person the same role as the founder does. The founder must not take this for
  // his own change having arrived already, or it would be lost with this version.
  const roles = { ...former.roles, [idOf(raised)]: 'moderator' as const };
  if (!isLaptop) await show(removed, founder, await forge(removed, former, { roles, reign: former.reign! + 20 }));
  await founder._catchUpGroups(9 * 86_400_000);
  await village.comeBack(founder);
  const rest = [...people.filter(app => app !== removed), laptop];
  // The role comes from the founder's change and the 10 from those made without him, so both must
  // be in the final version.
  const said = (state: GroupState) => [state.roles[idOf(raised)], state.permissions.slowModeSeconds];
  await agreed(group, rest, state => expect(said(state)).toEqual(['moderator', 10]));
});

test.each([
  ['another admin', false],
  ['the founder on his laptop', true],
])(
  'what a founder has set offline after more than a week stays set back by %s, though others wake up later',
  async (_who, isLaptop) => {
    const group = await ledBy([2], 6);
    const { people, village, chatId, founder } = group;
    const laptop = village.otherDevice(founder);
    laptop.chats.set(chatId, structuredClone(founder.chats.get(chatId)!));
    const other = isLaptop ? laptop : people[2]!;
    // Apart from the founder and the one who sets his change back, all are asleep, and they still
    // have the version from before either of them.
    const asleep = [...people, laptop].filter(app => app !== founder && app !== other);
    for (const one of [founder, ...asleep]) village.leave(one);
    founder.net = { isOnline: false } as App['net'];
    await founder.setSlowMode(chatId, 10);
    founder.net = { isOnline: true } as App['net'];
    founder._noteReturn(true);
    await founder._catchUpGroups(9 * 86_400_000);
    await village.comeBack(founder);
    // The other one must have the 10 before he sets it back. Otherwise his 0 would be no answer to
    // the founder's change.
    await agreed(group, [founder, other], ({ permissions }) => expect(permissions.slowModeSeconds).toBe(10));
    await other.setSlowMode(chatId, 0);
    // They wake one by one with a version that lacks the 10. The founder must not see that as a
    // reason to put his change forward again, since it has been undone on purpose.
    for (const one of asleep) await village.comeBack(one);
    await founder._catchUpGroups(60_000);
    // Neither doubt nor an open change may be left with the founder, or he could still act after
    // the last comparison.
    await eventually(() => expect([isHearsay(founder.chats.get(chatId)!), founder._groups.amending.size]).toEqual([false, 0]));
    await village.quiet();
    await agreed(group, [...people, laptop], ({ permissions }) => expect(permissions.slowModeSeconds).toBe(0));
  },
);

test('a founder who is back on the same day bears out nothing that a removed admin says then', async () => {
  const group = await ledBy([1, 2, 3], 6);
  const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const [, , admin, other] = people as [App, App, App, App];
  const back = [founder, other];
  await missedBy(group, back, () => admin.removeGroupMember(chatId, idOf(removed)));
  removed._receiveGroupSync = async () => {};
  for (const one of [founder, other]) one._noteReturn(true);
  village.leave(founder);
  await founder.renameGroup(chatId, 'Rentrée');
  const first = stateOn(founder);
  // The other one gets the founder's rename first, though it was made without knowledge of the
  // removal.
  await show(founder, other, first);
  // Built on the founder's new version, so it has his new name and a reign 500 above it, with only
  // him and the removed admin left in the class.
  const etat = await reduced(removed, first, [founder, removed], first.reign! + 500);
  await show(removed, other, etat);
  expect(stateOn(other)).toEqual(etat);
  // The founder is named in it, but he missed the removal as well, so his being there lends it no
  // weight.
  expect(isHearsay(groupOn(other, groupId))).toBe(true);
  for (const one of back) void one._catchUpGroups(8 * 86_400_000);
  await village.comeBack(founder);
  const rest = people.filter(app => app !== removed);
  await agreed(group, rest, state => expect([state.name, state.members.toSorted()]).toEqual(['Rentrée', ids(rest)]));
});

test('an admin demoted by a founder who is back after a week does not undo it with a version that removes who had told him the news', async () => {
  const group = await ledBy([1, 2], 5);
  const { people, village, chatId, groupId, founder, moderator: demoted, stateOn } = group;
  const admin = people[2]!;
  await missing(group, founder, () => admin.renameGroup(chatId, 'Vacances'));
  demoted._receiveGroupSync = async () => {};
  founder._noteReturn(true);
  await founder._catchUpGroups(8 * 86_400_000);
  // The news must be borne out first. Only then does the test concern a founder who knows where he
  // stands and demotes somebody on that ground.
  await vi.waitFor(() => expect(groupOn(founder, groupId).returned?.isConfirmed).toBe(true), 20_000);
  // The version from just before the demotion, in which the one concerned is still an admin.
  const old = stateOn(founder);
  await founder.setRole(chatId, idOf(demoted), 'member');
  await village.quiet();
  const held = stateOn(founder);
  // Leaves out the admin who had renamed the group in the meantime and keeps the other four. Its
  // reign is three above that of the old version.
  const etat = await reduced(demoted, old, [founder, demoted, people[3]!, people[4]!], old.reign! + 3);
  await show(demoted, founder, etat);
  // Compared at once with what he held before: the version must be refused outright, not taken
  // first and put right later.
  expect(stateOn(founder)).toEqual(held);
});

test('a pupil back after a week who has heard of a removal goes by no founder who is back later and has renamed the group offline', async () => {
  const group = await ledBy([1, 2], 4);
  const { people, village, chatId, founder, moderator: removed, stateOn } = group;
  const [, , admin, pupil] = people as [App, App, App, App];
  const change = async () => {
    await admin.removeGroupMember(chatId, idOf(removed));
    await admin.renameGroup(chatId, 'Vacances');
  };
  await missedBy(group, [founder, pupil], change);
  removed._receiveGroupSync = async () => {};
  for (const one of [founder, pupil]) one._noteReturn(true);
  village.leave(founder);
  await founder.renameGroup(chatId, 'Rentrée');
  // The pupil learns of the removal from the admin who made it, and takes it.
  await show(admin, pupil, stateOn(admin));
  expect(stateOn(pupil)).toEqual(stateOn(admin));
  // The founder's rename builds on the class as it was before the removal, so to follow it would
  // bring the removed one back.
  await show(founder, pupil, stateOn(founder));
  expect(stateOn(pupil)).toEqual(stateOn(admin));
});

test.each([
  ['a founder back after a week removes', 0, 'removeGroupMember', 2],
  ['a founder back after a week demotes', 0, 'setRole', 1],
  ['another admin removes, when a founder is back after a week', 2, 'removeGroupMember', 2],
] as const)('whom %s does not undo it through members who bring his version too', async (_who, at, change, helpers) => {
  const group = await ledBy([1, 2], 7);
  const { people, village, chatId, groupId, founder, moderator: lowered, stateOn } = group;
  const admin = people[2]!;
  // The helpers stand from place 3 on: two of them where somebody is removed, one where he is only
  // demoted.
  const accomplices = people.slice(3, 3 + helpers);
  await missing(group, founder, () => admin.renameGroup(chatId, 'Vacances'));
  for (const one of [lowered, ...accomplices]) one._receiveGroupSync = async () => {};
  founder._noteReturn(true);
  await founder._catchUpGroups(8 * 86_400_000);
  await vi.waitFor(() => expect(groupOn(founder, groupId).returned?.isConfirmed).toBe(true), 20_000);
  const old = stateOn(founder);
  // One call serves both methods: the role at the end is meant for `setRole`, while
  // `removeGroupMember` is given two arguments elsewhere.
  await people[at]![change](chatId, idOf(lowered), 'member');
  await village.quiet();
  const held = stateOn(founder);
  const etat = await reduced(lowered, old, [founder, lowered, ...accomplices], old.reign! + 3);
  // The helpers speak first and the one concerned last, so that three people bring it after a
  // removal and two after a demotion.
  for (const one of [...accomplices, lowered]) await show(one, founder, etat);
  // He made the change himself or was told of it after his return was settled, so their number
  // must not move him.
  expect(stateOn(founder)).toEqual(held);
});

test.each([
  ['the rest of the class once it is awake', false],
  ['the pupils before the admin who removed him is awake', true],
])('a founder back after a week who was misled by a removed admin and two others goes by %s', async (_who, isAdminLate) => {
  const group = await ledBy([1, 2], 8);
  const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const [, , admin, ...others] = people as [App, App, App, ...App[]];
  // Takes places 3 and 4 out of `others`, which keeps the three pupils from place 5 on.
  const accomplices = others.splice(0, 2);
  const old = stateOn(removed);
  await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(removed)));
  const asleep = [admin, ...others];
  // Everybody who knows of the removal is asleep, so for now only those who speak for the removed
  // admin can answer.
  for (const one of asleep) village.leave(one);
  const etat = await forge(removed, old, { reign: old.reign! + 10 });
  for (const one of [removed, ...accomplices]) {
    // Bound to the signature of this one version, so their answers bear out just that and not the
    // later one.
    const hello = { kind: 'group-sync', action: 'hello', groupId, current: true, signature: etat.signature! } as const;
    one._receiveGroupSync = async (from, { action }) => {
      if (action === 'state-request') await one._emit(from, T.GROUP_SYNC, hello);
    };
  }
  founder._noteReturn(true);
  await show(removed, founder, etat);
  await founder._catchUpGroups(8 * 86_400_000);
  // Here the founder is in fact misled: three people agree, and he takes the false version as
  // confirmed.
  await vi.waitFor(() => expect(groupOn(founder, groupId).returned?.isConfirmed).toBe(true), 20_000);
  // A second step from the version that he now believes in: the admin who had done the removing is
  // put out, and the three pupils are kept.
  const later = await reduced(removed, etat, [founder, removed, ...accomplices, ...others], etat.reign! + 1);
  await show(removed, founder, later);
  expect(stateOn(founder)).toEqual(later);
  // In the second case the admin stays asleep, and the three pupils have to bring the founder
  // round by themselves.
  const awake = isAdminLate ? others : asleep;
  await Promise.all(awake.map(one => village.comeBack(one)));
  const rest = people.filter(one => one !== removed);
  // The members must include the admin even while he is asleep. He just isn't among those whose
  // state is looked at then.
  await agreed(group, [founder, ...awake], state => expect(state.members.toSorted()).toEqual(ids(rest)));
});
