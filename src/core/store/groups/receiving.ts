/**
 * What arrives about a group's signed state. A version that follows the one held is judged by what its signer may change there;
 * any other counts only when someone answers for it who may, and who lacks a version asks until he has it.
 */
import {
  appliquerEtat,
  canonicalJson,
  empreinteGenesis,
  permissionsDe,
  peut,
  roleDe,
  validerEtat,
  verifierEtat,
} from '../../groups/groupe.ts';
import { groupIdValide } from '../../groups/names.ts';
import type { GroupState, GroupSyncBody, RefusEtat } from '../../groups/types.ts';
import { keyThumbprint, type PublicJwk } from '../../transport/crypto.ts';
import { type ChatId, chatIdForGroup, T, type UserId } from '../../transport/protocol.ts';
import { keepChat } from '../chats.ts';
import { welcome } from '../mail/early-actions.ts';
import type { App } from '../store.ts';
import type { Chat, GroupUpdateBody } from '../types.ts';
import type { Pursuit } from './group-room.ts';
import { bringAnswers, bringRequests, receiveDenial } from './invitations.ts';
import { adding, adopt, greet, handOverGroup, handOverLibrary, inTurn, publishBehind, removing } from './publishing.ts';

/** How far a version may be ahead: its number must not use up those that are left. */
const AHEAD_MAX = 10_000;
/** How long whoever made a conversation on this device may also say how it is ruled. */
const FOUNDING = 60_000;
const FIRST_PAUSE = 2000;
const PAUSE_MAX = 3_600_000;
const ATTEMPTS_MAX = 16;

const isMember = (state: GroupState, id: UserId) => state.members.includes(id);
const isAdmin = (state: GroupState, id: UserId) => isMember(state, id) && roleDe(state, id) === 'admin';
const mayAdd = (state: GroupState, id: UserId) =>
  isMember(state, id) && (peut(state, id, 'approve') || peut(state, id, 'addMembers'));

export async function _receiveGroupSync(app: App, fromId: UserId, body: GroupSyncBody): Promise<void> {
  if (body.kind !== 'group-sync' || !groupIdValide(body.groupId)) return;
  if (body.action === 'join-denied') return receiveDenial(app, fromId, body);
  const chat = app.chats.get(chatIdForGroup(body.groupId));
  if (!chat) return;
  const own = fromId === app.me!.id;
  const member = own || chat.members.includes(fromId);
  if (member && !own && !chat.caps?.[fromId]) await app._marquerCapacite(chat, fromId);
  switch (body.action) {
    case 'hello':
      if (member && !own) answerGreeting(app, chat, fromId);
      return;
    case 'state-request':
      if (member) answerRequest(app, chat, fromId);
      return;
    case 'state':
      await app._recevoirEtat(chat, fromId, body.etat);
      return;
    case 'library-update':
      await app._recevoirBibliotheque(chat, fromId, body.manifest);
  }
}

function answerGreeting(app: App, chat: Chat, fromId: UserId): void {
  if (greet(chat, [fromId]).length) {
    void keepChat(app, chat);
    void app._emit(fromId, T.GROUP_SYNC, { kind: 'group-sync', action: 'hello', groupId: chat.groupId! } satisfies GroupSyncBody);
  }
  if (!chat.state) app._demanderEtat(chat, fromId);
}

async function handOverUnsigned(app: App, chat: Chat, memberId: UserId): Promise<void> {
  await app._emit(memberId, T.GROUP_UPDATE, app._etatLegacy(chat));
  await handOverLibrary(app, chat, [memberId]);
}

function answerRequest(app: App, chat: Chat, fromId: UserId): void {
  if (!app._groups.mayAnswer(chat, fromId)) return;
  const answer = chat.state ? handOverGroup(app, chat, fromId) : handOverUnsigned(app, chat, fromId);
  answer.catch((error: Error) => console.warn('[kelvo] état de groupe non envoyé', fromId, error.message));
}

/** Someone speaks of a signed group as of one without a state: he lacks it, or has a newer one to send back. */
export function correctUnsigned(app: App, chat: Chat, fromId: UserId, { action, sentAt = Date.now() }: GroupUpdateBody): void {
  const state = chat.state!;
  if (fromId === app.me!.id || !isMember(state, fromId)) return;
  if (action === 'member-left') {
    if (!hasLeftBefore(chat, fromId, sentAt)) letLeave(app, chat, fromId);
    return;
  }
  if (roleDe(state, fromId) !== 'member') bringUpToDate(app, chat, fromId);
}

