// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallManager } from './call.ts';
import type { TeardownReason } from './types.ts';

export function _teardown(calls: CallManager, reason: TeardownReason): void {
  throw new Error('à construire');
}
