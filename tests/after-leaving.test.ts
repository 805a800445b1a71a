/*
 * Checks that a group admin with an outdated member list cannot pull somebody back into a group he
 * has left. Ana creates the group and makes Noé an admin, Noé is kept from hearing that Lou
 * leaves, and then Noé changes the group and writes in it. In the end Ana and Noé must agree on
 * two members, and Lou must have noticed nothing.
 */
import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { lab } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

test('an admin who is no contact and has not heard that somebody left does not bring him back, nor notify him', async () => {
  const [ana, noe, lou] = (await Promise.all(['Ana', 'Noé', 'Lou'].map(name => Someone.join(lab, name)))) as [
    Someone,
    Someone,
    Someone,
  ];
  await befriend(ana, noe);
  await befriend(ana, lou);
  const chatId = await ana.page.evaluate(ids => app.createGroupChat({ name: 'Classe', memberIds: ids }).id, [noe.id, lou.id]);
  for (const { page } of [noe, lou]) await page.waitForFunction(id => app.chats.has(id), chatId);
  await ana.page.evaluate(chatId => app.activerEtatV2(chatId), chatId);
  await ana.page.evaluate(([chatId, id]) => app.setRole(chatId!, id!, 'admin'), [chatId, noe.id]);
  for (const { page } of [noe, lou]) await page.waitForFunction(id => app.chats.get(id)?.admins?.length === 2, chatId);
  // Makes Noé deaf to group updates and keeps the real method aside so that it can be put back
  // later.
  await noe.page.evaluate(() => {
    Object.assign(globalThis, { hear: app._receiveGroupSync });
    app._receiveGroupSync = async () => {};
  });
  await lou.page.evaluate(chatId => app.leaveGroup(chatId), chatId);
  await ana.page.waitForFunction(id => app.chats.get(id)!.members.length === 2, chatId);
  // Recording starts after Lou has left, so what it collects comes from the others.
  await lou.page.evaluate(() => {
    Object.assign(globalThis, { shown: [] });
    for (const event of ['message', 'chats'] as const)
      app.addEventListener(event, () => (globalThis as any).shown.push([event, app.chats.size]));
  });
  // There is no condition to wait for here; the pause lets the news of the departure reach Noé
  // while he still ignores it.
  await new Promise(resolve => setTimeout(resolve, 1000));
  await noe.page.evaluate(async chatId => {
    // Hearing is restored just before the renames, so Noé starts them with a member list that
    // still includes Lou.
    app._receiveGroupSync = (globalThis as any).hear;
    for (const name of ['A', 'B', 'C']) await app.renameGroup(chatId, name);
  }, chatId);
  await noe.send(chatId, 'bonjour');
  await ana.page.waitForFunction(id => app.chats.get(id)!.name === 'C', chatId);
  await ana.send(chatId, 'salut');
  for (const one of [ana, noe]) {
    await eventually(async () =>
      expect(await one.page.evaluate(id => app.chats.get(id)!.members.toSorted(), chatId)).toEqual([ana.id, noe.id].sort()),
    );
  }
  expect(await lou.page.evaluate(id => [app.chats.has(id), (globalThis as any).shown], chatId)).toEqual([false, []]);
});
