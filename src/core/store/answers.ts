/**
 * Answers stand in their thread while this device has the message that began it, and shows it. Otherwise nobody would find them there:
 * they stand in the conversation, and `lostThread` remembers where they belong.
 */
import { messageExpire } from '../extras/status-rule.ts';
import { db, STORES } from '../transport/db.ts';
import type { Message } from './types.ts';

/** The message that a message answers in a thread, be it here or not. */
export const threadOf = (message: Message | undefined) => message?.threadId || message?.lostThread || '';

function moveTo(answer: Message, threadId: string | null): void {
  const lost = threadOf(answer);
  answer.threadId = threadId;
  if (threadId) delete answer.lostThread;
  else answer.lostThread = lost;
}

/** The thread that an answer names to others: they may have the message which the first one here has lost. */
export const sharedThread = async (threadId: string): Promise<string> =>
  threadOf(await db.get(STORES.MESSAGES, threadId)) || threadId;

/** Gives messages that are about to join the loaded ones their place. */
export async function placeAnswers(entering: readonly Message[], loaded: readonly Message[] = []): Promise<void> {
  const answers = entering.filter(threadOf);
  if (!answers.length) return;
  const read = async (messages: readonly Message[]) => {
    const ids = new Set(messages.map(threadOf).filter(Boolean));
    const stored = ids.size ? await db.getMany(STORES.MESSAGES, [...ids]) : [];
    return stored.filter(message => message !== undefined);
  };
  const answered = await read(answers);
  const above = await read(answered);
  const known = new Map([...above, ...answered, ...entering].map(message => [message.id, message]));
  const find = (id: string) => {
    const found = id ? (loaded.findLast(message => message.id === id) ?? known.get(id)) : undefined;
    return messageExpire(found) ? undefined : found;
  };
  for (const answer of answers) {
    const target = find(threadOf(answer));
    const first = find(threadOf(target)) ?? target; // who answers an answer may not have what that one answers
    moveTo(answer, first && first !== answer && first.chatId === answer.chatId ? first.id : null);
  }
}

/** Gives loaded answers back to the thread of a message that comes after them, with the answers that they got meanwhile. */
export function joinThread(loaded: readonly Message[], first: Message): void {
  const back = new Set(loaded.filter(answer => answer.lostThread === first.id && answer !== first).map(({ id }) => id));
  if (!back.size) return;
  for (const answer of loaded) {
    if (answer !== first && (back.has(answer.id) || back.has(answer.threadId ?? ''))) moveTo(answer, first.threadId || first.id);
  }
}

/** Brings the loaded answers to messages that are gone into the conversation. */
export function leaveThreads(loaded: readonly Message[], gone: ReadonlySet<string>): void {
  for (const answer of loaded) if (answer.threadId && gone.has(answer.threadId)) moveTo(answer, null);
}

/** The same for loaded answers to statuses that have ended: those are on the disk until the next sweep, and shown no more. */
export function leaveEnded(loaded: readonly Message[]): void {
  const ended = loaded.filter(message => messageExpire(message));
  if (ended.length) leaveThreads(loaded, new Set(ended.map(({ id }) => id)));
}
