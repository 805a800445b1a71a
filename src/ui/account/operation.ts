import { t } from '../../i18n/index.ts';
import { $$, confirmDialog } from '../kit/dom.ts';

export const OFFLINE = /injoignable|failed to fetch|networkerror|load failed/i;

export const errorText = (error: unknown): string => String((error as Error | null)?.message || error);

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
  for (const control of controls) control.disabled = true;
  show(working);
  try {
    await operation();
  } finally {
    for (const control of controls) control.disabled = false;
    show(label);
    if (hadFocus && document.activeElement === document.body) button.focus();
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
  const agreed = await confirmDialog({
    title: t('onboarding.otherAccountTitle'),
    message: t('onboarding.otherAccountText'),
    confirmLabel: t('onboarding.otherAccountConfirm'),
    danger: true,
  });
  if (agreed) await install({ effacer: true });
  return agreed;
}
