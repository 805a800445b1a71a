import type { Message } from '../../core/store/types.ts';
import type { ChatView } from './chat.ts';

/** Puts the caret into the text field. */
export function focusComposer(view: ChatView): void {
  throw new Error('focusComposer: under construction');
}

/** Quotes a message in the next one, or none. */
export function setReply(view: ChatView, msg: Message | null): void {
  throw new Error('setReply: under construction');
}

/** Sends what is written. */
export function sendCurrent(view: ChatView): Promise<void> {
  throw new Error('sendCurrent: under construction');
}

/** Fits the field to its text. */
export function _autoGrow(view: ChatView): void {
  throw new Error('_autoGrow: under construction');
}

/** Shows the send or the voice button. */
export function _majBoutonEnvoi(view: ChatView): void {
  throw new Error('_majBoutonEnvoi: under construction');
}

/** Follows what is typed. */
export function _onComposerInput(view: ChatView): void {
  throw new Error('_onComposerInput: under construction');
}

/** Keys of the text field. */
export function _onComposerKey(view: ChatView, event: KeyboardEvent): void {
  throw new Error('_onComposerKey: under construction');
}

/** Saves the draft soon. */
export function _planifierBrouillon(view: ChatView): void {
  throw new Error('_planifierBrouillon: under construction');
}

/** Saves the draft now. */
export function _persisterBrouillon(view: ChatView): Promise<void> {
  throw new Error('_persisterBrouillon: under construction');
}
