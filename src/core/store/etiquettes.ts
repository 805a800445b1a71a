import type { Chat } from './types.ts';

/** The headings under which a person files conversations on this device, in their order on screen. */
export const ETIQUETTES = ['etudes', 'travail', 'perso'] as const;
export type Etiquette = (typeof ETIQUETTES)[number];

/** The label meant by a value, or null. */
export function etiquetteValide(valeur: unknown): Etiquette | null {
  if (typeof valeur !== 'string') return null;
  const lue = valeur.trim().toLowerCase();
  return ETIQUETTES.find(etiquette => etiquette === lue) ?? null;
}

/** The dictionary key of a label's name; empty for anything else. */
export function cleEtiquette(etiquette: unknown): string {
  const valide = etiquetteValide(etiquette);
  return valide ? `etiquettes.${valide}` : '';
}

/** A conversation's label; empty without one. */
export function etiquetteDe(chat: Pick<Chat, 'etiquette'> | null | undefined): Etiquette | '' {
  return etiquetteValide(chat?.etiquette) ?? '';
}
