/**
 * The week of the person whose device it is: what the conversations announce, and the revision cards. A deadline is an instant; a
 * lesson is what the clock on the wall shows; a day begins at midnight here.
 */
import { attempt, eachOf, isInstant, isRecord, trimmed } from '../transport/reading.ts';
import { compareFiches, ficheValide } from './fiches.ts';
import { compareTexts, heureValide } from './planning.ts';
import { inTurn } from './turns.ts';
import { entreesDuFil, prochaineOccurrence } from './week.ts';

export const CALENDRIER_HORIZON_JOURS = 7;
export const CALENDRIER_EVENEMENTS_MAX = 200;
const FICHES_MAX = 20;
const TITRE_MAX = 300;
const DETAILS_MAX = 2000;
const LIEU_MAX = 80;
const JOUR = 86_400_000;
/** So much of one day is taken from one person in a conversation. */
const AUTEUR_MAX = 50;

/** In the order of what happens at the same instant. */
export const TYPES = ['echeance', 'devoir', 'creneau', 'fiche'] as const;
export type TypeEvenement = (typeof TYPES)[number];

export interface Evenement {
  type: TypeEvenement;
  quand: number;
  titre: string;
  /** A revision card has no conversation, and nothing of what follows. */
  chatId?: string;
  messageId?: string;
  details?: string;
  /** Of a lesson. */
  debut?: string;
  fin?: string;
  lieu?: string;
}

export interface Journee {
  /** Midnight. */
  jour: number;
  evenements: Evenement[];
}

/** Whether a clock can show it. */
const isTime = (value: unknown): value is number => typeof value === 'number' && new Date(value).getTime() > 0;

/** The clean form of an event, or null: nobody makes or shows another one. */
function evenementValide(valeur: unknown): Evenement | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const { quand } = valeur;
    const type = TYPES.find(one => one === valeur.type);
    const titre = trimmed(valeur.titre).slice(0, TITRE_MAX);
    if (!type || !isTime(quand) || !titre) return null;
    if (type === 'fiche') return { type, quand, titre };
    const evenement: Evenement = { type, quand, titre, chatId: trimmed(valeur.chatId), messageId: trimmed(valeur.messageId) };
    const details = trimmed(valeur.details).slice(0, DETAILS_MAX);
    if (details) evenement.details = details;
    if (type !== 'creneau') return evenement;
    const [debut, fin, lieu] = [heureValide(valeur.debut), heureValide(valeur.fin), trimmed(valeur.lieu).slice(0, LIEU_MAX)];
    if (debut && fin) Object.assign(evenement, { debut, fin });
    if (lieu) evenement.lieu = lieu;
    return evenement;
  }, null);
}

const sourceOf = ({ chatId = '', messageId = '' }: Evenement) => `${chatId}|${messageId}`;
const rankOf = ({ type }: Evenement) => TYPES.indexOf(type);

/** The order of events, the same on every device whatever its language. */
function comparerEvenements(a: Evenement, b: Evenement): number {
  return a.quand - b.quand || rankOf(a) - rankOf(b) || compareTexts(a.titre, b.titre) || compareTexts(sourceOf(a), sourceOf(b));
}

const sorted = (evenements: unknown): Evenement[] => eachOf(evenements, evenementValide).sort(comparerEvenements);

/**
 * What a conversation has ahead of it: its deadlines, its homework, and each lesson the next time that it begins. On a day for which
 * somebody has announced more than others, these take turns with him.
 */
