/*
 * Opens the week on a simulated conversation and reads the result from the page. Messages come in
 * through say and cards through ajouterFiche, both before the window opens, since it keeps what it
 * found at opening. The reading ends some time after the window is there, so the tests poll for
 * what depends on it.
 */
import { expect, test } from 'vitest';
import { conversationScreen } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { Message } from '../../core/store/types.ts';
import { ajouterFiche, viderFiches } from '../../core/study/fiches.ts';
import { $, $$ } from '../kit/dom.ts';
import { ouvrirCalendrier } from './calendrier.ts';

const { ui, say } = conversationScreen();

const HOUR = 3_600_000;
/**
 * One list of titles for each day, in page order, so index 0 is today.
 */
const days = () => $$('.agenda__day').map(day => $$('.agenda__event strong', day).map(({ textContent }) => textContent));
const next = () => $('.agenda__next')!.textContent;
const filter = (type: string) => $<HTMLButtonElement>(`.agenda__filters [data-type=${type}]`)!.click();
const isEmpty = () => !$('.agenda__empty')!.hidden;
const echeance = (titre: string, quand: number) => ({ titre, quand, details: '', rappel: true });

test('nothing is said to be missing before everything has been read', async () => {
  ouvrirCalendrier(ui);
  // The seven days are drawn at once, but the note that the week is empty must wait for the
  // reading.
  expect([days(), isEmpty(), next()]).toEqual([Array(7).fill([]), false, 'Aucun événement à venir.']);
  await eventually(() => expect(isEmpty()).toBe(true));
  const { close } = ouvrirCalendrier(ui);
  const closed = $$('.agenda').at(-1)!;
  close();
  // Gives the reading time to end after the window has closed; its result must then change
  // nothing.
  await new Promise(resolve => setTimeout(resolve, 100));
  expect($<HTMLElement>('.agenda__empty', closed)!.hidden).toBe(true);
});

test('the filter decides what the days show, and nothing else; a card leads to the cards', async () => {
  const now = Date.now();
  // 500 hours are almost 21 days, so this deadline lies outside the week and the filter for
  // deadlines finds no line.
  say({ kind: 'echeance', echeance: echeance('Bac', now + 500 * HOUR) });
  // 9e15 is beyond 8.64e15, the latest time a Date can hold, and must not keep the rest from being
  // shown.
  say({ kind: 'echeance', echeance: echeance('Jamais', 9e15) });
  await ajouterFiche({ question: 'Capitale ?', reponse: 'Oslo' }, now - HOUR);
  ouvrirCalendrier(ui);
  await eventually(() => expect(days()[0]).toEqual(['Capitale ?']));
  expect(next()).toMatch(/^Prochain\s: Capitale \? — Aujourd’hui · \d\d:\d\d/);
  expect($('.agenda .chip')!.textContent).toBe('1 fiche(s) à réviser');
  filter('echeance');
  // The days are empty under this filter, yet the next event is still the card: that line ignores
  // the filter.
  expect([days().flat(), isEmpty(), next().includes('Capitale')]).toEqual([[], true, true]);
  filter('fiche');
  expect([days().flat().length, isEmpty()]).toEqual([1, false]);
  $<HTMLButtonElement>('.agenda__event')!.click();
  await eventually(() => expect($$('.modal').map(({ ariaLabel }) => ariaLabel)).toEqual(['Fiches de révision']));
  await viderFiches();
});

test('whatever a hostile member publishes, the exam is in the week and can be opened', async () => {
  // 40 classes over 7 days give days 0 to 4 six each and days 5 and 6 five each. With 200
  // timetables that makes 8,000 classes a week.
  const entrees = (n: number) =>
    Array.from({ length: 40 }, (_, at) => ({
      ...{ jour: at % 7, debut: '00:00', fin: '23:59', lieu: 'x'.repeat(80) },
      matiere: `${n} ${at} `.padEnd(80, 'x'),
    }));
  for (let n = 0; n < 200; n++) say({ kind: 'planning', planning: { titre: 'Plein', entrees: entrees(n) } } as Partial<Message>);
  const exam = say({ kind: 'echeance', echeance: echeance('x'.repeat(160), Date.now() + 20 * HOUR) });
  ouvrirCalendrier(ui);
  await eventually(() => expect($('.agenda__event[data-type=echeance]')).not.toBeNull());
  // At most 200 lines for each of the seven days, 1,400 in all, and the exam must be among them.
  expect($$('.agenda__event').length).toBeLessThanOrEqual(7 * 200);
  $<HTMLButtonElement>('.agenda__event[data-type=echeance]')!.click();
  await eventually(() => expect($('.agenda')).toBeNull());
  expect($(`[data-msg="${exam.id}"]`)).not.toBeNull();
});
