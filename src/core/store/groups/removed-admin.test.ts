/*
 * Plays through group disputes among several App instances that exchange messages over one
 * village, mostly about a member whose signed state claims a higher reign or version than the
 * others have. The usual path is to give out roles, wait for village.quiet(), read a state with
 * stateOn, alter and sign it with forge, hand it to others through _envoyerEtat or
 * _receiveGroupSync, and then remove its author. What counts at the end is what the remaining
 * devices hold, checked with agreed or eventually because they may need several more exchanges to
 * settle. The waits matter: a state read before the village is quiet may lack the roles just
 * given. Several tests swap _receiveGroupSync on an app to make it deaf, and where it must hear
 * again they put the kept function back.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, hideFrom, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import { ROLES } from '../../groups/groupe.ts';
import { isMember } from '../../groups/precedence.ts';
import type { GroupState } from '../../groups/types.ts';
import type { App } from '../store.ts';
import { removing } from './publishing.ts';

// Silences warnings for all the tests below; none of them asserts on what is logged.
vi.spyOn(console, 'warn').mockImplementation(() => {});

/**
 * Derived from what signedGroup resolves to, so the shared helpers below follow the village
 * support when its shape changes.
 */
type Group = Awaited<ReturnType<typeof signedGroup>>;

test('who counted ahead among the others is gone for everybody when the founder removes him', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, moderator } = group;
  hideFrom(moderator, founder);
  // Five changes in a row take the moderator's own count ahead while the founder is kept apart
  // from him, so the founder's removal starts from a lower number than the others already hold.
  for (let seconds = 1; seconds <= 5; seconds++) await moderator.setSlowMode(chatId, seconds);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(moderator));
  await founder.renameGroup(chatId, 'Examens');
  const rest = people.filter(app => app !== moderator);
  // toSorted works on a copy, so comparing does not reorder the list an app is holding. Sorting is
  // needed because devices may list the same members in a different order.
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test('an admin who counted ahead before he was removed is gone too, and what he did behind the founder’s back', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, victim] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  // The spread takes the victim out, and the later fields go on top: reign jumps to 9000 and the
  // victim's mark in lowered carries the same 9000, so the removal looks as recent as the state
  // itself. The version goes up by just one, so it is the reign that puts this state far ahead.
  const ahead = { ...removing(idOf(victim))(held), reign: 9000, lowered: { [idOf(victim)]: 9000 }, name: 'Pris' };
  const etat = await forge(rogue, held, ahead, held.version + 1);
  // slice(1) passes over the founder, who first meets the consequences when he removes the rogue.
  for (const app of people.slice(1)) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  // Proves that the others took the forged state over. Without this the test would also pass if
  // they had refused it from the start, and the removal would have had nothing to undo.
  expect(stateOn(people[4]!).name).toBe('Pris');
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  // Both deeds must be undone together: the name is Classe again, and rest still includes the
  // victim whom the forged state had put out.
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Classe', ids(rest)]));
});

test('an admin who counted ahead is gone for all who are there, though no other admin is and the founder hears nobody any more', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , rogue, , , , newcomer] = people as App[] as [App, App, App, App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  // From here on the founder can still send but takes nothing in, so he cannot learn how far the
  // rogue has counted and cannot answer with a higher number himself.
  founder._receiveGroupSync = async () => {};
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 20 });
  // The seventh person is an outsider at this point, so the forged state goes to the first six,
  // less its author.
  for (const app of people.slice(0, 6)) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  // The moderator admits the newcomer on top of the forged state. The later removal therefore
  // competes with a version signed by somebody who is still a member, not just with the rogue's
  // own.
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  // The founder is deaf and so cannot be asked for the result, but he is still a member: ids(rest)
  // has to contain him, and the newcomer as well.
  const hearing = rest.filter(app => app !== founder);
  await agreed(group, hearing, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test.each([
  ['goes on with this', false],
  ['takes him out again', true],
])('whom a moderator lets in as an admin is removed who had counted ahead stays, though that one %s', async (_what, isOut) => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , rogue, admin, , , newcomer] = people as [App, App, App, App, App, App, App];
  // Waiting inside the loop lets the first appointment reach everybody before the second is made,
  // so the two do not cross.
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  village.leave(founder);
  // Sends a state in the rogue's name to the whole list, except himself and one person who is to
  // know nothing of it, and returns once the village is quiet.
  const show = async (etat: GroupState, hidden?: App) => {
    for (const app of people)
      if (app !== rogue && app !== hidden) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
    await village.quiet();
  };
  const held = stateOn(moderator);
  // The other admin is left out here, so he removes the rogue from a state that knows nothing of
  // the 20 extra steps.
  await show(await forge(rogue, held, { reign: held.reign! + 20 }), admin);
  await admin.removeGroupMember(chatId, idOf(rogue));
  // There is no wait between the removal and this admission, so the moderator may let the newcomer
  // in before the removal has settled on his device.
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(newcomer)], { capacite: 'approve' });
  const last = stateOn(moderator);
  // Built on the moderator's latest state, so it follows the admission. With isOut it takes the
  // newcomer out again; otherwise the changes are empty and the rogue merely signs the same
  // content anew.
  await show(await forge(rogue, last, isOut ? removing(idOf(newcomer))(last)! : {}));
  const rest = people.filter(app => app !== rogue && app !== founder);
  // The same list is expected in both cases: the newcomer is part of rest and stays even where the
  // rogue took him out. The founder is away and is not asked, yet he remains a member.
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids([founder, ...rest])));
});

