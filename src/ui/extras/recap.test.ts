/*
 * Plays one conversation through the real view, to check when the recap band appears, what it
 * counts and how it goes away. Messages are first put in the store with an unread count, and
 * opening the conversation then builds the band from them. The steps share one store, so each
 * count includes what earlier steps have said.
 */
import { expect, test } from 'vitest';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import type { Message } from '../../core/store/types.ts';
import { $, $$ } from '../kit/dom.ts';

const { app, view, say, draw } = conversationScreen();
const band = () => $('.recap-band');

test('the recap of what was missed stands above the list until it is closed or another conversation opens', async () => {
  say({ text: 'lu' });
  say({ kind: 'echeance', echeance: { titre: 'Dossier', quand: Date.now() + 1e8, details: '', rappel: true } });
  say({ kind: 'statut', text: 'expiré', statut: null }); // came too late to count
  say({ text: 'effacé', deleted: true });
  for (let n = 0; n < 3; n++) say({ system: true, kind: 'system' });
  say({ text: '@Ana ?', mentions: [{ id: ME, nom: 'Ana' }] });
  app.chats.get('dm')!.unread = 3;
  await view.open('dm');
  // The two are the deadline and the mention: the expired status, the deleted text and the three
  // system rows are left out.
  expect(band()!.textContent).toMatch(/absence\s: 2\smessages1 mention\(s\) · 1 échéance\(s\)/);

  say({ text: 'plus tard' });
  draw();
  expect(band()!.nextElementSibling!.id).toBe('messages');
  $('.btn', band()!)!.click();
  // Three now, as the window counts afresh and includes "plus tard", which came after the band was
  // made.
  expect($$('.recap__row').map(({ textContent }) => textContent)).toEqual([
    'Ben3 message(s)',
    expect.stringContaining('Dossier'),
  ]);

  const other = { ...app.chats.get('dm')!, id: 'other', unread: 0 };
  app.chats.set('other', other);
  app.messages.set('other', []);
  await view.open('other');
  expect(band()).toBeNull();

  app.chats.get('dm')!.unread = 1; // the last text alone is not worth it
  await view.open('dm');
  expect(band()).toBeNull();
  // Five plain texts suffice without any mention or deadline.
  for (let n = 0; n < 5; n++) say({ senderId: BEN, text: 'a' } as Message);
  app.chats.get('dm')!.unread = 5;
  await view.open('dm');
  $('[aria-label="Fermer"]', band()!)!.click();
  expect(band()).toBeNull();
});
