import type { Message } from '../../core/store/types.ts';
import type { ChatView } from './chat.ts';

/** A message in a few words. */
export function _quoteText(view: ChatView, msg: Message): string {
  throw new Error('_quoteText: under construction');
}

/** A line of the application's own in the list. */
export function _statusLine(view: ChatView, msg: Message): HTMLElement {
  throw new Error('_statusLine: under construction');
}

/** A call's line in the list. */
export function _callNode(view: ChatView, msg: Message): HTMLElement {
  throw new Error('_callNode: under construction');
}

/** A time capsule. */
export function _capsuleContent(view: ChatView, msg: Message): HTMLElement {
  throw new Error('_capsuleContent: under construction');
}

/** A deadline. */
export function _echeanceContent(view: ChatView, msg: Message): HTMLElement {
  throw new Error('_echeanceContent: under construction');
}

/** An announcement. */
export function _annonceContent(view: ChatView, msg: Message): HTMLElement {
  throw new Error('_annonceContent: under construction');
}

/** Lets the user choose a contact to share. */
export function openContactPicker(view: ChatView): void {
  throw new Error('openContactPicker: under construction');
}
