/**
 * Two versions of a group's state that know nothing of each other: which of them holds, and what was decided in the other one and
 * must not be lost. People whom an admin removed stay outside, whoever was quicker.
 */
import type { UserId } from '../transport/protocol.ts';
import { adminsDe, canonicalJson, differing, keepsRecords, own, peut, roleDe } from './groupe.ts';
import type {
  Amends,
  Charter,
  Decisions,
  FormerVersion,
  GroupRole,
  GroupState,
  Raised,
  Standing,
  Unset,
  VersionName,
} from './types.ts';

/** A table with a value for each of these ids. */
const tableOf = <V>(ids: readonly string[], entryOf: (id: string) => V): Record<string, V> =>
  Object.fromEntries(ids.map(id => [id, entryOf(id)]));

/** What of a table counts. */
export const only = <V>(table: Record<string, V> | undefined, counts: (id: string, value: V) => boolean): Record<string, V> =>
  Object.fromEntries(Object.entries(table ?? {}).filter(([id, value]) => counts(id, value)));

const RANK = { member: 1, moderator: 2, admin: 3 };

export const isMember = (state: GroupState, id: string): boolean => state.members.includes(id);
export const isAdmin = (state: GroupState, id: string): boolean => isMember(state, id) && roleDe(state, id) === 'admin';
export const mayAdd = (state: GroupState, id: string): boolean =>
  isMember(state, id) && (peut(state, id, 'approve') || peut(state, id, 'addMembers'));

const roleIn = (state: GroupState, id: string): GroupRole | null => (isMember(state, id) ? roleDe(state, id) : null);
const rankOf = (role: GroupRole | null): number => (role ? RANK[role] : 0);
/** 0 for whoever is no member. */
export const rankIn = (state: GroupState, id: string): number => rankOf(roleIn(state, id));

/** Nobody can put the founder lower: whoever writes that he did would keep his versions from those who have not read it. */
export const loweredAt = ({ lowered = {}, owner }: GroupState, id: string): number =>
  id === owner ? 0 : (own(lowered, id) ?? 0);

export type Signed = Standing & { signature?: string | null };

/** The same answer on all devices, whichever of the two they hear of first. */
export function holdsOver(one: Signed, other: Signed): boolean {
  const order = (one.reign ?? 0) - (other.reign ?? 0) || one.version - other.version;
  return order ? order > 0 : (one.signature ?? '') > (other.signature ?? '');
}

/**
 * The same for versions that are here whole. Whoever stops leading the group by his own is not believed by those who hold another one of
 * the same moment: it gives way to theirs, and an admin's to the founder's, as that admin may have been removed in it.
 */
export function prevailsOver(one: GroupState, other: GroupState): boolean {
  const isEven = (one.reign ?? 0) === (other.reign ?? 0) && one.version === other.version;
  const standing = (state: GroupState) => Number(isAdmin(state, state.signer)) + Number(state.signer === state.owner);
  const order = isEven ? standing(one) - standing(other) : 0;
  return order ? order > 0 : holdsOver(one, other);
}

/** Enough of a signature to tell one version from another. */
const PIECE = 8;

/** Names a version in a few bytes. */
export const nameOf = ({ reign = 0, version, signature }: GroupState): VersionName => [
  reign,
  version,
  signature!.slice(0, PIECE),
];

export function namedVersion(name: unknown): Signed | null {
  const [reign, version, signature] = Array.isArray(name) ? name : [];
  if (![reign, version].every(Number.isSafeInteger) || version < 1 || typeof signature !== 'string' || signature.length !== PIECE)
    return null;
  return { reign, version, signature };
}

/** People who tell somebody that he acts on something old, beside whoever made the newer one. */
const TELLERS = 3;

/** Whether `self` is one of the few of these who do: nobody could choose them before he signed. */
export function isTeller(people: readonly string[], signature: string, self: string): boolean {
  const start = [...signature].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  return Array.from({ length: TELLERS }, (_, n) => people[(start + n) % people.length]).includes(self);
}

/** The higher of both numbers. */
export const highest = (one: Standing, other: Standing): Required<Standing> => ({
  reign: Math.max(one.reign ?? 0, other.reign ?? 0),
  version: Math.max(one.version, other.version),
});

/**
 * What an admin's version says of itself: one more of theirs, and whom it puts lower. So that no old departure counts any more, these are
 * also those of whom he knows that they have left (`gone`), and whoever is back.
 */
export function reigning(state: GroupState, next: GroupState, gone: UserId[] = []): Pick<GroupState, 'reign' | 'lowered'> {
  const reign = (state.reign ?? 0) + 1;
  const back = next.members.filter(id => !isMember(state, id) && Object.hasOwn(state.keys, id));
  const lower = [...state.members.filter(id => rankIn(next, id) < rankIn(state, id)), ...gone, ...back];
  return { reign, lowered: { ...next.lowered, ...tableOf(lower, () => reign) } };
}

/**
 * Whether somebody signed a version after he was removed or demoted, with a note of that: no admin has changed anything since who could have
 * given him a right to it. Who leaves may know of what others have changed.
 */
