// The ways to the sheets of people and of the own account, which are loaded with the first one.
import type { Chat } from '../../core/store/types.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import type { Ui } from './ui.ts';

/** Every group has a sheet; of people, those in the address book. */
export const hasSheet = ({ app }: Ui, { type, peerId }: Chat): boolean => type === 'group' || app.contacts.has(peerId ?? '');

/** Opens the details of a conversation. */
export async function openChatSheet(ui: Ui, chatId: ChatId): Promise<void> {
  const { openChatInfo } = await import('../profiles/group.ts');
  await openChatInfo(ui, chatId);
}

export async function openContactSheet(ui: Ui, id: UserId): Promise<void> {
  const { openContactInfo } = await import('../profiles/contact.ts');
  await openContactInfo(ui, id);
}

export async function openOwnSheet(ui: Ui): Promise<void> {
  const { openProfileModal } = await import('../profiles/own-profile.ts');
  openProfileModal(ui);
}
