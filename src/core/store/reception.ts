import { decryptJson, type PublicJwk, sharedKey } from '../transport/crypto.ts';
import { db, STORES } from '../transport/db.ts';
import { type ChatId, chatIdForGroup, dmChatId, type Envelope, T, type UserId, validateEnvelope } from '../transport/protocol.ts';
import type { Orpheline } from './courrier.ts';
import { TYPES_SYNCHRONISES } from './delivery.ts';
import { estAdmis } from './senders.ts';
import type { App } from './store.ts';
import type { Contact, EnvelopeDrop } from './types.ts';

const VUES_MAX = 5000;
const REFUS_MAX = 60;
const ECHECS_MAX = 5;
const ORPHELINES_MAX = 500;
const ORPHELINE_TAILLE_MAX = 65_536;

/** What an envelope brought could not be kept: it is read from the mailbox again, and the position waits for it. */
export class ARelire extends Error {}

/** Calls and typing marks are worth something now or never: they wait for nobody. */
export const estPressee = (env: Envelope | undefined): boolean => env?.type === T.CALL || env?.type === T.TYPING;

/**
 * Takes in one envelope that came at `arrivee`; resolves when it is handled, be it by another copy of it. What one person sends
 * is handled in the order in which it came. Fails with `ARelire` when it must be read again.
 */
export async function _traiterEnveloppe(
  app: App,
  env: Envelope,
  viaP2P: UserId | null = null,
  arrivee = Date.now(),
): Promise<void> {
  const { enTraitement, expediteurs } = app._courrier;
  if (!validateEnvelope(env)) return app._drop(env, 'enveloppe_invalide');
  // The server vouches for the sender of what it relays; on a direct link only the link itself does.
  if (viaP2P && viaP2P.toLowerCase() !== env.from.toLowerCase()) return app._drop(env, 'expediteur_inconnu');
  const enCours = enTraitement.get(env.id);
  if (enCours || app._envelopeSeen.has(env.id)) return enCours;
  app._envelopeSeen.add(env.id);
  if (app._envelopeSeen.size > VUES_MAX) app._envelopeSeen = new Set([env.id]);

  const travail = () => traiter(app, env, viaP2P, arrivee);
  const course = estPressee(env) ? travail() : expediteurs.enOrdre(env.from.toLowerCase(), travail);
  enTraitement.set(env.id, course);
  try {
    await course;
  } finally {
    enTraitement.delete(env.id);
  }
}

async function traiter(app: App, env: Envelope, viaP2P: UserId | null, arrivee: number): Promise<void> {
  if (!app.me) return echouer(app, env, new Error('compte fermé'));
  const propre = env.from === app.me.id;
  const contact = propre ? null : app.findContact(env.from);
  const ouverte = await ouvrir(app, env, contact, propre);
  if (!ouverte) return;
  const { body, cle } = ouverte;
  if (!propre && !contact) {
    try {
      if (!(await estAdmis(app, env.from, env.type, body, cle, arrivee))) return app._drop(env, 'expediteur_inconnu');
    } catch (error) {
      return echouer(app, env, error);
    }
  }
  if (!propre && app.findContact(env.from)?.blocked) return app._drop(env, 'expediteur_bloque');
  if (propre && env.type !== T.CALL && !TYPES_SYNCHRONISES.has(env.type)) return;

  app._announce('envelope-in', { from: env.from, type: env.type, via: viaP2P ?? 'relay' });
  try {
    await distribuer(app, contact?.id ?? env.from, env, body, cle);
  } catch (error) {
    if (!vientDeLaBase(error)) throw error;
    return echouer(app, env, error);
  }
  app._courrier.echecs.delete(env.id);
}

/** Opens the body; a refused envelope is journalled and gives null. */
async function ouvrir(
  app: App,
  env: Envelope,
  contact: Contact | null,
  propre: boolean,
): Promise<{ body: any; cle: PublicJwk } | null> {
  const { id, identity } = app.me!;
  const cle = propre ? identity.ecdh.public : (contact?.ecdhPub ?? env.pub);
  if (!cle) return refuser(app, env, 'cle_publique_absente');
  const accord = (avec: PublicJwk) => sharedKey(identity.ecdh.private, avec, id, env.from);
  const lire = async (avec: PublicJwk, partagee: CryptoKey) => {
    const body = await decryptJson(partagee, env.body);
    if (typeof body !== 'object' || body === null) throw new Error('corps illisible');
    return { body, cle: avec };
  };
  let partagee: CryptoKey;
  try {
    partagee = await accord(cle);
  } catch (error) {
    return refuser(app, env, 'accord_de_cle_impossible', texte(error));
  }
  try {
    return await lire(cle, partagee);
  } catch (error) {
    let extra = texte(error);
    const annonce = env.type === T.CONTACT_REQUEST || env.type === T.CONTACT_ACCEPT ? env.pub : undefined;
    if (annonce && !propre) {
      try {
        return await lire(annonce, await accord(annonce));
      } catch (seconde) {
        extra += ` / ${texte(seconde)}`;
      }
    }
    if (!propre) app._declencherVerificationCles(env.from);
    return refuser(app, env, 'dechiffrement_impossible', extra);
  }
}

