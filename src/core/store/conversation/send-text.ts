/** How messages leave. Texts and contact cards stand here; every other kind goes through `postMessage` as well. */
import { filValide, racineDe } from '../../conversation/fil.ts';
import { mentionsDepuisTexte } from '../../conversation/mentions.ts';
import { type ChatId, KIND, type Kind, type UserId } from '../../transport/protocol.ts';
import { sharedThread } from '../answers.ts';
import { targetChat } from '../chats.ts';
import { refusal } from '../errors.ts';
import { QUOTE_MAX, TEXT_MAX } from '../limits.ts';
import { ownMessage } from '../messages.ts';
import { ficheContact } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat, Message, MessageBody, MessagePayloads, TextOptions } from '../types.ts';

/** What a sender gives: what the recipients get is what is stored. */
export type MessageContent = { kind: Kind; text: string } & MessagePayloads &
  Pick<MessageBody, 'replyTo' | 'threadId' | 'mentions' | 'attachment'>;

/**
 * How every message leaves: stored and shown, then sent to each recipient. Fails only when it could not be stored; what becomes
 * of it later shows in its state. A sender waits for nothing before it calls this, so that the next one sees the message.
 */
export async function postMessage(app: App, chat: Chat, content: MessageContent, ts?: number): Promise<Message> {
  const { message, sent } = await post(app, chat, content, ts);
  await sent;
  return message;
}

/** The same for whoever waits only until the message stands in the conversation. */
export async function storeMessage(app: App, chat: Chat, content: MessageContent, ts?: number): Promise<Message> {
  const { message, sent } = await post(app, chat, content, ts);
  sent.catch(error => console.error('[kelvo] envoi impossible', message.kind, error));
  return message;
}

async function post(app: App, chat: Chat, content: MessageContent, ts = Date.now()) {
  const message = await app._appendMessage({
    ...ownMessage(app, chat.id),
    ts,
    mentions: [],
    threadId: null,
    replyTo: null,
    ...content,
  });
  const body: MessageBody = { ...content, msgId: message.id };
  if (body.threadId) body.threadId = await sharedThread(body.threadId);
  return { message, sent: app._dispatchMessage(chat, message, body) };
}

/** Nobody takes in more: the rest would be missing at the other end. */
export function requireLength(text: string): void {
  if (text.length > TEXT_MAX) throw refusal('text_too_long', 'message trop long');
}

export async function sendText(
  app: App,
  chatId: ChatId,
  text: string,
  { replyTo = null, threadId = null }: TextOptions = {},
): Promise<Message | null> {
  const clean = text.trimEnd();
  if (!clean) return null;
  requireLength(clean);
  const chat = targetChat(app, chatId);
  app._verifierModeLent(chat);
  const thread = threadId ? threadRoot(app, chatId, threadId) : null;
  const mentions = chat.type === 'group' ? mentionsDepuisTexte(clean, app._membresNommes(chat)) : [];
  const quote = replyTo && { id: replyTo.id, text: replyTo.text.slice(0, QUOTE_MAX), senderId: replyTo.senderId };

  const content: MessageContent = { kind: KIND.TEXT, text: clean, replyTo: quote };
  if (thread) content.threadId = thread;
  if (mentions.length) content.mentions = mentions;
  return postMessage(app, chat, content);
}

/** The id of the root whose thread an answer to a message joins. */
function threadRoot(app: App, chatId: ChatId, threadId: string): string {
  if (!filValide(threadId)) throw refusal('fil_invalide', 'fil invalide');
  const messages = app.messagesOf(chatId);
  const target = messages.find(({ id }) => id === threadId);
  if (!target) throw refusal('fil_introuvable', 'fil introuvable');
  return racineDe(target, messages)!.id;
}

export async function sendContact(app: App, chatId: ChatId, contactId: UserId): Promise<Message> {
  const contact = app.findContact(contactId);
  if (!contact?.added) throw new Error('contact inconnu');
  return app._envoyerFiche(chatId, contact);
}

export async function _envoyerFiche(
  app: App,
  chatId: ChatId,
  card: { id: UserId; name?: string; bio?: string },
): Promise<Message> {
  const contact = ficheContact(card);
  if (!contact) throw new Error('fiche de contact invalide');
  return postMessage(app, targetChat(app, chatId), { kind: KIND.CONTACT, text: '', contact });
}
