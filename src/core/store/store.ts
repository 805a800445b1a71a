import type { Disponibilite, EtatTache, Reunion, Sondage, Tache } from '../coordination/types.ts';
import type { Capsule } from '../extras/capsule.ts';
import type { Statut } from '../extras/types.ts';
import type { DureeInvitation } from '../groups/invitations.ts';
import type {
  Capacite,
  GroupChange,
  GroupEvolution,
  GroupRole,
  GroupState,
  GroupSyncBody,
  JoinOutcome,
  LibraryEntry,
  LibraryManifest,
  PendingJoinRequest,
  Standing,
} from '../groups/types.ts';
import type { Devoir, Echeance, Paquet, Planning, Quiz } from '../study/types.ts';
import type { HistoryArchive, PairingSeal, PublicJwk, SealedBackup } from '../transport/crypto.ts';
import type { Value } from '../transport/db.ts';
import type { DepositManifest } from '../transport/depot.ts';
import type { Net } from '../transport/net.ts';
import { passkeySupport } from '../transport/passkey-support.ts';
import type { ChatId, Envelope, EnvelopeType, UserId } from '../transport/protocol.ts';
import type { PeerManager } from '../transport/rtc.ts';
import type { TransferManager } from '../transport/transfer.ts';
import type { KeySet, TrustDecision } from '../transport/trust.ts';
import { TypedEvents } from '../transport/typed-events.ts';
import * as callIntent from './call-intent.ts';
import * as chats from './chats.ts';
import * as connection from './connection.ts';
import * as actions from './conversation/actions.ts';
import * as chatDeletion from './conversation/chat-deletion.ts';
import * as ephemereStore from './conversation/ephemere-store.ts';
import * as pins from './conversation/pins.ts';
import * as polls from './conversation/polls.ts';
import * as receipts from './conversation/receipts.ts';
import * as sendFeatures from './conversation/send-features.ts';
import type { Place } from './conversation/send-position.ts';
import * as sendText from './conversation/send-text.ts';
import * as slowMode from './conversation/slow-mode.ts';
import * as economie from './economie.ts';
import * as attachments from './files/attachments.ts';
import * as deposits from './files/deposits.ts';
import * as storage from './files/storage.ts';
import * as transfers from './files/transfers.ts';
import * as announcements from './groups/announcements.ts';
import * as catchingUp from './groups/catching-up.ts';
import { GroupRoom } from './groups/group-room.ts';
import * as groupeLegacy from './groups/groupe-legacy.ts';
import * as invitations from './groups/invitations.ts';
import * as library from './groups/library.ts';
import * as overheard from './groups/overheard.ts';
import * as publishing from './groups/publishing.ts';
import * as receiving from './groups/receiving.ts';
import * as roles from './groups/roles.ts';
import * as admission from './mail/admission.ts';
import * as delivery from './mail/delivery.ts';
import * as handover from './mail/handover.ts';
import { MailRoom } from './mail/mail-room.ts';
import * as mailbox from './mail/mailbox.ts';
import * as outbox from './mail/outbox.ts';
import { isNews, type Newcomer } from './mail/payloads.ts';
import * as receiveMessage from './mail/receive-message.ts';
import * as reception from './mail/reception.ts';
import * as waiting from './mail/waiting.ts';
import * as messages from './messages.ts';
import * as account from './people/account.ts';
import * as contactRequests from './people/contact-requests.ts';
import * as contacts from './people/contacts.ts';
import * as directory from './people/directory.ts';
import * as keys from './people/keys.ts';
import * as profiles from './people/profiles.ts';
import type { Accord } from './people/sauvegarde.ts';
import * as session from './session.ts';
import * as settings from './settings.ts';
import { DEFAULT_SETTINGS } from './settings.ts';
import type {
  AccessEnd,
  Account,
  AppEvents,
  AppStatus,
  Attachment,
  AttachmentMeta,
  BackupPayload,
  CallIntent,
  Chat,
  Contact,
  ContactAcceptBody,
  ContactRequestBody,
  DeleteBody,
  DeletedGroup,
  DeliveryWatch,
  DeviceIdentity,
  DirectoryProfile,
  EconomyState,
  EditBody,
  EmitOptions,
  EmitResult,
  EnvelopeDrop,
  EphemeralBody,
  GroupSeed,
  GroupUpdateBody,
  IceServerEntry,
  ImportCounts,
  LastMessage,
  LinkedDevice,
  Message,
  MessageBody,
  NewAccount,
  OutboxEntry,
  PairingOptions,
  PairingResult,
  PairingSession,
  PairingState,
  Parcel,
  PasskeyEntry,
  ProfileBody,
  PurgeResult,
  ReactionBody,
  ReceiptBody,
  Received,
  ResourceMeta,
  ResourceProgress,
  SecurityEntry,
  ServerConfig,
  ServerProfile,
  Settings,
  StorageSummary,
  SystemMessageOptions,
  TermsAcceptance,
  TextOptions,
  ToastLevel,
  TypingBody,
  VaultInfo,
} from './types.ts';

// What few visits need is loaded when it is first called
const appairage = () => import('./people/appairage.ts');
const asking = () => import('./people/asking.ts');
const devices = () => import('./people/devices.ts');
const ownChanges = () => import('./groups/own-changes.ts');
const ownInvitations = () => import('./groups/own-invitations.ts');
const passkeys = () => import('./people/passkeys.ts');
const poigneeStore = () => import('./people/poignee-store.ts');
const retry = () => import('./mail/retry.ts');
const safety = () => import('./people/safety.ts');
const sauvegarde = () => import('./people/sauvegarde.ts');
const sendPosition = () => import('./conversation/send-position.ts');
const vault = () => import('./people/vault.ts');

/**
 * The application store: one for each page, from load to reload. It holds all state and every operation on it; it never draws.
 * Screens read the public fields, call the methods and listen to the events. Each method's work stands in the module imported above.
 */
export class App extends TypedEvents<AppEvents> {
  me: Account | null = null;
  token: string | null = null;
  contacts = new Map<UserId, Contact>();
  chats = new Map<ChatId, Chat>();
  /** Loaded messages in ascending order; a conversation without an entry is not loaded. */
  messages = new Map<ChatId, Message[]>();
  presence = new Map<UserId, { online: boolean; lastSeen: number | null; parted?: string }>();
  /** Who types where, with the time at which the mark ends. */
  typing = new Map<ChatId, Map<UserId, number>>();
  settings: Settings = { ...DEFAULT_SETTINGS };
  status: AppStatus = 'idle';
  net: Net | null = null;
  peers: PeerManager | null = null;
  transfers: TransferManager | null = null;
  serverConfig: ServerConfig | null = null;
  legal: ServerConfig['legal'] | null = null;
  terms: TermsAcceptance | null = null;
  outboxCount = 0;
  envelopeDrops: EnvelopeDrop[] = [];
  device: DeviceIdentity | null = null;
  /** Why the server lets this device in no more, also after a reload; signing out ends it. */
  accessEnded: AccessEnd | null = null;
  pendingInviteCode = '';
  mailboxSeq = 0;
  iceFetchedAt = 0;
  /** The former id, after the server made the account anew under another one. */
  recreatedFrom?: UserId;
  activeChatId: ChatId | null = null;
  pendingCallIntent: CallIntent | null = null;

  // Set by other rooms
  /** The server's public configuration, read before any account exists. */
  publicConfig: Record<string, unknown> | null = null;
  /** The lock screen covers everything: nothing beneath it is seen or read, and what is announced names nobody. */
  isLocked = false;
  /** Participants of the current call, without the own id. */
  callPeers = new Set<UserId>();
  /** Takes each received call signal; installed before any connection. */
  onCallSignal?: (signal: { from: UserId } & Record<string, unknown>) => Promise<unknown>;

