/*
 * Drives the sheet of the own account in a browser, with a real `App` and a `Ui` reduced to what
 * the sheet needs here. The app and its account live through the whole run, so names, status and
 * picture carry over from one test to the next, and a test that depends on them sets them through
 * `elsewhere`. Each test starts with a freshly opened sheet; the page, the spies and the timers
 * are put back after it.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { clearPin, setPin } from '../../core/store/people/lock.ts';
import { App } from '../../core/store/store.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openProfileModal } from './own-profile.ts';
import '../../styles/app.css';

const app = new App();
const ui = { app, renderAll: vi.fn() } as unknown as Ui;

beforeAll(async () => {
  await app.createAccount({ name: 'Camille', avatar: '#07c160', bio: 'Au labo', age18: true });
  app._net().token = app.token;
});
beforeEach(() => {
  document.body.append(el('div', { id: 'toasts' }));
  openProfileModal(ui);
});
afterEach(() => {
  // Closing properly, before the page is emptied, lets `onClose` take the listeners off the shared
  // app. Otherwise old sheets would go on following it.
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * View and form are both in the page with one of them hidden, so presence alone proves nothing.
 */
const shown = (selector: string) => $$<HTMLElement>(selector).filter(element => element.checkVisibility());
const press = (name: string) => userEvent.click(shown('.modal button').find(button => button.textContent === name)!);
/**
 * Hidden fields count too. Index 0 is the name and 1 the status, in the order of the form.
 */
const inputs = () => $$<HTMLInputElement>('.modal input');
const heading = () => [$('.modal h2')!.textContent, $('.sheet-hero__bio')!.textContent];
const toasts = () => $$('.toast').map(toast => toast.textContent);
/** What another device of the account has saved. */
const elsewhere = (changes: object) => app._applyProfile({ ...app.me!, ...changes } as never);

test('only what was changed is sent, and what another device changes meanwhile stays', async () => {
  const saved = vi.spyOn(app, 'setProfile');
  await press('Modifier');
  await userEvent.fill(inputs()[1]!, ' En vacances ');
  await elsewhere({ name: 'Camille B.', bio: 'Au bureau', avatar: '#1e90ff' });
  // The untouched name follows the other device, while the typed status stays, spaces included.
  // The heading shows it trimmed.
  expect([inputs().map(({ value }) => value), heading()]).toEqual([
    ['Camille B.', ' En vacances '],
    ['Camille B.', 'En vacances'],
  ]);
  await press('Enregistrer');
  await eventually(() => expect(toasts()).toEqual(['Enregistré']));
  // Name and picture came from the other device and count as unchanged, so neither is sent back.
  expect(saved).toHaveBeenCalledExactlyOnceWith({ bio: 'En vacances' });
  expect(shown('form')).toEqual([]);
});

test('a blank name keeps the name, a blank status takes it away', async () => {
  const saved = vi.spyOn(app, 'setProfile');
  // Undoes what the test before has saved in the shared account.
  await elsewhere({ name: 'Camille', bio: 'Au labo' });
  await press('Modifier');
  await userEvent.fill(inputs()[0]!, '  ');
  await userEvent.fill(inputs()[1]!, '');
  expect(heading()).toEqual(['Camille', '']);
  await userEvent.keyboard('{Enter}');
  // The blank name is dropped from the changes, but an empty status is a real value and is sent as
  // ''.
  await eventually(() => expect(saved).toHaveBeenCalledExactlyOnceWith({ bio: '' }));
  await eventually(() => expect(shown('form')).toEqual([]));
});

test('the caret stays in the field that was chosen before the first one got it', () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  shown('.modal button')
    .find(button => button.textContent === 'Modifier')!
    .click();
  inputs()[1]!.focus();
  vi.runAllTimers();
  expect(document.activeElement).toBe(inputs()[1]);
});

test('what is given up is gone, and what the server refuses is still there', async () => {
  await press('Modifier');
  await userEvent.click($('[aria-label="#e64340"]')!);
  // While editing, the first button at the top gives up the changes; the sheet itself stays open.
  await userEvent.click($('.sheet-top button')!);
  expect([shown('form').length, $$('.modal').length]).toEqual([0, 1]);
  await press('Modifier');
  // The picker must show the account's picture again, not the colour that was given up.
  expect($('[aria-label="#e64340"]')!.ariaPressed).toBe('false');

  vi.spyOn(app, 'setProfile').mockRejectedValue(new Error('serveur injoignable'));
  await userEvent.fill(inputs()[0]!, 'Cam');
  await press('Enregistrer');
  await eventually(() => expect(toasts()).toEqual(['serveur injoignable']));
  expect(inputs()[0]!.value).toBe('Cam');
  // Escape closes the whole sheet, even while editing, and the typed name never reaches the
  // account.
  await userEvent.keyboard('{Escape}');
  expect([$$('.modal').length, app.me!.name]).toEqual([0, 'Camille']);
});

test('the row of the lock says whether a code is set, also when that changes under the sheet', async () => {
  const state = () => $('button.settings-item > .settings-item__value')!.textContent;
  expect(state()).toBe('désactivé');
  // The sheet stays open here, so the row can only change through the `settings` event.
  await setPin(app, '2468');
  expect(state()).toBe('activé');
  await clearPin(app);
  expect(state()).toBe('désactivé');
});

// The shorter side counts and the limit itself is enough: 400 is below 512 and brings the offer,
// 512 × 600 gives 512 and brings none.
test.each([
  [400, 400, 'Photo en 400 px · Améliorer'],
  [512, 600, null],
])('a photo of %i × %i px: %s', async (width, height, offer) => {
  const canvas = el('canvas', { width, height });
  await elsewhere({ avatar: canvas.toDataURL('image/png') });
  await eventually(() => expect($('.avatar-slot')).toHaveProperty('disabled', false));
  await eventually(() =>
    expect(shown('.sheet-hero > button').map(({ textContent }) => textContent)).toEqual(offer ? [offer] : []),
  );
  if (!offer) return;
  await press(offer);
  expect(shown('.note.is-warning')).toHaveLength(1);
});
