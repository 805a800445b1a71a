import type { UserId } from '../transport/protocol.ts';

export type GroupRole = 'admin' | 'moderator' | 'member';
export interface GroupPermissions {
  slowModeSeconds: number;
  pinRoles: GroupRole[];
  libraryRoles: GroupRole[];
  inviteRoles: GroupRole[];
  requireApproval: boolean;
}
/** The signed document that rules a group; its remaining fields belong to the group's own modules. */
export interface GroupState {
  owner: UserId;
  members: UserId[];
  roles: Record<UserId, GroupRole>;
  permissions: GroupPermissions;
  pins: { msgId: string; by: UserId; ts: number }[];
  [field: string]: unknown;
}
export interface LibraryManifest {
  entries: { id: string; [field: string]: unknown }[];
  [field: string]: unknown;
}
