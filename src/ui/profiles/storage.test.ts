/*
 * Opens the storage dialog on four stored files and one message, presses its button, then checks
 * the figures, the toast and what the database still holds. The date stands still, so each file
 * has an exact age.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { emptyDevice } from '../../../tests/support/empty-device.ts';
import type { Message } from '../../core/store/types.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openStorageModal } from './storage.ts';

afterEach(() => {
  closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * One entry per row: the hint, where there is one, then the value.
 */
const figures = () => $$('.storage .settings-item').map(line => $$('small, .settings-item__value', line).map(e => e.textContent));
const freeing = () => $<HTMLButtonElement>('.storage .btn')!;

test('only files that no message cites are offered and go, not one stored this minute', async () => {
  // Timers stay real, because the polling below needs them to run.
  vi.useFakeTimers({ toFake: ['Date'] });
  const app = await emptyDevice();
  document.body.append(el('div', { id: 'toasts' }));
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(db, 'estimate').mockResolvedValue({ usage: 0, quota: 0 });
  const keep = (id: string, size: number, seconds: number) =>
    db.put(STORES.FILES, {
      id,
      name: id,
      mime: '',
      size,
      blob: new Blob([new Uint8Array(size)]),
      at: Date.now() - seconds * 1000,
    });
  await db.put(STORES.MESSAGES, { id: 'm', chatId: 'never opened', ts: 1, attachment: { id: 'cited' } } as Message);
  // The sizes add up to 4096 bytes, the 4.0 Ko expected below. Of the three uncited files `fresh`
  // is 30 s old, under the limit of 60 s, which leaves 1536 + 512 = 2048 bytes to free.
  await Promise.all([keep('cited', 1024, 900), keep('a', 1536, 90), keep('b', 512, 90), keep('fresh', 1024, 30)]);

  await openStorageModal({ app } as Ui);
  expect(figures()).toEqual([
    ['4.0 Ko au total', '4 fichier(s)'],
    ['1'],
    ['0'],
    ['0 o'],
    ['inaccessible(s) : aucun message ne les cite', '2 fichier(s) · 2.0 Ko'],
  ]);
  expect(freeing().textContent).toBe('Libérer 2.0 Ko');

  // The button is disabled in the end, so the focus it holds here has to move to the dialog.
  freeing().focus();
  freeing().click();
  await expect.poll(() => freeing().textContent).toBe('Rien à libérer');
  expect([freeing().disabled, document.activeElement?.role]).toEqual([true, 'dialog']);
  expect(figures().at(-1)).toEqual(['aucune pièce jointe orpheline', 'rien']);
  expect($('.toast')!.textContent).toBe('2 pièce(s) jointe(s) supprimée(s) · 2.0 Ko libérés');
  expect((await db.getAll(STORES.FILES)).map(({ id }) => id)).toEqual(['cited', 'fresh']);
});
