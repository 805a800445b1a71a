/*
 * Checks on two phone-sized pages what a small screen makes difficult: signs, heads, dates and
 * fields that must stay visible, and taps that must not count twice. Ana's page is driven, and Ben
 * is there as the other side of the conversation. The tests share both pages and build on one
 * another: they expect the conversation to be open and the viewport to be back at the phone's
 * size. What the first one replaces in the app lasts until the third one reloads the page.
 */
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let ana: Visitor;
let ben: Visitor;
// Both need an account before they can be introduced, and Ben's id is what opens the conversation.
// It stays open for the tests, which read its id from the page.
beforeAll(async () => {
  ana = await Visitor.arrive(browser, server, PHONE);
  ben = await Visitor.arrive(browser, server, PHONE);
  await ana.signUp('Ana');
  const peer = await ben.signUp('Ben');
  await introduce(ana, ben);
  await ana.page.evaluate(id => kelvo.ui!.openChat(kelvo.app._ensureDmChat(id).id), peer);
  await ana.page.waitForSelector('#chat:not(.hidden)');
});

/**
 * Opens nothing: it reads the id of the conversation that is open now, so callers need to have one
 * open.
 */
const openChat = (visitor: Visitor) => visitor.page.evaluate(() => kelvo.ui!.activeChatId!);

