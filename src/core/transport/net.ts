/** The server link as its users see it; the work stands in `net-socket.ts` and `net-traffic.ts`. */
import * as socket from './net-socket.ts';
import * as traffic from './net-traffic.ts';
import type { Envelope, UserId } from './protocol.ts';
import type { LinkSignal } from './rtc.ts';
import { TypedEvents } from './typed-events.ts';

export interface IceServerEntry {
  urls: string | string[];
  username?: string;
  credential?: string;
}
export interface TermsAcceptance {
  version: string;
  acceptedAt: number;
}
export interface ServerConfig {
  iceServers?: IceServerEntry[];
  turn?: boolean;
  push?: boolean;
  version?: string;
  publicUrl?: string;
  android?: { disponible: boolean; taille: number; version: string };
  legal?: { termsVersion: string; [k: string]: unknown };
  terms?: TermsAcceptance | null;
  registration?: string;
  [k: string]: unknown;
}
export interface ServerProfile {
  id: UserId;
  name?: string;
  avatar?: string | null;
  bio?: string | null;
  handle?: string | null;
  createdAt?: number;
}
/** This device as the server's device list shows it. */
export interface DeviceIdentity {
  id: string;
  nom: string;
  plateforme: 'android' | 'ios' | 'web';
  /** Known to this device and the server alone: no other device can go by its id. */
  key?: string;
}
/** A request that failed: `offline` when the server was not reached, else `status` and `data`, the server's answer. */
export interface ApiError extends Error {
  offline?: true;
  cause?: unknown;
  status?: number;
  data?: any;
  definitive?: true;
}
export interface ApiRequest {
  method?: string;
  body?: unknown;
  token?: string | null;
  /** Milliseconds, beside those that its body takes, after which a request without an answer has failed; else 30 s. */
  answerWithin?: number;
  /** It is small, and still sent when the page is being closed. */
  keepalive?: boolean;
}
type LinkStatus = 'idle' | 'connecting' | 'online' | 'offline';
/**
 * "delivered", "mailbox" and "sent": the server has the envelope. "failed" or a server code, with ":" and the seconds to wait
 * when the server gave them: it has not. After "recipient_deleted" it never will.
 */
export type RelayResult = string;
export interface MailboxAnswer {
  envelopes: Envelope[];
  /** Mailbox position reached. */
  seq: number;
  count: number;
  /** Envelopes left for the next pull. */
  pending: number;
}
interface DataUsage {
  sent: number;
  received: number;
  total: number;
  since: number;
}
interface PresenceFrame {
  id: UserId;
  online: boolean;
  lastSeen?: number | null;
  /** Another mark than before: the direct links to this person may lead to a device that was removed. */
  parted?: string;
  initial?: true;
}
export interface ErrorFrame {
  t: 'error';
  code?: string;
  envId?: string;
  retryAfter?: number;
  reason?: string;
  since?: number;
  until?: number;
}
export interface NetEvents {
  status: { status: LinkStatus };
  ready: ServerConfig;
  presence: PresenceFrame;
  signal: { from: UserId; data: LinkSignal };
  'signal-undeliverable': object;
  'call-declined': { callId: string; from: UserId };
  'pair-join': object;
  /** A deposit that was asked for too early has another block. */
  blob: { id: string };
  envelope: { env: Envelope; seq: number | null };
  profile: ServerProfile;
  limited: ErrorFrame;
  suspended: ErrorFrame;
  'auth-required': undefined;
  error: ErrorFrame;
}
/** What the server writes on the socket. */
export type ServerFrame =
  | ({ t: 'ready' } & ServerConfig)
  | ({ t: 'presence' } & PresenceFrame)
  | { t: 'presence:list'; items?: PresenceFrame[] }
  | { t: 'signal'; from: UserId; data: LinkSignal }
  | { t: 'signal:undeliverable' }
  | { t: 'call-declined'; callId: string; from: UserId }
  | { t: 'pair:join' }
  | { t: 'blob'; id: string }
  | { t: 'envelope'; env: Envelope; seq?: number }
  | { t: 'profile'; profile: ServerProfile }
  | { t: 'relay:ack'; id: string; status: RelayResult }
  | { t: 'pong' }
  | ErrorFrame;
