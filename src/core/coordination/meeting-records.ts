/** The meetings of a conversation: their decisions add up, and of the attendance that each member declares the latest counts. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, isInstant, isRecord, trimmed } from '../transport/reading.ts';
import { decisionValide, isPresence, type Presence, presenceValide, reunionValide } from './reunions.ts';
import type { Reunion } from './types.ts';

/** What each message gives, in their order; one that gives nothing or cannot be read is passed over alone. */
function fromMessages<T>(messages: unknown, read: (message: Message, at: number) => T | null): T[] {
  if (!Array.isArray(messages)) return [];
  const from = (message: unknown, at: number) =>
    attempt(() => (isRecord(message) && !message.deleted ? read(message as unknown as Message, at) : null), null);
  return messages.map(from).filter(entry => entry !== null);
}

export interface Decision {
  messageId: string;
  auteurId: UserId;
  texte: string;
  ts: number;
}

/** The decisions of a meeting in the order of the conversation. */
export function decisionsDe(messages: unknown, reunionId: unknown): Decision[] {
  const wanted = trimmed(reunionId);
  if (!wanted) return [];
  return fromMessages(messages, message => {
    const { id, senderId, ts, kind, reunionId: about, decision } = message;
    if (kind !== 'reunion-decision' || about !== wanted || !trimmed(id) || !trimmed(senderId) || !isInstant(ts)) return null;
    const valid = decisionValide({ reunionId: about, decision });
    return valid && { messageId: id, auteurId: senderId, texte: valid.decision, ts };
  });
}

export interface Declaration {
  auteurId: UserId;
  presence: Presence;
  ts: number;
}

/** The latest declaration of each member, by time; of equal times the one further down holds. */
function latest(declarations: readonly Declaration[]): Declaration[] {
  const kept = new Map<UserId, { entry: Declaration; at: number }>();
  for (const [at, entry] of declarations.entries()) {
    const former = kept.get(entry.auteurId);
    if (!former || former.entry.ts <= entry.ts) kept.set(entry.auteurId, { entry, at });
  }
  return [...kept.values()].sort((a, b) => a.entry.ts - b.entry.ts || a.at - b.at).map(({ entry }) => entry);
}

/** What each member has declared last, the earliest first. */
export function presencesDe(messages: unknown, reunionId: unknown): Declaration[] {
  const wanted = trimmed(reunionId);
  if (!wanted) return [];
  const declared = fromMessages(messages, ({ kind, reunionId: about, senderId, ts, presence }) => {
    if (kind !== 'presence' || about !== wanted || !trimmed(senderId) || !isInstant(ts)) return null;
    const valid = presenceValide({ reunionId: about, presence });
    return valid && { auteurId: senderId, presence: valid.presence, ts };
  });
  return latest(declared);
}

export interface BilanPresence {
  presents: number;
  retards: number;
  absents: number;
  total: number;
  liste: Declaration[];
}

/** Counts declarations, one for each member, whatever list it is given. */
export function bilanPresence(presences: unknown): BilanPresence {
  const read = (entry: unknown): Declaration | null => {
    if (!isRecord(entry)) return null;
    const { auteurId, presence, ts } = entry;
    if (typeof auteurId !== 'string' || !auteurId || !isPresence(presence)) return null;
    return { auteurId, presence, ts: isInstant(ts) ? ts : 0 };
  };
  const given = Array.isArray(presences) ? presences : [];
  const liste = latest(given.map(entry => attempt(() => read(entry), null)).filter(entry => entry !== null));
  const count = (value: Presence) => liste.filter(({ presence }) => presence === value).length;
  return { presents: count('present'), retards: count('retard'), absents: count('absent'), total: liste.length, liste };
}

export interface ReunionDuFil {
  message: Message;
  reunion: Reunion;
}

/** The meetings of a conversation by their time, past ones included. */
export function reunionsDuFil(messages: unknown, maintenant?: number): ReunionDuFil[] {
  return fromMessages(messages, message => {
    const reunion = message.kind === 'reunion' ? reunionValide(message.reunion, maintenant) : null;
    return reunion && { message, reunion };
  }).sort((a, b) => a.reunion.quand - b.reunion.quand);
}

/** The first meeting that has not begun yet; one that begins at this very instant counts. */
export function prochaineReunion(messages: unknown, maintenant?: unknown): ReunionDuFil | null {
  const now = Number.isFinite(maintenant) ? (maintenant as number) : Date.now();
  return reunionsDuFil(messages, now).find(({ reunion }) => reunion.quand >= now) ?? null;
}
