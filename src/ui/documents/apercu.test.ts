/*
 * Checks which window a document is given, that a double click doesn't open two, and what happens
 * when no viewer fits. The documents go through ouvrirApercuDocument as a press would send them,
 * and the window is recognised by its class or content.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { pdf, textPage } from '../../../tests/support/pdf.ts';
import { $, closeTopModal, el } from '../kit/dom.ts';
import { ouvrirApercuDocument } from './apercu.ts';

// Several windows may be open at once, so they are closed until none is left.
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

// The content is the same PDF each time, so the choice rests on name and type alone. A telling
// name wins over the type: 'a.pdf' opens as a PDF though its type says book. Without a name, the
// type decides.
test.each([
  ['roman.epub', 'application/octet-stream', '.modal--book'],
  ['a.pdf', 'application/epub+zip', ':has(.apercu-pdf)'],
  ['notes.txt', '', '.apercu-document--genere'],
  ['', 'application/pdf', ':has(.apercu-pdf)'],
])('%j of type %j opens in its window', async (nom, mime, look) => {
  const opened = await ouvrirApercuDocument(null, { blob: pdf([textPage('Bonjour')]), nom, mime });
  expect(opened!.modal.matches(look)).toBe(true);
  expect(opened!.modal.querySelector('h2')!.textContent).toBe(nom.replace('.epub', '') || 'Aperçu du document');
});

test('a double click opens one window, and the next press another one', async () => {
  const recu = { blob: pdf([textPage('Bonjour')]), nom: 'a.pdf', attId: 'a' };
  // Both calls start before any window exists, so the second has to wait for the opening begun by
  // the first.
  const [first, second] = await Promise.all([ouvrirApercuDocument(null, recu), ouvrirApercuDocument(null, recu)]);
  expect(second).toBe(first);
  first!.close();
  expect(await ouvrirApercuDocument(null, recu)).not.toBe(first);
});

test('what no window can show goes to the system, which may not take it', async () => {
  document.body.append(el('div', { id: 'toasts' }));
  // Handing a file over ends in a click on a link; the stub keeps the browser from really saving
  // it.
  const save = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  const blob = new Blob(['?']);
  expect(await ouvrirApercuDocument(null, { blob, nom: 'plan.dwg' })).toBeNull();
  expect(save).toHaveBeenCalledOnce();
  save.mockImplementation(() => {
    throw new Error('refusé');
  });
  // The earlier attempt gave no window to return to, so the same document is tried again. The
  // failure ends in a toast, not in a rejected promise.
  expect(await ouvrirApercuDocument(null, { blob, nom: 'plan.dwg' })).toBeNull();
  expect($('.toast')!.textContent).toContain('Aperçu impossible');
});
