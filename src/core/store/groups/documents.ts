/** What is done with the documents of a library: adding, removing and fetching them. Loaded when somebody does. */
import {
  ajouterEntree,
  exactly,
  fitting,
  isType,
  manifesteSuivant,
  newEntryId,
  normaliserEntree,
  precise,
  retirerEntree,
  union,
  validerEntree,
} from '../../groups/bibliotheque.ts';
import type { LibraryEntry, LibraryManifest } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import {
  creerTravail,
  type DepositJob,
  deposerBlocs,
  depotValide,
  forgetOneWork,
  oublierDepot,
  telecharger,
} from '../../transport/depot.ts';
import type { ApiError } from '../../transport/net.ts';
import {
  type ChatId,
  CLASSE_BIBLIOTHEQUE,
  LIB_FICHIER_MAX,
  LIB_NOM_MAX,
  randomId,
  type UserId,
} from '../../transport/protocol.ts';
import { isListed, keepChat } from '../chats.ts';
import { refusal, requireAccess } from '../errors.ts';
import { deleteFiles, keepFile, makeRoom } from '../files/storage.ts';
import { surplus } from '../mail/early-actions.ts';
import { nomDe } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat, ResourceMeta, ResourceProgress } from '../types.ts';
import { bibliothequeDe, inTurn, libraryOf, noteAddition, sendToAll } from './library.ts';

const PAUSE = 100;
/** Documents that others may well have listed during a long absence. */
const SPARE = 50;

/** Shows and sends a change that is stored. */
export function spread(app: App, chat: Chat, manifest: LibraryManifest): void {
  app._announce('library', { chatId: chat.id });
  app._announce('chats');
  sendToAll(app, chat, manifest);
}

/** The conversation of a group. */
export function libraryChat(app: App, chatId: ChatId): Chat {
  const chat = app.chats.get(chatId);
  if (!chat?.groupId) throw new Error('groupe inconnu');
  return chat;
}

/**
 * A change where it is not certain who leads the group: the rest may be invented, and takes no effect where others have theirs. It is there
 * for former versions, which know of no documents but those of the newest list.
 */
function changedIn(next: LibraryManifest, held: LibraryManifest): LibraryManifest {
  const entries = next.entries.filter(entry => !held.entries.includes(entry));
  const rest = next.entries.filter(entry => !entries.includes(entry)).map(entry => ({ ...entry, hearsay: true as const }));
  const change = { ...next, entries, removed: next.removed.filter(id => !held.removed.includes(id)) };
  return { ...change, entries: [...fitting(change, rest), ...entries] };
}

/** Works the next list out on the one that holds when it has its turn, signs it and keeps it. */
export function changeLibrary(
  app: App,
  chatId: ChatId,
  change: (held: LibraryManifest, chat: Chat) => LibraryManifest,
): Promise<LibraryManifest> {
  return inTurn(app, chatId, async () => {
    requireAccess(app);
    for (;;) {
      const chat = libraryChat(app, chatId);
      const { library } = chat;
      const next = change(libraryOf(chat), chat);
      const signed = await app._signerManifeste(chat.listed?.isRumour && !chat.state ? changedIn(next, libraryOf(chat)) : next);
      if (app.chats.get(chatId) !== chat || chat.library !== library) continue; // another page of this browser was quicker
      // As everybody keeps it: who has it all is not sent it again
      const at = Date.now();
      const { version, entries, removed } = next;
      Object.assign(chat, { library: { ...signed, version, entries, removed: precise(removed) }, listedAt: at });
      if (!app.net?.isOnline) chat.listedOffline = at;
      await app._persistChat(chat);
      return signed;
    }
  });
}

const find = (app: App, chatId: ChatId, entryId: string) => bibliothequeDe(app, chatId).entries.find(({ id }) => id === entryId);

