// The open conversation: the fields of its view, and a method for each thing that it does.
import type { App } from '../../core/store/store.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import * as pollCard from '../coordination/poll-card.ts';
import { capsuleCard } from '../extras/capsule.ts';
import type { Line } from '../extras/traduction.ts';
import { annonceCard } from '../groups/annonce.ts';
import { toast } from '../kit/dom.ts';
import { toggleEmojiPanel } from '../media/emoji-button.ts';
import type { EmojiPanel } from '../media/emoji-panel.ts';
import * as position from '../media/position.ts';
import * as sharing from '../media/position-sharing.ts';
import * as recorder from '../media/recorder.ts';
import * as voice from '../media/voice-note.ts';
import type { Ui } from '../shell/ui.ts';
import { echeanceCard } from '../study/echeance.ts';
import * as actions from './actions.ts';
import * as albums from './albums.ts';
import * as attachments from './attachments.ts';
import * as bubble from './bubble.ts';
import * as composer from './composer.ts';
import * as contactCard from './contact-card.ts';
import * as header from './header.ts';
import * as menu from './joindre.ts';
import * as lines from './lines.ts';
import * as linkPreviews from './link-previews.ts';
import * as list from './list.ts';
import { bind } from './listeners.ts';
import * as mentions from './mentions.ts';
import * as message from './message.ts';
import { findNodes, type Nodes } from './nodes.ts';
import * as opening from './opening.ts';
import * as place from './place.ts';
import * as recentItems from './recent-items.ts';
import * as scrolling from './scrolling.ts';
import * as search from './search.ts';
import * as selection from './selection.ts';
import * as sending from './send-attachments.ts';
import { creerBrouillonPiecesJointes, type ImagePreparee, type Piece, type Tray } from './tray.ts';
import type { MessageAction } from './types.ts';
import * as viewer from './viewer.ts';

/**
 * The single conversation view: it shows one conversation at a time and reads the store at every redraw. Built once a page, on
 * the first opening; what it draws, the store's events bring up to date through the `Ui`.
 */
export class ChatView {
  readonly ui: Ui;
  readonly app: App;
  readonly nodes: Nodes;
  chatId: string | null = null;
  renderScheduled = false;
  /** Where the "new messages" marker stands. */
  firstUnreadId: string | null = null;
  /** When the reader last touched the list. */
  _scrollUtilisateur = 0;
  /** The time of the last message that was in view at the end. */
  _bottomSeenTs: number | null = null;
  _loadingOlder = false;
  _capsuleTimer: number | null = null;
  /** The pin shown; one for all conversations. */
  _pinIndex = 0;
  /** The opening that is under way or holds. */
  _opening: symbol | null = null;
  _drawing = new list.Drawing();
  /** The band that sums up what was missed. */
  _recap: HTMLElement | null = null;
  replyTo: Message | null = null;
  /** The page stays while a message is quoted. */
  _releaseReply: (() => void) | null = null;
  _brouillonChatId: string | null = null;
  _brouillonTimer: number | null = null;
  /** What stands in the text field was written in this page. */
  _isBusy = false;
  /** The draft that was put there last. */
  shownDraft = '';
  /** The suggestions under the text field's "@"; null where the page has no composer. */
  _mentionPanel: HTMLElement | null = null;
  _mentionListe: { id: string; nom: string }[] = [];
  _mentionIndex = -1;
  /** The part of the text that a suggestion replaces. */
  _mentionToken: { debut: number; fin: number } | null = null;
  /** What is known of addresses in texts, or the request for it. */
  _apercusLiens = new Map<string, linkPreviews.LinkPreview | Promise<linkPreviews.LinkPreview | null>>();
  searchQuery = '';
  /** Ids, oldest first. */
  searchMatches: string[] = [];
  searchIndex = 0;
  /** Addresses of files by attachment id, for as long as the page lives. */
  readonly objectUrls = new Map<string, string>();
  /** Attachments that say they are pictures and cannot be shown as such. */
  readonly _undrawable = new Set<string>();
  /** What was chosen and waits to be sent into the open conversation. */
  readonly piecesJointes: Tray;
  /** The same of the others, until they are opened again. */
  readonly _otherTrays = new Map<string, Piece[]>();
  _menuJoindre: menu.AttachMenu | null = null;
  /** The addresses that its pictures stand at, until it closes. */
  _urlsAttachSources: string[] = [];
  /** The batches on their way, of all conversations. */
  _envoisLocaux: sending.Batch[] = [];
  _localZone: HTMLElement | null = null;
  /** Set while files keep the page from reloading. */
  _releasePage: (() => void) | null = null;
  /** Attachments that direct links still carry, by their ids: their bubbles show them as waiting. */
  readonly _suivisEnvoi = new Map<string, sending.Tracking>();
  /** Ids of the messages that are selected; null outside the selection mode. */
  _selectionMedia: Set<string> | null = null;
  _selectionBarre: selection.SelectionBar | null = null;
  /** Plays the conversation's voice notes, one at a time. */
  readonly audio = new Audio();
  /** The message whose note is loaded in it, and how long its sender said that it is. */
  playingId: string | null = null;
  _dureeVocale = 0;
  /** Stands for the press that asked for a note last. */
  _voixDemandee: symbol | null = null;
  _vitesseVocale = 1;
  /** Where a note begins once its length is known. */
  _seekEnAttente: { id: string; fraction: number } | null = null;
  _voixGlissee: { id: string } | null = null;
  _chargementVocal: string | null = null;
  _enregistrement: recorder.Recording | null = null;
  /** The live share that this page keeps moving, whichever conversation is open. */
  _live: sharing.Followed | null = null;
  _liveTimer: number | null = null;
  emojiPanel: EmojiPanel | null = null;
  /** Created and owned by the translations. */
  traductions?: Map<string, Line>;

