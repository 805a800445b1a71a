/*
 * Drives PeerManager through real offers, answers and data channels, with a Signalling object in
 * the place of the server. Each test makes managers for one or two accounts, lets a warm-up or an
 * incoming signal create the links, and then waits for a state or a message before it judges.
 * Failures that a test cannot bring about at will are imitated by overriding the connection's
 * state. Managers made by the helper are collected and closed after each test. Two tables at the
 * end check the choice of a candidate pair and of an answering device, which need no connection.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { isFreed, lag } from '../../../tests/support/memory.ts';
import { next, Signalling } from '../../../tests/support/signalling.ts';
import { generateIdentity, type IdentityKeys, sign, verify } from './crypto.ts';
import {
  arbitrerAppareilRepondant,
  choisirPaireCandidate,
  type LinkIdentity,
  PeerManager,
  type PeerManagerOptions,
} from './rtc.ts';

/**
 * The tests count on ANNE's side making the offer and BRUNO's answering when both begin together,
 * so the signal kinds expected below are tied to these ids.
 */
const ANNE = 'kl-AAAA-AAAA';
const BRUNO = 'kl-BBBB-BBBB';

const managers: PeerManager[] = [];
function manager(signalling: Signalling, selfId: string, options: Partial<PeerManagerOptions> = {}): PeerManager {
  // The options come last in the spread, so a test can replace any default, the empty list of ICE
  // servers included.
  const made = new PeerManager({ selfId, net: signalling.net(selfId), iceServers: [], ...options });
  managers.push(made);
  return made;
}
afterEach(() => {
  // `splice(0)` empties the shared list while handing over its items, so the next test does not
  // close these managers again.
  for (const made of managers.splice(0)) made.closeAll();
  vi.restoreAllMocks();
});

const bothOpen = async (a: PeerManager, b: PeerManager) => {
  // Both ends are asked, because one may be open while the other is not yet, and a send from that
  // other one would return false.
  await eventually(() => expect([a.isConnected(b.selfId), b.isConnected(a.selfId)]).toEqual([true, true]));
};
/** A message that arrives proves more than a state. */
const speak = async (from: PeerManager, to: PeerManager) => {
  // Listening begins before the send, or a quick message could be missed. The filter passes over
  // other payloads, such as proofs.
  const heard = next(to, 'message', ({ payload }) => payload.t === 'presence');
  expect(from.send(to.selfId, { t: 'presence' })).toBe(true);
  expect(await heard).toEqual({ peerId: from.selfId, channel: 'ctl', payload: { t: 'presence' } });
};

test('two peers that warm each other at once hold one working link, at once', async () => {
  const signalling = new Signalling();
  const anne = manager(signalling, ANNE);
  const bruno = manager(signalling, BRUNO);
  anne.warmup(BRUNO);
  bruno.warmup(ANNE);
  // The link has only begun, so no channel can take the message yet; the caller learns it from the
  // false.
  expect(anne.send(BRUNO, { t: 'presence' })).toBe(false);
  await bothOpen(anne, bruno);
  await speak(anne, bruno);
  await speak(bruno, anne);
  // The number of ICE signals varies with the machine, so they are left out. What remains shows a
  // single round of negotiation, although both sides began.
  expect(signalling.kinds(ANNE).filter(kind => kind !== 'ice')).toEqual(['offer']);
  expect(signalling.kinds(BRUNO).filter(kind => kind !== 'ice')).toEqual(['answer']);
  expect(anne.states()).toEqual({ [BRUNO]: 'connected' });
  // Once before its offer, once when it is up: nothing older is repeated onto the link.
  expect(signalling.settled.filter(id => id === BRUNO)).toHaveLength(2);
});