const isOverstepping = (held: GroupState, etat: GroupState): boolean => {
  const { signer, reign } = etat;
  const mayStill = isMember(held, signer) && (mayAdd(held, signer) || peut(held, signer, 'pin') || !isMember(etat, signer));
  return loweredAt(held, signer) > 0 && reign === held.reign && !mayStill;
};

/** Whether an admin made a version after he had lost this role, or without knowing of it. */
export const isDeposed = (held: GroupState, etat: GroupState): boolean =>
  (!isAdmin(held, etat.signer) && loweredAt(held, etat.signer) > loweredAt(etat, etat.signer)) || isOverstepping(held, etat);

/** Whether half of the members of `one` are missing in the other. */
const lacksHalf = (other: GroupState, one: GroupState): boolean =>
  one.members.filter(id => !isMember(other, id)).length * 2 >= one.members.length;

/**
 * Whether somebody who is removed in this version, or no longer leads the group, made the one held without knowing of it. Whom he had removed
 * himself stays out where he is only demoted, unless half of the members are missing.
 */
const deposesUnheard = (etat: GroupState, held: GroupState): boolean =>
  isDeposed(etat, held) && (!isMember(etat, held.signer) || lacksHalf(held, etat));

/**
 * Whether the founder has put lower whoever made the version held. He may have shown it to one admin alone, with most members missing: what
 * that one's device built on it would take them out for everybody.
 */
export const deposesAuthor = (etat: GroupState, held: GroupState): boolean =>
  etat.signer === held.owner && deposesUnheard(etat, held);

/** The same of somebody whom that one has put lower there himself: he is only heard when the founder answers for him. */
export const overrulesAuthor = (etat: GroupState, held: GroupState): boolean =>
  deposesAuthor(etat, held) || (isDeposed(held, etat) && deposesUnheard(etat, held));

/** Whether somebody who has left by the version held signed another one in its place, or later: an admin's next one ends that. */
export const isBesideDeparture = (held: GroupState, { signer, version, reign }: GroupState): boolean =>
  !isMember(held, signer) && Object.hasOwn(held.keys, signer) && version >= held.version && reign === held.reign;

/** Whether an admin says of himself that he was lowered since `held`, and rules again: only another one can know that. */
export const isSelfPardoned = (held: GroupState, etat: GroupState): boolean =>
  isAdmin(etat, etat.signer) && loweredAt(etat, etat.signer) > loweredAt(held, etat.signer);

/**
 * What shows to whoever has missed it that `self` leads the group where no charter does: the version of another admin, when `self` was once
 * put lower or it is a former application's.
 */
export function mandateOf(self: UserId, state: GroupState, former: GroupState | undefined): GroupState | undefined {
  if (!isAdmin(state, self) || self === state.owner) return undefined;
  const at = loweredAt(state, self);
  if (state.signer === self || !isAdmin(state, state.signer) || (at && former && loweredAt(former, self) === at)) return former;
  return at || isFormers(state) ? state : undefined;
}

/** Of two tables the later entry for each person. */
const latest = (one: Record<string, number>, other: Record<string, number>): Record<string, number> => ({
  ...one,
  ...only(other, (id, at) => at > (own(one, id) ?? 0)),
});

/** Turns that others have to answer for a version. */
const PATIENCE = 3;
const NOTHING: Amends = { lowered: {}, admitted: {}, inviteEpoch: 0, above: null, overruled: {}, turn: 0 };

/** Whoever has neither a key in the table nor ever been put lower was unknown to a version's author. */
const isUnknown = (state: GroupState, id: string) =>
  !Object.hasOwn(state.keys, id) && !loweredAt(state, id) && !isMember(state, id);

/** So many of them are kept. */
const FORGOTTEN_MAX = 200;

/**
 * Who was outside in a version before `state`, which has no trace of him: its author did not know him, or hides that he was removed. An old
 * version that names him does not let him in again.
 */
export function forgottenIn(state: GroupState, replaced: GroupState | undefined, before: UserId[] = []): UserId[] | undefined {
  const outside = Object.keys(replaced?.keys ?? {}).filter(id => !isMember(replaced!, id));
  const forgotten = [...new Set([...before, ...outside])].filter(id => !Object.hasOwn(state.keys, id));
  return forgotten.length ? forgotten.slice(-FORGOTTEN_MAX) : undefined;
}

/** Whether somebody has been let in anew: he stands behind people who first came after him. Of who came last nothing tells it. */
export function isBehindLater({ members, keys }: GroupState, id: UserId): boolean {
  const order = Object.keys(keys);
  return members.slice(1, members.indexOf(id)).some(one => order.indexOf(one) > order.indexOf(id));
}

/** Whether `next` was made on `base`, and somebody had gone by then: he was not removed beside it, but noted as gone. */
const isGoneIn = (base: GroupState | undefined, next: GroupState, id: UserId): boolean =>
  base?.version === next.version - 1 &&
  (base.reign ?? 0) === (next.reign ?? 0) - Number(isAdmin(next, next.signer)) &&
  !isMember(base, id);

