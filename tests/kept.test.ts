/*
 * Checks two things that a person keeps for later, bookmarked messages and quick replies, through
 * the settings and the composer. One page and one account serve both tests: the setup founds the
 * groups Club, filled with a hundred messages, and Autre, which stays empty. The helpers find
 * buttons, settings and chats by their visible names, so those names have to stay unique.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { Visitor } from './support/visitor.ts';

let page: Page;
beforeAll(async () => {
  const ana = await Visitor.arrive(browser, server);
  ({ page } = ana);
  await ana.signUp('Ana');
  await page.evaluate(async () => {
    const { id } = kelvo.app.createGroupChat({ name: 'Club', memberIds: [] });
    await kelvo.ui!.openChat(id);
    // Sent one after the other, which keeps the numbers in order. The hundred make the list long
    // enough that finding number 61 again takes scrolling.
    for (let n = 1; n <= 100; n++) await kelvo.app.sendText(id, `Question ${n} : où est la gare ?`);
    kelvo.app.createGroupChat({ name: 'Autre', memberIds: [] });
  });
});

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const setting = async (name: string) => {
  await page.click('[data-nav="settings"]');
  await page.locator('.settings-item', { hasText: name }).click();
};
const openChat = (name: string) =>
  page.evaluate(name => kelvo.ui!.openChat([...kelvo.app.chats.values()].find(chat => chat.name === name)!.id), name);

test('a message is marked, and found again from the settings', async () => {
  // The colon belongs to the search, which matches parts of a text. A locator looks anew at each
  // use, so this one still serves after the chat has been left and opened again.
  const first = page.locator('#messages .msg', { hasText: 'Question 61 :' });
  await first.scrollIntoViewIfNeeded();
  await first.hover();
  await first.getByTitle('Plus d’actions').click();
  await press('Enregistrer dans les signets');
  await page.getByText('Ajouté aux signets').waitFor();
  // Away from Club first, so that the bookmark has to open the chat as well as find the message.
  await openChat('Autre');
  await setting('Signets');
  await page.locator('.kept__open', { hasText: 'Question 61' }).click();
  await first.waitFor();
  // Any overlap with the window's height is enough; the message need not be whole.
  const isInSight = (element: Element) => {
    const { top, bottom } = element.getBoundingClientRect();
    return top < innerHeight && bottom > 0;
  };
  await expect.poll(() => first.evaluate(isInSight)).toBe(true);
});

test('a quick reply takes the place of what is written, and undo brings that back', async () => {
  await setting('Réponses rapides');
  await press('Nouvelle réponse');
  await page.keyboard.type('Accueil');
  await page.keyboard.press('Tab');
  // The placeholder is typed as it stands and filled in on use: in the chat Club it becomes
  // "Bonjour Club !".
  await page.keyboard.type('Bonjour {nom} !');
  await press('Enregistrer');
  await page.locator('.kept__row', { hasText: 'Accueil' }).waitFor();
  await page.keyboard.press('Escape');

  await openChat('Club');
  await page.click('#composer-input');
  await page.keyboard.type('Ce que je disais');
  await press('Joindre');
  await page.locator('.attach-menu__item', { hasText: 'Réponses rapides' }).click();
  await page.locator('.kept__row', { hasText: 'Accueil' }).click();
  const written = () => page.inputValue('#composer-input');
  await expect.poll(written).toBe('Bonjour Club !');
  // The draft has to follow too, or the chat would keep the text that was replaced.
  await expect.poll(() => page.evaluate(() => kelvo.app.chats.get(kelvo.ui!.chat!.chatId!)!.draft)).toBe('Bonjour Club !');
  // A single undo must bring back the whole former text, so the insertion has to be one step in
  // the field's history.
  await page.keyboard.press('Control+z');
  expect(await written()).toBe('Ce que je disais');
});
