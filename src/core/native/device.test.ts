/*
 * Checks how a device gets, keeps and changes its identity, and how its name is read from the
 * browser's agent. The store and the identity remembered in device.ts carry over from test to
 * test, so the order matters: the name must be stored before the first reading.
 */
import { expect, test, vi } from 'vitest';
import { db } from '../transport/db.ts';
import { appareil, nouvelAppareil, platformOf, readableName } from './device.ts';

test('a device makes its id once and keeps its name', async () => {
  await db.kvSet('deviceNom', 'Windows · Edge');
  const identity = await appareil();
  expect(identity).toMatchObject({ id: expect.stringMatching(/^[0-9a-f]{32}$/), nom: 'Windows · Edge', plateforme: 'web' });
  expect(await db.kvGet('deviceId')).toBe(identity.id);
  expect(await appareil()).toBe(identity);
});

test('two pages of a removed device give it one new id', async () => {
  const former = await appareil();
  const fresh = await nouvelAppareil(former);
  expect(fresh.id).not.toBe(former.id);
  // The stored id no longer equals the former one, so the second call deletes nothing and reads
  // the id just made.
  expect((await nouvelAppareil(former)).id).toBe(fresh.id);
});

test('a device keeps its id where a full disk takes no key', async () => {
  const { id } = await appareil();
  await db.kvDel('deviceKey');
  // Id and name are already stored, so the key is the only value written in this reading and the
  // single failure falls on it.
  vi.spyOn(db, 'kvSet').mockRejectedValueOnce(new Error('QuotaExceededError'));
  expect(await nouvelAppareil(null)).toEqual({ id, nom: expect.any(String), plateforme: 'web' });
});

// Edge's agent also names Chrome and Safari, and the iPhone's names Mac OS X, so these rows hold
// the order of the checks.
test.each([
  ['Mozilla/5.0 (Windows NT 10.0) AppleWebKit/537.36 Chrome/130.0 Safari/537.36 Edg/130.0', 'web', 'Windows · Edge'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) CriOS/130.0 Mobile Safari/604.1', 'ios', 'iOS · Chrome'],
  ['Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 Chrome/130.0 Safari/537.36', 'android', 'Android · Chrome'],
  ['Mozilla/5.0 (X11; Linux x86_64; rv:130.0) Gecko/20100101 Firefox/130.0', 'web', 'Linux · Firefox'],
  ['curl', 'web', 'Inconnu · Navigateur'],
])('%s', (agent, plateforme, nom) => {
  expect(platformOf(agent)).toBe(plateforme);
  expect(readableName(agent, platformOf(agent))).toBe(nom);
});
