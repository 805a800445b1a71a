/** The local database and its access layer: everything that this device keeps. */
import type { Chat, Contact, Message, OutboxEntry } from '../store/types.ts';
import type { DepositJob } from './depot.ts';
import { type Change, telling } from './pages.ts';
import type { ChatId } from './protocol.ts';

export const STORES = {
  KV: 'kv',
  CONTACTS: 'contacts',
  CHATS: 'chats',
  MESSAGES: 'messages',
  OUTBOX: 'outbox',
  FILES: 'files',
  DEPOTS: 'depots',
} as const;
type StoreName = (typeof STORES)[keyof typeof STORES];

/** One file kept on the device, under its attachment id or its library entry id. */
export interface StoredFile {
  id: string;
  blob: Blob;
  name: string;
  mime: string;
  size: number;
  /** Of the documents of libraries: others may have given theirs the same id. */
  sha256?: string | null;
  /** Time of writing. */
  at: number;
}

/** A record of the key-value store. */
export interface Value {
  k: string;
  v: any;
}

/** What each store holds. */
interface StoreRecords {
  kv: Value;
  contacts: Contact;
  chats: Chat;
  messages: Message;
  outbox: OutboxEntry;
  files: StoredFile;
  depots: DepositJob;
}

export type Query = IDBValidKey | IDBKeyRange | null;

const NAME = 'kelvo';
const VERSION = 2;
const SCHEMA: { store: StoreName; keyPath: string; indexes?: Record<string, string | string[]> }[] = [
  { store: STORES.KV, keyPath: 'k' },
  { store: STORES.CONTACTS, keyPath: 'id' },
  { store: STORES.CHATS, keyPath: 'id', indexes: { updatedAt: 'updatedAt' } },
  { store: STORES.MESSAGES, keyPath: 'id', indexes: { chat: 'chatId', chatTs: ['chatId', 'ts'], ts: 'ts' } },
  { store: STORES.OUTBOX, keyPath: 'id', indexes: { createdAt: 'createdAt' } },
  { store: STORES.FILES, keyPath: 'id' },
  { store: STORES.DEPOTS, keyPath: 'id' },
];

/** The page's one connection, shared by all operations. A failed opening stays: it is every later operation's error. */
let opening: Promise<IDBDatabase> | null = null;

function connection(): Promise<IDBDatabase> {
  opening ??= open();
  return opening;
}

function open(): Promise<IDBDatabase> {
  const pending = new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(NAME, VERSION);
    request.onupgradeneeded = () => upgrade(request.result);
    request.onblocked = () => console.warn('[kelvo] mise à jour de la base bloquée par un autre onglet');
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const database = request.result;
      database.onversionchange = () => abandon(database);
      // The browser ended the connection by itself: the next operation opens another one.
      database.onclose = () => {
        if (opening === pending) opening = null;
      };
      resolve(database);
    };
  });
  return pending;
}

/** Adds what is missing; what exists is left as it is, whatever its version. */
function upgrade(database: IDBDatabase): void {
  for (const { store, keyPath, indexes = {} } of SCHEMA) {
    if (database.objectStoreNames.contains(store)) continue;
    const created = database.createObjectStore(store, { keyPath });
    for (const [name, path] of Object.entries(indexes)) created.createIndex(name, path);
  }
}

/**
 * Another page erases or upgrades the database. It can only do so once this page lets go, and nothing that this page still
 * holds in memory may be written into the new one.
 */
function abandon(database: IDBDatabase): void {
  database.close();
  opening = Promise.reject(new Error('base effacée ou mise à jour par un autre onglet'));
  opening.catch(() => {});
  location.reload();
}

/**
 * One transaction, on one store and perhaps `others`. `work` issues its requests at once; resolves with the result of the request that it returns
 * (null without one) when everything is committed. If `work` or one of its callbacks throws, nothing is written.
 */
async function transact<T>(
  store: StoreName,
  mode: IDBTransactionMode,
  work: (records: IDBObjectStore, guard: (step: () => void) => void) => IDBRequest<T> | null,
  ...others: StoreName[]
): Promise<T> {
  const database = await connection();
  return new Promise((resolve, reject) => {
    const transaction = database.transaction([store, ...others], mode);
    let request: IDBRequest<T> | null = null;
    const guard = (step: () => void) => {
      try {
        step();
      } catch (error) {
        reject(error);
        transaction.abort();
      }
    };
    transaction.oncomplete = () => {
      if (!request) return resolve(null as T);
      // Told to commit at once, some browsers end a transaction before they hand over a record of more than 64 kB
      if (request.readyState === 'pending') request.onsuccess = () => resolve(request!.result);
      else resolve(request.result);
    };
    // A failed request aborts its transaction, and only then is the transaction's error known.
    transaction.onabort = () => reject(transaction.error ?? new Error('transaction interrompue'));
    guard(() => {
      request = work(transaction.objectStore(store), guard);
    });
  });
}

