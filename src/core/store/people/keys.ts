/**
 * Whose keys they are: contacts' keys are compared with what the server and the people themselves say, and a change waits for
 * the user's word.
 */
import { type IdentityKeys, keyBinding, type PublicJwk } from '../../transport/crypto.ts';
import { answered } from '../../transport/net-traffic.ts';
import type { UserId } from '../../transport/protocol.ts';
import { isRecord, isText } from '../../transport/reading.ts';
import { deciderCles, etatLiaison, type KeySet, LIAISON, memesCles, type TrustDecision } from '../../transport/trust.ts';
import type { App } from '../store.ts';
import type { Contact, ContactAcceptBody, Received } from '../types.ts';
import { nomDe } from './contacts.ts';
import { readContactKeys } from './server-contacts.ts';

/**
 * Five minutes in milliseconds: after a refresh at 10:00, an unforced one at 10:04 does nothing.
 */
const KEYS_FRESH = 300_000;
/** One key alert, and one check after unreadable envelopes, for each person in this time. */
const RESPITE = 60_000;
/**
 * A P-256 coordinate has 32 bytes, which is 43 characters in a JWK, so 64 leaves room and still
 * bounds what a peer can have stored.
 */
const COORDINATE_MAX = 64;

/** The proof that an account's two keys belong together. */
export const bindingProof = ({ sign, ecdh }: IdentityKeys): Promise<string> => keyBinding(sign.private, sign.public, ecdh.public);

/**
 * True only when this call has deposited the proof. Without an account, once it is done, or after
 * a failure it is false; a failure leaves the flag unset, so a later call tries again.
 */
export async function _syncBinding(app: App): Promise<boolean> {
  if (!app.me || app._bindingSynced) return false;
  try {
    const body = { proof: await bindingProof(app.me.identity) };
    answered(await app._net().api('/api/me/binding', { method: 'POST', body }));
    app._bindingSynced = true;
    return true;
  } catch (error) {
    console.warn('[kelvo] liaison de clé non déposée', (error as Error).message);
    return false;
  }
}

/**
 * Returns how many contacts ended in quarantine, counting a change that was already waiting. Zero
 * also stands for a refresh that was skipped or failed.
 */
export async function refreshContactKeys(
  app: App,
  { maxAge = KEYS_FRESH, force = false }: { maxAge?: number; force?: boolean } = {},
): Promise<number> {
  if (!app.me || !app.net) return 0;
  if (!force && Date.now() - app._keysRefreshedAt < maxAge) return 0;
  try {
    const announced = await readContactKeys(app);
    let quarantined = 0;
    // A copy is walked, as contacts may come and go during the awaits in the loop.
    for (const contact of [...app.contacts.values()]) {
      const keys = announced.get(contact.id);
      if (contact.id === app.me?.id || !keys?.signPub || !keys.ecdhPub) continue;
      const { action } = await app._appliquerCles(contact, keys, { source: 'annuaire', verifie: true });
      if (action === 'quarantaine') quarantined += 1;
    }
    // Set only after a complete pass, so a failed one may be repeated at once.
    app._keysRefreshedAt = Date.now();
    if (quarantined) app._announce('contacts');
    return quarantined;
  } catch (error) {
    console.warn('[kelvo] clés des contacts non rafraîchies', (error as Error).message);
    return 0;
  }
}

/**
 * Changes a record and writes it, when something differs: most checks confirm what is known. A record that was removed or
 * replaced while its keys were judged is left alone, or the person would be back in the address book.
 */
async function note(app: App, contact: Contact, patch: Partial<Contact>): Promise<void> {
  if (app.contacts.get(contact.id) !== contact) return;
  const fields = Object.keys(patch) as (keyof Contact)[];
  // Compared by identity: a newly built keyChange counts as different even with the same content,
  // and is written.
  if (fields.every(field => patch[field] === contact[field])) return;
  Object.assign(contact, patch);
  // An undefined value in the patch means removal; Object.assign alone would leave the field
  // there, holding undefined.
  for (const field of fields) if (patch[field] === undefined) delete contact[field];
  await app._putContact(contact);
}

