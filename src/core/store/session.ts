import { noterProprietaire } from '../account/proprietaire.ts';
import { chargeUtileSauvegarde } from '../account/sauvegarde.ts';
import type { PasskeyWrap, SealedBackup } from '../transport/crypto.ts';
import { db } from '../transport/db.ts';
import {
  creerPasskey,
  decryptWithPasskey,
  encryptWithPasskey,
  evaluerPrf,
  passkeySupport,
  signerPasskey,
} from '../transport/passkey.ts';
import type { UserId } from '../transport/protocol.ts';
import { reponse } from './account.ts';
import { Courrier } from './courrier.ts';
import type { App } from './store.ts';
import type { BackupPayload, LinkedDevice, PasskeyEntry, Settings } from './types.ts';

export { passkeySupport as passkeyDisponible };

/** Makes a passkey for this account. */
export async function enrollPasskey(
  app: App,
  { label = '' }: { label?: string } = {},
): Promise<{ passkeys: PasskeyEntry[]; wrap: boolean }> {
  if (!app.me) throw new Error('aucun compte local');
  const post = (path: string, body: object) => app._net().api(path, { method: 'POST', body, token: app.token });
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

/** The account's passkeys. */
export async function listPasskeys(app: App): Promise<PasskeyEntry[]> {
  const answer = await app._net().api('/api/passkey', { token: app.token });
  return answer?.passkeys ?? [];
}

/** Removes a passkey. */
export function removePasskey(app: App, credentialId: string): Promise<{ passkeys?: PasskeyEntry[] }> {
  return app._net().api('/api/passkey/remove', { method: 'POST', body: { credentialId }, token: app.token });
}

/** Signs in with a passkey and opens its key backup. */
export async function loginWithPasskey(app: App): Promise<{ id: UserId; payload: BackupPayload | null }> {
  const post = (path: string, body: object) => app._net().api(path, { method: 'POST', body });
  const { challenge, rpId } = await post('/api/passkey/assert/challenge', {});
  const { prf, ...signed } = await signerPasskey({ challenge, rpId });
  const { id, token, passkey } = await post('/api/passkey/assert', { challenge, ...signed });
  await db.kvSet('token', token);
  app.token = token;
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

/** The vault's content, read with the account token. */
export async function vaultAuthentifie(app: App): Promise<SealedBackup | null> {
  const answer = await app._net().api('/api/vault', { token: app.token });
  return answer?.blob ?? null;
}

/** The account's devices. */
export async function listDevices(app: App): Promise<LinkedDevice[]> {
  const answer = await app._net().api('/api/me/devices', { token: app.token });
  return answer?.devices ?? [];
}

/** The server has refused all tokens so far and gives this device the next one. */
async function adoptToken(app: App, token: string): Promise<void> {
  app.token = token;
  if (app.net) app.net.token = token;
  await db.kvSet('token', token);
}

/** Signs a device out. */
export async function removeDevice(app: App, deviceId: string): Promise<{ token?: string; devices?: LinkedDevice[] }> {
  const body = { deviceId };
  const answer = await app._net().api('/api/me/devices/remove', { method: 'POST', body, token: app.token });
  if (answer?.token) {
    await adoptToken(app, answer.token);
    app.net?._reconnectNow('appareil retiré');
  }
  return answer;
}

/** Signs all other devices out. */
export async function revokeOtherDevices(app: App): Promise<{ token?: string }> {
  const answer = await app._net().api('/api/me/revoke-tokens', { method: 'POST', body: {} });
  if (answer?.token) await adoptToken(app, answer.token);
  app._toast('success', 'tokens-revoked');
  return answer;
}

/** Ends every link of the account; a later connection builds them again. */
function closeLinks(app: App): void {
  app._stopDeliveryWatch();
  app.net?.disconnect();
  app.peers?.closeAll();
  app.net = null;
  app.peers = null;
  app.transfers = null;
  app._transfersWired = false;
  app._bindingSynced = false;
  app._keysRefreshedAt = 0;
}

function signedOut(app: App): void {
  app.status = 'unauthenticated';
  app._announce('state');
}

/** Forgets the account here; its data stay on the device. */
export async function logout(app: App): Promise<void> {
  const { me } = app;
  closeLinks(app);
  app.me = null;
  app.token = null;
  if (me) await noterProprietaire(me.identity.sign.public);
  await db.kvDel('identity');
  await db.kvDel('token');
  signedOut(app);
}

/** The settings that do not speak for an account: neither its notifications nor the lock of the person who leaves. */
function withoutAccount(settings: Settings): Settings {
  const kept = Object.entries(settings).filter(([key]) => key !== 'push' && !key.startsWith('appLock'));
  return Object.fromEntries(kept) as unknown as Settings;
}

/** Erases everything on this device. */
export async function wipeAll(app: App): Promise<void> {
  closeLinks(app);
  await db.wipe();
  const { contacts, chats, messages, presence, typing, _groupesEffaces } = app;
  for (const records of [contacts, chats, messages, presence, typing, _groupesEffaces]) records.clear();
  Object.assign(app, {
    me: null,
    token: null,
    terms: null,
    settings: withoutAccount(app.settings),
    pendingInviteCode: '',
    mailboxSeq: 0,
    outboxCount: 0,
    envelopeDrops: [],
    activeChatId: null,
    pendingCallIntent: null,
    _octetsFichiers: 0,
    _courrier: new Courrier(),
  } satisfies Partial<App>);
  signedOut(app);
}

/** Deletes the account on the server, then everything here. */
export async function deleteAccount(app: App): Promise<true> {
  if (!app.me) throw new Error('aucun compte local');
  // The server first: when it fails, nothing here is lost and nobody believes the account gone.
  reponse(await app._net().api('/api/account/delete', { method: 'POST', body: { confirm: app.me.id } }));
  await app.wipeAll();
  app._toast('success', 'account-deleted');
  return true;
}
