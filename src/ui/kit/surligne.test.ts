/*
 * Writes each mark made by `surligne` in brackets, so that one string shows what was found.
 */
import { expect, test } from 'vitest';
import { surligne } from './dom.ts';

// In lower case 'İ' would be longer; left as it is, it shifts no place after it.
test.each([
  ['Éva', 'e', 'Éva'],
  ['Été, été', 'été', '[Été], [été]'],
  ['a <i>b</i>', '<I>', 'a [<i>]b</i>'],
  ['İzmir, Izmir', 'izmir', 'İzmir, [Izmir]'],
  ['aaa', 'aa', '[aa]a'],
  ['tout', '', 'tout'],
])('in "%s" a search for "%s" marks %s', (whole, query, marked) => {
  const pieces = [...surligne(whole, query).childNodes];
  expect(pieces.map(piece => (piece instanceof Element ? `[${piece.textContent}]` : piece.textContent)).join('')).toBe(marked);
});
