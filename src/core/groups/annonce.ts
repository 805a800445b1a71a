/** Characters of an announcement. */
export const ANNONCE_MAX = 2000;

/** The clean text of an announcement, given as such or as the field `texte`; null when there is none, or too much. */
export function annonceValide(valeur: unknown): { texte: string } | null {
  const given = typeof valeur === 'object' && valeur !== null ? (valeur as { texte?: unknown }).texte : valeur;
  const texte = typeof given === 'string' ? given.trim() : '';
  return texte && texte.length <= ANNONCE_MAX ? { texte } : null;
}
