/*
 * Watches the app start and fetch its parts under poor conditions: a line that fails, a part that
 * comes late, files that the server no longer has, an account stored under another id. One server
 * and one browser serve all tests, but the tests open pages of their own and so do not depend on
 * one another. The usual way is to catch requests by the name of the asset, press something, look
 * at what the person sees meanwhile, and then let the requests through. Two tests prepare an
 * account directly through the store in a lab page before they load the app.
 */
import type { Browser } from 'playwright';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type {} from '../src/app.ts';
import { Lab, openBrowser } from './support/browser.ts';
import { TestServer } from './support/server.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let server: TestServer;
let browser: Browser;
beforeAll(async () => {
  // The public address set here differs from the one that the pages are loaded from. The test
  // about links for others expects exactly this value.
  server = await TestServer.start({ KELVA_PUBLIC_URL: 'https://kelva.example' });
  browser = await openBrowser();
});
afterAll(async () => {
  // If the start failed, one of these is still undefined. The question mark keeps the clean-up
  // from adding an error of its own.
  await browser?.close();
  await server?.stop();
});

test('a newcomer sees the entry screen, then the list, which a reload keeps; a page older than its server offers one', async () => {
  const ana = await Visitor.arrive(browser, server);
  const { page } = ana;
  await page.waitForSelector('#form-create');
  expect(await page.isVisible('#list-body')).toBe(false);

  const id = await ana.signUp('Ana');
  await page.waitForSelector('#list-body');
  expect(await page.isVisible('#onboarding')).toBe(false);

  await page.reload();
  // The same id shows that the reload found the stored account again.
  expect(await ana.online()).toBe(id);
  await page.waitForSelector('#list-body');
  expect(await page.isVisible('#onboarding')).toBe(false);
  expect(ana.complaints).toEqual([]);

  // From here on the page asks for files that the server says it does not have, which is what a
  // page meets after its server has moved on. The settings have not been opened yet, so pressing
  // their tab has to fetch something.
  await page.route('**/assets/*', request => request.fulfill({ status: 404 }));
  await page.click('.rail [data-nav=settings]');
  await page.waitForSelector('#version-banner');
  // Lifted before the button is pressed, since the reloaded page needs the same assets.
  await page.unroute('**/assets/*');
  await page.getByRole('button', { name: 'Recharger' }).click();
  await page.waitForSelector('#version-banner', { state: 'detached' });
  await ana.online();
  await page.click('.rail [data-nav=settings]');
  await page.waitForSelector('.settings');
});

test('whom the line fails at the start gets the entry screen when it is back, and then the language that he asked for', async () => {
  // Requests that a service worker makes do not pass through page.route, so it must be kept out
  // for the failures to take effect.
  const page = await browser.newPage({ serviceWorkers: 'block' });
  onTestFinished(() => page.close());
  const fail = (path: string) => page.route(path, request => request.abort());
  // Has to come before the page loads, so that the timers the app sets are under the test's
  // control.
  await page.clock.install();
  await fail('**/assets/onboarding*');
  await page.goto(server.url);
  await page.getByText('Démarrage impossible').waitFor();
  await page.unroute('**/assets/onboarding*');
  // The line is back by now, and ten seconds pass at once. The page has to recover by itself:
  // nothing is pressed in between.
  await page.clock.fastForward(10_000);
  await page.waitForSelector('#form-create');

  await fail('**/assets/english*');
  await page.click('[data-lang=en]');
  // Either message will do. first() is needed because a locator that matches two elements would
  // make the wait fail.
  await page.getByText('Serveur injoignable').or(page.getByText('Kelva a été mis à jour')).first().waitFor();
  await page.unroute('**/assets/english*');
  // The same button as before: the failed attempt must not be remembered as the final answer.
  await page.click('[data-lang=en]');
  await page.getByRole('button', { name: 'Create my Kelva account' }).waitFor();
});

