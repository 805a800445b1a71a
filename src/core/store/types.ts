import type { CallLogDetail } from '../calls/types.ts';
import type { Disponibilite, EtatTache, Reunion, Sondage, Tache } from '../coordination/types.ts';
import type { Capsule } from '../extras/capsule.ts';
import type { Statut } from '../extras/types.ts';
import type {
  Amends,
  Departure,
  FormerVersion,
  GroupGenesis,
  GroupPermissions,
  GroupRole,
  GroupState,
  JoinRequest,
  LibraryManifest,
  Restored,
  Returned,
  Standing,
  VersionName,
} from '../groups/types.ts';
import type { Live, Position } from '../media/types.ts';
import type { Devoir, Echeance, Paquet, Planning, Quiz } from '../study/types.ts';
import type { IdentityKeys, PublicJwk } from '../transport/crypto.ts';
import type { DepositManifest } from '../transport/depot.ts';
import type { ErrorFrame, ServerConfig, TermsAcceptance } from '../transport/net.ts';
import type { PairingKeys } from '../transport/pairing-keys.ts';
import type { ChatId, Envelope, EnvelopeType, Kind, UserId } from '../transport/protocol.ts';
import type { LinkState } from '../transport/rtc.ts';
import type { Liaison, TrustDecision } from '../transport/trust.ts';

export type { DeviceIdentity, IceServerEntry, ServerConfig, ServerProfile, TermsAcceptance } from '../transport/net.ts';

export interface Account {
  id: UserId;
  name: string;
  avatar: string | null;
  bio: string;
  identity: IdentityKeys;
  createdAt: number;
  terms?: TermsAcceptance;
  handle?: string | null;
  restoredAt?: number;
}
export type AccountFace = Pick<Account, 'id' | 'name' | 'avatar'>;
/** Another device has removed this one, or the account has been deleted. */
export type AccessEnd = 'device_removed' | 'account_deleted';
export type AppStatus = 'idle' | 'connecting' | 'online' | 'offline' | 'unauthenticated';
export interface SystemMessageOptions {
  /** Stored, but not shown now. */
  silent?: boolean;
  kind?: 'system' | 'call';
  call?: CallLogDetail;
  /** A second message of this id takes the place of the first. */
  id?: string;
}

export interface Settings {
  theme: 'system' | 'light' | 'dark';
  language: 'fr' | 'en';
  notifications: boolean;
  sounds: boolean;
  sendOnEnter: boolean;
  compact: boolean;
  readReceipts: boolean;
  typingIndicators: boolean;
  textScale: 'small' | 'normal' | 'large' | 'xlarge';
  chatBackground: 'none' | 'dots' | 'grid' | 'waves' | 'sable' | 'foret' | 'nuit';
  albumsMedia: boolean;
  albumsFenetre: 1 | 2 | 5 | 10;
  albumsEntete: boolean;
  imagesHD: boolean;
  accent: 'vert' | 'bleu' | 'violet' | 'orange' | 'rose' | 'turquoise';
  incomingCallScreen: 'banniere' | 'plein-ecran';
  dataSaver: 'auto' | 'on' | 'off';
  // no default here, written by other rooms; shapes theirs:
  push?: boolean;
  listWidth?: number;
  statutsAccueil?: boolean;
  appLock?: boolean;
  appLockHash?: string | null;
  appLockSalt?: string | null;
  /** Minutes out of sight after which the code is asked for again. */
  appLockTimeout?: number;
  audioInputId?: string;
  videoInputId?: string;
  audioOutputId?: string;
}
export interface DirectoryProfile {
  id: UserId;
  name: string;
  avatar: string | null;
  bio: string;
  handle: string | null;
  signPub: PublicJwk;
  ecdhPub: PublicJwk;
  ecdhProof?: string | null;
}

