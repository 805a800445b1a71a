/*
 * Draws on the whiteboard with made-up pointer events and times its frames twice with the same
 * function, so that the two figures differ only by what already stands on the canvas. The first
 * measurement leaves a stroke behind, which counts among those of the crowded page.
 */
import { openBrowser } from '../support/browser.ts';
import type { TestServer } from '../support/server.ts';
import { Visitor } from '../support/visitor.ts';
import { type Figure, under } from './figure.ts';

const STROKES = 500;
const POINTS = 100;

/** How long the whiteboard works for a frame, on an empty page and on a crowded one. */
export async function benchWhiteboard(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    const visitor = await Visitor.arrive(browser, server);
    const { page } = visitor;
    await visitor.signUp('Ana');
    // A group without other members is enough to open a conversation, so no second visitor is
    // needed.
    await page.evaluate(() => {
      const { app, ui } = kelvo;
      return ui!.openChat(app.createGroupChat({ name: 'Classe', memberIds: [] }).id);
    });
    await page.click('#btn-attach');
    await page.locator('.attach-menu__item', { hasText: 'Dessin' }).click();
    await page.locator('.board__canvas').waitFor();
    const [empty, crowded] = await page.evaluate(
      async ([strokes, points]) => {
        const canvas = document.querySelector<HTMLCanvasElement>('.board__canvas')!;
        const { left, top, width, height } = canvas.getBoundingClientRect();
        // Sine and cosine keep every point between 10% and 90% of the canvas: angle 0 gives the
        // middle of its width and 90% of its height.
        const tell = (type: string, angle: number) => {
          const clientX = left + width * (0.5 + 0.4 * Math.sin(angle * 0.37));
          const clientY = top + height * (0.5 + 0.4 * Math.cos(angle * 0.23));
          canvas.dispatchEvent(new PointerEvent(type, { pointerId: 1, buttons: 1, clientX, clientY }));
        };
        /** The frames of one stroke, from the move of the pointer until the last pixel is there. */
        const frames = async () => {
          const times: number[] = [];
          tell('pointerdown', 0);
          for (let n = 1; n <= points; n++) {
            let begin = 0;
            // Callbacks for the same frame run in the order they were requested. This one starts
            // the clock ahead of what the move requests; the one after the move comes behind it.
            requestAnimationFrame(() => (begin = performance.now()));
            tell('pointermove', n / 9);
            await new Promise(resolve => requestAnimationFrame(resolve));
            // Reading a pixel back forces the pending drawing to finish; its colour does not
            // matter.
            canvas.getContext('2d')!.getImageData(0, 0, 1, 1);
            times.push(performance.now() - begin);
          }
          tell('pointerup', 0);
          return times.sort((one, other) => one - other)[points >> 1]!;
        };
        const empty = await frames();
        // Starts at 1 because `frames` has drawn the first stroke: 1 + 499 makes 500. Each has 100
        // points, one from the press and 99 from moves, and is sent without waiting for frames.
        for (let stroke = 1; stroke < strokes; stroke++) {
          tell('pointerdown', stroke);
          for (let n = 1; n < points; n++) tell('pointermove', stroke + n / 9);
          tell('pointerup', 0);
        }
        return [empty, await frames()];
      },
      [STROKES, POINTS] as const,
    );
    return [
      under('a frame of the whiteboard with no stroke on it', empty!, 16),
      under(`a frame of the whiteboard with ${STROKES} strokes`, crowded!, 16),
    ];
  } finally {
    await browser.close();
  }
}
