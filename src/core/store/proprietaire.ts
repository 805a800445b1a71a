/**
 * Whose records this device keeps. Signing out leaves them, so that the same account finds everything again; another account
 * must neither see them nor carry them into its backups. The signing key names the owner: the server may change an id.
 */
import { keyThumbprint, type PublicJwk } from '../transport/crypto.ts';
import { db, STORES } from '../transport/db.ts';
import type { App } from './store.ts';
import type { Account } from './types.ts';

const OWNER = 'proprietaire';
/** What belongs to the device and not to an account. */
const OF_THE_DEVICE = ['deviceId', 'deviceNom', 'deviceKey'];

/** The account that is signed in. */
export function localAccount(app: App): Account {
  if (!app.me) throw new Error('aucun compte local');
  return app.me;
}

export async function rememberOwner(signPub: PublicJwk): Promise<void> {
  await db.kvSet(OWNER, await keyThumbprint(signPub));
}

/**
 * Whether another account's records have to go before the account of this key (null: a new account) can live here.
 * Fails with "autre_compte" until the person has agreed to it.
 */
export async function mustErase(app: App, signPub: PublicJwk | null, effacer = false): Promise<boolean> {
  const owner = app.me ? await keyThumbprint(app.me.identity.sign.public) : await db.kvGet<string>(OWNER);
  if (!owner || (signPub && (await keyThumbprint(signPub)) === owner)) return false;
  if (effacer) return true;
  throw Object.assign(new Error('cet appareil garde les données d’un autre compte'), { code: 'autre_compte' });
}

/** Erases the former account's records, on disk and in memory. */
export async function eraseFormerAccount(app: App): Promise<void> {
  const appareil = await Promise.all(OF_THE_DEVICE.map(async k => ({ k, v: await db.kvGet(k) })));
  await app.wipeAll();
  await db.putMany(
    STORES.KV,
    appareil.filter(({ v }) => v),
  );
  await app.saveSettings({});
}
