/** Where places are few, those who want them take turns: nobody pushes out what somebody else has announced. */

/** Each item, and how many with the same key stand before it. */
export function inTurn<T>(items: readonly T[], keyOf: (item: T) => string): { item: T; turn: number }[] {
  const counts = new Map<string, number>();
  return items.map(item => {
    const key = keyOf(item);
    const turn = counts.get(key) ?? 0;
    counts.set(key, turn + 1);
    return { item, turn };
  });
}
