/*
 * Drives homework hand-ins on an empty device, from the refusals before anything is sent to the
 * moment a file has left. Before each test a group and one homework are set up, with dispatch
 * switched off and `sendAttachment` replaced by a function that notes its meta in `sent` and
 * appends a message made from it. The first tests read `sent`, the table builds its messages by
 * hand for `standingOf`, and the last one patches stored messages while `departure` is watching
 * them.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice } from '../../../../tests/support/empty-device.ts';
import type { App } from '../store.ts';
import type { Attachment, AttachmentMeta, Message } from '../types.ts';
import { departure, type Standing, standingOf } from './hand-ins.ts';

const GROUP = 'grp_g_1';
const devoir = { titre: 'Lecture', consigne: '', echeance: Date.now() };

let app: App;
let homework: Message;
let sent: AttachmentMeta[];
beforeEach(async () => {
  app = await emptyDevice();
  // Has to be in place before the homework is sent two lines down, which would otherwise go out by
  // the real dispatch.
  app._dispatchMessage = async () => {};
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN, CLEO] });
  homework = await app.envoyerDevoir(GROUP, devoir);
  sent = [];
  // `meta` is spread last, so its kind, devoirId and ts replace those copied from the homework,
  // and the next hand-in finds this message as a former one.
  app.sendAttachment = async (_chat, _file, meta = {}) => {
    sent.push(meta);
    return app._appendMessage({ ...homework, devoir: null, id: `m_${sent.length}`, state: 'sending', ...meta } as Message);
  };
});

test('a hand-in goes by the server, under the name of its file, and counts though the one before was dated ahead', async () => {
  await app.envoyerDevoirRendu(GROUP, homework.id, new File(['a'], 'copie.txt', { type: 'text/plain' }));
  // One hour ahead of this device's clock. The next hand-in must still come after it, hence the
  // expected `sentAt + 1` instead of the present time.
  const sentAt = Date.now() + 3_600_000;
  const common = { kind: 'devoir-rendu', devoirId: homework.id };
  const copy = { ...common, msgId: 'm_phone', chatId: GROUP, groupId: 'g_1', sentAt };
  await app._receiveMessage(ANA, copy as never, { from: ANA } as never); // by the user's phone
  // A plain Blob has no name and an empty type, so both fallbacks apply: 'rendu' and
  // 'application/octet-stream'.
  await app.envoyerDevoirRendu(GROUP, homework.id, new Blob(['b']));
  expect(sent).toMatchObject([
    { ...common, forcerDepot: true, name: 'copie.txt', mime: 'text/plain' },
    { ...common, forcerDepot: true, name: 'rendu', mime: 'application/octet-stream', ts: sentAt + 1 },
  ]);
});

test('without its conversation, its homework or its file nothing is handed in', async () => {
  // Gives the refusal's code, or the error's message where it has no code, as for the unknown
  // conversation.
  const handIn = (chatId: string, id: string, file: Blob | null) =>
    app.envoyerDevoirRendu(chatId, id, file!).catch(({ code, message }) => code ?? message);
  // The order of the checks shows here: the second call lacks both homework and file, and it is
  // the homework that is reported.
  expect([
    await handIn('grp_other', homework.id, new Blob()),
    await handIn(GROUP, 'm_other', null),
    await handIn(GROUP, homework.id, null),
  ]).toEqual(['conversation inconnue', 'devoir_introuvable', 'fichier_absent']);
  expect(sent).toEqual([]);
});

const depot = { id: 'd' } as Attachment['depot'];
/** What was written to a direct link a moment ago. */
const written = { refId: 'm_1', peerId: BEN, envelope: { type: 'message' } };
/**
 * In the table, one entry without `nextAttemptAt` is enough for 'leaving'; with it, both BEN and
 * CLEO must have such an entry.
 */
const waits = (peerId: string, nextAttemptAt?: number) => ({
  peerId,
  refId: 'm_1',
  createdAt: 1,
  type: 'message',
  nextAttemptAt,
});

