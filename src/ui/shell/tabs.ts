// Which tabs have a list, and the inner tabs of the contacts page.
import type { ContactsTab, Tab } from './types.ts';

/** The tabs with a list: they have a search and a create action. */
export const ONGLETS_LISTE: readonly Tab[] = ['chats', 'contacts', 'groups'];

export const CONTACTS_TABS = ['amis', 'demandes', 'groupes', 'favoris', 'etiquettes'] as const satisfies ContactsTab[];
