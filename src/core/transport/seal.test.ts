/*
 * Seals and opens records of each kind and checks failures by their French texts, the only thing
 * by which callers tell them apart. One backup, sealed before the tests, is shared by the password
 * tests; they spread it into altered copies and must not change it. The passkey, pairing and
 * recovery tests make their own secrets.
 */
import { beforeAll, expect, test } from 'vitest';
import type { HistoryArchive, PairingSeal, PasskeyWrap, SealedBackup } from './crypto.ts';
import {
  decryptArchive,
  decryptBackup,
  decryptWithPasskey,
  encryptBackup,
  encryptWithPasskey,
  formatRecoveryCode,
  newPairingSecret,
  newRecoveryCode,
  normalizeRecoveryCode,
  openWithPairingSecret,
  pairingCode,
  pairingKey,
  recoveryHash,
  sealWithPairingSecret,
} from './seal.ts';

/**
 * These texts are typed again here, so a changed wording in seal.ts fails the tests.
 */
const UNKNOWN = 'format d’archive inconnu';
const ALTERED = 'mot de passe incorrect ou fichier altéré';
const payload = { id: 'kl-B3G2-GE4V', name: 'Élise' };

let backup: SealedBackup;
beforeAll(async () => {
  backup = await encryptBackup(payload, 'né en été');
});

test('a backup opens with its password, exactly as typed', async () => {
  expect(Object.keys(backup)).toEqual(['format', 'kdf', 'iterations', 'salt', 'iv', 'data', 'createdAt']);
  expect(backup.iterations).toBe(250_000);
  expect(await decryptBackup(backup, 'né en été')).toEqual(payload);
  // Salt and IV are drawn anew for each record, so the same payload and password give other
  // ciphertext.
  const again = await encryptBackup(payload, 'né en été');
  for (const field of ['salt', 'iv', 'data'] as const) expect(again[field]).not.toBe(backup[field]);
  // Passwords are neither trimmed nor normalised: in NFD the é becomes e plus a combining accent,
  // hence other UTF-8 bytes and another key.
  for (const password of ['né en été ', 'né en été'.normalize('NFD'), ''])
    await expect(decryptBackup(backup, password)).rejects.toThrow(ALTERED);
});

test('the count of iterations is the record’s own, within reason', async () => {
  // A record without a count is opened with the default of 250,000.
  const { iterations: _, ...without } = backup;
  expect(await decryptBackup(without as SealedBackup, 'né en été')).toEqual(payload);
  // 1000 is within range and fails only at decryption, because it derives another key. The other
  // four are refused before any derivation, with the same text.
  for (const iterations of [1000, 10_000_001, -1, 1.5, '250000' as unknown as number])
    await expect(decryptBackup({ ...backup, iterations }, 'né en été')).rejects.toThrow(ALTERED);
});

test('a backup is never taken for a history archive', async () => {
  // The new label passes the format check, but the history info is not the one bound to the
  // ciphertext, so authentication fails.
  const archive = { ...backup, format: 'kelvo-history-v1' } as const;
  await expect(decryptArchive(backup as unknown as HistoryArchive, 'né en été')).rejects.toThrow(UNKNOWN);
  await expect(decryptArchive(archive, 'né en été')).rejects.toThrow(ALTERED);
  await expect(decryptBackup(null, 'né en été')).rejects.toThrow(UNKNOWN);
  // The salt is decoded outside the try block of openJson, so a malformed one must not be reported
  // as a wrong password.
  await expect(decryptBackup({ ...backup, salt: '?' }, 'né en été')).rejects.not.toThrow(ALTERED);
});

test('a passkey opens the wrap it sealed, and no other', async () => {
  const [secret, other] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
  const wrap = await encryptWithPasskey(secret, payload);
  expect(await decryptWithPasskey(secret, wrap)).toEqual(payload);
  await expect(decryptWithPasskey(other, wrap)).rejects.toThrow(ALTERED);
  await expect(decryptWithPasskey(secret, null)).rejects.toThrow('enveloppe de passkey inconnue');
});

test('a pairing opens with the secret of its own QR code', async () => {
  const secret = newPairingSecret();
  // 32 bytes are 256 bits, at 6 bits a symbol 43 symbols without padding.
  expect(secret).toMatch(/^[\w-]{43}$/);
  const seal = await sealWithPairingSecret(secret, payload);
  expect(await openWithPairingSecret(` ${secret}\n`, seal)).toEqual(payload);
  expect(await pairingCode(` ${secret}\n`)).toBe(await pairingCode(secret));
  await expect(openWithPairingSecret(newPairingSecret(), seal)).rejects.toThrow(
    'appairage illisible : QR code d’un autre appairage, ou transfert altéré',
  );
  // The format is checked before the secret is read: 'court' is invalid too, yet the error names
  // the envelope.
  const wrap = { ...seal, format: 'kelvo-passkey-v1' } as PasskeyWrap as unknown as PairingSeal;
  await expect(openWithPairingSecret('court', wrap)).rejects.toThrow('enveloppe d’appairage inconnue');
  for (const text of ['a'.repeat(39), 'a'.repeat(65), `${secret}!`, undefined])
    await expect(pairingCode(text)).rejects.toThrow('secret d’appairage invalide');
  // pairingCode hashes the text itself, so 41 symbols will do. pairingKey must decode them, and
  // the one left after ten groups of four holds 6 bits, less than a byte.
  await expect(pairingCode('a'.repeat(41))).resolves.toHaveLength(43);
  await expect(pairingKey('a'.repeat(41))).rejects.toThrow();
});

test('a recovery code is read however it is typed, and never guessed', async () => {
  const code = newRecoveryCode();
  expect(code).toMatch(/^([2-9A-HJKMNP-Z]{5}-){4}[2-9A-HJKMNP-Z]{5}$/);
  const typed = code.toLowerCase().replaceAll('-', ' ');
  expect(formatRecoveryCode(typed)).toBe(code);
  expect(await recoveryHash(typed)).toBe(await recoveryHash(code));
  const symbols = code.replaceAll('-', '');
  // In turn: 24 symbols, 26 symbols, 25 with one character outside the alphabet, and a number
  // instead of a string.
  for (const wrong of [symbols.slice(1), `${symbols}2`, ...'O0I1L'.split('').map(char => char + symbols.slice(1)), 25]) {
    expect(normalizeRecoveryCode(wrong)).toBeNull();
    expect(formatRecoveryCode(wrong)).toBe('');
  }
  await expect(recoveryHash(symbols.slice(1))).rejects.toThrow('code de récupération invalide');
});
