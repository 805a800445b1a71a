/*
 * Places calls between simulated phones whose links are real browser connections, and judges them
 * by what arrives: packets of sound and decoded pictures. A test replaces a phone's `carry` to
 * delay, lose or alter what it sends, calls `hear` to slip a signal in, and reads `said` for what
 * went out. Some tests also wrap a phone's own methods to hit a moment in the middle of its work.
 * Nearly everything is polled, since signals, media and connections all take their own time.
 * `Phone.all` is shared: the helpers and the clean-up go through it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isFreed, lag } from '../../../tests/support/memory.ts';
import { Phone } from '../../../tests/support/phones.ts';
import { el } from '../kit/dom.ts';

const EVERYBODY = ['ana', 'ben', 'cid', 'dan'];

// The list starts empty, so that `watchNothing` and the clean-up meet the phones of the current
// test alone.
beforeEach(() => {
  document.body.replaceChildren(el('div', { id: 'call-root' }), el('div', { id: 'toasts' }));
  Phone.all = [];
});
// A call left running would keep its connection and timers going into the next test. Phones that
// are idle have nothing to end.
afterEach(() => {
  for (const phone of Phone.all) if (phone.active) phone._teardown('local');
});

/** What `phone` gets from `other`: bytes of sound and whole pictures. */
async function received(phone: Phone, other: Phone): Promise<{ sound: boolean; picture: boolean }> {
  // Without a link there is no report, and both answers are false: a poll simply goes on until the
  // link exists.
  const report = await phone.peers.get(other.id)?.pc.getStats();
  // These counters add up over the life of a connection. Sound or a picture that came once
  // therefore stays true, and tells nothing about whether it still flows.
  const streams = [...(report?.values() ?? [])].filter(({ type }) => type === 'inbound-rtp');
  return {
    sound: streams.some(({ kind, packetsReceived }) => kind === 'audio' && packetsReceived > 0),
    picture: streams.some(({ kind, framesDecoded }) => kind === 'video' && framesDecoded > 0),
  };
}

const ring = (phone: Phone) => expect.poll(() => phone.state).toBe('ringing');
/**
 * All states are compared in one go, so the phones have to be connected at the same moment, and a
 * failure shows which one was not.
 */
const connected = (...phones: Phone[]) =>
  expect.poll(() => phones.map(({ state }) => state)).toEqual(phones.map(() => 'connected'));

// Both orders are played because ids are compared when two calls cross: the smaller one keeps its
// call. Who makes the offer must not depend on that.
test('who answers is heard, whichever of the two has the smaller id', async () => {
  for (const [caller, callee] of [
    ['ana', 'ben'],
    ['ben', 'ana'],
  ] as const) {
    const [from, to] = [Phone.real(caller, EVERYBODY), Phone.real(callee, EVERYBODY)];
    void from.callFriend(to);
    await ring(to);
    await to.accept();
    await connected(from, to);
    await expect.poll(() => received(from, to)).toEqual({ sound: true, picture: false });
    await expect.poll(() => received(to, from)).toEqual({ sound: true, picture: false });
    // The connection rests on the caller's offer in both rounds; an offer from the called side
    // would mean that the two had negotiated twice.
    expect(to.said.filter(one => one.startsWith('offer'))).toEqual([]);
    await from.hangup();
    await expect.poll(() => to.state).toBe('idle');
    // The next round uses the same two ids again, so the phones of this one leave the list. Both
    // have ended their call by now.
    Phone.all = [];
  }
});

