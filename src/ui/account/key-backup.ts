import type { App } from '../../core/store/store.ts';
import { t } from '../../i18n/index.ts';
import { downloadBlob, el, openModal, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const PASSWORD_MIN = 8;

/** The password that is to protect the keys; null once the person has been told that it is too short. */
export function chosenPassword(field: HTMLInputElement): string | null {
  if (field.value.length >= PASSWORD_MIN) return field.value;
  toast(t('toast.needPassword'), 'error');
  field.focus();
  return null;
}

/** Saves the account's keys as a file that the password opens. */
export async function saveKeyFile(app: App, password: string): Promise<void> {
  const backup = await app.exportBackup(password);
  const file = new Blob([JSON.stringify(backup, null, 2)], { type: 'application/json' });
  downloadBlob(file, `kelvo-${app.me!.id}.kelvo.json`);
}

/** Asks for the password of a key file and saves it. */
export function openBackupModal({ app }: Ui): void {
  const field = el('input', { type: 'password', placeholder: 'Au moins 8 caractères', autocomplete: 'new-password' });
  let isSealing = false;
  const download = async () => {
    const password = isSealing ? null : chosenPassword(field);
    if (password === null) return false;
    isSealing = true;
    await saveKeyFile(app, password).finally(() => {
      isSealing = false;
    });
    toast(t('toast.backupDownloaded'), 'success');
    return true;
  };
  openModal({
    title: t('settings.export'),
    body: el(
      'div',
      { className: 'dialog-form' },
      el('p', {
        text: 'Votre sauvegarde contient vos clés privées, chiffrées par ce mot de passe. Sans elle, votre compte ne peut pas être restauré sur un autre appareil.',
      }),
      el('label', { className: 'field' }, el('span', { className: 'field__label', text: 'Mot de passe' }), field),
    ),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: t('settings.export'), className: 'btn--primary', onClick: download },
    ],
  });
  field.focus();
}
