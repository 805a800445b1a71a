/*
 * Exercises TransferManager over links between PeerManagers that meet through a shared Signalling.
 * Each test starts with a new linked pair, anne sending and bruno receiving, and ends with both
 * closing their links. The first tests send whole files and follow promises and events through
 * refusals, cuts and confirmations. The last ones write frames to the channel themselves, or call
 * the receiver's handlers, to reach states that a regular send would not produce.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { next, Signalling } from '../../../tests/support/signalling.ts';
import { MAX_FILE_SIZE } from './protocol.ts';
import { PeerManager } from './rtc.ts';
import { empreinteBlob, type TransferEvents, type TransferFrame, TransferManager } from './transfer.ts';

const ANNE = 'kl-AAAA-AAAA';
const BRUNO = 'kl-BBBB-BBBB';
const CLARA = 'kl-CCCC-CCCC';

function bytes(size: number): Uint8Array<ArrayBuffer> {
  const data = new Uint8Array(size);
  // getRandomValues refuses more than 65,536 bytes a call. subarray stops at the end of the data,
  // so the last piece may be shorter.
  for (let at = 0; at < size; at += 65_536) crypto.getRandomValues(data.subarray(at, at + 65_536));
  return data;
}
const digest = (part: BlobPart) => empreinteBlob(new Blob([part]));

let signalling: Signalling;
let anne: PeerManager;
let bruno: PeerManager;
let sender: TransferManager;
let receiver: TransferManager;

/**
 * Reads `signalling` when called, so a person must be made after beforeEach has replaced it, or
 * the two could not meet.
 */
const person = (selfId: string) => new PeerManager({ selfId, net: signalling.net(selfId), iceServers: [] });
async function join(a: PeerManager, b: PeerManager) {
  a.warmup(b.selfId);
  b.warmup(a.selfId);
  // Each side learns of the open channel for itself, so both must report it before a test may send
  // in either direction.
  await eventually(() => expect(a.bulkConnected(b.selfId) && b.bulkConnected(a.selfId)).toBe(true));
}
function heard(manager: TransferManager) {
  // The returned list stays live: events are added in order of arrival, across the three types, as
  // long as the manager lives.
  const events: { type: string; detail: any }[] = [];
  for (const type of ['progress', 'complete', 'error'] satisfies (keyof TransferEvents)[]) {
    manager.addEventListener(type, ({ detail }: CustomEvent) => events.push({ type, detail }));
  }
  return events;
}

beforeEach(async () => {
  signalling = new Signalling();
  anne = person(ANNE);
  bruno = person(BRUNO);
  sender = new TransferManager({ peers: anne });
  receiver = new TransferManager({ peers: bruno });
  await join(anne, bruno);
});
afterEach(() => {
  anne.closeAll();
  bruno.closeAll();
  vi.restoreAllMocks();
});

// The sizes cover no content, less than one piece of 262,144 bytes, and 80 full pieces followed by
// a single byte.
test.each([0, 40_000, 20 * 1024 * 1024 + 1])('a file of %i bytes arrives as it was', async size => {
  const data = bytes(size);
  const sent = heard(sender);
  // Listening starts before the send, since an event already dispatched does not reach a later
  // listener.
  const complete = next(receiver, 'complete');
  const id = await sender.sendFile(BRUNO, new Blob([data], { type: 'image/png' }), {
    id: 'att_1',
    name: 'été.png',
    kind: 'image',
  });
  const { blob, meta, ...rest } = await complete;
  expect(rest).toEqual({ id, peerId: ANNE });
  expect(meta).toMatchObject({ name: 'été.png', mime: 'image/png', kind: 'image', size });
  expect(blob.type).toBe('image/png');
  expect(await digest(blob)).toBe(await digest(data));
  expect(sent.at(-1)!.detail).toEqual({ id, peerId: BRUNO, sent: size, total: size, direction: 'out', done: true });
  // One event more than there are pieces: 1, 2 and 82 for the three sizes. The list holds errors
  // too, so a stray one would break the count.
  expect(sent).toHaveLength(1 + Math.ceil(size / 262_144));
  expect(sender.isBusy(BRUNO)).toBe(false);
});

