/*
 * Checks the way of an avatar from the chosen file to the finished data URL, then the picker, the
 * portrait slot and the gallery. The test pictures are painted on a canvas with a different colour
 * in each quarter, so a few pixels of the result tell which part was cut out and which way up it
 * is. `crop` plays the user: it starts the dialog, waits for the photo, adjusts it and confirms.
 * The last test replaces the canvas encoder and has to stay last.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import {
  avatarPicker,
  compresserAvatarGroupe,
  createAvatarSlot,
  cropAvatar,
  isPhotoAvatar,
  openPhotoGallery,
  renderAvatarSlot,
} from './avatar.ts';

beforeEach(() => document.body.append(el('div', { id: 'toasts' })));
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

type Paint = (context: CanvasRenderingContext2D, width: number, height: number) => void;

/** Red above, blue below; the left half is darker. */
const quarters: Paint = (context, width, height) => {
  // The numbers after the colour are the column and row of the quarter, 0 or 1, and are multiplied
  // by half the width and height.
  for (const [color, x, y] of [
    ['#800000', 0, 0],
    ['#ff0000', 1, 0],
    ['#000080', 0, 1],
    ['#0000ff', 1, 1],
  ] as const) {
    context.fillStyle = color;
    context.fillRect((x * width) / 2, (y * height) / 2, width / 2, height / 2);
  }
};
/** What no encoder can make small. */
const noise: Paint = (context, width, height) => {
  const image = context.createImageData(width, height);
  // Every fourth byte is the opacity and stays at 255; the other three are random, which leaves a
  // lossy encoder nothing to save on.
  for (let i = 0; i < image.data.length; i++) image.data[i] = i % 4 === 3 ? 255 : Math.random() * 256;
  context.putImageData(image, 0, 0);
};

async function photo(width: number, height: number, paint = quarters): Promise<File> {
  const canvas = el('canvas', { width, height });
  paint(canvas.getContext('2d')!, width, height);
  const blob = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.95));
  return new File([blob!], 'photo.jpg', { type: 'image/jpeg' });
}

/** The same pixels, with the note that the camera was held upright: a quarter turn to the right. */
async function turned(file: File): Promise<File> {
  const note = [
    0xff, 0xe1, 0, 34, 69, 120, 105, 102, 0, 0, 77, 77, 0, 42, 0, 0, 0, 8, 0, 1, 1, 18, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0,
  ];
  // The note goes right behind the two bytes that start a JPEG. The rest follows untouched, so the
  // stored pixels still lie on their side.
  const start = await file.slice(0, 2).arrayBuffer();
  return new File([start, new Uint8Array(note), file.slice(2)], 'photo.jpg', { type: 'image/jpeg' });
}

/**
 * Decodes an avatar, insists that it is square and lets the tests read it by fractions of its
 * side, so that one position fits every size.
 */
async function pixels(dataUrl: string): Promise<{ side: number; at: (x: number, y: number) => string }> {
  const image = new Image();
  image.src = dataUrl;
  await image.decode();
  expect(image.naturalWidth).toBe(image.naturalHeight);
  const side = image.naturalWidth;
  const context = el('canvas', { width: side, height: side }).getContext('2d')!;
  context.drawImage(image, 0, 0);
  // Three coarse steps per channel absorb what lossy compression changes. The dark red #800000 has
  // 128, 0, 0 and reads `100`; the bright blue #0000ff reads `002`.
  const level = (value: number) => (value > 190 ? '2' : value > 64 ? '1' : '0');
  return {
    side,
    at: (x, y) => [...context.getImageData(x * side, y * side, 1, 1).data].slice(0, 3).map(level).join(''),
  };
}

const use = () => $('.modal .btn--primary')!.click();
const ready = () => eventually(() => expect($('.crop__loading')).toBeNull());
const stage = () => $('.crop__stage')!;

