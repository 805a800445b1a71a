// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

export function _renderTiles(calls: CallManager): void {
  throw new Error('à construire');
}

export function _appliquerMasquageGroupe(calls: CallManager): void {
  throw new Error('à construire');
}

export function _decorateTile(calls: CallManager, tile: HTMLElement, peerId: UserId, link: CallLink): void {
  throw new Error('à construire');
}

export function _playRemote(calls: CallManager, element: HTMLMediaElement, peerId: UserId): void {
  throw new Error('à construire');
}

export function _ensurePlayback(calls: CallManager): void {
  throw new Error('à construire');
}

export function _ajusterRatioPip(calls: CallManager): void {
  throw new Error('à construire');
}

export function _echangerVideos(calls: CallManager): void {
  throw new Error('à construire');
}

export function _memoriserCoin(calls: CallManager): void {
  throw new Error('à construire');
}

export function _wireCallGestures(calls: CallManager): void {
  throw new Error('à construire');
}

export function _removeTile(calls: CallManager, peerId: UserId): void {
  throw new Error('à construire');
}
