// The database: its tables, how they grow from version to version, and the access to them.
import { chmodSync, closeSync, mkdirSync, openSync } from 'node:fs';
import { join } from 'node:path';
import Libsql from 'libsql';
import { log } from './trouble.ts';

type Value = string | number | null;

/** What every data folder begins with. It stays as it is: on a file that has these tables nothing of it is done again. */
const SCHEMA = `
CREATE TABLE IF NOT EXISTS accounts (
  id TEXT PRIMARY KEY,
  thumbprint TEXT NOT NULL UNIQUE,
  created INTEGER NOT NULL,
  deleted INTEGER,                       -- a deleted account keeps only this line
  sign_pub TEXT, ecdh_pub TEXT, ecdh_proof TEXT,
  name TEXT, avatar TEXT, bio TEXT,
  handle TEXT UNIQUE,
  terms_version TEXT, terms_at INTEGER,
  token_version INTEGER NOT NULL DEFAULT 1,
  last_seen INTEGER,
  suspended_since INTEGER, limited_until INTEGER, sanction_reason TEXT
);
CREATE TABLE IF NOT EXISTS tokens (hash TEXT PRIMARY KEY, account TEXT NOT NULL, version INTEGER NOT NULL, created INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS devices (
  account TEXT NOT NULL, id TEXT NOT NULL, nom TEXT NOT NULL, plateforme TEXT NOT NULL, last_seen INTEGER NOT NULL,
  PRIMARY KEY (account, id)
);
CREATE TABLE IF NOT EXISTS removed_devices (account TEXT NOT NULL, id TEXT NOT NULL, PRIMARY KEY (account, id));
CREATE TABLE IF NOT EXISTS mailbox (
  seq INTEGER PRIMARY KEY AUTOINCREMENT,
  account TEXT NOT NULL, sender TEXT NOT NULL, envelope_id TEXT NOT NULL, size INTEGER NOT NULL, envelope TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS mailbox_account ON mailbox (account);
CREATE INDEX IF NOT EXISTS mailbox_sender ON mailbox (account, sender);
CREATE UNIQUE INDEX IF NOT EXISTS mailbox_envelope ON mailbox (account, sender, envelope_id);
CREATE TABLE IF NOT EXISTS requests (sender TEXT NOT NULL, recipient TEXT NOT NULL, PRIMARY KEY (sender, recipient));
CREATE TABLE IF NOT EXISTS contacts (account TEXT NOT NULL, contact TEXT NOT NULL, PRIMARY KEY (account, contact));
CREATE TABLE IF NOT EXISTS blocks (account TEXT NOT NULL, blocked TEXT NOT NULL, PRIMARY KEY (account, blocked));
CREATE TABLE IF NOT EXISTS vaults (account TEXT PRIMARY KEY, recovery TEXT NOT NULL, updated INTEGER NOT NULL, size INTEGER NOT NULL, blob TEXT NOT NULL);
CREATE INDEX IF NOT EXISTS vaults_recovery ON vaults (recovery);
CREATE TABLE IF NOT EXISTS passkeys (
  id TEXT PRIMARY KEY, account TEXT NOT NULL, label TEXT NOT NULL, created INTEGER NOT NULL,
  rp TEXT NOT NULL, public_key TEXT NOT NULL, counter INTEGER NOT NULL, wrap TEXT
);
CREATE TABLE IF NOT EXISTS blobs (
  id TEXT PRIMARY KEY, account TEXT NOT NULL, size INTEGER NOT NULL, blocks INTEGER NOT NULL, class TEXT NOT NULL, expires INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS pushes (
  account TEXT NOT NULL, device TEXT NOT NULL, endpoint TEXT NOT NULL UNIQUE, p256dh TEXT NOT NULL, auth TEXT NOT NULL,
  PRIMARY KEY (account, device)
);
CREATE TABLE IF NOT EXISTS push_keys (public TEXT NOT NULL, private TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS calls (             -- who has met a call, and who called them
  account TEXT NOT NULL, call TEXT NOT NULL, caller TEXT, at INTEGER NOT NULL, PRIMARY KEY (account, call)
);
CREATE TABLE IF NOT EXISTS reports (id TEXT PRIMARY KEY, reporter TEXT NOT NULL, received INTEGER NOT NULL, payload TEXT NOT NULL, signature TEXT NOT NULL);
`;

/**
 * What has been added since, in order: each file gets those that it has not had. The list only grows, and its statements only add
 * (tables, indexes, columns that may be left out): the version before this one goes on with the same file.
 */
const ADDITIONS: string[] = [
  'CREATE INDEX IF NOT EXISTS blobs_account ON blobs (account, class, size)',
  // '' where a page has not said which device it is, NULL for a token from before this column
  'ALTER TABLE tokens ADD COLUMN device TEXT',
  'ALTER TABLE devices ADD COLUMN key TEXT',
  // A new mark for each time that the direct links to an account had to end, for those who were away
  'ALTER TABLE accounts ADD COLUMN parted TEXT',
  'CREATE TABLE IF NOT EXISTS partings (account TEXT NOT NULL, other TEXT NOT NULL, PRIMARY KEY (account, other))',
  // NULL for a block from before this column
  'ALTER TABLE blocks ADD COLUMN at INTEGER',
  // When one has asked the other; NULL before these
  'ALTER TABLE contacts ADD COLUMN at INTEGER',
  'ALTER TABLE requests ADD COLUMN at INTEGER',
  // Which device has set the recovery code
  'ALTER TABLE vaults ADD COLUMN device TEXT',
  // NULL for a parting from before this column
  'ALTER TABLE partings ADD COLUMN at INTEGER',
  // Which device has sealed the vault
  'ALTER TABLE vaults ADD COLUMN sealer TEXT',
  'CREATE INDEX IF NOT EXISTS partings_other ON partings (other)',
  // When the user has last ended a block
  'CREATE TABLE IF NOT EXISTS freed (account TEXT NOT NULL, other TEXT NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (account, other))',
];

