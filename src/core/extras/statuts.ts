/** Statuses: a coloured text that holds for an hour, six, or a day. What has expired is left out of every list. */
import type { Message } from '../store/types.ts';
import type { ChatId, UserId } from '../transport/protocol.ts';
import { horloge, STATUT_COULEURS, STATUT_DUREE_DEFAUT, statutValide } from './status-rule.ts';
import type { Statut } from './types.ts';

export * from './status-rule.ts';

/** A status that begins now, or null. A wrong lifetime or colour is refused, never replaced. */
export function nouveauStatut(valeur: unknown, maintenant?: number): Statut | null {
  const now = horloge(maintenant);
  const { texte, couleur = STATUT_COULEURS[0], duree = STATUT_DUREE_DEFAUT } = (valeur ?? {}) as Partial<Statut>;
  return statutValide({ texte, couleur, duree, expiresAt: now + duree }, now);
}

export interface StatutActif {
  message: Message;
  statut: Statut;
  auteurId: UserId;
}

export interface StatutsDeConversation {
  chatId: ChatId;
  /** The newest one, and who wrote it. */
  statut: Statut;
  auteurId: UserId;
  /** How many there are, of all authors. */
  nombre: number;
}

const publication = ({ message: { ts }, statut }: StatutActif) => (Number.isFinite(ts) ? ts : statut.expiresAt - statut.duree);

/** Newest first; of one instant in the order of their ids, which is the same on every device. */
const before = (at: number, otherAt: number, id: string, otherId: string) =>
  otherAt - at || (id < otherId ? -1 : Number(id > otherId));

/** The statuses of a conversation that hold, newest first. */
export function statutsActifs(messages: readonly Message[], maintenant?: number): StatutActif[] {
  const now = horloge(maintenant);
  return (Array.isArray(messages) ? (messages as Message[]) : [])
    .filter(message => message?.kind === 'statut' && !message.deleted && !!message.senderId)
    .flatMap(message => {
      const statut = statutValide(message.statut, now);
      return statut ? { message, statut, auteurId: message.senderId } : [];
    })
    .sort((a, b) => before(publication(a), publication(b), a.message.id, b.message.id));
}

export const dernierStatutActif = (messages: readonly Message[], maintenant?: number): StatutActif | null =>
  statutsActifs(messages, maintenant)[0] ?? null;

export const statutsDe = (messages: readonly Message[], auteurId: UserId, maintenant?: number): StatutActif[] =>
  statutsActifs(messages, maintenant).filter(entry => entry.auteurId === auteurId);

/** The conversations in which a status holds, that with the newest one first. */
export function statutsActifsParConversation(
  chats: readonly { chatId: ChatId; messages: readonly Message[] }[],
  maintenant?: number,
): StatutsDeConversation[] {
  const now = horloge(maintenant);
  return chats
    .flatMap(({ chatId, messages }) => {
      const actifs = statutsActifs(messages, now);
      return actifs[0] ? { chatId, actifs, at: publication(actifs[0]) } : [];
    })
    .sort((a, b) => before(a.at, b.at, a.chatId, b.chatId))
    .map(({ chatId, actifs }) => ({ chatId, statut: actifs[0]!.statut, auteurId: actifs[0]!.auteurId, nombre: actifs.length }));
}

const MINUTE = 60_000;
const HOUR = 3_600_000;

export function restantMs(statut: Pick<Statut, 'expiresAt'>, maintenant?: number): number {
  return Math.max(0, statut.expiresAt - horloge(maintenant)) || 0;
}

/** A remaining time in one unit: minutes rounded up, hours and days down. */
export function libelleRestant(ms: number): string {
  if (!Number.isFinite(ms) || ms <= 0) return '0 min';
  const minutes = Math.ceil(ms / MINUTE);
  if (minutes < 60) return `${minutes} min`;
  const heures = Math.max(1, Math.floor(ms / HOUR));
  return heures > 48 ? `${Math.floor(heures / 24)} j` : `${heures} h`;
}

/** When the time that is left reads differently; at last, the end. */
export function prochainLibelle(statut: Statut, maintenant?: number): number {
  const restant = restantMs(statut, maintenant);
  const heures = Math.floor(restant / HOUR);
  return statut.expiresAt - (heures ? heures * HOUR - 1 : Math.max(0, Math.ceil(restant / MINUTE) - 1) * MINUTE);
}
