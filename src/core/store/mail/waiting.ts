/**
 * What has not reached the server yet, on the disk and in memory. Whatever one person gets about one message stays in order: it
 * has a lane of its own.
 */
import { db, STORES } from '../../transport/db.ts';
import { type ChatId, T, type UserId } from '../../transport/protocol.ts';
import { insist } from '../insist.ts';
import type { App } from '../store.ts';
import type { DeliveryWatch, Message, OutboxEntry } from '../types.ts';

/** Envelopes on their way that the server has not taken yet, in the key-value store: each a ready entry of the outbox. */
const DELIVERY = 'livraison:';
/** The body that several of them share, kept once: a photo for a hundred members. */
const SHARED_BODY = 'livraison-corps:';
const INTERVAL = 60_000;

/** What memory knows of an entry of the outbox. */
export type Waiting = Pick<OutboxEntry, 'peerId' | 'refId' | 'createdAt' | 'type' | 'nextAttemptAt'>;
/** What one person gets about one message stays in order. */
export type Place = Pick<Waiting, 'peerId' | 'refId' | 'createdAt'>;
export const laneOf = ({ peerId, refId }: Omit<Place, 'createdAt'>): string => `${peerId.toLowerCase()} ${refId}`;

/** Takes its place behind whatever the same person is being sent about the same message, then works. */
export function inLane<R>(app: App, peerId: UserId, refId: string | null, work: () => Promise<R>): Promise<R> {
  return refId ? app._mail.lanes.inOrder(laneOf({ peerId, refId }), work) : work();
}

/** The present, but never the same twice: it gives what waits its order. */
export function instant(app: App): number {
  const mail = app._mail;
  mail.lastInstant = Math.max(Date.now(), mail.lastInstant + 1);
  return mail.lastInstant;
}

/** A noted entry; its body may stand in a row of its own. */
type Noted = OutboxEntry & { corpsDe?: string };

/** Who has still to get each shared body: the last one takes its row away. */
const sharers = new Map<string, { row: string; left: Set<string> }>();

/** Keeps what is on its way on the disk, in case the page is closed. */
export async function noteDelivery(...entries: OutboxEntry[]): Promise<void> {
  const byBody = new Map<object | undefined, OutboxEntry[]>();
  for (const entry of entries) {
    const theirs = byBody.get(entry.corps);
    if (theirs) theirs.push(entry);
    else byBody.set(entry.corps, [entry]);
  }
  const rows: { k: string; v: unknown }[] = [];
  for (const [corps, theirs] of byBody) {
    const row = SHARED_BODY + theirs[0]!.id;
    const shared = corps && theirs.length > 1;
    if (shared) rows.push({ k: row, v: corps });
    const left = new Set(theirs.map(({ id }) => id));
    for (const entry of theirs) {
      if (shared) sharers.set(entry.id, { row, left });
      rows.push({ k: DELIVERY + entry.id, v: shared ? ({ ...entry, corps: undefined, corpsDe: row } satisfies Noted) : entry });
    }
  }
  await db.putMany(STORES.KV, rows).catch(error => console.warn('[kelvo] suivi d’envoi non enregistré', error));
}

/** The server or the outbox has it now. One that stays is only sent once more. */
export async function forgetDelivery(id: string): Promise<void> {
  const { row, left } = sharers.get(id) ?? {};
  sharers.delete(id);
  left?.delete(id);
  const forget = async () => {
    await db.kvDel(DELIVERY + id);
    if (row && !left!.size) await db.kvDel(row);
  };
  await forget().catch(error => console.warn('[kelvo] suivi d’envoi non effacé', error));
}

async function notedDeliveries(): Promise<Noted[]> {
  const rows = await db.getAll(STORES.KV, IDBKeyRange.bound(DELIVERY, `${DELIVERY}\uffff`));
  return rows.map(({ v }) => v);
}

/** Ends the watch of a direct send in memory; its row on the disk stays until the server has the envelope. */
export function endWatch(app: App, key: string): void {
  clearTimeout(app._livraisons.get(key)?.timer);
  app._livraisons.delete(key);
}

export function know(app: App, { id, peerId, refId, createdAt, type, nextAttemptAt }: OutboxEntry): void {
  app._mail.waiting.set(id, { peerId, refId, createdAt, type, nextAttemptAt });
}

/** Keeps an entry in the outbox; what the disk refuses waits in memory until it is taken. */
export async function keepWaiting(app: App, entry: OutboxEntry): Promise<void> {
  const { unkept } = app._mail;
  const { id } = entry;
  try {
    await db.put(STORES.OUTBOX, entry);
    await forgetDelivery(id);
  } catch (error) {
    console.warn('[kelvo] envoi pas encore enregistré', id, error);
    const write = async () => {
      await db.put(STORES.OUTBOX, entry);
      unkept.delete(id);
      await forgetDelivery(id);
      app._flushOutbox().catch(() => {}); // the next run tries it again
    };
    unkept.set(id, { entry, stored: insist(write, () => unkept.has(id)) });
  }
  know(app, entry);
  await countWaiting(app);
}

