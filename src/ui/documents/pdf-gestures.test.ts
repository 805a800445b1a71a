/*
 * Opens a three-page document in the real PDF window and drives it with synthetic wheel and touch
 * events, clicks and typed keys. Results are read from the DOM: the page number on the canvas, the
 * zoom on the body, the classes of the modal. `Date.now` answers from a variable that the helpers
 * move on before they dispatch, so pauses between gestures are exact and cost no waiting. That
 * clock runs on from test to test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { pdf, textPage } from '../../../tests/support/pdf.ts';
import { $, closeTopModal, openModal } from '../kit/dom.ts';
import { DELAIS } from './pdf-engine.ts';
import { ouvrirFenetrePdf } from './pdf-window.ts';
import '../../styles/app.css';

// Works because the engine reads this shared object anew for each page.
DELAIS.page = 60_000; // a machine that runs every test at once is slower than any phone

const view = () => $('.apercu-pdf__vue')!;
const zoom = () => $('.apercu-pdf')!.dataset.zoom;
const shown = (numero: number) => eventually(() => expect($('.apercu-pdf canvas')?.dataset.page).toBe(String(numero)));

/** What the page takes for the time: gestures are told apart by it. */
let now = 1_000_000;

beforeEach(async () => {
  await page.viewport(1280, 800);
  vi.spyOn(Date, 'now').mockImplementation(() => now);
  const blob = pdf(['Un', 'Deux', 'Trois'].map(text => textPage(text)));
  ouvrirFenetrePdf({ blob, nom: '', titre: 'Notes', mime: '' });
  // Until the document is open, wheel steps and taps are ignored.
  await shown(1);
});
afterEach(() => {
  closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

/** A wheel step after a pause; answers whether it may scroll the view. */
function wheel(deltaY: number, pause = 500, options: WheelEventInit = {}): boolean {
  now += pause;
  // `dispatchEvent` answers false once a listener has called `preventDefault`, which takes a
  // cancelable event.
  return view().dispatchEvent(new WheelEvent('wheel', { deltaY, cancelable: true, ...options }));
}

const toEnd = () => view().scrollTo({ top: view().scrollHeight, behavior: 'instant' });

function touch(type: string, fingers: [x: number, y: number][], lifted: [x: number, y: number][] = []): void {
  const target = view();
  const touches = (points: [number, number][]) =>
    points.map(([clientX, clientY], identifier) => new Touch({ identifier, target, clientX, clientY }));
  target.dispatchEvent(new TouchEvent(type, { touches: touches(fingers), changedTouches: touches(lifted), cancelable: true }));
}

function swipe(dx: number, dy: number, onTheWay = () => {}): void {
  now += 500;
  touch('touchstart', [[300, 300]]);
  onTheWay();
  touch('touchend', [], [[300 + dx, 300 + dy]]);
}

test('the wheel turns a page at its edge, and only with a movement that began there', async () => {
  expect(wheel(100)).toBe(true);
  toEnd();
  // 100 ms is under the 150 of `WHEEL_PAUSE`, so this step belongs to the run that began at the
  // top: it is held back but turns nothing.
  expect(wheel(100, 100)).toBe(false); // the rest of the movement that came to the end
  expect(wheel(100, 500, { ctrlKey: true })).toBe(true);
  await shown(1);
  expect(wheel(100)).toBe(false);
  await shown(2);
  expect(view().scrollTop).toBe(0);
  expect(wheel(100, 100)).toBe(false); // would scroll past the first lines
  expect(wheel(-100)).toBe(false);
  await shown(1);
  // The scroll to the foot follows only after the new canvas is in place, so it has to be waited
  // for.
  await eventually(() => expect(view().scrollTop + view().clientHeight).toBeCloseTo(view().scrollHeight, 0));
});

test('a swipe turns a page when it is long enough and the view stood at the edge', async () => {
  // One pixel short both ways: 60 across or 80 along would count.
  swipe(-59, -79);
  swipe(0, -200, toEnd); // it has scrolled the page to its end
  swipe(-100, 0, () =>
    touch('touchstart', [
      [300, 300],
      [400, 300],
    ]),
  ); // a second finger came
  await shown(1);
  swipe(0, -80);
  await shown(2);
  swipe(-60, 0);
  await shown(3);
  swipe(60, 0);
  await shown(2);
  // The last turn now lies 599.5 s ahead of the next swipe; without the absolute value in
  // `isRecent` it would seem recent and block the turn.
  now -= 600_000; // the clock is put right
  swipe(60, 0);
  await shown(1);
});

test('two fingers zoom, in steps that can be drawn', () => {
  const spread = (distance: number, pause: number) => {
    now += pause;
    touch('touchmove', [
      [300, 300],
      [300 + distance, 300],
    ]);
  };
  touch('touchstart', [
    [300, 300],
    [400, 300],
  ]);
  // Zoom follows the distance at the start: 200 / 100 gives 200 %.
  spread(200, 120);
  expect(zoom()).toBe('200');
  spread(300, 119);
  expect(zoom()).toBe('200');
  // 119 + 1 ms since the last accepted step is just enough; 900 / 100 is then capped at 4.
  spread(900, 1);
  expect(zoom()).toBe('400');
  spread(10, 120);
  expect(zoom()).toBe('50');
});

test('in full screen a tap hides the bars, and the next one brings them back', async () => {
  const isHidden = () => $('.apercu-document')!.classList.contains('apercu-outils-masques');
  view().click();
  expect(isHidden()).toBe(false);
  await userEvent.keyboard('f');
  view().click();
  expect(isHidden()).toBe(true);
  view().click();
  expect(isHidden()).toBe(false);
});

test('keys turn pages and zoom, unless they are typed into a field or into a dialog above', async () => {
  // The second key counts from the page asked for, so it leads to 3 even while 2 is being drawn.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  await shown(3);
  await userEvent.keyboard('{PageUp}');
  await shown(2);
  await userEvent.keyboard('+');
  expect(zoom()).toBe('125');
  await userEvent.keyboard('{Control>}f{/Control}+0');
  expect([zoom(), $<HTMLInputElement>('.apercu-pdf__recherche input')!.value]).toEqual(['125', '+0']);
  openModal({ title: 'Code', body: '<button id="digit">0</button>' });
  // A button is no field, so only the check for the topmost layer keeps these keys from the PDF.
  $('#digit')!.focus();
  await userEvent.keyboard('0{ArrowRight}');
  expect(zoom()).toBe('125');
  await userEvent.keyboard('{Escape}');
  expect($('.apercu-pdf__recherche')!.hidden).toBe(false);
  await shown(2);
});
