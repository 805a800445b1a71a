/*
 * Measures how fast 32 MiB get from one page to another, over a direct link and through the
 * server, and sets each rate beside the same road driven by hand. The two lines are joined and a
 * separate bare channel is opened once; every turn then sends the bytes over all four roads, each
 * awaited before the next. Each road gives bytes a second, and the best turn counts. A road
 * through our layer passes at half the bare rate.
 */
import type { JSHandle, Page } from 'playwright';
import type * as Depot from '../../src/core/transport/depot.ts';
import type { Lab } from '../support/browser.ts';
import { joinLines, type Line, openLine } from '../support/line.ts';
import { type Figure, under } from './figure.ts';

const MEBIBYTE = 1024 * 1024;
const SIZE = 32 * MEBIBYTE;
const TURNS = 3;
/** The part of the bare road's speed that ours must reach. */
const SHARE = 0.5;

/** Files from one page to another, directly and through the deposit, each beside the same road without our layer. */
export async function benchFiles(lab: Lab): Promise<Figure[]> {
  const pages: [Page, Page] = [await lab.page(), await lab.page()];
  const [ada, ben] = [await openLine(pages[0]), await openLine(pages[1])];
  const link = await joinLines(ada, ben);
  const bareChannel = await openBareChannel(pages);
  // In turns and the best of each, so that a busy moment of the machine does not fall on one side alone.
  const best = { bareChannel: 0, direct: 0, bareHttp: 0, deposit: 0 };
  for (let turn = 0; turn < TURNS; turn++) {
    best.bareChannel = Math.max(best.bareChannel, await bareChannel());
    best.direct = Math.max(best.direct, await direct(ada, ben));
    best.bareHttp = Math.max(best.bareHttp, await bareHttp(ada, ben));
    best.deposit = Math.max(best.deposit, await deposit(ada, ben));
  }
  await Promise.all(pages.map(page => page.context().close()));
  return [
    under('direct link between two pages', link, 1000),
    beside('file over a direct link', best.direct, 'the bare channel', best.bareChannel),
    beside('file through the deposit, up and down', best.deposit, 'bare HTTP blocks', best.bareHttp),
  ];
}

/**
 * The verdict uses the exact share and the text a rounded one: 60 against 100 MiB/s passes as 60
 * %, while 49.6 % is printed as 50 % and still fails.
 */
function beside(label: string, ours: number, road: string, bare: number): Figure {
  const speed = (bytes: number) => `${(bytes / MEBIBYTE).toFixed(0)} MiB/s`;
  const share = ours / bare;
  return {
    label,
    value: `${speed(ours)}, ${(100 * share).toFixed(0)} % of ${road} (${speed(bare)})`,
    goal: `${100 * SHARE} %`,
    ok: share >= SHARE,
  };
}

/** Bytes a second; the pages share one clock. */
const rate = (begun: number, ended: number) => (1000 * SIZE) / (ended - begun);

/** A data channel between the two pages and nothing else; each call sends the same bytes once more. */
async function openBareChannel([from, to]: [Page, Page]): Promise<() => Promise<number>> {
  // A handle keeps the connection and its channel alive in the page, so that later calls can go on
  // using them.
  const near = await from.evaluateHandle(async () => {
    const pc = new RTCPeerConnection();
    const channel = pc.createDataChannel('bare');
    await pc.setLocalDescription();
    // Once gathering is complete, the description holds all the candidates. One offer and one
    // answer then suffice, with no candidates to pass on afterwards.
    while (pc.iceGatheringState !== 'complete') await new Promise(resolve => setTimeout(resolve, 5));
    // The listener is added before the answer exists, so the opening cannot be missed. Nested in
    // an object, the promise is not awaited here; awaiting it would block, as the channel opens
    // only after the answer.
    return { pc, channel, opened: new Promise(resolve => channel.addEventListener('open', resolve)) };
  });
  const offer = await near.evaluate(({ pc }) => pc.localDescription!.sdp);
  const far = await to.evaluateHandle(async offer => {
    const pc = new RTCPeerConnection();
    // Shared between the message handler, which adds to it, and the later calls, which read the
    // count and reset it.
    const end = { pc, received: 0, at: 0 };
    pc.ondatachannel = ({ channel }) => {
      channel.binaryType = 'arraybuffer';
      channel.onmessage = ({ data }) => {
        end.received += data.byteLength;
        // Wall time, because the start is taken in the other page and performance.now() counts
        // from a different origin in each.
        end.at = Date.now();
      };
    };
    await pc.setRemoteDescription({ type: 'offer', sdp: offer });
    await pc.setLocalDescription();
    while (pc.iceGatheringState !== 'complete') await new Promise(resolve => setTimeout(resolve, 5));
    return end;
  }, offer);
  const answer = await far.evaluate(({ pc }) => pc.localDescription!.sdp);
  await near.evaluate(async ({ pc, opened }, sdp) => {
    await pc.setRemoteDescription({ type: 'answer', sdp });
    await opened;
  }, answer);

  return async () => {
    const begun = await near.evaluate(async ({ channel }, size) => {
      const begun = Date.now();
      const chunk = new ArrayBuffer(16_384);
      channel.bufferedAmountLowThreshold = 512 * 1024;
      // The size is a whole number of chunks, 2,048 of 16 KiB, so the receiver's count lands
      // exactly on it.
      for (let sent = 0; sent < size; sent += chunk.byteLength) {
        // Sending pauses above 4 MiB of queued data and resumes at 512 KiB. The queue thus stays
        // bounded, yet still holds data while the sender wakes up.
        if (channel.bufferedAmount > 4 * 1024 * 1024) {
          await new Promise(resolve => channel.addEventListener('bufferedamountlow', resolve, { once: true }));
        }
        channel.send(chunk);
      }
      return begun;
    }, SIZE);
    const ended = await far.evaluate(async (end, size) => {
      // Polling every 5 ms does not blur the result: what is returned is the time of the last
      // chunk, not the moment the loop notices it.
      while (end.received < size) await new Promise(resolve => setTimeout(resolve, 5));
      // Each turn counts from zero; left standing, the old total would end the next turn's wait at
      // once.
      end.received = 0;
      return end.at;
    }, SIZE);
    return rate(begun, ended);
  };
}

