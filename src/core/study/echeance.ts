/** Deadlines: dates that a conversation should remember. */
import { attempt, isInstant, isRecord, trimmed } from '../transport/reading.ts';
import type { Echeance } from './types.ts';

export const ECHEANCE_TITRE_MAX = 160;
export const ECHEANCE_DETAILS_MAX = 500;

export interface LibelleEcheance {
  texte: string;
  date: string;
  heure: string;
  relative: string;
  passee: boolean;
}

const DATE = new Intl.DateTimeFormat('fr-FR', { weekday: 'short', day: 'numeric', month: 'short' });
const HOUR = new Intl.DateTimeFormat('fr-FR', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

/** The clean form of a deadline, or null. One that has passed is a deadline like any other. */
export function echeanceValide(valeur: unknown): Echeance | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const [titre, details, quand] = [trimmed(valeur.titre), trimmed(valeur.details), Number(valeur.quand)];
    if (!titre || titre.length > ECHEANCE_TITRE_MAX || details.length > ECHEANCE_DETAILS_MAX) return null;
    return isInstant(quand) ? { titre, quand, details, rappel: valeur.rappel !== false } : null;
  }, null);
}

export function echeancePassee(quand: unknown, maintenant = Date.now()): boolean {
  return Number(quand) < maintenant;
}

/** When something is due, in French and in several lengths; empty texts for what is no time. */
export function libelleEcheance(quand: unknown, maintenant = Date.now()): LibelleEcheance {
  const instant = new Date(Number(quand));
  if (!Number.isSafeInteger(Number(quand)) || !(instant.getTime() > 0)) {
    return { texte: '', date: '', heure: '', relative: '', passee: false };
  }
  const [date, heure] = [DATE.format(instant), HOUR.format(instant)];
  const passee = echeancePassee(instant, maintenant);
  const now = new Date(maintenant);
  // By the calendar: 24 hours on may be the same day, or the one after next
  const isIn = (days: number) =>
    instant.toDateString() === new Date(now.getFullYear(), now.getMonth(), now.getDate() + days).toDateString();
  let relative = passee ? 'passée' : '';
  if (isIn(0)) relative = "aujourd'hui";
  else if (isIn(1)) relative = 'demain';
  return { texte: [relative, date, heure].filter(Boolean).join(' · '), date, heure, relative, passee };
}
