/**
 * What somebody signs when he leaves a group. Whoever leads it may hear of a later version before his, or of no other when he was away:
 * there he would be missing without a reason, and be let in again.
 */
import { type IdentityKeys, keyThumbprint, type PublicJwk, sign, verify } from '../transport/crypto.ts';
import { canonicalId, type UserId } from '../transport/protocol.ts';
import { isInstant, isRecord, isText } from '../transport/reading.ts';
import { hasCharter } from './charter.ts';
import { adminsDe, canonicalJson, differing, own } from './groupe.ts';
import { baseAmong, isBehindLater, isMember, loweredAt } from './precedence.ts';
import type { Amends, Departure, GroupKeys, GroupState, Standing } from './types.ts';

type Departures = Record<UserId, Departure>;

// It never changes.
const PREFIXE_DEPART = 'kelvo/v1/departure:';
/** People whose departures are passed on with a version: each takes some 350 bytes. */
const DEPARTURES_MAX = 20;
/** People whose departures are kept: somebody may let them in unheard. */
const KEPT_MAX = 50;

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

/** Those that a member passes on and that are of the people whom they name. `keyOf` tells the thumbprint of somebody's key. */
export async function genuineDepartures(
  groupId: string,
  passedOn: unknown,
  keyOf: (id: UserId) => Promise<string | null | undefined>,
): Promise<Departures> {
  const genuine: Departures = {};
  for (const [id, value] of Object.entries(isRecord(passedOn) ? passedOn : {}).slice(0, DEPARTURES_MAX)) {
    const departure = departureValide(value);
    if (!departure || canonicalId(id) !== id || (await keyOf(id)) !== (await keyThumbprint(departure.key))) continue;
    if (await verify(departure.key, signedForm(groupId, id, departure), departure.signature)) genuine[id] = departure;
  }
  return genuine;
}

/** The last one of each person who is not back in `state`. */
export function lastDepartures(state: GroupState, ...heard: (Departures | undefined)[]): Departures | undefined {
  const latest: Departures = {};
  for (const [id, departure] of heard.flatMap(one => Object.entries(one ?? {}))) {
    const { reign, at } = departure;
    if (!isMember(state, id) && reign <= (state.reign ?? 0) && at > (latest[id]?.at ?? 0)) latest[id] = departure;
  }
  const last = Object.entries(latest).slice(-KEPT_MAX);
  return last.length ? Object.fromEntries(last) : undefined;
}

/**
 * What stays known of departures when somebody else's version takes the place of `former`: one that puts people lower may have removed
 * them after they had come back.
 */
export function departuresAfter(state: GroupState, former: GroupState | undefined, heard: Departures = {}): Departures {
  const isLowered = (id: UserId) => loweredAt(state, id) > Math.max(heard[id]!.reign, former ? loweredAt(former, id) : 0);
  return Object.fromEntries(Object.entries(heard).filter(([id]) => !isLowered(id)));
}

/** Those of them that no admin has noted there. */
export function openDepartures(state: GroupState, heard: Departures | undefined): Departures | undefined {
  const all = Object.entries(lastDepartures(state, heard) ?? {});
  const open = all.filter(([id, { reign }]) => loweredAt(state, id) <= reign).slice(-DEPARTURES_MAX);
  return open.length ? Object.fromEntries(open) : undefined;
}

/**
 * Those of them that can be: nobody has left before what others had changed in `held`, where he was a member. With such a number every old
 * version would let him in again.
 */
export const possibleDepartures = (held: GroupState | undefined, heard: Departures): Departures =>
  Object.fromEntries(
    Object.entries(heard).filter(([id, departure]) => !held || !isMember(held, id) || changesBy(departure) >= changesBy(held)),
  );

/**
 * The same once the user's own version `state`, made on `former`, notes some of them. Who was a member there had left only where that is why he
 * goes (`lowered`): he may have come back since, and is removed now.
 */
export function departuresNoted(
  state: GroupState,
  former: GroupState,
  heard: Departures = {},
  lowered: Amends['lowered'] = {},
): Departures {
  const isNoted = (id: UserId) => loweredAt(state, id) > loweredAt(former, id);
  return Object.fromEntries(
    Object.entries(heard)
      .filter(([id]) => !isMember(former, id) || own(lowered, id)?.left)
      .map(([id, one]) => [id, isNoted(id) ? { ...one, was: loweredAt(former, id) } : one]),
  );
}