/** Somebody comes back for so long that others get what he has changed, and hears nothing himself. */
async function lookIn({ village }: Group, app: App): Promise<void> {
  // The order matters. The app is made deaf before it comes back, or it would learn what happened
  // meanwhile, and it gets its hearing again after it has left, so nothing slips in between.
  const hear = app._receiveGroupSync;
  app._receiveGroupSync = async () => {};
  await village.comeBack(app);
  village.leave(app);
  app._receiveGroupSync = hear;
}

test('an admin who counted ahead is gone for all who are there when another one removes him and closes the lid at once', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, moderator, stateOn, membersOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  for (const app of [founder, admin]) village.leave(app);
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 20 });
  // The founder and the other admin have left before this is sent, so the removal below is made by
  // somebody who was not there when the reign jumped.
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  // Makes the moderator sign a version on top of the forged one, so the high count now stands
  // under the name of a member who is not being removed.
  await moderator.setSlowMode(chatId, 30);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await lookIn(group, admin);
  const rest = people.filter(app => app !== rogue);
  // The admin has gone again and the founder never came back, so these devices must reach the
  // result among themselves. The two absentees still belong in the expected member list.
  const there = rest.filter(app => app !== admin && app !== founder);
  await eventually(() => {
    for (const app of there) expect(membersOn(app)).toEqual(ids(rest));
  });
  // The removed one goes on writing from his own device. Once the absentees are back the name must
  // still be Classe, so this rename may not win with any of them.
  await rogue.renameGroup(chatId, 'Pris');
  for (const app of [admin, founder]) await village.comeBack(app);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Classe', ids(rest)]));
});

test('an admin who counted ahead is gone for all who are there, though he writes that one who has deleted his account has decided more', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn, membersOn } = group;
  const [, , rogue, admin, former] = people as App[] as [App, App, App, App, App];
  for (const one of [rogue, admin, former]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  await former.setSlowMode(chatId, 10);
  await village.quiet();
  for (const app of [founder, admin, former]) village.leave(app);
  // Stands for a deleted account: no device has the contact any more, and each lookup is answered
  // with status 404. That differs from the plain offline error used further down, which says
  // nothing about whether the account exists.
  for (const { contacts } of people) contacts.delete(idOf(former));
  const unknown = Object.assign(new Error('inconnu'), { status: 404 });
  for (const app of people) app.lookup = () => Promise.reject(unknown);
  const held = stateOn(rogue);
  const reign = held.reign! + 20;
  // Copies the charter entry of the deleted account and raises its reign to the number the forged
  // state itself claims, held.reign + 20, so the rogue does not seem to be the one who stands
  // highest.
  const charters = { ...held.charters, [idOf(former)]: { ...held.charters![idOf(former)]!, reign } };
  const etat = await forge(rogue, held, { reign, charters });
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await admin.removeGroupMember(chatId, idOf(rogue));
  await lookIn(group, admin);
  // Of the six, the founder, the admin and the former one are away and the rogue is out, which
  // leaves the second and the sixth to be asked.
  for (const app of [people[1]!, people[5]!]) await eventually(() => expect(membersOn(app)).not.toContain(idOf(rogue)));
});

test.each([
  ['the founder', false],
  ['an admin, of whom the directory tells nothing now,', true],
])('whom %s has removed stays out though an admin who has not heard of it removes another one', async (_who, isUnknown) => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn, membersOn } = group;
  const [, , other, admin, removed, pupil, third] = people as [App, App, App, App, App, App, App];
  for (const one of [other, admin, third]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  village.leave(admin);
  // The admin acts after he has left, so his removal is based on a member list that still holds
  // the person who is removed on the next line. Neither of the two removals knows of the other.
  await admin.removeGroupMember(chatId, idOf(other));
  await (isUnknown ? third : founder).removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  for (const one of [founder, third]) village.leave(one);
  await other.renameGroup(chatId, 'Examens');
  await village.quiet();
  village.leave(other);
  // Without the contact the pupil would have to look the third one up, and the lookup then fails
  // as offline. In the founder's case the contact stays.
  if (isUnknown) pupil.contacts.delete(idOf(third));
  pupil.lookup = () => Promise.reject(new Error('offline'));
  await lookIn(group, admin);
  // The admin's version would bring the removed one back, as its list dates from before. The pupil
  // must keep what he has: the name Examens and six of seven members, with the removed one out and
  // the admin's own target still in.
  expect([stateOn(pupil).name, membersOn(pupil)]).toEqual(['Examens', ids(people.filter(app => app !== removed))]);
});

