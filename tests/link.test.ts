/*
 * Tests the network link of a page against a real server that can be killed and started again,
 * without the rest of the app. A person signs up inside a browser page and stays there as a
 * handle; the listeners set at that time collect envelopes, signals and status changes, which the
 * tests read later. Most tests break the link in one way, by killing the server, going offline,
 * silencing the socket or spoiling the token, and then check what was kept and when it returns.
 * Where waits matter, the page's clock is installed before the person joins and is moved by hand.
 */
import type { JSHandle, Page } from 'playwright';
import { expect, test } from 'vitest';
import type { Net } from '../src/core/transport/net.ts';
import { createEnvelope } from '../src/core/transport/protocol.ts';
import { lab, server } from './support/lab-stage.ts';

interface Person {
  id: string;
  token: string;
  net: Net;
  /** Envelope ids in the order of arrival on the socket. */
  arrived: string[];
  signals: any[];
  statuses: { status: string; at: number }[];
  /** How often the server accepted this page. */
  welcomes: number;
}

/** A new account with real keys, online on this page. */
async function join(page: Page): Promise<JSHandle<Person>> {
  // The object stays in the page, since a live link cannot be passed to this process; the tests
  // get a handle and evaluate on it.
  const person = await page.evaluateHandle(async () => {
    const { signUp } = await load<typeof import('./support/sign-up.ts')>('/tests/support/sign-up.ts');
    const { id, token, net } = await signUp();
    const person: Person = { id, token, net, arrived: [], signals: [], statuses: [], welcomes: 0 };
    // The listeners come before connect, so that the first statuses and the first welcome are
    // recorded too. Later counts and the slice in waitsOf rely on that.
    net.addEventListener('envelope', event => person.arrived.push(event.detail.env.id));
    net.addEventListener('signal', event => person.signals.push(event.detail.data));
    net.addEventListener('status', event => person.statuses.push({ ...event.detail, at: Date.now() }));
    net.addEventListener('ready', () => {
      person.welcomes += 1;
    });
    await net.connect({ token, id });
    return person;
  });
  await online(person);
  return person;
}

const online = (person: JSHandle<Person>) => expect.poll(() => person.evaluate(({ net }) => net.isOnline)).toBe(true);
const idOf = (person: JSHandle<Person>) => person.evaluate(({ id }) => id);
/**
 * Each call makes a new envelope with the same body; the tests tell them apart by id.
 */
const write = (from: string, to: string, type: 'message' | 'contact-request' = 'message') =>
  createEnvelope({ from, to, type, body: { iv: 'AAAAAAAAAAAAAAAA', ct: 'AAAA' } });

test('a server killed in a burst loses no envelope that it took, and both people come back by themselves', async () => {
  const [alix, basile] = await Promise.all([join(await lab.page()), join(await lab.page())]);
  const [from, to] = [await idOf(alix), await idOf(basile)];
  const envelopes = Array.from({ length: 150 }, () => write(from, to));

  // Not awaited here, because the server has to die while it runs. The 150 envelopes leave about 4
  // ms apart, and each result is collected without holding up the next.
  const burst = alix.evaluate(async ({ net }, envelopes) => {
    const results = [];
    for (const envelope of envelopes) {
      results.push(net.relay(envelope));
      await new Promise(resolve => setTimeout(resolve, 4));
    }
    return Promise.all(results);
  }, envelopes);
  // More than twenty arrivals show that the burst is under way, so the kill falls into it and not
  // before it.
  await expect.poll(() => basile.evaluate(({ arrived }) => arrived.length)).toBeGreaterThan(20);
  await server.kill();
  await server.start();
  const results = await burst;
  await Promise.all([online(alix), online(basile)]);

  // Only these three answers mean that the server took the envelope. Others may be lost, as the
  // sender was told so.
  const taken = envelopes.filter((_, index) => /^(delivered|mailbox|sent)$/.test(results[index]!)).map(({ id }) => id);
  expect(taken.length).toBeGreaterThan(20);
  // Reads the mailbox page by page: each answer's seq is where the next request starts, until
  // nothing is pending.
  const kept = await basile.evaluate(async ({ net }) => {
    const ids: string[] = [];
    let since = 0;
    for (;;) {
      const { envelopes, seq, pending } = await net.pullMailbox(since);
      ids.push(...envelopes.map(({ id }) => id));
      if (!pending) return ids;
      since = seq;
    }
  });
  // Envelopes that were already delivered must be in the mailbox as well. The line below rules out
  // that one is there twice.
  expect(taken.filter(id => !kept.includes(id))).toEqual([]);
  expect(new Set(kept).size).toBe(kept.length);
});