// An address could reach the waiting connection in two ways, inside the offer's description and as
// a signal of its own. Both are tried before anybody answers.
test('while it rings the answer is worked out, and nothing tells the caller where the phone is', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  const line = 'candidate:1 1 udp 2122260223 127.0.0.1 9 typ host';
  ana.carry = async (_, signal) => {
    // The same candidate with four endings: a bare line feed, the regular one, a doubled carriage
    // return, and trailing text with a Unicode line separator. A filter that expects regular lines
    // would let some through.
    const lines = ['\n', '\r\n', '\r\r\n', ' x \u2028\r\n'].map(end => `a=${line}${end}`).join('');
    if (signal.action === 'offer') signal.sdp = signal.sdp.replace('a=ice-ufrag', `${lines}a=ice-ufrag`);
    return 'delivered';
  };
  void ana.callFriend(ben);
  await expect.poll(() => ben._preOffres.get('ana')?.reponsePrete).toBe(true);
  // The prepared connection is taken now, because it is the one that must stay without a partner
  // while the phone rings.
  const { pc } = ben._preOffres.get('ana')!;
  // Whatever the caller sends, the browser has nobody to talk to
  const candidate = { candidate: line, sdpMid: '0', sdpMLineIndex: 0 };
  await ben.hear({ action: 'ice', callId: ana.callId, from: 'ana', candidate });
  // In a call that is under way an acceptance releases the candidates held back. While it rings
  // `dispatch` merely notes the sender, so this must open nothing.
  await ben.hear({ action: 'accept', callId: ana.callId, from: 'ana', appareil: 'x' });
  // Once gathering is complete this side has its own addresses, and any remote candidate would
  // show up as a pair in the report.
  await expect.poll(() => pc.iceGatheringState).toBe('complete');
  const report = [...(await pc.getStats()).values()];
  expect(report.filter(({ type }) => type === 'remote-candidate' || type === 'candidate-pair')).toEqual([]);
  expect(pc.remoteDescription!.sdp).not.toContain('a=candidate');
  expect(ben.said).toEqual(['pre-offer-ready to ana']);

  await ben.accept();
  await connected(ana, ben);
  await expect.poll(() => received(ana, ben)).toEqual({ sound: true, picture: false });
  // The acceptance goes out ahead of the answer. The rest is cut off, since what follows, such as
  // candidates, depends on the network.
  expect(ben.said.slice(0, 3)).toEqual(['pre-offer-ready to ana', 'accept to ana', 'answer to ana']);
});

test('what the caller changes while it rings is what the other one hears and sees', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  void ana.callFriend(ben);
  // By now the offer has been answered in advance. What changes below must still get onto a link
  // that was prepared without it.
  await expect.poll(() => ben._preOffres.get('ana')?.reponsePrete).toBe(true);
  await ana._switchMicrophone('');
  await ana.toggleCamera();
  await ben.accept();
  await connected(ana, ben);
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: true });
});

// The last column is what the called side gets from the caller. The caller lacks a device but must
// still receive both sound and picture, which is the same for both rows.
test.each([
  ['a caller without a microphone hears the other', { microphone: false }, { sound: false, picture: true }],
  ['a caller without a camera sees the other', { camera: false }, { sound: true, picture: false }],
])('%s', async (_, has, heard) => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY, has), Phone.real('ben', EVERYBODY)];
  void ana.callFriend(ben, true);
  await ring(ben);
  await ben.accept();
  await connected(ana, ben);
  await expect.poll(() => received(ana, ben)).toEqual({ sound: true, picture: true });
  await expect.poll(() => received(ben, ana)).toEqual(heard);
});

test('who answers before the offer has come is connected as soon as it comes', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  // This has to follow the creation of both phones, since it changes those in the list at that
  // moment.
  watchNothing();
  const offers: (() => void)[] = [];
  ana.carry = async (_, { action }) => {
    // The first offer waits here until somebody calls the stored function; later ones pass at
    // once.
    if (action === 'offer' && !offers.length) await new Promise<void>(resolve => offers.push(resolve));
    return 'delivered';
  };
  ben.carry = async (_, { action }) => {
    // Letting the late offer go at this point makes it cross the request, so the caller may send a
    // second one for the same link. Further requests call the function again, which does nothing
    // to a settled promise.
    if (action === 'need-offer') offers[0]!(); // it was only late, and meets the request for another one
    await new Promise(resolve => setTimeout(resolve, 300));
    return 'delivered';
  };
  void ana.callFriend(ben);
  await expect.poll(() => offers.length).toBe(1);
  await ben.accept();
  await expect.poll(() => [ana.state, ben.state]).toEqual(['connected', 'connected']);
});

/** What a test is about may not need a link that does not connect to be noticed. */
function watchNothing(): void {
  for (const phone of Phone.all) phone._scheduleWatchdog = () => {};
}

