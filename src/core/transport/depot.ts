/**
 * Files that wait on the server for their recipients, as blocks that only these can open. Uploads and downloads go on where they
 * were interrupted.
 */
import { db, STORES } from './db.ts';
import type { ApiError, Net } from './net.ts';
import { answered, unlessSilent } from './net-traffic.ts';
import { hex, randomBytes } from './octets.ts';
import { b64ToBytes, bytesToB64, type ChatId, CLASSE_BIBLIOTHEQUE, CLASSE_DEPOT, MAX_FILE_SIZE } from './protocol.ts';

export interface DepositManifest {
  id: string;
  taille: number;
  tailleBloc: number;
  nbBlocs: number;
  sha256: string;
  cle: string;
}
export interface DepositJob extends DepositManifest {
  /** That of the deposit; behind it may stand what the job of another message differs by. */
  id: string;
  attachmentId: string;
  chatId: ChatId;
  msgId: string | null;
  nom: string;
  mime: string;
  classe?: 'depot' | 'bibliotheque'; // sending jobs
  blocs?: number[]; // sending jobs
  sens?: 'reception';
  morceaux?: Record<number, Blob | Uint8Array>; // received blocks, in jobs of former versions only
  economie?: boolean; // receiving jobs
  etat: 'attente' | 'envoi' | 'pret' | 'erreur' | 'recu';
  erreur?: string | null;
  cree: number;
  tentatives?: number;
}

/** Only an upload takes longer to be answered. */
export const ANSWER_AWAITED = 20_000;

/** A block of which nothing has moved for so long is sent again. The last bytes of a slow line need their time. */
const SILENCE_MAX = 60_000;

/** Plaintext bytes of one block; the server counts in the same blocks. */
export const TAILLE_BLOC = 8 * 1024 * 1024;

/** What a deposit needs of the store: the account's token and the server link. */
interface Depositor {
  token: string | null;
  _net(): Net;
}
interface Progress {
  /** Called after each block that this run has moved, with the part of the file that is done; an upload waits for it. */
  onProgress?: (ratio: number) => unknown;
  /** Called now and then while a block is on its way, with the part of the file that has moved: over a slow line one takes minutes. */
  onMoved?: (ratio: number) => void;
}

/** The part of a block between two calls of `onMoved`. */
const MOVED_STEP = 0.05;
/** What sealing adds to a block. */
const SEAL = 16;

/** Tells `onMoved` of the bytes of one block; the end is told by `onProgress`, once the block is where it belongs. */
function movedIn({ taille, nbBlocs }: DepositJob, index: number, onMoved: Progress['onMoved']): (bytes: number) => void {
  const size = Math.min(TAILLE_BLOC, taille - index * TAILLE_BLOC) + SEAL;
  let told = 0;
  return bytes => {
    const part = bytes / size;
    if (part >= 1 || part - told < MOVED_STEP) return;
    told = part;
    onMoved?.((index + part) / nbBlocs);
  };
}

const blockCount = (taille: number) => Math.max(1, Math.ceil(taille / TAILLE_BLOC));

const DEPOSIT_ID = 32;

/** The deposit of a job. */
export const depositOf = (jobId: string) => jobId.slice(0, DEPOSIT_ID);

/** The job of a message whose deposit another message has named before: one of the two may be wrong about it. */
export const secondJob = (depositId: string, msgId: string): string => `${depositId}~${msgId}`;

export function identifiantDepot(): string {
  return hex(randomBytes(16));
}

/** Above this size a file is hashed in steps: the platform's digest would hold it in memory twice. */
const WHOLE_DIGEST_MAX = 64 * 1024 * 1024;
const DIGEST_STEP = 1024 * 1024;

export async function empreinteSha256(blob: Blob): Promise<string> {
  if (blob.size <= WHOLE_DIGEST_MAX) return hex(await crypto.subtle.digest('SHA-256', await blob.arrayBuffer()));
  const { sha256 } = await import('@noble/hashes/sha2.js');
  const digest = sha256.create();
  for (let at = 0; at < blob.size; at += DIGEST_STEP) {
    digest.update(new Uint8Array(await blob.slice(at, at + DIGEST_STEP).arrayBuffer()));
  }
  return hex(digest.digest());
}

/**
 * The IV is the block's index alone: a key serves one file, so each pair of key and IV only ever seals one plaintext,
 * and a block sealed again after an interruption gives the same bytes.
 */