export interface SignalFrame {
  t: 'signal';
  to: UserId;
  data: LinkSignal;
}
/** What the client writes. */
export type ClientFrame =
  | { t: 'auth'; token: string | null; deviceId?: string; deviceKey?: string; deviceNom?: string; plateforme?: string }
  | { t: 'ping' }
  | { t: 'relay'; env: Envelope }
  | { t: 'presence:sub'; ids: UserId[] }
  | SignalFrame;
/** A mailbox that others of the account read too may take its time. */
const PULL_ANSWER = 60_000;

export type Timer = ReturnType<typeof setTimeout>;

/**
 * The page's one link to the server: an authenticated socket that proves that it is alive and comes back by itself, and the
 * HTTP requests beside it. Every frame of the server becomes an event, emitted in the order of the frames.
 */
export class Net extends TypedEvents<NetEvents> {
  readonly baseUrl: string;
  /** What stands before the path of each request; empty for the page's own origin. */
  readonly httpBase: string;
  ws: WebSocket | null = null;
  token: string | null = null;
  id: UserId | null = null;
  device: DeviceIdentity | null = null;
  status: LinkStatus = 'idle';
  /** Reconnections tried since a socket last opened. */
  attempts = 0;
  /** How often the server has refused the token since it last took one. */
  _refusals = 0;
  usage = { sent: 0, received: 0, since: Date.now() };
  /** How often the server has refused with each code. */
  refus = new Map<string, number>();

  /** While true, nothing but `connect` opens a socket. */
  _manualClose = false;
  _authTimer: Timer | undefined;
  _pingTimer: Timer | undefined;
  _reconnectTimer: Timer | undefined;
  /** The liveness probes that wait for a "pong", each as the function that settles it. */
  _probes = new Set<(alive: boolean) => void>();
  _openedAt = 0;
  /** Until then a slow line may still carry what the socket was given: a "pong" stands behind that, and the platform calls it sent at once. */
  _busyUntil = 0;
  /** Blocks on their way to the server, which share the line with the socket. */
  _uploads = 0;

  /** Signs in again for requests whose token is refused; answers the next token, or null where nobody is signed in. */
  renew: (() => Promise<string | null>) | null = null;

  /** Frames written while the socket was down. */
  queue: ClientFrame[] = [];
  /** Relays that wait for the server's word, by envelope id. */
  pendingRelays = new Map<string, { settle: (result: RelayResult) => void; timer: Timer }>();
  /** Offers and answers that are sent again, by the timer that does it. */
  retryingSignals = new Map<Timer, SignalFrame>();
  /** The latest offers and answers written while the socket was down. */
  pendingSignals: SignalFrame[] = [];

  constructor({ baseUrl }: { baseUrl?: string } = {}) {
    super();
    this.baseUrl = baseUrl ?? `${location.protocol === 'https:' ? 'wss:' : 'ws:'}//${location.host}/ws`;
    this.httpBase = baseUrl ? baseUrl.replace(/^ws/, 'http').replace(/\/ws$/, '') : '';
  }

  // The socket

  /** Goes online. False: the present link answered and stays (no "ready" follows). True: a new attempt has begun. */
  connect(account: { token: string | null; id: UserId | null; device?: DeviceIdentity | null }): Promise<boolean> {
    return socket.connect(this, account);
  }

  /** Authenticated, on an open socket. */
  get isOnline(): boolean {
    return this.status === 'online' && socket.isOpen(this);
  }

  /** Whether the link answers now; one that does not is replaced. */
  verify(timeout = 3000): Promise<boolean> {
    return socket.verify(this, timeout);
  }

  /** Closes the link until the next `connect`. Queued frames and waiting relays stay. */
  disconnect(): void {
    socket.disconnect(this);
  }

  /** Opens a socket unless one is alive; `force` replaces even that one. */
  _open(options: { force?: boolean } = {}): void {
    socket.open(this, options);
  }

  /** Whether the current socket may still serve. */
  _isLive(): boolean {
    return socket.isLive(this);
  }

  /** Asks the server for a sign of life on the current socket. */
  _probe(timeout = 3000): Promise<boolean> {
    return socket.probe(this, timeout);
  }

  _satisfyProbes(): void {
    socket.settleProbes(this, true);
  }

  _failProbes(): void {
    socket.settleProbes(this, false);
  }