/** A broken link is looked after ten times as soon. */
function hurry(phone: Phone): void {
  // The original is kept before it is replaced, and called with the phone as `this`. The usual
  // 8000 ms become 800, and the 3000 that `isFromCarrier` asks for become 300.
  const { _scheduleWatchdog: watch } = phone;
  phone._scheduleWatchdog = (peerId, link, delay = 8000) => watch.call(phone, peerId, link, delay / 10);
}

test('two who were invited connect although their devices are slow to answer each other', async () => {
  const phones = ['ana', 'ben', 'cid'].map(id => Phone.real(id, EVERYBODY));
  const [ana, ben, cid] = phones as [Phone, Phone, Phone];
  phones.forEach(hurry);
  // The spies still let the real method run; they are there for the count at the end.
  const dropped = [ben, cid].map(phone => vi.spyOn(phone, '_dropPeer'));
  void ana.callGroup();
  // The links with the caller are ready beforehand, which leaves the one between the two invited
  // as the slow one.
  await expect.poll(() => [ben, cid].map(({ _preOffres: links }) => links.get('ana')?.reponsePrete)).toEqual([true, true]);
  for (const phone of [ben, cid]) {
    phone.carry = async to => {
      // Each message between the two takes 1300 ms, longer than the shortened watch of 800. The
      // watch thus fires while the link is still waiting for its answer.
      if (to !== 'ana') await new Promise(resolve => setTimeout(resolve, 1300));
      return 'delivered';
    };
  }
  await Promise.all([ben.accept(), cid.accept()]);
  await expect.poll(() => [ben.peers.get('cid')?.state, cid.peers.get('ben')?.state]).toEqual(['connected', 'connected']);
  // Slowness alone is no reason to begin anew: a dropped link would throw away the answer that is
  // on its way.
  for (const drop of dropped) expect(drop).not.toHaveBeenCalled();
});

test('who answers a video call is heard while the camera still opens', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  let allow = () => {};
  const isAllowed = new Promise<void>(resolve => {
    allow = resolve;
  });
  // The replacement sits on this one phone and hides the method of the class, which it calls once
  // the promise is settled. The camera stays closed until `allow` runs.
  ben._ouvrirCamera = () => isAllowed.then(() => Phone.prototype._ouvrirCamera.call(ben));
  void ana.callFriend(ben, true);
  await expect.poll(() => ben._preOffres.get('ana')?.reponsePrete).toBe(true);
  await ben.accept();
  await connected(ana, ben);
  // Checked before the camera is allowed: the answer must not wait for it. The picture then has to
  // join a connection that already stands.
  await expect.poll(() => received(ana, ben)).toEqual({ sound: true, picture: false });
  allow();
  await expect.poll(() => received(ana, ben)).toEqual({ sound: true, picture: true });
});

test('offers that get lost are made good', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  let offers = 0;
  hurry(ana);
  ana.carry = async (_, { action }) => {
    if (action === 'offer') offers += 1;
    // The count goes up before it is compared, so the first and second offers fail and the third
    // arrives. The caller's shortened watch brings the repeats within the time of the test.
    return action === 'offer' && offers < 3 ? 'failed' : 'delivered';
  };
  void ana.callFriend(ben);
  await expect.poll(() => offers).toBe(1);
  await ben.accept();
  await connected(ana, ben);
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: false });
});

test('an encryption that began with the wrong device begins anew', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  const strays = vi.fn();
  ben.carry = async (_, signal) => {
    if (signal.action === 'answer' && !strays.mock.calls.length) {
      strays();
      // The first byte of the fingerprint becomes 00, so AB:CD turns into 00:CD. With a single
      // group in the pattern, `$100` means group 1 followed by two zeros. The network path still
      // comes up, but the certificate no longer matches and the encryption fails.
      signal.sdp = signal.sdp.replace(/(a=fingerprint:sha-256 )../, '$100');
    }
    return 'delivered';
  };
  hurry(ana);
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  await connected(ana, ben);
  await expect.poll(() => received(ana, ben)).toEqual({ sound: true, picture: false });
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: false });
});

