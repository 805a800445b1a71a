import { db, STORES } from '../transport/db.ts';
import type { ChatId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Message } from './types.ts';

/**
 * Changes a message after reading it, one change after the other: what two of them add is never lost. `chatId` saves a reading
 * when it is known.
 */
export function changerMessage(
  app: App,
  chatId: ChatId | null,
  msgId: string,
  changement: (message: Message) => Partial<Message> | null,
): Promise<void> {
  return app._courrier.etats.enOrdre(msgId, async () => {
    const charge = (chat: ChatId) => app.messagesOf(chat).find(({ id }) => id === msgId);
    let message = chatId === null ? undefined : charge(chatId);
    if (!message) {
      const enregistre = await db.get(STORES.MESSAGES, msgId);
      message = enregistre && (charge(enregistre.chatId) ?? enregistre);
    }
    const patch = message && changement(message);
    if (patch) await app._patchMessage(message!.chatId, msgId, patch);
  });
}
