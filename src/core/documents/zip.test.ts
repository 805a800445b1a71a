/*
 * Checks the reading of ZIP archives against small ones built in memory by `zip`, whose options
 * bend single header fields to make the odd cases. Reading goes in two steps: `lireArchive` lists
 * the entries from the directory, then `extraireEntree` takes one of these and returns its bytes.
 * Neither throws on bad input, so failures are expected as null.
 */
import { expect, test } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { deflated, type ZipFile, zip } from '../../../tests/support/zip.ts';
import { extraireEntree, lireArchive } from './zip.ts';

const MIB = 2 ** 20;

/** The content of an archive's first file. */
async function firstOf(archive: Uint8Array): Promise<string | null> {
  // An unreadable or empty archive leaves undefined here, which `extraireEntree` answers with
  // null.
  const content = await extraireEntree(archive, lireArchive(archive)?.entrees[0]);
  return content && new TextDecoder().decode(content);
}

const two = { 'notes/': '', 'notes/cours.txt': 'Bonjour' };

test('an archive lists what it holds', () => {
  // 0x82 alone is not valid UTF-8, so the comment falls back to the CP437 table: 0x82 - 0x80 = 2,
  // the third character, "é".
  const archive = lireArchive(zip(two, { comment: new Uint8Array([0x52, 0x82, 0x73]) }));
  expect(archive).toMatchObject({ total: 2, tronque: false, commentaire: 'Rés' });
  expect(archive?.entrees.map(({ nom, taille }) => [nom, taille])).toEqual([
    ['notes/', 0],
    ['notes/cours.txt', 7],
  ]);
});

// The flag decides first. With it, bad bytes become U+FFFD; without it, strict UTF-8 is tried
// before CP437. Nothing normalizes a name, so the decomposed accents come back decomposed.
test.each<[string, ZipFile, string]>([
  ['by its flag', { nom: 'Élève.txt' }, 'Élève.txt'],
  ['in the old way', { nom: new Uint8Array([0x52, 0x82, 0x73]), drapeaux: 0 }, 'Rés'],
  ['without the flag that it should have', { nom: 'Élève.txt'.normalize('NFD'), drapeaux: 0 }, 'Élève.txt'.normalize('NFD')],
  ['in the old way, with the flag', { nom: new Uint8Array([0x52, 0x82, 0x73]) }, 'R\uFFFDs'],
])('a name written %s is read', (_how, file, nom) => {
  expect(lireArchive(zip([file]))?.entrees[0]?.nom).toBe(nom);
});

// The end record is searched from the back. The 40 zeros hold no signature, and the record inside
// the comment claims 500 bytes that don't fit, so the search goes on to the true one. A count of 0
// is replaced by the 2 entries found.
test.each([
  { end: {}, what: 'what follows its end', after: 40 },
  { end: { comment: zip({}, { commentLength: 500 }) }, what: 'a comment that holds an end record' },
  { end: { total: 0 }, what: 'a count that was left out' },
])('an archive is read despite $what', ({ end, after = 0 }) => {
  const archive = zip(two, end);
  const longer = new Uint8Array(archive.length + after);
  longer.set(archive);
  expect(lireArchive(longer)).toMatchObject({ total: 2, tronque: false, entrees: { length: 2 } });
});

test('an empty archive holds nothing', () => {
  expect(lireArchive(zip({}))).toEqual({ entrees: [], total: 0, tronque: false, commentaire: '' });
});

// Each case stops at another check. The text has 28 bytes, enough for an end record, but no
// signature; at offset 3 no directory header is found although two are announced; 0xffff is the
// ZIP64 marker.
test.each([
  ['nothing', null],
  ['a text', new TextEncoder().encode('Bonjour à toutes et à tous')],
  ['an archive that begins elsewhere', zip(two, { start: 3 })],
  ['a directory beyond the end', zip(two, { start: 5000 })],
  ['an archive of the large kind', zip(two, { total: 0xffff })],
])('%s is no archive', (_what, octets) => {
  expect(lireArchive(octets)).toBeNull();
});

test('of an archive of many files the first 5,000 are read', () => {
  const archive = lireArchive(zip(Array.from({ length: 5001 }, (_, at) => ({ nom: `${at}.txt` }))));
  expect(archive).toMatchObject({ total: 5001, tronque: true, entrees: { length: 5000 } });
});

// The recorded size only shortens stored files: min(3, 7) gives "Bon", min(30, 7) the whole text.
// Deflated data is inflated to its end, whatever size is recorded.
test('a file comes out as it went in', async () => {
  const contenu = await deflated('Bonjour');
  expect(await firstOf(zip({ a: 'Bonjour' }))).toBe('Bonjour');
  expect(await firstOf(zip([{ nom: 'a', contenu, methode: 8 }]))).toBe('Bonjour');
  expect(await firstOf(zip([{ nom: 'a', contenu, methode: 8, extra: 9, taille: 3 }]))).toBe('Bonjour');
  expect(await firstOf(zip([{ nom: 'a', contenu: 'Bonjour', taille: 3 }]))).toBe('Bon');
  expect(await firstOf(zip([{ nom: 'a', contenu: 'Bonjour', taille: 30 }]))).toBe('Bonjour');
});

// Plain text passed off as deflate fails to inflate; 12 is neither stored nor deflated; 5000 bytes
// run past the archive. The last two get -1 as the place of their data.
test.each<[string, Partial<ZipFile>]>([
  ['damaged', { methode: 8 }],
  ['packed in another way', { methode: 12 }],
  ['said to be longer than the archive', { compresse: 5000 }],
  ['of the large kind', { local: 0xffffffff }],
  ['somewhere else', { local: 2 }],
])('a file that is %s is null', async (_what, fields) => {
  expect(await firstOf(zip([{ nom: 'a', contenu: 'Bonjour', ...fields }]))).toBeNull();
});

// Exactly 64 MiB still passes, since only a larger total is given up. The 512 MiB file must stop
// just past that limit, so it should cost about as much as the honest one; four times leaves room
// for noise yet stays below the eightfold cost of a full read.
test('a file of 64 MiB is read, and a longer one is given up as soon as it is', async () => {
  const zeros = new Uint8Array(MIB);
  const pack = async (mib: number) => zip([{ nom: 'zeros', contenu: await deflated(zeros, mib), methode: 8 }]);
  const timeOf = async (archive: Uint8Array, length: number | undefined) => {
    const start = performance.now();
    expect((await extraireEntree(archive, lireArchive(archive)!.entrees[0]))?.length).toBe(length);
    return performance.now() - start;
  };
  const [honest, endless] = [await pack(64), await pack(512)];
  // Read to its end it would take eight times as long each time, on a busy machine now and then
  await eventually(async () => {
    const time = await timeOf(honest, 64 * MIB);
    expect(await timeOf(endless, undefined)).toBeLessThan(4 * time);
  });
});
