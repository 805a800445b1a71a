/** Maps: tiles of OpenStreetMap around a point, over a drawn map that shows wherever they are missing. */
import { t } from '../../i18n/index.ts';
import { el, setChildren } from '../kit/dom.ts';

/** The side of a tile, in pixels. */
export const TUILE = 256;
const TILE_SERVICE = 'https://tile.openstreetmap.org';
const CREDIT = 'https://www.openstreetmap.org/copyright';
const ZOOM_MIN = 3;
const ZOOM_MAX = 19;
/** What the map chooses by itself, closest first. */
const AUTOMATIC = [17, 16, 15, 14, 13, 12, 11];
/** Metres, for a point whose uncertainty is unknown. */
const ASSUMED = 20;
const ASSUMED_CIRCLE = 40;
const BAR_METRES = 50;

export interface MapOptions {
  lat: number;
  lon: number;
  largeur?: number;
  hauteur?: number;
  precision?: number | null;
  /** The point belongs to a running live share. */
  actif?: boolean;
  zoom?: number | null;
  /** Adds the buttons that change the zoom. */
  commandes?: boolean;
}

export const metresParPixel = (lat: number, zoom: number): number => (156543.03392 * Math.cos((lat * Math.PI) / 180)) / 2 ** zoom;

/** The closest zoom at which the uncertainty of the point still fits into the map. */
export function zoomCarte(lat: number, precision: number | null | undefined, largeur: number): number {
  const span = 4 * ((precision ?? 0) > 0 ? precision! : ASSUMED);
  return AUTOMATIC.find(zoom => largeur * metresParPixel(lat, zoom) >= span) ?? AUTOMATIC.at(-1)!;
}

/** Where a point lies on the map of the whole world. */
export function pixelsMonde(lat: number, lon: number, zoom: number): { x: number; y: number } {
  const [world, phi] = [2 ** zoom * TUILE, (lat * Math.PI) / 180];
  return {
    x: ((lon + 180) / 360) * world,
    y: ((1 - Math.log(Math.tan(phi) + 1 / Math.cos(phi)) / Math.PI) / 2) * world,
  };
}

export interface Tile {
  path: string;
  left: number;
  top: number;
}

/** The tiles that cover a map: around the world from east to west, never beyond its poles. */
export function tilesOf(
  { lat, lon, largeur, hauteur }: Required<Pick<MapOptions, 'lat' | 'lon' | 'largeur' | 'hauteur'>>,
  zoom: number,
) {
  const tiles: Tile[] = [];
  const count = 2 ** zoom;
  const centre = pixelsMonde(lat, lon, zoom);
  const [left, top] = [centre.x - largeur / 2, centre.y - hauteur / 2];
  const lastRow = Math.min(count - 1, Math.floor((top + hauteur - 1) / TUILE));
  for (let row = Math.max(0, Math.floor(top / TUILE)); row <= lastRow; row++) {
    for (let column = Math.floor(left / TUILE); column <= Math.floor((left + largeur - 1) / TUILE); column++) {
      const x = ((column % count) + count) % count;
      tiles.push({
        path: `/${zoom}/${x}/${row}.png`,
        left: Math.round(column * TUILE - left),
        top: Math.round(row * TUILE - top),
      });
    }
  }
  return tiles;
}

type Drawing = Required<Pick<MapOptions, 'largeur' | 'hauteur' | 'actif'>> & {
  precision: number | null;
  /** With the drawn map, and not the point alone. */
  fond: boolean;
  zoom: number;
  lat: number;
};

