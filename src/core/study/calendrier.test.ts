/*
 * Checks the calendar functions of a student's week, from raw messages and revision cards to seven
 * sorted days. Small builders make messages, timetables and bare events around one fixed Monday
 * noon, which is passed in as the present so that results don't depend on the real clock. Some
 * tests feed the events of conversations on into the week or the counts, others start from bare
 * events to reach the limits.
 */
import { expect, test } from 'vitest';
import { inParis } from '../../../tests/support/time-zone.ts';
import {
  CALENDRIER_EVENEMENTS_MAX,
  compterParType,
  evenementsDuFil,
  evenementsFiches,
  fusionner,
  prochainEvenement,
  semaine,
} from './calendrier.ts';

// Awaited before any date is built, since `at` reads the local zone and the last test needs one
// whose clocks change on 29 March and 25 October 2026.
await inParis();

/**
 * Months count from 1 here, and a day past the end of the month runs on: `at(40)` is 10 December.
 */
const at = (day: number, hour = 0, minute = 0, month = 11) => new Date(2026, month - 1, day, hour, minute).getTime();
/** A Monday. */
const noon = () => at(16, 12);
/**
 * `fields` replaces whole properties, so a given `echeance` drops the default title with the rest,
 * and the title must then come from `text`.
 */
const deadline = (quand: unknown, fields = {}) => ({
  ...{ id: 'e', kind: 'echeance', text: 'Partiel', echeance: { titre: ' Analyse ', quand, details: 'p. 4', rappel: false } },
  ...fields,
});
const timetable = (...entrees: object[]) => ({
  ...{ id: 'p', kind: 'planning', senderId: 'ana' },
  planning: { titre: 'Semestre', entrees: entrees.map(entree => ({ fin: '23:00', matiere: 'Droit', lieu: '', ...entree })) },
});
const event = (type: string, quand: number, titre = type) => ({ type, quand, titre });
const titles = (events: readonly { titre: string }[]) => events.map(({ titre }) => titre);

test('a conversation gives what is ahead: deadlines, homework and the next lessons', () => {
  const damaged = Object.defineProperty({}, 'kind', {
    get() {
      throw new Error('damaged');
    },
  });
  const devoir = { titre: 'x'.repeat(400), consigne: 'y'.repeat(3000), echeance: at(17) };
  // Dropped are the deadline one millisecond past, the deleted one and the one without a readable
  // date; one at exactly noon stays.
  const messages = [
    ...[null, damaged, deadline(noon() - 1), deadline(noon(), { deleted: true }), deadline('bientôt')],
    ...[deadline(noon()), deadline(String(at(40)), { echeance: { quand: at(40) }, text: ' Oral ' })],
    deadline(0, { echeance: { quand: at(40) }, text: ' ' }),
    { id: 'd', kind: 'devoir', devoir },
    timetable({ jour: 0, debut: '12:01', lieu: 'A1' }, { jour: 0, debut: '11:59' }),
  ];
  const common = { chatId: 'c', messageId: 'e' };
  const lesson = { type: 'creneau', titre: 'Droit', chatId: 'c', messageId: 'p', fin: '23:00' };
  // These come out by source, not by date: every author has one event a day here, so taking turns
  // changes nothing.
  const events = evenementsDuFil(' c ', messages, noon());
  expect(events).toEqual([
    { type: 'echeance', quand: noon(), titre: 'Analyse', details: 'p. 4', ...common },
    { type: 'echeance', quand: at(40), titre: 'Oral', ...common },
    { ...common, type: 'devoir', quand: at(17), titre: 'x'.repeat(300), details: 'y'.repeat(2000), messageId: 'd' },
    { ...lesson, quand: at(23, 11, 59), debut: '11:59' },
    { ...lesson, quand: at(16, 12, 1), debut: '12:01', lieu: 'A1' },
  ]);
  expect(compterParType([...events, { type: 'x' }])).toEqual({ echeance: 2, devoir: 1, creneau: 2, fiche: 0 });
  expect([evenementsDuFil(' ', messages), evenementsDuFil('c', 5), evenementsDuFil('c', messages, Number.NaN)]).toEqual([
    ...[[], [], []],
  ]);
});

test('the twenty cards that come next are there, an overdue one at this moment', () => {
  // A higher number is due sooner: card 24 fell due 14 seconds before noon, card 5 falls due 5
  // seconds after. Sorted and cut to twenty, 24 down to 5 remain.
  const card = (n: number) => ({
    ...{ id: `f${n}`, question: `Carte ${n}`, reponse: 'oui', creee: 1, dueAt: noon() + (10 - n) * 1000 },
    ...{ intervalle: 0, repetitions: 0, facilite: 2.5, derniereNote: null },
  });
  const events = evenementsFiches([null, ...Array.from({ length: 25 }, (_, n) => card(n))], noon());
  expect([events.length, events[0], events[19]]).toEqual([
    ...[20, event('fiche', noon(), 'Carte 24')],
    event('fiche', noon() + 5000, 'Carte 5'),
  ]);
  expect(evenementsFiches('x')).toEqual([]);
});

