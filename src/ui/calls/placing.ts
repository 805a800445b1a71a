// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';

export function start(calls: CallManager, chatId: ChatId, video: boolean): Promise<void> {
  throw new Error('à construire');
}

export function _startInviteRetry(calls: CallManager): void {
  throw new Error('à construire');
}

export function _startTimeout(calls: CallManager, seconds: number): void {
  throw new Error('à construire');
}

export function onServerDecline(calls: CallManager, detail: { callId: string; from: UserId }): void {
  throw new Error('à construire');
}

export function _startTimer(calls: CallManager): void {
  throw new Error('à construire');
}
