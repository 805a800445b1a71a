/** Polls: what a poll, a ballot and published totals may be, and what they come to. Ids come from peers, "constructor" and "__proto__" among them. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, trimmed } from '../transport/reading.ts';
import type { Sondage } from './types.ts';

export const SONDAGE_QUESTION_MAX = 200;
export const SONDAGE_OPTION_MAX = 120;
export const SONDAGE_OPTIONS_MIN = 2;
export const SONDAGE_OPTIONS_MAX = 10;

const OPTION_ID = /^[a-zA-Z0-9_-]{1,16}$/;
const SONDAGE_ID_MAX = 64;

export type Bulletin = NonNullable<Message['vote']>;
export type Agregat = NonNullable<Message['agregat']>;

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** Texts and truth values count as numbers here, as older applications send them. */
const numberOf = (value: unknown) => (isObject(value) || value === undefined ? Number.NaN : Number(value));

/** What a record holds under a key that anybody may have chosen. */
export const entryOf = <T>(record: Record<string, T> | null | undefined, key: string): T | undefined =>
  record && Object.hasOwn(record, key) ? record[key] : undefined;

/** The clean form of a poll, or null. */
export const sondageValide = (valeur: unknown): Sondage | null => attempt(() => cleanPoll(valeur), null);

function cleanPoll(valeur: unknown): Sondage | null {
  if (!isObject(valeur)) return null;
  const question = trimmed(valeur.question);
  if (!question || question.length > SONDAGE_QUESTION_MAX) return null;
  if (!Array.isArray(valeur.options)) return null;
  if (valeur.options.length < SONDAGE_OPTIONS_MIN || valeur.options.length > SONDAGE_OPTIONS_MAX) return null;

  const options = new Map<string, string>();
  for (const [at, option] of valeur.options.entries()) {
    const texte = trimmed(isObject(option) ? option.texte : option);
    if (!texte || texte.length > SONDAGE_OPTION_MAX) return null;
    const given = isObject(option) ? option.id : null;
    const id = typeof given === 'string' && OPTION_ID.test(given) ? given : `o${at + 1}`;
    if (options.has(id)) return null;
    options.set(id, texte);
  }
  const closesAt = numberOf(valeur.closesAt);
  return {
    question,
    options: Array.from(options, ([id, texte]) => ({ id, texte })),
    multiple: Boolean(valeur.multiple),
    closesAt: Number.isSafeInteger(closesAt) && closesAt > 0 ? closesAt : null,
    anonyme: Boolean(valeur.anonyme),
  };
}

/** The clean form of a ballot, or null. Whether its options are those of the poll is for the one who knows the poll to say. */
export const voteValide = (valeur: unknown): Bulletin | null => attempt(() => cleanBallot(valeur), null);

function cleanBallot(valeur: unknown): Bulletin | null {
  if (!isObject(valeur) || typeof valeur.sondageId !== 'string' || !valeur.sondageId) return null;
  if (!Array.isArray(valeur.choix)) return null;
  const choix = new Set(valeur.choix.filter(id => typeof id === 'string' && OPTION_ID.test(id)));
  if (!choix.size || choix.size > SONDAGE_OPTIONS_MAX) return null;
  return { sondageId: valeur.sondageId.slice(0, SONDAGE_ID_MAX), choix: [...choix] };
}

/** Published totals of exactly these options, or null. */
export const agregatValide = (valeur: unknown, options: readonly { id: string }[] = []): Agregat | null =>
  attempt(() => cleanTotals(valeur, options), null);

function cleanTotals(valeur: unknown, options: readonly { id: string }[]): Agregat | null {
  if (!isObject(valeur)) return null;
  const given = isObject(valeur.comptes) ? valeur.comptes : {};
  const comptes = options.map(({ id }) => [id, numberOf(entryOf(given, id) ?? 0)] as const);
  const total = numberOf(valeur.total);
  if (![total, ...comptes.map(([, count]) => count)].every(count => Number.isSafeInteger(count) && count >= 0)) return null;
  return { comptes: Object.fromEntries(comptes), total, clos: Boolean(valeur.clos), anonyme: true };
}

/** Totals as they arrive, maybe before their poll: whether they fit it is asked when they are read. */
export function agregatRecu(valeur: unknown): Agregat | null {
  const comptes = isObject(valeur) && isObject(valeur.comptes) ? valeur.comptes : {};
  const ids = Object.keys(comptes).filter(id => OPTION_ID.test(id));
  return agregatValide(
    valeur,
    ids.slice(0, SONDAGE_OPTIONS_MAX).map(id => ({ id })),
  );
}

