import type { PublicJwk } from '../transport/crypto.ts';
import type { UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type {
  Account,
  CallIntent,
  Contact,
  ContactAcceptBody,
  ContactRequestBody,
  DirectoryProfile,
  ProfileBody,
  ServerProfile,
} from './types.ts';

/** Reads every contact record. */
export function _loadContacts(app: App): Promise<void> {
  throw new Error('_loadContacts: under construction');
}

/** All contacts in the order of the contacts page. */
export function contactsList(app: App): Contact[] {
  throw new Error('contactsList: under construction');
}

/** People who wait for the user's answer. */
export function pendingRequests(app: App): Contact[] {
  throw new Error('pendingRequests: under construction');
}

/** Asks the server's directory for an account. */
export function lookup(app: App, id: string): Promise<DirectoryProfile> {
  throw new Error('lookup: under construction');
}

/** A held contact, whatever the case of the id. */
export function findContact(app: App, id: string): Contact | null {
  throw new Error('findContact: under construction');
}

/** Asks someone to become a contact; null when the server's quota refused it. */
export function requestContact(app: App, id: string, message = ''): Promise<Contact | null> {
  throw new Error('requestContact: under construction');
}

/** Accepts a request. */
export function acceptContact(app: App, id: UserId): Promise<Contact> {
  throw new Error('acceptContact: under construction');
}

/** Declines a request. */
export function rejectContact(app: App, id: UserId): Promise<void> {
  throw new Error('rejectContact: under construction');
}

/** Withdraws an own request. */
export function cancelContactRequest(app: App, id: UserId): Promise<void> {
  throw new Error('cancelContactRequest: under construction');
}

/** Ends the contact on both sides. */
export function removeContact(app: App, id: UserId): Promise<void> {
  throw new Error('removeContact: under construction');
}

/** Blocks or unblocks someone. */
export function blockContact(app: App, id: UserId, blocked = true): Promise<void> {
  throw new Error('blockContact: under construction');
}

/** Marks a favourite or takes the mark away. */
export function toggleFavorite(app: App, id: UserId): Promise<void> {
  throw new Error('toggleFavorite: under construction');
}

/** Whether someone is known to be online. */
export function isOnline(app: App, id: UserId): boolean {
  throw new Error('isOnline: under construction');
}

/** Changes the own profile, on the server and for all contacts. */
export function setProfile(
  app: App,
  profile: { name: string; avatar?: string | null; bio?: string; broadcast?: boolean },
): Promise<Account> {
  throw new Error('setProfile: under construction');
}

/** Notes the answer chosen on a call notification. */
export function setCallIntent(app: App, action: string, callId = ''): void {
  throw new Error('setCallIntent: under construction');
}

/** The noted answer to an arriving invitation, once. */
export function takeCallIntent(app: App, callId = ''): CallIntent['action'] | null {
  throw new Error('takeCallIntent: under construction');
}

/** Keeps a contact record in memory and on disk. */
export function _putContact(app: App, contact: Contact): Promise<void> {
  throw new Error('_putContact: under construction');
}

/** Forgets a contact record. */
export function _deleteContact(app: App, id: UserId): Promise<void> {
  throw new Error('_deleteContact: under construction');
}

/** Takes over a profile announced by the server. */
export function _applyProfile(app: App, profile: ServerProfile, isSelf: boolean): Promise<void> {
  throw new Error('_applyProfile: under construction');
}

/** Handles a received contact request. */
export function _receiveContactRequest(app: App, fromId: UserId, body: ContactRequestBody): Promise<void> {
  throw new Error('_receiveContactRequest: under construction');
}

/** Handles a received acceptance. */
export function _receiveContactAccept(app: App, fromId: UserId, body: ContactAcceptBody, key?: PublicJwk): Promise<void> {
  throw new Error('_receiveContactAccept: under construction');
}

/** Handles a contact's new profile. */
export function _receiveProfile(app: App, fromId: UserId, body: ProfileBody): Promise<void> {
  throw new Error('_receiveProfile: under construction');
}
