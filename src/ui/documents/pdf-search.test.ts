/*
 * Drives the search of the PDF window in a real browser, on small PDFs built in memory. The first
 * test calls the text and rectangle functions directly; the others start with `openAndSearch`,
 * then press keys or click, and read the outcome from the counter, the canvas, the marks or the
 * selection. Searching and drawing go on after a key press has returned, so most expectations are
 * retried through `eventually`. The document body is shared, and is emptied after each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { type PageSource, pdf, textPage } from '../../../tests/support/pdf.ts';
import { trouverOccurrences } from '../../core/documents/apercu-pdf.ts';
import { $, $$, closeTopModal } from '../kit/dom.ts';
import { DELAIS } from './pdf-engine.ts';
import { preparerPageTexte, rectanglesOccurrence } from './pdf-search.ts';
import { ouvrirFenetrePdf } from './pdf-window.ts';
import '../../styles/app.css';

DELAIS.page = 60_000; // a machine that runs every test at once is slower than any phone

const action = (name: string) => $<HTMLButtonElement>(`[data-action="${name}"]`)!;
const counter = () => $('.apercu-pdf__recherche output')!.textContent;
const shownPage = () => $('.apercu-pdf canvas')?.dataset.page;
/**
 * One entry for each mark element, true for the active result. A match that spans two texts of a
 * page would give two entries.
 */
const marks = () => $$('.apercu-pdf__surligne').map(mark => mark.classList.contains('is-actif'));
/**
 * The search starts 300 ms after the last input and then reads page by page, so the counter has to
 * be waited for.
 */
const reads = (text: string) => eventually(() => expect(counter()).toBe(text));

async function openAndSearch(pages: (string[] | PageSource)[], words: string, objects?: string[]) {
  const blob = pdf(
    pages.map(page => (Array.isArray(page) ? textPage(...page) : page)),
    objects,
  );
  ouvrirFenetrePdf({ blob, nom: '', titre: 'Notes', mime: '' });
  // `ouvrirRecherche` does nothing while there is no document, so the slash has to wait for the
  // first page. Opening focuses the field, which is where the words then go.
  await eventually(() => expect(shownPage()).toBe('1'));
  await userEvent.keyboard('/');
  await userEvent.keyboard(words);
}

beforeEach(() => page.viewport(1280, 800));
afterEach(() => {
  closeTopModal();
  document.body.replaceChildren();
});

test('a match over two texts of a page has a rectangle in each', () => {
  const item = (texte: string, gauche: number) => ({ texte, gauche, haut: 10, largeur: 100, hauteur: 12 });
  // The empty item is dropped without adding a space, so "Début ici." begins at 7. The match runs
  // from 3 to 12: the last 3 of 6 letters in the first text (50 to 100), and the first 5 of 10 in
  // the second (200 to 250).
  const text = preparerPageTexte({ largeurVue: 600, items: [item('la fin', 0), item('', 0), item('Début ici.', 200)] });
  expect(text.texte).toBe('la fin Début ici.');
  const rectangles = trouverOccurrences(text.texte, 'FIN DEBUT').map(match => rectanglesOccurrence(text, match));
  expect(rectangles).toEqual([
    [
      { gauche: 50, haut: 10, largeur: 50, hauteur: 12 },
      { gauche: 200, haut: 10, largeur: 50, hauteur: 12 },
    ],
  ]);
  expect(preparerPageTexte(null)).toEqual({ texte: '', morceaux: [], largeurVue: 0, hauteurVue: 0 });
});

test('the first move goes to the result that is named, the next ones go round', async () => {
  await openAndSearch([['Rien'], ['Un chat', 'et deux Chats'], ['Encore un chat']], 'chat');
  await reads('1 / 3');
  // A finished search names its first result but does not turn the page. Page 1 has no match,
  // hence no marks.
  expect([shownPage(), marks()]).toEqual(['1', []]);
  // The first Enter keeps 1 / 3, because that result is on page 2 while page 1 is shown. After
  // that the index wraps: (2 + 1 + 3) % 3 = 0 forwards, (0 - 1 + 3) % 3 = 2 backwards.
  for (const [key, position, onPage, marked] of [
    ['{Enter}', '1 / 3', '2', [true, false]],
    ['{Enter}', '2 / 3', '2', [false, true]],
    ['{Enter}', '3 / 3', '3', [true]],
    ['{Enter}', '1 / 3', '2', [true, false]],
    ['{Shift>}{Enter}{/Shift}', '3 / 3', '3', [true]],
  ] as const) {
    await userEvent.keyboard(key);
    await eventually(() => expect([counter(), shownPage(), marks()]).toEqual([position, onPage, marked]));
  }
});

test('whoever goes on before the page is there still comes to the result that is named', async () => {
  await openAndSearch([['Rien'], Array(20).fill('Un chat')], 'chat');
  await reads('1 / 20');
  // All clicks fall into one task, before page 2 can be drawn. The first stays on result 1 and the
  // other nineteen lead to 20; the marks must follow the result that is active once the page is
  // there.
  for (let i = 0; i < 20; i++) action('resultat-suivant').click();
  await reads('20 / 20');
  const view = $('.apercu-pdf__vue')!.getBoundingClientRect();
  await eventually(() => {
    const { top = 0, bottom = 0 } = $('.apercu-pdf__surligne.is-actif')?.getBoundingClientRect() ?? {};
    expect([top > view.top, bottom < view.bottom]).toEqual([true, true]);
  });
});

