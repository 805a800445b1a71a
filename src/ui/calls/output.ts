// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink, DeviceKind } from './types.ts';

export function _toggleSpeaker(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _setSpeakerDevice(calls: CallManager, deviceId: string): Promise<void> {
  throw new Error('à construire');
}

export function _applyOutput(calls: CallManager, element: HTMLMediaElement): void {
  throw new Error('à construire');
}

export function _openDeviceMenu(calls: CallManager, kind: DeviceKind): Promise<void> {
  throw new Error('à construire');
}

export function _switchMicrophone(calls: CallManager, deviceId: string): Promise<boolean> {
  throw new Error('à construire');
}

export function _switchCameraTo(calls: CallManager, deviceId: string): Promise<boolean> {
  throw new Error('à construire');
}

export function _routeStream(
  calls: CallManager,
  peerId: UserId,
  link: CallLink,
  video: HTMLVideoElement,
  audio: HTMLAudioElement,
): void {
  throw new Error('à construire');
}

export function _attachStream(calls: CallManager, peerId: UserId, link: CallLink): void {
  throw new Error('à construire');
}

export function _attachLocalVideo(calls: CallManager): void {
  throw new Error('à construire');
}

export function _hasRealVideo(calls: CallManager, stream: MediaStream | null): boolean {
  throw new Error('à construire');
}