export interface KeyChange {
  signPub: PublicJwk;
  ecdhPub: PublicJwk;
  ecdhProof: string | null;
  at: number;
  liaison: Liaison;
  raison: TrustDecision['raison'];
  source: 'contact' | 'annuaire';
}
export interface Contact {
  id: UserId;
  name: string;
  avatar: string | null;
  bio: string;
  handle?: string | null;
  signPub?: PublicJwk;
  ecdhPub?: PublicJwk;
  ecdhProof?: string | null;
  binding?: Liaison;
  verifiedByUser?: number | null;
  keyPinned?: boolean;
  keysVerified?: boolean;
  directoryMismatch?: number;
  keyChange?: KeyChange | null;
  added?: boolean;
  addedAt?: number | null;
  outgoingRequest?: boolean;
  incomingRequest?: boolean;
  requestedAt?: number;
  requestMessage?: string;
  online?: boolean;
  lastSeen?: number | null;
  favorite?: boolean;
  blocked?: boolean;
  /** When `blocked` last changed, on whichever device. */
  blockedAt?: number;
  /** The server has not heard of the last change of `blocked`. */
  blockUnsent?: boolean;
  /** The photo was left out while too many waited for an answer: it comes once the person is a contact. */
  lacksPhoto?: boolean;
  /** Whether he is still a contact is for the server's list to say: he asks again, or comes from a file that may be old. */
  doubt?: 'asks' | 'file';
  /** The user removed or refused him; the page was closed before that was done. */
  ended?: Parting;
  /** Known only because something about a group was sent to him. */
  passing?: true;
}
export interface SecurityEntry {
  peerId: UserId;
  name: string;
  safetyNumber: string;
  verified: boolean;
  verifiedByUser: number | null;
  binding: Liaison;
  keyChange: KeyChange | null;
  online: boolean;
  direct: boolean;
}
export interface ContactCard {
  id: UserId;
  name: string;
  bio: string;
}
export interface CallIntent {
  action: 'answer' | 'decline';
  callId: string;
  at: number;
}

/** How long messages are to live, as somebody else has said. `early`: what was here before. */
export interface Lifetime {
  duree: 0 | NonNullable<Chat['ephemere']>['duree'];
  depuis: number | null;
  setAt: number | null;
  isCarried: boolean;
  early: Pick<Message, 'id' | 'ts'>[];
}

