import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { PHONE, Visitor } from './support/visitor.ts';

test('a keyboard that a browser lays over the page covers neither the composer nor the buttons of a dialog', async () => {
  const ana = await Visitor.arrive(browser, server, PHONE);
  const { page } = ana;
  await ana.signUp('Ana');
  await page.evaluate(() => kelvo.ui!.openChat(kelvo.app.createGroupChat({ name: 'Classe', memberIds: [] }).id));
  await page.tap('#composer-input');
  // As a browser reports it that pushes the page up behind the keyboard
  const seen = { top: 200, bottom: 640 };
  await page.evaluate(({ top, bottom }) => {
    Object.defineProperties(visualViewport, { offsetTop: { value: top }, height: { value: bottom - top } });
    visualViewport!.dispatchEvent(new Event('resize'));
  }, seen);
  const place = async (selector: string) => {
    const { y, height } = (await page.locator(selector).boundingBox())!;
    return [y, y + height];
  };
  await expect.poll(() => place('#chat')).toEqual([seen.top, seen.bottom]);

  await page.evaluate(() => void kelvo.ui!.openAddContact(''));
  await page.locator('.modal input').first().tap();
  const [top, bottom] = await place('.modal');
  expect(top).toBeGreaterThan(seen.top);
  expect(bottom).toBe(seen.bottom);
  expect(ana.complaints).toEqual([]);
});
