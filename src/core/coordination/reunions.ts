/** Meetings: their decisions add up, and of the attendance that each member declares the latest counts. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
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

const isPresence = (value: unknown): value is Presence => PRESENCES.includes(value as Presence);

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
