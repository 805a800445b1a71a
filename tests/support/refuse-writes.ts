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
