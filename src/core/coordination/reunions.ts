/** Meetings, and what members may say of one: its decisions and their own attendance. */
import { attempt, isInstant, isRecord, trimmed } from '../transport/reading.ts';
import type { Reunion } from './types.ts';

export const REUNION_TITRE_MIN = 3;
export const REUNION_TITRE_MAX = 120;
export const REUNION_ORDRE_MAX = 20;
export const REUNION_POINT_MAX = 200;
export const REUNION_DUREE_MIN = 15;
export const REUNION_DUREE_MAX = 480;
export const REUNION_DECISION_MAX = 500;
export const REUNION_DUREE = 60;

/** What members declare, in the order in which it is shown. */
export const PRESENCES = ['present', 'retard', 'absent'] as const;
export type Presence = (typeof PRESENCES)[number];

export const isPresence = (value: unknown): value is Presence => PRESENCES.includes(value as Presence);

/** The clean form of a meeting, or null. Neither a past one nor a distant one is refused. */
export function reunionValide(valeur: unknown, _maintenant?: number): Reunion | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const titre = trimmed(valeur.titre);
    if (titre.length < REUNION_TITRE_MIN || titre.length > REUNION_TITRE_MAX) return null;

    const { ordreDuJour: given, quand } = valeur;
    if (!Array.isArray(given) || !given.every(point => typeof point === 'string')) return null;
    const ordreDuJour = given.map(trimmed).filter(Boolean);
    if (ordreDuJour.length < 1 || ordreDuJour.length > REUNION_ORDRE_MAX) return null;
    if (ordreDuJour.some(point => point.length > REUNION_POINT_MAX)) return null;

    const dureeMin = valeur.dureeMin ?? REUNION_DUREE;
    if (!isInstant(quand) || !isInstant(dureeMin)) return null;
    if (dureeMin < REUNION_DUREE_MIN || dureeMin > REUNION_DUREE_MAX) return null;
    return { titre, ordreDuJour, quand, dureeMin };
  }, null);
}

/** A meeting as a form makes it: what passes here is refused by no other device. */
export const creerReunion = reunionValide;

export function decisionValide(valeur: unknown): { reunionId: string; decision: string } | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const reunionId = trimmed(valeur.reunionId);
    const decision = trimmed(valeur.decision);
    return reunionId && decision && decision.length <= REUNION_DECISION_MAX ? { reunionId, decision } : null;
  }, null);
}

export function presenceValide(valeur: unknown): { reunionId: string; presence: Presence } | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const { presence } = valeur;
    const reunionId = trimmed(valeur.reunionId);
    return reunionId && isPresence(presence) ? { reunionId, presence } : null;
  }, null);
}
