/*
 * Runs the preview of documents from end to end: small files are built in memory, passed through
 * the public entry point and compared with the text or list of files that comes back. The limits
 * on size, length and time are tried on both sides where that matters. The last tests replace the
 * global Worker, so that a reader that hangs or cannot load is met on purpose; the hook before
 * them restores the globals and the clock.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { deflated, type ZipFile, zip } from '../../../tests/support/zip.ts';
import { extraireApercuDocument, typeApercu } from './apercu-docs.ts';
import { MESSAGE_ILLISIBLE, type OfficePreview } from './office.ts';

const MIB = 2 ** 20;

// The type is cut at the semicolon, trimmed and lowercased, and wins over the name of a zip.
// '.txt' starts with its only dot, so it has no extension. 'constructor' finds nothing, because
// the types are looked up in a Map and not in an object.
test.each([
  [' TEXT/Plain; charset=utf-8', 'paquet.zip', 'texte'],
  ['application/octet-stream', 'cours.docx', 'docx'],
  [null, 'Notes.TXT', 'texte'],
  [undefined, '.txt', 'aucun'],
  ['', 'notes.', 'aucun'],
  ['constructor', 'archive.tar.gz', 'aucun'],
])('a document of type %s with the name %s is shown as %s', (mime, nom, kind) => {
  expect(typeApercu(mime, nom)).toBe(kind);
});

/**
 * No type is given, so the extension alone decides how the content is read.
 */
const read = (content: BlobPart, nom: string) => extraireApercuDocument(new Blob([content]), { nom });

test('a text is shown from its beginning', async () => {
  expect(await read('\uFEFFa\r\nb ', 'dossier/notes.txt')).toEqual({
    type: 'texte',
    titre: 'notes.txt',
    texte: 'a\nb ',
    tronque: false,
  });
  // With no bytes the share of NULs is 0/0, which is NaN and above no limit, so an empty text
  // still counts as text.
  expect(await read('', 'notes.txt')).toMatchObject({ texte: '', tronque: false });
  expect(await read('a'.repeat(300_001), 'notes.txt')).toMatchObject({ texte: 'a'.repeat(300_000), tronque: true });
  // Each é takes two bytes, so these letters fill the 2 MiB that are read at most, and the last
  // letter lies beyond them.
  expect(await read('é'.repeat(MIB) + 'a', 'notes.txt')).toMatchObject({ tronque: true });
});

test('a program under the name of a text is none', async () => {
  const bytes = new Uint8Array(100).fill(65);
  // Five NULs in 100 bytes are exactly the 5% allowed; the sixth goes over. Both calls fill the
  // same array, which is fine because a Blob copies its bytes when it is made.
  expect(await read(bytes.fill(0, 0, 5), 'notes.txt')).toMatchObject({ type: 'texte' });
  expect(await read(bytes.fill(0, 0, 6), 'notes.txt')).toBeNull();
});

test('an archive shows its files, without the folders', async () => {
  const files = [...Array(2001).keys()].map((at): ZipFile => ({ nom: `photos/${at}.jpg`, taille: 7 }));
  expect(await read(zip([{ nom: 'photos/' }, ...files.slice(0, 2)]), 'a.zip')).toEqual({
    type: 'archive',
    titre: 'a.zip',
    fichiers: [
      { nom: 'photos/0.jpg', taille: 7 },
      { nom: 'photos/1.jpg', taille: 7 },
    ],
    total: 2,
    tronque: false,
  });
  // The list stops at 2000 files, but the total comes from the archive: 2002 entries less the one
  // folder give 2001.
  expect(await read(zip([{ nom: 'photos/' }, ...files]), 'a.zip')).toMatchObject({
    fichiers: { length: 2000 },
    total: 2001,
    tronque: true,
  });
  expect(await read(zip({}), 'a.zip')).toMatchObject({ fichiers: [], total: 0, tronque: false });
});

