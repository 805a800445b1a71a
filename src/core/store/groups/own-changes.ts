/** What the user changes himself in a group: loaded when he does. */
import { GROUP_AVATAR_MAX, own, permissionsDe, ROLES, roleDe, SLOW_MODE_MAX } from '../../groups/groupe.ts';
import { groupNameValide } from '../../groups/names.ts';
import type { GroupRole, GroupState } from '../../groups/types.ts';
import type { ChatId, UserId } from '../../transport/protocol.ts';
import { AHEAD_MAX } from '../clocks.ts';
import { refusal, requireAccess } from '../errors.ts';
import { welcomeAll } from '../mail/early-actions.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { isHearsay, isToldByOne } from './confirmation.ts';
import { overrule } from './documents.ts';
import { announceAndSend, changeMembers, keepChange, leads, NAME, tell } from './groupe-legacy.ts';
import { approvers, bringRequests, deny } from './invitations.ts';
import { joined, left, renamed } from './notes.ts';
import { refuseUninvited } from './own-invitations.ts';
import { adding, handOverLibrary, publish, removing, thumbprintsOf } from './publishing.ts';

/** The conversation, when it is a group. */
function groupOf(app: App, chatId: ChatId): Chat | null {
  // Checked before the lookup, so callers that begin with groupOf need no access check of their
  // own.
  requireAccess(app);
  const chat = app.chats.get(chatId);
  return chat?.type === 'group' ? chat : null;
}

/**
 * A name that does not pass groupNameValide or an unknown group ends this without an error. With a
 * signed state the change is published under the right 'rename'; otherwise the chat is altered and
 * kept here before it is announced.
 */
export async function renameGroup(app: App, chatId: ChatId, name: string): Promise<void> {
  const chat = groupOf(app, chatId);
  const chosen = groupNameValide(name);
  if (!chat || !chosen) return;
  if (chat.state) {
    await app._publierEtat(chat, { name: chosen }, { capacite: 'rename' });
    return;
  }
  chat.name = chosen;
  const body = await keepChange(app, chat, [NAME]);
  app._systemMessage(chat, renamed(app, app.me!.id, chosen));
  await announceAndSend(app, chat, body);
}

export async function addGroupMembers(app: App, chatId: ChatId, ids: UserId[]): Promise<void> {
  const chat = app.chats.get(chatId);
  if (chat?.type === 'group') await app._ajouterMembres(chat, ids);
}

/**
 * Returns the ids that were really new: for [a, a, b] with b already a member, that is [a]. If
 * none remains it returns before access is checked. `capacite` names the right that is required
 * and plays a part only where there is a signed state.
 */
export async function _ajouterMembres(
  app: App,
  chat: Chat,
  ids: UserId[],
  { capacite = 'addMembers' }: { capacite?: 'addMembers' | 'approve' } = {},
): Promise<UserId[]> {
  const added = [...new Set(ids)].filter(id => !chat.members.includes(id));
  if (!added.length) return [];
  requireAccess(app);
  if (!chat.state) {
    await addGroupMembersLegacy(app, chat, added); // at once: were the roles to come before it, nobody would hear of them
    return added;
  }
  if (!app.peutGerer(chat.id, capacite)) throw refusal('droit_insuffisant');
  const published = await publish(app, chat, adding(await thumbprintsOf(app, added)), { capacite });
  await published?.sent;
  return added;
}

export async function addGroupMembersLegacy(app: App, chat: Chat, ids: UserId[]): Promise<void> {
  const added = [...new Set(ids)].filter(id => !chat.members.includes(id));
  if (!added.length) return;
  // Asked before the list changes and handed to keepChange afterwards, so the answer describes the
  // group as it was without the new members.
  const isUnheard = isToldByOne(chat);
  // Later than they have left, whatever the clocks say
  const dates = added.map(id => chat.leftAt?.[id] ?? 0).filter(at => at < Date.now() + AHEAD_MAX);
  // The latest of three: with the clock at 1000, the last date at 900 and a leaving at 1040, the
  // result is 1040. Leavings dated AHEAD_MAX or more into the future were dropped above, so one
  // wildly wrong clock does not drag the group's date along.
  chat.setAt = { ...chat.setAt, group: Math.max(Date.now(), chat.setAt?.group ?? 0, ...dates) };
  changeMembers(chat, [...chat.members, ...added]);
  const body = await keepChange(app, chat, added, isUnheard);
  welcomeAll(app);
  for (const id of added) app._systemMessage(chat, joined(app, id));
  await announceAndSend(app, chat, body);
  await handOverLibrary(app, chat, added);
}

/**
 * null takes the picture away. The limit counts the characters of the data URL, not the bytes of
 * the image. In a signed group the right to rename covers the picture too; elsewhere leads()
 * decides.
 */
export async function setGroupAvatar(app: App, chatId: ChatId, dataUrl: string | null): Promise<unknown> {
  const chat = groupOf(app, chatId);
  if (!chat) throw refusal('groupe_introuvable');
  if (dataUrl !== null && (typeof dataUrl !== 'string' || dataUrl.length > GROUP_AVATAR_MAX)) throw refusal('avatar_invalide');
  if (chat.state) return app._publierEtat(chat, { avatar: dataUrl }, { capacite: 'rename' });
  if (!leads(chat, app.me!.id)) throw refusal('droit_insuffisant');
  chat.avatar = dataUrl;
  const body = await keepChange(app, chat);
  await announceAndSend(app, chat, body);
  return true;
}

