/** How values that anyone may have sent are read: nothing here throws, whatever the value is. */

/** What `read` gives, or `otherwise` when a value cannot even be read: some records have getters that throw. */
export function attempt<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise;
  }
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** A text without the white space around it; what is no text is the empty one. */
export const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** The beginning of a text, without half a character at its end. */
export const beginningOf = (text: string, max: number): string => text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '');

export const isText = (value: unknown, max: number): value is string => typeof value === 'string' && value.length <= max;

export const isInstant = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

/** What each entry gives, in their order; one that gives null or cannot be read is passed over alone. */
export function eachOf<T>(entries: unknown, read: (entry: any, at: number) => T | null): T[] {
  if (!Array.isArray(entries)) return [];
  const from = (entry: unknown, at: number) => attempt(() => (isRecord(entry) ? read(entry, at) : null), null);
  return entries.map(from).filter(given => given !== null);
}
