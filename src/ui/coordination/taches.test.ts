/*
 * Exercises the task form, card and board, and the form and card of a meeting, against a
 * conversation screen in a browser. Tests put messages into the 'dm' conversation with say, show
 * them with draw, and then read the DOM by class name or by the French text of a button. The
 * sending methods of the app are replaced by spies: some answer by saying the update message
 * themselves, which is what moves the state on screen, and others reject with a code. The helpers
 * share one screen.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { EtatTache } from '../../core/coordination/types.ts';
import type { Message } from '../../core/store/types.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { $, $$ } from '../kit/dom.ts';
import { ouvrirReunionModal } from './reunions.ts';
import { instantEcheance, ouvrirTacheModal, ouvrirTaches } from './taches.ts';

const { app, ui, say, draw } = conversationScreen();

/**
 * A task due in 25 hours (9e7 ms), so that it is not overdue unless a test says so. A field given
 * as undefined still replaces its default, which the meeting test relies on.
 */
const tache = (fields = {}) => ({
  ...{
    titre: 'Devis',
    details: '',
    assigneA: null,
    echeance: Date.now() + 9e7,
    priorite: 'normale',
    etat: 'a-faire',
    reunionId: null,
  },
  ...fields,
});
const task = (fields = {}) => say({ kind: 'tache', text: 'Devis', tache: tache(fields) } as Partial<Message>);
const reunion = { titre: 'Point', ordreDuJour: ['Budget'], quand: Date.now() - 9e7, dureeMin: 60 };
const toasts = () => $$('.toast').map(toast => toast.textContent);
/**
 * Windows lie on top of each other and later ones come later in the document, hence the last
 * button with exactly this text. A missing button makes the test throw here.
 */
const press = (name: string, within: ParentNode = document) =>
  $$<HTMLButtonElement>('button', within)
    .findLast(({ textContent }) => textContent === name)!
    .click();

// toasts() reads whatever is in the container, so a toast left by one test would spoil the exact
// comparisons of the next.
beforeEach(() => {
  $('#toasts')!.replaceChildren();
  vi.spyOn(console, 'warn').mockReturnValue();
});

test('a task moves on by one state a press, from the state it has by then', async () => {
  const { id } = task();
  draw();
  // Holds the answer of the running change back until the test calls it, which leaves time for a
  // redraw and a second press in between.
  let store = () => {};
  const change = vi.spyOn(app, 'changerEtatTache').mockImplementation(
    (_chat, tacheId, etatTache) =>
      new Promise(resolve => {
        store = () => resolve(say({ kind: 'tache-maj', tacheId, etatTache }));
      }),
  );
  say({ kind: 'tache-maj', tacheId: id, etatTache: 'en-cours' }); // by somebody else, not drawn yet
  const state = $('.tache .state-button')!;
  state.click();
  draw(); // whatever comes meanwhile
  $('.tache .state-button')!.click();
  // The card was drawn as 'a-faire', yet 'termine' is asked for, because the unseen update had
  // already brought the task to 'en-cours'. One call for two presses: the second came while the
  // first was still waiting.
  expect(change.mock.calls).toEqual([['dm', id, 'termine']]);
  store();
  await eventually(() => expect($('.tache .state-button')!.textContent).toBe('Terminé'));
  // This is the element found before the redraws. It has to be the one still on the card, with its
  // handler and text up to date, or a focused button would be lost at each redraw.
  state.click();
  expect(change).toHaveBeenLastCalledWith('dm', id, 'a-faire');
  store();
  await eventually(() => expect(state.textContent).toBe('À faire'));
});

test('an assignee whom nobody knows takes a line or two of the card, however long the id', () => {
  task({ assigneA: 'x'.repeat(50_000) });
  draw();
  // After exactly 120 letters the due date has to follow at once, so a longer cut fails as well as
  // a missing one.
  expect($('.task-facts')!.textContent).toMatch(/^Assignée à x{120}Pour le /);
});

test('the board sorts tasks by state, moves them, and tells the own ones from the others', async () => {
  task({ titre: 'Salle', assigneA: ME });
  task({ titre: 'Devis' });
  vi.spyOn(app, 'changerEtatTache').mockImplementation(async (_chat, tacheId, etatTache: EtatTache) =>
    say({ kind: 'tache-maj', tacheId, etatTache }),
  );
  ouvrirTaches(ui, 'dm');
  const columns = () => $$('.task-column').map(column => $$('strong', column).map(title => title.textContent));
  // Three columns in the order to do, in progress, finished; within a column the tasks keep the
  // order in which they were said.
  expect(columns()).toEqual([['Salle', 'Devis'], [], []]);
  press('Terminé', $('.task-row')!);
  await eventually(() => expect(columns()).toEqual([['Devis'], [], ['Salle']]));
  // 'Devis' has no assignee and so drops out, while 'Salle' stays in the column it was moved to.
  press('Les miennes');
  expect(columns()).toEqual([[], [], ['Salle']]);
});

