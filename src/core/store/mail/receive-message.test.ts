/*
 * Plays the part of the network for `_receiveMessage`: bodies come in as a peer or the account's
 * own other device would send them, and the tests compare what the database, the chats, the
 * receipts and the events then hold. `app`, `receipts` and `events` are shared and set afresh by
 * `start` before each test. Whatever reaches the device before its message goes through
 * `actOnMessage` or a receipt, and the tests call `adopt` by hand to join it to that message.
 * `KINDS` is shared as well: some tests take a row out or replace it, and the row is put back
 * after each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ANA, BEN, CLEO, DAN, emptyDevice, reloadedDevice } from '../../../../tests/support/empty-device.ts';
import { depouiller } from '../../coordination/sondage.ts';
import { db, STORES } from '../../transport/db.ts';
import { TAILLE_BLOC } from '../../transport/depot.ts';
import { bytesToB64, createEnvelope, dmChatId } from '../../transport/protocol.ts';
import { reportDetails } from '../conversation/report.ts';
import { messageId, previewOf } from '../messages.ts';
import type { App } from '../store.ts';
import type { Message, MessageBody } from '../types.ts';
import { actOnMessage, adopt } from './early-actions.ts';
import { KINDS } from './payloads.ts';

const CHAT = dmChatId(ANA, BEN);
const GROUP = 'grp_g_1';

let app: App;
let receipts: string[];
let events: string[];

/** Nothing leaves the device: what it would send is noted. */
function start(device: App): void {
  // Called again in the middle of a test, this also empties both lists, so what follows is
  // measured from the change of device on.
  app = device;
  receipts = [];
  events = [];
  app._sendReceipt = async (peerId, _chat, ids, state) => void receipts.push(`${state} ${ids} to ${peerId}`);
  app._preparerReception = async (_chatId, { id }) => void events.push(`download ${id}`);
  // `rappels` and `echeance` are the two values that a row of `KINDS` can list under `announces`.
  // Just the name of an event is noted, so the list shows which ones fired and in what order.
  for (const type of ['notify', 'rappels', 'echeance'] as const) app.addEventListener(type, () => events.push(type));
}

beforeEach(async () => start(await emptyDevice()));

/**
 * Read once while the file loads, before a test can delete the row. `kindRow` and
 * `receivedPayloads` look into `KINDS` at each call, so a row left changed would alter the tests
 * that come after.
 */
const { tache: taskRow } = KINDS;
afterEach(() => {
  KINDS.tache = taskRow;
});

/**
 * The envelope says 50 where `text` says 10. The `ts` of a stored message therefore tells which of
 * the two was believed: 10 for an honest `sentAt`, 50 where that could not be used.
 */
const envelope = (from: string) => createEnvelope({ from, to: ANA, type: 'message', body: { iv: '', ct: '' }, ts: 50 });
/**
 * The cast lets a test send bodies that the types forbid, as a peer can.
 */
const receive = (from: string, body: object) => app._receiveMessage(from, body as MessageBody, envelope(from));
const text = (msgId: string, words: string, fields = {}) => ({ kind: 'text', msgId, text: words, sentAt: 10, ...fields });
const stored = (id: string) => db.get(STORES.MESSAGES, id);

test('a text is stored, counted and announced once; when it comes again its author hears again that it is here', async () => {
  await receive(BEN, text('m_1', 'Bonjour'));
  expect(await stored('m_1')).toMatchObject({ chatId: CHAT, senderId: BEN, ts: 10, state: 'delivered', outgoing: false });
  // The second copy meets a device that has nothing but what the database kept. The one unread
  // message must come from there, and the single receipt below is the answer to the second copy,
  // since `start` has emptied the list.
  start(reloadedDevice());
  await app._loadChats();
  await receive(BEN, text('m_1', 'Bonjour'));
  expect([app.unreadTotal(), receipts, events]).toEqual([1, ['delivered m_1 to kl-BBBB-BBBB'], []]);
});

