/** More than two clocks differ that are both right. */
export const SKEW_MAX = 10 * 60_000;
/** Whether a clock has dated something that is hours ahead, or this device's is behind. */
export const isAhead = (ts: number): boolean => ts > Date.now() + SKEW_MAX;
/** The furthest off that a clock is by mistake: it shows the time of another zone. */
export const AHEAD_MAX = 26 * 3_600_000;
/** The furthest ahead that one stays which shows a wrong date: with more, no certificate holds and no page opens. */
export const WRONG_MAX = 31 * 24 * 3_600_000;

const drift = () => Date.now() - performance.now();

/** This device's clock beside the server's. */
export class OwnClock {
  private off: number | undefined;
  private drift = Number.NaN;

  /** Takes in the server's time, asked for at `askedAt`: a page that was frozen since gets it late. */
  hear(now: unknown, askedAt: number): void {
    const off = Date.now() - Number(now);
    const isKnown = Number.isFinite(off) && Date.now() - askedAt < SKEW_MAX;
    this.off = isKnown ? (Math.abs(off) > SKEW_MAX ? off : 0) : undefined;
    this.drift = drift();
  }

  /** By how much it is ahead, or behind; 0 unless that is hours. Not known once somebody has set it, until the server tells its time again. */
  get ahead(): number | undefined {
    return Math.abs(drift() - this.drift) < SKEW_MAX ? this.off : undefined;
  }

  /** What is added to a time of another clock, which says by how much it is ahead; 0 where one of the two is not known. */
  apartFrom(theirs: unknown): number {
    return this.ahead === undefined || !Number.isFinite(theirs) ? 0 : this.ahead - (theirs as number);
  }
}

/** The kv value that tells until when this device had read its whole mailbox: nothing that comes later has waited for longer. */
export const PULL_COMPLETE = 'mailboxReleve';
/** The kv value that tells when it last began to take in what waited there: later than that, it has not come to the end. */
export const PULL_BEGUN = 'mailboxEntamee';
/** How long the server keeps an envelope. */
export const MAILBOX_KEPT = 7 * 24 * 3_600_000;
/** The kv value that says that an archive has brought records which may be older than that. */
export const ARCHIVE_READ = 'archiveReprise';
/** How long the server keeps a deposit. */
export const DEPOSIT_KEPT = 14 * 24 * 3_600_000;
