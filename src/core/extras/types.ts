/**
 * A short text with its colour, one of three durations and an expiry.
 */
export interface Statut {
  texte: string;
  couleur: 'vert' | 'bleu' | 'ambre' | 'rose' | 'violet';
  duree: 3600000 | 21600000 | 86400000;
  expiresAt: number;
}
