// Tabs and panes: what is in front, and which conversation can be seen.
import { t } from '../../i18n/first.ts';
import type { ChatView } from '../conversation/chat.ts';
import { $, $$, avatar, closeLightbox, closeTopModal, el, isDialogOpen, redraw } from '../kit/dom.ts';
import { isThere } from './presence.ts';
import { CONTACTS_TABS } from './tabs.ts';
import type { ContactsTab, Pane, Tab } from './types.ts';
import type { Ui } from './ui.ts';
import { showWaiting } from './waiting.ts';

/** At these widths the list and the conversation take turns. */
export const onePane = matchMedia('(width <= 900px)');

const RECENTS_MAX = 8;

/** Folds the list search and drops its filter; the caller redraws the list. */
function foldSearch(ui: Ui): void {
  $('#list-search-bar')?.classList.add('hidden');
  const toggle = $('#list-search-toggle');
  toggle?.classList.remove('is-active');
  toggle?.setAttribute('aria-expanded', 'false');
  $('#search-clear')?.classList.add('hidden');
  const field = $<HTMLInputElement>('#search-input');
  if (field) field.value = '';
  ui.query = '';
}

/** Shows a tab. */
export function setNav(ui: Ui, tab: Tab): void {
  ui.nav = tab;
  if (tab !== 'chats') {
    ui.selectionMode = false;
    ui.selection.clear();
  }
  $('#app')!.dataset.view = tab;
  for (const button of $$('[data-nav]')) {
    const isActive = button.dataset.nav === tab;
    button.classList.toggle('is-active', isActive);
    if (isActive) button.setAttribute('aria-current', 'page');
    else button.removeAttribute('aria-current');
  }
  ui.closeFabMenu();
  foldSearch(ui);
  ui.applyComposeButton();
  ui.renderList();
  revealContactsTab();
  ui._syncActiveChat();
}

