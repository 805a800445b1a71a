/*
 * Runs group polls on four devices belonging to three people and checks that all of them arrive at
 * the same counts. The group, the browser and the visitors are set up once and shared, so the
 * tests add their cards to the same conversation and find them by title. Votes are cast through
 * the buttons on the cards, and agree then polls every device until the displayed counts match.
 * Ana's two devices must count as one voter throughout.
 */
import type { Browser, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { openBrowser } from './support/browser.ts';
import { eventually } from './support/eventually.ts';
import { TestServer } from './support/server.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

const PASSWORD = 'trois petits mots';

let server: TestServer;
let browser: Browser;
let [phone, laptop, bo, cleo]: Visitor[] = [];
let groupId: string;

const openGroup = async ({ page }: Visitor) => {
  // The group reaches the other devices over the network, so opening it has to wait until the app
  // knows its id.
  await page.waitForFunction(id => kelvo.app.chats.has(id), groupId);
  await page.evaluate(id => kelvo.ui!.openChat(id), groupId);
};

/** Ana has a phone and a laptop, and a group with Bo and Cleo, which is open on all four devices. */
beforeAll(async () => {
  server = await TestServer.start();
  browser = await openBrowser();
  const devices = [PHONE, {}, {}, {}].map(options => Visitor.arrive(browser, server, options));
  [phone, laptop, bo, cleo] = (await Promise.all(devices)) as [Visitor, Visitor, Visitor, Visitor];
  await Promise.all([phone.signUp('Ana'), bo.signUp('Bo'), cleo.signUp('Cleo')]);
  await Promise.all([introduce(phone, bo), introduce(phone, cleo)]);
  // The laptop does not sign up: it becomes Ana's second device by restoring the phone's backup.
  // The group is created afterwards, so the backup cannot contain it and the laptop has to learn
  // of it from the network.
  const backup = await phone.page.evaluate(async password => JSON.stringify(await kelvo.app.exportBackup(password)), PASSWORD);
  const { page } = laptop;
  await page.click('[data-tab=restore]');
  await page.setInputFiles('#restore-file', { name: 'a.kelvo.json', mimeType: 'application/json', buffer: Buffer.from(backup) });
  await page.fill('#restore-password', PASSWORD);
  await page.click('#form-restore [type=submit]');
  await laptop.online();

  const ids = [await bo.online(), await cleo.online()];
  groupId = await phone.page.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Classe', memberIds }).id, ids);
  await phone.page.evaluate(id => kelvo.app.sendText(id, 'Bonjour'), groupId);
  await Promise.all([phone, laptop, bo, cleo].map(openGroup));
});
afterAll(async () => {
  await browser?.close();
  await server?.stop();
});

/** Opens a tool of the group as its menu offers it. */
async function tool(page: Page, name: string): Promise<void> {
  await page.click('#btn-chat-info');
  await page.click('text=Tous les outils…');
  await page.getByRole('dialog').getByText(name, { exact: true }).click();
}

async function ask({ page }: Visitor, question: string, options: string[], isAnonymous = false): Promise<void> {
  await tool(page, 'Sondage');
  await page.getByLabel('Question').fill(question);
  for (const [at, option] of options.entries()) {
    // The form starts with two option fields, reached by their labels 'Options 1' and 'Options 2'.
    // From the third on, a field must be added first: three options mean one click.
    if (at > 1) await page.click('text=Ajouter une option');
    else await page.getByLabel(`Options ${at + 1}`).focus();
    await page.keyboard.type(option); // a new one has the focus
  }
  if (isAnonymous) await page.getByLabel('Sondage anonyme').check();
  await page.click('text=Créer le sondage');
}

const cardOf = ({ page }: Visitor, title: string) => page.locator('.card', { hasText: title });
const choose = (visitor: Visitor, title: string, option: string) =>
  cardOf(visitor, title).locator('button', { hasText: option }).click();
/** What every device shows of a card's options in the end. */
const agree = (title: string, counts: string[]) =>
  eventually(async () => {
    // Reads all four devices anew on each attempt and compares them together, so a single one
    // lagging behind makes the whole attempt fail and be repeated.
    const shown = [phone!, laptop!, bo!, cleo!].map(visitor =>
      cardOf(visitor, title).locator('.card-choice__count').allTextContents(),
    );
    expect(await Promise.all(shown)).toEqual(Array(4).fill(counts));
  });

test('a public poll: everybody votes, changes, one without network, and all devices count the same', async () => {
  await ask(bo!, 'Quel chapitre ?', ['Un', 'Deux', 'Trois']);
  await choose(phone!, 'Quel chapitre', 'Un');
  await choose(bo!, 'Quel chapitre', 'Un');
  await agree('Quel chapitre', ['2 · 100%', '0 · 0%', '0 · 0%']);
  await cleo!.page.context().setOffline(true);
  await choose(cleo!, 'Quel chapitre', 'Deux');
  // Offline, Cleo's own vote must show at once: with Ana and Bo on 'Un', hers is one of three,
  // 33%.
  await cardOf(cleo!, 'Quel chapitre').getByText('1 · 33%').waitFor();
  await choose(laptop!, 'Quel chapitre', 'Deux');
  await cleo!.page.context().setOffline(false);
  // Ana's laptop moved the vote cast on her phone, so 'Un' keeps only Bo's while 'Deux' has Ana's
  // and Cleo's: 1 and 2 of 3. Had her devices counted separately, there would be four votes.
  await agree('Quel chapitre', ['1 · 33%', '2 · 67%', '0 · 0%']);
  await cardOf(bo!, 'Quel chapitre').getByText('Clôturer').click();
  for (const visitor of [phone!, laptop!, cleo!]) await cardOf(visitor, 'Quel chapitre').getByText('Sondage clôturé').waitFor();
});

test('an anonymous poll: two devices of its author publish one result, and nobody else holds a ballot', async () => {
  await ask(phone!, 'Qui vient ?', ['Moi', 'Personne'], true);
  await choose(phone!, 'Qui vient', 'Moi');
  await choose(bo!, 'Qui vient', 'Moi');
  await choose(cleo!, 'Qui vient', 'Moi');
  await agree('Qui vient', ['3 · 100%', '0 · 0%']);
  await choose(laptop!, 'Qui vient', 'Personne');
  await choose(bo!, 'Qui vient', 'Personne');
  // Ana changed her mind on the laptop and Bo on his device, which leaves Cleo alone on 'Moi': 1
  // of 3 against 2 of 3.
  await agree('Qui vient', ['1 · 33%', '2 · 67%']);
  // Gives the number of ballots held for each poll in the group's private store, and an empty list
  // where the device holds none.
  const held = ({ page }: Visitor) =>
    page.evaluate(
      id => Object.values(kelvo.app.chats.get(id)!.ballotsPrives ?? {}).map(ballots => Object.keys(ballots).length),
      groupId,
    );
  // Both of the author's devices hold the three ballots of this one poll. Bo and Cleo took part
  // but must have nothing stored, not even an empty entry. The public poll adds no entry either.
  await eventually(async () => expect(await Promise.all([phone!, laptop!, bo!, cleo!].map(held))).toEqual([[3], [3], [], []]));
  // Closed where it was not asked
  await cardOf(laptop!, 'Qui vient').getByText('Clôturer').click();
  // The laptop closes a poll that was created on the phone, and the closing must reach the phone
  // as well as the other members.
  for (const visitor of [phone!, bo!, cleo!]) await cardOf(visitor, 'Qui vient').getByText('Sondage clôturé').waitFor();
  await agree('Qui vient', ['1 · 33%', '2 · 67%']);
});

test('a date: proposed, ticked while others write, saved once, and the same after a reload', async () => {
  await tool(bo!.page, 'Sondage de disponibilité');
  await bo!.page.getByLabel('Titre').fill('Réunion');
  await bo!.page.click('text=Créer le sondage');
  const slot = (visitor: Visitor, n: number) => cardOf(visitor, 'Réunion').locator('.dispo__creneau').nth(n);
  // The second slot is ticked but not saved yet. The message that arrives next changes the
  // conversation on screen, and the tick must outlive that, or saving would send an empty answer.
  await slot(phone!, 1).click();
  await bo!.page.evaluate(id => kelvo.app.sendText(id, 'Alors ?'), groupId);
  await phone!.page.getByText('Alors').last().waitFor();
  await cardOf(phone!, 'Réunion').getByText('Enregistrer').click();
  await agree('Réunion', ['0 disponible(s)', '1 disponible(s)']);
  await cleo!.page.reload();
  await cleo!.online();
  // The reload closed the conversation, so it must be opened again before the card can be found.
  await openGroup(cleo!);
  await slot(cleo!, 0).click();
  await slot(cleo!, 1).click();
  await cardOf(cleo!, 'Réunion').getByText('Enregistrer').click();
  // Cleo ticks both slots, so the first goes from 0 to 1 and the second, already chosen by Ana,
  // from 1 to 2.
  await agree('Réunion', ['1 disponible(s)', '2 disponible(s)']);
  expect(await cardOf(laptop!, 'Réunion').locator('button.btn').count()).toBe(0); // answered on the phone
  expect([phone!, laptop!, bo!].flatMap(({ complaints }) => complaints)).toEqual([]);
});
