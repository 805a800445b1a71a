/*
 * Files a conversation under one of the known labels or takes its label away, then stores it and
 * announces the change.
 */
import type { ChatId } from '../transport/protocol.ts';
import { etiquetteValide } from './etiquettes.ts';
import { refusal, targetChat } from './send-text.ts';
import type { App } from './store.ts';
import type { Chat } from './types.ts';

/** Sets or removes a conversation's label. */
export async function etiqueterChat(
  app: App,
  chatId: ChatId,
  etiquette: string | null | undefined,
): Promise<NonNullable<Chat['etiquette']> | null> {
  const chat = targetChat(app, chatId);
  // An empty value removes the label. Text that matches none throws before the chat is changed.
  const choisie = etiquette ? etiquetteValide(etiquette) : null;
  if (etiquette && !choisie) throw refusal('etiquette_inconnue', 'étiquette inconnue');
  if (choisie) chat.etiquette = choisie;
  else delete chat.etiquette;
  await app._persistChat(chat);
  app._announce('chats', { chatId });
  return choisie;
}
