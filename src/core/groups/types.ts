import type { PublicJwk } from '../transport/crypto.ts';
import type { LIB_TYPES, UserId } from '../transport/protocol.ts';

export type GroupRole = 'admin' | 'moderator' | 'member';
/** What a role may do in a group with a signed state. */
export type Capacite =
  'rename' | 'addMembers' | 'removeMembers' | 'roles' | 'approve' | 'slowMode' | 'pin' | 'library' | 'invite' | 'message';
export interface GroupPermissions {
  slowModeSeconds: number;
  pinRoles: GroupRole[];
  libraryRoles: GroupRole[];
  inviteRoles: GroupRole[];
  requireApproval: boolean;
}
/** Thumbprints of the members' signing keys. */
export type GroupKeys = Record<UserId, string>;
/** How a group with a signed state began; copied unchanged into each version. */
export interface GroupGenesis {
  createdAt: number;
  owner: UserId;
  members: UserId[];
  keys: GroupKeys;
}
/** The signed document that rules a group. Each change makes the next version, signed by whoever made it. */
export interface GroupState {
  v: 2;
  groupId: string;
  version: number;
  owner: UserId;
  name: string;
  avatar: string | null;
  members: UserId[];
  /** Whoever has no entry is a plain member. */
  roles: Record<UserId, GroupRole>;
  permissions: GroupPermissions;
  /** Newest first. */
  pins: { msgId: string; by: UserId; ts: number }[];
  /** Another number revokes every earlier invitation. */
  inviteEpoch: number;
  genesis: GroupGenesis;
  /** The canonical text of `genesis`; absent in the first version. */
  genesisHash?: string;
  /** Of everyone who has ever been a member. */
  keys: GroupKeys;
  /** How many versions admins have made; none in what former applications began. */
  reign?: number;
  /** Whom admins removed or gave a lower role: the `reign` of the version that last did so. */
  lowered?: Record<UserId, number>;
  /** The last one of each admin. */
  charters?: Record<UserId, Charter>;
  updatedAt: number;
  updatedBy: UserId;
  signer: UserId;
  signature: string | null;
}
/** What an admin has signed of who leads the group, apart from his last version, so that it travels on in those of others. */
export interface Charter {
  /** The `reign` of his first one. */
  since: number;
  /** Those of that version. */
  reign: number;
  version: number;
  /** Whoever is more than a plain member, and as `member` whom admins had removed, and when the founder's device restored an archive. */
  roles: Record<string, GroupRole>;
  signature: string;
}
/** What somebody has signed when he left, apart from his last version: it travels on in others' hands until an admin has noted it. */
export interface Departure {
  /** Those of that version. */
  reign: number;
  version: number;
  at: number;
  key: PublicJwk;
  signature: string;
  /** His entry in `lowered` before this device noted it. */
  was?: number;
}
/** The fields to replace, or how to work them out on the state as it is when the change has its turn. */
export type GroupChange = Partial<GroupState> | ((state: GroupState) => Partial<GroupState>);
/** What decides which of two versions holds. */
export type Standing = Pick<GroupState, 'reign' | 'version'>;
/** Its `reign`, its `version` and the beginning of its signature: every message names the one on which it was written. */
export type VersionName = [number, number, string];
/** `known`: the entries in `lowered` of whoever was given the `role`, and of the admin who gave it, when he did. */
export interface Raised {
  was: GroupRole;
  role: GroupRole;
  by: UserId;
  known: number[];
}
/** `by`: who set it, in his version with this `reign`. */
export interface Unset {
  was: unknown;
  set: unknown;
  by: UserId;
  reign: number;
}
/** A version by what tells it from the one after it. */
export interface FormerVersion {
  set: Partial<GroupState>;
  /** Fields that it lacks. */
  lacks: string[];
}

