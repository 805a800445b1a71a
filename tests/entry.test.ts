/*
 * Walks browser pages through the entry screen of a running server: creating an account, bringing
 * one back from a key file, a recovery code or a history archive, and being asked for an
 * invitation. No test relies on an account made by another. Most share one browser and one server,
 * while the two tests that need a server to go down or to want an invitation start their own and
 * stop it in `finally`. What a page shows is awaited through selectors and notices, and what it
 * holds is then read from its global `kelvo`.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { encryptArchive } from '../src/core/transport/crypto.ts';
import { Person } from './support/person.ts';
import { TestServer } from './support/server.ts';
import { browser, server } from './support/stage.ts';
import { fillIn, Visitor } from './support/visitor.ts';

/**
 * Ten characters, the last of them a space. The history archive is encrypted with this exact
 * string and opened through the form, so a form that trimmed its password field could not open it.
 */
const PASSWORD = 'deux mots ';

/**
 * Two calls in one test stand for two devices: nothing that the first has stored is there for the
 * second.
 */
const arrive = (options = {}) => Visitor.arrive(browser, server, options);
/**
 * `first()` is needed because the same notice may be on the screen twice, and Playwright refuses
 * to wait for a locator with several matches. A notice still showing from an earlier step counts
 * too, so consecutive steps wait for different texts.
 */
const says = (page: Page, text: string) => page.locator('.toast', { hasText: text }).first().waitFor();

/**
 * Signs out through the app itself, without the dialogue of the settings. Should `logout` return a
 * promise, `evaluate` waits for it, so the reload cannot cut it short.
 */
async function signOut(page: Page): Promise<void> {
  await page.evaluate(() => kelvo.app.logout());
  await page.reload();
}

/**
 * Works from a page that is still loading, since it waits for the entry screen first. The file
 * exists in memory alone, and `name` is what the page gets to see as its file name.
 */
async function chooseFile(page: Page, name: string, content: string): Promise<void> {
  await page.waitForSelector('#onboarding');
  await page.press('[data-tab=restore]', 'Enter');
  // The wait has to be set up before the key is pressed, or the chooser could open with nobody
  // listening.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.press('#restore-file', 'Space')]);
  await chooser.setFiles({ name, mimeType: 'application/json', buffer: Buffer.from(content) });
}