  // Kept by the modules of the store
  _envelopeSeen = new Set<string>();
  _quotaAlerte: { code: string; at: number } | null = null;
  _typingTimers = new Map<string, ReturnType<typeof setTimeout>>();
  _livraisons = new Map<string, DeliveryWatch>();
  _octetsFichiers = 0;
  _bindingSynced = false;
  _keysRefreshedAt = 0;
  _verifications = new Map<UserId, number>();
  _alertesCles = new Map<UserId, number>();
  /** Groups whose conversation was deleted here: the user is still a member of them. */
  _deletedGroups = new Map<ChatId, DeletedGroup>();
  _batterie: { level: number; charging: boolean } | null = null;
  _ecoSuivi = false;
  _minuteurEphemeres?: ReturnType<typeof setInterval>;
  _transfersWired = false;
  _depotsEnCours = new Map<string, Promise<unknown>>();
  _lastTypingSent = new Map<ChatId, number>();
  /** What sending and reception remember between two envelopes. */
  _mail = new MailRoom();
  /** The same for what is said about signed groups. */
  _groups = new GroupRoom();

  /** Begins the mail room anew, as for an account that has just come. */
  _forgetMail(): void {
    this._groups.stop();
    this._mail = new MailRoom();
    this._groups = new GroupRoom();
  }

  get isReady(): boolean {
    return this.me !== null;
  }

  /** Loads what this device keeps; resolves with the account, or null. Called once, before anything else. */
  init(): Promise<Account | null> {
    return session.init(this);
  }

  /** Changes the connection status and announces it. */
  _setStatus(status: AppStatus): void {
    if (this.status === status) return;
    this.status = status;
    this._announce('state');
  }

  /** Raises a notice; the screen looks up its text. */
  _toast(level: ToastLevel, code: string, params: Record<string, string | number> = {}): void {
    this._announce('toast', { level, code, params });
  }

  // Settings

  /** Merges a partial record into the settings, writes it and emits `settings`. */
  saveSettings(patch: Partial<Settings>): Promise<void> {
    return settings.saveSettings(this, patch);
  }

  // Data saver

  /** The data-saving state now; never cached. */
  etatEconomie(): EconomyState {
    return economie.etatEconomie(this);
  }

  /** Whether data saving is on now. */
  economieActif(): boolean {
    return economie.economieActif(this);
  }

  /** Announces the data-saving state. */
  _majEconomie(): void {
    economie._majEconomie(this);
  }

  /** Watches what the data-saving state depends on; once per store. */
  _surveillerEconomie(): void {
    economie._surveillerEconomie(this);
  }

  // Account, login and terms

  /** Makes the keys, registers them with the server and keeps the account. */
  createAccount(options: NewAccount): Promise<Account> {
    return account.createAccount(this, options);
  }

  /** Proves the identity to the server; resolves with the token. */
  login(): Promise<string> {
    return account.login(this);
  }

  /** Reads the terms in force and the recorded acceptance. */
  chargerLegal(): Promise<{ legal: ServerConfig['legal'] | null; terms: TermsAcceptance | null }> {
    return account.chargerLegal(this);
  }

  /** Accepts the terms in force. */
  accepterConditions(version?: string): Promise<TermsAcceptance> {
    return account.accepterConditions(this, version);
  }

  /** Whether the recorded acceptance is of the terms in force. */
  consentementAJour(): boolean {
    return account.consentementAJour(this);
  }

  // Public handle

  /** Reserves a public handle, in place of the former one. */
  reserverPoignee(valeur: string): Promise<string> {
    return poigneeStore().then(room => room.reserverPoignee(this, valeur));
  }

  /** Gives the public handle back. */
  libererPoignee(): Promise<true> {
    return poigneeStore().then(room => room.libererPoignee(this));
  }

  /** The public account that holds a handle. */
  resoudrePoignee(valeur: string): Promise<DirectoryProfile> {
    return poigneeStore().then(room => room.resoudrePoignee(this, valeur));
  }

  // Connection

  /** The server link, created and wired on first use. */
  _net(): Net {
    return connection._net(this);
  }

  /** Signs in when needed and opens the socket. */
  connect(): Promise<App> {
    return connection.connect(this);
  }

  /** ICE servers no older than `maxAge`; never fails. */
  refreshIceServers(options: { maxAge?: number } = {}): Promise<IceServerEntry[]> {
    return connection.refreshIceServers(this, options);
  }

  // Conversations and messages

  /** Reads every conversation record. */
  _loadChats(): Promise<void> {
    return chats._loadChats(this);
  }

  /** Conversations for the home list, in its order. */
  chatsList(options: { archived?: boolean } = {}): Chat[] {
    return chats.chatsList(this, options);
  }

  /** Archived conversations without unread messages. */
  archivedChats(): Chat[] {
    return chats.archivedChats(this);
  }

  /** Unread messages over all conversations. */
  unreadTotal(): number {
    return chats.unreadTotal(this);
  }

  /** Keeps a conversation record in memory and on disk. */
  _persistChat(chat: Chat): Promise<void> {
    return chats._persistChat(this, chat);
  }

  /** The conversation with a person, created when missing. */
  _ensureDmChat(peerId: UserId): Chat {
    return chats._ensureDmChat(this, peerId);
  }

  /** Deletes a conversation from this device. */
  deleteChat(chatId: ChatId): Promise<boolean> {
    return chatDeletion.deleteChat(this, chatId);
  }

  /** Deletes several conversations from this device. */
  deleteChats(chatIds: ChatId[]): Promise<number> {
    return chatDeletion.deleteChats(this, chatIds);
  }

  /** Erases all that this device holds of a conversation. */
  _purgerConversation(chatId: ChatId): Promise<void> {
    return chatDeletion._purgerConversation(this, chatId);
  }

  /** Loads the newest messages of a conversation on first use. */
  openChat(chatId: ChatId): Promise<Message[]> {
    return messages.openChat(this, chatId);
  }

  /** The loaded messages; never loads. */
  messagesOf(chatId: ChatId): Message[] {
    return messages.messagesOf(this, chatId);
  }

  /** The newest loaded message, else the preview. */
  lastMessageOf(chatId: ChatId): Message | LastMessage | null {
    return messages.lastMessageOf(this, chatId);
  }

  /** Puts older messages in front of the loaded ones. */
  loadOlder(chatId: ChatId, beforeTs: number, limit = 100): Promise<number> {
    return messages.loadOlder(this, chatId, beforeTs, limit);
  }

  /** Loads the history back to a stored message. */
  loadBackTo(chatId: ChatId, msgId: string): Promise<void> {
    return messages.loadBackTo(this, chatId, msgId);
  }

  /** Searches conversation names and all stored messages. */
  async search(query: string, limit = 60): Promise<{ chat: Chat; message: Message | null }[]> {
    const { search } = await import('./conversation/search.ts');
    return search(this, query, limit);
  }

  /** Whether a message is one that its reader has yet to see when it comes. */
  isNews(message: Newcomer): boolean {
    return isNews(this, message);
  }

  /** Adds or replaces a message, refreshes its conversation and announces it; `change` alters the conversation in the same write. */
  _appendMessage(message: Message, change?: (chat: Chat) => void): Promise<Message> {
    return messages._appendMessage(this, message, change);
  }

  /** Changes fields of a stored message. */
  _patchMessage(chatId: ChatId, msgId: string, patch: Partial<Message>, notes?: readonly Value[]): Promise<Message | null> {
    return messages._patchMessage(this, chatId, msgId, patch, notes);
  }

  /** Writes a local note into a conversation. */
  _systemMessage(chat: Chat, text: string, options: SystemMessageOptions = {}): Message {
    return messages._systemMessage(this, chat, text, options);
  }

  // Contacts

  /** Reads every contact record. */
  _loadContacts(): Promise<void> {
    return contacts._loadContacts(this);
  }

