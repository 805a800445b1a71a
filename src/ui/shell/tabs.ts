import type { Onglet } from './types.ts';

/** The tabs with a list: they have a search and a create action. */
export const ONGLETS_LISTE: readonly Onglet[] = ['chats', 'contacts', 'groups'];
