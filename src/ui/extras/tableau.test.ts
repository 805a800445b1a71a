import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import type { AttachmentMeta, Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { Drawing } from './drawing.ts';
import { dessinerSurMessage, ouvrirTableau } from './tableau.ts';

let sent: { chatId: string; image: Blob; meta: AttachmentMeta }[];
let refusal: Error | null;
let ui: Ui;

beforeEach(() => {
  document.body.append(el('div', { id: 'toasts' }));
  sent = [];
  refusal = null;
  const sendAttachment = async (chatId: string, image: Blob, meta: AttachmentMeta) => {
    // Read at the time of the call, so a test can let one attempt fail and the next succeed on the
    // same board.
    if (refusal) throw refusal;
    sent.push({ chatId, image, meta });
  };
  ui = { app: { sendAttachment } } as unknown as Ui;
});
afterEach(() => {
  // Each call closes one window, so this goes on until none is left, before the page is emptied
  // under them.
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

const canvas = () => $<HTMLCanvasElement>('canvas')!;
const button = (key: string) => $$<HTMLButtonElement>('.modal button').find(({ textContent }) => textContent === t(key))!;
/** Which can be pressed: undo, clear, send. */
const isFree = () => ['tableau.undo', 'tableau.clear', 'tableau.send'].map(key => !button(key).disabled);
const toasts = () => $$('.toast').map(({ textContent }) => textContent);

/** A pointer event at a share of the canvas. */
function tell(type: string, x: number, y: number, options: PointerEventInit = {}): void {
  // Measured for each event, so shares still fit after a test has changed the width of the canvas.
  const { left, top, width, height } = canvas().getBoundingClientRect();
  const place = { clientX: left + x * width, clientY: top + y * height };
  // By default this is pointer 1 with its main button held. options come last and may replace even
  // the position.
  canvas().dispatchEvent(new PointerEvent(type, { pointerId: 1, buttons: 1, ...place, ...options }));
}
function draw(...points: [number, number][]): void {
  tell('pointerdown', ...points[0]!);
  // The first point is told again as a move, so a single point also makes a complete stroke. The
  // release at 0, 0 adds nothing, because the board takes no point from a pointerup.
  for (const point of points) tell('pointermove', ...point);
  tell('pointerup', 0, 0, { buttons: 0 });
}
/** The colour at a share of a picture. */
function colourAt(image: CanvasImageSource, x: number, y: number): number[] {
  const context = el('canvas', { width: 720, height: 960 }).getContext('2d')!;
  context.drawImage(image, 0, 0);
  // Alpha is dropped. Shares must stay below 1: x = 1 would read column 720, outside the picture,
  // which comes back as 0, 0, 0.
  return [...context.getImageData(x * 720, y * 960, 1, 1).data.slice(0, 3)];
}
const [WHITE, BLACK, RED, BLUE] = [
  [255, 255, 255],
  [17, 24, 39],
  [255, 0, 0],
  [0, 0, 255],
];

/** Three upright stripes: blue, red, blue. */
async function photo(width: number, height: number): Promise<Blob> {
  const image = new OffscreenCanvas(width, height);
  const context = image.getContext('2d')!;
  context.fillStyle = 'blue';
  context.fillRect(0, 0, width, height);
  context.fillStyle = 'red';
  context.fillRect(width / 3, 0, width / 3, height);
  return image.convertToBlob();
}

/** Opens the board over the picture of a message. */
const drawOn = (image: Blob | null) =>
  dessinerSurMessage(ui, { app: { getAttachmentBlob: async () => image } } as never, { kind: 'image', chatId: 'dm' } as Message);

test('who draws on a photo sends both as one picture, and the next one draws on all of it', async () => {
  await drawOn(await photo(1600, 1200));
  draw([0.5, 0.1], [0.5, 0.9]);
  button('tableau.send').click(); // sooner than the photo is there
  await eventually(() => expect(toasts()).toEqual([t('tableau.sent')]));
  expect($('.board')).toBe(null);
  const [first] = sent;
  expect(first).toMatchObject({ chatId: 'dm', meta: { mime: 'image/png', kind: 'image', width: 720, height: 960 } });
  expect(first!.meta.name).toMatch(/^dessin-\d{4}(-\d\d){5}\.png$/);
  // The photo fills the sheet and is cut at the sides: 1600 × 1200 scaled by 0.8 is 1280 × 960, of
  // which 280 pixels go on each side. The red stripe then runs from about 147 to 573 of 720, that
  // is from 0.204 to 0.796, so the pairs 0.2 / 0.22 and 0.78 / 0.8 stand on either side of its
  // edges.
  const places = [0.01, 0.2, 0.22, 0.5, 0.78, 0.8, 0.99];
  const seen = async ({ image }: { image: Blob }) => {
    const bitmap = await createImageBitmap(image);
    return [bitmap.width, bitmap.height, places.map(x => colourAt(bitmap, x, 0.5))];
  };
  expect(await seen(first!)).toEqual([720, 960, [BLUE, BLUE, RED, BLACK, RED, BLUE, BLUE]]);

  await drawOn(first!.image);
  // Something must be drawn before sending is allowed. This dot lies in the corner, away from the
  // row at 0.5 that is compared, so both pictures must give the same colours there.
  draw([0.99, 0.99]);
  button('tableau.send').click();
  await eventually(() => expect(sent.length).toBe(2));
  expect(await seen(sent[1]!)).toEqual(await seen(first!));
});

test('one pointer draws at a time, and what ends without a word leaves no stroke that sticks to it', () => {
  ouvrirTableau(ui, 'dm');
  expect(isFree()).toEqual([false, false, false]);
  // Only the main button starts a stroke. Had this one begun, the pen below would find the board
  // taken.
  tell('pointerdown', 0.1, 0.1, { button: 2 });
  expect(isFree()).toEqual([false, false, false]);

  tell('pointerdown', 0.1, 0.5, { pointerId: 5, pointerType: 'pen', pressure: 0.1 });
  tell('pointerdown', 0.1, 0.9, { pointerId: 6 });
  tell('pointermove', 0.9, 0.9, { pointerId: 6 });
  expect(isFree()).toEqual([false, false, false]); // a stroke is being drawn
  tell('pointermove', 0.5, 0.5, { pointerId: 5, pointerType: 'pen', pressure: 0.9 });
  // A pen that moves with no button held was released unnoticed. The stroke ends without this
  // point, so it reaches 0.5 and leaves 0.7 white.
  tell('pointermove', 0.9, 0.5, { pointerId: 5, pointerType: 'pen', buttons: 0 });
  expect([0.3, 0.7].map(x => colourAt(canvas(), x, 0.5))).toEqual([BLACK, WHITE]);
  expect(colourAt(canvas(), 0.5, 0.9)).toEqual(WHITE);

  tell('pointerdown', 0.5, 0.2, { pointerType: 'touch' });
  // Far outside the canvas, x = 3 is held at 1, so the line runs up to the right edge and 0.995 is
  // inked.
  tell('pointermove', 3, 0.2, { pointerType: 'touch' });
  tell('pointercancel', 0, 0, { pointerType: 'touch' });
  expect(colourAt(canvas(), 0.995, 0.2)).toEqual(BLACK);
  expect(isFree()).toEqual([true, true, true]);

  tell('pointerdown', 0.1, 0.7, { pointerType: 'touch' });
  // The width now differs from the one noted when the stroke began. The next move ends the stroke
  // instead of extending it, and only the dot at 0.1 remains, which the first undo removes.
  canvas().style.width = '300px'; // the phone is turned
  tell('pointermove', 0.9, 0.7, { pointerType: 'touch' });
  expect([isFree(), colourAt(canvas(), 0.5, 0.7)]).toEqual([[true, true, true], WHITE]);
  button('tableau.undo').click();

  button('tableau.undo').click();
  // The second undo took the line at height 0.2. What is left is the pen stroke, which covers 0.49
  // at height 0.5.
  expect([0.2, 0.5].map(y => colourAt(canvas(), 0.5 - 0.01, y))).toEqual([WHITE, BLACK]);
  // The last undo disables this very button while it holds the focus, which then has to move to
  // the window.
  button('tableau.undo').focus();
  button('tableau.undo').click();
  expect(isFree()).toEqual([false, false, false]);
  expect(document.activeElement).toBe($('.modal')); // where Escape is heard
});

test('a photo is no stroke: undo leaves it, "clear" takes it away', async () => {
  await drawOn(await photo(720, 960));
  // A photo alone can be cleared, but there is no stroke to undo and nothing drawn to send.
  await eventually(() => expect(isFree()).toEqual([false, true, false]));
  draw([0.5, 0.5]);
  button('tableau.undo').click();
  expect(colourAt(canvas(), 0.5, 0.5)).toEqual(RED);
  button('tableau.clear').click();
  expect([isFree(), colourAt(canvas(), 0.5, 0.5)]).toEqual([[false, false, false], WHITE]);
});

test('the stroke too many can be undone, and the first one stays on the picture', () => {
  const drawing = new Drawing();
  const strike = (x: number) => {
    drawing.begin({ couleur: '#111827', epaisseur: 8, points: [{ x, y: 0.5 }] });
    drawing.extend([{ x, y: 0.6 }]);
    drawing.end();
  };
  strike(0.1);
  // With the one before and the one after the loop this makes 1 + 1999 + 1 = 2001 strokes. A
  // single undo must take just the last, at 0.9, and keep the first, at 0.1.
  for (let n = 1; n < 2000; n++) strike(0.5);
  strike(0.9);
  drawing.undo();
  expect([0.1, 0.5, 0.9].map(x => colourAt(drawing.canvas, x, 0.55))).toEqual([BLACK, BLACK, WHITE]);
});

test('what cannot leave stays on the board; a picture too large for its message is a JPEG, and leaves though the board is closed', async () => {
  const noise = new ImageData(720, 960);
  // Every fourth byte is alpha and stays opaque; the others are random, because noise hardly
  // compresses as a PNG and so makes the picture large.
  for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : 256 * Math.random();
  const image = new OffscreenCanvas(720, 960);
  image.getContext('2d')!.putImageData(noise, 0, 0);
  await drawOn(await image.convertToBlob());
  draw([0.5, 0.5]);
  vi.spyOn(console, 'warn').mockReturnValue();
  refusal = new Error('disk');
  button('tableau.send').click();
  await eventually(() => expect(toasts()).toEqual([t('tableau.sendFailed')]));
  expect([isFree(), colourAt(canvas(), 0.5, 0.5)]).toEqual([[true, true, true], BLACK]);

  refusal = null;
  button('tableau.send').click();
  // Undo and clear are locked while the picture leaves; the send button itself stays enabled.
  expect(isFree()).toEqual([false, false, true]); // what is leaving does not change
  closeTopModal();
  await eventually(() => expect(toasts()[1]).toBe(t('tableau.sent')));
  expect(sent.map(({ image, meta }) => [image.type, meta.mime, meta.name?.slice(-4)])).toEqual([
    ['image/jpeg', 'image/jpeg', '.jpg'],
  ]);
});

test('a picture that is not here, or is none, is said to be missing; the board remains', async () => {
  // Without a picture no board opens at all, unlike below, where the bytes exist but cannot be
  // decoded and the board is already open when that shows.
  expect(await drawOn(null)).toBe(null);
  expect(toasts()).toEqual([t('tableau.noImage')]);
  await drawOn(new Blob(['no picture'], { type: 'image/png' }));
  await eventually(() => expect(toasts().length).toBe(2));
  draw([0.5, 0.5]);
  button('tableau.send').click();
  await eventually(() => expect(sent.length).toBe(1));
});

test('a line that has died keeps nobody at the board: it closes once the drawing stands in the conversation', async () => {
  ui.app.sendAttachment = (_chatId, _image, meta) => {
    // Reports the picture as stored and then never settles, so the toast and the closing can come
    // only from onStored.
    meta!.onStored!();
    return new Promise(() => {});
  };
  ouvrirTableau(ui, 'dm');
  draw([0.5, 0.5]);
  button('tableau.send').click();
  await eventually(() => expect([$('.modal'), toasts()]).toEqual([null, [t('tableau.sent')]]));
});
