/*
 * Checks how a group's name, members, admins and photo change through the user's own calls and
 * through `group-update` bodies from others. The first tests, and some between the later ones,
 * drive one device: `app` gets bodies through `receive`, and what it would send is caught in
 * `sent`; both are rebuilt before each test. The others take several devices from `Village.of`,
 * change the group on some of them, often while one is away, and compare the lists that each ends
 * up with. There the order of steps is the subject: `village.quiet()` lets a change arrive before
 * the next, and leaving it out makes two changes cross.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ANA, BEN, CLEO, DAN, EVE, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { eventually } from '../../../../tests/support/eventually.ts';
import { groupOn, hideFrom, idOf, ids, Village } from '../../../../tests/support/village.ts';
import { newGroupId } from '../../groups/names.ts';
import { chatIdForGroup, type Envelope } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { Chat, Contact, GroupUpdateBody } from '../types.ts';

const PHOTO = 'data:image/png;base64,AA==';
/**
 * Key under which the group with the `groupId` `g_1` stands in `app.chats`. Updates name the group
 * by the short id, while the assertions and the calls of the user take this one.
 */
const GROUP = 'grp_g_1';

let app: App;
let sent: [string, GroupUpdateBody][];

// A new device for each test, so no group, note or date is carried over. Ben is the one contact
// entered here; the notes expected below about CLEO and DAN show their ids in place of a name.
beforeEach(async () => {
  app = await emptyDevice();
  app.contacts.set(BEN, { id: BEN, name: 'Ben' } as Contact);
  sent = [];
  // Stands in for sending: it answers `'sent'` whatever the type, so the calls under test go on as
  // after a delivery, and it records group updates alone. The body is copied at once, since a
  // later change to the same object would otherwise alter what a test compares.
  app._emit = async (peerId, type, body) => {
    if (type !== 'group-update') return 'sent';
    sent.push([peerId, structuredClone(body) as GroupUpdateBody]);
    return 'sent';
  };
});

/**
 * Sorted, so that a test states which notes exist without depending on the order in which one
 * update wrote them.
 */
const notes = async (chatId: string) => (await app.openChat(chatId)).map(({ text }) => text).sort();
/**
 * The given fields are spread last and so replace the defaults: a test can pass another `action`
 * or even another `groupId`, and a field it does not name stays absent from the body, which is not
 * the same as `null`.
 */
const receive = (from: string, fields: Partial<GroupUpdateBody>) =>
  app._receiveGroupUpdate(from, { kind: 'group-update', action: 'update', groupId: 'g_1', ...fields });

test('a group is created, renamed, enlarged and left, and its members are told each time', async () => {
  // Ana is the user of this device. She is put first without being asked for, and the doubled BEN
  // counts once, hence `[ANA, BEN]`.
  const chat = app.createGroupChat({ memberIds: [BEN, ANA, BEN] });
  expect(chat).toMatchObject({ name: 'Nouveau groupe', members: [ANA, BEN], admins: [ANA], owner: ANA, avatar: null });
  // A name of blanks is refused silently: no update for it appears in `sent`, and no note.
  await app.renameGroup(chat.id, '   ');
  // The blank is removed before the name is cut: of 131 characters 130 remain, then 120. Cutting
  // first would leave 119, and the expected length below would not hold.
  await app.renameGroup(chat.id, ` ${'x'.repeat(130)}`);
  // BEN is in the group already, so CLEO alone is new: the members go from two to three, and one
  // note of an arrival is written.
  await app.addGroupMembersLegacy(chat, [CLEO, BEN]);
  await app.setGroupAvatar(chat.id, PHOTO);
  await app.removeGroupMember(chat.id, CLEO);
  // One row for each body sent, in the order of the calls. The 14 is the length of `Nouveau
  // groupe`. CLEO gets the update that lets her in and the photo, but the last row, with two
  // members again, goes to BEN only: whoever is removed is not told by it.
  expect(sent.map(([id, { action, name, members, avatar }]) => [id, action, name!.length, members!.length, avatar])).toEqual([
    [BEN, 'create', 14, 2, null],
    [BEN, 'update', 120, 2, null],
    [BEN, 'update', 120, 3, null],
    [CLEO, 'update', 120, 3, null],
    [BEN, 'update', 120, 3, PHOTO],
    [CLEO, 'update', 120, 3, PHOTO],
    [BEN, 'update', 120, 2, PHOTO],
  ]);
  expect(await notes(chat.id)).toEqual([
    `Ana a renommé le groupe en « ${'x'.repeat(120)} »`,
    `${CLEO} a quitté le groupe`,
    `${CLEO} a rejoint le groupe`,
  ]);

  // Emptied so that `sent[0]` below is the departure and not the `create` from above.
  sent = [];
  const heard = vi.fn();
  app.addEventListener('chats', event => heard(event.detail));
  await app.leaveGroup(chat.id);
  // The body of a departure already lists the members without the one who goes, and it leaves the
  // photo out altogether, as nobody needs it again for that.
  expect(sent).toEqual([[BEN, expect.objectContaining({ action: 'member-left', who: ANA, members: [BEN] })]]);
  expect(sent[0]![1]).not.toHaveProperty('avatar');
  expect(heard).toHaveBeenLastCalledWith({ chatId: chat.id, supprime: true });
  expect(app.chats.has(chat.id)).toBe(false);
});

// The rows also fix the order of the checks: an unknown group comes first, then the photo, then
// the right to set it. The photo of 200,001 characters gives `avatar_invalide` although Ana is no
// admin at that point either.
test('the photo is for those who lead the group', async () => {
  const chat = app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN], admins: [BEN] });
  for (const [id, photo, code] of [
    ['grp_none', null, 'groupe_introuvable'],
    [GROUP, 'x'.repeat(200_001), 'avatar_invalide'],
    [GROUP, PHOTO, 'droit_insuffisant'],
  ] as const) {
    await expect(app.setGroupAvatar(id, photo)).rejects.toMatchObject({ code, message: code });
  }
  // `_ensureGroupChat` hands out the stored object itself, so adding Ana to its `admins` is enough
  // for the next call to let her through.
  chat.admins!.push(ANA);
  expect(await app.setGroupAvatar(GROUP, PHOTO)).toBe(true);
});

