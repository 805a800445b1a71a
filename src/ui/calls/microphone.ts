// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

export function _startMicWatch(calls: CallManager, options?: { reinitialiser?: boolean }): void {
  throw new Error('à construire');
}

export function _stopMicWatch(calls: CallManager): void {
  throw new Error('à construire');
}

export function _handleSilentMic(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _surveillerNiveauDistant(calls: CallManager, peerId: UserId, link: CallLink): void {
  throw new Error('à construire');
}

export function _majOrateurActif(calls: CallManager): void {
  throw new Error('à construire');
}

export function _appliquerOrateur(calls: CallManager): void {
  throw new Error('à construire');
}
