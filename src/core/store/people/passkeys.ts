/** Signing in with a passkey, which can also carry the account's keys. */
import type { PasskeyAdmission, PasskeyChallenge, PasskeyEnrolment, Passkeys } from '../../transport/answers.ts';
import type { PasskeyWrap } from '../../transport/crypto.ts';
import { answered } from '../../transport/net-traffic.ts';
import { creerPasskey, decryptWithPasskey, encryptWithPasskey, evaluerPrf, signerPasskey } from '../../transport/passkey.ts';
import type { UserId } from '../../transport/protocol.ts';
import { localAccount } from '../proprietaire.ts';
import type { App } from '../store.ts';
import type { BackupPayload, PasskeyEntry } from '../types.ts';
import { chargeUtileSauvegarde } from './sauvegarde.ts';

/**
 * Creates a passkey from the server's challenge and registers it, with the encrypted key backup
 * where the authenticator allows one. `wrap` in the result tells whether that backup went along.
 */
export async function enrollPasskey(
  app: App,
  { label = '' }: { label?: string } = {},
): Promise<{ passkeys: PasskeyEntry[]; wrap: boolean }> {
  localAccount(app);
  const post = async <T>(path: string, body: object) =>
    answered(await app._net().api<T>(path, { method: 'POST', body, token: app.token }));
  const enrolment = await post<PasskeyEnrolment>('/api/passkey/register/challenge', {});
  const { challenge, rpId, user, excludeCredentials } = enrolment;
  const created = await creerPasskey({ challenge, rpId, user, excludeCredentials: excludeCredentials ?? [] });
  const { credentialId, clientDataJSON, attestationObject, prf } = created;
  // Made before the registration, which carries it. A null here does not stop the enrolment.
  const wrap = prf ? await wrapKeys(app, credentialId, rpId) : null;
  const answer = await post<Passkeys>('/api/passkey/register', { challenge, clientDataJSON, attestationObject, label, wrap });
  // The boolean comes after the spread, so it wins over a field of the same name in the answer.
  return { ...answer, wrap: wrap !== null };
}

/** The key backup under the passkey's own secret; null when the authenticator gives none, and the passkey then only signs in. */
async function wrapKeys(app: App, credentialId: string, rpId: string): Promise<PasskeyWrap | null> {
  try {
    const secret = await evaluerPrf({ credentialId, rpId });
    // Without a secret the backup is not even put together, and the null is passed on.
    return secret && (await encryptWithPasskey(secret, await chargeUtileSauvegarde(app)));
  } catch (error) {
    console.warn('[kelvo] PRF indisponible à l’enrôlement', (error as Error).message);
    return null;
  }
}

/**
 * A null answer counts as an empty list.
 */
export async function listPasskeys(app: App): Promise<PasskeyEntry[]> {
  const answer = await app._net().api<Passkeys | null>('/api/passkey', { token: app.token });
  return answer?.passkeys ?? [];
}

export async function removePasskey(app: App, credentialId: string): Promise<Passkeys> {
  const request = { method: 'POST', body: { credentialId }, token: app.token };
  return answered(await app._net().api<Passkeys>('/api/passkey/remove', request));
}

/**
 * Signs in without a token and gets one for the account that the passkey belongs to. `payload` is
 * null when the server holds no backup, the authenticator gave no secret, or the backup did not
 * open; the sign-in holds all the same.
 */
export async function loginWithPasskey(app: App): Promise<{ id: UserId; payload: BackupPayload | null }> {
  const post = async <T>(path: string, body: object) => answered(await app._net().api<T>(path, { method: 'POST', body }));
  const { challenge, rpId } = await post<PasskeyChallenge>('/api/passkey/assert/challenge', {});
  // The secret is split off here so that the spread below does not send it to the server, which
  // holds the backup it opens.
  const { prf, ...signed } = await signerPasskey({ challenge, rpId });
  const { id, token, passkey } = await post<PasskeyAdmission>('/api/passkey/assert', {
    challenge,
    ...signed,
    deviceId: app.device?.id,
    deviceKey: app.device?.key,
  });
  app.token = token; // in memory alone: on disk there may be another account, or none
  return { id, payload: passkey?.wrap && prf ? await unwrapKeys(prf, passkey.wrap) : null };
}

async function unwrapKeys(secret: Uint8Array, wrap: PasskeyWrap): Promise<BackupPayload | null> {
  try {
    // The await is needed: a promise returned as it is would reject outside this try, and the
    // whole sign-in would fail with it.
    return await decryptWithPasskey(secret, wrap);
  } catch (error) {
    console.warn('[kelvo] enveloppe de passkey illisible', (error as Error).message);
    return null;
  }
}
