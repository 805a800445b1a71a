/*
 * Opens the photo viewer over a page that holds little more than its markup, and drives it with
 * keys, clicks, made-up touches and the back action of the shell. The tests read its state from
 * the page alone: the class `hidden`, the alt text of the image and the counter. A viewer still
 * open after a test is closed with Escape before the page is emptied, because its key listener
 * sits on the window and would outlive the markup.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { fermerSiPossible } from '../shell/navigation.ts';
import type { Ui } from '../shell/ui.ts';
import { $, closeTopModal, isDialogOpen, openLightbox, openModal } from './dom.ts';

const photo = (n: number) => `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" id="p${n}"/>`;
const gallery = [1, 2, 3, 4, 5].map(n => ({ url: photo(n), alt: `Photo ${n}`, n }));

beforeEach(() => {
  document.body.innerHTML = `<div id="lightbox" class="hidden"><img id="lightbox-img" alt="">
    <button id="lightbox-prev" class="lightbox__nav hidden"></button><button id="lightbox-next" class="lightbox__nav hidden"></button>
    <button id="lightbox-save" class="lightbox__nav hidden"></button><span id="lightbox-compteur"></span></div>`;
});

afterEach(async () => {
  if (isOpen()) await userEvent.keyboard('{Escape}');
  document.body.replaceChildren();
});

const isOpen = () => !$('#lightbox')!.classList.contains('hidden');
const counter = () => $('#lightbox-compteur')!.textContent;
const shown = () => [$<HTMLImageElement>('#lightbox-img')!.alt, counter()];

function swipe(dx: number, dy = 0, fingers = 1): void {
  const target = $('#lightbox')!;
  const touch = (x: number, y: number) => new Touch({ identifier: 1, target, clientX: x, clientY: y });
  // Fingers land one after the other: with two, the first touchstart records a start and the
  // second, which lists two touches, must discard it.
  for (let count = 1; count <= fingers; count++)
    target.dispatchEvent(new TouchEvent('touchstart', { touches: Array(count).fill(touch(200, 200)) }));
  target.dispatchEvent(new TouchEvent('touchend', { changedTouches: [touch(200 + dx, 200 + dy)] }));
}

test('a gallery opens on the photo clicked and goes round', async () => {
  // The entry without an address is filtered out, so five remain and photo 5 stands at index 4.
  // One step on gives (4 + 1 + 5) % 5 = 0, the first photo.
  openLightbox(photo(5), '', false, [...gallery.slice(0, 4), { url: '' }, gallery[4]!]);
  expect(shown()).toEqual(['Photo 5', '5 sur 5']);
  await userEvent.keyboard('{ArrowRight}');
  expect(shown()).toEqual(['Photo 1', '1 sur 5']);
  $('#lightbox-prev')!.click();
  expect(shown()).toEqual(['Photo 5', '5 sur 5']);
  $('#lightbox-img')!.click();
  expect(isOpen()).toBe(false);
  // An address the gallery does not contain gives index -1, which is raised to 0.
  openLightbox('elsewhere', '', false, gallery);
  expect(counter()).toBe('1 sur 5');
});

test('a photo with more pixels than a phone has memory for is named, not drawn', async () => {
  const image = $<HTMLImageElement>('#lightbox-img')!;
  openLightbox(photo(1), '', false, gallery);
  // Each image now claims 400 million pixels, so the check before drawing refuses photo 2. Its alt
  // text is there all the same, since `show` runs before that check is awaited.
  vi.spyOn(HTMLImageElement.prototype, 'naturalWidth', 'get').mockReturnValue(20_000);
  vi.spyOn(HTMLImageElement.prototype, 'naturalHeight', 'get').mockReturnValue(20_000);
  $('#lightbox-next')!.click();
  await eventually(() => expect([image.hasAttribute('src'), image.alt]).toEqual([false, 'Photo 2']));
  vi.restoreAllMocks();
  $('#lightbox-next')!.click();
  await eventually(() => expect(image.getAttribute('src')).toBe(photo(3)));
});

test('only a horizontal swipe of one finger moves, and the click that follows it does not close', () => {
  openLightbox(photo(1), '', false, gallery);
  // None of these three counts: 45 pixels is the limit itself and must be exceeded, the second
  // goes further down than sideways, and the third has two fingers.
  swipe(-45);
  swipe(-60, 80);
  swipe(-60, 0, 2);
  expect(counter()).toBe('1 sur 5');
  swipe(-46);
  expect(counter()).toBe('2 sur 5');
  // This click comes within 400 ms of the swipe that counted, so the viewer takes it for the
  // swipe's own and stays open.
  $('#lightbox')!.click();
  expect(isOpen()).toBe(true);
});

test('the save button hands over the photo shown now', () => {
  const sauvegarder = vi.fn();
  openLightbox(photo(1), '', false, gallery, { sauvegarder });
  $('#lightbox-next')!.click();
  $('#lightbox-save')!.click();
  expect(sauvegarder.mock.calls).toEqual([[gallery[1]]]);
  expect(isOpen()).toBe(true);
});

test('opened above a dialog it takes the one Escape, and leaves everything as it was', async () => {
  openModal({ title: 'Profil' });
  $<HTMLElement>('.modal button')!.focus();
  openLightbox(photo(1), 'Un', true);
  // Opening again first closes the view before it, so the portrait's class is gone and a single
  // Escape is enough for both.
  openLightbox(photo(2), 'Deux');
  expect($('#lightbox-img')!.classList.contains('is-avatar')).toBe(false);
  expect($('#lightbox-next')!.classList.contains('hidden')).toBe(true);
  await userEvent.keyboard('{Escape}');
  expect(isOpen()).toBe(false);
  expect($('#lightbox-img')!.hasAttribute('src')).toBe(false);
  expect($('.modal')).not.toBeNull();
  await userEvent.keyboard('{Escape}');
  expect($('.modal')).toBeNull();
  closeTopModal();
});

test('the back key of a phone closes the photo first, then what lies beneath it', () => {
  const ui = { app: { isLocked: false }, calls: { covers: false }, selectionMode: false, pane: 'chat', showPane: vi.fn() };
  const back = () => [fermerSiPossible(ui as unknown as Ui), isOpen(), isDialogOpen(), ui.showPane.mock.calls.length];
  openModal({ title: 'Galerie' });
  openLightbox(photo(1));
  // The calls run in order and each takes away one layer: the viewer, then the dialog, and only
  // the third reaches `showPane`.
  expect([back(), back(), back()]).toEqual([
    [true, false, true, 0],
    [true, false, false, 0],
    [true, false, false, 1],
  ]);
});

test('a photo that is closed while it still grows goes back from where it is', async () => {
  vi.spyOn(globalThis, 'matchMedia').mockReturnValue({ matches: false } as MediaQueryList);
  const url = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"/>';
  $('#lightbox')!.classList.add('lightbox');
  document.body.insertAdjacentHTML('beforeend', `<img id="thumb" width="20" src='${url}'>`);
  // Before it is decoded the thumbnail may have no height, and `asOnPage` passes over images
  // without a size, which would leave nothing to grow from.
  await $<HTMLImageElement>('#thumb')!.decode();
  // Pausing the animation and setting its time by hand makes the measured position independent of
  // how fast the test runs.
  const at = (image: string, time: number) => {
    const [animation] = $(image)!.getAnimations();
    animation!.pause();
    animation!.currentTime = time;
    const { transform, clipPath } = getComputedStyle($(image)!);
    return [transform, clipPath];
  };
  openLightbox(url);
  const halfway = at('#lightbox-img', 50);
  $('#lightbox')!.click();
  // The copy that leaves must start with the very transform and clipping the photo had 50 ms into
  // its 200 ms of growth; otherwise it would jump.
  expect(at('.is-leaving > img', 0)).toEqual(halfway);
  vi.restoreAllMocks();
});
