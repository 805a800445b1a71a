import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat, GroupSeed, GroupUpdateBody } from './types.ts';

/** Creates a group and tells its members. */
export function createGroupChat(app: App, options: { name?: string; memberIds: UserId[]; avatar?: string | null }): Chat {
  throw new Error('createGroupChat: under construction');
}

/** Renames a group. */
export function renameGroup(app: App, chatId: ChatId, name: string): Promise<void> {
  throw new Error('renameGroup: under construction');
}

/** Changes or removes a group's photo. */
export function setGroupAvatar(app: App, chatId: ChatId, dataUrl: string | null): Promise<unknown> {
  throw new Error('setGroupAvatar: under construction');
}

/** Adds members to a group. */
export function addGroupMembersLegacy(app: App, chat: Chat, ids: UserId[]): Promise<void> {
  throw new Error('addGroupMembersLegacy: under construction');
}

/** Removes a member from a group. */
export function removeGroupMember(app: App, chatId: ChatId, id: UserId): Promise<void> {
  throw new Error('removeGroupMember: under construction');
}

/** Leaves a group and erases its conversation here. */
export function leaveGroup(app: App, chatId: ChatId): Promise<void> {
  throw new Error('leaveGroup: under construction');
}

/** Sends the group's name, photo and lists to its members. */
export function _broadcastGroup(app: App, chat: Chat, action: 'create' | 'update' = 'update'): Promise<void> {
  throw new Error('_broadcastGroup: under construction');
}

/** Checks and applies a received group update. */
export function _receiveGroupUpdate(app: App, fromId: UserId, body: GroupUpdateBody): Promise<void> {
  throw new Error('_receiveGroupUpdate: under construction');
}

/** The conversation of a group, created when missing. */
export function _ensureGroupChat(app: App, body: GroupSeed): Chat {
  throw new Error('_ensureGroupChat: under construction');
}

/** Takes over the name, photo and lists of an update. */
export function _applyGroupUpdate(app: App, chat: Chat, body: GroupUpdateBody, fromId: UserId): void {
  throw new Error('_applyGroupUpdate: under construction');
}
