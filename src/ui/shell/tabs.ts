// Which tabs have a list.
import type { Tab } from './types.ts';

/** The tabs with a list: they have a search and a create action. */
export const ONGLETS_LISTE: readonly Tab[] = ['chats', 'contacts', 'groups'];