/** On a phone the inner tabs are wider than the window. */
function revealContactsTab(): void {
  $('.contacts-tab.is-active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

/** Shows a tab's list to someone who asks for it, also where a conversation covers it. */
export function goToTab(ui: Ui, tab: Tab): void {
  ui._opening = null; // a conversation that is still loading no longer covers it
  if (onePane.matches) ui.showPane('list');
  ui.setNav(tab);
}

/** Shows an inner tab of the contacts page. */
export function setContactsTab(ui: Ui, tab: string): void {
  if (tab === ui.contactsTab || !(CONTACTS_TABS as readonly string[]).includes(tab)) return;
  ui.contactsTab = tab as ContactsTab;
  ui.renderList();
  revealContactsTab();
}

/** Opens or closes the list search. */
export function setListSearchOpen(ui: Ui, open: boolean): void {
  const bar = $('#list-search-bar');
  const toggle = $('#list-search-toggle');
  const field = $<HTMLInputElement>('#search-input');
  if (!bar || !toggle || !field) return;
  if (open) {
    bar.classList.remove('hidden');
    toggle.classList.add('is-active');
    toggle.setAttribute('aria-expanded', 'true');
    field.focus();
    return;
  }
  const isFiltered = field.value !== '';
  foldSearch(ui);
  if (isFiltered) ui.renderList();
}

/** Shows the list or the conversation where only one fits. */
export function showPane(ui: Ui, pane: Pane): void {
  const losesFocus = onePane.matches && pane === 'list' && $('#chat')?.contains(document.activeElement);
  ui.pane = pane;
  if (onePane.matches && pane === 'list') ui.chat?.setReply(null);
  for (const element of [$('#app')!, document.body]) element.dataset.pane = pane;
  if (pane === 'chat') {
    void changeListBelow(ui);
    ui.chat?.focusComposer();
  } else if (losesFocus) $('#list-body .row.is-active .row__title')?.focus({ preventScroll: true });
  ui._syncActiveChat();
}

/** Whether a conversation is open, and not behind the list or a full-width page. */
export function isChatOnTop(ui: Ui): boolean {
  if (!ui.chat?.chatId) return false;
  return onePane.matches ? ui.pane === 'chat' : ui.nav !== 'settings' && ui.nav !== 'discover';
}

/** Whether the open conversation's messages can be seen: the lock covers them too, and so does a call. */
export const isChatInSight = (ui: Ui): boolean => !ui.app.isLocked && !ui.calls.covers && isChatOnTop(ui);

/** Tells the store which conversation can be seen: only what arrives there is read by arriving. */
export function _syncActiveChat(ui: Ui): void {
  if (ui._opening && !ui.app.isLocked) return; // it would mark the former conversation read in passing
  const chatId = isChatInSight(ui) ? ui.chat!.chatId : null;
  if (ui.app.activeChatId !== chatId) ui.app.setActiveChat(chatId);
}

/** Leaves another tab and an open search for the list of conversations. */
function bringChatsForward(ui: Ui): void {
  if (ui.nav !== 'chats') ui.setNav('chats');
  else if (!$('#list-search-bar')?.classList.contains('hidden')) ui.setListSearchOpen(false);
}

/** On a phone the conversation glides over the list, which changes only when it is out of sight. */
async function changeListBelow(ui: Ui): Promise<void> {
  await Promise.allSettled(
    $('#chat-pane')!
      .getAnimations()
      .map(({ finished }) => finished),
  );
  if (ui.pane === 'chat') bringChatsForward(ui);
}

/** Opens a conversation, at a message when one is named. Of two that overlap, the one asked for last stays. */
export async function openChat(ui: Ui, chatId: string, highlightId: string | null = null): Promise<void> {
  const opening = Symbol(chatId);
  ui._opening = opening;
  try {
    ui.exitSelection();
    const view = ui.chat ?? (await showWaiting(ui._assurerChat()));
    if (ui._opening !== opening) return;
    await view.open(chatId, highlightId);
    if (ui._opening && ui._opening !== opening) return;
    if (ui._opening && !ui.app.chats.has(chatId)) bringChatsForward(ui);
    ui.activeChatId = view.chatId; // not the one asked for, which may be gone
  } finally {
    if (ui._opening === opening) {
      ui._opening = null;
      ui._syncActiveChat();
    }
  }
  if (ui.activeChatId && isChatInSight(ui)) await ui.app.markRead(ui.activeChatId);
  ui.renderBadges();
  ui.renderList();
}

/** Opens the conversation with a person. */
export function openChatWithContact(ui: Ui, peerId: string): Promise<void> {
  return ui.openChat(ui.app._ensureDmChat(peerId).id);
}

/** The platform's back action; false when there is nothing to go back from. */
export function fermerSiPossible(ui: Ui): boolean {
  if (ui.app.isLocked) return false;
  if (closeLightbox()) return true;
  if (isDialogOpen()) closeTopModal();
  else if (ui.calls.covers) return false;
  else if (ui.selectionMode) ui.exitSelection();
  else if (ui.pane === 'chat') ui.showPane('list');
  else return false;
  return true;
}

/** Redraws the contacts in the panel shown without a conversation. */
export function renderWelcome(ui: Ui): void {
  const strip = $('#empty-recents');
  if (!strip) return;
  const { app } = ui;
  const contacts = app
    .contactsList()
    .filter(contact => contact.added)
    .slice(0, RECENTS_MAX);
  strip.classList.toggle('hidden', !contacts.length);
  const buttons = contacts.map(({ id, name, avatar: picture }) =>
    el(
      'button',
      {
        type: 'button',
        className: 'recent',
        title: name,
        dataset: { key: id },
        on: { click: () => ui.openChatWithContact(id) },
      },
      avatar({ id, name, avatar: picture }, 'avatar--row'),
      el('span', { className: 'recent__name', dir: 'auto', text: name }),
      isThere(app, id) && el('span', { className: 'presence' }),
    ),
  );
  redraw(strip, buttons.length > 0 && el('p', { className: 'section-label', text: t('list.recentContacts') }), buttons);
}

/** The conversation view, loaded on first need. */
export async function _assurerChat(ui: Ui): Promise<ChatView> {
  if (ui.chat) return ui.chat;
  ui._chatPromesse ??= import('../conversation/chat.ts').then(({ ChatView }) => {
    ui.chat = new ChatView(ui);
    return ui.chat;
  });
  try {
    return await ui._chatPromesse;
  } catch (error) {
    ui._chatPromesse = null; // the next opening loads it again
    throw error;
  }
}
