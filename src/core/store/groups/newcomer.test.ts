/*
 * Plays through how somebody let into a group comes by its members, roles and documents when
 * people were away, removed or misled at the time. Each test builds a village of apps, takes some
 * of them off with leave, makes changes and then compares what the devices hold. The order of the
 * steps is the case being tested, and quiet stands between those that must not overlap. list does
 * not wait for its sending, so the tests wait with quiet or eventually before they count.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, groupOn, idOf, ids, signedGroup, Village } from '../../../../tests/support/village.ts';
import { ajouterEntree } from '../../groups/bibliotheque.ts';
import type { LibraryEntry } from '../../groups/types.ts';
import { type ChatId, chatIdForGroup } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import { changeLibrary, libraryChat, spread } from './documents.ts';

// Refused or unsent lists are reported with console.warn, which stays silenced for all tests here,
// as nothing restores it.
vi.spyOn(console, 'warn').mockImplementation(() => {});

test('who was let in while he was away hears what has changed before he is back', async () => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, founder, moderator } = group;
  const newcomer = people[4]!;
  village.leave(newcomer);
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  await village.quiet();
  // This comes after the addition, so what he was let in with still shows the moderator in his old
  // role.
  await founder.setRole(chatId, idOf(moderator), 'member');
  await village.quiet();
  await village.comeBack(newcomer);
  await agreed(group, people, ({ roles }) => expect(roles[idOf(moderator)]).toBe('member'));
});

/** Somebody lists a document of his own. */
async function list(app: App, chatId: ChatId, id: string): Promise<void> {
  // The id must begin with `lib_` and hold no whitespace: keptForm drops any other entry on the
  // devices that receive the list.
  const entry = {
    ...{ id, name: 'Cours', mime: 'application/pdf', size: 10, subject: '', type: 'td', tags: [], pinned: false },
    ...{ blobId: 'ab'.repeat(16), sha256: 'a'.repeat(64), cle: `${'A'.repeat(43)}=`, nbBlocs: 1, tailleBloc: 8_388_608 },
    ...{ author: idOf(app), ts: Date.now() },
  } as LibraryEntry;
  const next = await changeLibrary(app, chatId, held => ajouterEntree(held, entry, { par: idOf(app) }));
  spread(app, libraryChat(app, chatId), next);
}

/**
 * One count per person, in the order of people: [1, 1, 0] means that the third has nothing yet.
 */
const listedOn = (people: App[], chatId: ChatId) => people.map(app => app.bibliothequeDe(chatId).entries.length);

test('a newcomer gets a document that is added in the moment in which somebody else lets him in', async () => {
  const { people, village, chatId, founder, moderator } = await signedGroup(4, { outsiders: 1 });
  // The founder is away before the document is listed, so he lets the newcomer in without having
  // it, while the moderator sends it to members who do not include the newcomer.
  village.leave(founder);
  await list(moderator, chatId, 'lib_cours');
  await founder.addGroupMembers(chatId, [idOf(people[4]!)]);
  await village.comeBack(founder);
  await eventually(() => expect(listedOn(people, chatId)).toEqual([1, 1, 1, 1, 1]));
});

test('a newcomer gets a document whose author was away, though others have listed theirs meanwhile', async () => {
  const { people, village, chatId, founder, moderator } = await signedGroup(4, { outsiders: 1 });
  village.leave(moderator);
  await list(moderator, chatId, 'lib_cours');
  // One after the other, so that the second builds on the first: two changes here against one of
  // the moderator's, and 2 + 1 makes the 3 expected below.
  for (const id of ['lib_plan', 'lib_notes']) await list(founder, chatId, id);
  await founder.addGroupMembers(chatId, [idOf(people[4]!)]);
  await village.quiet();
  await village.comeBack(moderator);
  await eventually(() => expect(listedOn(people, chatId)).toEqual([3, 3, 3, 3, 3]));
});

test('what somebody has listed without knowing that he was removed is there for everybody once he is let in again', async () => {
  const { people, village, chatId, founder } = await signedGroup(4);
  const back = people[3]!;
  await founder.removeGroupMember(chatId, idOf(back));
  await village.quiet();
  // Whoever no longer has him among the members ignores this list, so the document has to reach
  // them after he is added again.
  await list(back, chatId, 'lib_cours');
  await village.quiet();
  await founder.addGroupMembers(chatId, [idOf(back)]);
  await eventually(() => expect(listedOn(people, chatId)).toEqual([1, 1, 1, 1]));
});

