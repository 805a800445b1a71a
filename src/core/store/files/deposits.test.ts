/*
 * Runs deposits from end to end: uploads in blocks, downloads, retries, and the reasons why a file
 * waits or is given up. `deposit` puts a file on the server and `announced` stores a message that
 * describes it; most tests then call `_preparerReception`, wait with `idle`, and look at the
 * stored attachment and the jobs left. The app and Ben are shared, so stores, settings and stubs
 * are reset around each test, while a test that adds a contact removes it itself.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Correspondent } from '../../../../tests/support/correspondent.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { db, STORES } from '../../transport/db.ts';
import { creerTravail, type DepositManifest, deposerBlocs, manifeste, oublierDepot, TAILLE_BLOC } from '../../transport/depot.ts';
import { randomId } from '../../transport/protocol.ts';
import { App } from '../store.ts';
import type { Attachment, Contact, Message } from '../types.ts';
import { sendStoredFile } from './attachments.ts';

/** The account of this device, on the real server; `ben` writes to it. */
let app: App;
let ben: Correspondent;
let chatId: string;
let toasts: string[];

beforeAll(async () => {
  app = new App();
  [ben] = await Correspondent.meet(app, 'Ben');
  // The listener is added once and reads `toasts` when it is called, so it follows the new array
  // that each test gets.
  app.addEventListener('toast', ({ detail }) => toasts.push(detail.code));
});
beforeEach(async () => {
  for (const store of [STORES.CHATS, STORES.MESSAGES, STORES.FILES, STORES.DEPOTS]) await db.clear(store);
  app.messages.clear();
  chatId = app._ensureDmChat(ben.id).id;
  app.settings.dataSaver = 'off';
  app._octetsFichiers = 0;
  // Messages go nowhere unless a test replaces this; only the files travel.
  app._dispatchMessage = async () => {};
  app._verifierModeLent = () => {};
  toasts = [];
});
afterEach(() => {
  vi.restoreAllMocks();
  // Tests put their own `brut` on the connection object. Deleting that property uncovers the
  // class's method again, which `restoreAllMocks` would not do for a plain assignment.
  Reflect.deleteProperty(app.net!, 'brut');
});

/** A file on the server, as its sender describes it. */
async function deposit(size: number): Promise<DepositManifest> {
  const id = randomId('att');
  const blob = new Blob([new Uint8Array(size).fill(7)]);
  await db.putFile(id, blob);
  const job = await creerTravail({ attachmentId: id, chatId, msgId: null, nom: '', mime: '', blob });
  await deposerBlocs(app, job);
  // Without the job and the local copy, the device stands as if somebody else had uploaded the
  // file, and a test's counts of files and jobs start from zero.
  await db.del(STORES.DEPOTS, job.id);
  await db.deleteFile(id);
  return manifeste(job);
}

/** A message of Ben's that waits for a deposited file. */
async function announced(depot: DepositManifest, msgId = randomId('m'), id = randomId('att')): Promise<Message> {
  // The size is taken from the manifest, so that the message and the deposit agree.
  const attachment = { id, name: 'cours.pdf', mime: 'application/pdf', size: depot.taille, pending: true, depot } as Attachment;
  const fields = { kind: 'file', text: '', reactions: {}, receipts: {}, state: 'delivered' } as const;
  return app._appendMessage({ id: msgId, chatId, senderId: ben.id, ts: Date.now(), attachment, ...fields });
}

/**
 * Waits for the transfers that are registered at this moment. Those that begin later need
 * `eventually` or another call.
 */
const idle = () => Promise.all(app._depotsEnCours.values());
/**
 * Reads the database rather than the loaded message, so it shows what would survive a reload.
 */
const attachmentOf = async ({ id }: Message) => (await db.get(STORES.MESSAGES, id))!.attachment!;
const jobs = () => db.getAll(STORES.DEPOTS);

