import { createECDH, type ECDH, randomBytes } from 'node:crypto';
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { eventually } from './eventually.ts';

const { decrypt } = createRequire(import.meta.url)('http_ece');

export interface Push {
  /** The subscription's name. */
  to: string;
  headers: IncomingHttpHeaders;
  /** What its browser reads; the service itself could not. */
  notice: Record<string, unknown>;
}

/** A browser maker's push service, with the browsers that have subscribed. Its server needs `KELVA_PUSH_LOCAL=1`. */
export class PushService {
  readonly pushes: Push[] = [];
  /** What it answers to a subscription by its name; 201 to the others. */
  readonly answers = new Map<string, number>();
  private readonly browsers = new Map<string, { keys: ECDH; auth: Buffer }>();
  private readonly server: Server;

  private constructor() {
    this.server = createServer(async (request, answer) => {
      const to = request.url!.slice(1);
      const { keys, auth } = this.browsers.get(to)!;
      const sealed = Buffer.concat(await request.toArray());
      const text = decrypt(sealed, { version: 'aes128gcm', privateKey: keys, authSecret: auth.toString('base64url') });
      answer.writeHead(this.answers.get(to) ?? 201).end();
      this.pushes.push({ to, headers: request.headers, notice: JSON.parse(text) });
    });
  }

  static async start(): Promise<PushService> {
    const service = new PushService();
    await new Promise<void>(resolve => service.server.listen(0, '127.0.0.1', resolve));
    return service;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  /** A subscription in the form in which a browser hands it over. */
  subscription(name: string) {
    const keys = createECDH('prime256v1');
    const auth = randomBytes(16);
    const p256dh = keys.generateKeys('base64url');
    this.browsers.set(name, { keys, auth });
    return { endpoint: `${this.url}/${name}`, expirationTime: null, keys: { p256dh, auth: auth.toString('base64url') } };
  }

  /** Takes what has been pushed once there are so many. */
  async next(count = 1): Promise<Push[]> {
    await eventually(() => {
      if (this.pushes.length < count) throw new Error(`${this.pushes.length} of ${count} pushes`);
    });
    return this.pushes.splice(0);
  }

  close(): void {
    this.server.closeAllConnections();
    this.server.close();
  }
}
