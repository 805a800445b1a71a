/*
 * Checks that the removal of many deposits leaves turns of the event loop to others and still ends
 * with rows and folders in agreement. Each test has a temporary folder and database of its own,
 * starts a removal without awaiting it, and works or counts turns until it is over.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { deleteAccount } from './accounts.ts';
import { Blobs } from './blobs.ts';
import { Database } from './database.ts';

const ADA = 'kl-ADAA-2222';

let folder: string;
let db: Database;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kelva-blobs-'));
  db = new Database(folder);
});
afterEach(() => {
  db.close();
  rmSync(folder, { recursive: true });
});

test('while folders are removed others have their turn, and what they open then keeps its folder', async () => {
  const blobs = new Blobs(db, folder);
  const ids = Array.from({ length: 300 }, (_, index) => index.toString(16).padStart(32, '0'));
  const held = () => ids.filter(id => existsSync(join(folder, 'blobs', id)));
  const open = (id: string) => blobs.open(ADA, id, 0, 1, 'depot');
  for (const remove of [() => blobs.sweep(), () => blobs.clear(ids)]) {
    for (const id of ids) mkdirSync(join(folder, 'blobs', id), { recursive: true });
    let isOver = false;
    const over = remove().then(() => {
      isOver = true;
    });
    const opened: string[] = [];
    // Starts from the far end, as `clear` goes through the ids from the front: a folder opened
    // ahead of it must be spared, and one already removed is made anew.
    for (const id of ids.toReversed()) {
      await turn();
      if (isOver) break;
      open(id);
      opened.push(id);
    }
    await over;
    expect(opened.length).toBeGreaterThan(100);
    expect(held()).toEqual(opened.toReversed());
    // Rows left from the first round would make `clear` keep their folders in the second.
    db.run('DELETE FROM blobs');
  }
});

test('an account with thousands of empty deposits and letters is deleted in steps, and the deposits are gone for everybody before', async () => {
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 5000)';
  db.run("INSERT INTO accounts (id, thumbprint, created) VALUES (?, '', 0)", ADA);
  // Expiry lies far ahead, so only the deletion of the account can make these deposits go.
  db.run(`${numbers} INSERT INTO blobs SELECT printf('%032x', n), ?, 0, 1, 'depot', 1e15 FROM numbers`, ADA);
  db.run(`${numbers} INSERT INTO mailbox SELECT n, ?, '', n, 0, '' FROM numbers`, ADA);
  // The same form as printf gives: 5000 becomes 1388 after 28 zeros.
  const last = (5000).toString(16).padStart(32, '0');
  mkdirSync(join(folder, 'blobs', last), { recursive: true });
  const blobs = new Blobs(db, folder);
  expect(blobs.find(last)).toMatchObject({ account: ADA });
  let turns = 0;
  let isOver = false;
  const over = deleteAccount({ db, blobs }, ADA).then(deleted => {
    isOver = true;
    return deleted;
  });
  for (; !isOver; turns++) await turn();
  expect(await over).toBe(true);
  expect(turns).toBeGreaterThan(20);
  const left = (table: string) => db.get<{ n: number }>(`SELECT count(*) AS n FROM ${table}`)!.n;
  // The letters are gone once the deletion resolves, while most deposits still wait for their
  // removal.
  expect([left('mailbox'), left('blobs') > 4000]).toEqual([0, true]);
  expect(() => blobs.find(last)).toThrow('blob_unknown');

  db.close(); // the server ends here
  // Assigned to the shared variable, so that `left` and `afterEach` use the reopened database.
  db = new Database(folder);
  await new Blobs(db, folder).sweep();
  expect([left('blobs'), existsSync(join(folder, 'blobs', last))]).toEqual([0, false]);
});
