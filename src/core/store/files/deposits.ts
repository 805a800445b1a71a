/**
 * Attachments that go through the server: their uploads and downloads run in the background, one worker each, and outlive the
 * page.
 */
import { db, STORES } from '../../transport/db.ts';
import {
  ANSWER_AWAITED,
  creerTravail,
  type DepositJob,
  type DepositManifest,
  deposerBlocs,
  depositOf,
  depotValide,
  enterDeposit,
  forgetOneWork,
  manifeste,
  oublierDepot,
  secondJob,
  telecharger,
} from '../../transport/depot.ts';
import type { ApiError } from '../../transport/net.ts';
import { type ChatId, CLASSE_BIBLIOTHEQUE } from '../../transport/protocol.ts';
import { DEPOSIT_KEPT } from '../clocks.ts';
import { doitDifferer } from '../economie.ts';
import { findMessage } from '../messages.ts';
import { isOverWith } from '../people/contact-requests.ts';
import type { App } from '../store.ts';
import type { Attachment, Chat, Message } from '../types.ts';
import { announceFile, changeAttachment } from './attachments.ts';
import { arrivals, keepFile, makeRoom } from './storage.ts';

/** The waits after the first failures in a row; later ones wait for the next connection. */
const RETRIES = [10_000, 30_000, 60_000, 120_000, 300_000];
const FORGOTTEN_SCANNED = 1000;
const ENTERED_WITHIN = 3000;
const LIBRARY_UPLOAD_MAX = 24 * 3_600_000;
/** The `erreur` of a download that only a tap begins again. */
const NO_ROOM = 'espace de stockage saturé';

/** The server takes no file of this size, or no more of this account. */
const TOO_LARGE = 413;

/**
 * Files on their way at once: in all, in one direction, and of one conversation there. A browser opens six connections to a server, and
 * messages need one.
 */
const AT_ONCE = 5;
const ONE_WAY_MAX = 4;
const OF_CHAT_MAX = 3;

const isDownload = ({ sens }: DepositJob) => sens === 'reception';

/** Changes the marks that the message shows of its deposit. */
const mark = (
  app: App,
  job: DepositJob,
  marks: Partial<NonNullable<Attachment['depot']>>,
  file: Partial<Pick<Attachment, 'id' | 'pending'>> = {},
) => changeAttachment(app, job, ({ depot }) => ({ ...file, depot: { ...manifeste(job), ...depot, ...marks } }));

/** The uploads that have yet to begin, by their messages. */
export async function unbegunUploads(): Promise<Map<string | null, DepositJob>> {
  const jobs = await db.getAll(STORES.DEPOTS).catch(() => []);
  return new Map(jobs.filter(job => !isDownload(job) && job.etat === 'attente').map(job => [job.msgId, job]));
}

/** Enters an upload before the message that names it leaves; on a line too slow for an answer that does not wait for longer. */
export async function enterUpload(app: App, job?: DepositJob): Promise<void> {
  if (job && app.token) await enterDeposit(app, job, ENTERED_WITHIN).catch(() => {}); // its worker does
}

/** The message leaves once its deposit is entered; the blocks follow in the background. */
export async function _deposerPieceJointe(app: App, chat: Chat, message: Message, blob: Blob): Promise<Message> {
  const attachment = message.attachment!;
  let depot = await aliveDeposit(app, attachment);
  if (!depot) {
    const { id: attachmentId, name: nom, mime } = attachment;
    const job = await creerTravail({ attachmentId, chatId: chat.id, msgId: message.id, nom, mime, blob });
    await changeAttachment(app, job, () => ({ pending: true, depot: manifeste(job) }));
    depot = job;
  }
  if ('etat' in depot) await enterUpload(app, depot);
  await announceFile(app, chat, message, { ...attachment, pending: true, depot: manifeste(depot) });
  await takeUp(app, depot.id);
  return message;
}

/** The deposit of an earlier attempt, or its job, while it can still be completed or fetched: some recipients may know it already. */
async function aliveDeposit(app: App, { depot }: Attachment): Promise<DepositJob | DepositManifest | null> {
  if (!depot) return null;
  const job = await db.get(STORES.DEPOTS, depot.id);
  if (job) return job.etat === 'erreur' ? null : job;
  return app
    ._net()
    .brut(`/api/blobs/${depot.id}`, { method: 'HEAD', token: app.token, answerWithin: ANSWER_AWAITED })
    .then(
      () => depot,
      ({ status }: ApiError) => (status === 404 ? null : depot),
    );
}

