import { messageExpire, STATUT_DUREE_DEFAUT, STATUT_MARGE } from '../../extras/status-rule.ts';
import { db, STORES } from '../../transport/db.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { leaveThreads } from '../answers.ts';
import { keepChat } from '../chats.ts';
import { readHistory } from '../history.ts';
import { isNews } from '../mail/payloads.ts';
import { previewOf } from '../messages.ts';
import type { App } from '../store.ts';
import type { Message } from '../types.ts';

/** When statuses were last looked through, in the key-value store. */
const SWEPT = 'statutsPurges';
/** Between two pages the database is free: a busy week is a long reading, and a conversation opened meanwhile does not wait for it. */
const PAUSE = 100;

/** The last sweep of the page before: what came in while none ran may be older than any status lives. */
const before = new WeakMap<App, number>();

export async function purgerStatutsExpires(app: App, maintenant = Date.now()): Promise<number> {
  let deleted = 0;
  const unread = new UnreadCounts(app);
  try {
    if (!before.has(app)) before.set(app, Number(await db.kvGet(SWEPT)) || maintenant);
    const since = Math.min(maintenant, before.get(app)!) - STATUT_DUREE_DEFAUT - STATUT_MARGE;
    await readHistory(null, async page => {
      for (const message of page) {
        const isUnread = unread.pass(message);
        if (message.ts < since || !messageExpire(message, maintenant) || !(await forget(app, message))) continue;
        deleted += 1;
        if (isUnread) unread.lower(message);
      }
      if (page.at(-1)!.ts < since) return false;
      return new Promise(resolve => setTimeout(resolve, PAUSE));
    });
    await renewPreviews(app, maintenant);
  } catch (error) {
    console.warn('[kelvo] statuts expirés illisibles', error); // the next sweep reads them again
    return deleted;
  }
  await db.kvSet(SWEPT, maintenant).catch(() => {}); // the next page then looks further back
  return deleted;
}

/** Deletes a status; says whether it is gone from the disk. */
async function forget(app: App, { id, chatId }: Message): Promise<boolean> {
  const list = app.messagesOf(chatId);
  const at = list.findLastIndex(message => message.id === id);
  if (at >= 0) list.splice(at, 1);
  try {
    await db.del(STORES.MESSAGES, id);
    leaveThreads(list, new Set([id]));
    return true;
  } catch (error) {
    console.warn('[kelvo] statut expiré non supprimé', id, error); // the next sweep meets it again
    return false;
  }
}

/** Tells which messages of a reading from the newest on are unread: the first ones of each conversation, as many as it counts. */
class UnreadCounts {
  private readonly app: App;
  /** What each conversation counted when the reading began, and how many of its messages have passed. */
  private readonly counts: Map<ChatId, { unread: number; passed: number }>;

  constructor(app: App) {
    this.app = app;
    this.counts = new Map(Array.from(app.chats.values(), ({ id, unread }) => [id, { unread, passed: 0 }]));
  }

  pass(message: Message): boolean {
    const count = this.counts.get(message.chatId);
    return !!count && isNews(this.app, message) && count.passed++ < count.unread;
  }

  /** One that is deleted counts no more, unless the conversation was read meanwhile. */
  lower({ chatId }: Message): void {
    const chat = this.app.chats.get(chatId);
    const count = this.counts.get(chatId)!;
    if (!chat || chat.unread < count.unread) return;
    chat.unread -= 1;
    count.unread -= 1;
    count.passed -= 1;
    void keepChat(this.app, chat);
  }
}

/** No conversation's record keeps the words of a status that has expired. */
async function renewPreviews(app: App, maintenant: number): Promise<void> {
  for (const chat of app.chats.values()) {
    if (!messageExpire(chat.lastMessage, maintenant)) continue;
    const [last] = await db.lastMessages(chat.id, 1);
    if (app.chats.get(chat.id) !== chat || !messageExpire(chat.lastMessage, maintenant)) continue; // a new message has renewed it
    chat.lastMessage = last ? previewOf(last) : null;
    if (!last) chat.unread = 0;
    await keepChat(app, chat);
    app._announce('messages-purges', { chatId: chat.id, n: 1 });
  }
}
