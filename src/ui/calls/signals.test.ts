/*
 * Lets simulated phones call one another under a fake clock and checks what is left: their states,
 * call entries, toasts and the signals they sent. Every test starts with four new phones, and a
 * call is mostly started without waiting for it, after which pass() moves the clock so that
 * deliveries, repeats and time limits come due. Trouble is staged by replacing a phone's methods,
 * above all carry, whose answer tells the sender what became of a signal. Signals can also be
 * handed straight to hear(), to bring them in late, twice or out of order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Phone } from '../../../tests/support/phones.ts';
import { dmChatId } from '../../core/transport/protocol.ts';
import { $$, el } from '../kit/dom.ts';

/**
 * The order matters: states() lists the phones as they were created, so its four values stand for
 * Ana, Ben, Cid and Dan.
 */
const EVERYBODY = ['ana', 'ben', 'cid', 'dan'];
let [ana, ben, cid, dan]: Phone[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  document.body.replaceChildren(el('div', { id: 'call-root' }), el('div', { id: 'toasts' }));
  // Emptied before the new phones are made, or those of the previous test would still be listed
  // and could take part.
  Phone.all = [];
  [ana, ben, cid, dan] = EVERYBODY.map(id => Phone.of(id, EVERYBODY));
});
afterEach(() => vi.useRealTimers());

/**
 * Takes seconds, so the default is 100 ms. The async form also lets promises settle between
 * timers, which the exchange of signals depends on.
 */
const pass = (seconds = 0.1) => vi.advanceTimersByTimeAsync(seconds * 1000);
const states = () => Phone.all.map(({ state }) => state);
const outcomes = (phone: Phone) => phone.entries.map(({ outcome }) => outcome);
const toasts = () => $$('.toast').map(({ textContent }) => textContent);

/** Ana calls, the others answer in turn. */
async function talk(...others: Phone[]): Promise<void> {
  // With two or more others it is a group call that rings for everybody: talk(ben, cid) leaves Dan
  // ringing.
  void (others.length > 1 ? ana!.callGroup() : ana!.callFriend(others[0]!));
  await pass();
  for (const phone of others) {
    await phone.accept();
    await pass();
  }
}

test('a call rings, is answered and leaves an entry on each side', async () => {
  void ana!.callFriend(ben!);
  await pass();
  expect(states()).toEqual(['inviting', 'ringing', 'idle', 'idle']);
  // A second call placed during the first is refused with a toast, and Cid stays idle.
  void ana!.callFriend(cid!);
  expect(toasts()).toContain('Un appel est déjà en cours');
  await ben!.accept();
  // Sixty seconds is longer than a call may ring, so this also shows that the answer has stopped
  // that limit.
  await pass(60);
  expect(states()).toEqual(['connected', 'connected', 'idle', 'idle']);
  await ben!.hangup();
  await pass();
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);
  expect([outcomes(ana!), outcomes(ben!)]).toEqual([['ended'], ['ended']]);
  expect([ana!.app.callPeers.size, ana!.callId, ana!.members]).toEqual([0, null, []]);
});

// The last two columns are the outcomes written by the caller and by the callee. The callee gets
// "missed" in all four cases, even after declining. The 46 seconds lie just past the time that a
// call may ring.
test.each([
  ['declined', () => ben!.reject(), 'busy', 'missed'],
  ['cancelled', () => ana!.hangup(), 'missed', 'missed'],
  ['not answered', () => pass(46), 'missed', 'missed'],
  ['declined on a notification', () => ana!.onServerDecline({ callId: ana!.callId!, from: 'ben' }), 'busy', 'missed'],
])('a call that is %s rings nowhere any more', async (_, end, caller, callee) => {
  void ana!.callFriend(ben!);
  await pass();
  await end();
  await pass();
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);
  expect([outcomes(ana!), outcomes(ben!)]).toEqual([[caller], [callee]]);
});

test('an invitation is repeated four times, to those who have not answered', async () => {
  void ana!.callGroup();
  await pass();
  await cid!.reject();
  await pass(30);
  const times = (name: string) => ana!.said.filter(one => one === `invite to ${name}`).length;
  // Ben and Dan get the first invitation and four repeats, which makes five. Cid refused after the
  // first one and gets no other.
  expect(EVERYBODY.slice(1).map(times)).toEqual([5, 1, 5]);
});

