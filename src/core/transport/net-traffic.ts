/** What travels over the server link: HTTP requests, relayed envelopes, signals, and the frames that wait for the socket. */
import type { ApiError, ApiRequest, ClientFrame, Net, RelayResult, SignalFrame } from './net.ts';
import { isOpen } from './net-socket.ts';
import { utf8 } from './octets.ts';
import type { Envelope, UserId } from './protocol.ts';
import type { LinkSignal } from './rtc.ts';

const RELAY_TIMEOUT = 4_000;
const RELAY_ANSWER = 20_000;
/** How long a request that names no time of its own waits for its answer, and an answer for its next piece. */
const PATIENCE = 30_000;
/** What an older request still gets once a new socket has shown that the network is there. */
const OVERTAKEN_GRACE = 1_000;
/** Bytes a millisecond: a line that carries fewer counts as dead. */
const SLOWEST_LINE = 10;
const SIGNAL_RETRY_INTERVAL = 2_500;
const SIGNAL_RETRIES = 4;
const HELD_SIGNALS_MAX = 16;

export interface BinaryRequest {
  method?: string;
  body?: Blob | BufferSource;
  token?: string | null;
  contentType?: string;
  answerWithin?: number;
  /** Milliseconds without a byte on its way after which a long upload has failed. */
  silence?: number;
  /** Is told how many bytes of such an upload have left. */
  onMoved?: (bytes: number) => void;
}

/** Where a refusal is not about the token. */
const SIGNING_IN = /^\/api\/(auth|accounts)\b/;

/**
 * Asks once more when the server no longer takes the token: another page, or a request whose answer got lost, had it changed. The
 * server has done nothing until then.
 */
async function admitted<T>(net: Net, path: string, token: string | null | undefined, ask: (token?: string | null) => Promise<T>) {
  try {
    return await ask(token);
  } catch (error) {
    const isOutdated = (error as ApiError).message === 'auth_failed' && (token || net.token) && !SIGNING_IN.test(path);
    const successor = isOutdated && (await net.renew?.());
    if (!successor) throw error;
    return ask(successor);
  }
}

export const api = (net: Net, path: string, { token, ...options }: ApiRequest): Promise<any> =>
  admitted(net, path, token, token => request(net, path, { token, ...options }));

export const brut = (net: Net, path: string, { token, ...options }: BinaryRequest): Promise<Response> =>
  admitted(net, path, token, token => binary(net, path, { token, ...options }));

async function request(net: Net, path: string, options: ApiRequest): Promise<any> {
  const { method = 'GET', body, token, answerWithin, keepalive } = options;
  const text = body === undefined ? undefined : JSON.stringify(body);
  const headers = { 'content-type': 'application/json', ...authorization(net, token) };
  const size = text ? utf8(text).length : 0;
  const response = await exchange(net, path, { method, headers, body: text, keepalive }, size, answerWithin, PATIENCE);
  const answer = parse(
    await unlessSilent(response)
      .text()
      .catch(cause => (response.ok ? unreachable(cause) : '')),
  );
  if (!response.ok) throw refusal(response, answer);
  return answer;
}

async function binary(
  net: Net,
  path: string,
  { method = 'GET', body, token, contentType = 'application/octet-stream', answerWithin, silence, onMoved }: BinaryRequest,
): Promise<Response> {
  const headers = { ...(body && { 'content-type': contentType }), ...authorization(net, token) };
  const size = body ? (body instanceof Blob ? body.size : body.byteLength) : 0;
  if (size) net._uploads += 1;
  const answer = silence
    ? upload(net, path, { method, headers, body }, silence, onMoved)
    : exchange(net, path, { method, headers, body }, size, answerWithin);
  const response = await answer.finally(() => {
    if (size) net._uploads -= 1;
  });
  if (!response.ok) throw refusal(response, parse(await response.text().catch(() => '')));
  return response;
}

function authorization(net: Net, token?: string | null): Record<string, string> {
  const bearer = token || net.token;
  return bearer ? { authorization: `Bearer ${bearer}` } : {};
}