test('with data saving on, a download above 300 KiB waits for the tap', async () => {
  app.settings.dataSaver = 'on';
  // 307,200 bytes is exactly 300 × 1024, and `doitDifferer` asks for more than that: this file
  // comes by itself, and one byte more waits.
  const small = await announced(await deposit(307_200));
  const large = await announced(await deposit(307_201));
  for (const message of [small, large]) await app._preparerReception(chatId, message, message.attachment!.depot!);
  await idle();
  expect(await attachmentOf(small)).toMatchObject({ pending: false, depot: { recu: true } });
  expect(await attachmentOf(large)).toMatchObject({ pending: true, depot: { economie: true } });
  // Resuming leaves a deferred file alone; it takes the request below to clear `economie` and
  // start the download.
  expect(await app.reprendreDepots()).toBe(0);
  expect(await app.demanderTelechargement(large)).toBe(true);
  await idle();
  expect(await attachmentOf(large)).toMatchObject({ pending: false, depot: { economie: false, recu: true } });
  expect((await app.getAttachmentBlob(large))!.size).toBe(307_201);
  expect(await jobs()).toEqual([]);
});

test.each([
  ['here', () => app.acceptContact(ben.id)],
  [
    'on another device',
    async () => {
      // The request is accepted on the server directly, as another device of the account would do
      // it; this one learns of it through `_recogniseAccepted`.
      await ben.relay('contact-request', {});
      await app._net().api('/api/contacts', { method: 'POST', body: { id: ben.id, action: 'accept' } });
      await app._recogniseAccepted();
      expect(app.contacts.get(ben.id)?.added).toBe(true);
    },
  ],
])('the files of somebody who asks to be a contact wait for a tap, or until he is accepted %s', async (_where, accept) => {
  // Data saving is off and the files have 9 bytes, so the open request is the only reason left for
  // them to wait.
  app.contacts.set(ben.id, { id: ben.id, ecdhPub: ben.keys.ecdh.public, incomingRequest: true } as Contact);
  const [tapped, other] = [await announced(await deposit(9)), await announced(await deposit(9))];
  for (const message of [tapped, other]) await app._preparerReception(chatId, message, message.attachment!.depot!);
  await app.reprendreDepots();
  await idle();
  expect(await db.count(STORES.FILES)).toBe(0);
  expect(await attachmentOf(tapped)).toMatchObject({ pending: true, depot: { economie: true } });
  await app.demanderTelechargement(tapped);
  await idle();
  // The tap lets in the one file and does not count as trust in the person: the other still waits.
  expect([(await attachmentOf(tapped)).pending, (await attachmentOf(other)).pending]).toEqual([false, true]);
  await accept();
  // Accepting starts the download in the background, so the result has to be polled for.
  await eventually(async () => expect(await attachmentOf(other)).toMatchObject({ pending: false, depot: { economie: false } }));
  app.contacts.delete(ben.id);
});

test('a flood of files in one conversation leaves room for those of the others', async () => {
  const depot = await deposit(9);
  const other = app._ensureDmChat('kl-ABCD-2345').id;
  const requested: string[] = [];
  let answer = () => {};
  const answered = new Promise<void>(resolve => (answer = resolve));
  // The method is taken off its object here, so it needs `call` with the connection to work later.
  const { brut } = app._net();
  app._net().brut = async (path, options) => {
    // The fourth part of the path is the deposit's id; its first two characters tell the files
    // apart.
    requested.push(path.split('/')[3]!.slice(0, 2));
    await answered;
    // Only one deposit exists on the server. The invented ids are swapped for its own, so that all
    // five requests can be answered.
    return brut.call(app.net, path.replace(/[0-9a-f]{32}/, depot.id), options);
  };
  const files = ['a0', 'a1', 'a2', 'a3', 'b0'].map(name => ({ ...depot, id: name + depot.id.slice(2) }));
  const messages = await Promise.all(files.map(file => announced(file)));
  for (const [at, message] of messages.entries()) {
    // The last file moves to the other conversation and is stored again, since `announced` files
    // everything under Ben's.
    if (at === 4) Object.assign(message, { chatId: other });
    if (at === 4) await app._appendMessage(message);
    await app._preparerReception(message.chatId, message, files[at]!);
  }
  // While nothing is answered, three files of the first conversation are on their way and a3 waits
  // behind them, yet b0 still gets a place.
  await eventually(() => expect(requested).toEqual(['a0', 'a1', 'a2', 'b0']));
  answer();
  await idle();
  await eventually(async () => expect(await jobs()).toEqual([]));
  expect(requested).toHaveLength(5);
});

