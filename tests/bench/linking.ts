/*
 * Compares linking a new device through the app with a bare transfer of the same message records.
 * `linkingTime` drives both screens of the pairing, while `bareTime` encrypts the records, sends
 * them through a small local server and writes them to a fresh database. The two alternate, and
 * the best time of each is kept. The laptop page serves both: it gives its history to the new
 * device and its stored messages to the bare run.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Browser, Page } from 'playwright';
import { openBrowser } from '../support/browser.ts';
import type { TestServer } from '../support/server.ts';
import { Visitor } from '../support/visitor.ts';
import type { Figure } from './figure.ts';
import { arrive, CHATS, fill, MESSAGES, watchScreen } from './screens.ts';

const TURNS = 2;
/** The last step is shown for so long. */
const PAUSE = 700;

/** A new device linked to one with a long history, beside the same records sealed, sent and written with nothing around them. */
export async function benchLinking(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    const ana = await arrive(browser, server, 'Ana');
    const { page } = ana;
    await ana.online();
    await fill(page);
    await page.reload();
    // Starting from infinity lets the first turn's time replace it without a special case.
    let [ours, bare] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
    for (let turn = 0; turn < TURNS; turn++) {
      ours = Math.min(ours, await linkingTime(browser, server, page));
      bare = Math.min(bare, await bareTime(browser, page));
    }
    const seconds = (time: number) => `${(time / 1000).toFixed(1)} s`;
    // The goal allows three times the bare time: with 3 s bare, 9 s passes and 9.1 s does not.
    return [
      {
        label: `a device linked, ${CHATS} conversations and ${MESSAGES.toLocaleString('en')} messages`,
        value: `${seconds(ours)}, the same bytes with nothing around them ${seconds(bare)}`,
        goal: 'a third as fast',
        ok: ours <= 3 * bare,
      },
    ];
  } finally {
    await browser.close();
  }
}

/** From the consent until the new device shows the whole list. */
async function linkingTime(browser: Browser, server: TestServer, laptop: Page): Promise<number> {
  await laptop.click('.rail [data-nav=settings]');
  await laptop.click('[data-key="settings.devices"]');
  await laptop.click('text=Lier un appareil');
  // Just the hash of the pairing link is taken over, so the new device opens the test server
  // whatever host the link names.
  const { page } = await Visitor.arrive(browser, server, {}, `/${new URL(await laptop.innerText('.pair-link__text')).hash}`);
  await page.evaluate(watchScreen);
  // The code shown on the new device is typed on the laptop, which has to happen before the
  // consent button can be pressed.
  await laptop.fill('input.pair-digits__code', await page.innerText('strong.pair-digits__code'));
  // Begun before the consent and not awaited yet, so the watch is already running when rows start
  // to appear. The row with the number `CHATS` stands for the whole list.
  const listed = page.evaluate(
    async count => performance.timeOrigin + (await shown(`#list-body .row:nth-of-type(${count})`)),
    CHATS,
  );
  const agreed = await laptop.evaluate(() => {
    document.querySelector<HTMLElement>('.pairing__consent .btn--primary')!.click();
    return performance.timeOrigin + performance.now();
  });
  await page.click('text=C’est mon compte');
  // Both times include their page's `timeOrigin`, which allows subtracting across pages. The fixed
  // pause is taken off: 5200 ms between the two moments counts as 4500.
  const time = (await listed) - agreed - PAUSE;
  // The laptop must have finished and closed its window before the next turn clicks through the
  // settings again.
  await laptop.waitForSelector('text=Appareil lié');
  await laptop.keyboard.press('Escape');
  // Closing the context discards the new device's storage, so the next turn links an empty one.
  await page.context().close();
  return time;
}

/** The records of a device through a server that only keeps them, into a database that has the same indexes. */
async function bareTime(browser: Browser, from: Page): Promise<number> {
  // The records leave the page as one string, and are parsed again before the clock starts, so
  // neither step adds to the bare time.
  const records = await from.evaluate(async () => {
    const request = indexedDB.open('kelvo');
    await new Promise(resolve => request.addEventListener('success', resolve));
    const all = request.result.transaction('messages').objectStore('messages').getAll();
    await new Promise(resolve => all.addEventListener('success', resolve));
    request.result.close();
    return JSON.stringify(all.result);
  });
  // Holds the body of the latest POST. It is still empty at the first request for `/`, which
  // therefore yields a blank page to run the script in.
  let kept = Buffer.alloc(0);
  const server = createServer(async (request, response) => {
    if (request.method !== 'POST')
      return response.setHeader('content-type', request.url === '/' ? 'text/html' : 'text/plain').end(kept);
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    kept = Buffer.concat(chunks);
    response.end();
  });
  // Port 0 lets the system choose a free one, which is read back from `server.address()`.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const page = await browser.newPage();
  try {
    // `crypto.subtle` exists in secure contexts only, and plain HTTP on localhost counts as one.
    await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/`);
    return await page.evaluate(async records => {
      const source = JSON.parse(records);
      const opening = indexedDB.open('bare', 1);
      opening.onupgradeneeded = () => {
        const messages = opening.result.createObjectStore('messages', { keyPath: 'id' });
        // `String` turns the compound key path into the index name `chatId,ts`. The indexes matter
        // to the result because each put has to update them.
        for (const index of ['chatId', ['chatId', 'ts'], 'ts']) messages.createIndex(String(index), index);
      };
      await new Promise(resolve => opening.addEventListener('success', resolve));

      const begin = performance.now();
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
      const plain = new TextEncoder().encode(JSON.stringify(source));
      // The server answers after it has stored the body, so the GET that follows receives these
      // very bytes.
      await fetch('/bytes', { method: 'POST', body: await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, plain) });
      const sealed = await fetch('/bytes').then(response => response.arrayBuffer());
      const opened = JSON.parse(new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, sealed)));
      const writing = opening.result.transaction('messages', 'readwrite');
      for (const record of opened) writing.objectStore('messages').put(record);
      // Stopping at the commit counts the whole write, not just the queueing of the puts.
      await new Promise(resolve => writing.addEventListener('complete', resolve));
      return performance.now() - begin;
    }, records);
  } finally {
    // `browser.newPage` made a context for this page alone. Closing it removes the database, so
    // the next turn meets `onupgradeneeded` again.
    await page.context().close();
    server.close();
  }
}
