/*
 * Feeds made-up errors to the three functions that turn a failure of creation, restore or passkey
 * into words for the person. Each table pairs an error with an onboarding key, and the expected
 * text goes through the same t, so key choice is tested, not wording.
 */
import { beforeEach, expect, test } from 'vitest';
import { setLanguage, t } from '../../i18n/index.ts';
import { createMessage } from './onboarding.ts';
import { passkeyMessage } from './passkey-login.ts';
import { restoreMessage } from './restore.ts';

beforeEach(() => {
  setLanguage('fr');
});

/**
 * Without a status the property is still set, to undefined, so createMessage's test for 403 cannot
 * match.
 */
const failure = (message: string, status?: number) => Object.assign(new Error(message), { status });

// Text is matched before status: age_required and invite_required both carry 403, yet only the
// second falls through to errInvite.
test.each([
  [failure('age_required', 403), 'errAge'],
  [failure('terms_version', 400), 'errTermsOutdated'],
  [failure('invite_required', 403), 'errInvite'],
  [new TypeError('Failed to fetch'), 'errOffline'],
  ['autre chose', 'errCreate'],
])('a refused creation (%s) is told as %s', (error, key) => {
  expect(createMessage(error)).toBe(t(`onboarding.${key}`, { msg: 'autre chose' }));
});

// The same invite_required with 403 that gives errInvite on creation must give errRestoreInvite
// here.
test.each([
  [new SyntaxError('Unexpected token'), 'errFormat'],
  [failure('format d’archive inconnu'), 'errFormat'],
  [failure('mot de passe incorrect ou fichier altéré'), 'errPassword'],
  [failure('serveur injoignable'), 'errOffline'],
  [failure('invalid_signature', 401), 'errSignature'],
  [failure('invite_required', 403), 'errRestoreInvite'],
  [failure('account_deleted', 410), 'errDeleted'],
  [failure('invalid_sender'), 'errSender'],
  [failure('vault_unknown', 404), 'errVaultUnknown'],
  [failure('code de récupération invalide'), 'errVaultCode'],
  [failure('coffre vide'), 'errRestore'],
])('a failed restore (%s) is told as %s', (error, key) => {
  expect(restoreMessage(error)).toBe(t(`onboarding.${key}`, { msg: 'coffre vide' }));
});

test.each([
  [new DOMException('', 'NotAllowedError'), 'passkeyCancelled'],
  [new DOMException('', 'AbortError'), 'passkeyCancelled'],
  [new DOMException('', 'InvalidStateError'), 'passkeyAlready'],
  [failure('passkey_unknown', 404), 'passkeyUnknown'],
  [failure('passkey_invalid_challenge', 400), 'passkeyExpired'],
  [failure('serveur injoignable'), 'errOffline'],
  [failure('mot de passe incorrect'), 'passkeyFailed'],
])('a refused passkey (%s) is told as %s', (error, key) => {
  // The msg repeats the last row's error text, for a message that quotes it.
  expect(passkeyMessage(error)).toBe(t(`onboarding.${key}`, { msg: 'mot de passe incorrect' }));
});