test('an update of a member is applied with one note for each change', async () => {
  // A `create` fills in the whole group at once and leaves no notes, as nobody in it has come or
  // gone yet.
  await receive(BEN, { action: 'create', name: 'Révisions', members: [ANA, BEN, CLEO], admins: [BEN], avatar: PHOTO });
  expect(app.chats.get(GROUP)).toMatchObject({ name: 'Révisions', members: [ANA, BEN, CLEO], admins: [BEN], avatar: PHOTO });
  expect(await notes(GROUP)).toEqual([]);

  // Two other spellings of DAN's id and two values that are no ids. The first two fall together
  // with DAN, the others are dropped, so seven entries in the list give three members.
  const spellings = [DAN.toUpperCase(), DAN.replaceAll('-', ' '), 7, 'nobody'] as string[];
  await receive(BEN, { members: [ANA, BEN, DAN, ...spellings], admins: [BEN, DAN] });
  expect(app.chats.get(GROUP)).toMatchObject({ members: [ANA, BEN, DAN], admins: [BEN, DAN], avatar: PHOTO });
  // A photo that is absent from the body stays as it was, as in the update before; `null` takes it
  // away. Code that treats both alike would lose the photo at each change of the members.
  await receive(BEN, { avatar: null });
  expect(app.chats.get(GROUP)!.avatar).toBeNull();
  await receive(DAN, { action: 'member-left', who: DAN, members: [ANA, BEN] });
  expect(await notes(GROUP)).toEqual([`${CLEO} a quitté le groupe`, `${DAN} a quitté le groupe`, `${DAN} a rejoint le groupe`]);
});

// Each row differs from the stored group in some field, so accepting the body even in part would
// show. CLEO's row passes the unchanged members along with admins and a photo: being a member is
// not enough for those two.
test.each<[string, string, Partial<GroupUpdateBody>]>([
  ['a stranger to the group', EVE, { name: 'Pris', members: [ANA, EVE], admins: [EVE] }],
  ['a member who speaks for another', CLEO, { action: 'member-left', who: BEN, members: [ANA, CLEO] }],
  ['a member who makes himself an admin', CLEO, { members: [ANA, BEN, CLEO], admins: [CLEO], avatar: PHOTO }],
  ['an admin whose photo lies elsewhere', BEN, { avatar: 'https://ailleurs.test/a.png' }],
  ['an admin whose fields are no texts or lists', BEN, { name: {}, members: 'x', admins: 5, avatar: 7 } as any],
  ['a request to join', BEN, { action: 'join-request', name: 'Pris' }],
])('%s changes nothing', async (_who, from, body) => {
  app._ensureGroupChat({ groupId: 'g_1', name: 'À nous', members: [ANA, BEN, CLEO], admins: [BEN] });
  // A copy, because the stored chat can be changed in place; comparing the object with itself
  // would prove nothing.
  const before = structuredClone(app.chats.get(GROUP));
  await receive(from, body);
  expect(structuredClone(app.chats.get(GROUP))).toEqual(before);
  expect(await notes(GROUP)).toEqual([]);
});

// The device knows no group at all here, and EVE is missing from the lists she sends or sends
// none. A chat must not come into being from such a body, not even an empty one.
test.each<[string, Partial<GroupUpdateBody>]>([
  ['a sender who is not on its list', { action: 'create', members: [ANA, BEN] }],
  ['someone who leaves it', { action: 'member-left', who: EVE, members: [ANA, BEN] }],
  ['a request to join it', { action: 'join-request' }],
])('no group begins with %s', async (_what, body) => {
  await receive(EVE, body);
  expect(app.chats.size).toBe(0);
});

// Here the group exists with Ana and Cleo but no admins were given, and Ben, who is not among its
// members, sends a `create`. That is accepted, unlike the stranger's `update` above, and DAN's
// appearance leaves no note, since the lists are being learnt and not changed.
test('a group first heard of by a message takes its lists from the creator, who is not in it yet', async () => {
  app._ensureGroupChat({ groupId: 'g_1', name: 'Révisions', members: [ANA, CLEO] });
  await receive(BEN, { action: 'create', name: 'Révisions', members: [BEN, ANA, CLEO, DAN], admins: [BEN], avatar: PHOTO });
  expect(app.chats.get(GROUP)).toMatchObject<Partial<Chat>>({ members: [BEN, ANA, CLEO, DAN], admins: [BEN], avatar: PHOTO });
  expect(await notes(GROUP)).toEqual([]);
});

// Deleting the conversation and leaving the group differ in what is remembered. After `deleteChat`
// a message brings back all three members and the admin, even once the chats are loaded anew;
// after `leaveGroup` the next message yields only the user and its sender, with no admins.
test('a group whose conversation was deleted comes back with all its members, unless the user has left it', async () => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN, CLEO], admins: [CLEO] });
  await app.deleteChat(GROUP);
  const message = (msgId: string) =>
    app._receiveMessage(BEN, { kind: 'text', text: 'salut', msgId, groupId: 'g_1' }, {} as Envelope);
  await app._loadChats(); // as after a reload
  await message('m_1');
  expect(app.chats.get(GROUP)).toMatchObject({ members: [ANA, BEN, CLEO], admins: [CLEO], unread: 1 });
  await app.leaveGroup(GROUP);
  await message('m_2');
  expect(app.chats.get(GROUP)).toMatchObject({ members: [ANA, BEN], admins: [] });
});

test('an update that comes late or again does not undo the last; who has left stays away', async () => {
  // Counts back from now, so a negative number lies ahead: `hours(-1)` is in an hour.
  const hours = (ago: number) => Date.now() - ago * 3_600_000;
  await receive(BEN, { members: [ANA, BEN, CLEO, DAN], setAt: hours(3) });
  await receive(BEN, { members: [ANA, BEN, DAN, EVE], name: 'Révisions', setAt: hours(1) });
  // The first update once more, two hours older than the one applied since. If it counted, CLEO
  // would be back and EVE gone.
  await receive(BEN, { members: [ANA, BEN, CLEO, DAN], setAt: hours(3) });
  // From a departure only the departure is taken. Its list still names CLEO and its name is an old
  // one; neither is applied, so `[ANA, BEN, EVE]` and `Révisions` remain.
  await receive(DAN, { action: 'member-left', who: DAN, members: [ANA, BEN, CLEO], name: 'Avant' });
  expect(app.chats.get(GROUP)).toMatchObject({ name: 'Révisions', members: [ANA, BEN, EVE] });
  // Whoever knows the last change makes a later one, even with a slow clock.
  const last = hours(-1);
  // Puts the last change an hour ahead of this device's clock. A date read from the clock alone
  // would be lower than `last`, and the others would take the rename for an old update; the new
  // date must therefore exceed the one known.
  app.chats.get(GROUP)!.setAt = { group: last };
  await app.renameGroup(GROUP, 'Examens');
  expect(sent[0]![1].setAt).toBeGreaterThan(last);
});

test('a date far ahead keeps no later change out, and a departure that comes again removes nobody who is back', async () => {
  // The lists are accepted, but `1e300` must not be kept as the date to beat, or no later change
  // could ever pass. The next update, dated by the ordinary clock, replaces them and drops BEN.
  await receive(BEN, { members: [ANA, BEN, CLEO, DAN], setAt: 1e300 });
  await receive(CLEO, { members: [ANA, CLEO, DAN], setAt: Date.now() });
  expect(app.chats.get(GROUP)!.members).toEqual([ANA, CLEO, DAN]);
  // `sentAt` tells a departure from its repetition. The same body is ignored after DAN has been
  // let in again, while one dated a single millisecond later counts as a new departure.
  const leave = { action: 'member-left', who: DAN, sentAt: Date.now() } as const;
  await receive(DAN, leave);
  expect(app.chats.get(GROUP)!.members).toEqual([ANA, CLEO]);
  await receive(CLEO, { members: [ANA, CLEO, DAN], setAt: Date.now() });
  await receive(DAN, leave);
  expect(app.chats.get(GROUP)!.members).toEqual([ANA, CLEO, DAN]);
  await receive(DAN, { ...leave, sentAt: leave.sentAt + 1 });
  expect(app.chats.get(GROUP)!.members).toEqual([ANA, CLEO]);
});

