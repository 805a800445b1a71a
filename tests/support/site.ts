import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, request, type Server, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { build } from 'vite';
import { APP_BUILD } from '../../src/core/transport/protocol.ts';
import type { TestServer } from './server.ts';

declare global {
  /** The builds that the page's first script and the conversation's come from. */
  var builds: { app?: string; chat?: string };
}

const MARKED = { app: /src\/app\.ts$/, chat: /src\/ui\/conversation\/chat\.ts$/ };
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.webmanifest': 'application/manifest+json',
};

/** Builds the application with a mark of its own, and with another number if wanted. Returns its folder. */
export async function buildSite(mark: string, number = APP_BUILD): Promise<string> {
  const outDir = mkdtempSync(join(tmpdir(), 'kelva-build-'));
  const renumber = (code: string) => code.replaceAll(APP_BUILD, number);
  process.env.NODE_ENV = 'production'; // the test runner's own would make it a build for developers
  await build({
    logLevel: 'error',
    build: { outDir, emptyOutDir: true },
    plugins: [
      {
        name: 'marks',
        enforce: 'post',
        transform(code, id) {
          if (id.endsWith('src/core/transport/protocol.ts')) return renumber(code);
          const part = Object.entries(MARKED).find(([, file]) => file.test(id))?.[0];
          return part && `${code}\n(globalThis.builds ??= {}).${part} = '${mark}';`;
        },
        generateBundle(_options, bundle) {
          const worker = bundle['sw.js'];
          if (worker?.type === 'chunk') worker.code = renumber(worker.code);
        },
      },
    ],
  });
  return outDir;
}

/** One address with whichever build stands behind it now; everything else is the real server's. */
export class Site {
  private readonly server: Server;
  private readonly sockets = new Set<Socket>();
  private readonly target: TestServer;
  private folder = '';
  /** How many more files are handed out before the line goes dead. */
  private left = Number.POSITIVE_INFINITY;
  private successor: { folder: string; after: number } | null = null;
  private silent = '';
  private answerLate = () => {};
  /** A notice stands in the place of every script and style. */
  isClosed = false;
  url = '';

  private constructor(target: TestServer) {
    this.target = target;
    this.server = createServer((from, to) => this.answer(from, to));
    this.server.on('connection', socket => {
      this.sockets.add(socket);
      socket.on('error', () => {});
      socket.on('close', () => this.sockets.delete(socket));
    });
    this.server.on('upgrade', (from, socket: Socket, head) => {
      if (this.left <= 0) return socket.destroy();
      const onward = connect(target.port, '127.0.0.1', () => {
        const headers = from.rawHeaders.flatMap((name, at, all) => (at % 2 ? [] : `${name}: ${all[at + 1]}`));
        onward.write(`${from.method} ${from.url} HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`);
        onward.write(head);
        socket.pipe(onward).pipe(socket);
      });
      onward.on('error', () => socket.destroy());
      socket.on('close', () => onward.destroy());
    });
  }

  static async open(target: TestServer, folder: string): Promise<Site> {
    const site = new Site(target);
    site.serve(folder);
    await new Promise<void>(resolve => site.server.listen(0, '127.0.0.1', resolve));
    site.url = `http://localhost:${(site.server.address() as AddressInfo).port}`;
    return site;
  }

  /** Puts another build in the place of the present one, whose files are gone: now, or after so many more files. */
  serve(folder: string, after = 0): void {
    if (after) this.successor = { folder, after };
    else this.folder = folder;
  }

  /** The line goes dead: now, or after so many more files. */
  fail(after = 0): void {
    this.left = after;
    if (!after) for (const socket of this.sockets) socket.destroy();
  }

  /** The next request for this file gets no answer, and no end either, until the returned function is called. */
  ignore(path: string): () => void {
    this.silent = path;
    return () => this.answerLate();
  }

  recover(): void {
    this.left = Number.POSITIVE_INFINITY;
  }

  async close(): Promise<void> {
    this.fail();
    await new Promise(resolve => this.server.close(resolve));
  }

  private answer(from: IncomingMessage, to: ServerResponse): void {
    const { pathname } = new URL(from.url!, this.url);
    if (this.left <= 0) from.socket.destroy();
    else if (pathname === this.silent) {
      this.silent = '';
      this.answerLate = () => this.answer(from, to);
    } else if (pathname.startsWith('/api/')) this.passOn(from, to);
    else this.handOut(pathname, to);
  }

  private handOut(pathname: string, to: ServerResponse): void {
    this.left -= 1;
    if (this.successor && this.successor.after-- <= 0) {
      this.folder = this.successor.folder;
      this.successor = null;
    }
    try {
      const path = pathname.endsWith('/') ? `${pathname}index.html` : pathname;
      const lasting = pathname.startsWith('/assets/');
      if (lasting && this.isClosed) {
        to.writeHead(200, { 'content-type': 'Text/HTML', 'cache-control': 'max-age=3600' });
        to.end('<h1>Maintenance</h1>');
        return;
      }
      const content = readFileSync(join(this.folder, path));
      const cache = lasting ? 'public, max-age=31536000, immutable' : 'no-cache';
      to.writeHead(200, { 'content-type': TYPES[extname(path)] ?? 'application/octet-stream', 'cache-control': cache });
      to.end(content);
    } catch {
      to.writeHead(404).end();
    }
  }

  private passOn(from: IncomingMessage, to: ServerResponse): void {
    const { method, url: path, headers } = from;
    const onward = request({ port: this.target.port, host: '127.0.0.1', method, path, headers }, answer => {
      to.writeHead(answer.statusCode!, answer.headers);
      answer.pipe(to);
    });
    onward.on('error', () => to.destroy());
    from.pipe(onward);
  }
}
