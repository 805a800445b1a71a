/**
 * What each admin says of who leads the group, signed apart from his versions: it stands in those of others too. By it the founder, whom
 * nobody can tell which version holds, finds out whom a version comes from when he has missed or forgotten others.
 */
import { type PublicJwk, sign, verify } from '../transport/crypto.ts';
import type { UserId } from '../transport/protocol.ts';
import { isRecord } from '../transport/reading.ts';
import { adminsDe, canonicalJson, own, ROLES, roleDe } from './groupe.ts';
import { charteredAt, holdsOver, isAdmin, isMember, loweredAt, mayAdd, rankIn } from './precedence.ts';
import type { Amends, Charter, GroupRole, GroupState } from './types.ts';

// It never changes.
const PREFIXE_CHARTE = 'kelvo/v1/charter:';

/** Charters that a version carries beside its author's own and the founder's. */
const OTHERS_MAX = 8;
/** More would make it longer than others pass on. */
const REMOVED_MAX = 250;

type Word = Omit<Charter, 'signature'>;

// Nor do these fields: former applications could not verify one more, and a founder with one would overrule whom he has missed.
const signedForm = (groupId: string, { since, reign, version, roles }: Word): string =>
  PREFIXE_CHARTE + canonicalJson({ groupId, since, reign, version, roles });

const restoration = (at: number) => `restored ${at}`;

const isCharter = (value: unknown): value is Charter =>
  isRecord(value) &&
  [value.since, value.reign, value.version].every(Number.isSafeInteger) &&
  isRecord(value.roles) &&
  Object.values(value.roles).every(role => ROLES.includes(role as GroupRole)) &&
  typeof value.signature === 'string';

/** The charters that the next version of an admin brings: his own, and the latest of others, but for what nobody can have said by then. */
export async function chartersWith(
  state: GroupState,
  id: UserId,
  key: Parameters<typeof sign>[0],
  keyOf: (id: UserId) => PublicJwk | undefined,
  restoredAt?: number,
): Promise<Record<UserId, Charter>> {
  const { groupId, owner, reign = 0, version, members, lowered = {}, charters = {} } = state;
  const raised = members.filter(member => roleDe(state, member) !== 'member');
  const since = hasCharter(state, id) ? charters[id]!.since : reign;
  const gone = Object.keys(lowered).filter(member => !isMember(state, member));
  const removed = gone.toSorted((a, b) => lowered[b]! - lowered[a]!).slice(0, REMOVED_MAX);
  const noted = [...removed, ...(restoredAt ? [restoration(restoredAt)] : [])];
  const roles = Object.fromEntries([...raised, ...noted].map(member => [member, roleDe(state, member)]));
  const word: Word = { since, reign, version, roles };
  const age = (admin: UserId) => (admin === owner ? 0 : reign - charters[admin]!.reign);
  const leads = (admin: UserId) => Number(isAdmin(state, admin));
  const isPossible = async (admin: UserId) => {
    if (admin === id || !hasCharter(state, admin) || charters[admin]!.reign >= reign) return false;
    const known = keyOf(admin);
    return !known || (await charterOf(state, admin, known)) !== null;
  };
  const possible = await Promise.all(Object.keys(charters).map(async admin => ((await isPossible(admin)) ? [admin] : [])));
  // Behind them those who led it before: whom they have raised may do so still
  const others = possible
    .flat()
    .toSorted((a, b) => leads(b) - leads(a) || age(a) - age(b))
    .slice(0, OTHERS_MAX + 1);
  return {
    ...Object.fromEntries(others.map(admin => [admin, charters[admin]!])),
    [id]: { ...word, signature: await sign(key, signedForm(groupId, word)) },
  };
}

export const hasCharter = ({ charters }: GroupState, id: UserId): boolean => isRecord(charters) && isCharter(own(charters, id));

/** Whether the founder's charter is of the device that restored an archive at that time, and was made since. */
export const isMadeSince = (state: GroupState, restoredAt: number): boolean =>
  hasCharter(state, state.owner) && Object.hasOwn(state.charters![state.owner]!.roles, restoration(restoredAt));

