// The search through conversations, people and messages.
import { holds } from '../../core/store/messages.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import { normalizeKelvoId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { avatar, el, fmtListTime, icon, surligne } from '../kit/dom.ts';
import { contactPiece } from './list-contacts.ts';
import { type Piece, pageShown, showPieces } from './list-drawing.ts';
import { emptyPiece } from './list-empty.ts';
import { faceOf, firstWord, groupMark, isGroup, listRow, section, words } from './list-rows.ts';
import { extraitMessage } from './message-words.ts';
import type { Ui } from './ui.ts';

const RESULTS = 40;
const ROWS = 8;
/** How much of a message stands before what was found in it, and how much of it a row can show. */
const LEAD = 16;
const EXCERPT_MAX = 300;

type Found = { chat: Chat; message: Message };

/** The last search. Its results stay with their text until something is written that would change them. */
interface Search {
  text: string;
  /** Null after a failure. */
  results: { chat: Chat; message: Message | null }[] | null;
  isCurrent: boolean;
  isRunning: boolean;
}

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
      showPieces(body, pageOf(search.text), search.results ? resultPieces(ui, search.text, search.results) : []);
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
  search.results = await ui.app.search(search.text, RESULTS).catch(error => {
    console.warn('[kelvo] recherche impossible', error);
    return null;
  });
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

function resultPieces(ui: Ui, query: string, results: NonNullable<Search['results']>): Piece[] {
  const { app } = ui;
  const wanted = query.toLowerCase();
  const matches = (text: string | undefined) => !!text?.toLowerCase().includes(wanted);
  const contacts = app.contactsList().filter(({ id, name }) => matches(name) || matches(id));
  const found = results.filter((result): result is Found => !!result.message);
  const listed = new Set(found.map(({ chat }) => chat.id));
  const groups = app.chatsList().filter(chat => isGroup(chat) && matches(chat.name) && !listed.has(chat.id));
  const contactRows = contacts.slice(0, ROWS).map(contact => contactPiece(app, ui, contact, query));
  const messageRows = found.map(result => messagePiece(ui, result, query));
  const groupRows = groups.slice(0, ROWS).map(chat => groupPiece(ui, chat, query));
  const pieces = [
    ...section('list.contactsFound', contactRows),
    ...section('list.messagesFound', messageRows),
    ...section('list.groupsFound', groupRows),
  ];

  if (normalizeKelvoId(query) === query.toUpperCase()) pieces.push(addPiece(ui, query));
  if (!pieces.length) {
    pieces.push(emptyPiece({ iconName: 'search', title: t('list.noResults', { q: query }), text: t('list.noResultsHint') }));
  }
  return pieces;
}

/** The text from shortly before its first match on: a row has room for the beginning only. */
function fromMatch(text: string, query: string): string {
  const match = text.toLowerCase().indexOf(query.toLowerCase());
  if (match <= LEAD) return text;
  const start = text.indexOf(' ', match - LEAD) + 1;
  return `…${text.slice(start && start < match ? start : match)}`;
}

function messagePiece(ui: Ui, { chat, message }: Found, query: string): Piece {
  const { app } = ui;
  const sender = isGroup(chat) && message.senderId !== app.me?.id ? app.contacts.get(message.senderId) : null;
  const who = sender ? `${firstWord(sender.name)}: ` : '';
  const face = faceOf(chat);
  const excerpt = fromMatch(extraitMessage(message), query).slice(0, EXCERPT_MAX);
  const time = fmtListTime(message.ts || chat.updatedAt);
  const draw = () =>
    listRow({
      picture: avatar(face),
      title: words(surligne(chat.name, query)),
      label: [chat.name, `${who}${excerpt}`, time].join(', '),
      flags: el('span', { className: 'row__flags' }, el('time', null, time)),
      line: el(
        'div',
        { className: 'row__line' },
        who && el('span', { className: 'row__who', text: who }),
        words(surligne(excerpt, query)),
      ),
      on: { click: () => ui.openChat(chat.id, message.id) },
    });
  return { key: `message ${message.id}`, view: [face, who, excerpt, time, query], draw };
}

function groupPiece(ui: Ui, chat: Chat, query: string): Piece {
  const face = faceOf(chat);
  const members = t('chat.members', { n: chat.members.length });
  const draw = () =>
    listRow({
      picture: [avatar(face), groupMark()],
      title: words(surligne(chat.name, query)),
      label: [chat.name, members].join(', '),
      line: el('div', { className: 'row__line' }, el('span', null, members)),
      on: { click: () => ui.openChat(chat.id) },
    });
  return { key: `group ${chat.id}`, view: [face, members, query], draw };
}

/** Offers to add the person whose id was typed. */
function addPiece(ui: Ui, query: string): Piece {
  const id = query.toUpperCase();
  const draw = () =>
    listRow({
      picture: el('span', { className: 'avatar avatar--row row__add' }, icon('plus')),
      title: el('span', { text: id }),
      label: [id, t('compose.add')].join(', '),
      line: el('div', { className: 'row__line' }, el('span', { text: t('compose.add') })),
      on: { click: () => ui.addContactById(query) },
    });
  return { key: `add ${query}`, view: id, draw };
}
