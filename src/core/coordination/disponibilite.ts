/** Availability polls: dated slots, of which each member names those that suit, once. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, isRecord } from '../transport/reading.ts';
import type { Disponibilite } from './types.ts';

export const DISPO_TITRE_MIN = 3;
export const DISPO_TITRE_MAX = 120;
export const DISPO_CRENEAUX_MIN = 2;
export const DISPO_CRENEAUX_MAX = 12;
export const DISPO_LIBELLE_MAX = 80;

/** The clean form of an availability poll, or null. Its slots are numbered by time, so that every device gives them the same ids. */
export const disponibiliteValide = (valeur: unknown): Disponibilite | null => attempt(() => cleanPoll(valeur), null);

function cleanPoll(valeur: unknown): Disponibilite | null {
  if (!isRecord(valeur) || typeof valeur.titre !== 'string' || !Array.isArray(valeur.creneaux)) return null;
  const titre = valeur.titre.trim();
  if (titre.length < DISPO_TITRE_MIN || titre.length > DISPO_TITRE_MAX) return null;
  if (valeur.creneaux.length < DISPO_CRENEAUX_MIN || valeur.creneaux.length > DISPO_CRENEAUX_MAX) return null;

  const slots = new Map<number, string>();
  for (const slot of valeur.creneaux) {
    if (!isRecord(slot)) return null;
    const { quand, libelle: given } = slot;
    if (typeof quand !== 'number' || !Number.isFinite(quand) || quand <= 0 || slots.has(quand)) return null;
    const libelle = given ?? '';
    if (typeof libelle !== 'string' || libelle.trim().length > DISPO_LIBELLE_MAX) return null;
    slots.set(quand, libelle.trim());
  }
  const creneaux = [...slots].sort(([a], [b]) => a - b).map(([quand, libelle], at) => ({ id: `c${at + 1}`, quand, libelle }));
  return { titre, creneaux };
}

/** Chosen slots in the order of the poll, or null: one that it lacks spoils the whole answer. */
export function choixCreneauxValide(dispo: unknown, choix: unknown): string[] | null {
  const ids = disponibiliteValide(dispo)?.creneaux.map(({ id }) => id);
  return ids ? attempt(() => among(ids, choix), null) : null;
}

function among(ids: readonly string[], choix: unknown): string[] | null {
  if (!Array.isArray(choix) || !choix.every(id => ids.includes(id))) return null;
  return ids.filter(id => choix.includes(id));
}

const SLOT_IDS = Array.from({ length: DISPO_CRENEAUX_MAX }, (_, at) => `c${at + 1}`);

/** Slots as they arrive, maybe before their poll: whether they fit it is asked when they are read. */
export const creneauxRecus = (choix: unknown): string[] | null => among(SLOT_IDS, choix);

/** Who has answered an availability poll, and what; the last answer of each member holds. */
export function reponsesDe(messages: readonly Message[], { id, disponibilite }: Message): Map<UserId, string[]> {
  const answers = new Map<UserId, string[]>();
  for (const { kind, disponibiliteId, senderId, creneaux, deleted } of messages) {
    if (kind !== 'disponibilite-reponse' || disponibiliteId !== id || deleted || !senderId) continue;
    const choix = choixCreneauxValide(disponibilite, creneaux);
    if (choix) answers.set(senderId, choix);
  }
  return answers;
}

export interface Disponibilites {
  total: { id: string; quand: number; libelle: string; compte: number; disponible: UserId[] }[];
  max: number;
  /** The slots that suit the most members. */
  meilleurs: string[];
  reponses: number;
}

/** Counts, for each slot, the members whom it suits. */
export function calculerDisponibilites(dispo: unknown, reponsesParMembre: unknown): Disponibilites {
  const poll = disponibiliteValide(dispo);
  const given = reponsesParMembre instanceof Map ? [...reponsesParMembre] : Object.entries(reponsesParMembre ?? {});
  const answers = given
    .map(([member, choix]) => [member, poll && choixCreneauxValide(poll, choix)] as const)
    .filter((answer): answer is readonly [UserId, string[]] => typeof answer[0] === 'string' && !!answer[0] && !!answer[1]);
  const total = (poll?.creneaux ?? []).map(slot => {
    const disponible = answers.filter(([, choix]) => choix.includes(slot.id)).map(([member]) => member);
    return { ...slot, compte: disponible.length, disponible };
  });
  const max = Math.max(0, ...total.map(({ compte }) => compte));
  const meilleurs = max ? total.filter(({ compte }) => compte === max).map(({ id }) => id) : [];
  return { total, max, meilleurs, reponses: answers.length };
}