export interface Pin {
  msgId: string;
  by: UserId;
  ts: number;
}
export interface LastMessage {
  text: string;
  kind: Kind;
  ts: number;
  senderId: UserId;
  attachment: { name: string; mime: string } | null;
  contact: { id: UserId; name: string } | null;
  position: { lat: number; lon: number; label: string } | null;
  mentions: Mention[] | null;
  deleted: boolean;
  // what the list needs beside them, when the message has it
  statut?: Statut;
  capsule?: Capsule;
  etatTache?: Message['etatTache'];
  call?: CallLogDetail;
  state?: MessageState;
  outgoing?: boolean;
}
export interface Chat {
  id: ChatId;
  type: 'dm' | 'group';
  peerId?: UserId;
  groupId?: string;
  name: string;
  avatar: string | null;
  createdAt: number;
  updatedAt: number;
  unread: number;
  /** The unread messages that stand among others which were read: they were written before those, and came after them. */
  late?: string[];
  members: UserId[];
  /** Whom a group has removed: they write into it no longer. */
  formerMembers?: UserId[];
  /**
   * Who made the lists held of a group without roles, of when the last are that were made on this device and that came from each who leads
   * it, and whom the last of these had removed. `isRumour`: neither its founder nor another device of the user has said yet who is in it,
   * and `heardAt` is the date that whoever did gave his lists.
   */
  listed?: { by: UserId; ownAt?: number; led?: Record<UserId, number>; gone?: UserId[]; isRumour?: boolean; heardAt?: number };
  /** When this device last changed the group's library. */
  listedAt?: number;
  /** The same without a line. */
  listedOffline?: number;
  /** Admins whom the user has put lower before he had heard of all that they did to the library. */
  overruledOffline?: UserId[];
  /** When those who left a group by themselves last said so. */
  leftAt?: Record<UserId, number>;
  /** The same of the lists by which people who had gone came back into a group without roles. */
  backAt?: Record<UserId, number>;
  /** When the members of such a group last came or went, and when its name was last changed, as far as lists tell. */
  changedAt?: Record<string, number>;
  lastMessage?: LastMessage | null;
  pinned?: boolean;
  muted?: boolean;
  draft?: string;
  archived?: boolean;
  archivedAt?: number | null;
  pins?: Pin[];
  pinnedMessageId?: string | null;
  ephemere?: {
    duree: 86400000 | 604800000 | 7776000000;
    depuis: number;
    /** Messages of which the date says the wrong thing: written under this lifetime, but dated before its window, or the reverse. */
    misdated?: Pick<Message, 'id' | 'ts'>[];
  };
  /** What people have said of it who may have been removed while this device was away, until that is known. */
  lifetimes?: { since: number; told: Record<UserId, Lifetime> };
  /** When what all participants share was last set: a group's name, photo and lists, and how long messages live. */
  setAt?: { group?: number; ephemere?: number };
  etiquette?: 'etudes' | 'travail' | 'perso';
  votesPrives?: Record<string, string[]>;
  ballotsPrives?: Record<string, Record<UserId, string[]>>;
  // groups only, owned by room groups:
  admins?: UserId[];
  owner?: UserId;
  state?: GroupState;
  genesis?: GroupGenesis;
  genesisHash?: string;
  /** Since when this account knows the group, where the conversation is younger. */
  knownSince?: number;
  /** Of those who have left since an admin last changed the group: he may not have heard of it. */
  departures?: Record<UserId, Departure>;
  /** A former version that goes before this account's own to whoever lacks it: see `mandateOf`. */
  mandate?: GroupState;
  /** The last version of an admin, when the one held is of somebody else: see `decreeOf`. */
  decree?: GroupState;
  /** The versions before the one held, the last one first: a change that another one made beside it has lost is found by them. */
  former?: FormerVersion[];
  /** The signing key of whoever founded the group, once it was found: his versions are heard though the directory is silent. */
  founderKey?: PublicJwk;
  /** Former members whom the version held does not know any more: see `forgottenIn`. */
  forgotten?: UserId[];
  /** How far the admins had counted when the founder last made a version that this device has had, also where another version holds. */
  spoken?: number;
  /** What this device has still to put right in the group's state. */
  amends?: Amends;
  /** What the user has set here since this device lost its connection: his other ones may have changed the group without it. */
  setOffline?: Amends;
  restored?: Restored;
  returned?: Returned;
  /** Neither the founder nor enough others have confirmed the first version given to this device: it tells and changes nothing. */
  isUnproven?: true;
  roles?: Record<UserId, GroupRole>;
  permissions?: GroupPermissions;
  caps?: Record<UserId, number>;
  helloEnvoyes?: Record<UserId, number>;
  joinRequests?: JoinRequest[];
  library?: LibraryManifest;
}