test('what an admin sets in the moment in which one who had counted ahead is removed holds, though the founder leaves', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  // Both numbers go up by 20 here, and the founder is left out of the sending, so he learns of the
  // jump from the others and not from its author.
  const etat = await forge(rogue, held, { reign: held.reign! + 20 }, held.version + 20);
  for (const app of people) {
    if (![rogue, founder].includes(app)) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  }
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet(); // by then the others have told him how far that one had counted
  village.leave(founder);
  await admin.renameGroup(chatId, 'Examens');
  // The founder has left but his device goes on working on its copy. Waiting until his reign has
  // passed the forged one makes sure that two versions above it exist, his and the admin's, before
  // he returns; the admin's new name must survive their meeting.
  await eventually(() => expect(stateOn(founder).reign).toBeGreaterThan(etat.reign!)); // as the other admin's version does
  await village.comeBack(founder);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Examens', ids(rest)]));
});

test.each([
  ['', false],
  [', and others have deleted the conversation since', true],
])('whom the founder has removed stays out though an admin has taken him out of the records%s', async (_what, isDeleted) => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue, removed, pupil] = people as [App, App, App, App, App, App];
  for (const one of [admin, rogue]) await founder.setRole(chatId, idOf(one), 'admin');
  await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  // Kept for later: signed by an honest admin under the name Examens, and older than the removal,
  // so it still lists the one who is going to be removed.
  const old = stateOn(admin);
  await founder.renameGroup(chatId, 'Classe');
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const held = stateOn(rogue);
  // Builds a new table and leaves the given one alone, since held is still needed unchanged for
  // the other fields.
  const without = <T>(table: Record<string, T>) =>
    Object.fromEntries(Object.entries(table).filter(([id]) => id !== idOf(removed)));
  const records = { keys: without(held.keys), lowered: without(held.lowered!) };
  // Wipes the traces of the removal that the state carries: the person's key, his mark in lowered,
  // and all charters. The numbers go up by 2 so that the others prefer this version.
  const etat = await forge(rogue, { ...held, ...records }, { reign: held.reign! + 2, charters: {} }, held.version + 2);
  const rest = people.filter(app => app !== removed && app !== rogue);
  for (const one of rest) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  // The admin must really have adopted the version without the records, or the replay below would
  // prove nothing.
  expect(stateOn(admin).signature).toBe(etat.signature);
  // Purging the conversation and opening it again under the same groupId leaves these devices
  // without what they remembered of the removal. In the first case the loop runs over an empty
  // list and nothing is deleted.
  for (const one of isDeleted ? rest : []) {
    await one._purgerConversation(chatId);
    one._ensureGroupChat({ groupId: group.groupId });
  }
  await village.quiet();
  // Plays the old state to the others, the one that names the removed person as a member.
  for (const one of rest) if (one !== pupil) await pupil._envoyerEtat(pupil.chats.get(chatId)!, idOf(one), old);
  await village.quiet();
  // That something did not happen can be judged only after all corrections have ended: none may be
  // running in amending and none may be waiting in amends on any remaining device.
  await eventually(() => expect(rest.every(app => !app._groups.amending.size && !app.chats.get(chatId)!.amends)).toBe(true));
  // Looks through everything ever sent, not just the final states, so a version that brought him
  // back for a moment is found too. For a message without etat the comparison is undefined >
  // number, which is false, so members is never read on it.
  const isBack = ({ body }: (typeof village.sent)[number]) =>
    body.etat?.version > etat.version && body.etat.members.includes(idOf(removed));
  expect(village.sent.some(isBack)).toBe(false);
});

