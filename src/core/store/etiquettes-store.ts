import type { ChatId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat } from './types.ts';

/** Sets or removes a conversation's label. */
export function etiqueterChat(app: App, chatId: ChatId, etiquette: string | null | undefined): Promise<Chat['etiquette'] | null> {
  throw new Error('etiqueterChat: under construction');
}
