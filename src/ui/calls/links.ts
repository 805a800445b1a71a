// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { Signal } from '../../core/calls/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink, LinkOptions } from './types.ts';

export function _prepareIce(calls: CallManager): Promise<RTCIceServer[]> {
  throw new Error('à construire');
}

export function _touchPeer(calls: CallManager, peerId: UserId): CallLink | null {
  throw new Error('à construire');
}

export function _createPeer(calls: CallManager, peerId: UserId, options?: LinkOptions): CallLink | null {
  throw new Error('à construire');
}

export function _negotiate(calls: CallManager, peerId: UserId): Promise<void> {
  throw new Error('à construire');
}

export function _onOffer(calls: CallManager, from: UserId, detail: Signal<'offer'>): Promise<void> {
  throw new Error('à construire');
}

export function _applyOffer(calls: CallManager, from: UserId, sdp: string): Promise<void> {
  throw new Error('à construire');
}

export function _onAnswer(calls: CallManager, from: UserId, detail: Signal<'answer'>): Promise<void> {
  throw new Error('à construire');
}

export function _onIce(calls: CallManager, from: UserId, detail: Signal<'ice'>): Promise<void> {
  throw new Error('à construire');
}

export function _flushCallCandidates(calls: CallManager, peerId: UserId, link: CallLink): void {
  throw new Error('à construire');
}

export function _dropPeer(calls: CallManager, peerId: UserId): void {
  throw new Error('à construire');
}

export function _maybeConnected(calls: CallManager): void {
  throw new Error('à construire');
}
