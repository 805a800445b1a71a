import type { PublicJwk } from '../transport/crypto.ts';
import { chatIdForGroup, type EnvelopeType, T, type UserId } from '../transport/protocol.ts';
import { memeCle } from '../transport/trust.ts';
import { consulterAnnuaire, garderProfil } from './directory.ts';
import { contactsDuServeur } from './server-contacts.ts';
import type { App } from './store.ts';
import type { DirectoryProfile } from './types.ts';

const RECHERCHE_MEMBRE = 60_000;

/** What a person writes to a conversation, not to the user. */
const DE_CONVERSATION: ReadonlySet<EnvelopeType> = new Set([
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
 * Whether someone without a contact record may write: whoever asks to become a contact, the people of the current call, the
 * members of a group held here, and whom another device of the account has added. `cle` opened the envelope, which came at
 * `arrivee`.
 */
export async function estAdmis(
  app: App,
  from: UserId,
  type: EnvelopeType,
  body: { kind?: unknown; groupId?: unknown; chatId?: unknown },
  cle: PublicJwk,
  arrivee: number,
): Promise<boolean> {
  if (type === T.CONTACT_REQUEST && body.kind === 'contact-request') return true;
  if (type === T.CALL && app.callPeers.has(from)) return true;
  const chatId = typeof body.groupId === 'string' ? chatIdForGroup(body.groupId) : type === T.RECEIPT ? body.chatId : null;
  if (typeof chatId === 'string' && DE_CONVERSATION.has(type)) {
    const chat = app.chats.get(chatId);
    const members = chat?.type === 'group' ? chat.members : app._groupesEffaces.get(chatId)?.members;
    if (members?.includes(from)) return membreReconnu(app, from, cle);
  }

  const cles = (await contactsDuServeur(app, arrivee)).get(from);
  if (!cles || !memeCle(cles.ecdhPub, cle)) return false;
  if (app.findContact(from)) return true;
  const profil = await app.lookup(from).catch(() => null); // the account's own list has vouched for the key
  const { name = from, avatar = null, bio = '', handle = null } = profil ?? {};
  const cliche = { id: from, name, avatar, bio, handle, ...cles } as DirectoryProfile;
  await garderProfil(app, cliche, { added: true, addedAt: Date.now() });
  app.net?.subscribePresence([from]);
  app._announce('contacts');
  return true;
}

/** A member is refused only when the directory names another key; one that does not answer refuses nobody. */
async function membreReconnu(app: App, from: UserId, cle: PublicJwk): Promise<boolean> {
  const { membres } = app._courrier;
  let connu = membres.get(from);
  if (!connu || Date.now() - connu.at > RECHERCHE_MEMBRE) {
    connu = { at: Date.now(), ecdhPub: null };
    membres.set(from, connu);
    const contact = await consulterAnnuaire(app, from).catch(() => null);
    connu.ecdhPub = contact?.ecdhPub ?? null;
  }
  return !connu.ecdhPub || memeCle(connu.ecdhPub, cle);
}