test('many files on their way leave room for another conversation’s, for what comes, and one of a browser’s six connections', async () => {
  const depot = await deposit(9);
  const moving: string[] = [];
  let answer = () => {};
  const answered = new Promise<void>(resolve => (answer = resolve));
  const { brut } = app._net();
  app._net().brut = async (path, options = {}) => {
    const { method = 'GET' } = options;
    // Only the requests that carry blocks are held back. The others pass, so that deposits can
    // still be entered on the server.
    if (method === 'PUT' || method === 'GET') {
      moving.push(path.split('/')[3]!);
      await answered;
    }
    return brut.call(app.net, path, options);
  };
  const other = app._ensureDmChat('kl-ABCD-2345').id;
  const sent: Message[] = [];
  for (const id of [...Array(8).fill(chatId), other])
    sent.push(await app.sendAttachment(id, new Blob([new Uint8Array(614_401)])));
  // Of nine uploads four move at once. The last one, of the other conversation, is among them
  // although eight were asked for earlier.
  await eventually(() => expect(moving).toHaveLength(4));
  expect(moving).toContain((await attachmentOf(sent.at(-1)!)).depot!.id);
  for (const message of [await announced(depot), await announced(depot)])
    await app._preparerReception(chatId, message, message.attachment!.depot!);
  await eventually(() => expect(moving).toHaveLength(5));
  // Gives the second download time to start wrongly: four uploads and one download make five,
  // which leaves the sixth connection free.
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(moving.slice(4)).toEqual([depot.id]);
  answer();
  await idle();
  for (const message of sent) expect(await attachmentOf(message)).toMatchObject({ pending: false, depot: { pret: true } });
});

test('a file takes a new id where another one stands', async () => {
  const mine = randomId('att');
  const message = await announced(await deposit(9), 'm_1', mine);
  // The sender chose the attachment's id, so it may be one that this device already uses. The
  // arriving file must not overwrite what stands there.
  await db.putFile(mine, new Blob(['the user’s own']));
  await app._preparerReception(chatId, message, message.attachment!.depot!);
  await idle();
  expect(await (await db.getFile(mine))!.blob.text()).toBe('the user’s own');
  // The message finds its file all the same, because its attachment is changed to the new id.
  expect((await app.getAttachmentBlob(message))!.size).toBe(9);
});

test('failures are retried after 10, 30, 60, 120 and 300 s, then at the next connection; a new block begins the count again', async () => {
  const waits = [10_000, 30_000, 60_000, 120_000, 300_000];
  // The line to the server has such timers too, and stops them when it has its answer.
  const delays = new Map<unknown, number>();
  const { setTimeout, clearTimeout } = globalThis;
  // Retry timers are noted and never fire; the test calls `reprendreDepots` in their place instead
  // of waiting for minutes. Every other delay goes to the real clock.
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((work: () => void, delay: number) => {
    if (!waits.includes(delay)) return setTimeout(work, delay);
    const timer = {}; // like no real one
    delays.set(timer, delay);
    return timer;
  }) as typeof globalThis.setTimeout);
  // A timer that is stopped leaves the list, so only the retries that were really planned remain,
  // in the order in which they were set.
  vi.spyOn(globalThis, 'clearTimeout').mockImplementation(timer => {
    if (!delays.delete(timer)) clearTimeout(timer);
  });
  // The server has nothing under this id, so each attempt fails.
  const absent = { ...(await deposit(9)), id: '0'.repeat(32) };
  const message = await announced(absent);
  await app._preparerReception(chatId, message, absent);
  await idle();
  // The first attempt has failed already. Five more make six failures, but only five waits: after
  // the last one no timer of the list is set.
  for (let run = 0; run < 5; run++) {
    expect(await app.reprendreDepots()).toBe(1);
    await idle();
  }
  expect([...delays.values()]).toEqual(waits);
  expect(await attachmentOf(message)).toMatchObject({ pending: true });

  // Clears away the failed job, so that the first one in the store is the next file's.
  await app._purgerConversation(chatId);
  app._ensureDmChat(ben.id);

  // The sender is still uploading: none of two blocks, then the first, then both.
  const whole = await deposit(TAILLE_BLOC + 1);
  const { brut } = app._net();
  let uploaded = 0;
  // The path ends with the block's number: blocks below `uploaded` are fetched, the others are
  // refused as not there yet.
  app._net().brut = (path, options) =>
    Number(path.split('/').at(-1)) < uploaded ? brut.call(app.net, path, options) : Promise.reject(new Error('block_unknown'));
  const large = await announced(whole);
  await app._preparerReception(chatId, large, whole);
  await idle();
  const counts: unknown[] = [];
  // The loop sets the variable that the stub reads. The count stands at 1 before it. With no block
  // it rises to 2; the first block arrives and it is 1 again; nothing new makes it 2; with both
  // blocks the file is complete and the job is gone.
  for (uploaded of [0, 1, 1, 2]) {
    await app.reprendreDepots();
    await idle();
    counts.push((await jobs())[0]?.tentatives);
  }
  expect(counts).toEqual([2, 1, 2, undefined]);
  expect((await app.getAttachmentBlob(large))!.size).toBe(TAILLE_BLOC + 1);
});

