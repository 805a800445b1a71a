import type { Chat, Mention, Message } from '../store/types.ts';
import type { ChatId, UserId } from '../transport/protocol.ts';

export const MENTIONS_MAX = 20;
export const MENTION_NOM_MAX = 80;
/** Entries of a received list that are looked at, usable or not. */
const LOOKED_AT_MAX = 200;

/** A piece of a text, and whom it cites. */
export interface Segment {
  texte: string;
  mention: Mention | null;
}

const ID = /^kl-[a-z0-9]{4}-[a-z0-9]{4}$/i;
const MOT = '[\\p{L}\\p{N}_]';

const texteDe = (valeur: unknown): string => (typeof valeur === 'string' ? valeur : '');
const motif = (nom: string): string => nom.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
const memeId = (a: UserId, b: UserId): boolean => a.toLowerCase() === b.toLowerCase();

/** The entries that can be used, each person once. */
function quotable(valeur: unknown): Mention[] {
  const kept = new Map<string, Mention>();
  for (const entree of Array.isArray(valeur) ? valeur : []) {
    const id = texteDe(entree?.id).trim();
    const nom = texteDe(entree?.nom).trim();
    const cle = id.toLowerCase();
    if (ID.test(id) && nom && !kept.has(cle)) kept.set(cle, { id, nom });
  }
  return [...kept.values()];
}

/** The clean form of a received list. */
export function mentionsValide(valeur: unknown): Mention[] {
  return quotable(Array.isArray(valeur) ? valeur.slice(0, LOOKED_AT_MAX) : [])
    .slice(0, MENTIONS_MAX)
    .map(({ id, nom }) => ({ id, nom: nom.slice(0, MENTION_NOM_MAX) }));
}

/**
 * The members whom a text cites as "@" and their name. The longest name that fits at an "@" takes it from the shorter ones; who
 * shares that name is cited too, as nobody can tell which of them is meant.
 */
export function mentionsDepuisTexte(texte: unknown, membres: unknown): Mention[] {
  const sought = texteDe(texte);
  const mentions: Mention[] = [];
  if (!sought.includes('@')) return mentions;
  /** The length of the name that each place is taken by. */
  const taken = new Map<number, number>();
  for (const membre of quotable(membres).sort((a, b) => b.nom.length - a.nom.length)) {
    const citation = new RegExp(`(?<!${MOT})@${motif(membre.nom)}(?!${MOT})`, 'giu');
    const places = [...sought.matchAll(citation)].map(({ index }) => index);
    const free = places.filter(place => (taken.get(place) ?? 0) <= membre.nom.length);
    if (!free.length) continue;
    for (const place of free) taken.set(place, membre.nom.length);
    mentions.push(membre);
    if (mentions.length === MENTIONS_MAX) break;
  }
  return mentions;
}

/** Whether the last message of a conversation cites the user and is still unread. Asked for every row of the list. */
export function mentionNonLue(chat: Pick<Chat, 'unread' | 'lastMessage'> | null | undefined, moi: UserId): boolean {
  const mentions = chat?.unread ? chat.lastMessage?.mentions : null;
  return Array.isArray(mentions) && mentions.some(({ id }) => memeId(id, moi));
}

/** Whether a received message that cites the user deserves a notification of its own. */
export function doitNotifierMention({
  chat,
  message,
  moi,
  visible = false,
  activeChatId = null,
}: {
  chat?: Pick<Chat, 'muted'> | null;
  message?: Pick<Message, 'chatId' | 'mentions'> | null;
  moi: UserId;
  visible?: boolean;
  activeChatId?: ChatId | null;
}): boolean {
  if (!Array.isArray(message?.mentions) || chat?.muted) return false;
  if (!message.mentions.some(({ id }) => memeId(id, moi))) return false;
  return !(visible && activeChatId === message.chatId);
}

/** Cuts a text at the names that it cites; the pieces joined are the text. */
export function segmentsMentions(texte: unknown, mentions: unknown): Segment[] {
  const whole = texteDe(texte);
  const mentioned = mentionsValide(mentions);
  if (!whole || !mentioned.length) return [{ texte: whole, mention: null }];
  const segments: Segment[] = [];
  let fin = 0;
  const ordinaire = (upTo: number) => {
    if (upTo > fin) segments.push({ texte: whole.slice(fin, upTo), mention: null });
  };
  const citation = new RegExp(`@(${mentioned.map(({ nom }) => motif(nom)).join('|')})(?!${MOT})`, 'giu');
  for (const { 0: cite, 1: nom = '', index } of whole.matchAll(citation)) {
    const mention = mentioned.find(mentionedOne => mentionedOne.nom.toLowerCase() === nom.toLowerCase());
    if (!mention) continue;
    ordinaire(index);
    segments.push({ texte: cite, mention });
    fin = index + cite.length;
  }
  ordinaire(whole.length);
  return segments;
}
