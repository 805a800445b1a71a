import groups from 'unicode-emoji-json/data-by-group.json';
import { WORDS } from './emoji-words.ts';

/** An emoji, and the words by which it is found. */
export type EmojiEntry = readonly [emoji: string, keywords: string];

export interface EmojiGroup {
  cle: string;
  /** The key of its name in the dictionary. */
  libelle: string;
  icone: string;
  /** Each of them stands for the whole group. */
  motsCles: string;
  entrees: readonly EmojiEntry[];
}

const extraWords = new Map(
  WORDS.trim()
    .split('\n')
    .map((line): [string, string] => {
      const end = line.indexOf(' ');
      return [line.slice(0, end), line.slice(end + 1)];
    }),
);

/** Of the groups that Unicode names, in its order. */
const entriesOf = (...names: string[]): EmojiEntry[] =>
  names
    .flatMap(name => groups.find(({ slug }) => slug === name)?.emojis ?? [])
    .map(({ emoji, name, slug }) => [emoji, [extraWords.get(emoji), name, slug.replaceAll('_', ' ')].filter(Boolean).join(' ')]);

const group = (cle: string, icone: string, motsCles: string, ...names: string[]): EmojiGroup => ({
  cle,
  libelle: `emoji.${cle}`,
  icone,
  motsCles,
  entrees: entriesOf(...names),
});

/** Every emoji that can be chosen. */
export const EMOJI_CATALOGUE: readonly EmojiGroup[] = [
  group('smileys', '😀', 'smileys personnes people visages visage emoticones', 'smileys_emotion', 'people_body'),
  group('animaux', '🐶', 'animaux nature animals', 'animals_nature'),
  group('nourriture', '🍕', 'nourriture boissons food drink manger repas', 'food_drink'),
  group('activites', '⚽', 'activites activity sport sports jeux', 'activities'),
  group('voyages', '✈️', 'voyages travel lieux places transport', 'travel_places'),
  group('symboles', '💡', 'symboles symbols objets objects technologie', 'objects', 'symbols'),
  group('drapeaux', '🇫🇷', 'drapeaux flags pays countries nations', 'flags'),
];
