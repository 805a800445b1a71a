/*
 * Checks that a label is stored and announced without touching the conversation's date, and that
 * unknown labels are refused on writing and read as none.
 */
import { expect, test, vi } from 'vitest';
import { db, STORES } from '../transport/db.ts';
import { cleEtiquette, etiquetteDe } from './etiquettes.ts';
import { App } from './store.ts';
import type { Chat } from './types.ts';

test('a conversation is filed under one of three labels, without moving in the list', async () => {
  const app = new App();
  await app._persistChat({ id: 'dm_a', name: 'Ana', updatedAt: 7 } as Chat);
  const heard = vi.fn();
  app.addEventListener('chats', heard);
  // Reads the record back from the database, and each time makes sure that the date is still 7.
  const stored = async () => {
    const chat = (await db.get(STORES.CHATS, 'dm_a'))!;
    expect(chat.updatedAt).toBe(7);
    return etiquetteDe(chat);
  };
  // The label is trimmed and put in lower case before it is compared, so ' Travail ' counts.
  expect([await app.etiqueterChat('dm_a', ' Travail '), await stored()]).toEqual(['travail', 'travail']);
  await expect(app.etiqueterChat('dm_a', 'Études')).rejects.toMatchObject({ code: 'etiquette_inconnue' });
  expect(await stored()).toBe('travail');
  expect([await app.etiqueterChat('dm_a', ''), await stored()]).toEqual([null, '']);
  // Two events for three calls: the refused one throws before it stores or announces.
  expect(heard.mock.calls.map(([event]) => event.detail)).toEqual([{ chatId: 'dm_a' }, { chatId: 'dm_a' }]);
  await expect(app.etiqueterChat('dm_b', null)).rejects.toThrow('conversation inconnue');
});

test('what is no label counts as none', () => {
  expect(etiquetteDe({ etiquette: 'secret' as any })).toBe('');
  expect([cleEtiquette('perso'), cleEtiquette('secret'), cleEtiquette({})]).toEqual(['etiquettes.perso', '', '']);
});
