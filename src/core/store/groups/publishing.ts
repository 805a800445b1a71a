/**
 * Changes of a group with a signed state: each is a new version, signed here, kept, shown, and sent to everybody. Versions are
 * made one at a time for each group, on the state as it then is; sending goes on behind.
 */

import { charterOf, chartersWith } from '../../groups/charter.ts';
import { departureOf, departuresNoted, lastDepartures, openDepartures } from '../../groups/departure.ts';
import {
  adminsDe,
  differing,
  empreinteGenesis,
  etatSuivant,
  isRoomy,
  leavesRoom,
  permissionsDe,
  permissionsDefaut,
  peut,
  resumeChangements,
  signerEtat,
  unburdened,
  validerEtat,
} from '../../groups/groupe.ts';
import { groupNameValide } from '../../groups/names.ts';
import {
  admittedBefore,
  amendsOn,
  baseAmong,
  decidedIn,
  decidedSince,
  decreeOf,
  forgottenIn,
  highest,
  isAdmin,
  keptBefore,
  lostWith,
  loweredAt,
  mandateOf,
  overrulesAuthor,
  reigning,
  setIn,
  together,
  upheldOf,
} from '../../groups/precedence.ts';
import type { Capacite, GroupChange, GroupEvolution, GroupState, GroupSyncBody, Standing } from '../../groups/types.ts';
import { keyThumbprint, type PublicJwk } from '../../transport/crypto.ts';
import type { ApiError } from '../../transport/net.ts';
import { type ChatId, T, type UserId } from '../../transport/protocol.ts';
import { dateSetting, keepChat } from '../chats.ts';
import { setPins } from '../conversation/pins.ts';
import { refusal } from '../errors.ts';
import { deliverNoted, keepFromOwnDevices, noteForEach } from '../mail/delivery.ts';
import { welcomeAll } from '../mail/early-actions.ts';
import { nomDe } from '../people/contacts.ts';
import { readProfile } from '../people/directory.ts';
import type { App } from '../store.ts';
import type { Chat, DirectoryProfile, GroupUpdateBody, Parcel } from '../types.ts';
import { confirmed, isHearsay, isUnconfirmed } from './confirmation.ts';
import { joined, left, noteMember, renamed } from './notes.ts';

/** Stands in for the signature while a version is checked that has none yet. */
const UNSIGNED = 'unsigned';

const ROLE_NOTES = {
  admin: 'est devenu administrateur',
  moderator: 'est devenu modérateur',
  member: 'est redevenu membre',
} as const;

const sync = <B extends GroupSyncBody>(body: B): Parcel => ({ type: T.GROUP_SYNC, body });
const groupIdOf = (chat: Chat): string => chat.groupId!;

/** Runs when every earlier change of the group is stored. */
export const inTurn = <R>(app: App, chatId: ChatId, work: () => Promise<R>): Promise<R> =>
  app._groups.turns.inOrder(chatId, work);

// Keys

async function profileOf(app: App, id: UserId, by?: UserId): Promise<DirectoryProfile | null> {
  const { profiles, questions } = app._groups;
  const known = profiles.get(id);
  if (known) return known;
  if (by && !questions.take(by)) return null;
  const answer = readProfile(app, id, { isUrgent: !by }).catch((error: ApiError) => {
    if (error.status !== 404) profiles.delete(id); // asked again when the directory answers
    return null;
  });
  profiles.set(id, answer);
  return answer;
}

/** Never through the address book: whoever has a record there sees the user's network address. `by`: who has sent what names him. */
export async function _clePubliqueDe(app: App, id: UserId, by?: UserId): Promise<PublicJwk | null> {
  if (id === app.me?.id) return app.me.identity.sign.public;
  return app.findContact(id)?.signPub ?? (await profileOf(app, id, by === app.me?.id ? undefined : by))?.signPub ?? null;
}

export async function _empreinteDe(app: App, id: UserId): Promise<string | null> {
  const key = await app._clePubliqueDe(id);
  return key && keyThumbprint(key);
}

/** Of the people without keys: enough to be told whom the group cannot reach. */
const MISSING_MAX = 3;

/**
 * Thumbprints of all these people. The directory answers few questions a minute: who is asked about later waits for it. The refusal names
 * those whom it does not know.
 */
