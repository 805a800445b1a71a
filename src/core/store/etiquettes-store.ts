import type { ChatId } from '../transport/protocol.ts';
import { etiquetteValide } from './etiquettes.ts';
import type { App } from './store.ts';
import type { Chat } from './types.ts';

/** Sets or removes a conversation's label. */
export async function etiqueterChat(
  app: App,
  chatId: ChatId,
  etiquette: string | null | undefined,
): Promise<NonNullable<Chat['etiquette']> | null> {
  const chat = app.chats.get(chatId);
  if (!chat) throw new Error('conversation inconnue');
  const choisie = etiquette ? etiquetteValide(etiquette) : null;
  if (etiquette && !choisie) throw Object.assign(new Error('étiquette inconnue'), { code: 'etiquette_inconnue' });
  if (choisie) chat.etiquette = choisie;
  else delete chat.etiquette;
  await app._persistChat(chat);
  app._announce('chats', { chatId });
  return choisie;
}
