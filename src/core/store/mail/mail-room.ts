/**
 * What sending and reception share and remember, in one place: their queues, what is under way, and what each person may still
 * set off.
 */
import type { PublicJwk } from '../../transport/crypto.ts';
import { type Envelope, T, type UserId } from '../../transport/protocol.ts';
import { OwnClock } from '../clocks.ts';
import { Allowance } from '../limits.ts';
import type { ContactWithKeys } from '../people/directory.ts';
import type { ServerList } from '../people/server-contacts.ts';
import { Queues } from '../queues.ts';
import type { App } from '../store.ts';
import type { Chat, DeliveryWatch, OutboxEntry } from '../types.ts';
import type { EarlyActions, Unlisted } from './early-actions.ts';
import type { Waiting } from './waiting.ts';

type Timer = ReturnType<typeof setTimeout>;

/**
 * How long connections may take to read the mailbox until what is for a group leaves all the same: it may bring a day's photos, or fail each
 * time. The outbox is tried once a minute.
 */
const UNREAD_MAX = 50_000;
/** How long the mailbox counts as read without a connection, which would tell what has come since. */
const HEARD_FOR = 10_000;

/** What sending and reception remember between two envelopes; one for each `App`. */
export class MailRoom {
  // Sending

  /** One queue for each person and message: what someone gets about a message leaves in order. */
  lanes = new Queues();
  /** Bodies that the account's other devices have been sent; settled when the server or the outbox has the copy. */
  copies = new WeakMap<object, Promise<unknown>>();
  /** The group form of a body stays one object, whoever asks for it. */
  groupBodies = new WeakMap<object, { groupId?: string; chatName: string }>();
  /** One queue for each message whose state changes. */
  states = new Queues();

  /** Direct sends that nobody has acknowledged in time: the relay is getting them. */
  catchingUp = new Set<DeliveryWatch>();

  // Server

  connectionTimer: Timer | undefined;
  readonly clock = new OwnClock();
  lookups = new Map<UserId, Promise<ContactWithKeys>>();
  /** Until then the directory answers no more questions. */
  directoryClosedUntil = 0;
  /** Questions to it that nobody waits for: it answers 15 a minute, and others can set them off. */
  questions = new Allowance(12, 60_000);
  serverList: ServerList = { askedAt: 0, answer: null, next: null };
  /** What the directory last said of group members who are not contacts; null when it did not answer. */
  memberKeys = new Map<UserId, { at: number; ecdhPub: PublicJwk | null }>();

  // Outbox

  waiting = new Map<string, Waiting>();
  /** Those of them that the disk still refuses, by their ids; each is settled when it is stored. Heritage has its note there. */
  unkept = new Map<string, { entry: OutboxEntry; isHeritage: boolean; stored: Promise<void> }>();
  /** Whether a message waits for someone in memory alone: were the page closed, it would have to be sent once more. */
  readonly isUnkept = (msgId: string): boolean =>
    [...this.unkept.values()].some(({ entry: { type, refId } }) => type === T.MESSAGE && refId === msgId);
  /** Settled when `waiting` also holds what former pages left behind. */
  heritage: Promise<void> | null = null;
  lastInstant = 0;
  /** The place of bodies that were noted before they were sealed: sent twice after the page has closed, they stay in order. */
  notedAt = new WeakMap<object, number>();
  /** What has left, and waits only because the disk cannot note that. */
  left = new Set<string>();
  flushing: Promise<void> | null = null;
  flushAsked: { peerId: UserId | null; force: boolean } | null = null;
  flushTimer: Timer | undefined;
  interruptedResumed = false;
  /** Messages that this page has made: it sends them itself. */
  begun = new Set<string>();

  /** Settled when all have been told of the last change to a message, by its type and conversation. */
  lastChanges = new Map<string, Promise<void>>();

  // Reception

  /** When a reaction was last pressed, by its own clock and by this one; the latest presses alone. */
  reactedAt = new Map<string, { sentAt: number; heardAt: number }>();
  senders = new Queues();
  inProgress = new Map<string, Promise<void>>();
  /** Failed attempts to store what an envelope brought, and when the first of them was. */
  failures = new Map<string, { attempts: number; since: number }>();
  /** The user knows that this device stores nothing at present. */
  refusalTold = false;
  /** One queue for each message that is arriving or acted upon. */
  targets = new Queues();
  /** Receipts for messages of the account's other devices whose copy has not come yet, by the messages' ids. */
  earlyReceipts = new Map<string, Map<UserId, 'delivered' | 'read'>>();
  earlyActions: Promise<EarlyActions> | null = null;
  unlisted: Unlisted[] = [];
  /** Settled when `unlisted` also holds what former pages kept. */
  unlistedRead: Promise<void> | null = null;
  /** Messages that the next receipt acknowledges, by sender, conversation and state; there is one while it is awaited. */
  receipts = new Map<string, string[]>();
  /** Settled when the receipts that wait now have left: until then their messages must be read again if the page closes. */
  receiptsSent: Promise<void> = Promise.resolve();

