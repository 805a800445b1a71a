/**
 * The socket of the server link: opening, authentication, the signs of life without which an open socket proves nothing, and the
 * way back after a loss.
 */
import type { ClientFrame, DeviceIdentity, ErrorFrame, Net, ServerFrame } from './net.ts';
import { utf8 } from './octets.ts';
import type { UserId } from './protocol.ts';

/** A socket still connecting after this is lost. */
const CONNECT_GRACE = 12_000;
/** An open socket whose authentication gets no answer is useless. */
const AUTH_TIMEOUT = 8_000;
const PING_INTERVAL = 25_000;
/** How long an answer may take while a file fills the line. */
const BUSY_ANSWER = 10_000;
/** Bytes a millisecond that a slow line still carries, and how long the socket counts as busy with what it was given. */
const SLOW_LINE = 50;
const BUSY_MAX = 30_000;
const RECONNECT_BASE = 500;
const RECONNECT_MAX = 30_000;
/** What the platform says when the network or the page is back. */
const RETURNS = ['online', 'visibilitychange'];

export async function connect(
  net: Net,
  { token, id, device = null }: { token: string | null; id: UserId | null; device?: DeviceIdentity | null },
): Promise<boolean> {
  // Before any wait: an old socket may close meanwhile, and its successor needs the new token.
  net.token = token;
  net.id = id;
  if (device) net.device = device;
  net._manualClose = false;
  for (const type of RETURNS) addEventListener(type, net._onReturn);
  if (net.isOnline) {
    const probed = net.ws;
    if (await net._probe()) return false;
    if (net._manualClose) return false;
    if (net.ws !== probed && net._isLive()) return true;
  }
  net._open({ force: true });
  return true;
}

export async function verify(net: Net, timeout: number): Promise<boolean> {
  if (!net.isOnline) {
    // An attempt that has just begun gets its time, however often this is asked
    if (!net._isLive()) net._reconnectNow('vérification : liaison hors ligne');
    return false;
  }
  const { ws } = net;
  if (await net._probe(net._uploads ? BUSY_ANSWER : timeout)) return true;
  net._dropSocket(ws, 'sonde sans réponse pendant un appel');
  return false;
}

export function disconnect(net: Net): void {
  net._manualClose = true;
  for (const type of RETURNS) removeEventListener(type, net._onReturn);
  net._clearReconnect();
  net._stopPing();
  net.settleSignal();
  net.ws?.close();
}

export function open(net: Net, { force = false }: { force?: boolean }): void {
  if (!net.token || (!force && net._isLive())) return;
  net._clearReconnect();
  release(net);
  net._setStatus('connecting');
  let ws: WebSocket;
  try {
    ws = new WebSocket(net.baseUrl);
  } catch {
    net._scheduleReconnect(); // an address or a policy that forbids the socket; the status says that there is none
    return;
  }
  net.ws = ws;
  net._openedAt = Date.now();
  // A socket that has been replaced says nothing any more.
  const whileCurrent =
    <E>(listener: (event: E) => void) =>
    (event: E) => {
      if (net.ws === ws) listener(event);
    };
  ws.onopen = whileCurrent(() => authenticate(net, ws));
  ws.onmessage = whileCurrent(event => receive(net, event.data));
  ws.onclose = whileCurrent(() => abandon(net));
  // Where the network swallows what it is given, the platform waits for minutes. The wait before the next attempt is over by then.
  net._authTimer = setTimeout(() => {
    if (net.ws === ws && !net._manualClose) net._open({ force: true });
  }, CONNECT_GRACE);
}

function authenticate(net: Net, ws: WebSocket): void {
  net.attempts = 0;
  const { token, device } = net;
  net._send({
    t: 'auth',
    token,
    ...(device && { deviceId: device.id, deviceKey: device.key, deviceNom: device.nom, plateforme: device.plateforme }),
  });
  clearTimeout(net._authTimer);
  net._authTimer = setTimeout(() => {
    if (net.ws !== ws || net.status === 'online') return;
    console.warn('[kelvo] aucune réponse à l’authentification : nouvelle tentative');
    net._dropSocket(ws, 'auth sans réponse');
  }, AUTH_TIMEOUT);
}

/** Ends everything that hangs on the current socket. */
function release(net: Net): void {
  const { ws } = net;
  net.ws = null;
  net._busyUntil = 0;
  clearTimeout(net._authTimer);
  net._stopPing();
  net._failProbes();
  ws?.close();
}

function abandon(net: Net): void {
  release(net);
  net._setStatus('offline');
  net._scheduleReconnect();
}

export function dropSocket(net: Net, ws: WebSocket | null, raison: string): void {
  if (!ws || ws !== net.ws) return;
  if (raison) console.warn('[kelvo] liaison abandonnée :', raison);
  abandon(net);
}

export function scheduleReconnect(net: Net): void {
  if (net._reconnectTimer !== undefined || net._manualClose) return;
  net.attempts += 1;
  const failures = Math.max(net.attempts, net._refusals);
  const delay = Math.min(RECONNECT_MAX, RECONNECT_BASE * 2 ** Math.min(failures, 6)) + Math.random() * 400;
  net._reconnectTimer = setTimeout(() => {
    net._reconnectTimer = undefined;
    if (!net._manualClose) net._open();
  }, delay);
}

