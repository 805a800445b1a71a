/**
 * What comes before that to which it belongs: actions on messages that are not here yet, and words of people whom a group's lists do
 * not name yet. Both wait for a while, in a bounded number, and are taken in when the other half arrives.
 */
import { db, STORES } from '../../transport/db.ts';
import { type ChatId, type Envelope, type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import { canonicalUserId } from '../people/contacts.ts';
import type { App } from '../store.ts';
import { instant } from './waiting.ts';

/** Each is a record of its own in the key-value store, under this, its sender and its envelope. */
const KEY = 'orpheline:';
/** Where former versions kept all of them together. */
const FORMER_KEY = 'orphelines';
const WAITING_MAX = 500;
const SIZE_MAX = 16_384;
/** As long as the server keeps what an offline device has not read: after that no message comes. */
const KEPT = 7 * 86_400_000;
/** How much later than a new member’s first words the update that names him may come. */
const UPDATE_AWAITED = 60_000;

/** An edit, a deletion or a reaction that arrived before its message. `size` is that of the sealed body. */
interface EarlyAction {
  envId: string;
  from: UserId;
  type: EnvelopeType;
  body: any;
  size: number;
}

/** What memory knows of those that wait, oldest first, by their keys on the disk. */
export type EarlyActions = Map<string, { from: UserId; targetId: string }>;

/** What makes room in a full list: the oldest of whoever has the most there, so that nobody can push out what others sent. */
function surplus<A>(waiting: Iterable<A>, authorOf: (one: A) => UserId): A {
  const byAuthor = new Map<UserId, A[]>();
  for (const one of waiting) {
    const theirs = byAuthor.get(authorOf(one)) ?? [];
    byAuthor.set(authorOf(one), theirs);
    theirs.push(one);
  }
  return [...byAuthor.values()].reduce((a, b) => (b.length > a.length ? b : a))[0]!;
}

function apply(app: App, { from, type, body }: EarlyAction): Promise<void> {
  if (type === T.EDIT) return app._receiveEdit(from, body);
  if (type === T.DELETE) return app._receiveDelete(from, body);
  return app._receiveReaction(from, body);
}

/** On the disk too: another device of the account may have got the message directly, and this one gets it much later. */
function waitingActions(app: App): Promise<EarlyActions> {
  const mail = app._mail;
  mail.earlyActions ??= readWaiting(app).catch(error => {
    mail.earlyActions = null;
    throw error;
  });
  return mail.earlyActions;
}

async function readWaiting(app: App): Promise<EarlyActions> {
  await db.kvDel(FORMER_KEY);
  const rows = await db.getAll(STORES.KV, IDBKeyRange.bound(KEY, `${KEY}\uffff`));
  const waiting: EarlyActions = new Map();
  for (const { k, v } of rows.sort((a, b) => a.v.at - b.v.at)) {
    if (v.at < instant(app) - KEPT) await db.kvDel(k);
    else waiting.set(k, { from: v.from, targetId: v.body.targetId });
  }
  return waiting;
}

async function forget(waiting: EarlyActions, key: string): Promise<void> {
  waiting.delete(key);
  await db.kvDel(key);
}

/**
 * Applies an edit, a deletion or a reaction, or keeps it until its message is here: a member may react to a group message
 * before its author's copy has reached everyone.
 */
export async function actOnMessage(app: App, action: EarlyAction): Promise<void> {
  const { envId, from, size } = action;
  const { targetId } = action.body;
  if (typeof targetId !== 'string') return;
  await app._mail.targets.inOrder(targetId, async () => {
    if (await db.get(STORES.MESSAGES, targetId)) return apply(app, action);
    if (size > SIZE_MAX) return;
    const waiting = await waitingActions(app);
    const key = `${KEY}${from} ${envId}`;
    await db.kvSet(key, { ...action, at: instant(app) });
    waiting.set(key, { from, targetId });
    if (waiting.size > WAITING_MAX) await forget(waiting, surplus(waiting, ([, one]) => one.from)[0]);
  });
}

/** Applies what waited for this message. */
export function adopt(app: App, msgId: string): Promise<void> {
  return app._mail.targets.inOrder(msgId, async () => {
    const waiting = await waitingActions(app);
    for (const [key, { targetId }] of [...waiting]) {
      if (targetId !== msgId) continue;
      const action = await db.kvGet<EarlyAction>(key);
      if (action) await apply(app, action);
      await forget(waiting, key);
    }
  });
}

/** What someone wrote to a group whose lists do not name him yet. */
export interface Unlisted {
  env: Envelope;
  chatId: ChatId;
  at: number;
}

const isListed = (app: App, env: Envelope, chatId: ChatId) =>
  app.chats.get(chatId)?.members.includes(canonicalUserId(env.from)) ?? false;

/** Keeps an envelope until the lists of its group name its sender. */
export function awaitLists(app: App, env: Envelope, chatId: ChatId): void {
  const { unlisted } = app._mail;
  if (env.body.ct.length > SIZE_MAX || isListed(app, env, chatId)) return;
  unlisted.push({ env, chatId, at: Date.now() });
  if (unlisted.length <= WAITING_MAX) return;
  unlisted.splice(unlisted.indexOf(surplus(unlisted, one => one.env.from)), 1);
}

/** Takes in what has just been written by those whom the lists of a group now name. */
export function welcome(app: App): void {
  const mail = app._mail;
  const recentOnes = mail.unlisted.filter(({ at }) => Date.now() - at < UPDATE_AWAITED);
  const admitted = recentOnes.filter(({ env, chatId }) => isListed(app, env, chatId));
  mail.unlisted = recentOnes.filter(one => !admitted.includes(one));
  for (const { env } of admitted) {
    app._envelopeSeen.delete(env.id);
    app._traiterEnveloppe(env).catch(error => console.warn('[kelvo] message d’un nouveau membre non repris', error));
  }
}
