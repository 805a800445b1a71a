import { decryptJson, encryptJson, type PublicJwk, sharedKey } from '../../transport/crypto.ts';
import { createEnvelope, type Envelope, type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Contact, EnvelopeDrop } from '../types.ts';

const CALL_ID_MAX = 80;

/** Seals a body for one account, the own one included. */
export async function seal(
  app: App,
  destinataire: { id: UserId; ecdhPub: PublicJwk },
  type: EnvelopeType,
  corps: object,
  envId?: string,
): Promise<Envelope> {
  const { id, identity } = app.me!;
  const { callId, video, sentAt } = corps as { callId?: unknown; video?: unknown; sentAt?: number };
  const cle = await sharedKey(identity.ecdh.private, destinataire.ecdhPub, id, destinataire.id);
  const body = await encryptJson(cle, { ...corps, from: id, sentAt: sentAt || Date.now() });
  const envelope = createEnvelope({ from: id, to: destinataire.id, type, body, id: envId });
  envelope.pub = identity.ecdh.public;
  if (type === T.CALL && callId) envelope.callId = String(callId).slice(0, CALL_ID_MAX);
  if (type === T.CALL && video && destinataire.id !== id) envelope.video = true;
  return envelope;
}

/** Opens an envelope of this contact, of a stranger or, `own`, of the account itself; journals one that cannot be opened. */
export async function ouvrir(
  app: App,
  env: Envelope,
  contact: Contact | null,
  own: boolean,
): Promise<{ body: any; cle: PublicJwk } | null> {
  const { id, identity } = app.me!;
  const refuser = (raison: EnvelopeDrop['reason'], extra = '') => {
    app._drop(env, raison, extra);
    return null;
  };
  const cle = own ? identity.ecdh.public : (contact?.ecdhPub ?? env.pub);
  if (!cle) return refuser('cle_publique_absente');
  const accord = (avec: PublicJwk) => sharedKey(identity.ecdh.private, avec, id, env.from);
  const lire = async (avec: PublicJwk, shared: CryptoKey) => {
    const body = await decryptJson(shared, env.body);
    if (typeof body !== 'object' || body === null) throw new Error('corps illisible');
    return { body, cle: avec };
  };
  let shared: CryptoKey;
  try {
    shared = await accord(cle);
  } catch (error) {
    return refuser('accord_de_cle_impossible', texte(error));
  }
  try {
    return await lire(cle, shared);
  } catch (error) {
    let extra = texte(error);
    const annonce = env.type === T.CONTACT_REQUEST || env.type === T.CONTACT_ACCEPT ? env.pub : undefined;
    if (annonce && !own) {
      try {
        return await lire(annonce, await accord(annonce));
      } catch (seconde) {
        extra += ` / ${texte(seconde)}`;
      }
    }
    if (!own) app._declencherVerificationCles(env.from);
    return refuser('dechiffrement_impossible', extra);
  }
}

/** The errors of the platform's cryptography have a name and no message. */
const texte = (error: unknown): string => (error as Error).message || String(error);

const TYPES: ReadonlySet<unknown> = new Set(Object.values(T));

/**
 * Whether an opened body agrees with its envelope, whose type and sender are outside the seal: whoever relays it could make a
 * deletion of a message, or hand the words of `moi` back as the other person's.
 */
export function estSincere({ type, from }: Envelope, body: { kind?: unknown; from?: unknown }, moi: UserId): boolean {
  if (from !== moi && body.from === moi) return false;
  const said = body.kind === 'ephemere' ? T.EPHEMERAL : body.kind;
  if (TYPES.has(said)) return said === type;
  return type === T.MESSAGE || (type === T.CALL && said === undefined); // a notice between the account's devices
}
