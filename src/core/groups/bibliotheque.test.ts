/*
 * Checks the rules of a group's library: which entries and manifests are valid, how an entry is
 * added, replaced or removed, and what holds after another member's list has come. Nearly every
 * test builds its input with `entry` and `manifest`, which start from a plain valid form and
 * override the fields under test. `fusionner` is tested for which manifest is newer, `reunir` for
 * which documents and authors survive. Search, the quota and signatures come last.
 */
import { expect, test } from 'vitest';
import { generateIdentity } from '../transport/crypto.ts';
import {
  ajouterEntree,
  entreeValide,
  fusionner,
  manifesteValide,
  manifesteVide,
  newEntryId,
  normaliserEntree,
  retirerEntree,
  reunir,
  validerEntree,
} from './bibliotheque.ts';
import { signerBibliotheque, signerEtat, verifierBibliotheque } from './groupe.ts';
import { quotaLocal, rechercher } from './library-search.ts';
import type { GroupState, LibraryEntry, LibraryManifest } from './types.ts';

const GO = 1024 ** 3;

/**
 * Valid as it stands, so a fault found in a test comes from `fields` alone. The id carries no
 * author's mark: tests that need one make it with `newEntryId`.
 */
const entry = (fields: object = {}): LibraryEntry => ({
  id: 'lib_1',
  blobId: 'ab'.repeat(16),
  name: 'Partiel 2025',
  mime: 'application/pdf',
  size: 1000,
  sha256: 'cd'.repeat(32),
  cle: `${'A'.repeat(43)}=`,
  nbBlocs: 1,
  tailleBloc: 8 * 1024 * 1024,
  subject: 'Analyse',
  type: 'annales',
  tags: [],
  author: 'kl-AAAA-AAAA',
  ts: 1000,
  pinned: false,
  ...fields,
});
const manifest = (fields: Partial<LibraryManifest>): LibraryManifest => ({ ...manifesteVide('g_1'), ...fields });
const ids = ({ entries }: LibraryManifest) => entries.map(({ id }) => id);

// The codes are compared in order, which is that of the checks and not of the fields given here.
// Tags that are no list, or too many, give only `tags_invalides`, as the check of single tags then
// passes. The key fails because 43 characters must stand before a single `=`.
test.each<[object, string[]]>([
  [{ tags: undefined, subject: '', ts: undefined, author: undefined, pinned: undefined }, []],
  [{ tags: null }, ['tags_invalides']],
  [{ tags: Array(9).fill('a') }, ['tags_invalides']],
  [{ tags: ['a'.repeat(25)] }, ['tag_invalide']],
  [{ subject: 'a'.repeat(41) }, ['matiere_invalide']],
  [{ cle: `${'A'.repeat(42)}==` }, ['cle_invalide']],
  [
    { id: ' ', blobId: 'AB'.repeat(16), type: 'livre', size: 0, ts: 0 },
    ['id_invalide', 'blob_invalide', 'taille_invalide', 'type_invalide', 'date_invalide'],
  ],
])('an entry with %o has the faults %o', (fields, codes) => {
  expect(validerEntree(entry(fields))).toEqual(codes);
});

// Blanks go before the cut, so the name keeps 120 letters and not 119. Of the tags, ` a ` and `a`
// become one, while the empty one and the number are dropped. `yes` is not `true`, so the entry is
// not pinned.
test('the normal form trims, cuts, lowers and cleans, and hides no fault', () => {
  const raw = {
    ...entry(),
    blobId: 'AB'.repeat(16),
    name: ` ${'n'.repeat(130)}`,
    tags: [' a ', 'a', '', 3, 'b'],
    pinned: 'yes',
    size: '7',
  };
  const clean = normaliserEntree(raw)!;
  expect(clean).toMatchObject({ blobId: 'ab'.repeat(16), name: 'n'.repeat(120), tags: ['a', 'b'], pinned: false, size: 7 });
  expect(entreeValide(clean)).toBe(true);
  expect(normaliserEntree([])).toBe(null);
});