export const charteredAt = ({ charters }: GroupState, id: UserId): number => own(charters ?? {}, id)?.reign ?? 0;
/**
 * Whether `state` was not made on `other`: beside it, or after others' changes in which its author's charter shows no trace of that. `made`: that
 * on which it was. Two devices of one person have a single charter.
 */
const isUnheard = (other: GroupState, state: GroupState, made: GroupState = other): boolean =>
  state.version <= other.version ||
  (made.signature !== other.signature && made.version <= other.version) ||
  (isAdmin(other, other.signer) && !isFormers(other) && charteredAt(state, other.signer) < (other.reign ?? 0));

/** Those whom `other` puts lower than `state`, whose author did not know of it. Both may have lowered somebody in the same moment. */
function loweredIn(other: GroupState, state: GroupState, base?: GroupState): Amends['lowered'] {
  const isBeside = (other.reign ?? 0) <= (state.reign ?? 0) && isUnheard(other, state) && !isFormers(other);
  const shared = sharedReign(other, state);
  // An admin whom it deposes may have let them in, or noted so, for the author of `state` alone.
  const isMisled = adminsDe(state).some(id => !isAdmin(other, id) && loweredAt(other, id) > loweredAt(state, id));
  // He may have stood there before: a moderator is free to put himself behind others.
  const wasBehind = (id: UserId) =>
    base !== undefined && isMember(base, id) && loweredAt(base, id) <= shared && isBehindLater(base, id);
  const isAnew = (id: UserId) => !isMisled && isBehindLater(state, id) && !wasBehind(id);
  const isBoth = (id: UserId) => isBeside && loweredAt(other, id) > shared && !isAnew(id) && !isGoneIn(base, state, id);
  const later = (id: UserId) => Math.max(loweredAt(other, id), isBoth(id) ? loweredAt(state, id) + 1 : 0);
  const ids = Object.keys(other.lowered ?? {}).filter(
    id => later(id) > loweredAt(state, id) && rankIn(state, id) > rankIn(other, id),
  );
  return tableOf(ids, id => ({ role: roleIn(other, id), reign: later(id) }));
}

/** Whether `state` puts somebody lower whom `other` leaves where he was. */
export const isContested = (state: GroupState, other: GroupState): boolean => Object.keys(loweredIn(state, other)).length > 0;

/** Who left by himself in a version that does not hold is a member still, and nobody who leads the group has heard him. */
export const leaving = (state: GroupState, id: string, left?: Required<Standing>): Amends => ({
  ...NOTHING,
  lowered: isMember(state, id) ? { [id]: { role: null, reign: (state.reign ?? 0) + 1, left } } : {},
});

/** Up to where the authors of both versions have heard the same: an admin's charter tells his last version that they know. */
const sharedReign = (one: GroupState, other: GroupState): number =>
  Math.max(0, ...Object.keys(one.charters ?? {}).map(id => Math.min(charteredAt(one, id), charteredAt(other, id))));

/** Whether somebody was outside by the last that the authors of both versions have heard of an admin: else he had only been demoted. */
function wasGone(one: GroupState, other: GroupState, id: UserId): boolean {
  const shared = sharedReign(one, other);
  const charters = [one, other].flatMap(({ charters }): (Charter | null)[] => Object.values(charters ?? {}));
  return charters.some(charter => charter?.reign === shared && own(charter.roles ?? {}, id) === 'member'); // nobody has checked them
}

/** Whom a version, made on `base`, let in, when its signer may still do so: in doubt people stay outside. `made`: that on which `state` was. */
function admittedIn(
  other: GroupState,
  state: GroupState,
  base?: GroupState,
  made?: GroupState,
): Pick<Amends, 'admitted' | 'admittedBy' | 'returned'> {
  if (!mayAdd(state, other.signer)) return { admitted: {} };
  const shared = sharedReign(other, state);
  // Both know of his removal, and `other` alone of his return. A moderator counts none: there an admin must have noted who has left since.
  const isBack = (id: UserId) => {
    const [at, later] = [loweredAt(state, id), loweredAt(other, id)];
    if (!at || isMember(state, id)) return false;
    const isCounted = later === other.reign && isAdmin(other, other.signer); // an admin has demoted him in the moment of his removal
    const isLater = state.reign! > (other.reign ?? 0) && !isFormers(state);
    const isUncounted = later === at && !isCounted && isLater && wasGone(other, state, id);
    const isSame = later === at || isGoneIn(made, state, id); // `state` may only note that he had left
    const isBeside = isSame && isUnheard(other, state, made) && isGoneIn(base, other, id);
    return isBeside || (at <= shared && (later > at || isUncounted));
  };
  const back = other.members.filter(isBack);
  const ids = [...other.members.filter(id => isUnknown(state, id)), ...back];
  // Nobody answers any more for whom an admin has taken out again before others had heard of him
  const known = isAdmin(state, other.signer) ? (base?.members ?? []) : [];
  const out = known.filter(id => !isMember(other, id) && !isMember(state, id));
  return {
    admitted: tableOf(ids, id => other.keys[id]!),
    admittedBy: { ...tableOf(ids, () => other.signer), ...tableOf(out, id => id) },
    returned: tableOf(back, id => loweredAt(state, id)),
  };
}

