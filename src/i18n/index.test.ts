/*
 * Exercises the choice of language, the lookup of texts with their values, French spacing and the
 * filling of a page. The tests share the dictionary's module state: French is put back after each
 * one, while English texts, once loaded, stay in memory.
 */
import { afterEach, expect, test } from 'vitest';
import { applyI18n, getLanguage, languageReady, setLanguage, t, unbroken } from './index.ts';

afterEach(() => setLanguage('fr'));

test('French is current until another known language is chosen and loaded', async () => {
  expect(getLanguage()).toBe('fr');
  expect(setLanguage('en')).toBe('en');
  // French is chosen again while English may still be loading: late texts fill their map, but
  // `loadEnglish` makes English current only if it is still the choice.
  setLanguage('fr');
  await import('./english.ts');
  expect([getLanguage(), t('nav.chats')]).toEqual(['fr', 'Discussions']);
  setLanguage('en');
  await languageReady();
  expect(document.documentElement.lang).toBe('en');
  expect(t('nav.chats')).toBe('Chats');
  for (const unknown of ['de', '', undefined, null, 'constructor']) expect(setLanguage(unknown)).toBe('fr');
  expect(t('nav.chats')).toBe('Discussions');
});

test('values are inserted character for character, and only where their name stands', () => {
  expect(t('list.noResults')).toBe('Aucun résultat pour «\u00a0{q}\u00a0».');
  // In a plain replacement string `$&` would stand for the match; a function's result goes in as
  // it is. The text has no `{x}`, so that value changes nothing.
  expect(t('list.noResults', { q: '$& $1', x: 1 })).toBe('Aucun résultat pour «\u00a0$& $1\u00a0».');
  expect(t('list.convMany', { n: 0 })).toBe('0 conversations');
  expect(t('no.such.key')).toBe('no.such.key');
  // A plain object would yield an inherited method here; the map finds nothing, and the key comes
  // back.
  expect(t('toString')).toBe('toString');
});

test.each([
  ['Où est la clé ?', 'Où est la clé\u00a0?'],
  ['« Oui », dit-il : non !', '«\u00a0Oui\u00a0», dit-il\u00a0: non\u00a0!'],
  ['At 10:30; why? “No”', 'At 10:30; why? “No”'],
])('no line of %j begins or ends with lone punctuation', (text, drawn) => {
  expect(unbroken(text)).toBe(drawn);
});

test('a page is filled through its five attributes', async () => {
  const page = document.createElement('div');
  page.innerHTML = `<b data-i18n="nav.chats"><i>old</i></b><p data-i18n-html="list.empty"></p>
    <input data-i18n-placeholder="list.search"><button data-i18n-title="nav.me" data-i18n-aria-label="nav.groups"></button>`;
  setLanguage('en');
  await languageReady();
  applyI18n(page);
  expect(page.querySelector('b')!.innerHTML).toBe('Chats');
  expect(page.querySelectorAll('p br')).toHaveLength(1);
  expect(page.querySelector('input')!.placeholder).toBe(t('list.search'));
  expect(page.querySelector('button')).toMatchObject({ title: 'Me', ariaLabel: 'Groups' });
});
