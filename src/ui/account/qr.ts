// QR codes (ISO/IEC 18004) for short links: bytes only, correction level M, versions 1 to 10.
import { escapeHtml } from '../kit/dom.ts';

/** Correction codewords of each block, then the data codewords of every block, by version. */
const BLOCKS_M: readonly (readonly [correction: number, data: readonly number[]])[] = [
  [10, [16]],
  [16, [28]],
  [26, [44]],
  [18, [32, 32]],
  [24, [43, 43]],
  [16, [27, 27, 27, 27]],
  [18, [31, 31, 31, 31]],
  [22, [38, 38, 39, 39]],
  [22, [36, 36, 36, 37, 37]],
  [26, [43, 43, 43, 43, 44]],
];
const MAX_VERSION = BLOCKS_M.length;

/** Where the centres of the alignment patterns lie, in both directions, by version. */
const ALIGNMENT: readonly (readonly number[])[] = [
  [],
  [6, 18],
  [6, 22],
  [6, 26],
  [6, 30],
  [6, 34],
  [6, 22, 38],
  [6, 24, 42],
  [6, 26, 46],
  [6, 28, 50],
];

const MASKS: readonly ((x: number, y: number) => boolean)[] = [
  (x, y) => (x + y) % 2 === 0,
  (_, y) => y % 2 === 0,
  x => x % 3 === 0,
  (x, y) => (x + y) % 3 === 0,
  (x, y) => (Math.floor(x / 3) + Math.floor(y / 2)) % 2 === 0,
  (x, y) => ((x * y) % 2) + ((x * y) % 3) === 0,
  (x, y) => (((x * y) % 2) + ((x * y) % 3)) % 2 === 0,
  (x, y) => (((x + y) % 2) + ((x * y) % 3)) % 2 === 0,
];

export interface QrMatrix {
  /** Modules on each side. */
  size: number;
  version: number;
  mask: number;
  /** How hard the mask makes the symbol to read; the lowest of all eight. */
  score: number;
  /** Row by row, 1 for dark. */
  modules: Uint8Array;
  get: (x: number, y: number) => boolean;
}

// ---- Codewords

const dataCodewords = (version: number) => BLOCKS_M[version - 1]![1].reduce((sum, length) => sum + length);
const countBits = (version: number) => (version < 10 ? 8 : 16);
const capacity = (version: number) => Math.floor((8 * dataCodewords(version) - 4 - countBits(version)) / 8);

/** The smallest version that holds so many bytes. */
export function qrVersionFor(byteLength: number): number {
  for (let version = 1; version <= MAX_VERSION; version++) if (byteLength <= capacity(version)) return version;
  throw new Error(`contenu trop long pour un QR code (max ${capacity(MAX_VERSION)} octets)`);
}

// The field of 256 elements: products by adding logarithms, whose sum the doubled table takes as it is
const EXP = new Uint8Array(512);
const LOG = new Uint8Array(256);
for (let power = 0, value = 1; power < 255; power++) {
  EXP[power] = EXP[power + 255] = value;
  LOG[value] = power;
  value = (value << 1) ^ (value & 0x80 ? 0x11d : 0);
}
const product = (a: number, b: number) => (a && b ? EXP[LOG[a]! + LOG[b]!]! : 0);

/** The coefficients below the highest of (x − 1)(x − α)…(x − α^(degree − 1)). */
function generator(degree: number): number[] {
  let polynomial = [1];
  for (let power = 0; power < degree; power++) {
    const root = EXP[power]!;
    polynomial = [...polynomial, 0].map((value, at) => value ^ product(polynomial[at - 1] ?? 0, root));
  }
  return polynomial.slice(1);
}

function correctionOf(block: Uint8Array, divisor: number[]): number[] {
  const rest = divisor.map(() => 0);
  for (const codeword of block) {
    const factor = codeword ^ rest.shift()!;
    rest.push(0);
    for (const [at, value] of divisor.entries()) rest[at]! ^= product(value, factor);
  }
  return rest;
}

