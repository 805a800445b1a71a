import { db, STORES } from '../transport/db.ts';
import { dmChatId, normalizeKelvoId, T, type UserId } from '../transport/protocol.ts';
import { etatLiaison, type KeySet, LIAISON } from '../transport/trust.ts';
import { modifierCompte } from './account.ts';
import { lireClesDesContacts, preuveDeLiaison } from './keys.ts';
import type { App } from './store.ts';
import type {
  Account,
  CallIntent,
  Contact,
  ContactAcceptBody,
  ContactCard,
  ContactRequestBody,
  DirectoryProfile,
  ProfileBody,
  ServerProfile,
} from './types.ts';

const NOM_MAX = 80;
const BIO_MAX = 200;
/** What the server lets people say of themselves, and more than anyone writes into a request: longer texts stop the screen. */
const PROFIL_MAX = { name: 200, avatar: 400_000, bio: 1000, message: 10_000 };
const INTENTION_MAX = 60_000;
/** For notifications that do not say which call they announce. */
const INTENTION_SANS_APPEL_MAX = 15_000;
const PAUSE_CARNET = 5000;

const alphabet = new Intl.Collator('fr');

/** An id as the directory writes it; anything else as it is. */
export function idCanonique(id: UserId): UserId {
  const typed = normalizeKelvoId(id);
  return typed ? `kl-${typed.slice(3)}` : id;
}

const textOf = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '');

/** The card that a message may carry. It holds no keys: whoever adds the person asks the directory. */
export function ficheContact(contact: unknown): ContactCard | null {
  const { id, name, bio } = (contact ?? {}) as Record<keyof ContactCard, unknown>;
  if (!normalizeKelvoId(id)) return null;
  const cardId = idCanonique(id as UserId);
  return { id: cardId, name: textOf(name).slice(0, NOM_MAX) || cardId, bio: textOf(bio).slice(0, BIO_MAX) };
}

// The address book

export async function _loadContacts(app: App): Promise<void> {
  for (const contact of await db.getAll(STORES.CONTACTS)) {
    app.contacts.set(contact.id, {
      ...contact,
      binding: contact.binding ?? LIAISON.ABSENTE,
      verifiedByUser: contact.verifiedByUser ?? null,
    });
  }
}

export async function _putContact(app: App, contact: Contact): Promise<void> {
  app.contacts.set(contact.id, contact);
  await db.put(STORES.CONTACTS, contact);
}

export async function _deleteContact(app: App, id: UserId): Promise<void> {
  app.contacts.delete(id);
  await db.del(STORES.CONTACTS, id);
  app.peers?.close(id);
  app._announce('contacts');
}