  constructor(ui: Ui) {
    this.ui = ui;
    this.app = ui.app;
    this.nodes = findNodes();
    this.piecesJointes = creerBrouillonPiecesJointes({
      hote: this.nodes.brouillon,
      envoyer: pieces => this._envoyerPiecesJointes(pieces),
      notifier: () => toast(t('joindre.tropVolumineux'), 'error'),
      ajouterFichiers: () => this.nodes.fileInput.click(),
      preparerImage: (fichier, hd) => this._preparerImage(fichier, hd),
      hdInitial: this.app.settings.imagesHD,
      onHDChange: hd => void ui.setSetting('imagesHD', hd),
      onChange: () => {
        this._majBoutonEnvoi();
        sending.holdForFiles(this);
      },
    });
    bind(this);
    voice.bindPlayer(this);
    recorder.bindRecorder(this);
  }

  /** Opens a conversation, at a message when one is named. */
  open(chatId: string, highlightId: string | null = null): Promise<void> {
    return opening.open(this, chatId, highlightId);
  }

  /** Closes the conversation and shows the welcome panel. */
  close(): void {
    opening.close(this);
  }

  /** Redraws the header and the whole list, at its end. */
  render(): void {
    opening.render(this);
  }

  /** Redraws the list soon; several calls cost one redraw. With `force`, every message is drawn anew. */
  renderMessages(force = false): void {
    list.renderMessages(this, force);
  }

  /** Redraws what stands around the messages: the header, and a draft that another page of the browser has sent or changed. */
  updateEntete(): void {
    const chat = this.chatId && this.app.chats.get(this.chatId);
    if (!chat) return;
    this._peindreEntete(chat);
    this.updateTyping(); // whoever was writing may have been removed
    composer.followDraft(this, chat);
  }

  /** Replaces one message's element. */
  updateMessage(msg: Message): void {
    list.updateMessage(this, msg);
  }

  /** Moves the progress mark of a file under way. */
  updateTransferProgress(attachmentId: string, ratio: number): void {
    list.updateTransferProgress(this, attachmentId, ratio);
  }

  // Header, banners, options

  /** Redraws the header and its banners. */
  _peindreEntete(chat: Chat): void {
    header._peindreEntete(this, chat);
  }

