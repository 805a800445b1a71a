/**
 * The pages that show the application in one browser share its database. Each tells the others which records it has written or
 * deleted, so that none goes on with an old copy and writes it over a newer one.
 */

/** A record that every page keeps in memory. A message also names its conversation. */
export interface Change {
  store: string;
  key: string;
  chatId?: string;
}

/** The first write is told at once, those of this time after it together. */
const PAUSE = 50;

const SHARED: Record<string, (key: string) => boolean> = {
  contacts: () => true,
  chats: () => true,
  messages: () => true,
  kv: key => ['settings', 'identity', 'groupesEffaces'].includes(key),
};

/** In place of a change: a page has closed. */
export const CLOSED: Change = { store: 'page', key: 'closed' };

const channel = new BroadcastChannel('kelvo');
const untold = new Map<string, Change>();
/** The last write of each record that is under way. */
const writes = new Map<string, Promise<unknown>>();
let isResting = false;

const nameOf = ({ store, key }: Change) => `${store} ${key}`;

function tell(): void {
  if (isResting || !untold.size) return;
  channel.postMessage([...untold.values()]);
  untold.clear();
  isResting = true;
  setTimeout(() => {
    isResting = false;
    tell();
  }, PAUSE);
}

addEventListener('pagehide', () => channel.postMessage([...untold.values(), CLOSED]));

/** Runs a write, and tells the other pages when it is done. */
export async function telling<T>(changes: readonly Change[], write: () => Promise<T>): Promise<T> {
  const shared = changes.filter(({ store, key }) => SHARED[store]?.(key));
  const writing = write();
  for (const change of shared) writes.set(nameOf(change), writing);
  try {
    const result = await writing;
    for (const change of shared) untold.set(nameOf(change), change);
    tell();
    return result;
  } finally {
    for (const change of shared) if (writes.get(nameOf(change)) === writing) writes.delete(nameOf(change));
  }
}

/** Hears what other pages have written. */
export function onOtherPages(hear: (changes: Change[]) => void): void {
  channel.addEventListener('message', ({ data }) => hear(data));
}

/** Reads records that another page has written; while this page writes one of them too, the last write decides. */
export async function settled<T>(changes: readonly Change[], read: () => Promise<T>): Promise<T> {
  for (;;) {
    const records = await read();
    const writing = changes.map(change => writes.get(nameOf(change))).find(Boolean);
    if (!writing) return records;
    await writing.catch(() => {}); // whoever writes hears of it
  }
}
