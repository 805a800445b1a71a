import type { Ui } from './ui.ts';

/** Fits the create button to the tab. */
export function applyComposeButton(ui: Ui): void {
  throw new Error('applyComposeButton: under construction');
}

/** What the create button does on this tab. */
export function composeAction(ui: Ui): void {
  throw new Error('composeAction: under construction');
}

/** Closes the floating menu. */
export function closeFabMenu(ui: Ui): void {
  throw new Error('closeFabMenu: under construction');
}

/** Asks to join a group from its invitation. */
export function joinGroupFromLink(ui: Ui, groupId: string, inviterId: string, jeton: string | null = null): Promise<void> {
  throw new Error('joinGroupFromLink: under construction');
}

/** Opens the dialog that adds a contact. */
export function openAddContact(ui: Ui, id: string): void {
  throw new Error('openAddContact: under construction');
}

/** Adds the contact of an incoming link. */
export function addContactById(ui: Ui, id: string): void {
  throw new Error('addContactById: under construction');
}
