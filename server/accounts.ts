// Accounts: how keys earn one, how a device signs in, and what an account says and forgets of itself.
import { setImmediate as turn } from 'node:timers/promises';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { LEGAL_VERSION } from '../src/core/account/legal.ts';
import type { Admission, Conditions, Devices, OwnAccount } from '../src/core/transport/answers.ts';
import {
  importEcdhPublic,
  keyThumbprint,
  type PublicJwk,
  REGISTRATION_PREFIX,
  verify,
  verifyKeyBinding,
} from '../src/core/transport/crypto.ts';
import type { UserId } from '../src/core/transport/protocol.ts';
import { Challenges, canonicalId, type Fields, fieldsOf, hashOf, Refusal, secret, text } from './border.ts';
import { type Database, STEP } from './database.ts';
import type { House } from './house.ts';
import { log } from './trouble.ts';

const ID_ALPHABET = '23456789ABCDEFGHJKMNPQRSTUVWXYZ';
export const AVATAR_MAX = 400_000;
/** A picture and what stands around it. */
const PROFILE_LIMIT = 512 * 1024;
const PLATFORMS = ['android', 'ios', 'web'];
const TOKEN_LIFE = 365 * 24 * 3_600_000;

export interface Profile {
  id: UserId;
  name: string;
  avatar: string | null;
  bio: string;
  handle: string | null;
}

/** Who makes a request: the account, the hash of its token, and the device that signed in for it. */
export interface Session {
  account: UserId;
  token: string;
  device: string | null;
}

/** Follows from the signing key: after a loss of the server's data people are who they were to their friends. */
function newId(db: Database, thumbprint: string): UserId {
  const base = BigInt(ID_ALPHABET.length);
  for (let number = BigInt(`0x${thumbprint}`); ; number++) {
    const body = Array.from({ length: 8 }, (_, place) => ID_ALPHABET[Number((number / base ** BigInt(place)) % base)]).join('');
    const id = `kl-${body.slice(0, 4)}-${body.slice(4)}`;
    if (!db.get('SELECT 1 FROM accounts WHERE id = ?', id)) return id;
  }
}

export function profileOf(db: Database, id: UserId): Profile & { createdAt: number } {
  const row = db.get<Profile & { created: number; deleted: number | null }>(
    'SELECT name, avatar, bio, handle, created, deleted FROM accounts WHERE id = ?',
    id,
  );
  if (!row) throw new Refusal(404, 'account_unknown');
  if (row.deleted) throw new Refusal(404, 'account_unknown', { deleted: 1 }); // a group goes on without such a member
  return { id, name: row.name, avatar: row.avatar, bio: row.bio, handle: row.handle, createdAt: row.created };
}

export function termsOf(db: Database, id: UserId): { version: string; acceptedAt: number } | null {
  const row = db.get<{ version: string | null; at: number }>(
    'SELECT terms_version AS version, terms_at AS at FROM accounts WHERE id = ?',
    id,
  );
  return row?.version ? { version: row.version, acceptedAt: row.at } : null;
}

/** Throws what a suspended or deleted account is told; a limited one is told when it wants to send. */
export function requireNoSanction(db: Database, id: UserId, sending = true): void {
  const row = db.get<{ since: number | null; until: number | null; reason: string | null }>(
    `SELECT suspended_since AS since, limited_until AS until, sanction_reason AS reason
     FROM accounts WHERE id = ? AND deleted IS NULL`,
    id,
  );
  if (!row) throw new Refusal(401, 'auth_failed');
  const reason = row.reason ?? '';
  if (row.since) throw new Refusal(403, 'account_suspended', { reason, since: row.since });
  if (sending && row.until && row.until > Date.now()) throw new Refusal(403, 'account_limited', { reason, until: row.until });
}

/** Whether another device of the account has removed this one. */
export const isRemoved = (db: Database, account: UserId, device: unknown): boolean =>
  typeof device === 'string' && !!db.get('SELECT 1 FROM removed_devices WHERE account = ? AND id = ?', account, device);