/** Whether the clock or the author of a poll has closed it: by a notice, or by final totals. */
export function estClos(messages: readonly Message[], { id, senderId, sondage }: Message, maintenant = Date.now()): boolean {
  if (sondage?.closesAt && sondage.closesAt <= maintenant) return true;
  return messages.some(
    message =>
      message.sondageId === id &&
      message.senderId === senderId &&
      ((message.kind === 'sondage-clos' && !message.deleted) || (message.kind === 'sondage-agregat' && !!message.agregat?.clos)),
  );
}

/**
 * What the author of an anonymous poll has published. Several devices may do so, each with the ballots that it has got: the one that
 * knows of the most voters is right, since no ballot can be withdrawn.
 */
export function totalsOf(messages: readonly Message[], { id, senderId, sondage }: Message): Agregat {
  let held = agregatValide({ total: 0 }, sondage?.options)!;
  let at = Number.NEGATIVE_INFINITY;
  let clos = false;
  for (const { kind, sondageId, senderId: by, ts, agregat } of messages) {
    if (kind !== 'sondage-agregat' || sondageId !== id || by !== senderId) continue;
    const totals = agregatValide(agregat, sondage?.options);
    if (!totals) continue;
    clos ||= totals.clos;
    if (totals.total < held.total || (totals.total === held.total && ts < at)) continue;
    held = totals;
    at = ts;
  }
  return { ...held, clos };
}

/** What the ballots held for an anonymous poll come to. */
export function compterBulletins(
  ballots: Readonly<Record<UserId, readonly string[]>> | undefined,
  { options }: Sondage,
  clos: boolean,
): Agregat {
  const held = Object.values(ballots ?? {});
  const comptes = options.map(({ id }) => [id, held.filter(choix => choix.includes(id)).length]);
  return { comptes: Object.fromEntries(comptes), total: held.length, clos, anonyme: true };
}

/** A share of all voters in whole percent; never more than all of them, whatever totals somebody publishes. */
export const pourcentage = (comptes: number, total: number): number =>
  total ? Math.min(100, Math.round((comptes * 100) / total)) : 0;

export interface Depouillement {
  creation: Message;
  sondage: Sondage;
  clos: boolean;
  options: { id: string; texte: string; comptes: number; pourcentage: number }[];
  /** Members whose ballot counts. */
  total: number;
  /** The options with the highest count. */
  gagnantes: string[];
  choixDe: (userId: UserId) => string[];
  /** Choices over all ballots. */
  bulletins: number;
}

/** Counts a public poll: the latest ballot of each member holds. Null when the poll is not among the messages. */
export function depouiller(
  messages: readonly Message[],
  sondageId: string,
  { maintenant = Date.now() }: { maintenant?: number } = {},
): Depouillement | null {
  const creation = messages.find(({ id, kind, sondage }) => id === sondageId && kind === 'sondage' && sondage);
  const sondage = creation?.sondage;
  if (!sondage) return null;
  const known = new Set(sondage.options.map(({ id }) => id));
  const ballots = new Map<UserId, { choix: string[]; ts: number }>();
  for (const { kind, vote, senderId, ts = 0 } of messages) {
    if (kind !== 'vote' || vote?.sondageId !== sondageId) continue;
    const choix = [...new Set(vote.choix)].filter(id => known.has(id));
    if (choix.length && ts >= (ballots.get(senderId)?.ts ?? Number.NEGATIVE_INFINITY)) ballots.set(senderId, { choix, ts });
  }

  const total = ballots.size;
  const choices = [...ballots.values()].flatMap(({ choix }) => choix);
  const counts = new Map<string, number>();
  for (const id of choices) counts.set(id, (counts.get(id) ?? 0) + 1);
  const options = sondage.options.map(({ id, texte }) => {
    const comptes = counts.get(id) ?? 0;
    return { id, texte, comptes, pourcentage: pourcentage(comptes, total) };
  });
  const best = Math.max(...options.map(({ comptes }) => comptes));
  return {
    creation,
    sondage,
    clos: estClos(messages, creation, maintenant),
    options,
    total,
    gagnantes: best ? options.filter(({ comptes }) => comptes === best).map(({ id }) => id) : [],
    choixDe: userId => ballots.get(userId)?.choix ?? [],
    bulletins: choices.length,
  };
}
