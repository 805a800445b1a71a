/** Keeps the memory of this page current with what the browser's other pages write into the database. */
import { db, STORES } from '../transport/db.ts';
import { type Change, onOtherPages, onPageGone, settled } from '../transport/pages.ts';
import { placeAnswers } from './answers.ts';
import { readChat } from './chat-records.ts';
import { DELETED_GROUPS, keepChatSoon } from './chats.ts';
import { isAhead } from './clocks.ts';
import { previewOf, renew, rows, takeUpMessage } from './messages.ts';
import { Queues } from './queues.ts';
import { DEFAULT_SETTINGS } from './settings.ts';
import { isSeen } from './sight.ts';
import type { App } from './store.ts';

/** What changes while this page still loads is read after it: the loading may have passed it already. */
export function followPages(app: App, loading: Promise<void>): void {
  const readings = new Queues();
  const read = (subject: string, work: () => Promise<void>) =>
    readings
      .inOrder(subject, work)
      .catch(error => console.warn('[kelvo] changement d’une autre page non repris', subject, error));
  onOtherPages(async changes => {
    await loading;
    const messages = changes.filter(({ chatId }) => chatId);
    if (messages.length) void read(STORES.MESSAGES, () => takeUpMessages(app, messages));
    for (const change of changes) {
      if (change.store !== STORES.MESSAGES) void read(`${change.store} ${change.key}`, () => takeUp(app, change));
    }
  });
  void onPageGone(async () => {
    await loading;
    await app._takeOver().catch(error => console.warn('[kelvo] envois d’une page fermée non repris', error));
  });
}

/** Together: an import or a deletion brings thousands, and the other page waits for the database while this one reads. */
async function takeUpMessages(app: App, all: Change[]): Promise<void> {
  // What is being loaded may have been read before the change
  await Promise.all([...new Set(all.map(({ chatId }) => chatId!))].map(chatId => rows.inOrder(chatId, async () => {})));
  const changes = all.filter(({ chatId }) => app.messages.has(chatId!));
  if (!changes.length) return;
  const ids = changes.map(({ key }) => key);
  const stored = await settled(changes, async () => {
    const messages = await db.getMany(STORES.MESSAGES, ids);
    await placeAnswers(messages.filter(message => message !== undefined));
    return messages;
  });
  for (const [index, { chatId, key }] of changes.entries()) takeUpMessage(app, chatId!, key, stored[index]);
}

async function takeUp(app: App, change: Change): Promise<void> {
  const { store, key } = change;
  if (store === STORES.KV) return takeUpValue(app, key, await settled([change], () => db.kvGet(key)));
  if (store === STORES.CONTACTS) {
    const stored = await settled([change], () => db.get(STORES.CONTACTS, key));
    // The other page is removing him. Whom a former one has begun to remove is in doubt
    if (stored?.ended && !stored.doubt) Object.assign(stored, { added: false, incomingRequest: false, outgoingRequest: false });
    refresh(app.contacts, key, stored);
    if (!app.contacts.has(key)) app.peers?.close(key);
    return app._announce('contacts');
  }
  // Not while it is being deleted here: its record goes last
  const stored = await rows.inOrder(key, async () => {
    const stored = await settled([change], () => readChat(key));
    refresh(app.chats, key, stored);
    if (stored) await renewPreview(app, key);
    return stored;
  });
  if (!stored) {
    app.messages.delete(key);
    return app._announce('chats', { chatId: key, supprime: true });
  }
  // The other page does not know that it is being read here.
  if (stored.unread && isSeen(app, key)) return app.markRead(key);
  app._announce('chats', { chatId: key });
}

/** Another page may have written the conversation before it heard of the last message. */
async function renewPreview(app: App, chatId: string): Promise<void> {
  const last = app.messagesOf(chatId).findLast(({ system, ts }) => !system && !isAhead(ts));
  const isMissed = () => !!last && last.ts > (app.chats.get(chatId)?.lastMessage?.ts ?? 0);
  if (!isMissed() || !(await db.get(STORES.MESSAGES, last!.id)) || !isMissed()) return; // its time may be over
  const chat = app.chats.get(chatId);
  if (!chat) return;
  chat.lastMessage = previewOf(last!);
  chat.updatedAt = Math.max(chat.updatedAt ?? 0, last!.ts);
  void keepChatSoon(app, chat);
}

function refresh<T extends object>(records: Map<string, T>, key: string, stored: T | undefined): void {
  const held = records.get(key);
  if (!stored) records.delete(key);
  else if (held) renew(held, stored);
  else records.set(key, stored);
}

function takeUpValue(app: App, key: string, value: any): void {
  if (key === 'settings') {
    app.settings = { ...DEFAULT_SETTINGS, ...value };
    app._announce('settings', app.settings);
  } else if (key === DELETED_GROUPS) {
    app._deletedGroups = value ?? new Map();
  } else if (value?.id !== app.me?.id) {
    location.reload(); // signed out, or into another account
  } else if (app.me) {
    Object.assign(app.me, value);
    app._announce('profile');
  }
}
