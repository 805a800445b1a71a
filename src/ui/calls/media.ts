// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { Signal } from '../../core/calls/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';

export function _contraintesMicro(calls: CallManager): MediaTrackConstraints {
  throw new Error('à construire');
}

export function _ouvrirCamera(calls: CallManager): Promise<{ stream: MediaStream | null; raison: string | null }> {
  throw new Error('à construire');
}

export function _openMedia(calls: CallManager, video: boolean): Promise<boolean> {
  throw new Error('à construire');
}

export function _ajouterCameraAuFlux(calls: CallManager, flux: MediaStream): Promise<boolean> {
  throw new Error('à construire');
}

export function toggleMute(calls: CallManager): void {
  throw new Error('à construire');
}

export function toggleCamera(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _broadcastMedia(calls: CallManager): void {
  throw new Error('à construire');
}

export function _onRemoteMedia(calls: CallManager, from: UserId, detail: Signal<'media'>): void {
  throw new Error('à construire');
}

export function _mediaReason(calls: CallManager, error: unknown, what: string): string {
  throw new Error('à construire');
}

export function _nomDe(calls: CallManager, peerId: UserId): string {
  throw new Error('à construire');
}

export function _bip(calls: CallManager): void {
  throw new Error('à construire');
}