test('an encryption that began with the wrong device begins anew although the called side has made an offer since', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  for (const phone of [ana, ben]) {
    let wrong: string | undefined;
    phone.carry = async (_, signal) => {
      // Each phone remembers the first fingerprint that it sends and spoils that one every time. A
      // new connection has a new certificate, whose fingerprint passes unchanged, so nothing but a
      // fresh link on both sides can succeed.
      wrong ??= /a=fingerprint:sha-256 .*/.exec(signal.sdp)?.[0];
      if (signal.sdp) signal.sdp = signal.sdp.replace(wrong, `${wrong!.slice(0, -5)}00:00`);
      return 'delivered';
    };
  }
  // The real recovery is set aside before both phones lose theirs. Otherwise it would run by
  // itself before the called side has made its offer.
  const { _attemptRecovery: recover } = ana;
  for (const phone of [ana, ben]) phone._attemptRecovery = async () => {};
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  // This state speaks of the network path alone and is reached although the encryption cannot
  // begin. `connected` for the whole call would never come here.
  await expect.poll(() => ana.peers.get('ben')?.pc.iceConnectionState).toBe('connected');
  await ben._negotiate('ana');
  // The caller's own description is now an answer: the roles have turned round since the first
  // offer, which is the situation that recovery has to cope with.
  await expect.poll(() => ana.peers.get('ben')?.pc.currentLocalDescription?.type).toBe('answer');
  const spoilt = ana.peers.get('ben')!;
  await recover.call(ana, 'ben', spoilt);
  // Repairing the same connection would not do, as its fingerprint stays spoilt; the link itself
  // has to be another one.
  expect(ana.peers.get('ben')).not.toBe(spoilt);
  await connected(ana, ben);
});

test('a caller who begins the connection anew just when it stands does not lose the other one', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  await connected(ana, ben);
  const former = ben.peers.get('ana')!;
  // The text of the first offer is saved while its link still exists, to be said again at the end.
  const { sdp } = former.pc.remoteDescription!;
  // The caller throws the link away without a word and starts another. The called side still
  // counts its own as connected, yet must accept the new offer because it comes from the inviter.
  ana._dropPeer('ben');
  ana._touchPeer('ben');
  await expect.poll(() => ben.peers.get('ana')).not.toBe(former);
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: false });
  const link = ben.peers.get('ana');
  // Its fingerprint was noted in `_formerLinks` when the new link replaced the old, so `mayApply`
  // turns it down.
  await ben.hear({ action: 'offer', callId: ana.callId, from: 'ana', sdp }); // the former one, said again and overtaken
  expect(ben.peers.get('ana')).toBe(link);
});

test.each([
  ['cid', 'ben', 'phone'],
  ['cid', 'ben', 'laptop'],
  ['ben', 'cid', 'phone'],
  ['ben', 'cid', 'laptop'],
])(
  'in a group %s answers on two devices, and %s, who first heard the %s, hears the one that the caller chose',
  async (twice, other, first) => {
    const [ana, member] = [Phone.real('ana', EVERYBODY), Phone.real(other, EVERYBODY)];
    // Two devices of one person: they share the id and differ as devices.
    const [phone, laptop] = [Phone.real(twice, EVERYBODY), Phone.real(twice, EVERYBODY)];
    watchNothing();
    void ana.callGroup();
    await Promise.all([member, phone, laptop].map(ring));
    await member.accept();
    await connected(ana, member);
    // Makes a `carry` that holds messages to the named ids back by 100 ms and passes the others at
    // once.
    const late =
      (...slow: string[]) =>
      async (to: string) => {
        if (slow.includes(to)) await new Promise(resolve => setTimeout(resolve, 100));
        return 'delivered' as const;
      };
    // The laptop is slow towards the caller in every row, so the caller hears the phone first and
    // chooses it. The table's last column decides which of the two the other member hears first,
    // and that member may have to change over.
    phone.carry = late(first === 'phone' ? '' : other);
    laptop.carry = late('ana', first === 'phone' ? other : '');
    void phone.accept();
    void laptop.accept();
    // The device that was not chosen gives the call up by itself.
    await expect.poll(() => laptop.state).toBe('idle');
    const links = () => [member.peers.get(twice)?.state, phone.peers.get(other)?.state];
    await expect.poll(links).toEqual(['connected', 'connected']);
    await expect.poll(() => received(member, phone)).toEqual({ sound: true, picture: false });
  },
);

