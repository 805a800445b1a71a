import { markOf, randomId, type UserId } from '../transport/protocol.ts';
import { GROUP_ID_MAX, GROUP_NAME_MAX } from './groupe.ts';

/** Characters of each half of what tells the founder: together more than there are ids of people, so that none fits by chance. */
const HALF = 5;

const signOf = (start: string, founder: UserId): string => markOf(start + founder, HALF) + markOf(founder + start, HALF);

/**
 * The id of a new group. It tells its founder: others who know it could found a group of their own under it, and be believed by whoever
 * hears of that one first.
 */
export function newGroupId(founder: UserId): string {
  const start = randomId('g').slice(0, -2 * HALF);
  return start + signOf(start, founder);
}

/** Whether an id tells this founder. Those that former versions have made tell nobody. */
export const isFoundedBy = (groupId: string, id: UserId): boolean =>
  groupId.slice(-2 * HALF) === signOf(groupId.slice(0, -2 * HALF), id);

export const founderAmong = (groupId: string, ids: readonly UserId[]): UserId | undefined =>
  ids.find(id => isFoundedBy(groupId, id));

export const groupIdValide = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= GROUP_ID_MAX;

export const groupNameValide = (value: unknown): string =>
  typeof value === 'string' ? value.trim().slice(0, GROUP_NAME_MAX) : '';
