/** The address book in memory and on disk. */
import { db, STORES } from '../../transport/db.ts';
import { canonicalId, T, type UserId } from '../../transport/protocol.ts';
import { LIAISON } from '../../transport/trust.ts';
import { insist } from '../insist.ts';
import type { App } from '../store.ts';
import type { Contact, ContactCard } from '../types.ts';

const NAME_MAX = 80;
const BIO_MAX = 200;
export const NO_RELATION = { added: false, incomingRequest: false, outgoingRequest: false };

const alphabet = new Intl.Collator('fr');

/** An id as the directory writes it; anything else as it is. */
export const canonicalUserId = (id: UserId): UserId => canonicalId(id) ?? id;

const textOf = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '');

/** The card that a message may carry. It holds no keys: whoever adds the person asks the directory. */
export function ficheContact(contact: unknown): ContactCard | null {
  const { id, name, bio } = (contact ?? {}) as Record<keyof ContactCard, unknown>;
  const cardId = canonicalId(id);
  if (!cardId) return null;
  return { id: cardId, name: textOf(name).slice(0, NAME_MAX) || cardId, bio: textOf(bio).slice(0, BIO_MAX) };
}

export async function _loadContacts(app: App): Promise<void> {
  const contacts = await db.getAll(STORES.CONTACTS);
  const unsent = contacts.some(({ ended }) => ended) ? await app._readUnsent() : [];
  const farewells = unsent.filter(({ type }) => type === T.CONTACT_REJECT || type === T.CONTACT_REMOVE);
  for (const contact of contacts) {
    const { id, ended, requestedAt } = contact;
    // It leaves with the next connection: whoever was shown again, and accepted, would be refused all the same
    const isOver = ended && ended.requestedAt === requestedAt && farewells.some(({ peerId }) => peerId === id);
    app.contacts.set(contact.id, {
      ...contact,
      binding: contact.binding ?? LIAISON.ABSENTE,
      verifiedByUser: contact.verifiedByUser ?? null,
      ...(ended && { doubt: contact.doubt ?? 'file' }), // a former page has not finished that
      ...(isOver && NO_RELATION),
    });
  }
}

export async function _putContact(app: App, contact: Contact): Promise<void> {
  app.contacts.set(contact.id, contact);
  const write = () => db.put(STORES.CONTACTS, contact);
  try {
    await write();
  } catch (error) {
    // It is in use, and whoever is heard again finds nothing left to change
    void insist(write, () => app.contacts.get(contact.id) === contact);
    throw error;
  }
}

export async function _deleteContact(app: App, id: UserId): Promise<void> {
  app.contacts.delete(id);
  const write = () => db.del(STORES.CONTACTS, id);
  try {
    await write();
  } catch (error) {
    void insist(write, () => !app.contacts.has(id));
    throw error;
  } finally {
    app.peers?.close(id);
    app._announce('contacts');
  }
}

export function contactsList(app: App): Contact[] {
  const rank = ({ id, added, favorite }: Contact) => (added ? 0 : 4) + (favorite ? 0 : 2) + (app.isOnline(id) ? 0 : 1);
  return [...app.contacts.values()]
    .map(contact => ({ contact, rank: rank(contact) }))
    .sort((a, b) => a.rank - b.rank || alphabet.compare(a.contact.name || '', b.contact.name || ''))
    .map(({ contact }) => contact);
}

export function pendingRequests(app: App): Contact[] {
  return [...app.contacts.values()].filter(({ incomingRequest, added }) => incomingRequest && !added);
}

export function findContact(app: App, id: string): Contact | null {
  if (!id) return null;
  const exact = app.contacts.get(id);
  if (exact) return exact;
  const wanted = id.toLowerCase();
  for (const contact of app.contacts.values()) if (contact.id.toLowerCase() === wanted) return contact;
  return null;
}

export function isOnline(app: App, id: UserId): boolean {
  return app.presence.get(id)?.online === true;
}

/** How a person is called: by name, else by id. */
export function nomDe(app: App, id: UserId): string {
  return (id === app.me?.id ? app.me.name : app.contacts.get(id)?.name) || id;
}

/** A note of the application, which may begin with the id of someone whose name was not known yet. */
export const withName = (app: App, note: string): string => note.replace(/^kl-\w{4}-\w{4}(?= )/, id => nomDe(app, id));

export async function toggleFavorite(app: App, id: UserId): Promise<void> {
  const contact = app.contacts.get(id);
  if (!contact) return;
  contact.favorite = !contact.favorite;
  await app._putContact(contact);
  app._announce('contacts');
}
