import type { PublicJwk } from './crypto.ts';

export type Liaison = 'valide' | 'absente' | 'invalide'; // LIAISON.VALIDE, ABSENTE, INVALIDE
export interface KeySet {
  signPub?: PublicJwk;
  ecdhPub?: PublicJwk;
  ecdhProof?: string | null;
}
export interface TrustDecision {
  action: 'pin' | 'identique' | 'quarantaine' | 'ignorer' | 'desaccord';
  liaison: Liaison;
  raison:
    | 'cles_absentes'
    | 'premiere_cle'
    | 'meme_cle'
    | 'preuve_invalide'
    | 'identite_changee'
    | 'cle_accord_changee'
    | 'cle_epinglee';
}
// "desaccord", "cle_epinglee": only from App._appliquerCles
