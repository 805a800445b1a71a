/**
 * What arrives about a group's signed state. A version that follows the one held is judged by what its signer may change there;
 * any other counts only when someone answers for it who may, and who lacks a version asks until he has it.
 */

import { manifesteVide } from '../../groups/bibliotheque.ts';
import { charterOf, hasCharter, isUnchangedSince, loweredByThen, raisedAlone } from '../../groups/charter.ts';
import {
  departuresAfter,
  genuineDepartures,
  hasLeftSince,
  isLetInAgain,
  isOnlyNoted,
  isUnawareOf,
  knowsOf,
  lastDepartures,
  openDepartures,
  possibleDepartures,
  returnedIn,
} from '../../groups/departure.ts';
import {
  adminsDe,
  appliquerEtat,
  differing,
  formeSigneeEtat,
  isState,
  isWithinRights,
  own,
  roleDe,
} from '../../groups/groupe.ts';
import { founderAmong, groupIdValide, isFoundedBy } from '../../groups/names.ts';
import {
  baseAmong,
  charteredAt,
  deposesAuthor,
  doneUntil,
  highest,
  holdsOver,
  isAdmin,
  isBesideDeparture,
  isContested,
  isDeposed,
  isMember,
  isSelfPardoned,
  isTeller,
  leaving,
  lostIn,
  loweredAt,
  mayAdd,
  only,
  prevailsOver,
  rankIn,
  reassertion,
  together,
  upheldOf,
  withoutUndone,
} from '../../groups/precedence.ts';
import type { Amends, Charter, GroupState, GroupSyncBody, RefusEtat, Standing, VerdictEtat } from '../../groups/types.ts';
import { keyThumbprint, type PublicJwk } from '../../transport/crypto.ts';
import { type ChatId, chatIdForGroup, T, type UserId } from '../../transport/protocol.ts';
import { isRecord } from '../../transport/reading.ts';
import { keepChat } from '../chats.ts';
import { MAILBOX_KEPT } from '../clocks.ts';
import { welcomeAll } from '../mail/early-actions.ts';
import type { App } from '../store.ts';
import type { Chat, GroupUpdateBody, Received } from '../types.ts';
import { followDeleted, isMistaken, tellDeparture } from './after-leaving.ts';
import { noteLoss, planAmends } from './amends.ts';
import {
  ANY,
  agree,
  answerRequest,
  anyOf,
  ask,
  askFurther,
  askHolder,
  believe,
  bringUpToDate,
  endPursuit,
  hearOfLater,
  isConfirmed,
  isDisproved,
  isDoubtful,
  isInDoubt,
  isUnheard,
  lookAnew,
  SIGNATURE_MAX,
  survey,
  WITNESSES,
} from './catching-up.ts';
import { type Correction, disprovedBy, isHearsay, isOnlyOwn, noteBringer } from './confirmation.ts';
import { attainable, climbing, correcting, examine, hasSpoken, knownFrom, object, recalled } from './founder.ts';
import { isForeign, isGenuine, isLikely, isProven, isUsurped, leadership } from './genuine.ts';
import { CARRIED_OUT, type Refused } from './group-room.ts';
import { bringAnswers, bringRequests, receiveDenial, requestFor } from './invitations.ts';
import { adding, adopt, greet, handOverLibrary, inTurn, noteSpoken, publishBehind } from './publishing.ts';

/** How far a version may be ahead: its numbers must not use up those that are left. */
const AHEAD_MAX = 10_000;
/** How far the founder may be: he climbs over what others have counted, and who was away has not seen the steps. */
const FURTHEST = 2 ** 52;
/** After a minute, what was listed with a line is known to whoever lets people in. */
const ELSEWHERE = MAILBOX_KEPT - 60_000;
/** By then what a few have told the founder has led to his next version. */
const LATER = 10_000;
/** Turns until the founder has answered who was told of a removal: that takes twice as long at most. */
const TOLD = 4;
/** By then the directory may answer, which did not a moment ago. */
const DIRECTORY_PAUSE = 10_000;
/** More than stayed when somebody left. */
const MEMBERS_MAX = 500;
/** Changes of one of two admins who have removed each other that may still come: the founder's word stands above them. */
const FOLLOWING = 10;

export async function _receiveGroupSync(app: App, fromId: UserId, body: Received<GroupSyncBody>): Promise<void> {
  if (body.kind !== 'group-sync' || !groupIdValide(body.groupId)) return;
  if (body.action === 'join-denied') return receiveDenial(app, fromId, body);
  if (body.action === 'state' && (await isMistaken(app, fromId, body))) return;
  const chat = app.chats.get(chatIdForGroup(body.groupId));
  const own = fromId === app.me!.id;
  if (!chat) {
    if (own && body.action === 'state-request') void tellDeparture(app, body.groupId, fromId);
    if (body.action === 'state') await followDeleted(app, body);
    return;
  }
  if (!own && chat.members.includes(fromId) && !chat.caps?.[fromId]) await app._marquerCapacite(chat, fromId);
  const member = own || chat.members.includes(fromId); // he may have been removed while that was stored
  switch (body.action) {
    case 'hello':
      if (body.current && !own && isOfFormer(app, chat, fromId, body.signature)) return;
      if (!member || own) return;
      if (body.current) {
        app._groups.brought.get(chat.id)?.delete(fromId); // he has it by now
        agree(app, chat, fromId);
        const { told } = app._groups;
        // His is a former application, which does not ask
        if (chat.state && isAdmin(chat.state, fromId) && told.get(chat.id) === chat.state.signature && told.delete(chat.id)) {
          bringUpToDate(app, chat, fromId);
        }
      } else answerGreeting(app, chat, fromId);
      return;
    case 'state-request':
      if (!member) return;
      if (!body.isLater) answerRequest(app, chat, fromId, body.held);
      // In doubt it is asking already
      if (body.isLater || !isInDoubt(app, chat)) hearOfLater(app, chat, fromId, body.held);
      return;
    case 'state': {
      if (isCopy(chat, body.etat)) body.etat = chat.state;
      const isFirst = own && body.isDoubted && (!chat.state || chat.isUnproven);
      if (own && (await settleGenesis(app, chat, body))) return;
      if (await settleFounder(app, chat, fromId, body.etat)) return;
      const departures = chat.state && (await departuresFrom(app, chat.state, fromId, body));
      if (departures === null) return hearLater(app, chat.id, fromId, body);
      const left = isAwaited(chat, fromId) && departures?.[fromId];
      if (left && !isBackSince(app, chat, fromId, left)) forgo(app, chat, fromId);
      await app._recevoirEtat(chat, fromId, body.etat, departures);
      if (own) noteSince(app, chat, body);
      // The user's other device was away for long itself
      if (isFirst && chat.state && !chat.isUnproven) {
        chat.returned ??= { at: Date.now(), held: chat.state };
        void keepChat(app, chat);
      }
      return;
    }
    case 'library-update':
      await app._recevoirBibliotheque(chat, fromId, body.manifest);
  }
}