  /** All contacts in the order of the contacts page. */
  contactsList(): Contact[] {
    return contacts.contactsList(this);
  }

  /** People who wait for the user's answer. */
  pendingRequests(): Contact[] {
    return contacts.pendingRequests(this);
  }

  /** Asks the server's directory for an account. */
  lookup(id: string): Promise<DirectoryProfile> {
    return directory.lookup(this, id);
  }

  /** A held contact, whatever the case of the id. */
  findContact(id: string): Contact | null {
    return contacts.findContact(this, id);
  }

  /** Asks someone to become a contact; null when the server's quota refused it. */
  async requestContact(id: string, message = ''): Promise<Contact | null> {
    return (await asking()).requestContact(this, id, message);
  }

  /** Accepts a request. */
  acceptContact(id: UserId): Promise<Contact> {
    return contactRequests.acceptContact(this, id);
  }

  /** Declines a request. */
  rejectContact(id: UserId): Promise<void> {
    return contactRequests.rejectContact(this, id);
  }

  /** Withdraws an own request. */
  cancelContactRequest(id: UserId): Promise<void> {
    return contactRequests.cancelContactRequest(this, id);
  }

  /** Ends the contact on both sides. */
  removeContact(id: UserId): Promise<void> {
    return contactRequests.removeContact(this, id);
  }

  /** Tells the server again whom the user has blocked, where it could not be told. */
  _repeatBlocks(): Promise<void> {
    return contactRequests._repeatBlocks(this);
  }

  /** Fetches the photos that requests were kept without, of those who are contacts now. */
  _bringPhotos(): Promise<void> {
    return contactRequests._bringPhotos(this);
  }

  /** Blocks or unblocks someone. */
  blockContact(id: UserId, blocked = true): Promise<void> {
    return contactRequests.blockContact(this, id, blocked);
  }

  /** Marks a favourite or takes the mark away. */
  toggleFavorite(id: UserId): Promise<void> {
    return contacts.toggleFavorite(this, id);
  }

  /** Whether someone is known to be online. */
  isOnline(id: UserId): boolean {
    return contacts.isOnline(this, id);
  }

  /** Changes parts of the own profile, on the server and for all contacts. */
  setProfile(profile: { name?: string; avatar?: string | null; bio?: string; broadcast?: boolean }): Promise<Account> {
    return profiles.setProfile(this, profile);
  }

  /** Notes the answer chosen on a call notification. */
  setCallIntent(action: string, callId = ''): void {
    callIntent.setCallIntent(this, action, callId);
  }

  /** The noted answer to an arriving invitation, once. */
  takeCallIntent(callId = ''): CallIntent['action'] | null {
    return callIntent.takeCallIntent(this, callId);
  }

  /** Keeps a contact record in memory and on disk. */
  _putContact(contact: Contact): Promise<void> {
    return contacts._putContact(this, contact);
  }

  /** Forgets a contact record. */
  _deleteContact(id: UserId): Promise<void> {
    return contacts._deleteContact(this, id);
  }

  /** Takes over a profile announced by the server. */
  _applyProfile(profile: ServerProfile): Promise<void> {
    return profiles._applyProfile(this, profile);
  }

  /** Makes contacts of those whose request was accepted on another device of the account. */
  _recogniseAccepted(since?: number): Promise<void> {
    return admission._recogniseAccepted(this, since);
  }

  /** Handles a received contact request. */
  _receiveContactRequest(fromId: UserId, body: Received<ContactRequestBody>): Promise<void> {
    return contactRequests._receiveContactRequest(this, fromId, body);
  }

  /** Handles a received acceptance. */
  _receiveContactAccept(fromId: UserId, body: Received<ContactAcceptBody>): Promise<void> {
    return contactRequests._receiveContactAccept(this, fromId, body);
  }

  /** Handles a contact's new profile. */
  _receiveProfile(fromId: UserId, body: Received<ProfileBody>): Promise<void> {
    return profiles._receiveProfile(this, fromId, body);
  }

  // Contact keys

  /** Deposits the own key-binding proof, once a page load. */
  _syncBinding(): Promise<boolean> {
    return keys._syncBinding(this);
  }

  /** Compares the contacts' keys with the server's; resolves with the number of new quarantines. */
  refreshContactKeys(options: { maxAge?: number; force?: boolean } = {}): Promise<number> {
    return keys.refreshContactKeys(this, options);
  }

  /** Judges announced keys and acts on the verdict. */
  _appliquerCles(
    contact: Contact,
    propose: KeySet,
    options: { source?: 'contact' | 'annuaire'; verifie?: boolean } = {},
  ): Promise<TrustDecision> {
    return keys._appliquerCles(this, contact, propose, options);
  }

  /** Warns of a changed key, at most once a minute a person. */
  _signalerChangementCle(contact: Contact): void {
    keys._signalerChangementCle(this, contact);
  }

  /** Checks a contact's keys with the directory. */
  _verifyKeys(peerId: UserId): Promise<boolean> {
    return keys._verifyKeys(this, peerId);
  }

  /** Starts such a check after an unreadable envelope. */
  _declencherVerificationCles(peerId: UserId): void {
    keys._declencherVerificationCles(this, peerId);
  }

  /** Notes that the user compared the safety number. */
  async markKeyVerified(peerId: UserId, verified = true): Promise<Contact | null> {
    return (await safety()).markKeyVerified(this, peerId, verified);
  }

  /** Adopts a contact's new key. */
  acceptKeyChange(peerId: UserId): Promise<Contact | null> {
    return keys.acceptKeyChange(this, peerId);
  }

  /** Takes the keys of a contact request or acceptance. */
  _adopterClesDuMessage(
    existant: Contact | null,
    fromId: UserId,
    body: Received<ContactAcceptBody>,
  ): Promise<{ contact: Contact; enAttente: boolean }> {
    return keys._adopterClesDuMessage(this, existant, fromId, body);
  }

  /** Safety numbers and key states of a conversation's people. */
  async securityInfo(chat: Pick<Chat, 'type' | 'peerId' | 'members'>): Promise<SecurityEntry[]> {
    return (await safety()).securityInfo(this, chat);
  }

  // Backups and vault

  /** The key backup, sealed with a password. */
  exportBackup(password: string): Promise<SealedBackup> {
    return sauvegarde().then(room => room.exporterSauvegarde(this, password));
  }

  /** All conversations, sealed with a password. */
  exportHistory(password: string, options: { includeFiles?: boolean; maxBytes?: number } = {}): Promise<HistoryArchive> {
    return sauvegarde().then(room => room.exporterHistorique(this, password, options));
  }

  /** Merges another device's archive, which is newer than anything here. */
  importHistory(archive: HistoryArchive, password: string, inviteCode = '', options: Accord = {}): Promise<ImportCounts> {
    return sauvegarde().then(room => room.importerHistorique(this, archive, password, inviteCode, options));
  }

  /** Restores an account from its key backup or history archive. */
  restoreBackup(
    backup: SealedBackup | HistoryArchive,
    password: string,
    inviteCode = '',
    options: { effacer?: boolean } = {},
  ): Promise<Account | ImportCounts> {
    return sauvegarde().then(room => room.restaurerSauvegarde(this, backup, password, inviteCode, options));
  }

  /** Opens the account again, with an invitation code, on a server that no longer knows it. */
  reopenAccount(inviteCode: string): Promise<void> {
    return sauvegarde().then(room => room.reopenAccount(this, inviteCode));
  }

  /** Takes over an opened key backup. */
  applyBackupPayload(payload: BackupPayload, options: { effacer?: boolean } = {}): Promise<Account> {
    return sauvegarde().then(room => room.appliquerSauvegarde(this, payload, options));
  }

