/*
 * Checks the list width, the theme button and the notification switch on a real page, with a small
 * class in place of the full `Ui`. Settings go through a real `App`, and the results are read from
 * the layout, the toasts and the saved settings. The window and rail sizes set before each test
 * decide the widest list.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { App } from '../../core/store/store.ts';
import { $, el } from '../kit/dom.ts';
import { applyListWidth, applyTheme, bindListResizer, cycleTheme, maxListWidth, setSetting } from './appearance.ts';
import type { Ui } from './ui.ts';

const root = document.documentElement;

/**
 * The width limits are read from the static fields of `ui.constructor`, so a plain object would
 * not do here.
 */
class Screen {
  static readonly LIST_MIN = 260;
  static readonly LIST_MAX = 560;
  app = new App();
  renderAll = vi.fn();
  setSetting = (key: 'theme', value: 'dark') => setSetting(this as unknown as Ui, key, value);
}

let ui: Ui;
beforeEach(async () => {
  // With the rail of 62 px and the 420 px kept for the conversation, the list may take 1000 - 62 -
  // 420 = 518 px.
  await page.viewport(1000, 700);
  ui = new Screen() as unknown as Ui;
  root.style.setProperty('--rail-w', '62px');
  // The fallback of 306 px shows whenever `--list-w` is removed.
  const pane = el('div', { className: 'list-pane', style: 'width: var(--list-w, 306px); height: 50px' });
  document.body.append(el('div', { id: 'toasts' }), pane, el('div', { id: 'list-resizer', tabIndex: 0, text: '|' }));
});
afterEach(() => {
  document.body.replaceChildren();
  root.removeAttribute('style');
  vi.restoreAllMocks();
});

const width = () => $('.list-pane')!.offsetWidth;

// Both limits are included. A stored width outside them is dropped for the default, not moved to
// the nearest limit.
test.each([
  [200, 306],
  [260, 260],
  [560, 560],
  [600, 306],
  [0, 306],
  [undefined, 306],
])('a stored list width of %s shows a list of %i px', (listWidth, shown) => {
  ui.app.settings.listWidth = listWidth;
  applyListWidth(ui);
  expect(width()).toBe(shown);
});

test('the list is widened by pointer and keys within the room that the conversation leaves', async () => {
  bindListResizer(ui);
  const handle = $('#list-resizer')!;
  // The browser's own method throws for a pointer id that no real pointer has, as with these
  // synthetic events.
  handle.setPointerCapture = () => {};
  const pointer = (type: string, clientX: number) => handle.dispatchEvent(new PointerEvent(type, { clientX, pointerId: 1 }));
  pointer('pointerdown', 300);
  // Asks for 306 + 900 - 300 = 906 px and is held at 518.
  pointer('pointermove', 900);
  pointer('pointerup', 900);
  expect([maxListWidth(ui), width(), ui.app.settings.listWidth]).toEqual([518, 518, 518]);
  // Comes after the release, so it must change nothing.
  pointer('pointermove', 300);
  handle.focus();
  // One step of 16 px and, with Shift, one of 48: 518 - 16 - 48 = 454.
  await userEvent.keyboard('{ArrowLeft}{Shift>}{ArrowLeft}{/Shift}');
  expect([width(), ui.app.settings.listWidth, handle.getAttribute('aria-valuenow')]).toEqual([454, 454, '454']);
  handle.dispatchEvent(new MouseEvent('dblclick'));
  expect([width(), ui.app.settings.listWidth]).toEqual([306, 0]);
});

test('the theme button goes from system to light to dark and back, a strange theme to system', () => {
  const seen = [];
  for (let presses = 0; presses < 3; presses++) {
    cycleTheme(ui);
    applyTheme(ui);
    seen.push([ui.app.settings.theme, $('.toast:last-child')!.textContent]);
  }
  expect(seen).toEqual([
    ['light', 'Thème : Clair'],
    ['dark', 'Thème : Sombre'],
    ['system', 'Thème : Système'],
  ]);
  // An unknown theme has index -1, and the next index is 0, 'system'.
  ui.app.settings.theme = 'sepia' as 'dark';
  cycleTheme(ui);
  expect(ui.app.settings.theme).toBe('system');
});

test('notifications that the browser refuses stay off', async () => {
  vi.spyOn(Notification, 'permission', 'get').mockReturnValue('default');
  const asking = vi.spyOn(Notification, 'requestPermission').mockResolvedValue('denied');
  await setSetting(ui, 'notifications', true);
  expect([ui.app.settings.notifications, $('.toast--warning')?.textContent]).toEqual([
    false,
    'Notifications refusées par le navigateur : autorisez-les dans les réglages du site.',
  ]);
  // The permission still reads 'default', so the browser is asked again.
  asking.mockResolvedValue('granted');
  await setSetting(ui, 'notifications', true);
  expect(ui.app.settings.notifications).toBe(true);
});