test('files leave one after the other, each to its own peer, and nobody else receives them', async () => {
  const clara = person(CLARA);
  const third = new TransferManager({ peers: clara });
  await join(anne, clara);
  const [toBruno, toClara] = [heard(receiver), heard(third)];
  // The id 'a' is used for both Bruno and Clara below: an id has to be unique only for its peer.
  const files = ['un', 'deux', 'trois'].map(text => new Blob([text]));
  const ends = [next(third, 'complete'), next(receiver, 'complete', ({ id }) => id === 'b')];
  const sending = [
    sender.sendFile(BRUNO, files[0]!, { id: 'a' }),
    sender.sendFile(CLARA, files[1]!, { id: 'a' }),
    sender.sendFile(BRUNO, files[2]!, { id: 'b' }),
  ];
  // Asked before anything is awaited: Clara already counts as busy while her file waits behind
  // Bruno's.
  expect([sender.isBusy(BRUNO), sender.isBusy(CLARA)]).toEqual([true, true]);
  expect(await Promise.all(sending)).toEqual(['a', 'a', 'b']);
  await Promise.all(ends);
  const texts = (events: typeof toBruno) =>
    Promise.all(events.filter(({ type }) => type === 'complete').map(({ detail }) => detail.blob.text()));
  expect([await texts(toBruno), await texts(toClara)]).toEqual([['un', 'trois'], ['deux']]);
  // afterEach knows only anne and bruno, so clara has to be closed here.
  clara.closeAll();
});

test('what cannot be sent is refused with its reason, and what follows still leaves', async () => {
  const events = heard(sender);
  // One blob of 1 MiB listed 513 times gives 513 MiB. The next line fails first if the limit is
  // ever raised beyond that.
  const huge = new Blob(Array(513).fill(new Blob([new Uint8Array(1024 * 1024)])));
  expect(huge.size).toBeGreaterThan(MAX_FILE_SIZE);
  await expect(sender.sendFile(BRUNO, huge)).rejects.toThrow('fichier trop volumineux');
  // Clara was never joined. Both sends are queued before either is awaited, so the second shows
  // that a failure does not block the queue.
  const toNobody = sender.sendFile(CLARA, new Blob(['x']), { id: 'x' });
  const toBruno = sender.sendFile(BRUNO, new Blob(['y']), { id: 'y' });
  await expect(toNobody).rejects.toThrow('pair injoignable en direct');
  expect(await toBruno).toBe('y');
  // The file refused for its size rejects its promise but raises no error event, so only 'x' is
  // listed.
  expect(events.filter(({ type }) => type === 'error').map(({ detail }) => detail)).toEqual([
    { id: 'x', peerId: CLARA, reason: 'no_channel' },
  ]);
});

test('a link that closes ends its transfers on both sides; over the next link only the new file arrives', async () => {
  const events = heard(receiver);
  // Past 1,000,000 of 31,457,280 bytes the file is under way with most of it still to go, so the
  // cut falls in the middle.
  const half = next(sender, 'progress', ({ sent }) => sent > 1_000_000);
  const cut = sender.sendFile(BRUNO, new Blob([bytes(30 * 1024 * 1024)]), { id: 'cut' });
  const waiting = sender.sendFile(BRUNO, new Blob(['z']), { id: 'waiting' });
  // The expectations are attached before the link closes. A rejection that came without a handler
  // would be reported as unhandled.
  const refused = Promise.all([
    expect(cut).rejects.toThrow('pair déconnecté'),
    expect(waiting).rejects.toThrow('pair déconnecté'),
  ]);
  await half;
  anne.close(BRUNO);
  await refused;
  bruno.close(ANNE); // as the server's word of her absence does
  await join(anne, bruno);
  const complete = next(receiver, 'complete');
  const data = bytes(3_000_000);
  await sender.sendFile(BRUNO, new Blob([data]), { id: 'next' });
  expect(await digest((await complete).blob)).toBe(await digest(data));
  // The receiver raises neither an error nor a completion for 'cut', though it had been receiving
  // it.
  expect(events.filter(({ type }) => type !== 'progress').map(({ detail }) => detail.id)).toEqual(['next']);
});

test('a send loop that outlives its job stops, even when the channel is up', async () => {
  const stale = sender.sendFile(BRUNO, new Blob([bytes(8 * 1024 * 1024)]), { id: 'stale' });
  const refused = expect(stale).rejects.toThrow('pair déconnecté');
  await next(sender, 'progress');
  // The event and the promise word the same failure differently: 'connexion perdue' here, 'pair
  // déconnecté' in the rejection.
  const failed = next(sender, 'error');
  anne.dispatchEvent(new CustomEvent('close', { detail: { peerId: BRUNO } })); // a link that fails and recovers keeps its channels
  await refused;
  const complete = next(receiver, 'complete');
  const data = bytes(1_000_000);
  await sender.sendFile(BRUNO, new Blob([data]), { id: 'fresh' });
  expect(await failed).toEqual({ id: 'stale', peerId: BRUNO, reason: 'connexion perdue' });
  // A piece of 'stale' sent after the new file had begun would change this digest.
  expect(await digest((await complete).blob)).toBe(await digest(data));
});

