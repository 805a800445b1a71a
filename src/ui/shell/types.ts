// Words of the frame: its tabs, its panes, what a server says before sign-in.
export type Tab = 'chats' | 'contacts' | 'groups' | 'discover' | 'settings';
export type Pane = 'list' | 'chat';
export type ContactsTab = 'amis' | 'demandes' | 'groupes' | 'favoris' | 'etiquettes';

/** The server's configuration as it is read before sign-in. */
export interface PublicConfig {
  publicUrl?: string;
  /** 'invite' when creating an account needs a code. */
  registration?: string;
  version?: string;
  legal?: { termsVersion?: string };
  [field: string]: unknown;
}
export interface ApkInfo {
  disponible?: unknown;
  version?: string;
  lien?: string;
  taille?: number;
}
