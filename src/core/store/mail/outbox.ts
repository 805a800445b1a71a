import { db, STORES } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import type { Envelope, UserId } from '../../transport/protocol.ts';
import { changerMessage } from '../messages.ts';
import { type ContactAvecCles, contactAvecCles } from '../people/directory.ts';
import type { App } from '../store.ts';
import type { Message, OutboxEntry } from '../types.ts';
import { TYPES_BLOQUES_SUR_CHANGEMENT } from './delivery.ts';
import { estRemis, laisserPasser, remettreDirectement } from './handover.ts';
import { reprendreInterrompus } from './retry.ts';
import { sceller } from './sealing.ts';
import { attendEncore, compterAttentes, reprendreHeritage, retirerAttente, voie } from './waiting.ts';

const ESSAIS_MAX = 200;

/** The wait after the n-th failed attempt. */
const recul = (essais: number): number => 2000 * 2 ** Math.min(essais, 7);

interface Vidage {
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
  const courrier = app._courrier;
  const { demande } = courrier;
  courrier.demande = demande
    ? { peerId: demande.peerId === onlyPeer ? onlyPeer : null, force: demande.force || force }
    : { peerId: onlyPeer, force };
  courrier.vidage ??= viderTout(app).finally(() => {
    courrier.vidage = null;
  });
  return courrier.vidage;
}

async function viderTout(app: App): Promise<void> {
  const courrier = app._courrier;
  try {
    while (courrier.demande) {
      const { peerId, force } = courrier.demande;
      courrier.demande = null;
      await vider(app, peerId, { force, serveur: true });
    }
  } finally {
    courrier.demande = null;
  }
}

async function vider(app: App, onlyPeer: UserId | null, vidage: Vidage): Promise<void> {
  const compte = app.me?.id;
  const { voies } = app._courrier;
  await reprendreHeritage(app);
  if (!onlyPeer) await reprendreInterrompus(app);

  const entrees: Pick<OutboxEntry, 'id' | 'peerId' | 'refId' | 'nextAttemptAt'>[] = [];
  await db.scan(
    STORES.OUTBOX,
    ({ id, peerId, refId, nextAttemptAt }) => {
      entrees.push({ id, peerId, refId, nextAttemptAt });
    },
    { indexName: 'createdAt' },
  );
  if (!entrees.length && !app.outboxCount) return;

  const retenues = new Set<string>();
  for (const { id, peerId, refId, nextAttemptAt = 0 } of entrees) {
    if (onlyPeer && peerId !== onlyPeer) continue;
    const file = refId ? voie({ peerId, refId }) : id;
    if (retenues.has(file)) continue;
    const mur = vidage.force || nextAttemptAt <= Date.now();
    const parti = mur && (await voies.inOrder(file, () => essayer(app, id, vidage)));
    if (!parti) retenues.add(file);
    if (!app.me || app.me.id !== compte) return;
  }

  await compterAttentes(app);
}

/** Tries one entry; true when it has left the outbox. */
async function essayer(app: App, id: string, vidage: Vidage): Promise<boolean> {
  const entree = await db.get(STORES.OUTBOX, id);
  if (!entree) return true;
  const { chatId, msgId, refId = null, createdAt } = entree;
  if (!(await laisserPasser(app, entree))) return false;

  let envelope = entree.envelope;
  if (!envelope) {
    const scellee = await scellerCorps(app, entree);
    if (typeof scellee === 'boolean') return scellee;
    envelope = scellee;
  } else if (envelope.from !== app.me?.id) {
    return abandonner(app, entree); // sealed by the account's former id, which the server no longer lets speak
  }

  const remise = { peerId: entree.peerId, envelope, chatId, msgId, refId, createdAt, queue: true };
  const direct = await remettreDirectement(app, remise);
  const statut = direct || !vidage.serveur ? 'failed' : await app._net().relay(envelope);
  if (direct || estRemis(statut)) {
    await retirerAttente(app, id);
    if (chatId && msgId) await app._patchMessage(chatId, msgId, { state: 'sent' });
    else await solderGroupe(app, entree);
    return true;
  }
  if (!app.net?.isOnline) {
    vidage.serveur = false; // nobody refused anything: the next connection tries again at once
    return false;
  }
  return reporter(app, { ...entree, envelope });
}

async function reporter(app: App, { corps, ...entree }: OutboxEntry): Promise<boolean> {
  const attempts = entree.attempts + 1;
  if (attempts > ESSAIS_MAX) return abandonner(app, entree);
  // Its conversation may have been deleted during the attempt.
  if (!(await db.get(STORES.OUTBOX, entree.id))) return true;
  const reste = { ...entree, attempts, nextAttemptAt: Date.now() + recul(attempts) };
  await db.put(STORES.OUTBOX, entree.envelope ? reste : { ...reste, corps });
  return false;
}

/** Seals what was written before the recipient's keys were known; else says whether the entry is gone. */
async function scellerCorps(app: App, entree: OutboxEntry): Promise<Envelope | boolean> {
  const { id, peerId, chatId, msgId, type, corps = {} } = entree;
  let contact: ContactAvecCles;
  try {
    contact = await contactAvecCles(app, peerId);
  } catch (error) {
    const { status } = error as ApiError;
    if (status === 404) return abandonner(app, entree);
    return status && status !== 429 ? reporter(app, entree) : false;
  }
  if (contact.keyChange && TYPES_BLOQUES_SUR_CHANGEMENT.has(type)) {
    app._signalerChangementCle(contact);
    await retirerAttente(app, id);
    if (chatId && msgId) await app._patchMessage(chatId, msgId, { state: 'failed' });
    return true;
  }
  try {
    return await sceller(app, contact, type, corps, id);
  } catch (error) {
    console.error('[kelvo] clé inutilisable', peerId, error);
    return abandonner(app, entree);
  }
}

/** Nothing more is tried, and the user is no longer told to wait. */
async function abandonner(app: App, entree: OutboxEntry): Promise<true> {
  const { id, chatId, msgId } = entree;
  await retirerAttente(app, id);
  if (chatId && msgId) await changerMessage(app, chatId, msgId, siEnAttente('failed'));
  else await solderGroupe(app, entree);
  return true;
}

/** A group message has left when nothing of it waits any more. */
async function solderGroupe(app: App, { peerId, chatId, refId, type }: OutboxEntry): Promise<void> {
  if (!chatId || !refId || type !== 'message' || peerId === app.me?.id || attendEncore(app, refId)) return;
  await changerMessage(app, chatId, refId, siEnAttente('sent'));
}

const siEnAttente = (state: Message['state']) => (message: Message) => (message.state === 'queued' ? { state } : null);