test('offers at the same moment and repeated signals leave one working link', async () => {
  const warn = vi.spyOn(console, 'warn');
  const signalling = new Signalling();
  // A page that wakes gets all copies at once.
  const deliver = signalling.deliver.bind(signalling);
  // Replaced before the managers exist, so that the first signals are tripled too. It calls the
  // bound function kept above; calling `signalling.deliver` here would recurse without end.
  signalling.deliver = (...signal) => {
    for (let copy = 0; copy < 3; copy++) deliver(...signal);
  };
  const anne = manager(signalling, ANNE);
  const bruno = manager(signalling, BRUNO);
  anne.warmup(BRUNO);
  await bothOpen(anne, bruno);
  expect(signalling.kinds(BRUNO).filter(kind => kind !== 'ice')).toEqual(['answer']);
  // Restarting on both ends without a wait between them makes the two offers cross.
  anne.link(BRUNO)!.pc!.restartIce();
  bruno.link(ANNE)!.pc!.restartIce();
  // The first answer belongs to the opening offer. Only a second one shows that a renegotiation
  // went through.
  await eventually(() => expect(signalling.kinds(BRUNO).filter(kind => kind === 'answer').length).toBeGreaterThan(1));
  // Old answers are delivered once more when no offer is waiting for them. `filter` gives a list
  // of its own, so signals sent meanwhile do not lengthen the loop.
  for (const { from, to, data } of signalling.sent.filter(({ data }) => data.kind === 'answer'))
    signalling.deliver(to, from, data);
  await speak(anne, bruno);
  await speak(bruno, anne);
  await eventually(() => expect([anne.states()[BRUNO], bruno.states()[ANNE]]).toEqual(['connected', 'connected']));
  expect(warn).not.toHaveBeenCalled();
});

test('a link is proven when the peer itself holds the other end, and not someone who passes everything on', async () => {
  const keys = new Map<string, IdentityKeys['sign']>();
  // Signs with the key of the given id but verifies with that of the peer. The keys are looked up
  // when a call comes, so the map may be filled afterwards.
  const identity = (id: string): LinkIdentity => ({
    sign: text => sign(keys.get(id)!.private, text),
    verify: (peerId, text, signature) => verify(keys.get(peerId)!.public, text, signature),
  });
  for (const id of [ANNE, BRUNO]) keys.set(id, (await generateIdentity()).sign);
  // Two separate networks: the ends cannot reach each other except through the managers in the
  // middle.
  const anne = new Signalling();
  const bruno = new Signalling();
  const ends = [manager(anne, ANNE, { identity: identity(ANNE) }), manager(bruno, BRUNO, { identity: identity(BRUNO) })];
  // In the middle: towards each of the two it is the other one, and hands on whatever is said.
  const middle = [manager(anne, BRUNO), manager(bruno, ANNE)];
  // What side 0 hears from ANNE leaves through side 1 towards BRUNO, and the other way round.
  // These managers have no identity, so the proofs they pass on are those of the ends.
  for (const [side, own] of middle.entries()) {
    own.addEventListener('message', ({ detail }) => middle[1 - side]!.send(ends[1 - side]!.selfId, detail.payload));
  }
  const proofs = new Set<string>();
  for (const own of middle) {
    own.addEventListener('message', ({ detail }) => detail.payload.t === 'proof' && proofs.add(detail.peerId));
  }
  for (const [side, end] of ends.entries()) {
    end.warmup(middle[side]!.selfId);
    middle[side]!.warmup(end.selfId);
    await bothOpen(end, middle[side]!);
  }
  // Without this wait the test could pass simply because no proof had been sent yet.
  await eventually(() => expect([...proofs].sort()).toEqual([ANNE, BRUNO]));
  await speak(middle[0]!, ends[0]!);
  // The signatures are genuine and the keys are the right ones, so a proof that is handed on has
  // to fail by its text, which must differ from one connection to the other.
  expect(ends.map((end, side) => end.isProven(middle[side]!.selfId))).toEqual([false, false]);

  // The counter-check: the same identities on one network do prove each other, so the refusal
  // above does not come from the keys.
  const straight = new Signalling();
  const [a, b] = [ANNE, BRUNO].map(id => manager(straight, id, { identity: identity(id) })) as [PeerManager, PeerManager];
  a.warmup(BRUNO);
  await eventually(() => expect([a.isProven(BRUNO), b.isProven(ANNE)]).toEqual([true, true]));
});

