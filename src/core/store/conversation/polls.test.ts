/*
 * Runs polls and availability requests on a device whose outgoing roads are replaced. What would
 * leave is gathered in `sent` by who gets it, and what others write comes in through `receive` and
 * `ballot`. Votes in a named poll go to everybody, whereas an anonymous ballot goes to the poll's
 * author alone, whose device counts it and publishes totals. Tests steer the sending through
 * `outcome` and `underWay`, and `start` has to wire a device before it is used, a reloaded one
 * included.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, CLEO, DAN, emptyDevice, reloadedDevice } from '../../../../tests/support/empty-device.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { totalsOf } from '../../coordination/sondage.ts';
import { db, STORES } from '../../transport/db.ts';
import { createEnvelope } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { EmitResult, Message, MessageBody } from '../types.ts';

/** A group of its own for each test: the device of the one before may still write its record. */
let groupId = 'g_0';
let GROUP: string;

let app: App;
/** What went to everybody, to one person, and to the account's other devices. */
let sent: { everyone: MessageBody[]; alone: [to: string, body: any][]; copies: any[] };
/**
 * What a send to one person comes to. With 'mailbox' or 'queued' a ballot stands; with 'blocked'
 * it is refused and the former choice returns.
 */
let outcome: EmitResult;
/** Called when totals leave; they are on their way until it resolves. */
let underWay: () => Promise<unknown>;

/**
 * Gives a device empty lists and the default behaviour. `outcome` and `underWay` are read at each
 * send, so a test can change them afterwards.
 */
function start(device: App): void {
  app = device;
  const own: typeof sent = { everyone: [], alone: [], copies: [] }; // what a former device still sends is none of it
  sent = own;
  outcome = 'mailbox';
  underWay = async () => {};
  app._dispatchMessage = async (_chat, _message, body) => {
    // Noted before the wait, so `everyone` also holds what is still on its way.
    own.everyone.push(body);
    await underWay();
  };
  app._emit = async (to, _type, body) => {
    own.alone.push([to, body]);
    return outcome;
  };
  app._diffuserVersMesAppareils = async (_type, body) => {
    own.copies.push(body);
    return 'mailbox';
  };
  app._sendReceipt = async () => {};
}

beforeEach(async () => {
  start(await emptyDevice());
  // Counts up from the former id: g_0 becomes g_1 for the first test, then g_2.
  groupId = `g_${Number(groupId.slice(2)) + 1}`;
  GROUP = `grp_${groupId}`;
  app._ensureGroupChat({ groupId, members: [ANA, BEN, CLEO, DAN] });
  await app.openChat(GROUP);
});

const envelope = (from: string) => createEnvelope({ from, to: ANA, type: 'message', body: { iv: '', ct: '' } });
/**
 * `body` is spread last, so a test can set its own `groupId` or `sentAt`.
 */
const receive = (from: string, body: object) =>
  app._receiveMessage(from, { groupId, sentAt: Date.now(), ...body } as MessageBody, envelope(from));
const ballot = (from: string, sondageId: string, ...choix: string[]) => receive(from, { kind: 'vote-prive', sondageId, choix });

/**
 * The three options are addressed as o1, o2 and o3 below, in this order; o4 and o9 do not exist.
 */
const anonymous = { question: 'Qui ?', options: ['A', 'B', 'C'] as never, multiple: false, anonyme: true };
/**
 * A poll that BEN has written, so this device is only a voter in it.
 */
const received = async (msgId = 'm_ben', fields = {}) => {
  await receive(BEN, { kind: 'sondage', msgId, text: 'Qui ?', sondage: { ...anonymous, ...fields } });
  return msgId;
};
/**
 * Puts totals into one line: '1 2 1 of 4, closed' means one, two and one votes for the options,
 * four in total, and no more to come.
 */
const totals = ({ id }: { id: string }) => {
  const { total, clos, comptes } = totalsOf(app.messagesOf(GROUP), app.messagesOf(GROUP).find(message => message.id === id)!);
  return `${Object.values(comptes).join(' ')} of ${total}${clos ? ', closed' : ''}`;
};

