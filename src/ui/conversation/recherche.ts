import type { ChatView } from './chat.ts';

/** Opens or closes the search in the conversation. */
export function toggleSearch(view: ChatView): void {
  throw new Error('toggleSearch: under construction');
}

/** Ends the search. */
export function closeSearch(view: ChatView): void {
  throw new Error('closeSearch: under construction');
}

/** Finds messages. */
export function runSearch(view: ChatView, query: string): void {
  throw new Error('runSearch: under construction');
}

/** Goes to the next or previous match. */
export function stepSearch(view: ChatView, step: 1 | -1): void {
  throw new Error('stepSearch: under construction');
}
