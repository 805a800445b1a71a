/*
 * Sends files between two befriended people and compares the digest taken by the sender with the
 * one computed from what a receiving device holds. The files go inside a message, through the
 * server or over a direct link, and the tests break these roads by killing the server, closing
 * pages or links, or replacing methods of the page's global `app`. Arrival is polled, because
 * `sendFile` resolves once the message has left and not when the file is there. New people join
 * for each test, so nothing carries over between them.
 */
import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { lab, server } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

declare global {
  /** The `transfer` events and notices that a page has seen. */
  var told: { phase?: string; part?: number; toast?: string }[];
}

/**
 * The listeners are added only after the two are friends, and they live in the page: a reload
 * loses both them and `told`.
 */
async function pair(): Promise<[Someone, Someone]> {
  const people: [Someone, Someone] = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé')];
  await befriend(...people);
  for (const { page } of people) await listen(page);
  return people;
}

const listen = (page: Someone['page']) =>
  page.evaluate(() => {
    globalThis.told = [];
    app.addEventListener('toast', ({ detail }) => told.push({ toast: detail.code }));
    // `part` runs up to 1, so 1 MiB sent of 2 gives 0.5; it is NaN for an event that carries no
    // sizes.
    app.addEventListener('transfer', ({ detail: { phase, sent, total } }) => told.push({ phase, part: sent! / total! }));
  });

/** Sends `size` bytes that no two places share; resolves with their digest once the message has left. */
const sendFile = (from: Someone, to: Someone, size: number, meta: object = {}) =>
  from.page.evaluate(
    async ([id, size, meta]) => {
      // The multiplier is odd, so no two indexes give the same 32-bit word, and a piece that is
      // lost, repeated or misplaced changes the digest. For 10 bytes three words are made, and the
      // slice below cuts the 12 bytes down to 10.
      const words = new Uint32Array(Math.ceil((size as number) / 4)).map((_, index) => Math.imul(index, 2654435761));
      const blob = new Blob([words.buffer.slice(0, size as number)], { type: 'image/png' });
      const { empreinteSha256 } = await load('/src/core/transport/depot.ts');
      await app.sendAttachment(app._ensureDmChat(id as string).id, blob, meta as object);
      return (await empreinteSha256(blob)) as string;
    },
    [to.id, size, meta] as const,
  );

/** The digest of the newest file that a device holds of a conversation; null while it is not there. */
const received = (by: Someone, from: Someone) =>
  by.page.evaluate(async id => {
    const message = (await app.openChat(app._ensureDmChat(id).id)).at(-1);
    // A missing message, an attachment still pending and a file that cannot be had all end as
    // null, so callers can simply ask again until the digest fits.
    const blob = message && !message.attachment?.pending && (await app.getAttachmentBlob(message));
    const { empreinteSha256 } = await load('/src/core/transport/depot.ts');
    return blob ? ((await empreinteSha256(blob)) as string) : null;
  }, from.id);

/** Only one of the two makes the offer, their ids decide which; an attempt that met the end of the last link is made again. */
const link = (from: Someone, to: Someone) =>
  expect
    .poll(
      async () => {
        // Both sides are nudged in each round, since the one being asked may not be the one that
        // makes the offer.
        await to.page.evaluate(id => app.peers!.warmup(id), from.id);
        return from.page.evaluate(id => {
          app.peers!.warmup(id);
          return app.peers!.bulkConnected(id) && app.peers!.isProven(id);
        }, to.id);
      },
      { interval: 500 },
    )
    .toBe(true);

const MEBIBYTE = 1024 * 1024;

test('a photo travels inside its message, to someone who is away and to the other device of its sender', async () => {
  const [ana, noe] = await pair();
  const laptop = await ana.otherDevice();
  await noe.page.evaluate(() => app.net!.disconnect());
  // Sending has to wait until the sender sees him as away, or the photo could still go to a
  // connected friend.
  await ana.page.waitForFunction(id => !app.isOnline(id), noe.id);
  const digest = await sendFile(ana, noe, 600 * 1024, { caption: 'la plage', width: 4, height: 3 });
  await eventually(async () => expect(await received(laptop, noe)).toBe(digest));
  await noe.reload();
  await eventually(async () => expect(await received(noe, ana)).toBe(digest));
  // A single entry: the photo and its caption are one message.
  expect(await noe.conversation(ana)).toEqual(['la plage']);
});

