// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallSignal } from '../../core/calls/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { Arbitration } from '../../core/transport/rtc.ts';
import type { CallManager } from './call.ts';
import type { SettledElsewhere } from './types.ts';

export function accept(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function reject(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function hangup(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _onOwnDeviceSignal(calls: CallManager, signal: CallSignal): void {
  throw new Error('à construire');
}

export function _memoriserTraiteAilleurs(calls: CallManager, callId: string, action: SettledElsewhere['action']): void {
  throw new Error('à construire');
}

export function _traiteAilleurs(calls: CallManager, callId: string): SettledElsewhere['action'] | null {
  throw new Error('à construire');
}

export function _monAppareil(calls: CallManager): string {
  throw new Error('à construire');
}

export function _appareilRetenu(calls: CallManager, peerId: UserId, appareil: string): Arbitration {
  throw new Error('à construire');
}

export function _ecarterAppareil(calls: CallManager, peerId: UserId, appareil: string, callId: string | null): void {
  throw new Error('à construire');
}
