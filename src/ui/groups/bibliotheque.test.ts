/*
 * Runs the library dialog and its add form on a real App, from an empty list to a document added,
 * opened, searched for and removed. A second test sets the entries by hand to see when an author's
 * name is shown. The list is painted asynchronously, so results are awaited on the page. The tests
 * share one App, whose conversations are made anew before each of them.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../tests/support/correspondent.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { pdf, textPage } from '../../../tests/support/pdf.ts';
import { App } from '../../core/store/store.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openLibraryModal } from './bibliotheque.ts';

const app = new App();
const ui = { app } as Ui;
let chatId: string;

beforeAll(async () => {
  await Correspondent.meet(app);
});
beforeEach(() => {
  app.chats.clear();
  chatId = app._ensureGroupChat({ groupId: 'g_1', members: [app.me!.id] }).id;
  document.body.append(el('div', { id: 'toasts' }));
});
afterEach(() => {
  // Dialogs can be stacked, so this goes on until none is left. It comes before the page is
  // emptied, because the library takes its listener off the shared app when it is closed.
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

/**
 * The last match is pressed: the library and the add form above it both have a button "Ajouter",
 * and the form's comes later in the page.
 */
const press = (label: string) =>
  $$<HTMLButtonElement>('.modal button')
    .findLast(({ textContent, title }) => [textContent, title].includes(label))!
    .click();
const rows = () => $$('.library__row strong').map(({ textContent }) => textContent);
const toasts = () => $$('.toast').map(({ textContent }) => textContent);

test('a document is chosen, described, found again and removed', async () => {
  openLibraryModal(ui, chatId);
  await eventually(() => expect($('.page-empty')?.textContent).toContain('Bibliothèque vide'));
  press('Ajouter');
  // The first press opened the form; this one submits it without a file.
  press('Ajouter');
  expect(toasts()).toEqual(['Aucun fichier choisi']);

  const picker = $<HTMLInputElement>('input[type="file"]')!;
  const choice = new DataTransfer();
  choice.items.add(new File([pdf([textPage('Sujet')])], 'partiel.2025.pdf', { type: 'application/pdf' }));
  picker.files = choice.files;
  picker.dispatchEvent(new Event('change'));
  // The type is a select, so the inputs are name, subject and tags, in that order.
  const [title, , tags] = $$<HTMLInputElement>('.dialog-form .field input');
  expect(title!.value).toBe('partiel.2025');
  tags!.value = ' proba,, L2 ,';
  // Refused once, then let through: the same form, still filled in, is sent a second time below.
  vi.spyOn(app, 'ajouterRessource').mockRejectedValueOnce(new Error('bibliotheque_pleine'));
  press('Ajouter');
  await eventually(() => expect(toasts()).toContain('Ajout impossible\u00a0: la bibliothèque est pleine'));
  press('Ajouter');
  await eventually(() => expect(rows()).toEqual(['partiel.2025']));
  await eventually(() => expect(toasts()).toContain('Document ajouté à la bibliothèque'));
  expect(app.bibliothequeDe(chatId).entries[0]!.tags).toEqual(['proba', 'L2']);
  expect($('.library__row')!.textContent).toContain('Hors ligne');

  // Its title has lost the ending by which the system knows what opens it
  press('Ouvrir');
  await eventually(() => expect($('.apercu-document h2')?.textContent).toBe('partiel.2025.pdf'));
  closeTopModal();
  await eventually(() => expect($('.library__picture > img')).not.toBeNull());

  const search = $<HTMLInputElement>('.search-bar__input')!;
  // The second input arrives while the list is still being painted for the first, and the later
  // text must win.
  for (const text of ['a', 'analyse']) {
    search.value = text;
    search.dispatchEvent(new Event('input'));
  }
  await eventually(() => expect($('.page-empty')?.textContent).toContain('Aucun document ne correspond'));
  search.value = 'PROBA';
  // No input event was sent for the new text: choosing a filter paints again and reads the search
  // field as it stands.
  press('Hors ligne');
  await eventually(() => expect(rows()).toHaveLength(1));
  press('Retirer');
  await eventually(() => expect($('.modal .btn--danger')).not.toBe(null));
  $('.modal .btn--danger')!.click();
  await eventually(() => expect(rows()).toEqual([]));
});

test('a document shows whose it is only where he has said so himself', async () => {
  const { id } = app.me!;
  const entry = {
    sha256: 'ab',
    name: 'sujet',
    mime: 'text/plain',
    size: 5,
    subject: '',
    type: 'td',
    tags: [],
    author: id,
    ts: 1,
  };
  // Both entries name the same author; hearsay alone withholds his name from the second row.
  const entries = [
    { ...entry, id: 'lib_1' },
    { ...entry, id: 'lib_2', hearsay: true },
  ];
  app.chats.get(chatId)!.library = { ...app.bibliothequeDe(chatId), entries: entries as never };
  openLibraryModal(ui, chatId);
  await eventually(() => expect(rows()).toHaveLength(2));
  expect($$('.library__row').map(row => row.textContent.includes(app.me!.name))).toEqual([true, false]);
});