test('a manifest tells each fault once, and how large it may be', () => {
  // Both entries have the same fault, but the codes are gathered in a set.
  expect(manifesteValide(manifest({ entries: [entry({ size: 0 }), entry({ size: 0 })] }))).toEqual(['taille_invalide']);
  expect(manifesteValide(manifest({ removed: [''], version: -1 }))).toEqual(['version_invalide', 'tombstones_invalides']);
  expect(manifesteValide(manifest({ removed: ['x'.repeat(256 * 1024)] }))).toEqual(['manifeste_trop_gros']);
  expect(manifesteValide([])).toEqual(['manifeste_absent']);
});

test('a full library still takes a new form of an entry, and a removed one can come back', () => {
  // 300 entries are as many as a library takes. Putting `lib_0` in again still works because the
  // old form is taken out before the count: 299 others and the new one.
  const entries = Array.from({ length: 300 }, (_, at) => entry({ id: `lib_${at}` }));
  const full = manifest({ entries, version: 4, removed: ['lib_x'] });
  const replaced = ajouterEntree(full, entry({ id: 'lib_0', name: 'Corrigé' }), { par: 'kl-BBBB-BBBB', quand: 9 });
  expect(replaced).toMatchObject({
    version: 5,
    updatedAt: 9,
    updatedBy: 'kl-BBBB-BBBB',
    signer: 'kl-BBBB-BBBB',
    signature: null,
  });
  // A replaced entry moves to the end of the list.
  expect(replaced.entries.at(-1)).toMatchObject({ id: 'lib_0', name: 'Corrigé' });
  // `lib_x` is not among the entries, so all 300 count as others and there is no place.
  expect(() => ajouterEntree(full, entry({ id: 'lib_x' }))).toThrow('bibliotheque_pleine');
  expect(() => ajouterEntree(full, entry({ size: 0 }))).toThrow('entree_invalide');

  const less = retirerEntree(full, 'lib_7');
  expect(less.removed).toEqual(['lib_x', 'lib_7']);
  expect(() => retirerEntree(less, 'lib_7')).toThrow('entree_inconnue');
  // Adding an id again takes it off the removals; otherwise the entry would be dropped at the next
  // merge.
  expect(ajouterEntree(less, entry({ id: 'lib_x' })).removed).toEqual(['lib_7']);
});

test('removing again and again leaves room for documents', () => {
  // Each id takes 23 characters in the list with quotes and comma, 69,000 together, so here the
  // number of removals is the limit and the oldest gives way to `lib_1`.
  const removed = Array.from({ length: 3000 }, (_, at) => `lib_${String(at).padStart(16, '0')}`);
  const next = retirerEntree(manifest({ entries: [entry()], removed }), 'lib_1');
  expect(next.removed).toHaveLength(3000);
  expect(next.removed.at(-1)).toBe('lib_1');
  // At 64 characters an id takes 67, and 3000 of them would need 201,000. Now the limit of 72,000
  // characters holds, which leaves fewer removals.
  const long = removed.map(id => id.padEnd(64, 'x'));
  expect(JSON.stringify(retirerEntree(manifest({ entries: [entry()], removed: long }), 'lib_1')).length).toBeLessThan(80_000);
});

// The held manifest has version 5, time 20 and author `kl-B`. At equal versions, time and author
// are compared as one text: `21:kl-A` comes after `20:kl-B`, and so does `20:kl-C`.
test.each<[string, Partial<LibraryManifest>, string, string[]]>([
  ['an older one changes nothing', { version: 4, removed: ['lib_1'] }, 'perimee', ['lib_1']],
  ['the same changes nothing', { version: 5, updatedAt: 20, updatedBy: 'kl-B' }, 'identique', ['lib_1']],
  ['of two at a time the later holds', { version: 5, updatedAt: 21, updatedBy: 'kl-A' }, 'plus_recent', ['lib_2']],
  ['at one instant the account decides', { version: 5, updatedAt: 20, updatedBy: 'kl-C' }, 'plus_recent', ['lib_2']],
  ['a newer one brings back nothing that was removed', { version: 6 }, 'plus_recent', ['lib_2']],
])('of two manifests, %s', (_, fields, raison, kept) => {
  const local = manifest({ version: 5, updatedAt: 20, updatedBy: 'kl-B', entries: [entry()], removed: ['lib_x'] });
  const received = manifest({ entries: [entry({ id: 'lib_x' }), entry({ id: 'lib_2' })], removed: ['lib_y'], ...fields });
  const { manifeste, applique, raison: why } = fusionner(local, received);
  // When the received manifest wins, `lib_1` is gone too: `fusionner` takes over its entries
  // alone, and adding documents up is left to `reunir`.
  expect([ids(manifeste), applique, why]).toEqual([kept, raison === 'plus_recent', raison]);
  if (applique) expect(manifeste.removed).toEqual(['lib_x', 'lib_y']);
});