export function evenementsDuFil(chatId: unknown, messages: unknown, maintenant: unknown = Date.now()): Evenement[] {
  if (!trimmed(chatId) || !isTime(maintenant)) return [];
  const by = (auteurId: unknown, valeur: object) => {
    const evenement = evenementValide(valeur);
    return evenement && { evenement, auteur: trimmed(auteurId) };
  };
  const dated = eachOf(messages, ({ id, kind, text, deleted, senderId, echeance, devoir }) => {
    const source = deleted ? null : kind === 'echeance' ? echeance : kind === 'devoir' ? devoir : null;
    if (!isRecord(source)) return null;
    const quand = Number(kind === 'devoir' ? source.echeance : source.quand);
    if (!isInstant(quand) || quand < maintenant) return null;
    const titre = trimmed(source.titre) || text;
    return by(senderId, {
      ...{ type: kind, quand, titre, chatId, messageId: id },
      details: kind === 'devoir' ? source.consigne : source.details,
    });
  });
  const lessons = eachOf(entreesDuFil(messages), ({ sourceId, matiere, auteurId, ...slot }) =>
    by(auteurId, {
      ...slot,
      ...{ type: 'creneau', quand: prochaineOccurrence(maintenant, slot), titre: matiere, chatId, messageId: sourceId },
    }),
  );
  return inTurn([...dated, ...lessons], ({ auteur, evenement }) => `${auteur} ${new Date(evenement.quand).toDateString()}`)
    .filter(({ turn }) => turn < AUTEUR_MAX)
    .sort((a, b) => a.turn - b.turn)
    .map(({ item }) => item.evenement);
}

/** The revision cards that come next. An overdue one is due now. */
export function evenementsFiches(fiches: unknown, maintenant: unknown = Date.now()): Evenement[] {
  if (!isTime(maintenant)) return [];
  return eachOf(fiches, ficheValide)
    .sort(compareFiches)
    .slice(0, FICHES_MAX)
    .map(({ dueAt, question }) => evenementValide({ type: 'fiche', quand: Math.max(dueAt, maintenant), titre: question }))
    .filter(evenement => evenement !== null);
}

/** All valid events in their order; those furthest ahead are left out where there are too many. */
export function fusionner(evenements: unknown): Evenement[] {
  return sorted(evenements).slice(0, CALENDRIER_EVENEMENTS_MAX);
}

/**
 * Of a day that holds too much, lessons and cards go before any deadline or homework does. The conversations take turns, each in the
 * order in which its events are given: nobody pushes out what somebody else has announced.
 */
function shorten(evenements: Evenement[]): Evenement[] {
  if (evenements.length <= CALENDRIER_EVENEMENTS_MAX) return evenements;
  const rank = (evenement: Evenement) => Math.max(rankOf(evenement), TYPES.indexOf('devoir'));
  return inTurn(evenements, evenement => `${rank(evenement)} ${evenement.chatId}`)
    .sort((a, b) => rank(a.item) - rank(b.item) || a.turn - b.turn)
    .slice(0, CALENDRIER_EVENEMENTS_MAX)
    .map(({ item }) => item);
}

/** Seven days from the one of `debut` on, empty ones included. */
export function semaine(evenements: unknown, options?: { debut?: unknown; maintenant?: unknown }): Journee[] {
  const given = attempt(() => [options?.debut, options?.maintenant], []);
  const first = new Date(given.find(isTime) ?? Date.now());
  const days = Array.from({ length: CALENDRIER_HORIZON_JOURS }, (_, n): Journee => {
    const jour = new Date(first.getFullYear(), first.getMonth(), first.getDate() + n).getTime();
    return { jour, evenements: [] };
  });
  for (const evenement of eachOf(evenements, evenementValide)) {
    // Rounded: some days have 23 or 25 hours
    const at = Math.round((new Date(evenement.quand).setHours(0, 0, 0, 0) - days[0]!.jour) / JOUR);
    days[at]?.evenements.push(evenement);
  }
  return days.map(({ jour, evenements: all }) => ({ jour, evenements: shorten(all).sort(comparerEvenements) }));
}

/** How many there are of each type, whatever their dates. */
export function compterParType(evenements: unknown): Record<TypeEvenement, number> {
  const counts = { echeance: 0, devoir: 0, creneau: 0, fiche: 0 };
  for (const { type } of eachOf(evenements, evenementValide)) counts[type] += 1;
  return counts;
}

/** What comes next, be it beyond the week; null when nothing does. */
export function prochainEvenement(evenements: unknown, maintenant: unknown = Date.now()): Evenement | null {
  if (!isTime(maintenant)) return null;
  return sorted(evenements).find(({ quand }) => quand >= maintenant) ?? null;
}
