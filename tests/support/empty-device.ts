import { App } from '../../src/core/store/store.ts';
import type { Account } from '../../src/core/store/types.ts';
import { db, STORES } from '../../src/core/transport/db.ts';

/** The people of module tests that need no server: Ana, whose device it is, and those with whom she speaks. */
export const ANA = 'kl-AAAA-AAAA';
export const BEN = 'kl-BBBB-BBBB';
export const CLEO = 'kl-CCCC-CCCC';
export const DAN = 'kl-DDDD-DDDD';
export const EVE = 'kl-EEEE-EEEE';

/** The devices of the running test, and in `emptyDevice` those of the one before. */
const devices: App[] = [];

/** Ana's device after a reload. */
export function reloadedDevice(): App {
  const app = Object.assign(new App(), { me: { id: ANA, name: 'Ana' } as Account });
  app._diffuserVersMesAppareils = async () => 'delivered'; // it has no keys to seal a copy with
  devices.push(app);
  return app;
}

/** Ana's device with nothing on it. */
export async function emptyDevice(): Promise<App> {
  // What the test before has left under way is not written into the database of this one
  for (const app of devices.splice(0)) {
    app._persistChat = async () => {};
    app._appendMessage = async message => message;
    app._patchMessage = async () => null;
  }
  for (const store of Object.values(STORES)) await db.clear(store);
  return reloadedDevice();
}

/** As when the page is closed: the browser takes its locks away. */
export async function loseLocks(): Promise<void> {
  const { held = [] } = await navigator.locks.query();
  await Promise.all(held.map(({ name }) => navigator.locks.request(name!, { steal: true }, () => {})));
}
