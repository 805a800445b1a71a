// Brings an account from one device to another, which have a code in common.
import type { ServerResponse } from 'node:http';
import type { FastifyInstance } from 'fastify';
import type { UserId } from '../src/core/transport/protocol.ts';
import { fieldsOf, hashOf, isRecord, json, Refusal, text } from './border.ts';
import type { House } from './house.ts';

const START_LIFE = 120_000;
/** Time to build, send and fetch an archive on a slow line. A waiting device takes no end that lies 10 minutes ahead. */
const TRANSFER_LIFE = 9 * 60_000;
/** Where the line died on the archive's last bytes, its new device asks once more. */
const RETRY_LIFE = 60_000;
/** Below the minute after which proxies give a silent request up. */
const HOLD = 25_000;
/** An archive of 64 MiB and what stands around it. */
const DEPOSIT_LIMIT = 65 * 1024 * 1024;
/** More than anyone has devices to link, or requests waiting for one of them. */
const RUNNING_MAX = 8;

interface Pairing {
  account: UserId;
  etat: 'attente' | 'rejoint' | 'autorise' | 'depose' | 'refuse';
  expireAt: number;
  /** Its new device shows the code; else a signed-in one does. */
  isScanned: boolean;
  /** The device that shows the code, by the mark that another account's device has read in it. */
  shownBy: string | null;
  /** The one new device that it is for, by its mark: the first that named it, unless the code that was scanned names another. */
  guest: string | null;
  /** What its new device was told when it joined. */
  joined: number;
  /** It was ended because two devices know the code. */
  partage: boolean;
  /** The new device has the archive. */
  recu: boolean;
  /** It has still to say whether it is linked now. Earlier versions say nothing. */
  attendu: boolean;
  /** It has said that it is not. */
  abandon: boolean;
  /** What the new device is told in the state "depose", archive included. */
  answer: Buffer | null;
  /** The waiting device knows that the transfer was authorised. */
  told: boolean;
  /** By which the two agree on what nobody else can read. The first that each names counts. */
  keys: { host?: string; guest?: string };
  /** When each of the two was last heard of. */
  seen: { host: number; guest: number };
  /** Ends the held requests. */
  waiting: Set<() => void>;
  /** The answers that are carrying the archive. */
  carrying: Set<ServerResponse>;
}

const MARK = /^[\w-]{21}$/;

const KEY = /^[\w-]{87}$/;

/** Whether there is something that the new device does not know yet. It names its own key once it has heard the other's. */
const hasNews = ({ etat, told, keys }: Pairing, key?: string) =>
  etat === 'depose' || etat === 'refuse' || (etat === 'autorise' && !told) || (!!keys.host && !key);

/**
 * Hands an archive from a signed-in device to a new one; nothing of it outlives the few minutes that this takes.
 * Archives are kept in memory, one for an account.
 *
 * Whoever sees the code can name the pairing. The new device therefore draws a ticket that it shows to nobody, and only the ticket that
 * came first gets the archive; a second one ends the pairing, since nobody can tell which of the two is the right one.
 */
