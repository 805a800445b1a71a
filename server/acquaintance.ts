// Who has whom as a contact, which the server learns from requests and their answers.
import type { UserId } from '../src/core/transport/protocol.ts';
import type { Database } from './database.ts';

/** Blocks somebody; `at` is when the user did it, and a clock that is ahead keeps nobody blocked. */
export function block(db: Database, account: UserId, other: UserId, at: number): void {
  const known = Math.min(at, Date.now());
  db.run(
    'INSERT INTO blocks (account, blocked, at) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET at = max(coalesce(at, 0), excluded.at)',
    ...[account, other, known],
  );
}

/** Ends a block, but not one that is later than what ends it: that may have waited for days on another device. */
export const unblock = (db: Database, account: UserId, other: UserId, at: number): boolean =>
  db.run('DELETE FROM blocks WHERE account = ? AND blocked = ? AND coalesce(at, 0) <= ?', account, other, at) > 0;

export const isBlocked = (db: Database, account: UserId, other: UserId): boolean =>
  !!db.get('SELECT 1 FROM blocks WHERE account = ? AND blocked = ?', account, other);

/** Enters two accounts in each other's list, when the other one has asked for it. */
export function join(db: Database, account: UserId, other: UserId): void {
  if (!db.get('SELECT 1 FROM requests WHERE sender = ? AND recipient = ?', other, account)) return;
  // The person who asked accepts too when the answer arrives; by then both stand in each other's list.
  db.run('INSERT OR IGNORE INTO contacts (account, contact) VALUES (?, ?), (?, ?)', account, other, other, account);
  db.run('DELETE FROM partings WHERE (account = ? AND other = ?) OR (account = ? AND other = ?)', account, other, other, account);
}

/**
 * Takes two accounts out of each other's list and forgets what one has asked of the other. That they have parted, or that one was
 * refused, is noted: in a group they go on writing to each other.
 */
export function part(db: Database, account: UserId, other: UserId): void {
  const both = [account, other, other, account];
  const isRefused = db.get('SELECT 1 FROM requests WHERE sender = ? AND recipient = ?', other, account);
  const wereContacts = db.run(
    'DELETE FROM contacts WHERE (account = ? AND contact = ?) OR (account = ? AND contact = ?)',
    ...both,
  );
  if (isRefused || wereContacts) db.run('INSERT OR IGNORE INTO partings (account, other) VALUES (?, ?), (?, ?)', ...both);
  db.run('DELETE FROM requests WHERE (sender = ? AND recipient = ?) OR (sender = ? AND recipient = ?)', ...both);
}
