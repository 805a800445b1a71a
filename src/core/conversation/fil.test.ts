/*
 * Checks which ids can name a thread, which root a message leads to, and which replies are
 * gathered when the root or the whole list is absent.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import { compterReponses, filDe, filValide, racineDe } from './fil.ts';

// Between 4 and 40 letters or digits must follow 'm_'; the pattern's `$` does not match ahead of a
// final line break.
test.each([
  ['m_abcd', true],
  [`m_${'A1'.repeat(20)}`, true],
  ['m_abc', false],
  [`m_${'a'.repeat(41)}`, false],
  ['sys_0123456789abcdef', false],
  ['m_abcd\n', false],
  [null, false],
])('%j can name a thread: %s', (value, valid) => expect(filValide(value)).toBe(valid));

test('an answer joins its root’s thread, one level deep; deleted answers are not counted', () => {
  const message = (id: string, threadId: string | null = null, deleted = false) => ({ id, threadId, deleted }) as Message;
  // 'c' answers a root that is not in the list: racineDe then gives 'c' itself, while filDe still
  // lists it under 'lost' with a null root.
  const [root, first, gone, stray] = [message('r'), message('a', 'r'), message('b', 'r', true), message('c', 'lost')];
  const all = [root, first, gone, stray];
  expect([racineDe(null, all), racineDe(root, all), racineDe(first, all), racineDe(stray, all), racineDe(first)]).toEqual([
    null,
    root,
    root,
    stray,
    first,
  ]);
  expect(filDe(all, 'r')).toEqual({ racine: root, reponses: [first] });
  expect([filDe(all, 'lost'), compterReponses(null, 'r')]).toEqual([{ racine: null, reponses: [stray] }, 0]);
});
