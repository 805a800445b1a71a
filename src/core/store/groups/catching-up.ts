/**
 * Asking for what a device lacks of a group, and answering. Somebody may have changed it while the device was away for longer than the
 * mailbox keeps anything, and nothing shows it.
 */

import { contentOf } from '../../groups/bibliotheque.ts';
import { hasCharter } from '../../groups/charter.ts';
import { own, roleDe } from '../../groups/groupe.ts';
import { isFoundedBy } from '../../groups/names.ts';
import { holdsOver, isAdmin, isMember, notSetBack } from '../../groups/precedence.ts';
import type { GroupState, GroupSyncBody, Holdings, Standing } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { b64url, sha256 } from '../../transport/octets.ts';
import { type ChatId, markOf, T, type UserId } from '../../transport/protocol.ts';
import { keepChat } from '../chats.ts';
import { ARCHIVE_READ, MAILBOX_KEPT } from '../clocks.ts';
import { hearLifetimes } from '../conversation/ephemere-store.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { recallDeparture } from './after-leaving.ts';
import { noteLoss, planAmends } from './amends.ts';
import { ENOUGH, isBorneOut, isHearsay, isToldByOne, isUnconfirmed, WITHOUT_FOUNDER } from './confirmation.ts';
import type { Pursuit, Refused } from './group-room.ts';
import { dropForeign } from './library.ts';
import { handOverGroup, handOverLibrary } from './publishing.ts';

/** Every version is later. */
export const ANY: Standing = { version: 0 };
const FIRST_PAUSE = 2000;
const PAUSE_MAX = 3_600_000;
/** So many may be asked quickly whether a first version is right: others who have just come as well do not answer. */
const QUICK = 6;
const ATTEMPTS_MAX = 16;
/** People who are asked at once whether they know better than those who may have led somebody astray. */
export const WITNESSES = 8;
/** The last of them reads the question after one such time, and the founder the answer after another. */
const ANSWERED = 2 * MAILBOX_KEPT;
/** Longer than any signature, or mark. */
export const SIGNATURE_MAX = 100;
const FILES_MARK = 22;

// Answering

function holdingsOf({ state, setAt, leftAt = {}, name, members, library, restored, returned }: Chat): Holdings {
  const { reign, version, signature } = state ?? { ...ANY, signature: null };
  const { version: number = 0, entries = [], removed = [] } = library ?? {};
  const lists: Holdings['library'] = [number, entries.length, removed.length];
  return {
    reign,
    version,
    signature,
    setAt: Math.max(setAt?.group ?? 0, ...Object.values(leftAt)), // who leaves does not date the lists
    mark: state ? undefined : markOf(String([name, ...members.toSorted()]), 7),
    library: lists,
    documents: markOf(String(entries.map(({ id }) => id).toSorted()), 7),
    decided: restored ? restored.reign : returned && (returned.held.reign ?? 0),
  };
}

/** A false version may count further than the group itself, and so may its library. */
function unprovenHoldings(chat: Chat): Holdings {
  const { signature, library, documents } = holdingsOf(chat);
  return { ...ANY, signature, setAt: chat.setAt?.group, library: [0, library[1], library[2]], documents };
}

/** Somebody may have put another file under a document. He could choose its name so that a shorter mark stays the same. */
async function filesOf({ library }: Chat): Promise<string | undefined> {
  if (!library?.entries.length) return;
  return b64url(await sha256(String(library.entries.map(contentOf).toSorted()))).slice(0, FILES_MARK);
}

function holdingsValides(value: unknown): Holdings | null {
  const {
    reign = 0,
    version,
    signature,
    setAt = 0,
    mark,
    library,
    documents,
    files,
    decided,
  } = (value ?? {}) as Record<keyof Holdings, unknown>;
  const lists = Array.isArray(library) ? library.slice(0, 3) : [];
  const numbers = [reign, version, setAt, decided ?? 0, ...lists];
  if (numbers.length < 7 || !numbers.every(Number.isFinite)) return null;
  const texts = [signature ?? '', mark ?? '', documents ?? '', files ?? ''];
  if (!texts.every(text => typeof text === 'string' && text.length <= SIGNATURE_MAX)) return null;
  return { reign, version, signature, setAt, mark, library: lists, documents, files, decided } as Holdings;
}

