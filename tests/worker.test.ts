/*
 * Runs built copies of the application in a real browser to check that its service worker starts
 * it without a network and replaces it with a newer build without disturbing anyone. The server,
 * the browser and the three builds are made once for all tests, while each test gets a site of its
 * own that begins with the build 'old'. A test then switches the served folder or disturbs the
 * connection, has the page look for an update, and reads the page's global `builds` to tell which
 * version runs.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import type {} from '../src/app.ts';
import { openBrowser } from './support/browser.ts';
import { TestServer } from './support/server.ts';
import { Shell } from './support/shell.ts';
import { buildSite, Site } from './support/site.ts';
import { introduce, Visitor } from './support/visitor.ts';

let server: TestServer;
let browser: Browser;
let folders: Record<'old' | 'text' | 'next', string>;
/**
 * Replaced before each test, so helpers read it when they are called and must not keep a copy.
 */
let site: Site;

beforeAll(async () => {
  // Starts at once, so the builds, made one after another, overlap with the start of the server
  // and the browser. The first argument is the name that `builds` later shows in the page. 'old'
  // and 'text' share a version number, so an update between them has to be noticed without a
  // change of version.
  const building = (async () => ({
    old: await buildSite('old', '1.203.5'),
    text: await buildSite('text', '1.203.5'),
    next: await buildSite('next'),
  }))();
  [server, browser, folders] = await Promise.all([TestServer.start(), openBrowser(), building]);
});
beforeEach(async () => {
  site = await Site.open(server, folders.old);
  onTestFinished(() => site.close());
});
afterAll(async () => {
  await browser?.close();
  await server?.stop();
  for (const folder of Object.values(folders)) rmSync(folder, { recursive: true, force: true });
});

/**
 * `as const` keeps the type at the literal 'allow', where a plain object would widen it to string.
 */
const WORKER = { serviceWorkers: 'allow' } as const;

/** Someone whose browser has kept the application. */
async function settle(name: string): Promise<Visitor> {
  const visitor = await Visitor.arrive(browser, site, WORKER);
  await visitor.signUp(name);
  // The controller is null until a worker has taken the page over. Without this wait, a test could
  // change the site before anything stands between it and the page.
  await visitor.page.waitForFunction(() => navigator.serviceWorker.controller);
  return visitor;
}

/** Has the page look for an update, as it does when it comes back to the front. */
const comeBack = (page: Page) => page.evaluate(() => void document.dispatchEvent(new Event('visibilitychange')));

/**
 * Gives back the id of a group without other members. `buildsOf` needs at least one conversation
 * to open, so tests call this before it.
 */
const newGroup = (page: Page) => page.evaluate(() => kelvo.app.createGroupChat({ name: 'Club', memberIds: [] }).id);

/** The builds of the first screen and of the conversation, which is loaded when one opens. */
async function buildsOf(page: Page): Promise<string[]> {
  // A page that has just been loaded anew has no `ui` yet. The code of the conversation comes only
  // when one opens, so `builds.chat` is read after `openChat`, and a mix of two versions would
  // show as two different names.
  await page.waitForFunction(() => globalThis.kelvo?.ui);
  await page.evaluate(() => kelvo.ui!.openChat([...kelvo.app.chats.keys()][0]!));
  return page.evaluate(() => [builds.app!, builds.chat!]);
}

/** Counts the loads of a page from now on. */
function loadsOf(page: Page): () => number {
  // Starts at zero with the call, so loads that have already ended do not count. The function
  // given back reads the current number each time.
  let loads = 0;
  page.on('load', () => {
    loads += 1;
  });
  return () => loads;
}

/**
 * The wait goes on across a reload, and `?.` bears the moments in which the new document has not
 * set `builds` yet.
 */
const becomes = (page: Page, build: string) => page.waitForFunction(build => globalThis.builds?.app === build, build);

