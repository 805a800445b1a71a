/** Who may do what in a group, and who is let in. */
import { permissionsDe, peut, ROLES, roleDe, SLOW_MODE_MAX } from '../../groups/groupe.ts';
import type { Capacite, GroupRole, GroupState, JoinRequest, PendingJoinRequest } from '../../groups/types.ts';
import type { ChatId, UserId } from '../../transport/protocol.ts';
import { refusal } from '../errors.ts';
import { surplus } from '../mail/early-actions.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { bringRequests, denyRequest, requireInvitation } from './invitations.ts';
import { adding, publish, thumbprintsOf } from './publishing.ts';

const LISTED_MAX = 50;

export const etatDe = (app: App, chatId: ChatId): GroupState | null => app.chats.get(chatId)?.state ?? null;

export const roleDans = (app: App, chatId: ChatId, id: UserId): GroupRole => roleDe(etatDe(app, chatId), id);

export function peutGerer(app: App, chatId: ChatId, capacite: Capacite): boolean {
  const state = etatDe(app, chatId);
  const self = app.me?.id;
  return Boolean(state && self && state.members.includes(self) && peut(state, self, capacite));
}

/** The conversation of a group with a signed state. */
function signedGroup(app: App, chatId: ChatId): Chat {
  const chat = app.chats.get(chatId);
  if (!chat?.state) throw refusal('groupe_non_migre');
  return chat;
}

export async function setRole(app: App, chatId: ChatId, memberId: UserId, role: GroupRole): Promise<GroupState> {
  const chat = signedGroup(app, chatId);
  if (!ROLES.includes(role)) throw refusal('role_inconnu');
  if (memberId === chat.state!.owner) throw refusal('proprietaire_immuable');
  const change = ({ members, roles }: GroupState) => {
    if (!members.includes(memberId)) throw refusal('membre_inconnu');
    return { roles: { ...roles, [memberId]: role } };
  };
  const former = chat.state!;
  change(former);
  const state = await app._publierEtat(chat, change, { capacite: 'roles' });
  bringRequests(app, chat, former);
  return state;
}

export async function setSlowMode(app: App, chatId: ChatId, seconds: number): Promise<GroupState> {
  const chat = signedGroup(app, chatId);
  const slowModeSeconds = Math.min(SLOW_MODE_MAX, Math.max(0, Math.round(Number(seconds) || 0)));
  const change = (state: GroupState) => ({ permissions: { ...permissionsDe(state), slowModeSeconds } });
  return app._publierEtat(chat, change, { capacite: 'slowMode' });
}

export async function addGroupMembers(app: App, chatId: ChatId, ids: UserId[]): Promise<void> {
  const chat = app.chats.get(chatId);
  if (chat?.type === 'group') await app._ajouterMembres(chat, ids);
}

export async function _ajouterMembres(
  app: App,
  chat: Chat,
  ids: UserId[],
  { capacite = 'addMembers' }: { capacite?: 'addMembers' | 'approve' } = {},
): Promise<UserId[]> {
  const added = [...new Set(ids)].filter(id => !chat.members.includes(id));
  if (!added.length) return [];
  if (!chat.state) {
    await app.addGroupMembersLegacy(chat, added);
    return added;
  }
  if (!app.peutGerer(chat.id, capacite)) throw refusal('droit_insuffisant');
  const published = await publish(app, chat, adding(await thumbprintsOf(app, added)), { capacite });
  await published?.sent;
  return added;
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

function requestOf(app: App, chatId: ChatId, requestId: string): { chat: Chat; request: JoinRequest } | null {
  const chat = app.chats.get(chatId);
  const request = chat?.joinRequests?.find(({ id }) => id === requestId);
  return chat && request ? { chat, request } : null;
}

async function closeRequest(app: App, chat: Chat, { id }: JoinRequest): Promise<void> {
  chat.joinRequests = chat.joinRequests?.filter(request => request.id !== id);
  await app._persistChat(chat);
}

export async function approuverAdhesion(app: App, chatId: ChatId, requestId: string): Promise<boolean> {
  const found = requestOf(app, chatId, requestId);
  if (!found) return false;
  const { chat, request } = found;
  await requireInvitation(app, chat, request);
  await app._ajouterMembres(chat, [request.fromId], { capacite: 'approve' });
  await closeRequest(app, chat, request);
  app._announce('chats', { chatId });
  return true;
}

export async function refuserAdhesion(app: App, chatId: ChatId, requestId: string): Promise<boolean> {
  const found = requestOf(app, chatId, requestId);
  if (!found) return false;
  const { chat, request } = found;
  await closeRequest(app, chat, request);
  await denyRequest(app, chat, request);
  app._announce('chats', { chatId });
  return true;
}
