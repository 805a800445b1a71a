/**
 * How much anyone may send. What comes from a peer is as long, as many and as frequent as he likes; these limits are kept where it
 * enters, so that what follows does a bounded amount of work for each envelope. Honest applications stay far below them.
 */
import { type Envelope, type EnvelopeType, T, type UserId } from '../transport/protocol.ts';

/** Characters of a message's text: some twenty pages. */
export const TEXT_MAX = 50_000;
/** Characters of the words that a message repeats of the one it answers. */
export const QUOTE_MAX = 500;
/** Characters of an id that an application made. */
export const ID_MAX = 64;
/** Characters of what a kind adds to a message, as JSON: the largest is a pack of 100 cards, full of line ends and quotes. */
export const PAYLOAD_MAX = 480_000;
/** Messages that one receipt acknowledges. */
export const RECEIPT_IDS_MAX = 1000;

const SMALL = 4096;
/** A photo of 400,000 characters with all that someone says of himself. */
const PRESENTATION = 640 * 1024;

/**
 * Characters of the longest sealed body of each type; sealing makes a body a third longer. Whatever has more is dropped unopened.
 */
const SEALED_MAX: ReadonlyMap<string, number> = new Map<EnvelopeType, number>([
  [T.MESSAGE, 1400 * 1024], // a file of `INLINE_ATTACHMENT_MAX`, encoded twice, and a text
  [T.EDIT, 256 * 1024],
  [T.RECEIPT, 128 * 1024],
  [T.TYPING, SMALL],
  [T.REACTION, SMALL],
  [T.DELETE, SMALL],
  [T.EPHEMERAL, SMALL],
  [T.CONTACT_REQUEST, PRESENTATION],
  [T.CONTACT_ACCEPT, PRESENTATION],
  [T.CONTACT_REJECT, SMALL],
  [T.CONTACT_REMOVE, SMALL],
  [T.PROFILE, PRESENTATION],
  [T.GROUP_UPDATE, 384 * 1024],
  [T.GROUP_SYNC, 1024 * 1024],
  [T.CALL, 256 * 1024],
]);

/** Whether an envelope is of a type that exists, and no longer than that type needs. */
export const hasUsualSize = ({ type, body }: Envelope): boolean => body.ct.length <= (SEALED_MAX.get(type) ?? -1);

/** Fields that name something, in every body. */
const NAMES = ['chatId', 'groupId', 'msgId', 'targetId'];
const NAME_MAX = 128;

/** Whether the fields that all bodies share are what they should be. */
export function hasUsualFields(body: Record<string, unknown>): boolean {
  const isName = (value: unknown) => value == null || (typeof value === 'string' && value.length <= NAME_MAX);
  return NAMES.every(name => isName(body[name])) && (body.sentAt === undefined || typeof body.sentAt === 'number');
}

/** Lets each person set something off so many times in a period, whatever he sends. */
export class Allowance {
  private readonly max: number;
  private readonly period: number;
  private readonly spent = new Map<UserId, { since: number; times: number }>();

  constructor(max: number, period: number) {
    this.max = max;
    this.period = period;
  }

  /** Whether it may happen once more; if so, it is counted. */
  take(id: UserId): boolean {
    const now = Date.now();
    let spent = this.spent.get(id);
    if (!spent || Math.abs(now - spent.since) >= this.period) {
      spent = { since: now, times: 0 };
      this.spent.set(id, spent);
    }
    spent.times += 1;
    return spent.times <= this.max;
  }
}