test('the board of a conversation that is not loaded shows the tasks that the disk holds', async () => {
  // Written straight to the database and never said, so the loaded messages of 'old' lack it and
  // the row can come from the disk alone.
  const stored = { id: 'm_old', chatId: 'old', senderId: BEN, ts: 1, kind: 'tache', text: '', tache: tache() };
  await db.putMany(STORES.MESSAGES, [stored as unknown as Message]);
  app.chats.set('old', { ...app.chats.get('dm')!, id: 'old' });
  ouvrirTaches(ui, 'old');
  await eventually(() => expect($('.task-row strong')?.textContent).toBe('Devis'));
});

// Date would roll the first two over into another month or year instead of refusing them. A real
// day ends at its last millisecond in local time.
test.each([
  ['2027-02-30', 0],
  ['2027-13-01', 0],
  ['2027-01-02', new Date(2027, 0, 2, 23, 59, 59, 999).getTime()],
])('the day %s ends at %d', (day, end) => expect(instantEcheance(day)).toBe(end));

test('a task is sent once, and a refused one keeps what was typed', async () => {
  const send = vi
    .spyOn(app, 'envoyerTache')
    .mockRejectedValueOnce({ code: 'x' })
    .mockResolvedValue({} as Message);
  const { body, modal } = ouvrirTacheModal(ui, 'dm', { reunionId: 'm_1' });
  const title = $<HTMLInputElement>('input', body)!;
  // Too short for a title: the form refuses it before anything is sent, which the single call
  // counted further down confirms.
  title.value = 'ab';
  press('Créer la tâche', modal);
  expect(toasts()).toEqual(['Tâche invalide.']);
  title.value = 'Devis';
  press('Créer la tâche', modal);
  // Pressed again while the first sending is under way; this must not lead to a second call.
  press('Créer la tâche', modal);
  await eventually(() => expect(toasts()).toContain('Publication impossible.'));
  expect([send.mock.calls.length, title.value, modal.isConnected]).toEqual([1, 'Devis', true]);
  press('Créer la tâche', modal);
  await eventually(() => expect(toasts()).toContain('Tâche créée'));
  expect(send).toHaveBeenLastCalledWith('dm', expect.objectContaining({ titre: 'Devis', reunionId: 'm_1', assigneA: null }));
});

test('a date that is half typed is no date: the task is not sent for today', async () => {
  const send = vi.spyOn(app, 'envoyerTache').mockResolvedValue({} as Message);
  const { body, modal } = ouvrirTacheModal(ui, 'dm');
  $<HTMLInputElement>('input', body)!.value = 'Devis';
  const date = $<HTMLInputElement>('input[type=date]', body)!;
  // A partly filled date field reports an empty value, just like an untouched one. Real key
  // presses are needed, since assigning to value can't leave it half typed.
  date.value = '';
  date.focus();
  await userEvent.keyboard('12');
  press('Créer la tâche', modal);
  expect([toasts(), send.mock.calls, modal.isConnected]).toEqual([['Tâche invalide.'], [], true]);
});

test('a meeting without an agenda is not sent and stays as typed', () => {
  const { body, modal } = ouvrirReunionModal(ui, 'dm');
  $<HTMLInputElement>('input', body)!.value = 'Point';
  press('Créer la réunion', modal);
  expect([toasts(), $<HTMLSelectElement>('select', body)!.value]).toEqual([['Réunion invalide.'], '60']);
  expect(modal.isConnected).toBe(true);
});

test('the card of a meeting: attendance by one press, linked tasks, and a refused decision comes back in its prompt', async () => {
  const { id } = say({ kind: 'reunion', text: 'Point', reunion });
  // Without a title the linked task is listed under the general words 'Action liée', and the dash
  // after them stands where an assignee would be.
  task({ titre: undefined, reunionId: id });
  say({ kind: 'presence', senderId: ME, reunionId: id, presence: 'present' });
  draw();
  const card = $('.reunion')!;
  expect([card.classList.contains('is-past'), card.textContent!.includes('Action liée · 1Action liée—')]).toEqual([true, true]);
  vi.spyOn(app, 'envoyerPresence').mockImplementation(async (_chat, reunionId, presence) =>
    say({ kind: 'presence', senderId: ME, reunionId, presence: presence as 'absent' }),
  );
  press('Absent', card);
  await eventually(() => expect(card.textContent).toContain('Absents · 1'));
  expect($('[aria-pressed="true"]', card)!.textContent).toBe('Absent');

  const decide = vi.spyOn(app, 'envoyerDecisionReunion').mockRejectedValueOnce({ code: 'x' });
  // The single rejection set up above is used first; from the second press on, this implementation
  // answers.
  decide.mockImplementation(async (_chat, reunionId, decision) => say({ kind: 'reunion-decision', reunionId, decision }));
  press('Ajouter une décision', card);
  // A prompt that is closing stays in the document for a while, so it is left out, and typed()
  // finds the one that was opened anew.
  const typed = () => $<HTMLInputElement>('.modal-overlay:not(.is-leaving) input');
  typed()!.value = ' Oui ';
  press('Enregistrer');
  await eventually(() => expect(typed()?.value).toBe(' Oui '));
  expect(toasts()).toContain('Ajout impossible.');
  press('Enregistrer');
  await eventually(() => expect($('.card-entry p', card)!.textContent).toBe('Oui'));
  // The prompt gave the text back with its spaces, but what is sent has been trimmed.
  expect(decide).toHaveBeenLastCalledWith('dm', id, 'Oui');
});
