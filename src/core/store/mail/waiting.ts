import { db, STORES } from '../../transport/db.ts';
import { type ChatId, T, type UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { OutboxEntry } from '../types.ts';

/** Envelopes on their way that the server has not taken yet, in the key-value store: each a ready entry of the outbox. */
const LIVRAISON = 'livraison:';
const INTERVALLE = 60_000;

/** What memory knows of an entry of the outbox. */
export type Attente = Pick<OutboxEntry, 'peerId' | 'refId' | 'createdAt' | 'type'>;
/** What one person gets about one message stays in order. */
export type Place = Omit<Attente, 'type'>;
export const voie = ({ peerId, refId }: Omit<Place, 'createdAt'>): string => `${peerId.toLowerCase()} ${refId}`;

/** Takes its place behind whatever the same person is being sent about the same message, then works. */
export function enVoie<R>(app: App, peerId: UserId, refId: string | null, travail: () => Promise<R>): Promise<R> {
  return refId ? app._courrier.voies.inOrder(voie({ peerId, refId }), travail) : travail();
}

/** The present, but never the same twice: it gives what waits its order. */
export function instant(app: App): number {
  const courrier = app._courrier;
  courrier.dernierInstant = Math.max(Date.now(), courrier.dernierInstant + 1);
  return courrier.dernierInstant;
}

/** Keeps what is on its way on the disk, in case the page is closed. */
export async function noterLivraison(...entrees: OutboxEntry[]): Promise<void> {
  const rows = entrees.map(entree => ({ k: LIVRAISON + entree.id, v: entree }));
  await db.putMany(STORES.KV, rows).catch(error => console.warn('[kelvo] suivi d’envoi non enregistré', error));
}

/** The server or the outbox has it now. One that stays is only sent once more. */
export async function oublierLivraison(id: string): Promise<void> {
  await db.kvDel(LIVRAISON + id).catch(error => console.warn('[kelvo] suivi d’envoi non effacé', error));
}

async function livraisonsNotees(): Promise<OutboxEntry[]> {
  const livraisons: OutboxEntry[] = [];
  await db.scan(STORES.KV, ({ k, v }) => {
    if (k.startsWith(LIVRAISON)) livraisons.push(v);
  });
  return livraisons;
}

/** Ends the watch of a direct send in memory; its row on the disk stays until the server has the envelope. */
export function cesserVeille(app: App, cle: string): void {
  clearTimeout(app._livraisons.get(cle)?.timer);
  app._livraisons.delete(cle);
}

function connaitre(app: App, { id, peerId, refId, createdAt, type }: OutboxEntry): void {
  app._courrier.attentes.set(id, { peerId, refId, createdAt, type });
}

export async function mettreEnAttente(app: App, entree: OutboxEntry): Promise<void> {
  await db.put(STORES.OUTBOX, entree);
  await oublierLivraison(entree.id);
  connaitre(app, entree);
  await compterAttentes(app);
}

export async function retirerAttente(app: App, id: string): Promise<void> {
  await db.del(STORES.OUTBOX, id);
  app._courrier.attentes.delete(id);
}

/** Tells how much waits, and sees to it that it is tried again. */
export async function compterAttentes(app: App): Promise<void> {
  app.outboxCount = await db.count(STORES.OUTBOX);
  app._announce('outbox', { count: app.outboxCount });
  if (app.outboxCount) prevoirVidage(app);
}

/** While something waits, the outbox is tried once a minute: its back-off may have held an entry back at the last occasion. */
function prevoirVidage(app: App): void {
  const courrier = app._courrier;
  courrier.minuteurVidage ??= setTimeout(() => {
    courrier.minuteurVidage = undefined;
    if (!app.me || !app.net?.isOnline) return; // the next connection empties it
    app._flushOutbox().catch(error => console.warn('[kelvo] boîte d’envoi non vidée', error));
  }, INTERVALLE);
}

/** Makes what a former page left behind known: its outbox, and what was on its way to the server. */
export function reprendreHeritage(app: App): Promise<void> {
  const courrier = app._courrier;
  courrier.heritage ??= (async () => {
    const suivies = new Set([...app._livraisons.values()].map(({ envelope }) => envelope.id));
    for (const entree of await livraisonsNotees()) {
      if (suivies.has(entree.id)) continue;
      await db.put(STORES.OUTBOX, entree);
      await oublierLivraison(entree.id);
    }
    await db.scan(STORES.OUTBOX, entree => connaitre(app, entree));
  })().catch(error => {
    courrier.heritage = null;
    throw error;
  });
  return courrier.heritage;
}

/** Whether something made earlier about the same message still waits for the same person. */
export async function attendAvant(app: App, place: Place): Promise<boolean> {
  if (!place.refId) return false;
  for (const [id, attente] of app._courrier.attentes) {
    if (attente.createdAt >= place.createdAt || voie(attente) !== voie(place)) continue;
    if (await db.get(STORES.OUTBOX, id)) return true;
    app._courrier.attentes.delete(id); // went with its conversation
  }
  return false;
}

/** Whether a message still waits for anybody but the account's own devices. */
export function attendEncore(app: App, msgId: string): boolean {
  return [...app._courrier.attentes.values()].some(
    ({ refId, type, peerId }) => refId === msgId && type === 'message' && peerId !== app.me?.id,
  );
}

/** Ends what waits about a message, but for its deletion, or in a conversation. */
export async function _oublierEnvois(app: App, quoi: { msgId: string } | { chatId: ChatId }): Promise<void> {
  const concerne = ({ chatId, refId, type }: Pick<OutboxEntry, 'chatId' | 'refId' | 'type'>) =>
    'msgId' in quoi ? refId === quoi.msgId && type !== T.DELETE : chatId === quoi.chatId;
  for (const [cle, livraison] of app._livraisons) {
    if (concerne({ ...livraison, type: livraison.envelope.type })) cesserVeille(app, cle);
  }
  for (const livraison of await livraisonsNotees()) if (concerne(livraison)) await oublierLivraison(livraison.id);
  const entrees: string[] = [];
  await db.scan(STORES.OUTBOX, entree => {
    if (concerne(entree)) entrees.push(entree.id);
  });
  if (!entrees.length) return;
  for (const id of entrees) await retirerAttente(app, id);
  await compterAttentes(app);
}
