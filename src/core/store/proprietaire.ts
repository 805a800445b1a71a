/**
 * Whose records this device keeps. Signing out leaves them, so that the same account finds everything again; another account
 * must neither see them nor carry them into its backups. The signing key names the owner: the server may change an id.
 */

import { keyThumbprint, type PublicJwk } from '../transport/crypto.ts';
import { db, STORES } from '../transport/db.ts';
import type { App } from './store.ts';
import type { Account } from './types.ts';

const PROPRIETAIRE = 'proprietaire';
/** What belongs to the device and not to an account. */
const APPAREIL = ['deviceId', 'deviceNom'];

/** The account that is signed in. */
export function compteLocal(app: App): Account {
  if (!app.me) throw new Error('aucun compte local');
  return app.me;
}

export async function noterProprietaire(signPub: PublicJwk): Promise<void> {
  await db.kvSet(PROPRIETAIRE, await keyThumbprint(signPub));
}

/**
 * Whether another account's records have to go before the account of this key (null: a new account) can live here.
 * Fails with "autre_compte" until the person has agreed to it.
 */
export async function doitEffacer(app: App, signPub: PublicJwk | null, effacer = false): Promise<boolean> {
  const proprietaire = app.me ? await keyThumbprint(app.me.identity.sign.public) : await db.kvGet<string>(PROPRIETAIRE);
  if (!proprietaire || (signPub && (await keyThumbprint(signPub)) === proprietaire)) return false;
  if (effacer) return true;
  throw Object.assign(new Error('cet appareil garde les données d’un autre compte'), { code: 'autre_compte' });
}

/** Erases the former account's records, on disk and in memory. */
export async function effacerAncienCompte(app: App): Promise<void> {
  const appareil = await Promise.all(APPAREIL.map(async k => ({ k, v: await db.kvGet(k) })));
  await app.wipeAll();
  await db.putMany(
    STORES.KV,
    appareil.filter(({ v }) => v),
  );
  await app.saveSettings({});
}