export interface Mention {
  id: UserId;
  nom: string;
}
export interface ReplyQuote {
  id: string;
  text: string;
  senderId: UserId;
  /** What is quoted, where it has no words. */
  kind?: Kind;
  /** This device did not have the message when it was quoted: the words are those of whoever quotes. */
  isTold?: true;
  /** The message has been deleted, and its words with it. */
  isDeleted?: true;
}
export type MessageState = 'sending' | 'sent' | 'queued' | 'failed' | 'delivered' | 'read';
export interface Attachment {
  id: string;
  name: string;
  mime: string;
  size: number;
  duration: number | null;
  width: number | null;
  height: number | null;
  peaks: number[] | null;
  groupe: string | null;
  inline?: boolean;
  data?: string; // wire only; `data` never stored
  pending?: boolean;
  depot?: DepositManifest & { pret?: boolean; recu?: boolean; echec?: boolean; economie?: boolean };
}
export interface MessagePayloads {
  // same names in `Message` and in the body
  contact?: ContactCard | null;
  position?: Position | null;
  live?: Live | null;
  echeance?: Echeance | null;
  sondage?: Sondage | null;
  sondageId?: string | null;
  vote?: { sondageId: string; choix: string[] } | null;
  agregat?: { comptes: Record<string, number>; total: number; clos: boolean; anonyme: true } | null;
  quiz?: Quiz | null;
  quizId?: string | null;
  reponses?: Record<string, string> | null;
  disponibilite?: Disponibilite | null;
  disponibiliteId?: string | null;
  creneaux?: string[] | null;
  planning?: Planning | null;
  statut?: Statut | null;
  capsule?: Capsule | null;
  devoir?: Devoir | null;
  devoirId?: string | null;
  paquet?: Paquet | null;
  tache?: Tache | null;
  tacheId?: string | null;
  etatTache?: EtatTache | null;
  reunion?: Reunion | null;
  reunionId?: string | null;
  decision?: string | null;
  presence?: 'present' | 'retard' | 'absent' | null;
}
export interface Message extends MessagePayloads {
  id: string;
  chatId: ChatId;
  senderId: UserId;
  ts: number;
  kind: Kind;
  text: string;
  attachment?: Attachment | null;
  mentions?: Mention[];
  threadId?: string | null;
  /** The thread of an answer that stands in the conversation, because this device does not have what it answers. */
  lostThread?: string;
  replyTo?: ReplyQuote | null;
  reactions?: Record<string, UserId[]>;
  receipts?: Record<UserId, 'delivered' | 'read'>;
  state: MessageState;
  /** Of a message to several people: a copy is with one of them, or on the server for him. */
  hasLeft?: boolean;
  outgoing?: boolean;
  via?: 'p2p' | 'relay' | 'mailbox' | null;
  system?: boolean;
  deleted?: boolean;
  editedAt?: number;
  readByMe?: boolean; // memory only
  call?: CallLogDetail;
}

// plaintext bodies; `from` and `sentAt` are added by `_emit`
export interface BodyCommon {
  from: UserId;
  sentAt: number;
  chatId?: ChatId;
  groupId?: string | null;
}
/** What `hasUsualFields` has checked in every body. */
type UsualField = 'chatId' | 'groupId' | 'msgId' | 'targetId' | 'sentAt';
type FieldOf<B> = B extends unknown ? keyof B : never;
/**
 * A body as it comes from outside: but for those fields it holds whatever someone has put there, and the check of a value is what
 * gives it its type.
 */
export type Received<B> = Pick<B, keyof B & UsualField> & { [F in Exclude<FieldOf<B>, UsualField>]?: unknown };
export interface MessageBody extends Partial<BodyCommon>, MessagePayloads {
  kind: Kind | 'vote-prive';
  text?: string;
  msgId?: string;
  replyTo?: ReplyQuote | null;
  threadId?: string;
  mentions?: Mention[];
  attachment?: Attachment;
  chatName?: string;
  /** By how much the clock that says `sentAt` is ahead of the server's, where that is known; 0 unless it is hours. */
  ahead?: number;
  choix?: string[];
  // how long messages live in this conversation, for whoever has missed the setting
  duree?: number;
  depuis?: number | null;
  setAt?: number;
  /** The version of the group that its sender holds. */
  etat?: VersionName;
} // "vote-prive": sondageId, choix, no msgId, no text
export interface ReceiptBody {
  kind: 'receipt';
  state: 'delivered' | 'read';
  ids: string[];
  chatId?: ChatId;
  ack?: 'contact-request';
}
export interface TypingBody {
  kind: 'typing';
  state: boolean;
  chatId: ChatId;
  groupId?: string;
}
export interface ContactRequestBody {
  kind: 'contact-request';
  name: string;
  avatar: string | null;
  bio: string;
  signPub: PublicJwk;
  ecdhPub: PublicJwk;
  ecdhProof: string;
  message: string;
  sentAt?: number;
}
export type ContactAcceptBody = Omit<ContactRequestBody, 'kind' | 'message'> & {
  kind: 'contact-accept';
  /** The device answers by itself somebody whom the user accepted long ago. */
  again?: true;
};
export interface ContactEndBody extends Partial<BodyCommon> {
  kind: 'contact-reject' | 'contact-remove';
}
/** From another device of the account: it has blocked or freed someone, or else parted with him. */
export interface OwnContactBody extends Partial<BodyCommon> {
  kind: 'contact-remove';
  /** Nobody, when it asks who is blocked or no contact any more, or has accepted somebody. */
  who?: UserId;
  /** It was away for longer than the server keeps what it was told. */
  wasAway?: true;
  /** It has accepted a request: the server's list says whose. */
  hasAccepted?: true;
  blocked?: boolean;
  /** The request that was refused: a later one still stands. */
  requestedAt?: number;
}
export type Parting = Pick<OwnContactBody, 'who' | 'requestedAt' | 'sentAt'>;
export interface ProfileBody {
  kind: 'profile';
  name: string;
  avatar: string | null;
  bio: string;
}
export interface ReactionBody {
  kind: 'reaction';
  targetId: string;
  emoji: string;
  op: 'add' | 'remove';
  /** The time of the press: of two, the later one holds. */
  sentAt?: number;
  chatId: ChatId;
  groupId?: string;
}
export interface EditBody {
  kind: 'edit';
  /** The time of the edit: of two, the later one holds. */
  sentAt?: number;
  targetId: string;
  chatId: ChatId;
  groupId?: string;
  text?: string;
  position?: Position;
  live?: Live;
}
export interface DeleteBody {
  kind: 'delete';
  targetId: string;
  chatId: ChatId;
  groupId?: string;
}
export interface EphemeralBody {
  kind: 'ephemere';
  chatId: ChatId;
  groupId: string | null;
  duree: number;
  depuis: number | null;
  setAt?: number;
  /** As in `MessageBody`, for `depuis`. */
  ahead?: number;
}
// "call": CallSignal with kind 'call'; "group-update", "group-sync": room groups

