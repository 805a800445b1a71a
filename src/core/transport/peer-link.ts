/**
 * One direct link to one person: its connection, its two channels, the way back after a break, and the proof of who holds the
 * other end.
 */
import { closeConnection } from './closing.ts';
import type { IceServerEntry, Net } from './net.ts';
import type { UserId } from './protocol.ts';
import type { LinkControlMessage, LinkIdentity, LinkSignal, LinkState } from './rtc.ts';
import { TypedEvents } from './typed-events.ts';

const CONNECT_TIMEOUT = 15_000;
const RESTART_DELAY = 5_000;
const CANDIDATE_WINDOW = 200;
const PENDING_CANDIDATES_MAX = 200;
const ICE_RESTARTS_MAX = 2;
/** ICE candidate errors from here on mean that a STUN or TURN server could not be reached. */
const SERVER_UNREACHABLE = 700;

type ChannelLabel = 'ctl' | 'bulk';

interface PeerLinkEvents {
  state: { peerId: UserId; state: LinkState };
  data: { peerId: UserId; channel: ChannelLabel; payload: any };
  binary: { peerId: UserId; buffer: ArrayBuffer };
}

interface PeerLinkOptions {
  peerId: UserId;
  selfId: UserId;
  net: Net;
  iceServers: IceServerEntry[];
  identity?: LinkIdentity;
}

/** The certificates that a description names: one, when a peer connection wrote it. */
function fingerprints(sdp = ''): string[] {
  const named = [...sdp.matchAll(/^a=fingerprint:(.*)$/gm)].map(([, print]) => print!.trim().toLowerCase());
  return [...new Set(named)].sort();
}

/** Tells peer connections apart: another certificate means a new connection at the other end. */
const fingerprint = (sdp?: string) => fingerprints(sdp).join(' ');

/** What one end signs for the other. */
const proofText = (from: UserId, to: UserId, certificates: string) => `kelvo/link/v1:${from}:${to}:${certificates}`;

/** One WebRTC connection to one peer, with the channels "ctl" (messages) and "bulk" (files). Made by `PeerManager` only. */
export class PeerLink extends TypedEvents<PeerLinkEvents> {
  readonly peerId: UserId;
  readonly selfId: UserId;
  readonly net: Net;
  iceServers: IceServerEntry[];
  readonly initiator: boolean;
  readonly polite: boolean;
  pc: RTCPeerConnection | null = null;
  ctl: RTCDataChannel | null = null;
  bulk: RTCDataChannel | null = null;
  state: LinkState = 'idle';
  makingOffer = false;
  ignoreOffer = false;
  private readonly identity: LinkIdentity | undefined;
  /** The certificates that the peer has signed. */
  private signed: string | null = null;
  /** The channel on which this end has said its own proof again. */
  private repeatedOn: RTCDataChannel | null = null;
  /** The peer's last description that this connection has taken. */
  private taken: string | null = null;
  private closed = false;
  private connectTimer: ReturnType<typeof setTimeout> | undefined;
  private restartTimer: ReturnType<typeof setTimeout> | undefined;
  private candidateTimer: ReturnType<typeof setTimeout> | undefined;
  private remoteCandidates: RTCIceCandidateInit[] = [];
  private localCandidates: RTCIceCandidateInit[] = [];
  private restarts = 0;
  private readonly drainWaiters = new Set<(drained: boolean) => void>();

  constructor({ peerId, selfId, net, iceServers, identity }: PeerLinkOptions) {
    super();
    this.peerId = peerId;
    this.selfId = selfId;
    this.net = net;
    this.iceServers = iceServers;
    this.identity = identity;
    this.initiator = selfId < peerId;
    this.polite = !this.initiator;
  }