/** Plans the download of a deposited file. `pause` leaves another road the time to bring it first. */
export async function _preparerReception(
  app: App,
  chatId: ChatId,
  message: Message,
  depot: DepositManifest,
  pause = 0,
): Promise<void> {
  const manifest = depotValide(depot);
  if (!manifest || !message.attachment) return;
  const held = await db.get(STORES.DEPOTS, manifest.id).catch(() => undefined);
  // Whoever knows a deposit can name it again: the work of another message goes on undisturbed.
  const isTaken = held && held.msgId !== message.id && held.etat !== 'erreur';
  if (isTaken && !isDownload(held)) return;
  const id = isTaken ? secondJob(manifest.id, message.id) : manifest.id;
  const former = isTaken ? await db.get(STORES.DEPOTS, id).catch(() => undefined) : held;
  const { id: attachmentId, name: nom, mime } = message.attachment;
  const isUnasked = message.senderId !== app.me?.id && isWithAsker(app, chatId);
  const economie = isUnasked || doitDifferer(manifest.taille, { actif: app.economieActif() });
  const job: DepositJob = {
    ...manifest,
    id,
    sens: 'reception',
    chatId,
    msgId: message.id,
    attachmentId,
    nom,
    mime,
    morceaux: former?.msgId === message.id ? former.morceaux : undefined,
    etat: 'attente',
    cree: former?.cree ?? Date.now(),
    economie,
  };
  await db.put(STORES.DEPOTS, job);
  if (economie) await mark(app, job, { economie });
  else if (pause) setTimeout(() => void takeUp(app, job.id), pause);
  else _telechargerEnArrierePlan(app, job);
}

export async function demanderTelechargement(app: App, message: Message): Promise<boolean> {
  const id = message.attachment?.depot?.id;
  const jobs = id ? await db.getMany(STORES.DEPOTS, [id, secondJob(id, message.id)]).catch(() => []) : [];
  const job = jobs.find(one => one?.msgId === message.id);
  if (!job || !isDownload(job)) return false;
  Object.assign(job, { economie: false, erreur: null });
  await db.put(STORES.DEPOTS, job);
  await mark(app, job, { economie: false });
  _telechargerEnArrierePlan(app, job);
  return true;
}

/** Whoever has only asked to be a contact could fill the room that friends' files need. */
function isWithAsker(app: App, chatId: ChatId): boolean {
  const { type, peerId } = app.chats.get(chatId) ?? {};
  const { added, incomingRequest, outgoingRequest } = (type === 'dm' && app.findContact(peerId ?? '')) || {};
  return !!incomingRequest && !added && !outgoingRequest;
}

const waitsForGesture = (app: App, job: DepositJob) =>
  isDownload(job) && job.economie && (app.economieActif() || job.erreur === NO_ROOM || isWithAsker(app, job.chatId));

/** The files that are on their way. */
const active: DepositJob[] = [];
const waiting: { job: DepositJob; begin: () => void }[] = [];

/** Whether a file may set out. However many one conversation brings, those of the others go on, and those of the other direction. */
function hasRoom(job: DepositJob): boolean {
  const sameWay = active.filter(other => isDownload(other) === isDownload(job));
  const ofChat = sameWay.filter(({ chatId }) => chatId === job.chatId);
  return active.length < AT_ONCE && sameWay.length < ONE_WAY_MAX && ofChat.length < OF_CHAT_MAX;
}

/** Lets those set out whose turn it is. */
function beginNext(): void {
  for (;;) {
    const next = waiting.findIndex(({ job }) => hasRoom(job));
    if (next < 0) return;
    const [{ job, begin }] = waiting.splice(next, 1) as [(typeof waiting)[number]];
    active.push(job);
    begin();
  }
}

async function inTurn(job: DepositJob, work: () => Promise<void>): Promise<void> {
  const turn = new Promise<void>(begin => waiting.push({ job, begin }));
  beginNext();
  await turn;
  try {
    await work();
  } finally {
    active.splice(active.indexOf(job), 1);
    beginNext();
  }
}

/** One worker for each job, whoever asks for it in whichever page of the browser. What another page has finished needs none. */
function run(app: App, job: DepositJob, work: () => Promise<void>): void {
  const running = app._depotsEnCours;
  if (running.has(job.id)) return;
  const alone = async () => {
    if (await db.get(STORES.DEPOTS, job.id)) await inTurn(job, work);
  };
  const worker = navigator.locks
    .request(`kelvo-depot-${job.id}`, alone)
    .catch(error => console.error('[kelvo] suivi du dépôt impossible', error))
    .finally(() => {
      if (running.get(job.id) === worker) running.delete(job.id);
    });
  running.set(job.id, worker);
}

const restart = (app: App, job: DepositJob) =>
  isDownload(job) ? _telechargerEnArrierePlan(app, job) : _deposerEnArrierePlan(app, job);

function announceProgress(app: App, job: DepositJob, part: number): void {
  job.tentatives = 0; // a slow upload at the other end is no failure
  announceMoved(app, job, part);
}

