/*
 * Checks the path of a position from unknown input to clean values, to words and map links, and
 * back from pasted text. The live share is tested with times passed in, so no result hangs on the
 * clock.
 */
import { expect, test } from 'vitest';
import {
  analyserPosition,
  lienCarte,
  lienGoogleMaps,
  liveValide,
  minutesRestantes,
  positionValide,
  precisionTexte,
  restantLive,
} from './position.ts';

// Number would turn null, an empty text and an empty array into 0, a real place in the sea, so
// they must be refused before that. The label is trimmed first and cut to 80 afterwards.
test.each<[unknown, unknown]>([
  [
    { lat: 90, lon: -180 },
    { lat: 90, lon: -180, label: '', precision: null },
  ],
  [
    { lat: '48.8566', lon: '2.3522', precision: 0, more: 1 },
    { lat: 48.8566, lon: 2.3522, label: '', precision: 0 },
  ],
  [
    { lat: 0, lon: 0, label: `  ${'é'.repeat(99)}`, precision: 250_000 },
    { lat: 0, lon: 0, label: 'é'.repeat(80), precision: 1e5 },
  ],
  [{ lat: 90.000001, lon: 0 }, null],
  [{ lat: null, lon: null }, null],
  [{ lat: '', lon: [] }, null],
  [{ lat: '0x10', lon: 'Infinity' }, null],
  [[1, 2], null],
  ['48, 2', null],
])('of %j the position is %j', (given, expected) => expect(positionValide(given)).toEqual(expected));

// The unit is chosen before rounding: 999.9 stays in metres and reads 1000 m, while 9960 becomes
// 9.96 km and rounds to 10.
test.each([
  [null, ''],
  [-1, ''],
  [14, '± 14 m'],
  [99.5, '± 100 m'],
  [124, '± 120 m'],
  [999.9, '± 1000 m'],
  [1000, '± 1 km'],
  [1250, '± 1,3 km'],
  [9960, '± 10 km'],
  [12_400, '± 12 km'],
])('an uncertainty of %s m reads "%s"', (metres, words) => expect(precisionTexte(metres)).toBe(words));

const PARIS = { lat: 48.8566, lon: 2.3522 };
// In "48,85,2,35" the first and last commas are read as decimal marks and the middle one as the
// separator. The latitude 91.5 after the @ fits a form but not the globe, so the search goes on to
// the !3d pair.
test.each([
  ['48.8566, 2.3522', PARIS],
  ['48,8566 2,3522', PARIS],
  [' 48.8566\t2.3522 ', PARIS],
  ['48,85,2,35', { lat: 48.85, lon: 2.35 }],
  [lienCarte(PARIS), PARIS],
  [lienCarte(PARIS).replace('&', '&amp;'), PARIS],
  [lienGoogleMaps(PARIS), PARIS],
  ['Voir https://www.google.com/maps/place/X/@91.5,2.3,17z/data=!3d48.8566!4d2.3522', PARIS],
  ['https://www.openstreetmap.org/#map=12/48.8566/2.3522', PARIS],
  ['1234.5, 2', null],
  ['91, 10', null],
  ['48.8566', null],
  ['', null],
])('"%s" names the place %j', (text, place) => expect(analyserPosition(text)).toEqual(place));

test('a share runs until its end, unless it was stopped', () => {
  expect(liveValide({ until: 'x' })).toBeNull();
  const live = liveValide({ until: 100_000, id: 'l'.repeat(50) })!;
  expect(live).toEqual({ id: 'l'.repeat(40), until: 100_000, actif: true, maj: 0 });
  // Minutes are rounded up: 61 seconds left read 2, 60 read 1, and the end itself reads 0.
  expect([minutesRestantes(live, 39_000), minutesRestantes(live, 40_000), minutesRestantes(live, 100_000)]).toEqual([2, 1, 0]);
  expect(restantLive({ ...live, actif: false }, 0)).toBe(0);
});