/** Sends the state to a member who has shown that he holds another one. */
function bringUpToDate(app: App, chat: Chat, id: UserId): void {
  const state = chat.state!;
  if (id === app.me!.id || !isMember(state, id) || !app._groups.mayAnswer(chat, id)) return;
  app._envoyerEtat(chat, id, state).catch((error: Error) => console.warn('[kelvo] état de groupe non envoyé', id, error.message));
}

/** Does on an admin's device what a member's own departure could not: his version was built on an old one. */
function letLeave(app: App, chat: Chat, id: UserId): void {
  const self = app.me!.id;
  if (id !== chat.state!.owner && isAdmin(chat.state!, self))
    publishBehind(app, chat, removing(id), { capacite: 'removeMembers' });
}

// A version

/** Who may say how the group is ruled, where the version itself cannot be checked against its predecessor. */
function answersFor(app: App, { id: chatId, state, owner, admins = [], members }: Chat, id: UserId): boolean {
  if (id === app.me!.id) return true;
  if (state) return isAdmin(state, id);
  const founder = app._groups.founders.get(chatId);
  if (founder?.id === id && Date.now() - founder.at < FOUNDING) return true;
  return owner || admins.length ? owner === id || admins.includes(id) : members.includes(id);
}

const RANK = { member: 0, moderator: 1, admin: 2 };

/**
 * A moderator brings the group's only admin up to date, as nobody else could, with a version that gives no one a right. Whom he
 * may not have removed is added again.
 */
function informsAdmin(app: App, { state: held }: Chat, id: UserId, next: GroupState): boolean {
  const self = app.me!.id;
  if (!held || !isAdmin(held, self) || held.members.some(member => member !== self && isAdmin(held, member))) return false;
  if (!isMember(held, id) || roleDe(held, id) !== 'moderator' || next.version < held.version + 2) return false;
  const rules = (state: GroupState) => canonicalJson({ ...permissionsDe(state), slowModeSeconds: 0 });
  const rankIn = (state: GroupState, member: UserId) => (isMember(state, member) ? RANK[roleDe(state, member)] : 0);
  return rules(held) === rules(next) && next.members.every(member => rankIn(next, member) <= rankIn(held, member));
}

/** Whether a version is what it says: of this group, signed by the person it names, with a number and keys that can be right. */
async function isGenuine(app: App, { state, genesis }: Chat, etat: GroupState, key: PublicJwk | null): Promise<boolean> {
  const { signer, owner, keys, version } = etat;
  if (!key || !(await verifierEtat(etat, key)) || keys[signer] !== (await keyThumbprint(key))) return false;
  if (!etat.genesis.keys || keys[owner] !== etat.genesis.keys[owner]) return false;
  if (!state) return true;
  if (version > state.version + AHEAD_MAX || empreinteGenesis(genesis) !== empreinteGenesis(etat.genesis)) return false;
  // Someone may have gone and come back with another key: then it is the one that everybody can look up.
  for (const id of state.members) {
    if (isMember(etat, id) && keys[id] !== state.keys[id] && keys[id] !== (await app._empreinteDe(id))) return false;
  }
  return true;
}

