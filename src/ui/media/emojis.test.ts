/*
 * Runs the emoji search and the list of recent choices against the real catalogue and word list,
 * so the exact counts here change with that data. The search is checked on spelling, on several
 * words and on the name of a group. The recents go through localStorage, which each check fills or
 * overwrites first.
 */
import { expect, test } from 'vitest';
import { isReaction } from '../../core/media/emoji-texte.ts';
import { WORDS } from './emoji-words.ts';
import {
  chercherEmojis,
  EMOJI_GROUPES,
  EMOJIS,
  EMOJIS_RECENTS_CLE,
  lireEmojisRecents,
  motsClesEmoji,
  retenirEmojiRecent,
} from './emojis.ts';

const find = (query: string) => chercherEmojis(query).map(({ emoji }) => emoji);

test('the catalogue holds each emoji once, in its group, with the words that people use for it', () => {
  expect(EMOJI_GROUPES.map(({ entrees }) => entrees.length)).toEqual([559, 160, 131, 85, 219, 490, 270]);
  expect(EMOJIS).toHaveLength(1914);
  expect(
    WORDS.trim()
      .split('\n')
      .filter(line => !motsClesEmoji(line.split(' ')[0]!)),
  ).toEqual([]);
  // The extra words come first, then the Unicode name, then its slug with spaces, which is why
  // "flag" and "Japan" stand here twice.
  expect(motsClesEmoji('🇯🇵')).toBe('japon japonais flag Japan flag japan');
  expect(motsClesEmoji('x')).toBe('');
  expect(EMOJIS.filter(emoji => !isReaction(emoji) || /[\p{L}\p{N}\s]{2}/u.test(emoji))).toEqual([]); // with or without a way to count
});

test.each([
  ['Cœur  VERT', ['💚']],
  ['évian?!', []],
  [' ', []],
  ['chat sourire', ['😺']],
])('"%s" finds %j', (query, found) => {
  expect(find(query)).toEqual(found);
});

test('a word of a group brings the whole group', () => {
  expect(find('drapeaux')).toHaveLength(270);
});

test('the last 24 are remembered, the newest first, and nonsense in the store is passed over', () => {
  localStorage.setItem(EMOJIS_RECENTS_CLE, '["🐶",7,"nonsense","🍕"]');
  retenirEmojiRecent('🍕');
  expect(lireEmojisRecents()).toEqual(['🍕', '🐶']);
  // Thirty go in and 24 stay: index 29 is first, index 6 last, and 0 to 5 have dropped out.
  for (const emoji of EMOJIS.slice(0, 30)) retenirEmojiRecent(emoji);
  expect(lireEmojisRecents()).toHaveLength(24);
  expect(lireEmojisRecents()[0]).toBe(EMOJIS[29]);
  localStorage.setItem(EMOJIS_RECENTS_CLE, '{"a":1}');
  expect(lireEmojisRecents()).toEqual([]);
});
