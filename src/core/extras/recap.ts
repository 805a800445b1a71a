/** What was missed in a conversation, in a few numbers and names. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { beginningOf } from '../transport/reading.ts';

/** So many messages are worth a recap whatever they say. */
export const RECAP_SEUIL = 5;
/** Messages taken where nobody has counted. */
const SANS_COMPTE = 20;
const ECHEANCES_MAX = 5;
const SONDAGES_MAX = 5;
const ANNONCES_MAX = 3;
const ANNONCE_TEXTE_MAX = 120;

export interface Recap {
  total: number;
  nonLus: number;
  /** Who wrote most comes first. */
  parAuteur: { id: UserId; n: number }[];
  fichiers: number;
  mentions: number;
  appels: number;
  echeances: { titre: string; quand: number }[];
  sondages: { id: string; question: string; options: number }[];
  annonces: { texte: string; senderId: UserId }[];
}

/** Sums up the last `unread` messages of a thread, oldest first. */
export function construireRecap({
  messages,
  moi = '',
  unread = 0,
}: {
  messages: readonly Message[];
  moi?: UserId;
  unread?: number;
}): Recap {
  const fil = Array.isArray(messages) ? (messages as Message[]) : [];
  const nonLus = Math.min(fil.length, Math.max(0, Math.floor(Number(unread)) || 0));
  const retenus = fil.slice(-(nonLus || SANS_COMPTE)).filter(({ system }) => !system);
  const auteurs = new Map<UserId, number>();
  for (const { senderId } of retenus) auteurs.set(senderId, (auteurs.get(senderId) ?? 0) + 1);
  const cite = ({ mentions }: Message) => !!mentions?.some(({ id }) => (id ?? '').toLowerCase() === moi.toLowerCase());
  const compte = (test: (message: Message) => unknown) => retenus.filter(test).length;
  return {
    total: retenus.length,
    nonLus,
    parAuteur: Array.from(auteurs, ([id, n]) => ({ id, n })).sort((a, b) => b.n - a.n),
    fichiers: compte(({ attachment }) => attachment),
    mentions: compte(cite),
    appels: compte(({ kind }) => kind === 'call'),
    echeances: retenus
      .flatMap(({ kind, echeance }) =>
        kind === 'echeance' && echeance?.quand ? { titre: echeance.titre, quand: echeance.quand } : [],
      )
      .slice(-ECHEANCES_MAX),
    sondages: retenus
      .flatMap(({ id, kind, sondage }) =>
        kind === 'sondage' && sondage ? { id, question: sondage.question, options: sondage.options.length } : [],
      )
      .slice(-SONDAGES_MAX),
    annonces: retenus
      .filter(({ kind }) => kind === 'annonce')
      .slice(-ANNONCES_MAX)
      .map(({ text, senderId }) => ({ texte: beginningOf(text, ANNONCE_TEXTE_MAX), senderId })),
  };
}

/** Whether a recap has something to tell; calls alone are no news. */
export function recapInteressant(recap: Recap | null | undefined): boolean {
  if (!recap) return false;
  const { total, mentions, fichiers, echeances, sondages, annonces } = recap;
  return total >= RECAP_SEUIL || mentions + fichiers + echeances.length + sondages.length + annonces.length > 0;
}
