// Who has whom as a contact, which the server learns from requests and their answers.
import type { UserId } from '../src/core/transport/protocol.ts';
import type { Database } from './database.ts';

/** By how much a device's clock may differ from this one; the clients go by the same. */
const SKEW_MAX = 10 * 60_000;
/** Longer than a request is on its way: a device waits less for the answer. */
const HELD_UP = 60_000;

/**
 * Blocks somebody; `at` is when the user did it, and a clock that is ahead keeps nobody blocked. A request that was held up on its way does
 * nothing once the user has freed him.
 */
export function block(db: Database, account: UserId, other: UserId, at: number): void {
  const known = Math.min(at, Date.now());
  if (db.get('SELECT 1 FROM freed WHERE account = ? AND other = ? AND at >= ?', account, other, known)) return;
  db.run(
    'INSERT INTO blocks (account, blocked, at) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET at = max(coalesce(at, 0), excluded.at)',
    ...[account, other, known],
  );
}

/** Ends a block, but not one that is later than what ends it: that may have waited for days on another device. */
export const unblock = (db: Database, account: UserId, other: UserId, at: number): boolean =>
  db.run('DELETE FROM blocks WHERE account = ? AND blocked = ? AND coalesce(at, 0) <= ?', account, other, at) > 0;

/** Ends a block, and notes when: the request to set it may still be on its way. */
export function free(db: Database, account: UserId, other: UserId, at: number): void {
  db.run(
    'INSERT INTO freed (account, other, at) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET at = max(at, excluded.at)',
    ...[account, other, Math.min(at, Date.now())],
  );
  unblock(db, account, other, at);
}

export const isBlocked = (db: Database, account: UserId, other: UserId): boolean =>
  !!db.get('SELECT 1 FROM blocks WHERE account = ? AND blocked = ?', account, other);

/** Notes that somebody has asked to be a contact. */
export const ask = (db: Database, account: UserId, other: UserId): number =>
  db.run(
    'INSERT INTO requests (sender, recipient, at) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET at = excluded.at',
    ...[account, other, Date.now()],
  );

/** Enters two accounts in each other's list, when the other one has asked for it. */
export function join(db: Database, account: UserId, other: UserId): void {
  const request = db.get<{ at: number | null }>('SELECT at FROM requests WHERE sender = ? AND recipient = ?', other, account);
  if (!request) return;
  // The person who asked accepts too when the answer arrives; by then both stand in each other's list.
  db.run(
    'INSERT OR IGNORE INTO contacts (account, contact, at) VALUES (?, ?, ?), (?, ?, ?)',
    ...[account, other, request.at, other, account, request.at],
  );
  db.run('DELETE FROM partings WHERE (account = ? AND other = ?) OR (account = ? AND other = ?)', account, other, other, account);
}

/**
 * Takes two accounts out of each other's list and forgets what one has asked of the other. That they have parted, or that one was refused, is
 * noted: in a group they go on writing to each other. Who only withdraws his request has parted with nobody, but is a stranger again to whom
 * he had asked. `at` is when the user did it: what has waited on a device since before one has asked the other anew parts them no more.
 */
export function part(db: Database, account: UserId, other: UserId, at = Date.now()): void {
  const both = [account, other, other, account];
  const until = at + SKEW_MAX;
  const hasAsked = (sender: UserId, recipient: UserId) =>
    db.get('SELECT 1 FROM requests WHERE sender = ? AND recipient = ?', sender, recipient);
  const [isRefused, isWithdrawn] = [hasAsked(other, account), hasAsked(account, other)];
  const wereContacts = db.run(
    'DELETE FROM contacts WHERE ((account = ? AND contact = ?) OR (account = ? AND contact = ?)) AND coalesce(at, 0) <= ?',
    ...both,
    until,
  );
  db.run(
    'DELETE FROM requests WHERE ((sender = ? AND recipient = ?) OR (sender = ? AND recipient = ?)) AND coalesce(at, 0) <= ?',
    ...both,
    until,
  );
  // Also of whoever has asked again since: until that is answered he is no friend
  if (db.get('SELECT 1 FROM contacts WHERE account = ? AND contact = ?', account, other)) return;
  const note = (one: UserId, who: UserId) =>
    db.run('INSERT OR IGNORE INTO partings (account, other, at) VALUES (?, ?, ?)', one, who, Date.now());
  if (isRefused || wereContacts) note(account, other);
  if (isRefused || wereContacts || isWithdrawn) note(other, account);
}

/**
 * Does what the farewell to the other does, which comes here too. Where this was held up on its way, one may have asked the other anew since
 * that: what is so young is left to the farewell.
 */
export const confirmParting = (db: Database, account: UserId, other: UserId): void =>
  part(db, account, other, Date.now() - SKEW_MAX - HELD_UP);
