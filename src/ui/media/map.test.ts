import { expect, test } from 'vitest';
import { svgCarte, tilesOf, zoomCarte } from './map.ts';

const LARGE = { largeur: 320, hauteur: 220 };
const paths = (lat: number, lon: number, zoom: number) => tilesOf({ lat, lon, ...LARGE }, zoom).map(({ path }) => path);

test('the squares stand where the point needs them, around the world and never beyond its edge', () => {
  expect(tilesOf({ lat: 48.8566, lon: 2.3522, largeur: 64, hauteur: 64 }, 16)).toEqual([
    { path: '/16/33196/22546.png', left: -20, top: -31 },
  ]);
  const columns = paths(0, 179.9999, 17).map(path => path.split('/')[2]);
  expect([...new Set(columns)]).toEqual(['131071', '0']);
  for (const lat of [90, 85.05, -85.05, -90]) {
    for (const path of paths(lat, 0, 3)) expect(Number(path.split(/[/.]/)[3])).toSatisfy((row: number) => row >= 0 && row < 8);
  }
  expect(paths(Number.NaN, 0, 11)).toEqual([]);
});

test.each([
  [14, 64, 16],
  [14, 320, 17],
  [null, 64, 16],
  [5000, 64, 11],
])('a point known to %s m is shown on %i pixels at zoom %i', (precision, width, zoom) =>
  expect(zoomCarte(48.8566, precision, width)).toBe(zoom),
);

test('the circle is as large as the uncertainty; a message without a position has no point', () => {
  const drawing = { ...LARGE, precision: 14, actif: true, fond: true, zoom: 17 };
  const drawn = svgCarte({ ...drawing, lat: 48.8566 });
  expect([...drawn.matchAll(/ r="([\d.]+)"/g)].map(([, r]) => r)).toEqual(['17.8', '8.0', '5.8']);
  expect(drawn).toContain('50 m');
  expect(svgCarte({ ...drawing, lat: Number.NaN })).not.toMatch(/circle|NaN/);
});