async function exchange(
  net: Net,
  path: string,
  init: RequestInit,
  size: number,
  answerWithin?: number,
  patience?: number,
): Promise<Response> {
  const send = (signal?: AbortSignal) => fetch(net.httpBase + path, { ...init, signal });
  const time = answerWithin ?? patience;
  const sent = time ? whileAlive(answerWithin ? net : null, time + size / SLOWEST_LINE, send) : send();
  const response = await sent.catch(unreachable);
  net._compter(size, Number(response.headers.get('content-length')));
  return response;
}

/**
 * The same answer, which fails once it falls silent, however slowly it comes: the platform would wait for it for minutes. `onMoved` is told
 * how many bytes have come.
 */
export function unlessSilent({ body }: Response, onMoved?: (bytes: number) => void): Response {
  let bytes = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const listen = (answer: TransformStreamDefaultController) => {
    clearTimeout(timer);
    timer = setTimeout(() => answer.error(new Error('serveur injoignable')), PATIENCE);
  };
  const pieces = new TransformStream({
    start: listen,
    transform: (piece: Uint8Array, answer) => {
      listen(answer);
      bytes += piece.byteLength;
      onMoved?.(bytes);
      answer.enqueue(piece);
    },
    flush: () => clearTimeout(timer),
  });
  return new Response(body?.pipeThrough(pieces));
}

/**
 * Gives a request up that is not answered in time, or, with a `net`, whose connection is dead without anybody having said so: a
 * socket that opens meanwhile would have to wait for nothing.
 */
async function whileAlive<T>(net: Net | null, time: number, send: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const request = new AbortController();
  const giveUp = () => request.abort();
  let timer = setTimeout(giveUp, time);
  const hurry = () => {
    clearTimeout(timer);
    timer = setTimeout(giveUp, OVERTAKEN_GRACE);
  };
  net?.addEventListener('ready', hurry);
  try {
    return await send(request.signal);
  } finally {
    clearTimeout(timer);
    net?.removeEventListener('ready', hurry);
  }
}

/**
 * Sends bytes for as long as they move, however slowly. A line that dies says nothing, and the platform would wait for minutes; only
 * this older kind of request tells how far it has come.
 */
async function upload(
  net: Net,
  path: string,
  { method, headers, body }: Upload,
  silence: number,
  onMoved?: (bytes: number) => void,
): Promise<Response> {
  const request = new XMLHttpRequest();
  let timer = 0;
  const watch = () => {
    clearTimeout(timer);
    timer = self.setTimeout(() => request.abort(), silence);
  };
  request.open(method, net.httpBase + path);
  for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
  request.upload.addEventListener('progress', ({ loaded }) => {
    watch();
    onMoved?.(loaded);
  });
  const ended = new Promise(resolve => request.addEventListener('loadend', resolve));
  watch();
  request.send(body);
  await ended;
  clearTimeout(timer);
  if (!request.status) unreachable(new Error('interrupted'));
  net._compter(body instanceof Blob ? body.size : (body?.byteLength ?? 0), request.responseText.length);
  return new Response(request.responseText || null, { status: request.status });
}

interface Upload {
  method: string;
  headers: Record<string, string>;
  body?: Blob | BufferSource;
}

function unreachable(cause: unknown): never {
  throw Object.assign(new Error('serveur injoignable', { cause }), { offline: true as const }) satisfies ApiError;
}

/** What the server says it has done; without its JSON a proxy or a network's sign-in page answered, and it has not heard of it. */
export function answered<T>(answer: T): NonNullable<T> {
  if (!answer) unreachable(new Error('réponse illisible'));
  return answer;
}

/** Whether the server may have done what was asked all the same: its answer got lost, or a proxy gave up waiting for it. */
export const isUnanswered = ({ offline, status, data }: ApiError): boolean => !!offline || (!!status && !data);

function parse(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    return null; // empty, or the page of a proxy
  }
}

function refusal(response: Response, data: any): ApiError {
  return Object.assign(new Error(data?.error || data?.message || `HTTP ${response.status}`), { status: response.status, data });
}

