/*
 * Drives the lock of the application through real browser pages. The tests arrive with visitors of
 * their own, set the code 2580 through the settings, and then pretend that the window is hidden or
 * shown, since a hidden page is what starts the lock. From there they check what a locked page
 * gives away, what it holds back until the code is typed, and how one gets out without the code.
 * Within a test the steps build on one another: the timeout, the clock and the state of the window
 * carry over to the lines below.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, Visitor } from './support/visitor.ts';

/** Types into the dialogs that ask for a code, one after the other. */
async function answer(page: Page, ...codes: string[]): Promise<void> {
  // The wait after Enter keeps the dialogs apart. It ends when the field no longer holds the code
  // just typed, because a fresh dialog took its place or because none is left (undefined differs
  // from any code). Without it, the second 2580 of setCode could be filled into the first dialog
  // again.
  for (const code of codes) {
    await page.fill('.modal input[type=password]', code);
    await page.keyboard.press('Enter');
    await page.waitForFunction(code => document.querySelector<HTMLInputElement>('.modal input')?.value !== code, code);
  }
}

/**
 * The code is asked for twice, so answer gets it twice. The closing Escape leaves the settings,
 * and callers go on from the page behind them.
 */
async function setCode(page: Page): Promise<void> {
  await page.click('[data-nav=settings]:visible');
  await page.click('[data-key="settings.lock"]');
  await page.click('text=Définir un code');
  await answer(page, '2580', '2580');
  await page.waitForSelector('text=Verrouillage activé');
  await page.keyboard.press('Escape');
}

/** What a browser says when its window is covered or shown. */
const show = (page: Page, state: 'visible' | 'hidden') =>
  page.evaluate(state => {
    // An own property on document hides the getter of its prototype. It has to be configurable, or
    // the second call of show would throw when it defines the property again.
    Object.defineProperty(document, 'visibilityState', { configurable: true, value: state });
    document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  }, state);

