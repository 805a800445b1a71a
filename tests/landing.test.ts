/*
 * Loads the landing page under a clock that the tests move themselves, so that half a minute of
 * its chat animation takes no real time. Both tests first arrive on another page of the same
 * server, because clock and request listener must be in place before the landing page loads.
 */
import { expect, test } from 'vitest';
import { browser, server } from './support/stage.ts';
import { PHONE, Visitor } from './support/visitor.ts';

const bubbles = ({ page }: Visitor) => page.locator('.bubble:not(.bubble--typing)').allTextContents();

test.for(['light', 'dark'] as const)(
  'the landing page (%s) is accessible, asks no other host, and stands still when asked',
  async colorScheme => {
    const visitor = await Visitor.arrive(browser, server, { ...PHONE, colorScheme }, '/telecharger');
    const { page } = visitor;
    const hosts = new Set<string>();
    page.on('request', request => hosts.add(new URL(request.url()).origin));
    await page.clock.install();
    await page.goto(`${server.url}/accueil`);
    // The address without a slash has to lead to the one with it.
    expect(page.url()).toBe(`${server.url}/accueil/`);
    // At one bubble every 6.5 seconds, four more would have come in this time if the page were
    // moving.
    await page.clock.runFor(30_000);
    expect(await bubbles(visitor)).toHaveLength(3);
    expect(await visitor.flaws()).toEqual([]);
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(390);
    expect([...hosts]).toEqual([server.url]);
  },
);

test('a bubble arrives every six and a half seconds, and four stay', async () => {
  const visitor = await Visitor.arrive(browser, server, { reducedMotion: 'no-preference' }, '/legal/cgu.html');
  const { page } = visitor;
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000); // for every page from now on
  await page.goto(`${server.url}/accueil/`);
  await page.clock.runFor(2900);
  await expect.poll(() => bubbles(visitor)).toHaveLength(4);
  // 26,400 ms: four more arrivals, and 400 ms for the one that leaves.
  await page.clock.runFor(6500 * 4 + 400); // the oldest glides away
  await expect.poll(() => bubbles(visitor)).toHaveLength(4);
  expect((await bubbles(visitor)).at(-1)).toBe('Tu utilises déjà Kelva\u00a0?');
});