export function answerRequest(app: App, chat: Chat, fromId: UserId, held?: unknown): void {
  const isOwn = fromId === app.me!.id;
  const known = isOwn ? null : holdingsValides(held);
  const { askers } = app._groups;
  // Whoever has just been given his first version would take an old one for the group's: from all but the founder he hears later
  const isEarly = Boolean(known?.signature) && !known!.version && chat.state?.owner !== app.me!.id && isUnconfirmed(chat);
  if (isEarly || (known?.decided !== undefined && isUnconfirmed(chat)))
    askers.set(chat.id, (askers.get(chat.id) ?? new Map()).set(fromId, known));
  if (isEarly) return;
  // Another device of the user would believe what this one doubts itself, and a founder who has forgotten something cannot judge it
  if ((chat.isUnproven && (isOwn || known?.decided !== undefined)) || !app._groups.mayAnswer(chat, fromId)) return;
  const answer = known ? handOverNews(app, chat, fromId, known) : handOver(app, chat, fromId);
  answer.catch((error: Error) => console.warn('[kelvo] état de groupe non envoyé', fromId, error.message));
}

async function handOver(app: App, chat: Chat, id: UserId): Promise<void> {
  if (chat.state) return handOverGroup(app, chat, id);
  const lists = app._etatLegacy(chat);
  // The user's other device may have been given a false class, and has known it for less long
  if (id === app.me!.id) lists.createdAt = chat.knownSince ?? chat.createdAt;
  await app._emit(id, T.GROUP_UPDATE, lists);
  await handOverLibrary(app, chat, [id]);
}

/**
 * Whether somebody who has restored an archive, or was away for long, may lack what admins have decided since, whatever he has been told:
 * that may stand far above it. Where they have decided nothing, a moderator may have given him alone a version: whoever was there all the
 * time shows him that nobody else has it.
 */
function hasMissed(chat: Chat, known: Holdings): boolean {
  const { signature, reign = 0 } = chat.state!;
  const { decided = Infinity } = known;
  return signature !== known.signature && (reign > decided || (reign === decided && !isUnconfirmed(chat)));
}

/** After the holidays hundreds of people ask on the same morning: whoever has nothing newer says so in a few bytes. */
async function handOverNews(app: App, chat: Chat, id: UserId, known: Holdings): Promise<void> {
  const { state, mandate, decree } = chat;
  const { setAt = 0, mark, library, documents } = holdingsOf(chat);
  // Who was given his first version asks whether it is the right one: only from the founder's own hand does he need it once more
  const isSame = !known.version && !!state && known.signature === state.signature && state.owner !== app.me!.id;
  // Somebody removed may have switched the roles on for him alone: nobody who knows of none bears that out
  const isInvented = !state && Boolean(known.signature);
  // Who was removed may have made the later lists that somebody holds: whoever leads the group tells him
  const isOverruled = setAt !== known.setAt && chat.formerMembers && chat.admins?.includes(app.me!.id);
  const isOther = isOverruled || (known.mark !== undefined && known.mark !== mark);
  if (state && !isSame && (holdsOver(state, known) || hasMissed(chat, known))) {
    if (mandate && state.signer === app.me!.id && holdsOver(mandate, known)) await app._envoyerEtat(chat, id, mandate);
    // In a small group nobody else may be there to bear out what has been built on an admin's own word
    if (decree && known.version && !isAdmin(state, id) && holdsOver(decree, known)) await app._envoyerEtat(chat, id, decree);
    await app._envoyerEtat(chat, id, state);
  } else if (!state && !known.version && (isInvented || !setAt || setAt > (known.setAt ?? 0) || isOther)) {
    await app._emit(id, T.GROUP_UPDATE, app._etatLegacy(chat));
  } else if (known.signature === state?.signature || !state || known.decided === undefined) {
    // Who was away for long may hold a false version: others bear it out only when they have it too
    const answer: GroupSyncBody = { kind: 'group-sync', action: 'hello', groupId: chat.groupId!, current: true };
    if (state && known.decided !== undefined) answer.signature = state.signature!;
    // The founder's word ends a search: he may have been away as long himself, and is still asking
    const isAsking = leaderOf(chat) === app.me!.id && (!state || isUnconfirmed(chat)) && app._groups.mayLackNews(chat.id);
    if (!isAsking) await app._emit(id, T.GROUP_SYNC, answer);
    if (!state && known.version) app._demanderEtat(chat, id);
  }
  // He may have been away when this device asked
  if ((!state && known.setAt! > setAt) || known.library[0] > library[0]) ask(app, chat, id);
  const isBehind = library[0] <= known.library[0];
  const isListedAlike =
    String(library.slice(1)) === String(known.library.slice(1)) &&
    documents === (known.documents ?? documents) &&
    (known.files === undefined || known.files === (await filesOf(chat)));
  if ((isSame || isBehind) && isListedAlike) return;
  // Somebody may have given him alone a list that counts further. Under its number he would take nothing but this user's own documents
  const isListed = chat.library && isBehind;
  await handOverLibrary(app, isListed ? { ...chat, library: { ...chat.library!, version: known.library[0] + 1 } } : chat, [id]);
}