test('who is away rings for longer, and a cancelled call invites nobody any more', async () => {
  // "mailbox" stands for a callee who is away. The call is still inviting after 60 seconds, when
  // an ordinary one would have ended, and gives up before 92.
  ana!.carry = async () => 'mailbox';
  void ana!.callFriend(ben!);
  await pass(60);
  expect([ana!.state, ben!.state]).toEqual(['inviting', 'idle']);
  await pass(31);
  expect(ana!.state).toBe('idle');

  // Drops the invitations recorded in the first half, or they would be counted below.
  ana!.said.length = 0;
  // A delivery now takes a second and invitations go out one by one. Hanging up after half a
  // second therefore catches the one to Ben under way, and those to Cid and Dan must not follow.
  ana!.carry = async () => {
    await new Promise(resolve => setTimeout(resolve, 1000));
    return 'delivered';
  };
  void ana!.callGroup();
  await pass(0.5);
  void ana!.hangup();
  await pass(30);
  expect(ana!.said.filter(one => one.startsWith('invite'))).toEqual(['invite to ben']);
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);
});

test('who cancels a call that has reached nobody tells nobody: their phones would ring for it', async () => {
  const lost = ['ben', 'cid'];
  ana!.carry = async (to, { action }) => {
    await new Promise(resolve => setTimeout(resolve, 1000));
    return action === 'invite' && lost.includes(to) ? 'failed' : 'delivered';
  };
  void ana!.callGroup();
  // At 2.5 seconds the invitations to Ben and Cid have failed, after one and two seconds, and the
  // one to Dan is still under way. He may yet receive it, so he alone is told that the call is
  // over.
  await pass(2.5);
  void ana!.hangup();
  await pass(5);
  expect(ana!.said).toEqual(['invite to ben', 'invite to cid', 'invite to dan', 'leave to dan']);
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);
});

test('a removed device that does not hang up is out of the call, one that signs in again stays', async () => {
  await talk(ben!, cid!);
  // Puts the handler of the prototype on this phone, because the test needs the media signal to
  // have its real effect.
  ana!._onRemoteMedia = Phone.prototype._onRemoteMedia;
  for (const id of ['ben', 'cid']) ana!.app._announce('presence', { id, online: true, isParted: true });
  await pass(5);
  // Both were announced as parted, but only Cid gives a sign of life afterwards. That keeps him in
  // the call, while Ben, who stays silent, is dropped within the next minute.
  await ana!.hear({ from: 'cid', action: 'media', callId: ana!.callId, at: 1 });
  await pass(60);
  expect([ana!.state, [...ana!.peers.keys()]]).toEqual(['connected', ['cid']]);
});

test('a contact who is not in the call ends nothing, hears nothing and sees nothing', async () => {
  await talk(ben!);
  const callId = ana!.callId!;
  for (const action of ['reject', 'leave', 'busy', 'perdu', 'offer', 'answer', 'media', 'need-offer']) {
    // Each action is tried with the id of the present call, with none and with a foreign one:
    // knowing the right id must not be enough for somebody outside the call.
    for (const id of [callId, undefined, 'other']) {
      await ana!.hear({ action, callId: id, from: 'cid', sdp: 'v=0', pour: ana!._monAppareil(), appareil: 'x' });
    }
  }
  for (const method of [ana!._onOffer, ana!._onAnswer, ana!._onRemoteMedia]) expect(method).not.toHaveBeenCalled();
  expect([ana!.state, [...ana!.peers.keys()]]).toEqual(['connected', ['ben']]);
  // Outside a call the same signals are for another device of the account
  await dan!.hear({ action: 'media', callId, from: 'cid' });
  expect(dan!._onRemoteMedia).not.toHaveBeenCalled();
  // The id changes every time, so the limit of three toasts cannot come from recognising a call
  // already seen.
  for (let n = 0; n < 100; n++) await dan!.hear({ action: 'busy', callId: `${n}`, from: 'cid' });
  expect(toasts().filter(text => text === 'Occupé')).toHaveLength(3);
});

test('a member who offers without end is heard so many times a minute, and keeps nobody else from it', async () => {
  await talk(ben!, cid!);
  const offer = (from: string) => ana!.hear({ action: 'offer', callId: ana!.callId, from, sdp: 'v=0' });
  const reads = vi.mocked(ana!._onOffer);
  for (let n = 0; n < 100; n++) await offer('ben');
  // Of a hundred offers sent in the same minute, thirty are read.
  expect(reads.mock.calls.length).toBe(30);
  // Cid's offer comes while Ben's allowance is used up, which shows that members are counted
  // separately.
  await offer('cid');
  expect(reads).toHaveBeenLastCalledWith('cid', expect.anything());
  await pass(60);
  // A minute later Ben's allowance is available again.
  await offer('ben');
  expect(reads).toHaveBeenLastCalledWith('ben', expect.anything());
});

