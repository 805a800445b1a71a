/*
 * Opens the PDF window on small PDFs built in memory and works it as a reader would, with clicks
 * and keys, in a real browser with the application's style sheet. Pages are drawn asynchronously,
 * so the tests wait on the canvas, which carries its page number, before they look at anything
 * that depends on the drawing. The expected widths rest on the viewport set before each test. One
 * window is open per test and is closed after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { isFreed } from '../../../tests/support/memory.ts';
import { pdf, repeated, textPage } from '../../../tests/support/pdf.ts';
import { $, $$, closeTopModal } from '../kit/dom.ts';
import { DELAIS } from './pdf-engine.ts';
import { ouvrirFenetrePdf } from './pdf-window.ts';
import '../../styles/app.css';

const FORM = '/Type /XObject /Subtype /Form /BBox [0 0 600 600] /Resources << /Font << /F 3 0 R >> >>';

DELAIS.page = 60_000; // a machine that runs every test at once is slower than any phone

const action = (name: string) => $<HTMLButtonElement>(`[data-action="${name}"]`)!;
/**
 * Absent until a first page is drawn, hence the optional access in `shown`.
 */
const canvas = () => $<HTMLCanvasElement>('.apercu-pdf canvas');
const view = () => $('.apercu-pdf__vue')!;
const isShown = (selector: string) => $(selector)!.checkVisibility();
const position = () => $('.apercu-pdf__position')!.textContent;

const open = (blob: Blob, nom = 'notes.pdf') => ouvrirFenetrePdf({ blob, nom, titre: nom, mime: 'application/pdf' });
/** The number and the width of the page that stands there. */
const shown = (numero: number, width?: number) =>
  eventually(() => {
    expect(canvas()?.dataset.page).toBe(String(numero));
    if (width) expect(canvas()!.offsetWidth).toBe(width);
  });

// The widths in the full screen test, 1280 - 32 and 680 - 32, hold for this viewport only.
beforeEach(() => page.viewport(1280, 800));
// Closing comes first: it is the window's `onClose` that takes its key and resize listeners off
// the global object, which emptying the body would not do.
afterEach(() => {
  closeTopModal();
  document.body.replaceChildren();
});

// The rows share one window, so each starts from the zoom the last one left. A click multiplies by
// 1.25: four down from 100 % would give 41 %, but 50 % is the floor, and the page stays 160 wide
// instead of 150. Ten up end at 400 %, where 2400 is expected, not 800 × 4 = 3200.
test('a page is as wide as its window and as the zoom says, within what can be read and drawn', async () => {
  open(pdf([textPage('Bonjour')]));
  expect(isShown('.apercu-pdf__attente')).toBe(true);
  const body = $('.apercu-pdf')!;
  for (const [room, clicks, zoom, width] of [
    [300, [], '100', 300],
    [300, ['zoom-moins', 'zoom-moins', 'zoom-moins', 'zoom-moins'], '50', 160],
    [800, Array(10).fill('zoom-plus'), '400', 2400],
    [800, ['zoom-ajuster'], '100', 800],
  ] as const) {
    Object.assign(body.style, { flex: 'none', width: `${room}px` });
    // A changed style fires no resize event, and the window redraws only on one, 150 ms after the
    // last.
    window.dispatchEvent(new Event('resize'));
    for (const name of clicks) action(name).click();
    await shown(1, width);
    expect(body.dataset.zoom).toBe(zoom);
  }
});

test('a zoom keeps what is in the middle of the view', async () => {
  open(pdf([textPage('Bonjour')]));
  await shown(1);
  // The point at mid-view as a share of the whole height, which stays comparable when the page
  // grows.
  const middle = () => (view().scrollTop + view().clientHeight / 2) / view().scrollHeight;
  view().scrollTop = 300;
  // Read back after scrolling, because the browser may have limited the 300.
  const before = middle();
  action('zoom-plus').click();
  action('zoom-plus').click();
  // Two steps of 1.25 make 1.5625: the second click builds on the first without waiting for its
  // drawing.
  await shown(1, Math.round($('.apercu-pdf')!.clientWidth * 1.5625));
  expect(middle()).toBeCloseTo(before, 2);
  expect(isShown('.apercu-pdf__erreur')).toBe(false);
});

