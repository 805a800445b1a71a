/*
 * Checks the rules for a contact's keys against key pairs generated once, when the module loads.
 * Each row of the table gives `deciderCles` the keys held and the keys proposed, and compares its
 * three answers as one string; `alerteCles` and `memesCles` are then called directly.
 */
import { expect, test } from 'vitest';
import { generateIdentity, keyBinding } from './crypto.ts';
import { alerteCles, deciderCles, type KeySet, memesCles } from './trust.ts';

const [ana, eve] = await Promise.all([generateIdentity(), generateIdentity()]);
const renewed = (await generateIdentity()).ecdh.public;
const signPub = ana.sign.public;
const ecdhPub = ana.ecdh.public;
/**
 * The proof covers this one agreement key: beside `renewed` or another signing key the same string
 * counts as invalid, not as absent.
 */
const ecdhProof = await keyBinding(ana.sign.private, signPub, ecdhPub);
const held: KeySet = { signPub, ecdhPub, ecdhProof };
/**
 * Without `y` the held key still counts as present, since `hasKeys` looks at `x` alone, but
 * `sameKey` never finds it equal: the whole key is quarantined, not pinned as a first contact.
 */
const { y: _, ...halfKey } = ecdhPub;

test.each<[string, KeySet | null, KeySet, string]>([
  ['no agreement key', held, { signPub }, 'ignorer absente cles_absentes'],
  ['a first contact with its proof', null, held, 'pin valide premiere_cle'],
  ['a first contact without proof', {}, { signPub, ecdhPub }, 'pin absente premiere_cle'],
  ['a first contact with a false proof', null, { signPub, ecdhPub: renewed, ecdhProof }, 'pin invalide premiere_cle'],
  ['the same keys', held, { ...held }, 'identique valide meme_cle'],
  ['the same keys with a false proof', held, { ...held, ecdhProof: 'x' }, 'identique invalide meme_cle'],
  [
    'a signed new agreement key',
    held,
    { signPub, ecdhPub: renewed, ecdhProof: await keyBinding(ana.sign.private, signPub, renewed) },
    'quarantaine valide cle_accord_changee',
  ],
  ['an unsigned new agreement key', held, { signPub, ecdhPub: renewed }, 'quarantaine absente cle_accord_changee'],
  ['a new agreement key with the old proof', held, { ...held, ecdhPub: renewed }, 'quarantaine invalide preuve_invalide'],
  ['another identity', held, { signPub: eve.sign.public, ecdhPub }, 'quarantaine absente identite_changee'],
  ['another identity, false proof', held, { ...held, signPub: eve.sign.public }, 'quarantaine invalide preuve_invalide'],
  [
    'keys against a half key held',
    { ...held, ecdhPub: halfKey as typeof ecdhPub },
    held,
    'quarantaine valide cle_accord_changee',
  ],
])('%s', async (_name, existing, proposed, expected) => {
  const { action, liaison, raison } = await deciderCles(existing, proposed);
  expect(`${action} ${liaison} ${raison}`).toBe(expected);
});

test('a contact is marked for a waiting change or a false proof, not for a missing one', () => {
  expect(alerteCles(null)).toBe(false);
  expect(alerteCles({ binding: 'absente', keyChange: null })).toBe(false);
  expect(alerteCles({ binding: 'invalide' })).toBe(true);
  expect(alerteCles({ binding: 'valide', keyChange: {} })).toBe(true);
  // Two missing keys are not the same key: `sameKey` demands an `x` and a `y`.
  expect(memesCles({}, {})).toBe(false);
});