/** The file is on this device, then on the server, and only then in the list: no entry ever names blocks that are missing. */
export async function ajouterRessource(
  app: App,
  chatId: ChatId,
  blob: Blob,
  meta: ResourceMeta = {},
  { onProgress }: ResourceProgress = {},
): Promise<LibraryEntry> {
  libraryChat(app, chatId);
  if (!(blob?.size > 0)) throw refusal('fichier_absent');
  if (blob.size > LIB_FICHIER_MAX) throw refusal('fichier_trop_gros');
  const type = meta.type?.trim();
  if (!isType(type)) throw refusal('type_invalide');
  const name = (meta.name || (blob as File).name || '').trim().slice(0, LIB_NOM_MAX) || 'document';
  const mime = (meta.mime || blob.type || 'application/octet-stream').trim();
  const size = blob.size;
  const self = app.me!.id;

  const attachmentId = await keepFile(app, randomId('att'), blob, { name, mime });
  const job = await creerTravail({ attachmentId, chatId, msgId: null, nom: name, mime, classe: CLASSE_BIBLIOTHEQUE, blob });
  const id = newEntryId(self);
  try {
    await deposerBlocs(app, job, { onProgress, onMoved: onProgress });
    const { id: blobId, sha256, cle, nbBlocs, tailleBloc } = job;
    const { subject = '', tags = [] } = meta;
    const deposit = { blobId, sha256, cle, nbBlocs, tailleBloc };
    const entry = normaliserEntree({ id, ...deposit, name, mime, size, subject, type, tags, author: self, ts: Date.now() })!;
    const details = validerEntree(entry);
    if (details.length) throw Object.assign(refusal('entree_invalide'), { details });
    const manifest = await listDocument(app, chatId, entry);
    await keepDocument(app, entry, blob);
    const chat = libraryChat(app, chatId);
    noteAddition(app, chat, self, entry.name);
    spread(app, chat, manifest);
    return entry;
  } finally {
    // Once it is listed, the others count on its blocks.
    await (find(app, chatId, id) ? forgetOneWork(job.id).catch(() => {}) : oublierDepot(app, job.id));
    await deleteFiles(app, new Map([[attachmentId, size]]));
  }
}

/**
 * Lists a document. What waits in the mailbox may tell first that others have filled the library, and so may members after a long absence,
 * who can take a minute: they are waited for where little room is left.
 */
export async function listDocument(app: App, chatId: ChatId, entry: LibraryEntry): Promise<LibraryManifest> {
  const isTight = (chat: Chat) => fitting(libraryOf(chat), Array(SPARE).fill(entry), chat.admins).length < SPARE;
  const mayBeFull = (chat: Chat) => app._groups.awaitsNews(chat) && isTight(chat);
  while ((app.net?.isOnline && !app._mail.knowsMembers) || mayBeFull(libraryChat(app, chatId)))
    await new Promise(resolve => setTimeout(resolve, PAUSE));
  return changeLibrary(app, chatId, (held, chat) => {
    const next = withRoom(app, held, chat, entry);
    if (fitting(next, [entry]).length > fitting(next, [entry], chat.admins).length) throw new Error('bibliotheque_pleine');
    return ajouterEntree(next, entry, { par: app.me!.id });
  });
}

/**
 * In a full library, documents of people who have gone, and those that others have listed in somebody's name, give way to one of
 * somebody who leads the group: those of whoever has the most there. From anybody else the others would not take their removal.
 */
function withRoom(app: App, held: LibraryManifest, { id, members, admins }: Chat, entry: LibraryEntry): LibraryManifest {
  const self = app.me!.id;
  const isSure = !app._groups.mayLackNews(id); // else their authors may only not have been heard of here yet
  let next = held;
  // One place more than it takes, and not of those that are left to them: others may list something for which there was no room
  while (admins?.includes(self) && fitting(next, [entry, entry], []).length < 2) {
    const isFull = !fitting(next, [entry]).length;
    const left = next.entries.filter(one => (isFull && isSure && one.hearsay && !one.claimed) || !members.includes(one.author));
    if (!left.length) break;
    const { id: last, author } = surplus(left, one => one.author);
    // As long as there is room, only those of whoever has listed most of it: former members' documents are still read
    const isFiller = left.filter(one => one.author === author).length > next.entries.length / 2;
    if (fitting(next, [entry, entry]).length > 1 && !isFiller) break;
    next = withoutEntry(next, last, self);
  }
  return next;
}

/** Keeps a document where its entry looks for it, in the place of whatever stands there and no library lists. */
async function keepDocument(app: App, { id, name, mime, sha256 }: LibraryEntry, blob: Blob): Promise<void> {
  const former = await db.getFile(id);
  if (former && former.sha256 !== sha256 && isListed(app, id, former.sha256)) return; // it may be nowhere else any more
  if (former) await deleteFiles(app, new Map([[id, former.size]]));
  await keepFile(app, id, blob, { name, mime, sha256 });
}

export async function retirerRessource(app: App, chatId: ChatId, entryId: string): Promise<true> {
  libraryChat(app, chatId);
  const self = app.me!.id;
  let removed: LibraryEntry | undefined;
  const manifest = await changeLibrary(app, chatId, (held, { admins }) => {
    removed = held.entries.find(({ id }) => id === entryId);
    if (removed && removed.author !== self && !admins?.includes(self)) throw refusal('droit_insuffisant');
    return withoutEntry(held, entryId, self);
  });
  const { name, size } = removed!;
  if (!isListed(app, entryId)) await deleteFiles(app, new Map([[entryId, size]]), 'document');
  const chat = libraryChat(app, chatId);
  app._systemMessage(chat, `${nomDe(app, self)} a retiré « ${name} » de la bibliothèque`, { silent: true });
  spread(app, chat, manifest);
  return true;
}

