/**
 * What has not reached the server yet, on the disk and in memory. Whatever one person gets about one message stays in order: it
 * has a lane of its own.
 */
import { db, STORES, type Value } from '../../transport/db.ts';
import { type ChatId, T, type UserId } from '../../transport/protocol.ts';
import { isBeingSent } from '../files/attachments.ts';
import { insist } from '../insist.ts';
import { changeMessage } from '../messages.ts';
import type { App } from '../store.ts';
import type { DeliveryWatch, Message, OutboxEntry } from '../types.ts';

/** Envelopes on their way that the server has not taken yet, in the key-value store: each a ready entry of the outbox. */
const DELIVERY = 'livraison:';
/** The body that several of them share, kept once: a photo for a hundred members. */
const SHARED_BODY = 'livraison-corps:';
const INTERVAL = 60_000;

/** What memory knows of an entry of the outbox. */
export type Waiting = Pick<OutboxEntry, 'peerId' | 'refId' | 'createdAt' | 'type' | 'nextAttemptAt' | 'isForAbsent'>;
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

/** Notes whose deletion was refused: it is tried until it succeeds, unless the same envelope is noted anew. */
const undeleted = new Set<string>();

/** How the disk keeps what is on its way, in case the page is closed. */
export function notesOf(entries: readonly OutboxEntry[]): Value[] {
  const byBody = new Map<object | undefined, OutboxEntry[]>();
  for (const entry of entries) {
    const theirs = byBody.get(entry.corps);
    if (theirs) theirs.push(entry);
    else byBody.set(entry.corps, [entry]);
  }
  const rows: Value[] = [];
  for (const [corps, theirs] of byBody) {
    const row = SHARED_BODY + theirs[0]!.id;
    const shared = corps && theirs.length > 1;
    if (shared) rows.push({ k: row, v: corps });
    const left = new Set(theirs.map(({ id }) => id));
    for (const entry of theirs) {
      undeleted.delete(entry.id);
      if (shared) sharers.set(entry.id, { row, left });
      rows.push({ k: DELIVERY + entry.id, v: shared ? ({ ...entry, corps: undefined, corpsDe: row } satisfies Noted) : entry });
    }
  }
  return rows;
}

/** Notes what is sent in any case. Resolves with whether the disk has it. */
export async function noteDelivery(...entries: OutboxEntry[]): Promise<boolean> {
  try {
    await db.putMany(STORES.KV, notesOf(entries));
    return true;
  } catch (error) {
    console.warn('[kelvo] suivi d’envoi non enregistré', error);
    return false;
  }
}

/** The server or the outbox has it now, or it is not to be sent. */
export async function forgetDelivery(id: string): Promise<void> {
  const { row, left } = sharers.get(id) ?? {};
  sharers.delete(id);
  left?.delete(id);
  const forget = async () => {
    if (row && !left!.size) await db.kvDel(row);
    await db.kvDel(DELIVERY + id);
  };
  try {
    await forget();
  } catch (error) {
    console.warn('[kelvo] suivi d’envoi non effacé', error);
    undeleted.add(id);
    void insist(forget, () => undeleted.has(id)).then(() => undeleted.delete(id));
  }
}

/** What is on its way to the server. */
export async function notedDeliveries(): Promise<Noted[]> {
  const rows = await db.getAll(STORES.KV, IDBKeyRange.bound(DELIVERY, `${DELIVERY}\uffff`));
  return rows.map(({ v }) => v);
}

/** Ends the watch of a direct send in memory; its row on the disk stays until the server has the envelope. */
export function endWatch(app: App, key: string): void {
  clearTimeout(app._livraisons.get(key)?.timer);
  app._livraisons.delete(key);
}

export function know(app: App, { id, ...entry }: Waiting & Pick<OutboxEntry, 'id'>): void {
  const { peerId, refId, createdAt, type, nextAttemptAt, isForAbsent } = entry;
  app._mail.waiting.set(id, { peerId, refId, createdAt, type, nextAttemptAt, isForAbsent });
}