/** What somebody decided in a version that does not hold, while the author of the one that does knew nothing of it. */
export interface Amends {
  /**
   * The role that people were left with, null without one, and the `reign` of the version that did it. `left`: that by which somebody went
   * by himself.
   */
  lowered: Record<UserId, { role: GroupRole | null; reign: number; left?: Required<Standing> }>;
  /** Who was let in, with their keys. */
  admitted: GroupKeys;
  /** By whom: he may have lost the right to since. */
  admittedBy?: Record<UserId, UserId>;
  /** Those of them who had been removed before, with the `reign` of that. */
  returned?: Record<UserId, number>;
  /** What was set anew, by field. */
  unset?: Record<string, Unset>;
  /** Who was given a higher role. */
  raised?: Record<UserId, Raised>;
  inviteEpoch: number;
  /** What the next version must stand above, when the one held does not. */
  above: Standing | null;
  /** Entries of `lowered` that are known here and were decided otherwise. */
  overruled: Record<UserId, number>;
  /** Who signed the version that is to be overruled: it is not when he turns out to lead the group. */
  claimant?: UserId;
  /** How many others' devices may put it right before this one. */
  turn: number;
}
/** The founder's device has restored an archive: what he decided after `reign` it may have forgotten. */
export interface Restored {
  at: number;
  reign: number;
  /** It has heard enough of others to set what it holds above their versions. */
  isHeard?: true;
  /** What its user has changed since others last did: it may have been on a false version. */
  decisions?: Decisions;
}
/**
 * This device was away for longer than the mailbox keeps anything, and has not heard enough of others: whoever was removed meanwhile may be
 * the first to speak.
 */
export interface Returned {
  at: number;
  /** What it held by then. */
  held: GroupState;
  /** The last version that somebody else has brought since. */
  learnt?: GroupState;
  /** People whom its author did not choose have nothing newer. */
  isConfirmed?: true;
  /** Who has listed each document of the library since: he may not be a member any more. Former versions kept one person. */
  listed?: Record<string, UserId[] | UserId | undefined>;
}
/** Changes that can be made once more on another version. */
export interface Decisions {
  fields: Partial<Pick<GroupState, 'name' | 'avatar' | 'permissions' | 'pins'>>;
  /** The role that people were given, null without one. */
  roles: Record<UserId, GroupRole | null>;
  /** Of those who were let in. */
  keys: GroupKeys;
  /** Links were taken back. */
  isRevoked: boolean;
}
/** What differs between two versions. */
export interface GroupEvolution {
  updatedBy: UserId | null;
  renomme: string | null;
  ajoutes: UserId[];
  partis: UserId[];
  roles: { id: UserId; avant: GroupRole; apres: GroupRole }[];
  lent: number | null;
  epingles: GroupState['pins'] | null;
  invitations: number | null;
  /** Absent when both versions have the same photo. */
  avatar?: string | null;
}
export type RefusEtat =
  | 'etat_invalide'
  | 'autre_groupe'
  | 'cle_absente'
  | 'signature_invalide'
  | 'non_administrateur'
  | 'cle_non_correspondante'
  | 'genesis_local_absent'
  | 'autre_genesis'
  | 'perime'
  | 'version_sautee';
export type VerdictEtat = { ok: true; premier?: true } | { ok: false; raison: RefusEtat; erreurs?: string[] };

export interface Invitation {
  groupId: string;
  inviterId: UserId;
  /** UNIX seconds; 0: never. */
  exp: number;
  epoch: number;
}
export type JetonInvitation =
  (Invitation & { signature: string; legacy: false }) | { groupId: string; inviterId: UserId; legacy: true };
export type RefusInvitation =
  | 'jeton_malforme'
  | 'autre_groupe'
  | 'autre_invitant'
  | 'jeton_non_signe'
  | 'expire'
  | 'revoque'
  | 'cle_absente'
  | 'signature_invalide';
