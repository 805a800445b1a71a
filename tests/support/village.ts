import { expect } from 'vitest';
import { etatSuivant, signerEtat } from '../../src/core/groups/groupe.ts';
import type { GroupState } from '../../src/core/groups/types.ts';
import { App } from '../../src/core/store/store.ts';
import type { Account, Chat, Contact, EmitResult } from '../../src/core/store/types.ts';
import { generateIdentity } from '../../src/core/transport/crypto.ts';
import { db, STORES } from '../../src/core/transport/db.ts';
import { chatIdForGroup, type EnvelopeType, T, type UserId } from '../../src/core/transport/protocol.ts';
import { eventually } from './eventually.ts';

interface Sent {
  from: UserId;
  to: UserId;
  type: EnvelopeType;
  body: any;
}

/** Signatures, marks and transactions that the browser works on: a busy machine takes its time for them, and whoever waits has more to say. */
let elsewhere = 0;
const { sign, verify, digest } = SubtleCrypto.prototype;
const { transaction } = IDBDatabase.prototype;
const begin = () => {
  elsewhere += 1;
  return () => {
    elsewhere -= 1;
  };
};
Object.assign(SubtleCrypto.prototype, {
  sign(this: SubtleCrypto, ...given: Parameters<typeof sign>) {
    return sign.apply(this, given).finally(begin());
  },
  verify(this: SubtleCrypto, ...given: Parameters<typeof verify>) {
    return verify.apply(this, given).finally(begin());
  },
  digest(this: SubtleCrypto, ...given: Parameters<typeof digest>) {
    return digest.apply(this, given).finally(begin());
  },
});
IDBDatabase.prototype.transaction = function (...given) {
  const begun = transaction.apply(this, given);
  const end = begin();
  for (const over of ['complete', 'abort']) begun.addEventListener(over, end);
  return begun;
};

/**
 * For module tests: the stores of many people in one page, who hear each other without a server. What one device sends another
 * comes in order; what a device that is away sends or is sent waits for its return. Messages need real devices: all write into one database.
 */
export class Village {
  readonly devices = new Map<UserId, App[]>();
  readonly sent: Sent[] = [];
  /** Milliseconds that a body takes at most. */
  delay = 3;
  private readonly away = new Map<App, (() => unknown)[]>();
  private readonly roads = new Map<string, Promise<unknown>>();
  private underWay = 0;

  /** People who are all contacts of each other; the first one's group is in `chats` of everybody. */
  static async of(count: number, { outsiders = 0 } = {}): Promise<{ village: Village; people: App[]; groupId: string }> {
    for (const store of Object.values(STORES)) await db.clear(store);
    const village = new Village();
    const accounts: Account[] = [];
    for (let n = 0; n < count + outsiders; n++) {
      const id = `kl-AAAA-${(2222 + Number(n.toString(8))).toString().padStart(4, '2')}`;
      const identity = await generateIdentity();
      accounts.push({ id, name: `P${n}`, avatar: null, bio: '', identity, createdAt: 1 });
    }
    const people = accounts.map(me => village.device(me, accounts));
    const members = people.slice(0, count);
    const { groupId } = members[0]!.createGroupChat({ name: 'Classe', memberIds: members.map(({ me }) => me!.id) });
    await eventually(() => expect(members.every(app => app.chats.has(chatIdForGroup(groupId!)))).toBe(true));
    await village.quiet();
    return { village, people, groupId: groupId! };
  }

  /** Another device of someone who is there: it knows the same people and holds nothing. */
  otherDevice(app: App): App {
    const accounts = [...this.devices.values()].map(([one]) => one!.me!);
    return this.device(app.me!, accounts);
  }

  private device(me: Account, accounts: Account[]): App {
    const app = new App();
    app.me = me;
    app._mail.heritage = Promise.resolve();
    for (const { id, name, identity } of accounts) {
      const keys = { signPub: identity.sign.public, ecdhPub: identity.ecdh.public };
      if (id !== me.id) app.contacts.set(id, { id, name, added: true, avatar: null, bio: '', ...keys } as Contact);
    }
    app.openChat = async chatId => {
      if (!app.messages.has(chatId)) app.messages.set(chatId, []);
      return app.messages.get(chatId)!;
    };
    app.lookup = async id => {
      const { name, identity } = accounts.find(one => one.id === id)!;
      const keys = { signPub: identity.sign.public, ecdhPub: identity.ecdh.public };
      return { id, name, avatar: null, bio: '', handle: null, ...keys };
    };
    app._emit = (to, type, body) => this.carry(app, to, type, body);
    this.devices.set(me.id, [...(this.devices.get(me.id) ?? []), app]);
    return app;
  }

