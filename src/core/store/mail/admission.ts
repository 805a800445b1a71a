/**
 * Who may write to this device: contacts, people who ask to become one, the members of a group held here, and whoever is in the
 * call.
 */
import { isFoundedBy } from '../../groups/names.ts';
import type { PublicJwk } from '../../transport/crypto.ts';
import { type ChatId, chatIdForGroup, type EnvelopeType, isGroupChat, T, type UserId } from '../../transport/protocol.ts';
import { type KeySet, sameKey } from '../../transport/trust.ts';
import { isPassing } from '../chats.ts';
import { hasParted, pair, settleDoubts } from '../people/contact-requests.ts';
import { askDirectory, keepProfile } from '../people/directory.ts';
import { serverContacts } from '../people/server-contacts.ts';
import type { App } from '../store.ts';
import type { Contact, DirectoryProfile } from '../types.ts';
import { hasAsked } from './early-actions.ts';
import { adoptHeritage } from './waiting.ts';

const MEMBER_LOOKUP = 60_000;

/** What a person writes to a conversation, not to the user. */
const TO_A_CHAT: ReadonlySet<EnvelopeType> = new Set([
  T.MESSAGE,
  T.RECEIPT,
  T.TYPING,
  T.EDIT,
  T.DELETE,
  T.REACTION,
  T.EPHEMERAL,
  T.GROUP_UPDATE,
  T.GROUP_SYNC,
  T.CALL,
]);

/**
 * Whether a stranger, or someone with whom the user has parted, may write: whoever asks to become a contact, the people of the
 * current call, the members of a group held here, and whom another device of the account has added. `key` opened the envelope,
 * which came at `arrival`.
 */
export async function isAdmitted(
  app: App,
  from: UserId,
  type: EnvelopeType,
  body: { kind?: unknown; groupId?: unknown; chatId?: unknown },
  key: PublicJwk,
  arrival: number,
): Promise<boolean> {
  if (type === T.CONTACT_REQUEST && body.kind === 'contact-request') return true;
  if (type === T.CALL && app.callPeers.has(from)) return true;
  const group = groupOfBody(type, body);
  // Where the user has left the group, or deleted its conversation, its call rings as one between two
  const isPrivate = type === T.CALL && group && !app.chats.get(group)?.members.includes(app.me!.id);
  if (isPrivate && (await hasParted(app, from))) return false;
  if (isMember(app, group, from)) return knownMember(app, from, key);
  // The group's id tells its founder: he may answer the user's request himself
  if (group && type !== T.CALL && isFoundedBy(String(body.groupId), from) && (await hasAsked(group)))
    return knownMember(app, from, key);
  const keys = (await serverContacts(app, arrival)).get(from);
  if (isMember(app, group, from)) return knownMember(app, from, key); // named only while the server was asked
  if (!keys || !sameKey(keys.ecdhPub, key) || (await isBroken(app, from))) return false;
  const held = app.findContact(from);
  if (held && !isPassing(app, held) && !(await hasParted(app, from))) return true;
  const profile = await app.lookup(from).catch(() => null); // the account's own list has vouched for the key
  await takeUp(app, from, keys, profile, type === T.CONTACT_ACCEPT ? { outgoingRequest: true } : undefined);
  return true;
}

/** Enters somebody whom another device of the account has added. */
export async function takeUp(
  app: App,
  id: UserId,
  keys: KeySet,
  profile: DirectoryProfile | null,
  link: Partial<Contact> = { added: true, addedAt: Date.now() },
): Promise<void> {
  const { name = id, avatar = null, bio = '', handle = null } = profile ?? {};
  await keepProfile(app, { id, name, avatar, bio, handle, ...keys } as DirectoryProfile, link);
  app.net?.subscribePresence([id]);
  app._announce('contacts');
}

/**
 * Whoever has asked to be a contact, or was asked, is one when the account's own list names the key held here: one of the two has
 * accepted, and this device has not heard of it. The list is no older than `since`.
 */
export async function _recogniseAccepted(app: App, since = Date.now()): Promise<void> {
  await adoptHeritage(app); // an answer may wait among what the last page has left
  await settleDoubts(app, since);
  const isOpen = ({ added, incomingRequest, outgoingRequest }: Contact) => !added && (incomingRequest || outgoingRequest);
  const asked = [...app.contacts.values()].filter(isOpen);
  if (!asked.length) return;
  const listed = await serverContacts(app, since);
  for (const contact of asked) {
    const { id } = contact;
    if (!sameKey(listed.get(id)?.ecdhPub, contact.ecdhPub) || (await isBroken(app, id))) continue;
    // Answered or removed meanwhile
    if (app.contacts.get(id) !== contact || !isOpen(contact)) continue;
    Object.assign(contact, { added: true, addedAt: Date.now(), incomingRequest: false, outgoingRequest: false });
    await app._putContact(contact);
    pair(app, id);
    app._announce('contacts');
    app._announce('chats');
  }
}

/** The group that someone writes to. */
export function groupOfBody(type: EnvelopeType, { groupId, chatId }: { groupId?: unknown; chatId?: unknown }): ChatId | null {
  const isPrivate = typeof chatId === 'string' && !isGroupChat(chatId); // whatever group it names besides
  if (!TO_A_CHAT.has(type) || isPrivate) return null;
  if (typeof groupId === 'string') return chatIdForGroup(groupId);
  return type === T.RECEIPT && typeof chatId === 'string' ? chatId : null;
}

function isMember(app: App, group: ChatId | null, id: UserId): boolean {
  if (!group) return false;
  const { members } = app.chats.get(group) ?? app._deletedGroups.get(group) ?? {};
  return members?.includes(id) ?? false;
}

/** Whether the user has removed someone whom the server still lists: it has not heard of it yet. */
export async function isBroken(app: App, id: UserId): Promise<boolean> {
  await adoptHeritage(app);
  return [...app._mail.waiting.values()].some(
    ({ peerId, type }) => peerId === id && (type === T.CONTACT_REMOVE || type === T.CONTACT_REJECT),
  );
}

/** A member is refused only when the directory names another key; one that does not answer refuses nobody. */
async function knownMember(app: App, from: UserId, key: PublicJwk): Promise<boolean> {
  const { memberKeys } = app._mail;
  let known = memberKeys.get(from);
  if (!known || Date.now() - known.at > MEMBER_LOOKUP) {
    known = { at: Date.now(), ecdhPub: null };
    memberKeys.set(from, known);
    const contact = await askDirectory(app, from).catch(() => null);
    known.ecdhPub = contact?.ecdhPub ?? null;
  }
  return !known.ecdhPub || sameKey(known.ecdhPub, key);
}
