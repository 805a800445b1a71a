/*
 * Plays out whole conversations between several app instances on a simulated network and checks
 * that a group's signed, versioned state comes out the same on the devices of those who belong to
 * it, even when versions are forged, lost, crossed or replayed. People come from Village.of, where
 * roles stay off until activerEtatV2 is called, or from signedGroup, which hands back a group that
 * already has its state. Tests then act through an app's public methods, or call its _receive
 * methods directly to deliver a message under a sender id of their choice. Delivery is
 * asynchronous, so expectations wait for village.quiet or eventually, and counts of traffic are
 * read from village.sent. Several tests replace a method on one app to make it deaf, slow or out
 * of quota.
 */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, forge, groupOn, idOf, ids, missing, signedGroup, Village } from '../../../../tests/support/village.ts';
import { creerEtatGenesis } from '../../groups/genesis.ts';
import { etatSuivant, signerEtat } from '../../groups/groupe.ts';
import type { GroupRole, GroupState } from '../../groups/types.ts';
import { db } from '../../transport/db.ts';
import { chatIdForGroup, T } from '../../transport/protocol.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import { contactWithKeys } from '../people/directory.ts';
import type { App } from '../store.ts';
import type { Chat, Contact, Message } from '../types.ts';
import { adding } from './publishing.ts';

// Refusals are provoked on purpose throughout, so warnings are muted for the tests below. A
// warning therefore never shows up as a hint when one of them fails.
vi.spyOn(console, 'warn').mockImplementation(() => {});

test('switching the roles on in a group of 20 brings everybody the state, and nobody greets all others', async () => {
  const { village, people, groupId } = await Village.of(20);
  await people[0]!.activerEtatV2(chatIdForGroup(groupId));
  await village.quiet();
  expect(people.map(app => groupOn(app, groupId).state?.version)).toEqual(Array(20).fill(1));
  // Messages an account addresses to itself are left out, so that the limits below count only
  // traffic between different people.
  const sync = village.sent.filter(({ type, from, to }) => type === T.GROUP_SYNC && from !== to).map(({ body }) => body.action);
  const count = (action: string) => sync.filter(one => one === action).length;
  // With 20 people there are 19 besides the founder. One greeting each way between him and each of
  // them makes 2 × 19 = 38, whereas everybody greeting everybody would make 20 × 19 = 380.
  expect(count('hello')).toBeLessThanOrEqual(38);
  // One full state for each of the 19 others is enough. More would mean that somebody was sent
  // what he already had.
  expect(count('state')).toBeLessThanOrEqual(19);
});

test('what the founder does on a device that he has just linked is answered by nobody', async () => {
  const { village, people, chatId, founder, stateOn } = await signedGroup(6);
  const laptop = village.otherDevice(founder);
  const chat = founder.chats.get(chatId)!;
  // Both messages go to the founder's own id, which is how the laptop, being on the same account,
  // learns of the group. The removal below needs that, because the laptop acts on its own copy of
  // the chat.
  await founder._emit(idOf(founder), T.GROUP_UPDATE, founder._etatLegacy(chat));
  await founder._envoyerEtat(chat, idOf(founder), chat.state!);
  await eventually(() => expect(stateOn(laptop)).toEqual(chat.state));
  await village.quiet();
  // Emptying the recorded array in place makes the counts below start at the removal, without the
  // traffic that set up the laptop.
  village.sent.length = 0;
  await laptop.removeGroupMember(chatId, idOf(people[5]!));
  await village.quiet();
  expect(village.sent.filter(({ from }) => from !== idOf(founder))).toEqual([]);
  // The laptop publishes once and that is the end of it: five states leave the founder's account,
  // and the expectation before shows that nobody else sends anything at all. An answer from a
  // member, or a second round of sending, would break one of the two.
  expect(village.sent.filter(({ body }) => body.action === 'state')).toHaveLength(5);
});

test('roles that are switched on while a new group is still being told of reach who is there', async () => {
  const { village, people } = await Village.of(8);
  const [founder, last] = [people[0]!, people[7]!];
  // People 1 to 6 go offline, so no help can come from them: the last one has to learn everything
  // from the founder himself.
  for (const app of people.slice(1, 7)) village.leave(app);
  // The method is taken off the instance and called bare inside the replacement, which works only
  // as long as _emit does not depend on how it is called.
  const { _emit: emit } = founder;
  founder._emit = async (to, type, body) => {
    const result = await emit(to, type, body);
    // The pause comes after the message has gone out and only for group updates. It stretches the
    // announcement of the new group, so that switching the roles on begins while some members have
    // not been told of the group yet.
    if (type === T.GROUP_UPDATE) await new Promise(resolve => setTimeout(resolve, 50));
    return result;
  };
  // Nothing is awaited here: the chat is returned at once while the announcements go on in the
  // background. Waiting for the village to be quiet before the next call would remove the overlap
  // that is being checked.
  const { id, groupId } = founder.createGroupChat({ name: 'Promotion', memberIds: people.map(idOf) });
  await founder.activerEtatV2(id);
  await eventually(() => expect(groupOn(last, groupId!)?.state?.version).toBe(1));
});

test.each([
  ['at the same time, as fast as they can', false],
  ['while one of them is away', true],
])('two who let people in %s lose nobody', async (_when, away) => {
  const { village, people, groupId, chatId, founder, moderator, membersOn } = await signedGroup(5, { outsiders: 20 });
  for (const newcomer of people.slice(5)) {
    for (const approver of [founder, moderator]) {
      // Each request is handed to both approvers directly, so that either of them can answer any
      // of the 20. Letting the newcomers ask over the network would make it depend on timing who
      // holds which request.
      await approver._receiveJoinRequest(idOf(newcomer), { kind: 'group-update', action: 'join-request', groupId });
    }
  }
  // Slow delivery makes the two approvers publish versions that do not know of each other. The
  // delay is set only now, after the requests are in place.
  village.delay = 40;
  if (away) village.leave(moderator);
  const requests = founder.pendingJoinRequests().map(({ fromId }) => fromId);
  const approve = (app: App, fromId: string) => {
    // The request is looked up by its sender on the approver's own device, because the id of a
    // request is taken from the list of the app that answers it.
    const { requestId } = app.pendingJoinRequests().find(one => one.fromId === fromId)!;
    return app.approuverAdhesion(chatId, requestId);
  };
  const slowly = async () => {
    // The founder lets his ten in one after the other, each built on the version before, while the
    // moderator starts his ten all at once. This mixes a chain of versions with a burst of them,
    // and both have to survive the merge.
    for (const fromId of requests.slice(0, 10)) await approve(founder, fromId);
  };
  await Promise.all([slowly(), ...requests.slice(10).map(fromId => approve(moderator, fromId))]);
  if (away) await village.comeBack(moderator);
  await eventually(() => expect(people.map(membersOn)).toEqual(people.map(() => ids(people))));
  // Each approver answered only ten himself. The count reaches zero on both sides only if a
  // request also disappears when the other one has let the person in.
  expect([founder, moderator].map(app => app.pendingJoinRequestsCount())).toEqual([0, 0]);
});

/**
 * A case receives the freshly built group and returns one finished version. It has to be a
 * function, since the people, keys and current state exist only once the test is running.
 */
type Forged = (group: Awaited<ReturnType<typeof signedGroup>>) => Promise<GroupState>;
/**
 * Yields only the changed field, for use as the changes given to forge. The roles already held are
 * copied first, so the version differs from a legitimate one in nothing but the added admin.
 */
const crown = (id: string) => (state: GroupState) => ({ roles: { ...state.roles, [id]: 'admin' as const } });