/**
 * The promise of `cropAvatar` settles only once the dialog is answered, so it is kept aside and
 * awaited after the click. Adjusting has to wait until the loading sign is gone.
 */
async function crop(file: File, adjust: () => unknown = () => {}): Promise<string> {
  const result = cropAvatar(file);
  await ready();
  await adjust();
  use();
  return (await result)!;
}

// The columns are the photo's size, the expected side of the avatar and whether the dialog warns.
// A shorter side of 3000 is reduced to 1024, one of 640 is kept, and one of 20 is enlarged to 128.
test.each([
  ['as wide as its shorter side allows', [4000, 3000], 1024, false],
  ['no larger than the photo', [640, 900], 640, false],
  ['told to be small', [300, 200], 200, true],
  ['never under 128 px', [100, 100], 128, true],
  ['cut from a strip', [2400, 20], 128, true],
])('an avatar is %s', async (_, [width, height], side, warned) => {
  const dataUrl = await crop(await photo(width!, height!), () => {
    expect($('.crop__body .is-warning')!.hidden).toBe(!warned);
  });
  expect(dataUrl).toMatch(/^data:image\/webp/);
  const avatar = await pixels(dataUrl);
  expect(avatar.side).toBe(side);
  // Dark red at the top left and bright blue at the bottom right prove that the cut is centred,
  // even for the strip.
  expect([avatar.at(0.2, 0.2), avatar.at(0.8, 0.8)]).toEqual(['100', '002']);
});

test('a photo taken upright stays upright', async () => {
  const avatar = await pixels(await crop(await turned(await photo(800, 600))));
  // A quarter turn to the right brings the lower left corner to the top left, dark blue, and the
  // upper left corner to the top right, dark red.
  expect([avatar.at(0.2, 0.2), avatar.at(0.8, 0.2)]).toEqual(['001', '100']);
});

test('the keyboard alone finds a corner of the photo, and no further', async () => {
  const dataUrl = await crop(await photo(1000, 1000), async () => {
    expect(document.activeElement).toBe(stage());
    // Each key is repeated far more often than needed, so the test also runs into the limits of
    // zoom and movement.
    await userEvent.keyboard('{+>40/}{ArrowLeft>60/}{ArrowUp>60/}');
    expect($('.crop output')!.textContent).toBe('400 %');
  });
  const avatar = await pixels(dataUrl);
  // At 400 % a quarter of the 1000 pixels is visible, hence 250. Both corners are bright blue, so
  // the cut lies wholly in the lower right quarter and has not slid past the edge.
  expect(avatar.side).toBe(250);
  expect([avatar.at(0.02, 0.02), avatar.at(0.98, 0.98)]).toEqual(['002', '002']);
});

test('one finger moves the photo, two change its size, and the one that stays goes on', async () => {
  const touch = (type: string, pointerId: number, clientX: number, clientY: number) =>
    stage().dispatchEvent(new PointerEvent(type, { pointerId, clientX, clientY, cancelable: true }));
  // Reads the shift in x and y and the scale back from the photo's transform.
  const shown = () =>
    /translate\((-?[\d.]+)px, (-?[\d.]+)px\) scale\((.+)\)/.exec($('.crop__photo')!.style.transform)!.slice(1).map(Number);
  await crop(await photo(900, 600), () => {
    touch('pointerdown', 1, 100, 100);
    touch('pointermove', 1, 120, 300);
    // The finger went 20 to the right and 200 down. The photo is wider than high, so at scale 1 it
    // has room sideways but none vertically.
    expect(shown()).toEqual([20, 0, 1]);
    touch('pointerdown', 2, 120, 400);
    touch('pointermove', 2, 120, 500);
    // The fingers were 100 apart and are now 200 apart, which doubles the scale.
    expect(shown()).toEqual([20, 0, 2]);
    touch('pointerup', 1, 120, 300);
    touch('pointermove', 2, 130, 510);
    // The second finger goes on from where it was, 10 further each way. Lifting the first must not
    // make the photo jump.
    expect(shown()).toEqual([30, 10, 2]);
    touch('pointerup', 2, 130, 510);
    touch('pointermove', 2, 0, 0);
    // With no finger down a movement changes nothing.
    expect(shown()).toEqual([30, 10, 2]);
    stage().dispatchEvent(new MouseEvent('dblclick'));
    expect(shown()).toEqual([0, 0, 1]);
  });
});

