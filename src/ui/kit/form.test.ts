/*
 * Drives a form dialog, a list of numbered rows and a pair of date and time fields as a user
 * would, and checks what they then show. Before each test a dialog is opened whose `send` returns
 * a promise that stays pending until the test settles it through `answers`. The cleanup closes the
 * dialogs before it empties the page, and forgets the recorded calls so that the next test counts
 * from zero.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { $, $$, closeTopModal, el, momentFields, openForm, rowList } from './dom.ts';

const answers: { resolve: () => void; reject: (error: Error) => void }[] = [];
const send = vi.fn((_text: string) => new Promise<void>((resolve, reject) => answers.push({ resolve, reject })));
const onSent = vi.fn();

beforeEach(() => {
  document.body.append(el('div', { id: 'toasts' }));
  const text = el('input', { value: '' });
  openForm({
    title: 'Note',
    body: text,
    submit: 'Envoyer',
    build: () => text.value || null,
    send,
    onSent,
    texts: { invalid: 'vide', sent: 'envoyé', failed: ({ message }) => `échec : ${message}` },
  });
});
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.clearAllMocks();
});

const press = () => $('.modal .btn--primary')!.click();
const toasts = () => $$('.toast').map(toast => toast.textContent);

test('one press sends once, and nothing typed is lost until that has succeeded', async () => {
  expect(document.activeElement).toBe($('.modal input'));
  press();
  expect(toasts()).toEqual(['vide']);
  $<HTMLInputElement>('.modal input')!.value = 'à demain';
  // The first error has no code and gets the form's own text; the second is a `slow_mode`, for
  // which `toldToWait` names the 12 seconds instead.
  for (const refusal of [new Error('réseau'), Object.assign(new Error('mode_lent'), { code: 'slow_mode', retryAfter: 12 })]) {
    press();
    // This second press finds the dialog busy and returns, which is why three sendings are
    // recorded below and not five.
    press();
    answers.pop()!.reject(refusal);
    await eventually(() => expect($('.modal')!.ariaBusy).toBe(null));
  }
  expect(toasts()).toEqual(['vide', 'échec : réseau', expect.stringMatching(/12\ss$/)]);
  press();
  expect(send.mock.calls).toEqual([['à demain'], ['à demain'], ['à demain']]);
  answers.pop()!.resolve();
  await eventually(() => expect($('.modal')).toBe(null));
  expect(onSent).toHaveBeenCalledExactlyOnceWith('à demain');
});

test('rows are numbered anew, a new one has the focus, and who removes several goes on pressing', () => {
  const list = rowList({
    start: 2,
    min: 1,
    max: 3,
    add: n => `ajouter ${n}`,
    draw: (rows, remove) => el('div', { className: 'row' }, el('input', { value: `${rows.length}` }), remove),
    number: (row, n) => row.setAttribute('aria-label', `${n}`),
  });
  document.body.append(list);
  // The label holds the row's present place, the value how many rows there were when it was drawn,
  // so the value tells which rows survived a removal.
  const shown = () => $$('.row', list).map(row => `${row.ariaLabel}=${$<HTMLInputElement>('input', row)!.value}`);
  const more = $<HTMLButtonElement>('.row-list__add', list)!;
  expect([shown(), more.textContent]).toEqual([['1=0', '2=1'], 'ajouter 3']);
  more.click();
  expect([document.activeElement, more.disabled]).toEqual([$('.row:nth-child(3) input', list), true]);
  const removes = () => $$<HTMLButtonElement>('.row-list__remove', list);
  removes()[0]!.click();
  expect([shown(), document.activeElement, more.disabled]).toEqual([['1=1', '2=2'], removes()[0], false]);
  // One row is left, which is `min`: its button is disabled, so the focus falls back to the one
  // that adds.
  removes()[1]!.click();
  expect([shown(), document.activeElement, removes()[0]!.disabled]).toEqual([['1=1'], more, true]);
});

test('a moment is read back as it was shown; what no calendar shows is none', () => {
  const noon = new Date(2031, 1, 28, 12, 5).getTime();
  const { date, time, read } = momentFields(noon, ['Date', 'Heure']);
  expect([date.value, time.value, read()]).toEqual(['2031-02-28', '12:05', noon]);
  // Both values pass the pattern, but `Date` rolls them over, to 3 March and to midnight of the
  // next day, so the comparison with what was typed fails.
  for (const [type, value] of Object.entries({ date: '2031-02-31', time: '24:00' })) {
    const field = type === 'date' ? date : time;
    const former = field.value;
    field.type = 'text'; // a browser without such fields lets people write
    field.value = value;
    expect(read()).toBe(0);
    field.value = former;
  }
  time.value = '';
  expect(read()).toBe(0);
});
