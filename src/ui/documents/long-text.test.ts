import { afterEach, expect, test } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import '../../styles/app.css';
import { longText } from './long-text.ts';

afterEach(() => document.body.replaceChildren());

test.each([
  ['one letter under accents', 'a' + '\u0301'.repeat(300_000)],
  ['Thai without a space', 'ภาษาไทยเป็นภาษาที่มีระดับเสียง'.repeat(10_000)],
  ['Arabic without a space', 'السلامعليكم'.repeat(30_000)],
  ['emoji', '👩‍👩‍👧‍👦'.repeat(20_000)],
  ['lines', 'une ligne\n\n'.repeat(20_000)],
])('%s: whole, and laid out at once', async (_, text) => {
  // One layout of it all would take seconds each time, a busy machine does now and then
  const element = await eventually(() => {
    const before = performance.now();
    const element = longText(text);
    document.body.replaceChildren(element);
    expect(element.offsetHeight).toBeGreaterThan(0);
    expect(performance.now() - before).toBeLessThan(1000);
    return element;
  });
  expect(element.textContent).toBe(text);
  expect(Math.max(...[...element.children].map(piece => piece.textContent.length))).toBeLessThanOrEqual(2000);
});

test('a piece ends with a line, else with a word, else between two characters', () => {
  const starts = (text: string) => [...longText(text).children].map(piece => piece.textContent.slice(0, 3));
  expect(starts(`${'a'.repeat(1500)}\n${'b '.repeat(400)}`)).toEqual(['aaa', 'b b']);
  expect(starts('mot '.repeat(501) + 'fin')).toEqual(['mot', 'mot']);
  expect(starts(`${'a'.repeat(1999)}e\u0301${'b'.repeat(10)}`)).toEqual(['aaa', 'e\u0301b']);
  expect(starts(`${'a'.repeat(1998)}👩‍👧${'b'.repeat(10)}`)).toEqual(['aaa', '👩‍']);
});
