import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import type { Ui } from '../shell/ui.ts';
import * as actions from './actions.ts';
import * as bulle from './bulle.ts';
import * as cartes from './cartes.ts';
import * as composeur from './composeur.ts';
import * as entete from './entete.ts';
import * as liste from './liste.ts';
import * as message from './message.ts';
import { type Noeuds, trouverNoeuds } from './noeuds.ts';
import * as recherche from './recherche.ts';
import type { MessageAction } from './types.ts';

/** The single conversation view: it shows one conversation at a time and holds no data of its own. */
export class ChatView {
  readonly ui: Ui;
  readonly app: App;
  readonly nodes: Noeuds;
  chatId: string | null = null;
  renderScheduled = false;
  /** Where the "new messages" marker stands. */
  firstUnreadId: string | null = null;
  _scrollUtilisateur = 0;
  _bottomSeenTs: number | null = null;
  _loadingOlder = false;
  _capsuleTimer: number | null = null;
  _pinIndex = 0;
  replyTo: Message | null = null;
  _brouillonChatId: string | null = null;
  _brouillonTimer: number | null = null;
  searchQuery = '';
  searchMatches: string[] = [];
  searchIndex = 0;
  objectUrls = new Map<string, string>();
  /** Created and owned by the translations. */
  traductions?: Map<string, unknown>;

  constructor(ui: Ui) {
    this.ui = ui;
    this.app = ui.app;
    this.nodes = trouverNoeuds();
  }

  /** Opens a conversation, at a message when one is named. */
  open(_chatId: string, _highlightId: string | null = null): Promise<void> {
    throw new Error('open: under construction');
  }

  /** Closes the conversation and shows the welcome panel. */
  close(): void {
    throw new Error('close: under construction');
  }

  /** Redraws the header and the whole list, at its end. */
  render(): void {
    throw new Error('render: under construction');
  }

  /** Redraws the list soon; several calls cost one redraw. */
  renderMessages(_force = false): void {
    throw new Error('renderMessages: under construction');
  }

  /** Redraws the header only. */
  updateEntete(): void {
    throw new Error('updateEntete: under construction');
  }

  /** Replaces one message's element. */
  updateMessage(_msg: Message): void {
    throw new Error('updateMessage: under construction');
  }

  /** Moves the progress mark of a file under way. */
  updateTransferProgress(_attachmentId: string, _ratio: number): void {
    throw new Error('updateTransferProgress: under construction');
  }

  // Header, banners, options

  /** Redraws the header and the banners. */
  _peindreEntete(): void {
    entete._peindreEntete(this);
  }

  /** Redraws the typing line. */
  updateTyping(): void {
    entete.updateTyping(this);
  }

  /** Redraws the status banner. */
  _renderStatut(): void {
    entete._renderStatut(this);
  }

  /** Opens the conversation's options. */
  openChatOptions(): void {
    entete.openChatOptions(this);
  }

  // Message list

  /** Draws the list anew; keeps the reader's place unless told to show the end. */
  _rebuildList(forceScroll = false): void {
    liste._rebuildList(this, forceScroll);
  }

  /** Shows the newest message. */
  scrollToBottom(options: { instant?: boolean } = {}): void {
    liste.scrollToBottom(this, options);
  }

  /** Puts older messages above. */
  loadOlder(): Promise<void> {
    return liste.loadOlder(this);
  }

  /** Follows the reader: older pages, the button back to the end. */
  _onScroll(): void {
    liste._onScroll(this);
  }

  /** Redraws the button back to the end. */
  _majScrollDown(): void {
    liste._majScrollDown(this);
  }

  /** Scrolls to a message and highlights it. */
  _flashMessage(msgId: string): void {
    liste._flashMessage(this, msgId);
  }

  /** Whether the newest message is in view. */
  _isAtBottom(): boolean {
    return liste._isAtBottom(this);
  }

  // One message

  /** Builds a message's element. */
  _messageNode(msg: Message, options: { followUp?: boolean; lastOfGroup?: boolean } = {}): HTMLElement {
    return message._messageNode(this, msg, options);
  }

