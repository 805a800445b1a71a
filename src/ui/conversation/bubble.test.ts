/*
 * Builds real elements from message text and reads them back, to pin down what becomes a link, a
 * search mark or an enlarged emoji. Link and search cases go through one helper that flattens the
 * result to a string. Emoji cases run the second pass by hand, since it works on text nodes
 * already in place.
 */
import { expect, test } from 'vitest';
import { el } from '../kit/dom.ts';
import { _emojifier, _richText, words } from './bubble.ts';
import type { ChatView } from './chat.ts';

/**
 * Each link turns into "[href|text]", so one string shows where it leads and what is read; other
 * markup stays as escaped HTML.
 */
const html = (text: string, searchQuery = '') => {
  const element = el('div', {}, _richText({ searchQuery } as ChatView, text));
  for (const link of element.querySelectorAll('a')) {
    expect([link.rel, link.target, link.className]).toEqual(['noopener noreferrer', '_blank', 'bubble__link']);
    link.replaceWith(`[${link.getAttribute('href')}|${link.textContent}]`);
  }
  return element.innerHTML;
};

test.each([
  ['Va voir (https://a.example/x?y=1).', 'Va voir ([https://a.example/x?y=1|https://a.example/x?y=1]).'],
  ['WWW.a.example et www.b.example !', '[https://WWW.a.example|WWW.a.example] et [https://www.b.example|www.b.example] !'],
  ['HTTP://a.example"onclick=x', '[HTTP://a.example|HTTP://a.example]"onclick=x'],
  ['javascript:alert(1) https:// www...', 'javascript:alert(1) https:// www...'],
  ['<img src=x onerror=alert(1)>', '&lt;img src=x onerror=alert(1)&gt;'],
])('%j is shown with its links and nothing else', (text, shown) => expect(html(text)).toBe(shown));

test('a search marks words, but none in a link', () => {
  expect(html('Clé https://cle.example/clé', 'clé')).toBe(
    '<mark class="search-hit">Clé</mark> [https://cle.example/clé|https://cle.example/clé]',
  );
});

test('emoji are enlarged outside links, and one emoji alone still more', () => {
  const emojify = (text: string) => {
    const element = el('div', {}, _richText({ searchQuery: '' } as ChatView, text));
    _emojifier({} as ChatView, element, text);
    const enlarged = [...element.querySelectorAll('.emoji-txt')].map(emoji => emoji.textContent);
    return [element.textContent, enlarged, element.classList.contains('bubble__texte--emoji-seul')];
  };
  // The second thumb stays small because text inside a link is skipped.
  expect(emojify('Oui 👍🏽 https://👍.example')).toEqual(['Oui 👍🏽 https://👍.example', ['👍🏽'], false]);
  expect(emojify(' ❤️ ')).toEqual([' ❤️ ', ['❤️'], true]);
});

test('a text of any length is whole and stays quick: only its beginning has links, emoji and marks', () => {
  for (const piece of ['👍', 'https://a.example ', 'नमस्ते ', 'aé ']) {
    const text = piece.repeat(50_000 / piece.length);
    const view = { searchQuery: 'a' } as ChatView;
    // `words` calls the emoji pass through the view, so this bare view has to carry it.
    view._emojifier = (root, whole) => _emojifier(view, root, whole);
    const element = words(view, '', text, _richText(view, text));
    expect(element.textContent).toBe(text);
    // The thumbs set the bound: two code units each, so the first 4000 units give at most 2000
    // spans.
    expect(element.querySelectorAll('*').length).toBeLessThan(2100);
  }
});

test('an address that is cut leads nowhere', () => {
  // At 5018 characters the address crosses the 4000 limit, so no link is made.
  expect(html(`https://a.example/${'x'.repeat(5000)}`)).not.toContain('[');
});
