/*
 * Plays out what a device must find out after it has missed changes to a group, or after its user
 * has deleted the conversation. Several App instances share a simulated village; one of them
 * misses a removal, some others fall silent or give false answers, and then the device catches up
 * or receives a message. The outcome is compared with the state or the members held by somebody
 * who heard everything. Order matters throughout: old states are read before the removal, and
 * people leave the village only once their change has been made.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, idOf, ids, missing, signedGroup, Village } from '../../../../tests/support/village.ts';
import { manifesteVide } from '../../groups/bibliotheque.ts';
import { signerBibliotheque } from '../../groups/groupe.ts';
import type { LibraryEntry } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { TAILLE_BLOC } from '../../transport/depot.ts';
import { type ChatId, chatIdForGroup, type Envelope, T, type UserId } from '../../transport/protocol.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import type { App } from '../store.ts';
import { removing } from './publishing.ts';

// Code such as makeAmends warns when a version could not be published. The mock is set once and
// keeps such lines out of the output of the tests below.
vi.spyOn(console, 'warn').mockImplementation(() => {});

const writtenBy = (app: App) => ({ id: 'e', from: idOf(app), body: { ct: '' } }) as Envelope;

/** Somebody's altered application gives whoever asks it nothing but this. */
function answering(app: App, groupId: string, ...answers: object[]): void {
  // The handler is replaced as a whole, so the device also stops taking in states that are sent to
  // it: it stays at what it held when this was called. Group updates have a handler of their own
  // and still arrive.
  app._receiveGroupSync = async (from: UserId, { action }) => {
    if (action !== 'state-request') return;
    for (const answer of answers) await app._emit(from, T.GROUP_SYNC, { kind: 'group-sync', groupId, ...answer });
  };
}

// The removed one is marked as online like the two others, so he too may be asked, and his device
// still lists himself. The absent one must end up with the friend's list all the same.
test('who is back after a long absence learns at once who was removed, though the founder is asleep', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, membersOn } = group;
  const [, friend, removed, absent, , other] = people as [App, App, App, App, App, App];
  await missing(group, absent, () => founder.removeGroupMember(chatId, idOf(removed)));
  village.leave(founder);
  for (const one of [friend, removed, other]) absent.presence.set(idOf(one), { online: true, lastSeen: null });
  // The argument is the length of the absence in milliseconds: 8 times the 86,400,000 of a day.
  await absent._catchUpGroups(8 * 86_400_000);
  await village.quiet();
  expect(membersOn(absent)).toEqual(membersOn(friend));
});

// The conversation comes back through a message from the very person who was removed, and he
// answers the questions that follow. Neither his claim that nothing has changed nor his list of
// files may count.
test('who has deleted the conversation does not write to somebody removed since, nor take his file for the teacher’s', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, membersOn } = group;
  const [, , removed, victim] = people as [App, App, App, App];
  // Both lists have version 1, the same document id and the founder as the author of the file.
  // They differ in the hash and in who signed, so only the signature tells the false one from the
  // true one.
  const listing = (by: App, sha256: string) => {
    const document = { id: 'lib_1', author: idOf(founder), ts: 1, sha256, blobId: 'ab'.repeat(16), cle: `${'A'.repeat(43)}=` };
    const file = { name: 'Corrigé', mime: 'application/pdf', size: 10, nbBlocs: 1, tailleBloc: TAILLE_BLOC };
    const entries = [{ ...document, ...file, subject: '', type: 'td', tags: [], pinned: false } as LibraryEntry];
    return signerBibliotheque({ ...manifesteVide(groupId), version: 1, entries }, by.me!.identity.sign.private, idOf(by));
  };
  const manifest = await listing(founder, 'cd'.repeat(32));
  // The true list has to arrive before the conversation is deleted: the last check expects its
  // hash to have outlived both the deletion and the return.
  await victim._receiveGroupSync(idOf(founder), { kind: 'group-sync', action: 'library-update', groupId, manifest });
  await victim.deleteChat(chatId);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const change = { action: 'library-update', manifest: await listing(removed, 'ee'.repeat(32)) };
  answering(removed, groupId, change, { action: 'hello', current: true });
  await victim._receiveMessage(idOf(removed), { kind: 'text', text: 'salut', groupId }, writtenBy(removed));
  // The false list is sent once more without having been asked for, so refusing it as an answer is
  // not enough.
  await removed._emit(idOf(victim), T.GROUP_SYNC, { kind: 'group-sync', groupId, ...change });
  await eventually(() => expect(membersOn(victim)).toEqual(membersOn(founder)));
  expect(victim.bibliothequeDe(chatId).entries.map(({ sha256 }) => sha256)).toEqual(['cd'.repeat(32)]);
});

