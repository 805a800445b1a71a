import { expect, test } from 'vitest';
import { arrange, el, followFocus } from './dom.ts';

const row = (name: string) => el('li', { id: name }, el('a', { href: '#', text: name }), el('button', { text: name }));

test('the focus stays on its control when that moves, and goes to the one in its place when it is drawn anew', () => {
  const [one, two] = [row('one'), row('two')];
  const list = document.body.appendChild(el('ul', {}, 'empty', one, two));
  const redraw = (...rows: HTMLElement[]) => {
    const keepFocus = followFocus(document.activeElement!.closest('li')!, () => list.querySelector('#one'));
    arrange(list, rows);
    keepFocus();
  };
  one.querySelector('button')!.focus();
  redraw(two, one);
  expect(list.textContent).toBe('twotwooneone');
  expect(document.activeElement).toBe(one.querySelector('button'));
  const again = row('one');
  redraw(again, two);
  expect(document.activeElement).toBe(again.querySelector('button'));
  list.remove();
});
