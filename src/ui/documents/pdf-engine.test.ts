import { expect, test } from 'vitest';
import { pdf, textPage } from '../../../tests/support/pdf.ts';
import { ouvrirPdf } from './pdf-engine.ts';

/** The share of a surface that is not white. */
function ink(canvas: HTMLCanvasElement): number {
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
  let dark = 0;
  for (let i = 0; i < data.length; i += 4) if (data[i]! < 200) dark++;
  return dark / (data.length / 4);
}

test('a document shows its pages and their text', async () => {
  const before = document.fonts.size;
  const doc = await ouvrirPdf(pdf([textPage('Bonjour'), textPage('Deux', 'lignes')]));
  expect(doc.pages).toBe(2);
  const page = await doc.rendrePage(99, 400);
  expect(page).toMatchObject({ largeur: 400, hauteur: 517.65 });
  expect(ink(page.canvas)).toBeGreaterThan(0.001);
  const text = await doc.textePage(2);
  expect(text).toMatchObject({ largeurVue: 612, hauteurVue: 792 });
  expect(text.items.map(item => item.texte)).toEqual(['Deux', 'lignes']);
  expect(text.items[0]).toMatchObject({ gauche: 72, haut: 68, hauteur: 24 });
  await doc.fermer();
  expect(document.fonts.size).toBe(before);
  await expect(doc.rendrePage(1, 400)).rejects.toMatchObject({ code: 'pdf_render', message: 'aperçu déjà fermé' });
  expect((await doc.textePage(1)).items).toEqual([]);
});
