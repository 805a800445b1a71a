/*
 * Checks how the application reaches a person outside its own page: by push once the page is
 * closed, and through an Android shell that carries the back key, the standby service and package
 * updates. The server, the browser and the push service are started once, while each test brings
 * its own visitors. For the shell tests an object of answers plays the phone. A test swaps single
 * answers while the page runs and then reads from the shell which operations were asked, with what
 * arguments and in what order.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { openBrowser } from './support/browser.ts';
import { PushService } from './support/push-service.ts';
import { TestServer } from './support/server.ts';
import { type Answers, Shell } from './support/shell.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let server: TestServer;
let browser: Browser;
let service: PushService;
beforeAll(async () => {
  // The three start side by side because none needs another; the folder below has to wait, since
  // its path comes from the started server.
  [server, browser, service] = await Promise.all([
    TestServer.start({ KELVA_PUSH_LOCAL: '1' }),
    openBrowser(),
    PushService.start(),
  ]);
  mkdirSync(join(server.data, 'apk'));
  // The name gives the version offered, 1.10.0, and the content is six bytes long. That is where
  // the sizes of 6 in the update test come from.
  writeFileSync(join(server.data, 'apk', 'kelva-1.10.0.apk'), 'paquet');
});
afterAll(async () => {
  // If the start failed, these are still undefined; the optional calls keep the clean-up from
  // hiding the first error behind a second one.
  service?.close();
  await browser?.close();
  await server?.stop();
});

async function openSettings(page: Page): Promise<void> {
  await page.locator('[data-nav=settings]:visible').click();
  await page.waitForSelector('.settings');
}

test('a person who has switched pushes on and closed the application learns of a message and a call', async () => {
  // Only Bo is allowed service workers, because he is the one who gets pushes.
  const [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server, { serviceWorkers: 'allow' })];
  await ana.signUp('Ana');
  const boId = await bo.signUp('Bo');
  await introduce(ana, bo);
  const { page } = bo;
  // No browser maker's service is within reach: the subscription is one of the test's own
  await page.evaluate(subscription => {
    const standIn = { toJSON: () => subscription, unsubscribe: async () => true };
    // The patch lives in the current document only, so the page must not be reloaded before the
    // push setting is switched on.
    Object.assign(PushManager.prototype, { getSubscription: async () => standIn });
  }, service.subscription('bo'));
  await openSettings(page);

  // The browser has a subscription that the server knows nothing of
  const verdict = async () => {
    // Opens the diagnosis, waits until its verdict is no longer pending, and reads the last line
    // of the subscription row and whether actions are offered. It closes the dialog and waits for
    // it to go, so that it can be called again, as it is after the switch.
    await page.click('[data-key="settings.reachability"]');
    await page.waitForSelector('.diag-verdict:not(.is-pending)');
    const row = await page.locator('.kv', { hasText: 'Abonnement de cet appareil' }).innerText();
    const canRetry = await page.isVisible('.diag-actions');
    await page.keyboard.press('Escape');
    await page.waitForSelector('.modal', { state: 'detached' });
    return [row.split('\n').at(-1), canRetry];
  };
  expect(await verdict()).toEqual(['absent', true]);
  await page.click('[data-key="settings.push"]');
  await page.waitForFunction(() => kelvo.app.settings.push === true);
  expect(await verdict()).toEqual(['enregistré', false]);

  // Read while the application is still loaded: the decline further down is sent from the test
  // process, with no application page of Bo's open.
  const token = await page.evaluate(() => kelvo.app.token);
  await page.goto(`${server.url}/legal/cgu.html`);
  // Ana must first see Bo as offline. A message sent earlier could still meet his open connection,
  // and then no push would be due.
  await ana.page.waitForFunction(id => kelvo.app.presence.get(id)?.online === false, boId);
  await ana.page.evaluate(id => kelvo.app.sendText(kelvo.app._ensureDmChat(id).id, 'Bonjour'), boId);
  expect((await service.next()).map(({ notice }) => notice.body)).toEqual(['Nouveau message chiffré']);

  // Not awaited here: the listener has to be in place before the call goes out, and the promise
  // settles only after the decline below.
  const declined = ana.page.evaluate(
    () =>
      new Promise(resolve => kelvo.app.addEventListener('call-declined', ({ detail }) => resolve(detail.callId), { once: true })),
  );
  await ana.page.evaluate(id => kelvo.app.sendCall(id, { kind: 'test', callId: 'c1' }), boId);
  expect((await service.next()).map(({ notice }) => notice)).toMatchObject([{ body: 'Appel entrant', call: true, callId: 'c1' }]);
  // A plain request with Bo's token is enough to decline, and Ana's page must hear of it with the
  // same call id.
  await fetch(`${server.url}/api/call/decline`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: '{"callId":"c1"}',
  });
  expect(await declined).toBe('c1');
});

/** A shell of version 1.9.0 whose person has agreed to everything. */
const phone = (): Answers => ({
  // Each call of this function builds a new object, so an answer replaced in one test does not
  // leak into the next.
  ping: () => ({ serviceActif: true }),
  stopRingtone: () => ({}),
  stopCallService: () => ({}),
  demanderNotifications: () => ({ accordee: true }),
  activerRetour: () => ({}),
  sortirEnArrierePlan: () => ({}),
  consumeOuverture: () => ({}),
  etatVeille: () => ({ actif: true, voulue: true }),
  demarrerVeille: () => ({ actif: true, voulue: true }),
  canalDistribution: () => ({ canal: 'horsmagasin' }),
  // Older than the package on the server only when the parts are compared as numbers: 9 is less
  // than 10, whereas as text "1.9.0" sorts after "1.10.0".
  infosApk: () => ({ versionNom: '1.9.0', installationAutorisee: true }),
  installerApk: () => ({}),
  telechargerApk: () => ({ octets: 6 }),
  etatApkEnCache: () => ({ complet: false }),
  installerApkEnCache: () => ({}),
});

