import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Lab } from './support/browser.ts';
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

test('two pages of one browser show the same, and neither undoes what the other has changed', async () => {
  const first = await Someone.join(lab, 'Ana');
  const noe = await Someone.join(lab, 'Noé');
  await befriend(first, noe);
  await first.send(noe, 'one');
  const second = await first.otherPage();
  const chatId = await second.page.evaluate(id => app._ensureDmChat(id).id, noe.id);
  expect(await second.conversation(noe)).toEqual(['one']);

  const state = (page: Someone) =>
    page.page.evaluate(chatId => {
      const { archived, etiquette, unread } = app.chats.get(chatId)!;
      return [app.settings.theme, archived, etiquette, unread, app.contacts.size];
    }, chatId);
  const changed = ['dark', true, 'travail', 0, 1];
  await first.page.evaluate(async chatId => {
    await app.saveSettings({ theme: 'dark' });
    await app.archiveChat(chatId);
    await app.etiqueterChat(chatId, 'travail');
  }, chatId);
  await vi.waitFor(async () => expect(await state(second)).toEqual(changed));

  await second.send(noe, 'two');
  await second.page.evaluate(() => app.saveSettings({ compact: true }));
  await second.page.evaluate(chatId => app.setActiveChat(chatId), chatId);
  await noe.send(first, 'three');
  for (const page of [first, second]) {
    await vi.waitFor(async () => expect(await page.conversation(noe)).toEqual(['one', 'two', 'three']), 5000);
    await vi.waitFor(async () => expect(await state(page)).toEqual(changed));
  }
  await first.reload();
  expect(await state(first)).toEqual(changed);

  await first.page.evaluate(chatId => app.deleteChat(chatId), chatId);
  await vi.waitFor(async () => expect(await second.page.evaluate(() => app.chats.size)).toBe(0));
  const signedOut = second.page.waitForEvent('load');
  await first.page.evaluate(() => app.logout());
  await signedOut;
});
