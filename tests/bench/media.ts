/*
 * Times the gallery, the emoji picker and voice notes between two people who know each other. The
 * gallery comes first, on the filled history. Then Ana opens her conversation with Noé, which the
 * picker and the notes both use. Most waits end one frame and one timer after the change is found,
 * so that drawing is included, and a first opening that also loads code is left out of the
 * figures.
 */
import type { Page } from 'playwright';
import { openBrowser } from '../support/browser.ts';
import type { TestServer } from '../support/server.ts';
import { introduce, type Visitor } from '../support/visitor.ts';
import type { Figure } from './figure.ts';
import { arrive, fill, LONGEST, middle } from './screens.ts';

const TURNS = 7;
/**
 * One key time is taken per letter, so the word gives nine samples.
 */
const WORD = 'coeurvert';
const NOTES = 3;
const NOTE = 10;

/** The emoji picker, the gallery of a long conversation, and a note that is spoken. */
export async function benchMedia(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    const [ana, noe] = [await arrive(browser, server, 'Ana'), await arrive(browser, server, 'Noé')];
    await introduce(ana, noe);
    await fill(ana.page);
    await ana.page.reload();
    await ana.online();
    const [tiles, photos, whole] = await galleryTimes(ana.page);
    // The argument is awaited first, so Noé is online before Ana opens the conversation, and what
    // `online` returns serves as his contact id.
    await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await noe.online());
    const { openings, keys } = await pickerTimes(ana.page);
    return [
      middle('the emoji picker opened once more', openings, 100),
      middle('a key in its search', keys, 100),
      middle(`the first tiles of the gallery of ${LONGEST.toLocaleString('en')} messages`, tiles!, 100),
      middle('their photos begin to show', photos!),
      middle('its oldest photo found', whole!),
      middle(`a voice note of ${NOTE} s from letting go to the screen of the other`, await noteTimes(ana, noe)),
    ];
  } finally {
    await browser.close();
  }
}

/** From the press in the conversation's menu until tiles are seen, until one has its photo, and until all messages are looked through. */
async function galleryTimes(page: Page): Promise<number[][]> {
  await page.locator('.row', { hasText: 'Contact 0' }).click();
  const times: number[][] = [[], [], []];
  // Runs eight turns for seven samples, as turn 0 is not recorded.
  for (let turn = 0; turn <= TURNS; turn++) {
    await page.click('#btn-chat-more');
    const entry = page.getByRole('button', { name: 'Médias et liens' });
    const reached = await entry.evaluate(async (entry: HTMLElement) => {
      const begin = performance.now();
      const until = async (selector: string) => {
        while (!document.querySelector(selector)) await new Promise(resolve => requestAnimationFrame(resolve));
        await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve))); // the frame is drawn in between
        return performance.now() - begin;
      };
      entry.click();
      const reached: number[] = [];
      // The three waits share one start, so their times are cumulative and never fall: 40, 90 and
      // 300 ms would mean that the search ended 300 ms after the press.
      for (const state of ['.gallery__tile', '.gallery__tile .is-ready', '.gallery__grid[aria-busy=false]']) {
        reached.push(await until(state));
      }
      return reached;
    });
    await page.keyboard.press('Escape');
    // Tiles left from this turn would satisfy the first wait of the next one immediately.
    await page.waitForSelector('.gallery', { state: 'detached' });
    if (turn) for (const [at, time] of reached.entries()) times[at]!.push(time); // its code comes with the first opening
  }
  return times;
}

async function pickerTimes(page: Page): Promise<{ openings: number[]; keys: number[] }> {
  const openings: number[] = [];
  for (let turn = 0; turn <= TURNS; turn++) {
    const time = await page.evaluate(async () => {
      const begin = performance.now();
      document.querySelector<HTMLElement>('#btn-emoji')!.click();
      return (await shown('.emoji-picker__emoji')) - begin;
    });
    if (turn) openings.push(time);
    // Leaves before the closing click, so the picker stays open for the search keys below.
    if (turn === TURNS) break;
    await page.click('#btn-emoji');
    await page.waitForSelector('.emoji-picker', { state: 'detached' });
  }
  const keys: number[] = [];
  await page.evaluate(() => {
    // The event bubbles up to the document after the field's own handlers have run, so the frame
    // awaited here includes what they changed.
    document.addEventListener('input', () => {
      requestAnimationFrame(() => setTimeout(() => (globalThis.drawn = performance.timeOrigin + performance.now())));
    });
  });
  for (const letter of WORD) {
    // Zero is falsy, so the wait below cannot end on the time left by the previous letter.
    await page.evaluate(() => (globalThis.drawn = 0));
    await page.locator('.emoji-picker__search').pressSequentially(letter);
    await page.waitForFunction(() => drawn);
    keys.push(await page.evaluate(() => drawn - pressed));
  }
  await page.keyboard.press('Escape');
  return { openings, keys };
}

declare global {
  /** When the screen showed what the last key in a field changed, by the clock that all pages share. */
  var drawn: number;
}

/**
 * Records on one page and watches the other, which must have the conversation open for the note to
 * appear there.
 */
async function noteTimes({ page }: Visitor, to: Visitor): Promise<number[]> {
  const id = await page.evaluate(() => kelvo.app.me!.id);
  await to.page.evaluate(id => kelvo.ui!.openChatWithContact(id), id);
  await page.evaluate(() => {
    addEventListener('pointerup', ({ timeStamp }) => (globalThis.pressed = performance.timeOrigin + timeStamp), true);
  });
  const times: number[] = [];
  for (let n = 1; n <= NOTES; n++) {
    // Waits for the nth voice message, so for the second note the first one, already on the
    // screen, does not count. The watch starts before recording, while nothing has been sent.
    const arrival = to.page.evaluate(
      async n => performance.timeOrigin + (await shown(`#messages :nth-child(${n} of .msg:has(.voice))`)),
      n,
    );
    await page.hover('#btn-voice');
    await page.mouse.down();
    // The seconds are counted from when the recorder is visible, so the time it takes to start
    // does not shorten the note.
    await page.waitForSelector('#recorder:visible');
    await page.waitForTimeout(NOTE * 1000);
    await page.mouse.up();
    // The release has been noted by the time the note arrives, so `pressed` is read after that and
    // belongs to this note.
    times.push((await arrival) - (await page.evaluate(() => pressed)));
  }
  return times;
}