/** What has been committed survives a power cut too; envelopes are committed in batches, so this costs little. */
const PATIENT = 'PRAGMA synchronous = FULL; PRAGMA busy_timeout = 5000;';
const HASTY = 'PRAGMA synchronous = NORMAL; PRAGMA busy_timeout = 0;';

/** How many rows are deleted at a time where there can be any number: everybody else waits meanwhile. */
export const STEP = 200;

/** The one SQLite file of the data folder. Every statement is prepared once, by its text. */
export class Database {
  private readonly file: Libsql.Database;
  private readonly statements = new Map<string, Libsql.Statement>();

  constructor(folder: string, additions = ADDITIONS) {
    // Reports stand there in clear, and sealed vaults for whoever has the time to guess: nothing for the machine's other users.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, 'kelva.db');
    closeSync(openSync(path, 'a', 0o600));
    for (const file of [path, `${path}-wal`, `${path}-shm`]) {
      try {
        chmodSync(file, 0o600);
      } catch {
        // Not there, or not ours to change: whoever owns it decides.
      }
    }
    this.file = new Libsql(path);
    // What is deleted is overwritten, not only marked as free.
    this.file.exec(`PRAGMA journal_mode = WAL; PRAGMA secure_delete = ON; ${PATIENT}`);
    this.file.exec(SCHEMA);
    const missing = () => additions.slice(this.get<{ user_version: number }>('PRAGMA user_version')?.user_version);
    if (!missing().length) return;
    this.transaction(() => {
      // Another program may have opened the file at the same moment.
      const statements = missing();
      for (const statement of statements) this.file.exec(statement);
      if (statements.length) this.file.exec(`PRAGMA user_version = ${additions.length}`);
    });
  }

  /** Whoever lets others have their turn in the middle of his work looks here before he goes on. */
  get isOpen(): boolean {
    return this.file.open;
  }

  get<Row>(statement: string, ...values: Value[]): Row | undefined {
    return this.use(statement, values, prepared => prepared.get(...values) as Row | undefined);
  }

  all<Row>(statement: string, ...values: Value[]): Row[] {
    return this.use(statement, values, prepared => prepared.all(...values) as Row[]);
  }

  /** Answers how many rows changed. */
  run(statement: string, ...values: Value[]): number {
    if (!this.isOpen) throw new Error('the database is closed'); // the binding would end the whole process
    // A statement that itself meets another program's lock stays half done, and from then on nothing can be committed.
    if (!this.file.inTransaction) return this.transaction(() => this.run(statement, ...values));
    return this.use(statement, values, prepared => prepared.run(...values).changes);
  }

  tablesWith(column: string): string[] {
    const tables = this.all<{ name: string }>(
      `SELECT name FROM sqlite_schema WHERE type = 'table' AND ? IN (SELECT name FROM pragma_table_info(sqlite_schema.name))`,
      column,
    );
    return tables.map(({ name }) => name);
  }

  /** Writes what may get lost: it waits neither for the disk nor for another program, and a failure is only logged. */
  note(statement: string, ...values: Value[]): void {
    try {
      this.file.exec(HASTY);
      this.run(statement, ...values);
    } catch (error) {
      log(error);
    } finally {
      this.file.exec(PATIENT);
    }
  }

  /** All of `work` or nothing of it. */
  transaction<Result>(work: () => Result): Result {
    this.file.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.file.exec('COMMIT');
      return result;
    } catch (error) {
      // A full disk has ended it already; a second end would fail and hide the reason.
      if (this.file.inTransaction) this.file.exec('ROLLBACK');
      throw error;
    }
  }

  /** Moves the journal into the one file: until then it keeps what has been deleted. It stays while another program reads. */
  emptyJournal(): void {
    try {
      this.file.exec(`${HASTY} PRAGMA wal_checkpoint(TRUNCATE);`);
    } catch (error) {
      log(error); // The journal stays, and the next start reads it.
    } finally {
      this.file.exec(PATIENT);
    }
  }

  close(): void {
    this.emptyJournal();
    this.file.close();
  }

  private use<Result>(statement: string, values: Value[], work: (prepared: Libsql.Statement) => Result): Result {
    // The binding ends the whole process on any other type.
    for (const value of values) {
      if (value !== null && typeof value !== 'string' && typeof value !== 'number') throw new TypeError('not a database value');
    }
    let prepared = this.statements.get(statement);
    if (!prepared) {
      prepared = this.file.prepare(statement);
      this.statements.set(statement, prepared);
    }
    try {
      return work(prepared);
    } catch (error) {
      // It would not take the next values, but fail again or run with these.
      this.statements.delete(statement);
      throw error;
    }
  }
}