test('before the answer nothing that the caller sends opens a connection', async () => {
  void ana!.callFriend(ben!);
  await pass();
  const { callId } = ana!;
  for (const action of ['accept', 'answer', 'need-offer', 'pre-offer-ready']) {
    await ben!.hear({ action, callId, from: 'ana', sdp: 'v=0', appareil: 'x' });
  }
  // Ben must stay silent as well: an empty said means that the caller got no reply to any of these
  // signals before he accepted.
  expect([ben!.peers.size, ben!.said, ben!.state]).toEqual([0, [], 'ringing']);
  expect(ben!._libererCandidats).not.toHaveBeenCalled();
  expect(ben!._onAnswer).not.toHaveBeenCalled();
});

test('a call belongs to the conversation with its caller, whatever the invitation says', async () => {
  // The invitation contradicts its sender: it names the chat of Ana and Ben, and a member, Eve,
  // who is not among the phones' contacts.
  const invite = { action: 'invite', callId: 'x', from: 'cid', chatId: dmChatId('ana', 'ben'), members: ['ana', 'cid', 'eve'] };
  await ana!.hear({ ...invite, groupId: 'unknown' });
  // The chat is derived from the sender, the unknown group is dropped, and Eve is left out of the
  // members.
  expect([ana!.chatId, ana!.groupId, ana!.members]).toEqual([dmChatId('ana', 'cid'), null, ['ana', 'cid']]);
  await ana!.hear({ action: 'leave', callId: 'x', from: 'cid' });
  expect(ana!.entries.map(({ chatId }) => chatId)).toEqual([dmChatId('ana', 'cid')]);

  // With a group that Ana knows, the chat is that of the group, and Eve is still left out.
  await ana!.hear({ ...invite, callId: 'y', groupId: 'g' });
  expect([ana!.chatId, ana!.groupId, ana!.members]).toEqual(['grp_g', 'g', ['ana', 'cid']]);
  await ana!.hear({ ...invite, from: 'eve', callId: 'z' });
  Object.assign(ana!.app.contacts.get('cid')!, { added: false, incomingRequest: true });
  // Neither Eve nor Cid, who is now only a contact request, may ring directly. The group call "y"
  // from before goes on undisturbed.
  await ana!.hear({ ...invite, callId: 'direct' });
  expect([ana!.callId, [...ana!.app.callPeers]]).toEqual(['y', ['cid']]);
});

test('two who call each other get through', async () => {
  void ben!.callFriend(ana!);
  // Ben dialled first, yet he is the one who gives up his call: he ends up ringing with Ana's
  // callId instead of both hearing that the other is busy.
  void ana!.callFriend(ben!);
  await pass();
  expect([ana!.state, ben!.state, ben!.callId]).toEqual(['inviting', 'ringing', ana!.callId]);
  await ben!.accept();
  await pass(60);
  expect(states()).toEqual(['connected', 'connected', 'idle', 'idle']);
});

test('who calls during a call, or while it is being answered, hears that the other is busy', async () => {
  void ana!.callFriend(ben!);
  await pass();
  let allow = () => {};
  // Holds Ben in the middle of answering until allow() is called, so that Cid's call falls into
  // the gap between accepting and being connected.
  ben!.openMedia = () =>
    new Promise(resolve => {
      allow = () => resolve(true);
    });
  void ben!.accept();
  await cid!.callFriend(ben!);
  await pass();
  expect([ben!.callId, cid!.state, outcomes(cid!)]).toEqual([ana!.callId, 'idle', ['busy']]);
  allow();
  await pass();
  // The same rule for a call that is already connected: Dan hears busy and Ana's call is
  // untouched.
  await dan!.callFriend(ana!);
  await pass();
  expect([states(), outcomes(dan!)]).toEqual([['connected', 'connected', 'idle', 'idle'], ['busy']]);
});

test.each([
  ['a friend', {}, () => dan!.callFriend(ana!), ['ringing', 'idle', 'idle', 'inviting']],
  ['the same group', { groupId: 'g' }, () => dan!.callGroup(), ['ringing', 'ringing', 'ringing', 'inviting']],
])('who calls without end puts an end to a few calls with %s, and then lets them through', async (_, group, call, reached) => {
  const ring = (callId: string) => dan!.hear({ action: 'invite', callId, from: 'cid', members: EVERYBODY, ...group });
  let rings = 0;
  // In each round Dan places a call, Cid rings into it and cancels. Only rounds in which Cid's
  // invitation displaces Dan's call are counted, and that must happen three times out of ten.
  for (let n = 0; n < 10; n++) {
    void call();
    await pass();
    await ring(`${n}`);
    if (dan!.invitedBy === 'cid') rings += 1;
    await dan!.hear({ action: 'leave', callId: `${n}`, from: 'cid' });
    // The last call is left standing, so that the states checked below show whom it has reached.
    if (n < 9) await dan!.hangup();
    await pass();
  }
  expect([rings, states()]).toEqual([3, reached]);
  await dan!.hangup();
  await pass();
  // The restraint protects only a call being placed: once Dan is idle, Cid rings as before.
  await ring('x');
  expect(dan!.invitedBy).toBe('cid');
});

