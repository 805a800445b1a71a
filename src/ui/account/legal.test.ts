/*
 * Checks the legal pages against the version and date that the application declares, then the
 * viewer, its links and the acceptance of new terms. The pages are the real HTML files, imported
 * as text and served by a replaced `fetch`, so a change in their markup or headings can fail a
 * test here. The dialogs and toasts are real too and are looked up in the document, which is why
 * each test starts with a toast container and ends with an emptied body.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import cgu from '../../../legal/cgu.html?raw';
import confidentialite from '../../../legal/confidentialite.html?raw';
import mentions from '../../../legal/mentions.html?raw';
import { eventually } from '../../../tests/support/eventually.ts';
import { LEGAL_DATE, LEGAL_DOCUMENTS, LEGAL_VERSION } from '../../core/account/legal.ts';
import { App } from '../../core/store/store.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import { context } from './context.ts';
import { cablerLiensLegaux, openLegal } from './legal.ts';
import { verifierConditions } from './terms.ts';

/**
 * Keyed by file name without its extension, which is also what the replaced `fetch` takes out of
 * the address.
 */
const PAGES: Record<string, string> = { cgu, confidentialite, mentions };

beforeEach(() => {
  vi.spyOn(globalThis, 'fetch').mockImplementation(async url => {
    // `/legal/cgu.html` yields `cgu` and its page. An unknown name such as `inconnu` finds nothing
    // and is answered with 404, which the test of a document that is not there relies on.
    const page = PAGES[/\/legal\/(\w+)\.html/.exec(String(url))?.[1] ?? ''];
    return new Response(page ?? '', { status: page ? 200 : 404 });
  });
  document.body.append(el('div', { id: 'toasts' }));
});
afterEach(() => {
  // Closes the dialogs one by one through the kit before the body is emptied, so that none is
  // still open for the next test.
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

const titles = () => $$('.modal').map(modal => modal.ariaLabel);

test.each(LEGAL_DOCUMENTS)('the page $fichier states the version that people accept', ({ cle }) => {
  const page = new DOMParser().parseFromString(PAGES[cle]!, 'text/html');
  expect(page.querySelector('.legal-meta strong')!.textContent).toBe(`Version ${LEGAL_VERSION}`);
  const dates = [...page.querySelectorAll('time')].map(time => time.dateTime);
  // Comparing sets allows the date to appear several times, but fails on a second, different date
  // and on a page without any `time` element.
  expect(new Set(dates)).toEqual(new Set([LEGAL_DATE]));
  expect(page.querySelector('.legal-pied')!.textContent).toContain(`Version ${LEGAL_VERSION}`);
});

test('a document shows its text alone, and opens the others on top', async () => {
  const viewer = await openLegal('confidentialite');
  expect(viewer!.body.querySelectorAll('h1, .legal-meta, .legal-bandeau, .legal-sommaire')).toHaveLength(0);
  // Tied to the real policy: adding or removing a section heading there means changing this
  // number.
  expect(viewer!.body.querySelectorAll('h2')).toHaveLength(14);
  $('a[href="/legal/cgu.html"]', viewer!.body)!.click();
  // The click starts a fetch that nobody awaits, so the second title appears later. Both titles
  // are expected, as the first dialog stays underneath.
  await eventually(() => expect(titles()).toEqual(['Politique de confidentialité', 'Conditions d’utilisation']));
});

test('a document that is not there leaves a notice and no dialog', async () => {
  expect(await openLegal('inconnu')).toBeNull();
  expect([$('.toast')!.textContent, titles()]).toEqual(['Document indisponible — vérifiez votre connexion.', []]);
});

test('a link wired twice opens one viewer and leaves the page where it is', async () => {
  const link = el('a', { href: '/legal/cgu.html', dataset: { legal: 'cgu' } });
  document.body.append(link);
  cablerLiensLegaux();
  cablerLiensLegaux();
  link.click();
  await eventually(() => expect(titles()).toHaveLength(1));
  // A second listener on the link would have fetched the page twice.
  expect(fetch).toHaveBeenCalledTimes(1);
});

test('new terms stay on the screen until their acceptance is recorded', async () => {
  const app = new App();
  // The acceptance dialog reads the application from this shared object, not from an argument.
  context.app = app;
  app.legal = { termsVersion: '1.2' };
  vi.spyOn(app, 'chargerLegal').mockResolvedValue({ legal: null, terms: null });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Fails once only. The lasting answer is set further down, before the second attempt.
  const accepting = vi.spyOn(app, 'accepterConditions').mockRejectedValueOnce(new Error('serveur injoignable'));
  // Same version as the one in force, so no dialog may appear. Version 1.1 below is the case that
  // asks.
  app.terms = { version: '1.2', acceptedAt: 1 };
  await verifierConditions();
  expect(titles()).toEqual([]);

  app.terms = { version: '1.1', acceptedAt: 1 };
  await verifierConditions();
  // A click outside the dialog must not dismiss it: the next line still needs its button.
  $('.modal-overlay')!.click();
  $('.modal .btn--primary')!.click();
  await eventually(() => expect($('.toast--error')).not.toBeNull());
  expect(titles()).toEqual(['Nouvelles conditions d’utilisation']);
  accepting.mockResolvedValue({ version: '1.2', acceptedAt: 2 });
  $('.modal .btn--primary')!.click();
  await eventually(() => expect(titles()).toEqual([]));
});
