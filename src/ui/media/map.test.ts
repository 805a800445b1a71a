/*
 * Checks the geometry of the maps as plain data and markup: which tiles cover a view, which zoom
 * is chosen and how large the circles are. One test builds real elements and hands each map over
 * to the next, as a live share does when it moves.
 */
import { expect, test } from 'vitest';
import { takeOver } from '../kit/dom.ts';
import { carteOsm, svgCarte, tilesOf, zoomCarte } from './map.ts';

const LARGE = { largeur: 320, hauteur: 220 };
const paths = (lat: number, lon: number, zoom: number) => tilesOf({ lat, lon, ...LARGE }, zoom).map(({ path }) => path);

test('the squares stand where the point needs them, around the world and never beyond its edge', () => {
  expect(tilesOf({ lat: 48.8566, lon: 2.3522, largeur: 64, hauteur: 64 }, 16)).toEqual([
    { path: '/16/33196/22546.png', left: -20, top: -31 },
  ]);
  const columns = paths(0, 179.9999, 17).map(path => path.split('/')[2]);
  // The point lies about 9 pixels from the edge of the world, so the view of 320 runs from the
  // last of 131,072 columns on into column 0.
  expect([...new Set(columns)]).toEqual(['131071', '0']);
  for (const lat of [90, 85.05, -85.05, -90]) {
    for (const path of paths(lat, 0, 3)) expect(Number(path.split(/[/.]/)[3])).toSatisfy((row: number) => row >= 0 && row < 8);
  }
  expect(paths(Number.NaN, 0, 11)).toEqual([]);
});

// Four times the uncertainty must fit: 14 m needs 56 m, and 64 pixels show about 50 m at zoom 17
// but 100 m at 16. For 5000 m none fits, and the widest, 11, is taken.
test.each([
  [14, 64, 16],
  [14, 320, 17],
  [null, 64, 16],
  [5000, 64, 11],
])('a point known to %s m is shown on %i pixels at zoom %i', (precision, width, zoom) =>
  expect(zoomCarte(48.8566, precision, width)).toBe(zoom),
);

test('a live point beats a few times where it has moved to, and is still while it stays', async () => {
  const points: Element[] = [];
  let shown: HTMLElement | null = null;
  for (const lon of [2, 2, 3]) {
    shown = takeOver(shown, carteOsm({ lat: 48, lon, actif: true }));
    const halos = shown.querySelectorAll('.map__halo');
    expect(halos).toHaveLength(1);
    points.push(halos[0]!);
  }
  expect([points[1] === points[0], points[2] === points[0]]).toEqual([true, false]);
});

test('the circle is as large as the uncertainty; a message without a position has no point', () => {
  const drawing = { ...LARGE, precision: 14, actif: true, fond: false, zoom: 17 };
  const drawn = svgCarte({ ...drawing, lat: 48.8566 });
  expect([...drawn.matchAll(/ r="([\d.]+)"/g)].map(([, r]) => r)).toEqual(['17.8', '8.0', '5.8']);
  expect(svgCarte({ ...drawing, fond: true, lat: 48.8566 })).toContain('50 m');
  expect(svgCarte({ ...drawing, lat: Number.NaN })).not.toMatch(/circle|NaN/);
});