test('a removed admin demotes nobody by writing that it was done long ago, when others led the group', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , admin, rogue, other] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await admin.renameGroup(chatId, 'Examens');
  await village.quiet();
  // The reign is read before the rogue and the other one become admins, so this mark claims a
  // demotion that lies before the promotion it is meant to cancel.
  const lowered = { [idOf(other)]: stateOn(admin).reign! };
  for (const one of [rogue, other]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  const roles: GroupState['roles'] = { ...held.roles, [idOf(other)]: 'member' };
  const etat = await forge(rogue, held, { roles, lowered, reign: held.reign! + 6 }, held.version + 6);
  const rest = people.filter(app => app !== rogue);
  for (const one of rest.slice(1)) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(one), etat);
  await village.quiet();
  hideFrom(rogue, ...people);
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  // No device may be preparing to pass on a mark from the forged state. The fallback to an empty
  // object covers devices that have no amends at all.
  for (const app of rest) expect(Object.keys(app.chats.get(chatId)!.amends?.lowered ?? {})).toEqual([]);
  await agreed(group, rest, state => expect([isMember(state, idOf(rogue)), state.roles[idOf(other)]]).toEqual([false, 'admin']));
});

test('an admin who writes into his last version that he has been forgiven is gone all the same', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  // He writes a mark against himself at 9000, the same number as the reign, so that a later
  // removal finds an entry for him already there. The founder is again left out of the sending.
  const etat = await forge(rogue, held, { reign: 9000, lowered: { [idOf(rogue)]: 9000 }, name: 'Pris' });
  for (const app of people.slice(1)) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ name, members }) => expect([name, members.toSorted()]).toEqual(['Classe', ids(rest)]));
});

test('a removed admin who writes that he has been forgiven removes nobody through another one who has missed it', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , rogue, misled, pupil] = people as [App, App, App, App, App];
  for (const one of [rogue, misled]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  await missing(group, misled, () => founder.removeGroupMember(chatId, idOf(rogue)));
  // His own mark stands at 8999, one below the pupil's 9000, so it reads as if his affair had been
  // settled before he removed the pupil.
  const lowered = { [idOf(rogue)]: 8999, [idOf(pupil)]: 9000 };
  const etat = await forge(rogue, held, { ...removing(idOf(pupil))(held), reign: 9000, lowered }, 9000);
  // Handed directly to the one admin who has not heard of the removal, so the check that follows
  // concerns his reaction alone.
  await misled._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  // The misled admin must not take up the pupil's removal as something of his own to carry on,
  // because it would then reach the others under the name of an admin in good standing.
  expect(Object.keys(misled.chats.get(chatId)!.amends?.lowered ?? {})).not.toContain(idOf(pupil));
});

test('an admin who writes that the founder has been removed keeps nobody who was away from him', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, absent] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  hideFrom(rogue, absent);
  const held = stateOn(rogue);
  // Replaces the whole lowered table with a single mark against the founder, at reign 1. If it
  // were believed, the founder's later removal of the rogue could be dismissed as coming from
  // somebody put lower.
  const etat = await forge(rogue, held, { reign: held.reign! + 1, lowered: { [idOf(founder)]: 1 } });
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  await agreed(group, [founder, people[4]!, absent], ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

/** The fifth person is away for longer than the mailbox keeps anything while the fourth becomes an admin. */
async function promoteBehind({ people, village, chatId, founder }: Group, before?: () => Promise<unknown>): Promise<void> {
  const absent = people[4]!;
  const hear = absent._receiveGroupSync;
  absent._receiveGroupSync = async () => {};
  // The optional step runs while the fifth person is already deaf, so he hears of neither that
  // step nor the promotion.
  await before?.();
  await founder.setRole(chatId, idOf(people[3]!), 'admin');
  // The messages have to arrive while he is still deaf. If hearing were restored first, they would
  // merely reach him late and he would have missed nothing.
  await village.quiet();
  absent._receiveGroupSync = hear;
}

/** An admin writes that another one was lowered, and one member does not hear of it. */
async function slander({ people, chatId, stateOn }: Group, rogue: App, honest: App, absent: App): Promise<void> {
  const held = stateOn(rogue);
  // The state and the mark get the same new number, and the earlier marks are kept, so the claim
  // differs from the true state in this one entry.
  const reign = held.reign! + 1;
  const etat = await forge(rogue, held, { reign, lowered: { ...held.lowered, [idOf(honest)]: reign } });
  const others = people.filter(app => app !== rogue && app !== absent);
  // Returns without waiting for delivery; a caller that builds on the result has to wait for the
  // village itself.
  for (const app of others) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
}

test.each<[string, (group: Group, rogue: App, honest: App, absent: App) => Promise<unknown>]>([
  ['another one has written that he was lowered', slander],
  [
    'another one has written so, and he has deleted the conversation since',
    async (group, rogue, honest, absent) => {
      await slander(group, rogue, honest, absent);
      await group.village.quiet();
      // The slandered admin loses his own record of the conversation, so he cannot simply show the
      // absent one what he had before.
      await honest._purgerConversation(group.chatId);
      honest._ensureGroupChat({ groupId: group.groupId });
    },
  ],
  [
    'he was no admin for a while',
    async group => {
      // Both the demotion and the new promotion happen while the fifth person is deaf. His copy
      // still calls the fourth an admin, but by an appointment that no longer counts.
      const demote = () => group.founder.setRole(group.chatId, idOf(group.people[3]!), 'member');
      await promoteBehind(group, demote);
    },
  ],
  [
    'he has become one meanwhile',
    async group => {
      // Here the wait lets the demotion arrive before the fifth person goes deaf. He knows the
      // fourth as a plain member and misses just the promotion.
      await group.founder.setRole(group.chatId, idOf(group.people[3]!), 'member');
      await group.village.quiet();
      await promoteBehind(group);
    },
  ],
])('an admin’s removal reaches who was away while the founder is, though %s', async (_what, change) => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, membersOn } = group;
  const [, , rogue, honest, absent] = people as [App, App, App, App, App];
  for (const admin of [rogue, honest]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  await change(group, rogue, honest, absent);
  await village.quiet();
  // With the founder gone nobody can confirm the honest admin's role at first hand; the absent one
  // has to be convinced by what the admin and the others can show him.
  village.leave(founder);
  await honest.removeGroupMember(chatId, idOf(rogue));
  await eventually(() => expect(membersOn(absent)).not.toContain(idOf(rogue)));
});

