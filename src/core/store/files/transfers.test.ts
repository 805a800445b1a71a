/*
 * Plays the events of direct transfers into an app whose peers and transfers are bare event
 * targets, and watches what is stored, confirmed and told. Received files go from the event
 * through the wait for their message and the budget check into the store, and only then is the
 * sender answered. The notices and transfer phases share one list, so the tests check their order
 * as well as their number.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BEN, CLEO, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { db, STORES } from '../../transport/db.ts';
import { randomId } from '../../transport/protocol.ts';
import type { PeerManager } from '../../transport/rtc.ts';
import type { TransferEvents, TransferManager } from '../../transport/transfer.ts';
import type { App } from '../store.ts';
import type { Attachment, Message } from '../types.ts';

let app: App;
let id: string;
let told: string[];
/** Which senders have heard that their files are stored. */
let confirmed: string[];

/** A device whose transfers end as a test says. */
beforeEach(async () => {
  app = await emptyDevice();
  // Both targets must stand before the wiring, which returns without doing anything when either is
  // absent.
  app.peers = new EventTarget() as PeerManager;
  confirmed = [];
  const confirm = (peerId: string, fileId: string) => confirmed.push(`${peerId} ${fileId}`);
  app.transfers = Object.assign(new EventTarget(), { confirm }) as unknown as TransferManager;
  app._wireTransfers();
  // The second call must add no listeners: otherwise each event would be handled twice and the
  // exact lists below would show doubles.
  app._wireTransfers();
  // Failures already reported are remembered by peer and id for the whole module, so a new id
  // keeps one test from silencing the notice of the next.
  id = randomId('att');
  told = [];
  app.addEventListener('toast', ({ detail }) => told.push(detail.code));
  app.addEventListener('transfer', ({ detail }) => told.push(`${detail.phase} ${detail.reason ?? ''}`.trim()));
});

/**
 * Dispatching is synchronous: whatever a listener does before its first await is done when this
 * returns, which is why some tests check without waiting.
 */
const emit = <K extends keyof TransferEvents>(type: K, detail: Partial<TransferEvents[K]>) =>
  app.transfers!.dispatchEvent(new CustomEvent(type, { detail: { id, peerId: BEN, ...detail } }));
const arrive = (words = 'plan', peerId: string = BEN) => {
  // The name is no string, so the one in the message has to be used instead.
  const meta = { name: { a: 1 }, mime: 'text/plain' } as unknown as TransferEvents['complete']['meta'];
  emit('complete', { peerId, blob: new Blob([words]), meta });
};
const announce = (senderId: string = BEN) => {
  // The announced size is far from the truth; once the file is kept, the message must carry the
  // size of the blob, 4 bytes for "plan".
  const attachment = { id, name: 'plan.txt', mime: 'text/plain', size: 1e12, pending: true } as Attachment;
  return app._appendMessage({ id: randomId('m'), chatId: 'grp_1', senderId, ts: 1, kind: 'file', attachment } as Message);
};
const text = async (message: Message) => (await app.getAttachmentBlob(message))?.text();

test('a file is kept for the message that announced it, even when it was quicker', async () => {
  arrive();
  const other = await announce(CLEO);
  // Cleo's message names the same id, but the waiting file came from Ben, so it matches nothing
  // and is not stored.
  expect(await db.count(STORES.FILES)).toBe(0);
  const message = await announce();
  await eventually(() => expect(message.attachment).toMatchObject({ pending: false, size: 4 }));
  expect(await db.getFile(id)).toMatchObject({ name: 'plan.txt', mime: 'text/plain', size: 4 });
  expect(other.attachment!.pending).toBe(true);
  await eventually(() => expect(told).toEqual(['complete']));

  // Another member used the same id: neither file takes the other's place.
  arrive('autre', CLEO);
  await eventually(() => expect(other.attachment!.pending).toBe(false));
  // The id is taken by Ben's file, so Cleo's goes under a new one and her message is pointed to
  // it. The counter then holds 4 + 5 = 9 bytes.
  expect([await text(message), await text(other)]).toEqual(['plan', 'autre']);
  expect(app._octetsFichiers).toBe(9);
});

