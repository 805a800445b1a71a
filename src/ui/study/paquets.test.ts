/*
 * Tests how packs of revision cards are shared from a dialog, then imported or turned into a quiz
 * from their bubble. A simulated conversation supplies the app: `say` adds a message and `draw`
 * renders it, while the sending methods are replaced by spies. The cards themselves go through the
 * real store, so the imports are checked by reading it back. Results arrive asynchronously, hence
 * the waits on toasts before the final expectations. Import state is kept by message id outside
 * the view and has to be forgotten between tests.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { conversationScreen } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import { CLE_FICHES, lireFiches, nouvelleFiche } from '../../core/study/fiches.ts';
import { db } from '../../core/transport/db.ts';
import { $, $$, ended } from '../kit/dom.ts';
import { ouvrirPartagePaquet } from './paquets.ts';

const { app, ui, say, draw } = conversationScreen();

const toasts = () => $$('.toast').map(toast => toast.textContent);
/**
 * Looks the button up anew on each call, because a redraw may have replaced the element.
 */
const control = (key: string) => $<HTMLButtonElement>(`.paquet [data-key=${key}]`)!;
const card = (n: number) => ({ question: `Question ${n}`, reponse: `Réponse ${n}` });
/**
 * Each card is created with its own number as its time, so the cards have distinct, rising times.
 */
const keep = (count: number) =>
  db.kvSet(
    CLE_FICHES,
    Array.from({ length: count }, (_, n) => nouvelleFiche(card(n), n)),
  );
/**
 * The cast lets a test put in cards that the types would refuse.
 */
const pack = (...fiches: object[]) =>
  say({ kind: 'paquet-fiches', text: 'Révisions', paquet: { titre: 'Révisions', fiches } as never });

beforeEach(() => {
  $('#toasts')!.replaceChildren();
  vi.spyOn(console, 'warn').mockReturnValue();
  // What `begun` keeps by message id outlives a test. Without this, an import done in one test
  // would leave the pack of the next one marked as imported.
  ended('m_0000');
});

test('a hundred cards at most are shared, with the group that one comes from', async () => {
  await keep(150);
  // An archived group, absent from the ordinary list, that must still be offered first. Its empty
  // name shows as the default word for a conversation.
  app.chats.set('grp', { id: 'grp', type: 'group', name: '', archived: true, unread: 0, members: [] } as unknown as Chat);
  const send = vi.spyOn(app, 'envoyerPaquetFiches').mockResolvedValue({} as Message);
  const { modal } = ouvrirPartagePaquet(ui, 'grp');
  const submit = $<HTMLButtonElement>('.modal__foot > .btn--primary', modal)!;
  // The cards have not been read yet, so none is chosen and nothing can be sent.
  expect(submit.disabled).toBe(true);
  const boxes = () => $$<HTMLInputElement>('.pack-cards input', modal);
  await eventually(() => expect(boxes().length).toBe(150));
  // Gives two numbers: the boxes checked, then the boxes disabled.
  const count = () => [':checked', ':disabled'].map(state => boxes().filter(box => box.matches(state)).length);
  expect([count(), $('select', modal)!.textContent]).toEqual([[100, 50], '👥 Conversation👤 Ben']);
  // Unchecking the first card leaves 99 and unlocks the others, which is what lets the last one be
  // checked. That makes 100 again, and now the first is locked.
  boxes()[0]!.click();
  boxes()[149]!.click();
  expect([count(), boxes()[0]!.disabled]).toEqual([[100, 50], true]);
  $$('button', modal)
    .find(({ textContent }) => textContent === 'Tout cocher')!
    .click();
  // The button checks the first hundred whatever was chosen before, so the last card loses its
  // mark.
  expect([boxes()[0]!.checked, boxes()[149]!.checked]).toEqual([true, false]);

  const title = $<HTMLInputElement>('.dialog-form input', modal)!;
  title.value = 'ab';
  submit.click();
  // A title of two letters is refused before anything is sent.
  expect([toasts(), send.mock.calls]).toEqual([['Paquet invalide.'], []]);
  title.value = 'Capitales';
  submit.click();
  await eventually(() => expect(toasts()).toContain('Paquet envoyé'));
  const [[chatId, { titre, fiches }]] = send.mock.calls as [(typeof send.mock.calls)[0]];
  // The first card equals question and answer alone, so the checkbox that the dialog keeps beside
  // them is not sent along.
  expect([chatId, titre, fiches.length, fiches[0]]).toEqual(['grp', 'Capitales', 100, card(0)]);
  app.chats.delete('grp');
});