test('who comes back after a crash and calls again is let in', async () => {
  await talk(ben!);
  // The crashed side has gone silent, so Ben still counts himself in the old call while looking
  // for the line.
  ben!.peers.get('ana')!.state = 'reconnecting';
  // The former Ana is taken out of the list and a new phone with the same id takes her place, as
  // after a restart.
  Phone.all = [ben!, Phone.of('ana', EVERYBODY)];
  const again = Phone.all[1]!;
  void again.callFriend(ben!);
  await pass();
  expect([ben!.state, ben!.callId]).toEqual(['ringing', again.callId]);
});

test('of several devices one answers, and the others stop ringing without an entry', async () => {
  const laptop = Phone.of('ben', EVERYBODY, 'ben-laptop');
  await talk(ben!);
  expect([laptop.state, laptop.entries, toasts()]).toEqual(['idle', [], ['Appel pris sur un autre appareil']]);
  // A repeat of the invitation that arrives after the call was taken elsewhere must not make the
  // laptop ring again.
  await laptop.hear({ action: 'invite', callId: ana!.callId, from: 'ana' });
  expect(laptop.state).toBe('idle');
  // A second call finds the phone talking: the laptop must not ring on
  await cid!.callFriend(ben!);
  await pass();
  expect([cid!.state, laptop.state, ben!.state]).toEqual(['idle', 'idle', 'connected']);
});

test.each([
  ['devices', 'ben-laptop'],
  ['pages of a browser', 'ben-phone'],
])('when two %s answer together the caller keeps the first', async (_, device) => {
  // In the second case the name is the one that Ben's first phone bears, so the two pages cannot
  // be told apart by device.
  const laptop = Phone.of('ben', EVERYBODY, device);
  void ana!.callFriend(ben!);
  await pass();
  void ben!.accept();
  void laptop.accept();
  await pass();
  expect([ana!.state, ben!.state, laptop.state]).toEqual(['connected', 'connected', 'idle']);
  // Exactly one of the two is told that it has lost; a second "perdu" would hit the winner as
  // well.
  expect(ana!.said.filter(one => one.startsWith('perdu'))).toEqual(['perdu to ben']);
});

test('a device that was away when it lost the call hears so as soon as it answers again', async () => {
  const laptop = Phone.of('ben', EVERYBODY, 'ben-laptop');
  void ana!.callFriend(ben!);
  await pass();
  // Only the message to the loser fails. The laptop therefore goes on believing that it is in the
  // call, as checked three seconds later.
  ana!.carry = async (_, { action }) => (action === 'perdu' ? 'failed' : 'delivered');
  void ben!.accept();
  void laptop.accept();
  await pass(3);
  expect(laptop.active).toBe(true);
  ana!.carry = async () => 'delivered';
  // The repeated answer gives Ana a new occasion to tell the laptop, and this time the message
  // arrives.
  laptop._repeterReponse(['ana']);
  await pass();
  expect([ana!.state, ben!.state, laptop.state]).toEqual(['connected', 'connected', 'idle']);
});

test.each([
  ['is connected with another member', true],
  ['still opens its microphone', false],
])('in a group the device that lost the call gives way although it %s, and the other one leaves everybody', async (_, isOpen) => {
  const laptop = Phone.of('cid', EVERYBODY, 'cid-laptop');
  if (!isOpen) laptop.openMedia = () => new Promise(() => {});
  void ana!.callGroup();
  await pass();
  await ben!.accept();
  // Delays by 50 ms what goes to one member. The phone is slow towards Ben and the laptop towards
  // Ana, so Ana hears the phone first while Ben hears the laptop first.
  const lateFor = (slow: string) => async (to: string) => {
    if (to === slow) await new Promise(resolve => setTimeout(resolve, 50));
    return 'delivered' as const;
  };
  cid!.carry = lateFor('ben');
  laptop.carry = lateFor('ana');
  void cid!.accept();
  void laptop.accept();
  await pass(0.01);
  // After 10 ms Ben is linked with the laptop, the device that will lose. If its microphone is
  // still being opened, that link is only connecting.
  expect(ben!.peers.get('cid')?.state).toBe(isOpen ? 'connected' : 'connecting');
  await pass();
  // The device that the caller heard first stays, whatever Ben had linked with in the meantime.
  expect([cid!.state, laptop.state]).toEqual(['connected', 'idle']);
  if (isOpen) ben!._memberGone('cid', 'leave'); // hears the laptop's connection close
  void cid!.hangup();
  await pass();
  expect([ana!, ben!].map(({ peers }) => peers.has('cid'))).toEqual([false, false]);
});

