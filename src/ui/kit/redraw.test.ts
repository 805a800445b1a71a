/*
 * Checks that redrawing changes only what is drawn otherwise, and that the focus outlives it. Each
 * test draws into a `ul` of its own, lets something happen to the result, such as a press, a late
 * filling or a focus, then draws again and looks at what is left. Text and attributes tell what
 * was changed, `document.activeElement` where the focus went.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { $, $$, el, redraw, takeOver } from './dom.ts';

let list: HTMLElement;
// The list has to stand in the document: an element outside it cannot take the focus.
beforeEach(() => {
  list = document.body.appendChild(el('ul'));
});
afterEach(() => list.remove());

/**
 * The key `open` is the same in every row, so a button is found again only by the row's key and
 * its own together. A count of 0 draws no `b`.
 */
const row = (name: string, count = 0) =>
  el(
    'li',
    { dataset: { key: name } },
    el('button', { dataset: { key: 'open' }, text: name }),
    count > 0 && el('b', { text: count }),
  );
const button = (name: string) => $(`[data-key="${name}"] button`, list)!;

test('what is drawn the same is left alone, with all that became of it since', () => {
  const photo = (size: string) => el('div', { className: 'photo' }, el('figure', { title: size }));
  const draw = (count: number, size = 'small') => redraw(list, 'Rows', row('a', count), photo(size));
  draw(0);
  const [a, figure] = [button('a'), $('figure', list)!];
  figure.append('the picture');
  figure.style.width = '10px';
  $('.photo', list)!.classList.add('is-pressed');

  draw(3);
  expect(list.textContent).toBe('Rowsa3the picture');
  expect([button('a'), $('figure', list), figure.style.width]).toEqual([a, figure, '10px']);
  expect($('.photo', list)!.className).toBe('photo is-pressed');
  // Only the title of the figure differs, and an element's own attributes do not count when
  // contents are compared: the figure stays, with the picture put into it.
  draw(0, 'large');
  expect(list.textContent).toBe('Rowsathe picture');
  expect(figure.title).toBe('large');
});

test('what was filled later is exchanged whole once it is drawn with another content', () => {
  const draw = (text: string) => redraw(list, el('p', {}, text));
  draw('loading one');
  // The paragraph now holds another text node than the one it was drawn with, so it counts as
  // altered.
  list.firstElementChild!.replaceChildren('one');
  draw('loading two');
  expect(list.textContent).toBe('loading two');
});

test('the focus stays on its control wherever that goes, and passes to the next one when it is gone', () => {
  redraw(
    list,
    ['a', 'b', 'c'].map(name => row(name)),
  );
  const b = button('b');
  b.focus();
  // Row b is moved before row a, which takes the focus from its button; it is given back
  // afterwards.
  redraw(list, row('b', 1), row('a'), row('c'));
  expect(list.textContent).toBe('b1ac');
  expect([button('b'), document.activeElement]).toEqual([b, b]);
  // The controls were noted in the order b, a, c, so the one after b is a.
  redraw(list, row('a'), row('c'));
  expect(document.activeElement).toBe(button('a'));
});

test('of several controls, one that goes takes no other one with it', () => {
  const pressed: string[] = [];
  const tool = (name: string) => el('button', { dataset: { key: name }, text: name, on: { click: () => pressed.push(name) } });
  const shown = takeOver(null, el('p', {}, tool('reply'), tool('react')));
  list.append(shown);
  $$('button', shown)[1]!.focus();
  // The key keeps the second button the same node, with its first listener, though it now comes
  // first.
  expect(takeOver(shown, el('p', { title: 'deleted' }, tool('react')))).toBe(shown);
  (document.activeElement as HTMLElement).click();
  expect([pressed, shown.outerHTML]).toEqual([['react'], '<p title="deleted"><button data-key="react">react</button></p>']);
});

test('a disabled control passes the focus on, and a row that moves to another column takes it along', () => {
  const draw = (state: string) =>
    redraw(
      list,
      ['todo', 'done'].map(column =>
        el(
          'li',
          { dataset: { key: column } },
          column === state &&
            el(
              'p',
              { dataset: { key: 'task' } },
              ['todo', 'done'].map(to => el('button', { dataset: { key: to }, text: to, disabled: to === state })),
            ),
          el('button', { text: 'add' }),
        ),
      ),
    );
  draw('todo');
  $('p [data-key=done]', list)!.focus();
  draw('done');
  expect(document.activeElement).toBe($('p [data-key=todo]', list));
  const two = (disabled: boolean) =>
    redraw(
      list,
      ['send', 'next'].map(text => el('button', { text, disabled: disabled && text === 'send' })),
    );
  two(false);
  $('button', list)!.focus();
  two(true);
  expect(document.activeElement!.textContent).toBe('next');
});