/**
 * Whether a version is the one held, with the signature in other letters: anybody can write it so. As versions of their own, several people
 * would not bear each other out.
 */
function isCopy({ state }: Chat, etat: unknown): boolean {
  const isSame = state && isState(etat) && etat.version === state.version && etat.signer === state.signer;
  return isSame === true && etat.signature !== state.signature && formeSigneeEtat(etat) === formeSigneeEtat(state);
}

/**
 * Whether somebody has nothing newer than what this device held when it asked, which is another version by now: he speaks for that one, also
 * where the new one leaves him out.
 */
function isOfFormer(app: App, chat: Chat, fromId: UserId, signature: unknown): boolean {
  const isOther = typeof signature === 'string' && signature.length <= SIGNATURE_MAX && signature !== chat.state?.signature;
  if (!isOther || !isHearsay(chat)) return false;
  noteBringer(app, chat, fromId, { signature });
  return true;
}

/**
 * The founder has noted the keys of those who were there from the beginning. Any other was written by whoever let its owner in: with a false
 * one he could sign that departure, too. Who was away may not know at all of somebody who has come and gone. Null while the directory does not
 * answer: without a departure that is genuine, somebody would be let in again.
 */
async function departuresFrom(
  app: App,
  state: GroupState,
  fromId: UserId,
  { departures }: Received<GroupSyncBody & { action: 'state' }>,
): Promise<Chat['departures'] | null> {
  let isAnswered = true;
  const genuine = await genuineDepartures(state.groupId, departures, async id => {
    const known = own(state.keys, id);
    const isCertain = known !== undefined && (known === state.genesis.keys[id] || !isMember(state, id));
    if (isCertain) return known;
    const key = await app._clePubliqueDe(id, fromId);
    if (known && isSilent(app, id, key)) isAnswered = false;
    return key ? keyThumbprint(key) : known;
  });
  return isAnswered ? genuine : null;
}

/** The last version that somebody has sent is judged when the directory may answer again. */
function hearLater(app: App, chatId: ChatId, fromId: UserId, body: Received<GroupSyncBody>): void {
  const { unclear } = app._groups;
  const key = `${chatId} ${fromId}`;
  clearTimeout(unclear.get(key));
  const hear = () => {
    unclear.delete(key);
    void app._receiveGroupSync(fromId, body);
  };
  unclear.set(key, setTimeout(hear, DIRECTORY_PAUSE));
}

function answerGreeting(app: App, chat: Chat, fromId: UserId): void {
  if (greet(chat, [fromId]).length) {
    void keepChat(app, chat);
    void app._emit(fromId, T.GROUP_SYNC, { kind: 'group-sync', action: 'hello', groupId: chat.groupId! } satisfies GroupSyncBody);
  }
  if (!chat.state) app._demanderEtat(chat, fromId);
}

/** Someone speaks of a signed group as of one without a state: he lacks it, or has a newer one to send back. */
export function correctUnsigned(
  app: App,
  chat: Chat,
  fromId: UserId,
  { action, isSigned, sentAt = Date.now(), left, members }: Received<GroupUpdateBody>,
): void {
  const state = chat.state!;
  if (isSigned || fromId === app.me!.id || !(isMember(state, fromId) || isAwaited(chat, fromId))) return;
  if (action === 'member-left') {
    // He may have been let in again since. A former application does not tell when he left: not after this version.
    const departure = isStanding(left) ? left : undefined;
    const others = Array.isArray(members) ? members.slice(0, MEMBERS_MAX) : chat.members;
    const versions = app._groups.recent.get(chat.id) ?? [];
    const isOver = departure ? !isUnawareOf(state, fromId, departure, others, versions) : hasLeftBefore(chat, fromId, sentAt);
    if (isOver) return;
    if (!departure) forgo(app, chat, fromId); // he had only just come
    letLeave(app, chat, fromId, departure ?? state);
    return;
  }
  if (roleDe(state, fromId) !== 'member') bringUpToDate(app, chat, fromId);
}

const isStanding = (value: unknown): value is Required<Standing> =>
  isRecord(value) && [value.reign, value.version].every(Number.isSafeInteger);

/** Whether somebody has been let in again since he left, by what is known here: letters of several people come in any order. */
function isBackSince(app: App, { id: chatId, state }: Chat, id: UserId, left: Required<Standing>): boolean {
  const versions = [...(app._groups.recent.get(chatId) ?? []), state!];
  return versions.some(one => mayAdd(state!, one.signer) && isLetInAgain(one, id, left, versions));
}

/** Whether somebody was let in by a version beside the one held, and this device is about to add him there. */
const isAwaited = ({ amends }: Chat, id: UserId): boolean => Object.hasOwn(amends?.admitted ?? {}, id);

/** Whoever has left is not let in again by what others decided before. */
function forgo(app: App, chat: Chat, id: UserId): void {
  delete chat.amends?.admitted[id];
  chat.forgotten = [...new Set([...(chat.forgotten ?? []), id])];
  void keepChat(app, chat);
}

/** Does on an admin's device what a member's own departure could not: his version was built on an old one. */
function letLeave(app: App, chat: Chat, id: UserId, { reign = 0, version }: Standing): void {
  const left = { reign, version };
  const { lowered = {} } = chat.amends ?? {};
  // An admin who had noted it may have been quicker: that looked like a removal
  if (isOnlyNoted(id, own(lowered, id)?.reign ?? 0, app._groups.recent.get(chat.id) ?? [])) delete lowered[id];
  if (!isBackSince(app, chat, id, left)) noteLoss(app, chat, leaving(chat.state!, id, left), '');
}

/**
 * Whom a version that is not taken over has let in again since he left, or was removed, stays, and so does the role of whom an admin had only
 * demoted for a moment.
 */
function keepReturned(app: App, chat: Chat, etat: GroupState): void {
  const { lowered = {} } = chat.amends ?? {};
  const back = Object.keys(lowered).filter(id => {
    const { left, reign, role } = lowered[id]!;
    const since = loweredAt(etat, id) - reign;
    const isKnown = left
      ? knowsOf(etat, id, left, chat.members)
      : isAdmin(chat.state!, etat.signer) && (since > 0 || (since === 0 && role !== null && roleDe(etat, id) !== role));
    return isMember(etat, id) && etat.signer !== id && isKnown;
  });
  for (const id of back) delete lowered[id];
  if (back.length) void keepChat(app, chat);
}

// A version

/** Who may say how the group is ruled, as long as this device holds no version. */
function answersFor(app: App, { id: chatId, groupId, owner, admins = [], members }: Chat, id: UserId): boolean {
  if (app._groups.isFounding(chatId, id) || isFoundedBy(groupId!, id)) return true;
  return owner || admins.length ? owner === id || admins.includes(id) : members.includes(id);
}

/**
 * A moderator brings others up to date with what has been changed meanwhile that he may change himself, and anybody does where people have only
 * left. What those have decided who lead the group is believed in their own hand only. `left`: who has left by himself. `departures`: also
 * those of people who came and went meanwhile. Nobody else may be named, or he would pass for a former member when another one lets him in.
 */
