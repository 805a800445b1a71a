import type { Message } from '../store/types.ts';
import type { GalleryLink } from './gallery-links.ts';

export type GalleryType = 'photos' | 'videos' | 'documents' | 'liens';

export interface GalleryFilters {
  type?: GalleryType;
  recherche?: string;
  /** Whose messages; empty for everybody's. */
  expediteur?: string;
  /** Days back from `maintenant`; empty for all time. */
  periode?: string | number;
  maintenant?: number;
}

const DAY = 86_400_000;

/** A text as it is compared: no capitals, no accents. */
export const normaliserTexte = (texte: string): string =>
  texte
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();

const isLink = (item: Message | GalleryLink): item is GalleryLink => 'domaine' in item;

/** What of a pile passes the filters, in its order. */
export function filtrerGalerie<Item extends Message | GalleryLink>(items: readonly Item[], filters: GalleryFilters = {}): Item[] {
  const { recherche = '', expediteur = '', periode = '', maintenant = Date.now() } = filters;
  const query = normaliserTexte(recherche.trim());
  const days = Number(periode);
  const since = Number.isFinite(days) && days > 0 ? maintenant - days * DAY : null;
  return items.filter(item => {
    const message: Message = isLink(item) ? item.message : item;
    if (expediteur && message.senderId !== expediteur) return false;
    if (since !== null && !(Number(message.ts) >= since)) return false;
    const words = isLink(item) ? `${item.domaine} ${item.extrait}` : (message.attachment?.name ?? '');
    return !query || normaliserTexte(words).includes(query);
  });
}
