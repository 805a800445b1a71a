/*
 * Plays out what happens when somebody who was away is handed a version signed by an admin who has
 * lost his role or his place meanwhile. Each test builds a signed group of simulated devices, lets
 * one of them miss a change, and then either passes him a forged version or lets him catch up. The
 * forged ones are signed on a state kept from before the change, so that state has to be read
 * first. At the end the devices have to hold what the rightful admins decided, whatever the one
 * who was away believed in between.
 */
import { expect, test, vi } from 'vitest';
import { agreed, forge, idOf, missing, signedGroup } from '../../../../tests/support/village.ts';
import type { App } from '../store.ts';
import { adding } from './publishing.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

test('an admin who was away brings nobody under the rule of somebody whom a removed one has made admin for him alone', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, groupId, chatId, founder, stateOn } = group;
  const [, , removed, absent, , , friend] = people as App[] as [App, App, App, App, App, App, App];
  for (const one of [removed, absent]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  // Read before the removal: the forged versions below build on a state in which he is still an
  // admin.
  const old = stateOn(removed);
  await missing(group, absent, () => founder.removeGroupMember(chatId, idOf(removed)));
  // Deaf from here on, so that he goes on from his old state and does not take over his own
  // removal.
  removed._receiveGroupSync = async () => {};
  const added = adding({ [idOf(friend)]: (await founder._empreinteDe(idOf(friend)))! }, { [idOf(friend)]: 'admin' })(old)!;
  // The reign runs 500 ahead and the friend's version adds one more: from 3 it goes to 503 and
  // 504. A high count alone must not win over the others.
  const first = await forge(removed, old, { ...added, reign: old.reign! + 500 });
  const second = await forge(friend, first, { name: 'Pris', reign: first.reign! + 1 });
  for (const etat of [first, second]) {
    await absent._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat });
  }
  // The one who was away does follow the forged pair, for he knows nothing of the removal. Without
  // this check the rest of the test could pass without showing anything.
  expect(stateOn(absent).name).toBe('Pris');
  const others = people.slice(0, 6).filter(app => app !== removed && app !== absent);
  for (const app of others) await absent._envoyerEtat(absent.chats.get(chatId)!, idOf(app), second);
  await village.quiet();
  // The others are handed the friend's version by the absent admin himself and still keep the old
  // name.
  expect(others.map(app => stateOn(app).name)).toEqual(others.map(() => 'Classe'));
  await founder.renameGroup(chatId, 'Examens');
  await agreed(group, others, ({ members }) => expect(members).not.toContain(idOf(friend)));
});

test.each([
  ['removed', 'a pupil', false],
  ['removed', 'an admin', true],
  ['demoted', 'a pupil', false],
  ['demoted', 'an admin', true],
])('a %s admin lets nobody in through %s who was away, though his version notes what he is', async (how, _, leads) => {
  const group = await signedGroup(7, { outsiders: 1 });
  const { people, village, groupId, chatId, founder, stateOn, membersOn } = group;
  const [, , removed, absent] = people as [App, App, App, App];
  // Seven are in the group, so index 7 is the outsider, and the slice up to 7 further down leaves
  // him out.
  const friend = idOf(people[7]!);
  await founder.setRole(chatId, idOf(removed), 'admin');
  if (leads) await founder.setRole(chatId, idOf(absent), 'admin');
  await village.quiet();
  await missing(group, absent, () =>
    how === 'removed' ? founder.removeGroupMember(chatId, idOf(removed)) : founder.setRole(chatId, idOf(removed), 'member'),
  );
  removed._receiveGroupSync = async () => {};
  const held = stateOn(founder);
  const etat = await forge(removed, held, adding({ [friend]: (await founder._empreinteDe(friend))! })(held)!);
  await absent._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(membersOn(absent)).toContain(friend);
  // Forgets the answers noted so far, so that the catch-up over ten days does not depend on what
  // was exchanged earlier in the test.
  for (const app of people) app._groups.answers.clear();
  await absent._catchUpGroups(10 * 86_400_000);
  await village.quiet();
  await absent._envoyerEtat(absent.chats.get(chatId)!, idOf(founder), etat); // as when he writes
  const rest = people.slice(0, 7).filter(app => app !== removed);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(friend));
});

type Group = Awaited<ReturnType<typeof signedGroup>>;

// Each case raises an admin through somebody whose own standing changes or whose version is
// written by hand, and ends with a rename to "Examens". That name is the sign that the absent one
// has accepted the last admin.
test.each<[string, (group: Group, first: App, second: App, third: App) => Promise<unknown>]>([
  [
    'one who has left since',
    async ({ village, chatId }, first, second) => {
      await first.setRole(chatId, idOf(second), 'admin');
      await village.quiet();
      await first.leaveGroup(chatId);
      await village.quiet();
      await second.renameGroup(chatId, 'Examens');
    },
  ],
  [
    'one whom he has raised and who has put him lower',
    async ({ village, chatId }, first, second, third) => {
      await first.setRole(chatId, idOf(second), 'admin');
      await village.quiet();
      await second.setRole(chatId, idOf(third), 'admin');
      await village.quiet();
      await second.setRole(chatId, idOf(first), 'member');
      await village.quiet();
      await third.renameGroup(chatId, 'Examens');
    },
  ],
  [
    'one with a former application',
    async ({ people, village, chatId, stateOn }, first, second) => {
      // The role is written straight into a forged version and not given through setRole, then
      // sent to each device by hand.
      const etat = await forge(first, stateOn(first), { roles: { ...stateOn(first).roles, [idOf(second)]: 'admin' } });
      for (const app of people) await first._envoyerEtat(first.chats.get(chatId)!, idOf(app), etat);
      await village.quiet();
      await second.renameGroup(chatId, 'Examens');
    },
  ],
])('who was away for two weeks follows an admin raised meanwhile by %s, though the founder is away', async (_whom, change) => {
  const group = await signedGroup(8);
  const { people, village, chatId, founder } = group;
  const [, , first, second, third, absent, other] = people as App[] as [App, App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(first), 'admin');
  await village.quiet();
  await missing(group, absent, () => change(group, first, second, third));
  // With the founder gone, the absent one has to be convinced by what the remaining members can
  // show him.
  village.leave(founder);
  for (const app of people) app._groups.answers.clear();
  await absent._catchUpGroups(14 * 86_400_000);
  await agreed(group, [absent, other], ({ name }) => expect(name).toBe('Examens'));
});

test('nobody follows a removed admin, nor whom he has made admin, by a version that comes in the moment of his removal', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , removed, listener, friend] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(removed), 'admin');
  await village.quiet();
  const old = stateOn(removed);
  await missing(group, listener, () => founder.removeGroupMember(chatId, idOf(removed)));
  // Reign and version are both driven 50 past the old state, and the friend's version goes one
  // reign further: an old reign of 3 gives 53 and 54, well beyond a single removal.
  const raised = { roles: { ...old.roles, [idOf(friend)]: 'admin' as const }, reign: old.reign! + 50 };
  const forged = await forge(removed, old, raised, old.version + 50);
  const versions = [stateOn(founder), forged, await forge(friend, forged, { reign: raised.reign + 1 })];
  const hear = (etat: (typeof versions)[number]) =>
    listener._receiveGroupSync(etat.signer, { kind: 'group-sync', action: 'state', groupId, etat });
  // All three are handed over without waiting in between, so that they meet while the first is
  // still being worked on. The founder's version has to be left whole, not merged with the others.
  await Promise.all(versions.map(hear));
  expect(stateOn(listener)).toEqual(versions[0]);
});
