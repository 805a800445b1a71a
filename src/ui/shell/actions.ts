import type { Message } from '../../core/store/types.ts';
import type { Ui } from './ui.ts';

/** Lets the user choose where a message goes. */
export function forwardMessage(ui: Ui, fromChatId: string, msg: Message): void {
  throw new Error('forwardMessage: under construction');
}

/** Opens the report dialog. */
export function reportMessage(ui: Ui, chatId: string, msg: Message): void {
  throw new Error('reportMessage: under construction');
}

/** Deletes a message after asking. */
export function confirmDeleteMessage(ui: Ui, chatId: string, msg: Message): Promise<void> {
  throw new Error('confirmDeleteMessage: under construction');
}

/** Signs out after asking. */
export function logout(ui: Ui): Promise<void> {
  throw new Error('logout: under construction');
}

/** Erases everything here after asking. */
export function wipeAll(ui: Ui): Promise<void> {
  throw new Error('wipeAll: under construction');
}

/** Copies the own id. */
export function copyMyId(ui: Ui): Promise<void> {
  throw new Error('copyMyId: under construction');
}

/** Opens the key backup dialog. */
export function exportBackup(ui: Ui): void {
  throw new Error('exportBackup: under construction');
}

/** Shows a system notification. */
export function notify(
  ui: Ui,
  title: string,
  body: string,
  onClick: (() => void) | null = null,
  data: Record<string, unknown> | null = null,
): Promise<void> {
  throw new Error('notify: under construction');
}

/** Plays the message tone. */
export function beep(ui: Ui): void {
  throw new Error('beep: under construction');
}
