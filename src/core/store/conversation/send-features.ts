/** How the tools of a conversation leave: polls, dates, meetings, tasks. What makes each kind different stands in its row of `KINDS`. */
import type { ChatId, Kind } from '../../transport/protocol.ts';
import { targetChat } from '../chats.ts';
import { refusal } from '../errors.ts';
import { kindRow } from '../mail/payloads.ts';
import type { App } from '../store.ts';
import type { Chat, Message } from '../types.ts';
import { type MessageContent, storeMessage } from './send-text.ts';

type Refusal = [code: string, text: string];

/** A creating sender, whole: check, conversation, slow mode, storing. It resolves then: no form waits until everyone is served. */
export async function create(app: App, chatId: ChatId, kind: Kind, value: unknown): Promise<Message> {
  const row = kindRow(kind);
  const { field, check = row.fields![field]!, refusal: refused, text } = row.creation!;
  const payload = (check as (value: unknown, context: object) => object | null)(value, { body: { kind }, messages: [] });
  if (!payload) throw refusal(...refused);
  const chat = targetChat(app, chatId);
  app._verifierModeLent(chat);
  return storeMessage(app, chat, { kind, text: text(payload), [field]: payload });
}

/** The loaded, not deleted message, with its payload, that an answer is about; else the refusal. */
export function answered(app: App, chatId: ChatId, kind: Kind, id: string, refused: Refusal): Message {
  const question = app.messagesOf(chatId).findLast(message => message.id === id);
  if (!isQuestion(question, kind)) throw refusal(...refused);
  return question;
}

/** Whether answers to a message of this kind can be about this one. */
export function isQuestion(message: Message | undefined, kind: Kind): message is Message {
  return !!message && message.kind === kind && !message.deleted && !!message[kindRow(kind).creation!.field];
}

/**
 * Sends an answer, and resolves once it is stored. It is dated after the loaded ones that it replaces: whichever device has written
 * them, the last press holds.
 */
export function answer(
  app: App,
  chat: Chat,
  content: MessageContent,
  replaces: (message: Message) => boolean = () => false,
): Promise<Message> {
  let ts = Date.now();
  for (const message of app.messagesOf(chat.id)) {
    if (message.kind === content.kind && message.ts >= ts && replaces(message)) ts = message.ts + 1;
  }
  return storeMessage(app, chat, content, ts);
}
