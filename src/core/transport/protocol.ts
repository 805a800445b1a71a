import type { PublicJwk } from './crypto.ts';

export type UserId = string; // canonical "kl-XXXX-XXXX"; typed form "KL-XXXX-XXXX"
export type ChatId = string; // "dm_<a>__<b>" (sorted) or "grp_<groupId>"
export type EnvelopeType =
  | 'message'
  | 'receipt'
  | 'typing'
  | 'contact-request'
  | 'contact-accept'
  | 'contact-reject'
  | 'contact-remove'
  | 'group-update'
  | 'group-sync'
  | 'profile'
  | 'reaction'
  | 'edit'
  | 'delete'
  | 'ephemeral'
  | 'call';
export type Kind =
  | 'text'
  | 'image'
  | 'file'
  | 'voice'
  | 'contact'
  | 'position'
  | 'echeance'
  | 'sondage'
  | 'vote'
  | 'sondage-clos'
  | 'sondage-agregat'
  | 'annonce'
  | 'quiz'
  | 'quiz-reponse'
  | 'disponibilite'
  | 'disponibilite-reponse'
  | 'planning'
  | 'statut'
  | 'devoir'
  | 'devoir-rendu'
  | 'paquet-fiches'
  | 'tache'
  | 'tache-maj'
  | 'reunion'
  | 'reunion-decision'
  | 'presence'
  | 'system'
  | 'call'
  | 'capsule';
export interface SealedBody {
  iv: string;
  ct: string;
} // base64url, no "="
export interface Envelope {
  v: 1;
  id: string;
  from: UserId;
  to: UserId;
  type: EnvelopeType;
  ts: number;
  body: SealedBody;
  pub?: PublicJwk; // on every envelope the store sends
  callId?: string;
  video?: true; // type "call" only, in clear
  via?: string; // only if the server adds it on delivery
}
export type VideoPath = 'local' | 'nat' | 'relais' | 'inconnu';