test('whom the line fails at the first press of a tab, a search or a menu is told, and has each at the next press', async () => {
  const ana = await Visitor.arrive(browser, server, { serviceWorkers: 'block' });
  const { page } = ana;
  await ana.signUp('Ana');
  // void keeps the new chat from becoming the result, which evaluate would have to carry over to
  // the test.
  await page.evaluate(() => void kelvo.app.createGroupChat({ name: 'Chorale', memberIds: [] }));
  const lost = /assets\/(list-contacts|search-results|chat-menu|tools)/; // the last one is needed by another
  await page.route(lost, request => request.abort());
  // Parts that were loaded during sign-up would not be fetched again. After the reload they are
  // asked for while the route is in force.
  await page.reload();
  await ana.online();
  const row = page.locator('#list-body .row', { hasText: 'Chorale' });
  const menu = page.getByRole('menu');
  await row.click({ button: 'right' });
  // The person may be told in one of two ways, and the test accepts both. What counts is that no
  // menu came up.
  await page.locator('.toast--error, #version-banner').first().waitFor();
  expect(await menu.count()).toBe(0);
  for (const tab of ['discover', 'groups']) {
    await page.click(`.rail [data-nav=${tab}]`);
    await page.getByRole('button', { name: 'Réessayer' }).waitFor();
  }
  await page.click('#list-search-toggle');
  // Set up before the typing, because the request could fail before a later wait began to listen.
  const missed = page.waitForEvent('requestfailed', request => request.url().includes('search-results'));
  await page.fill('#search-input', 'chor');
  await missed;
  // "chor" would match the row, so its absence shows that the search has replaced the list and
  // could not show results. Reading it before the request had failed would prove nothing.
  expect(await row.count()).toBe(0);

  await page.unroute(lost);
  // One letter more makes it a new search, which fetches the missing part again.
  await page.fill('#search-input', 'chora');
  await row.waitFor();
  await page.click('.rail [data-nav=groups]');
  await row.click({ button: 'right' });
  await menu.waitFor();
  // The menu has to be closed before the next tab can be pressed.
  await page.keyboard.press('Escape');
  await page.click('.rail [data-nav=discover]');
  await page.locator('[data-key="discover.pair"]').waitFor();
});

test('a tab that comes late shows that it is on its way, and what it needs does not wait for it', async () => {
  const ana = await Visitor.arrive(browser, server);
  const { page } = ana;
  await ana.signUp('Ana');
  let arrive = () => {};
  // The executor runs at once, so arrive holds the real resolver before anything can call it. The
  // empty function above merely satisfies the type.
  const late = new Promise<void>(resolve => {
    arrive = resolve;
  });
  // Requests wait here until arrive is called. Those that come later pass straight through, as the
  // promise stays resolved.
  await page.route('**/assets/settings*', async request => {
    await late;
    await request.continue();
  });
  await page.reload();
  await ana.online();
  // Listens before the press, or a quick request would be missed.
  const needed = page.waitForRequest(/assets\/appearance/);
  await page.click('.rail [data-nav=settings]');
  await page.waitForSelector('.is-fetching');
  // The settings are still held back at this point. If the app fetched the appearance part only
  // after them, this line would wait in vain.
  await needed;
  arrive();
  await page.waitForSelector('.settings');
  expect(await page.locator('.is-fetching').count()).toBe(0);
});

test('a menu or a sheet that comes late shows that it is on its way, and does not come between someone and what he has gone on with', async () => {
  const ana = await Visitor.arrive(browser, server);
  const { page } = ana;
  await ana.signUp('Ana');
  await page.evaluate(() => void kelvo.app.createGroupChat({ name: 'Chorale', memberIds: [] }));
  let arrive = () => {};
  const late = new Promise<void>(resolve => {
    arrive = resolve;
  });
  await page.route(/assets\/(chat-menu|own-profile)/, async request => {
    await late;
    await request.continue();
  });
  await page.reload();
  await ana.online();
  // Asks for the sheet, and the next line for the menu. Both are held back, so both are still on
  // their way when the search is opened.
  await page.click('#btn-me');
  await page.locator('#list-body .row').click({ button: 'right' });
  await page.waitForSelector('.is-fetching');
  await page.click('#list-search-toggle');
  await page.keyboard.type('cho');
  // Both waits must exist before the parts are released, and each response is then read to its
  // end.
  const arrived = [/assets\/chat-menu.*js/, /assets\/own-profile.*js/].map(file => page.waitForResponse(file));
  arrive();
  for (const file of arrived) await (await file).finished();
  // Having arrived is not yet having run: a frame and a timer give the page its chance to open
  // what it fetched.
  await page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))));
  await page.keyboard.type('rale');
  // The keys go to whatever has the focus. "cho" before and "rale" after make "chorale" in the
  // field only if neither part took the focus away.
  expect([await page.getByRole('menu').count(), await page.inputValue('#search-input')]).toEqual([0, 'chorale']);
  await page.waitForSelector('.is-fetching', { state: 'detached' });
  expect(await page.getByRole('dialog').count()).toBe(0);
});