// The last column is the member list that the late phone has when the invitation comes. It lacks
// the one who answered early, or is empty. With an empty list the call first counts as one between
// two, and must become the group's call once the list arrives.
test.each([
  ['dan', 'ben', 'the newcomer', 'after', ['ana', 'ben', 'cid']],
  ['ben', 'dan', 'the newcomer', 'after', ['ana', 'cid', 'dan']],
  ['dan', 'ben', 'the newcomer', 'before', ['ana', 'ben', 'cid']],
  ['ben', 'dan', 'anybody', 'after', []],
  ['ben', 'dan', 'anybody', 'before', []],
])('in a group’s call %s is heard by %s, whose list names %s only %s the answer', async (first, second, _who, when, members) => {
  const [ana, early, late] = ['ana', first, second].map(id => Phone.real(id, EVERYBODY)) as [Phone, Phone, Phone];
  watchNothing();
  // The list is changed on the late phone; the others go on with the full one.
  const group = late.app.chats.get('grp_g')!;
  group.members = members;
  const learn = () => {
    group.members = EVERYBODY;
    late.app._announce('chats');
  };
  void ana.callGroup();
  await Promise.all([early, late].map(ring));
  await early.accept();
  await connected(ana, early);
  if (when === 'before') learn();
  await late.accept();
  await connected(ana, late);
  if (when === 'after') learn();
  await expect.poll(() => received(late, early)).toEqual({ sound: true, picture: false });
  // Shows that a call which began as one between two has moved to the group's chat.
  expect(late.chatId).toBe(group.id);
});

test('two who change their media at the same moment both get through', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  await connected(ana, ben);
  const { mediaDevices } = navigator;
  const cameras = await Promise.all([1, 2].map(() => mediaDevices.getUserMedia({ video: true })));
  for (const [index, [phone, other]] of [
    [ana, ben],
    [ben, ana],
  ].entries()) {
    const link = phone!.peers.get(other!.id)!;
    // The track is put on the connection directly instead of through the phone's camera button, so
    // that both negotiations start in the same turn and their offers cross.
    link.pc.addTrack(cameras[index]!.getVideoTracks()[0]!, link.fluxLocal);
    void phone!._negotiate(other!.id);
  }
  await expect.poll(() => received(ana, ben)).toEqual({ sound: true, picture: true });
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: true });
  // The browser goes on calling one of the two muted
  const isShown = (phone: Phone, other: Phone) => phone._showsPicture(other.id, phone.peers.get(other.id)!);
  await expect.poll(() => [isShown(ana, ben), isShown(ben, ana)]).toEqual([true, true]);
  // These tracks never belonged to the phones' own streams, so ending the calls is not relied on
  // to stop them.
  for (const camera of cameras) camera.getTracks()[0]!.stop();
});

test('who switches the camera on at the moment in which an offer is being read is seen, and sees', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  await connected(ana, ben);
  const switchOn = async (phone: Phone, other: Phone) => {
    const { pc, fluxLocal } = phone.peers.get(other.id)!;
    // Each phone sends a clone, a track of its own. `camera` is assigned further down, but before
    // the first call of this function.
    pc.addTrack(camera.clone(), fluxLocal);
    await phone._negotiate(other.id);
  };
  const camera = (await navigator.mediaDevices.getUserMedia({ video: true })).getVideoTracks()[0]!;
  const { _applyOffer: apply } = ben;
  ben._applyOffer = (from, sdp) => {
    // The original goes back first, so that the trick happens at the first offer and not again.
    ben._applyOffer = apply;
    const reading = apply.call(ben, from, sdp);
    // The offer has begun to be read but is not finished: the own camera now asks for a
    // negotiation in the middle of it.
    void switchOn(ben, ana);
    return reading;
  };
  await switchOn(ana, ben);
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: true });
  await expect.poll(() => received(ana, ben)).toEqual({ sound: true, picture: true });
});

test.each(['offer', 'answer'])('a camera that is switched on is seen although the %s got lost', async lost => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  await connected(ana, ben);
  const loses = vi.fn();
  for (const phone of [ana, ben]) {
    phone.carry = async (_, { action }) => {
      // One description is lost in all, whichever phone sends it first; the mock serves as the
      // shared mark.
      if (action !== lost || loses.mock.calls.length) return 'delivered';
      loses();
      return 'failed';
    };
  }
  await ana.toggleCamera();
  // The status may change only after the loss, or there would be nothing to make good yet.
  await expect.poll(() => loses.mock.calls.length).toBe(1);
  ana.app._setStatus('online');
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: true });
});

