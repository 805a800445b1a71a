// Long requests wait for their turn, so that nobody can fill the memory.
import type { IncomingMessage } from 'node:http';
import type { FastifyReply, FastifyRequest } from 'fastify';
import type { UserId } from '../src/core/transport/protocol.ts';
import { Refusal } from './border.ts';

/**
 * How many requests an account may have under way whose body or answer has up to 8 MB (large) or 64 MB (vast). Blocks of files and readings
 * of the mailbox have lines of their own: a phone that changes networks leaves photos and files half sent each time, which count for two
 * minutes, and messages would wait.
 */
const AT_ONCE = { large: 8, block: 8, mailbox: 8, vast: 3 } as const;
const WAITING_MAX = 1000;
/** All that a request needs that brings neither a picture nor something sealed. */
export const BODY_MAX = 16 * 1024;
/** How many longer bodies may be on their way from people who have no account yet. */
const STRANGERS_MAX = 50;

export type Size = keyof typeof AT_ONCE;

/** Keeps one account, and strangers together, from filling the memory with what they send slowly or do not read. */
export class Turns {
  private readonly lines = new Map<string, { busy: number; waiting: (() => void)[] }>();
  private readonly begun = new Set<FastifyRequest>();
  private readonly strangers = new Set<IncomingMessage>();

  /**
   * Resolves when it is this request's turn, which lasts until its answer is written or its connection gone. `who` is an account or, where
   * a secret takes the place of its token, that secret's mark: it may be another's, who could hold up the account.
   */
  async take(size: Size, who: string, request: FastifyRequest, { raw: answer }: FastifyReply): Promise<void> {
    const { socket } = request.raw;
    const key = `${size} ${who}`;
    const line = this.lines.get(key) ?? { busy: 0, waiting: [] };
    this.lines.set(key, line);
    if (line.waiting.length >= WAITING_MAX) throw new Refusal(429, 'rate_limited', { retryAfter: 1 });
    this.begun.add(request);
    if (line.busy < AT_ONCE[size]) line.busy++;
    else await new Promise<void>(resolve => line.waiting.push(resolve));

    const end = () => {
      this.begun.delete(request);
      answer.off('close', end);
      socket.off('close', end);
      const next = line.waiting.shift();
      if (next) next();
      else if (!--line.busy) this.lines.delete(key);
    };
    if (socket.destroyed) {
      end();
      throw new Refusal(400, 'bad_request'); // Nobody is there to read it.
    }
    // An answer that waits behind others of its connection is not told when that one ends.
    socket.setMaxListeners(0).on('close', end);
    answer.on('close', end);
  }

  /** Ends what a device has begun that was removed: it could hold the turns of the others for ever. */
  end(account: UserId, device: string): void {
    for (const { session, raw } of this.begun) {
      if (session?.account === account && (session.device ?? '') === device) raw.socket.destroy();
    }
  }

  /**
   * Lets a long body in from someone without an account. One too many ends the one that began first:
   * in a line, whoever sends slowly would keep everybody else from signing up.
   */
  admitStranger({ raw }: FastifyRequest): void {
    if (Number(raw.headers['content-length']) <= BODY_MAX) return; // not a number: of unknown length
    const [oldest] = this.strangers;
    if (oldest && this.strangers.size >= STRANGERS_MAX) {
      this.strangers.delete(oldest);
      oldest.destroy();
    }
    this.strangers.add(raw);
    raw.once('close', () => this.strangers.delete(raw));
  }
}
