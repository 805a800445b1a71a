import type { ChatView } from './chat.ts';

/** Draws the list anew; keeps the reader's place unless told to show the end. */
export function _rebuildList(view: ChatView, forceScroll = false): void {
  throw new Error('_rebuildList: under construction');
}

/** Shows the newest message. */
export function scrollToBottom(view: ChatView, options: { instant?: boolean } = {}): void {
  throw new Error('scrollToBottom: under construction');
}

/** Puts older messages above. */
export function loadOlder(view: ChatView): Promise<void> {
  throw new Error('loadOlder: under construction');
}

/** Follows the reader: older pages, the button back to the end. */
export function _onScroll(view: ChatView): void {
  throw new Error('_onScroll: under construction');
}

/** Redraws the button back to the end. */
export function _majScrollDown(view: ChatView): void {
  throw new Error('_majScrollDown: under construction');
}

/** Scrolls to a message and highlights it. */
export function _flashMessage(view: ChatView, msgId: string): void {
  throw new Error('_flashMessage: under construction');
}

/** Whether the newest message is in view. */
export function _isAtBottom(view: ChatView): boolean {
  throw new Error('_isAtBottom: under construction');
}
