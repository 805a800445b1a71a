import type { HistoryArchive, SealedBackup } from '../transport/crypto.ts';
import type { App } from './store.ts';
import type { Account, BackupPayload, ImportCounts, VaultInfo } from './types.ts';

/** The key backup, sealed with a password. */
export function exportBackup(app: App, password: string): Promise<SealedBackup> {
  throw new Error('exportBackup: under construction');
}

/** All conversations, sealed with a password. */
export function exportHistory(
  app: App,
  password: string,
  options: { includeFiles?: boolean; maxBytes?: number } = {},
): Promise<HistoryArchive> {
  throw new Error('exportHistory: under construction');
}

/** Merges a history archive into this device. */
export function importHistory(
  app: App,
  archive: HistoryArchive,
  password: string,
  inviteCode = '',
  options: { effacer?: boolean } = {},
): Promise<ImportCounts> {
  throw new Error('importHistory: under construction');
}

/** Restores an account from its key backup or history archive. */
export function restoreBackup(
  app: App,
  backup: SealedBackup | HistoryArchive,
  password: string,
  inviteCode = '',
  options: { effacer?: boolean } = {},
): Promise<Account | ImportCounts> {
  throw new Error('restoreBackup: under construction');
}

/** Takes over an opened key backup. */
export function applyBackupPayload(app: App, payload: BackupPayload, options: { effacer?: boolean } = {}): Promise<Account> {
  throw new Error('applyBackupPayload: under construction');
}

/** Deposits the sealed key backup on the server. */
export function saveVault(app: App, password: string, options: { recoveryCode?: string } = {}): Promise<VaultInfo> {
  throw new Error('saveVault: under construction');
}

/** Fetches the sealed key backup with its recovery code. */
export function openVault(app: App, recoveryCode: string): Promise<{ blob?: SealedBackup }> {
  throw new Error('openVault: under construction');
}

/** Restores an account from the server's vault. */
export function restoreFromVault(
  app: App,
  recoveryCode: string,
  password: string,
  inviteCode = '',
  options: { effacer?: boolean } = {},
): Promise<Account | ImportCounts> {
  throw new Error('restoreFromVault: under construction');
}

/** What the server's vault holds of this account. */
export function vaultInfo(app: App): Promise<VaultInfo | null> {
  throw new Error('vaultInfo: under construction');
}

/** Empties the server's vault. */
export function deleteVault(app: App): Promise<unknown> {
  throw new Error('deleteVault: under construction');
}