test('a shell that is silent at first keeps nobody from the conversations, and its late answer ends no call service', async () => {
  const ana = await Visitor.arrive(browser, server, PHONE);
  await ana.signUp('Ana');
  const { page } = ana;
  const answers = phone();
  const waiting: ((answer: object) => void)[] = [];
  // Every ping stays open and its resolver is kept, so the test decides when the shell speaks.
  answers.ping = () => new Promise(resolve => waiting.push(resolve));
  const shell = await Shell.around(page, answers);
  // Going online has to succeed while the pings are still unanswered. The global may not exist yet
  // on early tries, hence the optional access.
  await page.waitForFunction(() => globalThis.kelvo?.app.status === 'online');
  // Replaced before the held pings are released, so that a ping asked from now on is answered at
  // once and none is left hanging.
  answers.ping = phone().ping!;
  for (const answer of waiting) answer({ serviceActif: true });
  await expect.poll(() => shell.asked('demanderNotifications').length).toBe(1); // it has heard the answer
  expect(shell.asked('stopCallService')).toEqual([]);
});

test('in the Android shell the back key, notifications and the standby service follow the application', async () => {
  const ana = await Visitor.arrive(browser, server, PHONE);
  const { page } = ana;
  await ana.signUp('Ana');
  const chatId = await page.evaluate(() => kelvo.app.createGroupChat({ name: 'Club', memberIds: [] }).id);
  let asked: object = { discussion: chatId };
  const answers = phone();
  // Names the conversation once and nothing afterwards, as an opening that is consumed; a repeated
  // answer could lead the page back into the chat later.
  answers.consumeOuverture = () => {
    const once = asked;
    asked = {};
    return once;
  };
  const shell = await Shell.around(page, answers);
  const tokens = () => shell.asked('demarrerVeille').map(({ token }) => token);
  const currentToken = () => page.evaluate(() => kelvo.app.token);

  // What an earlier page has left rings no more before the next call can
  await expect.poll(tokens).toContain(await ana.online().then(currentToken));
  const order = shell.calls.map(([operation]) => operation);
  // A missing operation has index -1, which would pass the comparison below, so its presence is
  // checked first.
  expect(order.indexOf('stopCallService')).toBeGreaterThanOrEqual(0);
  expect(order.indexOf('stopCallService')).toBeLessThan(order.indexOf('demarrerVeille'));

  await page.waitForFunction(id => kelvo.ui!.activeChatId === id, chatId);
  await expect.poll(() => shell.asked('activerRetour').length).toBe(1);
  await page.waitForSelector('#composer-input');
  // The first back key leads from the conversation to the list and must not leave the application;
  // only the second, pressed on the list, sends it to the background.
  await shell.raiseOnWindow('kelva:retour');
  await page.waitForFunction(() => kelvo.ui!.pane === 'list');
  expect(shell.asked('sortirEnArrierePlan')).toHaveLength(0);
  await shell.raiseOnWindow('kelva:retour');
  await expect.poll(() => shell.asked('sortirEnArrierePlan').length).toBe(1);

  const former = await currentToken();
  // Revoking the other devices also changes this device's token, so the standby service has to be
  // started again with the new one.
  await page.evaluate(() => kelvo.app.revokeOtherDevices());
  const next = await currentToken();
  expect(next).not.toBe(former);
  await expect.poll(() => tokens().at(-1)).toBe(next);

  await openSettings(page);
  await page.click('[data-key="settings.logout"]');
  await page.locator('.modal .btn--danger').click();
  await page.waitForSelector('#create-name');
  // Read once without polling: the shell must have been told by the time the sign-up form shows.
  expect(tokens().at(-1)).toBe('');
});

