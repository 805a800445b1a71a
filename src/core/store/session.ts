import type { SealedBackup } from '../transport/crypto.ts';
import type { UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { BackupPayload, LinkedDevice, PasskeyEntry } from './types.ts';

/** Whether passkeys can be used here. */
export function passkeyDisponible(app: App): boolean {
  throw new Error('passkeyDisponible: under construction');
}

/** Makes a passkey for this account. */
export function enrollPasskey(app: App, options: { label?: string } = {}): Promise<{ passkeys: PasskeyEntry[]; wrap: boolean }> {
  throw new Error('enrollPasskey: under construction');
}

/** The account's passkeys. */
export function listPasskeys(app: App): Promise<PasskeyEntry[]> {
  throw new Error('listPasskeys: under construction');
}

/** Removes a passkey. */
export function removePasskey(app: App, credentialId: string): Promise<{ passkeys?: PasskeyEntry[] }> {
  throw new Error('removePasskey: under construction');
}

/** Signs in with a passkey and opens its key backup. */
export function loginWithPasskey(app: App): Promise<{ id: UserId; payload: BackupPayload | null }> {
  throw new Error('loginWithPasskey: under construction');
}

/** The vault's content, read with the account token. */
export function vaultAuthentifie(app: App): Promise<SealedBackup | null> {
  throw new Error('vaultAuthentifie: under construction');
}

/** The account's devices. */
export function listDevices(app: App): Promise<LinkedDevice[]> {
  throw new Error('listDevices: under construction');
}

/** Signs a device out. */
export function removeDevice(app: App, deviceId: string): Promise<{ token?: string; devices?: LinkedDevice[] }> {
  throw new Error('removeDevice: under construction');
}

/** Signs all other devices out. */
export function revokeOtherDevices(app: App): Promise<{ token?: string }> {
  throw new Error('revokeOtherDevices: under construction');
}

/** Forgets the account here; its data stay on the device. */
export function logout(app: App): Promise<void> {
  throw new Error('logout: under construction');
}

/** Erases everything on this device. */
export function wipeAll(app: App): Promise<void> {
  throw new Error('wipeAll: under construction');
}

/** Deletes the account on the server, then everything here. */
export function deleteAccount(app: App): Promise<true> {
  throw new Error('deleteAccount: under construction');
}
