/** Card packs: revision cards that a member gives to a conversation. */
import { attempt, isRecord, trimmed } from '../transport/reading.ts';
import type { Paquet } from './types.ts';

export const PAQUET_TITRE_MIN = 3;
export const PAQUET_TITRE_MAX = 120;
export const PAQUET_FICHES_MIN = 1;
export const PAQUET_FICHES_MAX = 100;
export const PAQUET_QUESTION_MAX = 300;
export const PAQUET_REPONSE_MAX = 2000;
type PackCard = Paquet['fiches'][number];

/** A question and its answer without the white space around them, or null when one is missing. */
function textsOf(valeur: unknown): PackCard | null {
  if (!isRecord(valeur)) return null;
  const [question, reponse] = [trimmed(valeur.question), trimmed(valeur.reponse)];
  return question && reponse ? { question, reponse } : null;
}

/** The clean form of a pack, or null: one bad card spoils it. */
export function paquetValide(valeur: unknown): Paquet | null {
  return attempt(() => {
    if (!isRecord(valeur) || !Array.isArray(valeur.fiches)) return null;
    const titre = trimmed(valeur.titre);
    if (titre.length < PAQUET_TITRE_MIN || titre.length > PAQUET_TITRE_MAX) return null;
    if (valeur.fiches.length < PAQUET_FICHES_MIN || valeur.fiches.length > PAQUET_FICHES_MAX) return null;
    const fiches = Array.from(valeur.fiches, textsOf);
    const fits = (fiche: PackCard | null): fiche is PackCard =>
      !!fiche && fiche.question.length <= PAQUET_QUESTION_MAX && fiche.reponse.length <= PAQUET_REPONSE_MAX;
    return fiches.every(fits) ? { titre, fiches } : null;
  }, null);
}

/** A pack as a form makes it: what passes here is refused by no other device. */
export const creerPaquet = paquetValide;

/** A pack of the cards of this device, of which only the texts leave it; null also when they are too many, since none is left out. */
export function paquetDepuisFiches(titre: unknown, fiches: unknown): Paquet | null {
  if (!Array.isArray(fiches)) return null;
  const kept: PackCard[] = [];
  for (const fiche of fiches) {
    const texts = attempt(() => textsOf(fiche), null);
    if (texts && kept.push(texts) > PAQUET_FICHES_MAX) return null;
  }
  return creerPaquet({ titre, fiches: kept });
}
