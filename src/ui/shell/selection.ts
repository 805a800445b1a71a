import type { Chat } from '../../core/store/types.ts';
import type { Ui } from './ui.ts';

/** Begins to select conversations. */
export function startSelection(ui: Ui, chatId: string | null = null): void {
  throw new Error('startSelection: under construction');
}

/** Ends the selection. */
export function exitSelection(ui: Ui): void {
  throw new Error('exitSelection: under construction');
}

/** Selects a conversation or leaves it out. */
export function toggleSelection(ui: Ui, chatId: string): void {
  throw new Error('toggleSelection: under construction');
}

/** Selects all conversations or none. */
export function toggleSelectAll(ui: Ui): void {
  throw new Error('toggleSelectAll: under construction');
}

/** Deletes the selected conversations after asking. */
export function deleteSelection(ui: Ui): Promise<void> {
  throw new Error('deleteSelection: under construction');
}

/** Redraws the selection bar. */
export function renderSelectionBar(ui: Ui): void {
  throw new Error('renderSelectionBar: under construction');
}

/** Opens a conversation's menu. */
export function chatContextMenu(ui: Ui, event: unknown, chat: Chat): void {
  throw new Error('chatContextMenu: under construction');
}

/** Lets the user choose how long messages live. */
export function reglerEphemere(ui: Ui, chat: Chat): void {
  throw new Error('reglerEphemere: under construction');
}
