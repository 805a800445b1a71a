/*
 * Drives the create button in a real browser page: opening and closing its menu, walking it by
 * keyboard, and the dialogs behind it. The setup builds only the elements that the code looks up,
 * and a ui whose nav and _fabMenuCleanup carry the state between calls. A test that changes nav
 * calls applyComposeButton afterwards, as the button doesn't follow the tab by itself.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { App } from '../../core/store/store.ts';
import type { Account } from '../../core/store/types.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import { applyComposeButton, closeFabMenu, composeAction, openAddContact } from './compose.ts';
import type { Ui } from './ui.ts';

let ui: Ui;
beforeEach(() => {
  const app = new App();
  app.me = { id: 'kl-AAAA-2222', name: 'Ana' } as Account;
  ui = { app, nav: 'chats', _fabMenuCleanup: null } as unknown as Ui;
  const create = el('button', { id: 'btn-compose', on: { click: () => composeAction(ui) } });
  document.body.append(el('div', { className: 'list-pane' }, create), el('div', { id: 'toasts' }), el('p', { id: 'elsewhere' }));
  applyComposeButton(ui);
});
afterEach(() => {
  // The menu is closed through its own function before the page is emptied, so that its cleanup
  // runs.
  closeFabMenu(ui);
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
});

const create = () => $('#btn-compose')!;
const rows = () => $$('[role=menuitem]');

test.each<[string, () => unknown]>([
  ['the button itself', () => create().click()],
  ['a click elsewhere', () => $('#elsewhere')!.click()],
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['a new window size', () => window.dispatchEvent(new Event('resize'))],
])('%s closes the menu of the create button', async (_, leave) => {
  // Focused first, because the last check expects the focus back on this button.
  create().focus();
  create().click();
  expect([rows().length > 1, create().ariaExpanded]).toEqual([true, 'true']);
  // The redraw removes aria-expanded and sets it again from _fabMenuCleanup, so an open menu must
  // still read as open.
  applyComposeButton(ui); // a redraw meanwhile
  expect(create().ariaExpanded).toBe('true');
  await new Promise(resolve => setTimeout(resolve));
  await leave();
  expect([rows().length, create().ariaExpanded, document.activeElement]).toEqual([0, 'false', create()]);
});

test('the menu is walked with the arrow keys', async () => {
  create().click();
  await userEvent.keyboard('{ArrowUp}');
  // The focus starts on the menu itself: up leads to the last entry, and down from there wraps
  // round to the first.
  expect(document.activeElement).toBe(rows().at(-1));
  await userEvent.keyboard('{ArrowDown}');
  expect(document.activeElement).toBe(rows()[0]);
});

test('the contacts tab opens its dialog at once, and the settings have nothing to create', async () => {
  ui.nav = 'contacts';
  applyComposeButton(ui);
  create().click();
  // A button that opens a dialog has no expanded state, hence null and not "false".
  expect([rows().length, create().ariaHasPopup, create().ariaExpanded]).toEqual([0, 'dialog', null]);
  // The dialog's module is loaded on demand, so the modal appears only after a while.
  await eventually(() => expect($('.modal')).not.toBeNull());
  ui.nav = 'settings';
  applyComposeButton(ui);
  expect([create().classList.contains('hidden'), create().ariaHasPopup]).toEqual([true, null]);
});

test.each([
  ['  kl-abcd-2345 ', 'kl-abcd-2345'],
  [' pas un identifiant', ' pas un identifiant'],
])('the id "%s" of a link is shown in the form in which it came', async (sent, shown) => {
  // A valid id loses the spaces around it but keeps its lower case; text that isn't an id stays
  // untouched, leading space included.
  openAddContact(ui, sent);
  await eventually(() => expect($<HTMLInputElement>('.modal input')!.value).toBe(shown));
});
