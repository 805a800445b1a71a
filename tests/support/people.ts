import type { Page } from 'playwright';
import type { App } from '../../src/core/store/store.ts';
import type { Account } from '../../src/core/store/types.ts';
import type { Lab } from './browser.ts';

declare global {
  /** In a page of `Someone`: the store. */
  var app: App;
}

/** One device of an account: a page with its own storage, whose store runs as in the application. */
export class Someone {
  readonly lab: Lab;
  readonly page: Page;
  me!: Account;

  private constructor(lab: Lab, page: Page) {
    this.lab = lab;
    this.page = page;
  }

  get id(): string {
    return this.me.id;
  }

  /** A new account, connected. */
  static async join(lab: Lab, name: string): Promise<Someone> {
    const someone = new Someone(lab, await lab.page());
    await someone.start();
    someone.me = await someone.page.evaluate(name => app.createAccount({ name, age18: true }), name);
    await someone.connect();
    return someone;
  }

  /** Another device of the same account, with its keys and nothing else. */
  async otherDevice(): Promise<Someone> {
    const device = new Someone(this.lab, await this.lab.page());
    device.me = this.me;
    await device.page.evaluate(async me => {
      const { db } = await load('/src/core/transport/db.ts');
      await db.kvSet('identity', me);
    }, this.me);
    await device.start();
    await device.connect();
    return device;
  }

  /** Another page of the same browser: it shares the storage. */
  async otherPage(): Promise<Someone> {
    const page = await this.page.context().newPage();
    await page.goto(this.page.url());
    const other = new Someone(this.lab, page);
    other.me = this.me;
    await other.start();
    await other.connect();
    return other;
  }

  private start(): Promise<void> {
    return this.page.evaluate(async () => {
      const { App } = await load('/src/core/store/store.ts');
      globalThis.app = new App();
      await app.init();
    });
  }

  /** Resolves when the device is online and has begun to read its mailbox. */
  async connect(): Promise<void> {
    await this.page.evaluate(() => app.connect().catch(() => {}));
    await this.page.waitForFunction(() => app.status === 'online');
  }

  /** Closes the page as a user does and opens it again on the same storage; `connect` brings it online. */
  async reload(connect = true): Promise<void> {
    await this.page.reload();
    await this.start();
    if (connect) await this.connect();
  }

  /** Whether direct links may carry what this device sends; by default they do. */
  direct(allowed: boolean): Promise<void> {
    return this.page.evaluate(allowed => {
      if (allowed) delete (app.peers as Partial<typeof app.peers>)!.send;
      else app.peers!.send = () => false;
    }, allowed);
  }

  /** Until the next reload, whatever arrives live comes 200 ms late and then twice. */
  late(): Promise<void> {
    return this.page.evaluate(() => {
      const take = Object.getPrototypeOf(app)._onEnvelope.bind(app);
      app._onEnvelope = async (...envelope) => {
        await new Promise(resolve => setTimeout(resolve, 200));
        await Promise.all([take(...envelope), take(...envelope)]);
      };
    });
  }

  send(to: Someone | string, text: string): Promise<string> {
    return this.page.evaluate(
      async ([to, text]) => {
        const chatId = to!.startsWith('grp_') ? to! : app._ensureDmChat(to!).id;
        return (await app.sendText(chatId, text!))!.id;
      },
      [typeof to === 'string' ? to : to.id, text],
    );
  }

  /** The conversation as this device shows it, one line a message. */
  conversation(chat: Someone | string): Promise<string[]> {
    return this.page.evaluate(
      async chat => {
        const chatId = chat.startsWith('grp_') ? chat : app._ensureDmChat(chat).id;
        const messages = await app.openChat(chatId);
        return messages.filter(({ system }) => !system).map(({ text, deleted }) => (deleted ? '(deleted)' : text));
      },
      typeof chat === 'string' ? chat : chat.id,
    );
  }

  state(msgId: string): Promise<string | undefined> {
    return this.page.evaluate(msgId => [...app.messages.values()].flat().find(({ id }) => id === msgId)?.state, msgId);
  }
}

/** Makes two people contacts of each other, by request and acceptance. */
export async function befriend(a: Someone, b: Someone): Promise<void> {
  await a.page.evaluate(id => app.requestContact(id), b.id);
  await b.page.waitForFunction(id => app.contacts.get(id)?.incomingRequest, a.id);
  await b.page.evaluate(id => app.acceptContact(id), a.id);
  await a.page.waitForFunction(id => app.contacts.get(id)?.added, b.id);
}