test.each([
  ['a text', () => new File(['bonjour'], 'a.txt', { type: 'text/plain' }), 'Image illisible — choisissez un autre fichier.'],
  [
    'a broken picture',
    () => new File(['bonjour'], 'a.jpg', { type: 'image/jpeg' }),
    'Image illisible — choisissez un autre fichier.',
  ],
  [
    'a huge file',
    () => new File([new Uint8Array(20 * 1024 * 1024 + 1)], 'a.jpg', { type: 'image/jpeg' }),
    'Image trop lourde (20 Mo maximum).',
  ],
])('%s is refused with a reason', async (_, file, reason) => {
  // A refused file ends in null with one toast, and no dialog is left open. The huge file is one
  // byte over the limit.
  expect(await cropAvatar(file())).toBeNull();
  expect($$('.toast').map(toast => toast.textContent)).toEqual([reason]);
  expect($('.modal')).toBeNull();
});

test('nothing is chosen before the photo is there, and one that comes too late is released', async () => {
  const file = await photo(600, 600);
  // Has to be decoded before the next statement, which replaces `createImageBitmap`.
  const bitmap = await createImageBitmap(file);
  let arrive = () => {};
  vi.spyOn(window, 'createImageBitmap').mockReturnValue(
    new Promise(resolve => {
      // Keeps the decoding pending until the test calls `arrive`.
      arrive = () => resolve(bitmap);
    }),
  );
  const result = cropAvatar(file);
  // Confirming too early brings only a toast; the dialog stays and the result remains open.
  use();
  await eventually(() => expect($('.toast')!.textContent).toBe('La photo est encore en cours de chargement.'));
  expect($('.modal')).not.toBeNull();
  await userEvent.keyboard('{Escape}');
  expect(await result).toBeNull();
  arrive();
  // A closed ImageBitmap has a width of 0, which shows that the late photo was released though
  // nobody waits for it.
  await eventually(() => expect(bitmap.width).toBe(0));
});

test('what the server and a group take is kept to, whatever the photo', async () => {
  const dataUrl = await crop(await photo(1100, 1100, noise));
  // The limits count the characters of the data URL, not the bytes of the picture.
  expect(dataUrl.length).toBeLessThanOrEqual(400_000);
  const forGroup = await compresserAvatarGroupe(`${dataUrl}`);
  expect(forGroup.length).toBeLessThanOrEqual(190_000);
  expect((await pixels(forGroup)).side).toBeGreaterThanOrEqual(128);
  // With its prefix this is longer than the group's limit, so it has to be compressed, but it
  // cannot be decoded. It then comes back unchanged instead of raising an error.
  const broken = `data:image/webp;base64,${'A'.repeat(190_000)}`;
  expect(await compresserAvatarGroupe(broken)).toBe(broken);
});

test.each([
  ['data:image/webp;base64,AA', true],
  [' data:image/jpeg;base64,AA ', true],
  ['https://example.org/a.png', false],
  ['data:text/html,a', false],
  ['#07C160', false],
  ['', false],
  [null, false],
])('%j is a photo: %s', (value, expected) => {
  expect(isPhotoAvatar(value)).toBe(expected);
  const slot = createAvatarSlot();
  renderAvatarSlot(slot, { id: 'kl-AAAA-2222', name: 'Zoé', avatar: value });
  // The slot can be pressed only for an embedded photo. Spaces around the value do not matter,
  // whereas a web address counts as no photo.
  expect([slot.disabled, slot.title]).toEqual(expected ? [false, 'Voir la photo en grand'] : [true, '']);
});

