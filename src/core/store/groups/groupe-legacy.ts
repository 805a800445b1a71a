/**
 * Groups without a signed state: any member may rename them and change who is in them, and each change goes to everyone as an
 * update.
 */
import { GROUP_AVATAR_MAX, own } from '../../groups/groupe.ts';
import { founderAmong, groupIdValide, groupNameValide, isFoundedBy, newGroupId } from '../../groups/names.ts';
import { isTeller, only } from '../../groups/precedence.ts';
import { canonicalId, chatIdForGroup, T, type UserId } from '../../transport/protocol.ts';
import { beginChat, dateSetting, keepChat, ownDeparture, settingHolds } from '../chats.ts';
import { AHEAD_MAX, SKEW_MAX } from '../clocks.ts';
import { keepFromOwnDevices, tellEveryone } from '../mail/delivery.ts';
import type { App } from '../store.ts';
import type { Chat, GroupSeed, GroupUpdateBody, Received } from '../types.ts';
import { answerRequest, ask, askOthersThan, askOwnDevices, endUnsigned, isDisproved, survey } from './catching-up.ts';
import { ENOUGH, HEARSAY, isToldByOne } from './confirmation.ts';
import { ownDocuments } from './library.ts';
import { joined, left, noteMember, renamed } from './notes.ts';
import { inTurn } from './publishing.ts';
import { correctUnsigned, isLedByOthers, isWithFounder, nothingOf, passDocumentsOn, sinceOf } from './receiving.ts';

/** By then lists may be made anew once more. */
const LATER = 60_000;
/** What others have changed at the same moment may still come: so long. */
const PAUSE = 2000;
/** The key of the group's name in `changedAt`, beside those of people. */
export const NAME = 'name';
/** More than any group has. */
const MEMBERS_MAX = 1000;

export function createGroupChat(
  app: App,
  { name, memberIds, avatar = null }: { name?: string; memberIds: UserId[]; avatar?: string | null },
): Chat {
  const self = app.me!.id;
  const groupId = newGroupId(self);
  const chat = beginChat(app, {
    id: chatIdForGroup(groupId),
    type: 'group',
    groupId,
    name: name || 'Nouveau groupe',
    avatar,
    members: [...new Set([self, ...memberIds])],
    admins: [self],
    owner: self,
    setAt: { group: Date.now() },
  });
  void app._broadcastGroup(chat, 'create');
  app._announce('chats');
  return chat;
}

/** The group as an update tells it. */
export function _etatLegacy(chat: Chat): GroupUpdateBody {
  const { groupId, name, avatar, members, admins = [], formerMembers, setAt, changedAt = {} } = chat;
  const lists = { name, avatar, members: [...members], admins: [...admins], formerMembers, setAt: setAt?.group, changedAt };
  return { kind: 'group-update', action: 'update', groupId: groupId!, ...lists };
}

/** Without the conversation's id, so that deleting it leaves what still waits. */
export function _broadcastGroup(app: App, chat: Chat, action: 'create' | 'update' = 'update'): Promise<void> {
  return tell(app, chat, { ...app._etatLegacy(chat), action });
}

/** What rules the group from now on is sent behind it: whoever does not know the group yet could make nothing of it. */
export function tell(app: App, chat: Chat, body: GroupUpdateBody): Promise<void> {
  const telling = tellEveryone(app, chat, T.GROUP_UPDATE, body);
  app._groups.sendings.inOrder(chat.id, () => telling).catch(() => {}); // whoever waits for it hears of it
  return telling;
}

/**
 * Resolves with what the others are told: by then the lists of somebody who has not heard of it may have taken the place of these. `changed`:
 * who has come or gone by it, or the name.
 */
