// Signing in with a passkey: its enrolment, its proof, and the sealed keys that may lie beside it.
import { createHash, createPublicKey, randomUUID, verify } from 'node:crypto';
import { isIP } from 'node:net';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import type { PasskeyChallenge, PasskeyEnrolment, Passkeys } from '../src/core/transport/answers.ts';
import type { UserId } from '../src/core/transport/protocol.ts';
import { admitDevice, isRemoved, namedDevice, profileOf, requireNoSanction } from './accounts.ts';
import { Challenges, type Fields, fieldsOf, hashOf, isRecord, json, Refusal, text } from './border.ts';
import type { House } from './house.ts';
import { KEYS_LIMIT } from './vault.ts';

interface Ceremony {
  /**
   * The host that the challenge was issued for. Enrolment checks the reply against it and stores
   * it; sign-in checks against the host stored with the passkey.
   */
  rp: string;
  /** Whoever enrols a passkey; nobody is known yet at sign-in. */
  account: UserId | null;
}

/**
 * The longest name that DNS allows.
 */
const HOST_MAX = 253;
/**
 * Two bits of the flags byte: the user was present (0x01) and was verified, for example by PIN or
 * fingerprint (0x04).
 */
const PRESENT_AND_VERIFIED = 0x05;
/**
 * The flag for authenticator data that includes a new credential, as it must at enrolment.
 */
const HAS_CREDENTIAL = 0x40;

const digest = (data: Buffer | string) => createHash('sha256').update(data).digest();

/**
 * Node's base64url decoder skips characters that it doesn't know instead of throwing, so garbled
 * text yields other bytes and it is left to the later checks to refuse them.
 */
const bytes = (value: unknown, max = 10_000): Buffer => Buffer.from(text(value, max, 'passkey_invalid'), 'base64url');

/**
 * The host that the page was loaded from. Development servers in front of this one change "host" but not "origin".
 * A false origin gains nothing: an authenticator signs for the host that it sees itself.
 */
function relyingParty({ headers }: FastifyRequest): string {
  const origin = headers.origin ?? `http://${headers.host}`;
  const host = URL.canParse(origin) ? new URL(origin).hostname : '';
  // WebAuthn ties passkeys to domain names, so addresses are refused. URL keeps the brackets of an
  // IPv6 host, and isIP knows it only without them.
  if (!host || host.length > HOST_MAX || isIP(host.replace(/^\[|\]$/g, ''))) throw new Refusal(400, 'passkey_origin_unsupported');
  return host;
}

/** Reads one CBOR value (RFC 8949) of the kinds that attestations are made of: numbers, texts, bytes, lists and maps. */
function readCbor(data: Buffer, start = 0): { value: any; end: number } {
  // The upper three bits are the type, the lower five a number or length. Below 24 they are the
  // value itself; 24, 25 and 26 say that it follows in 1, 2 or 4 bytes. So 0x58 0x20 is type 2
  // with 24, hence one more byte: a byte string of 32.
  const head = data.readUInt8(start);
  const short = head & 0x1f;
  let at = start + 1;
  let size = short;
  if (short >= 24) {
    if (short > 26) throw new RangeError('unsupported CBOR');
    const width = 1 << (short - 24);
    size = data.readUIntBE(at, width);
    at += width;
  }
  const type = head >> 5;
  if (type === 0) return { value: size, end: at };
  // Negative numbers are stored as their distance from -1: 0x26 holds 6 and means -7.
  if (type === 1) return { value: -1 - size, end: at };
  if (type === 2 || type === 3) {
    // subarray() would silently return a shorter part, so a length beyond the end has to be caught
    // here.
    if (at + size > data.length) throw new RangeError('truncated CBOR');
    const part = data.subarray(at, at + size);
    return { value: type === 2 ? part : part.toString(), end: at + size };
  }
  if (type !== 4 && type !== 5) throw new RangeError('unsupported CBOR');
  const items: any[] = [];
  // A map of n pairs is read as 2n items in a row. The list grows as items are read, so a false,
  // huge count reserves nothing and ends in a RangeError where the data ends.
  for (let left = type === 5 ? size * 2 : size; left > 0; left--) {
    const item = readCbor(data, at);
    items.push(item.value);
    at = item.end;
  }
  if (type === 4) return { value: items, end: at };
  // Pairs each item at an even index with the one after it: [1, 2, 3, -7] becomes 1 → 2 and 3 →
  // -7.
  return { value: new Map(items.flatMap((key, index) => (index % 2 ? [] : [[key, items[index + 1]]]))), end: at };
}