/** Whom an admin's former application put lower. It keeps no count: only the version `base`, on which it made its own, shows it. */
function loweredSince(base: GroupState | undefined, other: GroupState, state: GroupState): Amends['lowered'] {
  const isUncounted = base && other.version === base.version + 1 && (other.reign ?? 0) === (base.reign ?? 0);
  if (!isUncounted || !isAdmin(base, other.signer)) return {};
  const ids = base.members.filter(id => rankIn(other, id) < Math.min(rankIn(base, id), rankIn(state, id)));
  return tableOf(ids, id => ({ role: roleIn(other, id), reign: (state.reign ?? 0) + 1 }));
}

/** Nobody takes links back so often: an admin who writes such a number wants none to be left. It does not tell what is later. */
const EPOCHS = 2 ** 32;
/** Behind such a number comes one of the upper half: below it are the links that were taken back before. */
const countedEpoch = ({ inviteEpoch }: GroupState) => (inviteEpoch < EPOCHS ? inviteEpoch : EPOCHS / 2);

/** Takes all links back: each is good only while the group has the number that it names. */
export const nextEpoch = (epoch: number): number => (epoch < EPOCHS ? epoch + 1 : Math.floor((EPOCHS / 2) * (1 + Math.random())));

/** A later application's versions of an admin bring what he says of who leads the group. Former ones go by the number alone. */
const isFormers = ({ charters, signer, version }: GroupState): boolean => own(charters ?? {}, signer)?.version !== version;

/**
 * The last version of somebody who led the group, when `state` is of another one: the founder, whom nobody can tell which version holds,
 * believes what admins have decided in their own hand only. `former`: the same of the version that `state` took the place of. `base`: the one
 * before that. Who led the group until then may write of himself that he does no more.
 */
export function decreeOf(
  state: GroupState,
  replaced: GroupState | undefined,
  former: GroupState | undefined,
  base: GroupState | undefined,
) {
  const isDecree = (one: GroupState, before?: GroupState) =>
    isAdmin(one, one.signer) || !isFormers(one) || (before !== undefined && isAdmin(before, one.signer));
  if (!replaced || isDecree(state, replaced)) return undefined;
  const last = isDecree(replaced, base) ? replaced : former;
  return (last?.reign ?? 0) === (state.reign ?? 0) ? last : undefined;
}

const SETTINGS = ['name', 'avatar', 'permissions', 'pins'] as const;

/**
 * Whom an admin gave a higher role in such a version. He must have known of everybody who had been put lower. Whose role he takes back that
 * others have not heard of has an entry, too: it ends the one before.
 */
function raisedIn(other: GroupState, state: GroupState, base: GroupState): Amends['raised'] {
  if (!keepsRecords(base, other)) return {};
  const by = other.signer;
  const isLoweredSince = (id: UserId) => loweredAt(state, id) > loweredAt(other, id);
  const ids = base.members.filter(id =>
    [null, roleIn(base, id)].includes(roleIn(state, id)) // where he is missing he had only just been let in
      ? rankIn(other, id) > rankIn(base, id) && !isLoweredSince(id)
      : rankIn(other, id) < rankIn(base, id),
  );
  const known = (id: UserId) => [loweredAt(state, id), loweredAt(state, by)];
  return tableOf(ids, id => ({ was: roleDe(base, id), role: roleDe(other, id), by, known: known(id) }));
}

/** What somebody has set since `base`, by `other`, where the author of `state` has left it as it was. */
function setBeside(other: GroupState, state: GroupState, base: GroupState): Record<string, Unset> {
  const [changed, known] = [differing(base, other), differing(base, state)];
  const isLost = (field: (typeof SETTINGS)[number]) => other[field] === FORMER_PHOTO;
  const fields = SETTINGS.filter(field => changed.includes(field) && !known.includes(field) && !isLost(field));
  const { signer: by, reign = 0 } = other;
  return Object.fromEntries(fields.map(field => [field, { was: base[field], set: other[field], by, reign }]));
}

/** What an admin changed in a version made on `base` beside `state`. */
function unsetIn(
  other: GroupState,
  state: GroupState,
  base: GroupState | undefined,
  made?: GroupState,
): Pick<Amends, 'unset' | 'raised'> {
  if (!base || other.version !== base.version + 1 || !isAdmin(state, other.signer) || !isUnheard(other, state, made)) return {};
  return { unset: setBeside(other, state, base), raised: raisedIn(other, state, base) };
}

/** What has to stand above `other`, or those who go by the number would keep it in place of `state`. */
function aboveFormer(other: GroupState, state: GroupState): Standing | null {
  const isKept = other.version === state.version && isAdmin(state, other.signer) && isFormers(other);
  return isKept ? { reign: 0, version: other.version } : null;
}