// The last column is added to the current time for CLEO's own lists: a day ahead in two rows, and
// in the third `1e15` milliseconds, too far to count as a date.
test.each([
  ['are dated ahead', [ANA, BEN, CLEO, DAN], 86_400_000],
  ['leave the founder out', [ANA, CLEO, DAN], 86_400_000],
  ['leave him out without a date that counts', [ANA, CLEO, DAN], 1e15],
])(
  'whom the founder removes is gone though his own lists came last and %s; let in again, he stays',
  async (_, members, ahead) => {
    const now = Date.now();
    await receive(BEN, { members: [ANA, BEN, CLEO, DAN], admins: [BEN], setAt: now - 10 });
    await receive(CLEO, { members, setAt: now + ahead });
    // Dated before CLEO's lists, yet it must win: it comes from Ben, the group's admin, and
    // `formerMembers` says outright who was removed. Going by `setAt` alone, CLEO would stay and,
    // in two rows, Ben would be missing.
    const removal = { members: [ANA, BEN, DAN], formerMembers: [CLEO], setAt: now };
    await receive(BEN, removal);
    expect(app.chats.get(GROUP)!.members).toEqual([ANA, BEN, DAN]);
    // DAN lets CLEO in one millisecond after the removal. When the removal then arrives again, it
    // is older than that and has no effect; a removal that held forever would throw CLEO out a
    // second time.
    await receive(DAN, { members: [ANA, BEN, CLEO, DAN], setAt: now + 1 });
    await receive(CLEO, { name: 'De retour', members: [ANA, BEN, CLEO, DAN], setAt: now + 2 });
    await receive(BEN, removal);
    expect(app.chats.get(GROUP)!.members).toEqual([ANA, BEN, CLEO, DAN]);
  },
);

test('nobody throws the founder out of his group', async () => {
  const { village, people, groupId } = await Village.of(4);
  const [founder, rogue] = people as [App, App];
  const { id } = groupOn(founder, groupId);
  await rogue.removeGroupMember(id, idOf(founder));
  // The lists without the founder are handed to him directly, as a removal is not sent to the
  // person removed. He then has the chance to answer them, and all four devices must agree on the
  // full list.
  await founder._receiveGroupUpdate(idOf(rogue), rogue._etatLegacy(groupOn(rogue, groupId)));
  await eventually(() => {
    for (const app of people) expect(groupOn(app, groupId).members.toSorted()).toEqual(people.map(idOf));
  });
  await village.quiet();
  await founder.removeGroupMember(id, idOf(rogue));
  await village.quiet();
  for (const app of people) if (app !== rogue) expect(groupOn(app, groupId).members).not.toContain(idOf(rogue));
});

// The founder does not learn of his own removal, since the message to him is held back, and so
// cannot object at once. His next change has to be enough, even though the member who left him out
// is no longer there to be corrected.
test('a founder whom a member has left out for all but him is heard again with his next change, also once that one has left', async () => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, rogue] = people as [App, App];
  const { id } = groupOn(founder, groupId);
  hideFrom(rogue, founder);
  await rogue.removeGroupMember(id, idOf(founder));
  await village.quiet();
  await rogue.leaveGroup(id);
  await village.quiet();
  await new Promise(resolve => setTimeout(resolve, 1100)); // changes are dated up to a second ahead
  await founder.renameGroup(id, 'Examens');
  const rest = people.filter(app => app !== rogue);
  await eventually(() => expect(rest.map(app => groupOn(app, groupId).name)).toEqual(rest.map(() => 'Examens')));
  for (const app of rest) expect(groupOn(app, groupId).members).toContain(idOf(founder));
});

// `leftOut` is an index into `people`: 2 is the person removed, 1 the one who was away, 3 an
// ordinary member.
test.each([
  ['', 2],
  [' that leave him out', 1],
  [' that leave somebody else out, and the founder is asleep', 3],
])('who was away learns who was removed, though that one has sent him later lists%s', async (_, leftOut) => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, absent, removed] = people as [App, App, App];
  const { id } = groupOn(founder, groupId);
  const at = Date.now() + 3_600_000;
  // The removed person, index 2, is always kept in his own lists. So `leftOut` 2 gives all five
  // members, 1 gives those at 0, 2, 3 and 4, and 3 gives those at 0, 1, 2 and 4.
  const members = people.map(idOf).filter((_one, n) => n === 2 || n !== leftOut);
  // The founder's state from before the removal, dated an hour ahead. `changedAt` carries a date
  // for a single person, the one at `leftOut`, so the lists look newer than the removal that is
  // still to come.
  const lists = {
    ...founder._etatLegacy(groupOn(founder, groupId)),
    members,
    setAt: at,
    changedAt: { [idOf(people[leftOut]!)]: at },
  };
  const { _receiveGroupUpdate: hear } = absent;
  // Makes this device deaf to group updates without taking it out of the village, so the removal
  // is missed and not merely delayed. The real method is put back before the misleading lists are
  // handed over.
  absent._receiveGroupUpdate = async () => {};
  await founder.removeGroupMember(id, idOf(removed));
  await village.quiet();
  absent._receiveGroupUpdate = hear;
  if (leftOut === 3) village.leave(founder);
  await absent._receiveGroupUpdate(idOf(removed), lists);
  // Emptied on all devices, so that nothing noted there during the steps above influences how they
  // answer the question that follows.
  for (const one of people) one._groups.answers.clear();
  await absent._catchUpGroups(10 * 86_400_000);
  await eventually(() => expect(groupOn(absent, groupId).members).not.toContain(idOf(removed)));
  // The device that was misled now makes a change of its own. Had it kept the removed person or
  // lost somebody else, its update would spread that to the rest.
  await absent.renameGroup(id, 'Examens');
  await village.comeBack(founder);
  const rest = people.filter(app => app !== removed);
  await eventually(() => {
    for (const app of rest) expect(groupOn(app, groupId).name).toBe('Examens');
    for (const app of rest) expect(groupOn(app, groupId).members.toSorted()).toEqual(ids(rest));
  });
});

