/** Keeps the memory of this page current with what the browser's other pages write into the database. */
import { db, STORES } from '../transport/db.ts';
import { type Change, onOtherPages, settled } from '../transport/pages.ts';
import { renouveler, reprendreMessage } from './messages.ts';
import { Queues } from './queues.ts';
import { isSeen } from './receive-message.ts';
import { DEFAULT_SETTINGS } from './settings.ts';
import type { App } from './store.ts';

export function suivreLesPages(app: App): void {
  const lectures = new Queues();
  onOtherPages(changes => {
    for (const change of changes) {
      if (change.chatId && !app.messages.has(change.chatId)) continue;
      lectures
        .inOrder(`${change.store} ${change.key}`, () => reprendre(app, change))
        .catch(error => console.warn('[kelvo] changement d’une autre page non repris', change.key, error));
    }
  });
}

async function reprendre(app: App, change: Change): Promise<void> {
  const { store, key, chatId } = change;
  if (store === STORES.KV) return reprendreValeur(app, key, await settled(change, () => db.kvGet(key)));
  if (store === STORES.MESSAGES) {
    return reprendreMessage(app, chatId!, key, await settled(change, () => db.get(STORES.MESSAGES, key)));
  }
  if (store === STORES.CONTACTS) {
    actualiser(app.contacts, key, await settled(change, () => db.get(STORES.CONTACTS, key)));
    if (!app.contacts.has(key)) app.peers?.close(key);
    return app._announce('contacts');
  }
  const stored = await settled(change, () => db.get(STORES.CHATS, key));
  actualiser(app.chats, key, stored);
  if (!stored) {
    app.messages.delete(key);
    return app._announce('chats', { chatId: key, supprime: true });
  }
  // The other page does not know that it is being read here.
  if (stored.unread && isSeen(app, key)) return app.markRead(key);
  app._announce('chats', { chatId: key });
}

function actualiser<T extends object>(records: Map<string, T>, key: string, stored: T | undefined): void {
  const held = records.get(key);
  if (!stored) records.delete(key);
  else if (held) renouveler(held, stored);
  else records.set(key, stored);
}

function reprendreValeur(app: App, key: string, value: any): void {
  if (key === 'settings') {
    app.settings = { ...DEFAULT_SETTINGS, ...value };
    app._announce('settings', app.settings);
  } else if (value?.id !== app.me?.id) {
    location.reload(); // signed out, or into another account
  } else if (app.me) {
    Object.assign(app.me, value);
    app._announce('profile');
  }
}
