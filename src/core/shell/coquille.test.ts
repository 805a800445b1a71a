/*
 * Checks when a waiting version may take over and which distribution channel leaves updates to a
 * store.
 */
import { expect, test } from 'vitest';
import { canalSansMiseAJour, doitActiverMiseAJour } from './coquille.ts';

test('a version that waits takes over unless someone is in a call', () => {
  expect(doitActiverMiseAJour({ attente: true })).toBe(true);
  for (const state of [undefined, {}, { enAppel: true }, { attente: true, enAppel: true }]) {
    expect(doitActiverMiseAJour(state)).toBe(false);
  }
});

test('only a package of an application store is left to it', () => {
  for (const canal of ['magasin', ' Magasin ']) expect(canalSansMiseAJour(canal)).toBe(true);
  // 'horsmagasin' contains the store's word: the whole text must match, not a part.
  for (const canal of ['horsmagasin', '', null, undefined]) expect(canalSansMiseAJour(canal)).toBe(false);
});
