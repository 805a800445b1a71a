// What can be done with a conversation, from its row and from inside.
import { cleDuree, DUREES } from '../../core/store/ephemere.ts';
import type { Chat } from '../../core/store/types.ts';
import { isGroupChat } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { confirmDialog, openActionSheet, type SheetItem, toast } from '../kit/dom.ts';
import { muteAction, pinAction } from './chat-row.ts';
import { exitSelection } from './selection.ts';
import type { Ui } from './ui.ts';

/** What the menu of a conversation's row and the options inside the conversation both offer. */
export function chatActions(ui: Ui, chat: Chat) {
  // Read once, when the menu is built. The handlers below work with this id and this archived
  // state, even if the chat changes while the menu is open.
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
      // The redraw waits for the store, so the rows are drawn from a chat already marked as read.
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
        // Asks for the opposite of the state the label was built from, rather than toggling
        // whatever holds at the press. The toast follows the state that comes back, and null ends
        // the action with neither toast nor redraw.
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

/**
 * Both the row's menu and the options inside the conversation end here. Nothing touches the store
 * before the dialog is confirmed, and a refusal leaves everything as it was.
 */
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

/** Deletes the selected conversations after asking. */
export async function deleteSelection(ui: Ui): Promise<void> {
  // Copied before the dialog opens: the number in the question and the ids deleted afterwards stay
  // the same, even if the selection changes in between.
  const ids = [...ui.selection];
  const n = ids.length;
  if (!n) return;
  const confirmed = await confirmDialog({
    title: t('list.deleteSelected'),
    message: t('list.deleteSelectedConfirm', { n }),
    confirmLabel: t('modal.delete'),
    danger: true,
  });
  if (!confirmed) return;
  try {
    await ui.app.deleteChats(ids);
  } catch (error) {
    console.error('[kelvo] suppression incomplète', error);
    toast(t('group.err.inconnue'), 'error'); // what is left stays selected, for another try
    return;
  }
  // Reached only when the whole deletion succeeded, as the catch above returns first. Leaving the
  // selection mode earlier would lose the ids needed for another try.
  exitSelection(ui);
  ui.renderAll();
  toast(t(n === 1 ? 'toast.chatDeleted' : 'toast.chatsDeleted'), 'success');
}

/** Lets the user choose how long messages live. */
export function reglerEphemere(ui: Ui, chat: Chat): void {
  // A chat without a lifetime counts as 0, and the entry of DUREES equal to this value gets the
  // check icon and the "current" hint.
  const current = chat.ephemere?.duree ?? 0;
  openActionSheet({
    title: t('ephemere.title'),
    items: DUREES.map(duree => ({
      icon: duree === current ? 'check' : 'clock',
      label: t(cleDuree(duree)),
      hint: t(duree === current ? 'ephemere.current' : `${cleDuree(duree)}Hint`),
      onSelect: async () => {
        await ui.app.reglerEphemere(chat.id, duree);
        toast(t('ephemere.done'), 'success');
      },
    })),
  });
}
