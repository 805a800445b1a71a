/*
 * Exercises reacting, editing, deleting and forwarding, both as the user does them and as they
 * arrive from others. Before each test a fresh device gets a group of ANA, who holds the account,
 * and BEN, with one message from each put straight into the store. The functions that send or give
 * up work are replaced, so their calls land in `steps` in order, and most results are read back
 * from the store. Own reactions and edits look among the loaded messages, so those tests call
 * `openChat` first; received changes need no such call.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { refuseWrites } from '../../../../tests/support/refuse-writes.ts';
import { db, STORES } from '../../transport/db.ts';
import type { App } from '../store.ts';
import type { Chat, Message } from '../types.ts';

let app: App;
let group: Chat;
/** What leaves or is given up, in order. */
let steps: string[];

beforeEach(async () => {
  app = await emptyDevice();
  steps = [];
  app._emit = async (peerId, type, body: any) => {
    // Absent parts drop out, so a deletion reads `delete` and the peer, while an edit also carries
    // its new text.
    steps.push([type, body.op, body.text, peerId].filter(Boolean).join(' '));
    return 'sent';
  };
  app._forgetSending = async what => void steps.push(`forget ${Object.values(what)}`);
  app._oublierTravauxDeMessage = async msgId => void steps.push(`end files of ${msgId}`);
  group = app._ensureGroupChat({ groupId: 'g', members: [ANA, BEN] });
  // Starts as `queued`, which lets the deletion test see the state turn into `sent`.
  const message = (id: string, senderId: string, fields = {}) =>
    ({ id, chatId: group.id, senderId, ts: 1, kind: 'text', text: id, state: 'queued', ...fields }) as Message;
  const sondage = { question: 'Qui ?' };
  await db.putMany(STORES.MESSAGES, [message('m_ana', ANA, { sondage }), message('m_ben', BEN, { sondage })]);
});

/**
 * Reads the disk and not the loaded list, so a change that was only shown does not pass.
 */
const stored = async (id: string) => (await db.get(STORES.MESSAGES, id))!;
/**
 * `fields` is spread last, so a case can replace the chat id or any other part of the body.
 */
const about = (targetId: string, fields: object = {}) => ({ targetId, chatId: group.id, groupId: 'g', ...fields }) as any;

test('a reaction is added, then taken back, beside those of the others', async () => {
  await app.react(group.id, 'm_ben', '👍'); // not loaded: nothing to react to
  await app.openChat(group.id);
  // All three start without waiting for each other. Each must build on the reactions the one
  // before it left; if two read the same state, one would be lost. BEN stands before ANA because
  // users are appended in turn.
  await Promise.all([
    app._receiveReaction(BEN, about('m_ben', { emoji: '👍', op: 'add' })),
    app.react(group.id, 'm_ben', '👍'),
    app.react(group.id, 'm_ben', '🎉'),
  ]);
  expect((await stored('m_ben')).reactions).toEqual({ '👍': [BEN, ANA], '🎉': [ANA] });
  // The same call now takes back: `react` finds ANA in the list and turns the operation into
  // `remove`. An emoji that nobody holds any more loses its key, so 🎉 disappears entirely.
  for (const emoji of ['👍', '🎉']) await app.react(group.id, 'm_ben', emoji);
  expect((await stored('m_ben')).reactions).toEqual({ '👍': [BEN] });
  expect(steps).toEqual(['add', 'add', 'remove', 'remove'].map(op => `reaction ${op} ${BEN}`));
});

test('a reaction shows at once, however long the disk takes to note it for everyone', async () => {
  await app.openChat(group.id);
  const shown: Message['reactions'][] = [];
  app.addEventListener('message-update', ({ detail: { message } }) => shown.push(message.reactions));
  // This write never ends, and neither does `react`, which resolves only after it. Hence the call
  // below is not awaited, and the update must be announced while the write is still pending.
  const write = vi.spyOn(db, 'change').mockReturnValue(new Promise(() => {}));
  void app.react(group.id, 'm_ben', '👍');
  await eventually(() => expect(write).toHaveBeenCalled());
  write.mockRestore();
  expect(shown).toEqual([{ '👍': [ANA] }]);
});

