import { afterAll, beforeAll, expect, test } from 'vitest';
import { Lab } from './support/browser.ts';
import { eventually } from './support/eventually.ts';
import { befriend, Someone } from './support/people.ts';
import { TestServer } from './support/server.ts';

let server: TestServer;
let lab: Lab;
beforeAll(async () => {
  server = await TestServer.start();
  lab = await Lab.open(server);
});
afterAll(async () => {
  await lab?.close();
  await server?.stop();
});

const groupOn = ({ page }: Someone, chatId: string) =>
  page.evaluate(chatId => {
    const { state, members = [] } = app.chats.get(chatId) ?? {};
    return { version: state?.version, members: [...members].sort() };
  }, chatId);

test('a group with roles: someone comes in through a member who knows him alone, and is thrown out again', async () => {
  const [ana, noe, lou, max] = (await Promise.all(['Ana', 'Noé', 'Lou', 'Max'].map(name => Someone.join(lab, name)))) as [
    Someone,
    Someone,
    Someone,
    Someone,
  ];
  await befriend(ana, noe);
  await befriend(ana, lou);
  await befriend(lou, max);
  const chatId = await ana.page.evaluate(ids => app.createGroupChat({ name: 'Classe', memberIds: ids }).id, [noe.id, lou.id]);
  const isThere = ({ page }: Someone) => page.waitForFunction(id => app.chats.has(id), chatId);
  await Promise.all([noe, lou].map(isThere));
  await ana.page.evaluate(chatId => app.activerEtatV2(chatId), chatId);
  await ana.page.evaluate(([chatId, id]) => app.setRole(chatId!, id!, 'moderator'), [chatId, noe.id]);
  const members = [ana, noe, lou].map(({ id }) => id).sort();
  for (const one of [ana, noe, lou])
    await eventually(async () => expect(await groupOn(one, chatId)).toEqual({ version: 2, members }));

  // A device that has the account's keys and nothing else hears of the group by a message.
  const laptop = await ana.otherDevice();
  await noe.send(chatId, 'bonjour');
  await eventually(async () => expect(await groupOn(laptop, chatId)).toEqual({ version: 2, members }));

  const jeton = await lou.page.evaluate(chatId => app.creerJetonInvitation(chatId, { duree: '30min' }), chatId);
  const ask = ([groupId, inviterId, jeton]: string[]) => app.requestJoinGroup(groupId!, inviterId!, jeton!);
  expect(await max.page.evaluate(ask, [chatId.slice(4), lou.id, jeton])).toEqual({ state: 'sent' });
  await noe.page.waitForFunction(() => app.pendingJoinRequestsCount() === 1);
  expect(await lou.page.evaluate(() => app.pendingJoinRequestsCount())).toBe(0);
  await noe.page.evaluate(chatId => app.approuverAdhesion(chatId, app.pendingJoinRequests()[0]!.requestId), chatId);
  const everybody = [ana, laptop, noe, lou, max];
  const all = [...members, max.id].sort();
  for (const one of everybody)
    await eventually(async () => expect(await groupOn(one, chatId)).toEqual({ version: 3, members: all }));
  await max.send(chatId, 'me voilà');
  for (const one of everybody) await eventually(async () => expect(await one.conversation(chatId)).toContain('me voilà'));

  await laptop.page.evaluate(([chatId, id]) => app.removeGroupMember(chatId!, id!), [chatId, max.id]);
  await eventually(async () => expect(await groupOn(noe, chatId)).toEqual({ version: 4, members }));
  await max.send(chatId, 'encore là');
  await lou.page.evaluate(() => app.net!.disconnect());
  await lou.page.evaluate(chatId => app.leaveGroup(chatId), chatId);
  await lou.reload();
  const rest = [ana.id, noe.id].sort();
  for (const one of [ana, laptop, noe]) {
    await eventually(async () => expect((await groupOn(one, chatId)).members).toEqual(rest));
    expect(await one.conversation(chatId)).not.toContain('encore là');
  }
  await noe.reload();
  expect((await groupOn(noe, chatId)).members).toEqual(rest);
});
