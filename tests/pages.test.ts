/*
 * Keeps two pages of one account open in the same browser and checks that each takes over what the
 * other changes, without losing what is its own. The first two tests call the application directly
 * through the pages of Someone, and the last works on the visible interface through Visitor. For
 * that the setup starts one server and two browsers, which all tests share; each test signs up
 * people of its own, so none depends on another.
 */
import type { Browser } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { Lab, openBrowser } from './support/browser.ts';
import { eventually } from './support/eventually.ts';
import { befriend, Someone } from './support/people.ts';
import { TestServer } from './support/server.ts';
import { introduce, Visitor } from './support/visitor.ts';

let server: TestServer;
let lab: Lab;
let browser: Browser;
beforeAll(async () => {
  server = await TestServer.start();
  lab = await Lab.open(server);
  browser = await openBrowser();
});
// The question marks matter when the setup has failed halfway and some of these were never
// assigned.
afterAll(async () => {
  await browser?.close();
  await lab?.close();
  await server?.stop();
});

test('two pages of one browser show the same, and neither undoes what the other has changed', async () => {
  const first = await Someone.join(lab, 'Ana');
  const noe = await Someone.join(lab, 'Noé');
  await befriend(first, noe);
  await first.send(noe, 'one');
  // Opened after the first message, so the second page can know it only from what the browser has
  // stored.
  const second = await first.otherPage();
  const chatId = await second.page.evaluate(id => app._ensureDmChat(id).id, noe.id);
  expect(await second.conversation(noe)).toEqual(['one']);

  // Reads what the page holds in memory, which shows whether it has heard of a change made
  // elsewhere.
  const state = (page: Someone) =>
    page.page.evaluate(chatId => {
      const { archived, etiquette, unread } = app.chats.get(chatId)!;
      return [app.settings.theme, archived, etiquette, unread, app.contacts.size];
    }, chatId);
  // In the order of state: theme, archived, label, unread messages, number of contacts.
  const changed = ['dark', true, 'travail', 0, 1];
  await first.page.evaluate(async chatId => {
    await app.saveSettings({ theme: 'dark' });
    await app.archiveChat(chatId);
    await app.etiqueterChat(chatId, 'travail');
  }, chatId);
  await eventually(async () => expect(await state(second)).toEqual(changed));

  await second.send(noe, 'two');
  // Saves a setting that has nothing to do with the theme. A page that wrote back an old copy of
  // all settings would undo the dark theme here.
  await second.page.evaluate(() => app.saveSettings({ compact: true }));
  // The conversation is open in this page when the third message comes, so nothing counts as
  // unread, and the first page has to agree.
  await second.page.evaluate(chatId => app.setActiveChat(chatId), chatId);
  await noe.send(first, 'three');
  for (const page of [first, second]) {
    await eventually(async () => expect(await page.conversation(noe)).toEqual(['one', 'two', 'three']));
    await eventually(async () => expect(await state(page)).toEqual(changed));
  }
  // After a reload the state comes from storage, so this tells whether the stored copy is right as
  // well.
  await first.reload();
  await eventually(async () => expect(await state(first)).toEqual(changed));

  await first.page.evaluate(chatId => app.deleteChat(chatId), chatId);
  await eventually(async () => expect(await second.page.evaluate(() => app.chats.size)).toBe(0));
  // A group that is deleted here comes back with its next message, and with all its members
  await first.page.evaluate(id => app.deleteChat(app.createGroupChat({ name: 'Trek', memberIds: [id] }).id), noe.id);
  // The second page has to know of the deletion too, not just see the conversation vanish.
  await eventually(async () => expect(await second.page.evaluate(() => app._deletedGroups.size)).toBe(1));
  // Waited for from before the sign-out, because the second page could otherwise have loaded anew
  // already.
  const signedOut = second.page.waitForEvent('load');
  await first.page.evaluate(() => app.logout());
  await signedOut;
});

