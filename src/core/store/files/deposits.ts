import { db, STORES } from '../../transport/db.ts';
import {
  creerTravail,
  type DepositJob,
  type DepositManifest,
  deposerBlocs,
  depotValide,
  manifeste,
  oublierTravail,
  telecharger,
} from '../../transport/depot.ts';
import type { ApiError } from '../../transport/net.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { doitDifferer } from '../economie.ts';
import { findMessage } from '../messages.ts';
import type { App } from '../store.ts';
import type { Attachment, Chat, Message } from '../types.ts';
import { annoncerFichier, changerPieceJointe } from './attachments.ts';
import { conserverFichier, faireDeLaPlace } from './storage.ts';

/** The waits after the first failures in a row; later ones wait for the next connection. */
const REPRISES = [10_000, 30_000, 60_000, 120_000, 300_000];
/** How long the server keeps a deposit. */
const DEPOT_GARDE = 14 * 24 * 3_600_000;
const OUBLIS_PARCOURUS = 1000;
/** The `erreur` of a download that only a tap begins again. */
const SANS_PLACE = 'espace de stockage saturé';

const estReception = ({ sens }: DepositJob) => sens === 'reception';

/** Changes the marks that the message shows of its deposit. */
const marquer = (
  app: App,
  job: DepositJob,
  marques: Partial<NonNullable<Attachment['depot']>>,
  fichier: Partial<Pick<Attachment, 'id' | 'pending'>> = {},
) => changerPieceJointe(app, job, ({ depot }) => ({ ...fichier, depot: { ...manifeste(job), ...depot, ...marques } }));

/** The message leaves first; the blocks follow in the background. */
export async function _deposerPieceJointe(app: App, chat: Chat, message: Message, blob: Blob): Promise<Message> {
  const attachment = message.attachment!;
  let depot = await depotVivant(app, attachment);
  if (!depot) {
    const { id: attachmentId, name: nom, mime } = attachment;
    const job = await creerTravail({ attachmentId, chatId: chat.id, msgId: message.id, nom, mime, blob });
    depot = manifeste(job);
    await changerPieceJointe(app, job, () => ({ pending: true, depot: manifeste(job) }));
  }
  await annoncerFichier(app, chat, message, { ...attachment, pending: true, depot: manifeste(depot) });
  await reprendre(app, depot.id);
  return message;
}

/** The deposit of an earlier attempt, while it can still be completed or fetched: some recipients may know it already. */
async function depotVivant(app: App, { depot }: Attachment): Promise<DepositManifest | null> {
  if (!depot) return null;
  const job = await db.get(STORES.DEPOTS, depot.id);
  if (job) return job.etat === 'erreur' ? null : depot;
  return app
    ._net()
    .brut(`/api/blobs/${depot.id}`, { method: 'HEAD', token: app.token })
    .then(
      () => depot,
      ({ status }: ApiError) => (status === 404 ? null : depot),
    );
}

export async function _preparerReception(app: App, chatId: ChatId, message: Message, depot: DepositManifest): Promise<void> {
  const manifest = depotValide(depot);
  if (!manifest || !message.attachment) return;
  const ancien = await db.get(STORES.DEPOTS, manifest.id).catch(() => undefined);
  // Whoever knows a deposit can name it again: the work of another message goes on undisturbed.
  if (ancien && ancien.msgId !== message.id && ancien.etat !== 'erreur') return;
  const { id: attachmentId, name: nom, mime } = message.attachment;
  const economie = doitDifferer(manifest.taille, { actif: app.economieActif() });
  const job: DepositJob = {
    ...manifest,
    sens: 'reception',
    chatId,
    msgId: message.id,
    attachmentId,
    nom,
    mime,
    morceaux: ancien?.msgId === message.id ? ancien.morceaux : undefined,
    etat: 'attente',
    cree: ancien?.cree ?? Date.now(),
    economie,
  };
  await db.put(STORES.DEPOTS, job);
  if (economie) await marquer(app, job, { economie });
  else _telechargerEnArrierePlan(app, job);
}