// Each case differs from an acceptable version in one respect: the signer has no right to the
// change, or, in the last case, an admin with every right picks a number so high that hardly any
// exact integer is left for a successor. Number.MAX_SAFE_INTEGER - 1 leaves a single one, so
// accepting it would soon freeze the group.
test.each<[string, Forged]>([
  [
    'of an outsider who names himself admin',
    async ({ people, founder, stateOn }) => {
      const outsider = people[4]!;
      const held = stateOn(founder);
      // The outsider enters himself under his real key fingerprint, so the signature fits the key
      // in the list. The version must then be refused because he had no right to sign it, not
      // because of a mismatched key.
      const keys = { [idOf(outsider)]: (await founder._empreinteDe(idOf(outsider)))! };
      return forge(outsider, held, { ...adding(keys)(held), ...{ roles: { ...held.roles, [idOf(outsider)]: 'admin' } } });
    },
  ],
  [
    'of a plain member who names himself admin',
    async ({ people, stateOn }) => forge(people[2]!, stateOn(people[2]!), crown(idOf(people[2]!))(stateOn(people[2]!))),
  ],
  [
    'of a moderator who names an admin',
    async ({ moderator, people, stateOn }) => forge(moderator, stateOn(moderator), crown(idOf(people[2]!))(stateOn(moderator))),
  ],
  [
    'of a moderator who names an admin, with a number further ahead',
    async ({ moderator, people, stateOn }) =>
      forge(moderator, stateOn(moderator), crown(idOf(people[2]!))(stateOn(moderator)), 9),
  ],
  [
    'of a moderator who removes someone',
    async ({ moderator, people, stateOn }) =>
      forge(moderator, stateOn(moderator), {
        members: stateOn(moderator).members.filter(id => id !== idOf(people[2]!)),
        roles: {},
      }),
  ],
  [
    'of an admin who uses the numbers up',
    async ({ founder, stateOn }) => forge(founder, stateOn(founder), { name: 'x' }, Number.MAX_SAFE_INTEGER - 1),
  ],
])('a version %s changes nothing', async (_whose, make) => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, stateOn, groupId } = group;
  const forged = await make(group);
  const signer = forged.signer;
  // The signer's own device is left out, as are outsiders, who are not among the first four. What
  // counts is what the other members make of the version.
  const others = people.slice(0, 4).filter(app => idOf(app) !== signer);
  const before = stateOn(others[0]!);
  for (const app of others) {
    // Every recipient gets his own clone. With a shared object, one app changing or keeping it
    // could alter what the next one receives, which cannot happen over a real network.
    await app._receiveGroupSync(signer, { kind: 'group-sync', action: 'state', groupId, etat: structuredClone(forged) });
  }
  await village.quiet();
  for (const app of others) expect(app.chats.get(chatId)!.state).toEqual(before);
});

test('a false key under which somebody is let in speaks for nobody and keeps nobody from being heard', async () => {
  const group = await signedGroup(6, { outsiders: 1 });
  const { people, groupId, chatId, founder, moderator, stateOn } = group;
  const [, , plain, removed] = people as [App, App, App, App];
  const newcomer = people[6]!;
  const held = stateOn(moderator);
  // Both versions are built on the same held state by the same signer and differ only in the
  // fingerprint entered for the newcomer. That makes them rivals of equal standing, with nothing
  // but the key to tell them apart.
  const admitted = (key: string) => forge(moderator, held, adding({ [idOf(newcomer)]: key })(held)!);
  // The first is admitted under his own fingerprint, the second under the moderator's. Whoever
  // believes the second would take the moderator's signature for the newcomer's.
  const [right, wrong] = await Promise.all(
    [newcomer, moderator].map(async app => admitted((await app._empreinteDe(idOf(app)))!)),
  );
  const tell = (app: App, etat: GroupState) =>
    app._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat: structuredClone(etat) });
  const { members } = right!;
  const update = { kind: 'group-update', action: 'update', groupId, name: 'Classe', members, admins: [idOf(founder)] } as const;
  // The newcomer has no chat for this group yet, so the plain list comes first and the signed
  // state after it.
  await newcomer._receiveGroupUpdate(idOf(moderator), update);
  for (const app of people.slice(2)) await tell(app, right!);
  // Only the founder is given the false key. When he then names the newcomer admin, he starts from
  // a state that disagrees with everybody else's, and all seven still have to agree in the end.
  await tell(founder, wrong!);
  await founder.setRole(chatId, idOf(newcomer), 'admin');
  const state = await agreed(group, people, ({ roles }) => expect(roles[idOf(newcomer)]).toBe('admin'));
  // The version is flawless in form and claims to be by the newcomer, now an admin, but the next
  // line signs it with the moderator's private key. It would pass only where the false fingerprint
  // had stuck.
  const next = etatSuivant(state, { name: 'Pris', reign: state.reign! + 1 }, { par: idOf(newcomer) });
  await tell(plain, await signerEtat(next, moderator.me!.identity.sign.private, idOf(newcomer)));
  expect(stateOn(plain)).toEqual(state);
  // The other half of the claim: the newcomer's own signature has to count everywhere, or his
  // first act as admin would be ignored by those who had seen the wrong key.
  await newcomer.removeGroupMember(chatId, idOf(removed));
  await agreed(
    group,
    people.filter(app => app !== removed),
    state => expect(state.members).not.toContain(idOf(removed)),
  );
});

test('whoever names invented people leaves the user, and the founder of his group, their questions to the directory', async () => {
  const group = await signedGroup(4, { outsiders: 2 });
  const { people, chatId, founder, stateOn, membersOn } = group;
  const [, , pupil, removed, rogue, friend] = people as [App, App, App, App, App, App];
  const { lookup } = pupil;
  let asked = 0;
  pupil.lookup = async id => {
    // The counter rises before the checks, so failed questions use up the quota too. Fifteen go
    // through, and from the sixteenth on the directory answers 429 even for people who exist.
    if (++asked > 15) throw Object.assign(new Error('quota'), { status: 429, data: { retryAfter: 60 } });
    if (id.startsWith('kl-ZZZZ')) throw Object.assign(new Error('unknown'), { status: 404 });
    return lookup(id);
  };
  // Without these two contacts the pupil cannot take their keys from his address book, so a
  // used-up quota would really hurt him.
  for (const app of [founder, friend]) pupil.contacts.delete(idOf(app));
  const invented = Array.from({ length: 20 }, (_, n) => `kl-ZZZZ-${1000 + n}` as const);
  const other = { groupId: 'g_other', name: 'Autre', members: [...ids([rogue, pupil]), ...invented], admins: [idOf(rogue)] };
  await pupil._receiveGroupUpdate(idOf(rogue), { kind: 'group-update', action: 'create', ...other });
  for (const signer of invented) {
    const keys = Object.fromEntries(other.members.map(id => [id, 'ab'.repeat(32)]));
    // Every round names another invented founder for the same group, with a signature that is
    // merely his name. Checking it properly would take a key that nobody has, which tempts the app
    // to ask the directory anew each time.
    const first = creerEtatGenesis({ ...other, owner: signer, keys });
    const etat = { ...first, groupId: other.groupId, signature: signer };
    await pupil._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'state', groupId: other.groupId, etat });
  }
  // Twenty states, each naming 22 people, could cause hundreds of questions. Fewer than ten are
  // tolerated, which leaves room below the limit of 15.
  expect(asked).toBeLessThan(10);
  for (const id of invented) await contactWithKeys(pupil, id).catch(() => {}); // as when they are greeted
  expect(await pupil._empreinteDe(idOf(friend))).toBe(await friend._empreinteDe(idOf(friend)));
  // From here on the very next question to the directory fails. The founder's removal must
  // therefore be verified with what the pupil already holds, although the founder is not in his
  // contacts.
  asked = 15;
  await founder.removeGroupMember(chatId, idOf(removed));
  await eventually(() => expect(membersOn(pupil)).toEqual(ids([founder, people[1]!, pupil])));
  expect(stateOn(pupil)).toEqual(stateOn(founder));
});

