/** The key backup that the server keeps, which it cannot open. */
import type { OwnAccount } from '../../transport/answers.ts';
import { type HistoryArchive, recoveryHash, type SealedBackup } from '../../transport/crypto.ts';
import { answered } from '../../transport/net-traffic.ts';
import type { App } from '../store.ts';
import type { Account, ImportCounts, VaultInfo } from '../types.ts';

export const PASSWORD_MIN = 8;

export async function saveVault(
  app: App,
  password: string,
  { recoveryCode = '' }: { recoveryCode?: string } = {},
): Promise<VaultInfo> {
  // Checked before the export, so a short password seals and sends nothing: 7 characters throw, 8
  // pass.
  if (typeof password !== 'string' || password.length < PASSWORD_MIN) throw new Error('mot de passe trop court');
  const blob = await app.exportBackup(password);
  // Without a new code, the one that the server knows stays valid.
  const body = recoveryCode ? { blob, recoveryHash: await recoveryHash(recoveryCode) } : { blob };
  return answered(await app._net().api('/api/vault', { method: 'PUT', body, token: app.token }));
}

/**
 * Goes without a token, since whoever restores may not be signed in on this device: the hash of
 * the recovery code stands in for it, and the code itself is not sent.
 */
export async function openVault(app: App, recoveryCode: string): Promise<{ blob?: SealedBackup }> {
  const body = { recoveryHash: await recoveryHash(recoveryCode) };
  return app._net().api('/api/vault/open', { method: 'POST', body });
}

/**
 * Needs two secrets: the recovery code fetches the sealed blob, the password opens it. An empty
 * vault throws before `restoreBackup` is called. `effacer` is passed on as the consent to erase
 * another account's records here.
 */
export async function restoreFromVault(
  app: App,
  recoveryCode: string,
  password: string,
  inviteCode = '',
  options: { effacer?: boolean } = {},
): Promise<Account | ImportCounts> {
  const vault = await app.openVault(recoveryCode);
  if (!vault?.blob) throw new Error('coffre vide');
  return app.restoreBackup(vault.blob as SealedBackup | HistoryArchive, password, inviteCode, options);
}

/**
 * `null` covers both no answer and an account without a vault; a caller cannot tell them apart.
 */
export async function vaultInfo(app: App): Promise<VaultInfo | null> {
  const profile = await app._net().api<OwnAccount | null>('/api/me', { token: app.token });
  return profile?.vault ?? null;
}

export async function deleteVault(app: App): Promise<unknown> {
  return answered(await app._net().api('/api/vault/delete', { method: 'POST', body: {}, token: app.token }));
}

/**
 * Fetches by the session's token instead of a recovery code; what comes back is still sealed.
 */
export async function vaultAuthentifie(app: App): Promise<SealedBackup | null> {
  const answer = await app._net().api<{ blob?: SealedBackup } | null>('/api/vault', { token: app.token });
  return answer?.blob ?? null;
}