function sealing(index: number): AesGcmParams {
  const iv = new Uint8Array(12);
  new DataView(iv.buffer).setUint32(8, index);
  return { name: 'AES-GCM', iv, additionalData: iv.slice(8), tagLength: 128 };
}

function importKey(cle: string, usage: 'encrypt' | 'decrypt'): Promise<CryptoKey> {
  return crypto.subtle.importKey('raw', b64ToBytes(cle), 'AES-GCM', false, [usage]);
}

export async function chiffrerBloc(cle: string, index: number, plaintext: BufferSource): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await crypto.subtle.encrypt(sealing(index), await importKey(cle, 'encrypt'), plaintext));
}

/** Fails when the bytes, the index or the key do not belong together. */
export async function dechiffrerBloc(cle: string, index: number, stored: BufferSource): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await crypto.subtle.decrypt(sealing(index), await importKey(cle, 'decrypt'), stored));
}

/** The one guard for manifests that come from a peer: its six fields, or null. The id becomes part of request paths. */
export function depotValide(value: unknown): DepositManifest | null {
  if (typeof value !== 'object' || value === null) return null;
  const { id, taille, tailleBloc, nbBlocs, sha256, cle } = value as Record<keyof DepositManifest, unknown>;
  if (typeof id !== 'string' || !/^[0-9a-f]{32}$/.test(id)) return null;
  if (typeof taille !== 'number' || !Number.isSafeInteger(taille) || taille < 0 || taille > MAX_FILE_SIZE) return null;
  if (tailleBloc !== TAILLE_BLOC || nbBlocs !== blockCount(taille)) return null;
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/i.test(sha256)) return null;
  if (typeof cle !== 'string' || !/^[A-Za-z0-9+/]{43}=$/.test(cle)) return null;
  return { id, taille, tailleBloc, nbBlocs, sha256: sha256.toLowerCase(), cle };
}

type DepositRequest = Pick<DepositJob, 'attachmentId' | 'chatId' | 'msgId' | 'nom' | 'mime' | 'classe'> & { blob: Blob };

/** Plans an upload. The job is on disk before any request, so that an interrupted upload goes on with the same key. */
export async function creerTravail({ blob, classe = CLASSE_DEPOT, ...fields }: DepositRequest): Promise<DepositJob> {
  if (!blob) throw new Error('fichier absent');
  if (classe !== CLASSE_DEPOT && classe !== CLASSE_BIBLIOTHEQUE) throw new Error('classe de dépôt inconnue');
  const job: DepositJob = {
    ...fields,
    id: identifiantDepot(),
    classe,
    taille: blob.size,
    tailleBloc: TAILLE_BLOC,
    nbBlocs: blockCount(blob.size),
    sha256: await empreinteSha256(blob),
    cle: bytesToB64(randomBytes(32)),
    blocs: [],
    etat: 'attente',
    erreur: null,
    cree: Date.now(),
  };
  await db.put(STORES.DEPOTS, job);
  return job;
}

/** What a recipient needs to fetch and open the file. It only ever travels encrypted. */
export function manifeste({ id, taille, tailleBloc, nbBlocs, sha256, cle }: DepositManifest): DepositManifest {
  return { id, taille, tailleBloc, nbBlocs, sha256, cle };
}

/** An error that trying again cannot mend. */
function definitive(message: string): ApiError {
  return Object.assign(new Error(message), { definitive: true as const });
}

/**
 * Enters a deposit at the server as the account's own; once more changes nothing. Whoever knows its id before could enter it as his, and the
 * server would take no block of it.
 */
export async function enterDeposit(app: Depositor, job: DepositJob, answerWithin = ANSWER_AWAITED): Promise<void> {
  const { id, taille, nbBlocs, classe } = job;
  const body = { id, taille, nbBlocs, ...(classe === CLASSE_BIBLIOTHEQUE && { classe }) };
  answered(await app._net().api('/api/blobs', { method: 'POST', body, token: app.token, answerWithin }));
}

