/*
 * Lays each small change over one resting view and compares what directionDefilement returns: 1
 * for the next page, -1 for the one before, 0 to stay.
 */
import { expect, test } from 'vitest';
import { directionDefilement } from './pdf-defilement.ts';

/**
 * Leaves 900 - 600 = 300 px to scroll down and none sideways: scrollTop 297 is 3 px short, beyond
 * the tolerance of 2, while 299.3 counts as the end.
 */
const view = {
  page: 3,
  total: 9,
  scrollTop: 0,
  scrollLeft: 0,
  scrollHeight: 900,
  scrollWidth: 400,
  clientHeight: 600,
  clientWidth: 400,
};

test.each([
  ['down from the top scrolls', { deltaY: 50 }, 0],
  ['down from the middle scrolls', { deltaY: 50, scrollTop: 297 }, 0],
  ['down from the end goes on', { deltaY: 50, scrollTop: 300 }, 1],
  ['the end may lie on a fraction of a pixel', { deltaY: 50, scrollTop: 299.3 }, 1],
  ['up from the end scrolls', { deltaY: -50, scrollTop: 300 }, 0],
  ['up from the top goes back', { deltaY: -50 }, -1],
  ['a page as wide as the view turns sideways', { deltaX: 30, deltaY: 5 }, 1],
  ['and back', { deltaX: -30, deltaY: 5 }, -1],
  ['a wider one scrolls sideways first', { deltaX: 30, scrollWidth: 800 }, 0],
  ['until its edge', { deltaX: 30, scrollWidth: 800, scrollLeft: 400 }, 1],
  ['no movement turns nothing', {}, 0],
])('%s', (_name, change, direction) => {
  expect(directionDefilement({ ...view, deltaX: 0, deltaY: 0, ...change })).toBe(direction);
});