test.each([false, true])(
  'no list makes a library longer than anybody takes, by longer documents or by removals (of an admin: %s)',
  leads => {
    const entries = Array.from({ length: 290 }, (_, at) => entry({ id: `lib_${at}`, subject: leads ? 'a\\'.repeat(20) : '' }));
    // A control character takes six characters in JSON, so names and tags within their own limits
    // can still make a manifest far too long.
    const tags = Array.from('abcdefgh', tag => '\u0001'.repeat(23) + tag);
    const name = '\u0001'.repeat(leads ? 60 : 120);
    const held = manifest({ entries: leads ? entries.slice(0, 280).map(one => ({ ...one, name })) : entries });
    expect(manifesteValide(held)).toEqual([]);
    const removed = Array.from({ length: 3000 }, (_, at) => `lib_${'x'.repeat(10)}${at}`);
    const received = leads
      ? manifest({ removed })
      : manifest({ entries: entries.map(one => ({ ...one, name, tags })), signer: 'kl-AAAA-AAAA' });
    // The received manifest with the merged fields laid over it is what must still be valid.
    const next = { ...received, ...reunir(held, received, { newer: true, leads, isSelf: false, isUnsure: false }) };
    expect(manifesteValide(next)).toEqual([]);
    // No document is lost: longer forms are refused once the room is used up, and removals are
    // forgotten instead of entries.
    expect(next.entries).toHaveLength(held.entries.length);
  },
);

test.each([
  ['an id that tells nobody', true, true],
  ['an id that tells nobody', false, false],
  ['his own id', true, false],
])(
  'who lists a document under %s gives way to this user’s other device (%s) with one of this user: %s',
  (id, isSelf, givesWay) => {
    const author = 'kl-BBBB-BBBB';
    // An id made for its author proves whose document it is, so not even this user's other device
    // can take it over.
    const other = entry({ ...(id === 'his own id' && { id: newEntryId(author) }), author, sha256: 'ef'.repeat(32) });
    const mine = entry({ id: other.id });
    const received = manifest({ entries: [mine], signer: mine.author });
    const { entries } = reunir(manifest({ entries: [other] }), received, {
      newer: true,
      leads: false,
      isSelf,
      isUnsure: false,
    });
    expect(entries).toEqual([givesWay ? mine : other]);
  },
);

const [AUTHOR, ROGUE, ADMIN, OTHER] = ['kl-AAAA-AAAA', 'kl-BBBB-BBBB', 'kl-CCCC-CCCC', 'kl-DDDD-DDDD'];
const claimed = true;

test.each([newEntryId(AUTHOR), 'lib_of_a_former_version'])(
  'no admin puts another file under a document that others have (%s)',
  id => {
    const entries = [entry({ id })];
    const other = { ...entries[0]!, sha256: 'ef'.repeat(32) };
    let held = manifest({ entries });
    // The admin first lists the file as his own, then under the author's name. Neither works: the
    // held entry is not in dispute, and only its author may change it.
    for (const author of [ROGUE, AUTHOR]) {
      const list = manifest({ signer: ROGUE, entries: [{ ...other, author }] });
      held = { ...held, ...reunir(held, list, { newer: true, leads: true, isSelf: false, isUnsure: false }) };
    }
    expect(held.entries).toEqual(entries);
  },
);