test('a poll made here closes by its author alone, and a ballot is dated after the one it replaces', async () => {
  // The closing time that is passed in does not survive: the poll made here carries null.
  const poll = await app.sendSondage(GROUP, { ...anonymous, anonyme: false, closesAt: 5 } as never);
  expect(poll).toMatchObject({ text: 'Qui ?', sondage: { closesAt: null } });
  const ahead = Date.now() + 3_600_000;
  const vote = { sondageId: poll.id, choix: ['o1'] };
  // The user's own phone voted with a date one hour ahead. The ballot cast here must be dated
  // `ahead + 1`, or the older choice would win.
  await receive(ANA, { kind: 'vote', msgId: 'm_phone', sondageId: poll.id, vote, sentAt: ahead });
  expect(await app.voterSondage(GROUP, poll.id, ['o2'])).toMatchObject({ kind: 'vote', ts: ahead + 1, text: 'Qui ?' });
  await app.cloturerSondage(GROUP, poll.id);
  // Closing twice sends a single 'sondage-clos'.
  await app.cloturerSondage(GROUP, poll.id);
  expect(sent.everyone.map(({ kind }) => kind)).toEqual(['sondage', 'vote', 'sondage-clos']);
});

// '__proto__' exists on ordinary objects, so looking up a poll by id must not mistake it for one.
// A `closesAt` of 5 lies just after the start of 1970 and is long past.
test.each<[string, () => Promise<unknown>, string]>([
  ['an unknown poll', () => app.voterSondage(GROUP, '__proto__', ['o1']), 'sondage_introuvable'],
  ['an option that the poll lacks', async () => app.voterSondage(GROUP, await received(), ['o1', 'o4']), 'vote_invalide'],
  ['no usable option', async () => app.voterSondage(GROUP, await received(), ['é']), 'vote_invalide'],
  [
    'a poll whose time has passed',
    async () => app.voterSondage(GROUP, await received('m_1', { closesAt: 5 }), ['o1']),
    'sondage_clos',
  ],
  ['the poll of somebody else', async () => app.cloturerSondage(GROUP, await received()), 'droit_insuffisant'],
])('refused, and nothing leaves: %s', async (_what, act, code) => {
  await expect(act()).rejects.toMatchObject({ code });
  expect([sent.everyone, sent.alone]).toEqual([[], []]);
});

test('only the author gets the ballot of an anonymous poll; one that never left is not shown as cast', async () => {
  // 'constructor' is an inherited property of ordinary objects as well. As a poll id it must lead
  // to the stored choice and to nothing else.
  const id = await received('constructor');
  const choice = () => app.chats.get(GROUP)!.votesPrives?.[id];
  expect(await app.voterSondage(GROUP, id, ['o1'])).toEqual({ id: `prive:${id}`, state: 'mailbox' });
  expect(sent.alone).toEqual([[BEN, expect.objectContaining({ kind: 'vote-prive', sondageId: id, choix: ['o1'], groupId })]]);
  // The one message is the poll itself: a private ballot adds none to the conversation.
  expect([sent.everyone, app.messagesOf(GROUP).length]).toEqual([[], 1]);
  outcome = 'blocked';
  // Not awaited, so that the choice can be read while the send is under way. Once it is blocked,
  // o1 must be back both in memory and in the database.
  const lost = app.voterSondage(GROUP, id, ['o2']);
  expect(choice()).toEqual(['o2']); // at once
  await expect(lost).rejects.toMatchObject({ code: 'vote_invalide' });
  expect([choice(), (await db.get(STORES.CHATS, GROUP))!.votesPrives?.[id]]).toEqual([['o1'], ['o1']]);
  // A later press holds
  const first = app.voterSondage(GROUP, id, ['o2']).catch(() => {});
  outcome = 'queued';
  // Both presses run at once. Whatever becomes of the first, it may neither leave o2 nor put o1
  // back over o3.
  await Promise.all([app.voterSondage(GROUP, id, ['o3']), first]);
  expect(choice()).toEqual(['o3']);
});

test.each([
  ['a signed group', { state: {} as never }],
  ['a group without a signed state', { formerMembers: [BEN] }],
])('in %s, nobody who has been removed learns who votes what', async (_what, change) => {
  const id = await received();
  const chat = app.chats.get(GROUP)!;
  // BEN, the author, is missing from the members in both rows; the second also lists him as a
  // former member.
  Object.assign(chat, { members: [ANA, CLEO, DAN], ...change });
  await expect(app.voterSondage(GROUP, id, ['o1'])).rejects.toMatchObject({ code: 'sondage_clos' });
  // The refusal comes before the choice is marked, so nothing is shown as cast either.
  expect([sent.alone, chat.votesPrives]).toEqual([[], undefined]);
  Object.assign(chat, { members: [ANA, BEN], formerMembers: [] }); // let in again
  await app.voterSondage(GROUP, id, ['o1']);
  expect(sent.alone.map(([to]) => to)).toEqual([BEN]);
});

