import type { Envelope, UserId } from './protocol.ts';

export type LinkState = 'idle' | 'connecting' | 'connected' | 'failed' | 'closed';
export type LinkSignal =
  | { kind: 'offer' | 'answer'; sdp: string }
  | { kind: 'ice'; candidate?: RTCIceCandidateInit; candidates?: RTCIceCandidateInit[] };
export type LinkControlMessage = { t: 'env'; env: Envelope } | { t: 'presence' };
export interface PeerManagerEvents {
  state: { peerId: UserId; state: LinkState };
  open: { peerId: UserId };
  close: { peerId: UserId };
  message: { peerId: UserId; channel: 'ctl' | 'bulk'; payload: any };
  binary: { peerId: UserId; buffer: ArrayBuffer };
}
export interface Arbitrage {
  retenu: boolean;
  gagnant: string | null;
  conflit: boolean;
}
