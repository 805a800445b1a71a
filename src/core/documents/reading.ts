/** What the worker reads: a document's preview, or a book. */
export type Work = 'apercu' | 'epub';

/**
 * Reads a file in a worker of its own, which is ended with the answer, by `signal`, or after `limit` ms: then it rejects with the code
 * "delai".
 * A stranger's file may hold whatever takes time and memory, and both go with the worker.
 */
export async function readInWorker<T>(work: Work, blob: Blob, options: object, limit: number, signal?: AbortSignal): Promise<T> {
  const worker = new Worker(new URL('./reading-worker.ts', import.meta.url), { type: 'module' });
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    return await new Promise<T>((resolve, reject) => {
      timer = setTimeout(() => reject(Object.assign(new Error('the file took too long to read'), { code: 'delai' })), limit);
      worker.addEventListener('message', ({ data }) => resolve(data));
      worker.addEventListener('error', event => {
        event.preventDefault(); // whoever asked hears of it
        reject(new Error(event.message || 'the reading worker could not be loaded'));
      });
      signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
      worker.postMessage({ work, blob, options });
    });
  } finally {
    clearTimeout(timer);
    worker.terminate();
  }
}