/** Forgets what was noted of an envelope once nothing that waits is in memory alone. */
export async function forgetWhenKept(app: App, id: string): Promise<void> {
  await Promise.all([...app._mail.unkept.values()].map(({ stored }) => stored));
  await forgetDelivery(id);
}

export async function removeWaiting(app: App, id: string): Promise<void> {
  await db.del(STORES.OUTBOX, id);
  app._mail.waiting.delete(id);
}

/** Tells how much waits, and sees to it that it is tried again. */
export async function countWaiting(app: App): Promise<void> {
  app.outboxCount = await db.count(STORES.OUTBOX);
  app._announce('outbox', { count: app.outboxCount });
  if (app.outboxCount) planFlush(app);
}

/** While something waits, the outbox is tried once a minute: its back-off may have held an entry back at the last occasion. */
function planFlush(app: App): void {
  const mail = app._mail;
  mail.flushTimer ??= setTimeout(() => {
    mail.flushTimer = undefined;
    if (!app.me || !app.net?.isOnline) return; // the next connection empties it
    app._flushOutbox().catch(error => {
      console.warn('[kelvo] boîte d’envoi non vidée', error);
      planFlush(app);
    });
  }, INTERVAL);
}

/** Makes what a former page left behind known: its outbox, and what was on its way to the server. */
export function adoptHeritage(app: App): Promise<void> {
  const mail = app._mail;
  mail.heritage ??= (async () => {
    const watched = new Set([...app._livraisons.values()].map(({ envelope }) => envelope.id));
    const bodies = new Set<string>();
    for (const { corpsDe, ...entry } of await notedDeliveries()) {
      if (watched.has(entry.id)) continue;
      if (corpsDe) {
        bodies.add(corpsDe);
        entry.corps = (await db.kvGet<object>(corpsDe)) ?? undefined;
      }
      if (entry.envelope || entry.corps) await db.put(STORES.OUTBOX, entry);
      await forgetDelivery(entry.id);
    }
    for (const row of bodies) await db.kvDel(row);
    await db.scan(STORES.OUTBOX, entry => know(app, entry));
  })().catch(error => {
    mail.heritage = null;
    throw error;
  });
  return mail.heritage;
}

/** Whether something made earlier about the same message still waits for the same person. */
export async function waitsBefore(app: App, place: Place): Promise<boolean> {
  if (!place.refId) return false;
  for (const [id, other] of app._mail.waiting) {
    if (other.createdAt >= place.createdAt || laneOf(other) !== laneOf(place)) continue;
    if (app._mail.unkept.has(id) || (await db.get(STORES.OUTBOX, id))) return true;
    app._mail.waiting.delete(id); // went with its conversation
  }
  return false;
}

/** What still waits of a message for anybody but the account's own devices, beside one entry of the outbox. */
const waitingOf = (app: App, msgId: string, beside?: string): Waiting[] =>
  [...app._mail.waiting]
    .filter(([id, { refId, type, peerId }]) => id !== beside && refId === msgId && type === 'message' && peerId !== app.me?.id)
    .map(([, waiting]) => waiting);

export const stillWaits = (app: App, msgId: string, beside?: string): boolean => waitingOf(app, msgId, beside).length > 0;

/**
 * Whether a message would not reach somebody if this device went dark now: it waits for the connection, or for a direct link to
 * prove alive. A recipient whom the server does not serve can wait for ever; he counts where nobody else has got it.
 */
export function needsThisDevice(app: App, { id, chatId, receipts }: Message): boolean {
  const unproven = [...app._livraisons.values(), ...app._mail.catchingUp];
  const isUnproven = ({ refId, envelope, peerId }: DeliveryWatch) =>
    refId === id && envelope.type === T.MESSAGE && !receipts?.[peerId];
  if (unproven.some(isUnproven)) return true;
  const waiting = waitingOf(app, id);
  if (waiting.some(({ nextAttemptAt }) => !nextAttemptAt)) return true;
  const chat = app.chats.get(chatId);
  return waiting.length > 0 && !!chat && waiting.length >= app._recipients(chat).length;
}

/** Ends what waits about a message, but for its deletion, or in a conversation. */
export async function _forgetSending(app: App, what: { msgId: string } | { chatId: ChatId }): Promise<void> {
  const concerns = ({ chatId, refId, type }: Pick<OutboxEntry, 'chatId' | 'refId' | 'type'>) =>
    'msgId' in what ? refId === what.msgId && type !== T.DELETE : chatId === what.chatId;
  for (const [key, delivery] of app._livraisons) {
    if (concerns({ ...delivery, type: delivery.envelope.type })) endWatch(app, key);
  }
  for (const delivery of await notedDeliveries()) if (concerns(delivery)) await forgetDelivery(delivery.id);
  for (const [id, { entry }] of app._mail.unkept) {
    if (!concerns(entry)) continue;
    app._mail.unkept.delete(id);
    app._mail.waiting.delete(id);
  }
  const entries: string[] = [];
  await db.scan(STORES.OUTBOX, entry => {
    if (concerns(entry)) entries.push(entry.id);
  });
  if (!entries.length) return;
  for (const id of entries) await removeWaiting(app, id);
  await countWaiting(app);
}
