import type { ChatId, Envelope, EnvelopeType, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat, DeliveryWatch, EmitOptions, EmitResult, Message, MessageBody } from './types.ts';

/** Seals a body for one person and sends it by the best open road. */
export function _emit(
  app: App,
  peerId: UserId,
  type: EnvelopeType,
  body: object,
  options: EmitOptions = {},
): Promise<EmitResult> {
  throw new Error('_emit: under construction');
}

/** Sends a stored message to everyone in its conversation. */
export function _dispatchMessage(app: App, chat: Chat, message: Message, body: MessageBody): Promise<void> {
  throw new Error('_dispatchMessage: under construction');
}

/** Who gets what is written in a conversation. */
export function _recipients(app: App, chat: Chat): UserId[] {
  throw new Error('_recipients: under construction');
}

/** The members of a conversation with their names. */
export function _membresNommes(app: App, chat: Chat): { id: UserId; nom: string }[] {
  throw new Error('_membresNommes: under construction');
}

/** Adds the group's id and name to a body. */
export function _bodyForChat<B extends object>(app: App, chat: Chat, body: B): B {
  throw new Error('_bodyForChat: under construction');
}

/** Sends a copy to the account's other devices. */
export function _diffuserVersMesAppareils(
  app: App,
  type: EnvelopeType,
  body: object,
): Promise<'delivered' | 'mailbox' | 'queued'> {
  throw new Error('_diffuserVersMesAppareils: under construction');
}

/** Tells the account's other devices what became of a call. */
export function notifyMyDevices(app: App, body: object): Promise<'delivered' | 'mailbox' | 'queued'> {
  throw new Error('notifyMyDevices: under construction');
}

/** Sends a call signal. */
export function sendCall(app: App, peerId: UserId, payload: object, options: EmitOptions = {}): Promise<EmitResult> {
  throw new Error('sendCall: under construction');
}

/** Follows a direct send that the relay has not seen yet. */
export function _watchDelivery(
  app: App,
  peerId: UserId,
  envelope: Envelope,
  options: { chatId?: ChatId | null; msgId?: string | null; queue?: boolean; refId?: string | null },
): void {
  throw new Error('_watchDelivery: under construction');
}

/** Ends all such watches. */
export function _stopDeliveryWatch(app: App): void {
  throw new Error('_stopDeliveryWatch: under construction');
}

/** Hands a watched envelope to the relay. */
export function _rattraperLivraison(app: App, entry: DeliveryWatch): Promise<void> {
  throw new Error('_rattraperLivraison: under construction');
}

/** Tells the user of the server's anti-spam limit. */
export function _signalerQuota(app: App, statut: string): void {
  throw new Error('_signalerQuota: under construction');
}
