import { db, STORES } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import type { Envelope, UserId } from '../../transport/protocol.ts';
import { changeMessage } from '../messages.ts';
import { type ContactWithKeys, contactWithKeys } from '../people/directory.ts';
import type { App } from '../store.ts';
import type { Message, OutboxEntry } from '../types.ts';
import { TYPES_BLOQUES_SUR_CHANGEMENT } from './delivery.ts';
import { handOverDirectly, isHandedOver, letEarlierPass } from './handover.ts';
import { resumeInterrupted } from './retry.ts';
import { seal } from './sealing.ts';
import { adoptHeritage, countWaiting, laneOf, removeWaiting, stillWaits } from './waiting.ts';

const ATTEMPTS_MAX = 200;

/** The wait after the n-th failed attempt. */
const backoff = (attempts: number): number => 2000 * 2 ** Math.min(attempts, 7);

interface Flush {
  force: boolean;
  /** False once the server has proved to be out of reach: the rest of this run tries direct links only. */
  serveur: boolean;
}

/** One run at a time; a call during a run asks for one more. */
export function _flushOutbox(
  app: App,
  onlyPeer: UserId | null = null,
  { force = false }: { force?: boolean } = {},
): Promise<void> {
  const mail = app._mail;
  const { demande } = mail;
  mail.demande = demande
    ? { peerId: demande.peerId === onlyPeer ? onlyPeer : null, force: demande.force || force }
    : { peerId: onlyPeer, force };
  mail.flushing ??= flushAll(app).finally(() => {
    mail.flushing = null;
  });
  return mail.flushing;
}

async function flushAll(app: App): Promise<void> {
  const mail = app._mail;
  try {
    while (mail.demande) {
      const { peerId, force } = mail.demande;
      mail.demande = null;
      await vider(app, peerId, { force, serveur: true });
    }
  } finally {
    mail.demande = null;
  }
}

async function vider(app: App, onlyPeer: UserId | null, flushing: Flush): Promise<void> {
  const compte = app.me?.id;
  const { lanes } = app._mail;
  await adoptHeritage(app);
  if (!onlyPeer) await resumeInterrupted(app);

  const entrees: Pick<OutboxEntry, 'id' | 'peerId' | 'refId' | 'nextAttemptAt'>[] = [];
  await db.scan(
    STORES.OUTBOX,
    ({ id, peerId, refId, nextAttemptAt }) => {
      entrees.push({ id, peerId, refId, nextAttemptAt });
    },
    { indexName: 'createdAt' },
  );
  if (!entrees.length && !app.outboxCount) return;

  const heldBack = new Set<string>();
  for (const { id, peerId, refId, nextAttemptAt = 0 } of entrees) {
    if (onlyPeer && peerId !== onlyPeer) continue;
    const file = refId ? laneOf({ peerId, refId }) : id;
    if (heldBack.has(file)) continue;
    const wall = flushing.force || nextAttemptAt <= Date.now();
    const gone = wall && (await lanes.inOrder(file, () => attempt(app, id, flushing)));
    if (!gone) heldBack.add(file);
    if (!app.me || app.me.id !== compte) return;
  }

  await countWaiting(app);
}

/** Tries one entry; true when it has left the outbox. */
async function attempt(app: App, id: string, flushing: Flush): Promise<boolean> {
  const entree = await db.get(STORES.OUTBOX, id);
  if (!entree) return true;
  const { chatId, msgId, refId = null, createdAt } = entree;
  if (!(await letEarlierPass(app, entree))) return false;

  let envelope = entree.envelope;
  if (!envelope) {
    const sealed = await sealBody(app, entree);
    if (typeof sealed === 'boolean') return sealed;
    envelope = sealed;
  } else if (envelope.from !== app.me?.id) {
    return giveUp(app, entree); // sealed by the account's former id, which the server no longer lets speak
  }

  const handover = { peerId: entree.peerId, envelope, chatId, msgId, refId, createdAt, queue: true };
  const direct = await handOverDirectly(app, handover);
  const statut = direct || !flushing.serveur ? 'failed' : await app._net().relay(envelope);
  if (direct || isHandedOver(statut)) {
    await removeWaiting(app, id);
    if (chatId && msgId) await app._patchMessage(chatId, msgId, { state: 'sent' });
    else await settleGroup(app, entree);
    return true;
  }
  if (!app.net?.isOnline) {
    flushing.serveur = false; // nobody refused anything: the next connection tries again at once
    return false;
  }
  return reporter(app, { ...entree, envelope });
}

async function reporter(app: App, { corps, ...entree }: OutboxEntry): Promise<boolean> {
  const attempts = entree.attempts + 1;
  if (attempts > ATTEMPTS_MAX) return giveUp(app, entree);
  // Its conversation may have been deleted during the attempt.
  if (!(await db.get(STORES.OUTBOX, entree.id))) return true;
  const rest = { ...entree, attempts, nextAttemptAt: Date.now() + backoff(attempts) };
  await db.put(STORES.OUTBOX, entree.envelope ? rest : { ...rest, corps });
  return false;
}

/** Seals what was written before the recipient's keys were known; else says whether the entry is gone. */
async function sealBody(app: App, entree: OutboxEntry): Promise<Envelope | boolean> {
  const { id, peerId, chatId, msgId, type, corps = {} } = entree;
  let contact: ContactWithKeys;
  try {
    contact = await contactWithKeys(app, peerId);
  } catch (error) {
    const { status } = error as ApiError;
    if (status === 404) return giveUp(app, entree);
    return status && status !== 429 ? reporter(app, entree) : false;
  }
  if (contact.keyChange && TYPES_BLOQUES_SUR_CHANGEMENT.has(type)) {
    app._signalerChangementCle(contact);
    await removeWaiting(app, id);
    if (chatId && msgId) await app._patchMessage(chatId, msgId, { state: 'failed' });
    return true;
  }
  try {
    return await seal(app, contact, type, corps, id);
  } catch (error) {
    console.error('[kelvo] clé inutilisable', peerId, error);
    return giveUp(app, entree);
  }
}

/** Nothing more is tried, and the user is no longer told to wait. */
async function giveUp(app: App, entree: OutboxEntry): Promise<true> {
  const { id, chatId, msgId } = entree;
  await removeWaiting(app, id);
  if (chatId && msgId) await changeMessage(app, chatId, msgId, ifWaiting('failed'));
  else await settleGroup(app, entree);
  return true;
}

/** A group message has left when nothing of it waits any more. */
async function settleGroup(app: App, { peerId, chatId, refId, type }: OutboxEntry): Promise<void> {
  if (!chatId || !refId || type !== 'message' || peerId === app.me?.id || stillWaits(app, refId)) return;
  await changeMessage(app, chatId, refId, ifWaiting('sent'));
}

const ifWaiting = (state: Message['state']) => (message: Message) => (message.state === 'queued' ? { state } : null);