test('a damaged page can be left again, and takes nothing with it', async () => {
  // What stands on the second page cannot be found
  const text = await pdf([textPage('Un'), textPage('Deux'), textPage('Trois')]).text();
  // Both strings are equally long, so everything behind them keeps its byte offset.
  open(new Blob([text.replace('13 0 obj', '99 0 obj')]));
  await shown(1);
  action('recherche').click();
  // Escape may end only the search here: the steps below need the window open.
  await userEvent.keyboard('{Escape}');
  action('recherche').click();
  action('page-suivante').click();
  await eventually(() => expect(isShown('.apercu-pdf__erreur')).toBe(true));
  // The counter moves on to the failed page, so that the next click leads to 3. The search bar is
  // only hidden meanwhile and returns without a click.
  expect([position(), isShown('.apercu-pdf__vue'), isShown('.apercu-pdf__recherche')]).toEqual(['2 / 3', false, false]);
  action('page-suivante').click();
  await shown(3);
  expect([position(), isShown('.apercu-pdf__erreur'), isShown('.apercu-pdf__recherche')]).toEqual(['3 / 3', false, true]);
});

test('a file that cannot be read leaves the ways out', async () => {
  // Opening fails, which `ouvrir` turns into zero pages and the error message.
  open(new Blob(['<html>']));
  await eventually(() => expect(isShown('.apercu-pdf__erreur')).toBe(true));
  expect(isShown('.apercu-pdf__externe-pied--repli')).toBe(true);
  expect([isShown('.apercu-pdf__pages'), isShown('.apercu-pdf__outils')]).toEqual([false, false]);
  await userEvent.keyboard('{Escape}');
  expect($('.apercu-document')).toBeNull();
});

test('after the last page the keyboard still reaches the window', async () => {
  open(pdf([textPage('Un'), textPage('Deux')]));
  await shown(1);
  action('page-suivante').focus();
  await userEvent.keyboard('{Enter}');
  await shown(2);
  // `keepFocus` hands the focus to the view when the focused button is disabled; otherwise the
  // Escape below would go unheard.
  expect(document.activeElement).toBe(view());
  await userEvent.keyboard('{Escape}');
  expect($('.apercu-document')).toBeNull();
});

test('full screen takes the tools along, and brings them back to their place', async () => {
  open(pdf([textPage('Un')]));
  await shown(1);
  const tools = $('.apercu-pdf__outils')!;
  action('plein-ecran').focus();
  await userEvent.keyboard('{Enter}');
  expect(tools.closest('.modal__head')).not.toBeNull();
  // Moving an element within the page takes its focus away, so it must be given back; the second
  // Enter relies on that.
  expect(document.activeElement).toBe(action('plein-ecran'));
  expect(document.activeElement!.ariaLabel).toBe('Quitter le plein écran');
  await shown(1, 1280 - 32);
  await userEvent.keyboard('{Enter}');
  expect(tools.nextElementSibling).toBe($('.apercu-pdf__recherche'));
  await shown(1, 680 - 32);
});

test('the text to mark is as wide as the letters that are seen', async () => {
  open(pdf([textPage('iiiiiiii', 'WWWWWWWW')]));
  await eventually(() => expect($$('.apercu-pdf__texte > span')).toHaveLength(2));
  // Screen pixels per unit of the page, so that the widths below don't depend on the window's
  // size.
  const scale = canvas()!.offsetWidth / 612;
  // Helvetica: an i takes 0.222 of the size, a W 0.944
  const widths = $$('.apercu-pdf__texte > span').map(span => span.getBoundingClientRect().width / scale);
  // About 42.6 for the i's and 181.2 for the W's, each to within half a unit.
  expect(widths[0]).toBeCloseTo(8 * 24 * 0.222, 0);
  expect(widths[1]).toBeCloseTo(8 * 24 * 0.944, 0);
});

test('no page that was left stays in memory, nor a window that was closed in the middle of a search', async () => {
  // The element is never kept in a variable, which would itself hold it in memory.
  const refTo = (selector: string) => new WeakRef($(selector)!);
  // 10,000 calls of a form that repeats its text 20,000 times: 200 million pieces, so the search
  // is still busy when the window closes.
  const endless = { content: '/X Do '.repeat(10_000), resources: '/XObject << /X 10 0 R >>' };
  const form = await repeated('BT /F 9 Tf ( ) Tj ET\n', 20_000, FORM);
  open(pdf([textPage('Un'), textPage('Deux'), endless], [form]));
  await shown(1);
  const first = refTo('.apercu-pdf canvas');
  action('page-suivante').click();
  await shown(2);
  await isFreed('the page', first);

  const window = refTo('.apercu-document');
  await userEvent.keyboard('/trois');
  await eventually(() => expect($('.apercu-pdf__recherche output')!.textContent).toBe('Recherche…'));
  // Time for the search to get into the endless page.
  await new Promise(resolve => setTimeout(resolve, 500));
  closeTopModal();
  // Cleaning up holds the canvas for another 1000 ms, so this wait has to outlast that.
  await isFreed('the window', window);
});