test.each(['the founder', 'a friend, as the founder is asleep,'])(
  'a new device hears of a group from somebody removed, and learns from %s who is in it, before anybody can write there',
  async who => {
    const { village, people, groupId } = await Village.of(4);
    const [founder, member, removed, friend] = people as [App, App, App, App];
    // Built before the removal, so the removed person is still a member in them, and he names
    // himself as the only admin.
    const lists = { ...founder._etatLegacy(groupOn(founder, groupId)), admins: [idOf(removed)] };
    await founder.removeGroupMember(groupOn(founder, groupId).id, idOf(removed));
    await village.quiet();
    village.leave(member); // lost
    // With the member's old device lost and the founder away, the friend is the only one left in
    // the group who can correct the laptop.
    if (who !== 'the founder') village.leave(founder);
    const laptop = village.otherDevice(member);
    // For the laptop this is the first word of the group, and it is dated an hour ahead. It must
    // neither believe it nor let the date outweigh the true lists.
    await laptop._receiveGroupUpdate(idOf(removed), { ...lists, setAt: Date.now() + 3_600_000 });
    await village.quiet();
    expect(groupOn(laptop, groupId)).toMatchObject({ members: groupOn(friend, groupId).members, admins: [idOf(founder)] });
  },
);

test('who was removed from a group writes into it no longer; someone new may be quicker than the lists', async () => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN, CLEO] });
  const envelope = { body: { ct: '' } } as Envelope;
  // The text of a message is the id of its writer, so the list at the end shows directly whose
  // messages got in.
  const write = (from: string) => app._receiveMessage(from, { kind: 'text', text: from, groupId: 'g_1' }, envelope);
  await receive(BEN, { members: [ANA, BEN] });
  // CLEO was a member and has been taken off the list, so her message is refused. DAN has never
  // been on it; his is kept, because the update that lets him in may still be on its way.
  for (const id of [CLEO, DAN]) await write(id);
  await receive(BEN, { members: [ANA, BEN, CLEO] });
  await write(CLEO);
  const texts = app.messagesOf(GROUP).filter(({ system }) => !system);
  expect(texts.map(({ text }) => text)).toEqual([DAN, CLEO]);
});

test.each([
  ['those who came in after him', BEN],
  ['a new laptop of somebody whose phone is there', ANA],
])('who was removed writes nothing to %s', async (_, teller) => {
  const groupId = newGroupId(BEN);
  // The device never saw CLEO as a member; it knows of the removal only through `formerMembers`.
  // Without that entry it would have to treat him like someone new whose message is quicker than
  // the lists.
  await receive(teller, { groupId, members: [ANA, BEN], formerMembers: [CLEO], setAt: Date.now() });
  await app._receiveMessage(CLEO, { kind: 'text', text: 'salut', groupId }, { body: { ct: '' } } as Envelope);
  expect(app.messagesOf(chatIdForGroup(groupId))).toEqual([]);
});

test('a member who changes the lists without end leaves no endless notes, and nobody brings the user into groups without end', async () => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN], admins: [BEN] });
  // Writing `n` in base eight and adding 2222 keeps all digits between 2 and 9 and all ids
  // different: 8 becomes 10 and gives 2232, 149 becomes 225 and gives 2447.
  const crowd = Array.from({ length: 150 }, (_, n) => `kl-QQQQ-${2222 + Number(n.toString(8))}`);
  // 150 people come, go and come again. One note for each would make 450, of which 200 remain,
  // while the list itself holds all 152 members.
  for (const members of [crowd, [], crowd]) await receive(BEN, { members: [ANA, BEN, ...members] });
  expect(app.chats.get(GROUP)!.members).toHaveLength(152);
  await eventually(async () => expect(await notes(GROUP)).toHaveLength(200));
  // Of 110 new groups 100 are taken; with `g_1` that makes 101 chats.
  for (let n = 0; n < 110; n++) await receive(BEN, { groupId: `g_new${n}`, members: [ANA, BEN] });
  expect(app.chats.size).toBe(101);
});

test.each(['before', 'after'])(
  'a change that the founder makes offline throws nobody out whom others let in again %s it',
  async when => {
    const random = vi.spyOn(Math, 'random').mockReturnValue(0); // no change is dated far ahead of the one before
    const { village, people, groupId } = await Village.of(4, { outsiders: 1 });
    const [founder, back, other, third, newcomer] = people as [App, App, App, App, App];
    const { id } = groupOn(founder, groupId);
    // Longer than a millisecond, so that two changes made one after the other also bear different
    // dates.
    const pause = () => new Promise(resolve => setTimeout(resolve, 10));
    // In the `after` case the founder made the removal himself, so his offline rename comes from
    // someone whose own last word was that `back` is out.
    await (when === 'after' ? founder : other).removeGroupMember(id, idOf(back));
    await village.quiet();
    village.leave(founder);
    const letIn = () => other.addGroupMembers(id, [idOf(back), idOf(newcomer)]);
    await pause();
    if (when === 'before') await letIn().then(pause);
    await founder.renameGroup(id, 'Examens');
    await (when === 'after' ? letIn() : pause());
    await village.quiet();
    // Another rename on top, by the one let in again or by a third member, before the founder's
    // update arrives. The five members must survive both.
    await (when === 'after' ? back : third).renameGroup(id, 'Partiels');
    await village.quiet();
    await village.comeBack(founder);
    random.mockRestore();
    // Four original members and the newcomer, on all five devices, the founder's included,
    // although he knew of neither arrival when he renamed the group.
    expect(people.map(app => groupOn(app, groupId).members.length)).toEqual(Array(5).fill(5));
  },
);

test('who has left stays out though somebody renames the group offline meanwhile, also for who was away for long', async () => {
  const { village, people, groupId } = await Village.of(5);
  const [, leaver, renamer, absent] = people as [App, App, App, App];
  const { id } = groupOn(renamer, groupId);
  village.leave(renamer);
  const { _receiveGroupUpdate: hear } = absent;
  absent._receiveGroupUpdate = async () => {};
  await leaver.leaveGroup(id);
  await village.quiet();
  absent._receiveGroupUpdate = hear;
  const rest = people.filter(app => app !== leaver);
  const agree = (some: App[], name: string) =>
    eventually(() => {
      for (const app of some) expect(groupOn(app, groupId)).toMatchObject({ name, members: rest.map(idOf) });
    });
  await new Promise(resolve => setTimeout(resolve, 1100)); // changes are dated up to a second ahead
  // The absent device has missed the departure and gets it only by asking. `Classe` is still the
  // name here, as the rename has not been made yet.
  await absent._catchUpGroups(8 * 86_400_000);
  await agree([absent], 'Classe');
  // The renamer still counts the leaver as a member, and his update is the newest of all. Its name
  // must be taken and its old member left out.
  await renamer.renameGroup(id, 'Examens');
  await village.comeBack(renamer);
  await agree(rest, 'Examens');
});

