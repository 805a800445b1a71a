// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallManager } from './call.ts';

export function demarrerMesures(calls: CallManager): void {
  throw new Error('à construire');
}

export function collecterMesures(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}
