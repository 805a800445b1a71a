/*
 * Runs the view kit's element builders and avatars against a real DOM and checks the nodes they
 * give back. The builders answer at once, but a photo is judged only when its load or error event
 * arrives, so those tests poll with `eventually`. Photos are remembered by their data URL in one
 * module-wide map, which the tests share.
 */
import { expect, test } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { appendAll, avatar, avatarGroupe, colorFor, el, icon, initials, redraw, setChildren } from './dom.ts';

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
/**
 * Reading the colour back from a style gives the browser's own spelling, so '#07c160' can be
 * compared as rgb(7, 193, 96).
 */
const rgb = (hex: string) => el('i', { style: { backgroundColor: hex } }).style.backgroundColor;

test('an element takes its properties in order and skips those that are absent, null or false', () => {
  const button = el('button', { disabled: false, title: null, hidden: undefined, text: 0 });
  expect([button.disabled, button.hasAttribute('title'), button.hidden, button.textContent]).toEqual([false, false, false, '0']);
  // `value` sets only the live property, hence its absence from the markup below; `list` has no
  // setter and falls back to an attribute.
  const input = el('input', { value: 0, maxLength: 4, list: 'names', 'aria-label': 'Nom', dataset: { chatId: 'c' } });
  expect(input.value).toBe('0');
  expect(input.outerHTML).toBe('<input maxlength="4" list="names" aria-label="Nom" data-chat-id="c">');
  expect(el('p', { html: '<b>a</b>', text: 'b' }, 'c').innerHTML).toBe('bc');
  expect(el('p', { style: 'color: red' }).style.color).toBe('red');
});

test('children are flattened, skipped when empty, and never parsed as markup', () => {
  expect(el('p', null, null, ['a', [false, 'b']], 0).textContent).toBe('ab0');
  expect(el('p', null, '<img src=x>').children).toHaveLength(0);
  // `el` keeps an empty string as a text node; `appendAll` skips it, so 'old' and 'z' make two.
  expect(el('p', null, '').childNodes).toHaveLength(1);
  const list = el('ul', null, 'old');
  expect(appendAll(list, '', null, 'z').childNodes).toHaveLength(2);
  expect(setChildren(list, [icon('chat'), ['', 'new']]).textContent).toBe('new');
});

// Only the first two pieces count, and letters are taken by code point, so an emoji is never cut
// in half.
test.each([
  ['hello world', 'HW'],
  ['night_owl', 'NO'],
  ['mango', 'MA'],
  ['x', 'X'],
  ['a-b c', 'AB'],
  ['   ', '?'],
  ['🎈 zoé', '🎈Z'],
  ['🎈zoé', '🎈Z'],
])('the initials of "%s" are %s', (name, expected) => {
  expect(initials(name)).toBe(expected);
});

test('a seed keeps its colour', () => {
  // An empty seed hashes to 0, the first colour; '?' is 63, and 63 % 12 picks index 3.
  expect(['', '?', 'abc', 'hello world'].map(seed => colorFor(seed))).toEqual(['#07c160', '#f0a020', '#d35400', '#c0392b']);
});

test('an avatar shows a picture that came with the profile, and fetches no address', () => {
  expect(avatar().textContent).toBe('?');
  const coloured = avatar({ id: 'a', avatar: '#07c160' });
  expect([coloured.textContent, coloured.style.backgroundColor]).toEqual(['A', rgb('#07c160')]);
  expect(avatar({ id: 'a', avatar: PIXEL }).querySelector('img')!.src).toBe(PIXEL);
  // These match neither the colour nor the image pattern, so they must reach no style or
  // attribute.
  for (const address of ['https://peer.example/seen.png', '//peer.example/a', 'url(https://peer.example/a)']) {
    const drawn = [
      avatar({ id: 'abc', name: 'night owl', avatar: address }),
      avatarGroupe([{ name: 'night owl', avatar: address }]),
    ];
    for (const span of drawn) expect(span.outerHTML).not.toContain('peer.example');
    expect(drawn[0]!.textContent).toBe('NO');
  }
  // A drawing can calculate for minutes
  expect(
    avatar({ id: 'abc', name: 'night owl', avatar: 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>' }).textContent,
  ).toBe('NO');
});

test('an avatar whose picture cannot be decoded ends as initials', async () => {
  const span = avatar({ id: 'abc', name: 'night owl', avatar: 'data:image/png;base64,AAAA' });
  // The image loads lazily, so it has to be in the document before its error event can come.
  document.body.append(span);
  await eventually(() => expect(span.textContent).toBe('NO'));
  expect(span.querySelector('img')).toBeNull();
  expect(span.style.backgroundColor).toBe(rgb('#d35400'));
  span.remove();
});

test('a photo that was seen stays to be seen, however many others have been drawn since', async () => {
  const row = el('div');
  document.body.append(row);
  const draw = () => redraw(row, avatar({ id: 'ann', avatar: PIXEL }));
  const isSeen = () => !row.querySelector('img')!.matches('[data-unseen]');
  draw();
  await eventually(() => expect(isSeen()).toBe(true));
  const shown = row.querySelector('img');
  draw();
  expect(row.querySelector('img')).toBe(shown);
  for (let n = 0; n < 400; n++) {
    avatar({ id: 'ben', avatar: `${PIXEL}#${n}` });
    // Drawing Ann every 100 rounds moves her photo back to the end of the 300 remembered, before
    // the others can push it out.
    if (n % 100 === 0) draw();
  }
  expect(row.querySelector('img')).toBe(shown); // drawn all the while, it never gives way
  // Now 400 others come without her: her entry is dropped, and the next draw has to wait for a
  // load again.
  for (let n = 0; n < 400; n++) avatar({ id: 'ben', avatar: `${PIXEL}#${n}` });
  draw();
  await eventually(() => expect(isSeen()).toBe(true));
  row.remove();
});

test('a group shows four of its members and counts them all', () => {
  const six = avatarGroupe(Array.from({ length: 6 }, (_, i) => ({ id: `${i}`, name: 'Ann', avatar: i ? null : PIXEL })));
  expect(six.querySelectorAll('.avatar__cell')).toHaveLength(4);
  expect(six.querySelectorAll('img')).toHaveLength(1);
  expect(six.querySelector('.avatar__count')!.textContent).toBe('6');
  // Empty members are dropped before counting, which leaves 'AN' and 1.
  expect(avatarGroupe([null, { name: 'Ann' }]).textContent).toBe('AN1');
  expect(avatarGroupe([]).outerHTML).toBe(avatar({ name: '?' }).outerHTML);
});
