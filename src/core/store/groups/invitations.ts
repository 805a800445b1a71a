/** Requests to join a group: each waits on the device of whom it was sent to, for somebody who may answer it. */
import { own, peut } from '../../groups/groupe.ts';
import { parserJetonInvitation, verifierJetonInvitation } from '../../groups/invitations.ts';
import { groupIdValide } from '../../groups/names.ts';
import type { GroupState, GroupSyncBody, JoinRequest } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { canonicalId, chatIdForGroup, randomId, T, type UserId } from '../../transport/protocol.ts';
import { keepChat } from '../chats.ts';
import { refusal } from '../errors.ts';
import { ASKED, surplus } from '../mail/early-actions.ts';
import { nomDe } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat, GroupUpdateBody, Received } from '../types.ts';
import { handOverGroup } from './publishing.ts';

const REQUESTS_MAX = 20;
/** Twice the longest one. */
const TOKEN_MAX = 512;
const INVITATION_REFUSALS: Partial<Record<string, string>> = { expire: 'invitation_expiree', revoque: 'invitation_revoquee' };

type Brought = NonNullable<JoinRequest['others']>[number];

/** What each has brought of a request; what its author has sent himself comes first. */
export const broughtOf = ({ at, jeton, via, others = [] }: JoinRequest): Brought[] => [{ at, jeton, via }, ...others];
export const bringersOf = (request: JoinRequest): UserId[] => broughtOf(request).map(({ via }) => via ?? request.fromId);

/** One good invitation is enough: whoever brings a request first may bring a bad one. */
export async function requireInvitation(app: App, chat: Chat, request: JoinRequest): Promise<void> {
  if (!chat.state) return;
  // Without a link, whoever has brought the request speaks for it
  const isVouched = ({ jeton, via }: Brought) => !jeton && (!via || chat.members.includes(via));
  const checks = await Promise.allSettled(broughtOf(request).map(async one => isVouched(one) || requireGood(app, chat, one)));
  const [first] = checks;
  if (first?.status === 'rejected' && checks.every(({ status }) => status === 'rejected')) throw first.reason;
}

/** An invitation counts when it was good as the request came, has not been taken back since, and its author may still invite. */
async function requireGood(
  app: App,
  { state, groupId, members }: Pick<Chat, 'state' | 'groupId' | 'members'>,
  { jeton, at }: Brought,
): Promise<void> {
  const token = parserJetonInvitation(jeton);
  const verdict = await verifierJetonInvitation(jeton, {
    groupId: groupId!,
    signPublicJwk: token && members.includes(token.inviterId) ? await app._clePubliqueDe(token.inviterId) : null,
    epochAttendue: state?.inviteEpoch || 0,
    maintenant: at,
  });
  if (!verdict.ok) throw refusal(INVITATION_REFUSALS[verdict.raison] ?? 'invitation_invalide', 'invitation invalide');
  if (state && !peut(state, token!.inviterId, 'invite')) throw refusal('invitation_invalide', 'invitation invalide');
}

const mayApprove = ({ state }: Pick<Chat, 'state'>, id: UserId) =>
  !state || (state.members.includes(id) && peut(state, id, 'approve'));

/** The other members who may answer requests. */
export const approvers = (app: App, chat: Chat): UserId[] =>
  app._recipients(chat).filter(id => chat.state && mayApprove(chat, id));

/**
 * The user has deleted the conversation only, and whoever has a link of his may know nobody else in the group: a good one brings it back, as
 * the group's next message would.
 */
async function broughtBack(app: App, { groupId, jeton }: Received<GroupUpdateBody>): Promise<Chat | undefined> {
  const kept = app._deletedGroups.get(chatIdForGroup(groupId));
  if (!kept?.members.includes(app.me!.id) || typeof jeton !== 'string') return;
  if (!(await holds(requireGood(app, { ...kept, groupId }, { jeton, at: Date.now() })))) return;
  const { name, members, admins } = kept;
  return app._ensureGroupChat({ groupId, name, members, admins });
}

