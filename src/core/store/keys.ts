import type { UserId } from '../transport/protocol.ts';
import type { KeySet, TrustDecision } from '../transport/trust.ts';
import type { App } from './store.ts';
import type { Chat, Contact, ContactAcceptBody, ContactRequestBody, SecurityEntry } from './types.ts';

/** Deposits the own key-binding proof, once a page load. */
export function _syncBinding(app: App): Promise<boolean> {
  throw new Error('_syncBinding: under construction');
}

/** Compares the contacts' keys with the server's; resolves with the number of new quarantines. */
export function refreshContactKeys(app: App, options: { maxAge?: number; force?: boolean } = {}): Promise<number> {
  throw new Error('refreshContactKeys: under construction');
}

/** Judges announced keys and acts on the verdict. */
export function _appliquerCles(
  app: App,
  contact: Contact,
  propose: KeySet,
  options: { source?: 'contact' | 'annuaire'; verifie?: boolean } = {},
): Promise<TrustDecision> {
  throw new Error('_appliquerCles: under construction');
}

/** Warns of a changed key, at most once a minute a person. */
export function _signalerChangementCle(app: App, contact: Contact): void {
  throw new Error('_signalerChangementCle: under construction');
}

/** Checks a contact's keys with the directory. */
export function _verifyKeys(app: App, peerId: UserId): Promise<boolean> {
  throw new Error('_verifyKeys: under construction');
}

/** Starts such a check after an unreadable envelope. */
export function _declencherVerificationCles(app: App, peerId: UserId): void {
  throw new Error('_declencherVerificationCles: under construction');
}

/** Notes that the user compared the safety number. */
export function markKeyVerified(app: App, peerId: UserId, verified = true): Promise<Contact | null> {
  throw new Error('markKeyVerified: under construction');
}

/** Adopts a contact's new key. */
export function acceptKeyChange(app: App, peerId: UserId): Promise<Contact | null> {
  throw new Error('acceptKeyChange: under construction');
}

/** Takes the keys of a contact request or acceptance. */
export function _adopterClesDuMessage(
  app: App,
  existant: Contact | null,
  fromId: UserId,
  body: ContactRequestBody | ContactAcceptBody,
): Promise<{ contact: Contact; enAttente: boolean }> {
  throw new Error('_adopterClesDuMessage: under construction');
}

/** Safety numbers and key states of a conversation's people. */
export function securityInfo(app: App, chat: Pick<Chat, 'type' | 'peerId' | 'members'>): Promise<SecurityEntry[]> {
  throw new Error('securityInfo: under construction');
}