export async function thumbprintsOf(app: App, ids: readonly UserId[]): Promise<Record<UserId, string>> {
  const keys: Record<UserId, string> = {};
  const missing: UserId[] = [];
  for (const id of ids) {
    let key = await app._empreinteDe(id);
    const pause = app._mail.directoryClosedUntil - Date.now();
    if (!key && pause > 0 && !missing.length) {
      await new Promise(resolve => setTimeout(resolve, pause));
      key = await app._empreinteDe(id);
    }
    if (key) keys[id] = key;
    else if (missing.push(id) === MISSING_MAX || !app._groups.profiles.has(id)) break;
  }
  if (!missing.length) return keys;
  const names = missing.filter(id => app._groups.profiles.has(id)).map(id => nomDe(app, id));
  throw Object.assign(refusal('cle_membre_inconnue'), { membre: missing[0], names });
}

// What understands signed states

export const _capableEtat = (chat: Chat, memberId: UserId): boolean => (chat.caps?.[memberId] ?? 0) >= 2;

export async function _marquerCapacite(app: App, chat: Chat, memberId: UserId, niveau: number): Promise<void> {
  chat.caps = { ...chat.caps, [memberId]: niveau };
  await keepChat(app, chat);
}

const hello = (chat: Chat) => sync({ kind: 'group-sync', action: 'hello', groupId: groupIdOf(chat) });

/** Notes who has heard that this device understands signed states; returns those who had not. */
export function greet(chat: Chat, ids: readonly UserId[]): UserId[] {
  const heard = chat.helloEnvoyes ?? {};
  const fresh = ids.filter(id => !Object.hasOwn(heard, id));
  const now = Date.now();
  if (fresh.length) chat.helloEnvoyes = { ...heard, ...Object.fromEntries(fresh.map(id => [id, now])) };
  return fresh;
}

export async function _annoncerCapacite(app: App, chat: Chat, ids = app._recipients(chat)): Promise<void> {
  const fresh = new Set(greet(chat, ids));
  if (!fresh.size) return;
  void keepChat(app, chat);
  const greeting = hello(chat);
  keepFromOwnDevices(app, greeting.body);
  await app._diffuserAuxMembres(chat, id => (fresh.has(id) ? greeting : null));
}

// One version in the place of another

/** Any other address would be fetched from whoever named it. */
const photoOf = ({ avatar }: GroupState) => (avatar?.startsWith('data:image/') ? avatar : null);

export function _synchroniserDepuisEtat(chat: Chat): void {
  const state = chat.state!;
  Object.assign(chat, {
    name: groupNameValide(state.name),
    avatar: photoOf(state),
    members: [...state.members],
    admins: adminsDe(state),
    roles: state.roles,
    permissions: permissionsDe(state),
    updatedAt: Math.max(chat.updatedAt || 0, Math.min(state.updatedAt, Date.now())),
  });
  setPins(chat, state.pins ?? []);
  delete chat.formerMembers;
  dateSetting(chat, 'group');
}

export function _systemeEvolution(app: App, chat: Chat, changements: GroupEvolution | null): void {
  if (!changements) return;
  const { updatedBy, renomme, ajoutes, partis, roles, lent } = changements;
  const self = app.me!.id;
  const author = updatedBy ?? self;
  const note = (text: string, silent = false) => {
    if (author === self || app._mail.notes.take(`${chat.id} ${author}`)) app._systemMessage(chat, text, { silent });
  };
  if (renomme) note(renamed(app, author, renomme), true);
  for (const id of ajoutes) if (id !== self) noteMember(app, chat, author, id, joined(app, id));
  for (const id of partis) noteMember(app, chat, author, id, left(app, id));
  for (const { id, apres } of roles) noteMember(app, chat, author, id, `${nomDe(app, id)} ${ROLE_NOTES[apres]}`);
  if (lent !== null) note(lent ? `Mode lent : ${lent} s` : 'Mode lent désactivé');
}

/** What the founder has decided in a version is known here from then on, whatever takes its place. */
export function noteSpoken(chat: Chat, { signer, owner, reign = 0 }: GroupState): void {
  if (signer === owner) chat.spoken = Math.max(chat.spoken ?? 0, reign);
}

