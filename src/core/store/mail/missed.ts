/** Who became a contact while this device could not hear of it. Loaded after a long absence or an import. */
import { sameKey } from '../../transport/trust.ts';
import { hasParted } from '../people/contact-requests.ts';
import { readProfile } from '../people/directory.ts';
import { serverContacts } from '../people/server-contacts.ts';
import type { App } from '../store.ts';
import { isBroken, takeUp } from './admission.ts';

/**
 * Enters who became a contact while this device was away, or since the file was made that it has read: each would be missing until he
 * writes. The directory names a few people a minute, and whom it leaves out still waits for that.
 */
export async function takeUpMissed(app: App): Promise<void> {
  for (const [id, keys] of await serverContacts(app)) {
    const { added, incomingRequest, outgoingRequest, ecdhPub = keys.ecdhPub } = app.findContact(id) ?? {};
    const isBlocked = app._mail.serverList.blocked?.has(id);
    if (added || incomingRequest || outgoingRequest || isBlocked || !sameKey(ecdhPub, keys.ecdhPub)) continue;
    const profile = await readProfile(app, id);
    if (!(await hasParted(app, id)) && !(await isBroken(app, id))) await takeUp(app, id, keys, profile);
  }
}
