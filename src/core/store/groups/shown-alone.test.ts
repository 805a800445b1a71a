/*
 * Plays out what a simulated group settles on when one admin shows a single member a state that
 * the others do not get. Each test sets up a signed group and the roles it needs, keeps a state
 * from a chosen moment and hands a forged or old state to one member. A removal, demotion or
 * readmission by somebody else comes before or after that. In the end agreed checks the same
 * expectation for the remaining members. The order of steps carries the meaning, because a state
 * read before or after the removal gives a different base to forge on.
 */
import { expect, test, vi } from 'vitest';
import { agreed, forge, hideFrom, idOf, ids, missing, signedGroup } from '../../../../tests/support/village.ts';
import { chartersWith } from '../../groups/charter.ts';
import { isAdmin, isTeller } from '../../groups/precedence.ts';
import type { GroupRole, GroupState } from '../../groups/types.ts';
import type { App } from '../store.ts';
import { removing } from './publishing.ts';

// Stays in place for all tests below, since nothing restores it, so console.warn prints nothing
// while they run.
vi.spyOn(console, 'warn').mockImplementation(() => {});

test('an admin whom another one has removed throws nobody out afterwards through a third one, to whom alone he had shown a version', async () => {
  const group = await signedGroup(6);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  // The cast only satisfies the type checker. A group smaller than the names taken here would
  // leave some of them undefined, so the size given to signedGroup has to cover them.
  const [, , rogue, admin, misled, pupil] = people as [App, App, App, App, App, App];
  for (const one of [rogue, admin, misled]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  // Read before the removal, while the rogue is still an admin, so both forged states descend from
  // a group in which he had his say.
  const held = stateOn(rogue);
  const shown = await forge(rogue, held, { reign: held.reign! + 5, name: 'Pris' });
  // The spread comes first so that reign and lowered win over whatever removing yields. If
  // held.reign were 3, shown would have 8 and this one 9, with the pupil lowered at 9.
  const next = { ...removing(idOf(pupil))(shown), reign: shown.reign! + 1, lowered: { [idOf(pupil)]: shown.reign! + 1 } };
  const later = await forge(rogue, shown, next);
  hideFrom(admin, misled);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  // The array is built before the first delivery, so stateOn(admin) is the state right after the
  // removal. The misled one thus gets the shown state, then the removal, then the rogue's later
  // state that throws the pupil out, each as coming from its signer.
  for (const etat of [shown, stateOn(admin), later]) {
    await misled._receiveGroupSync(etat.signer, { kind: 'group-sync', action: 'state', groupId, etat });
  }
  const rest = people.filter(app => app !== rogue);
  // The pupil is part of rest, so this fails if the later state took him out anywhere. Sorting a
  // copy with toSorted leaves the state itself untouched.
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

test.each([
  ['', false],
  [' with the former application', true],
])(
  'an admin who gave one member alone a version far ahead is gone for him too when a founder%s removes him',
  async (_, isFormer) => {
    const group = await signedGroup(20);
    const { people, village, chatId, founder, stateOn } = group;
    const [, , rogue, victim] = people as [App, App, App, App];
    await founder.setRole(chatId, idOf(rogue), 'admin');
    await village.quiet();
    const held = stateOn(rogue);
    // Both counters jump by 50, so a single removal made by the founder on the ordinary state
    // stays far below what the victim holds.
    const etat = await forge(rogue, held, { reign: held.reign! + 50 }, held.version + 50);
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
    await village.quiet();
    // Follows the delivery and the wait, as the forged state has to reach the victim first.
    hideFrom(rogue, ...people);
    // Bound and kept before the method is replaced. The wrapper would otherwise call itself, and
    // the method would lose its this.
    const hear = founder._receiveGroupSync.bind(founder);
    // Blanks isLater in whatever the founder receives and passes the rest on unchanged, so he acts
    // as one whose application knows nothing of that field.
    if (isFormer) founder._receiveGroupSync = (from, body) => hear(from, { ...body, isLater: undefined });
    await founder.removeGroupMember(chatId, idOf(rogue));
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
  },
);

test('an admin who gave one member alone a version far ahead is gone for him too when another one removes him', async () => {
  const group = await signedGroup(20);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  // With both away, the removal below is at first known to the admin alone, and the victim can be
  // given the forged state before hearing of it.
  for (const app of [founder, admin]) village.leave(app);
  const held = stateOn(rogue);
  await admin.removeGroupMember(chatId, idOf(rogue));
  const others = held.members.filter(id => id !== idOf(rogue) && id !== idOf(admin));
  // isTeller is asked with the signature of the removal, so the removal must already exist when
  // the victim is picked. The first four people are skipped, and the first one who is no teller
  // for that signature is taken.
  const victim = people.slice(4).find(app => !isTeller(others, stateOn(admin).signature!, idOf(app)))!;
  const etat = await forge(rogue, held, { reign: held.reign! + 50 }, held.version + 50);
  await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
  await village.quiet();
  hideFrom(rogue, ...people);
  await village.comeBack(admin);
  // Only the admin came back, so the founder is left out along with the rogue.
  const rest = people.filter(app => app !== rogue && app !== founder);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

// Options left out take the defaults below: ahead 5 and changes 0. Only the version moves with
// ahead; the reign is one above the held one in every row.
test.each<[string, { ahead?: number; changes?: number; isKeyless?: true; isListed?: true; demotes?: 'founder' | 'admin' }]>([
  ['removed by an admin who is not in it', {}],
  ['removed by one who has changed the group since, and of whom it has no trace', { changes: 2, isKeyless: true }],
  ['removed by one who leads nobody in it', { isListed: true }],
  ['removed by an admin in the same moment', { ahead: 1 }],
  ['demoted by the founder', { demotes: 'founder' }],
  ['demoted by an admin who has changed the group since', { changes: 2, demotes: 'admin' }],
])(
  'an admin who has shown another one alone a smaller group has no more say in any when he is %s',
  async (_by, { ahead = 5, changes = 0, isKeyless, isListed, demotes }) => {
    const group = await signedGroup(6);
    const { people, village, chatId, founder, stateOn } = group;
    const [, , rogue, admin, victim] = people as [App, App, App, App, App];
    for (const one of [rogue, admin, victim]) await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
    const held = stateOn(rogue);
    const reign = held.reign! + 1;
    const leading = [founder, rogue, victim].map(idOf);
    // With isListed the members left out of the lead stay listed, yet they are lowered and have no
    // role. Otherwise they are gone from the list as well.
    const members = isListed ? held.members : leading;
    const lowered = Object.fromEntries(held.members.filter(id => !leading.includes(id)).map(id => [id, reign]));
    const roles = Object.fromEntries(leading.map(id => [id, 'admin' as const]));
    // Drops the keys of everybody but the three leading ones, so the shown state carries no key
    // for the admin who later removes the rogue.
    const keys = isKeyless ? Object.fromEntries(leading.map(id => [id, held.keys[id]!])) : held.keys;
    const etat = await forge(rogue, { ...held, keys }, { members, roles, reign, lowered }, held.version + ahead);
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
    await village.quiet();
    // Makes sure the victim really took the forged state. If he had refused it, the rest would
    // pass without testing anything.
    expect(stateOn(victim).signature).toBe(etat.signature);
    hideFrom(rogue, ...people);
    // Lets the admin's own line grow before he acts: with changes at 2 the group is renamed twice,
    // and the removal or demotion comes as his third change.
    for (let n = 0; n < changes; n++) await admin.renameGroup(chatId, `Classe ${n}`);
    if (demotes) await { founder, admin }[demotes].setRole(chatId, idOf(rogue), 'member');
    else await admin.removeGroupMember(chatId, idOf(rogue));
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, state => {
      // A demoted rogue is still a member, so all people are expected then. His own view is not
      // checked in either case, as rest leaves him out.
      expect(state.members.toSorted()).toEqual(ids(demotes ? people : rest));
      expect(isAdmin(state, idOf(rogue))).toBe(false);
      expect(isAdmin(state, idOf(admin))).toBe(true);
      // Agreement alone is not enough: nobody may be left with an amendment still under way,
      // neither in the groups part nor on the chat.
      expect(rest.some(app => app._groups.amending.size || app.chats.get(chatId)!.amends)).toBe(false);
    });
  },
);

test('an admin who goes on counting ahead for one member alone while he is removed is gone for him too', async () => {
  const group = await signedGroup(12);
  const { people, village, chatId, founder, stateOn } = group;
  const [, , rogue, victim] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  const held = stateOn(rogue);
  // Each call starts again from the state held before the removal, so ahead(90) does not build on
  // ahead(50) and still comes from a group where the rogue is admin.
  const ahead = (steps: number) => forge(rogue, held, { reign: held.reign! + steps }, held.version + steps);
  const give = async (etat: GroupState) => {
    await rogue._envoyerEtat(rogue.chats.get(chatId)!, idOf(victim), etat);
    await village.quiet();
  };
  await give(await ahead(50));
  // Kept before hideFrom so that it can be put back after the removal, which lets the rogue send
  // his second state to the victim.
  const { _emit: emit } = rogue;
  hideFrom(rogue, ...people);
  await founder.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  rogue._emit = emit;
  await give(await ahead(90));
  hideFrom(rogue, ...people);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

test('a removed admin who makes one member alone believe that he has only lost his role is gone for him too', async () => {
  const group = await signedGroup(8);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , rogue, victim] = people as [App, App, App, App];
  await founder.setRole(chatId, idOf(rogue), 'admin');
  await village.quiet();
  await missing(group, victim, () => founder.removeGroupMember(chatId, idOf(rogue)));
  // Read from the founder after the removal, so it no longer contains the rogue. It serves as the
  // base of the forgery and is also what the founder sends the victim at the end.
  const held = stateOn(founder);
  const others = held.members.filter(id => id !== idOf(founder));
  // Builds every rotation of the list: a, b, c gives a b c, b c a and c a b. Whether somebody is a
  // teller depends on the order of members, so trying them finds one in which the victim is none.
  const orders = others.map((_, n) => [...others.slice(n), ...others.slice(0, n)]);
  // Others than this member would tell the founder at once
  const order = orders.find(ids => !isTeller(ids, held.signature!, idOf(victim)))!;
  // Puts the rogue back as a member but leaves the roles as they are after the removal, so to the
  // victim he seems to have lost only his role.
  const changes = { members: [idOf(founder), idOf(rogue), ...order], reign: held.reign! + 500 };
  const etat = await forge(rogue, held, changes, held.version + 500);
  await victim._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  expect(stateOn(victim).signature).toBe(etat.signature);
  hideFrom(rogue, ...people);
  // The true removal arrives after the forged state and stands 500 versions below it, so its
  // number alone cannot make it win.
  await founder._envoyerEtat(founder.chats.get(chatId)!, idOf(victim), held);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

test.each([
  ['', false],
  [' after a restart', true],
])('a removed admin does not stay with a moderator who has changed%s what he had shown him alone', async (_, isRestarted) => {
  const group = await signedGroup(7);
  const { people, village, chatId, groupId, founder, moderator, stateOn } = group;
  const [, , rogue, admin] = people as [App, App, App, App];
  for (const one of [rogue, admin]) {
    await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
  }
  await founder._publierEtat(founder.chats.get(chatId)!, { avatar: `data:image/png;base64,${'A'.repeat(50_000)}` });
  await village.quiet();
  const held = stateOn(rogue);
  // Copies all roles except the rogue's, leaving held unchanged. Together with lowered naming only
  // him, the state he signs shows him as a plain member.
  const { [idOf(rogue)]: former, ...roles } = held.roles;
  const reign = held.reign! + 500;
  const etat = await forge(rogue, held, { avatar: null, roles, reign, lowered: { [idOf(rogue)]: reign } }, held.version + 500);
  await moderator._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
  hideFrom(rogue, ...people);
  await admin.removeGroupMember(chatId, idOf(rogue));
  await village.quiet();
  // The moderator still holds the forged state after the removal has gone round, so his change
  // below is built on it.
  expect(stateOn(moderator).signature).toBe(etat.signature);
  // Only these two collections are emptied to stand for a restart; the chat and its state remain.
  if (isRestarted) for (const known of ['predecessors', 'recent'] as const) moderator._groups[known].clear();
  await moderator.setSlowMode(chatId, 30);
  const rest = people.filter(app => app !== rogue);
  await agreed(group, rest, ({ members }) => expect(members).not.toContain(idOf(rogue)));
});

// The role mainly selects the branch: moderator means let in again, member means removed for good.
// The first flag differs by branch: there the other member lets him in, here he signs a charter
// for the forged state.
test.each<[string, GroupRole, boolean, boolean?]>([
  ['an admin who is no member any more', 'member', false],
  ['an admin who is no member any more, though the founder has renamed the group meanwhile,', 'member', false, true],
  ['an admin who is no member any more, but for somebody who helps him,', 'member', true],
  ['a moderator let in again', 'moderator', false],
  ['a moderator let in again by who was no admin by then', 'moderator', true],
])('%s is what the others have made him, whatever he shows the founder alone', async (_, role, byOther, isBuiltOn) => {
  const group = await signedGroup(5);
  const { people, village, chatId, groupId, founder, stateOn } = group;
  const [, , former, admin, other] = people as [App, App, App, App, App];
  const isBack = role === 'moderator';
  for (const one of [former, admin]) await founder.setRole(chatId, idOf(one), 'admin');
  await village.quiet();
  // Away during the removal, the founder can be shown the forged state before he learns of it.
  if (!isBack) village.leave(founder);
  await admin.removeGroupMember(chatId, idOf(former));
  await village.quiet();
  const removal = stateOn(admin);
  if (isBack) {
    if (byOther) await founder.setRole(chatId, idOf(other), 'admin');
    await village.quiet();
    const by = byOther ? other : founder;
    await by.addGroupMembers(chatId, [idOf(former)]);
    await by.setRole(chatId, idOf(former), role);
    await village.quiet();
    await former.setSlowMode(chatId, 10);
    await village.quiet();
    // The former admin replays the old removal after he was let in again. The founder must not
    // start amending the group because of it.
    await founder._receiveGroupSync(idOf(former), { kind: 'group-sync', action: 'state', groupId, etat: removal });
    expect(founder.chats.get(chatId)!.amends).toBeUndefined();
  } else {
    const reign = removal.reign! + 500;
    const members = [...removal.members, idOf(former)];
    const changes = { members, reign, lowered: { [idOf(former)]: reign } };
    const { private: key } = other.me!.identity.sign;
    // The other member signs with his own key over the same content that is forged below. When
    // byOther is false the value is false, and spreading it adds nothing.
    const charters = byOther && (await chartersWith({ ...removal, ...changes }, idOf(other), key, () => undefined));
    const etat = await forge(former, removal, { ...changes, ...(charters && { charters }) }, removal.version + 500);
    await founder._receiveGroupSync(idOf(former), { kind: 'group-sync', action: 'state', groupId, etat });
    expect(stateOn(founder).signature).toBe(etat.signature);
    hideFrom(former, ...people);
    // Puts a change signed by the founder on top of the forged state while he is still away, so
    // the removal must also hold against that.
    if (isBuiltOn) await founder.renameGroup(chatId, 'Examens');
    await village.comeBack(founder);
  }
  const rest = people.filter(app => isBack || app !== former);
  await agreed(group, rest, ({ members }) => expect(members.toSorted()).toEqual(ids(rest)));
});

// The last number moves the reign alone; the version is 40 above the held one in every row.
test.each([
  ['before he is removed', false, false, 40],
  ['before he is removed, and writes that he has been forgiven', false, true, 40],
  ['before he is removed by a version that stands above his', false, false, 1],
  ['once he is, and that one has not heard of it yet', true, false, 40],
])(
  'an admin who shows another one alone, %s, a group without most of its members throws nobody out',
  async (_when, isAway, isForgiven, ahead) => {
    const group = await signedGroup(6);
    const { people, village, chatId, groupId, founder, stateOn } = group;
    const [, , rogue, admin] = people as [App, App, App, App];
    for (const one of [rogue, admin]) await founder.setRole(chatId, idOf(one), 'admin');
    await village.quiet();
    const held = stateOn(rogue);
    const reign = held.reign! + ahead;
    const members = [founder, rogue, admin].map(idOf);
    // When forgiven, the rogue lists himself as lowered at the new reign although the same state
    // still names him as member and admin.
    const lower = held.members.filter(id => !members.includes(id) || (isForgiven && id === idOf(rogue)));
    const roles = Object.fromEntries(members.map(id => [id, 'admin' as const]));
    const said = { ...held, members, roles, lowered: Object.fromEntries(lower.map(id => [id, reign])), reign };
    const charters = await chartersWith(said, idOf(rogue), rogue.me!.identity.sign.private, () => undefined);
    const etat = await forge(rogue, held, { ...said, charters }, held.version + 40);
    if (isAway) {
      // Leaving before the removal keeps the admin unaware of it when the forged state is handed
      // to him directly.
      village.leave(admin);
      await founder.removeGroupMember(chatId, idOf(rogue));
    }
    await admin._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId, etat });
    if (isAway) await village.comeBack(admin);
    else {
      await founder.renameGroup(chatId, 'Examens');
      await founder.removeGroupMember(chatId, idOf(rogue));
    }
    // Real time passes here, longer than the five seconds vitest allows a test by default, hence
    // the limit of 40 seconds given at the end.
    await new Promise(resolve => setTimeout(resolve, 13_000)); // by then he would have put it right
    const rest = people.filter(app => app !== rogue);
    await agreed(group, rest, state => expect(state.members.toSorted()).toEqual(ids(rest)));
  },
  40_000,
);
