/** Milliseconds on a clock that only goes forward, whatever is done to the system's time. */
export const maintenant = (): number => performance.now();

export const pause = (ms: number): Promise<void> => new Promise(resolve => setTimeout(resolve, ms));

/** Resolves when all have succeeded or failed, and after `ms` at the latest: nobody holds a person up for longer. */
export async function settledWithin(work: Promise<unknown>[], ms = 1500): Promise<void> {
  await Promise.race([Promise.allSettled(work), pause(ms)]);
}
