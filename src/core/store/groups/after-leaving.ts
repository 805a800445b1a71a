/**
 * What the user's devices still do for a group that he has left: an admin who was away for longer than the mailbox keeps anything has not
 * heard of it, and his next version names the user as a member for everybody.
 */
import { isUnawareOf } from '../../groups/departure.ts';
import { adminsDe, appliquerEtat, empreinteGenesis, isState } from '../../groups/groupe.ts';
import { isFoundedBy } from '../../groups/names.ts';
import { holdsOver, isMember, mayAdd } from '../../groups/precedence.ts';
import type { GroupState, GroupSyncBody } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { type ChatId, chatIdForGroup, T, type UserId } from '../../transport/protocol.ts';
import { DELETED_GROUPS, ownDeparture } from '../chats.ts';
import { keepFromOwnDevices } from '../mail/delivery.ts';
import type { App } from '../store.ts';
import type { Chat, DeletedGroup, GroupUpdateBody, Received } from '../types.ts';
import { isForeign, isGenuine, isLikely, leadership } from './genuine.ts';
import { inTurn } from './publishing.ts';

/** A later version may show that he was let in again. */
const PAUSE = 2000;
/** People asked at once whether he was. */
const ASKED = 3;

/**
 * Whether a version is one whose author takes the user for a member by mistake: then it changes nothing here, and those who lead the group
 * are told. When somebody has let him in again, the group has a conversation once more.
 */
export async function isMistaken(app: App, fromId: UserId, { groupId, etat }: Received<GroupSyncBody>): Promise<boolean> {
  const self = app.me!.id;
  const id = chatIdForGroup(groupId);
  const departure = ownDeparture(app, id);
  if (!departure || fromId === self || !isState(etat) || etat.groupId !== groupId || !isMember(etat, self)) return false;
  const kept = app._deletedGroups.get(id);
  const left = (app.chats.get(id) ?? kept)!;
  const isOther = await isAnother(app, left, fromId, etat);
  const known = [...(left.state ? [left.state] : []), ...(app._groups.recent.get(id) ?? [])];
  if (!isOther && isUnawareOf(etat, self, departure, left.members, known)) {
    await noteMistake(app, id, left, fromId, etat);
    sayAgain(app, id, groupId, [fromId, etat.signer]);
    return true;
  }
  if (app.chats.has(id) || !kept) return false;
  if (!isOther && !(await isLetIn(app, id, kept, fromId, etat))) return true;
  if (app._deletedGroups.get(id) !== kept) return false; // another version was quicker
  app._deletedGroups.delete(id); // whoever let him in answers for the group as for a new one
  const { name, members } = etat;
  const update = { kind: 'group-update', action: 'update', groupId, name, members, admins: adminsDe(etat) } as const;
  await app._receiveGroupUpdate(fromId, update);
  if (!app.chats.has(id)) app._deletedGroups.set(id, kept);
  return false;
}

/** The next version of the same people may be made on it. */
async function noteMistake(app: App, id: ChatId, left: DeletedGroup, fromId: UserId, etat: GroupState): Promise<void> {
  const isLeaders = left.state && mayAdd(left.state, etat.signer);
  const key = isLeaders ? await app._clePubliqueDe(etat.signer, fromId) : null;
  if (await isGenuine(left, etat, key)) app._groups.noteVersion(id, etat);
}

/** Whether the user has left a false group under this id: it tells the founder, or else nobody, and he is let in by who leads the other one. */
async function isAnother(app: App, left: DeletedGroup, fromId: UserId, etat: GroupState): Promise<boolean> {
  const { groupId, owner } = etat;
  if (!left.state || !isForeign(left, etat)) return false;
  return isFoundedBy(groupId, owner) || (!isFoundedBy(groupId, left.state.owner) && (await isLikely(app, fromId, etat)));
}

/**
 * Whether a version that has the user in the group again comes from somebody who may let people in: by what is known here, or by what those
 * have signed since of who leads the group. Any other may be invented, and some of them are asked: they answer whoever is a member.
 */
