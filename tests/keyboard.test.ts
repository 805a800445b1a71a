/*
 * Checks on a phone-sized page that fields and buttons stay reachable when a keyboard takes part
 * of the screen. The first test makes the window itself smaller, the second leaves the window and
 * changes only what the visual viewport reports. Both use the page and the open group from the
 * setup, so the first has to restore the window's size for the second.
 */
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { PHONE, Visitor } from './support/visitor.ts';

let ana: Visitor;
beforeAll(async () => {
  ana = await Visitor.arrive(browser, server, PHONE);
  await ana.signUp('Ana');
  await ana.page.evaluate(() => kelvo.ui!.openChat(kelvo.app.createGroupChat({ name: 'Classe', memberIds: [] }).id));
});

test('the last field of a long form stays in sight when the keyboard takes its room, and lets one enlarge another place', async () => {
  const { page } = ana;
  await page.tap('#btn-chat-info');
  await page.locator('.modal [href="#i-more"]').first().tap();
  await page.locator('.sheet-item', { hasText: 'Réunion' }).tap();
  const agenda = page.locator('.modal textarea');
  await agenda.tap();
  // Playwright has no pinch of its own, so it goes through the DevTools protocol, which ties this
  // test to Chromium.
  const fingers = await page.context().newCDPSession(page);
  const pinch = (scaleFactor: number) => fingers.send('Input.synthesizePinchGesture', { x: 150, y: 250, scaleFactor });
  await pinch(2);
  expect(await page.evaluate(() => visualViewport!.offsetTop)).toBeLessThan(200); // where the fingers are, not at the field
  // Back out again, so that the enlargement does not distort the measurements below.
  await pinch(0.3);
  await page.setViewportSize({ width: 390, height: 470 });
  const isWhole = () =>
    agenda.evaluate(field => {
      // The field is measured against the scrolling body of the dialog, since it can lie inside
      // the window and still be cut off there.
      const [own, around] = [field, field.closest('.modal__body')!].map(element => element.getBoundingClientRect());
      return own!.top >= around!.top && own!.bottom <= around!.bottom;
    });
  await expect.poll(isWhole).toBe(true);
  await page.keyboard.press('Escape');
  await page.setViewportSize(PHONE.viewport);
});

test('a keyboard that a browser lays over the page covers neither the composer nor the buttons of a dialog', async () => {
  const { page } = ana;
  await page.tap('#composer-input');
  // As a browser reports it that pushes the page up behind the keyboard
  const seen = { top: 200, bottom: 640 };
  // Own properties hide the browser's getters, giving a height of 440 from 200 to 640. Nothing
  // really changed, so the event must be sent by hand. The properties cannot be redefined and last
  // as long as the page does.
  await page.evaluate(({ top, bottom }) => {
    Object.defineProperties(visualViewport, { offsetTop: { value: top }, height: { value: bottom - top } });
    visualViewport!.dispatchEvent(new Event('resize'));
  }, seen);
  const place = async (selector: string) => {
    const { y, height } = (await page.locator(selector).boundingBox())!;
    return [y, y + height];
  };
  await expect.poll(() => place('#chat')).toEqual([seen.top, seen.bottom]);

  // `void` keeps evaluate from waiting for whatever the call returns.
  await page.evaluate(() => void kelvo.ui!.openAddContact(''));
  await page.locator('.modal input').first().tap();
  const [top, bottom] = await place('.modal');
  // The dialog may leave room above itself but has to end exactly where the keyboard begins.
  expect(top).toBeGreaterThan(seen.top);
  expect(bottom).toBe(seen.bottom);
  expect(ana.complaints).toEqual([]);
});