/** Uploads the blocks that the server does not hold yet. */
export async function deposerBlocs(app: Depositor, job: DepositJob, { onProgress, onMoved }: Progress = {}): Promise<DepositJob> {
  const net = app._net();
  const { id, nbBlocs, cle } = job;
  const path = `/api/blobs/${id}`;
  await enterDeposit(app, job);
  const blocs = (await blocsDeposes(app, path)) ?? job.blocs ?? [];
  Object.assign(job, { blocs, etat: 'envoi', erreur: null });
  await db.put(STORES.DEPOTS, job);

  const blob = (await db.getFile(job.attachmentId))?.blob;
  if (!blob) throw definitive('fichier local introuvable');
  for (let index = 0; index < nbBlocs; index++) {
    if (blocs.includes(index)) continue;
    const plaintext = await blob.slice(index * TAILLE_BLOC, (index + 1) * TAILLE_BLOC).arrayBuffer();
    const stored = await chiffrerBloc(cle, index, plaintext);
    const answer = await net.brut(`${path}/${index}`, {
      method: 'PUT',
      body: stored,
      token: app.token,
      silence: SILENCE_MAX,
      onMoved: movedIn(job, index, onMoved),
    });
    answered(await answer.json().catch(() => null));
    blocs.push(index);
    await db.put(STORES.DEPOTS, job);
    await onProgress?.((index + 1) / nbBlocs);
  }
  job.etat = 'pret';
  await db.put(STORES.DEPOTS, job);
  return job;
}

/** The indexes that the server holds; null when it does not say. */
async function blocsDeposes(app: Depositor, path: string): Promise<number[] | null> {
  try {
    const answer = await app._net().brut(path, { method: 'HEAD', token: app.token, answerWithin: ANSWER_AWAITED });
    return (answer.headers.get('x-kelvo-blocs') ?? '').split(',').filter(Boolean).map(Number);
  } catch {
    return null; // the job's own list stands in
  }
}

/** A received block has a record of its own in the key-value store: inside the job, each would be written again with every later one. */
const PART = 'morceau:';
const partKey = (id: string, index: number) => `${PART}${id}:${index}`;

/** Fetches the missing blocks and puts the file together; nothing but the announced file is ever returned. */
export async function telecharger(app: Depositor, job: DepositJob, { onProgress, onMoved }: Progress = {}): Promise<Blob> {
  const { id, nbBlocs, morceaux } = job;
  const pieces: BlobPart[] = [];
  for (let index = 0; index < nbBlocs; index++) {
    const cle = partKey(id, index);
    let piece = (morceaux?.[index] as BlobPart | undefined) ?? (await db.kvGet<BlobPart>(cle));
    if (!piece) {
      const answer = await app._net().brut(`/api/blobs/${depositOf(id)}/${index}`, { answerWithin: ANSWER_AWAITED });
      const stored = await unlessSilent(answer, movedIn(job, index, onMoved)).arrayBuffer();
      const plaintext = new Blob([await dechiffrerBloc(job.cle, index, stored)]);
      // The job comes first: a block without one belongs to nobody. One that holds blocks itself is on the disk already.
      if (!morceaux) await db.put(STORES.DEPOTS, job);
      await db.kvSet(cle, plaintext);
      onProgress?.((index + 1) / nbBlocs);
      // Read back, the block is a file on the disk and no longer memory.
      piece = (await db.kvGet<BlobPart>(cle)) ?? plaintext;
    }
    pieces.push(piece);
  }
  const file = new Blob(pieces, { type: job.mime || 'application/octet-stream' });
  if (job.sha256 && (await empreinteSha256(file)) !== job.sha256) {
    await forgetParts(id);
    throw definitive('empreinte du fichier différente');
  }
  return file;
}

function forgetParts(id: string): Promise<void> {
  return db.del(STORES.KV, IDBKeyRange.bound(partKey(id, 0), `${PART}${id}:~`));
}

/** Removes a job and the blocks that it has received. */
export async function forgetOneWork(id: string): Promise<void> {
  await db.del(STORES.DEPOTS, id);
  await forgetParts(id);
}

/** Removes the received blocks whose job is gone. */
export async function purgeParts(): Promise<void> {
  const ids = new Set<string>();
  await db.scan(STORES.KV, ({ k }) => {
    if (k.startsWith(PART)) ids.add(k.slice(PART.length, k.lastIndexOf(':')));
  });
  for (const { id } of await db.getAll(STORES.DEPOTS)) ids.delete(id);
  for (const id of ids) await forgetParts(id);
}

/** Gives a deposit up: on the server as far as it goes (it forgets by itself in time), and here. */
export async function oublierDepot(app: Depositor, id: string): Promise<void> {
  if (app.token)
    await app
      ._net()
      .brut(`/api/blobs/${id}`, { method: 'DELETE', token: app.token })
      .catch(() => {});
  await forgetOneWork(id).catch(() => {}); // the next connection or the storage maintenance meets it again
}
