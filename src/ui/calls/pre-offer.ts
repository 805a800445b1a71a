// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { Signal } from '../../core/calls/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

export function _annoncerPreOffre(calls: CallManager, peerId: UserId, invitation: Signal<'invite'>): void {
  throw new Error('à construire');
}

export function _preparerOffreAnticipee(calls: CallManager, peerId: UserId): Promise<unknown> | null {
  throw new Error('à construire');
}

export function _precalculerReponseAnticipee(
  calls: CallManager,
  peerId: UserId,
  sdp: string,
  detail: Signal<'offer'>,
): Promise<CallLink | null> {
  throw new Error('à construire');
}

export function _adopterPreOffre(calls: CallManager, peerId: UserId): CallLink | null {
  throw new Error('à construire');
}

export function _candidatSûrAvantAccept(calls: CallManager, candidate: RTCIceCandidate | null): boolean {
  throw new Error('à construire');
}

export function _libererCandidats(calls: CallManager, peerId: UserId): void {
  throw new Error('à construire');
}

export function _fermerPreOffre(calls: CallManager, peerId: UserId): void {
  throw new Error('à construire');
}

export function _fermerPreOffres(calls: CallManager): void {
  throw new Error('à construire');
}

export function _envoyerReponsesAnticipees(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _ajouterCameraAuxReponsesAnticipees(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _attendreLienEtabli(calls: CallManager, pc: RTCPeerConnection, bound?: number): Promise<boolean> {
  throw new Error('à construire');
}

export function _renvoyerOffre(calls: CallManager, peerId: UserId): Promise<void> {
  throw new Error('à construire');
}