// A row names only what differs from a queued message of ANA with a 9-byte file. Where `inline` is
// given, even as false, `standingOf` answers 'left' before it looks at `pending` or `depot`.
test.each<{ what: string; fields?: object; file?: object; waiting?: object[]; links?: object[]; standing: Standing }>([
  { what: 'a file inside its message, sent', standing: 'left' },
  { what: 'one still being sent', fields: { state: 'sending' }, standing: 'leaving' },
  { what: 'one that cannot be sent', fields: { state: 'failed' }, standing: 'failed' },
  { what: 'a file that is being uploaded', file: { size: 1e6, pending: true, depot }, standing: 'leaving' },
  { what: 'an uploaded one', file: { size: 1e6, pending: false, depot: { ...depot, pret: true } }, standing: 'left' },
  { what: 'one that this device has yet to fetch', file: { pending: true, depot: { ...depot, pret: true } }, standing: 'left' },
  {
    what: 'one that the server refuses',
    file: { size: 1e6, pending: true, depot: { ...depot, echec: true } },
    standing: 'failed',
  },
  { what: 'a large one that an earlier version sent', file: { size: 1e6 }, standing: 'left' },
  { what: 'what another device of the account uploads', file: { inline: false, pending: true, depot }, standing: 'left' },
  {
    what: 'what a classmate uploads',
    fields: { senderId: BEN },
    file: { inline: false, pending: true, depot },
    standing: 'left',
  },
  { what: 'one that a direct link may have swallowed', links: [written], standing: 'leaving' },
  { what: 'one that came over it', links: [written], fields: { receipts: { [BEN]: 'delivered' } }, standing: 'left' },
  { what: 'one that waits for the connection', waiting: [waits(BEN)], standing: 'leaving' },
  {
    what: 'one that came over a link, and waits for the connection to reach its reader’s other devices',
    waiting: [waits(BEN)],
    fields: { receipts: { [BEN]: 'delivered' } },
    standing: 'left',
  },
  { what: 'one that a single member cannot be given', waiting: [waits(BEN, 5)], standing: 'left' },
  { what: 'one that nobody can be given', waiting: [waits(BEN, 5), waits(CLEO, 5)], standing: 'leaving' },
])('$what: $standing', ({ fields, file, waiting = [], links = [], standing }) => {
  // While this is unset, `standingOf` takes a queued message for unknown and says 'leaving', which
  // would hide what the rows are about.
  app._mail.heritage = Promise.resolve();
  for (const [at, entry] of waiting.entries()) app._mail.waiting.set(`e${at}`, entry as never);
  for (const [at, link] of links.entries()) app._livraisons.set(`l${at}`, link as never);
  const attachment = { id: 'att', name: 'copie.txt', size: 9, ...file };
  const message = { id: 'm_1', chatId: GROUP, senderId: ANA, state: 'queued', attachment, ...fields } as unknown as Message;
  expect(standingOf(app, message)).toBe(standing);
});

test('a departure is awaited until the file has left, fails or is deleted; one that was over before is not told again', async () => {
  const outcome = async (change: object) => {
    const rendu = await app.envoyerDevoirRendu(GROUP, homework.id, new Blob(['a']));
    await app._patchMessage(GROUP, rendu.id, { state: 'sending' });
    // Not awaited yet, so that the change below meets a running wait. Whether the first look sees
    // it or one 300 ms later makes no difference, as `true` lets even the first answer count.
    const awaited = departure(app, rendu, true);
    await app._patchMessage(GROUP, rendu.id, change);
    return awaited;
  };
  expect([await outcome({ state: 'failed' }), await outcome({ deleted: true }), await outcome({ state: 'sent' })]).toEqual([
    'failed',
    null,
    'left',
  ]);
  // This hand-in is already 'sent' at the first look, and with `isNew` false that means nothing
  // held it up, so the answer is null and not 'left'.
  expect(await departure(app, app.messagesOf(GROUP).at(-1)!, false)).toBeNull();
});
