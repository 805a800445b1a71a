/*
 * Times the access layer's bulk write and backwards paging inside a browser page, each beside the
 * same work done on IndexedDB directly. Both sides get the same messages but keep them in separate
 * databases. Each turn writes before it pages, because the paging reads what the write stored. The
 * best rate of each run leaves the page, and a figure passes when the layer keeps the set share of
 * the bare rate.
 */
import type { Lab } from '../support/browser.ts';
import type { Figure } from './figure.ts';

const RECORDS = 10_000;
const PAGE = 40;
/** The part of the bare platform's speed that the access layer must leave. */
const SHARE = 0.7;

/** Messages written in one go, and paged backwards as an open conversation does it, beside IndexedDB without our layer. */
export async function benchDatabase(lab: Lab): Promise<Figure[]> {
  const page = await lab.page();
  const speeds = await page.evaluate(
    async ({ records, size }) => {
      const { db, STORES } = await load<typeof import('../../src/core/transport/db.ts')>('/src/core/transport/db.ts');
      const messages = Array.from({ length: records }, (_, index) => ({
        id: `msg_${index}`,
        chatId: 'dm_a__b',
        senderId: 'kl-AAAA-AAAA',
        kind: 'text',
        text: 'On se retrouve à la gare à six heures ? '.repeat(2),
        ts: index + 1,
        state: 'read',
      })) as any[];
      // The upper bound is inclusive. With 10,000 records stamped 1 to 10,000 and pages of 40, the
      // bounds run 10,000, 9,960 and so on down to 40: 250 pages that meet without overlap.
      const upTo = (ts: number) => IDBKeyRange.bound(['dm_a__b', 0], ['dm_a__b', ts]);

      // Made before any clock runs, so that work the layer may do on its first call stays out of
      // the write rate.
      await db.count(STORES.MESSAGES);
      const bare = await new Promise<IDBDatabase>((resolve, reject) => {
        const request = indexedDB.open('bare', 1);
        request.onupgradeneeded = () => {
          const store = request.result.createObjectStore('messages', { keyPath: 'id' });
          // Every index adds work to each put, so adding or dropping one here shifts the bare
          // write rate that the goal is measured against.
          store.createIndex('chat', 'chatId');
          store.createIndex('chatTs', ['chatId', 'ts']);
          store.createIndex('ts', 'ts');
        };
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });

      const runs = {
        write: async () => void (await db.putMany(STORES.MESSAGES, messages)),
        bareWrite: () =>
          new Promise<void>(resolve => {
            const transaction = bare.transaction('messages', 'readwrite');
            // The same ids come again in the second turn and replace their records, so the store
            // stays at 10,000.
            for (const message of messages) transaction.objectStore('messages').put(message);
            transaction.oncomplete = () => resolve();
          }),
        page: async () => {
          for (let ts = records; ts > 0; ts -= size) {
            await db.openCursorReverse(STORES.MESSAGES, 'chatTs', upTo(ts), size, () => {});
          }
        },
        barePage: async () => {
          for (let ts = records; ts > 0; ts -= size) {
            await new Promise<void>(resolve => {
              const transaction = bare.transaction('messages');
              const request = transaction.objectStore('messages').index('chatTs').openCursor(upTo(ts), 'prev');
              let left = size;
              request.onsuccess = () => {
                // Counted down before the test: the fortieth record leaves 0 and no further step
                // is asked for. With no request pending, the transaction then completes by itself
                // and ends the page.
                left -= 1;
                if (request.result?.value && left > 0) request.result.continue();
              };
              transaction.oncomplete = () => resolve();
            });
          }
        },
      };
      // The better of two turns each, taken alternately: the machine's other work then weighs on both sides.
      const best = { write: 0, bareWrite: 0, page: 0, barePage: 0 };
      for (let turn = 0; turn < 2; turn += 1) {
        for (const name of ['write', 'bareWrite', 'page', 'barePage'] as const) {
          const start = performance.now();
          await runs[name]();
          best[name] = Math.max(best[name], (records / (performance.now() - start)) * 1000);
        }
      }
      return best;
    },
    { records: RECORDS, size: PAGE },
  );
  await page.context().close();

  const line = (label: string, ours: number, bare: number): Figure => ({
    label,
    value: `${Math.round(ours).toLocaleString('en')} a second (bare IndexedDB: ${Math.round(bare).toLocaleString('en')})`,
    goal: `${SHARE * 100} % of bare`,
    ok: ours >= bare * SHARE,
  });
  return [
    line('records written', speeds.write, speeds.bareWrite),
    line(`records read in pages of ${PAGE}`, speeds.page, speeds.barePage),
  ];
}
