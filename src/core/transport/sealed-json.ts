/** JSON under a key, and keys made of shared secrets: what messages and sealed records have in common. */
import { b64url, fromB64url, randomBytes, utf8 } from './octets.ts';

/** JSON under AES-256-GCM with a fresh IV. */
export async function sealJson(key: CryptoKey, value: unknown, info = ''): Promise<{ iv: string; data: string }> {
  const iv = randomBytes(12);
  const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv, additionalData: utf8(info) }, key, utf8(JSON.stringify(value)));
  return { iv: b64url(iv), data: b64url(data) };
}

/** `failure` replaces the platform's error when the key is wrong or a byte was altered, and only then. */
export async function openJson(key: CryptoKey, sealed: { iv: string; data: string }, info = '', failure?: string): Promise<any> {
  const iv = fromB64url(sealed.iv);
  const data = fromB64url(sealed.data);
  let plain: ArrayBuffer;
  try {
    plain = await crypto.subtle.decrypt({ name: 'AES-GCM', iv, additionalData: utf8(info) }, key, data);
  } catch (cause) {
    throw failure ? new Error(failure, { cause }) : cause;
  }
  return JSON.parse(new TextDecoder().decode(plain));
}

/** For secrets that are random already: no stretching. */
export async function secretKey(secret: BufferSource, label: string, salt = new Uint8Array()): Promise<CryptoKey> {
  return crypto.subtle.deriveKey(
    { name: 'HKDF', hash: 'SHA-256', salt, info: utf8(label) },
    await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveKey']),
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt', 'decrypt'],
  );
}
