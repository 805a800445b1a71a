/*
 * Runs compressImage with real canvases, decoding and workers, so it needs a browser to run in. It
 * covers the size that comes out, the white ground, files that cannot be drawn, and the limit on
 * pictures decoded together.
 */
import { expect, test, vi } from 'vitest';
import { compressImage } from './images.ts';

const picture = (width: number, height: number, type = 'image/jpeg') => {
  const canvas = new OffscreenCanvas(width, height);
  // Nothing is drawn, so a PNG made here is wholly transparent.
  canvas.getContext('2d');
  return canvas.convertToBlob({ type });
};

// 500 × 960 / 961 is 499.48, hence 499. A side of 1 shrinks to 0.32, which would round to 0, and
// is held at 1.
test.each([
  { from: [4000, 3000], max: 1600, to: [1600, 1200] },
  { from: [1200, 800], max: 1600, to: [1200, 800] },
  { from: [961, 500], max: 960, to: [960, 499] },
  { from: [3000, 1], max: 960, to: [960, 1] },
])('a picture of $from pixels within $max has $to', async ({ from: [width, height], max, to }) => {
  const { blob, ...size } = await compressImage(await picture(width!, height!), max);
  expect([size.width, size.height, blob.type]).toEqual([...to, 'image/jpeg']);
  // Decoded again, so that the size reported is compared with the pixels really written.
  const bitmap = await createImageBitmap(blob);
  expect([bitmap.width, bitmap.height]).toEqual(to);
});

test('what is clear in a picture comes out white', async () => {
  const { blob } = await compressImage(await picture(8, 8, 'image/png'));
  const context = new OffscreenCanvas(8, 8).getContext('2d')!;
  context.drawImage(await createImageBitmap(blob), 0, 0);
  expect([...context.getImageData(4, 4, 1, 1).data]).toEqual([255, 255, 255, 255]);
});

test.each(['text/plain', 'image/svg+xml', 'image/heic'])('a file of %s that cannot be drawn comes back as it is', async type => {
  const file = new Blob(['<svg'], { type });
  expect(await compressImage(file)).toEqual({ blob: file, width: 0, height: 0 });
});

test('of many pictures two are decoded at a time, and all of them in the end', async () => {
  const file = await picture(64, 64);
  let [open, most] = [0, 0];
  vi.stubGlobal(
    'Worker',
    class extends Worker {
      constructor(...script: ConstructorParameters<typeof Worker>) {
        super(...script);
        // One worker lives for each picture being drawn, so the workers open at once show how many
        // are decoded together.
        most = Math.max(most, ++open);
      }
      override terminate(): void {
        open -= 1;
        super.terminate();
      }
    },
  );
  const broken = new Blob(['?'], { type: 'image/png' });
  const all = await Promise.all([file, broken, ...Array(10).fill(file)].map(blob => compressImage(blob)));
  vi.unstubAllGlobals();
  // Twelve files go in and the broken one has width 0, which leaves 11. It must give its place
  // back too, or those waiting would never finish.
  expect([all.filter(({ width }) => width).length, most]).toEqual([11, 2]);
});