  /** Deposits the sealed key backup on the server. */
  saveVault(password: string, options: { recoveryCode?: string } = {}): Promise<VaultInfo> {
    return vault().then(room => room.saveVault(this, password, options));
  }

  /** Fetches the sealed key backup with its recovery code. */
  openVault(recoveryCode: string): Promise<{ blob?: SealedBackup }> {
    return vault().then(room => room.openVault(this, recoveryCode));
  }

  /** Restores an account from the server's vault. */
  restoreFromVault(
    recoveryCode: string,
    password: string,
    inviteCode = '',
    options: { effacer?: boolean } = {},
  ): Promise<Account | ImportCounts> {
    return vault().then(room => room.restoreFromVault(this, recoveryCode, password, inviteCode, options));
  }

  /** What the server's vault holds of this account. */
  vaultInfo(): Promise<VaultInfo | null> {
    return vault().then(room => room.vaultInfo(this));
  }

  /** Empties the server's vault. */
  deleteVault(): Promise<unknown> {
    return vault().then(room => room.deleteVault(this));
  }

  // Linking a device

  /** Opens a pairing with a fresh secret, for this device to show. */
  startPairing(): Promise<PairingSession> {
    return appairage().then(room => room.ouvrirAppairage(this));
  }

  /** Opens a pairing with the secret that a new device shows. */
  startPairingWithSecret(secret: string): Promise<PairingSession> {
    return appairage().then(room => room.ouvrirAppairage(this, secret));
  }

  /** Where a pairing stands. */
  pairState(code: string): Promise<PairingState> {
    return appairage().then(room => room.etatAppairage(this, code));
  }

  /** Lets the other device have the account; without this the server takes no archive. */
  authorizePairing(code: string): Promise<unknown> {
    return appairage().then(room => room.autoriserAppairage(this, code));
  }

  /** The account and its history, readable with the secret alone. */
  sealPairingArchive(secret: string, options: PairingOptions = {}): Promise<PairingSeal> {
    return appairage().then(room => room.scellerArchiveAppairage(this, secret, options));
  }

  /** Hands the sealed archive to the other device. */
  depositPairing(code: string, blob: PairingSeal): Promise<unknown> {
    return appairage().then(room => room.deposerAppairage(this, code, blob));
  }

  /** Ends a pairing; the other device hears of it. */
  cancelPairing(code: string): Promise<unknown> {
    return appairage().then(room => room.annulerAppairage(this, code));
  }

  /** On a new device: joins the pairing that another device shows, and takes the account over. */
  joinPairing(secret: string, options: PairingOptions = {}): Promise<PairingResult> {
    return appairage().then(room => room.rejoindreAppairage(this, secret, options));
  }

  /** On a new device that shows the secret itself: waits for the account, and takes it over. */
  receivePairing(secret: string, options: PairingOptions = {}): Promise<PairingResult> {
    return appairage().then(room => room.attendreArchiveAppairage(this, secret, options));
  }

  // Passkeys, devices, end of a session

  /** Whether passkeys can be used here. */
  passkeyDisponible(): boolean {
    return passkeySupport();
  }

  /** Makes a passkey for this account. */
  enrollPasskey(options: { label?: string } = {}): Promise<{ passkeys: PasskeyEntry[]; wrap: boolean }> {
    return passkeys().then(room => room.enrollPasskey(this, options));
  }

  /** The account's passkeys. */
  listPasskeys(): Promise<PasskeyEntry[]> {
    return passkeys().then(room => room.listPasskeys(this));
  }

  /** Removes a passkey. */
  removePasskey(credentialId: string): Promise<{ passkeys?: PasskeyEntry[] }> {
    return passkeys().then(room => room.removePasskey(this, credentialId));
  }

  /** Signs in with a passkey and opens its key backup. */
  loginWithPasskey(): Promise<{ id: UserId; payload: BackupPayload | null }> {
    return passkeys().then(room => room.loginWithPasskey(this));
  }

  /** The vault's content, read with the account token. */
  vaultAuthentifie(): Promise<SealedBackup | null> {
    return vault().then(room => room.vaultAuthentifie(this));
  }

  /** The account's devices. */
  listDevices(): Promise<LinkedDevice[]> {
    return devices().then(room => room.listDevices(this));
  }

  /** Signs a device out. */
  removeDevice(deviceId: string): Promise<{ token?: string; devices?: LinkedDevice[] }> {
    return devices().then(room => room.removeDevice(this, deviceId));
  }

  /** Removes again whom a server that was put back to an earlier copy of its data still lists. */
  _repeatRemovals(): Promise<void> {
    return devices().then(room => room._repeatRemovals(this));
  }

  /** Signs all other devices out. */
  revokeOtherDevices(): Promise<{ token?: string }> {
    return devices().then(room => room.revokeOtherDevices(this));
  }

  /** Forgets the account here; its data stay on the device. */
  logout(): Promise<void> {
    return session.logout(this);
  }

  /** Erases everything on this device. */
  wipeAll(): Promise<void> {
    return session.wipeAll(this);
  }

  /** Deletes the account on the server, then everything here. */
  deleteAccount(): Promise<true> {
    return account.deleteAccount(this);
  }

  // Sending

  /**
   * Seals a body for one person and sends it by the best open road; never rejects. Whoever writes to several people passes the
   * same body object each time: the account's other devices get one copy of it.
   */
  _emit(peerId: UserId, type: EnvelopeType, body: object, options: EmitOptions = {}): Promise<EmitResult> {
    return delivery._emit(this, peerId, type, body, options);
  }

  /** Sends a stored message to everyone in its conversation. */
  _dispatchMessage(chat: Chat, message: Message, body: MessageBody): Promise<void> {
    return delivery._dispatchMessage(this, chat, message, body);
  }

  /** Who gets what is written in a conversation. */
  _recipients(chat: Chat): UserId[] {
    return delivery._recipients(this, chat);
  }

  /** The members of a conversation with their names. */
  _membresNommes(chat: Chat): { id: UserId; nom: string }[] {
    return delivery._membresNommes(this, chat);
  }

  /** Adds the group's id and name to a body. */
  _bodyForChat<B extends object>(chat: Chat, body: B): B {
    return delivery._bodyForChat(this, chat, body);
  }

  /** Sends a copy to the account's other devices. */
  _diffuserVersMesAppareils(type: EnvelopeType, body: object): Promise<'delivered' | 'mailbox' | 'queued'> {
    return delivery._diffuserVersMesAppareils(this, type, body);
  }

  /** Tells the account's other devices what became of a call. */
  notifyMyDevices(body: object): Promise<'delivered' | 'mailbox' | 'queued'> {
    return delivery.notifyMyDevices(this, body);
  }

  /** Sends a call signal. */
  sendCall(peerId: UserId, payload: object, options: EmitOptions = {}): Promise<EmitResult> {
    return delivery.sendCall(this, peerId, payload, options);
  }

  /** Seals a call signal ahead; what it resolves with sends it at once, even from a page that is being closed. */
  prepareCall(peerId: UserId, payload: object): Promise<() => void> {
    return delivery.prepareCall(this, peerId, payload);
  }

  /** Follows a direct send that the relay has not seen yet. */
  _watchDelivery(peerId: UserId, envelope: Envelope, options: Partial<DeliveryWatch> = {}): Promise<boolean> {
    return handover._watchDelivery(this, peerId, envelope, options);
  }

  /** Ends all such watches. */
  _stopDeliveryWatch(): void {
    handover._stopDeliveryWatch(this);
  }

  /** Hands a watched envelope to the relay. */
  _rattraperLivraison(entry: DeliveryWatch): Promise<void> {
    return handover._rattraperLivraison(this, entry);
  }

  /** Tells the user of the server's anti-spam limit. */
  _signalerQuota(statut: string): void {
    handover._signalerQuota(this, statut);
  }