// At the time of the deletion there is no signed state to compare a later one with. What is kept
// has to take the founder's first state, and then the removal, while the conversation stays
// deleted.
test('who has deleted the conversation before the roles were switched on does not write to somebody removed since', async () => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, removed, victim] = people as [App, App, App];
  const chatId = chatIdForGroup(groupId);
  await founder._receiveGroupSync(idOf(victim), { kind: 'group-sync', action: 'hello', groupId }); // he is sent nothing but states
  await village.quiet();
  await victim.deleteChat(chatId);
  // With no state kept, followDeleted takes a first one only if its owner signed it himself and is
  // known as the founder or as an admin. That is why the founder switches the roles on here; the
  // removal then builds on that state.
  await founder.activerEtatV2(chatId);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  // Two versions have arrived by now, and neither may bring the conversation back: only what is
  // kept of it changes.
  expect(victim.chats.size).toBe(0);
  village.leave(founder);
  answering(removed, groupId);
  await victim._receiveMessage(idOf(removed), { kind: 'text', text: 'salut', groupId }, writtenBy(removed));
  // Nothing is awaited here: the list must be right at the moment the message has brought the
  // conversation back, as an answer written at once would go to whoever is on it.
  expect(victim.chats.get(chatId)!.members).toEqual(ids(people.filter(app => app !== removed)));
});

test('who has deleted the conversation of a group without roles learns of a removal that he has missed when it is back', async () => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, removed, victim] = people as [App, App, App];
  const chatId = chatIdForGroup(groupId);
  await victim.deleteChat(chatId);
  // The reader's handler is set aside and put back after the removal, so that this one update is
  // lost for good. Unlike in the test before, what he kept is out of date when the conversation
  // returns, and he has to learn of the removal from others; hence the repeated check at the end.
  const { _receiveGroupUpdate: hear } = victim;
  victim._receiveGroupUpdate = async () => {};
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  victim._receiveGroupUpdate = hear;
  await victim._receiveMessage(idOf(removed), { kind: 'text', text: 'salut', groupId }, writtenBy(removed));
  await eventually(() => expect(victim.chats.get(chatId)!.members).toEqual(ids(people.filter(app => app !== removed))));
});

// The removal arrives as a version whose predecessor is unknown here. followDeleted must not drop
// it for the gap: a version that was refused as skipped is still taken if it holds over the kept
// one.
test('who has deleted the conversation hears of a removal though he has missed the change before it', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder } = group;
  const [, , removed, reader] = people as [App, App, App, App];
  await reader.deleteChat(chatId);
  await missing(group, reader, () => founder.renameGroup(chatId, 'Vacances'));
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  // Only the id is passed in, so the members of the new conversation can come from nowhere but
  // what was kept of the deleted one.
  expect(reader._ensureGroupChat({ groupId }).members).not.toContain(idOf(removed));
});

