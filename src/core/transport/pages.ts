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
  kv: key => key === 'settings' || key === 'identity',
};

const channel = new BroadcastChannel('kelvo');
const untold = new Map<string, Change>();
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

/** Runs a write, and tells the other pages when it is done. */
export async function telling<T>(changes: readonly Change[], write: () => Promise<T>): Promise<T> {
  const shared = changes.filter(({ store, key }) => SHARED[store]?.(key));
  if (!shared.length) return write();
  const note = () => {
    for (const change of shared) untold.set(nameOf(change), change);
  };
  note(); // from now on what is read of them may be older than what this page holds
  const result = await write();
  note();
  tell();
  return result;
}

/** Hears what other pages have written. */
export function onOtherPages(hear: (changes: Change[]) => void): void {
  channel.addEventListener('message', ({ data }) => hear(data));
}

/** Reads a record that another page has written; while this page writes it too, the last write decides. */
export async function settled<T>(change: Change, read: () => Promise<T>): Promise<T> {
  for (;;) {
    const record = await read();
    if (!untold.has(nameOf(change))) return record;
    await new Promise(resolve => setTimeout(resolve, PAUSE));
  }
}
