/**
 * Conversations on the disk. A group's library also stands in a record of its own: it is by far the largest part, and most of what
 * is written about a conversation, a new message for instance, leaves it as it is. So does the draft: another page of the browser, which
 * has not heard of it yet, would write the conversation without it.
 */
import { fitting } from '../groups/bibliotheque.ts';
import type { LibraryEntry, LibraryManifest } from '../groups/types.ts';
import { db, STORES } from '../transport/db.ts';
import type { ChatId } from '../transport/protocol.ts';
import type { Chat } from './types.ts';

const KEY = 'bibliotheque:';

const DRAFT = 'brouillon:';
/** In memory only: the draft that a conversation's own record holds, as far as this page knows; null where a write has failed. */
const KEPT = Symbol('kept draft');
/** What the user does to a conversation: each page writes of it what it has changed itself. */
const CHOICES = ['archived', 'archivedAt', 'etiquette', 'muted', 'pinned', 'unread'] as const;
/** In memory only: the same as this page last read or wrote it. */
const KNOWN = Symbol('known choices');
type Choices = Pick<Chat, (typeof CHOICES)[number]>;
type Drafted = Chat & { [KEPT]?: string | null; [KNOWN]?: Choices };

const choicesOf = (chat: Choices) => Object.fromEntries(CHOICES.map(choice => [choice, chat[choice]])) as Choices;

interface Library {
  library?: LibraryManifest;
  /** Former versions kept documents here that another list had dropped. */
  libraryMemory?: { lost: LibraryEntry[] };
}

/** Those whose own record is written. A library is never changed in place. */
const apart = new WeakSet<LibraryManifest>();

/** What the conversation's record holds itself is the newest: it was written with the last change of the library. */
function join(record: Chat & Library, kept: Library | null | undefined): Chat {
  const { library, libraryMemory, ...chat } = record.library || !kept?.library ? record : { ...record, ...kept };
  if (!library) return chat;
  const lost = fitting(library, libraryMemory?.lost ?? []);
  if (lost.length) return { ...chat, library: { ...library, entries: [...library.entries, ...lost] } };
  if (library === kept?.library) apart.add(library);
  return { ...chat, library };
}

/** Former versions keep the draft in the conversation's record, where a page of theirs may still write: this one leaves none there. */
function withDraft({ draft, ...chat }: Chat, kept: string | undefined): Drafted {
  const held = draft ?? kept;
  return { ...chat, ...(held && { draft: held }), [KEPT]: kept, [KNOWN]: choicesOf(chat) };
}

const under = (key: string) => IDBKeyRange.bound(key, `${key}\uffff`);

export async function readChats(): Promise<Chat[]> {
  const rowsOf = (key: string) => db.getAll(STORES.KV, under(key));
  const [records, ...rows] = await Promise.all([db.getAll(STORES.CHATS), rowsOf(KEY), rowsOf(DRAFT)]);
  const kept = new Map(rows.flat().map(({ k, v }) => [k, v]));
  return records.map(record => withDraft(join(record, kept.get(KEY + record.id)), kept.get(DRAFT + record.id)));
}

export async function readChat(id: ChatId): Promise<Chat | undefined> {
  const record = await db.get(STORES.CHATS, id);
  if (!record) return;
  const library = record.groupId && !record.library ? db.kvGet<Library>(KEY + id) : null;
  return withDraft(join(record, await library), (await db.kvGet<string>(DRAFT + id)) ?? undefined);
}

export async function writeChat(written: Drafted): Promise<void> {
  const { draft = '', ...chat } = written;
  const { library, ...record } = chat;
  const { id, [KEPT]: kept = '', [KNOWN]: known } = written;
  const notes = draft === kept ? [] : [{ k: DRAFT + id, v: draft || undefined }];
  if (notes.length) written[KEPT] = draft;
  written[KNOWN] = choicesOf(chat);
  const others = CHOICES.filter(choice => known && known[choice] === chat[choice]);
  const write = (record: Chat) => {
    // A page that is closing would not hear what is stored
    if (notes.length || !others.length) return db.put(STORES.CHATS, record, notes);
    const theirs = (stored: Chat) => Object.fromEntries(others.map(choice => [choice, stored[choice]]));
    return db.change(STORES.CHATS, record, stored => ({ ...record, ...(stored && theirs(stored)) }));
  };
  try {
    if (library && !apart.has(library)) {
      const setApart = db.kvSet(KEY + id, { library } satisfies Library);
      setApart.then(
        () => apart.add(library),
        () => {}, // the conversation's record goes on holding it
      );
      await write(chat);
    } else await write(record);
  } catch (error) {
    if (notes.length) written[KEPT] = null;
    written[KNOWN] = known;
    throw error;
  }
}

/** Writes conversations as an archive has them, their drafts included. */
export async function replaceChats(chats: readonly Chat[]): Promise<void> {
  await db.putMany(STORES.CHATS, chats);
  const drafts = new Set(chats.map(({ id }) => DRAFT + id));
  await db.deleteByIndex(STORES.KV, null, under(DRAFT), ({ k }) => drafts.has(k));
}

export async function deleteChatRecord(id: ChatId): Promise<void> {
  await Promise.all([db.del(STORES.CHATS, id), db.kvDel(KEY + id), db.kvDel(DRAFT + id)]);
}
