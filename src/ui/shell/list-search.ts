// The search through conversations, people and messages.
import { holds } from '../../core/store/messages.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import { pageShown, showPieces } from './list-drawing.ts';
import type { Ui } from './ui.ts';

const RESULTS = 40;

export type Result = { chat: Chat; message: Message | null };

/** The last search. Its results stay with their text until something is written that would change them. */
interface Search {
  text: string;
  /** Null after a failure. */
  results: Result[] | null;
  isCurrent: boolean;
  isRunning: boolean;
}

let drawing: typeof import('./search-results.ts') | undefined;
const searches = new WeakMap<Ui, Search>();

/** What is looked for now; empty when nothing is. */
export const searchText = (ui: Ui) => ui.query.trim();

const pageOf = (query: string) => `search ${query}`;

/** Marks a body that still shows something else than what is looked for: a search through many messages takes its time. */
export function markOutdated(body: HTMLElement, query: string): void {
  body.classList.toggle('is-outdated', !!query && pageShown(body) !== pageOf(query));
}

/**
 * Shows what the search text finds; until then the body stays as it is. One search runs at a time, and results of an older text
 * are dropped.
 */
export async function renderSearchResults(ui: Ui, body: HTMLElement): Promise<void> {
  const search = searches.get(ui) ?? { text: '', results: null, isCurrent: false, isRunning: false };
  searches.set(ui, search);
  if (search.isRunning) return;
  search.isRunning = true;
  const isFound = () => search.isCurrent && search.text === searchText(ui);
  try {
    do {
      if (!isFound()) await look(ui, search);
      if (search.text !== searchText(ui)) continue;
      showPieces(body, pageOf(search.text), search.results ? drawing!.resultPieces(ui, search.text, search.results) : []);
      markOutdated(body, search.text);
    } while (searchText(ui) && !isFound());
  } finally {
    search.isRunning = false;
    search.isCurrent &&= search.results !== null; // the next redraw tries again
  }
}

async function look(ui: Ui, search: Search): Promise<void> {
  search.text = searchText(ui);
  search.isCurrent = true; // until a message comes meanwhile
  try {
    [search.results, drawing] = await Promise.all([ui.app.search(search.text, RESULTS), import('./search-results.ts')]);
  } catch (error) {
    console.warn('[kelvo] recherche impossible', error);
    search.results = null;
  }
}

/** Takes note of a message that was written, or, without one, that some are gone: the next redraw searches again if need be. */
export function renewSearch(ui: Ui, message?: Message): void {
  const search = searches.get(ui);
  if (!search) return;
  if (message && !concerns(search, message)) return;
  const found = message && !search.isRunning && search.results?.find(result => result.message?.id === message.id);
  if (found && holds(message, search.text.toLowerCase())) found.message = message;
  else search.isCurrent = false;
}

function concerns({ results, text, isRunning }: Search, message: Message): boolean {
  if (isRunning && (message.deleted || message.editedAt)) return true; // it may have been read before
  if (results?.some(result => result.message?.id === message.id)) return true;
  const oldest = results && results.length >= RESULTS ? (results.at(-1)!.message?.ts ?? Number.POSITIVE_INFINITY) : 0;
  return message.ts > oldest && holds(message, text.toLowerCase());
}
