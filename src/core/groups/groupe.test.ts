/*
 * Builds one unsigned first version of a group of two and holds the state functions against it:
 * canonical text, signatures, validation, roles, the step to a next version and invitation tokens.
 * The tests share that state and spread it into a copy where they need other fields, so it must
 * stay unaltered. One key pair signs everything and its thumbprint stands for both members: a
 * refused signature therefore comes from what was signed, not from another key.
 */
import { expect, test } from 'vitest';
import { generateIdentity, keyThumbprint } from '../transport/crypto.ts';
import { creerEtatGenesis } from './genesis.ts';
import {
  canonicalJson,
  etatSuivant,
  peut,
  resumeChangements,
  roleDe,
  signerBibliotheque,
  signerEtat,
  validerEtat,
  verifierBibliotheque,
  verifierEtat,
} from './groupe.ts';
import { parserJetonInvitation, signerInvitation, verifierJetonInvitation } from './invitations.ts';
import type { GroupState } from './types.ts';

const ANA = 'kl-AAAA-AAAA';
const BEN = 'kl-BBBB-BBBB';
const { sign } = await generateIdentity();
const print = await keyThumbprint(sign.public);
/**
 * ANA is both owner and listed member, yet must appear once: a repeat would bring
 * `membres_doublons` in the checks below.
 */
const first = creerEtatGenesis({ groupId: 'g_1', owner: ANA, members: [BEN, ANA], keys: { [ANA]: print, [BEN]: print } });

// An undefined member is dropped, but in an array it becomes null so that the others keep their
// places. NaN becomes null too, and a lone surrogate is written as an escape.
test('one value has one canonical text, whatever the order of its members', () => {
  expect(canonicalJson({ b: 1, a: [undefined, null], c: undefined })).toBe('{"a":[null,null],"b":1}');
  expect(canonicalJson({ é: '\u0001"/\ud800', A: Number.NaN, a: -3 })).toBe('{"A":null,"a":-3,"é":"\\u0001\\"/\\ud800"}');
});

test('a signature holds for one document of one kind, and for no other', async () => {
  const state = await signerEtat(first, sign.private, ANA);
  expect(validerEtat(state)).toEqual([]);
  expect(await verifierEtat(Object.fromEntries(Object.entries(state).reverse()) as any, sign.public)).toBe(true);
  expect(await verifierEtat({ ...state, genesisHash: 'x' }, sign.public)).toBe(false);
  expect(await verifierBibliotheque(state as any, sign.public)).toBe(false);
  expect(await verifierEtat((await signerBibliotheque(first as any, sign.private, ANA)) as any, sign.public)).toBe(false);
  let deep: unknown = [];
  // A recursive walk through so many levels can exhaust the stack: the answer has to be false, not
  // an exception.
  for (let n = 0; n < 50_000; n++) deep = [deep];
  expect(await verifierEtat({ ...state, deep } as any, sign.public)).toBe(false);
});

const pin = { msgId: 'm_1', by: ANA, ts: 1 };
const crowd = (count: number) => Array.from({ length: count }, (_, n) => `kl-AAAA-${String(n).padStart(4, '0')}`);
// The codes are compared as a whole and in order. [BEN, BEN] gives three: a repeat, no owner, and
// ANA's role left without a member. Rows that empty `roles` keep that last code out.
test.each<[string, Partial<Record<keyof GroupState, unknown>>, string[]]>([
  ['a name at its limit', { name: 'x'.repeat(120) }, []],
  ['a name beyond it', { name: 'x'.repeat(121) }, ['nom_invalide']],
  ['a photo beyond its limit', { avatar: 'x'.repeat(200_001) }, ['avatar_invalide']],
  ['50 pins', { pins: Array(50).fill(pin) }, []],
  ['51 pins', { pins: Array(51).fill(pin) }, ['epingles_invalides']],
  ['a slow mode beyond an hour', { permissions: { ...first.permissions, slowModeSeconds: 3601 } }, ['mode_lent_invalide']],
  ['501 members', { members: [ANA, ...crowd(500)], roles: {} }, ['membres_invalides', 'cle_membre_manquante']],
  ['members without the creator', { members: [BEN, BEN] }, ['membres_doublons', 'proprietaire_absent', 'role_hors_groupe']],
  ['a signer who is not the author', { updatedBy: BEN }, ['signataire_incoherent']],
  ['names that every object has', { members: [ANA, 'toString'], roles: {} }, ['membre_invalide', 'cle_membre_manquante']],
])('the check of a state with %s', (_what, fields, codes) => {
  // `first` has no signature, so any text fills the field: this check does not verify it.
  expect(validerEtat({ ...first, signature: 'x', ...fields })).toEqual(codes);
});

// `toString` is inherited by every object: as an id or an action it must find nothing.
test('the creator always leads; roles and permissions say who may do what', () => {
  const state = { ...first, roles: { [ANA]: 'member', [BEN]: 'moderator' } } as GroupState;
  expect([roleDe(state, ANA), roleDe(state, BEN), roleDe(state, 'toString')]).toEqual(['admin', 'moderator', 'member']);
  expect((['approve', 'pin', 'invite', 'rename', 'toString'] as any[]).map(one => peut(state, BEN, one))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
});

// The change asks for BEN as owner while removing him: ANA stays owner, and BEN's key remains
// though he has left.
test('a next version keeps its beginning and every key, and says what is new in it', () => {
  const next = etatSuivant(first, { members: [ANA], roles: {}, owner: BEN, name: 'Examens' }, { par: ANA });
  expect(next).toMatchObject({ version: 2, owner: ANA, keys: first.keys, genesisHash: canonicalJson(first.genesis) });
  expect(resumeChangements(first, next)).toEqual({
    ...{ updatedBy: ANA, renomme: 'Examens', ajoutes: [], partis: [BEN], roles: [] },
    ...{ lent: null, epingles: null, invitations: null },
  });
});

test('an invitation says who invited, until when, and under which epoch', async () => {
  const invitation = { groupId: 'g_1', inviterId: ANA, exp: 1000, epoch: 2 };
  const token = await signerInvitation(invitation, sign.private);
  const judge = async (fields: object, value: unknown = token) => {
    // `exp` counts seconds and `maintenant` milliseconds: 1000 still holds at 1,000,000 and has
    // expired one millisecond later.
    const verdict = await verifierJetonInvitation(value, {
      ...{ groupId: 'g_1', signPublicJwk: sign.public, epochAttendue: 2, maintenant: 1_000_000 },
      ...fields,
    });
    return verdict.ok || verdict.raison;
  };
  expect(await judge({})).toBe(true);
  expect(await judge({ maintenant: 1_000_001 })).toBe('expire');
  expect(await judge({ epochAttendue: 1 })).toBe('revoque');
  expect(await judge({ groupId: 'g_2' })).toBe('autre_groupe');
  expect(await judge({ inviterId: BEN })).toBe('autre_invitant');
  expect(await judge({ signPublicJwk: null })).toBe('cle_absente');
  expect(await judge({}, token.replace('.1000.', '.1001.'))).toBe('signature_invalide');
  expect(await judge({}, 'g_1.kl')).toBe('jeton_non_signe');
  // In turn: nothing, too few parts, an empty signature, a number that is none, a negative one,
  // and a part too many.
  for (const malformed of ['', 'a.b.c', 'a.b.1.1.', 'a.b.x.1.s', 'a.b.-1.1.s', 'a.b.1.1.s.t']) {
    expect(parserJetonInvitation(malformed)).toBeNull();
  }
});
