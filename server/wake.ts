// Wakes devices on which the application is closed, for a message or a call.
import type { FastifyInstance } from 'fastify';
import type { StandbyAnswer } from '../src/core/native/plugin.ts';
import { type Envelope, T, type UserId } from '../src/core/transport/protocol.ts';
import { requireNotRemoved } from './accounts.ts';
import { fieldsOf, Quota, text } from './border.ts';
import type { Database } from './database.ts';
import type { House } from './house.ts';
import type { Link, Links } from './links.ts';
import type { Notice, Pushes } from './push.ts';
import { log } from './trouble.ts';

/** Hidden pages speak once a minute. One that the system has frozen keeps its socket and says nothing. */
const AWAKE = 75_000;
const MESSAGE_PAUSE = 30_000;
/** What strangers write never reaches the screen, and they could make a phone buzz at will. */
const STRANGER_PAUSE = 600_000;
/** No call rings for longer. */
const CALL_LIFE = 60_000;
/** A goodbye can wait in an outbox for days. Clocks differ by as much as this. */
const CALL_AGE_MAX = 600_000;
const DECLINE_TIME = 120_000;
const CALL_KEPT = 7 * 24 * 3_600_000;
const CALL_ID_MAX = 200;
/** How often one account can ring another in a minute: each call is a request to every push service of twenty devices. */
const CALLS_MAX = 30;

const STANDBY_HOLD = 50_000;
/** How long news waits for the next standby request, and how long a device that asks no more still counts as one that does. */
const STANDBY_KEPT = 120_000;
const STANDBY_MAX = 20;
/** Each device that an account names is looked at with every message it gets. */
const BELLS_MAX = 50;
/** How many of the last letters to somebody are looked through for one that was written to him. */
const LETTERS_MAX = 100;
/** Every client writes this before the body: reading 2 MB for each message that someone gets would hold everybody up. */
const HEAD = 300;
/** What that says of the letter's type. */
const mark = (type: string) => `"type":"${type}"`;

type News = Omit<StandbyAnswer, 'heldMs'>;

/** A device that can be woken, with what it has not been told yet. Times are those of `performance.now()`. */
interface Bell {
  readonly account: UserId;
  readonly device: string;
  /** When a page of it spoke that is closed by now. */
  heard: number;
  message: { at: number; known: boolean; isRequest: boolean } | null;
  readonly calls: Map<string, { at: number; video: boolean }>;
  rungAt: number;
  rungByStrangersAt: number;
  timer?: NodeJS.Timeout;
  /** Its standby service: when it last asked, the request that is held, and what came between two. */
  askedAt: number;
  answer: ((news: News) => void) | null;
  news: (News & { at: number })[];
}

interface Letter {
  sender: UserId;
  to: UserId;
  envelope: Envelope;
}

/**
 * Wakes the devices of whoever gets a message, a contact request or a call while no page of theirs is awake: by push, or by the answer
 * to the request that the Android shell holds.
 */
export class Wake {
  private readonly db: Database;
  private readonly links: Pick<Links, 'heard' | 'probe' | 'send'>;
  private readonly pushes: Pick<Pushes, 'devices' | 'send'>;
  private readonly bells = new Map<UserId, Map<string, Bell>>();
  private readonly callers = new Quota(CALLS_MAX, 60_000);
  private waiting: Letter[] = [];

  constructor(db: Database, links: Wake['links'], pushes: Wake['pushes']) {
    this.db = db;
    this.links = links;
    this.pushes = pushes;
  }

  /** Hears of each envelope that is on disk. Its sender does not wait for what follows. */
  stored(sender: UserId, to: UserId, envelope: Envelope): void {
    const { type } = envelope;
    if (type !== T.CALL && (sender === to || (type !== T.MESSAGE && type !== T.CONTACT_REQUEST))) return;
    if (this.waiting.push({ sender, to, envelope }) > 1) return;
    setImmediate(() => {
      const letters = this.waiting;
      this.waiting = [];
      this.sort(letters);
    });
  }

