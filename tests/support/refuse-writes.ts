import { vi } from 'vitest';

/** For module tests: the database refuses each write that `refuses` names, until the returned function is called. */
export function refuseWrites(refuses: (store: string, value: any) => boolean, error = 'UnknownError'): () => void {
  const put = IDBObjectStore.prototype.put;
  const spy = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, value) {
    if (refuses(this.name, value)) throw new DOMException('refused', error);
    return put.call(this, value);
  });
  return () => spy.mockRestore();
}

/**
 * For module tests: a private tab. A Blob is refused after the request for it has been made; when the transaction was told to commit by
 * then, it completes without the record. With `bytes`, what would stand in the Blob's place is refused too.
 */
export function refuseBlobs({ bytes = false } = {}): () => void {
  const { put } = IDBObjectStore.prototype;
  const { commit } = IDBTransaction.prototype;
  const committed = new WeakSet<IDBTransaction>();
  const spies = [
    vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementation(function (this: IDBTransaction) {
      committed.add(this);
      commit.call(this);
    }),
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, value: object) {
      const isRefused = (field: unknown) => field instanceof Blob || (bytes && field instanceof ArrayBuffer);
      if (!Object.values(value).some(isRefused)) return put.call(this, value);
      const request = this.count();
      request.addEventListener('success', () => committed.has(this.transaction) || this.transaction.abort());
      return request as IDBRequest;
    }),
  ];
  return () => {
    for (const spy of spies) spy.mockRestore();
  };
}
