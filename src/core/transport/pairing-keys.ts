/**
 * How two devices that are being linked know that nobody stands between them. One shows a code, which names its key and so settles it;
 * the other reads the code with its camera, sends a key of its own, and only then is told the first one. Both now have a secret that
 * nobody else has, and the same six digits: nobody could choose a key for them, since each was settled before the other was known.
 * The device that has read the code shows the digits, and the one that showed the code asks for them.
 */
import { b64url, fromB64url, sha256 } from './octets.ts';
import { newPairingSecret } from './seal.ts';

const AGREEMENT = { name: 'ECDH', namedCurve: 'P-256' };
// Never changed, like the other labels
const SECRET_PREFIX = 'kelvo/pair-secret/v1:';
const DIGITS_PREFIX = 'kelvo/pair-digits/v1:';
const DIGITS = 6;

/** Made for one pairing alone. As text they outlive a page that is loaded anew. */
export interface PairingKeys {
  publicKey: string;
  privateKey: JsonWebKey;
}

export interface Accord {
  /** Seals the archive. */
  secret: string;
  chiffres: string;
}

export async function newPairingKeys(): Promise<PairingKeys> {
  const { publicKey, privateKey } = await crypto.subtle.generateKey(AGREEMENT, true, ['deriveBits']);
  return {
    publicKey: b64url(await crypto.subtle.exportKey('raw', publicKey)),
    privateKey: await crypto.subtle.exportKey('jwk', privateKey),
  };
}

const digest = async (text: string) => b64url(await sha256(text));

/** What a new device proves itself with to the server, which learns its key only when the other device has settled its own. */
export const ticketOf = ({ publicKey }: Pick<PairingKeys, 'publicKey'>): Promise<string> => digest(publicKey);

const markOfKey = async (publicKey: string) => (await digest(await ticketOf({ publicKey }))).slice(0, 21);

/** What a device shows: a pairing secret that ends with the mark of its key. */
export const newShownSecret = async ({ publicKey }: PairingKeys): Promise<string> =>
  newPairingSecret() + (await markOfKey(publicKey));

/** The mark in a shown secret; earlier versions have none. */
export const markOf = (secret: string): string | undefined => /^[\w-]{43}([\w-]{21})$/.exec(secret.trim())?.[1];

/** What this device and the other have in common; null when the other's key is none, or not that of the device that shows the secret. */
export async function agree(keys: PairingKeys, other: string, secret: string, isShownHere: boolean): Promise<Accord | null> {
  if (!isShownHere && (await markOfKey(other)) !== markOf(secret)) return null;
  const publicKey = await crypto.subtle.importKey('raw', fromB64url(other), AGREEMENT, false, []).catch(() => null);
  if (!publicKey) return null;
  const privateKey = await crypto.subtle.importKey('jwk', keys.privateKey, AGREEMENT, false, ['deriveBits']);
  const shared = await crypto.subtle.deriveBits({ name: 'ECDH', public: publicKey }, privateKey, 256);
  const exchange = [secret.trim(), ...(isShownHere ? [keys.publicKey, other] : [other, keys.publicKey])].join('.');
  const { buffer } = await sha256(DIGITS_PREFIX + exchange);
  return {
    secret: await digest(`${SECRET_PREFIX}${exchange}.${b64url(shared)}`),
    chiffres: String(new DataView(buffer).getUint32(0) % 10 ** DIGITS).padStart(DIGITS, '0'),
  };
}
