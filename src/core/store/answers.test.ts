/*
 * Plays messages into an empty device and checks where answers stand: in a thread, or in the
 * conversation when what they answer is absent, ended or gone. `receive` takes the application's
 * own receiving path, `row` builds records that go straight to the disk, and `places` reads back
 * the loaded messages in order. The helpers use the shared `app` at the time of the call, so a
 * test may swap it for a reloaded one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice, reloadedDevice } from '../../../tests/support/empty-device.ts';
import { db, STORES } from '../transport/db.ts';
import { createEnvelope } from '../transport/protocol.ts';
import { takeUpMessage } from './messages.ts';
import type { App } from './store.ts';
import type { Message, MessageBody } from './types.ts';

const GROUP = 'grp_g';

let app: App;
beforeEach(async () => {
  app = await emptyDevice();
  app._sendReceipt = async () => {};
  app._ensureGroupChat({ groupId: 'g', members: [ANA, BEN, CLEO] });
});

afterEach(() => {
  // Undoes the fake Date of the last test even when one of its expectations fails.
  vi.useRealTimers();
});

const receive = (from: string, msgId: string, sentAt: number, threadId?: string) =>
  app._receiveMessage(
    from,
    { kind: 'text', groupId: 'g', msgId, text: msgId, sentAt, threadId } as MessageBody,
    createEnvelope({ from, to: ANA, type: 'message', body: { iv: '', ct: '' } }),
  );
/** Each loaded message, after the one in whose thread it stands. */
const places = () => app.messagesOf(GROUP).map(({ id, threadId }) => (threadId ? `${threadId} > ${id}` : id));
const row = (id: string, ts: number, threadId: string | null = null, fields = {}) =>
  ({ id, chatId: GROUP, senderId: BEN, ts, kind: 'text', text: id, state: 'delivered', threadId, ...fields }) as Message;

test('an answer stands in the conversation until the message that it answers is here', async () => {
  await receive(BEN, 'm_answer', 20, 'm_first');
  await receive(CLEO, 'm_again', 30, 'm_answer'); // she does not have the first either
  expect(places()).toEqual(['m_answer', 'm_answer > m_again']);
  // `m_answer` waited for this message by its `lostThread`. It moves under it and takes along
  // `m_again`, which stood under `m_answer`; `m_late` then follows `m_answer` to the same thread.
  await receive(CLEO, 'm_first', 10);
  await receive(CLEO, 'm_late', 40, 'm_answer');
  expect(places()).toEqual(['m_first', 'm_first > m_answer', 'm_first > m_again', 'm_first > m_late']);
  app = reloadedDevice();
  await app._loadChats();
  await app.openChat(GROUP);
  expect(places()).toEqual(['m_first', 'm_first > m_answer', 'm_first > m_again', 'm_first > m_late']);
});

test('who answers an answer names its first message to the others, who may have it', async () => {
  const named: unknown[] = [];
  app._dispatchMessage = async (_chat, _message, { threadId }) => void named.push(threadId);
  await receive(BEN, 'm_answer', 20, 'm_first');
  const own = (await app.sendText(GROUP, 'oui', { threadId: 'm_answer' }))!;
  expect(places()).toEqual(['m_answer', `m_answer > ${own.id}`]);
  await app._patchMessage(GROUP, own.id, { state: 'failed' });
  await app.retryMessage(GROUP, own.id);
  // Here the answer stands under `m_answer`, but the `lostThread` of that one still says
  // `m_first`, and this is what goes out, on the retry too.
  expect(named).toEqual(['m_first', 'm_first']);
});

test('that a message is not loaded yet takes no answer out of its thread', async () => {
  // These 500 rows keep `m_first` out of the first page, so its answers can find it only on the
  // disk.
  const between = Array.from({ length: 500 }, (_, n) => row(`m_${n + 1000}`, 100 + n));
  const old = [row('m_first', 1), row('m_lost', 2, 'm_gone')];
  await db.putMany(STORES.MESSAGES, [...old, ...between, row('m_a', 900, 'm_first'), row('m_b', 901, 'm_gone')]);
  await app.openChat(GROUP);
  // `m_first` is stored though not loaded, so `m_a` keeps its thread; `m_gone` is nowhere, so
  // `m_b` stands in the conversation.
  expect(places().slice(-2)).toEqual(['m_first > m_a', 'm_b']);
  await receive(BEN, 'm_c', 902, 'm_first');
  await app.loadOlder(GROUP, app.messagesOf(GROUP)[0]!.ts, 200);
  expect([places().slice(0, 2), places().at(-1)]).toEqual([['m_first', 'm_lost'], 'm_first > m_c']);
});

test('an answer to a status that has ended stands in the conversation, though the status is still on the disk', async () => {
  // An end at 3,600,000 is one hour into 1970, long past on the real clock that this test uses.
  const statut = { texte: 'm_first', couleur: 'bleu', duree: 3_600_000, expiresAt: 3_600_000 };
  await db.putMany(STORES.MESSAGES, [row('m_first', 10, null, { kind: 'statut', statut }), row('m_a', 20, 'm_first')]);
  await app.openChat(GROUP);
  await receive(BEN, 'm_b', 30, 'm_first');
  await receive(BEN, 'm_c', 40, 'm_b');
  expect(places()).toEqual(['m_first', 'm_a', 'm_b', 'm_b > m_c']);
});

test('answers that name themselves or each other are hidden nowhere', async () => {
  await receive(BEN, 'm_self', 10, 'm_self');
  await receive(BEN, 'm_a', 20, 'm_b');
  await receive(BEN, 'm_b', 30, 'm_a');
  // `m_b` leads back to itself through `m_a`, so it gets no thread. Its arrival then joins the
  // waiting `m_a` to it, which leaves one of the two visible in the conversation.
  expect(places()).toEqual(['m_self', 'm_b > m_a', 'm_b']);
});

// At 86,400,015 a lifetime of 86,400,000 is over for `m_first`, sent at 10, but not for
// `m_answer`, sent at 20, so only the first goes.
test.each([
  ['disappears', async () => void (await app._purgerEphemeres(86_400_015))],
  ['ends as a status', async () => void (await app.purgerStatutsExpires(86_400_015))],
  ['is deleted by another page', async () => takeUpMessage(app, GROUP, 'm_first', undefined)],
])('when what it answers %s, an answer stands in the conversation', async (_what, lose) => {
  // At 1000 the status still runs until 3,600,000, so the answer begins inside its thread. Only
  // Date is faked; timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 });
  const statut = { texte: 'm_first', couleur: 'bleu', duree: 3_600_000, expiresAt: 3_600_000 };
  await db.putMany(STORES.MESSAGES, [row('m_first', 10, null, { kind: 'statut', statut }), row('m_answer', 20, 'm_first')]);
  await app.openChat(GROUP);
  expect(places()).toEqual(['m_first', 'm_first > m_answer']);
  Object.assign(app.chats.get(GROUP)!, { ephemere: { duree: 86_400_000, depuis: 5 } });
  await lose();
  expect(places()).toEqual(['m_answer']);
});