  /** The line under the name. */
  _subtitle(chat: Chat): string {
    return header._subtitle(this, chat);
  }

  /** Redraws the typing line and the subtitle. */
  updateTyping(): void {
    header.updateTyping(this);
  }

  /** Redraws the warning of a new key. */
  _renderBanner(chat: Chat): void {
    header._renderBanner(this, chat);
  }

  /** Redraws the pinned message. */
  _renderPinned(chat: Chat): void {
    header._renderPinned(this, chat);
  }

  /** Redraws the status that holds. */
  _renderStatut(): void {
    header._renderStatut(this);
  }

  /** Opens the conversation's options. */
  openChatOptions(): void {
    header.openChatOptions(this);
  }

  // Message list

  /** Draws the list; keeps the reader's place unless told to show the end. */
  _renderMessages(forceScroll = false): void {
    list._renderMessages(this, forceScroll);
  }

  /** Has the list drawn again when the nearest capsule opens. */
  _planifierOuverturesCapsules(): void {
    list._planifierOuverturesCapsules(this);
  }

  /** Whether the newest message is in view. */
  _isAtBottom(): boolean {
    return scrolling._isAtBottom(this);
  }

  /** Shows the newest message. */
  scrollToBottom(options: { instant?: boolean } = {}): void {
    scrolling.scrollToBottom(this, options);
  }

  /** Keeps the reader where they were when the room for the list or the size of its texts has changed. */
  stayInPlace(): void {
    place.stayInPlace(this);
  }

  /** Puts older messages above. */
  loadOlder(): Promise<void> {
    return scrolling.loadOlder(this);
  }

  /** Follows the reader: older pages, the marker, the button back to the end. */
  _onScroll(): void {
    scrolling._onScroll(this);
  }

  /** Redraws the button back to the end. */
  _updateScrollDown(): void {
    scrolling._updateScrollDown(this);
  }

  /** Scrolls to a message and highlights it. */
  _flashMessage(msgId: string, behavior?: ScrollBehavior): void {
    scrolling._flashMessage(this, msgId, behavior);
  }

  // One message

  /** Builds a message's element. */
  _messageNode(msg: Message, options: message.Neighbourhood = {}): HTMLElement {
    return message._messageNode(this, msg, options);
  }

  /** Menu, reply and reaction gestures of a message. */
  _wireMessageGestures(element: HTMLElement, msg: Message, actions: () => MessageAction[]): void {
    message._wireMessageGestures(this, element, msg, actions);
  }

  /** Time and delivery mark. */
  _timeLine(msg: Message): HTMLElement {
    return message._timeLine(this, msg);
  }

  /** Builds the element of an album, or of a stack of files. */
  _noeudAlbum(messages: readonly Message[]): HTMLElement {
    return albums._noeudAlbum(this, messages);
  }

  // Bubble content

  /** What stands in a message's bubble. */
  _bubbleContent(msg: Message): HTMLElement {
    return bubble._bubbleContent(this, msg);
  }

  /** A text with its links and search marks. */
  _richText(text: string): DocumentFragment {
    return bubble._richText(this, text);
  }

  /** Enlarges the emoji of an element. */
  _emojifier(root: HTMLElement | null, text = ''): void {
    bubble._emojifier(this, root, text);
  }

  // Files

  /** What stands in the bubble of a message with a file. */
  _attachmentContent(msg: Message): HTMLElement {
    return attachments._attachmentContent(this, msg);
  }

  /** The address of a file. */
  _urlFor(id: string, file: Blob): string {
    return attachments._urlFor(this, id, file);
  }

  /** Shows a photo, and the others of its album or of the conversation. */
  _ouvrirMediaDuFil(msg: Message, groupe: readonly Message[] | null = null): Promise<void> {
    return viewer._ouvrirMediaDuFil(this, msg, groupe);
  }

  /** Saves a message's file outside the application. */
  _enregistrerMedia(msg: Message): Promise<void> {
    return viewer._enregistrerMedia(this, msg);
  }

  // Voice notes

  /** Whether the microphone is taken for a voice note. */
  get recording(): boolean {
    return this._enregistrement !== null;
  }

