/** A setting or surrounding that the operator has to mend; its message is all they are shown. */
export class Unusable extends Error {}

/** What the operator can mend while the server runs, in a sentence; null for a fault of the program. */
export function explain(error: unknown): string | null {
  const { code, message } = error as NodeJS.ErrnoException;
  if (error instanceof Unusable) return message;
  if (code === 'SQLITE_FULL' || code === 'ENOSPC' || code === 'EDQUOT')
    return 'The disk is full: nothing can be kept until there is room.';
  if (code === 'SQLITE_BUSY') return 'Another program holds the database.';
  return null;
}

const PAUSE = 10_000;
const told = new Map<string, number>();

/** Where a failure ends that nobody can be told of but the operator. The same sentence comes once in ten seconds. */
export function log(error: unknown): void {
  const sentence = explain(error);
  const now = performance.now();
  if (!sentence) console.error(error);
  else if (!(now - (told.get(sentence) ?? -PAUSE) < PAUSE)) {
    told.set(sentence, now);
    console.error(sentence);
  }
}
