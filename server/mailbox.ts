// The way of an envelope through the server: who may send it, where it is kept and which devices get it at once.
import { setImmediate as turn } from 'node:timers/promises';
import { type Envelope, T, type UserId, validateEnvelope } from '../src/core/transport/protocol.ts';
import { requireNoSanction } from './accounts.ts';
import { ask, isBlocked, join, part, unblock } from './acquaintance.ts';
import { canonicalId, json, Quota, Refusal } from './border.ts';
import type { Database } from './database.ts';
import type { Links } from './links.ts';
import type { Wake } from './wake.ts';

const ENVELOPE_MAX = 2 * 1024 * 1024;
const ANSWER_MAX = 8 * 1024 * 1024;
const ANSWER_COUNT = 200;
const HOUR = 3_600_000;
const KEPT = 7 * 24 * HOUR;

interface Letter {
  sender: UserId;
  envelope: Envelope;
  text: string;
  settle(status: string): void;
  refuse(reason: unknown): void;
}

/** Where a letter went: its number in the mailbox of `to` (0 when it is not kept), or nowhere. */
type Place = { to: UserId; seq: number } | 'held' | 'dropped' | Refusal;

/** Takes envelopes, keeps each in its recipient's mailbox and hands it to the devices that are connected. */
export class Mailbox {
  private readonly db: Database;
  private readonly links: Links;
  private readonly wake: Wake;
  private readonly quotas = new Map<string, { code: string; quota: Quota }>([
    [T.CONTACT_REQUEST, { code: 'quota_contact', quota: new Quota(30, HOUR) }],
    [T.GROUP_UPDATE, { code: 'quota_group', quota: new Quota(5000, HOUR) }],
  ]);
  private waiting: Letter[] = [];

  constructor(db: Database, links: Links, wake: Wake) {
    this.db = db;
    this.links = links;
    this.wake = wake;
  }

  /**
   * Resolves with "delivered", "mailbox" or "sent" once the envelope is on disk, and rejects with a `Refusal`.
   * What arrives together is committed together, in the order of arrival.
   */
  relay(sender: UserId, envelope: unknown): Promise<string> {
    return new Promise((settle, refuse) => {
      if (!validateEnvelope(envelope) || !envelope.id) return refuse(new Refusal(400, 'bad_envelope'));
      if (envelope.from !== sender) return refuse(new Refusal(403, 'invalid_sender'));
      const text = json(envelope, 'bad_envelope');
      if (text.length > ENVELOPE_MAX) return refuse(new Refusal(413, 'bad_envelope'));
      if (this.waiting.push({ sender, envelope, text, settle, refuse }) === 1) setImmediate(() => this.flush());
    });
  }

  /** The answer to a pull, as the bytes of its JSON: what is kept is neither parsed nor made a text again. */
  pull(account: UserId, since: number): Buffer {
    const rows = this.db.all<{ seq: number; size: number }>(
      'SELECT seq, size FROM mailbox WHERE account = ? AND seq > ? ORDER BY seq LIMIT ?',
      ...[account, since, ANSWER_COUNT],
    );
    let size = 0;
    let count = 0;
    for (const row of rows) {
      size += row.size;
      if (size > ANSWER_MAX) break;
      count++;
    }
    const seq = rows[count - 1]?.seq ?? since;
    const envelopes = this.db.all<{ bytes: ArrayBuffer }>(
      'SELECT CAST(envelope AS BLOB) AS bytes FROM mailbox WHERE account = ? AND seq > ? AND seq <= ? ORDER BY seq',
      ...[account, since, seq],
    );
    const left = this.db.get<{ n: number }>('SELECT count(*) AS n FROM mailbox WHERE account = ? AND seq > ?', account, seq);
    const list = envelopes.flatMap(({ bytes }, index) => [Buffer.from(index ? ',' : ''), Buffer.from(bytes)]);
    const tail = `],"seq":${seq},"count":${count},"pending":${left?.n ?? 0}}`;
    return Buffer.concat([Buffer.from('{"envelopes":['), ...list, Buffer.from(tail)]);
  }

