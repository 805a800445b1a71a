// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallManager } from './call.ts';

export function demarrerSonnerie(calls: CallManager, kind: 'incoming' | 'outgoing'): void {
  throw new Error('à construire');
}

export function arreterSonnerie(calls: CallManager): void {
  throw new Error('à construire');
}

export function replierEnCapsule(calls: CallManager): void {
  throw new Error('à construire');
}

export function demanderVerrouEcran(calls: CallManager): void {
  throw new Error('à construire');
}

export function relacherVerrouEcran(calls: CallManager): void {
  throw new Error('à construire');
}

export function debloquerAudio(calls: CallManager): void {
  throw new Error('à construire');
}

export function relancerLecture(calls: CallManager): void {
  throw new Error('à construire');
}