  /** Records into the open conversation until `stopRecording`. */
  startRecording(): Promise<void> {
    return recorder.startRecording(this);
  }

  /** Sends what was recorded, or drops it. */
  stopRecording(cancel: boolean): void {
    recorder.stopRecording(this, cancel);
  }

  /** The pill of a voice note. */
  _voiceContent(msg: Message): HTMLElement {
    return voice._voiceContent(this, msg);
  }

  /** Plays a note from its beginning, or stops it. */
  _toggleVoice(msg: Message): Promise<void> {
    return voice._toggleVoice(this, msg);
  }

  /** Stops the note that plays. */
  _stopVoice(): void {
    voice._stopVoice(this);
  }

  /** Takes the next speed, for all notes. */
  _cyclerVitesseVocale(): void {
    voice._cyclerVitesseVocale(this);
  }

  /** A speed as the interface's language writes it. */
  _libelleVitesse(speed: number): string {
    return voice._libelleVitesse(this, speed);
  }

  /** Begins to drag along a waveform. */
  _debutGlisseVocal(event: PointerEvent, msg: Message, wave: HTMLElement): void {
    voice._debutGlisseVocal(this, event, msg, wave);
  }

  /** Ends that. */
  _finGlisseVocal(): void {
    voice._finGlisseVocal(this);
  }

  /** Where on a waveform a pointer stands, from 0 to 1. */
  _fractionVocal(event: MouseEvent, wave: HTMLElement): number {
    return voice._fractionVocal(this, event, wave);
  }

  /** Plays a note from a point on. */
  _seekVoice(msg: Message, fraction: number): void {
    voice._seekVoice(this, msg, fraction);
  }

  /** Plays a note unless it does already. */
  _assurerLectureVocal(msg: Message): Promise<void> {
    return voice._assurerLectureVocal(this, msg);
  }

  /** Keys on a waveform. */
  _clavierVocal(event: KeyboardEvent, msg: Message): void {
    voice._clavierVocal(this, event, msg);
  }

  /** Shows how far a note has come. */
  _majProgressionVocal(messageId: string, fraction: number): void {
    voice._majProgressionVocal(this, messageId, fraction);
  }

  /** Shows it for the note that plays. */
  _updateVoiceProgress(): void {
    voice._updateVoiceProgress(this);
  }

  // Positions

  /** Offers to share a position with the open conversation. */
  openPositionPicker(): void {
    sharing.openPositionPicker(this);
  }

  /** Shows where the device is, then sends that to a conversation. */
  _envoyerMaPosition(chatId: string): Promise<void> {
    return sharing._envoyerMaPosition(this, chatId);
  }

  /** The same for a position that moves for a while. */
  _demarrerLive(chatId: string, dureeMs: number): Promise<void> {
    return sharing._envoyerMaPosition(this, chatId, dureeMs);
  }

  /** Asks for a place as a link or coordinates. */
  _collerPosition(chatId: string): Promise<void> {
    return sharing._collerPosition(this, chatId);
  }

  /** Shows a place before it leaves. */
  _confirmerPosition(place: sharing.Place, options: sharing.SendOptions): void {
    sharing._confirmerPosition(this, place, options);
  }

  /** Sends what the preview shows. */
  _envoyerPosition(place: sharing.Place, options: sharing.SendOptions): Promise<void> {
    return sharing._envoyerPosition(this, place, options);
  }

  /** Where the device is; null when it can't or may not say. */
  _positionAppareil(options?: { mayBeOld?: boolean }): Promise<sharing.Fix | null> {
    return sharing._positionAppareil(options);
  }

  /** Keeps a live share moving until it ends. */
  _suivreLive(msg: Message): void {
    sharing._suivreLive(this, msg);
  }

  /** No longer does. */
  _arreterSuiviLive(): void {
    sharing._arreterSuiviLive(this);
  }

  /** Stops a live share. */
  _arreterLive(msg: Message): Promise<void> {
    return sharing._arreterLive(this, msg);
  }