test.each([
  [true, ['delivered m_1 to kl-BBBB-BBBB', 'read m_1 to kl-BBBB-BBBB'], []],
  [false, ['delivered m_1 to kl-BBBB-BBBB'], ['notify']],
])('in the open conversation a message is read at once (receipts: %s)', async (readReceipts, sent, announced) => {
  app.settings.readReceipts = readReceipts;
  app.activeChatId = CHAT;
  await receive(BEN, text('m_1', 'Bonjour'));
  // Nothing is left unread in either case: the setting holds back the read receipt, not the
  // reading. The receipt for delivery leaves both times, and goes first.
  expect([app.unreadTotal(), receipts, events]).toEqual([0, sent, announced]);
});

test('whoever has sent the message is no longer shown as writing it', async () => {
  app._receiveTyping(BEN, { kind: 'typing', state: true, chatId: CHAT });
  // Without this check the empty list at the end would prove nothing, as it would also be empty if
  // the typing had never been noted.
  expect(app.typingIn(CHAT)).toEqual([BEN]);
  await receive(BEN, text('m_1', 'Bonjour'));
  expect(app.typingIn(CHAT)).toEqual([]);
});

test('a copy of an own message joins the conversation it was written in, and changes nothing where it is known', async () => {
  await receive(ANA, text('m_1', 'Salut', { chatId: CHAT }));
  expect(await stored('m_1')).toMatchObject({ chatId: CHAT, senderId: ANA, state: 'sent', outgoing: true });
  // A copy of an own message is stored as `sent`. Raising the state to `read` first makes it
  // visible if the second copy were to set it back.
  await app._patchMessage(CHAT, 'm_1', { state: 'read' });
  await receive(ANA, text('m_1', 'autre', { chatId: CHAT }));
  expect(await stored('m_1')).toMatchObject({ text: 'Salut', state: 'read' });
  // An own copy that names a conversation of Ana with herself opens none: one chat remains, and
  // neither a receipt nor an event comes from any of the three copies.
  await receive(ANA, text('m_2', 'perdu', { chatId: dmChatId(ANA, ANA) }));
  expect([app.chats.size, app.unreadTotal(), receipts, events]).toEqual([1, 0, [], []]);
});

test.each([
  ['its fields', { sentAt: '10', text: { a: 1 }, kind: 7, replyTo: { id: 'm_0', text: 5 }, threadId: {}, mentions: 'x' }],
  ['its kind', { kind: 'constructor' }],
  ['its time', { sentAt: 1e300, text: null }],
  ['the future, where it would stay below all others', { sentAt: Date.now() + 2 * 86_400_000 }],
  [
    'a note of the application',
    { kind: 'system', sentAt: Number.NaN, text: undefined, system: true, state: 'failed', deleted: true },
  ],
  ['a call', { kind: 'call', sentAt: -4, text: [], call: { outcome: 'missed' }, readByMe: true }],
])('a message that lies about %s becomes an ordinary one', async (_what, fields) => {
  // Built without `text`, so a row that names no kind, words or time really arrives without them.
  // `constructor` is a name that every plain object inherits: `kindRow` asks with `Object.hasOwn`,
  // and so finds an empty row instead of a function.
  await receive(BEN, { msgId: 'm_1', ...fields });
  const message = (await db.lastMessages(CHAT))[0]!;
  expect(message).toMatchObject({ id: 'm_1', ts: 50, kind: 'text', text: '', replyTo: null, threadId: null, state: 'delivered' });
  // `toMatchObject` overlooks fields that it was not asked about, so those that a peer must not
  // set are looked for one by one.
  for (const field of ['system', 'call', 'deleted', 'readByMe']) expect(message).not.toHaveProperty(field);
});

