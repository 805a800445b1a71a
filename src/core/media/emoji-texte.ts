/** A piece of a text: one emoji, or everything between two of them. */
export interface Stretch {
  texte: string;
  emoji: boolean;
}

/** Building one costs more than a bubble. */
const SEGMENTER = 'Segmenter' in Intl ? new Intl.Segmenter(undefined, { granularity: 'grapheme' }) : null;
/** What only emoji hold. */
const EMOJI = /\p{Extended_Pictographic}|\p{Regional_Indicator}|\u20E3/u;

/** The characters as people count them. */
export function graphemes(texte?: string | null): string[] {
  const whole = texte ?? '';
  return SEGMENTER ? Array.from(SEGMENTER.segment(whole), ({ segment }) => segment) : [...whole];
}

export function estEmojiSegment(segment?: string | null): boolean {
  return EMOJI.test(segment ?? '');
}

/** Whether a text is one emoji and nothing else. */
export function estEmojiSeul(texte?: string | null): boolean {
  if (!estEmojiSegment(texte)) return false;
  const visibleOnes = graphemes(texte).filter(segment => segment.trim());
  return visibleOnes.length === 1 && estEmojiSegment(visibleOnes[0]);
}

/** What belongs to an emoji though it is a letter or a mark by itself. */
const PARTS = /\p{Extended_Pictographic}|[\uFE0E\uFE0F]|\u20E3/gu;

/** Whether a text can be a reaction: one emoji, without letters above it. Where nobody can count characters, at least no words. */
export const isReaction = (texte: string): boolean =>
  estEmojiSegment(texte) &&
  !/[\p{L}\p{M}]/u.test(texte.replace(PARTS, '')) &&
  (SEGMENTER ? graphemes(texte).length === 1 : !/[\p{N}\s]{2}/u.test(texte));

/** Cuts a text around its emoji; the pieces joined are the text. */
export function decouperTexteEmojis(texte?: string | null): Stretch[] {
  if (!texte) return [];
  if (!estEmojiSegment(texte)) return [{ texte, emoji: false }];
  const stretches: Stretch[] = [];
  for (const segment of graphemes(texte)) {
    const emoji = estEmojiSegment(segment);
    const dernier = stretches.at(-1);
    if (emoji || !dernier || dernier.emoji) stretches.push({ texte: segment, emoji });
    else dernier.texte += segment;
  }
  return stretches;
}
