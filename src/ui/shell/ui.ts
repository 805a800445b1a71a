// The frame of the application: the fields of its controller, and a method for each thing that it does.
import type { App } from '../../core/store/store.ts';
import type { Chat, Message, Settings } from '../../core/store/types.ts';
import type { Language } from '../../i18n/first.ts';
import { GestionnaireAppels } from '../calls/appels.ts';
import type { ChatView } from '../conversation/chat.ts';
import { $ } from '../kit/dom.ts';
import * as actions from './actions.ts';
import * as appearance from './appearance.ts';
import * as badges from './badges.ts';
import * as compose from './compose.ts';
import { renderList } from './list.ts';
import { menuPlace, untilNextPress } from './list-rows.ts';
import * as navigation from './navigation.ts';
import * as selection from './selection.ts';
import type { ContactsTab, Pane, Tab } from './types.ts';
import { openLoaded, showWaiting } from './waiting.ts';
import { bind, bindApp } from './wiring.ts';

const chatActions = () => import('./chat-actions.ts');
const ownAccount = () => import('./own-account.ts');
const messageActions = () => import('./message-actions.ts');

/**
 * The controller of the main screen: one for each page, built once an account is there and never torn down.
 * It holds the navigation state, owns the conversation view and turns the store's events into redraws.
 */
export class Ui {
  static readonly LIST_MIN = 260;
  static readonly LIST_MAX = 560;

  readonly app: App;
  readonly calls: GestionnaireAppels;
  nav: Tab = 'chats';
  query = '';
  activeChatId: string | null = null;
  highlightId: string | null = null;
  pane: Pane = 'list';
  contactsTab: ContactsTab = 'amis';
  selectionMode = false;
  selection = new Set<string>();
  /** The single conversation view; null until the first conversation opens. */
  chat: ChatView | null = null;
  _chatPromesse: Promise<ChatView> | null = null;
  /** The opening of a conversation that is under way. */
  _opening: symbol | null = null;

  _bannerKey: string | null = null;
  /** The server no longer has this page's files. */
  _isReplaced = false;
  _fabMenuCleanup: (() => void) | null = null;
  audioCtx?: AudioContext;
  _rechercheJeton = 0;
  _rowPress: number | null = null;
  _rowPressFired = false;
  _contactPress: number | null = null;
  _contactPressFired = false;

  constructor(app: App) {
    this.app = app;
    this.calls = new GestionnaireAppels(this);
    $('#app')!.dataset.view = this.nav;
    bind(this);
    bindApp(this);
    appearance.applySettings(this);
    this.bindListResizer();
    this.renderAll();
  }

  /** Redraws everything. */
  renderAll(): void {
    this.renderList();
    this.renderBadges();
    this.renderConn();
    this.applyComposeButton();
    this.renderWelcome();
    this.redrawChat();
  }

  /** Redraws the list pane. */
  renderList(): void {
    renderList(this);
  }

  /** Redraws the open conversation where it is being read; its own `render` shows the end. */
  redrawChat(): void {
    this.chat?.updateEntete();
    this.chat?.renderMessages();
  }

  /** Accepts a contact request and redraws. */
  async acceptContact(id: string): Promise<void> {
    await this.app.acceptContact(id);
    this.renderAll();
  }

  /** Declines a contact request and redraws. */
  async rejectContact(id: string): Promise<void> {
    await this.app.rejectContact(id);
    this.renderAll();
  }

  // Tabs, panes, conversations

  /** Shows a tab. */
  setNav(tab: Tab): void {
    navigation.setNav(this, tab);
  }

  /** Shows an inner tab of the contacts page. */
  setContactsTab(tab: string): void {
    navigation.setContactsTab(this, tab);
  }

  /** Opens or closes the list search. */
  setListSearchOpen(open: boolean): void {
    navigation.setListSearchOpen(this, open);
  }

  /** Shows the list or the conversation where only one fits. */
  showPane(pane: Pane): void {
    navigation.showPane(this, pane);
  }

  /** Opens a conversation, at a message when one is named. */
  openChat(chatId: string, highlightId: string | null = null): Promise<void> {
    return navigation.openChat(this, chatId, highlightId);
  }

  /** Opens the conversation with a person. */
  openChatWithContact(peerId: string): Promise<void> {
    return navigation.openChatWithContact(this, peerId);
  }

  /** The platform's back action; false when there is nothing to go back from. */
  fermerSiPossible(): boolean {
    return navigation.fermerSiPossible(this);
  }

  /** Redraws the panel shown without a conversation. */
  renderWelcome(): void {
    navigation.renderWelcome(this);
  }

  /** The conversation view, loaded on first need. */
  _assurerChat(): Promise<ChatView> {
    return navigation._assurerChat(this);
  }

  /** Tells the store which conversation can be seen. */
  _syncActiveChat(): void {
    navigation._syncActiveChat(this);
  }

  // Badges, connection, version

  /** Redraws the unread and request counts. */
  renderBadges(): void {
    badges.renderBadges(this);
  }

  /** Redraws the connection line. */
  renderConn(): void {
    badges.renderConn(this);
  }

  /** Offers to load the page again when the server has replaced its files. */
  offerReload(): void {
    badges.offerReload(this);
  }

  /** Asks whether the server has a newer build. */
  recheckServerBuild(): Promise<void> {
    return badges.recheckServerBuild(this);
  }

  // Creating, incoming links

  /** Fits the create button to the tab. */
  applyComposeButton(): void {
    compose.applyComposeButton(this);
  }

