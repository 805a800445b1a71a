/** Groups without roles after more than the mailbox keeps: nobody is told anything twice there unless he asks, or others see what he lacks. */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { groupOn, idOf, ids, missing, Village } from '../../../../tests/support/village.ts';
import type { App } from '../store.ts';

// Warnings are swallowed for all tests here, so a warning neither shows nor fails a test.
vi.spyOn(console, 'warn').mockImplementation(() => {});

const DAY = 86_400_000;
/**
 * Eight days, not seven; the tests hand this span to _catchUpGroups.
 */
const WEEK = 8 * DAY;
/** Each change is dated up to a second ahead of the one before. */
const pause = () => new Promise(resolve => setTimeout(resolve, 1100));

/**
 * Builds a group of `count` people and adds two things to what the village returns: the group's id
 * as the first person knows it, and `agree`, which waits until each awake person lists exactly the
 * given members. Lists are sorted first, so the order in which members joined does not matter.
 */
async function classOf(count: number, options = {}) {
  const made = await Village.of(count, options);
  const { id } = groupOn(made.people[0]!, made.groupId);
  const agree = (people: App[], awake = people) =>
    eventually(() => {
      for (const app of awake) expect(groupOn(app, made.groupId).members.toSorted()).toEqual(ids(people));
    });
  return { ...made, id, agree };
}

// Both rows end with the same person outside the group; they differ in who makes the change, the
// founder or the one who goes.
test.each([
  ['was removed', (founder: App, gone: App, id: string) => founder.removeGroupMember(id, idOf(gone))],
  ['has left', (_: App, gone: App, id: string) => gone.leaveGroup(id)],
])(
  'a pupil whom nobody could tell that somebody %s hears of it when the founder is back, who was away as long',
  async (_, go) => {
    const group = await classOf(3);
    const [founder, gone, pupil] = group.people as [App, App, App];
    await missing(group, pupil, () => go(founder, gone, group.id));
    // The founder misses the pupil's own catch-up too, so the pupil cannot have learnt it from him
    // then.
    await missing(group, founder, () => pupil._catchUpGroups(WEEK));
    // The answers held so far are dropped on every device, so the founder's catch-up cannot lean
    // on them.
    for (const app of group.people) app._groups.answers.clear();
    // Only the founder catches up now; the pupil has to hear of the change through that.
    await founder._catchUpGroups(WEEK);
    await group.agree([founder, pupil]);
  },
);

test('when all are back but the only one who knows of a removal, they hear of it as soon as he is there', async () => {
  const group = await classOf(5);
  const [founder, removed, knowing, ...pupils] = group.people as [App, App, App, App, App];
  // Three people come back, the founder and two pupils, and none of them saw the removal.
  const back = [founder, ...pupils];
  await missing(group, back, () => knowing.removeGroupMember(group.id, idOf(removed)));
  group.village.leave(knowing);
  // The only one who knows has left by now, so these catch-ups find nobody to tell them.
  for (const app of back) await app._catchUpGroups(WEEK);
  await group.village.quiet();
  // No further catch-up is called after this: his return alone has to bring the four to the same
  // list.
  await group.village.comeBack(knowing);
  await group.agree([knowing, ...back]);
});

test.each([
  ['', false],
  [', though who made the last change is asleep', true],
])(
  'a founder who renames the group after a long absence, before he has asked anybody, undoes nothing that others have changed%s',
  async (_, isAsleep) => {
    const group = await classOf(6, { outsiders: 1 });
    const { people, village, id } = group;
    // Six are in the group and the seventh, the outsider, is let in only while the founder is
    // away.
    const [founder, removed, other, leaver, , , newcomer] = people as [App, App, App, App, App, App, App];
    await missing(group, founder, async () => {
      await other.removeGroupMember(id, idOf(removed));
      await leaver.leaveGroup(id);
      await village.quiet();
      // The addition has to be dated later than the removal and the departure, and a change may be
      // dated up to a second ahead.
      await pause();
      await other.addGroupMembers(id, [idOf(newcomer)]);
    });
    await pause();
    if (isAsleep) village.leave(other);
    // The founder's list is out of date here: it still has the two who went and lacks the
    // newcomer. His new name must win, his old list must not.
    await founder.renameGroup(id, 'Examens');
    await founder._catchUpGroups(WEEK);
    const rest = people.filter(app => ![removed, leaver].includes(app));
    // Whoever sleeps remains a member, so he is expected in the lists, but his own device is not
    // looked at. Of the five who remain, four are checked in that case.
    const awake = rest.filter(app => !isAsleep || app !== other);
    await group.agree(rest, awake);
    await eventually(() => expect(awake.map(app => groupOn(app, group.groupId).name)).toEqual(awake.map(() => 'Examens')));
  },
);

test.each([true, false])(
  'how long messages live is not for somebody to say who was removed while this device was away, but for all others (roles: %s)',
  async hasRoles => {
    const group = await classOf(5);
    const { people, village, groupId, id } = group;
    const [founder, removed, pupil, , back] = people as [App, App, App, App, App];
    if (hasRoles) await founder.activerEtatV2(id);
    await village.quiet();
    await missing(group, back, () => founder.removeGroupMember(id, idOf(removed)));
    back._groups.isBehind = true; // he reads his mailbox
    back._noteReturn(true);
    const now = Date.now();
    // Hands the setting straight to the device that was away, so the order and the dates are
    // exactly those given here.
    const say = (by: App, duree: number, setAt: number, isCarried = false) =>
      back._receiveEphemere(idOf(by), { kind: 'ephemere', chatId: id, groupId, duree, depuis: now, setAt }, { isCarried });
    await say(pupil, 7 * DAY, now - 2);
    // This one is two milliseconds newer than the pupil's, so by date alone it would win. It is
    // said twice, the second time marked as carried.
    await say(removed, DAY, now);
    await say(removed, DAY, now, true);
    // While the device is behind it applies none of the three, since it cannot yet tell who is
    // still a member.
    expect(groupOn(back, groupId).ephemere).toBeUndefined();
    await back._catchUpGroups(WEEK);
    // After the catch-up the pupil's seven days hold with their own date, although the removed
    // member's setting was newer.
    await eventually(() =>
      expect(groupOn(back, groupId)).toMatchObject({ ephemere: { duree: 7 * DAY }, setAt: { ephemere: now - 2 } }),
    );
  },
);

test('whom somebody removed lets in before he leaves is not in the group for who comes back after a long absence', async () => {
  const group = await classOf(5, { outsiders: 1 });
  const { people, village, id, agree } = group;
  const [founder, removed, , , back, friend] = people as [App, App, App, App, App, App];
  await missing(group, back, () => founder.removeGroupMember(id, idOf(removed)));
  village.leave(back);
  // With the founder away as well, he does not take part in what the removed member does next.
  village.leave(founder);
  await pause();
  await removed.addGroupMembers(id, [idOf(friend)]);
  await pause();
  await removed.leaveGroup(id);
  await village.quiet();
  back._groups.isBehind = true;
  await village.comeBack(back);
  // At first the returning device does take in the friend, whom the removed member added. This
  // shows that the wrong state really arises and that the catch-up has something to undo.
  expect(groupOn(back, group.groupId).members).toContain(idOf(friend));
  await back._catchUpGroups(WEEK);
  // Four remain: the founder, the two unnamed members and the one who came back.
  await agree(people.filter(app => ![removed, friend].includes(app)));
});