test('a link is proven although the first proof of one end was lost', async () => {
  const signalling = new Signalling();
  const isTrue: LinkIdentity['verify'] = async (_, __, signature) => signature === 'signature';
  // Only the first call is rejected. BRUNO can hold ANNE for proven only if her side signs a
  // second time.
  const sign = vi.fn(async () => 'signature').mockRejectedValueOnce(new Error('lost'));
  const anne = manager(signalling, ANNE, { identity: { sign, verify: isTrue } });
  const bruno = manager(signalling, BRUNO, { identity: { sign: async () => 'signature', verify: isTrue } });
  anne.warmup(BRUNO);
  await eventually(() => expect([anne.isProven(BRUNO), bruno.isProven(ANNE)]).toEqual([true, true]));
});

test('a link whose description names a second certificate is never proven: nothing says which of the two is used', async () => {
  const signalling = new Signalling();
  const sign = vi.fn(async () => 'signature');
  // `verify` accepts whatever it is given, so nothing but the doubled certificate can keep this
  // link from being proven.
  const bruno = manager(signalling, BRUNO, { identity: { sign, verify: async () => true } });
  // A bare connection plays ANNE, because its description has to be altered before it is sent. The
  // helper does not know it, hence the `close` at the end.
  const pc = new RTCPeerConnection();
  const server = signalling.net(ANNE);
  server.addEventListener('signal', async ({ detail: { data } }) => {
    if (data.kind === 'answer') await pc.setRemoteDescription({ type: 'answer', sdp: data.sdp });
    else if (data.kind === 'ice')
      for (const candidate of data.candidates ?? [data.candidate]) await pc.addIceCandidate(candidate);
  });
  pc.onicecandidate = ({ candidate }) => candidate && server.signalTo(BRUNO, { kind: 'ice', candidate: candidate.toJSON() });
  // Audio adds a second media section beside that of the data channel, and with it a second
  // fingerprint line to alter.
  pc.addTransceiver('audio');
  const ctl = pc.createDataChannel('ctl');
  ctl.onopen = () => ctl.send(JSON.stringify({ t: 'proof', signature: '' }));
  const heard = next(bruno, 'message');
  await pc.setLocalDescription();
  // Each piece runs from one fingerprint to the next, the last one to the end of the description.
  // Replacing that whole piece therefore cannot hit an earlier line with the same fingerprint.
  const [, ...lines] = pc.localDescription!.sdp.split('a=fingerprint:');
  const last = lines.at(-1)!;
  const sdp = pc.localDescription!.sdp.replace(
    last,
    last.replace(/^sha-256 ../, start => (start === 'sha-256 00' ? 'sha-256 01' : 'sha-256 00')),
  );
  server.signalTo(BRUNO, { kind: 'offer', sdp });
  // The message arrives, so the link does work; that it stays unproven is not the effect of a
  // failed connection.
  await heard;
  // Something that must not happen cannot be awaited, so BRUNO gets a moment in which he could
  // still have signed or accepted.
  await new Promise(resolve => setTimeout(resolve, 50));
  expect([bruno.isProven(ANNE), sign.mock.calls]).toEqual([false, []]);
  pc.close();
});

/**
 * An own property hides the real state, and the event makes the link react to it. The connection
 * goes on reporting this state until it is overridden again.
 */
const pretend = (pc: RTCPeerConnection, connectionState: RTCPeerConnectionState) => {
  Object.defineProperty(pc, 'connectionState', { value: connectionState, configurable: true });
  pc.dispatchEvent(new Event('connectionstatechange'));
};

