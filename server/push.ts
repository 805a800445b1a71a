// Reaches closed browsers over the push services of their makers.
import { ECDH } from 'node:crypto';
import { lookup } from 'node:dns/promises';
import type { FastifyInstance } from 'fastify';
import { generateRequestDetails, generateVAPIDKeys } from 'web-push';
import type { PushTrial } from '../src/core/transport/answers.ts';
import type { UserId } from '../src/core/transport/protocol.ts';
import { namedDevice, requireNotRemoved, type Session } from './accounts.ts';
import { type Fields, fieldsOf, Quota, Refusal, text } from './border.ts';
import type { Database } from './database.ts';
import { type PublicRequest, publicRequest, publicUrl } from './gate.ts';
import type { House } from './house.ts';
import type { Settings } from './settings.ts';

/** All that a device is told: fixed texts, and for a call which one it is. It is sealed for the browser; its push service reads nothing. */
export interface Notice {
  title: string;
  body: string;
  tag: 'kelvo' | 'kelvo-appel';
  call?: true;
  callId?: string;
}

interface Registration {
  device: string;
  endpoint: string;
  p256dh: string;
  auth: string;
}

const DEVICES_MAX = 20;
const ENDPOINT_MAX = 2048;
const PUSH_TIME = 10_000;
/** As long as the mailbox keeps what the notice announces; a call does not ring for longer than a minute. */
const LIFE = { message: 7 * 24 * 3600, call: 60 };
/** The push service no longer knows the subscription, or no longer lets this server use it. */
const GONE = [403, 404, 410];

/** A subscription that nothing could be sealed for would fail at every push. */
function isSealable({ p256dh, auth }: Fields): boolean {
  if (typeof p256dh !== 'string' || typeof auth !== 'string') return false;
  if (!/^[\w-]{87}=?$/.test(p256dh) || !/^[\w-]{22}(==)?$/.test(auth)) return false; // 65 and 16 bytes
  try {
    ECDH.convertKey(p256dh, 'prime256v1', 'base64url');
    return true;
  } catch {
    return false; // no point of the curve
  }
}

/** The devices that asked to be woken, and the way to them over their browsers' push services. */
export class Pushes {
  /** What browsers know this server by; empty with push off. */
  readonly key: string;
  private readonly db: Database;
  private readonly local: boolean;
  /** Sealing takes a millisecond: a message to a large group must not hold up everybody else's. */
  private turn = Promise.resolve();
  private readonly vapidDetails: { subject: string; publicKey: string; privateKey: string };

  constructor(db: Database, { push, pushLocal, publicUrl: home }: Pick<Settings, 'push' | 'pushLocal' | 'publicUrl'>) {
    this.db = db;
    this.local = pushLocal;
    const keys = this.keys();
    this.key = push ? keys.publicKey : '';
    // Push services want an address to complain to, and some refuse a local one
    this.vapidDetails = { subject: home?.startsWith('https:') ? home : 'mailto:push@kelva.invalid', ...keys };
  }

  add(account: UserId, device: string, subscription: unknown): void {
    const { endpoint, keys } = fieldsOf(subscription);
    const address = text(endpoint, ENDPOINT_MAX, 'bad_subscription');
    const isPublic = publicUrl(address)?.protocol === 'https:';
    const isOurs = this.local && URL.canParse(address) && /^https?:/.test(address);
    const { p256dh, auth } = fieldsOf(keys);
    if (!(isPublic || isOurs) || !isSealable({ p256dh, auth })) throw new Refusal(400, 'bad_subscription');
    this.db.transaction(() => {
      // An address and a device have one row each: whoever named them last has them.
      const row = [account, device, address, p256dh as string, auth as string];
      this.db.run('INSERT OR REPLACE INTO pushes (account, device, endpoint, p256dh, auth) VALUES (?, ?, ?, ?, ?)', ...row);
      this.db.run(
        `DELETE FROM pushes WHERE account = ? AND rowid NOT IN
         (SELECT rowid FROM pushes WHERE account = ? ORDER BY rowid DESC LIMIT ${DEVICES_MAX})`,
        ...[account, account],
      );
    });
  }

  remove(account: UserId, device: string): void {
    this.db.run('DELETE FROM pushes WHERE account = ? AND device = ?', account, device);
  }

  /** Whoever has a device in hand can register it under any name: only the devices that the account lists go on being woken. */
  removeUnlisted(account: UserId): void {
    this.db.run(
      'DELETE FROM pushes WHERE account = ? AND device NOT IN (SELECT id FROM devices WHERE account = ?)',
      ...[account, account],
    );
  }

