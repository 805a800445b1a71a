/*
 * Times a revision grade and the first picture of two photo windows in a single page whose
 * database has been stocked beforehand. The cards and the moved messages are written straight into
 * IndexedDB, and each turn then reloads the page before it opens the photo windows. Grades are
 * timed once, after the last turn, because that turn leaves the page on the discover screen, where
 * the entry that starts a review is clicked.
 */
import type { Page } from 'playwright';
import { openBrowser } from '../support/browser.ts';
import type { TestServer } from '../support/server.ts';
import type { Figure } from './figure.ts';
import { arrive, CHATS, fill, LONGEST, MESSAGES, middle, REST } from './screens.ts';

const TURNS = 7;
const CARDS = 2000;
/**
 * Far fewer than the cards kept, so the session cannot run out of cards while it is timed.
 */
const GRADES = 25;

/** What a person has kept: a review of many cards, and the photos of the past. */
export async function benchKept(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    const ana = await arrive(browser, server, 'Ana');
    const { page } = ana;
    await ana.online();
    await fill(page, true);
    await keepCards(page);
    await makeGroups(page);
    const moments: number[] = [];
    const memories: number[] = [];
    for (let turn = 0; turn < TURNS; turn++) {
      // A reload drops what the page's scripts held in memory, so no turn profits from pictures
      // the turn before had ready.
      await page.reload();
      await ana.online();
      await page.waitForTimeout(REST);
      await page.evaluate(() => kelvo.ui!.setNav('discover'));
      await photoTime(page, 'discover.moments', '.moments__feed'); // its code comes with the first opening
      moments.push(await photoTime(page, 'discover.moments', '.moments__feed'));
      // The small group brings in the window's code, and its time is dropped. Warming up with the
      // large group instead would make the timed opening its second in this page.
      await photoTime(page, 'discover.album', '.memories__grid', 'Peu');
      memories.push(await photoTime(page, 'discover.album', '.memories__grid', 'Beaucoup'));
    }
    const past = `of ${CHATS} conversations and ${MESSAGES.toLocaleString('en')} messages`;
    return [
      middle(`a grade with ${CARDS.toLocaleString('en')} revision cards, until the next card`, await gradeTimes(page), 100),
      middle(`the first photo of the moments ${past}`, moments, 100),
      middle(`the first photo of the memories of ${LONGEST.toLocaleString('en')} messages among them`, memories, 100),
    ];
  } finally {
    await browser.close();
  }
}

/** As many cards as a device keeps, all of them due. */
async function keepCards(page: Page): Promise<void> {
  await page.evaluate(async count => {
    const request = indexedDB.open('kelvo');
    // The success event cannot fire before the running script yields, so a listener added after
    // `open` still catches it.
    await new Promise(resolve => request.addEventListener('success', resolve));
    const writing = request.result.transaction('kv', 'readwrite');
    // Due times run from 0 to 1999 ms after the epoch, so each card is long overdue. Lengths vary
    // with the number: card 10 has one extra phrase in its question and eleven sentences in its
    // answer.
    const cards = Array.from({ length: count }, (_, n) => ({
      id: `card ${n}`,
      question: `Question ${n}, ${'et la suite '.repeat(n % 9)}`,
      reponse: 'Une réponse de quelques mots. '.repeat(1 + (n % 20)),
      ...{ creee: n, dueAt: n, intervalle: 0, repetitions: 0, facilite: 2.5, derniereNote: null },
    }));
    writing.objectStore('kv').put({ k: 'fiches', v: cards });
    // A record is committed when its transaction completes, not when `put` returns, and the
    // reloads that follow depend on it.
    await new Promise(resolve => writing.addEventListener('complete', resolve));
    request.result.close();
  }, CARDS);
}

/** Memories are those of groups: one gets the longest conversation, another a photo of it. */
async function makeGroups(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const [many, few] = ['Beaucoup', 'Peu'].map(name => kelvo.app.createGroupChat({ name, memberIds: [] }).id);
    const request = indexedDB.open('kelvo');
    await new Promise(resolve => request.addEventListener('success', resolve));
    const writing = request.result.transaction('messages', 'readwrite');
    const messages = writing.objectStore('messages');
    // The tilde sorts after digits and letters, so the range takes in ids such as `m_0_12` and
    // leaves out `m_1_0`.
    const reading = messages.getAll(IDBKeyRange.bound('m_0_', 'm_0_~'));
    reading.onsuccess = () => {
      // The id stays the same, so the put replaces the record: the conversation moves to the group
      // and is not doubled. Writing inside this handler keeps the transaction open until the puts
      // are done.
      for (const message of reading.result) messages.put({ ...message, chatId: many });
      const photo = reading.result.find(({ kind }) => kind === 'image');
      // A new id makes this a second record beside the photo already moved to the large group.
      messages.put({ ...photo, id: 'm_few', chatId: few });
    };
    await new Promise(resolve => writing.addEventListener('complete', resolve));
    request.result.close();
  });
}

/** From the last press that opens a window until its first photo is seen. */
async function photoTime(page: Page, entry: string, place: string, group?: string): Promise<number> {
  // Without a group the row itself opens the window and is the timed press. With one, the row
  // first opens a sheet, untimed, and the group's item in it is timed.
  const row = page.locator(`[data-key="${entry}"]`);
  if (group) await row.click();
  const last = group ? page.locator('.sheet-item', { hasText: group }) : row;
  const time = await last.evaluate(async (last: HTMLElement, place) => {
    // An image that failed to load is also `complete`, but has a natural width of 0.
    const isSeen = ({ complete, naturalWidth }: HTMLImageElement) => complete && naturalWidth > 0;
    const begin = performance.now();
    last.click();
    while (![...document.querySelectorAll<HTMLImageElement>(`${place} img`)].some(isSeen)) {
      await new Promise(resolve => requestAnimationFrame(resolve));
    }
    await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve))); // the frame is drawn in between
    return performance.now() - begin;
  }, place);
  await page.keyboard.press('Escape');
  // A window still in the document would let the next call find the old picture at once and report
  // almost no time.
  await page.waitForSelector(place, { state: 'detached' });
  return time;
}

/**
 * Needs the discover screen to be open. The clock starts and stops inside the page, so the round
 * trips of the test driver are not counted.
 */
async function gradeTimes(page: Page): Promise<number[]> {
  await page.click('[data-key="discover.fiches"]');
  await page.getByRole('button', { name: 'Réviser' }).click();
  const times: number[] = [];
  // Counts the card that must come next: the first grade waits for card 2, the last of the 25 for
  // card 26.
  for (let n = 2; n < GRADES + 2; n++) {
    await page.click('text=Voir la réponse');
    const time = await page.locator('[data-note="bien"]').evaluate(async (grade: HTMLElement, next) => {
      const begin = performance.now();
      grade.click();
      return (await shown('.fiche-session', next)) - begin;
    }, `Fiche ${n} sur`);
    times.push(time);
  }
  return times;
}
