/**
 * Reception: `mailbox.ts` brings the envelopes in their order, this module checks, opens and hands each to what its type
 * concerns, and `receive-message.ts` makes a message of those that hold one.
 */
import { groupIdValide } from '../../groups/names.ts';
import { db, STORES } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import {
  type ChatId,
  chatIdForGroup,
  dmChatId,
  type Envelope,
  T,
  type UserId,
  validateEnvelope,
} from '../../transport/protocol.ts';
import { isPassing } from '../chats.ts';
import { SKEW_MAX } from '../clocks.ts';
import { hasUsualFields, hasUsualSize, ID_MAX } from '../limits.ts';
import { hasParted, receiveEnd } from '../people/contact-requests.ts';
import { canonicalUserId } from '../people/contacts.ts';
import { isVisible } from '../sight.ts';
import type { App } from '../store.ts';
import type { Chat, EnvelopeDrop } from '../types.ts';
import { groupOfBody, isAdmitted } from './admission.ts';
import { TYPES_SYNCHRONISES } from './delivery.ts';
import { actOnMessage, adopt, awaitLists, welcome } from './early-actions.ts';
import { isSincere, openEnvelope } from './sealing.ts';

const SEEN_MAX = 5000;
const REFUSED_MAX = 60;
const FAILURES_MAX = 5;
/** A device that has stored nothing for so long says so. */
const REFUSED_LONG = 60_000;

/** What an envelope brought could not be kept: it is read from the mailbox again, and the position waits for it. */
export class ToRead extends Error {}

/** Whether its sender may write can't be told, because the server's list of contacts does not come: that is asked again. */
export class ToJudge extends ToRead {}

/** Calls and typing marks are worth something now or never: they wait for nobody. */
export const isUrgent = (env: Envelope | undefined): boolean => env?.type === T.CALL || env?.type === T.TYPING;

/**
 * Takes in one envelope that comes live, or waited in the mailbox until `pulledAt`; resolves when it is handled, be it by another copy
 * of it. What one person sends is handled in the order in which it came. Fails with `ToRead` when it must be read again.
 */
export async function _traiterEnveloppe(app: App, env: Envelope, viaP2P: UserId | null, pulledAt: number | null): Promise<void> {
  const { inProgress, senders } = app._mail;
  if (!validateEnvelope(env) || !hasUsualSize(env)) return app._drop(env, 'enveloppe_invalide');
  // The server vouches for the sender of what it relays; on a direct link only the link itself does.
  if (viaP2P && viaP2P.toLowerCase() !== env.from.toLowerCase()) return app._drop(env, 'expediteur_inconnu');
  const running = inProgress.get(env.id);
  if (running || app._envelopeSeen.has(env.id)) return running;
  app._envelopeSeen.add(env.id);
  if (app._envelopeSeen.size > SEEN_MAX) app._envelopeSeen = new Set([env.id]);

  const arrival = pulledAt ?? Date.now(); // before its turn: one question to the server then serves all that a stranger has sent
  const work = () => handle(app, env, viaP2P, pulledAt, arrival);
  const handling = isUrgent(env) ? work() : senders.inOrder(env.from.toLowerCase(), work);
  inProgress.set(env.id, handling);
  try {
    await handling;
  } finally {
    inProgress.delete(env.id);
  }
}

async function handle(app: App, env: Envelope, viaP2P: UserId | null, pulledAt: number | null, arrival: number): Promise<void> {
  if (!app.me) return fail(app, env, new Error('compte fermé'));
  const self = app.me.id;
  // In another spelling, the user's own id or a contact's would pass for somebody new.
  const from = canonicalUserId(env.from);
  const own = from === self;
  const contact = own ? null : app.findContact(from);
  const opened = await openEnvelope(app, env, contact, own);
  if (!opened) return;
  const { body, key } = opened;
  if (!hasUsualFields(body) || !isSincere(env, body, self)) return app._drop(env, 'enveloppe_invalide');
  const group = groupOfBody(env.type, body);
  // Who has only asked to be a contact speaks for himself: to a group he is a stranger, brings nobody else in, and does not ring.
  const asker = contact?.incomingRequest && !contact.added && !contact.outgoingRequest;
  // Whom the user has removed or refused is one too, though a group that both are in has brought his keys back.
  const isUnmet = contact && !mayAnswer(app, env.type, group) && isPassing(app, contact);
  const isStranger =
    !contact || isUnmet || (asker && (group || env.type === T.CALL)) || (!contact.blocked && (await hasParted(app, from)));
  if (!own && isStranger) {
    try {
      if (!(await isAdmitted(app, from, env.type, body, key, arrival))) {
        if (group && !isUrgent(env)) await awaitLists(app, env, group);
        return app._drop(env, 'expediteur_inconnu');
      }
    } catch (error) {
      return fail(app, env, error);
    }
  }
  if (asker && env.type !== T.CONTACT_REQUEST) {
    app._recogniseAccepted(arrival).catch(error => console.warn('[kelvo] demande non vérifiée', error));
  }
  if (!own && app.findContact(from)?.blocked) return app._drop(env, 'expediteur_bloque');
  if (own && env.type !== T.CALL && env.type !== T.CONTACT_REMOVE && !TYPES_SYNCHRONISES.has(env.type)) return;

  app._announce('envelope-in', { from, type: env.type, via: viaP2P ?? 'relay' });
  if (env.type === T.CALL && pulledAt === null) countAsSentNow(body, arrival);
  try {
    await dispatch(app, contact?.id ?? from, env, body);
  } catch (error) {
    if (!comesFromDatabase(error)) throw error;
    return fail(app, env, error);
  }
  if (app._mail.failures.delete(env.id)) app._mail.refusalTold = false;
}