test.each([0, 24])(
  'whom the founder removes is gone though a member has dated the lists ahead, for him by fewer hours: %i',
  async less => {
    const { village, people, groupId } = await Village.of(4);
    const [founder, rogue, removed, other] = people as [App, App, App, App];
    const { id } = groupOn(founder, groupId);
    const ahead = { ...rogue._etatLegacy(groupOn(rogue, groupId)), setAt: Date.now() + 25 * 3_600_000 };
    await other._receiveGroupUpdate(idOf(rogue), ahead);
    // In the second case the founder knows of lists 24 hours ahead while `other` holds 25. Dating
    // the removal just after what the founder knows would still leave it an hour short on that
    // device.
    if (less) await founder._receiveGroupUpdate(idOf(rogue), { ...ahead, setAt: Date.now() + less * 3_600_000 });
    await founder.removeGroupMember(id, idOf(removed));
    await village.quiet();
    expect(groupOn(other, groupId).members).not.toContain(idOf(removed));
  },
);

test.each([
  ['without the founder', 0],
  ['as that of somebody else', 1],
])('a newcomer whom a member has told first of a false group, %s, is in the right one once he is let in', async (_, known) => {
  const { village, people, groupId } = await Village.of(4, { outsiders: 1 });
  const [founder, rogue, other, , newcomer] = people as [App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  village.delay = 0; // the founder is told before the newcomer
  // `known` is 0 or 1, so the slice adds nobody or the founder. In both cases the rogue alone is
  // named as admin, and the newcomer is told he is in a group that has not let him in.
  const members = [idOf(rogue), idOf(newcomer), ...people.slice(0, known).map(idOf)];
  const lists = { members, admins: [idOf(rogue)], setAt: Date.now() + 25 * 3_600_000 };
  await newcomer._receiveGroupUpdate(idOf(rogue), { kind: 'group-update', action: 'update', groupId, ...lists });
  await village.quiet();
  await other.addGroupMembers(id, [idOf(newcomer)]);
  await village.quiet();
  // The false lists are 25 hours ahead of the true ones, so the newcomer must not decide by the
  // date when a real member lets him in.
  expect(groupOn(newcomer, groupId)).toMatchObject({ members: people.map(idOf), admins: [idOf(founder)] });
});

test.each(['before', 'after'])(
  'whom the founder removes, and who leaves, stay out though somebody renames the group offline %s that',
  async when => {
    const { village, people, groupId } = await Village.of(5);
    const [founder, removed, leaver, renamer] = people as [App, App, App, App];
    const { id } = groupOn(founder, groupId);
    const go = async () => {
      await founder.removeGroupMember(id, idOf(removed));
      await leaver.leaveGroup(id);
      await village.quiet();
      await new Promise(resolve => setTimeout(resolve, 1100)); // changes are dated up to a second ahead
    };
    village.leave(renamer);
    // The renamer is away in both cases and hears of neither event before his rename; only the
    // dates change places. His update names the two who are gone, whether it is older or newer
    // than their going.
    if (when === 'after') await go();
    await renamer.renameGroup(id, 'Examens');
    if (when === 'before') await go();
    await village.comeBack(renamer);
    const rest = people.filter(app => app !== removed && app !== leaver);
    await eventually(() => expect(rest.map(app => groupOn(app, groupId).members)).toEqual(rest.map(() => rest.map(idOf))));
  },
);

test('whoever is let in on the phone no longer waits for an answer on the laptop', async () => {
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN] });
  await app._receiveJoinRequest(CLEO, { kind: 'group-update', action: 'join-request', groupId: 'g_1' });
  expect(app.pendingJoinRequestsCount()).toBe(1);
  // ANA as the sender is the user's own other device. Once its list contains CLEO, the request
  // kept here has been answered and must not be counted any more.
  await receive(ANA, { members: [ANA, BEN, CLEO], setAt: Date.now() });
  expect(app.pendingJoinRequestsCount()).toBe(0);
});

test('requests to other groups hide none of those that wait for an answer in this one', () => {
  const fill = (groupId: string, count: number, at: number) => {
    const joinRequests = Array.from({ length: count }, (_, n) => ({
      id: `req_${groupId}${n}`,
      fromId: CLEO,
      at: at + n,
      jeton: null,
    }));
    Object.assign(app._ensureGroupChat({ groupId, members: [ANA, BEN] }), { joinRequests });
  };
  fill('g_1', 2, 1000);
  // Sixty older requests, dated 1 to 20 in three groups, against two in `g_1` dated 1000 and 1001.
  for (const groupId of ['g_2', 'g_3', 'g_4']) fill(groupId, 20, 1);
  const requests = app.pendingJoinRequests();
  // Of 62 requests 50 are returned. Taking the 50 oldest would lose both of `g_1`, and taking the
  // 50 newest would begin at 5 and not at 1. So the limit cannot be a plain cut at either end of
  // the sorted list.
  expect([requests.length, requests[0]!.at]).toEqual([50, 1]);
  expect(requests.slice(-2).map(({ chatId }) => chatId)).toEqual([GROUP, GROUP]);
});

test('whom the founder removes is gone though somebody renames the group in the same moment, and its lists are dated ahead', async () => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, removed, renamer] = people as [App, App, App];
  const { id } = groupOn(founder, groupId);
  for (const app of people) groupOn(app, groupId).setAt = { group: Date.now() + 25 * 3_600_000 };
  // The renamer's copy is another five seconds further ahead, so his rename outranks the removal
  // by date, and as both run at once neither has heard of the other.
  groupOn(renamer, groupId).setAt!.group! += 5000;
  await Promise.all([founder.removeGroupMember(id, idOf(removed)), renamer.renameGroup(id, 'Examens')]);
  await village.quiet();
  for (const app of people) if (app !== removed) expect(groupOn(app, groupId).members).not.toContain(idOf(removed));
});

test.each(['who had left', 'by a newcomer'])(
  'somebody let in, %s, stays though the founder has renamed the group offline before',
  async whom => {
    const { village, people, groupId } = await Village.of(4, { outsiders: 2 });
    const [founder, other, leaver, , newcomer, last] = people as [App, App, App, App, App, App];
    const { id } = groupOn(founder, groupId);
    const isBack = whom === 'who had left';
    // The two cases need a different start: someone who leaves and is let in again, which ends
    // with four members, or a newcomer who then brings in another, which ends with six.
    await (isBack ? leaver.leaveGroup(id) : other.addGroupMembers(id, [idOf(newcomer)]));
    await village.quiet();
    village.leave(founder);
    await founder.renameGroup(id, 'Examens');
    await new Promise(resolve => setTimeout(resolve, 2100)); // each change is dated up to a second ahead of the one before
    await (isBack ? other.addGroupMembers(id, [idOf(leaver)]) : newcomer.addGroupMembers(id, [idOf(last)]));
    await village.quiet();
    await village.comeBack(founder);
    const members = people
      .slice(0, isBack ? 4 : 6)
      .map(idOf)
      .sort();
    // `people` is ordered with the first four in the group from the start, so a slice of 4 or 6
    // picks exactly the devices that belong to it at the end.
    const listed = () => people.slice(0, members.length).map(app => groupOn(app, groupId).members.toSorted());
    await eventually(() => expect(listed()).toEqual(members.map(() => members)));
  },
);