test('what the user does to a message is done here however slow the line is; an album’s likes leave one by one, to several people at once', async () => {
  group.members.push(CLEO);
  await app.openChat(group.id);
  const leaving: string[] = [];
  app._emit = (to, type) => {
    leaving.push(`${type} ${to}`);
    // A line that never answers. The awaited calls below still return, since `changeForAll`
    // resolves once the change is applied here.
    return new Promise(() => {});
  };
  for (const id of ['m_ana', 'm_ben']) await app.react(group.id, id, '👍');
  await app.editMessage(group.id, 'm_ana', 'edited');
  expect(await stored('m_ana')).toMatchObject({ reactions: { '👍': [ANA] }, text: 'edited' });
  await app.deleteMessage(group.id, 'm_ana', true);
  expect(await stored('m_ana')).toMatchObject({ deleted: true });
  // Two reactions to two people would make four entries, but only the first message's two are
  // there: the second waits for the first to be told, which never ends. Edits wait for nothing
  // before them, and deletions queue under a key of their own.
  expect(leaving).toEqual(['reaction', 'edit', 'delete'].flatMap(type => [`${type} ${BEN}`, `${type} ${CLEO}`]));
});

test('what the user does to a message takes place nowhere when it can’t be written', async () => {
  const [message] = await app.openChat(group.id);
  // A copy, because a change to the loaded message itself would otherwise alter both sides of the
  // comparison.
  const before = structuredClone(message);
  const accept = refuseWrites(store => store === STORES.MESSAGES);
  for (const act of [
    () => app.react(group.id, 'm_ana', '👍'),
    () => app.editMessage(group.id, 'm_ana', 'edited'),
    () => app.deleteMessage(group.id, 'm_ana', true),
  ]) {
    await expect(act()).rejects.toThrow('refused');
  }
  accept();
  // Only writes to MESSAGES are refused, so a delivery note stored apart from the message would
  // get through and show here.
  const noted = (await db.getAll(STORES.KV)).filter(({ k }) => k.startsWith('livraison'));
  expect([message, steps, noted]).toEqual([before, [], []]);
});

test('a received reaction reaches a conversation that was never opened', async () => {
  // A single emoji of several code points, 7 UTF-16 units long, well within `EMOJI_MAX`.
  await app._receiveReaction(BEN, about('m_ana', { emoji: '👩🏽‍🎓', op: 'add' }));
  expect((await stored('m_ana')).reactions).toEqual({ '👩🏽‍🎓': [BEN] });
});

test.each([
  ['someone outside the conversation', CLEO, { emoji: '👍', op: 'add' }],
  ['another conversation', BEN, { emoji: '👍', op: 'add', chatId: `dm_${ANA}__${BEN}` }],
  ['who had not reacted', BEN, { emoji: '👍', op: 'remove' }],
  ['an unknown operation', BEN, { emoji: '👍', op: 'toggle' }],
  ['no emoji', BEN, { emoji: { a: 1 }, op: 'add' }],
  ['words that would stand under another one’s', BEN, { emoji: '❌ annulé par le professeur', op: 'add' }],
  ['letters that stand above an emoji', BEN, { emoji: '👍\u036b\u0364\u036c\u0369\u0364', op: 'add' }],
])('a received reaction changes nothing when it comes from %s', async (_what, from, fields) => {
  // With the direct chat in place, the case of the other conversation has to fail on the message's
  // own `chatId`, not for want of a chat.
  app._ensureDmChat(BEN);
  await app._receiveReaction(from, about('m_ana', fields));
  // Not even an empty `reactions` object may appear, which is why `withReaction` returns null when
  // nothing changes.
  expect(await stored('m_ana')).not.toHaveProperty('reactions');
});

test('a reaction that comes again after it was taken back stays away', async () => {
  const react = (op: string, sentAt: number) => app._receiveReaction(BEN, about('m_ana', { emoji: '👍', op, sentAt }));
  await react('add', 1000);
  await react('remove', 2000);
  // 1000 is below the 2000 already known and comes well within `CROSSING`, so `isLast` turns it
  // away; 3000 further down is later and counts.
  await react('add', 1000);
  expect((await stored('m_ana')).reactions).toEqual({});
  await react('add', 3000);
  expect((await stored('m_ana')).reactions).toEqual({ '👍': [BEN] });
});

