/**
 * A group's library as it is kept and as it travels: each change makes the next signed list, which everybody gets and adds to what
 * he has. So the documents are the same everywhere, whoever made his list on an older one.
 */
import {
  contentOf,
  entreeValide,
  fitting,
  fusionner,
  isAmong,
  isManifest,
  manifesteVide,
  normaliserEntree,
  reunir,
} from '../../groups/bibliotheque.ts';
import { canonicalJson, peut, signerBibliotheque, verifierBibliotheque } from '../../groups/groupe.ts';
import { founderAmong } from '../../groups/names.ts';
import { isTeller, loweredAt } from '../../groups/precedence.ts';
import type { GroupSyncBody, LibraryEntry, LibraryManifest, Returned } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { type ChatId, canonicalId, chatIdForGroup, T, type UserId } from '../../transport/protocol.ts';
import { isRecord, isText } from '../../transport/reading.ts';
import { ID_MAX } from '../limits.ts';
import { nomDe } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { isOnHisWord, isUnconfirmed } from './confirmation.ts';

/** How far one list may raise the number: it must not use up those that are left. */
const AHEAD_MAX = 10_000;
/** Files stand under the ids of documents. These begin so, and those of anything else do not. */
const isDocument = (id: string) => id.startsWith('lib_') && id.length <= ID_MAX;
/** A removal names the author after the id. */
const isRemoval = (one: string) => isDocument(one.split(' ')[0]!) && one.length <= 2 * ID_MAX + 1;

/** One change of a group's library at a time. */
export const inTurn = <R>(app: App, chatId: ChatId, work: () => Promise<R>): Promise<R> =>
  app._groups.turns.inOrder(`${chatId} bibliotheque`, work);

export function libraryOf({ library, groupId, admins }: Chat): LibraryManifest {
  if (!library) return manifesteVide(groupId);
  const { overruled, removedBy } = library;
  if (!overruled && !removedBy) return library;
  return {
    ...library,
    overruled: overruled?.filter(one => !admins?.includes(one.split(' ')[0]!)), // some lead the group again
    removedBy: removedBy && lastRemovers(removedBy), // former versions kept texts of any length, which left no room
  };
}

/** What the user has listed himself, when the rest may be invented. */
export const ownDocuments = ({ library, groupId }: Chat, self: UserId): LibraryManifest => ({
  ...manifesteVide(groupId),
  entries: library?.entries.filter(({ author, hearsay }) => author === self && !hearsay) ?? [],
});

export function bibliothequeDe(app: App, chatId: ChatId): LibraryManifest {
  const chat = app.chats.get(chatId);
  return chat ? libraryOf(chat) : manifesteVide();
}

/**
 * Whether a document was listed since this device was away for long, and by nobody who is surely a member. Until its lists are confirmed, that
 * is nobody.
 */
function isForeign({ members, returned }: Chat, { id }: LibraryEntry, isSure = true): boolean {
  const listers = [returned?.listed?.[id] ?? []].flat();
  return listers.length > 0 && !(isSure && listers.some(lister => members.includes(lister)));
}

/**
 * Leaves out what may be of somebody removed: the others have what a member has listed. Without a number of its own, such a list keeps
 * nobody from taking theirs. Who has denied whose a document is concerns this device alone.
 */
export function _signerManifeste(app: App, manifest: LibraryManifest): Promise<LibraryManifest> {
  const { id, identity } = app.me!;
  const chat = app.chats.get(chatIdForGroup(manifest.groupId));
  const known = chat && !chat.state && app._groups.mayLackNews(chat.id) ? app._groups.formerDocuments.get(chat.id) : undefined;
  const isNew = (entry: LibraryEntry) => known !== undefined && entry.author !== id && !known.has(entry.id);
  // Who was removed may be the only one who has told this device of the group: it tells him what the user lists here, and nothing from before
  const since = chat && isOnHisWord(app, chat) ? chat.createdAt : 0;
  const isOthers = ({ author, ts }: LibraryEntry) => since > 0 && (author !== id || ts < since);
  const isLeftOut = (entry: LibraryEntry) => isNew(entry) || isOthers(entry) || isForeign(chat!, entry, !isUnconfirmed(chat!));
  const entries = manifest.entries.filter(entry => !chat || !isLeftOut(entry));
  const version = entries.length < manifest.entries.length ? 0 : manifest.version;
  const told = entries.map(({ deniedBy: _, ...entry }) => entry);
  return signerBibliotheque({ ...manifest, version, entries: told }, identity.sign.private, id);
}

