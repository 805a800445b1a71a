import { expect, test, vi } from 'vitest';
import { compressImage } from './images.ts';

const picture = (width: number, height: number, type = 'image/jpeg', colour = '') => {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  if (colour) context.fillStyle = colour;
  if (colour) context.fillRect(0, 0, width, height);
  return canvas.convertToBlob({ type });
};

test.each([
  { from: [4000, 3000], max: 1600, to: [1600, 1200] },
  { from: [1200, 800], max: 1600, to: [1200, 800] },
  { from: [961, 500], max: 960, to: [960, 499] },
  { from: [3000, 1], max: 960, to: [960, 1] },
])('a picture of $from pixels within $max has $to', async ({ from: [width, height], max, to }) => {
  const { blob, ...size } = await compressImage(await picture(width!, height!), max);
  expect([size.width, size.height, blob.type]).toEqual([...to, 'image/jpeg']);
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
  const file = await picture(64, 64, 'image/jpeg', 'teal');
  const broken = new Blob(['?'], { type: 'image/png' });
  const decode = createImageBitmap;
  let [open, most] = [0, 0];
  vi.stubGlobal('createImageBitmap', async (blob: Blob) => {
    most = Math.max(most, ++open);
    const bitmap = await decode(blob).finally(() => {
      if (blob === broken) open -= 1;
    });
    const close = bitmap.close.bind(bitmap);
    bitmap.close = () => {
      open -= 1;
      close();
    };
    return bitmap;
  });
  const all = await Promise.all([file, broken, ...Array(10).fill(file)].map(blob => compressImage(blob)));
  vi.unstubAllGlobals();
  expect([all.filter(({ width }) => width).length, most]).toEqual([11, 2]);
});