test('who was removed or demoted rules no more, and an old version brings nothing back', async () => {
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = await signedGroup(5);
  const [, , admin, removed, plain] = people as [App, App, App, App, App];
  await founder.setRole(chatId, idOf(admin), 'admin');
  await village.quiet();
  // Kept from the moment when the third person is an admin and nobody has been removed. It carries
  // genuine signatures, so replaying it later can be refused only because it is out of date.
  const old = stateOn(founder);
  await founder.removeGroupMember(chatId, idOf(removed));
  await founder.setRole(chatId, idOf(admin), 'member');
  await village.quiet();
  const now = stateOn(founder);
  const forged = [
    old,
    await forge(admin, now, { name: 'Pris' }),
    await forge(admin, now, { name: 'Pris', reign: now.reign! + 1, charters: old.charters }), // there the founder says that he is one
    await forge(removed, now, { members: [...now.members, idOf(removed)] }),
    await forge(moderator, now, { name: 'Pris' }),
  ];
  // Each of the five versions comes from each of three senders, 15 deliveries in all, because who
  // passes a version on must make no difference to whether it counts.
  for (const etat of forged) {
    for (const from of [admin, removed, moderator]) {
      await plain._receiveGroupSync(idOf(from), { kind: 'group-sync', action: 'state', groupId, etat: structuredClone(etat) });
    }
  }
  // The old unsigned kind of update restores the former members and admin. It has to be ignored in
  // a group with signed state even when it comes under the founder's own id.
  const lists = { name: 'Pris', members: [...old.members], admins: [idOf(admin)] };
  for (const from of [founder, admin]) {
    await plain._receiveGroupUpdate(idOf(from), { kind: 'group-update', action: 'update', groupId, ...lists });
  }
  await village.quiet();
  expect(stateOn(plain)).toEqual(now);
  expect(membersOn(plain)).toEqual(ids([founder, moderator, admin, plain]));
  expect(membersOn(removed)).toHaveLength(5); // he was sent nothing
});

test('who is removed is gone also for a member whose disk is full', async () => {
  const { people, village, chatId, founder, membersOn } = await signedGroup(4);
  const [, , removed, pupil] = people as [App, App, App, App];
  // Every attempt to save fails the way a browser reports a full disk. The removal must still take
  // hold in memory, otherwise this member would go on writing to somebody who is out.
  pupil._persistChat = () => Promise.reject(new DOMException('full', 'QuotaExceededError'));
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  expect(membersOn(pupil)).toEqual(ids(people.filter(app => app !== removed)));
});

test('whom a moderator has thrown out by a version far ahead is in again when an admin hears of it', async () => {
  const { people, groupId, founder, moderator, stateOn, membersOn } = await signedGroup(4);
  const held = stateOn(moderator);
  const members = held.members.filter(id => id !== idOf(people[2]!));
  // The list drops one person and the roles name only the moderator, while the last argument puts
  // the number far ahead. A device that went by the highest number alone would stick to this
  // version.
  const etat = await forge(moderator, held, { members, roles: { [idOf(moderator)]: 'moderator' } }, 9);
  for (const app of people) {
    // Everybody receives it, including the moderator himself and the person thrown out, so no
    // device simply keeps the good state for want of having heard the bad one. The repair has to
    // start from the founder, the one whose role outranks the signer's.
    await app._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'state', groupId, etat: structuredClone(etat) });
  }
  await eventually(() => expect(people.map(membersOn)).toEqual(people.map(() => ids(people))));
  await eventually(() => expect(stateOn(people[2]!)).toEqual(stateOn(founder)));
});

test('pins are shared, by those who may pin, and come down whether their message is loaded or not', async () => {
  const { people, village, chatId, founder, moderator } = await signedGroup(3);
  const member = people[2]!;
  // The message is loaded on the moderator's device alone. The bare object with an id is enough
  // for what is done with it here.
  moderator.messages.set(chatId, [{ id: 'm_1' } as Message]);
  expect(await moderator.pinMessage(chatId, 'm_1')).toBe('m_1');
  await village.quiet();
  expect(member.chats.get(chatId)!.pins).toMatchObject([{ msgId: 'm_1', by: idOf(moderator) }]);
  await expect(member.pinMessage(chatId, 'm_1')).rejects.toMatchObject({ code: 'droit_insuffisant' });
  // The same call on a pinned message takes the pin down and returns null, where pinning returns
  // the id. The founder has no messages loaded at this point, so removal must not depend on
  // finding the message.
  expect(await founder.pinMessage(chatId, 'm_1')).toBeNull();
  await village.quiet();
  expect(member.chats.get(chatId)!.pins).toEqual([]);

  const pins = Array.from({ length: 50 }, (_, at) => ({ msgId: `m_${at}`, by: idOf(moderator), ts: 1 }));
  // Fifty pins are published in one version, past pinMessage, to reach the limit at once. The
  // fifty-first, set below, must succeed instead of being refused.
  await moderator._publierEtat(moderator.chats.get(chatId)!, { pins }, { capacite: 'pin' });
  await village.quiet();
  founder.messages.set(chatId, [{ id: 'm_new' } as Message]);
  expect(await founder.pinMessage(chatId, 'm_new')).toBe('m_new'); // the oldest gives way
});

test('before the creator does, nobody switches the roles on', async () => {
  const { people, village, groupId } = await Village.of(4);
  const [founder, attacker, victim] = people as [App, App, App];
  const chatId = chatIdForGroup(groupId);
  await expect(attacker.activerEtatV2(chatId)).rejects.toMatchObject({ code: 'createur_attendu' });
  // He rewrites the owner in his own record, so the check that stopped him a moment ago lets him
  // through and he really publishes a state. The refusal then has to come from the others, who
  // still know who created the group.
  groupOn(attacker, groupId).owner = idOf(attacker);
  await attacker.activerEtatV2(chatId);
  await village.quiet();
  expect(groupOn(victim, groupId).state).toBeUndefined();
  // The earlier attempt must not block the true creator: his state is accepted although another
  // one was offered first.
  await founder.activerEtatV2(chatId);
  await village.quiet();
  expect(groupOn(victim, groupId).state?.owner).toBe(idOf(founder));
});

test('no member keeps the roles off by leaving the founder out of the lists of a former group', async () => {
  const { people, village } = await Village.of(4);
  const [founder, attacker] = people as [App, App];
  const lists = { groupId: 'g_1', name: 'Classe', members: ids(people), admins: [idOf(founder)] };
  // The lists carry no owner, only members and admins, as a group from before that field would
  // look. Who founded it has to be worked out from what is there.
  for (const app of people) app._ensureGroupChat(lists);
  const members = ids(people.slice(1));
  // The later property wins in an object literal, so the shortened member list replaces the one in
  // lists. The founder is told of a group in which he does not appear.
  await founder._receiveGroupUpdate(idOf(attacker), { kind: 'group-update', action: 'update', ...lists, members });
  const { owner } = await founder.activerEtatV2('grp_g_1');
  await village.quiet();
  expect(owner).toBe(idOf(founder));
  // Members are compared sorted, since only who is in the list matters here and not the order. The
  // founder has to be in it again on each device.
  for (const app of people) expect(groupOn(app, 'g_1').state?.members.toSorted()).toEqual(ids(people));
});