export function requireNotRemoved(db: Database, account: UserId, device: unknown): void {
  if (isRemoved(db, account, device)) throw new Refusal(403, 'device_removed');
}

function newToken(db: Database, account: UserId, device: string | null): string {
  const token = secret();
  db.run(
    'INSERT INTO tokens (hash, account, version, created, device) SELECT ?, id, token_version, ?, ? FROM accounts WHERE id = ?',
    ...[hashOf(token), Date.now(), device, account],
  );
  return token;
}

interface DeviceFields {
  deviceId?: unknown;
  deviceKey?: unknown;
  deviceNom?: unknown;
  plateforme?: unknown;
}

const isName = (value: unknown): value is string => typeof value === 'string' && value.length <= 200 && !value.includes('\0');

/**
 * The device that a page says it is, or '' when it does not: one of an earlier version does so only at its socket. Ids are no secret;
 * whoever claims another device's without its key, or a token that it was given (`admitted`), is a device of his own.
 */
export function namedDevice(
  db: Database,
  account: UserId,
  { deviceId, deviceKey }: DeviceFields,
  admitted?: string | null,
): string {
  if (!isName(deviceId) || !deviceId) return '';
  if (deviceId === admitted) return deviceId;
  const known = db.get<{ key: string | null }>('SELECT key FROM devices WHERE account = ? AND id = ?', account, deviceId)?.key;
  const key = keyMark(deviceKey);
  return !known || known === key ? deviceId : hashOf(`${deviceId} ${key}`);
}

const keyMark = (key: unknown): string | null => (isName(key) && key ? hashOf(key) : null);

/** Puts a device on the account's list, or notes that it is there again. */
export function listDevice(db: Database, account: UserId, device: string, fields: DeviceFields, write: 'run' | 'note' = 'run') {
  const { deviceKey, deviceNom, plateforme } = fields;
  const name = typeof deviceNom === 'string' ? deviceNom.slice(0, 100) : '';
  const platform = PLATFORMS.includes(plateforme as string) ? (plateforme as string) : 'web';
  db[write](
    `INSERT INTO devices (account, id, nom, plateforme, last_seen, key) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET last_seen = excluded.last_seen, key = coalesce(key, excluded.key),
     nom = iif(excluded.nom = '', nom, excluded.nom), plateforme = iif(excluded.nom = '', plateforme, excluded.plateforme)`,
    ...[account, device, name, platform, Date.now(), keyMark(deviceKey)],
  );
}

/** Lets a device in, and lists it: whoever holds the keys can come back under another name, but not unseen. */
export function admitDevice(db: Database, account: UserId, fields: DeviceFields): string {
  const device = namedDevice(db, account, fields);
  if (device) {
    requireNotRemoved(db, account, device);
    listDevice(db, account, device, fields);
  }
  return newToken(db, account, device);
}

export function sessionOf(db: Database, token: unknown): Session | null {
  if (typeof token !== 'string') return null;
  const hash = hashOf(token);
  const row = db.get<{ id: UserId; device: string | null }>(
    `SELECT id, device FROM tokens JOIN accounts ON accounts.id = tokens.account
     WHERE hash = ? AND version = token_version AND deleted IS NULL`,
    hash,
  );
  return row ? { account: row.id, token: hash, device: row.device } : null;
}

/** Refuses every token so far, and the device `removed` for good; the caller goes on with the one returned. */
function renewTokens({ db, links, pushes, turns, wake }: House, { account, token, device }: Session, removed?: string): string {
  const successor = db.transaction(() => {
    if (removed !== undefined) {
      db.run('DELETE FROM devices WHERE account = ? AND id = ?', account, removed);
      pushes.removeUnlisted(account);
      // Any device of the account can sign in again by itself, so this one is also kept in mind.
      db.run('INSERT OR IGNORE INTO removed_devices (account, id) VALUES (?, ?)', account, removed);
    }
    db.run('UPDATE accounts SET token_version = token_version + 1 WHERE id = ?', account);
    db.run('DELETE FROM tokens WHERE account = ?', account);
    return newToken(db, account, device ?? ''); // NULL would keep it out of the list
  });
  links.renew(account, token, hashOf(successor), removed);
  if (removed !== undefined) turns.end(account, removed);
  wake.release(account);
  return successor;
}