export function pairingRoutes(app: FastifyInstance, { links, turns }: House): void {
  const pairings = new Map<string, Pairing>();
  const open = { config: { open: true } } as const;

  const codeOf = (body: unknown): string => {
    const { code } = fieldsOf(body);
    if (typeof code !== 'string' || !/^[\w-]{43}$/.test(code)) throw new Refusal(400, 'bad_request');
    return code;
  };
  /** The mark of the device that asks. An older page has no ticket. */
  const guestOf = (body: unknown): string => hashOf(text(fieldsOf(body).ticket ?? '', 64)).slice(0, 21);
  const keyOf = (body: unknown): string | undefined => {
    const { key } = fieldsOf(body);
    if (key !== undefined && !(typeof key === 'string' && KEY.test(key))) throw new Refusal(400, 'bad_request');
    return key;
  };
  const find = (code: string): Pairing | undefined => {
    const pairing = pairings.get(code);
    return pairing && pairing.expireAt > Date.now() ? pairing : undefined;
  };
  /** The pairing that a request names; with an account, only when it is that account's own. */
  const running = (body: unknown, owner?: UserId): Pairing => {
    const pairing = find(codeOf(body));
    if (!pairing || (owner && pairing.account !== owner)) throw new Refusal(404, 'pairing_unknown');
    requireOpen(pairing);
    return pairing;
  };
  const requireOpen = ({ etat, partage, abandon }: Pairing): void => {
    if (abandon) throw new Refusal(409, 'pairing_used');
    if (etat === 'refuse') throw new Refusal(410, partage ? 'pairing_shared' : 'pairing_cancelled');
  };
  const wake = ({ waiting }: Pairing) => {
    for (const end of waiting) end();
  };
  const move = (pairing: Pairing, etat: Pairing['etat'], life: number): void => {
    pairing.etat = etat;
    pairing.expireAt = Date.now() + life;
    wake(pairing);
  };

  /** Once the two have met, people read, walk over and type at their own pace: it lasts for as long as both devices are there. */
  const hear = (pairing: Pairing, from: 'host' | 'guest'): void => {
    const { etat, keys, seen } = pairing;
    seen[from] = Date.now();
    if (keys.host && keys.guest && (etat === 'attente' || etat === 'rejoint'))
      pairing.expireAt = Math.max(pairing.expireAt, Math.min(seen.host, seen.guest) + START_LIFE);
  };

  /** Nobody gets anything any more, nor the rest of what is on its way. What has arrived is the new device's to refuse. */
  const cancel = (pairing: Pairing): void => {
    pairing.answer = null;
    if (!pairing.recu) move(pairing, 'refuse', START_LIFE);
    for (const answer of pairing.carrying) answer.destroy();
  };
  /** The account's devices ask for the state then. */
  const tell = ({ account }: Pairing) => links.send(account, { t: 'pair:join' });

  /** Two devices know the code: neither gets anything. */
  const share = (pairing: Pairing): void => {
    if (pairing.partage || pairing.recu || pairing.abandon) return;
    pairing.partage = true; // also where the other has been refused: the second one reads why it gets nothing
    if (pairing.etat !== 'refuse') cancel(pairing);
    tell(pairing);
  };
  /** Whether a request comes from the pairing's own new device. */
  const admits = (pairing: Pairing, guest: string): boolean => {
    pairing.guest ??= guest;
    // Where the new device shows the code, two accounts have scanned it, and the first has kept its mark back
    const isItsOwn = pairing.guest === guest && pairing.shownBy !== guest;
    if (!isItsOwn) share(pairing);
    return isItsOwn;
  };
  /** The new device does without the account, or can have it no more. */
  const abandon = (pairing: Pairing): void => {
    Object.assign(pairing, { recu: false, abandon: true });
    cancel(pairing);
    tell(pairing);
  };
  const carry = (pairing: Pairing, answer: ServerResponse): void => {
    pairing.carrying.add(answer);
    answer.on('close', () => pairing.carrying.delete(answer));
    answer.on('finish', () => {
      if (pairing.recu || pairing.etat !== 'depose') return;
      pairing.recu = true;
      tell(pairing);
      setTimeout(() => {
        pairing.answer = null;
      }, RETRY_LIFE).unref();
    });
  };

  setInterval(() => {
    for (const [code, { expireAt }] of pairings) if (expireAt <= Date.now()) pairings.delete(code);
  }, 60_000).unref();

  app.post('/pair/start', async ({ body, session: { account } }) => {
    const code = codeOf(body);
    const { guest = null } = fieldsOf(body);
    if (guest !== null && !(typeof guest === 'string' && MARK.test(guest))) throw new Refusal(400, 'bad_request');
    const expireAt = Date.now() + START_LIFE;
    const taken = find(code);
    if (taken) {
      if (guest !== null && !taken.isScanned) {
        if (taken.account !== account) taken.shownBy = guest;
        // Read by a device that has an account, as it may be after a mistake: it gets nothing, and the code goes on waiting for a new one
        if (taken.guest !== guest && !taken.partage) throw new Refusal(409, 'pairing_shown');
      }
      if (taken.account !== account) {
        share(taken); // both have scanned the new device, and the other may have been quick enough to hand it his account
        throw new Refusal(410, 'pairing_shared');
      }
      requireOpen(taken);
      // Two devices of the account may have scanned it
      if (taken.etat !== 'attente' || taken.keys.host !== keyOf(body)) throw new Refusal(409, 'pairing_used');
      taken.expireAt = expireAt; // the first answer got lost
      return { expireAt };
    }
    // One whose code another account has read too stays longest: its new device has yet to hear of it
    const own = [...pairings]
      .filter(([, pairing]) => pairing.account === account)
      .toSorted(([, one], [, other]) => Number(!!one.shownBy) - Number(!!other.shownBy));
    for (const [oldest, pairing] of own.slice(0, 1 - RUNNING_MAX)) {
      pairings.delete(oldest);
      wake(pairing);
    }
    pairings.set(code, {
      account,
      etat: 'attente',
      expireAt,
      isScanned: guest !== null,
      shownBy: null,
      guest,
      joined: 0,
      partage: false,
      recu: false,
      attendu: false,
      abandon: false,
      answer: null,
      told: false,
      keys: { host: keyOf(body) },
      seen: { host: 0, guest: 0 },
      waiting: new Set(),
      carrying: new Set(),
    });
    return { expireAt };
  });

  app.post('/pair/join', open, async ({ body }) => {
    const known = find(codeOf(body));
    const isItsOwn = !!known && admits(known, guestOf(body));
    const pairing = running(body);
    // Its page may have been loaded anew before the archive was installed
    if (pairing.recu && !isItsOwn) throw new Refusal(409, 'pairing_used');
    pairing.keys.guest ??= keyOf(body);
    if (pairing.etat === 'attente') {
      // Whoever scans at the last moment still has time to read the question.
      const expireAt = Date.now() + START_LIFE;
      Object.assign(pairing, { etat: 'rejoint', expireAt, joined: expireAt });
      tell(pairing);
    }
    return { expireAt: pairing.joined };
  });

  // The new device asks again at once after most answers, so the request is held until there is something to say.
  app.post('/pair/wait', open, async (request, reply) => {
    const code = codeOf(request.body);
    const guest = guestOf(request.body);
    const key = keyOf(request.body);
    const held = find(code);
    const isItsOwn = !!held && admits(held, guest);
    if (isItsOwn && key && !held.keys.guest) {
      held.keys.guest = key;
      tell(held);
    }
    if (isItsOwn) hear(held, 'guest');
    if (isItsOwn && !held.recu) held.attendu = fieldsOf(request.body).conclut === true;
    if (isItsOwn && !hasNews(held, key)) {
      if (held.waiting.size >= RUNNING_MAX) wake(held);
      await new Promise<void>(resolve => {
        const end = () => {
          clearTimeout(timer);
          held.waiting.delete(end);
          resolve();
        };
        const timer = setTimeout(end, Math.min(HOLD, held.expireAt - Date.now()));
        held.waiting.add(end);
      });
    }
    const pairing = find(code);
    const isGuest = !!pairing && admits(pairing, guest);
    if (pairing?.etat === 'refuse') return { etat: 'refuse', expireAt: pairing.expireAt, partage: pairing.partage };
    const { etat, expireAt, answer } = pairing ?? {};
    if (isGuest && etat === 'depose' && !answer && pairing.attendu) abandon(pairing); // it was loaded anew too late
    if (!isGuest || (etat === 'depose' && !answer)) return { etat: 'inconnu' };
    if (etat === 'autorise') pairing.told = true;
    if (!answer) return { etat, expireAt, key: pairing.keys.host };
    await turns.take('vast', code, request, reply);
    if (pairing.answer !== answer) return { etat: 'attente' }; // it ended or was sent anew while this one waited for its turn
    carry(pairing, reply.raw);
    return reply.type('application/json').send(answer);
  });

  app.post('/pair/finish', open, async ({ body }) => {
    const pairing = running(body);
    // Where the code was read from the old device's screen, whoever has joined before the right one could hide that he has
    const isAsked = pairing.recu ? pairing.attendu : pairing.isScanned;
    if (!admits(pairing, guestOf(body)) || !isAsked) return {};
    if (fieldsOf(body).lie !== true) abandon(pairing);
    else if (pairing.recu) {
      pairing.attendu = false;
      tell(pairing);
    }
    return {};
  });

  app.post('/pair/state', async ({ body, session: { account } }) => {
    const key = keyOf(body);
    const pairing = find(codeOf(body));
    if (pairing?.account !== account) return { etat: 'inconnu' };
    const { keys } = pairing;
    if (key && !keys.host) {
      keys.host = key;
      wake(pairing);
    }
    hear(pairing, 'host');
    const { etat, expireAt, partage, recu, attendu, abandon } = pairing;
    return { etat, expireAt, partage, recu: recu && !attendu, arrive: recu, abandon, key: keys.guest };
  });

  app.post('/pair/authorize', async ({ body, session: { account } }) => {
    const pairing = running(body, account);
    if (pairing.etat !== 'depose') move(pairing, 'autorise', TRANSFER_LIFE);
    return { expireAt: pairing.expireAt };
  });

  app.post('/pair/deposit', { bodyLimit: DEPOSIT_LIMIT, config: { size: 'vast' } }, async ({ body, session: { account } }) => {
    const pairing = running(body, account);
    const { blob } = fieldsOf(body);
    if (pairing.etat !== 'autorise' && pairing.etat !== 'depose') throw new Refusal(403, 'pairing_not_authorized');
    if (!isRecord(blob)) throw new Refusal(400, 'bad_request');
    if (pairing.recu) return {};
    const archive = json(blob);
    for (const other of pairings.values()) if (other.account === account && other.answer && other !== pairing) cancel(other);
    move(pairing, 'depose', TRANSFER_LIFE);
    const { host } = pairing.keys;
    const key = host ? `"key":"${host}",` : '';
    pairing.answer = Buffer.from(`{"etat":"depose","expireAt":${pairing.expireAt},${key}"blob":${archive}}`);
    return {};
  });

  app.post('/pair/cancel', async ({ body, session: { account } }) => {
    const pairing = find(codeOf(body));
    if (pairing?.account === account) cancel(pairing);
    return {};
  });
}
