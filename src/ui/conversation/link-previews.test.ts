import { beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { $$, el } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import * as linkPreviews from './link-previews.ts';

const api = vi.fn();
let list: HTMLElement;
let view: ChatView;
beforeEach(() => {
  api.mockReset().mockReturnValue(new Promise(() => {}));
  list = el('div');
  document.body.replaceChildren(list);
  view = { app: { _net: () => ({ api }) }, nodes: { messages: list }, _apercusLiens: new Map() } as unknown as ChatView;
  view._remplirApercuLien = (...card) => linkPreviews._remplirApercuLien(view, ...card);
});

function bubbleOf(text: string): HTMLElement {
  const bubble = el('div');
  linkPreviews._placerApercusLiens(view, bubble, text);
  list.append(bubble);
  return bubble;
}
const links = (bubble: HTMLElement) => $$<HTMLAnchorElement>('a', bubble).map(card => card.href);
const lines = (bubble: HTMLElement) => $$('.lien-apercu__corps > *', bubble).map(line => line.textContent);
const asked = () => api.mock.calls.map(([, { body }]) => body.url);

test.each([
  ['https://a.fr https://b.fr https://c.fr', ['https://a.fr/', 'https://b.fr/']],
  ['(https://a.fr/x). Oui, https://a.fr/x !', ['https://a.fr/x']],
  ['www.a.fr ftp://a.fr javascript:alert(1) https://%', []],
])('%j has cards for %j', (text, cards) => {
  expect(links(bubbleOf(text))).toEqual(cards);
  expect(asked()).toEqual(cards);
});

test('no secret of an address is asked with it; the card leads there whole', () => {
  expect(links(bubbleOf('https://ana:secret@a.fr/x?y=1#join=secret'))).toEqual(['https://ana:secret@a.fr/x?y=1#join=secret']);
  expect(asked()).toEqual(['https://a.fr/x?y=1']);
});

test('one request fills every card of an address, and later ones at once; where nothing was learnt the next one asks again', async () => {
  api.mockResolvedValueOnce({});
  const first = bubbleOf('https://www.a.fr/');
  expect(lines(first)).toEqual(['a.fr', 'Aperçu du lien…']);
  await eventually(() => expect(lines(first)).toEqual(['a.fr', 'a.fr']));
  expect(first.querySelector('.is-chargement')).toBeNull();

  api.mockResolvedValueOnce({ titre: '<b>Titre</b>', domaine: 'a.fr' });
  const [second, third] = [bubbleOf('https://www.a.fr/'), bubbleOf('https://www.a.fr/')];
  await eventually(() => expect(lines(third)).toEqual(['<b>Titre</b>', 'a.fr']));
  expect([lines(first), lines(second)]).toEqual([lines(third), lines(third)]);
  expect(lines(bubbleOf('https://www.a.fr/'))).toEqual(lines(third));
  expect(asked().length).toBe(2);
});
