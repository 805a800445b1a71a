import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { $, $$, closeTopModal, el, openForm } from './dom.ts';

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
  for (const refusal of [new Error('réseau'), Object.assign(new Error('mode_lent'), { code: 'slow_mode', retryAfter: 12 })]) {
    press();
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