/** What a conversation gets back when a new version could not be stored. */
const REPLACED = [
  'state',
  'genesis',
  'genesisHash',
  'name',
  'avatar',
  'members',
  'admins',
  'roles',
  'permissions',
  'pins',
  'pinnedMessageId',
  'joinRequests',
  'library',
  'knownSince',
  'founderKey',
  'isUnproven',
  'amends',
  'setOffline',
  'departures',
  'mandate',
  'decree',
  'former',
  'restored',
  'returned',
  'spoken',
  'forgotten',
] as const;

/**
 * Makes a version the group's, on disk and on screen. Called at the group's turn; a failed write leaves the former version, unless others
 * have sent this one (`isHeard`): somebody removed would read on. `anew`: what the conversation loses first, when it was another group's.
 */
export async function adopt(
  app: App,
  chat: Chat,
  state: GroupState,
  { silent = false, isHeard = false, anew }: { silent?: boolean; isHeard?: boolean; anew?: Partial<Chat> } = {},
): Promise<GroupEvolution> {
  const { members, joinRequests, amends, decree, returned, isUnproven, forgotten = [] } = chat;
  const former = Object.fromEntries(REPLACED.map(field => [field, chat[field]]));
  Object.assign(chat, anew);
  app._groups.recall(chat);
  const replaced = chat.state;
  const changements = resumeChangements(chat.state, state);
  if (!chat.state) {
    // The people of the conversation have not just come in, and the group had its name before.
    Object.assign(changements, { ajoutes: changements.ajoutes.filter(id => !members.includes(id)), roles: [], lent: null });
    Object.assign(chat, { genesis: state.genesis, genesisHash: empreinteGenesis(state.genesis) });
  }
  chat.state = state;
  noteSpoken(chat, state);
  chat.departures = lastDepartures(state, chat.departures);
  chat.forgotten = forgottenIn(state, replaced, chat.forgotten);
  chat.mandate = mandateOf(app.me!.id, state, chat.mandate);
  chat.decree = decreeOf(state, replaced, chat.decree, app._groups.predecessors.get(chat.id));
  chat.former = replaced && keptBefore(state, replaced, chat.former);
  const { predecessors } = app._groups;
  if (!replaced) app._groups.recent.delete(chat.id); // they may be another group's
  const recent = replaced ? app._groups.noteVersion(chat.id, replaced) : [];
  const base = predecessors.get(chat.id);
  if (!replaced) predecessors.delete(chat.id);
  else if (state.version !== replaced.version) predecessors.set(chat.id, replaced);
  // Whoever gave this device its first version may have invented what is lost with it, unless an admin signed one since
  if (replaced && !isUnproven && (decree || isAdmin(replaced, replaced.signer))) {
    const upheld = upheldOf(recent, state);
    const only = lostWith(replaced, state, base, baseAmong([replaced, ...recent], state));
    const said = together(only, admittedBefore(recent, replaced, state));
    // Whom the founder has put lower may have shown this device alone a group without most of its members
    const all = overrulesAuthor(state, replaced) ? { ...said, lowered: upheld.lowered } : said;
    const { unset, raised } = together(upheld, all);
    const lost = returned?.learnt ? decidedSince(returned.learnt, replaced, all) : { ...all, unset, raised };
    const isOwn = Object.values(lost.admittedBy ?? {}).includes(app.me!.id); // others may not have heard of it
    chat.amends = amendsOn(state, app.me!.id, amends, lost, isOwn ? app.me!.id : replaced.signer);
    const judgeOf = (id: UserId, reign: number) => (recent.find(one => loweredAt(one, id) === reign) ?? replaced).signer;
    for (const [id, { role, reign, left }] of Object.entries(lost.lowered))
      if (!left) app._groups.sentences.set(`${chat.id} ${id}`, { role, reign, at: Date.now(), by: judgeOf(id, reign) });
    chat.forgotten = chat.forgotten?.filter(id => forgotten.includes(id) || !Object.hasOwn(lost.admitted, id));
    // Whom somebody has just let in is only missing until that is put right
    changements.partis = changements.partis.filter(id => !Object.hasOwn(lost.admitted, id));
  }
  if (chat.returned && state.signer !== app.me!.id) chat.returned = { ...chat.returned, learnt: state };
  else if (chat.returned && changements.partis.length) {
    // Nobody waits for the word of those whom the user has removed himself
    const { held } = chat.returned;
    chat.returned = { ...chat.returned, held: { ...held, members: held.members.filter(id => !changements.partis.includes(id)) } };
  }
  app._synchroniserDepuisEtat(chat);
  if (joinRequests) chat.joinRequests = joinRequests.filter(({ fromId }) => !state.members.includes(fromId));
  try {
    await app._persistChat(chat);
  } catch (error) {
    if (!isHeard) {
      Object.assign(chat, former);
      predecessors.delete(chat.id);
      throw error;
    }
  }
  if (!silent) app._systemeEvolution(chat, changements);
  app._announce('group-state', { chatId: chat.id });
  app._announce('chats');
  return changements;
}