export async function _receiveJoinRequest(app: App, fromId: UserId, body: Received<GroupUpdateBody>): Promise<void> {
  if (!groupIdValide(body.groupId)) return;
  const id = chatIdForGroup(body.groupId);
  const chat = app.chats.get(id) ?? (await broughtBack(app, body));
  const passedOn = body.who !== undefined;
  const known = chat ?? app._deletedGroups.get(id);
  // By a link of somebody who has left, nobody may let him in
  if (!passedOn && known && !known.members.includes(app.me!.id) && app._groups.mayAnswer({ ...known, id }, fromId))
    return deny(app, body, fromId, [fromId]);
  if (!chat) return;
  const requester = passedOn ? canonicalId(body.who) : fromId;
  if (!requester || requester === app.me!.id) return;
  if (passedOn && !(chat.state && chat.members.includes(fromId))) {
    // Nor by a link of somebody who was removed: his device brings the answer
    const wasMember = Object.hasOwn(chat.state?.keys ?? {}, fromId) && mayApprove(chat, app.me!.id);
    const isGone = wasMember && !app._groups.mayLackNews(chat.id); // else he may have been let in again
    const { shownRequests } = app._groups; // or he would have this device write without end
    // Not in the requester's name: he may be a member who waits for an answer himself
    if (isGone && shownRequests.take(fromId) && app._groups.mayAnswer(chat, `${fromId} ${requester}`))
      await deny(app, chat, requester, [fromId]);
    return;
  }
  const isLeaving = own(chat.amends?.lowered ?? {}, requester)?.role === null;
  if (chat.members.includes(requester) && !isLeaving) {
    // He has not got what his admission brought him, or has lost it.
    if (!passedOn && chat.state && app._groups.mayAnswer(chat, requester))
      await handOverGroup(app, chat, requester, { newcomer: true });
    return;
  }
  const now = Date.now();
  const { jeton, sentAt = now } = body;
  const request: JoinRequest = {
    id: randomId('req'),
    fromId: requester,
    at: passedOn ? Math.min(now, sentAt) : now,
    jeton: typeof jeton === 'string' && jeton.length <= TOKEN_MAX ? jeton : null,
    ...(passedOn && { via: fromId }),
  };
  const waiting = (chat.joinRequests ?? []).find(one => one.fromId === requester);
  const next = waiting ? await joinedTo(app, chat, waiting, request) : request;
  if (!next) return;
  const held = chat.joinRequests ?? [];
  const tooMany = !waiting && held.length >= REQUESTS_MAX ? await surplusOf(app, chat, [request, ...held]) : null;
  const queue = chat.joinRequests ?? [];
  if (app.chats.get(chat.id) !== chat || (waiting && !queue.includes(waiting))) return; // answered meanwhile
  if (tooMany) void deny(app, chat, tooMany.fromId, bringersOf(tooMany));
  if (tooMany === request) return;
  const others = queue.filter(one => one !== tooMany);
  chat.joinRequests = waiting ? queue.map(one => (one === waiting ? next : one)) : [...others, request];
  void keepChat(app, chat);
  const isFirst = !waiting || broughtOf(waiting).every(({ via }) => via); // others may have spoken for him
  // Where all that was passed on is taken back, nobody could accept him
  const isAnew = async () =>
    app._groups.repeatedRequests.take(requester) || !(await holds(requireInvitation(app, chat, waiting!)));
  // Also from a device that may answer it: its user may be asleep, or removed by now
  if (!passedOn && (isFirst || (await isAnew()))) passOn(app, chat, request);
  if (mayApprove(chat, app.me!.id) && !waiting && app._groups.shownRequests.take(fromId)) {
    const { id: chatId, groupId = '' } = chat;
    app._announce('group-join-request', { chatId, groupId, fromId: requester, name: nomDe(app, requester) });
  }
  app._announce('chats');
}

/** A request with what somebody else has brought of it, or the same person anew: that must not spoil a good one. */
async function joinedTo(app: App, chat: Chat, waiting: JoinRequest, request: JoinRequest): Promise<JoinRequest | null> {
  const brought = broughtOf(waiting);
  const isKnown = brought.some(({ via }) => via === request.via);
  if (isKnown ? !(await holds(requireInvitation(app, chat, request))) : brought.length >= REQUESTS_MAX) return null;
  const [news] = broughtOf(request) as [Brought];
  const rest = brought.filter(({ via }) => via !== request.via);
  const [first, ...others] = request.via ? [...rest, news] : [news, ...rest];
  return { id: waiting.id, fromId: waiting.fromId, ...first!, ...(others.length && { others }) };
}

const holds = (check: Promise<unknown>): Promise<boolean> =>
  check.then(
    () => true,
    () => false,
  );

/**
 * What gives way in a full queue: whoever has no good link, before all others. Nor does any member take all places, with people whom he may
 * have invented: a request counts for that one of its bringers who has brought the fewest.
 */
