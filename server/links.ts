// The sockets of everyone who is connected, and what goes over them.
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import type { WebSocket } from 'ws';
import type { UserId } from '../src/core/transport/protocol.ts';
import { json } from './border.ts';
import type { Database } from './database.ts';

/** An authenticated socket: one page or device of an account. */
export interface Link {
  readonly socket: WebSocket;
  /** What the socket runs over. */
  readonly connection: Socket;
  readonly account: UserId;
  readonly device: string | null;
  /** Hash of the token that it is signed in with. */
  token: string;
  /** When it last sent a frame, in `performance.now()`: a page that the system has frozen keeps its socket. */
  heard: number;
  readonly watched: Set<UserId>;
  /** The one device of each other account that it exchanges signals with. */
  readonly partners: Map<UserId, Link>;
}

/** A reader this far behind is cut off; the mailbox has what it misses. */
const BACKLOG_MAX = 64 * 1024 * 1024;
/** How many people's presence one link may follow. */
export const WATCHED_MAX = 10_000;
/** More than anyone has pages and devices; each may hold a frame of 8 MB that never ends. */
const LINKS_MAX = 50;
/** Shorter than a client repeats its offers. */
const SILENCE_MAX = 5_000;

/** Everything that a socket is told goes through here. */
export function write(socket: WebSocket, frame: object | string): void {
  if (socket.bufferedAmount > BACKLOG_MAX) socket.terminate();
  else socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
}

const probed = new WeakSet<WebSocket>();

/** Cuts a connection off that gives no sign of life: it counts as online, and holds the signals of its account. */
function probe({ socket, connection }: Link): void {
  if (probed.has(socket)) return;
  probed.add(socket);
  // On a slow line the answer waits behind a message that is still arriving, or the question behind one that is leaving.
  const progress = () => connection.bytesRead - socket.bufferedAmount;
  let last = progress();
  const timer = setInterval(() => {
    const now = progress();
    if (now <= last) {
      clearInterval(timer);
      socket.terminate();
    }
    last = now;
  }, SILENCE_MAX).unref();
  socket.once('pong', () => {
    clearInterval(timer);
    probed.delete(socket);
  });
  socket.ping();
}

/** Everyone who is connected: frames to an account, presence, and the signals of direct links. */
export class Links {
  private readonly db: Database;
  private readonly accounts = new Map<UserId, Set<Link>>();
  private readonly watchers = new Map<UserId, Set<Link>>();

  constructor(db: Database) {
    this.db = db;
  }

  open(fields: Omit<Link, 'heard' | 'watched' | 'partners'>): Link {
    const link: Link = { ...fields, heard: performance.now(), watched: new Set(), partners: new Map() };
    const { account } = link;
    const links = this.accounts.get(account) ?? new Set();
    if (links.size >= LINKS_MAX) [...links][0]?.socket.terminate();
    // Whoever comes back from another network has left a dead connection behind.
    for (const other of links) probe(other);
    this.accounts.set(account, links.add(link));
    this.seen(link);
    if (links.size === 1) this.announce(account);
    return link;
  }

  close(link: Link): void {
    const links = this.accounts.get(link.account);
    if (!links?.delete(link)) return;
    for (const partner of link.partners.values()) partner.partners.delete(link.account);
    for (const id of link.watched) {
      const watchers = this.watchers.get(id);
      if (watchers?.delete(link) && !watchers.size) this.watchers.delete(id);
    }
    this.seen(link);
    if (links.size) return;
    this.accounts.delete(link.account);
    this.announce(link.account);
  }

  /** Finds out who is still there. */
  probeAll(): void {
    for (const link of this.all()) probe(link);
  }

  /** Finds out which pages of an account are still there. */
  probe(account: UserId): void {
    for (const link of this.accounts.get(account) ?? []) probe(link);
  }

  /** When a page of a device last spoke. Without an id on either side the account counts as one device. */
  heard(account: UserId, device: string): number {
    let latest = Number.NEGATIVE_INFINITY;
    for (const link of this.accounts.get(account) ?? []) {
      if (!device || !link.device || link.device === device) latest = Math.max(latest, link.heard);
    }
    return latest;
  }

  isOnline(account: UserId): boolean {
    return this.accounts.has(account);
  }

  all(): Link[] {
    return [...this.accounts.values()].flatMap(links => [...links]);
  }

  /** Hands a frame to every connected device; answers whether there was one. */
  send(account: UserId, frame: object | string): boolean {
    const links = this.accounts.get(account);
    if (!links) return false;
    const text = typeof frame === 'string' ? frame : JSON.stringify(frame);
    for (const { socket } of links) write(socket, text);
    return true;
  }