  // Outbox

  /** Sends what waits, to everyone or to one person. */
  _flushOutbox(onlyPeer: UserId | null = null, options: { force?: boolean } = {}): Promise<void> {
    return outbox._flushOutbox(this, onlyPeer, options);
  }

  /** Gives up all that waits; its messages count as failed. */
  async _giveUpWaiting(): Promise<void> {
    await devices()
      .then(room => room.takeBackUnheard(this))
      .catch(() => {}); // the messages are given up all the same
    return outbox._giveUpWaiting(this);
  }

  /** Sends a failed message again. */
  async retryMessage(chatId: ChatId, msgId: string): Promise<void> {
    return (await retry()).retryMessage(this, chatId, msgId);
  }

  /** Sends what another page of the browser still had to send when it was closed. */
  async _takeOver(): Promise<void> {
    return (await retry()).takeOver(this);
  }

  /** Forgets what still waits to be sent about one message, or in a whole conversation. */
  _forgetSending(what: { msgId: string } | { chatId: ChatId }): Promise<void> {
    return waiting._forgetSending(this, what);
  }

  _readUnsent(): Promise<Omit<OutboxEntry, 'envelope' | 'corps'>[]> {
    return waiting._readUnsent(this);
  }

  // Reception

  /** Takes in an envelope from the socket or a direct link. */
  _onEnvelope(env: Envelope, viaP2P: UserId | null = null, seq: number | null = null): Promise<void> {
    return mailbox._onEnvelope(this, env, viaP2P, seq);
  }

  /** Checks, opens and dispatches an envelope. */
  _traiterEnveloppe(env: Envelope, viaP2P: UserId | null = null, pulledAt: number | null = null): Promise<void> {
    return reception._traiterEnveloppe(this, env, viaP2P, pulledAt);
  }

  /** Moves this device's position in the mailbox forward. */
  _avancerCurseur(seq: number): Promise<void> {
    return mailbox._avancerCurseur(this, seq);
  }

  /** Notes a refused envelope. */
  _drop(env: Envelope, reason: EnvelopeDrop['reason'], extra = ''): void {
    reception._drop(this, env, reason, extra);
  }

  /** Fetches what arrived while this device was away. */
  pullMailbox(): Promise<void> {
    return mailbox.pullMailbox(this);
  }

  /** Keeps how far the mailbox is read. */
  _notePosition(): Promise<void> {
    return mailbox._notePosition(this);
  }

  /** The conversation that a received body belongs to. */
  _chatIdFor(fromId: UserId, body: { groupId?: string | null }): ChatId {
    return reception._chatIdFor(this, fromId, body);
  }

  // Received messages

  /** Stores a received message and announces it. */
  _receiveMessage(fromId: UserId, body: Received<MessageBody>, env: Envelope): Promise<void> {
    return receiveMessage._receiveMessage(this, fromId, body, env);
  }

  // Receipts, typing, read marks

  /** Tells someone that messages arrived or were read. */
  _sendReceipt(peerId: UserId, chat: Chat, ids: string[], state: 'delivered' | 'read'): Promise<void> {
    return receipts._sendReceipt(this, peerId, chat, ids, state);
  }

  /** Moves own messages forward after a receipt. */
  _receiveReceipt(fromId: UserId, body: Received<ReceiptBody>): Promise<void> {
    return receipts._receiveReceipt(this, fromId, body);
  }

  /** Tells a conversation that the user types or stopped. */
  setTyping(chatId: ChatId, state: boolean): Promise<void> {
    return receipts.setTyping(this, chatId, state);
  }

  /** Notes who is typing. */
  _receiveTyping(fromId: UserId, body: Received<TypingBody>): void {
    receipts._receiveTyping(this, fromId, body);
  }

  /** Who is typing in a conversation. */
  typingIn(chatId: ChatId): UserId[] {
    return receipts.typingIn(this, chatId);
  }

  /** Marks a conversation read. */
  markRead(chatId: ChatId): Promise<void> {
    return receipts.markRead(this, chatId);
  }

  /** Notes the conversation on screen. */
  setActiveChat(chatId: ChatId | null): void {
    receipts.setActiveChat(this, chatId);
  }

  // Texts and contact cards

  /** Sends a text; null when it is empty. */
  sendText(chatId: ChatId, text: string, options: TextOptions = {}): Promise<Message | null> {
    return sendText.sendText(this, chatId, text, options);
  }

  /** Sends a contact's card. */
  sendContact(chatId: ChatId, contactId: UserId): Promise<Message> {
    return sendText.sendContact(this, chatId, contactId);
  }

  /** Sends any contact card. */
  _envoyerFiche(chatId: ChatId, fiche: { id: UserId; name?: string; bio?: string }): Promise<Message> {
    return sendText._envoyerFiche(this, chatId, fiche);
  }

  /** Sends a place, once. */
  sendPosition(chatId: ChatId, position: Place): Promise<Message> {
    return this._envoyerPosition(chatId, position);
  }

  /** The same, for a position that is forwarded. */
  async _envoyerPosition(chatId: ChatId, position: Place): Promise<Message> {
    return (await sendPosition())._envoyerPosition(this, chatId, position);
  }

  /** Begins to share a position that moves; ends the user's earlier share in the conversation. */
  async startLivePosition(chatId: ChatId, position: Place, dureeMs?: number): Promise<Message> {
    return (await sendPosition()).startLivePosition(this, chatId, position, dureeMs);
  }

  /** Moves a running share; null when it runs no longer. */
  async updateLivePosition(chatId: ChatId, msgId: string, position: Place): Promise<Message | null> {
    return (await sendPosition()).updateLivePosition(this, chatId, msgId, position);
  }

  /** Ends a share; its last position stays. */
  async stopLivePosition(chatId: ChatId, msgId: string): Promise<Message | null> {
    return (await sendPosition()).stopLivePosition(this, chatId, msgId);
  }

  /** Ends the user's own of these shares in a conversation. */
  async _stopSharing(chatId: ChatId, shares: readonly Message[]): Promise<void> {
    return (await sendPosition()).stopSharing(this, chatId, shares);
  }

  // What groups and their tools send

  /** Asks a conversation to choose. */
  sendSondage(chatId: ChatId, sondage: Omit<Sondage, 'closesAt'>): Promise<Message> {
    return sendFeatures.create(this, chatId, 'sondage', sondage);
  }

  /** Casts a ballot, or replaces the one cast before. */
  voterSondage(chatId: ChatId, sondageId: string, choix: readonly string[]): Promise<Message | polls.PrivateVote> {
    return polls.voterSondage(this, chatId, sondageId, choix);
  }

  /** Ends an own poll; resolves with it. */
  cloturerSondage(chatId: ChatId, sondageId: string): Promise<Message> {
    return polls.cloturerSondage(this, chatId, sondageId);
  }

  /** Casts a ballot that only the author of the poll sees. */
  _voterSondageAnonyme(chat: Chat, creation: Message, bulletin: { choix: string[] }): Promise<polls.PrivateVote> {
    return polls._voterSondageAnonyme(this, chat, creation, bulletin);
  }

  /** Sends everyone the totals of an own anonymous poll; null when they would change nothing. */
  _publierAgregatSondage(chat: Chat, creation: Message, options: { clos?: boolean } = {}): Promise<Message | null> {
    return polls._publierAgregatSondage(this, chat, creation, options);
  }

  /** Takes in a ballot that only the author of the poll sees. */
  _recevoirBulletinPrive(chat: Chat, fromId: UserId, body: Received<MessageBody>): Promise<void> {
    return polls._recevoirBulletinPrive(this, chat, fromId, body);
  }

  /** Asks a conversation which dates suit. */
  sendDisponibilite(chatId: ChatId, dispo: Disponibilite): Promise<Message> {
    return sendFeatures.create(this, chatId, 'disponibilite', dispo);
  }