function encodeBytes(bytes: Uint8Array, version: number): Uint8Array {
  const data = new Uint8Array(dataCodewords(version));
  let length = 0;
  const write = (value: number, bits: number) => {
    for (let bit = bits - 1; bit >= 0; bit--, length++) data[length >> 3]! |= ((value >> bit) & 1) << (7 - (length & 7));
  };
  write(0b0100, 4);
  write(bytes.length, countBits(version));
  for (const byte of bytes) write(byte, 8);
  // The four bits left in the last codeword are the terminator
  for (let at = (length + 4) >> 3, pad = 0xec; at < data.length; at++, pad ^= 0xec ^ 0x11) data[at] = pad;
  return data;
}

/** Data and correction, one codeword of each block in turn. */
function codewords(bytes: Uint8Array, version: number): number[] {
  const [correctionLength, lengths] = BLOCKS_M[version - 1]!;
  const data = encodeBytes(bytes, version);
  const divisor = generator(correctionLength);
  let rest = data;
  const blocks = lengths.map(length => {
    const block = rest.subarray(0, length);
    rest = rest.subarray(length);
    return block;
  });
  const corrections = blocks.map(block => correctionOf(block, divisor));
  const inTurn = (rows: ArrayLike<number>[]) =>
    Array.from({ length: Math.max(...rows.map(row => row.length)) }, (_, at) =>
      rows.filter(row => at < row.length).map(row => row[at]!),
    ).flat();
  return [...inTurn(blocks), ...inTurn(corrections)];
}

// ---- Matrix

interface Grid {
  size: number;
  modules: Uint8Array;
  /** 1 for the modules that neither data nor masks touch. */
  fixed: Uint8Array;
}

function fix({ size, modules, fixed }: Grid, x: number, y: number, dark: boolean | number): void {
  modules[y * size + x] = Number(dark);
  fixed[y * size + x] = 1;
}

/** Squares in one another around a centre, as far as they lie inside; the rings named are light. */
function rings(grid: Grid, centreX: number, centreY: number, radius: number, light: number[]): void {
  for (let y = Math.max(0, centreY - radius); y <= Math.min(grid.size - 1, centreY + radius); y++)
    for (let x = Math.max(0, centreX - radius); x <= Math.min(grid.size - 1, centreX + radius); x++)
      fix(grid, x, y, !light.includes(Math.max(Math.abs(x - centreX), Math.abs(y - centreY))));
}

/** A value followed by the remainder of its division, from which a reader mends it. */
function checked(value: number, divisor: number): number {
  const degree = 31 - Math.clz32(divisor);
  let rest = value << degree;
  while (rest >> degree) rest ^= divisor << (Math.clz32(divisor) - Math.clz32(rest));
  return (value << degree) | rest;
}

/** Level M and the mask, twice. */
function writeFormat(grid: Grid, mask: number): void {
  const { size } = grid;
  const format = checked(mask, 0x537) ^ 0x5412;
  for (let bit = 0; bit < 15; bit++) {
    const dark = (format >> bit) & 1;
    // Around the corner at the top left, where both lines step over the timing pattern
    if (bit < 8) fix(grid, 8, bit < 6 ? bit : bit + 1, dark);
    else fix(grid, bit === 8 ? 7 : 14 - bit, 8, dark);
    // From the right edge, and down to the bottom
    if (bit < 8) fix(grid, size - 1 - bit, 8, dark);
    else fix(grid, 8, size - 15 + bit, dark);
  }
  fix(grid, 8, size - 8, true);
}

/** Everything that does not depend on the text. */
function emptyGrid(version: number): Grid {
  const size = 4 * version + 17;
  const grid: Grid = { size, modules: new Uint8Array(size ** 2), fixed: new Uint8Array(size ** 2) };
  for (let at = 0; at < size; at++) {
    fix(grid, at, 6, at % 2 === 0);
    fix(grid, 6, at, at % 2 === 0);
  }
  const far = size - 4;
  for (const [x, y] of [
    [3, 3],
    [far, 3],
    [3, far],
  ] as const)
    rings(grid, x, y, 4, [2, 4]);
  const centres = ALIGNMENT[version - 1]!;
  const last = centres.at(-1);
  for (const y of centres)
    for (const x of centres) {
      const isOnFinder = (x === 6 && (y === 6 || y === last)) || (x === last && y === 6);
      if (!isOnFinder) rings(grid, x, y, 2, [1]);
    }
  writeFormat(grid, 0);
  if (version >= 7) {
    const bits = checked(version, 0x1f25);
    for (let bit = 0; bit < 18; bit++) {
      const along = Math.floor(bit / 3);
      const across = size - 11 + (bit % 3);
      fix(grid, along, across, (bits >> bit) & 1);
      fix(grid, across, along, (bits >> bit) & 1);
    }
  }
  return grid;
}

