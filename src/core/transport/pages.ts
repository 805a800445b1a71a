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

const channel = new BroadcastChannel('kelvo');
const untold = new Map<string, Change>();
/** The last write of each record that is under way. */
const writes = new Map<string, Promise<unknown>>();
/** What has been written since each reading under way began. */
const readings = new Set<Set<string>>();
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

addEventListener('pagehide', () => untold.size && channel.postMessage([...untold.values()]));

/** Runs a write, and tells the other pages when it is done. */
export async function telling<T>(changes: readonly Change[], write: () => Promise<T>): Promise<T> {
  const shared = changes.filter(({ store, key }) => SHARED[store]?.(key));
  const writing = write();
  for (const change of shared) {
    writes.set(nameOf(change), writing);
    for (const written of readings) written.add(nameOf(change));
  }
  try {
    const result = await writing;
    for (const change of shared) untold.set(nameOf(change), change);
    tell();
    return result;
  } finally {
    for (const change of shared) if (writes.get(nameOf(change)) === writing) writes.delete(nameOf(change));
  }
}

/** Each page holds a lock of a name of its own for as long as it lives, and tells the others that name. */
const LIFE = 'kelvo-page-';

/** Calls `take` when another page is gone, be it by a crash. Only one page at a time does so, and the next when it is done. */
export async function onPageGone(take: () => Promise<unknown>): Promise<void> {
  const names = new BroadcastChannel('kelvo-pages');
  const own = LIFE + crypto.randomUUID();
  const followed = new Set([own]);
  const follow = (name = '') => {
    if (!name.startsWith(LIFE) || followed.has(name)) return;
    followed.add(name);
    void navigator.locks.request(name, take);
  };
  names.addEventListener('message', ({ data }) => follow(data));
  void navigator.locks.request(own, () => {
    names.postMessage(own);
    return new Promise(() => {});
  });
  const { held = [] } = await navigator.locks.query();
  for (const { name } of held) follow(name);
}

/** Hears what other pages have written. */
export function onOtherPages(hear: (changes: Change[]) => void): void {
  channel.addEventListener('message', ({ data }) => hear(data));
}

/** Reads records that another page has written; while this page writes one of them too, the last write decides. */
export async function settled<T>(changes: readonly Change[], read: () => Promise<T>): Promise<T> {
  const names = changes.map(nameOf);
  for (;;) {
    const written = new Set<string>();
    readings.add(written);
    const records = await read().finally(() => readings.delete(written));
    const writing = names.map(name => writes.get(name)).find(Boolean);
    if (!writing && !names.some(name => written.has(name))) return records;
    await writing?.catch(() => {}); // whoever writes hears of it
  }
}