export function keepChange(
  app: App,
  chat: Chat,
  changed: string[] = [],
  isUnheard = isToldByOne(chat),
): Promise<GroupUpdateBody> {
  // Later than what it undoes, whatever clock dated that
  const known = changed.map(key => chat.changedAt?.[key] ?? 0);
  chat.setAt = { ...chat.setAt, group: Math.max(chat.setAt?.group ?? 0, ...known) };
  const at = dateSetting(chat, 'group');
  if (isUnheard) chat.setAt = { ...chat.setAt, group: HEARSAY };
  else chat.listed = { ...chat.listed, by: app.me!.id, ownAt: at };
  chat.changedAt = { ...chat.changedAt, ...Object.fromEntries(changed.map(key => [key, at])) };
  const body = app._etatLegacy(chat);
  return app._persistChat(chat).then(() => body);
}

/** Here first: the members may take a while. */
export function announceAndSend(app: App, chat: Chat, body: GroupUpdateBody): Promise<void> {
  app._announce('chats');
  return tell(app, chat, body);
}

/** Who may change the photo and the list of admins. */
export const leads = ({ owner, admins, groupId }: Chat, id: UserId): boolean =>
  owner === id || (admins?.includes(id) ?? false) || isFoundedBy(groupId!, id);

/** Returns those who are no longer members. */
export function changeMembers(chat: Chat, members: UserId[]): UserId[] {
  const gone = chat.members.filter(id => !members.includes(id));
  const back = (chat.formerMembers ?? []).filter(id => members.includes(id));
  if (back.length) chat.backAt = { ...chat.backAt, ...Object.fromEntries(back.map(id => [id, chat.setAt?.group ?? 0])) };
  const former = [...(chat.formerMembers ?? []), ...gone].filter(id => !members.includes(id));
  if (former.length) chat.formerMembers = former.slice(-MEMBERS_MAX);
  else delete chat.formerMembers;
  chat.members = members;
  if (chat.joinRequests) chat.joinRequests = chat.joinRequests.filter(({ fromId }) => !members.includes(fromId));
  return gone;
}

