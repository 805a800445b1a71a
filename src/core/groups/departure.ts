/**
 * What somebody signs when he leaves a group. Whoever leads it may hear of a later version before his, or of no other when he was away:
 * there he would be missing without a reason, and be let in again.
 */
import { type IdentityKeys, keyThumbprint, type PublicJwk, sign, verify } from '../transport/crypto.ts';
import { canonicalId, type UserId } from '../transport/protocol.ts';
import { isInstant, isRecord, isText } from '../transport/reading.ts';
import { canonicalJson, own } from './groupe.ts';
import { isMember, loweredAt } from './precedence.ts';
import type { Departure, GroupState, Standing } from './types.ts';

type Departures = Record<UserId, Departure>;

// It never changes.
const PREFIXE_DEPART = 'kelvo/v1/departure:';
/** People whose departures are passed on with a version: each takes some 350 bytes. */
const DEPARTURES_MAX = 20;

const signedForm = (groupId: string, id: UserId, { reign, version, at }: Omit<Departure, 'key' | 'signature'>): string =>
  PREFIXE_DEPART + canonicalJson({ groupId, id, reign, version, at });

/** That of whoever signs a version in which he is no member any more. */
export async function departureOf(state: GroupState, keys: IdentityKeys['sign']): Promise<Departure> {
  const { groupId, signer, reign = 0, version, updatedAt: at } = state;
  const word = { reign, version, at };
  return { ...word, key: keys.public, signature: await sign(keys.private, signedForm(groupId, signer, word)) };
}

function departureValide(value: unknown): Departure | null {
  if (!isRecord(value) || !isRecord(value.key)) return null;
  const { reign, version, at, signature } = value;
  const { x, y } = value.key;
  if (![reign, version].every(Number.isSafeInteger) || !isInstant(at) || ![x, y, signature].every(text => isText(text, 100)))
    return null;
  return { reign, version, at, key: { kty: 'EC', crv: 'P-256', x, y } as PublicJwk, signature } as Departure;
}

/** Those that a member passes on and that are of the people whom they name, as the keys of `state` show. */
export async function genuineDepartures({ groupId, keys }: GroupState, passedOn: unknown): Promise<Departures> {
  const genuine: Departures = {};
  for (const [id, value] of Object.entries(isRecord(passedOn) ? passedOn : {}).slice(0, DEPARTURES_MAX)) {
    const departure = departureValide(value);
    if (!departure || canonicalId(id) !== id || own(keys, id) !== (await keyThumbprint(departure.key))) continue;
    if (await verify(departure.key, signedForm(groupId, id, departure), departure.signature)) genuine[id] = departure;
  }
  return genuine;
}

/** Those that no admin has noted in `state`: the last one of each person who is not back. */
export function openDepartures(state: GroupState, ...heard: (Departures | undefined)[]): Departures | undefined {
  const open: Departures = {};
  for (const [id, departure] of heard.flatMap(one => Object.entries(one ?? {}))) {
    const { reign, at } = departure;
    const isNoted = loweredAt(state, id) > reign || isMember(state, id);
    if (!isNoted && reign <= (state.reign ?? 0) && at > (open[id]?.at ?? 0)) open[id] = departure;
  }
  const last = Object.entries(open).slice(-DEPARTURES_MAX);
  return last.length ? Object.fromEntries(last) : undefined;
}

/** What others than admins have changed: an admin's version raises both numbers. */
const changesBy = ({ reign = 0, version }: Standing): number => version - reign;

/**
 * Whether a version that names somebody as a member was made by people who can know that he had left. An admin notes whoever is back; when
 * others let him in, they have changed something since. `others`: who stayed when he left.
 */
export const knowsOf = (state: GroupState, id: UserId, departure: Required<Standing>, others: readonly UserId[]): boolean =>
  loweredAt(state, id) > departure.reign || (changesBy(state) > changesBy(departure) && hasNewPlace(state, id, others));

/** Whoever is let in comes behind all others: where some of them, in the order that they had, follow him, he has his old place. */
function hasNewPlace({ members }: GroupState, id: UserId, others: readonly UserId[]): boolean {
  const known = new Set(others);
  const rest = members.filter(one => one !== id && known.has(one));
  const former = others.filter(one => one !== id && members.includes(one));
  return members.indexOf(rest.at(-1) ?? id) <= members.indexOf(id) || rest.some((one, n) => one !== former[n]);
}

/** Whether somebody left after `state` was made, in which he is a member. */
export const hasLeftSince = ({ reign, version }: GroupState, departure: Departure | undefined): boolean =>
  departure !== undefined && (departure.reign - (reign ?? 0) || departure.version - version) > 0;
