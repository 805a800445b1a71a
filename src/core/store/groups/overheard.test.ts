/*
 * Checks that the version named in a chat message is enough to bring devices together again after
 * somebody missed a change or was given a version that the others lack. `write` delivers a text to
 * everybody but its author and then has settleVersions run at once on the devices that noted a
 * difference, instead of waiting for the timer. There a device asks for a later version or sends
 * its own to whoever is behind, and the tests compare the members and roles held or count what was
 * sent. Groups without roles take another path: their messages name no version, and the writer
 * himself may be asked.
 */
import { expect, test, vi } from 'vitest';
import { agreed, forge, groupOn, hideFrom, idOf, ids, signedGroup, Village } from '../../../../tests/support/village.ts';
import { nameOf } from '../../groups/precedence.ts';
import { type Envelope, randomId, T } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import { settleVersions } from './overheard.ts';
import { removing } from './publishing.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

type Group = Awaited<ReturnType<typeof signedGroup>>;

/** Somebody writes to the group two minutes later, and what shows of it has been looked at. */
async function write(
  { people, village, groupId, chatId, stateOn }: Group,
  author: App,
  etat = nameOf(stateOn(author)),
): Promise<void> {
  // 120,000 ms is more than the 60,000 within which settleVersions would spare an author with an
  // older version, as one who may be about to learn of the change.
  const sentAt = Date.now() + 120_000;
  const body = { kind: 'text', groupId, msgId: randomId('m'), text: 'bonjour', sentAt, etat } as const;
  for (const app of people) {
    if (app !== author) await app._receiveMessage(idOf(author), body, { id: randomId('e'), ts: sentAt } as Envelope);
  }
  // An entry exists just where a message named a version other than the one held. settleVersions
  // takes it for granted and would throw without one, so the check has to come first.
  for (const app of people) if (app._groups.writers.has(chatId)) settleVersions(app, chatId);
  await village.quiet();
}

/** Two more people lead the group. */
async function withAdmins(count: number): Promise<Group> {
  const group = await signedGroup(count);
  // people[2] and people[3] become admins, which the tests rely on when they pick people by
  // position. The second role waits for quiet so that it builds on the first.
  for (const admin of group.people.slice(2, 4)) {
    await group.founder.setRole(group.chatId, idOf(admin), 'admin');
    await group.village.quiet();
  }
  return group;
}

test.each([
  ['the founder', 0],
  ['the one demoted, while the founder is away,', 3],
])(
  'an admin demoted in a version that one member alone was given is demoted for everybody once that one and %s write',
  async (_, at) => {
    const group = await withAdmins(8);
    const { people, village, chatId, founder, stateOn } = group;
    const [, , rogue, honest, , victim] = people as App[] as [App, App, App, App, App, App];
    const held = stateOn(rogue);
    const reign = held.reign! + 1;
    const roles = { ...held.roles, [idOf(honest)]: 'member' as const };
    // The entry in `lowered` carries the same number as the new reign: with a held reign of 3,
    // both say 4.
    const etat = await forge(rogue, held, { reign, roles, lowered: { ...held.lowered, [idOf(honest)]: reign } });
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
    await village.quiet();
    rogue._receiveGroupSync = async () => {};
    if (at) village.leave(founder);
    // The victim is no admin, so his later version is asked for by those who lead or have blocked
    // somebody who does, and not yet by everybody.
    await write(group, victim);
    // For the others this writer is still an admin, so when his message names the later version,
    // all who lack it may ask him.
    await write(group, people[at]!);
    const rest = people.filter(app => app !== rogue && !(at && app === founder));
    await agreed(group, rest, ({ roles }) => expect(roles[idOf(honest)]).toBe('member'));
  },
);

