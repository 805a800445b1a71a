/*
 * Recomputes with node:crypto what the transport crypto and protocol modules produce, so that an
 * accidental change of format, label or key derivation shows up as a mismatch. Sealed records are
 * opened here with an independently derived key, or sealed here and handed to the module to open.
 * Hashes, codes and encodings are compared as text, and a signature is verified from its public
 * key. The two identities are generated once and shared by the first two tests. The context
 * strings are part of the format: a changed letter would give another key or digest.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  type JsonWebKeyInput,
  pbkdf2Sync,
  randomBytes,
  verify as verifySignature,
} from 'node:crypto';
import { expect, test } from 'vitest';
import {
  b64url,
  decryptArchive,
  decryptJson,
  encryptBackup,
  encryptJson,
  encryptWithPasskey,
  fromB64url,
  generateIdentity,
  hex,
  keyBinding,
  keyThumbprint,
  newPairingSecret,
  pairingCode,
  recoveryHash,
  safetyNumber,
  sealWithPairingSecret,
  sharedKey,
} from '../src/core/transport/crypto.ts';
import { b64ToBytes, bytesToB64 } from '../src/core/transport/protocol.ts';

// Every value here is computed a second time with other means. The texts are those of every client in the field.

const [ana, ben] = await Promise.all([generateIdentity(), generateIdentity()]);
const sha256 = (text: string) => createHash('sha256').update(text, 'utf8').digest();
const jwk = (key: object) => ({ key, format: 'jwk' }) as JsonWebKeyInput;

/**
 * The last 16 bytes of the data are the GCM tag and the rest is ciphertext. final() throws if the
 * key, the IV, the info text or a single byte differs, so a returned value already proves that all
 * of them agree.
 */
function open(key: Buffer, iv: string, data: string, info = ''): unknown {
  const bytes = Buffer.from(data, 'base64url');
  const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(iv, 'base64url')).setAAD(Buffer.from(info));
  decipher.setAuthTag(bytes.subarray(-16));
  return JSON.parse(Buffer.concat([decipher.update(bytes.subarray(0, -16)), decipher.final()]).toString());
}

/**
 * Mirrors open: the tag goes behind the ciphertext, and the IV is drawn anew for each call because
 * GCM must not see the same IV twice under one key.
 */
function seal(key: Buffer, value: unknown, info = '') {
  const iv = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(Buffer.from(info));
  const data = Buffer.concat([cipher.update(JSON.stringify(value)), cipher.final(), cipher.getAuthTag()]);
  return { iv: iv.toString('base64url'), data: data.toString('base64url') };
}

const hkdf = (secret: Buffer, salt: Buffer, info: string) => Buffer.from(hkdfSync('sha256', secret, salt, info, 32));

test('the pairwise key', async () => {
  // Ben's private half meets Ana's public half here, while sharedKey below gets the opposite pair.
  // Diffie-Hellman gives both sides the same secret.
  const secret = diffieHellman({
    privateKey: createPrivateKey(jwk(ben.ecdh.private)),
    publicKey: createPublicKey(jwk(ana.ecdh.public)),
  });
  const expected = hkdf(secret, sha256('kl-AAAA-AAAA|kl-BBBB-BBBB'), 'kelvo/v1/message');
  const key = await sharedKey(ana.ecdh.private, ben.ecdh.public, 'kl-AAAA-AAAA', 'kl-BBBB-BBBB');
  const body = await encryptJson(key, { text: 'Ça va ?' });
  expect(open(expected, body.iv, body.ct)).toEqual({ text: 'Ça va ?' });
  const { iv, data } = seal(expected, ['réponse']);
  expect(await decryptJson(key, { iv, ct: data })).toEqual(['réponse']);
});