test('in a group the device that lost the call gives way though it has been looking for another way to the caller since', async () => {
  const laptop = Phone.of('cid', EVERYBODY, 'cid-laptop');
  // It does not learn from the other device that the call was answered, so only the caller can
  // tell it.
  laptop._onOwnDeviceSignal = () => {}; // away when it was told
  void ana!.callGroup();
  await pass();
  await ben!.accept();
  await cid!.accept();
  ana!.carry = async (_, { action }) => (action === 'perdu' ? 'failed' : 'delivered');
  void laptop.accept();
  await pass();
  // Set by hand: the laptop looks connected thanks to somebody else while its line to Ana is
  // interrupted. Neither may keep it from giving way.
  laptop.state = 'connected'; // with somebody else
  laptop.peers.get('ana')!.state = 'reconnecting';
  ana!.carry = async () => 'delivered';
  await pass(3);
  laptop._repeterReponse(['ana']);
  await pass();
  expect([ana!.state, cid!.state, laptop.state]).toEqual(['connected', 'connected', 'idle']);
});

test('in a group a device that answered and went silent gives way to the other one after three seconds', async () => {
  void ana!.callGroup();
  await pass();
  await ben!.accept();
  // No phone stands behind this answer, so the link that Ben opens for it stays silent while the
  // real Cid accepts.
  const accept = { action: 'accept', callId: ana!.callId, from: 'cid', appareil: 'cid-laptop' };
  await ben!.hear(accept);
  void cid!.accept();
  // Checked on both sides of the limit: at 2.5 seconds Ben still waits for the silent device, at
  // 3.5 he is connected with the other one.
  await pass(2.5);
  expect(ben!.peers.get('cid')?.state).toBe('connecting');
  await pass(1);
  expect([ben!, cid!].map(({ state }) => state)).toEqual(['connected', 'connected']);
  expect(ben!.peers.get('cid')?.state).toBe('connected');
});

test('in a group a device that answers late takes no line that is interrupted, and holds nobody in the call who hangs up', async () => {
  await talk(ben!, cid!);
  const link = ben!.peers.get('cid')!;
  link.state = 'reconnecting';
  await ben!.hear({ action: 'accept', callId: ana!.callId, from: 'cid', appareil: 'cid-laptop' });
  // Five seconds are more than the three after which a silent device gives way, yet the
  // interrupted link must still be the very same object.
  await pass(5);
  expect(ben!.peers.get('cid')).toBe(link);
  link.state = 'connected';
  // The late answer of the laptop must not count as a replacement that keeps Cid in the call after
  // he hangs up.
  void cid!.hangup();
  await pass(9);
  expect([...ben!.peers.keys()]).toEqual(['ana']);
});

test('in a group whoever answered on two devices and hangs up is gone, though the one that gave way told nobody', async () => {
  const laptop = Phone.of('cid', EVERYBODY, 'cid-laptop');
  laptop._onOwnDeviceSignal = () => {};
  // The laptop cannot say goodbye, so Ana and Ben get no word from it when it gives way.
  laptop.carry = async (_, { action }) => (action === 'leave' ? 'failed' : 'delivered'); // as its former version does
  void ana!.callGroup();
  await pass();
  await ben!.accept();
  void cid!.accept();
  void laptop.accept();
  await pass(31);
  expect([ben!.peers.get('cid')?.state, laptop.state]).toEqual(['connected', 'idle']);
  await cid!.hangup();
  await pass();
  expect([ana!, ben!].map(({ peers }) => [...peers.keys()])).toEqual([['ben'], ['ana']]);
});