test.each([
  ['who offers', ANNE, BRUNO],
  ['who answers', BRUNO, ANNE],
])('when the one %s begins anew, the other side replaces its dead connection', async (_, lost, kept) => {
  const signalling = new Signalling();
  // Left open on purpose until the end: closing it would tell the other side, which here has to
  // cope with a connection that ended without a word.
  const before = manager(signalling, lost);
  const other = manager(signalling, kept);
  before.warmup(kept);
  other.warmup(lost);
  await bothOpen(before, other);
  signalling.forget(before.net);
  pretend(other.link(lost)!.pc!, 'disconnected');
  const after = manager(signalling, lost);
  after.warmup(kept);
  // BRUNO is the one who answers, so when he begins anew the offer has to come from ANNE's side,
  // which is made to restart here.
  if (lost === BRUNO) await other.link(lost)!.restartIce();
  await eventually(() => expect(after.isConnected(kept)).toBe(true));
  await bothOpen(after, other);
  await speak(after, other);
  await speak(other, after);
});

test('a link that is closed while it is being made leaves no connection in memory', async () => {
  const anne = manager(new Signalling(), ANNE);
  anne.warmup(BRUNO);
  // Waits until the local offer is set, so that the close falls in the middle of the negotiation;
  // nobody on this network will answer.
  await new Promise(resolve => anne.link(BRUNO)!.pc!.addEventListener('signalingstatechange', resolve, { once: true }));
  await lag();
  // Held weakly and never put in a variable, since a strong reference in the test would itself
  // keep the connection alive.
  const connection = new WeakRef(anne.link(BRUNO)!.pc!);
  anne.close(BRUNO);
  await isFreed('the connection', connection);
});

test('a second device of the peer does not take a standing link away', async () => {
  const signalling = new Signalling();
  const phone = manager(signalling, ANNE);
  const bruno = manager(signalling, BRUNO);
  phone.warmup(BRUNO);
  await bothOpen(phone, bruno);
  const link = bruno.link(ANNE)!;
  const { pc } = link;
  const laptop = manager(signalling, ANNE);
  laptop.warmup(BRUNO);
  // Shows that the laptop's offer has arrived and was turned down. Without this wait the checks
  // below could run before it came.
  await eventually(() => expect(link.ignoreOffer).toBe(true));
  await speak(phone, bruno);
  await speak(bruno, phone);
  expect(link.pc).toBe(pc);
});

test('a peer that is not accepted gets no link, neither by signalling nor by a warm-up', async () => {
  const signalling = new Signalling();
  const anne = manager(signalling, ANNE);
  const bruno = manager(signalling, BRUNO, { accepte: () => false });
  bruno.warmup(ANNE);
  anne.warmup(BRUNO);
  // ANNE accepts BRUNO, so she does signal. Once her candidates are on their way, BRUNO has had
  // something to refuse.
  await eventually(() => expect(signalling.kinds(ANNE)).toContain('ice'));
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(bruno.states()).toEqual({});
  expect(signalling.kinds(BRUNO)).toEqual([]);
  // Refused whatever `accepte` says: a link to oneself and a link to an empty id.
  expect([anne.link(ANNE), anne.link('')]).toEqual([null, null]);
});

test('a link that never connects tries two ICE restarts, then a new connection, and only while the server can be reached', async () => {
  vi.useFakeTimers();
  try {
    const signalling = new Signalling();
    const anne = manager(signalling, ANNE);
    const link = anne.link(BRUNO)!;
    const first = link.pc!;
    const restartIce = vi.spyOn(first, 'restartIce');
    // Reads `link.pc` at each call, because the third failure puts another connection in its place
    // while the link object stays the same.
    const fail = () => pretend(link.pc!, 'failed');
    const states: string[] = [];
    anne.addEventListener('state', ({ detail }) => states.push(detail.state));
    for (let failure = 0; failure < 3; failure++) {
      fail();
      vi.advanceTimersByTime(5000);
    }
    expect(restartIce).toHaveBeenCalledTimes(2);
    expect(link.pc).not.toBe(first);
    // The first two failures go straight back to connecting on the same connection. The third
    // passes through "closed", as the old connection is given up before the new one begins.
    expect(states).toEqual(['failed', 'connecting', 'failed', 'connecting', 'failed', 'closed', 'connecting']);
    (anne.net as { status: string }).status = 'offline';
    fail();
    vi.advanceTimersByTime(60_000);
    expect(link.state).toBe('failed');
    // Asking for the link again is what replaces a failed one: the manager drops it and makes
    // another.
    expect(anne.link(BRUNO)).not.toBe(link);
  } finally {
    // `restoreAllMocks` does not bring the real timers back, and later tests that wait would hang
    // on the fake ones.
    vi.useRealTimers();
  }
});

