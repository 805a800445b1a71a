/** Bytes and the texts that carry them. Loads in a page, a worker and the server alike. */

type Alphabet = 'base64' | 'base64url';

/** What newer engines offer natively, many times faster on attachments than the way round through `btoa`. */
interface NativeBase64 {
  toBase64?(options: { alphabet: Alphabet; omitPadding: boolean }): string;
}
const native = Uint8Array as unknown as {
  fromBase64?(text: string, options: { alphabet: Alphabet }): Uint8Array<ArrayBuffer>;
};

const SLICE = 32_768;

export function encodeBase64(data: Uint8Array | ArrayBuffer, alphabet: Alphabet): string {
  const bytes = data instanceof Uint8Array ? data : new Uint8Array(data);
  const url = alphabet === 'base64url';
  const direct = (bytes as NativeBase64).toBase64?.({ alphabet, omitPadding: url });
  if (direct !== undefined) return direct;
  let binary = '';
  for (let at = 0; at < bytes.length; at += SLICE) binary += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  const text = btoa(binary);
  return url ? text.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '') : text;
}

export function decodeBase64(text: string, alphabet: Alphabet): Uint8Array<ArrayBuffer> {
  if (typeof text !== 'string') throw new TypeError('base64 text expected');
  if (native.fromBase64) return native.fromBase64(text, { alphabet });
  let standard = text;
  if (alphabet === 'base64url') {
    if (/[+/]/.test(text)) throw new SyntaxError('not base64url');
    standard = text.replaceAll('-', '+').replaceAll('_', '/');
  }
  const binary = atob(standard);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

/** Base64url without the trailing "=". */
export const b64url = (bytes: Uint8Array | ArrayBuffer): string => encodeBase64(bytes, 'base64url');

/** Reads base64url with or without its "="; raises on anything else. */
export const fromB64url = (text: string): Uint8Array<ArrayBuffer> => decodeBase64(text, 'base64url');

export function hex(data: Uint8Array | ArrayBuffer): string {
  const bytes = data instanceof Uint8Array ? data : new Uint8Array(data);
  let text = '';
  for (const byte of bytes) text += byte.toString(16).padStart(2, '0');
  return text;
}

const encoder = new TextEncoder();

export const utf8 = (text: string): Uint8Array<ArrayBuffer> => encoder.encode(text);

export const randomBytes = (count: number): Uint8Array<ArrayBuffer> => crypto.getRandomValues(new Uint8Array(count));

/** SHA-256 of a text's UTF-8 bytes. */
export const sha256 = async (text: string): Promise<Uint8Array<ArrayBuffer>> =>
  new Uint8Array(await crypto.subtle.digest('SHA-256', utf8(text)));