export function reconnectNow(net: Net, raison: string): void {
  // An open socket that waits for its authentication has a timer of its own.
  if (net._manualClose || isOpen(net)) return;
  if (raison) console.warn('[kelvo] reprise immédiate :', raison);
  net._open({ force: true });
}

export function isOpen(net: Net): boolean {
  return net.ws?.readyState === WebSocket.OPEN;
}

export function isLive(net: Net): boolean {
  if (net.ws?.readyState === WebSocket.CONNECTING) return Date.now() - net._openedAt < CONNECT_GRACE;
  return isOpen(net);
}

export function probe(net: Net, timeout: number): Promise<boolean> {
  const { ws } = net;
  if (!ws || !isOpen(net)) return Promise.resolve(false);
  return new Promise(resolve => {
    const settle = (alive: boolean) => {
      clearTimeout(timer);
      net._probes.delete(settle);
      resolve(alive);
    };
    const timer = setTimeout(settle, timeout + Math.max(0, net._busyUntil - Date.now()), false);
    net._probes.add(settle);
    // Never through the queue: an answer would say nothing about this socket.
    ws.send(JSON.stringify({ t: 'ping' }));
  });
}

export function settleProbes(net: Net, alive: boolean): void {
  for (const settle of [...net._probes]) settle(alive);
}

/** A ping stands behind what is still being sent: while that goes on, no answer means nothing. */
async function isServing(net: Net, ws: WebSocket): Promise<boolean> {
  for (;;) {
    const backlog = ws.bufferedAmount;
    if (await net._probe(net._uploads ? BUSY_ANSWER : undefined)) return true;
    if (net.ws !== ws || ws.bufferedAmount >= backlog) return false;
  }
}

export function startPing(net: Net): void {
  net._stopPing();
  net._pingTimer = setInterval(async () => {
    const { ws } = net;
    if (!ws || (await isServing(net, ws)) || net.ws !== ws) return;
    // The network has gone without a word: the platform would call this socket open for minutes.
    net._dropSocket(ws, 'sonde périodique sans réponse');
    net._reconnectNow();
  }, PING_INTERVAL);
}

export function send(net: Net, frame: ClientFrame): boolean {
  if (!net.ws || !isOpen(net)) {
    net.queue.push(frame);
    return false;
  }
  const text = JSON.stringify(frame);
  net.ws.send(text);
  const now = Date.now();
  net._busyUntil = Math.min(now + BUSY_MAX, Math.max(now, net._busyUntil) + text.length / SLOW_LINE);
  net._compter(byteLength(text), 0);
  return true;
}

/** What is long was sealed: it has one byte a character, and counting them would take longer than reading it. */
const byteLength = (text: string): number => (text.length > 65_536 ? text.length : utf8(text).length);

function receive(net: Net, text: unknown): void {
  if (typeof text !== 'string') return;
  net._compter(0, byteLength(text));
  net._satisfyProbes(); // the answer to a ping may stand behind many others
  let frame: ServerFrame | null;
  try {
    frame = JSON.parse(text);
  } catch {
    return; // not a frame of ours
  }
  if (frame) net._handleFrame(frame);
}

export function handleFrame(net: Net, frame: ServerFrame): void {
  switch (frame.t) {
    case 'ready':
      clearTimeout(net._authTimer);
      net._refusals = 0;
      net._setStatus('online');
      net._startPing();
      // The backlog goes out before whatever the listeners of "ready" write.
      net._flushQueue();
      net._resendSignals();
      net._announce('ready', frame);
      break;
    case 'presence':
      net._announce('presence', frame);
      break;
    case 'presence:list':
      if (!Array.isArray(frame.items)) break;
      for (const item of frame.items) net._announce('presence', { ...item, initial: true });
      break;
    case 'signal':
      net._announce('signal', { from: frame.from, data: frame.data });
      break;
    case 'signal:undeliverable':
      net._announce('signal-undeliverable', frame);
      break;
    case 'call-declined':
      net._announce('call-declined', frame);
      break;
    case 'pair:join':
      net._announce('pair-join', frame);
      break;
    case 'blob':
      net._announce('blob', frame);
      break;
    case 'envelope':
      net._announce('envelope', { env: frame.env, seq: (typeof frame.seq === 'number' && frame.seq) || null });
      break;
    case 'profile':
      net._announce('profile', frame.profile);
      break;
    case 'relay:ack':
      net._resolveRelay(frame.id, frame.status);
      break;
    case 'error':
      refuse(net, frame);
      break;
    case 'pong':
      net._satisfyProbes();
      break;
  }
}

function refuse(net: Net, frame: ErrorFrame): void {
  const { code, envId, retryAfter = 0 } = frame;
  if (envId) net._resolveRelay(envId, `${code || 'failed'}${retryAfter > 0 ? `:${retryAfter}` : ''}`);
  console.warn('[kelvo] erreur serveur', code);
  if (code) net.refus.set(code, (net.refus.get(code) ?? 0) + 1);
  if (code === 'account_limited') net._announce('limited', frame);
  if (code === 'account_suspended') {
    net._manualClose = true;
    net._announce('suspended', frame);
  }
  if (code === 'auth_failed' || code === 'auth_timeout') {
    net._refusals += 1;
    net._announce('auth-required', undefined);
  }
  net._announce('error', frame);
}
