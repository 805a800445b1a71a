/**
 * Sealed records: JSON that leaves the device under a password, a passkey's secret or a pairing secret,
 * and the two codes that people and QR images carry. A server only ever sees the records and digests of the codes.
 * Callers tell failures apart by the words of their French texts.
 */
import type { HistoryArchive, KeySealed, PairingSeal, PasskeyWrap, PasswordSealed, SealedBackup } from './crypto.ts';
import { b64url, fromB64url, randomBytes, sha256, utf8 } from './octets.ts';
import { openJson, sealJson, secretKey } from './sealed-json.ts';

const ITERATIONS = 250_000;
/** A crafted file may ask for any number; above this one it would only keep the machine busy. */
const ITERATIONS_MAX = 10_000_000;

const BACKUP = { format: 'kelvo-backup-v1', info: 'kelvo/v1/backup' } as const;
const HISTORY = { format: 'kelvo-history-v1', info: 'kelvo/v1/history' } as const;
const PASSKEY_LABEL = 'kelvo/v1/passkey';
const PAIRING_LABEL = 'kelvo/v1/pair';
const RECOVERY_PREFIX = 'kelvo/recovery/v1:';
const PAIRING_PREFIX = 'kelvo/pair/v1:';

const ALTERED = 'mot de passe incorrect ou fichier altéré';

async function passwordKey(password: string, salt: Uint8Array<ArrayBuffer>, iterations: number): Promise<CryptoKey> {
  const material = await crypto.subtle.importKey('raw', utf8(password), 'PBKDF2', false, ['deriveKey']);
  return crypto.subtle.deriveKey(
    { name: 'PBKDF2', hash: 'SHA-256', salt, iterations },
    material,
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt', 'decrypt'],
  );
}

interface Sealing<F> {
  format: F;
  /** Bound to the ciphertext, so that one format cannot be passed off as the other. */
  info: string;
}

export async function encryptWithPassword<F extends 'kelvo-backup-v1' | 'kelvo-history-v1'>(
  payload: unknown,
  password: string,
  { format, info }: Sealing<F>,
): Promise<PasswordSealed<F>> {
  const salt = randomBytes(16);
  const { iv, data } = await sealJson(await passwordKey(password, salt, ITERATIONS), payload, info);
  return { format, kdf: 'PBKDF2-SHA256', iterations: ITERATIONS, salt: b64url(salt), iv, data, createdAt: Date.now() };
}

export async function decryptWithPassword(
  record: PasswordSealed<any> | null | undefined,
  password: string,
  { format, info }: Sealing<string>,
): Promise<any> {
  if (record?.format !== format) throw new Error('format d’archive inconnu');
  const iterations = record.iterations || ITERATIONS;
  if (!Number.isInteger(iterations) || iterations < 1 || iterations > ITERATIONS_MAX) throw new Error(ALTERED);
  return openJson(await passwordKey(password, fromB64url(record.salt), iterations), record, info, ALTERED);
}

export const encryptBackup = (payload: unknown, password: string): Promise<SealedBackup> =>
  encryptWithPassword(payload, password, BACKUP);
export const decryptBackup = (record: SealedBackup | null | undefined, password: string): Promise<any> =>
  decryptWithPassword(record, password, BACKUP);
export const encryptArchive = (payload: unknown, password: string): Promise<HistoryArchive> =>
  encryptWithPassword(payload, password, HISTORY);
export const decryptArchive = (record: HistoryArchive | null | undefined, password: string): Promise<any> =>
  decryptWithPassword(record, password, HISTORY);

async function keySealed<F extends 'kelvo-passkey-v1' | 'kelvo-pair-v1'>(
  format: F,
  key: CryptoKey,
  payload: unknown,
): Promise<KeySealed<F>> {
  const { iv, data } = await sealJson(key, payload);
  return { format, kdf: 'HKDF-SHA256', iv, data, createdAt: Date.now() };
}

export const passkeyKey = (prfOutput: Uint8Array): Promise<CryptoKey> => secretKey(new Uint8Array(prfOutput), PASSKEY_LABEL);

export async function encryptWithPasskey(prfOutput: Uint8Array, payload: unknown): Promise<PasskeyWrap> {
  return keySealed('kelvo-passkey-v1', await passkeyKey(prfOutput), payload);
}

export async function decryptWithPasskey(prfOutput: Uint8Array, record: PasskeyWrap | null | undefined): Promise<any> {
  if (record?.format !== 'kelvo-passkey-v1') throw new Error('enveloppe de passkey inconnue');
  return openJson(await passkeyKey(prfOutput), record, '', ALTERED);
}

export const newPairingSecret = (): string => b64url(randomBytes(32));

function readPairingSecret(secret: string | null | undefined): string {
  const text = String(secret ?? '').trim();
  if (!/^[A-Za-z0-9_-]{40,64}$/.test(text)) throw new Error('secret d’appairage invalide');
  return text;
}

/** Names a pairing at the server, which learns nothing else of the secret. */
export async function pairingCode(secret: string | null | undefined): Promise<string> {
  return b64url(await sha256(PAIRING_PREFIX + readPairingSecret(secret)));
}

export async function pairingKey(secret: string | null | undefined): Promise<CryptoKey> {
  return secretKey(fromB64url(readPairingSecret(secret)), PAIRING_LABEL);
}

export async function sealWithPairingSecret(secret: string, payload: unknown): Promise<PairingSeal> {
  return keySealed('kelvo-pair-v1', await pairingKey(secret), payload);
}

export async function openWithPairingSecret(secret: string, record: PairingSeal | null | undefined): Promise<any> {
  if (record?.format !== 'kelvo-pair-v1') throw new Error('enveloppe d’appairage inconnue');
  const failure = 'appairage illisible : QR code d’un autre appairage, ou transfert altéré';
  return openJson(await pairingKey(secret), record, '', failure);
}

const RECOVERY_ALPHABET = '23456789ABCDEFGHJKMNPQRSTUVWXYZ';

const grouped = (symbols: string): string => symbols.match(/.{5}/g)!.join('-');

/** 25 symbols, about 124 random bits, in five groups. */
export function newRecoveryCode(): string {
  let symbols = '';
  while (symbols.length < 25) {
    const [byte = 0] = randomBytes(1);
    // 248 is 8 times 31: the bytes above it would make the first symbols likelier than the others.
    if (byte < 248) symbols += RECOVERY_ALPHABET[byte % 31];
  }
  return grouped(symbols);
}

/** The 25 symbols of a code as typed, or null. Nothing is corrected: to restore the wrong account would be worse. */
export function normalizeRecoveryCode(code: unknown): string | null {
  if (typeof code !== 'string') return null;
  const symbols = code.toUpperCase().replace(/[^0-9A-Z]/g, '');
  return /^[2-9A-HJKMNP-Z]{25}$/.test(symbols) ? symbols : null;
}

export function formatRecoveryCode(code: unknown): string {
  const symbols = normalizeRecoveryCode(code);
  return symbols ? grouped(symbols) : '';
}

/** The only form of the code that leaves the device: the server finds the vault by it. */
export async function recoveryHash(code: string): Promise<string> {
  const symbols = normalizeRecoveryCode(code);
  if (!symbols) throw new Error('code de récupération invalide');
  return b64url(await sha256(RECOVERY_PREFIX + symbols));
}
