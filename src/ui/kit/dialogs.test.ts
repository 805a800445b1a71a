/*
 * Checks the kit's dialogs and shared services in a browser: closing, focus, the answers of
 * confirmations and prompts, sheets, toasts, debouncing, copying and escaping. Before each test
 * the page gets a focused button, the `opener`, and a place for toasts, so that a test can tell
 * where the focus returns to. Afterwards open dialogs are closed, the page is emptied and real
 * timers are put back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import {
  $,
  $$,
  closeTopModal,
  confirmDialog,
  copyText,
  debounce,
  el,
  escapeHtml,
  openActionSheet,
  openModal,
  promptDialog,
  toast,
} from './dom.ts';

let opener: HTMLButtonElement;

beforeEach(() => {
  opener = el('button', { id: 'opener', text: 'Ouvrir' });
  document.body.append(opener, el('div', { id: 'toasts' }));
  opener.focus();
});

afterEach(() => {
  // The list of open dialogs outlives the page's content, so they are closed one by one before the
  // body is emptied. The loop can end only if overlays leave the page at once, without gliding
  // away.
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.useRealTimers();
});

const press = (label: string) =>
  $$<HTMLButtonElement>('.modal button')
    .find(button => button.textContent === label)!
    .click();
const overlays = () => $$('.modal-overlay');

test('a click outside closes the uppermost dialog only', () => {
  openModal({ title: 'Un', body: '<p>a</p>' });
  openModal({ title: 'Deux' });
  overlays()[1]!.click();
  expect($$('.modal').map(modal => modal.ariaLabel)).toEqual(['Un']);
  expect($('#modal-root')!.classList.contains('hidden')).toBe(false);
  $('.modal p')!.click();
  expect(overlays()).toHaveLength(1);
  overlays()[0]!.click();
  expect($('#modal-root')!.classList.contains('hidden')).toBe(true);
});

test('text selected from a field to beyond the dialog does not close it', () => {
  openModal({ body: el('input', { value: 'typed' }) });
  // Stands for the start of a selection in the field. The next click on the overlay is spent on it
  // and clears the mark, so only the one after that closes.
  $('.modal input')!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  overlays()[0]!.click();
  expect(overlays()).toHaveLength(1);
  overlays()[0]!.click();
  expect(overlays()).toHaveLength(0);
});

test('Escape closes the uppermost dialog, once, and tells those who hear it later', async () => {
  const used: boolean[] = [];
  const listen = (event: KeyboardEvent) => used.push(event.defaultPrevented);
  // The window hears a key after the dialog has: the first Escape arrives as used, the second as
  // unused, because a persistent overlay gets no listeners.
  window.addEventListener('keydown', listen);
  openModal({ title: 'Un' });
  await userEvent.keyboard('{Escape}');
  expect(overlays()).toHaveLength(0);
  openModal({ persistent: true, actions: [{ label: 'Oui' }] });
  await userEvent.keyboard('{Escape}');
  overlays()[0]!.click();
  expect(overlays()).toHaveLength(1);
  expect(used).toEqual([true, false]);
  window.removeEventListener('keydown', listen);
});

test('Escape closes the dialog whose focused button was redrawn', async () => {
  const button = el('button', { text: 'Arrêter' });
  // The clicked button takes itself off the page while it has the focus, yet Escape still has to
  // find the upper dialog.
  button.addEventListener('click', () => button.replaceWith(el('button', { text: 'Démarrer' })));
  openModal({ title: 'Dessous' });
  openModal({ title: 'Dessus', body: button });
  await userEvent.click(button);
  await userEvent.keyboard('{Escape}');
  expect(overlays().map(({ textContent }) => textContent)).toEqual(['Dessous']);
});

test('Tab reaches the uppermost dialog only, and closing gives the focus back', async () => {
  const at = () => document.activeElement?.id || document.activeElement?.textContent;
  openModal({ headless: true, actions: [{ label: 'bas' }] });
  const top = openModal({ headless: true, body: el('input', { id: 'nom' }), actions: [{ label: 'non' }, { label: 'oui' }] });
  const visited = [at()];
  for (const key of ['{Tab}', '{Tab}', '{Tab}', '{Tab}', '{Shift>}{Tab}{/Shift}']) {
    await userEvent.keyboard(key);
    visited.push(at());
  }
  // The panel has no id, so it reads as the text of its two buttons, `nonoui`. Tab then goes
  // through the field and both buttons and round to the field; Shift+Tab goes back to the last
  // button.
  expect(visited).toEqual(['nonoui', 'nom', 'non', 'oui', 'nom', 'oui']);
  top.close();
  expect(document.activeElement).toBe($('.modal'));
  await userEvent.keyboard('{Tab}');
  expect(at()).toBe('bas');

  const elsewhere = el('button', { id: 'ailleurs' });
  document.body.append(elsewhere);
  elsewhere.focus();
  closeTopModal();
  expect(at()).toBe('ailleurs');
});

test('a long text can be scrolled from the keyboard', async () => {
  const { body, modal } = openModal({ title: 'Conditions', body: '<p style="height: 900px">…</p>' });
  body.style.cssText = 'height: 200px; overflow: auto';
  // The first Tab reaches the close button, the second the scrolling body. With 900 px of text in
  // 200 px the end lies near 700, beyond the 600 asked for.
  await userEvent.keyboard('{Tab}{Tab}');
  expect(document.activeElement).toBe(body);
  await userEvent.keyboard('{End}');
  await eventually(() => expect(body.scrollTop).toBeGreaterThan(600));
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement).toBe(modal.querySelector('button'));
});

test('a dialog opened from another that then closes still gives the focus back to the page', () => {
  const first = openModal({ actions: [{ label: 'suite' }] });
  // The second dialog opens while this button has the focus. The button is gone when the second
  // closes, so the focus must go back further, to the page.
  $<HTMLElement>('.modal__foot button')!.focus();
  const second = openModal({ title: 'Deux' });
  first.close();
  second.close();
  expect(document.activeElement).toBe(opener);
});

test('an action decides whether its dialog stays open', async () => {
  const onClose = vi.fn();
  const failing = vi.fn(async () => false);
  openModal({
    actions: [
      { label: 'refuse', onClick: failing },
      { label: 'garde', keepOpen: true, onClick: () => undefined },
      { label: 'ferme', onClick: close => close() },
    ],
    onClose,
  });
  press('refuse');
  press('garde');
  // The dialog acts on the answer only after awaiting it, so that has to pass before the count of
  // overlays means anything.
  await failing.mock.results[0]!.value;
  await Promise.resolve();
  expect(overlays()).toHaveLength(1);
  press('ferme');
  // `ferme` closes by itself and the dialog closes once more after the action, so `onClose` runs
  // twice.
  await eventually(() => expect(onClose).toHaveBeenCalledTimes(2));
  expect(overlays()).toHaveLength(0);
});

test('a confirmation is true only when confirmed', async () => {
  const ask = () => confirmDialog({ title: 'Supprimer ?', message: '<b>tout</b>', confirmLabel: 'Supprimer', danger: true });
  const confirmed = ask();
  expect($('.modal__body p')!.textContent).toBe('<b>tout</b>');
  press('Supprimer');
  const cancelled = ask();
  press('Annuler');
  const closed = ask();
  closeTopModal();
  // Closing resolves false each time, but a promise keeps its first answer, so the confirmed one
  // stays true.
  expect(await Promise.all([confirmed, cancelled, closed])).toEqual([true, false, false]);
});

test('a prompt answers what was typed, the empty text included, and null when closed', async () => {
  const ask = () => promptDialog({ title: 'Nom', label: 'Nom' });
  const entered = ask();
  // The field takes the focus after a short delay; Enter pressed earlier would not reach it.
  await eventually(() => expect(document.activeElement).toBe($('.modal input')));
  await userEvent.keyboard('{Enter}');
  const saved = ask();
  $<HTMLInputElement>('.modal input')!.value = ' a ';
  press('Enregistrer');
  const closed = ask();
  $<HTMLElement>('.modal__head button')!.click();
  expect(await Promise.all([entered, saved, closed])).toEqual(['', ' a ', null]);
});

test('a sheet is gone before its choice runs', () => {
  const open: number[] = [];
  openActionSheet({
    title: 'Menu',
    items: [false, { icon: 'pin', label: 'Épingler', onSelect: () => open.push(overlays().length) }],
  });
  const items = $$('.sheet-item');
  expect(items).toHaveLength(1);
  items[0]!.click();
  expect(open).toEqual([0]);
});

test('toasts stand in one column and leave on their own schedule', () => {
  vi.useFakeTimers();
  toast('<b>un</b>', 'error', 1000);
  toast('deux');
  const shown = () => $$('#toasts > .toast').map(item => item.textContent);
  expect(shown()).toEqual(['<b>un</b>', 'deux']);
  // The first toast stays 1000 ms and takes 220 more to leave: at 1219 it still stands, at 1220 it
  // is gone. The second, with the default time, is gone by 3820.
  vi.advanceTimersByTime(1219);
  expect(shown()).toHaveLength(2);
  vi.advanceTimersByTime(1);
  expect(shown()).toEqual(['deux']);
  vi.advanceTimersByTime(2600);
  expect(shown()).toEqual([]);
});

test('a success takes away the refusals that were answered by trying again, and no others', () => {
  vi.useFakeTimers();
  toast('refusé', 'error');
  // The click marks the first refusal as answered; the second comes after it and so survives the
  // success.
  document.body.click();
  toast('sans rapport', 'error');
  toast('fait', 'success');
  vi.advanceTimersByTime(220);
  expect($$('.toast').map(item => item.textContent)).toEqual(['sans rapport', 'fait']);
});

test('a debounced function runs once, with the last arguments', () => {
  vi.useFakeTimers();
  const fn = vi.fn();
  const later = debounce(fn);
  // Each call starts the 200 ms again, and only 199 pass after it, so none has run when the loop
  // ends; 1 ms later the last one does.
  for (const value of [1, 2, 3]) {
    later(value);
    vi.advanceTimersByTime(199);
  }
  expect(fn).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(fn.mock.calls).toEqual([[3]]);
});

test('without a clipboard the text is copied from the page, and the focus stays', async () => {
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('refused'));
  let copied = '';
  const listen = () => {
    copied = (document.activeElement as HTMLTextAreaElement).value;
  };
  document.addEventListener('copy', listen);
  // A real click focuses the opener and counts as the user's own act, which browsers may ask for
  // before a page can copy.
  await userEvent.click(opener);
  expect(await copyText('KL-ABCD-EFGH')).toBe(true);
  document.removeEventListener('copy', listen);
  expect(copied).toBe('KL-ABCD-EFGH');
  expect(document.activeElement).toBe(opener);
  vi.restoreAllMocks();
});

test('escaped text holds no markup', () => {
  expect(escapeHtml(`<a href="x">l'été & co</a>`)).toBe('&lt;a href=&quot;x&quot;&gt;l&#39;été &amp; co&lt;/a&gt;');
  // A missing argument adds nothing, while null is written out as a word.
  expect(escapeHtml() + escapeHtml(null)).toBe('null');
});
