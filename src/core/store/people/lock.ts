/** The code that opens the application on this device. Only a salted digest of it is kept, in the settings. */
import { b64ToBytes, bytesToB64 } from '../../transport/protocol.ts';
import type { App } from '../store.ts';

export const PIN_LENGTH = 4;
const ITERATIONS = 200_000;
const DIGEST_BITS = 256;
const SALT_BYTES = 16;

/** The digest of a code; both texts are base64. */
export async function derivePin(pin: string, salt: string): Promise<string> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(pin), 'PBKDF2', false, ['deriveBits']);
  const method = { name: 'PBKDF2', hash: 'SHA-256', salt: b64ToBytes(salt), iterations: ITERATIONS };
  return bytesToB64(await crypto.subtle.deriveBits(method, key, DIGEST_BITS));
}

export const lockEnabled = ({ settings }: App): boolean => !!settings.appLockHash && !!settings.appLockSalt;

/** Whether this is the code; any is where none is set. */
export async function verifyPin(app: App, pin: string): Promise<boolean> {
  const { appLockHash, appLockSalt } = app.settings;
  if (!appLockHash || !appLockSalt) return true;
  return isSame(await derivePin(pin, appLockSalt), appLockHash);
}

/** Takes as long for texts that differ early as for those that differ late. */
function isSame(one: string, other: string): boolean {
  if (one.length !== other.length) return false;
  let difference = 0;
  for (let at = 0; at < one.length; at++) difference |= one.charCodeAt(at) ^ other.charCodeAt(at);
  return difference === 0;
}

export async function setPin(app: App, pin: string): Promise<void> {
  const appLockSalt = bytesToB64(crypto.getRandomValues(new Uint8Array(SALT_BYTES)));
  await app.saveSettings({ appLockSalt, appLockHash: await derivePin(pin, appLockSalt), appLock: true });
}

export const clearPin = (app: App): Promise<void> => app.saveSettings({ appLockSalt: null, appLockHash: null, appLock: false });
