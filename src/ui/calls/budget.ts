// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { UserId, VideoPath } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

export function _videoCapPour(calls: CallManager, links: number | null, path?: VideoPath): number {
  throw new Error('à construire');
}

export function _capSender(calls: CallManager, sender: RTCRtpSender, maxBitrate: number): void {
  throw new Error('à construire');
}

export function _limitOutgoing(calls: CallManager, pc: RTCPeerConnection, link: CallLink): void {
  throw new Error('à construire');
}

export function _refreshVideoCaps(calls: CallManager): void {
  throw new Error('à construire');
}

export function _ajusterBudgetVideo(calls: CallManager, peerId: UserId, link: CallLink, path: VideoPath): void {
  throw new Error('à construire');
}

export function _appliquerBudgetVideo(calls: CallManager, peerId: UserId, link: CallLink, path: VideoPath): void {
  throw new Error('à construire');
}
