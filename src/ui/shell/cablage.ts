import type { Ui } from './ui.ts';

/** Wires the fixed controls, the keyboard and the platform's signals. */
export function bind(_ui: Ui): void {
  throw new Error('bind: under construction');
}

/** Turns the store's events into redraws. */
export function bindApp(_ui: Ui): void {
  throw new Error('bindApp: under construction');
}