/**
 * Once it is known who was removed while this device was away, what he has listed here since goes. Returns whether there was any: the others
 * may have some of it from before, and bring it under their number.
 */
export function dropForeign(app: App, chat: Chat): boolean {
  const { library } = chat;
  const entries = library?.entries.filter(entry => !isForeign(chat, entry)) ?? [];
  if (!library || entries.length === library.entries.length) return false;
  chat.library = { ...library, entries, version: 1 };
  app._announce('library', { chatId: chat.id });
  return true;
}

const updateBody = ({ groupId }: Chat, manifest: LibraryManifest): GroupSyncBody => ({
  kind: 'group-sync',
  action: 'library-update',
  groupId: groupId!,
  manifest,
});

export async function _diffuserBibliotheque(app: App, chat: Chat, manifest: LibraryManifest): Promise<void> {
  const parcel = { type: T.GROUP_SYNC, body: updateBody(chat, manifest) };
  if (app._recipients(chat).length) return app._diffuserAuxMembres(chat, () => parcel);
  await app._emit(app.me!.id, parcel.type, parcel.body); // the account's other devices get a copy of what others are sent
}

/** Sends everybody a list that is stored here, sooner or later. */
export function sendToAll(app: App, chat: Chat, manifest: LibraryManifest): void {
  app
    ._diffuserBibliotheque(chat, manifest)
    .catch((error: Error) => console.warn('[kelvo] bibliothèque non diffusée', chat.id, error.message));
}

// What arrives

export async function _recevoirBibliotheque(app: App, chat: Chat, fromId: UserId, manifest: unknown): Promise<void> {
  if (!isRecord(manifest)) return;
  if (manifest.groupId !== chat.groupId || manifest.signer !== fromId) {
    return console.warn('[kelvo] bibliothèque : manifeste incohérent', chat.groupId);
  }
  if (!chat.members.includes(fromId) || !isManifest(manifest)) return;
  if (chat.state && !peut(chat.state, fromId, 'library')) {
    return console.warn('[kelvo] bibliothèque : signataire sans permission', fromId);
  }
  if (!(await verifierBibliotheque(manifest, await app._clePubliqueDe(fromId)))) {
    return console.warn('[kelvo] bibliothèque : signature refusée', fromId);
  }
  await inTurn(app, chat.id, async () => {
    if (app.chats.get(chat.id) !== chat || !chat.members.includes(fromId)) return;
    const isDoubtful = mayHaveLost(app, chat, fromId);
    const hear = (later: Chat) => app._recevoirBibliotheque(later, fromId, manifest);
    if (isDoubtful) app._groups.doubtful.set(`${chat.id} ${fromId}`, { chatId: chat.id, hear });
    await takeOver(app, chat, fromId, keptForm(manifest), isDoubtful);
  });
}

/**
 * Whether somebody may lead the group no longer, without this device's knowledge, as it was away, or has never done so, as nobody else has told
 * it of the group. He counts as a plain member until it has read its mailbox and asked the others where it must: what he removed would be gone
 * for everybody with the next list that is made here.
 */
function mayHaveLost(app: App, chat: Chat, fromId: UserId): boolean {
  const { id, state, owner, admins } = chat;
  if (fromId === app.me!.id || fromId === (state?.owner ?? owner) || !admins?.includes(fromId)) return false;
  return !app._mail.upToDate || app._groups.mayLackNews(id) || isOnHisWord(app, chat);
}

/** Whether the user was away, or not in the group all the time, so that a member may be quicker to list a document than whoever has it. */
function mayLackDocuments(app: App, { id, state, returned, isUnproven }: Chat): boolean {
  const self = app.me!.id;
  const isLate = state ? !state.genesis.members.includes(self) || loweredAt(state, self) > 0 : app._groups.isNew(id);
  return isLate || Boolean(returned || isUnproven) || app._groups.mayLackNews(id);
}

