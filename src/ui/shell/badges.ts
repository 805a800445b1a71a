import type { Ui } from './ui.ts';

/** Redraws the unread and request counts. */
export function renderBadges(ui: Ui): void {
  throw new Error('renderBadges: under construction');
}

/** Redraws the connection line. */
export function renderConn(ui: Ui): void {
  throw new Error('renderConn: under construction');
}

/** Asks whether the server has a newer build. */
export function recheckServerBuild(ui: Ui): Promise<void> {
  throw new Error('recheckServerBuild: under construction');
}
