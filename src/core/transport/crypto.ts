/** Keys and what is done with them: signatures, the key that two people share, the number by which they compare it. */
import { b64url, fromB64url, hex, sha256, utf8 } from './octets.ts';
import type { SealedBody } from './protocol.ts';
import { openJson, sealJson, secretKey } from './sealed-json.ts';

export { b64url, fromB64url, hex } from './octets.ts';
export {
  decryptArchive,
  decryptBackup,
  decryptWithPasskey,
  decryptWithPassword,
  encryptArchive,
  encryptBackup,
  encryptWithPasskey,
  encryptWithPassword,
  formatRecoveryCode,
  newPairingSecret,
  newRecoveryCode,
  normalizeRecoveryCode,
  openWithPairingSecret,
  pairingCode,
  pairingKey,
  passkeyKey,
  recoveryHash,
  sealWithPairingSecret,
} from './seal.ts';

export interface PublicJwk {
  kty: 'EC';
  crv: 'P-256';
  x: string;
  y: string;
}
interface PrivateJwk extends PublicJwk {
  d: string;
}
interface KeyPairJwk {
  public: PublicJwk;
  private: PrivateJwk;
}
export interface IdentityKeys {
  sign: KeyPairJwk;
  ecdh: KeyPairJwk;
}
export interface PasswordSealed<F extends 'kelvo-backup-v1' | 'kelvo-history-v1'> {
  // fields in this order
  format: F;
  kdf: 'PBKDF2-SHA256';
  iterations: number;
  salt: string;
  iv: string;
  data: string;
  createdAt: number;
}
export type SealedBackup = PasswordSealed<'kelvo-backup-v1'>;
export type HistoryArchive = PasswordSealed<'kelvo-history-v1'> & { skippedFiles?: number };
export interface KeySealed<F extends 'kelvo-passkey-v1' | 'kelvo-pair-v1'> {
  format: F;
  kdf: 'HKDF-SHA256';
  iv: string;
  data: string;
  createdAt: number;
}
export type PasskeyWrap = KeySealed<'kelvo-passkey-v1'>;
export type PairingSeal = KeySealed<'kelvo-pair-v1'>;

// Each text keeps a signature, a hash or a key from being taken for one of another use. They never change.
const MESSAGE_LABEL = 'kelvo/v1/message';
const BINDING_PREFIX = 'kelvo/v1/binding:';
/** Before the thumbprint that a new account signs for the server. */
export const REGISTRATION_PREFIX = 'kelvo/register/v1:';
const SAFETY_PREFIX = 'kelvo/v1/safety:';

const SIGNING = { name: 'ECDSA', namedCurve: 'P-256' };
const SIGNATURE = { name: 'ECDSA', hash: 'SHA-256' };
const AGREEMENT = { name: 'ECDH', namedCurve: 'P-256' };

// Keys come from peers and files too: whatever else such a record holds never reaches the platform.
const publicJwk = ({ kty, crv, x, y }: JsonWebKey) => ({ kty, crv, x, y }) as PublicJwk;
const privateJwk = ({ kty, crv, x, y, d }: JsonWebKey) => ({ kty, crv, x, y, d }) as PrivateJwk;

async function exportPair(pair: CryptoKeyPair): Promise<KeyPairJwk> {
  const [open, secret] = await Promise.all([
    crypto.subtle.exportKey('jwk', pair.publicKey),
    crypto.subtle.exportKey('jwk', pair.privateKey),
  ]);
  return { public: publicJwk(open), private: privateJwk(secret) };
}

export async function generateIdentity(): Promise<IdentityKeys> {
  const [signing, agreement] = await Promise.all([
    crypto.subtle.generateKey(SIGNING, true, ['sign', 'verify']),
    crypto.subtle.generateKey(AGREEMENT, true, ['deriveBits']),
  ]);
  const [sign, ecdh] = await Promise.all([exportPair(signing), exportPair(agreement)]);
  return { sign, ecdh };
}

export async function importSignPrivate(jwk: PrivateJwk): Promise<CryptoKey> {
  return crypto.subtle.importKey('jwk', privateJwk(jwk), SIGNING, false, ['sign']);
}

export async function importSignPublic(jwk: PublicJwk): Promise<CryptoKey> {
  return crypto.subtle.importKey('jwk', publicJwk(jwk), SIGNING, false, ['verify']);
}

