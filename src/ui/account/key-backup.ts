import { t } from '../../i18n/index.ts';
import { downloadBlob, el, openModal, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const PASSWORD_MIN = 8;

/** Saves the account's keys as a file that the password opens. */
export function openBackupModal({ app }: Ui): void {
  const password = el('input', { type: 'password', placeholder: 'Au moins 8 caractères', autocomplete: 'new-password' });
  let isSealing = false;
  const download = async () => {
    if (isSealing) return false;
    if (password.value.length < PASSWORD_MIN) {
      toast(t('toast.needPassword'), 'error');
      password.focus();
      return false;
    }
    isSealing = true;
    const backup = await app.exportBackup(password.value).finally(() => {
      isSealing = false;
    });
    const file = new Blob([JSON.stringify(backup, null, 2)], { type: 'application/json' });
    downloadBlob(file, `kelvo-${app.me!.id}.kelvo.json`);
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
      el('label', { className: 'field' }, el('span', { className: 'field__label', text: 'Mot de passe' }), password),
    ),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: t('settings.export'), className: 'btn--primary', onClick: download },
    ],
  });
  password.focus();
}
