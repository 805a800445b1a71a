import type { RelayResult } from '../../transport/net.ts';
import { type Envelope, T, type UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { DeliveryWatch, OutboxEntry } from '../types.ts';
import {
  attendAvant,
  cesserVeille,
  enVoie,
  instant,
  mettreEnAttente,
  noterLivraison,
  oublierLivraison,
  type Place,
  reprendreHeritage,
  voie,
} from './waiting.ts';

/** How long a direct send waits before the relay gets it too. */
export const DELIVERY_GRACE_MS = 6000;
const REPONSE_PROMPTE = 50;
const LIVRAISONS_MAX = 500;
const ALERTE_QUOTA = 30_000;

/** The server has the envelope. */
export const estRemis = (statut: RelayResult): boolean => ['delivered', 'mailbox', 'sent'].includes(statut);
export const estQuota = (statut: string): statut is `quota_${string}` => statut.startsWith('quota_');

/** An envelope on its way to one person. */
export type Remise = Omit<DeliveryWatch, 'timer'>;

/** The same as the outbox keeps it. */
export function entreeDe({ peerId, envelope, chatId, msgId, refId, createdAt }: Remise, attempts = 0): OutboxEntry {
  const { id, type } = envelope;
  return { id, envelope, peerId, chatId, msgId, refId, createdAt, attempts, type };
}

/** Writes to the direct channel. The link may have outlived the peer's page, so the relay gets the envelope later as well. */
export async function remettreDirectement(app: App, remise: Remise): Promise<boolean> {
  if (!app.peers?.send(remise.peerId, { t: 'env', env: remise.envelope })) return false;
  await app._watchDelivery(remise.peerId, remise.envelope, remise);
  return true;
}

export async function _watchDelivery(
  app: App,
  peerId: UserId,
  envelope: Envelope,
  { chatId = null, msgId = null, refId = null, queue = true, createdAt = instant(app) }: Partial<Remise>,
): Promise<void> {
  if (envelope.type === T.TYPING) return;
  const cle = `${peerId}:${envelope.id}`;
  cesserVeille(app, cle);
  const timer = setTimeout(() => {
    cesserVeille(app, cle);
    app._rattraperLivraison(livraison).catch(error => console.warn('[kelvo] reprise par le serveur impossible', error));
  }, DELIVERY_GRACE_MS);
  const livraison: DeliveryWatch = { peerId, envelope, chatId, msgId, refId, queue, createdAt, timer };
  app._livraisons.set(cle, livraison);
  if (app._livraisons.size > LIVRAISONS_MAX) cesserVeille(app, app._livraisons.keys().next().value!);
  if (queue) await noterLivraison(entreeDe(livraison, 1));
}

/**
 * Hands an envelope to the relay. While the server takes its time, the envelope is also on the disk; after a refusal it stays
 * there until the outbox has it.
 */
export async function relayer(app: App, remise: Remise): Promise<RelayResult> {
  const { envelope, queue } = remise;
  let trace: Promise<void> | null = null;
  const minuteur = setTimeout(() => {
    if (queue) trace = noterLivraison(entreeDe(remise));
  }, REPONSE_PROMPTE);
  const statut = await app._net().relay(envelope);
  clearTimeout(minuteur);
  await trace;
  if (trace && (estRemis(statut) || estQuota(statut))) await oublierLivraison(envelope.id);
  return statut;
}

/** Gives the relay a direct send at once. */
export async function doubler(app: App, { peerId, envelope, queue }: Remise): Promise<void> {
  if (!estRemis(await app._net().relay(envelope))) return;
  cesserVeille(app, `${peerId}:${envelope.id}`);
  if (queue) await oublierLivraison(envelope.id);
}

/** Hands a watched envelope to the relay, else to the outbox. Called inside the queue of its person and message. */
export async function rattraper(app: App, livraison: DeliveryWatch): Promise<void> {
  const { envelope, chatId, msgId, queue } = livraison;
  console.warn('[kelvo] envoi direct sans accusé : reprise par le serveur');
  const statut = (await attendAvant(app, livraison)) ? 'failed' : await app._net().relay(envelope);
  if (estQuota(statut)) app._signalerQuota(statut);
  else if (estRemis(statut)) {
    const via = statut === 'delivered' ? 'relay' : 'mailbox';
    if (chatId && msgId) await app._patchMessage(chatId, msgId, { via });
  } else if (queue) {
    return mettreEnAttente(app, entreeDe(livraison, 1));
  }
  if (queue) await oublierLivraison(envelope.id);
}

export function _rattraperLivraison(app: App, entry: DeliveryWatch): Promise<void> {
  return enVoie(app, entry.peerId, entry.refId, () => rattraper(app, entry));
}

/**
 * Sees to it that whatever the peer must get before this is with the server. False: something earlier about the same message
 * still waits in the outbox.
 */
export async function laisserPasser(app: App, place: Place): Promise<boolean> {
  if (!place.refId) return true;
  await reprendreHeritage(app);
  for (const [cle, livraison] of [...app._livraisons]) {
    if (voie(livraison) !== voie(place)) continue;
    cesserVeille(app, cle);
    await rattraper(app, livraison);
  }
  return !(await attendAvant(app, place));
}

export function _stopDeliveryWatch(app: App): void {
  for (const cle of [...app._livraisons.keys()]) cesserVeille(app, cle);
}

export function _signalerQuota(app: App, statut: string): void {
  const [code = '', delai] = statut.split(':');
  const minutes = Math.max(1, Math.ceil((Number(delai) || 0) / 60));
  const derniere = app._quotaAlerte;
  if (derniere?.code === code && Date.now() - derniere.at < ALERTE_QUOTA) return;
  app._quotaAlerte = { code, at: Date.now() };
  app._toast('error', code === 'quota_group' ? 'quota-group' : 'quota-contact', { d: minutes });
}