export interface EmitOptions {
  chatId?: ChatId | null;
  msgId?: string | null;
  /** Waits in the outbox while it cannot leave (true). */
  queue?: boolean;
  /** The relay gets what a direct link took, too (false). */
  mirror?: boolean;
  /** The same when the link has gone down since (false). */
  fallback?: boolean;
}
/** A body on its way to one of several people. */
export interface Parcel {
  type: EnvelopeType;
  body: object;
}
export type EmitResult =
  'p2p' | 'delivered' | 'mailbox' | 'sent' | 'queued' | 'failed' | 'blocked' | 'recipient_deleted' | `quota_${string}`;
export interface OutboxEntry {
  id: string;
  /** Absent while the recipient's keys are unknown: `corps` is sealed when they are found. */
  envelope?: Envelope;
  corps?: object;
  peerId: UserId;
  chatId: ChatId | null;
  /** The message whose state this entry settles: only in a direct chat. */
  msgId: string | null;
  /** The message that the envelope is about: what one person gets about a message leaves in order. */
  refId?: string | null;
  createdAt: number;
  attempts: number;
  type: EnvelopeType;
  nextAttemptAt?: number;
  /** The server does not know the recipient, who may be back one day: nobody waits for that. */
  isForAbsent?: boolean;
}
export interface EnvelopeDrop {
  from: string;
  type: string;
  extra: string;
  at: number;
  reason:
    | 'enveloppe_invalide'
    | 'cle_publique_absente'
    | 'accord_de_cle_impossible'
    | 'dechiffrement_impossible'
    | 'expediteur_inconnu'
    | 'expediteur_bloque';
}

export interface EconomyState {
  actif: boolean;
  mode: 'auto' | 'on' | 'off';
  raisons: ('force' | 'manuel' | 'save-data' | 'mobile' | 'memoire' | 'batterie' | 'ressources')[];
}
export interface PurgeResult {
  examines: number;
  supprimes: number;
  octets: number;
  conserves: number;
}
export interface StorageSummary {
  usage: number;
  quota: number;
  messages: number;
  chats: number;
  files: number;
  fileBytes: number;
  fileLimitBytes: number;
}
export interface StoreError extends Error {
  code?: string;
  retryAfter?: number;
}