/** Walks a store or an index inside one transaction; `step` returning false ends the walk. */
function walk<S extends StoreName>(
  store: S,
  mode: IDBTransactionMode,
  { indexName, query, direction }: { indexName: string | null; query?: Query; direction?: IDBCursorDirection },
  step: (record: StoreRecords[S], cursor: IDBCursorWithValue) => unknown,
): Promise<null> {
  return transact(store, mode, (records, guard) => {
    const request = (indexName === null ? records : records.index(indexName)).openCursor(query, direction);
    request.onsuccess = () =>
      guard(() => {
        const cursor = request.result;
        if (cursor && step(withBlob(cursor.value), cursor) !== false) cursor.continue();
      });
    return null;
  });
}

/** The record, or undefined. */
async function get<S extends StoreName>(store: S, key: IDBValidKey): Promise<StoreRecords[S] | undefined> {
  const read = (records: IDBObjectStore) => {
    const request = records.get(key);
    records.transaction.commit(); // by itself it would end one round later, and what is written next waits for that
    return request;
  };
  return withBlob(await transact(store, 'readonly', read));
}

/** The records, each undefined where there is none, in one transaction. */
async function getMany<S extends StoreName>(store: S, keys: readonly IDBValidKey[]): Promise<(StoreRecords[S] | undefined)[]> {
  const requests: IDBRequest<StoreRecords[S] | undefined>[] = [];
  await transact(store, 'readonly', records => {
    for (const key of keys) requests.push(records.get(key));
    return null;
  });
  return requests.map(({ result }) => withBlob(result));
}

/** Every record, or those whose keys lie in a range, in key order. */
async function getAll<S extends StoreName>(store: S, query: Query = null): Promise<StoreRecords[S][]> {
  const records: StoreRecords[S][] = await transact(store, 'readonly', records => records.getAll(query));
  return records.map(withBlob);
}

const changeOf = (store: StoreName, value: object): Change => {
  const { id, k, chatId } = value as { id?: string; k?: string; chatId?: ChatId };
  return { store, key: (id ?? k)!, ...(store === STORES.MESSAGES && { chatId }) };
};

const holdsBlob = (value: object): boolean => Object.values(value).some(field => field instanceof Blob);

/** The record with its bytes in the place of each Blob. */
async function inBytes<R extends object>(value: R): Promise<R> {
  const fields = Object.entries(value).map(async ([name, field]) => [
    name,
    field instanceof Blob ? await field.arrayBuffer() : field,
  ]);
  return Object.fromEntries(await Promise.all(fields));
}

/** The record with its file as a Blob again. */
function withBlob<R>(record: R): R {
  const { blob, mime: type } = (record ?? {}) as unknown as Partial<StoredFile>;
  return (blob as unknown) instanceof ArrayBuffer ? { ...record, blob: new Blob([blob!], { type }) } : record;
}

/** Inserts or replaces a record, and `notes` with it, or deletes those without a value: all of that or nothing. Resolves with its key. */
function put<S extends StoreName>(store: S, value: StoreRecords[S], notes: readonly Value[] = []): Promise<IDBValidKey> {
  const isLate = holdsBlob(value);
  const write = (value: StoreRecords[S]) =>
    transact(
      store,
      'readwrite',
      records => {
        const request = records.put(value);
        for (const note of notes) {
          const values = records.transaction.objectStore(STORES.KV);
          if (note.v === undefined) values.delete(note.k);
          else values.put(note);
        }
        // A page that is closing waits for no answer. A Blob may be refused later, and what was committed would end without the record
        if (!isLate) records.transaction.commit();
        return request;
      },
      ...(notes.length ? [STORES.KV] : []),
    );
  const writeBlob = () =>
    write(value).catch(async error => {
      if (error?.name === 'QuotaExceededError') throw error;
      return write(await inBytes(value)); // in a private tab, for instance
    });
  return telling([changeOf(store, value)], isLate ? writeBlob : () => write(value));
}

/**
 * Reads, changes and writes the record that stands in the place of `known`, in one transaction, so that no page undoes another's change.
 * Where `work` gives undefined, nothing is written but the `notes`.
 */
