/*
 * Shares fixed and live positions between a desktop visitor and a phone visitor, with simulated
 * coordinates and map squares drawn locally. The setup replaces the page's interval function so
 * that a test can trigger the live refresh itself instead of waiting for it. Both tests use the
 * same two visitors and conversation, and the second looks at the last card because earlier ones
 * are still there.
 */
import type { BrowserContextOptions } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

const HERE = { latitude: 48.8566, longitude: 2.3522, accuracy: 14 };
const THERE = { latitude: 48.86, longitude: 2.36, accuracy: 30 };

let ana: Visitor;
let bo: Visitor;
/** Where each square was asked for from. */
const referers = new Set<string | undefined>();

/** Someone whose map squares show their own names: nothing leaves the machine. */
async function arrive(options: BrowserContextOptions): Promise<Visitor> {
  // The options come last, so a caller's own value for permissions would replace these two, not
  // add to them.
  const visitor = await Visitor.arrive(browser, server, { permissions: ['notifications', 'geolocation'], ...options });
  await visitor.page.context().route(/openstreetmap\.org/, async route => {
    const request = route.request();
    // A request without a referrer is recorded as undefined, which the later comparison would then
    // reveal.
    referers.add((await request.allHeaders()).referer);
    // Drops the leading slash and a four-character extension: '/18/5/7.png' becomes '18/5/7'.
    const name = new URL(request.url()).pathname.slice(1, -4);
    // The fill is two pixels short of the 256-pixel square, which leaves thin lines between
    // neighbours.
    const square = `<rect width="254" height="254" fill="#dde8d4"/><text x="20" y="128" font-size="22">${name}</text>`;
    const body = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256">${square}</svg>`;
    await route.fulfill({ contentType: 'image/svg+xml', body });
  });
  return visitor;
}

beforeAll(async () => {
  ana = await arrive({ viewport: { width: 1280, height: 800 }, colorScheme: 'light', geolocation: HERE });
  bo = await arrive({ ...PHONE, colorScheme: 'dark' });
  // The clock of a followed share, to be driven
  await ana.page.evaluate(() => {
    // The original function is bound before it is replaced, as the replacement still starts every
    // timer with it. Only a callback with a 30-second interval is also kept, as window.refresh,
    // and a later one overwrites it. This lives in the loaded page, so a reload would lose it.
    const start = window.setInterval.bind(window) as (run: TimerHandler, ms?: number) => number;
    Object.assign(window, {
      setInterval: (run: TimerHandler, ms?: number) => {
        if (ms === 30_000) Object.assign(window, { refresh: run });
        return start(run, ms);
      },
    });
  });
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await bo.online());
  await ana.page.waitForSelector('#btn-attach:visible');
});

const shot = async (name: string) => {
  // Pictures are taken only when SHOTS names a folder; otherwise this does nothing.
  if (!process.env.SHOTS) return;
  await ana.page.screenshot({ path: `${process.env.SHOTS}/${name}-wide.png` });
  await bo.page.screenshot({ path: `${process.env.SHOTS}/${name}-phone.png` });
};
const choose = async (name: RegExp) => {
  await ana.page.click('#btn-attach');
  await ana.page.getByRole('menuitem', { name: 'Position' }).click();
  await ana.page.getByRole('button', { name }).click();
};
const send = () =>
  ana.page
    .getByRole('dialog')
    .getByRole('button', { name: /^Envoyer/ })
    .click();
const cards = ({ page }: Visitor) => page.locator('.position-card');

test('a position goes to the conversation in which it was asked for, whatever is opened meanwhile', async () => {
  await choose(/^Ma position/);
  // Coordinates are shown with five decimals, so 48.8566 reads as 48.85660.
  await ana.page.getByText('48.85660, 2.35220').waitFor();
  await shot('1-preview');
  expect(await ana.flaws()).toEqual([]);
  // The dialog with the position stays open while another conversation is opened behind it.
  // Sending must still go to Bo directly, which is why the group is checked for a position message
  // afterwards.
  const group = await ana.page.evaluate(
    async id => {
      const { id: group } = kelvo.app.createGroupChat({ name: 'Classe', memberIds: [id] });
      await kelvo.ui!.openChat(group);
      return group;
    },
    await bo.online(),
  );
  await send();
  // The group's row may name her too
  await bo.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await ana.online());
  await cards(bo).getByText('± 14 m').waitFor();
  expect(await ana.page.evaluate(id => kelvo.app.messagesOf(id).some(msg => msg.kind === 'position'), group)).toBe(false);
  await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await bo.online());
  await cards(ana).waitFor();

  await choose(/^Coller/);
  // Decimal commas with only a space between the two numbers must be understood too.
  await ana.page.getByRole('dialog').locator('input').fill('48,8566 2,3522');
  await ana.page.keyboard.press('Enter');
  await send();
  await cards(bo).nth(1).waitFor();
  expect(await cards(bo).locator('strong').allTextContents()).toEqual(['Ma position', 'Position']);
  // A natural width above zero means that at least one map square has really loaded, so its
  // request has been recorded before the referrers are compared.
  await bo.page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLImageElement>('.map__tile')].some(tile => tile.naturalWidth),
  );
  // Every square, on either device, must have been asked for with the bare origin as referrer: no
  // path, and none left out.
  expect([...referers]).toEqual([`${new URL(server.url).origin}/`]);
});

test('a live share moves on the other screen, until its sender says stop', async () => {
  await choose(/15 minutes/);
  await ana.page.getByText('En direct pendant 15 minutes').waitFor();
  await send();
  const shared = cards(bo).last();
  // Allows 10 to 19 minutes, so it does not matter whether the counter already shows 14.
  await shared.getByText(/Encore 1\d min/).waitFor();
  await ana.page.context().setGeolocation(THERE);
  // Moving the simulated device is not relied on to update the share; running the kept callback
  // stands for the 30 seconds passing.
  await ana.page.evaluate(() => (window as any).refresh());
  await shared.getByText('48.86000, 2.36000').waitFor();
  await shot('2-live');
  expect(await bo.flaws()).toEqual([]);
  // Only the sender may end a share, so the receiver's card has no button for it.
  expect(await shared.getByRole('button', { name: 'Arrêter' }).count()).toBe(0);

  await shared.locator('strong').tap();
  await bo.page.getByRole('dialog').getByText('Ouvrir dans OpenStreetMap').waitFor();
  await bo.page.getByRole('dialog').getByRole('button', { name: 'Zoom avant' }).tap();
  await bo.page.waitForFunction(() => document.querySelector('.modal .map__tile')?.getAttribute('src')?.includes('/18/'));
  await shot('3-large');
  await bo.page.keyboard.press('Escape');

  await cards(ana).last().getByRole('button', { name: 'Arrêter' }).click();
  await shared.getByText('En direct — terminé').waitFor();
  expect(await ana.page.evaluate(() => [kelvo.ui!.chat!._live, document.querySelector('.modal')])).toEqual([null, null]);
  await ana.page.context().setGeolocation(HERE);
  // The old callback is run once more after the stop, with the device back at its first place. The
  // card must keep the last shared position, 48.86000, 2.36000, so a late tick changes nothing.
  await ana.page.evaluate(() => (window as any).refresh());
  expect(await cards(ana).last().locator('.position-card__place').textContent()).toBe('48.86000, 2.36000');
  expect([...ana.complaints, ...bo.complaints]).toEqual([]);
});
