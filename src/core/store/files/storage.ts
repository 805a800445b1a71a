/** The files that this device keeps: their budget, their deletion, and the upkeep that removes what no message needs. */
import { db, type Query, STORES, type StoredFile } from '../../transport/db.ts';
import { purgeParts } from '../../transport/depot.ts';
import { CLASSE_BIBLIOTHEQUE, formatBytes, randomId } from '../../transport/protocol.ts';
import { forgetDated, isDated } from '../dated.ts';
import { nameStored, readHistory } from '../history.ts';
import { Queues } from '../queues.ts';
import type { App } from '../store.ts';
import type { Message, PurgeResult, StorageSummary } from '../types.ts';

const PAGE_BUDGET = Number((globalThis as { KELVO_MAX_FICHIERS?: unknown }).KELVO_MAX_FICHIERS);
/** The attachment bytes that this device keeps: past the browser's own limit not even a text could be stored. */
export const MAX_FICHIERS_OCTETS = PAGE_BUDGET || 2 * 1024 ** 3;

const AGE_MIN = 5 * 60_000;
const UPKEEP_MIN_AGE = 10 * 60_000;

/** Received files are written one after the other, so that no two take the same place. */
const writes = new Queues();

/** A file may come by two roads. Whoever keeps one and completes its message does both in here, and it is kept once. */
export const arrivals = new Queues();

/**
 * Keeps a received file under the id that its message names, or under a new one when a file stands there already: the id is the
 * sender's word. Resolves with the id.
 */
export function keepFile(
  app: App,
  id: string,
  blob: Blob,
  { name, mime, sha256 }: Pick<StoredFile, 'name' | 'mime' | 'sha256'>,
): Promise<string> {
  return writes.inOrder('', async () => {
    const place = (await db.getFile(id)) ? randomId('att') : id;
    await db.putFile(place, blob, { name, mime, sha256, size: blob.size });
    app._octetsFichiers += blob.size;
    return place;
  });
}

/** Whether a file of `taille` bytes may still be kept, once what nobody can reach has gone. */
export async function makeRoom(app: App, taille: number): Promise<boolean> {
  const fits = () => app._octetsFichiers + taille <= MAX_FICHIERS_OCTETS;
  if (fits()) return true;
  await app._mesurerFichiers(); // another page of this browser may have deleted some
  if (fits()) return true;
  const supprimes = await app.purgeOrphanFiles({ minAgeMs: UPKEEP_MIN_AGE }).then(
    purge => purge.supprimes,
    () => 0, // nothing freed: the answer below says so
  );
  if (supprimes) {
    console.info(`[kelvo] quota atteint : ${supprimes} pièce(s) jointe(s) inaccessible(s) libérée(s) avant de refuser`);
  }
  return fits();
}

/** Deletes a file; false when it is still there. `what` names it in the console. */
async function deleteFile(app: App, id: string, octets: number, what = 'pièce jointe'): Promise<boolean> {
  try {
    await db.deleteFile(id);
  } catch (error) {
    console.warn(`[kelvo] ${what} non supprimée`, id, (error as Error).message);
    return false;
  }
  app._octetsFichiers = Math.max(0, app._octetsFichiers - octets);
  return true;
}

/** Deletes stored messages, each handed to `visit` first: false keeps it. Resolves with their files and the sizes of these. */
export async function deleteMessages(
  indexName: 'chat' | 'chatTs' | null,
  query: Query,
  visit?: (message: Message) => unknown,
): Promise<Map<string, number>> {
  const files = new Map<string, number>();
  const dated: Message[] = [];
  await db.deleteByIndex(STORES.MESSAGES, indexName, query, message => {
    if (visit?.(message) === false) return false;
    if (isDated(message)) dated.push(message);
    const { attachment, outgoing } = message;
    // Until a received file is here, its id is only what the sender says.
    if (attachment && (outgoing || !attachment.pending)) files.set(attachment.id, attachment.size || 0);
    return true;
  });
  await forgetDated(dated);
  return files;
}

export async function deleteFiles(app: App, files: Map<string, number>, what?: string): Promise<void> {
  for (const [id, taille] of files) await deleteFile(app, id, taille, what);
}

export async function purgeOrphanFiles(
  app: App,
  { minAgeMs = AGE_MIN, dryRun = false }: { minAgeMs?: number; dryRun?: boolean } = {},
): Promise<PurgeResult> {
  const balance: PurgeResult = { examines: 0, supprimes: 0, octets: 0, conserves: 0 };
  const now = Date.now();
  if (!dryRun) await purgeParts();
  const referenced = await app._fichiersReferencees();
  for (const { id, at, blob, size } of await db.getAll(STORES.FILES)) {
    balance.examines += 1;
    // A file is written before its message.
    if (referenced.has(id) || (at && now - at < minAgeMs)) {
      balance.conserves += 1;
      continue;
    }
    const octets = blob?.size ?? size ?? 0;
    if (!dryRun && !(await deleteFile(app, id, octets, 'pièce jointe orpheline'))) continue;
    balance.supprimes += 1;
    balance.octets += octets;
  }
  if (!dryRun && balance.supprimes) {
    const { supprimes, octets } = balance;
    console.info(`[kelvo] entretien : ${supprimes} pièce(s) jointe(s) inaccessible(s) supprimée(s), ${octets} octets libérés`);
    await app._mesurerFichiers();
  }
  return balance;
}

export async function storageInfo(app: App): Promise<StorageSummary> {
  const { usage, quota } = (await db.estimate()) ?? { usage: 0, quota: 0 };
  const [messages, chats, files] = await Promise.all([STORES.MESSAGES, STORES.CHATS, STORES.FILES].map(db.count));
  await app._mesurerFichiers(); // each page of this browser knows of its own files alone
  return {
    usage,
    quota,
    messages: messages!,
    chats: chats!,
    files: files!,
    fileBytes: app._octetsFichiers,
    fileLimitBytes: MAX_FICHIERS_OCTETS,
  };
}

export async function _entretienStockage(app: App): Promise<void> {
  try {
    await nameStored();
    const { supprimes, octets } = await app.purgeOrphanFiles({ minAgeMs: UPKEEP_MIN_AGE });
    if (supprimes) app._toast('info', 'storage-cleaned', { n: supprimes, taille: formatBytes(octets) });
    app._announce('storage', await app.storageInfo());
  } catch (error) {
    console.warn('[kelvo] entretien du stockage impossible', (error as Error).message);
  }
}

export async function _mesurerFichiers(app: App): Promise<{ octets: number; nombre: number }> {
  const files = await db.getAll(STORES.FILES);
  const octets = files.reduce((total, { blob, size }) => total + (blob?.size ?? size ?? 0), 0);
  app._octetsFichiers = octets;
  return { octets, nombre: files.length };
}

export async function _fichiersReferencees(app: App): Promise<Set<string>> {
  const ids = new Set<string>();
  await readHistory(null, page => {
    for (const { attachment } of page) if (attachment?.id) ids.add(attachment.id);
  });
  for (const { library } of app.chats.values()) for (const { id } of library?.entries ?? []) ids.add(id);
  // A document on its way into a library is in none yet.
  for (const { classe, attachmentId } of await db.getAll(STORES.DEPOTS))
    if (classe === CLASSE_BIBLIOTHEQUE) ids.add(attachmentId);
  return ids;
}