test('an account and its key file, which opens it again on another device and in another language', async () => {
  const ana = await arrive();
  const { page } = ana;
  // A name made of blanks is no obstacle: the first objection is about the age, and the account
  // ends up with the default name that is read on the laptop below.
  await page.fill('#create-name', '   ');
  await page.click('#btn-create');
  await says(page, '18 ans');
  // Besides the notice, the focus has to land on the box that is missing.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('create-age');
  await page.check('#create-age');
  await page.click('#btn-create');
  await says(page, 'accepter les conditions');
  await page.check('#create-terms');
  await page.click('#btn-create');
  await page.waitForSelector('#identity-reveal');
  // `isVisible` answers at once instead of waiting, so it may be asked only after the reveal
  // screen has been seen.
  expect(await page.isVisible('#onboarding-tabs')).toBe(false);

  // Seven characters, 'deux mo', are one short of the eight that the notice demands; the full
  // password has ten.
  await page.fill('#backup-password', PASSWORD.slice(0, 7));
  await page.click('#btn-download-backup');
  await says(page, '8 caractères');
  await page.fill('#backup-password', PASSWORD);
  const [file] = await Promise.all([page.waitForEvent('download'), page.click('#btn-download-backup')]);
  // `path()` resolves when the download is finished, so the text read here is complete.
  const backup = await readFile(await file.path(), 'utf8');
  await page.click('#btn-start');
  const id = await ana.online();
  expect(file.suggestedFilename()).toBe(`kelvo-${id}.kelvo.json`);
  expect(ana.complaints).toEqual([]);

  const laptop = await arrive();
  // The notices on this device are English from here on, and the restored account must leave that
  // choice alone, as the check of `lang` shows.
  await laptop.page.click('[data-lang=en]');
  await chooseFile(laptop.page, 'holiday.json', 'no json');
  await laptop.page.getByText('Unrecognised format').waitFor();
  // Submitting is still possible after a file that was not recognised; the answer is then about
  // the file and not about the password.
  await laptop.page.fill('#restore-password', 'wrong');
  await laptop.page.keyboard.press('Enter');
  await says(laptop.page, 'not a Kelva backup');
  await chooseFile(laptop.page, file.suggestedFilename(), backup);
  await laptop.page.getByText('Key backup recognised').waitFor();
  // Nothing has been typed since 'wrong', so the good file now fails on its password.
  await laptop.page.click('#form-restore [type=submit]');
  await says(laptop.page, 'Wrong password');
  await laptop.page.fill('#restore-password', PASSWORD);
  await laptop.page.keyboard.press('Enter');
  await says(laptop.page, 'Account restored');
  expect(await laptop.online()).toBe(id);
  expect(await laptop.page.evaluate(() => [kelvo.app.me!.name, document.documentElement.lang])).toEqual([
    'Utilisateur Kelva',
    'en',
  ]);

  // Brought back while the server is away, the account stays, whatever is typed next
  await signOut(laptop.page);
  // The file is chosen before the line is cut, so that only the restore itself meets the missing
  // server.
  await chooseFile(laptop.page, file.suggestedFilename(), backup);
  await laptop.page.context().setOffline(true);
  // The right password comes first: it opens the keys, and only the server is lacking. The wrong
  // one after it must not undo what the first round has put on the device.
  for (const [password, answer] of [
    [PASSWORD, 'Server unreachable'],
    ['wrong', 'Wrong password'],
  ] as const) {
    await laptop.page.fill('#restore-password', password);
    await laptop.page.keyboard.press('Enter');
    await says(laptop.page, answer);
  }
  await laptop.page.context().setOffline(false);
  await laptop.page.reload();
  // No password is given after this reload, so the id can only come from what the device had kept.
  expect(await laptop.online()).toBe(id);

  // Once the account is deleted, the other device says so, and the file opens nothing any more
  await page.click('[data-nav=settings]:visible');
  await page.click('[data-key="settings.deleteAccount"]');
  // Deleting takes two steps: the account's own id has to be typed and entered, and then the
  // danger button pressed.
  await page.fill('.modal input', id);
  await page.keyboard.press('Enter');
  await page.click('.modal .btn--danger');
  await says(page, 'Compte supprimé');
  await page.waitForSelector('#onboarding:not(.hidden)');
  // The laptop is still signed in to the same account and gets this dialogue without doing
  // anything.
  await laptop.page.locator('.modal', { hasText: 'This account has been deleted' }).waitFor();
  await signOut(laptop.page);
  await chooseFile(laptop.page, file.suggestedFilename(), backup);
  // The password is the right one, which makes the answer one about the account and not about the
  // file.
  await laptop.page.fill('#restore-password', PASSWORD);
  await laptop.page.keyboard.press('Enter');
  await says(laptop.page, 'no backup can open it');
  // The refused restore must leave no account behind, or the page would open on it now.
  await laptop.page.reload();
  await laptop.page.waitForSelector('#onboarding:not(.hidden)');
});

test('the recovery code brings back what the server keeps, however it is typed', async () => {
  const ana = await arrive();
  await fillIn(ana.page, 'Ana');
  await ana.page.fill('#backup-password', PASSWORD);
  // Only the answer gets lost: whoever leaves it at that has the code
  await ana.page.route('**/api/vault', async route => {
    // The request really reaches the server, which can store the vault, and only then does the
    // page see a network failure. It cannot know which of the two happened, hence the cautious
    // wording that is awaited next.
    await route.fetch();
    await route.abort();
  });
  await ana.page.click('#btn-save-vault');
  await ana.page.waitForSelector('#vault-reveal:has-text("vaut peut-être déjà")');
  const code = await ana.page.innerText('#vault-code');
  await ana.page.unroute('**/api/vault');
  await ana.page.click('#btn-save-vault');
  await ana.page.waitForSelector('#vault-reveal:has-text("il ne sera plus affiché")');
  // The second attempt has to keep the code of the first. With a new one, whoever had written down
  // the code after the lost answer would hold a useless one.
  expect(await ana.page.innerText('#vault-code')).toBe(code);
  await ana.page.click('#btn-start');
  const id = await ana.online();

  const { page } = await arrive();
  await page.click('[data-tab=restore]');
  await page.fill('#restore-password', PASSWORD);
  // From nothing typed, through letters that a code does not contain and a well-formed code that
  // nobody has, to the real one in lower case with blanks for hyphens, so that 'ABCDE-23456' would
  // be typed as 'abcde 23456'. The real one must come last, because it leaves the entry screen.
  for (const [typed, answer] of [
    ['', 'Saisissez votre code'],
    ['OOOOO-IIIII', 'sans O ni I'],
    ['22222-22222-22222-22222-22222', 'Code de récupération inconnu'],
    [code.toLowerCase().replaceAll('-', ' '), 'Compte restauré'],
  ] as const) {
    await page.fill('#restore-code', typed);
    await page.press('#restore-code', 'Enter');
    await says(page, answer);
  }
  expect(await page.evaluate(() => kelvo.app.me!.id)).toBe(id);

  // Its owner has changed phones: the vault is there, and he can renew it
  const former = await ana.page.evaluate(() => kelvo.app.device!.id);
  await page.evaluate(id => kelvo.app.removeDevice(id), former);
  await page.click('[data-nav=settings]:visible');
  await page.click('[data-key="settings.vault"]');
  await page.locator('.modal', { hasText: 'lié à un appareil retiré depuis' }).waitFor();
  expect(await page.isVisible('.modal >> text=Supprimer le coffre')).toBe(true);
});

