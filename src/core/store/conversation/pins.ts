/** Messages that the user keeps at the head of a conversation. */
import { messageExpire } from '../../extras/status-rule.ts';
import { PINS_MAX } from '../../groups/groupe.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { requireAccess } from '../errors.ts';
import type { App } from '../store.ts';
import type { Chat, Message, Pin } from '../types.ts';

/** A conversation's pins, newest first; an older record names one message alone. */
export function pinsOf(app: App, { pins, pinnedMessageId }: Chat): Pin[] {
  // Only a missing list falls back to the single field. An empty one stays empty, so pins that
  // were taken down do not return.
  return pins ?? (pinnedMessageId ? [{ msgId: pinnedMessageId, by: app.me?.id ?? '', ts: Date.now() }] : []);
}

/**
 * Keeps both fields in step. The first pin becomes `pinnedMessageId`, so callers must pass the
 * list newest first; an empty list gives null.
 */
export function setPins(chat: Chat, pins: Pin[]): void {
  chat.pins = pins;
  chat.pinnedMessageId = pins[0]?.msgId ?? null;
}

/**
 * Toggles one pin, or clears them all without `msgId`. Null means that nothing was pinned, whether
 * it was taken down, refused or the conversation is unknown.
 */
export async function pinMessage(app: App, chatId: ChatId, msgId: string | null = null): Promise<string | null> {
  const chat = app.chats.get(chatId);
  if (!chat) return null;
  const isLoaded = app.messagesOf(chatId).some(({ id }) => id === msgId);
  let pinned: string | null = null;
  // Also sets `pinned`, which may be read only after this has run. With m_2 and m_1 pinned, m_1
  // leaves one other out of two, so it is taken down and `pinned` is null.
  const toggle = (former: Pin[]): Pin[] => {
    const others = msgId ? former.filter(pin => pin.msgId !== msgId) : [];
    pinned = msgId && others.length === former.length ? msgId : null;
    return pinned ? [{ msgId: pinned, by: app.me!.id, ts: Date.now() }, ...others] : others;
  };
  // One that is pinned can be taken down though its message is not loaded.
  if (msgId && !isLoaded && !pinsOf(app, chat).some(pin => pin.msgId === msgId)) return null;
  if (chat.state) {
    requireAccess(app);
    // Works on the pins of the state handed in, not on the chat's own. The cut falls on the end of
    // the list, where the oldest are.
    await app._publierEtat(chat, ({ pins }) => ({ pins: toggle(pins ?? []).slice(0, PINS_MAX) }), { capacite: 'pin' });
    return pinned;
  }
  setPins(chat, toggle(pinsOf(app, chat)));
  await app._persistChat(chat);
  app._announce('chats', { chatId });
  return pinned;
}

export function pinnedMessagesOf(app: App, chatId: ChatId): Message[] {
  const chat = app.chats.get(chatId);
  const pins = chat ? pinsOf(app, chat) : [];
  if (!pins.length) return [];
  const shown = app.messagesOf(chatId).filter(message => !messageExpire(message));
  const loaded = new Map(shown.map(message => [message.id, message]));
  // Keeps the order of the pins, not that of the messages. A pin whose message is expired or not
  // loaded is skipped here but stays in the record.
  return pins.flatMap(({ msgId }) => loaded.get(msgId) ?? []);
}

export function pinnedMessageOf(app: App, chatId: ChatId): Message | null {
  return pinnedMessagesOf(app, chatId)[0] ?? null;
}
