/**
 * What comes before that to which it belongs: actions on messages that are not here yet, and words of people whom a group's lists do
 * not name yet. Both wait for a while, in a bounded number, and are taken in when the other half arrives.
 */
import { db, STORES } from '../../transport/db.ts';
import { type ChatId, chatIdForGroup, type Envelope, type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import { messageBy } from '../messages.ts';
import { canonicalUserId } from '../people/contacts.ts';
import { withdrawQuotes } from '../quotes.ts';
import type { App } from '../store.ts';
import type { Message } from '../types.ts';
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
/** Envelopes of people whom a signed group does not know yet wait on the disk: each is a record under this and its id. */
const STRANGER_KEY = 'inconnu:';
/** Characters of all such envelopes together. */
const STRANGERS_MAX = 20 * 1024 * 1024;

/** An edit, a deletion or a reaction that arrived before its message. `size` is that of the sealed body. */
interface EarlyAction {
  envId: string;
  from: UserId;
  type: EnvelopeType;
  body: any;
  size: number;
}

/**
 * Those that wait, oldest first, by their keys on the disk. Memory holds them whole: another page of the browser may have taken one in
 * and erased it, before this one writes the message that it is about over what the other has stored.
 */
export type EarlyActions = Map<string, EarlyAction>;

/** What makes room in a full list: the oldest of whoever has the most there, so that nobody can push out what others sent. */
export function surplus<A>(waiting: Iterable<A>, authorOf: (one: A) => UserId): A {
  const byAuthor = new Map<UserId, A[]>();
  for (const one of waiting) {
    const theirs = byAuthor.get(authorOf(one)) ?? [];
    byAuthor.set(authorOf(one), theirs);
    theirs.push(one);
  }
  return [...byAuthor.values()].reduce((a, b) => (b.length > a.length ? b : a))[0]!;
}

/** The message that an action is about. Nobody edits or deletes but his own, and what is said in a group reaches none outside it. */
async function targetOf(app: App, { from, type, body }: EarlyAction): Promise<Message | undefined> {
  const { targetId, groupId } = body;
  const target = await (type === T.REACTION ? db.get(STORES.MESSAGES, targetId) : messageBy(app, from, targetId));
  return typeof groupId === 'string' && target?.chatId !== chatIdForGroup(groupId) ? undefined : target;
}

function apply(app: App, { from, type, body: sent }: EarlyAction, targetId: string): Promise<void> {
  const body = { ...sent, targetId };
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
    else waiting.set(k, v);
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
    const target = await targetOf(app, action);
    if (target) return apply(app, action, target.id);
    // Somebody may have quoted to this device what it has never got
    if (action.type === T.DELETE) await withdrawQuotes(app, action.body.chatId, { id: targetId, senderId: from });
    if (size > SIZE_MAX) return;
    const waiting = await waitingActions(app);
    const key = `${KEY}${from} ${envId}`;
    await db.kvSet(key, { ...action, at: instant(app) });
    waiting.set(key, action);
    if (waiting.size > WAITING_MAX) await forget(waiting, surplus(waiting, ([, one]) => one.from)[0]);
  });
}

/** Whether an author has deleted a message that this device has never got. */
export async function isDeletedAhead(app: App, authorId: UserId, msgId: string): Promise<boolean> {
  const waiting = [...(await waitingActions(app)).values()];
  return waiting.some(({ from, type, body }) => type === T.DELETE && from === authorId && body.targetId === msgId);
}

/** Applies what waited for this message. */
export async function adopt(app: App, msgId: string): Promise<void> {
  for (const [from, state] of [...(app._mail.earlyReceipts.get(msgId) ?? [])]) {
    await app._receiveReceipt(from, { kind: 'receipt', state, ids: [msgId] });
  }
  return app._mail.targets.inOrder(msgId, async () => {
    const waiting = await waitingActions(app);
    for (const [key, action] of [...waiting]) {
      if (action.body.targetId !== msgId) continue;
      const target = await targetOf(app, action);
      if (!target) continue; // the message that has come under this id is somebody else's
      await apply(app, action, target.id);
      await forget(waiting, key);
    }
  });
}