/** Sends the state to a member who has shown that he holds another one. */
export function bringUpToDate(app: App, chat: Chat, id: UserId): void {
  const state = chat.state!;
  if (id === app.me!.id || !isMember(state, id) || !app._groups.mayAnswer(chat, id)) return;
  app._envoyerEtat(chat, id, state).catch((error: Error) => console.warn('[kelvo] état de groupe non envoyé', id, error.message));
}

// Asking

const isBlocked = (app: App, id: UserId): boolean => app.findContact(id)?.blocked ?? false;

/** Whether somebody is a contact of the user: others may be accounts that one person has invented. */
const isKnown = (app: App, id: UserId): boolean => app.findContact(id)?.added ?? false;

/** Whether the user hears nothing from somebody who may change the group, without roles any member: then others must say what he has changed. */
export const isDeafTo = (app: App, { state, admins = [], members }: Chat): boolean =>
  (state ? admins : members).some(id => isBlocked(app, id));

/** The founder, as far as this device knows. */
const leaderOf = ({ state, admins }: Chat): UserId | undefined => state?.owner ?? admins?.[0];

/** The members, also those whom somebody may have left out of a false version. */
const peopleOf = ({ members, returned }: Chat): UserId[] => [...new Set([...members, ...(returned?.held.members ?? [])])];

/** Whom to ask, the likeliest to answer first. */
function informants(app: App, chat: Chat, pursuit: Pursuit): UserId[] {
  const { state, admins = [] } = chat;
  const members = peopleOf(chat);
  const self = app.me!.id;
  // Only they can show that a first version is right
  const weight = chat.isUnproven ? 2 : Number(isHearsay(chat)) / 2;
  const rank = (id: UserId) => Number(app.isOnline(id)) + (isKnown(app, id) ? weight : 0);
  const byPresence = (ids: UserId[]) =>
    ids.filter(id => id !== self && !isBlocked(app, id)).toSorted((a, b) => rank(b) - rank(a));
  const leading = byPresence(admins);
  const moderators = byPresence(members.filter(id => roleDe(state, id) === 'moderator'));
  // The founder, whenever he is back, as nobody can have removed him, and until then whoever is there.
  if (pursuit.agreed) {
    const believed = isReached(pursuit, chat) ? [] : moderators; // an admin takes what others have changed from them
    const founder = leading.find(id => id === state?.owner) ?? leading[0];
    return [...new Set([...(founder ? [founder] : []), ...byPresence([...admins, ...believed, ...anyOf(members)])])];
  }
  return [leading, moderators, byPresence(members)].find(ids => ids.length) ?? [];
}

/** The account's other devices may know a group that this one first hears of: from somebody who speaks the truth, or does not. */
export function askOwnDevices(app: App, { groupId }: Chat): void {
  const request: GroupSyncBody = { kind: 'group-sync', action: 'state-request', groupId: groupId! };
  app
    ._emit(app.me!.id, T.GROUP_SYNC, request)
    .catch((error: Error) => console.warn('[kelvo] mes autres appareils non interrogés', groupId, error.message));
}

/**
 * Asks at once who is in a group of which `tellerId` alone has told this device: he may have been removed, and read what the user writes there
 * until somebody else answers. The founder may be asleep.
 */
export function askOthersThan(app: App, chat: Chat, tellerId: UserId): void {
  const search: Pursuit = { wanted: ANY, asked: new Set(), agreed: new Set(), attempts: 0 };
  const others = informants(app, chat, search).filter(id => id !== tellerId);
  for (const id of others.slice(0, 1 + ENOUGH)) ask(app, chat, id);
}

/**
 * Called before anything is read that may have waited for too long. `isNew`: the first time after an absence. What people have answered before
 * that, to a page that slept meanwhile, says nothing of what has changed since.
 */
