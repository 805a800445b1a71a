/** Signing in with a passkey, which can also carry the account's keys. */
import type { PasskeyWrap } from '../../transport/crypto.ts';
import { answered } from '../../transport/net-traffic.ts';
import { creerPasskey, decryptWithPasskey, encryptWithPasskey, evaluerPrf, signerPasskey } from '../../transport/passkey.ts';
import type { UserId } from '../../transport/protocol.ts';
import { localAccount } from '../proprietaire.ts';
import type { App } from '../store.ts';
import type { BackupPayload, PasskeyEntry } from '../types.ts';
import { chargeUtileSauvegarde } from './sauvegarde.ts';

export async function enrollPasskey(
  app: App,
  { label = '' }: { label?: string } = {},
): Promise<{ passkeys: PasskeyEntry[]; wrap: boolean }> {
  localAccount(app);
  const post = async (path: string, body: object) =>
    answered(await app._net().api(path, { method: 'POST', body, token: app.token }));
  const { challenge, rpId, user, excludeCredentials } = await post('/api/passkey/register/challenge', {});
  const created = await creerPasskey({ challenge, rpId, user, excludeCredentials: excludeCredentials ?? [] });
  const { credentialId, clientDataJSON, attestationObject, prf } = created;
  const wrap = prf ? await wrapKeys(app, credentialId, rpId) : null;
  const answer = await post('/api/passkey/register', { challenge, clientDataJSON, attestationObject, label, wrap });
  return { ...answer, wrap: wrap !== null };
}

/** The key backup under the passkey's own secret; null when the authenticator gives none, and the passkey then only signs in. */
async function wrapKeys(app: App, credentialId: string, rpId: string): Promise<PasskeyWrap | null> {
  try {
    const secret = await evaluerPrf({ credentialId, rpId });
    return secret && (await encryptWithPasskey(secret, await chargeUtileSauvegarde(app)));
  } catch (error) {
    console.warn('[kelvo] PRF indisponible à l’enrôlement', (error as Error).message);
    return null;
  }
}

export async function listPasskeys(app: App): Promise<PasskeyEntry[]> {
  const answer = await app._net().api('/api/passkey', { token: app.token });
  return answer?.passkeys ?? [];
}

export async function removePasskey(app: App, credentialId: string): Promise<{ passkeys?: PasskeyEntry[] }> {
  return answered(await app._net().api('/api/passkey/remove', { method: 'POST', body: { credentialId }, token: app.token }));
}

export async function loginWithPasskey(app: App): Promise<{ id: UserId; payload: BackupPayload | null }> {
  const post = async (path: string, body: object) => answered(await app._net().api(path, { method: 'POST', body }));
  const { challenge, rpId } = await post('/api/passkey/assert/challenge', {});
  const { prf, ...signed } = await signerPasskey({ challenge, rpId });
  const { id, token, passkey } = await post('/api/passkey/assert', { challenge, ...signed });
  app.token = token; // in memory alone: on disk there may be another account, or none
  return { id, payload: passkey?.wrap && prf ? await unwrapKeys(prf, passkey.wrap) : null };
}

async function unwrapKeys(secret: Uint8Array, wrap: PasskeyWrap): Promise<BackupPayload | null> {
  try {
    return await decryptWithPasskey(secret, wrap);
  } catch (error) {
    console.warn('[kelvo] enveloppe de passkey illisible', (error as Error).message);
    return null;
  }
}
