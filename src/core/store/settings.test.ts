/*
 * Checks through `db` that settings survive into a new `App`, which events a save raises, and that
 * simultaneous saves from two stores keep each other's changes.
 */
import { expect, test } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { db } from '../transport/db.ts';
import { DEFAULT_SETTINGS } from './settings.ts';
import { App } from './store.ts';

test('what the user switched off stays off, and only a change of data saving announces its state', async () => {
  await db.kvSet('settings', { sounds: false, listWidth: 320 });
  const app = new App();
  await app.init();
  expect(app.settings).toEqual({ ...DEFAULT_SETTINGS, sounds: false, listWidth: 320 });

  await eventually(() => expect(app._batterie).not.toBeNull()); // it announces itself
  const heard: string[] = [];
  // Listening starts only after the battery reading, whose own announcement would otherwise land
  // in `heard`.
  for (const type of ['settings', 'economie'] as const) app.addEventListener(type, () => heard.push(type));
  await app.saveSettings({ compact: true });
  await app.saveSettings({ dataSaver: 'on' });
  // The `compact` save gives one `settings`; the `dataSaver` save gives `settings`, then
  // `economie`.
  expect(heard).toEqual(['settings', 'settings', 'economie']);
  expect(app.economieActif()).toBe(true);

  const again = new App();
  await again.init();
  expect(again.settings).toEqual(app.settings);
});

test('a lock set in one page stays though another one changes a setting at the same moment', async () => {
  const pages = [new App(), new App()];
  for (const page of pages) await page.init();
  // Neither page's memory holds the other's patch, so a save that wrote its whole record could
  // erase the lock.
  await Promise.all([pages[0]!.saveSettings({ appLockHash: 'digest' }), pages[1]!.saveSettings({ compact: false })]);
  expect(await db.kvGet('settings')).toMatchObject({ appLockHash: 'digest', compact: false });
});
