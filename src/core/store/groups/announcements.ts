/** Announcements: group messages that only admins write. */
import { annonceValide } from '../../groups/annonce.ts';
import { type ChatId, KIND } from '../../transport/protocol.ts';
import { postMessage } from '../conversation/send-text.ts';
import { refusal } from '../errors.ts';
import type { App } from '../store.ts';
import type { Message } from '../types.ts';

/** In a group with a signed state, `admins` holds those whom it names. */
export function peutAnnoncer(app: App, chatId: ChatId): boolean {
  const chat = app.chats.get(chatId);
  // A group whose list of admins is absent counts as one where the user is no admin, so he is
  // refused.
  return chat?.type === 'group' && (chat.admins?.includes(app.me!.id) ?? false);
}

export async function sendAnnonce(app: App, chatId: ChatId, texte: string): Promise<Message> {
  // The text is looked at before the chat, so a blank text is refused as 'annonce_invalide' even
  // where the chat is unknown.
  const annonce = annonceValide(texte);
  if (!annonce) throw refusal('annonce_invalide', 'annonce invalide');
  const chat = app.chats.get(chatId);
  if (chat?.type !== 'group') throw refusal('groupe_inconnu', 'groupe inconnu');
  if (!peutAnnoncer(app, chatId)) throw refusal('droit_insuffisant', 'droit insuffisant');
  // What is posted is the text as annonceValide returns it, not the one typed.
  return postMessage(app, chat, { kind: KIND.ANNONCE, text: annonce.texte });
}