test('without a card there is nothing to send', async () => {
  await keep(0);
  const { modal } = ouvrirPartagePaquet(ui);
  await eventually(() => expect($('.pack-cards + p', modal)!.hidden).toBe(false));
  // Disabled for want of cards, not of conversations: the list has one.
  expect($$('button:disabled', modal).map(({ textContent }) => textContent)).toEqual(['Tout cocher', 'Envoyer le paquet']);
});

test('a pack is imported once and in its order, however often one presses and whatever others write', async () => {
  await keep(1);
  // Four cards go in and three are imported. The one that asks "Q?" is left out without failing
  // the rest.
  pack(card(3), { question: 'Q?', reponse: 'trop courte' }, card(1), card(2));
  draw();
  control('import').click();
  // The redraw between the presses gives a new button, so what stops the second import must be
  // kept outside the element. A single toast shows that it ran once.
  draw();
  control('import').click();
  await eventually(() => expect(toasts()).toEqual(['3 fiche(s) importée(s)']));
  // Another message brings a redraw, after which the pack must still read as imported.
  say({ text: 'bonjour' });
  draw();
  expect([control('import').textContent, control('import').disabled]).toEqual(['Importé', true]);
  // Card 0 was there before. The others follow in the order of the pack, not of their numbers.
  expect((await lireFiches()).map(({ question }) => question)).toEqual([0, 3, 1, 2].map(n => `Question ${n}`));
});

test('as much of a pack is taken as there is room for', async () => {
  // 1997 cards leave room for three of the five, which brings the store to 2000.
  await keep(1997);
  pack(...Array.from({ length: 5 }, (_, n) => card(n)));
  draw();
  control('import').click();
  await eventually(() => expect(toasts()).toEqual(['3 fiche(s) importée(s)']));
  expect(await lireFiches()).toHaveLength(2000);
});

test('a full store takes nothing, and the import is offered again', async () => {
  await keep(2000);
  pack(card(1));
  draw();
  control('import').click();
  await eventually(() => expect(toasts()).toEqual(['Import impossible.']));
  // No card was added, so the pack is not marked as done and its button returns with its first
  // label.
  await eventually(() =>
    expect([control('import').textContent, control('import').disabled]).toEqual(['Importer les fiches', false]),
  );
});

test('a pack becomes a quiz of the same conversation, where it holds a question', async () => {
  const send = vi.spyOn(app, 'sendQuiz').mockResolvedValue({} as Message);
  pack(card(1), card(2));
  draw();
  control('quiz').click();
  // The first press marks the quiz as on its way before it waits for anything, so this one sends
  // nothing.
  control('quiz').click();
  await eventually(() => expect(toasts()).toEqual(['Quiz généré et publié']));
  expect(send.mock.calls).toMatchObject([['dm', { titre: 'Révisions', questions: [{ bonne: 'q1o1' }, { bonne: 'q2o2' }] }]]);
  // Unlike an import, a quiz can be published again from the same pack.
  expect(control('quiz').disabled).toBe(false);
});

test('a pack that cannot be read, or makes no question, says so', async () => {
  say({ kind: 'paquet-fiches', text: '', paquet: null });
  pack({ question: 'Q?', reponse: 'non' });
  draw();
  // The first bubble shows the default title and the fault and has no buttons. The first button on
  // the page therefore belongs to the second pack, which can be read.
  expect([$('.paquet')!.textContent, $('.paquet button')?.closest('.is-invalid')]).toEqual([
    'Partager un paquet de fichesPaquet invalide.',
    null,
  ]);
  control('quiz').click();
  // No wait is needed: the pack is found to make no quiz before anything asynchronous begins.
  expect(toasts()).toEqual(['Génération impossible.']);
});
