// Words of the calls.
export type { LinkQuality } from '../../core/calls/quality.ts';

import type { VideoPath } from '../../core/transport/protocol.ts';

export type Timer = ReturnType<typeof setTimeout>;

export type CallState = 'idle' | 'inviting' | 'ringing' | 'connecting' | 'connected' | 'ended';

/** Why a call ended. The last four are the account's own devices: the one that held the call writes its entry. */
export type TeardownReason =
  | 'local'
  | 'timeout'
  | 'refused'
  | 'busy'
  | 'cancelled'
  | 'remote'
  | 'fantome'
  | 'network'
  | 'perdu'
  | 'ailleurs'
  | 'refuse-ailleurs'
  | 'termine-ailleurs';

/** A running measurement of how loud a stream is. */
export interface LevelWatch {
  stop(): void;
}

/** The media connection with one participant. */
export interface CallLink {
  readonly pc: RTCPeerConnection;
  /** Fails once the link is closed, which `tellClosed` says. */
  readonly closed: Promise<never>;
  tellClosed(): void;
  /** What the participant sends; null until the first track. */
  stream: MediaStream | null;
  state: 'connecting' | 'connected' | 'reconnecting';
  /** Remote candidates that wait for the remote description, or for the answer to leave. */
  pendingCandidates: RTCIceCandidateInit[];
  /** Yields when two offers cross. */
  readonly polite: boolean;
  /** Prepared before the answer and still outside the call: its events change nothing. */
  preOffre: boolean;
  /** Local candidates are held back until the other side has agreed to the call. */
  iceDiffere: boolean;
  /** An answer was worked out while ringing and waits to be sent. */
  reponsePrete: boolean;
  /** That answer leaves out the camera which the offer has room for. */
  reponseSansCamera: boolean;
  /** The pre-offer being made and sent. */
  preOffrePromesse: Promise<unknown> | null;
  /** The last "need-offer" that was honoured, and how many were. */
  needOfferAt: number;
  needOfferCount: number;
  /** The stream that the link was made with; what is added later joins it. */
  readonly fluxLocal: MediaStream;
  /** Carries this side's picture, be it without a track now; null while the link has no room for one. */
  videoSender: RTCRtpSender | null;
  makingOffer: boolean;
  /** An offer is being read and answered; the connection may not show it yet. */
  answering: boolean;
  /** This side has made the link's first offer. */
  offered: boolean;
  /** Local candidates that wait to be sent, and the timer that sends them together. */
  pendingLocal: RTCIceCandidateInit[];
  iceTimer: Timer | null;
  iceSent: number;
  iceReceived: number;
  /** The limit of the outgoing picture in bit/s, the path last seen, and the one whose limit applies. */
  capVideo: number | null;
  cheminVu: VideoPath | null;
  cheminApplique: VideoPath | null;
  budgetTimer: Timer | null;
  watchdog: Timer | null;
  niveauWatch: LevelWatch | null;
  /** When sound was found to flow one way only. */
  audioAlarmAt: number;
  playbackPosition: number;
  /** Measurements in a row in which the sound was not played. */
  playbackStuck: number;
  playbackWarned: boolean;
}

export interface LinkOptions {
  /** What this side sends; the call's own stream when it is left out. */
  flux?: MediaStream | null;
  preOffre?: boolean;
  iceDiffere?: boolean;
}

/** What a participant says of the own media. */
export interface RemoteMedia {
  muted: boolean;
  cameraOff: boolean;
  screen: boolean;
  /** The device that said so, and when, on its own clock. */
  appareil: string | undefined;
  at: number;
}

/** The elements of the call screen, built once a call. */
export interface CallNodes {
  grid: HTMLElement;
  title: HTMLElement;
  titleName: HTMLElement;
  duration: HTMLElement;
  status: HTMLElement;
  quality: HTMLButtonElement;
  micLevel: HTMLElement;
  micLevelBar: HTMLElement;
  warning: HTMLElement;
  unlock: HTMLButtonElement;
  actions: HTMLElement;
  ring: HTMLElement;
  audioNote: HTMLElement;
  micButton: HTMLButtonElement | null;
}

/** One line of what a call sent, received and left aside. */
export interface TraceEntry {
  direction: 'out' | 'in' | 'ignore' | 'ice-error' | 'recover';
  peerId: string;
  action: string;
  detail: string;
  at: number;
}

/** The steps of an answer, from the push to the first sound. */
export type LatencyMark =
  | 'push'
  | 'boot'
  | 'connect'
  | 'invite'
  | 'preOffrePrete'
  | 'offreRecue'
  | 'reponsePrecalculee'
  | 'clic'
  | 'acceptEnvoye'
  | 'media'
  | 'reponseEnvoyee'
  | 'renegoVideo'
  | 'iceConnecte'
  | 'pcConnecte'
  | 'connecte'
  | 'premierPaquetAudio'
  | 'offreAnticipee';

export type DeviceKind = 'audioinput' | 'videoinput' | 'audiooutput';

/** A screen that the Android shell captures. */
export interface NativeScreen {
  piste: MediaStreamTrack;
  arreter(): Promise<void>;
}

/** What became of a call on another device of the account. */
export interface SettledElsewhere {
  action: 'taken' | 'declined' | 'ended';
  at: number;
}

export interface CallButtonOptions {
  icon: string;
  title: string;
  onClick(): unknown;
  /** Shown as switched off. */
  off?: boolean;
  /** Shown and announced as on; null for a button that is never "on". */
  active?: boolean | null;
}