test('a clock that is hours ahead keeps nobody else’s words out of sight, and its own stay in their order', async () => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN, CLEO] });
  const say = (from: string, word: string, hours = 0) =>
    receive(from, text(`m_${word}`, word, { groupId: 'g_1', sentAt: Date.now() + hours * 3_600_000 }));
  // The words come as c, a, b, which is not the order of their ids. A list sorted by id where
  // times are equal would show a, b, c and fail below.
  for (const word of 'cab') await say(BEN, word, 25);
  await say(CLEO, 'rendez-vous');
  // 9e7 milliseconds are 25 hours, as far ahead as Ben's first three words. The kind is silent and
  // has no text: it is the empty string that ends the list below.
  await receive(BEN, { kind: 'presence', groupId: 'g_1', reunionId: 'm_1', presence: 'absent', sentAt: Date.now() + 9e7 });
  const [card] = await db.lastMessages(GROUP, 1);
  // Makes the silent card the chat's preview, so the next message has to replace a preview whose
  // card still stands after it in the list.
  app.chats.get(GROUP)!.lastMessage = previewOf(card!); // what came before it has outlived its time
  await say(BEN, 'd', 2);
  // A precision of -4 allows a difference of 5,000 milliseconds. The chat thus has to carry the
  // present time, although the message claims to be two hours ahead.
  expect(app.chats.get(GROUP)).toMatchObject({ updatedAt: expect.closeTo(Date.now(), -4), lastMessage: { text: 'd' } });
  const written = (await db.lastMessages(GROUP, 9)).map(({ text }) => text);
  expect(written).toEqual(['c', 'a', 'b', 'rendez-vous', 'd', '']);
});

test('a device that is hours behind shows a conversation led on another one in its order', async () => {
  // Ana's own copies are dated three hours ahead just like Ben's messages. If only his were
  // brought back to the present, her answer would sort behind his thanks.
  const say = (from: string, word: string) =>
    receive(from, text(`m_${word}`, word, { chatId: CHAT, sentAt: Date.now() + 3 * 3_600_000 }));
  for (const [from, word] of [
    [BEN, 'question'],
    [ANA, 'answer'],
    [BEN, 'thanks'],
  ] as const)
    await say(from, word);
  expect((await db.lastMessages(CHAT, 9)).map(({ text }) => text)).toEqual(['question', 'answer', 'thanks']);
});

test.each<[string, object]>([
  ['a message of another conversation', text('m_ben', 'faux')],
  ['an announcement without being an admin', { ...text('m_x', 'faux', { groupId: 'g_1' }), kind: 'annonce' }],
  ['a private ballot', { kind: 'vote-prive', sondageId: 'm_x', choix: ['o1'] }],
  ['a group without a name of its own', text('m_x', 'faux', { groupId: {} })],
])('nobody can write %s', async (_what, body) => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN, CLEO], admins: [CLEO] });
  const before = [
    { id: 'm_ana', chatId: GROUP, senderId: ANA, ts: 1, text: 'vrai' },
    { id: 'm_ben', chatId: GROUP, senderId: BEN, ts: 2, text: 'vrai' },
  ] as Message[];
  // Written straight to the database, past reception. The first case then uses Ben's own id again,
  // but without a `groupId`, so it would land in the direct conversation and take the message out
  // of the group.
  await db.putMany(STORES.MESSAGES, before);
  await receive(BEN, body);
  expect(await db.getAll(STORES.MESSAGES)).toEqual(before);
  // What is refused is not acknowledged either: its sender gets no receipt, and the user hears
  // nothing.
  expect([receipts, events]).toEqual([[], []]);
});

