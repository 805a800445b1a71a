/**
 * A group's library as it is kept and as it travels: each change makes the next signed list, and the newest one replaces all
 * others. Whoever made his on an older one finds his changes missing in it, and makes them again.
 */
import {
  entreeValide,
  fusionner,
  manifesteSuivant,
  manifesteValide,
  manifesteVide,
  normaliserEntree,
} from '../../groups/bibliotheque.ts';
import { peut, signerBibliotheque, verifierBibliotheque } from '../../groups/groupe.ts';
import type { GroupSyncBody, LibraryEntry, LibraryManifest, LibraryMemory } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { type ChatId, LIB_ENTREES_MAX, T, type UserId } from '../../transport/protocol.ts';
import { nomDe } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { REPETITION_PAUSE } from './group-room.ts';

/** How far a list may be ahead: its number must not use up those that are left. */
const AHEAD_MAX = 10_000;
/** Files stand under the ids of documents. These begin so, and those of anything else do not. */
const DOCUMENT_ID = 'lib_';

/** One change of a group's library at a time. */
const inTurn = <R>(app: App, chatId: ChatId, work: () => Promise<R>): Promise<R> =>
  app._groups.turns.inOrder(`${chatId} bibliotheque`, work);

const libraryOf = ({ library, groupId }: Chat): LibraryManifest => library ?? manifesteVide(groupId);

export function bibliothequeDe(app: App, chatId: ChatId): LibraryManifest {
  const chat = app.chats.get(chatId);
  return chat ? libraryOf(chat) : manifesteVide();
}

export function _signerManifeste(app: App, manifest: LibraryManifest): Promise<LibraryManifest> {
  const { id, identity } = app.me!;
  return signerBibliotheque(manifest, identity.sign.private, id);
}

const updateBody = ({ groupId }: Chat, manifest: LibraryManifest): GroupSyncBody => ({
  kind: 'group-sync',
  action: 'library-update',
  groupId: groupId!,
  manifest,
});

export function _diffuserBibliotheque(app: App, chat: Chat, manifest: LibraryManifest): Promise<void> {
  const parcel = { type: T.GROUP_SYNC, body: updateBody(chat, manifest) };
  return app._diffuserAuxMembres(chat, () => parcel);
}

/** Shows and sends a change that is stored. */
export function spread(app: App, chat: Chat, manifest: LibraryManifest): void {
  app._announce('library', { chatId: chat.id });
  app._announce('chats');
  app
    ._diffuserBibliotheque(chat, manifest)
    .catch((error: Error) => console.warn('[kelvo] bibliothèque non diffusée', chat.id, error.message));
}

/** The conversation of a group. */
export function libraryChat(app: App, chatId: ChatId): Chat {
  const chat = app.chats.get(chatId);
  if (!chat?.groupId) throw new Error('groupe inconnu');
  return chat;
}

/** Works the next list out on the one that holds when it has its turn, signs it and keeps it; null when `change` gives none. */
export function changeLibrary(
  app: App,
  chatId: ChatId,
  change: (held: LibraryManifest, chat: Chat) => LibraryManifest | null,
): Promise<LibraryManifest | null> {
  return inTurn(app, chatId, async () => {
    for (;;) {
      const chat = libraryChat(app, chatId);
      const { library } = chat;
      const next = change(libraryOf(chat), chat);
      if (!next) return null;
      const signed = await app._signerManifeste(next);
      if (app.chats.get(chatId) !== chat || chat.library !== library) continue; // another page of this browser was quicker
      chat.libraryMemory = memoryAfter(app, chat, signed, signed, app.me!.id);
      chat.library = signed;
      await app._persistChat(chat);
      return signed;
    }
  });
}

/**
 * What to remember once `held` takes the place of a conversation's library. `given` is the list as `signer` made it.
 */
function memoryAfter(
  app: App,
  chat: Chat,
  given: LibraryManifest,
  held: LibraryManifest,
  signer: UserId,
): LibraryMemory | undefined {
  const self = app.me!.id;
  const former = libraryOf(chat);
  const { lost = [], removed = [] } = chat.libraryMemory ?? {};
  const known = new Set([...held.entries.map(({ id }) => id), ...held.removed]);
  const before = new Set(former.removed);
  const gone = [...lost, ...former.entries].filter(({ id }) => !known.has(id));
  // This account's own, the oldest first: whoever lists and drops no matter what pushes none of them out.
  const mine = gone.filter(({ author }) => author === self).slice(0, LIB_ENTREES_MAX);
  const others = gone.filter(({ author }) => author !== self);
  const memory = {
    lost: [...mine, ...others.slice(Math.max(0, others.length + mine.length - LIB_ENTREES_MAX))],
    removed: [...removed, ...(signer === self ? held.removed.filter(id => !before.has(id)) : [])].slice(-LIB_ENTREES_MAX),
  };
  if (!memory.lost.length && !memory.removed.length) return undefined;
  return { ...memory, isUndone: given.entries.some(({ id }) => memory.removed.includes(id)) };
}

// What arrives

export async function _recevoirBibliotheque(app: App, chat: Chat, fromId: UserId, manifest: LibraryManifest): Promise<void> {
  if (!manifest) return;
  if (manifest.groupId !== chat.groupId || manifest.signer !== fromId) {
    return console.warn('[kelvo] bibliothèque : manifeste incohérent', chat.groupId);
  }
  if (!chat.members.includes(fromId) || manifesteValide(manifest).length) return;
  if (!isWithinReach(chat, fromId, manifest)) return console.warn('[kelvo] bibliothèque : version invraisemblable', fromId);
  if (chat.state && !peut(chat.state, fromId, 'library')) {
    return console.warn('[kelvo] bibliothèque : signataire sans permission', fromId);
  }
  if (!(await verifierBibliotheque(manifest, await app._clePubliqueDe(fromId)))) {
    return console.warn('[kelvo] bibliothèque : signature refusée', fromId);
  }
  await inTurn(app, chat.id, async () => {
    if (app.chats.get(chat.id) === chat) await takeOver(app, chat, fromId, keptForm(manifest));
  });
}

