// The create button and where it leads.
import { normalizeKelvoId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { $, type SheetItem } from '../kit/dom.ts';
import { floatingMenu } from './floating-menu.ts';
import type { Tab } from './types.ts';
import type { Ui } from './ui.ts';
import { openLoaded, showWaiting } from './waiting.ts';

/** The menu keeps this distance from the pane's edge and from the button below it. */
const EDGE = 10;
const GAP = 12;

interface CreateAction {
  icon: string;
  label: string;
  popup: 'menu' | 'dialog';
  run: (ui: Ui) => void;
}

/** What can be created on each tab; a tab without an entry has no create button. */
const ACTIONS: Partial<Record<Tab, CreateAction>> = {
  chats: { icon: 'edit', label: 'compose.new', popup: 'menu', run: composeMenu },
  contacts: { icon: 'plus', label: 'compose.addContact', popup: 'dialog', run: addContact },
  groups: { icon: 'group', label: 'compose.groupMenu', popup: 'menu', run: groupComposeMenu },
};

const dialogs = () => showWaiting(import('../profiles/nouveau.ts'));

/** Opens the dialog that begins a conversation. */
export const newConversation = (ui: Ui): Promise<void> =>
  openLoaded(dialogs(), ({ openNewConversationModal }) => openNewConversationModal(ui));

function addContact(ui: Ui): Promise<void> {
  return openLoaded(dialogs(), ({ openNewChatModal }) => openNewChatModal(ui, '', { title: t('compose.addContact') }));
}

/** Opens the dialog that creates a group. */
export const newGroup = (ui: Ui): Promise<void> => openLoaded(dialogs(), ({ openNewGroupModal }) => openNewGroupModal(ui));

/** Opens the scanner of invitations. */
export const scan = (ui: Ui): Promise<void> => openLoaded(import('../account/scan.ts'), ({ openScanModal }) => openScanModal(ui));

/** Shows the code by which others add this account. */
export const showOwnCode = (ui: Ui): Promise<void> =>
  openLoaded(import('../profiles/invitations.ts'), ({ openInviteModal }) => openInviteModal(ui));

const groupItem = (ui: Ui, iconName: string): SheetItem => ({
  icon: iconName,
  label: t('compose.newGroup'),
  hint: t('compose.newGroupHint'),
  onSelect: () => newGroup(ui),
});

/** Fits the create button to the tab. */
export function applyComposeButton(ui: Ui): void {
  const quick = $('#list-compose-quick');
  if (quick) {
    quick.title = t('list.composeQuick');
    quick.setAttribute('aria-label', quick.title);
  }
  const button = $('#btn-compose');
  if (!button) return;
  const action = ACTIONS[ui.nav];
  button.classList.toggle('hidden', !action);
  button.removeAttribute('aria-haspopup');
  button.removeAttribute('aria-expanded');
  if (!action) return;
  button.title = t(action.label);
  button.setAttribute('aria-label', button.title);
  $('use', button)?.setAttribute('href', `#i-${action.icon}`);
  button.setAttribute('aria-haspopup', action.popup);
  if (action.popup === 'menu') button.setAttribute('aria-expanded', String(!!ui._fabMenuCleanup));
}

/** What the create button does on this tab. */
export function composeAction(ui: Ui): void {
  ACTIONS[ui.nav]?.run(ui);
}

function composeMenu(ui: Ui): void {
  toggleFabMenu(ui, [
    { icon: 'edit', label: t('compose.new'), hint: t('compose.newHint'), onSelect: () => newConversation(ui) },
    groupItem(ui, 'group'),
    { icon: 'user-plus', label: t('compose.addContact'), hint: t('compose.addContactHint'), onSelect: () => addContact(ui) },
    { icon: 'qr', label: t('scan.open'), hint: t('compose.scanHint'), onSelect: () => scan(ui) },
  ]);
}

function groupComposeMenu(ui: Ui): void {
  toggleFabMenu(ui, [
    groupItem(ui, 'plus'),
    { icon: 'qr', label: t('compose.joinGroup'), hint: t('compose.joinGroupHint'), onSelect: () => scan(ui) },
  ]);
}

function toggleFabMenu(ui: Ui, items: SheetItem[]): void {
  if (ui._fabMenuCleanup) closeFabMenu(ui);
  else openFabMenu(ui, items);
}

function openFabMenu(ui: Ui, items: SheetItem[]): void {
  const opener = $('#btn-compose');
  const pane = $('.list-pane');
  if (!opener || !pane) return;
  const { menu, release } = floatingMenu({
    className: 'fab-menu',
    label: t('compose.menu'),
    items,
    opener,
    dismiss: () => closeFabMenu(ui),
  });
  const right = pane.clientWidth - opener.offsetLeft - opener.offsetWidth;
  menu.style.right = `${Math.max(EDGE, right)}px`;
  menu.style.bottom = `${pane.clientHeight - opener.offsetTop + GAP}px`;
  pane.append(menu);
  opener.classList.add('is-open');
  opener.setAttribute('aria-expanded', 'true');
  ui._fabMenuCleanup = release;
  menu.focus({ preventScroll: true });
}

/** Closes the floating menu. */
export function closeFabMenu(ui: Ui): void {
  ui._fabMenuCleanup?.();
  ui._fabMenuCleanup = null;
  const opener = $('#btn-compose');
  opener?.classList.remove('is-open');
  if (opener?.getAttribute('aria-haspopup') === 'menu') opener.setAttribute('aria-expanded', 'false');
}

/** Opens the dialog that adds a contact, with the id in the form in which it was sent. A link may have brought it, which nobody presses again. */
export async function openAddContact(ui: Ui, id: string): Promise<void> {
  const { openNewChatModal } = await dialogs();
  openNewChatModal(ui, normalizeKelvoId(id) ? id.trim() : id, { title: t('compose.addContact') });
}

/** Adds the contact whose id was typed. */
export function addContactById(ui: Ui, id: string): void {
  void openAddContact(ui, id);
}
