/** The people of a key file or an archive: the account may have parted with some of them since. */
import { db } from '../../transport/db.ts';
import type { Contact, Parting } from '../types.ts';
import { isMeant, PARTED, PARTED_MAX, readPartings } from './contact-requests.ts';

/** Takes over whom another device, or this one before a restore, had parted with. What is known here is the newer. */
export async function adoptPartings(brought: readonly Parting[] = []): Promise<void> {
  const merge = (held: Parting[]) => [...brought.filter(({ who }) => !held.some(one => one.who === who)), ...held];
  if (brought.length) await db.kvChange<Parting[]>(PARTED, [], held => merge(held).slice(-PARTED_MAX));
}

/**
 * The people of a file that may be old, without those with whom the account has parted since. About the others the server is asked at
 * the next connection.
 */
export async function stillKnown(contacts: readonly Contact[]): Promise<Contact[]> {
  const partings = new Map((await readPartings()).map(parting => [parting.who, parting]));
  return contacts
    .filter(contact => {
      const parting = partings.get(contact.id);
      return !parting || !(contact.added || contact.incomingRequest) || !isMeant(contact, parting);
    })
    .map(contact => ({ ...contact, doubt: 'file' }));
}
