/*
 * Exercises the sending of texts and contact cards and the slow mode of groups on a fresh device
 * whose database works but whose dispatch is replaced. Each test can therefore compare three
 * things: the message returned, the row stored, and the body that would have gone out, which the
 * replacement collects in `sent`. Refusals are expected before anything is stored, so a rejected
 * call must leave both the table and `sent` empty.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import type { App } from '../store.ts';
import type { Chat, Contact, Message } from '../types.ts';

let app: App;
let sent: object[];
let direct: Chat;
let group: Chat;

beforeEach(async () => {
  app = await emptyDevice();
  // The name serves the mention tests, `added` lets `sendContact` accept this person, and a bio of
  // 300 characters makes the cut to 200 visible.
  app.contacts.set(CLEO, { id: CLEO, name: 'Zed', bio: 'b'.repeat(300), added: true, signPub: {} } as Contact);
  sent = [];
  // Must be in place before the first send, because `post` calls it right after storing.
  app._dispatchMessage = async (_chat, _message, body) => void sent.push(body);
  direct = app._ensureDmChat(BEN);
  group = app._ensureGroupChat({ groupId: 'g', members: [ANA, BEN, CLEO] });
});

// Runs even when a test fails halfway, so a frozen clock never reaches the next one.
afterEach(() => {
  vi.useRealTimers();
});

test('a text keeps what stands before it and loses what trails; white space alone is nothing', async () => {
  const message = await app.sendText(direct.id, '  salut @zed! \n\n');
  expect(await db.get(STORES.MESSAGES, message!.id)).toMatchObject({ text: '  salut @zed!', state: 'sending', outgoing: true });
  expect(sent).toEqual([{ kind: 'text', text: '  salut @zed!', replyTo: null, msgId: message!.id }]);
  // Emptiness is tested before the conversation is looked up; in the other order this unknown id
  // would throw instead of giving null.
  expect(await app.sendText('nowhere', ' \n\t')).toBeNull();
  expect(app.messagesOf(direct.id)).toEqual([message]);
});

test('in a group a text carries whom it cites, what it quotes and the root of its thread', async () => {
  const root = (await app.sendText(group.id, 'racine'))!;
  const answer = (await app.sendText(group.id, 'réponse', { threadId: root.id }))!;
  const quote = { id: root.id, text: 'racine', senderId: ANA };
  const replyTo = { ...quote, reactions: {} };
  // Names the answer, not the root, as thread: the body must still carry the root's id.
  await app.sendText(group.id, 'oui @zed!', { threadId: answer.id, replyTo });
  expect(sent.at(-1)).toMatchObject({ threadId: root.id, mentions: [{ id: CLEO, nom: 'Zed' }] });
  // `toMatchObject` would tolerate an extra `reactions` field, so the quote is compared as a whole
  // here.
  expect(sent.at(-1)).toHaveProperty('replyTo', quote);
});

test.each<[string, () => Promise<unknown>, object]>([
  ['an unknown conversation', () => app.sendText('nowhere', 'a'), { message: 'conversation inconnue' }],
  ['a note as a thread', () => app.sendText(group.id, 'a', { threadId: 'sys_abcdef' }), { code: 'fil_invalide' }],
  ['a thread that is not loaded', () => app.sendText(group.id, 'a', { threadId: 'm_abcdef' }), { code: 'fil_introuvable' }],
  ['someone who is no contact yet', () => app.sendContact(direct.id, BEN), { message: 'contact inconnu' }],
  ['a card without a person', () => app._envoyerFiche(direct.id, { id: 'zed' }), { message: 'fiche de contact invalide' }],
])('nothing is stored or sent for %s', async (_what, send, error) => {
  await expect(send()).rejects.toMatchObject(error);
  expect([sent, await db.count(STORES.MESSAGES)]).toEqual([[], 0]);
});

test('slow mode holds texts back, but neither contact cards nor admins', async () => {
  // Only the date stands still, which makes the waits exact; real timers go on running for
  // whatever awaits them.
  vi.useFakeTimers({ toFake: ['Date'] });
  // The sender must be neither owner nor admin, since both are exempt; a moderator still waits.
  const state = { owner: BEN, roles: { [ANA]: 'moderator' } };
  Object.assign(group, { state, permissions: { slowModeSeconds: 30 } });
  await app.sendText(group.id, 'un');
  await expect(app.sendText(group.id, 'deux')).rejects.toMatchObject({ code: 'slow_mode', message: 'mode_lent', retryAfter: 30 });
  const { contact } = await app.sendContact(group.id, CLEO);
  expect(contact).toEqual({ id: CLEO, name: 'Zed', bio: 'b'.repeat(200) });
  expect(sent.at(-1)).toEqual({ kind: 'contact', text: '', contact, msgId: expect.stringMatching(/^m_[a-z0-9]{16}$/) });

  // Replaces the whole history by one own message of the given age. With a pause of 30 s, an age
  // of 29,001 ms leaves 999 ms, rounded up to 1; a date 9,000 s ahead would give 9,030 if it were
  // not skipped.
  const wait = (ago: number) => {
    app.messages.set(group.id, [{ senderId: ANA, kind: 'text', ts: Date.now() - ago } as Message]);
    return app.secondesAvantEnvoi(group.id);
  };
  // The last one may be a hand-in by the user's phone, whose clock is hours ahead
  expect([wait(29_001), wait(30_000), wait(-9e6)]).toEqual([1, 0, 0]);
  // The group holds this same object, so the change takes effect at once; otherwise an age of 0
  // would give 30.
  state.owner = ANA;
  expect(wait(0)).toBe(0);
});

test.each(['vote', 'call'] as const)('the slow mode counts no %s as a message', async kind => {
  Object.assign(group, { state: { owner: BEN, roles: {} }, permissions: { slowModeSeconds: 30 } });
  app.messages.set(group.id, [{ id: 'm_1', senderId: ANA, kind, ts: Date.now() } as Message]);
  expect(app.secondesAvantEnvoi(group.id)).toBe(0);
});