export function relay(net: Net, envelope: Envelope, needsNews = false): Promise<RelayResult> {
  if (!isOpen(net)) return relayOverHttp(net, envelope);
  const { ws } = net;
  return new Promise(settle => {
    let isAnswered = false;
    const timer = setTimeout(async () => {
      const mayAsk = !needsNews || (net.ws === ws && (await net.verify()));
      if (isAnswered) return;
      if (net.pendingRelays.get(envelope.id)?.timer === timer) net.pendingRelays.delete(envelope.id);
      settle(mayAsk ? relayOverHttp(net, envelope) : 'unanswered');
    }, RELAY_TIMEOUT);
    const answer = (result: RelayResult) => {
      isAnswered = true;
      settle(result);
    };
    net.pendingRelays.set(envelope.id, { settle: answer, timer });
    net._send({ t: 'relay', env: envelope });
  });
}

export function relayAtLast(net: Net, envelope: Envelope): void {
  const headers = { 'content-type': 'application/json', ...authorization(net) };
  const request = { method: 'POST', headers, body: JSON.stringify({ envelope }), keepalive: true };
  fetch(`${net.httpBase}/api/relay`, request).catch(() => {}); // nobody is left to tell
}

async function relayOverHttp(net: Net, envelope: Envelope): Promise<RelayResult> {
  const { ws } = net;
  try {
    const request = { method: 'POST', body: { envelope }, answerWithin: RELAY_ANSWER };
    const answer = await net.api<{ status?: RelayResult } | null>('/api/relay', request);
    // Without JSON it was not the server that answered, but a proxy or a network's sign-in page.
    return answer ? answer.status || 'sent' : 'failed';
  } catch (error) {
    if ((error as ApiError).offline && net.isOnline && net.ws !== ws) return relay(net, envelope); // the network is back
    return net._statutRelaisDepuisErreur(error as ApiError);
  }
}

export function relayStatusOfError({ message, data }: ApiError): RelayResult {
  const code = String(data?.error || message);
  if (code === 'recipient_deleted') return code;
  if (!code.startsWith('quota_')) return 'failed';
  return data?.retryAfter > 0 ? `${code}:${data.retryAfter}` : code;
}

export function resolveRelay(net: Net, id: string, result: RelayResult): void {
  const waiting = net.pendingRelays.get(id);
  if (!waiting) return;
  clearTimeout(waiting.timer);
  net.pendingRelays.delete(id);
  waiting.settle(result);
}

function isRepeated(frame: ClientFrame): frame is SignalFrame {
  return frame.t === 'signal' && (frame.data.kind === 'offer' || frame.data.kind === 'answer');
}

export function signalTo(net: Net, peerId: UserId, data: LinkSignal): boolean {
  const frame: SignalFrame = { t: 'signal', to: peerId, data };
  // A repeated candidate describes a path that no longer exists; only offers and answers are worth it.
  if (!isRepeated(frame)) return net._send(frame);
  if (isOpen(net)) {
    net._send(frame);
    net._retrySignal(frame);
  } else {
    net.pendingSignals = [...net.pendingSignals, frame].slice(-HELD_SIGNALS_MAX);
  }
  return true;
}

export function retrySignal(net: Net, frame: SignalFrame): void {
  let tries = 0;
  const timer = setInterval(() => {
    tries += 1;
    if (net.retryingSignals.has(timer) && tries <= SIGNAL_RETRIES) {
      net._send(frame);
    } else {
      clearInterval(timer);
      net.retryingSignals.delete(timer);
    }
  }, SIGNAL_RETRY_INTERVAL);
  net.retryingSignals.set(timer, frame);
}

export function resendSignals(net: Net): void {
  const held = net.pendingSignals;
  net.pendingSignals = [];
  for (const frame of held) {
    if (net._send(frame)) net._retrySignal(frame);
  }
}

export function settleSignal(net: Net, peerId?: UserId | null): void {
  const concerns = (frame: SignalFrame) => !peerId || frame.to === peerId;
  for (const [timer, frame] of net.retryingSignals) {
    if (!concerns(frame)) continue;
    clearInterval(timer);
    net.retryingSignals.delete(timer);
  }
  net.pendingSignals = net.pendingSignals.filter(frame => !concerns(frame));
  // Repeats that fell due while the socket was down.
  net.queue = net.queue.filter(frame => !(isRepeated(frame) && concerns(frame)));
}

export function flushQueue(net: Net): void {
  const waiting = net.queue;
  net.queue = [];
  for (const frame of waiting) net._send(frame);
}