  /** Menu, reply and reaction gestures of a message. */
  _wireMessageGestures(node: HTMLElement, msg: Message): void {
    message._wireMessageGestures(this, node, msg);
  }

  /** Time and delivery mark. */
  _timeLine(msg: Message): HTMLElement {
    return message._timeLine(this, msg);
  }

  // Bubble content

  /** What stands in a message's bubble. */
  _bubbleContent(msg: Message): HTMLElement {
    return bulle._bubbleContent(this, msg);
  }

  /** A text with its links, mentions and search marks. */
  _richText(text: string, msg?: Message): DocumentFragment {
    return bulle._richText(this, text, msg);
  }

  /** Whether a text is only a few emoji, shown large. */
  _emojifier(text: string): boolean {
    return bulle._emojifier(this, text);
  }

  // Message actions

  /** What can be done with a message. */
  _actionsFor(msg: Message): MessageAction[] {
    return actions._actionsFor(this, msg);
  }

  /** Offers the quick reactions. */
  _quickReact(msg: Message, anchor?: HTMLElement): void {
    actions._quickReact(this, msg, anchor);
  }

  /** Opens the editor of an own message. */
  _editMessage(msg: Message): void {
    actions._editMessage(this, msg);
  }

  /** Offers the ways to delete a message. */
  _deleteMenu(msg: Message): void {
    actions._deleteMenu(this, msg);
  }

  // Search

  /** Opens or closes the search in the conversation. */
  toggleSearch(): void {
    recherche.toggleSearch(this);
  }

  /** Ends the search. */
  closeSearch(): void {
    recherche.closeSearch(this);
  }

  /** Finds messages. */
  runSearch(query: string): void {
    recherche.runSearch(this, query);
  }

  /** Goes to the next or previous match. */
  stepSearch(step: 1 | -1): void {
    recherche.stepSearch(this, step);
  }

  // Composer

  /** Puts the caret into the text field. */
  focusComposer(): void {
    composeur.focusComposer(this);
  }

  /** Quotes a message in the next one, or none. */
  setReply(msg: Message | null): void {
    composeur.setReply(this, msg);
  }

  /** Sends what is written. */
  sendCurrent(): Promise<void> {
    return composeur.sendCurrent(this);
  }

  /** Fits the field to its text. */
  _autoGrow(): void {
    composeur._autoGrow(this);
  }

  /** Shows the send or the voice button. */
  _majBoutonEnvoi(): void {
    composeur._majBoutonEnvoi(this);
  }

  /** Follows what is typed. */
  _onComposerInput(): void {
    composeur._onComposerInput(this);
  }

  /** Keys of the text field. */
  _onComposerKey(event: KeyboardEvent): void {
    composeur._onComposerKey(this, event);
  }

  /** Saves the draft soon. */
  _planifierBrouillon(): void {
    composeur._planifierBrouillon(this);
  }

  /** Saves the draft now. */
  _persisterBrouillon(): Promise<void> {
    return composeur._persisterBrouillon(this);
  }

  // Built-in cards and lines

  /** A message in a few words. */
  _quoteText(msg: Message): string {
    return cartes._quoteText(this, msg);
  }

  /** A line of the application's own in the list. */
  _statusLine(msg: Message): HTMLElement {
    return cartes._statusLine(this, msg);
  }

  /** A call's line in the list. */
  _callNode(msg: Message): HTMLElement {
    return cartes._callNode(this, msg);
  }

  /** A time capsule. */
  _capsuleContent(msg: Message): HTMLElement {
    return cartes._capsuleContent(this, msg);
  }

  /** A deadline. */
  _echeanceContent(msg: Message): HTMLElement {
    return cartes._echeanceContent(this, msg);
  }

  /** An announcement. */
  _annonceContent(msg: Message): HTMLElement {
    return cartes._annonceContent(this, msg);
  }

  /** Lets the user choose a contact to share. */
  openContactPicker(): void {
    cartes.openContactPicker(this);
  }
}
