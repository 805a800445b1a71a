/*
 * Runs the native wrappers and the version comparison against a fake shell. One shared `plugin`
 * object is put on globalThis before the wrappers are loaded; a test then installs the operations
 * it needs on it, calls a wrapper and checks the value that comes back and, where it matters, the
 * warnings. An operation that no test has set counts as missing, which is itself a case under
 * test.
 */
import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest';
import { comparerVersions } from './versions.ts';

// The modules look for the shell when they load
const plugin: Record<string, unknown> = {};
Object.assign(globalThis, { kelvoPont: { plugins: { KelvoNative: plugin } } });
/**
 * Static imports are evaluated before the body of a module, so these have to be awaited after the
 * assignment above.
 */
const native = await import('./native.ts');
const standby = await import('./native-standby.ts');
const calls = await import('./native-calls.ts');

let warning: Mock;
beforeEach(() => {
  // Emptied in place, not replaced: globalThis was given this very object, and the modules are
  // loaded only once for all the tests.
  for (const operation of Object.keys(plugin)) delete plugin[operation];
  warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

const refuse = () => Promise.reject(new Error('refus'));

// An empty `trouble` means that the refusal must pass without a warning. The neutral value is not
// always a falsy one: `peutPleinEcran` answers true.
test.each<[operation: string, ask: () => Promise<unknown>, neutral: unknown, trouble: string]>([
  ['ping', native.capacites, null, '[kelvo] capacités natives illisibles'],
  ['getPushToken', native.jetonPush, '', '[kelvo] jeton de notification indisponible'],
  ['demanderNotifications', native.demanderNotifications, false, '[kelvo] permission de notifier indisponible'],
  ['position', native.position, null, '[kelvo] position indisponible'],
  ['etatVeille', standby.etatVeille, null, '[kelvo] état de la veille illisible'],
  ['infosApk', standby.infosApk, null, '[kelva] version de l’application illisible'],
  ['canalDistribution', standby.canalDistribution, null, ''],
  ['etatApkEnCache', standby.etatApkEnCache, null, ''],
  ['peutPleinEcran', calls.peutPleinEcran, true, ''],
  ['stopCallService', calls.arreterServiceAppel, undefined, ''],
])('when the shell refuses "%s" the caller gets the neutral value', async (operation, ask, neutral, trouble) => {
  plugin[operation] = refuse;
  expect(await ask()).toEqual(neutral);
  // The whole list of calls is compared, so a second warning fails too, as does passing the Error
  // instead of its message.
  expect(warning.mock.calls).toEqual(trouble ? [[trouble, 'refus']] : []);
});

test('who installs a package hears of a refusal', async () => {
  // With no operation installed both answer false, and nothing rejects.
  expect([standby.miseAJourAutonome(), await standby.installerApk('x')]).toEqual([false, false]);
  Object.assign(plugin, { installerApk: refuse, installerApkEnCache: refuse });
  expect(standby.miseAJourAutonome()).toBe(true);
  await expect(standby.installerApkEnCache()).rejects.toThrow('refus');
  // Has to stand before the next call, which does warn: the cached package only rejects, the other
  // one warns and rejects.
  expect(warning).not.toHaveBeenCalled();
  await expect(standby.installerApk('x')).rejects.toThrow('refus');
  expect(warning).toHaveBeenCalledWith('[kelva] installation impossible', 'refus');
});

test('answers are cleaned before anybody trusts them', async () => {
  const answer = (operation: string, value: unknown) => {
    plugin[operation] = vi.fn().mockResolvedValue(value);
  };
  answer('consumeOuverture', { appel: 'c1', repondre: 1 });
  expect(await native.ouvertureDemandee()).toEqual({ appel: 'c1', discussion: '', reponseAppel: '', repondre: true });
  answer('consumeLienInvitation', { lien: ' #add=x ' });
  expect(await native.consumeLienInvitation()).toBe('#add=x');
  answer('consumeLienInvitation', { lien: ' ' });
  expect(await native.consumeLienInvitation()).toBeNull();
  answer('requestPermissions', { notifications: 'granted' });
  expect(await native.demanderNotifications()).toBe(true);
  // A latitude that is not a number discards the whole position, whereas a missing precision only
  // becomes null.
  answer('position', { lat: 'x', lon: 2 });
  expect(await native.position()).toBeNull();
  answer('position', { lat: 1, lon: 2 });
  expect(await native.position()).toEqual({ lat: 1, lon: 2, precision: null });
  answer('canalDistribution', { canal: 7 });
  expect(await standby.canalDistribution()).toBeNull();
  answer('setCallScreenMode', {});
  // 'partout' reaches the shell as 'banniere', and an answer without a mode gives 'banniere' as
  // well.
  expect(await native.reglerEcranAppel('partout')).toBe('banniere');
  expect(plugin.setCallScreenMode).toHaveBeenCalledWith({ mode: 'banniere' });
});

test('the back key is taken over only once somebody listens', async () => {
  const pressed = vi.fn();
  const press = () => dispatchEvent(new Event('kelva:retour'));
  // The key is pressed while the activation is still running, so the listener must already be in
  // place by then or this press is lost.
  plugin.activerRetour = async () => press();
  const subscription = await native.surRetour(pressed);
  expect(pressed).toHaveBeenCalledExactlyOnceWith();
  subscription?.remove();
  press();
  expect(pressed).toHaveBeenCalledOnce();
});

// Suffixes count when they begin with digits: '1.2.0-1' becomes 1, 2, 0, 1 and beats the missing
// fourth piece of '1.2.0', while "beta" counts 0 and ties.
test.each([
  ['1.10.0', '1.9.0', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.0-beta', '1.2.0', 0],
  ['1.2.0', '1.2.0-1', -1],
  ['1.2.0+7', '1.2.0', 1],
  [undefined, '0.1', -1],
])('version %s against %s: %i', (a, b, order) => {
  expect(comparerVersions(a, b)).toBe(order);
});
