const WAIT = 250;
const WAIT_MAX = 8000;

/** Repeats a write that the database has refused, later each time, until it succeeds or is no longer needed. */
export async function insist(write: () => Promise<unknown>, isNeeded: () => boolean): Promise<void> {
  for (let wait = WAIT; ; wait = Math.min(WAIT_MAX, wait * 2)) {
    await new Promise(resolve => setTimeout(resolve, wait));
    if (!isNeeded()) return;
    try {
      await write();
      return;
    } catch {
      // Told when it was refused first
    }
  }
}