async function surplusOf(app: App, chat: Chat, all: readonly JoinRequest[]): Promise<JoinRequest> {
  const isLinked = (request: JoinRequest) => holds(Promise.any(broughtOf(request).map(one => requireGood(app, chat, one))));
  const linked = await Promise.all(all.map(isLinked));
  const unlinked = all.filter((_, at) => !linked[at]);
  const requests = unlinked.length ? unlinked : all;
  const times = (id: UserId) => requests.filter(one => bringersOf(one).includes(id)).length;
  return surplus(requests, one => bringersOf(one).reduce((a, b) => (times(b) < times(a) ? b : a)));
}

/** Brings a request to those who may answer it. */
function passOn(app: App, chat: Chat, { fromId, jeton, at }: JoinRequest, recipients = approvers(app, chat)): void {
  const request = { who: fromId, jeton, sentAt: at };
  const body: GroupUpdateBody = { kind: 'group-update', action: 'join-request', groupId: chat.groupId!, ...request };
  for (const id of recipients) void app._emit(id, T.GROUP_UPDATE, body);
}

/** People who were let in while the founder switched the roles on, without his knowledge: he is asked for them. */
export function requestFor(chat: Chat, ids: readonly UserId[]): void {
  const requests = ids.map(fromId => ({ id: randomId('req'), fromId, at: Date.now(), jeton: null }));
  if (requests.length) chat.joinRequests = [...(chat.joinRequests ?? []), ...requests].slice(0, REQUESTS_MAX);
}

/** Brings the requests that wait on this device to whoever may answer them now, and could not under the former state. */
export function bringRequests(app: App, chat: Chat, former: GroupState | undefined): void {
  const fresh = approvers(app, chat).filter(id => !former || !mayApprove({ state: former }, id));
  if (fresh.length) for (const request of chat.joinRequests ?? []) if (!request.via) passOn(app, chat, request, fresh);
}

/** Tells these people that `who` is not let in. */
export async function deny(
  app: App,
  { groupId = '' }: Pick<Chat, 'groupId'>,
  who: UserId,
  recipients: Iterable<UserId>,
): Promise<void> {
  const body: GroupSyncBody = { kind: 'group-sync', action: 'join-denied', groupId, who };
  await Promise.all([...new Set(recipients)].map(id => app._emit(id, T.GROUP_SYNC, body)));
}

/** A refusal concerns whom it names; anywhere else it takes his request out of the queue. */
export async function receiveDenial(app: App, fromId: UserId, { groupId, who }: Received<GroupSyncBody>): Promise<void> {
  const self = app.me!.id;
  const own = fromId === self;
  if (who === undefined || canonicalId(who) === self) {
    // Another device of the account may have asked
    const asked = own ? [] : await db.kvGet<UserId[]>(ASKED + groupId, [fromId]);
    if (asked.includes(fromId) && app._groups.denials.take(fromId)) app._announce('group-join-denied', { groupId });
    return;
  }
  const chat = app.chats.get(chatIdForGroup(groupId));
  const request = chat?.joinRequests?.find(one => one.fromId === canonicalId(who));
  if (!chat || !request) return;
  const isBringer = bringersOf(request).every(id => id === fromId); // who leaves takes back what came by his links
  if (!(own || (chat.state && chat.members.includes(fromId) && (isBringer || mayApprove(chat, fromId))))) return;
  // He may have been removed longer ago than the mailbox tells, unless he is the founder
  if (!own && !isBringer && fromId !== chat.state!.owner && app._groups.mayLackNews(chat.id)) {
    const refused = request.fromId;
    const hear = async ({ joinRequests }: Chat) => {
      if (joinRequests?.includes(request)) await receiveDenial(app, fromId, { groupId, who: refused }); // he may have asked anew
    };
    app._groups.doubtful.set(`${chat.id} ${fromId} ${refused}`, { chatId: chat.id, hear });
    return;
  }
  chat.joinRequests = chat.joinRequests!.filter(one => one !== request);
  await keepChat(app, chat);
  app._announce('chats', { chatId: chat.id });
  if (!own && !request.via) await deny(app, chat, request.fromId, [request.fromId]);
}

/** Brings the group to those of its new members who had asked this device: they may know nobody else. */
export function bringAnswers(app: App, chat: Chat, requests: readonly JoinRequest[]): void {
  for (const { fromId, via } of requests) {
    if (via || !chat.members.includes(fromId)) continue;
    handOverGroup(app, chat, fromId, { newcomer: true }).catch((error: Error) =>
      console.warn('[kelvo] groupe non transmis', fromId, error.message),
    );
  }
}