export function _noteReturn(app: App, isNew = false): void {
  for (const chat of app.chats.values()) {
    if (isNew) forgetPursuit(app, chat.id);
    const { formerDocuments } = app._groups;
    if (isNew || !formerDocuments.has(chat.id)) formerDocuments.set(chat.id, new Set(chat.library?.entries.map(({ id }) => id)));
    const now = Date.now();
    const isNoted = chat.returned && now - chat.returned.at < MAILBOX_KEPT; // else it is of an earlier absence
    const { listed } = chat.returned ?? {};
    if (!chat.state || chat.isUnproven || isNoted) continue;
    chat.returned = { at: now, held: chat.state, listed };
    void keepChat(app, chat); // the page may be closed before anybody has answered
  }
}

export async function _catchUpGroups(app: App, unread: number): Promise<void> {
  const self = app.me!.id;
  const { pursuits, surveyed } = app._groups;
  // Nobody is told that he was removed: whoever has left the user out may have been removed himself
  const isIn = (chat: Chat) => peopleOf(chat).includes(self) || !chat.leftAt?.[self];
  const groups = [...app.chats.values()].filter(chat => chat.type === 'group' && isIn(chat));
  const isRestored = await db.kvGet<boolean>(ARCHIVE_READ, false);
  const isOld = isRestored || unread > MAILBOX_KEPT;
  if (isOld) {
    _noteReturn(app);
    app._groups.backAt = Date.now();
  }
  for (const chat of groups) {
    // What this device objected to may have been settled long ago.
    if (isOld && chat.amends?.claimant) chat.amends = { ...chat.amends, above: null, claimant: undefined };
    if (isRestored && chat.state?.owner === self) await doubt(app, chat, chat.state);
    putBack(app, chat);
    planAmends(app, chat);
    if (chat.overruledOffline) void import('./documents.ts').then(({ overruleAgain }) => overruleAgain(app, chat));
    if (chat.restored && Date.now() - chat.restored.at > ANSWERED) delete chat.restored;
    const isDoubted = (isUnheard(chat) || chat.returned || chat.lifetimes) && !surveyed.has(chat.id);
    if (!(isOld || isDoubted || isDeafTo(app, chat)) || pursuits.get(chat.id)?.agreed) continue;
    surveyed.set(chat.id, chat.members);
    if (isOld) await recallDeparture(app, chat);
    if (chat.members.length < 2) askOwnDevices(app, chat); // no copy of a question to others reaches them
    survey(app, chat);
  }
  if (isRestored) await db.kvDel(ARCHIVE_READ);
  app._groups.isBehind = false;
  for (const { id } of groups) void hearAgain(app, id);
}

/**
 * Nobody who changed the group meanwhile had heard what the user set here offline. The versions of his other devices do not show that: each
 * of them speaks for the whole account.
 */
function putBack(app: App, chat: Chat): void {
  const { setOffline, state } = chat;
  if (!setOffline || !app._mail.upToDate) return;
  delete chat.setOffline;
  const versions = state ? app._groups.noteVersion(chat.id, state) : [];
  if (state && noteLoss(app, chat, notSetBack(setOffline, versions, state), app.me!.id)) return;
  // After a long absence others may still bring what was changed meanwhile
  if (isUnconfirmed(chat)) chat.setOffline = setOffline;
  else void keepChat(app, chat);
}

/** Hears again what people have sent who may have lost their roles while this device was away. */
async function hearAgain(app: App, chatId: ChatId): Promise<void> {
  const { _groups: groups, _mail: mail } = app;
  await null; // one search may end for the next
  if (!mail.upToDate) return; // its end comes back to it, and so does that of a search
  const chat = app.chats.get(chatId);
  if (chat?.lifetimes && !groups.mayBeGone(chat, '')) hearLifetimes(app, chat);
  if (groups.mayLackNews(chatId)) return;
  groups.formerDocuments.delete(chatId);
  for (const [key, { hear }] of [...groups.doubtful].filter(([, one]) => one.chatId === chatId)) {
    groups.doubtful.delete(key);
    if (!chat) continue;
    hear(chat).catch((error: Error) => console.warn('[kelvo] message de groupe non repris', chatId, error.message));
  }
}

/** Asks several people whether they have anything newer. A search that somebody has set off takes no account of who answers it. */
export function survey(app: App, chat: Chat): void {
  const running = app._groups.pursuits.get(chat.id);
  forgetPursuit(app, chat.id);
  begin(app, chat, {
    wanted: chat.isUnproven ? ANY : (running?.wanted ?? chat.state ?? ANY),
    asked: new Set(),
    agreed: new Set(),
    attempts: 0,
  });
}