function announceMoved(app: App, { attachmentId: id, taille: total }: DepositJob, part: number): void {
  app._announce('transfer', { phase: 'progress', id, sent: Math.round(part * total), total });
}

/**
 * Whoever is blocked or removed while a file is on its way gets no more of it. The mailbox may tell that another device has done so: as
 * long as it can't be read, the server would take no block either.
 */
async function requireRecipient(app: App, { id, chatId }: DepositJob): Promise<void> {
  if (!app._mail.upToDate) await new Promise(resolve => app.addEventListener('mailbox-read', resolve, { once: true }));
  const chat = app.chats.get(chatId);
  if (!chat || !(await isOverWith(app, chat))) return;
  await oublierDepot(app, id); // it would take up the account's room there for two weeks
  throw Object.assign(new Error('destinataire bloqué ou retiré'), { definitive: true as const });
}

function _deposerEnArrierePlan(app: App, job: DepositJob): void {
  run(app, job, async () => {
    const onProgress = async (part: number) => {
      announceProgress(app, job, part);
      if (part < 1) await requireRecipient(app, job);
    };
    // Also while the last block is on its way, and most files have one: the server then takes it no more
    const onEnd = async () => {
      const chat = app.chats.get(job.chatId);
      if (chat && (await isOverWith(app, chat))) await oublierDepot(app, job.id);
    };
    app.addEventListener('contacts', onEnd);
    try {
      await requireRecipient(app, job);
      await deposerBlocs(app, job, { onProgress, onMoved: part => announceMoved(app, job, part) });
      await _marquerDepotPret(app, job);
    } catch (error) {
      const { message: erreur } = error as Error;
      console.warn('[kelvo] dépôt non terminé', erreur);
      await _reporterDepot(app, job, error as ApiError);
      app._announce('depot-erreur', { chatId: job.chatId, msgId: job.msgId, erreur });
    } finally {
      app.removeEventListener('contacts', onEnd);
    }
  });
}

function _telechargerEnArrierePlan(app: App, job: DepositJob): void {
  run(app, job, async () => {
    const onProgress = (part: number) => {
      if (!app.me || !app.chats.has(job.chatId) || !app._depotsEnCours.has(job.id)) throw new Error('téléchargement abandonné');
      announceProgress(app, job, part);
    };
    try {
      if (!(await expected(app, job))) return await forgetOneWork(job.id); // its message has disappeared
      if (!(await makeRoom(app, job.taille))) return await waitForRoom(app, job);
      await store(app, job, await telecharger(app, job, { onProgress, onMoved: part => announceMoved(app, job, part) }));
    } catch (error) {
      const cause = error as ApiError;
      console.warn('[kelvo] téléchargement du dépôt non terminé', cause.message);
      if (cause.name === 'QuotaExceededError') await waitForRoom(app, job);
      else await _reporterDepot(app, job, cause);
    }
  });
}

/** Stores a fetched file and completes its message, if anyone still waits for it. */
async function store(app: App, job: DepositJob, blob: Blob): Promise<void> {
  const { id, attachmentId, nom, mime, msgId, chatId, sha256 } = job;
  await arrivals.inOrder(attachmentId, async () => {
    // A library's document has one place, and what stands there is the document.
    if (!(await expected(app, job)) || (!msgId && (await db.getFile(attachmentId)))) return;
    const place = await keepFile(app, attachmentId, blob, { name: nom || 'fichier', mime, sha256 });
    if (!msgId) app._announce('library', { chatId });
    await mark(app, job, { recu: true, economie: false }, { id: place, pending: false });
  });
  await forgetOneWork(id).catch(() => {}); // the next connection meets it again
}

/**
 * Whether the message still awaits this file, or the library its conversation. Asked before a worker stores anything of its own: the
 * row of a job may come back after a deletion, with the block that was under way.
 */
async function expected(app: App, { chatId, msgId, attachmentId }: DepositJob): Promise<boolean> {
  if (!msgId) return (await db.get(STORES.CHATS, chatId)) !== undefined;
  const { attachment } = (await findMessage(app, chatId, msgId)) ?? {};
  return attachment?.id === attachmentId && attachment.pending !== false; // a direct link may have been quicker
}

/** Without room for the file the download waits for a tap, and its blocks leave the room to the messages. */
async function waitForRoom(app: App, job: DepositJob): Promise<void> {
  Object.assign(job, { morceaux: undefined, economie: true, etat: 'attente', erreur: NO_ROOM });
  await forgetOneWork(job.id).catch(() => {});
  if (!(await expected(app, job))) return;
  await db.put(STORES.DEPOTS, job).catch(() => {}); // the next connection finds the message without its job
  await mark(app, job, { economie: true }).catch(() => {});
  app._toast('error', 'transfer-quota');
}

