// Signing in on the entry screen with a passkey, which brings the keys along when its authenticator keeps a secret.
import { t } from '../../i18n/index.ts';
import { $, toast } from '../kit/dom.ts';
import { context } from './context.ts';
import { apresRestauration, errorText, OFFLINE, restoreHere, whileBusy } from './operation.ts';

const EXPLAINED = 12_000;

/** Offers the passkey where the browser has any. */
export function wirePasskeyLogin(): void {
  if (!context.app.passkeyDisponible()) return;
  for (const id of ['btn-passkey-login', 'passkey-note', 'passkey-or']) $(`#${id}`)!.classList.remove('hidden');
  const button = $<HTMLButtonElement>('#btn-passkey-login')!;
  button.addEventListener('click', () => whileBusy(button, 'onboarding.passkeyWorking', signIn));
}

async function signIn(): Promise<void> {
  const { app } = context;
  let isInstalled = false;
  try {
    const { payload } = await app.loginWithPasskey();
    isInstalled = payload ? await restoreHere(consent => app.applyBackupPayload(payload, consent)) : await openVault();
    if (isInstalled) await apresRestauration();
  } catch (error) {
    console.warn('[kelvo] passkey refusée', error);
    toast(passkeyMessage(error), 'error', 9000);
  } finally {
    if (!isInstalled) app.token = null; // it would open a session without the keys
  }
}

/** The passkey only signs in: the keys come from the server's vault, under the password typed in the form. */
async function openVault(): Promise<boolean> {
  const { app } = context;
  const password = $<HTMLInputElement>('#restore-password')!;
  if (!password.value) {
    toast(t('onboarding.passkeyNoWrap'), 'warning', EXPLAINED);
    password.focus();
    return false;
  }
  const vault = await app.vaultAuthentifie();
  if (vault) return restoreHere(consent => app.restoreBackup(vault, password.value, '', consent));
  toast(t('onboarding.passkeyNoVault'), 'error', EXPLAINED);
  return false;
}

/** The first that matches tells. */
const REASONS: [RegExp, string][] = [
  [/passkey_unknown/i, 'passkeyUnknown'],
  [/passkey_origin_unsupported/i, 'passkeyOrigin'],
  [/passkey_invalid_challenge/i, 'passkeyExpired'],
];

/** Why a passkey did not do what was asked of it, for the person; `otherwise` words what is not known here. */
export function passkeyMessage(error: unknown, otherwise = 'onboarding.passkeyFailed'): string {
  const msg = errorText(error);
  const name = String((error as Error | null)?.name ?? '');
  if (/notallowed|abort/i.test(name)) return t('onboarding.passkeyCancelled');
  const reason = REASONS.find(([pattern]) => pattern.test(msg));
  if (reason) return t(`onboarding.${reason[1]}`);
  if (name === 'InvalidStateError') return t('onboarding.passkeyAlready');
  return OFFLINE.test(msg) ? t('onboarding.errOffline') : t(otherwise, { msg });
}
