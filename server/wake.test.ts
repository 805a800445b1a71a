import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createEnvelope, type EnvelopeType } from '../src/core/transport/protocol.ts';
import { ask, join as befriend, part } from './acquaintance.ts';
import { Database } from './database.ts';
import type { Notice } from './push.ts';
import { Wake } from './wake.ts';

const [ADA, BOB, EVE] = ['kl-ADAA-2222', 'kl-BBBB-2222', 'kl-EVEE-2222'];
const SECOND = 1000;

let folder: string;
let db: Database;
let wake: Wake;
/** When a page of a device last spoke. */
let pages: Map<string, number>;
let pushed: string[];
let frames: [string, object][];

beforeEach(() => {
  // Wake sorts letters in a `setImmediate`, times bells by `performance.now()` and ages calls by
  // `Date`, so all of these must move together with the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setImmediate', 'performance', 'Date'] });
  folder = mkdtempSync(join(tmpdir(), 'kelva-wake-'));
  db = new Database(folder);
  pages = new Map();
  pushed = [];
  frames = [];
  const links = {
    // A device without an entry was last heard infinitely long ago, which makes it asleep at once
    // instead of after 75 s.
    heard: (_account: string, device: string) => pages.get(device) ?? Number.NEGATIVE_INFINITY,
    probe: vi.fn(),
    send: (account: string, frame: object) => frames.push([account, frame]) > 0,
  };
  // Bob's name is left out, and `trim` removes the space that a notice without a call id leaves at
  // the end.
  const send = async (account: string, { body, callId = '' }: Notice, device = '') =>
    pushed.push(`${account === BOB ? '' : account}${device}: ${body} ${callId}`.trim());
  wake = new Wake(db, links, { devices: account => (account === BOB ? ['phone', 'laptop'] : []), send });
  // Both directions are needed, because `knows` reads only the row of the account that is being
  // written to.
  db.run('INSERT INTO contacts (account, contact) VALUES (?, ?), (?, ?)', ADA, BOB, BOB, ADA);
  pages.set('laptop', performance.now());
});
afterEach(() => {
  // Clears the timers and answers held standby requests before the database beneath them is
  // closed.
  wake.release();
  db.close();
  rmSync(folder, { recursive: true });
  vi.useRealTimers();
});

function write(from: string, to: string, type: EnvelopeType = 'message', fields: object = {}): void {
  // This skips the mailbox: a test in which an earlier letter makes someone known has to insert
  // that row itself.
  wake.stored(from, to, { ...createEnvelope({ from, to, type, body: { iv: 'AAAA', ct: '' } }), ...fields });
}
const call = (from: string, to: string, callId = 'c1', fields: object = {}) => write(from, to, 'call', { callId, ...fields });
/** What has been pushed since it was last asked, after some time has passed; the laptop's page speaks every 20 s meanwhile. */
async function after(seconds: number, laptop = true): Promise<string[]> {
  for (let left = seconds; left > 0; left -= 20) {
    await vi.advanceTimersByTimeAsync(Math.min(left, 20) * SECOND);
    if (laptop) pages.set('laptop', performance.now());
  }
  return pushed.splice(0);
}

test('the first message wakes the devices that sleep, and those of the next 30 s are one push', async () => {
  write(ADA, BOB);
  write(BOB, BOB);
  write(ADA, BOB, 'receipt');
  expect(await after(1)).toEqual(['phone: Nouveau message chiffré']);
  for (let n = 0; n < 5; n++) write(ADA, BOB);
  // The clock stands at 29 s here. The phone was rung at 0 s, so its pause of 30 s ends within the
  // next two.
  expect(await after(28)).toEqual([]);
  expect(await after(2)).toEqual(['phone: Nouveau message chiffré']);
  expect(await after(300)).toEqual([]);
});

test('a page that says nothing more after a message wakes its device after all', async () => {
  write(ADA, BOB);
  // The laptop spoke at 0 s and counts as awake for 75 s: at 74 s only the phone has been pushed
  // to, at 76 s the laptop too.
  expect(await after(74, false)).toEqual(['phone: Nouveau message chiffré']);
  expect(await after(2, false)).toEqual(['laptop: Nouveau message chiffré']);

  const heard = performance.now();
  pages.set('laptop', heard);
  await after(1, false);
  write(ADA, BOB);
  await after(1, false);
  // The entry has to go before `left` is called, since that looks at the bell at once and would
  // still find the device awake.
  pages.delete('laptop');
  wake.left({ account: BOB, device: 'laptop', heard });
  // The laptop was rung at about 75 s, so the message pause holds this push back until about 105
  // s.
  expect(await after(30, false)).toContain('laptop: Nouveau message chiffré');

  // One that answered before it was closed has shown it
  pages.set('laptop', performance.now());
  write(ADA, BOB);
  await after(1);
  pages.delete('laptop');
  wake.left({ account: BOB, device: 'laptop', heard: performance.now() });
  expect(await after(120, false)).not.toContain('laptop: Nouveau message chiffré');
});

