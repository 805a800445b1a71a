/*
 * Plays a meeting among three members of one group and checks that their pages agree on it. A
 * server and a browser of its own are started first, then the visitors arrive, Ana gets to know
 * both others and creates the group, and each opens it. The single test then lets the three write
 * from their own pages: attendance, a decision, an action that becomes a task. It ends with a
 * reload, after which the task and the minutes must still be there.
 */
import type { Browser } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { openBrowser } from './support/browser.ts';
import { eventually } from './support/eventually.ts';
import { TestServer } from './support/server.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let server: TestServer;
let browser: Browser;
/**
 * Destructuring an empty array leaves the three undefined until beforeAll has run, which is why
 * the test below asserts them with an exclamation mark.
 */
let [ana, bo, cleo]: Visitor[] = [];
let groupId: string;

/**
 * A member learns of the group through a message from Ana, so the chat may not exist yet on that
 * page. Opening waits until it does.
 */
const openGroup = async ({ page }: Visitor) => {
  await page.waitForFunction(id => kelvo.app.chats.has(id), groupId);
  await page.evaluate(id => kelvo.ui!.openChat(id), groupId);
};

/** Ana, Bo and Cleo have their group open. */
beforeAll(async () => {
  server = await TestServer.start();
  browser = await openBrowser();
  [ana, bo, cleo] = [
    await Visitor.arrive(browser, server, PHONE),
    await Visitor.arrive(browser, server),
    await Visitor.arrive(browser, server),
  ];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo'), cleo.signUp('Cleo')]);
  // Bo and Cleo are not introduced to each other; what they have in common is the group.
  for (const friend of [bo, cleo]) await introduce(ana, friend);
  const ids = [await bo.online(), await cleo.online()];
  groupId = await ana.page.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Classe', memberIds }).id, ids);
  await ana.page.evaluate(id => kelvo.app.sendText(id, 'Bonjour'), groupId);
  for (const visitor of [ana, bo, cleo]) await openGroup(visitor);
});
afterAll(async () => {
  // The question marks count when beforeAll failed halfway: what was never started is skipped, and
  // the first error stays the one that is reported. The pages go before the server they talk to.
  await browser?.close();
  await server?.stop();
});

const meeting = ({ page }: Visitor) => page.locator('.reunion');
const task = ({ page }: Visitor) => page.locator('.tache');

test('a meeting is called, attended and written down, and its task is done: everybody reads the same, also after a reload', async () => {
  const everybody = [ana!, bo!, cleo!];
  await ana!.page.click('#btn-chat-info');
  await ana!.page.click('text=Tous les outils…');
  await ana!.page.getByRole('dialog').getByText('Réunion', { exact: true }).click();
  await ana!.page.getByLabel('Intitulé').fill('Point hebdo');
  // Two points with an empty line between them; both must turn up in the minutes.
  await ana!.page.getByLabel('Ordre du jour').fill('Budget\n\nSalle');
  await ana!.page.click('text=Créer la réunion');

  await meeting(bo!).getByRole('button', { name: 'Je suis présent' }).click();
  await meeting(cleo!).getByRole('button', { name: 'En retard' }).click();
  await meeting(cleo!).getByText('Ajouter une décision').click();
  // The tags are typed as plain text and must be read as such: the checks look for the literal
  // characters, which would be gone if the page took them for markup.
  await cleo!.page.getByLabel('Décision', { exact: true }).last().fill('On garde <b>la salle</b>');
  await cleo!.page.keyboard.press('Enter');
  await meeting(bo!).getByText('Créer une action').click();
  await bo!.page.getByLabel('Intitulé').fill('Préparer le devis');
  await bo!.page.click('text=Créer la tâche');
  for (const visitor of everybody) {
    // Each page must show the entries of the other two as well as its own: Bo is the one present,
    // Cleo the one who is late.
    for (const words of ['Présents · 1', 'En retard · 1', 'On garde <b>la salle</b>', 'Préparer le devis']) {
      await meeting(visitor).getByText(words).waitFor();
    }
  }

  // Bo's clock is an hour ahead when he changes the task: the next press counts all the same
  const shiftClock = (by: number) =>
    bo!.page.evaluate(by => {
      const now = Date.now;
      Date.now = () => now() + by;
    }, by);
  await shiftClock(3_600_000);
  await task(bo!).getByRole('button', { name: 'À faire' }).click();
  await task(bo!).getByRole('button', { name: 'En cours' }).waitFor();
  await shiftClock(-3_600_000);
  // This press carries an earlier time than Bo's change and must still win. The click waits until
  // Ana's page shows 'En cours', so she builds on his change, and the task moves on to 'Terminé'.
  await task(ana!).getByRole('button', { name: 'En cours' }).click();
  for (const visitor of everybody) await task(visitor).getByRole('button', { name: 'Terminé' }).waitFor();

  await cleo!.page.reload();
  await cleo!.online();
  await openGroup(cleo!);
  await task(cleo!).getByText('Voir toutes les tâches').click();
  await cleo!.page.locator('.task-column[data-etat="termine"]').getByText('Préparer le devis').waitFor();
  await cleo!.page.keyboard.press('Escape');
  await meeting(cleo!).getByText('Compte rendu').click();
  const minutes = cleo!.page.getByRole('dialog', { name: 'Compte rendu' });
  // Seen from Cleo's page, so she is 'Moi' herself. allTextContents reads once without waiting,
  // hence the repetition until the minutes are complete.
  await eventually(async () =>
    expect(await minutes.locator('li, article p').allTextContents()).toEqual(
      expect.arrayContaining(['Ana', 'Bo', 'Moi', 'Budget', 'Salle', 'On garde <b>la salle</b>']),
    ),
  );
  expect(everybody.flatMap(({ complaints }) => complaints)).toEqual([]);
});