test('who is removed from a group with roles is out of its call, and does not come back into it', async () => {
  await talk(ben!, cid!, dan!);
  expect(states()).toEqual(Array(4).fill('connected'));
  const learn = ({ app }: Phone, members: string[]) => {
    // Cid is missing from members but still has an entry in keys. That pair marks somebody who was
    // removed, as opposed to somebody the list does not know yet.
    Object.assign(app.chats.get('grp_g')!, { members, state: { keys: { cid: '' } } });
    app._announce('chats');
  };
  for (const phone of [ana!, ben!]) {
    // Cid's other device is waiting to replace him; the removal has to rule that one out too.
    phone._remplacants.set('cid', 'cid-laptop'); // which had answered as well
    learn(phone, ['ana', 'ben', 'dan']);
  }
  // Cid has not heard of his removal yet and answers once more. Ana must not link with him again.
  await cid!._signal('ana', { action: 'accept', callId: cid!.callId! });
  await pass();
  expect([ana!, ben!].map(({ peers }) => [...peers.keys()].sort())).toEqual([
    ['ben', 'dan'],
    ['ana', 'dan'],
  ]);
  learn(cid!, ['ana', 'ben', 'dan']);
  await pass();
  expect(states()).toEqual(['connected', 'connected', 'idle', 'connected']);
});

test('who was let in just before a group call stays in it while the changes of two admins meet', async () => {
  const learn = (members: string[], known: string[]) => {
    const state = { keys: Object.fromEntries(known.map(id => [id, ''])) };
    for (const { app } of Phone.all) {
      Object.assign(app.chats.get('grp_g')!, { members, state });
      app._announce('chats');
    }
  };
  await talk(ben!, cid!, dan!);
  const others = ['ana', 'ben', 'cid'];
  // Dan is missing from both members and keys, so this version simply does not know him, and he
  // stays in the call.
  learn(others, others); // a version made by an admin who had not heard of Dan yet
  await pass();
  expect(states()).toEqual(Array(4).fill('connected'));
  // Now keys names Dan while members does not. This is a real removal, and he alone drops out.
  learn(others, EVERYBODY);
  await pass();
  expect(states()).toEqual(['connected', 'connected', 'connected', 'idle']);
});

test('a device that rings until its time is over does not end the call that another one answered', async () => {
  const laptop = Phone.of('ben', EVERYBODY, 'ben-laptop');
  laptop._onOwnDeviceSignal = () => {}; // away when it was told
  await talk(ben!);
  // Fifty seconds take the laptop past its ringing time. It stops without sending anything, for a
  // refusal or goodbye in Ben's name could end the call that he is in.
  await pass(50);
  expect([laptop.state, laptop.said, ana!.state]).toEqual(['idle', [], 'connected']);
});

test('in a group one refusal ends nothing, and the others ring until they answer or their time is over', async () => {
  void ana!.callGroup();
  await pass();
  await ben!.reject();
  await pass();
  expect(states()).toEqual(['inviting', 'idle', 'ringing', 'ringing']);
  await cid!.accept();
  await pass();
  expect(states()).toEqual(['connected', 'idle', 'connected', 'ringing']);
  // Dan's ringing runs out without touching the two who are talking.
  await pass(46);
  expect(states()).toEqual(['connected', 'idle', 'connected', 'idle']);
  // Ana is then alone with nobody left ringing, so her side ends as well.
  await cid!.hangup();
  await pass();
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);
});

test('in a group that still rings, one who answers and cannot be reached ends nothing', async () => {
  void ana!.callGroup();
  await pass();
  // Keeps Ben from opening a connection although his answer arrives.
  ben!._touchPeer = () => null;
  await ben!.accept();
  await pass();
  // Starts from two recoveries already made, so that the attempt on the next line is the one that
  // gives Ben up.
  ana!.recoveries.set('ben', 2);
  await ana!._attemptRecovery('ben', ana!.peers.get('ben')!);
  // Ana has no link left but goes back to inviting, because Cid and Dan can still answer.
  expect([[...ana!.peers.keys()], ana!.state, cid!.state]).toEqual([[], 'inviting', 'ringing']);
  await cid!.accept();
  await pass();
  expect([ana!.state, cid!.state]).toEqual(['connected', 'connected']);
});

test.each([
  ['hung up', async () => ben!.accept(), () => ben!.hangup()],
  ['declined', async () => {}, () => ben!.reject()],
])(
  'whoever has just %s is reached by the next caller though the line is slow, and not by that call again',
  async (_, begin, end) => {
    void ana!.callFriend(ben!);
    await pass();
    await begin();
    // Ben's signals are sent but never settle. His phone must be free for the next caller without
    // waiting for them.
    ben!.carry = () => new Promise(() => {});
    void end();
    void cid!.callFriend(ben!);
    await pass();
    expect([ben!.state, ben!.invitedBy]).toEqual(['ringing', 'cid']);
    await cid!.hangup();
    // Ana was never told that Ben is gone. The five seconds leave room for a repeated invitation,
    // which must not ring.
    await pass(5);
    expect(ben!.state).toBe('idle');
  },
);