test('a newcomer of a group without roles gets a document whose author was away', async () => {
  const { people, village, groupId } = await Village.of(3, { outsiders: 1 });
  const chatId = chatIdForGroup(groupId);
  const [founder, author, , newcomer] = people as [App, App, App, App];
  village.leave(author);
  // Without a signed state, mayLackDocuments goes by isNew instead of the first members, so this
  // takes another path than the test with roles.
  await list(author, chatId, 'lib_cours');
  for (const id of ['lib_plan', 'lib_notes']) await list(founder, chatId, id);
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  await village.quiet();
  await village.comeBack(author);
  await eventually(() => expect(listedOn(people, chatId)).toEqual([3, 3, 3, 3]));
});

test('a newcomer is sent the library once, not by everybody who has listed something this week', async () => {
  const { people, village, chatId, founder } = await signedGroup(5, { outsiders: 1 });
  for (const [n, app] of people.slice(0, 5).entries()) {
    Object.assign(app, { net: { isOnline: true } });
    await list(app, chatId, `lib_${n}`);
    await village.quiet();
    // Puts the listing a minute into the past on the lister's own device. listedAt must be set by
    // then, or the subtraction gives NaN.
    app.chats.get(chatId)!.listedAt! -= 60_000;
  }
  // Forgets the five listings, so that the count below holds what the addition causes.
  village.sent.length = 0;
  await founder.addGroupMembers(chatId, [idOf(people[5]!)]);
  await village.quiet();
  expect(village.sent.filter(({ body }) => body.action === 'library-update')).toHaveLength(1);
});

test.each([
  ['', false],
  [', also once he has deleted that conversation', true],
])('what somebody removed has shown a newcomer as the library comes into no class with him%s', async (_what, isDeleted) => {
  const { people, village, chatId, groupId, founder } = await signedGroup(5, { outsiders: 1 });
  const [removed, newcomer] = [people[4]!, people[5]!];
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await list(founder, chatId, 'lib_cours');
  const members = [founder, removed, newcomer].map(idOf);
  // The invented group has the real groupId, so it lands in the same conversation that the
  // founder's addition uses later.
  await newcomer._receiveGroupUpdate(idOf(removed), { kind: 'group-update', action: 'create', groupId, members });
  // slice(1) leaves the founder out, so the false list goes to the newcomer and not to him.
  Object.assign(removed.chats.get(chatId)!, { state: undefined, members: members.slice(1) });
  await list(removed, chatId, 'lib_faux');
  // Without this wait the false document might never have arrived, and the test would pass for
  // nothing.
  await eventually(() => expect(listedOn([newcomer], chatId)).toEqual([1]));
  if (isDeleted) await newcomer.deleteChat(chatId);
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  await village.quiet();
  // His own list now goes to everybody, and would carry `lib_faux` along if it were still in it.
  await list(newcomer, chatId, 'lib_notes');
  await village.quiet();
  for (const app of [founder, people[2]!, newcomer])
    expect(
      app
        .bibliothequeDe(chatId)
        .entries.map(({ id }) => id)
        .sort(),
    ).toEqual(['lib_cours', 'lib_notes']);
});

test.each([
  ['', false],
  [', though he has renamed it there', true],
])(
  'a new laptop that reads the founder’s first letter alone hears from the class who was removed since%s',
  async (_what, isRenamed) => {
    const { people, village, groupId } = await Village.of(5);
    const [founder, removed, pupil] = people as [App, App, App];
    // Taken before the removal, so it still names the removed member.
    const first = founder._etatLegacy(groupOn(founder, groupId));
    await founder.removeGroupMember(chatIdForGroup(groupId), idOf(removed));
    await village.quiet();
    // With the founder and the phone away, the truth has to come from people[3] and people[4].
    for (const app of [founder, pupil]) village.leave(app);
    const laptop = village.otherDevice(pupil);
    laptop._mail.behindSince = 0; // what came to the phone directly is not in the mailbox
    await laptop._receiveGroupUpdate(idOf(founder), { ...first, action: 'create' });
    laptop._mail.behindSince = null;
    if (isRenamed) await laptop._receiveGroupUpdate(idOf(removed), { ...first, name: 'Pris', setAt: Date.now() });
    const truth = ids(people.filter(app => app !== removed));
    await eventually(() => expect(groupOn(laptop, groupId).members.toSorted()).toEqual(truth));
  },
);
