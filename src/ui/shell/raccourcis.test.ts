/*
 * Opens the shortcuts list under faked platforms, agents and page languages and reads back the key
 * names. The agent counts only when the platform is empty, so Win32 with a Macintosh agent still
 * gets Ctrl.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { setLanguage } from '../../i18n/index.ts';
import { $$ } from '../kit/dom.ts';
import { ouvrirRaccourcis } from './raccourcis.ts';
import type { Ui } from './ui.ts';

afterEach(() => {
  vi.restoreAllMocks();
  document.documentElement.lang = '';
});

const APPLE = ['⌘ + K', '⌘ + N', 'Entrée', 'Maj + Entrée', 'Échap'];
const PC = ['Ctrl + K', 'Ctrl + N', 'Enter', 'Shift + Enter', 'Esc'];

test.each([
  ['MacIntel', '', '', APPLE],
  ['', 'Mozilla/5.0 (iPad; CPU OS 17_4)', 'fr', APPLE],
  ['Win32', 'Mozilla/5.0 (Macintosh)', 'en-GB', PC],
  ['Linux armv81', '', 'EN', PC],
])('platform %j, agent %j, language %j: the keys are called %j', async (platform, agent, lang, keys) => {
  await setLanguage('fr');
  vi.spyOn(navigator, 'platform', 'get').mockReturnValue(platform);
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(agent);
  // The key names follow this attribute, while the row's text follows setLanguage and stays French
  // even for 'EN'.
  document.documentElement.lang = lang;
  const { close, body } = ouvrirRaccourcis({} as Ui);
  expect($$('kbd', body).map(({ textContent }) => textContent)).toEqual(keys);
  expect($$('li span', body)[0]!.textContent).toBe('Recherche globale');
  close();
});
