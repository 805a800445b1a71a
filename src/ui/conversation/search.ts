// The search in the open conversation.
import { texteOuvert } from '../../core/extras/capsule.ts';
import { messageExpire } from '../../core/extras/status-rule.ts';
import type { ChatView } from './chat.ts';
import { messageElement } from './place.ts';
import { centre, drawAround } from './scrolling.ts';

/** Opens or closes the search in the conversation. */
export function toggleSearch(view: ChatView): void {
  const { searchBar, searchInput } = view.nodes;
  if (!searchBar?.classList.contains('hidden')) {
    view.closeSearch();
    return;
  }
  searchBar.classList.remove('hidden');
  searchInput?.focus();
  if (searchInput?.value) view.runSearch(searchInput.value);
}

/** Ends the search. */
export function closeSearch(view: ChatView): void {
  const { searchBar, searchInput } = view.nodes;
  const hadFocus = searchBar?.contains(document.activeElement);
  searchBar?.classList.add('hidden');
  if (searchInput) searchInput.value = '';
  view.searchQuery = '';
  view.searchMatches = [];
  view.searchIndex = 0;
  view._updateSearchCount();
  view.renderMessages();
  if (hadFocus) view.focusComposer();
}

/** Finds the loaded messages that hold a text, and shows the newest. */
export function runSearch(view: ChatView, query: string): void {
  view.searchQuery = query.trim();
  const wanted = view.searchQuery.toLowerCase();
  const messages = wanted && view.chatId ? view.app.messagesOf(view.chatId) : [];
  view.searchMatches = messages
    .filter(message => !message.deleted && !messageExpire(message))
    .filter(({ text, capsule, attachment }) =>
      [text, texteOuvert(capsule), attachment?.name].some(words => words?.toLowerCase().includes(wanted)),
    )
    .map(({ id }) => id);
  view.searchIndex = Math.max(0, view.searchMatches.length - 1);
  view._updateSearchCount();
  const newest = view.searchMatches.at(-1);
  if (newest) drawAround(view, newest); // a long list would be drawn anew at every letter
  view._renderMessages();
  if (newest) centre(view, newest, 'instant'); // what was in view before may be gone
}

/** Goes to the next or previous match, around both ends. */
export function stepSearch(view: ChatView, direction: 1 | -1): void {
  const count = view.searchMatches.length;
  if (!count) return;
  view.searchIndex = (view.searchIndex + direction + count) % count;
  view._updateSearchCount();
  view._paintSearchState();
  view._scrollToMatch();
}

export function _updateSearchCount({ nodes, searchQuery, searchMatches, searchIndex }: ChatView): void {
  if (!nodes.searchCount) return;
  const position = searchMatches.length ? `${searchIndex + 1}/${searchMatches.length}` : 'aucun';
  nodes.searchCount.textContent = searchQuery && position;
}

/** Marks the current match and no other message. */
export function _paintSearchState(view: ChatView): void {
  const current = view.searchMatches[view.searchIndex];
  for (const former of view.nodes.messages.querySelectorAll('.is-current-match')) former.classList.remove('is-current-match');
  const element = current && messageElement(view, current);
  if (element) element.closest('.msg')?.classList.add('is-current-match');
}

export function _scrollToMatch(view: ChatView): void {
  const current = view.searchMatches[view.searchIndex];
  if (current) centre(view, current);
}
