/*
 * Checks drawings at three levels: one stroke from outside, a history of strokes, and what reaches
 * the surface. No real canvas is needed, because a surface may lack operations; plain objects that
 * note their calls take its place. The expected coordinates follow from shares of a frame of 360
 * by 480.
 */
import { expect, test } from 'vitest';
import {
  ajouterTrait,
  type Cible,
  compterPoints,
  dessinerTrait,
  rejouerTraits,
  retirerDernierTrait,
  TABLEAU_TRAITS_MAX,
  type Trait,
  toileVide,
  traitValide,
} from './tableau.ts';

const dot = (x = 0): Trait => ({ couleur: '#16a34a', epaisseur: 4, points: [{ x, y: 1 }] });
const line = (length: number) => Array.from({ length }, () => ({ x: 0.5, y: 0.5 }));

test.each<[string, object | null, boolean]>([
  ['a colour written otherwise', { couleur: ' #16A34A ' }, true],
  ['4,000 points', { points: line(4000) }, true],
  ['4,001 points', { points: line(4001) }, false],
  ['no point', { points: [] }, false],
  ['a foreign colour', { couleur: '#000000' }, false],
  ['a foreign width', { epaisseur: 3 }, false],
  ['a width as text', { epaisseur: '4' }, false],
  ['one point beyond the edge', { points: [...line(2), { x: 1.0001, y: 0 }] }, false],
  ['a coordinate that is no number', { points: [{ x: Number.NaN, y: 0 }] }, false],
  ['a point as a list', { points: [[0, 1]] }, false],
  ['nothing', null, false],
])('a stroke is taken whole or not at all: %s', (_name, change, isTaken) => {
  // Null is passed on as it is; other changes are laid over a valid dot, whose `surplus` must not
  // survive.
  const trait = traitValide(change && { ...dot(), surplus: 1, ...change });
  expect(trait && [Object.keys(trait), trait.couleur]).toEqual(isTaken ? [['couleur', 'epaisseur', 'points'], '#16a34a'] : null);
});

test('a history keeps the newest 2,000 strokes, and what changes it leaves the old one alone', () => {
  // Each dot has an x of its own, so the checks below can tell which stroke was dropped.
  const full = Array.from({ length: TABLEAU_TRAITS_MAX }, (_, n) => dot(n / TABLEAU_TRAITS_MAX));
  const next = ajouterTrait(full, dot(1));
  expect([next.length, next[0], next.at(-1)]).toEqual([TABLEAU_TRAITS_MAX, full[1], dot(1)]);
  expect(ajouterTrait(full, { ...dot(), epaisseur: 5 })).toEqual(full);
  expect(retirerDernierTrait(next)).toEqual(full.slice(1));
  // A stroke without points is not valid, so a history of nothing else counts as an empty canvas.
  expect([compterPoints(full), toileVide(full), toileVide([{ ...dot(), points: [] }]), retirerDernierTrait([])]).toEqual([
    2000,
    false,
    true,
    [],
  ]);
});

test('a stroke is drawn at the size of its frame, with what the surface can do', () => {
  const calls: unknown[] = [];
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void calls.push([name, ...values]);
  const drawn = (cible: Cible, trait: object, width = 360) => {
    calls.length = 0;
    dessinerTrait(cible, trait, width, 480);
    // A copy, because the next drawing empties the shared list.
    return [...calls];
  };
  // Without `arc` and `fill` a dot falls back to a square; `beginPath` is lacking too and is
  // skipped silently.
  const pen = { moveTo: note('move'), lineTo: note('line'), stroke: note('stroke'), strokeRect: note('square') };
  const points = [
    { x: 0, y: 0 },
    { x: 0.5, y: 1 },
    { x: 1, y: 0.5 },
  ];
  expect(drawn(pen, { ...dot(), points })).toEqual([['move', 0, 0], ['line', 180, 480], ['line', 360, 240], ['stroke']]);
  // The centre is 0.5 * 360 = 180 and 1 * 480 = 480; half the width of 2 is taken off both for the
  // corner.
  expect(drawn(pen, { ...dot(0.5), epaisseur: 2 })).toEqual([['square', 179, 479, 2, 2]]);
  expect(drawn({ ...pen, arc: note('arc'), fill: note('fill') }, dot(0.5))).toEqual([
    ['arc', 180, 480, 2, 0, 2 * Math.PI],
    ['fill'],
  ]);
  expect([drawn(pen, dot(), 0), drawn({}, dot())]).toEqual([[], []]);

  calls.length = 0;
  rejouerTraits({ ...pen, fillRect: note('ground') }, [dot(), { ...dot(), couleur: 'red' } as never, dot()], 360, 480);
  // The red stroke is skipped without stopping the replay, so the ground is followed by two
  // squares.
  expect(calls.map(([name]: any) => name)).toEqual(['ground', 'square', 'square']);
});