test('who has declined can no longer answer while the others are told', async () => {
  void ana!.callGroup();
  await pass();
  cid!.carry = () => new Promise(() => {});
  cid!.openMedia = vi.fn(async () => true);
  // The refusal is still being delivered when accept() is called. It must find the call given up
  // and not even open the microphone.
  void cid!.reject();
  await cid!.accept();
  await pass(2);
  expect([cid!.state, cid!.said]).toEqual(['idle', ['reject to ana', 'reject to ben', 'reject to dan']]);
  expect(cid!.openMedia).not.toHaveBeenCalled();
});

test('whoever answered without a network and comes back to a group’s call that is over hears so', async () => {
  void ana!.callGroup();
  await pass();
  // Nobody hears Ben's answer, but he hears Cid's. He thus holds a link in a call that ends
  // without him.
  ben!.carry = async () => 'failed';
  void ben!.accept();
  await cid!.accept();
  await pass();
  await ana!.hangup();
  await pass();
  expect([cid!.state, ben!.active, [...ben!.peers.keys()]]).toEqual(['idle', true, ['cid']]);
  ben!.carry = async () => 'delivered';
  // Cid is idle by now, and his reply to the repeated answer is what ends the call for Ben.
  ben!._repeterReponse(['cid']);
  await pass();
  expect(ben!.state).toBe('idle');
});

test('a device that has given the call up says no goodbye for the other one that is in it', async () => {
  const laptop = Phone.of('cid', EVERYBODY, 'cid-laptop');
  laptop.carry = async () => 'failed';
  // The laptop cannot reach the phone directly either, so the phone goes on ringing and can still
  // answer.
  laptop.app.notifyMyDevices = async () => 'queued';
  const { hear } = ben!;
  ben!.hear = async () => {}; // his page is being opened
  void ana!.callGroup();
  await pass();
  void laptop.accept();
  void laptop.hangup();
  await pass(2);
  await cid!.accept();
  await pass();
  expect([laptop.state, cid!.state]).toEqual(['idle', 'connected']);
  laptop.carry = async () => 'delivered';
  ben!.hear = hear;
  const { callId } = ana!;
  await ben!.hear({ action: 'accept', callId, from: 'cid', appareil: cid!._monAppareil() }); // overtakes the invitation
  // Gives the caller time to repeat the invitation that Ben missed, and the laptop time to repeat
  // a goodbye if it were going to.
  await pass(4);
  expect(ben!.state).toBe('ringing');
  await ben!.accept();
  await pass();
  expect([...ben!.peers.keys()]).toEqual(['ana', 'cid']);
  // One attempt, from the moment it hung up. A later one would speak in Cid's name while his phone
  // is in the call.
  expect(laptop.said.filter(one => one === 'leave to ben')).toHaveLength(1);
});

test('a group call that everybody declines ends, and one that is over rings for nobody', async () => {
  void ana!.callGroup();
  await pass();
  // The call must outlast the first two refusals and end with the third, when nobody is left to
  // answer.
  for (const phone of [ben!, cid!, dan!]) await phone.reject();
  await pass();
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);

  await talk(ben!, cid!);
  expect(states()).toEqual(['connected', 'connected', 'connected', 'ringing']);
  // Dan is still ringing here. Once the last of those who answered has gone, his phone has to fall
  // silent too.
  for (const phone of [ben!, cid!]) await phone.hangup();
  await pass();
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);
});

test('members link with those who have answered, not with those who are away', async () => {
  // Takes Dan out of the list, so that he is away for the whole call. Nobody may hold a link to
  // him.
  Phone.all.splice(3, 1);
  await talk(ben!, cid!);
  expect([ana!, ben!, cid!].map(({ peers }) => [...peers.keys()].sort())).toEqual([
    ['ben', 'cid'],
    ['ana', 'cid'],
    ['ana', 'ben'],
  ]);
});

test('what was meant for another call or device links nobody later', async () => {
  // Arrives before there is any call. It must not be kept and then link Ben with Cid as soon as
  // the next call begins.
  await ben!.hear({ action: 'accept', callId: 'old', from: 'cid', appareil: 'x' });
  await talk(ben!);
  expect([...ben!.peers.keys()]).toEqual(['ana']);
});

