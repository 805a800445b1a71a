/*
 * Checks when a capsule is accepted, sealed or open, and how its remaining time is worded. Most
 * calls get `NOW` as their reference time, so the limits can be tested to the millisecond.
 * Acceptance and opening are separate questions: a capsule may be refused on arrival and still
 * count as open.
 */
import { expect, test } from 'vitest';
import { capsuleChange, capsuleFuture, capsuleOuverte, capsuleValide, libelleRestantCapsule, restantCapsule } from './capsule.ts';

const NOW = Date.UTC(2026, 10, 15);
const DAY = 86_400_000;

// A capsule opens at its very hour, not after it. Both 365 days past and 3650 days ahead are still
// accepted; one millisecond more is not.
test.each([
  [{ texte: ' Bravo ', openAt: NOW }, 'open'],
  [{ texte: 'Bravo', openAt: NOW + 1 }, 'sealed'],
  [{ texte: 'Bravo', openAt: NOW - 365 * DAY }, 'open'],
  [{ texte: 'Bravo', openAt: NOW + 3650 * DAY + 1 }, 'unreadable'],
  [{ texte: 'Bravo', openAt: String(NOW) }, 'unreadable'],
  [{ texte: ' ', openAt: NOW }, 'unreadable'],
  [{ texte: 'x'.repeat(2001), openAt: NOW }, 'unreadable'],
  [null, 'unreadable'],
])('%j is %s', (capsule, state) => {
  const valid = capsuleValide(capsule, NOW);
  expect([valid?.texte ?? null, capsuleOuverte(capsule, NOW)]).toEqual([
    state === 'unreadable' ? null : 'Bravo',
    state === 'open',
  ]);
});

test('what arrives a year after its opening is refused; what was opened stays open', () => {
  const old = { texte: 'Bravo', openAt: NOW - 400 * DAY };
  expect([capsuleValide(old, NOW), capsuleOuverte(old, NOW)]).toEqual([null, true]);
  expect(capsuleValide({ ...old, openAt: NOW - 365 * DAY - 1 }, NOW)).toBeNull();
});

test('a capsule is sealed for more than a minute', () => {
  const sealed = (delay: number) => capsuleFuture({ texte: ' Bravo', openAt: NOW + delay, more: 1 }, NOW);
  // The minute itself is not enough, 60,001 ms are. `more` disappears because the clean form is
  // built anew from the two known fields.
  expect([sealed(60_000), sealed(60_001)]).toEqual([null, { texte: 'Bravo', openAt: NOW + 60_001 }]);
});

test('a sealed capsule is drawn again when its time left reads otherwise, and as it opens', () => {
  const openAt = NOW + 2 * DAY;
  const labels: string[] = [];
  // Each step jumps to the moment `capsuleChange` names, until it returns null at the opening.
  // Labels without repeats show that no redraw is wasted. The first jump leaves 47 h less 1 ms,
  // hence "1 j 22 h".
  for (let now: number | null = NOW + 1; now !== null; now = capsuleChange({ openAt }, now)) {
    labels.push(libelleRestantCapsule(openAt - now));
  }
  expect(labels.length).toBe(new Set(labels).size);
  expect(labels.slice(0, 2)).toEqual(['1 j 23 h', '1 j 22 h']);
  expect(labels.slice(-3)).toEqual(['2 min', '1 min', '0 min']);
});

test('what has no opening time has no time left', () => {
  expect([restantCapsule({ openAt: NOW + 5 }, NOW), restantCapsule({ openAt: NOW - 5 }, NOW), restantCapsule(null)]).toEqual([
    5, 0, 0,
  ]);
});

// Minutes round up and may reach 60: 4 h less 20 s is 3 h and 60 min, written "4 h". From a day
// on, minutes are dropped.
test.each([
  [1, '1 min'],
  [60_001, '2 min'],
  [59.5 * 60_000, '60 min'],
  [3_600_000, '1 h'],
  [3 * 3_600_000 + 19 * 60_000 + 10_000, '3 h 20 min'],
  [4 * 3_600_000 - 20_000, '4 h'],
  [DAY - 30_000, '24 h'],
  [DAY, '1 j'],
  [2 * DAY + 3 * 3_600_000 + 59 * 60_000, '2 j 3 h'],
  [Number.NaN, '0 min'],
])('%d ms are %s', (ms, label) => expect(libelleRestantCapsule(ms)).toBe(label));