  devices(account: UserId): string[] {
    if (!this.key) return [];
    return this.db.all<{ device: string }>('SELECT device FROM pushes WHERE account = ?', account).map(({ device }) => device);
  }

  /** Sends to one device, or to all; answers how many push services have accepted it. */
  async send(account: UserId, notice: Notice, device?: string): Promise<number> {
    if (!this.key) return 0;
    const rows = this.db
      .all<Registration>('SELECT device, endpoint, p256dh, auth FROM pushes WHERE account = ?', account)
      .filter(row => device === undefined || row.device === device);
    const accepted = await Promise.all(rows.map(row => this.deliver(row, notice)));
    return accepted.filter(Boolean).length;
  }

  private async deliver({ endpoint, p256dh, auth }: Registration, notice: Notice): Promise<boolean> {
    this.turn = this.turn.then(() => new Promise(resolve => setImmediate(resolve)));
    await this.turn;
    const { headers, body } = generateRequestDetails({ endpoint, keys: { p256dh, auth } }, JSON.stringify(notice), {
      vapidDetails: this.vapidDetails,
      TTL: notice.call ? LIFE.call : LIFE.message,
      urgency: notice.call ? 'high' : 'normal',
      ...(!notice.call && { topic: 'messages' }), // a phone that was off gets one
    });
    const request: PublicRequest = { method: 'POST', headers: headers as Record<string, string>, body };
    const status = await this.post(new URL(endpoint), request).catch(() => 0); // not there, or too slow: it may come back
    if (GONE.includes(status)) this.db.run('DELETE FROM pushes WHERE endpoint = ?', endpoint);
    return status >= 200 && status < 300;
  }

  private async post(url: URL, request: PublicRequest): Promise<number> {
    const own = this.local ? await ownGround(url) : undefined;
    const answer = await publicRequest(url, { ...request, own, signal: AbortSignal.timeout(PUSH_TIME) });
    answer.on('error', () => {}).destroy(); // whoever named the address could answer without end
    return answer.statusCode ?? 0;
  }

  /** Made at the first start: a browser's subscription holds for the key that it was made with. */
  private keys(): { publicKey: string; privateKey: string } {
    const kept = this.db.get<{ public: string; private: string }>('SELECT public, private FROM push_keys');
    if (kept) return { publicKey: kept.public, privateKey: kept.private };
    const keys = generateVAPIDKeys();
    this.db.run('INSERT INTO push_keys (public, private) VALUES (?, ?)', keys.publicKey, keys.privateKey);
    return keys;
  }
}

/** Lets a request through to the operator's own push service, at whatever address and port it stands. */
async function ownGround(url: URL): Promise<PublicRequest['own']> {
  const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80);
  url.port = '';
  const { address, family } = await lookup(url.hostname.replace(/^\[|\]$/g, ''));
  return {
    address,
    port,
    lookup: (_host, { all }, answer) => (all ? answer(null, [{ address, family }]) : answer(null, address, family)),
  };
}

export function pushRoutes(app: FastifyInstance, { db, pushes }: House): void {
  const tests = new Quota(10, 60_000);

  app.get('/push/key', async () => ({ key: pushes.key }));

  /** Under another's name it would go on being woken after its removal. Only a token of an earlier version does not say whose it is. */
  const registered = ({ account, device }: Session, body: unknown) => device || namedDevice(db, account, fieldsOf(body));

  app.post('/push/subscribe', async ({ body, session }) => {
    const device = registered(session, body);
    requireNotRemoved(db, session.account, device);
    pushes.add(session.account, device, fieldsOf(body).subscription);
    return {};
  });

  // Only the maker of an Android package can send over the service that its tokens belong to. The standby request wakes Android.
  app.post('/push/fcm', async () => {
    throw new Refusal(501, 'fcm_absent');
  });

  app.post('/push/unsubscribe', async ({ body, session }) => {
    pushes.remove(session.account, registered(session, body));
    return {};
  });

  app.post('/push/test', async ({ session: { account } }): Promise<PushTrial> => {
    const retryAfter = tests.take(account);
    if (retryAfter) throw new Refusal(429, 'rate_limited', { retryAfter });
    if (!pushes.devices(account).length) return { sent: false, reason: 'not_subscribed' };
    const notice: Notice = { title: 'Kelva', body: 'Les notifications arrivent sur cet appareil.', tag: 'kelvo' };
    return (await pushes.send(account, notice)) ? { sent: true } : { sent: false, reason: 'push_refused' };
  });
}