test('whom nobody can reach keeps the roles off, and the founder is told who it is', async () => {
  const { people, groupId } = await Village.of(2);
  const [founder] = people as [App];
  const chat = groupOn(founder, groupId);
  const invented = ['kl-BBBB-2222', 'kl-BBBB-2223'];
  chat.members = [...chat.members, ...invented];
  founder.lookup = async () => Promise.reject(Object.assign(new Error('unknown'), { status: 404 }));
  // The second invented person has a contact entry with a name but no keys. He is just as
  // unreachable as the first, but the error can name him as the user knows him, while the first
  // appears by his id.
  founder.contacts.set(invented[1]!, { id: invented[1], name: 'Fantôme' } as Contact);
  // membre carries only the first person without a key, names lists them all, so the founder can
  // see at once everybody who stands in the way.
  const refused = { code: 'cle_membre_inconnue', membre: invented[0], names: [invented[0], 'Fantôme'] };
  await expect(founder.activerEtatV2(chat.id)).rejects.toMatchObject(refused);
});

test('whoever missed ten versions catches up: a member, and the only admin by a moderator', async () => {
  const { people, village, chatId, founder, moderator, stateOn } = await signedGroup(4);
  const member = people[2]!;
  // The second pair is the harder one: the only admin has to accept versions written by a
  // moderator, who ranks below him.
  for (const [lost, author] of [
    [member, founder],
    [founder, moderator],
  ] as const) {
    const hear = lost._receiveGroupSync;
    // Messages are delivered and swallowed, so unlike somebody who is offline, he has nothing
    // waiting for him afterwards. Ten versions are gone for good.
    lost._receiveGroupSync = async () => {}; // longer than the mailbox keeps anything
    for (let n = 0; n < 10; n++) await author.setSlowMode(chatId, 10 + n);
    await village.quiet();
    lost._receiveGroupSync = hear;
    // The eleventh version is the first he hears of, and it follows on versions that he never saw.
    // He has to notice the gap and fetch what is needed.
    await author.setSlowMode(chatId, 0);
    await eventually(() => expect(stateOn(lost)).toEqual(stateOn(author)));
  }
});

test('who leaves without network is gone when he is back, also when his version was built on an old one', async () => {
  const { people, village, chatId, founder, membersOn } = await signedGroup(4);
  const leaver = people[2]!;
  // The owner cannot leave his own group, so there is somebody left who can bring the others
  // together.
  await expect(founder.leaveGroup(chatId)).rejects.toMatchObject({ code: 'proprietaire_ne_peut_quitter' });
  village.leave(leaver);
  await leaver.leaveGroup(chatId);
  // The conversation is gone on his side at once, although nobody has been told yet. The leave has
  // to survive this, since it is sent only when he is back.
  expect(leaver.chats.has(chatId)).toBe(false);
  // Two versions appear without him, so his own is two behind when it arrives. Refusing it as
  // outdated would keep him in the group for ever, as he no longer has the chat to try again.
  for (const seconds of [10, 20]) await founder.setSlowMode(chatId, seconds);
  await village.comeBack(leaver);
  const rest = people.filter(app => app !== leaver);
  await eventually(() => expect(rest.map(membersOn)).toEqual(rest.map(() => ids(rest))));
});

test('a request reaches a moderator through a plain member, and so does the answer on its way back', async () => {
  const { people, village, chatId, groupId, founder, moderator, stateOn, membersOn } = await signedGroup(4, { outsiders: 2 });
  const inviter = people[2]!;
  const [guest, unwanted] = people.slice(4) as [App, App];
  const jeton = await inviter.creerJetonInvitation(chatId, { duree: '30min' });
  for (const app of [guest, unwanted]) {
    // Deleting entries of a Map while iterating over it is well defined in JavaScript, so no copy
    // is needed.
    for (const [id] of app.contacts) if (id !== idOf(inviter)) app.contacts.delete(id); // he knows nobody else
    const refused = vi.fn();
    app.addEventListener('group-join-denied', refused);
    Object.assign(app, { refused });
    expect(await app.requestJoinGroup(groupId, idOf(inviter), jeton)).toEqual({ state: 'sent' });
  }
  await village.quiet();
  // The plain member may not answer requests and therefore holds none. He only passes them on, to
  // both people who may.
  expect([founder, moderator, inviter].map(app => app.pendingJoinRequestsCount())).toEqual([2, 2, 0]);
  const requestOf = (app: App, from: App) => app.pendingJoinRequests().find(({ fromId }) => fromId === idOf(from))!.requestId;
  // The two requests are settled by different people, each on his own device. Line by line below,
  // the answers have to reach the guests and clear the lists of those who did not act.
  await moderator.approuverAdhesion(chatId, requestOf(moderator, guest));
  await founder.refuserAdhesion(chatId, requestOf(founder, unwanted));
  await village.quiet();
  expect(stateOn(guest)).toEqual(stateOn(founder));
  expect(membersOn(guest)).toEqual(ids(people.slice(0, 5)));
  expect(people.slice(0, 4).map(app => app.chats.get(chatId)!.joinRequests ?? [])).toEqual(Array(4).fill([]));
  // The one let in hears no refusal, and the other hears exactly one, however many ways it could
  // have travelled.
  expect([guest, unwanted].map(app => (app as any).refused.mock.calls.length)).toEqual([0, 1]);
});

test('a link that was taken back lets nobody in; one that ran out while its request waited does', async () => {
  const { people, village, chatId, groupId, founder, moderator, membersOn } = await signedGroup(2, { outsiders: 2 });
  const [late, guest] = people.slice(2) as [App, App];
  const ask = async (app: App) =>
    app.requestJoinGroup(groupId, idOf(moderator), await moderator.creerJetonInvitation(chatId, { duree: '30min' }));
  const answer = (app: App) => {
    const { requestId } = moderator.pendingJoinRequests().find(({ fromId }) => fromId === idOf(app))!;
    return moderator.approuverAdhesion(chatId, requestId);
  };
  await ask(late);
  // A moderator may hand out links but not take them back, so the founder has to do it.
  await expect(moderator.revoquerInvitations(chatId)).rejects.toMatchObject({ code: 'droit_insuffisant' });
  await founder.revoquerInvitations(chatId);
  await village.quiet();
  // This link is made after the withdrawal and must not be hit by it. The wait before it ensures
  // that the moderator already knows which links no longer count.
  await ask(guest);
  await village.quiet();
  await expect(answer(late)).rejects.toMatchObject({ code: 'invitation_revoquee', message: 'invitation invalide' });
  // Only Date is replaced, so timers still run and messages are still delivered. An hour ahead is
  // well past the 30 minutes of the link, yet the request was made in time and has to remain
  // valid.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  try {
    await answer(guest);
  } finally {
    // Restoring the clock in finally keeps a failed answer from leaving the following tests an
    // hour in the future.
    vi.useRealTimers();
  }
  await eventually(() => expect(membersOn(founder)).toEqual(ids([founder, moderator, guest])));
  // The refused approval does not throw the request away: it stays in the moderator's list, and
  // only the guest's has gone.
  expect(moderator.pendingJoinRequests().map(({ fromId }) => fromId)).toEqual([idOf(late)]);
});

