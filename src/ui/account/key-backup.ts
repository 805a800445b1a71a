import { PASSWORD_MIN } from '../../core/store/people/vault.ts';
import type { App } from '../../core/store/store.ts';
import type { VaultInfo } from '../../core/store/types.ts';
import { newRecoveryCode } from '../../core/transport/crypto.ts';
import type { ApiError } from '../../core/transport/net.ts';
import { isUnanswered } from '../../core/transport/net-traffic.ts';
import { t } from '../../i18n/index.ts';
import { downloadBlob, el, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { errorText } from './operation.ts';
import { cancelling, openSecurityDialog, passwordField } from './security-dialog.ts';

/** The password that is to protect the keys; null once the person has been told that it is too short. */
export function chosenPassword(
  field: HTMLInputElement,
  tell: (text: string) => void = text => toast(text, 'error'),
): string | null {
  if (field.value.length >= PASSWORD_MIN) return field.value;
  tell(t('toast.needPassword'));
  field.focus();
  return null;
}

/** Saves the account's keys as a file that the password opens. */
export async function saveKeyFile(app: App, password: string): Promise<void> {
  const backup = await app.exportBackup(password);
  const file = new Blob([JSON.stringify(backup, null, 2)], { type: 'application/json' });
  downloadBlob(file, `kelvo-${app.me!.id}.kelvo.json`);
}

/**
 * Deposits the backup on the server, each time that it is called. `show` is given the recovery code to write down: none where the one
 * that the server knows goes on, and one that is not sure where its answer was lost.
 */
export function vaultDeposits(show: (recoveryCode: string, isSure: boolean) => void) {
  /** A code that the server may have taken although its answer was lost: the next deposit settles it. */
  let unsettled = '';
  return async (app: App, password: string, isNew: boolean): Promise<VaultInfo> => {
    const recoveryCode = unsettled || (isNew ? newRecoveryCode() : '');
    unsettled = '';
    let saved: VaultInfo;
    try {
      saved = await app.saveVault(password, { recoveryCode });
    } catch (error) {
      if (recoveryCode && isUnanswered(error as ApiError)) {
        unsettled = recoveryCode;
        show(recoveryCode, false); // the one on the person's paper may open nothing any more
      }
      throw error;
    }
    show(recoveryCode, true);
    return saved;
  };
}

/** Copies a code for the person, and leaves it nowhere in the page. */
export async function copyCode(code: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(code);
    toast(t('toast.copied'), 'success');
  } catch {
    toast(t('toast.copyFailed'), 'error');
  }
}

/** Asks for the password of a key file and saves it. */
export function openBackupModal({ app }: Ui): void {
  const { input, field } = passwordField('Mot de passe', {
    placeholder: 'Au moins 8 caractères',
    autocomplete: 'new-password',
  });
  const save = () => {
    const password = chosenPassword(input);
    if (password === null) return;
    return dialog.run(
      async () => {
        await saveKeyFile(app, password);
        toast(t('toast.backupDownloaded'), 'success');
        dialog.close();
      },
      error => t('settings.vaultFailed', { msg: errorText(error) }),
    );
  };
  const dialog = openSecurityDialog(
    t('settings.export'),
    line => [
      el('p', {
        text: 'Votre sauvegarde contient vos clés privées, chiffrées par ce mot de passe. Sans elle, votre compte ne peut pas être restauré sur un autre appareil.',
      }),
      field,
      line,
    ],
    [cancelling(), { label: t('settings.export'), className: 'btn--primary', keepOpen: true, onClick: save }],
  );
  input.focus();
}