test('a file counts as stored when its receiver says so; an empty channel and the end of the link say nothing', async () => {
  const answer = async (id: string, after: () => void, timeout = 60_000) => {
    const complete = next(receiver, 'complete');
    await sender.sendFile(BRUNO, new Blob(['x']), { id });
    // The question is put before the receiver confirms, and `after` runs only once the file has
    // arrived whole.
    const stored = sender.isStored(BRUNO, id, timeout);
    await complete;
    after();
    return stored;
  };
  // 'b' hears only a confirmation of 'a' and gives up after 100 ms. 'c' is answered by the closing
  // link, long before its 60 seconds, and comes last because it takes the link away.
  expect([
    await answer('a', () => receiver.confirm(ANNE, 'a')),
    await answer('b', () => receiver.confirm(ANNE, 'a'), 100),
    await answer('c', () => bruno.close(ANNE)),
  ]).toEqual([true, false, false]);
  anne.close(BRUNO);
  // Without a link the answer comes at once instead of after the timeout.
  expect(await sender.isStored(BRUNO, 'c', 60_000)).toBe(false);

  // On a slow line most of the file still waits in the channel
  await join(anne, bruno);
  // The channel now seems never to empty. After a second look the confirmation must still count,
  // although only 20 ms were allowed: waiting for the channel does not use up that time.
  const looks = vi.spyOn(anne, 'buffered').mockReturnValue(1);
  const slow = sender.isStored(BRUNO, 'd', 20);
  await expect.poll(() => looks.mock.calls.length).toBeGreaterThan(1);
  receiver.confirm(ANNE, 'd');
  expect(await slow).toBe(true);
});

/**
 * The defaults announce four bytes, the length of 'abcd', and no digest. `fields` comes last and
 * overrides them.
 */
const begin = (fields: object): TransferFrame => ({
  t: 'xfer-begin',
  id: 'x',
  name: 'f',
  mime: '',
  kind: 'file',
  size: 4,
  sha256: null,
  ts: 0,
  ...fields,
});
const end: TransferFrame = { t: 'xfer-end', id: 'x', size: 4 };
const text = (value: string) => new TextEncoder().encode(value);
/**
 * Has the form of a SHA-256 digest in hex, but is not that of 'abcd'.
 */
const helloDigest = 'a'.repeat(64);

// Each row gives the frames in sending order, then either the text that must arrive or the fields
// of the error. Bytes before a begin are dropped, a new begin replaces an unfinished file, and an
// end after a cancel has no effect.
test.each<[string, (TransferFrame | Uint8Array<ArrayBuffer>)[], object | string]>([
  ['one byte short', [begin({}), text('abc'), end], { reason: 'taille_reçue_différente', recu: 3, attendu: 4 }],
  [
    'longer than announced',
    [begin({}), text('abcd'), text('ef'), end],
    { reason: 'taille_reçue_différente', recu: 6, attendu: 4 },
  ],
  ['longer than nothing', [begin({ size: 0 }), text('a'), end], { reason: 'taille_reçue_différente', recu: 1, attendu: 0 }],
  [
    'of another content',
    [begin({ sha256: helloDigest }), text('abcd'), end],
    { reason: 'empreinte_différente', attendu: helloDigest },
  ],
  ['without a digest', [text('early'), begin({}), text('abcd'), end], 'abcd'],
  ['after one that was given up', [begin({ id: 'old' }), text('ab'), begin({}), text('abcd'), end], 'abcd'],
  [
    'after one that was cancelled',
    [begin({}), text('ab'), { t: 'xfer-cancel', id: 'x' }, end, begin({}), text('abcd'), end],
    'abcd',
  ],
])('a received file %s', async (_, frames, expected) => {
  // The first event decides, so an error raised for the abandoned or cancelled file would fail the
  // rows that expect 'abcd'.
  const outcome = Promise.race([next(receiver, 'complete'), next(receiver, 'error')]);
  for (const frame of frames) {
    if (frame instanceof Uint8Array) anne.sendChunk(BRUNO, frame);
    else anne.sendControl(BRUNO, frame);
  }
  const detail = await outcome;
  if (typeof expected === 'string') expect(await detail.blob.text()).toBe(expected);
  else expect(detail).toMatchObject({ id: 'x', peerId: ANNE, ...expected });
});

test('the bytes beyond the announced size are counted but not kept', () => {
  receiver._onControl(ANNE, begin({ size: 10 }));
  // Reads a private field through `any`, so the compiler will not notice if `incoming` or `chunks`
  // is renamed.
  const kept = () => (receiver as any).incoming.get(ANNE).chunks.length;
  receiver._onBinary({ peerId: ANNE, buffer: new ArrayBuffer(10) });
  expect(kept()).toBe(1);
  receiver._onBinary({ peerId: ANNE, buffer: new ArrayBuffer(1) });
  // The eleventh byte empties the whole list, including the ten bytes kept before: the file can no
  // longer be valid, so its memory is released.
  expect(kept()).toBe(0);
});
