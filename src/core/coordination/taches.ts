/** Shared tasks: a message for each, and for each change of its state one more, of which the latest holds. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, isRecord } from '../transport/reading.ts';
import type { EtatTache, Tache } from './types.ts';

export const TACHE_TITRE_MIN = 3;
export const TACHE_TITRE_MAX = 120;
export const TACHE_DETAILS_MAX = 1000;
export const TACHE_ECHEANCE_MAX = 5 * 366 * 86_400_000;

/** In the order in which a task goes through them. */
export const TACHE_ETATS = ['a-faire', 'en-cours', 'termine'] as const;
export const TACHE_PRIORITES = ['basse', 'normale', 'haute'] as const;
const WEIGHTS = { haute: 0, normale: 1, basse: 2 };

export interface TaskEntry {
  message: Message;
  tache: Tache;
  etat: EtatTache;
  enRetard: boolean;
  assigneId: UserId | null;
}

const instantOf = (maintenant: unknown): number => (Number.isFinite(maintenant) ? (maintenant as number) : Date.now());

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

function identifiantTache(message: unknown): string {
  if (!isRecord(message)) return '';
  return [message.id, message.messageId].find((id): id is string => typeof id === 'string' && !!id) ?? '';
}

/** The state that a task began with; takes a message or its payload. */
function etatInitial(value: unknown): EtatTache {
  if (!isRecord(value)) return 'a-faire';
  return (isRecord(value.tache) && etatValide(value.tache.etat)) || etatValide(value.etat) || 'a-faire';
}

/**
 * The latest state of each task, by its id. An update whose state means nothing changes none, but what is older than it comes too
 * late all the same.
 */
function etatsDesMisesAJour(messages: unknown): Map<string, EtatTache> {
  const states = new Map<string, EtatTache>();
  const times = new Map<string, number>();
  for (const message of Array.isArray(messages) ? messages : []) {
    try {
      if (!isRecord(message) || message.deleted || message.kind !== 'tache-maj') continue;
      const { tacheId, etatTache } = message;
      if (typeof tacheId !== 'string' || !tacheId) continue;
      const ts = Number.isFinite(Number(message.ts)) ? Number(message.ts) : 0;
      if (ts < (times.get(tacheId) ?? ts)) continue;
      times.set(tacheId, ts);
      const etat = etatValide(etatTache);
      if (etat) states.set(tacheId, etat);
    } catch {
      // A message that cannot be read hides no other
    }
  }
  return states;
}

/** The state of a task after all that the messages say. */
export function etatCourant(messageTache: unknown, messages: unknown): EtatTache {
  try {
    return etatsDesMisesAJour(messages).get(identifiantTache(messageTache)) ?? etatInitial(messageTache);
  } catch {
    return 'a-faire';
  }
}

const creationOf = ({ message: { ts } }: TaskEntry) => (Number.isFinite(ts) ? ts : 0);

/** All tasks of a conversation: what is due first stands first, then what matters most, then what is oldest. */
export function tachesDuFil(messages: unknown, maintenant?: number): TaskEntry[] {
  if (!Array.isArray(messages)) return [];
  const now = instantOf(maintenant);
  const states = etatsDesMisesAJour(messages);
  const entry = (message: unknown): TaskEntry | null => {
    try {
      if (!isRecord(message) || message.deleted || message.kind !== 'tache') return null;
      const tache = tacheValide(message.tache, now);
      if (!tache) return null;
      const etat = states.get(identifiantTache(message)) ?? tache.etat;
      const enRetard = tache.echeance < now && etat !== 'termine';
      return { message: message as unknown as Message, tache, etat, enRetard, assigneId: tache.assigneA };
    } catch {
      return null;
    }
  };
  return messages
    .map(entry)
    .filter(task => task !== null)
    .sort(
      (a, b) =>
        a.tache.echeance - b.tache.echeance ||
        WEIGHTS[a.tache.priorite] - WEIGHTS[b.tache.priorite] ||
        creationOf(a) - creationOf(b),
    );
}

export function tachesMiennes(messages: unknown, moi: unknown, maintenant?: number): TaskEntry[] {
  if (typeof moi !== 'string' || !moi) return [];
  return tachesDuFil(messages, maintenant).filter(({ assigneId }) => assigneId === moi);
}

/** What is to be done next, be it overdue. */
export const prochaineTache = (messages: unknown, maintenant?: number): TaskEntry | null =>
  tachesDuFil(messages, maintenant).find(({ etat }) => etat !== 'termine') ?? null;

export function compterParEtat(entrees: unknown): Record<EtatTache, number> {
  const counts = { 'a-faire': 0, 'en-cours': 0, termine: 0 };
  for (const entree of Array.isArray(entrees) ? entrees : []) {
    try {
      const etat = etatValide(entree?.etat);
      if (etat) counts[etat]++;
    } catch {
      // An entry that cannot be read counts for none
    }
  }
  return counts;
}