  /** A page has gone: what it was told and did not answer to goes another way. */
  left({ account, device, heard }: Pick<Link, 'account' | 'device' | 'heard'>): void {
    for (const bell of this.bells.get(account)?.values() ?? []) {
      if (!device || !bell.device || device === bell.device) bell.heard = Math.max(bell.heard, heard);
      this.look(bell);
    }
  }

  /** Holds the request of a standby service until there is something to tell it. */
  standby(account: UserId, device: string, signal: AbortSignal): Promise<News> {
    const bell = this.bell(account, device);
    const now = performance.now();
    bell.askedAt = now;
    bell.answer?.({ type: 'none' });
    const news = bell.news.filter(({ at }) => now - at < STANDBY_KEPT);
    // Calls first: a message has the time
    const at = Math.max(
      0,
      news.findIndex(({ type }) => type === 'call'),
    );
    const [first] = news.splice(at, 1);
    bell.news = news;
    if (first) {
      const { at: _, ...found } = first;
      return Promise.resolve(found);
    }
    this.limitStandby(account);
    return new Promise(resolve => {
      const settle = (answer: News) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', end);
        if (bell.answer === settle) bell.answer = null;
        bell.askedAt = performance.now();
        resolve(answer);
      };
      const end = () => settle({ type: 'none' });
      const timer = setTimeout(end, STANDBY_HOLD).unref();
      signal.addEventListener('abort', end);
      bell.answer = settle;
      if (signal.aborted) end();
    });
  }

  /** Forgets the devices of an account whose tokens hold no more; without one, of all. */
  release(account?: UserId): void {
    for (const id of account ? [account] : [...this.bells.keys()]) {
      for (const bell of this.bells.get(id)?.values() ?? []) this.forget(bell);
      this.bells.delete(id);
    }
  }

  /** Someone has refused a call where no page is open: the caller hears of it, and the person's own pages stop ringing. */
  decline(account: UserId, callId: string): void {
    const call = this.db.get<{ caller: UserId | null; at: number }>(
      'SELECT caller, at FROM calls WHERE account = ? AND call = ?',
      ...[account, callId],
    );
    this.endCall(account, callId);
    if (!call?.caller || Date.now() - call.at > DECLINE_TIME) return;
    this.db.run('UPDATE calls SET caller = NULL WHERE account = ? AND call = ?', account, callId);
    for (const id of [call.caller, account]) this.links.send(id, { t: 'call-declined', callId, from: account });
  }

  expire(): void {
    this.db.run('DELETE FROM calls WHERE at < ?', Date.now() - CALL_KEPT);
    const now = performance.now();
    for (const [account, bells] of this.bells) {
      for (const [device, bell] of bells) {
        const isIdle = !bell.message && !bell.calls.size && !bell.answer;
        if (isIdle && now - Math.max(bell.rungAt, bell.askedAt) > STRANGER_PAUSE) bells.delete(device);
      }
      if (!bells.size) this.bells.delete(account);
    }
  }

  private sort(letters: Letter[]): void {
    // A thousand messages at once are one for each who gets them, and each sender is looked up once
    const messages = new Map<string, Letter>();
    const calls: Letter[] = [];
    for (const letter of letters) {
      const { sender, to, envelope } = letter;
      if (envelope.type === T.CALL) calls.push(letter);
      else messages.set(`${to} ${sender} ${envelope.type}`, letter);
    }
    for (const letter of [...calls, ...messages.values()]) {
      try {
        if (letter.envelope.type === T.CALL) this.call(letter);
        else this.message(letter);
      } catch (error) {
        log(error); // What it announces is in the mailbox
      }
    }
  }

  private message({ sender, to, envelope }: Letter): void {
    const bells = this.reachable(to);
    if (!bells.length) return;
    const known = this.knows(to, sender);
    const isRequest = envelope.type === T.CONTACT_REQUEST;
    for (const bell of bells) {
      this.look(bell); // what a page has shown by now says nothing of this one
      const { message } = bell;
      bell.message = {
        at: performance.now(),
        known: known || !!message?.known,
        isRequest: isRequest && (message?.isRequest ?? true),
      };
      this.look(bell);
    }
  }

  /** The first envelope of a call that an account gets from someone it knows is the invitation; the others pass unheard. */
  private call({ sender, to, envelope: { callId, video, ts } }: Letter): void {
    if (typeof callId !== 'string' || !callId || callId.length > CALL_ID_MAX || callId.includes('\0')) return;
    const note = (account: UserId, caller: UserId | null) =>
      this.db.note(
        'INSERT OR IGNORE INTO calls (account, call, caller, at) VALUES (?, ?, ?, ?)',
        ...[account, callId, caller, Date.now()],
      );
    const met = (account: UserId) => this.db.get('SELECT 1 FROM calls WHERE account = ? AND call = ?', account, callId);
    // Who has spoken in it is not called: the caller's own phone would ring when the friend answers
    if (!met(sender)) note(sender, null);
    if (sender === to) {
      this.endCall(to, callId);
      return;
    }
    if (Date.now() - ts > CALL_AGE_MAX || met(to) || !this.knows(to, sender) || this.callers.take(`${to} ${sender}`)) return;
    note(to, sender); // what does not ring for him still does for the next one of the same call
    for (const bell of this.reachable(to)) {
      bell.calls.set(callId, { at: performance.now(), video: video === true });
      this.look(bell);
    }
    this.links.probe(to);
  }

  private endCall(account: UserId, callId: string): void {
    for (const bell of this.bells.get(account)?.values() ?? []) {
      bell.calls.delete(callId);
      bell.news = bell.news.filter(news => news.callId !== callId);
    }
  }

  /**
   * In the contact list, or written to in the last week and not parted with. What devices say to each other will do: members of a group get
   * that before anybody writes there. But it makes nobody known who has only named a group, or asked to be a contact.
   */
  private knows(account: UserId, other: UserId): boolean {
    if (this.db.get('SELECT 1 FROM contacts WHERE account = ? AND contact = ?', account, other)) return true;
    if (this.db.get('SELECT 1 FROM partings WHERE account = ? AND other = ?', account, other)) return false;
    const hasAsked = this.db.get('SELECT 1 FROM requests WHERE sender = ? AND recipient = ?', other, account);
    const automatic = ['"again":true', ...(hasAsked ? [T.GROUP_SYNC, T.RECEIPT, T.PROFILE] : []).map(mark)];
    const letters = this.db.all<{ head: string }>(
      `SELECT substr(envelope, 1, ${HEAD}) AS head FROM mailbox WHERE account = ? AND sender = ? ORDER BY seq DESC LIMIT ${LETTERS_MAX}`,
      ...[other, account],
    );
    // What devices have answered a stranger while the user asked to be his contact counts no more once that is withdrawn
    let isWithdrawn = false;
    return letters.some(({ head }) => {
      const has = (sign: string) => head.includes(sign);
      const [begins, ends] = [has(mark(T.CONTACT_REQUEST)), [T.CONTACT_REJECT, T.CONTACT_REMOVE].map(mark).some(has)];
      if (begins || ends) isWithdrawn = ends;
      return isWithdrawn ? has(mark(T.MESSAGE)) : !(begins || automatic.some(has));
    });
  }

  /** Tells a device what it has to be told by now, and comes back when the next thing is due. */
  private look(bell: Bell): void {
    clearTimeout(bell.timer);
    const now = performance.now();
    const speaking = this.links.heard(bell.account, bell.device);
    const heard = Math.max(speaking, bell.heard);
    const asleepAt = speaking + AWAKE;
    let next = Number.POSITIVE_INFINITY;

    for (const [callId, { at, video }] of bell.calls) {
      if (heard > at || now - at > CALL_LIFE) bell.calls.delete(callId);
      else if (asleepAt > now) next = Math.min(next, asleepAt);
      else {
        bell.calls.delete(callId);
        const body = video ? 'Appel vidéo entrant' : 'Appel entrant';
        const notice: Notice = { title: 'Kelva', body, tag: 'kelvo-appel', call: true, callId };
        this.ring(bell, notice, { type: 'call', callId, ...(video && { video }) });
      }
    }

    const { message } = bell;
    if (message && heard > message.at) bell.message = null;
    else if (message) {
      const quiet = message.known ? 0 : bell.rungByStrangersAt + STRANGER_PAUSE;
      const due = Math.max(asleepAt, bell.rungAt + MESSAGE_PAUSE, quiet);
      if (due > now) next = Math.min(next, due);
      else {
        bell.message = null;
        bell.rungAt = now;
        if (!message.known) bell.rungByStrangersAt = now;
        const body = message.isRequest ? 'Nouvelle demande de contact' : 'Nouveau message chiffré';
        this.ring(bell, { title: 'Kelva', body, tag: 'kelvo' }, { type: 'message' });
      }
    }
    if (next < Number.POSITIVE_INFINITY) bell.timer = setTimeout(() => this.look(bell), next - now + 1).unref();
  }

  private ring(bell: Bell, notice: Notice, news: News): void {
    this.pushes.send(bell.account, notice, bell.device).catch(log);
    const now = performance.now();
    if (bell.answer) bell.answer(news);
    else if (now - bell.askedAt < STANDBY_KEPT) {
      const others = bell.news.filter(({ type, at }) => (type === 'call' || news.type === 'call') && now - at < STANDBY_KEPT);
      bell.news = [...others, { ...news, at: now }];
    }
  }

  /** The devices of an account that have a push service or a standby service. */
  private reachable(account: UserId): Bell[] {
    const now = performance.now();
    const standing = [...(this.bells.get(account)?.values() ?? [])].filter(
      ({ answer, askedAt }) => answer || now - askedAt < STANDBY_KEPT,
    );
    const devices = new Set([...this.pushes.devices(account), ...standing.map(({ device }) => device)]);
    return [...devices].map(device => this.bell(account, device));
  }

  private bell(account: UserId, device: string): Bell {
    const bells = this.bells.get(account) ?? new Map<string, Bell>();
    this.bells.set(account, bells);
    const found = bells.get(device);
    if (found) return found;
    const [oldest] = bells.values();
    if (oldest && bells.size >= BELLS_MAX) {
      this.forget(oldest);
      bells.delete(oldest.device);
    }
    const never = Number.NEGATIVE_INFINITY;
    const bell: Bell = {
      ...{ account, device, heard: never, message: null, calls: new Map(), rungAt: never, rungByStrangersAt: never },
      ...{ askedAt: never, answer: null, news: [] },
    };
    bells.set(device, bell);
    return bell;
  }

  private forget(bell: Bell): void {
    clearTimeout(bell.timer);
    bell.answer?.({ type: 'none' });
  }

  /** More than anyone has devices: the one that has waited longest goes. */
  private limitStandby(account: UserId): void {
    const held = [...(this.bells.get(account)?.values() ?? [])].filter(({ answer }) => answer);
    if (held.length >= STANDBY_MAX) held.sort((a, b) => a.askedAt - b.askedAt)[0]?.answer?.({ type: 'none' });
  }
}

/** The device that a request speaks of; an account without ids counts as one device. */
const deviceOf = (value: unknown): string => (value === undefined || value === null ? '' : text(value, 200));

export function wakeRoutes(app: FastifyInstance, { db, wake }: House): void {
  app.get<{ Querystring: { appareil?: string } }>('/veille', async ({ query, session: { account } }, reply) => {
    const device = deviceOf(query.appareil);
    requireNotRemoved(db, account, device);
    const gone = new AbortController();
    reply.raw.once('close', () => gone.abort());
    const begin = performance.now();
    const news = await wake.standby(account, device, gone.signal);
    return { ...news, heldMs: Math.round(performance.now() - begin) } satisfies StandbyAnswer;
  });

  app.post('/call/decline', async ({ body, session: { account } }) => {
    wake.decline(account, text(fieldsOf(body).callId, CALL_ID_MAX));
    return {};
  });
}