// Publishing

/** Works a change out on the state as it is; null: there is nothing to change any more. */
type Change = Partial<GroupState> | ((state: GroupState) => Partial<GroupState> | null);
interface PublishOptions {
  capacite?: Capacite | null;
  /** An admin's new version stands above this. */
  above?: Standing | null;
  /** No notes are written here. */
  silent?: boolean;
}

/** What his user's own change is to stand above, though this device may not publish anything for that reason alone. */
function heightOf(app: App, { id, amends }: Chat, capacite: Capacite | null): Standing | null {
  const postponed = capacite && app._groups.postponed.get(id);
  return postponed ? highest(amends?.above ?? postponed, postponed) : (amends?.above ?? null);
}

async function nextVersion(
  app: App,
  chat: Chat,
  changes: Change,
  { capacite = null, above = heightOf(app, chat, capacite) }: PublishOptions,
): Promise<GroupState | null> {
  const { id, identity } = app.me!;
  for (;;) {
    const held = chat.state;
    if (!held) throw refusal('groupe_non_migre');
    if (chat.isUnproven) throw refusal('groupe_non_confirme');
    if (!held.members.includes(id) || (capacite && !peut(held, id, capacite))) throw refusal('droit_insuffisant');
    const fields = typeof changes === 'function' ? changes(held) : changes;
    if (!fields) return null;
    const leads = isAdmin(held, id);
    const base = leads && above ? { ...held, ...highest(held, above) } : held;
    const keys = { ...fields.keys, [id]: await keyThumbprint(identity.sign.public) }; // somebody may have written a false one
    let next = etatSuivant(base, { ...fields, keys }, { par: id, genesis: chat.genesis });
    if (base === held && !differing(held, next).length) return null;
    if (leads) {
      Object.assign(next, reigning(base, next, Object.keys(openDepartures(held, chat.departures) ?? {})));
      // Whoever leads no longer may have shut everybody out of the library, and no screen opens it again
      if (adminsDe(held).some(admin => !isAdmin(next, admin))) {
        next.permissions = { ...permissionsDefaut(), slowModeSeconds: permissionsDe(next).slowModeSeconds };
      }
      const keyOf = (one: UserId) =>
        one === id ? identity.sign.public : (one === held.owner && chat.founderKey) || app.findContact(one)?.signPub;
      const said = await Promise.all([held.owner, id].map(async one => keyOf(one) && charterOf(held, one, keyOf(one)!)));
      const met = Object.keys(held.lowered ?? {}).filter(one => app.findContact(one)); // those charters may be old ones
      const removed = [...met, ...said.flatMap(charter => Object.keys(charter?.roles ?? {}))];
      next = unburdened(next, removed);
      next.charters = await chartersWith(next, id, identity.sign.private, keyOf, chat.restored?.at);
    }
    const details = validerEtat({ ...next, signature: UNSIGNED });
    if (!details.length && !leavesRoom(next)) details.push('etat_trop_gros');
    if (details.length) throw Object.assign(refusal('etat_invalide'), { details });
    const signed = await signerEtat(next, identity.sign.private, id);
    if (chat.state === held) return signed; // else another page of this browser was quicker
  }
}

/** A version that is made, stored and shown. */
interface Published {
  state: GroupState;
  /** Settles when nobody can be left out any more, also if the page is closed. */
  noted: Promise<unknown>;
  /** Settles when everybody has been sent it. */
  sent: Promise<void>;
}