// The reader knew of the removal before he deleted the conversation. In the second case the
// removed one has been let in again, which the reader missed, so at first both cases look the same
// to him and only the others can tell them apart.
test.each([
  ['he is still out, as another member says', false],
  ['others have let him in again, as they say', true],
])(
  'who was removed from a group without roles does not come back to whoever has deleted the conversation by his word: %s',
  async (_how, isBack) => {
    const group = await Village.of(5);
    const { people, village, groupId } = group;
    const [founder, removed, reader] = people as [App, App, App];
    const chatId = chatIdForGroup(groupId);
    await founder.removeGroupMember(chatId, idOf(removed));
    await village.quiet();
    await reader.deleteChat(chatId);
    if (isBack) await missing(group, reader, () => founder.addGroupMembers(chatId, [idOf(removed)]));
    const others = people.filter(app => ![removed, reader].includes(app));
    // With the founder and the two remaining members gone, the reader has nobody to ask but the
    // removed one himself.
    for (const app of others) village.leave(app);
    await removed.renameGroup(chatId, 'Classe 3B');
    await village.quiet();
    expect(reader.chats.size).toBe(0);
    await reader._receiveMessage(
      idOf(removed),
      { kind: 'text', text: 'salut', groupId, chatName: 'Classe 3B' },
      writtenBy(removed),
    );
    await village.quiet();
    // The conversation is back, but with what was known before: the old name instead of 'Classe
    // 3B', and four members without the writer. His message is not shown either. `others` begins
    // with the founder, who is already named, hence the slice.
    expect(reader.chats.get(chatId)).toMatchObject({ name: 'Classe', members: ids([founder, reader, ...others.slice(1)]) });
    expect(reader.messagesOf(chatId)).toEqual([]);
    for (const app of others) await village.comeBack(app);
    // Once the others can answer, their word decides: he is a member again exactly if they had let
    // him in.
    await eventually(() => expect(reader.chats.get(chatId)!.members.includes(idOf(removed))).toBe(isBack));
  },
);

// Here an ordinary member does the removing, and the founder is not there to confirm it. The
// reader's device must still heed it while the conversation is deleted, or the message would
// appear.
test('whom a member removes from a group without roles writes nothing to who has deleted it, the founder asleep', async () => {
  const { people, village, groupId } = await Village.of(5);
  const [founder, removed, reader, other] = people as [App, App, App, App];
  const chatId = chatIdForGroup(groupId);
  village.leave(founder);
  await reader.deleteChat(chatId);
  await other.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await reader._receiveMessage(idOf(removed), { kind: 'text', text: 'salut', groupId }, writtenBy(removed));
  expect(reader.messagesOf(chatId)).toEqual([]);
});

// Of nine people two are removed while the third is absent. In one case they stay silent when
// asked, and one of them has sent a version of his own; in the other they are marked as online and
// claim that nothing has changed. Neither may end the search before a true member has answered.
test.each([
  ['one of them has sent a version of his own before', true],
  ['they are the first to answer, and say that nothing has changed', false],
])('who was away for long learns who was removed, the founder being away, though %s', async (_how, isForged) => {
  const group = await signedGroup(9);
  const { people, village, chatId, groupId, founder, stateOn, membersOn } = group;
  const [, , absent, ...removed] = people.slice(0, 5) as [App, App, App, ...App[]];
  await missing(group, absent, async () => {
    for (const one of removed) await founder.removeGroupMember(chatId, idOf(one));
  });
  village.leave(founder);
  for (const one of removed) {
    answering(one, groupId, ...(isForged ? [] : [{ action: 'hello', current: true }]));
    if (!isForged) absent.presence.set(idOf(one), { online: true, lastSeen: null });
  }
  if (isForged) {
    // It is built on what the absent one holds, where its author is still a member, so by that
    // state alone he cannot be told from an entitled one.
    const etat = await forge(removed[0]!, stateOn(absent), { name: 'x' });
    await absent._receiveGroupSync(idOf(removed[0]!), { kind: 'group-sync', action: 'state', groupId, etat });
  }
  await absent._catchUpGroups(10 * 86_400_000);
  // The last of the nine was there for both removals, so his list is the measure while the founder
  // is away.
  await eventually(() => expect(membersOn(absent)).toEqual(membersOn(people[8]!)));
});