test('a borrowed phone stays shut, and its owner types the code and goes on', async () => {
  const [ana, noe] = await Promise.all([Visitor.arrive(browser, server), Visitor.arrive(browser, server)]);
  const id = await ana.signUp('Ana');
  const friend = await noe.signUp('Noé');
  await introduce(ana, noe);
  const { page } = ana;

  await setCode(page);
  await page.waitForSelector('[data-key="settings.lock"] >> text=activé');

  await page.evaluate(id => kelvo.ui!.openChatWithContact(id), friend);
  await page.focus('#composer-input');
  await page.keyboard.type('Bonj');
  // From here Playwright runs the page's Date and timers, and runFor fires what falls due, so a
  // minute away takes no real minute. The two absences stand on either side of the timeout: 30 s
  // leave the page open, the 60 s further down shut it.
  await page.clock.install();
  await show(page, 'hidden');
  await page.clock.runFor(30_000); // the clock goes on by itself besides
  await show(page, 'visible');
  expect(await page.$('.lock')).toBeNull();
  // It lies on the table, and whoever passes reads what it announces, and has announced in the minute before
  await page.evaluate(() => {
    const notices: unknown[] = [];
    // A notice that was on display before the lock. It must be shown again under the same tag,
    // since a notification with a known tag replaces the older one, and so its name and text
    // disappear.
    const former = { title: 'Noé', body: 'Rendez-vous à 9 h', tag: 'kelvo-chat-a', data: { chatId: 'a' } };
    const worker = {
      getNotifications: async () => [former],
      showNotification: async (title: string, { body, tag }: NotificationOptions) => notices.push(title, body, tag),
    };
    // Two ways of announcing end in one list: the worker adds three entries (title, body, tag),
    // the Notice constructor two (title, body). The expected list below tells by its shape which
    // way was taken.
    navigator.serviceWorker.getRegistration = async () => worker as any;
    class Notice {
      static permission = 'granted';
      constructor(title: string, { body }: NotificationOptions) {
        notices.push(title, body);
      }
    }
    // The list goes on globalThis because later evaluate calls run in scopes of their own and
    // could not reach a local constant.
    Object.assign(globalThis, { notices, Notification: Notice });
  });
  await show(page, 'hidden');
  await page.clock.runFor(60_000);
  await noe.page.evaluate(async id => void (await kelvo.app.sendText(kelvo.app._ensureDmChat(id).id, 'Tu es là ?')), id);
  const unread = () => page.evaluate(() => kelvo.app.chatsList()[0]!.unread);
  await eventually(async () => expect(await unread()).toBe(1));
  // The replaced notice brings the list to 3 entries, and the new message adds two at once, so
  // more than 3 means that both have arrived: 3 + 2 = 5, as the next lines compare.
  await page.waitForFunction(() => (globalThis as any).notices.length > 3);
  const veiled = ['Kelva', 'Nouveau message chiffré'];
  expect(await page.evaluate(() => (globalThis as any).notices)).toEqual([...veiled, 'kelvo-chat-a', ...veiled]);
  await show(page, 'visible');
  expect(await page.locator('.lock').isVisible()).toBe(true);
  expect(await ana.flaws()).toEqual([]);
  // As a tap on the notice does: nobody has read it yet
  await page.evaluate(id => kelvo.ui!.openChatWithContact(id), friend);
  expect(await unread()).toBe(1);
  // An invitation of somebody known is followed without a question, but not by whoever holds the phone
  const chatId = await noe.page.evaluate(() => kelvo.app.createGroupChat({ name: 'Club', memberIds: [] }).id);
  const asked = () => noe.page.evaluate(id => kelvo.app.chats.get(id)!.joinRequests?.length ?? 0, chatId);
  // Only the fragment changes, so the page is not loaded again. The application empties the hash
  // once it has taken the link, which is what the next line waits for; before that, a count of 0
  // requests would say nothing.
  await page.evaluate(link => location.assign(link), `#join=${chatId.replace('grp_', '')}.${friend}`);
  await page.waitForFunction(() => !location.hash);
  // That nothing is sent cannot be waited for, so both sides get time: Ana's timers on her own
  // clock, and Noé's page half a real second to receive a request.
  await page.clock.runFor(1000);
  await noe.page.waitForTimeout(500);
  expect(await asked()).toBe(0);

  // The shortcut for the search is pressed behind the lock. Whether it got through shows only
  // after unlocking, where the search bar must not be visible.
  await page.keyboard.press('Control+k');
  await page.keyboard.type('1111');
  await page.clock.runFor(200);
  await page.waitForSelector('text=Code incorrect (1)');
  // None of these keys may open the lock or spoil the next attempt. Escape comes twice because a
  // browser can close a modal dialog on the second one even where the page refused the first.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.keyboard.type('2580');
  await page.clock.runFor(200);
  await page.waitForSelector('text=Déverrouillé');
  // What the lock held back now happens: the open chat counts as read, and the invitation followed
  // earlier sends its request, which was kept and not dropped.
  await eventually(async () => expect(await unread()).toBe(0));
  await eventually(async () => expect(await asked()).toBe(1));
  // Typed without focusing anything: 'Bonj' + 'our' gives 'Bonjour' only if the focus is back in
  // the composer with the caret at the end, and if no digit of the codes fell into it.
  await page.keyboard.type('our');
  expect(await page.inputValue('#composer-input')).toBe('Bonjour');
  expect(await page.isVisible('#list-search-bar')).toBe(false);
  expect(ana.complaints).toEqual([]);

  // What each frame of a new start shows
  await page.addInitScript(() => {
    const frames: string[] = [];
    Object.assign(globalThis, { frames });
    const look = () => {
      const row = document.querySelector('#list-body .row');
      frames.push(row ? (document.querySelector('.lock[open]') ? 'covered' : 'bare') : 'empty');
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  await page.reload();
  await page.waitForSelector('.lock');
  await ana.online();
  // Waiting for 'covered' gives the next check its weight: as long as no row is drawn, the frames
  // are all 'empty' and 'bare' is missing for the wrong reason.
  await page.waitForFunction(() => (globalThis as any).frames.includes('covered'));
  expect(await page.evaluate(() => (globalThis as any).frames)).not.toContain('bare');
});

test('the Android shell names nobody who mentions the owner of a locked application', async () => {
  const ana = await Visitor.arrive(browser, server);
  const id = await ana.signUp('Ana');
  const shell = await Shell.around(ana.page, { notifierMention: () => ({ ok: true }) });
  await ana.online();
  await setCode(ana.page);
  // Hands a group message straight to the receiving method, without a second visitor, and returns
  // what the shell was last asked to announce.
  const mention = async (msgId: string) => {
    await ana.page.evaluate(
      async ([id, msgId]) => {
        const body = {
          kind: 'text',
          msgId,
          text: '@Ana ce soir ?',
          groupId: 'g_1',
          chatName: 'Club',
          mentions: [{ id, nom: 'Ana' }],
        };
        await kelvo.app._receiveMessage('kl-AAAA-2222', body as any, {} as any);
      },
      [id, msgId] as const,
    );
    return shell.asked('notifierMention').at(-1);
  };
  expect(await mention('m_1')).toMatchObject({ texte: '@Ana ce soir ?' });
  // With a timeout of 0 the page locks as soon as it is hidden, so this test needs no clock of its
  // own.
  await ana.page.evaluate(() => kelvo.app.saveSettings({ appLockTimeout: 0 }));
  await show(ana.page, 'hidden');
  await ana.page.waitForSelector('.lock');
  // toEqual compares the whole object, where toMatchObject above looks at the text alone. A
  // further field with the name of the group or the sender would fail here.
  expect(await mention('m_2')).toEqual({ nom: 'Kelva', texte: 'Nouveau message chiffré', chatId: 'grp_g_1' });
});

test('a forgotten code costs what is on the device, and an archive gives it all back without a lock', async () => {
  const ana = await Visitor.arrive(browser, server);
  const { page } = ana;
  const id = await ana.signUp('Ana');
  await page.evaluate(async () => {
    await kelvo.app.sendText(kelvo.app._ensureDmChat('kl-AAAA-2222').id, 'À ne pas perdre');
    await kelvo.app.saveSettings({ appLockTimeout: 0 });
  });
  // A second page of the same context shares its storage with the first, as two tabs do.
  const other = await page.context().newPage();
  await other.goto(server.url);
  await other.waitForFunction(() => globalThis.kelvo?.ui);
  await setCode(page);
  // A page that was open before locks too
  await other.waitForFunction(() => kelvo.app.settings.appLockHash);
  // Being hidden is announced anew at each try, because the lock answers to that event and a
  // single one could come before the page is ready to lock.
  await eventually(async () => {
    await show(other, 'hidden');
    expect(await other.$('.lock')).not.toBeNull();
  });
  await other.close();

  // Whoever holds the open phone does not know the code
  await page.click('[data-key="settings.lock"]');
  await page.click('text=Changer le code');
  await answer(page, '0000');
  await page.waitForSelector('.toast >> text=Code incorrect');
  // The one dialog left is still the question for the old code; a wrong answer must not lead on to
  // the choice of a new one.
  expect(await page.locator('.modal').count()).toBe(1);
  await page.keyboard.press('Escape');

  await page.click('[data-key="settings.exportHistory"]');
  // Pressed with the password still empty, to see that the dialog refuses and stays open for the
  // real one.
  await page.click('.modal .btn--primary');
  await page.waitForSelector('.dialog-status >> text=au moins 8 caractères');
  expect(await ana.flaws()).toEqual([]);
  await page.fill('.modal input[type=password]', 'trois petits mots');
  // The wait for the download is set up before Enter is pressed, so that a quick download is not
  // missed. The same holds for the load event further down.
  const [archive] = await Promise.all([page.waitForEvent('download'), page.press('.modal input[type=password]', 'Enter')]);
  expect(archive.suggestedFilename()).toMatch(new RegExp(`^kelvo-historique-${id}-\\d{4}-\\d\\d-\\d\\d\\.json$`));
  const file = await archive.path();

  await show(page, 'hidden');
  await page.click('text=Code oublié ?');
  // Escape takes back the question about the forgotten code and must leave the lock itself
  // standing.
  await page.keyboard.press('Escape');
  expect(await page.locator('.lock').isVisible()).toBe(true);
  await page.click('text=Code oublié ?');
  await Promise.all([page.waitForEvent('load'), page.click('.lock .btn--danger')]);

  await page.click('[data-tab=restore]');
  await page.setInputFiles('#restore-file', file);
  await page.fill('#restore-password', 'trois petits mots');
  await page.click('#form-restore [type=submit]');
  // The archive restores the identity too: the id is the one from the first sign-up. The lock does
  // not come back with it, as the last line checks.
  expect(await ana.online()).toBe(id);
  await page.waitForSelector('#list-body >> text=À ne pas perdre');
  expect(await page.$('.lock')).toBeNull();
});