test('another account’s records are erased only with consent, and its archive brings them back', async () => {
  const ana = await arrive();
  const { page } = ana;
  const anaId = await ana.signUp('Ana');
  // The group gives the archive something to be recognised by later. The password goes in as an
  // argument because a function run in the page cannot see the constants of the test.
  const archive = await page.evaluate(async password => {
    await kelvo.app.createGroupChat({ name: 'Les voisins', memberIds: [] });
    return JSON.stringify(await kelvo.app.exportHistory(password));
  }, PASSWORD);
  await signOut(page);

  await fillIn(page, 'Bo');
  await page.waitForSelector('.modal');
  // Declining must free the form again. After the reload the same name brings the same question,
  // so the refusal was not taken for consent.
  await page.keyboard.press('Escape');
  await page.waitForSelector('#btn-create:enabled');
  await page.reload();
  await fillIn(page, 'Bo');
  await page.click('.modal .btn--danger');
  await page.click('#btn-start');
  expect(await ana.online()).not.toBe(anaId);
  // The group of the first account must not show up under the second.
  expect(await page.evaluate(() => kelvo.app.chatsList().length)).toBe(0);
  await signOut(page);

  await chooseFile(page, 'historique.json', archive);
  await page.getByText('Archive d’historique reconnue').waitFor();
  await page.fill('#restore-password', PASSWORD);
  await page.click('#form-restore [type=submit]');
  // Now it is the second account's records that stand in the way, so consent is asked for in this
  // direction as well.
  await page.click('.modal .btn--danger');
  await page.getByText('Les voisins').first().waitFor();
  expect(await ana.online()).toBe(anaId);
});

test('a page that is closed during a restore opens on the entry screen, and the same road brings every message', async () => {
  // Registers an account without a browser, so that its keys can be put into a handmade archive
  // that the server will accept.
  const { id, keys } = await Person.create(server);
  const chat = { id: 'dm_a', type: 'direct', name: 'Léa', memberIds: [], updatedAt: 1, unread: 0 };
  // Enough messages for at least three piles; with fewer, `reached` would never resolve. Their ids
  // run from m_0 to m_1199.
  const messages = Array.from({ length: 1200 }, (_, n) => ({ id: `m_${n}`, chatId: chat.id, ts: n, kind: 'text', text: `${n}` }));
  const payload = { me: { id, name: 'Ana' }, identity: keys, contacts: [], chats: [chat], messages, files: [] };
  const archive = JSON.stringify(await encryptArchive(payload, PASSWORD));
  const ana = await arrive();
  const { page } = ana;
  const restore = async () => {
    await chooseFile(page, 'historique.json', archive);
    await page.fill('#restore-password', PASSWORD);
    await page.click('#form-restore [type=submit]');
  };
  await page.waitForSelector('#onboarding');
  // The page ends while the third pile of messages is on its way to the disk
  const reached = page.evaluate(() => {
    const { transaction } = IDBDatabase.prototype;
    let piles = 0;
    return new Promise<void>(resolve => {
      IDBDatabase.prototype.transaction = function (stores, mode) {
        if (String(stores) !== 'messages' || mode !== 'readwrite' || ++piles < 3) return transaction.call(this, stores, mode);
        resolve();
        // Swallows what is put and never reports completion, so the restore stays stuck with two
        // piles written.
        return { objectStore: () => ({ put() {} }) } as unknown as IDBTransaction;
      };
    });
  });
  await restore();
  await reached;
  // The reload also discards the patched prototype. `restore` then waits for the entry screen,
  // which proves that the half-filled device did not start as an account.
  await page.reload();
  await restore();
  expect(await ana.online()).toBe(id);
  // Counts in the database itself, independent of how many messages the app has loaded. The first
  // two piles were written twice, so exactly 1200 means that nothing is missing and nothing
  // doubled.
  const stored = await page.evaluate(
    () =>
      new Promise(resolve => {
        const database = indexedDB.open('kelvo');
        database.onsuccess = () => {
          const count = database.result.transaction('messages').objectStore('messages').count();
          count.onsuccess = () => resolve(count.result);
        };
      }),
  );
  expect(stored).toBe(messages.length);
});