test('an admin who was none for a while is heard by who has missed it, though he answers nobody and the founder is away', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, founder, membersOn } = group;
  const [, , removed, admin, absent] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await promoteBehind(group, () => founder.setRole(chatId, idOf(admin), 'member'));
  village.leave(founder);
  // The admin can still send his removal but receives no questions, so the absent one cannot get
  // the proof of the new appointment by asking him.
  admin._receiveGroupSync = async () => {};
  await admin.removeGroupMember(chatId, idOf(removed));
  await eventually(() => expect(membersOn(absent)).not.toContain(idOf(removed)));
});

test.each([
  ['the founder', false],
  ['another admin', true],
])('who was away and has believed an admin removed meanwhile is put right when he asks %s', async (_whom, isAway) => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , admin, rogue, absent] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await promoteBehind(group);
  // The rogue's last state as an admin, from before his removal, and the basis for the version
  // that is shown to the absent one.
  const old = stateOn(rogue);
  const hear = absent._receiveGroupSync;
  absent._receiveGroupSync = async () => {};
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  absent._receiveGroupSync = hear;
  if (isAway) village.leave(founder);
  // Adds 3000 to reign and version alike, so the absent one, who missed the removal, sees a
  // version far above any he knows.
  const etat = await forge(rogue, old, { name: 'Pris', reign: old.reign! + 3000 }, old.version + 3000);
  await absent._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  // He has to fall for it first; otherwise there would be nothing to put right.
  expect(stateOn(absent).name).toBe('Pris');
  hideFrom(rogue, ...people);
  // The absent one starts asking of his own accord here. The rogue has been hidden before, so the
  // answers must come from the others.
  await absent._catchUpGroups(8 * 86_400_000);
  await agreed(group, [admin, absent], ({ name, members }) => {
    // With a single id in the list, not.arrayContaining means that this id is absent, whatever
    // else the members are.
    expect([name, members]).toEqual(['Classe', expect.not.arrayContaining([idOf(rogue)])]);
  });
});

test.each([
  ['a moderator', false],
  ['an admin with a former application', true],
])('whom %s has let in again stays though he has pinned something and his old removal comes again', async (_, isFormer) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const [, , admin, former, other] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  // Opens pinning to all roles, so the one who is let in again may sign a state of his own below,
  // whichever role he comes back with.
  const permissions = { ...stateOn(founder).permissions, pinRoles: [...ROLES] };
  await founder._publierEtat(founder.chats.get(chatId)!, { permissions });
  await village.quiet();
  await admin.removeGroupMember(chatId, idOf(former));
  await village.quiet();
  // The state that carries the removal, taken from a bystander's device so it can be sent once
  // more at the end.
  const removal = stateOn(other);
  if (isFormer) {
    const { members, roles } = removal;
    // Puts him back into members and roles but changes nothing in lowered, so the mark of his
    // removal is not updated by the one who lets him in.
    const changes = { members: [...members, idOf(former)], roles: { ...roles, [idOf(former)]: 'moderator' as const } };
    const etat = await forge(admin, removal, changes);
    for (const one of people) await one._receiveGroupSync(idOf(admin), { kind: 'group-sync', action: 'state', groupId, etat });
  } else await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(former)], { capacite: 'approve' });
  await agreed(group, people, ({ members }) => expect(members).toContain(idOf(former)));
  await former._publierEtat(former.chats.get(chatId)!, { pins: [{ msgId: 'm', by: idOf(former), ts: 1 }] });
  await village.quiet();
  // Confirms that the founder now holds a version signed by the returned person himself. The old
  // removal is thus tested against a state whose signer is the very one it names.
  expect(stateOn(founder).signer).toBe(idOf(former));
  await founder._receiveGroupSync(idOf(other), { kind: 'group-sync', action: 'state', groupId, etat: removal });
  // No correction may be pending: the founder must not take the repeated removal for news and set
  // out to carry it through again.
  expect(founder.chats.get(chatId)!.amends).toBeUndefined();
});