const p = '<w:p><w:t>Bonjour</w:t></w:p>';
const slide = (text: string) => `<a:t>${text}</a:t>`;
const sheet = (text: string) => `<row><c t="s"><v>0</v></c><c><v>${text}</v></c></row>`;
/**
 * The index lists r2 before r1, so sheet2 must come first. The empty name is replaced by the
 * sheet's position, and r9 leads to no file, so that sheet is left out. One target is relative,
 * the other starts at the root of the archive.
 */
const workbook = {
  'xl/workbook.xml':
    '<sheets><sheet name="Notes &amp; co" r:id="r2"/><sheet name="" r:id="r1"/><sheet name="x" r:id="r9"/></sheets>',
  'xl/_rels/workbook.xml.rels':
    '<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Target="/xl/worksheets/sheet2.xml"/></Relationships>',
  'xl/sharedStrings.xml': '<si><t>Total</t></si>',
};
const sheets = { 'xl/worksheets/sheet2.xml': sheet('2'), 'xl/worksheets/sheet1.xml': sheet('1') };

// Slides go by number and not by text, so slide2 precedes slide10, and their headings count
// positions. Names of parts match whatever their case.
test.each<[string, string, Record<string, string>, string]>([
  ['a DOCX', 'a.docx', { 'Word/Document.xml': p }, 'Bonjour'],
  [
    'a DOCX whose text has another name',
    'a.docx',
    { 'word/document2.xml': p, '_rels/.rels': '<Relationship Type="x/officeDocument" Target="/word/document2.xml"/>' },
    'Bonjour',
  ],
  ['an ODT', 'a.odt', { 'content.xml': '<text:p>Bonjour</text:p>' }, 'Bonjour'],
  [
    'a PPTX',
    'a.pptx',
    { 'ppt/slides/slide10.xml': slide('dix'), 'ppt/slides/slide2.xml': slide('deux') },
    'Diapositive 1\ndeux\n\nDiapositive 2\ndix',
  ],
  ['an XLSX', 'a.xlsx', { ...workbook, ...sheets }, 'Feuille : Notes & co\nTotal\t2\n\nFeuille : Feuille 2\nTotal\t1'],
  ['an XLSX without its index', 'a.xlsx', sheets, 'Feuille : Feuille 1\n1\n\nFeuille : Feuille 2\n2'],
])('%s shows its text', async (_what, nom, files, texte) => {
  expect(await read(zip(files), nom)).toEqual({ type: 'bureautique', format: nom.slice(2), titre: nom, texte, tronque: false });
});

test('a workbook whose tags all have a prefix shows the same text', async () => {
  const files = { ...workbook, ...sheets };
  // The expression puts the prefix into opening and closing tags alike. The relationships keep
  // their plain tags.
  const prefixed = Object.entries(files).map(([nom, xml]) => [
    nom,
    nom.endsWith('.rels') ? xml : `<?xml version="1.0"?>\n<x:root>${xml.replace(/<(\/?)/g, '<$1x:')}</x:root>`,
  ]);
  expect(await read(zip(Object.fromEntries(prefixed)), 'a.xlsx')).toEqual(await read(zip(files), 'a.xlsx'));
});

test('a document in UTF-16 is read', async () => {
  // The units are written in the byte order of the machine, and the mark at the front tells the
  // reader which one that is.
  const units = Uint16Array.from(`\uFEFF${sheet('é')}`, unit => unit.charCodeAt(0));
  const preview = await read(zip({ 'xl/worksheets/sheet1.xml': new Uint8Array(units.buffer) }), 'a.xlsx');
  expect(preview).toMatchObject({ texte: 'Feuille : Feuille 1\né' });
});

