// The rows of what a search has found. They come with the first search.
import type { Chat, Message } from '../../core/store/types.ts';
import { normalizeKelvoId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { avatar, el, fmtListTime, icon, surligne } from '../kit/dom.ts';
import { contactPiece } from './list-contacts.ts';
import type { Piece } from './list-drawing.ts';
import { emptyPiece } from './list-empty.ts';
import { faceOf, firstWord, groupMark, isGroup, listRow, section, words } from './list-rows.ts';
import type { Result } from './list-search.ts';
import { extraitMessage } from './message-words.ts';
import type { Ui } from './ui.ts';

/**
 * At most this many people and as many groups are drawn; messages are not cut here.
 */
const ROWS = 8;
/** How much of a message stands before what was found in it, and how much of it a row can show. */
const LEAD = 16;
/**
 * Counted from where the excerpt begins, the ellipsis included, since the cut comes after
 * fromMatch.
 */
const EXCERPT_MAX = 300;

type Found = { chat: Chat; message: Message };

/** What a search has found: people, messages and groups. */
export function resultPieces(ui: Ui, query: string, results: Result[]): Piece[] {
  const { app } = ui;
  const wanted = query.toLowerCase();
  const matches = (text: string | undefined) => !!text?.toLowerCase().includes(wanted);
  const contacts = app.contactsList().filter(({ id, name }) => matches(name) || matches(id));
  // Results without a message are left out; groups that match by name are looked up afresh below.
  const found = results.filter((result): result is Found => !!result.message);
  // A group that already shows through one of its messages gets no second row under the groups,
  // even if its name matches too.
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

  // The add row appears only if the typed text, put in capitals, is just what normalizeKelvoId
  // returns. It goes in before the check for an empty list, so an id that matches nothing here
  // gives this row and not the notice of no results.
  if (normalizeKelvoId(query) === query.toUpperCase()) pieces.push(addPiece(ui, query));
  if (!pieces.length) {
    pieces.push(emptyPiece({ iconName: 'search', title: t('list.noResults', { q: query }), text: t('list.noResultsHint') }));
  }
  return pieces;
}

/** The text from shortly before its first match on: a row has room for the beginning only. */
function fromMatch(text: string, query: string): string {
  const match = text.toLowerCase().indexOf(query.toLowerCase());
  // Covers -1 as well: a text without the query is returned whole.
  if (match <= LEAD) return text;
  // Looks for the first space from 16 characters before the match on, to begin at a whole word. In
  // 'abcd efgh ijkl mnop qrst' the query 'qrst' is at 20; the search from 4 finds the space at 4,
  // and the row shows '…efgh ijkl mnop qrst'. If no space is found, or the first one leaves no
  // whole word before the match, the text begins at the match itself.
  const start = text.indexOf(' ', match - LEAD) + 1;
  return `…${text.slice(start && start < match ? start : match)}`;
}

function messagePiece(ui: Ui, { chat, message }: Found, query: string): Piece {
  const { app } = ui;
  // Named only in a group and only for somebody else's message; a sender who is not among the
  // contacts leaves the line without a name.
  const sender = isGroup(chat) && message.senderId !== app.me?.id ? app.contacts.get(message.senderId) : null;
  const who = sender ? `${firstWord(sender.name)}: ` : '';
  const face = faceOf(chat);
  const excerpt = fromMatch(extraitMessage(message), query).slice(0, EXCERPT_MAX);
  // A message without a time borrows the conversation's.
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
  // The query belongs to the view because the highlighted parts depend on it. The word in the key
  // keeps a message and a group with equal ids apart.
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
  // Shown in capitals, while the click hands over the text as typed.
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
