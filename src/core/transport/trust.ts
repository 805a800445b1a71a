/**
 * The whole policy of trust in a contact's keys: trust on first use, with a proof that binds the agreement key to the
 * identity. Any later change waits in quarantine until the user accepts it, however well it is signed.
 */
import { type PublicJwk, verifyKeyBinding } from './crypto.ts';

export const LIAISON = Object.freeze({ VALIDE: 'valide', ABSENTE: 'absente', INVALIDE: 'invalide' } as const);
export type Liaison = (typeof LIAISON)[keyof typeof LIAISON];
/** A contact, a pending change, a directory entry and a contact request all serve as one. */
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
// "desaccord" and "cle_epinglee" come from the store alone, where a contact's keys are pinned.

export const sameKey = (a?: PublicJwk | null, b?: PublicJwk | null): boolean => !!a?.x && !!a.y && a.x === b?.x && a.y === b?.y;

const hasKeys = (keys: KeySet | null | undefined): keys is Required<KeySet> => Boolean(keys?.signPub?.x && keys.ecdhPub?.x);

export function memesIdentites(a: KeySet, b: KeySet): boolean {
  return sameKey(a.signPub, b.signPub);
}

export function memesCles(a: KeySet, b: KeySet): boolean {
  return memesIdentites(a, b) && sameKey(a.ecdhPub, b.ecdhPub);
}

export async function etatLiaison(keys: KeySet | null | undefined): Promise<Liaison> {
  if (!hasKeys(keys) || typeof keys.ecdhProof !== 'string' || !keys.ecdhProof) return LIAISON.ABSENTE;
  return (await verifyKeyBinding(keys.signPub, keys.ecdhPub, keys.ecdhProof)) ? LIAISON.VALIDE : LIAISON.INVALIDE;
}

export async function deciderCles(existant: KeySet | null | undefined, propose: KeySet): Promise<TrustDecision> {
  if (!hasKeys(propose)) return { action: 'ignorer', liaison: LIAISON.ABSENTE, raison: 'cles_absentes' };
  const liaison = await etatLiaison(propose);
  if (!hasKeys(existant)) return { action: 'pin', liaison, raison: 'premiere_cle' };
  if (memesCles(existant, propose)) return { action: 'identique', liaison, raison: 'meme_cle' };
  if (liaison === LIAISON.INVALIDE) return { action: 'quarantaine', liaison, raison: 'preuve_invalide' };
  const raison = memesIdentites(existant, propose) ? 'cle_accord_changee' : 'identite_changee';
  return { action: 'quarantaine', liaison, raison };
}

/** A contact without a proof deserves no warning: those made before proofs existed simply have none. */
export function alerteCles(contact: { keyChange?: unknown; binding?: Liaison } | null | undefined): boolean {
  return (contact?.keyChange ?? null) !== null || contact?.binding === LIAISON.INVALIDE;
}