/**
 * Who has left by himself and was let in again by `other`, with their keys: the author of `state` had heard of the one and not of the
 * other. Who came last and left may have his old place in `other`: he is back if he brings it himself (`fromId`), or the one of these
 * `versions` on which it was made lacks him.
 * Whom an admin has put lower since is not, whatever he writes of his departure.
 */
export function returnedIn(
  other: GroupState,
  state: GroupState,
  heard: Departures = {},
  fromId: UserId,
  versions: readonly GroupState[] = [],
): GroupKeys {
  // Somebody may have removed them since with a former application, which notes nothing: then `state` counts as many changes. Where no admin
  // has one, that tells nothing: a moderator may have counted ahead.
  const isNoted = adminsDe(state).every(id => hasCharter(state, id));
  if (!isNoted && changesBy(other) <= changesBy(state)) return {};
  const back = Object.keys(heard).filter(
    id =>
      isMember(other, id) &&
      !isMember(state, id) &&
      (heard[id]!.was ?? loweredAt(state, id)) <= loweredAt(other, id) &&
      knowsOf(other, id, heard[id]!, state.members) &&
      (id === fromId || isBehindLater(other, id) || isLetInAgain(other, id, heard[id]!, versions)),
  );
  return Object.fromEntries(back.map(id => [id, other.keys[id]!]));
}

/** What others than admins have changed: an admin's version raises both numbers. */
const changesBy = ({ reign = 0, version }: Standing): number => version - reign;

/**
 * Whether a version that names somebody as a member was made by people who can know that he had left. An admin notes whoever is back; when
 * others let him in, they have changed something since. `others`: who stayed when he left.
 */
export const knowsOf = (state: GroupState, id: UserId, departure: Required<Standing>, others: readonly UserId[]): boolean =>
  loweredAt(state, id) > departure.reign || (changesBy(state) > changesBy(departure) && hasNewPlace(state, id, others));

/** What tells a version that lets somebody in from the one on which it was made. */
const ADMISSION = ['members', 'roles', 'keys', 'reign', 'lowered', 'charters'];

/**
 * Whether `state` lets in somebody who had left by then, and nobody else: that of these versions on which it was made lacks him. Nobody does
 * so himself, and an admin notes it: without that his version only has the numbers of one that was made on the departure.
 */
export function isLetInAgain(state: GroupState, id: UserId, left: Standing, versions: readonly GroupState[]): boolean {
  const base = isMember(state, id) && state.signer !== id ? baseAmong(versions, state) : undefined;
  return (
    base !== undefined &&
    !isMember(base, id) &&
    base.members.length === state.members.length - 1 &&
    base.version >= left.version &&
    (state.reign === base.reign || loweredAt(state, id) === state.reign) &&
    differing(base, state).every(field => ADMISSION.includes(field))
  );
}

/**
 * Whether a version names somebody as a member by mistake: its author had not heard that he has left, or made it on such a version. With a few
 * changes he has made more than others by then, and who came last has the place of somebody let in again.
 */
export function isUnawareOf(
  state: GroupState,
  id: UserId,
  departure: Required<Standing>,
  others: readonly UserId[],
  versions: readonly GroupState[],
): boolean {
  if (!knowsOf(state, id, departure, others)) return true;
  const inside = versions.filter(one => isMember(one, id));
  const outside = versions.filter(one => !isMember(one, id));
  const base = isLetInAgain(state, id, departure, outside) ? undefined : baseAmong(inside, state);
  return base !== undefined && isUnawareOf(base, id, departure, others, versions);
}

/** Whether the admin's version that put somebody lower at `reign` only notes that he had left: the one on which it was made lacks him. */
export const isOnlyNoted = (id: UserId, reign: number, versions: readonly GroupState[]): boolean =>
  versions.some(one => {
    const base = loweredAt(one, id) === reign ? baseAmong(versions, one) : undefined;
    return base !== undefined && loweredAt(base, id) < reign && !isMember(base, id);
  });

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