test('a page that was offline is back as soon as the network is, with what it had queued', async () => {
  const page = await lab.page();
  const [alix, basile] = await Promise.all([join(page), join(await lab.page())]);
  const [from, to] = [await idOf(alix), await idOf(basile)];

  await page.context().setOffline(true);
  // Dropped by hand, so that the test does not depend on when the browser notices the loss on an
  // open socket.
  await alix.evaluate(({ net }) => net._dropSocket(net.ws));
  expect(await alix.evaluate(({ net }, envelope) => net.relay(envelope), write(from, to))).toBe('failed');
  // Caught inside the page and reduced to plain fields, because an error that crosses over to this
  // process would lose `offline`.
  const refusal = alix.evaluate(({ net }) => net.api('/api/me').catch(({ message, offline }) => ({ message, offline })));
  expect(await refusal).toEqual({ message: 'serveur injoignable', offline: true });
  const candidate = { kind: 'ice', candidate: { candidate: 'candidate:1', sdpMid: '0' } } as const;
  // Getting the own id back means that signalTo returned something falsy, unlike for the offers
  // further down. The candidate is queued all the same and must arrive once the network is back.
  expect(await alix.evaluate(({ net, id }, [to, data]) => net.signalTo(to, data) || id, [to, candidate] as const)).toBe(from);
  // With the timer cleared, only the browser's report that the network has returned can start a
  // new attempt.
  await alix.evaluate(({ net }) => {
    net.attempts = 6; // another failure would be tried again after half a minute, this one not at all
    net._clearReconnect();
  });

  await page.context().setOffline(false);
  await expect.poll(() => alix.evaluate(({ net }) => net.isOnline)).toBe(true);
  // Exactly one signal: the queued candidate is neither lost nor sent twice.
  await expect.poll(() => basile.evaluate(({ signals }) => signals)).toEqual([candidate]);
  expect(await alix.evaluate(({ net }, envelope) => net.relay(envelope), write(from, to))).toBe('delivered');
});

test('a link that has gone silent is found out and replaced; one that answers is kept', async () => {
  const page = await lab.page();
  let silent = false;
  // Set up before the page connects, since a socket that is already open is not routed. Only the
  // server's answers are held back; what the page sends still goes through. A new socket ends the
  // silence, so a replacement can succeed.
  await page.routeWebSocket(/\/ws$/, socket => {
    const upstream = socket.connectToServer();
    silent = false;
    upstream.onMessage(text => {
      if (!silent) socket.send(text);
    });
  });
  await page.clock.install();
  const alix = await join(page);
  const reconnect = () => alix.evaluate(({ net, token, id }) => net.connect({ token, id }));
  // False means that the present link answered and was kept, which the single welcome below
  // confirms.
  expect(await reconnect()).toBe(false);
  expect(await alix.evaluate(({ net }) => net.verify())).toBe(true);
  expect(await alix.evaluate(({ welcomes }) => welcomes)).toBe(1);

  silent = true;
  // Left pending, because it settles only when the page's clock has moved past the time allowed
  // for an answer.
  const answer = reconnect();
  await page.clock.runFor(3000);
  expect(await answer).toBe(true);
  await online(alix);

  silent = true;
  const alive = alix.evaluate(({ net }) => net.verify());
  await page.clock.runFor(3000);
  expect(await alive).toBe(false);
  // The next attempt comes after a second and a little chance, so 1.5 seconds are enough.
  await page.clock.runFor(1500);
  await online(alix);
  // The first connection, the one that replaced the silent link, and the one after verify gave up.
  expect(await alix.evaluate(({ welcomes }) => welcomes)).toBe(3);
});

/** The seconds between a link's failures and its next attempts, without what chance adds. */
async function waitsOf(page: Page, alix: JSHandle<Person>, attempts: number): Promise<number[]> {
  // Every round waits for a failure and then moves the clock by 31 seconds, more than the longest
  // wait of 30 with its random part. One round therefore brings one attempt.
  const status = () => alix.evaluate(({ net }) => net.status);
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    await expect.poll(status).toBe('offline');
    await page.clock.runFor(31_000);
  }
  await expect.poll(status).toBe('offline');
  // Past the two statuses of the first connection the list begins with the loss of the line, so
  // each "connecting" has a status before it to measure from.
  const statuses = (await alix.evaluate(({ statuses }) => statuses)).slice(2); // the first connection
  const waits = statuses.flatMap(({ status, at }, index) => (status === 'connecting' ? [at - statuses[index - 1]!.at] : []));
  // Up to 401 ms over a full second count as chance: 4250 becomes 4. A wait of 4700 stays 4.7 and
  // fails the comparison.
  return waits.map(wait => (wait % 1000 <= 401 ? Math.floor(wait / 1000) : wait / 1000));
}