test('one person hangs no more than twenty reactions on a message', async () => {
  const react = (emoji: string, op = 'add') => app._receiveReaction(BEN, about('m_ana', { emoji, op }));
  // The first 20 fit and the last 5 are refused. Taking back 😀, the first of them, leaves 19, so 👍
  // becomes the twentieth.
  for (let n = 0; n < 25; n++) await react(String.fromCodePoint(0x1f600 + n));
  await react('😀', 'remove');
  await react('👍');
  const { reactions } = await stored('m_ana');
  expect([Object.keys(reactions!).length, reactions!['👍']]).toEqual([20, [BEN]]);
});

test('an own text can be edited; nothing else can, and nothing is sent when nothing changes', async () => {
  expect(await app.editMessage(group.id, 'm_ana', 'mieux')).toBeNull();
  await app.openChat(group.id);
  expect(await app.editMessage(group.id, 'm_ben', 'mieux')).toBeNull();
  // Trailing blanks are cut before comparing: the first equals the held text, the second is empty.
  // Both hand back the message untouched.
  for (const same of ['m_ana \n', '  ']) expect(await app.editMessage(group.id, 'm_ana', same)).toMatchObject({ text: 'm_ana' });
  expect(steps).toEqual([]);
  await app.editMessage(group.id, 'm_ana', 'mieux ');
  expect([await stored('m_ana'), steps]).toEqual([
    expect.objectContaining({ text: 'mieux', editedAt: expect.any(Number) }),
    [`edit mieux ${BEN}`],
  ]);
});

test('an earlier edit that comes again does not undo the last', async () => {
  const receive = (text: string, sentAt: number) => app._receiveEdit(BEN, about('m_ben', { text, sentAt }));
  await receive('un', 10);
  await receive('deux', 20);
  // 10 is older than the `editedAt` of 20 that the second edit left, so it is dropped.
  await receive('un', 10);
  expect(await stored('m_ben')).toMatchObject({ text: 'deux', editedAt: 20 });
});

test('nobody changes unseen what others have read: an edit without a date shows, and a place that was sent once stays', async () => {
  const place = { ...(await stored('m_ben')), id: 'm_place', kind: 'position', position: { lat: 1, lon: 2 } } as Message;
  await db.put(STORES.MESSAGES, place);
  await app._receiveEdit(BEN, about('m_ben', { text: 'non', sentAt: 0 }));
  await app._receiveEdit(BEN, about('m_place', { position: { lat: 3, lon: 4 } }));
  // A precision of -4 allows a difference of under 5000 ms. The date 0 was replaced by the time of
  // receipt.
  expect([(await stored('m_ben')).editedAt, await stored('m_place')]).toEqual([expect.closeTo(Date.now(), -4), place]);
});

test('only a text gets other words: a report says what a status shows', async () => {
  const statut = { texte: 'Menace', couleur: 'bleu', duree: 3_600_000, expiresAt: Date.now() + 3_600_000 };
  const posted = { ...(await stored('m_ben')), id: 'm_statut', kind: 'statut', text: 'Menace', statut } as Message;
  await db.put(STORES.MESSAGES, posted);
  await app._receiveEdit(BEN, about('m_statut', { text: 'Bonjour' }));
  expect(await stored('m_statut')).toEqual(posted);
});

test('who was removed from a group changes nothing there any more, but still stops his share', async () => {
  const live = { id: 'l_1', until: Date.now() + 600_000, actif: true, maj: 1 };
  const here = { position: { lat: 1, lon: 2 }, live };
  await db.put(STORES.MESSAGES, { ...(await stored('m_ben')), id: 'm_live', kind: 'position', ...here } as Message);
  const there = { position: { lat: 3, lon: 4 }, live };
  // BEN is no longer a member from here on, so `mayWrite` refuses his words and his moves.
  app._applyGroupUpdate(group, { kind: 'group-update', action: 'update', groupId: 'g', members: [ANA] }, ANA);
  await app._receiveEdit(BEN, about('m_ben', { text: 'encore là' }));
  await app._receiveEdit(BEN, about('m_live', there));
  expect([(await stored('m_ben')).text, await stored('m_live')]).toEqual(['m_ben', expect.objectContaining(here)]);
  // A stop is handled before the membership and date checks, so it still gets through.
  await app._receiveEdit(BEN, about('m_live', { live: { ...live, actif: false } }));
  expect((await stored('m_live')).live).toMatchObject({ actif: false });
});

