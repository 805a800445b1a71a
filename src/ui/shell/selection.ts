// Selected conversations.
import { t } from '../../i18n/first.ts';
import { $ } from '../kit/dom.ts';
import { ONGLETS_LISTE } from './tabs.ts';
import type { Ui } from './ui.ts';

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