test('a newer Android package is announced, downloaded and installed by one tap; one of a store asks for nothing', async () => {
  const ana = await Visitor.arrive(browser, server, PHONE);
  const { page } = ana;
  await ana.signUp('Ana');
  const answers = phone();
  let download = () => {};
  // The download stays open until the test calls the function kept here, which leaves time to see
  // the banner's first state.
  answers.telechargerApk = () =>
    new Promise(resolve => {
      download = () => resolve({ octets: 6 });
    });
  const shell = await Shell.around(page, answers);
  const banner = page.locator('#maj-banner');
  await expect.poll(() => banner.innerText()).toContain('Mise à jour 1.10.0 disponible');
  await expect.poll(() => shell.asked('telechargerApk')).toEqual([{ url: `${server.url}/download/kelva.apk`, taille: 6 }]);
  // Set before the download ends, so that a look at the cache after it already finds the package
  // complete.
  answers.etatApkEnCache = () => ({ complet: true });
  download();
  await expect.poll(() => banner.innerText()).toContain('Mise à jour 1.10.0 prête à installer');

  // Without the permission to install, the tap only brings an explanation and the banner stays for
  // a second try.
  answers.infosApk = () => ({ versionNom: '1.9.0', installationAutorisee: false });
  await banner.getByRole('button', { name: 'Installer' }).click();
  await page.locator('.toast', { hasText: 'Installer des applications inconnues' }).waitFor();
  expect(shell.asked('installerApkEnCache')).toEqual([]);
  answers.infosApk = () => ({ versionNom: '1.9.0', installationAutorisee: true });
  await banner.getByRole('button', { name: 'Installer' }).click();
  await banner.waitFor({ state: 'detached' });
  // Exactly one request: the refused tap left none behind.
  expect(shell.asked('installerApkEnCache')).toEqual([{ taille: 6 }]);

  await openSettings(page);
  // The phone still answers 1.9.0, so the settings go on offering the update although the banner
  // is gone.
  await page.getByRole('button', { name: 'Mettre à jour vers 1.10.0' }).waitFor();

  // Capitals and surrounding spaces must not matter. A search for the word inside the text would
  // not do either, since "horsmagasin" contains it too.
  answers.canalDistribution = () => ({ canal: ' Magasin ' });
  const requests: string[] = [];
  page.on('request', request => requests.push(request.url()));
  const before = shell.asked('canalDistribution').length;
  await page.reload();
  await ana.online();
  await openSettings(page);
  // Both questions about the channel must have been asked before the empty list of requests below
  // proves anything.
  await expect.poll(() => shell.asked('canalDistribution').length).toBe(before + 2);
  await page.locator('[data-key=update]', { hasText: 'Application' }).waitFor();
  expect(requests.filter(url => url.endsWith('/api/apk'))).toEqual([]);
  expect(await banner.isVisible()).toBe(false);
});