test.each([
  ['with roles', true],
  ['without roles', false],
])(
  'a request reaches whoever has deleted the conversation only, of a group %s, by a good link and no other',
  async (_kind, isSigned) => {
    const { people, village, groupId } = await Village.of(3, { outsiders: 1 });
    const [founder, , , asker] = people as [App, App, App, App];
    const chatId = chatIdForGroup(groupId);
    if (isSigned) await founder.activerEtatV2(chatId);
    const link = await founder.creerJetonInvitation(chatId, {});
    await village.quiet();
    await founder.deleteChat(chatId);
    const request = { kind: 'group-update', action: 'join-request', groupId } as const;
    // One request has no link, the other a real link with its last four characters replaced.
    // Neither may bring the deleted conversation back, or any stranger could make it reappear.
    for (const jeton of [undefined, `${link.slice(0, -4)}AAAA`])
      await founder._receiveJoinRequest(idOf(asker), { ...request, jeton });
    expect(founder.chats.size).toBe(0);
    await founder._receiveJoinRequest(idOf(asker), { ...request, jeton: link });
    await founder.approuverAdhesion(chatId, founder.pendingJoinRequests()[0]!.requestId);
    await eventually(() =>
      expect(people.map(app => groupOn(app, groupId)?.members.toSorted())).toEqual(people.map(() => ids(people))),
    );
    // The name is checked because the request carries none: it has to come from what was kept when
    // the conversation was deleted.
    expect(groupOn(founder, groupId).name).toBe('Classe');
  },
);

test('whoever asks again is heard again: his first request was lost, or its link is taken back', async () => {
  const { people, village, chatId, groupId, founder, moderator, membersOn } = await signedGroup(4, { outsiders: 2 });
  const [, , inviter, other, guest, pupil] = people as [App, App, App, App, App, App];
  const toasts = vi.fn();
  founder.addEventListener('group-join-request', toasts);
  const ask = async (app: App, from: App) => {
    await app.requestJoinGroup(groupId, idOf(from), await from.creerJetonInvitation(chatId, { duree: '30min' }));
    await village.quiet();
  };
  const accept = (app: App, who: App) => {
    const { requestId } = app.pendingJoinRequests().find(({ fromId }) => fromId === idOf(who))!;
    return app.approuverAdhesion(chatId, requestId);
  };
  // The original methods are kept in the same order as the two apps, so the index puts each one
  // back on the app it came from.
  const hearing = [founder, moderator].map(app => app._receiveGroupUpdate);
  for (const app of [founder, moderator]) app._receiveGroupUpdate = async () => {}; // away for longer than anything is kept
  await ask(guest, inviter);
  for (const [at, app] of [founder, moderator].entries()) app._receiveGroupUpdate = hearing[at]!;
  expect(founder.pendingJoinRequests()).toEqual([]);
  // Whoever becomes able to answer it gets it, and so do the others when he asks again.
  await founder.setRole(chatId, idOf(other), 'moderator');
  await village.quiet();
  expect(other.pendingJoinRequests().map(({ fromId }) => fromId)).toEqual([idOf(guest)]);
  for (let times = 0; times < 5; times++) await ask(guest, inviter);
  // The record was not emptied, so this covers all six times the guest asked: the request the
  // founder never heard and one more. The remaining repeats must not reach him as new messages.
  expect(village.sent.filter(({ to, body }) => to === idOf(founder) && body.who === idOf(guest))).toHaveLength(2);
  await accept(founder, guest);

  await ask(pupil, founder);
  await founder.revoquerInvitations(chatId);
  await village.quiet();
  await expect(accept(founder, pupil)).rejects.toMatchObject({ code: 'invitation_revoquee' });
  await ask(pupil, founder);
  // No member spoils it, with a link that is none or with one of his own.
  for (const jeton of [`${groupId}.x.0.0.x`, await inviter.creerJetonInvitation(chatId, { duree: '30min' })]) {
    await founder._receiveJoinRequest(idOf(inviter), {
      ...{ kind: 'group-update', action: 'join-request', groupId, who: idOf(pupil), jeton },
    });
  }
  // No via means that the entry is still the pupil's own request and was not turned into one
  // brought by somebody else.
  expect(founder.chats.get(chatId)!.joinRequests).toEqual([expect.not.objectContaining({ via: expect.anything() })]);
  await accept(founder, pupil);
  // One notice for the guest and one for the pupil. Neither asking again nor the inviter's
  // interference shows the founder another.
  expect(toasts).toHaveBeenCalledTimes(2);
  await eventually(() => expect(people.map(membersOn)).toEqual(people.map(() => ids(people))));
});

test('three links within a minute, the middle one taken back: whoever answers gets the last one', async () => {
  const { people, village, groupId, chatId, founder } = await signedGroup(4, { outsiders: 1 });
  const [, , inviter, , guest] = people as [App, App, App, App, App];
  for (const isRevoked of [false, true, false]) {
    await guest.requestJoinGroup(groupId, idOf(inviter), await inviter.creerJetonInvitation(chatId, { duree: '30min' }));
    await village.quiet();
    if (isRevoked) await founder.revoquerInvitations(chatId);
    // Waiting after the withdrawal too lets it reach the inviter before he makes the next link.
    // Otherwise the third link could be made without his knowing of it and be void from the start.
    await village.quiet();
  }
  expect(await founder.approuverAdhesion(chatId, founder.pendingJoinRequests()[0]!.requestId)).toBe(true);
});

test.each<[string, { isSigned?: false; removed?: GroupRole; isBare?: true }]>([
  ['has left a group with roles', {}],
  ['has left a group without roles', { isSigned: false }],
  ['was removed', { removed: 'member' }],
  ['was removed as a moderator', { removed: 'moderator' }],
  ['was removed, and has not signed it,', { removed: 'member', isBare: true }],
])('whoever follows a link of somebody who %s does not wait for an answer', async (_, { isSigned = true, removed, isBare }) => {
  const { people, village, groupId } = await Village.of(3, { outsiders: 2 });
  const [founder, , leaver, early, late] = people as [App, App, App, App, App];
  const chatId = chatIdForGroup(groupId);
  if (isSigned) await founder.activerEtatV2(chatId);
  // The role is given before the link is made, so in the moderator case the link comes from
  // somebody who could have let the guest in himself.
  if (removed) await founder.setRole(chatId, idOf(leaver), removed);
  await village.quiet();
  // Without a link the request rests on the inviter's word alone, which counts for nothing once he
  // is removed.
  const link = isBare ? null : await leaver.creerJetonInvitation(chatId, {});
  const refused = [early, late].map(guest => {
    const told = vi.fn();
    guest.addEventListener('group-join-denied', told);
    return told;
  });
  await early.requestJoinGroup(groupId, idOf(leaver), link);
  await village.quiet();
  expect(founder.pendingJoinRequests()).toHaveLength(isSigned ? 1 : 0);
  if (removed) await founder.removeGroupMember(chatId, idOf(leaver));
  else await leaver.leaveGroup(chatId);
  // 'sent' says only that the request has left the device. It is no promise of admission, and the
  // refusal follows separately.
  expect(await late.requestJoinGroup(groupId, idOf(leaver), link)).toEqual({ state: 'sent' });
  // Two different moments are covered: the first guest's request was already waiting when the
  // inviter went, the second asks afterwards. Each has to be told exactly once.
  await eventually(() => expect(refused.map(told => told.mock.calls.length)).toEqual([1, 1]));
  await eventually(() => expect(founder.pendingJoinRequests()).toEqual([])); // nobody could accept it any more
});

test('who has asked the founder by a link that was taken back is let in by him once a moderator has given him a new one', async () => {
  const { people, village, groupId, chatId, founder, moderator } = await signedGroup(2, { outsiders: 1 });
  const guest = people[2]!;
  for (const from of [founder, moderator]) {
    await guest.requestJoinGroup(groupId, idOf(from), await from.creerJetonInvitation(chatId, {}));
    await village.quiet();
    if (from === founder) await founder.revoquerInvitations(chatId);
    // The second wait carries the withdrawal to the moderator before his turn comes, so that his
    // link is made in knowledge of it.
    await village.quiet();
  }
  expect(await founder.approuverAdhesion(chatId, founder.pendingJoinRequests()[0]!.requestId)).toBe(true);
});