test('the picker tells every choice, marks it and keeps the focus', async () => {
  const container = el('div');
  document.body.append(container);
  const changed = vi.fn();
  const picker = avatarPicker(container, '#1e90ff', changed);
  const pressed = () => $$('[aria-pressed=true]').map(swatch => swatch.title);
  expect(pressed()).toEqual(['#1e90ff']);
  expect(changed).not.toHaveBeenCalled();
  $('[title="#8e44ad"]')!.focus();
  await userEvent.keyboard('{Enter}');
  // Each choice rebuilds the buttons, so the focused element is a new one at the old place.
  expect([picker.value, pressed(), document.activeElement]).toEqual(['#8e44ad', ['#8e44ad'], $('[title="#8e44ad"]')]);
  picker.value = null;
  expect(pressed()).toEqual([]);
  // Setting `value` from outside is reported like a click, but drawing the initial value is not.
  expect(changed.mock.calls).toEqual([['#8e44ad'], [null]]);
});

test('the gallery shows the newest photos that are there, and lets go of them when it closes', async () => {
  const file = await photo(20, 20);
  const messages = Array.from({ length: 97 }, (_, i) => ({
    id: `m${i}`,
    chatId: 'c',
    kind: 'image',
    attachment: { id: `a${i}` },
  }));
  // One deleted and one unsent photo drop out, which leaves 95 of 97.
  Object.assign(messages[3]!, { deleted: true });
  Object.assign(messages[4]!.attachment, { pending: true });
  const asked: string[] = [];
  const app = {
    chats: new Map([['c', { name: 'Zoé' }]]),
    openChat: async () => {},
    messagesOf: () => messages as Message[],
    getAttachmentBlob: async ({ id }: Message) => {
      asked.push(id);
      return id === 'm96' ? null : file;
    },
  };
  const revoke = vi.spyOn(URL, 'revokeObjectURL');
  await openPhotoGallery({ app: app as unknown as App } as Ui, { chatId: 'c' });
  expect($('.photo-count')!.textContent).toBe('80 sur 95 photos');
  // The newest come first: 80 photos from m96 down to m17.
  expect([asked.length, asked[0], asked.at(-1)]).toEqual([80, 'm96', 'm17']);
  // The photo m96 has no content, so 79 of the 80 tiles get a picture, and as many object URLs
  // must be revoked on closing.
  await eventually(() => expect($$('.photo-tile.is-ready')).toHaveLength(79));
  closeTopModal();
  expect(revoke).toHaveBeenCalledTimes(79);
});

// The last one: from now on this page writes JPEG
test('where WebP cannot be written an avatar is a JPEG, white where the picture is transparent', async () => {
  // Kept so that the replacement can still encode, and so that the test's own picture is made
  // without being recorded.
  const toBlob = HTMLCanvasElement.prototype.toBlob;
  const types: (string | undefined)[] = [];
  vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation(function (this: HTMLCanvasElement, done, type, quality) {
    types.push(type);
    // A canvas asked for a type it cannot write gives a PNG instead; this imitates such a browser
    // for WebP.
    toBlob.call(this, done, type === 'image/webp' ? 'image/png' : type, quality);
  });
  const glass = new File(
    [await new Promise<Blob>(done => toBlob.call(el('canvas', { width: 200, height: 200 }), blob => done(blob!)))],
    'a.png',
    {
      type: 'image/png',
    },
  );
  const dataUrl = await crop(glass);
  // WebP is tried once, and the PNG that comes back leads to a second attempt as JPEG.
  expect([types, dataUrl.slice(0, 15)]).toEqual([['image/webp', 'image/jpeg'], 'data:image/jpeg']);
  // JPEG has no transparency, so the empty picture must come out white and not black.
  expect((await pixels(dataUrl)).at(0.5, 0.5)).toBe('222');
});