export async function _receiveGroupUpdate(app: App, fromId: UserId, body: Received<GroupUpdateBody>): Promise<void> {
  if (body.action === 'join-request') return app._receiveJoinRequest(fromId, body);
  const update = updateValide(body, fromId);
  if (!update || (update.action === 'member-left' && update.who !== fromId)) return;
  const self = app.me!.id;
  const { members: told = [] } = update;
  const held = app.chats.get(chatIdForGroup(update.groupId));
  // Nobody is told that he was removed: by false lists the user would ask no one what has changed, and throw himself out with his next ones
  const isLeftOut = update.action !== 'member-left' && update.members?.includes(self) === false;
  if (isLeftOut && !(held && !isToldByOne(held) && isFoundedBy(update.groupId, self))) return;
  // What carries no number may be older than the lists held.
  if (held?.state && !(await inTurn(app, held.id, () => endsFalseState(app, held, fromId, update, body.isSigned))))
    return correctUnsigned(app, held, fromId, body);
  if (!held && ownDeparture(app, chatIdForGroup(update.groupId))) return; // its state tells whether he is back
  const deleted = held ? undefined : app._deletedGroups.get(chatIdForGroup(update.groupId));
  if (deleted?.state) return app._demanderEtat(app._ensureGroupChat(update), fromId);
  // He would be in the group again by his own word. Where others have let him in since, they say so with its next message
  if (deleted?.formerMembers?.includes(fromId) && !isFoundedBy(update.groupId, fromId)) return;
  if (!held && !body.isSigned && isGoneFor(app, update)) return;
  // A group first heard of by a message has no lists yet, and whoever sends them is not in it.
  const unlisted = held && !held.owner && !held.admins?.length && held.members.length < 3;
  // Of two devices of the user the one that has known the group for longer is right: the other may have it from somebody removed
  if (held && !unlisted && fromId === self && update.createdAt! > sinceOf(held)) return answerRequest(app, held, self);
  const named = update.members?.includes(fromId) ?? false;
  // Somebody may have left out the founder for all but him. He goes on leading it, unless he has left by himself.
  const isExcluded = named && isFoundedBy(update.groupId, fromId) && !(held && hasLeft(held, fromId));
  // So does another device of the user, which has the group from whoever let him in
  const isHeard = update.createdAt || update.setAt !== HEARSAY;
  const isRumour = fromId === self && update.action !== 'member-left' && held?.listed?.isRumour;
  const isFirst =
    held !== undefined &&
    ((isHeard && (isRumour || (isExcluded && isFirstWord(held, fromId)))) || (named && isDisproved(app, held, fromId, update)));
  const isOverruled = isFirst || (held !== undefined && endsLists(app, held, fromId, update));
  if (!(held?.members.includes(fromId) || isOverruled || isExcluded || ((!held || unlisted) && named))) {
    if (held && named) consultOthers(app, held, fromId, update);
    return;
  }
  if (!held && !app._mail.newGroups.take(fromId)) return;
  const founder = !held || unlisted ? founderAmong(update.groupId, update.members ?? []) : undefined;
  if (founder) update.admins = [founder]; // whoever tells of the group may name himself
  const chat = held ?? app._ensureGroupChat(update);
  if (!held) {
    app._groups.founders.set(chat.id, { id: fromId, at: Date.now() });
    askOwnDevices(app, chat);
  }
  if (!held || unlisted) {
    chat.listed = { by: fromId, isRumour: fromId !== self && !isFoundedBy(update.groupId, fromId) };
    // Who has left is let in again by whom he asked
    if (chat.listed.isRumour && !app._deletedGroups.has(chat.id)) chat.listed.heardAt = 0;
  }
  endUnsigned(app, chat, fromId);
  if (fromId === self) app._groups.founders.delete(chat.id); // whoever was quicker than the user's other device says nothing more
  let crossed = 0;
  if (update.action === 'member-left' && !unlisted) {
    if (!departureHolds(chat, fromId, body.sentAt)) return;
    // Whoever leaves may have older lists: those held lose him, and nothing else changes.
    Object.assign(update, { name: '', admins: undefined, members: chat.members.filter(id => id !== fromId) });
  } else {
    if (chat.listed?.by === fromId && isToldByOne(chat)) {
      const { setAt = 0 } = update;
      if (setAt < chat.listed.heardAt!) return;
      chat.listed.heardAt = setAt;
      Object.assign(update, { setAt: HEARSAY, changedAt: undefined });
    }
    // What this user has changed while he was out has reached nobody
    if (isLetIn(chat, self, update)) chat.changedAt = only(chat.changedAt, (_, at) => at > update.changedAt![self]!);
    if (isOverruled || isKeptOut(chat, fromId, update)) {
      const { by, ownAt = 0 } = chat.listed ?? {};
      const at = by === self ? (chat.setAt?.group ?? 0) : ownAt;
      // He may have taken this user's later lists in the same moment
      if (!isFirst && at > (update.setAt ?? 0)) crossed = at;
      if (isFirst) {
        const listed = { ...chat.listed, by: fromId, isRumour: false, heardAt: undefined };
        Object.assign(chat, { admins: [], library: ownDocuments(chat, self), listed });
      }
      if (isOverruled) delete chat.changedAt; // the dates in it are those of whoever made the lists held
      chat.setAt = { ...chat.setAt, group: 0 };
    }
    const known = tells(chat, self, fromId, update) ? { ...app._etatLegacy(chat), avatar: undefined } : undefined;
    const isNewer = takesLists(chat, fromId, update);
    // He may have left after they were made, and before they came
    update.members = update.members?.filter(id => !((chat.leftAt?.[id] ?? 0) > (update.setAt ?? Infinity)));
    if (!isNewer) return takeUp(app, chat, fromId, update, told);
    if (known) tellMissed(app, fromId, known, update);
    // The word of those who lead the group stands as it is: they may not have been told of somebody
    if (unlisted || (update.changedAt && leads(chat, fromId))) chat.changedAt = update.changedAt;
    else addUp(chat, update, true);
    // A third device of the user may have had a false group for longer than this one has been there
    if (fromId === self && update.createdAt! < sinceOf(chat)) chat.knownSince = update.createdAt;
  }
  if (unlisted && named) {
    const { members, admins = [], avatar = held.avatar } = update;
    Object.assign(held, { members, admins, avatar });
  }
  // Another device of the user knows who was removed: they write no more here either
  if (fromId === self && update.formerMembers)
    chat.formerMembers = [...new Set([...(chat.formerMembers ?? []), ...update.formerMembers])];
  const { members } = chat;
  // Nobody removes the founder: lists without him change nothing here, and his are made anew, but not without end
  const isThrownOut = isLeftOut && fromId !== self && members.includes(self);
  if (isThrownOut) Object.assign(update, { name: '', members, admins: undefined, avatar: undefined });
  app._applyGroupUpdate(chat, update, fromId);
  const added = chat.members.filter(id => !members.includes(id));
  // He left before this user made the lists that everybody has
  const isListed = update.action === 'member-left' && chat.listed?.by === self && body.sentAt! < (chat.setAt?.group ?? 0);
  if (isListed || isThrownOut || crossed) {
    chat.setAt = { ...chat.setAt, group: Math.max(crossed, chat.setAt?.group ?? 0) };
    if (isListed || app._groups.reassertions.take(chat.id)) void keepChange(app, chat).then(body => tell(app, chat, body));
    else makeLater(app, chat);
  }
  // Who has come by it has not heard what was changed last, nor whom somebody who leaves does not know that he does
  const isPartial = added.length || (update.action === 'member-left' && chat.members.some(id => !told.includes(id)));
  if (held && isPartial) tellTogether(app, chat, fromId, told);
  if (held) passDocumentsOn(app, chat, added);
  if (!held || unlisted) askOthers(app, chat, fromId, body.isSigned);
  if (update.action !== 'member-left') tellThrownOut(app, chat, fromId);
  if (isFirst) survey(app, chat); // those that were here may be the group's, and later
  app._announce('chats');
}