  /** Opens the connection when there is none; the initiator then makes the first offer. */
  ensure(): this {
    if (this.closed || this.pc) return this;
    let pc: RTCPeerConnection;
    try {
      pc = new RTCPeerConnection(this.configuration());
    } catch (error) {
      // Unusable ICE servers, or more connections than the browser allows: the other roads remain.
      console.warn('[kelvo] liaison directe impossible', error);
      this.setState('failed');
      return this;
    }
    this.pc = pc;
    this.taken = null;
    pc.onicecandidate = ({ candidate }) => this.onLocalCandidate(candidate);
    pc.onicecandidateerror = ({ url, errorCode, errorText }) => {
      if (errorCode >= SERVER_UNREACHABLE) console.warn('[kelvo] serveur ICE injoignable', url, errorCode, errorText);
    };
    pc.onnegotiationneeded = () => this.offer(pc);
    pc.onconnectionstatechange = () => this.onConnectionState(pc.connectionState);
    pc.oniceconnectionstatechange = () => {
      if (pc.iceConnectionState === 'failed') this.scheduleRestart();
    };
    pc.ondatachannel = ({ channel }) => this.attach(channel);
    if (this.initiator) {
      // The offer is only produced in a later task; one that arrives before it already collides.
      this.makingOffer = true;
      this.attach(pc.createDataChannel('ctl', { ordered: true }));
      this.attach(pc.createDataChannel('bulk', { ordered: true }));
    }
    this.setState('connecting');
    clearTimeout(this.connectTimer);
    this.connectTimer = setTimeout(() => {
      if (this.state !== 'connected') this.setState('failed');
    }, CONNECT_TIMEOUT);
    return this;
  }

  /** Applies what the peer signalled; the same signal may come more than once. */
  async handleSignal(data: LinkSignal): Promise<void> {
    if (this.closed) return;
    this.ensure();
    try {
      if (data.kind === 'ice') await this.addCandidates(data.candidates ?? (data.candidate ? [data.candidate] : []));
      else if (data.kind === 'offer' || data.kind === 'answer') await this.applyDescription(data.kind, data.sdp);
    } catch (error) {
      console.warn('[kelvo] erreur de signalisation', (error as Error).message);
    }
  }

  get isOpen(): boolean {
    return this.state === 'connected' && this.ctl?.readyState === 'open';
  }

  /**
   * Whether the other end is the peer's own. The server passes the certificates on and could exchange them for its own, and so
   * read all that has no other seal than the link's.
   */
  get isProven(): boolean {
    return this.signed !== null && this.signed === this.certificates;
  }

  /**
   * The certificates of both ends, the same text at either. Of several in one description only one is used, and whoever passes it
   * on could add the peer's own beside his.
   */
  private get certificates(): string | null {
    const { localDescription, remoteDescription } = this.pc ?? {};
    const both = [localDescription, remoteDescription].map(description => fingerprints(description?.sdp));
    return both.every(named => named.length === 1) ? both.flat().sort().join(' ') : null;
  }

  /** True when the channel took the message, which does not mean that the peer has it. */
  send(payload: unknown): boolean {
    return this.isOpen && this.write(this.ctl, JSON.stringify(payload));
  }

  get bulkReady(): boolean {
    return this.bulk?.readyState === 'open';
  }

  get bulkBuffered(): number {
    return this.bulk?.bufferedAmount ?? 0;
  }

  sendControl(payload: unknown): boolean {
    return this.write(this.bulk, JSON.stringify(payload));
  }

  sendChunk(buffer: ArrayBuffer | Uint8Array<ArrayBuffer>): boolean {
    return this.write(this.bulk, buffer);
  }

  /** Arms the low-buffer signal of "bulk"; 0 disarms it and releases who waits. True when the channel will signal. */
  setBufferedThreshold(value: number): boolean {
    if (!this.bulk || !('bufferedAmountLowThreshold' in this.bulk)) return false;
    this.bulk.bufferedAmountLowThreshold = value;
    if (value > 0) return true;
    for (const settle of [...this.drainWaiters]) settle(true);
    return false;
  }

  /** Resolves when the queue of "bulk" has fallen to the threshold; false when the channel closes or time runs out first. */
  waitDrain(timeoutMs = 30_000): Promise<boolean> {
    const { bulk, drainWaiters } = this;
    if (!bulk) return Promise.resolve(false);
    if (bulk.bufferedAmount <= bulk.bufferedAmountLowThreshold) return Promise.resolve(true);
    return new Promise(resolve => {
      const settle = (drained: boolean) => {
        clearTimeout(timer);
        bulk.removeEventListener('bufferedamountlow', onLow);
        bulk.removeEventListener('close', onClose);
        drainWaiters.delete(settle);
        resolve(drained);
      };
      const onLow = () => settle(true);
      const onClose = () => settle(false);
      const timer = setTimeout(onClose, timeoutMs);
      bulk.addEventListener('bufferedamountlow', onLow);
      bulk.addEventListener('close', onClose);
      drainWaiters.add(settle);
    });
  }

  /** Looks for a new path on the same connection; a new offer follows by itself. */
  async restartIce(): Promise<boolean> {
    if (this.closed || !this.pc) return false;
    this.remoteCandidates = [];
    try {
      this.pc.restartIce();
    } catch {
      return false; // the caller rebuilds the link instead
    }
    this.restarts++;
    this.setState('connecting');
    return true;
  }