function informs(
  { state: held }: Chat,
  id: UserId,
  next: GroupState,
  left: UserId[],
  departures: Chat['departures'] = {},
): boolean {
  if (!held) return false;
  const steps = next.version - held.version;
  const areDepartures = steps === held.members.filter(one => !isMember(next, one)).length;
  if (steps < 2 || !(areDepartures || roleDe(held, id) === 'moderator')) return false;
  const passing = Object.entries(next.keys).filter(([one]) => !Object.hasOwn(held.keys, one) && Object.hasOwn(departures, one));
  return isWithinRights({ ...held, keys: { ...held.keys, ...Object.fromEntries(passing) } }, next, id, left);
}

/** Where a version stands at the furthest, seen from the one held. */
const reachOf = ({ reign = 0, version }: Standing): Required<Standing> => ({
  reign: reign + AHEAD_MAX,
  version: version + AHEAD_MAX,
});
/**
 * The same of what somebody answers for who leads the group: moderators may have driven the number of its versions while this device was
 * away. It does not tell which admin was the last one. The founder (`self`) follows an admin as far as he would climb himself: whoever was
 * removed may have taken that one ahead, and nobody else can bring both together.
 */
const reachOfLeaders = (held: GroupState, self?: UserId): Required<Standing> => {
  const { reign, version } = reachOf(held);
  const reached = attainable(held);
  return { reign: held.owner === self ? Math.max(reign, reached) : reign, version: Math.max(version, reached) };
};
function isWithinReach(held: Standing, { reign = 0, version }: Standing, reach: Standing = reachOf(held)): boolean {
  return reign <= reach.reign! && version <= reach.version;
}

/** Whether others can have counted as far in the time since the group began. */
const isAttainable = (etat: GroupState): boolean => {
  const reached = Math.max(0, attainable(etat));
  return isWithinReach({ reign: reached, version: reached }, etat);
};

/**
 * The key of somebody whom a version names. The directory answers few questions a minute: nobody uses them up, with people whom he has
 * invented, for others, and least of all for the founder of the group held.
 */
async function keyOf(app: App, { state, founderKey }: Chat, id: UserId, fromId: UserId): Promise<PublicJwk | null> {
  return id === state?.owner ? (founderKey ?? app._clePubliqueDe(id)) : app._clePubliqueDe(id, fromId);
}

/** Whether the directory has not answered when it was asked for this key. Of a deleted account it says that there is none. */
const isSilent = (app: App, id: UserId, key: PublicJwk | null): boolean => !key && !app._groups.profiles.has(id);

/** What an admin himself says in a version: the founder, if nobody else is named. */
async function charterIn(app: App, chat: Chat, etat: GroupState, fromId: UserId, id = etat.owner): Promise<Charter | null> {
  const key = hasCharter(etat, id) && (await keyOf(app, chat, id, fromId));
  return key && etat.keys[id] === (await keyThumbprint(key)) ? charterOf(etat, id, key) : null;
}

/** How far the admins had counted when he last spoke there. */
const spokenIn = async (...given: Parameters<typeof charterIn>): Promise<number> => (await charterIn(...given))?.reign ?? 0;

/**
 * The version that this device was given after a long absence, when the founder has put its author lower in `etat`: this takes its place,
 * however far it counts. So does what several others hold.
 */
async function correctedBy(app: App, chat: Chat, fromId: UserId, etat: GroupState, isLed: boolean): Promise<Correction | null> {
  if (!chat.returned || chat.restored) return null; // a founder with an old archive goes by what he is reminded of
  const { learnt, held } = chat.returned;
  /** Others have changed the group since an admin last did: that shows by his word, and who leads it may be asleep. */
  const isDecided = async () => {
    if (isLed || isDeposed(chat.state!, etat)) return false;
    const { last } = await leadership(app, fromId, etat, chat.state, adminsDe(chat.state));
    return last !== null && isUnchangedSince(last, etat);
  };
  // The user may have put its author lower, who led the group until then: so he does once more, on what several others hold
  const isOverruled = async () => isOnlyOwn(chat) && isLedBy(app, { ...chat, state: held }, fromId, etat);
  const isMissed = prevailsOver(etat, chat.state!) && ((await isOverruled()) || (await isDecided()));
  // What bore out the group may have been of a founder who was away himself
  const isContradicted = learnt !== undefined && isDeposed(etat, learnt);
  const correction = isMissed || isContradicted || isHearsay(chat) ? disprovedBy(app, chat, etat) : null;
  // One who brings it is not enough, and nobody else may have been asked yet
  if (isMissed && !correction && app._groups.searches.take(fromId)) {
    const others = held.members.filter(id => ![app.me!.id, fromId, etat.signer].includes(id));
    for (const id of anyOf(others, WITNESSES)) ask(app, chat, id);
  }
  if (!learnt) return correction;
  const isLowered = etat.owner === learnt.owner && rankIn(etat, learnt.signer) < rankIn(learnt, learnt.signer);
  if (correction?.isConfirmed || !isLowered) return correction;
  const charter = await charterIn(app, chat, etat, fromId);
  const isCorrection =
    charter !== null &&
    // Else somebody removed has put him lower, in what he made of an older version of the founder's
    own(charter.roles, learnt.signer) !== roleDe(learnt, learnt.signer) &&
    charter.reign > (await spokenIn(app, chat, learnt, fromId)) &&
    (await isLikely(app, fromId, etat));
  return isCorrection ? { learnt, isConfirmed: true } : correction;
}

/**
 * Whether the founder has put somebody lower since he last spoke in the version held, which counts further. An admin's device puts that above
 * what others have changed, but not above what that one has. No other device can: there the founder's word holds against all but those whom he
 * knows to lead the group, and whom they have made admins, or they would stay until he or an admin is back.
 */