/** Until others have been heard, the founder's device does not set what it holds above their versions. */
async function doubt(app: App, chat: Chat, { reign = 0 }: GroupState): Promise<void> {
  chat.restored = isUnheard(chat) ? chat.restored : { at: Date.now(), reign };
  await keepChat(app, chat);
}

export function _demanderEtat(app: App, chat: Chat, firstId: UserId = '', wanted: Standing = chat.state ?? ANY): void {
  const { pursuits, searches } = app._groups;
  if (chat.state && firstId && firstId !== app.me!.id && !chat.members.includes(firstId)) {
    askStranger(app, chat, firstId);
    return;
  }
  const running = pursuits.get(chat.id);
  if (running && holdsOver(wanted, running.wanted)) running.wanted = wanted;
  // Whoever leads the group is not kept waiting because of what others have set off.
  if ((running && !chat.admins?.includes(firstId)) || !searches.take(firstId)) return;
  forgetPursuit(app, chat.id);
  if (!chat.state) askOwnDevices(app, chat);
  const first = firstId !== app.me!.id && chat.members.includes(firstId) ? [firstId] : [];
  const { agreed } = running ?? {};
  const asked = new Set(agreed && running!.asked);
  asked.delete(firstId);
  begin(app, chat, { wanted: running?.wanted ?? wanted, asked, agreed, attempts: 0 }, first);
}

/**
 * Somebody shows that he has a later version. To one who leads the group: it may be of an admin who was removed without his knowledge, and the
 * first who do may keep it to themselves. Or he leads the group himself, and was away when this user asked what has changed.
 */
export function hearOfLater(app: App, chat: Chat, fromId: UserId, held: unknown): void {
  const known = holdingsValides(held);
  if (!known || !chat.state || ![app.me!.id, fromId].some(id => isAdmin(chat.state!, id))) return;
  if (holdsOver(chat.state, known)) bringUpToDate(app, chat, fromId); // this device has learnt of a later one before it was told
  if (!holdsOver(known, chat.state)) return;
  askHolder(app, chat, fromId, known);
}

/** Asks for a version that somebody has: him first, also where a search goes on. */
export function askHolder(app: App, chat: Chat, id: UserId, wanted: Standing): void {
  app._demanderEtat(chat, id, wanted);
  const pursuit = app._groups.pursuits.get(chat.id);
  if (pursuit && chat.members.includes(id)) pursuit.holders = new Set([...(pursuit.holders ?? []), id]);
}

function begin(app: App, chat: Chat, pursuit: Pursuit, first?: UserId[]): void {
  if (isUnheard(chat) || isHearsay(chat)) pursuit.agreed ??= new Set();
  app._groups.pursuits.set(chat.id, pursuit);
  askNext(app, chat.id, pursuit, first);
}

/**
 * Whoever writes without being on the lists has the version that names him, if there is one, so he alone is asked when it has not come
 * by itself. The admins would have to send the group to every member to whom someone removed still writes.
 */
function askStranger(app: App, { id: chatId }: Chat, id: UserId): void {
  const { pursuits, searches } = app._groups;
  const key = `${chatId} ${id}`;
  if (pursuits.has(key) || !searches.take(id)) return;
  const timer = setTimeout(() => {
    pursuits.delete(key);
    const chat = app.chats.get(chatId);
    if (!chat || chat.members.includes(id)) return;
    void app._emit(id, T.GROUP_SYNC, { kind: 'group-sync', action: 'state-request', groupId: chat.groupId! });
  }, FIRST_PAUSE);
  pursuits.set(key, { wanted: ANY, asked: new Set(), attempts: 0, timer });
}

/** Whether the user cannot change a group that he leads until others bear out what he was told: it may take more than half of them. */
const isHeldUp = (app: App, chat: Chat): boolean => isHearsay(chat) && roleDe(chat.state, app.me!.id) !== 'member';

/** Whether somebody has been heard of since he was asked: a request waits for all others. */
const isAwake = (app: App, chatId: ChatId, { agreed }: Pursuit, id: UserId): boolean =>
  [agreed, app._groups.brought.get(chatId), app._groups.askers.get(chatId)].some(heard => heard?.has(id));

/**
 * Asks one person, and another one after a while, or each time twice as many where the user is held up. A request waits for whoever is away,
 * so nobody need be online now. `isDue`: nobody has answered meanwhile.
 */