  setIceServers(servers: IceServerEntry[] | null | undefined): void {
    if (!servers?.length) return;
    this.iceServers = servers;
    if (!this.pc || !['new', 'connected', 'closed'].includes(this.pc.connectionState)) return;
    try {
      this.pc.setConfiguration(this.configuration());
    } catch {
      // The list waits for the next connection of this link.
    }
  }

  close(): void {
    this.closed = true;
    clearTimeout(this.connectTimer);
    clearTimeout(this.restartTimer);
    clearTimeout(this.candidateTimer);
    this.restartTimer = this.candidateTimer = undefined;
    this.remoteCandidates = [];
    this.localCandidates = [];
    const { ctl, bulk, pc } = this;
    for (const settle of [...this.drainWaiters]) settle(false);
    this.ctl = this.bulk = this.pc = null;
    this.makingOffer = this.ignoreOffer = false;
    ctl?.close();
    bulk?.close();
    if (pc) closeConnection(pc);
    this.setState('closed');
  }

  private configuration(): RTCConfiguration {
    return {
      iceServers: this.iceServers,
      bundlePolicy: 'max-bundle',
      rtcpMuxPolicy: 'require',
      // Candidates gathered ahead speed up the first offer. The side that answers does without: when the offer comes in while it
      // still gathers ahead, Chromium now and then never gives it a candidate.
      iceCandidatePoolSize: this.initiator ? 2 : 0,
    };
  }

  private setState(state: LinkState): void {
    if (this.state === state) return;
    this.state = state;
    if (state === 'connected') this.net.settleSignal(this.peerId);
    this._announce('state', { peerId: this.peerId, state });
  }

  private write(channel: RTCDataChannel | null, data: string | ArrayBuffer | Uint8Array<ArrayBuffer>): boolean {
    if (channel?.readyState !== 'open') return false;
    try {
      channel.send(data as ArrayBuffer);
      return true;
    } catch {
      return false; // full or closing: every caller has another road
    }
  }

  private attach(channel: RTCDataChannel): void {
    const label = channel.label;
    if (label !== 'ctl' && label !== 'bulk') return;
    this[label] = channel;
    channel.binaryType = 'arraybuffer';
    channel.onopen = () => {
      if (label === 'ctl') void this.prove();
      if (this.ctl?.readyState !== 'open' || (this.initiator && !this.bulkReady)) return;
      clearTimeout(this.connectTimer);
      this.setState('connected');
    };
    channel.onclose = () => {
      if (this[label] === channel && this.ctl?.readyState !== 'open') this.setState('failed');
    };
    channel.onmessage = ({ data }) => {
      if (this[label] !== channel) return;
      if (typeof data === 'string') this.onText(label, data);
      else if (label === 'bulk') this._announce('binary', { peerId: this.peerId, buffer: data });
    };
  }

  private onText(channel: ChannelLabel, text: string): void {
    let payload: unknown;
    try {
      payload = JSON.parse(text);
    } catch {
      return; // not a message of ours
    }
    const { t, signature } = (payload ?? {}) as { t?: unknown; signature?: unknown };
    if (channel === 'ctl' && t === 'proof') {
      void this.examine(signature);
      // On a busy machine the first one may be lost. Who speaks listens.
      if (this.repeatedOn !== this.ctl) void this.prove();
      this.repeatedOn = this.ctl;
    }
    this._announce('data', { peerId: this.peerId, channel, payload });
  }

  private async prove(): Promise<void> {
    const { ctl, certificates, identity, selfId, peerId } = this;
    if (!certificates || !identity) return;
    try {
      const signature = await identity.sign(proofText(selfId, peerId, certificates));
      this.write(ctl, JSON.stringify({ t: 'proof', signature } satisfies LinkControlMessage));
    } catch (error) {
      console.warn('[kelvo] liaison directe sans preuve', error);
    }
  }

  private async examine(signature: unknown): Promise<void> {
    const { certificates, identity, selfId, peerId } = this;
    if (!certificates || !identity || typeof signature !== 'string') return;
    if (await identity.verify(peerId, proofText(peerId, selfId, certificates), signature)) this.signed = certificates;
  }

  private onConnectionState(state: RTCPeerConnectionState): void {
    if (state === 'connected') {
      clearTimeout(this.connectTimer);
      clearTimeout(this.restartTimer);
      this.restartTimer = undefined;
      this.restarts = 0;
      this.setState('connected');
    } else if (state === 'failed' || state === 'closed') {
      this.setState('failed');
      this.scheduleRestart();
    } else if (state === 'disconnected') {
      this.setState('connecting');
    }
  }