/** Somebody's charter in a version, when it is his own. */
export async function charterOf(state: GroupState, id: UserId, key: PublicJwk): Promise<Charter | null> {
  if (!hasCharter(state, id)) return null;
  const charter = state.charters![id]!;
  return (await verify(key, signedForm(state.groupId, charter), charter.signature)) ? charter : null;
}

/**
 * Whom `state` leaves where they were, though they had been put lower in `held` by the time of the last word there of somebody who leads the
 * group in `state` too. What the author of `state` had heard of him by then is not lost.
 */
export async function loweredByThen(
  held: GroupState,
  state: GroupState,
  keyOf: (id: UserId) => Promise<PublicJwk | null>,
): Promise<Amends['lowered']> {
  const lowered: Amends['lowered'] = {};
  for (const admin of adminsDe(state).filter(id => hasCharter(held, id) && charteredAt(held, id) > charteredAt(state, id))) {
    const key = await keyOf(admin);
    const charter = key && (await charterOf(held, admin, key));
    for (const id of charter ? Object.keys(held.lowered ?? {}) : []) {
      const said = own(charter!.roles, id);
      const role = said === 'member' ? null : (said ?? 'member');
      const at = loweredAt(held, id);
      const isSo = role ? isMember(held, id) && roleDe(held, id) === role : !isMember(held, id);
      const isHigher = isMember(state, id) && (!role || rankIn(state, id) > rankIn(held, id));
      if (isSo && isHigher && at <= charter!.reign && at > loweredAt(state, id)) lowered[id] = { role, reign: at };
    }
  }
  return lowered;
}

/**
 * The author of `held` where `refused` has put him lower and nobody else who leads the group there, or whom one of them has made an admin
 * since, says that he stands as high: he may write that he knows of it, but nobody gives himself back what he has lost. Moderators, who may
 * have let him in again, and admins with a former application say so in their versions alone: `versions` are those that this device knows.
 */
export async function raisedAlone(
  held: GroupState,
  refused: GroupState,
  versions: readonly GroupState[],
  keyOf: (id: UserId) => Promise<PublicJwk | null>,
): Promise<Amends['lowered']> {
  const { signer } = held;
  const at = loweredAt(refused, signer);
  if (!at || rankIn(held, signer) <= rankIn(refused, signer)) return {};
  const letsIn = (one: GroupState) =>
    one.signer !== signer && (roleDe(held, signer) === 'member' ? mayAdd(refused, one.signer) : isAdmin(refused, one.signer));
  const isBack = (one: GroupState) => loweredAt(one, signer) >= at && rankIn(one, signer) >= rankIn(held, signer);
  if (versions.some(one => holdsOver(held, one) && letsIn(one) && isBack(one))) return {};
  const leading = new Set(adminsDe(refused));
  for (const admin of leading) {
    if (admin === signer || charteredAt(held, admin) <= at) continue;
    const key = await keyOf(admin);
    const charter = key && (await charterOf(held, admin, key));
    if (!charter) continue;
    const said = own(charter.roles, signer);
    // Of plain members a charter names only those who are gone
    if (said !== 'member' && ROLES.indexOf(said ?? 'member') <= ROLES.indexOf(roleDe(held, signer))) return {};
    for (const id of Object.keys(charter.roles)) if (charter.roles[id] === 'admin') leading.add(id);
  }
  const role = isMember(refused, signer) ? roleDe(refused, signer) : null;
  return { [signer]: { role, reign: Math.max(at, loweredAt(held, signer) + 1) } };
}

/**
 * Whether nothing in a version is undone that an admin's charter says, and no admin has changed anything since: nobody has another role, and
 * who was removed is not back.
 */
export function isUnchangedSince({ reign, roles }: Pick<Charter, 'reign' | 'roles'>, etat: GroupState): boolean {
  return (
    etat.reign === reign &&
    etat.members.every(id => roleDe(etat, id) === (own(roles, id) ?? 'member')) &&
    Object.keys(roles).every(id => roles[id] === 'moderator' || isMember(etat, id) === (roles[id] === 'admin'))
  );
}