test('a founder hears an admin who has removed another one, though that one had taken him far ahead in steps', async () => {
  const group = await signedGroup(7);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  // Two jumps from the same held state: 9000 steps with version + 1, then 18,000 with version + 2,
  // since steps / 9000 gives 1 and 2. Both are sent to the admin alone, so he ends up far ahead of
  // the founder.
  for (const steps of [9000, 18_000]) {
    const etat = await forge(rogue, held, { reign: held.reign! + steps }, held.version + steps / 9000);
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(admin), etat);
    await village.quiet();
  }
  hideFrom(rogue, ...people);
  await admin.removeGroupMember(chatId, idOf(rogue));
  // The founder must have taken the removal in before he renames the group, so that his rename
  // builds on it and does not compete with it.
  await eventually(() => expect(stateOn(founder).members).not.toContain(idOf(rogue)));
  await founder.renameGroup(chatId, 'Examens');
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ name, members }) => expect([name, members.includes(idOf(rogue))]).toEqual(['Examens', false]));
});

test('a founder who is away is sent the version that stands above his removal by a few, not by every member', async () => {
  const group = await signedGroup(12);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, removed] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const rest = people.filter(app => app !== removed);
  const waiting: Parameters<App['_receiveGroupSync']>[] = [];
  const hear = founder._receiveGroupSync;
  // Collects what the founder is sent without handling it, like a mailbox. The void drops the new
  // length that push returns, so the function resolves to nothing.
  founder._receiveGroupSync = async (...sent) => void waiting.push(sent);
  const held = stateOn(rogue);
  const etat = await forge(rogue, held, { reign: held.reign! + 50 }, held.version + 50);
  for (const app of rest) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  // Emptied in place, as the function above keeps pushing to this same array. The forged state
  // sent so far is thereby lost to the founder, and he makes his removal without knowing of it.
  waiting.length = 0;
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await eventually(() => {
    // Both conditions are needed: telling is also empty before anybody has begun, so told must
    // first show that somebody has told something in this chat.
    expect(rest.some(({ _groups }) => _groups.told.has(chatId))).toBe(true);
    expect(rest.some(({ _groups }) => _groups.telling.size)).toBe(false);
  });
  founder._receiveGroupSync = hear;
  for (const sent of waiting) await founder._receiveGroupSync(...sent);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(removed)));
  // The rogue's own message to the founder counts as one. If the nine others still in the group
  // each sent the version as well there would be ten, which is above the limit.
  expect(
    village.sent.filter(({ to, body }) => to === idOf(founder) && body.etat?.signature === etat.signature).length,
  ).toBeLessThan(8);
});

test.each<[string, (size: number, state: GroupState) => object]>([
  ['a text', size => ({ more: 'x'.repeat(size) })],
  [
    'people who never were members',
    (size, { keys }) => {
      // One entry takes 82 characters as JSON: 12 for the id, 64 for the key, four quotes, a colon
      // and a comma. Dividing by 90 keeps the whole below size; Array.from cuts off the fraction
      // of the length.
      const invented = Array.from({ length: size / 90 }, (_, n) => [`kl-ZZZZ-${1000 + n}`, 'a'.repeat(64)]);
      return { keys: { ...keys, ...Object.fromEntries(invented) } };
    },
  ],
])('an admin who fills the state with %s can still be removed', async (_what, filling) => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, stateOn } = group;
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  // Leaves the charters out, so the forged states are built from the rest of the record alone.
  const { charters: _, ...held } = stateOn(rogue);
  const sizeOf = (state: GroupState) => JSON.stringify(state).length;
  for (const [n, size] of [600_000, 785_900].entries()) {
    // The filling stays 300 characters short of what is left, to leave room for the other changed
    // fields. The padding below makes up the difference, and repeat would throw if that difference
    // were negative.
    const changes = { reign: held.reign! + 1 + n, ...filling(size - sizeOf(held) - 300, held) };
    const fill = (rest: string) => forge(rogue, held, { ...changes, rest } as object, held.version + 1 + n);
    // Signs twice: once with no padding to measure the state, then with as many letters as are
    // still lacking, one character each in JSON, so that the state comes to the wanted size.
    const etat = await fill('x'.repeat(size - sizeOf(await fill(''))));
    for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  }
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  const rest = people.filter(app => app !== rogue);
  const state = await agreed(group, rest, ({ members }) => expect(members).toEqual(rest.map(idOf)));
  // Neither the text nor the invented people may live on in the version that follows the removal,
  // while the removed admin's own key has to stay in the records.
  expect(sizeOf(state)).toBeLessThan(10_000);
  expect(state.keys).toHaveProperty(idOf(rogue));
});

