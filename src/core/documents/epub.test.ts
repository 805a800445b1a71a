/*
 * Feeds `lireEpub` archives that are zipped in memory, so that a reading test runs the whole way
 * from container and package to the chapters' blocks. `pack` writes the package, `read` zips the
 * files and reads them back, and `textsOf` reduces a book to one string per chapter. A book that
 * can't be read is expected as null, never as an exception.
 */
import { expect, test } from 'vitest';
import { deflated, type ZipFile, zip } from '../../../tests/support/zip.ts';
import { EPUB_CARACTERES_MAX, estEpub, lireEpub } from './epub.ts';

const XHTML = 'application/xhtml+xml';
const container = (path: string) => `<container><rootfiles><rootfile full-path="${path}"/></rootfiles></container>`;

/** A package that lists and reads the given files in their order. */
const pack = (hrefs: string[], metadata = '', spine = hrefs.map((_, at) => `i${at}`)) => `<?xml version="1.0"?>
  <opf:package><opf:metadata>${metadata}</opf:metadata>
  <opf:manifest>${hrefs.map((href, at) => `<opf:item id='i${at}' href="${href}" media-type="${/png$/.test(href) ? 'image/png' : XHTML}"/>`).join('')}</opf:manifest>
  <opf:spine>${spine.map(id => `<opf:itemref idref="${id}"/>`).join('')}</opf:spine></opf:package>`;

const read = (files: Record<string, string | Uint8Array> | ZipFile[], name = '') => lireEpub(new File([zip(files)], name));
const textsOf = (book: Awaited<ReturnType<typeof lireEpub>>) =>
  book?.chapitres.map(({ blocs }) => blocs.map(({ texte }) => texte).join('|'));

// Parameters after the semicolon, case and outer spaces don't count in a type. A name needs at
// least one character before '.epub', and only its last path segment is looked at.
test.each([
  ['application/octet-stream', 'Le livre.EPUB', true],
  [' Application/EPUB+zip; v=3', 'livre', true],
  ['', '.epub', false],
  ['', 'dossier.epub/livre', false],
  ['application/zip', 'livre.epub.zip', false],
  [null, undefined, false],
])('type %s and name %s: a book is %s', (mime, nom, answer) => expect(estEpub(mime, nom)).toBe(answer));

test('a book is read in its order, with what it says of itself', async () => {
  // Tags turn into spaces and runs of white space, the no-break space included, into a single one,
  // hence 'Les misérables I'. Repeated and empty authors go before the first three are taken, so
  // 'C' still gets in and 'D' does not.
  const metadata = `<dc:title id="t">Les&#160;mis&eacute;rables <i>I</i></dc:title><dc:language>fr-FR</dc:language>
    ${['Hugo', 'Hugo', '', 'A &amp; B', 'C', 'D'].map(name => `<dc:creator>${name}</dc:creator>`).join('')}`;
  // `pack` numbers these i0 to i4, and the reading order below names them by those ids. The image,
  // the absent file and the unknown i9 are skipped, while i0 is read twice. '../seul.xhtml'
  // resolves to 'seul.xhtml', which is then found by the end of its path in 'racine/'.
  const hrefs = ['b.xhtml', 'une%20image.png', 'Texte/A%20b.xhtml?x#haut', '../seul.xhtml', 'absent.xhtml'];
  const book = await read([
    { nom: 'mimetype', contenu: 'application/epub+zip' },
    { nom: 'META-INF/container.xml', contenu: container('OEBPS/livre%2Eopf') },
    {
      nom: 'OEBPS/livre.opf',
      contenu: await deflated(pack(hrefs, metadata, ['i2', 'i1', 'i0', 'i4', 'i9', 'i3', 'i0'])),
      methode: 8,
    },
    { nom: 'oebps/texte/a B.xhtml', contenu: '<html><head><title>x</title></head><body><p>un</p><h2>Fin</h2></body></html>' },
    { nom: 'OEBPS/b.xhtml', contenu: '\uFEFF<p>deux</p>' },
    { nom: 'autre/b.xhtml', contenu: '<p>faux</p>' },
    {
      nom: 'racine/seul.xhtml',
      contenu: new Uint8Array(
        [0xff, 0xfe, ...'<p>é</p>'].flatMap(unit => (typeof unit === 'string' ? [unit.charCodeAt(0), 0] : unit)),
      ),
    },
  ]);
  expect(textsOf(book)).toEqual(['un|Fin', 'deux', 'é', 'deux']);
  // The characters are those of the kept blocks: 2 + 3 + 4 + 1 + 4 = 14, with the repeated chapter
  // counted again.
  expect(book).toMatchObject({ titre: 'Les misérables I', auteur: 'Hugo, A & B, C', langue: 'fr-FR', caracteres: 14 });
  // A chapter without a heading is numbered by its place among the chapters kept, so skipped files
  // leave no gap.
  expect(book?.chapitres.map(({ titre }) => titre)).toEqual(['Fin', 'Chapitre 2', 'Chapitre 3', 'Chapitre 4']);
  expect(book?.chapitres[0]?.id).toBe('oebps/texte/a B.xhtml');
});

