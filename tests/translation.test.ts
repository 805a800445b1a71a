/*
 * Asks for translations of messages in a real browser, against one server that is given a
 * translation service and one that is not, and checks what the person sees and what the service
 * receives. `reader` brings a new visitor into a group with the given texts, `translate` asks
 * through the menu of a message, and `translationOf` finds what then stands with it. The tests
 * share the service and its list `asked`: a test that expects requests empties it, because another
 * compares it with an empty list. The last test leaves the service silent, so a test that needs
 * its answers has to run before that one.
 */
import type { Browser } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { openBrowser } from './support/browser.ts';
import { TestServer } from './support/server.ts';
import { TranslationService } from './support/translation-service.ts';
import { PHONE, Visitor } from './support/visitor.ts';

let service: TranslationService;
/**
 * Destructured from an empty list, both are undefined until `beforeAll` has run; hence the `!`
 * where tests use them and the `?.` in `afterAll`.
 */
let [server, plain]: TestServer[] = [];
let browser: Browser;
beforeAll(async () => {
  service = await TranslationService.start();
  // The service has to be up first, since its address is handed to `server`. The two servers do
  // not need each other and start side by side.
  [server, plain] = await Promise.all([
    TestServer.start({ KELVA_TRANSLATE_URL: service.url, KELVA_TRANSLATE_KEY: 'clé' }),
    TestServer.start(),
  ]);
  browser = await openBrowser();
});
afterAll(async () => {
  await browser?.close();
  await Promise.all([server?.stop(), plain?.stop()]);
  service?.close();
});

/**
 * With `own` the browser keeps the `Translator` it has, `none` leaves it undefined, and `good`
 * puts one there that is available at once and appends " [ici]".
 */
type Device = { translator: 'own' | 'none' | 'good' };

/** Somebody who reads French, with English messages in front of them. */
async function reader(at: TestServer, { translator }: Device, texts: string[], options = {}): Promise<Visitor> {
  const visitor = await Visitor.arrive(browser, at, options);
  const { page } = visitor;
  if (translator !== 'own') {
    // An init script runs only in documents that load after it was added, and `arrive` has loaded
    // one already: without the reload below, the page would keep the browser's own `Translator`.
    await page.addInitScript(isGood => {
      const translate = async (text: string) => `${text} [ici]`;
      const standIn = { availability: async () => 'available', create: async () => ({ translate }) };
      Object.defineProperty(globalThis, 'Translator', { value: isGood ? standIn : undefined });
    }, translator === 'good');
    await page.reload();
  }
  await visitor.signUp('Ana');
  await page.evaluate(async texts => {
    const { id } = kelvo.app.createGroupChat({ name: 'Classe', memberIds: [] });
    // Each text is awaited before the next, which keeps them in the order of the list.
    for (const text of texts) await kelvo.app.sendText(id, text);
    await kelvo.ui!.openChat(id);
  }, texts);
  return visitor;
}

/**
 * Part of the text is enough, so "See you" finds "See you tomorrow". It has to fit a single
 * message: Playwright refuses to act on a locator that finds two.
 */
const messageOf = ({ page }: Visitor, text: string) => page.locator('.msg', { hasText: text });
async function translate(visitor: Visitor, text: string): Promise<void> {
  await messageOf(visitor, text).locator('.msg__more').focus();
  await visitor.page.keyboard.press('Enter');
  await visitor.page.getByText('Traduire', { exact: true }).click();
}
const translationOf = (visitor: Visitor, text: string) => messageOf(visitor, text).locator('.traduction');

