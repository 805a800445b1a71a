import type { App } from './store.ts';
import type { DirectoryProfile } from './types.ts';

/** Reserves a public handle, in place of the former one. */
export function reserverPoignee(app: App, valeur: string): Promise<string> {
  throw new Error('reserverPoignee: under construction');
}

/** Gives the public handle back. */
export function libererPoignee(app: App): Promise<true> {
  throw new Error('libererPoignee: under construction');
}

/** The public account that holds a handle. */
export function resoudrePoignee(app: App, valeur: string): Promise<DirectoryProfile> {
  throw new Error('resoudrePoignee: under construction');
}
