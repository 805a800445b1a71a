/*
 * Exercises the `db` access layer against a real IndexedDB, with one database for all the tests
 * and no reset between them. Order therefore matters: the first test has to create the old
 * database before any `db` call opens the page's connection, and the messages stored by the paging
 * test are the ones that later tests walk, count and delete.
 */
import { expect, test } from 'vitest';
import { refuseBlobs } from '../../../tests/support/refuse-writes.ts';
import type { Message } from '../store/types.ts';
import { db, STORES } from './db.ts';
import { settled } from './pages.ts';

/**
 * Only the fields that the message store's key and indexes read; the cast covers the rest.
 */
const message = (id: string, chatId: string, ts: number) => ({ id, chatId, ts }) as Message;
const ids = (records: { id: string }[]) => records.map(record => record.id).join(' ');

test('an older database keeps its records and gains the stores it lacked', async () => {
  await new Promise<void>(resolve => {
    const request = indexedDB.open('kelvo', 1);
    request.onupgradeneeded = () => {
      const kv = request.result.createObjectStore('kv', { keyPath: 'k' });
      kv.put({ k: 'identity', v: 'kept' });
    };
    request.onsuccess = () => {
      // An open version 1 connection would block the upgrade, and the first `db` call below would
      // wait for it.
      request.result.close();
      resolve();
    };
  });
  expect(await db.kvGet('identity')).toBe('kept');
  // Counting in a store that does not exist would reject, so 0 shows that the upgrade created it.
  expect(await db.count(STORES.DEPOTS)).toBe(0);
});

test('a stored null is not taken for a missing value', async () => {
  await db.kvSet('inviteCode', null);
  expect(await db.kvGet('inviteCode', 'none')).toBeNull();
  await db.kvDel('inviteCode');
  expect(await db.kvGet('inviteCode', 'none')).toBe('none');
});

test('a long text is read as well as a short one', async () => {
  // 200,000 characters, well over the 64 kB from which a transaction may complete before its
  // record is handed over; `transact` then waits for the request.
  const text = 'abcdefghij'.repeat(20_000);
  await db.kvSet('note', text);
  expect(await db.kvGet('note')).toBe(text);
  await db.kvDel('note');
});

test('a conversation is paged backwards without a message of its neighbours', async () => {
  // Written out of order, so that sorting has to come from the index. The id 'dm_' is a prefix of
  // the other two and would slip in if ids were matched by their beginning.
  await db.putMany(
    STORES.MESSAGES,
    [5, 1, 4, 2, 3].flatMap(ts => [message(`a${ts}`, 'dm_a', ts), message(`b${ts}`, 'dm_b', ts), message(`c${ts}`, 'dm_', ts)]),
  );
  expect(ids(await db.lastMessages('dm_a', 2))).toBe('a4 a5');
  expect(ids(await db.lastMessages('dm_a', 40))).toBe('a1 a2 a3 a4 a5');

  // Both bounds are included, so the message at 3 belongs to the range. A limit of 0 means no
  // limit.
  const before = IDBKeyRange.bound(['dm_a', 0], ['dm_a', 3]);
  for (const [limit, expected] of [
    [2, 'a3 a2'],
    [0, 'a3 a2 a1'],
  ] as const) {
    const page: Message[] = [];
    await db.openCursorReverse(STORES.MESSAGES, 'chatTs', before, limit, record => page.push(record));
    expect(ids(page)).toBe(expected);
  }
  expect(ids(await db.range(STORES.MESSAGES, 'chatTs', before, 2))).toBe('a1 a2');
  expect(ids(await db.range(STORES.MESSAGES, 'chatTs', before, 0))).toBe('a1 a2 a3');
});

test('a walk ends on exactly false', async () => {
  const seen: Message[] = [];
  // `push` returns the new length: 1 and 2 give undefined, 3 gives false, and the walk stops at
  // the third record. The three conversations each have a message at 5.
  await db.scan(STORES.MESSAGES, record => (seen.push(record) < 3 ? undefined : false), { reverse: true, indexName: 'ts' });
  expect(seen.map(record => record.ts)).toEqual([5, 5, 5]);
  let all = 0;
  await db.scan(STORES.MESSAGES, () => {
    all += 1;
    return 0;
  });
  expect(all).toBe(15);
});