/**
 * Deletes everything but the line that keeps the id from being given to someone else; nobody can ask for the files from then on, which
 * are removed one after the other: there can be a million, and whoever has asked for this does not wait for them. Answers whether there
 * was an account.
 */
export async function deleteAccount({ db, blobs }: Pick<House, 'db' | 'blobs'>, account: UserId): Promise<boolean> {
  const tables = db.tablesWith('account').filter(table => table !== 'blobs');
  // What is more than one step can take goes before; an account that is interrupted here is still one
  for (const table of tables) {
    const rows = `SELECT rowid FROM ${table} WHERE account = ? LIMIT ${STEP} OFFSET ${STEP}`;
    while (db.run(`DELETE FROM ${table} WHERE rowid IN (${rows})`, account)) await turn();
  }
  const deleted = db.transaction(() => {
    for (const table of tables) db.run(`DELETE FROM ${table} WHERE account = ?`, account);
    db.run('DELETE FROM requests WHERE sender = ? OR recipient = ?', account, account);
    db.run('DELETE FROM contacts WHERE contact = ?', account);
    db.run('DELETE FROM partings WHERE other = ?', account);
    db.run('DELETE FROM blocks WHERE blocked = ?', account);
    db.run('DELETE FROM freed WHERE other = ?', account);
    db.run('UPDATE calls SET caller = NULL WHERE caller = ?', account);
    return db.run(
      `UPDATE accounts SET deleted = ?, sign_pub = NULL, ecdh_pub = NULL, ecdh_proof = NULL, name = NULL, avatar = NULL,
       bio = NULL, handle = NULL, terms_version = NULL, terms_at = NULL, last_seen = NULL WHERE id = ? AND deleted IS NULL`,
      ...[Date.now(), account],
    );
  });
  void blobs.removeAll(account).catch(log); // the next sweep goes on
  db.emptyJournal();
  return deleted > 0;
}

export function expireTokens(db: Database): void {
  db.run('DELETE FROM tokens WHERE created < ?', Date.now() - TOKEN_LIFE);
}

function profileFields(body: Fields): { name: string; avatar: string | null; bio: string } {
  return {
    name: text(body.name, 200),
    avatar: body.avatar ? text(body.avatar, AVATAR_MAX, 'avatar_too_large') : null,
    bio: text(body.bio ?? '', 1000),
  };
}

async function publicKey(value: unknown): Promise<PublicJwk> {
  const { kty, crv, x, y } = fieldsOf(value);
  const key = { kty, crv, x: text(x, 64, 'invalid_key'), y: text(y, 64, 'invalid_key') } as PublicJwk;
  await importEcdhPublic(key).catch(() => {
    throw new Refusal(400, 'invalid_key');
  });
  return { kty: 'EC', crv: 'P-256', x: key.x, y: key.y };
}

const isBound = async (signPub: PublicJwk, ecdhPub: PublicJwk, proof: unknown): Promise<boolean> =>
  typeof proof === 'string' && (await verifyKeyBinding(signPub, ecdhPub, proof));

interface Known {
  id: UserId;
  deleted: number | null;
  sign_pub: string;
  ecdh_pub: string;
}

/** A deleted account is not an unknown one: its other devices would create an unknown one again. */
function requireAccount(row: Known | undefined): Known {
  if (!row) throw new Refusal(404, 'account_unknown');
  if (row.deleted) throw new Refusal(410, 'account_deleted');
  return row;
}

