/** What the user does with invitations himself: hands them out, takes them back, asks to join by one, and answers who asks. Loaded when he does. */
import { peut } from '../../groups/groupe.ts';
import {
  type DureeInvitation,
  INVITATIONS,
  parserJetonInvitation,
  signerInvitation,
  verifierJetonInvitation,
} from '../../groups/invitations.ts';
import { nextEpoch } from '../../groups/precedence.ts';
import type { GroupState, JoinOutcome, JoinRequest } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { type ChatId, T, type UserId } from '../../transport/protocol.ts';
import { refusal, requireAccess } from '../errors.ts';
import { ASKED } from '../mail/early-actions.ts';
import { isHandedOver } from '../mail/handover.ts';
import { canonicalUserId } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat, GroupUpdateBody } from '../types.ts';
import { tellDeparture } from './after-leaving.ts';
import { approvers, bringersOf, broughtOf, deny, requireInvitation } from './invitations.ts';

/**
 * Signs a token on this device alone: nothing is sent or stored, so the caller has to hand it out.
 * While the group has no state yet, the check of membership and of the right to invite is skipped,
 * and the token carries epoch 0.
 */
export async function creerJetonInvitation(
  app: App,
  chatId: ChatId,
  { duree = '7j' }: { duree?: DureeInvitation },
): Promise<string> {
  const chat = app.chats.get(chatId);
  if (chat?.type !== 'group') throw new Error('groupe inconnu');
  const { id, identity } = app.me!;
  if (chat.state && !(chat.state.members.includes(id) && peut(chat.state, id, 'invite'))) throw refusal('droit_insuffisant');
  // Own keys only, so that a name inherited from Object, such as "toString", falls back to "7j"
  // like any unknown one.
  const seconds = Object.hasOwn(INVITATIONS, duree) ? INVITATIONS[duree] : INVITATIONS['7j'];
  // A duration of 0 or null goes into the token as it is instead of becoming a date. Otherwise the
  // time is in whole seconds: at 1,000,900 ms a duration of 60 gives 1060.
  const exp = seconds && Math.floor(Date.now() / 1000) + seconds;
  const invitation = { groupId: chat.groupId!, inviterId: id, exp, epoch: chat.state?.inviteEpoch ?? 0 };
  return signerInvitation(invitation, identity.sign.private);
}

/**
 * Moves the group on to its next invitation epoch, counting a missing one as 0. Tokens keep the
 * epoch they were signed with, which tells the older ones from those made afterwards.
 */
export async function revoquerInvitations(app: App, chatId: ChatId): Promise<GroupState> {
  requireAccess(app);
  const chat = app.chats.get(chatId);
  if (!chat?.state) throw refusal('groupe_non_migre');
  return app._publierEtat(chat, ({ inviteEpoch }) => ({ inviteEpoch: nextEpoch(inviteEpoch || 0) }), { capacite: 'roles' });
}

export async function requestJoinGroup(
  app: App,
  groupId: string,
  inviter: string,
  jeton: string | null,
): Promise<{ state: JoinOutcome }> {
  requireAccess(app);
  const inviterId = canonicalUserId(inviter);
  if (inviterId === app.me!.id) return { state: 'self' };
  const token = jeton ? parserJetonInvitation(jeton) : null;
  if (jeton) {
    // Both spellings of the inviter are brought to one form before they are compared; a token that
    // cannot be parsed ends here too, as its groupId is then undefined.
    if (token?.groupId !== groupId || canonicalUserId(token.inviterId) !== inviterId) return { state: 'invitation_invalide' };
    const key = token.legacy ? null : await app._clePubliqueDe(inviterId);
    // Without a key it is for whoever answers the request to judge.
    const verdict = key && (await verifierJetonInvitation(jeton, { groupId, signPublicJwk: key }));
    if (verdict && !verdict.ok) {
      return { state: verdict.raison === 'expire' ? 'invitation_expiree' : 'invitation_invalide' };
    }
  }
  // The join request itself is not sent in this case: whoever gets "contact-first" has to call
  // again once the inviter is an added contact.
  if (!app.findContact(inviterId)?.added) {
    const asked = await app.requestContact(inviterId, `Demande pour rejoindre le groupe ${groupId}`);
    if (!asked) throw refusal('quota');
    return { state: 'contact-first' };
  }
  const request: GroupUpdateBody = { kind: 'group-update', action: 'join-request', groupId };
  // A legacy token is checked against group and inviter above, but does not travel with the
  // request.
  if (token && !token.legacy) request.jeton = jeton;
  await tellDeparture(app, groupId, inviterId); // or he would take the request for a member's
  const noted = db.kvChange<UserId[]>(ASKED + groupId, [], asked => [...new Set([...asked, inviterId])]);
  await noted.catch(() => {}); // without it anybody's refusal is believed
  const result = await app._emit(inviterId, T.GROUP_UPDATE, request);
  if (result !== 'p2p' && result !== 'queued' && !isHandedOver(result)) throw refusal(result);
  return { state: 'sent' };
}

function requestOf(app: App, chatId: ChatId, requestId: string): { chat: Chat; request: JoinRequest } | null {
  const chat = app.chats.get(chatId);
  const request = chat?.joinRequests?.find(({ id }) => id === requestId);
  return chat && request ? { chat, request } : null;
}

async function closeRequest(app: App, chat: Chat, { id }: JoinRequest): Promise<void> {
  chat.joinRequests = chat.joinRequests?.filter(request => request.id !== id);
  await app._persistChat(chat);
}

/**
 * The request is closed only after the invitation has passed and the member is added. If either
 * step throws, it stays in the queue and can be answered again.
 */
export async function approuverAdhesion(app: App, chatId: ChatId, requestId: string): Promise<boolean> {
  const found = requestOf(app, chatId, requestId);
  if (!found) return false;
  const { chat, request } = found;
  await requireInvitation(app, chat, request);
  await app._ajouterMembres(chat, [request.fromId], { capacite: 'approve' });
  await closeRequest(app, chat, request);
  app._announce('chats', { chatId });
  return true;
}

/**
 * Closes first and tells afterwards, the other way round from an approval: if the telling fails,
 * the request is already gone from this queue.
 */
export async function refuserAdhesion(app: App, chatId: ChatId, requestId: string): Promise<boolean> {
  const found = requestOf(app, chatId, requestId);
  if (!found) return false;
  const { chat, request } = found;
  await closeRequest(app, chat, request);
  await denyRequest(app, chat, request);
  app._announce('chats', { chatId });
  return true;
}

/** Whoever brought a request brings its refusal back; the others who have it take it out of their queue. */
const denyRequest = (app: App, chat: Chat, request: JoinRequest): Promise<void> =>
  deny(app, chat, request.fromId, [...bringersOf(request), ...approvers(app, chat)]);

/** Refuses whom nobody may let in any more: they have only links, or the word, of people who are gone. */
export async function refuseUninvited(app: App, chat: Chat): Promise<void> {
  // A token counts before the word of whoever passed the request on. If neither names an inviter,
  // as with a token that cannot be parsed, nobody is known to be gone and the request stays.
  const isGone = ({ jeton, via }: Pick<JoinRequest, 'jeton' | 'via'>) => {
    const inviter = jeton ? parserJetonInvitation(jeton)?.inviterId : via;
    return inviter !== undefined && !chat.members.includes(inviter);
  };
  // Each refusal puts a new, filtered array into the chat, so this loop goes on over the old one
  // without skipping anybody.
  for (const request of chat.joinRequests ?? [])
    if (broughtOf(request).every(isGone)) await refuserAdhesion(app, chat.id, request.id);
}
