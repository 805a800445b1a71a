import type { ChatView } from './chat.ts';

/** Redraws the header and the banners. */
export function _peindreEntete(view: ChatView): void {
  throw new Error('_peindreEntete: under construction');
}

/** Redraws the typing line. */
export function updateTyping(view: ChatView): void {
  throw new Error('updateTyping: under construction');
}

/** Redraws the status banner. */
export function _renderStatut(view: ChatView): void {
  throw new Error('_renderStatut: under construction');
}

/** Opens the conversation's options. */
export function openChatOptions(view: ChatView): void {
  throw new Error('openChatOptions: under construction');
}