test('a file that was asked for too early is fetched once the server tells that it is there', async () => {
  const depot = await deposit(9);
  const message = await announced(depot);
  const { setTimeout } = globalThis;
  // The retry after 10 s is swallowed, so only the server's notice can start the download again.
  const unlessRetry = (work: () => void, delay: number) => (delay === 10_000 ? 0 : setTimeout(work, delay));
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(unlessRetry as typeof globalThis.setTimeout);
  const net = app._net();
  net.brut = async () => {
    // The stub removes itself at the first request, so the second one reaches the server. The
    // notice comes while the first attempt still runs, and must not be lost when that attempt
    // fails afterwards.
    Reflect.deleteProperty(net, 'brut');
    net._handleFrame({ t: 'blob', id: depot.id }); // quicker than the refusal
    throw new Error('block_unknown');
  };
  await app._preparerReception(chatId, message, depot);
  await eventually(async () => expect(await attachmentOf(message)).toMatchObject({ pending: false, depot: { recu: true } }));
});

test('a file that is not the announced one is refused for good', async () => {
  // The content arrives whole but does not match the announced sum. Trying again could not help,
  // so the file is marked as failed, not resumed, and nothing is kept.
  const message = await announced({ ...(await deposit(9)), sha256: '0'.repeat(64) });
  await app._preparerReception(chatId, message, message.attachment!.depot!);
  await idle();
  expect(await attachmentOf(message)).toMatchObject({ pending: true, depot: { echec: true } });
  expect([await app.reprendreDepots(), await db.count(STORES.FILES)]).toEqual([0, 0]);
});

test('a file that the server does not take is not offered again', async () => {
  // The refusal comes when the deposit is entered, not from a block. It counts as final, unlike a
  // server that cannot be reached.
  vi.spyOn(app._net(), 'api').mockRejectedValue(Object.assign(new Error('blob_quota'), { status: 413 }));
  const sent = await app.sendAttachment(chatId, new Blob([new Uint8Array(614_401)]));
  await idle();
  expect(await attachmentOf(sent)).toMatchObject({ depot: { echec: true } });
  expect(await app.reprendreDepots()).toBe(0);
});

test('a message deleted during its download leaves neither file nor job', async () => {
  const message = await announced(await deposit(9));
  await app._preparerReception(chatId, message, message.attachment!.depot!);
  // The download has not been waited for, so the deletion falls in the middle of it.
  await app._patchMessage(chatId, message.id, { deleted: true, attachment: null });
  await app._oublierTravauxDeMessage(message.id);
  await idle();
  await eventually(async () => expect([await jobs(), await db.count(STORES.FILES)]).toEqual([[], 0]));
});

test('the file of a message that has disappeared is fetched no more', async () => {
  app.settings.dataSaver = 'on';
  const message = await announced(await deposit(307_201));
  await app._preparerReception(chatId, message, message.attachment!.depot!);
  // Data saving is switched off again, so that it is not what holds the file back below.
  app.settings.dataSaver = 'off';
  // The message leaves the database and memory without a word to the transfers. Resuming has to
  // notice this itself, drop the job and ask the server for nothing.
  await db.del(STORES.MESSAGES, message.id);
  app.messages.clear();
  const requests = vi.spyOn(app._net(), 'brut');
  await app.reprendreDepots();
  await idle();
  expect([requests.mock.calls, await jobs()]).toEqual([[], []]);
});

test('nobody ends an upload by naming its deposit, and an interrupted one goes on', async () => {
  // The upload fails at its first block and leaves its job behind, as an interrupted one does.
  app._net().brut = () => Promise.reject(new Error('serveur injoignable'));
  const sent = await app.sendAttachment(chatId, new Blob([new Uint8Array(614_401)]), { forcerDepot: true });
  await idle();
  expect(await attachmentOf(sent)).toMatchObject({ pending: true });
  const [job] = await jobs();
  // Ben's message describes the very deposit that this device is still uploading. Preparing its
  // reception must neither replace nor change the job, which has the same deposit.
  const forged = await announced(manifeste(job!));
  await app._preparerReception(chatId, forged, manifeste(job!));
  expect(await jobs()).toEqual([job]);
  Reflect.deleteProperty(app.net!, 'brut');
  expect(await app.reprendreDepots()).toBe(1);
  await idle();
  expect(await attachmentOf(sent)).toMatchObject({ pending: false, depot: { pret: true } });
  expect(await jobs()).toEqual([]);
});