/**
 * Somebody may have founded a signed group of his own under the id of one without roles, and left its founder out. It ends when anybody names
 * the founder, whom the id tells, or when another device of the user has known the group for longer. He may also have signed it in the
 * founder's name: as long as nobody has borne that out, and the founder says nothing in it, his lists or those of several others end it, too.
 */
async function endsFalseState(
  app: App,
  chat: Chat,
  fromId: UserId,
  update: GroupUpdateBody,
  isSigned: unknown,
): Promise<boolean> {
  const { action, members = [], createdAt = Infinity } = update;
  if (!chat.state) return true; // it has ended meanwhile
  if (action === 'member-left' || !members.includes(fromId)) return false;
  const { owner } = chat.state;
  const isOwn = fromId === app.me!.id;
  const isKnownLonger = isOwn && createdAt < sinceOf(chat);
  const isFounders = isFoundedBy(chat.groupId!, owner);
  const founder = founderAmong(chat.groupId!, members);
  const isOthers = !isFounders && (founder || (isKnownLonger && isLedByOthers(update, chat.state)));
  if (!isOthers) {
    const denies = () => update.setAt !== HEARSAY && (fromId === owner || isDeniedBySome(app, chat, fromId));
    const isDenied = chat.isUnproven && !isSigned && (isOwn ? isKnownLonger : denies());
    if (!isDenied || (isFounders && (await isWithFounder(app, chat, fromId)))) return false;
  }
  const lists = { members: [], admins: [], roles: undefined, permissions: undefined, genesis: undefined, genesisHash: undefined };
  Object.assign(chat, nothingOf(chat), lists, { setAt: { ...chat.setAt, group: 0 } });
  if (founder) ask(app, chat, founder);
  return true;
}