test.each([
  ['settings', 'lock'],
  ['discover', 'pair'],
])('whoever presses again while a dialog of the page "%s" is on its way gets one dialog', async (tab, tool) => {
  const ana = await Visitor.arrive(browser, server);
  const { page } = ana;
  await ana.signUp('Ana');
  let arrive = () => {};
  const late = new Promise<void>(resolve => {
    arrive = resolve;
  });
  // One pattern covers both rows of the table; a run needs just one of the two parts.
  await page.route(/assets\/(lock|pairing)/, async request => {
    await late;
    await request.continue();
  });
  // The same data-nav value occurs in the rail and in the tab bar, so the visible one has to be
  // chosen.
  await page.click(`[data-nav=${tab}]:visible`);
  // Both presses come while the part is held back, so two openings could be waiting for the same
  // file.
  for (let press = 0; press < 2; press++) await page.click(`[data-key="${tab}.${tool}"]`);
  arrive();
  await page.getByRole('dialog').first().waitFor();
  // A second dialog might follow right behind the first, so the count is taken a frame and a timer
  // later.
  await page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))));
  expect(await page.getByRole('dialog').count()).toBe(1);
});

test('a page that finds its account under another id names both', async () => {
  const lab = await Lab.open(server);
  onTestFinished(() => lab.close());
  const page = await lab.page();
  // Creates the account without the interface and returns the id it was given, which the notice
  // must name later.
  const id = await page.evaluate(async () => {
    const { App } = await load('/src/core/store/store.ts');
    const { db } = await load('/src/core/transport/db.ts');
    const app = new App();
    await app.init();
    const me = await app.createAccount({ name: 'Ana', age18: true });
    // Written directly into the database after the account exists: another id, and no token. The
    // page loaded next starts from these values.
    await db.kvSet('identity', { ...me, id: 'kl-2222-2222' });
    await db.kvSet('token', null);
    return me.id;
  });
  await page.goto(lab.url);
  const notice = await page.waitForSelector('.toast--warning');
  // The order matters: the stored id comes first, then the one that the account was created with.
  expect(await notice.textContent()).toMatch(new RegExp(`kl-2222-2222.*${id}`));
});

test('links for others begin at the public address, also in a page that was only loaded again', async () => {
  const lab = await Lab.open(server);
  onTestFinished(() => lab.close());
  const page = await lab.page();
  // Given as a string so that the import reaches the page as it stands. In a function, the test
  // runner would rewrite it for its own module loader.
  const origin = () => page.evaluate(`import('/src/ui/shell/origin.ts').then(origin => origin.publicOrigin())`);
  await page.evaluate(async () => {
    const { App } = await load('/src/core/store/store.ts');
    const app = new App();
    await app.init();
    await app.createAccount({ name: 'Ana', age18: true });
  });
  await page.goto(lab.url);
  // The app's global does not exist at first. The question mark lets the wait go on instead of
  // failing.
  await page.waitForFunction(() => globalThis.kelvo?.app.status === 'online');
  expect(await origin()).toBe('https://kelva.example');
});

test('an invitation link opens the dialog that adds its sender, and leaves the address', async () => {
  // The invitation is in the address from the first load, so it has to last through the sign-up
  // until the dialog can open.
  const ana = await Visitor.arrive(browser, server, {}, '/#add=KL-WXYZ-6789');
  const { page } = ana;
  await ana.signUp('Ana');
  // What stands in a field is no part of the page's text, so the inputs are searched by their
  // value.
  await page.waitForFunction(() => [...document.querySelectorAll('input')].some(input => input.value === 'KL-WXYZ-6789'));
  // The part after the hash must be gone once the invitation has been taken up.
  expect(page.url()).toBe(`${server.url}/`);
});

