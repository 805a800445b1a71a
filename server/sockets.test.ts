import { createServer } from 'node:http';
import { afterEach, expect, test, vi } from 'vitest';
import type { House } from './house.ts';
import { openSockets } from './sockets.ts';

afterEach(() => vi.useRealTimers());

test('whoever is connected when the server’s clock is set by hours comes back to hear the time, and nobody else', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date', 'performance'] });
  const close = vi.fn();
  const links = { probeAll() {}, all: () => [{ socket: { close }, account: 'kl-BBBB-BBBB' }] };
  const end = openSockets(createServer(), { links, db: { get: () => ({}) } } as unknown as House);
  vi.advanceTimersByTime(3_600_000);
  expect(close).not.toHaveBeenCalled();
  vi.setSystemTime(Date.now() + 3 * 3_600_000);
  vi.advanceTimersByTime(3_600_000);
  expect(close).toHaveBeenCalledTimes(1);
  end();
});