test.each([
  ['he writes', 4],
  ['an admin writes', 2],
])('who has missed a removal hears of it when %s, though nobody changes the group again', async (_, at) => {
  const group = await withAdmins(6);
  const { people, village, chatId, founder, membersOn } = group;
  const [, , , , absent, removed] = people as App[] as [App, App, App, App, App, App];
  hideFrom(founder, absent);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  expect(membersOn(absent)).toContain(idOf(removed));
  // If the absent one writes, he names an older version and is sent the present one by others. If
  // an admin writes, the absent one sees a later version named and asks for it himself.
  await write(group, people[at]!);
  expect(membersOn(absent)).not.toContain(idOf(removed));
});

test.each(['once she is back', 'when anybody writes'])(
  'whoever has blocked the founder hears from others whom he has removed, %s',
  async when => {
    const group = await signedGroup(6);
    const { people, village, chatId, founder, membersOn } = group;
    const [, , writer, blocker, removed] = people as App[] as [App, App, App, App, App];
    blocker.contacts.get(idOf(founder))!.blocked = true;
    hideFrom(founder, blocker);
    await founder.removeGroupMember(chatId, idOf(removed));
    await village.quiet();
    expect(membersOn(blocker)).toContain(idOf(removed));
    // Emptied so that the last check covers just what goes out while the blocker catches up.
    village.sent.length = 0;
    if (when === 'once she is back') await blocker._catchUpGroups(0);
    else await write(group, writer);
    await village.quiet();
    expect(membersOn(blocker)).not.toContain(idOf(removed));
    const toFounder = village.sent.filter(({ from, to }) => from === idOf(blocker) && to === idOf(founder));
    expect(toFounder).toEqual([]);
  },
);

test.each(['once she is back', 'when somebody writes who has done so for hours'])(
  'whoever has blocked a member of a group without roles hears from others whom he removes, %s',
  async when => {
    const { people, village, groupId } = await Village.of(5);
    const [, blocked, removed, writer, blocker] = people as [App, App, App, App, App];
    const { id: chatId } = groupOn(blocker, groupId);
    blocker.contacts.get(idOf(blocked))!.blocked = true;
    hideFrom(blocked, blocker);
    village.sent.length = 0;
    const asked = () => village.sent.filter(({ from, body }) => from === idOf(blocker) && body.action === 'state-request');
    const { now } = Date;
    // The clock is moved by hand, five minutes for each round: 18 rounds make an hour and a half
    // without any waiting.
    let since = 0;
    const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + since);
    const hear = async () => {
      since += 300_000;
      for (let n = 0; n < 3; n++) {
        const body = { kind: 'text', groupId, msgId: randomId('m'), text: 'bonjour', sentAt: Date.now() } as const;
        await blocker._receiveMessage(idOf(writer), body, { id: randomId('e'), ts: body.sentAt } as Envelope);
      }
      await village.quiet();
    };
    const isBack = when === 'once she is back';
    for (let n = 0; n < 18 && !isBack; n++) await hear();
    // Each round brings three messages but a single request, so 54 messages lead to 18. The case
    // without messages starts from none.
    expect(asked()).toHaveLength(isBack ? 0 : 18);
    await blocked.removeGroupMember(chatId, idOf(removed));
    await village.quiet();
    await (isBack ? blocker._catchUpGroups(0) : hear());
    await village.quiet();
    clock.mockRestore();
    expect(groupOn(blocker, groupId).members).not.toContain(idOf(removed));
    expect(asked().filter(({ to }) => to === idOf(blocked))).toEqual([]);
  },
);