async function isLetIn(app: App, id: ChatId, kept: DeletedGroup, fromId: UserId, etat: GroupState): Promise<boolean> {
  const { state } = kept;
  if (!state || isForeign(kept, etat)) return !state;
  const known = state.members.filter(member => mayAdd(state, member));
  const { leading } = await leadership(app, fromId, etat, state, known, 0, ['admin', 'moderator']);
  const isVouched = leading.has(fromId) || leading.has(etat.signer);
  if (isVouched && (await isGenuine(kept, etat, await app._clePubliqueDe(etat.signer, fromId)))) return true;
  const request: GroupSyncBody = { kind: 'group-sync', action: 'state-request', groupId: etat.groupId };
  let left = ASKED;
  for (const one of leading) {
    if (!left || one === fromId || !isMember(etat, one) || !app._groups.mayAnswer({ id }, one)) continue;
    left -= 1;
    void app._emit(one, T.GROUP_SYNC, request);
  }
  return false;
}

/**
 * Tells somebody who may have missed it that the user has left the group: whom he asks to let him in again, or another device of the
 * account, as this one hears what that one asks the members.
 */
export async function tellDeparture(app: App, groupId: string, to: UserId): Promise<void> {
  const { state: etat, knownSince: createdAt, departures } = leftGroup(app, groupId) ?? {};
  const isTold = to === app.me!.id || etat?.members.includes(to);
  if (!etat || !isTold || !app._groups.mayAnswer({ id: chatIdForGroup(groupId), state: etat }, to)) return;
  const body: GroupSyncBody = { kind: 'group-sync', action: 'state', groupId, etat, createdAt, departures };
  keepFromOwnDevices(app, body);
  await app._emit(to, T.GROUP_SYNC, body);
}

/**
 * The user has deleted the conversation only: with its next message it is back, and what he answers at once must not go to people who were
 * removed meanwhile.
 */
export function followDeleted(app: App, { groupId, etat }: Received<GroupSyncBody>): Promise<void> {
  const id = chatIdForGroup(groupId);
  return inTurn(app, id, async () => {
    const kept = app._deletedGroups.get(id);
    if (!kept?.members.length || kept.departures || !isState(etat) || !isMember(etat, app.me!.id)) return;
    // The roles may only have been switched on since: their founder says so
    const { owner, signer, genesis } = etat;
    if (!kept.state && !(signer === owner && (isFoundedBy(groupId, owner) || kept.admins?.includes(owner)))) return;
    const key = await app._clePubliqueDe(etat.signer, etat.signer);
    const verdict = await appliquerEtat({ ...kept, groupId }, etat, { cleSignataire: key });
    // An admin's may stand above versions that this device has missed, or has had from others in the same moment
    const isLater = !verdict.ok && ['version_sautee', 'perime'].includes(verdict.raison) && holdsOver(etat, kept.state!);
    if (!(verdict.ok || isLater) || app._deletedGroups.get(id) !== kept) return;
    const first = !kept.state && { genesis, genesisHash: empreinteGenesis(genesis) };
    Object.assign(kept, { ...first, state: etat, members: [...etat.members], admins: adminsDe(etat) });
    await db.kvSet(DELETED_GROUPS, app._deletedGroups);
  });
}

/** An archive may be older than the departure. Whoever was let in again has a later version. */
export async function recallDeparture(app: App, chat: Chat): Promise<void> {
  const { state, departures } = leftGroup(app, chat.groupId!) ?? {};
  if (state && !(chat.state && holdsOver(chat.state, state))) await app._recevoirEtat(chat, app.me!.id, state, departures);
}

/** What is kept of a group that the user has left on this device. */
function leftGroup(app: App, groupId: string): DeletedGroup | undefined {
  const kept = app._deletedGroups.get(chatIdForGroup(groupId));
  return kept?.departures && kept;
}

/** What waits in the mailbox comes first. */
function sayAgain(app: App, id: ChatId, groupId: string, authors: UserId[]): void {
  const { farewells } = app._groups;
  if (farewells.has(id)) return;
  const say = () => {
    farewells.delete(id);
    const departure = ownDeparture(app, id);
    if (!departure) return;
    if (!app._mail.upToDate) return sayAgain(app, id, groupId, authors);
    const { members, admins = [] } = (app.chats.get(id) ?? app._deletedGroups.get(id))!;
    const { reign, version } = departure;
    const left = { reign, version };
    const body: GroupUpdateBody = { kind: 'group-update', action: 'member-left', groupId, who: app.me!.id, members, left };
    for (const to of new Set([...authors.filter(author => members.includes(author)), ...admins])) {
      if (app._groups.mayAnswer({ id }, to)) void app._emit(to, T.GROUP_UPDATE, body);
    }
  };
  farewells.set(id, setTimeout(say, PAUSE));
}