test('totals leave one publication at a time, with all ballots that came meanwhile, and final ones stay final', async () => {
  const poll = await app.sendSondage(GROUP, anonymous);
  let arrive = () => {};
  // Holds a publication until `arrive` is called, which leaves time for ballots to come in behind
  // it.
  underWay = () => new Promise<void>(resolve => (arrive = resolve));
  await ballot(BEN, poll.id, 'o1');
  // The first totals already show here although their dispatch has not ended.
  await eventually(() => expect(totals(poll)).toBe('1 0 0 of 1'));
  await ballot(CLEO, poll.id, 'o1');
  await ballot(DAN, poll.id, 'o2');
  // BEN moves from o1 to o3, and DAN's o9 below is no option and changes nothing. With CLEO on o1
  // and DAN on o2 that makes 1 1 1 of 3, which may not show before the held publication is
  // through.
  await ballot(BEN, poll.id, 'o3');
  await ballot(DAN, poll.id, 'o9');
  expect(totals(poll)).toBe('1 0 0 of 1');
  // Lifted before `arrive`, or the next publication would hang in the same way.
  underWay = async () => {};
  arrive();
  await eventually(() => expect(totals(poll)).toBe('1 1 1 of 3'));
  await app.voterSondage(GROUP, poll.id, ['o2']);
  await app.cloturerSondage(GROUP, poll.id);
  expect(totals(poll)).toBe('1 2 1 of 4, closed');
  await ballot(CLEO, poll.id, 'o2');
  await app.cloturerSondage(GROUP, poll.id);
  const published = sent.everyone.filter(({ kind }) => kind === 'sondage-agregat');
  // BEN's ballot alone, then the three together, then the author's own vote, then the closing.
  // CLEO's late change and the second closing publish nothing.
  expect(published.map(({ agregat }) => agregat!.total)).toEqual([1, 3, 4, 4]);
});

test('the author’s own ballot reaches the other devices of the account, where it counts and is marked', async () => {
  const poll = await app.sendSondage(GROUP, anonymous);
  await app.voterSondage(GROUP, poll.id, ['o1']);
  expect(sent.copies).toEqual([expect.objectContaining({ kind: 'vote-prive', chatId: GROUP, choix: ['o1'] })]);
  // The same ballot comes back from another device with o2. It replaces o1 both as the mark and in
  // the count, so the author still has one vote.
  await receive(ANA, { ...sent.copies[0], choix: ['o2'] });
  const { votesPrives, ballotsPrives } = app.chats.get(GROUP)!;
  expect([votesPrives?.[poll.id], ballotsPrives?.[poll.id]]).toEqual([['o2'], { [ANA]: ['o2'] }]);
  // A voter's copy marks the choice and is no ballot here
  await ballot(ANA, await received(), 'o3');
  expect([app.chats.get(GROUP)!.votesPrives?.m_ben, app.chats.get(GROUP)!.ballotsPrives?.m_ben]).toEqual([['o3'], undefined]);
});

test('a device that has only some of the ballots publishes no fewer votes than are known', async () => {
  const poll = await app.sendSondage(GROUP, anonymous);
  // Another device of the author has already counted two votes for o1.
  const agregat = { comptes: { o1: 2, o2: 0, o3: 0 }, total: 2, clos: false, anonyme: true };
  await receive(ANA, { kind: 'sondage-agregat', msgId: 'm_phone', sondageId: poll.id, agregat });
  await ballot(BEN, poll.id, 'o1');
  // This device knows one ballot, fewer than the two published, so it publishes nothing. Closing
  // must still happen, and it keeps the higher count.
  expect(await app._publierAgregatSondage(app.chats.get(GROUP)!, poll)).toBeNull();
  await app.cloturerSondage(GROUP, poll.id);
  expect(totals(poll)).toBe('2 0 0 of 2, closed');
});

test('of a poll that is deleted while a ballot is counted no totals leave, and nothing fails', async () => {
  const poll = await app.sendSondage(GROUP, anonymous);
  const chat = app.chats.get(GROUP)!;
  // Written straight into the record, so that no received ballot starts a publication of its own.
  chat.ballotsPrives = { [poll.id]: { [BEN]: ['o1'] } };
  await app._publierAgregatSondage(chat, poll);
  const publishing = app._publierAgregatSondage(chat, poll); // it rests first
  // Falls into the rest before the second publication, which has to notice that its poll is gone.
  await app.deleteMessage(GROUP, poll.id, true);
  expect(await publishing).toBeNull();
});

