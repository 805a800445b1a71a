import { expect, test } from 'vitest';
import { libelleEcheance } from './echeance.ts';

const NOW = new Date(2026, 10, 15, 12).getTime();

test.each([
  [new Date(2026, 10, 15, 18, 5), "aujourd'hui · dim. 15 nov. · 18:05", false],
  [new Date(NOW - 1), "aujourd'hui · dim. 15 nov. · 11:59", true],
  [new Date(2026, 10, 16, 8), 'demain · lun. 16 nov. · 08:00', false],
  [new Date(2026, 10, 14, 8), 'passée · sam. 14 nov. · 08:00', true],
  [new Date(2026, 10, 18, 8), 'mer. 18 nov. · 08:00', false],
  [9e15, '', false],
  [0, '', false],
  ['bientôt', '', false],
])('what is due at %s reads %j', (quand, texte, passee) => {
  expect(libelleEcheance(quand instanceof Date ? quand.getTime() : quand, NOW)).toMatchObject({ texte, passee });
});