  async expire(): Promise<void> {
    // Numbers come from the clock and never lag behind it.
    const first = Date.now() - KEPT;
    const some = 'DELETE FROM mailbox WHERE seq IN (SELECT seq FROM mailbox WHERE seq < ? ORDER BY seq LIMIT 50)';
    while (this.db.isOpen && this.db.run(some, first)) await turn();
  }

  private flush(): void {
    const letters = this.waiting;
    this.waiting = [];
    let places: Place[];
    try {
      places = this.db.transaction(() => letters.map(letter => this.file(letter)));
    } catch (error) {
      for (const letter of letters) letter.refuse(error);
      return;
    }
    letters.forEach(({ sender, envelope, text, settle, refuse }, index) => {
      const place = places[index] as Place;
      if (place instanceof Refusal) refuse(place);
      else if (typeof place === 'string') settle('mailbox');
      else {
        const delivered = this.links.send(place.to, `{"t":"envelope","seq":${place.seq},"env":${text}}`);
        settle(delivered ? 'delivered' : place.seq ? 'mailbox' : 'sent');
        if (place.seq) this.wake.stored(sender, place.to, envelope);
      }
    });
  }

  private file({ sender, envelope, text }: Letter): Place {
    try {
      requireNoSanction(this.db, sender);
    } catch (error) {
      if (error instanceof Refusal) return error;
      throw error;
    }
    const to = canonicalId(envelope.to);
    const recipient = to && this.db.get<{ deleted: number | null }>('SELECT deleted FROM accounts WHERE id = ?', to);
    if (!recipient) return new Refusal(404, 'unknown_recipient');
    // An unknown one may come back after a loss of data, a deleted one never does: its sender need not try again.
    if (recipient.deleted) return new Refusal(410, 'recipient_deleted');
    if (this.db.get('SELECT 1 FROM mailbox WHERE account = ? AND sender = ? AND envelope_id = ?', to, sender, envelope.id)) {
      return 'held';
    }
    const limit = to === sender ? undefined : this.quotas.get(envelope.type);
    const retryAfter = limit?.quota.take(sender);
    if (limit && retryAfter) return new Refusal(429, limit.code, { retryAfter });

    const isAcceptance = envelope.type === T.CONTACT_ACCEPT && !envelope.again;
    if (envelope.type === T.CONTACT_REQUEST || isAcceptance) {
      if (unblock(this.db, sender, to, envelope.ts)) setImmediate(() => this.links.announceBetween(sender, to));
    }
    // Whoever has blocked somebody keeps him from writing, not from leaving
    if (envelope.type === T.CONTACT_REMOVE || envelope.type === T.CONTACT_REJECT) part(this.db, sender, to, envelope.ts);
    if (isBlocked(this.db, to, sender)) return 'dropped';
    if (envelope.type === T.CONTACT_REQUEST) ask(this.db, sender, to);
    // The lists follow the answers themselves: someone who answered while offline never sends the separate request.
    if (isAcceptance && !isBlocked(this.db, sender, to)) join(this.db, sender, to);
    if (envelope.type === T.TYPING) return { to, seq: 0 };

    // Numbers follow the clock, so that they never start again, not even with an empty data folder.
    const row = this.db.get<{ seq: number }>(
      `INSERT INTO mailbox (seq, account, sender, envelope_id, size, envelope)
       VALUES (max(coalesce((SELECT seq FROM sqlite_sequence WHERE name = 'mailbox'), 0) + 1, ?), ?, ?, ?, ?, ?) RETURNING seq`,
      ...[Date.now(), to, sender, envelope.id, text.length, text],
    );
    return { to, seq: (row as { seq: number }).seq };
  }
}
