/*
 * Checks the PDF preview helpers on plain values, without opening a PDF: text search, type
 * detection, page and size limits, and the coding of failures. The expected values show that odd
 * input such as NaN, null or a zero size gets an answer instead of an exception.
 */
import { expect, test } from 'vitest';
import { erreurAvecCode, estErreurMoteurPdf, estPdf, pageBornee, tailleAjustee, trouverOccurrences } from './apercu-pdf.ts';

test.each([
  ['echeance', 'Échéance', [[0, 8]]],
  [
    'ete',
    'ÉTÉ été',
    [
      [0, 3],
      [4, 7],
    ],
  ],
  [
    'aa',
    'aaaa',
    [
      [0, 2],
      [2, 4],
    ],
  ],
  ['strasse', 'Straße', []],
  ['é', 'e\u0301t', [[0, 1]]],
  ['한', '한글', [[0, 1]]],
  ['\u0301', 'été', []],
  ['', 'été', []],
])('%s in %s', (requete, texte, trouvees) => {
  expect(trouverOccurrences(texte, requete)).toEqual(trouvees.map(([debut, fin]) => ({ debut, fin })));
});

test('a PDF is told by its type, else by its name', () => {
  expect(estPdf('APPLICATION/PDF ', '')).toBe(true);
  expect(estPdf('', 'Facture.PDF')).toBe(true);
  expect(estPdf('application/epub+zip', 'a.pdf')).toBe(true);
  expect(estPdf('application/pdf; version=1', 'a.bin')).toBe(false);
  expect(estPdf(undefined, null)).toBe(false);
});

test('pages and sizes stay within what exists', () => {
  expect([pageBornee(0, 10), pageBornee(99, 10), pageBornee(2.5, 10), pageBornee(3, 0), pageBornee(Number.NaN, 9)]).toEqual([
    1, 10, 3, 1, 1,
  ]);
  // The factor is min(1, 300/600, 300/800) = 0.375, which gives 225 by 300.
  expect(tailleAjustee(600, 800, 300, 300)).toEqual({ largeur: 225, hauteur: 300 });
  expect(tailleAjustee(100, 50, 0, 0)).toEqual({ largeur: 100, hauteur: 50 });
  expect(tailleAjustee(0, 50, 10, 10)).toEqual({ largeur: 1, hauteur: 1 });
});

test('a failure says whose it is, and keeps the beginning of its text', () => {
  expect(estErreurMoteurPdf(new Error('Setting up fake worker failed: "x".'))).toBe(true);
  expect(estErreurMoteurPdf(new Error('Invalid PDF structure.'))).toBe(false);
  // 'password' is tested before the worker phrases, so this counts as the file's own failure.
  expect(estErreurMoteurPdf(new Error('No password given, worker was destroyed'))).toBe(false);
  const coded = erreurAvecCode(new Error('x'.repeat(500)), 'pdf_invalide', 'fichier PDF illisible');
  expect(coded).toMatchObject({ code: 'pdf_invalide', message: `fichier PDF illisible (${'x'.repeat(160)})` });
  expect(erreurAvecCode(coded, 'pdf_invalide', 'autre')).toBe(coded);
  expect(erreurAvecCode(null, 'pdf_render', 'rendu').message).toBe('rendu');
});
