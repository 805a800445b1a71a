// The menu of one conversation. It comes when one is first asked for, or before.
import { cleEtiquette, ETIQUETTES } from '../../core/store/etiquettes.ts';
import type { Chat } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { changeGroup } from '../groups/errors.ts';
import { confirmDialog, openActionSheet, type SheetItem, toast } from '../kit/dom.ts';
import { chatActions } from './chat-actions.ts';
import { floatingMenu } from './floating-menu.ts';
import { isGroup, type MenuPlace } from './list-rows.ts';
import { openChatSheet } from './sheets.ts';
import type { Ui } from './ui.ts';

/** The menu is never further right or lower than this far from the window's right and lower edge. */
const ROOM = { width: 330, height: 420 };
/**
 * Least distance in pixels between the menu and the window's edges, used for its position and for
 * the height it may take.
 */
const EDGE = 8;

/**
 * Closes the menu now open, or null when there is none. It is shared by all calls, which is how a
 * new menu gets rid of the one before it.
 */
let openMenu: (() => void) | null = null;

/** Opens a conversation's menu at this place. */
export function openChatMenu(ui: Ui, { x, y, isPressed }: MenuPlace, chat: Chat): void {
  // Comes first, because the old menu's dismiss sets openMenu to null and would otherwise wipe the
  // entry of the new one.
  openMenu?.();
  // The outer max wins in a small window: at a height of 400, 400 - 420 gives -20, and the menu
  // starts at 8 instead of above the window.
  const left = Math.max(EDGE, Math.min(x, innerWidth - ROOM.width));
  const top = Math.max(EDGE, Math.min(y, innerHeight - ROOM.height));

  // Uses release, which only gets its value from the call below, so it can't run before
  // floatingMenu has returned.
  const dismiss = () => {
    openMenu = null;
    release();
  };
  const { menu, release } = floatingMenu({
    className: 'menu chat-menu',
    label: chat.name || t('chat.moreOptions'),
    items: menuItems(ui, chat),
    dismiss,
    isPressed,
  });
  menu.style.left = `${left}px`;
  menu.style.top = `${top}px`;
  // The height left under the menu's top: 600 - 180 - 8 gives 412px in a window 600 high.
  menu.style.setProperty('--room', `${innerHeight - top - EDGE}px`);
  document.body.append(menu);
  openMenu = dismiss;
  // The menu takes the focus without making the page scroll to it.
  menu.focus({ preventScroll: true });
}

function menuItems(ui: Ui, chat: Chat): SheetItem[] {
  const { id } = chat;
  const { pin, mute, lifetime, markRead, archive, remove } = chatActions(ui, chat);
  const details = { icon: 'info', label: t('info.title'), hint: t('list.detailsHint'), onSelect: () => openChatSheet(ui, id) };
  const items: SheetItem[] = [
    pin,
    mute,
    lifetime,
    markRead,
    archive,
    details,
    { icon: 'flag', label: t('etiquettes.menu'), hint: t('etiquettes.title'), onSelect: () => chooseLabel(ui, id) },
    { icon: 'download', label: t('export.menu'), hint: t('export.menuHint'), onSelect: () => exportChat(ui, id) },
    { icon: 'checks', label: t('list.select'), hint: t('list.selectHint'), onSelect: () => ui.startSelection(id) },
  ];
  // Only a group can be left. The entry is added late so that the two red ones, leaving and
  // deleting, stand together at the end.
  if (isGroup(chat)) {
    items.push({
      icon: 'logout',
      label: t('info.leave'),
      hint: t('info.leaveHint'),
      danger: true,
      onSelect: () => leave(ui, id),
    });
  }
  return [...items, remove];
}

async function exportChat(ui: Ui, chatId: string): Promise<void> {
  const { exporterConversationChat } = await import('../conversation/export.ts');
  await exporterConversationChat(ui, chatId);
}

function chooseLabel(ui: Ui, chatId: string): void {
  // Called once per entry to fix its label, it returns the handler that runs on the press. Null
  // takes the label away. When the store refuses, the error toast is shown and the list isn't
  // redrawn.
  const choose = (label: string | null) => async () => {
    try {
      await ui.app.etiqueterChat(chatId, label);
    } catch {
      toast(t('etiquettes.invalide'), 'error');
      return;
    }
    toast(t('etiquettes.appliquee'), 'success');
    ui.renderList();
  };
  openActionSheet({
    title: t('etiquettes.title'),
    items: [
      { icon: 'close', label: t('etiquettes.aucune'), onSelect: choose(null) },
      ...ETIQUETTES.map(label => ({ icon: 'flag', label: t(cleEtiquette(label)), onSelect: choose(label) })),
    ],
  });
}

async function leave(ui: Ui, chatId: string): Promise<void> {
  const confirmed = await confirmDialog({
    title: t('info.leave'),
    message: 'Quitter ce groupe ? Son historique sera supprimé de cet appareil.',
    confirmLabel: t('info.leave'),
    danger: true,
  });
  if (!confirmed) return;
  // The screen is redrawn only if changeGroup reports success.
  if (await changeGroup(() => ui.app.leaveGroup(chatId))) ui.renderAll();
}