export function contactsList(app: App): Contact[] {
  const rang = ({ id, added, favorite }: Contact) => (added ? 0 : 4) + (favorite ? 0 : 2) + (app.isOnline(id) ? 0 : 1);
  return [...app.contacts.values()]
    .map(contact => ({ contact, rang: rang(contact) }))
    .sort((a, b) => a.rang - b.rang || alphabet.compare(a.contact.name || '', b.contact.name || ''))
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

// The server's view

export async function lookup(app: App, id: string): Promise<DirectoryProfile> {
  const { profile } = await app._net().api<{ profile: DirectoryProfile }>(`/api/directory/${encodeURIComponent(id.trim())}`);
  return profile;
}

/**
 * Tells the server what became of a contact; false when it has not heard it. What this device holds counts all the same, and the
 * server also goes by the answers that people send each other.
 */
function informerServeur(app: App, path: '/api/contacts' | '/api/block', body: object): Promise<boolean> {
  return app
    ._net()
    .api(path, { method: 'POST', body })
    .then(
      () => true,
      () => false,
    );
}

interface Carnet {
  /** When the last request left. */
  debut: number;
  reponse: Promise<Map<UserId, KeySet>> | null;
  suivante: Promise<Map<UserId, KeySet>> | null;
}
const carnets = new WeakMap<App, Carnet>();

/**
 * The account's contacts as the server lists them, by canonical id, no older than `depuis`: someone accepted on another device
 * of the account stands there. One request serves all who asked before it left, and the next follows 5 s later at the earliest.
 */
export function contactsDuServeur(app: App, depuis = Date.now()): Promise<Map<UserId, KeySet>> {
  const carnet = carnets.get(app) ?? { debut: 0, reponse: null, suivante: null };
  carnets.set(app, carnet);
  if (carnet.reponse && carnet.debut >= depuis) return carnet.reponse;
  carnet.suivante ??= demander(app, carnet);
  return carnet.suivante;
}

async function demander(app: App, carnet: Carnet): Promise<Map<UserId, KeySet>> {
  const attente = Math.min(PAUSE_CARNET, Math.max(0, carnet.debut + PAUSE_CARNET - Date.now()));
  await new Promise(resolve => setTimeout(resolve, attente));
  carnet.suivante = null;
  carnet.debut = Date.now();
  carnet.reponse = lireClesDesContacts(app);
  return carnet.reponse;
}

// Requests

async function carteSignee(app: App): Promise<Omit<ContactAcceptBody, 'kind'>> {
  const { name, avatar, bio, identity } = app.me!;
  return {
    name,
    avatar,
    bio,
    signPub: identity.sign.public,
    ecdhPub: identity.ecdh.public,
    ecdhProof: await preuveDeLiaison(app),
  };
}

/** Someone has become a contact: know when they are there, be linked to them, and have a conversation with them. */
function relier(app: App, id: UserId): void {
  app._net().subscribePresence([...app.contacts.keys()]);
  app.peers?.warmup(id);
  app._ensureDmChat(id);
}

export async function requestContact(app: App, id: string, message = ''): Promise<Contact | null> {
  const profile = await app.lookup(id);
  if (profile.id === app.me?.id) throw new Error('impossible de se contacter soi-même');
  const held = app.contacts.get(profile.id);
  if (held?.added) return held;
  const { name, avatar, bio, handle = null, signPub, ecdhPub, ecdhProof = null } = profile;
  const contact: Contact = {
    id: profile.id,
    name,
    avatar,
    bio,
    handle,
    signPub,
    ecdhPub,
    ecdhProof,
    binding: await etatLiaison(profile),
    verifiedByUser: null,
    added: false,
    outgoingRequest: true,
    incomingRequest: false,
    requestedAt: Date.now(),
    online: false,
  };
  await app._putContact(contact);
  const body: ContactRequestBody = { kind: 'contact-request', ...(await carteSignee(app)), message };
  const result = await app._emit(contact.id, T.CONTACT_REQUEST, body);
  if (result.startsWith('quota_')) {
    await app._deleteContact(contact.id);
    return null;
  }
  app._announce('contacts');
  return contact;
}

export async function acceptContact(app: App, id: UserId): Promise<Contact> {
  const contact = app.contacts.get(id);
  if (!contact) throw new Error('contact inconnu');
  // Accepting the request of someone whose key has changed is the consent to the new key.
  if (contact.keyChange && contact.incomingRequest) await app.acceptKeyChange(id);
  Object.assign(contact, { added: true, keyPinned: true, incomingRequest: false, outgoingRequest: false, addedAt: Date.now() });
  await app._putContact(contact);
  await informerServeur(app, '/api/contacts', { id, action: 'accept' });
  const body: ContactAcceptBody = { kind: 'contact-accept', ...(await carteSignee(app)) };
  await app._emit(id, T.CONTACT_ACCEPT, body);
  relier(app, id);
  app._announce('contacts');
  app._announce('chats');
  app._toast('success', 'contact-accepted');
  return contact;
}

export async function rejectContact(app: App, id: UserId): Promise<void> {
  await app._emit(id, T.CONTACT_REJECT, { kind: 'contact-reject' });
  // The server forgets an own request too, or the other could still accept it and stand in the account's list.
  await informerServeur(app, '/api/contacts', { id, action: 'remove' });
  await app._deleteContact(id);
}

export async function cancelContactRequest(app: App, id: UserId): Promise<void> {
  const contact = app.contacts.get(id);
  if (contact?.outgoingRequest && !contact.added) await app.rejectContact(id);
}

export async function removeContact(app: App, id: UserId): Promise<void> {
  await app._emit(id, T.CONTACT_REMOVE, { kind: 'contact-remove' });
  await informerServeur(app, '/api/contacts', { id, action: 'remove' });
  await app._deleteContact(id);
}

export async function blockContact(app: App, id: UserId, blocked = true): Promise<void> {
  const contact = app.contacts.get(id);
  if (blocked) app.peers?.close(id);
  if (contact) {
    Object.assign(contact, { blocked, blockUnsent: true });
    await app._putContact(contact);
    await direBlocage(app, contact);
  } else await informerServeur(app, '/api/block', { id, blocked });
  app._announce('contacts');
}

async function direBlocage(app: App, contact: Contact): Promise<void> {
  const { id, blocked = false } = contact;
  const entendu = await informerServeur(app, '/api/block', { id, blocked });
  if (!entendu || app.contacts.get(id) !== contact || contact.blocked !== blocked) return;
  delete contact.blockUnsent;
  await app._putContact(contact);
}

/** Until the server hears that someone is no longer blocked, it drops what that person writes. */
export async function redireBlocages(app: App): Promise<void> {
  for (const contact of [...app.contacts.values()]) if (contact.blockUnsent) await direBlocage(app, contact);
}

export async function toggleFavorite(app: App, id: UserId): Promise<void> {
  const contact = app.contacts.get(id);
  if (!contact) return;
  contact.favorite = !contact.favorite;
  await app._putContact(contact);
  app._announce('contacts');
}

// What contacts send

/** What someone says of himself. A part that is missing or no text leaves the held one as it is. */
function presentation({ name, avatar, bio }: Partial<ServerProfile>, held: Contact): Pick<Contact, 'name' | 'avatar' | 'bio'> {
  return {
    name: (typeof name === 'string' && name.slice(0, PROFIL_MAX.name)) || held.name || held.id,
    avatar: typeof avatar === 'string' && avatar.length <= PROFIL_MAX.avatar ? avatar : (held.avatar ?? null),
    bio: typeof bio === 'string' ? bio.slice(0, PROFIL_MAX.bio) : (held.bio ?? ''),
  };
}

export async function _receiveContactRequest(app: App, fromId: UserId, body: ContactRequestBody): Promise<void> {
  const existant = app.findContact(fromId);
  const id = existant?.id ?? idCanonique(fromId);
  const { contact, enAttente } = await app._adopterClesDuMessage(existant, id, body);
  const accepted = contact.added === true;
  Object.assign(contact, presentation(enAttente ? {} : body, contact), {
    added: accepted,
    incomingRequest: !accepted,
    outgoingRequest: contact.outgoingRequest ?? false,
    requestedAt: Date.now(),
    requestMessage: typeof body.message === 'string' ? body.message.slice(0, PROFIL_MAX.message) : '',
    online: true,
  });
  await app._putContact(contact);
  app._announce('contacts');
  if (!accepted) app._announce('contact-request', { contact });
  await app._emit(id, T.RECEIPT, { kind: 'receipt', state: 'delivered', ids: [], ack: 'contact-request' }, { queue: false });
  // A contact that asks again has lost its data; the user has already said yes.
  if (accepted && !enAttente) await app.acceptContact(id).catch(() => {});
}

export async function _receiveContactAccept(app: App, fromId: UserId, body: ContactAcceptBody): Promise<void> {
  const existant = app.findContact(fromId);
  if (existant?.outgoingRequest || existant?.added) return appliquerAcceptation(app, existant, body);
  // Nobody accepts himself: the account must have asked, here or on another device, which only the server's list can tell.
  // What arrives next does not wait for it.
  const id = existant?.id ?? idCanonique(fromId);
  contactsDuServeur(app)
    .then(async contacts => {
      const contact = app.contacts.get(id);
      if (!contact || !contacts.has(id)) return;
      if (!contact.added) contact.outgoingRequest = true;
      await appliquerAcceptation(app, contact, body);
    })
    .catch(error => console.warn('[kelvo] acceptation non vérifiée', error));
}

async function appliquerAcceptation(app: App, existant: Contact, body: ContactAcceptBody): Promise<void> {
  const { id } = existant;
  const { contact, enAttente } = await app._adopterClesDuMessage(existant, id, body);
  Object.assign(contact, presentation(enAttente ? {} : body, contact), { incomingRequest: false, online: app.isOnline(id) });
  contact.addedAt ??= enAttente ? null : Date.now();
  // With a new key in quarantine the relationship stays where it was until the user accepts the key.
  if (enAttente) contact.added = Boolean(contact.added);
  else Object.assign(contact, { added: true, outgoingRequest: false });
  await app._putContact(contact);
  void app._verifyKeys(id);
  if (!enAttente) {
    await informerServeur(app, '/api/contacts', { id, action: 'accept' });
    relier(app, id);
    app._toast('success', 'contact-accepted-you');
  }
  app._announce('contacts');
  app._announce('chats');
}

export async function _receiveProfile(app: App, fromId: UserId, body: ProfileBody): Promise<void> {
  const contact = app.findContact(fromId);
  if (!contact) return;
  const { name, avatar } = Object.assign(contact, presentation(body, contact));
  await app._putContact(contact);
  const chat = app.chats.get(dmChatId(app.me!.id, contact.id));
  if (chat) await app._persistChat(Object.assign(chat, { name, avatar }));
  app._announce('contacts');
  app._announce('chats');
}

// Profiles

export async function setProfile(
  app: App,
  { name, avatar, bio, broadcast = true }: { name: string; avatar?: string | null; bio?: string; broadcast?: boolean },
): Promise<Account> {
  const { profile } = await app
    ._net()
    .api<{ profile: ServerProfile }>('/api/me', { method: 'PATCH', body: { name, avatar, bio } });
  await app._applyProfile(profile, true);
  const me = app.me!;
  if (broadcast) {
    const body: ProfileBody = { kind: 'profile', name: me.name, avatar: me.avatar, bio: me.bio };
    for (const id of app.contacts.keys()) void app._emit(id, T.PROFILE, body);
  }
  return me;
}

export async function _applyProfile(app: App, profile: ServerProfile, isSelf: boolean): Promise<void> {
  if (!profile?.id) return;
  const { id, name, avatar, bio, handle } = profile;
  if (isSelf && id === app.me?.id) {
    const own = { name, avatar, bio, handle: handle === undefined ? (app.me.handle ?? null) : handle };
    await modifierCompte(app, own as Partial<Account>); // as the server has it, even when empty
    app._announce('profile');
    return;
  }
  const contact = app.contacts.get(id);
  if (contact) {
    Object.assign(contact, presentation(profile, contact), { handle: handle === undefined ? (contact.handle ?? null) : handle });
    app._putContact(contact).catch(error => console.warn('[kelvo] profil non enregistré', error));
  }
  for (const chat of app.chats.values()) {
    if (chat.type !== 'dm' || chat.peerId !== id) continue;
    chat.name = name || chat.name;
    chat.avatar = avatar ?? chat.avatar;
    await app._persistChat(chat);
  }
  app._announce('contacts');
  app._announce('chats');
}

// Answers chosen on a call notification, which can only open the application: they wait for the invitation

export function setCallIntent(app: App, action: string, callId = ''): void {
  if (action !== 'answer' && action !== 'decline') return;
  app.pendingCallIntent = { action, callId: String(callId ?? ''), at: Date.now() };
}

export function takeCallIntent(app: App, callId = ''): CallIntent['action'] | null {
  const intent = app.pendingCallIntent;
  if (!intent) return null;
  const expired = Date.now() - intent.at > (intent.callId ? INTENTION_MAX : INTENTION_SANS_APPEL_MAX);
  // An invitation of another call, an expired one from the mailbox for instance, leaves the answer to its own call.
  if (!expired && intent.callId && intent.callId !== callId) return null;
  app.pendingCallIntent = null;
  return expired ? null : intent.action;
}
