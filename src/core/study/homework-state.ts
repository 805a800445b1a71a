/** What has become of the homework of a conversation: of what each member hands in the latest counts, early or late. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, eachOf, isInstant, isRecord, trimmed } from '../transport/reading.ts';
import { devoirValide } from './devoirs.ts';
import type { Devoir } from './types.ts';

/** What a member has handed in for one homework. */
export interface HandIn {
  messageId: string;
  auteurId: UserId;
  ts: number;
  nom: string;
  taille: number;
  mime: string;
}

/** A homework as one member sees it. */
export interface HomeworkState {
  /** Members who have handed in. */
  nombre: number;
  rendu: boolean;
  enRetard: boolean;
  echeancePassee: boolean;
}

/** The hand-ins of one homework, or of all with the id null: the latest of each member, the earliest first. */
function extraireRendus(messages: unknown, devoirId: string | null): HandIn[] {
  const latest = new Map<UserId, HandIn>();
  const handedIn = eachOf(messages, ({ id, senderId, ts, kind, deleted, state, devoirId: about, attachment }): HandIn | null => {
    if (deleted || kind !== 'devoir-rendu' || (devoirId !== null && about !== devoirId)) return null;
    if (!trimmed(id) || !trimmed(senderId) || !isInstant(ts) || !isRecord(attachment)) return null;
    if (state === 'failed') return null; // it has reached nobody
    const [nom, taille] = [trimmed(attachment.name), attachment.size];
    const size = Number.isFinite(taille) && (taille as number) > 0 ? (taille as number) : 0;
    return nom ? { messageId: id, auteurId: senderId, ts, nom, taille: size, mime: trimmed(attachment.mime) } : null;
  });
  for (const rendu of handedIn) {
    const kept = latest.get(rendu.auteurId);
    if (!kept || kept.ts <= rendu.ts) latest.set(rendu.auteurId, rendu);
  }
  return [...latest.values()].sort((a, b) => a.ts - b.ts);
}

export function rendusDuDevoir(messages: unknown, devoirId: unknown): HandIn[] {
  return typeof devoirId === 'string' && devoirId ? extraireRendus(messages, devoirId) : [];
}

/** What one member has handed in, or null. */
export function renduPour(messages: unknown, devoirId: unknown, auteurId: unknown): HandIn | null {
  if (!auteurId) return null;
  return rendusDuDevoir(messages, devoirId).find(rendu => rendu.auteurId === auteurId) ?? null;
}

/** The id of the message that a homework stands in: its own word for it, else that of the first message that says the same. */
function identifiantDevoir(valeur: any, messages: unknown, { titre, consigne, echeance }: Devoir): string {
  const given = [valeur.messageId, valeur.devoirId, valeur.id].find(id => typeof id === 'string' && id);
  if (given) return given;
  const isSame = (devoir: unknown) => {
    const other = devoirValide(devoir);
    return other?.titre === titre && other.consigne === consigne && other.echeance === echeance;
  };
  const ids = eachOf(messages, ({ id, kind, deleted, devoir }: Message) =>
    kind === 'devoir' && !deleted && typeof id === 'string' && id && (devoir === valeur || isSame(devoir)) ? id : null,
  );
  return ids[0] ?? '';
}

/** How a homework stands for the member `moi`. Handed in at the very instant it is due, it is on time. */
export function etatRendu(devoir: unknown, messages: unknown, moi: unknown, maintenant?: unknown): HomeworkState {
  const neutral: HomeworkState = { nombre: 0, rendu: false, enRetard: false, echeancePassee: false };
  return attempt(() => {
    const valide = devoirValide(devoir);
    if (!valide) return neutral;
    const rendus = extraireRendus(messages, identifiantDevoir(devoir, messages, valide) || null);
    const mine = moi ? rendus.find(({ auteurId }) => auteurId === moi) : undefined;
    return {
      nombre: rendus.length,
      rendu: !!mine,
      enRetard: !!mine && mine.ts > valide.echeance,
      echeancePassee: valide.echeance < instantOr(maintenant),
    };
  }, neutral);
}

const instantOr = (maintenant: unknown): number => (Number.isFinite(maintenant) ? (maintenant as number) : Date.now());

export interface DevoirDuFil {
  message: Message;
  devoir: Devoir;
}

/** The homework of a conversation by the time it is due, past ones included. */
export function devoirsDuFil(messages: unknown): DevoirDuFil[] {
  return eachOf(messages, (message: Message) => {
    const devoir = message.kind === 'devoir' && !message.deleted ? devoirValide(message.devoir) : null;
    return devoir && { message, devoir };
  }).sort((a, b) => a.devoir.echeance - b.devoir.echeance);
}

/** The homework that is due next; one that is due at this very instant counts. */
export function devoirProche(messages: unknown, maintenant?: unknown): DevoirDuFil | null {
  const now = instantOr(maintenant);
  return devoirsDuFil(messages).find(({ devoir }) => devoir.echeance >= now) ?? null;
}