test('whoever names somebody’s deposit first, with a key that opens nothing, keeps nobody from the file', async () => {
  const depot = await deposit(9);
  // The forged message keeps the deposit's id and changes its key, so its download fails.
  const forged = await announced({ ...depot, cle: `${'B'.repeat(43)}=` });
  await app._preparerReception(chatId, forged, forged.attachment!.depot!);
  await idle();
  // Both honest messages name the same deposit as the forged one. A failure noted for the deposit
  // as a whole would keep the file from them too.
  const [message, late] = [await announced(depot), await announced(depot)];
  await app._preparerReception(chatId, message, depot);
  await idle();
  await app.demanderTelechargement(late); // its page was closed before it was planned
  await app.reprendreDepots();
  await idle();
  const isPending = async (one: Message) => (await attachmentOf(one)).pending;
  // Only the message with the wrong key still waits.
  expect([await isPending(forged), await isPending(message), await isPending(late)]).toEqual([true, false, false]);
});

test('who gets a message cannot enter its deposit as his own before its author', async () => {
  const claims: string[] = [];
  app._dispatchMessage = async (_chat, _message, { attachment }) => {
    const { id, taille, nbBlocs } = attachment!.depot!;
    // The claim carries the same id and sizes under Ben's token, at the moment when recipients
    // learn of the deposit. It is refused as taken, which shows that the author's entry precedes
    // the message.
    const claim = { method: 'POST', body: { id, taille, nbBlocs }, token: Reflect.get(ben, 'token') } as const;
    const entered = app._net().api('/api/blobs', claim);
    claims.push(await entered.then(() => 'entered', String));
  };
  const sent = await app.sendAttachment(chatId, new Blob([new Uint8Array(614_401)]));
  await idle();
  expect([claims, await attachmentOf(sent)]).toMatchObject([['Error: blob_taken'], { pending: false, depot: { pret: true } }]);
});

test('a second page of the browser leaves to the first what that one uploads', async () => {
  const uploads: string[] = [];
  const { brut } = app._net();
  let answer = () => {};
  // Holds the server's answers, so that the first page is still uploading when the second one
  // starts.
  const answered = new Promise<void>(resolve => (answer = resolve));
  app._net().brut = async (path, options) => {
    if (options?.method === 'PUT') uploads.push(path);
    await answered;
    return brut.call(app.net, path, options);
  };
  const sent = await app.sendAttachment(chatId, new Blob([new Uint8Array(614_401)]), { forcerDepot: true });
  const { me, token, chats, net } = app;
  // Another app with the same account, chats and connection stands for the second page; it shares
  // the database but not the first one's running transfers.
  const second = Object.assign(new App(), { me, token, chats, net });
  expect(await second.reprendreDepots()).toBe(1);
  answer();
  await idle();
  await Promise.all(second._depotsEnCours.values());
  // The second page has counted the job and waited for it, yet the block left only once.
  expect(uploads).toHaveLength(1);
  expect(await attachmentOf(sent)).toMatchObject({ pending: false, depot: { pret: true } });
  expect(await jobs()).toEqual([]);
});

test('a deposited file that is sent again stays where it is, unless the server has forgotten it', async () => {
  const manifests: unknown[] = [];
  // Notes the deposit's id as each sending announces it.
  app._dispatchMessage = async (_chat, _message, { attachment }) => void manifests.push(attachment!.depot!.id);
  const sent = await app.sendAttachment(chatId, new Blob([new Uint8Array(614_401)]));
  await idle();
  const again = () => sendStoredFile(app, app.chats.get(chatId)!, sent);
  await again();
  // The server loses the deposit while the message still names it.
  await oublierDepot(app, sent.attachment!.depot!.id);
  await again();
  await idle();
  expect(manifests[1]).toBe(manifests[0]);
  // The third sending finds the deposit missing, uploads the file anew under another id, and the
  // stored message follows.
  expect(manifests[2]).not.toBe(manifests[0]);
  expect(sent.attachment).toMatchObject({ pending: false, depot: { id: manifests[2], pret: true } });
});

