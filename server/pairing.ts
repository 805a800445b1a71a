import type { FastifyInstance } from 'fastify';
import type { UserId } from '../src/core/transport/protocol.ts';
import { fieldsOf, isRecord, json, Refusal } from './border.ts';
import type { House } from './house.ts';

const START_LIFE = 120_000;
/** Time to build, send and fetch an archive on a slow line. A waiting device takes no end that lies 10 minutes ahead. */
const TRANSFER_LIFE = 9 * 60_000;
const REFUSED_LIFE = 30_000;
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
  /** What the new device is told in the state "depose", archive included. */
  answer: Buffer | null;
  /** The waiting device knows that the transfer was authorised. */
  told: boolean;
  /** Ends the held requests. */
  waiting: Set<() => void>;
}

/** Whether there is something that the new device does not know yet. */
const hasNews = ({ etat, told }: Pairing) => etat === 'depose' || etat === 'refuse' || (etat === 'autorise' && !told);

/**
 * Hands an archive from a signed-in device to a new one; nothing of it outlives the few minutes that this takes.
 * Archives are kept in memory, one for an account.
 */
export function pairingRoutes(app: FastifyInstance, { links, turns }: House): void {
  const pairings = new Map<string, Pairing>();
  const open = { config: { open: true } } as const;

  const codeOf = (body: unknown): string => {
    const { code } = fieldsOf(body);
    if (typeof code !== 'string' || !/^[\w-]{43}$/.test(code)) throw new Refusal(400, 'bad_request');
    return code;
  };
  const find = (code: string): Pairing | undefined => {
    const pairing = pairings.get(code);
    return pairing && pairing.expireAt > Date.now() ? pairing : undefined;
  };
  /** The pairing that a request names; with an account, only when it is that account's own. */
  const running = (body: unknown, owner?: UserId): Pairing => {
    const pairing = find(codeOf(body));
    if (!pairing || (owner && pairing.account !== owner)) throw new Refusal(404, 'pairing_unknown');
    if (pairing.etat === 'refuse') throw new Refusal(410, 'pairing_cancelled');
    return pairing;
  };
  const move = (pairing: Pairing, etat: Pairing['etat'], life: number): void => {
    pairing.etat = etat;
    pairing.expireAt = Date.now() + life;
    for (const end of pairing.waiting) end();
  };

  const cancel = (pairing: Pairing): void => {
    pairing.answer = null;
    move(pairing, 'refuse', REFUSED_LIFE);
  };

  setInterval(() => {
    for (const [code, { expireAt }] of pairings) if (expireAt <= Date.now()) pairings.delete(code);
  }, 60_000).unref();

  app.post('/pair/start', async ({ body, session: { account } }) => {
    const code = codeOf(body);
    if (find(code)) throw new Refusal(409, 'pairing_used');
    const own = [...pairings].filter(([, pairing]) => pairing.account === account);
    for (const [oldest] of own.slice(0, 1 - RUNNING_MAX)) pairings.delete(oldest);
    const expireAt = Date.now() + START_LIFE;
    pairings.set(code, { account, etat: 'attente', expireAt, answer: null, told: false, waiting: new Set() });
    return { expireAt };
  });

  app.post('/pair/join', open, async ({ body }) => {
    const pairing = running(body);
    if (pairing.etat !== 'attente') throw new Refusal(409, 'pairing_used');
    // Whoever scans at the last moment still has time to read the question.
    Object.assign(pairing, { etat: 'rejoint', expireAt: Date.now() + START_LIFE });
    links.send(pairing.account, { t: 'pair:join' });
    return { expireAt: pairing.expireAt };
  });

  // The new device asks again at once after most answers, so the request is held until there is something to say.
  app.post('/pair/wait', open, async (request, reply) => {
    const code = codeOf(request.body);
    const held = find(code);
    if (held && !hasNews(held)) {
      if (held.waiting.size >= RUNNING_MAX) for (const end of held.waiting) end();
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
    if (!pairing) return { etat: 'inconnu' };
    const { etat, expireAt, answer } = pairing;
    if (etat === 'autorise') pairing.told = true;
    if (!answer) return { etat, expireAt };
    await turns.take('vast', pairing.account, request, reply);
    return reply.type('application/json').send(answer);
  });

  app.post('/pair/state', async ({ body, session: { account } }) => {
    const pairing = find(codeOf(body));
    return pairing?.account === account ? { etat: pairing.etat, expireAt: pairing.expireAt } : { etat: 'inconnu' };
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
    const archive = json(blob);
    for (const other of pairings.values()) if (other.account === account && other.answer && other !== pairing) cancel(other);
    move(pairing, 'depose', TRANSFER_LIFE);
    pairing.answer = Buffer.from(`{"etat":"depose","expireAt":${pairing.expireAt},"blob":${archive}}`);
    return {};
  });

  app.post('/pair/cancel', async ({ body, session: { account } }) => {
    const pairing = find(codeOf(body));
    if (pairing?.account === account) cancel(pairing);
    return {};
  });
}