  /** The card of a position. */
  _positionContent(msg: Message): HTMLElement {
    return position._positionContent(this, msg);
  }

  /** Shows a position in large. */
  _ouvrirPosition(msg: Message): void {
    position._ouvrirPosition(this, msg);
  }

  /** Opens the emoji picker, or closes it. */
  toggleEmojiPanel(): Promise<void> {
    return toggleEmojiPanel(this);
  }

  // Link previews

  /** Puts cards of the addresses in a text under it. */
  _placerApercusLiens(bulle: HTMLElement | null, texte: string): void {
    linkPreviews._placerApercusLiens(this, bulle, texte);
  }

  /** Fills such a card; never fails. */
  _remplirApercuLien(carte: HTMLElement, url: string, domaine: string): Promise<void> {
    return linkPreviews._remplirApercuLien(this, carte, url, domaine);
  }

  // Selection of photos and files

  /** The selected messages, in the order of the conversation. */
  _messagesSelectionnes(): Message[] {
    return selection._messagesSelectionnes(this);
  }

  /** Begins to select, with one message. */
  _entrerSelectionMedia(msg: Message): void {
    selection._entrerSelectionMedia(this, msg);
  }

  /** Selects a message, or no longer. */
  _basculerSelection(msgId: string): void {
    selection._basculerSelection(this, msgId);
  }

  /** Ends the selection. */
  _sortirSelection(): void {
    selection._sortirSelection(this);
  }

  /** Forwards what is selected. */
  _selectionForward(): void {
    selection._selectionForward(this);
  }

  /** Saves what is selected outside the application. */
  _selectionSave(): Promise<void> {
    return selection._selectionSave(this);
  }

  /** Deletes what is selected, after asking. */
  _selectionDelete(): Promise<void> {
    return selection._selectionDelete(this);
  }

  // Message actions

  /** What can be done with a message. */
  _actionsFor(msg: Message): MessageAction[] {
    return actions._actionsFor(this, msg);
  }

  /** Offers the quick reactions. */
  _quickReact(msg: Message): void {
    actions._quickReact(this, msg);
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
    search.toggleSearch(this);
  }

  /** Ends the search. */
  closeSearch(): void {
    search.closeSearch(this);
  }

  /** Finds messages. */
  runSearch(query: string): void {
    search.runSearch(this, query);
  }

  /** Goes to the next or previous match. */
  stepSearch(direction: 1 | -1): void {
    search.stepSearch(this, direction);
  }

  /** Writes which match is shown, of how many. */
  _updateSearchCount(): void {
    search._updateSearchCount(this);
  }

  /** Marks the match that is shown. */
  _paintSearchState(): void {
    search._paintSearchState(this);
  }

  /** Brings the match into view. */
  _scrollToMatch(): void {
    search._scrollToMatch(this);
  }

  // Composer

  /** Puts the caret into the text field. */
  focusComposer(): void {
    composer.focusComposer(this);
  }

  /** Quotes a message in the next one, or none. */
  setReply(msg: Message | null): void {
    composer.setReply(this, msg);
  }

  /** Sends what is written. */
  sendCurrent(): Promise<void> {
    return composer.sendCurrent(this);
  }

  /** Fits the field to its text. */
  _autoGrow(): void {
    composer._autoGrow(this);
  }

  /** Shows the send or the voice button. */
  _majBoutonEnvoi(): void {
    composer._majBoutonEnvoi(this);
  }

  /** Follows what is typed. */
  _onComposerInput(): void {
    composer._onComposerInput(this);
  }

  /** Keys of the text field. */
  _onComposerKey(event: KeyboardEvent): void {
    composer._onComposerKey(this, event);
  }

  /** Saves the draft soon. */
  _planifierBrouillon(): void {
    composer._planifierBrouillon(this);
  }

  /** Saves a draft now: the one that waits to be saved, unless another conversation is named. */
  _persisterBrouillon(chatId?: string): Promise<void> {
    return composer._persisterBrouillon(this, chatId);
  }

  // Attachments on their way

  /** Opens the attach menu, or closes it. */
  openAttachMenu(): void {
    menu.openAttachMenu(this);
  }

