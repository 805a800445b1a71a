/*
 * Checks by which road a file leaves: inside its message, over direct links, or through the
 * server's deposit. Before each test the app's ways out are replaced by stubs that note in `roads`
 * and `bodies` what would have left, while files and messages still go through the database. A
 * test steers the choice with `linked`, the contacts or `forcerDepot`, then compares what was
 * noted.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, CLEO, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { db, STORES } from '../../transport/db.ts';
import { INLINE_ATTACHMENT_MAX, MAX_FILE_SIZE } from '../../transport/protocol.ts';
import type { PeerManager } from '../../transport/rtc.ts';
import type { App } from '../store.ts';
import type { Attachment, Chat, Contact, Message } from '../types.ts';
import { sendStoredFile } from './attachments.ts';

const chat = { id: 'grp_1', type: 'group', members: [ANA, BEN, CLEO], unread: 0 } as unknown as Chat;

let app: App;
let linked: string[];
let roads: string[];
let bodies: { attachment?: Attachment }[];

/** A device that notes by which road each file would leave. */
beforeEach(async () => {
  app = await emptyDevice();
  app.chats.set(chat.id, chat);
  linked = [BEN, CLEO];
  roads = [];
  bodies = [];
  // `bulkConnected` says yes to everyone, so `linked` alone decides who can take a file directly.
  // It is read at each call, which lets a test replace the list later.
  app.peers = { bulkConnected: () => true, isProven: (id: string) => linked.includes(id) } as unknown as PeerManager;
  app._verifierModeLent = () => {};
  app._dispatchMessage = async (_chat, _message, body) => void bodies.push(body);
  // `push` returns the new length, which is above 0, so each direct send counts as successful.
  app._sendBlobToPeer = async peerId => roads.push(peerId) > 0;
  app._deposerPieceJointe = async (_chat, message) => {
    roads.push('deposit');
    return message;
  };
});

const file = (size: number) => new Blob([new Uint8Array(size)]);

// The size is looked at first, so `forcerDepot` changes nothing for a file that fits in the
// message. Above that, one recipient without a proven link is enough to send the file to the
// deposit for all.
test.each([
  { what: 'an empty file', size: 0, road: [] },
  { what: 'the largest inline file', size: INLINE_ATTACHMENT_MAX, forcerDepot: true, road: [] },
  { what: 'a byte more with all linked', size: INLINE_ATTACHMENT_MAX + 1, road: [BEN, CLEO] },
  { what: 'a byte more with one who is not', size: INLINE_ATTACHMENT_MAX + 1, links: [BEN], road: ['deposit'] },
  { what: 'a byte more that must be deposited', size: INLINE_ATTACHMENT_MAX + 1, forcerDepot: true, road: ['deposit'] },
])('the road of $what', async ({ size, forcerDepot, links, road }) => {
  linked = links ?? linked;
  const message = await app.sendAttachment(chat.id, file(size), { forcerDepot });
  expect(roads).toEqual(road);
  expect((await app.getAttachmentBlob(message))!.size).toBe(size);
  expect((await db.get(STORES.MESSAGES, message.id))!.attachment).toEqual(message.attachment);
  const inline = size <= INLINE_ATTACHMENT_MAX;
  if (inline) expect(atob(bodies[0]!.attachment!.data!).length).toBe(size);
  else if (road[0] === BEN) expect(bodies[0]!.attachment).toMatchObject({ inline: false, pending: true });
  // These fields belong to the copy that the others get. If the record kept here took `data` too,
  // the bytes would be stored a second time beside the file.
  for (const field of ['data', 'inline', 'pending']) expect(message.attachment).not.toHaveProperty(field);
});

test('a file that nobody could fetch is refused before anything is stored', async () => {
  // The size is checked before any byte is read, so a plain object can stand for a file this
  // large.
  const large = { size: MAX_FILE_SIZE + 1, type: 'video/mp4' } as Blob;
  await expect(app.sendAttachment(chat.id, large)).rejects.toThrow('fichier trop volumineux');
  expect([await db.count(STORES.FILES), await db.count(STORES.MESSAGES)]).toEqual([0, 0]);
});

test('a file never goes to someone whose new key the user has not accepted', async () => {
  // Ben's link still counts as proven, so the direct road is chosen; `dispatch` then leaves him
  // out of the recipients because of `keyChange`.
  app.contacts.set(BEN, { id: BEN, keyChange: {} } as Contact);
  await app.sendAttachment(chat.id, file(INLINE_ATTACHMENT_MAX + 1));
  expect(roads).toEqual([CLEO]);
});

test('a failed file is read again from the device, and fails again when it is gone', async () => {
  const message = await app.sendAttachment(chat.id, file(3), { caption: 'plan' });
  await sendStoredFile(app, chat, message);
  // The body is built anew from the stored bytes and keeps the same message id, so both sendings
  // are equal.
  expect(bodies[1]).toEqual(bodies[0]);
  await db.deleteFile(message.attachment!.id);
  await sendStoredFile(app, chat, message);
  // No third body leaves: without the file the sending throws before it is dispatched, and the
  // message is marked instead.
  expect([bodies.length, message.state]).toEqual([2, 'failed']);
});

test('the newest photos of all conversations', async () => {
  const photo = (n: number, fields = {}) => ({ id: `m_${n}`, chatId: `c_${n % 2}`, ts: n, kind: 'image', ...fields }) as Message;
  const here = { attachment: { id: 'att' } };
  await db.putMany(STORES.MESSAGES, [
    photo(1, here),
    photo(2, here),
    photo(3, { attachment: { id: 'att', pending: true } }),
    photo(4, { ...here, deleted: true }),
    photo(5, { ...here, kind: 'file' }),
    photo(6, here),
    photo(7, here),
  ]);
  // The scan covers the six newest, 7 to 2, so photo 1 is not reached. Of these 5 is a file, 4 is
  // deleted and 3 is pending, which leaves 7, 6 and 2 to count; the limit keeps the first two.
  const { total, photos } = await app.recentPhotos(2, 6);
  expect([total, photos.map(({ id }) => id)]).toEqual([3, ['m_7', 'm_6']]);
});

test.each<[string, Partial<Contact> | null]>([
  ['blocked', { added: true, blocked: true }],
  ['removed, and not told yet', { added: false, ended: { who: BEN } }],
  ['removed', null],
])('a file stops where its person is %s on the way', async (_, then) => {
  app.contacts.set(BEN, { id: BEN, added: true } as Contact);
  const direct = app._ensureDmChat(BEN);
  // Keeps the resolver of the stubbed send, so that the transfer ends only after the contact has
  // changed.
  let end = (_isThere: boolean) => {};
  app._sendBlobToPeer = () => new Promise(resolve => (end = resolve));
  await app.sendAttachment(direct.id, file(INLINE_ATTACHMENT_MAX + 1));
  if (then) Object.assign(app.contacts.get(BEN)!, then);
  else {
    app.contacts.delete(BEN);
    await db.kvSet('contactsQuittes', [{ who: BEN, sentAt: Date.now() }]);
  }
  end(false); // as his link does
  // The list is emptied once the sending is over, so `roads` is read after any deposit would have
  // been noted. Without the check on the contact, a failed link would lead to one.
  await expect.poll(() => db.kvGet('envoisDirects')).toEqual([]);
  expect(roads).toEqual([]);
});
