/*
 * Puts cards on the page and watches when their files are asked for and what replaces their badge.
 * The queue, its two slots and the remembered pictures belong to the module and outlive each test,
 * so every test uses ids of its own and must let its loads finish.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { pdf, textPage } from '../../../tests/support/pdf.ts';
import { el } from '../kit/dom.ts';
import { brancherMiniaturePdf } from './thumbnails.ts';

afterEach(() => document.body.replaceChildren());

function card(id: string, obtenirBlob: () => Promise<Blob | null>): HTMLElement {
  const container = el('span', { text: 'PDF' });
  // Attached first: a card that isn't in the page when its file arrives is dropped undrawn.
  document.body.append(container);
  return brancherMiniaturePdf(container, { id, obtenirBlob, imgClass: 'page' });
}

const picture = (container: HTMLElement) => container.querySelector<HTMLImageElement>('img.page');

test('a card in sight shows the first page, and the next card of the file at once', async () => {
  const file = vi.fn(async () => pdf([textPage('Bonjour')]));
  const first = card('a', file);
  await eventually(() => expect(picture(first)?.src).toMatch(/^data:image\/jpeg/));
  expect(first.textContent).toBe('');
  // No waiting here: a known id gets its picture within the call itself.
  expect(picture(card('a', file))).not.toBeNull();
  expect(file).toHaveBeenCalledOnce();
});

test('two files at a time, in the order of the cards, and none that is out of sight', async () => {
  // Each request parks its `resolve` here, so the test decides when a slot becomes free.
  const waiting: [string, (file: Blob | null) => void][] = [];
  const file = (id: string) => () => new Promise<Blob | null>(resolve => waiting.push([id, resolve]));
  for (const id of ['1', '2', '3', '4']) card(id, file(id));
  document.body.append(el('div', { style: 'height: 5000px' }));
  card('below', file('below'));
  await eventually(() => expect(waiting.map(([id]) => id)).toEqual(['1', '2']));
  // Null ends a load without a drawing, and the freed slot goes to card 3.
  waiting[1]![1](null);
  await eventually(() => expect(waiting.map(([id]) => id)).toEqual(['1', '2', '3']));
  waiting[0]![1](null);
  waiting[2]![1](null);
  // Two slots are free but only 4 follows: the tall block keeps `below` out of sight.
  await eventually(() => expect(waiting.map(([id]) => id)).toEqual(['1', '2', '3', '4']));
  // Left pending, it would hold one of the two slots during the next test.
  waiting[3]![1](null);
});

test('a damaged file is read once; one that is not here yet is asked for again', async () => {
  const damaged = vi.fn(async () => new Blob(['<html>']));
  const absent = vi.fn(async (): Promise<Blob | null> => null);
  card('damaged', damaged);
  card('absent', absent);
  // Third in the queue, it starts only once one of the two before it has ended.
  const after = card('after', async () => pdf([textPage('Après')]));
  await eventually(() => expect(picture(after)).not.toBeNull());
  const again = card('damaged', damaged);
  absent.mockResolvedValue(pdf([textPage('Arrivé')]));
  const arrived = card('absent', absent);
  await eventually(() => expect(picture(arrived)).not.toBeNull());
  // The failure was remembered as null, so the badge stays and the file isn't read again.
  expect(again.textContent).toBe('PDF');
  expect(damaged).toHaveBeenCalledOnce();
});