// Each row gives the held entry, who signs the received list, what it says and what remains. In
// the result ` ?` marks an author who is only claimed, and ` !` one whom somebody has denied. A
// first denial is only noted; a second from another member lets the new entry in.
test.each<[string, Partial<LibraryEntry>, string, Partial<LibraryEntry>, string]>([
  ['an admin settles whose a claimed one is', { author: ROGUE, claimed }, ADMIN, { author: AUTHOR }, `${AUTHOR} cours`],
  ['not where he was told so himself', { author: ROGUE, claimed }, ADMIN, { author: AUTHOR, claimed }, `${ROGUE} cours ?`],
  ['nor against who was there', { author: AUTHOR }, ADMIN, { author: ROGUE }, `${AUTHOR} cours`],
  ['a member settles nothing', { author: AUTHOR, claimed }, ROGUE, { author: ADMIN }, `${AUTHOR} cours ? !`],
  ['nor by claiming it', { author: AUTHOR, claimed, deniedBy: ROGUE }, ROGUE, { author: ROGUE }, `${AUTHOR} cours ? !`],
  ['nor by saying it again', { author: ROGUE, claimed, deniedBy: OTHER }, ROGUE, { author: ROGUE }, `${ROGUE} cours ? !`],
  ['two settle it', { author: ROGUE, claimed, deniedBy: OTHER }, AUTHOR, { author: AUTHOR }, `${AUTHOR} cours`],
  ['who else knows it from its author bears it out', { author: AUTHOR, claimed }, ROGUE, { author: AUTHOR }, `${AUTHOR} cours`],
  ['its author changes it', { author: AUTHOR }, AUTHOR, { author: AUTHOR, name: 'td' }, `${AUTHOR} td`],
  ['an old list undoes no change', { author: AUTHOR, claimed }, ADMIN, { author: AUTHOR, name: 'td' }, `${AUTHOR} cours ?`],
])('of documents under an id that tells nobody: %s', (_, before, signer, told, after) => {
  // Both lists bear the same signer, but only that of the received one decides.
  const [local, received] = [before, told].map(fields => manifest({ entries: [entry({ name: 'cours', ...fields })], signer }));
  const leads = signer === ADMIN;
  const { entries } = reunir(local!, received!, { newer: true, leads, isSelf: false, isUnsure: false });
  expect(entries.map(one => `${one.author} ${one.name}${one.claimed ? ' ?' : ''}${one.deniedBy ? ' !' : ''}`)).toEqual([after]);
});

test('search finds accents, tags and subjects, in the order asked for', () => {
  const library = manifest({
    entries: [
      entry({ id: 'a', name: 'Mécanique', ts: 1, size: 5 }),
      entry({ id: 'b', name: 'Épreuve', ts: 3, size: 9, type: 'td', tags: ['mécanique'] }),
      entry({ id: 'c', name: 'Zéro', ts: 2, size: 7, subject: 'Analyse 2', type: 'td' }),
    ],
  });
  const found = (options: object) =>
    rechercher(library, options)
      .map(({ id }) => id)
      .join('');
  // Without options the newest comes first.
  expect(found({})).toBe('bca');
  expect(found({ texte: ' MECA' })).toBe('ba');
  // `Analyse 2` is left out, so a subject must match as a whole, though not in case.
  expect(found({ matiere: 'analyse' })).toBe('ba');
  expect(found({ type: 'td' })).toBe('bc');
  // By name `Épreuve` comes first, as its accent does not count; by character codes it would be
  // last.
  expect([found({ tri: 'ancien' }), found({ tri: 'taille' }), found({ tri: 'nom' })]).toEqual(['acb', 'bca', 'bac']);
});

test('the quota is shown to the full, and never past it', () => {
  // A quota of -1 falls back to the default, and half a percent is shown as 1.
  expect(quotaLocal(manifest({ entries: [entry({ size: GO / 200 })] }), -1)).toMatchObject({ quota: GO, pourcentage: 1 });
  expect(quotaLocal(manifest({ entries: [entry({ size: 3 * GO })] }))).toMatchObject({ octets: 3 * GO, pourcentage: 100 });
});

test('a signature holds for one list, one signer and one kind of document', async () => {
  const { sign } = await generateIdentity();
  const signed = await signerBibliotheque(manifest({ entries: [entry()] }), sign.private, 'kl-A');
  // The trip through JSON stands for sending: the signature must hold for the content, not for the
  // object in memory.
  expect(await verifierBibliotheque(JSON.parse(JSON.stringify(signed)), sign.public)).toBe(true);
  // The same key signs the same fields as a group's state, and that signature must not pass for a
  // library's.
  const asState = await signerEtat(signed as unknown as GroupState, sign.private, 'kl-A');
  const forged = [
    { ...signed, signer: 'kl-B' },
    { ...signed, entries: [] },
    { ...signed, signature: asState.signature },
  ];
  for (const document of forged) expect(await verifierBibliotheque(document, sign.public)).toBe(false);
});
