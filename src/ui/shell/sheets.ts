// The ways to the sheets of people and of the own account, which are loaded with the first one.
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import type { Ui } from './ui.ts';
import { openLoaded } from './waiting.ts';

/** Opens the details of a conversation. */
export const openChatSheet = (ui: Ui, chatId: ChatId): Promise<void> =>
  openLoaded(import('../profiles/group.ts'), ({ openChatInfo }) => openChatInfo(ui, chatId));

export const openContactSheet = (ui: Ui, id: UserId): Promise<void> =>
  openLoaded(import('../profiles/contact.ts'), ({ openContactInfo }) => openContactInfo(ui, id));

export const openOwnSheet = (ui: Ui): Promise<void> =>
  openLoaded(import('../profiles/own-profile.ts'), ({ openProfileModal }) => openProfileModal(ui));