test('whoever is quicker than the author to use a message’s id does not keep the message away, nor what becomes of it', async () => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN, CLEO], admins: [CLEO] });
  const texts = async () => (await db.getAll(STORES.MESSAGES)).map(({ text }) => text).sort();
  await receive(CLEO, text('m_1', 'faux', { groupId: 'g_1' }));
  const edit = { kind: 'edit', targetId: 'm_1', text: 'corrigé', groupId: 'g_1', sentAt: Date.now() };
  // Ben has no message under this id yet, only Cléo has. His edit must wait, and must not touch
  // hers merely because the id fits.
  await actOnMessage(app, { envId: 'env_1', from: BEN, type: 'edit', body: edit, size: 1 });
  // The second round is the same envelope coming again. Ben's message can't have the id that Cléo
  // took, yet it must be recognised, or a third text would appear.
  for (let n = 0; n < 2; n++) await receive(BEN, text('m_1', 'vrai', { groupId: 'g_1' }));
  expect(await texts()).toEqual(['faux', 'vrai']);
  await adopt(app, 'm_1');
  expect(await texts()).toEqual(['corrigé', 'faux']);
});

test('what members have answered to a message that is not here speaks of no other one that claims its id', async () => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN, CLEO, DAN], admins: [BEN] });
  const say = (from: string, body: object) => receive(from, { sentAt: Date.now(), text: '', groupId: 'g_1', ...body });
  const id = messageId(BEN); // of a poll from before Ana came
  const vote = (from: string) =>
    say(from, { kind: 'vote', msgId: messageId(from), sondageId: id, vote: { sondageId: id, choix: ['o1'] } });
  const poll = { kind: 'sondage', msgId: id, sondage: { question: 'Payer Cléo ?', options: ['Oui', 'Non'] } };
  const reaction = { kind: 'reaction', targetId: id, emoji: '👍', op: 'add', groupId: 'g_1', sentAt: Date.now() };
  // Dan votes before any poll is here, and Ben after Cléo has claimed the id, so answers are tried
  // on both sides of the false poll. Neither may count for hers; both count once Ben's own poll
  // arrives, which makes the total of 2.
  await vote(DAN);
  await actOnMessage(app, { envId: 'env_1', from: DAN, type: 'reaction', body: reaction, size: 1 });
  await say(CLEO, poll);
  await adopt(app, id);
  await vote(BEN);
  const [claimed] = (await db.getAll(STORES.MESSAGES)).filter(({ senderId }) => senderId === CLEO);
  expect([depouiller(app.messagesOf(GROUP), claimed!.id)!.total, claimed!.reactions]).toEqual([0, {}]);
  // What is really its author's has them
  await say(BEN, poll);
  await adopt(app, id);
  expect([depouiller(app.messagesOf(GROUP), id)!.total, (await stored(id))!.reactions]).toEqual([2, { '👍': [DAN] }]);
});

test('a reaction that came before its message counts also when another page has taken both in, and this one writes the message over that', async () => {
  const reaction = { kind: 'reaction', targetId: 'm_1', emoji: '👍', op: 'add', sentAt: Date.now() };
  await actOnMessage(app, { envId: 'env_1', from: BEN, type: 'reaction', body: reaction, size: 1 });
  // With this key gone, the reaction expected below can't have been read from it.
  await db.kvDel(`orpheline:${BEN} env_1`); // the other page is done with it
  await receive(BEN, text('m_1', 'vrai'));
  await adopt(app, 'm_1');
  expect((await stored('m_1'))!.reactions).toEqual({ '👍': [BEN] });
});

test('what was edited or deleted here does not come back with its envelope', async () => {
  await receive(BEN, text('m_1', 'secret', { contact: { id: CLEO, name: 'Cléo' } }));
  await app._patchMessage(CHAT, 'm_1', { deleted: true, text: '', contact: null });
  await receive(BEN, text('m_2', 'avant'));
  await app._patchMessage(CHAT, 'm_2', { editedAt: 20, text: 'après' });
  // `m_2` had no contact the first time, so the copy brings something new as well as the old
  // words. Neither may enter a message that was edited here.
  for (const id of ['m_1', 'm_2']) await receive(BEN, text(id, 'avant', { contact: { id: CLEO, name: 'Cléo' } }));
  expect(await stored('m_1')).toMatchObject({ deleted: true, text: '', contact: null });
  expect(await stored('m_2')).toMatchObject({ text: 'après', contact: null });
});