test('a wait for the file channel ends when it has drained, is disarmed or closes', async () => {
  const signalling = new Signalling();
  const anne = manager(signalling, ANNE);
  const bruno = manager(signalling, BRUNO);
  expect(await anne.waitDrain(BRUNO)).toBe(false);
  anne.warmup(BRUNO);
  await bothOpen(anne, bruno);
  const fill = () => {
    // 128 chunks of 65,536 bytes make 8 MiB, sent without a pause, so that far more than the
    // threshold of one chunk is waiting.
    for (let i = 0; i < 128; i++) anne.sendChunk(BRUNO, new ArrayBuffer(65_536));
  };
  expect(anne.setBufferedThreshold(BRUNO, 65_536)).toBe(true);
  fill();
  expect(anne.buffered(BRUNO)).toBeGreaterThan(65_536);
  expect(await anne.waitDrain(BRUNO)).toBe(true);
  expect(anne.buffered(BRUNO)).toBeLessThanOrEqual(65_536);
  fill();
  const disarmed = anne.waitDrain(BRUNO);
  expect(anne.setBufferedThreshold(BRUNO, 0)).toBe(false);
  // A disarmed wait gives true, as if drained, so a sender goes on. Only a missing or closed link
  // gives false, as the next wait shows.
  expect(await disarmed).toBe(true);
  const closed = anne.waitDrain(BRUNO);
  const told = next(bruno, 'close');
  anne.close(BRUNO);
  expect(await closed).toBe(false);
  expect(await told).toEqual({ peerId: ANNE });
});

const A = { id: 'A', nominated: true, state: 'succeeded' };
const B = { id: 'B', nominated: true, state: 'succeeded' };
const C = { id: 'C', selected: true };
const D = { id: 'D', nominated: true, state: 'in-progress' };
// The order of the choices is what is tested. An id that is not in the list falls through to the
// selected pair, and B wins over the later D because a pair that succeeded goes before one in
// progress.
test.each([
  ['the named pair', [A, B, C], 'A', A],
  ['the selected pair', [A, B, C], 'gone', C],
  ['the last nominated pair that succeeded', [null, A, B, D], null, B],
  ['a nominated pair in progress', [{ id: 'E', state: 'succeeded' }, D], undefined, D],
  ['none without a nominated pair', [{ id: 'E', state: 'succeeded' }], undefined, null],
  ['none without a list', undefined, 'A', null],
])('the media pair is %s', (_, pairs, selected, expected) => {
  expect(choisirPaireCandidate<object>(pairs, selected)).toBe(expected);
});

// Only two different, usable ids conflict. An empty text or the number 7 counts as no id, so such
// an answer is retained and does not displace the device that holds the call.
test.each([
  ['A', 'B', false, 'A', true],
  ['A', 'A', true, 'A', false],
  ['A', '', true, 'A', false],
  [null, 'B', true, 'B', false],
  [undefined, 7, true, null, false],
])('with %s retained, an answer from %s: retained %s, winner %s', (actuel, candidat, retenu, gagnant, conflit) => {
  expect(arbitrerAppareilRepondant(actuel, candidat)).toEqual({ retenu, gagnant, conflit });
});
