// What belongs to one call, with the values that each begins with.
import type { Signal } from '../../core/calls/types.ts';
import type { Subscription } from '../../core/native/plugin.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import type { CallLink, CallNodes, CallState, LatencyMark, LinkQuality, NativeScreen, RemoteMedia, Timer } from './types.ts';

/** The end of a call brings these values back; the other fields of the manager outlast it. */
export class OneCall {
  // The call
  state: CallState = 'idle';
  callId: string | null = null;
  chatId: ChatId | null = null;
  /** Set when the call belongs to a group. */
  groupId: string | null = null;
  /** Everyone who was invited, the own id included. */
  members: UserId[] = [];
  /** Who invited this device. */
  invitedBy: UserId | null = null;
  _invitation: Signal<'invite'> | null = null;
  peerId: UserId | null = null;
  startedAt: number | null = null;
  /** The person has answered; the state stays "ringing" until the media are open. */
  _accepting = false;
  timeoutId: Timer | null = null;
  /** The clock of a connected call. */
  timer: Timer | null = null;

  // Participants
  peers = new Map<UserId, CallLink>();
  /** Whose "accept" came before this device had answered, with the id of the call that it was for. */
  pendingAccepts = new Map<UserId, string>();
  /** Who has been invited and not answered. */
  pendingInvites = new Set<UserId>();
  /** Whether an invitation has reached them; known once the latest has arrived or failed. */
  _invited = new Map<UserId, Promise<boolean>>();
  _inviteRetry: Timer | null = null;
  /** Sends each of them a "leave" that is sealed already. */
  _goodbyes = new Map<UserId, () => void>();
  /** Who invited this device: it never makes them the first offer. */
  appelants = new Set<UserId>();
  /** Whom to link with as soon as the media are open. */
  pendingPeers = new Set<UserId>();
  /** Offers that wait for this side's answer or media. */
  pendingOffers = new Map<UserId, string>();
  /** Candidates of participants without a link. */
  preIce = new Map<UserId, RTCIceCandidateInit[]>();
  remoteMedia = new Map<UserId, RemoteMedia>();
  /** ICE restarts of the current outage. */
  recoveries = new Map<UserId, number>();
  /** The device that speaks for each participant. */
  _repondants = new Map<UserId, string>();
  /** Another one that has answered: it takes over if the first gives way. */
  _remplacants = new Map<UserId, string>();
  /** Devices that were told that another one was faster, as "call id|user id|device id". */
  _perdants = new Map<string, number>();
  /** Connections of the inviter that he has replaced, by their fingerprints. */
  _formerLinks = new Set<string>();
  _preparationIce: Promise<RTCIceServer[]> | null = null;

  // Own media
  localStream: MediaStream | null = null;
  screenStream: MediaStream | null = null;
  muted = false;
  cameraOff = false;
  screenSharing = false;
  _ecranNatif: NativeScreen | null = null;
  facingMode = 'user';
  speakerOn = false;
  outputDeviceId = '';

  // Sound levels
  niveauxDistants = new Map<UserId, number>();
  _orateurActif: UserId | null = null;
  _orateurTimer: Timer | null = null;

  // Quality
  quality = new Map<UserId, LinkQuality>();
  statsTimer: Timer | null = null;

  // Ringing and the device
  /** The browser holds back the sound until a click. */
  audioBlocked = false;

  // Call service, notice, capsule
  enCapsule = false;
  _abonnementCapsule: Subscription | null = null;
  /** Folded away to write. */
  reduit = false;
  _serviceDemarre = false;

  // Getting ready while it rings
  _preOffreAttendue = false;
  /** When the person answered, on the clock of `maintenant`. */
  _accepteAt = 0;
  _latence: Partial<Record<LatencyMark, number>> = {};
  _latenceAudioTimer: Timer | null = null;

  // The screen
  nodes: CallNodes | null = null;
  _scaffold = false;
  _controlsTimer: Timer | null = null;
  tileTimer: Timer | null = null;
}

/** Whoever still holds one of the former call's collections finds it empty. */
export function renew(call: OneCall): void {
  for (const [name, first] of Object.entries(new OneCall())) {
    if (first instanceof Map || first instanceof Set) (call[name as keyof OneCall] as typeof first).clear();
    else Object.assign(call, { [name]: first });
  }
}