/** What is lost when `state`, made on `made`, takes the place of `former`, which was made on `base`. */
export function lostWith(former: GroupState, state: GroupState, base?: GroupState, made?: GroupState): Amends {
  const { signer } = former;
  const isBeside = state.version <= former.version;
  const departure = !isMember(former, signer) && isBeside ? leaving(state, signer).lowered : {};
  const lowered = { ...departure, ...(isBeside && loweredSince(base, former, state)), ...loweredIn(former, state, base) };
  const above = aboveFormer(former, state);
  const lost = { ...NOTHING, ...admittedIn(former, state, base, made), ...unsetIn(former, state, base, made) };
  return { ...lost, lowered, inviteEpoch: countedEpoch(former), above };
}

/** Of what is lost with `former` that which its author has changed in `learnt`: he does not answer for the rest. */
export function decidedSince(learnt: GroupState, former: GroupState, lost: Amends): Amends {
  const changed = differing(learnt, former);
  return {
    ...lost,
    lowered: only(lost.lowered, id => rankIn(former, id) < rankIn(learnt, id)),
    admitted: only(lost.admitted, id => !isMember(learnt, id)),
    unset: only(lost.unset, field => changed.includes(field as keyof GroupState)),
    raised: only(lost.raised, id => rankIn(former, id) > rankIn(learnt, id)),
    inviteEpoch: changed.includes('inviteEpoch') ? lost.inviteEpoch : 0,
    above: null,
  };
}

/**
 * What a genuine version, made on `made`, decides that does not take the place of `state`, made on `base`: no more than its signer may do
 * there.
 */
export function lostIn(refused: GroupState, state: GroupState, base?: GroupState, made?: GroupState): Amends {
  const { signer, version } = refused;
  // Former applications go by the number alone: whoever leads the group with one would be heard no more.
  const above = version > state.version && mayAdd(state, signer) ? { reign: 0, version } : aboveFormer(refused, state);
  const lost = { ...NOTHING, ...admittedIn(refused, state, made, base), ...unsetIn(refused, state, made), above };
  if (!isAdmin(state, signer)) return lost;
  const lowered = { ...loweredSince(made, refused, state), ...loweredIn(refused, state, base) };
  // Whose departure it only notes may be back since
  for (const [id, entry] of Object.entries(lowered)) {
    if (made && isGoneIn(made, refused, id) && loweredAt(refused, id) > loweredAt(made, id)) entry.left = highest(made, made);
  }
  return { ...lost, lowered, inviteEpoch: countedEpoch(refused) };
}

/** Has `state` published once more, above the version of somebody who no longer leads the group. */
export const reassertion = (refused: GroupState, above: Standing): Amends => ({
  ...NOTHING,
  above: highest(above, above), // not all of a version: this is kept with the conversation
  overruled: refused.lowered ?? {},
});

/** The same where nobody here knows that its signer ever led it. Other admins have time to say that he does. */
export const objection = (refused: GroupState, above: Standing, state: GroupState): Amends => ({
  ...reassertion(refused, above),
  claimant: refused.signer,
  turn: adminsDe(state).length > 1 ? PATIENCE : 0,
});

/** Of two changes of one setting, the second on the first, what was there before both counts. */
function unsetTogether(one: Amends['unset'] = {}, other: Amends['unset'] = {}): Amends['unset'] {
  const last = (field: string): Unset => {
    const [first, later] = [own(one, field), other[field]!];
    return first && canonicalJson(first.set) === canonicalJson(later.was) ? { ...later, was: first.was } : later;
  };
  return { ...one, ...tableOf(Object.keys(other), last) };
}

/** Nothing is left of a role where somebody has the first one again. */
const given = (roles: Record<UserId, Raised>) => only(roles, (_id, { was, role }) => was !== role);

/** The same of two roles that somebody was given. */
export function raisedTogether(one: Amends['raised'] = {}, other: Amends['raised'] = {}): Amends['raised'] {
  const last = (id: string): Raised => {
    const [first, later] = [own(one, id), other[id]!];
    return first?.role === later.was ? { ...first, role: later.role } : later;
  };
  return given({ ...one, ...tableOf(Object.keys(other), last) });
}

export function together(one: Amends, other: Amends): Amends {
  const lowered = { ...one.lowered };
  for (const [id, entry] of Object.entries(other.lowered)) {
    const before = own(lowered, id);
    const last = entry.reign > (before?.reign ?? 0) ? entry : before!;
    // Whom an admin has put lower may say that he has left, with numbers of his own, so that an old version has him back
    const left = before ? before.left && entry.left && highest(before.left, entry.left) : entry.left;
    lowered[id] = { ...last, left };
  }
  return {
    lowered,
    admitted: { ...one.admitted, ...other.admitted },
    admittedBy: { ...one.admittedBy, ...other.admittedBy },
    returned: { ...one.returned, ...other.returned },
    unset: unsetTogether(one.unset, other.unset),
    raised: raisedTogether(one.raised, other.raised),
    inviteEpoch: Math.max(one.inviteEpoch, other.inviteEpoch),
    above: one.above && other.above ? highest(one.above, other.above) : (one.above ?? other.above),
    claimant: other.above ? other.claimant : one.claimant,
    overruled: latest(one.overruled, other.overruled),
    turn: Math.min(one.turn, other.turn),
  };
}