/** Makes the next version; null when there was nothing to change. */
export async function publish(app: App, { id }: Chat, changes: Change, options: PublishOptions = {}): Promise<Published | null> {
  const doubted = app.chats.get(id);
  if (doubted && isHearsay(doubted)) await confirmed(app, id);
  return inTurn(app, id, async () => {
    const chat = app.chats.get(id);
    if (!chat) throw new Error('groupe inconnu');
    const state = await nextVersion(app, chat, changes, options);
    if (!state) return null;
    const { restored } = chat;
    const isDecision = restored && options.capacite;
    const isOffline = chat.setOffline || app.net?.isOnline === false;
    const anew = {
      departures: departuresNoted(state, chat.state!, chat.departures, chat.amends?.lowered),
      ...(isDecision && { restored: { ...restored, decisions: decidedIn(chat.state!, state, restored.decisions) } }),
      ...(isOffline && { setOffline: setIn(chat.state!, state, chat.setOffline) }),
    };
    const made = chat.state!;
    const changements = await adopt(app, chat, state, { ...options, anew });
    // It may stand further above the one before than by one: what the user has set in it shows all the same
    if (made.version < state.version - 1)
      app._groups.predecessors.set(id, { ...made, reign: state.reign! - 1, version: state.version - 1 });
    const { id: self, identity } = app.me!;
    if (changements?.ajoutes.length) welcomeAll(app);
    if (!state.members.includes(self)) chat.departures = { ...chat.departures, [self]: await departureOf(state, identity.sign) };
    return { state, ...sendVersion(app, chat, state, changements) };
  });
}

export async function _publierEtat(
  app: App,
  chat: Chat,
  changes: GroupChange,
  { capacite = null }: { capacite?: Capacite | null } = {},
): Promise<GroupState> {
  const published = await publish(app, chat, changes, { capacite });
  await published?.sent;
  return published?.state ?? app.chats.get(chat.id)!.state!;
}

/** Publishes a change that nobody waits for. */
export function publishBehind(app: App, chat: Chat, changes: Change, options?: PublishOptions): void {
  publish(app, chat, changes, options)
    .then(published => published?.sent)
    .catch(error => console.warn('[kelvo] état de groupe non publié', chat.id, error));
}

/** Adds these people, with their keys, to those who are members when the change has its turn. `given`: the roles they had. */
export const adding =
  (keys: Readonly<Record<UserId, string>>, given: GroupState['roles'] = {}) =>
  ({ members, roles }: GroupState): Partial<GroupState> | null => {
    const added = Object.keys(keys).filter(id => !members.includes(id));
    if (!added.length) return null;
    return {
      members: [...members, ...added],
      roles: { ...roles, ...Object.fromEntries(added.map(id => [id, given[id] ?? 'member'])) },
      keys: Object.fromEntries(added.map(id => [id, keys[id]!])),
    };
  };

/** Takes someone off the lists; his key stays in the table. */
export const removing =
  (id: UserId) =>
  ({ members, roles }: GroupState): Partial<GroupState> | null => {
    if (!members.includes(id)) return null;
    const { [id]: _, ...others } = roles;
    return { members: members.filter(member => member !== id), roles: others };
  };

// Sending

function stateParcel(chat: Chat, etat: GroupState) {
  const departures = openDepartures(etat, chat.departures);
  const body = { kind: 'group-sync', action: 'state', groupId: groupIdOf(chat), etat } as const;
  return sync(departures && isRoomy(etat) ? { ...body, departures } : body);
}

/**
 * For the account's other devices: what tells which of them is right, should they know different groups under this id, and whether this one was
 * away for long and has heard nobody else since.
 */
function ownStateParcel(chat: Chat, etat: GroupState): Parcel {
  const { type, body } = stateParcel(chat, etat);
  return {
    type,
    body: { ...body, createdAt: chat.knownSince ?? chat.createdAt, ...(isUnconfirmed(chat) && { isDoubted: true }) },
  };
}

