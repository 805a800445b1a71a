/** The time that a member of a group waits between two messages. */
import type { ChatId } from '../../transport/protocol.ts';
import { isAhead } from '../clocks.ts';
import { refusal } from '../errors.ts';
import { kindRow } from '../mail/payloads.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';

export function secondesAvantEnvoi(app: App, chatId: ChatId): number {
  const { state, permissions } = app.chats.get(chatId) ?? {};
  const self = app.me!.id;
  const pause = Number(permissions?.slowModeSeconds) || 0;
  if (!state || pause <= 0 || state.owner === self || state.roles[self] === 'admin') return 0;
  const last = lastOwn(app, chatId);
  return last ? Math.max(0, Math.ceil((pause * 1000 - (Date.now() - last.ts)) / 1000)) : 0;
}

/** The last message with which the user has spoken: votes, other answers and the entries of calls are none. */
const lastOwn = (app: App, chatId: ChatId) =>
  app
    .messagesOf(chatId)
    .findLast(
      ({ senderId, kind, deleted, ts }) =>
        senderId === app.me!.id && kind !== 'system' && kind !== 'call' && !deleted && !kindRow(kind).answers && !isAhead(ts),
    );

/** The pieces of one album count as one message. */
export function _verifierModeLent(app: App, chat: Chat, groupe: string | null = null): void {
  if (groupe && lastOwn(app, chat.id)?.attachment?.groupe === groupe) return;
  const retryAfter = app.secondesAvantEnvoi(chat.id);
  if (retryAfter > 0) throw Object.assign(refusal('slow_mode', 'mode_lent'), { retryAfter });
}
