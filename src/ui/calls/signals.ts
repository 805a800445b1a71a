// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallPayload, OwnDeviceNotice } from '../../core/calls/types.ts';
import type { Chat, EmitResult } from '../../core/store/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { TraceEntry } from './types.ts';

export function _signal(calls: CallManager, peerId: UserId, payload: CallPayload): Promise<EmitResult> {
  throw new Error('à construire');
}

export function _prevenirMesAppareils(
  calls: CallManager,
  action: OwnDeviceNotice['action'],
  callId: string | null,
): Promise<void> {
  throw new Error('à construire');
}

export function _announceLeave(calls: CallManager, callId: string): Promise<void> {
  throw new Error('à construire');
}

export function _trace(
  calls: CallManager,
  direction: TraceEntry['direction'],
  peerId: string,
  action: string,
  detail: string,
): void {
  throw new Error('à construire');
}

export function _registerCallPeers(calls: CallManager, ids: Iterable<UserId>): void {
  throw new Error('à construire');
}

export function _clearCallPeers(calls: CallManager): void {
  throw new Error('à construire');
}

export function _membersOf(calls: CallManager, chat: Chat): UserId[] {
  throw new Error('à construire');
}

export function _peerIds(calls: CallManager): UserId[] {
  throw new Error('à construire');
}
