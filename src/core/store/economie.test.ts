/*
 * Checks when data saving is on and why, from a chosen mode and hints on connection, memory and
 * battery, and which files it then holds back.
 */
import { expect, test } from 'vitest';
import { doitDifferer, etatModeEconomie, SEUIL_ECONOMIE } from './economie.ts';

// Rows sit close to the limits: a battery at 0.2 is no reason while 0.19 is, and 4 of memory is
// none while 2 is.
test.each([
  ['a choice wins over every hint', { mode: 'off', connection: { saveData: true } }, 'off', 'manuel'],
  ['an unknown mode is automatic', { mode: 'sometimes' }, 'auto', 'ressources'],
  ['a slow Wi-Fi is no mobile network', { connection: { type: 'wifi', effectiveType: '3g' } }, 'auto', 'ressources'],
  ['the speed counts where the type is unknown', { connection: { effectiveType: '3g' } }, 'auto', 'mobile'],
  ['4 GB are enough', { memory: 4 }, 'auto', 'ressources'],
  ['a battery that charges is no reason', { battery: { level: 0.15, charging: true } }, 'auto', 'ressources'],
  ['a fifth is enough', { battery: { level: 0.2, charging: false } }, 'auto', 'ressources'],
  [
    'all reasons are told, in order',
    { battery: { level: 0.19, charging: false }, memory: 2, connection: { type: 'cellular', saveData: true } },
    'auto',
    'save-data mobile memoire batterie',
  ],
])('data saver: %s', (_, hints, mode, raisons) => {
  // Holds for these rows only because 'manuel' appears just once, with the mode off.
  const actif = !['manuel', 'ressources'].includes(raisons);
  // Compares the reasons as a list, so their order counts too.
  expect(etatModeEconomie(hints)).toEqual({ actif, mode, raisons: raisons.split(' ') });
});

test('a file waits only above the threshold and while saving is on', () => {
  expect(doitDifferer(SEUIL_ECONOMIE, { actif: true })).toBe(false);
  expect(doitDifferer(SEUIL_ECONOMIE + 1, { actif: true })).toBe(true);
  expect(doitDifferer(SEUIL_ECONOMIE + 1, { actif: false })).toBe(false);
});
