/** Places: what a shared position may hold, how it is written, read from a pasted text, and how long a live share still runs. */
import type { Live, Position } from './types.ts';

export const LIBELLE_MAX = 80;
const PRECISION_MAX = 100_000;
const ID_MAX = 40;
/** The durations offered for a live share; the first is the usual one. */
export const DUREES_LIVE = [900_000, 3_600_000] as const;
export const DUREE_LIVE_MAX = 86_400_000;

/** A decimal number, also as a text; NaN for all else. */
function numberOf(value: unknown): number {
  // Without other signs than these a text can be no hexadecimal number and no infinity
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && /^[\d.eE+-]+$/.test(value.trim()));
  const number = isNumeric ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : Number.NaN;
}

const recordOf = <T>(value: unknown) =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Partial<Record<keyof T, unknown>>) : null;

const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');

/** A clean position, or null for what lies nowhere on the globe. */
export function positionValide(pos: unknown): Position | null {
  const given = recordOf<Position>(pos);
  const [lat, lon, radius] = [numberOf(given?.lat), numberOf(given?.lon), numberOf(given?.precision)];
  if (!given || !(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) return null;
  const label = textOf(given.label).trim().slice(0, LIBELLE_MAX);
  return { lat, lon, label, precision: radius >= 0 ? Math.min(radius, PRECISION_MAX) : null };
}

/** A radius of uncertainty in words; empty when it is unknown. */
export function precisionTexte(precision: unknown): string {
  const metres = numberOf(precision);
  if (!(metres >= 0)) return '';
  if (metres < 100) return `± ${Math.round(metres)} m`;
  if (metres < 1000) return `± ${Math.round(metres / 10) * 10} m`;
  const km = metres / 1000;
  return `± ${String(km >= 10 ? Math.round(km) : Math.round(km * 10) / 10).replace('.', ',')} km`;
}

/** Both coordinates as they stand in texts and addresses; null for what is no position. */
function fixed(pos: unknown): [lat: string, lon: string] | null {
  const valid = positionValide(pos);
  return valid && [valid.lat.toFixed(5), valid.lon.toFixed(5)];
}

export const coordonneesTexte = (pos: unknown): string => fixed(pos)?.join(', ') ?? '';

export function lienCarte(pos: unknown, zoom = 16): string {
  const [lat, lon] = fixed(pos) ?? [];
  return lat ? `https://www.openstreetmap.org/?mlat=${lat}&mlon=${lon}#map=${zoom}/${lat}/${lon}` : '';
}

export function lienGoogleMaps(pos: unknown, zoom = 17): string {
  const at = fixed(pos);
  return at ? `https://www.google.com/maps?q=${at.join(',')}&z=${zoom}` : '';
}

/** How people write or copy a place, the surest form first. */
const FORMS = [
  /^(-?\d{1,3}(?:[.,]\d+)?)(?:\s*[,;]\s*|\s+)(-?\d{1,3}(?:[.,]\d+)?)$/,
  /[?&]mlat=(-?\d+(?:\.\d+)?)&(?:amp;)?mlon=(-?\d+(?:\.\d+)?)/i,
  /@(-?\d+(?:\.\d+)?),(-?\d+(?:\.\d+)?)/,
  /!3d(-?\d+(?:\.\d+)?)!4d(-?\d+(?:\.\d+)?)/,
  /#map=[\d.]+\/(-?\d+(?:\.\d+)?)\/(-?\d+(?:\.\d+)?)/,
  /[?&]q=(-?\d+(?:\.\d+)?),(-?\d+(?:\.\d+)?)/,
];

/** The place that a pasted text or address names. */
export function analyserPosition(texte: string): Pick<Position, 'lat' | 'lon'> | null {
  const text = texte.trim();
  for (const form of FORMS) {
    const [, lat, lon] = form.exec(text) ?? [];
    const valid = positionValide({ lat: lat?.replace(',', '.'), lon: lon?.replace(',', '.') });
    if (valid) return { lat: valid.lat, lon: valid.lon };
  }
  return null;
}

export function liveValide(live: unknown): Live | null {
  const given = recordOf<Live>(live);
  const until = numberOf(given?.until);
  if (!given || Number.isNaN(until)) return null;
  return { id: textOf(given.id).slice(0, ID_MAX), until, actif: given.actif !== false, maj: numberOf(given.maj) || 0 };
}

/** How long a share still runs; 0 once it was stopped or is over. */
export function restantLive(live: unknown, maintenant = Date.now()): number {
  const valid = liveValide(live);
  return valid?.actif ? Math.max(0, valid.until - maintenant) : 0;
}

export const minutesRestantes = (live: unknown, maintenant = Date.now()): number =>
  Math.ceil(restantLive(live, maintenant) / 60_000);
