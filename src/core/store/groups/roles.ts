/** Who may do what in a group, and who asks to be let in. */
import { peut, roleDe } from '../../groups/groupe.ts';
import type { Capacite, GroupRole, GroupState, PendingJoinRequest } from '../../groups/types.ts';
import type { ChatId, UserId } from '../../transport/protocol.ts';
import { surplus } from '../mail/early-actions.ts';
import type { App } from '../store.ts';

const LISTED_MAX = 50;

export const etatDe = (app: App, chatId: ChatId): GroupState | null => app.chats.get(chatId)?.state ?? null;

export const roleDans = (app: App, chatId: ChatId, id: UserId): GroupRole => roleDe(etatDe(app, chatId), id);

export function peutGerer(app: App, chatId: ChatId, capacite: Capacite): boolean {
  const state = etatDe(app, chatId);
  const self = app.me?.id;
  return Boolean(state && self && state.members.includes(self) && peut(state, self, capacite));
}

export function pendingJoinRequests(app: App): PendingJoinRequest[] {
  const requests: PendingJoinRequest[] = [];
  for (const { id: chatId, name: groupName, type, state, joinRequests = [] } of app.chats.values()) {
    if (type !== 'group' || (state && !app.peutGerer(chatId, 'approve'))) continue;
    for (const { id: requestId, fromId, at = 0 } of joinRequests) {
      if (requestId && fromId) requests.push({ chatId, groupName, requestId, fromId, at });
    }
  }
  requests.sort((a, b) => a.at - b.at);
  // Somebody may have founded groups and filled them with requests, to hide those of another one
  while (requests.length > LISTED_MAX)
    requests.splice(requests.lastIndexOf(surplus(requests.toReversed(), one => one.chatId)), 1);
  return requests;
}
