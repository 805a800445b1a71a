// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { Signal } from '../../core/calls/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';

export function onSignal(calls: CallManager, detail: unknown): Promise<void> {
  throw new Error('à construire');
}

export function _onInvite(calls: CallManager, from: UserId, detail: Signal<'invite'>): Promise<void> {
  throw new Error('à construire');
}

export function _notifyIncoming(calls: CallManager, video: boolean): void {
  throw new Error('à construire');
}
