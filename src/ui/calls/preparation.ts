// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { Signal } from '../../core/calls/types.ts';
import type { CallManager } from './call.ts';
import type { LatencyMark } from './types.ts';

export function prechaufferMaterielAppelEntrant(calls: CallManager): Promise<MediaStream | null> {
  throw new Error('à construire');
}

export function preparerReseauAppelEntrant(calls: CallManager): void {
  throw new Error('à construire');
}

export function _preparerAppelEntrant(
  calls: CallManager,
  options?: { detail?: Signal<'invite'>; depuisDemarrage?: boolean },
): Promise<MediaStream | null> {
  throw new Error('à construire');
}

export function _preouvrirAudio(calls: CallManager): Promise<MediaStream | null> {
  throw new Error('à construire');
}

export function _prechaufferWebRtc(calls: CallManager): void {
  throw new Error('à construire');
}

export function _preparerMediaPourDecrochage(calls: CallManager): Promise<boolean> {
  throw new Error('à construire');
}

export function _finaliserMedia(calls: CallManager, video: boolean): Promise<boolean> {
  throw new Error('à construire');
}

export function _libererPrechargementAudio(calls: CallManager): void {
  throw new Error('à construire');
}

export function marquerLatence(calls: CallManager, step: LatencyMark, at?: number): void {
  throw new Error('à construire');
}

export function _journaliserLatence(calls: CallManager): void {
  throw new Error('à construire');
}

export function _surveillerPremierAudio(calls: CallManager): void {
  throw new Error('à construire');
}
