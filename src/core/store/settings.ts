/*
 * Holds the default settings and saves partial changes: memory first, then the stored record, then
 * the events.
 */
import { db } from '../transport/db.ts';
import type { App } from './store.ts';
import type { Settings } from './types.ts';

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

export async function saveSettings(app: App, patch: Partial<Settings>): Promise<void> {
  // Replaced before the first await, so callers read the new value at once; if the write fails, it
  // stays and nothing is announced.
  app.settings = { ...app.settings, ...patch };
  // Another page of the browser may just have changed others
  await db.kvChange('settings', app.settings, stored => ({ ...stored, ...patch }));
  app._announce('settings', app.settings);
  // The key's presence counts, not whether its value differs.
  if ('dataSaver' in patch) app._majEconomie();
}
