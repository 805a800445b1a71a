import { expect, test, vi } from 'vitest';
import { forge, groupOn, idOf, missing, signedGroup } from '../../../../tests/support/village.ts';
import type { App } from '../store.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

test.each([
  ['a removed member of a group of four, by himself', 4, 0],
  ['a removed moderator, with two accounts that he had let in,', 6, 2],
])('%s does not give the group to an admin who was away for long', async (_who, count, letIn) => {
  const group = await signedGroup(count, { outsiders: letIn + 1 });
  const { people, village, chatId, groupId, founder, moderator: removed, stateOn } = group;
  const [, , absent, admin] = people as [App, App, App, App];
  const [invented, ...puppets] = people.slice(count) as [App, ...App[]];
  for (const one of [absent, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  await removed._ajouterMembres(groupOn(removed, groupId), puppets.map(idOf), { capacite: 'approve' });
  await village.quiet();
  for (const one of [invented, ...puppets]) absent.contacts.get(idOf(one))!.added = false;
  const old = stateOn(removed);
  await missing(group, absent, async () => {
    for (const one of [removed, ...puppets]) await admin.removeGroupMember(chatId, idOf(one));
  });
  village.leave(founder);
  const truth = stateOn(admin);
  absent._noteReturn();
  const tell = (from: App, etat: object) =>
    absent._receiveGroupSync(idOf(from), { kind: 'group-sync', action: 'state', groupId, etat: structuredClone(etat) } as never);
  await tell(admin, truth);
  expect(stateOn(absent)).toEqual(truth);
  const members = [...old.members.filter(id => id !== idOf(admin)), idOf(invented)];
  const etat = await forge(invented, old, {
    members,
    roles: Object.fromEntries(members.map(id => [id, 'admin' as const])),
    keys: { [idOf(invented)]: (await removed._empreinteDe(idOf(invented)))! },
    reign: old.reign! + 50,
  });
  for (const one of [removed, ...puppets]) await tell(one, etat);
  expect(stateOn(absent)).toEqual(truth);
});
