/*
 * Runs the database against real SQLite files in a temporary folder, so that failures come from
 * SQLite itself. Each test gets a fresh folder and an open database, which the hooks close and
 * delete afterwards. The tests provoke an error first and then use the same connection again, to
 * show that nothing of the failed work stays.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createEnvelope } from '../src/core/transport/protocol.ts';
import { Database } from './database.ts';
import { Mailbox } from './mailbox.ts';

const [ADA, BOB] = ['kl-ADAA-2222', 'kl-BBBB-2222'];

let folder: string;
let db: Database;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kelva-database-'));
  db = new Database(folder);
});
afterEach(() => {
  db.close();
  rmSync(folder, { recursive: true });
});

test('a statement that has failed takes the values of the next call', () => {
  const read = (json: string) => db.get("SELECT json_extract(?, '$.a') AS a", json);
  // The failed statement leaves the cache, so the same text is prepared anew for the next call.
  expect(() => read('no JSON')).toThrow('malformed JSON');
  expect(read('{"a":2}')).toMatchObject({ a: 2 });
});

test('a file gets each addition once, whatever it was made with', () => {
  const additions = ['ALTER TABLE blocks ADD COLUMN since INTEGER', 'CREATE TABLE pets (account TEXT, name TEXT)'];
  const other = join(folder, 'other');
  const old = new Database(other, []);
  old.run('INSERT INTO blocks (account, blocked) VALUES (?, ?)', ADA, BOB);
  // The counts take user_version from 0 to 1, then 2; the repeated 2 and the shorter list find
  // nothing missing and leave it there.
  for (const count of [1, 2, 2, 0]) new Database(other, additions.slice(0, count)).close();
  expect(old.get('SELECT since FROM blocks')).toMatchObject({ since: null });
  expect(old.tablesWith('account')).toContain('pets');
  expect(old.get('PRAGMA user_version')).toMatchObject({ user_version: 2 });

  // The first new statement is valid, but shares a transaction with the failing one, so its table
  // is rolled back too.
  expect(() => new Database(other, [...additions, 'CREATE TABLE half (id TEXT)', 'nonsense'])).toThrow('syntax error');
  expect(old.get("SELECT 1 FROM sqlite_schema WHERE name = 'half'")).toBeUndefined();
  old.close();
});

test('what the server could not keep is refused and stays away; the next envelope is kept', async () => {
  for (const id of [ADA, BOB]) db.run('INSERT INTO accounts (id, thumbprint, created) VALUES (?, ?, 0)', id, id);
  const mailbox = new Mailbox(db, { send: () => false } as any, { stored: vi.fn() } as any);
  const post = (ct: string) =>
    mailbox.relay(ADA, createEnvelope({ from: ADA, to: BOB, type: 'message', body: { iv: 'AAAA', ct } }));

  // SQLite does not go below the present size, so the limit becomes the pages already in use.
  db.get('PRAGMA max_page_count = 1'); // the file may not grow: to SQLite a full disk
  await expect(post('x'.repeat(100_000))).rejects.toThrow('full');
  db.get('PRAGMA max_page_count = 1000000');
  expect(await post('later')).toBe('mailbox');
  expect(JSON.parse(String(mailbox.pull(BOB, 0))).envelopes).toMatchObject([{ body: { ct: 'later' } }]);

  db.run('ALTER TABLE accounts RENAME TO unreadable');
  await expect(post('lost')).rejects.toThrow('no such table');
});