  /** Makes the other devices of an account sign in again; those on the token `kept` go on with its successor, unless they are `removed`. */
  renew(account: UserId, kept: string | null, successor: string, removed?: string): void {
    for (const link of this.accounts.get(account) ?? []) {
      if (link.token === kept && (link.device ?? '') !== removed) link.token = successor;
      else {
        this.refuse(link, 'auth_failed');
        this.close(link); // a device that does not answer would stay the one that others signal to
      }
    }
  }

  /** Has everybody end the direct links to an account and make new ones: a removed device lets go of none by itself. */
  partWith(account: UserId): void {
    this.db.run('UPDATE accounts SET parted = ? WHERE id = ?', randomUUID(), account);
    for (const { account: watcher, socket } of this.watchers.get(account) ?? []) {
      write(socket, { t: 'presence', ...this.presence([account], watcher)[0], online: false });
    }
    this.announce(account);
  }

  /** Closes every link of an account that is gone; the device that asked for it needs no telling. */
  end(account: UserId, asking: string): void {
    for (const link of this.accounts.get(account) ?? []) {
      if (link.token === asking) link.socket.close();
      else this.refuse(link, 'auth_failed');
    }
  }

  watch(link: Link, ids: UserId[]): void {
    for (const id of ids) {
      if (link.watched.size >= WATCHED_MAX) break;
      link.watched.add(id);
      this.watchers.set(id, (this.watchers.get(id) ?? new Set()).add(link));
    }
    write(link.socket, { t: 'presence:list', items: this.presence(ids, link.account) });
  }

  /** Tells those who watch an account, or only one of them, whether it is there. */
  announce(account: UserId, only?: UserId): void {
    for (const { account: watcher, socket } of this.watchers.get(account) ?? []) {
      if (only && watcher !== only) continue;
      write(socket, { t: 'presence', ...this.presence([account], watcher)[0] });
    }
  }

  /** Two accounts see each other anew: one has blocked the other, or no longer does. */
  announceBetween(a: UserId, b: UserId): void {
    this.announce(a, b);
    this.announce(b, a);
  }

  /**
   * Passes a signal on. Between two accounts all signals run between one device of each, chosen by the first:
   * an offer that several devices answered would never become a link.
   */
  signal(from: Link, to: UserId, data: unknown): void {
    const frame = json({ t: 'signal', from: from.account, data });
    const speaking = [...(this.accounts.get(from.account) ?? [])].find(link => link.partners.has(to));
    if (speaking && speaking !== from) return;
    const partner = from.partners.get(to) ?? [...(this.accounts.get(to) ?? [])].at(-1);
    if (!partner || to === from.account || this.blocked(from.account, to)) {
      write(from.socket, { t: 'signal:undeliverable', to });
      return;
    }
    from.partners.set(to, partner);
    partner.partners.set(from.account, from);
    write(partner.socket, frame);
  }

  /** How accounts appear to one that asks; a list of ten thousand is one question to the database. */
  private presence(ids: UserId[], viewer: UserId): { id: UserId; online: boolean; lastSeen: number | null; parted?: string }[] {
    const rows = this.db.all<{ id: UserId; lastSeen: number | null; parted: string | null; blocked: number }>(
      `SELECT value AS id, last_seen AS lastSeen, parted,
       EXISTS (SELECT 1 FROM blocks WHERE (account = value AND blocked = ?) OR (account = ? AND blocked = value)) AS blocked
       FROM json_each(?) LEFT JOIN accounts ON accounts.id = value`,
      ...[viewer, viewer, JSON.stringify(ids)],
    );
    return rows.map(({ id, lastSeen, parted, blocked }) =>
      blocked ? { id, online: false, lastSeen: null } : { id, online: this.isOnline(id), lastSeen, parted: parted ?? undefined },
    );
  }

  private blocked(a: UserId, b: UserId): boolean {
    return !!this.db.get(
      'SELECT 1 FROM blocks WHERE (account = ? AND blocked = ?) OR (account = ? AND blocked = ?)',
      ...[a, b, b, a],
    );
  }

  private refuse({ socket }: Link, code: string): void {
    write(socket, { t: 'error', code });
    socket.close();
  }

  private seen({ account, device }: Link): void {
    const now = Date.now();
    this.db.note('UPDATE accounts SET last_seen = ? WHERE id = ? AND deleted IS NULL', now, account);
    if (device) this.db.note('UPDATE devices SET last_seen = ? WHERE account = ? AND id = ?', now, account, device);
  }
}
