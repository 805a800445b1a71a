import { expect, test, vi } from 'vitest';
import type * as Native from './native.ts';
import { nativeDisponible, notifierMention } from './native.ts';

test('a browser has no shell; in the shell a refusal is told in the console and to nobody else', async () => {
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(nativeDisponible()).toBe(false);
  expect(await notifierMention({ nom: 'Ana' })).toBe(false);
  expect(warning).not.toHaveBeenCalled();

  const plugin = vi.fn().mockResolvedValueOnce({ ok: true }).mockRejectedValueOnce(new Error('refus'));
  Object.assign(globalThis, { kelvoPont: { plugins: { KelvoNative: { notifierMention: plugin } } } });
  const shell: typeof Native = await import(/* @vite-ignore */ new URL('./native.ts?shell', import.meta.url).href);
  expect(shell.nativeDisponible()).toBe(true);
  expect(await shell.notifierMention({ nom: 'Ana' })).toBe(true);
  expect(plugin).toHaveBeenCalledWith({ nom: 'Ana', texte: '', chatId: '' });
  expect(await shell.notifierMention()).toBe(false);
  expect(warning).toHaveBeenCalledWith('[kelvo] notification de mention impossible', 'refus');
});