/**
 * Keeps an entry in the outbox; what the disk refuses waits in memory until it is taken, and leaves from there. Of a sealed `corps` memory
 * holds that alone: a photo once, and not for each of a hundred members.
 */
export async function keepWaiting(app: App, entry: OutboxEntry, corps?: object): Promise<void> {
  await keep(app, entry, corps);
  await countWaiting(app);
  if (!entry.isForAbsent) planFlush(app); // another page may have sent what is counted as absent here
}

/** Puts an entry into the outbox. One that a former page had noted comes from there, unless another page has sent or deleted it since. */
const store = (entry: OutboxEntry, isHeritage: boolean) =>
  isHeritage ? db.kvMove(DELIVERY + entry.id, STORES.OUTBOX, entry) : db.put(STORES.OUTBOX, entry);

async function keep(app: App, entry: OutboxEntry, corps?: object, isHeritage = false): Promise<void> {
  const { id } = entry;
  know(app, entry);
  try {
    await store(entry, isHeritage);
    await forgetDelivery(id);
  } catch (error) {
    console.warn('[kelvo] envoi pas encore enregistré', id, error);
    const { unkept } = app._mail;
    const write = () => keepAtLast(app, id);
    unkept.set(id, {
      entry: corps ? { ...entry, envelope: undefined, corps } : entry,
      isHeritage,
      stored: insist(write, () => unkept.has(id)),
    });
  }
}

async function keepAtLast(app: App, id: string): Promise<void> {
  const { unkept } = app._mail;
  const { entry, isHeritage } = unkept.get(id)!;
  await store(entry, isHeritage);
  if (!unkept.delete(id)) return; // it has left meanwhile
  await forgetUnwatched(app, id);
  const { chatId, refId } = entry;
  const ifWaiting = ({ state }: Message) => (state === 'queued' ? { state } : null); // until now not so on the disk
  if (chatId && refId) await changeMessage(app, chatId, refId, ifWaiting).catch(() => {}); // the next page sends it once more
  app._flushOutbox().catch(() => {}); // the next run tries it again
}

/** Forgets a note, unless the envelope has just gone to a direct link, which may be dead. */
async function forgetUnwatched(app: App, id: string): Promise<void> {
  if (![...app._livraisons.values()].some(({ envelope }) => envelope.id === id)) await forgetDelivery(id);
}

/** Forgets what was noted of an envelope once nothing that the same person gets about the same matter is in memory alone. */
export async function forgetWhenKept(app: App, noted: OutboxEntry): Promise<void> {
  const theirs = [...app._mail.unkept.values()].filter(
    ({ entry }) => laneOf(entry) === laneOf(noted) && entry.type === noted.type,
  );
  await Promise.all(theirs.map(({ stored }) => stored));
  await forgetDelivery(noted.id);
}

/** What waits under an id, as it is on the disk or, where that refuses it, in memory. */
export async function readWaiting(app: App, id: string): Promise<OutboxEntry | undefined> {
  const { unkept } = app._mail;
  const isGone = unkept.get(id)?.isHeritage && !(await db.kvGet(DELIVERY + id));
  if (isGone) unkept.delete(id); // by another page
  return unkept.get(id)?.entry ?? db.get(STORES.OUTBOX, id);
}

/** All that waits, without its contents, in the order in which it was made; the copy for the account's other devices comes last. */
export async function allWaiting(app: App): Promise<Omit<OutboxEntry, 'envelope' | 'corps'>[]> {
  const entries = new Map<string, Omit<OutboxEntry, 'envelope' | 'corps'>>();
  await db.scan(STORES.OUTBOX, ({ envelope, corps, ...entry }) => void entries.set(entry.id, entry));
  for (const [id, { entry }] of app._mail.unkept) entries.set(id, entry);
  const isOwn = ({ peerId }: Pick<OutboxEntry, 'peerId'>) => Number(peerId === app.me?.id);
  return [...entries.values()].sort((a, b) => a.createdAt - b.createdAt || isOwn(a) - isOwn(b));
}