export async function telechargerRessource(
  app: App,
  chatId: ChatId,
  entryId: string,
  { onProgress }: ResourceProgress = {},
): Promise<Blob> {
  libraryChat(app, chatId);
  const entry = find(app, chatId, entryId);
  if (!entry) throw refusal('entree_inconnue');
  const running = app._depotsEnCours;
  // Someone may be fetching it already: then it is here afterwards.
  const download = Promise.resolve(running.get(entry.blobId)).then(() => fetchDocument(app, chatId, entry, onProgress));
  const worker = download
    .catch(() => {}) // told to whoever asked for it
    .finally(() => {
      if (running.get(entry.blobId) === worker) running.delete(entry.blobId);
    });
  running.set(entry.blobId, worker);
  return download;
}

async function fetchDocument(
  app: App,
  chatId: ChatId,
  entry: LibraryEntry,
  onProgress: ResourceProgress['onProgress'],
): Promise<Blob> {
  const { id, blobId, name, mime, size, tailleBloc, nbBlocs, sha256, cle } = entry;
  const here = await app.fichierRessource(id, sha256);
  if (here) return here;
  const deposit = depotValide({ id: blobId, taille: size, tailleBloc, nbBlocs, sha256, cle });
  if (!deposit) throw refusal('entree_invalide');
  if (!(await makeRoom(app, size))) {
    app._toast('error', 'transfer-quota');
    throw refusal('espace_insuffisant');
  }
  const job: DepositJob = {
    ...deposit,
    sens: 'reception',
    chatId,
    msgId: null,
    attachmentId: id,
    nom: name,
    mime,
    etat: 'attente',
    cree: Date.now(),
  };
  const step = (ratio: number) => {
    if (!app.chats.has(chatId)) throw refusal('conversation_effacee');
    onProgress?.(ratio);
  };
  let blob: Blob;
  try {
    blob = await telecharger(app, job, { onProgress: step, onMoved: onProgress });
  } catch (error) {
    // What trying again cannot mend is not taken up at the next connection.
    if ((error as ApiError).definitive || !app.chats.has(chatId)) await forgetOneWork(blobId).catch(() => {});
    throw error;
  }
  await keepDocument(app, entry, blob);
  await forgetOneWork(blobId).catch(() => {}); // the next connection meets it again
  app._announce('library', { chatId });
  return blob;
}

/** The manifest in which somebody removes a document. The id alone is there for former versions. */
function withoutEntry(doc: LibraryManifest, id: string, par: UserId): LibraryManifest {
  const next = retirerEntree(doc, id, { par });
  const entry = doc.entries.find(one => one.id === id)!;
  const isOwn = entry.author === par && !entry.hearsay;
  const one = exactly(entry);
  return { ...next, removed: union(next.removed, [one]), ...(!isOwn && { removedBy: { ...doc.removedBy, [one]: [par] } }) };
}

/**
 * Whom the user has put lower may have removed documents while he led the group, or put others in their place, and have told everybody else:
 * they get what is listed here.
 */
export function overrule(app: App, chatId: ChatId, id: UserId): void {
  const chat = app.chats.get(chatId);
  if (!chat) return;
  // He may also have removed what the user has not heard of until now
  if (!(app.net?.isOnline && app._mail.upToDate)) chat.overruledOffline = [...(chat.overruledOffline ?? []), id];
  void listAnew(app, chat, [id]);
}

/** The same once the mailbox is read. What they had removed is there again only where the list says something new of them. */
export function overruleAgain(app: App, chat: Chat): void {
  const ids = chat.overruledOffline ?? [];
  delete chat.overruledOffline;
  void listAnew(app, chat, [...ids, ...ids.map(id => `${id} ${Date.now()}`)]);
}

async function listAnew(app: App, chat: Chat, said: string[]): Promise<void> {
  if (!libraryOf(chat).entries.length) return void keepChat(app, chat);
  try {
    const manifest = await changeLibrary(app, chat.id, held => {
      const overruled = [...new Set([...(held.overruled ?? []), ...said])];
      return manifesteSuivant({ ...held, overruled }, {}, { par: app.me!.id });
    });
    spread(app, libraryChat(app, chat.id), manifest);
  } catch (error) {
    console.warn('[kelvo] bibliothèque non rétablie', chat.id, (error as Error).message);
  }
}
