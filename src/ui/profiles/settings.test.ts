import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { App } from '../../core/store/store.ts';
import type { Settings } from '../../core/store/types.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { renderSettings, segmentedControl, switchControl } from './settings.ts';
import '../../styles/app.css';

const app = new App();
const body = el('div');
/**
 * Names `ui` ahead of its declaration, which works because it is first called from a hook.
 */
const draw = () => renderSettings(ui, body);
const ui = {
  app,
  renderList: draw,
  // Saves first, so that the drawing finds the new value in the settings.
  async setSetting(key: keyof Settings, value: never) {
    await app.saveSettings({ [key]: value });
    draw();
  },
} as unknown as Ui;

beforeAll(() => app.createAccount({ name: 'Camille', age18: true }));
beforeEach(() => {
  // `body` has to be in the document: a detached element never counts as visible and cannot take
  // the focus.
  document.body.append(el('div', { id: 'toasts' }), body);
  draw();
});
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  // Without the old page in it, the next `draw` builds a new one, with the search closed.
  body.replaceChildren();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

const row = (key: string) => $(`[data-key="${key}"]`, body)!;
const shown = (selector: string) => $$(selector, body).filter(element => element.checkVisibility());
const labels = () => shown('[data-search]').map(entry => entry.dataset.key);
const sections = () => shown('.settings-group').length;
const toasts = () => $$('.toast').map(toast => toast.textContent);

async function search(query: string): Promise<void> {
  // The button works both ways, so pressing it with the search open would close it.
  if (!shown('.settings-search').length) $('#settings-search-toggle')!.click();
  await userEvent.fill($('#settings-search')!, query);
}

test('a redraw changes only what differs, and keeps the focus and what is typed', async () => {
  const control = $('[role=switch]', row('settings.sounds'))!;
  control.focus();
  // Changed behind the page's back, so that the one `draw` below has both a kept switch to update
  // and a new group to insert.
  app.settings.sounds = false;
  app.contacts.set('kl-AAAA-2222', { id: 'kl-AAAA-2222', name: 'Zoé', incomingRequest: true } as never);
  draw();
  expect($('[role=switch]', row('settings.sounds'))).toBe(control);
  expect([control.ariaChecked, document.activeElement]).toEqual(['false', control]);
  expect(row('list.requests').textContent).toContain('Zoé');

  await search('son');
  const found = labels();
  // Rows are drawn without regard to the search, so the same result means that the filter was
  // applied again.
  draw();
  expect([labels(), $<HTMLInputElement>('#settings-search')!.value]).toEqual([found, 'son']);
  app.contacts.clear();
});

test('the search looks at labels, hints and values, and closing it gives the whole page back', async () => {
  app.contacts.set('kl-AAAA-2222', { id: 'kl-AAAA-2222', name: 'Zoé', incomingRequest: true } as never);
  draw();
  const all = [labels().length, sections()];
  // Spaces around the text and capitals must make no difference.
  await search(` ${app.status.toUpperCase()} `);
  expect([labels(), sections()]).toEqual([['settings.relay'], 1]);
  // `filter` does not fold accents, so these letters do not match "désactivé".
  await search('desactive');
  expect([labels(), sections(), shown('.settings-none').length]).toEqual([[], 0, 1]);
  await userEvent.keyboard('{Escape}');
  expect([labels().length, sections()]).toEqual(all);
  expect([shown('.settings-search').length, document.activeElement!.id]).toEqual([0, 'settings-search-toggle']);
  app.contacts.clear();
});

test('a switch shows what became of the setting, a choice the one value in force', async () => {
  // The handler leaves the setting as it was, and the switch must go back to it rather than show
  // the press.
  const refused = switchControl(ui, 'push', async () => {});
  const albums = segmentedControl(
    ui,
    'albumsFenetre',
    ([1, 2, 5, 10] as const).map(value => ({ value, label: `${value} min` })),
  );
  document.body.append(refused, albums);
  await userEvent.click(refused);
  expect(refused.ariaChecked).toBe('false');
  await userEvent.click($$('button', albums)[2]!);
  await expect.poll(() => $$('[aria-pressed=true]', albums).map(button => button.textContent)).toEqual(['5 min']);
});

test('the account is deleted only after its own id has been typed and the warning confirmed', async () => {
  // The rejection keeps the shared account in place, and its message has to reach the user as a
  // toast.
  const deletion = vi.spyOn(app, 'deleteAccount').mockRejectedValue(new Error('serveur injoignable'));
  const type = async (text: string) => {
    row('settings.deleteAccount').click();
    await userEvent.fill($('.modal input')!, text);
    $('.modal .btn--primary')!.click();
  };
  await type('kl-AAAA-2222');
  await expect.poll(toasts).toEqual(['L’identifiant ne correspond pas.']);
  expect($('.modal')).toBeNull();

  // Small letters and spaces around the id are still accepted.
  await type(` ${app.me!.id.toLowerCase()} `);
  await expect.poll(() => $('.modal .btn--danger')).not.toBeNull();
  expect(deletion).not.toHaveBeenCalled();
  $('.modal .btn--danger')!.click();
  await expect.poll(toasts).toContain('serveur injoignable');
});