async function isOverruled(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<boolean> {
  const held = chat.state!;
  if (etat.signer !== held.owner) return isOverruledByAdmin(app, chat, fromId, etat);
  // Somebody may have left out what he has said, and send an old version again
  const spoken = Math.max(chat.spoken ?? 0, await spokenIn(app, chat, held, fromId));
  if (spoken >= (etat.reign ?? 0)) return false;
  if (isAdmin(held, app.me!.id)) return deposesAuthor(etat, held);
  const { signer } = chat.decree ?? held;
  if (loweredAt(etat, signer) <= spoken) {
    // Somebody else may bring an old one to a device that is new here and does not know what he has said
    if (fromId !== etat.signer) return false;
    // The founder may have been away when somebody was made an admin, and his own be an old one that comes late
    const { leading } = await leadership(app, fromId, held, etat, adminsDe(etat));
    if (leading.has(signer)) return false;
  }
  return !isAdmin(etat, signer) && Object.values(etat.lowered ?? {}).some(at => at > spoken);
}

/**
 * The same of another admin, who need not be there any more to put his removal above what that one has counted. He brings it himself, and
 * knows all that others who lead the group have decided: nothing of theirs is lost with the version held.
 */
async function isOverruledByAdmin(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<boolean> {
  const held = chat.state!;
  const { signer, owner } = etat;
  const leads = isAdmin(held, signer) && !isSentenced(app, chat, signer);
  if (fromId !== signer || !leads || isAdmin(held, app.me!.id) || !isDeposed(etat, chat.decree ?? held)) return false;
  /** Of somebody whose key the directory does not tell now, `held` may be right. */
  const isHeard = async (id: UserId) =>
    charteredAt(held, id) <= charteredAt(etat, id) ||
    (!(await charterIn(app, chat, held, fromId, id)) && !isSilent(app, id, await keyOf(app, chat, id, fromId)));
  return charteredAt(etat, owner) >= (chat.spoken ?? 0) && (await Promise.all(adminsDe(etat).map(isHeard))).every(Boolean);
}

/** Whether the founder speaks in the version held. */
export const isWithFounder = async (app: App, chat: Chat, fromId: UserId): Promise<boolean> =>
  isFounders(chat) || (await charterIn(app, chat, chat.state!, fromId)) !== null;

/** Whether he has brought the numbers about as far as a version has them. */
async function hasClimbed(app: App, chat: Chat, etat: GroupState, fromId: UserId): Promise<boolean> {
  const charter = await charterIn(app, chat, etat, fromId);
  return !!charter && isWithinReach(charter, etat);
}

/**
 * Whether those who lead the group answer for a version: one of them has signed it, or passes it on when admins have decided nothing in it
 * since the last of them did. Former applications do not count what their admins decide.
 */
async function isLedBy(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<boolean> {
  const held = chat.state!;
  const { signer, reign = 0 } = etat;
  // Nobody but the founder can know better than this device who was put lower.
  if (isDeposed(held, etat)) return fromId === held.owner;
  if (isAdmin(held, signer) && !isSelfPardoned(held, etat)) return true;
  const { leading, last } = await leadership(app, fromId, etat, held, adminsDe(held));
  return leading.has(signer) || (last ? own(last.roles, fromId) === 'admin' : !reign && isAdmin(held, fromId));
}

/** Since when the account has known the group, as far as this device knows. */
export const sinceOf = ({ knownSince, createdAt }: Chat): number => knownSince ?? createdAt;

/** Whether the lists of a group without roles name others than the founder of a version, who would have switched them on. */
export const isLedByOthers = ({ admins = [] }: Pick<GroupUpdateBody, 'admins'>, { owner }: GroupState): boolean =>
  admins.length > 0 && !admins.includes(owner);

/** Whether the founder himself has signed a version of the group held. */
const isFounders = ({ state, founderKey }: Chat): boolean => founderKey !== undefined || state?.signer === state?.owner;

/**
 * Somebody may found a group of his own under the id of one that he was removed from, and a new device hear of that first. Of two
 * devices of the account the one that has known its group for longer is right. Returns whether that was the question.
 */
async function settleGenesis(app: App, chat: Chat, { etat, createdAt }: Received<GroupSyncBody>): Promise<boolean> {
  if (typeof createdAt !== 'number' || !isState(etat) || etat.groupId !== chat.groupId) return false;
  if (!chat.state && createdAt > sinceOf(chat) && isLedByOthers(chat, etat)) {
    answerRequest(app, chat, app.me!.id);
    return true;
  }
  if (!isForeign(chat, etat)) return false;
  const { owner } = chat.state!;
  const isInvented = etat.owner === owner && etat.signer !== owner && isFounders(chat);
  const isRight = isInvented || isUsurped({ ...chat, state: etat }, chat.state!);
  const isWrong = chat.isUnproven || isUsurped(chat, etat);
  const since = isRight ? Number.NEGATIVE_INFINITY : isWrong ? Number.POSITIVE_INFINITY : sinceOf(chat);
  if (createdAt > since) answerRequest(app, chat, app.me!.id);
  if (createdAt >= since) return true;
  await beginAnew(app, chat, etat, app.me!.id, { knownSince: createdAt });
  return true;
}

/** A third device of the user may have had a false group for longer than this one has been there. */
function noteSince(app: App, chat: Chat, { etat, createdAt }: Received<GroupSyncBody>): void {
  if (typeof createdAt !== 'number' || createdAt >= sinceOf(chat)) return;
  if (!chat.state || !isState(etat) || isForeign(chat, etat)) return;
  chat.knownSince = createdAt;
  void keepChat(app, chat);
}

/** What a conversation loses that was another group's. */
export const nothingOf = ({ groupId }: Chat): Partial<Chat> => ({
  state: undefined,
  amends: undefined,
  setOffline: undefined,
  departures: undefined,
  mandate: undefined,
  decree: undefined,
  former: undefined,
  returned: undefined,
  spoken: undefined,
  forgotten: undefined,
  isUnproven: undefined,
  founderKey: undefined,
  library: manifesteVide(groupId),
});

/** Takes a group in the place of another one of the same id. `known`: what is certain of it. */
async function beginAnew(
  app: App,
  chat: Chat,
  etat: GroupState,
  fromId: UserId,
  known: Pick<Chat, 'knownSince' | 'isUnproven'> = {},
): Promise<void> {
  const { state } = chat;
  const key = await keyOf(app, chat, etat.signer, fromId);
  const restored = await knownFrom(app, fromId, etat);
  await inTurn(app, chat.id, async () => {
    const anew = { ...nothingOf(chat), restored, ...known };
    const isOther = app.chats.get(chat.id) !== chat || chat.state !== state; // another version was quicker
    if (isOther || !(await isGenuine({ ...chat, ...anew }, etat, key))) return;
    await adopt(app, chat, etat, { silent: true, isHeard: true, anew });
    app._groups.brought.delete(chat.id);
    afterAdoption(app, chat, fromId, undefined);
  });
}

/**
 * The same where somebody was quicker than the group itself to tell this account of it: a version of which nobody is sure gives way to that
 * of one who is, and a false founder to the one whom the group's id tells. He is asked when others name him. Returns whether that was the
 * question.
 */
async function settleFounder(app: App, chat: Chat, fromId: UserId, etat: unknown): Promise<boolean> {
  const { state, groupId, admins = [], isUnproven } = chat;
  if (!isState(etat)) return false;
  const { owner, signature } = etat;
  const isKnown = state ? state.owner === owner : admins.includes(owner);
  // Whoever has found a device of the user may have founded another one in his name
  const isDenied = fromId === owner && isForeign(chat, etat) && state!.signer === app.me!.id && !isFounders(chat);
  if (isKnown && !isUnproven && !isDenied) return false;
  if (etat.groupId !== groupId || !(isKnown || isFoundedBy(groupId, owner))) return false;
  if (isProven(app, fromId, etat)) {
    if (signature === state?.signature) believe(app, chat);
    else if (state) {
      await beginAnew(app, chat, etat, fromId);
      survey(app, chat); // for the documents, and what he may not have heard of yet
    }
  } else if (!isKnown) {
    const request: GroupSyncBody = { kind: 'group-sync', action: 'state-request', groupId };
    if (app._groups.searches.take(fromId)) void app._emit(owner, T.GROUP_SYNC, request);
  } else if (state && signature !== state.signature) return settleUnproven(app, chat, fromId, etat);
  return state !== undefined && !isKnown;
}

/**
 * Of two versions of which nobody is sure, that in which the founder has spoken last is likelier: a removed admin's brings what he said
 * before. Whoever was removed may also have shown an old one that was the group's: it gives way to what so many others bring that they would
 * have confirmed it. Returns whether that has settled it.
 */
async function settleUnproven(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<boolean> {
  const held = chat.state!;
  if (etat.signature === chat.decree?.signature) return true; // the one held was made on it
  if (held.signer === held.owner && holdsOver(held, etat)) return true; // those who bring it have missed the founder's own
  const [later, earlier] = [await spokenIn(app, chat, etat, fromId), await spokenIn(app, chat, held, fromId)];
  if (!isAttainable(etat)) return true;
  const brought = app._groups.brought.get(chat.id) ?? new Map();
  app._groups.brought.set(chat.id, brought.set(fromId, etat.signature));
  const holders = [...brought.keys()].filter(id => brought.get(id) === etat.signature);
  if (isConfirmed(app, { ...chat, state: etat, members: etat.members }, new Set(holders))) {
    await beginAnew(app, chat, etat, fromId);
    survey(app, chat); // for the documents
    return false;
  }
  if (later < earlier) return true;
  const isLikelier = later > earlier || !(await isLikely(app, held.signer, held));
  const isOwn = later > earlier && etat.owner === app.me!.id; // his own word tells him enough to ask others about it
  if (isLikelier && (isOwn || (await isLikely(app, fromId, etat)))) {
    await beginAnew(app, chat, etat, fromId, { isUnproven: true });
  } else if (holders.length === 1 && app._groups.searches.take(fromId)) {
    const others = etat.members.filter(id => ![app.me!.id, fromId].includes(id));
    for (const id of anyOf(others, WITNESSES)) ask(app, chat, id);
  }
  return false;
}

/** The version on which the one held was made. After a restart it is known when it was an admin's. */
function baseOf(app: App, { id, state, decree }: Chat): GroupState | undefined {
  return app._groups.predecessors.get(id) ?? (decree?.version === state!.version - 1 ? decree : undefined);
}

/**
 * Whether the founder hears an admin whom another one has removed, and has decided nothing since. Those two may have removed each other, and some
 * of the members follow the other one.
 */
const isUndecided = (app: App, { state }: Chat, fromId: UserId, etat: GroupState): boolean =>
  state?.owner === app.me!.id &&
  !isMember(state, fromId) &&
  isAdmin(etat, etat.signer) &&
  isDeposed(state, etat) &&
  loweredAt(state, etat.signer) > charteredAt(state, state.owner);

/**
 * Keeps for the end of the mailbox what an admin had done before anybody could hear that the user has put him lower, as that was offline, but for
 * what others have undone since. Where another one had done so as well, he may have known.
 */
async function keepDone(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<void> {
  const { state, setOffline, returned } = chat;
  const { signer } = etat;
  if (!setOffline?.above || returned || app._mail.upToDate || fromId !== signer) return;
  const { reign, version } = setOffline.above;
  const versions = [state!, ...(app._groups.recent.get(chat.id) ?? [])];
  const base = versions.find(one => (one.reign ?? 0) === reign && one.version === version);
  const self = app.me!.id;
  // Whoever has heard of the user's own decision brings his word with it
  const isHeard = versions.some(one => one.signer !== self && loweredAt(one, signer) > Math.max(reign!, charteredAt(one, self)));
  const isDone = !isAdmin(state!, signer) && base !== undefined && isAdmin(base, signer) && !isHeard;
  if (!(await isGenuine(chat, etat, await keyOf(app, chat, signer, fromId))) || chat.setOffline !== setOffline) return;
  const done = isDone ? doneUntil(etat, base, state!) : withoutUndone(setOffline, etat, state!);
  const set = only(setOffline.unset, (_field, { by }) => by === self);
  chat.setOffline = { ...setOffline, ...done, unset: { ...done.unset, ...set } };
  void keepChat(app, chat);
}

/** Whether a version was made in the same moment as the one held, by somebody who led the group until then. */
function isRival(app: App, chat: Chat, fromId: UserId, etat: GroupState): boolean {
  const { signer, version } = etat;
  if (isUndecided(app, chat, fromId, etat)) return true;
  const former = version === chat.state?.version ? baseOf(app, chat) : undefined;
  return former !== undefined && isAdmin(former, signer);
}

/**
 * Judges a version against the one on which it was made: the one held, or, when neither is an admin's, the one that this took the place
 * of. Whoever was removed or demoted in the one held would rule again by the former.
 */
async function follow(app: App, chat: Chat, etat: GroupState, key: PublicJwk | null): Promise<VerdictEtat | null> {
  const held = chat.state!;
  const { signer, version, reign } = etat;
  const former = version === held.version ? baseOf(app, chat) : undefined;
  const isEqual =
    former && held.reign === former.reign && reign === former.reign && rankIn(held, signer) === rankIn(former, signer);
  const state = isEqual ? former : held;
  if (version !== state.version + 1 || !key) return null;
  // Whoever let him in may have written a false one. The founder's is that of the group.
  const keys = signer === state.owner ? state.keys : { ...state.keys, [signer]: await keyThumbprint(key) };
  return appliquerEtat({ ...chat, state: { ...state, keys } }, etat, { cleSignataire: key });
}

/**
 * Whether an admin has removed or demoted somebody, and this device, or that of somebody who leads the group, is about to put that above the
 * version held: until then he does not go on ruling by what he had shown it alone, nor by what its author had changed without knowing of it.
 */
function isSentenced(app: App, chat: Chat, id: UserId): boolean {
  const noted = own(chat.amends?.lowered ?? {}, id);
  return !isDoubtful(app, chat) && ((noted && !noted.left) || app._groups.sentenceOn(chat, id) !== undefined);
}

/** Nobody may have carried it out: then what he changed meanwhile counts, and he does not send it again. */
function hearPardoned(app: App, { id: chatId }: Chat, fromId: UserId, etat: GroupState): void {
  const { pardons } = app._groups;
  clearTimeout(pardons.get(chatId));
  const hear = () => {
    pardons.delete(chatId);
    const chat = app.chats.get(chatId);
    if (chat?.state && (isAdmin(chat.state, etat.signer) || isUndecided(app, chat, fromId, etat)))
      void app._recevoirEtat(chat, fromId, etat);
  };
  pardons.set(chatId, setTimeout(hear, CARRIED_OUT));
}

/** `departures`: of people whom the version may lack for that reason. */
export async function _recevoirEtat(
  app: App,
  chat: Chat,
  fromId: UserId,
  etat: unknown,
  departures: Chat['departures'] = {},
): Promise<boolean> {
  const refuse = (raison: RefusEtat): false => {
    console.warn('[kelvo] état de groupe refusé', fromId, raison);
    return false;
  };
  if (!isState(etat)) return refuse('etat_invalide');
  if (etat.groupId !== chat.groupId) return refuse('autre_groupe');
  // The founder may not have switched the roles on: until he does, others found nothing under the group's id.
  const founder = chat.state
    ? undefined
    : founderAmong(etat.groupId, [...chat.members, ...etat.members, ...etat.genesis.members]);
  if (founder && founder !== etat.owner) return refuse('autre_genesis');
  noteBringer(app, chat, fromId, etat);
  app._groups.recall(chat);
  if (etat.signature === chat.state?.signature) return endPursuit(app, chat, fromId);
  if (chat.setOffline) await keepDone(app, chat, fromId, etat);
  if (chat.state && holdsOver(etat, chat.state) && isSentenced(app, chat, etat.signer)) {
    hearPardoned(app, chat, fromId, etat);
    return refuse('non_administrateur');
  }
  const self = app.me!.id;
  const judgedOn = chat.state;
  const witnesses = [fromId, etat.signer];
  const findings = await examine(app, chat, fromId, etat);
  const isLed = chat.state !== undefined && (await isLedBy(app, chat, fromId, etat));
  // Whoever has found a device of the user tells the others what he likes. What counts nothing gives way to the next change by an admin.
  const isOwn = witnesses.includes(self) && (isLed || !etat.reign || (await isLikely(app, fromId, etat)));
  const isSure = !chat.state && (isOwn || fromId !== self) && isProven(app, fromId, etat);
  const { isGood } = findings;
  const isNamed =
    !chat.state &&
    (isFoundedBy(etat.groupId, etat.owner) || chat.admins?.includes(etat.owner)) &&
    (isSure || (await isLikely(app, fromId, etat)));
  // An old id does not tell the founder, and somebody removed may have been the first to write to this device
  const isAgreed = !chat.state && !isNamed && isDisproved(app, chat, fromId, etat);
  const corrected = await correctedBy(app, chat, fromId, etat, isLed);
  if (!corrected && isHearsay(chat)) askFurther(app, chat, fromId);
  const informed = () => witnesses.some(id => informs(chat, id, etat, goneBy(chat, etat, departures), departures));
  const pardoned = () => !!chat.state && etat.signer !== self && isSelfPardoned(chat.state, etat);
  const answered = () =>
    isGood ||
    isNamed ||
    isAgreed ||
    corrected !== null ||
    isOwn ||
    (chat.state
      ? isLed
      : witnesses.includes(self) || (!isLedByOthers(chat, etat) && witnesses.some(id => answersFor(app, chat, id))));
  const vouched = () => answered() || informed();
  const listed = fromId === self || chat.members.includes(fromId);
  /** Somebody whom this account's state has deposed, or who has left in it, goes on ruling elsewhere. */
  const usurps = () =>
    !!chat.state &&
    isAdmin(chat.state, self) &&
    (isDeposed(chat.state, etat) || isBesideDeparture(chat.state, etat)) &&
    (listed || isRival(app, chat, fromId, etat));
  if (!vouched() && !usurps()) object(app, chat, fromId, etat, findings);
  // Nobody is looked up for a stranger's sake, nor asked.
  if (!vouched() && !usurps() && !(chat.state && isMember(chat.state, etat.signer))) {
    if (listed) lookFurther(app, chat, fromId, etat);
    else if (chat.state) hearFormer(app, chat, fromId, etat);
    return refuse('non_administrateur');
  }
  const key = await keyOf(app, chat, etat.signer, fromId);
  const isTaken = await inTurn(app, chat.id, async () => {
    if (app.chats.get(chat.id) !== chat) return false; // deleted meanwhile
    const held = chat.state;
    if (held !== judgedOn) return null; // its signer may have led the group only by the version that was held until now
    // Whom he has removed since may have brought him another one first, with any number.
    const restored = recalled(chat, findings);
    const isRemembered = restored !== null && isGood && (fromId !== self || isUnheard(chat));
    const isHigher = !held || prevailsOver(etat, held);
    const isCorrect = corrected !== null && corrected.learnt === chat.returned?.learnt;
    const isRemoval = held !== undefined && !isHigher && (await isOverruled(app, chat, fromId, etat));
    const isLater = isHigher || isRemembered || isCorrect || isRemoval;
    const isFounders = held && witnesses.includes(held.owner);
    const limit = isFounders
      ? { reign: FURTHEST, version: FURTHEST }
      : held && answered()
        ? reachOfLeaders(held, self)
        : undefined;
    const isNear = (held ? isWithinReach(held, etat, limit) : isAttainable(etat)) || (await hasClimbed(app, chat, etat, fromId));
    const follows = held && isLater && isNear && !pardoned() ? await follow(app, chat, etat, key) : null;
    const counts = () => isCorrect || (vouched() && !(usurps() && !isAdmin(etat, self)));
    if (follows?.ok || (isLater && isNear && counts() && (await isGenuine(chat, etat, key)))) {
      if (!isMember(etat, etat.signer)) hasLeftBefore(chat, etat.signer, etat.updatedAt);
      for (const [id, { at }] of Object.entries(departures)) if (!isMember(etat, id)) hasLeftBefore(chat, id, at);
      const { joinRequests = [] } = chat;
      const last = chat.decree ?? held;
      const isFollowed = held !== undefined && !isHigher && !isCorrect && hasSpoken(chat);
      const isCarriedOut = isRemoval && isAdmin(held, self);
      const isCarried = isFollowed || isCarriedOut; // others may have that version too
      const amends = isCarriedOut
        ? await upheldBeside(app, chat, fromId, etat)
        : isCarried
          ? reassertion(held!, held!)
          : undefined;
      const known = held ? (restored ?? chat.restored) : await knownFrom(app, fromId, etat);
      // Who came later than the roles was shown the documents held by somebody who need not be in the group, or a new device by any member
      const isShown = chat.listed?.isRumour || !etat.genesis.members.includes(self);
      const isInvented = !held && isShown && !!chat.library?.version;
      const anew = {
        ...(isInvented && { library: manifesteVide(etat.groupId) }),
        ...(known && { restored: isFollowed ? known : { ...known, decisions: undefined } }),
        departures: lastDepartures(
          etat,
          departuresAfter(etat, held, chat.departures),
          openDepartures(etat, possibleDepartures(held, departures)),
        ),
        ...(!held && !isSure && { isUnproven: true as const }),
        ...(key && etat.signer === etat.owner && { founderKey: key }),
        ...(isCorrect && { returned: { ...chat.returned!, ...corrected } }),
        ...(!isHigher && !isCorrect && (isCarriedOut || !isRemoval) && { state: undefined, amends }),
      };
      // Others follow the founder: he may have brought them the false version while he had no doubt of it
      const isPassedOn = isCorrect && !isHigher && held?.owner === self && !isHearsay(chat);
      const isOwnList = !held && chat.listed?.by === self && etat.owner !== self;
      const unheard = isOwnList ? chat.members.filter(id => !isMember(etat, id)) : [];
      const { ajoutes } = await adopt(app, chat, etat, { isHeard: true, anew });
      requestFor(chat, unheard);
      if (held) passDocumentsOn(app, chat, ajoutes, held);
      if (isFollowed) publishBehind(app, chat, correcting(chat.amends!, self, chat.restored?.decisions));
      bringAnswers(app, chat, joinRequests);
      bringRequests(app, chat, held);
      afterAdoption(app, chat, fromId, held);
      if (isInvented) survey(app, chat);
      if (last && (isHigher || isRemoval)) showLoss(app, chat, last);
      if (isCorrect || isRemoval) lookAnew(app, chat);
      if (isPassedOn) noteLoss(app, chat, reassertion(held, held), '');
      endPursuit(app, chat, fromId, true);
      return true;
    }
    if (restored && fromId === self) {
      chat.restored = restored;
      void keepChat(app, chat);
    }
    const settled =
      held !== undefined &&
      (await reconcile(app, chat, fromId, etat, key, (isLater || isRival(app, chat, fromId, etat)) && usurps(), departures));
    if (held && !isLater) {
      if (fromId === self) noteSpoken(chat, etat);
      if (!settled && tells(held, self, fromId, etat)) bringUpToDate(app, chat, fromId);
      if (!settled && !isAdmin(held, etat.signer)) hearFormer(app, chat, fromId, etat);
      else if (!settled && isUndone(etat, held) && (await isGenuine(chat, etat, key)))
        tellLater(app, chat, isContested(etat, held) ? etat.signer : held.owner, etat);
      const isMissed = chat.returned && (etat.reign ?? 0) > (chat.returned.held.reign ?? 0);
      // Of a slow mode or pins a moderator may have told each something else: that says nothing against the group
      const isOther = chat.isUnproven && differing(held, etat).some(field => field !== 'permissions' && field !== 'pins');
      return isOther || isMissed ? false : endPursuit(app, chat, fromId);
    }
    // Whoever has signed it can show that he may
    if (listed) lookFurther(app, chat, held && !vouched() && isMember(held, etat.signer) ? etat.signer : fromId, etat);
    else if (await isGenuine(chat, etat, key)) lookFurther(app, chat, etat.signer, etat);
    return refuse(follows && !follows.ok ? follows.raison : 'version_sautee');
  });
  return isTaken ?? app._recevoirEtat(chat, fromId, etat, departures);
}

/**
 * Whether this account tells someone that he acts on an old version. Not everybody does: whoever signed the one held, and, as this may be
 * the one who was to be kept out, a few whom nobody could choose beforehand.
 */
function tells(held: GroupState, self: UserId, fromId: UserId, etat: GroupState): boolean {
  const { signer, signature } = etat;
  if (held.signer === self || (held.owner === self && isDeposed(held, etat))) return true;
  if (!isMember(held, self)) return true; // somebody removed may have shown it to this account alone
  if (!isAdmin(held, signer)) return false;
  const others = held.members.filter(id => id !== held.signer && id !== fromId);
  return isTeller(others, signature!, self);
}

/**
 * Whether the version held leaves somebody where he was whom `refused` puts lower. Its author may write that he knows of it, and stay: only
 * the founder can tell whether somebody has let him.
 */
const isUndone = (refused: GroupState, held: GroupState): boolean =>
  isContested(refused, held) || (loweredAt(refused, held.signer) > 0 && rankIn(held, held.signer) > rankIn(refused, held.signer));

/**
 * Whom an admin has just removed may have given this account alone the version held: then nobody else tells that admin. Where others do, a
 * new one has come meanwhile, or he is away: he asks one after the other for it. Only one that knows what `refused` decides settles it: he
 * who was removed may go on giving this account others.
 */
function tellLater(app: App, { id, state }: Chat, admin: UserId, refused: GroupState): void {
  const { signature } = state!;
  const { telling } = app._groups;
  if (telling.has(id)) return;
  const tell = () => {
    telling.delete(id);
    const chat = app.chats.get(id);
    if (!chat?.state || (chat.state.signature !== signature && !isUndone(refused, chat.state))) return;
    app._groups.told.set(id, chat.state.signature!);
    ask(app, chat, admin, true);
  };
  telling.set(id, setTimeout(tell, LATER * (1 + Math.random())));
}

/**
 * A former member or admin has a later version, or one in which the author of the version held has been put lower. Whoever did the same to him
 * may have done so after that, and for this device alone, without a trace of him: the founder knows.
 */
function hearFormer(app: App, chat: Chat, fromId: UserId, etat: GroupState): void {
  const { owner, genesis } = chat.state!;
  const versions = [chat.state!, ...(app._groups.recent.get(chat.id) ?? [])];
  const wasThere = (id: UserId) => genesis.members.includes(id) || versions.some(({ keys }) => Object.hasOwn(keys, id));
  const isFormer = owner !== app.me!.id && wasThere(fromId) && wasThere(etat.signer);
  const isNews = holdsOver(etat, chat.state!) || isDeposed(etat, chat.state!);
  if (isFormer && isNews && app._groups.claims.take(fromId)) tellLater(app, chat, owner, etat);
}

/** What stays of the version held when the founder has removed its author: all that others have decided who lead the group. */
async function upheldBeside(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<Amends> {
  const held = chat.state!;
  const upheld = upheldOf(app._groups.noteVersion(chat.id, held), etat);
  const lowered = await loweredByThen(held, etat, id => keyOf(app, chat, id, fromId)); // also after a restart
  return together(reassertion(held, held), { ...upheld, lowered: { ...lowered, ...upheld.lowered } });
}

/** Who has left by himself before a version was made, and whom this device was to take off the lists. */
const goneBy = ({ state, amends }: Chat, { signer }: GroupState, departures: Chat['departures'] = {}): UserId[] =>
  (state?.members ?? []).filter(
    id => id === signer || own(amends?.lowered ?? {}, id)?.role === null || hasLeftSince(state!, own(departures, id)),
  );

/**
 * Whoever has undone what an admin decided, without knowing of it, is shown it by a few: that one may be away by now. So is the founder what
 * counts further than his removal, or who has missed it would bring that back.
 */
function showLoss(app: App, chat: Chat, last: GroupState): void {
  const { signer, signature, members, inviteEpoch } = chat.state!;
  const others = members.filter(id => id !== signer && id !== last.signer);
  const isAbove = (last.reign ?? 0) > (chat.state!.reign ?? 0);
  const isLost = !chat.isUnproven && (isAbove || isContested(last, chat.state!) || last.inviteEpoch > inviteEpoch);
  if (isLost && isAdmin(chat.state!, signer) && isTeller(others, signature!, app.me!.id))
    void app._envoyerEtat(chat, signer, last);
}

/**
 * Whoever let somebody in may not have had this device's last list yet. What the user has listed while he was removed himself, without
 * knowing of it, nobody has taken.
 */
export function passDocumentsOn(app: App, chat: Chat, added: UserId[], former?: GroupState): void {
  const { state, listedAt = 0, listedOffline = 0 } = chat;
  const self = app.me!.id;
  const isBack = state && former && isMember(state, self) && loweredAt(state, self) > loweredAt(former, self);
  const missed = isBack ? app._recipients(chat) : added;
  const isUnheard = Date.now() - (isBack ? listedAt : Math.max(listedOffline, listedAt - ELSEWHERE)) < MAILBOX_KEPT;
  if (missed.length && isUnheard) void handOverLibrary(app, chat, missed);
}

/**
 * Whether a first version comes from somebody else than whoever told this device of the group: that one may never answer, and nobody else
 * was asked for the documents.
 */
function isToldByOther(app: App, { id, listed, library }: Chat, fromId: UserId): boolean {
  if (library?.version) return false;
  const asked = app._groups.pursuits.get(id)?.asked;
  return asked ? !asked.has(fromId) : listed?.isRumour === true && listed.by !== fromId;
}

/** What a new version makes possible or necessary. */
function afterAdoption(app: App, chat: Chat, fromId: UserId, former: GroupState | undefined): void {
  // Only they send updates to whom they have not heard: if all greeted each other, 200 people would send 40,000 letters
  const leading = app._recipients(chat).filter(id => roleDe(chat.state, id) !== 'member');
  app._annoncerCapacite(chat, leading).catch((error: Error) => console.warn('[kelvo] groupe non salué', chat.id, error.message));
  // An admin's new device may have been given only what the last admin decided
  const isLacking = isUnheard(chat) || isAdmin(chat.state!, app.me!.id) || isToldByOther(app, chat, fromId);
  if (!former && isLacking) survey(app, chat);
  welcomeAll(app);
  planAmends(app, chat);
  const { signer } = chat.state!;
  if (former?.owner !== app.me!.id || !isAdmin(former, signer) || isMember(chat.state!, signer)) return;
  import('./documents.ts') // an admin may have told everybody but the founder what he did to them before he left
    .then(({ overrule }) => overrule(app, chat.id, signer))
    .catch(error => console.warn('[kelvo] bibliothèque non rétablie', chat.id, error));
}

/** What waits to be published stands above all that comes until then. */
const mayReassert = ({ _groups: { amending, reassertions } }: App, { id }: Chat): boolean =>
  amending.has(id) || reassertions.take(id);

/** Saves what can be saved of a refused version; returns whether a new one may follow from it. */
async function reconcile(
  app: App,
  chat: Chat,
  fromId: UserId,
  etat: GroupState,
  key: PublicJwk | null,
  usurped: boolean,
  departures: Chat['departures'] = {},
): Promise<boolean> {
  const held = chat.state!;
  const { signer } = etat;
  if (chat.isUnproven || !mayAdd(held, app.me!.id) || !(await isGenuine(chat, etat, key))) return false;
  if (usurped) {
    // After a long absence this device is the one that may be wrong: those who lead the group are asked first.
    if (isInDoubt(app, chat)) return false;
    const reached = climbing(held, etat, held.owner === app.me!.id ? undefined : AHEAD_MAX - 1);
    const above = isUndecided(app, chat, fromId, etat) ? highest({ ...held, reign: held.reign! + FOLLOWING }, reached) : reached;
    // Whoever has put him lower may have shown it to this device alone: the founder, who knows, is asked first, and may be asleep
    const isTold = ![app.me!.id, held.owner].includes(held.signer) && held.owner !== app.me!.id;
    if (isTold) tellLater(app, chat, held.owner, etat);
    return mayReassert(app, chat) && noteLoss(app, chat, { ...reassertion(etat, above), turn: isTold ? TOLD : 0 }, '');
  }
  // Whoever has been put lower without this device's knowledge may have been removed: what he decides is for those who know
  if (!isMember(held, signer) || !isWithinReach(held, etat) || isSelfPardoned(held, etat)) return false;
  if (!isMember(etat, signer)) {
    if (fromId === signer && !hasLeftBefore(chat, signer, etat.updatedAt)) {
      app._groups.noteVersion(chat.id, etat);
      // Somebody may have let him in again: this device may hear of that when it has taken him out
      chat.departures = { ...chat.departures, ...possibleDepartures(held, departures) };
      letLeave(app, chat, signer, etat);
    }
    return fromId === signer;
  }
  if (isSentenced(app, chat, signer)) return false;
  if (mayAdd(held, signer)) keepReturned(app, chat, etat);
  // Somebody who leads the group has changed it without this device's knowledge, or nobody has: what it holds is no answer to that.
  if (!isAdmin(held, signer) && (etat.reign ?? 0) > (held.reign ?? 0)) return false;
  const returned = returnedIn(etat, held, chat.departures, fromId, app._groups.recent.get(chat.id));
  if (Object.keys(returned).length && isAdmin(held, app.me!.id) && mayAdd(held, signer))
    publishBehind(app, chat, adding(returned));
  // Those who were there all the time do it, unless nobody else was
  if (isDoubtful(app, chat)) {
    const { refused } = app._groups;
    const versions = refused.get(chat.id) ?? new Map<UserId, Refused>();
    const before = versions.get(signer);
    const isBrought = fromId === signer && before?.etat.signature === etat.signature;
    refused.set(chat.id, versions.set(signer, isBrought ? before! : { fromId, etat }));
    return false;
  }
  const versions = app._groups.noteVersion(chat.id, etat);
  const made = baseAmong(versions, etat);
  const lost = lostIn(etat, held, app._groups.predecessors.get(chat.id), made);
  // Others, the user too, may have changed the group since on what somebody had shown them
  for (const one of isAdmin(held, signer) ? [held, ...versions.toReversed()] : []) {
    lost.lowered = { ...(await raisedAlone(one, etat, versions, id => keyOf(app, chat, id, fromId))), ...lost.lowered };
  }
  for (const [id, { left }] of Object.entries(lost.lowered)) {
    if (left && isBackSince(app, chat, id, left)) delete lost.lowered[id];
  }
  // A moderator can go on with it for ever: it matters to former applications alone
  const mayRise = () => (isAdmin(held, signer) ? mayReassert(app, chat) : app._groups.objections.take(`${chat.id} ${signer}`));
  if (lost.above && !mayRise()) lost.above = null;
  return noteLoss(app, chat, lost, signer);
}

/** Whether a departure is one that has been carried out already: it comes again, and would remove who is back. */
function hasLeftBefore(chat: Chat, id: UserId, at: number): boolean {
  if (at <= (chat.leftAt?.[id] ?? 0)) return true;
  chat.leftAt = { ...chat.leftAt, [id]: at };
  return false;
}

/** Asks for what a version shows to be missing here, when it can be right. */
function lookFurther(app: App, chat: Chat, fromId: UserId, etat: GroupState): void {
  const held = chat.state ?? ANY;
  const isPossible = isWithinReach(held, etat, chat.state && reachOfLeaders(chat.state)) || chat.admins?.includes(etat.signer);
  if (holdsOver(etat, held) && isPossible && !isForeign(chat, etat)) askHolder(app, chat, fromId, etat);
}
