import type { ChatView } from '../conversation/chat.ts';
import type { Onglet, Pane } from './types.ts';
import type { Ui } from './ui.ts';

/** Shows a tab. */
export function setNav(ui: Ui, tab: Onglet): void {
  throw new Error('setNav: under construction');
}

/** Shows an inner tab of the contacts page. */
export function setContactsTab(ui: Ui, tab: string): void {
  throw new Error('setContactsTab: under construction');
}

/** Opens or closes the list search. */
export function setListSearchOpen(ui: Ui, open: boolean): void {
  throw new Error('setListSearchOpen: under construction');
}

/** Shows the list or the conversation where only one fits. */
export function showPane(ui: Ui, pane: Pane): void {
  throw new Error('showPane: under construction');
}

/** Opens a conversation, at a message when one is named. */
export function openChat(ui: Ui, chatId: string, highlightId: string | null = null): Promise<void> {
  throw new Error('openChat: under construction');
}

/** Opens the conversation with a person. */
export function openChatWithContact(ui: Ui, peerId: string): Promise<void> {
  throw new Error('openChatWithContact: under construction');
}

/** The platform's back action; false when there is nothing to go back from. */
export function fermerSiPossible(ui: Ui): boolean {
  throw new Error('fermerSiPossible: under construction');
}

/** Redraws the panel shown without a conversation. */
export function renderWelcome(ui: Ui): void {
  throw new Error('renderWelcome: under construction');
}

/** The conversation view, loaded on first need. */
export function _assurerChat(ui: Ui): Promise<ChatView> {
  throw new Error('_assurerChat: under construction');
}

/** Tells the store which conversation can be seen. */
export function _syncActiveChat(ui: Ui): void {
  throw new Error('_syncActiveChat: under construction');
}
