/**
 * The account itself: made, signed into, made again after the server has lost it, and deleted; with the terms that it has
 * accepted.
 */

import { consentementAJour as isSameVersion, LEGAL_VERSION } from '../../account/legal.ts';
import { nouvelAppareil } from '../../native/device.ts';
import type { Admission, Conditions, OwnAccount } from '../../transport/answers.ts';
import { generateIdentity, type IdentityKeys, keyThumbprint, REGISTRATION_PREFIX, sign } from '../../transport/crypto.ts';
import { db, STORES } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered } from '../../transport/net-traffic.ts';
import { canonicalId, type UserId } from '../../transport/protocol.ts';
import { eraseFormerAccount, localAccount, mustErase } from '../proprietaire.ts';
import type { App } from '../store.ts';
import type { Account, NewAccount, ServerConfig, TermsAcceptance } from '../types.ts';
import { bindingProof } from './keys.ts';

/** Whatever the signing key vouches for begins so, reports as JSON: no server may have it signed as a challenge. */
const RESERVED = /^(kelvo\/|\s*\{)/;

async function register(app: App, identity: IdentityKeys, fields: object): Promise<Admission> {
  const { sign: signing, ecdh } = identity;
  const [ecdhProof, proof] = await Promise.all([
    bindingProof(identity),
    keyThumbprint(signing.public).then(thumbprint => sign(signing.private, REGISTRATION_PREFIX + thumbprint)),
  ]);
  const body = {
    ...fields,
    signPub: signing.public,
    ecdhPub: ecdh.public,
    ecdhProof,
    proof,
    deviceId: app.device?.id,
    deviceKey: app.device?.key,
  };
  const answer = answered(await app._net().api<Admission>('/api/accounts', { method: 'POST', body }));
  // An account stored without its id is not found again, nor are its keys.
  if (canonicalId(answer.id) !== answer.id) throw new Error('réponse du serveur illisible');
  return answer;
}

/** The position in a new mailbox, which numbers from 1 again. */
const newMailbox = (id: UserId) => [
  { k: 'mailboxSeq', v: 0 },
  { k: 'mailboxCompte', v: id },
];

/** Changes the own account, in memory and on disk; there only while it is the one: another page may have signed out. */
export async function changeAccount(app: App, patch: Partial<Account>): Promise<void> {
  if (!app.me) return;
  const me = { ...app.me, ...patch };
  app.me = me;
  const isSame = (kept?: Account) => kept?.identity.sign.public.x === me.identity.sign.public.x;
  await db.kvChange<Account | undefined>('identity', undefined, kept => (isSame(kept) ? me : undefined));
}

export async function createAccount(
  app: App,
  { name, avatar = null, bio = '', inviteCode = '', age18 = null, termsVersion = LEGAL_VERSION, effacer }: NewAccount,
): Promise<Account> {
  const otherAccount = await mustErase(app, null, effacer);
  const identity = await generateIdentity();
  const answer = await register(app, identity, { name, avatar, bio, inviteCode, age18, termsVersion });
  if (otherAccount) await eraseFormerAccount(app);

  const { id, token, profile } = answer;
  const terms = answer.terms ?? { version: termsVersion, acceptedAt: Date.now() };
  const me: Account = {
    id,
    name: profile?.name ?? name,
    avatar: profile?.avatar ?? avatar,
    bio: profile?.bio ?? bio,
    identity,
    createdAt: profile?.createdAt ?? Date.now(),
    terms,
  };
  // A server that has lost its data asks for the code again, when nobody is there to type it
  const kept = { identity: me, token, inviteCode };
  await db.putMany(STORES.KV, [...Object.entries(kept).map(([k, v]) => ({ k, v })), ...newMailbox(id)]);
  Object.assign(app, { me, token, terms, mailboxSeq: 0, status: 'idle', pendingInviteCode: inviteCode } satisfies Partial<App>);
  app._announce('state');
  return me;
}

type Keys = Pick<Account, 'id' | 'identity'>;

async function proveKeys(app: App, { id, identity }: Keys): Promise<Pick<Admission, 'token' | 'profile'>> {
  const { nonce } = answered(await app._net().api<{ nonce: string }>('/api/auth/challenge', { method: 'POST', body: { id } }));
  if (typeof nonce !== 'string' || RESERVED.test(nonce)) throw new Error('défi du serveur refusé');
  const signature = await sign(identity.sign.private, nonce);
  const body = { nonce, signature, deviceId: app.device?.id, deviceKey: app.device?.key };
  return answered(await app._net().api<Pick<Admission, 'token' | 'profile'>>('/api/auth/verify', { method: 'POST', body }));
}

/** Has the server let in whoever brings these keys, as the next login will: another account's records go for it. */
export async function requireOpening(app: App, account: Keys & Partial<Account>): Promise<void> {
  try {
    await proveKeys(app, account);
  } catch (error) {
    const { status, message } = error as ApiError;
    if (status === 404) await registerAnew(app, account);
    else if (message !== 'device_removed') throw error;
  }
}

export async function login(app: App): Promise<string> {
  const me = localAccount(app);
  try {
    return await admit(app, me, await proveKeys(app, me));
  } catch (error) {
    const { status, message } = error as ApiError;
    if (status === 404) return recreate(app, me);
    if (message !== 'device_removed' || app.token || app.accessEnded) throw error;
    // Removed while nobody was signed in: whoever has brought the keys back has made it a new device.
    await app._giveUpWaiting();
    app.device = await nouvelAppareil(app.device);
    return login(app);
  }
}

/** Takes over the token and the profile, if the account is still the one that asked for them. */
async function admit(app: App, me: Account, { token, profile }: Pick<Admission, 'token' | 'profile'>): Promise<string> {
  requireSame(app, me);
  await db.kvSet('token', token);
  app.token = token;
  if (profile) await app._applyProfile(profile);
  return token;
}

function requireSame(app: App, me: Account): void {
  if (app.me?.identity.sign.public.x !== me.identity.sign.public.x) throw new Error('aucun compte local');
}

function registerAnew(app: App, { name, avatar, bio, identity }: Keys & Partial<Account>): Promise<Admission> {
  const inviteCode = app.pendingInviteCode || '';
  return register(app, identity, { name, avatar, bio, inviteCode, termsVersion: LEGAL_VERSION });
}

/** The server has lost its data: the same keys open the account again, perhaps under another id. */
async function recreate(app: App, me: Account): Promise<string> {
  const answer = await registerAnew(app, me);
  requireSame(app, me);
  if (answer.id !== me.id) {
    // The server refuses every envelope whose sender is not the account that sends it.
    await changeAccount(app, { id: answer.id });
    app.recreatedFrom = me.id;
  }
  app.mailboxSeq = 0;
  await db.putMany(STORES.KV, newMailbox(answer.id));
  const token = await admit(app, me, answer);
  app._announce('state');
  return token;
}

export async function chargerLegal(app: App): Promise<{ legal: ServerConfig['legal'] | null; terms: TermsAcceptance | null }> {
  const { me } = app;
  const answer = answered(await app._net().api<OwnAccount>('/api/me', { token: app.token }));
  const legal = answer.legal ?? null;
  const terms = answer.terms ?? null;
  Object.assign(app, { legal, terms });
  const isCurrent = app.me === me; // else the profile that was taken up meanwhile is newer
  if (app.me && terms) app.me = { ...app.me, terms };
  if (isCurrent) await app._applyProfile(answer);
  app._announce('legal', { legal, terms });
  return { legal, terms };
}

export async function accepterConditions(
  app: App,
  version: string = app.legal?.termsVersion || LEGAL_VERSION,
): Promise<TermsAcceptance> {
  const request = { method: 'POST', body: { version }, token: app.token };
  const answer = answered(await app._net().api<Conditions>('/api/me/terms', request));
  const terms: TermsAcceptance = answer.terms ?? { version, acceptedAt: Date.now() };
  app.legal = answer.legal ?? app.legal;
  app.terms = terms;
  if (app.me) app.me = { ...app.me, terms };
  app._announce('legal', { legal: app.legal, terms });
  return terms;
}

export function consentementAJour(app: App): boolean {
  return isSameVersion(app.terms, app.legal?.termsVersion || LEGAL_VERSION);
}

export async function deleteAccount(app: App): Promise<true> {
  const { id } = localAccount(app);
  // The server first: when it fails, nothing here is lost and nobody believes the account gone.
  const isGone = app.accessEnded === 'account_deleted'; // the first answer got lost, or another device was quicker
  if (!isGone) answered(await app._net().api('/api/account/delete', { method: 'POST', body: { confirm: id } }));
  await app.wipeAll();
  app._toast('success', 'account-deleted');
  return true;
}