export type ToastLevel = 'info' | 'success' | 'warning' | 'error';
export interface AppEvents {
  state: undefined;
  settings: Settings;
  economie: EconomyState;
  legal: { legal: ServerConfig['legal'] | null; terms: TermsAcceptance | null };
  profile: undefined;
  suspended: ErrorFrame;
  /** The server lets this device in no more; `accessEnded` says why. */
  'access-ended': undefined;
  /** The server no longer knows the account, and takes it back only with a code: `reopenAccount`. */
  'invite-required': undefined;
  limited: ErrorFrame;
  /** `isParted`: a device of that account has been removed. */
  presence: { id: UserId; online: boolean; lastSeen?: number | null; isParted?: boolean };
  'call-declined': { callId: string; from: UserId };
  'pair-join': object;
  link: { peerId: UserId; state?: LinkState };
  transfer: {
    phase: 'progress' | 'error' | 'complete';
    id: string;
    peerId?: UserId;
    sent?: number;
    total?: number;
    direction?: 'in' | 'out';
    done?: true;
    reason?: string;
    meta?: object;
  };
  toast: { level: ToastLevel; code: string; params: Record<string, string | number> };
  contacts: undefined;
  chats: undefined | { chatId: ChatId; supprime?: true } | { chatIds: ChatId[]; supprime: true };
  message: { chatId: ChatId; message: Message };
  'message-update': { chatId: ChatId; message: Message };
  outbox: { count: number };
  typing: { chatId: ChatId };
  'key-change': { peerId: UserId; name: string };
  'contact-request': { contact: Contact };
  notify: { chatId: ChatId; message: Message };
  rappels: { chatId: ChatId; messageId: string };
  echeance: { chatId: ChatId; messageId: string };
  'envelope-in': { from: UserId; type: EnvelopeType; via: string };
  'call-signal': object;
  mailbox: { count: number };
  /** All that waited there is taken in. */
  'mailbox-read': undefined;
  ephemere: { chatId: ChatId; duree: number };
  'messages-purges': { chatId: ChatId; n: number };
  'depot-erreur': { chatId: ChatId; msgId: string | null; erreur: string };
  storage: StorageSummary;
  'group-join-request': { chatId: ChatId; groupId: string; fromId: UserId; name: string };
  'group-join-denied': { groupId: string };
  'group-state': { chatId: ChatId };
  library: { chatId: ChatId };
}

