import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

/** Ana has two friends called Nora, who do not know each other. */
let [ana, nora, other]: Visitor[] = [];
let [noraId, otherId]: string[] = [];
let groupId: string;
beforeAll(async () => {
  [ana, nora, other] = [
    await Visitor.arrive(browser, server),
    await Visitor.arrive(browser, server, PHONE),
    await Visitor.arrive(browser, server),
  ];
  await Promise.all([ana.signUp('Ana'), nora.signUp('Nora'), other.signUp('Nora')]);
  await introduce(ana, nora);
  await introduce(ana, other);
  [noraId, otherId] = [await nora.online(), await other.online()];
  const create = (memberIds: string[]) => kelvo.app.createGroupChat({ name: 'Classe', memberIds }).id;
  groupId = await ana.page.evaluate(create, [noraId, otherId]);
  for (const { page } of [nora, other]) await page.waitForFunction(id => kelvo.app.chats.has(id), groupId);
  await ana.page.evaluate(id => kelvo.ui!.openChat(id), groupId);
});

test('of two members with one name both are told, whichever was chosen', async () => {
  await ana!.page.locator('#composer-input').pressSequentially('Tu viens @no');
  await ana!.page.locator('.mention-suggestion').nth(1).click();
  await ana!.page.keyboard.type('?');
  await ana!.page.keyboard.press('Enter');
  for (const { page } of [nora!, other!]) {
    await page.locator('.row__mention').waitFor();
    await page.evaluate(id => kelvo.ui!.openChat(id), groupId);
    expect(await page.textContent('.mention.is-me')).toBe('@Nora');
  }
});

test('a shared contact is asked, accepts, and can be written to, all from the card', async () => {
  await ana!.page.evaluate(([chat, id]) => kelvo.app.sendContact(chat!, id!), [groupId, otherId]);
  const card = nora!.page.locator('.contact-card button');
  await card.getByText('Ajouter').click();
  await card.getByText('Annuler').waitFor();
  await other!.page.waitForFunction(id => kelvo.app.contacts.get(id!)?.incomingRequest, noraId);
  await other!.page.evaluate(id => kelvo.app.acceptContact(id!), noraId);
  await card.getByText('Écrire').click();
  await nora!.page.waitForFunction(id => kelvo.app.chats.get(kelvo.ui!.activeChatId!)?.peerId === id, otherId);
});

test('a link asks nobody but the own server, and without what it keeps for the page', async () => {
  const asked: [address: string, body: string | null][] = [];
  other!.page.on('request', request => asked.push([request.url(), request.postData()]));
  const text = 'https://ana:secret@page.invalid/cours#join=secret';
  await ana!.page.evaluate(([id, text]) => kelvo.app.sendText(id!, text!), [groupId, text]);
  const card = other!.page.locator('.lien-apercu');
  await card.locator('.lien-apercu__domaine', { hasText: 'page.invalid' }).waitFor();
  expect(await card.getAttribute('href')).toBe(text);
  expect(asked.filter(([address]) => !address.startsWith(server.url) && !address.startsWith('blob:'))).toEqual([]);
  expect(asked.filter(([address]) => address.endsWith('/api/lien-apercu')).map(([, body]) => body)).toEqual([
    JSON.stringify({ url: 'https://page.invalid/cours' }),
  ]);
  expect([ana!, nora!, other!].flatMap(({ complaints }) => complaints)).toEqual([]);
});
