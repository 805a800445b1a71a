// What several screens do to the account; they end it here only after asking.
import { t } from '../../i18n/first.ts';
import { confirmDialog, copyAndTell } from '../kit/dom.ts';
import { silenceDevice } from './notices.ts';
import type { Ui } from './ui.ts';

async function endSession({ app }: Ui, title: string, message: string, end: () => Promise<unknown>): Promise<void> {
  if (!(await confirmDialog({ title, message, confirmLabel: title, danger: true }))) return;
  await silenceDevice(app); // while the server still knows who asks
  await end();
  location.reload();
}

/** Signs out after asking. */
export function logout(ui: Ui): Promise<void> {
  const message = 'Vos messages restent stockés localement ; vous devrez restaurer votre sauvegarde pour vous reconnecter.';
  return endSession(ui, t('settings.logout'), message, () => ui.app.logout());
}

/** Erases everything here after asking. */
export function wipeAll(ui: Ui): Promise<void> {
  const message = 'Toutes vos conversations, contacts et clés seront définitivement supprimés de cet appareil.';
  return endSession(ui, t('settings.wipe'), message, () => ui.app.wipeAll());
}

/** Copies the own id. */
export function copyMyId(ui: Ui): Promise<void> {
  return copyAndTell(ui.app.me!.id);
}