  /** Lets the user choose a quick reply, and puts it into the text field. */
  _insererModele(): Promise<void> {
    return menu._insererModele(this);
  }

  /** Draws files to send again, from the conversations or from the phone. */
  _blocSourcesPiecesJointes(): HTMLElement {
    return recentItems._blocSourcesPiecesJointes(this);
  }

  /** Shows a file without sending it. */
  _previsualiserPiece(fichier: File, categorie: string, nom?: string): Promise<void> {
    return recentItems._previsualiserPiece(this, fichier, categorie, nom);
  }

  /** Puts chosen files into the tray of a conversation: of the open one, unless another is named. Returns how many. */
  _ajouterPiecesJointes(fichiers: Iterable<File>, options?: Parameters<typeof sending._ajouterPiecesJointes>[2]): number {
    return sending._ajouterPiecesJointes(this, fichiers, options);
  }

  /** Prepares a picture for sending; null when that gains too little. */
  _preparerImage(fichier: File, hd = false): Promise<ImagePreparee | null> {
    return sending._preparerImage(this, fichier, hd);
  }

  /** Sends pieces into the open conversation; resolves with the places of those that failed. */
  _envoyerPiecesJointes(pieces: readonly Piece[]): Promise<number[]> {
    return sending._envoyerPiecesJointes(this, pieces);
  }

  /** Draws what the open conversation still has to send; null when that is nothing. */
  _zoneEnvoisLocaux(): HTMLElement | null {
    return sending._zoneEnvoisLocaux(this);
  }

  // Mentions

  /** Offers the members whose name begins with what is written after "@". */
  _majMentions(): void {
    mentions._majMentions(this);
  }

  /** Goes to the next or previous suggestion. */
  _deplacerMention(pas: 1 | -1): void {
    mentions._deplacerMention(this, pas);
  }

  /** Writes a suggestion into the text: the highlighted one, unless another is named. */
  _choisirMention(index?: number): void {
    mentions._choisirMention(this, index);
  }

  /** Hides the suggestions. */
  _cacherMentions(): void {
    mentions._cacherMentions(this);
  }

  // Built-in cards and lines

  /** A message in a few words. */
  _quoteText(msg: Message): string {
    return lines._quoteText(this, msg);
  }

  /** How far an own message has come, or the album that ends with it. */
  _statusLine(msg: Message, album?: readonly Message[]): HTMLElement {
    return lines._statusLine(this, msg, album);
  }

  /** A call's line in the list. */
  _callNode(msg: Message): HTMLElement {
    return lines._callNode(this, msg);
  }

  /** A shared contact. */
  _contactContent(msg: Message): HTMLElement {
    return contactCard._contactContent(this, msg);
  }

  /** A time capsule. */
  _capsuleContent(msg: Message): HTMLElement {
    return capsuleCard(msg);
  }

  /** A deadline. */
  _echeanceContent(msg: Message): HTMLElement {
    return echeanceCard(msg);
  }

  /** A poll. */
  _sondageContent(msg: Message): HTMLElement {
    return pollCard._sondageContent(this, msg);
  }

  /** A poll of which everybody sees the totals alone. */
  _sondageAnonymeContent(msg: Message): HTMLElement {
    return pollCard._sondageAnonymeContent(this, msg);
  }

  /** A press on an option of a public poll. */
  _voterSondage(msg: Message, optionId: string): Promise<void> {
    return pollCard._voterSondage(this, msg, optionId);
  }

  /** A press on an option of an anonymous poll. */
  _voterSondageAnonyme(msg: Message, optionId: string): Promise<void> {
    return pollCard._voterSondageAnonyme(this, msg, optionId);
  }

  /** Ends an own poll. */
  _cloreSondage(msg: Message): Promise<void> {
    return pollCard._cloreSondage(this, msg);
  }

  /** An announcement. */
  _annonceContent(msg: Message): HTMLElement {
    return annonceCard(msg);
  }

  /** Lets the user choose a contact to share. */
  openContactPicker(): void {
    lines.openContactPicker(this);
  }
}