/** The parts of an attestation that sign-in needs: the credential's id and its ES256 public key as a JWK. */
function readCredential(attestation: Buffer): { authData: Buffer; id: string; key: string } {
  try {
    const authData: Buffer = readCbor(attestation).value.get('authData');
    // Before the id stand 32 bytes of host hash, 1 of flags, 4 of counter, 16 of authenticator
    // model and 2 of id length, at 53. With an id of 32 bytes, the key starts at 87. What follows
    // the key is not read.
    const idEnd = 55 + authData.readUInt16BE(53);
    const cose: Map<number, any> = readCbor(authData, idEnd).value;
    const [x, y] = [cose.get(-2), cose.get(-3)].map(part => part.toString('base64url'));
    const jwk = { kty: 'EC', crv: 'P-256', x, y };
    // In COSE, 1 is the key type (2 is EC2), 3 the algorithm (-7 is ES256) and -1 the curve (1 is
    // P-256). The thrown null only leads to the catch, which gives every failure the same refusal.
    if (!(authData.readUInt8(32) & HAS_CREDENTIAL) || cose.get(1) !== 2 || cose.get(3) !== -7 || cose.get(-1) !== 1) throw null;
    // The result is not needed: the call throws when the coordinates make no usable key, so that
    // such a key is refused now and not stored.
    createPublicKey({ key: jwk, format: 'jwk' });
    return { authData, id: authData.subarray(55, idEnd).toString('base64url'), key: JSON.stringify(jwk) };
  } catch {
    // Whatever is wrong with it, it is no attestation of an ES256 key.
    throw new Refusal(400, 'passkey_invalid');
  }
}

