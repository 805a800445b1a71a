import { db, STORES } from '../transport/db.ts';
import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { OutboxEntry } from './types.ts';

/** Envelopes on their way that the server has not taken yet, in the key-value store: each a ready entry of the outbox. */
export const LIVRAISON = 'livraison:';
const INTERVALLE = 60_000;

export const voie = (peerId: UserId, refId: string): string => `${peerId.toLowerCase()} ${refId}`;

/** The present, but never the same twice: it gives what waits its order. */
export function instant(app: App): number {
  const courrier = app._courrier;
  courrier.dernierInstant = Math.max(Date.now(), courrier.dernierInstant + 1);
  return courrier.dernierInstant;
}

/** Ends the watch of a direct send in memory; its row on the disk stays until the server has the envelope. */
export function oublier(app: App, cle: string): void {
  clearTimeout(app._livraisons.get(cle)?.timer);
  app._livraisons.delete(cle);
}

function connaitre(app: App, { id, peerId, refId = null, type, createdAt }: OutboxEntry): void {
  app._courrier.attentes.set(id, { peerId, refId, type, createdAt });
}

export async function mettreEnAttente(app: App, entree: OutboxEntry): Promise<void> {
  await db.put(STORES.OUTBOX, entree);
  await db.kvDel(LIVRAISON + entree.id);
  connaitre(app, entree);
  app.outboxCount += 1;
  app._announce('outbox', { count: app.outboxCount });
  prevoirVidage(app);
}

export async function retirerAttente(app: App, id: string): Promise<void> {
  await db.del(STORES.OUTBOX, id);
  app._courrier.attentes.delete(id);
}

/** While something waits, the outbox is tried once a minute: its back-off may have held an entry back at the last occasion. */
export function prevoirVidage(app: App): void {
  const courrier = app._courrier;
  courrier.minuteur ??= setTimeout(() => {
    courrier.minuteur = undefined;
    if (!app.me || !app.net?.isOnline) return; // the next connection empties it
    app._flushOutbox().catch(error => console.warn('[kelvo] boîte d’envoi non vidée', error));
  }, INTERVALLE);
}

/** Makes what a former page left behind known: its outbox, and what was on its way to the server. */
export function reprendreHeritage(app: App): Promise<void> {
  const courrier = app._courrier;
  courrier.heritage ??= (async () => {
    const suivies = new Set([...app._livraisons.values()].map(({ envelope }) => envelope.id));
    const livraisons: OutboxEntry[] = [];
    await db.scan(STORES.KV, ({ k, v }) => {
      if (k.startsWith(LIVRAISON) && !suivies.has(v.id)) livraisons.push(v);
    });
    for (const entree of livraisons) {
      await db.put(STORES.OUTBOX, entree);
      await db.kvDel(LIVRAISON + entree.id);
    }
    await db.scan(STORES.OUTBOX, entree => connaitre(app, entree));
  })().catch(error => {
    courrier.heritage = null;
    throw error;
  });
  return courrier.heritage;
}

/** Whether something made earlier about the same message still waits for the same person. */
export async function attendAvant(app: App, peerId: UserId, refId: string, createdAt: number): Promise<boolean> {
  for (const [id, attente] of app._courrier.attentes) {
    if (attente.refId !== refId || attente.createdAt >= createdAt || voie(attente.peerId, refId) !== voie(peerId, refId))
      continue;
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

export async function _oublierEnvois(app: App, quoi: { msgId: string } | { chatId: ChatId }): Promise<void> {
  const concerne = ({ chatId, refId }: { chatId: ChatId | null; refId?: string | null }) =>
    'msgId' in quoi ? refId === quoi.msgId : chatId === quoi.chatId;
  for (const [cle, livraison] of app._livraisons) if (concerne(livraison)) oublier(app, cle);
  const livraisons: string[] = [];
  await db.scan(STORES.KV, ({ k, v }) => {
    if (k.startsWith(LIVRAISON) && concerne(v)) livraisons.push(k);
  });
  for (const cle of livraisons) await db.kvDel(cle);
  const entrees: string[] = [];
  await db.scan(STORES.OUTBOX, entree => {
    if (concerne(entree)) entrees.push(entree.id);
  });
  if (!entrees.length) return;
  for (const id of entrees) await retirerAttente(app, id);
  app.outboxCount = Math.max(0, app.outboxCount - entrees.length);
  app._announce('outbox', { count: app.outboxCount });
}
