/** The tasks of a conversation, each in the state that the latest message about it gives. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { isRecord } from '../transport/reading.ts';
import { etatValide, instantOf, tacheValide } from './taches.ts';
import type { EtatTache, Tache } from './types.ts';

const WEIGHTS = { haute: 0, normale: 1, basse: 2 };

export interface TaskEntry {
  message: Message;
  tache: Tache;
  etat: EtatTache;
  enRetard: boolean;
  assigneId: UserId | null;
}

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