function askNext(app: App, chatId: ChatId, pursuit: Pursuit, first: UserId[] = [], isDue = false): void {
  const chat = app.chats.get(chatId);
  if (app._groups.pursuits.get(chatId) !== pursuit) return;
  const candidates = chat ? [...first, ...(pursuit.holders ?? []), ...informants(app, chat, pursuit)] : [];
  let next = candidates.filter(id => !pursuit.asked.has(id));
  const isWide = chat !== undefined && isHeldUp(app, chat);
  const isAwaited = isWide || (chat?.restored && pursuit.timer); // a restored founder has asked several at once
  if (isAwaited && !next.length && !isDue) return; // the last ones may still answer
  clearTimeout(pursuit.timer);
  const isOver = pursuit.attempts >= ATTEMPTS_MAX;
  if (!next.length && isWide && !isOver) {
    // They may have been in doubt themselves, or have just said the same of what was held before
    next = candidates.filter(id => isAwake(app, chatId, pursuit, id));
    for (const id of next) pursuit.asked.delete(id);
  } else if (!next.length && chat && (!pursuit.agreed || isUnheard(chat))) {
    pursuit.asked.clear();
    next = candidates;
  }
  if ((!next.length && !isWide) || isOver) {
    forgetPursuit(app, chatId);
    return;
  }
  // The founder is asked first, and may be asleep: what the user writes until somebody answers goes to whoever was removed meanwhile
  const awake = next.filter(id => app.isOnline(id));
  const count = awake[0] === next[0] ? 1 : 1 + Math.min(ENOUGH, awake.length);
  const step = new Set(next.slice(0, isWide ? pursuit.asked.size + ENOUGH : count));
  for (const id of step) {
    pursuit.asked.add(id);
    ask(app, chat!, id);
  }
  const isLast = next.every(id => step.has(id)); // then they are asked again, less and less often
  const silent = isWide ? Number(isLast) * (pursuit.attempts + 1) : pursuit.attempts - (chat!.isUnproven ? QUICK : 0);
  const pause = Math.min(PAUSE_MAX, FIRST_PAUSE * 2 ** Math.max(0, silent));
  pursuit.attempts += 1;
  pursuit.timer = setTimeout(() => askNext(app, chatId, pursuit, [], true), pause);
}

/** Somebody who was asked has answered with what others have to confirm. */
export function askFurther(app: App, { id }: Chat, fromId: UserId): void {
  const pursuit = app._groups.pursuits.get(id);
  if (pursuit?.asked.has(fromId)) askNext(app, id, pursuit);
}

/** `isLater`: only tells him what this device has. */
export function ask(app: App, chat: Chat, id: UserId, isLater?: true): void {
  const held = chat.isUnproven ? unprovenHoldings(chat) : holdingsOf(chat);
  const send = async () => {
    held.files = await filesOf(chat);
    const request: GroupSyncBody = { kind: 'group-sync', action: 'state-request', groupId: chat.groupId!, held, isLater };
    await app._emit(id, T.GROUP_SYNC, request);
  };
  void send();
}

const isReached = ({ wanted }: Pursuit, { state }: Chat) => (state ? !holdsOver(wanted, state) : !wanted.version);

const isEnough = ({ agreed }: Pursuit, chat: Chat) => !agreed || agreed.size >= Math.min(ENOUGH, peopleOf(chat).length - 1);

/** Whether a search may end: the founder has answered, and was there all the time, or several whom those who were removed meanwhile cannot choose. */
const isSettled = (pursuit: Pursuit, chat: Chat) =>
  !pursuit.agreed ||
  (pursuit.agreed.has(leaderOf(chat)!) && !isUnconfirmed(chat)) ||
  pursuit.agreed.size >= Math.min(WITHOUT_FOUNDER, peopleOf(chat).length - 1);

/** Whether this is a founder's device that knows nothing but an old archive yet, or one that may have been given a false version. */
export const isUnheard = ({ restored, isUnproven }: Chat): boolean =>
  isUnproven === true || (restored !== undefined && !restored.isHeard);

/** Whether this device may lack what others know, and has not heard enough of them. */
export function isInDoubt(app: App, chat: Chat): boolean {
  const pursuit = app._groups.pursuits.get(chat.id);
  return isUnheard(chat) || (pursuit !== undefined && !isEnough(pursuit, chat));
}

/** The version that this device was given first, by whomever, is the group's. */
export function believe(app: App, chat: Chat): void {
  delete chat.isUnproven;
  app._groups.brought.delete(chat.id);
  void keepChat(app, chat);
}

/**
 * People who must have the version that a device was given first while the founder is away. Whoever has invented it may have left out all
 * others but an accomplice: in the smallest groups, whose id tells the founder, he must answer.
 */
