import type { ChatId } from '../../core/transport/protocol.ts';
import type { ModalHandle } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openContactInfo } from './contact.ts';

/** Opens the sheet of the person one is talking with. */
export async function openChatInfo(ui: Ui, chatId: ChatId): Promise<ModalHandle | undefined> {
  const chat = ui.app.chats.get(chatId);
  return chat?.type === 'dm' && chat.peerId ? openContactInfo(ui, chat.peerId) : undefined;
}
