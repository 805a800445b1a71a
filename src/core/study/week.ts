/** The week of a conversation, which all its timetables make together, and when its lessons come next. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, eachOf } from '../transport/reading.ts';
import { comparerEntrees, creneauValide, JOURS, keyOf, minutesOf, planningValide, type TimetableSlot } from './planning.ts';
import type { Planning } from './types.ts';

/** A lesson of the merged week, with the message that it comes from and who wrote that. */
export interface MergedSlot extends TimetableSlot {
  sourceId?: string;
  auteurId?: UserId;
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