test('others can edit and delete only what they wrote, and a deletion is final', async () => {
  const before = await stored('m_ana');
  await app._receiveEdit(BEN, about('m_ana', { text: 'faux' }));
  await app._receiveDelete(BEN, about('m_ana'));
  expect([await stored('m_ana'), steps]).toEqual([before, []]);

  // The poll is not among the fields an edit reads, so it keeps its question, while text and
  // position both change.
  await app._receiveEdit(BEN, about('m_ben', { text: 'après', position: { lat: 1, lon: 2 }, sondage: { question: 'faux' } }));
  expect(await stored('m_ben')).toMatchObject({ text: 'après', position: { lat: 1, lon: 2 }, sondage: { question: 'Qui ?' } });
  await app._receiveDelete(BEN, about('m_ben'));
  await app._receiveEdit(BEN, about('m_ben', { text: 'revenu' }));
  expect(await stored('m_ben')).toMatchObject({ deleted: true, text: '', sondage: null, position: null });
  expect(steps).toEqual(['end files of m_ben']);
});

test('a deletion for everyone stops what still waits before anybody is told; one on this device tells nobody', async () => {
  await app.deleteMessage(group.id, 'm_ana', true);
  expect(await stored('m_ana')).toMatchObject({ deleted: true, text: '', sondage: null, state: 'sent' });
  // The order matters: if the peers were told first, the message could still leave after its own
  // deletion.
  expect(steps).toEqual(['end files of m_ana', 'forget m_ana', `delete ${BEN}`]);
  steps = [];
  await app.deleteMessage(group.id, 'm_ben');
  expect([(await stored('m_ben')).deleted, steps]).toEqual([true, ['end files of m_ben']]);
});

test('a message deleted on another device of the account is not sent from here', async () => {
  // ANA is the account itself, which is what makes `_receiveDelete` drop the pending sending; a
  // deletion by BEN does not.
  await app._receiveDelete(ANA, about('m_ana'));
  expect(steps.filter(step => step.startsWith('forget'))).toEqual(['forget m_ana']);
});

test('a message is forwarded as what it is, without its quote and thread', async () => {
  const direct = app._ensureDmChat(BEN);
  const posted: object[] = [];
  app._dispatchMessage = async (_chat, { kind, text, threadId, replyTo }) => void posted.push({ kind, text, threadId, replyTo });
  // Only the attachment `here` has its content on this device; any other id yields null, as for
  // `gone` below.
  app.getAttachmentBlob = async ({ attachment }) => (attachment?.id === 'here' ? new Blob(['a']) : null);
  app.sendAttachment = async (_chatId, _blob, meta) => void posted.push(meta!) as any;
  const forward = (fields: object) =>
    app.forwardMessage(direct.id, { kind: 'text', text: '', ...fields } as Message, { groupe: 'album' });

  await forward({ text: 'mot', threadId: 'm_root', replyTo: { id: 'm_root' } });
  await forward({ kind: 'contact', contact: { id: CLEO, name: 'Cléo', bio: '' } });
  await forward({ kind: 'voice', attachment: { id: 'here', name: 'v.webm', mime: 'audio/webm', duration: 3 } });
  // Blank text gives null and adds nothing to `posted`, which holds just the three entries before
  // it.
  expect(await forward({ text: '  ' })).toBeNull();
  expect(posted).toEqual([
    { kind: 'text', text: 'mot', threadId: null, replyTo: null },
    { kind: 'contact', text: '', threadId: null, replyTo: null },
    expect.objectContaining({ kind: 'voice', name: 'v.webm', mime: 'audio/webm', duration: 3, caption: '', groupe: 'album' }),
  ]);
  await expect(forward({ deleted: true })).rejects.toThrow('message supprimé');
  // Its text is empty and it has an attachment, so it can't go out as plain text and fails for
  // lack of a blob.
  const gone = { kind: 'image', attachment: { id: 'gone' } };
  await expect(forward(gone)).rejects.toThrow('pièce jointe indisponible sur cet appareil');
});
