/*
 * Checks how the link copes with silence: when a socket is dropped, when a request fails, and
 * whether a waiting relay goes over to HTTP. Fake timers carry each test through its waits, while
 * plain objects stand in for sockets and a spy for `fetch`. The hooks install the clock before a
 * test sets any timer and undo the spies afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Net } from './net.ts';
import { createEnvelope } from './protocol.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('a socket without an answer is given up, but not while it is still sending something large', async () => {
  const net = new Net();
  const socket = { readyState: WebSocket.OPEN, bufferedAmount: 500_000, send: vi.fn(), close: vi.fn() };
  net.ws = socket as unknown as WebSocket;
  net._open = vi.fn();
  net._startPing();
  await vi.advanceTimersByTimeAsync(25_000);
  // The backlog shrinks in each wait, 500,000 to 300,000 to 100,000 to 0, and that progress keeps
  // the socket. The wait after the loop starts at 0 and brings neither progress nor an answer.
  for (const backlog of [300_000, 100_000, 0]) {
    socket.bufferedAmount = backlog;
    await vi.advanceTimersByTimeAsync(3000);
    expect(net.ws).toBe(socket);
  }
  await vi.advanceTimersByTimeAsync(3000);
  expect([net.ws, socket.send.mock.calls.length]).toEqual([null, 4]);
  expect(net._open).toHaveBeenCalledOnce();
});

test.each<[string, (signal: AbortSignal) => Promise<Response>]>([
  ['never comes', signal => new Promise((_, reject) => signal.addEventListener('abort', reject))],
  ['stops midway', async () => new Response(new ReadableStream({ start: body => body.enqueue(new Uint8Array(1)) }))],
])('a request whose answer %s ends by itself', async (_, answer) => {
  vi.useFakeTimers();
  vi.spyOn(globalThis, 'fetch').mockImplementation((_, init) => answer(init!.signal!));
  // The expectation is attached before the clock moves, so the rejection finds a handler. Both
  // cases run out after 30 s: the first by the abort, the second by the silence after its single
  // byte.
  const ended = expect(new Net().api('/api/me')).rejects.toMatchObject({ offline: true });
  for (let second = 0; second < 90; second++) await vi.advanceTimersByTimeAsync(1000);
  await ended;
});

test('what needs the news is sent by a request where the socket is slow, and not where it has died without a word', async () => {
  const request = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('{"status":"mailbox"}'));
  const net = new Net();
  net._open = vi.fn();
  const socket = { readyState: WebSocket.OPEN, send: vi.fn(), close: vi.fn() } as unknown as WebSocket;
  Object.assign(net, { ws: socket, status: 'online' });
  const envelope = createEnvelope({ from: 'kl-2222-2222', to: 'kl-3333-3333', type: 'message', body: { iv: '', ct: '' } });
  const results: string[] = [];
  for (const isAlive of [true, false]) {
    const result = net.relay(envelope, true);
    await vi.advanceTimersByTimeAsync(4000);
    // At 4 s the relay's timer has started `verify`. Settling the probe lets the first round go to
    // HTTP; the second gets no answer within 3 s and ends as "unanswered" without a `fetch`.
    if (isAlive) net._satisfyProbes();
    await vi.advanceTimersByTimeAsync(3000);
    results.push(await result);
  }
  expect([results, request.mock.calls.length, net.ws]).toEqual([['mailbox', 'unanswered'], 1, null]);
});

test('a photo for a group that a slow line takes long to carry costs nobody his socket', async () => {
  const request = vi.spyOn(globalThis, 'fetch');
  const net = new Net();
  net._open = vi.fn();
  const socket = { readyState: WebSocket.OPEN, bufferedAmount: 0, send: vi.fn(), close: vi.fn() } as unknown as WebSocket;
  Object.assign(net, { ws: socket, status: 'online' });
  const send = (ct: string) =>
    net.relay(createEnvelope({ from: 'kl-2222-2222', to: 'kl-3333-3333', type: 'message', body: { iv: '', ct } }), true);
  const results = [send('x'.repeat(1_000_000)), send('look')];
  await vi.advanceTimersByTimeAsync(18_000);
  // Both ids are still here only because `verify` has not settled since 4 s; either outcome would
  // have removed them.
  for (const id of [...net.pendingRelays.keys()]) net._resolveRelay(id, 'mailbox');
  expect([await Promise.all(results), request.mock.calls.length, net.ws]).toEqual([['mailbox', 'mailbox'], 0, socket]);
});