/** Whether several people whom the user knows have shown that they know of no roles here: the founder may be asleep. */
function isDeniedBySome(app: App, { id: chatId }: Chat, fromId: UserId): boolean {
  const { brought } = app._groups;
  const versions = (brought.get(chatId) ?? new Map()).set(fromId, null);
  brought.set(chatId, versions);
  return [...versions.keys()].filter(id => versions.get(id) === null && app.findContact(id)?.added).length >= ENOUGH;
}

/** Makes the lists anew when whoever has others do so again and again may have stopped. */
function makeLater(app: App, chat: Chat, pause = LATER): void {
  const { telling } = app._groups;
  if (telling.has(chat.id)) return;
  const make = () => {
    telling.delete(chat.id);
    if (app.chats.get(chat.id) === chat && !chat.state) void keepChange(app, chat).then(body => tell(app, chat, body));
  };
  telling.set(chat.id, setTimeout(make, pause));
}

/** Somebody may have left the founder out for all but him: nobody would hear him any more. He makes the lists anew if he has not left. */
function tellThrownOut(app: App, chat: Chat, fromId: UserId): void {
  const founder = founderAmong(chat.groupId!, chat.formerMembers ?? []);
  // Who has come since may not have heard that he has left
  const isKnown = founder && founder !== app.me!.id && !chat.leftAt?.[founder] && !isFirstWord(chat, founder);
  if (!isKnown || !app._groups.searches.take(fromId)) return;
  const body: GroupUpdateBody = { ...app._etatLegacy(chat), avatar: undefined };
  keepFromOwnDevices(app, body);
  void app._emit(founder, T.GROUP_UPDATE, body);
}

/**
 * Somebody may have changed the group before he has heard of all that others had: when he was away for long, or had removed who did. What the
 * lists of whoever leads it undo he makes anew.
 */
function tellMissed(app: App, id: UserId, known: GroupUpdateBody, { changedAt }: GroupUpdateBody): void {
  const isMissed = ([key, at]: [string, number]) => key !== id && at > (changedAt![key] ?? 0); // others date his own coming
  if (!changedAt || !Object.entries(known.changedAt!).some(isMissed)) return;
  keepFromOwnDevices(app, known);
  void app._emit(id, T.GROUP_UPDATE, known);
}

/** Whether this user tells him: he has made the lists held, or is one of the few who do so as their author may be asleep. */
function tells(
  { listed, members }: Chat,
  self: UserId,
  fromId: UserId,
  { members: theirs = [], setAt }: Pick<GroupUpdateBody, 'members' | 'setAt'>,
): boolean {
  const others = theirs.filter(id => id !== fromId && members.includes(id)).toSorted();
  return listed?.by === self || isTeller(others, String(setAt), self);
}

/** Whether somebody has left by himself, and nobody has let him in again. */
const hasLeft = ({ leftAt = {}, backAt = {} }: Chat, id: UserId): boolean => (own(leftAt, id) ?? 0) > (own(backAt, id) ?? 0);

/** Whether the user has gone from a group, and the lists are of somebody who has not heard of it: nobody has let him in again by them. */
function isGoneFor(app: App, { groupId, changedAt }: GroupUpdateBody): boolean {
  const self = app.me!.id;
  const gone = app._deletedGroups.get(chatIdForGroup(groupId))?.changedAt?.[self];
  return gone !== undefined && changedAt !== undefined && (changedAt[self] ?? 0) <= gone;
}

/** Somebody removed may be the first to tell a new device of the group. */
function askOthers(app: App, chat: Chat, fromId: UserId, isSigned: unknown): void {
  const self = app.me!.id;
  const founder = founderAmong(chat.groupId!, chat.members);
  // The founder may be away for long. What he has changed since he wrote what waited here may have gone to another device alone.
  const isSure = fromId === self || (fromId === founder && app._mail.upToDate);
  if (!isSure && !isSigned) askOthersThan(app, chat, fromId);
  else if (founder && founder !== fromId && founder !== self) ask(app, chat, founder);
  if (isSure) return;
  // A version that follows these lists has others asked by itself: they do not answer twice at once
  const { telling } = app._groups;
  const look = () => {
    telling.delete(chat.id);
    if (app.chats.get(chat.id) === chat && !chat.state) survey(app, chat);
  };
  telling.set(chat.id, setTimeout(look, PAUSE));
}