/** The author of each removal and who has passed it on: the latest three. */
const lastRemovers = (removedBy: Record<string, unknown>): Record<string, UserId[]> =>
  Object.fromEntries(
    Object.entries(removedBy).map(([one, ids]) => [
      one,
      Array.isArray(ids) ? ids.filter(id => canonicalId(id) === id).slice(-3) : [],
    ]),
  );

/** A valid list with what is used of it. Its ids name files here, so that none may be that of anything but a document. */
function keptForm({ v, groupId, version, signer, signature, ...given }: LibraryManifest): LibraryManifest {
  const documents = given.entries
    .map(entry => normaliserEntree(entry)!)
    .filter(entry => isDocument(entry.id) && !/\s/.test(entry.id) && entreeValide(entry));
  return {
    v,
    groupId,
    version,
    updatedAt: Number.isFinite(given.updatedAt) ? given.updatedAt : 0,
    updatedBy: canonicalId(given.updatedBy),
    entries: [...new Map(documents.map(entry => [entry.id, entry])).values()],
    removed: (given.removed ?? []).filter(isRemoval),
    removedBy: isRecord(given.removedBy) ? lastRemovers(given.removedBy) : undefined,
    // Nobody names himself, and takes the news from whoever will put him lower
    overruled: Array.isArray(given.overruled) ? given.overruled.filter(id => isText(id, ID_MAX) && id !== signer) : undefined,
    signer,
    signature,
  };
}

async function takeOver(app: App, chat: Chat, fromId: UserId, received: LibraryManifest, isDoubtful: boolean): Promise<void> {
  const { library } = chat;
  const held = libraryOf(chat);
  const { manifeste, applique, raison } = fusionner(held, received);
  const { state, groupId, admins } = chat;
  // Without roles nobody leads a group but its founder. Where its id tells nobody, whoever has just told this device of it may not.
  const founder = founderAmong(groupId!, [fromId, ...chat.members]);
  const isSure = state || (founder ? founder === fromId : !app._groups.isFounding(chat.id, fromId));
  const leads = Boolean(isSure && !isDoubtful && chat.admins?.includes(fromId));
  // A member may have given this device alone a list that counts far ahead, before others hand it the group's
  const isUnsure = mayLackDocuments(app, chat);
  const documents = reunir(held, received, { newer: applique, leads, isSelf: fromId === app.me!.id, isUnsure, admins });
  const next = { ...manifeste, ...documents, version: Math.min(manifeste.version, held.version + AHEAD_MAX) };
  const kept = new Set(next.entries.map(({ id }) => id));
  const isGone = isAmong(next.removed);
  const unplaced = received.entries.filter(entry => !kept.has(entry.id) && !isGone(entry));
  if (chat.returned) chat.returned.listed = listersOf(next, held, received, chat.returned.listed);
  if (applique || canonicalJson(next) !== canonicalJson(held)) {
    chat.library = next;
    try {
      await app._persistChat(chat);
    } catch (error) {
      chat.library = library;
      throw error;
    }
    // What was there before the user is no news.
    const known = new Set(held.entries.map(({ id }) => id));
    const news = next.entries.filter(({ id, ts }) => !known.has(id) && ts >= chat.createdAt);
    for (const { name } of news) if (app._mail.notes.take(fromId)) noteAddition(app, chat, fromId, name);
    app._announce('library', { chatId: chat.id });
    app._announce('chats');
  }
  askAuthors(app, chat, fromId, received);
  const listed = new Set(received.entries.map(({ id }) => id));
  const isMissing = ({ id }: LibraryEntry) => !listed.has(id);
  // He believes it is listed, and may know nothing of what fills the library.
  const isFull = unplaced.some(({ author }) => author === fromId);
  // Who has removed its author at the same moment took it from him no more, and nobody lists it again.
  const isLeftOut = next.entries.some(entry => isMissing(entry) && !chat.members.includes(entry.author));
  const others = chat.members.filter(id => id !== fromId);
  if ((isFull || isLeftOut) && isTeller(others, received.signature!, app.me!.id)) {
    // Whoever leads the group can have room made for it
    const told = isFull ? [fromId, state?.owner ?? admins?.[0] ?? fromId] : [fromId];
    const isNew = app._groups.fullLibraries.take(`${chat.id} ${fromId}`);
    for (const id of new Set(told)) if (isNew && id !== app.me!.id) sendLibrary(app, chat, id, next.version + 1);
  } else if (raison === 'perimee' && next.signer === app.me!.id) sendLibrary(app, chat, fromId);
  // There was no room for a document when the user listed it, and now there is
  const own = held.entries.filter(entry => entry.author === app.me!.id && !entry.hearsay && isMissing(entry) && !isGone(entry));
  const isPlaced = (list: LibraryManifest) => fitting(list, own, admins).length > 0;
  if (leads && applique && isPlaced(received) && !isPlaced(held) && app._groups.relistings.take(chat.id))
    sendToAll(app, chat, await app._signerManifeste(next));
}