test('totals that someone else claims, dated far ahead, do not date the author’s', async () => {
  const poll = await app.sendSondage(GROUP, anonymous);
  // BEN did not write this poll. Were his totals taken for the author's, the next ones would be
  // dated after `ahead` and show nine votes.
  const ahead = Date.now() + 3_600_000;
  const agregat = { comptes: { o1: 9 }, total: 9, clos: true };
  await receive(BEN, { kind: 'sondage-agregat', msgId: 'm_ben', sentAt: ahead, sondageId: poll.id, agregat });
  const published = await app._publierAgregatSondage(app.chats.get(GROUP)!, poll, { clos: true });
  expect(published!.ts).toBeLessThan(ahead);
  expect(totals(poll)).toBe('0 0 0 of 0, closed');
});

test('a ballot for last week’s poll counts although the poll is no longer loaded, unless that is closed', async () => {
  const open = await app.sendSondage(GROUP, anonymous);
  const closed = await app.sendSondage(GROUP, anonymous);
  await app.cloturerSondage(GROUP, closed.id);
  // The final totals and the chat record must be out before the device is replaced, since the new
  // one knows only what has been stored.
  await eventually(() => expect(sent.everyone.some(({ agregat, sondageId }) => agregat && sondageId === closed.id)).toBe(true));
  await eventually(async () => expect(await db.get(STORES.CHATS, GROUP)).toBeDefined());
  // Plain messages, all dated after both polls. 400 of them push the polls out of what is loaded
  // at the start.
  const later = (n: number): Message => ({ ...open, id: `m_${n}`, kind: 'text', sondage: null, ts: Date.now() + 10 + n });
  await db.putMany(
    STORES.MESSAGES,
    Array.from({ length: 400 }, (_, n) => later(n)),
  );
  // Also empties `sent`, so the last check sees only what the reloaded device publishes: totals
  // for the open poll, none for the closed one.
  start(reloadedDevice());
  await app._loadChats();
  await ballot(BEN, open.id, 'o1');
  await ballot(BEN, closed.id, 'o1');
  const { ballotsPrives } = app.chats.get(GROUP)!;
  expect([ballotsPrives?.[open.id], ballotsPrives?.[closed.id]]).toEqual([{ [BEN]: ['o1'] }, undefined]);
  await eventually(() => expect(sent.everyone.map(({ sondageId }) => sondageId)).toEqual([open.id]));
});

test('a ballot brings no deleted conversation back, and one for a poll of another conversation counts nowhere', async () => {
  // This device has no conversation for g_200, and the keys below show that the ballot creates
  // none.
  await receive(BEN, { kind: 'vote-prive', groupId: 'g_200', sondageId: 'm_1', choix: ['o1'] });
  const { id: other } = app._ensureGroupChat({ groupId: 'g_300', members: [ANA, BEN] });
  const poll = await app.sendSondage(other, anonymous);
  // `ballot` names the test's own group while the poll stands in `other`, so it must count in
  // neither.
  await ballot(BEN, poll.id, 'o1');
  expect([[...app.chats.keys()], app.chats.get(GROUP)!.ballotsPrives, app.chats.get(other)!.ballotsPrives]).toEqual([
    [GROUP, other],
    undefined,
    undefined,
  ]);
});

test('answers that come before their question are kept, and read with it', async () => {
  await receive(CLEO, { kind: 'disponibilite-reponse', msgId: 'm_2', disponibiliteId: 'm_1', creneaux: ['c2'] });
  await receive(BEN, { kind: 'sondage-agregat', msgId: 'm_3', sondageId: 'm_ben', agregat: { comptes: { o1: 1 }, total: 1 } });
  expect(app.messagesOf(GROUP)[0]!.creneaux).toEqual(['c2']);
  // The totals arrived before the poll and name only o1. Once the poll is here they are read with
  // it, and the options they leave out show as 0.
  expect(totals({ id: await received() })).toBe('1 0 0 of 1');
});

test('availability is said once', async () => {
  const creneaux = [{ quand: 5 }, { quand: 9 }] as never;
  const { id } = await app.sendDisponibilite(GROUP, { titre: 'Réunion', creneaux });
  // Two slots give c1 and c2, so c3 is refused. The refusal does not use up the one answer.
  await expect(app.repondreDisponibilite(GROUP, id, ['c3'])).rejects.toMatchObject({ code: 'creneaux_invalides' });
  // Started together, without waiting for the first to be stored. An empty choice is an answer
  // too, so the second call is refused.
  const answers = await Promise.allSettled([
    app.repondreDisponibilite(GROUP, id, []),
    app.repondreDisponibilite(GROUP, id, ['c1']),
  ]);
  expect(answers).toMatchObject([{ value: { creneaux: [], text: 'Réunion' } }, { reason: { code: 'dispo_deja_repondu' } }]);
});