/**
 * Whether the founder, whom the id tells, speaks to this device for the first time: whoever told it of the group may have invented its
 * lists, and their date.
 */
const isFirstWord = ({ groupId, listed }: Chat, id: UserId): boolean =>
  isFoundedBy(groupId!, id) && listed?.by !== undefined && !Object.hasOwn(listed.led ?? {}, id);

/** Whether the user has been let in since the last that he knows of: he had been removed, of which nobody tells anybody. */
const isLetIn = ({ changedAt: known = {} }: Chat, self: UserId, { changedAt = {}, members }: GroupUpdateBody): boolean =>
  members?.includes(self) === true && (changedAt[self] ?? 0) > (known[self] ?? 0);

/**
 * Somebody whom the lists do not name has the user in the group: they may be old, or false where the founder has said nothing here yet. He may
 * be asleep.
 */
function consultOthers(app: App, chat: Chat, fromId: UserId, update: GroupUpdateBody): void {
  const founder = founderAmong(update.groupId, update.members ?? []);
  const self = app.me!.id;
  if (!founder || founder === self || !(isLetIn(chat, self, update) || isFirstWord(chat, founder))) return;
  if (!app._groups.searches.take(fromId)) return;
  ask(app, chat, founder);
  askOthersThan(app, chat, founder);
}

/**
 * Whether somebody who leads the group has removed whoever made the lists held. That one may have dated them ahead, or left him out of
 * them: they do not outlive their author. A removal that is known here already is no news: somebody has let him in again since. After a long
 * absence any member tells of it: whoever leads the group may be asleep.
 */
function endsLists(app: App, chat: Chat, fromId: UserId, { formerMembers, setAt = 0, changedAt = {} }: GroupUpdateBody): boolean {
  const { by, led = {}, gone = [] } = chat.listed ?? {};
  if (by === undefined || gone.includes(by) || !formerMembers?.includes(by)) return false;
  if (leads(chat, fromId)) return setAt > (own(led, fromId) ?? 0);
  const removedAt = own(changedAt, by) ?? Infinity;
  // He may have let somebody in after it, and left
  const isNews = removedAt > (own(chat.changedAt ?? {}, by) ?? 0) || removedAt < (chat.setAt?.group ?? 0);
  const isRemoval = removedAt <= setAt; // else he has only left
  return isNews && isRemoval && chat.members.includes(fromId) && by !== app.me!.id && app._groups.mayLackNews(chat.id);
}

/**
 * Whether only a date that no right clock shows yet keeps out a new change by somebody who leads the group: a member may have dated his
 * lists ahead, and hidden them from him, or given him others that are less so.
 */
function isKeptOut(chat: Chat, fromId: UserId, { setAt = 0 }: GroupUpdateBody): boolean {
  const { by, led = {} } = chat.listed ?? {};
  const isAhead = (chat.setAt?.group ?? 0) > Date.now() + SKEW_MAX;
  return isAhead && leads(chat, fromId) && !(by && leads(chat, by)) && setAt > (own(led, fromId) ?? 0);
}

/** Whether received lists replace those held; notes whose they are. */
function takesLists(chat: Chat, fromId: UserId, { setAt, formerMembers: gone = [] }: GroupUpdateBody): boolean {
  const former = chat.setAt?.group;
  if (setAt === HEARSAY && former !== 0 && !(chat.listed?.by === fromId && isToldByOne(chat))) return false;
  if (!settingHolds(chat, 'group', setAt)) return false;
  const at = chat.setAt?.group;
  // Whoever only passes on the same ones has not made them. A date that counts for none hides nobody who has.
  if (at && (at !== former || at !== setAt))
    chat.listed = {
      ...chat.listed,
      by: fromId,
      ...(leads(chat, fromId) && { led: { ...chat.listed?.led, [fromId]: at }, gone }),
    };
  return true;
}

