/** A group's first version. */
import type { UserId } from '../transport/protocol.ts';
import { ETAT_V, GROUP_NAME_MAX, permissionsDefaut } from './groupe.ts';
import type { GroupKeys, GroupState } from './types.ts';

/**
 * `keys` and the list of people are one object each, standing both in `genesis` and in the state
 * itself: changing either in place would change both.
 */
export function creerEtatGenesis({
  groupId,
  owner,
  members,
  keys,
  name,
  avatar = null,
  createdAt = Date.now(),
}: {
  groupId: string;
  owner: UserId;
  members: UserId[];
  keys: GroupKeys;
  name?: string;
  avatar?: string | null;
  createdAt?: number;
}): GroupState {
  // The owner comes first and the Set drops repeats: owner A with members [B, A] gives [A, B], and
  // he is there even when `members` leaves him out.
  const people = [...new Set([owner, ...members])];
  return {
    v: ETAT_V,
    groupId,
    version: 1,
    owner,
    name: String(name || 'Groupe').slice(0, GROUP_NAME_MAX),
    avatar,
    members: people,
    roles: Object.fromEntries(people.map(id => [id, id === owner ? 'admin' : 'member'])),
    permissions: permissionsDefaut(),
    pins: [],
    inviteEpoch: 0,
    genesis: { createdAt, owner, members: people, keys },
    keys,
    updatedAt: createdAt,
    updatedBy: owner,
    signer: owner,
    signature: null,
  };
}
