import type { Chat, Mention, Message } from '../store/types.ts';
import type { ChatId, UserId } from '../transport/protocol.ts';

export const MENTIONS_MAX = 20;
export const MENTION_NOM_MAX = 80;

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
function citables(valeur: unknown): Mention[] {
  const gardees = new Map<string, Mention>();
  for (const entree of Array.isArray(valeur) ? valeur : []) {
    const id = texteDe(entree?.id).trim();
    const nom = texteDe(entree?.nom).trim();
    const cle = id.toLowerCase();
    if (ID.test(id) && nom && !gardees.has(cle)) gardees.set(cle, { id, nom });
  }
  return [...gardees.values()];
}

/** The clean form of a received list. */
export function mentionsValide(valeur: unknown): Mention[] {
  return citables(valeur)
    .slice(0, MENTIONS_MAX)
    .map(({ id, nom }) => ({ id, nom: nom.slice(0, MENTION_NOM_MAX) }));
}

/** The members whom a text cites as "@" and their name. One "@" cites one person: the one with the longest name that fits. */
export function mentionsDepuisTexte(texte: unknown, membres: unknown): Mention[] {
  const cherche = texteDe(texte);
  const mentions: Mention[] = [];
  if (!cherche.includes('@')) return mentions;
  const prises = new Set<number>();
  for (const membre of citables(membres).sort((a, b) => b.nom.length - a.nom.length)) {
    const citation = new RegExp(`(?<!${MOT})@${motif(membre.nom)}(?!${MOT})`, 'giu');
    const places = [...cherche.matchAll(citation)].map(({ index }) => index);
    if (places.every(place => prises.has(place))) continue;
    for (const place of places) prises.add(place);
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
  const entier = texteDe(texte);
  const citees = mentionsValide(mentions);
  if (!entier || !citees.length) return [{ texte: entier, mention: null }];
  const segments: Segment[] = [];
  let fin = 0;
  const ordinaire = (jusque: number) => {
    if (jusque > fin) segments.push({ texte: entier.slice(fin, jusque), mention: null });
  };
  const citation = new RegExp(`@(${citees.map(({ nom }) => motif(nom)).join('|')})(?!${MOT})`, 'giu');
  for (const { 0: cite, 1: nom = '', index } of entier.matchAll(citation)) {
    const mention = citees.find(citee => citee.nom.toLowerCase() === nom.toLowerCase());
    if (!mention) continue;
    ordinaire(index);
    segments.push({ texte: cite, mention });
    fin = index + cite.length;
  }
  ordinaire(entier.length);
  return segments;
}