test('whoever asks again with a new link is heard though a member has brought his request before', async () => {
  const { people, village, groupId, chatId, founder } = await signedGroup(4, { outsiders: 1 });
  const [, , inviter, rogue, guest] = people as [App, App, App, App, App];
  const who = idOf(guest);
  // The rogue member is first with a worthless link, so the inviter already knows a request for
  // this guest. He must not take the guest's own one, when it comes, for a repetition.
  await inviter._receiveJoinRequest(idOf(rogue), { kind: 'group-update', action: 'join-request', groupId, who, jeton: 'x' });
  const ask = async () => {
    await guest.requestJoinGroup(groupId, idOf(inviter), await inviter.creerJetonInvitation(chatId, { duree: '30min' }));
    await village.quiet();
  };
  await ask();
  await founder.revoquerInvitations(chatId);
  await village.quiet();
  await ask();
  const [request] = founder.pendingJoinRequests();
  expect(await founder.approuverAdhesion(chatId, request!.requestId)).toBe(true);
});

test('who was removed, and does not know it, comes back by a new link', async () => {
  const { people, village, chatId, groupId, founder, stateOn, membersOn } = await signedGroup(4);
  const removed = people[2]!;
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  const jeton = await founder.creerJetonInvitation(chatId, { duree: '30min' });
  // His device still holds the state from before the removal and believes that he is a member.
  // Neither that belief nor the old version may stop him from asking or from taking over the new
  // state.
  await removed.requestJoinGroup(groupId, idOf(founder), jeton);
  await village.quiet();
  await eventually(() => expect(founder.pendingJoinRequests()).toHaveLength(1));
  await founder.approuverAdhesion(chatId, founder.pendingJoinRequests()[0]!.requestId);
  // His own old state names everybody too
  await eventually(() => expect(stateOn(removed)).toEqual(stateOn(founder)));
  await eventually(() => expect(people.map(membersOn)).toEqual(people.map(() => ids(people))));
});

test('who brings somebody’s request before an honest member does keeps him from no answer, and nobody invents a refusal', async () => {
  const { people, village, chatId, groupId, founder } = await signedGroup(4, { outsiders: 2 });
  const [, , honest, rogue, guest, unwanted] = people as [App, App, App, App, App, App];
  const refused = vi.fn();
  for (const app of [guest, unwanted]) app.addEventListener('group-join-denied', refused);
  const jeton = await rogue.creerJetonInvitation(chatId, { duree: '30min' });
  for (const app of [guest, unwanted]) {
    const request = { kind: 'group-update', action: 'join-request', groupId, who: idOf(app), jeton } as const;
    // The rogue brings the request first and with a valid link of his own, so it cannot be
    // dismissed as invalid. The honest member's copy has to be remembered beside it.
    await founder._receiveJoinRequest(idOf(rogue), request);
    await app.requestJoinGroup(groupId, idOf(honest), await honest.creerJetonInvitation(chatId, { duree: '30min' }));
    await village.quiet();
    // He sends the refusal straight to the person concerned, without having any right to refuse.
    // No event may follow from it.
    await app._receiveGroupSync(idOf(rogue), { kind: 'group-sync', action: 'join-denied', groupId });
  }
  expect(refused).not.toHaveBeenCalled();
  const requestOf = (app: App) => founder.pendingJoinRequests().find(({ fromId }) => fromId === idOf(app))!.requestId;
  // The rogue now drops whatever reaches him. If the refusal were sent back only through whoever
  // brought the request first, it would be lost here.
  rogue._receiveGroupSync = async () => {};
  await founder.refuserAdhesion(chatId, requestOf(unwanted));
  await eventually(() => expect(refused).toHaveBeenCalledOnce());
  // With the rogue gone his link is worth nothing. The approval that follows has to rest on the
  // honest member's link, and it fails the test by rejecting if only the rogue's was kept.
  await founder.removeGroupMember(chatId, idOf(rogue));
  await founder.approuverAdhesion(chatId, requestOf(guest));
});

test.each([
  ['still leads', false, 0],
  ['was removed meanwhile', true, 1],
])('after a long absence, a refusal counts once it is known whether its author may refuse: he %s', async (_, isGone, waiting) => {
  const group = await signedGroup(5, { outsiders: 1 });
  const { people, village, chatId, groupId, founder, moderator } = group;
  const [, , other, , , guest] = people as [App, App, App, App, App, App];
  const told = vi.fn();
  guest.addEventListener('group-join-denied', told);
  await founder.setRole(chatId, idOf(other), 'moderator');
  await village.quiet();
  // When nobody is to be removed, the callback yields false and changes nothing. In the other case
  // the removal takes place without the moderator learning of it.
  await missing(group, moderator, async () => isGone && founder.removeGroupMember(chatId, idOf(other)));
  // Marks the moderator as not up to date by hand, so that he cannot rely on his own idea of who
  // leads the group.
  moderator._groups.isBehind = true;
  await guest.requestJoinGroup(groupId, idOf(moderator), await moderator.creerJetonInvitation(chatId, {}));
  await village.quiet();
  await moderator._receiveGroupSync(idOf(other), { kind: 'group-sync', action: 'join-denied', groupId, who: idOf(guest) });
  // The refusal is undecided until he has caught up. Ten days are passed in, in milliseconds, as
  // the length of his absence.
  await moderator._catchUpGroups(10 * 86_400_000);
  await eventually(() => expect(moderator._groups.doubtful.size).toBe(0));
  await village.quiet();
  // Exactly one of the two things happens. If the author still leads, the request is gone and the
  // guest is told, giving 0 and 1. If he was removed, the request goes on waiting and the guest
  // hears nothing, giving 1 and 0.
  expect([moderator.pendingJoinRequestsCount(), told.mock.calls.length]).toEqual([waiting, 1 - waiting]);
});

test('a request that could not leave is not reported as sent', async () => {
  const { people, groupId } = await Village.of(1, { outsiders: 1 });
  const [inviter, guest] = people as [App, App];
  const ask = () => guest.requestJoinGroup(groupId, idOf(inviter), null);
  // A failed sending shows as a returned text here, not as an exception. The caller has to look at
  // the result, or the guest would be told that his request is on its way.
  guest._emit = async () => 'quota_group:60';
  await expect(ask()).rejects.toMatchObject({ code: 'quota_group:60' });
  guest.contacts.clear();
  await expect(ask()).rejects.toMatchObject({ code: 'quota' });
});

test('who refuses requests that nobody made is heard once a minute', async () => {
  const { people } = await Village.of(1, { outsiders: 1 });
  const [app, stranger] = people as [App, App];
  const shown = vi.fn();
  app.addEventListener('group-join-denied', shown);
  // Each refusal names a different group, so a limit kept per group would let all five through.
  for (let n = 0; n < 5; n++) {
    await app._receiveGroupSync(idOf(stranger), { kind: 'group-sync', action: 'join-denied', groupId: `g_${n}` });
  }
  expect(shown).toHaveBeenCalledOnce();
});

test('a member who brings requests of invented people keeps nobody else out', async () => {
  const { people, village, chatId, groupId, founder } = await signedGroup(3, { outsiders: 1 });
  const [, , member, guest] = people as [App, App, App, App];
  for (let n = 0; n < 25; n++) {
    // Writing n in base 8 and adding it to 2222 gives numbers whose digits lie between 2 and 9: n
    // = 8 becomes 10 and so 2232, n = 24 becomes 30 and so 2252. No two n give the same id.
    const who = `kl-BBBB-${2222 + Number(n.toString(8))}`;
    await founder._receiveJoinRequest(idOf(member), { kind: 'group-update', action: 'join-request', groupId, who });
  }
  await guest.requestJoinGroup(groupId, idOf(founder), await founder.creerJetonInvitation(chatId, { duree: '30min' }));
  await village.quiet();
  const waiting = founder.pendingJoinRequests().map(({ fromId }) => fromId);
  // Of 25 invented requests and one real one, 20 are kept, and the real one, though it came last,
  // is among them at the end of the list.
  expect([waiting.length, waiting.at(-1)]).toEqual([20, idOf(guest)]);
});