test('an admin who counted ahead for one member alone, and is removed, is gone for him as soon as he writes', async () => {
  const group = await withAdmins(8);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, admin, , victim] = people as App[] as [App, App, App, App, App, App];
  const held = stateOn(rogue);
  // Puts reign and version 50 ahead for the victim alone, so the real removal, counted on from the
  // ordinary numbers, stays far behind what he holds.
  const etat = await forge(rogue, held, { reign: held.reign! + 50 }, held.version + 50);
  await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
  await village.quiet();
  village.leave(founder);
  hideFrom(rogue, ...people);
  const hear = victim._receiveGroupSync;
  victim._receiveGroupSync = async () => {};
  await admin.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  victim._receiveGroupSync = hear;
  await write(group, victim);
  const rest = people.filter(app => app !== rogue && app !== founder);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

test.each([
  ['a later version that does not exist', 40, 5],
  ['an old one', 0, 6],
])('a member whose messages name %s all day keeps nobody busy', async (_what, ahead, most) => {
  const group = await withAdmins(12);
  const { people, village, stateOn } = group;
  const liar = people[6]!;
  // He takes in no answer, so being told the present version changes nothing about what he goes on
  // naming.
  liar._receiveGroupSync = async () => {};
  const [reign, version] = nameOf(stateOn(liar));
  village.sent.length = 0;
  // With a held version of 8, the first case names 47 and the second 7. The third part is new in
  // each of the 30 messages, so no two of them name the same version.
  for (let n = 0; n < 30; n++) await write(group, liar, [reign, version - 1 + ahead, `liar${1000 + n}`]);
  const told = village.sent.filter(({ type }) => type === T.GROUP_SYNC);
  expect(told.filter(({ to }) => to !== idOf(liar))).toEqual([]);
  // Thirty messages may draw at most five or six group syncs from a single device, and the check
  // above allows them to go to the liar alone.
  for (const app of people) expect(told.filter(({ from }) => from === idOf(app)).length).toBeLessThanOrEqual(most);
});

test('what was written before a change that its reader has missed as well makes nobody send anything', async () => {
  const group = await withAdmins(12);
  const { people, village, chatId, founder, stateOn } = group;
  // Taken before the rename, so all twelve messages name a version that the founder has already
  // replaced. They are written within a minute of it, which is why he leaves their authors alone.
  const etat = nameOf(stateOn(founder));
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  village.sent.length = 0;
  for (const author of people) {
    founder._hearVersion(founder.chats.get(chatId)!, idOf(author), {
      kind: 'text',
      msgId: randomId('m'),
      sentAt: Date.now(),
      etat,
    });
  }
  settleVersions(founder, chatId);
  await village.quiet();
  expect(village.sent).toEqual([]);
});

test.each([
  ['left once more', true, 0],
  ['stayed', false, 0],
  ['left two changes later (somebody else has left since)', true, 2],
])(
  'whom a moderator who leaves has shown alone that he %s is with the others again once he writes',
  async (_, leaves, before) => {
    const group = await signedGroup(5);
    const { people, village, groupId, chatId, moderator, stateOn } = group;
    // Changes the group's own array, so `write` and ids(people) leave the moderator out as well.
    // people[2] is now the one who stood at position 3.
    people.splice(1, 1);
    const pupil = people[2]!;
    const held = stateOn(moderator);
    const gone = removing(idOf(moderator))(held)!;
    const slowed = (slowModeSeconds: number) => ({ permissions: { ...held.permissions!, slowModeSeconds } });
    const departure = await forge(moderator, held, gone);
    const shown = [held];
    // With `before` at 2, the list becomes the held state and two successors with slow modes of 1
    // and 2 seconds; the pupil is shown both and then `other`, which builds on the last.
    for (let n = 0; n < before; n++) shown.push(await forge(moderator, shown[n]!, slowed(n + 1)));
    let other = departure;
    // Forged again until its signature sorts behind that of the departure, so chance does not
    // decide which of the two is higher. This ends only because forging anew gives another
    // signature.
    while (other.signature! <= departure.signature!)
      other = await forge(moderator, shown.at(-1)!, { ...(leaves && gone), ...slowed(3600) });
    for (const app of people) {
      for (const etat of app === pupil ? [...shown.slice(1), other] : [departure])
        await app._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
    }
    // pop() takes the leaver off the list too, so three people are expected at the end instead of
    // four.
    if (before) await people.pop()!.leaveGroup(chatId);
    await village.quiet();
    expect(stateOn(pupil).signature).toBe(other.signature);
    await write(group, pupil);
    // The pupil's 3600 seconds must be gone and the original 0 be back, so he has really given up
    // the version shown to him alone.
    await agreed(group, people, state => expect([state.members, state.permissions!.slowModeSeconds]).toEqual([ids(people), 0]));
  },
);