/** Works out, on the state as it is, what of it `self` may and still has to put right. */
export const puttingRight =
  (
    {
      lowered,
      admitted,
      admittedBy = {},
      returned = {},
      unset = {},
      raised = {},
      inviteEpoch,
      above,
      claimant,
      overruled,
    }: Amends,
    self: string,
  ) =>
  (state: GroupState): Partial<GroupState> | null => {
    if (!mayAdd(state, self)) return null;
    const leads = isAdmin(state, self);
    // An admin notes whoever is back, and puts him last; of whom he has only demoted he may not know that he had left
    const isBack = (id: UserId, left?: Standing) =>
      left !== undefined && loweredAt(state, id) > left.reign! && (state.members.at(-1) === id || isBehindLater(state, id));
    const down = Object.entries(lowered).filter(
      ([id, { role, reign, left }]) =>
        (leads || (left && id === self)) && loweredAt(state, id) < reign && rankIn(state, id) > rankOf(role) && !isBack(id, left),
    );
    const isMissing = (id: UserId) =>
      isUnknown(state, id) || (!isMember(state, id) && loweredAt(state, id) === own(returned, id));
    // Whoever knows of it no longer believes him, unless he has left on another device of his.
    if (down.some(([id, { left }]) => id === self && !left)) return null;
    // Whoever let him in may have been removed or demoted without this device's knowledge.
    const isVouched = (id: UserId) => {
      const by = own(admittedBy, id) ?? self;
      return mayAdd(state, by) && !down.some(([one, { left }]) => one === by && !left);
    };
    const added = Object.keys(admitted).filter(id => isVouched(id) && isMissing(id) && !own(lowered, id));
    const isOpen = leads && inviteEpoch > state.inviteEpoch;
    const isAnswered = claimant && above && (isAdmin(state, claimant) || (state.reign ?? 0) >= (above.reign ?? 0));
    const isBehind =
      leads && above && !isAnswered && ((state.reign ?? 0) <= (above.reign ?? 0) || state.version <= above.version);
    const isStill = (field: string, was: unknown) => canonicalJson(state[field as keyof GroupState]) === canonicalJson(was);
    // Whoever has set it may have set it back since
    const isLast = ({ by, reign }: Unset) => by === self || charteredAt(state, by) < reign;
    const again = Object.entries(unset).filter(([field, one]) => leads && isStill(field, one.was) && isLast(one));
    // Neither he nor whoever gave him the role has been put lower since. He may have been let in, or back, just before.
    const isUp = ([id, { was, by, known }]: [UserId, Raised]) =>
      (added.includes(id) ? 'member' : roleIn(state, id)) === was &&
      isAdmin(state, by) &&
      [id, by].every((one, n) => loweredAt(state, one) <= known[n]! && !own(lowered, one));
    const up = leads ? Object.entries(raised).filter(isUp) : [];
    if (!down.length && !added.length && !again.length && !up.length && !isOpen && !isBehind) return null;
    const given = [...added.map(id => [id, 'member'] as const), ...up.map(([id, { role }]) => [id, role] as const)];
    const roles = { ...state.roles, ...Object.fromEntries(given) };
    for (const [id, { role }] of down) {
      if (role) roles[id] = role;
      else delete roles[id];
    }
    const gone = new Set(down.filter(([, { role }]) => !role).map(([id]) => id));
    const known = (id: UserId, at: number) => id !== self && Object.hasOwn(state.keys, id) && at <= (above?.reign ?? 0);
    return {
      ...Object.fromEntries(again.map(([field, { set }]) => [field, set])),
      members: [...state.members.filter(id => !gone.has(id)), ...added],
      roles,
      keys: tableOf(added, id => admitted[id]!),
      ...(isOpen && { inviteEpoch }),
      ...(isBehind && { lowered: latest(state.lowered ?? {}, only(overruled, known)) }),
    };
  };

/** So many former versions stand in a conversation's record. */
const KEPT = 8;
/** And so many characters of them, as it is written with each message. */
const KEPT_LENGTH = 40_000;
/** Stands for a photo that would take the place of other versions. */
const FORMER_PHOTO = 'former';

/** What a conversation's record keeps of the versions before `state`, the last one first, when it takes the place of `replaced`. */
export function keptBefore(state: GroupState, replaced: GroupState, before: FormerVersion[] = []): FormerVersion[] {
  const differs = ([field, value]: [string, unknown]) => {
    const next = state[field as keyof GroupState];
    return value !== next && JSON.stringify(value) !== JSON.stringify(next); // photos are long
  };
  const set: Partial<GroupState> = Object.fromEntries(Object.entries(replaced).filter(differs));
  if (set.avatar && set.avatar.length > KEPT_LENGTH / KEPT) set.avatar = FORMER_PHOTO;
  const lacks = Object.keys(state).filter(field => !Object.hasOwn(replaced, field));
  const kept = [{ set, lacks }, ...before].slice(0, KEPT);
  while (JSON.stringify(kept).length > KEPT_LENGTH) kept.pop();
  return kept;
}

