/**
 * Gives one sealed envelope to a direct link or to the server, and keeps watch until one of them has it: a link may have died
 * without a word.
 */
import type { RelayResult } from '../../transport/net.ts';
import { type Envelope, T, type UserId } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { DeliveryWatch, OutboxEntry } from '../types.ts';
import {
  adoptHeritage,
  endWatch,
  forgetDelivery,
  inLane,
  instant,
  keepWaiting,
  laneOf,
  noteDelivery,
  type Place,
  waitsBefore,
} from './waiting.ts';

/** How long a direct send waits before the relay gets it too. */
export const DELIVERY_GRACE_MS = 6000;
const PROMPT_ANSWER = 50;
const DELIVERIES_MAX = 500;
const QUOTA_NOTICE = 30_000;

/** The server has the envelope. */
export const isHandedOver = (status: RelayResult): boolean => ['delivered', 'mailbox', 'sent'].includes(status);
export const isQuota = (status: string): status is `quota_${string}` => status.startsWith('quota_');

/** No later attempt would fare better. */
const isFinal = (status: RelayResult): boolean => isHandedOver(status) || isQuota(status) || status === 'recipient_deleted';

/** An envelope on its way to one person. */
export type Handover = Omit<DeliveryWatch, 'timer'>;

/** The same as the outbox keeps it. */
export function outboxEntryOf({ peerId, envelope, chatId, msgId, refId, createdAt }: Handover, attempts = 0): OutboxEntry {
  const { id, type } = envelope;
  return { id, envelope, peerId, chatId, msgId, refId, createdAt, attempts, type };
}

/**
 * Writes to the direct channel. The link may have outlived the peer's page, and it reaches one of his devices, so the relay gets the
 * envelope later as well. It is on the disk before: once the peer has acknowledged it, nothing else says that the others lack it.
 */
export async function handOverDirectly(app: App, handover: Handover): Promise<boolean> {
  const { peerId, envelope, queue } = handover;
  if (!app.peers?.isConnected(peerId)) return false;
  if (!(await app._watchDelivery(peerId, envelope, handover))) return false; // it must not be with a link alone, which may be dead
  if (app.peers?.send(peerId, { t: 'env', env: envelope })) return true;
  endWatch(app, `${peerId}:${envelope.id}`);
  if (queue && !app._mail.unkept.has(envelope.id)) await forgetDelivery(envelope.id);
  return false;
}

/** Resolves with whether the envelope may go to the link: the disk has it, if it must not be lost. */
export async function _watchDelivery(
  app: App,
  peerId: UserId,
  envelope: Envelope,
  { chatId = null, msgId = null, refId = null, queue = true, createdAt = instant(app) }: Partial<Handover>,
): Promise<boolean> {
  if (envelope.type === T.TYPING) return true;
  const key = `${peerId}:${envelope.id}`;
  endWatch(app, key);
  const timer = setTimeout(() => {
    endWatch(app, key);
    app._rattraperLivraison(delivery).catch(error => console.warn('[kelvo] reprise par le serveur impossible', error));
  }, DELIVERY_GRACE_MS);
  const delivery: DeliveryWatch = { peerId, envelope, chatId, msgId, refId, queue, createdAt, timer };
  app._livraisons.set(key, delivery);
  if (app._livraisons.size > DELIVERIES_MAX) endWatch(app, app._livraisons.keys().next().value!);
  if (!queue || (await noteDelivery(outboxEntryOf(delivery, 1)))) return true;
  endWatch(app, key);
  return false;
}

/**
 * Hands an envelope to the relay. While the server takes its time, the envelope is also on the disk; after a refusal it stays
 * there until the outbox has it.
 */
export async function relayOrKeep(app: App, handover: Handover, needsNews = false): Promise<RelayResult> {
  const { envelope, queue } = handover;
  let noted: Promise<unknown> | null = null;
  const timer = setTimeout(() => {
    if (queue) noted = noteDelivery(outboxEntryOf(handover));
  }, PROMPT_ANSWER);
  const status = await app._net().relay(envelope, needsNews);
  clearTimeout(timer);
  await noted;
  if (noted && isFinal(status)) await forgetDelivery(envelope.id);
  return status;
}

/** Gives the relay a direct send at once. */
export async function sendTwice(app: App, { peerId, envelope, queue }: Handover): Promise<void> {
  if (!isHandedOver(await app._net().relay(envelope))) return;
  endWatch(app, `${peerId}:${envelope.id}`);
  if (queue) await forgetDelivery(envelope.id);
}

/** Hands a watched envelope to the relay, else to the outbox. Called inside the queue of its person and message. */
async function catchUp(app: App, delivery: DeliveryWatch): Promise<void> {
  const { catchingUp } = app._mail;
  catchingUp.add(delivery);
  try {
    await relayWatched(app, delivery);
  } finally {
    catchingUp.delete(delivery);
  }
}

async function relayWatched(app: App, delivery: DeliveryWatch): Promise<void> {
  const { envelope, chatId, msgId, queue } = delivery;
  console.warn('[kelvo] envoi direct sans accusé : reprise par le serveur');
  const status = (await waitsBefore(app, delivery)) ? 'failed' : await app._net().relay(envelope);
  if (isQuota(status)) app._signalerQuota(status);
  else if (isHandedOver(status)) {
    const via = status === 'delivered' ? 'relay' : 'mailbox';
    if (chatId && msgId) await app._patchMessage(chatId, msgId, { via }).catch(() => {}); // what follows must leave all the same
  } else if (queue) {
    return keepWaiting(app, outboxEntryOf(delivery, 1));
  }
  if (queue) await forgetDelivery(envelope.id);
}

export function _rattraperLivraison(app: App, entry: DeliveryWatch): Promise<void> {
  return inLane(app, entry.peerId, entry.refId, () => catchUp(app, entry));
}

/**
 * Sees to it that whatever the peer must get before this is with the server. False: something earlier about the same message
 * still waits in the outbox.
 */
export async function letEarlierPass(app: App, place: Place): Promise<boolean> {
  if (!place.refId) return true;
  await adoptHeritage(app);
  for (const [key, delivery] of [...app._livraisons]) {
    if (laneOf(delivery) !== laneOf(place)) continue;
    endWatch(app, key);
    await catchUp(app, delivery);
  }
  return !(await waitsBefore(app, place));
}

export function _stopDeliveryWatch(app: App): void {
  for (const key of [...app._livraisons.keys()]) endWatch(app, key);
}

export function _signalerQuota(app: App, status: string): void {
  const [code = '', delay] = status.split(':');
  const minutes = Math.max(1, Math.ceil((Number(delay) || 0) / 60));
  const latest = app._quotaAlerte;
  if (latest?.code === code && Date.now() - latest.at < QUOTA_NOTICE) return;
  app._quotaAlerte = { code, at: Date.now() };
  app._toast('error', code === 'quota_group' ? 'quota-group' : 'quota-contact', { d: minutes });
}
