/*
 * Drives the scanner dialog in a real page through a picture, a pasted link and a filmed canvas,
 * then checks where the text leads or what the status says. A stub `ui` shared by the tests
 * records the calls. The camera tests replace getUserMedia with a promise they settle themselves,
 * which lets them choose whether access comes before or after closing. Pictures and frames are
 * read asynchronously and need `eventually`; a pasted text is handled at once.
 */
import { BarcodeDetector as Decoder } from 'qr/decode.js';
import { afterEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { $, closeTopModal } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { qrSvg } from './qr.ts';
import { openScanModal } from './scan.ts';

const invitation = 'https://kelva.test/#add=kl-WXYZ-6789';
const pairing = `https://kelva.test/#pair=${'s'.repeat(43)}`;

const ui = { openAddContact: vi.fn(), joinGroupFromLink: vi.fn(), renderAll: vi.fn() };
const open = () => openScanModal(ui as unknown as Ui);
const status = () => $('.scan__status')!;

afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

/** A photo on which the code of the invitation takes a quarter of the width. */
async function photo(width: number, colours: object = {}): Promise<OffscreenCanvas> {
  const image = new Image();
  // The address must be encoded: a bare # in a colour would cut the data URL short. At width 1280
  // the code is 320 pixels wide.
  image.src = `data:image/svg+xml,${encodeURIComponent(qrSvg(invitation, { size: width / 4, ...colours }))}`;
  await image.decode();
  const canvas = new OffscreenCanvas(width, width / 2);
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#7a8a99';
  context.fillRect(0, 0, canvas.width, canvas.height);
  // A tilt of 0.1 radian, nearly 6 degrees, so that the code is not aligned with the pixels.
  context.rotate(0.1);
  context.drawImage(image, width / 3, width / 10);
  return canvas;
}

async function importFile(file: Blob): Promise<void> {
  // A file input accepts only a FileList, which has no constructor; a DataTransfer supplies one.
  // Setting it fires no event, hence the change sent by hand.
  const files = new DataTransfer();
  files.items.add(new File([file], 'code', { type: file.type }));
  const picker = $<HTMLInputElement>('.scan input[type=file]')!;
  picker.files = files.files;
  picker.dispatchEvent(new Event('change'));
}

function paste(text: string): void {
  const field = $<HTMLInputElement>('.scan__link input')!;
  field.value = text;
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
}

// The wide photo is shrunk to 1600 before reading, so its code goes from 1000 to 400 pixels. The
// SVG has no background and relies on the white laid under pictures.
test.each<[string, () => Promise<Blob>]>([
  ['a screenshot', async () => (await photo(1280)).convertToBlob()],
  ['a photo 4,000 pixels wide', async () => (await photo(4000)).convertToBlob({ type: 'image/jpeg' })],
  ['a code in light on dark', async () => (await photo(1280, { dark: '#fff', light: '#111' })).convertToBlob()],
  ['the file of an invitation', async () => new Blob([qrSvg(invitation, { light: 'none' })], { type: 'image/svg+xml' })],
])('the code is read from %s', async (_, make) => {
  open();
  await importFile(await make());
  await eventually(() => expect(ui.openAddContact.mock.calls).toEqual([['kl-WXYZ-6789']]));
  expect($('.scan')).toBeNull();
});

test('what leads nowhere is said, and the dialog waits for something better', async () => {
  open();
  // The type passes as an image but the content cannot be drawn, which leads to the same message
  // as a picture without a code.
  await importFile(new Blob(['no picture'], { type: 'image/png' }));
  await eventually(() => expect(status().textContent).toBe('Aucun QR code lisible dans cette image.'));
  paste('https://example.org');
  expect(status().textContent).toBe('QR code lu, mais ce n’est pas une invitation Kelva.');
  // Refused because `open` gives no onPair; the dialog stays for the next paste.
  paste(pairing);
  expect(status().textContent).toContain('Ce QR est un appairage d’appareil');
  paste(invitation);
  expect(ui.openAddContact).toHaveBeenCalledOnce();
});

test('without an account only a pairing leads anywhere', () => {
  const onPair = vi.fn();
  openScanModal(null, { onPair });
  paste(invitation);
  // The invitation closes the dialog although it leads nowhere, so it must be opened again for the
  // pairing.
  expect([$('.scan'), onPair.mock.calls]).toEqual([null, []]);
  openScanModal(null, { onPair });
  paste('s'.repeat(43));
  expect(onPair.mock.calls).toEqual([['s'.repeat(43)]]);
});

/** Answers the request for a camera with one that films the invitation. */
async function camera(): Promise<{ track: MediaStreamTrack; grant: () => void }> {
  const canvas = document.createElement('canvas');
  canvas.width = 1280;
  canvas.height = 640;
  canvas.getContext('2d')!.drawImage(await photo(1280), 0, 0);
  const stream = canvas.captureStream();
  let grant = () => {};
  // The executor runs at once, so `grant` is already the real resolver when it is returned.
  const granted = new Promise<MediaStream>(resolve => {
    grant = () => resolve(stream);
  });
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(granted);
  return { track: stream.getVideoTracks()[0]!, grant };
}

test.each([false, true])('the camera reads the code and goes off (with a reader of the platform: %s)', async hasReader => {
  const detect = vi.spyOn(Decoder.prototype, 'detect');
  if (hasReader) vi.stubGlobal('BarcodeDetector', Decoder);
  const { track, grant } = await camera();
  grant();
  open();
  await eventually(() => expect(ui.openAddContact.mock.calls).toEqual([['kl-WXYZ-6789']]));
  // The spy tells which reader worked: the platform's goes through `detect`, while the fallback
  // calls decodeQR directly.
  expect(detect.mock.calls.length > 0).toBe(hasReader);
  await eventually(() => expect(track.readyState).toBe('ended'));
});

test('a camera granted after closing goes off at once', async () => {
  const { track, grant } = await camera();
  const { close } = open();
  // The camera is asked for only after the decoder has loaded. Closing before that would end the
  // scanner without any request, and the late grant would go untested.
  await eventually(() => expect(navigator.mediaDevices.getUserMedia).toHaveBeenCalled());
  close();
  grant();
  await eventually(() => expect(track.readyState).toBe('ended'));
});

test.each<[string, () => void, string]>([
  [
    'refused',
    () => vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('', 'NotAllowedError')),
    'Caméra indisponible — importez une image du QR code ou collez le lien. (NotAllowedError)',
  ],
  [
    'missing',
    () => vi.spyOn(navigator, 'mediaDevices', 'get').mockReturnValue(undefined as unknown as MediaDevices),
    'Caméra indisponible — importez une image du QR code ou collez le lien.',
  ],
])('with the camera %s, the other ways stay', async (_, prepare, text) => {
  // Must come before opening, since the dialog checks for a camera as it is built. A refusal adds
  // its error name to the text; a missing camera is never asked, so no name follows.
  prepare();
  open();
  await eventually(() => expect(status().textContent).toBe(text));
  expect($('.scan__camera')).toBeNull();
  paste(invitation);
  expect(ui.openAddContact).toHaveBeenCalledOnce();
});