  /** Says which dates suit the user: once. */
  repondreDisponibilite(chatId: ChatId, disponibiliteId: string, creneaux: readonly string[]): Promise<Message> {
    return sendFeatures.repondreDisponibilite(this, chatId, disponibiliteId, creneaux);
  }

  /** Calls a conversation to a meeting. */
  envoyerReunion(chatId: ChatId, reunion: Reunion): Promise<Message> {
    return sendFeatures.create(this, chatId, 'reunion', reunion);
  }

  /** Writes down what a meeting has decided. */
  envoyerDecisionReunion(chatId: ChatId, reunionId: string, texte: string): Promise<Message> {
    return sendFeatures.envoyerDecisionReunion(this, chatId, reunionId, texte);
  }

  /** Declares the user's own attendance at a meeting. */
  envoyerPresence(chatId: ChatId, reunionId: string, presence: string): Promise<Message> {
    return sendFeatures.envoyerPresence(this, chatId, reunionId, presence);
  }

  /** Gives a conversation something to do. */
  envoyerTache(chatId: ChatId, tache: Tache): Promise<Message> {
    return sendFeatures.create(this, chatId, 'tache', tache);
  }

  /** Moves a task on; every member may. */
  changerEtatTache(chatId: ChatId, tacheId: string, etat: EtatTache): Promise<Message> {
    return sendFeatures.changerEtatTache(this, chatId, tacheId, etat);
  }

  /** Announces a deadline. */
  sendEcheance(chatId: ChatId, echeance: Echeance): Promise<Message> {
    return sendFeatures.create(this, chatId, 'echeance', echeance);
  }

  /** Gives a conversation a quiz. */
  sendQuiz(chatId: ChatId, quiz: Quiz): Promise<Message> {
    return sendFeatures.create(this, chatId, 'quiz', quiz);
  }

  /** Hands in the user's answers to a quiz, question id to option id: once. */
  repondreQuiz(chatId: ChatId, quizId: string, reponses: Readonly<Record<string, string>>): Promise<Message> {
    return sendFeatures.repondreQuiz(this, chatId, quizId, reponses);
  }

  /** Publishes the lessons of a week. */
  envoyerPlanning(chatId: ChatId, planning: Planning): Promise<Message> {
    return sendFeatures.create(this, chatId, 'planning', planning);
  }

  /** Sets homework. */
  envoyerDevoir(chatId: ChatId, devoir: Devoir): Promise<Message> {
    return sendFeatures.create(this, chatId, 'devoir', devoir);
  }

  /** Hands in a file for homework. It has left once `departure` says so, not before. */
  async envoyerDevoirRendu(chatId: ChatId, devoirId: string, fichier: Blob, meta: AttachmentMeta = {}): Promise<Message> {
    const { envoyerDevoirRendu } = await import('./conversation/hand-ins.ts'); // the card of the homework has loaded it
    return envoyerDevoirRendu(this, chatId, devoirId, fichier, meta);
  }

  /** Shares revision cards. */
  envoyerPaquetFiches(chatId: ChatId, paquet: Paquet): Promise<Message> {
    return sendFeatures.create(this, chatId, 'paquet-fiches', paquet);
  }

  /** Seals a text until an hour. */
  sendCapsule(chatId: ChatId, capsule: Capsule): Promise<Message> {
    return sendFeatures.create(this, chatId, 'capsule', capsule);
  }

  /** Publishes a status. */
  envoyerStatut(chatId: ChatId, statut: Statut): Promise<Message> {
    return sendFeatures.create(this, chatId, 'statut', statut);
  }

  /** Deletes expired statuses from this device; resolves with their number. */
  async purgerStatutsExpires(maintenant = Date.now()): Promise<number> {
    const sweep = await import('./conversation/statuses.ts').catch(() => null); // out of reach: the next call may have it
    return sweep?.purgerStatutsExpires(this, maintenant) ?? 0;
  }

  /** Publishes an announcement; for admins of a group. */
  sendAnnonce(chatId: ChatId, texte: string): Promise<Message> {
    return announcements.sendAnnonce(this, chatId, texte);
  }

  // Labels

  /** Sets or removes a conversation's label. */
  etiqueterChat(chatId: ChatId, etiquette: string | null | undefined): Promise<Chat['etiquette'] | null> {
    return chats.etiqueterChat(this, chatId, etiquette);
  }

  // Attachments

  /** Sends a file by the road that fits its size. */
  sendAttachment(chatId: ChatId, blob: Blob, meta: AttachmentMeta = {}): Promise<Message> {
    return attachments.sendAttachment(this, chatId, blob, meta);
  }

  /** A message's file, when it is on this device. */
  getAttachmentBlob(message: Pick<Message, 'attachment'>): Promise<Blob | null> {
    return attachments.getAttachmentBlob(message);
  }

  /** The newest photos of all conversations. */
  recentPhotos(limit = 4, scan = 4000): Promise<{ total: number; photos: Message[] }> {
    return attachments.recentPhotos(limit, scan);
  }

  /** Whether every recipient can take a file directly. */
  _transfertDirectPossible(chat: Chat): boolean {
    return attachments._transfertDirectPossible(this, chat);
  }

  /** Completes the message whose file has arrived. */
  _attachBlobToMessage(
    peerId: UserId,
    attachmentId: string,
    fichier: Partial<Pick<Attachment, 'id' | 'size'>> = {},
  ): Promise<void> {
    return attachments._attachBlobToMessage(this, peerId, attachmentId, fichier);
  }

  // Deposited attachments

  /** Fetches an attachment that data saving held back. */
  demanderTelechargement(message: Message): Promise<boolean> {
    return deposits.demanderTelechargement(this, message);
  }

  /** Goes on with interrupted uploads and downloads. */
  reprendreDepots(): Promise<number> {
    return deposits.reprendreDepots(this);
  }

  /** Goes on with the downloads of a deposit that has a block now for which they came too early. */
  _continueDownloads(depositId: string): Promise<void> {
    return deposits.continueDownloads(this, depositId);
  }

  /** Sends a file through the server's sealed blocks. */
  _deposerPieceJointe(chat: Chat, message: Message, blob: Blob): Promise<Message> {
    return deposits._deposerPieceJointe(this, chat, message, blob);
  }

  /** Plans the download of a received deposit. */
  _preparerReception(chatId: ChatId, message: Message, depot: DepositManifest, pause?: number): Promise<void> {
    return deposits._preparerReception(this, chatId, message, depot, pause);
  }

  /** Ends the file work of a deleted message. */
  _oublierTravauxDeMessage(msgId: string): Promise<void> {
    return deposits._oublierTravauxDeMessage(this, msgId);
  }

  // Reactions, edits, deletions, forwarding

  /** Adds or takes back a reaction. */
  react(chatId: ChatId, msgId: string, emoji: string): Promise<void> {
    return actions.react(this, chatId, msgId, emoji);
  }

  /** Changes the text of an own message for everyone. */
  editMessage(chatId: ChatId, msgId: string, text: string): Promise<Message | null> {
    return actions.editMessage(this, chatId, msgId, text);
  }

  /** Deletes a message here or for everyone. */
  deleteMessage(chatId: ChatId, msgId: string, forEveryone = false): Promise<void> {
    return actions.deleteMessage(this, chatId, msgId, forEveryone);
  }

  /** Sends a copy of a message into another conversation. */
  forwardMessage(targetChatId: ChatId, message: Message, options: { groupe?: string | null } = {}): Promise<Message | null> {
    return actions.forwardMessage(this, targetChatId, message, options);
  }

  /** Applies a received reaction. */
  _receiveReaction(fromId: UserId, body: Received<ReactionBody>): Promise<void> {
    return actions._receiveReaction(this, fromId, body);
  }

