import type { App } from './store.ts';
import type { Account, Settings } from './types.ts';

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
export function init(_app: App): Promise<Account | null> {
  throw new Error('init: under construction');
}

/** Merges a partial record into the settings, writes it and emits `settings`. */
export function saveSettings(_app: App, _patch: Partial<Settings>): Promise<void> {
  throw new Error('saveSettings: under construction');
}