export type VerdictInvitation = { ok: true; exp: number; epoch: number } | { ok: false; raison: RefusInvitation; legacy?: true };
export interface InvitationAttendue {
  groupId: string;
  inviterId?: UserId | null;
  signPublicJwk?: PublicJwk | null;
  epochAttendue?: number | null;
  maintenant?: number;
}

/** A request to join, on the device of whoever was asked. */
export interface JoinRequest {
  id: string;
  fromId: UserId;
  at: number;
  jeton: string | null;
  /** The member who passed it on, when it did not come from the person himself. */
  via?: UserId;
  /** What further members have brought of it. */
  others?: Pick<JoinRequest, 'at' | 'jeton' | 'via'>[];
}
/** The same as screens list it. */
export interface PendingJoinRequest {
  chatId: string;
  groupName: string;
  requestId: string;
  fromId: UserId;
  at: number;
}
export type JoinOutcome = 'self' | 'invitation_invalide' | 'invitation_expiree' | 'contact-first' | 'sent';

export interface LibraryEntry {
  id: string;
  blobId: string;
  name: string;
  mime: string;
  size: number;
  sha256: string;
  cle: string;
  nbBlocs: number;
  tailleBloc: number;
  subject: string;
  type: (typeof LIB_TYPES)[number];
  tags: string[];
  author: UserId;
  /** Only others have said so of `author`: he may know nothing of it. */
  hearsay?: true;
  /**
   * Only `author` has said so, to a device that had been away or was new, and the id does not tell: whoever leads the group knows better. With
   * `hearsay`, such a device may only have missed what he said.
   */
  claimed?: true;
  /** The member who has told this device of another author since: it takes two. */
  deniedBy?: UserId;
  ts: number;
  pinned: boolean;
}
/** The signed list of a group's documents. */
export interface LibraryManifest {
  v: 1;
  groupId: string;
  version: number;
  updatedAt: number;
  updatedBy: UserId | null;
  entries: LibraryEntry[];
  /** Ids of removed entries, and of those of one author with his: an older manifest must not bring them back. */
  removed: string[];
  /** Who led the group and has removed somebody else's document, or passed that on, by the removal. */
  removedBy?: Record<string, UserId[]>;
  /**
   * Admins whom others have put lower: what they had removed without their knowledge is there again. With a time, whoever did so has heard of
   * more documents since.
   */
  overruled?: UserId[];
  signer: UserId | null;
  signature: string | null;
}

/** What a device has of a group, named so that nobody sends it again. */
export interface Holdings extends Standing {
  signature?: string | null;
  /** When the lists of a group without a state were last set. */
  setAt?: number;
  /** A mark of what those say: what the device has changed offline may be later than what it has missed. */
  mark?: string;
  /** The number of the library, and how much it lists and has removed. */
  library: [number, number, number];
  /** A mark of which documents it lists: as many others may have been listed meanwhile as on this device. */
  documents?: string;
  /** A mark of what it says of them. Former versions know only the one before. */
  files?: string;
  /** From who has restored an archive or was away for long: the `reign` until which he surely knows what was decided. */
  decided?: number;
}

/** What the members of a group tell each other about its signed documents. */
export type GroupSyncBody = {
  kind: 'group-sync';
  groupId: string;
} /**
 * `current`, in answer to a request: what it names is the newest here too. `signature`: which version that was, as whoever was away for long
 * may have been given another one meanwhile.
 */ & (
  | { action: 'hello'; current?: true; signature?: string }
  /** `isLater`: who is asked lacks what this names, and may ask for it. */
  | { action: 'state-request'; held?: Holdings; isLater?: true }
  /** `createdAt`, between devices of one account: since when its own has known the group. `departures`: of those who are not in it. */
  | { action: 'state'; etat: GroupState; createdAt?: number; isDoubted?: true; departures?: Record<UserId, Departure> }
  | { action: 'library-update'; manifest: LibraryManifest }
  /** `who`: whose request it was. */
  | { action: 'join-denied'; who?: UserId }
);
