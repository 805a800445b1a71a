// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallManager } from './call.ts';

export function _demarrerServiceAppel(calls: CallManager): void {
  throw new Error('à construire');
}

export function _majNotificationAppel(calls: CallManager): void {
  throw new Error('à construire');
}

export function _rafraichirNotificationAuRetour(calls: CallManager): void {
  throw new Error('à construire');
}

export function _basculerReduction(calls: CallManager): void {
  throw new Error('à construire');
}

export function _afficherNoticeAppel(calls: CallManager, visible: boolean): void {
  throw new Error('à construire');
}

export function _demarrerPastille(calls: CallManager): void {
  throw new Error('à construire');
}

export function _arreterPastille(calls: CallManager): void {
  throw new Error('à construire');
}

export function _cablerNoticeAppel(calls: CallManager): void {
  throw new Error('à construire');
}

export function _basculerCapsule(calls: CallManager, actif: boolean): void {
  throw new Error('à construire');
}

export function _texteNotification(calls: CallManager): string {
  throw new Error('à construire');
}

export function _depuisNotification(calls: CallManager): number {
  throw new Error('à construire');
}

export function _texteDuree(calls: CallManager): string {
  throw new Error('à construire');
}