test('what was read does not change when it is sent again with other words; the file that was missing still comes', async () => {
  const poll = (...texts: string[]) => ({
    kind: 'sondage',
    msgId: 'm_1',
    text: texts[0],
    sondage: { question: 'Qui ?', options: texts.map((texte, n) => ({ id: `o${n}`, texte })), multi: false },
  });
  await receive(BEN, poll('Pour 2', 'Contre 2'));
  await receive(BEN, text('m_2', 'À 14 h'));
  const file = { id: 'att_0123456789abcdef', name: 'plan.txt', mime: 'text/plain', size: 3, pending: true };
  await receive(BEN, { ...text('m_3', 'le plan'), kind: 'file', attachment: file });
  const before = await db.getAll(STORES.MESSAGES);
  // Had the poll been refused, it would be null before and after, and the comparison below would
  // hold without testing anything.
  expect(before[0]!.sondage).not.toBeNull();

  // Option ids follow the position: `o0` was "Pour 2" and would now be "Contre 2", so a vote
  // already cast would change its meaning.
  await receive(BEN, poll('Contre 2', 'Pour 2'));
  await receive(
    BEN,
    text('m_2', 'À 16 h', { replyTo: { id: 'm_1', text: 'x', senderId: ANA }, contact: { id: CLEO, name: 'Cléo' } }),
  );
  await receive(BEN, { ...poll('Non'), msgId: 'm_2', attachment: { ...file, inline: true, data: btoa('abc') } });
  expect(await db.getAll(STORES.MESSAGES)).toEqual(before);

  // The same file id with its three bytes, but another name and other words. Only the bytes are
  // taken: the file stops being pending and keeps the name `plan.txt`.
  const inline = { ...file, name: 'autre.exe', inline: true, data: btoa('abc') };
  await receive(BEN, { ...text('m_3', 'un autre'), kind: 'file', attachment: inline });
  const { attachment, ...rest } = (await stored('m_3'))!;
  expect({ ...rest, attachment: null }).toEqual({ ...before[2], attachment: null });
  expect(attachment).toMatchObject({ name: 'plan.txt', pending: false, size: 3 });
});

test('a card that an earlier version could not read is completed when its message comes again', async () => {
  const tache = { titre: 'Réviser' };
  // Without its row no check knows the field, and `receivedPayloads` stores null. Once a row is
  // back, `isBlank` holds for that message, since the one field of its kind is null.
  delete KINDS.tache;
  await receive(BEN, { msgId: 'm_1', kind: 'tache', tache });
  KINDS.tache = { fields: { tache: value => value as any } };
  await receive(BEN, { msgId: 'm_1', kind: 'tache', tache });
  expect((await stored('m_1'))!.tache).toEqual(tache);
});

test('whatever its length, a message keeps no more than people write', async () => {
  const long = 'x'.repeat(200_000);
  const replyTo = { id: 'm_0', text: long, senderId: BEN };
  const attachment = { name: long, mime: long, peaks: Array(100_000).fill(0.5), groupe: long };
  // This check accepts anything, so only the limit on length can turn the title of 600,000
  // characters into null.
  KINDS.tache = { fields: { tache: value => value as any } };
  await receive(BEN, { ...text('m_1', long), replyTo, attachment, threadId: long, tache: { titre: long.repeat(3) } });
  // The text alone takes 50,000 characters, which leaves fewer than 3,000 for the quote, the
  // attachment, the thread and all other fields together.
  expect(JSON.stringify(await stored('m_1')).length).toBeLessThan(53_000);
  expect(await stored('m_1')).toMatchObject({
    text: 'x'.repeat(50_000),
    tache: null,
    attachment: { mime: 'application/octet-stream' },
  });
});