  /** Gives up the current socket without waiting for it to close. */
  _dropSocket(ws: WebSocket | null, raison = ''): void {
    socket.dropSocket(this, ws, raison);
  }

  /** Tries again later, each time after a longer wait. */
  _scheduleReconnect(): void {
    socket.scheduleReconnect(this);
  }

  /** Tries again at once, unless the link is up or was closed on purpose. */
  _reconnectNow(raison = ''): void {
    socket.reconnectNow(this, raison);
  }

  /** Listens from `connect` to `disconnect`. */
  readonly _onReturn = ({ type, target }: Event): void => {
    if (type === 'online') this._reconnectNow('réseau de retour');
    else if ((target as Document).visibilityState === 'visible') this._reconnectNow('onglet réactivé');
  };

  _clearReconnect(): void {
    clearTimeout(this._reconnectTimer);
    this._reconnectTimer = undefined;
  }

  _startPing(): void {
    socket.startPing(this);
  }

  _stopPing(): void {
    clearInterval(this._pingTimer);
  }

  _setStatus(status: LinkStatus): void {
    if (status === this.status) return;
    this.status = status;
    this._announce('status', { status });
  }

  /** Writes a frame, or queues it for the next "ready"; says which. */
  _send(frame: ClientFrame): boolean {
    return socket.send(this, frame);
  }

  _handleFrame(frame: ServerFrame): void {
    socket.handleFrame(this, frame);
  }

  // Requests

  /** JSON request; resolves with the parsed answer, or null. Fails with an `ApiError`. */
  api<T = unknown>(path: string, options: ApiRequest = {}): Promise<T> {
    return traffic.api(this, path, options);
  }

  /** Binary request; resolves with the unread response. Fails with an `ApiError`. */
  brut(path: string, options: traffic.BinaryRequest = {}): Promise<Response> {
    return traffic.brut(this, path, options);
  }

  /** The envelopes of the mailbox above position `since`; the server keeps them. */
  pullMailbox(since = 0): Promise<MailboxAnswer> {
    return this.api('/api/mailbox/pull', { method: 'POST', body: { since }, answerWithin: PULL_ANSWER });
  }

  // Relay, signals, presence

  /**
   * Hands an envelope to the server, by the socket or else by HTTP; never rejects. `needsNews`: not by HTTP where the socket has died without a
   * word, as nothing has come by it either; "unanswered" then.
   */
  relay(envelope: Envelope, needsNews = false): Promise<RelayResult> {
    return traffic.relay(this, envelope, needsNews);
  }

  /** The same from a page that is being closed: nobody hears what becomes of it. */
  relayAtLast(envelope: Envelope): void {
    traffic.relayAtLast(this, envelope);
  }

  _resolveRelay(id: string, result: RelayResult): void {
    traffic.resolveRelay(this, id, result);
  }

  _statutRelaisDepuisErreur(error: ApiError): RelayResult {
    return traffic.relayStatusOfError(error);
  }

  /** Sends signalling data to a peer. Offers and answers are repeated until `settleSignal`, at most four times. */
  signalTo(peerId: UserId, data: LinkSignal): boolean {
    return traffic.signalTo(this, peerId, data);
  }

  /** Forgets the offers and answers on their way to a peer (to everyone without an id): they arrived or are out of date. */
  settleSignal(peerId?: UserId | null): void {
    traffic.settleSignal(this, peerId);
  }

  _retrySignal(frame: SignalFrame): void {
    traffic.retrySignal(this, frame);
  }

  _resendSignals(): void {
    traffic.resendSignals(this);
  }

  _flushQueue(): void {
    traffic.flushQueue(this);
  }

  /** Asks to be told when these people come and go. */
  subscribePresence(ids: UserId[]): void {
    if (ids.length) this._send({ t: 'presence:sub', ids });
  }

  // Data usage

  /** Bytes that this page has exchanged with the server. */
  dataUsage(): DataUsage {
    const { sent, received, since } = this.usage;
    return { sent, received, total: sent + received, since };
  }

  resetUsage(): DataUsage {
    this.usage = { sent: 0, received: 0, since: Date.now() };
    return this.dataUsage();
  }

  _compter(sent: number, received: number): void {
    if (Number.isFinite(sent) && sent > 0) this.usage.sent += sent;
    if (Number.isFinite(received) && received > 0) this.usage.received += received;
  }
}
