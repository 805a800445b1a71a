// What the rows of the settings page do that asks or needs the server.
import type { App } from '../../core/store/store.ts';
import { t } from '../../i18n/index.ts';
import { DELETED } from '../account/operation.ts';
import { $, confirmDialog, download, promptDialog, toast } from '../kit/dom.ts';
import { silenceDevice } from '../shell/notices.ts';
import type { Ui } from '../shell/ui.ts';

const PERMISSIONS: Record<NotificationPermission, string> = {
  granted: 'settings.notif.granted',
  denied: 'settings.notif.denied',
  default: 'settings.notif.default',
};

export const permissionLabel = (permission: NotificationPermission) => t(PERMISSIONS[permission]);

/** Asks for the right to notify; a refusal can only be taken back in the browser's settings. */
export async function askPermission(row: HTMLElement): Promise<void> {
  if (Notification.permission === 'denied') {
    toast(t('toast.notifBlocked'));
    return;
  }
  const answer = await Notification.requestPermission();
  $('.settings-item__value', row)!.textContent = permissionLabel(answer);
  if (answer === 'granted') toast(t('toast.notifGranted'), 'success');
  else toast(t('toast.notifNotGranted'));
}

/** Whoever has no access any more reads that, and not the server's word for it. */
const reason = ({ accessEnded }: App, error: unknown): string =>
  accessEnded ? t(`${accessEnded}.body`) : (error as Error).message;

/** Ends the session of every other device after asking. */
export async function revokeOtherDevices({ app }: Ui): Promise<void> {
  const title = t('settings.revokeOtherDevices');
  const message = t('settings.revokeOtherDevicesConfirm');
  if (!(await confirmDialog({ title, message, confirmLabel: title }))) return;
  try {
    await app.revokeOtherDevices();
  } catch (error) {
    toast(reason(app, error) || t('settings.revokeFailed'), 'error');
  }
}

/** Deletes the account on the server and here, once its id has been typed and the warning confirmed. */
export async function deleteAccount({ app }: Ui): Promise<void> {
  const id = app.me?.id;
  if (!id) return;
  const title = t('settings.deleteAccount');
  const typed = await promptDialog({
    title,
    label: t('settings.deleteAccountPrompt', { id }),
    placeholder: id,
    confirmLabel: t('modal.confirm'),
  });
  if (typed === null) return;
  if (typed.trim().toUpperCase() !== id.toUpperCase()) {
    toast(t('settings.deleteAccountMismatch'), 'error');
    return;
  }
  const confirmed = await confirmDialog({
    title,
    message: t('settings.deleteAccountWarning'),
    confirmLabel: t('settings.deleteAccountConfirm'),
    danger: true,
  });
  if (!confirmed) return;
  try {
    await app.deleteAccount();
  } catch (error) {
    toast(reason(app, error) || t('settings.deleteAccountFailed'), 'error');
    return;
  }
  await silenceDevice(app);
  sessionStorage.setItem(DELETED, '1');
  location.reload();
}

const INSTALL_HINT = 7000;

export function downloadAndroidApp(): void {
  download('/download/kelvo.apk');
  toast(t('settings.androidAppHintOpen'), 'info', INSTALL_HINT);
}