test('thumbprint, safety number and key binding', async () => {
  const { x, y } = ana.sign.public;
  expect(await keyThumbprint(ana.sign.public)).toBe(sha256(`${x}.${y}`).toString('hex'));

  const [a, b] = [ana.ecdh.public, ben.ecdh.public];
  // Sorting makes the number independent of who computes it, so two people can compare what they
  // see.
  const texts = [`${a.x}.${a.y}`, `${b.x}.${b.y}`].sort();
  const digest = sha256(`kelvo/v1/safety:${texts[0]}|${texts[1]}`);
  // The first 12 bytes of the digest give six 16-bit numbers. Each is padded to five digits, since
  // 65535 is the largest: bytes 00 2A become 00042.
  const groups = [0, 2, 4, 6, 8, 10].map(at => String(digest.readUInt16BE(at)).padStart(5, '0'));
  expect(await safetyNumber(a, b)).toBe(groups.join(' '));

  const proof = await keyBinding(ana.sign.private, ana.sign.public, a);
  const message = Buffer.from(`kelvo/v1/binding:${x}.${y}:${a.x}.${a.y}`);
  // WebCrypto signs ECDSA as the bare r and s side by side, whereas Node expects DER unless told
  // otherwise.
  const key = { ...jwk(ana.sign.public), dsaEncoding: 'ieee-p1363' } as const;
  expect(verifySignature('sha256', message, key, Buffer.from(proof, 'base64url'))).toBe(true);
});

test('records under a password', async () => {
  const backup = await encryptBackup({ name: 'Ana' }, 'mot de passe é');
  // The iteration count is fixed here rather than read from the record, so another count in
  // encryptBackup fails the test.
  const key = pbkdf2Sync('mot de passe é', Buffer.from(backup.salt, 'base64url'), 250_000, 32, 'sha256');
  expect(open(key, backup.iv, backup.data, 'kelvo/v1/backup')).toEqual({ name: 'Ana' });

  const salt = randomBytes(16);
  // The archive names its own iteration count, 1000. Decryption with any other count would derive
  // a wrong key and fail.
  const archive = {
    format: 'kelvo-history-v1',
    kdf: 'PBKDF2-SHA256',
    iterations: 1000,
    salt: salt.toString('base64url'),
    ...seal(pbkdf2Sync('x', salt, 1000, 32, 'sha256'), { chats: [] }, 'kelvo/v1/history'),
    createdAt: 1,
  } as const;
  expect(await decryptArchive(archive, 'x')).toEqual({ chats: [] });
});

test('records under a passkey and a pairing secret, and the codes that the server sees', async () => {
  const prf = randomBytes(32);
  const wrap = await encryptWithPasskey(prf, { id: 1 });
  expect(open(hkdf(prf, Buffer.alloc(0), 'kelvo/v1/passkey'), wrap.iv, wrap.data)).toEqual({ id: 1 });

  const secret = newPairingSecret();
  const pairing = await sealWithPairingSecret(secret, { id: 2 });
  // The key comes from the decoded bytes of the secret, but the pairing code below hashes its
  // base64url text.
  const key = hkdf(Buffer.from(secret, 'base64url'), Buffer.alloc(0), 'kelvo/v1/pair');
  expect(open(key, pairing.iv, pairing.data)).toEqual({ id: 2 });
  expect(await pairingCode(secret)).toBe(sha256(`kelvo/pair/v1:${secret}`).toString('base64url'));

  const hash = sha256('kelvo/recovery/v1:23456789ABCDEFGHJKMNPQRST').toString('base64url');
  // Typed with dashes and in lower case, the code must hash like its bare upper-case form.
  expect(await recoveryHash('23456-789ab-cdefg-hjkmn-pqrst')).toBe(hash);
});

test('base64, base64url and hexadecimal, where the engine has none of its own too', () => {
  // Lengths 0 to 3 go through each remainder of a division by three, on which the padding depends;
  // 100001 leaves two bytes over.
  for (const length of [0, 1, 2, 3, 100_001]) {
    const bytes = randomBytes(length);
    expect(b64url(bytes)).toBe(bytes.toString('base64url'));
    expect(bytesToB64(bytes)).toBe(bytes.toString('base64'));
    expect(bytes.equals(fromB64url(b64url(bytes)))).toBe(true);
    expect(bytes.equals(b64ToBytes(bytesToB64(bytes)))).toBe(true);
    expect(hex(bytes)).toBe(bytes.toString('hex'));
  }
  // One character beyond a group of four encodes no whole byte, which rules out 'a' and 'abcde'.
  // The signs + and / belong to the other alphabet. A null turned into the text "null" would
  // decode without complaint, so it has to be refused as well.
  for (const text of ['a', 'abcde', '+/8', 'é', null as unknown as string]) expect(() => fromB64url(text)).toThrow();
});
