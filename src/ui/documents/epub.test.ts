import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { zip } from '../../../tests/support/zip.ts';
import '../../styles/app.css';
import { db } from '../../core/transport/db.ts';
import { t } from '../../i18n/index.ts';
import { closeTopModal } from '../kit/dom.ts';
import { ouvrirEpub } from './epub.ts';

const KEY = 'epub.progression';

/** A book of so many chapters, each with a heading and some paragraphs. */
function book(chapters: number, metadata = ''): Blob {
  const numbers = Array.from({ length: chapters }, (_, at) => at + 1);
  const items = numbers.map(n => `<item id="${n}" href="${n}" media-type="application/xhtml+xml"/><itemref idref="${n}"/>`);
  const pages = numbers.map(n => [`${n}`, `<h1>Titre ${n}</h1><h5>Note</h5><p>« Texte ${n} &lt;b&gt; »</p>`]);
  return new Blob([zip({ 'a.opf': metadata + items.join(''), ...Object.fromEntries(pages) })]);
}

const $ = <E extends HTMLElement>(selector: string) => document.querySelector<E>(`.modal--book ${selector}`)!;
const byName = (name: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('.modal--book button')].find(
    ({ title, textContent }) => (title || textContent) === name,
  )!;
const position = () => $('[aria-live]').textContent;
const shows = (words: string) => expect.poll(() => $('article').textContent).toContain(words);
const stored = () => db.kvGet<Record<string, number>>(KEY, {});

beforeEach(() => db.kvDel(KEY));
afterEach(() => {
  closeTopModal();
  document.body.replaceChildren();
});

test('a book goes on at the chapter at which it was left', async () => {
  const file = book(3, '<dc:title>Un titre</dc:title><dc:creator>A</dc:creator><dc:language>fr-FR</dc:language>');
  const first = ouvrirEpub(null, { blob: file, nom: 'dossier/livre.epub' })!;
  expect($('h2').textContent).toBe('livre');
  await shows('Titre 1');
  expect([$('h3').textContent, $('.book__author').textContent, $('article').lang]).toEqual(['Un titre', 'Par A', 'fr-FR']);
  expect(
    [...$('article').querySelectorAll('h2, h3, p')].map(({ localName, textContent }) => `${localName} ${textContent}`),
  ).toEqual(['h2 Titre 1', 'h3 Note', 'p «\u00a0Texte 1 <b>\u00a0»']);
  expect([byName('Précédent').disabled, byName('Suivant').disabled]).toEqual([true, false]);
  byName('Suivant').click();
  await shows('Titre 2');
  await expect.poll(stored).toEqual({ 'livre.epub': 1 });
  first.close();

  ouvrirEpub(null, { blob: file, nom: 'livre.epub' });
  await shows('Titre 2');
  byName('Sommaire').click();
  expect(document.activeElement).toHaveProperty('textContent', 'Titre 2');
  byName('Titre 3').click();
  expect([position(), byName('Suivant').disabled, $('nav').hidden]).toEqual(['Chapitre 3 / 3', true, true]);
  expect(document.activeElement).toBe($('article'));
});

test.each([
  [7, 'Chapitre 5 / 5', 4],
  [-1, 'Chapitre 1 / 5', 0],
  [2.5, 'Chapitre 1 / 5', 0],
  ['2', 'Chapitre 1 / 5', 0],
])('left at %s, a book of five chapters opens at %s', async (left, expected, kept) => {
  await db.kvSet(KEY, { 'a.epub': left });
  ouvrirEpub(null, { blob: book(5), nom: 'a.epub' });
  await expect.poll(position).toBe(expected);
  await expect.poll(stored).toEqual({ 'a.epub': kept });
});

test('the places in the last thirty books are kept, whatever the books are called', async () => {
  const before = Array.from({ length: 30 }, (_, at): [string, number] => [`livre ${at}`, at]);
  await db.kvSet(KEY, Object.fromEntries(before));
  ouvrirEpub(null, { blob: book(1), nom: '1984' });
  await expect.poll(stored).toEqual(Object.fromEntries([...before.slice(1), ['1984', 0]]));
});

