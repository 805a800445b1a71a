// The commands of whoever runs a server: `npm run operator`.
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline/promises';
import { decryptBackup, keyThumbprint } from '../src/core/transport/crypto.ts';
import type { UserId } from '../src/core/transport/protocol.ts';
import { deleteAccount } from './accounts.ts';
import { Blobs } from './blobs.ts';
import { canonicalId } from './border.ts';
import { Database } from './database.ts';
import { readSettings } from './settings.ts';

/**
 * Also the answer to an unknown command or to missing words. It is returned like any other result,
 * so it goes to stdout and the exit code stays 0.
 */
const USAGE = `What the operator of a server can do, also while it runs (KELVA_DATA names its data folder):
  reports                    show the messages that people have reported
  suspend ID REASON          the account can do nothing but delete itself
  limit ID DAYS REASON       the account receives, but sends nothing for so many days
  lift ID                    end either
  delete ID                  delete the account for good, as its owner can in the application
  check-backup FILE          tell which account the keys of a backup file belong to`;

/**
 * This runs while the module loads, outside the promise at the end: a failure here never reaches
 * the handler that prints only the message.
 */
const { data } = readSettings(process.env);
const db = new Database(data);
/**
 * The shell has already split the line at its spaces, so a REASON without quotes arrives as
 * several words and is joined again in answer().
 */
const [command, ...words] = process.argv.slice(2);
const UNKNOWN = 'No account has this id.';

/**
 * Writes all three columns at once, so a new sanction replaces the old one: a limit set on a
 * suspended account ends the suspension, and a lift clears both. Where no living account matches,
 * no row changes and the answer is UNKNOWN.
 */
function sanction(since: number | null, until: number | null, reason: string): string {
  const id = canonicalId(words[0]);
  const changed = db.run(
    'UPDATE accounts SET suspended_since = ?, limited_until = ?, sanction_reason = ? WHERE id = ? AND deleted IS NULL',
    ...[since, until, reason, id],
  );
  return changed ? `${id}: done` : UNKNOWN;
}

async function remove(): Promise<string> {
  const id = canonicalId(words[0]);
  return id && (await deleteAccount({ db, blobs: new Blobs(db, data) }, id)) ? `${id}: deleted` : UNKNOWN;
}

async function checkBackup(path: string): Promise<string> {
  // The prompt goes to stderr, so that stdout carries the result alone even when it is redirected.
  const input = createInterface({ input: process.stdin, output: process.stderr });
  const password = await input.question('Password of the backup: ');
  input.close();
  const { id, identity } = await decryptBackup(JSON.parse(readFileSync(path, 'utf8')), password);
  // The public signing key decides which account a backup belongs to, not the id written in the
  // file. That id only serves to tell the two failures apart.
  const thumbprint = await keyThumbprint(identity.sign.public);
  const holder = db.get<{ id: UserId }>('SELECT id FROM accounts WHERE thumbprint = ? AND deleted IS NULL', thumbprint);
  if (holder) return `These are the keys of ${holder.id} on this server.`;
  const known = db.get('SELECT 1 FROM accounts WHERE id = ?', canonicalId(id));
  return known
    ? `${id} has other keys on this server: the file comes from another installation.`
    : `This server doesn't know ${id}.`;
}

function reports(): string {
  const rows = db.all<{ received: number; payload: string }>('SELECT received, payload FROM reports ORDER BY received');
  const shown = rows.map(row => `${new Date(row.received).toISOString()}\n${JSON.stringify(JSON.parse(row.payload), null, 2)}`);
  return shown.join('\n\n') || 'Nobody has reported anything.';
}

async function answer(): Promise<string> {
  // A missing or unreadable number becomes NaN, which is not above 0, so the limit falls through
  // to USAGE. Parts of a day count: 1.5 gives 129,600,000 ms, or 36 hours.
  const days = Number(words[1]);
  if (command === 'reports') return reports();
  if (command === 'suspend') return sanction(Date.now(), null, words.slice(1).join(' '));
  if (command === 'limit' && days > 0)
    return sanction(null, Date.now() + Math.round(days * 86_400_000), words.slice(2).join(' '));
  if (command === 'lift') return sanction(null, null, '');
  if (command === 'delete') return remove();
  if (command === 'check-backup' && words[0]) return checkBackup(words[0]);
  return USAGE;
}

// As answer() is async, errors thrown by its synchronous commands arrive here too. Setting
// exitCode instead of calling exit() lets pending output be written first.
answer().then(
  text => console.log(text),
  error => {
    console.error(error.message);
    process.exitCode = 1;
  },
);
