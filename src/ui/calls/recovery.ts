// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

export function _scheduleWatchdog(calls: CallManager, peerId: UserId, link: CallLink, delay?: number): void {
  throw new Error('à construire');
}

export function _attemptRecovery(calls: CallManager, peerId: UserId, link: CallLink): Promise<void> {
  throw new Error('à construire');
}

export function _turnDisponible(calls: CallManager): boolean {
  throw new Error('à construire');
}

export function _startLiveness(calls: CallManager): void {
  throw new Error('à construire');
}

export function _stopLiveness(calls: CallManager): void {
  throw new Error('à construire');
}
