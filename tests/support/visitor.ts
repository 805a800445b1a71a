import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { Browser, BrowserContextOptions, Page } from 'playwright';
import { PATIENCE } from './browser.ts';
import { eventually } from './eventually.ts';

export const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };

const axe = createRequire(import.meta.url).resolve('axe-core/axe.min.js');

/** What the application notes when an answer takes its time, as on a busy machine: it then sends or connects once more. */
const LATE = /^\[kelvo\] (envoi direct sans accusé|aucune réponse à l’authentification|liaison abandonnée|reprise immédiate)/;

/** Someone in front of the built application. `complaints` collects what a person who builds it would find in the console. */
export class Visitor {
  readonly page: Page;
  readonly complaints: string[] = [];

  constructor(page: Page) {
    this.page = page;
    page.on('pageerror', error => this.complaints.push(error.stack || error.message));
    page.on('console', message => {
      if (message.text().startsWith('Service Worker registration blocked')) return; // as the journey wants it
      if (['error', 'warning'].includes(message.type()) && !LATE.test(message.text())) this.complaints.push(message.text());
    });
  }

  /**
   * Without a background worker, unless the options allow it: it would download the whole application for each visitor, and hide from
   * `page.route` what it asks for.
   */
  static async arrive(
    browser: Browser,
    server: { url: string },
    options: BrowserContextOptions = {},
    path = '/',
  ): Promise<Visitor> {
    const calm: BrowserContextOptions = { permissions: ['notifications'], reducedMotion: 'reduce', serviceWorkers: 'block' };
    const context = await browser.newContext({ ...calm, ...options });
    context.setDefaultTimeout(PATIENCE);
    const visitor = new Visitor(await context.newPage());
    await visitor.page.goto(server.url + path);
    return visitor;
  }

  /** Creates an account on the entry screen and enters. */
  async signUp(name: string): Promise<string> {
    await fillIn(this.page, name);
    await this.page.click('#btn-start');
    return this.online();
  }

  /** Resolves with the account's id. */
  async online(): Promise<string> {
    await this.page.waitForFunction(() => globalThis.kelvo?.app.status === 'online');
    return this.page.evaluate(() => kelvo.app.me!.id);
  }

  /** On a device that is being linked: says that the account is the own one, and enters. Resolves with its id. */
  async takeAccount(): Promise<string> {
    await this.page.click('text=C’est mon compte');
    return this.online();
  }

  /** Presses Tab until an element that fits the selector has the focus. */
  async tabTo(selector: string, key = 'Tab'): Promise<void> {
    await this.page.waitForSelector(selector, { state: 'attached' });
    for (let step = 0; step < 40; step++) {
      await this.page.keyboard.press(key);
      if (await this.page.evaluate(selector => document.activeElement?.matches(selector), selector)) return;
    }
    throw new Error(`${selector} is out of reach`);
  }

  /**
   * The serious findings of an accessibility checker on what is shown, or those of the named rules alone. Initials on a person's
   * colour are fixed, and toasts are seen in passing.
   */
  async flaws(rules?: string[]): Promise<string[]> {
    await this.page.evaluate(await readFile(axe, 'utf8'));
    return this.page.evaluate(async rules => {
      await Promise.allSettled(document.getAnimations().map(({ finished }) => finished));
      const { violations } = await (globalThis as any).axe.run({ exclude: ['.avatar', '.toasts'] }, rules && { runOnly: rules });
      return violations
        .filter(({ impact }: any) => ['serious', 'critical'].includes(impact))
        .flatMap(({ id, nodes }: any) => nodes.map(({ target }: any) => `${id}: ${target.join(' ')}`));
    }, rules);
  }
}

/** Fills in the form of the entry screen and sends it. */
export async function fillIn(page: Page, name: string): Promise<void> {
  await page.fill('#create-name', name);
  await page.check('#create-age');
  await page.check('#create-terms');
  await page.click('#btn-create');
}

/** Makes two people contacts of each other. */
export async function introduce(one: Visitor, other: Visitor): Promise<void> {
  const [oneId, otherId] = [await one.online(), await other.online()];
  await one.page.evaluate(id => kelvo.app.requestContact(id), otherId);
  await other.page.waitForFunction(id => kelvo.app.contacts.get(id)?.incomingRequest, oneId);
  await other.page.evaluate(id => kelvo.app.acceptContact(id), oneId);
  await one.page.waitForFunction(id => kelvo.app.contacts.get(id)?.added, otherId);
}

/** Another device with the account of a page, which gives it all that was written. */
export async function linkDevice(browser: Browser, server: { url: string }, page: Page): Promise<Visitor> {
  const { secret, code } = await eventually(() => page.evaluate(() => kelvo.app.startPairing()));
  const visitor = await Visitor.arrive(browser, server, {}, `/#pair=${secret}`);
  await eventually(async () => {
    const { etat } = await page.evaluate(code => kelvo.app.pairState(code), code);
    if (etat !== 'rejoint') throw new Error(`the new device is not there: ${etat}`);
  });
  await page.evaluate(
    async ([code, secret]) => {
      await kelvo.app.authorizePairing(code);
      await kelvo.app.depositPairing(code, await kelvo.app.sealPairingArchive(secret));
    },
    [code, secret] as const,
  );
  await visitor.takeAccount();
  return visitor;
}