/**
 * Others may have changed the group at the same moment, or offline: of each member and of the name holds what was changed last. `isNewer`:
 * theirs, where nothing tells.
 */
function addUp(chat: Chat, update: GroupUpdateBody, isNewer: boolean): void {
  const { changedAt: theirs, members = chat.members, name = chat.name } = update;
  if (!theirs) return;
  const mine = chat.changedAt ?? {};
  const isLater = (key: string) => {
    const ahead = isFoundedBy(chat.groupId!, key) ? 0 : (theirs[key] ?? 0) - (mine[key] ?? 0);
    return ahead ? ahead > 0 : isNewer;
  };
  const holding = (key: string) => (isLater(key) ? { members, name } : chat);
  update.members = [...new Set([...chat.members, ...members])].filter(id => holding(id).members.includes(id));
  update.name = holding(NAME).name;
  const dates = Object.entries({ ...theirs, ...mine }).map(([key, at]) => [key, Math.max(at, theirs[key] ?? 0)] as const);
  // Somebody may have invented the others, so that nobody knows any more when he was removed
  const known = new Set([NAME, ...chat.members, ...(chat.formerMembers ?? [])]);
  const rank = (key: string) => Number(known.has(key));
  chat.changedAt = Object.fromEntries(dates.sort(([k, a], [l, b]) => rank(l) - rank(k) || b - a).slice(0, MEMBERS_MAX));
}

/** Older lists may bring what was not known here, or that this user is back: what he had changed while he was out gives way to them. */
function takeUp(app: App, chat: Chat, fromId: UserId, update: GroupUpdateBody, told: UserId[]): void {
  if (!update.changedAt) return;
  const { members, name } = chat;
  addUp(chat, update, isLetIn(chat, app.me!.id, update));
  if (String([name, members]) === String([update.name, update.members])) return;
  app._applyGroupUpdate(chat, { ...update, admins: undefined, avatar: undefined }, fromId);
  app._announce('chats');
  tellTogether(app, chat, fromId, told);
}

/**
 * Whoever made the lists held tells everybody, once for all that comes together: who has come by the one has not heard of the other. A few
 * others do so where he was not `told` himself.
 */
function tellTogether(app: App, chat: Chat, fromId: UserId, told: UserId[]): void {
  const { by = fromId } = chat.listed ?? {};
  const self = app.me!.id;
  const isDue = by === self || (!told.includes(by) && tells(chat, self, fromId, { members: told, setAt: chat.setAt?.group }));
  if (isDue) makeLater(app, chat, app._groups.reassertions.take(chat.id) ? PAUSE : LATER);
}

/** Whether someone leaves anew: a departure that comes again would remove who is back. */
function departureHolds(chat: Chat, id: UserId, at: unknown): boolean {
  if (typeof at !== 'number') return true;
  if (at <= (chat.leftAt?.[id] ?? 0)) return false;
  chat.leftAt = { ...chat.leftAt, [id]: at };
  chat.changedAt = { ...chat.changedAt, [id]: Math.max(at, (chat.changedAt?.[id] ?? 0) + 1) };
  return true;
}

