/** Shared tasks: a message for each, and for each change of its state one more, of which the latest holds. */
import { attempt, isRecord } from '../transport/reading.ts';
import type { EtatTache, Tache } from './types.ts';

export const TACHE_TITRE_MIN = 3;
export const TACHE_TITRE_MAX = 120;
export const TACHE_DETAILS_MAX = 1000;
export const TACHE_ECHEANCE_MAX = 5 * 366 * 86_400_000;

/** In the order in which a task goes through them. */
export const TACHE_ETATS = ['a-faire', 'en-cours', 'termine'] as const;
export const TACHE_PRIORITES = ['basse', 'normale', 'haute'] as const;

export const instantOf = (maintenant: unknown): number => (Number.isFinite(maintenant) ? (maintenant as number) : Date.now());

/** A text that may be absent, null when it is blank; undefined for anything else. */
function optional(value: unknown): string | null | undefined {
  if (value === undefined || value === null) return null;
  return typeof value === 'string' ? value.trim() || null : undefined;
}

export const etatValide = (valeur: unknown): EtatTache | null =>
  TACHE_ETATS.includes(valeur as EtatTache) ? (valeur as EtatTache) : null;

/** The clean form of a task, or null: one wrong field spoils it. */
export function tacheValide(valeur: unknown, maintenant?: number): Tache | null {
  return attempt(() => (isRecord(valeur) ? cleanTask(valeur, instantOf(maintenant)) : null), null);
}

function cleanTask(valeur: Record<string, unknown>, now: number): Tache | null {
  const titre = typeof valeur.titre === 'string' ? valeur.titre.trim().replace(/\s+/g, ' ') : '';
  if (titre.length < TACHE_TITRE_MIN || titre.length > TACHE_TITRE_MAX) return null;
  const details = optional(valeur.details);
  if (details === undefined || (details?.length ?? 0) > TACHE_DETAILS_MAX) return null;
  const assigneA = optional(valeur.assigneA);
  const reunionId = optional(valeur.reunionId);
  if (assigneA === undefined || reunionId === undefined) return null;
  const { echeance } = valeur;
  if (!Number.isSafeInteger(echeance) || (echeance as number) <= 0 || (echeance as number) > now + TACHE_ECHEANCE_MAX)
    return null;
  const priorite = TACHE_PRIORITES.find(one => one === (valeur.priorite ?? 'normale'));
  const etat = etatValide(valeur.etat ?? 'a-faire');
  if (!priorite || !etat) return null;
  return { titre, details: details ?? '', assigneA, echeance: echeance as number, priorite, etat, reunionId };
}

/** A task as the form makes it: what passes here is refused by no other device. */
export const creerTache = tacheValide;