function confirming({ groupId, state, members }: Chat, self: UserId): number {
  const { owner } = state!;
  if (owner === self) return Math.min(WITHOUT_FOUNDER, members.length - 1);
  return Math.min(WITHOUT_FOUNDER, Math.max(ENOUGH + Number(isFoundedBy(groupId!, owner)), members.length / 2));
}

/** Whether so many have it, and not only one person with accounts of which the user knows nothing. */
export function isConfirmed(app: App, chat: Chat, agreed: ReadonlySet<UserId>): boolean {
  const self = app.me!.id;
  // To a new device of the founder nobody confirms a version whom he has removed by his own word in it
  const { roles = {} } = hasCharter(chat.state!, self) ? chat.state!.charters![self]! : {};
  const isRemoved = (id: UserId) => chat.state!.owner === self && own(roles, id) === 'member';
  const known = [...agreed].filter(id => isKnown(app, id) && !isRemoved(id));
  // In a group of two there is only the other one: he may not confirm what he has made himself
  const enough = chat.members.length === 2 && chat.state!.signer === self ? 1 : ENOUGH;
  return agreed.size >= confirming(chat, self) && known.length >= enough;
}

/** Someone has nothing newer than this device, or nothing newer of its user's. */
export function agree(app: App, chat: Chat, id: UserId): void {
  const pursuit = app._groups.pursuits.get(chat.id);
  const isAsked = pursuit?.asked.has(id);
  if (isAsked) pursuit!.agreed?.add(id);
  goOn(app, chat);
  if (!pursuit || !isAsked) return;
  if (chat.isUnproven && isConfirmed(app, chat, pursuit.agreed!)) believe(app, chat);
  if (chat.restored && isUnheard(chat) && isEnough(pursuit, chat)) {
    chat.restored = { ...chat.restored, isHeard: true };
    void keepChat(app, chat);
    askOthers(app, chat, pursuit);
  }
  const isAnswered = isEnough(pursuit, chat) && isSettled(pursuit, chat);
  // Only people whom the user knows can end the doubt, and they may be asleep
  const isAwaited = isAnswered && chat.isUnproven && chat.members.filter(one => isKnown(app, one)).length >= ENOUGH;
  const isWide = isHeldUp(app, chat);
  const isOver = isAnswered && !isAwaited && !isWide && isReached(pursuit, chat);
  let isLess = false;
  // Whoever has brought the version held may have let in all who agree
  if (isOver && pursuit.agreed && chat.returned && !isUnconfirmed(chat)) {
    isLess = dropForeign(app, chat);
    delete chat.returned;
    app._groups.brought.delete(chat.id);
    void keepChat(app, chat);
  }
  if (!isDoubtful(app, chat)) void judgeAgain(app, chat);
  if (isLess) survey(app, chat);
  else if (isOver) forgetPursuit(app, chat.id);
  else if (pursuit.agreed && !isAwaited && !(isWide && pursuit.agreed.size > 1)) askNext(app, chat.id, pursuit);
}

/** Takes up what may wait for an answer: somebody has given one. */
function goOn(app: App, chat: Chat): void {
  confirm(app, chat);
  if (chat.returned) putBack(app, chat);
  answerWaiting(app, chat);
}

/** Notes that people whom the author of the version held did not choose have nothing newer. */
function confirm(app: App, chat: Chat): void {
  const { returned } = chat;
  if (!returned || returned.isConfirmed) return;
  const { held, learnt } = returned;
  const agreed = app._groups.pursuits.get(chat.id)?.agreed;
  const brought = app._groups.brought.get(chat.id);
  // Whoever has answered with another version speaks for that one
  const { signature, signer, owner } = learnt ?? held;
  // A founder who has just changed the group may be back as well, and know nothing of others' changes
  const isOwn = (id: UserId) => id === owner && id === signer;
  const says = (id: UserId) => (brought?.has(id) ? brought.get(id) === signature && !isOwn(id) : (agreed?.has(id) ?? false));
  if (!isBorneOut(app, chat, says)) return;
  chat.returned = { ...returned, isConfirmed: true };
  void keepChat(app, chat);
  planAmends(app, chat);
}

/** Others who were away for long as well may need this device's word. */
function answerWaiting(app: App, chat: Chat): void {
  const { askers } = app._groups;
  const waiting = isUnconfirmed(chat) ? [] : [...(askers.get(chat.id) ?? [])];
  if (waiting.length) askers.delete(chat.id);
  for (const [id, held] of waiting) if (chat.members.includes(id)) answerRequest(app, chat, id, held);
}

