/*
 * Drives the revision window in a real browser page, with clicks and keystrokes, and then reads
 * the store to see what was kept. The tests share one database key and one page, so the window is
 * closed and the key deleted before each of them. Cards are either typed into the form or written
 * straight to the store before the window opens, because the window reads the store once, on
 * opening. Several steps type without clicking a field first and so also check where the focus has
 * gone.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Message } from '../../core/store/types.ts';
import { CLE_FICHES, lireFiches, nouvelleFiche, supprimerFiche } from '../../core/study/fiches.ts';
import { db } from '../../core/transport/db.ts';
import { closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { creerFicheDepuisMessage, ouvrirFiches } from './fiches.ts';
import '../../styles/app.css';

/**
 * An empty object is enough: the window uses it only to open the sharing dialog, which no test
 * here does, and the form made from a message ignores it.
 */
const UI = {} as Ui;
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * `due` is an offset in milliseconds from now: 0 is due at once, 1e9 in about eleven and a half
 * days.
 */
const card = (question: string, due = 0) => {
  const now = Date.now();
  return { ...nouvelleFiche({ question, reponse: `Réponse à ${question}` }, now)!, dueAt: now + due };
};

beforeAll(() => document.body.append(el('div', { id: 'toasts' })));
beforeEach(async () => {
  closeTopModal();
  await db.kvDel(CLE_FICHES);
});

test('a card is written, asked, graded, and asked again later', async () => {
  ouvrirFiches(UI);
  await expect.element(page.getByText('Aucune fiche pour l’instant.')).toBeVisible();
  // With no cards there is nothing due and nothing to share, so both buttons stay disabled even
  // after the store has been read.
  expect([button('Réviser').element(), button('Partager des fiches').element()]).toEqual([
    expect.objectContaining({ disabled: true }),
    expect.objectContaining({ disabled: true }),
  ]);
  await button('Nouvelle fiche').click();
  // Nothing is clicked before typing: opening the form focuses the question, and the refusal below
  // moves the focus to the answer, where "Lima" then lands.
  await userEvent.keyboard('Capitale du Pérou ?');
  await button('Enregistrer').click();
  await expect.element(page.getByText('La réponse est vide.')).toBeVisible();
  await userEvent.keyboard('Lima');
  await button('Enregistrer').click();
  await expect.element(page.getByText('À réviser maintenant')).toBeVisible();

  await button('Réviser').click();
  await expect.element(page.getByText('Fiche 1 sur 1')).toBeVisible();
  // The hidden list also holds "Lima" in its row. The last match is the answer on the review
  // stage, which follows the list.
  await expect.element(page.getByText('Lima').last()).not.toBeVisible();
  // Enter presses the button that shows the answer, since each card drawn for review focuses it.
  await userEvent.keyboard('{Enter}');
  const grades = ['À revoir', 'Difficile', 'Bien', 'Facile'].map(name => button(name).element().getAttribute('title'));
  expect(grades).toEqual(['10 min', '1 jour', '1 jour', '2 jours']);
  await button('Facile').click();
  await expect.element(page.getByText('Session terminée : 1 fiche(s) révisée(s).')).toBeVisible();
  // The session stays set after its end, so the head keeps its buttons disabled until the window
  // is opened anew.
  await expect.element(button('Nouvelle fiche')).toBeDisabled();
  expect((await lireFiches())[0]).toMatchObject({ question: 'Capitale du Pérou ?', reponse: 'Lima', derniereNote: 'facile' });
});

test('a full disk loses nothing: what was typed stays, and the card is asked again', async () => {
  await db.kvSet(CLE_FICHES, [card('Une ?')]);
  const { kvChange } = db;
  // Writes that go through `kvChange` now fail as on a full disk. The card above was stored with
  // `kvSet` beforehand.
  db.kvChange = () => Promise.reject(new DOMException('', 'QuotaExceededError'));
  try {
    const { close } = ouvrirFiches(UI);
    await button('Réviser').click();
    await button('Voir la réponse').click();
    await button('Bien').click();
    await expect.element(page.getByText('Enregistrement impossible.')).toBeVisible();
    await expect.element(button('Bien')).toBeEnabled();
    close();
    // Two blanks and 2500 letters: the blanks are trimmed before the cut, so the answer field
    // holds 2000 letters and not 1998.
    creerFicheDepuisMessage(UI, { text: `  ${'a'.repeat(2500)}` } as Message);
    await userEvent.keyboard('Pourquoi ?');
    await button('Enregistrer').click();
    await expect.element(page.getByRole('textbox', { name: 'Réponse' })).toHaveValue('a'.repeat(2000));
  } finally {
    // Restored even when an expectation fails, or the tests that follow could not write. The form
    // is still open, and the same press now succeeds with what it kept.
    db.kvChange = kvChange;
  }
  await button('Enregistrer').click();
  await expect.poll(async () => (await lireFiches()).length).toBe(2);
});

test('deleting one card after the other leaves the keyboard where it was', async () => {
  await db.kvSet(CLE_FICHES, [card('Une ?'), card('Deux ?', 1e9), card('Trois ?', 2e9)]);
  ouvrirFiches(UI);
  await page.getByRole('button', { name: 'Supprimer la fiche' }).first().click();
  await expect.poll(async () => (await lireFiches()).length).toBe(2);
  // The focus passes from the deleted row to the next one, so the Enter below deletes "Deux ?"
  // without the mouse.
  await expect.poll(() => document.activeElement?.closest('.fiche')?.textContent ?? '').toContain('Deux ?');
  await userEvent.keyboard('{Enter}');
  await expect.poll(async () => (await lireFiches()).map(({ question }) => question)).toEqual(['Trois ?']);
});

test('what another page deletes during a review is passed over', async () => {
  // One millisecond earlier puts "Une ?" ahead in the review, so the card deleted below is the one
  // on stage.
  const cards = [card('Une ?', -1), card('Deux ?')];
  await db.kvSet(CLE_FICHES, cards);
  ouvrirFiches(UI);
  await button('Réviser').click();
  // The window is not told and still shows its own copy. Grading it then fails, the total drops
  // from 2 to 1, and the next card is announced as 1 of 1.
  await supprimerFiche(cards[0]!.id);
  await button('Voir la réponse').click();
  await button('Bien').click();
  await expect.element(page.getByText('Fiche 1 sur 1')).toBeVisible();
  await button('Voir la réponse').click();
  await button('Bien').click();
  await expect.element(page.getByText('Session terminée : 1 fiche(s) révisée(s).')).toBeVisible();
  expect((await lireFiches()).map(({ question }) => question)).toEqual(['Deux ?']);
});
