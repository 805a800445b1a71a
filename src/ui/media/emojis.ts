// Finding an emoji: by a word, or among those chosen last on this device.
import { EMOJI_CATALOGUE, type EmojiGroup } from './emojis-catalogue.ts';

export const EMOJI_GROUPES: readonly EmojiGroup[] = EMOJI_CATALOGUE;
const keywords = new Map(EMOJI_GROUPES.flatMap(({ entrees }) => entrees));
export const EMOJIS: readonly string[] = [...keywords.keys()];
export const EMOJIS_RECENTS_CLE = 'kelvo.emojis.recents';
export const EMOJIS_RECENTS_MAX = 24;

/** A text as it is compared: no capitals, accents or punctuation. */
export function normaliserRecherche(texte?: string): string {
  return (texte ?? '')
    .toLowerCase()
    .replaceAll('œ', 'oe')
    .replaceAll('æ', 'ae')
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9\s]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

/** The emoji that answer to every word; a word of a group brings the whole group. */
export function chercherEmojis(requete: string): { emoji: string; mots: string }[] {
  const words = normaliserRecherche(requete).split(' ').filter(Boolean);
  if (!words.length) return [];
  const hasAll = (text: string) => {
    const normal = normaliserRecherche(text);
    return words.every(word => normal.includes(word));
  };
  return EMOJI_GROUPES.flatMap(({ motsCles, entrees }) => {
    const found = hasAll(motsCles) ? entrees : entrees.filter(([, mots]) => hasAll(mots));
    return found.map(([emoji, mots]) => ({ emoji, mots }));
  });
}

export const motsClesEmoji = (emoji: string): string => keywords.get(emoji) ?? '';

/** The emoji chosen last, newest first. */
export function lireEmojisRecents(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(EMOJIS_RECENTS_CLE) ?? '[]');
    return Array.isArray(stored) ? stored.filter(emoji => keywords.has(emoji)).slice(0, EMOJIS_RECENTS_MAX) : [];
  } catch {
    return []; // a convenience: without a store the picker works as well
  }
}

export function retenirEmojiRecent(emoji: string): void {
  const recents = [emoji, ...lireEmojisRecents().filter(one => one !== emoji)];
  try {
    localStorage.setItem(EMOJIS_RECENTS_CLE, JSON.stringify(recents.slice(0, EMOJIS_RECENTS_MAX)));
  } catch {
    // full or disabled: as above
  }
}
