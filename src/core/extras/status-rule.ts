/** What makes a status hold: all that reception needs of them. */
import type { Message } from '../store/types.ts';
import type { Statut } from './types.ts';

export const STATUT_TEXTE_MIN = 1;
export const STATUT_TEXTE_MAX = 280;
export const STATUT_DUREES = [3_600_000, 21_600_000, 86_400_000] as const;
export const STATUT_DUREE_DEFAUT = 86_400_000;
export const STATUT_COULEURS = ['vert', 'bleu', 'ambre', 'rose', 'violet'] as const;
/** How far the clocks of two devices may lie apart. */
export const STATUT_MARGE = 604_800_000;

/** A reference time that is none gives way to the clock. */
export const horloge = (maintenant?: number): number => (Number.isFinite(maintenant) ? maintenant! : Date.now());

/** The clean form of a status that still holds, or null: no peer's can claim a longer life than the lifetimes offered. */
export function statutValide(valeur: unknown, maintenant?: number): Statut | null {
  if (typeof valeur !== 'object' || valeur === null || Array.isArray(valeur)) return null;
  const { texte: given, couleur, duree, expiresAt } = valeur as Partial<Statut>;
  const texte = typeof given === 'string' ? given.trim() : '';
  if (texte.length < STATUT_TEXTE_MIN || texte.length > STATUT_TEXTE_MAX) return null;
  if (!STATUT_COULEURS.includes(couleur!) || !STATUT_DUREES.includes(duree!)) return null;
  if (typeof expiresAt !== 'number' || !Number.isFinite(expiresAt)) return null;
  const reste = expiresAt - horloge(maintenant);
  return reste > 0 && reste <= duree! + STATUT_MARGE ? { texte, couleur: couleur!, duree: duree!, expiresAt } : null;
}

export const statutActif = (valeur: unknown, maintenant?: number): boolean => !!statutValide(valeur, maintenant);

/** Whether a message is a status that no longer holds. */
export function messageExpire(message: Pick<Message, 'kind' | 'statut'> | null | undefined, maintenant?: number): boolean {
  return message?.kind === 'statut' && !statutActif(message.statut, maintenant);
}