/** All that has not reached the server, also what a former page was sending when it was closed. */
export async function _readUnsent(app: App): Promise<Omit<OutboxEntry, 'envelope' | 'corps'>[]> {
  return [...(await notedDeliveries()), ...(await allWaiting(app))];
}

export async function removeWaiting(app: App, id: string): Promise<void> {
  const { unkept, waiting } = app._mail;
  if (unkept.delete(id)) await forgetUnwatched(app, id);
  await db.del(STORES.OUTBOX, id);
  waiting.delete(id);
}

/** Tells how much waits, and sees to it that it is tried again. What is for somebody absent rests until his keys come. */
export async function countWaiting(app: App): Promise<void> {
  const { unkept, waiting } = app._mail;
  const all = (await db.count(STORES.OUTBOX)) + unkept.size;
  const forAbsent = [...waiting.values()].filter(({ isForAbsent }) => isForAbsent).length;
  app.outboxCount = Math.max(0, all - forAbsent);
  app._announce('outbox', { count: app.outboxCount });
  if (app.outboxCount) planFlush(app);
}

/** While something waits, the outbox is tried once a minute: its back-off may have held an entry back at the last occasion. */
export function planFlush(app: App): void {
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
    const watched = [...app._livraisons.values()].map(({ envelope }) => envelope.id);
    const own = new Set([...watched, ...mail.unkept.keys(), ...undeleted]);
    const shared = await db.getAll(STORES.KV, IDBKeyRange.bound(SHARED_BODY, `${SHARED_BODY}\uffff`));
    const noted = await notedDeliveries(); // after the bodies: each is written with its notes
    const needed = new Set(noted.map(({ corpsDe }) => corpsDe));
    // Pages that have ended its deliveries between them have each taken it for needed
    for (const { k } of shared) if (!needed.has(k)) await db.kvDel(k).catch(() => {}); // the next page does
    const bodies = new Map<string, object | null>();
    for (const { corpsDe: row, ...entry } of noted) {
      if (own.has(entry.id)) continue;
      if (entry.type === T.MESSAGE && entry.refId && (await isBeingSent(entry.refId))) continue; // by a page that is open
      if (row) {
        if (!bodies.has(row)) {
          bodies.set(row, await db.kvGet<object>(row));
          const left = new Set(noted.filter(({ corpsDe }) => corpsDe === row).map(({ id }) => id));
          for (const id of left) sharers.set(id, { row, left });
        }
        entry.corps = bodies.get(row) ?? undefined;
      }
      if (entry.envelope || entry.corps) await keep(app, entry, undefined, true);
      else await forgetDelivery(entry.id);
    }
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

/** A group may name any number of people whom the server does not know, and each copy holds its photo. */
const FOR_ABSENT_MAX = 500;

/** Whether one more copy may wait for somebody whom the server does not know. */
export function hasRoomForAbsent({ _mail: { waiting } }: App): boolean {
  return [...waiting.values()].filter(({ isForAbsent }) => isForAbsent).length < FOR_ABSENT_MAX;
}

/** Until when the directory is not asked about somebody whom it did not know; 0 where nothing waits for him. */
export function absenceOf({ _mail: { waiting } }: App, id: UserId): number {
  for (const { peerId, isForAbsent, nextAttemptAt = 0 } of waiting.values())
    if (isForAbsent && peerId === id) return nextAttemptAt;
  return 0;
}

/** What still waits of a message for anybody but the account's own devices. */
const waitingOf = (app: App, msgId: string): Waiting[] =>
  [...app._mail.waiting.values()].filter(
    ({ refId, type, peerId }) => refId === msgId && type === 'message' && peerId !== app.me?.id,
  );

/** What has become of a message to several people. For whoever is absent it waits in sight only while nobody else has it. */
export function stateOfMany(app: App, msgId: string, hasLeft: boolean): 'queued' | 'sent' | 'failed' {
  if (waitingOf(app, msgId).some(({ isForAbsent }) => !isForAbsent || !hasLeft)) return 'queued';
  return hasLeft ? 'sent' : 'failed';
}

/**
 * Says what has become of a message that counts as waiting though nothing of it waits any more. Whoever takes the last copy out writes
 * what he knows before, so the disk is asked. Former versions noted nothing of messages to several people: somebody has those.
 */
export async function endForgotten(app: App, msgId: string): Promise<void> {
  const stored = await db.get(STORES.MESSAGES, msgId);
  if (stored?.state !== 'queued') return;
  const hasLeft = !!stored.deleted || (stored.hasLeft ?? app.chats.get(stored.chatId)?.type === 'group');
  const state = stateOfMany(app, msgId, hasLeft);
  if (state === 'queued') return;
  await changeMessage(app, stored.chatId, msgId, held => (held.state === 'queued' ? { state, hasLeft } : null));
}

/** Whether a message waits for everyone whom it is for: the outbox sends it. */
export function waitsForAll(app: App, { id, chatId }: Message): boolean {
  const chat = app.chats.get(chatId);
  const awaiting = new Set(waitingOf(app, id).map(({ peerId }) => peerId.toLowerCase()));
  return awaiting.size > 0 && !!chat && app._recipients(chat).every(peerId => awaiting.has(peerId.toLowerCase()));
}

/**
 * Whether a message would not reach somebody if this device went dark now: it waits for the connection, or for a direct link to
 * prove alive. A recipient whom the server does not serve can wait for ever; he counts where nobody else has got it.
 */
export function needsThisDevice(app: App, { id, chatId, receipts }: Message): boolean {
  const unproven = [...app._livraisons.values(), ...app._mail.catchingUp];
  const isUnproven = ({ refId, envelope, peerId }: DeliveryWatch) =>
    refId === id && envelope.type === T.MESSAGE && !receipts?.[peerId];
  if (unproven.some(isUnproven)) return true;
  // Whoever has said that he has it still gets it by the server, for his other devices
  const waiting = waitingOf(app, id).filter(({ peerId }) => !receipts?.[peerId]);
  if (waiting.some(({ nextAttemptAt }) => !nextAttemptAt)) return true;
  const chat = app.chats.get(chatId);
  return waiting.length > 0 && !!chat && waiting.length >= app._recipients(chat).length;
}

/** Ends what waits about a message, but for its deletion, or in a conversation, but for a group's documents. */
export async function _forgetSending(app: App, what: { msgId: string } | { chatId: ChatId }): Promise<void> {
  const concerns = ({ chatId, refId, type }: Pick<OutboxEntry, 'chatId' | 'refId' | 'type'>) =>
    'msgId' in what ? refId === what.msgId && type !== T.DELETE : chatId === what.chatId && type !== T.GROUP_SYNC;
  await adoptHeritage(app).catch(() => {}); // it knows which notes share their words
  for (const [key, delivery] of app._livraisons) {
    if (!concerns({ ...delivery, type: delivery.envelope.type })) continue;
    endWatch(app, key);
    // A direct link has brought it to one of that person's devices: the others get it by the server
    if ('chatId' in what) void app._net().relay(delivery.envelope);
  }
  for (const delivery of await notedDeliveries()) if (concerns(delivery)) await forgetDelivery(delivery.id);
  const waiting = await allWaiting(app);
  // Whoever does not get a message gets no later wording of it either
  const unsent = new Set(waiting.filter(entry => concerns(entry) && entry.type === T.MESSAGE && entry.refId).map(laneOf));
  const entries = waiting.filter(entry => concerns(entry) || ('chatId' in what && unsent.has(laneOf(entry))));
  if (!entries.length) return;
  for (const { id } of entries) await removeWaiting(app, id);
  await countWaiting(app);
}
