/*
 * Lets a test act as an account holder towards a running server, over HTTP and over WebSocket.
 * Creating a person generates keys and signs up; the id and token from the answer are then used by
 * the later requests, envelopes and sockets. A socket stores each incoming frame until a waiting
 * call takes it out, so a test may ask for a frame before or after it arrives.
 */
import { WebSocket } from 'ws';
import { generateIdentity, type IdentityKeys, sign } from '../../src/core/transport/crypto.ts';
import { createEnvelope, type Envelope, type EnvelopeType } from '../../src/core/transport/protocol.ts';
import { registration } from './correspondent.ts';
import type { TestServer } from './server.ts';

/**
 * `body` is parsed JSON when the content type mentions json, otherwise a `Uint8Array`, even for an
 * empty answer.
 */
export interface Answer {
  status: number;
  body: any;
  headers: Headers;
}

/** An account with real keys that speaks to the server as a client does, without a browser. */
export class Person {
  readonly server: TestServer;
  readonly keys: IdentityKeys;
  id = '';
  token = '';

  private constructor(server: TestServer, keys: IdentityKeys) {
    this.server = server;
    this.keys = keys;
  }

  static async create(server: TestServer, name = 'Camille', fields: object = {}): Promise<Person> {
    const person = new Person(server, await generateIdentity());
    const { status, body } = await person.signUp({ name, ...fields });
    if (status !== 200) throw new Error(body.error);
    Object.assign(person, { id: body.id, token: body.token });
    return person;
  }

  /**
   * `fields` are spread last, so a test can replace any part of a valid registration. The answer
   * comes back whatever its status, and `id` and `token` stay as they are; `create` is what stores
   * them.
   */
  async signUp(fields: object = {}): Promise<Answer> {
    return this.request('POST', '/api/accounts', { name: 'Camille', ...(await registration(this.keys)), ...fields });
  }

  /**
   * Signs the nonce of a fresh challenge with the account's key. A refused challenge is returned
   * in place of the login's answer, and a new token is not stored in `token`.
   */
  async login(fields: { deviceId?: string; deviceKey?: string } = {}): Promise<Answer> {
    const challenge = await this.request('POST', '/api/auth/challenge', { id: this.id });
    if (challenge.status !== 200) return challenge;
    const { nonce } = challenge.body;
    const signature = await sign(this.keys.sign.private, nonce);
    return this.request('POST', '/api/auth/verify', { nonce, signature, ...fields });
  }

  /**
   * An empty `token` leaves out the authorization header, which is also how the sign-up in
   * `create` goes out.
   */
  async request(method: string, path: string, body?: unknown, token = this.token): Promise<Answer> {
    const bytes = body instanceof Uint8Array;
    const response = await fetch(this.server.url + path, {
      method,
      headers: {
        'content-type': bytes ? 'application/octet-stream' : 'application/json',
        ...(token && { authorization: `Bearer ${token}` }),
      },
      body: bytes ? new Uint8Array(body) : body === undefined ? undefined : JSON.stringify(body),
    });
    const json = response.headers.get('content-type')?.includes('json');
    return {
      status: response.status,
      body: json ? await response.json() : new Uint8Array(await response.arrayBuffer()),
      headers: response.headers,
    };
  }

  /**
   * `text` is passed as `ct` just as it stands; nothing is encrypted here.
   */
  envelope(to: string, text: string, type: EnvelopeType = 'message'): Envelope {
    return createEnvelope({ from: this.id, to, type, body: { iv: 'AAAAAAAAAAAAAAAA', ct: text } });
  }

  async connect(deviceId = 'laptop'): Promise<Device> {
    const device = new Device(this.server);
    device.send({ t: 'auth', token: this.token, deviceId, deviceNom: deviceId, plateforme: 'web' });
    await device.next('ready');
    return device;
  }
}

/** One socket and the frames that came over it. */
export class Device {
  readonly frames: any[] = [];
  readonly closed: Promise<void>;
  private readonly socket: WebSocket;
  private readonly waiting = new Set<() => void>();
  private opened: Promise<unknown>;

  constructor(server: TestServer) {
    this.socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws`);
    this.opened = new Promise(resolve => this.socket.once('open', resolve));
    this.closed = new Promise(resolve => this.socket.once('close', () => resolve()));
    // Node throws when an `error` event has no listener, so a refused connection would otherwise
    // bring down the test process.
    this.socket.on('error', () => {});
    this.socket.on('message', data => {
      this.frames.push(JSON.parse(String(data)));
      for (const look of this.waiting) look();
    });
  }

  send(frame: object | string): void {
    const text = typeof frame === 'string' ? frame : JSON.stringify(frame);
    if (this.socket.readyState === WebSocket.OPEN) this.socket.send(text);
    else this.opened = this.opened.then(() => this.socket.send(text));
  }

  /** Takes the first frame of a type, now or when it comes. */
  next(type: string, matches: (frame: any) => boolean = () => true): Promise<any> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        // Without this, the abandoned wait would still take a later frame away from the next
        // caller.
        this.waiting.delete(look);
        reject(new Error(`no "${type}" frame; there are ${JSON.stringify(this.frames).slice(0, 500)}`));
      }, 90_000);
      const look = () => {
        const at = this.frames.findIndex(frame => frame.t === type && matches(frame));
        if (at < 0) return;
        clearTimeout(timer);
        this.waiting.delete(look);
        // The frame is removed, so each is handed out once: with ready, pong, pong stored,
        // `next('pong')` takes the one at index 1 and leaves ready, pong.
        resolve(this.frames.splice(at, 1)[0]);
      };
      // Added before the first look, because a look that succeeds deletes itself; added
      // afterwards, it would stay and swallow a later matching frame.
      this.waiting.add(look);
      look();
    });
  }

  /** Sends a ping and waits for its answer: everything sent before has been handled. */
  async settled(): Promise<void> {
    this.send({ t: 'ping' });
    await this.next('pong');
  }

  close(): Promise<void> {
    this.socket.close();
    return this.closed;
  }
}
