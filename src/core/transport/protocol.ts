/** What every client and the server agree on: envelopes, ids, kinds, limits. */
import type { PublicJwk } from './crypto.ts';
import { b64url, decodeBase64, encodeBase64, fromB64url, hex, randomBytes, utf8 } from './octets.ts';

export type UserId = string; // canonical "kl-XXXX-XXXX"; typed form "KL-XXXX-XXXX"
export type ChatId = string; // "dm_<a>__<b>" (sorted) or "grp_<groupId>"
export interface SealedBody {
  iv: string;
  ct: string;
} // base64url, no "="
export interface Envelope {
  v: 1;
  id: string;
  from: UserId;
  to: UserId;
  type: EnvelopeType;
  ts: number;
  body: SealedBody;
  pub?: PublicJwk; // on every envelope the store sends
  callId?: string;
  video?: true; // type "call" only, in clear
  again?: true; // a device writes by itself: to accept once more, or to a stranger who names a group. It changes no list, and makes nobody known
  via?: string; // only if the server adds it on delivery
}
export type VideoPath = 'local' | 'nat' | 'relais' | 'inconnu';

export const PROTOCOL_VERSION = 1;
export const APP_BUILD = '1.203.6';

/** Envelope types: what the server sees, routes and counts by. */
export const T = {
  MESSAGE: 'message',
  RECEIPT: 'receipt',
  TYPING: 'typing',
  CONTACT_REQUEST: 'contact-request',
  CONTACT_ACCEPT: 'contact-accept',
  CONTACT_REJECT: 'contact-reject',
  CONTACT_REMOVE: 'contact-remove',
  GROUP_UPDATE: 'group-update',
  GROUP_SYNC: 'group-sync',
  PROFILE: 'profile',
  REACTION: 'reaction',
  EDIT: 'edit',
  DELETE: 'delete',
  EPHEMERAL: 'ephemeral',
  CALL: 'call',
} as const;
export type EnvelopeType = (typeof T)[keyof typeof T];

/** Message kinds: inside the sealed body of a "message", never seen by the server. */
export const KIND = {
  TEXT: 'text',
  IMAGE: 'image',
  FILE: 'file',
  VOICE: 'voice',
  CONTACT: 'contact',
  POSITION: 'position',
  ECHEANCE: 'echeance',
  SONDAGE: 'sondage',
  VOTE: 'vote',
  SONDAGE_CLOS: 'sondage-clos',
  SONDAGE_AGREGAT: 'sondage-agregat',
  ANNONCE: 'annonce',
  QUIZ: 'quiz',
  QUIZ_REPONSE: 'quiz-reponse',
  DISPONIBILITE: 'disponibilite',
  DISPONIBILITE_REPONSE: 'disponibilite-reponse',
  PLANNING: 'planning',
  STATUT: 'statut',
  DEVOIR: 'devoir',
  DEVOIR_RENDU: 'devoir-rendu',
  PAQUET_FICHES: 'paquet-fiches',
  TACHE: 'tache',
  TACHE_MAJ: 'tache-maj',
  REUNION: 'reunion',
  REUNION_DECISION: 'reunion-decision',
  PRESENCE: 'presence',
  SYSTEM: 'system',
  CALL: 'call',
  CAPSULE: 'capsule',
} as const;
export type Kind = (typeof KIND)[keyof typeof KIND];

// Bytes, but where a unit is named.
export const INLINE_ATTACHMENT_MAX = 600 * 1024;
export const CHUNK_SIZE = 16 * 1024;
export const MAX_FILE_SIZE = 512 * 1024 * 1024;
export const TYPING_TTL = 12_000; // ms

export const LIB_V = 1;
export const LIB_ENTREES_MAX = 300;
export const LIB_MANIFESTE_MAX = 256 * 1024; // characters
export const LIB_FICHIER_MAX = 50 * 1024 * 1024;
export const LIB_QUOTA_COMPTE = 1024 * 1024 * 1024;
export const LIB_NOM_MAX = 120; // characters
export const LIB_MATIERE_MAX = 40; // characters
export const LIB_TAGS_MAX = 8;
export const LIB_TAG_MAX = 24; // characters
export const LIB_TYPES = ['annales', 'td', 'corrige', 'diapos', 'autre'] as const;

/** Server classes of a deposit: an ordinary, short-lived transfer, or a durable library document. */
export const CLASSE_DEPOT = 'depot';
export const CLASSE_BIBLIOTHEQUE = 'bibliotheque';

// Outgoing video, bit/s: the whole call, then each link.
export const VIDEO_TOTAL_MAX = 1_800_000;
export const VIDEO_MAX_BITRATE = 1_200_000;
export const VIDEO_MIN_BITRATE = 150_000;
export const VIDEO_MAX_BITRATE_LOCAL = 3_000_000;
export const VIDEO_MAX_BITRATE_NAT = 1_800_000;

/** Never part of an id's body, so that an id read aloud or copied by hand cannot be misread. */
export const AMBIGUOUS_ID_CHARS = '0O1IlL';

type EnvelopeDraft = Pick<Envelope, 'from' | 'to' | 'type' | 'body'> & Partial<Pick<Envelope, 'id' | 'ts' | 'again'>>;

export function createEnvelope({ from, to, type, body, id, ts, again }: EnvelopeDraft): Envelope {
  // The server reads no further than the body's beginning
  return { v: PROTOCOL_VERSION, id: id || randomId('env'), from, to, type, ts: ts || Date.now(), ...(again && { again }), body };
}

