// What every route reads requests with, and refuses them by.
import { createHash, randomBytes } from 'node:crypto';

export { canonicalId } from '../src/core/transport/protocol.ts';

/** What the client is told instead of an answer: a status, a snake-case code and sometimes details. */
export class Refusal extends Error {
  readonly status: number;
  readonly details: Record<string, string | number>;

  constructor(status: number, code: string, details: Record<string, string | number> = {}) {
    super(code);
    this.status = status;
    this.details = details;
  }
}

export type Fields = Record<string, unknown>;

export const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null && !Array.isArray(value);

/** The members of a JSON object; none for any other value. */
export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});

/** A text of at most `max` characters. The database would cut it at a NUL, so that one is refused. */
export function text(value: unknown, max: number, code = 'bad_request'): string {
  if (typeof value !== 'string' || value.length > max || value.includes('\0')) throw new Refusal(400, code);
  return value;
}

/** The JSON text of something that was read from JSON. What is nested too deeply to be written is refused. */
export function json(value: unknown, code = 'bad_request'): string {
  try {
    return JSON.stringify(value);
  } catch {
    throw new Refusal(400, code);
  }
}

export const secret = (): string => randomBytes(32).toString('base64url');

/** What the database keeps of a secret that opens something. */
export const hashOf = (value: string): string => createHash('sha256').update(value).digest('base64url');

/** Counts in windows of `period` ms that open with the first use. */
export class Quota {
  private readonly limit: number;
  private readonly period: number;
  private readonly windows = new Map<string, { used: number; until: number }>();

  constructor(limit: number, period: number) {
    this.limit = limit;
    this.period = period;
  }

  /** Uses one; answers the seconds to wait when none is left, else 0. */
  take(key: string): number {
    const now = performance.now(); // A clock set back would keep the window open.
    const open = this.windows.get(key);
    if (open && open.until > now) return open.used++ < this.limit ? 0 : Math.ceil((open.until - now) / 1000);
    for (const [old, { until }] of this.windows) if (until <= now) this.windows.delete(old);
    this.windows.set(key, { used: 1, until: now + this.period });
    return 0;
  }
}

/** More than honest people ask for in two minutes, and less than fills the memory. */
const CHALLENGES_MAX = 100_000;

/** Random texts that can be handed back once, within two minutes. */
export class Challenges<Purpose> {
  private readonly open = new Map<string, { purpose: Purpose; until: number }>();

  issue(purpose: Purpose): string {
    const now = performance.now();
    // The oldest come first, so the first that still holds ends the search.
    for (const [old, { until }] of this.open) {
      if (until > now && this.open.size < CHALLENGES_MAX) break;
      this.open.delete(old);
    }
    const challenge = secret();
    this.open.set(challenge, { purpose, until: now + 120_000 });
    return challenge;
  }

  take(challenge: unknown): Purpose | null {
    const found = typeof challenge === 'string' ? this.open.get(challenge) : undefined;
    if (!found) return null;
    this.open.delete(challenge as string);
    return found.until > performance.now() ? found.purpose : null;
  }
}