  // ---- negotiation

  private async offer(pc: RTCPeerConnection): Promise<void> {
    this.makingOffer = true;
    try {
      await pc.setLocalDescription();
      this.sendDescription(pc);
    } catch (error) {
      console.warn('[kelvo] négociation impossible', error);
    } finally {
      if (pc === this.pc) this.makingOffer = false;
    }
  }

  /** An older offer or answer that the server link still repeats would be taken for the reply to this one. */
  private sendDescription(pc: RTCPeerConnection): void {
    const description = pc.localDescription;
    if (pc !== this.pc || !description) return;
    this.net.settleSignal(this.peerId);
    this.net.signalTo(this.peerId, { kind: description.type as 'offer' | 'answer', sdp: description.sdp });
  }

  private async applyDescription(kind: 'offer' | 'answer', sdp: string): Promise<void> {
    if (sdp === this.taken || (kind === 'answer' && this.pc?.signalingState !== 'have-local-offer')) return;
    const known = fingerprint(this.pc?.remoteDescription?.sdp);
    if (known && known !== fingerprint(sdp)) {
      // Another connection speaks: the peer began anew, or it is a second device of the account. A link that stands is kept;
      // if it is dead, that shows within seconds, and the server link repeats the offer for longer.
      this.ignoreOffer = kind === 'offer' && this.pc?.connectionState === 'connected';
      if (this.ignoreOffer) return;
      this.rebuild();
      if (kind === 'answer') return;
    }
    const pc = this.pc;
    if (!pc) return;
    const collision = kind === 'offer' && (this.makingOffer || pc.signalingState !== 'stable');
    this.ignoreOffer = !this.polite && collision;
    if (this.ignoreOffer) return;
    this.taken = sdp;
    try {
      await pc.setRemoteDescription({ type: kind, sdp });
    } catch (error) {
      if (kind === 'answer' && pc.signalingState === 'stable') return; // another answer was quicker
      this.taken = null; // its next copy may find the connection ready for it
      throw error;
    }
    if (pc !== this.pc) return;
    for (const candidate of this.remoteCandidates.splice(0)) {
      await pc.addIceCandidate(candidate).catch(() => {}); // may belong to an offer that was given up
    }
    if (kind === 'answer' || pc !== this.pc) return;
    await pc.setLocalDescription();
    this.sendDescription(pc);
  }

  private async addCandidates(candidates: RTCIceCandidateInit[]): Promise<void> {
    for (const candidate of candidates) {
      const pc = this.pc;
      if (!pc) return;
      if (!pc.remoteDescription) {
        this.remoteCandidates.push(candidate);
        if (this.remoteCandidates.length > PENDING_CANDIDATES_MAX) this.remoteCandidates.shift();
        continue;
      }
      try {
        await pc.addIceCandidate(candidate);
      } catch (error) {
        if (pc === this.pc && !this.ignoreOffer) console.warn('[kelvo] candidat ICE rejeté', (error as Error).message);
      }
    }
  }

  private onLocalCandidate(candidate: RTCIceCandidate | null): void {
    if (candidate?.candidate) {
      this.localCandidates.push(candidate.toJSON());
      this.candidateTimer ??= setTimeout(() => this.flushCandidates(), CANDIDATE_WINDOW);
    } else {
      this.flushCandidates();
    }
  }

  private flushCandidates(): void {
    clearTimeout(this.candidateTimer);
    this.candidateTimer = undefined;
    const candidates = this.localCandidates.splice(0);
    if (this.closed || !candidates.length) return;
    this.net.signalTo(
      this.peerId,
      candidates.length === 1 ? { kind: 'ice', candidate: candidates[0] } : { kind: 'ice', candidates },
    );
  }

  // ---- recovery

  private scheduleRestart(): void {
    if (this.closed || this.restartTimer !== undefined) return;
    this.restartTimer = setTimeout(() => this.restart(), RESTART_DELAY);
  }

  private async restart(): Promise<void> {
    this.restartTimer = undefined;
    if (this.closed || this.state === 'connected' || !this.peerId || this.net.status !== 'online') return;
    try {
      if (this.restarts < ICE_RESTARTS_MAX && (await this.restartIce())) return;
      this.rebuild();
    } catch (error) {
      console.warn('[kelvo] redémarrage ICE impossible', error);
    }
  }

  private rebuild(): void {
    this.close();
    this.closed = false;
    this.ensure();
  }
}