test('somebody removed who brings requests without end is answered a few times only', async () => {
  const { people, village, chatId, groupId, founder } = await signedGroup(3);
  const removed = idOf(people[2]!);
  await founder.removeGroupMember(chatId, removed);
  for (let n = 0; n < 30; n++) {
    const who = `kl-BBBB-${2222 + Number(n.toString(8))}`;
    await founder._receiveJoinRequest(removed, { kind: 'group-update', action: 'join-request', groupId, who });
  }
  // Thirty requests get twenty refusals. After that he is met with silence, so he cannot make the
  // founder send without limit.
  expect(village.sent.filter(({ to, body }) => to === removed && body.action === 'join-denied')).toHaveLength(20);
});

test('who was let in again while a moderator was away for long does not hear from him that the guest he brings is refused', async () => {
  const group = await signedGroup(3);
  const { people, village, chatId, groupId, founder, moderator } = group;
  const back = idOf(people[2]!);
  await founder.removeGroupMember(chatId, back);
  await village.quiet();
  await missing(group, moderator, () => founder.addGroupMembers(chatId, [back]));
  // In the moderator's outdated state this person is still removed, though he has been added again
  // since. Knowing that he is behind, the moderator must hold back the refusal he would otherwise
  // send.
  moderator._groups.isBehind = true;
  await moderator._receiveJoinRequest(back, { kind: 'group-update', action: 'join-request', groupId, who: 'kl-BBBB-2222' });
  expect(village.sent.filter(({ body }) => body.action === 'join-denied')).toEqual([]);
});

test('a moderator back after a long absence lets nobody in on the word of somebody who was removed meanwhile', async () => {
  const group = await signedGroup(4);
  const { people, chatId, groupId, founder, moderator, membersOn } = group;
  const removed = idOf(people[2]!);
  await missing(group, moderator, () => founder.removeGroupMember(chatId, removed));
  // To the moderator, who missed the removal, the sender still looks like a member, so the request
  // is taken in. Whether his word counts is decided at the approval, after the catching up.
  await moderator._receiveJoinRequest(removed, { kind: 'group-update', action: 'join-request', groupId, who: 'kl-BBBB-2222' });
  await moderator._catchUpGroups(10 * 86_400_000);
  await eventually(() => expect(membersOn(moderator)).not.toContain(removed));
  const { requestId } = moderator.pendingJoinRequests()[0]!;
  await expect(moderator.approuverAdhesion(chatId, requestId)).rejects.toMatchObject({ code: 'invitation_invalide' });
});

test('somebody removed who brings a request in a member’s name does not keep him from being answered', async () => {
  const { people, village, chatId, groupId, founder } = await signedGroup(4);
  const [, , removed, pupil] = people.map(idOf) as [string, string, string, string];
  await founder.removeGroupMember(chatId, removed);
  await village.quiet();
  // The person named is already a member, and the one bringing the request is no longer one. It
  // must leave no trace against the pupil that would make the founder ignore his next question.
  await founder._receiveJoinRequest(removed, { kind: 'group-update', action: 'join-request', groupId, who: pupil });
  village.sent.length = 0;
  await founder._receiveGroupSync(pupil, { kind: 'group-sync', action: 'state-request', groupId });
  await eventually(() => expect(village.sent).toContainEqual(expect.objectContaining({ from: idOf(founder), to: pupil })));
});

test.each([
  ['with roles', true],
  ['without roles', false],
])('in a group %s a crowd of contacts without a good link keeps nobody out who has one', async (_, isSigned) => {
  const { people, village, groupId } = await Village.of(2, { outsiders: 2 });
  const [founder, , guest, other] = people as [App, App, App, App];
  const chatId = chatIdForGroup(groupId);
  if (isSigned) await founder.activerEtatV2(chatId);
  const crowd = async (first: number) => {
    for (let n = first; n < first + 20; n++) {
      // The three kinds of worthless request take turns: no link at all, a text that is no link,
      // and one with the right shape that names the group and the founder. For the first,
      // spreading null adds no jeton property.
      const jeton = [null, 'x', `${groupId}.${idOf(founder)}.0.0.${'A'.repeat(86)}`][n % 3]!;
      const request = { kind: 'group-update', action: 'join-request', groupId, ...(jeton && { jeton }) } as const;
      await founder._receiveJoinRequest(`kl-BBBB-${2222 + Number(n.toString(8))}`, request);
    }
  };
  for (const [at, app] of [guest, other].entries()) {
    // Ids 0 to 19 come before the first guest and 20 to 39 before the second, with 40 to 59 after
    // both. Sixty strangers in all therefore press on both sides of the two good requests.
    await crowd(at * 20);
    await app.requestJoinGroup(groupId, idOf(founder), await founder.creerJetonInvitation(chatId, { duree: '30min' }));
    await village.quiet();
  }
  await crowd(40);
  const waiting = founder.pendingJoinRequests().map(({ fromId }) => fromId);
  // The list is full at 20, so strangers were pushed out or turned away, but neither of the two
  // with a good link.
  expect(waiting).toHaveLength(20);
  expect(waiting).toEqual(expect.arrayContaining([idOf(guest), idOf(other)]));
});

test('a moderator who brings a request and takes it back, again and again, does not have it shown without end', async () => {
  const { people, groupId, founder, moderator } = await signedGroup(2, { outsiders: 1 });
  const shown = vi.fn();
  founder.addEventListener('group-join-request', shown);
  const who = idOf(people[2]!);
  for (let n = 0; n < 30; n++) {
    // The first round only brings the request. Each later one first withdraws it, so it looks new
    // again all 30 times, yet only 20 are shown and one is left waiting at the end.
    if (n) await founder._receiveGroupSync(idOf(moderator), { kind: 'group-sync', action: 'join-denied', groupId, who });
    await founder._receiveJoinRequest(idOf(moderator), { kind: 'group-update', action: 'join-request', groupId, who });
  }
  expect(shown).toHaveBeenCalledTimes(20);
  expect(founder.pendingJoinRequestsCount()).toBe(1);
});

test('behind a crowd of invented people nobody whom the user knows is let in without a word, nor anybody into another group', async () => {
  const { people, village, chatId, founder, moderator } = await signedGroup(2, { outsiders: 1 });
  const { id, groupId, members }: Chat = moderator.createGroupChat({ name: 'Foot', memberIds: [idOf(founder)] });
  await village.quiet();
  // The notes are recorded instead of written, which allows counting them for each chat.
  const notes = vi.spyOn(founder, '_systemMessage').mockImplementation(() => ({}) as never);
  const crowd = Array.from({ length: 220 }, (_, n) => `kl-BBBB-${2222 + Number(n.toString(8))}`);
  await moderator._emit(idOf(founder), T.GROUP_UPDATE, {
    ...{
      kind: 'group-update',
      action: 'update',
      groupId,
      members: [...members, ...crowd, idOf(people[2]!)],
      setAt: Date.now() + 1000,
    },
  });
  // There are 221 new members, 220 invented and one whom the founder knows. Notes stop at 200 for
  // strangers, and the known one gets his in addition although he stands last in the list.
  await eventually(() => expect(notes.mock.calls.filter(([chat]) => chat.id === id)).toHaveLength(201));
  expect(notes.mock.lastCall![1]).toBe('P2 a rejoint le groupe');
  // The same person now joins the other group. The notes used up by the crowd must not count
  // there, so exactly one has to appear.
  await moderator._ajouterMembres(moderator.chats.get(chatId)!, [idOf(people[2]!)], { capacite: 'approve' });
  await village.quiet();
  expect(notes.mock.calls.filter(([chat]) => chat.id === chatId).map(([, text]) => text)).toEqual(['P2 a rejoint le groupe']);
});