test('four people all hear each other, and a page that closes leaves the call at once', async () => {
  const phones = EVERYBODY.map(id => Phone.real(id, EVERYBODY));
  const [ana, ben, cid, dan] = phones as [Phone, Phone, Phone, Phone];
  void ana.callGroup();
  for (const phone of [ben, cid, dan]) {
    await ring(phone);
    await phone.accept();
  }
  await connected(...phones);
  // Every direction is looked at by itself, twelve in all for four phones, since a link can carry
  // sound one way and not the other.
  for (const phone of phones) {
    for (const other of phones) {
      if (phone !== other) await expect.poll(() => received(phone, other)).toEqual({ sound: true, picture: false });
    }
  }
  // The connections are closed without a goodbye signal, as when a page goes away. The others have
  // to notice it from the connection, and the call goes on among three.
  for (const { pc } of dan.peers.values()) pc.close();
  await expect.poll(() => [ana, ben, cid].map(({ peers }) => peers.size)).toEqual([2, 2, 2]);
  expect(ana.state).toBe('connected');
});

test.each([
  ['answer', '_onAnswer'],
  ['candidate', '_onIce'],
  ['offer', '_onOffer'],
] as const)('a call that ends while its %s is being read leaves a phone that rings', async (_, reads) => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  const held = vi.fn();
  const endWhileReading = () => {
    const read = ana[reads] as (...given: unknown[]) => Promise<void>;
    (ana as any)[reads] = (...given: unknown[]) => {
      const reading = read.apply(ana, given);
      // Candidates that come before the remote description are not what is meant. The trap stays
      // set until one arrives that the connection can take.
      if (reads === '_onIce' && !ana.peers.get('ben')?.pc.remoteDescription) return reading;
      (ana as any)[reads] = read;
      held();
      // The call ends while the reading is still pending; what the reading does afterwards meets a
      // call that is gone.
      ana._teardown('refused');
      return reading;
    };
  };
  // The caller gets an offer only when the other side changes its media. That trap is therefore
  // set after connecting, and the camera below springs it.
  if (reads !== '_onOffer') endWhileReading();
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  if (reads === '_onOffer') {
    await connected(ana, ben);
    endWhileReading();
    void ben.toggleCamera();
  }
  await expect.poll(() => held.mock.calls.length).toBe(1);
  await ben.hangup();
  await ben.callFriend(ana);
  // Leftovers of the ended call, such as a link brought back by the late reading, would make the
  // phone answer busy instead of ringing.
  await ring(ana);
});

test('a camera that opens while the call ends can be switched on in the next one', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  const { _negotiate: negotiate } = ana;
  for (const isFirst of [true, false]) {
    void ana.callFriend(ben);
    await ring(ben);
    await ben.accept();
    await connected(ana, ben);
    ana._negotiate = peerId => {
      const work = negotiate.call(ana, peerId);
      // In the first round the call ends as soon as the camera's negotiation has begun. The second
      // round leaves it alone and has to show a picture.
      if (isFirst) ana._teardown('local');
      return work;
    };
    void ana.toggleCamera();
    if (!isFirst) break;
    await expect.poll(() => ana.state).toBe('idle');
    await ben.hangup();
  }
  await expect.poll(() => received(ben, ana)).toEqual({ sound: true, picture: true });
});

test('who hangs up is silent at once, and does not come back into the group’s call on a slow line', async () => {
  const [ana, ben, cid] = ['ana', 'ben', 'cid'].map(id => Phone.real(id, EVERYBODY)) as [Phone, Phone, Phone];
  void ana.callGroup();
  await Promise.all([ben, cid].map(ring));
  await cid.accept();
  await connected(ana, cid);
  // Messages to dan, who has no phone here, are never acknowledged. Whoever waits for all
  // deliveries in turn would hang for good.
  for (const phone of [ben, cid]) phone.carry = async to => (to === 'dan' ? new Promise(() => {}) : 'delivered');
  void ben.accept();
  // Neither call is awaited, so hanging up overtakes an answer that is still being worked out.
  void ben.hangup();
  await expect.poll(() => ben.state).toBe('idle');
  // The goodbyes are the last words to everybody; an acceptance or an offer after them would bring
  // the phone back into the call.
  expect(ben.said.slice(-3)).toEqual(['leave to ana', 'leave to cid', 'leave to dan']);
  expect([...cid.peers.keys()]).toEqual(['ana']);
  void cid.hangup();
  // Looked at in the same turn as the hanging up: the microphone has to be off before anything is
  // awaited.
  expect(cid.localStream!.getTracks().map(({ enabled }) => enabled)).toEqual([false]);
});

