/*
 * Checks that an answer stops quoting words once their message is deleted, both in memory and in
 * the database. `write`, `answer` and `erase` are steps that can run in any order in a group of
 * three, with receipts and sending replaced by stubs; `quoted` then reads the result. The last two
 * tests put old rows straight into the database instead, to cover the archive and late loading.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice } from '../../../tests/support/empty-device.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { decryptArchive } from '../transport/crypto.ts';
import { db, STORES } from '../transport/db.ts';
import { createEnvelope, type EnvelopeType, T } from '../transport/protocol.ts';
import { actOnMessage } from './mail/early-actions.ts';
import type { App } from './store.ts';
import type { Message } from './types.ts';

const GROUP = 'grp_g';
const WORDS = 'Je démissionne';

let app: App;
beforeEach(async () => {
  app = await emptyDevice();
  app._sendReceipt = async () => {};
  app._emit = async () => 'sent';
  app._ensureGroupChat({ groupId: 'g', members: [ANA, BEN, CLEO] });
});

const envelope = (from: string, type: EnvelopeType) => createEnvelope({ from, to: ANA, type, body: { iv: '', ct: '' } });
const receive = (from: string, body: object) =>
  app._receiveMessage(from, { kind: 'text', groupId: 'g', sentAt: 10, ...body } as any, envelope(from, T.MESSAGE));
const write = () => receive(BEN, { msgId: 'm_words', text: WORDS });
const answer = () =>
  receive(CLEO, { msgId: 'm_answer', text: 'Ah ?', replyTo: { id: 'm_words', senderId: BEN, text: WORDS }, sentAt: 20 });
const erase = (from = BEN) =>
  actOnMessage(app, {
    envId: `e_${from}`,
    from,
    type: T.DELETE,
    body: { kind: 'delete', targetId: 'm_words', chatId: GROUP, groupId: 'g' },
    size: 100,
  });
/**
 * The loaded copy comes first, then the stored one, as the words could survive in either.
 */
const quoted = async () => [
  app.messagesOf(GROUP).find(({ id }) => id === 'm_answer')?.replyTo,
  (await db.get(STORES.MESSAGES, 'm_answer'))?.replyTo,
];
/**
 * The id and the author stay, so the answer still points at its message, but the text is gone.
 */
const WITHDRAWN = { id: 'm_words', senderId: BEN, text: '', isDeleted: true };

const row = (id: string, ts: number, fields = {}) =>
  ({ id, chatId: GROUP, senderId: BEN, ts, kind: 'text', text: id, state: 'delivered', ...fields }) as Message;

// The steps of a row run one after the other. In the third and fourth rows 'm_words' is never
// received, so the quote has to be matched from what the deletion says alone.
test.each([
  ['is here', [write, answer, erase]],
  ['comes after the deletion', [write, erase, answer]],
  ['tells this device of words that it has never got', [answer, erase]],
  ['comes after the deletion of words that this device has never got', [erase, answer]],
  ['is here, and the user alone has deleted the words', [write, answer, () => app.deleteMessage(GROUP, 'm_words')]],
])('an answer no longer quotes deleted words when it %s', async (_when, steps) => {
  for (const step of steps) await step();
  expect(await quoted()).toEqual([WITHDRAWN, WITHDRAWN]);
});

test('nobody takes away the quoted words of others', async () => {
  await write();
  await answer();
  // CLEO wrote the answer but not the quoted words, so this deletion must leave both copies as
  // they are.
  await erase(CLEO);
  expect(await quoted()).toMatchObject([{ text: WORDS }, { text: WORDS }]);
});

test('an archive holds no deleted words, however old the answer that quotes them', async () => {
  const replyTo = { id: 'm_words', senderId: BEN, text: WORDS };
  // The test does not open the chat, so the export itself has to notice that the quoted message is
  // deleted.
  await db.putMany(STORES.MESSAGES, [row('m_words', 1, { deleted: true, text: '' }), row('m_answer', 5, { replyTo })]);
  const { messages } = (await decryptArchive(await app.exportHistory('passphrase'), 'passphrase')) as { messages: Message[] };
  expect(messages.find(({ id }) => id === 'm_answer')!.replyTo).toEqual(WITHDRAWN);
});

test('an old answer loses the deleted words that it quotes when it is loaded', async () => {
  const replyTo = { id: 'm_words', senderId: BEN, text: WORDS };
  // In order of time: the deleted message, 150 rows, the answer, then 450 newer rows. The answer
  // is thus the 451st from the end, and is meant to come in with `loadOlder` and not with
  // `openChat`.
  await db.putMany(STORES.MESSAGES, [
    row('m_words', 1, { deleted: true, text: '' }),
    ...Array.from({ length: 150 }, (_, n) => row(`m_${n}`, 10 + n)),
    row('m_answer', 500, { replyTo }),
    ...Array.from({ length: 450 }, (_, n) => row(`m_late_${n}`, 1000 + n)),
  ]);
  const [oldest] = await app.openChat(GROUP);
  await app.loadOlder(GROUP, oldest!.ts);
  expect((await quoted())[0]).toEqual(WITHDRAWN);
  // `checkQuotes` corrects the loaded copy without waiting for the write, so the stored one may
  // follow a little later.
  await eventually(async () => expect((await quoted())[1]).toEqual(WITHDRAWN));
});
