/** Sends messages again: those that failed, when the user asks, and those whose sending ended with the former page. */
import { db, STORES } from '../../transport/db.ts';
import { type ChatId, INLINE_ATTACHMENT_MAX, KIND } from '../../transport/protocol.ts';
import { sharedThread } from '../answers.ts';
import { directSendings, forgetDirect, isBeingSent, sendStoredFile } from '../files/attachments.ts';
import { findMessage } from '../messages.ts';
import { isOverWith } from '../people/contact-requests.ts';
import type { App } from '../store.ts';
import type { Message, MessageBody } from '../types.ts';
import { adoptHeritage, allWaiting, endForgotten, planFlush, waitsForAll } from './waiting.ts';

/** How far back a new page looks for messages whose sending ended with the former page. */
const INTERRUPTED_SCANNED = 1000;

export async function retryMessage(app: App, chatId: ChatId, msgId: string): Promise<void> {
  const message = await findMessage(app, chatId, msgId);
  if (message?.state === 'failed' && message.chatId === chatId) await sendAgain(app, message);
}

/** Sends what the former page had stored but not handed over when it was closed. Once for each page, but for what has to wait. */
export async function resumeInterrupted(app: App): Promise<void> {
  const mail = app._mail;
  if (mail.interruptedResumed) return;
  mail.interruptedResumed = true;
  await resume(app);
}

/** Sends what another page of the browser still had to send when it was closed: the next one may open much later. */
export async function takeOver(app: App): Promise<void> {
  if (!app.me) return;
  const mail = app._mail;
  await mail.heritage?.catch(() => {});
  mail.heritage = null;
  await adoptHeritage(app).catch(() => {}); // the flush tries it again
  mail.interruptedResumed = false;
  await app._flushOutbox();
}

async function resume(app: App): Promise<void> {
  // No date tells: an answer is dated after its question, whose author's clock may be ahead
  const isLeft = ({ id }: Message) => !app._mail.begun.has(id);
  const interrupted = new Map<string, Message>();
  const queued: Message[] = [];
  const add = (message: Message) => {
    if (message.senderId === app.me?.id && isLeft(message)) interrupted.set(message.id, message);
  };
  await db.openCursorReverse(STORES.MESSAGES, 'ts', null, INTERRUPTED_SCANNED, message => {
    if (message.state === 'sending') add(message);
    else if (message.state === 'queued' && message.senderId === app.me?.id && isLeft(message)) queued.push(message);
  });
  const ids = await directSendings();
  for (const [index, message] of (await db.getMany(STORES.MESSAGES, ids)).entries()) {
    if (message && !message.deleted) add(message);
    else await forgetDirect(ids[index]!);
  }
  for (const message of [...interrupted.values()].sort((a, b) => a.ts - b.ts)) {
    if (message.attachment && !(await isFileLeft(message.id))) continue;
    const chat = app.chats.get(message.chatId);
    if (chat && (await isOverWith(app, chat))) {
      await app._patchMessage(chat.id, message.id, { state: 'failed' }).catch(() => {}); // the next page does
      await forgetDirect(message.id);
      continue;
    }
    if (chat?.type === 'group' && app._groups.awaitsNews(chat)) {
      app._mail.interruptedResumed = false;
      planFlush(app);
      continue;
    }
    const isWhole = (message.attachment?.size ?? 0) <= INLINE_ATTACHMENT_MAX; // a larger file follows its message
    const resumed =
      isWhole && waitsForAll(app, message)
        ? app._patchMessage(message.chatId, message.id, { state: 'queued' })
        : sendAgain(app, message);
    await resumed.catch(error => console.warn('[kelvo] envoi non repris', message.id, error)); // the next page does
  }
  await endClocks(app, queued).catch(() => {}); // the same here
}

/** Former versions gave up what waited without a word. Their entries do not all say which message they are about. */
async function endClocks(app: App, queued: readonly Message[]): Promise<void> {
  if (!queued.length) return;
  const unnamed = new Set((await allWaiting(app)).filter(({ refId }) => !refId).map(({ chatId }) => chatId));
  for (const { id, chatId } of queued) if (!unnamed.has(chatId)) await endForgotten(app, id);
}

/** Whether nobody sends this file now, nor has done so since it was found left behind. */
async function isFileLeft(msgId: string): Promise<boolean> {
  if (await isBeingSent(msgId)) return false;
  return (await db.get(STORES.MESSAGES, msgId))?.state === 'sending' || (await directSendings()).includes(msgId);
}

async function sendAgain(app: App, message: Message): Promise<void> {
  const chat = app.chats.get(message.chatId);
  if (!chat || message.deleted || message.senderId !== app.me?.id) return;
  if (message.state === 'failed') await app._patchMessage(chat.id, message.id, { state: 'sending' });
  if (message.attachment) await sendStoredFile(app, chat, message, message.kind === KIND.DEVOIR_RENDU);
  else await app._dispatchMessage(chat, message, await bodyOf(message));
}

/** The body that a stored message without a file was sent with. */
async function bodyOf(message: Message): Promise<MessageBody> {
  const { id: msgId, mentions, threadId, lostThread, ...record } = message;
  const thread = threadId || lostThread;
  const { chatId, senderId, ts, state, hasLeft, outgoing, via, reactions, receipts, ...rest } = record;
  const { system, deleted, editedAt, readByMe, call, attachment, ...content } = rest;
  return { ...content, msgId, ...(mentions?.length && { mentions }), ...(thread && { threadId: await sharedThread(thread) }) };
}