/**
 * Judges proposed keys and notes the result in the record. Only 'pin' replaces the keys in use;
 * 'quarantaine' puts the proposal beside them in keyChange, and 'ignorer' changes nothing. The
 * contact must be the very object in app.contacts, otherwise note() writes nothing.
 */
export async function _appliquerCles(
  app: App,
  contact: Contact,
  propose: KeySet,
  { source = 'contact', verifie = false }: { source?: 'contact' | 'annuaire'; verifie?: boolean } = {},
): Promise<TrustDecision> {
  // Against a pinned key the directory has no say: it can only confirm or disagree. What the
  // person's own messages bring goes on to deciderCles.
  if (source === 'annuaire' && contact.keyPinned) {
    const agrees = memesCles(contact, propose);
    const isNew = !agrees && !contact.directoryMismatch;
    if (isNew) app._toast('warning', 'keys-directory-mismatch', { name: nomDe(app, contact.id) });
    // Keeps the time of the first disagreement, and agreement removes it, so a later disagreement
    // warns anew.
    const directoryMismatch = agrees ? undefined : contact.directoryMismatch || Date.now();
    await note(app, contact, { keysVerified: agrees, directoryMismatch });
    const liaison = contact.binding ?? LIAISON.ABSENTE;
    return { action: agrees ? 'identique' : 'desaccord', liaison, raison: 'cle_epinglee' };
  }

  const decision = await deciderCles(contact, propose);
  const { action, liaison, raison } = decision;
  if (action === 'ignorer') return decision;
  const { signPub, ecdhPub } = propose as { signPub: PublicJwk; ecdhPub: PublicJwk };
  if (action === 'quarantaine') {
    // Has to be found out before note() replaces keyChange, or the proposal would be compared with
    // itself and nobody would be alerted.
    const known = Boolean(contact.keyChange && memesCles(contact.keyChange, propose));
    const keyChange = { signPub, ecdhPub, ecdhProof: propose.ecdhProof || null, at: Date.now(), liaison, raison, source };
    await note(app, contact, { keyChange, keysVerified: false });
    if (!known && app.contacts.has(contact.id)) app._signalerChangementCle(contact);
    return decision;
  }
  // Keys that come without a proof keep the one already held, and the binding is then worked out
  // for that combination.
  const ecdhProof = propose.ecdhProof || contact.ecdhProof || null;
  const binding = await etatLiaison({ signPub, ecdhPub, ecdhProof });
  // Fields that do not apply are left out of the patch rather than set to undefined, which would
  // delete them.
  await note(app, contact, {
    ...(action === 'pin' && { signPub, ecdhPub }),
    ecdhProof,
    binding,
    ...(verifie && { keysVerified: true }),
  });
  return decision;
}

/**
 * The time is kept for each person, so an alert about one does not silence another. Within the
 * pause the change still waits in the record, only without a further warning.
 */
export function _signalerChangementCle(app: App, contact: Contact): void {
  const now = Date.now();
  if (now - (app._alertesCles.get(contact.id) ?? 0) < RESPITE) return;
  app._alertesCles.set(contact.id, now);
  const name = nomDe(app, contact.id);
  app._announce('key-change', { peerId: contact.id, name });
  app._toast('warning', 'keys-changed', { name });
  app._announce('contacts');
}

export async function _verifyKeys(app: App, peerId: UserId): Promise<boolean> {
  if (!app.contacts.has(peerId)) return false;
  try {
    const { signPub, ecdhPub, ecdhProof = null } = await app.lookup(peerId);
    // Fetched again after the lookup, during which the person may have been removed or the record
    // replaced.
    const contact = app.contacts.get(peerId);
    if (!contact) return false;
    const keys = { signPub, ecdhPub, ecdhProof };
    const { action } = await app._appliquerCles(contact, keys, { source: 'annuaire', verifie: true });
    return action !== 'quarantaine' && action !== 'ignorer';
  } catch {
    return false; // no answer proves nothing, for or against
  }
}

