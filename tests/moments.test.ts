/*
 * Drives one signed-in page through two album screens: one that gathers the photos of a single
 * group, and one that publishes a photo to several conversations. The setup writes old messages
 * straight into the page's IndexedDB, reloads so that the application starts from them, and then
 * wraps the object URL functions so that live can count what has not been revoked. Both tests
 * share that page and its five groups, and the second relies on the seeded dates for the moments
 * it finds at first.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { Visitor } from './support/visitor.ts';

/**
 * One photo is sent through the application and one is written for each month, so the first club
 * holds MONTHS + 1 = 41 photos.
 */
const MONTHS = 40;

let page: Page;
beforeAll(async () => {
  const ana = await Visitor.arrive(browser, server);
  ({ page } = ana);
  await ana.signUp('Ana');
  // Five clubs; the first has a photo a month, and 50 messages after each
  await page.evaluate(async months => {
    const { app } = kelvo;
    const ids = ['Un', 'Deux', 'Trois', 'Quatre', 'Cinq'].map(name => app.createGroupChat({ name, memberIds: [] }).id);
    const canvas = Object.assign(document.createElement('canvas'), { width: 720, height: 960 });
    const picture = canvas.getContext('2d')!;
    picture.fillStyle = 'teal';
    picture.fillRect(0, 0, 720, 960);
    const photo = await new Promise<Blob>(resolve => canvas.toBlob(blob => resolve(blob!), 'image/jpeg'));
    // The application makes this record itself, attachment included. The old ones are copies of it
    // with another id, time and name, so they need no knowledge of its format here.
    const sent = await app.sendAttachment(ids[0]!, photo, { kind: 'image', name: 'plage.jpg', width: 720, height: 960 });
    // The name is asked of the browser; this relies on the application's database being the first
    // in the list.
    const request = indexedDB.open((await indexedDB.databases())[0]!.name!);
    const database = await new Promise<IDBDatabase>(resolve => {
      request.onsuccess = () => resolve(request.result);
    });
    const transaction = database.transaction('messages', 'readwrite');
    const messages = transaction.objectStore('messages');
    for (let month = 1; month <= months; month++) {
      // Steps of 30.5 days put the photos 0, 30.5, 61 and 91.5 days back, and so on to 1220. Three
      // of them therefore fall within ninety days, which the second test counts.
      const ts = sent.ts - month * 30.5 * 86_400_000;
      // The oldest photo has a title of its own, by which the first test knows that it has reached
      // the end.
      const name = month === months ? 'la-premiere.jpg' : `${month}.jpg`;
      messages.put({ ...sent, id: `old${month}`, ts, attachment: { ...sent.attachment, name } });
      for (let n = 1; n <= 50; n++)
        messages.put({ ...sent, id: `old${month}-${n}`, ts: ts + n, kind: 'text', text: 'a', attachment: null });
    }
    // The loop above never awaits, so the transaction stays open for all 2040 records. Reloading
    // before it is complete could lose them.
    await new Promise(resolve => {
      transaction.oncomplete = resolve;
    });
    database.close();
  }, MONTHS);
  await page.reload();
  await page.waitForFunction(() => globalThis.kelvo?.ui);
  await page.evaluate(() => {
    // This has to follow the reload, which would discard both the wrappers and the set.
    const { createObjectURL, revokeObjectURL } = URL;
    const live = new Set<string>();
    Object.assign(globalThis, { live });
    URL.createObjectURL = blob => {
      const url = createObjectURL(blob);
      live.add(url);
      return url;
    };
    URL.revokeObjectURL = url => {
      live.delete(url);
      revokeObjectURL(url);
    };
  });
});

const live = () => page.evaluate(() => (globalThis as unknown as { live: Set<string> }).live.size);
const discover = async (name: string) => {
  await page.click('[data-nav="discover"]');
  await page.getByRole('button', { name, exact: true }).click();
};

test('the memories go back to the first photo, and leave none in memory', async () => {
  await discover('Album du groupe');
  await page.locator('.sheet-item', { hasText: 'Un' }).click();
  await page.getByText(`${MONTHS + 1} souvenir(s)`).waitFor();
  await page.locator('.memories__grid button').first().click();
  await page.getByText(`1 sur ${MONTHS + 1}`).waitFor(); // most of them have not come into sight
  await page.keyboard.press('Escape');
  const grid = page.locator('.memories__grid');
  // Each attempt scrolls to the bottom as it is now, since the grid can grow while older photos
  // are fetched.
  await expect
    .poll(async () => {
      await grid.evaluate(element => element.scrollTo(0, element.scrollHeight));
      return page.getByTitle('la-premiere.jpg').count();
    })
    .toBe(1);
  await page.getByTitle('la-premiere.jpg').click();
  await page.locator('#lightbox').waitFor();
  // Shows that the wrappers do count, without which the zero at the end would prove nothing.
  expect(await live()).toBeGreaterThan(30);
  await page.keyboard.press('Escape');
  await page.locator('#lightbox').waitFor({ state: 'hidden' });
  await page.keyboard.press('Escape');
  await expect.poll(live).toBe(0);
});

test('a photo for five conversations, of which the third refuses at first, is in each of them once', async () => {
  await discover('Moments');
  await expect.poll(() => page.locator('.moment img').count()).toBe(3); // of ninety days
  await page.getByRole('button', { name: 'Publier un moment' }).click();
  // Only serializable values leave the page, so the picture travels as base64, cut off from the
  // prefix of its data URL.
  const buffer = Buffer.from(
    await page.evaluate(async () => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 });
      canvas.getContext('2d')!.fillRect(0, 0, 40, 30);
      return canvas.toDataURL('image/png').split(',')[1]!;
    }),
    'base64',
  );
  await page.setInputFiles('.moments input[type="file"]', { name: 'mer.png', mimeType: 'image/png', buffer });
  await page.fill('.moments textarea', 'La mer');
  for (const name of ['Cinq', 'Quatre', 'Trois', 'Deux', 'Un']) await page.getByRole('checkbox', { name, exact: true }).check();
  await page.evaluate(() => {
    const { app } = kelvo;
    const send = app.sendAttachment.bind(app);
    // Calls 1 and 2 go through, call 3 is rejected before anything is sent, and later ones go
    // through again. If the second press started over, the first two conversations would have the
    // photo twice.
    let calls = 0;
    app.sendAttachment = (...args) => (++calls === 3 ? Promise.reject(new Error('stop')) : send(...args));
  });
  // Without exact, the name would also match the button "Publier un moment".
  await page.getByRole('button', { name: 'Publier', exact: true }).click();
  await page.getByText('Publication impossible.').waitFor();
  await page.getByRole('button', { name: 'Publier', exact: true }).click();
  await page.getByText('Moment publié').waitFor();
  const received = () =>
    page.evaluate(async () => {
      const counts: number[] = [];
      for (const { id } of kelvo.app.chatsList())
        counts.push((await kelvo.app.openChat(id)).filter(({ text }) => text === 'La mer').length);
      return counts;
    });
  expect(await received()).toEqual([1, 1, 1, 1, 1]);
  await expect.poll(() => page.locator('.moment', { hasText: 'La mer' }).count()).toBe(5);
  await page.locator('.moment', { hasText: 'La mer' }).first().click();
  await page.locator('#messages .msg', { hasText: 'La mer' }).waitFor();
});
