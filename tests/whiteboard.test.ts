/*
 * Has two people draw in turn on the same photo, each on the picture the other sent last, and
 * reads the pixels that arrive to see that the earlier lines are still there. `addLine` opens the
 * newest picture, draws over it with one of the `Draw` functions and sends it; `newest` waits on
 * the other side and samples the colours. The rounds build on each other: each has its own height
 * and colour, and the number of pictures to wait for grows by one.
 */
import type { CDPSession } from 'playwright';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

type Place = { x: number; y: number };
/**
 * Draws one line through the places, given in coordinates of the page's viewport; there must be at
 * least one.
 */
type Draw = (session: CDPSession, way: Place[]) => Promise<void>;

const finger: Draw = async (session, way) => {
  // `touchEnd` is sent without points, which tells the browser that no finger is left on the
  // screen.
  const tell = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: Place[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints });
  await tell('touchStart', way[0]!);
  for (const place of way) await tell('touchMove', place);
  await tell('touchEnd');
};
const pointer =
  (pointerType: 'mouse' | 'pen'): Draw =>
  async (session, way) => {
    const tell = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', place: Place, force: number) =>
      session.send('Input.dispatchMouseEvent', { type, ...place, button: 'left', buttons: 1, clickCount: 1, pointerType, force });
    await tell('mousePressed', way[0]!, 0.1);
    // The pressure grows along the way: with 30 places it runs from 0 to 29/30, as a pen reports
    // it.
    for (const [at, place] of way.entries()) await tell('mouseMoved', place, at / way.length);
    await tell('mouseReleased', way.at(-1)!, 0);
  };

/** Draws across the newest picture at a height, with a colour, and sends that. */
async function addLine({ page }: Visitor, draw: Draw, height: number, colour: string): Promise<void> {
  // The menu belongs to the last message, so its picture has to be there before it is opened.
  await page.locator('.attach-img.is-loaded').last().waitFor();
  await page.locator('.msg .msg__more').last().dispatchEvent('click');
  await page.locator('.sheet-item', { hasText: 'Dessiner dessus' }).click();
  await page.locator('.board .btn:not(:disabled)', { hasText: 'Tout effacer' }).waitFor(); // the picture is on the board
  await page.evaluate(() => Promise.allSettled(document.getAnimations().map(({ finished }) => finished))); // it stands still
  const board = (await page.locator('.board__canvas').boundingBox())!;
  // Thirty places strictly inside the board: at a width of 310 they run from 10 to 300 pixels from
  // its left edge, all at the same height.
  const way = Array.from({ length: 30 }, (_, n) => ({
    x: board.x + (board.width * (n + 1)) / 31,
    y: board.y + board.height * height,
  }));
  const session = await page.context().newCDPSession(page);
  // The first line is drawn to be taken back; the one that is sent follows in the chosen colour.
  await draw(session, way);
  await page.locator('.board .btn', { hasText: 'Annuler le trait' }).click(); // at once: a flick would swallow the press
  await page.getByTitle(`Couleur ${colour}`).click();
  await draw(session, way);
  await page.locator('.board .btn--primary').click();
  await page.locator('.board').waitFor({ state: 'detached' });
}

/** What the newest picture shows on its middle line, from top to bottom, and at its left edge. */
const newest = ({ page }: Visitor, count: number) =>
  page.evaluate(async count => {
    const pictures = () => [...document.querySelectorAll<HTMLImageElement>('.attach-img.is-loaded')];
    // Counts loaded pictures only and looks again with each frame; without the wait, the last one
    // could still be that of the round before.
    while (pictures().length < count) await new Promise(resolve => requestAnimationFrame(resolve));
    const image = pictures().at(-1)!;
    // Drawn at its natural size, so the samples come from the picture as it was sent and not as
    // the chat scales it.
    const context = new OffscreenCanvas(image.naturalWidth, image.naturalHeight).getContext('2d', { willReadFrequently: true })!;
    context.drawImage(image, 0, 0);
    const colour = (x: number, y: number) => {
      const pixel = context.getImageData(x * image.naturalWidth, y * image.naturalHeight, 1, 1).data;
      // Takes red, green and blue and leaves out the opacity: 22, 163, 74 becomes #16a34a. The
      // padding keeps a value below 16 at two digits.
      return `#${[...pixel.slice(0, 3)].map(value => value.toString(16).padStart(2, '0')).join('')}`;
    };
    // At a width of 720 the last sample lies at 2.88, left of where the lines begin, so it shows
    // whether the photo reaches the edge.
    return [image.naturalWidth, image.naturalHeight, ...[0.2, 0.4, 0.6, 0.8].map(y => colour(0.5, y)), colour(0.004, 0.5)];
  }, count);

test('a finger, a pen and a mouse draw on one photo after the other, and nothing of it is cut off on the way', async () => {
  const [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server, PHONE)];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  const [anaId, boId] = [await ana.online(), await bo.online()];
  await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), boId);
  await bo.page.evaluate(id => kelvo.ui!.openChatWithContact(id), anaId);
  await ana.page.evaluate(async () => {
    const photo = new OffscreenCanvas(1600, 1200);
    const context = photo.getContext('2d')!;
    context.fillStyle = '#c0ffee';
    context.fillRect(0, 0, 1600, 1200);
    await kelvo.app.sendAttachment(kelvo.ui!.chat!.chatId!, await photo.convertToBlob(), { width: 1600, height: 1200 });
  });

  // In lower case, as `newest` writes them; the three for drawing must also match the titles of
  // the colour buttons exactly in value.
  const [paper, green, red, blue] = ['#c0ffee', '#16a34a', '#dc2626', '#2563eb'];
  await addLine(bo, finger, 0.2, green!);
  // Two pictures by now, the photo and the copy drawn on. The copy measures 720 by 960, and the
  // rounds that follow must keep that size.
  expect(await newest(ana, 2)).toEqual([720, 960, green, paper, paper, paper, paper]);
  await addLine(ana, pointer('pen'), 0.4, red!);
  expect(await newest(bo, 3)).toEqual([720, 960, green, red, paper, paper, paper]);
  await addLine(ana, pointer('mouse'), 0.6, blue!);
  expect(await newest(bo, 4)).toEqual([720, 960, green, red, blue, paper, paper]);
  expect([...ana.complaints, ...bo.complaints]).toEqual([]);
});
