/*
 * Takes in profiles from contacts and from the server, and sends out the user's own. `setProfile`
 * first has the server take the change, applies the reply through `_applyProfile`, and tells the
 * contacts last, reading the values from `app.me` after that step. A contact's name and picture
 * are also copied into the direct chat.
 */
import { dmChatId, T, type UserId } from '../transport/protocol.ts';
import { modifierCompte } from './account.ts';
import type { App } from './store.ts';
import type { Account, Contact, ProfileBody, ServerProfile } from './types.ts';

/** What the server lets people say of themselves: longer texts stop the screen. */
const PROFIL_MAX = { name: 200, avatar: 400_000, bio: 1000 };

/** What someone says of himself. A part that is missing or no text leaves the held one as it is. */
export function presentation(
  { name, avatar, bio }: Partial<ServerProfile>,
  held: Contact,
): Pick<Contact, 'name' | 'avatar' | 'bio'> {
  // A long name or bio is cut, but an avatar over the limit is ignored as a whole and the held one
  // stays. An empty name falls back to the held name, then to the id, while an empty bio is
  // accepted.
  return {
    name: (typeof name === 'string' && name.slice(0, PROFIL_MAX.name)) || held.name || held.id,
    avatar: typeof avatar === 'string' && avatar.length <= PROFIL_MAX.avatar ? avatar : (held.avatar ?? null),
    bio: typeof bio === 'string' ? bio.slice(0, PROFIL_MAX.bio) : (held.bio ?? ''),
  };
}

export async function _receiveProfile(app: App, fromId: UserId, body: ProfileBody): Promise<void> {
  const contact = app.findContact(fromId);
  // A profile does not create a contact: one from an unknown person is dropped.
  if (!contact) return;
  const { name, avatar } = Object.assign(contact, presentation(body, contact));
  await app._putContact(contact);
  const chat = app.chats.get(dmChatId(app.me!.id, contact.id));
  if (chat) await app._persistChat(Object.assign(chat, { name, avatar }));
  app._announce('contacts');
  app._announce('chats');
}

export async function setProfile(
  app: App,
  { name, avatar, bio, broadcast = true }: { name: string; avatar?: string | null; bio?: string; broadcast?: boolean },
): Promise<Account> {
  const { profile } = await app
    ._net()
    .api<{ profile: ServerProfile }>('/api/me', { method: 'PATCH', body: { name, avatar, bio } });
  await app._applyProfile(profile, true);
  const me = app.me!;
  if (broadcast) {
    const body: ProfileBody = { kind: 'profile', name: me.name, avatar: me.avatar, bio: me.bio };
    // Not awaited, so the caller does not wait for a delivery to each contact.
    for (const id of app.contacts.keys()) void app._emit(id, T.PROFILE, body);
  }
  return me;
}

export async function _applyProfile(app: App, profile: ServerProfile, isSelf: boolean): Promise<void> {
  if (!profile?.id) return;
  const { id, name, avatar, bio, handle } = profile;
  if (isSelf && id === app.me?.id) {
    // A `handle` left out of the reply keeps the held one, while null clears it.
    const own = { name, avatar, bio, handle: handle === undefined ? (app.me.handle ?? null) : handle };
    await modifierCompte(app, own as Partial<Account>); // as the server has it, even when empty
    app._announce('profile');
    return;
  }
  const contact = app.contacts.get(id);
  if (contact) {
    Object.assign(contact, presentation(profile, contact), { handle: handle === undefined ? (contact.handle ?? null) : handle });
    // Not awaited either: memory has the new values already, and a failed write is logged without
    // stopping the update of the chats.
    app._putContact(contact).catch(error => console.warn('[kelvo] profil non enregistré', error));
  }
  for (const chat of app.chats.values()) {
    if (chat.type !== 'dm' || chat.peerId !== id) continue;
    chat.name = name || chat.name;
    chat.avatar = avatar ?? chat.avatar;
    await app._persistChat(chat);
  }
  app._announce('contacts');
  app._announce('chats');
}
