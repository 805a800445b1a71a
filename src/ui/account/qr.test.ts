/*
 * Checks the QR code by a round trip: the SVG is drawn on a canvas, and an independent decoder has
 * to give back the same text. The sizes tried are the fullest each version takes, so the step to
 * the next version is tested too, as is the escaping of the label.
 */
import { decodeQR } from 'qr/decode.js';
import { expect, test } from 'vitest';
import { qrMatrix, qrSvg } from './qr.ts';

/** Draws the markup as a screen does and reads it as a camera would. */
async function readBack(svg: string): Promise<string> {
  const image = new Image();
  image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  // Drawn before it is decoded, the image would leave the canvas blank.
  await image.decode();
  const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
  context.drawImage(image, 0, 0);
  return decodeQR(context.getImageData(0, 0, image.width, image.height));
}

test.each([14, 26, 42, 62, 84, 106, 122, 152, 180, 213].map((bytes, at) => ({ bytes, version: at + 1 })))(
  'version $version holds $bytes bytes, accents included, and is read back',
  async ({ bytes, version }) => {
    // "é" takes two bytes, so 13 characters make the 14 bytes of version 1.
    const text = 'é'.padEnd(bytes - 1, 'Kelva https://kelva.test/#pair=');
    expect(qrMatrix(text).version).toBe(version);
    expect(await readBack(qrSvg(text, { size: 220 }))).toBe(text);
    if (version < 10) expect(qrMatrix(`${text}.`).version).toBe(version + 1);
    else expect(() => qrMatrix(`${text}.`)).toThrow('contenu trop long pour un QR code (max 213 octets)');
  },
);

test('a label stays a label whatever it holds', () => {
  const host = document.createElement('div');
  // Unescaped, the quote would end the attribute and `&lt` would come back as "<".
  const label = 'Invitation "A&lt" <b>';
  host.innerHTML = qrSvg('', { label });
  expect([host.children.length, host.firstElementChild?.ariaLabel]).toEqual([1, label]);
  host.innerHTML = qrSvg('');
  expect(host.firstElementChild?.ariaHidden).toBe('true');
});