export interface NewAccount {
  name: string;
  avatar?: string | null;
  bio?: string;
  inviteCode?: string;
  age18?: true | null;
  termsVersion?: string;
  /** The person agrees that another account's data on this device are erased. */
  effacer?: boolean;
}
export interface BackupPayload extends Pick<Account, 'id' | 'name' | 'avatar' | 'bio' | 'identity' | 'createdAt'> {
  exportedAt: number;
  contacts: Contact[];
  /** Whom the account has parted with; files of former versions don't say. */
  partings?: Pick<OwnContactBody, 'who' | 'requestedAt' | 'sentAt'>[];
}
export interface ImportCounts {
  messages: number;
  chats: number;
  contacts: number;
  files: number;
  skippedFiles: number;
}
export interface VaultInfo {
  updatedAt: number;
  size: number;
  /** A device that was removed since has sealed it, or set its code: perhaps whoever had found that device. */
  isFromRemoved?: true;
}
export interface PasskeyEntry {
  id: string;
  label: string;
  createdAt: number;
  wrap?: unknown;
}
export interface LinkedDevice {
  id: string;
  nom: string;
  plateforme: string;
  lastSeen: number;
  push?: unknown;
  fcm?: unknown;
}
/** An open pairing, as the device that is signed in knows it. */
export interface PairingSession {
  secret: string;
  /** Names the pairing at the server. */
  code: string;
  expireAt: number;
}
/** Where a pairing stands at the server. */
export interface PairingState {
  etat: string;
  expireAt?: number;
  /** It was ended because two devices have read the code. */
  partage?: boolean;
  /** The new device has the account. */
  recu?: boolean;
  /** It has the archive; whether it takes the account over is still open. */
  arrive?: boolean;
  /** It has given up, or could not install the archive. */
  abandon?: boolean;
  /** What the device that has scanned the code shows, and the one that showed it asks for; both know it once they have met. */
  chiffres?: string;
  /** The new device is of a version that knows no such digits. */
  ancienne?: boolean;
}
export type PairingStep = 'archive' | 'scellement' | 'join' | 'attente' | 'confirme' | 'ouverture' | 'restauration';
export interface PairingOptions {
  onEtape?: (step: PairingStep) => void;
  /** Bytes of files that go along. */
  maxBytes?: number;
  /** Whether the user has given up; nothing is installed after that. */
  doitArreter?: () => boolean;
  dureeMax?: number;
  /** Of the new device: those that the secret names which it shows, or with which it has read the secret before. */
  keys?: PairingKeys;
  /**
   * Told the digits that both devices know. Where the new device shows the secret, the account comes once the person has typed them there,
   * which the returned promise says.
   */
  onChiffres?: (chiffres: string) => unknown;
  /** Asks whether this account is the person's own. A code can be a stranger's, who would read all that is written here. */
  reconnaitre?: (account: AccountFace) => Promise<boolean>;
  /** Asks before another account's records are erased; resolves with whether the account was installed. */
  installer?: (install: (consent: { effacer: boolean }) => Promise<unknown>) => Promise<boolean>;
}
export interface PairingResult extends ImportCounts {
  /** Whose account it is. */
  compte: UserId | null;
}
/** A direct send that the relay has not seen yet. */
export interface DeliveryWatch {
  peerId: UserId;
  envelope: Envelope;
  chatId: ChatId | null;
  msgId: string | null;
  queue: boolean;
  refId: string | null;
  createdAt: number;
  timer: ReturnType<typeof setTimeout>;
}
export interface TextOptions {
  replyTo?: ReplyQuote | null;
  threadId?: string | null;
}
export interface AttachmentMeta {
  kind?: Kind;
  name?: string;
  mime?: string;
  duration?: number | null;
  width?: number | null;
  height?: number | null;
  peaks?: number[] | null;
  groupe?: string | null;
  caption?: string;
  devoirId?: string | null;
  forcerDepot?: boolean;
  /** Its date, when it replaces a message that a clock has dated ahead. */
  ts?: number;
  /** Called when the message stands in the conversation: on a slow line it leaves much later. */
  onStored?: () => void;
}
/** What is said of a document that joins a library. */
export interface ResourceMeta {
  name?: string;
  mime?: string;
  subject?: string;
  type?: string;
  tags?: string[];
}
export interface ResourceProgress {
  /** Called with the part of the file that has been moved. */
  onProgress?: (ratio: number) => void;
}
export interface ReportDetails {
  message: Record<string, unknown>;
  context: Record<string, unknown>[];
}
/** What stays of a group whose conversation was deleted here. */
export type DeletedGroup = Pick<
  Chat,
  | 'avatar'
  | 'members'
  | 'admins'
  | 'owner'
  | 'state'
  | 'genesis'
  | 'genesisHash'
  | 'mandate'
  | 'forgotten'
  | 'caps'
  | 'helloEnvoyes'
  | 'knownSince'
  | 'formerMembers'
  | 'library'
  | 'changedAt'
  | 'departures'
> &
  Partial<Pick<Chat, 'name'>>;
export interface GroupSeed {
  groupId: string;
  name?: string;
  avatar?: string | null;
  members?: UserId[];
  admins?: UserId[];
}
export interface GroupUpdateBody extends GroupSeed {
  kind: 'group-update';
  action: 'create' | 'update' | 'member-left' | 'join-request';
  /** Who leaves, or whose request a member passes on. */
  who?: UserId;
  /** Of whoever tells once more that he has left a group with a signed state: the numbers of the version by which he did. */
  left?: Required<Standing>;
  jeton?: string | null;
  /** The group's signed state comes with it. */
  isSigned?: true;
  /** Whom the sender knows to be removed, not only missing in his lists. */
  formerMembers?: UserId[];
  setAt?: number;
  changedAt?: Record<string, number>;
  sentAt?: number;
  /** Between devices of one account: since when its own has known the group. */
  createdAt?: number;
}