test('a member who asks again and again to be let in is sent the group once', async () => {
  const { people, village, groupId, founder } = await signedGroup(3);
  village.sent.length = 0;
  for (let times = 0; times < 20; times++) {
    // He is already a member, so asking to join is answered with the group's state and not treated
    // as a request. The 20 repeats within moments bring no further copy.
    await founder._receiveJoinRequest(idOf(people[2]!), { kind: 'group-update', action: 'join-request', groupId });
  }
  expect(village.sent.filter(({ from, body }) => from === idOf(founder) && body.action === 'state')).toHaveLength(1);
});

test('a member who asks for the group every few seconds is sent it ever less often', async () => {
  const { people, village, groupId, founder } = await signedGroup(3);
  village.sent.length = 0;
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
  for (let times = 0; times < 100; times++) {
    // Each question comes 6 seconds after the last, so the 100 of them cover ten minutes. At a
    // fixed pause between answers the number would keep growing with the questions; fewer than 12
    // shows that the pauses get longer.
    vi.setSystemTime(Date.now() + 6000);
    await founder._receiveGroupSync(idOf(people[2]!), { kind: 'group-sync', action: 'state-request', groupId });
  }
  vi.useRealTimers();
  expect(village.sent.filter(({ from, body }) => from === idOf(founder) && body.action === 'state').length).toBeLessThan(12);
});

test('another device of the account, and one that had deleted the conversation, have the group as it is', async () => {
  const { people, village, chatId, groupId, founder, stateOn } = await signedGroup(3);
  const member = people[2]!;
  const second = village.otherDevice(founder);
  await member.deleteChat(chatId);
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  for (const app of [second, member]) {
    // Both devices start with a wrong name and only two members, and have to replace that with the
    // state they ask for. The one asked is not the founder, so any member's copy has to do.
    const chat = app._ensureGroupChat({ groupId, name: 'x', members: [idOf(app), idOf(people[1]!)] });
    app._demanderEtat(chat, idOf(people[1]!));
  }
  await eventually(() => expect([second, member].map(stateOn)).toEqual([stateOn(founder), stateOn(founder)]));
});

test('who has deleted the conversation knows at its next message who has been removed since', async () => {
  const { people, village, chatId, groupId, founder } = await signedGroup(4);
  const [, , member, removed] = people as [App, App, App, App];
  await member.deleteChat(chatId);
  await founder.removeGroupMember(chatId, idOf(removed));
  await founder.renameGroup(chatId, 'Examens');
  await village.quiet();
  // Only the id is given, and the result is read without waiting. Removal and new name must
  // therefore have been followed while the conversation was deleted, or the first message would
  // still go to the removed person.
  const { members, name } = member._ensureGroupChat({ groupId });
  expect([members.includes(idOf(removed)), name]).toEqual([false, 'Examens']);
});

test('a device that first hears of a false group under the same id takes the one that the account’s other device knows', async () => {
  const { people, village, chatId, groupId, founder, stateOn } = await signedGroup(4);
  const [, , member, removed] = people as [App, App, App, App];
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  await new Promise(resolve => setTimeout(resolve, 5)); // the next device is younger
  const second = village.otherDevice(member);
  // With his first device offline, the second one is alone when the false group arrives and has
  // nothing to compare it with.
  village.leave(member);

  const members = [idOf(removed), idOf(member)];
  const keys = Object.fromEntries(await Promise.all(members.map(async id => [id, (await founder._empreinteDe(id))!])));
  // A complete first state under the same group id, with the removed person as owner and real
  // fingerprints, then truly signed by him. Nothing in it is wrong by itself; it is only not the
  // group the others have.
  const first = creerEtatGenesis({ groupId, owner: idOf(removed), members, keys, name: 'Classe' });
  const etat = await signerEtat(first, removed.me!.identity.sign.private);
  const create = { kind: 'group-update', action: 'create', groupId, name: 'Classe', members, admins: [idOf(removed)] };
  await removed._emit(idOf(member), T.GROUP_UPDATE, create);
  await removed._emit(idOf(member), T.GROUP_SYNC, { kind: 'group-sync', action: 'state', groupId, etat });
  await village.quiet();
  // Taking the false group is expected here, because the device knows no other. What matters is
  // that it gives it up once the first device is back.
  expect(stateOn(second).owner).toBe(idOf(removed));

  await village.comeBack(member);
  await eventually(() => expect([member, second].map(stateOn)).toEqual([stateOn(founder), stateOn(founder)]));
  // Being equal once is not enough: a later change by the real founder has to be accepted on both
  // devices as well.
  await founder.renameGroup(chatId, 'Examens');
  await eventually(() => expect([member, second].map(app => app.chats.get(chatId)!.name)).toEqual(['Examens', 'Examens']));
});

test.each([
  ['he knew its roles', true],
  ['its roles were switched on meanwhile', false],
])('who was away for more than a week hears of a removal though nobody changes the group again: %s', async (_which, isSigned) => {
  const { village, people, groupId } = await Village.of(5);
  const [founder, , member, removed] = people as [App, App, App, App];
  const chatId = chatIdForGroup(groupId);
  if (isSigned) await founder.activerEtatV2(chatId);
  await village.quiet();
  const { _receiveGroupSync: hear, _receiveGroupUpdate: hearUpdate } = member;
  // Both ways of hearing about the group are cut, the signed and the old one, so the member misses
  // the switch to roles in one case and the removal in both.
  Object.assign(member, { _receiveGroupSync: async () => {}, _receiveGroupUpdate: async () => {} });
  // In the first case the roles are on already and this repeats the call; in the second it
  // switches them on while the member cannot hear it.
  await founder.activerEtatV2(chatId);
  await founder.removeGroupMember(chatId, idOf(removed));
  await village.quiet();
  Object.assign(member, { _receiveGroupSync: hear, _receiveGroupUpdate: hearUpdate });

  const read = async (daysAgo: number) => {
    // Moves the time of the last complete pull into the past, which is what the next pull judges
    // the length of the absence by.
    await db.kvSet(PULL_COMPLETE, Date.now() - daysAgo * 86_400_000);
    village.sent.length = 0;
    for (const app of people) app._groups.answers.clear(); // as if some seconds had passed
    await member.pullMailbox();
    await village.quiet();
  };
  // The mailbox is empty on every pull, so whatever the member learns from now on he has obtained
  // by asking others.
  member.net = { isOnline: true, pullMailbox: async () => ({ envelopes: [], seq: 0, count: 0, pending: 0 }) } as any;
  // Six days are below the limit of a week, so he does not ask, and the removed person is still
  // among those he would write to. At eight days, below, he does ask.
  await read(6);
  expect(member._recipients(member.chats.get(chatId)!)).toContain(idOf(removed));
  await read(8);
  await eventually(() => expect(member._recipients(member.chats.get(chatId)!)).not.toContain(idOf(removed)));
  await eventually(() => expect(member._groups.pursuits.size).toBe(0)); // it may have asked the removed one, who keeps silent

  await read(8); // now it has what the others have
  const said = village.sent.flatMap(({ to, body }) => (to === idOf(member) && body.kind === 'group-sync' ? [body.action] : []));
  // He is up to date by now, so the others answer with two short greetings and nobody sends the
  // whole state again. His device's long absence alone is no reason for that.
  expect(said.filter(action => action !== 'state-request')).toEqual(['hello', 'hello']);
});