test('the library, the pins and the links that an admin took from everybody are back once he is removed', async () => {
  const { people, village, chatId, founder, stateOn } = await signedGroup(4);
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  // Three lists are emptied, which shuts out everybody including the founder, while
  // slowModeSeconds is an ordinary setting. The end of the test tells the two kinds apart.
  const permissions = { ...held.permissions, slowModeSeconds: 9, libraryRoles: [], pinRoles: [], inviteRoles: [] };
  await rogue._envoyerEtat(
    rogue.chats.get(chatId)!,
    idOf(founder),
    await forge(rogue, held, { permissions, reign: held.reign! + 1 }),
  );
  await village.quiet();
  expect(founder.peutGerer(chatId, 'library')).toBe(false);
  await founder.removeGroupMember(chatId, idOf(rogue));
  // The emptied lists return as they were, but the slow mode of 9 stays: the removal restores what
  // had been taken away and does not undo each thing the admin has set. The state is read straight
  // after the call, with no wait for the others.
  expect(stateOn(founder).permissions).toEqual({ ...held.permissions, slowModeSeconds: 9 });
});

test('links are taken back for everybody, and stay so, after an admin has used up the numbers for it', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, other] = people as [App, App, App, App];
  for (const admin of [rogue, other]) {
    await founder.setRole(chatId, idOf(admin), 'admin');
    await village.quiet();
  }
  const held = stateOn(rogue);
  // Above this number counting by one stops working: 2 ** 53 + 1 gives 2 ** 53 again, so a further
  // revocation could no longer be told from the one before.
  const etat = await forge(rogue, held, { reign: held.reign! + 1, inviteEpoch: Number.MAX_SAFE_INTEGER });
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  // Starts with the number that holds after the removal. Two revocations add theirs, and a size of
  // 3 at the end means that no number was used twice.
  const epochs = new Set([stateOn(founder).inviteEpoch]);
  for (const admin of [founder, other]) {
    const { inviteEpoch } = await admin.revoquerInvitations(chatId);
    await village.quiet();
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, state => expect(state.inviteEpoch).toBe(inviteEpoch));
    expect(rest.map(app => app.chats.get(chatId)!.amends)).toEqual(rest.map(() => undefined)); // nobody is about to undo it
    epochs.add(inviteEpoch);
  }
  expect(epochs.size).toBe(3);
});

test('links that were taken back stay so though an admin writes a number above all others, and then theirs again', async () => {
  const group = await signedGroup(4);
  const { people, village, chatId, founder, stateOn } = group;
  const rogue = people[2]!;
  await founder.setRole(chatId, idOf(rogue), 'admin');
  const { inviteEpoch: former } = stateOn(founder);
  await founder.revoquerInvitations(chatId);
  await village.quiet();
  // First a number far above all others, then the one from before the founder's revocation, under
  // which the old links would be valid again. The state is read anew in each round, so the second
  // version follows whatever the rogue holds after the first.
  for (const inviteEpoch of [2 ** 33, former]) {
    const held = stateOn(rogue);
    const etat = await forge(rogue, held, { reign: held.reign! + 1, inviteEpoch });
    // The rogue's own app is served too, so his copy can move on with the others before the next
    // round.
    for (const app of people)
      await app._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId: held.groupId, etat });
  }
  // Falling back to the former number does not pass, nor does the one directly after it.
  await agreed(group, people, ({ inviteEpoch }) => expect(inviteEpoch).toBeGreaterThan(former + 1));
});