/** The library as this device has it: whoever passes it on answers for it with his own signature. */
async function libraryParcels(app: App, { library, groupId }: Pick<Chat, 'library' | 'groupId'>): Promise<Parcel[]> {
  if (!library?.version) return [];
  const manifest = await app._signerManifeste(library);
  const parcel = sync({ kind: 'group-sync', action: 'library-update', groupId: groupId!, manifest });
  keepFromOwnDevices(app, parcel.body);
  return [parcel];
}

/** Gives the library to people who have just come, or come back. */
export async function handOverLibrary(app: App, chat: Chat, ids: readonly UserId[]): Promise<void> {
  const parcels = await libraryParcels(app, chat);
  const self = app.me!.id;
  if (ids.includes(self)) for (const { type, body } of parcels) await app._emit(self, type, body);
  else if (parcels.length) await app._diffuserAuxMembres(chat, id => (ids.includes(id) ? parcels : null));
}

function updateParcel(app: App, chat: Chat): Parcel {
  const body: GroupUpdateBody = { ...app._etatLegacy(chat), isSigned: true };
  keepFromOwnDevices(app, body);
  return { type: T.GROUP_UPDATE, body };
}

export async function _diffuserEtat(
  app: App,
  chat: Chat,
  etat: GroupState,
  { changements = null }: { changements?: GroupEvolution | null } = {},
): Promise<void> {
  await sendVersion(app, chat, etat, changements).sent;
}

/** Each member gets what he understands, and the account's other devices the state. */
function sendVersion(
  app: App,
  chat: Chat,
  etat: GroupState,
  changements: GroupEvolution | null,
): Pick<Published, 'noted' | 'sent'> {
  const ajoutes = changements?.ajoutes ?? [];
  const structural =
    changements && (changements.renomme || ajoutes.length || changements.partis.length || 'avatar' in changements);
  const update = structural ? updateParcel(app, chat) : null;
  const state = stateParcel(chat, etat);
  const ownState = ownStateParcel(chat, etat);
  keepFromOwnDevices(app, state.body);
  greet(chat, ajoutes); // the state says it
  return send(app, chat, [app.me!.id, ...app._recipients(chat)], async () => {
    const library = ajoutes.length ? await libraryParcels(app, chat) : [];
    return id => {
      if (id === app.me!.id) return [ownState];
      if (update && ajoutes.includes(id)) return [update, state, ...library];
      // A newcomer may not have shown yet that he understands it
      return update && !app._capableEtat(chat, id) ? [update, state] : [state];
    };
  });
}

/** Its place behind what the group was sent before is taken at once: no version overtakes another. */
function send(
  app: App,
  chat: Chat,
  recipients: UserId[],
  preparation: () => Promise<(id: UserId) => Parcel[]>,
): Pick<Published, 'noted' | 'sent'> {
  const noted = preparation().then(prepare => noteForEach(app, recipients, prepare));
  const sent = app._groups.sendings.inOrder(chat.id, async () => deliverNoted(app, await noted));
  sent.catch(() => {}); // whoever waits for it hears of it
  return { noted, sent };
}

export function _diffuserAuxMembres(
  app: App,
  chat: Chat,
  prepare: (memberId: UserId) => Parcel | Parcel[] | null,
): Promise<void> {
  return send(app, chat, app._recipients(chat), async () => id => [prepare(id) ?? []].flat()).sent;
}

export async function _envoyerEtat(app: App, chat: Chat, memberId: UserId, etat: GroupState): Promise<void> {
  const { decree, state } = chat;
  const self = app.me!.id;
  if (decree && etat === state && isAdmin(etat, memberId) && memberId !== self) await app._envoyerEtat(chat, memberId, decree);
  const { type, body } = (memberId === self ? ownStateParcel : stateParcel)(chat, etat);
  keepFromOwnDevices(app, body);
  await app._emit(memberId, type, body);
}

/** Gives someone the group as it is: to a newcomer as an update first, which makes the conversation on his device. */
export async function handOverGroup(app: App, chat: Chat, memberId: UserId, { newcomer = false } = {}): Promise<void> {
  const state = chat.state!;
  if (newcomer) {
    const { type, body } = updateParcel(app, chat);
    await app._emit(memberId, type, body);
  }
  await app._envoyerEtat(chat, memberId, state);
  for (const { type, body } of await libraryParcels(app, chat)) await app._emit(memberId, type, body);
}
