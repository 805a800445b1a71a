import type { App } from './store.ts';
import type { EconomyState } from './types.ts';

/** The data-saving state now; never cached. */
export function etatEconomie(app: App): EconomyState {
  throw new Error('etatEconomie: under construction');
}

/** Whether data saving is on now. */
export function economieActif(app: App): boolean {
  throw new Error('economieActif: under construction');
}

/** Announces the data-saving state. */
export function _majEconomie(app: App): void {
  throw new Error('_majEconomie: under construction');
}

/** Watches what the data-saving state depends on; once per store. */
export function _surveillerEconomie(app: App): void {
  throw new Error('_surveillerEconomie: under construction');
}