  // What each person may set off, whatever he sends

  transferNotices = new Allowance(3, 60_000);
  /** What is asked, told and answered when someone asks again, accepts again or refuses again. */
  relationAnswers = new Allowance(5, 60_000);
  /** Notes in conversations, of names, settings and documents; the change itself is always made. */
  notes = new Allowance(200, 3_600_000);
  /** Those of members and roles, by group and person: whatever else someone does, he lets nobody in without a word. */
  memberNotes = new Allowance(200, 3_600_000);
  /** Those of how long messages live: beyond them he changes nothing. */
  lifetimeNotes = new Allowance(200, 3_600_000);
  /** Groups that this device first hears of. */
  newGroups = new Allowance(100, 3_600_000);

  // Mailbox

  /** Envelopes whose sender can't be judged yet, by their ids: the position on the disk waits for them, and nobody else does. */
  unjudged = new Map<string, Envelope>();
  /** Conversations that the disk refuses at present: the position waits for them as well, or who was removed would be back after a restart. */
  unwritten = new Set<Chat>();
  /** Settled when all conversations are written, or refused, that are on their way to the disk now. */
  writes: Promise<unknown> = Promise.resolve();
  pull: Promise<void> | null = null;
  pullRequested: Promise<void> | null = null;
  pullTimer: Timer | undefined;
  missedPulls = 0;
  /** Since when, in `performance.now()`, not all that waited is taken in: until then live numbers do not move the position. */
  behindSince: number | null = null;
  /** When, in `performance.now()`, the connection began; without one it has yet to. */
  connectedAt = Number.POSITIVE_INFINITY;
  /** Milliseconds that those before it had to read the mailbox, where it is not read yet: on a bad line none of them may last long enough. */
  triedFor = 0;
  /** When, in `performance.now()`, all that waited was last taken in. */
  readAt = Number.NEGATIVE_INFINITY;
  get upToDate(): boolean {
    return this.behindSince === null;
  }
  /** Whether the mailbox is read, which may tell that somebody was removed; one that can't be, or not soon, holds nothing up for long. */
  get knowsMembers(): boolean {
    const { behindSince, connectedAt } = this;
    return behindSince === null || this.triedFor + performance.now() - Math.max(behindSince, connectedAt) > UNREAD_MAX;
  }
  /** The phone may have slept while it lasted, and nothing have been read: the next one gets its time all the same. */
  endConnection(): void {
    const { behindSince, connectedAt } = this;
    if (behindSince === null) this.triedFor = 0;
    else if (connectedAt < Infinity)
      this.triedFor += Math.min(UNREAD_MAX / 2, performance.now() - Math.max(behindSince, connectedAt));
    this.connectedAt = Number.POSITIVE_INFINITY;
  }
  /** Numbers of live envelopes in the order of arrival. */
  places: { seq: number; done: boolean }[] = [];
  /**
   * Closed while the mailbox is read: what arrives live comes after what waited. `read`: all of it. `judged`: it is known who has parted
   * with the account; calls wait for that alone, and not for long.
   */
  gate:
    | (Record<'opened' | 'read' | 'judged', Promise<void>> &
        Record<'open' | 'judge', () => void> & { isJudged: boolean; timer: Timer })
    | null = null;
  /** After an absence that the mailbox does not bridge: resolves when the server has said who has parted with the account meanwhile. */
  partings: Promise<void> | null = null;

  /** Ends what would go on by itself; the next connection begins it again. */
  stop(): void {
    clearTimeout(this.connectionTimer);
    clearTimeout(this.pullTimer);
    clearTimeout(this.flushTimer);
    this.flushTimer = undefined;
  }
}

/** Whether what is sent may arrive though nobody tells who is removed now: requests get through before the socket stands, and without one. */
const isCutOff = ({ net, _mail: { readAt } }: App): boolean =>
  !!net && !net.isOnline && net.status !== 'idle' && performance.now() - readAt > HEARD_FOR;

/** Whether the mailbox may tell in a moment that somebody was removed. Direct links need no server, and go on without it. */
export const isUnread = (app: App, peerId: UserId): boolean =>
  app.net?.isOnline ? !app._mail.knowsMembers : isCutOff(app) && !app.peers?.isConnected(peerId);

/** Reads the mailbox where no connection has it read and something waits, which leaves at its end. */
export function readCutOff(app: App): void {
  const { pull, pullRequested } = app._mail;
  if (app.outboxCount && !pull && !pullRequested && isCutOff(app)) void app.pullMailbox();
}
