// The key backup that the server keeps without being able to open it.
import type { App } from '../../core/store/store.ts';
import type { VaultInfo } from '../../core/store/types.ts';
import type { ApiError } from '../../core/transport/net.ts';
import { t } from '../../i18n/index.ts';
import { confirmDialog, el, fmtBytes, fmtRelative, openModal } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { chosenPassword, copyCode, vaultDeposits } from './key-backup.ts';
import { errorText } from './operation.ts';
import { closing, openSecurityDialog, openWith, passwordField } from './security-dialog.ts';

/**
 * Serves the operations of the dialog and its first question alike, so a refusal reads the same in
 * the status line and in the state line.
 */
const failed = (error: unknown) => t('settings.vaultFailed', { msg: errorText(error) });

/** Opens the dialog that deposits the backup, renews its recovery code and deletes it. */
export const openVaultModal = ({ app }: Ui): Promise<void> =>
  openWith(
    () => app.vaultInfo(),
    answer => showVault(app, answer),
  );

/**
 * Builds the parts first and the dialog last: the closures name `dialog` before it is declared,
 * which holds because they run only after `openSecurityDialog` has returned. The answer may still
 * be under way when this is called; it is awaited at the end, through the dialog's own `run`.
 */
function showVault(app: App, answer: Promise<VaultInfo | null>): void {
  const title = t('settings.vault');
  /** The server has said that it keeps none. Until it has, a new code might replace the one on the user's paper. */
  let isEmpty = false;

  const state = el('p', { className: 'soft', role: 'status', text: '…' });
  const { input, field } = passwordField('Mot de passe de sauvegarde', {
    placeholder: 'Au moins 8 caractères',
    autocomplete: 'new-password',
  });
  const code = el('strong', { className: 'code-box__text', text: '—' });
  const copy = el('button', {
    type: 'button',
    className: 'btn',
    text: t('onboarding.copyId'),
    on: { click: () => copyCode(code.textContent) },
  });
  const codeLine = el('p', { role: 'status' });
  const codeShown = el(
    'div',
    { className: 'vault-save__code hidden' },
    codeLine,
    el('div', { className: 'code-box' }, code, copy),
  );

  // Besides the words it keeps `isEmpty` in step, and so decides whether the next deposit asks for
  // a new code. Call it after whatever changes what the server holds.
  const showState = (info: VaultInfo | null) => {
    isEmpty = !info;
    const saved = info && { date: fmtRelative(info.updatedAt), size: fmtBytes(info.size) };
    const words = info?.isFromRemoved ? 'settings.vaultFromRemoved' : 'settings.vaultSavedAt';
    state.textContent = saved ? t(words, saved) : t('settings.vaultNone');
  };
  // Without a recovery code the former one still holds, and a line of success is enough. With one,
  // the status line is emptied, since `codeLine` speaks from there on, above the code itself.
  const save = vaultDeposits((recoveryCode, isSure) => {
    if (!recoveryCode) return dialog.say(t('settings.vaultKept'), 'success');
    dialog.say('');
    codeLine.textContent = t(isSure ? 'settings.vaultCodeOnce' : 'settings.vaultCodeUnsure');
    code.textContent = recoveryCode;
    codeShown.classList.remove('hidden');
    // It is shown this once: not to somebody who has closed the dialog meanwhile
    if (!dialog.isOpen()) openModal({ title, body: codeShown, actions: [closing()] });
  });
  // True comes from the button that renews the code, false from the plain save. A null password
  // ends it before anything is sent; the reason has then been handed to the dialog's line.
  const deposit = (isNew: boolean) => {
    const password = chosenPassword(input, text => dialog.say(text, 'danger'));
    if (password === null) return;
    return dialog.run(async () => {
      dialog.say(t('onboarding.vaultSaving'));
      try {
        showState(await save(app, password, isNew || isEmpty));
      } catch (error) {
        // The plain deposit can be wrong about the server: `isEmpty` stays false when the first
        // question failed. The server then asks for a recovery hash, and the deposit is made once
        // more with a new code. Other errors go on to `run`, which words them.
        if ((error as ApiError).data?.error !== 'recovery_hash_required') throw error;
        showState(await save(app, password, true));
      }
    }, failed);
  };
  const remove = async () => {
    const action = t('settings.vaultDelete');
    const message = t('settings.vaultDeleteConfirm');
    if (!(await confirmDialog({ title: action, message, confirmLabel: action, danger: true }))) return;
    // The lines after `deleteVault` run only once it has succeeded, so a refusal leaves state,
    // code and button as they were. `showState(null)` makes the next save ask for a new code, and
    // the code on show is hidden with the backup it belonged to.
    await dialog.run(async () => {
      await app.deleteVault();
      showState(null);
      codeShown.classList.add('hidden');
      dialog.say(t('settings.vaultRemoved'), 'success');
      removal.remove();
    }, failed);
  };
  const removal = el('button', {
    type: 'button',
    className: 'btn vault-removal hidden',
    text: t('settings.vaultDelete'),
    on: { click: remove },
  });

  const dialog = openSecurityDialog(
    title,
    line => [
      el('p', {
        text: 'La même sauvegarde chiffrée que le fichier .kelvo.json, déposée sur le serveur — qui ne peut pas l’ouvrir. Le code de récupération est la seule chose qui permette de la retrouver depuis un appareil neuf : il ne s’affiche qu’une fois.',
      }),
      state,
      field,
      line,
      codeShown,
      removal,
    ],
    [
      closing(),
      { label: t('settings.vaultRotate'), keepOpen: true, onClick: () => deposit(true) },
      { label: t('settings.vaultSave'), className: 'btn--primary', keepOpen: true, onClick: () => deposit(false) },
    ],
  );
  // Going through `run` keeps both deposit buttons disabled until the answer is there, while the
  // closing one stays usable. A failure is caught here and written in the state line; `isEmpty` is
  // then still false, so a save does not ask for a new code of its own accord.
  void dialog.run(async () => {
    try {
      const info = await answer;
      showState(info);
      removal.classList.toggle('hidden', !info);
    } catch (error) {
      state.textContent = failed(error);
    }
  }, failed);
}