  /** What the create button does on this tab. */
  composeAction(): void {
    compose.composeAction(this);
  }

  /** Closes the floating menu. */
  closeFabMenu(): void {
    compose.closeFabMenu(this);
  }

  /** Asks to join a group from its invitation. */
  async joinGroupFromLink(groupId: string, inviterId: string, jeton: string | null = null): Promise<void> {
    const { joinGroupFromLink } = await showWaiting(import('./joining.ts'));
    await joinGroupFromLink(this, groupId, inviterId, jeton);
  }

  /** Opens the dialog that adds a contact. */
  openAddContact(id: string): void {
    compose.openAddContact(this, id);
  }

  /** Adds the contact of an incoming link. */
  addContactById(id: string): void {
    compose.addContactById(this, id);
  }

  // Selection, conversation menu

  /** Begins to select conversations. */
  startSelection(chatId: string | null = null): void {
    selection.startSelection(this, chatId);
  }

  /** Ends the selection. */
  exitSelection(): void {
    selection.exitSelection(this);
  }

  /** Selects a conversation or leaves it out. */
  toggleSelection(chatId: string): void {
    selection.toggleSelection(this, chatId);
  }

  /** Selects all conversations or none. */
  toggleSelectAll(): void {
    selection.toggleSelectAll(this);
  }

  /** Deletes the selected conversations after asking. */
  deleteSelection(): Promise<void> {
    return openLoaded(chatActions(), ({ deleteSelection }) => deleteSelection(this));
  }

  /** Redraws the selection bar. */
  renderSelectionBar(): void {
    selection.renderSelectionBar(this);
  }

  /** Opens a conversation's menu. */
  async chatContextMenu(event: unknown, chat: Chat): Promise<void> {
    const place = menuPlace(event);
    const { nav, pane } = this;
    const next = untilNextPress();
    const { openChatMenu } = await showWaiting(import('./chat-menu.ts'));
    if (!next.aborted && this.nav === nav && this.pane === pane && !this.app.isLocked) openChatMenu(this, place, chat);
  }

  /** Lets the user choose how long messages live. */
  async reglerEphemere(chat: Chat): Promise<void> {
    const { reglerEphemere } = await chatActions(); // the entry that leads here has loaded it
    reglerEphemere(this, chat);
  }

  // Settings in force

  /** Saves a setting and applies it. */
  setSetting<K extends keyof Settings>(key: K, value: Settings[K]): Promise<void> {
    return appearance.setSetting(this, key, value);
  }

  /** Has this device woken by pushes, or no more; resolves when the setting tells what was reached. */
  setPush(value: boolean): Promise<void> {
    return appearance.setPush(this, value);
  }

  /** Changes the language. */
  setLanguage(code: Language): void {
    appearance.setLanguage(this, code);
  }

  /** Changes to the other language. */
  toggleLanguage(): void {
    appearance.toggleLanguage(this);
  }

  /** Goes to the next theme. */
  cycleTheme(): void {
    appearance.cycleTheme(this);
  }

  /** Applies the theme. */
  applyTheme(): void {
    appearance.applyTheme(this);
  }

  /** Applies the list density. */
  applyDensity(): void {
    appearance.applyDensity(this);
  }

  /** Applies the size of message texts. */
  applyTextScale(): void {
    appearance.applyTextScale(this);
  }

  /** Applies the conversation background. */
  applyChatBackground(): void {
    appearance.applyChatBackground(this);
  }

  /** Applies the accent colour. */
  applyAccent(): void {
    appearance.applyAccent(this);
  }

  /** Applies the list's width. */
  applyListWidth(): void {
    appearance.applyListWidth(this);
  }

  /** Lets the user drag the list's width. */
  bindListResizer(): void {
    appearance.bindListResizer(this);
  }

  // Forwarding, reports, end of a session, notifications

  /** Lets the user choose where a message goes. */
  forwardMessage(fromChatId: string, msg: Message): Promise<void> {
    return openLoaded(messageActions(), ({ forwardMessage }) => forwardMessage(this, fromChatId, msg));
  }

  /** Opens the report dialog. */
  reportMessage(chatId: string, msg: Message): Promise<void> {
    return openLoaded(messageActions(), ({ reportMessage }) => reportMessage(this, chatId, msg));
  }

  /** Deletes a message after asking. */
  confirmDeleteMessage(chatId: string, msg: Message): Promise<void> {
    return openLoaded(messageActions(), ({ confirmDeleteMessage }) => confirmDeleteMessage(this, chatId, msg));
  }

  /** Signs out after asking. */
  logout(): Promise<void> {
    return openLoaded(ownAccount(), ({ logout }) => logout(this));
  }

  /** Erases everything here after asking. */
  wipeAll(): Promise<void> {
    return openLoaded(ownAccount(), ({ wipeAll }) => wipeAll(this));
  }

  /** Copies the own id. */
  async copyMyId(): Promise<void> {
    const { copyMyId } = await ownAccount();
    await copyMyId(this);
  }

  /** Opens the key backup dialog. */
  exportBackup(): Promise<void> {
    return openLoaded(import('../account/key-backup.ts'), ({ openBackupModal }) => openBackupModal(this));
  }

  /** Shows a system notification. */
  notify(
    title: string,
    body: string,
    onClick: (() => void) | null = null,
    data: Record<string, unknown> | null = null,
  ): Promise<void> {
    return actions.notify(this, title, body, onClick, data);
  }

  /** Plays the message tone. */
  beep(): void {
    actions.beep(this);
  }
}
