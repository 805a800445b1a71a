/*
 * Changes a chat's pins and its archived flag, and works out how long slow mode still holds the
 * user back. A change is made on the chat object held in `app.chats`, then stored, then announced,
 * so listeners hear of it after the write. Pins are read through `pinsOf`, which also serves
 * records that know a single pinned message.
 */
import type { ChatId } from '../transport/protocol.ts';
import { refusal } from './send-text.ts';
import type { App } from './store.ts';
import type { Chat, Message, Pin } from './types.ts';

/** A conversation's pins, newest first; an older record names one message alone. */
export function pinsOf(app: App, { pins, pinnedMessageId }: Chat): Pin[] {
  // An empty list still counts as a list, so a chat whose pins were all removed does not fall back
  // to the single field. For an older record `ts` is the time of this read.
  return pins ?? (pinnedMessageId ? [{ msgId: pinnedMessageId, by: app.me?.id ?? '', ts: Date.now() }] : []);
}

export function setPins(chat: Chat, pins: Pin[]): void {
  chat.pins = pins;
  // Kept equal to the newest pin, or null without pins, so readers of the single field agree with
  // the list.
  chat.pinnedMessageId = pins[0]?.msgId ?? null;
}

/** Pins a message, or unpins it. */
export async function pinMessage(app: App, chatId: ChatId, msgId: string | null = null): Promise<string | null> {
  const chat = app.chats.get(chatId);
  if (!chat || (msgId && !app.messagesOf(chatId).some(({ id }) => id === msgId))) return null;
  const former = pinsOf(app, chat);
  // Without a message id nothing is kept, which removes all pins at once.
  const others = msgId ? former.filter(pin => pin.msgId !== msgId) : [];
  // Equal lengths mean that the filter found no such pin, so the message gets pinned; a shorter
  // list means that it was pinned and now goes.
  const pinned = msgId && others.length === former.length ? msgId : null;
  setPins(chat, pinned ? [{ msgId: pinned, by: app.me!.id, ts: Date.now() }, ...others] : others);
  await app._persistChat(chat);
  app._announce('chats', { chatId });
  return pinned;
}

/** The loaded pinned messages. */
export function pinnedMessagesOf(app: App, chatId: ChatId): Message[] {
  const chat = app.chats.get(chatId);
  const pins = chat ? pinsOf(app, chat) : [];
  if (!pins.length) return [];
  const loaded = new Map(app.messagesOf(chatId).map(message => [message.id, message]));
  // Follows the order of the pins and skips those whose message is not loaded.
  return pins.flatMap(({ msgId }) => loaded.get(msgId) ?? []);
}

/** The first of them. */
export function pinnedMessageOf(app: App, chatId: ChatId): Message | null {
  return pinnedMessagesOf(app, chatId)[0] ?? null;
}

/** Seconds until the user may write again. */
export function secondesAvantEnvoi(app: App, chatId: ChatId): number {
  const { state, permissions } = app.chats.get(chatId) ?? {};
  const self = app.me!.id;
  const pause = Number(permissions?.slowModeSeconds) || 0;
  if (!state || pause <= 0 || state.owner === self || state.roles[self] === 'admin') return 0;
  const last = app
    .messagesOf(chatId)
    .findLast(({ senderId, kind, deleted }) => senderId === self && kind !== 'system' && !deleted);
  // With a pause of 30 s and a last message 12.4 s old, 17.6 s remain and are rounded up to 18.
  // Once the pause is over the difference is negative and becomes 0.
  return last ? Math.max(0, Math.ceil((pause * 1000 - (Date.now() - last.ts)) / 1000)) : 0;
}

/** Throws while the group's slow mode forbids writing. */
export function _verifierModeLent(app: App, chat: Chat): void {
  const retryAfter = app.secondesAvantEnvoi(chat.id);
  if (retryAfter > 0) throw Object.assign(refusal('slow_mode', 'mode_lent'), { retryAfter });
}

/** Archives a conversation or brings it back. */
export async function archiveChat(app: App, chatId: ChatId, archived = true): Promise<boolean | null> {
  const chat = app.chats.get(chatId);
  if (!chat) return null;
  chat.archived = archived;
  chat.archivedAt = archived ? Date.now() : null;
  await app._persistChat(chat);
  app._announce('chats', { chatId });
  return archived;
}