export async function importEcdhPrivate(jwk: PrivateJwk): Promise<CryptoKey> {
  return crypto.subtle.importKey('jwk', privateJwk(jwk), AGREEMENT, false, ['deriveBits']);
}

export async function importEcdhPublic(jwk: PublicJwk): Promise<CryptoKey> {
  return crypto.subtle.importKey('jwk', publicJwk(jwk), AGREEMENT, false, []);
}

/** Characters of a signature, with padding. Readers of base64 skip spaces: anybody could make it as long as he likes. */
const SIGNATURE_MAX = 88;

/** The raw r and s, 64 bytes, in base64url. */
export async function sign(privateKey: PrivateJwk, message: string): Promise<string> {
  return b64url(await crypto.subtle.sign(SIGNATURE, await importSignPrivate(privateKey), utf8(message)));
}

/** Never raises: a key or signature that cannot be read verifies nothing. */
export async function verify(publicKey: PublicJwk, message: string, signature: string): Promise<boolean> {
  try {
    if (signature.length > SIGNATURE_MAX) return false;
    return await crypto.subtle.verify(SIGNATURE, await importSignPublic(publicKey), fromB64url(signature), utf8(message));
  } catch {
    return false;
  }
}

const coordinates = (key: PublicJwk) => `${key.x}.${key.y}`;

export async function keyThumbprint(signPublic: PublicJwk): Promise<string> {
  return hex(await sha256(coordinates(signPublic)));
}

const sessionKeys = new Map<string, CryptoKey>();

/** The key that two accounts share, the same from either side. With one's own id twice: the key of one's own devices. */
export async function sharedKey(
  selfPrivate: PrivateJwk,
  peerPublic: PublicJwk,
  selfId: string,
  peerId: string,
): Promise<CryptoKey> {
  const session = `${selfId}|${peerId}|${peerPublic.x}`;
  const known = sessionKeys.get(session);
  if (known) return known;
  const [privateKey, publicKey, salt] = await Promise.all([
    importEcdhPrivate(selfPrivate),
    importEcdhPublic(peerPublic),
    sha256([selfId, peerId].sort().join('|')),
  ]);
  const secret = await crypto.subtle.deriveBits({ name: 'ECDH', public: publicKey }, privateKey, 256);
  const key = await secretKey(secret, MESSAGE_LABEL, salt);
  sessionKeys.set(session, key);
  return key;
}

export function clearSessionCache(): void {
  sessionKeys.clear();
}

export async function encryptJson(key: CryptoKey, value: unknown): Promise<SealedBody> {
  const { iv, data } = await sealJson(key, value);
  return { iv, ct: data };
}

/** Raises when the key is another one or a single byte was altered. */
export async function decryptJson<V = any>(key: CryptoKey, body: SealedBody): Promise<V> {
  return openJson(key, { iv: body.iv, data: body.ct });
}

/** Six groups of five digits that two people compare; the same on both sides. */
export async function safetyNumber(ownPublic: PublicJwk, peerPublic: PublicJwk): Promise<string> {
  const digest = await sha256(SAFETY_PREFIX + [coordinates(ownPublic), coordinates(peerPublic)].sort().join('|'));
  const view = new DataView(digest.buffer);
  return Array.from({ length: 6 }, (_, group) => String(view.getUint16(2 * group)).padStart(5, '0')).join(' ');
}

export function keyBindingMessage(signPublic: PublicJwk, ecdhPublic: PublicJwk): string {
  return `${BINDING_PREFIX}${coordinates(signPublic)}:${coordinates(ecdhPublic)}`;
}

/** The proof that the identity vouches for its agreement key: a server can withhold it but not make one. */
export function keyBinding(signPrivate: PrivateJwk, signPublic: PublicJwk, ecdhPublic: PublicJwk): Promise<string> {
  return sign(signPrivate, keyBindingMessage(signPublic, ecdhPublic));
}

export async function verifyKeyBinding(
  signPublic: PublicJwk | null | undefined,
  ecdhPublic: PublicJwk | null | undefined,
  proof: string | null | undefined,
): Promise<boolean> {
  if (!signPublic?.x || !signPublic.y || !ecdhPublic?.x || !ecdhPublic.y) return false;
  if (typeof proof !== 'string' || !proof) return false;
  return verify(signPublic, keyBindingMessage(signPublic, ecdhPublic), proof);
}