async function change<S extends StoreName>(
  store: S,
  known: StoreRecords[S],
  work: (stored: StoreRecords[S] | undefined) => StoreRecords[S] | undefined,
  notes: readonly Value[] = [],
): Promise<void> {
  const told = changeOf(store, known);
  const write = () =>
    transact<null>(
      store,
      'readwrite',
      (records, guard) => {
        const reading = records.get(told.key);
        reading.onsuccess = () =>
          guard(() => {
            const changed = work(reading.result);
            if (changed !== undefined) records.put(changed);
            for (const note of notes) records.transaction.objectStore(STORES.KV).put(note);
            records.transaction.commit(); // as in `put`
          });
        return null;
      },
      ...(notes.length ? [STORES.KV] : []),
    );
  await telling([told], write);
}

/** Writes all the records or none. */
function putMany<S extends StoreName>(store: S, values: Iterable<StoreRecords[S]>): Promise<null> {
  const all = [...values];
  const write = () =>
    transact<null>(store, 'readwrite', records => {
      for (const value of all) records.put(value);
      return null;
    });
  return telling(
    all.map(value => changeOf(store, value)),
    write,
  );
}

/** Deletes a record, or all whose keys lie in a range. */
function del(store: StoreName, key: IDBValidKey | IDBKeyRange): Promise<void> {
  const write = () =>
    transact(store, 'readwrite', records => {
      const request = records.delete(key);
      records.transaction.commit(); // as in `put`
      return request;
    });
  return typeof key === 'string' ? telling([{ store, key }], write) : write();
}

/** Deletes the records whose index key (of no index: whose own key) matches, each handed to `onItem` first: false keeps it. */
async function deleteByIndex<S extends StoreName>(
  store: S,
  indexName: string | null,
  query: Query,
  onItem?: (record: StoreRecords[S]) => unknown,
): Promise<null> {
  const deleted: Change[] = [];
  await walk(store, 'readwrite', { indexName, query }, (record, cursor) => {
    if (onItem?.(record) === false) return;
    deleted.push(changeOf(store, record));
    cursor.delete();
  });
  return telling(deleted, async () => null);
}

function clear(store: StoreName): Promise<void> {
  return transact(store, 'readwrite', records => records.clear());
}

function count(store: StoreName): Promise<number> {
  return transact(store, 'readonly', records => records.count());
}

/** The records whose index key matches, ascending; at most `limit` when it is above 0. */
function range<S extends StoreName>(store: S, indexName: string, query?: Query, limit?: number): Promise<StoreRecords[S][]> {
  return transact(store, 'readonly', records => records.index(indexName).getAll(query, limit && limit > 0 ? limit : undefined));
}

/**
 * Hands over the matching records in descending index order; at most `limit` when it is above 0. Of those that share the last index key
 * of the query, only the ones before the record `beforeId`.
 */
function openCursorReverse<S extends StoreName>(
  store: S,
  indexName: string,
  query: Query,
  limit: number | null | undefined,
  onItem: (record: StoreRecords[S]) => void,
  beforeId?: string,
): Promise<null> {
  let walked = 0;
  const last = query instanceof IDBKeyRange ? query.upper : query;
  return walk(store, 'readonly', { indexName, query, direction: 'prev' }, (record, cursor) => {
    if (beforeId !== undefined && !walked && !indexedDB.cmp(cursor.key, last)) {
      const order = indexedDB.cmp(cursor.primaryKey, beforeId);
      if (order === 0) return true;
      if (order > 0) {
        cursor.continuePrimaryKey(cursor.key, beforeId);
        return false;
      }
    }
    onItem(record);
    walked += 1;
    return !(limit && limit > 0 && walked >= limit);
  });
}

/**
 * The last `limit` records of a range, ascending, and whether no others stand before them. Those that share an index key stay together: there may
 * be fewer, and none where more than `limit` share the last one. A walk would take one request for each.
 */
async function lastOf<S extends StoreName>(
  store: S,
  indexName: string,
  range: IDBKeyRange,
  limit: number,
): Promise<{ page: StoreRecords[S][]; first: boolean }> {
  let first = false;
  let reading!: IDBRequest<StoreRecords[S][]>;
  await transact(store, 'readonly', (records, guard) => {
    const index = records.index(indexName);
    const search = index.openKeyCursor(range, 'prev');
    let hasMoved = false;
    search.onsuccess = () =>
      guard(() => {
        const cursor = search.result;
        if (cursor && !hasMoved) {
          hasMoved = true;
          return cursor.advance(limit);
        }
        first = !cursor;
        reading = index.getAll(cursor ? IDBKeyRange.bound(cursor.key, range.upper, true, range.upperOpen) : range);
      });
    return null;
  });
  return { page: reading.result, first };
}