test('after one visit the application starts without a network, opens any conversation, and sends what was written there', async () => {
  const ana = await Visitor.arrive(browser, site, WORKER);
  const loads = loadsOf(ana.page);
  await ana.signUp('Ana');
  const bo = await Visitor.arrive(browser, site);
  await bo.signUp('Bo');
  await introduce(ana, bo);
  await ana.page.waitForFunction(() => navigator.serviceWorker.controller);
  expect(loads()).toBe(0); // taken over, but not loaded anew

  // From here on, pages must come from what the worker has kept. The address with a query differs
  // from the one visited before, and must start the application all the same.
  site.fail();
  await ana.page.goto(`${site.url}/?action=new`);
  await ana.page.click('.row');
  await ana.page.fill('#composer-input', 'Dans le train');
  await ana.page.keyboard.press('Enter');
  await ana.page.getByText('Dans le train').first().waitFor();
  await ana.page.goto(`${site.url}/legal/cgu.html`);
  // The default would be 'none', so this shows that the styles of the page have come as well as
  // its text.
  expect(await ana.page.evaluate(() => getComputedStyle(document.body).maxWidth)).toBe('880px');
  await ana.page.goto(site.url);

  site.recover();
  await bo.page.waitForFunction(() => [...kelvo.app.messages.values()].flat().some(({ text }) => text === 'Dans le train'));
});

test.for(['text', 'next'] as const)('an update (%s) loads each page anew once, as soon as it is free', async update => {
  const { page } = await settle('Ana');
  await newGroup(page);
  // Pages of one context share the worker, so a new version that takes over concerns both of them.
  const other = await page.context().newPage();
  await other.goto(site.url);
  await other.waitForFunction(() => globalThis.kelvo?.app.status === 'online');
  const loads = [loadsOf(page), loadsOf(other)];

  site.serve(folders[update]);
  // Marks this page as busy. The other one is free and finds the update, but must not take it over
  // while this one still needs the old files.
  await page.evaluate(() => document.body.classList.add('in-call'));
  await comeBack(other);
  await other.waitForFunction(async () => (await navigator.serviceWorker.getRegistration())?.waiting);
  await comeBack(other);
  expect(await buildsOf(page)).toEqual(['old', 'old']); // its files are still there
  const later = await page.context().newPage();
  await later.goto(site.url);
  // A page opened in between may be of either version, but its two parts must be of the same one:
  // the set of both names has one member.
  expect(new Set(await buildsOf(later)).size).toBe(1);

  // The dialog opens before the call ends, so at each moment one of the two pages is busy.
  await other.click('.rail [data-nav=settings]');
  await other.click('[data-key="settings.logout"]');
  await other.waitForSelector('.modal');
  await page.evaluate(() => document.body.classList.remove('in-call'));
  await comeBack(page);
  // That nothing happens cannot be waited for, so an unwanted reload gets a second to show itself.
  await page.waitForTimeout(1000);
  expect([await page.evaluate(() => builds.app), await other.isVisible('.modal')]).toEqual(['old', true]);
  await other.keyboard.press('Escape');
  for (const free of [page, other]) await becomes(free, update);
  expect(await buildsOf(page)).toEqual([update, update]);
  await expect.poll(() => loads.map(count => count())).toEqual([1, 1]); // the last one may still lack a picture

  await becomes(later, update);
  // Without the network, both names can be the new ones only if the whole update has been kept.
  site.fail();
  await other.reload();
  expect(await buildsOf(other)).toEqual([update, update]);
});

/** Has the page look for an update, and waits until its installation has ended, whatever came of it. */
const tryUpdate = (page: Page) =>
  page.evaluate(async () => {
    const registration = (await navigator.serviceWorker.getRegistration())!;
    // Rejects when the worker's script cannot be fetched, which is one of the outcomes the tests
    // want.
    await registration.update().catch(() => {});
    const worker = registration.installing;
    // The first change of state after installing is either to installed or to redundant, so this
    // ends on success and on failure alike.
    if (worker) await new Promise(resolve => worker.addEventListener('statechange', resolve));
  });