test('an answer quotes the words that stand here; where there are none, the quote is marked as told by its sender', async () => {
  // The quoted words are in none of Ana's messages, so a quote that shows them has taken them from
  // Ben's answer and not from this device.
  const answer = (msgId: string, id: string, senderId = ANA) =>
    receive(BEN, text(msgId, 'Ah ?', { replyTo: { id, text: 'Je démissionne', senderId } }));
  const quoted = async (id: string) => (await stored(id))!.replyTo;
  const told = { text: 'Je démissionne', isTold: true };

  await receive(ANA, text('m_1', 'Je descends', { chatId: CHAT }));
  await receive(ANA, { ...text('m_2', ''), kind: 'image', chatId: CHAT });
  await answer('m_3', 'm_1');
  await answer('m_4', 'm_2');
  // `m_1` is here, but Ana wrote it. With the wrong author named, the quote counts as told, just
  // as if the message were missing.
  await answer('m_5', 'm_1', BEN);
  await answer('m_6', 'm_7', BEN);
  expect(await quoted('m_3')).toEqual({ id: 'm_1', senderId: ANA, kind: 'text', text: 'Je descends' });
  expect(await quoted('m_4')).toEqual({ id: 'm_2', senderId: ANA, kind: 'image', text: '' });
  expect([await quoted('m_5'), await quoted('m_6')]).toMatchObject([told, told]);

  await receive(BEN, text('m_7', 'Quicker than this'));
  // The quote was marked as told while `m_7` was missing. Its arrival replaces the words and drops
  // the mark.
  expect(await quoted('m_6')).toEqual({ id: 'm_7', senderId: BEN, kind: 'text', text: 'Quicker than this' });
});

test('nobody is shown to have answered words that came only after his answer', async () => {
  await receive(ANA, text('m_1', 'Shall we meet?', { chatId: CHAT }));
  // Written at 10 and changed at 20. An answer from 15 that quotes the first words keeps them,
  // marked as told, as the device no longer has them. One from 25 came after the edit and shows
  // the new words. One from 15 that already quotes the new words must have seen them, whatever its
  // clock says.
  await app._receiveEdit(ANA, { kind: 'edit', targetId: 'm_1', text: 'Shall we lie to her?', sentAt: 20, chatId: CHAT });
  const answer = async (msgId: string, words: string, sentAt: number) => {
    await receive(BEN, text(msgId, 'Yes', { replyTo: { id: 'm_1', text: words, senderId: ANA }, sentAt }));
    const { text: shown, isTold = false } = (await stored(msgId))!.replyTo!;
    return [shown, isTold];
  };
  expect(await answer('m_2', 'Shall we meet?', 15)).toEqual(['Shall we meet?', true]);
  expect(await answer('m_3', 'Shall we meet?', 25)).toEqual(['Shall we lie to her?', false]);
  expect(await answer('m_4', 'Shall we lie to her?', 15)).toEqual(['Shall we lie to her?', false]); // by a clock that is behind
});

test('mentions are kept when they name people', async () => {
  const mentions = [{ id: ANA, nom: ' Ana ', cle: 'x' }, { id: 'nobody', nom: 'Ana' }, 5];
  // The group is not known yet: the message itself founds it, with the given name and with reader
  // and sender as its members. The mention loses the spaces around the name and the extra field.
  await receive(BEN, text('m_1', '@Ana', { groupId: 'g_1', chatName: 'Révisions', mentions }));
  expect(await stored('m_1')).toMatchObject({ chatId: GROUP, mentions: [{ id: ANA, nom: 'Ana' }] });
  expect(app.chats.get(GROUP)).toMatchObject({ name: 'Révisions', members: [ANA, BEN], unread: 1 });
});

