/*
 * Drives the real checkboxes by clicking their labels, and checks after each round the order of
 * the choice, the number of refusals and which boxes are still free.
 */
import { expect, test } from 'vitest';
import type { Chat } from '../../core/store/types.ts';
import { recipients } from './recipients.ts';

test('no more than `max` can be ticked, what is ticked can be taken back, and the order is that of the ticks', () => {
  const chats = ['a', 'b', 'c'].map(id => ({ id, type: 'dm', peerId: id, name: id }) as Chat);
  let refused = 0;
  const { element, chosen, clear } = recipients(chats, { label: 'To', max: 2, tooMany: () => refused++ });
  document.body.append(element);
  const rows = [...element.querySelectorAll('label')];
  const press = (...at: number[]) => {
    for (const index of at) rows[index]!.click();
    return chosen();
  };
  const isFree = () => rows.map(row => !row.querySelector('input')!.disabled);

  // c and a fill both places, so b is disabled and its press is refused.
  expect([press(2, 0, 1), refused, isFree()]).toEqual([['c', 'a'], 1, [true, false, true]]);
  // Unticking c frees b within the same round; b then takes the place, and c is the one disabled.
  expect([press(2, 1), refused, isFree()]).toEqual([['a', 'b'], 1, [true, true, false]]);
  clear();
  expect([chosen(), isFree(), rows.some(row => row.querySelector('input')!.checked)]).toEqual([[], [true, true, true], false]);
});
