/**
 * What the user's devices still do for a group that he has left: an admin who was away for longer than the mailbox keeps anything has not
 * heard of it, and his next version names the user as a member for everybody.
 */
import { knowsOf } from '../../groups/departure.ts';
import { adminsDe, isState } from '../../groups/groupe.ts';
import { isMember } from '../../groups/precedence.ts';
import type { GroupSyncBody } from '../../groups/types.ts';
import { type ChatId, chatIdForGroup, T, type UserId } from '../../transport/protocol.ts';
import { ownDeparture } from '../chats.ts';
import type { App } from '../store.ts';
import type { GroupUpdateBody, Received } from '../types.ts';
import { askOwnDevices } from './catching-up.ts';

/** A later version may show that he was let in again. */
const PAUSE = 2000;

/**
 * Whether a version is one whose author takes the user for a member by mistake: then it changes nothing here, and those who lead the group
 * are told. When somebody has let him in again, the group has a conversation once more.
 */
export function isMistaken(app: App, fromId: UserId, { groupId, etat }: Received<GroupSyncBody>): boolean {
  const self = app.me!.id;
  const id = chatIdForGroup(groupId);
  const departure = ownDeparture(app, id);
  if (!departure || fromId === self || !isState(etat) || etat.groupId !== groupId || !isMember(etat, self)) return false;
  if (!knowsOf(etat, self, departure)) {
    sayAgain(app, id, groupId, [fromId, etat.signer]);
    return true;
  }
  if (!app.chats.has(id)) {
    const { name, members } = etat;
    const chat = app._ensureGroupChat({ groupId, name, members, admins: adminsDe(etat) });
    app._groups.founders.set(id, { id: fromId, at: Date.now() });
    askOwnDevices(app, chat);
  }
  return false;
}

/** What waits in the mailbox comes first. */
function sayAgain(app: App, id: ChatId, groupId: string, authors: UserId[]): void {
  const { telling } = app._groups;
  if (telling.has(id)) return;
  const say = () => {
    telling.delete(id);
    if (!ownDeparture(app, id)) return;
    if (!app._mail.upToDate) return sayAgain(app, id, groupId, authors);
    const { members, admins = [] } = (app.chats.get(id) ?? app._deletedGroups.get(id))!;
    const body: GroupUpdateBody = { kind: 'group-update', action: 'member-left', groupId, who: app.me!.id };
    for (const to of new Set([...authors.filter(author => members.includes(author)), ...admins])) {
      if (app._groups.mayAnswer({ id }, to)) void app._emit(to, T.GROUP_UPDATE, body);
    }
  };
  telling.set(id, setTimeout(say, PAUSE));
}
