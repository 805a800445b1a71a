import { expect } from 'vitest';
import { cdp } from 'vitest/browser';

/** Fails when the page still holds it after a while. */
export async function isFreed(what: string, ref: WeakRef<object>): Promise<void> {
  for (let tries = 0; ref.deref(); tries++) {
    expect(tries, `${what} is still there`).toBeLessThan(50);
    await (cdp() as unknown as { send: (method: string) => Promise<unknown> }).send('HeapProfiler.collectGarbage');
    await new Promise(resolve => setTimeout(resolve, 100));
  }
}

/** A page that was busy goes on: it has got what the browser found out meanwhile, and has not yet told it by events. */
export async function lag(): Promise<void> {
  for (const end = performance.now() + 30; performance.now() < end; );
  await new Promise(resolve => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = resolve;
    port2.postMessage(null);
  });
}