/** Fills the free modules in pairs of columns, from the right edge, upwards and downwards in turn. */
function place({ size, modules, fixed }: Grid, data: number[]): void {
  let bit = 0;
  let upwards = true;
  for (let right = size - 1; right > 0; right -= 2, upwards = !upwards) {
    if (right === 6) right--; // the timing pattern has this column
    for (let step = 0; step < size; step++) {
      const y = upwards ? size - 1 - step : step;
      for (const x of [right, right - 1]) {
        if (fixed[y * size + x]) continue;
        modules[y * size + x] = ((data[bit >> 3] ?? 0) >> (7 - (bit & 7))) & 1;
        bit++;
      }
    }
  }
}

/** Long runs of one colour, and what looks like a finder pattern. */
function lineScore(line: string): number {
  const runs = line.match(/0{5,}|1{5,}/g) ?? [];
  const finders = line.match(/(?=1011101)((?<=0000)|(?=.{7}0000))/g) ?? [];
  return runs.reduce((sum, run) => sum + run.length - 2, 40 * finders.length);
}

function scoreOf({ size, modules }: Grid): number {
  const rows = Array.from({ length: size }, (_, y) => modules.subarray(y * size, (y + 1) * size));
  const columns = rows.map((_, x) => rows.map(row => row[x]!));
  let score = [...rows, ...columns].reduce((sum, line) => sum + lineScore(line.join('')), 0);
  for (let y = 1; y < size; y++)
    for (let x = 1; x < size; x++) {
      const dark = rows[y]![x]! + rows[y]![x - 1]! + rows[y - 1]![x]! + rows[y - 1]![x - 1]!;
      if (dark % 4 === 0) score += 3;
    }
  const percent = (100 * modules.reduce((sum, dark) => sum + dark, 0)) / modules.length;
  return score + 10 * Math.floor(Math.abs(percent - 50) / 5);
}

/** Draws a text with the mask that is easiest to read. */
export function qrMatrix(text: string): QrMatrix {
  const bytes = new TextEncoder().encode(text);
  const version = qrVersionFor(bytes.length);
  const plain = emptyGrid(version);
  place(plain, codewords(bytes, version));
  const { size, fixed } = plain;
  const masked = MASKS.map((inverts, mask) => {
    const modules = plain.modules.map((dark, at) => dark ^ Number(!fixed[at] && inverts(at % size, Math.floor(at / size))));
    const grid = { ...plain, modules };
    writeFormat(grid, mask);
    return { mask, modules, score: scoreOf(grid) };
  });
  const best = masked.reduce((best, one) => (one.score < best.score ? one : best));
  return { size, version, ...best, get: (x, y) => best.modules[y * size + x] === 1 };
}

/** The code as SVG markup, to be put into the page or into a file. Without a label it is decoration. */
export function qrSvg(
  text: string,
  {
    size = 200,
    margin = 3,
    dark = '#111111',
    light = '#ffffff',
    label = '',
  }: { size?: number; margin?: number; dark?: string; light?: string; label?: string } = {},
): string {
  const matrix = qrMatrix(text);
  const side = size / (matrix.size + 2 * margin);
  const place = (at: number) => (at + margin) * side;
  let path = '';
  for (const [at, isDark] of matrix.modules.entries()) {
    if (!isDark) continue;
    path += `M${place(at % matrix.size)} ${place(Math.floor(at / matrix.size))}h${side}v${side}h${-side}z`;
  }
  const name = label ? `role="img" aria-label="${escapeHtml(label)}"` : 'aria-hidden="true"';
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}" ${name}>` +
    `<rect width="${size}" height="${size}" fill="${light}"/><path fill="${dark}" d="${path}"/></svg>`
  );
}
