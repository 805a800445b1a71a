/**
 * Works of one key run one after the other, in the order in which they were asked for.
 *
 * A work that waits for a queue held by one that waits for it would never end. So inside a work only queues further down may be taken:
 *
 * 1. what arrives: `senders` (mail/mail-room.ts), the files of `files/transfers.ts`, the downloads of `files/deposits.ts`, the changes
 *    of other pages (pages.ts)
 * 2. `turns` (groups/group-room.ts): the versions of one group
 * 3. `targets` (mail/mail-room.ts): a message that is arriving or acted upon
 * 4. `publications` (conversation/polls.ts): the totals of one poll; what arrives never waits for them
 * 5. `lanes` (mail/mail-room.ts): what one person gets about one message
 * 6. `states` (mail/mail-room.ts): the changes of one message
 * 7. `rows` (messages.ts): the stored messages of one conversation; and the files written by `files/storage.ts`
 */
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