test('an admin who fills the group’s records with invented people can be removed by another one, and the group goes on', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, village, chatId, founder, moderator, stateOn } = group;
  const [, , rogue, admin, former, , newcomer] = people as [App, App, App, App, App, App, App];
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  // Two genuine removals, whose marks in lowered must outlast the flood of invented ones.
  for (const one of [newcomer, former]) await founder.removeGroupMember(chatId, idOf(one));
  await village.quiet();
  const held = stateOn(rogue);
  const reign = held.reign! + 1;
  const crowd = Array.from({ length: 6532 }, (_, n) => `kl-ZZZZ-${1000 + n}`);
  const keys = Object.fromEntries(crowd.map(id => [id, 'ab'.repeat(32)]));
  // Adds the invented marks to the genuine ones, whereas keys above holds nothing but invented
  // people, so the keys of the real members are gone from this version.
  const lowered = { ...held.lowered, ...Object.fromEntries(crowd.map(id => [id, reign])) };
  const etat = await forge(rogue, held, { reign, keys, lowered, charters: {} }); // nor does he pass on what the founder has said
  // An invented person costs 82 characters in keys and about 17 in lowered, so 6532 of them make
  // roughly 647,000; the rest of the state brings it past the limit checked here.
  expect(JSON.stringify(etat).length).toBeGreaterThan(649_000);
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  expect(stateOn(moderator).signature).toBe(etat.signature);
  village.leave(founder);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  await moderator.setSlowMode(chatId, 5);
  await village.comeBack(founder);
  const rest = people.slice(0, 6).filter(app => ![rogue, former].includes(app));
  const state = await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
  expect(JSON.stringify(state).length).toBeLessThan(20_000);
  // The clean-up must tell the genuine marks from the invented ones: these two keep exactly the
  // numbers they had, while the size limit leaves no room for the crowd.
  for (const one of [newcomer, former]) expect(state.lowered![idOf(one)]).toBe(held.lowered![idOf(one)]);
});

test('an old removal by the founder, sent once more, sets no device back when its author is in again, whatever is left out since', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , back, admin, rogue, removed] = people as [App, App, App, App, App, App];
  for (const one of [admin, rogue]) await founder.setRole(chatId, idOf(one), 'admin');
  // Taken before the first removal, so passing these charters on later hides what the founder has
  // decided since.
  const { charters } = stateOn(founder);
  await founder.removeGroupMember(chatId, idOf(back));
  await village.quiet();
  // The founder's own signed state that puts this person out. It is genuine but overtaken, as he
  // is let in again and made an admin on the next lines.
  const old = stateOn(founder);
  await founder.addGroupMembers(chatId, [idOf(back)]);
  await founder.setRole(chatId, idOf(back), 'admin');
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const held = stateOn(rogue);
  // Empties lowered and puts the earlier charters back, so the state no longer says that the old
  // removal is over and done with.
  const etat = await forge(rogue, held, { reign: held.reign! + 1, lowered: {}, charters });
  for (const app of people) if (app !== rogue) await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(app), etat);
  await village.quiet();
  await back.renameGroup(chatId, 'Examens');
  await village.quiet();
  for (const app of [admin, people[1]!]) {
    await app._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat: old });
    // Checked straight after the old state is handed over: the device must still hold the version
    // signed by the returned admin, not step back to the one that removed him.
    expect(stateOn(app)).toMatchObject({ name: 'Examens', signer: idOf(back) });
  }
});

test('a former moderator undoes no promotion by writing that the admin who made it had been put lower', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator: former, stateOn } = group;
  const [, , admin, pupil] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  await founder.setRole(chatId, idOf(former), 'member');
  await village.quiet();
  const held = stateOn(former);
  village.leave(admin);
  // Made after the admin has left, so the founder does not know of the promotion when the former
  // moderator's claim arrives.
  await admin.setRole(chatId, idOf(pupil), 'moderator');
  // Marks the admin at the reign the former moderator holds, which would make whatever that admin
  // signs from then on look like the act of somebody without the right to it.
  const etat = await forge(former, held, { lowered: { ...held.lowered, [idOf(admin)]: held.reign! } }, held.version + 5);
  await founder._receiveGroupSync(idOf(former), { kind: 'group-sync', action: 'state', groupId, etat });
  // Waits until the founder has a version above the forged one, so the admin comes back to a group
  // that has already moved past his promotion.
  await eventually(() => expect(stateOn(founder).version).toBeGreaterThan(etat.version));
  await village.comeBack(admin);
  await agreed(group, people, ({ roles }) => expect(roles[idOf(pupil)]).toBe('moderator'));
});

test('a moderator who has put himself behind all others is gone when one admin removes him as another one demotes him', async () => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const admin = people[2]!;
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  const held = stateOn(moderator);
  // Takes his id out and appends it again, so [a, m, b] becomes [a, b, m]: the same people, with
  // himself last.
  const members = [...held.members.filter(id => id !== idOf(moderator)), idOf(moderator)];
  const etat = await forge(moderator, held, { members, permissions: { ...held.permissions, slowModeSeconds: 3 } });
  const rest = people.filter(app => app !== moderator);
  for (const one of rest) await one._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat });
  village.leave(admin);
  await admin.removeGroupMember(chatId, idOf(moderator));
  // Follows the removal without a wait, and the admin is away, so the founder demotes somebody
  // whom another version has already put out. When the two meet, the removal has to win over the
  // demotion.
  await founder.setRole(chatId, idOf(moderator), 'member');
  await village.comeBack(admin);
  await agreed(group, rest, state => expect(state.members.toSorted()).toEqual(ids(rest)));
});