/** The last two who have listed each document alike since this device was away for long: one of them may be removed already. */
function listersOf(
  next: LibraryManifest,
  held: LibraryManifest,
  { entries, signer }: LibraryManifest,
  listed: Returned['listed'] = {},
) {
  const [before, told] = [held.entries, entries].map(list => new Map(list.map(entry => [entry.id, entry])));
  const isAlike = (entry: LibraryEntry, other?: LibraryEntry) =>
    entry === other || (other !== undefined && contentOf(entry) === contentOf(other));
  const listers = (entry: LibraryEntry): UserId[] | UserId | undefined => {
    if (!isAlike(entry, before!.get(entry.id))) return signer!;
    const former = listed[entry.id];
    if (!former || !isAlike(entry, told!.get(entry.id))) return former;
    const other = [former].flat().findLast(id => id !== signer);
    return other ? [other, signer!] : signer!; // former versions know one person only
  };
  return Object.fromEntries(next.entries.map(entry => [entry.id, listers(entry)]));
}

/** Where people say different things of a document, and none of them is sure to know, its author does. */
function askAuthors(app: App, chat: Chat, fromId: UserId, { entries }: LibraryManifest): void {
  const doubted = new Map(libraryOf(chat).entries.flatMap(entry => (entry.hearsay ? [[entry.id, entry]] : [])));
  const isOther = (entry: LibraryEntry, held = doubted.get(entry.id)) =>
    held?.author === entry.author && contentOf(held) !== contentOf(entry);
  const authors = new Set(entries.filter(entry => isOther(entry)).map(({ author }) => author));
  for (const id of authors) {
    if (id === fromId || !chat.members.includes(id) || !app._groups.searches.take(fromId)) continue;
    void app._emit(id, T.GROUP_SYNC, { kind: 'group-sync', action: 'state-request', groupId: chat.groupId! });
  }
}

export function noteAddition(app: App, chat: Chat, id: UserId, name: string): void {
  app._systemMessage(chat, `${nomDe(app, id)} a ajouté « ${name} » à la bibliothèque`, { silent: true });
}

/** Someone has made a change on an old list: he gets the newest one. */
function sendLibrary(app: App, chat: Chat, id: UserId, version = libraryOf(chat).version): void {
  if (!app._groups.libraryAnswers.take(`${chat.id} ${id}`)) return;
  // What others have added since is missing in the list that was signed.
  app
    ._signerManifeste({ ...libraryOf(chat), version })
    .then(manifest => app._emit(id, T.GROUP_SYNC, updateBody(chat, manifest)))
    .catch((error: Error) => console.warn('[kelvo] bibliothèque non envoyée', id, error.message));
}

// Files

export async function fichierRessource(entryId: string, sha256: string): Promise<Blob | null> {
  const file = await db.getFile(entryId).catch(() => null); // unreadable is as good as absent
  return file?.sha256 === sha256 ? file.blob : null;
}

export const estRessourceTelechargee = async (entryId: string, sha256: string): Promise<boolean> =>
  (await fichierRessource(entryId, sha256)) !== null;