export async function _recevoirEtat(app: App, chat: Chat, fromId: UserId, etat: GroupState): Promise<boolean> {
  const refuse = (raison: RefusEtat): false => {
    console.warn('[kelvo] état de groupe refusé', fromId, raison);
    return false;
  };
  if (validerEtat(etat).length) return refuse('etat_invalide');
  if (etat.groupId !== chat.groupId) return refuse('autre_groupe');
  if (etat.signature === chat.state?.signature) return endPursuit(app, chat);
  const witnesses = [fromId, etat.signer];
  const informed = () => witnesses.some(id => informsAdmin(app, chat, id, etat));
  const vouched = () => witnesses.some(id => answersFor(app, chat, id)) || informed();
  const listed = fromId === app.me!.id || chat.members.includes(fromId);
  // Nobody is looked up for a stranger's sake, nor asked.
  if (!vouched() && !(chat.state && isMember(chat.state, etat.signer))) {
    if (listed) lookFurther(app, chat, fromId, etat);
    return refuse('non_administrateur');
  }
  const key = await app._clePubliqueDe(etat.signer);
  return inTurn(app, chat.id, async () => {
    if (app.chats.get(chat.id) !== chat) return false; // deleted meanwhile
    const held = chat.state;
    const ahead = etat.version - (held?.version ?? 0);
    const follows = held && ahead === 1 ? await appliquerEtat(chat, etat, { cleSignataire: key }) : null;
    if (follows?.ok || (ahead > 0 && vouched() && (await isGenuine(app, chat, etat, key)))) {
      const thrownOut = !follows?.ok && held && !witnesses.some(id => answersFor(app, chat, id)) ? unexplained(chat, etat) : {};
      if (!isMember(etat, etat.signer)) hasLeftBefore(chat, etat.signer, etat.updatedAt);
      const { joinRequests = [] } = chat;
      await adopt(app, chat, etat);
      bringAnswers(app, chat, joinRequests);
      bringRequests(app, chat, held);
      afterAdoption(app, chat, held);
      if (Object.keys(thrownOut).length) publishBehind(app, chat, adding(thrownOut));
      endPursuit(app, chat);
      return true;
    }
    const settled = held !== undefined && (await concerns(app, chat, fromId, etat, key)) && reconcile(app, chat, fromId, etat);
    // One account tells him who acts on an old version, not everybody.
    if (held && ahead < 0 && !settled && held.signer === app.me!.id) bringUpToDate(app, chat, fromId);
    if (ahead <= 0) return endPursuit(app, chat);
    if (listed) lookFurther(app, chat, fromId, etat);
    else if (await isGenuine(app, chat, etat, key)) lookFurther(app, chat, etat.signer, etat);
    return refuse(follows && !follows.ok ? follows.raison : 'version_sautee');
  });
}

/** Those, with their keys, who are missing in a version and have not said themselves that they leave. */
function unexplained({ state, leftAt }: Chat, etat: GroupState): Record<UserId, string> {
  const gone = state!.members.filter(id => !isMember(etat, id) && !leftAt?.[id]);
  return Object.fromEntries(gone.map(id => [id, state!.keys[id]!]));
}

/** What a new version makes possible or necessary. */
function afterAdoption(app: App, chat: Chat, former: GroupState | undefined): void {
  const state = chat.state!;
  const self = app.me!.id;
  if (!former) {
    app._annoncerCapacite(chat).catch((error: Error) => console.warn('[kelvo] groupe non salué', chat.id, error.message));
  }
  void welcome(app).catch(error => console.warn('[kelvo] nouveaux membres non accueillis', error));
  // It came in the place of an own one: whom its author did not know of is added again.
  if (former?.signer === self && mayAdd(state, self)) addAgain(app, chat, former);
}

/** Nobody's key ever leaves the table, so whoever has none in a version was unknown to its author. */
function addAgain(app: App, chat: Chat, other: GroupState, above = 0): boolean {
  const unknown = other.members.filter(id => !Object.hasOwn(chat.state!.keys, id));
  if (!unknown.length) return false;
  const keys = Object.fromEntries(unknown.map(id => [id, other.keys[id]!]));
  publishBehind(app, chat, adding(keys), { above });
  return true;
}

/** Whether a refused version is a member's, who acted on another one than this device, and it is for this account to answer. */
async function concerns(app: App, chat: Chat, fromId: UserId, etat: GroupState, key: PublicJwk | null): Promise<boolean> {
  const held = chat.state!;
  const { signer } = etat;
  if (signer === app.me!.id || !isMember(held, signer) || held.keys[signer] !== etat.keys[signer]) return false;
  return (held.signer === app.me!.id || (fromId === signer && !isMember(etat, signer))) && isGenuine(app, chat, etat, key);
}

/** Saves what can be saved of such a version; returns whether a new one follows from it. */
function reconcile(app: App, chat: Chat, fromId: UserId, etat: GroupState): boolean {
  const held = chat.state!;
  const self = app.me!.id;
  const { signer, version } = etat;
  if (fromId === signer && !isMember(etat, signer)) {
    if (!hasLeftBefore(chat, signer, etat.updatedAt)) letLeave(app, chat, signer);
    return true;
  }
  const above = isAdmin(held, self) ? version : 0;
  return mayAdd(held, signer) && mayAdd(held, self) && addAgain(app, chat, etat, above);
}