test.each(['before', 'after'])('whoever enlarges the page just %s going on still sees the result that is named', async order => {
  await openAndSearch([['Rien'], Array(20).fill('Un chat')], 'chat');
  await reads('1 / 20');
  if (order === 'before') {
    action('resultat-suivant').click();
    await eventually(() => expect(marks()[0]).toBe(true));
    action('zoom-plus').click();
  }
  // This ends without an await only because each click updates the counter synchronously.
  while (counter() !== '20 / 20') action('resultat-suivant').click();
  if (order === 'after') action('zoom-plus').click();
  // Read in the same task as the zoom click, as the width that the redrawn canvas has to exceed.
  const width = $('.apercu-pdf canvas')!.clientWidth;
  await eventually(() => expect([shownPage(), $('.apercu-pdf canvas')!.clientWidth > width]).toEqual(['2', true]));
  await eventually(() => {
    const view = $('.apercu-pdf__vue')!.getBoundingClientRect();
    const { top = 0, bottom = 0 } = $('.apercu-pdf__surligne.is-actif')?.getBoundingClientRect() ?? {};
    expect([top > view.top, bottom < view.bottom]).toEqual([true, true]);
  });
});

test('words that stand far apart in a line are found together, and copied with one space', async () => {
  // The second `Td` counts from where "le" began and leaves a wide gap, so the two words stay
  // separate items, which `preparerPageTexte` joins with one space.
  await openAndSearch([{ content: 'BT /F 24 Tf 72 700 Td (le) Tj 60 0 Td (budget) Tj ET' }], 'le budget');
  await reads('1 / 1');
  await userEvent.keyboard('{Escape}{Control>}a{/Control}');
  expect(getSelection()!.toString().trim()).toBe('le budget');
});

test('a word of which some letters come from another font is one word', async () => {
  const resources = '/Font << /F 3 0 R /B 10 0 R >>';
  // No `Td` stands between the three pieces, so each starts where the one before ends. `append`
  // joins pieces whose gap is at most a tenth of their height.
  const content = 'BT /F 24 Tf 72 700 Td (le pro) Tj /B 24 Tf (fi) Tj /F 24 Tf (l) Tj ET';
  await openAndSearch([{ content, resources }], 'profil', ['<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica-Bold >>']);
  await reads('1 / 1');
  await userEvent.keyboard('{Escape}');
  expect(getSelection()!.toString()).toBe('profil');
});

test('marks lie on the words, at every zoom', async () => {
  await openAndSearch([['Bonjour']], 'bonjour');
  await reads('1 / 1');
  for (const zoom of ['zoom-plus', 'zoom-ajuster']) {
    action(zoom).click();
    await eventually(() => {
      const { left, width } = $('.apercu-pdf__surligne')!.getBoundingClientRect();
      const letters = $('.apercu-pdf__texte > span')!.getBoundingClientRect();
      // Precision 0 allows a difference of less than half a pixel.
      expect([left, width]).toEqual([expect.closeTo(letters.left, 0), expect.closeTo(letters.width, 0)]);
    });
  }
});

test('Enter searches the word that stands there, not the former one', async () => {
  await openAndSearch([['Un chat'], ['Un chien']], 'chat');
  await reads('1 / 1');
  // Ctrl+F selects the former word, so typing replaces it. If Enter comes before the 300 ms are
  // over, the field differs from the last query, and Enter starts a search instead of moving.
  await userEvent.keyboard('{Control>}f{/Control}chien{Enter}');
  await reads('1 / 1');
  await userEvent.keyboard('{Enter}');
  await eventually(() => expect(shownPage()).toBe('2'));
});

test('with the keys alone one selects a sentence from the word that was found on', async () => {
  await openAndSearch([['Un chat dort ici.'], ['Fin']], 'chat');
  await reads('1 / 1');
  await userEvent.keyboard('{Escape}');
  expect(getSelection()!.toString()).toBe('chat');
  // Five steps take in the space and the four letters of "dort". The position shows that the
  // arrows did not turn the page.
  await userEvent.keyboard(`{Shift>}${'{ArrowRight}'.repeat(5)}{/Shift}`);
  expect([getSelection()!.toString(), $('.apercu-pdf__position')!.textContent]).toEqual(['chat dort', '1 / 2']);
});

test('Escape closes the search alone, and nothing of it comes back', async () => {
  await openAndSearch([['Un chat']], 'chat');
  await reads('1 / 1');
  await userEvent.keyboard('{Escape}');
  expect($('.apercu-document')).not.toBeNull();
  expect(marks()).toEqual([]);
  action('recherche').click();
  expect([$<HTMLInputElement>('.apercu-pdf__recherche input')!.value, counter()]).toEqual(['', '']);
  // One letter is below `RECHERCHE_MIN`, so no search runs and the counter stays empty. The next
  // two letters make "coq", which the page does not contain.
  await userEvent.keyboard('c');
  await eventually(() => expect(counter()).toBe(''));
  await userEvent.keyboard('oq');
  await reads('Aucun résultat');
});
