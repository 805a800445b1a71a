/** The account's contacts as the server lists them, asked for rarely and for everyone at once. */
import { answered } from '../../transport/net-traffic.ts';
import type { UserId } from '../../transport/protocol.ts';
import type { KeySet } from '../../transport/trust.ts';
import type { App } from '../store.ts';

const PAUSE = 5000;

interface ContactKeys {
  contacts?: ({ id: UserId; metAt?: number } & KeySet)[];
  blocked?: UserId[];
  parted?: UserId[];
  partedAt?: Record<UserId, number>;
  since?: number;
}

/** The account's contacts as the server last listed them. */
export interface ServerList {
  /** When the last request left. */
  askedAt: number;
  answer: Promise<Map<UserId, KeySet>> | null;
  next: Promise<Map<UserId, KeySet>> | null;
  /** Whom the account has blocked, as of the last answer. */
  blocked?: ReadonlySet<UserId>;
  /** With whom it has parted, as of then. */
  parted?: ReadonlySet<UserId>;
  /** When, by its clock; 0 where it has not noted that. */
  partedAt?: Readonly<Record<UserId, number>>;
  /** When each contact and the user have last asked one another, by its clock; 0 where it has not noted that. */
  metAt?: Map<UserId, number>;
  /** Since when the server knows the account: whoever was added earlier may be missing from the list after a loss of its data. */
  since?: number;
  /** With whom the account parts, and until when the server may not have heard it. */
  leaving?: Map<UserId, number>;
}

/** The account parts with somebody: an answer that is asked for before `until` may still name him, and says nothing of him. */
export function leaveList({ _mail: { serverList } }: App, id: UserId, until = Date.now()): void {
  serverList.leaving = new Map(serverList.leaving).set(id, until);
  serverList.answer?.then(listed => listed.delete(id)).catch(() => {}); // whoever has asked hears of a failure
}

/** The account's contacts as the server lists them, by id, with their public keys. */
export async function readContactKeys(app: App): Promise<Map<UserId, KeySet>> {
  const askedAt = Date.now();
  const answer = await app._net().api<ContactKeys | null>('/api/keys');
  const listed = answered(answer?.contacts); // an empty list would refuse everybody
  const { blocked, parted = [], partedAt, since } = answer!; // a server of an earlier version says none of it
  const { serverList } = app._mail;
  const left = [...(serverList.leaving ?? [])].flatMap(([id, until]) => (until >= askedAt ? id : []));
  const contacts = listed.filter(({ id }) => !left.includes(id));
  const metAt = new Map(contacts.map(({ id, metAt = 0 }) => [id, metAt]));
  Object.assign(serverList, { blocked: new Set(blocked), parted: new Set([...parted, ...left]), partedAt, metAt, since });
  return new Map(contacts.map(({ id, signPub, ecdhPub, ecdhProof }) => [id, { signPub, ecdhPub, ecdhProof }]));
}

/**
 * The same, no older than `since`: someone accepted on another device of the account stands there. One request serves all who
 * asked before it left, and the next follows 5 s later at the earliest.
 */
export function serverContacts(app: App, since = Date.now()): Promise<Map<UserId, KeySet>> {
  const { serverList } = app._mail;
  if (serverList.answer && serverList.askedAt >= since) return serverList.answer;
  serverList.next ??= ask(app);
  return serverList.next;
}

/** Lets the next question leave at once: a batch of the mailbox asks one, and what others wrote stands behind it. */
export function askWithoutPause({ _mail: { serverList } }: App): void {
  serverList.askedAt = 0;
}

async function ask(app: App): Promise<Map<UserId, KeySet>> {
  const { serverList } = app._mail;
  const wait = Math.min(PAUSE, Math.max(0, serverList.askedAt + PAUSE - Date.now()));
  await new Promise(resolve => setTimeout(resolve, wait));
  serverList.next = null;
  serverList.askedAt = Date.now();
  serverList.answer = readContactKeys(app);
  return serverList.answer;
}