/** What a peer sent, with the fields that can be used; null when there is nothing to apply. */
function updateValide(body: Received<GroupUpdateBody>, fromId: UserId): GroupUpdateBody | null {
  const { action, groupId, name, avatar, who, setAt, changedAt, createdAt } = body;
  if (action !== 'create' && action !== 'update' && action !== 'member-left') return null;
  if (!groupIdValide(groupId)) return null;
  const update: GroupUpdateBody = { kind: 'group-update', action, groupId };
  if (typeof who === 'string') update.who = who;
  if (typeof setAt === 'number') update.setAt = setAt;
  if (typeof createdAt === 'number') update.createdAt = createdAt;
  if (changedAt && update.setAt! <= Date.now() + AHEAD_MAX) {
    const last = Math.max(update.setAt! + 1, Date.now() + SKEW_MAX); // who leaves does not date the lists
    // Nobody dates his own coming: it would outlive his removal
    const counts = (key: string) => key === NAME || (key !== fromId && canonicalId(key) === key);
    const dates = Object.entries(changedAt).filter(([key, at]) => at! <= last && counts(key));
    update.changedAt = Object.fromEntries(dates.map(([key, at]) => [key, Number(at)]));
  }
  const chosen = groupNameValide(name);
  if (chosen) update.name = chosen;
  // Any other address would be fetched from whoever sent it.
  if (avatar === null || (typeof avatar === 'string' && avatar.length <= GROUP_AVATAR_MAX && avatar.startsWith('data:image/'))) {
    update.avatar = avatar;
  }
  for (const list of ['members', 'formerMembers', 'admins'] as const) {
    const given = body[list];
    if (Array.isArray(given) && given.length <= MEMBERS_MAX) update[list] = ids(given);
  }
  return update;
}

/** Each person once, whatever the spelling: whoever is removed must be gone. */
const ids = (list: unknown[]) => [...new Set(list.map(canonicalId))].filter(id => id !== null);

export function _ensureGroupChat(app: App, { groupId, name, avatar = null, members = [], admins = [] }: GroupSeed): Chat {
  const id = chatIdForGroup(groupId);
  const held = app.chats.get(id);
  if (held) return held;
  const deleted = app._deletedGroups.get(id);
  const { owner, state, genesis, genesisHash, mandate, forgotten, caps, helloEnvoyes, knownSince, library } = deleted ?? {};
  const gone = [...(deleted?.formerMembers ?? []), ...(deleted?.members ?? [])].filter(one => !members.includes(one));
  const kept: Partial<Chat> = {
    ...(owner && { owner }),
    ...(gone.length && { formerMembers: gone }),
    ...(library && { library: { ...library } }), // its own record went with the conversation, and is written anew
    ...(state && { state, genesis, genesisHash, mandate, forgotten, caps, helloEnvoyes, knownSince }),
  };
  const self = app.me!.id;
  // Somebody has written there, and he may have been removed
  if (!admins.length && members.length < 3 && !deleted)
    kept.listed = { by: members.find(one => one !== self) ?? self, isRumour: true, heardAt: 0 };
  const chat = beginChat(app, { id, type: 'group', groupId, name: name || 'Groupe', avatar, members, admins, ...kept });
  if (state) app._synchroniserDepuisEtat(chat);
  // What has changed since it was deleted may have come while this device was away
  if (deleted?.members.length && chat.members.includes(self)) survey(app, chat);
  app._announce('chats');
  return chat;
}

export function _applyGroupUpdate(app: App, chat: Chat, body: GroupUpdateBody, fromId: UserId): void {
  const { name, avatar, members, admins, who } = body;
  // Any member may rename a group and change its members; the rest is for those who lead it, once it has someone who does.
  const leading = !chat.admins?.length || leads(chat, fromId);
  const note = (id: UserId, text: string) => noteMember(app, chat, fromId, id, text);
  if (name && name !== chat.name) {
    chat.name = name;
    if (app._mail.notes.take(fromId)) app._systemMessage(chat, renamed(app, fromId, name), { silent: true });
  }
  let gone: UserId[] = [];
  if (members) {
    const added = members.filter(id => !chat.members.includes(id));
    gone = changeMembers(chat, members);
    if (leading && admins) chat.admins = admins;
    for (const id of added) if (id !== app.me!.id) note(id, joined(app, id));
    for (const id of gone) note(id, left(app, id));
  }
  if (body.action === 'member-left' && who && !gone.includes(who)) note(who, left(app, who));
  if (leading && avatar !== undefined) chat.avatar = avatar;
  void keepChat(app, chat);
}