  /** Applies a received edit to a message of its sender. */
  _receiveEdit(fromId: UserId, body: Received<EditBody>): Promise<void> {
    return actions._receiveEdit(this, fromId, body);
  }

  /** Applies a received deletion to a message of its sender. */
  _receiveDelete(fromId: UserId, body: Received<DeleteBody>): Promise<void> {
    return actions._receiveDelete(this, fromId, body);
  }

  // Reports

  /** Signs and sends an abuse report. */
  async reportMessage(details: { chatId: ChatId; msg: Message; reason: string; comment?: string }): Promise<unknown> {
    const { reportMessage } = await import('./conversation/report.ts'); // the question before it has loaded it
    return reportMessage(this, details);
  }

  // Pins, slow mode, archive

  /** Pins a message, or unpins it. */
  pinMessage(chatId: ChatId, msgId?: string | null): Promise<string | null> {
    return pins.pinMessage(this, chatId, msgId);
  }

  /** The loaded pinned messages. */
  pinnedMessagesOf(chatId: ChatId): Message[] {
    return pins.pinnedMessagesOf(this, chatId);
  }

  /** The first of them. */
  pinnedMessageOf(chatId: ChatId): Message | null {
    return pins.pinnedMessageOf(this, chatId);
  }

  /** Seconds until the user may write again. */
  secondesAvantEnvoi(chatId: ChatId): number {
    return slowMode.secondesAvantEnvoi(this, chatId);
  }

  /** Throws while the group's slow mode forbids writing. */
  _verifierModeLent(chat: Chat, groupe?: string | null): void {
    slowMode._verifierModeLent(this, chat, groupe);
  }

  /** Archives a conversation or brings it back. */
  archiveChat(chatId: ChatId, archived = true): Promise<boolean | null> {
    return chats.archiveChat(this, chatId, archived);
  }

  // Disappearing messages

  /** Sets how long messages of a conversation live. */
  reglerEphemere(chatId: ChatId, dureeMs: number): Promise<Chat['ephemere'] | null> {
    return ephemereStore.reglerEphemere(this, chatId, dureeMs);
  }

  /** Applies a participant's setting. */
  _receiveEphemere(fromId: UserId, body: Received<EphemeralBody>, options?: { isCarried: boolean }): Promise<void> {
    return ephemereStore._receiveEphemere(this, fromId, body, options);
  }

  /** Deletes what has outlived its time. */
  _purgerEphemeres(now = Date.now()): Promise<number> {
    return ephemereStore._purgerEphemeres(this, now);
  }

  // Storage

  /** Deletes files that nothing refers to. */
  purgeOrphanFiles(options: { minAgeMs?: number; dryRun?: boolean } = {}): Promise<PurgeResult> {
    return storage.purgeOrphanFiles(this, options);
  }

  /** What this device stores. */
  storageInfo(): Promise<StorageSummary> {
    return storage.storageInfo(this);
  }

  /** The silent maintenance after each connection. */
  _entretienStockage(): Promise<void> {
    return storage._entretienStockage(this);
  }

  /** Measures the stored files. */
  _mesurerFichiers(): Promise<{ octets: number; nombre: number }> {
    return storage._mesurerFichiers(this);
  }

  /** The files that messages and libraries need. */
  _fichiersReferencees(): Promise<Set<string>> {
    return storage._fichiersReferencees(this);
  }

  // Direct transfers

  /** Connects direct links and transfers to the store, once. */
  _wireTransfers(): void {
    transfers._wireTransfers(this);
  }

  /** Sends a file over a direct link. */
  _sendBlobToPeer(peerId: UserId, attachment: Attachment, blob: Blob, kind: string): Promise<boolean> {
    return transfers._sendBlobToPeer(this, peerId, attachment, blob, kind);
  }

  // Groups

  /** Creates a group and tells its members. */
  createGroupChat(options: { name?: string; memberIds: UserId[]; avatar?: string | null }): Chat {
    return groupeLegacy.createGroupChat(this, options);
  }

  /** Renames a group. */
  renameGroup(chatId: ChatId, name: string): Promise<void> {
    return ownChanges().then(room => room.renameGroup(this, chatId, name));
  }

  /** Changes or removes a group's photo. */
  setGroupAvatar(chatId: ChatId, dataUrl: string | null): Promise<unknown> {
    return ownChanges().then(room => room.setGroupAvatar(this, chatId, dataUrl));
  }

  /** Adds members to a group. */
  addGroupMembersLegacy(chat: Chat, ids: UserId[]): Promise<void> {
    return ownChanges().then(room => room.addGroupMembersLegacy(this, chat, ids));
  }

  /** Removes a member from a group. */
  removeGroupMember(chatId: ChatId, id: UserId): Promise<void> {
    return ownChanges().then(room => room.removeGroupMember(this, chatId, id));
  }

  /** Leaves a group and erases its conversation here. */
  leaveGroup(chatId: ChatId): Promise<void> {
    return ownChanges().then(room => room.leaveGroup(this, chatId));
  }

  /** Sends the group's name, photo and lists to its members. */
  _broadcastGroup(chat: Chat, action: 'create' | 'update' = 'update'): Promise<void> {
    return groupeLegacy._broadcastGroup(this, chat, action);
  }

  /** Checks and applies a received group update. */
  _receiveGroupUpdate(fromId: UserId, body: Received<GroupUpdateBody>): Promise<void> {
    return groupeLegacy._receiveGroupUpdate(this, fromId, body);
  }

  /** The conversation of a group, created when missing. */
  _ensureGroupChat(body: GroupSeed): Chat {
    return groupeLegacy._ensureGroupChat(this, body);
  }

  /** Takes over the name, photo and lists of an update. */
  _applyGroupUpdate(chat: Chat, body: GroupUpdateBody, fromId: UserId): void {
    groupeLegacy._applyGroupUpdate(this, chat, body, fromId);
  }

  // Groups with a signed state: their changes

  /** Switches a group of the user's own to the signed state. */
  async activerEtatV2(chatId: ChatId): Promise<GroupState> {
    const { activerEtatV2 } = await import('./groups/founding.ts');
    return activerEtatV2(this, chatId);
  }

  /** Signs and sends the next version of a group's state; resolves when everybody has been sent it. */
  _publierEtat(chat: Chat, changes: GroupChange, options: { capacite?: Capacite | null } = {}): Promise<GroupState> {
    return publishing._publierEtat(this, chat, changes, options);
  }

  /** Sends a version to the members, each in the form that he understands. */
  _diffuserEtat(chat: Chat, etat: GroupState, options: { changements?: GroupEvolution | null } = {}): Promise<void> {
    return publishing._diffuserEtat(this, chat, etat, options);
  }

  /** Sends each other member what `prepare` has for him, to eight at a time. The same body object counts as one. */
  _diffuserAuxMembres(chat: Chat, prepare: (memberId: UserId) => Parcel | Parcel[] | null): Promise<void> {
    return publishing._diffuserAuxMembres(this, chat, prepare);
  }

  /** Tells those members who have not heard it yet that this device understands signed states. */
  _annoncerCapacite(chat: Chat, ids?: UserId[]): Promise<void> {
    return publishing._annoncerCapacite(this, chat, ids);
  }

  /** Sends one member a version of the state. */
  _envoyerEtat(chat: Chat, memberId: UserId, etat: GroupState): Promise<void> {
    return publishing._envoyerEtat(this, chat, memberId, etat);
  }

  /** The group as an unsigned update. */
  _etatLegacy(chat: Chat): GroupUpdateBody {
    return groupeLegacy._etatLegacy(chat);
  }

  /** Notes that a member understands signed states. */
  _marquerCapacite(chat: Chat, memberId: UserId, niveau = 2): Promise<void> {
    return publishing._marquerCapacite(this, chat, memberId, niveau);
  }

