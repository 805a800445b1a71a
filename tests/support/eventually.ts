import { vi } from 'vitest';

/**
 * Resolves with the first result of a check that does not throw. It looks often, and has more patience than the busiest machine
 * needs: what never comes true fails all the same.
 */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check, { timeout: 60_000, interval: 20 });