test('an update that breaks off, or is replaced on its way, leaves the version before it whole, and is made up for', async () => {
  const { page } = await settle('Ana');
  await newGroup(page);
  // Reloads without the network, so that only kept files can answer, and then lets the site answer
  // again for the next attempt.
  const isStillOld = async () => {
    site.fail();
    await page.reload();
    expect(await buildsOf(page)).toEqual(['old', 'old']);
    site.recover();
  };
  site.serve(folders.text);
  site.fail(12);
  await tryUpdate(page);
  await isStillOld();
  site.serve(folders.next, 12);
  await tryUpdate(page);
  await isStillOld();

  site.serve(folders.next);
  const returned = async () => {
    await comeBack(page);
    return page.evaluate(() => globalThis.builds?.app);
  };
  // The page may be loading anew at this moment
  await expect.poll(() => returned().catch(() => null), { interval: 2000 }).toBe('next');
  expect(await buildsOf(page)).toEqual(['next', 'next']);
});

/** Former versions have kept a proxy's notice in the place of their files. */
async function keepNotices(): Promise<void> {
  // Runs inside the page, so it can use nothing from this module. The name of the cache carries
  // the version given to the build 'old'.
  const cache = await caches.open('kelvo-1.203.5');
  for (const { url } of await cache.keys()) {
    const notice = new Response('<h1>Maintenance</h1>', { headers: { 'content-type': 'text/html' } });
    if (url.includes('/assets/')) await cache.put(url, notice);
  }
}

test('a notice in the place of the new files during an update leaves the version before it whole, and is made up for', async () => {
  const { page } = await settle('Ana');
  await newGroup(page);
  // Set before the new build is served, so that no request can reach its real files first.
  site.isClosed = true;
  site.serve(folders.next);
  await tryUpdate(page);
  await page.reload();
  expect(await buildsOf(page)).toEqual(['old', 'old']);
  // Spoils the kept files of the old version too. The page is already running, so it can still ask
  // for the update that replaces them.
  await page.evaluate(keepNotices);
  site.isClosed = false;
  await comeBack(page).catch(() => {}); // unless it is loading anew already
  await becomes(page, 'next');
  expect(await buildsOf(page)).toEqual(['next', 'next']);
});

test('a page that comes up white is whole again after a reload, though another one stays open', async () => {
  const { page } = await settle('Ana');
  await page.evaluate(keepNotices);
  const other = await page.context().newPage();
  for (const white of [page, other]) await white.goto(site.url);
  // Makes sure that the damage has taken effect: the notice came in place of the script, so
  // nothing has set `builds`.
  expect(await other.evaluate(() => globalThis.builds)).toBeUndefined();
  site.serve(folders.next);
  // The page may reload by itself in the same moment, which ends the one that was asked for
  const reloaded = async () => {
    await page.reload({ timeout: 5000 }).catch(() => {});
    return page.evaluate(() => globalThis.builds?.app).catch(() => {});
  };
  await expect.poll(reloaded, { interval: 2000 }).toBe('next');
});

test('a request that never gets an answer, and a question that nobody answers, keep no update away', async () => {
  const { page } = await settle('Ana');
  await Shell.around(page, { demanderNotifications: () => new Promise(() => {}) });
  await page.waitForFunction(() => globalThis.kelvo?.app.status === 'online');
  site.ignore('/icon.svg');
  // The site leaves this request open, yet the text arrives, since the worker answers from its own
  // copy. What stays open is the request behind it.
  await page.evaluate(async () => (await fetch('/icon.svg')).text());
  site.serve(folders.next);
  await comeBack(page);
  await becomes(page, 'next');
});

