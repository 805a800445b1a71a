import { t } from '../../i18n/index.ts';
import { $$, confirmDialog, holdPage, toast } from '../kit/dom.ts';
import { context } from './context.ts';

export const OFFLINE = /injoignable|failed to fetch|networkerror|load failed/i;

export const errorText = (error: unknown): string => String((error as Error | null)?.message || error);

const PAIRING_FAILURES: Record<string, string> = {
  code_partage: 'pairProgress.codePartage',
  version_ancienne: 'pairProgress.versionAncienne',
  appareil_connecte: 'pairProgress.appareilConnecte',
  invalid_signature: 'pairProgress.fauxCompte',
  account_deleted: 'onboarding.errDeleted',
  // What the store says in French alone
  'appairage inconnu ou expiré': 'pairProgress.inconnu',
  'cet appairage a déjà servi': 'pairProgress.dejaServi',
  'appairage annulé': 'pairProgress.annule',
  'appairage annulé sur l’autre appareil': 'pairProgress.annuleAilleurs',
  'appairage expiré sans transfert': 'pairProgress.expire',
  'appairage expiré ou annulé': 'pairProgress.expireOuAnnule',
  'serveur injoignable': 'pairProgress.horsLigne',
};

/** Where a tab notes by which pairing it is being linked, and the lock of the one that is. */
export const LINKING = 'kelvo.linking';

/** Where the page that comes after an account's deletion reads that it is done. */
export const DELETED = 'kelvo.deleted';

/** Within it a second press may still follow the first. */
const DOUBLE_PRESS = 500;

export const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time));

/** Why a pairing failed, on either device. */
export function pairingFailure(error: unknown, key: string): string {
  const { accessEnded } = context.app;
  if (accessEnded) return t(`${accessEnded}.contact`); // the server knows this device no more, and only says that
  const known = PAIRING_FAILURES[(error as { code?: string }).code ?? errorText(error)];
  return known ? t(known) : t(key, { msg: errorText(error) });
}

/**
 * Runs one operation of the entry screen. Its button shows the working label, and nothing else can be started meanwhile:
 * two ways in at once would start the application twice, and a recovery code must not be left before it is shown.
 */
export async function whileBusy(button: HTMLButtonElement, working: string, operation: () => Promise<unknown>): Promise<void> {
  const controls = $$<HTMLButtonElement>('#onboarding :is(.btn, [role="tab"]):not(:disabled)');
  const hadFocus = document.activeElement === button;
  const label = button.dataset.i18n!;
  // A change of language reads the key again
  const show = (key: string) => {
    button.dataset.i18n = key;
    button.textContent = t(key);
  };
  const release = holdPage();
  for (const control of controls) control.disabled = true;
  show(working);
  try {
    await operation();
  } finally {
    for (const control of controls) control.disabled = false;
    show(label);
    if (hadFocus && document.activeElement === document.body) button.focus();
    release();
  }
}

/**
 * Brings an account onto this device. Where another account has left its records, the person decides whether they are erased;
 * without that consent nothing is installed, and the answer is false.
 */
export async function installWithConsent(install: (consent: { effacer: boolean }) => Promise<unknown>): Promise<boolean> {
  try {
    await install({ effacer: false });
    return true;
  } catch (error) {
    if ((error as { code?: string }).code !== 'autre_compte') throw error;
  }
  await pause(DOUBLE_PRESS); // whose second half would erase everything: the button stands where the one before it stood
  const agreed = await confirmDialog({
    title: t('onboarding.otherAccountTitle'),
    message: t('onboarding.otherAccountText'),
    confirmLabel: t('onboarding.otherAccountConfirm'),
    danger: true,
  });
  if (agreed) await install({ effacer: true });
  return agreed;
}

/** Brings an existing account back, with consent as above. One that an earlier attempt installed but could not sign in gives way. */
export const restoreHere = (open: (consent: { effacer: boolean }) => Promise<unknown>): Promise<boolean> =>
  installWithConsent(async consent => {
    const { app } = context;
    if (app.me && consent.effacer) await app.logout(); // the other has opened, or nobody would have been asked
    return open(consent);
  });

/** How every road ends once the account is on the device: it signs in, and the application starts. */
export async function apresRestauration(): Promise<void> {
  const { app, boot } = context;
  try {
    await app.login();
  } catch (error) {
    // The next start would open it as this device's account, which nobody can reach with these keys.
    if (['account_deleted', 'invalid_signature'].includes(errorText(error))) await app.logout();
    throw error;
  }
  const isKnown = !app.recreatedFrom; // else `boot` says so
  await boot();
  if (isKnown) toast(t('toast.accountRestored'), 'success');
}
