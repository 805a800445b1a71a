/** Names, pictures and descriptions, the user's own and those of others. */
import { answered } from '../../transport/net-traffic.ts';
import { T, type UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Account, Contact, ProfileBody, Received, ServerProfile } from '../types.ts';
import { changeAccount } from './account.ts';

type Said = { [F in 'name' | 'avatar' | 'bio']?: unknown };
type OwnProfile = Pick<Account, 'name' | 'avatar' | 'bio'>;

const ANSWER_AWAITED = 20_000;
/** What the server lets people say of themselves: longer texts stop the screen. */
const PROFILE_MAX = { name: 200, avatar: 400_000, bio: 1000 };

/** While more people than this wait for an answer, a further one is kept without a photo: each start reads them all. */
const PHOTOS_MAX = 50;

/** Blanks and invisible letters pass for a name, and say nothing of who it is. */
const NAMELESS = /^[\s\p{Default_Ignorable_Code_Point}]*$/u;

/** What someone says of himself. A part that is missing or no text leaves the held one as it is. */
export function presentation(
  { name, avatar, bio }: Said,
  held: Pick<Contact, 'id' | 'name' | 'avatar'> & { bio?: string },
): Pick<Contact, 'name' | 'avatar' | 'bio'> {
  const shown = typeof name === 'string' ? name.slice(0, PROFILE_MAX.name) : '';
  return {
    name: (!NAMELESS.test(shown) && shown) || held.name || held.id,
    avatar: typeof avatar === 'string' && avatar.length <= PROFILE_MAX.avatar ? avatar : (held.avatar ?? null),
    bio: typeof bio === 'string' ? bio.slice(0, PROFILE_MAX.bio) : (held.bio ?? ''),
  };
}

/** What may be kept of it while there are many who ask to be a contact. */
export function bearable<S extends Said>(app: App, contact: Contact, said: S): S {
  const isOneTooMany =
    !contact.added && !contact.avatar && app.pendingRequests().filter(({ id }) => id !== contact.id).length > PHOTOS_MAX;
  if (!isOneTooMany || !said.avatar) return said;
  contact.lacksPhoto = true;
  return { ...said, avatar: null };
}

/** Takes over what is said of someone, in the address book and over the conversation. */
async function present(app: App, id: UserId, profile: Said): Promise<void> {
  const contact = app.contacts.get(id);
  if (contact) await app._putContact(Object.assign(contact, presentation(profile, contact)));
  for (const chat of app.chats.values()) {
    if (chat.type !== 'dm' || chat.peerId !== id) continue;
    const { name, avatar } = presentation(profile, chat);
    await app._persistChat(Object.assign(chat, { name, avatar }));
  }
  app._announce('contacts');
  app._announce('chats');
}

export async function _receiveProfile(app: App, fromId: UserId, body: Received<ProfileBody>): Promise<void> {
  const contact = app.findContact(fromId);
  if (contact) await present(app, contact.id, contact.incomingRequest ? bearable(app, contact, body) : body);
}

/** What is not named here stays as the server has it: another device may have changed it. */
export async function setProfile(
  app: App,
  { broadcast = true, ...changes }: Partial<OwnProfile> & { broadcast?: boolean },
): Promise<Account> {
  const request = { method: 'PATCH', body: changes, answerWithin: ANSWER_AWAITED };
  const { profile } = answered(await app._net().api<{ profile: ServerProfile }>('/api/me', request));
  await app._applyProfile(profile);
  const me = app.me!;
  if (broadcast) {
    const body: ProfileBody = { kind: 'profile', name: me.name, avatar: me.avatar, bio: me.bio };
    for (const id of app.contacts.keys()) void app._emit(id, T.PROFILE, body);
  }
  return me;
}

export async function _applyProfile(app: App, profile: ServerProfile): Promise<void> {
  if (!profile?.id) return;
  const { id, name, avatar, bio, handle } = profile;
  const { me } = app;
  if (id === me?.id) {
    const own = { name, avatar, bio, handle: handle === undefined ? (me.handle ?? null) : handle } as OwnProfile; // even when empty
    if ((Object.keys(own) as (keyof OwnProfile)[]).every(part => own[part] === me[part])) return;
    await changeAccount(app, own);
    app._announce('profile');
    return;
  }
  const contact = app.contacts.get(id);
  if (contact && handle !== undefined) contact.handle = handle;
  await present(app, id, profile);
}