export async function removeGroupMember(app: App, chatId: ChatId, id: UserId): Promise<void> {
  const chat = groupOf(app, chatId);
  if (chat?.state) {
    if (id === chat.state.owner) throw refusal('proprietaire_immuable');
    // Read before publishing, which may take the id out of the admins; afterwards it could no
    // longer be told whether an admin was removed and has to be overruled.
    const wasLeading = chat.admins?.includes(id);
    const removed = await publish(app, chat, removing(id), { capacite: 'removeMembers' });
    if (wasLeading) overrule(app, chatId, id);
    // Not awaited: if refusing the requests fails, that is logged and the removal stands.
    refuseUninvited(app, chat).catch(error => console.warn('[kelvo] demandes non refusées', chatId, error));
    await removed?.sent;
    return;
  }
  // Also ends here when there is no such group, as the optional chain then gives undefined.
  if (!chat?.members.includes(id)) return;
  changeMembers(
    chat,
    chat.members.filter(member => member !== id),
  );
  // The admins are a list of their own, so without this the id would go on standing there after
  // the member has gone.
  chat.admins = chat.admins?.filter(admin => admin !== id);
  const body = await keepChange(app, chat, [id]);
  app._systemMessage(chat, left(app, id));
  await announceAndSend(app, chat, body);
}

export async function leaveGroup(app: App, chatId: ChatId): Promise<void> {
  const chat = groupOf(app, chatId);
  if (!chat) return;
  const who = app.me!.id;
  // By this user's links nobody may let them in any more
  for (const { fromId, via } of chat.joinRequests ?? []) {
    // Skipped for the owner, whom leaveSigned would refuse anyway, and for requests that carry a
    // `via`. The refusals are not awaited, so leaving does not depend on them.
    if (!via && chat.state?.owner !== who) void deny(app, chat, fromId, [fromId, ...approvers(app, chat)]);
  }
  if (chat.state && !chat.isUnproven) return leaveSigned(app, chat);
  chat.members = chat.members.filter(member => member !== who);
  // Taken before the sending is awaited, so changedAt holds the moment of leaving and not the end
  // of the sending.
  const at = Date.now();
  const { name, members, admins } = chat;
  await tell(app, chat, { kind: 'group-update', action: 'member-left', groupId: chat.groupId!, name, members, admins, who });
  // Lists of somebody who has not heard of it may have come meanwhile
  Object.assign(chat, { members: chat.members.filter(member => member !== who), changedAt: { [who]: at } });
  await app._purgerConversation(chatId);
  app._announce('chats', { chatId, supprime: true });
}

/** Gone from this device at once; the others hear of it as soon as they can. */
async function leaveSigned(app: App, chat: Chat): Promise<void> {
  const { id, returned } = chat;
  const self = app.me!.id;
  if (chat.state!.owner === self) throw refusal('proprietaire_ne_peut_quitter');
  // Nobody waits for others to be able to leave: they know what was held before
  if (isHearsay(chat) && returned!.held.members.includes(self))
    Object.assign(chat, { state: returned!.held, returned: undefined });
  // Nothing is published when the state now held, perhaps just put back above, does not contain
  // the user; the conversation is then merely removed from this device.
  const departure = chat.state!.members.includes(self) ? await publish(app, chat, removing(self), { silent: true }) : null;
  await departure?.noted;
  // Waits for `noted` but not for `sent`: the conversation disappears even if sending takes long,
  // while the caller's promise lasts until the sending is over.
  await app._purgerConversation(id);
  app._announce('chats', { chatId: id, supprime: true });
  await departure?.sent;
}

/** The conversation of a group with a signed state. */
function signedGroup(app: App, chatId: ChatId): Chat {
  const chat = groupOf(app, chatId);
  if (!chat?.state) throw refusal('groupe_non_migre');
  return chat;
}

export async function setRole(app: App, chatId: ChatId, memberId: UserId, role: GroupRole): Promise<GroupState> {
  const chat = signedGroup(app, chatId);
  if (!ROLES.includes(role)) throw refusal('role_inconnu');
  if (memberId === chat.state!.owner) throw refusal('proprietaire_immuable');
  // A function and not a finished change, so it can be applied to whichever state is given to it,
  // with the membership looked up there.
  const change = ({ members, roles, lowered, reign = 0 }: GroupState) => {
    if (!members.includes(memberId)) throw refusal('membre_inconnu');
    // A higher one that a version has lost would be given back
    const isRaised = role !== 'admin' && own(app.chats.get(chatId)?.amends?.raised ?? {}, memberId);
    // With a reign of 3 the entry says 4. If isRaised is false, `decided` is false too, and
    // spreading it adds nothing.
    const decided = isRaised && { lowered: { ...lowered, [memberId]: reign + 1 } };
    return { roles: { ...roles, [memberId]: role }, ...decided };
  };
  const former = chat.state!;
  // Called for its check alone, the result is dropped: an unknown member is refused before
  // publishing begins. As it runs again during publishing, it must stay free of side effects.
  change(former);
  const state = await app._publierEtat(chat, change, { capacite: 'roles' });
  // Compares with the state from before the change, since the new one no longer shows that the
  // member was an admin.
  if (roleDe(former, memberId) === 'admin' && role !== 'admin') overrule(app, chatId, memberId);
  bringRequests(app, chat, former);
  return state;
}

export async function setSlowMode(app: App, chatId: ChatId, seconds: number): Promise<GroupState> {
  const chat = signedGroup(app, chatId);
  // '90.4' becomes 90, -5 and anything that is no number become 0, and larger values end at
  // SLOW_MODE_MAX.
  const slowModeSeconds = Math.min(SLOW_MODE_MAX, Math.max(0, Math.round(Number(seconds) || 0)));
  // Takes the other permissions from the state being changed, so a new slow mode does not reset
  // them.
  const change = (state: GroupState) => ({ permissions: { ...permissionsDe(state), slowModeSeconds } });
  return app._publierEtat(chat, change, { capacite: 'slowMode' });
}