test('a download that was never noted begins at the next connection', async () => {
  const message = await announced(await deposit(9));
  // `_preparerReception` was never called, so no job exists. Resuming finds the waiting message by
  // itself.
  await app.reprendreDepots();
  await idle();
  expect(await attachmentOf(message)).toMatchObject({ pending: false });
});

test('without room for it a file waits for a tap and leaves its blocks behind', async () => {
  const message = await announced(await deposit(9));
  // Both the measured size and the running total must say 2 GiB, or there would seem to be room.
  vi.spyOn(app, '_mesurerFichiers').mockResolvedValue({ octets: 2 ** 31, nombre: 1 });
  app._octetsFichiers = 2 ** 31;
  await app._preparerReception(chatId, message, message.attachment!.depot!);
  await idle();
  expect(await attachmentOf(message)).toMatchObject({ pending: true, depot: { economie: true } });
  // The user is told once, and resuming does not try again by itself.
  expect([toasts, await app.reprendreDepots()]).toEqual([['transfer-quota'], 0]);
  app._octetsFichiers = 0;
  await app.demanderTelechargement(message);
  await idle();
  expect(await attachmentOf(message)).toMatchObject({ pending: false });
});

test.each([
  ['between its blocks', 2 * TAILLE_BLOC],
  ['while its only block is on its way', TAILLE_BLOC],
])('who is blocked %s gets nothing more of a file that is uploaded for him', async (_when, size) => {
  const { brut } = app._net();
  const uploaded: string[] = [];
  // The person is blocked as the first block leaves. The pause keeps that block on its way long
  // enough for the app to react to the change.
  app._net().brut = async (path, options = {}) => {
    if (options.method === 'PUT') {
      uploaded.push(path.split('/').at(-1)!);
      app.contacts.set(ben.id, { id: ben.id, added: true, blocked: true } as Contact);
      app._announce('contacts');
      await new Promise(resolve => setTimeout(resolve, 200)); // the block takes a while
    }
    return brut.call(app.net, path, options);
  };
  const message = await app.sendAttachment(chatId, new Blob([new Uint8Array(size)]), { forcerDepot: true });
  await idle();
  // Resuming must not take up an upload that was ended by the block.
  await app.reprendreDepots();
  await idle();
  app.contacts.delete(ben.id);
  // Of two blocks only number 0 has left, and the file counts as failed.
  expect([uploaded, (await attachmentOf(message)).depot]).toMatchObject([['0'], { echec: true }]);
});

test.each([
  ['ends when it says that he was blocked', true],
  ['then goes on at once', false],
])('an upload begun before the mailbox could be read waits for that, and %s', async (_end, blocked) => {
  const { brut, pullMailbox } = app._net();
  // The first attempt fails, which leaves a job to take up later.
  app._net().brut = () => Promise.reject(new Error('serveur injoignable'));
  const message = await app.sendAttachment(chatId, new Blob([new Uint8Array(TAILLE_BLOC)]), { forcerDepot: true });
  await idle();
  const uploaded: string[] = [];
  app._net().brut = (path, options = {}) => {
    if (options.method === 'PUT') uploaded.push(path);
    return brut.call(app.net, path, options);
  };
  // While the mailbox cannot be read, this device may have missed that the person was blocked
  // elsewhere, so the upload has to wait.
  app._net().pullMailbox = () => Promise.reject(new Error('serveur injoignable'));
  await app.pullMailbox();
  await app.reprendreDepots();
  // Time in which a block would have left if the upload had not waited. It is not marked as failed
  // either.
  await new Promise(resolve => setTimeout(resolve, 200));
  expect([uploaded, (await attachmentOf(message)).depot?.echec]).toEqual([[], undefined]);

  // Stands for what the mailbox would tell about the person.
  app.contacts.set(ben.id, { id: ben.id, added: true, blocked } as Contact);
  // Put back by hand: `afterEach` uncovers only `brut`.
  app._net().pullMailbox = pullMailbox;
  await app.pullMailbox();
  await idle();
  app.contacts.delete(ben.id);
  // The successful reading lets the job go on: it ends without a request for somebody blocked, and
  // otherwise sends its single block.
  expect([uploaded.length, (await attachmentOf(message)).depot]).toMatchObject(
    blocked ? [0, { echec: true }] : [1, { pret: true }],
  );
});