test('after the last chapter the keys are still heard', async () => {
  ouvrirEpub(null, { blob: book(2), nom: 'a.epub' });
  await shows('Titre 1');
  byName('Suivant').focus();
  byName('Suivant').click();
  expect(document.activeElement).toBe($('article'));
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
  expect($('')).toBeNull();
});

test('a book that can not be read says so, and a window closed meanwhile leaves no trace', async () => {
  expect(ouvrirEpub(null, { blob: {} as Blob, nom: 'a.epub' })).toBeNull();
  ouvrirEpub(null, { blob: new Blob(['non']), nom: '.epub' });
  expect($('h2').textContent).toBe('Livre sans titre');
  await shows('Livre illisible.');
  expect([...document.querySelectorAll('.book__bar > button:disabled')]).toHaveLength(4);
  closeTopModal();

  const write = vi.spyOn(db, 'kvChange');
  const { body, close } = ouvrirEpub(null, { blob: book(1), nom: 'a.epub' })!;
  const shown = body.innerHTML;
  close();
  ouvrirEpub(null, { blob: book(1), nom: 'b.epub' });
  await shows('Titre 1');
  expect([body.innerHTML, write.mock.calls.length]).toEqual([shown, 1]);
});

test('of a book that is too long one learns that it goes on, and opens it elsewhere', async () => {
  const novel = (length: number) => {
    const items = '<item id="a" href="a" media-type="application/xhtml+xml"/><itemref idref="a"/>';
    return new Blob([zip({ 'a.opf': items, a: `<h1>Titre</h1>${`<p>${'mer '.repeat(2500)}</p>`.repeat(length / 10_000)}` })]);
  };
  ouvrirEpub(null, { blob: novel(700_000), nom: 'a.epub' });
  await shows('Titre');
  expect([$('.book__note').textContent, byName('Ouvrir avec une application')]).toEqual([t('epub.honestLimit'), undefined]);
  closeTopModal();

  const save = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  ouvrirEpub(null, { blob: novel(900_000), nom: 'a.epub' });
  await shows('Titre');
  expect($('.book__note').textContent).toContain(t('apercu.tronque'));
  byName('Ouvrir avec une application').click();
  await expect.poll(() => save.mock.contexts.map(link => (link as HTMLAnchorElement).download)).toEqual(['a.epub']);
  save.mockRestore();
});

test('the size of the text goes with the reader from book to book', async () => {
  ouvrirEpub(null, { blob: book(1), nom: 'a.epub' });
  const size = () => byName('Taille du texte');
  const height = () => Number.parseFloat(getComputedStyle($('article')).fontSize);
  const before = height();
  size().click();
  size().click();
  expect([size().textContent, height() / before]).toEqual(['Très grand', expect.closeTo(1.25 / 0.95)]);
  closeTopModal();
  ouvrirEpub(null, { blob: book(1), nom: 'b.epub' });
  expect(size().textContent).toBe('Très grand');
  size().click();
  expect(size().textContent).toBe('Normal');
});

test('whoever changes the size of the text goes on reading where they were', async () => {
  const item = '<item id="a" href="a" media-type="application/xhtml+xml"/><itemref idref="a"/>';
  const page = Array.from({ length: 400 }, (_, n) => `<p>${n} ${'La mer monte. '.repeat(20)}</p>`).join('');
  ouvrirEpub(null, { blob: new Blob([zip({ 'a.opf': item, a: page })]), nom: 'a.epub' });
  await shows('399');
  const area = $('article');
  const atTop = () => {
    const { x, y, width } = area.getBoundingClientRect();
    return Number.parseInt(document.elementFromPoint(x + width / 2, y + 1)!.textContent, 10);
  };
  area.scrollTop = area.scrollHeight / 2;
  await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
  const before = atTop();
  expect(before).toBeGreaterThan(100);
  for (const _size of ['grand', 'tresgrand', 'normal']) {
    byName('Taille du texte').click();
    expect(atTop()).toBe(before);
  }
});