test.each([
  ['who leaves', false],
  ['whom somebody removes', true],
])('%s offline is gone also for a newcomer who has changed the group last meanwhile', async (_, isRemoved) => {
  const { village, people, groupId } = await Village.of(5, { outsiders: 1 });
  const [founder, absent, removed, , , newcomer] = people as [App, App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(absent);
  if (isRemoved) await absent.removeGroupMember(id, idOf(removed));
  // The absent device is away by now, so it does not know the newcomer and cannot address its
  // change to him. He has to get it through the others.
  await founder.addGroupMembers(id, [idOf(newcomer)]);
  await village.quiet();
  newcomer._groups.stop(); // he has asked the others by then
  await newcomer.renameGroup(id, 'Examens');
  await new Promise(resolve => setTimeout(resolve, 2100)); // each change is dated up to a second ahead of the one before
  // The departure comes after the newcomer's rename, unlike the removal, which is made before it.
  // Both orders must lead to the same lists on the devices that remain.
  if (!isRemoved) await absent.leaveGroup(id);
  await village.comeBack(absent);
  const rest = people.filter(app => app !== (isRemoved ? removed : absent));
  await eventually(() => {
    for (const app of rest) expect(groupOn(app, groupId).members.toSorted()).toEqual(ids(rest));
  });
});

test.each([false, true])(
  'whom a newcomer lets in again, whom he does not know, is in the group as it is now, also while the founder is asleep: %s',
  async isAsleep => {
    const { village, people, groupId } = await Village.of(5, { outsiders: 1 });
    const [founder, other, back, removed, , newcomer] = people as [App, App, App, App, App, App];
    const { id } = groupOn(founder, groupId);
    await other.removeGroupMember(id, idOf(back));
    await village.quiet();
    // The newcomer joins after `back` has gone, so he has never had him on his list. The later
    // removal of `removed` is news that `back` has missed.
    await other.addGroupMembers(id, [idOf(newcomer)]);
    await other.removeGroupMember(id, idOf(removed));
    await village.quiet();
    if (isAsleep) village.leave(founder);
    // `back` must end up with the current members, newcomer included, and not with the list he had
    // when he was removed, even if the person letting him in knows little of the past.
    await newcomer.addGroupMembers(id, [idOf(back)]);
    const rest = people.filter(app => app !== removed);
    await eventually(() => expect(groupOn(back, groupId).members.toSorted()).toEqual(ids(rest)));
  },
);

test('what somebody has changed after his removal, of which nobody tells him, does not count once he is let in again', async () => {
  const random = vi.spyOn(Math, 'random').mockReturnValue(0); // no change is dated far ahead of the one before
  const { village, people, groupId } = await Village.of(4, { outsiders: 1 });
  const [founder, back, other, third, friend] = people as [App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  await founder.removeGroupMember(id, idOf(back));
  await village.quiet();
  // Stopped and the record emptied in place, so `village.sent` holds only what the removed
  // person's own changes set off.
  for (const app of people) app._groups.stop(); // they have asked what they had to
  village.sent.length = 0;
  // Three changes on a copy of the group that no longer counts. The others must not react to them,
  // and must not take them over later together with his return.
  await back.removeGroupMember(id, idOf(third));
  await back.addGroupMembers(id, [idOf(friend)]);
  await back.renameGroup(id, 'Examens');
  await village.quiet();
  expect(village.sent.filter(({ from }) => [other, third].map(idOf).includes(from))).toEqual([]); // nor does anybody ask the founder
  await other.addGroupMembers(id, [idOf(back)]);
  await village.quiet();
  random.mockRestore();
  // The friend stands fifth and is left out of the comparison: only the removed person's own copy
  // ever let him in.
  const rest = people.slice(0, 4);
  for (const app of rest) expect(groupOn(app, groupId).members.toSorted()).toEqual(ids(rest));
  for (const app of rest) expect(groupOn(app, groupId).name).toBe('Classe');
});

test('who was removed is gone also for somebody whom two people have let in again, one of them offline before it', async () => {
  const random = vi.spyOn(Math, 'random').mockReturnValue(0); // no change is dated far ahead of the one before
  const { village, people, groupId } = await Village.of(5);
  const [founder, other, back, removed] = people as [App, App, App, App];
  const { id } = groupOn(founder, groupId);
  const pause = () => new Promise(resolve => setTimeout(resolve, 10));
  await other.removeGroupMember(id, idOf(back));
  await village.quiet();
  village.leave(founder);
  await other.addGroupMembers(id, [idOf(back)]);
  await pause();
  // The founder lets in the same person without knowing that it has been done, and his list still
  // includes `removed`. It arrives after that removal and must not undo it.
  await founder.addGroupMembers(id, [idOf(back)]);
  await pause();
  await other.removeGroupMember(id, idOf(removed));
  await village.quiet();
  await village.comeBack(founder);
  random.mockRestore();
  const rest = people.filter(app => app !== removed);
  for (const app of rest) expect(groupOn(app, groupId).members.toSorted()).toEqual(ids(rest));
});

test('whom the founder has removed stays out though a member removes him without naming that, and somebody renames the group offline', async () => {
  const random = vi.spyOn(Math, 'random').mockReturnValue(0); // no change is dated far ahead of the one before
  const { village, people, groupId } = await Village.of(5);
  const [founder, rogue, removed, renamer] = people as [App, App, App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(renamer);
  await founder.removeGroupMember(id, idOf(removed));
  await village.quiet();
  const setAt = Date.now();
  // `removed` is already missing from the rogue's copy, and now the founder is taken out too. Only
  // the founder gets a date in `changedAt`; that `removed` is out is told without a date and
  // without `formerMembers`, so it must not replace what the founder knows about his own removal.
  const members = groupOn(rogue, groupId).members.filter(one => one !== idOf(founder));
  const lists = { members, setAt, changedAt: { [idOf(founder)]: setAt } };
  await founder._receiveGroupUpdate(idOf(rogue), { kind: 'group-update', action: 'update', groupId, ...lists });
  await village.quiet();
  await renamer.renameGroup(id, 'Examens');
  await village.comeBack(renamer);
  random.mockRestore();
  const rest = people.filter(app => app !== removed);
  expect(rest.map(app => groupOn(app, groupId).members)).toEqual(rest.map(() => rest.map(idOf)));
});

test('who has left and was let in again stays though somebody who was offline all the time renames the group later', async () => {
  const random = vi.spyOn(Math, 'random').mockReturnValue(0); // no change is dated far ahead of the one before
  const { village, people, groupId } = await Village.of(4);
  const [, leaver, other, renamer] = people as [App, App, App, App];
  const { id } = groupOn(other, groupId);
  village.leave(renamer);
  await leaver.leaveGroup(id);
  await village.quiet();
  await other.addGroupMembers(id, [idOf(leaver)]);
  await village.quiet();
  // This device has heard neither of the departure nor of the return. Its update lists the leaver
  // as if nothing had happened, and the merge must not bring the old departure to life again.
  await renamer.renameGroup(id, 'Examens');
  await village.comeBack(renamer);
  random.mockRestore();
  for (const app of people) expect(groupOn(app, groupId).members.toSorted()).toEqual(ids(people));
});

test.each(['removed', 'renamed'])(
  'what somebody has %s is so also for who removes that one offline before he has heard of it',
  async what => {
    const { village, people, groupId } = await Village.of(5);
    const [, other, removed, absent] = people as [App, App, App, App];
    const { id } = groupOn(other, groupId);
    village.leave(absent);
    await (what === 'removed' ? other.removeGroupMember(id, idOf(removed)) : other.renameGroup(id, 'Examens'));
    await village.quiet();
    await new Promise(resolve => setTimeout(resolve, 1100)); // changes are dated up to a second ahead
    // The author of an earlier change is removed by someone who does not know that change yet. It
    // was made while he was a member and has to stay, so dropping all that a former member did
    // would be wrong.
    await absent.removeGroupMember(id, idOf(other));
    await village.comeBack(absent);
    const rest = people.filter(app => app !== other && !(what === 'removed' && app === removed));
    const expected = { name: what === 'removed' ? 'Classe' : 'Examens', members: rest.map(idOf) };
    await eventually(() => {
      for (const app of rest) expect(groupOn(app, groupId)).toMatchObject(expected);
    });
  },
);

test('who asks for a group at the moment he is removed is no longer told what has changed', async () => {
  const { village, people, groupId } = await Village.of(3);
  const [, removed, other] = people as [App, App, App];
  const { _persistChat: persist } = other;
  // Runs once, in the middle of answering the request, and slips the removal in there. The real
  // method is put back first, because the removal stores the chat as well and would otherwise end
  // up in here again.
  other._persistChat = async chat => {
    other._persistChat = persist;
    await other.removeGroupMember(chat.id, idOf(removed));
  };
  await other._receiveGroupSync(idOf(removed), { kind: 'group-sync', action: 'state-request', groupId });
  await village.quiet();
  expect(groupOn(other, groupId).members).not.toContain(idOf(removed));
  // Looks for bodies to the removed person whose member list lacks him. `=== false` passes over
  // bodies without any list, where the optional call gives `undefined`.
  expect(village.sent.filter(({ to, body }) => to === idOf(removed) && body.members?.includes(to) === false)).toEqual([]);
});

test('a founder whom a member has left out for all but him is heard again, also when he had left once', async () => {
  const random = vi.spyOn(Math, 'random').mockReturnValue(0); // no change is dated far ahead of the one before
  const { village, people, groupId } = await Village.of(4);
  const [founder, rogue, other] = people as [App, App, App];
  const { id } = groupOn(founder, groupId);
  const everybody = people.map(() => people.length);
  const { _emit: emit } = rogue;
  const leaveOut = async () => {
    hideFrom(rogue, founder);
    await rogue.removeGroupMember(id, idOf(founder));
    // `hideFrom` works by replacing `_emit`, so the saved one is put back; otherwise the rogue's
    // later messages would also be kept from the founder.
    rogue._emit = emit;
    await village.quiet();
  };
  await leaveOut();
  expect(people.map(app => groupOn(app, groupId).members.length)).toEqual(everybody);
  // The founder leaves of his own will and is let in again. The second time he is left out, that
  // old departure is on record and must not be taken as confirming that he is gone.
  await founder.leaveGroup(id);
  await village.quiet();
  await other.addGroupMembers(id, [idOf(founder)]);
  await village.quiet();
  await leaveOut();
  await new Promise(resolve => setTimeout(resolve, 100));
  await founder.renameGroup(id, 'Examens');
  await village.quiet();
  random.mockRestore();
  expect(people.map(app => groupOn(app, groupId).members.length)).toEqual(everybody);
});

test('lists without the founder, from somebody whom he has removed since, bring nobody back through who reads them late', async () => {
  const { village, people, groupId } = await Village.of(4, { outsiders: 1 });
  const [founder, rogue, late, , invented] = people as [App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(late);
  const members = people.slice(1).map(idOf);
  const lists = { name: 'Faux', members, setAt: Date.now() + 25 * 3_600_000 };
  // Sent while `late` is away and read only after the founder has removed the sender. At the time
  // of sending he was a member, so the reader has to weigh the lists by what has happened since.
  await rogue._emit(idOf(late), 'group-update', { kind: 'group-update', action: 'update', groupId, ...lists });
  await founder.removeGroupMember(id, idOf(rogue));
  await village.quiet();
  await village.comeBack(late);
  // The outsider named in the false lists must not appear with anybody, and the rogue is gone,
  // which leaves three people and the original name.
  const rest = people.filter(app => app !== rogue && app !== invented);
  for (const app of rest) expect(groupOn(app, groupId)).toMatchObject({ name: 'Classe', members: rest.map(idOf) });
});

test('whom the founder removes stays out though he has sent lists dated ahead to somebody who renames the group offline', async () => {
  const { village, people, groupId } = await Village.of(4);
  const [founder, rogue, renamer] = people as [App, App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(renamer);
  const lists = { ...rogue._etatLegacy(groupOn(rogue, groupId)), setAt: Date.now() + 9 * 60_000 };
  await rogue._emit(idOf(renamer), 'group-update', lists);
  await founder.removeGroupMember(id, idOf(rogue));
  await village.quiet();
  await new Promise(resolve => setTimeout(resolve, 1100)); // changes are dated up to a second ahead
  // Made before `comeBack`, so the renamer has read neither the rogue's lists nor the removal. All
  // three meet on his device afterwards.
  await renamer.renameGroup(id, 'Examens');
  await village.comeBack(renamer);
  for (const app of people) if (app !== rogue) expect(groupOn(app, groupId).members).not.toContain(idOf(rogue));
});

test('a founder whom a member leaves out again and again is in the group once that one has stopped', async () => {
  const { village, people, groupId } = await Village.of(3);
  const [founder, rogue, other] = people as [App, App, App];
  // The spy lets the real timers run and merely notes the calls, so that the waiting ones can be
  // found below.
  const later = vi.spyOn(globalThis, 'setTimeout');
  for (let hours = 1; hours < 6; hours++) {
    const lists = { members: [idOf(rogue), idOf(other)], setAt: Date.now() + hours * 3_600_000 };
    await other._receiveGroupUpdate(idOf(rogue), { kind: 'group-update', action: 'update', groupId, ...lists });
    await village.quiet();
  }
  // After five rounds, dated one to five hours ahead, the founder is out on this device for now:
  // he does not go on answering without a pause.
  expect(groupOn(other, groupId).members).not.toContain(idOf(founder));
  // Picks the callbacks that were put off by exactly a minute and calls them by hand, so the test
  // need not wait that long. They are collected before the spy is removed.
  const waiting = later.mock.calls.filter(([, pause]) => pause === 60_000);
  later.mockRestore();
  for (const [make] of waiting) make();
  await village.quiet();
  expect(groupOn(other, groupId).members).toContain(idOf(founder));
});

test('a founder who has left stays out though somebody lets a newcomer in offline meanwhile', async () => {
  const { village, people, groupId } = await Village.of(4, { outsiders: 1 });
  const [founder, other] = people as [App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(other);
  await founder.leaveGroup(id);
  await village.quiet();
  await new Promise(resolve => setTimeout(resolve, 1100)); // changes are dated up to a second ahead
  // The lists behind this change still include the founder. Letting somebody in must add that one
  // person and not bring back a member who left by himself.
  await other.addGroupMembers(id, [idOf(people[4]!)]);
  await village.comeBack(other);
  const rest = people.slice(1);
  expect(rest.map(app => groupOn(app, groupId).members)).toEqual(rest.map(() => rest.map(idOf)));
});

test('what several people change at the same moment, one of them offline, adds up on every device', async () => {
  const { village, people, groupId } = await Village.of(6, { outsiders: 2 });
  const [founder, one, other, third, removed, , first, second] = people as [App, App, App, App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(third);
  // Neither of the two knows of the other's newcomer. If the later list simply replaced the
  // earlier one, one of them would be lost.
  await Promise.all([one.addGroupMembers(id, [idOf(first)]), other.addGroupMembers(id, [idOf(second)])]);
  await third.removeGroupMember(id, idOf(removed));
  // No `quiet()` before this or the removal, so the four changes overlap. Expected are eight
  // people less one, under the new name.
  await founder.renameGroup(id, 'Examens');
  await village.comeBack(third);
  const rest = people.filter(app => app !== removed);
  const all = rest.map(idOf).sort();
  await eventually(() => {
    for (const app of rest) {
      const { name, members } = groupOn(app, groupId);
      expect({ name, members: members.toSorted() }).toEqual({ name: 'Examens', members: all });
    }
  });
});

test('who has left does not find the group again when somebody changes it who had not heard of it, only when he is let in', async () => {
  const { village, people, groupId } = await Village.of(4);
  const [founder, leaver, other, absent] = people as [App, App, App, App];
  const { id } = groupOn(founder, groupId);
  for (const app of [founder, absent]) village.leave(app);
  const setAt = Date.now() + 25 * 3_600_000;
  // Dates the leaver's own membership 25 hours ahead on his device. His departure must still count
  // as later, or the renames below would return the group to him.
  const lists = { ...other._etatLegacy(groupOn(other, groupId)), setAt, changedAt: { [idOf(leaver)]: setAt } };
  await leaver._receiveGroupUpdate(idOf(other), lists); // from an altered application, to him alone
  await leaver.leaveGroup(id);
  await absent.renameGroup(id, 'Examens');
  await founder.renameGroup(id, 'Partiels');
  for (const app of [founder, absent]) await village.comeBack(app);
  // Both renames came from lists that still had him in them. Only being let in by name, as in the
  // next step, may bring the group back.
  expect(groupOn(leaver, groupId)).toBeUndefined();
  await other.addGroupMembers(id, [idOf(leaver)]);
  await village.quiet();
  for (const app of people) expect(groupOn(app, groupId).members.toSorted()).toEqual(people.map(idOf));
});

test('whom any member removes stays out though he has told somebody who is offline of a later date of his own', async () => {
  const { village, people, groupId } = await Village.of(4);
  const [founder, rogue, other, absent] = people as [App, App, App, App];
  const { id } = groupOn(founder, groupId);
  village.leave(absent);
  const setAt = Date.now() + 25 * 3_600_000;
  const lists = { ...rogue._etatLegacy(groupOn(rogue, groupId)), setAt, changedAt: { [idOf(rogue)]: setAt } };
  await rogue._emit(idOf(absent), 'group-update', lists);
  await other.removeGroupMember(id, idOf(rogue));
  await village.quiet();
  await village.comeBack(absent);
  // Here the rename comes after `comeBack`, when the rogue's date for himself and the removal by
  // an ordinary member have both been read. The update must not pass that date on as proof that he
  // is in.
  await absent.renameGroup(id, 'Examens');
  await village.quiet();
  const rest = [founder, other, absent];
  for (const app of rest) expect(groupOn(app, groupId)).toMatchObject({ name: 'Examens', members: rest.map(idOf) });
});

test('who was away for long learns who has come and gone though he has renamed the group before he asks', async () => {
  const { village, people, groupId } = await Village.of(5, { outsiders: 1 });
  const [founder, absent, other, , removed, newcomer] = people as [App, App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  const { _receiveGroupUpdate: hear } = absent;
  absent._receiveGroupUpdate = async () => {};
  await founder.removeGroupMember(id, idOf(removed));
  await village.quiet();
  await other.addGroupMembers(id, [idOf(newcomer)]);
  await village.quiet();
  absent._receiveGroupUpdate = hear;
  await new Promise(resolve => setTimeout(resolve, 2100)); // each change is dated up to a second ahead of the one before
  for (const one of people) one._groups.answers.clear();
  // Done before asking, so the newest update in the group rests on the oldest knowledge: it
  // contains the removed person and lacks the newcomer. Asking afterwards must still fill both
  // gaps.
  await absent.renameGroup(id, 'Examens');
  await absent._catchUpGroups(10 * 86_400_000);
  const rest = people.filter(app => app !== removed);
  const all = rest.map(idOf).sort();
  await eventually(() => {
    for (const app of rest) {
      const { name, members } = groupOn(app, groupId);
      expect({ name, members: members.toSorted() }).toEqual({ name: 'Examens', members: all });
    }
  });
});

test('a change and a departure hold though the founder has changed the group without knowing of them, and that comes while they are kept', async () => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, other, removed, leaver, absent] = people as [App, App, App, App, App];
  const { id } = groupOn(founder, groupId);
  // The founder's state before any change, dated two seconds ahead, so it is later than the
  // removal and the departure although it knows of neither.
  const stale = { ...founder._etatLegacy(groupOn(founder, groupId)), setAt: Date.now() + 2000 };
  const { _persistChat: persist } = other;
  // Lets the founder's lists arrive exactly while the removal is being stored, then goes on with
  // the real method, called on `other` because it was taken off its object. The removal must not
  // be overwritten by what came in between.
  other._persistChat = async chat => {
    other._persistChat = persist;
    await other._receiveGroupUpdate(idOf(founder), stale);
    return persist.call(other, chat);
  };
  await other.removeGroupMember(id, idOf(removed));
  await village.quiet();
  const { _emit: emit } = leaver;
  // The same crossing for the departure: the lists that still name the leaver reach him while his
  // first message is going out. They must not create the group on his device again.
  leaver._emit = async (...given) => {
    leaver._emit = emit;
    await leaver._receiveGroupUpdate(idOf(founder), stale);
    return emit(...given);
  };
  village.leave(absent);
  await leaver.leaveGroup(id);
  await absent.renameGroup(id, 'Examens');
  await village.comeBack(absent);
  const rest = [founder, other, absent];
  await eventually(() => expect(rest.map(app => groupOn(app, groupId).members)).toEqual(rest.map(() => rest.map(idOf))));
  expect(groupOn(leaver, groupId)).toBeUndefined();
});
