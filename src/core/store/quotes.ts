/** An answer keeps a copy of the words it quotes. They go from there too when the message they stood in is deleted. */
import { db, STORES } from '../transport/db.ts';
import type { ChatId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Message, ReplyQuote } from './types.ts';

export const withdrawn = ({ id, senderId }: Pick<ReplyQuote, 'id' | 'senderId'>): ReplyQuote => ({
  id,
  senderId,
  text: '',
  isDeleted: true,
});

const quotes = ({ replyTo }: Message, { id, senderId }: Pick<Message, 'id' | 'senderId'>): boolean =>
  !!replyTo && !replyTo.isDeleted && replyTo.id === id && replyTo.senderId === senderId;

/** What cannot be written now is found again by `checkQuotes`. */
const withdraw = (app: App, { id, chatId, replyTo }: Message) =>
  app._patchMessage(chatId, id, { replyTo: withdrawn(replyTo!) }).catch(() => {});

/** A message has been deleted, be it here or not: the newest answers forget its words now, older ones when they are loaded. */
export async function withdrawQuotes(app: App, chatId: ChatId, deleted: Pick<Message, 'id' | 'senderId'>): Promise<void> {
  if (!app.chats.has(chatId)) return;
  const loaded = await app.openChat(chatId).catch(() => []);
  for (const answer of loaded.filter(message => quotes(message, deleted))) await withdraw(app, answer);
}

/** Takes the words of deleted messages out of answers that are about to join the loaded ones. */
export async function checkQuotes(app: App, entering: readonly Message[]): Promise<void> {
  const answers = entering.filter(({ replyTo }) => replyTo && !replyTo.isDeleted);
  const known = new Map(entering.map(message => [message.id, message]));
  const elsewhere = new Set(answers.map(({ replyTo }) => replyTo!.id).filter(id => !known.has(id)));
  const stored = elsewhere.size ? await db.getMany(STORES.MESSAGES, [...elsewhere]) : [];
  for (const message of stored) if (message) known.set(message.id, message);
  for (const answer of answers) {
    const quoted = known.get(answer.replyTo!.id);
    if (!quoted?.deleted || !quotes(answer, quoted)) continue;
    void withdraw(app, answer);
    answer.replyTo = withdrawn(answer.replyTo!);
  }
}