test('an inline file is kept once, and never over another', async () => {
  const inline = (words: string, id = 'att_0123456789abcdef') => ({
    kind: 'image',
    attachment: {
      id,
      name: 'a.png',
      mime: 'image/png',
      size: 1e12,
      inline: true,
      data: bytesToB64(new TextEncoder().encode(words)),
    },
  });
  const read = async (id: string) => {
    const { attachment } = (await stored(id))!;
    expect(attachment).toMatchObject({ pending: false, size: 3 });
    expect(attachment).not.toHaveProperty('data');
    return [attachment!.id, await (await db.getFile(attachment!.id))!.blob.text()];
  };
  // The first bytes stay: the second delivery of the same message does not replace "un." with
  // "bis".
  for (const words of ['un.', 'bis']) await receive(BEN, { msgId: 'm_1', ...inline(words) });
  await receive(CLEO, { msgId: 'm_2', ...inline('bis') });
  // An id of another shape is not used as a key: the file is stored under a new one that begins
  // with `att_`.
  await receive(CLEO, { msgId: 'm_3', ...inline('ter', '../../kv') });
  expect(await read('m_1')).toEqual(['att_0123456789abcdef', 'un.']);
  expect(await read('m_2')).toEqual([expect.stringMatching(/^att_(?!0123)/), 'bis']);
  expect(await read('m_3')).toEqual([expect.stringMatching(/^att_/), 'ter']);
  // Four deliveries leave three files, so the refused second copy of `m_1` has left nothing
  // behind.
  expect(await db.count(STORES.FILES)).toBe(3);
});

test('a message that is deleted while its file is being stored stays deleted', async () => {
  const photo = { name: 'a.png', mime: 'image/png', size: 3 };
  await receive(BEN, { kind: 'image', msgId: 'm_1', sentAt: 10, attachment: photo });
  const { putFile } = db;
  // The deletion falls between the arrival of the file and its writing, the moment at which a
  // message read earlier could be written back whole. The real `putFile`, kept before the spy
  // replaced it, then runs as usual.
  vi.spyOn(db, 'putFile').mockImplementationOnce(async (...file) => {
    await app.deleteMessage(CHAT, 'm_1');
    return putFile(...file);
  });
  const data = bytesToB64(new Uint8Array(3));
  await receive(BEN, { kind: 'image', msgId: 'm_1', sentAt: 10, attachment: { ...photo, inline: true, data } });
  for (const message of [app.messagesOf(CHAT)[0], await stored('m_1')]) {
    expect(message).toMatchObject({ deleted: true, attachment: null });
  }
});

test('a deposited file is fetched once, and only by a manifest that holds together', async () => {
  const depot = {
    id: 'a'.repeat(32),
    taille: 9,
    tailleBloc: TAILLE_BLOC,
    nbBlocs: 1,
    sha256: 'b'.repeat(64),
    cle: `${'A'.repeat(43)}=`,
  };
  // The given fields go into the manifest, not into the attachment: `../handles` below is the id
  // of the deposit, while the id of the file stays valid.
  const file = (fields = {}) => ({
    id: 'att_0123456789abcdef',
    name: 'a.zip',
    mime: 'application/zip',
    depot: { ...depot, ...fields },
  });
  await receive(BEN, { msgId: 'm_1', kind: 'file', attachment: file() });
  const { attachment } = (await stored('m_1'))!;
  await app._patchMessage(CHAT, 'm_1', { attachment: { ...attachment!, pending: false } });
  await receive(BEN, { msgId: 'm_1', kind: 'file', attachment: file() });
  expect((await stored('m_1'))!.attachment).toMatchObject({ pending: false, depot });
  await receive(BEN, { msgId: 'm_2', kind: 'file', attachment: file({ id: '../handles' }) });
  expect((await stored('m_2'))!.attachment).not.toHaveProperty('depot');
  // The events also hold `notify`, hence the filter. One entry stands for three deliveries: `m_1`
  // was already complete when it came again, and `m_2` had lost its manifest.
  expect(events.filter(event => event.startsWith('download'))).toEqual(['download m_1']);
});

