// Values that several parts of the conversation share.
import { normalizeKelvoId } from '../../core/transport/protocol.ts';

export const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏'] as const;
/** Two messages of one sender closer than this stand together. */
export const FOLLOW_UP_WINDOW = 5 * 60_000;
export const DELAI_BROUILLON = 400;

/** A user id in the server's form ("kl-XXXX-XXXX"), or null. */
export function idKelvo(value: unknown): string | null {
  const typed = normalizeKelvoId(String(value ?? ''));
  return typed ? `kl-${typed.slice(-9)}` : null;
}