/** The drawn map or the point over the tiles, as markup; the halo only over them. Without a latitude there is no point. */
export function svgCarte({ largeur: w, hauteur: h, precision, actif, fond, zoom, lat }: Drawing): string {
  const scale = 1 / metresParPixel(lat, zoom);
  const [x, y] = [w / 2, h / 2];
  const radius = Math.max(4, Math.min(4 * w, ((precision ?? 0) > 0 ? precision! : ASSUMED_CIRCLE) * scale));
  const point = Math.max(2.5, Math.min(w / 55, 0.55 * radius));
  const halo = Math.max(5, 0.45 * Math.min(radius, w / 2));
  const bar = Math.max(8, Math.round(BAR_METRES * scale));
  const circle = (name: string, r: number) => `<circle class="map__${name}" cx="${x}" cy="${y}" r="${r.toFixed(1)}"/>`;
  const road = (...at: number[]) => {
    const [x1, y1, x2, y2] = at.map(value => value.toFixed(1));
    return `<line class="map__road" x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}"/>`;
  };
  const isPlaced = Number.isFinite(scale);
  const parts = [
    fond && `<rect class="map__ground" width="${w}" height="${h}" rx="10"/>`,
    fond && road(-8, 0.32 * h, w + 8, 0.26 * h),
    fond && road(-8, 0.74 * h, w + 8, 0.8 * h),
    fond && road(0.28 * w, -8, 0.36 * w, h + 8),
    fond && road(0.76 * w, -8, 0.68 * w, h + 8),
    isPlaced && circle('uncertainty', radius),
    isPlaced && actif && !fond && circle('halo', halo),
    isPlaced && circle('point', point),
    isPlaced && fond && `<rect class="map__bar" x="10" y="${h - 14}" width="${bar}" height="2.5" rx="1.2"/>`,
    isPlaced && fond && w > 140 && `<text class="map__scale" x="10" y="${h - 18}" font-size="10">${BAR_METRES} m</text>`,
  ];
  const size = `width="${w}" height="${h}" viewBox="0 0 ${w} ${h}"`;
  return `<svg ${size} role="img" aria-label="Position">${parts.filter(Boolean).join('')}</svg>`;
}

/** A map around a point. Its credit and its buttons keep their clicks to themselves. */
export function carteOsm(options: MapOptions): HTMLElement {
  const { lat, lon, largeur = 64, hauteur = 64, precision = null, actif = false, commandes = false } = options;
  let zoom = options.zoom || zoomCarte(lat, precision, largeur);
  // Where the point has moved, its layer is a new one, and the halo beats again
  const [ground, tiles, point] = ['ground', 'tiles', `point ${lat} ${lon}`].map(key =>
    el('div', { className: 'map__layer', dataset: { key } }),
  );
  const draw = () => {
    const drawing = { largeur, hauteur, precision, actif, zoom, lat };
    ground!.innerHTML = svgCarte({ ...drawing, fond: true });
    point!.innerHTML = svgCarte({ ...drawing, fond: false });
    setChildren(tiles!, tilesOf({ lat, lon, largeur, hauteur }, zoom).map(tile));
  };
  draw();

  const step = (sign: string, name: string, by: number) =>
    el('button', {
      type: 'button',
      className: 'map__zoom',
      title: t(name),
      'aria-label': t(name),
      text: sign,
      on: {
        click: (event: Event) => {
          event.stopPropagation();
          const wanted = Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, zoom + by));
          if (wanted === zoom) return;
          zoom = wanted;
          draw();
        },
      },
    });
  return el(
    'div',
    { className: 'map', style: { width: `${largeur}px`, height: `${hauteur}px` } },
    ground,
    tiles,
    point,
    el(
      'a',
      {
        className: 'map__credit',
        href: CREDIT,
        target: '_blank',
        rel: 'noopener noreferrer',
        on: { click: (event: Event) => event.stopPropagation() },
      },
      '© OpenStreetMap',
    ),
    commandes && el('div', { className: 'map__zooms' }, step('+', 'chat.zoomIn', 1), step('\u2212', 'chat.zoomOut', -1)),
  );
}

/** The service gives tiles only to pages that say where they come from: it gets this server's address, and nothing more of it. */
function tile({ path, left, top }: Tile): HTMLElement {
  return el('img', {
    className: 'map__tile',
    alt: '',
    loading: 'lazy',
    referrerPolicy: 'strict-origin',
    width: TUILE,
    height: TUILE,
    draggable: 'false',
    dataset: { key: path },
    style: { left: `${left}px`, top: `${top}px` },
    src: TILE_SERVICE + path,
    on: { error: ({ currentTarget }: Event) => (currentTarget as Element).remove() }, // the drawn map shows in its place
  });
}
