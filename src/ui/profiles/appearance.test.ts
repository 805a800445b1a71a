/*
 * Runs the settings dialog in a real browser against a real App, so a click goes through the
 * dialog, the store and the server before the result is read back from the page. Only the two
 * setters of the Ui that the dialog needs are supplied, and the language setter is a mock. Both
 * tests share one account, created once before them, so what a test saves there outlasts it. Only
 * the dialogs and toasts are cleared in between.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { signUp } from '../../../tests/support/sign-up.ts';
import { App } from '../../core/store/store.ts';
import type { Settings } from '../../core/store/types.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openSettingsModal } from './appearance.ts';

const app = new App();
const ui = {
  app,
  setSetting: (key: keyof Settings, value: never) => app.saveSettings({ [key]: value }),
  setLanguage: vi.fn(),
} as unknown as Ui;

beforeAll(async () => {
  document.body.append(el('div', { id: 'toasts' }));
  await app.createAccount({ name: 'Camille', age18: true });
  app._net().token = app.token;
});
// Closes one dialog per turn, since a prompt may still lie above the settings. The toasts go too,
// because the tests compare the whole list.
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  $('#toasts')!.replaceChildren();
});

const toasts = () => $$('.toast').map(toast => toast.textContent);
const shownHandle = () => $('.handle-row strong')!.textContent;

/**
 * The settings stay open below the prompt, so the input is looked up in the last overlay.
 */
async function reserve(handle: string): Promise<void> {
  $('.handle-row .btn')!.click();
  await userEvent.fill($('.modal-overlay:last-child input')!, handle);
  await userEvent.keyboard('{Enter}');
}

test('a handle is reserved, refused when somebody has it or it is no handle, and released', async () => {
  const other = await signUp();
  // The end of the new account's id keeps this handle apart from those of other accounts.
  const taken = `prise.${other.id.slice(-4).toLowerCase()}`;
  await other.net.api('/api/handles', { method: 'POST', body: { handle: taken } });
  openSettingsModal(ui);
  await reserve('@Camille.M');
  await expect.poll(toasts).toEqual(['Poignée @camille.m réservée']);
  // A single dialog shows that the old one was closed before its successor opened, with the focus
  // back on the handle's button.
  expect([$$('.modal').length, shownHandle(), document.activeElement!.textContent]).toEqual([1, '@camille.m', 'Changer']);

  await reserve(taken);
  await expect.poll(toasts).toContain('Cette poignée est déjà prise');
  await reserve('');
  await expect.poll(() => toasts().at(-1)).toMatch(/^Poignée invalide/);
  expect([shownHandle(), app.me!.handle]).toEqual(['@camille.m', 'camille.m']);

  $('.handle-row .btn--block')!.click();
  $('.modal .btn--danger')!.click();
  await expect.poll(shownHandle).toBe('Aucune poignée');
  expect(app.me!.handle).toBeNull();
});

test('theme, language and comfort take effect at once', async () => {
  openSettingsModal(ui, 'anything');
  const [, dark] = $$('.theme-tile');
  dark!.click();
  expect([app.settings.theme, $('.theme-tile.is-active')]).toEqual(['dark', dark]);
  await userEvent.selectOptions($('.modal select')!, 'en');
  expect(ui.setLanguage).toHaveBeenCalledWith('en');

  const compact = $('.modal [role=switch]')!;
  compact.click();
  // Two clicks with no wait between them must cancel out, even if the first is still being saved.
  compact.click();
  await expect.poll(() => compact.ariaChecked).toBe('false');
  expect(app.settings.compact).toBe(false);
});
