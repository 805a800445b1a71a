/*
 * Drives a signed-in `App` through its life with the server: connecting, what a new connection
 * sets going, retries, presence, direct links and the end of access. Each test starts from a fresh
 * account and connects by itself where it needs to. Failures come from spies on the app, its `api`
 * or the database. Since `connect` doesn't wait for the work that a new connection begins, results
 * of that work are polled with `eventually`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { db, STORES } from '../transport/db.ts';
import { App } from './store.ts';
import type { Contact } from './types.ts';

let app: App;
beforeEach(async () => {
  app = new App();
  await app.createAccount({ name: 'Camille', age18: true, effacer: true });
});
// Some tests never connect, so there may be no managers to close.
afterEach(() => {
  vi.useRealTimers();
  app.peers?.closeAll();
  app.net?.disconnect();
  vi.restoreAllMocks();
});

const online = () => eventually(() => expect(app.status).toBe('online'));

test('each connection reads the mailbox, then sends what waits, then goes on with files, whatever fails', async () => {
  const steps: string[] = [];
  vi.spyOn(app, 'pullMailbox').mockImplementation(async () => {
    // The delay makes the order count: if the mailbox were not awaited, `outbox` would be noted
    // first. The error thrown after it must end this step alone.
    await new Promise(resolve => setTimeout(resolve, 20));
    steps.push('mailbox');
    throw new Error('stockage plein');
  });
  vi.spyOn(app, '_flushOutbox').mockImplementation(async () => void steps.push('outbox'));
  vi.spyOn(app, 'reprendreDepots').mockImplementation(async () => steps.push('deposits'));
  await app.connect();
  await eventually(() => expect(steps).toEqual(['mailbox', 'outbox', 'deposits']));
  expect(app).toMatchObject({
    status: 'online',
    legal: { termsVersion: expect.any(String) },
    terms: { version: expect.any(String) },
  });
});

test('the browser is asked to keep what only this device has', async () => {
  const persist = vi.spyOn(navigator.storage, 'persist');
  await app.connect();
  expect(persist).toHaveBeenCalled();
});

test('a healthy connection stays, with its managers, and never shows "connecting"', async () => {
  await app.connect();
  await online();
  const { peers, transfers } = app;
  const states: string[] = [];
  app.addEventListener('state', () => states.push(app.status));
  // The second call finds the link online and the same account and `net`, so it skips "connecting"
  // and keeps both managers.
  await app.connect();
  expect([states, app.peers === peers, app.transfers === transfers]).toEqual([[], true, true]);
});

test('without a token, a server that does not answer is asked again', async () => {
  vi.useFakeTimers();
  app.token = null;
  const unreachable = Object.assign(new Error('serveur injoignable'), { offline: true });
  const login = vi.spyOn(app, 'login').mockRejectedValue(unreachable);
  await expect(app.connect()).rejects.toThrow(unreachable);
  // The first refusal plans one new attempt after 20 s. That one fails at 20 s and plans the next
  // for 40 s, so exactly two logins have been tried here.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(login).toHaveBeenCalledTimes(2);
});

test('a server that did not hear of an unblocking hears of it at the next connection', async () => {
  const id = 'kl-ABCD-2345';
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: true, blocked: true });
  const api = vi.spyOn(app._net(), 'api').mockRejectedValue(new Error('serveur injoignable'));
  // The unblocking holds on this device though the request fails; `blockUnsent` stays on the
  // stored record until a later connection has told the server.
  await app.blockContact(id, false);
  api.mockRestore();
  await app.connect();
  await eventually(async () => expect(await db.get(STORES.CONTACTS, id)).not.toHaveProperty('blockUnsent'));
  expect(app.contacts.get(id)).toMatchObject({ blocked: false });
});

test('an unblocking that got lost on its way to the server is repeated while the connection lasts', async () => {
  const id = 'kl-ABCD-2345';
  vi.spyOn(app, '_repeatBlocks').mockResolvedValue(); // this connection has begun already
  await app.connect();
  await online();
  await app._putContact({ id, name: 'Dominique', avatar: null, bio: '', added: true, blocked: true });
  // Taken before the spy replaces it, and called with `app.net` as its `this`, so that all but the
  // first block request go through as usual.
  const { api } = app._net();
  let isLost = true;
  vi.spyOn(app._net(), 'api').mockImplementation(async (path, request) => {
    if (path !== '/api/block' || !isLost) return api.call(app.net, path, request);
    isLost = false;
    throw Object.assign(new Error('serveur injoignable'), { offline: true });
  });
  await app.blockContact(id, false);
  // `isLost` being false proves that the request was tried and lost, not merely put off.
  expect([isLost, app.contacts.get(id)]).toMatchObject([false, { blockUnsent: true }]);
  await eventually(async () => expect(await db.get(STORES.CONTACTS, id)).not.toHaveProperty('blockUnsent'));
});

test('a closing socket says nothing about the account that comes next', async () => {
  await app.connect();
  await online();
  const { net } = app;
  // Handlers drop events once `app.net` is another object. Were it cleared after the disconnect,
  // the socket's "offline" could overwrite the status set below.
  app.net = null;
  app.status = 'unauthenticated';
  net!.disconnect();
  await eventually(() => expect(net!.status).toBe('offline'));
  expect(app.status).toBe('unauthenticated');
});

test('only people whom the user knows get a direct link, and a presence warms it for contacts alone', async () => {
  vi.spyOn(app, 'refreshContactKeys').mockResolvedValue(0);
  // Without this set nobody is linked on the strength of a shared group alone: `membre` would be
  // refused like `quitte`.
  app._mail.serverList.parted = new Set(['quitte']);
  await app.connect();
  // `demande` has asked and been asked: the user's own request allows a link, but only `added`
  // warms one. `membre` has no flag at all and is allowed because he isn't in `parted`.
  const people: [string, Partial<Contact>, linked: boolean, warmed: boolean][] = [
    ['contact', { added: true }, true, true],
    ['bloque', { added: true, blocked: true }, false, false],
    ['demandeur', { incomingRequest: true, added: false }, false, false],
    ['demande', { incomingRequest: true, outgoingRequest: true, added: false }, true, false],
    ['membre', {}, true, false],
    ['quitte', {}, false, false],
  ];
  for (const [id, fields] of people) app.contacts.set(id, { id, name: id, avatar: null, bio: '', ...fields });
  // This loop must come before the one that calls `link`, which opens links itself and would hide
  // which of them a presence had warmed.
  for (const [id, , , warmed] of people) {
    app.net!._announce('presence', { id, online: true });
    expect([id, id in app.peers!.states()]).toEqual([id, warmed]);
  }
  for (const [id, , linked] of people) expect([id, app.peers!.link(id) !== null]).toEqual([id, linked]);
  expect(app.peers!.link('inconnu')).toBeNull();
  app.net!._announce('presence', { id: 'contact', online: false, lastSeen: 5 });
  await app.blockContact('membre');
  // Three links were open: going offline closed that of `contact` and blocking closed that of
  // `membre`, which leaves `demande`.
  expect(Object.keys(app.peers!.states())).toEqual(['demande']);
  expect(await db.get(STORES.CONTACTS, 'contact')).toMatchObject({ online: false, lastSeen: 5 });
});

test('ICE servers are asked for again when they are old or missing, and a failure keeps those held', async () => {
  expect(await app.refreshIceServers()).toEqual([]);
  const api = vi.spyOn(app._net(), 'api').mockResolvedValue({ iceServers: [{ urls: 'stun:a' }], publicUrl: 'https://a' });
  expect(await app.refreshIceServers()).toEqual([{ urls: 'stun:a' }]);
  // The list has just been fetched and is younger than the default 30 minutes, so the count of
  // requests stays at 1.
  await app.refreshIceServers();
  expect(api).toHaveBeenCalledTimes(1);
  api.mockRejectedValue(new Error('serveur injoignable'));
  // An age of 0 is never below a `maxAge` of 0, so the server is asked even now; its failure is
  // only logged and the held list returned.
  expect(await app.refreshIceServers({ maxAge: 0 })).toEqual([{ urls: 'stun:a' }]);
  expect(app.serverConfig).toMatchObject({ publicUrl: 'https://a' });
});

test('a page that opens while another one ends this device’s access does not sign in as a new device', async () => {
  // Kept before the spy takes its place, or the mock would call itself.
  const read = db.kvGet;
  vi.spyOn(db, 'kvGet').mockImplementation(async (key: string, fallback?: unknown) => {
    if (key === 'token') {
      // The other page's end falls exactly on this page's read of the token, and in the order
      // `endAccess` uses: reason first, then the token. A read of `finAcces` before this moment
      // would have found nothing, and a missing token alone looks like a new device.
      await db.kvSet('finAcces', 'device_removed');
      await db.kvDel('token');
    }
    return read(key, fallback);
  });
  const late = new App();
  await late.init();
  expect([late.token, late.accessEnded]).toEqual([null, 'device_removed']);
});
