import { afterAll } from 'vitest';
import { cdp } from 'vitest/browser';

const setTimeZone = (timezoneId: string) =>
  (cdp() as unknown as { send: (method: string, params: object) => Promise<unknown> }).send('Emulation.setTimezoneOverride', {
    timezoneId,
  });

/**
 * For module tests: from here on the local times of the file are those of Paris, whose clocks change on 29 March and on 25 October
 * 2026. What has made its date formats before keeps the former ones.
 */
export async function inParis(): Promise<void> {
  afterAll(() => setTimeZone(''));
  await setTimeZone('Europe/Paris');
}