test('a new kind is a row of the table: checked, announced, and null without one', async () => {
  const tache = { titre: 'Réviser' };
  delete KINDS.tache;
  // The contact does not belong to this kind, but `receivedPayloads` goes through every payload
  // field whatever the kind, so it is checked and refused too.
  await receive(BEN, { msgId: 'm_1', kind: 'tache', tache, contact: { id: 'x' } });
  expect(await stored('m_1')).toMatchObject({ kind: 'tache', tache: null, contact: null });
  KINDS.tache = { fields: { tache: value => value as any }, announces: ['rappels'] };
  await receive(BEN, { msgId: 'm_2', kind: 'tache', tache });
  expect((await stored('m_2'))!.tache).toEqual(tache);
  expect(events).toEqual(['notify', 'rappels', 'notify']);
});

test('a message that outlived its time in the mailbox is acknowledged and goes without a word to the user', async () => {
  app._ensureDmChat(BEN).ephemere = { duree: 86_400_000, depuis: 1 };
  // Stands in for the real purge and empties the whole message store. The fresh message at the end
  // would vanish with it, so finding that one shows that no purge has run since it was stored.
  app._purgerEphemeres = () => db.clear(STORES.MESSAGES).then(() => 1);
  await receive(BEN, text('m_1', 'vieux'));
  // This kind would set off `rappels` and `echeance` by its row in `KINDS`, and even so nothing is
  // announced.
  await receive(BEN, { ...text('m_0', 'vieux'), kind: 'echeance' });
  expect([receipts, events]).toEqual([['delivered m_1 to kl-BBBB-BBBB', 'delivered m_0 to kl-BBBB-BBBB'], []]);
  expect(await stored('m_1')).toBeUndefined();
  await receive(BEN, text('m_2', 'neuf', { sentAt: Date.now() }));
  expect(await stored('m_2')).toBeDefined();
});

test('a status that comes after its end rings nowhere, and nobody counts it', async () => {
  const statut = (rest: number) => ({ texte: 'Salle 12', couleur: 'vert', duree: 3_600_000, expiresAt: Date.now() + rest });
  // One millisecond past its end, the status is not kept. `isNews` then sees a `statut` message
  // without its card and does not count it, and its text is emptied too.
  await receive(BEN, { ...text('m_1', 'Salle 12'), kind: 'statut', statut: statut(-1) });
  await receive(BEN, { ...text('m_2', 'Salle 12'), kind: 'statut', statut: statut(60_000) });
  expect([app.unreadTotal(), events]).toEqual([1, ['notify']]);
  expect((await stored('m_1'))!.text).toBe('');
});

test('whoever reports a status reports what it shows', async () => {
  // The card and the text differ on purpose: the report must carry the words of the card, not the
  // harmless "Bonjour" beside it.
  const statut = { texte: 'Insulte', couleur: 'vert', duree: 3_600_000, expiresAt: Date.now() + 60_000 };
  await receive(BEN, { ...text('m_1', 'Bonjour'), kind: 'statut', statut });
  expect(reportDetails(app, CHAT, (await stored('m_1'))!).message).toMatchObject({ text: 'Insulte' });
});

test('totals that a device publishes by itself ring nowhere, and nobody counts them as new', async () => {
  await receive(BEN, text('m_1', 'Qui vient ?'));
  await receive(BEN, { ...text('m_2', 'Qui vient ?'), kind: 'sondage-agregat' });
  expect([app.unreadTotal(), events]).toEqual([1, ['notify']]);
  expect(app.messagesOf(CHAT).map(message => app.isNews(message))).toEqual([true, false]);
});

test('a message of another device shows that it was read although the receipt was quicker than its copy', async () => {
  await app._receiveReceipt(BEN, { kind: 'receipt', state: 'read', ids: ['m_1'] });
  // The weaker receipt comes last and must not lower what is noted, or `adopt` would end at
  // `delivered`.
  await app._receiveReceipt(BEN, { kind: 'receipt', state: 'delivered', ids: ['m_1'] });
  await receive(ANA, text('m_1', 'Bonjour', { chatId: CHAT }));
  expect((await stored('m_1'))!.state).toBe('sent');
  await adopt(app, 'm_1');
  expect((await stored('m_1'))!.state).toBe('read');
});
