/**
 * Plain data shapes for polls, dates, tasks and meetings, where null marks a closing time, an
 * assignee or a meeting that is not set.
 */
export interface Sondage {
  question: string;
  options: { id: string; texte: string }[];
  multiple: boolean;
  closesAt: number | null;
  anonyme: boolean;
}
export interface Disponibilite {
  titre: string;
  creneaux: { id: string; quand: number; libelle: string }[];
}
export type EtatTache = 'a-faire' | 'en-cours' | 'termine';
export interface Tache {
  titre: string;
  details: string;
  assigneA: string | null;
  /**
   * Milliseconds since the epoch, as it is compared with Date.now().
   */
  echeance: number;
  priorite: 'basse' | 'normale' | 'haute';
  etat: EtatTache;
  reunionId: string | null;
}
export interface Reunion {
  titre: string;
  ordreDuJour: string[];
  quand: number;
  dureeMin: number;
}
