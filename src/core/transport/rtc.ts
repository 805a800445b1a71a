/** The direct links of the account, one for each person, made by signals that the server passes on. */
import type { IceServerEntry, Net } from './net.ts';
import { PeerLink } from './peer-link.ts';
import type { Envelope, UserId } from './protocol.ts';
import { TypedEvents } from './typed-events.ts';

export type LinkState = 'idle' | 'connecting' | 'connected' | 'failed' | 'closed';
export type LinkSignal =
  | { kind: 'offer' | 'answer'; sdp: string }
  | { kind: 'ice'; candidate?: RTCIceCandidateInit; candidates?: RTCIceCandidateInit[] };
/** "proof" says who holds the other end; peers of earlier versions neither send nor read it. */
export type LinkControlMessage = { t: 'env'; env: Envelope } | { t: 'presence' } | { t: 'proof'; signature: string };
/** Speaks for the account, and knows the others. `verify` never raises. */
export interface LinkIdentity {
  sign(text: string): Promise<string>;
  verify(peerId: UserId, text: string, signature: string): Promise<boolean>;
}
export interface PeerManagerEvents {
  state: { peerId: UserId; state: LinkState };
  open: { peerId: UserId };
  close: { peerId: UserId };
  message: { peerId: UserId; channel: 'ctl' | 'bulk'; payload: any };
  binary: { peerId: UserId; buffer: ArrayBuffer };
}
export interface Arbitration {
  retenu: boolean;
  gagnant: string | null;
  conflit: boolean;
}

/** Used until the server names others. */
export const DEFAULT_ICE_SERVERS: IceServerEntry[] = [{ urls: 'stun:stun.l.google.com:19302' }];

export interface PeerManagerOptions {
  selfId: UserId;
  net: Net;
  iceServers?: IceServerEntry[];
  /** Whether this peer may have a direct link, which shows both sides each other's network addresses. */
  accepte?: (peerId: UserId) => boolean;
  /** Without it no link is proven. */
  identity?: LinkIdentity;
}

/** Holds at most one direct link for each peer and brings it what the peer signals. No road depends on a direct link alone. */
export class PeerManager extends TypedEvents<PeerManagerEvents> {
  readonly selfId: UserId;
  readonly net: Net;
  iceServers: IceServerEntry[];
  readonly links = new Map<UserId, PeerLink>();
  private readonly accepte: (peerId: UserId) => boolean;
  private readonly identity: LinkIdentity | undefined;

  constructor({ selfId, net, iceServers = DEFAULT_ICE_SERVERS, accepte = () => true, identity }: PeerManagerOptions) {
    super();
    this.selfId = selfId;
    this.net = net;
    this.iceServers = iceServers;
    this.accepte = accepte;
    this.identity = identity;
    net.addEventListener('signal', ({ detail }) => this.link(detail.from)?.handleSignal(detail.data));
    net.addEventListener('ready', ({ detail }) => this.onReady(detail.iceServers));
  }

  /** The link to this peer, made anew when the last one has failed; null for a peer that may have none. */
  link(peerId: UserId | null | undefined): PeerLink | null {
    if (!peerId || peerId === this.selfId || !this.accepte(peerId)) return null;
    const held = this.links.get(peerId);
    if (held && held.state !== 'failed' && held.state !== 'closed') return held;
    this.close(peerId);
    const { selfId, net, iceServers, identity } = this;
    const link = new PeerLink({ peerId, selfId, net, iceServers, identity });
    this.links.set(peerId, link);
    this.passOn(link);
    return link.ensure();
  }

  /** Begins a link, so that it stands when it is needed. */
  warmup(peerId: UserId | null | undefined): void {
    this.link(peerId);
  }

  isConnected(peerId: UserId): boolean {
    return this.links.get(peerId)?.isOpen ?? false;
  }

  bulkConnected(peerId: UserId): boolean {
    return this.links.get(peerId)?.bulkReady ?? false;
  }

  /** Whether the other end of the link is certainly the peer's own: only then may something go there unsealed. */
  isProven(peerId: UserId): boolean {
    return this.links.get(peerId)?.isProven ?? false;
  }