test('on a phone, what arrives behind the list stays unread until the conversation is seen again', async () => {
  const [ana, bo] = await Promise.all([Visitor.arrive(browser, server, PHONE), Visitor.arrive(browser, server)]);
  const [anaId, boId] = await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  const { page } = ana;
  const chatId = await page.evaluate(id => kelvo.app._ensureDmChat(id).id, boId);
  await page.tap('.row');
  // The conversation has been open and now lies behind the list. That is the state in which a
  // message must not count as read.
  await page.tap('#btn-back');

  const write = (text: string) =>
    bo.page.evaluate(([id, text]) => kelvo.app.sendText(kelvo.app._ensureDmChat(id!).id, text!), [anaId, text]);
  // Reads the state of the last message on Bo's page with the chat id found on Ana's, so it relies
  // on both sides using the same id for their conversation.
  const becomes = (state: string) =>
    bo.page.waitForFunction(([id, state]) => kelvo.app.messagesOf(id!).at(-1)?.state === state, [chatId, state]);
  await write('Tu es là ?');
  await becomes('delivered');
  // Waits for the count in the title while Bo still sees the message as delivered. Opening the row
  // must change both.
  await page.waitForFunction(() => document.title === '(1) Kelvo');
  await page.tap('.row');
  await becomes('read');
  await page.waitForFunction(() => document.title === 'Kelvo');

  // Ana has no chat with this id. The conversation on her screen must stay in use, since the next
  // text is expected to be read without another tap.
  await page.evaluate(() => kelvo.ui!.openChat('dm_gone'));
  await write('Alors ?');
  await page.getByText('Alors ?').last().waitFor();
  await becomes('read');
  expect([...ana.complaints, ...bo.complaints]).toEqual([]);
});

test('where list and conversation take turns, Escape closes one thing at a time and a tab shows its list', async () => {
  const ana = await Visitor.arrive(browser, server, { viewport: { width: 860, height: 700 } });
  const { page } = ana;
  await ana.signUp('Ana');
  await page.evaluate(() => kelvo.ui!.openChat(kelvo.app.createGroupChat({ name: 'Club', memberIds: [] }).id));
  // The shortcut is to be pressed from within the composer, so the focus must have arrived there
  // first.
  await page.waitForFunction(() => document.activeElement?.id === 'composer-input');
  await page.keyboard.press('Control+n');
  await page.waitForFunction(() => document.activeElement?.closest('.modal'));
  await page.keyboard.press('Escape');
  // The first Escape may take the dialog alone. The conversation goes with the second.
  expect([await page.isVisible('.modal'), await page.isVisible('#messages')]).toEqual([false, true]);
  await page.keyboard.press('Escape');
  expect(await page.isVisible('#list-body')).toBe(true);

  await page.click('.row');
  await page.waitForSelector('#messages');
  await page.click('.rail [data-nav=contacts]');
  expect(await page.isVisible('#list-body')).toBe(true);

  await page.setViewportSize({ width: 1000, height: 700 });
  await page.click('.rail [data-nav=chats]');
  await page.click('.row');
  await page.click('.rail [data-nav=settings]');
  // The settings were opened beside a conversation on a wide page. Once there is room for one of
  // them, it has to be the settings, at both widths.
  for (const width of [860, 700]) {
    await page.setViewportSize({ width, height: 700 });
    await page.waitForSelector('.settings');
    expect(await page.isVisible('#messages')).toBe(false);
  }
});

test('a dialog takes the keyboard from what opened it, and a deleted conversation gives the list back', async () => {
  const ana = await Visitor.arrive(browser, server, { viewport: { width: 1000, height: 700 } });
  const { page } = ana;
  await ana.signUp('Ana');
  await page.click('.rail [data-nav=settings]');
  await page.focus('[data-key="settings.logout"]');
  // Nothing focuses the button again in the loop, so the third key reaches it only if the closed
  // dialog has given the focus back. The fourth comes while a dialog may be open and must not add
  // another.
  for (const key of ['Enter', 'Escape', 'Enter', 'Enter', 'Escape']) {
    await page.keyboard.press(key);
    expect(await page.locator('.modal').count()).toBeLessThanOrEqual(1);
  }
  expect(await page.locator('.modal').count()).toBe(0);

  await page.evaluate(() => kelvo.ui!.openChat(kelvo.app.createGroupChat({ name: 'Club', memberIds: [] }).id));
  await page.click('.row', { button: 'right' });
  await page.getByText('Supprimer la conversation').click();
  await page.click('.modal .btn--danger');
  await page.waitForSelector('#empty-state');
  await page.setViewportSize({ width: 700, height: 1000 });
  // At 700 pixels list and conversation take turns. With the conversation deleted, the list and
  // the tabs must show, not an empty pane.
  expect([await page.isVisible('#list-body'), await page.isVisible('#tabbar')]).toEqual([true, true]);
  expect(ana.complaints).toEqual([]);
});
