/** Puts a body into an envelope that one person alone can open, and opens those that come. */
import { decryptJson, encryptJson, type PublicJwk, sharedKey } from '../../transport/crypto.ts';
import { createEnvelope, type Envelope, type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import { isMet } from '../chats.ts';
import type { App } from '../store.ts';
import type { Contact, EnvelopeDrop } from '../types.ts';

const CALL_ID_MAX = 80;

/** Seals a body for one account, the own one included. */
export async function seal(
  app: App,
  recipient: { id: UserId; ecdhPub: PublicJwk },
  type: EnvelopeType,
  corps: object,
  envId?: string,
): Promise<Envelope> {
  const { id, identity } = app.me!;
  const { callId, video, again, sentAt } = corps as { callId?: unknown; video?: unknown; again?: true; sentAt?: number };
  const key = await sharedKey(identity.ecdh.private, recipient.ecdhPub, id, recipient.id);
  const body = await encryptJson(key, { ...corps, from: id, sentAt: sentAt || Date.now() });
  const isStranger = type === T.GROUP_SYNC && !app.findContact(recipient.id)?.added && !isMet(app, recipient.id);
  const isByItself = isStranger || (type === T.CONTACT_ACCEPT && again);
  const envelope = createEnvelope({ from: id, to: recipient.id, type, body, id: envId, ...(isByItself && { again: true }) });
  envelope.pub = identity.ecdh.public;
  if (type === T.CALL && callId) envelope.callId = String(callId).slice(0, CALL_ID_MAX);
  if (type === T.CALL && video && recipient.id !== id) envelope.video = true;
  return envelope;
}

/** Opens an envelope of this contact, of a stranger or, `own`, of the account itself; journals one that cannot be opened. */
export async function openEnvelope(
  app: App,
  env: Envelope,
  contact: Contact | null,
  own: boolean,
): Promise<{ body: any; key: PublicJwk } | null> {
  const { id, identity } = app.me!;
  const refuse = (reason: EnvelopeDrop['reason'], extra = '') => {
    app._drop(env, reason, extra);
    return null;
  };
  const key = own ? identity.ecdh.public : (contact?.ecdhPub ?? env.pub);
  if (!key) return refuse('cle_publique_absente');
  const agree = (publicKey: PublicJwk) => sharedKey(identity.ecdh.private, publicKey, id, env.from);
  const read = async (publicKey: PublicJwk, shared: CryptoKey) => {
    const body = await decryptJson(shared, env.body);
    if (typeof body !== 'object' || body === null) throw new Error('corps illisible');
    return { body, key: publicKey };
  };
  let shared: CryptoKey;
  try {
    shared = await agree(key);
  } catch (error) {
    return refuse('accord_de_cle_impossible', textOf(error));
  }
  try {
    return await read(key, shared);
  } catch (error) {
    let extra = textOf(error);
    const announced = env.type === T.CONTACT_REQUEST || env.type === T.CONTACT_ACCEPT ? env.pub : undefined;
    if (announced && !own) {
      try {
        return await read(announced, await agree(announced));
      } catch (second) {
        extra += ` / ${textOf(second)}`;
      }
    }
    if (!own) app._declencherVerificationCles(env.from);
    return refuse('dechiffrement_impossible', extra);
  }
}

/** The errors of the platform's cryptography have a name and no message. */
const textOf = (error: unknown): string => (error as Error).message || String(error);

const TYPES: ReadonlySet<unknown> = new Set(Object.values(T));

/**
 * Whether an opened body agrees with its envelope, whose type and sender are outside the seal: whoever relays it could make a
 * deletion of a message, or hand the words of `self` back as the other person's.
 */
export function isSincere({ type, from }: Envelope, body: { kind?: unknown; from?: unknown }, self: UserId): boolean {
  if (from !== self && body.from === self) return false;
  const said = body.kind === 'ephemere' ? T.EPHEMERAL : body.kind;
  if (TYPES.has(said)) return said === type;
  return type === T.MESSAGE || (type === T.CALL && said === undefined); // a notice between the account's devices
}