test('a text that has not left bears a clock, and the tick once it has', async () => {
  const { page } = ana;
  await page.context().setOffline(true);
  await page.evaluate(() => {
    kelvo.app.peers!.send = () => false; // a direct link needs no network here
  });
  await page.fill('#composer-input', 'Sans réseau');
  await page.click('.composer__send.is-ready');
  // Looks the message up anew at each call, because its icon changes while the test polls.
  const sign = () => page.locator('.msg', { hasText: 'Sans réseau' }).locator('.msg__state use').getAttribute('href');
  // The clock has to be seen before the network returns. Otherwise the tick below could belong to
  // a text that had never waited.
  await eventually(async () => expect(await sign()).toBe('#i-clock'));
  await page.context().setOffline(false);
  // Accepts #i-check and #i-checks alike, since the text may already have got further than the
  // first of them by the time of the look.
  await eventually(async () => expect(await sign()).toMatch(/^#i-checks?$/));
});

test('how long messages live stands whole in the head, also while somebody types', async () => {
  const { page } = ana;
  // 86,400,000 ms divided by 3,600,000 ms an hour gives the "24 heures" expected below.
  await page.evaluate(id => kelvo.app.reglerEphemere(id, 86_400_000), await openChat(ana));
  const lifetime = () =>
    page.evaluate(() => {
      const line = document.querySelector('.chat-head__lifetime')!;
      const head = document.querySelector('.chat-head')!.getBoundingClientRect();
      // Text cut off at the side makes scrollWidth larger than clientWidth, and a line pushed out
      // below ends lower than the head. Either one makes this false.
      const isWhole = line.scrollWidth <= line.clientWidth && line.getBoundingClientRect().bottom <= head.bottom;
      // Wording and fit travel in one string, so both are judged at the same moment.
      return `${line.lastChild?.textContent} ${isWhole}`;
    });
  await eventually(async () => expect(await lifetime()).toMatch(/^éphémères\s:\s24 heures true$/));
  await page.evaluate(
    id => {
      const { app } = kelvo;
      // The entry runs out an hour from now, so it cannot lapse while the head is measured. It is
      // written past the app's own ways, hence the call that redraws the line.
      app.typing.set(id, new Map([[app.chats.get(id)!.peerId!, Date.now() + 3_600_000]]));
      kelvo.ui!.chat!.updateTyping();
    },
    await openChat(ana),
  );
  // Without this wait the head might be measured before the typing line has come in, and the check
  // would pass for the wrong reason.
  await expect.poll(() => page.textContent('#chat-sub')).toContain('Ben est en train');
  expect(await lifetime()).toMatch(/^éphémères\s:\s24 heures true$/);
  await page.setViewportSize({ width: 320, height: 568 });
  expect(await lifetime()).toMatch(/^éphémères\s:\s24 heures true$/);
  await page.setViewportSize(PHONE.viewport);
});

test('the date of a long day shows while one scrolls, and does not stay on the words', async () => {
  const { page } = ana;
  // Taken before the reload, after which the test has to open the conversation itself.
  const chatId = await openChat(ana);
  await page.evaluate(async id => {
    // One after the other, so that "Exercice 59" is surely the last, and enough of them to make
    // the list scroll.
    for (let n = 0; n < 60; n++) await kelvo.app.sendText(id, `Exercice ${n}`);
  }, chatId);
  await page.reload();
  await ana.online();
  // Runs inside the page, because the date must be read in the very frame in which the list first
  // stands scrolled. A round trip to the test would come later.
  const atFirst = await page.evaluate(async id => {
    kelvo.ui!.openChat(id);
    const list = document.querySelector('#messages')!;
    const frame = () => new Promise(requestAnimationFrame);
    while (!list.scrollTop) await frame();
    return getComputedStyle(list.querySelector('.day-group:last-of-type .day-sep')!).opacity;
  }, chatId);
  expect(atFirst).toBe('0'); // it opens at its end, and nobody has scrolled yet
  await page.locator('.msg', { hasText: 'Exercice 59' }).waitFor();
  const opacity = () =>
    page.evaluate(() => getComputedStyle(document.querySelector('.day-group:last-of-type .day-sep')!).opacity);
  /** Scrolls, and waits until the date shows: a second later it goes. */
  const scroll = (by: number) =>
    page.evaluate(async by => {
      const list = document.querySelector('#messages')!;
      // A wheel event made by script moves nothing, so scrollBy does the moving. The event stands
      // for the person behind it.
      list.dispatchEvent(new WheelEvent('wheel', { deltaY: by }));
      list.scrollBy({ top: by, behavior: 'instant' });
      const date = list.querySelector('.day-group:last-of-type .day-sep')!;
      while (getComputedStyle(date).opacity !== '1') await new Promise(requestAnimationFrame);
    }, by);
  await scroll(-900);
  await eventually(async () => expect(await opacity()).toBe('0'));
  await scroll(-50);
  await eventually(async () => expect(await opacity()).toBe('0'));
  await page.evaluate(() => {
    // Wipes the trace of the earlier wheel, so that the pressed pointer alone can account for the
    // date that shows next.
    kelvo.ui!.chat!._scrollUtilisateur = 0; // the wheel has rested for long
    const list = document.querySelector('#messages')!;
    list.dispatchEvent(new PointerEvent('pointerdown')); // on the scrollbar
    list.scrollBy({ top: 40, behavior: 'instant' });
  });
  // No release has followed the press, so the date is expected to last long enough for polling
  // from outside. It goes after the pointerup below.
  await eventually(async () => expect(await opacity()).toBe('1'));
  await page.evaluate(() => dispatchEvent(new PointerEvent('pointerup')));
  await eventually(async () => expect(await opacity()).toBe('0'));
  await page.evaluate(id => kelvo.app.sendText(id, 'Encore un'), await openChat(ana));
  // Neither wheel nor pointer accompanies this jump to the top, and the date is expected all the
  // same.
  await page.evaluate(() => document.querySelector('#messages')!.scrollTo({ top: 0, behavior: 'instant' }));
  await eventually(async () => expect(await opacity()).toBe('1'));
});

test('a text being written stays whole when the phone is turned, and a thread shows its newest reply above the keyboard', async () => {
  const { page } = ana;
  const { width, height } = PHONE.viewport;
  await page.setViewportSize({ width: height, height: width });
  // Written while the page is wide. Turning it back makes the same words take more lines, which
  // the field must grow to hold.
  await page.fill('#composer-input', 'Je la prends demain matin avant de partir, et je te la rends mardi.');
  await page.setViewportSize({ width, height });
  // Counts the pixels that lie below the visible part: 100 of content, scrolled by 0 in a box of
  // 60, leaves 40. Less than 2 passes as nothing, which allows for rounding.
  const hidden = (selector: string) =>
    page.locator(selector).evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);
  await eventually(async () => expect(await hidden('#composer-input')).toBeLessThan(2));
  await page.fill('#composer-input', '');

  await page.evaluate(
    async id => {
      const { app, ui } = kelvo;
      const { id: threadId } = (await app.sendText(id, 'Qui vient ?'))!;
      for (let n = 0; n < 20; n++) await app.sendText(id, `Réponse ${n}`, { threadId });
      // Draws the messages again, so that the link to the thread is there to be clicked.
      ui!.chat!.renderMessages();
    },
    await openChat(ana),
  );
  await page.locator('.thread-link').last().click();
  await eventually(async () => expect(await hidden('.fil__messages')).toBeLessThan(2));
  // Taking 300 pixels off the height stands for the keyboard. The thread was at its end before and
  // must still be there.
  await page.setViewportSize({ width, height: height - 300 });
  await eventually(async () => expect(await hidden('.fil__messages')).toBeLessThan(2));
  await page.keyboard.press('Escape');
  await page.setViewportSize(PHONE.viewport);
});

test('the second tap of a double one does nothing to what the first has brought under the finger', async () => {
  const { page } = ana;
  const tapTwice = async (selector: string) => {
    // The place is measured once, before the first tap. Both taps then hit the same point, even
    // when the button has gone and something else lies there.
    const { x, y, width, height } = (await page.locator(selector).boundingBox())!;
    for (let tap = 0; tap < 2; tap++) await page.touchscreen.tap(x + width / 2, y + height / 2);
  };
  await page.evaluate(id => kelvo.ui!.openChatWithContact(id), await ben.online());
  await page.fill('#composer-input', 'Deux fois');
  await tapTwice('#btn-send');
  await page.locator('.msg', { hasText: 'Deux fois' }).waitFor();
  // Nothing announces that a tap had no effect, so the page gets 300 ms in which a wrong one would
  // show.
  await page.evaluate(() => new Promise(done => setTimeout(done, 300)));
  expect(await page.getByText('Maintenir pour enregistrer').count()).toBe(0);

  await page.click('#btn-back');
  await page.click('.tabbar [data-nav=contacts]');
  await page.click('#btn-compose'); // loads the dialog, which then opens at once
  await page.click('.modal__foot >> text=Annuler');
  // The first dialog must be gone from the document, or it would be counted with the one that the
  // two taps open.
  await page.waitForSelector('.modal-overlay', { state: 'detached' });
  await tapTwice('#btn-compose');
  await page.getByRole('dialog', { name: 'Ajouter un contact' }).waitFor();
  await page.evaluate(() => new Promise(done => setTimeout(done, 300)));
  expect(await page.getByRole('dialog').count()).toBe(1);
});
