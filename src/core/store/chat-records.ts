/**
 * Conversations on the disk. A group's library also stands in a record of its own: it is by far the largest part, and most of what
 * is written about a conversation, a new message for instance, leaves it as it is.
 */
import { fitting } from '../groups/bibliotheque.ts';
import type { LibraryEntry, LibraryManifest } from '../groups/types.ts';
import { db, STORES } from '../transport/db.ts';
import type { ChatId } from '../transport/protocol.ts';
import type { Chat } from './types.ts';

const KEY = 'bibliotheque:';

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

export async function readChats(): Promise<Chat[]> {
  const [records, libraries] = await Promise.all([
    db.getAll(STORES.CHATS),
    db.getAll(STORES.KV, IDBKeyRange.bound(KEY, `${KEY}\uffff`)),
  ]);
  const kept = new Map<string, Library>(libraries.map(({ k, v }) => [k, v]));
  return records.map(record => join(record, kept.get(KEY + record.id)));
}

export async function readChat(id: ChatId): Promise<Chat | undefined> {
  const record = await db.get(STORES.CHATS, id);
  return record && join(record, record.groupId && !record.library ? await db.kvGet<Library>(KEY + id) : null);
}

export async function writeChat(chat: Chat): Promise<void> {
  const { library, ...record } = chat;
  if (library && !apart.has(library)) {
    const setApart = db.kvSet(KEY + chat.id, { library } satisfies Library);
    setApart.then(
      () => apart.add(library),
      () => {}, // the conversation's record goes on holding it
    );
    await db.put(STORES.CHATS, chat);
  } else await db.put(STORES.CHATS, record);
}

export async function deleteChatRecord(id: ChatId): Promise<void> {
  await Promise.all([db.del(STORES.CHATS, id), db.kvDel(KEY + id)]);
}
