/*
 * Runs the update, reachability and start-up code against a fake native shell: one plain object is
 * the plugin, and a test puts on it the operations that its case needs. The modules look that
 * object up while they load, so it is registered before they are imported, and between tests only
 * its keys change. Outcomes are read from return values, from the page and from what the stubs
 * recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { App } from '../../core/store/store.ts';
import type { Ui } from '../shell/ui.ts';

// The modules look for the shell when they load
const plugin: Record<string, unknown> = {};
// Static imports are evaluated before this statement runs, so the modules below come through await
// import once the global exists.
Object.assign(globalThis, { kelvoPont: { plugins: { KelvoNative: plugin } } });
const { afficherBanniereMaj, installerMiseAJour, verifierMiseAJour } = await import('./maj.ts');
const { dureeCourte, rendreVeille } = await import('./reachability.ts');
const { demarrerVeilleNative } = await import('./start-up.ts');
const { silenceDevice } = await import('../shell/notices.ts');

beforeEach(() => {
  // The keys are deleted one by one because the object registered on globalThis has to stay the
  // same one.
  for (const operation of Object.keys(plugin)) delete plugin[operation];
  // A dismissed version is kept in localStorage and would silence the banner of a later test.
  localStorage.clear();
  document.body.innerHTML = '<div id="toasts"></div>';
});
afterEach(() => {
  vi.restoreAllMocks();
});

const published = { disponible: true, version: '1.10.0', taille: 6, lien: '/download/kelva.apk' };

// 1.9.0 is older than 1.10.0 only when the parts are compared as numbers. An equal version still
// gives an object, with disponible false; null means that nothing usable is published.
test.each([
  ['an older package', '1.9.0', published, { disponible: true, connue: true }],
  ['the same package', '1.10', published, { disponible: false, connue: true }],
  ['a shell that does not say', undefined, published, { disponible: true, connue: false }],
  ['no published package', '1.9.0', { disponible: false }, null],
  ['an answer that is none', '1.9.0', null, null],
])('%s is compared with what the server publishes', async (_what, versionNom, answer, expected) => {
  plugin.infosApk = async () => ({ versionNom });
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(Response.json(answer));
  const found = await verifierMiseAJour();
  if (expected) expect(found).toMatchObject(expected);
  else expect(found).toBeNull();
});

test('a dismissed version stays away, the next one is announced', () => {
  const info = { ...published, installee: '1.9.0', connue: true };
  const banner = () => document.querySelector<HTMLElement>('#maj-banner');
  afficherBanniereMaj(info);
  // The second call finds the banner by its id and rewrites its text and button, so the count
  // stays at one.
  afficherBanniereMaj(info, { prete: true });
  expect(document.querySelectorAll('.maj-banner')).toHaveLength(1);
  expect(banner()!.textContent).toContain('Mise à jour 1.10.0 prête à installerInstaller');
  banner()!.querySelector<HTMLElement>('.maj-banner__fermer')!.click();
  afficherBanniereMaj(info);
  expect(banner()).toBeNull();
  // Only the exact version is remembered: 1.10.0 is stored, so 1.11.0 passes.
  afficherBanniereMaj({ ...info, version: '1.11.0' });
  expect(banner()).not.toBeNull();
});

test('an installation that Android refuses says what to do, an older shell leaves it to the browser', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const info = { ...published, installee: null, connue: false };
  await installerMiseAJour(info);
  expect(open).toHaveBeenCalledWith(`${location.origin}/download/kelva.apk`, '_blank', 'noopener');
  // With this operation present the same call reaches the installer, and the code in the rejection
  // selects the advice.
  plugin.installerApk = () => Promise.reject(new Error('installation_non_autorisee'));
  await installerMiseAJour(info);
  expect(document.body.textContent).toContain('Android refuse l’installation\u00a0: autorisez-la dans les réglages.');
});

// 89.5 s rounds to 90 and moves on to minutes; 5399 s still reads 90 min, while 5400 s is 1.5 h
// and rounds to 2.
test.each([
  [89_000, '89 s'],
  [89_500, '2 min'],
  [5_399_000, '90 min'],
  [5_400_000, '2 h'],
  [-1, '—'],
  [undefined, '—'],
])('%s ms are "%s"', (ms, text) => {
  expect(dureeCourte(ms)).toBe(text);
});

// Both ages read "2 min", but the level turns to warn at exactly 120000 ms, as the latency does at
// 3000. A missing voulue counts as wanted, and a missing latency drops its row.
test.each([
  [{ actif: true, ageMs: 119_999, latenceMs: 2999 }, ['en marche ok', 'il y a 2 min ok', '0', '2999 ms ok'], 'Arrêter la veille'],
  [{ ageMs: 120_000, latenceMs: 3000 }, ['arrêté warn', 'il y a 2 min warn', '0', '3000 ms warn'], 'Arrêter la veille'],
  [{ voulue: false, evenements: 3 }, ['arrêté sur votre demande', 'aucun pour l’instant warn', '3'], 'Démarrer la veille'],
])('the standby service %o is shown as it is', async (state, facts, action) => {
  plugin.etatVeille = async () => ({ ...state, erreur: 'x'.repeat(200) });
  plugin.isBatteryOptimizationIgnored = async () => ({ ignore: true });
  const block = document.createElement('div');
  await rendreVeille(block, { app: {} } as Ui);
  const shown = [...block.querySelectorAll('.diag-value')].map(({ textContent, className }) =>
    `${textContent} ${/is-(\w+)/.exec(className)?.[1] ?? ''}`.trim(),
  );
  expect(shown).toEqual([...facts, 'accordée ok', `${'x'.repeat(120)} bad`]);
  expect([...block.querySelectorAll('button')].map(({ textContent }) => textContent)).toEqual([action]);
  expect('woken' in block.dataset).toBe('actif' in state);
});

test('a phone that someone signs out of gets no token back from a connection that comes late', async () => {
  const tokens: string[] = [];
  plugin.etatVeille = async () => ({ voulue: true });
  // push returns the new length, so one expression records the token and answers that the service
  // is active.
  plugin.demarrerVeille = async ({ token }: { token: string }) => ({ actif: tokens.push(token) > 0 });
  const app = { token: 'T' } as App;
  await demarrerVeilleNative(app);
  await silenceDevice(app);
  // The app object is the same as before the sign-out, yet this third call must add no entry.
  await demarrerVeilleNative(app);
  expect(tokens).toEqual(['T', '']);
});
