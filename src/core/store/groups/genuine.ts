/** What a version shows of itself: whether it is of this group, whose it is, and who led the group by then. */
import { charterOf, hasCharter, isUnchangedSince } from '../../groups/charter.ts';
import { empreinteGenesis, own, verifierEtat } from '../../groups/groupe.ts';
import { isFoundedBy } from '../../groups/names.ts';
import { isAdmin, isMember, loweredAt } from '../../groups/precedence.ts';
import type { Charter, GroupRole, GroupState } from '../../groups/types.ts';
import { keyThumbprint, type PublicJwk } from '../../transport/crypto.ts';
import type { UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';

/** Admins whose charters are read for one version. */
const READ_MAX = 30;

/** Whether a version belongs to another group of the same id. */
export const isForeign = ({ state, genesis }: Pick<Chat, 'state' | 'genesis'>, etat: GroupState): boolean =>
  state !== undefined && empreinteGenesis(genesis) !== empreinteGenesis(etat.genesis);

/** Whether the group's id tells that the founder of `etat` is the right one, and not that of the state held. */
export const isUsurped = ({ groupId, state }: Pick<Chat, 'groupId' | 'state'>, { owner }: GroupState): boolean =>
  state !== undefined && state.owner !== owner && isFoundedBy(groupId!, owner);

/**
 * Whether a version is what it says: of this group, and signed by the person it names, whose key this device or the directory knows. What
 * it has for others may differ from the version held: whoever let them in wrote that, and may have told each device something else.
 */
export async function isGenuine(
  chat: Pick<Chat, 'state' | 'genesis'>,
  etat: GroupState,
  key: PublicJwk | null,
): Promise<boolean> {
  const { signer, owner, keys, genesis } = etat;
  if (!key || !(await verifierEtat(etat, key)) || keys[signer] !== (await keyThumbprint(key))) return false;
  return genesis.keys !== undefined && keys[owner] === genesis.keys[owner] && !isForeign(chat, etat);
}

/**
 * Whether whoever brings a version knows that it is the group's: another device of the user, which tells nothing that it doubts, or the
 * founder.
 */
export const isProven = (app: App, fromId: UserId, etat: GroupState): boolean => fromId === app.me!.id || fromId === etat.owner;

/**
 * Whether somebody who led the group answers for a version by the charters that it brings, or nothing that is theirs to decide has changed
 * since the last of them did. He may have been removed by now.
 */
export async function isLikely(app: App, fromId: UserId, etat: GroupState): Promise<boolean> {
  const { owner, signer } = etat;
  const { leading, last } = await leadership(app, fromId, etat, undefined, [owner]);
  if (leading.has(signer) || leading.has(fromId)) return true;
  // A name or a missing pupil would not show, and the founder's device answers for both with its next version
  if (owner === app.me!.id) return false;
  const { roles, reign } = last ?? { roles: { [owner]: 'admin' as const }, reign: 0 };
  return (fromId !== signer || own(roles, signer) === 'moderator') && isUnchangedSince({ roles, reign }, etat);
}

/**
 * Whom these admins have raised, and so on, but for what they signed before `since`, when the founder said who leads the group; and the
 * charter of the last change by an admin, when it is of one of them.
 */
export async function leadership(
  app: App,
  fromId: UserId,
  etat: GroupState,
  held: GroupState | undefined,
  admins: UserId[],
  since = 0,
  raised: readonly GroupRole[] = ['admin'],
): Promise<{ leading: Set<UserId>; last: Charter | null }> {
  const isBack = (id: UserId) => held !== undefined && loweredAt(etat, id) > loweredAt(held, id);
  /** What was said of somebody before he went tells nothing any more, though he left by himself and nobody has noted it. */
  const isGone = (id: UserId) => held !== undefined && !isMember(held, id) && Object.hasOwn(held.keys, id);
  const leading = new Set(admins.filter(id => !isBack(id)));
  /** Also those who have been put lower since: whom they raised until then leads the group still. */
  const authors = new Set(admins);
  let last: (Charter & { by: UserId }) | null = null;
  let read = 0;
  for (const id of authors) {
    if (!hasCharter(etat, id) || ++read > READ_MAX) continue;
    const key = await app._clePubliqueDe(id, fromId);
    const charter = key && (await charterOf(etat, id, key));
    if (!charter || charter.reign < since) continue;
    if (charter.reign === etat.reign) last = { ...charter, by: id };
    for (const other of Object.keys(charter.roles)) {
      const isLowered =
        held !== undefined && Math.max(loweredAt(held, other), isGone(other) ? (held.reign ?? 0) : 0) >= charter.reign;
      if (!raised.includes(charter.roles[other]!) || isLowered) continue;
      authors.add(other);
      if (other !== id && loweredAt(etat, other) <= charter.reign) leading.add(other);
    }
  }
  // Whoever writes that he leads the group again answers for nothing until one of the others says so
  const isClaimed = last !== null && isBack(last.by) && isAdmin(etat, last.by) && !leading.has(last.by);
  return { leading, last: isClaimed ? null : last };
}