/** The first list of a newcomer comes from someone who lets people in, and may have any number. */
function isWithinReach({ library, state, admins }: Chat, fromId: UserId, { version }: LibraryManifest): boolean {
  if (version <= (library?.version ?? 0) + AHEAD_MAX) return true;
  return !library && ((admins?.includes(fromId) ?? false) || (!!state && peut(state, fromId, 'approve')));
}

/** A valid list with what is used of it. Its ids name files here, so that none may be that of anything but a document. */
function keptForm({ v, groupId, version, signer, signature, ...given }: LibraryManifest): LibraryManifest {
  const documents = given.entries
    .map(entry => normaliserEntree(entry)!)
    .filter(entry => entry.id.startsWith(DOCUMENT_ID) && entreeValide(entry));
  return {
    v,
    groupId,
    version,
    updatedAt: Number.isFinite(given.updatedAt) ? given.updatedAt : 0,
    updatedBy: typeof given.updatedBy === 'string' ? given.updatedBy : null,
    entries: [...new Map(documents.map(entry => [entry.id, entry])).values()],
    removed: given.removed ?? [],
    signer,
    signature,
  };
}

async function takeOver(app: App, chat: Chat, fromId: UserId, received: LibraryManifest): Promise<void> {
  const { library, libraryMemory } = chat;
  const { manifeste, applique, raison } = fusionner(libraryOf(chat), received);
  if (!applique) {
    if (raison === 'perimee') bringUpToDate(app, chat, fromId);
    return;
  }
  // What went and comes back is no news, nor is what was there before the user.
  const known = new Set([...libraryOf(chat).entries, ...(libraryMemory?.lost ?? [])].map(({ id }) => id));
  const news = manifeste.entries.filter(({ id, ts }) => !known.has(id) && ts >= chat.createdAt);
  chat.libraryMemory = memoryAfter(app, chat, received, manifeste, fromId);
  chat.library = manifeste;
  try {
    await app._persistChat(chat);
  } catch (error) {
    Object.assign(chat, { library, libraryMemory });
    throw error;
  }
  for (const { name } of news) if (app._mail.notes.take(fromId)) noteAddition(app, chat, fromId, name);
  app._announce('library', { chatId: chat.id });
  app._announce('chats');
  if (app._mail.upToDate) void repeatChanges(app, chat);
}

export function noteAddition(app: App, chat: Chat, id: UserId, name: string): void {
  app._systemMessage(chat, `${nomDe(app, id)} a ajouté « ${name} » à la bibliothèque`, { silent: true });
}

/** Someone has made a change on an old list: whoever signed the newest one sends it to him. */
function bringUpToDate(app: App, chat: Chat, id: UserId): void {
  const { library } = chat;
  if (library?.signer !== app.me!.id || !app._groups.libraryAnswers.take(`${chat.id} ${id}`)) return;
  // What was removed here may be missing in the list that was signed.
  app
    ._signerManifeste(library)
    .then(manifest => app._emit(id, T.GROUP_SYNC, updateBody(chat, manifest)))
    .catch((error: Error) => console.warn('[kelvo] bibliothèque non envoyée', id, error.message));
}

// Changes made again

/** The account's own documents that the library lacks though nobody removed them. */
const missing = (app: App, { libraryMemory }: Chat): LibraryEntry[] =>
  (libraryMemory?.lost ?? []).filter(({ author }) => author === app.me!.id);

const isIncomplete = (app: App, chat: Chat) => (chat.libraryMemory?.isUndone ?? false) || missing(app, chat).length > 0;

/** Makes the account's own changes again where a newer library lacks them. */
async function repeatChanges(app: App, chat: Chat): Promise<void> {
  if (!isIncomplete(app, chat)) return;
  const chatId = chat.id;
  const room = app._groups;
  if (!room.repetitions.take(chatId)) {
    // Somebody drops the documents of all again and again: each answer to that goes to everybody.
    room.repetitionTimer ??= setTimeout(() => {
      room.repetitionTimer = undefined;
      void _retablirBibliotheques(app);
    }, REPETITION_PAUSE);
    return;
  }
  try {
    const manifest = await changeLibrary(app, chatId, (held, chat) => {
      const again = missing(app, chat).slice(0, LIB_ENTREES_MAX - held.entries.length);
      if (!chat.members.includes(app.me!.id) || !(again.length || chat.libraryMemory?.isUndone)) return null;
      const next = manifesteSuivant(held, { entries: [...held.entries, ...again] }, { par: app.me!.id });
      return manifesteValide(next).length ? null : next;
    });
    if (manifest) spread(app, libraryChat(app, chatId), manifest);
  } catch (error) {
    console.warn('[kelvo] bibliothèque non rétablie', chatId, (error as Error).message);
  }
}

export async function _retablirBibliotheques(app: App): Promise<void> {
  for (const chat of [...app.chats.values()]) await repeatChanges(app, chat);
}

// Files

export async function fichierRessource(entryId: string, sha256: string): Promise<Blob | null> {
  const file = await db.getFile(entryId).catch(() => null); // unreadable is as good as absent
  return file?.sha256 === sha256 ? file.blob : null;
}

export const estRessourceTelechargee = async (entryId: string, sha256: string): Promise<boolean> =>
  (await fichierRessource(entryId, sha256)) !== null;
