/*
 * Checks that emoji are recognised and cut out as whole graphemes, which relies on Intl.Segmenter
 * for sequences of several code points.
 */
import { expect, test } from 'vitest';
import { decouperTexteEmojis, estEmojiSeul, graphemes } from './emoji-texte.ts';

// The keycap counts through its U+20E3, which a bare 1 lacks.
test.each([
  ['👍', true],
  [' ❤️\n', true],
  ['🇫🇷', true],
  ['👨‍👩‍👧', true],
  ['1️⃣', true],
  ['👍👍', false],
  ['1', false],
  ['Oui 👍', false],
  ['', false],
  [undefined, false],
])('%j is one emoji alone: %s', (text, alone) => expect(estEmojiSeul(text)).toBe(alone));

// Regional indicators pair from the left, so the third stands alone, still as emoji.
test.each([
  ['Salut 👋🏽 !', ['Salut ', '👋🏽', ' !'], [false, true, false]],
  ['👍👍', ['👍', '👍'], [true, true]],
  ['🇫🇷🇧', ['🇫🇷', '🇧'], [true, true]],
  ['2 mots', ['2 mots'], [false]],
  ['', [], []],
])('%j is cut around its emoji', (text, pieces, emoji) => {
  const runs = decouperTexteEmojis(text);
  expect(runs.map(({ texte }) => texte)).toEqual(pieces);
  expect(runs.map(run => run.emoji)).toEqual(emoji);
});

test('an absent text has no characters', () => expect(graphemes(null)).toEqual([]));