export function passkeyRoutes(app: FastifyInstance, { db, turns }: House): void {
  // Both ceremonies share this store, and the account keeps them apart: enrolment demands the
  // caller's own, sign-in demands null. A challenge issued for one is therefore refused by the
  // other.
  const ceremonies = new Challenges<Ceremony>();
  const open = { config: { open: true } } as const;

  // Tells whether sealed keys lie beside a passkey without loading them.
  const list = (account: UserId) =>
    db
      .all<{ id: string; label: string; created: number; wrapped: number }>(
        'SELECT id, label, created, wrap IS NOT NULL AS wrapped FROM passkeys WHERE account = ? ORDER BY created',
        account,
      )
      .map(({ id, label, created, wrapped }) => ({ id, label, createdAt: created, wrap: !!wrapped }));

  /** Checks what the browser says it signed, and for whom. */
  const checkClient = (clientData: Buffer, type: string, challenge: unknown, rp: string) => {
    // Stays empty when the JSON can't be read, so that the comparison of types refuses it.
    let client: Fields = {};
    try {
      client = fieldsOf(JSON.parse(clientData.toString()));
    } catch {
      // Not JSON: refused below.
    }
    const origin = typeof client.origin === 'string' ? client.origin : '';
    if (client.type !== type || !URL.canParse(origin) || new URL(origin).hostname !== rp)
      throw new Refusal(400, 'passkey_invalid');
    // The challenge is part of what the browser reports, so this ties the reply to the ceremony
    // that the caller has just taken from the store.
    if (client.challenge !== challenge) throw new Refusal(400, 'passkey_invalid_challenge');
  };
  const checkAuthenticator = (authData: Buffer, rp: string) => {
    // 37 is the hash (32), flags (1) and counter (4). The length comes first, since reading a
    // shorter buffer would throw a RangeError instead of a Refusal; the callers' reading of the
    // counter at 33 relies on it too. Flags of 0x45 pass, 0x41 lacks the verification.
    const sound =
      authData.length >= 37 &&
      authData.subarray(0, 32).equals(digest(rp)) &&
      (authData.readUInt8(32) & PRESENT_AND_VERIFIED) === PRESENT_AND_VERIFIED;
    if (!sound) throw new Refusal(400, 'passkey_invalid');
  };

  app.get('/passkey', async ({ session }): Promise<Passkeys> => ({ passkeys: list(session.account) }));

  app.post('/passkey/register/challenge', async (request): Promise<PasskeyEnrolment> => {
    const { account } = request.session;
    const rpId = relyingParty(request);
    const name = profileOf(db, account).name || account;
    return {
      challenge: ceremonies.issue({ rp: rpId, account }),
      rpId,
      user: { id: Buffer.from(account).toString('base64url'), name: account, displayName: name },
      excludeCredentials: list(account).map(passkey => passkey.id),
    };
  });

  app.post('/passkey/register', { bodyLimit: KEYS_LIMIT, config: { size: 'vast' } }, async ({ body, session: { account } }) => {
    const { challenge, clientDataJSON, attestationObject, label, wrap } = fieldsOf(body);
    const ceremony = ceremonies.take(challenge);
    // Also covers a challenge that is not in the store: undefined equals no account.
    if (ceremony?.account !== account) throw new Refusal(400, 'passkey_invalid_challenge');
    checkClient(bytes(clientDataJSON), 'webauthn.create', challenge, ceremony.rp);
    const { authData, id, key } = readCredential(bytes(attestationObject, 100_000));
    checkAuthenticator(authData, ceremony.rp);
    if (db.get('SELECT 1 FROM passkeys WHERE id = ?', id)) throw new Refusal(409, 'passkey_taken');
    const sealed = isRecord(wrap) ? json(wrap) : null;
    db.run(
      `INSERT INTO passkeys (id, account, label, created, rp, public_key, counter, wrap) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[id, account, text(label ?? '', 200), Date.now(), ceremony.rp, key, authData.readUInt32BE(33), sealed],
    );
    return { passkeys: list(account) };
  });

  app.post('/passkey/remove', async ({ body, session: { account } }): Promise<Passkeys> => {
    // The account in the condition keeps anyone from removing another's passkey. An id that
    // doesn't match changes nothing, and the list is returned all the same.
    db.run('DELETE FROM passkeys WHERE id = ? AND account = ?', text(fieldsOf(body).credentialId, 2000), account);
    return { passkeys: list(account) };
  });

  app.post('/passkey/assert/challenge', open, async (request): Promise<PasskeyChallenge> => {
    const rpId = relyingParty(request);
    return { challenge: ceremonies.issue({ rp: rpId, account: null }), rpId };
  });

  app.post('/passkey/assert', open, async (request, reply) => {
    const { challenge, credentialId, clientDataJSON, authenticatorData, signature, ...device } = fieldsOf(request.body);
    const ceremony = ceremonies.take(challenge);
    if (!ceremony || ceremony.account) throw new Refusal(400, 'passkey_invalid_challenge');
    const passkey = db.get<{ account: UserId; rp: string; public_key: string; counter: number }>(
      'SELECT account, rp, public_key, counter FROM passkeys WHERE id = ?',
      text(credentialId, 2000, 'passkey_unknown'),
    );
    if (!passkey) throw new Refusal(404, 'passkey_unknown');
    const clientData = bytes(clientDataJSON);
    const authData = bytes(authenticatorData);
    checkClient(clientData, 'webauthn.get', challenge, passkey.rp);
    checkAuthenticator(authData, passkey.rp);
    const key = createPublicKey({ key: JSON.parse(passkey.public_key), format: 'jwk' });
    // An authenticator signs its own data followed by the SHA-256 of the client data. The hash
    // must be taken from the bytes as received, as JSON written anew could differ.
    const signed = Buffer.concat([authData, digest(clientData)]);
    // With 7 stored, a reply that says 8 passes and one that says 7 is refused.
    const counter = authData.readUInt32BE(33);
    // A counter that does not rise belongs to a copy; authenticators without one always say 0.
    if (!verify('sha256', signed, key, bytes(signature)) || (counter > 0 && counter <= passkey.counter)) {
      throw new Refusal(403, 'passkey_invalid');
    }
    // Comes after the signature, so that only a holder of the passkey learns of a sanction.
    requireNoSanction(db, passkey.account, false);
    // Nothing is awaited between reading the old counter and writing the new one, so two requests
    // with the same rising counter can't both pass. It must stay ahead of the wait for a turn.
    db.run('UPDATE passkeys SET counter = ? WHERE id = ?', counter, credentialId as string);
    await turns.take('vast', hashOf(credentialId as string), request, reply);
    const id = passkey.account;
    // Read only after the wait, so that queued requests don't each hold sealed keys in memory.
    // They are stored as JSON text and go into the answer unparsed; without them "passkey" is an
    // empty object.
    const kept = db.get<{ wrap: string | null }>('SELECT wrap FROM passkeys WHERE id = ?', credentialId as string);
    const wrap = kept?.wrap ? `"wrap":${kept.wrap}` : '';
    // One that was removed after it had signed out takes another name when it proves the keys
    const isOut = isRemoved(db, id, namedDevice(db, id, device));
    const token = admitDevice(db, id, isOut ? { deviceId: randomUUID() } : device);
    return reply.type('application/json').send(`{"id":"${id}","token":"${token}","passkey":{${wrap}}}`);
  });
}