// Two admins remove each other, and the group is split: for two people the honest one is out, for
// the others he still leads. The split has to heal in favour of the honest one, though the version
// against him has by far the higher number.
test('an admin who was removed does not stay with those to whom he had another one removed before', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, honest, accomplice, ...misled] = people as App[] as [App, App, App, App, App, ...App[]];
  for (const one of [rogue, honest]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  // The removal is dressed up as a weighty one: the reign is two above the current one, the honest
  // admin is entered in `lowered` at that same reign, and the version number is 9000 ahead.
  const reign = held.reign! + 2;
  const lowered = { ...held.lowered, [idOf(honest)]: reign };
  const etat = await forge(rogue, held, { ...removing(idOf(honest))(held), reign, lowered }, held.version + 9000);
  // Only the last two people get it, and the others go on with the honest admin.
  for (const one of misled) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  answering(rogue, group.groupId);
  await honest.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  await accomplice._envoyerEtat(accomplice.chats.get(chatId)!, idOf(honest), etat);
  // The version that settles the matter has to be numbered above the one 9000 ahead, as lower
  // numbers could look outdated to those who took that one.
  await eventually(() => expect(stateOn(founder).version).toBeGreaterThan(etat.version));
  // The founder had asked for it before he learnt of the later one
  await misled[0]!._envoyerEtat(misled[0]!.chats.get(chatId)!, idOf(founder), etat);
  await village.quiet();
  expect(stateOn(misled[0]!)).toEqual(stateOn(founder));
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

// Nothing is false here except the pace of the numbers. The absent one holds a low number and is
// offered one more than 18,000 higher, with the founder unable to vouch for it; the distance alone
// must not make him refuse it.
test('who was away learns of a removal though a moderator has driven the numbers far ahead meanwhile, and the founder is away', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = group;
  const [, , admin, absent, removed] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(founder);
  await missing(group, absent, async () => {
    for (const slowModeSeconds of [5, 10]) {
      // The state is read anew in each round, so the second jump starts from the first: twice 9000
      // makes 18,000, and the removal comes on top of that. The check below makes sure that the
      // admin really took both.
      const held = stateOn(admin);
      const etat = await forge(moderator, held, { permissions: { ...held.permissions, slowModeSeconds } }, held.version + 9000);
      await admin._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
    }
    await admin.removeGroupMember(chatId, idOf(removed));
  });
  expect(stateOn(admin).version).toBeGreaterThan(18_000);
  await absent._catchUpGroups(10 * 86_400_000);
  await eventually(() => expect(membersOn(absent)).toEqual(membersOn(admin)));
});

// In the group of five nobody is left awake but the moderator, the absent one and the removed one;
// in the group of seven there are two more members.
test.each([7, 5])('a moderator tells who was away of a removal while all who lead a group of %i are asleep', async count => {
  const group = await signedGroup(count);
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , admin, absent, removed] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await missing(group, absent, async () => {
    await admin.removeGroupMember(chatId, idOf(removed));
    await village.quiet();
    // The moderator's own change comes after the removal, so the newest state bears his signature,
    // not that of the admin who removed somebody. The absent one has to accept it with both
    // changes.
    await moderator.setSlowMode(chatId, 30);
  });
  for (const leading of [founder, admin]) village.leave(leading);
  await absent._catchUpGroups(10 * 86_400_000);
  await eventually(() => expect(stateOn(absent)).toEqual(stateOn(moderator)));
});