async function direct(from: JSHandle<Line>, to: JSHandle<Line>): Promise<number> {
  // Not awaited yet: the receiver has to be listening before the sender starts, or a quick
  // transfer could finish unheard. The listener serves one event, so each turn has its own.
  const ended = to.evaluate(
    ({ transfers }) =>
      new Promise<number>(resolve => transfers.addEventListener('complete', () => resolve(Date.now()), { once: true })),
  );
  const begun = await from.evaluate(
    async ({ transfers }, { peerId, size }) => {
      // Built before the clock starts, so filling 32 MiB of memory is not counted.
      const file = new Blob([new Uint8Array(size)]);
      const begun = Date.now();
      await transfers.sendFile(peerId, file);
      return begun;
    },
    { peerId: await to.evaluate(({ id }) => id), size: SIZE },
  );
  return rate(begun, await ended);
}

/** The blocks of one file sent up as they are and fetched by the other side. */
async function bareHttp(from: JSHandle<Line>, to: JSHandle<Line>): Promise<number> {
  const { id, time } = await from.evaluate(async ({ token }, size) => {
    const id = [...crypto.getRandomValues(new Uint8Array(16))].map(byte => byte.toString(16).padStart(2, '0')).join('');
    const headers = { authorization: `Bearer ${token}` };
    const block = 8 * 1024 * 1024;
    // The blob is announced with its size and its 4 blocks of 8 MiB before the clock starts. The
    // block size must divide the file size, or the number of blocks would not be whole.
    await fetch('/api/blobs', {
      method: 'POST',
      headers: { ...headers, 'content-type': 'application/json' },
      body: JSON.stringify({ id, taille: size, nbBlocs: size / block }),
    });
    const begun = Date.now();
    for (let index = 0; index < size / block; index++) {
      // The body is 16 bytes longer than the block, while the announced size and the rate count
      // the blocks alone.
      const sealed = new Uint8Array(block + 16);
      const type = { 'content-type': 'application/octet-stream' };
      const answer = await fetch(`/api/blobs/${id}/${index}`, { method: 'PUT', headers: { ...headers, ...type }, body: sealed });
      if (!answer.ok) throw new Error(await answer.text());
    }
    return { id, time: Date.now() - begun };
  }, SIZE);
  const fetched = await to.evaluate(
    async ({ token }, { id, blocks }) => {
      const begun = Date.now();
      for (let index = 0; index < blocks; index++) {
        const answer = await fetch(`/api/blobs/${id}/${index}`, { headers: { authorization: `Bearer ${token}` } });
        // Reading the body to its end matters, since fetch already resolves when the headers are
        // there.
        await answer.arrayBuffer();
      }
      return Date.now() - begun;
    },
    { id, blocks: SIZE / (8 * MEBIBYTE) },
  );
  // Up and down follow each other, so their durations are added: 200 ms each way makes 32 MiB in
  // 400 ms, or 80 MiB/s.
  return rate(0, time + fetched);
}

async function deposit(from: JSHandle<Line>, to: JSHandle<Line>): Promise<number> {
  const up = await from.evaluate(async (line, size) => {
    const { creerTravail, deposerBlocs, manifeste } = await load<typeof Depot>('/src/core/transport/depot.ts');
    const { db } = await load<typeof import('../../src/core/transport/db.ts')>('/src/core/transport/db.ts');
    const blob = new Blob([new Uint8Array(size)]);
    // Storing the file and loading the modules come before the clock; creating the job and sending
    // the blocks are timed.
    await db.putFile('att', blob, { name: 'file', mime: '', size });
    const begun = Date.now();
    const job = await creerTravail({ attachmentId: 'att', chatId: 'dm_a__b', msgId: null, nom: 'file', mime: '', blob });
    await deposerBlocs(line, job);
    return { manifest: manifeste(job), time: Date.now() - begun };
  }, SIZE);
  // The manifest made by the sender is all that the other page receives from it. The fields added
  // here come after the manifest and would win over equal names in it.
  const down = await to.evaluate(async (line, manifest) => {
    const { oublierDepot, telecharger } = await load<typeof Depot>('/src/core/transport/depot.ts');
    const begun = Date.now();
    const fields = { attachmentId: 'att', chatId: 'dm_a__b', msgId: null, nom: 'file', mime: '', cree: begun };
    await telecharger(line, { ...manifest, ...fields, etat: 'attente' });
    const time = Date.now() - begun;
    // Called after the time has been read, so it does not count towards the download.
    await oublierDepot(line, manifest.id);
    return time;
  }, up.manifest);
  return rate(0, up.time + down);
}