test('an update waits for the end of a sentence, and for the answer to a message that is quoted', async () => {
  const { page } = await settle('Ana');
  const chatId = await newGroup(page);
  await buildsOf(page);
  await page.evaluate(id => kelvo.app.sendText(id, 'À quelle heure ?'), chatId);
  const question = page.locator('.msg', { hasText: 'À quelle heure ?' });
  await question.hover();
  await question.getByTitle('Répondre', { exact: true }).click();
  const idle = await page.context().newPage();
  await idle.goto(site.url);
  await idle.waitForFunction(() => globalThis.kelvo?.app.status === 'online');
  site.serve(folders.next);
  await comeBack(page);
  let typed = '';
  const type = async (seconds: number) => {
    // Four characters at 50 ms each make about five words a second, with no pause long enough to
    // pass for the end of the sentence.
    for (const end = Date.now() + seconds * 1000; Date.now() < end; typed += 'mot ')
      await page.keyboard.type('mot ', { delay: 50 });
  };
  // Keeps typing until the new version is installed and waiting, as a pause before that would let
  // it in early.
  while (!(await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.waiting))) await type(1);
  await type(3);
  expect(await page.inputValue('#composer-input')).toBe(typed);
  await comeBack(idle); // its update would take away the files that the other still has to load
  // Nobody types any more, so now only the quoted message holds the update back.
  await page.waitForTimeout(7000);
  expect(await page.evaluate(() => [builds.app, kelvo.ui!.chat!.replyTo?.text])).toEqual(['old', 'À quelle heure ?']);
  expect(await idle.evaluate(() => builds.app)).toBe('old');
  await page.keyboard.press('Enter');
  await becomes(page, 'next');
  await page.waitForFunction(() => globalThis.kelvo?.ui);
  const answer = await page.evaluate(async id => (await kelvo.app.openChat(id)).at(-1), chatId);
  // `typed` ends with the space after its last word, which the sent text lacks.
  expect(answer).toMatchObject({ text: typed.trim(), replyTo: { text: 'À quelle heure ?' } });
});

/** Has the next version installed, but not taken over until the page is loaded anew. */
async function letUpdateWait(page: Page): Promise<void> {
  // The class lives only in this document. A reload drops it, and the new document meets a waiting
  // update without being busy.
  await page.evaluate(() => document.body.classList.add('in-call'));
  site.serve(folders.next);
  await tryUpdate(page);
}

test('a sentence begun while the application still connects is not cut off by an update', async () => {
  const { page } = await settle('Ana');
  await newGroup(page);
  // Holds the answer back until `connect()` is called, so the page can be used while it is still
  // connecting.
  const connect = site.ignore('/api/auth/challenge');
  await page.evaluate(() => {
    const opening = indexedDB.open('kelvo');
    return new Promise<void>(resolve => {
      opening.onsuccess = () => {
        const change = opening.result.transaction('kv', 'readwrite');
        change.objectStore('kv').delete('token');
        // Waits for the transaction to complete, not just for the request, so that the reload
        // cannot find the token still there.
        change.oncomplete = () => resolve();
      };
    });
  });
  await letUpdateWait(page);
  await page.reload();
  expect(await buildsOf(page)).toEqual(['old', 'old']);
  await page.locator('#composer-input').pressSequentially('Une phrase ', { delay: 50 });
  connect();
  // Sixteen characters at 150 ms take about 2.4 seconds, so the typing goes on well after the
  // connection is made.
  await page.locator('#composer-input').pressSequentially('qui commence tôt', { delay: 150 });
  expect(await page.inputValue('#composer-input')).toBe('Une phrase qui commence tôt');
  expect(await page.evaluate(() => builds.app)).toBe('old');
  await becomes(page, 'next');
});

test('an update comes to a page whose start fails, and may mend it', async () => {
  const { page } = await settle('Ana');
  // Runs before the scripts of each document that follows, so opening the database fails in the
  // new version as well.
  await page.addInitScript(() => Object.assign(indexedDB, { open: () => null }));
  await page.reload();
  await page.getByText('Démarrage impossible').waitFor();
  site.serve(folders.next);
  await page.reload();
  await becomes(page, 'next');
});

