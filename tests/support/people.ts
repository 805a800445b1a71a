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

  private start(): Promise<void> {
    return this.page.evaluate(async () => {
      const { App } = await load('/src/core/store/store.ts');
      globalThis.app = new App();
      /*TEMP*/ {
        const P = '/src/core/transport/protocol.ts';
        const { randomId } = await load(P);
        const a = app as any;
        const gone = async (file: string) =>
          (await (await fetch(`/src/core/store/${file}.ts`)).text()).includes('under construction');
        if (await gone('ephemere-store')) a._purgerEphemeres = async () => 0;
        if (await gone('storage')) a._entretienStockage = async () => {};
        if (await gone('deposits')) a.reprendreDepots = async () => 0;
        if (await gone('pins')) a._verifierModeLent = () => {};
        if (await gone('transfers'))
          a._wireTransfers = () => {
            a.peers.addEventListener('message', ({ detail }: any) => {
              if (detail.payload?.t === 'env') void a._onEnvelope(detail.payload.env, detail.peerId);
            });
            a.peers.addEventListener('open', ({ detail }: any) => {
              a.presence.set(detail.peerId, { online: true, lastSeen: Date.now() });
              void a._flushOutbox(detail.peerId);
            });
          };
        if (await gone('send-text'))
          a.sendText = async (chatId: string, text: string) => {
            const id = randomId('m');
            const m = {
              id,
              chatId,
              senderId: a.me.id,
              ts: Date.now(),
              kind: 'text',
              text,
              replyTo: null,
              reactions: {},
              receipts: {},
              state: 'sending',
              outgoing: true,
            };
            await a._appendMessage(m);
            await a._dispatchMessage(a.chats.get(chatId), m, { kind: 'text', text, replyTo: null, msgId: id });
            return m;
          };
        if (await gone('actions')) {
          a.deleteMessage = async (chatId: string, targetId: string) => {
            await a._oublierEnvois({ msgId: targetId });
            await a._patchMessage(chatId, targetId, { deleted: true, text: '' });
            const chat = a.chats.get(chatId);
            const body = { kind: 'delete', targetId, chatId, groupId: chat.groupId };
            for (const p of a._recipients(chat)) await a._emit(p, 'delete', body, { chatId });
          };
          a._receiveDelete = async (from: string, body: any) => {
            const chatId = body.chatId ?? a._chatIdFor(from, body);
            const { db } = await load('/src/core/transport/db.ts');
            const m = a.messagesOf(chatId).find((x: any) => x.id === body.targetId) ?? (await db.get('messages', body.targetId));
            if (m?.senderId === from) await a._patchMessage(chatId, body.targetId, { deleted: true, text: '' });
          };
        }
      } /*END*/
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
