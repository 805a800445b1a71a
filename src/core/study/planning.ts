/**
 * Timetables: every one published in a conversation adds its lessons to the same week. Days count from Monday = 0, and times are
 * what the clock on the wall shows.
 */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, eachOf, isRecord, trimmed } from '../transport/reading.ts';
import type { Planning } from './types.ts';

export const PLANNING_TITRE_MIN = 3;
export const PLANNING_TITRE_MAX = 120;
export const PLANNING_ENTREES_MAX = 40;
export const PLANNING_MATIERE_MIN = 2;
export const PLANNING_MATIERE_MAX = 80;
export const PLANNING_LIEU_MAX = 80;
export const JOURS_SEMAINE = 7;
const JOURS = ['Lundi', 'Mardi', 'Mercredi', 'Jeudi', 'Vendredi', 'Samedi', 'Dimanche'];

/** One lesson of the week. */
export type TimetableSlot = Planning['entrees'][number];

/** A lesson of the merged week, with the message that it comes from and who wrote that. */
export interface MergedSlot extends TimetableSlot {
  sourceId?: string;
  auteurId?: UserId;
}

/** "HH:MM", which texts compare like the times themselves; or null. */
export function heureValide(valeur: unknown): string | null {
  const heure = trimmed(valeur);
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(heure) ? heure : null;
}

const minutesOf = (heure: string) => Number(heure.slice(0, 2)) * 60 + Number(heure.slice(3));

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
function comparerEntrees(a: TimetableSlot, b: TimetableSlot): number {
  return (
    a.jour - b.jour ||
    compareTexts(a.debut, b.debut) ||
    compareTexts(a.fin, b.fin) ||
    compareTexts(a.matiere, b.matiere) ||
    compareTexts(a.lieu, b.lieu)
  );
}

/** Two lessons that begin together with the same name are one. */
const keyOf = ({ jour, debut, matiere }: TimetableSlot) => `${jour}|${debut}|${matiere}`;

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

/** A valid lesson and, where they are texts, the ids that it carries. */
function creneauFusionne(valeur: MergedSlot): MergedSlot | null {
  const creneau: MergedSlot | null = creneauValide(valeur);
  if (!creneau) return null;
  const { sourceId, auteurId } = valeur;
  if (typeof sourceId === 'string' && sourceId) creneau.sourceId = sourceId;
  if (typeof auteurId === 'string' && auteurId) creneau.auteurId = auteurId;
  return creneau;
}

/** The valid lessons of a list, marked with the message that they come from. */
export function fusionnerEntrees(entrees: unknown, sourceId: unknown): MergedSlot[] {
  const source = typeof sourceId === 'string' ? sourceId : '';
  return eachOf(entrees, creneauFusionne)
    .map(creneau => ({ ...creneau, sourceId: source }))
    .sort(comparerEntrees);
}

/** The timetables of a conversation, in its order. */
export function planningsDuFil(messages: unknown): { message: Message; planning: Planning }[] {
  return eachOf(messages, (message: Message) => {
    const planning = message.kind === 'planning' && !message.deleted ? planningValide(message.planning) : null;
    return planning && { message, planning };
  });
}

/** The week of a conversation: all its timetables in one. Of a lesson that several publish, the first in the conversation holds. */
export function entreesDuFil(messages: unknown): MergedSlot[] {
  const week = new Map<string, MergedSlot>();
  for (const { message, planning } of planningsDuFil(messages)) {
    const { id, senderId } = attempt(() => ({ id: message.id, senderId: message.senderId }), { id: '', senderId: '' });
    for (const entree of fusionnerEntrees(planning.entrees, id)) {
      const key = keyOf(entree);
      if (week.has(key)) continue;
      week.set(key, typeof senderId === 'string' && senderId ? { ...entree, auteurId: senderId } : entree);
    }
  }
  return [...week.values()].sort(comparerEntrees);
}

/** The lessons of each of the seven days. */
export function semaine(entrees: unknown): MergedSlot[][] {
  const sorted = eachOf(entrees, creneauFusionne).sort(comparerEntrees);
  return JOURS.map((_, jour) => sorted.filter(entree => entree.jour === jour));
}

/** When a lesson begins next, from `base` on; one that begins at that very instant does. It keeps its hour across a clock change. */
export function prochaineOccurrence(base: number, { jour, debut }: Pick<TimetableSlot, 'jour' | 'debut'>): number {
  const day = new Date(base);
  const ahead = (jour - ((day.getDay() + 6) % 7) + 7) % 7;
  const start = (days: number) =>
    new Date(day.getFullYear(), day.getMonth(), day.getDate() + days, 0, minutesOf(debut)).getTime();
  const first = start(ahead);
  return first < base ? start(ahead + 7) : first;
}

/** The lesson that begins next, and when; of several, the first in the order of the week. */
export function prochainCreneau(
  entrees: unknown,
  maintenant: unknown = Date.now(),
): { entree: MergedSlot; quand: number } | null {
  const now = maintenant instanceof Date ? maintenant.getTime() : maintenant;
  if (typeof now !== 'number' || !Number.isFinite(now)) return null;
  const next = eachOf(entrees, creneauFusionne)
    .sort(comparerEntrees)
    .map(entree => ({ entree, quand: prochaineOccurrence(now, entree) }))
    .filter(({ quand }) => Number.isFinite(quand));
  return next.reduce<(typeof next)[number] | null>((first, one) => (first && first.quand <= one.quand ? first : one), null);
}
