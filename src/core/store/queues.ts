/** Works of one key run one after the other, in the order in which they were asked for. */
export class Queues {
  private readonly last = new Map<string, Promise<void>>();

  inOrder<T>(key: string, work: () => Promise<T>): Promise<T> {
    const before = this.last.get(key);
    const result = before ? before.then(work) : work();
    const end = result.then(
      () => {},
      () => {},
    );
    this.last.set(key, end);
    end.then(() => {
      if (this.last.get(key) === end) this.last.delete(key);
    });
    return result;
  }
}