/** The value kept under `key`; `fallback` when there is none (a stored null is returned as null). */
function kvGet<T = any>(key: string, fallback?: null): Promise<T | null>;
function kvGet<T>(key: string, fallback: T): Promise<T>;
async function kvGet(key: string, fallback: unknown = null): Promise<unknown> {
  const record = await get(STORES.KV, key);
  return record ? record.v : fallback;
}

function kvSet(key: string, value: unknown): Promise<IDBValidKey> {
  return put(STORES.KV, { k: key, v: value });
}

/** `change` for a value. Resolves with what `work` gave. */
async function kvChange<T>(key: string, fallback: T, work: (value: T) => T): Promise<T> {
  let changed: T;
  await change(STORES.KV, { k: key, v: null }, stored => {
    changed = work(stored ? stored.v : fallback);
    return changed === undefined ? undefined : { k: key, v: changed };
  });
  return changed!;
}

function kvDel(key: string): Promise<void> {
  return del(STORES.KV, key);
}

/** Puts a record in the place of a value, unless another page has taken that away. Resolves with whether it was there. */
async function kvMove<S extends StoreName>(key: string, store: S, record: StoreRecords[S]): Promise<boolean> {
  let isThere = false;
  const write = (values: IDBObjectStore, guard: (step: () => void) => void) => {
    const reading = values.getKey(key);
    reading.onsuccess = () =>
      guard(() => {
        isThere = reading.result !== undefined;
        if (!isThere) return;
        values.transaction.objectStore(store).put(record);
        values.delete(key);
      });
    return null;
  };
  await telling([changeOf(store, record)], () => transact<null>(STORES.KV, 'readwrite', write, store));
  return isThere;
}

/** The latest messages of a conversation, oldest first. */
async function lastMessages(chatId: ChatId, limit = 40): Promise<Message[]> {
  const messages: Message[] = [];
  const all = IDBKeyRange.bound([chatId, 0], [chatId, Number.MAX_SAFE_INTEGER]);
  await openCursorReverse(STORES.MESSAGES, 'chatTs', all, limit, message => messages.push(message));
  return messages.reverse();
}

/** Walks a whole store, or the named index, until `onItem` returns exactly false. */
async function scan<S extends StoreName>(
  store: S,
  onItem: (record: StoreRecords[S]) => unknown,
  { reverse = false, indexName = null }: { reverse?: boolean; indexName?: string | null } = {},
): Promise<void> {
  await walk(store, 'readonly', { indexName, direction: reverse ? 'prev' : 'next' }, onItem);
}

/** Keeps a file's bytes under `id`. */
function putFile(
  id: string,
  blob: Blob,
  meta: Partial<Pick<StoredFile, 'name' | 'mime' | 'size' | 'sha256'>> = {},
): Promise<IDBValidKey> {
  return put(STORES.FILES, { name: '', mime: blob.type, size: blob.size, ...meta, id, blob, at: Date.now() });
}

function getFile(id: string): Promise<StoredFile | undefined> {
  return get(STORES.FILES, id);
}

function deleteFile(id: string): Promise<void> {
  return del(STORES.FILES, id);
}

/** Bytes used and allowed on this device; null when the platform does not say. */
async function estimate(): Promise<{ usage: number; quota: number } | null> {
  try {
    const { usage = 0, quota = 0 } = await navigator.storage.estimate();
    return { usage, quota };
  } catch {
    return null; // a figure to show, never a reason to fail
  }
}

/** Asks the browser to keep all this when it runs out of space: the keys of the account exist nowhere else. */
async function persist(): Promise<boolean> {
  try {
    return await navigator.storage.persist();
  } catch {
    return false; // not offered here, or refused: nothing else depends on it
  }
}

/** Deletes the whole database. The other pages let go of it and reload; a sleeping one lets the deletion end when it wakes. */
async function wipe(): Promise<void> {
  (await connection()).close();
  opening = null;
  await new Promise<void>((resolve, reject) => {
    const request = indexedDB.deleteDatabase(NAME);
    request.onsuccess = request.onblocked = () => resolve();
    request.onerror = () => reject(request.error);
  });
}

/**
 * The local database: everything the device knows. An operation that resolved is committed; one that failed has written
 * nothing. Two operations are two transactions, and another page's write may land between them.
 */
export const db = {
  get,
  getMany,
  getAll,
  put,
  change,
  putMany,
  del,
  deleteByIndex,
  clear,
  count,
  range,
  openCursorReverse,
  lastOf,
  kvGet,
  kvSet,
  kvChange,
  kvDel,
  kvMove,
  lastMessages,
  scan,
  putFile,
  getFile,
  deleteFile,
  estimate,
  persist,
  wipe,
};