const texte = (error: unknown): string => (error as Error)?.message || String(error);

function refuser(app: App, env: Envelope, raison: EnvelopeDrop['reason'], extra = ''): null {
  app._drop(env, raison, extra);
  return null;
}

export function _drop(app: App, env: Envelope, reason: EnvelopeDrop['reason'], extra = ''): void {
  const from = String(env?.from ?? '');
  const type = String(env?.type ?? '');
  console.warn('[kelvo] enveloppe écartée :', reason, type, 'de', from, extra);
  app.envelopeDrops.push({ from, type, reason, extra, at: Date.now() });
  if (app.envelopeDrops.length > REFUS_MAX) app.envelopeDrops.shift();
}

async function distribuer(app: App, from: UserId, env: Envelope, body: any, cle: PublicJwk): Promise<unknown> {
  switch (env.type) {
    case T.MESSAGE:
      await app._receiveMessage(from, body, env);
      return adopter(app, body.msgId);
    case T.EDIT:
    case T.DELETE:
    case T.REACTION:
      return agirSurMessage(app, { from, type: env.type, body }, env.body.ct.length);
    case T.RECEIPT:
      return app._receiveReceipt(from, body);
    case T.TYPING:
      return app._receiveTyping(from, body);
    case T.CONTACT_REQUEST:
      return app._receiveContactRequest(from, body);
    case T.CONTACT_ACCEPT:
      return app._receiveContactAccept(from, body, cle);
    case T.CONTACT_REJECT:
      await app._deleteContact(from);
      return app._toast('info', 'contact-rejected');
    case T.CONTACT_REMOVE:
      if (!app.contacts.has(from)) return;
      await app._deleteContact(from);
      return app._toast('info', 'contact-removed');
    case T.GROUP_UPDATE:
      return app._receiveGroupUpdate(from, body);
    case T.PROFILE:
      return app._receiveProfile(from, body);
    case T.EPHEMERAL:
      return app._receiveEphemere(from, body);
    case T.CALL: {
      const signal = { ...body, from };
      return app.onCallSignal ? app.onCallSignal(signal) : app._announce('call-signal', signal);
    }
  }
}

function appliquer(app: App, { from, type, body }: Orpheline): Promise<void> {
  if (type === T.EDIT) return app._receiveEdit(from, body);
  if (type === T.DELETE) return app._receiveDelete(from, body);
  return app._receiveReaction(from, body);
}

/**
 * Applies an edit, a deletion or a reaction, or keeps it until its message is here: a member may react to a group message
 * before its author's copy has reached everyone.
 */
async function agirSurMessage(app: App, action: Orpheline, taille: number): Promise<void> {
  const { targetId } = action.body;
  if (typeof targetId !== 'string') return;
  const courrier = app._courrier;
  courrier.orphelines.push(action);
  // Known to wait before the database is asked: the message may be on its way into it.
  const present = await db.get(STORES.MESSAGES, targetId);
  const place = courrier.orphelines.indexOf(action);
  if (place < 0) return; // its message came and took it along
  if (present || taille > ORPHELINE_TAILLE_MAX) courrier.orphelines.splice(place, 1);
  else if (courrier.orphelines.length > ORPHELINES_MAX) courrier.orphelines.shift();
  if (present) await appliquer(app, action);
}

async function adopter(app: App, msgId: string): Promise<void> {
  const courrier = app._courrier;
  const siennes = courrier.orphelines.filter(({ body }) => body.targetId === msgId);
  if (!siennes.length) return;
  courrier.orphelines = courrier.orphelines.filter(action => !siennes.includes(action));
  for (const action of siennes) await appliquer(app, action);
}

const ERREURS_DE_BASE = new Set([
  'QuotaExceededError',
  'AbortError',
  'UnknownError',
  'InvalidStateError',
  'TransactionInactiveError',
  'TimeoutError',
]);

function vientDeLaBase(error: unknown): boolean {
  return ERREURS_DE_BASE.has((error as Error)?.name) || texte(error) === 'transaction interrompue';
}

/** Has the envelope read again; one that fails for another reason than a full disk is passed over in the end. */
function echouer(app: App, env: Envelope, cause: unknown): void {
  const { echecs } = app._courrier;
  const essais = (echecs.get(env.id) ?? 0) + 1;
  if (essais >= ECHECS_MAX && (cause as Error)?.name !== 'QuotaExceededError') {
    echecs.delete(env.id);
    console.error('[kelvo] enveloppe abandonnée', env.type, env.from, cause);
    return;
  }
  echecs.set(env.id, essais);
  app._envelopeSeen.delete(env.id);
  throw new ARelire(texte(cause), { cause });
}

export function _chatIdFor(app: App, fromId: UserId, body: { groupId?: string | null }): ChatId {
  return body.groupId ? chatIdForGroup(body.groupId) : dmChatId(app.me!.id, fromId);
}