test('events stand in the same order on every device', () => {
  const now = noon();
  const events = ['fiche', 'creneau', 'devoir'].map(type => event(type, now));
  // At one instant the type decides, then the title, with "Zoo" before "art" where a dictionary
  // would have it the other way round.
  const inOrder = [event('echeance', now, 'Zoo'), event('echeance', now, 'art'), ...events.toReversed()];
  expect(titles(fusionner([...events, event('echeance', now, 'art'), event('x', 1), event('echeance', now, 'Zoo')]))).toEqual(
    titles(inOrder),
  );
  expect(prochainEvenement([...events, event('echeance', now - 1)], now)?.titre).toBe('devoir');
  expect([prochainEvenement([], now), prochainEvenement(events, now + 1), prochainEvenement(events, 'x')]).toEqual([
    ...[null, null, null],
  ]);
  const many = Array.from({ length: 250 }, (_, n) => event('fiche', now + 250 - n));
  expect(fusionner(many).at(-1)!.quand).toBe(now + CALENDRIER_EVENEMENTS_MAX);
});

test('a week has seven days, and no lesson hides a deadline', () => {
  // Each of the first two days gets 350 lessons. Tuesday's deadline makes 351, and 199 lessons
  // stay beside it.
  const lessons = Array.from({ length: 700 }, (_, n) => event('creneau', at(16 + (n % 2), 8) + n, 'Cours'));
  const events = [
    ...lessons,
    event('echeance', at(17, 18)),
    event('devoir', at(22, 23, 59)),
    event('devoir', at(23)),
    event('x', 1),
  ];
  // Sunday's deadline lies before the first day and the one at midnight on the 23rd after the
  // last, so neither finds a day.
  const days = semaine([event('echeance', at(15, 23)), ...events], { maintenant: noon() });
  expect(days.map(({ jour }) => jour)).toEqual([16, 17, 18, 19, 20, 21, 22].map(day => at(day)));
  expect(days.map(({ evenements }) => evenements.length)).toEqual([200, 200, 0, 0, 0, 0, 1]);
  expect(days[1]!.evenements.at(-1)!.type).toBe('echeance');
  expect(semaine(null, { debut: at(20, 5), maintenant: noon() })[0]!.jour).toBe(at(20));
});

test('nobody empties a day of what somebody else has announced, in whatever conversations', () => {
  const exam = (senderId: string) =>
    deadline(at(17, 10), { id: senderId, senderId, echeance: { titre: senderId, quand: at(17, 10) } });
  const flood = (chat: string, kind: string) =>
    Array.from({ length: 200 }, (_, n) => {
      // One payload serves both kinds, as homework is dated by `echeance` and a deadline by
      // `quand`.
      const payload = { titre: `Spam ${chat}`, quand: at(17, 0, 1), echeance: at(17, 0, 1) };
      return { id: `${chat}${n}`, kind, senderId: 'eve', text: '', echeance: payload, devoir: payload };
    });
  const chats = ['a', 'b', 'c', 'd', 'e', 'f'].map((chat, n) => [
    ...flood(chat, n % 2 ? 'devoir' : 'echeance'),
    exam(`teacher ${chat}`),
  ]);
  // Fifty of eve's 200 pass the limit for one author and day, plus the teacher's one.
  const alone = titles(evenementsDuFil('a', chats[0], noon()));
  expect([alone.length, alone.includes('teacher a')]).toEqual([51, true]);
  const events = chats.flatMap((messages, n) => evenementsDuFil(`chat ${n}`, messages, noon()));
  // Six conversations bring 306 events for Tuesday. Deadlines and homework rank alike when a day
  // is cut, so each conversation gets about 33 places, and each exam is among the first two of its
  // own.
  const { evenements } = semaine(events, { maintenant: noon() })[1]!;
  expect([evenements.length, titles(evenements).filter(titre => titre.startsWith('teacher')).length]).toEqual([200, 6]);
});

test.each([
  ['March', 28, 3],
  ['October', 24, 10],
])('when the clocks change in %s, days begin at midnight, and lessons keep their hour', (_, day, month) => {
  const maintenant = at(day, 23, 30, month);
  const week = timetable(...Array.from({ length: 7 }, (_, jour) => ({ jour, debut: '00:30' })));
  const days = semaine(evenementsDuFil('c', [week], maintenant), { maintenant });
  // At 23:30 the first day's lesson is over and its next one is a week off, so that day is empty.
  // Two midnights across the change lie 47 or 49 hours apart, which must still round to two days.
  const expected = Array.from({ length: 7 }, (_, n) => [at(day + n, 0, 0, month), n ? [at(day + n, 0, 30, month)] : []]);
  expect(days.map(({ jour, evenements }) => [jour, evenements.map(({ quand }) => quand)])).toEqual(expected);
});
