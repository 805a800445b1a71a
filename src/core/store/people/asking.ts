/** Asks somebody to become a contact. Loaded when the user does. */
import { T } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Contact, ContactRequestBody } from '../types.ts';
import { signedCard, tellOwnDevices } from './contact-requests.ts';
import { directoryEntry } from './directory.ts';

export async function requestContact(app: App, id: string, message = ''): Promise<Contact | null> {
  const profile = await app.lookup(id);
  if (profile.id === app.me?.id) throw new Error('impossible de se contacter soi-même');
  const entry = await directoryEntry(profile);
  const held = app.contacts.get(profile.id);
  if (held?.added) return held;
  if (held?.blocked) void app.blockContact(held.id, false); // as the server takes it
  if (!held) void tellOwnDevices(app, { who: profile.id, blocked: false }); // one may keep a block that this one has forgotten
  const contact: Contact = {
    ...entry,
    verifiedByUser: null,
    added: false,
    outgoingRequest: true,
    incomingRequest: false,
    requestedAt: Date.now(),
    online: false,
    ...(held?.blockedAt && { blockedAt: held.blockedAt }), // an older block may still be told by another device
  };
  await app._putContact(contact);
  const body: ContactRequestBody = { kind: 'contact-request', ...(await signedCard(app)), message };
  const result = await app._emit(contact.id, T.CONTACT_REQUEST, body);
  if (result.startsWith('quota_')) {
    await app._deleteContact(contact.id);
    return null;
  }
  app._announce('contacts');
  return contact;
}
