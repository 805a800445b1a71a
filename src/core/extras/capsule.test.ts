import { expect, test } from 'vitest';
import { capsuleOuverte, capsuleValide, libelleRestantCapsule, restantCapsule } from './capsule.ts';

const NOW = Date.UTC(2026, 10, 15);
const DAY = 86_400_000;

test.each([
  [{ texte: ' Bravo ', openAt: NOW }, 'open'],
  [{ texte: 'Bravo', openAt: NOW + 1 }, 'sealed'],
  [{ texte: 'Bravo', openAt: NOW - 365 * DAY }, 'open'],
  [{ texte: 'Bravo', openAt: NOW - 365 * DAY - 1 }, 'unreadable'],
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

test('what has no opening time has no time left', () => {
  expect([restantCapsule({ openAt: NOW + 5 }, NOW), restantCapsule({ openAt: NOW - 5 }, NOW), restantCapsule(null)]).toEqual([
    5, 0, 0,
  ]);
});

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
