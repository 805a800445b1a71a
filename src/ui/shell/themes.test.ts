/*
 * Checks the fallback to the default accent and the way the picker works: it saves, then colours
 * the page, then marks the button. Mark and page must agree after a click, and both keep the old
 * accent when saving is refused.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { ACCENTS, accentValide } from '../../core/shell/themes.ts';
import { appliquerAccent, grilleAccents } from './themes.ts';
import type { Ui } from './ui.ts';

const applied = () => document.documentElement.dataset.accent;

test('an unknown accent becomes the default one', () => {
  expect(accentValide('turquoise')).toBe('turquoise');
  // 'Bleu' is among them: capitals count.
  for (const unknown of ['noir', '', 'Bleu', null, 42, undefined]) {
    expect(accentValide(unknown)).toBeNull();
    // Blue first, so that falling back to green is a visible change.
    appliquerAccent('bleu');
    expect(appliquerAccent(unknown)).toBe('vert');
    expect(applied()).toBe('vert');
  }
});

test('the picker marks the accent in force, and changes nothing when saving fails', async () => {
  const settings: Record<string, unknown> = { accent: 'rose' };
  const setSetting = vi.fn(async (key: string, value: unknown) => {
    // The picker reads the settings again to mark its button, so a save must really store the
    // value.
    settings[key] = value;
  });
  const grid = grilleAccents({ app: { settings }, setSetting } as unknown as Ui);
  const pressed = () => [...grid.querySelectorAll<HTMLElement>('[aria-pressed="true"]')].map(button => button.dataset.accent);
  const choose = (id: string) => grid.querySelector<HTMLElement>(`[data-accent="${id}"]`)!.click();
  expect([...grid.children].map(button => (button as HTMLElement).dataset.accent)).toEqual(ACCENTS.map(accent => accent.id));
  expect([pressed(), applied()]).toEqual([['rose'], 'rose']);

  choose('bleu');
  await eventually(() => expect([pressed(), applied()]).toEqual([['bleu'], 'bleu']));

  setSetting.mockRejectedValueOnce(new Error('disk full'));
  choose('vert');
  // Nothing changes that one could wait for; two microtask turns let the refusal reach the click's
  // catch.
  await Promise.resolve();
  await Promise.resolve();
  expect([pressed(), applied()]).toEqual([['bleu'], 'bleu']);
});