/** Whether it may answer what this device has asked a stranger: which version of a group names him. */
const mayAnswer = (app: App, type: Envelope['type'], group: ChatId | null): boolean =>
  type === T.GROUP_SYNC && !!group && (!!app.chats.get(group)?.state || app._deletedGroups.has(group));

/**
 * Between two clocks that differ by minutes a call that comes live would seem to be over, and the phone stay silent. A page that was
 * frozen gets its frames late: those are as old as they say.
 */
function countAsSentNow(body: { sentAt?: unknown }, arrival: number): void {
  if (!(Number(body.sentAt) < arrival - SKEW_MAX)) body.sentAt = arrival;
}

export function _drop(app: App, env: Envelope, reason: EnvelopeDrop['reason'], extra = ''): void {
  const from = String(env?.from ?? '').slice(0, ID_MAX);
  const type = String(env?.type ?? '').slice(0, ID_MAX);
  console.warn('[kelvo] enveloppe écartée :', reason, type, 'de', from, extra);
  app.envelopeDrops.push({ from, type, reason, extra, at: Date.now() });
  if (app.envelopeDrops.length > REFUSED_MAX) app.envelopeDrops.shift();
}

async function dispatch(app: App, from: UserId, env: Envelope, body: any): Promise<unknown> {
  switch (env.type) {
    case T.MESSAGE:
      await app._receiveMessage(from, body, env);
      return adopt(app, body.msgId);
    case T.EDIT:
    case T.DELETE:
    case T.REACTION:
      return actOnMessage(app, { envId: env.id, from, type: env.type, body, size: env.body.ct.length });
    case T.RECEIPT:
      return app._receiveReceipt(from, body);
    case T.TYPING:
      return app._receiveTyping(from, body);
    case T.CONTACT_REQUEST:
      return app._receiveContactRequest(from, body);
    case T.CONTACT_ACCEPT:
      return app._receiveContactAccept(from, body);
    case T.CONTACT_REJECT:
    case T.CONTACT_REMOVE:
      return receiveEnd(app, from, body);
    case T.GROUP_UPDATE:
      await app._receiveGroupUpdate(from, body);
      return welcome(app);
    case T.GROUP_SYNC:
      // A newcomer's documents may be here before the version that names him
      if (body.action === 'library-update' && groupIdValide(body.groupId))
        await awaitLists(app, env, chatIdForGroup(body.groupId));
      return app._receiveGroupSync(from, body);
    case T.PROFILE:
      return app._receiveProfile(from, body);
    case T.EPHEMERAL:
      return app._receiveEphemere(from, body);
    case T.CALL: {
      const signal = { ...body, from };
      return app.onCallSignal ? app.onCallSignal(signal) : app._announce('call-signal', signal);
    }
  }
}

const DATABASE_ERRORS = new Set([
  'QuotaExceededError',
  'AbortError',
  'UnknownError',
  'InvalidStateError',
  'TransactionInactiveError',
  'TimeoutError',
  'DataError',
  'NotReadableError',
]);

function comesFromDatabase(error: unknown): boolean {
  const { name, message } = error as Error;
  return DATABASE_ERRORS.has(name) || message === 'transaction interrompue';
}

/** Whether the fault is the device's own: its disk is full, or its database takes nothing at present. */
async function isRefusing(error: unknown): Promise<boolean> {
  if (!comesFromDatabase(error)) return false;
  if ((error as Error).name === 'QuotaExceededError') return true;
  return db.put(STORES.KV, { k: 'essai', v: 0 }).then(
    () => false,
    () => true,
  );
}

/** Has the envelope read again. One that fails although others can be stored is passed over in the end. */
async function fail(app: App, env: Envelope, cause: unknown): Promise<void> {
  const mail = app._mail;
  const { offline, status } = cause as ApiError;
  if (offline || status) {
    app._envelopeSeen.delete(env.id);
    throw new ToJudge(String(cause), { cause });
  }
  const { attempts, since } = mail.failures.get(env.id) ?? { attempts: 0, since: Date.now() };
  const refusing = await isRefusing(cause);
  if (!refusing && attempts + 1 >= FAILURES_MAX) {
    mail.failures.delete(env.id);
    console.error('[kelvo] enveloppe abandonnée', env.type, env.from, cause);
    return;
  }
  mail.failures.set(env.id, { attempts: attempts + Number(!refusing), since });
  if (refusing && !mail.refusalTold && isVisible() && Date.now() - since >= REFUSED_LONG) {
    mail.refusalTold = true;
    app._toast('error', 'storage-refused');
  }
  app._envelopeSeen.delete(env.id);
  throw new ToRead(String(cause), { cause });
}

export function _chatIdFor(app: App, fromId: UserId, body: { groupId?: string | null }): ChatId {
  return body.groupId ? chatIdForGroup(body.groupId) : dmChatId(app.me!.id, fromId);
}

/** The conversation that a received body is about, when its sender takes part in it. */
export function sharedChat(app: App, fromId: UserId, body: { chatId?: unknown; groupId?: string | null }): Chat | null {
  const chat = app.chats.get(typeof body.chatId === 'string' ? body.chatId : app._chatIdFor(fromId, body));
  if (!chat) return null;
  const takesPart = fromId === app.me?.id || (chat.type === 'group' ? chat.members.includes(fromId) : chat.peerId === fromId);
  return takesPart ? chat : null;
}