test('a server that is away is asked again, and one that wants an invitation says so', async () => {
  const club = await TestServer.start({ KELVA_INVITES: 'club' });
  try {
    const page = await browser.newPage();
    let asked = 0;
    // The first request passes. The second is held until the server is dead, so that it surely
    // finds nobody.
    await page.route('**/api/config', async request => {
      // The start has asked before, and loads the screen meanwhile
      if (++asked === 2) await club.kill();
      await request.continue();
    });
    await page.goto(club.url);
    await page.waitForSelector('#server-state[data-state=down]');
    await fillIn(page, 'Ana');
    await says(page, 'vérifiez votre connexion');
    await page.unroute('**/api/config');
    await club.start();
    await page.click('#server-state-retry');
    await page.waitForSelector('#invite-field');
    // The person's own line: nobody has to press for it, and no field goes when it drops
    await page.route('**/api/config', route => route.abort());
    await page.reload();
    await page.waitForSelector('#server-state[data-state=down]');
    await page.unroute('**/api/config');
    // The first return of the line must bring the field without a press on the retry button; the
    // second drop happens with the field already there, and it must still be there afterwards.
    for (const isOffline of [true, false, true, false]) {
      await page.context().setOffline(isOffline);
      if (!isOffline) await page.waitForSelector('#invite-field');
    }
    await fillIn(page, 'Ana');
    await page.click('#btn-create');
    await says(page, 'code d’invitation valide');
    // The blanks around the code must not count.
    await page.fill('#create-invite', ' club ');
    await page.press('#create-invite', 'Enter');
    await page.waitForSelector('#identity-reveal');
  } finally {
    await club.stop();
  }
});

test('whoever is signed in when a server loses its data, and now wants an invitation, is asked for the code', async () => {
  const club = await TestServer.start();
  // Declared outside `try` so that `finally` can reach it; it stays undefined if the test fails
  // before the second server starts.
  let later: TestServer | undefined;
  try {
    const ana = await Visitor.arrive(browser, club);
    const { page } = ana;
    const id = await ana.signUp('Ana');
    await club.stop();
    // The same port makes the page reconnect to what it takes for its old server, which now knows
    // nothing of the account.
    later = await TestServer.start({ KELVA_INVITES: 'club' }, club.port);
    await page.waitForSelector('.modal [name=invite]');
    await page.keyboard.press('Escape');
    // Without this wait the next `fill` could still hit the dialogue that is closing.
    await page.waitForSelector('.modal', { state: 'detached' });
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange'))); // back with the code
    await page.fill('.modal [name=invite]', 'clubs');
    await page.keyboard.press('Enter');
    await says(page, 'code d’invitation valide');
    await page.fill('.modal [name=invite]', 'club');
    await page.click('.modal .btn--primary');
    await page.waitForSelector('.modal', { state: 'detached' });
    // The account must come back under its old id, not as a new one.
    expect(await page.evaluate(() => [kelvo.app.status, kelvo.app.me!.id])).toEqual(['online', id]);
  } finally {
    await later?.stop();
    await club.stop();
  }
});

test('who comes by an insecure address reads why nothing starts, in the theme of the system', async () => {
  const ana = await arrive({ colorScheme: 'dark' });
  const { page } = ana;
  // Init scripts run before the page's own, but only from the next load on, hence the reload.
  await page.addInitScript(() => Object.defineProperty(globalThis, 'isSecureContext', { value: false }));
  await page.reload();
  await page.waitForSelector('[data-theme=dark] h2:text("Origine non sécurisée")');
  expect(await ana.flaws()).toEqual([]);
});

test('the keyboard alone is enough, and a checker finds nothing serious in either theme', async () => {
  for (const colorScheme of ['light', 'dark'] as const) {
    // Starts in the opposite scheme, so that `emulateMedia` is a real change: the round for
    // 'light' arrives in dark and must turn light while the page is open.
    const ana = await arrive({ colorScheme: colorScheme === 'dark' ? 'light' : 'dark' });
    const { page } = ana;
    await page.waitForSelector('#server-state[data-state=ok]');
    await page.emulateMedia({ colorScheme }); // the system changes it in the evening
    await page.waitForSelector(`[data-theme=${colorScheme}]`);
    expect(await ana.flaws()).toEqual([]);
    await page.press('[data-tab=restore]', 'Enter');
    expect(await ana.flaws()).toEqual([]);
    await page.press('[data-tab=create]', 'Enter');

    await ana.tabTo('#create-name');
    await page.keyboard.type('Ana');
    await ana.tabTo('#create-age');
    await page.keyboard.press('Space');
    await ana.tabTo('#create-terms');
    await page.keyboard.press('Space');
    await ana.tabTo('#btn-create');
    await page.keyboard.press('Enter');
    await page.waitForSelector('#identity-reveal');
    expect(await ana.flaws()).toEqual([]);
    await ana.tabTo('#btn-start');
    await page.keyboard.press('Enter');
    await ana.online();
    await page.context().close();
  }
});
