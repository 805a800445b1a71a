/** Homework, as it is set. */
import { attempt, isInstant, isRecord, trimmed } from '../transport/reading.ts';
import type { Devoir } from './types.ts';

export const DEVOIR_TITRE_MIN = 3;
export const DEVOIR_TITRE_MAX = 120;
export const DEVOIR_CONSIGNE_MAX = 2000;
/** Five years: a guard against absurd dates. */
export const ECHEANCE_MAX_MS = 5 * 366 * 86_400_000;

/** The clean form of a homework, or null. One that is due already is a homework like any other. */
export function devoirValide(valeur: unknown): Devoir | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const [titre, consigne, { echeance }] = [trimmed(valeur.titre), trimmed(valeur.consigne), valeur];
    if (titre.length < DEVOIR_TITRE_MIN || titre.length > DEVOIR_TITRE_MAX) return null;
    if (consigne.length > DEVOIR_CONSIGNE_MAX) return null;
    if (!isInstant(echeance) || echeance > Date.now() + ECHEANCE_MAX_MS) return null;
    return { titre, consigne, echeance };
  }, null);
}

/** A homework as a form makes it: what passes here is refused by no other device. */
export const creerDevoir = devoirValide;
