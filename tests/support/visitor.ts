import type { Browser, BrowserContextOptions, Page } from 'playwright';
import type { TestServer } from './server.ts';

/** Someone in front of the built application. `complaints` collects what a person who builds it would find in the console. */
export class Visitor {
  readonly page: Page;
  readonly complaints: string[] = [];

  private constructor(page: Page) {
    this.page = page;
    page.on('pageerror', error => this.complaints.push(error.stack ?? error.message));
    page.on('console', message => {
      if (['error', 'warning'].includes(message.type())) this.complaints.push(message.text());
    });
  }

  static async arrive(browser: Browser, server: TestServer, options: BrowserContextOptions = {}, path = '/'): Promise<Visitor> {
    const context = await browser.newContext({ permissions: ['notifications'], ...options });
    const visitor = new Visitor(await context.newPage());
    await visitor.page.goto(server.url + path);
    return visitor;
  }

  /** Creates an account on the entry screen and enters. */
  async signUp(name: string): Promise<string> {
    const { page } = this;
    await page.fill('#create-name', name);
    await page.check('#create-age');
    await page.check('#create-terms');
    await page.click('#btn-create');
    await page.click('#btn-start');
    return this.online();
  }

  /** Resolves with the account's id. */
  async online(): Promise<string> {
    await this.page.waitForFunction(() => globalThis.kelvo?.app.status === 'online');
    return this.page.evaluate(() => kelvo.app.me!.id);
  }
}

/** Makes two people contacts of each other. */
export async function introduce(one: Visitor, other: Visitor): Promise<void> {
  const [oneId, otherId] = [await one.online(), await other.online()];
  await one.page.evaluate(id => kelvo.app.requestContact(id), otherId);
  await other.page.waitForFunction(id => kelvo.app.contacts.get(id)?.incomingRequest, oneId);
  await other.page.evaluate(id => kelvo.app.acceptContact(id), oneId);
  await one.page.waitForFunction(id => kelvo.app.contacts.get(id)?.added, otherId);
}
