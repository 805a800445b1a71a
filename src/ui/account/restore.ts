// The tab of the entry screen that brings an existing account onto this device.
import { applyI18n, t } from '../../i18n/index.ts';
import { $, toast } from '../kit/dom.ts';
import { context } from './context.ts';
import { apresRestauration, errorText, OFFLINE, restoreHere, whileBusy } from './operation.ts';
import { wirePasskeyLogin } from './passkey-login.ts';

/** A history archive can weigh megabytes; its kind stands at its beginning. */
const HEAD = 1024;

/**
 * The one step in which the file and the vault differ. It receives the consent from restoreHere
 * and hands it on to the app as it came.
 */
type Opening = (consent: { effacer: boolean }) => Promise<unknown>;

const field = (id: string) => $<HTMLInputElement>(`#${id}`)!;

/** Wires the tab; the screen does so once. */
export function wireRestore(): void {
  const [file, code] = [field('restore-file'), field('restore-code')];
  const vault = $<HTMLButtonElement>('#btn-vault-restore')!;
  // Emptying the choice fires this too: the name clears, the label comes back and the hint goes
  // blank.
  file.addEventListener('change', () => {
    const chosen = file.files?.[0];
    $('#restore-file-name')!.textContent = chosen?.name ?? '';
    // What it is takes the place of what to choose
    $('#restore-file-label')!.classList.toggle('visually-hidden', !!chosen);
    void describeRestoreFile(chosen);
  });
  $('#restore-eye')!.addEventListener('click', togglePassword);
  $('#form-restore')!.addEventListener('submit', event => {
    event.preventDefault();
    void restoreFromFile();
  });
  // Enter in a field of the form would submit it, which starts the restore from the file. The
  // click goes through the vault button instead, so nothing happens while that button is disabled.
  code.addEventListener('keydown', event => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    vault.click();
  });
  vault.addEventListener('click', restoreFromVault);
  wirePasskeyLogin();
  // Loaded at the first press of either pairing button; the module system keeps it for later
  // presses.
  const pairing = () => import('./pair-entry.ts');
  $('#btn-pair-scan')!.addEventListener('click', async () => (await pairing()).scanPairing());
  $('#btn-pair-show')!.addEventListener('click', async () => (await pairing()).openShowPairingModal());
}

/**
 * Number of the latest description begun, shared by all calls so that an older one can tell it has
 * been overtaken.
 */
let readings = 0;

/** Tells what the chosen file seems to be. Restoring goes by what it is. */
export async function describeRestoreFile(file?: File | null): Promise<void> {
  const hint = $('#restore-detect');
  if (!hint) return;
  // Taken before the test for no file, so clearing the choice also outdates a read still under
  // way. With file A as 1 and file B as 2, A's late result finds 2 and is dropped.
  const reading = ++readings;
  const show = (kind: string, key = '') => {
    hint.dataset.kind = kind;
    hint.textContent = key && t(`onboarding.${key}`);
  };
  if (!file) return show('');
  show('pending', 'reading');
  // Only the first 1024 bytes are read. A file that cannot be read counts as empty text and ends
  // as unknown.
  const head = await file
    .slice(0, HEAD)
    .text()
    .catch(() => '');
  if (reading !== readings) return;
  // The archive is tested first, so a head holding both marks is shown as an archive.
  if (head.includes('kelvo-history-v1')) show('archive', 'detectedArchive');
  else if (head.includes('kelvo-backup-v1')) show('backup', 'detectedBackup');
  else show('unknown', 'detectedUnknown');
}

function togglePassword(): void {
  const [password, eye] = [field('restore-password'), $('#restore-eye')!];
  // The state after this press: a field still of type password is about to be shown, hence the
  // crossed eye and the label for hiding.
  const revealed = password.type === 'password';
  password.type = revealed ? 'text' : 'password';
  $('use', eye)!.setAttribute('href', revealed ? '#i-eye-off' : '#i-eye');
  const label = revealed ? 'onboarding.hidePassword' : 'onboarding.showPassword';
  Object.assign(eye.dataset, { i18nTitle: label, i18nAriaLabel: label });
  applyI18n(eye.parentElement!);
}

function missing(id: string, key: string): void {
  toast(t(key), 'error');
  field(id).focus();
}

async function restoreFromFile(): Promise<void> {
  const file = field('restore-file').files?.[0];
  // Taken as typed, unlike the trimmed invite code, since spaces may belong to a password.
  const password = field('restore-password').value;
  if (!file) return missing('restore-file', 'onboarding.errNoFile');
  if (!password) return missing('restore-password', 'onboarding.errNoPassword');
  const inviteCode = field('restore-invite').value.trim();
  // The file is read and parsed inside the opening, so text that is not JSON fails within restore
  // and is told as a format error.
  await restore($('#form-restore [type="submit"]')!, 'onboarding.reading', async consent =>
    context.app.restoreBackup(JSON.parse(await file.text()), password, inviteCode, consent),
  );
}

async function restoreFromVault(): Promise<void> {
  const code = field('restore-code').value.trim();
  const password = field('restore-password').value;
  if (!code) return missing('restore-code', 'onboarding.errNoCode');
  if (!password) return missing('restore-password', 'onboarding.errNoPassword');
  const inviteCode = field('restore-invite').value.trim();
  await restore($('#btn-vault-restore')!, 'onboarding.vaultOpening', consent =>
    context.app.restoreFromVault(code, password, inviteCode, consent),
  );
}

async function restore(button: HTMLButtonElement, working: string, open: Opening): Promise<void> {
  await whileBusy(button, working, async () => {
    try {
      // When restoreHere gives a falsy result, the follow-up is skipped and nothing is said here.
      if (await restoreHere(open)) await apresRestauration();
    } catch (error) {
      console.warn('[kelvo] restauration impossible', error);
      toast(restoreMessage(error), 'error', 9000);
    }
  });
}

/** The first that matches tells. */
const REASONS: [RegExp, string][] = [
  [/format/i, 'errFormat'],
  [/incorrect|altéré/i, 'errPassword'],
  [OFFLINE, 'errOffline'],
  [/invalid_signature/i, 'errSignature'],
  [/invite_required/i, 'errRestoreInvite'],
  [/account_deleted/i, 'errDeleted'],
  [/bad_envelope|invalid_sender/i, 'errSender'],
  [/vault_unknown/i, 'errVaultUnknown'],
  [/recovery_hash|récupération invalide/i, 'errVaultCode'],
];

/** Why no account came back, for the person. */
export function restoreMessage(error: unknown): string {
  // Tested before the patterns, because the wording of a parse error belongs to the browser and
  // could match none of them, or a wrong one.
  if (error instanceof SyntaxError) return t('onboarding.errFormat');
  const msg = errorText(error);
  // Order decides: a message such as "incorrect format" gives errFormat, not errPassword. Without
  // a match, errRestore is used.
  const reason = REASONS.find(([pattern]) => pattern.test(msg));
  return t(`onboarding.${reason?.[1] ?? 'errRestore'}`, { msg });
}
