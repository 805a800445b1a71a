/*
 * Checks browser enrolment against a faked browser and a faked server. The fakes share three
 * variables: the subscription the browser holds, the list of requests the server received and the
 * path it refuses. Each test sets these, calls the real functions of push.ts, then reads the
 * outcome, the recorded requests and the stored failure. The last recorded failure lives in
 * push.ts itself and is not reset between tests, so the refusal test follows it from one attempt
 * to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { App } from '../../core/store/store.ts';
import { b64url } from '../../core/transport/octets.ts';
import { disablePush, enablePush, lastPushFailure, togglePush } from './push.ts';

/**
 * Both keys have the same length, so only the comparison byte by byte can tell them apart.
 */
const KEY = new Uint8Array(65).fill(4);
const OTHER = new Uint8Array(65).fill(5);

/** The browser's subscription: no push service can be reached from here. */
let subscription: { options: { applicationServerKey: ArrayBuffer | null }; unsubscribe(): Promise<void> } | null;
const made = (key: Uint8Array<ArrayBuffer> | null) => ({
  options: { applicationServerKey: key?.buffer ?? null },
  unsubscribe: async () => {
    subscription = null;
  },
});
const subscribe = vi.fn(async ({ applicationServerKey }: any) => {
  subscription = made(applicationServerKey);
  return subscription;
});

/** What the server was asked, and what it refuses. */
let asked: [string, any][];
/**
 * One path at a time: a request to exactly this path throws, while the others are answered.
 */
let refused: string;
const client = {
  device: { id: 'd1', nom: 'Poste', plateforme: 'web' },
  net: {
    api: async (path: string, { body }: { body?: unknown } = {}) => {
      // Recorded before the refusal is thrown, so a test can also inspect a request that failed.
      asked.push([path, body]);
      if (refused === path) throw new Error('server_error');
      return { key: b64url(KEY) };
    },
  },
} as unknown as App;

beforeEach(() => {
  asked = [];
  refused = '';
  subscription = null;
  // The mock is created once for the whole module; without this, its call count would run on from
  // one case to the next.
  subscribe.mockClear();
  // The variable is read at each call, so a subscription that is ended or replaced during a test
  // shows in the next lookup.
  const registration = { pushManager: { getSubscription: async () => subscription, subscribe } };
  vi.spyOn(navigator.serviceWorker, 'ready', 'get').mockResolvedValue(registration as never);
  vi.spyOn(navigator.serviceWorker, 'getRegistration').mockResolvedValue(registration as never);
  vi.spyOn(Notification, 'requestPermission').mockResolvedValue('granted');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  document.body.innerHTML = '<div id="toasts"></div>';
});
afterEach(() => {
  vi.restoreAllMocks();
});

// The number is how often the browser must subscribe anew. With OTHER the old subscription is
// ended, the second lookup finds null, and one call follows. With KEY or without a recorded key,
// the existing one is returned and nothing is called.
test.each([
  ['made with the server’s key is kept', KEY, 0],
  ['that records no key is kept', null, 0],
  ['made with another key is replaced', OTHER, 1],
])('a subscription %s', async (_what, key, replaced) => {
  subscription = made(key);
  expect(await enablePush(client)).toBe('ok');
  expect(subscribe).toHaveBeenCalledTimes(replaced);
  expect(asked.at(-1)).toEqual(['/api/push/subscribe', { subscription, deviceId: 'd1', deviceNom: 'Poste', plateforme: 'web' }]);
});

test('each refusal keeps its cause until the device is enrolled', async () => {
  const attempt = async () => [await enablePush(client), lastPushFailure()?.detail];
  vi.mocked(Notification.requestPermission).mockResolvedValueOnce('default');
  expect(await attempt()).toEqual(['denied', 'Le système a répondu «\u00a0default\u00a0».']);
  refused = '/api/push/key';
  expect(await attempt()).toEqual(['nokey', expect.stringContaining('injoignable')]);
  refused = '/api/push/subscribe';
  expect(await attempt()).toEqual(['error', 'L’abonnement a été créé mais le serveur l’a refusé\u00a0: server_error']);
  // A refusal by the server leaves the browser's subscription standing. It is cleared next, since
  // a kept one would be reused and the failing `subscribe` never reached.
  expect(subscription).not.toBeNull();
  subscription = null;
  subscribe.mockRejectedValueOnce(new DOMException('no service', 'AbortError'));
  expect(await attempt()).toEqual(['error', 'Le service de push de l’appareil a refusé\u00a0: AbortError\u00a0: no service']);
  await disablePush(client);
  expect(lastPushFailure()).not.toBeNull();
  refused = '';
  expect(await attempt()).toEqual(['ok', undefined]);
});

test('the switch says why it stays off; switching off ends this device’s registration alone', async () => {
  refused = '/api/push/key';
  expect(await togglePush(client, true)).toBe(false);
  expect(document.body.textContent).toMatch(
    /^Le serveur n’a pas activé les notifications push \(KELVO_PUSH=0\s\?\)\. \(Le serveur/,
  );
  // The server's refusal is swallowed: the switch still reports off, and the browser's
  // subscription has already ended by then.
  refused = '/api/push/unsubscribe';
  subscription = made(KEY);
  expect(await togglePush(client, false)).toBe(false);
  expect(subscription).toBeNull();
  expect(asked.at(-1)).toEqual(['/api/push/unsubscribe', { deviceId: 'd1' }]);
});
