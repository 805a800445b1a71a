import type { PublicJwk } from '../../transport/crypto.ts';
import { type ChatId, chatIdForGroup, type EnvelopeType, isGroupChat, T, type UserId } from '../../transport/protocol.ts';
import { memeCle } from '../../transport/trust.ts';
import { consulterAnnuaire, garderProfil } from '../people/directory.ts';
import { contactsDuServeur } from '../people/server-contacts.ts';
import type { App } from '../store.ts';
import type { DirectoryProfile } from '../types.ts';
import { reprendreHeritage } from './waiting.ts';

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
  const groupe = groupeDe(type, body);
  if (estMembre(app, groupe, from)) return membreReconnu(app, from, cle);
  const cles = (await contactsDuServeur(app, arrivee)).get(from);
  if (estMembre(app, groupe, from)) return membreReconnu(app, from, cle); // named only while the server was asked
  if (!cles || !memeCle(cles.ecdhPub, cle) || (await estRompu(app, from))) return false;
  if (app.findContact(from)) return true;
  const profil = await app.lookup(from).catch(() => null); // the account's own list has vouched for the key
  const { name = from, avatar = null, bio = '', handle = null } = profil ?? {};
  const cliche = { id: from, name, avatar, bio, handle, ...cles } as DirectoryProfile;
  const lien = type === T.CONTACT_ACCEPT ? { outgoingRequest: true } : { added: true, addedAt: Date.now() };
  await garderProfil(app, cliche, lien);
  app.net?.subscribePresence([from]);
  app._announce('contacts');
  return true;
}

/** The group that someone writes to. */
export function groupeDe(type: EnvelopeType, { groupId, chatId }: { groupId?: unknown; chatId?: unknown }): ChatId | null {
  if (!DE_CONVERSATION.has(type)) return null;
  if (typeof groupId === 'string') return chatIdForGroup(groupId);
  return type === T.RECEIPT && typeof chatId === 'string' && isGroupChat(chatId) ? chatId : null;
}

function estMembre(app: App, groupe: ChatId | null, id: UserId): boolean {
  if (!groupe) return false;
  const { members } = app.chats.get(groupe) ?? app._groupesEffaces.get(groupe) ?? {};
  return members?.includes(id) ?? false;
}

/** Whether the user has removed someone whom the server still lists: it has not heard of it yet. */
async function estRompu(app: App, id: UserId): Promise<boolean> {
  await reprendreHeritage(app);
  return [...app._courrier.attentes.values()].some(
    ({ peerId, type }) => peerId === id && (type === T.CONTACT_REMOVE || type === T.CONTACT_REJECT),
  );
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
