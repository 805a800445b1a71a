/** Finding people by their id, with the keys that a message to them is sealed with. */
import type { PublicJwk } from '../../transport/crypto.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered } from '../../transport/net-traffic.ts';
import type { UserId } from '../../transport/protocol.ts';
import { etatLiaison } from '../../transport/trust.ts';
import type { App } from '../store.ts';
import type { Contact, DirectoryProfile } from '../types.ts';
import { canonicalUserId } from './contacts.ts';
import { presentation } from './profiles.ts';

const DIRECTORY_PAUSE = 60_000;

export type ContactWithKeys = Contact & { ecdhPub: PublicJwk };

export async function lookup(app: App, id: string): Promise<DirectoryProfile> {
  const wanted = id.trim();
  const path = `/api/directory/${encodeURIComponent(wanted)}`;
  const { profile } = answered(await app._net().api<{ profile: DirectoryProfile }>(path));
  // An answer about somebody else would put its keys in the place of that person's.
  if (profile.id !== canonicalUserId(wanted)) throw new Error('réponse du serveur illisible');
  return profile;
}

/** A contact's record as the directory presents the person. */
export async function directoryEntry(profile: DirectoryProfile): Promise<ContactWithKeys> {
  const { id, handle = null, signPub, ecdhPub, ecdhProof = null } = profile;
  const shown = presentation(profile, { id, name: '', avatar: null });
  return { id, ...shown, handle, signPub, ecdhPub, ecdhProof, binding: await etatLiaison(profile) };
}

/** Keeps the keys of someone whom the user need not have added: a group member, for instance. */
export async function keepProfile(app: App, profile: DirectoryProfile, added: Partial<Contact> = {}): Promise<ContactWithKeys> {
  const entry = await directoryEntry(profile);
  const held = app.findContact(entry.id);
  // A record that has come by its keys while the directory was asked keeps them: the user may have checked them.
  const contact = { ...(held?.ecdhPub ? (held as ContactWithKeys) : { ...held, ...entry }), ...added };
  await app._putContact(contact);
  return contact;
}

/** The person's record with keys, from the directory when this device has none. Fails as the directory does. `link`: what a new one says. */
export async function contactWithKeys(app: App, peerId: UserId, link?: Partial<Contact>): Promise<ContactWithKeys> {
  const { id, name, avatar, bio, identity } = app.me!;
  if (peerId === id) return { id, name, avatar, bio, ecdhPub: identity.ecdh.public };
  const contact = app.findContact(peerId);
  return contact?.ecdhPub ? (contact as ContactWithKeys) : askDirectory(app, peerId, link);
}

/** Looks someone up once for all who ask at the same time, and leaves the directory alone when it has had enough. */
export function askDirectory(app: App, peerId: UserId, link?: Partial<Contact>): Promise<ContactWithKeys> {
  const { lookups } = app._mail;
  const running = lookups.get(peerId);
  if (running) return running;
  const search = lookUp(app, peerId, link).finally(() => lookups.delete(peerId));
  lookups.set(peerId, search);
  return search;
}

async function lookUp(app: App, peerId: UserId, link?: Partial<Contact>): Promise<ContactWithKeys> {
  const contact = await keepProfile(app, await readProfile(app, peerId), link);
  const isAwaited = [...app._mail.waiting.values()].some(({ peerId, isForAbsent }) => isForAbsent && peerId === contact.id);
  if (isAwaited) app._flushOutbox(contact.id).catch(() => {}); // the next connection does
  return contact;
}

/** Asks the directory, unless it has had enough. `isUrgent`: the user waits for it, or a group does that would not hear its founder. */
export async function readProfile(app: App, peerId: UserId, { isUrgent = false } = {}): Promise<DirectoryProfile> {
  const mail = app._mail;
  if (Date.now() < mail.directoryClosedUntil || !(isUrgent || mail.questions.take('')))
    throw new Error('annuaire momentanément fermé');
  try {
    return await app.lookup(peerId);
  } catch (error) {
    const { status, data } = error as ApiError;
    if (status === 429) mail.directoryClosedUntil = Date.now() + (Number(data?.retryAfter) * 1000 || DIRECTORY_PAUSE);
    throw error;
  }
}
