/*
 * Runs the key checks of an App and reads the contact back from the local store, so that what was
 * written counts as well as what was returned. Three key sets are generated once: the one the
 * contact holds, another that competes with it, and a third for a change on top of a change.
 * Before a test, a new App and an empty list of toast codes replace the former ones. Most tests
 * put a contact in place first, as a record that is not in app.contacts would be left alone.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { generateIdentity, type IdentityKeys, keyBinding } from '../../transport/crypto.ts';
import { db, STORES } from '../../transport/db.ts';
import type { KeySet } from '../../transport/trust.ts';
import { App } from '../store.ts';
import type { Contact, ContactRequestBody } from '../types.ts';

const id = 'kl-ABCD-2345';

async function keysOf({ sign, ecdh }: IdentityKeys): Promise<Required<KeySet>> {
  const ecdhProof = await keyBinding(sign.private, sign.public, ecdh.public);
  return { signPub: sign.public, ecdhPub: ecdh.public, ecdhProof };
}
const held = await keysOf(await generateIdentity());
const other = await keysOf(await generateIdentity());
const third = await keysOf(await generateIdentity());

let app: App;
let toasts: string[];
beforeEach(async () => {
  app = new App();
  toasts = [];
  app.addEventListener('toast', ({ detail }) => toasts.push(detail.code));
});

async function contactWith(fields: Partial<Contact> = {}): Promise<Contact> {
  // The overrides come last, so a test can replace any default; 'valide' fits because the held
  // keys carry a genuine proof.
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', ...held, binding: 'valide', added: true, ...fields });
  return app.contacts.get(id)!;
}
const stored = () => db.get(STORES.CONTACTS, id);

test('the directory never replaces a pinned key: it disagrees, and the user is told once', async () => {
  const contact = await contactWith({ keyPinned: true });
  const directory = { source: 'annuaire', verifie: true } as const;
  expect(await app._appliquerCles(contact, other, directory)).toMatchObject({ action: 'desaccord', raison: 'cle_epinglee' });
  // The first call has set directoryMismatch, so this one finds the disagreement known and shows
  // no second toast.
  await app._appliquerCles(contact, other, directory);
  expect(toasts).toEqual(['keys-directory-mismatch']);
  expect(await stored()).toMatchObject({ ecdhPub: held.ecdhPub, keysVerified: false, directoryMismatch: expect.any(Number) });

  await app._appliquerCles(contact, held, directory);
  expect(await stored()).toMatchObject({ keysVerified: true });
  expect(await stored()).not.toHaveProperty('directoryMismatch');
});

test('a changed key waits for the user, who is warned once, and nothing but consent adopts it', async () => {
  const contact = await contactWith({ verifiedByUser: 1, outgoingRequest: true, added: false });
  // Without a proof the waiting change has the binding 'absente', which acceptance must then carry
  // over to the record.
  await app._appliquerCles(contact, { ...other, ecdhProof: null }, { source: 'annuaire' });
  await app._appliquerCles(contact, { ...other, ecdhProof: null });
  expect(toasts).toEqual(['keys-changed']);
  expect(await stored()).toMatchObject({
    ecdhPub: held.ecdhPub,
    keyChange: { ecdhPub: other.ecdhPub, raison: 'identite_changee' },
  });

  await app.acceptKeyChange(id);
  const adopted = {
    ecdhPub: other.ecdhPub,
    keyChange: null,
    binding: 'absente',
    keyPinned: true,
    verifiedByUser: null,
    added: true,
  };
  expect(await stored()).toMatchObject(adopted);
  // Acceptance has emptied keyChange, so there is nothing left to agree to.
  expect(await app.acceptKeyChange(id)).toBeNull();
});

test('a key announced while the user accepts another one stays in quarantine', async () => {
  const contact = await contactWith();
  await app._appliquerCles(contact, other);
  // Not awaited: it has picked the waiting change and stands at its first await when the next line
  // puts a newer one in its place.
  const accepting = app.acceptKeyChange(id);
  contact.keyChange = { ...contact.keyChange!, ...third };
  await accepting;
  expect(await stored()).toMatchObject({ ecdhPub: other.ecdhPub, keyChange: { ecdhPub: third.ecdhPub } });
});

test('someone removed while his keys are checked does not come back', async () => {
  const contact = await contactWith();
  // Both checks are under way when the contact is deleted. Neither may write the record again, and
  // the changed key may not raise an alert.
  const checks = [app._appliquerCles(contact, held, { verifie: true }), app._appliquerCles(contact, other)];
  await app._deleteContact(id);
  await Promise.all(checks);
  expect([app.contacts.size, await stored(), toasts]).toEqual([0, undefined, []]);
});

test('many people whose letters nobody can open leave the directory open for the user', async () => {
  const asked = vi.spyOn(app, '_verifyKeys').mockResolvedValue(true);
  // The ids run from kl-ABCD-2345 to kl-ABCD-2360, all different, so the pause for each person
  // never applies and only the shared allowance can stop the calls.
  for (let n = 0; n < 16; n++) app._declencherVerificationCles(`kl-ABCD-${2345 + n}`);
  expect(asked.mock.calls.length).toBeLessThan(15); // as many a minute as it answers
});

test('a request brings the first keys, a better proof, or a change for quarantine', async () => {
  const ask = (keys: Partial<KeySet>) =>
    app._adopterClesDuMessage(app.findContact(id), id, { kind: 'contact-request', ...keys } as ContactRequestBody);
  expect(await ask({ ...held, ecdhProof: 'faux' })).toMatchObject({ contact: { binding: 'invalide' }, enAttente: false });
  expect(await ask(held)).toMatchObject({ contact: { binding: 'valide', ecdhProof: held.ecdhProof }, enAttente: false });
  // With no keys in the request, the held ones are compared with themselves and nothing waits.
  expect(await ask({})).toMatchObject({ contact: { ecdhPub: held.ecdhPub }, enAttente: false });
  expect(await ask(other)).toMatchObject({ contact: { ecdhPub: held.ecdhPub }, enAttente: true });
});

test('what a request calls keys is kept only where it can be one', async () => {
  const ask = (keys: object) => app._adopterClesDuMessage(null, id, { kind: 'contact-request', ...keys } as ContactRequestBody);
  // Turning such a coordinate into text would throw, so it has to be refused by its type.
  const none = { x: { toString: 0 }, y: 'b' };
  for (const wrong of [
    { ...held, signPub: none },
    { signPub: none, ecdhPub: none },
    { ...held, ecdhPub: { x: 'a'.repeat(65), y: 'b' } },
  ]) {
    expect((await ask(wrong)).contact).not.toHaveProperty('signPub');
  }
  // The oversized extra field must vanish, because the key is rebuilt from its known fields alone.
  await ask({ ...held, signPub: { ...held.signPub, use: 'x'.repeat(9999) } });
  expect(await stored()).toMatchObject({ binding: 'valide' });
  expect((await stored())!.signPub).toEqual(held.signPub);
});

test('all contacts are checked in one request, at most every five minutes unless forced', async () => {
  await app.createAccount({ name: 'Camille', age18: true, effacer: true });
  await contactWith();
  const api = vi.spyOn(app._net(), 'api').mockResolvedValue({ contacts: [{ id, ...other }] });
  expect(await app.refreshContactKeys()).toBe(1);
  // Still within the five minutes: 0 comes back without a request, which the call count confirms.
  expect(await app.refreshContactKeys()).toBe(0);
  expect(api).toHaveBeenCalledTimes(1);
  api.mockRejectedValue(new Error('serveur injoignable'));
  expect(await app.refreshContactKeys({ force: true })).toBe(0);
  expect(api).toHaveBeenCalledTimes(2);
});