test('a dialog that nobody has touched for an hour keeps no other page from an update, and stays open', async () => {
  const { page } = await settle('Ana');
  const forgotten = await page.context().newPage();
  // Must come before the page is loaded, so that its timers run on the clock that is moved forward
  // below.
  await forgotten.clock.install();
  await forgotten.goto(site.url);
  await forgotten.click('.rail [data-nav=settings]');
  await forgotten.click('[data-key="settings.logout"]');
  await forgotten.waitForSelector('.modal');
  site.serve(folders.next);
  await tryUpdate(page);
  await comeBack(page);
  await page.waitForTimeout(1000);
  expect(await page.evaluate(() => builds.app)).toBe('old');
  await forgotten.clock.fastForward(3_600_000);
  // Locks are shared by the pages of one origin, so this page can see when the forgotten one has
  // let go.
  await page.waitForFunction(async () => !(await navigator.locks.query()).held!.some(({ name }) => name === 'kelvo-occupe'));
  await comeBack(page).catch(() => {}); // unless it is loading anew already
  await becomes(page, 'next');
  expect([await forgotten.evaluate(() => builds.app), await forgotten.isVisible('.modal')]).toEqual(['old', true]);
  await forgotten.keyboard.press('Escape');
  await becomes(forgotten, 'next');
});

test('an invitation that is opened while an update waits is not lost', async () => {
  const { page } = await settle('Ana');
  await letUpdateWait(page);
  await page.goto(`${site.url}/?invited#add=kl-2222-3333`);
  await page.waitForSelector('.modal');
  await page.waitForTimeout(1000);
  expect(await page.inputValue('.modal input')).toMatch(/2222-3333/i);
});

test('"Recharger" loads the new version at once, and the conversation is open again', async () => {
  const { page } = await settle('Ana');
  const chatId = await newGroup(page);
  await buildsOf(page);
  await page.waitForSelector('#version-banner');
  site.serve(folders.next);
  await page.getByRole('button', { name: 'Recharger' }).click();
  await becomes(page, 'next');
  // `buildsOf` would open a conversation by itself, so the test looks at the active one instead.
  await page.waitForFunction(id => globalThis.kelvo?.ui?.activeChatId === id, chatId);
  // A banner missing before the server's version is known would prove nothing.
  await page.waitForFunction(() => kelvo.app.serverConfig?.version);
  expect(await page.isVisible('#version-banner')).toBe(false);
});

test('a notice that stands in the place of the application for a while is not kept as the application', async () => {
  const { page } = await settle('Ana');
  await newGroup(page);
  const folder = mkdtempSync(join(tmpdir(), 'kelva-closed-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'index.html'), '<h1>Maintenance</h1>');
  mkdirSync(join(folder, 'moteur-pdf'));
  writeFileSync(join(folder, 'moteur-pdf', 'a.html'), '<h1>Maintenance</h1>');
  site.serve(folder);
  await page.reload();
  await page.evaluate(async () => (await fetch('/')).text()); // behind the page's own look for a newer one
  await page.evaluate(async () => (await fetch('/moteur-pdf/a.html')).text());
  // Looks through all caches, whatever their names.
  expect(await page.evaluate(async () => caches.match('/moteur-pdf/a.html').then(Boolean))).toBe(false);
  site.fail();
  await page.reload();
  expect(await buildsOf(page)).toEqual(['old', 'old']);
});

test('replaced terms are read at once', async () => {
  const { page } = await settle('Ana');
  const seen = await page.evaluate(async () => {
    const names = (await caches.keys()).filter(name => !name.startsWith('kelvo-moteur')); // the PDF engine has its own
    const cache = await caches.open(names[0]!);
    // Puts a recognisable old text in the place of the kept terms. Had the worker answered from
    // the cache first, 'vieux' would come back.
    await cache.put('/legal/cgu.html', new Response('vieux', { headers: { 'content-type': 'text/html' } }));
    return { names, terms: await (await fetch('/legal/cgu.html')).text() };
  });
  expect(seen.names).toEqual(['kelvo-1.203.5']);
  expect(seen.terms).toContain('Conditions générales');
});