test('strangers make a phone buzz once in ten minutes, and never ring it', async () => {
  call(EVE, BOB);
  write(EVE, BOB, 'contact-request');
  expect(await after(1)).toEqual(['phone: Nouvelle demande de contact']);
  for (let minute = 0; minute < 9; minute++) {
    write(EVE, BOB);
    // A second stranger gains nothing, as the pause belongs to the device and not to the sender.
    write('kl-EVEE-3333', BOB);
    expect(await after(60)).toEqual([]);
  }
  // Only some 541 of the 600 s have passed, but a known sender lifts the strangers' pause from the
  // one message that waits on the bell.
  write(ADA, BOB);
  expect(await after(1)).toEqual(['phone: Nouveau message chiffré']);
});

test('what a page has shown says nothing of what comes after it', async () => {
  write(ADA, BOB);
  await after(1);
  const heard = performance.now();
  // The laptop spoke after Ada's message, so that one is dropped before the request is noted.
  // Otherwise the two would merge, and the push would announce a message instead of a request.
  write(EVE, BOB, 'contact-request');
  await after(1, false);
  pages.delete('laptop');
  wake.left({ account: BOB, device: 'laptop', heard });
  expect(await after(1, false)).toEqual(['laptop: Nouvelle demande de contact']);
});

test('one friend rings a phone thirty times a minute at most, and keeps nobody else’s call from ringing', async () => {
  for (let n = 0; n < 100; n++) call(ADA, BOB, `c${n}`);
  expect(await after(1)).toHaveLength(30);
  db.run('INSERT INTO contacts (account, contact) VALUES (?, ?)', BOB, EVE);
  // Ada's c99 was over her quota and was never noted for Bob. Had it been noted before the quota
  // was asked, Eve's call would count as already met.
  call(EVE, BOB, 'c99'); // a group's, which Ada has heard of before
  expect(await after(1)).toEqual(['phone: Appel entrant c99']);
});

test('an account that names a thousand devices has fifty looked at', async () => {
  // An aborted signal ends each request at once, yet the device still counts as reachable for 120
  // s, although Eve has no push service.
  const gone = AbortSignal.abort();
  for (let n = 0; n < 1000; n++) await wake.standby(EVE, `d${n}`, gone);
  write(ADA, EVE);
  expect(await after(1)).toHaveLength(50);
});

test('whom one has written to is known, unless the two have parted since, whatever they say in a group', async () => {
  let seq = 0;
  // The row lies in Eve's mailbox with Bob as sender, because what makes her known to Bob is what
  // he has written, not what she has.
  const keep = () => db.run('INSERT INTO mailbox VALUES (?, ?, ?, ?, ?, ?)', ++seq, EVE, BOB, `e${seq}`, 1, '{"type":"receipt"}');
  keep();
  call(EVE, BOB, 'c1');
  expect(await after(1)).toEqual(['phone: Appel entrant c1']);
  db.run('INSERT INTO requests (sender, recipient) VALUES (?, ?)', EVE, BOB);
  part(db, BOB, EVE);
  // A parting is checked before the mailbox, so a later receipt does not make her known again.
  keep();
  call(EVE, BOB, 'c2');
  expect(await after(1)).toEqual([]);
  db.run('INSERT INTO requests (sender, recipient) VALUES (?, ?)', EVE, BOB);
  befriend(db, BOB, EVE);
  part(db, EVE, BOB); // nor by leaving first
  call(EVE, BOB, 'c3');
  expect(await after(1)).toEqual([]);
});

let seq = 0;
/** A letter from Bob that waits in Eve's mailbox. */
const keep = (type: string, fields: object = {}) =>
  db.run('INSERT INTO mailbox VALUES (?, ?, ?, ?, ?, ?)', ++seq, EVE, BOB, `e${seq}`, 1, JSON.stringify({ type, ...fields }));

test('whom a device has answered by itself rings no phone: he has named a group, or asked to be a contact, or withdrawn that', async () => {
  keep('group-sync', { again: true });
  call(EVE, BOB, 'c0');
  expect(await after(1)).toEqual([]);
  keep('group-sync'); // between members, where nobody has written yet
  call(EVE, BOB, 'c00');
  expect(await after(1)).toEqual(['phone: Appel entrant c00']);
  // Once Eve has asked, the plain `group-sync` kept above counts as automatic too, or c1 would
  // ring because of it.
  ask(db, EVE, BOB);
  for (const type of ['receipt', 'profile']) keep(type);
  call(EVE, BOB, 'c1');
  expect(await after(1)).toEqual([]);
  keep('message'); // to a group that both are in
  call(EVE, BOB, 'c2');
  expect(await after(1)).toEqual(['phone: Appel entrant c2']);
  part(db, EVE, BOB);
  call(EVE, BOB, 'c3');
  expect(await after(1)).toEqual([]);
});

