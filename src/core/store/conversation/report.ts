/*
 * Turns one message into a signed report and posts it. `reportDetails` gathers the message and the
 * texts before it from the loaded conversation, with lengths capped, and `reportMessage` builds on
 * that same result, so a caller of `reportDetails` sees what would be sent. The whole is
 * serialized once, signed and posted; a toast tells the outcome.
 */
import { texteOuvert } from '../../extras/capsule.ts';
import { sign } from '../../transport/crypto.ts';
import { answered } from '../../transport/net-traffic.ts';
import { type ChatId, KIND, uuid } from '../../transport/protocol.ts';
import { targetChat } from '../chats.ts';
import { localAccount } from '../proprietaire.ts';
import type { App } from '../store.ts';
import type { Message, ReportDetails } from '../types.ts';

const CONTEXT_MAX = 5;
/** Kinds that a report names as they are; any other is told in words, as a text. */
const OWN_KINDS: readonly string[] = [KIND.TEXT, KIND.IMAGE, KIND.FILE, KIND.VOICE];

const cut = (text: string | null | undefined, max: number): string => (text ?? '').slice(0, max);

/** Exactly what a report of this message would carry. */
export function reportDetails(app: App, chatId: ChatId, message: Message): ReportDetails {
  const { id, senderId, ts, kind, attachment } = message;
  const reported: Record<string, unknown> = {
    id: cut(id, 200),
    senderId: cut(senderId, 64),
    ts,
    kind: OWN_KINDS.includes(kind) ? kind : KIND.TEXT,
    text: cut(wordsOf(message), 4000),
  };
  if (attachment) {
    const { name, mime, size } = attachment;
    reported.attachment = {
      name: cut(name || 'pièce jointe', 200),
      mime: cut(mime || 'application/octet-stream', 100),
      size: Math.max(0, size || 0),
    };
  }
  return { message: reported, context: textsBefore(app.messagesOf(chatId), message) };
}

function wordsOf({ kind, text, contact, position, capsule }: Message): string {
  // A capsule that yields no open text is reported by a fixed phrase, so its sealed words stay out
  // of the report.
  if (kind === KIND.CAPSULE) return texteOuvert(capsule) || 'Capsule scellée';
  if (kind === KIND.CONTACT && contact) return `Contact partagé : ${contact.name || contact.id}`;
  if (kind === KIND.POSITION) return position?.label ? `Position partagée : ${position.label}` : 'Position partagée';
  return text;
}

/**
 * Takes what stands before the message in the list. If the message is not loaded, `findIndex`
 * gives -1 and the dates decide instead, a missing one counting as 0.
 */
function textsBefore(messages: Message[], { id, ts }: Message): Record<string, unknown>[] {
  const at = messages.findIndex(message => message.id === id);
  const earlier = at < 0 ? messages.filter(message => (message.ts || 0) < (ts || 0)) : messages.slice(0, at);
  // Filtering comes before the cut: of eight earlier messages with two images, the last five of
  // the six texts remain.
  return earlier
    .filter(({ kind, deleted, senderId, text }) => kind === KIND.TEXT && !deleted && senderId && text?.trim())
    .slice(-CONTEXT_MAX)
    .map(({ id, senderId, ts, text }) => ({ id: cut(id, 200), senderId, ts, kind: KIND.TEXT, text: cut(text, 1000) }));
}

export async function reportMessage(
  app: App,
  { chatId, msg, reason, comment = '' }: { chatId: ChatId; msg: Message; reason: string; comment?: string },
): Promise<unknown> {
  const { id, identity } = localAccount(app);
  const chat = targetChat(app, chatId);
  if (!msg || msg.deleted) throw new Error('message supprimé');
  const { message, context } = reportDetails(app, chatId, msg);
  // Kept as one string because the signature covers exactly these characters; serializing again
  // would give another `reportId` and time.
  const payload = JSON.stringify({
    v: 1,
    reportId: uuid(),
    createdAt: Date.now(),
    reporter: id,
    reason,
    comment: cut(comment.trim(), 500),
    chat: { id: cut(chatId, 200), type: chat.type === 'group' ? 'group' : 'direct', groupId: chat.groupId ?? null },
    message,
    context,
  });
  try {
    const signature = await sign(identity.sign.private, payload);
    const request = { method: 'POST', body: { payload, signature }, token: app.token };
    const answer = answered(await app._net().api('/api/report', request));
    app._toast('success', 'report.sent');
    return answer;
  } catch (error) {
    // The toast informs the user, and the rethrow lets the caller know too. A deleted message is
    // refused before this block, without a toast.
    app._toast('error', 'report.failed');
    throw error;
  }
}