  /** True when the channel took the message, which does not mean that the peer has it. */
  send(peerId: UserId, payload: LinkControlMessage): boolean {
    return this.links.get(peerId)?.send(payload) ?? false;
  }

  sendControl(peerId: UserId, payload: unknown): boolean {
    return this.links.get(peerId)?.sendControl(payload) ?? false;
  }

  sendChunk(peerId: UserId, buffer: ArrayBuffer | Uint8Array<ArrayBuffer>): boolean {
    return this.links.get(peerId)?.sendChunk(buffer) ?? false;
  }

  /** Bytes that wait in the file channel. */
  buffered(peerId: UserId): number {
    return this.links.get(peerId)?.bulkBuffered ?? 0;
  }

  setBufferedThreshold(peerId: UserId, value: number): boolean {
    return this.links.get(peerId)?.setBufferedThreshold(value) ?? false;
  }

  waitDrain(peerId: UserId, timeoutMs?: number): Promise<boolean> {
    return this.links.get(peerId)?.waitDrain(timeoutMs) ?? Promise.resolve(false);
  }

  setIceServers(servers: IceServerEntry[] | null | undefined): void {
    if (!Array.isArray(servers) || !servers.length) return;
    this.iceServers = servers;
    for (const link of this.links.values()) link.setIceServers(servers);
  }

  states(): Record<UserId, LinkState> {
    return Object.fromEntries([...this.links].map(([peerId, link]) => [peerId, link.state]));
  }

  close(peerId: UserId): void {
    const link = this.links.get(peerId);
    if (!link) return;
    link.close();
    this.links.delete(peerId);
  }

  closeAll(): void {
    for (const peerId of [...this.links.keys()]) this.close(peerId);
  }

  private onReady(iceServers: IceServerEntry[] | undefined): void {
    if (Array.isArray(iceServers)) this.iceServers = iceServers; // an empty list too, for the links to come
    this.setIceServers(iceServers);
    for (const [peerId, link] of [...this.links]) {
      if (link.state === 'failed' || link.state === 'closed') this.close(peerId);
    }
  }

  private passOn(link: PeerLink): void {
    const { peerId } = link;
    const held = () => this.links.get(peerId) === link;
    link.addEventListener('state', ({ detail }) => {
      if (!held()) return;
      this._announce('state', detail);
      if (detail.state === 'connected') this._announce('open', { peerId });
      else if (detail.state === 'failed' || detail.state === 'closed') this._announce('close', { peerId });
    });
    link.addEventListener('data', ({ detail }) => {
      if (held()) this._announce('message', detail);
    });
    link.addEventListener('binary', ({ detail }) => {
      if (held()) this._announce('binary', detail);
    });
  }
}

interface CandidatePair {
  id?: string;
  selected?: boolean;
  nominated?: boolean;
  state?: string;
}

/**
 * The candidate pair that carries the media, from a statistics report. A nominated pair still in progress counts as well:
 * it already carries media during the first seconds of a call.
 */
export function choisirPaireCandidate<P extends CandidatePair>(
  paires: Iterable<P | null | undefined> | null | undefined,
  idSelectionnee?: string | null,
): P | null {
  const pairs = (Array.isArray(paires) ? paires : []).filter((pair): pair is P => Boolean(pair));
  return (
    (idSelectionnee && pairs.find(pair => pair.id === idSelectionnee)) ||
    pairs.find(pair => pair.selected === true) ||
    pairs.findLast(pair => pair.nominated && pair.state === 'succeeded') ||
    pairs.findLast(pair => pair.nominated && pair.state === 'in-progress') ||
    null
  );
}

/** Several devices of one account may answer the same call: the first keeps it. An answer without a device id is never refused. */
export function arbitrerAppareilRepondant(actuel: unknown, candidat: unknown): Arbitration {
  const current = typeof actuel === 'string' && actuel ? actuel : null;
  const answering = typeof candidat === 'string' && candidat ? candidat : null;
  const retenu = !current || !answering || answering === current;
  return { retenu, gagnant: current ?? answering, conflit: !retenu };
}