async function _reporterDepot(app: App, job: DepositJob, error: ApiError): Promise<void> {
  if (!(await expected(app, job).catch(() => true))) {
    await forgetOneWork(job.id).catch(() => {});
    return;
  }
  if (waitsForGesture(app, job)) return;
  job.erreur = error.message || 'dépôt interrompu';
  // Neither write is needed to go on: the job on the disk is an earlier state of this one.
  const note = () => db.put(STORES.DEPOTS, job).catch(() => {});
  if (error.definitive || error.status === TOO_LARGE) {
    job.etat = 'erreur';
    await note();
    return _marquerDepotEchec(app, job);
  }
  job.etat = 'attente';
  job.tentatives = (job.tentatives ?? 0) + 1;
  await note();
  const delay = RETRIES[job.tentatives - 1];
  if (delay) setTimeout(() => void takeUp(app, job.id), delay);
}

/** Works on a job, if it is still there. */
async function takeUp(app: App, id: string): Promise<void> {
  const job = await db.get(STORES.DEPOTS, id).catch(() => undefined);
  if (job && app.token) restart(app, job);
}

/** Goes on with the downloads of a deposit that has a block now for which they came too early. */
export async function continueDownloads(app: App, depositId: string): Promise<void> {
  for (const job of await db.getAll(STORES.DEPOTS)) {
    if (!isDownload(job) || depositOf(job.id) !== depositId || job.etat === 'erreur' || waitsForGesture(app, job)) continue;
    await app._depotsEnCours.get(job.id); // it may not have heard yet that it came too early
    await takeUp(app, job.id);
  }
}

async function _marquerDepotPret(app: App, job: DepositJob): Promise<void> {
  await mark(app, job, { pret: true }, { pending: false });
  await db.del(STORES.DEPOTS, job.id).catch(() => {}); // the next connection meets it again
}

function _marquerDepotEchec(app: App, job: DepositJob): Promise<void> {
  return mark(app, job, { echec: true });
}

/** An upload under way goes on: the message may have been deleted on this device only. */
export function _oublierTravauxDeMessage(app: App, msgId: string): Promise<void> {
  return forgetWork(app, job => job.msgId === msgId);
}

export async function forgetWork(app: App, concerns: (job: DepositJob) => boolean): Promise<void> {
  for (const job of await db.getAll(STORES.DEPOTS).catch(() => [])) {
    if (!concerns(job)) continue;
    if (isDownload(job)) app._depotsEnCours.delete(job.id);
    await forgetOneWork(job.id).catch(() => {}); // its worker finds the message gone
  }
}

export async function reprendreDepots(app: App): Promise<number> {
  if (!app.me || !app.token) return 0;
  const jobs = await db.getAll(STORES.DEPOTS).catch(() => null);
  if (!jobs) return 0;
  let resumed = 0;
  for (const job of jobs) {
    if (job.classe === CLASSE_BIBLIOTHEQUE) await giveUp(app, job);
    else if (job.etat === 'pret' || job.etat === 'recu') {
      if (!isDownload(job)) await _marquerDepotPret(app, job);
    } else if (job.etat !== 'erreur' && !waitsForGesture(app, job)) {
      restart(app, job);
      resumed += 1;
    }
  }
  await prepareForgetting(app, new Set(jobs.map(({ msgId }) => msgId)));
  return resumed;
}

/** What a library gets is finished by the page that begins it. After a day there is none, and only a listed document is of use. */
async function giveUp(app: App, { id, cree }: DepositJob): Promise<void> {
  if (Date.now() - cree < LIBRARY_UPLOAD_MAX) return;
  const isListed = [...app.chats.values()].some(({ library }) => library?.entries.some(({ blobId }) => blobId === id));
  await (isListed ? forgetOneWork(id).catch(() => {}) : oublierDepot(app, id));
}

/** Plans the downloads that were never noted: the page was closed, or the storage full, right after their messages were stored. */
async function prepareForgetting(app: App, known: Set<string | null>): Promise<void> {
  const forgotten: Message[] = [];
  const keeping = IDBKeyRange.lowerBound(Date.now() - DEPOSIT_KEPT);
  await db.openCursorReverse(STORES.MESSAGES, 'ts', keeping, FORGOTTEN_SCANNED, message => {
    const { pending, depot } = message.attachment ?? {};
    if (pending && depot && !depot.echec && !known.has(message.id)) forgotten.push(message);
  });
  for (const message of forgotten) {
    const { id, depot } = message.attachment!;
    // With the file here, this device is the one that sends it.
    if (!(await db.getFile(id))) await app._preparerReception(message.chatId, message, depot!);
  }
}