/** What someone wrote to a group whose lists do not name him yet. */
export interface Unlisted {
  env: Envelope;
  chatId: ChatId;
  at: number;
  /** It is on the disk too, and waits as long as a version may hang in a closed page. */
  kept?: true;
}

/** Before the id of a group: whom this device has asked to be let in. */
export const ASKED = 'demandes:';

/**
 * Whether the user has asked to be let into a group. Whoever has passed that on may be asleep, or keep the answer to himself, and the user need
 * not know anybody else there.
 */
export const hasAsked = async (chatId: ChatId): Promise<boolean> =>
  (await db.kvGet<UserId[]>(ASKED + chatId.replace(/^grp_/, ''), [])).length > 0;

const isListed = (app: App, env: Envelope, chatId: ChatId) =>
  app.chats.get(chatId)?.members.includes(canonicalUserId(env.from)) ?? false;

/** Those that wait; what a former page kept is read once. */
async function unlistedOnes(app: App): Promise<Unlisted[]> {
  const mail = app._mail;
  mail.unlistedRead ??= (async () => {
    const rows = await db.getAll(STORES.KV, IDBKeyRange.bound(STRANGER_KEY, `${STRANGER_KEY}\uffff`));
    const known = new Set(mail.unlisted.map(({ env }) => env.id));
    mail.unlisted.push(...rows.map(({ v }) => v).filter(({ env }) => !known.has(env.id)));
  })().catch(error => {
    mail.unlistedRead = null;
    throw error;
  });
  await mail.unlistedRead;
  return mail.unlisted;
}

const forgetStranger = ({ env, kept }: Unlisted) => (kept ? db.kvDel(STRANGER_KEY + env.id) : undefined);

/**
 * Keeps an envelope until the lists of its group name its sender. In a group with a signed state this device then asks for the
 * version that does.
 */
export async function awaitLists(app: App, env: Envelope, chatId: ChatId): Promise<void> {
  if (isListed(app, env, chatId)) return;
  const from = canonicalUserId(env.from);
  const chat = app.chats.get(chatId);
  // Never a member, as far as this device knows
  const kept = chat?.state ? !Object.hasOwn(chat.state.keys, from) : await hasAsked(chatId);
  const size = env.body.ct.length;
  if (!kept && size > SIZE_MAX) return;
  const unlisted = await unlistedOnes(app);
  const one: Unlisted = { env, chatId, at: Date.now(), ...(kept && { kept }) };
  if (kept) await db.kvSet(STRANGER_KEY + env.id, one);
  unlisted.push(one);
  const isTooMuch = () =>
    unlisted.length > WAITING_MAX ||
    unlisted.reduce((total, { env }) => total + (env.body.ct.length > SIZE_MAX ? env.body.ct.length : 0), 0) > STRANGERS_MAX;
  while (isTooMuch()) {
    const [gone] = unlisted.splice(unlisted.indexOf(surplus(unlisted, ({ env }) => env.from)), 1);
    await forgetStranger(gone!);
  }
  if (chat?.state) app._demanderEtat(chat, from);
}

/** Takes in what has been written by those whom the lists of a group now name. */
export async function welcome(app: App): Promise<void> {
  const mail = app._mail;
  await unlistedOnes(app);
  const now = Date.now();
  const isOver = ({ at, kept }: Unlisted) => now - at >= (kept ? KEPT : UPDATE_AWAITED);
  const isAdmitted = ({ env, chatId }: Unlisted) => isListed(app, env, chatId);
  const leaving = mail.unlisted.filter(one => isOver(one) || isAdmitted(one));
  if (!leaving.length) return;
  mail.unlisted = mail.unlisted.filter(one => !leaving.includes(one));
  for (const one of leaving) {
    if (isOver(one)) {
      await forgetStranger(one);
      continue;
    }
    app._envelopeSeen.delete(one.env.id);
    app
      ._traiterEnveloppe(one.env)
      .then(() => forgetStranger(one))
      .catch(error => console.warn('[kelvo] message d’un nouveau membre non repris', error));
  }
}

/** The same for a change of the lists that does not wait for it. */
export function welcomeAll(app: App): void {
  void welcome(app).catch(error => console.warn('[kelvo] nouveaux membres non accueillis', error));
}