test('a chapter is found under an accented name, however the archive writes it', async () => {
  const names = ['1.xhtml', 'Été.xhtml', '3.xhtml'];
  // The archive holds the names decomposed; `keyOf` composes both sides before they are compared.
  const files = names.map((nom): ZipFile => ({ nom: nom.normalize('NFD'), contenu: `<p>${nom}</p>`, drapeaux: 0 }));
  expect(textsOf(await read([{ nom: 'a.opf', contenu: pack(names) }, ...files]))).toEqual(names);
});

test('without a container the package called content.opf is read, and the file names the book', async () => {
  const files = { 'autre.opf': pack(['x']), 'OEBPS/content.opf': pack(['a']), 'OEBPS/a': '<p>a</p>', x: '<p>x</p>' };
  expect(textsOf(await read(files))).toEqual(['a']);
  expect((await read(files, 'Mon livre.v2.epub'))?.titre).toBe('Mon livre.v2');
  // A container that names an absent package is not overruled by the search for .opf files: the
  // package reads as empty, and no chapter means null.
  expect(await read({ ...files, 'META-INF/container.xml': container('nulle/part.opf') })).toBeNull();
});

test('a long book ends after 300 chapters or 800,000 characters, never with half a character', async () => {
  // 'ab' uses 2 characters of the budget before `texte` comes, and each 'non' shows whether
  // reading went on.
  const long = (texte: string) => read({ 'a.opf': pack(['a', 'b']), a: `<p>ab</p><p>${texte}</p><p>non</p>`, b: '<p>non</p>' });
  expect(await long('x'.repeat(EPUB_CARACTERES_MAX))).toMatchObject({ caracteres: 800_000, tronque: true });
  // 799,998 characters are left for a text of 799,999 whose last two units are one emoji. Cutting
  // at the limit would split it, so the whole emoji goes and 2 + 799,997 remain.
  const cut = await long(`${'x'.repeat(EPUB_CARACTERES_MAX - 3)}🙂`);
  expect([cut?.caracteres, cut?.chapitres.length]).toEqual([799_999, 1]);
  // 2 + 799,992 + 3 + 3 is exactly 800,000: a budget used up by the very last block is no
  // truncation.
  expect(await long('x'.repeat(EPUB_CARACTERES_MAX - 8))).toMatchObject({ caracteres: 800_000, tronque: false });
  const chapters = (count: number) => read({ 'a.opf': pack(Array<string>(count).fill('a')), a: '<p>a</p>' });
  expect(await chapters(300)).toMatchObject({ chapitres: { length: 300 }, tronque: false });
  expect(await chapters(301)).toMatchObject({ chapitres: { length: 300 }, tronque: true });
});

test('a title without end leaves a book readable, and is not handed on', async () => {
  const book = await read({ 'a.opf': pack(['a'], `<dc:title>${'x'.repeat(1e6)}</dc:title>`), a: '<p>a</p>' });
  expect([book?.titre.length, textsOf(book)]).toEqual([10_000, ['a']]);
});

// The random bytes are all but certain to contain a zero byte, which marks a page as no text. The
// short page has none and is left out only because encryption.xml lists it; its escaped URI is
// resolved like any other path.
test.each<[string, Record<string, string | Uint8Array>]>([
  ['nothing', {}],
  ['no reading order', { 'a.opf': pack(['a'], '', []), a: '<p>a</p>' }],
  ['a package larger than any honest one', { 'a.opf': pack(['a'], ' '.repeat(8 * 2 ** 20)), a: '<p>a</p>' }],
  ['images only', { 'a.opf': pack(['a.png']), 'a.png': '<p>a</p>' }],
  ['encrypted pages', { 'a.opf': pack(['a']), a: crypto.getRandomValues(new Uint8Array(9000)) }],
  [
    'short encrypted pages',
    { 'a.opf': pack(['a%20b']), 'a b': 'x%£', 'META-INF/encryption.xml': '<enc:CipherReference URI="a%20b"/>' },
  ],
])('a book with %s can not be read', async (_, files) => expect(await read(files)).toBeNull());

test.each([
  ['no archive', new Blob(['<p>a</p>'.repeat(9)])],
  ['an empty file', new Blob([])],
  ['a missing one', undefined as unknown as Blob],
  ['one that is too large', { size: 80 * 2 ** 20 + 1, arrayBuffer: () => new ArrayBuffer(0) } as unknown as Blob],
])('%s is no book', async (_, blob) => expect(await lireEpub(blob)).toBeNull());

// The declared size of 8 passes the check made before extraction, so the limit has to hold on what
// `Archive.text` really extracts. A chapter left without blocks is skipped and the next one is
// still read.
test('a chapter that is larger than it was said to be is left out', async () => {
  const contenu = await deflated('<p>a</p>', 2 ** 20 + 1);
  const files = [
    { nom: 'content.opf', contenu: pack(['a', 'b']) },
    { nom: 'a', contenu, methode: 8, taille: 8 },
    { nom: 'b', contenu: '<p>b</p>' },
  ];
  expect(textsOf(await read(files))).toEqual(['b']);
});
