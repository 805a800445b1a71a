/*
 * Checks the texts for sizes, durations, times, days and ages against fixed examples. The clock
 * stands at half past midnight on 18 March 2026, local time, so that something minutes old can
 * already belong to yesterday. The language outlasts a test: whoever switches to English waits
 * until it is ready, and the cleanup goes back to French.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { languageReady, setLanguage } from '../../i18n/index.ts';
import { dayLabel, fmtBytes, fmtDuration, fmtListTime, fmtRelative, fmtTime, JOUR } from './dom.ts';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 18, 0, 30) });
});

afterEach(() => {
  vi.useRealTimers();
  setLanguage('fr');
});

const at = (day: number, hours: number, minutes: number) => new Date(2026, 2, day, hours, minutes).getTime();

// The unit is chosen before rounding, so one byte short of a Mo reads 1024 Ko. The decimal of Ko
// goes at 10240, while 10239 still rounds to 10.0.
test.each([
  [0, '0 o'],
  [1023, '1023 o'],
  [1024, '1.0 Ko'],
  [1280, '1.3 Ko'],
  [10239, '10.0 Ko'],
  [10240, '10 Ko'],
  [10752, '11 Ko'],
  [1_048_575, '1024 Ko'],
  [1_048_576, '1.0 Mo'],
  [1_073_741_824, '1.00 Go'],
  [5_000_000_000, '4.66 Go'],
  ['12', ''],
  [Number.POSITIVE_INFINITY, ''],
])('%s bytes read "%s"', (bytes, text) => {
  expect(fmtBytes(bytes)).toBe(text);
});

test.each([
  [59.4, '0:59'],
  [59.5, '1:00'],
  [2.5, '0:03'],
  [3600, '60:00'],
  [-5, '0:00'],
  [undefined, '0:00'],
  [Number.POSITIVE_INFINITY, '0:00'],
])('%s seconds read %s', (seconds, text) => {
  expect(fmtDuration(seconds)).toBe(text);
});

test('days are counted on the calendar, in the language of the interface', async () => {
  expect(dayLabel(at(18, 0, 10))).toBe('Aujourd’hui');
  expect(dayLabel(at(17, 23, 50))).toBe('Hier');
  expect(dayLabel(at(12, 12, 0))).toBe('jeudi 12 mars');
  // Little more than six times 24 hours ago, yet seven calendar days back, so the weekday gives
  // way to the date.
  expect(dayLabel(at(11, 23, 59))).toBe('11/03/2026');
  expect([at(18, 0, 10), at(17, 23, 50), at(12, 0, 0), at(11, 23, 59), 0].map(fmtListTime)).toEqual([
    '00:10',
    'mar.',
    'jeu.',
    '11/03',
    '',
  ]);
  setLanguage('en');
  await languageReady();
  expect(dayLabel(at(17, 23, 50))).toBe('Yesterday');
  expect([fmtTime(at(17, 14, 5)), fmtListTime(at(11, 0, 0))]).toEqual(['14:05', '11/03']);
  setLanguage('fr');
  expect(fmtTime(at(17, 14, 5))).toBe('14:05');
});

test('ages are counted in blocks of 24 hours', async () => {
  setLanguage('en');
  await languageReady();
  // A negative age, a time still to come, falls under the first limit and reads as now; 9,000,000
  // ms are 2.5 hours and are rounded down to 2.
  const ago = (ms: number) => fmtRelative(Date.now() - ms);
  expect([
    ago(-JOUR),
    ago(59_000),
    ago(9_000_000),
    ago(25 * 3_600_000),
    ago(7 * JOUR - 1),
    ago(7 * JOUR),
    fmtRelative(0),
  ]).toEqual(['now', 'now', '2 hours ago', 'yesterday', '6 days ago', '11/03/2026', '']);
});

test('a time outside the calendar does not stop a redraw', () => {
  // 1e20 ms lies beyond what `Date` can hold, so the day count is NaN, no comparison with it
  // holds, and `write` returns the empty text.
  expect([fmtTime(Number.NaN), dayLabel(1e20), fmtListTime(1e20), fmtRelative(-1e20)]).toEqual(['', '', '', '']);
});