test('the sender hears that a file is stored, or was before, and nothing of one that there was no room for', async () => {
  await announce();
  vi.spyOn(app, '_mesurerFichiers').mockResolvedValue({ octets: 2 ** 31, nombre: 1 });
  app._octetsFichiers = 2 ** 31;
  arrive();
  await eventually(() => expect(told).toContain('error quota'));
  expect(confirmed).toEqual([]);
  app._octetsFichiers = 0;
  arrive();
  await eventually(() => expect(confirmed).toEqual([`${BEN} ${id}`]));
  arrive();
  // The file is already here, so the listener confirms it before any await and stores nothing: two
  // confirmations, one file.
  expect([confirmed.length, await db.count(STORES.FILES)]).toEqual([2, 1]);
});

test('beyond the budget a file is refused, but not before what nobody needs has gone', async () => {
  const message = await announce();
  const blob = new Blob(['orphan']);
  await db.put(STORES.FILES, { id: 'orphan', blob, name: '', mime: '', size: 6, at: 1 });
  app._octetsFichiers = 2 ** 31;
  // The counter must stay at the limit after measuring, so that only the deletion of the orphan
  // can make room.
  app._mesurerFichiers = async () => ({ octets: 0, nombre: 0 });
  // These are 22 bytes and the orphan frees 6, so the file is refused although the orphan has gone
  // by then. The next one has 4 bytes and fits in what was freed.
  arrive('longer than the orphan');
  await eventually(() => expect(told).toEqual(['transfer-quota', 'error quota']));
  expect([message.attachment!.pending, await db.count(STORES.FILES)]).toEqual([true, 0]);
  arrive('fits');
  await eventually(() => expect(message.attachment!.pending).toBe(false));
});

test.each([
  ['empreinte_différente', 'transfer-corrupted'],
  ['taille_reçue_différente', 'transfer-corrupted'],
  ['connexion perdue', 'transfer-failed'],
])('a transfer that ends with %s is reported once', async (reason, notice) => {
  emit('error', { reason });
  // A wrong hash or size counts as corruption; any other reason goes through the failure notice
  // that is shown once per sending.
  expect(told).toEqual([`error ${reason}`, notice]);
});

test('files that nobody announced are held in a small number, and wrong ones are not told of without end', async () => {
  // Each file that waits for its message adds one listener to the app, so the calls counted here
  // are the files held.
  const looking = vi.spyOn(app, 'addEventListener');
  for (let n = 0; n < 100; n++) {
    // Empty blobs add nothing to the bytes held, so it is the limit of 20 files per person that
    // stops the rest.
    emit('complete', { id: `att_${n}`, peerId: CLEO, blob: new Blob([]), meta: {} as never });
    emit('error', { id: `att_${n}`, reason: 'empreinte_différente' });
  }
  expect([looking.mock.calls.length, told.filter(code => code === 'transfer-corrupted').length]).toEqual([20, 3]);
});

test('an interrupted send is reported once, whichever side of it ends first', async () => {
  const attachment = { id } as Attachment;
  const send = () => app._sendBlobToPeer(BEN, attachment, new Blob(), 'file');
  app.peers!.warmup = peerId => void told.push(`warm ${peerId}`);
  app.peers!.bulkConnected = () => false;
  // Without a usable link nothing is sent: the peer is warmed up and the user is told, in this
  // order.
  expect([await send(), told]).toEqual([false, [`warm ${BEN}`, 'attachment-needs-p2p']]);

  app.peers!.bulkConnected = app.peers!.isProven = () => true;
  app.transfers!.sendFile = async () => {
    throw new Error('pair déconnecté');
  };
  // Each send clears the mark left by the one before, so the second attempt is reported again.
  // Within one attempt the error event finds the mark and adds its phase but no second notice.
  for (let attempt = 0; attempt < 2; attempt++) {
    told = [];
    expect(await send()).toBe(false);
    emit('error', { reason: 'connexion perdue' });
    expect(told).toEqual(['transfer-failed', 'error connexion perdue']);
  }
});

test('an open link marks its peer as present and sends what waited for that peer alone', () => {
  const flushed: unknown[] = [];
  // It has to return a promise, since the listener attaches a catch to the result.
  app._flushOutbox = async peerId => void flushed.push(peerId);
  app.addEventListener('presence', ({ detail }) => flushed.push(detail));
  app.peers!.dispatchEvent(new CustomEvent('open', { detail: { peerId: BEN } }));
  // Presence is announced before the outbox is flushed, and the flush is given this peer's id, not
  // called for everybody.
  expect(flushed).toEqual([{ id: BEN, online: true }, BEN]);
  expect(app.presence.get(BEN)!.online).toBe(true);
});