// Three people vouch for the same invented version, so their number alone must not convince the
// absent one. By the state he holds, its author is a moderator only, and the version itself is
// what makes him an admin.
test('a removed moderator and two friends show who was away no group of their own while all who lead it are asleep', async () => {
  const group = await signedGroup(7);
  const { people, village, groupId, chatId, founder, moderator: rogue, stateOn } = group;
  const [, , admin, absent, friend, other] = people as [App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // It has to be read before the removal: this is the last state that has him as a member, and the
  // invented one grows out of it.
  const old = stateOn(rogue);
  await missing(group, absent, () => admin.removeGroupMember(chatId, idOf(rogue)));
  for (const silent of [founder, admin, friend, other]) village.leave(silent);
  const members = [founder, rogue, friend, other, absent].map(idOf);
  const roles = { [idOf(founder)]: 'admin', [idOf(rogue)]: 'admin' } as const;
  const etat = await forge(rogue, old, { members, roles, name: 'Faux' }, old.version + 30);
  await absent._catchUpGroups(10 * 86_400_000);
  for (const one of [friend, other, rogue])
    await absent._receiveGroupSync(idOf(one), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(stateOn(absent).name).toBe('Classe');
});

// The absent one is an admin himself, so his device could publish in his name whatever the false
// version makes it believe. Neither he nor anybody else may end up with it.
test.each([
  ['', false],
  [', and does not mislead him, though the founder is away now', true],
])(
  'a removed admin throws nobody out through an admin who was away for long%s',
  async (_, isAway) => {
    const group = await signedGroup(7);
    const { people, village, groupId, chatId, founder, stateOn } = group;
    const [, , rogue, absent] = people as [App, App, App, App];
    for (const admin of [rogue, absent]) {
      await founder.setRole(chatId, idOf(admin), 'admin');
      await village.quiet();
    }
    const old = stateOn(rogue);
    await missing(group, absent, async () => {
      await founder.removeGroupMember(chatId, idOf(rogue));
      await founder.renameGroup(chatId, 'Examens');
    });
    if (isAway) village.leave(founder);
    answering(rogue, groupId, { action: 'hello', current: true });
    const members = ids([founder, rogue, absent]);
    const reign = old.reign! + 1;
    // Whoever is not among the three is entered as lowered at the new reign, as if removed for
    // good: four of the seven people.
    const lowered = Object.fromEntries(old.members.filter(id => !members.includes(id)).map(id => [id, reign]));
    const roles = Object.fromEntries(members.map(id => [id, old.roles[id]!]));
    const etat = await forge(rogue, old, { members, roles, lowered, reign, inviteEpoch: 5 });
    // The false version comes out of the mailbox in the midst of the first pull, before the device
    // has had a chance to ask anybody. The pull then reports that nothing else is waiting.
    const pullMailbox = async () => {
      await absent._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
      return { envelopes: [], seq: 0, count: 0, pending: 0 };
    };
    absent.net = { isOnline: true, pullMailbox } as any;
    // The last complete pull is set eight days back, so the device itself has to notice from the
    // clock that it was away for long.
    await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
    await absent.pullMailbox();
    // In amends.ts a turn lasts 5000 and the random pause stays below 2000, so somebody with turn
    // 1 acts before 7000. Ten seconds leave time for that and for what follows from it.
    await new Promise(resolve => setTimeout(resolve, 10_000)); // by then he would have put it right
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, state => {
      // The invented version set the invite epoch to 5, so a 0 shows that no part of it got
      // through, not only that the members are right.
      expect([state.name, state.members.toSorted(), state.inviteEpoch]).toEqual(['Examens', ids(rest), 0]);
    });
  },
  40_000,
);

// The absent one acts right after catching up, and what he publishes would carry a false state to
// everybody if he had taken it for a base. Leaving the group is such a change too.
test.each<[string, number, (app: App, chatId: ChatId) => Promise<unknown>]>([
  ['an admin who was away for long and renames the group at once', 3, (app, chatId) => app.renameGroup(chatId, 'Examens')],
  ['one who leaves it at once', 3, (app, chatId) => app.leaveGroup(chatId)],
  ['the founder, who was away himself', 0, (app, chatId) => app.renameGroup(chatId, 'Examens')],
])(
  'a removed admin is not back, nor anybody gone, through %s',
  async (_, at, change) => {
    const group = await signedGroup(7, { outsiders: 1 });
    const { people, village, groupId, chatId, founder, stateOn } = group;
    const [rogue, admin, invented] = [people[2]!, people[4]!, people[7]!];
    for (const one of [2, 3, 4]) {
      await founder.setRole(chatId, idOf(people[one]!), 'admin');
      await village.quiet();
    }
    const absent = people[at]!;
    const old = stateOn(rogue);
    await missing(group, absent, () => admin.removeGroupMember(chatId, idOf(rogue)));
    for (const one of [rogue, invented]) answering(one, groupId, { action: 'hello', current: true });
    // When the founder is the absent one his id occurs twice, and the filter keeps the first:
    // three members then, four otherwise. The last is an outsider who never was in the group.
    const members = [...ids([founder, rogue, absent]), idOf(invented)].filter((id, n, all) => all.indexOf(id) === n);
    const reign = old.reign! + 5;
    const gone = old.members.filter(id => !members.includes(id));
    const etat = await forge(rogue, old, {
      members,
      roles: Object.fromEntries(members.map(id => [id, 'admin' as const])),
      keys: { [idOf(invented)]: (await rogue._empreinteDe(idOf(invented)))! },
      lowered: Object.fromEntries(gone.map(id => [id, reign])),
      reign,
    });
    // These two lines put the device into the state of one that is back and knows that it is
    // behind, before the false version reaches it. Otherwise it would be judged as on an ordinary
    // day.
    absent._noteReturn();
    absent._groups.isBehind = true;
    await absent._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
    await absent._catchUpGroups(8 * 86_400_000);
    await change(absent, chatId);
    // The outsider at index 7 is cut off, and one who has left no longer has the conversation and
    // drops out as well. In that case nobody has renamed the group, so the name expected below is
    // still 'Classe'.
    const rest = people.slice(0, 7).filter(app => app !== rogue && app.chats.has(chatId));
    await agreed(group, rest, state => {
      expect(state.members.toSorted()).toEqual(ids(rest));
      expect(state.name).toBe(rest.includes(absent) ? 'Examens' : 'Classe');
    });
  },
  40_000,
);

// The false version goes to the absent one alone: by it he is out, while for everybody else he is
// still a member. He must nevertheless find his way to the true state, in which it is the author
// who is gone.
test('who was away for long learns that an admin was removed who had left him out of the group for him alone', async () => {
  const group = await signedGroup(5);
  const { people, village, groupId, chatId, founder, stateOn, membersOn } = group;
  const [, , rogue, absent] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  const reign = held.reign! + 1;
  const lowered = { ...held.lowered, [idOf(absent)]: reign };
  const etat = await forge(rogue, held, { ...removing(idOf(absent))(held), reign, lowered });
  await absent._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  await missing(group, absent, () => founder.removeGroupMember(chatId, idOf(rogue)));
  // Without this the test could pass for the wrong reason: he must still list the removed admin
  // before he begins to catch up.
  expect(membersOn(absent)).toContain(idOf(rogue));
  await absent._catchUpGroups(8 * 86_400_000);
  await eventually(() => expect(membersOn(absent)).toEqual(membersOn(founder)));
});

// Only two members remain, so while the founder is away there is nobody to tell the pupil. He does
// not catch up by himself here: it is the founder's question that has to bring him the removal.
test('a pupil whom nobody could tell of a removal hears of it when the founder is back, who asks him what has changed', async () => {
  const group = await signedGroup(3);
  const { people, village, founder, chatId, membersOn } = group;
  const [, removed, absent] = people as [App, App, App];
  await missing(group, absent, () => founder.removeGroupMember(chatId, idOf(removed)));
  await founder._catchUpGroups(8 * 86_400_000);
  await village.quiet();
  expect(membersOn(absent)).toEqual(ids([founder, absent]));
});

test('a founder who was away as long does not tell a member that nothing has changed', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , admin, removed, absent] = people as [App, App, App, App, App];
  for (const one of [moderator, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const away = [founder, moderator, absent];
  // Each step wraps the one before: the removal is made inside the founder's absence, that inside
  // the moderator's, and that inside the absent member's. So all three miss the same change, and
  // the final call sets it off.
  await away.reduce<() => Promise<unknown>>(
    (what, one) => () => missing(group, one, what),
    () => admin.removeGroupMember(chatId, idOf(removed)),
  )();
  // They ask at the same time, so the member may well reach the founder or the moderator while
  // these are still behind. An answer from them that nothing has changed would leave him with the
  // old state.
  await Promise.all(away.map(one => one._catchUpGroups(8 * 86_400_000)));
  await eventually(() => expect(stateOn(absent)).toEqual(stateOn(admin)));
});

test('a page that was asking others when its computer went to sleep asks them anew when it wakes after a long absence', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn, membersOn } = group;
  const [, , admin, removed, asleep] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  village.leave(asleep); // nobody else keeps the founder waiting
  await founder._catchUpGroups(8 * 86_400_000);
  await village.quiet();
  // The first search is still open because somebody who was asked does not answer. The point of
  // the test is that this unfinished search must not stand in for a new one after the long sleep.
  expect(founder._groups.pursuits.has(chatId)).toBe(true);
  await missing(group, founder, () => admin.removeGroupMember(chatId, idOf(removed)));
  expect(membersOn(founder)).toContain(idOf(removed));
  await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
  // The mailbox is empty, so no message can tell the founder of the removal: only the eight days
  // since the last complete pull can make him ask again.
  founder.net = { isOnline: true, pullMailbox: async () => ({ envelopes: [], seq: 0, count: 0, pending: 0 }) } as any;
  await founder.pullMailbox();
  await eventually(() => expect(stateOn(founder)).toEqual(stateOn(admin)));
});
