/*
 * Tests the timetables of a conversation: their bubbles, the window that shows the week, and the
 * form that publishes one. Messages come from a simulated conversation, and one test also puts a
 * message in the real database to see it joined with those in memory. The last test fills in the
 * form by setting field values directly and checks what reaches a spy in place of the sending
 * method. Toasts are emptied before each test, because some expectations count them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { nameDated } from '../../core/store/dated.ts';
import type { Message } from '../../core/store/types.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { $, $$ } from '../kit/dom.ts';
import { ouvrirPlanningModal } from './planning.ts';

const { app, ui, say, draw } = conversationScreen();
/**
 * A complete lesson on day 0, which is shown as Monday, with no room. Tests override only the
 * fields they are about.
 */
const lesson = (fields = {}) => ({ jour: 0, debut: '08:00', fin: '09:00', matiere: 'Maths', lieu: '', ...fields });
const timetable = (titre: string, ...entrees: object[]) =>
  ({ kind: 'planning', text: titre, planning: { titre, entrees } }) as Partial<Message>;
/** The texts of an element, part by part. */
const parts = (element: Element) => Array.from(element.children, ({ textContent }) => textContent);
const toasts = () => $$('.toast').map(toast => toast.textContent);

beforeEach(() => $('#toasts')!.replaceChildren());

test('every timetable of a conversation shows the beginning of the same week, under its own title', () => {
  say(timetable('Semestre 1', lesson({ lieu: 'B12' }), lesson({ jour: 4, matiere: 'Chimie' })));
  say(timetable('Options', lesson({ lieu: 'C3' }), lesson({ jour: 1, debut: '10:00', fin: '12:00', matiere: 'Latin' })));
  // A timetable without readable content must show its title and the fault, and add nothing to the
  // week of the others.
  say({ ...timetable('Faux'), planning: null });
  draw();
  // Four lessons were published but three are counted: the Monday maths lesson appears in both
  // timetables with different rooms and is shown once, with room B12 from the first.
  const week = ['3 créneau(x)', 'Lundi 08:00–09:00 · Maths · B12', 'Mardi 10:00–12:00 · Latin', 'Vendredi 08:00–09:00 · Chimie'];
  expect($$('.planning').map(parts)).toEqual([
    ['Semestre 1', ...week, 'Voir la semaine'],
    ['Options', ...week, 'Voir la semaine'],
    ['Faux', 'Créneau invalide.'],
  ]);
});

test('the week holds what only the disk still knows, and says that it is empty when all has been read', async () => {
  ouvrirPlanningModal(ui, 'dm');
  // While the disk is still being read the window must not claim that the week is empty. It says
  // so only afterwards.
  expect($('.week')!.textContent).not.toContain('Aucun créneau publié.');
  await eventually(() => expect($('.week')!.textContent).toContain('Aucun créneau publié.'));
  $('.modal__foot button')!.click();

  const old = { id: 'm_old', chatId: 'dm', senderId: BEN, ts: 1, ...timetable('Septembre', lesson()) } as Message;
  await nameDated([old]);
  // This message is on the disk but not in the app's memory, while the one set below is in memory
  // only. The week has to show both.
  await db.put(STORES.MESSAGES, old);
  app.messages.set('dm', [{ ...old, id: 'm_new', senderId: ME, ts: 2, ...timetable('Mien', lesson({ jour: 6 })) } as Message]);
  ouvrirPlanningModal(ui, 'dm');
  // Ben's lesson is on day 0 and the user's own on day 6, so these two stay apart although their
  // times and subject are equal.
  await eventually(() =>
    expect($$('.lesson').map(parts)).toEqual([
      ['08:00–09:00', 'Maths', 'Par Ben'],
      ['08:00–09:00', 'Maths', `Par ${ME}`],
    ]),
  );
  expect($('.lesson.is-own')!.textContent).toContain(ME);
  // The database is shared with the other tests, which must not find this message.
  await db.del(STORES.MESSAGES, old.id);
});

test('rows without a subject are not published, a new one takes the day of the last, and a wrong one refuses all', async () => {
  const send = vi.spyOn(app, 'envoyerPlanning').mockResolvedValue({} as Message);
  ouvrirPlanningModal(ui, 'dm');
  // Queries the page on each call, so that a row added later is included.
  const fields = (name: string) => $$<HTMLInputElement>(`.lesson-row [name="${name}"]`);
  const publish = () => $('.modal .btn--primary')!.click();
  $<HTMLInputElement>('.dialog-form > input')!.value = 'Semestre 1';
  publish();
  // The one row has no subject, so there is no lesson left to publish and the form refuses.
  expect(toasts()).toEqual(['Créneau invalide.']);
  fields('jour')[0]!.value = '3';
  $('.row-list__add')!.click();
  expect(fields('jour').map(({ value }) => value)).toEqual(['3', '3']);
  fields('matiere')[1]!.value = ' Latin ';
  // The row starts at 08:00, so an end at 07:00 is wrong. The first row is ignored for its missing
  // subject, but this one has a subject and makes the form refuse.
  fields('fin')[1]!.value = '07:00';
  publish();
  // A second toast has come and nothing has been sent.
  expect([toasts().length, send.mock.calls]).toEqual([2, []]);
  fields('fin')[1]!.value = '09:30';
  publish();
  await eventually(() => expect($('.modal')).toBe(null));
  // Only the second row is sent, with its subject trimmed and with day 3 taken over from the row
  // before it.
  const entrees = [lesson({ jour: 3, fin: '09:30', matiere: 'Latin' })];
  expect(send.mock.calls).toEqual([['dm', { titre: 'Semestre 1', entrees }]]);
});
