// What can be done with a conversation, from its row and from inside.
import { keepChat } from '../../core/store/chats.ts';
import { cleDuree } from '../../core/store/ephemere.ts';
import type { Chat } from '../../core/store/types.ts';
import { isGroupChat } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { confirmDialog, type SheetItem, toast } from '../kit/dom.ts';
import type { Ui } from './ui.ts';

const flip = (ui: Ui, id: string, field: 'pinned' | 'muted') => () => {
  const chat = ui.app.chats.get(id);
  if (!chat) return; // deleted since the entry was drawn
  chat[field] = !chat[field];
  void keepChat(ui.app, chat);
  ui.renderList();
};

export const pinAction = (ui: Ui, { id, pinned }: Pick<Chat, 'id' | 'pinned'>) => ({
  icon: 'pin',
  label: t(pinned ? 'list.unpin' : 'list.pin'),
  hint: t(pinned ? 'list.unpinHint' : 'list.pinHint'),
  onSelect: flip(ui, id, 'pinned'),
});

export const muteAction = (ui: Ui, { id, muted }: Pick<Chat, 'id' | 'muted'>) => ({
  icon: muted ? 'bell' : 'bell-off',
  label: t(muted ? 'list.unmute' : 'list.mute'),
  hint: t(muted ? 'list.unmuteHint' : 'list.muteHint'),
  onSelect: flip(ui, id, 'muted'),
});

/** What the menu of a conversation's row and the options inside the conversation both offer. */
export function chatActions(ui: Ui, chat: Chat) {
  const { id, archived, ephemere } = chat;
  return {
    pin: pinAction(ui, chat),
    mute: muteAction(ui, chat),
    lifetime: {
      icon: 'clock',
      label: ephemere?.duree ? t('ephemere.menu', { duree: t(cleDuree(ephemere.duree)) }) : t('ephemere.activate'),
      hint: t('ephemere.menuHint'),
      onSelect: () => ui.reglerEphemere(chat),
    },
    markRead: {
      icon: 'check',
      label: t('list.markRead'),
      hint: t('list.markReadHint'),
      onSelect: async () => {
        await ui.app.markRead(id);
        ui.renderAll();
      },
    },
    archive: {
      icon: 'archive',
      label: t(archived ? 'chat.unarchive' : 'chat.archive'),
      hint: t(archived ? 'list.unarchiveHint' : 'list.archiveHint'),
      onSelect: async () => {
        const isArchived = await ui.app.archiveChat(id, !archived);
        if (isArchived === null) return;
        toast(t(isArchived ? 'toast.archived' : 'toast.unarchived'), 'success');
        ui.renderList();
      },
    },
    remove: {
      icon: 'trash',
      label: t('chat.deleteChat'),
      hint: t('list.deleteChatHint'),
      danger: true,
      onSelect: () => deleteChat(ui, id),
    },
  } satisfies Record<string, SheetItem>;
}

async function deleteChat(ui: Ui, chatId: string): Promise<void> {
  const confirmed = await confirmDialog({
    title: t('chat.deleteChat'),
    message: t(isGroupChat(chatId) ? 'chat.deleteChatGroup' : 'chat.deleteChatConfirm'),
    confirmLabel: t('modal.delete'),
    danger: true,
  });
  if (!confirmed) return;
  await ui.app.deleteChat(chatId);
  ui.renderAll();
  toast(t('toast.chatDeleted'), 'success');
}
