import type { Settings } from '../../core/store/types.ts';
import type { Langue } from '../../i18n/index.ts';
import type { Ui } from './ui.ts';

/** Saves a setting and applies it. */
export function setSetting<K extends keyof Settings>(ui: Ui, key: K, value: Settings[K]): Promise<void> {
  throw new Error('setSetting: under construction');
}

/** Turns push notifications on or off. */
export function setPush(ui: Ui, value: boolean): Promise<void> {
  throw new Error('setPush: under construction');
}

/** Changes the language. */
export function setLanguage(ui: Ui, code: Langue): void {
  throw new Error('setLanguage: under construction');
}

/** Changes to the other language. */
export function toggleLanguage(ui: Ui): void {
  throw new Error('toggleLanguage: under construction');
}

/** Goes to the next theme. */
export function cycleTheme(ui: Ui): void {
  throw new Error('cycleTheme: under construction');
}

/** Applies the theme. */
export function applyTheme(ui: Ui): void {
  throw new Error('applyTheme: under construction');
}

/** Applies the list density. */
export function applyDensity(ui: Ui): void {
  throw new Error('applyDensity: under construction');
}

/** Applies the size of message texts. */
export function applyTextScale(ui: Ui): void {
  throw new Error('applyTextScale: under construction');
}

/** Applies the conversation background. */
export function applyChatBackground(ui: Ui): void {
  throw new Error('applyChatBackground: under construction');
}

/** Applies the accent colour. */
export function applyAccent(ui: Ui): void {
  throw new Error('applyAccent: under construction');
}

/** Applies the list's width. */
export function applyListWidth(ui: Ui): void {
  throw new Error('applyListWidth: under construction');
}

/** Lets the user drag the list's width. */
export function bindListResizer(ui: Ui): void {
  throw new Error('bindListResizer: under construction');
}