/** Whether a departure is one that has been carried out already: it comes again, and would remove who is back. */
function hasLeftBefore(chat: Chat, id: UserId, at: number): boolean {
  if (at <= (chat.leftAt?.[id] ?? 0)) return true;
  chat.leftAt = { ...chat.leftAt, [id]: at };
  return false;
}

// Catching up

/** Asks for what a version shows to be missing here, when it can be right. */
function lookFurther(app: App, chat: Chat, fromId: UserId, { version }: GroupState): void {
  const held = chat.state?.version ?? 0;
  if (version > held && version <= held + AHEAD_MAX) _demanderEtat(app, chat, fromId, version);
}

/** Whom to ask, the likeliest to answer first. */
function informants(app: App, { state, admins = [], members }: Chat): UserId[] {
  const self = app.me!.id;
  const others = (ids: UserId[]) => ids.filter(id => id !== self);
  const leading = others(admins);
  const moderators = others(members.filter(id => roleDe(state, id) === 'moderator'));
  const known = [leading, moderators, others(members)].find(ids => ids.length) ?? [];
  return known.toSorted((a, b) => Number(app.isOnline(b)) - Number(app.isOnline(a)));
}

export function _demanderEtat(app: App, chat: Chat, firstId: UserId = '', wanted = chat.state?.version ?? 0): void {
  const { pursuits, searches } = app._groups;
  if (chat.state && firstId && firstId !== app.me!.id && !chat.members.includes(firstId)) {
    askStranger(app, chat, firstId);
    return;
  }
  const running = pursuits.get(chat.id);
  if (running) running.wanted = Math.max(running.wanted, wanted);
  // Whoever leads the group is not kept waiting because of what others have set off.
  if ((running && !chat.admins?.includes(firstId)) || !searches.take(firstId)) return;
  forgetPursuit(app, chat.id);
  const pursuit: Pursuit = { wanted: running?.wanted ?? wanted, asked: new Set(), attempts: 0 };
  pursuits.set(chat.id, pursuit);
  const first = firstId !== app.me!.id && chat.members.includes(firstId) ? [firstId] : [];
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
  pursuits.set(key, { wanted: 0, asked: new Set(), attempts: 0, timer });
}

/** Asks one person, and another one after a while. A request waits for whoever is away, so nobody need be online now. */
function askNext(app: App, chatId: ChatId, pursuit: Pursuit, first: UserId[] = []): void {
  const { pursuits } = app._groups;
  const chat = app.chats.get(chatId);
  if (pursuits.get(chatId) !== pursuit) return;
  const candidates = chat ? [...first, ...informants(app, chat)] : [];
  let next = candidates.find(id => !pursuit.asked.has(id));
  if (!next) {
    pursuit.asked.clear();
    next = candidates[0];
  }
  if (!next || pursuit.attempts >= ATTEMPTS_MAX) {
    forgetPursuit(app, chatId);
    return;
  }
  pursuit.asked.add(next);
  const request: GroupSyncBody = { kind: 'group-sync', action: 'state-request', groupId: chat!.groupId! };
  void app._emit(next, T.GROUP_SYNC, request);
  const pause = Math.min(PAUSE_MAX, FIRST_PAUSE * 2 ** pursuit.attempts);
  pursuit.attempts += 1;
  pursuit.timer = setTimeout(() => askNext(app, chatId, pursuit), pause);
}

/** Ends the search when this device has what it looked for. */
function endPursuit(app: App, chat: Chat): false {
  const pursuit = app._groups.pursuits.get(chat.id);
  if (pursuit && chat.state && chat.state.version >= pursuit.wanted) forgetPursuit(app, chat.id);
  return false;
}

/** Who was asked has answered that the group has no signed state. */
export function endUnsigned(app: App, chat: Chat, fromId: UserId): void {
  const pursuit = app._groups.pursuits.get(chat.id);
  if (pursuit?.asked.has(fromId) && !pursuit.wanted) forgetPursuit(app, chat.id);
}

function forgetPursuit(app: App, chatId: ChatId): void {
  const { pursuits } = app._groups;
  clearTimeout(pursuits.get(chatId)?.timer);
  pursuits.delete(chatId);
}
