import type { App } from './store.ts';
import type { PurgeResult, StorageSummary } from './types.ts';

/** Deletes files that nothing refers to. */
export function purgeOrphanFiles(app: App, options: { minAgeMs?: number; dryRun?: boolean } = {}): Promise<PurgeResult> {
  throw new Error('purgeOrphanFiles: under construction');
}

/** What this device stores. */
export function storageInfo(app: App): Promise<StorageSummary> {
  throw new Error('storageInfo: under construction');
}

/** The silent maintenance after each connection. */
export function _entretienStockage(app: App): Promise<void> {
  throw new Error('_entretienStockage: under construction');
}

/** Measures the stored files. */
export function _mesurerFichiers(app: App): Promise<{ octets: number; nombre: number }> {
  throw new Error('_mesurerFichiers: under construction');
}

/** The files that messages and libraries need. */
export function _fichiersReferencees(app: App): Promise<Set<string>> {
  throw new Error('_fichiersReferencees: under construction');
}