test('what fails halfway writes and deletes nothing', async () => {
  // A function cannot be cloned, so the second `put` throws after the first was already requested;
  // the abort has to take that one back.
  const unclonable = { ...message('x2', 'dm_x', 2), text: () => {} } as unknown as Message;
  await expect(db.putMany(STORES.MESSAGES, [message('x1', 'dm_x', 1), unclonable])).rejects.toThrow('could not be cloned');
  expect(await db.get(STORES.MESSAGES, 'x1')).toBeUndefined();

  let met = 0;
  // By the third record two deletions have been requested, and all five messages must still be
  // there afterwards.
  const failing = db.deleteByIndex(STORES.MESSAGES, 'chat', 'dm_b', () => {
    met += 1;
    if (met === 3) throw new Error('stop');
  });
  await expect(failing).rejects.toThrow('stop');
  expect((await db.lastMessages('dm_b')).length).toBe(5);
});

test('deleting a conversation hands over each record and spares the others', async () => {
  const deleted: Message[] = [];
  // `push` returns 1 to 5, never false, so no record is kept back.
  await db.deleteByIndex(STORES.MESSAGES, 'chat', 'dm_b', record => deleted.push(record));
  expect(ids(deleted)).toBe('b1 b2 b3 b4 b5');
  expect(await db.count(STORES.MESSAGES)).toBe(10);
  await db.deleteByIndex(STORES.MESSAGES, 'chat', 'nobody', () => expect.unreachable());
});

test('a file comes back byte for byte with its time of writing', async () => {
  const before = Date.now();
  const bytes = crypto.getRandomValues(new Uint8Array(1000));
  await db.putFile('att1', new Blob([bytes], { type: 'image/png' }), { name: 'a.png', mime: 'image/png', size: 1000 });
  const file = await db.getFile('att1');
  expect(new Uint8Array(await file!.blob.arrayBuffer())).toEqual(bytes);
  expect(file).toMatchObject({ name: 'a.png', mime: 'image/png', size: 1000 });
  expect(file!.at).toBeGreaterThanOrEqual(before);
});

test('where Blobs are refused a file is kept all the same, and one whose bytes are refused too is not said to be kept', async () => {
  const accept = refuseBlobs();
  await db.putFile('att2', new Blob(['a photo'], { type: 'image/png' }), { name: 'a.png' });
  accept();
  // `get` and `getMany` each rebuild the Blob themselves, so both are read. The type comes from
  // the stored `mime`, since plain bytes carry none, and the size of 7 from the original Blob.
  for (const file of [await db.getFile('att2'), (await db.getMany(STORES.FILES, ['att2']))[0]]) {
    expect([await file!.blob.text(), file!.blob.type, file!.size]).toEqual(['a photo', 'image/png', 7]);
  }
  const acceptAll = refuseBlobs({ bytes: true });
  await expect(db.putFile('att3', new Blob(['lost']))).rejects.toThrow('transaction interrompue');
  acceptAll();
  expect(await db.getFile('att3')).toBeUndefined();
});

test('changes of one value made at the same time all hold, and one that fails changes nothing', async () => {
  const add = (word: string) => db.kvChange<string[]>('words', [], words => [...words, word]);
  // All three start before any has finished. Reading and writing in separate transactions could
  // let each begin from the empty list and leave a single word.
  await Promise.all(['a', 'b', 'c'].map(add));
  const failing = db.kvChange<string[]>('words', [], () => {
    throw new Error('stop');
  });
  await expect(failing).rejects.toThrow('stop');
  expect(await add('d')).toEqual(['a', 'b', 'c', 'd']);
  expect(await db.kvGet('words')).toEqual(['a', 'b', 'c', 'd']);
});

test('a wipe erases everything although a second page holds the database open', async () => {
  await db.kvSet('identity', 'secret');
  // A frame of the same origin shares the database but loads its own copy of the module, hence a
  // second connection.
  const other = document.createElement('iframe');
  other.srcdoc = `<script type="module">
    import { db } from '${new URL('./db.ts', import.meta.url).href}';
    parent.postMessage(await db.kvGet('identity', 'empty'));
  </script>`;
  const opened = () => new Promise(resolve => addEventListener('message', event => resolve(event.data), { once: true }));
  const first = opened();
  document.body.append(other);
  expect(await first).toBe('secret');

  // Listens before the wipe, because the frame reloads when it lets go of the database and then
  // posts its value a second time.
  const again = opened();
  await db.wipe();
  expect(await db.kvGet('identity', 'empty')).toBe('empty');
  expect(await again).toBe('empty');
  other.remove();
});

test('what this page writes while it reads what another one has written is not taken back in its memory', async () => {
  await db.kvSet('settings', 'theirs');
  let isFirst = true;
  const read = async () => {
    const value = await db.kvGet('settings');
    // Written after the value was read, so the first call returns the outdated 'theirs'. Only a
    // further call of `read` can give the 'own' expected below.
    if (isFirst) await db.kvSet('settings', 'own');
    isFirst = false;
    return value;
  };
  expect(await settled([{ store: STORES.KV, key: 'settings' }], read)).toBe('own');
});
