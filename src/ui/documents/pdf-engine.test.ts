import { afterEach, expect, test, vi } from 'vitest';
import { type PageSource, pdf, repeated, stream, textPage } from '../../../tests/support/pdf.ts';
import { DELAIS, miniaturePdf, ouvrirPdf, prechargerMoteurPdf } from './pdf-engine.ts';

const usual = { ...DELAIS };
/** For an honest file on a machine that runs every test at once: it is slower than any phone. */
const PATIENT = 60_000;

afterEach(() => {
  Object.assign(DELAIS, usual);
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** The share of a surface that is not white. */
function ink(canvas: HTMLCanvasElement): number {
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
  let dark = 0;
  for (let i = 0; i < data.length; i += 4) if (data[i]! < 200) dark++;
  return dark / (data.length / 4);
}

/** A page with one letter that is drawn in one go, and for a very long time. */
const endless: PageSource = { content: 'BT /T 500 Tf 50 100 Td (a) Tj ET', resources: '/Font << /T 10 0 R >>' };
const endlessLetter = async (strokes = 15_000) => [
  `<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1000 1000] /FontMatrix [.001 0 0 .001 0 0] /CharProcs << /a 11 0 R >>
    /Encoding << /Differences [97 /a] >> /FirstChar 97 /LastChar 97 /Widths [1000] /Resources << >> >>`,
  await repeated('1000 0 d0 1 w [.1 .1] 0 d 0 0 m 1000 1000 l 0 900 l 1000 0 l S\n', strokes),
];

test('without the engine there is no picture this time, and the window can say so', async () => {
  class Missing extends Worker {
    constructor() {
      super('/nothing-here.mjs', { type: 'module' });
    }
  }
  vi.stubGlobal('Worker', Missing);
  const file = pdf([textPage('Bonjour')]);
  await expect(ouvrirPdf(file)).rejects.toMatchObject({ code: 'pdf_indisponible' });
  expect(await miniaturePdf(file)).toBeUndefined();
  vi.unstubAllGlobals();
  expect(await miniaturePdf(file)).toMatchObject({ largeur: 200, hauteur: 258.82, pages: 1 });
});

test('a document shows its pages and their text, and leaves nothing behind', async () => {
  const fonts = document.fonts.size;
  const doc = await ouvrirPdf(pdf([textPage('Bonjour'), textPage('Deux', 'lignes')]));
  expect(doc.pages).toBe(2);
  const page = await doc.rendrePage(99, 400);
  expect(page).toMatchObject({ largeur: 400, hauteur: 517.65 });
  expect(ink(page.canvas)).toBeGreaterThan(0.001);
  const text = await doc.textePage(2);
  expect(text).toMatchObject({ largeurVue: 612, hauteurVue: 792 });
  expect(text.items.map(item => item.texte)).toEqual(['Deux', 'lignes']);
  expect(text.items[0]).toMatchObject({ gauche: 72, haut: 68, hauteur: 24 });
  const late = doc.rendrePage(1, 400);
  await Promise.all([expect(late).rejects.toMatchObject({ code: 'pdf_render' }), doc.fermer()]);
  expect(document.fonts.size).toBe(fonts);
  await expect(doc.rendrePage(1, 400)).rejects.toMatchObject({ code: 'pdf_render', message: 'aperçu déjà fermé' });
  expect((await doc.textePage(1)).items).toEqual([]);
});

test.each([
  ['nothing', '', 'fichier PDF vide'],
  ['something else', '<!doctype html><p>Facture', /^fichier PDF illisible \(.+\)$/],
  ['a locked one', null, /^fichier PDF illisible \(No password given\)$/],
])('%s is no readable file', async (_, content, message) => {
  const key = `<${'00'.repeat(32)}>`;
  const locked = pdf([textPage('Secret')], [`<< /Filter /Standard /V 1 /R 2 /O ${key} /U ${key} /P -4 >>`]);
  const source = (await locked.text()).replace('/Root', `/Encrypt 10 0 R /ID [${key} ${key}] /Root`);
  const file = new Blob([content ?? source]);
  await expect(ouvrirPdf(file)).rejects.toMatchObject({ code: 'pdf_invalide', message: expect.stringMatching(message) });
  expect(await miniaturePdf(file)).toBeNull();
});

test('of two drawings only the last one comes', async () => {
  const doc = await ouvrirPdf(pdf([textPage('Un'), textPage('Deux')]));
  const first = doc.rendrePage(1, 300);
  const second = doc.rendrePage(2, 400);
  await expect(first).rejects.toMatchObject({ code: 'pdf_render' });
  expect((await second).largeur).toBe(400);
  await doc.fermer();
});

test('a till receipt of five metres is coarser, not empty', async () => {
  DELAIS.page = PATIENT;
  const lines = Array.from({ length: 400 }, (_, i) => `BT /F 24 Tf 10 ${i * 36} Td (Total ${i}) Tj ET`).join('\n');
  const doc = await ouvrirPdf(pdf([{ content: lines, size: [200, 14_400] }]));
  const { canvas, largeur, hauteur } = await doc.rendrePage(1, 2400);
  expect([largeur, hauteur]).toEqual([2400, 172_800]);
  expect(canvas.width * canvas.height).toBeLessThan(2 ** 25 * 1.01);
  expect(ink(canvas)).toBeGreaterThan(0.001);
  await doc.fermer();
});

test('the text of a page has an end', async () => {
  const scattered = (count: number, word: string): PageSource => ({
    content: `BT /F 1 Tf ${Array.from({ length: count }, (_, i) => `1 0 0 1 ${(i % 70) * 8} ${780 - Math.floor(i / 70) * 7} Tm (${word}) Tj`).join('\n')} ET`,
  });
  const doc = await ouvrirPdf(pdf([scattered(7000, 'a'), scattered(1, 'e'.repeat(3000)), scattered(200, 'e'.repeat(900))]));
  const texts = [await doc.textePage(1), await doc.textePage(2), await doc.textePage(3)];
  const lengths = texts.map(({ items }) => items.reduce((sum, { texte }) => sum + texte.length, 0));
  expect(texts[0]!.items).toHaveLength(5000);
  expect(lengths.slice(1)).toEqual([1000, 100_000]);
  await doc.fermer();
});

test('whoever turns away from a page that never ends sees the next one', async () => {
  const doc = await ouvrirPdf(pdf([endless, textPage('Suite')], await endlessLetter()));
  const first = doc.rendrePage(1, 400).catch(error => error.code);
  await new Promise(resolve => setTimeout(resolve, 500));
  expect(ink((await doc.rendrePage(2, 400)).canvas)).toBeGreaterThan(0);
  expect(await first).toBe('pdf_render');
  await doc.fermer();
});

test('what ran out of time in a hidden page is drawn when it is shown', async () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(1);
  const picture = miniaturePdf(pdf([textPage('Plus tard')]));
  await new Promise(resolve => setTimeout(resolve, 4000));
  expect(frames).toHaveBeenCalled();
  DELAIS.miniature = PATIENT;
  hidden.mockRestore();
  frames.mockRestore();
  document.dispatchEvent(new Event('visibilitychange'));
  expect(await picture).toMatchObject({ pages: 1 });
});

const image = (side: number) =>
  `/Type /XObject /Subtype /Image /Width ${side} /Height ${side} /ColorSpace /DeviceGray /BitsPerComponent 8`;

/** What strangers can send: small files that ask for hours or for all memory. */
const hostile: Record<string, () => Promise<Blob>> = {
  'a letter without end': async () => pdf([endless], await endlessLetter()),
  'a letter of a million strokes': async () => pdf([endless], await endlessLetter(1_000_000)),
  'one long stream, again and again': async () => {
    const file = pdf([textPage('a')], [await repeated('0 0 m 9 9 l S\n', 1_000_000)]);
    const rest = file.size - (await file.text()).split('/Contents')[1]!.length; // the stream itself is no text
    return new Blob([file.slice(0, rest), `[${'10 0 R '.repeat(3000)}] /Was `, file.slice(rest)]);
  },
  'an index of 4 GB': async () => {
    // Each of these letters is two bytes, which the second filter reads as 63 times the last of them
    const index = (await repeated('\u0081'.repeat(100_000), 640))
      .replace('/FlateDecode', '[/FlateDecode /RunLengthDecode]')
      .replace('<<', '<< /Type /XRef /W [1 2 1] /Size 999999999 /Root 1 0 R');
    const text = `%PDF-1.7\n5 0 obj\n${index}\nendobj\nstartxref\n9\n%%EOF`;
    return new Blob([Uint8Array.from(text, letter => letter.charCodeAt(0))]);
  },
  'a form that draws itself a million times': async () =>
    pdf(
      [{ content: '/X Do '.repeat(100_000), resources: '/XObject << /X 10 0 R >>' }],
      [await repeated('0 0 m 9 9 l S\n', 20_000, '/Type /XObject /Subtype /Form /BBox [0 0 600 600]')],
    ),
  'a picture of 30,000 by 30,000': async () =>
    pdf([{ content: '600 0 0 600 0 0 cm /I Do', resources: '/XObject << /I 10 0 R >>' }], [stream('a', image(30_000))]),
};

test.each(Object.keys(hostile))('%s: the page never stands still, and the next file is drawn', async name => {
  const file = await hostile[name]!();
  let longest = 0;
  let last = performance.now();
  const beat = setInterval(() => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  }, 10);
  const start = performance.now();
  await miniaturePdf(file);
  clearInterval(beat);
  expect(performance.now() - start).toBeLessThan(60_000);
  expect(longest).toBeLessThan(5000);
  expect(await miniaturePdf(pdf([textPage('Suivant')]))).toMatchObject({ pages: 1 });
});

