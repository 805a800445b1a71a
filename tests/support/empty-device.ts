import { App } from '../../src/core/store/store.ts';
import type { Account } from '../../src/core/store/types.ts';
import { db, STORES } from '../../src/core/transport/db.ts';

/** The people of module tests that need no server: Ana, whose device it is, and those with whom she speaks. */
export const ANA = 'kl-AAAA-AAAA';
export const BEN = 'kl-BBBB-BBBB';
export const CLEO = 'kl-CCCC-CCCC';
export const DAN = 'kl-DDDD-DDDD';
export const EVE = 'kl-EEEE-EEEE';

/** Ana's device after a reload. */
export const reloadedDevice = (): App => Object.assign(new App(), { me: { id: ANA, name: 'Ana' } as Account });

/** Ana's device with nothing on it. */
export async function emptyDevice(): Promise<App> {
  for (const store of Object.values(STORES)) await db.clear(store);
  return reloadedDevice();
}