test.each(['a.odt', 'a.docx'])('%s with encrypted parts is no page of noise', async nom => {
  const noise = crypto.getRandomValues(new Uint8Array(9000));
  // Both names are there for either format, so the answer cannot be that a part is absent.
  const files = { 'content.xml': noise, 'word/document.xml': noise };
  expect(await read(zip(files), nom)).toEqual({ type: 'erreur', titre: nom, message: MESSAGE_ILLISIBLE });
});

// An empty object still makes a valid archive, so each format can name what it lacks. Null stands
// for content that is no archive at all.
test.each([
  ['a.docx', {}, 'Ce document Word est incomplet : word/document.xml est absent.'],
  ['a.odt', {}, 'Ce document LibreOffice est incomplet : content.xml est absent.'],
  ['a.pptx', {}, 'Cette présentation ne contient aucune diapositive lisible.'],
  ['a.xlsx', {}, 'Ce classeur ne contient aucune feuille lisible.'],
  ['a.zip', null, MESSAGE_ILLISIBLE],
  ['a.docx', null, MESSAGE_ILLISIBLE],
])('%s with nothing in it says so', async (nom, files, message) => {
  expect(await read(files ? zip(files) : 'Bonjour', nom)).toEqual({ type: 'erreur', titre: nom, message });
});

test('nothing is read of a document above 20 MiB', async () => {
  // Exactly 20 MiB is still opened, and fails because zeros are no archive; one byte more gives
  // null before any reading.
  const [whole, one] = [new Uint8Array(20 * MIB), new Uint8Array(1)];
  expect(await extraireApercuDocument(new Blob([whole]), { nom: 'a.zip' })).toMatchObject({ type: 'erreur' });
  expect(await extraireApercuDocument(new Blob([whole, one]), { nom: 'a.zip' })).toBeNull();
  expect(await extraireApercuDocument(null, { nom: 'a.zip' })).toMatchObject({ type: 'erreur' });
});

test('one long text in every cell of a workbook takes no more room than it may', async () => {
  // Written out in all 800 cells, this text would come to about 23 GiB, though the compressed file
  // is small enough to be accepted.
  const strings = await deflated(`<si><t>${'x'.repeat(30 * MIB)}</t></si>`);
  const file = zip([
    { nom: 'xl/worksheets/sheet1.xml', contenu: '<row><c t="s"><v>0</v></c><c t="s"><v>0</v></c></row>'.repeat(400) },
    { nom: 'xl/sharedStrings.xml', contenu: strings, methode: 8 },
  ]);
  const preview = await read(file, 'a.xlsx');
  expect(preview).toMatchObject({ type: 'bureautique', tronque: true });
  expect((preview as OfficePreview).texte.length).toBe(300_000);
});

/** Has the documents read by another script. */
function readWith(script: string) {
  const ended = vi.fn();
  vi.stubGlobal(
    'Worker',
    class extends Worker {
      /**
       * Ignores the address that the code under test passes and loads the given script instead.
       */
      constructor() {
        super(script);
      }
      override terminate() {
        ended();
        // The real worker must end too, or the endless loop of the timeout test would go on
        // running.
        super.terminate();
      }
    },
  );
  return ended;
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a document that takes longer than 15 s is given up, and its worker ended', async () => {
  const ended = readWith('data:text/javascript,for(;;);');
  // Only setTimeout is faked; the rest of the clock stays real.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  // Not awaited yet: the promise can settle only once the clock has been moved on by hand.
  const preview = read('Bonjour', 'a.txt');
  vi.advanceTimersByTime(14_999);
  expect(ended).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(await preview).toEqual({ type: 'erreur', titre: 'a.txt', message: 'La lecture du document a pris trop de temps.' });
  expect(ended).toHaveBeenCalledOnce();
});

test('a document is not called damaged when its reader could not be loaded', async () => {
  // The failed import raises an error without the code of a timeout, so the result is null and not
  // an error preview.
  readWith('data:text/javascript,import "/nowhere.js"');
  expect(await read('Bonjour', 'a.txt')).toBeNull();
});
