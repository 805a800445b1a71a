/**
 * Photos and files sent together stand in one bubble. What stands together is worked out anew at every redraw; nothing of it is
 * kept or sent.
 */
import { categoriePieceJointe } from '../../core/media/attachment-kinds.ts';
import { Queues } from '../../core/store/queues.ts';
import type { Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { el, fmtTime, openActionSheet, startOfDay } from '../kit/dom.ts';
import { retry } from './actions.ts';
import { words } from './bubble.ts';
import type { ChatView } from './chat.ts';
import { QUICK_REACTIONS } from './constants.ts';
import { nameOf, reactionRow, speech } from './message.ts';
import { reactToAll, selectAll, selectable } from './selection.ts';
import type { MessageAction } from './types.ts';

/** The next piece begins another album: nobody makes a list draw thousands. */
const ALBUM_MAX = 100;
/** Tiles shown on a narrow screen; the last tells how many more there are. */
const TILES_MAX = 4;

type Album = readonly Message[];

/** Reactions to one album: whoever takes one back may do so before all its pieces have it. */
const presses = new Queues();

/** Whether a message can stand with others. Only the first of them may bring words: they are the album's. */
const mayJoin = ({ attachment, deleted, replyTo, threadId, text }: Message, premier: boolean) =>
  !!attachment && !deleted && !replyTo && !threadId && (premier || !text);

const _imageSeule = (msg: Message, premier = false) => msg.kind === 'image' && mayJoin(msg, premier);

const _fichierSeul = (msg: Message, premier = false) =>
  msg.kind === 'file' && mayJoin(msg, premier) && !['image', 'video'].includes(categoriePieceJointe(msg.attachment!));

/** The messages that stand together with the one at an index; fewer than two are no album. */
function _groupeAttachements(list: Album, depart: number, estMembre: typeof _imageSeule, fenetre: number): Message[] | null {
  const first = list[depart]!;
  if (!estMembre(first, true)) return null;
  const groupe = first.attachment!.groupe || null;
  const album = [first];
  for (let at = depart + 1; at < list.length && album.length < ALBUM_MAX; at++) {
    const [msg, last] = [list[at]!, list[at - 1]!];
    if (!estMembre(msg) || msg.senderId !== first.senderId) break;
    if (groupe && msg.attachment!.groupe !== groupe) break;
    if (!groupe && (msg.ts - last.ts > fenetre || startOfDay(msg.ts) !== startOfDay(first.ts))) break;
    album.push(msg);
  }
  return album.length > 1 ? album : null;
}

/** The albums and stacks of a list: each of their messages leads to all of them, in order. */
export function albumsOf({ app: { settings } }: ChatView, list: Album): Map<Message, Album> {
  const albums = new Map<Message, Album>();
  if (settings.albumsMedia === false) return albums;
  const fenetre = Math.min(30, Math.max(1, Number(settings.albumsFenetre) || 2)) * 60_000;
  for (let at = 0; at < list.length; at++) {
    const { kind } = list[at]!;
    const estMembre = kind === 'image' ? _imageSeule : kind === 'file' ? _fichierSeul : null;
    const album = estMembre && _groupeAttachements(list, at, estMembre, fenetre);
    if (!album) continue;
    for (const msg of album) albums.set(msg, album);
    at += album.length - 1;
  }
  return albums;
}

/** The bubble of an album or of a stack of files. */
export function _noeudAlbum(view: ChatView, messages: Album): HTMLElement {
  const { app, searchMatches, searchIndex } = view;
  const [first, last] = [messages[0]!, messages.at(-1)!];
  const isMe = first.senderId === app.me?.id;
  const areImages = first.kind === 'image';
  /** As it is when somebody uses it: the element stays while the album changes. */
  const now = () => view._drawing.messages.get(first.id)?.pieces ?? messages;

  const caption = messages.find(({ text }) => text?.trim())?.text;
  const isSigned = areImages && app.settings.albumsEntete;
  const signature = () => `${nameOf(view, first.senderId)} · ${fmtTime(first.ts)}`;
  const bubble = el(
    'div',
    { className: `bubble bubble--album${areImages ? '' : ' bubble--fichiers'}` },
    grid(view, messages, now),
    caption && words(view, 'bubble__caption bubble__caption--album', caption, new Text(caption)),
  );
  return speech(view, first, {
    marks: {
      'msg--album': true,
      'is-match': messages.some(({ id }) => searchMatches.includes(id)),
      'is-current-match': messages.some(({ id }) => id === searchMatches[searchIndex]),
    },
    isNamed: !isMe && app.chats.get(first.chatId)?.type === 'group',
    parts: [
      bubble,
      isSigned && el('div', { className: `galerie-groupe__entete${isMe ? ' is-me' : ''}`, text: signature() }),
      _reactionsAlbum(view, messages, now),
    ],
    foot: isMe ? view._statusLine(last, messages) : view._timeLine(last),
    actions: () => _actionsAlbum(view, now()),
  });
}

function grid(view: ChatView, messages: Album, now: () => Album): HTMLElement {
  const tiles = messages.map(msg => tile(view, msg));
  if (messages[0]!.kind !== 'image') return el('div', { className: 'galerie-fichiers' }, tiles);

  const columns = messages.length > TILES_MAX ? 3 : 2;
  const rest = messages.length % columns;
  if (rest) tiles.at(-1)!.classList.add(`galerie-item--pleine${columns - rest + 1}`); // no cell of the last row stays empty
  const more = messages.length - TILES_MAX;
  if (more > 0) {
    const fourth = tiles[TILES_MAX - 1]!;
    fourth.classList.add('galerie-item--quatrieme');
    fourth.append(el('span', { className: 'galerie-plus', 'aria-hidden': 'true', text: `+${more}` }));
  }
  /** From here one pages through the album only. */
  const open = (event: Event) => {
    const id = (event.target as Element).closest('.attach-img')?.closest<HTMLElement>('.galerie-item')?.dataset.msg;
    const album = now();
    const msg = album.find(message => message.id === id);
    if (!msg || view._selectionMedia) return;
    event.stopPropagation();
    void view._ouvrirMediaDuFil(msg, album);
  };
  const dataset = { colonnes: columns, ...(more > 0 && { plus: more }) };
  const element = el('div', { className: 'galerie-groupe', dataset }, tiles);
  element.addEventListener('click', open, true);
  return element;
}

/** One piece: the album around it has its sender, time, tools and reactions. */
function tile(view: ChatView, msg: Message): HTMLElement {
  const { marks, control } = selectable(view, msg);
  const element = el(
    'div',
    { className: 'galerie-item', dataset: { msg: msg.id, key: msg.id } },
    view._attachmentContent(msg),
    control,
  );
  element.classList.add(...marks);
  return element;
}

/** What can be done with an album: always with all of it. */
function _actionsAlbum(view: ChatView, messages: Album): MessageAction[] {
  const unsent = messages.filter(({ state }) => state === 'queued' || state === 'failed');
  const select = (run?: () => unknown) => () => {
    selectAll(view, messages);
    return run?.();
  };
  return [
    { icon: 'emoji', label: t('chat.react'), run: () => _reagirAlbum(view, messages) },
    { icon: 'forward', label: t('selection.forward'), run: select(() => view._selectionForward()) },
    { icon: 'download', label: t('selection.save'), run: select(() => view._selectionSave()) },
    { icon: 'checks', label: t('chat.selectMedia'), run: select() },
    ...(unsent.length ? [{ icon: 'refresh', label: t('chat.retrySend'), run: () => retry(view, unsent) }] : []),
    { icon: 'trash', label: t('selection.delete'), danger: true, run: select(() => view._selectionDelete()) },
  ];
}

function _reagirAlbum(view: ChatView, messages: Album): void {
  const react = (emoji: string) => presses.inOrder(messages[0]!.id, () => reactToAll(view, messages, emoji));
  const items = QUICK_REACTIONS.map(emoji => ({ label: emoji, onSelect: () => react(emoji) }));
  openActionSheet({ title: t('chat.react'), items });
}

/** Each reaction once, with the people who gave it to any piece. */
function _reactionsAlbum(view: ChatView, messages: Album, now: () => Album): HTMLElement | null {
  const all = new Map<string, string[]>();
  for (const [emoji, people] of messages.flatMap(({ reactions }) => Object.entries(reactions ?? {}))) {
    all.set(emoji, [...new Set([...(all.get(emoji) ?? []), ...people])]);
  }
  const self = view.app.me!.id;
  /** An own reaction goes wherever it stands; that of somebody else is given to all. */
  const toggle = (emoji: string) => {
    const own = now().filter(({ reactions }) => reactions?.[emoji]?.includes(self));
    return reactToAll(view, own.length ? own : now(), emoji);
  };
  const press = (emoji: string) => presses.inOrder(messages[0]!.id, () => toggle(emoji));
  return reactionRow(view, [...all], press);
}