export async function demanderTelechargement(app: App, message: Message): Promise<boolean> {
  const id = message.attachment?.depot?.id;
  const job = id && (await db.get(STORES.DEPOTS, id).catch(() => undefined));
  if (!job || !estReception(job)) return false;
  Object.assign(job, { economie: false, erreur: null });
  await db.put(STORES.DEPOTS, job);
  await marquer(app, job, { economie: false });
  _telechargerEnArrierePlan(app, job);
  return true;
}

const attendUnGeste = (app: App, job: DepositJob) =>
  estReception(job) && job.economie && (app.economieActif() || job.erreur === SANS_PLACE);

/** One worker for each job, whoever asks for it. */
function lancer(app: App, job: DepositJob, travail: () => Promise<void>): void {
  const enCours = app._depotsEnCours;
  if (enCours.has(job.id)) return;
  const course = travail()
    .catch(error => console.error('[kelvo] suivi du dépôt impossible', error))
    .finally(() => {
      if (enCours.get(job.id) === course) enCours.delete(job.id);
    });
  enCours.set(job.id, course);
}

const relancer = (app: App, job: DepositJob) =>
  estReception(job) ? _telechargerEnArrierePlan(app, job) : _deposerEnArrierePlan(app, job);

function annoncerProgres(app: App, job: DepositJob, part: number): void {
  job.tentatives = 0; // a slow upload at the other end is no failure
  const { attachmentId: id, taille: total } = job;
  app._announce('transfer', { phase: 'progress', id, sent: Math.round(part * total), total });
}

function _deposerEnArrierePlan(app: App, job: DepositJob): void {
  lancer(app, job, async () => {
    try {
      await deposerBlocs(app, job, { onProgress: part => annoncerProgres(app, job, part) });
      await _marquerDepotPret(app, job);
    } catch (error) {
      const { message: erreur } = error as Error;
      console.warn('[kelvo] dépôt non terminé', erreur);
      await _reporterDepot(app, job, error as ApiError);
      app._announce('depot-erreur', { chatId: job.chatId, msgId: job.msgId, erreur });
    }
  });
}

function _telechargerEnArrierePlan(app: App, job: DepositJob): void {
  lancer(app, job, async () => {
    const onProgress = (part: number) => {
      if (!app.me || !app.chats.has(job.chatId) || !app._depotsEnCours.has(job.id)) throw new Error('téléchargement abandonné');
      annoncerProgres(app, job, part);
    };
    try {
      if (!(await attendu(app, job))) return await oublierTravail(job.id); // its message has disappeared
      if (!(await faireDeLaPlace(app, job.taille))) return await attendreDeLaPlace(app, job);
      await ranger(app, job, await telecharger(app, job, { onProgress }));
    } catch (error) {
      const cause = error as ApiError;
      console.warn('[kelvo] téléchargement du dépôt non terminé', cause.message);
      if (cause.name === 'QuotaExceededError') await attendreDeLaPlace(app, job);
      else await _reporterDepot(app, job, cause);
    }
  });
}

/** Stores a fetched file and completes its message, if anyone still waits for it. */
async function ranger(app: App, job: DepositJob, blob: Blob): Promise<void> {
  const { id, attachmentId, nom, mime, msgId } = job;
  // A library's document has one place, and what stands there is the document.
  if ((await attendu(app, job)) && (msgId || !(await db.getFile(attachmentId)))) {
    const place = await conserverFichier(app, attachmentId, blob, { name: nom || 'fichier', mime });
    await marquer(app, job, { recu: true }, { id: place, pending: false });
  }
  await oublierTravail(id).catch(() => {}); // the next connection meets it again
}

/**
 * Whether the message still has this file, or the library its conversation. Asked before a worker stores anything of its own: the
 * row of a job may come back after a deletion, with the block that was under way.
 */
async function attendu(app: App, { chatId, msgId, attachmentId }: DepositJob): Promise<boolean> {
  if (!msgId) return (await db.get(STORES.CHATS, chatId)) !== undefined;
  const message = await findMessage(app, chatId, msgId);
  return message?.attachment?.id === attachmentId;
}

