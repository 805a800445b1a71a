/**
 * Timetables: every one published in a conversation adds its lessons to the same week. Days count from Monday = 0, and times are
 * what the clock on the wall shows.
 */
import { attempt, isRecord, trimmed } from '../transport/reading.ts';
import type { Planning } from './types.ts';

export const PLANNING_TITRE_MIN = 3;
export const PLANNING_TITRE_MAX = 120;
export const PLANNING_ENTREES_MAX = 40;
export const PLANNING_MATIERE_MIN = 2;
export const PLANNING_MATIERE_MAX = 80;
export const PLANNING_LIEU_MAX = 80;
export const JOURS_SEMAINE = 7;
export const JOURS = ['Lundi', 'Mardi', 'Mercredi', 'Jeudi', 'Vendredi', 'Samedi', 'Dimanche'];

/** One lesson of the week. */
export type TimetableSlot = Planning['entrees'][number];

/** "HH:MM", which texts compare like the times themselves; or null. */
export function heureValide(valeur: unknown): string | null {
  const heure = trimmed(valeur);
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(heure) ? heure : null;
}

export const minutesOf = (heure: string) => Number(heure.slice(0, 2)) * 60 + Number(heure.slice(3));

/** How long a lesson is, or null. */
export function dureeMinutes(debut: unknown, fin: unknown): number | null {
  const [from, to] = [heureValide(debut), heureValide(fin)];
  return from && to && to > from ? minutesOf(to) - minutesOf(from) : null;
}

/** The French name of a day. */
export const libelleJour = (jour: unknown): string => (typeof jour === 'number' && JOURS[jour]) || '';

/** The clean form of a lesson, or null. None runs past midnight. */
export function creneauValide(valeur: unknown): TimetableSlot | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const jour = valeur.jour as number;
    const [debut, fin, matiere] = [heureValide(valeur.debut), heureValide(valeur.fin), trimmed(valeur.matiere)];
    if (!Number.isInteger(jour) || jour < 0 || jour >= JOURS_SEMAINE) return null;
    if (!debut || !fin || fin <= debut) return null;
    if (matiere.length < PLANNING_MATIERE_MIN || matiere.length > PLANNING_MATIERE_MAX) return null;
    const lieu = valeur.lieu ?? '';
    if (typeof lieu !== 'string' || lieu.trim().length > PLANNING_LIEU_MAX) return null;
    return { jour, debut, fin, matiere, lieu: lieu.trim() };
  }, null);
}

export const compareTexts = (a: string, b: string) => (a < b ? -1 : Number(a > b));

/** The order of lessons, the same on every device whatever its language. */
export function comparerEntrees(a: TimetableSlot, b: TimetableSlot): number {
  return (
    a.jour - b.jour ||
    compareTexts(a.debut, b.debut) ||
    compareTexts(a.fin, b.fin) ||
    compareTexts(a.matiere, b.matiere) ||
    compareTexts(a.lieu, b.lieu)
  );
}

/** Two lessons that begin together with the same name are one. */
export const keyOf = ({ jour, debut, matiere }: TimetableSlot) => `${jour}|${debut}|${matiere}`;

/** The clean form of a timetable, or null: a single lesson that is none, or that stands there twice, spoils it. */
export function planningValide(valeur: unknown): Planning | null {
  return attempt(() => {
    if (!isRecord(valeur) || !Array.isArray(valeur.entrees)) return null;
    const titre = trimmed(valeur.titre);
    if (titre.length < PLANNING_TITRE_MIN || titre.length > PLANNING_TITRE_MAX) return null;
    if (valeur.entrees.length < 1 || valeur.entrees.length > PLANNING_ENTREES_MAX) return null;
    const entrees = Array.from(valeur.entrees, creneauValide).filter(entree => entree !== null);
    if (entrees.length < valeur.entrees.length || new Set(entrees.map(keyOf)).size < entrees.length) return null;
    return { titre, entrees: entrees.sort(comparerEntrees) };
  }, null);
}
