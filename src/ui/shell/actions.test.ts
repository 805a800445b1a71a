/*
 * Checks when `notify` shows a notification, under which tag, and what remains of it if the
 * application gets locked meanwhile. The first test records what is passed to a replaced
 * `Notification` constructor; the second goes through a replaced service worker registration.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { App } from '../../core/store/store.ts';
import { notify } from './actions.ts';
import type { Ui } from './ui.ts';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('notifications of one conversation replace each other, and none comes to who is looking', async () => {
  const app = new App();
  const ui = { app } as Ui;
  const shown: [string, NotificationOptions][] = [];
  // `notify` reads the static `permission` before it constructs anything; 'granted' spares it the
  // request.
  class Shown {
    static permission = 'granted';
    constructor(title: string, options: NotificationOptions) {
      shown.push([title, options]);
    }
  }
  vi.stubGlobal('Notification', Shown);
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  await notify(ui, 'Bo', 'Salut', null, { chatId: 'dm_Bo' });
  expect(shown).toEqual([]);
  focus.mockReturnValue(false);
  await notify(ui, 'Bo', 'Salut', null, { chatId: 'dm_Bo' });
  await notify(ui, 'Demande de contact', 'Cléo');
  // A conversation gives its id to the tag; without one the title does, and `chatId` becomes null.
  expect(shown.map(([, { tag, data }]) => [tag, data.chatId])).toEqual([
    ['kelvo-chat-dm_Bo', 'dm_Bo'],
    ['kelvo-Demande de contact', null],
  ]);
  app.settings.notifications = false;
  await notify(ui, 'Bo', 'Salut');
  expect(shown).toHaveLength(2);
});

test('a notification on its way when the application is locked names nobody either', async () => {
  const ui = { app: new App() } as Ui;
  const shown = new Map<string, object>();
  const worker = {
    active: true,
    getNotifications: async () => [...shown.values()],
    showNotification: async (title: string, options: NotificationOptions) => {
      // Locks after `notify` has read the lock state and chosen the plain text, which is the
      // moment under test.
      ui.app.isLocked = true;
      // Keyed by tag, as in the platform: a second notification with the same tag takes the place
      // of the first.
      shown.set(options.tag!, { title, ...options });
    },
  };
  vi.stubGlobal('Notification', { permission: 'granted' });
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  vi.spyOn(navigator.serviceWorker, 'getRegistration').mockResolvedValue(worker as never);
  await notify(ui, 'Bo', 'Salut', null, { chatId: 'dm_Bo' });
  expect([...shown.values()]).toEqual([expect.objectContaining({ title: 'Kelva', body: 'Nouveau message chiffré' })]);
});