/** Without room for the file the download waits for a tap, and its blocks leave the room to the messages. */
async function attendreDeLaPlace(app: App, job: DepositJob): Promise<void> {
  Object.assign(job, { morceaux: undefined, economie: true, etat: 'attente', erreur: SANS_PLACE });
  await oublierTravail(job.id).catch(() => {});
  if (!(await attendu(app, job))) return;
  await db.put(STORES.DEPOTS, job).catch(() => {}); // the next connection finds the message without its job
  await marquer(app, job, { economie: true }).catch(() => {});
  app._toast('error', 'transfer-quota');
}

async function _reporterDepot(app: App, job: DepositJob, error: ApiError): Promise<void> {
  if (!(await attendu(app, job).catch(() => true))) {
    await oublierTravail(job.id).catch(() => {});
    return;
  }
  if (attendUnGeste(app, job)) return;
  job.erreur = error.message || 'dépôt interrompu';
  // Neither write is needed to go on: the job on the disk is an earlier state of this one.
  const noter = () => db.put(STORES.DEPOTS, job).catch(() => {});
  if (error.definitive) {
    job.etat = 'erreur';
    await noter();
    return _marquerDepotEchec(app, job);
  }
  job.etat = 'attente';
  job.tentatives = (job.tentatives ?? 0) + 1;
  await noter();
  const delai = REPRISES[job.tentatives - 1];
  if (delai) setTimeout(() => void reprendre(app, job.id), delai);
}

/** Works on a job, if it is still there. */
async function reprendre(app: App, id: string): Promise<void> {
  const job = await db.get(STORES.DEPOTS, id).catch(() => undefined);
  if (job && app.token) relancer(app, job);
}

async function _marquerDepotPret(app: App, job: DepositJob): Promise<void> {
  await marquer(app, job, { pret: true }, { pending: false });
  await db.del(STORES.DEPOTS, job.id).catch(() => {}); // the next connection meets it again
}

function _marquerDepotEchec(app: App, job: DepositJob): Promise<void> {
  return marquer(app, job, { echec: true });
}

/** An upload under way goes on: the message may have been deleted on this device only. */
export function _oublierTravauxDeMessage(app: App, msgId: string): Promise<void> {
  return oublierTravaux(app, job => job.msgId === msgId);
}

export async function oublierTravaux(app: App, concerne: (job: DepositJob) => boolean): Promise<void> {
  for (const job of await db.getAll(STORES.DEPOTS).catch(() => [])) {
    if (!concerne(job)) continue;
    if (estReception(job)) app._depotsEnCours.delete(job.id);
    await oublierTravail(job.id).catch(() => {}); // its worker finds the message gone
  }
}

export async function reprendreDepots(app: App): Promise<number> {
  if (!app.me || !app.token) return 0;
  const jobs = await db.getAll(STORES.DEPOTS).catch(() => null);
  if (!jobs) return 0;
  let repris = 0;
  for (const job of jobs) {
    if (job.etat === 'pret' || job.etat === 'recu') {
      if (!estReception(job)) await _marquerDepotPret(app, job);
    } else if (job.etat !== 'erreur' && !attendUnGeste(app, job)) {
      relancer(app, job);
      repris += 1;
    }
  }
  await preparerOublis(app, new Set(jobs.map(({ id }) => id)));
  return repris;
}

/** Plans the downloads that were never noted: the page was closed, or the storage full, right after their messages were stored. */
async function preparerOublis(app: App, connus: Set<string>): Promise<void> {
  const oublies: Message[] = [];
  const gardes = IDBKeyRange.lowerBound(Date.now() - DEPOT_GARDE);
  await db.openCursorReverse(STORES.MESSAGES, 'ts', gardes, OUBLIS_PARCOURUS, message => {
    const { pending, depot } = message.attachment ?? {};
    if (pending && depot && !depot.echec && !connus.has(depot.id)) oublies.push(message);
  });
  for (const message of oublies) {
    const { id, depot } = message.attachment!;
    // With the file here, this device is the one that sends it.
    if (!(await db.getFile(id))) await app._preparerReception(message.chatId, message, depot!);
  }
}
