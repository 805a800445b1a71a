// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallManager } from './call.ts';

export function toggleScreenShare(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _stopScreenShare(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _replaceVideoTrack(calls: CallManager, track: MediaStreamTrack | null): Promise<void> {
  throw new Error('à construire');
}