test.each(['closed', 'lost by a crash'])('what a page could not send before it was %s leaves from the other one', async end => {
  const ana = await Someone.join(lab, 'Ana');
  const noe = await Someone.join(lab, 'Noé');
  await befriend(ana, noe);
  const other = await ana.otherPage();
  await other.direct(false);
  await other.page.evaluate(id => {
    app.net!.ws!.send = () => {}; // the line is lost, and nothing says so
    void app.sendText(app._ensureDmChat(id).id, 'one');
  }, noe.id);
  // The first page has to show the text before the other one ends; from then on it can send it in
  // its place.
  await eventually(async () => expect(await ana.conversation(noe)).toEqual(['one']));
  await other.page.evaluate(id => {
    Blob.prototype.arrayBuffer = () => new Promise(() => {}); // still being read when the page is closed
    void app.sendAttachment(app._ensureDmChat(id).id, new Blob(['photo']), { caption: 'two' });
  }, noe.id);
  // The caption is there although the photo's bytes have not been read through the replaced
  // method.
  await eventually(async () => expect(await ana.conversation(noe)).toEqual(['one', 'two']));
  // With runBeforeUnload the page can still run its leave handlers, while a crash gives it no
  // chance to. The crash command may fail along with its page, so its error is dropped.
  if (end === 'closed') await other.page.close({ runBeforeUnload: true });
  else void (await other.page.context().newCDPSession(other.page)).send('Page.crash').catch(() => {});
  await eventually(async () => expect(await noe.conversation(ana)).toEqual(['one', 'two']));
});

test('on screen, too: looks and deletions reach the other page, and what is being written stays', async () => {
  const [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server)];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  const chatId = await ana.page.evaluate(id => kelvo.app._ensureDmChat(id).id, await bo.online());
  const { page } = ana;
  const other = await page.context().newPage();
  await other.goto(server.url);
  for (const one of [page, other]) await one.click('.row');

  await page.fill('#composer-input', 'Not sent yet');
  await other.fill('#composer-input', 'Sent');
  await other.press('#composer-input', 'Enter');
  await page.locator('.msg', { hasText: 'Sent' }).waitFor();
  // Closing and reopening makes the page fetch its draft again. The text sent from the other page
  // must not have wiped it.
  await page.evaluate(() => kelvo.ui!.chat!.close());
  await page.click('.row');
  await expect.poll(() => page.inputValue('#composer-input')).toBe('Not sent yet');

  // What was begun in one page and sent in the other does not wait there to be sent again
  await page.fill('#composer-input', 'Shared');
  // Stores the draft at once, so that the other page finds it on reopening without a wait.
  await page.evaluate(() => kelvo.ui!.chat!._persisterBrouillon());
  await other.evaluate(() => kelvo.ui!.chat!.close());
  await other.click('.row');
  await expect.poll(() => other.inputValue('#composer-input')).toBe('Shared');
  await page.press('#composer-input', 'Enter');
  // The other page is not reopened this time: its field has to empty by itself.
  await expect.poll(() => other.inputValue('#composer-input')).toBe('');

  // The accent is kept in the data attributes and the text size in the inline style, so both are
  // read. The spread turns the dataset into a plain object that can leave the page.
  const look = () => other.evaluate(() => [{ ...document.documentElement.dataset }, document.documentElement.style.cssText]);
  const former = await look();
  await page.evaluate(async () => {
    await kelvo.ui!.setSetting('textScale', 'xlarge');
    await kelvo.ui!.setSetting('accent', 'violet');
  });
  await eventually(async () => {
    const [data, style] = await look();
    // Compares the whole dataset, so that an attribute lost or added on the way is noticed as
    // well.
    expect([data, style]).toEqual([
      { ...(former[0] as object), accent: 'violet' },
      expect.stringContaining('--text-scale: 1.25'),
    ]);
  });

  await page.evaluate(id => kelvo.app.deleteChat(id), chatId);
  for (const one of [page, other]) await one.locator('#chat').waitFor({ state: 'hidden' });
});
