/** Safety numbers: what people compare to know whose keys they are. Loaded with the first screen that shows them. */
import { safetyNumber } from '../../transport/crypto.ts';
import type { UserId } from '../../transport/protocol.ts';
import { etatLiaison } from '../../transport/trust.ts';
import type { App } from '../store.ts';
import type { Chat, Contact, SecurityEntry } from '../types.ts';
import { nomDe } from './contacts.ts';

/** Whoever asks for a safety number gets it, also when the directory is silent. */
const CHECK_AWAITED = 1000;

export async function markKeyVerified(app: App, peerId: UserId, verified = true): Promise<Contact | null> {
  const contact = app.contacts.get(peerId);
  if (!contact) return null;
  contact.verifiedByUser = verified ? Date.now() : null;
  if (verified) contact.keyPinned = true;
  await app._putContact(contact);
  app._announce('contacts');
  app._toast('success', verified ? 'keys-verified' : 'keys-unverified', { name: nomDe(app, contact.id) });
  return contact;
}

export async function securityInfo(app: App, chat: Pick<Chat, 'type' | 'peerId' | 'members'>): Promise<SecurityEntry[]> {
  const ownKey = app.me!.identity.ecdh.public;
  const direct = chat.type === 'dm';
  const peers = direct ? [chat.peerId ?? ''] : chat.members.filter(id => id !== app.me?.id);
  const entries: SecurityEntry[] = [];
  for (const peerId of peers) {
    if (!app.contacts.get(peerId)?.ecdhPub) continue;
    // The directory answers few questions a minute: a group's members are checked at each connection instead.
    if (direct && !app.contacts.get(peerId)?.keyChange) {
      await Promise.race([app._verifyKeys(peerId), new Promise(resolve => setTimeout(resolve, CHECK_AWAITED))]);
    }
    const contact = app.contacts.get(peerId);
    if (!contact?.ecdhPub) continue;
    entries.push({
      peerId,
      name: nomDe(app, contact.id),
      safetyNumber: await safetyNumber(ownKey, contact.ecdhPub),
      verified: Boolean(contact.verifiedByUser),
      verifiedByUser: contact.verifiedByUser ?? null,
      binding: contact.binding ?? (await etatLiaison(contact)),
      keyChange: contact.keyChange ?? null,
      online: app.isOnline(peerId),
      direct: app.peers?.isConnected(peerId) ?? false,
    });
  }
  return entries;
}