export function accountRoutes(app: FastifyInstance, house: House): void {
  const { db, links, pushes, settings, turns, wake } = house;
  const nonces = new Challenges<UserId>();
  const open = { config: { open: true } } as const;
  const known = (id: UserId | null) =>
    requireAccount(id ? db.get<Known>('SELECT id, deleted, sign_pub, ecdh_pub FROM accounts WHERE id = ?', id) : undefined);
  const legal = { termsVersion: LEGAL_VERSION };

  const signUp = {
    ...open,
    bodyLimit: PROFILE_LIMIT,
    onRequest: async (request: FastifyRequest) => turns.admitStranger(request),
  };
  app.post('/accounts', signUp, async request => {
    const body = fieldsOf(request.body);
    const signPub = await publicKey(body.signPub);
    const thumbprint = await keyThumbprint(signPub);
    // This proof is always the same text and earns a token: it is never stored or logged.
    if (!(await verify(signPub, REGISTRATION_PREFIX + thumbprint, text(body.proof, 200, 'invalid_signature')))) {
      throw new Refusal(403, 'invalid_signature');
    }
    const answer = (id: UserId): Admission => ({
      id,
      token: admitDevice(db, id, body),
      profile: profileOf(db, id),
      terms: termsOf(db, id),
    });
    const holder = () => db.get<Known>('SELECT id, deleted, sign_pub, ecdh_pub FROM accounts WHERE thumbprint = ?', thumbprint);
    const existing = holder();
    if (existing) {
      requireAccount(existing);
      requireNoSanction(db, existing.id, false);
      return answer(existing.id);
    }

    if (body.age18 === false) throw new Refusal(400, 'age_required');
    if (!body.termsVersion) throw new Refusal(400, 'terms_required');
    if (body.termsVersion !== LEGAL_VERSION) throw new Refusal(400, 'terms_version');
    const invitation = typeof body.inviteCode === 'string' ? body.inviteCode.trim() : '';
    if (settings.invites.length && !settings.invites.includes(invitation)) throw new Refusal(403, 'invite_required');
    const { name, avatar, bio } = profileFields(body);
    const ecdhPub = await publicKey(body.ecdhPub);
    const proof = (await isBound(signPub, ecdhPub, body.ecdhProof)) ? (body.ecdhProof as string) : null;
    return db.transaction(() => {
      // Another device may have created the same account while the keys were checked.
      let id = holder()?.id;
      if (!id) {
        id = newId(db, thumbprint);
        const now = Date.now();
        db.run(
          `INSERT INTO accounts (id, thumbprint, created, sign_pub, ecdh_pub, ecdh_proof, name, avatar, bio, terms_version, terms_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
          ...[
            id,
            thumbprint,
            now,
            JSON.stringify(signPub),
            JSON.stringify(ecdhPub),
            proof,
            name,
            avatar,
            bio,
            LEGAL_VERSION,
            now,
          ],
        );
      }
      return answer(id);
    });
  });

  app.post('/auth/challenge', open, async request => ({
    nonce: nonces.issue(known(canonicalId(fieldsOf(request.body).id)).id),
  }));

  app.post('/auth/verify', open, async (request): Promise<Pick<Admission, 'token' | 'profile'>> => {
    const { nonce, signature, ...device } = fieldsOf(request.body);
    const id = nonces.take(nonce);
    if (!id) throw new Refusal(401, 'invalid_nonce');
    const account = known(id);
    if (!(await verify(JSON.parse(account.sign_pub), nonce as string, text(signature, 200, 'invalid_signature')))) {
      throw new Refusal(403, 'invalid_signature');
    }
    requireNoSanction(db, id, false);
    return { token: admitDevice(db, id, device), profile: profileOf(db, id) };
  });

  app.get('/me', async ({ session: { account } }): Promise<OwnAccount> => {
    const { createdAt: _, ...profile } = profileOf(db, account);
    // Whoever has found a device may have sealed it under a password, or given it a code, that its owner does not know
    const vault = db.get<{ updated: number; size: number; isFromRemoved: 0 | 1 }>(
      `SELECT updated, size, EXISTS
       (SELECT 1 FROM removed_devices WHERE removed_devices.account = vaults.account AND id IN (device, sealer)) AS isFromRemoved
       FROM vaults WHERE account = ?`,
      account,
    );
    const shown = vault && {
      updatedAt: vault.updated,
      size: vault.size,
      ...(vault.isFromRemoved && { isFromRemoved: true as const }),
    };
    return { ...profile, legal, terms: termsOf(db, account), vault: shown };
  });

  app.patch('/me', { bodyLimit: PROFILE_LIMIT, config: { size: 'large' } }, async ({ body, session: { account } }) => {
    const { name, avatar, bio } = profileFields({ ...profileOf(db, account), ...fieldsOf(body) });
    db.run('UPDATE accounts SET name = ?, avatar = ?, bio = ? WHERE id = ?', name, avatar, bio, account);
    return { profile: tellProfile(house, account) };
  });

  app.post('/me/terms', async ({ body, session: { account } }): Promise<Conditions> => {
    if (fieldsOf(body).version !== LEGAL_VERSION) throw new Refusal(400, 'terms_version');
    db.run('UPDATE accounts SET terms_version = ?, terms_at = ? WHERE id = ?', LEGAL_VERSION, Date.now(), account);
    return { legal, terms: termsOf(db, account) };
  });

  app.post('/me/binding', async ({ body, session: { account } }) => {
    const { proof } = fieldsOf(body);
    const { sign_pub, ecdh_pub } = known(account);
    if (!(await isBound(JSON.parse(sign_pub), JSON.parse(ecdh_pub), proof))) throw new Refusal(400, 'invalid_proof');
    db.run('UPDATE accounts SET ecdh_proof = ? WHERE id = ?', proof as string, account);
    return {};
  });

  const devices = (account: UserId) => {
    const reached = pushes.devices(account);
    return db
      .all<{ id: string; nom: string; plateforme: string; lastSeen: number }>(
        `SELECT id, nom, plateforme, last_seen AS lastSeen FROM devices WHERE account = ?
         UNION ALL
         SELECT '', '', 'web', max(created) FROM tokens WHERE account = ? AND device = ''
         AND NOT EXISTS (SELECT 1 FROM removed_devices AS removed WHERE removed.account = tokens.account AND id = '')
         HAVING count(*) ORDER BY lastSeen DESC`,
        ...[account, account],
      )
      .map(({ id, nom, plateforme, lastSeen }) => ({ id, nom, plateforme, lastSeen, push: reached.includes(id), fcm: false }));
  };

  app.get('/me/devices', async ({ session }): Promise<Devices> => ({ devices: devices(session.account) }));

  app.post('/me/devices/remove', async ({ body, session }): Promise<Devices> => {
    const device = text(fieldsOf(body).deviceId, 200);
    const token = renewTokens(house, session, device);
    links.partWith(session.account);
    return { token, devices: devices(session.account) };
  });

  app.post('/me/revoke-tokens', async ({ session }): Promise<Devices> => ({ token: renewTokens(house, session) }));

  // The one thing that a suspended account can still ask for.
  app.post('/account/delete', { config: { whenSuspended: true } }, async ({ body, session: { account, token } }) => {
    if (canonicalId(fieldsOf(body).confirm) !== account) throw new Refusal(400, 'confirmation_required');
    await deleteAccount(house, account);
    links.end(account, token);
    wake.release(account);
    return {};
  });
}

/**
 * Tells everyone who has this person among their contacts, and its own devices, how it now appears. Whoever has blocked it hears that once it
 * is free again: a name can say anything.
 */
export function tellProfile({ db, links }: House, account: UserId, only?: UserId): Profile {
  const { createdAt: _, ...profile } = profileOf(db, account);
  const frame = JSON.stringify({ t: 'profile', profile });
  if (!only) links.send(account, frame);
  const contacts = db.all<{ contact: UserId }>(
    `SELECT contact FROM contacts WHERE account = ? AND NOT EXISTS
     (SELECT 1 FROM blocks WHERE blocks.account = contact AND blocked = contacts.account)`,
    account,
  );
  for (const { contact } of contacts) if (!only || contact === only) links.send(contact, frame);
  return profile;
}