/** Whether what others have decided is not for this device to put right: it was away for long, and one of them may have been removed. */
export const isDoubtful = (app: App, chat: Chat): boolean =>
  chat.returned !== undefined && (chat.returned.learnt !== undefined || isUnconfirmed(chat) || isInDoubt(app, chat));

/**
 * Two admins may each have put the other lower. Who was removed is alone with his version: what others bring comes first, and its author's word
 * ends his.
 */
async function judgeAgain(app: App, chat: Chat): Promise<void> {
  const { refused } = app._groups;
  const versions = [...(refused.get(chat.id)?.values() ?? [])];
  refused.delete(chat.id);
  const isAlone = ({ fromId, etat }: Refused) => Number(fromId === etat.signer);
  for (const { fromId, etat } of versions.toSorted((a, b) => isAlone(a) - isAlone(b)))
    await app._recevoirEtat(chat, fromId, etat);
}

/**
 * Somebody removed may have told this device of a class of two, where nobody else can speak. It ends when two others whom the user knows name
 * him in the group, with the same version where it has any (`signature`): the first one has the rest asked.
 */
export function isDisproved(
  app: App,
  chat: Chat,
  fromId: UserId,
  { members = [], signature }: { members?: UserId[]; signature?: string | null },
): boolean {
  const isOther = (id: UserId) => isKnown(app, id) && !chat.members.includes(id);
  if (!isToldByOne(chat) || chat.members.length > 2 || !isOther(fromId) || !members.includes(app.me!.id)) return false;
  const { outsiders, searches } = app._groups;
  const speaking = (outsiders.get(chat.id) ?? new Map()).set(fromId, signature);
  outsiders.set(chat.id, speaking);
  const differing = members.filter(id => isOther(id) && !(speaking.has(id) && speaking.get(id) === signature));
  if ([...speaking.values()].filter(one => one === signature).length >= ENOUGH) return outsiders.delete(chat.id);
  if (searches.take(fromId)) for (const id of anyOf(differing, WITNESSES)) ask(app, chat, id);
  return false;
}

/** These people, or some of them, in an order that nobody can choose. */
export function anyOf(ids: readonly UserId[], count = ids.length): UserId[] {
  const order = new Map(ids.map(id => [id, Math.random()]));
  return ids.toSorted((a, b) => order.get(a)! - order.get(b)!).slice(0, count);
}

/** A restored founder also asks some of those who were members in his archive. */
function askOthers(app: App, chat: Chat, { asked }: Pursuit): void {
  const others = (app._groups.surveyed.get(chat.id) ?? chat.members).filter(id => id !== app.me!.id && !asked.has(id));
  for (const id of anyOf(others, WITNESSES)) {
    if (chat.members.includes(id)) asked.add(id); // he answers once, and not again for a while: it counts
    ask(app, chat, id);
  }
}

/** Nothing later is looked for than what is held now: it has taken the place of a false version that counted further. */
export function lookAnew(app: App, { id, state }: Chat): void {
  const pursuit = app._groups.pursuits.get(id);
  if (pursuit) pursuit.wanted = state!;
}

/** Ends the search when this device has what it looked for. `isNews`: `fromId` has brought it a later version. */
export function endPursuit(app: App, chat: Chat, fromId: UserId, isNews = false): false {
  const pursuit = app._groups.pursuits.get(chat.id);
  // Everybody may have been asked already
  if (isNews && isHeldUp(app, chat)) for (const id of pursuit?.agreed ?? []) pursuit!.asked.delete(id);
  // Any search now also finds out whether others bear the news out
  if (isNews && pursuit && (pursuit.agreed || isHearsay(chat))) pursuit.agreed = new Set();
  if (!pursuit || pursuit.agreed) agree(app, chat, fromId);
  else {
    goOn(app, chat);
    if (chat.state && isReached(pursuit, chat)) forgetPursuit(app, chat.id);
  }
  return false;
}

/** Who was asked has answered that the group has no signed state. */
export function endUnsigned(app: App, chat: Chat, fromId: UserId): void {
  if (!app._groups.pursuits.get(chat.id)?.wanted.version) agree(app, chat, fromId);
}

function forgetPursuit(app: App, chatId: ChatId): void {
  const { pursuits } = app._groups;
  clearTimeout(pursuits.get(chatId)?.timer);
  if (!pursuits.delete(chatId)) return;
  void hearAgain(app, chatId);
  if (app.outboxCount) app._flushOutbox().catch(() => {}); // what was written to the group has waited for this
}