/** Structure only: whether the type is known, the sender allowed and the id new is for reception to judge. */
export function validateEnvelope(value: unknown): value is Envelope {
  if (typeof value !== 'object' || value === null) return false;
  const { v, id, from, to, type, ts, body } = value as Record<string, any>;
  return (
    v === PROTOCOL_VERSION &&
    typeof id === 'string' &&
    id.length <= 128 &&
    typeof from === 'string' &&
    typeof to === 'string' &&
    typeof type === 'string' &&
    Number.isFinite(ts) &&
    typeof body?.iv === 'string' &&
    typeof body.ct === 'string'
  );
}

const RANDOM_ID_ALPHABET = 'abcdefghijklmnopqrstuvwxyz0123456789';

export function randomId(prefix = ''): string {
  let id = prefix ? `${prefix}_` : '';
  for (const byte of randomBytes(16)) id += RANDOM_ID_ALPHABET[byte % RANDOM_ID_ALPHABET.length];
  return id;
}

/** A short text that another one hardly ever gives. Not for secrets: whoever may choose freely finds one that does. */
export function markOf(text: string, length: number): string {
  let hash = 0x811c9dc5;
  for (const letter of text) hash = Math.imul(hash ^ letter.charCodeAt(0), 0x01000193);
  return (hash >>> 0).toString(36).padStart(length, '0').slice(-length);
}

/** A version 4 identifier, also where the platform keeps its generator to secure pages. */
export function uuid(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID();
  const bytes = randomBytes(16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return hex(bytes).replace(/(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

export const dmChatId = (a: UserId, b: UserId): ChatId => `dm_${[a, b].sort().join('__')}`;
export const chatIdForGroup = (groupId: string): ChatId => `grp_${groupId}`;
export const isGroupChat = (chatId: ChatId): boolean => chatId.startsWith('grp_');

/** The other participant of a direct chat. */
export function peerFromDmChat(chatId: ChatId, selfId: UserId): UserId {
  const [first = '', second = ''] = chatId.replace(/^dm_/, '').split('__');
  return first === selfId && second ? second : first;
}

/** The typed form "KL-XXXX-XXXX", or null. Nothing is corrected: an O typed for a 0 is refused, not guessed. */
export function normalizeKelvoId(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const [, head, tail] = /^KL([2-9A-HJKMNP-Z]{4})([2-9A-HJKMNP-Z]{4})$/.exec(value.toUpperCase().replace(/[^0-9A-Z]/g, '')) ?? [];
  return head ? `KL-${head}-${tail}` : null;
}

/** The form in which the server writes an id, whatever form was typed; null for what is none. */
export function canonicalId(value: unknown): UserId | null {
  const typed = normalizeKelvoId(value);
  return typed && `kl-${typed.slice(3)}`;
}

/** For the hint beside a refused id: does it hold a character that no id has? */
export function hasAmbiguousIdChars(value: unknown): boolean {
  return typeof value === 'string' && /[0O1IL]/.test(value.toUpperCase().replace(/^KL/, ''));
}

/** Outgoing video bit rate of each of `links` links. From 12 links on the floor wins over the total. */
export function videoBudgetFor(links: number): number {
  const count = Math.max(1, Number(links) || 1);
  const total = Math.min(VIDEO_TOTAL_MAX, count * VIDEO_MAX_BITRATE);
  return Math.max(VIDEO_MIN_BITRATE, Math.ceil(total / count));
}

/** The same, with a higher ceiling when the only link takes a short path. */
export function videoBudgetForPath(links: number, path: VideoPath = 'inconnu'): number {
  const budget = videoBudgetFor(links);
  if (links > 1) return budget;
  if (path === 'local') return Math.max(budget, VIDEO_MAX_BITRATE_LOCAL);
  if (path === 'nat') return Math.max(budget, VIDEO_MAX_BITRATE_NAT);
  return budget;
}

export const bytesToB64 = (bytes: Uint8Array | ArrayBuffer): string => encodeBase64(bytes, 'base64');
export const b64ToBytes = (text: string): Uint8Array<ArrayBuffer> => decodeBase64(text, 'base64');
export const bytesToB64Url = b64url;
export const textToB64Url = (text: string): string => b64url(utf8(text));
export const b64UrlToText = (text: string): string => new TextDecoder().decode(fromB64url(text));

export function concatBuffers(buffers: readonly (ArrayBuffer | Uint8Array)[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(buffers.reduce((length, buffer) => length + buffer.byteLength, 0));
  let at = 0;
  for (const buffer of buffers) {
    joined.set(buffer instanceof Uint8Array ? buffer : new Uint8Array(buffer), at);
    at += buffer.byteLength;
  }
  return joined;
}

export function formatBytes(size: number): string {
  if (!Number.isFinite(size)) return '';
  if (size < 1024) return `${size} o`;
  if (size < 1024 ** 2) return `${(size / 1024).toFixed(size < 10_240 ? 1 : 0)} Ko`;
  if (size < 1024 ** 3) return `${(size / 1024 ** 2).toFixed(1)} Mo`;
  return `${(size / 1024 ** 3).toFixed(2)} Go`;
}

/** "m:ss"; minutes are not folded into hours. A recording whose length is not known yet (infinite) counts as 0. */
export function formatDuration(seconds?: number | null): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.round(seconds!)) : 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
