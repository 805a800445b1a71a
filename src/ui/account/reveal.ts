import type { Account } from '../../core/store/types.ts';
import { newRecoveryCode } from '../../core/transport/crypto.ts';
import type { ApiError } from '../../core/transport/net.ts';
import { isUnanswered } from '../../core/transport/net-traffic.ts';
import { applyI18n, t } from '../../i18n/index.ts';
import { $, avatar, holdPage, toast } from '../kit/dom.ts';
import { context } from './context.ts';
import { chosenPassword, copyCode, saveKeyFile } from './key-backup.ts';
import { errorText, whileBusy } from './operation.ts';

/** Shows a new account its id and the two ways to keep its keys, in place of the forms. */
export function revealIdentity(account: Account): void {
  const picture = avatar(account, 'avatar--rail');
  picture.id = 'rail-avatar';
  $('#rail-avatar')?.replaceWith(picture);

  // Nothing brings this screen back: until Start there is no other way to go, for the page neither
  const release = holdPage();
  for (const id of ['onboarding-tabs', 'form-create', 'form-restore']) $(`#${id}`)!.classList.add('hidden');
  const reveal = $('#identity-reveal')!;
  $('#my-kelvo-id')!.textContent = account.id;
  reveal.classList.remove('hidden');
  $('#onboarding')!.scrollTop = 0;
  reveal.focus({ preventScroll: true });

  const wire = (id: string, press: () => unknown) => $(`#${id}`)!.addEventListener('click', press);
  wire('btn-copy-id', () => copy('my-kelvo-id'));
  wire('btn-copy-vault-code', () => copy('vault-code'));
  wire('btn-download-backup', download);
  wire('btn-save-vault', deposit);
  wire('btn-start', () => {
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

/** A code that the server may have taken although its answer was lost: the next deposit settles it. */
let unsettled = '';

async function deposit(): Promise<void> {
  const chosen = password();
  if (chosen === null) return;
  await whileBusy($<HTMLButtonElement>('#btn-save-vault')!, 'onboarding.vaultSaving', async () => {
    const recoveryCode = unsettled || newRecoveryCode();
    unsettled = '';
    try {
      await context.app.saveVault(chosen, { recoveryCode });
    } catch (error) {
      console.warn('[kelvo] dépôt du coffre impossible', error);
      toast(t('onboarding.errVault', { msg: errorText(error) }), 'error', 9000);
      if (!isUnanswered(error as ApiError)) return;
      unsettled = recoveryCode; // shown all the same: the one before it may open nothing any more
    }
    $('#vault-code')!.textContent = recoveryCode;
    const shown = $('#vault-reveal')!;
    $('p', shown)!.dataset.i18n = unsettled ? 'onboarding.vaultCodeUnsure' : 'onboarding.vaultCodeOnce';
    applyI18n(shown);
    shown.classList.remove('hidden');
    shown.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
    if (!unsettled) toast(t('toast.vaultSaved'), 'success', 8000);
  });
}