test('whoever withdraws his request still hears calls of her whom he had asked where they share a group, and no stranger’s', async () => {
  ask(db, BOB, EVE);
  keep('contact-request');
  keep('receipt'); // of what she has written to him while he was asking
  part(db, BOB, EVE);
  keep('contact-reject');
  // Letters are read newest first: the reject makes only messages count, so the receipt is passed
  // over, and the request ends that stretch without counting itself.
  call(EVE, BOB, 'c1');
  expect(await after(1)).toEqual([]);
  keep('receipt'); // of what she has written to the group
  call(EVE, BOB, 'c2');
  expect(await after(1)).toEqual(['phone: Appel entrant c2']);
  ask(db, BOB, EVE);
  // The new receipt lies between request and reject and is skipped, but the older one from before
  // this request still makes Eve known.
  for (const type of ['contact-request', 'receipt', 'contact-reject']) keep(type);
  part(db, BOB, EVE);
  call(EVE, BOB, 'c3');
  expect(await after(1)).toEqual(['phone: Appel entrant c3']);
  db.run('DELETE FROM mailbox');
  ask(db, BOB, EVE);
  for (const type of ['contact-request', 'message', 'contact-reject']) keep(type); // he has written to the group meanwhile
  part(db, BOB, EVE);
  call(EVE, BOB, 'c4');
  expect(await after(1)).toEqual(['phone: Appel entrant c4']);
});

test('a call rings each account once, and not for its answers, its end or an old invitation', async () => {
  call(ADA, BOB, 'c1', { video: true });
  call(ADA, BOB);
  expect(await after(1)).toEqual(['phone: Appel vidéo entrant c1']);
  call(BOB, ADA);
  call(ADA, BOB);
  call(BOB, ADA, 'c2');
  // Bob was noted as a speaker in c2 when he began it, so Ada's envelope finds the call already
  // met.
  call(ADA, BOB, 'c2'); // the answer to the call that Bob has begun
  call(ADA, BOB, 'c3', { ts: Date.now() - 601 * SECOND });
  write(ADA, BOB, 'call');
  expect(await after(90)).toEqual([]);

  // What an awake page has not confirmed is still to come, until another device says that it is over
  for (const id of ['c4', 'c5']) call(ADA, BOB, id);
  await after(1, false);
  // Unlike other letters to oneself, a call passes the filter in `stored`, and it takes c4 off all
  // of Bob's bells.
  call(BOB, BOB, 'c4');
  await after(1, false);
  const heard = pages.get('laptop')!;
  pages.delete('laptop');
  pushed = [];
  wake.left({ account: BOB, device: 'laptop', heard });
  expect(await after(1, false)).toEqual(['laptop: Appel entrant c5']);
});

test('a refusal without a page reaches the caller and the person’s own pages once, within two minutes', async () => {
  call(ADA, BOB);
  await after(1);
  wake.decline(BOB, 'c1');
  // The first refusal clears the stored caller, so this one finds nobody to tell. Eve has no row
  // for the call at all.
  wake.decline(BOB, 'c1');
  wake.decline(EVE, 'c1');
  const frame = { t: 'call-declined', callId: 'c1', from: BOB };
  expect(frames).toEqual([
    [ADA, frame],
    [BOB, frame],
  ]);
  call(ADA, BOB, 'c2');
  await after(121);
  wake.decline(BOB, 'c2');
  expect(frames).toHaveLength(2);
});

test('a standby request is answered by what happens, or by what came since the last one', async () => {
  const ask = (device = 'shell') => wake.standby(BOB, device, new AbortController().signal);
  const held = ask();
  write(ADA, BOB);
  await after(1);
  expect(await held).toEqual({ type: 'message' });
  call(ADA, BOB);
  // The call waits as news for 100 s, within the 120 s that it is kept.
  await after(100);
  expect(await ask()).toEqual({ type: 'call', callId: 'c1' });

  call(ADA, BOB, 'c2');
  await after(121);
  // c2 is 121 s old and has lapsed, so the request is held for its full 50 s. Both must run
  // together, as it settles only while the clock moves.
  const [nothing] = await Promise.all([ask(), after(50)]);
  expect(nothing).toEqual({ type: 'none' });

  const ended = ask();
  wake.release(BOB);
  expect(await ended).toEqual({ type: 'none' });
});

test('a standby request of a device whose page is awake hears nothing', async () => {
  const held = wake.standby(BOB, 'laptop', new AbortController().signal);
  write(ADA, BOB);
  call(ADA, BOB);
  // The laptop's page speaks at 20 s, which drops both the message and the call before they are
  // due, and the hold runs out at 50 s.
  await after(60);
  expect(await held).toEqual({ type: 'none' });
});