test('a call that was cancelled before its invitation was read is missed, and does not ring', async () => {
  // The goodbye overtakes its invitation, so Ben has to remember it until the invitation comes.
  await ben!.hear({ action: 'leave', callId: 'x', from: 'ana' });
  await ben!.hear({ action: 'invite', callId: 'x', from: 'ana' });
  expect([ben!.state, outcomes(ben!)]).toEqual(['idle', ['missed']]);
  // The same id from another caller does ring: what was remembered counts only for Ana's call.
  await ben!.hear({ action: 'invite', callId: 'x', from: 'cid' });
  expect(ben!.state).toBe('ringing');
});

test.each<[string, object, string[]]>([
  ['cancelled', { action: 'leave', from: 'ana' }, ['missed']],
  ['declined on another device', { action: 'declined', from: 'ben' }, []],
])('a call that was %s does not end the one being placed when its invitation is read late', async (_, end, shown) => {
  void ben!.callFriend(cid!);
  await pass();
  // The ending is for "x", not for the call that Ben is placing, which must survive both this
  // signal and the late invitation.
  await ben!.hear({ callId: 'x', ...end });
  await ben!.hear({ action: 'invite', callId: 'x', from: 'ana' });
  expect([ben!.state, cid!.state, outcomes(ben!)]).toEqual(['inviting', 'ringing', shown]);
});

test('two pages of one browser write one entry for a missed call', async () => {
  const page = Phone.of('ben', EVERYBODY, 'ben-phone');
  void ana!.callFriend(ben!);
  await pass();
  await ana!.hangup();
  await pass();
  expect(page.entries).toEqual(ben!.entries);
  // The comparison above would also hold for two empty lists or for doubled entries; the length
  // rules out both.
  expect(ben!.entries).toHaveLength(1);
});

test('a call whose connection never comes ends after the time that it may ring', async () => {
  void ana!.callFriend(ben!);
  // The answer comes after 40 seconds, but no connection can follow. Another 40 seconds later the
  // call is still inviting, so the limit is counted anew from the answer; six more seconds exceed
  // it.
  await pass(40);
  ben!._touchPeer = () => null;
  await ben!.accept();
  await pass(40);
  expect(ana!.state).toBe('inviting');
  await pass(6);
  expect(states()).toEqual(['idle', 'idle', 'idle', 'idle']);
});

test('a call being placed gives up when another one rings meanwhile, and its microphone is closed', async () => {
  ana!._prepareIce = () => new Promise(() => {}); // the microphone is open, the servers take their time
  void ana!.callFriend(ben!);
  await pass();
  // Kept to show that the microphone really was open before the other call came, since the field
  // itself is null at the end.
  const { localStream } = ana!;
  void ana!.callFriend(ben!);
  expect([localStream, toasts()]).toEqual([expect.any(MediaStream), ['Un appel est déjà en cours']]);
  await cid!.callFriend(ana!);
  await pass(3);
  // Ana's call gave way before any invitation had gone out, so Ben never rang.
  expect([ana!.state, ana!.role, ana!.localStream, ben!.state]).toEqual(['ringing', 'callee', null, 'idle']);
});

test('of two who call a third at the same time the later one rings, without going back and forth', async () => {
  void ana!.callFriend(cid!);
  await pass(2);
  void ben!.callFriend(cid!);
  await pass();
  // Ana goes on repeating her invitation during these nine seconds, and it must not take the
  // ringing back from Ben.
  for (const _ of [1, 2, 3]) {
    expect(cid!.invitedBy).toBe('ben');
    await pass(3);
  }
  await ben!.hangup();
  // After Ben cancels, the next repeat from Ana rings, so the earlier caller was only set aside
  // and not refused.
  await pass(5);
  expect([cid!.invitedBy, cid!.state]).toEqual(['ana', 'ringing']);
});

test('an invitation that was repeated just before the refusal came does not ring again', async () => {
  void ana!.callFriend(ben!);
  await pass();
  const { callId } = ana!;
  await ben!.reject();
  // Hands over the same invitation once more, as if it had been under way when Ben refused.
  // Neither ringing nor a second entry may follow.
  await ben!.hear({ action: 'invite', callId, from: 'ana' });
  expect([ben!.state, outcomes(ben!)]).toEqual(['idle', ['missed']]);
});

test('an old invitation does not ring', async () => {
  // The limit lies between these two ages, in seconds. Both rounds use the same callId, so the
  // outdated invitation must not mark the call as over, or the second one would stay silent.
  for (const [age, state] of [
    [121, 'idle'],
    [119, 'ringing'],
  ] as const) {
    await ben!.hear({ action: 'invite', callId: 'x', from: 'ana', sentAt: Date.now() - age * 1000 });
    expect(ben!.state).toBe(state);
  }
});
