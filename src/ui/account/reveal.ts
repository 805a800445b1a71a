/*
 * Swaps the forms of the entry screen for the new account's id, then offers to keep the keys as a
 * file or as a vault deposit until Start boots the app. Both ways read the same password field and
 * stop when chosenPassword gives null. The page is held from the moment the forms go until Start
 * releases it, and Start does not ask whether a key was kept.
 */
import type { Account } from '../../core/store/types.ts';
import { applyI18n, t } from '../../i18n/index.ts';
import { $, avatar, holdPage, toast } from '../kit/dom.ts';
import { context } from './context.ts';
import { chosenPassword, copyCode, saveKeyFile, vaultDeposits } from './key-backup.ts';
import { errorText, whileBusy } from './operation.ts';

/** Shows a new account its id and the two ways to keep its keys, in place of the forms. */
export function revealIdentity(account: Account): void {
  const picture = avatar(account, 'avatar--rail');
  picture.id = 'rail-avatar';
  // The new picture already bears the id of the one it replaces, so later lookups still find it.
  $('#rail-avatar')?.replaceWith(picture);

  // Nothing brings this screen back: until Start there is no other way to go, for the page neither
  const release = holdPage();
  for (const id of ['onboarding-tabs', 'form-create', 'form-restore']) $(`#${id}`)!.classList.add('hidden');
  const reveal = $('#identity-reveal')!;
  $('#my-kelvo-id')!.textContent = account.id;
  reveal.classList.remove('hidden');
  $('#onboarding')!.scrollTop = 0;
  // Focus moves to the revealed part without undoing the scroll to the top made just before.
  reveal.focus({ preventScroll: true });

  const wire = (id: string, press: () => unknown) => $(`#${id}`)!.addEventListener('click', press);
  wire('btn-copy-id', () => copy('my-kelvo-id'));
  wire('btn-copy-vault-code', () => copy('vault-code'));
  wire('btn-download-backup', download);
  wire('btn-save-vault', deposit);
  wire('btn-start', () => {
    // Disabled first, so that a second press cannot boot twice.
    $<HTMLButtonElement>('#btn-start')!.disabled = true;
    release();
    void context.boot();
  });
}

const copy = (id: string) => copyCode($(`#${id}`)!.textContent);

/** Of both ways. */
const password = () => chosenPassword($<HTMLInputElement>('#backup-password')!);

async function download(): Promise<void> {
  const chosen = password();
  if (chosen === null) return;
  await saveKeyFile(context.app, chosen);
  toast(t('toast.backupDownloaded'), 'success', 6000);
}

const saveVault = vaultDeposits((recoveryCode, isSure) => {
  $('#vault-code')!.textContent = recoveryCode;
  const shown = $('#vault-reveal')!;
  // The key must be set before applyI18n, which turns it into the text shown once the block
  // appears.
  $('p', shown)!.dataset.i18n = isSure ? 'onboarding.vaultCodeOnce' : 'onboarding.vaultCodeUnsure';
  applyI18n(shown);
  shown.classList.remove('hidden');
  shown.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
});

async function deposit(): Promise<void> {
  const chosen = password();
  if (chosen === null) return;
  // The password is settled before the button goes busy, and a failure is caught inside, so it
  // ends as a message.
  await whileBusy($<HTMLButtonElement>('#btn-save-vault')!, 'onboarding.vaultSaving', async () => {
    try {
      await saveVault(context.app, chosen, true);
      toast(t('toast.vaultSaved'), 'success', 8000);
    } catch (error) {
      console.warn('[kelvo] dépôt du coffre impossible', error);
      toast(t('onboarding.errVault', { msg: errorText(error) }), 'error', 9000);
    }
  });
}
