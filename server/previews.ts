// Reads the title and the description of a page for the card of its link.
import type { IncomingMessage } from 'node:http';
import type { FastifyInstance } from 'fastify';
import { Parser } from 'htmlparser2';
import type { Preview } from '../src/core/transport/answers.ts';
import type { UserId } from '../src/core/transport/protocol.ts';
import { fieldsOf, Quota } from './border.ts';
import { type PublicRequest, publicRequest, publicUrl } from './gate.ts';

/** Everyone has an answer within five seconds. */
const TIME = 4_500;
const REDIRECTS_MAX = 3;
const PAGE_MAX = 1024 * 1024;
/** No head is as deep; the parser's work grows with the square of it. */
const DEPTH_MAX = 100;
/** Where a page has to name its characters. */
const CHARSET_WITHIN = 1024;
const TITLE_MAX = 200;
const DESCRIPTION_MAX = 300;
const VISITS_AT_ONCE = 16;
const KEPT_MAX = 1000;
const KEPT = 3_600_000;
const KEPT_EMPTY = 60_000;

/** One line without the characters that could turn what stands around it. */
function line(text: string | undefined, max: number): string | undefined {
  const clean = (text ?? '').replace(/[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '').replace(/[\s\p{Cc}]+/gu, ' ');
  const cut = clean.trim().slice(0, max);
  return cut.replace(/[\ud800-\udbff]$/, '').trimEnd() || undefined;
}

const charsetIn = (text: string) => /charset\s*=\s*["']?\s*([\w-]+)/i.exec(text)?.[1];

function decoder(type: string, start: Buffer): TextDecoder {
  const named =
    charsetIn(type) ?? charsetIn(/<meta[^>]+charset[^>]*>/i.exec(start.toString('latin1', 0, CHARSET_WITHIN))?.[0] ?? '');
  try {
    return new TextDecoder(named);
  } catch {
    return new TextDecoder(); // No charset that anyone knows.
  }
}

/** Reads a page up to the end of its head. */
async function words(page: IncomingMessage): Promise<Preview> {
  const said = new Map<string, string>();
  let title: string | null = null;
  let depth = 0;
  let ended = false;
  const end = () => {
    ended = true;
    parser.pause();
  };
  const parser = new Parser({
    onopentag(name, { name: label, property = label, content }) {
      if (name === 'title' && !said.has('title')) title = '';
      else if (name === 'meta' && property && content && !said.has(property.toLowerCase()))
        said.set(property.toLowerCase(), content);
      if (name === 'body' || ++depth > DEPTH_MAX) end();
    },
    ontext(text) {
      if (title !== null) title += text;
    },
    onclosetag(name) {
      depth--;
      if (name === 'title' && title !== null) {
        said.set('title', title);
        title = null;
      } else if (name === 'head') end();
    },
  });

  let start = Buffer.alloc(0);
  let text: TextDecoder | undefined;
  let size = 0;
  const read = (bytes: Buffer) => {
    text ??= decoder(page.headers['content-type'] ?? '', bytes);
    parser.write(text.decode(bytes, { stream: true }));
  };
  for await (const bytes of page as AsyncIterable<Buffer>) {
    size += bytes.length;
    if (text) read(bytes);
    else {
      start = Buffer.concat([start, bytes]);
      if (start.length >= CHARSET_WITHIN) read(start);
    }
    if (ended || size >= PAGE_MAX) break;
  }
  if (!text) read(start);
  if (!ended) parser.end();
  return {
    titre: line(said.get('og:title') ?? said.get('title'), TITLE_MAX),
    description: line(said.get('og:description') ?? said.get('description'), DESCRIPTION_MAX),
  };
}

async function visit(address: URL, options: PublicRequest): Promise<Preview> {
  let url = address;
  for (let redirects = 0; redirects <= REDIRECTS_MAX; redirects++) {
    const page = await publicRequest(url, options);
    const { location, 'content-type': type = '', 'content-encoding': encoding = 'identity' } = page.headers;
    const status = page.statusCode ?? 0;
    if (status === 200 && /^text\/html\s*(;|$)/i.test(type) && encoding === 'identity') {
      // The name that was asked for: a false bank would give itself the real one's, or redirect to it.
      return { ...(await words(page)), domaine: address.hostname.replace(/^www\./, '') };
    }
    page.destroy();
    if (status < 300 || status > 399 || !location) break;
    const next = publicUrl(location, url);
    if (!next) break;
    url = next;
  }
  return {};
}

/** Visits the pages that people send each other links to: one visit for everyone who asks, and nothing of it on disk. */
export class Previews {
  private readonly kept = new Map<string, { preview: Promise<Preview>; until: number }>();
  private readonly quota = new Quota(120, 60_000);
  private readonly waiting: (() => void)[] = [];
  private readonly own: PublicRequest['own'];
  private visits = 0;

  constructor(own?: PublicRequest['own']) {
    this.own = own;
  }

  /** Never fails: a refusal would stand in the console of everyone who opens the conversation. */
  async of(address: unknown, account: UserId): Promise<Preview> {
    const url = publicUrl(address);
    if (!url) return {};
    const known = this.kept.get(url.href);
    if (known && known.until > performance.now()) return known.preview;
    if (this.quota.take(account)) return {};

    const entry = { preview: this.visit(url), until: Infinity };
    this.kept.delete(url.href);
    this.kept.set(url.href, entry);
    const [oldest] = this.kept.keys();
    if (this.kept.size > KEPT_MAX && oldest) this.kept.delete(oldest);
    const preview = await entry.preview;
    entry.until = performance.now() + (preview.titre || preview.description ? KEPT : KEPT_EMPTY);
    return preview;
  }

  private async visit(url: URL): Promise<Preview> {
    const signal = AbortSignal.timeout(TIME);
    const late = new Promise<Preview>(resolve => signal.addEventListener('abort', () => resolve({})));
    const headers = { accept: 'text/html', 'accept-encoding': 'identity', 'user-agent': 'Mozilla/5.0 (compatible; Kelva)' };
    const found = this.inTurn(() => (signal.aborted ? {} : visit(url, { headers, signal, own: this.own })));
    return Promise.race([late, found.catch(() => ({}))]);
  }

  private async inTurn<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    if (this.visits < VISITS_AT_ONCE) this.visits++;
    else await new Promise<void>(resolve => this.waiting.push(resolve));
    try {
      return await work();
    } finally {
      const next = this.waiting.shift();
      if (next) next();
      else this.visits--;
    }
  }
}

export function previewRoutes(app: FastifyInstance): void {
  const previews = new Previews();
  app.post('/lien-apercu', async ({ body, session }) => previews.of(fieldsOf(body).url, session.account));
}