  /** Whether a member is known to understand signed states. */
  _capableEtat(chat: Chat, memberId: UserId): boolean {
    return publishing._capableEtat(chat, memberId);
  }

  /** A person's signing key, or null when nobody can tell it. `by`: who has sent what names this person. */
  _clePubliqueDe(id: UserId, by?: UserId): Promise<PublicJwk | null> {
    return publishing._clePubliqueDe(this, id, by);
  }

  /** The thumbprint of that key. */
  _empreinteDe(id: UserId): Promise<string | null> {
    return publishing._empreinteDe(this, id);
  }

  /** Copies the state onto the fields that screens read. */
  _synchroniserDepuisEtat(chat: Chat): void {
    publishing._synchroniserDepuisEtat(chat);
  }

  /** Writes the notes of a change into the conversation. */
  _systemeEvolution(chat: Chat, changements: GroupEvolution | null): void {
    publishing._systemeEvolution(this, chat, changements);
  }

  // Groups with a signed state: what arrives

  /** Handles what a member says of the group's signed documents. */
  _receiveGroupSync(fromId: UserId, body: Received<GroupSyncBody>): Promise<void> {
    return receiving._receiveGroupSync(this, fromId, body);
  }

  /** Judges a received version and takes it over; true when it was. */
  _recevoirEtat(chat: Chat, fromId: UserId, etat: unknown, departures?: Chat['departures']): Promise<boolean> {
    return receiving._recevoirEtat(this, chat, fromId, etat, departures);
  }

  /** Asks the members for a group's state, `firstId` before the others, until this device has it. */
  _demanderEtat(chat: Chat, firstId?: UserId, wanted?: Standing): void {
    catchingUp._demanderEtat(this, chat, firstId, wanted);
  }

  /** Notes on which version of a group somebody has written. */
  _hearVersion(chat: Chat, fromId: UserId, body: Received<MessageBody>): void {
    overheard._hearVersion(this, chat, fromId, body);
  }

  /** Called before anything is read that may have waited for too long. */
  _noteReturn(isNew?: boolean): void {
    catchingUp._noteReturn(this, isNew);
  }

  /** Takes up, once the mailbox is read, what is left to do for the groups. `unread`: how long it had not been read before. */
  _catchUpGroups(unread: number): Promise<void> {
    return catchingUp._catchUpGroups(this, unread);
  }

  // The library of a group

  /** A group's list of documents; empty where there is none. */
  bibliothequeDe(chatId: ChatId): LibraryManifest {
    return library.bibliothequeDe(this, chatId);
  }

  /** Adds a document for all members. */
  async ajouterRessource(
    chatId: ChatId,
    blob: Blob,
    meta: ResourceMeta = {},
    options: ResourceProgress = {},
  ): Promise<LibraryEntry> {
    const { ajouterRessource } = await import('./groups/documents.ts');
    return ajouterRessource(this, chatId, blob, meta, options);
  }

  /** Takes a document out of the library, for all members. */
  async retirerRessource(chatId: ChatId, entryId: string): Promise<true> {
    const { retirerRessource } = await import('./groups/documents.ts');
    return retirerRessource(this, chatId, entryId);
  }

  /** A document's file, fetched when this device does not have it. */
  async telechargerRessource(chatId: ChatId, entryId: string, options: ResourceProgress = {}): Promise<Blob> {
    const { telechargerRessource } = await import('./groups/documents.ts');
    return telechargerRessource(this, chatId, entryId, options);
  }

  /** Whether a document can be read without network. The digest is that of its entry. */
  estRessourceTelechargee(entryId: string, sha256: string): Promise<boolean> {
    return library.estRessourceTelechargee(entryId, sha256);
  }

  /** A document's file when it is on this device, else null. */
  fichierRessource(entryId: string, sha256: string): Promise<Blob | null> {
    return library.fichierRessource(entryId, sha256);
  }

  /** Signs a list of documents as this account. */
  _signerManifeste(manifest: LibraryManifest): Promise<LibraryManifest> {
    return library._signerManifeste(this, manifest);
  }

  /** Sends the members a list of documents. */
  _diffuserBibliotheque(chat: Chat, manifest: LibraryManifest): Promise<void> {
    return library._diffuserBibliotheque(this, chat, manifest);
  }

  /** Judges a received list of documents and takes it over. */
  _recevoirBibliotheque(chat: Chat, fromId: UserId, manifest: unknown): Promise<void> {
    return library._recevoirBibliotheque(this, chat, fromId, manifest);
  }

  // Roles and admission

  /** Someone's role in a group; "member" without a signed state. */
  roleDans(chatId: ChatId, id: UserId): GroupRole {
    return roles.roleDans(this, chatId, id);
  }

  /** Whether the user may do something in a group; never without a signed state. */
  peutGerer(chatId: ChatId, capacite: Capacite): boolean {
    return roles.peutGerer(this, chatId, capacite);
  }

  /** A group's signed state, or null. */
  etatDe(chatId: ChatId): GroupState | null {
    return roles.etatDe(this, chatId);
  }

  /** Changes a member's role. */
  setRole(chatId: ChatId, memberId: UserId, role: GroupRole): Promise<GroupState> {
    return ownChanges().then(room => room.setRole(this, chatId, memberId, role));
  }

  /** Sets the seconds that a member waits between two messages. */
  setSlowMode(chatId: ChatId, seconds: number): Promise<GroupState> {
    return ownChanges().then(room => room.setSlowMode(this, chatId, seconds));
  }

  /** Adds members to any group. */
  addGroupMembers(chatId: ChatId, ids: UserId[]): Promise<void> {
    return ownChanges().then(room => room.addGroupMembers(this, chatId, ids));
  }

  /** The same; resolves with those who were not members before. */
  _ajouterMembres(chat: Chat, ids: UserId[], options: { capacite?: 'addMembers' | 'approve' } = {}): Promise<UserId[]> {
    return ownChanges().then(room => room._ajouterMembres(this, chat, ids, options));
  }

  /** Requests to join that the user may answer, oldest first. */
  pendingJoinRequests(): PendingJoinRequest[] {
    return roles.pendingJoinRequests(this);
  }

  /** How many they are. */
  pendingJoinRequestsCount(): number {
    return roles.pendingJoinRequests(this).length;
  }

  /** Lets someone in who has asked; false when there is no such request. */
  approuverAdhesion(chatId: ChatId, requestId: string): Promise<boolean> {
    return ownInvitations().then(room => room.approuverAdhesion(this, chatId, requestId));
  }

  /** Refuses someone who has asked, and tells him. */
  refuserAdhesion(chatId: ChatId, requestId: string): Promise<boolean> {
    return ownInvitations().then(room => room.refuserAdhesion(this, chatId, requestId));
  }

  // Invitations

  /** A signed text that lets whoever holds it ask to join. */
  creerJetonInvitation(chatId: ChatId, options: { duree?: DureeInvitation } = {}): Promise<string> {
    return ownInvitations().then(room => room.creerJetonInvitation(this, chatId, options));
  }

  /** Makes all invitations that were handed out worthless. */
  revoquerInvitations(chatId: ChatId): Promise<GroupState> {
    return ownInvitations().then(room => room.revoquerInvitations(this, chatId));
  }

  /** Asks to join a group. Whoever invited learns the user's id, name and photo, also when he is no contact yet. */
  requestJoinGroup(groupId: string, inviterId: string, jeton: string | null = null): Promise<{ state: JoinOutcome }> {
    return ownInvitations().then(room => room.requestJoinGroup(this, groupId, inviterId, jeton));
  }

  /** Keeps a request to join, or passes it on. */
  _receiveJoinRequest(fromId: UserId, body: Received<GroupUpdateBody>): Promise<void> {
    return invitations._receiveJoinRequest(this, fromId, body);
  }
}