export function _declencherVerificationCles(app: App, peerId: UserId): void {
  const now = Date.now();
  // Comes before the allowance is touched, so repeats for the same person use up none of it. The
  // time is set only once a question was granted; a refused one may be tried again at once.
  if (now - (app._verifications.get(peerId) ?? 0) < RESPITE) return;
  if (!app._mail.questions.take('')) return; // or strangers could use up what the user himself may ask
  app._verifications.set(peerId, now);
  void app._verifyKeys(peerId);
}

/**
 * Puts the waiting key in use on the user's word, and pins it. Returns null when no change is
 * waiting.
 */
export async function acceptKeyChange(app: App, peerId: UserId): Promise<Contact | null> {
  const contact = app.contacts.get(peerId);
  const change = contact?.keyChange;
  if (!contact || !change?.ecdhPub) return null;
  const signPub = change.signPub ?? contact.signPub;
  const { ecdhPub, ecdhProof = null } = change;
  const binding = await etatLiaison({ signPub, ecdhPub, ecdhProof });
  // Another key may have been announced meanwhile: the user has agreed to this one.
  const keyChange = contact.keyChange === change || memesCles(contact.keyChange ?? {}, change) ? null : contact.keyChange;
  Object.assign(contact, { signPub, ecdhPub, ecdhProof, binding, keyChange });
  // Earlier checks were about the old key and do not carry over. Pinned, the new one can no longer
  // be replaced by what the directory says.
  Object.assign(contact, { keysVerified: false, verifiedByUser: null, keyPinned: true });
  // Consent to the key of someone who was asked also makes that person a contact; an earlier
  // addedAt is kept.
  if (contact.outgoingRequest) {
    Object.assign(contact, { added: true, outgoingRequest: false, incomingRequest: false });
    contact.addedAt ??= Date.now();
  }
  await app._putContact(contact);
  app.net?.subscribePresence([contact.id]); // the answer links a new contact
  app._announce('contacts');
  app._announce('chats');
  app._toast('success', 'key-change-accepted', { name: nomDe(app, contact.id) });
  // While a newer change is still waiting, the outbox is not flushed from here.
  if (!contact.keyChange) app._flushOutbox(contact.id, { force: true }).catch(() => {}); // the next run does
  return contact;
}

/** What a peer calls a key, where it can be one. */
function givenKey(value: unknown): PublicJwk | undefined {
  // Anything but a record gives no coordinates instead of throwing, and the result is built anew,
  // so extra fields are dropped.
  const { x, y } = isRecord(value) ? value : {};
  return isText(x, COORDINATE_MAX) && isText(y, COORDINATE_MAX) ? { kty: 'EC', crv: 'P-256', x, y } : undefined;
}

/**
 * Takes the keys from a contact message. `enAttente` tells that a change waits for the user, while
 * the returned contact still has the former keys.
 */
export async function _adopterClesDuMessage(
  app: App,
  existant: Contact | null,
  fromId: UserId,
  body: Received<ContactAcceptBody>,
): Promise<{ contact: Contact; enAttente: boolean }> {
  // A key that is absent or malformed is filled in from the record. The proof is not, as
  // _appliquerCles falls back on the held one itself.
  const propose: KeySet = {
    signPub: givenKey(body.signPub) ?? existant?.signPub,
    ecdhPub: givenKey(body.ecdhPub) ?? existant?.ecdhPub,
    ecdhProof: typeof body.ecdhProof === 'string' ? body.ecdhProof : null,
  };
  // Marked as asking from the first moment: anything else may have a direct link.
  const contact = existant ?? { id: fromId, name: fromId, avatar: null, bio: '', incomingRequest: true };
  // Without both keys nothing is written: for a stranger the returned record exists in memory
  // only.
  if (!propose.signPub?.x || !propose.ecdhPub?.x) return { contact, enAttente: Boolean(contact.keyChange) };
  // Stored before the judgement, because note() passes over a record that is not in app.contacts.
  if (!existant) await app._putContact(Object.assign(contact, propose));
  const { action } = await app._appliquerCles(contact, propose, { source: 'contact' });
  return { contact: app.contacts.get(contact.id) ?? contact, enAttente: action === 'quarantaine' };
}