test('a large file arrives through the server though this was killed and both pages were closed on the way', async () => {
  const [ana, noe] = await pair();
  // Lets the page stop the server from within, at the exact request where it should happen.
  await ana.page.exposeFunction('cut', () => server.kill());
  await ana.page.evaluate(() => {
    const net = app.net!;
    const { brut } = net;
    net.brut = async (path, options) => {
      // Upload pieces are numbered from 0, so one piece has gone through when the server dies, and
      // the second is sent only after the kill is complete.
      if (options?.method === 'PUT' && path.endsWith('/1')) await (globalThis as unknown as { cut(): Promise<void> }).cut();
      // `brut` was taken off its object and needs `net` back as its `this`.
      return brut.call(net, path, options);
    };
  });
  const digest = await sendFile(ana, noe, 9 * MEBIBYTE, { forcerDepot: true });
  await ana.page.waitForFunction(() => app.status !== 'online');
  await ana.reload(false);
  await server.start();
  await noe.reload();
  // The server is back but the sender is not connected yet, so the file cannot be complete.
  expect(await received(noe, ana)).toBeNull();
  await ana.connect();
  const uploading = (id: string) => app.messagesOf(app._ensureDmChat(id).id).at(-1)?.attachment?.pending;
  await ana.conversation(noe);
  await eventually(async () => expect(await ana.page.evaluate(uploading, noe.id)).toBe(false));
  // Its own retry would come within half a minute; the next connection asks at once.
  await noe.reload();
  await eventually(async () => expect(await received(noe, ana)).toBe(digest));
  // Once the file is there, nothing about fetching it may remain in the receiver's store.
  await eventually(async () =>
    expect(await noe.page.evaluate(async () => (await load('/src/core/transport/db.ts')).db.count('depots'))).toBe(0),
  );
});

test('a file over a direct link reaches every device of both people, also when the link breaks or the page closes', async () => {
  const [ana, noe] = await pair();
  const linked = () => link(ana, noe);
  await linked();
  const kept = (by: Someone) => by.page.evaluate(async () => (await load('/src/core/transport/db.ts')).db.count('files'));
  const direct = await sendFile(ana, noe, 2 * MEBIBYTE);
  await noe.page.waitForFunction(() => told.some(({ phase }) => phase === 'complete'));
  // These devices join after the file was sent, and must get it all the same.
  const others = [await ana.otherDevice(), await noe.otherDevice()] as const;
  for (const device of [noe, others[1]]) await eventually(async () => expect(await received(device, ana)).toBe(direct));
  await eventually(async () => expect(await received(others[0], noe)).toBe(direct));
  // The file has also been made available to the other devices, yet this one may hold it only
  // once.
  expect(await kept(noe)).toBe(1);

  await linked();
  await noe.page.evaluate(() => {
    const hear = ({ detail }: { detail: { sent?: number } }) => {
      // Of 12,582,912 bytes roughly a quarter has arrived when every link is closed.
      if (detail.sent! <= 3_000_000) return;
      app.removeEventListener('transfer', hear); // the file then comes by the server, whose progress is told too
      app.peers!.closeAll();
    };
    app.addEventListener('transfer', hear);
  });
  const broken = await sendFile(ana, noe, 12 * MEBIBYTE);
  await ana.page.waitForFunction(() => told.some(({ toast }) => toast === 'transfer-failed'));
  // The sender is told of the failure exactly once, though the file still arrives everywhere.
  expect(await ana.page.evaluate(() => told.filter(({ toast }) => toast === 'transfer-failed').length)).toBe(1);
  for (const device of [noe, others[1]]) await eventually(async () => expect(await received(device, ana)).toBe(broken));
  await eventually(async () => expect(await received(others[0], noe)).toBe(broken));

  // Of several devices that answer at once none may get the new link
  for (const { page } of others) await page.close();
  await linked();
  await ana.page.evaluate(() => {
    // The direct transfer never ends, so the file can only arrive by what the sender's page does
    // after its reload, which also removes this replacement.
    app._sendBlobToPeer = () => new Promise(() => {}); // still on its way when the page is closed
  });
  const closed = await sendFile(ana, noe, MEBIBYTE);
  await ana.reload();
  await eventually(async () => expect(await received(noe, ana)).toBe(closed));
});

test('while data is saved a file goes through the server only when the friend has not said that it is stored', async () => {
  const [ana, noe] = await pair();
  await ana.page.evaluate(() => app.saveSettings({ dataSaver: 'on' }));
  // `depot` on the attachment tells whether the file went through the server.
  const sent = () =>
    ana.page.evaluate(id => {
      const { pending, depot } = app.messagesOf(app._ensureDmChat(id).id).at(-1)!.attachment!;
      return { pending, deposited: !!depot };
    }, noe.id);
  await link(ana, noe);
  const held = await sendFile(ana, noe, 4 * MEBIBYTE);
  await eventually(async () => expect(await sent()).toEqual({ pending: false, deposited: false }));
  expect(await received(noe, ana)).toBe(held);

  await ana.page.evaluate(id => {
    // Cuts the link as soon as the last byte is out, before the friend can say that the file is
    // stored. The sender must then use the server as well, even if the friend already has
    // everything.
    app.addEventListener('transfer', ({ detail }) => detail.done && app.peers!.close(id));
  }, noe.id);
  const lost = await sendFile(ana, noe, 4 * MEBIBYTE, { caption: 'perdu' });
  await eventually(async () => expect(await received(noe, ana)).toBe(lost));
  expect((await sent()).deposited).toBe(true);
});

test('an upload whose line has died without a word is given up', async () => {
  const { page } = await Someone.join(lab, 'Léa');
  await page.route('**/api/blobs/**', () => {}); // never answered
  const reason = await page.evaluate(() => {
    // A `silence` of 50 keeps the wait short. Were the call to succeed, `reason` would be a
    // response and not true.
    const block = { method: 'PUT', body: new Blob(['x']), silence: 50 };
    return app
      ._net()
      .brut('/api/blobs/x/0', block)
      .catch(error => error.offline);
  });
  expect(reason).toBe(true);
});
