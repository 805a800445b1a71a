/** A piece counts by its leading digits: "beta" is 0, as a missing one is. */
const numbersOf = (version: unknown): number[] =>
  String(version ?? '')
    .split(/[.\-+]/)
    .map(piece => Number.parseInt(piece, 10) || 0);

/** 1 when `a` is newer, -1 when `b` is, else 0: 1.10.0 comes after 1.9.0. */
export function comparerVersions(a: unknown, b: unknown): -1 | 0 | 1 {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0);
    if (difference) return difference > 0 ? 1 : -1;
  }
  return 0;
}
