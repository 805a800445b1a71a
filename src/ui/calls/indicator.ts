// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallManager } from './call.ts';
import type { LinkQuality } from './types.ts';

export function _renderQuality(calls: CallManager): void {
  throw new Error('à construire');
}

export function _openQualityDetails(calls: CallManager): void {
  throw new Error('à construire');
}

export function _qualityTitle(calls: CallManager, record: LinkQuality): string {
  throw new Error('à construire');
}

export function _num(calls: CallManager, value: number, digits: number): string {
  throw new Error('à construire');
}

export function _rate(calls: CallManager, kbps: number): string {
  throw new Error('à construire');
}
