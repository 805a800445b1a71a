// Selected conversations, and the menu of one.
import { cleDuree, DUREES } from '../../core/store/ephemere.ts';
import { cleEtiquette, ETIQUETTES } from '../../core/store/etiquettes.ts';
import type { Chat } from '../../core/store/types.ts';
import { t } from '../../i18n/first.ts';
import { changeGroup } from '../groups/errors.ts';
import { $, confirmDialog, openActionSheet, type SheetItem, toast } from '../kit/dom.ts';
import { chatActions } from './chat-actions.ts';
import { floatingMenu } from './floating-menu.ts';
import { isGroup } from './list-rows.ts';
import { hasSheet, openChatSheet } from './sheets.ts';
import { ONGLETS_LISTE } from './tabs.ts';
import type { Ui } from './ui.ts';

// ---- Selection

/** Exactly the rows of the conversations tab. */
const listedChats = ({ app }: Ui): string[] => [...app.chatsList(), ...app.archivedChats()].map(({ id }) => id);

/** Begins to select conversations. */
export function startSelection(ui: Ui, chatId: string | null = null): void {
  const hadFocus = document.activeElement === $('#list-select-toggle');
  if (ui.nav !== 'chats') ui.setNav('chats');
  ui.setListSearchOpen(false);
  ui.selectionMode = true;
  ui.selection.clear();
  if (chatId) ui.selection.add(chatId);
  ui.renderList();
  if (hadFocus) $('#list-selection-close')?.focus(); // the button pressed is out of sight now
}

/** Ends the selection. */
export function exitSelection(ui: Ui): void {
  if (!ui.selectionMode) return;
  const hadFocus = document.activeElement?.matches('#list-selection-close, #selection-bar *');
  ui.selectionMode = false;
  ui.selection.clear();
  ui.renderList();
  if (hadFocus) $('#list-select-toggle')?.focus(); // the button pressed is out of sight now
}

/** Selects a conversation or leaves it out. */
export function toggleSelection(ui: Ui, chatId: string): void {
  if (!ui.selectionMode) return;
  if (!ui.selection.delete(chatId)) ui.selection.add(chatId);
  ui.renderList();
}

/** Selects all conversations or none. */
export function toggleSelectAll(ui: Ui): void {
  const listed = listedChats(ui);
  if (ui.selection.size >= listed.length) ui.selection.clear();
  else for (const id of listed) ui.selection.add(id);
  ui.renderList();
}

/** Deletes the selected conversations after asking. */
export async function deleteSelection(ui: Ui): Promise<void> {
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
  exitSelection(ui);
  ui.renderAll();
  toast(t(n === 1 ? 'toast.chatDeleted' : 'toast.chatsDeleted'), 'success');
}

/** Fits the list's head and the selection bar to the mode. */
export function renderSelectionBar(ui: Ui): void {
  const isOnChats = ui.nav === 'chats';
  const isActive = ui.selectionMode && isOnChats;
  const hide = (id: string, hidden: boolean) => $(`#${id}`)?.classList.toggle('hidden', hidden);
  $('#app')?.classList.toggle('is-selection', isActive);
  hide('list-select-toggle', isActive || !isOnChats);
  $('#list-select-toggle')?.setAttribute('aria-pressed', String(isActive));
  hide('list-selection-close', !isActive);
  hide('list-search-toggle', isActive);
  hide('list-compose-quick', isActive || !ONGLETS_LISTE.includes(ui.nav));
  hide('selection-bar', !isActive);
  if (!isActive) return;

  const listed = new Set(listedChats(ui));
  for (const id of ui.selection) if (!listed.has(id)) ui.selection.delete(id);
  const n = ui.selection.size;
  const all = $<HTMLButtonElement>('#selection-all');
  if (all) {
    all.textContent = t(listed.size > 0 && n >= listed.size ? 'list.deselectAll' : 'list.selectAll');
    all.disabled = !listed.size;
  }
  const remove = $<HTMLButtonElement>('#selection-delete');
  if (remove) remove.disabled = !n;
  const label = $('#selection-delete-label');
  if (label) label.textContent = t('list.deleteCount', { n });
}

// ---- Menu of one conversation

/** The menu is never further right or lower than this far from the window's right and lower edge. */
const ROOM = { width: 330, height: 420 };
const EDGE = 8;

let openMenu: (() => void) | null = null;

/** Opens a conversation's menu: where the pointer is, or beside the row that a finger holds. */
export function chatContextMenu(ui: Ui, event: unknown, chat: Chat): void {
  openMenu?.();
  const { clientX, clientY, currentTarget } = event as Partial<MouseEvent>;
  const row = (currentTarget as Element | null | undefined)?.getBoundingClientRect();
  const x = clientX || (row ? row.left + 24 : 40);
  const y = clientY || (row ? row.top + row.height / 2 : 80);
  const left = Math.max(EDGE, Math.min(x, innerWidth - ROOM.width));
  const top = Math.max(EDGE, Math.min(y, innerHeight - ROOM.height));

  const dismiss = () => {
    openMenu = null;
    release();
  };
  const { menu, release } = floatingMenu({
    className: 'menu chat-menu',
    label: chat.name || t('chat.moreOptions'),
    items: menuItems(ui, chat),
    dismiss,
    isPressed: !(event instanceof Event),
  });
  menu.style.left = `${left}px`;
  menu.style.top = `${top}px`;
  menu.style.setProperty('--room', `${innerHeight - top - EDGE}px`);
  document.body.append(menu);
  openMenu = dismiss;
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
    ...(hasSheet(ui, chat) ? [details] : []),
    { icon: 'flag', label: t('etiquettes.menu'), hint: t('etiquettes.title'), onSelect: () => chooseLabel(ui, id) },
    { icon: 'download', label: t('export.menu'), hint: t('export.menuHint'), onSelect: () => exportChat(ui, id) },
    { icon: 'checks', label: t('list.select'), hint: t('list.selectHint'), onSelect: () => ui.startSelection(id) },
  ];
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
  if (await changeGroup(() => ui.app.leaveGroup(chatId))) ui.renderAll();
}

/** Lets the user choose how long messages live. */
export function reglerEphemere(ui: Ui, chat: Chat): void {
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
