/** Milliseconds on a clock that only goes forward, whatever is done to the system's time. */
export const maintenant = (): number => performance.now();
