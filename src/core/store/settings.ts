import { appareil } from '../native/device.ts';
import { db } from '../transport/db.ts';
import type { App } from './store.ts';
import type { Account, Settings } from './types.ts';

const PURGE_INTERVAL = 60_000;

export const DEFAULT_SETTINGS: Settings = {
  theme: 'system',
  language: 'fr',
  notifications: true,
  sounds: true,
  sendOnEnter: true,
  compact: false,
  readReceipts: true,
  typingIndicators: true,
  textScale: 'normal',
  chatBackground: 'none',
  albumsMedia: true,
  albumsFenetre: 2,
  albumsEntete: false,
  imagesHD: false,
  accent: 'vert',
  incomingCallScreen: 'banniere',
  dataSaver: 'auto',
};

/** Loads what this device keeps; resolves with the account, or null. */
export async function init(app: App): Promise<Account | null> {
  app.settings = { ...DEFAULT_SETTINGS, ...(await db.kvGet<Partial<Settings>>('settings')) };
  app._surveillerEconomie();
  // Without it the server lists this device under no name; nothing else is lost.
  app.device = await appareil().catch(() => null);
  app.pendingInviteCode = (await db.kvGet<string>('inviteCode')) || '';
  app.mailboxSeq = Number(await db.kvGet('mailboxSeq')) || 0;
  const account = await db.kvGet<Account>('identity');
  if (account?.id) {
    app.me = account;
    app.token = await db.kvGet<string>('token');
    app.status = 'idle';
  } else {
    app.status = 'unauthenticated';
  }
  await app._loadContacts();
  await app._loadChats();
  // What could not be deleted now is met again by the next purge.
  const purge = () => app._purgerEphemeres().catch(() => {});
  await purge();
  app._minuteurEphemeres ??= setInterval(purge, PURGE_INTERVAL);
  app._announce('state');
  return app.me;
}

/** Merges a partial record into the settings, writes it and emits `settings`. */
export async function saveSettings(app: App, patch: Partial<Settings>): Promise<void> {
  app.settings = { ...app.settings, ...patch };
  await db.kvSet('settings', app.settings);
  app._announce('settings', app.settings);
  if ('dataSaver' in patch) app._majEconomie();
}