test('groups inside groups end before all memory is taken', async () => {
  const group = '/Type /XObject /Subtype /Form /BBox [0 0 612 792] /Group << /S /Transparency /I true >>';
  const groups = Array.from({ length: 200 }, (_, i) =>
    stream('/G gs /X Do', `${group} /Resources << /ExtGState << /G << /ca .5 >> >> /XObject << /X ${11 + i} 0 R >> >>`),
  );
  const page = { content: '/X Do', resources: '/XObject << /X 10 0 R >>' };
  const doc = await ouvrirPdf(pdf([page, textPage('Suite')], [...groups, stream('0 0 9 9 re f', group)]));
  await expect(doc.rendrePage(1, 1400)).rejects.toMatchObject({ code: 'pdf_render' });
  expect(ink((await doc.rendrePage(2, 400)).canvas)).toBeGreaterThan(0);
  await doc.fermer();
});

test('the engine is kept for later, and that of another version is not', async () => {
  const cache = await caches.open('kelvo-moteur-pdf-v1');
  await cache.put('/moteur-pdf/1.0/pdf.min.mjs', new Response('old'));
  expect(await prechargerMoteurPdf()).toBe(true);
  const names = (await cache.keys()).map(({ url }) => url.split('/').at(-1));
  expect(names.toSorted()).toEqual([
    'jbig2_nowasm_fallback.js',
    'openjpeg_nowasm_fallback.js',
    'pdf.min.mjs',
    'pdf.renderer.min.mjs',
    'pdf.worker.min.mjs',
  ]);
  expect(await cache.match('/moteur-pdf/1.0/pdf.min.mjs')).toBeUndefined();
});