/** These versions, the last one at the end. */
export function versionsBefore(state: GroupState, kept: readonly FormerVersion[]): GroupState[] {
  const versions = [state];
  for (const { set, lacks } of kept) {
    const shared = Object.entries(versions[0]!).filter(([field]) => !lacks.includes(field));
    versions.unshift({ ...Object.fromEntries(shared), ...set } as GroupState);
  }
  return versions.slice(0, -1);
}

/** That of these versions on which `next` was made: it brings what those who led the group had said by then. */
export function baseAmong(versions: readonly GroupState[], next: GroupState): GroupState | undefined {
  const wordOf = ({ charters }: GroupState, id: UserId) => own(charters ?? {}, id)?.signature;
  const isBrought = (base: GroupState, id: UserId) => id === next.signer || wordOf(next, id) === wordOf(base, id);
  const counted = Number(isAdmin(next, next.signer) && !isFormers(next));
  const bases = versions.filter(
    base =>
      base.version === next.version - 1 && (base.reign ?? 0) === (next.reign ?? 0) - counted && isBrought(base, base.signer),
  );
  // Two devices of one person may have made them. Anybody else could write one that already has what `next` decides, beside the right one
  const leading = bases.filter((base, n) => !n || isAdmin(next, base.signer));
  const changes = (base: GroupState) =>
    differing(base, next).length + next.members.filter(id => roleIn(next, id) !== roleIn(base, id)).length;
  return leading.toSorted((one, other) => changes(one) - changes(other))[0];
}

/**
 * What `state` lacks of all that was decided in these versions by those who lead the group in it. So what somebody has done whom it removes
 * stays as far as one of them has changed the group since.
 */
export function upheldOf(versions: readonly GroupState[], state: GroupState): Amends {
  const good = versions.filter(one => isAdmin(state, one.signer) && !isDeposed(state, one));
  const lost = good.map(one => lostWith(one, state, baseAmong(versions, one))).reduce(together, { ...NOTHING });
  // Whoever has heard of it may have changed it since
  const isLast = (field: string, { set, by, reign }: Unset) =>
    good.every(one => charteredAt(one, by) < reign || canonicalJson(one[field as keyof GroupState]) === canonicalJson(set));
  return { ...lost, unset: only(lost.unset, isLast) };
}

/**
 * Who is lost with `former` and was let in before, by somebody who may still do so in `state`: the author of `former` may not, and only
 * took them over, or took them out. Whoever has left since, or was removed by somebody who is still a member, stays outside.
 */
export function admittedBefore(versions: readonly GroupState[], former: GroupState, state: GroupState): Amends {
  const lacks = (one: GroupState, id: UserId) =>
    !isMember(one, id) && Object.hasOwn(one.keys, id) && (one.signer === id || isMember(state, one.signer));
  const isLost = (id: UserId) => isMember(former, id) || !versions.some(one => lacks(one, id));
  const letIn = versions.map(one => {
    const base = baseAmong(versions, one);
    const { admitted, admittedBy } = admittedIn(one, state);
    const isNew = (id: UserId) => isLost(id) && base !== undefined && !isMember(base, id);
    return { ...NOTHING, admitted: only(admitted, isNew), admittedBy: only(admittedBy, isNew) };
  });
  return letIn.reduce(together, { ...NOTHING });
}

/**
 * What an admin set in `next`, made on `state`, and whom he gave a higher role, with what he had changed so before: that which is lost where
 * another version than his comes to hold. `above`: where the group stood when he began.
 */
export function setIn(state: GroupState, next: GroupState, before: Amends = NOTHING): Amends {
  const { unset, raised } = unsetIn(next, state, state);
  const all: Record<UserId, Raised> = { ...raised, ...before.raised };
  // `state` may be somebody else's by now, who has not heard of it
  const last = (id: UserId): Raised => {
    const [one, role] = [all[id]!, roleIn(next, id)];
    return role === roleIn(state, id) ? one : { ...one, role: role ?? one.was };
  };
  const roles = given(tableOf(Object.keys(all), last));
  const above = before.above ?? highest(state, state);
  return { ...before, unset: unsetTogether(before.unset, unset), raised: roles, above };
}

type Done = Pick<Amends, 'lowered' | 'admitted' | 'admittedBy' | 'unset'>;

/**
 * What an admin had changed by `done` since `base`, where the user, who has put him lower in `state` meanwhile, has left it as it was: it
 * holds, as if that had come after it. Left out are roles, who leads the group, what everybody may do, and all of it where half of
 * the members are missing.
 */
export function doneUntil(done: GroupState, base: GroupState, state: GroupState): Done {
  if (lacksHalf(done, base)) return { lowered: {}, admitted: {} };
  const out = base.members.filter(id => !isMember(done, id) && roleDe(base, id) === 'member' && isMember(state, id));
  const gone = Object.keys(done.keys).filter(id => !isMember(done, id) && isUnknown(state, id));
  const reign = highest(done, state).reign + 1; // others may have noted it already
  return {
    lowered: tableOf(out, () => ({ role: null, reign })),
    admitted: only(done.keys, id => isMember(done, id) && isUnknown(state, id)),
    admittedBy: tableOf(gone, id => id), // nobody answers for them any more
    unset: only(setBeside(done, state, base), field => field !== 'permissions'),
  };
}

