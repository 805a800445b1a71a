/** What the founder's device decides by itself: nobody stands above him who could tell it which version of the group holds. */
import { charterOf, isMadeSince } from '../../groups/charter.ts';
import { adminsDe } from '../../groups/groupe.ts';
import { isAdmin, isContested, objection, puttingRight, repeating } from '../../groups/precedence.ts';
import type { Amends, Charter, Decisions, GroupState, Restored, Standing } from '../../groups/types.ts';
import type { UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { noteLoss } from './amends.ts';
import { agree, isInDoubt } from './catching-up.ts';
import { leadership } from './genuine.ts';

/** What the founder climbs at once in any case. */
const STEP = 9999;
/** Nobody counts faster, in a millisecond of the group's life: at that pace the numbers last for centuries, whatever others invent. */
const PACE = 512;
/** Never more than this part of the numbers that are left, or the last ones would be gone. */
const PART = 1 / 1024;

/** How far others can have counted since the group began. */
export const attainable = ({ genesis }: GroupState): number => PACE * (Date.now() - genesis.createdAt);

/** What the next version is to stand above, when it is to hold over `etat`: as high as others can have counted without the founder. */
export function climbing(state: GroupState, etat: GroupState, atMost?: number): Required<Standing> {
  const { reign = 0, version } = state;
  const reached = attainable(state);
  const from = (held: number, to: number) => {
    const height = atMost ?? Math.max(STEP, Math.floor(reached - held));
    return Math.min(held + Math.min(height, Math.floor((Number.MAX_SAFE_INTEGER - held) * PART)), to);
  };
  return { reign: from(reign, etat.reign ?? 0), version: from(version, etat.version) };
}

/** What the founder finds in a version by the charters that it brings. */
export interface Findings {
  /** His own. */
  charter: Charter | null;
  /** This device lacks what he has decided in it. */
  isForgotten: boolean;
  /** Somebody who led the group by then has signed the version, or passes it on. */
  isSure: boolean;
  /** The last change by an admin is of somebody who leads the group. */
  isLed: boolean;
  /** Somebody who led the group by then has signed the version. */
  isGood: boolean;
}
const NOTHING: Findings = { charter: null, isForgotten: false, isSure: false, isLed: false, isGood: false };

export async function examine(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<Findings> {
  const { state: held, restored } = chat;
  const { id: self, identity } = app.me!;
  const { owner, signer } = etat;
  const isKnown = signer === self || (held && isAdmin(held, signer));
  if (owner !== self || (isKnown && !restored)) return NOTHING;
  const key = identity.sign.public;
  const inHeld = (held && (await charterOf(held, self, key)))?.reign ?? 0;
  const known = restored?.reign ?? Math.max(inHeld, chat.spoken ?? 0);
  const charter = await charterOf(etat, self, key);
  const isOfThisDevice = restored !== undefined && isMadeSince(etat, restored.at);
  const isForgotten = charter !== null && !isOfThisDevice && charter.reign > known;
  const admins = isForgotten ? Object.keys(charter.roles).filter(id => charter.roles[id] === 'admin') : adminsDe(held);
  const { leading, last } = await leadership(app, fromId, etat, held, admins, charter?.reign);
  const isGood = leading.has(signer);
  const isSure = isGood || leading.has(fromId);
  return { charter, isForgotten, isSure, isLed: last !== null, isGood };
}

/** What a new device of the founder knows of his decisions: no more than the first version that somebody else brings it. */
export async function knownFrom(app: App, fromId: UserId, etat: GroupState): Promise<Restored | undefined> {
  const { id: self, identity } = app.me!;
  if (etat.owner !== self || fromId === self) return undefined;
  return { at: Date.now(), reign: (await charterOf(etat, self, identity.sign.public))?.reign ?? 0 };
}

/** What a device that has restored an archive knows once it has taken a version, when that brings what he decided later. */
export function recalled({ restored }: Chat, { charter, isForgotten, isSure }: Findings): Restored | null {
  if (!restored || !isForgotten || !isSure || charter!.reign <= restored.reign) return null;
  return { ...restored, reign: charter!.reign };
}

/** Whether it has published on what it holds, so that others follow. */
export const hasSpoken = ({ state, restored }: Chat): boolean =>
  restored !== undefined && state !== undefined && isMadeSince(state, restored.at);

/** Sets what it has been reminded of above all that it has published by mistake, with what its user has changed since. */
export const correcting =
  (amends: Amends, self: UserId, decisions: Decisions | undefined) =>
  (state: GroupState): Partial<GroupState> => ({
    ...puttingRight(amends, self)(state),
    ...(decisions && repeating(decisions)(state)),
  });

/**
 * An admin can make another one out of the founder's sight, and be removed. When members then bring a version of somebody whom nobody
 * leading the group has raised, the founder's own would reach nobody any more: it is published above that one, unless someone who leads
 * the group answers for it.
 */
export function object(app: App, chat: Chat, fromId: UserId, etat: GroupState, { charter, isForgotten, isLed }: Findings): void {
  const { state: held } = chat;
  const { owner, signer, reign = 0 } = etat;
  if (held?.owner !== app.me!.id || owner !== held.owner || isForgotten) return;
  if (charter && isInDoubt(app, chat)) agree(app, chat, fromId);
  if (isInDoubt(app, chat)) return;
  if (isLed || isAdmin(held, signer) || reign <= (held.reign ?? 0)) return;
  // Where his are still new, former applications may have gone without: what nobody has decided otherwise may be right.
  const own = held.charters?.[owner];
  if (!charter && !(own && own.since < own.reign) && !isContested(held, etat)) return;
  // One person alone must not have the group sent to everybody.
  if (!held.members.includes(fromId) || (fromId === signer && held.members.length > 2)) return;
  const above = climbing(held, etat);
  if (app._groups.objections.take(chat.id)) noteLoss(app, chat, objection(etat, above, held), '');
  else app._groups.postponed.set(chat.id, above);
}
