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
  for (const type of ['settings', 'economie'] as const) app.addEventListener(type, () => heard.push(type));
  await app.saveSettings({ compact: true });
  await app.saveSettings({ dataSaver: 'on' });
  expect(heard).toEqual(['settings', 'settings', 'economie']);
  expect(app.economieActif()).toBe(true);

  const again = new App();
  await again.init();
  expect(again.settings).toEqual(app.settings);
});