/** What of that stands once somebody has changed the group who knew of it, by `etat`, as far as he may do so: he may have left himself. */
export function withoutUndone(
  { lowered, admitted, admittedBy = {}, unset = {}, above }: Amends,
  etat: GroupState,
  state: GroupState,
): Done {
  const { signer } = etat;
  const leads = isAdmin(state, signer);
  const isLetIn = (id: UserId) => mayAdd(state, signer) && isMember(etat, id);
  // Whoever only puts the user's decision above theirs names whom they had removed as well, and lets nobody in
  const isHeard = Object.keys(etat.charters ?? {}).some(id => !isAdmin(state, id) && charteredAt(etat, id) > above!.reign!);
  const isGone = (id: UserId) => (leads || id === signer) && !isMember(etat, id) && Object.hasOwn(etat.keys, id);
  const isKnown = ({ by, reign }: Unset) => leads && charteredAt(etat, by) >= reign;
  const last = (field: string): Unset => {
    const one = unset[field]!;
    return isKnown(one) ? { ...one, set: etat[field as keyof GroupState] } : one;
  };
  return {
    lowered: only(lowered, id => !(isHeard && isLetIn(id) && loweredAt(etat, id) > loweredAt(state, id))),
    admitted: only(admitted, id => !isGone(id)),
    admittedBy: only(admittedBy, id => !isLetIn(id)),
    unset: tableOf(Object.keys(unset), last),
  };
}

/** Left out of `set`: what somebody has set back who knew of it, and may still do so in `state`. `versions`: the last ones, with that. */
export function notSetBack(set: Amends, versions: readonly GroupState[], state: GroupState): Amends {
  const isKept = (by: UserId, field: string, has: (one: GroupState) => boolean) =>
    !versions.some(one => {
      const base = mayAdd(state, one.signer) && !has(one) ? baseAmong(versions, one) : undefined;
      if (!base || !has(base)) return false;
      // Another device of the same person may have made it on one of its own: then it shows more changes
      return one.signer !== by || differing(base, one).every(changed => ['reign', 'charters', field].includes(changed));
    });
  const unset = only(set.unset, (field, one) => {
    const value = canonicalJson(one.set);
    return isKept(one.by, field, state => canonicalJson(state[field as keyof GroupState]) === value);
  });
  const raised = only(set.raised, (id, { by, role }) => isKept(by, 'roles', state => roleIn(state, id) === role));
  return { ...set, unset, raised, above: null };
}

/** What somebody changed when he made `next` of `state`, with what he had changed before. */
export function decidedIn(state: GroupState, next: GroupState, before?: Decisions): Decisions {
  const changed = [...new Set([...state.members, ...next.members])].filter(id => roleIn(next, id) !== roleIn(state, id));
  const added = next.members.filter(id => !isMember(state, id));
  const fields = SETTINGS.filter(field => differing(state, next).includes(field));
  return {
    fields: { ...before?.fields, ...Object.fromEntries(fields.map(field => [field, next[field]])) },
    roles: { ...before?.roles, ...tableOf(changed, id => roleIn(next, id)) },
    keys: { ...before?.keys, ...tableOf(added, id => next.keys[id]!) },
    isRevoked: before?.isRevoked || next.inviteEpoch !== state.inviteEpoch,
  };
}

/** The same changes on another version. */
export const repeating =
  ({ fields, roles, keys, isRevoked }: Decisions) =>
  (state: GroupState): Partial<GroupState> => {
    const added = Object.keys(keys).filter(id => !isMember(state, id) && own(roles, id));
    const members = [...state.members.filter(id => own(roles, id) !== null), ...added];
    // Who was only let in may have been missing where that was decided, and lead the group here
    const isThere = (id: UserId) => isMember(state, id) && Object.hasOwn(keys, id) && own(roles, id) === 'member';
    const roleOf = (id: UserId) => (isThere(id) ? undefined : own(roles, id)) ?? roleDe(state, id);
    return {
      ...fields,
      members,
      roles: tableOf(members, roleOf),
      keys: tableOf(added, id => keys[id]!),
      inviteEpoch: isRevoked ? nextEpoch(state.inviteEpoch) : state.inviteEpoch,
    };
  };

/** What `self` has to put right of all this once `state` holds. `first` has decided it, and his device may do so before. */
export function amendsOn(
  state: GroupState,
  self: string,
  kept: Amends | undefined,
  lost: Amends | null,
  first: string,
): Amends | undefined {
  const isConcerned = lost && (isAdmin(state, self) || first === self || state.signer === self);
  const rank = adminsDe(state)
    .filter(id => id !== first)
    .indexOf(self);
  const turn = (lost?.turn ?? 0) + (first === self ? 0 : Math.max(0, rank) + Number(mayAdd(state, first)));
  const all = isConcerned ? together(kept ?? { ...NOTHING, turn }, { ...lost, turn }) : kept;
  return all && puttingRight(all, self)(state) ? all : undefined;
}