test('no text is sent without a yes, and one yes is enough; Chromium’s translator without its model holds nobody up', async () => {
  const ana = await reader(server!, { translator: 'own' }, ['See you tomorrow', 'The exam is today', 'Bonjour'], PHONE);
  const { page } = ana;
  const question = page.getByRole('dialog', { name: 'Traduire ce message' });
  await translate(ana, 'See you');
  await translationOf(ana, 'See you').getByText('Traduction…').waitFor();
  await translate(ana, 'See you'); // nothing more than the first
  await question.getByText('anglais → français').waitFor();
  expect(await ana.flaws()).toEqual([]);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('.traduction').count()).toBe(0);
  await translate(ana, 'See you');
  await question.getByText('Annuler').click();
  // Escape and "Annuler" both count as a no: neither shows an error, and up to here the service
  // has received nothing.
  expect([await page.locator('.toast--error').count(), service.asked]).toEqual([0, []]);

  await translate(ana, 'See you');
  await question.getByRole('button', { name: 'Traduire' }).click();
  await translationOf(ana, 'See you').getByText('Traduit par le serveur de l’établissement').waitFor();
  // No question is answered this time; the yes to the first message holds for the second.
  await translate(ana, 'The exam');
  await translationOf(ana, 'The exam').getByText('The exam is today [fr]').waitFor();
  // `splice(0)` hands over the two requests and empties the list, so the check at the end sees
  // only what was sent after this point, "Bonjour" included.
  expect(service.asked.splice(0)).toEqual(
    ['See you tomorrow', 'The exam is today'].map(q => {
      return { path: '/translate', q, source: 'en', target: 'fr', format: 'text', api_key: 'clé' };
    }),
  );
  expect(await ana.flaws()).toEqual([]);

  await translate(ana, 'Bonjour');
  await page.getByText('Message déjà dans la langue cible.').waitFor();
  await translationOf(ana, 'The exam').getByText('Masquer la traduction').click();
  await expect.poll(() => page.locator('.traduction').allTextContents()).toHaveLength(1);
  // The translation still on show belongs to "See you tomorrow". Once the message says something
  // else, it must not stay under the new words.
  await page.evaluate(() => {
    const [chatId, messages] = [...kelvo.app.messages][0]!;
    return kelvo.app.editMessage(chatId, messages.find(({ text }) => text.startsWith('See'))!.id, 'See you on Monday');
  });
  await expect.poll(() => page.locator('.traduction').count()).toBe(0);

  // What was translated once comes back at once, also without a network; the rest says why not
  await page.context().setOffline(true);
  await translate(ana, 'The exam');
  await translationOf(ana, 'The exam').getByText('[fr]').waitFor();
  // The edited text was never translated. The earlier answer belonged to the old wording, so this
  // one needs the network and ends in the notice.
  await translate(ana, 'Monday');
  await page.getByText('Traduction impossible.').waitFor();
  expect(service.asked).toEqual([]);
  expect(ana.complaints.filter(line => !line.includes('ERR_INTERNET_DISCONNECTED'))).toEqual([]);
});

test('where nobody translates, people are told so and asked for nothing', async () => {
  const ana = await reader(plain!, { translator: 'none' }, ['See you tomorrow']);
  await translate(ana, 'See you');
  await ana.page.getByText('La traduction n’est pas configurée sur ce serveur.').waitFor();
  // Neither a translation nor a dialog is left: the question about sending the text is pointless
  // where nobody could answer.
  await expect.poll(() => ana.page.locator('.traduction, .modal').count()).toBe(0);
  expect(ana.complaints).toEqual([]);
});

test('a device that translates by itself asks nobody', async () => {
  const ana = await reader(server!, { translator: 'good' }, ['See you tomorrow']);
  await translate(ana, 'See you');
  await translationOf(ana, 'See you').getByText('Traduit sur cet appareil').waitFor();
  // Asking again while the translation is on show takes it away.
  await translate(ana, 'See you');
  await expect.poll(() => ana.page.locator('.traduction').count()).toBe(0);
  expect([service.asked, ana.complaints]).toEqual([[], []]);
});

test('a service that does not answer is given up, and the person told', async () => {
  const ana = await reader(server!, { translator: 'none' }, ['See you tomorrow']);
  service.mood = 'silent';
  await translate(ana, 'See you');
  await ana.page.getByRole('dialog').getByRole('button', { name: 'Traduire' }).click();
  await ana.page.getByText('Traduction impossible.').waitFor();
  await expect.poll(() => ana.page.locator('.traduction').count()).toBe(0);
  // One entry shows that the request did arrive and that it was not repeated before the person was
  // told.
  expect(service.asked.splice(0)).toHaveLength(1);
});