  private async carry(from: App, to: UserId, type: EnvelopeType, body: any): Promise<EmitResult> {
    const self = from.me!.id;
    this.sent.push({ from: self, to, type, body });
    const { copies } = from._mail;
    if (to !== self && !copies.has(body) && body.action !== 'join-request') {
      copies.set(body, Promise.resolve());
      this.bring(from, self, type, body);
    }
    this.bring(from, to, type, body);
    await new Promise(resolve => setTimeout(resolve));
    return 'sent';
  }

  private bring(from: App, to: UserId, type: EnvelopeType, body: object): void {
    const opened = JSON.parse(JSON.stringify({ ...body, from: from.me!.id, sentAt: Date.now() }));
    for (const device of this.devices.get(to) ?? []) {
      if (device === from) continue;
      const arrive = (): unknown => {
        const waiting = this.away.get(device);
        return waiting ? waiting.push(arrive) : this.hear(device, from, type, structuredClone(opened));
      };
      const unsent = this.away.get(from);
      if (unsent) unsent.push(() => void arrive());
      else arrive(); // also when its author goes to sleep before it is read
    }
  }

  private async hear(device: App, from: App, type: EnvelopeType, body: any): Promise<void> {
    const road = `${from.me!.id} ${[...this.devices.values()].flat().indexOf(device)}`;
    this.underWay += 1;
    const before = this.roads.get(road);
    const arrival = (async () => {
      await before;
      await new Promise(resolve => setTimeout(resolve, Math.random() * this.delay));
      if (type === T.GROUP_SYNC) await device._receiveGroupSync(from.me!.id, body);
      if (type === T.GROUP_UPDATE) await device._receiveGroupUpdate(from.me!.id, body);
    })().finally(() => {
      this.underWay -= 1;
    });
    this.roads.set(road, arrival);
    await arrival;
  }

  leave(device: App): void {
    this.away.set(device, []);
  }

  /** It reads what has waited for it one after the other; what it sends takes its own way. */
  async comeBack(device: App): Promise<void> {
    const waiting = this.away.get(device) ?? [];
    this.away.delete(device);
    for (const arrive of waiting) await arrive();
    await this.quiet();
  }

  /** Resolves when nobody has anything more to say. */
  async quiet(): Promise<void> {
    for (let still = 0; still < 10; still++) {
      if (this.underWay || elsewhere) still = 0;
      await new Promise(resolve => setTimeout(resolve, 15));
    }
  }
}

export const groupOn = (app: App, groupId: string): Chat => app.chats.get(chatIdForGroup(groupId))!;

export const idOf = (app: App): UserId => app.me!.id;
export const ids = (people: App[]): UserId[] => people.map(idOf).sort();

/** A group whose roles are switched on; the second person is a moderator. */
export async function signedGroup(count: number, options = {}) {
  const made = await Village.of(count, options);
  const chatId = chatIdForGroup(made.groupId);
  const [founder, moderator] = made.people as [App, App];
  await founder.activerEtatV2(chatId);
  await made.village.quiet();
  await founder.setRole(chatId, idOf(moderator), 'moderator');
  await made.village.quiet();
  const stateOn = (app: App) => app.chats.get(chatId)!.state!;
  const membersOn = (app: App) => [...(app.chats.get(chatId)?.members ?? [])].sort();
  return { ...made, chatId, founder, moderator, stateOn, membersOn };
}

/** A version that someone signs by hand, whatever he may do. */
export function forge(by: App, held: GroupState, changes: Partial<GroupState>, version = held.version + 1): Promise<GroupState> {
  const { id, identity } = by.me!;
  const next = etatSuivant({ ...held, version: version - 1 }, changes, { par: id });
  return signerEtat(next, identity.sign.private, id);
}

/** Somebody sends nothing to these people. */
export function hideFrom(author: App, ...people: App[]): void {
  const { _emit: emit } = author;
  author._emit = async (to, type, body) => (ids(people).includes(to) ? 'sent' : emit(to, type, body));
}

/** These people hear of nothing that happens meanwhile: they are away for longer than the mailbox keeps anything. */
export async function missing(
  { village }: { village: Village },
  absent: App | App[],
  what: () => Promise<unknown>,
): Promise<void> {
  const away = [absent].flat();
  const hearing = away.map(({ _receiveGroupSync, _receiveGroupUpdate }) => ({ _receiveGroupSync, _receiveGroupUpdate }));
  for (const app of away) Object.assign(app, { _receiveGroupSync: async () => {}, _receiveGroupUpdate: async () => {} });
  await what();
  await village.quiet();
  for (const [at, app] of away.entries()) Object.assign(app, hearing[at]);
}

/** Resolves with the state that all of them come to. */
export function agreed(
  { stateOn }: Pick<Awaited<ReturnType<typeof signedGroup>>, 'stateOn'>,
  people: App[],
  check: (state: GroupState) => void,
): Promise<GroupState> {
  return eventually(() => {
    const [first, ...others] = people.map(stateOn) as [GroupState, ...GroupState[]];
    for (const state of others) expect(state).toEqual(first);
    check(first);
    return first;
  });
}