test('in a group nobody waits until the caller’s device has acknowledged an answer', async () => {
  const [ana, ben, cid] = ['ana', 'ben', 'cid'].map(id => Phone.real(id, EVERYBODY)) as [Phone, Phone, Phone];
  watchNothing();
  void ana.callGroup();
  await Promise.all([ben, cid].map(ring));
  await expect.poll(() => cid._preOffres.get('ana')?.reponsePrete).toBe(true);
  await ben.accept();
  await connected(ana, ben);
  const { _signal: signal, _preparerMediaPourDecrochage: prepare } = cid;
  cid._signal = async (to, payload) => {
    // The message does go out. What never comes is the acknowledgement of the answer to the
    // caller, and the link with ben must not depend on it.
    await signal.call(cid, to, payload);
    return payload.action === 'answer' && to === 'ana' ? new Promise(() => {}) : 'delivered';
  };
  cid._preparerMediaPourDecrochage = async () => {
    // Holds the answering back until ben's offer lies waiting, so that it is certain to be among
    // the work done after the media are ready.
    await expect.poll(() => cid.pendingOffers.has('ben')).toBe(true);
    return prepare.call(cid);
  };
  void cid.accept();
  await expect.poll(() => cid.peers.get('ben')?.state).toBe('connected');
});

test('a call that is hung up while it is being connected leaves no connection in memory', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  const connection = new Promise<WeakRef<object>>(resolve => {
    ana.carry = async (_, { action }) => {
      if (action !== 'offer') return 'delivered';
      await lag();
      // A weak reference is all that leaves this function; a plain one would itself keep the
      // connection alive. The link may still be among the prepared ones.
      resolve(new WeakRef((ana.peers.get('ben') ?? ana._preOffres.get('ben'))!.pc));
      // The call ends while its offer is on the way, and the offer then fails. Neither the sending
      // nor a planned repeat may hold on to the connection.
      ana._teardown('local');
      return 'failed';
    };
  });
  void ana.callFriend(ben);
  await isFreed('the connection', await connection);
});

test('a link takes as many candidates as a call can use, and others after its path was sought anew', async () => {
  const [ana, ben] = [Phone.real('ana', EVERYBODY), Phone.real('ben', EVERYBODY)];
  void ana.callFriend(ben);
  await ring(ben);
  await ben.accept();
  await connected(ana, ben);
  const { pc } = ben.peers.get('ana')!;
  const known = () => pc.remoteDescription!.sdp.match(/^a=candidate:/gm)?.length ?? 0;
  const name = () => /^a=ice-ufrag:(\S+)/m.exec(pc.remoteDescription!.sdp)![1]!;
  const flood = async () => {
    for (const host of ['127.0.1.1', '127.0.2.1']) {
      // Two batches of 200 with different hosts make 400 distinct candidates, more than the 300
      // that are kept in all. Each carries the current `ufrag`, which ties it to the path being
      // sought now.
      const candidates = Array.from({ length: 200 }, (_, at) => ({
        candidate: `candidate:${at} 1 udp 2122260223 ${host} ${2000 + at} typ host ufrag ${name()}`,
        sdpMid: '0',
      }));
      await ben.hear({ action: 'ice', callId: ana.callId, from: 'ana', candidates });
    }
  };
  await flood();
  expect(known()).toBe(300);

  const former = name();
  ana.peers.get('ben')!.pc.restartIce();
  await ana._negotiate('ben');
  await expect.poll(name).not.toBe(former);
  // A new search begins with a description of its own, without the flood of the former one. The
  // limit counts afresh, so the second flood reaches 300 again.
  expect(known()).toBeLessThan(100);
  await flood();
  expect(known()).toBe(300);
});