test('a token that the server refuses is shown to it again after ever longer waits', async () => {
  const page = await lab.page();
  await page.clock.install();
  const alix = await join(page);
  // From here on time stands still in the page unless runFor moves it, so the waits can be
  // measured exactly.
  await page.clock.pauseAt(Date.now() + 60_000);
  await alix.evaluate(({ net }) => {
    // The link connects again with the token it holds, so the wrong one must be in place before
    // the socket is dropped.
    net.token = 'forgotten';
    net._dropSocket(net.ws);
  });
  expect(await waitsOf(page, alix, 5)).toEqual([1, 1, 2, 4, 8]); // the first after the loss of the line
});

test('the waits between attempts double up to half a minute; a link closed on purpose stays closed', async () => {
  const page = await lab.page();
  await page.clock.install();
  const alix = await join(page);
  const status = () => alix.evaluate(({ net }) => net.status);
  await page.clock.pauseAt(Date.now() + 60_000);
  await server.kill();
  // After 16 the next doubling would give 32, which the limit cuts to 30, and there it stays.
  expect(await waitsOf(page, alix, 7)).toEqual([1, 2, 4, 8, 16, 30, 30]);

  await alix.evaluate(({ net }) => net.disconnect());
  await server.start();
  // Twice the longest wait, with the server running again: a timer that was left over would
  // connect now. The event in the next line tries the other way back.
  await page.clock.runFor(60_000);
  await alix.evaluate(() => dispatchEvent(new Event('online')));
  expect(await status()).toBe('offline');
  await alix.evaluate(({ net, token, id }) => net.connect({ token, id }));
  await online(alix);
});

test('offers survive an outage and are repeated until they are settled', async () => {
  const page = await lab.page();
  await page.clock.install();
  const [alix, basile] = await Promise.all([join(page), join(await lab.page())]);
  const to = await idOf(basile);
  const offer = (sdp: string) =>
    alix.evaluate(({ net }, [to, sdp]) => net.signalTo(to!, { kind: 'offer', sdp: sdp! }), [to, sdp]);
  const heard = () => basile.evaluate(({ signals }) => signals.map(({ sdp }) => sdp).join(' '));

  // At once: a second later it connects again by itself
  const held = await alix.evaluate(({ net }, to) => {
    // Seventeen offers while there is no link, one more than are kept. All are accepted with true,
    // also the one that will be pushed out.
    net._dropSocket(net.ws);
    return Array.from({ length: 17 }, (_, index) => net.signalTo(to, { kind: 'offer', sdp: `held${index + 1}` }));
  }, to);
  expect(held).toEqual(Array(17).fill(true));
  await alix.evaluate(({ net }) => net._reconnectNow());
  await online(alix);
  // The oldest, held1, has made room, and held2 to held17 arrive in their order.
  const latest = Array.from({ length: 16 }, (_, index) => `held${index + 2}`).join(' ');
  await expect.poll(heard).toBe(latest);

  // Settles the earlier offers, so that only the one sent next is repeated while the clock runs.
  await alix.evaluate(({ net }, to) => net.settleSignal(to), to);
  await offer('last');
  await page.clock.runFor(15_000);
  // Five times in all: once when it was sent and four repeats within 15 seconds.
  await expect.poll(heard).toBe(`${latest} last last last last last`);
});

test('refusals arrive with their code: a stale token asks for a login, a quota says how long', async () => {
  const [alix, basile] = await Promise.all([join(await lab.page()), join(await lab.page())]);
  const [from, to] = [await idOf(alix), await idOf(basile)];
  // The default is worked out anew on each call, so every request is a new envelope and not a
  // repeat of the last one.
  const relay = (envelope = write(from, to, 'contact-request')) =>
    alix.evaluate(({ net }, envelope) => net.relay(envelope), envelope);
  let result = '';
  // Runs 31 times, from 0 to 30, and keeps only the last answer, which must be the refusal.
  for (let sent = 0; sent <= 30; sent += 1) result = await relay();
  expect(result).toMatch(/^quota_\w+:\d+$/);
  // Sender and receiver are swapped: nobody may send in another person's name over their own link.
  expect(await relay(write(to, from))).toBe('invalid_sender');

  const asked = await alix.evaluate(async ({ net, id }) => {
    // Listens before connecting, or the event could pass unheard. The old link is closed first,
    // because connect keeps one that still answers.
    const asked = new Promise(resolve => net.addEventListener('auth-required', () => resolve(true), { once: true }));
    net.disconnect();
    await net.connect({ token: 'stale', id });
    return asked;
  });
  expect(asked).toBe(true);
  // Puts the valid token back without connecting, so that the next two envelopes have no socket to
  // go through.
  await alix.evaluate(({ net, token, id }) => {
    net.disconnect();
    net.token = token;
    return id;
  });
  expect(await relay()).toMatch(/^quota_\w+:\d+$/); // by HTTP this time
  // Without the socket the same swapped envelope yields only the general failure, not the code
  // seen above.
  expect(await relay(write(to, from))).toBe('failed');
  await alix.evaluate(({ net, token, id }) => net.connect({ token, id }));
  await online(alix);
});
